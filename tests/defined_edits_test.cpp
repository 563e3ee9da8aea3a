// Streams at a state and in a branch that were defined before somebody changed the columns of their
// table. What an editor does with one column has nothing to do with the others.
#include <atomic>
#include <functional>
#include <thread>

#include "kob/table.h"
#include "tests/support/branches.h"

namespace {

class DefinedEdits : public kob::test::Branches {
 protected:
  void SetUp() override {
    Branches::SetUp();
    ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN k int32"), 0);
    for (int32_t i = 1; i <= 5; ++i) insert(0, {i, 10.0 * i});
    ASSERT_EQ(run("UPDATE parcels SET k = 7"), 0);
  }
  // By an administrator, with a connection of his own.
  void rename(const char* from, const char* to) {
    as_other([&] { EXPECT_EQ(GX_table_rename_column(handle_, "parcels", from, to), 0); });
  }
  int32_t add_column(const char* name) {
    GX_COLUMN_DEF_A column{};
    strcpy(column.column_name, name);
    column.kob_type = GX_INT32_TYPE;
    column.nulls_allowed = 1;
    return GX_table_add_column(handle_, "parcels", &column);
  }
  int32_t set(const char* column, int32_t value, const char* where) {
    int32_t status = GX_stream_update_table(stream_, "parcels", 1, &column, where);
    if (!status) status = GX_stream_set_integer(stream_, 1, &value);
    if (!status) status = GX_stream_execute(stream_);
    GX_stream_close(stream_, 0);
    return status;
  }
  int32_t define_query(const char* column, const char* where) {
    const char* table = "parcels";
    const GX_SQL_CONSTRUCT_A construct{1, const_cast<char**>(&table), const_cast<char*>(where)};
    return GX_stream_query(stream_, 1, &column, &construct);
  }
  // -1 for NULL.
  int32_t value_of(const char* column, const char* where) {
    int32_t value = -1;
    EXPECT_EQ(define_query(column, where), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0) << where;
    GX_stream_get_integer(stream_, 1, &value);
    GX_stream_close(stream_, 0);
    return value;
  }
};

TEST_F(DefinedEdits, GoOnWhenAnotherColumnIsRenamed) {
  static const char *kNumber[] = {"n"}, *kWithId[] = {"id", "n"};
  int64_t two = 2;
  const struct {
    const char* what;
    std::function<int32_t(GX_STREAM*)> define;
    int16_t place;  // of the number; 0 for a deletion
    const char* row;
  } edits[] = {
      {"one row", [](auto* s) { return GX_stream_set_row64(s, "parcels", 1, 1, kNumber); }, 1,
       "id = 1"},
      {"a row by its id",
       [&](auto* s) { return GX_stream_update_row64(s, "parcels", &two, 1, kNumber); }, 1,
       "id = 2"},
      {"a clause",
       [](auto* s) { return GX_stream_update_table(s, "parcels", 1, kNumber, "id = 3"); }, 1,
       "id = 3"},
      {"a row with its own id",
       [](auto* s) { return GX_stream_insert_table(s, "parcels", 2, kWithId); }, 2, "id = 100"},
      {"a deletion", [](auto* s) { return GX_stream_delete_table(s, "parcels", "id = 4"); }, 0,
       "id = 4"},
  };
  give_versions();
  const char *from = "k", *to = "renamed";
  for (const bool in_transaction : {false, true}) {
    const int64_t state = edit(0);
    for (const auto& [what, define, place, row] : edits) {
      SCOPED_TRACE(what);
      GX_STREAM* stream = nullptr;
      ASSERT_EQ(GX_stream_create(handle_, &stream), 0);
      ASSERT_EQ(GX_stream_set_state64(stream, state, -1, 0), 0);
      ASSERT_EQ(define(stream), 0);
      rename(from, to);
      std::swap(from, to);
      if (in_transaction) ASSERT_EQ(GX_connection_start_transaction(handle_), 0);
      const int32_t id = 100, value = 60;
      if (place == 2) GX_stream_set_integer(stream, 1, &id);
      if (place) GX_stream_set_integer(stream, place, &value);
      EXPECT_EQ(GX_stream_execute(stream), 0);
      if (in_transaction) ASSERT_EQ(GX_connection_commit_transaction(handle_), 0);
      GX_stream_free(stream);
      ASSERT_EQ(see(state), 0);
      EXPECT_EQ(value_of("count(*)", row), place != 0);
      if (place) EXPECT_EQ(value_of("n", row), 60);
      if (place == 1) EXPECT_EQ(value_of(from, row), 7);
    }
  }
}

// Of all rows of a block none is stored when one is refused.
TEST_F(DefinedEdits, GoOnInBlocks) {
  give_versions();
  const int64_t state = edit(0);
  const char* column = "n";
  int64_t id = 1;
  ASSERT_EQ(see(state), 0);
  ASSERT_EQ(GX_stream_update_row64(stream_, "parcels", &id, 1, &column), 0);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), 0);
  rename("k", "renamed");
  for (; id <= 5; ++id) {
    const auto value = static_cast<int32_t>(id) * 11;
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &value), 0);
    EXPECT_EQ(GX_stream_execute(stream_), 0);
  }
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  ASSERT_EQ(see(state), 0);
  EXPECT_EQ(value_of("sum(n)", "renamed = 7"), 165);
}

