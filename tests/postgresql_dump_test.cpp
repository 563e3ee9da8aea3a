// A whole database is written down by pg_dump and read by psql, as people move and save them. The
// new one has all that the old one had.
#include <gmock/gmock.h>

#include <optional>

#include "kob/archive.h"
#include "kob/log_file.h"
#include "kob/table_branches.h"
#include "kob/table_cells.h"
#include "tests/support/whole_store.h"

namespace {

using kob::test::Picture;
using kob::test::Source;
using namespace std::string_literals;

// Each test here fills a store through the GX_ calls and plain SQL, sends it through pg_dump and
// psql or pg_restore, and goes on working in the copy. What comes back must not only be readable:
// edits, histories, branches and rights have to go on there under the numbers and names of the new
// database. restore() makes one copy for a test and then moves handle_ and stream_ to it, so the
// same calls act on the old store before it and on the copy after it. The two fixtures for whole
// dumps further down make their copies themselves, one for each way of restoring.
class PostgresqlDump : public kob::test::WholeStore {
 protected:
  // From now on the test works in the new database, as this user, once another program has done
  // this.
  void restore(const std::string& user = "", std::initializer_list<const char*> parts = {""},
               const std::string& sql = "") {
    // Only the first call in a test dumps and restores. Later ones just connect again, maybe as
    // another user, and parts and sql then have no effect. Tests that loop over users count on
    // this: a script that exchanges two columns would exchange them back if it ran a second time.
    if (!restored_) {
      make_empty(restored_.emplace(path_));
      const std::string name = restored_->database(), file = folder_.file("dump.sql");
      // Each part is the options for one run of pg_dump, loaded before the next one is written to
      // the same file. The default, one empty string, gives a single full dump. ON_ERROR_STOP
      // makes psql end with an error at the first statement that fails, instead of going on with a
      // copy that lacks something.
      for (const std::string part : parts)
        shell("pg_dump --file " + file + " " + part + " " + store_.database() +
              " && psql -Xq -v ON_ERROR_STOP=1 --file " + file + " " + name + " >/dev/null");
      // This runs before handle_ connects to the copy, so a test can change tables there that no
      // connection of the library has seen yet.
      restored_->psql(sql);
    }
    // The stream belongs to the old connection, so it goes first. From here on handle_ points into
    // the copy, while store_ still reaches the old database.
    GX_stream_free(stream_);
    GX_connection_free(handle_);
    handle_ = connect(restored_->instance(), user);
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
  }
  // Reads the registration, turns branches on and writes it back. The first step that fails ends
  // the chain and its status is returned, so callers can also expect a refusal. The registration
  // is freed either way.
  static int32_t give_branches(GX_CONNECTION* handle, const char* table) {
    GX_REGINFO* registration = nullptr;
    EXPECT_EQ(GX_reginfo_create(&registration), 0);
    int32_t status = GX_registration_get_info(handle, table, registration);
    if (!status) status = GX_reginfo_set_multibranch(registration, 1);
    if (!status) status = GX_registration_alter(handle, registration);
    GX_reginfo_free(registration);
    return status;
  }

  // Empty until the first restore(), then the same copy for the rest of the test.
  std::optional<kob::test::TestStore> restored_;
};

TEST_F(PostgresqlDump, HasLayersRastersAndRegistrations) {
  Picture picture(300, 200, 2), other(100, 100);
  picture.paint(1);
  other.paint(2);
  ASSERT_EQ(write(Source(picture)), GXE_SUCCESS) << why_;
  // The columns behind one that was dropped get other numbers.
  ASSERT_EQ(run("CREATE TABLE places (old integer, name varchar(30), label varchar(30))"), 0);
  // PostgreSQL keeps the number of a dropped column, but the dump doesn't know of it. Here name
  // and label are columns 2 and 3, and in the copy they are 1 and 2. Whatever the store keeps by
  // column number has to be translated.
  ASSERT_EQ(run("ALTER TABLE places DROP COLUMN old"), 0);
  ASSERT_EQ(register_table(handle_, "places", "number"), 0);
  GX_COORDREF* degrees = nullptr;
  GX_LAYERINFO* layer = nullptr;
  ASSERT_EQ(GX_coordref_create(&degrees), 0);
  ASSERT_EQ(GX_coordref_set_by_id(degrees, 4326), 0);
  ASSERT_EQ(GX_layerinfo_create(degrees, &layer), 0);
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "places", "shape"), 0);
  ASSERT_EQ(GX_layerinfo_set_shape_types(layer, GX_POINT_TYPE_MASK), 0);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
  ASSERT_EQ(run("INSERT INTO places (name, shape) VALUES ('Bern', ST_SetSRID(ST_Point(7.45, "
                "46.95), 4326))"),
            0);
  ASSERT_EQ(run("CREATE TABLE wells (id integer)"), 0);
  // The layer object is used again with its coordinate reference and shape types, and only the
  // column is another. As the second layer made here it has the number 2, which is expected of it
  // in the copy.
  ASSERT_EQ(GX_layerinfo_set_spatial_column(layer, "wells", "place"), 0);
  ASSERT_EQ(GX_layer_create(handle_, layer, 0, 0), 0);
  store_.psql("ALTER TABLE wells RENAME place TO site");  // of which no connection hears
  char places[420] = "places";
  int32_t log = 0;
  // The log is persistent, so that its entry is there to be dumped. The owner deletes it by its
  // name in the copy.
  ASSERT_EQ(GX_log_open(handle_, "mine", places, GX_LOGFILE_WRITE, GX_LOGFILE_PERSISTENT, &log), 0);
  const std::string reader = store_.database() + "_reader";
  // Roles belong to the whole server, not to one database. So the dump brings only the grants, and
  // the name starts with that of the database to keep it apart from the roles of other stores.
  store_.psql("CREATE ROLE " + reader + " LOGIN; GRANT SELECT ON photos, places TO " + reader);

  // The owner, for whom the empty string stands, comes first and makes the copy. The reader then
  // connects to the same copy, where he can read the first picture but not write.
  for (const std::string& user : {std::string(), reader}) {
    restore(user);
    const bool is_owner = user.empty();
    EXPECT_EQ(read(1).differences(picture), 0u);
    EXPECT_EQ(write(Source(other)), is_owner ? GXE_SUCCESS : GXE_NO_PERMISSION) << why_;
    if (is_owner) EXPECT_EQ(read(2).differences(other), 0u);

    GX_REGINFO* registration = nullptr;
    ASSERT_EQ(GX_reginfo_create(&registration), 0);
    ASSERT_EQ(GX_registration_get_info(handle_, "places", registration), 0);
    char ids[129] = "";
    int32_t type = 0;
    GX_reginfo_get_rowid_column(registration, ids, &type);
    EXPECT_STREQ(ids, "number");
    GX_reginfo_free(registration);

    // Layer and coordinate reference are filled anew from the copy, so the shape below is made
    // with what came through the dump and not with what the test set at first.
    ASSERT_EQ(GX_layer_get_info(handle_, "places", "shape", layer), 0);
    ASSERT_EQ(GX_layerinfo_get_coordref(layer, degrees), 0);
    GX_SHAPE* shape = nullptr;
    ASSERT_EQ(GX_shape_create(degrees, &shape), 0);
    ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT shape FROM places"), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    ASSERT_EQ(GX_stream_get_shape(stream_, 1, shape), 0);
    GX_ENVELOPE extent{};
    ASSERT_EQ(GX_shape_get_extent(shape, 0, &extent), 0);
    EXPECT_NEAR(extent.minx, 7.45, 1e-6);
    EXPECT_NEAR(extent.miny, 46.95, 1e-6);
    GX_shape_free(shape);
    GX_stream_close(stream_, 1);
  }
  // This is still the connection of the reader, to whom nothing on wells was granted. The layer is
  // found under the new name of its column, though the rename went past the library before the
  // dump.
  ASSERT_EQ(GX_layer_get_info(handle_, "wells", "site", layer), 0);
  EXPECT_EQ(layer->layer_id, 2);
  // The layer knows its column, though that has another place by now.
  restore();
  EXPECT_EQ(GX_log_delete(handle_, "mine"), 0);
  ASSERT_EQ(run("ALTER TABLE places RENAME shape TO site"), 0);
  // The new column takes the very name under which the layer was made. A search by that name would
  // find the wrong column, while the right one is now called site and must still give layer 1.
  ASSERT_EQ(run("ALTER TABLE places ADD COLUMN shape geometry(Point, 4326)"), 0);
  ASSERT_EQ(GX_layer_get_info(handle_, "places", "site", layer), 0);
  EXPECT_EQ(layer->layer_id, 1);
  GX_layerinfo_free(layer);
  GX_coordref_free(degrees);
}

