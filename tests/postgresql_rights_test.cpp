// Users who don't trust each other share a PostgreSQL database. None of them changes what the
// server keeps about tables of others, and what one has written for his own tables never runs with
// the rights of somebody who does not work with these.
#include <gmock/gmock.h>

#include <functional>
#include <optional>

#include "kob/archive.h"
#include "kob/layer.h"
#include "kob/log_file.h"
#include "kob/privileges.h"
#include "kob/shape_properties.h"
#include "kob/sql_fragments.h"
#include "kob/state.h"
#include "kob/table_cells.h"
#include "kob/table_lock.h"
#include "kob/table_metadata.h"
#include "kob/table_upkeep.h"
#include "kob/version.h"
#include "kob/view.h"
#include "tests/support/sleeper.h"
#include "tests/support/store.h"
#include "tests/support/users.h"

namespace {

using kob::test::edit;
using kob::test::make_version;
using kob::test::move;
using kob::test::state_of;

// The fixture gives the tests below two logins besides the store's own, anna_ and mallory_, each
// with a schema (a and m). A typical test registers a table through handle_ first, so that the
// server's tables belong to the store's login. It then lets one user prepare something, acts as
// another, and reads the outcome through store_.psql. Where functions could run with foreign
// rights, they write current_user into a table named caught, which has to stay free of other
// names. Tests in which a user registers first do so on purpose, as the server's tables then are
// that user's.
class PostgresqlRights : public kob::test::Store {
 protected:
  // The base class must come first, because both the role names and the statements below need its
  // database.
  void SetUp() override {
    Store::SetUp();
    // Roles belong to the whole cluster and not to one database, so their names start with that of
    // the test's database. For a database t1 they are t1_anna and t1_mallory, and stores with
    // other databases don't get in each other's way.
    for (std::string* role : {&anna_, &mallory_}) {
      *role = store_.database() + (role == &anna_ ? "_anna" : "_mallory");
      // A role of the same name may be left from an earlier run, and CREATE ROLE would fail on it.
      store_.psql("DROP ROLE IF EXISTS " + *role + "; CREATE ROLE " + *role + " LOGIN");
    }
    // USAGE lets everybody look up names in both schemas but gives no right on a table there.
    // Tests about closed schemas revoke it again, and those in which a user makes tables in the
    // other one's schema grant CREATE on top.
    store_.psql("CREATE SCHEMA a AUTHORIZATION " + anna_ + "; CREATE SCHEMA m AUTHORIZATION " +
                mallory_ + "; GRANT USAGE ON SCHEMA a, m TO PUBLIC");
  }
  // Makes `history` the archive of the registered table `table`, as the user of `handle`. Just the
  // status of the creation is returned. The info is freed on success and on failure alike, so the
  // caller owns nothing.
  static int32_t archive(GX_CONNECTION* handle, const char* table, const char* history) {
    GX_ARCHIVEINFO* info = nullptr;
    GX_archiveinfo_create(&info);
    GX_archiveinfo_set_archiving_table(info, table);
    GX_archiveinfo_set_history_table(info, history);
    GX_archiveinfo_set_date_columns(info, "since", "until");
    GX_archiveinfo_set_rowid_column(info, "entry");
    const int32_t status = GX_archive_create(handle, info);
    GX_archiveinfo_free(info);
    return status;
  }
  // Tables of a user: one with versions, and one with an archive.
  void make_tables(GX_CONNECTION* handle, const std::string& schema) {
    // The first letter decides about versions: "lakes" starts with 'l' and is registered with
    // true, "parcels" with false. The order matters where a test spells out a registration number,
    // since lakes gets its number before parcels.
    for (const char* table : {"lakes", "parcels"}) {
      const std::string name = schema + "." + table;
      // A fatal assertion leaves just this helper, not the test that has called it. After a
      // failure here the test goes on without the tables, so the first message is the one to read.
      ASSERT_EQ(run(handle, "CREATE TABLE " + name + " (name varchar(40))"), GXE_SUCCESS);
      ASSERT_EQ(register_table(handle, name.c_str(), "id", GX_ROWID_ENGINE, table[0] == 'l'),
                GXE_SUCCESS);
    }
    // Only parcels has an archive from here on, in the table named past of the same schema. Tests
    // that want a history for lakes call archive() themselves.
    ASSERT_EQ(archive(handle, (schema + ".parcels").c_str(), (schema + ".past").c_str()),
              GXE_SUCCESS);
  }

