#include "kob/table_cells.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <utility>

#include "base/protocol/analysis_record.h"
#include "base/protocol/table_record.h"
#include "base/system/arrays.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/connection/table_name.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using Cells = GX_AGGREGATELODINFO;

// A new description has room for as many grids and references as its maker asked for, and need not
// fill it.
constexpr int32_t kFreeSlot = 0;

bool has_entry(std::span<const int32_t> slots) {
  return std::ranges::any_of(slots, [](int32_t slot) { return slot != kFreeSlot; });
}

// --- Checks ---

bool is_bin_type(int32_t type) {
  return type >= GX_BIN_GEOHASH && type <= GX_BIN_POINTY_GEOHEX;
}

// Two more numbers than the names of statistics stand for are known to servers.
bool is_statistic(int32_t type) {
  return (type >= GX_VARIANCE_STATS && type <= GX_SUM_STATS) || type == 53 || type == 55;
}

int32_t check_statistic(const Request& r, const GX_STAT_DESC& stat) {
  if (GXS_verify_column_name_length(stat.column_name, r.connection().column_names.dbms))
    return GXE_INVALID_COLUMN_DEFINITION;
  return is_statistic(stat.stat_type) ? GXE_SUCCESS : GXE_INVALID_COLUMN_TYPE;
}
int32_t check_statistics(const Request& r, std::span<const GX_STAT_DESC> stats) {
  for (const GX_STAT_DESC& stat : stats)
    if (int32_t status = check_statistic(r, stat)) return status;
  return GXE_SUCCESS;
}

int32_t check_bins(const Cells& cells) {
  constexpr int32_t kFinestGeohash = 10, kFinestOther = 26;
  for (const int32_t type : std::span(cells.bin_types, std::max<int16_t>(cells.num_bin_types, 0))) {
    if (type == kFreeSlot) continue;
    if (!is_bin_type(type)) return GXE_INVALID_BIN_TYPE;
    const int32_t finest = type == GX_BIN_GEOHASH ? kFinestGeohash : kFinestOther;
    if (cells.is_static && cells.max_lod > finest) return GXE_INVALID_PARAMETER;
  }
  return GXE_SUCCESS;
}

// What is kept in a table must be said in full. The rest is up to each query.
int32_t check_kept(const Cells& cells) {
  constexpr size_t kMaxColumn = 129;
  if (!cells.is_static) return GXE_SUCCESS;
  if (cells.stats)
    for (const GX_STAT_DESC& stat : std::span(cells.stats, std::max<int16_t>(cells.num_stats, 0))) {
      const size_t length = view(stat.column_name).size();
      if (length < 1 || length > kMaxColumn) return GXE_INVALID_COLUMN_DEFINITION;
      if (!is_statistic(stat.stat_type)) return GXE_INVALID_COLUMN_TYPE;
    }
  return cells.min_lod > 0 && cells.max_lod >= cells.min_lod ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
}

int32_t check_new(const Request& r, const Cells* cells, const WChar* column) {
  if (int32_t status = record::check(cells)) return status;
  const TextView table = view(cells->table_name);
  if (table.empty() || table.size() > kMaxTableName) return GXE_INVALID_PARAMETER;
  if (int32_t status = GXS_verify_table_name_length(Text(table).c_str())) return status;
  if (GXS_verify_column_name_length(column, r.connection().column_names.dbms))
    return GXE_INVALID_PARAMETER;
  if (cells->num_bin_types < 1 || !cells->bin_types) return GXE_INVALID_PARAMETER;
  if (!has_entry({cells->bin_types, static_cast<size_t>(cells->num_bin_types)}))
    return GXE_INVALID_BIN_TYPE;
  if (int32_t status = check_bins(*cells)) return status;
  if (cells->num_srids < 1 || !cells->srids) return GXE_INVALID_PARAMETER;
  const std::span<const int32_t> srids(cells->srids, cells->num_srids);
  if (!has_entry(srids) || std::ranges::min(srids) < 0) return GXE_INVALID_PARAMETER;
  return check_kept(*cells);
}

// --- Requests ---

