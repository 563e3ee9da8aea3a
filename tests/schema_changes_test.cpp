// SQL of the application renames and drops tables: their layers and registrations follow.
#include <gmock/gmock.h>
#include <sqlite3.h>

#include <cstring>
#include <functional>
#include <string>

#include "tests/support/store.h"

namespace {

class SchemaChanges : public kob::test::Store {
 protected:
  int32_t create_layer() { return make_layer(u"t", GX_POINT_TYPE_MASK); }
  int32_t find_layer(const char* table, const char* column) {
    GX_LAYERINFO* layer = nullptr;
    EXPECT_EQ(GX_layerinfo_create(nullptr, &layer), 0);
    const int32_t status = GX_layer_get_info(handle_, table, column, layer);
    GX_layerinfo_free(layer);
    return status;
  }
  int32_t insert_point(const char* table, const char* column) {
    GX_COORDREF* coordref = nullptr;
    GX_SHAPE* point = nullptr;
    EXPECT_EQ(GX_coordref_create(&coordref), 0);
    EXPECT_EQ(GX_shape_create(coordref, &point), 0);
    EXPECT_EQ(GX_shape_generate_from_text("POINT (1 1)", point), 0);
    int32_t status = GX_stream_insert_table(stream_, table, 1, &column);
    if (!status) status = GX_stream_set_shape(stream_, 1, point);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 1);
    GX_shape_free(point);
    GX_coordref_free(coordref);
    return status;
  }
};

TEST_F(SchemaChanges, AreFollowedByLayers) {
  for (const bool in_transaction : {false, true}) {
    if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), 0);
    ASSERT_EQ(create_layer(), 0);
    ASSERT_EQ(insert_point("t", "shape"), 0);
    ASSERT_EQ(run("ALTER TABLE t RENAME TO \"other name\""), 0);
    EXPECT_EQ(find_layer("t", "shape"), GXE_LAYER_NOT_FOUND);
    EXPECT_EQ(find_layer("other name", "shape"), 0);
    ASSERT_EQ(run("/* a */ -- b\n alter table \"other name\" RENAME COLUMN shape TO place"), 0);
    EXPECT_EQ(find_layer("other name", "place"), 0);
    EXPECT_EQ(insert_point("other name", "place"), 0);
    EXPECT_NE(run("ALTER TABLE \"other name\" DROP COLUMN place"), 0);  // GX_layer_delete does
    EXPECT_EQ(insert_point("other name", "place"), 0);
    ASSERT_EQ(run("DROP TABLE \"other name\""), 0);
    EXPECT_EQ(find_layer("other name", "place"), GXE_LAYER_NOT_FOUND);
    // The names are free for new ones.
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), 0);
    ASSERT_EQ(create_layer(), 0);
    ASSERT_EQ(insert_point("t", "shape"), 0);
    ASSERT_EQ(run("DROP TABLE t"), 0);
    if (in_transaction) ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
  }
}

TEST_F(SchemaChanges, OfOtherProgramsLeaveNothingInTheWay) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), 0);
  ASSERT_EQ(create_layer(), 0);
  EXPECT_EQ(create_layer(), GXE_LAYER_EXISTS);
  sqlite3* other = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
  EXPECT_EQ(sqlite3_exec(other, "DROP TABLE t; CREATE TABLE t (id integer)", 0, 0, 0), SQLITE_OK);
  sqlite3_close(other);
  EXPECT_EQ(create_layer(), 0);
  EXPECT_EQ(insert_point("t", "shape"), 0);
}

TEST_F(SchemaChanges, LeaveTheTablesOfTheStore) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), 0);
  ASSERT_EQ(create_layer(), 0);
  for (const char* sql :
       {"DROP TABLE kob_layers", "drop table if exists main.\"KOB_Formats\"",
        "ALTER TABLE kob_formats RENAME TO formats", "ALTER TABLE kob_layers DROP COLUMN eflags"})
    EXPECT_EQ(run(sql), GXE_DBMS_ERROR) << sql;
  EXPECT_EQ(insert_point("t", "shape"), 0);
}

