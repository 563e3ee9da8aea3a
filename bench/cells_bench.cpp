// A map of two million points as some thousand squares with their counts: all of it, with the mean
// of a column, and in small windows. By hand that is a GROUP BY over columns of coordinates.
#include "bench/cells.h"

namespace {

using namespace kob::bench;

// Both stores are loaded with this count, without which their totals couldn't be equal.
const int32_t kCount = amount(2'000'000);
// Adding 400 before the cast keeps the numbers of squares from falling below zero for coordinates
// from -400 on. The cast cuts towards zero: x = -1.5 gives 398.5 / 2 = 199.25, so 199, whereas
// unshifted -0.75 and 0.75 would both land in 0.
Totals read(ByHand& store, bool wants_mean, const GX_ENVELOPE* window) {
  std::string sql = "SELECT CAST((x + 400) / 2 AS int), CAST((y + 400) / 2 AS int), count(*)";
  if (wants_mean) sql += ", avg(number)";
  sql += " FROM p";
  if (window) sql += " WHERE x >= ? AND y >= ? AND x <= ? AND y <= ?";
  sqlite3_stmt* row = store.prepare((sql + " GROUP BY 1, 2").c_str());
  if (window) {
    sqlite3_bind_double(row, 1, window->minx);
    sqlite3_bind_double(row, 2, window->miny);
    sqlite3_bind_double(row, 3, window->maxx);
    sqlite3_bind_double(row, 4, window->maxy);
  }
  Totals all;
  while (sqlite3_step(row) == SQLITE_ROW) {
    ++all.cells;
    all.rows += sqlite3_column_int(row, 2);
    if (wants_mean) all.means += sqlite3_column_double(row, 3);
  }
  sqlite3_finalize(row);
  return all;
}

// The inserts share one transaction, and the index is made after them, in one go instead of row by
// row. It covers x alone, so a window's y is compared row by row.
void load(ByHand& store) {
  store.run("CREATE TABLE p (id INTEGER PRIMARY KEY, x REAL, y REAL, number INTEGER); BEGIN");
  sqlite3_stmt* row = store.prepare("INSERT INTO p VALUES (?, ?, ?, ?)");
  for (int32_t id = 1; id <= kCount; ++id) {
    const Place p = place(id);
    sqlite3_bind_int(row, 1, id);
    sqlite3_bind_double(row, 2, p.x);
    sqlite3_bind_double(row, 3, p.y);
    sqlite3_bind_int(row, 4, p.number);
    sqlite3_step(row);
    sqlite3_reset(row);
  }
  sqlite3_finalize(row);
  store.run("COMMIT; CREATE INDEX p_x ON p (x)");
}

}  // namespace

int main() {
  ByHand theirs;
  Library ours;
  load(theirs);
  ours.load(kCount);
  enable_cells(ours);
  // The same rectangle as kWindow below, once as numbers and once as text; they must change
  // together. It is 20 by 10 units, or 10 by 5 squares.
  constexpr GX_ENVELOPE kSmall{10, 10, 30, 20};
  const auto compare_cells = [&](const char* name, bool wants_mean, const char* window,
                                 const GX_ENVELOPE* same) {
    Totals found, by_hand;
    compare(
        name, "by hand", [&] { found = read_cells(ours, wants_mean, window); },
        [&] { by_hand = read(theirs, wants_mean, same); }, 3);
    // Two empty results would be equal too, hence the demand for rows.
    expect(found == by_hand && found.rows > 0, "counting the same rows in the same squares");
  };
  compare_cells("cells", false, nullptr, nullptr);
  compare_cells("cells-mean", true, nullptr, nullptr);
  constexpr char kWindow[] = "POLYGON ((10 10, 30 10, 30 20, 10 20, 10 10))";
  compare_cells("cells-window", false, kWindow, &kSmall);
  compare_cells("cells-window-mean", true, kWindow, &kSmall);
}