// The edit takes the whole row along, also what somebody has just written into a column that the
// stream has never heard of.
TEST_F(DefinedEdits, KeepWhatOthersWriteIntoANewColumn) {
  give_branches();
  const int32_t plan = make_branch(u"plan").branch_id;
  for (const bool buffered : {false, true}) {
    const char *number = "n", *late = buffered ? "later" : "late";
    ASSERT_EQ(work_in(plan), 0);
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(handle_, &stream), 0);
    int64_t id = 1;
    ASSERT_EQ(GX_stream_update_row64(stream, "parcels", &id, 1, &number), 0);
    ASSERT_EQ(GX_stream_set_write_mode(stream, buffered), 0);
    as_other([&] {
      EXPECT_EQ(add_column(late), 0);
      EXPECT_EQ(work_in(plan), 0);
      GX_stream_free(stream_);
      EXPECT_EQ(GX_stream_create(handle_, &stream_), 0);
      EXPECT_EQ(set(late, 9, "id = 1"), 0);
      EXPECT_EQ(work_in(0, false), 0);
    });
    const int32_t value = 55 + buffered;
    EXPECT_EQ(GX_stream_set_integer(stream, 1, &value), 0);
    EXPECT_EQ(GX_stream_execute(stream), 0);
    EXPECT_EQ(GX_stream_close(stream, 1), 0);
    GX_stream_free(stream);
    GX_stream_free(stream_);
    ASSERT_EQ(GX_stream_create(handle_, &stream_), 0);
    EXPECT_EQ(value_of("n", "id = 1"), value);
    EXPECT_EQ(value_of(late, "id = 1"), 9);
  }
}