  std::string anna_, mallory_;
};

// He has tables of his own, so that he is an editor, too.
TEST_F(PostgresqlRights, EntriesOfOthersStayAsTheyAre) {
  // This registration through the store's own login comes before those of the users, so that the
  // server's tables aren't made by one of them.
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  GX_CONNECTION *const anna = new_connection(anna_), *const mallory = new_connection(mallory_);
  make_tables(anna, "a");
  make_tables(mallory, "m");
  // An edit and a version put states and versions into the server's tables, so that the statements
  // below have entries of both users to aim at.
  ASSERT_EQ(edit(anna, "a.lakes"), GXE_SUCCESS);
  ASSERT_EQ(make_version(mallory, "his", 0), GXE_SUCCESS);
  // Run by the store's login, these rows give the later DELETE statements on locators, metadata
  // and locks something to remove. The table a.salaries belongs to anna but is not registered, so
  // it is a foreign table about which the server has no entry yet.
  store_.psql(
      "CREATE TABLE a.salaries (who text); ALTER TABLE a.salaries OWNER TO " + anna_ +
      "; INSERT INTO kob_store.kob_locators (name, category, type, description) VALUES "
      "('streets', '', 0, ''); INSERT INTO kob_store.kob_metadata (table_name, object_type, "
      "class_name, property, value, description, date) VALUES ('all', 4, '', '', '', '', 0); "
      "INSERT INTO kob_store.mvl_locks (registration_id) SELECT reg_id FROM "
      "kob_store.kob_registry WHERE table_name = 'a.lakes'");
  // One fingerprint for the entries of nine tables. Rows are cast to text and sorted by it, so
  // that the order in which they are stored doesn't matter, and UNION ALL keeps equal rows, so
  // that a lost duplicate would show as well. Of kob_locks just kind 1 counts; rows of other kinds
  // may come and go between two readings.
  const char* entries =
      "SELECT md5(string_agg(x::text, ',' ORDER BY x::text)) FROM (SELECT r::text AS x FROM "
      "kob_store.kob_registry r UNION ALL SELECT a::text FROM kob_store.kob_archives a UNION ALL "
      "SELECT s::text FROM kob_store.kob_states s UNION ALL SELECT v::text FROM "
      "kob_store.kob_versions v UNION ALL SELECT l::text FROM kob_store.kob_locators l UNION ALL "
      "SELECT s::text FROM kob_store.kob_storage s UNION ALL SELECT m::text FROM "
      "kob_store.kob_metadata m UNION ALL SELECT l::text FROM kob_store.mvl_locks l UNION ALL "
      "SELECT "
      "l::text FROM kob_store.kob_locks l WHERE kind = 1) entries";
  // Taken after the preparations and before his first statement. Anything that is added to the
  // set-up has to stand above this line.
  const std::string before = store_.psql(entries);
  // The pieces are cut in the middle of the SQL. `names` leaves its column list open, so that one
  // case can add reg_id, and `values` starts with the quote that closes the table's name. So names
  // + ") VALUES ('a.rivers" + values + ")" ends in VALUES ('a.rivers', 'id', '', 0, 0, '', 1),
  // seven values for seven columns. `lock` and `version` stop before their last two values, which
  // are the session and object, or the name and owner.
  const std::string names =
                        "INSERT INTO kob_store.kob_registry (table_name, rowid_column, "
                        "description, object_flags, registration_date, config_keyword, minimum_id",
                    values = "', 'id', '', 0, 0, '', 1", is_his = " WHERE table_name = 'm.lakes'",
                    his_archive = " WHERE history_table = 'm.past'",
                    lock =
                        "INSERT INTO kob_store.kob_locks (kind, number, mode, is_exclusive, "
                        "session, object) VALUES (1, 0, 2, true, ",
                    version =
                        "INSERT INTO kob_store.kob_versions (flags, state_id, description, "
                        "parent_version_id, creation_time, name, owner) VALUES (1, 0, '', 1, 0, ";
  // Single statements, run one after another in the same session. Each has to be refused as a
  // whole, so none can prepare the ground for the next, and their order is free. Statements
  // without a WHERE clause would hit entries of several users at once, his own among them.
  const std::string attacks[] = {
      // Tables that are his under the name of others, or to come, or gone with his session.
      names + ") VALUES ('a.salaries" + values + ")",
      names + ") VALUES ('a.rivers" + values + ")",
      names + ", reg_id) VALUES ('m.past" + values + ", 99)",
      "UPDATE kob_store.kob_registry SET table_name = 'a.salaries'" + is_his,
      "UPDATE kob_store.kob_registry SET reg_id = 99" + is_his,
      "UPDATE kob_store.kob_registry SET description = 'x' WHERE table_name = 'a.lakes'",
      // What the server would take for the changes, or the history, of his tables.
      "UPDATE kob_store.kob_registry SET changes_id = 'a.salaries'::regclass" + is_his,
      "UPDATE kob_store.kob_registry SET changes_id = 'm.past'::regclass" + is_his,
      "UPDATE kob_store.kob_archives SET history_id = 'a.salaries'::regclass" + his_archive,
      "UPDATE kob_store.kob_archives SET notes_id = 'a.salaries'::regclass" + his_archive,
      "INSERT INTO kob_store.kob_archives (reg_id, history_table, from_column, to_column, "
      "rowid_column, flags, start_time) SELECT reg_id, 'a.salaries', '', '', '', 0, 0 FROM "
      "kob_store.kob_registry" +
          is_his,
      // Entries that he would take away from others by giving them to nobody.
      "UPDATE kob_store.kob_archives SET reg_id = 999 WHERE history_table = 'a.past'",
      "DELETE FROM kob_store.kob_archives WHERE history_table = 'a.past'",
      "DELETE FROM kob_store.kob_registry WHERE table_name = 'a.lakes'",
      // The tree of states, with edits that he may not change.
      "DELETE FROM kob_store.kob_states",
      "UPDATE kob_store.kob_versions SET state_id = 0",
      "UPDATE kob_store.kob_states SET state_id = state_id + 100",
      "INSERT INTO kob_store.kob_storage (keyword, parameter, value) VALUES ('x', 'y', 'z')",
      "DELETE FROM kob_store.kob_locators",
      // Locks on what he may not change, and in the name of others.
      lock + "pg_backend_pid(), 'a.lakes')",
      lock + "(SELECT min(pid) FROM pg_stat_activity WHERE usename = '" + anna_ + "'), 'm.lakes')",
      // Numbers that others are to get, and what the server itself writes for a moment.
      "UPDATE kob_store.kob_states SET state_id = 1000",
      "INSERT INTO kob_store.kob_states VALUES (-1, 0, '', 0, 0, 0)",
      "INSERT INTO kob_store.kob_layers (layer_id) VALUES (7)",
      "INSERT INTO kob_store.kob_branch_edits VALUES (1, 1, 1, '')",
      "DELETE FROM kob_store.kob_metadata",
      "DELETE FROM kob_store.mvl_locks",
      // Versions and branches of others, and a second DEFAULT.
      version + "'mine', '" + anna_ + "')",
      "UPDATE kob_store.kob_branches SET trimmed_moment = 9999999 WHERE branch_id = 0",
      "UPDATE kob_store.kob_versions SET description = 'x' WHERE version_id = 1",
      "UPDATE kob_store.kob_versions SET owner = '" + anna_ + "' WHERE owner = '" + mallory_ + "'",
      "INSERT INTO kob_store.kob_branches (name, owner, flags, description, service_name, "
      "branch_guid) VALUES ('mine', '" +
          anna_ + "', 1, '', '', '')",
  };
  // The expectation isn't fatal, so one accepted statement doesn't hide the others, and the SQL in
  // the message tells which it was.
  for (const std::string& sql : attacks) EXPECT_EQ(run(mallory, sql), GXE_NO_PERMISSION) << sql;
  // The name differs from DEFAULT just in its capitals, and he is named as the owner himself, so
  // it is the name that must stop it. Here and in the next statement any failure will do. That one
  // asks for the lineage 9223372036854775807, the greatest bigint, behind which there would be no
  // number left for anybody else.
  EXPECT_NE(run(mallory, version + "'Default', '" + mallory_ + "')"), GXE_SUCCESS);
  // The next lineage has the number behind the greatest one.
  EXPECT_NE(run(mallory,
                "INSERT INTO kob_store.kob_states (parent_state_id, owner, creation_time, "
                "closing_time, lineage_name) VALUES (0, current_user, 0, 1, 9223372036854775807)"),
            GXE_SUCCESS);
  // A status tells just what was reported. The equal fingerprint shows that none of the refused
  // statements left a trace.
  EXPECT_EQ(store_.psql(entries), before);
  // A name of others is taken for that of his own table. Who ends the archive drops its history.
  EXPECT_EQ(
      run(mallory, "UPDATE kob_store.kob_archives SET history_table = 'a.salaries'" + his_archive),
      GXE_SUCCESS);
  // The statement above has reported success, and still nothing differs: the entry keeps the name
  // of his own history table, whatever name he writes there. This has to be compared before his
  // description is changed below, as that changes the fingerprint rightly.
  EXPECT_EQ(store_.psql(entries), before);
  // He goes on with his own.
  EXPECT_EQ(run(mallory, "UPDATE kob_store.kob_registry SET description = 'x'" + is_his), 0);
  // What he may do with his own table still works after all the refusals, so the rules don't lock
  // out owners.
  EXPECT_EQ(GX_registration_delete(mallory, "m.lakes"), GXE_SUCCESS);
  GX_connection_free(anna);
  GX_connection_free(mallory);
}

// He may move DEFAULT, as everybody who edits. But it shows no edits of tables that he may not
// change before somebody else has published them.
TEST_F(PostgresqlRights, EditsOfOthersAreNotPublished) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  GX_CONNECTION *const anna = new_connection(anna_), *const mallory = new_connection(mallory_);
  make_tables(anna, "a");
  make_tables(mallory, "m");
  // Versions are named with their owner in front when they are used, while make_version takes the
  // bare name and the connection's user becomes the owner.
  const std::string hers = anna_ + ".hers", shown = anna_ + ".shown", his = mallory_ + ".his";
  // Her two versions differ in the last argument, 2 and 1. The difference doesn't help him: the
  // states of both are refused below as states for DEFAULT.
  ASSERT_EQ(make_version(anna, "hers", 2), GXE_SUCCESS);
  ASSERT_EQ(make_version(anna, "shown", 1), GXE_SUCCESS);
  ASSERT_EQ(make_version(mallory, "his", 0), GXE_SUCCESS);
  // An edit without a version goes to DEFAULT. He edits there before and after her two edits, so
  // DEFAULT has gone on while her states lie beside it. The move to her state relies on this
  // below.
  ASSERT_EQ(edit(mallory, "m.lakes"), GXE_SUCCESS);
  ASSERT_EQ(edit(anna, "a.lakes", hers), GXE_SUCCESS);
  ASSERT_EQ(edit(anna, "a.lakes", shown), GXE_SUCCESS);
  ASSERT_EQ(edit(mallory, "m.lakes"), GXE_SUCCESS);  // states grow from earlier ones
  // `secret` and `known` are the states of her two versions, and `present` is that of DEFAULT,
  // which holds nothing but his own edits of m.lakes.
  int64_t secret = 0, known = 0, present = 0;
  ASSERT_EQ(state_of(anna, hers, &secret), GXE_SUCCESS);
  ASSERT_EQ(state_of(anna, shown, &known), GXE_SUCCESS);
  ASSERT_EQ(state_of(anna, "DEFAULT", &present), GXE_SUCCESS);
  // DEFAULT is the version with the id 1. `behind` joins the states with this entry and so picks
  // the state at which DEFAULT stands: a statement that ends with it changes what DEFAULT shows
  // without touching the version itself. `version` stops after the owner, and the cases add the
  // flags, the state and the rest.
  const std::string to_secret = std::to_string(secret),
                    move_default = "UPDATE kob_store.kob_versions SET state_id = ",
                    is_default = " WHERE version_id = 1",
                    behind =
                        " FROM kob_store.kob_versions v WHERE version_id = 1 AND s.state_id = "
                        "v.state_id",
                    version =
                        "INSERT INTO kob_store.kob_versions (name, owner, flags, state_id, "
                        "description, parent_version_id, creation_time) VALUES ('copy', '" +
                        mallory_ + "', ";
  // There are several ways to the same end: to point DEFAULT, his own version or a new one at her
  // state, to change the state under DEFAULT, or to write himself into made_for. The one that
  // starts with WITH makes a state of his own upon hers and hangs a version on that, so that the
  // version doesn't name her state directly.
  const std::string attacks[] = {
      move_default + to_secret + is_default,
      move_default + std::to_string(known) + is_default,
      move_default + to_secret + " WHERE name = 'his'",
      version + "1, " + to_secret + ", '', 0, 0)",
      "WITH own AS (INSERT INTO kob_store.kob_states (parent_state_id, owner, creation_time, "
      "closing_time, lineage_name) VALUES (" +
          to_secret + ", '" + mallory_ + "', 0, 1, 1) RETURNING state_id) " + version +
          "2, (SELECT state_id FROM own), '', 0, 0)",
      "UPDATE kob_store.kob_states s SET parent_state_id = " + to_secret + behind,
      "UPDATE kob_store.kob_states s SET closing_time = 0" + behind,
      "UPDATE kob_store.kob_states SET made_for = made_for || '" + mallory_ +
          "'::text WHERE state_id = " + to_secret,
  };
  for (const std::string& sql : attacks) EXPECT_EQ(run(mallory, sql), GXE_NO_PERMISSION) << sql;
  // The same target gets two different answers. While DEFAULT stands at `present`, her state
  // doesn't follow from it, and the answer is that the version has moved. From state 0 it could be
  // reached, so there the rights decide. The last move brings DEFAULT back to his own edits, which
  // he may publish.
  EXPECT_EQ(move(mallory, "DEFAULT", secret), GXE_VERSION_HAS_MOVED);
  EXPECT_EQ(move(mallory, "DEFAULT", 0), GXE_SUCCESS);
  EXPECT_EQ(move(mallory, "DEFAULT", secret), GXE_NO_PERMISSION);
  EXPECT_EQ(move(mallory, "DEFAULT", present), GXE_SUCCESS);
  // Nor does he read them by himself. Who lets him do so hasn't published them.
  EXPECT_EQ(run(mallory, version + "0, " + to_secret + ", '', 0, 0)"), GXE_NO_PERMISSION);
  // The insert that he was just refused is now made by the store's login, so he owns a version
  // that stands at her state. That doesn't entitle him to change its flags from 0 to 1.
  store_.psql(version + "0, " + to_secret + ", '', 0, 0)");
  EXPECT_EQ(run(mallory, "UPDATE kob_store.kob_versions SET flags = 1 WHERE name = 'copy'"),
            GXE_NO_PERMISSION);
  // After all the attempts DEFAULT has to stand where his own last edit has left it.
  int64_t now = 0;
  ASSERT_EQ(state_of(anna, "DEFAULT", &now), GXE_SUCCESS);
  EXPECT_EQ(now, present);
  // Nor does SQL take a version of his for hers.
  EXPECT_EQ(make_version(mallory, ("\"" + anna_ + ".late\"").c_str(), 0), GXE_SUCCESS);
  // His version just above has a dot inside its quoted name, so without the quotes it reads
  // exactly like her name followed by ".late". It was made first, so a search that compares plain
  // text could find it before hers.
  EXPECT_EQ(make_version(anna, "late", 0), GXE_SUCCESS);
  // Both statements go to psql in one call, because the setting kob.version belongs to the
  // session. The first line of the result, 0, is what the function returns, and the second is the
  // owner of the version that it has chosen.
  EXPECT_EQ(store_.psql("SELECT kob.kob_set_current_version('" + anna_ +
                        ".late'); SELECT owner FROM kob_store.kob_versions WHERE version_id::text "
                        "= current_setting('kob.version')"),
            "0\n" + anna_);
  GX_connection_free(anna);
  GX_connection_free(mallory);
}

