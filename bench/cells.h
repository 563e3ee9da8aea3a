// The points of a store as squares with their counts, for a map.
#ifndef KOB_BENCH_CELLS_H_
#define KOB_BENCH_CELLS_H_

#include <cmath>
#include <string>
#include <string_view>

#include "bench/store.h"

namespace kob::bench {

// Squares of two units: the plane of this reference, which has no system, has 2^35.
inline constexpr int32_t kLevel = 34;

struct Totals {
  int64_t cells = 0, rows = 0, windows = 0;
  double means = 0;
  bool operator==(const Totals& other) const {
    return cells == other.cells && rows == other.rows && std::abs(means - other.means) < 1e-3;
  }
};

// The description starts zeroed because copy writes no terminator: a shorter name ends at the
// first unit that is still zero.
inline GX_STAT_DESC statistic(std::u16string_view column, int32_t type, std::u16string_view name) {
  GX_STAT_DESC made{};
  column.copy(made.column_name, 129);
  name.copy(made.result_name, 129);
  made.stat_type = type;
  return made;
}

// The bin type enabled here is the one that read_cells asks for, so change both together.
inline void enable_cells(Library& store) {
  GX_AGGREGATELODINFO* info = nullptr;
  Library::check(GX_aggregatelodinfo_create(&info, 1, 1, 0));
  Library::check(GX_aggregatelodinfo_set_table_name(info, u"t"));
  Library::check(GX_aggregatelodinfo_add_bin_type(info, GX_BIN_ZIDARIROZ));
  Library::check(GX_aggregatelodinfo_add_srid(info, 1));
  Library::check(GX_table_aggregate_enable_lod(store.connection(), info, u"shape"));
  GX_aggregatelodinfo_free(info, 0);
}

// The cells with their outlines, as a map program draws them.
inline Totals read_cells(Library& store, bool wants_mean, const char* window) {
  const GX_STAT_DESC wanted[] = {statistic(u"shape", GX_COUNT_STATS, u"n"),
                                 statistic(u"number", GX_AVERAGE_STATS, u"mean")};
  WChar filter[1062] = u"", *sql = nullptr;
  if (window)
    Library::check(
        GX_connection_get_spatial_filter_sqlW(store.connection(), u"shape", 1, 0, nullptr, filter));
  // The count of statistics is 1 + wants_mean, so without the mean just the first entry of wanted
  // is used. Without a window the filter is still the empty string.
  Library::check(GX_table_aggregate_generate_lod_query(
      store.connection(), u"t", GX_BIN_ZIDARIROZ, 1, static_cast<int16_t>(1 + wants_mean), wanted,
      u"", filter, u"shape", 0, kLevel, 0, 0, &sql));
  GX_STREAM* stream = store.stream();
  std::string text = window ? window : "";
  uint16_t present = GX_VALUE_PRESENT, indicators[4];
  // text and present are declared outside this branch so that the pointers given here stay valid
  // until the fetches are done.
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
    // Without wants_mean no column is bound to mean, so it stays 0 and the sum equals that of the
    // other side.
    all.means += mean;
  }
  Library::check(GX_stream_close(stream, 1));
  return all;
}

}  // namespace kob::bench

#endif  // KOB_BENCH_CELLS_H_
