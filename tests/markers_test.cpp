// Values for the markers of a clause, in every function that takes one. The same rows are found by
// all, in every store.
#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <variant>
#include <vector>

#include "tests/support/places.h"

namespace {

using Value = std::variant<std::nullptr_t, int16_t, int32_t, int64_t, double, const char*>;

// Four points lie at x = id, so ids 1 to 4 have x from 1 to 4. The tests here run their clauses on
// these rows through the stream `stream_`, the connection `handle_` or the description `query_`,
// and write a result as its ids in a row: "23" means rows 2 and 3.
class Markers : public kob::test::Places {
 protected:
  void SetUp() override {
    // An ASSERT that fails in the base leaves only the base's function, so this stops here as well
    // instead of going on without a store.
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    for (int32_t id = 1; id < 5; ++id) insert(id, ("POINT (" + std::to_string(id) + " 0)").c_str());
    // The new columns have no default and row 4 gets no value below, so its n and x stay NULL.
    // That is why "n <> ?" with 9.5 expects "123" and not "1234".
    for (const char* column : {"n integer", "x double precision", "changed integer"})
      ASSERT_EQ(run(("ALTER TABLE places ADD COLUMN " + std::string(column)).c_str()), 0);
    // The names '9' and '10' sort the other way round than the numbers 9 and 10, so a clause that
    // compares as text where it should compare numbers finds other rows.
    ASSERT_EQ(run("UPDATE places SET n = 9, x = 0.5, name = '9' WHERE id = 1"), 0);
    ASSERT_EQ(run("UPDATE places SET n = 10, x = 1.5, name = '10' WHERE id = 2"), 0);
    ASSERT_EQ(run("UPDATE places SET n = 100, x = 2.5, name = 'a' WHERE id = 3"), 0);
    ASSERT_EQ(GX_queryinfo_create(&query_), 0);
    const char *columns[] = {"id"}, *tables[] = {"places"};
    ASSERT_EQ(GX_queryinfo_set_columns(query_, 1, columns), 0);
    ASSERT_EQ(GX_queryinfo_set_tables(query_, 1, tables, nullptr), 0);
  }
  void TearDown() override {
    GX_queryinfo_free(query_);
    Places::TearDown();
  }

  // Hands each value over as `bind` takes it: position, type, length, address, indicator.
  template <class Bind>
  void bind_each(std::vector<Value>& values, Bind&& bind) {
    // Indexed by the alternative that a Value holds, so the order must be that of the variant. The
    // first entry is for nullptr, which is bound as an integer whose indicator says NULL.
    constexpr int32_t kTypes[] = {GX_INT32_TYPE, GX_INT16_TYPE,   GX_INT32_TYPE,
                                  GX_INT64_TYPE, GX_FLOAT64_TYPE, GX_STRING_TYPE};
    // Static, because their addresses are handed over and may be read when a statement runs, long
    // after this function has returned. For the same reason the vector of values must outlive the
    // statement and must not grow after binding.
    static uint16_t there = GX_VALUE_PRESENT, null = GX_VALUE_NULL;
    for (size_t i = 0; i < values.size(); ++i) {
      // For a text the address is that of its characters, for the rest that of the value inside
      // the variant. `value` is a reference here, so the type to compare with is `const char*&`;
      // with plain `const char*` the branch would not be taken and a text would be bound as the
      // address of a pointer.
      void* data = std::visit(
          [](auto& value) -> void* {
            if constexpr (std::is_same_v<decltype(value), const char*&>)
              return const_cast<char*>(value);
            else
              return &value;
          },
          values[i]);
      const size_t kind = values[i].index();
      EXPECT_EQ(bind(static_cast<int16_t>(i + 1), kTypes[kind], 20, data, kind ? &there : &null),
                0);
    }
  }
  void bind(std::vector<Value>& values) {
    bind_each(values, [&](auto... value) { return GX_stream_set_dynamic_bind(stream_, value...); });
  }
  void describe(const std::string& where, std::vector<Value>& values) {
    // A new description for each clause, so that no value bound for an earlier one is left in it.
    GX_queryinfo_free(query_);
    EXPECT_EQ(GX_queryinfo_create(&query_), 0);
    const char* tables[] = {"places"};
    EXPECT_EQ(GX_queryinfo_set_tables(query_, 1, tables, nullptr), 0);
    EXPECT_EQ(GX_queryinfo_set_where_clause(query_, where.c_str()), 0);
    bind_each(values,
              [&](auto... value) { return GX_queryinfo_set_dynamic_bind(query_, value...); });
  }