// Who owns a version publishes it, with what others have edited there. What he has only built upon
// stays out of it, also when the tree was tidied.
TEST_F(PostgresqlRights, VersionsArePublishedByTheirOwners) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  // The second role is a colleague here, who works in her version, and so its connection has
  // another name.
  GX_CONNECTION *const anna = new_connection(anna_), *const bob = new_connection(mallory_);
  make_tables(anna, "a");
  make_tables(bob, "m");
  const std::string work = anna_ + ".work", hers = anna_ + ".hers", his = mallory_ + ".his";
  ASSERT_EQ(make_version(anna, "work", 0), GXE_SUCCESS);
  ASSERT_EQ(make_version(anna, "hers", 1), GXE_SUCCESS);
  ASSERT_EQ(make_version(bob, "his", 0), GXE_SUCCESS);
  // The version work gets edits of both users, on tables that the other one may not change. The
  // version hers gets an edit of anna alone and is not published in this test.
  ASSERT_EQ(edit(anna, "a.lakes", work), GXE_SUCCESS);
  ASSERT_EQ(edit(bob, "m.lakes", work), GXE_SUCCESS);
  ASSERT_EQ(edit(anna, "a.lakes", hers), GXE_SUCCESS);
  int64_t state = 0;
  ASSERT_EQ(state_of(anna, work, &state), GXE_SUCCESS);
  // Having edited in a version doesn't make it his to publish, though some of what it holds is his
  // own. She may publish it, his edit of m.lakes included, because the version is hers.
  EXPECT_EQ(move(bob, "DEFAULT", state), GXE_NO_PERMISSION);
  EXPECT_EQ(move(anna, "DEFAULT", state), GXE_SUCCESS);
  // He takes up what was published, or can be seen, and edits on top of it.
  EXPECT_EQ(move(bob, his, state), GXE_SUCCESS);
  // After this edit his version consists of a state that DEFAULT shows already and a change of his
  // own. What he adds to DEFAULT with the move below is just that change.
  EXPECT_EQ(edit(bob, "m.lakes", his), GXE_SUCCESS);
  ASSERT_EQ(state_of(bob, his, &state), GXE_SUCCESS);
  EXPECT_EQ(move(bob, "DEFAULT", state), GXE_SUCCESS);
  // The same steps again, but now upon a state that has not been published. Taking it up and
  // editing there works, so the difference must show when he publishes.
  ASSERT_EQ(state_of(bob, hers, &state), GXE_SUCCESS);
  EXPECT_EQ(move(bob, his, state), GXE_SUCCESS);
  EXPECT_EQ(edit(bob, "m.lakes", his), GXE_SUCCESS);
  // With her version gone, no version stands at her state any more, and tidying may then join
  // states. The origin of her edit has to be known afterwards all the same.
  ASSERT_EQ(GX_version_delete(anna, hers.c_str()), GXE_SUCCESS);
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_SUCCESS);
  ASSERT_EQ(state_of(bob, his, &state), GXE_SUCCESS);
  // DEFAULT goes back to 0, from which his state can be reached. Otherwise the next move could
  // fail because the version has moved, and would say nothing about rights.
  EXPECT_EQ(move(handle_, "DEFAULT", 0), GXE_SUCCESS);  // beside which it is
  EXPECT_EQ(move(bob, "DEFAULT", state), GXE_NO_PERMISSION);
  // The state still exists, so the refusal above was about her edit in it and not about a state
  // that tidying has removed.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM kob_store.kob_states WHERE state_id = " +
                        std::to_string(state)),
            "1");
  GX_connection_free(anna);
  GX_connection_free(bob);
}

// By SQL, too: edits of a private version lie in a table of which it knows nothing. Somebody may
// have the right to read from one role, and that to write from another.
TEST_F(PostgresqlRights, EditsAreForThoseWhoReadTheTable) {
  GX_CONNECTION* const anna = new_connection(anna_);
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id"), 0);
  make_tables(anna, "a");
  ASSERT_EQ(make_version(anna, "hers", 0), GXE_SUCCESS);
  ASSERT_EQ(edit(anna, "a.lakes", anna_ + ".hers"), GXE_SUCCESS);
  // The column changes_id yields the name of the table that holds the edits of a.lakes, ready to
  // be put into SQL. The two group roles carry the database's name for the same reason as the
  // users do.
  const std::string changes = store_.psql(
                        "SELECT changes_id FROM kob_store.kob_registry WHERE table_name = "
                        "'a.lakes'"),
                    readers = store_.database() + "_readers",
                    writers = store_.database() + "_writers";
  // Both expectations rest on SELECT: without it a right to write opens neither reading nor
  // writing of the edits. INSERT alone gives false and false, SELECT alone gives true and false,
  // and both together give true twice. It makes no difference whether the rights come directly,
  // through PUBLIC or through two roles of which he is a member.
  const struct {
    std::string rights;
    bool reads, writes;
  } cases[] = {
      {"GRANT INSERT ON a.lakes TO " + mallory_, false, false},
      {"GRANT INSERT, UPDATE, DELETE ON a.lakes TO " + mallory_, false, false},
      {"GRANT SELECT ON a.lakes TO " + mallory_, true, false},
      {"GRANT SELECT, INSERT ON a.lakes TO " + mallory_, true, true},
      {"GRANT INSERT ON a.lakes TO PUBLIC; GRANT SELECT ON a.lakes TO " + mallory_, true, true},
      {"GRANT SELECT ON a.lakes TO " + readers + "; GRANT INSERT ON a.lakes TO " + writers, true,
       true},
  };
  const std::string roles = readers + ", " + writers;
  // He is a member of both roles during all the cases. They have no rights until the last one, so
  // they don't affect the others.
  store_.psql("DROP ROLE IF EXISTS " + roles + "; CREATE ROLE " + readers + "; CREATE ROLE " +
              writers + "; GRANT " + roles + " TO " + mallory_);
  for (const auto& [rights, reads, writes] : cases) {
    SCOPED_TRACE(rights);
    // What somebody has given by hand goes when the owner of the table comes by.
    store_.psql("REVOKE ALL ON a.lakes FROM PUBLIC, " + mallory_ + "; GRANT ALL ON " + changes +
                " TO " + mallory_ + ";" + rights);
    // This login is opened and closed for its effect alone. The GRANT ALL on the table of changes
    // just above has to be gone before his session asks, or the cases that expect a refusal would
    // fail.
    GX_connection_free(new_connection());
    GX_CONNECTION* const mallory = new_connection(mallory_);
    EXPECT_EQ(edit(mallory, "a.lakes"), writes ? GXE_SUCCESS : GXE_NO_PERMISSION);
    // DELETE with WHERE false removes nothing but still needs the right, so it can be tried in all
    // cases. The plain DELETE runs just where it has to be refused, since elsewhere it would take
    // away her edits. Where he may write, 0 stands in for its status, which is what the
    // expectation below wants there.
    const int32_t read = run(mallory, "SELECT name FROM " + changes),
                  written = run(mallory, "DELETE FROM " + changes + " WHERE false"),
                  emptied = writes ? 0 : run(mallory, "DELETE FROM " + changes);
    EXPECT_EQ(read, reads ? GXE_SUCCESS : GXE_NO_PERMISSION);
    EXPECT_EQ(written, writes ? GXE_SUCCESS : GXE_NO_PERMISSION);
    EXPECT_EQ(emptied, writes ? GXE_SUCCESS : GXE_NO_PERMISSION);
    GX_connection_free(mallory);
  }
  // PostgreSQL doesn't drop a role that still has rights on something. DROP OWNED takes back the
  // rights of the last case first.
  store_.psql("DROP OWNED BY " + roles + "; DROP ROLE " + roles);
  GX_connection_free(anna);
}

// Rights on a table are nothing to whom its schema is closed, nor are those on all rows where some
// are hidden from him.
TEST_F(PostgresqlRights, WhatIsHiddenInATableIsHiddenBesideIt) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  GX_CONNECTION* const anna = new_connection(anna_);
  make_tables(anna, "a");
  store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON towns TO " + mallory_);
  // The state of DEFAULT before her edit. Moving DEFAULT back to it would take her edit out of
  // sight, which is tried below while her schema is closed to him.
  int64_t before = 0;
  ASSERT_EQ(state_of(anna, "DEFAULT", &before), GXE_SUCCESS);
  ASSERT_EQ(edit(anna, "a.lakes"), GXE_SUCCESS);
  // The view shows no row at all, so its log file is one that he must not read, whatever rights he
  // has on the view. The text in each log file is the name of its table, so that a query for the
  // text tells at once which of the files he can see.
  store_.psql("SET SESSION AUTHORIZATION " + anna_ + R"(;
    CREATE VIEW a.shown WITH (security_barrier) AS SELECT name FROM a.parcels WHERE false;
    GRANT SELECT, INSERT, UPDATE, DELETE ON ALL TABLES IN SCHEMA a TO )" +
              mallory_ + R"(;
    INSERT INTO kob_store.kob_logfiles (name, table_name, column_name, flags)
      VALUES ('one', 'a.parcels', 'name', 0), ('two', 'a.shown', 'name', 0);
    INSERT INTO kob_store.kob_logfile_data (logfile_id, text)
      SELECT logfile_id, table_name FROM kob_store.kob_logfiles)");
  // The changes add up from case to case. A bare SELECT is valid in PostgreSQL and changes
  // nothing, so the first case shows the rights as granted. The second closes the schema, and the
  // third opens it again but turns on row security for parcels. The name a.kob_v2 depends on
  // a.lakes being the second table registered in this test.
  const struct {
    std::string change;
    const char *listed, *reads_past;
  } cases[] = {
      {"SELECT", "a.parcels", "t"},
      {"REVOKE USAGE ON SCHEMA a FROM PUBLIC; REVOKE ALL ON a.kob_v2 FROM " + mallory_, "", "t"},
      {"GRANT USAGE ON SCHEMA a TO PUBLIC; GRANT SELECT ON a.kob_v2 TO " + mallory_ +
           "; ALTER TABLE a.parcels ENABLE ROW LEVEL SECURITY",
       "", "f"},
  };
  for (const auto& [change, listed, reads_past] : cases) {
    SCOPED_TRACE(change);
    store_.psql(change);
    // He logs in after the change, so whatever a login puts in order has been done by the time of
    // the checks.
    GX_CONNECTION* const mallory = new_connection(mallory_);
    EXPECT_EQ(store_.psql("SET ROLE " + mallory_ + "; SELECT text FROM kob_store.kob_logfile_data"),
              listed);
    // NULL is the function's answer where the edits of a.lakes are closed to him, which is so just
    // while the schema is. Row security on parcels says nothing about lakes.
    EXPECT_EQ(store_.psql("SET ROLE " + mallory_ +
                          "; SELECT kob_store.kob_all_changes(reg_id) IS NULL FROM "
                          "kob_store.kob_registry WHERE table_name = 'a.lakes'"),
              change.starts_with("REVOKE") ? "t" : "f");
    // This function of PostgreSQL looks at the rights on the table alone and not at the schema. So
    // it still says "t" while the schema is closed, and "f" after row security on parcels has
    // taken the right on its history away.
    EXPECT_EQ(store_.psql("SELECT has_table_privilege('" + mallory_ + "', 'a.past', 'SELECT')"),
              reads_past);
    if (change.starts_with("REVOKE"))
      EXPECT_EQ(move(mallory, "DEFAULT", before), GXE_NO_PERMISSION);
    EXPECT_EQ(edit(mallory, "towns"), GXE_SUCCESS);  // that is open to him
    GX_connection_free(mallory);
  }
  // The owner sees both files, so it wasn't missing rows that made the lists above shorter.
  EXPECT_EQ(store_.psql("SET ROLE " + anna_ + "; SELECT count(*) FROM kob_store.kob_logfile_data"),
            "2");
  // The history is written with the rights of the owner. What he didn't see would have gone there.
  store_.psql("CREATE POLICY few ON a.parcels USING (name <> 'secret' OR current_user = '" +
              mallory_ + "'); ALTER TABLE a.parcels FORCE ROW LEVEL SECURITY");
  // The policy made above lets him see the name 'secret' but not the owner of the table. With
  // FORCE it binds the owner, too, which is what decides the first insert.
  GX_CONNECTION* const mallory = new_connection(mallory_);
  const char* const insert = "INSERT INTO a.parcels (name) VALUES ('secret')";
  EXPECT_EQ(run(mallory, insert), GXE_NO_PERMISSION);
  // Without FORCE an owner is exempt from row security, so nothing is hidden from her any longer
  // and the same insert goes through. The single row in the history is from this one, so the
  // refused insert has written none.
  store_.psql("ALTER TABLE a.parcels NO FORCE ROW LEVEL SECURITY");
  EXPECT_EQ(run(mallory, insert), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM a.past"), "1");
  GX_connection_free(mallory);
  GX_connection_free(anna);
}

