// The owner of a table changes its columns by SQL while others edit it, and somebody has views of
// his own on what lies beside it, for which he needs no right but to read.
#include "tests/support/archive.h"
#include "tests/support/store.h"
#include "tests/support/users.h"

namespace {

using kob::test::edit;
using kob::test::names_in;
using kob::test::names_in_version;

// What lies beside the table in a test, one kind at a time: the edits of versions, the edits of
// branches, or the archive of its past.
enum Kind { kVersions, kBranches, kArchive };

// Gives each test an owner, an editor and a reader, with a schema `a` for tables and `r` for the
// reader's views. There are two ways in: as() runs plain SQL in the name of a role, past the
// library, and new_connection() opens a connection of the library for it. make_table() uses the
// same names on each call, so a test that loops has to drop a.roads, and a.past if there is one,
// before the next round.
class PostgresqlOwners : public kob::test::Store {
 protected:
  void SetUp() override {
    Store::SetUp();
    ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);  // the store is the superuser's
    ASSERT_EQ(register_table(handle_, "towns", "id"), 0);
    // The loop goes over pointers so that it can fill the members themselves, and picks the ending
    // by comparing addresses. Roles belong to a whole PostgreSQL server and not to one database,
    // so the database's name in front keeps them apart from those of other databases there.
    for (std::string* role : {&owner_, &editor_, &reader_}) {
      *role = store_.database() + (role == &owner_    ? "_owner"
                                   : role == &editor_ ? "_editor"
                                                      : "_reader");
      store_.psql("CREATE ROLE " + *role + " LOGIN");
    }
    // USAGE for PUBLIC only lets the roles name what is in the two schemas. The rights to the
    // tables themselves are granted in make_table().
    store_.psql("CREATE SCHEMA a AUTHORIZATION " + owner_ + "; CREATE SCHEMA r AUTHORIZATION " +
                reader_ + "; GRANT USAGE ON SCHEMA a, r TO PUBLIC");
  }
  void TearDown() override {
    const std::string all = owner_ + ", " + editor_ + ", " + reader_;
    // PostgreSQL refuses to drop a role that still owns something or has been granted something,
    // so DROP OWNED has to come first. CASCADE also takes what others have built on it, such as
    // the reader's views of the owner's tables, and the raised message level keeps its notices
    // quiet.
    store_.psql("SET client_min_messages = error; DROP OWNED BY " + all + " CASCADE; DROP ROLE " +
                all);
    Store::TearDown();
  }
  // SET SESSION AUTHORIZATION needs the superuser's session, and from then on the statements run
  // with the rights of `role` alone, who also owns what they create. The result is what psql gives
  // back.
  std::string as(const std::string& role, const std::string& sql) {
    return store_.psql("SET SESSION AUTHORIZATION " + role + "; " + sql);
  }
  // With an edit, so that there is something beside it. Gives the table that lies there.
  std::string make_table(Kind kind) {
    GX_CONNECTION* const owner = new_connection(owner_);
    EXPECT_EQ(run(owner, "CREATE TABLE a.roads (name varchar(20) NOT NULL, n integer, m integer)"),
              0);
    // The reader gets SELECT on a.roads and nothing else in this schema, which is all he should
    // need for views of what lies beside it.
    as(owner_, "GRANT ALL ON a.roads TO " + editor_ + "; GRANT SELECT ON a.roads TO " + reader_);
    GX_REGINFO* registration = nullptr;
    GX_reginfo_create(&registration);
    GX_reginfo_set_table_name(registration, "a.roads");
    GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE);
    // At most one of the two flags is set. For kArchive both are off, and the archive is added
    // after the registration.
    GX_reginfo_set_multiversion(registration, kind == kVersions);
    GX_reginfo_set_multibranch(registration, kind == kBranches);
    EXPECT_EQ(GX_registration_create(owner, registration), 0);
    int32_t id = 0;
    // The registration is read back by name because its id is part of the name of what lies beside
    // the table.
    EXPECT_EQ(GX_registration_get_info(owner, "a.roads", registration), 0);
    EXPECT_EQ(GX_reginfo_get_id(registration, &id), 0);
    GX_reginfo_free(registration);
    if (kind == kArchive) EXPECT_EQ(kob::test::archive_table(owner, "a.roads", "a.past"), 0);
    GX_connection_free(owner);
    // With an id of 12 this gives a.kob_v12 for versions and a.kob_b12 for branches. The archive
    // has the name that was chosen for it above.
    return kind == kArchive    ? "a.past"
           : kind == kBranches ? "a.kob_b" + std::to_string(id)
                               : "a.kob_v" + std::to_string(id);
  }
  // A new row of the editor's: at a state of DEFAULT, or in the table itself.
  static int32_t add_row(GX_CONNECTION* editor, Kind kind, const char* name) {
    return kind == kVersions
               ? edit(editor, "a.roads", "DEFAULT", name)
               : run(editor, std::string("INSERT INTO a.roads (name) VALUES ('") + name + "')");
  }
  // Edits at a state may not be in the table itself yet, so for kVersions the names are read as
  // DEFAULT sees them. They come in alphabetical order with a space between: rows added as Bern,
  // Thun, Biel are given as "Bern Biel Thun".
  static std::string names(GX_CONNECTION* user, Kind kind) {
    return kind == kVersions ? names_in_version(user, "a.roads", "DEFAULT")
                             : names_in(user, "a.roads");
  }
  // Gives the first message of the connection's last error, to be shown when an expectation fails
  // or to be searched for a text.
  std::string why(GX_CONNECTION* user) {
    GX_ERROR_A error{};
    GX_connection_get_ext_error(user, &error);
    return error.err_msg1;
  }

  std::string owner_, editor_, reader_;
  // Counts on through all rounds of a test, so that each branch gets a name of its own: "drafta",
  // then "draftb", and so on.
  int num_branches_ = 0;
};

