// What columns hold.
#include <gmock/gmock.h>

#include <memory>
#include <string>
#include <vector>

#include "tests/support/store.h"

namespace {

using testing::ElementsAre;
using testing::Pair;

// A unique_ptr doesn't call its deleter on null, so a calculation that failed and gave no record
// needs no special case.
struct Free {
  void operator()(GX_STATS* stats) const { GX_table_free_stats(stats); }
};
using Stats = std::unique_ptr<GX_STATS, Free>;

// One call with this mask has to fill the count, the extremes, the average, the deviation and the
// distinct values, as the tests read them all from it.
constexpr int32_t kAll = 63;

// SetUp makes an empty table t, each test fills it, of() calculates and leaves its result code in
// `status`, and values() turns the distinct values into pairs that a matcher can compare.
class ColumnStatistics : public kob::test::Store {
 protected:
  static bool is_sqlite() { return kob::test::TestStore::is_sqlite(); }
  void SetUp() override {
    Store::SetUp();
    // The national text is read back as 16-bit letters from SQLite and as 8-bit ones elsewhere, so
    // the type here and the casts in OfNumbersAndTexts belong together.
    const std::string national = is_sqlite() ? "nvarchar(20)" : "varchar(20)";
    ASSERT_EQ(run(("CREATE TABLE t (id int64, small int16, number float64, name varchar(20), "
                   "national " +
                   national + ", day realdate, uid uuid, object blob)")
                      .c_str()),
              GXE_SUCCESS);
  }
  // In `status` what came of it.
  Stats of(const char* column, int32_t mask = kAll, int32_t most = 0, const char* where = nullptr) {
    // The construct takes pointers to writable text, so both texts are copied into locals that
    // outlive the call. Without a condition it gets a null pointer, not an empty text.
    std::string table = "t", condition = where ? where : "";
    char* tables[] = {table.data()};
    const GX_SQL_CONSTRUCT_A construct{1, tables, where ? condition.data() : nullptr};
    GX_STATS* stats = nullptr;
    // Every call overwrites `status`, so a test has to look at it before it calls of() again.
    status = GX_table_calculate_stats(handle_, column, mask, &construct, most, &stats);
    return Stats(stats);
  }
  // Keeps the order in which the library gives the values. `get` has to read the member that fits
  // the type of the column. A missing record or list gives an empty vector.
  template <class Value>
  std::vector<std::pair<Value, int32_t>> values(const Stats& stats,
                                                Value (*get)(const GX_STATS_DISTINCT_VALUE&)) {
    std::vector<std::pair<Value, int32_t>> values;
    if (!stats || !stats->distinct_values) return values;
    const GX_STATS_DISTINCT& distinct = *stats->distinct_values;
    for (int32_t i = 0; i < distinct.num_values; ++i)
      values.emplace_back(get(distinct.values[i]), distinct.values[i].frequency);
    return values;
  }
  static std::string text(const GX_STATS_DISTINCT_VALUE& value) {
    return static_cast<const char*>(value.value.text);
  }