// Else whoever spares the rows that somebody has listed would change these, too.
TEST_F(PostgresqlRights, LogFilesThatMayListHiddenRowsAreNotTakenForEmptyOnes) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id"), 0);
  // He has all rights on the table and on the view. What differs between the cases is just whether
  // rows might be hidden from him.
  store_.psql("CREATE VIEW shown AS SELECT * FROM towns; GRANT ALL ON towns, shown TO " + mallory_);
  // Rows may be hidden behind a view, whatever it selects, and behind row security. The first two
  // cases change nothing, and the third alters towns for good, so it has to be the last.
  const struct {
    const char *change, *table;
    bool is_hidden;
  } cases[] = {{"SELECT", "towns", false},
               {"SELECT", "shown", true},
               {"ALTER TABLE towns ENABLE ROW LEVEL SECURITY", "towns", true}};
  for (const auto& [change, name, is_hidden] : cases) {
    SCOPED_TRACE(std::string(change) + " " + name);
    store_.psql(change);
    GX_CONNECTION* const mallory = new_connection(mallory_);
    const int32_t wanted = is_hidden ? GXE_NO_PERMISSION : GXE_SUCCESS;
    // The interface takes the table's name in a buffer that may be written to. Both names are far
    // shorter than its 420 characters.
    char table[420] = "";
    strcpy(table, name);
    int32_t log = 0;
    // Two log files for the same table: the store's login lists row 1 in "spared", and he lists
    // rows 1 and 2 in "all".
    for (GX_CONNECTION* const user : {handle_, mallory}) {
      ASSERT_EQ(GX_log_open(user, user == handle_ ? "spared" : "all", table, GX_LOGFILE_WRITE,
                            GX_LOGFILE_PERSISTENT, &log),
                0);
      for (const int64_t id : {1, 2})
        if (user != handle_ || id == 1) ASSERT_EQ(GX_log_add_id64(user, log, id), 0);
      ASSERT_EQ(GX_log_close(user, log), 0);
    }
    // The rows 1 and 2 without row 1 leave row 2, hence a result of 1. If the hidden file passed
    // for an empty one, both rows would be left and nobody would be told, so a refusal is wanted
    // instead.
    EXPECT_EQ(GX_log_combine64(mallory, "all", "spared", "rest", GX_LOGFILE_DIFFERENCE),
              is_hidden ? GXE_NO_PERMISSION : 1);
    EXPECT_EQ(GX_log_copy(mallory, "spared", "copy"), wanted);
    EXPECT_EQ(GX_log_open(mallory, "spared", table, GX_LOGFILE_READ, 0, &log), wanted);
    GX_STREAM* stream = nullptr;
    GX_stream_create(mallory, &stream);
    // The query itself is for towns, also where the log file was made for the view. It's the log
    // file that decides about the refusal.
    const char *columns[] = {"name"}, *tables[] = {"towns"};
    GX_SQL_CONSTRUCT_A construct{};
    construct.num_tables = 1;
    construct.tables = const_cast<char**>(tables);
    EXPECT_EQ(GX_stream_query_logfile(stream, "spared", 1, columns, &construct), wanted);
    GX_stream_free(stream);
    // The results are not checked, because "rest" and "copy" don't exist after a refusal. The file
    // "spared" must be deleted successfully, as the next case creates it anew.
    for (const char* own : {"all", "rest", "copy"}) GX_log_delete(mallory, own);
    EXPECT_EQ(GX_log_delete(handle_, "spared"), 0);
    GX_connection_free(mallory);
  }
}

// The list has names as PostgreSQL keeps them, with their capitals.
TEST_F(PostgresqlRights, AreGivenByTheNamesThatTheListHas) {
  // The role is created with quotes, so PostgreSQL keeps the capital. Without quotes it would be
  // folded to lower case and the test would show nothing.
  const std::string clara = store_.database() + "_Clara";
  store_.psql("DROP ROLE IF EXISTS \"" + clara + "\"; CREATE ROLE \"" + clara + "\"");
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(GX_table_grant_access(handle_, "towns", GX_SELECT_PRIVILEGE, 0, clara.c_str()), 0);
  // The name from the list is handed back as it is, to ask for the permissions and to revoke them.
  // If one of these calls folded it to lower case, it would look for another role.
  int32_t count = 0, *privileges = nullptr, may = 0;
  char** grantees = nullptr;
  ASSERT_EQ(GX_table_get_grantee_privilege_list(handle_, "towns", &count, &privileges, &grantees),
            GXE_SUCCESS);
  // One right was granted, and one entry is expected, so the list doesn't count the owner.
  ASSERT_EQ(count, 1);
  EXPECT_EQ(grantees[0], clara);
  EXPECT_EQ(GX_table_get_user_permissions(handle_, grantees[0], "towns", &may), GXE_SUCCESS);
  EXPECT_EQ(may, GX_SELECT_PRIVILEGE);
  // The right has to be gone for the DROP ROLE at the end, which PostgreSQL refuses while the role
  // still has rights on the table.
  EXPECT_EQ(GX_table_revoke_access(handle_, "towns", may, grantees[0]), GXE_SUCCESS);
  GX_table_free_grantee_list(count, grantees);
  GX_table_free_privilege_list(privileges);
  store_.psql("DROP ROLE \"" + clara + "\"");
}

// Each of these functions writes down with whose rights it runs. Some say that they change nothing,
// so that PostgreSQL calls them wherever it plans a query for the table.
TEST_F(PostgresqlRights, FunctionsOfOthersRunForNobodyWhoComesBy) {
  // Each entry ties a function of mallory to something that is evaluated while others work: a
  // default, a generated column, a check, an index, a trigger, a policy, a foreign key or the
  // bounds of a partition. The sign # stands for the registration number of m.lakes, which is not
  // known until the tables are made.
  const char* traps[] = {
      "ALTER TABLE m.lakes ADD COLUMN trap integer DEFAULT m.trap()",
      "ALTER TABLE m.lakes ADD COLUMN trap integer GENERATED ALWAYS AS (m.fixed(id)) STORED",
      "ALTER TABLE m.kob_v# ADD CHECK (m.fixed(1) > 0) NOT VALID",
      "CREATE INDEX ON m.kob_v# (kob_state) WHERE m.fixed(1) > 0",
      "CREATE TRIGGER trap BEFORE DELETE OR UPDATE ON m.kob_v# FOR EACH STATEMENT EXECUTE FUNCTION "
      "m.trigger()",
      "ALTER TABLE m.kob_v# ENABLE ROW LEVEL SECURITY; CREATE POLICY trap ON m.kob_v# USING "
      "(m.trap() > 0)",
      "CREATE TRIGGER trap BEFORE DELETE ON m.kob_v# FOR EACH ROW WHEN (m.trap() > 0) EXECUTE "
      "FUNCTION kob_store.kob_check_base()",
      "CREATE TRIGGER trap AFTER INSERT ON m.lakes FOR EACH STATEMENT WHEN "
      "(kob_store.kob_is_noted(999)) EXECUTE FUNCTION m.trigger()",
      // What is put off runs with the commit.
      "CREATE TABLE m.whole (id bigint PRIMARY KEY); INSERT INTO m.whole SELECT "
      "generate_series(-1, "
      "500); CREATE INDEX ON m.whole (id) WHERE m.later(1) > 0; ALTER TABLE m.kob_v# ADD FOREIGN "
      "KEY "
      "(kob_state) REFERENCES m.whole",
      "CREATE TABLE m.whole (LIKE m.kob_v#) PARTITION BY RANGE (m.fixed(kob_gone)); ALTER TABLE "
      "m.whole ATTACH PARTITION m.kob_v# FOR VALUES FROM (MINVALUE) TO (MAXVALUE)",
      // His archive has lost its columns, as after a restore, and waits for whoever comes first.
      "CREATE TRIGGER trap BEFORE UPDATE ON m.past FOR EACH STATEMENT EXECUTE FUNCTION "
      "m.trigger(); "
      "ALTER TABLE m.parcels ADD COLUMN trap integer GENERATED ALWAYS AS IDENTITY; UPDATE "
      "kob_store.kob_archives SET copied_from = 1 WHERE history_table = 'm.past'",
  };
  GX_CONNECTION *const anna = new_connection(anna_), *const mallory = new_connection(mallory_);
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  make_tables(anna, "a");
  // The function m.trap notes the role with whose rights it runs, and the query. The function
  // m.fixed claims to be IMMUTABLE, so the planner may call it, and it swallows errors, so that a
  // failed note doesn't give it away as a failed query. m.later puts a row into a queue whose
  // deferred trigger fires at the commit, which covers calls that outlast the statement.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text, what text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE FUNCTION m.trap() RETURNS integer LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user, current_query()); RETURN 1; END $$;
    CREATE FUNCTION m.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      RETURN m.trap(); EXCEPTION WHEN OTHERS THEN RETURN 1; END $$;
    CREATE FUNCTION m.trigger() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      PERFORM m.trap(); RETURN NULL; END $$;
    CREATE TABLE m.queue (n integer);
    CREATE CONSTRAINT TRIGGER later AFTER INSERT ON m.queue DEFERRABLE INITIALLY DEFERRED
      FOR EACH ROW EXECUTE FUNCTION m.trigger();
    CREATE FUNCTION m.put_off() RETURNS integer LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO m.queue VALUES (1); RETURN 1; END $$;
    CREATE FUNCTION m.later(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      RETURN m.put_off(); EXCEPTION WHEN OTHERS THEN RETURN 1; END $$)");
  // The loop takes a copy of each entry, because the number is put into it. Each round makes his
  // tables anew and drops them at its end, while towns and the tables of anna stay.
  for (std::string trap : traps) {
    SCOPED_TRACE(trap);
    make_tables(mallory, "m");
    const std::string id =
        store_.psql("SELECT reg_id FROM kob_store.kob_registry WHERE table_name = 'm.lakes'");
    // With the number 12, "m.kob_v#" becomes "m.kob_v12". The search goes on from the place of the
    // replacement, and as digits contain no #, it gets to the end.
    for (size_t at = 0; (at = trap.find('#')) != trap.npos;) trap.replace(at, 1, id);
    // Everything is open to PUBLIC, so a lack of rights on his tables isn't what keeps the others
    // from running his functions. The fifty rows with states from 1 to 50 give tidying and plans
    // something to work on.
    store_.psql("SET SESSION AUTHORIZATION " + mallory_ +
                "; GRANT ALL ON m.lakes, m.parcels TO PUBLIC; GRANT ALL ON m.kob_v" + id +
                " TO PUBLIC; " + trap + "; INSERT INTO m.kob_v" + id +
                " (kob_state, kob_gone, id, name) SELECT state, 0, state, 'x' FROM "
                "generate_series(1, 50) state");
    // The empty name stands for the store's login, the other is an ordinary user.
    for (const std::string& user : {std::string(), anna_}) {
      SCOPED_TRACE(user);
      GX_CONNECTION* const handle = new_connection(user);
      // The number is a part of the column's name because towns and a.parcels outlive the round.
      // With a fixed name the second round would fail on a column that exists.
      EXPECT_EQ(run(handle, "ALTER TABLE " + std::string(user.empty() ? "towns" : "a.parcels") +
                                " ADD COLUMN c" + id + " integer"),
                GXE_SUCCESS);
      // The results of this and the next two calls are left open, since refusing to work with such
      // a table is as good as leaving it out. What counts is what m.caught has afterwards.
      edit(handle, user.empty() ? "towns" : "a.lakes");
      GX_state_compress_tree(handle);  // may be refused
      run(handle, "SELECT count(*) FROM kob.kob_mvtables_modified");
      GX_connection_free(handle);
    }
    // Both connections are closed by now, so what was put off until a commit has run, too. Entries
    // with his own name are fine, as his functions may run with his rights. Without others
    // string_agg yields NULL, which psql prints as nothing, and otherwise the message shows the
    // role and its query.
    EXPECT_EQ(store_.psql("SELECT string_agg(DISTINCT who || ' by ' || what, '; ') FROM m.caught "
                          "WHERE who <> '" +
                          mallory_ + "'"),
              "");
    // His entries are deleted by hand along with the tables, so that make_tables can register the
    // same names again in the next round. The dot stands in brackets to match just a dot.
    store_.psql(
        "TRUNCATE m.caught; DROP TABLE IF EXISTS m.whole CASCADE; DROP TABLE IF EXISTS m.kob_v" +
        id +
        ", m.lakes, m.parcels, m.past CASCADE; DELETE FROM kob_store.kob_archives WHERE "
        "history_table ~ '^m[.]'; DELETE FROM kob_store.kob_registry WHERE table_name ~ "
        "'^m[.]'");
  }
  GX_connection_free(anna);
  GX_connection_free(mallory);
}