// Who may read a table needs no more to have views of his own on what lies beside it.
TEST_F(PostgresqlOwners, ChangeColumnsWhoeverHasViewsOfThem) {
  // Where `undone` is empty, the change stays for the rounds that follow: n goes from integer to
  // bigint to varchar(20) before it is dropped. The others are taken back, because later rounds
  // need the columns: r.counted() reads n, and RENAME needs m under its old name.
  const struct {
    const char* change;
    std::string undone;
  } changes[] = {{"ALTER name TYPE varchar(40)", ""},
                 {"ALTER name TYPE text", ""},
                 {"ALTER n TYPE bigint", ""},
                 {"ALTER n TYPE varchar(20)", ""},
                 {"ALTER id TYPE bigint", ""},
                 {"DROP n", "ADD n integer"},
                 {"ADD code integer NOT NULL DEFAULT 7", "DROP code"},
                 {"ADD code integer GENERATED ALWAYS AS (id * 2) STORED", "DROP code"},
                 {"RENAME m TO n2", "RENAME n2 TO m"}};
  for (const Kind kind : {kVersions, kBranches, kArchive}) {
    const std::string beside = make_table(kind);
    // This connection stays open through all changes, so each edit comes from somebody who
    // connected before the columns changed.
    GX_CONNECTION* const editor = new_connection(editor_);
    std::string all = "Bern";
    EXPECT_EQ(add_row(editor, kind, "Bern"), 0) << why(editor);
    for (size_t i = 0; i < std::size(changes); ++i) {
      const auto& [change, undone] = changes[i];
      SCOPED_TRACE(beside + ": " + change);
      // PostgreSQL refuses to change the type of a column that a view or a rule uses, or to drop
      // it without CASCADE. The function has a BEGIN ATOMIC body because PostgreSQL records what
      // such a body depends on, which it doesn't do for a body given as a string.
      as(reader_,
         "CREATE VIEW r.report AS SELECT * FROM " + beside +
             "; CREATE MATERIALIZED VIEW r.copy AS SELECT * FROM " + beside +
             "; CREATE FUNCTION r.counted() RETURNS bigint BEGIN ATOMIC SELECT count(n) + "
             "count(name) FROM " +
             beside +
             "; END; CREATE TABLE r.own (id integer); CREATE RULE look AS ON INSERT TO r.own DO "
             "ALSO SELECT * FROM " +
             beside);
      as(owner_, std::string("ALTER TABLE a.roads ") + change);
      // The ALTER TABLE above went past the library. A connection of the owner, opened and closed
      // at once, is what carries the change over to what lies beside the table, where the reader's
      // views are.
      GX_connection_free(new_connection(owner_));
      const std::string name = "Thun" + std::to_string(i);
      EXPECT_EQ(add_row(editor, kind, name.c_str()), 0) << why(editor);
      // After the second change this is "Bern Thun0 Thun1". The order of adding is also the
      // alphabetical one as long as the number has one digit; "Thun10" would come before "Thun2".
      all += " " + name;
      EXPECT_EQ(names(editor, kind), all);
      as(reader_, "SELECT * FROM r.report; SELECT r.counted()");
      // CASCADE takes the views, the function, and the table with its rule in one go. The
      // superuser makes the schema again, since a role needs a right on the database to create
      // one.
      as(reader_, "DROP SCHEMA r CASCADE");
      store_.psql("CREATE SCHEMA r AUTHORIZATION " + reader_);
      if (!undone.empty()) as(owner_, "ALTER TABLE a.roads " + undone);
      // Carries the undoing over as well, so that the next round finds the same columns on both
      // sides.
      GX_connection_free(new_connection(owner_));
    }
    GX_connection_free(editor);
    as(owner_, "DROP TABLE a.roads; DROP TABLE IF EXISTS a.past");
  }
}

