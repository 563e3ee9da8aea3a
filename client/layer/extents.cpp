// How far shapes reach, asked of the server.
#include <memory>

#include "base/protocol/construct_record.h"
#include "client/connection/request.h"
#include "client/layer/name_checks.h"
#include "client/stream/construct.h"
#include "client/stream/parameters.h"
#include "client/stream/query_info.h"
#include "client/stream/stream.h"
#include "client/stream/values.h"
#include "client/trace/traced.h"
#include "kob/extent.h"

namespace kob {
namespace {

template <class... Pointers>
int32_t need(const Pointers*... pointers) {
  return (pointers && ...) ? GXE_SUCCESS : GXE_NULL_POINTER;
}

int32_t check_construct(const GX_SQL_CONSTRUCT* construct, bool takes_where = true) {
  if (!construct) return GXE_SUCCESS;
  if (!takes_where && construct->where && *construct->where) return GXE_INVALID_PARAMETER;
  if (construct->num_tables < 0) return GXE_INVALID_PARAMETER;
  if (construct->num_tables > 0 && !construct->tables) return GXE_NULL_POINTER;
  return check_length_of_tables(*construct);
}

auto sent_construct(const GX_SQL_CONSTRUCT* construct) {
  return sent([=](CHANLSYS* channel) { return CH_write_construct(channel, construct); });
}
auto sent_envelope(const GX_ENVELOPE& e) {
  return sent([e](CHANLSYS* channel) {
    int32_t status = GXE_SUCCESS;
    for (const double side : {e.minx, e.miny, e.maxx, e.maxy})
      if (!status) status = CH_write_lfloat(channel, side);
    return status;
  });
}

// Numbers that travel one by one. Null is for one that nobody wants.
template <size_t N>
auto received_numbers(double* const (&places)[N]) {
  return received([places = std::to_array(places)](CHANLSYS* channel) {
    int32_t status = GXE_SUCCESS;
    for (double* place : places) {
      double unwanted = 0;
      if (!status) status = CH_read_lfloat(channel, place ? place : &unwanted);
    }
    return status;
  });
}
auto received_envelope(GX_ENVELOPE* e) {
  return received_numbers({&e->minx, &e->miny, &e->maxx, &e->maxy});
}
// Ranges lie by least and greatest, but travel by z and measure.
auto received_ranges(double* zm) {
  return received_numbers({&zm[0], &zm[2], &zm[1], &zm[3]});
}

int32_t of_layer(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t use_index,
                 GX_ENVELOPE* envelope, double* minz, double* maxz,
                 const GX_SQL_CONSTRUCT* construct) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_names(r, table, column)) return status;
    if (int32_t status = need(envelope)) return status;
    if (int32_t status = check_construct(construct, !use_index)) return status;
    return r.call(Command::LayerGetEnvelope, table, column, use_index, sent_construct(construct),
                  received_envelope(envelope), received_numbers({minz, maxz}));
  });
}

int32_t of_log(GX_CONNECTION* handle, const WChar* log, GX_ENVELOPE* envelope, double* minz,
               double* maxz, const GX_SQL_CONSTRUCT* construct) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_text(log, kMaxTableName)) return status;
    if (int32_t status = need(envelope)) return status;
    if (int32_t status = check_construct(construct)) return status;
    return r.call(Command::GetEnvelopeByLog, log, sent_construct(construct),
                  received_envelope(envelope), received_numbers({minz, maxz}));
  });
}

int32_t check_tables_of(Stream& stream, const GX_QUERYINFO* query) {
  if (int32_t status = GXS_query_info_ok(query)) return status;
  const GX_SQL_CONSTRUCT* construct = query->construct;
  if (!construct) return GXE_NULL_POINTER;
  if (query->num_columns != 0) {
    explain(stream, "the description of the query has columns: here it has only tables");
    return GXE_INVALID_PARAMETER;
  }
  if (construct->num_tables < 1) return GXE_INVALID_PARAMETER;
  if (!construct->tables) return GXE_NULL_POINTER;
  for (int32_t i = 0; i < construct->num_tables; ++i)
    if (!construct->tables[i] || !*construct->tables[i]) return GXE_INVALID_PARAMETER;
  return check_length_of_tables(*construct);
}

