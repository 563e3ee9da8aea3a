// A map of two million points as some thousand squares with their counts: all of it, with the mean
// of a column, and in small windows. By hand that is a GROUP BY over columns of coordinates.
#include <memory>
#include <vector>

#include "bench/store.h"

namespace {

using namespace kob::bench;

const int32_t kCount = amount(2'000'000);
// Squares of two units: the plane of this reference, which has no system, has 2^35.
constexpr int32_t kLevel = 34;

struct Totals {
  int64_t cells = 0, rows = 0, windows = 0;
  double means = 0;
  bool operator==(const Totals& other) const {
    return cells == other.cells && rows == other.rows && std::abs(means - other.means) < 1e-3;
  }
};

GX_STAT_DESC statistic(std::u16string_view column, int32_t type, std::u16string_view name) {
  GX_STAT_DESC made{};
  column.copy(made.column_name, 129);
  name.copy(made.result_name, 129);
  made.stat_type = type;
  return made;
}

void enable(Library& store) {
  GX_AGGREGATELODINFO* info = nullptr;
  Library::check(GX_aggregatelodinfo_create(&info, 1, 1, 0));
  Library::check(GX_aggregatelodinfo_set_table_name(info, u"t"));
  Library::check(GX_aggregatelodinfo_add_bin_type(info, GX_BIN_ZIDARIROZ));
  Library::check(GX_aggregatelodinfo_add_srid(info, 1));
  Library::check(GX_table_aggregate_enable_lod(store.connection(), info, u"shape"));
  GX_aggregatelodinfo_free(info, 0);
}

// The cells with their outlines, as a map program draws them.
Totals read(Library& store, bool wants_mean, const char* window) {
  const GX_STAT_DESC wanted[] = {statistic(u"shape", GX_COUNT_STATS, u"n"),
                                 statistic(u"number", GX_AVERAGE_STATS, u"mean")};
  WChar filter[1062] = u"", *sql = nullptr;
  if (window)
    Library::check(
        GX_connection_get_spatial_filter_sqlW(store.connection(), u"shape", 1, 0, nullptr, filter));
  Library::check(GX_table_aggregate_generate_lod_query(
      store.connection(), u"t", GX_BIN_ZIDARIROZ, 1, static_cast<int16_t>(1 + wants_mean), wanted,
      u"", filter, u"shape", 0, kLevel, 0, 0, &sql));
  GX_STREAM* stream = store.stream();
  std::string text = window ? window : "";
  uint16_t present = GX_VALUE_PRESENT, indicators[4];
  if (window)
    Library::check(GX_stream_set_dynamic_bind(
        stream, 1, GX_STRING_TYPE, static_cast<int32_t>(text.size()), text.data(), &present));
  Library::check(GX_stream_prepare_sqlW(stream, sql));
  GX_table_aggregate_free_sql(&sql);
  char code[60];
  int32_t rows = 0;
  double mean = 0;
  Library::check(GX_stream_bind_output_column(stream, 1, code, &indicators[0]));
  Library::check(GX_stream_bind_output_column(stream, 2, store.shape(), &indicators[1]));
  Library::check(GX_stream_bind_output_column(stream, 3, &rows, &indicators[2]));
  if (wants_mean) Library::check(GX_stream_bind_output_column(stream, 4, &mean, &indicators[3]));
  Library::check(GX_stream_execute(stream));
  Totals all;
  while (GX_stream_fetch(stream) == GXE_SUCCESS) {
    ++all.cells;
    all.rows += rows;
    all.means += mean;
  }
  Library::check(GX_stream_close(stream, 1));
  return all;
}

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
  enable(ours);
  constexpr GX_ENVELOPE kSmall{10, 10, 30, 20};
  const auto compare_cells = [&](const char* name, bool wants_mean, const char* window,
                                 const GX_ENVELOPE* same) {
    Totals found, by_hand;
    compare(
        name, "by hand", [&] { found = read(ours, wants_mean, window); },
        [&] { by_hand = read(theirs, wants_mean, same); }, 3);
    expect(found == by_hand && found.rows > 0, "counting the same rows in the same squares");
  };
  compare_cells("cells", false, nullptr, nullptr);
  compare_cells("cells-mean", true, nullptr, nullptr);
  constexpr char kWindow[] = "POLYGON ((10 10, 30 10, 30 20, 10 20, 10 10))";
  compare_cells("cells-window", false, kWindow, &kSmall);
  compare_cells("cells-window-mean", true, kWindow, &kSmall);
}