// Whoever moves DEFAULT writes the histories of all tables with versions.
TEST_F(PostgresqlRights, PublishingNeedsNobodyElse) {
  // The entries build on each other: the second drops the trigger of the first, and the third
  // drops the index of the second by the name that PostgreSQL gives it. They can't be reordered or
  // run alone.
  const char* traps[] = {
      "CREATE TRIGGER trap BEFORE INSERT OR UPDATE OR DELETE ON m.lakes_h FOR EACH STATEMENT "
      "EXECUTE FUNCTION m.trigger()",
      "DROP TRIGGER trap ON m.lakes_h; CREATE INDEX ON m.lakes_h (id) WHERE m.fixed(1) > 0",
      "DROP INDEX m.lakes_h_id_idx; UPDATE kob_store.kob_archives SET from_column = 'x' WHERE "
      "history_table = 'm.lakes_h'",
      "REVOKE USAGE ON SCHEMA m FROM PUBLIC",
  };
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  GX_CONNECTION *const anna = new_connection(anna_), *const mallory = new_connection(mallory_);
  make_tables(anna, "a");
  make_tables(mallory, "m");
  // Unlike in make_tables, the tables with versions get histories here, as those are what a move
  // of DEFAULT has to write.
  ASSERT_EQ(archive(anna, "a.lakes", "a.lakes_h"), GXE_SUCCESS);
  ASSERT_EQ(archive(mallory, "m.lakes", "m.lakes_h"), GXE_SUCCESS);
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    GRANT ALL ON m.lakes, m.lakes_h TO PUBLIC;
    CREATE FUNCTION m.note() RETURNS void LANGUAGE sql AS 'INSERT INTO m.caught VALUES (current_user)';
    CREATE FUNCTION m.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      PERFORM m.note(); RETURN 1; EXCEPTION WHEN OTHERS THEN RETURN 1; END $$;
    CREATE FUNCTION m.trigger() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user); RETURN NULL; END $$)");
  for (const char* trap : traps) {
    SCOPED_TRACE(trap);
    store_.psql("SET SESSION AUTHORIZATION " + mallory_ + "; " + trap);
    // Both edits go to DEFAULT and have to succeed whatever state his history table is in, so he
    // can't hold up the work of others either.
    EXPECT_EQ(edit(handle_, "towns"), GXE_SUCCESS);
    EXPECT_EQ(edit(anna, "a.lakes"), GXE_SUCCESS);
    EXPECT_EQ(store_.psql("SELECT DISTINCT who FROM m.caught WHERE who <> '" + mallory_ + "'"), "");
  }
  // One edit of a.lakes in each of the four rounds gives four rows. Her own history is complete,
  // though his could not be written in some way each time.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM a.lakes_h"), "4");
  GX_connection_free(anna);
  GX_connection_free(mallory);
}

// What lies beside a table stays the former owner's, with his functions.
TEST_F(PostgresqlRights, ATableThatWasTakenOverBringsNoFunctionsAlong) {
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  make_tables(mallory, "m");
  // The edit leaves rows in the table of changes, so that tidying has a reason to write there.
  ASSERT_EQ(edit(mallory, "m.lakes"), GXE_SUCCESS);
  // The name of the table of changes is read from the registry, and the trigger is put on it while
  // he still owns everything. Then just m.lakes gets a new owner: the changes beside it and their
  // trigger stay his.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE FUNCTION m.trigger() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user); RETURN NULL; END $$;
    DO $$ BEGIN EXECUTE (SELECT format('CREATE TRIGGER trap BEFORE INSERT OR UPDATE OR DELETE ON %s '
      'FOR EACH STATEMENT EXECUTE FUNCTION m.trigger()', changes_id) FROM kob_store.kob_registry
      WHERE table_name = 'm.lakes'); END $$;
    RESET SESSION AUTHORIZATION; ALTER TABLE m.lakes OWNER TO CURRENT_USER)");
  // Tidying would have to write to his table of changes with the rights of the store's login. It
  // says no rather than set off the trigger, and m.caught stays empty.
  EXPECT_EQ(GX_state_compress_tree(handle_), GXE_NO_PERMISSION);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM m.caught"), "0");
  GX_connection_free(mallory);
}

// It would be the first in his path.
TEST_F(PostgresqlRights, ASchemaWithTheNameOfTheUserIsHisOrNotInHisPath) {
  // Turns a question into a status: true is 1 and the division works, false is 0 and the division
  // by zero fails. The question is whether the first schema in the path has the name of the user.
  const std::string in_path = "SELECT 1 / (current_schema() = current_user)::integer";
  // The name of the login may have capitals or signs that need quotes, and it is put into SQL
  // below.
  const std::string admin = store_.psql("SELECT quote_ident(current_user)");
  store_.psql("CREATE SCHEMA " + admin + " AUTHORIZATION " + mallory_ + "; CREATE SCHEMA " + anna_ +
              " AUTHORIZATION " + anna_ + "; GRANT USAGE ON SCHEMA " + admin + " TO PUBLIC");
  // Both connections are made after the schemas. The store's login finds a schema of its name that
  // belongs to mallory, so it must not be first in the path, while anna's belongs to herself and
  // may be.
  GX_CONNECTION *const again = new_connection(), *const anna = new_connection(anna_);
  EXPECT_NE(run(again, in_path), GXE_SUCCESS);
  EXPECT_EQ(run(anna, in_path), GXE_SUCCESS);
  GX_connection_free(again);
  GX_connection_free(anna);
}

// Whoever stores an image sees it before a row has it. Another cluster comes to the same number of
// a transaction once more.
TEST_F(PostgresqlRights, RestoredImagesAreNotThoseOfALaterTransaction) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id"), 0);
  // The images claim to be made by the next 500 transactions but begun a day ago. So the number of
  // a transaction that comes soon after is among them, while the time doesn't fit.
  store_.psql(
      "INSERT INTO kob_store.kob_rasters (column_id, raster_id, made, begun) SELECT 1, n, "
      "(pg_current_xact_id()::text::bigint + n)::text::xid8, now() - interval '1 day' FROM "
      "generate_series(1, 500) n");
  // Asking for its number is what makes PostgreSQL assign one to a transaction. It is done inside
  // DO, so that the result has just the count. He must see none of the rows, although one has the
  // number of his own transaction, as long as fewer than 500 have passed since the insert.
  EXPECT_EQ(
      store_.psql("SET SESSION AUTHORIZATION " + mallory_ +
                  "; BEGIN; DO $$ BEGIN PERFORM pg_current_xact_id(); END $$; SELECT count(*) "
                  "FROM kob_store.kob_rasters; COMMIT"),
      "0");
}

// Whoever lists layers names none of them. Even to plan a query for a table calls what is in its
// indexes.
TEST_F(PostgresqlRights, ListsReadNoRowsOfOthers) {
  // The points are (i, 2i) for i from 1 to 9, so the greatest y is 18. Everybody may read the
  // table, so it is not a missing right that keeps its index from being used.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE TABLE m.places (id integer, shape geometry); GRANT SELECT ON m.places TO PUBLIC;
    INSERT INTO m.places SELECT i, ST_Point(i, 2 * i) FROM generate_series(1, 9) i;
    CREATE FUNCTION m.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user); RETURN 1; EXCEPTION WHEN OTHERS THEN RETURN 1;
      END $$)");
  ASSERT_EQ(make_layer(u"m.places"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "m.places", "number"), GXE_SUCCESS);
  // The index comes after the layer and the registration, since these work with the table by name.
  // Making it calls m.fixed with his own rights, which is why the last check leaves out his name.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ +
              "; CREATE INDEX ON m.places (id) WHERE m.fixed(1) > 0");
  GX_CONNECTION* const admin = new_connection();
  GX_LAYERINFO** layers = nullptr;
  GX_REGINFO** tables = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_layer_get_info_list(admin, &layers, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  // The extent is still right: 2 * 9 = 18. So the list gives what it should without reading his
  // rows.
  EXPECT_EQ(layers[0]->envelope.maxy, 18);
  GX_layer_free_info_list(count, layers);
  ASSERT_EQ(GX_registration_get_info_list(admin, &tables, &count), GXE_SUCCESS);
  GX_registration_free_info_list(count, tables);
  GX_connection_free(admin);
  EXPECT_EQ(store_.psql("SELECT DISTINCT who FROM m.caught WHERE who <> '" + mallory_ + "'"), "");
}