  int32_t status = 0;
};

TEST_F(ColumnStatistics, OfNumbersAndTexts) {
  ASSERT_EQ(
      run("INSERT INTO t (small, number, name, national) VALUES (2, 1e9 + 2, 'Zürich', 'a'), "
          "(4, 1e9 + 4, 'Bern', 'é'), (4, 1e9 + 4, 'Zürich', 'é'), (4, 1e9 + 4, '', 'é'), "
          "(5, 1e9 + 5, NULL, NULL), (5, 1e9 + 5, 'Zürich', NULL), (7, 1e9 + 7, 'Bern', NULL), "
          "(9, 1e9 + 9, 'Biel', NULL), (NULL, NULL, NULL, NULL)"),
      GXE_SUCCESS);
  // The second column holds the same numbers moved by 1e9. Their squares are near 1e18, more than
  // a double holds exactly, so a deviation taken from plain sums of squares would be lost in
  // rounding.
  for (const auto& [column, base] : {std::pair{"small", 0.0}, {"t.number", 1e9}}) {
    const Stats stats = of(column);
    ASSERT_EQ(status, GXE_SUCCESS) << column;
    EXPECT_EQ(stats->count, 8);
    EXPECT_EQ(stats->min, base + 2);
    EXPECT_EQ(stats->max, base + 9);
    EXPECT_EQ(stats->average, base + 5);
    // The values 2, 4, 4, 4, 5, 5, 7, 9 have the average 40 / 8 = 5 and squared distances of 32 in
    // all. The sample deviation is the root of 32 / 7; dividing by 8 would give 2.
    EXPECT_NEAR(stats->std_dev, 2.1380899352994, 1e-7);  // datamash sstdev
  }
  const Stats numbers = of("small");
  // The column is an int16, but its values are told as int32.
  EXPECT_EQ(numbers->distinct_values->type, GX_INT32_TYPE);
  // The most frequent come first, and equal frequencies are ordered by value: 2, 7 and 9 occur
  // once each. The lambda can't tell the template its result type, so it is named.
  EXPECT_THAT(values<int32_t>(numbers, [](auto& value) { return value.value.int32; }),
              ElementsAre(Pair(4, 3), Pair(5, 2), Pair(2, 1), Pair(7, 1), Pair(9, 1)));

  // A text has no average, so the full mask is refused and no record comes back.
  EXPECT_FALSE(of("name"));
  EXPECT_EQ(status, GXE_INVALID_COLUMN_TYPE);
  const Stats names = of("name", GX_STATS_COUNT | GX_STATS_FREQUENCIES);
  ASSERT_EQ(status, GXE_SUCCESS);
  // Two of the nine rows have no name. The empty text is a value and counts.
  EXPECT_EQ(names->count, 7);
  EXPECT_THAT(values(names, text),
              ElementsAre(Pair("Zürich", 3), Pair("Bern", 2), Pair("", 1), Pair("Biel", 1)));
  // The limit keeps the two most frequent values.
  EXPECT_THAT(values(of("name", GX_STATS_FREQUENCIES, 2), text),
              ElementsAre(Pair("Zürich", 3), Pair("Bern", 2)));
  EXPECT_EQ(status, GXE_SUCCESS);
  // Nothing sets id, so the ORDER BY after the condition has only NULLs to sort by. It must be
  // accepted all the same.
  EXPECT_THAT(values(of("name", GX_STATS_FREQUENCIES, 0, "small > 5 ORDER BY id"), text),
              ElementsAre(Pair("Bern", 1), Pair("Biel", 1)));
  const Stats national = of("national", GX_STATS_FREQUENCIES);
  ASSERT_EQ(status, GXE_SUCCESS);
  // 'é' occurs three times and 'a' once, so it comes first. The pointer has no type and must be
  // cast to the letters that the column holds.
  const void* letters = national->distinct_values->values[0].value.text;
  if (is_sqlite())
    EXPECT_EQ(std::u16string(static_cast<const WChar*>(letters)), u"é");
  else
    EXPECT_STREQ(static_cast<const char*>(letters), "é");

  ASSERT_EQ(run("INSERT INTO t (small, name) VALUES (99, '日本')"), GXE_SUCCESS);
  EXPECT_THAT(values(of("name", GX_STATS_FREQUENCIES, 0, "small = 99"), text),
              ElementsAre(Pair("日本", 1)));
}

TEST_F(ColumnStatistics, OfDatesUuidsAndObjects) {
  // SQLite has dates as numbers, too.
  const std::string uid = "{A0EEBC99-9C0B-4EF8-BB6D-6BB9BD380A11}",
                    object = is_sqlite() ? "x'01'" : "'\\x01'",
                    day = is_sqlite() ? "julianday('1900-01-01')" : "'1900-01-01'";
  // In SQLite the first row stores a number and the second a text, and both must be read as dates
  // of one column.
  ASSERT_EQ(run(("INSERT INTO t (day, uid, object) VALUES (" + day + ", '" + uid + "', " + object +
                 "), ('1900-01-03 00:00:00', '" + uid + "', " + object + ")")
                    .c_str()),
            GXE_SUCCESS);
  const Stats days = of("day");
  ASSERT_EQ(status, GXE_SUCCESS);
  // Dates are counted in days from 1899-12-30, so the rows are 2 and 4 and their average is 3.
  EXPECT_EQ(days->min, 2);
  EXPECT_EQ(days->average, 3);
  EXPECT_EQ(days->distinct_values->values[1].value.date.tm_mday, 3);
  EXPECT_THAT(values(of("uid", GX_STATS_FREQUENCIES), text), ElementsAre(Pair(uid, 2)));
  const Stats objects = of("object", GX_STATS_FREQUENCIES);
  ASSERT_EQ(status, GXE_SUCCESS);
  EXPECT_EQ(objects->distinct_values->values[0].frequency, 2);
}

TEST_F(ColumnStatistics, OfNothing) {
  // A table without rows and one with nothing but NULLs must give the same: zeros and an empty
  // list, not an error.
  for (const char* rows : {"", "INSERT INTO t (small) VALUES (NULL), (NULL)"}) {
    if (*rows) ASSERT_EQ(run(rows), GXE_SUCCESS);
    for (const char* column : {"small", "number", "name", "uid"}) {
      const bool has_numbers = column == std::string("small") || column == std::string("number");
      const Stats stats = of(column, has_numbers ? kAll : GX_STATS_COUNT | GX_STATS_FREQUENCIES);
      ASSERT_EQ(status, GXE_SUCCESS) << column;
      EXPECT_EQ(stats->count, 0);
      EXPECT_EQ(stats->std_dev, 0);
      EXPECT_EQ(stats->distinct_values->num_values, 0);
    }
  }
  // An empty column name counts rows, so the two with NULL are included here.
  EXPECT_EQ(of("", GX_STATS_COUNT)->count, 2);  // rows
  EXPECT_FALSE(of("missing"));
  EXPECT_EQ(status, GXE_COLUMN_NOT_FOUND);
  EXPECT_EQ(run("DROP TABLE t"), GXE_SUCCESS);
}

TEST_F(ColumnStatistics, OfWhatAStreamSees) {
  ASSERT_EQ(run("INSERT INTO t (small) VALUES (1), (2), (3)"), GXE_SUCCESS);
  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  const char* tables[] = {"t"};
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, tables, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_where_clause(query, "small < 3"), GXE_SUCCESS);
  GX_STATS* stats = nullptr;
  ASSERT_EQ(GX_stream_calculate_table_statistics64(stream_, "small", kAll, query, 1, &stats),
            GXE_SUCCESS);
  // The condition leaves 1 and 2. The limit of 1 shortens only the list of values, not the count.
  EXPECT_EQ(stats->count, 2);
  EXPECT_EQ(stats->distinct_values->num_values, 1);
  GX_table_free_stats64(stats);
  ASSERT_EQ(GX_stream_calculate_table_statistics64(stream_, "", GX_STATS_COUNT, query, 0, &stats),
            GXE_SUCCESS);
  EXPECT_EQ(stats->count, 2);
  GX_table_free_stats64(stats);
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT 1"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_calculate_table_statistics(stream_, "small", kAll, query, 1, &stats),
            GXE_STREAM_IN_PROGRESS);
  // The variable still held the address freed above, so the refused call must have set it to null.
  EXPECT_EQ(stats, nullptr);
  GX_queryinfo_free(query);
}