// Edits don't have a new column before he connects.
TEST_F(PostgresqlOwners, KeepNobodyFromMergingByANewColumn) {
  // Each text follows "ALTER TABLE a.roads ", so a second statement in it has to be written out in
  // full. The list has columns with a constant default, with none, with one that differs for each
  // row, and one that is computed.
  for (const char* change :
       {"ADD code integer DEFAULT 7", "ADD code integer NOT NULL DEFAULT 7",
        "ADD code integer NOT NULL DEFAULT 7; ALTER TABLE a.roads ALTER code DROP DEFAULT",
        "ADD code uuid NOT NULL DEFAULT gen_random_uuid()",
        "ADD code integer GENERATED ALWAYS AS (id * 2) STORED", "ADD code text"}) {
    // With kArchive rows are written to the table itself, so there are no edits to merge and it
    // has no turn here.
    for (const Kind kind : {kVersions, kBranches}) {
      const std::string beside = make_table(kind);
      SCOPED_TRACE(beside + ": " + change);
      GX_CONNECTION* editor = new_connection(editor_);
      // The cast lets one query serve integer, uuid and text. string_agg leaves out nulls, so a
      // column without values gives an empty result.
      const std::string known = "SELECT string_agg(code::text, ' ' ORDER BY id) FROM a.roads";
      if (kind == kVersions) {
        EXPECT_EQ(add_row(editor, kind, "Bern"), 0) << why(editor);
        // Brings Bern into the table itself, while Thun, added next, still lies beside it when the
        // column comes. So the change meets rows in both places.
        EXPECT_EQ(GX_state_compress_tree(editor), 0) << why(editor);
        EXPECT_EQ(add_row(editor, kind, "Thun"), 0) << why(editor);
        as(owner_, std::string("ALTER TABLE a.roads ") + change);
        GX_connection_free(editor);
        // The editor connects again and the owner doesn't, so Biel is added while what lies beside
        // the table has yet to get the column.
        editor = new_connection(editor_);
        EXPECT_EQ(add_row(editor, kind, "Biel"), 0) << why(editor);
        // Holds only for the change that ends without a default on a NOT NULL column. For the
        // others the first compress below has to succeed without the owner.
        if (std::string(change).ends_with("DROP DEFAULT")) {
          // New rows have no value there, which the rows of the table have got.
          EXPECT_EQ(GX_state_compress_tree(editor), GXE_RELEASE_UNSUPPORTED) << why(editor);
          EXPECT_NE(why(editor).find("its owner must connect once"), std::string::npos);
          // One visit of the owner is the cure that the message names. After it the same call
          // succeeds on the editor's connection, which has been open all the time.
          GX_connection_free(new_connection(owner_));
        }
        EXPECT_EQ(GX_state_compress_tree(editor), 0) << why(editor);
        // This reads the table itself, in the order of ids, hence Biel at the end. Together with
        // the count of 0 below it shows that all edits have moved and none was lost.
        EXPECT_EQ(store_.psql("SELECT string_agg(name, ' ' ORDER BY id) FROM a.roads"),
                  "Bern Thun Biel");
        EXPECT_EQ(store_.psql("SELECT count(*) FROM " + beside), "0");
      } else {
        EXPECT_EQ(add_row(editor, kind, "Bern"), 0) << why(editor);
        EXPECT_EQ(add_row(editor, kind, "Thun"), 0) << why(editor);
        GX_BRANCHINFO* branch = nullptr;
        GX_branchinfo_create(&branch);
        const std::u16string name = u"draft" + std::u16string(1, u'a' + num_branches_++);
        int32_t id = 0;
        EXPECT_EQ(kob::test::make_branch(editor, name.c_str(), &id), 0);
        EXPECT_EQ(kob::test::work_in(editor, id), 0);
        // The first of two edits in the branch, one before the new column and one after it. Each
        // adds a '!', so "Bern!!" at the end shows that both have arrived.
        EXPECT_EQ(kob::test::rename_in_branch(editor, "a.roads", u"name = name || '!'"), 0)
            << why(editor);
        as(owner_, std::string("ALTER TABLE a.roads ") + change);
        // The values that the table's rows got with the new column. Posting must leave them alone
        // although the first edit was made without that column; with gen_random_uuid() a value
        // computed again would differ.
        const std::string before = store_.psql(known);
        EXPECT_EQ(kob::test::rename_in_branch(editor, "a.roads", u"name = name || '!'"), 0)
            << why(editor);
        EXPECT_EQ(kob::test::work_in(editor, 0), 0);
        double now = 0;
        EXPECT_EQ(GX_connection_utc_time(editor, &now), 0);
        EXPECT_EQ(GX_branch_get_info_by_id(editor, id, branch), 0);
        EXPECT_EQ(GX_branch_reconcile(editor, branch, now), 0) << why(editor);
        // The branch is read again because reconciling changes what is known of it, and posting
        // gets the new description with a new time.
        EXPECT_EQ(GX_branch_get_info_by_id(editor, id, branch), 0);
        EXPECT_EQ(GX_connection_utc_time(editor, &now), 0);
        EXPECT_EQ(GX_table_post_branch(editor, u"a.roads", 0, branch, now), 0) << why(editor);
        EXPECT_EQ(store_.psql("SELECT string_agg(name, ' ' ORDER BY id) FROM a.roads"),
                  "Bern!! Thun!!");
        EXPECT_EQ(store_.psql(known), before);
        GX_branchinfo_free(branch);
      }
      GX_connection_free(editor);
      GX_CONNECTION* const owner = new_connection(owner_);
      // The same rows as above, now through the library and in alphabetical order, after the owner
      // has connected and the change has been carried over.
      EXPECT_EQ(names(owner, kind), kind == kVersions ? "Bern Biel Thun" : "Bern!! Thun!!");
      GX_connection_free(owner);
      as(owner_, "DROP TABLE a.roads");
    }
  }
}