// Then the triggers of all tables are there before the rows, some of which come before their
// images.
TEST_F(PostgresqlDump, HasImagesWhereDataComeAlone) {
  // Two tables share the name photos, and only the schema tells them and their images apart.
  store_.psql(
      "CREATE SCHEMA a; CREATE TABLE a.photos (id integer GENERATED BY DEFAULT AS IDENTITY)");
  Picture pictures[] = {{100, 70}, {100, 70}};
  ASSERT_EQ(make_images("a.photos"), 0);
  for (const int i : {0, 1}) {
    table_ = i ? "a.photos" : "photos";
    pictures[i].paint(i);
    ASSERT_EQ(write(Source(pictures[i])), 0) << why_;
  }
  // A full dump creates triggers after the rows. In two parts, the first brings the triggers and
  // the second the rows, so the triggers fire while the rows are loaded.
  restore("", {"--schema-only", "--data-only"});
  for (const int i : {0, 1}) {
    table_ = i ? "a.photos" : "photos";
    EXPECT_EQ(read(1).differences(pictures[i]), 0u);
    // A further image in each table shows that the numbers go on behind those that were restored,
    // without meeting one that is taken.
    EXPECT_EQ(write(Source(pictures[i])), 0) << why_;
  }
  ASSERT_EQ(run("DELETE FROM a.photos"), 0);
  // Each table has two images by now, one from the dump and one written since. With the rows of
  // a.photos its two images go, and 4 - 2 = 2 are left, those of the other table.
  EXPECT_EQ(count("kob_rasters"), 2);
}

// The past stays, and goes on where it was.
TEST_F(PostgresqlDump, HasHistories) {
  // The columns of both behind one that was dropped get other numbers.
  ASSERT_EQ(run("CREATE TABLE parcels (old integer, id integer PRIMARY KEY, n integer)"), 0);
  ASSERT_EQ(register_table(handle_, "parcels", "id", GX_ROWID_USER), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "parcels", "past"), 0);
  ASSERT_EQ(run("INSERT INTO parcels (id, n) VALUES (1, 1), (2, 2)"), 0);
  ASSERT_EQ(run("ALTER TABLE parcels DROP COLUMN old"), 0);
  ASSERT_EQ(run("ALTER TABLE past DROP COLUMN old"), 0);
  // So the dump has both kinds of entries: a closed one for row 1 with n = 1, and open ones for n
  // = 3 in row 1 and n = 2 in row 2.
  ASSERT_EQ(run("UPDATE parcels SET n = 3 WHERE id = 1"), 0);

  restore();
  // Only parcels is renamed here, yet the queries below read number from past: the history must
  // follow the new name by itself.
  ASSERT_EQ(run("ALTER TABLE parcels RENAME COLUMN n TO number"), 0);
  ASSERT_EQ(run("UPDATE parcels SET number = 4 WHERE id = 2"), 0);
  // Packs value and id into one sum, so that a value at the wrong row shows. Closed are 1 * 100 +
  // 1 = 101 and 2 * 100 + 2 = 202, open are 3 * 100 + 1 = 301 and 4 * 100 + 2 = 402. The year 9999
  // marks entries that still hold.
  const auto entries = [&](const std::string& condition) {
    return number("SELECT sum(number * 100 + id) FROM past WHERE " + condition);
  };
  EXPECT_EQ(entries("until < '9999-12-31'"), 101 + 202);
  EXPECT_EQ(entries("until = '9999-12-31'"), 301 + 402);
  // One moment for the insert of both rows, one for the update before the dump and one for that
  // after it.
  EXPECT_EQ(number("SELECT count(DISTINCT since) FROM past"), 3);
}

