// The functions of include/kob/analysis_info.h, and what server programs have for the same records.
#include "kob/analysis_info.h"

#include <algorithm>

#include "base/system/arrays.h"
#include "base/system/names.h"
#include "base/system/record.h"
#include "base/system/wide_string.h"
#include "client/connection/server_programs.h"
#include "client/trace/traced.h"

KOB_RECORD(GX_DBANALYSISINFO, "DbA", GXE_BAD_DBANALYSISINFO);
KOB_RECORD(GX_DBCALCULATEFIELDINFO, "CaL", GXE_BAD_DBCALCULATEFIELDINFO);
KOB_RECORD(GX_DBSPATIALJOININFO, "DbJ", GXE_BAD_DBSPATIALJOININFO);

using namespace kob;

namespace {

using Analysis = GX_DBANALYSISINFO;
using Calculation = GX_DBCALCULATEFIELDINFO;
using Join = GX_DBSPATIALJOININFO;

constexpr size_t kShortName = 128, kLongName = 549;
constexpr int32_t kListedName = 550;

void free_parts(const Analysis& info) {
  for (void* part : {static_cast<void*>(info.column_list), static_cast<void*>(info.src_where),
                     static_cast<void*>(info.src_parameter2), static_cast<void*>(info.tgt_where)})
    std::free(part);
}
void free_parts(const Calculation& info) {
  for (WChar* part : {info.tgt_where, info.logfile, info.expression, info.join_where})
    std::free(part);
}
void free_parts(const Join& info) {
  for (void* part : {static_cast<void*>(info.tgt_column_list), static_cast<void*>(info.tgt_where),
                     static_cast<void*>(info.join_columns), static_cast<void*>(info.join_where)})
    std::free(part);
}

template <class Info>
void release(Info* info) {
  if (!record::is_live(info)) return;  // may have been freed already
  free_parts(*info);
  record::release(info);
}
template <class Info>
void free_struct(Info* info) {
  if (info) free_parts(*info);
  std::free(info);
}
template <class Info>
int32_t initialize(Info* info) {
  if (!info) return GXE_NULL_POINTER;
  std::memset(static_cast<void*>(info), 0, sizeof *info);
  record::set_tag(info);
  return GXE_SUCCESS;
}

template <class Info, size_t N>
int32_t set_table(Info* info, WChar (Info::*field)[N], const WChar* name) {
  if (int32_t status = record::check(info)) return status;
  if (int32_t status = GXS_verify_table_name_length(name)) return status;
  return record::set(info, field, name);
}

template <class Info, size_t N>
int32_t set_column(Info* info, WChar (Info::*field)[N], const WChar* name, size_t longest) {
  if (int32_t status = record::check(info)) return status;
  if (!name) return GXE_NULL_POINTER;
  const TextView text = view(name);
  if (text.size() > longest || text.find_first_not_of(u' ') == TextView::npos)
    return GXE_INVALID_PARAMETER;
  return record::set(info, field, name);
}

enum class Empty { kStays, kTakesAway };

template <class Info>
int32_t set_clause(Info* info, WChar* Info::*field, const WChar* text, Empty empty) {
  if (int32_t status = record::check(info)) return status;
  std::free(std::exchange(info->*field, nullptr));
  if (!text || (!*text && empty == Empty::kTakesAway)) return GXE_SUCCESS;
  info->*field = GXS_wstrdup(text);
  return info->*field ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

template <class Info>
int32_t set_list(Info* info, int32_t Info::*size, WChar** Info::*field, int32_t count,
                 const WChar* const* names) {
  if (int32_t status = record::check(info)) return status;
  std::free(std::exchange(info->*field, nullptr));
  info->*size = 0;
  if (count < 1) return GXE_SUCCESS;
  if (!names) return GXE_NULL_POINTER;
  for (int32_t i = 0; i < count; ++i) {
    if (!names[i]) return GXE_NULL_POINTER;
    if (!*names[i] || view(names[i]).size() > kLongName) return GXE_INVALID_PARAMETER;
  }
  if (int32_t status = GXS_allocate_wstring_array(&(info->*field), count, kListedName))
    return status;
  for (int32_t i = 0; i < count; ++i) put({(info->*field)[i], kListedName}, view(names[i]));
  info->*size = count;
  return GXE_SUCCESS;
}

template <class Info, class Value>
int32_t set_choice(Info* info, Value Info::*field, Value value, bool is_known) {
  if (int32_t status = record::check(info)) return status;
  return is_known ? record::set(info, field, value) : GXE_UNSUPPORTED;
}

int32_t set_target(Analysis* info, int32_t operation, int32_t predicate) {
  const bool is_known = operation >= 0 && operation <= 8;
  if (int32_t status = set_choice(info, &Analysis::tgt_operation, operation, is_known))
    return status;
  info->tgt_predicate = static_cast<uint16_t>(predicate);  // the field has 16 bits on a channel
  return GXE_SUCCESS;
}

int32_t set_expression(Calculation* info, const WChar* expression) {
  if (int32_t status = record::check(info)) return status;
  if (!expression) return GXE_NULL_POINTER;
  return set_clause(info, &Calculation::expression, expression, Empty::kTakesAway);
}

int32_t set_logfile(Calculation* info, const WChar* name) {
  constexpr size_t kMaxLog = 419;
  const bool is_too_long = view(name).size() > kMaxLog;
  const int32_t status =
      set_clause(info, &Calculation::logfile, is_too_long ? nullptr : name, Empty::kStays);
  return !status && is_too_long ? GXE_INVALID_PARAMETER : status;
}

int32_t set_aggregated(Join* info, int16_t count, GX_STAT_DESC* const* columns) {
  if (int32_t status = record::check(info)) return status;
  if (!columns || !*columns) return GXE_NULL_POINTER;
  if (count < 1) return GXE_INVALID_PARAMETER;
  void* room = std::realloc(info->join_columns, sizeof(GX_STAT_DESC) * count);
  if (!room) return GXE_OUT_OF_MEMORY;
  info->join_columns = static_cast<GX_STAT_DESC*>(room);
  std::copy_n(*columns, count, info->join_columns);
  info->num_join_columns = count;
  return GXE_SUCCESS;
}

}  // namespace

int32_t GXS_initialize_dbanalysisinfo(GX_DBANALYSISINFO* info) {
  return initialize(info);
}
int32_t GXS_initialize_db_calcfieldinfo(GX_DBCALCULATEFIELDINFO* info) {
  return initialize(info);
}
int32_t GXS_initialize_db_spatialjoininfo(GX_DBSPATIALJOININFO* info) {
  return initialize(info);
}
void GXS_free_dbanalysisinfo_struct(GX_DBANALYSISINFO* info) {
  free_struct(info);
}
void GXS_free_db_calculatefieldinfo_struct(GX_DBCALCULATEFIELDINFO* info) {
  free_struct(info);
}
void GXS_free_db_spatialjoininfo_struct(GX_DBSPATIALJOININFO* info) {
  free_struct(info);
}

#define RECORD(Info, name, traced_create)                                       \
  int32_t GX_##name##_create(Info** info) {                                     \
    return TRACED_AS(traced_create, record::create(info), OPAQUE(#Info, info)); \
  }                                                                             \
  void GX_##name##_free(Info* info) {                                           \
    TRACED_AS("GX_" #name "_free", release(info), ADR(info));                   \
  }
RECORD(GX_DBANALYSISINFO, dbanalysisinfo, "GX_db_analysisinfo_create")
RECORD(GX_DBCALCULATEFIELDINFO, dbcalculatefieldinfo, "GX_dbcalculatefieldinfo_create")
RECORD(GX_DBSPATIALJOININFO, dbspatialjoininfo, "GX_dbspatialjoininfo_create")

// A setter of one value.
#define SET(Info, function, traced, Type, value, result)    \
  int32_t function(Info* info, Type value) {                \
    return TRACED_AS(traced, result, ADR(info), IN(value)); \
  }
#define SET_ANALYSIS(name, Type, value, result)                                              \
  SET(GX_DBANALYSISINFO, GX_dbanalysisinfo_set_##name, "GX_dbanalysisinfo_set_" #name, Type, \
      value, result)
#define SET_CALCULATION(name, Type, value, result)                 \
  SET(GX_DBCALCULATEFIELDINFO, GX_dbcalculatefieldinfo_set_##name, \
      "GX_dbcalculatefieldinfo_set_" #name, Type, value, result)
#define SET_CALCULATION_CLAUSE(name, Type, value, result)          \
  SET(GX_DBCALCULATEFIELDINFO, GX_dbcalculatefieldinfo_set_##name, \
      "GX_dbcalcfieldinfo_set_" #name, Type, value, result)
#define SET_JOIN(name, Type, value, result)                                                     \
  SET(GX_DBSPATIALJOININFO, GX_dbspatialjoininfo_set_##name, "GX_dbspatialjoininfo_set_" #name, \
      Type, value, result)

SET_ANALYSIS(src_table_name, const WChar*, src_table_name,
             set_table(info, &Analysis::src_table_name, src_table_name))
SET_ANALYSIS(src_column_name, const WChar*, src_column_name,
             set_column(info, &Analysis::src_column_name, src_column_name, kShortName))
SET_ANALYSIS(tgt_table_name, const WChar*, tgt_table_name,
             set_table(info, &Analysis::tgt_table_name, tgt_table_name))
SET_ANALYSIS(tgt_column_name, const WChar*, tgt_column_name,
             set_column(info, &Analysis::tgt_column_name, tgt_column_name, kShortName))
SET_ANALYSIS(src_where_clause, const WChar*, src_where_clause,
             set_clause(info, &Analysis::src_where, src_where_clause, Empty::kStays))
SET_ANALYSIS(tgt_where_clause, const WChar*, tgt_where_clause,
             set_clause(info, &Analysis::tgt_where, tgt_where_clause, Empty::kStays))
SET_ANALYSIS(src_spatial_operation, int32_t, operation_on_src,
             set_choice(info, &Analysis::src_operation, operation_on_src,
                        operation_on_src == 1 || operation_on_src == 8))
SET_ANALYSIS(src_spatial_operation_param1, double, parameter_for_operation_on_src,
             record::set(info, &Analysis::src_parameter1, parameter_for_operation_on_src))
SET_ANALYSIS(src_spatial_operation_param2, const WChar*, parameter2_for_op_on_src,
             set_clause(info, &Analysis::src_parameter2, parameter2_for_op_on_src, Empty::kStays))

SET_CALCULATION(field_calc_type, int32_t, field_calc_type,
                set_choice(info, &Calculation::calculation_type, field_calc_type,
                           field_calc_type == 0 || field_calc_type == 1))
SET_CALCULATION(tgt_table_name, const WChar*, target_table_name,
                set_table(info, &Calculation::tgt_table_name, target_table_name))
SET_CALCULATION(tgt_column_name, const WChar*, target_column_name,
                set_column(info, &Calculation::tgt_column_name, target_column_name, kLongName))
SET_CALCULATION(logfile, const WChar*, logfile, set_logfile(info, logfile))
SET_CALCULATION(join_table_name, const WChar*, join_table_name,
                set_table(info, &Calculation::join_table_name, join_table_name))
SET_CALCULATION(join_primary_key, const WChar*, join_primary_key,
                set_column(info, &Calculation::join_primary_key, join_primary_key, kLongName))
SET_CALCULATION(join_foreign_key, const WChar*, join_foreign_key,
                set_column(info, &Calculation::join_foreign_key, join_foreign_key, kLongName))
SET_CALCULATION_CLAUSE(tgt_where_clause, const WChar*, tgt_where_clause,
                       set_clause(info, &Calculation::tgt_where, tgt_where_clause,
                                  Empty::kTakesAway))
SET_CALCULATION_CLAUSE(join_where_clause, const WChar*, join_where_clause,
                       set_clause(info, &Calculation::join_where, join_where_clause,
                                  Empty::kTakesAway))
SET_CALCULATION_CLAUSE(field_value_expression, const WChar*, fld_value_expression,
                       set_expression(info, fld_value_expression))

SET_JOIN(join_table_name, const WChar*, join_table_name,
         set_table(info, &Join::join_table_name, join_table_name))
SET_JOIN(join_column_name, const WChar*, join_column_name,
         set_column(info, &Join::join_column_name, join_column_name, kShortName))
SET_JOIN(tgt_table_name, const WChar*, target_table_name,
         set_table(info, &Join::tgt_table_name, target_table_name))
SET_JOIN(tgt_column_name, const WChar*, target_column_name,
         set_column(info, &Join::tgt_column_name, target_column_name, kShortName))
SET_JOIN(tgt_geom_id_column_name, const WChar*, tgt_geom_id_name,
         set_column(info, &Join::tgt_id_column, tgt_geom_id_name, kShortName))
SET_JOIN(tgt_where_clause, const WChar*, tgt_where_clause,
         set_clause(info, &Join::tgt_where, tgt_where_clause, Empty::kTakesAway))
SET_JOIN(join_where_clause, const WChar*, join_where_clause,
         set_clause(info, &Join::join_where, join_where_clause, Empty::kTakesAway))
SET_JOIN(join_spatial_operation, int32_t, join_spatial_operation,
         set_choice(info, &Join::join_operation, join_spatial_operation,
                    join_spatial_operation >= 2 && join_spatial_operation <= 7))
SET_JOIN(spatial_join_type, int32_t, join_type,
         set_choice(info, &Join::join_type, join_type, join_type == 0))

int32_t GX_dbanalysisinfo_set_column_list(GX_DBANALYSISINFO* info, int32_t num_columns,
                                          const WChar* const* columns) {
  return TRACED(
      set_list(info, &Analysis::num_columns, &Analysis::column_list, num_columns, columns),
      ADR(info), IN(num_columns), IN_EACH(columns, num_columns));
}
int32_t GX_dbanalysisinfo_set_tgt_spatial_operation(GX_DBANALYSISINFO* info,
                                                    int32_t operation_on_tgt, int32_t predicate) {
  return TRACED(set_target(info, operation_on_tgt, predicate), ADR(info), IN(operation_on_tgt),
                IN(predicate));
}
int32_t GX_dbspatialjoininfo_set_tgt_column_list(GX_DBSPATIALJOININFO* info, int32_t num_columns,
                                                 const WChar* const* columns) {
  return TRACED(
      set_list(info, &Join::num_tgt_columns, &Join::tgt_column_list, num_columns, columns),
      ADR(info), IN(num_columns), IN_EACH(columns, num_columns));
}
int32_t GX_dbspatialjoininfo_set_aggregated_join_cols(GX_DBSPATIALJOININFO* info,
                                                      int16_t num_join_cols,
                                                      GX_STAT_DESC** agg_join_cols) {
  return TRACED(set_aggregated(info, num_join_cols, agg_join_cols), ADR(info), IN(num_join_cols));
}