// Tables are dropped that views read, also by other programs. SQLite then refuses every rename.
TEST_F(SchemaChanges, GoPastViewsWithoutTheirTable) {
  for (const char* sql :
       {"CREATE TABLE gone (a int32)", "CREATE TABLE t (a int32, b int32, c int32)",
        "CREATE VIEW \"a view\" AS SELECT a FROM gone", "CREATE VIEW sound AS SELECT a FROM t",
        "CREATE VIEW second AS SELECT a FROM \"a view\"",
        "CREATE TRIGGER late INSTEAD OF INSERT ON \"a view\" BEGIN DELETE FROM gone; END"})
    ASSERT_EQ(run(sql), 0) << sql;
  ASSERT_EQ(create_layer(), 0);
  ASSERT_EQ(GX_table_delete(handle_, "gone"), 0);
  EXPECT_EQ(GX_layer_delete(handle_, "t", "shape"), 0);
  EXPECT_EQ(GX_table_rename(handle_, "sound", "silent"), GXE_NOT_ON_A_VIEW);
  EXPECT_EQ(GX_table_rename(handle_, "t", "u"), 0);
  EXPECT_EQ(GX_table_rename_column(handle_, "u", "b", "d"), 0);
  EXPECT_EQ(GX_table_drop_column(handle_, "u", "c"), 0);
  EXPECT_EQ(run("ALTER TABLE u RENAME COLUMN a TO e"), 0);
  EXPECT_NE(GX_table_drop_column(handle_, "u", "e"), 0);  // which a sound view reads
  EXPECT_EQ(run("SELECT e FROM sound"), 0);
  ASSERT_EQ(run("CREATE TABLE gone (a int32)"), 0);
  EXPECT_EQ(run("SELECT a FROM second"), 0);
  EXPECT_EQ(run("INSERT INTO \"a view\" VALUES (1)"), 0);
  EXPECT_EQ(GX_table_delete(handle_, "second"), 0);
  EXPECT_NE(run("SELECT a FROM second"), 0);
}

// A trigger that nobody could read is on its table again, and says its present name.
TEST_F(SchemaChanges, GoPastTriggersWithoutTheirTable) {
  for (const char* sql :
       {"CREATE TABLE gone (a int32)", "CREATE TABLE t (a int32, t int32)",
        "CREATE TRIGGER late AFTER UPDATE OF t ON t BEGIN INSERT INTO gone SELECT t.t FROM t; END",
        "DROP TABLE gone"})
    ASSERT_EQ(run(sql), 0) << sql;
  EXPECT_EQ(GX_table_rename(handle_, "t", "T"), 0);
  EXPECT_EQ(GX_table_rename(handle_, "T", "the table"), 0);
  ASSERT_EQ(run("CREATE TABLE gone (a int32)"), 0);
  ASSERT_EQ(run("INSERT INTO \"the table\" VALUES (1, 2)"), 0);
  EXPECT_EQ(run("UPDATE \"the table\" SET t = 3"), 0);
  EXPECT_EQ(run("CREATE UNIQUE INDEX one ON gone (a) WHERE a = 3"), 0);
  EXPECT_NE(run("INSERT INTO gone VALUES (3)"), 0);  // the trigger has entered it
}

// A column goes with what is there only for it, or not at all, and the text says what needs it.
TEST_F(SchemaChanges, KeepColumnsThatSomethingNeeds) {
  const struct {
    const char *needs, *text;  // empty: the column goes
  } kCases[] = {
      {"CREATE INDEX i ON t (a) WHERE b = 1", ""},
      {"CREATE UNIQUE INDEX \"i after drop column: x\" ON t (id, a + b)", ""},
      {"CREATE TRIGGER i AFTER UPDATE OF a ON t BEGIN UPDATE t SET a = 1; END", ""},
      {"CREATE TRIGGER reads AFTER INSERT ON t BEGIN INSERT INTO seen VALUES (NEW.b, 1); END",
       "error in trigger reads after drop column: no such column: NEW.b"},
      {"CREATE TRIGGER sets AFTER INSERT ON seen BEGIN UPDATE t SET b = 1; END",
       "error in trigger sets after drop column: no such column: b"},
      {"CREATE TRIGGER adds INSTEAD OF DELETE ON w BEGIN INSERT INTO t (b) VALUES (1); END",
       "error in trigger adds after drop column: table t has no column named b"},
      {"CREATE VIEW v AS SELECT b FROM t", "error in view v after drop column: no such column: b"},
      {"ALTER TABLE t ADD COLUMN c AS (a + b)", "no such column: b in c AS (a + b)"},
      {"CREATE UNIQUE INDEX i ON t (b); CREATE TABLE child (b REFERENCES t (b))",
       "foreign key mismatch - \"child\" referencing \"t\""},
  };
  sqlite3* file = nullptr;  // for statements that come in twos
  ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
  const auto change = [&](const std::string& sql) {
    EXPECT_EQ(sqlite3_exec(file, sql.c_str(), nullptr, nullptr, nullptr), SQLITE_OK) << sql;
  };
  for (const bool in_transaction : {false, true}) {
    for (const auto& [needs, text] : kCases) {
      SCOPED_TRACE(needs);
      change(
          "CREATE TABLE t (id INTEGER PRIMARY KEY, a int32, b int32); CREATE TABLE seen (n, m); "
          "CREATE VIEW w AS SELECT n FROM seen;");
      change(needs);
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      const int32_t status = GX_table_drop_column(handle_, "t", "b");
      EXPECT_EQ(status, *text ? GXE_OBJECT_HAS_DEPENDENTS : 0);
      GX_ERROR_A error{};
      EXPECT_EQ(GX_connection_get_ext_error(handle_, &error), 0);
      if (*text) EXPECT_THAT(std::string(error.err_msg1), testing::HasSubstr(text));
      EXPECT_EQ(run("INSERT INTO t (a) VALUES (1)"), 0);
      EXPECT_EQ(run("INSERT INTO seen VALUES (1, 1)"), 0);
      EXPECT_EQ(run("UPDATE t SET b = 2") == 0, status != 0);
      if (in_transaction) EXPECT_EQ(GX_connection_commit_transaction(handle_), 0);
      change(
          "DROP TABLE IF EXISTS child; DROP VIEW IF EXISTS v; DROP VIEW w; DROP TABLE seen; "
          "DROP TABLE t;");
    }
  }
  sqlite3_close(file);
}