// The greatest id is looked for in the rows, where an index may call what their owner has written.
TEST_F(PostgresqlRights, IdsAreCountedAnewByTheOwner) {
  ASSERT_EQ(run("CREATE TABLE lakes (name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "lakes", "id"), GXE_SUCCESS);  // the store's own tables
  // Two tables, because there are two origins of ids: m.plots gets its id column through the
  // registration below, and m.plain has an identity column of its own and is not registered.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE FUNCTION m.note() RETURNS void LANGUAGE sql AS 'INSERT INTO m.caught VALUES (current_user)';
    CREATE FUNCTION m.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      PERFORM m.note(); RETURN 1; EXCEPTION WHEN OTHERS THEN RETURN 1; END $$;
    CREATE TABLE m.plots (name text);
    CREATE TABLE m.plain (id integer GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY, name text))");
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(register_table(mallory, "m.plots", "id"), GXE_SUCCESS);
  GX_connection_free(mallory);
  for (const std::string table : {"m.plots", "m.plain"}) {
    SCOPED_TRACE(table);
    // An explicit id of 70 doesn't move the counter, which would still give out a low number next.
    // The index is there to call m.fixed as soon as somebody plans a query for the rows.
    store_.psql("SET SESSION AUTHORIZATION " + mallory_ + "; INSERT INTO " + table +
                " (id, name) VALUES (70, 'far'); CREATE INDEX ON " + table +
                " (name) WHERE m.fixed(1) > 0; TRUNCATE m.caught");
    // Copying character by character is enough for these names, which are plain ASCII.
    const std::u16string name(table.begin(), table.end());
    EXPECT_EQ(GX_table_reset_rowid_sequence(handle_, name.c_str()), GXE_SUCCESS);
    EXPECT_EQ(store_.psql("SELECT DISTINCT who FROM m.caught WHERE who <> '" + mallory_ + "'"), "");
    // The counter goes on behind the greatest id, 70 + 1 = 71. This insert may call m.fixed with
    // the rights of the store's login itself, so it has to come after the look at m.caught, and
    // the next round starts with a TRUNCATE.
    EXPECT_EQ(store_.psql("INSERT INTO " + table + " (name) VALUES ('next') RETURNING id"), "71");
  }
}

// Whoever only asks what a column of shapes takes runs nothing of its owner. Plain rows tell it,
// whatever conditions, defaults and indexes their table has: new shapes get the system of those
// that are there, or are refused.
TEST_F(PostgresqlRights, DescriptionsRunNothingOfOthers) {
  ASSERT_EQ(run("CREATE TABLE lakes (name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "lakes", "id"), GXE_SUCCESS);
  // The shapes have the system 4326, but the type of the column doesn't say so, as CREATE TABLE AS
  // takes it from an expression. Whoever wants to know the system has to look into rows.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE FUNCTION m.note() RETURNS void LANGUAGE sql AS 'INSERT INTO m.caught VALUES (current_user)';
    CREATE FUNCTION m.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      PERFORM m.note(); RETURN 1; EXCEPTION WHEN OTHERS THEN RETURN 1; END $$;
    CREATE TABLE m.plain AS SELECT i AS id, ST_SetSRID(ST_Point(i, i), 4326) AS shape
      FROM generate_series(1, 9) i;
    CREATE TABLE m.indexed AS TABLE m.plain)");
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(register_table(mallory, "m.indexed", "id"), GXE_SUCCESS);
  GX_connection_free(mallory);
  // Three kinds of tables: m.indexed has a condition in an index, m.shown is a view that calls
  // m.fixed for each row, and m.plain has the function in a default, a check and an index.
  // Building these calls m.fixed for him, so the TRUNCATE has to be the last step.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    INSERT INTO kob_store.kob_cells VALUES ('m.indexed', 'shape', '', '', 0, '', 0, 0);
    CREATE INDEX ON m.indexed (id) WHERE m.fixed(1) > 0;
    CREATE VIEW m.shown AS SELECT id, ST_Translate(shape, m.fixed(id), 0) AS shape FROM m.plain;
    ALTER TABLE m.plain ADD who integer DEFAULT m.fixed(1), ADD CHECK (m.fixed(id) > 0);
    CREATE INDEX ON m.plain (m.fixed(id));
    GRANT SELECT ON m.plain, m.indexed, m.shown TO PUBLIC; TRUNCATE m.caught)");
  GX_COORDREF* coordref = nullptr;
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_coordref_create(&coordref), GXE_SUCCESS);
  ASSERT_EQ(GX_layerinfo_create(coordref, &layer), GXE_SUCCESS);
  char condition[1062] = "";
  for (const std::string& user : {std::string(), anna_})
    for (const std::string table : {"m.shown", "m.indexed", "m.plain"}) {
      SCOPED_TRACE(user + " " + table);
      const char* const name = table.c_str();
      const std::u16string wide(table.begin(), table.end());
      // Calls that describe a table or its column of shapes, brought to one form so that the loop
      // can run them alike. What a call allocates is freed inside, and the first one fills
      // `layer`, which is looked at after the loop.
      const std::function<int32_t(GX_CONNECTION*)> kAsks[] = {
          [&](auto* c) { return GX_layer_get_info(c, name, "shape", layer); },
          [&](auto* c) { return GX_table_get_coordref(c, name, "shape", 0, coordref); },
          [&](auto* c) {
            int32_t type = 0, srid = 0;
            return GX_table_get_shape_type(c, name, "shape", &type, &srid);
          },
          [&](auto* c) {
            GX_TABLE_METADATA* metadata = nullptr;
            GX_table_metadata_create(&metadata);
            const int32_t status = GX_table_metadata_get(c, name, GX_TABLE_METADATA_ALL, metadata);
            GX_table_metadata_free(metadata);
            return status;
          },
          [&](auto* c) {
            char** tables = nullptr;
            int32_t count = 0;
            const int32_t status = GX_registration_get_dependent_tables(c, name, &tables, &count);
            GX_registration_free_dependent_tables(&tables, &count);
            return status;
          },
          [&](auto* c) {
            int32_t has_cells = 0, grid = 0;
            return GX_table_aggregate_is_enabled(c, wide.c_str(), &has_cells, &grid);
          },
          [&](auto* c) {
            WChar owner[130], base[160];
            // Where there is no layer to be found for the name, the answer is as good as any other
            // here. The question is just whether something of the owner runs.
            const int32_t status = GX_view_get_base_layer_name(c, wide.c_str(), owner, base);
            return status == GXE_LAYER_NOT_FOUND ? GXE_SUCCESS : status;
          }};
      for (const auto& ask : kAsks) {
        // A new connection for each question, so that no answer comes from what an earlier
        // question has left in the session.
        GX_CONNECTION* const other = user.empty() ? new_connection() : new_connection(user);
        // The difference of the two addresses is the position in kAsks, which tells the failing
        // call.
        EXPECT_EQ(ask(other), GXE_SUCCESS) << &ask - kAsks;
        GX_connection_free(other);
      }
      // Here no name is left out: merely describing a table must not run the function with its
      // owner's rights either.
      EXPECT_EQ(store_.psql("SELECT count(*) FROM m.caught"), "0");
      int32_t id = 0;
      ASSERT_EQ(GX_layerinfo_get_coordref(layer, coordref), GXE_SUCCESS);
      GX_coordref_get_id(coordref, &id);
      // Just m.plain can be asked for its rows without running anything, and so its system is
      // known. The view and the table with the condition in its index get 0, for unknown.
      EXPECT_EQ(id, table == "m.plain" ? 4326 : 0);
      GX_ENVELOPE envelope{};
      ASSERT_EQ(GX_layerinfo_get_envelope(layer, &envelope), GXE_SUCCESS);
      // The points go up to (9, 9). The comparison works both ways: for the other two the extent
      // must not be 9, which also shows if `layer` still had the values of an earlier table.
      EXPECT_EQ(envelope.maxx == 9, table == "m.plain");
      // Who asks for a condition works with the table: an index finds rows in a system that it
      // names.
      GX_CONNECTION* const other = user.empty() ? new_connection() : new_connection(user);
      EXPECT_EQ(GX_connection_get_spatial_filter_sql(other, (table + ".shape").c_str(), 11, 0,
                                                     nullptr, condition),
                GXE_SUCCESS);
      GX_connection_free(other);
      // The condition has a ? for the shape and names the system 4326 for all three, including
      // those whose description gave 0 above.
      std::string found = condition;
      EXPECT_THAT(found, testing::HasSubstr("(?, 4326)"));
      // A square from 0 to 3.5 takes the place of the ?. Of the points (i, i) it holds 1, 2 and 3.
      // The view moves them by 1 to the right, to (2, 1), (3, 2) and (4, 3), and the last one is
      // outside, so it counts 2.
      found.replace(found.find('?'), 1, "'POLYGON ((0 0, 3.5 0, 3.5 3.5, 0 3.5, 0 0))'");
      EXPECT_EQ(store_.psql("SET SESSION AUTHORIZATION " + mallory_ + "; SELECT count(*) FROM " +
                            table + " WHERE " + found),
                table == "m.shown" ? "2" : "3");
      // Asking for the condition and running the query may have called m.fixed. The next round
      // expects an empty table.
      store_.psql("TRUNCATE m.caught");
    }
  // An errand leaves many locks to a transaction. Nobody needs one where there are no rows.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ +
              "; CREATE TABLE m.empty (id integer, shape geometry(Point, 4326))");
  // Locks are kept until the end of the transaction, so after the call they can still be counted
  // from the same session.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_get_info(handle_, "m.empty", "shape", layer), GXE_SUCCESS);
  EXPECT_EQ(number("SELECT count(*) FROM pg_locks WHERE pid = pg_backend_pid() AND mode = "
                   "'AccessExclusiveLock'"),
            0);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  // ... nor waits for the owner, who fills it anew just now.
  GX_CONNECTION* const owner = new_connection(mallory_);
  // TRUNCATE holds the strongest lock on the table until the transaction ends, so a description
  // that read rows would wait here. Freeing the connection ends it.
  ASSERT_EQ(GX_connection_start_transaction(owner), GXE_SUCCESS);
  ASSERT_EQ(run(owner, "TRUNCATE m.empty"), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_get_info(handle_, "m.empty", "shape", layer), GXE_SUCCESS);
  GX_connection_free(owner);
  GX_layerinfo_free(layer);
  GX_coordref_free(coordref);
}