auto sent_cells(const Cells* cells) {
  return sent([cells](CHANLSYS* channel) { return CH_write_aggregate_lod(channel, cells); });
}
auto sent_statistics(std::span<const GX_STAT_DESC> stats) {
  return sent([stats](CHANLSYS* channel) {
    return CH_write_stat_desc(channel, static_cast<int16_t>(stats.size()), stats.data());
  });
}
std::span<const GX_STAT_DESC> list(int16_t count, const GX_STAT_DESC* stats) {
  return {stats, stats && count > 0 ? static_cast<size_t>(count) : 0};
}

int32_t enable(GX_CONNECTION* handle, const Cells* cells, const WChar* column) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_new(r, cells, column)) return status;
    return r.call(Command::AggregateEnableLod, sent_cells(cells), column);
  });
}
int32_t enable_in(GX_CONNECTION* handle, const Cells* cells, const WChar* column,
                  const WChar* side_table) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_new(r, cells, column)) return status;
    return r.call(Command::AggregateEnableLodExtended, sent_cells(cells), column, side_table);
  });
}

int32_t disable(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_table_name(table);
    return status ? status : r.call(Command::AggregateDisableLod, table);
  });
}

int32_t describe(GX_CONNECTION* handle, const WChar* table, Cells* cells) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(cells)) return status;
    if (int32_t status = check_table_name(table)) return status;
    Cells found{};  // the reader knows nothing of the caller's arrays
    const int32_t status =
        r.call(Command::AggregateDescribe, table, sent_cells(cells),
               received([&](CHANLSYS* channel) { return CH_read_aggregate_lod(channel, &found); }));
    if (!status) {
      record::set_tag(&found);
      std::swap(*cells, found);
    }
    GXS_free_aggregate_lod_struct(&found, 1);
    return status;
  });
}

int32_t update(GX_CONNECTION* handle, const WChar* table, const WChar* column, const Cells* cells) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(cells)) return status;
    if (int32_t status = check_table_name(table)) return status;
    if (int32_t status = check_bins(*cells)) return status;
    return r.call(Command::AggregateUpdateStats, table, column, sent_cells(cells));
  });
}

// --- Questions ---

// Where the engine and its applications keep what they know of a database.
bool is_repository_table(TextView table) {
  static constexpr TextView kTables[] = {u"AnnoSymbols",
                                         u"AttrRules",
                                         u"CodedDomains",
                                         u"Conflicts",
                                         u"DefaultValues",
                                         u"Domains",
                                         u"EdgeConnRules",
                                         u"ExtensionDatasets",
                                         u"Extensions",
                                         u"FeatureClasses",
                                         u"FeatureDataset",
                                         u"FieldInfo",
                                         u"GeomNetworks",
                                         u"HistoricalMarkers",
                                         u"ItemRelationships",
                                         u"ItemRelationships_vw",
                                         u"ItemRelationshipTypes",
                                         u"Items",
                                         u"Items_vw",
                                         u"ItemTypes",
                                         u"JNConnRules",
                                         u"Locks",
                                         u"NetClasses",
                                         u"NetWeightAsocs",
                                         u"NetWeights",
                                         u"NetWorks",
                                         u"ObjectClasses",
                                         u"RangeDomains",
                                         u"RasterCatalogs",
                                         u"RelClasses",
                                         u"Release",
                                         u"RelRules",
                                         u"ReplicaDatasets",
                                         u"ReplicaLog",
                                         u"Replicas",
                                         u"ReplicasEx",
                                         u"SpatialRules",
                                         u"StringDomains",
                                         u"Subtypes",
                                         u"Tables_Last_Modified",
                                         u"ToolBoxes",
                                         u"TopoClasses",
                                         u"Topologies",
                                         u"TopoRules",
                                         u"UserMetadata",
                                         u"ValidRules"};
  constexpr TextView kPrefix = u"MVL_";
  return equal_ignoring_case(table.substr(0, kPrefix.size()), kPrefix) &&
         std::ranges::any_of(kTables, [&](TextView name) {
           return equal_ignoring_case(table.substr(kPrefix.size()), name);
         });
}

int32_t is_enabled(GX_CONNECTION* handle, const WChar* table, int32_t* enabled, int32_t* bin_type) {
  return any_request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    if (!enabled || !bin_type) return GXE_NULL_POINTER;
    WChar database[129], owner[129], name[160];
    if (int32_t status = GXS_parse_table_name(handle, table, database, owner, name)) return status;
    if (is_repository_table(view(name))) {
      *enabled = 0;
      return GXE_SUCCESS;
    }
    if (r.driver()) return r.driver()->table_aggregate_is_enabled(table, bin_type, enabled);
    int16_t answer = 0;
    const int32_t status = r.call(Command::AggregateIsEnabled, table, out(&answer), out(bin_type));
    if (!status) *enabled = answer;
    return status;
  });
}

