// All rows of a table, as values of the caller's types. Then long texts, and rows that are counted.
#include <vector>

#include "bench/store.h"

namespace {

using namespace kob::bench;

void compare_rows(ByHand& theirs, Library& ours, int32_t count) {
  // Prepared once, outside the measured code, and used again by each run.
  sqlite3_stmt* all = theirs.prepare("SELECT * FROM t");
  compare(
      "scan", "by hand", [&] { expect(ours.read(nullptr) == count, "read"); },
      [&] { expect(theirs.read(all) == count, "read"); });
  sqlite3_finalize(all);
}

// No index serves the condition.
void compare_count(ByHand& theirs, Library& ours) {
  // The remainder must be worked out for each row, so the whole table is read.
  constexpr char kSql[] = "SELECT COUNT(*) FROM t WHERE number % 7 = 3";
  int64_t our_count = 0, their_count = 0;
  compare(
      "count", "by hand",
      [&] {
        Library::check(GX_stream_prepare_sql(ours.stream(), kSql));
        Library::check(GX_stream_execute(ours.stream()));
        Library::check(GX_stream_fetch(ours.stream()));
        Library::check(GX_stream_get_int64(ours.stream(), 1, &our_count));
        Library::check(GX_stream_close(ours.stream(), 1));
      },
      [&] {
        sqlite3_stmt* count = theirs.prepare(kSql);
        // An aggregate without GROUP BY gives exactly one row, even for an empty table, so one
        // step is enough.
        expect(sqlite3_step(count) == SQLITE_ROW, kSql);
        their_count = sqlite3_column_int64(count, 0);
        sqlite3_finalize(count);
      },
      9);
  // Compares the counts of the last run on each side.
  expect(our_count == their_count, "counting the same rows");
}

// The name of the table holds the length, so calls with different lengths do not collide in one
// store.
void compare_texts(ByHand& theirs, Library& ours, int32_t length, int32_t count) {
  // hex gives two digits for each byte, so 150 zero bytes become 300 zeros and then 300 times x.
  // An odd length would give texts one character short. The recursion counts from 1 to count, one
  // row for each.
  const std::string name = "texts" + std::to_string(length),
                    make =
                        "CREATE TABLE " + name + " (text varchar(" + std::to_string(length) + "))",
                    fill =
                        "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i "
                        "< " +
                        std::to_string(count) + ") INSERT INTO " + name +
                        " SELECT replace(hex(zeroblob(" + std::to_string(length / 2) +
                        ")), '0', 'x') FROM n",
                    select = "SELECT text FROM " + name;
  for (const std::string& sql : {make, fill}) {
    theirs.run(sql.c_str());
    ours.run(sql.c_str());
  }
  // One more for the zero at the end of the text.
  std::vector<char> text(static_cast<size_t>(length) + 1);
  uint16_t indicator = 0;
  sqlite3_stmt* all = theirs.prepare(select.c_str());
  compare(
      name.c_str(), "by hand",
      [&] {
        Library::check(GX_stream_prepare_sql(ours.stream(), select.c_str()));
        // Bound once before the execution; each fetch then writes its text to the same place.
        Library::check(GX_stream_bind_output_column(ours.stream(), 1, text.data(), &indicator));
        Library::check(GX_stream_execute(ours.stream()));
        int32_t rows = 0;
        while (GX_stream_fetch(ours.stream()) == GXE_SUCCESS) ++rows;
        // The loop also ends on an error, which this count would show.
        expect(rows == count, "reading texts");
        Library::check(GX_stream_close(ours.stream(), 1));
      },
      // A program keeps what it reads, as ours does.
      [&] {
        while (sqlite3_step(all) == SQLITE_ROW) {
          // The length from SQLite leaves out the final zero, so one byte more is copied.
          memcpy(text.data(), sqlite3_column_text(all, 0),
                 static_cast<size_t>(sqlite3_column_bytes(all, 0)) + 1);
          keep(text[0]);
        }
        // Takes the statement back to its first row for the next run.
        sqlite3_reset(all);
      });
  sqlite3_finalize(all);
}

}  // namespace

int main() {
  const int32_t kCount = amount(200'000);
  ByHand theirs;
  Library ours;
  // Both stores get the same number of rows, on which the checks in the comparisons rely.
  theirs.load(kCount);
  ours.load(kCount);
  compare_rows(theirs, ours, kCount);
  compare_count(theirs, ours);
  compare_texts(theirs, ours, 300, amount(100'000));
  compare_texts(theirs, ours, 10'000, amount(5'000));
}
