// Mistakes that applications make every day: each gets its status, and neither the connection nor
// the transaction that is open is lost with it.
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "tests/support/places.h"

namespace {

// Makes common mistakes on purpose and checks the status, the error text and that work can go on.
// SetUp opens a transaction and inserts row 4 in it; TearDown closes the stream, commits and looks
// for that row, so a test that loses the transaction fails even if its own checks pass. In
// between, bind() and query() drive the shared stream, error() reads its record and count() looks
// at the table through another stream. The tests of buffered writing add up the rows that error
// texts call lost and compare the sum with what was stored.
constexpr uint16_t kPresent = GX_VALUE_PRESENT;

class EverydayMistakes : public kob::test::Places {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Places::SetUp());
    ASSERT_EQ(run("CREATE TABLE t (id INTEGER PRIMARY KEY, n integer, s varchar(9), c clob)"), 0);
    ASSERT_EQ(run("INSERT INTO t (id, n) VALUES (1, 1), (2, 2), (3, 3)"), GXE_SUCCESS);
    ASSERT_EQ(GX_connection_start_transaction(handle_), GXE_SUCCESS);
    ASSERT_EQ(run("INSERT INTO t (id, n) VALUES (4, 4)"), GXE_SUCCESS);
  }
  void TearDown() override {
    // The reset comes first, because a test may leave the stream in the middle of a query or an
    // insert.
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_connection_commit_transaction(handle_), GXE_SUCCESS);
    EXPECT_EQ(count("id = 4"), 1);
    Places::TearDown();
  }

  // The addresses of the value and of present_ are handed on, so both should live until the stream
  // has been executed.
  int32_t bind(int16_t position, int32_t type, int32_t size, void* value) {
    return GX_stream_set_dynamic_bindW(stream_, position, type, size, value, &present_);
  }
  int32_t query(const WChar* where) {
    const WChar* columns[] = {u"id"};
    // The construct takes pointers to characters that are not const, hence these copies. They last
    // until the call returns.
    std::u16string table = u"t", clause = where;
    WChar* tables[] = {table.data()};
    const GX_SQL_CONSTRUCT construct{1, tables, clause.data()};
    return GX_stream_queryW(stream_, 1, columns, &construct);
  }
  // Uses a stream of its own, so that the statement and the error record of stream_ stay as they
  // are. It is on the same connection and therefore sees rows that are not committed yet.
  int32_t count(const std::string& where) {
    GX_STREAM* stream = nullptr;
    int32_t number = -1;
    const std::string sql = "SELECT id FROM t WHERE " + where;
    EXPECT_EQ(GX_stream_create(handle_, &stream), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_prepare_sql(stream, sql.c_str()), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    // The number is raised before the fetch, which is why it starts at -1: two rows give 0, 1, 2,
    // and the third fetch ends the loop. Any status but success ends it.
    do ++number;
    while (GX_stream_fetch(stream) == GXE_SUCCESS);
    EXPECT_EQ(GX_stream_free(stream), GXE_SUCCESS);
    return number;
  }
  std::string error() {
    GX_ERROR error{};
    EXPECT_EQ(GX_stream_get_ext_errorW(stream_, &error), GXE_SUCCESS);
    const std::u16string text = error.err_msg1;
    // Cuts each UTF-16 unit down to one char, which is right for ASCII texts only.
    return {text.begin(), text.end()};
  }

  uint16_t present_ = kPresent;
  int32_t one_ = 1;
  // A few steps of a double above 2: not a whole number, though careless rounding would make it
  // the id 2.
  double two_ = 2.0000000000000013;
};

