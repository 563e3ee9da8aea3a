// Pieces of SQL for clients that write their own statements.
#include <cstdlib>

#include "client/connection/server_programs.h"
#include "client/protocol/analysis_record.h"
#include "kob/layer.h"
#include "platform/sqlite/catalogue.h"
#include "platform/sqlite/commands.h"
#include "platform/sqlite/layers.h"
#include "platform/sqlite/names.h"
#include "platform/sqlite/streams.h"
#include "platform/sqlite/tables.h"

namespace kob::sqlite {
namespace {

// A record on the heap, which one function frees with all that it owns.
template <class Info, auto reader, auto free_info>
struct OnHeap {
  static int32_t read(CHANLSYS* channel, Info** info) {
    *info = static_cast<Info*>(std::calloc(1, sizeof(Info)));
    return *info ? reader(channel, *info) : GXE_OUT_OF_MEMORY;
  }
  static void release(Info* info) { free_info(info); }
};

}  // namespace

template <>
struct Wire<GX_DBANALYSISINFO*>
    : OnHeap<GX_DBANALYSISINFO, CH_read_dbanalysis_info, GXS_free_dbanalysisinfo_struct> {};
template <>
struct Wire<GX_DBSPATIALJOININFO*>
    : OnHeap<GX_DBSPATIALJOININFO, CH_read_dbspatialjoin_info, GXS_free_db_spatialjoininfo_struct> {
};
template <>
struct Wire<GX_DBCALCULATEFIELDINFO*>
    : OnHeap<GX_DBCALCULATEFIELDINFO, CH_read_dbcalculatefield_info,
             GXS_free_db_calculatefieldinfo_struct> {};

void get_paging(Session& s) {
  s.write(int32_t{1});
}
// The client has put the order in front of it.
void get_page_clause(Session& s, const Text&) {
  s.answer(GXE_SUCCESS, u" LIMIT ? OFFSET ? ");
}

void refuse_spatial_filter(Session& s) {
  constexpr int32_t kRelation = 8;
  s.read_text();
  s.read<int32_t>();
  if (s.read<int32_t>() == kRelation) s.read_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

namespace {

// `table.column` or `column`, with quotes or without.
std::string name_in_sql(std::u16string_view given) {
  const size_t dot = last_unquoted(given, u'.');
  const std::string column = quoted(table_name(given.substr(dot == given.npos ? 0 : dot + 1)));
  return dot == given.npos ? column : quoted(table_name(given.substr(0, dot))) + "." + column;
}

// Shapes of several parts count as their kind.
std::string has_type(std::u16string_view column, int32_t type) {
  const int32_t kind = type & ~GX_MULTIPART, bit = kind == GX_NIL ? GX_NIL_TYPE_MASK : kind << 1;
  return "kob_shape_type(" + name_in_sql(column) + ") = " + std::to_string(bit);
}

}  // namespace

// There is one spatial type in the database.
void get_type_filter(Session& s, const Text& column, int32_t /* spatial type */, int32_t type) {
  s.answer(GXE_SUCCESS, from_utf8(has_type(column, type)).c_str());
}

// All shapes of a column are in the reference of its layer.
void get_srid_filter(Session& s, const Text& column, int32_t /* spatial type */, int32_t srid,
                     int32_t type) {
  const size_t dot = last_unquoted(column, u'.');
  const auto text = [](std::u16string_view name) { return as_value(table_name(name)); };
  const std::string table =
      dot == column.npos ? "" : " AND table_name = " + text(column.substr(0, dot));
  const std::string layer =
      "(SELECT 1 FROM kob_layers WHERE srid = " + std::to_string(srid) +
      " AND spatial_column = " + text(column.substr(dot == column.npos ? 0 : dot + 1)) + table +
      ")";
  s.answer(GXE_SUCCESS, from_utf8(has_type(column, type) + " AND EXISTS " + layer).c_str());
}

void get_hash(Session& s) {
  std::string columns;
  for (int16_t left = s.read<int16_t>(); left > 0 && !s.is_lost(); --left) {
    const std::u16string column = s.read_text();
    if (!column.empty()) columns += (columns.empty() ? "" : ", ") + name_in_sql(column);
  }
  s.answer(GXE_SUCCESS, from_utf8("kob_hash(" + columns + ")").c_str());
}

// No analysis of shapes can be had as SQL yet.
void is_analysis_possible(Session& s, const ColumnName& name, int32_t) {
  const auto& [table, column] = name;
  const int32_t missing = exists(s, table) ? GXE_LAYER_NOT_FOUND : GXE_TABLE_NOT_FOUND;
  s.answer(find_layer(s, table, column) ? GXE_SUCCESS : why_not_found(s, missing), int16_t{0});
}

// The texts of coordinate systems in their second form, and how long they can be.
void tell_system_texts(Session& s) {
  constexpr int32_t kLongest = 4095;
  if (s.read<int32_t>() == 0) s.read_text();
  s.read<int32_t>();
  s.answer(GXE_SUCCESS, int16_t{1}, kLongest);
}

const Commands kCommands = {
    {Command::IsSpatialOperationAllowed, served<is_analysis_possible>},
    {Command::GetSpatialFunction, refuse<int32_t, int32_t, int32_t>},
    {Command::InstanceWkt2Support, tell_system_texts},
    {Command::CalculateFieldValue, refuse<GX_DBCALCULATEFIELDINFO*>},
    {Command::GetPaginationSupport, served<get_paging>},
    {Command::GetPaginationSql, served<get_page_clause>},
    {Command::GetSpatialFilterSql, refuse_spatial_filter},
    {Command::GetEntityFilterSql, served<get_type_filter>},
    {Command::GetSRIDShapeTypeFilterSql, served<get_srid_filter>},
    {Command::GetOidHashSql, get_hash},
    {Command::GenerateSpatialAnalysisSql, refuse<GX_DBANALYSISINFO*>},
    {Command::GenerateSpatialJoinSql, refuse<GX_DBSPATIALJOININFO*>},
    {Command::MaterializeSpatialAnalysisSql, refuse<Text, Text, int16_t>},
};

}  // namespace kob::sqlite