TEST_F(SchemaChanges, RenameWhatTriggersAndViewsSay) {
  for (const char* sql :
       {"CREATE TABLE totals (kind int32 PRIMARY KEY, n int32)",
        "CREATE TABLE t (kind int32, n int32)", "CREATE INDEX some ON t (kind) WHERE n > 1",
        "CREATE VIEW v AS SELECT n FROM totals",
        "CREATE TRIGGER adds AFTER INSERT ON t BEGIN INSERT INTO totals VALUES (NEW.kind, NEW.n) "
        "ON "
        "CONFLICT DO UPDATE SET n = totals.n + Excluded.n WHERE excluded.n > 0; END"})
    ASSERT_EQ(run(sql), 0) << sql;
  const auto sum = [&] {
    int32_t n = 0;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT * FROM v"), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return n;
  };
  EXPECT_EQ(run("INSERT INTO t VALUES (7, 1), (7, 10)"), 0);
  EXPECT_EQ(sum(), 11);
  EXPECT_EQ(GX_table_rename(handle_, "totals", "sums"), 0);
  EXPECT_EQ(run("INSERT INTO t VALUES (7, 100)"), 0);
  EXPECT_EQ(sum(), 111);
  EXPECT_EQ(run("ALTER TABLE sums RENAME TO \"all of it\""), 0);
  EXPECT_EQ(GX_table_rename_column(handle_, "all of it", "n", "sum"), 0);
  EXPECT_EQ(GX_table_rename_column(handle_, "t", "n", "number"), 0);
  EXPECT_EQ(GX_table_rename(handle_, "t", "u"), 0);
  EXPECT_EQ(run("INSERT INTO u (kind, number) VALUES (7, 1000), (8, 1)"), 0);
  EXPECT_EQ(sum(), 1111);
}

TEST_F(SchemaChanges, LayersNeedRowIdsOfTheFile) {
  const struct {
    const char* sql;
    int32_t status;
  } kTables[] = {
      {"CREATE TABLE t (rowid text)", GXE_INVALID_ROW_ID_COLUMN},
      {"CREATE TABLE t (id INTEGER PRIMARY KEY) WITHOUT ROWID", GXE_INVALID_ROW_ID_COLUMN},
      {"CREATE TEMP TABLE t (id integer)", GXE_TABLE_NOT_FOUND},
      {"CREATE TABLE t (RowId integer primary key)", 0},
  };
  for (const auto& table : kTables) {
    ASSERT_EQ(run(table.sql), 0);
    EXPECT_EQ(create_layer(), table.status) << table.sql;
    ASSERT_EQ(run("DROP TABLE t"), 0);
  }
  // Nor can they be hidden later.
  ASSERT_EQ(run("CREATE TABLE t (a integer)"), 0);
  ASSERT_EQ(create_layer(), 0);
  EXPECT_EQ(run("ALTER TABLE t RENAME COLUMN a TO rowid"), GXE_INVALID_ROW_ID_COLUMN);
  EXPECT_EQ(run("ALTER TABLE t ADD COLUMN rowid"), GXE_INVALID_ROW_ID_COLUMN);
  GX_COLUMN_DEF_A column{"ROWID", GX_INT32_TYPE, 0, 0, 1, GX_ROWID_NONE};
  EXPECT_EQ(GX_table_add_column(handle_, "t", &column), GXE_INVALID_ROW_ID_COLUMN);
  EXPECT_EQ(insert_point("t", "shape"), 0);
  EXPECT_EQ(insert_point("t", "shape"), 0);
}