// ... nor by what he does to the others: edits follow before they are posted.
TEST_F(PostgresqlOwners, KeepNobodyFromPostingByChangedColumns) {
  // One description serves all rounds: it is filled anew for each branch and freed once at the
  // end.
  GX_BRANCHINFO* branch = nullptr;
  ASSERT_EQ(GX_branchinfo_create(&branch), 0);
  // The last change drops m and adds it with another type, so the name is the same and the column
  // isn't. A comparison by names alone would miss it.
  for (const char* change : {"RENAME m TO k", "DROP n", "ALTER n TYPE bigint",
                             "DROP m; ALTER TABLE a.roads ADD m varchar(20)"}) {
    SCOPED_TRACE(change);
    make_table(kBranches);
    GX_CONNECTION* const editor = new_connection(editor_);
    EXPECT_EQ(add_row(editor, kBranches, "Bern"), 0) << why(editor);
    int32_t ids[2];  // of one without edits, and of one with some
    for (int32_t& id : ids) {
      const std::u16string name = u"draft" + std::u16string(1, u'a' + num_branches_++);
      EXPECT_EQ(kob::test::make_branch(editor, name.c_str(), &id), 0);
    }
    // Only the second branch gets an edit. The first is posted with nothing in it, which has to
    // work after the change too.
    EXPECT_EQ(kob::test::work_in(editor, ids[1]), 0);
    EXPECT_EQ(kob::test::rename_in_branch(editor, "a.roads", u"name = name || '!'"), 0);
    EXPECT_EQ(kob::test::work_in(editor, 0), 0);
    as(owner_, std::string("ALTER TABLE a.roads ") + change);
    // The owner doesn't connect between his change and this loop, so posting itself has to deal
    // with the changed columns. Here it comes before reconciling, and both use the same time.
    for (const int32_t id : ids) {
      double now = 0;
      EXPECT_EQ(GX_branch_get_info_by_id(editor, id, branch), 0);
      EXPECT_EQ(GX_connection_utc_time(editor, &now), 0);
      EXPECT_EQ(GX_table_post_branch(editor, u"a.roads", 0, branch, now), 0) << why(editor);
      EXPECT_EQ(GX_branch_reconcile(editor, branch, now), 0) << why(editor);
    }
    // One '!' shows that the edit arrived once, and that the branch without edits changed nothing.
    EXPECT_EQ(store_.psql("SELECT name FROM a.roads"), "Bern!");
    GX_connection_free(editor);
    as(owner_, "DROP TABLE a.roads");
  }
  GX_branchinfo_free(branch);
}

