// Changes of a layer that was loaded at once: rows that come later, shapes that move, and rows that
// are read and written with a call of their own.
#include <vector>

#include "bench/store.h"

namespace {

using namespace kob::bench;

constexpr int kRounds = 3;  // of what takes seconds

// The id of each row that is changed, all over the table.
constexpr int32_t scattered(int32_t i, int32_t count) {
  // The product is made in 64 bits: 299,999 * 7919 is already above the largest int32_t. The
  // result lies in 1 to count, as i = 127 with a million rows gives 1,005,713 % 1,000,000 + 1 =
  // 5,714. As 7919 is a prime, count successive values of i give count different ids unless count
  // is a multiple of it.
  return static_cast<int32_t>(int64_t{i} * 7919 % count) + 1;
}

void compare_late_rows() {
  const int32_t kCount = amount(200'000), kMore = amount(5'000);
  ByHand theirs;
  Library ours;
  // The first rows after a load are the dearest, so there is one round.
  for (const bool buffered : {true, false}) {
    theirs.load(kCount);
    ours.load(kCount);
    // The new ids follow the loaded ones, 200,001 to 205,000 at full size. Only our side depends
    // on buffered; what is made by hand is the same in both passes.
    compare(
        buffered ? "late-rows" : "late-rows, one by one", "by hand",
        [&] { ours.add(kCount + 1, kMore, buffered); }, [&] { theirs.add(kCount + 1, kMore); }, 1);
  }
}

// Every round moves the same ids, but to new places: with 100,000 rows, id 5 goes to
// place(100,005) in round 1 and to place(200,005) in round 2. Each side counts its own rounds, so
// that round n makes the same moves on both.
void compare_moves(const char* name, int32_t count, int32_t moved) {
  ByHand theirs;
  Library ours;
  theirs.load(count);
  ours.load(count);
  int32_t our_round = 0, their_round = 0;
  compare(
      name, "by hand",
      [&] {
        ++our_round;
        const char* column = "shape";
        int32_t id = 0;
        uint16_t present = GX_VALUE_PRESENT;
        Library::check(GX_connection_start_transaction(ours.connection()));
        // The stream gets the address of id, so the loop picks the next row by just assigning to
        // it.
        Library::check(GX_stream_update_row(ours.stream(), "t", &id, 1, &column));
        Library::check(GX_stream_set_write_mode(ours.stream(), 1));
        Library::check(GX_stream_bind_input_column(ours.stream(), 1, ours.shape(), &present));
        for (int32_t i = 0; i < moved; ++i) {
          id = scattered(i, count);
          const Place p = place(id + our_round * count);
          const GX_POINT point{p.x, p.y};
          // This refills the shape that is already bound as the input column, so no row needs a
          // binding of its own.
          Library::check(GX_shape_generate_point(1, &point, nullptr, nullptr, ours.shape()));
          Library::check(GX_stream_execute(ours.stream()));
        }
        Library::check(GX_stream_close(ours.stream(), 1));
        Library::check(GX_connection_commit_transaction(ours.connection()));
      },
      [&] {
        ++their_round;
        sqlite3_stmt* row = theirs.prepare("UPDATE t SET shape = ? WHERE id = ?");
        // A point's box has no extent, so ?1 serves as both minx and maxx, and ?2 as both miny and
        // maxy.
        sqlite3_stmt* entry =
            theirs.prepare("UPDATE i SET minx = ?1, maxx = ?1, miny = ?2, maxy = ?2 WHERE id = ?3");
        theirs.run("BEGIN");
        for (int32_t i = 0; i < moved; ++i) {
          const int32_t id = scattered(i, count);
          const Place p = place(id + their_round * count);
          // The blob is the first 16 bytes of p, its two coordinates. SQLITE_STATIC means that
          // SQLite makes no copy, so p has to live until the step.
          sqlite3_bind_blob(row, 1, &p, 16, SQLITE_STATIC);
          sqlite3_bind_int(row, 2, id);
          sqlite3_step(row);
          sqlite3_reset(row);
          sqlite3_bind_double(entry, 1, p.x);
          sqlite3_bind_double(entry, 2, p.y);
          sqlite3_bind_int(entry, 3, id);
          sqlite3_step(entry);
          sqlite3_reset(entry);
        }
        theirs.run("COMMIT");
        sqlite3_finalize(row);
        sqlite3_finalize(entry);
      },
      kRounds);
}

void compare_deletions() {
  const int32_t kCount = amount(1'000'000), kDeleted = amount(100'000);
  ByHand theirs;
  Library ours;
  theirs.load(kCount);
  ours.load(kCount);
  // These run on from round to round, since a round that began at 0 again would look for rows
  // already deleted. Round 1 takes the numbers 0 to 99,999, round 2 goes on at 100,000.
  int32_t our_next = 0, their_next = 0;
  compare(
      "deletion of 10%", "by hand",
      [&] {
        std::vector<int64_t> ids(kDeleted);
        for (int64_t& id : ids) id = scattered(our_next++, kCount);
        // One call takes the whole list, where the other side runs two statements for each id.
        Library::check(GX_stream_delete_by_id_list64(ours.stream(), "t", ids.data(), kDeleted));
      },
      [&] {
        sqlite3_stmt* row = theirs.prepare("DELETE FROM t WHERE id = ?");
        // The R-tree is a table of its own that SQLite doesn't tie to t, so its entry must be
        // deleted separately.
        sqlite3_stmt* entry = theirs.prepare("DELETE FROM i WHERE id = ?");
        theirs.run("BEGIN");
        for (int32_t i = 0; i < kDeleted; ++i) {
          const int32_t id = scattered(their_next++, kCount);
          for (sqlite3_stmt* statement : {row, entry}) {
            sqlite3_bind_int(statement, 1, id);
            sqlite3_step(statement);
            sqlite3_reset(statement);
          }
        }
        theirs.run("COMMIT");
        sqlite3_finalize(row);
        sqlite3_finalize(entry);
      },
      kRounds);
}

void compare_row_by_row() {
  const int32_t kCount = amount(100'000), kCalls = amount(2'000);
  ByHand theirs;
  Library ours;
  theirs.load(kCount);
  ours.load(kCount);
  // Setting passes a count of 1 and so writes the name alone; fetching passes 2 and reads both.
  const char* columns[] = {"name", "number"};
  compare(
      "row-by-row, set_row", "by hand",
      [&] {
        Library::check(GX_connection_start_transaction(ours.connection()));
        for (int32_t i = 0; i < kCalls; ++i) {
          Library::check(GX_stream_set_row(ours.stream(), "t", scattered(i, kCount), 1, columns));
          Library::check(GX_stream_set_string(ours.stream(), 1, place(i).name));
          Library::check(GX_stream_execute(ours.stream()));
          Library::check(GX_stream_close(ours.stream(), 0));
        }
        Library::check(GX_connection_commit_transaction(ours.connection()));
      },
      [&] {
        sqlite3_stmt* row = theirs.prepare("UPDATE t SET name = ? WHERE id = ?");
        theirs.run("BEGIN");
        for (int32_t i = 0; i < kCalls; ++i) {
          // p is kept in a variable because SQLite reads the name only at the step.
          const Place p = place(i);
          sqlite3_bind_text(row, 1, p.name, -1, SQLITE_STATIC);
          sqlite3_bind_int(row, 2, scattered(i, kCount));
          sqlite3_step(row);
          sqlite3_reset(row);
        }
        theirs.run("COMMIT");
        sqlite3_finalize(row);
      });
  compare(
      "row-by-row, fetch_row", "by hand",
      [&] {
        char name[21];
        int32_t number = 0;
        for (int32_t i = 0; i < kCalls; ++i) {
          Library::check(GX_stream_fetch_row(ours.stream(), "t", scattered(i, kCount), 2, columns));
          Library::check(GX_stream_get_string(ours.stream(), 1, name));
          Library::check(GX_stream_get_integer(ours.stream(), 2, &number));
          keep(number);
          Library::check(GX_stream_close(ours.stream(), 0));
        }
      },
      [&] {
        sqlite3_stmt* row = theirs.prepare("SELECT name, number FROM t WHERE id = ?");
        for (int32_t i = 0; i < kCalls; ++i) {
          sqlite3_bind_int(row, 1, scattered(i, kCount));
          // The ids lie within the loaded range, so a missing row means that the comparison itself
          // is broken.
          expect(sqlite3_step(row) == SQLITE_ROW, "a row by its id");
          // The text belongs to the statement and is gone after the reset, so it is used before
          // that.
          keep(sqlite3_column_text(row, 0)[0]);
          keep(sqlite3_column_int(row, 1));
          sqlite3_reset(row);
        }
        sqlite3_finalize(row);
      });
}

}  // namespace

int main() {
  compare_late_rows();
  compare_moves("moves", amount(100'000), amount(5'000));
  // This moves a tenth of the rows, the call before a twentieth. Each comparison builds stores of
  // its own, so none starts with rows that another has moved or deleted.
  compare_moves("moves of 10%", amount(1'000'000), amount(100'000));
  compare_deletions();
  compare_row_by_row();
}