int32_t of_stream(GX_STREAM* handle, const GX_QUERYINFO* query, GX_ENVELOPE* envelope, double* minz,
                  double* maxz) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    if (int32_t status = check_tables_of(stream, query)) return status;
    if (int32_t status = need(envelope)) return status;
    if (!stream.is_definable()) return GXE_STREAM_IN_PROGRESS;
    ParameterValues values;
    if (int32_t status = values.gather(parameters_of(*query))) return status;
    return r.call(Command::StreamCalcLayerEnvelope, stream.id, values.question(query),
                  received_envelope(envelope), received_numbers({minz, maxz}));
  });
}

int32_t of_query(GX_CONNECTION* handle, const WChar* sql, const WChar* column, int32_t type,
                 int32_t srid, GX_ENVELOPE* envelope, double* ranges) {
  return request(handle, [&](Request& r) {
    if (int32_t status = need(sql, column, envelope, ranges)) return status;
    if (int32_t status = check_text(sql, 4095)) return status;
    if (int32_t status = check_text(column, 128)) return status;
    return r.call(Command::QueryGetEnvelope, dynamic(sql), column, type, srid,
                  received_envelope(envelope), received_ranges(ranges));
  });
}

int32_t of_table(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t type,
                 int32_t srid, GX_ENVELOPE* envelope, double* ranges) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kServesIt = 101000;
    if (int32_t status = r.needs(kServesIt)) return status;
    if (int32_t status = need(table, column, envelope, ranges)) return status;
    if (int32_t status = check_names(r, table, column)) return status;
    return r.call(Command::TableGetEnvelope, table, column, type, srid, received_envelope(envelope),
                  received_ranges(ranges));
  });
}

int32_t of_selection(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                     const GX_ENVELOPE* selecting, GX_ENVELOPE* selected) {
  return request(handle, [&](Request& r) {
    if (int32_t status = need(table, column, selecting, selected)) return status;
    if (int32_t status = check_names(r, table, column)) return status;
    return r.call(Command::TableGetSpatEnvelope, table, column, sent_envelope(*selecting),
                  received_envelope(selected));
  });
}

int32_t set_stored(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                   const GX_ENVELOPE* envelope, const double* zm) {
  return request(handle, [&](Request& r) {
    if (int32_t status = need(table, column, envelope, zm)) return status;
    if (int32_t status = check_names(r, table, column)) return status;
    return r.call(Command::TableSetStoredEnvelope, table, column, sent_envelope(*envelope), zm[0],
                  zm[2], zm[1], zm[3]);
  });
}

int32_t clear_stored(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_names(r, table, column);
    return status ? status : r.call(Command::TableClearStoredEnvelope, table, column);
  });
}

// --- Functions without W ---

// A construct made wide for one call; null stays null.
template <class Call>
int32_t with_wide(const GX_SQL_CONSTRUCT_A* narrow, Call&& call) {
  GX_SQL_CONSTRUCT* wide = nullptr;
  if (narrow)
    if (int32_t status = for_client(GXS_sql_construct_narrow_to_wide(nullptr, narrow, &wide)))
      return status;
  const std::unique_ptr<GX_SQL_CONSTRUCT, decltype(&GXS_sql_construct_free_wide)> owner(
      wide, GXS_sql_construct_free_wide);
  return call(wide);
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_layer_calculate_extentW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                   int32_t use_index, GX_ENVELOPE* envelope, double* minz,
                                   double* maxz, const GX_SQL_CONSTRUCT* construct) {
  return TRACED(of_layer(handle, table, column, use_index, envelope, minz, maxz, construct),
                ADR(handle), IN(table), IN(column), IN_AS(bool, use_index), IN(construct),
                OUT(envelope), OUT(minz), OUT(maxz));
}
int32_t GX_layer_calculate_extent(GX_CONNECTION* handle, const char* table, const char* column,
                                  int32_t use_index, GX_ENVELOPE* envelope, double* minz,
                                  double* maxz, const GX_SQL_CONSTRUCT_A* construct) {
  if (int32_t status = check_narrow(handle, {table, column})) return status;
  return with_wide(construct, [&](const GX_SQL_CONSTRUCT* wide) {
    return call_wide(GX_layer_calculate_extentW, handle, NarrowText{table}, NarrowText{column},
                     use_index, envelope, minz, maxz, wide);
  });
}

