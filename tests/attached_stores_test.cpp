// SQL on tables that are called alike, in the store, in the session and in files beside it: each
// name means the table that SQLite finds.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <filesystem>
#include <functional>
#include <string>
#include <utility>

#include "tests/support/store.h"

namespace {

class AttachedStores : public kob::test::Store {
 protected:
  void SetUp() override {
    KOB_ONLY_SQLITE("which has one file for each of them");
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  }
  // A store beside the first one, with whatever another program has made in it.
  void attach(const std::string& name, const std::string& sql) {
    const std::string path = folder_.file(name.c_str()) + ".db";
    write_into(path, sql);
    ASSERT_EQ(run(("ATTACH '" + path + "' AS " + name).c_str()), GXE_SUCCESS);
  }
  static void write_into(const std::string& path, const std::string& sql) {
    sqlite3* database = nullptr;
    ASSERT_EQ(sqlite3_open(path.c_str(), &database), SQLITE_OK);
    EXPECT_EQ(sqlite3_exec(database, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK)
        << sqlite3_errmsg(database);
    sqlite3_close(database);
  }
  // In the store that a file is by itself.
  void within(const std::string& path, const std::function<void()>& act) {
    GX_CONNECTION* const handle = std::exchange(handle_, connect("kob:sqlite:" + path, ""));
    GX_STREAM* const stream = stream_;
    ASSERT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
    act();
    GX_stream_free(std::exchange(stream_, stream));
    GX_connection_free(std::exchange(handle_, handle));
  }
  void make_layer_at(const std::string& path, const std::string& table, int32_t system) {
    within(path, [&] {
      ASSERT_EQ(run(("CREATE TABLE " + table + " (id integer)").c_str()), GXE_SUCCESS);
      GX_COORDREF* reference = nullptr;
      ASSERT_EQ(GX_coordref_create(&reference), GXE_SUCCESS);
      ASSERT_EQ(GX_coordref_set_by_id(reference, system), GXE_SUCCESS);
      const std::u16string name(table.begin(), table.end());
      EXPECT_EQ(make_layer(name, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK, reference), GXE_SUCCESS);
      GX_coordref_free(reference);
    });
  }
};

constexpr char kDates[] =
    "CREATE TABLE visits (id integer, seen realdate); INSERT INTO visits VALUES "
    "(1, julianday('2019-05-01')), (2, julianday('2021-01-31'))";
constexpr char kTexts[] =
    "CREATE TABLE visits (id integer, seen text); INSERT INTO visits VALUES "
    "(1, '2019-05-01'), (2, '2021-01-31')";

TEST_F(AttachedStores, HaveTablesOfOneName) {
  const struct { const char *north, *south; } stores[] = {{kDates, kTexts}, {kTexts, kDates}};
  for (const auto& made : stores) {
    attach("north", made.north);
    attach("south", made.south);
    for (const std::string place : {"north", "south"}) {
      const std::string table = place + ".visits", count = "SELECT count(*) FROM " + table;
      EXPECT_EQ(number(count + " WHERE seen = '2021-01-31'"), 1) << place;
      EXPECT_EQ(number(count + " WHERE seen IN (SELECT v.seen FROM " + table + " v)"), 2) << place;
      EXPECT_EQ(run(("INSERT INTO " + table + " VALUES (3, '2021-04-01')").c_str()), GXE_SUCCESS);
      EXPECT_EQ(run(("UPDATE " + table + " SET seen = '2021-04-02' WHERE id = 3").c_str()), 0);
      EXPECT_EQ(run(("DELETE FROM " + table + " WHERE seen < '2020-01-01'").c_str()), GXE_SUCCESS);
      EXPECT_EQ(number("SELECT min(id) * 10 + max(id) FROM " + table), 23) << place;
      EXPECT_EQ(first_text("SELECT CAST(date(seen) AS text) FROM " + table + " WHERE id = 3"),
                "2021-04-02")
          << place;
    }
    // The same words mean the other file from now on.
    ASSERT_EQ(run("DETACH north"), GXE_SUCCESS);
    ASSERT_EQ(run("DETACH south"), GXE_SUCCESS);
    for (const char* name : {"north", "south"}) std::filesystem::remove(folder_.file(name) + ".db");
  }
}

TEST_F(AttachedStores, ComeBehindTheSessionAndTheStore) {
  const std::string question = "SELECT count(*) FROM visits WHERE seen < '2020-01-01'";
  attach("north", kTexts);
  EXPECT_EQ(number(question), 1);
  ASSERT_EQ(run("CREATE TABLE main.visits (seen realdate)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO visits VALUES ('2018-01-01'), ('2018-01-02'), ('2022-01-01')"), 0);
  EXPECT_EQ(number(question), 2);
  ASSERT_EQ(run("CREATE TEMP TABLE visits (seen text)"), GXE_SUCCESS);
  EXPECT_EQ(number(question), 0);
  ASSERT_EQ(run("DROP TABLE visits"), GXE_SUCCESS);
  EXPECT_EQ(number(question), 2);
  ASSERT_EQ(run("DROP TABLE visits"), GXE_SUCCESS);
  EXPECT_EQ(number(question), 1);
}

// A view shows the tables of its own file, and is the one that its name finds.
TEST_F(AttachedStores, ShowWhatTheirViewsMean) {
  const std::string old = " AS SELECT id, coalesce(seen, seen) AS day FROM visits";
  attach("north", std::string(kDates) + "; CREATE VIEW apart" + old);
  ASSERT_EQ(run("CREATE TABLE main.visits (id integer, seen date)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO visits VALUES (1, '2019-05-01'), (2, '2021-01-31')"), GXE_SUCCESS);
  ASSERT_EQ(run(("CREATE VIEW main.days" + old).c_str()), GXE_SUCCESS);
  const auto expect_one = [&](const char* view) {
    const std::string count = "SELECT count(*) FROM " + std::string(view);
    EXPECT_EQ(number(count + " WHERE day < '2020-01-01'"), 1) << view;
    EXPECT_EQ(number(count + " WHERE day = '2021-01-31'"), 1) << view;
  };
  for (const char* view : {"days", "main.days", "apart", "north.apart"}) expect_one(view);
  ASSERT_EQ(run("CREATE TEMP TABLE visits (id integer, seen varchar(30))"), GXE_SUCCESS);
  for (const char* view : {"days", "main.days", "apart", "north.apart"}) expect_one(view);
  ASSERT_EQ(run("INSERT INTO temp.visits VALUES (1, '2019-05-01'), (2, '2021-01-31')"), 0);
  ASSERT_EQ(run(("CREATE TEMP VIEW days" + old).c_str()), GXE_SUCCESS);
  for (const char* view : {"days", "main.days", "temp.days"}) expect_one(view);
}

// What they name lies in their own file. So this stays whole where it is opened by itself, and
// there its triggers follow its tables.
TEST_F(AttachedStores, HaveViewsTriggersAndIndexesOfTheirOwn) {
  const std::string log = "; CREATE TABLE log (id integer, day ";
  const struct { const char *ours, *theirs; } stores[] = {{kDates, kTexts}, {kTexts, kDates}};
  for (const auto& [ours, theirs] : stores) {
    write_into(path_, ours + log + (ours == kDates ? "realdate)" : "text)"));
    attach("north", theirs + log + (theirs == kDates ? "realdate)" : "text)"));
    for (const char* sql :
         {"CREATE VIEW north.old AS SELECT id FROM visits WHERE seen < '2020-01-01'",
          "CREATE VIEW north.oldest (id) AS SELECT north.visits.id FROM north.visits WHERE seen = "
          "(SELECT min(seen) FROM visits) AND seen < '2020-01-01'",
          "CREATE TRIGGER IF NOT EXISTS north.follow AFTER INSERT ON north.visits WHEN new.seen < "
          "'2020-01-01' BEGIN INSERT INTO log SELECT id, seen FROM north.visits WHERE seen < "
          "'2019-01-01'; END",
          "CREATE UNIQUE INDEX north.once ON visits (id) WHERE seen < '2020-01-01'",
          "INSERT INTO north.visits VALUES (3, '2018-03-04'), (3, '2022-03-04')"})
      EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
    EXPECT_NE(run("CREATE VIEW north.lost AS WITH log AS (SELECT 1) SELECT * FROM north.log"), 0);
    EXPECT_EQ(number("SELECT sum(id) FROM north.old"), 4);
    ASSERT_EQ(run("DETACH north"), GXE_SUCCESS);
    write_into(path_, "DROP TABLE visits; DROP TABLE log");

    const std::string north = folder_.file("north") + ".db";
    within(north, [&] {
      EXPECT_EQ(number("SELECT sum(id) FROM old"), 4);
      EXPECT_EQ(number("SELECT id FROM oldest"), 3);
      EXPECT_NE(run("INSERT INTO visits VALUES (3, '2018-03-05')"), 0);
      EXPECT_EQ(number("SELECT sum(id) FROM log WHERE day = '2018-03-04'"), 3);
      for (const char* sql : {"DROP TABLE log", "CREATE TABLE log (id integer, day timestamp)",
                              "ALTER TABLE visits ADD COLUMN n integer",
                              "INSERT INTO visits VALUES (5, '2017-01-02', 0)"})
        EXPECT_EQ(run(sql), GXE_SUCCESS) << sql;
      EXPECT_EQ(number("SELECT sum(id) FROM log WHERE day IN ('2018-03-04', '2017-01-02')"), 8);
    });
    std::filesystem::remove(north);
  }
}

// Shapes of another reference would lie somewhere else, also where the first statement of a session
// brings them.
TEST_F(AttachedStores, KeepTheirShapesApart) {
  constexpr int32_t kMetres = 25832, kDegrees = 4326;
  const std::string beside = folder_.file("land") + ".db";
  make_layer_at(path_, "utm", kMetres);
  make_layer_at(path_, "degrees", kDegrees);
  make_layer_at(beside, "utm", kDegrees);
  make_layer_at(beside, "degrees", kMetres);
  const struct {
    const char *into, *from;
    bool is_refused;
  } cases[] = {{"utm", "degrees", true},       {"utm", "land.utm", true},
               {"utm", "land.degrees", false}, {"land.utm", "utm", true},
               {"land.utm", "degrees", false}, {"utm", "(SELECT shape FROM land.utm) x", true}};
  for (const auto& c : cases) {
    GX_CONNECTION* const session = new_connection();
    ASSERT_EQ(run(session, "ATTACH '" + beside + "' AS land"), GXE_SUCCESS);
    const std::string sql =
        "INSERT INTO " + std::string(c.into) + " (shape) SELECT shape FROM " + c.from;
    EXPECT_EQ(run(session, sql), c.is_refused ? GXE_DBMS_ERROR : GXE_SUCCESS) << sql;
    GX_connection_free(session);
  }
  // What a trigger writes lies in its own file, whatever the store calls so.
  make_layer_at(path_, "copies", kMetres);
  make_layer_at(beside, "copies", kMetres);
  ASSERT_EQ(run(("ATTACH '" + beside + "' AS land").c_str()), GXE_SUCCESS);
  for (const auto& [from, is_refused] : {std::pair{"utm", true}, {"degrees", false}}) {
    const std::string sql = "CREATE TRIGGER land.copy AFTER INSERT ON " + std::string(from) +
                            " BEGIN INSERT INTO copies (shape) VALUES (new.shape); END";
    EXPECT_EQ(run(sql.c_str()), is_refused ? GXE_DBMS_ERROR : GXE_SUCCESS) << sql;
  }
}

}  // namespace