// Scripts change columns shortly before the dump, and in the new copy, before its owner connects.
TEST_F(PostgresqlDump, KnowsColumnsByTheirFormerNames) {
  // Both tables go through the same changes of columns. The edits of parcels lie in a branch,
  // those of pipes in a history.
  const std::string tables[] = {"parcels", "pipes"};
  for (const std::string& table : tables) {
    ASSERT_EQ(run(handle_, "CREATE TABLE " + table +
                               " (old text, id integer GENERATED BY DEFAULT AS IDENTITY " +
                               "PRIMARY KEY, owner text, holder text, n integer, note text)"),
              0);
    ASSERT_EQ(run(handle_, "ALTER TABLE " + table + " DROP COLUMN old"), 0);
    store_.psql("ALTER TABLE " + table + " ALTER n SET (n_distinct_inherited = 10.2)");  // digits
    ASSERT_EQ(register_table(handle_, table.c_str(), "id"), 0);
    ASSERT_EQ(run(handle_, "INSERT INTO " + table + " (n) VALUES (0)"), 0);
  }
  int32_t draft = 0;
  ASSERT_EQ(give_branches(handle_, "parcels"), 0);
  ASSERT_EQ(kob::test::make_branch(handle_, u"draft", &draft), 0);
  ASSERT_EQ(kob::test::work_in(handle_, draft), 0);
  const WChar* values = u"n = 5, owner = 'Ann', holder = 'Bert', note = 'x'";
  ASSERT_EQ(kob::test::rename_in_branch(handle_, "parcels", values), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "pipes", "past"), 0);
  // With the row as it was at first, past now has three entries, for n = 0, 5 and 6. The one with
  // 5 is closed, so nothing but the history still has these values.
  store_.psql(
      "UPDATE pipes SET n = 5, owner = 'Ann', holder = 'Bert', note = 'x'; UPDATE pipes SET n = 6");
  std::string before, behind;
  for (const std::string& table : tables) {
    const std::string change = "ALTER TABLE " + table;
    // Happens in the old database behind the back of the library. As note is dropped and remark,
    // also a text, is added, the 'x' of the one must not turn up in the other.
    before += change + " RENAME id TO nr;" + change + " RENAME n TO height;" + change +
              " DROP note;" + change + " ADD remark text;";
    // Exchanges owner and holder by way of x, in the copy and before anybody connects. Both are
    // texts, so a mistake would raise no error and show only in the values.
    behind += change + " RENAME owner TO x;" + change + " RENAME holder TO owner;" + change +
              " RENAME x TO holder;";
  }
  store_.psql(before);
  restore("", {""}, behind);
  // What was written as n = 5, owner 'Ann' and holder 'Bert' has to be found as height = 5, holder
  // 'Ann' and owner 'Bert'. The value of note is gone, so remark is empty.
  const std::string found =
      " WHERE nr = 1 AND height = 5 AND holder = 'Ann' AND owner = 'Bert' AND remark IS NULL";
  EXPECT_EQ(restored_->psql("SELECT count(*) FROM kob_b1" + found), "1");
  EXPECT_EQ(restored_->psql("SELECT count(*) FROM past" + found), "1");
  // Which branch is worked in belongs to the connection, and restore() has made a new one. So it
  // must be chosen again.
  ASSERT_EQ(kob::test::work_in(handle_, draft), 0);
  EXPECT_EQ(kob::test::rename_in_branch(handle_, "parcels", u"height = height + 1"), 0);
  // The update comes from psql and not through the library, so the triggers of the copy alone have
  // to write the fourth entry, after the three that were restored.
  EXPECT_EQ(restored_->psql("UPDATE pipes SET height = 7; SELECT count(*) FROM past"), "4");
}

// Whoever comes before the owner must not take one column for the other, either.
TEST_F(PostgresqlDump, ExchangesNoColumnsForWhoComesFirst) {
  const std::string guest = store_.database() + "_guest";
  store_.psql("CREATE ROLE " + guest + " LOGIN");
  // Collects the statements that exchange name and holder in both tables. They run once in the
  // copy, after the restore and before the guest connects.
  std::string exchange;
  for (const std::string table : {"parcels", "pipes"}) {
    ASSERT_EQ(run(handle_, "CREATE TABLE " + table + " (name text, holder text)"), 0);
    ASSERT_EQ(register_table(handle_, table.c_str(), "id"), 0);
    ASSERT_EQ(run(handle_, "INSERT INTO " + table + " VALUES ('Ann', 'Bert')"), 0);
    store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON " + table + " TO " + guest);
    exchange += "ALTER TABLE " + table + " RENAME name TO x; ALTER TABLE " + table +
                " RENAME holder TO name; ALTER TABLE " + table + " RENAME x TO holder;";
  }
  int32_t draft = 0;
  ASSERT_EQ(give_branches(handle_, "parcels"), 0);
  ASSERT_EQ(kob::test::make_branch(handle_, u"draft", &draft), 0);
  ASSERT_EQ(kob::test::work_in(handle_, draft), 0);
  ASSERT_EQ(kob::test::rename_in_branch(handle_, "parcels", u"name = 'Anna'"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "pipes", "past"), 0);
  double moment = 0;
  // Taken after the history began and before 'Carl' is written, so that a query for this moment
  // has to get its row from past.
  ASSERT_EQ(GX_connection_utc_time(handle_, &moment), 0);
  store_.psql("UPDATE pipes SET name = 'Carl'");
  // The guest has to come first: once the owner of the store has connected, the renamed columns
  // are sorted out, and nothing would be left to test.
  for (const std::string& user : {guest, std::string()}) {
    restore(user, {""}, exchange);
    const char *name = "name", *pipes = "pipes";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&pipes), nullptr};
    char found[20] = "";
    ASSERT_EQ(GX_stream_set_branch_moment(stream_, 0, moment, 0, 0), 0);
    ASSERT_EQ(GX_stream_query(stream_, 1, &name, &construct), 0);
    ASSERT_EQ(GX_stream_execute(stream_), 0);
    ASSERT_EQ(GX_stream_fetch(stream_), 0);
    ASSERT_EQ(GX_stream_get_string(stream_, 1, found), 0);
    // At that moment the row was name 'Ann', holder 'Bert'. What was holder is called name since
    // the exchange, so 'Bert' is right for both users, and 'Ann' would mean that the columns were
    // confused.
    EXPECT_STREQ(found, "Bert") << user;
    ASSERT_EQ(kob::test::work_in(handle_, draft), 0);
    // The guest can read but is refused the edit, as his value could land in the wrong column.
    // After the owner has connected the same edit works.
    EXPECT_EQ(kob::test::rename_in_branch(handle_, "parcels", u"name = name || '!'"),
              user.empty() ? GXE_SUCCESS : GXE_RELEASE_UNSUPPORTED);
  }
  // The first row is the edit from before the dump, name 'Anna' and holder 'Bert', seen after the
  // exchange. The second is that of the owner, who made 'Bert' into 'Bert!'. A third would mean
  // that the refused edit of the guest had left something.
  EXPECT_EQ(restored_->psql("SELECT holder, name FROM kob_b1 ORDER BY kob_state"),
            "Anna|Bert\nAnna|Bert!");
}