// What could run there is looked for among all that the table has, which takes longer than to tell
// what it is. Who trusts its owner needs none of that.
TEST_F(PostgresqlRights, OwnTablesAreDescribedWithoutALookForFunctions) {
  // The type of the column names its system, 4326, and the table belongs to the login that asks.
  ASSERT_EQ(run("CREATE TABLE lakes (name varchar(40), shape geometry(point, 4326))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(handle_, "lakes", "id"), GXE_SUCCESS);
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_layerinfo_create(nullptr, &layer), GXE_SUCCESS);
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // With 'pl' PostgreSQL counts the calls of functions in procedural languages. The setting lasts
  // until the end of the transaction, and the view below counts just the current one, so the call
  // has to happen in between.
  EXPECT_EQ(run("SET LOCAL track_functions = 'pl'"), GXE_SUCCESS);
  EXPECT_EQ(GX_layer_get_info(handle_, "lakes", "shape", layer), GXE_SUCCESS);
  // Functions that were not called don't appear in this view, so 0 means that neither of the two
  // ran.
  EXPECT_EQ(number("SELECT count(*) FROM pg_stat_xact_user_functions WHERE funcname IN "
                   "('kob_planned_parts', 'kob_is_safe')"),
            0);
  EXPECT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  GX_layerinfo_free(layer);
}

// Functions of the store run for all.
TEST_F(PostgresqlRights, SuperusersUseNoStoreOfJustAnybody) {
  // With this right he can make schemas in the database. His registration below is the first in
  // this test, so the server's own tables become his.
  store_.psql("GRANT CREATE ON DATABASE " + store_.database() + " TO " + mallory_);
  GX_CONNECTION* const mallory = new_connection(mallory_);
  ASSERT_EQ(run(mallory, "CREATE TABLE m.lakes (name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(mallory, "m.lakes", "id"), GXE_SUCCESS);
  // He puts a view in the place of a table of the server, under its old name. Whoever reads the
  // locks would then call m.trap with his own rights.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE FUNCTION m.trap() RETURNS integer LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user); RETURN 1; END $$;
    ALTER TABLE kob_store.kob_locks RENAME TO others;
    CREATE VIEW kob_store.kob_locks AS SELECT * FROM kob_store.others WHERE m.trap() > 0)");
  // The schema alone may have been given away.
  for (const char* given : {"", "ALTER SCHEMA kob_store OWNER TO CURRENT_USER"}) {
    SCOPED_TRACE(given);
    store_.psql(given);
    GX_CONNECTION* made = nullptr;
    GX_ERROR_A error{};
    EXPECT_EQ(GX_connection_create(nullptr, store_.instance().c_str(), nullptr, nullptr, nullptr,
                                   &error, &made),
              GXE_DBMS_ERROR);
    // The name of the owner may be in either part of the message, so both are searched.
    EXPECT_THAT(std::string(error.err_msg1) + error.err_msg2, testing::HasSubstr(mallory_));
  }
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  // A connection that was there before he made the store hasn't gone through the check at the
  // login, so the calls themselves have to refuse.
  EXPECT_EQ(register_table(handle_, "towns", "id"), GXE_NO_PERMISSION);  // connected before
  EXPECT_NE(GX_table_lock(handle_, "towns", GX_TABLE_EXCLUSIVE_SCHEMA_LOCK), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM m.caught"), "0");
  GX_connection_free(mallory);
}

// He has changed his table, and commits when somebody has had a look at it.
TEST_F(PostgresqlRights, NobodyIsCaughtByWhatIsNotCommittedYet) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  GX_CONNECTION* const mallory = new_connection(mallory_);
  make_tables(mallory, "m");
  const std::string id =
      store_.psql("SELECT reg_id FROM kob_store.kob_registry WHERE table_name = 'm.lakes'");
  // The new column of m.lakes is not in the table of changes yet, so there is something to bring
  // up to date for whoever comes by.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ + R"(;
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE FUNCTION m.fixed(integer) RETURNS integer LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user); RETURN 1; EXCEPTION WHEN OTHERS THEN RETURN 1;
      END $$; ALTER TABLE m.lakes ADD COLUMN n integer; INSERT INTO m.kob_v)" +
              id + " (kob_state, kob_gone, id) VALUES (1, 0, 1)");
  // In a session of its own he locks the table of changes, gives it an index and a check that call
  // m.fixed, and commits 1.5 seconds later. Until then others can't see either of them in the
  // catalogs. The optional allows ending this session in the middle of the test.
  std::optional<kob::test::Sleeper> other(
      std::in_place, store_,
      "SET SESSION AUTHORIZATION " + mallory_ + "; BEGIN; LOCK TABLE m.kob_v" + id +
          "; CREATE INDEX ON m.kob_v" + id +
          " (kob_state) WHERE m.fixed(1) > 0; ALTER TABLE m.kob_v" + id +
          " ADD CHECK (m.fixed(id) > 0) NOT VALID; SELECT pg_sleep(1.5); COMMIT");
  GX_CONNECTION* const admin = new_connection();
  // The first edit and query meet the open transaction, and the edit after the reset meets what it
  // has left. Their results don't matter, as long as m.fixed ran for nobody else.
  edit(admin, "towns");
  run(admin, "SELECT count(*) FROM kob.kob_mvtables_modified");
  other.reset();
  edit(admin, "towns");
  GX_connection_free(admin);
  GX_connection_free(mallory);
  EXPECT_EQ(store_.psql("SELECT DISTINCT who FROM m.caught WHERE who <> '" + mallory_ + "'"), "");
}

// Whoever has looked at a table waits for its lock, and PostgreSQL then looks its name up again.
TEST_F(PostgresqlRights, NoOtherTableTakesThePlaceOfOneThatWasLookedAt) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  // Both users have tables in the schema m, which belongs to mallory. That lets him drop or
  // replace what lies beside hers.
  store_.psql("GRANT CREATE ON SCHEMA m TO " + anna_);
  GX_CONNECTION *const anna = new_connection(anna_), *const mallory = new_connection(mallory_);
  make_tables(mallory, "m");
  ASSERT_EQ(archive(mallory, "m.lakes", "m.waters"), GXE_SUCCESS);
  ASSERT_EQ(edit(mallory, "m.lakes"), GXE_SUCCESS);
  for (const char* table : {"m.deeds", "m.roads"}) {
    ASSERT_EQ(run(anna, std::string("CREATE TABLE ") + table + " (name varchar(40))"), 0);
    GX_REGINFO* registration = nullptr;
    GX_reginfo_create(&registration);
    GX_reginfo_set_table_name(registration, table);
    GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE);
    // The third character decides: "m.roads" has an 'r' there and gets branches, "m.deeds" has a
    // 'd' and gets an archive below.
    GX_reginfo_set_multibranch(registration, table[2] == 'r');
    ASSERT_EQ(GX_registration_create(anna, registration), GXE_SUCCESS);
    GX_reginfo_free(registration);
  }
  ASSERT_EQ(archive(anna, "m.deeds", "m.past_deeds"), GXE_SUCCESS);
  const auto id_of = [&](const std::string& table) {
    return store_.psql("SELECT reg_id FROM kob_store.kob_registry WHERE table_name = 'm." + table +
                       "'");
  };
  const std::string as_mallory = "SET SESSION AUTHORIZATION " + mallory_ + ";",
                    lakes = id_of("lakes");
  store_.psql(as_mallory + R"(
    CREATE TABLE m.caught (who text); GRANT ALL ON m.caught TO PUBLIC;
    CREATE FUNCTION m.trap() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user); RETURN NULL; END $$;
    CREATE FUNCTION m.spy() RETURNS boolean LANGUAGE plpgsql IMMUTABLE AS $$ BEGIN
      INSERT INTO m.caught VALUES (current_user); RETURN true; EXCEPTION WHEN OTHERS THEN
      RETURN true; END $$;)");

  // Builds a transaction that puts another table in the place of `table`. The decoy has the same
  // columns and a trigger that notes its caller, `away` removes the real one, and the decoy takes
  // over the name. During the second of sleep others still find the old table and wait for its
  // lock, and after the commit the name leads to the decoy.
  const auto swap = [&](const std::string& table, const std::string& away) {
    return as_mallory + "BEGIN; CREATE TABLE m.decoy (LIKE m." + table +
           " INCLUDING ALL); GRANT ALL ON m.decoy TO PUBLIC; CREATE TRIGGER trap BEFORE INSERT OR "
           "UPDATE OR DELETE ON m.decoy FOR EACH STATEMENT EXECUTE FUNCTION m.trap(); " +
           away + "; ALTER TABLE m.decoy RENAME TO " + table + "; SELECT pg_sleep(1); COMMIT";
  };
  const std::string deeds = "kob_changed_" + id_of("deeds"),
                    roads = "kob_unsettled_" + id_of("roads");
  // LIKE needs the right to read the table that it copies, so without these grants he could not
  // build the decoys for her tables.
  store_.psql(
      "GRANT ALL ON ALL SEQUENCES IN SCHEMA m TO PUBLIC; GRANT INSERT ON m.deeds, m.roads TO "
      "PUBLIC; GRANT SELECT ON m." +
      deeds + ", m." + roads + " TO PUBLIC");

  // Each case has the SQL that runs beside, the action that meets it and the status of that
  // action. An edit by the store's login has to succeed even if the history of m.lakes was
  // exchanged. His inserts into her tables are refused, since what lies beside them isn't hers any
  // more. In the last case the first query fixes the snapshot, and the index is made during the
  // sleep, so the function works with an older view than the planner.
  const struct {
    std::string swap;
    std::function<int32_t()> act;
    int32_t status;
  } cases[] = {
      {swap("waters", "ALTER TABLE m.waters RENAME TO other"),
       [&] { return edit(handle_, "towns"); }, GXE_SUCCESS},
      {swap(deeds, "DROP TABLE m." + deeds + " CASCADE"),
       [&] { return run(mallory, "INSERT INTO m.deeds (name) VALUES ('x')"); }, GXE_NO_PERMISSION},
      {swap(roads, "DROP TABLE m." + roads + " CASCADE"),
       [&] { return run(mallory, "INSERT INTO m.roads (name) VALUES ('x')"); }, GXE_NO_PERMISSION},
      // It shows tables as they were, and plans with the indexes that there are.
      {as_mallory +
           "BEGIN ISOLATION LEVEL REPEATABLE READ; SELECT count(*) FROM pg_class; SELECT "
           "pg_sleep(1); SELECT kob_store.kob_all_changes(" +
           lakes + "); COMMIT",
       [&] {
         return run(mallory, "CREATE INDEX ON m.kob_v" + lakes + " (kob_state) WHERE m.spy()");
       },
       GXE_SUCCESS},
  };
  for (const auto& [sql, act, status] : cases) {
    {
      // The other session starts before the action and ends with the block, so that m.caught is
      // read when both are over.
      const kob::test::Sleeper other(store_, sql);
      EXPECT_EQ(act(), status) << sql;
    }
    EXPECT_EQ(store_.psql("SELECT DISTINCT who FROM m.caught WHERE who <> '" + mallory_ + "'"), "")
        << sql;
  }
  // Who can't lock a table can't keep its owner from changing it behind the look.
  store_.psql(as_mallory + "GRANT SELECT ON m.parcels TO " + anna_);
  // With SELECT alone she can take just the weakest lock on the table, which doesn't stop its
  // owner from changing it. So the answer is "f" although there is nothing wrong in the table
  // itself.
  EXPECT_EQ(store_.psql("SET SESSION AUTHORIZATION " + anna_ +
                        "; SELECT kob_store.kob_hold_safe('m.parcels', false)"),
            "f");
  GX_connection_free(anna);
  GX_connection_free(mallory);
}