TEST_F(ColumnStatistics, LetTheDatabaseLookAnew) {
  constexpr int32_t kEverything = 246;
  ASSERT_EQ(run("INSERT INTO t (small) VALUES (1), (2)"), GXE_SUCCESS);
  ASSERT_EQ(run("CREATE INDEX by_small ON t (small)"), GXE_SUCCESS);
  const auto update = [&](const char* table, const char* index, int32_t keyword) {
    return GX_table_update_dbms_stats(handle_, table, index, nullptr, keyword);
  };
  // Without an index the keyword 0 is refused, but with the name of one the call gets as far as
  // looking for it.
  EXPECT_EQ(update("t", nullptr, 0), GXE_INVALID_PARAMETER);
  EXPECT_EQ(update("missing", nullptr, kEverything), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(update("t", "missing", 0), GXE_INDEX_NOT_FOUND);
  // SQLite makes this table with its first ANALYZE, so the refused calls before have run none.
  if (is_sqlite()) EXPECT_EQ(run("SELECT * FROM sqlite_stat1"), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(update("t", "by_small", kEverything), GXE_SUCCESS);
  EXPECT_EQ(update("t", nullptr, kEverything), GXE_SUCCESS);
  if (is_sqlite())
    EXPECT_EQ(run("SELECT * FROM sqlite_stat1"), GXE_SUCCESS);
  else
    EXPECT_EQ(number("SELECT count(*) FROM pg_stats WHERE tablename = 't' AND attname = 'small'"),
              1);
}

}  // namespace