// A column that has gone keeps nobody from editing, unless edits still need a value there.
TEST_F(PostgresqlDump, LetsWhoComesFirstEditWhereAColumnHasGone) {
  const std::string guest = store_.database() + "_guest";
  store_.psql("CREATE ROLE " + guest + " LOGIN");
  // The two tables differ only in whether the column that goes may be empty. Where it may, an edit
  // can leave it out; where it is NOT NULL, the edits kept for the branch still ask for a value
  // that nobody can give.
  const struct {
    std::string table, old;
    int32_t wanted;
  } cases[] = {{"parcels", "integer", GXE_SUCCESS},
               {"pipes", "integer NOT NULL", GXE_RELEASE_UNSUPPORTED}};
  for (const auto& [table, old, wanted] : cases) {
    ASSERT_EQ(run(handle_, "CREATE TABLE " + table + " (old " + old + ", name text)"), 0);
    ASSERT_EQ(register_table(handle_, table.c_str(), "id"), 0);
    store_.psql("GRANT SELECT, INSERT, UPDATE, DELETE ON " + table + " TO " + guest);
    ASSERT_EQ(give_branches(handle_, table.c_str()), 0);
  }
  int32_t draft = 0;
  ASSERT_EQ(kob::test::make_branch(handle_, u"draft", &draft), 0);
  restore(guest, {""}, "ALTER TABLE parcels DROP old; ALTER TABLE pipes DROP old");
  ASSERT_EQ(kob::test::work_in(handle_, draft), 0);
  for (const auto& [table, old, wanted] : cases) {
    const char* name = "name";
    // The steps stop at the first that fails, so it doesn't matter for the test which of them
    // refuses.
    int32_t status = GX_stream_insert_table(stream_, table.c_str(), 1, &name);
    if (!status) status = GX_stream_set_string(stream_, 1, "Bert");
    if (!status) status = GX_stream_execute(stream_);
    EXPECT_EQ(status, wanted) << table;
    GX_stream_close(stream_, 1);
  }
}

// Another column may have got the name of that with the ids, by which the store knows it.
TEST_F(PostgresqlDump, KnowsTheIdsOfRowsByTheirFormerName) {
  const std::string tables[] = {"parcels", "pipes"};
  for (const std::string& table : tables) {
    // Both rows get 70 here. When this column is later called id, its values can't tell Ann from
    // Bert, so taking it for the ids would show at once.
    ASSERT_EQ(run(handle_, "CREATE TABLE " + table + " (number integer, name text)"), 0);
    ASSERT_EQ(register_table(handle_, table.c_str(), "id"), 0);
    ASSERT_EQ(run(handle_, "INSERT INTO " + table + " VALUES (70, 'Ann'), (70, 'Bert')"), 0);
  }
  int32_t draft = 0;
  ASSERT_EQ(give_branches(handle_, "parcels"), 0);
  ASSERT_EQ(kob::test::make_branch(handle_, u"draft", &draft), 0);
  ASSERT_EQ(kob::test::work_in(handle_, draft), 0);
  ASSERT_EQ(kob::test::rename_in_branch(handle_, "parcels", u"name = name || '!'"), 0);
  ASSERT_EQ(kob::test::archive_table(handle_, "pipes", "past"), 0);
  for (const std::string& table : tables)
    store_.psql("ALTER TABLE " + table + " RENAME id TO old_id; ALTER TABLE " + table +
                " RENAME number TO id");
  restore();
  ASSERT_EQ(kob::test::work_in(handle_, draft), 0);
  EXPECT_EQ(kob::test::rename_in_branch(handle_, "parcels", u"name = name || '?'"), 0);
  EXPECT_EQ(kob::test::names_in(handle_, "parcels"), "Ann!? Bert!?");
  // Only the entry of Ann may be closed. Bert has the same 70 in what is now called id, and keeps
  // his open entry only if rows are still known by old_id.
  restored_->psql("UPDATE pipes SET name = 'Carl' WHERE name = 'Ann'");
  EXPECT_EQ(restored_->psql("SELECT name FROM past WHERE until = '9999-12-31' ORDER BY name"),
            "Bert\nCarl");
}