// Who makes a table anew and exchanges the names forgets that others work in its branches, or read
// its past. They would change the new one for all, and take its rows for those of the past.
TEST_F(PostgresqlOwners, TellOthersThatATableWasMadeAnew) {
  // kRenamed exchanges the names of two tables and ends by exchanging them back. kDropped drops
  // the old table and ends by registering the new one. kRegistered has the new one registered
  // before it takes the name, and ends by altering that registration.
  enum Way { kRenamed, kDropped, kRegistered };  // and what ends it
  // The grant is repeated because a table made by CREATE TABLE AS has none of the rights that were
  // given on the old one.
  const std::string anew =
      "; ALTER TABLE a.other RENAME TO roads; GRANT ALL ON a.roads TO " + editor_;
  // Was never registered, so it has to stay usable while a.roads is refused. It holds 'x' from the
  // start, the value that use() writes.
  store_.psql("CREATE TABLE plain AS SELECT 'x' AS name; GRANT ALL ON plain TO " + editor_);
  for (const Kind kind : {kVersions, kBranches, kArchive}) {
    for (const Way way : {kRenamed, kDropped, kRegistered}) {
      SCOPED_TRACE(make_table(kind) + " " + std::to_string(way));
      GX_CONNECTION* const editor = new_connection(editor_);
      EXPECT_EQ(add_row(editor, kind, "Bern"), 0) << why(editor);
      int64_t state = 0;
      int32_t branch = 0;
      double moment = 0;
      // Taken after Bern was added, so that a look at the past at this moment has a row to find.
      EXPECT_EQ(GX_connection_utc_time(editor, &moment), 0);
      EXPECT_EQ(kob::test::state_of(editor, "DEFAULT", &state), 0);
      const std::u16string name = u"branch" + std::u16string(1, u'a' + num_branches_++);
      EXPECT_EQ(kob::test::make_branch(editor, name.c_str(), &branch), 0);
      if (kind == kBranches) EXPECT_EQ(kob::test::work_in(editor, branch), 0);
      std::string told;
      // Reads or updates the names of a table through a new stream, set to what the kind calls
      // for: the state, the moment, or nothing, as the connection already works in the branch.
      // Gives the status of the first call that fails and leaves its message in `told`, which is
      // read before the stream is freed.
      const auto use = [&](const char* table, bool writes) {
        GX_STREAM* stream = nullptr;
        GX_stream_create(editor, &stream);
        const char* column = "name";
        const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), nullptr};
        int32_t status = kind == kVersions  ? GX_stream_set_state64(stream, state, -1, 0)
                         : kind == kArchive ? GX_stream_set_branch_moment(stream, 0, moment, 0, 0)
                                            : 0;
        if (!status)
          status = writes ? GX_stream_update_table(stream, table, 1, &column, "true")
                          : GX_stream_query(stream, 1, &column, &construct);
        if (!status && writes) status = GX_stream_set_string(stream, 1, "x");
        if (!status) status = GX_stream_execute(stream);
        GX_ERROR_A error{};
        GX_stream_get_ext_error(stream, &error);
        told = error.err_msg1;
        GX_stream_free(stream);
        return status;
      };
      EXPECT_EQ(use("a.roads", false), 0) << told;
      GX_CONNECTION* const owner = new_connection(owner_);
      // CREATE TABLE AS takes over columns and rows but no constraints, so the key has to be added
      // by hand.
      as(owner_,
         "CREATE TABLE a.other AS SELECT * FROM a.roads; ALTER TABLE a.other ADD PRIMARY "
         "KEY (id)");
      if (way == kRegistered) EXPECT_EQ(register_table(owner, "a.other", "id"), 0) << why(owner);
      // The old table has to give up the name before `anew` can hand it to the new one. For
      // kRenamed the old one then becomes a.other, which completes the exchange.
      as(owner_, (way == kDropped ? "DROP TABLE a.roads" : "ALTER TABLE a.roads RENAME TO former") +
                     anew + (way == kRenamed ? "; ALTER TABLE a.former RENAME TO other" : ""));
      for (const bool writes : {false, true}) {
        EXPECT_EQ(use("a.roads", writes), GXE_TABLE_NOT_REGISTERED) << told;
        EXPECT_NE(told.find("was made anew by SQL"), told.npos) << told;
      }
      for (const bool writes : {false, true}) EXPECT_EQ(use("plain", writes), 0) << told;
      EXPECT_EQ(store_.psql("SELECT count(*) FROM a.roads WHERE name = 'x'"), "0");
      if (way == kRenamed) {
        // Two tables of a schema can't share a name, so exchanging them takes three steps with
        // a.former in between.
        as(owner_,
           "ALTER TABLE a.roads RENAME TO former; ALTER TABLE a.other RENAME TO roads; ALTER TABLE "
           "a.former RENAME TO other");
        EXPECT_EQ(use("a.other", false), 0) << told;  // it is what it always was
      } else if (way == kDropped) {
        EXPECT_EQ(register_table(owner, "a.roads", "id"), 0) << why(owner);
      } else {
        GX_REGINFO* registration = nullptr;
        GX_reginfo_create(&registration);
        // The registration is written back just as it was read. The owner's call is what ends the
        // refusal, not a change in what it says.
        EXPECT_EQ(GX_registration_get_info(owner, "a.roads", registration), 0);
        EXPECT_EQ(GX_registration_alter(owner, registration), 0) << why(owner);
        GX_reginfo_free(registration);
      }
      EXPECT_EQ(use("a.roads", false), 0) << told;
      for (GX_CONNECTION* connection : {editor, owner}) GX_connection_free(connection);
      // What is left depends on the round: a.other after kRenamed, a.former after kRegistered,
      // a.past with kArchive.
      as(owner_, "DROP TABLE a.roads; DROP TABLE IF EXISTS a.other, a.former, a.past");
    }
  }
}

