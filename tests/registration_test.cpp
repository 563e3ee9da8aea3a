// Registered tables from end to end: their rows have ids that nobody gets twice.
#include <gtest/gtest.h>

#include <cstring>
#include <set>
#include <vector>

#include "tests/support/store.h"

namespace {

// Tables are registered, rows without ids are inserted through streams, and the ids that come back
// are compared with those in the table. `begin_insert`, `insert` and `ids` work on a table `t`
// with the columns `n` and `id`, which a test has to create first. `begin_insert` must come before
// `insert` on the same stream. `ids` runs its query on `stream_`, so the tests close an insert on
// that stream before they call it.
class Registrations : public kob::test::Store {
 protected:
  // Registers a table whose ids are the engine's, or the user's.
  void register_table(const char* table, const char* column, int32_t type, uint64_t first = 1) {
    GX_REGINFO* r = nullptr;
    ASSERT_EQ(GX_reginfo_create(&r), GXE_SUCCESS);
    ASSERT_EQ(GX_reginfo_set_table_name(r, table), GXE_SUCCESS);
    ASSERT_EQ(GX_reginfo_set_rowid_column(r, column, type), GXE_SUCCESS);
    ASSERT_EQ(GX_reginfo_set_minimum_id64(r, first), GXE_SUCCESS);
    ASSERT_EQ(GX_registration_create(handle_, r), GXE_SUCCESS);
    // The same record again, so each use of this helper also checks that a table can't be
    // registered twice.
    EXPECT_EQ(GX_registration_create(handle_, r), GXE_TABLE_ALREADY_REGISTERED);
    GX_reginfo_free(r);
  }
  GX_REGINFO info(const char* table) {
    GX_REGINFO r{};
    // The record is on the stack and not made by `GX_reginfo_create`, so the tag is set by hand.
    // Four bytes are the three letters and the terminating zero.
    memcpy(r.tag, "ReG", 4);
    EXPECT_EQ(GX_registration_get_info(handle_, table, &r), GXE_SUCCESS);
    return r;
  }
  static void begin_insert(GX_STREAM* stream) {
    // Only `n` is named, which leaves the id to be given by the engine.
    const char* columns[] = {"n"};
    ASSERT_EQ(GX_stream_insert_table(stream, "t", 1, columns), GXE_SUCCESS);
  }
  // A row without an id. The engine's comes back.
  static int64_t insert(GX_STREAM* stream) {
    const int32_t n = 5;
    int64_t id = 0;
    EXPECT_EQ(GX_stream_set_integer(stream, 1, &n), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_last_inserted_row_id64(stream, &id), GXE_SUCCESS);
    return id;
  }
  std::vector<int64_t> ids() {
    std::vector<int64_t> found;
    EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT id FROM t ORDER BY id"), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    while (GX_stream_fetch(stream_) == GXE_SUCCESS) {
      int64_t id = 0;
      // Any status but success is nonzero, so the branch is taken when the column can't be read as
      // 64 bits. It is then read as 32 bits, so the helper serves id columns of either width.
      if (GX_stream_get_int64(stream_, 1, &id)) {
        int32_t small = 0;
        EXPECT_EQ(GX_stream_get_integer(stream_, 1, &small), GXE_SUCCESS);
        id = small;
      }
      found.push_back(id);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    return found;
  }
};
using Ids = std::vector<int64_t>;

}  // namespace