// Edits that nobody has posted yet are there, and go on.
TEST_F(PostgresqlDump, HasBranches) {
  ASSERT_EQ(run("CREATE TABLE parcels (old integer, id integer GENERATED BY DEFAULT AS IDENTITY "
                "PRIMARY KEY, n integer)"),
            0);
  ASSERT_EQ(run("ALTER TABLE parcels DROP COLUMN old"), 0);
  ASSERT_EQ(run("INSERT INTO parcels (n) VALUES (1), (2)"), 0);
  ASSERT_EQ(register_table(handle_, "parcels", "id"), 0);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), 0);
  ASSERT_EQ(GX_registration_get_info(handle_, "parcels", registration), 0);
  ASSERT_EQ(GX_reginfo_set_multibranch(registration, 1), 0);
  ASSERT_EQ(GX_registration_alter(handle_, registration), 0);
  GX_reginfo_free(registration);
  GX_BRANCHINFO* branch = nullptr;
  GX_BRANCHSESSION* session = nullptr;
  int32_t id = 0;
  ASSERT_EQ(GX_branchinfo_create(&branch), 0);
  ASSERT_EQ(GX_branchinfo_set_name(branch, u"draft"), 0);
  ASSERT_EQ(GX_branch_create(handle_, branch, branch), 0);
  ASSERT_EQ(GX_branchinfo_get_id(branch, &id), 0);
  ASSERT_EQ(GX_branchsession_create(&session), 0);
  ASSERT_EQ(GX_branchsession_set_branch_id(session, id), 0);
  ASSERT_EQ(GX_branchsession_set_editing(session, 1), 0);
  // Sets the session each time, since the connection after restore() knows nothing of it. The
  // lambda reads handle_ when it is called, so the first edit goes to the old store and the second
  // to the copy.
  const auto add = [&](const WChar* to) {
    EXPECT_EQ(GX_connection_set_branch_session_info(handle_, session), 0);
    EXPECT_EQ(GX_table_update_branch_by_set(handle_, u"parcels", to, nullptr, 0, 0, 0), 0);
  };
  add(u"n = n + 10");
  // Changes a row that the draft has edited too, outside the branch. For this the post is refused
  // later, until the branch is reconciled, and the copy must still know of it.
  store_.psql("UPDATE parcels SET n = 3 WHERE id = 2");

  restore();
  add(u"n = n + 100");
  double now = 0;
  ASSERT_EQ(GX_connection_utc_time(handle_, &now), 0);
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, branch, now),
            GXE_ROWS_UPDATED_SINCE_RECONCILE);
  ASSERT_EQ(GX_branch_reconcile(handle_, branch, now), 0);
  ASSERT_EQ(GX_table_post_branch(handle_, u"parcels", 0, branch, now), 0);
  // The draft wins over the 3 written beside it. Row 1 has 1 + 10 + 100 = 111 and row 2 has 2 + 10
  // + 100 = 112, each times its id.
  EXPECT_EQ(number("SELECT sum(n * id) FROM parcels"), 111 + 2 * 112);
  GX_branchsession_free(session);
  GX_branchinfo_free(branch);
}

// The tables are there, and nothing is registered. What lies beside them has numbers that others
// get now.
TEST_F(PostgresqlDump, IsANewStoreWithoutRows) {
  const char* tables[] = {"lakes", "roads", "parcels"};
  for (const char* table : tables)
    ASSERT_EQ(run((std::string("CREATE TABLE ") + table + " (name varchar(40))").c_str()), 0);
  // Registers the three tables in a circle from first on: 0 gives lakes, roads, parcels, and 1
  // gives roads, parcels, lakes. So in the copy the tables get numbers other than before, and meet
  // what was left beside them under the old ones. The history is named by first, as past0 comes
  // with the dump.
  const auto set_up = [&](int first) {
    for (int i = 0; i < 3; ++i) {
      const int which = (first + i) % 3;
      SCOPED_TRACE(tables[which]);
      EXPECT_EQ(register_table(handle_, tables[which], "id", GX_ROWID_ENGINE, which == 0), 0);
      if (which == 1) EXPECT_EQ(give_branches(handle_, "roads"), 0);
      if (which == 2)
        EXPECT_EQ(kob::test::archive_table(handle_, "parcels", "past" + std::to_string(first)), 0);
    }
  };
  const auto edit = [&] {
    for (const char* table : tables)
      EXPECT_EQ(run((std::string("INSERT INTO ") + table + " (name) VALUES ('new')").c_str()), 0)
          << table;
  };
  set_up(0);
  edit();
  restore("", {"--schema-only"});
  // The triggers came with the tables, but no registration did. Plain inserts must work all the
  // same.
  edit();
  set_up(1);
  edit();
  // The row from before set_up(1) and the one after it. The old history got neither, as it no
  // longer belongs to parcels.
  EXPECT_EQ(number("SELECT count(*) FROM past1"), 2);
  EXPECT_EQ(number("SELECT count(*) FROM past0"), 0);
}

// Of a role that was dropped a dump has the number, which is that of another one on the new server.
TEST_F(PostgresqlDump, HasRightsOfRolesThatAreGone) {
  const std::string role = store_.database() + "_writer", copy = store_.database() + "_copy";
  store_.psql("CREATE TABLE places (name text)");
  ASSERT_EQ(register_table(handle_, "places", "id"), 0);
  store_.psql("CREATE ROLE " + role + "; GRANT INSERT ON places TO " + role +
              "; SELECT kob_store.kob_follow_rights('places')");
  const std::string number = store_.psql("SELECT '" + role + "'::regrole::oid"),
                    rights = "SELECT count(*) FROM kob_store.kob_given_rights WHERE role <> 0";
  // Enters all rights once more for the number 999999, in place of a role that was dropped.
  store_.psql(
      "INSERT INTO kob_store.kob_given_rights SELECT sequence, '999999', may FROM "
      "kob_store.kob_given_rights");
  EXPECT_EQ(store_.psql(rights), "6");
  // In the dump, sed turns 999999 into the number of the role that still exists, so two sets of
  // entries name the same role when they are loaded. All 6 must get in. The result of grep is kept
  // in status because dropdb has to run in any case and would replace it.
  shell("createdb --template template0 " + copy + "; pg_dump " + store_.database() +
        " | sed 's/\\b999999\\b/" + number + "/' | psql -Xq -1 -v ON_ERROR_STOP=1 " + copy +
        " >/dev/null && psql -XAt -c '" + rights + "' " + copy +
        " | grep -qx 6; status=$?; dropdb " + copy + "; exit $status");
  // A role can't be dropped while it has rights in some database. The copy, where it had them too,
  // is gone by now, and DROP OWNED takes away those in this one.
  store_.psql("DROP OWNED BY " + role + "; DROP ROLE " + role);
}

// The same holds for a table. So entries of those that SQL has dropped go when the owner of the
// store connects, who does it before the dump.
TEST_F(PostgresqlDump, HasNoEntriesOfTablesThatAreGone) {
  store_.psql("CREATE TABLE towns (name text); CREATE TABLE lakes (name text)");
  for (const char* table : {"towns", "lakes"}) ASSERT_EQ(register_table(handle_, table, "id"), 0);
  store_.psql("DROP TABLE towns");
  // Connecting is all that is needed: this is when entries of dropped tables are removed.
  GX_connection_free(new_connection());
  // The pattern matches both names, so the answer shows that towns is gone and also that lakes has
  // stayed.
  for (const char* entries : {"kob_registry", "kob_known_tables"})
    EXPECT_EQ(store_.psql("SELECT table_name FROM kob_store."s + entries +
                          " WHERE table_name ~ 'towns|lakes'"),
              "public.lakes");
}