// Whatever he demands there is his affair: it shows where his table is at work, and not in all that
// others do.
TEST_F(PostgresqlOwners, KeepNobodyFromTidyingByWhatTheyDemand) {
  // The first two are checked only at the commit, so they fail later than the statement that
  // breaks them: a second "Bern" is accepted and then refused. The third is put on what lies
  // beside the table, whose name has to be looked up; NOT VALID spares the rows already there, and
  // new ones fail unless their state is negative.
  for (const char* demand : {"ALTER TABLE a.roads ADD UNIQUE (name) DEFERRABLE INITIALLY DEFERRED",
                             "ALTER TABLE a.past ADD UNIQUE (name) DEFERRABLE INITIALLY DEFERRED",
                             "DO $$ BEGIN EXECUTE (SELECT format('ALTER TABLE %s ADD CHECK "
                             "(kob_state < 0) NOT VALID', changes_id) "
                             "FROM kob_store.kob_registry WHERE table_name = 'a.roads'); END $$"}) {
    SCOPED_TRACE(demand);
    make_table(kVersions);
    GX_CONNECTION* owner = new_connection(owner_);
    ASSERT_EQ(kob::test::archive_table(owner, "a.roads", "a.past"), 0);
    ASSERT_EQ(add_row(owner, kVersions, "Bern"), 0) << why(owner);
    // A table of somebody else, which has nothing to do with a.roads but the store they share. The
    // editor works only on this one.
    ASSERT_EQ(run("CREATE TABLE lakes (name varchar(40))"), 0);
    ASSERT_EQ(register_table(handle_, "lakes", "id", GX_ROWID_ENGINE, true), 0);
    store_.psql("GRANT ALL ON lakes TO " + editor_);
    GX_connection_free(new_connection());
    GX_CONNECTION* editor = new_connection(editor_);
    EXPECT_EQ(edit(editor, "lakes", "DEFAULT", "Thun"), 0) << why(editor);
    as(owner_, demand);
    edit(owner, "a.roads", "DEFAULT", "Bern");  // one of them refuses it to him
    GX_connection_free(owner);
    EXPECT_EQ(edit(editor, "lakes", "DEFAULT", "Biel"), 0) << why(editor);
    GX_connection_free(editor);
    editor = new_connection(editor_);
    // Compressing goes over all tables, so it may fail here or not, depending on the demand. If it
    // does, the message has to name the table that is to blame.
    if (GX_state_compress_tree(editor))
      EXPECT_NE(why(editor).find("a.roads"), std::string::npos) << why(editor);
    EXPECT_EQ(edit(editor, "lakes", "DEFAULT", "Murten"), 0) << why(editor);
    // The three edits made before the demand, after it, and after the attempt to compress, in
    // alphabetical order.
    EXPECT_EQ(names_in_version(editor, "lakes", "DEFAULT"), "Biel Murten Thun");
    GX_connection_free(editor);
    as(owner_, "DROP TABLE a.roads; DROP TABLE a.past");
    ASSERT_EQ(GX_table_delete(handle_, "lakes"), 0);
  }
}

