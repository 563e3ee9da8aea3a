// What a server counts in a layer, in its spatial index, and in the extents of a query.
#include "client/layer/layer_statistics.h"

#include <utility>

#include "base/protocol/extent_stats_record.h"
#include "base/protocol/layer_stats_record.h"
#include "base/system/empty_list.h"
#include "client/connection/record_list.h"
#include "client/layer/name_checks.h"
#include "client/stream/parameters.h"
#include "client/stream/query_info.h"
#include "client/stream/stream.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

// One body for the statistics of a layer and of its spatial index. The reader that is passed in
// must belong to the command, as it decides which record is taken off the channel.
template <class Stats>
int32_t of_layer(GX_CONNECTION* handle, Command command, const WChar* table, const WChar* column,
                 Stats* stats, int32_t (*read)(CHANLSYS*, Stats*)) {
  return request(handle, [&](Request& r) {
    if (!stats) return GXE_NULL_POINTER;
    if (int32_t status = check_names(r, table, column)) return status;
    return r.call(command, table, column,
                  received([&](CHANLSYS* channel) { return read(channel, stats); }));
  });
}

// The stream must still be open to a new definition. A missing construct or table array is a null
// pointer; a count of zero, or a first table without a name, is an invalid parameter. Further
// tables are not looked at.
int32_t check_query(const Stream& stream, const GX_QUERYINFO* query) {
  if (!stream.is_definable()) return GXE_STREAM_IN_PROGRESS;
  const GX_SQL_CONSTRUCT* construct = query->construct;
  if (!construct || !construct->tables) return GXE_NULL_POINTER;
  const bool has_table = construct->num_tables > 0 && construct->tables[0] && *construct->tables[0];
  return has_table ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
}

int32_t of_query(GX_STREAM* handle, const GX_QUERYINFO* query, GX_LAYER_STATS* stats) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    // Comes first, since check_query and parameters_of use the query without asking whether it is
    // there.
    if (int32_t status = GXS_query_info_ok(query)) return status;
    if (!stats) return GXE_NULL_POINTER;
    if (int32_t status = check_query(stream, query)) return status;
    // Gathered before the question is put together, and kept alive until the request is over.
    ParameterValues values;
    if (int32_t status = values.gather(parameters_of(*query))) return status;
    return r.call(
        Command::StreamCalcLayerStats, stream.id, values.question(query),
        received([&](CHANLSYS* channel) { return CH_read_gx_layer_stats(channel, stats); }));
  });
}

int32_t of_extents(GX_STREAM* handle, const GX_QUERYINFO* query, uint32_t flags,
                   int32_t num_searched, const GX_EXTENT_STATS_ENVP* searched, int32_t* count,
                   GX_EXTENT_STATS** extents) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    // Bits 4 to 23 must be clear: 0xF passes, 0x10 is refused. The eight highest bits are let
    // through.
    constexpr uint32_t kNotInUse = 0x00FFFFF0;
    if (int32_t status = GXS_query_info_ok(query)) return status;
    if (num_searched < 1 || (flags & kNotInUse)) return GXE_INVALID_PARAMETER;
    if (!searched || !count || !extents) return GXE_NULL_POINTER;
    if (int32_t status = check_query(stream, query)) return status;
    *count = 0;
    *extents = nullptr;
    ParameterValues values;
    if (int32_t status = values.gather(parameters_of(*query))) return status;
    int32_t size = 0;
    // The number of envelopes goes ahead of the envelopes themselves. The answer starts with the
    // number of records, which are then read below, outside the call.
    if (int32_t status =
            r.call(Command::StreamCalcExtentStats, stream.id, values.question(query),
                   static_cast<int32_t>(flags), num_searched, sent([&](CHANLSYS* channel) {
                     return CH_write_extent_stats_envp_list(channel, searched, num_searched);
                   }),
                   out(&size)))
      return status;
    // Nothing found is a success, with a count of zero and no list.
    if (size < 1) return GXE_SUCCESS;
    // One block for all records, so that the caller can free it with a single call.
    std::unique_ptr<GX_EXTENT_STATS, FreeMemory> list(
        static_cast<GX_EXTENT_STATS*>(std::calloc(size, sizeof(GX_EXTENT_STATS))));
    // The reader wants a list of pointers, but the records lie side by side, so it gets the
    // address of one pointer to the first. Without memory it gets null, and the records pass
    // through scratch to clear the channel.
    GX_EXTENT_STATS scratch{}, *first = list.get();
    // After a network error the connection can't be used any more and is given up. Other failures
    // leave it open.
    if (int32_t status = receive_records(r.channel(), list ? &first : nullptr, size,
                                         CH_read_extent_stats_list, CH_read_extent_stats, &scratch))
      return status == GXE_NETWORK_IO ? r.lose() : status;
    *extents = list.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