// Where an entry names what isn't there yet, PostgreSQL leaves out the whole list in which it
// stands.
TEST_F(PostgresqlDump, IsRestoredWhateverSomebodyHasEntered) {
  const std::string user = store_.database() + "_user";
  store_.psql("CREATE ROLE " + user + " LOGIN; CREATE SCHEMA s AUTHORIZATION " + user);
  // The errors are the expected answer here, so psql must not stop at them. The line break is
  // needed, as a command with a backslash reaches to the end of its line.
  const std::string as_user = "\\set ON_ERROR_STOP 0\nSET SESSION AUTHORIZATION " + user + ";";
  store_.psql(as_user +
              "CREATE TABLE s.notes (id integer, body text); CREATE INDEX ids ON s.notes (id); "
              "INSERT INTO kob_store.kob_logfiles (name, table_name, column_name, flags) VALUES "
              "('mine', 's.notes', 'id', 0)");
  // The table with the long values of s.notes. PostgreSQL names it by a number of this database,
  // so the name means nothing in another.
  const std::string toast =
      "(SELECT reltoastrelid::regclass FROM pg_class WHERE oid = 's.notes'::regclass)";
  // Three entries that a plain user tries to make and that must be refused at once. They name an
  // index, which a dump creates only after the rows, or the table of long values. If one got in,
  // loading the dump would fail at it.
  for (const std::string& sql :
       {"INSERT INTO kob_store.kob_comments (table_name, comment) VALUES ('s.ids', '')"s,
        "UPDATE kob_store.kob_logfiles SET table_id = " + toast + " WHERE name = 'mine'",
        "INSERT INTO kob_store.kob_given_rights VALUES (" + toast + ", 0, 'USAGE')"})
    EXPECT_THAT(store_.psql(as_user + sql), testing::HasSubstr("ERROR")) << sql;
  // The view lost groups by id alone and still selects name, which PostgreSQL allows only because
  // id is the primary key. Keys are added after the rows, so this view and lost_too, which reads
  // it, aren't there yet when the entries are loaded. The view alike names both columns in its
  // GROUP BY and doesn't depend on the key.
  store_.psql(
      "CREATE TABLE towns (id integer PRIMARY KEY, name text); CREATE MATERIALIZED VIEW alike AS "
      "SELECT id, name FROM towns GROUP BY id, name; CREATE MATERIALIZED VIEW lost AS SELECT id, "
      "name FROM towns GROUP BY id; CREATE MATERIALIZED VIEW lost_too AS SELECT * FROM lost");
  for (const char* view : {"alike", "lost", "lost_too"})
    EXPECT_EQ(register_table(handle_, view, "id", GX_ROWID_USER) == 0, view == "alike"s) << view;
  restore();
  EXPECT_EQ(number("SELECT count(*) FROM kob_store.kob_logfiles"), 1);
  EXPECT_EQ(number("SELECT count(*) FROM kob_store.kob_registry"), 1);
}

TEST_F(PostgresqlDump, GetsItsRightsAgainFromItsOwner) {
  const std::string clerk = store_.database() + "_clerk";
  store_.psql("CREATE TABLE places (name text); CREATE ROLE " + clerk + " LOGIN");
  ASSERT_EQ(register_table(handle_, "places", "id", GX_ROWID_ENGINE, true), 0);
  // Without privileges the copy also lacks what everybody needs to use the store itself. The
  // connection of the owner, made at the end of restore(), has to give this back before the clerk
  // comes.
  restore("", {"--no-privileges"});
  EXPECT_EQ(GX_table_grant_access(handle_, "places", 0x1e, 0, clerk.c_str()), 0);
  restore(clerk);
  EXPECT_EQ(run("INSERT INTO places (name) VALUES ('Bern')"), 0);
  EXPECT_EQ(number("SELECT count(*) FROM places"), 1);
  // A copy needs no dump to have lost them.
  store_.psql("REVOKE ALL ON ALL TABLES IN SCHEMA kob_store FROM PUBLIC");
  // The owner comes first, as his connection gives the rights back. Only then can the clerk
  // connect.
  GX_connection_free(new_connection());
  GX_connection_free(new_connection(clerk));
}

TEST_F(PostgresqlDump, TellsWhatABrokenRestoreHasLeft) {
  // Leaves kob_store there but empty, as after a restore that stopped early. The messages are
  // turned down so that the notices of CASCADE don't get into the output.
  store_.psql(
      "SET client_min_messages = error; DROP SCHEMA kob, kob_store CASCADE; CREATE SCHEMA "
      "kob_store; "
      "CREATE TABLE lakes (name text)");
  // Tries to register with a fresh connection each time, as what the store holds is looked at anew
  // then. The message is copied before the connection is freed.
  const auto registers = [&] {
    GX_CONNECTION* const user = new_connection();
    const int32_t status = register_table(user, "lakes", "id", GX_ROWID_ENGINE);
    GX_ERROR_A error{};
    GX_connection_get_ext_error(user, &error);
    GX_connection_free(user);
    return std::pair(status, std::string(error.err_msg1));
  };
  const auto [status, told] = registers();
  EXPECT_EQ(status, GXE_DBMS_ERROR);
  // From these words to its end the message must be SQL that can be run as it stands. The test
  // does just that, and afterwards the same registration works.
  const size_t cure = told.find("DROP SCHEMA");
  ASSERT_NE(cure, told.npos) << told;
  store_.psql("SET client_min_messages = error; " + told.substr(cure));
  EXPECT_EQ(registers().first, GXE_SUCCESS);
}