  // The ids of a result, or its status.
  std::string ids(int32_t status) {
    // Takes the status of what prepared the statement. If that failed, nothing is executed or
    // fetched, the stream is closed, and the status itself becomes the result.
    if (!status) status = GX_stream_execute(stream_);
    std::string found;
    int32_t id = 0;
    while (!status && (status = GX_stream_fetch(stream_)) == 0) {
      EXPECT_EQ(GX_stream_get_integer(stream_, 1, &id), 0);
      found += std::to_string(id);
    }
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    // A loop that ran to its end leaves GXE_STREAM_FINISHED. Another status is returned as text,
    // so a comparison with the expected ids fails and shows the code.
    return status == GXE_STREAM_FINISHED ? found : std::to_string(status);
  }
  std::string ids_where(const char* clause) {
    const std::string sql = std::string("SELECT id FROM places WHERE ") + clause + " ORDER BY id";
    return ids(GX_stream_prepare_sql(stream_, sql.c_str()));
  }
  // What a deletion would take.
  std::string ids_without(const std::function<int32_t()>& remove) {
    // The deletion is looked at from inside its transaction and then rolled back, so the next case
    // finds all four rows again.
    EXPECT_EQ(GX_connection_start_transaction(handle_), 0);
    const int32_t status = remove();
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    const std::string left = ids_where("true");
    EXPECT_EQ(GX_connection_rollback_transaction(handle_), 0);
    std::string gone;
    // Compares digit by digit, which works as long as ids have one digit.
    for (const char id : std::string("1234"))
      if (left.find(id) == left.npos) gone += id;
    // A clause that matches nothing, such as "n = ?" with 9.5, makes the deletion return
    // GXE_NO_ROWS_DELETED. Here that is an empty result and no error.
    return status && status != GXE_NO_ROWS_DELETED ? std::to_string(status) : gone;
  }