// The form with 32-bit counts, which stays as it was when one does not fit.
template <class Wide, class Form, class Get>
int32_t in_32_bits(Form* form, int32_t (*convert)(const Wide*, Form*, int32_t), Get&& get) {
  Wide wide{};
  // A null form is passed on as null, so that the 64-bit call reports it in its own way. That call
  // must fail then, or the conversion would write to null.
  const int32_t status = get(form ? &wide : nullptr);
  return status ? status : convert(&wide, form, 1);
}

}  // namespace

int32_t narrow_extents(int32_t* num_extents, GX_EXTENT_STATS* wide, GX_EXTENT_STATS_32** extents) {
  // The wide list is owned from the first line on and freed whatever happens; callers must not use
  // or free it afterwards.
  const std::unique_ptr<GX_EXTENT_STATS, FreeMemory> owner(wide);
  *extents = nullptr;
  // The count is taken and set to zero in one step. It is put back only when the narrow list is
  // complete, so a failure leaves zero and null.
  const int32_t count = std::exchange(*num_extents, 0);
  if (count < 1) return GXE_SUCCESS;
  std::unique_ptr<GX_EXTENT_STATS_32, FreeMemory> list(
      static_cast<GX_EXTENT_STATS_32*>(std::calloc(count, sizeof(GX_EXTENT_STATS_32))));
  if (!list) return GXE_OUT_OF_MEMORY;
  // Converted one by one, and the first count that doesn't fit drops the whole list. With two
  // records and 1 << 40 features in the second, the caller gets GXE_OVERFLOW_32BIT and nothing
  // else.
  for (int32_t i = 0; i < count; ++i)
    if (int32_t status = CH_extent_stats_to_102(wide + i, list.get() + i, 1)) return status;
  *extents = list.release();
  *num_extents = count;
  return GXE_SUCCESS;
}

}  // namespace kob

using namespace kob;

int32_t GX_layer_get_statistics64W(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                   GX_LAYER_STATS* stats) {
  return TRACED(
      of_layer(handle, Command::LayerStatistics, table, column, stats, CH_read_gx_layer_stats),
      ADR(handle), IN(table), IN(column), OUT(stats));
}
// Widens the names and leaves checking and tracing to the wide form.
int32_t GX_layer_get_statistics64(GX_CONNECTION* handle, const char* table, const char* column,
                                  GX_LAYER_STATS* stats) {
  return call_with_names(
      handle, [&](auto t, auto c) { return GX_layer_get_statistics64W(handle, t, c, stats); },
      table, column);
}
// The request is the same as in the 64-bit form. The counts are narrowed after that call has
// returned, so its trace shows the wide record.
int32_t GX_layer_get_statisticsW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                 GX_LAYER_STATS_32* stats) {
  return in_32_bits(stats, CH_layer_stats_to_102, [&](GX_LAYER_STATS* wide) {
    return GX_layer_get_statistics64W(handle, table, column, wide);
  });
}
int32_t GX_layer_get_statistics(GX_CONNECTION* handle, const char* table, const char* column,
                                GX_LAYER_STATS_32* stats) {
  return in_32_bits(stats, CH_layer_stats_to_102, [&](GX_LAYER_STATS* wide) {
    return GX_layer_get_statistics64(handle, table, column, wide);
  });
}