TEST_F(EverydayMistakes, WithMarkersOfQueries) {
  EXPECT_EQ(query(u"id > ?"), GXE_COLUMN_NOT_BOUND);
  EXPECT_EQ(error(), "1 marker, none bound; bind before the query is defined");
  EXPECT_EQ(bind(1, 0, 4, &one_), GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(bind(1, 77, 4, &one_), GXE_INVALID_COLUMN_TYPE);
  // Position 2 alone is not enough for two markers; the gap at position 1 is noticed as well as a
  // missing end.
  ASSERT_EQ(bind(2, GX_INT32_TYPE, 4, &one_), GXE_SUCCESS);
  EXPECT_EQ(query(u"id > ? AND n > ?"), GXE_COLUMN_NOT_BOUND);
  ASSERT_EQ(bind(1, GX_INT32_TYPE, 4, &one_), GXE_SUCCESS);
  EXPECT_EQ(query(u"id > ? AND n > ? AND n > ?"), GXE_COLUMN_NOT_BOUND);
  ASSERT_EQ(query(u"id > ? AND n > ?"), GXE_SUCCESS);
  // Now the server waits for two whole numbers.
  char16_t text[] = u"one";
  // Once the query is defined, the types of its markers are fixed and so is their number: text is
  // refused for the first, and there is no third.
  EXPECT_EQ(bind(1, GX_STRING_TYPE, 9, text), GXE_TYPE_MISMATCH);
  EXPECT_EQ(bind(3, GX_INT32_TYPE, 4, &one_), GXE_INVALID_PARAMETER);
  int32_t three = 3;
  // Another value of the same type is still welcome. With id > 3 and n > 1 the one row left is 4,
  // from the open transaction.
  ASSERT_EQ(bind(1, GX_INT32_TYPE, 4, &three), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  int32_t id = 0;
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_get_integer(stream_, 1, &id), GXE_SUCCESS);
  EXPECT_EQ(id, 4);
}

TEST_F(EverydayMistakes, WithMarkersOfDeletions) {
  // Unlike a query, a deletion is accepted before its marker is bound; the execute is what asks
  // for it.
  ASSERT_EQ(GX_stream_delete_table(stream_, "t", "id = ?"), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_COLUMN_NOT_BOUND);
  ASSERT_EQ(bind(1, GX_FLOAT64_TYPE, 8, &two_), GXE_SUCCESS);
  // The later binding replaces the earlier one, so row 1 is deleted. With the double no id would
  // match, and the count below would be 3 instead of 2.
  ASSERT_EQ(bind(1, GX_INT32_TYPE, 4, &one_), GXE_SUCCESS);  // nobody was told yet
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  EXPECT_EQ(bind(1, GX_FLOAT64_TYPE, 8, &two_), GXE_TYPE_MISMATCH);
  EXPECT_EQ(count("id < 4"), 2);
}

TEST_F(EverydayMistakes, WithStatements) {
  // Marker numbers of zero, far too large and beyond 32 bits, then a bracket left open. Some
  // servers refuse everything after an error in a transaction until it is rolled back; the commit
  // in TearDown shows that this is not passed on to the caller.
  for (const char* sql : {"SELECT ?0", "SELECT ?70000000", "SELECT ?99999999999",
                          "SELECT 1 WHERE 1 = to_regclass('t'"}) {
    EXPECT_EQ(GX_stream_prepare_sql(stream_, sql), GXE_DBMS_ERROR) << sql;
  }
}

// Whatever counts the rows of a query gets no values for its markers.
TEST_F(EverydayMistakes, WithMarkersOfStatistics) {
  insert(1, "POINT (1 1)");
  const char *columns[] = {"shape"}, *tables[] = {"places"};
  GX_QUERYINFO* query = nullptr;
  ASSERT_EQ(GX_queryinfo_create(&query), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_columns(query, 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_tables(query, 1, tables, nullptr), GXE_SUCCESS);
  ASSERT_EQ(GX_queryinfo_set_where_clause(query, "id > ?"), GXE_SUCCESS);
  GX_LAYER_STATS stats{};
  EXPECT_EQ(GX_stream_calculate_layer_statistics64(stream_, query, &stats), GXE_COLUMN_NOT_BOUND);
  GX_queryinfo_free(query);
}

TEST_F(EverydayMistakes, WithHalfACharacter) {
  // Ends in the first half of a surrogate pair, which has no form in UTF-8.
  const char16_t half[] = u"caf\xD83D";
  // The length is in bytes: four units of two bytes make 8.
  const GX_CLOB_INFO clob{8, reinterpret_cast<char*>(const_cast<char16_t*>(half))};
  // A buffered row gets the same answer as an unbuffered one, at its own execute and not at a
  // later flush.
  for (const int32_t buffered : {0, 1}) {
    const char* columns[] = {"s", "c"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, buffered), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_stringW(stream_, 1, half), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_clobW(stream_, 2, nullptr), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_CODEPAGE_CONVERSION);
    // Now the string holds a whole pair, so the clob is the one thing left that can fail.
    ASSERT_EQ(GX_stream_set_stringW(stream_, 1, u"\xD83D\xDE00"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_clobW(stream_, 2, &clob), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_CODEPAGE_CONVERSION);
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
  // The inserts name no id. SQLite would give such rows one above the largest, so a row stored by
  // mistake would show up here.
  EXPECT_EQ(count("id > 4"), 0);
}

// The mode of writing stays over a close without reset, on both sides: more than a block fills.
TEST_F(EverydayMistakes, WithTheModeOfWriting) {
  // More than the 32,768 rows that WithOneBlockOfMany takes for a block, so some rows are written
  // on the way and the rest wait for the close.
  constexpr int32_t kRows = 60'000;
  const char* columns[] = {"n"};
  const int32_t n = 7;
  for (int round = 0; round < 2; ++round) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
    // Set in the first round only; the second relies on what the close without reset has kept.
    if (round == 0) ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (int32_t i = 0; i < kRows; ++i) {
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, &n), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    // No flush comes before this, so the close itself must write what is still buffered.
    ASSERT_EQ(GX_stream_close(stream_, 0), GXE_SUCCESS);
  }
  EXPECT_EQ(count("n = 7"), 2 * kRows);
}

TEST_F(EverydayMistakes, WithOneRowOfABlock) {
  ASSERT_EQ(run("CREATE TABLE strict (n integer NOT NULL, sum numeric(8, 2))"), GXE_SUCCESS);
  const char* columns[] = {"n", "sum"};
  for (const bool is_sum : {false, true}) {
    ASSERT_EQ(GX_stream_insert_table(stream_, "strict", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    for (int32_t i = 1; i <= 10; ++i) {
      // numeric(8, 2) leaves six digits before the point, at most 999999.99, so 1234567.5 does not
      // fit. The other round puts a null into the NOT NULL column instead.
      const double sum = i == 7 && is_sum ? 1234567.5 : 0.5;
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, i == 7 && !is_sum ? nullptr : &i), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_double(stream_, 2, &sum), GXE_SUCCESS);
      // Succeeds for row 7 too, as the row is merely buffered. The flush reports it, and the nine
      // good rows are lost along with it.
      ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    }
    EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_DBMS_ERROR);
    EXPECT_TRUE(error().starts_with("rows 1 to 10 were not stored; row 7: ")) << error();
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  }
}

// It is told while a later row is handed over, which is not stored then; all others are.
TEST_F(EverydayMistakes, WithOneBlockOfMany) {
  ASSERT_EQ(run("CREATE TABLE strict (n integer NOT NULL, b blob)"), GXE_SUCCESS);
  for (const int32_t size : {0, 3000}) {
    SCOPED_TRACE(size);
    std::string bytes(static_cast<size_t>(size), 'b');
    const GX_BLOB_INFO object{size, bytes.data()};
    const char* columns[] = {"n", "b"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "strict", 2, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    // Rows to a block, as this test expects them: 88 with values of 3000 bytes, 32,768 when the
    // blob is null.
    const int32_t rows = size ? 1000 : 200'000, block = size ? 88 : 32'768;
    // With blobs these are rows 7, 500 and 588, without them 7, 100,000 and 132,768. The last two
    // are one block apart, so that a failure comes straight after another.
    const int32_t wrong[] = {7, rows / 2, rows / 2 + block};  // two that follow each other
    int32_t told = 0, missing = 0;
    for (int32_t i = 1; i <= rows; ++i) {
      const bool is_wrong = std::ranges::find(wrong, i) != std::end(wrong);
      ASSERT_EQ(GX_stream_set_integer(stream_, 1, is_wrong ? nullptr : &i), GXE_SUCCESS);
      ASSERT_EQ(GX_stream_set_blob(stream_, 2, size ? &object : nullptr), GXE_SUCCESS);
      if (!GX_stream_execute(stream_)) continue;
      int32_t first = 0, last = 0, row = 0;
      // All three numbers must be read, since the sums below depend on them.
      ASSERT_EQ(std::sscanf(error().c_str(), "rows %d to %d were not stored; row %d: ", &first,
                            &last, &row),
                3);
      // Failures are expected in the order of the rows, one wrong row to a report.
      EXPECT_EQ(row, wrong[told++]);
      // Both ends count: rows 1 to 88 are 88 rows.
      missing += last - first + 1;
    }
    // All three are heard inside the loop. Even the last wrong row has more than a block of rows
    // behind it, so its block is full before the rows run out.
    EXPECT_EQ(told, 3);
    EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // count() reads the table t alone, so the number of rows in strict is put there as the n of
    // row 100.
    ASSERT_EQ(run("INSERT INTO t (id, n) SELECT 100, count(*) FROM strict"), GXE_SUCCESS);
    // A report costs its block and also the row whose execute returned it, hence told is
    // subtracted as well. Three lost blocks of 88 rows would leave 1000 - 264 - 3 = 733.
    EXPECT_EQ(count("id = 100 AND n = " + std::to_string(rows - missing - told)), 1);
    // The next round needs the id 100 and an empty table again.
    ASSERT_EQ(run("DELETE FROM t WHERE id = 100"), GXE_SUCCESS);
    ASSERT_EQ(run("DELETE FROM strict"), GXE_SUCCESS);
  }
}

// Of a load it is told later, of several blocks at once, and whatever else happens in between.
TEST_F(EverydayMistakes, WithBlocksOfALoad) {
  ASSERT_EQ(run("CREATE TABLE strict (n integer NOT NULL)"), GXE_SUCCESS);
  GX_STREAM* reader = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &reader), GXE_SUCCESS);
  // The last wrong row is 399,993, so near the end that it may be told only by the flush after the
  // loop.
  constexpr int32_t kRows = 400'000, kWrong[] = {7, 100'000, 150'000, kRows - 7};
  const char* columns[] = {"n"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "strict", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_bulk_copy_mode(stream_, 1), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
  std::vector<int32_t> blamed;
  int32_t missing = 0;
  // One text can hold several reports, so it is searched for each "rows " in turn. Where no three
  // numbers follow, the words belong to something else and are passed over. The step of at keeps
  // the same place from being found again.
  const auto hear = [&] {
    const std::string told = error();
    for (size_t at = 0; (at = told.find("rows ", at)) != told.npos; ++at) {
      int32_t first = 0, last = 0, row = 0;
      if (std::sscanf(told.c_str() + at, "rows %d to %d were not stored; row %d", &first, &last,
                      &row) < 3)
        continue;
      blamed.push_back(row);
      missing += last - first + 1;
      EXPECT_LE(first, row);
      EXPECT_GE(last, row);
    }
  };
  for (int32_t i = 1; i <= kRows; ++i) {
    const bool is_wrong = std::ranges::find(kWrong, i) != std::end(kWrong);
    ASSERT_EQ(GX_stream_set_integer(stream_, 1, is_wrong ? nullptr : &i), GXE_SUCCESS);
    if (GX_stream_execute(stream_)) {
      hear();
      // The row handed over when the failure is told is not stored and stands in no report. The
      // flush after the loop hands over no row, so nothing is added there.
      ++missing;  // this one
    }
    // At row 200,000 another stream of the connection queries the very table that is being loaded.
    // It must get its answer, and no report may be lost through it.
    if (i != kRows / 2) continue;
    ASSERT_EQ(GX_stream_prepare_sql(reader, "SELECT max(n) FROM strict"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(reader), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(reader), GXE_SUCCESS);
  }
  // Has to come before the close with reset, while the error record can still be read for the last
  // blocks.
  if (GX_stream_flush_buffered_writes(stream_)) hear();
  // Reports need not arrive in the order of the rows, so they are sorted before they are compared.
  std::ranges::sort(blamed);
  EXPECT_TRUE(std::ranges::equal(blamed, kWrong)) << blamed.size();
  EXPECT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  GX_stream_free(reader);
  ASSERT_EQ(run("INSERT INTO t (id, n) SELECT 100, count(*) FROM strict"), GXE_SUCCESS);
  EXPECT_EQ(count("id = 100 AND n = " + std::to_string(kRows - missing)), 1);
}

// What is wrong stands in the stream's error record.
TEST_F(EverydayMistakes, AreTold) {
  const char* columns[] = {"s"};
  ASSERT_EQ(GX_stream_insert_table(stream_, "t", 1, columns), GXE_SUCCESS);
  // A value that is set is measured at once, here 11 characters for a varchar(9).
  EXPECT_EQ(GX_stream_set_string(stream_, 1, "Mississippi"), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(error(), "s: 11 characters, room for 9");
  char text[] = "Saskatchewan";
  // A bound variable is read when the stream is executed, so the bind succeeds and the execute
  // finds the 12 characters.
  ASSERT_EQ(GX_stream_bind_input_column(stream_, 1, text, &present_), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_execute(stream_), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(error(), "s: 12 characters, room for 9");
  // Changed in place, with no new bind: the next execute reads the buffer again. Six bytes would
  // fit, but FC cannot stand in UTF-8.
  strcpy(text, "Z\xfcrich");
  EXPECT_EQ(GX_stream_execute(stream_), GXE_INVALID_COLUMN_VALUE);
  GX_ERROR_A told{};
  EXPECT_EQ(GX_stream_get_ext_error(stream_, &told), GXE_SUCCESS);
  EXPECT_STREQ(told.err_msg2, "the text is not in UTF-8");
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);

  ASSERT_EQ(query(u"id > 0"), GXE_SUCCESS);
  GX_FILTER_A filter{};
  strcpy(filter.table, "t");
  strcpy(filter.column, "geom");
  filter.filter_type = GX_ID_FILTER;
  filter.id = 1;
  strcpy(filter.id_table, "t");
  filter.method = SM_AI;
  // The filter is refused when it is set, before anything is executed, because t has no column
  // geom.
  EXPECT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_LAYER_NOT_FOUND);
  EXPECT_EQ(error(), "t has no layer geom");
  ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
  // It has no row ids either, but that is not what is wrong with it.
  const char* name = "n";
  EXPECT_EQ(GX_stream_set_row(stream_, "nothing", 1, 1, &name), GXE_TABLE_NOT_FOUND);

  // Streams are freed before anybody asks the connection.
  GX_STREAM* other = nullptr;
  ASSERT_EQ(GX_stream_create(handle_, &other), GXE_SUCCESS);
  EXPECT_EQ(GX_table_delete(handle_, "nothing"), GXE_TABLE_NOT_FOUND);
  // Freeing a stream succeeds and must not wipe the failure of the call before it from the
  // connection's record.
  ASSERT_EQ(GX_stream_free(other), GXE_SUCCESS);
  GX_ERROR last{};
  ASSERT_EQ(GX_connection_get_ext_errorW(handle_, &last), GXE_SUCCESS);
  EXPECT_EQ(last.kob_error, GXE_TABLE_NOT_FOUND);
}

// A message that is too long for the first text of the record stands in the second one.
TEST_F(EverydayMistakes, AreToldToTheEnd) {
  // 700 letters of one byte and 300 of two, so 700 and 600 bytes before the mark at the end.
  for (const auto& [letter, count] : {std::pair("w", 700), {"ж", 300}}) {  // the second in UTF-8
    ASSERT_EQ(run("CREATE TABLE notes (s varchar(900) UNIQUE)"), GXE_SUCCESS);
    std::string why;
    for (int i = 0; i < count; ++i) why += letter;
    // Marks the end, so that finding the whole text below proves that its last character was not
    // cut off.
    why += "!";
    if (kob::test::TestStore::is_sqlite()) {
      // SQLite names the column when UNIQUE is broken but not the value, so a trigger has to raise
      // the long text.
      const std::string trigger =
          "CREATE TRIGGER no BEFORE INSERT ON notes BEGIN SELECT RAISE(ABORT, '" + why + "'); END";
      ASSERT_EQ(run(trigger.c_str()), GXE_SUCCESS);
    } else {
      // Stored once already, the same text breaks UNIQUE when it is written again, and the
      // server's message is expected to quote it.
      ASSERT_EQ(run(("INSERT INTO notes VALUES ('" + why + "')").c_str()), GXE_SUCCESS);
    }
    const char* columns[] = {"s"};
    ASSERT_EQ(GX_stream_insert_table(stream_, "notes", 1, columns), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_write_mode(stream_, 1), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_set_string(stream_, 1, why.c_str()), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_flush_buffered_writes(stream_), GXE_DBMS_ERROR);
    GX_ERROR_A told{};
    ASSERT_EQ(GX_stream_get_ext_error(stream_, &told), GXE_SUCCESS);
    constexpr std::string_view kBegin = "rows 1 to 1 were not stored; row 1: ";
    EXPECT_TRUE(std::string_view(told.err_msg1).starts_with(kBegin));
    // The second text repeats the beginning and does not merely go on where the first one stops.
    const std::string_view whole = told.err_msg2;
    EXPECT_NE(whole.find(kBegin), whole.npos) << whole;
    EXPECT_NE(whole.find(why), whole.npos) << whole;
    ASSERT_EQ(GX_stream_close(stream_, 1), GXE_SUCCESS);
    // The next round creates the table afresh; in SQLite its trigger goes with it.
    ASSERT_EQ(run("DROP TABLE notes"), GXE_SUCCESS);
  }
}

// A statement has no place for a window.
TEST_F(EverydayMistakes, WithFiltersOfStatements) {
  insert(1, "POINT (1 1)");
  // Nor has it one for the functions by which they are searched.
  EXPECT_EQ(run("SELECT kob_matches(shape, 1) FROM places"), GXE_DBMS_ERROR);
  GX_FILTER_A filter{};
  strcpy(filter.table, "places");
  strcpy(filter.column, "shape");
  filter.filter_type = GX_ID_FILTER;
  filter.id = 1;
  strcpy(filter.id_table, "places");
  filter.method = SM_ENVP;
  filter.truth = 1;
  // The filter itself is in order and accepted, so the refusal that follows is about joining it
  // with a statement.
  ASSERT_EQ(GX_stream_set_spatial_constraints64(stream_, 1, 0, 1, &filter), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_prepare_sql(stream_, "SELECT id FROM places"), GXE_INVALID_STREAM_OPERATION);
}

}  // namespace