  GX_QUERYINFO* query_ = nullptr;
};

// `ids` holds one digit for each row, in ascending order: its length is the number of rows and its
// last digit the largest id. Many cases compare the integer column n with a fraction, which must
// not be rounded to fit: if 9.5 became 10, "n > ?" would lose row 2, and if it became 9, "n >= ?"
// would gain row 1. Markers count by position, so a value that a clause needs twice is listed
// twice.
struct Case {
  const char* where;
  std::vector<Value> values;
  const char* ids;
} const kCases[] = {
    {"n > ?", {9.5}, "23"},
    {"n >= ?", {10.0}, "23"},
    {"n >= ?", {int64_t{10}}, "23"},
    {"n = ?", {int64_t{1} << 32}, ""},
    {"n < ?", {1e30}, "123"},
    {"n IN (?, ?)", {9.0, int16_t{100}}, "13"},
    {"n BETWEEN ? AND ?", {9.5, 99.5}, "2"},
    {"n NOT BETWEEN ? AND ?", {9.5, 10.5}, "13"},
    {"n > ?", {10.5}, "3"},
    {"n >= ?", {9.5}, "23"},
    {"n < ?", {9.5}, "1"},
    {"n <= ?", {9.5}, "1"},
    {"n <= ?", {-9.5}, ""},
    {"? < n", {9.5}, "23"},
    {"? >= n", {9.5}, "1"},
    {"n = ?", {9.5}, ""},
    {"n <> ?", {9.5}, "123"},
    {"n NOT IN (?, ?)", {9.5, 10.0}, "13"},
    {"n > ?", {-1e30}, "123"},
    {"n / ? > 2", {4.0}, "123"},  // and not what whole numbers give
    {"n < ? * 2", {5.25}, "12"},
    {"x > ?", {int32_t{1}}, "23"},
    {"? < ?", {int32_t{9}, int32_t{10}}, "1234"},  // as texts they are the other way round
    {"? < ?", {9.5, 10.5}, "1234"},
    {"? < ?", {int32_t{9}, 10.5}, "1234"},
    {"? BETWEEN ? AND ?", {int32_t{10}, int32_t{9}, int32_t{11}}, "1234"},
    {"(? IS NULL OR n = ?)", {nullptr, nullptr}, "1234"},
    {"(? IS NULL OR n = ?)", {int32_t{9}, int32_t{9}}, "1"},
    {"(? IS NULL OR name = ?)", {"a", "a"}, "3"},
    {"coalesce(?, 0) = 0", {int32_t{1}}, ""},
    {"name = ?", {"10"}, "2"},
    {"name = ?", {int32_t{9}}, "1"},
    {"length(name) = ?", {1.0}, "13"},
    {"substr(name, ?) = ?", {int64_t{2}, "0"}, "2"},
    {"? + 0.5 > n", {9.0}, "1"},
    {"n > ? ORDER BY id LIMIT 1", {int32_t{9}}, "2"},
};

// Sends each clause through a prepared SELECT, a query, two kinds of deletion and an update. The
// values are bound anew before each of them.
TEST_F(Markers, FindTheSameRowsEverywhere) {
  for (const Case& c : kCases) {
    const testing::ScopedTrace trace(__FILE__, __LINE__, c.where);
    std::vector<Value> values = c.values;
    // A clause that brings its own ORDER BY, like the last case, must not get a second one.
    const std::string where = c.where, all = "SELECT id FROM places WHERE " + where,
                      ordered = all.find("ORDER") == all.npos ? all + " ORDER BY id" : all;
    bind(values);
    EXPECT_EQ(ids(GX_stream_prepare_sql(stream_, ordered.c_str())), c.ids);

    char table[] = "places", *tables[] = {table};
    const char* columns[] = {"id"};
    const GX_SQL_CONSTRUCT_A from{1, tables, const_cast<char*>(where.c_str())};
    bind(values);
    // The query asks for no order, so only the number of rows is compared: one digit for each.
    EXPECT_EQ(ids(GX_stream_query(stream_, 1, columns, &from)).size(), strlen(c.ids));

    EXPECT_EQ(ids_without([&] {
                bind(values);
                return GX_stream_delete_from_table(stream_, "places", c.where);
              }),
              c.ids);
    EXPECT_EQ(ids_without([&] {
                bind(values);
                const int32_t status = GX_stream_delete_table(stream_, "places", c.where);
                return status ? status : GX_stream_execute(stream_);
              }),
              c.ids);

    const char* changed[] = {"changed"};
    const int32_t one = 1;
    // The case before has left ones in this column, which would be counted as hits of this one.
    ASSERT_EQ(run("UPDATE places SET changed = 0"), 0);
    bind(values);
    ASSERT_EQ(GX_stream_update_table(stream_, "places", 1, changed, c.where), 0);
    // Two numberings meet here: this 1 is the first column to be set, `changed`, while the 1 in
    // `bind` is the first marker of the clause.
    EXPECT_EQ(GX_stream_set_integer(stream_, 1, &one), 0);
    // With no ids expected, `*c.ids` is the terminating zero, and the update has to say that it
    // found no rows.
    EXPECT_EQ(GX_stream_execute(stream_), *c.ids ? GXE_SUCCESS : GXE_NO_ROWS_UPDATED);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
    EXPECT_EQ(ids_where("changed = 1"), c.ids);
  }
}

// The values belong to the description here and not to the stream, and each function that takes
// the description has to use them.
TEST_F(Markers, AreBoundToADescriptionThatIsCountedAndMeasured) {
  for (const Case& c : kCases) {
    const testing::ScopedTrace trace(__FILE__, __LINE__, c.where);
    std::vector<Value> values = c.values;
    describe(c.where, values);
    const auto count = static_cast<int64_t>(strlen(c.ids));
    GX_STATS* stats = nullptr;
    constexpr int32_t kWanted = GX_STATS_COUNT | GX_STATS_MAX | GX_STATS_FREQUENCIES;
    ASSERT_EQ(GX_stream_calculate_table_statistics64(stream_, "id", kWanted, query_, 0, &stats), 0);
    EXPECT_EQ(stats->count, count);
    // Ids are unique, so there are as many distinct values as rows.
    EXPECT_EQ(stats->distinct_values->num_values, count);
    GX_table_free_stats64(stats);
    GX_LAYER_STATS layer{};
    ASSERT_EQ(GX_stream_calculate_layer_statistics64(stream_, query_, &layer), 0);
    EXPECT_EQ(layer.TotalFeatures, count);
    GX_ENVELOPE extent{};
    ASSERT_EQ(GX_stream_calculate_layer_extent(stream_, query_, &extent, nullptr, nullptr), 0);
    // The point of a row lies at x = id, so the largest x is the last digit: "13" gives 3. Without
    // rows there is no digit to compare with.
    if (count) EXPECT_EQ(extent.maxx, c.ids[count - 1] - '0');
  }
}

// Whatever kind of number is bound.
TEST_F(Markers, LeaveColumnsTheirIndex) {
  if (kob::test::TestStore::is_sqlite()) GTEST_SKIP() << "there all numbers are of one kind";
  // The table is empty, and PostgreSQL would rather read it from end to end than use the index.
  // With that discouraged, the plan shows whether the index can serve the clause.
  for (const char* sql : {"CREATE TABLE numbers (n integer)", "CREATE INDEX by_n ON numbers (n)",
                          "SET enable_seqscan = off"})
    ASSERT_EQ(run(sql), 0);
  for (const char* clause : {"n > ?", "? >= n", "n = ?", "n IN (?, 7)", "n BETWEEN ? AND 12"}) {
    std::vector<Value> values = {9.5};
    bind(values);
    const std::string sql = "EXPLAIN SELECT n FROM numbers WHERE " + std::string(clause);
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0) << clause;
    EXPECT_EQ(GX_stream_execute(stream_), 0) << clause;
    std::string plan;
    for (char line[1000] = ""; !GX_stream_fetch(stream_); (plan += line) += '\n')
      EXPECT_EQ(GX_stream_get_string(stream_, 1, line), 0);
    // The name of the index would not be enough, as a plan can also walk through a whole index and
    // filter. "Index Cond" says that the clause itself narrows the search, which it could not if n
    // were converted for each row.
    EXPECT_NE(plan.find("Index Cond"), plan.npos) << clause << ": " << plan;
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
}

// Without a value the database would take NULL, with which a clause finds nothing, or everything.
TEST_F(Markers, AreRefusedWithoutAValue) {
  GX_ENVELOPE extent{};
  WChar table[] = u"places", *tables[] = {table};
  GX_METADATAINFO** entries = nullptr;
  int32_t count = 0;
  // One clause for each kind of harm: with NULL, "coalesce(?, 0) = 0" is true for every row and a
  // deletion would empty the table, while "id >= ?" is true for none.
  for (const char16_t* where : {u"coalesce(?, 0) = 0", u"id >= ?"}) {
    const GX_SQL_CONSTRUCT from{1, tables, const_cast<WChar*>(where)};
    EXPECT_EQ(GX_stream_delete_from_tableW(stream_, u"places", where), GXE_COLUMN_NOT_BOUND);
    EXPECT_NE(GX_layer_calculate_extentW(handle_, u"places", u"shape", 0, &extent, nullptr, nullptr,
                                         &from),
              0);
    EXPECT_NE(GX_table_metadata_delete_whereW(handle_, u"places", where), 0);
    EXPECT_NE(GX_metadata_get_info_listW(handle_, where, &entries, &count), 0);
    std::vector<Value> none;
    describe("coalesce(?, 0) = 0", none);
    EXPECT_EQ(GX_stream_calculate_layer_extent(stream_, query_, &extent, nullptr, nullptr),
              GXE_COLUMN_NOT_BOUND);
  }
  // One value for two markers: the first is bound, the second is not, and that must be refused as
  // well.
  std::vector<Value> one = {int32_t{1}};
  bind(one);
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "places", "id = ? OR id > ?"),
            GXE_COLUMN_NOT_BOUND);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  // None of the refused deletions has taken a row.
  EXPECT_EQ(ids_where("true"), "1234");
}