// One schema moves to a store that has tables of its own there, with the same numbers.
TEST_F(PostgresqlDump, BringsSomeTablesToAnotherStore) {
  store_.psql(
      "CREATE SCHEMA city; CREATE TABLE city.roads (name text); CREATE TABLE city.lakes (name "
      "text)");
  ASSERT_EQ(register_table(handle_, "city.roads", "id"), 0);
  ASSERT_EQ(give_branches(handle_, "city.roads"), 0);
  ASSERT_EQ(register_table(handle_, "city.lakes", "id", GX_ROWID_ENGINE, true), 0);
  store_.psql(
      "INSERT INTO city.roads (name) VALUES ('Main Street'); UPDATE city.roads SET name = "
      "'Broadway'");
  // Who has no store gets plain tables.
  const kob::test::TestStore partner("");
  make_empty(partner);
  // Here psql may go on after errors, and they are thrown away: statements that need the store
  // fail in this database, but the tables and their rows still come.
  shell("pg_dump -n city " + store_.database() + " | psql -Xq " + partner.database() +
        " >/dev/null 2>&1");
  EXPECT_EQ(partner.psql("UPDATE city.roads SET name = 'Avenue' RETURNING name"), "Avenue");

  const kob::test::TestStore town("");
  GX_CONNECTION* const handle = connect(town.instance(), "");
  town.psql("CREATE SCHEMA city");
  // These three are registered first, so they take numbers that roads and lakes have in the store
  // they come from.
  for (const char* table : {"city.trees", "city.shrubs", "city.hedges"}) {
    town.psql(std::string("CREATE TABLE ") + table + " (name text)");
    ASSERT_EQ(register_table(handle, table, "id"), 0);
  }
  // The schema exists here already, so its CREATE SCHEMA is cut out of the dump. Everything else
  // has to load without an error this time.
  shell("pg_dump -n city " + store_.database() +
        " | sed '/CREATE SCHEMA/d' | psql -Xq -v ON_ERROR_STOP=1 " + town.database() +
        " >/dev/null");
  const std::string edit =
      "INSERT INTO city.roads (name) VALUES ('x'); INSERT INTO city.lakes (name) VALUES ('x')";
  town.psql(edit);
  // Only now do the town's own tables get what is kept beside a table with branches, under numbers
  // that may also stand in the triggers that came along. The edits after this must not write
  // there.
  for (const char* table : {"city.trees", "city.shrubs", "city.hedges"})
    EXPECT_EQ(give_branches(handle, table), 0) << table;
  town.psql(edit);
  // Builds one query over all tables of changes that the registry names. It must count 0: only
  // roads and lakes were edited, and those aren't registered here.
  const std::string entries = town.psql(
      "SELECT string_agg(format('SELECT 1 FROM %s', changes_id), ' UNION ALL ') FROM "
      "kob_store.kob_registry WHERE changes_id IS NOT NULL");
  EXPECT_EQ(town.psql("SELECT count(*) FROM (" + entries + ") entries"), "0");
  EXPECT_EQ(register_table(handle, "city.roads", "id"), 0);
  EXPECT_EQ(give_branches(handle, "city.roads"), 0);
  EXPECT_EQ(register_table(handle, "city.lakes", "id", GX_ROWID_ENGINE, true), 0);
  town.psql("UPDATE city.roads SET name = 'y' WHERE name = 'x'");
  GX_connection_free(handle);
}

// --- All that there is ---

// The parameter is what the owner of the store is. Others own tables there.
class PostgresqlWholeDump : public kob::test::WholeStore,
                            public testing::WithParamInterface<const char*> {
 protected:
  void SetUp() override { make_roles(GetParam()); }

  // What PostgreSQL computes by functions of the store, as the owner of the table: while a dump is
  // restored he has no right to the schema where these are.
  void fill_cards() {
    store_.psql("CREATE SCHEMA bert AUTHORIZATION " + named("bert"));
    GX_CONNECTION* const bert = new_connection(named("bert"));
    // Each statement puts a function of the store where PostgreSQL calls it by itself: a check, a
    // computed column, an index, a view and a materialized view. A restore has to compute these
    // again while it loads.
    for (const char* sql :
         {"CREATE TABLE bert.cards (title text CHECK (kob_store.kob_words(title) <> ''), doc xml, "
          "words text GENERATED ALWAYS AS (kob_store.kob_words(title)) STORED)",
          "CREATE UNIQUE INDEX ON bert.cards (kob_store.kob_words(title))",
          "CREATE VIEW bert.titles AS SELECT title, kob_store.kob_words(doc) AS said FROM "
          "bert.cards",
          "CREATE MATERIALIZED VIEW bert.copies AS SELECT * FROM bert.titles",
          "INSERT INTO bert.cards (title, doc) VALUES ('Zürich', '<a>an <b>old</b> town</a>')"})
      ASSERT_EQ(run(bert, sql), 0) << sql;
    ASSERT_NO_FATAL_FAILURE(register_as(bert, "bert.cards", false, false));
    ASSERT_NO_FATAL_FAILURE(make_layer_of(bert, "bert.cards"));
    for (const char* sql : {"ALTER TABLE bert.cards ADD kind integer GENERATED ALWAYS AS "
                            "(kob_store.kob_entity_type(place, 12)) STORED",
                            "CREATE INDEX ON bert.cards (kob_store.kob_shape_type(place, 12))",
                            "UPDATE bert.cards SET place = ST_SetSRID(ST_Point(8.5, 47.4), 4326)"})
      ASSERT_EQ(run(bert, sql), 0) << sql;
    GX_FULLTEXTINDEXINFO* index = nullptr;
    const WChar* columns[] = {u"title", u"doc"};
    ASSERT_EQ(GX_fulltextindexinfo_create(&index), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_index_name(index, u"words"), 0);
    ASSERT_EQ(GX_fulltextindexinfo_set_columns(index, 2, columns), 0);
    ASSERT_EQ(GX_table_create_fulltext_index_with_info(bert, u"bert.cards", index), 0);
    GX_fulltextindexinfo_free(index);
    GX_AGGREGATELODINFO* cells = nullptr;
    GX_STAT_DESC count{}, *list = &count;
    // copy() writes no end of the string. It is there because count was set to zeros before.
    std::u16string_view(u"place").copy(count.column_name, 129);
    count.stat_type = GX_COUNT_STATS;
    ASSERT_EQ(GX_aggregatelodinfo_create(&cells, 1, 1, 0), 0);
    ASSERT_EQ(GX_aggregatelodinfo_set_table_name(cells, u"bert.cards"), 0);
    ASSERT_EQ(GX_aggregatelodinfo_add_bin_type(cells, GX_BIN_GEOHASH), 0);
    ASSERT_EQ(GX_aggregatelodinfo_add_srid(cells, 4326), 0);
    ASSERT_EQ(GX_aggregatelodinfo_set_stat_descs(cells, 1, &list), 0);
    ASSERT_EQ(GX_aggregatelodinfo_set_static(cells, 1), 0);
    ASSERT_EQ(GX_aggregatelodinfo_set_lods(cells, 1, 2), 0);
    ASSERT_EQ(GX_table_aggregate_enable_lod(bert, cells, u"place"), 0);
    GX_aggregatelodinfo_free(cells, 0);
    ASSERT_EQ(GX_sequence_create64(bert, u"bert.numbers", 10, 1), 0);
    GX_connection_free(bert);
    GX_CONNECTION* const anna = new_connection(named("anna"));
    ASSERT_EQ(GX_table_create_mv_view(anna, "anna.her_parcels", "anna.shown"), 0);
    GX_connection_free(anna);
  }
  void work_with_cards(const kob::test::TestStore& store) {
    open(store, "bert");
    // The first query must find 'Zürich' without its dots, the second a phrase that is broken by a
    // tag within the document.
    for (const WChar* query : {u"zurich", u"\"an old town\""}) {
      WChar* found = nullptr;
      ASSERT_EQ(GX_table_get_fulltext_sql(handle_, u"bert.cards", query, &found), 0);
      // Copied before the library takes its text back. Below, each unit becomes one char, which
      // suits a condition of plain ASCII.
      const std::u16string condition = found;
      GX_table_free_fulltext_sql(found);
      EXPECT_EQ(number("SELECT count(*) FROM bert.cards WHERE " +
                       std::string(condition.begin(), condition.end())),
                1);
    }
    EXPECT_EQ(number("SELECT count(*) FROM bert.titles WHERE said LIKE '%town%'"), 1);
    int32_t is_enabled = 0, grid = 0;
    int64_t next = 0;
    EXPECT_EQ(GX_table_aggregate_is_enabled(handle_, u"bert.cards", &is_enabled, &grid), 0);
    EXPECT_EQ(is_enabled, 1);
    EXPECT_EQ(GX_sequence_get_nextval64(handle_, u"bert.numbers", &next), 0);
    EXPECT_EQ(next, 10);
    // There is one card so far, so one is added, with the place of the first. That calls the
    // check, both computed columns and the indexes in the copy: words becomes 'chur' and kind is 1
    // for a point.
    EXPECT_EQ(run("INSERT INTO bert.cards (title, place) SELECT 'Chur', place FROM bert.cards"), 0);
    EXPECT_EQ(number("SELECT count(*) FROM bert.cards WHERE words = 'chur' AND kind = 1"), 1);
    open(store, "anna");
    EXPECT_EQ(number("SELECT count(*) FROM anna.shown"), 2);
  }
};