TEST_F(Registrations, AreKeptAndListed) {
  ASSERT_EQ(run("CREATE TABLE towns (id INTEGER PRIMARY KEY, name varchar(30))"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE TABLE roads (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  GX_REGINFO r = {};
  memcpy(r.tag, "ReG", 4);
  GX_REGINFO** list = nullptr;
  // Starts at 7 so that the 0 checked below must have been written by the call.
  int32_t count = 7;
  EXPECT_EQ(GX_registration_get_info_list(handle_, &list, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(GX_registration_get_info(handle_, "towns", &r), GXE_TABLE_NOT_REGISTERED);
  register_table("Towns", "ID", GX_REGISTRATION_ROW_ID_COLUMN_TYPE_KOB, 100);
  register_table("roads", nullptr, GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE);

  // Registered as "Towns" with "ID" and asked for as "TOWNS": case does not matter, and the column
  // comes back as the table spells it.
  r = info("TOWNS");
  char name[420];
  int32_t type = 0;
  EXPECT_EQ(GX_reginfo_get_rowid_column(&r, name, &type), GXE_SUCCESS);
  EXPECT_STREQ(name, "id");
  EXPECT_EQ(type, 1);
  EXPECT_EQ(r.minimum_id, 100u);
  EXPECT_GT(r.registration_date, 0u);
  ASSERT_EQ(GX_reginfo_set_description(&r, "Orte mit Straßen"), GXE_SUCCESS);
  ASSERT_EQ(GX_reginfo_set_hidden(&r, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_registration_alter(handle_, &r), GXE_SUCCESS);

  ASSERT_EQ(GX_registration_get_info_list(handle_, &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  // The table registered first is first in the list. By name, roads would come before towns.
  EXPECT_TRUE(GX_reginfo_is_hidden(list[0]));
  EXPECT_EQ(GX_reginfo_get_table_name(list[1], name), GXE_SUCCESS);
  EXPECT_STREQ(name, "roads");
  GX_registration_free_info_list(count, list);
  GX_REGINFO again = r;
  ASSERT_EQ(GX_registration_get_info_by_id(handle_, r.reg_id, &again), GXE_SUCCESS);
  EXPECT_EQ(GX_reginfo_get_description(&again, name), GXE_SUCCESS);
  EXPECT_STREQ(name, "Orte mit Straßen");

  // Nobody shall believe that his edits are apart. What earlier releases have stored is not told.
  const int64_t flags = r.object_flags;
  // The first pair names its type so that the bare braces after it can be deduced. The first flag
  // has two bits, and neither may be told afterwards.
  for (const auto& [flag, status] : {std::pair{0x2000008, GXE_INVALID_MULTIBRANCH_REGISTRATION},
                                     {0x40000, GXE_ARCHIVING_NOT_SETTABLE},
                                     {0x100000, GXE_ARCHIVING_NOT_SETTABLE}}) {
    // Starts from the flags as they were read, so each round tries one flag alone.
    r.object_flags = flags | flag;
    EXPECT_EQ(GX_registration_alter(handle_, &r), status) << flag;
    // Plain SQL puts the flag where the call refused to. Reading the registration must then hide
    // it.
    ASSERT_EQ(run(("UPDATE kob_registry SET object_flags = object_flags | " + std::to_string(flag))
                      .c_str()),
              GXE_SUCCESS);
    EXPECT_FALSE(info("towns").object_flags & flag) << flag;
  }

  EXPECT_EQ(GX_registration_get_difference_list(handle_, 0, 0, &list, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(GX_registration_get_modified_list(handle_, 1, &list, nullptr, &count),
            GXE_NULL_POINTER);
  uint32_t* modified = nullptr;
  // The same call as before with the missing pointer supplied. So the null is noticed before the
  // branch is looked up.
  EXPECT_EQ(GX_registration_get_modified_list(handle_, 1, &list, &modified, &count),
            GXE_BRANCH_NOT_FOUND);
  EXPECT_EQ(GX_registration_make_single_version(handle_, "v", "towns"), GXE_TABLE_NOT_MULTIVERSION);

  EXPECT_EQ(GX_registration_delete(handle_, "towns"), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_delete(handle_, "towns"), GXE_TABLE_NOT_REGISTERED);
  // The table is dropped without ending its registration first, and the registration must go with
  // it.
  ASSERT_EQ(GX_table_delete(handle_, "roads"), GXE_SUCCESS);
  EXPECT_EQ(GX_registration_get_info(handle_, "roads", &r), GXE_TABLE_NOT_REGISTERED);
}

TEST_F(Registrations, TellWhatIsKeptBesideATable) {
  ASSERT_EQ(run("CREATE TABLE parcels (name varchar(9))"), GXE_SUCCESS);
  // The class's own `register_table` hides that of the base, hence the qualified name.
  ASSERT_EQ(Store::register_table(handle_, "parcels", "id", GX_ROWID_ENGINE, true), GXE_SUCCESS);
  ASSERT_EQ(make_layer(u"parcels"), GXE_SUCCESS);
  char** tables = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_registration_get_dependent_tables(handle_, "parcels", &tables, &count), 0);
  // Its changes, and in SQLite the spatial index.
  EXPECT_EQ(count, kob::test::TestStore::is_sqlite() ? 2 : 1);
  for (int32_t i = 0; i < count; ++i)
    EXPECT_EQ(number("SELECT count(*) FROM " + std::string(tables[i])), 0);
  GX_registration_free_dependent_tables(tables, &count);
}

TEST_F(Registrations, GiveIdsWhereTheEngineDoes) {
  // The id is the second column and not the primary key, so the engine has to take over a column
  // that was an ordinary one.
  ASSERT_EQ(run("CREATE TABLE t (n integer, id integer NOT NULL UNIQUE)"), GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO t VALUES (1, 70)"), GXE_SUCCESS);
  register_table("t", "id", GX_REGISTRATION_ROW_ID_COLUMN_TYPE_KOB, 50);
  GX_COLUMN_DEF* columns = nullptr;
  int16_t count = 0;
  ASSERT_EQ(GX_table_describeW(handle_, u"t", &count, &columns), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(columns[0].row_id_type, GX_ROWID_NONE);
  EXPECT_EQ(columns[1].row_id_type, GX_ROWID_ENGINE);
  GX_table_free_descriptionsW(columns);

  begin_insert(stream_);
  // The row with 70 is already above the least id of 50, so counting goes on from 70 and not from
  // 50.
  EXPECT_EQ(insert(stream_), 71);
  EXPECT_EQ(insert(stream_), 72);
  // SQL between them does not get an id that is reserved.
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  GX_STREAM* other = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &other), GXE_SUCCESS);
  begin_insert(other);
  EXPECT_EQ(insert(other), 73);
  ASSERT_EQ(run("INSERT INTO t (n) VALUES (1)"), GXE_SUCCESS);
  // The stream goes on with 74 although SQL has inserted a row since 73. That row must have got an
  // id above those the stream holds.
  EXPECT_EQ(insert(other), 74);
  ASSERT_EQ(GX_stream_free(other), GXE_SUCCESS);
  const Ids all = ids();
  ASSERT_EQ(all.size(), 6u);
  // In order these are 70, 71, 72, 73 and 74, and then the row inserted by SQL.
  EXPECT_GT(all[5], 74);

  // The id of the registration is that of the row.
  const WChar* names[] = {u"n"};
  int32_t n = 0;
  ASSERT_EQ(GX_stream_fetch_row64W(stream_, u"t", 70, 1, names), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &n), GXE_SUCCESS);
  // Only the row inserted at the start with the id 70 is sure to be the one meant: `insert` writes
  // 5 into `n`, that row has 1.
  EXPECT_EQ(n, 1);
}

TEST_F(Registrations, HaveIdsOf64BitsAlsoInViews) {
  KOB_ONLY_SQLITE("elsewhere clients refuse a least id of more than 32 bits");
  // 2^40 is 1099511627776, which would be cut off anywhere that an id passes through 32 bits.
  constexpr int64_t kFirst = int64_t{1} << 40;
  ASSERT_EQ(run("CREATE TABLE t (n integer)"), GXE_SUCCESS);
  register_table("t", "id", 4, kFirst);  // the engine adds its column
  begin_insert(stream_);
  EXPECT_EQ(insert(stream_), kFirst);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The braces make a list with one element. Parentheses would ask for a vector of that many
  // elements.
  EXPECT_EQ(ids(), Ids{kFirst});
  ASSERT_EQ(run("CREATE VIEW v AS SELECT id AS key, 2 * n AS twice FROM t"), GXE_SUCCESS);
  register_table("v", "key", 5);
  const WChar* columns[] = {u"twice"};
  int32_t twice = 0;
  ASSERT_EQ(GX_stream_fetch_row64W(stream_, u"v", kFirst, 1, columns), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_get_integer(stream_, 1, &twice), GXE_SUCCESS);
  // `insert` wrote 5 into `n` and the view doubles it.
  EXPECT_EQ(twice, 10);
}

// Two streams on two connections insert into one table, and `given` collects the ids of the rows
// that stay. A repeated id shows at once, as inserting it into the set fails.
TEST_F(Registrations, NeverGiveAnIdTwice) {
  ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, n integer)"), GXE_SUCCESS);
  register_table("t", "id", 4);
  GX_STREAM* others = nullptr;
  GX_CONNECTION* second = new_connection();
  ASSERT_EQ(GX_stream_create(second, &others), GXE_SUCCESS);
  begin_insert(stream_);
  begin_insert(others);
  std::set<int64_t> given;
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(given.insert(insert(stream_)).second);
  // Ids of a transaction that is undone are free again, and the stream must not go on with them.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  // These ids are not put into `given`, since their rows are undone and others may get them.
  for (int i = 0; i < 450; ++i) insert(stream_);
  ASSERT_EQ(GX_connection_rollback_transaction(handle_), GXE_SUCCESS);
  // Taking turns makes an id show up twice if one stream went on with numbers that the other has
  // been given since the rollback.
  for (int i = 0; i < 10; ++i) {
    EXPECT_TRUE(given.insert(insert(others)).second);
    EXPECT_TRUE(given.insert(insert(stream_)).second);
  }
  // Those that a transaction did not need come back.
  ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
  const int64_t last = insert(stream_);
  ASSERT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
  given.insert(last);
  // The next id follows directly, so the transaction's commit has left no gap.
  EXPECT_EQ(insert(stream_), last + 1);
  given.insert(last + 1);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // The set is sorted and so is the query, so this compares the ids handed out with the rows, one
  // by one.
  EXPECT_EQ(ids(), Ids(given.begin(), given.end()));
  // The stream belongs to the second connection and is freed before it.
  GX_stream_free(others);
  GX_connection_free(second);
}

TEST_F(Registrations, KeepTheColumnWithTheIds) {
  ASSERT_EQ(run("CREATE TABLE t (code varchar(9))"), GXE_SUCCESS);
  ASSERT_EQ(Store::register_table(handle_, "t", "id"), GXE_SUCCESS);
  // Renaming the column to the name that it has changes nothing and is allowed, whereas dropping
  // it would take the ids from the registration.
  EXPECT_EQ(GX_table_rename_column(handle_, "t", "id", "id"), GXE_SUCCESS);
  EXPECT_EQ(GX_table_drop_column(handle_, "t", "id"), GXE_OBJECT_HAS_DEPENDENTS);
}

// SQLite gives ids in no other column than its key. What has been that tells the rows apart as
// before.
TEST_F(Registrations, LeaveTheKeyThatATableHas) {
  // Each case has the columns of `t`, those of a table that may refer to it, and the expected
  // status. `REFERENCES t (code)` names its column and survives a change of the key. A bare
  // `REFERENCES t` means the primary key, whatever that is, so it would point to `id` afterwards.
  // The last two can't be changed either: `n integer PRIMARY KEY` already is the rowid, and a
  // table WITHOUT ROWID has none.
  const struct {
    const char *table, *others;
    int32_t status;
  } kCases[] = {
      {"(code varchar(9) PRIMARY KEY, n integer)", "code varchar(9) REFERENCES t (code)", 0},
      {"(code varchar(9), n integer, CONSTRAINT k PRIMARY KEY (code, n))", "a integer", 0},
      {"(code text PRIMARY KEY DESC ON CONFLICT ABORT, n int) STRICT", "a integer", 0},
      {"(code varchar(9) PRIMARY KEY, n integer)", "code varchar(9) REFERENCES t",
       GXE_INVALID_ROW_ID_COLUMN},
      {"(code varchar(9), n integer PRIMARY KEY)", "a integer", GXE_INVALID_ROW_ID_COLUMN},
      {"(code text PRIMARY KEY, n int) WITHOUT ROWID", "a integer", GXE_INVALID_ROW_ID_COLUMN},
  };
  KOB_ONLY_SQLITE("PostgreSQL gives ids in any column");
  for (const auto& [table, others, status] : kCases) {
    SCOPED_TRACE(table);
    ASSERT_EQ(run((std::string("CREATE TABLE t ") + table).c_str()), GXE_SUCCESS);
    ASSERT_EQ(run((std::string("CREATE TABLE others (") + others + ")").c_str()), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO t (code, n) VALUES ('b', 1), ('a', 2)"), GXE_SUCCESS);
    EXPECT_EQ(Store::register_table(handle_, "t", "id"), status);
    if (!status) EXPECT_EQ(ids(), (Ids{1, 2}));
    // The row repeats both the code and the number of an existing one, so each of the keys above
    // must refuse it, whether or not the table was registered.
    EXPECT_EQ(run("INSERT INTO t (code, n) VALUES ('a', 2)"), GXE_DBMS_ERROR);
    EXPECT_EQ(run("INSERT INTO t (code, n) VALUES ('c', 3)"), GXE_SUCCESS);
    // Goes first because it may refer to `t`.
    ASSERT_EQ(run("DROP TABLE others"), GXE_SUCCESS);
    ASSERT_EQ(run("DROP TABLE t"), GXE_SUCCESS);
  }
}

TEST_F(Registrations, LeaveAllElseOfATableAsItWas) {
  KOB_ONLY_SQLITE("only there the table is made anew");
  // The comma in a column's name, the bracket in a default and the one in a comment would mislead
  // code that splits the statement at such signs. The rest are things that hang on the table and
  // must still work afterwards.
  for (const char* sql :
       {"CREATE TABLE t (\"a,b\" varchar(9) DEFAULT ')', n integer /* ( */, id integer, "
        "CHECK (n < 100))",
        "CREATE INDEX by_n ON t (n)", "CREATE TABLE log (n integer)",
        "CREATE TRIGGER watch AFTER INSERT ON t BEGIN INSERT INTO log VALUES (NEW.n); END",
        "CREATE UNIQUE INDEX ids ON t (id)",
        "CREATE TABLE parts (t integer REFERENCES t (id) ON DELETE CASCADE)",
        "INSERT INTO t (n, id) VALUES (7, 30), (8, 20)", "INSERT INTO parts VALUES (20)",
        "CREATE VIEW v AS SELECT n FROM t"})
    ASSERT_EQ(run(sql), GXE_SUCCESS) << sql;
  register_table("t", "id", GX_REGISTRATION_ROW_ID_COLUMN_TYPE_USER);
  EXPECT_EQ(ids(), (Ids{20, 30}));
  // 100 breaks `CHECK (n < 100)`, so the check has survived. The next row, with 9, passes.
  EXPECT_EQ(run("INSERT INTO t (n, id) VALUES (100, 31)"), GXE_DBMS_ERROR);
  EXPECT_EQ(run("INSERT INTO t (n, id) VALUES (9, 31)"), GXE_SUCCESS);
  // `v` is a view and has no index of its own, so the hint can't be met.
  ASSERT_EQ(GX_stream_prepare_sql(stream_,
                                  "SELECT (SELECT COUNT(*) FROM parts) + 10 * (SELECT COUNT(*) "
                                  "FROM log) + 100 * (SELECT COUNT(*) FROM v INDEXED BY by_n)"),
            GXE_INDEX_NOT_FOUND);
  ASSERT_EQ(GX_stream_prepare_sql(stream_,
                                  "SELECT (SELECT COUNT(*) FROM parts) + 10 * (SELECT COUNT(*) "
                                  "FROM log) + 100 * (SELECT COUNT(*) FROM v)"),
            GXE_SUCCESS);
  int32_t sum = 0;
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_integer(stream_, 1, &sum), GXE_SUCCESS);
  // 1 part, 3 log entries and 3 rows in the view give 1 + 30 + 300. The log has two entries from
  // the first rows and one from the row with 9. More would mean that registering had set off the
  // trigger, fewer that the trigger was lost.
  EXPECT_EQ(sum, 331);
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  EXPECT_EQ(run("DELETE FROM t WHERE id = 20"), GXE_SUCCESS);
  EXPECT_EQ(run("DROP INDEX by_n"), GXE_SUCCESS);
}