// A value can be another one for each deletion.
TEST_F(Markers, OfDeletionsAreReadWhenTheyRun) {
  int32_t id = 1;
  uint16_t there = GX_VALUE_PRESENT;
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 0, &id, &there), 0);
  // The address is bound once and `id` changes under it, so the first round deletes row 1 and the
  // second row 2. The loop leaves 3 in `id` for the deletion below, which binds the marker once
  // more.
  for (; id < 3; ++id) EXPECT_EQ(GX_stream_delete_from_table(stream_, "places", "id = ?"), 0);
  ASSERT_EQ(GX_stream_set_dynamic_bind(stream_, 1, GX_INT32_TYPE, 0, &id, &there), 0);
  EXPECT_EQ(GX_stream_delete_from_table(stream_, "places", "id = ?"), 0);
  EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  EXPECT_EQ(ids_where("true"), "4");
}

// What a marker gives has the type that is bound, whatever the value is.
TEST_F(Markers, GiveColumnsTheirTypes) {
  // n is a 32-bit integer. The value 1 would fit into it, but bound with 64 bits it makes the sum
  // a 64-bit one, and 2.0 makes the product a float although it is a whole number.
  const struct {
    const char* column;
    Value value;
    int32_t type;
  } cases[] = {{"n + ?", int64_t{1}, GX_INT64_TYPE},
               {"n * ?", 2.0, GX_FLOAT64_TYPE},
               {"?", int32_t{7}, GX_INT32_TYPE}};
  for (const auto& c : cases) {
    std::vector<Value> values = {c.value};
    bind(values);
    const std::string sql = std::string("SELECT ") + c.column + " FROM places WHERE id = 1";
    GX_COLUMN_DEF_A column{};
    ASSERT_EQ(GX_stream_prepare_sql(stream_, sql.c_str()), 0) << sql;
    // The type is asked for before the statement runs, so it has to follow from what was bound
    // before it was prepared.
    ASSERT_EQ(GX_stream_describe_column(stream_, 1, &column), 0);
    EXPECT_EQ(column.kob_type, c.type) << sql;
    EXPECT_EQ(GX_stream_execute(stream_), 0);
    EXPECT_EQ(GX_stream_fetch(stream_), 0);
    EXPECT_EQ(GX_stream_close(stream_, 1), 0);
  }
}

}  // namespace
