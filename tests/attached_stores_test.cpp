// SQL on tables that are called alike, in the store, in the session and in files beside it: each
// name means the table that SQLite finds.
#include <gtest/gtest.h>
#include <sqlite3.h>

#include <filesystem>
#include <string>
#include <string_view>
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
  void make_layer_at(const std::string& path, const char* table, int32_t system) {
    GX_CONNECTION* const other = connect("kob:sqlite:" + path, "");
    GX_CONNECTION* const own = std::exchange(handle_, other);
    ASSERT_EQ(run(handle_, "CREATE TABLE " + std::string(table) + " (id integer)"), GXE_SUCCESS);
    GX_COORDREF* reference = nullptr;
    ASSERT_EQ(GX_coordref_create(&reference), GXE_SUCCESS);
    ASSERT_EQ(GX_coordref_set_by_id(reference, system), GXE_SUCCESS);
    const std::u16string name(table, table + std::string_view(table).size());
    EXPECT_EQ(make_layer(name, GX_POINT_TYPE_MASK | GX_NIL_TYPE_MASK, reference), GXE_SUCCESS);
    GX_coordref_free(reference);
    handle_ = own;
    GX_connection_free(other);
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
}

}  // namespace