int32_t GX_log_calculate_extentW(GX_CONNECTION* handle, const WChar* logname, GX_ENVELOPE* envelope,
                                 double* minz, double* maxz, const GX_SQL_CONSTRUCT* construct) {
  return TRACED(of_log(handle, logname, envelope, minz, maxz, construct), ADR(handle), IN(logname),
                IN(construct), OUT(envelope), OUT(minz), OUT(maxz));
}
int32_t GX_log_calculate_extent(GX_CONNECTION* handle, const char* logname, GX_ENVELOPE* envelope,
                                double* minz, double* maxz, const GX_SQL_CONSTRUCT_A* construct) {
  constexpr size_t kLongestLog = 63;
  if (int32_t status = check_narrow(handle, {logname})) return status;
  return with_wide(construct, [&](const GX_SQL_CONSTRUCT* wide) {
    return call_wide(GX_log_calculate_extentW, handle, NarrowText{logname, kLongestLog}, envelope,
                     minz, maxz, wide);
  });
}

int32_t GX_stream_calculate_layer_extent(GX_STREAM* stream, const GX_QUERYINFO* query_info,
                                         GX_ENVELOPE* envelope, double* minz, double* maxz) {
  return TRACED(of_stream(stream, query_info, envelope, minz, maxz), ADR(stream), IN(query_info),
                OUT(envelope), OUT(minz), OUT(maxz));
}

#define RANGES(direction) \
  direction(zrange, zm_range).as("Zrange"), direction(mrange, zm_range).as("Mrange")

int32_t GX_query_get_spatial_extent(GX_CONNECTION* handle, const WChar* sql, const WChar* column,
                                    int32_t spatial_type, int32_t srid, GX_ENVELOPE* envelope,
                                    double* zm_range) {
  return TRACED(of_query(handle, sql, column, spatial_type, srid, envelope, zm_range), ADR(handle),
                IN(sql), IN(column), IN(spatial_type), IN(srid), OUT(envelope), RANGES(OUT_AS));
}
int32_t GX_table_get_spatial_extentW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                                     int32_t spatial_type, int32_t srid, GX_ENVELOPE* envelope,
                                     double* zm_range) {
  return TRACED(of_table(handle, table, column, spatial_type, srid, envelope, zm_range),
                ADR(handle), IN(table), IN(column), IN(spatial_type), IN(srid), OUT(envelope),
                RANGES(OUT_AS));
}
int32_t GX_table_get_spatial_extent(GX_CONNECTION* handle, const char* table, const char* column,
                                    int32_t spatial_type, int32_t srid, GX_ENVELOPE* envelope,
                                    double* zm_range) {
  if (int32_t status = check_narrow(handle, {table, column})) return status;
  return call_wide(GX_table_get_spatial_extentW, handle, NarrowText{table}, NarrowText{column},
                   spatial_type, srid, envelope, zm_range);
}
int32_t GX_table_get_spatial_selection_extent(GX_CONNECTION* handle, const WChar* table,
                                              const WChar* column, const GX_ENVELOPE* selecting_ext,
                                              GX_ENVELOPE* selected_ext) {
  return TRACED(of_selection(handle, table, column, selecting_ext, selected_ext), ADR(handle),
                IN(table), IN(column), IN(selecting_ext), OUT(selected_ext));
}

int32_t GX_table_set_stored_spatial_extent(GX_CONNECTION* handle, const WChar* table,
                                           const WChar* column, const GX_ENVELOPE* envelope,
                                           const double* zm_range) {
  return TRACED(set_stored(handle, table, column, envelope, zm_range), ADR(handle), IN(table),
                IN(column), IN(envelope), RANGES(IN_AS));
}
int32_t GX_table_clear_stored_spatial_extent(GX_CONNECTION* handle, const WChar* table,
                                             const WChar* column) {
  return TRACED(clear_stored(handle, table, column), ADR(handle), IN(table), IN(column));
}