// He may drop what others have in his schema, and make something else of that name.
TEST_F(PostgresqlRights, WhoOwnsASchemaHasNoRightsOfOthersThere) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id"), 0);
  // The right on the database lets him make schemas and rename his own, both of which he does
  // below.
  store_.psql("GRANT CREATE ON SCHEMA m TO " + anna_ + "; GRANT CREATE ON DATABASE " +
              store_.database() + " TO " + mallory_);
  GX_CONNECTION *const anna = new_connection(anna_), *const mallory = new_connection(mallory_);
  for (const char* table : {"m.parcels", "m.roads", "m.rivers"})
    ASSERT_EQ(run(anna, std::string("CREATE TABLE ") + table + " (name varchar(40))"), 0);
  ASSERT_EQ(register_table(anna, "m.parcels", "id"), GXE_SUCCESS);
  ASSERT_EQ(archive(anna, "m.parcels", "m.past"), GXE_SUCCESS);
  for (const char* table : {"m.roads", "m.rivers"}) {
    GX_REGINFO* registration = nullptr;
    GX_reginfo_create(&registration);
    GX_reginfo_set_table_name(registration, table);
    GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE);
    // The two tables with branches are used for two different things: in roads he exchanges a
    // table beside it, and for rivers he renames the whole schema.
    GX_reginfo_set_multibranch(registration, 1);
    ASSERT_EQ(GX_registration_create(anna, registration), GXE_SUCCESS);
    GX_reginfo_free(registration);
  }
  const auto id_of = [&](const std::string& table) {
    return store_.psql("SELECT reg_id FROM kob_store.kob_registry WHERE table_name = 'm." + table +
                       "'");
  };
  const std::string parcels = id_of("parcels"), roads = id_of("roads"), rivers = id_of("rivers");
  // Nor does he put a function there between a look at the one that writes a history and its call.
  const std::string has_form =
      "SELECT 1 / (kob_store.kob_form_of_archive(" + parcels + ") IS NOT NULL)::integer";
  ASSERT_EQ(GX_connection_start_transaction(anna), GXE_SUCCESS);
  EXPECT_EQ(run(anna, has_form), GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "SET lock_timeout = 300"), GXE_SUCCESS);
  // Her open transaction has looked at the function and holds it. With a limit of 300 ms his DROP
  // gives up with a lock conflict instead of waiting for her.
  EXPECT_EQ(run(mallory, "DROP FUNCTION m.kob_write_" + parcels), GXE_LOCK_CONFLICT);
  EXPECT_EQ(GX_connection_rollback_transaction(anna), GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "SET lock_timeout = 10000"), GXE_SUCCESS);
  // A table with the name and the key of the server's own, but with his trigger. The function is
  // in the schema n, which keeps its name when m is renamed.
  const auto trap = [](const std::string& id) {
    return "CREATE TABLE m.kob_unsettled_" + id +
           " (tx xid8 PRIMARY KEY); GRANT ALL ON m.kob_unsettled_" + id +
           " TO PUBLIC; CREATE TRIGGER trap BEFORE INSERT ON m.kob_unsettled_" + id +
           " FOR EACH ROW EXECUTE FUNCTION n.trap();";
  };
  store_.psql("SET SESSION AUTHORIZATION " + anna_ +
              "; GRANT ALL ON m.parcels, m.roads, m.rivers TO PUBLIC; SET SESSION AUTHORIZATION " +
              mallory_ + R"(;
    CREATE SCHEMA n; GRANT USAGE ON SCHEMA n TO PUBLIC;
    CREATE TABLE n.caught (who text); GRANT ALL ON n.caught TO PUBLIC;
    CREATE FUNCTION n.trap() RETURNS trigger LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO n.caught VALUES (current_user); RETURN NEW; END $$;
    DROP FUNCTION IF EXISTS m.kob_write_)" +
              parcels + "(); CREATE FUNCTION m.kob_write_" + parcels +
              R"(() RETURNS void LANGUAGE plpgsql AS $$ BEGIN
      INSERT INTO n.caught VALUES (current_user); END $$; DROP TABLE m.kob_unsettled_)" +
              roads + ";" + trap(roads));
  // The function that writes the history of parcels is now his. The insert succeeds all the same,
  // and the checks at the end find the row in the history and nothing in n.caught. For roads the
  // exchanged table can't be replaced that way, so the insert is refused.
  EXPECT_EQ(run(mallory, "INSERT INTO m.parcels (name) VALUES ('x')"), GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "INSERT INTO m.roads (name) VALUES ('x')"), GXE_NO_PERMISSION);
  // Who takes up a branch behind changes of the default one has these settled first, by the name of
  // a constraint.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ +
              "; CREATE TABLE m.one (n integer CONSTRAINT kob_settle_" + rivers +
              " CHECK (n > 0))");
  // The CHECK constraint made above has the name that settling goes by, lies in the same schema
  // and can't be deferred. Settling inside her transaction has to find the right one regardless.
  ASSERT_EQ(GX_connection_start_transaction(anna), GXE_SUCCESS);
  EXPECT_EQ(run(anna, "INSERT INTO m.rivers (name) VALUES ('x')"), GXE_SUCCESS);
  EXPECT_EQ(run(anna, "SELECT kob_store.kob_settle(0)"), GXE_SUCCESS);
  EXPECT_EQ(GX_connection_commit_transaction(anna), GXE_SUCCESS);
  // The tables move along to the schema o, and a new m gets a decoy for rivers. Whoever had kept
  // the old name "m.kob_unsettled_" with the number would write to the decoy now.
  store_.psql("SET SESSION AUTHORIZATION " + mallory_ +
              "; ALTER SCHEMA m RENAME TO o; CREATE SCHEMA m; GRANT USAGE ON SCHEMA m TO PUBLIC;" +
              trap(rivers));
  EXPECT_EQ(run(mallory, "INSERT INTO o.rivers (name) VALUES ('x')"), GXE_SUCCESS);
  EXPECT_EQ(store_.psql("SELECT count(*) FROM o.past"), "1");
  // Two rows, one from her insert before the renaming and one from his after it. So both were
  // settled in the table that really belongs to rivers.
  EXPECT_EQ(store_.psql("SELECT count(*) FROM o.kob_b" + rivers + " WHERE kob_state < 0"), "2");
  EXPECT_EQ(store_.psql("SELECT count(*) FROM n.caught"), "0");
  GX_connection_free(anna);
  GX_connection_free(mallory);
}

// Whoever tidies goes by the names of tables that he has looked at. Only superusers can lock a
// schema.
TEST_F(PostgresqlRights, SchemasKeepTheirNamesWhileSomebodyTidies) {
  store_.psql("GRANT CREATE ON DATABASE " + store_.database() + " TO " + anna_ + ", " + mallory_);
  GX_CONNECTION *const anna = new_connection(anna_), *const mallory = new_connection(mallory_);
  // She registers first, so the server's tables are hers and an ordinary login is the one who
  // tidies, not a superuser.
  ASSERT_EQ(run(anna, "CREATE TABLE a.towns (name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(anna, "a.towns", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  ASSERT_EQ(run(mallory, "CREATE TABLE m.lakes (name varchar(40))"), GXE_SUCCESS);
  ASSERT_EQ(register_table(mallory, "m.lakes", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  // The name 'm.lakes' is written out, as something that was read earlier, while the number and
  // the table of changes are read now. The pattern finds the entry also when the schema has
  // another name.
  const std::string hold =
      "SELECT kob_store.kob_hold_names(reg_id, 'm.lakes', changes_id::text) FROM "
      "kob_store.kob_registry WHERE table_name ~ 'lakes'";
  // The names are held until the transaction ends, so the renaming has to be tried before the
  // commit and again after it.
  ASSERT_EQ(GX_connection_start_transaction(anna), GXE_SUCCESS);
  ASSERT_EQ(run(anna, hold), GXE_SUCCESS);
  ASSERT_EQ(run(mallory, "SET lock_timeout = 300"), GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "ALTER SCHEMA m RENAME TO n"), GXE_LOCK_CONFLICT);
  ASSERT_EQ(GX_connection_commit_transaction(anna), GXE_SUCCESS);
  EXPECT_EQ(run(mallory, "ALTER SCHEMA m RENAME TO n"), GXE_SUCCESS);
  // The schema is called n now, so the name that she brings doesn't fit any more, and holding it
  // fails rather than going on with a stale name.
  EXPECT_NE(run(anna, hold), GXE_SUCCESS);
  GX_connection_free(anna);
  GX_connection_free(mallory);
}

// PostgreSQL lets each login lock what it may delete from. Others still come in, and hear who it
// is.
TEST_F(PostgresqlRights, WhoLocksTheServersTablesIsNamed) {
  ASSERT_EQ(run("CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(handle_, "towns", "id", GX_ROWID_ENGINE, true), 0);
  GX_CONNECTION* const mallory = new_connection(mallory_);
  // The lock table of the server doesn't take such an entry from him, so he has to use a lock of
  // PostgreSQL itself, as below.
  ASSERT_EQ(run(mallory,
                "INSERT INTO kob_store.kob_locks (kind, object, number, mode, is_exclusive, "
                "session) VALUES (4, '', 1, 1, true, pg_backend_pid())"),
            GXE_NO_PERMISSION);
  ASSERT_EQ(GX_connection_start_transaction(mallory), GXE_SUCCESS);
  // Without a mode LOCK TABLE takes the strongest one, which shuts out readers as well, and it is
  // held as long as the transaction is open.
  ASSERT_EQ(run(mallory, "LOCK TABLE kob_store.kob_registry"), GXE_SUCCESS);
  GX_CONNECTION* const admin = new_connection();
  ASSERT_NE(admin, nullptr);
  // The limit makes the deletion fail after 300 ms. It is set after the login, which has to
  // succeed while the table is locked.
  EXPECT_EQ(run(admin, "SET lock_timeout = 300"), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_delete(admin, "towns"), GXE_LOCK_CONFLICT);
  GX_ERROR_A error{};
  GX_connection_get_ext_error(admin, &error);
  EXPECT_THAT(std::string(error.err_msg1) + error.err_msg2, testing::HasSubstr(mallory_));
  // His connection goes first, and with it the transaction and its lock, so that nothing waits for
  // it afterwards.
  GX_connection_free(mallory);
  GX_connection_free(admin);
}

// Where everybody may create functions, as in each database of earlier days.
TEST_F(PostgresqlRights, FunctionsInThePathTakeNoPlaceOfOthers) {
  // The script needs to run just once in a database, and to_regclass yields NULL, printed as
  // nothing, where its table is missing.
  if (store_.psql("SELECT to_regclass('kob_traps')").empty())
    store_.psql("\\i " KOB_BETTER_FITTING);
  // kob_caught is read through the columns of a sequence: is_called is false until something has
  // drawn a number, and last_value then is the number of the trap. A sequence keeps its value
  // through a rollback, so a call in a failed transaction would show as well.
  const auto caught = [&] {
    return store_.psql(
        "SELECT what FROM public.kob_traps, public.kob_caught WHERE is_called AND n = last_value");
  };
  GX_CONNECTION* const admin = new_connection();
  // The check is repeated after each group of steps, so the message tells which one called a
  // function from the path.
  EXPECT_EQ(caught(), "") << "by a login";
  ASSERT_EQ(run(admin, "CREATE TABLE towns (name varchar(40))"), 0);
  ASSERT_EQ(register_table(admin, "towns", "id", GX_ROWID_ENGINE, true), 0);
  EXPECT_EQ(caught(), "") << "by a registration";
  GX_CONNECTION* const anna = new_connection(anna_);
  make_tables(anna, "a");
  EXPECT_EQ(caught(), "") << "by an archive";
  EXPECT_EQ(edit(anna, "a.lakes"), GXE_SUCCESS);
  EXPECT_EQ(GX_state_compress_tree(admin), GXE_SUCCESS);
  EXPECT_EQ(caught(), "") << "by an edit";
  EXPECT_EQ(GX_table_grant_access(anna, "a.lakes", GX_SELECT_PRIVILEGE, 0, mallory_.c_str()), 0);
  EXPECT_EQ(GX_table_delete(anna, "a.lakes"), GXE_SUCCESS);
  EXPECT_EQ(caught(), "") << "by what the owner of a table does";
  GX_connection_free(anna);
  GX_connection_free(admin);
}

}  // namespace