int32_t is_dynamic(GX_CONNECTION* handle, const WChar* table, int32_t bin_type, int32_t srid,
                   int32_t lod, int32_t has_clause, std::span<const GX_STAT_DESC> stats,
                   int32_t* dynamic, WChar* column) {
  constexpr int32_t kMaxColumn = 128;
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    if (!is_bin_type(bin_type) || srid < 1 || lod < 1) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_statistics(r, stats)) return status;
    if (!dynamic || !column) return GXE_NULL_POINTER;
    int16_t answer = 0;
    const int32_t status = r.call(Command::AggregateQueryIsDynamic, table, bin_type, srid, lod,
                                  int16_t{has_clause != 0}, sent_statistics(stats), out(&answer),
                                  received([&](CHANLSYS* channel) {
                                    return CH_read_safe_string(channel, column, kMaxColumn);
                                  }));
    if (!status) *dynamic = answer;
    return status;
  });
}

int32_t get_levels(GX_CONNECTION* handle, const WChar* table, const GX_STAT_DESC& stat,
                   int32_t bin_type, int32_t srid, int32_t min_lod, int32_t max_lod,
                   const WChar* clause, int32_t cache_type, double* means, double* deviations) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    if (!is_bin_type(bin_type)) return GXE_INVALID_BIN_TYPE;
    if (srid < 1 || min_lod < 1 || max_lod < min_lod) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_statistic(r, stat)) return status;
    if (!means || !deviations) return GXE_NULL_POINTER;
    const auto count = static_cast<uint32_t>(max_lod - min_lod) + 1;
    const auto levels = [count](double* values) {
      return received([=](CHANLSYS* c) { return CH_read_lfloat_array(c, values, count); });
    };
    return r.call(Command::AggregateGetFieldLodStats, table, sent_statistics({&stat, 1}), bin_type,
                  srid, min_lod, max_lod, dynamic(clause), cache_type, levels(means),
                  levels(deviations));
  });
}

struct LevelQuery {
  const WChar* table;
  int32_t bin_type, srid;
  std::span<const GX_STAT_DESC> stats;
  const WChar *clause, *filter, *column;
  int32_t force_dynamic, lod, grid_x, grid_y;
};

int32_t write_query(GX_CONNECTION* handle, const LevelQuery& q, WChar** sql) {
  empty_list(sql);
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(q.table)) return status;
    if (!is_bin_type(q.bin_type) || q.srid < 1 || q.lod < 1 || q.grid_x < 0 || q.grid_y < 0)
      return GXE_INVALID_PARAMETER;
    if (int32_t status = check_statistics(r, q.stats)) return status;
    if (GXS_verify_column_name_length(q.column, r.connection().column_names.dbms))
      return GXE_INVALID_PARAMETER;
    if (!sql) return GXE_NULL_POINTER;
    return r.call(
        Command::AggregateGenerateLodQuery, q.table, q.bin_type, q.srid, sent_statistics(q.stats),
        dynamic(q.clause), q.filter, q.column, int16_t{q.force_dynamic != 0}, q.lod, q.grid_x,
        q.grid_y,
        received([sql](CHANLSYS* channel) { return CH_read_dynamic_string(channel, sql); }));
  });
}

