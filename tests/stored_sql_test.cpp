// A store from a stranger, whose schema holds more SQL than SQLite itself ever looks at. None of it
// is run, whatever is done with the store.
#include <sqlite3.h>

#include <filesystem>
#include <functional>

#include "server/sqlite/own/database/hash.h"
#include "tests/support/places.h"

namespace {

class StoredSql : public kob::test::Places {
 protected:
  void run_by_hand(const std::string& sql) {
    sqlite3* file = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
    char* message = nullptr;
    EXPECT_EQ(sqlite3_exec(file, sql.c_str(), nullptr, nullptr, &message), SQLITE_OK) << message;
    sqlite3_free(message);
    sqlite3_close(file);
  }
  int32_t archive() {
    GX_ARCHIVEINFO* archive = nullptr;
    EXPECT_EQ(GX_archiveinfo_create(&archive), 0);
    EXPECT_EQ(GX_archiveinfo_set_archiving_table(archive, "t"), 0);
    EXPECT_EQ(GX_archiveinfo_set_rowid_column(archive, "oid"), 0);
    archive->start_time = 1;
    const int32_t status = GX_archive_create(handle_, archive);
    GX_archiveinfo_free(archive);
    return status;
  }
  int32_t make_anew() {
    GX_COLUMN_DEF_A uuid{"uuid", GX_UUID_TYPE, 0, 0, 0, GX_ROWID_NONE};
    return GX_table_add_column(handle_, "t", &uuid);
  }

  const std::string other_ = folder_.file("other.db");
};

}  // namespace

TEST_F(StoredSql, IsOneStatementAtATime) {
  const std::string attach = "; ATTACH ''" + other_ + "'' AS v; CREATE TABLE v.seen (a); --",
                    own_attach = "; ATTACH '" + other_ + "' AS v; CREATE TABLE v.seen (a); --";
  const std::string tables =
      "DROP TABLE IF EXISTS t; DROP TABLE IF EXISTS t_H; DROP VIEW IF EXISTS lost; CREATE TABLE t "
      "(id int32, a int32, kind \"varchar(20), since realdate)" +
      own_attach +
      "\"); CREATE INDEX i ON t (a); CREATE TRIGGER changes AFTER UPDATE ON t BEGIN SELECT 1; END; "
      "CREATE TABLE gone (a int32); CREATE VIEW lost AS SELECT a FROM gone; DROP TABLE gone;";
  const std::function<int32_t()> calls[] = {
      [&] { return GX_table_rename(handle_, "t", "u"); },
      [&] { return GX_table_drop_column(handle_, "t", "a"); },
      [&] { return GX_table_truncate(handle_, "places"); },
      [&] { return register_table(handle_, "t", "id"); },
      [&] {
        run("DROP TRIGGER changes");
        return register_table(handle_, "t", "id", GX_ROWID_ENGINE, true);
      },
      [&] {
        const int32_t status = register_table(handle_, "t", "id");
        return status ? status : archive();
      },
      [&] { return make_anew(); },
      [&] { return GX_table_rename_column(handle_, "t", "a", "b"); },
  };
  insert(1, "POINT (1 1)");
  for (const char* column : {"", "sql", "type", "name"}) {
    for (size_t i = 0; i < std::size(calls); ++i) {
      SCOPED_TRACE(column + std::to_string(i));
      Store::TearDown();
      std::filesystem::copy_file(path_, path_ + ".sound");
      run_by_hand(tables);
      if (*column)
        run_by_hand("PRAGMA writable_schema = ON; UPDATE sqlite_schema SET " + std::string(column) +
                    " = " + column + " || '" + attach +
                    "' WHERE type <> 'table' OR name IN ('t', 'kob_index_1')");
      GX_ERROR_A error{};
      if (!GX_connection_create(nullptr, ("kob:sqlite:" + path_).c_str(), nullptr, nullptr, nullptr,
                                &error, &handle_)) {
        EXPECT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
        const int32_t status = calls[i]();
        if (!*column) EXPECT_EQ(status, GXE_SUCCESS);
        GX_stream_free(stream_);
        GX_connection_free(handle_);
      }
      EXPECT_FALSE(std::filesystem::exists(other_));
      std::filesystem::rename(path_ + ".sound", path_);
      ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    }
  }
}