// Between any two steps of an edit, from its definition to the last look at its row.
TEST_F(DefinedEdits, GoOnWhileAnotherColumnIsRenamedAgainAndAgain) {
  if (!kob::test::TestStore::is_sqlite())
    GTEST_SKIP() << "the editor and who renames may wait for each other's locks there";
  give_versions();
  const int64_t state = edit(0);
  std::atomic<bool> is_over = false;
  std::thread administrator([&, handle = new_connection()] {
    sqlite3* file = nullptr;  // of a program that knows nothing of versions
    sqlite3_open(path_.c_str(), &file);
    sqlite3_busy_timeout(file, 60'000);
    while (!is_over) {
      EXPECT_EQ(GX_table_rename_column(handle, "parcels", "k", "renamed"), 0);
      // SQLite looks for new names only before it reads.
      EXPECT_EQ(
          sqlite3_exec(file, "SELECT 1 FROM sqlite_schema; ALTER TABLE parcels RENAME renamed TO k",
                       nullptr, nullptr, nullptr),
          SQLITE_OK)
          << sqlite3_errmsg(file);
    }
    sqlite3_close(file);
    GX_connection_free(handle);
  });
  for (int32_t i = 1; i <= 60; ++i) {
    ASSERT_EQ(see(state), 0);
    EXPECT_EQ(set("n", i, "id = 1"), 0) << last_error();
    EXPECT_EQ(remove(state, insert(state, {i, 1})), 0) << last_error();
  }
  is_over = true;
  administrator.join();
  ASSERT_EQ(see(state), 0);
  EXPECT_EQ(value_of("n", "k = 7 AND id = 1"), 60);
  EXPECT_EQ(value_of("count(*)", "id > 0"), 5);
}

// ... which would get the values that are meant for the first one, and choose other rows.
TEST_F(DefinedEdits, EndWhenAnotherColumnHasGotTheName) {
  ASSERT_EQ(run("ALTER TABLE parcels ADD COLUMN j int32"), 0);
  ASSERT_EQ(run("UPDATE parcels SET j = 8"), 0);
  const char* column = "k";
  const int32_t value = 60;
  for (const bool at_state : {false, true}) {
    SCOPED_TRACE(at_state ? "at a state" : "in the table");
    if (at_state) give_versions();
    const int64_t state = at_state ? edit(0) : 0;
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(handle_, &stream), 0);
    if (at_state) ASSERT_EQ(GX_stream_set_state64(stream, state, -1, 0), 0);
    int64_t id = 1;
    ASSERT_EQ(GX_stream_update_row64(stream, "parcels", &id, 1, &column), 0);
    GX_stream_set_integer(stream, 1, &value);
    ASSERT_EQ(GX_stream_execute(stream), 0);
    GX_STREAM* deletion = nullptr;
    ASSERT_EQ(GX_stream_create(handle_, &deletion), 0);
    if (at_state) ASSERT_EQ(GX_stream_set_state64(deletion, state, -1, 0), 0);
    ASSERT_EQ(GX_stream_delete_table(deletion, "parcels", "k = 8"), 0);  // none
    const char* const former = at_state ? "j" : "old";  // they exchange their names, or don't
    rename("k", "x");
    rename("j", "k");
    rename("x", former);
    id = 2;
    GX_stream_set_integer(stream, 1, &value);
    EXPECT_EQ(GX_stream_execute(stream), GXE_SCHEMA_CHANGED);
    EXPECT_EQ(GX_stream_execute(deletion), GXE_SCHEMA_CHANGED);
    GX_stream_free(stream);
    GX_stream_free(deletion);
    if (at_state) ASSERT_EQ(see(state), 0);
    EXPECT_EQ(value_of("k", "id = 2"), 8);
    EXPECT_EQ(value_of(former, "id = 2"), 7);
    if (at_state) continue;
    rename("k", "j");
    rename(former, "k");
  }
}

TEST_F(DefinedEdits, TellWhenTheirOwnColumnHasGone) {
  give_versions();
  const int64_t state = edit(0);
  const char* column = "k";
  const int32_t value = 5;
  ASSERT_EQ(see(state), 0);
  ASSERT_EQ(GX_stream_set_row64(stream_, "parcels", 1, 1, &column), 0);
  rename("k", "renamed");
  for (int i = 0; i < 2; ++i) {
    GX_stream_set_integer(stream_, 1, &value);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_COLUMN_NOT_FOUND);
    GX_ERROR_A why{};
    GX_stream_get_ext_error(stream_, &why);
    EXPECT_NE(std::string(why.err_msg1).find("k"), std::string::npos) << why.err_msg1;
  }
  rename("renamed", "k");
  GX_stream_set_integer(stream_, 1, &value);
  EXPECT_EQ(GX_stream_execute(stream_), 0);
  // What is read has to be defined anew.
  ASSERT_EQ(see(state), 0);
  ASSERT_EQ(define_query("n", "id = 1"), 0);
  rename("k", "renamed");
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SCHEMA_CHANGED);
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT * FROM parcels"), 0);
  EXPECT_EQ(GX_stream_execute(stream_), 0);
  by_another_program("ALTER TABLE parcels ADD COLUMN late int");
  EXPECT_EQ(GX_stream_execute(stream_), GXE_SCHEMA_CHANGED);
}

// For programs that know nothing of versions.
TEST_F(DefinedEdits, TheViewOfTheVersionDefaultFollows) {
  give_versions();
  ASSERT_EQ(GX_table_create_mv_view(handle_, "parcels", "now"), 0);
  // SQLite renames no column that a view above this one names.
  const bool has_view_above = !kob::test::TestStore::is_sqlite();
  if (has_view_above) ASSERT_EQ(run("CREATE VIEW above AS SELECT id, k AS kind FROM now"), 0);
  EXPECT_EQ(add_column("late"), 0);
  EXPECT_EQ(add_column("later"), 0);
  rename("k", "renamed");
  EXPECT_EQ(run("SELECT late, later, renamed FROM now"), 0);
  EXPECT_EQ(number("SELECT max(renamed) FROM now"), 7);
  if (has_view_above) EXPECT_EQ(number("SELECT max(kind) FROM above"), 7);
  EXPECT_EQ(GX_table_create_mv_view(handle_, "parcels", "again"), GXE_VIEW_EXISTS);
}

}  // namespace