// Who gives a table to a colleague forgets what lies beside it. The error has what cures it.
TEST_F(PostgresqlOwners, TellWhatATableHasLeftBehind) {
  // Makes one edit of the kind as the new owner and gives the message if it fails, or an empty
  // string. The last return names std::string because a lambda without a return type needs the
  // same type in all its returns.
  const auto edit_by = [&](GX_CONNECTION* heir, Kind kind) {
    if (kind == kBranches) {
      int32_t branch = 0;
      const std::u16string name = u"branch" + std::u16string(1, u'a' + num_branches_++);
      EXPECT_EQ(kob::test::make_branch(heir, name.c_str(), &branch), 0);
      EXPECT_EQ(kob::test::work_in(heir, branch), 0);
      return kob::test::rename_in_branch(heir, "a.roads", u"name = 'x'") ? why(heir) : "";
    }
    GX_STREAM* stream = nullptr;
    GX_stream_create(heir, &stream);
    if (kind == kVersions) {
      GX_STATEINFO* state = nullptr;
      GX_stateinfo_create(&state);
      // First the state of DEFAULT, then the new state made from it, which the stream is set to.
      // DEFAULT itself isn't moved, so the row stays out of its sight.
      int64_t id = 0;
      EXPECT_EQ(kob::test::state_of(heir, "DEFAULT", &id), 0);
      EXPECT_EQ(GX_state_new_edit64(heir, state, id, state), 0);
      EXPECT_EQ(GX_stateinfo_get_id64(state, &id), 0);
      EXPECT_EQ(GX_stream_set_state64(stream, id, -1, 0), 0);
      GX_stateinfo_free(state);
    }
    const char* columns[] = {"name"};
    int32_t status = GX_stream_insert_table(stream, "a.roads", 1, columns);
    if (!status) status = GX_stream_set_string(stream, 1, "x");
    if (!status) status = GX_stream_execute(stream);
    GX_ERROR_A error{};
    GX_stream_get_ext_error(stream, &error);
    GX_stream_free(stream);
    return std::string(status ? error.err_msg1 : "");
  };
  store_.psql("GRANT CREATE ON SCHEMA a TO " + reader_);
  for (const Kind kind : {kVersions, kBranches, kArchive}) {
    SCOPED_TRACE(make_table(kind));
    // ALTER TABLE ... OWNER TO changes the owner of a.roads alone. What lies beside it stays with
    // the old one, and that is what the heir runs into.
    store_.psql("INSERT INTO a.roads (name) VALUES ('Bern'); ALTER TABLE a.roads OWNER TO " +
                reader_);
    GX_CONNECTION* const heir = new_connection(reader_);
    const std::string told = edit_by(heir, kind);
    const std::string reason = "what lies beside a.roads still belongs to " + owner_ + ": ";
    // Has to end the test when the text isn't found, because the position is used to cut the
    // message below.
    ASSERT_NE(told.find(reason), told.npos) << told;
    // What follows the colon is SQL, and it is run as it stands. The same edit on the same
    // connection has to succeed after it.
    store_.psql(told.substr(told.find(reason) + reason.size()));
    EXPECT_EQ(edit_by(heir, kind), "");
    GX_connection_free(heir);
    store_.psql("DROP TABLE a.roads; DROP TABLE IF EXISTS a.past");
  }
}

// Whoever followed such a line would never come to its end.
TEST_F(PostgresqlOwners, LeadNobodyAroundInTheTreeOfStates) {
  make_table(kVersions);
  GX_CONNECTION* const editor = new_connection(editor_);
  ASSERT_EQ(kob::test::make_version(editor, "draft", 0), 0);
  ASSERT_EQ(add_row(editor, kVersions, "Bern"), 0);
  // The time is in milliseconds. If a circle did get into the tree, the statement that follows it
  // would end with an error after 5 seconds and not hang the test.
  ASSERT_EQ(run(editor, "SET statement_timeout = 5000"), 0);
  // These would set a version to state -1, make each state its own parent, or give all of them the
  // parent -1. The store has to refuse each of them, and DEFAULT has to be readable as before.
  for (const char* sql : {"UPDATE kob_store.kob_versions SET state_id = -1 WHERE name = 'draft'",
                          "UPDATE kob_store.kob_states SET parent_state_id = state_id",
                          "UPDATE kob_store.kob_states SET parent_state_id = -1"})
    EXPECT_NE(run(editor, sql), 0) << sql;
  EXPECT_EQ(names(editor, kVersions), "Bern");
  GX_connection_free(editor);
}

}  // namespace