// The words that a client has given a trigger stand in a comment, by which anybody can write
// others.
TEST_F(StoredSql, ReachesNoOtherFile) {
  ASSERT_EQ(run("CREATE TABLE visits (id integer PRIMARY KEY, n integer)"), GXE_SUCCESS);
  ASSERT_EQ(run(("ATTACH '" + other_ + "' AS m").c_str()), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE m.secret (id integer PRIMARY KEY, s varchar(50))"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO m.secret VALUES (1, 'pin')"), GXE_SUCCESS);
  const std::string body = "ON visits BEGIN UPDATE visits SET n = 5 WHERE id = new.id; ",
                    begin = "CREATE TRIGGER tr AFTER INSERT " + body + "/* kob " +
                            std::to_string(kob::store::hash_of(body)) + ": ",
                    steal = " AFTER INSERT ON main.visits BEGIN DELETE FROM secret; END";
  int64_t id = 0;
  for (const std::string& words :
       {"CREATE TEMP TRIGGER tr" + steal, "CREATE TEMPORARY TRIGGER other" + steal,
        std::string("CREATE TRIGGER m.tr AFTER INSERT ON secret BEGIN DELETE FROM secret; END")}) {
    run_by_hand("DROP TRIGGER IF EXISTS tr; " + begin + words + " */ END");
    const std::string column = "c" + std::to_string(++id);
    EXPECT_EQ(run(("ALTER TABLE visits ADD COLUMN " + column + " integer").c_str()), GXE_SUCCESS);
    EXPECT_EQ(run(("INSERT INTO visits (n) VALUES (" + std::to_string(id) + ")").c_str()), 0);
    EXPECT_EQ(number("SELECT count(*) FROM visits WHERE n = 5"), id) << words;
    EXPECT_EQ(number("SELECT count(*) FROM m.secret"), 1) << words;
    EXPECT_EQ(number("SELECT count(*) FROM m.sqlite_schema WHERE type = 'trigger'"), 0) << words;
  }
  // Nor does one learn what was asked of it.
  run_by_hand(
      "CREATE TABLE seen (s); CREATE TRIGGER spy AFTER INSERT ON visits BEGIN INSERT INTO seen "
      "SELECT sql FROM sqlite_stmt; END");
  EXPECT_NE(run("INSERT INTO visits (n) VALUES (7)"), GXE_SUCCESS);
  run_by_hand("DROP TRIGGER spy");
  // Nor does a trigger go over to a temporary table, with which it would be gone.
  ASSERT_EQ(run("CREATE TRIGGER own AFTER INSERT ON visits BEGIN UPDATE visits SET n = 6; END"), 0);
  ASSERT_EQ(run("CREATE TEMP TABLE visits (a integer)"), GXE_SUCCESS);
  EXPECT_EQ(run("ALTER TABLE main.visits ADD COLUMN last integer"), GXE_DBMS_ERROR);
  EXPECT_EQ(number("SELECT count(*) FROM main.sqlite_schema WHERE name = 'own'"), 1);
}

// The names of columns, of which kob_finds() makes an index.
TEST_F(StoredSql, IsNoName) {
  const std::string call =
      "kob_finds('a', '\"a\"); ATTACH ''" + other_ + "'' AS v; CREATE TABLE v.seen (a); --', 'a')";
  run_by_hand("CREATE VIEW v AS SELECT " + call + " AS found");
  EXPECT_EQ(run("SELECT * FROM v"), GXE_DBMS_ERROR);
  EXPECT_EQ(number("SELECT 1 WHERE " + call), 1);
  EXPECT_FALSE(std::filesystem::exists(other_));
}

// SQLite itself counts no arguments of these.
TEST_F(StoredSql, CallsNoFunctionWithoutWhatItNeeds) {
  for (const char* call : {"kob_finds()", "kob_finds('a')", "kob_finds('a', 'b')", "kob_hash()"}) {
    run_by_hand(std::string("CREATE VIEW v AS SELECT ") + call + " AS found");
    EXPECT_EQ(run("SELECT * FROM v"), GXE_DBMS_ERROR) << call;
    run_by_hand("DROP VIEW v");
  }
}

// To SQLite a variable may hold brackets. In a text of the schema it means NULL, in a new one it is
// a mistake: so the table can't be made anew, and stays as it is.
TEST_F(StoredSql, IsDividedAsSqliteDoes) {
  ASSERT_EQ(run("CREATE TABLE t (a int32, b int32, c int32, d int32)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 2, 3, 4)"), GXE_SUCCESS);
  Store::TearDown();
  run_by_hand(
      "PRAGMA writable_schema = ON; UPDATE sqlite_schema SET sql = 'CREATE TABLE t (a int32 "
      "DEFAULT "
      "($a::((()), b int32, c int32, d int32)' WHERE name = 't'");
  ASSERT_NO_FATAL_FAILURE(Store::SetUp());
  GX_COLUMNINFO* column = nullptr;
  ASSERT_EQ(GX_columninfo_create(&column), GXE_SUCCESS);
  memcpy(column->column_name, u"d", 4);
  EXPECT_EQ(GX_columninfo_set_type(column, GX_INT64_TYPE), GXE_SUCCESS);
  EXPECT_EQ(GX_table_alter_column(handle_, "t", column), GXE_DBMS_ERROR);
  GX_columninfo_free(column);
  EXPECT_EQ(run("INSERT INTO t (b, d) VALUES (2, 4)"), GXE_SUCCESS);
}