TEST_P(PostgresqlWholeDump, ComesBackInOnePieceAndGoesOn) {
  ASSERT_NO_FATAL_FAILURE(fill());
  ASSERT_NO_FATAL_FAILURE(fill_cards());
  // One dump in the custom format serves both ways. pg_restore with several jobs needs that
  // format, and the script for psql is made from the same file.
  const std::string file = folder_.file("whole.dump"), sql = file + ".sql";
  shell("pg_dump -Fc -f " + file + " " + store_.database() + " && pg_restore -f " + sql + " " +
        file);
  // The script runs in its fixed order within one transaction. The four jobs load side by side, so
  // the order may differ, and what one has made must be enough for the others.
  for (const std::string& restore : {"psql -Xq -v ON_ERROR_STOP=1 --single-transaction -f " + sql,
                                     "pg_restore --exit-on-error -j 4 " + file}) {
    SCOPED_TRACE(restore);
    const kob::test::TestStore copy(path_);
    make_empty(copy, named("owner"));
    shell(restore + " -d " + copy.database() + " >/dev/null");
    ASSERT_NO_FATAL_FAILURE(work_with_cards(copy));
    work_as_guest(copy);
    work_as_owners(copy);
    // The connection has to end before copy does, at the end of this round. The pointers become
    // null so that nobody frees them a second time.
    GX_stream_free(std::exchange(stream_, nullptr));
    GX_connection_free(std::exchange(handle_, nullptr));
  }
}

// ... by himself, into a database to which an administrator has given PostGIS.
class PostgresqlOwnDump : public kob::test::WholeStore {
 protected:
  void SetUp() override { make_roles("NoSuperuser"); }
};
TEST_F(PostgresqlOwnDump, IsRestoredByWhoOwnsAllOfIt) {
  // Takes away what isn't the owner's, since he has to dump and restore alone and without the
  // powers of a superuser.
  store_.psql("DROP SCHEMA anna");
  drop_helpers();
  open(store_, "owner");
  ASSERT_NO_FATAL_FAILURE(make_tables(handle_, ""));
  const kob::test::TestStore copy(path_);
  make_empty(copy, named("owner"));
  const std::string name = copy.database(), file = folder_.file("own.dump");
  // PostGIS is created before PGUSER changes, so by whoever runs the tests, and all after it is
  // done as the owner. He may not create the extension, so its lines are cut from the list by
  // which pg_restore works. The rows of spatial_ref_sys come with the extension and are left out
  // of the dump.
  shell("psql -Xqc 'CREATE EXTENSION postgis' " + name + " && export PGUSER=" + named("owner") +
        " && pg_dump -Fc -f " + file + " --exclude-table-data='*.spatial_ref_sys' " +
        store_.database() + " && pg_restore -l " + file + " | grep -v ' EXTENSION ' >" + file +
        ".list && pg_restore --exit-on-error -L " + file + ".list -d " + name + " " + file);
  work_as_guest(copy);
  open(copy, "owner");
  read_tables(handle_, "");
  work_with_tables(handle_, "");
}

// The parameter is also the name of the test, so it may have only letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(, PostgresqlWholeDump, testing::Values("Superuser", "NoSuperuser"),
                         [](const auto& owner) { return std::string(owner.param); });

}  // namespace