// Differs from the layer statistics only in the command and the reader that goes with it.
int32_t GX_layer_get_si_statistics64W(GX_CONNECTION* handle, const WChar* table,
                                      const WChar* column, GX_SI_STATS* stats) {
  return TRACED(
      of_layer(handle, Command::LayerSiStatistics, table, column, stats, CH_read_gx_si_stats),
      ADR(handle), IN(table), IN(column), OUT(stats));
}
int32_t GX_layer_get_si_statistics64(GX_CONNECTION* handle, const char* table, const char* column,
                                     GX_SI_STATS* stats) {
  return call_with_names(
      handle, [&](auto t, auto c) { return GX_layer_get_si_statistics64W(handle, t, c, stats); },
      table, column);
}
int32_t GX_layer_get_si_statisticsW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                    GX_SI_STATS_32* stats) {
  return in_32_bits(stats, CH_si_stats_to_102, [&](GX_SI_STATS* wide) {
    return GX_layer_get_si_statistics64W(handle, table, column, wide);
  });
}
// Gets there in two steps: first the counts are brought to 32 bits, then the table and column
// names to narrow text.
int32_t GX_layer_get_si_statistics(GX_CONNECTION* handle, const char* table, const char* column,
                                   GX_SI_STATS_32_A* stats) {
  // Has to be checked here, because the calls below are given a local record and would not notice.
  if (!stats) return told_by(handle, GXE_NULL_POINTER);
  GX_SI_STATS_32 wide{};
  if (int32_t status = in_32_bits(&wide, CH_si_stats_to_102, [&](GX_SI_STATS* found) {
        return GX_layer_get_si_statistics64(handle, table, column, found);
      }))
    return status;
  // Filled aside and copied at the end, so that a name that can't be narrowed leaves the caller's
  // record as it was.
  GX_SI_STATS_32_A narrow{};
  if (int32_t status = put_narrow(narrow.table, view(wide.table))) return status;
  if (int32_t status = put_narrow(narrow.column, view(wide.column))) return status;
  narrow.nGrids = wide.nGrids;
  std::copy(std::begin(wide.grids), std::end(wide.grids), narrow.grids);
  *stats = narrow;
  return GXE_SUCCESS;
}

int32_t GX_stream_calculate_layer_statistics64(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                               GX_LAYER_STATS* stats) {
  return TRACED(of_query(stream, query_info, stats), ADR(stream), IN(query_info), OUT(stats));
}
// The question goes to the server in the 64-bit form, and a count that doesn't fit shows up only
// after it has been answered.
int32_t GX_stream_calculate_layer_statistics(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                             GX_LAYER_STATS_32* stats) {
  return in_32_bits(stats, CH_layer_stats_to_102, [&](GX_LAYER_STATS* wide) {
    return GX_stream_calculate_layer_statistics64(stream, query_info, wide);
  });
}

int32_t GX_stream_calculate_extent_stats64(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                           uint32_t statisticsFlags, int32_t nEnvp,
                                           const GX_EXTENT_STATS_ENVP* searchEnvp,
                                           int32_t* nExtents, GX_EXTENT_STATS** extentStats) {
  // Emptied ahead of the checks, so that a refused call also leaves no list behind. The trace
  // reads both values when the call is over.
  empty_list(nExtents, extentStats);
  return TRACED(
      of_extents(stream, query_info, statisticsFlags, nEnvp, searchEnvp, nExtents, extentStats),
      ADR(stream), IN(query_info), IN(statisticsFlags), IN(nEnvp), trace::before([&] {
        // Traced before the work, with the count as the caller gave it.
        GXS_apitrace_extent_stats_envp("searchEnvp", searchEnvp, nEnvp, trace::kInput);
      }),
      OUT(nExtents), trace::after([&] {
        GXS_apitrace_extent_stats("extentStats", *extentStats, *nExtents, trace::kOutput);
      }));
}
int32_t GX_stream_calculate_extent_stats(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                         uint32_t statisticsFlags, int32_t nEnvp,
                                         const GX_EXTENT_STATS_ENVP* searchEnvp, int32_t* nExtents,
                                         GX_EXTENT_STATS_32** extentStats) {
  empty_list(nExtents, extentStats);
  GX_EXTENT_STATS* wide = nullptr;
  // The 64-bit call gets the address of a local pointer and can't see that the caller's is null.
  if (!extentStats) return GXE_NULL_POINTER;
  const int32_t status = GX_stream_calculate_extent_stats64(stream, query_info, statisticsFlags,
                                                            nEnvp, searchEnvp, nExtents, &wide);
  // After a failure no wide list was handed over, so nothing is left to free. A null nExtents has
  // ended as a failure by then, and narrow_extents may use it freely.
  return status ? status : narrow_extents(nExtents, wide, extentStats);
}
// One free is enough for the whole list, since its records were allocated as one block.
void GX_extent_stats_free64(GX_EXTENT_STATS* extentStats) {
  TRACED(std::free(extentStats), OPAQUE("GX_EXTENT_STATS", extentStats));
}
// For lists from narrow_extents, which are one block too.
void GX_extent_stats_free(GX_EXTENT_STATS_32* extentStats) {
  TRACED(std::free(extentStats), OPAQUE("GX_EXTENT_STATS", extentStats));
}