void free_sql(WChar** sql) {
  if (sql) std::free(std::exchange(*sql, nullptr));
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_aggregate_enable_lod(GX_CONNECTION* handle, const GX_AGGREGATELODINFO* agg_lod,
                                      const WChar* spat_col) {
  return TRACED(enable(handle, agg_lod, spat_col), ADR(handle), IN(agg_lod), IN(spat_col));
}
int32_t GX_table_aggregate_enable_lod_extended(GX_CONNECTION* handle,
                                               const GX_AGGREGATELODINFO* agg_lod,
                                               const WChar* spat_col,
                                               const WChar* side_table_name) {
  return TRACED(enable_in(handle, agg_lod, spat_col, side_table_name), ADR(handle), IN(agg_lod),
                IN(spat_col), IN(side_table_name));
}
int32_t GX_table_aggregate_disable_lod(GX_CONNECTION* handle, const WChar* table_name) {
  return TRACED(disable(handle, table_name), ADR(handle), IN(table_name));
}
int32_t GX_table_aggregate_describe(GX_CONNECTION* handle, const WChar* table_name,
                                    GX_AGGREGATELODINFO* agg_lod) {
  return TRACED(describe(handle, table_name, agg_lod), ADR(handle), IN(table_name), IN(agg_lod),
                OUT(agg_lod));
}
int32_t GX_table_aggregate_update_static_stats(GX_CONNECTION* handle, const WChar* table_name,
                                               const WChar* spat_col,
                                               const GX_AGGREGATELODINFO* agg_lod) {
  return TRACED(update(handle, table_name, spat_col, agg_lod), ADR(handle), IN(table_name),
                IN(spat_col), IN(agg_lod));
}
int32_t GX_table_aggregate_is_enabled(GX_CONNECTION* handle, const WChar* table_name,
                                      int32_t* is_enabled, int32_t* bin_type) {
  return TRACED(kob::is_enabled(handle, table_name, is_enabled, bin_type), ADR(handle),
                IN(table_name), ADR(is_enabled), ADR(bin_type), OUT_AS(bool, is_enabled),
                OUT(bin_type));
}
int32_t GX_table_aggregate_query_is_dynamic(GX_CONNECTION* handle, const WChar* table_name,
                                            int32_t bin_type, int32_t srid, int32_t lod,
                                            int32_t has_where_clause, int16_t num_agg_stats,
                                            const GX_STAT_DESC* aggregate_stats,
                                            int32_t* is_dynamic, WChar* spat_col) {
  return TRACED(kob::is_dynamic(handle, table_name, bin_type, srid, lod, has_where_clause,
                                list(num_agg_stats, aggregate_stats), is_dynamic, spat_col),
                ADR(handle), IN(table_name), IN(bin_type), IN(srid), IN(lod),
                IN_AS(bool, has_where_clause), IN(num_agg_stats),
                IN_EACH(aggregate_stats, num_agg_stats), ADR(is_dynamic), ADR(spat_col),
                OUT_AS(bool, is_dynamic), OUT(spat_col));
}
int32_t GX_table_aggregate_get_field_lod_stats(GX_CONNECTION* handle, const WChar* table_name,
                                               GX_STAT_DESC summary_stat, int32_t bin_type,
                                               int32_t srid, int32_t min_lod, int32_t max_lod,
                                               const WChar* where_clause, int32_t cache_type,
                                               double* lod_mean, double* lod_stddev) {
  return TRACED(get_levels(handle, table_name, summary_stat, bin_type, srid, min_lod, max_lod,
                           where_clause, cache_type, lod_mean, lod_stddev),
                ADR(handle), IN(table_name), IN(summary_stat), IN(bin_type), IN(srid), IN(min_lod),
                IN(max_lod), IN(where_clause), IN(cache_type), ADR(lod_mean), ADR(lod_stddev));
}
int32_t GX_table_aggregate_generate_lod_query(
    GX_CONNECTION* handle, const WChar* table_name, int32_t bin_type, int32_t srid,
    int16_t num_agg_stats, const GX_STAT_DESC* aggregate_stats, const WChar* user_where_clause,
    const WChar* spatial_filter, const WChar* spat_col, int32_t force_dynamic, int32_t lod,
    int32_t tessl_grid_x, int32_t tessl_grid_y, WChar** sql_stmt) {
  return TRACED(write_query(handle,
                            {table_name, bin_type, srid, list(num_agg_stats, aggregate_stats),
                             user_where_clause, spatial_filter, spat_col, force_dynamic, lod,
                             tessl_grid_x, tessl_grid_y},
                            sql_stmt),
                ADR(handle), IN(table_name), IN(bin_type), IN(srid), IN(num_agg_stats),
                IN_EACH(aggregate_stats, num_agg_stats), IN(user_where_clause), IN(spatial_filter),
                IN(spat_col), IN_AS(bool, force_dynamic), IN(lod), IN(tessl_grid_x),
                IN(tessl_grid_y), ADR(sql_stmt), OUT_EACH(sql_stmt, 1));
}
void GX_table_aggregate_free_sql(WChar** sql_stmt) {
  TRACED(free_sql(sql_stmt), ADR(sql_stmt));
}