// An edit of the row 7 would hit every row that has this value in the column.
TEST_F(SchemaChanges, RegisteredTablesNeedThemToo) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, rowid integer)"), 0);
  GX_REGINFO* registration = nullptr;
  ASSERT_EQ(GX_reginfo_create(&registration), 0);
  ASSERT_EQ(GX_reginfo_set_table_name(registration, "t"), 0);
  ASSERT_EQ(GX_reginfo_set_rowid_column(registration, "id", GX_ROWID_ENGINE), 0);
  EXPECT_EQ(GX_registration_create(handle_, registration), GXE_INVALID_ROW_ID_COLUMN);
  ASSERT_EQ(run("ALTER TABLE t RENAME COLUMN rowid TO old_id"), 0);
  EXPECT_EQ(GX_registration_create(handle_, registration), 0);
  EXPECT_EQ(run("ALTER TABLE t RENAME COLUMN old_id TO rowid"), GXE_INVALID_ROW_ID_COLUMN);
  GX_reginfo_free(registration);
}

TEST_F(SchemaChanges, ReplacedRowsLeaveTheIndex) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY)"), 0);
  ASSERT_EQ(create_layer(), 0);
  ASSERT_EQ(insert_point("t", "shape"), 0);
  ASSERT_EQ(run("REPLACE INTO t SELECT id, shape FROM t"), 0);
  sqlite3* file = nullptr;
  ASSERT_EQ(sqlite3_open(path_.c_str(), &file), SQLITE_OK);
  const auto count = [&] {
    int rows = 0;
    const auto add = [](void* to, int, char**, char**) { return ++*static_cast<int*>(to), 0; };
    EXPECT_EQ(sqlite3_exec(file, "SELECT id FROM kob_index_1", add, &rows, nullptr), SQLITE_OK);
    return rows;
  };
  EXPECT_EQ(count(), 1);
  ASSERT_EQ(run("REPLACE INTO t (id) VALUES (1)"), 0);
  EXPECT_EQ(count(), 0);
  sqlite3_close(file);
}

// The server asks its own tables no more than it must. Whoever has changed them, and however, the
// next definition tells what is true then.
TEST_F(SchemaChanges, AreKnownToTheNextDefinition) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, shape geometry)"), 0);
  GX_CONNECTION *other = new_connection(), *own = handle_;
  const auto enter = [](GX_CONNECTION* connection) {
    return register_table(connection, "t", "id", GX_ROWID_USER);
  };
  const auto describe = [&] {
    const char* columns[] = {"id", "shape"};
    char table[] = "t";
    char* tables[] = {table};
    const GX_SQL_CONSTRUCT_A construct{1, tables, nullptr};
    GX_COLUMN_DEF_A id{}, shape{};
    EXPECT_EQ(GX_stream_query(stream_, 2, columns, &construct), 0);
    EXPECT_EQ(GX_stream_describe_column(stream_, 1, &id), 0);
    EXPECT_EQ(GX_stream_describe_column(stream_, 2, &shape), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    return std::string(shape.kob_type == GX_SHAPE_TYPE ? "layer" : "blob") +
           (id.row_id_type == GX_ROWID_NONE ? "" : ", registered");
  };
  const struct {
    const char* what;
    std::function<int32_t()> change;
    const char* known;
  } kSteps[] = {
      {"nothing", [] { return 0; }, "blob"},
      {"another connection enters it", [&] { return enter(other); }, "blob, registered"},
      {"... and forgets it", [&] { return GX_registration_delete(other, "t"); }, "blob"},
      {"a transaction begins", [&] { return GX_connection_start_transaction(own); }, "blob"},
      {"a savepoint", [&] { return run("SAVEPOINT a"); }, "blob"},
      {"it is entered", [&] { return enter(own); }, "blob, registered"},
      {"back to the savepoint", [&] { return run("ROLLBACK TO a"); }, "blob"},
      {"it is entered again", [&] { return enter(own); }, "blob, registered"},
      {"it becomes a layer", [&] { return create_layer(); }, "layer, registered"},
      {"all is undone", [&] { return GX_connection_rollback_transaction(own); }, "blob"},
      {"it becomes a layer for good", [&] { return create_layer(); }, "layer"},
      {"another table takes its place",
       [&] {
         const int32_t status = GX_table_delete(other, "t");
         return status ? status : run("CREATE TABLE t (id INTEGER PRIMARY KEY, shape geometry)");
       },
       "blob"},
  };
  for (const auto& [what, change, known] : kSteps) {
    SCOPED_TRACE(what);
    EXPECT_EQ(change(), 0);
    for (int i = 0; i < 2; ++i) EXPECT_EQ(describe(), known);
  }
  GX_connection_free(other);
}

}  // namespace
