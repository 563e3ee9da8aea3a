// What has to be known of a table before its shapes are checked.
#include <algorithm>
#include <memory>

#include "base/system/connect_string.h"
#include "base/system/decimal.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/layer/registration.h"
#include "client/stream/sql_question.h"
#include "client/table/found_names.h"
#include "client/table/shape_check.h"
#include "kob/registration.h"
#include "kob/shape_properties.h"
#include "kob/table_metadata.h"

namespace kob {
namespace {

using Columns = std::span<const GX_COLUMN_METADATA>;

int32_t original_type(const GX_COLUMN_METADATA& column) {
  return column.original_kob_type ? column.original_kob_type : column.kob_type;
}

// The type of a registered table's ids. Without ids its rows can't be told apart.
int32_t id_type_of(int32_t row_id_type) {
  constexpr int32_t kEngine32 = 1, kUser32 = 2, kEngine64 = 4, kUser64 = 5;
  if (row_id_type == kEngine32 || row_id_type == kUser32) return GX_INT32_TYPE;
  return row_id_type == kEngine64 || row_id_type == kUser64 ? GX_INT64_TYPE : 0;
}

// The column as the catalogue tells it. "Id" and "id" may be two.
Columns::iterator find_column(Columns columns, TextView name) {
  const auto named = [name](const GX_COLUMN_METADATA& column) {
    return view(column.column_name) == name;
  };
  const auto found = std::ranges::find_if(columns, named);
  if (found != columns.end()) return found;
  return std::ranges::find_if(columns, [any_case = upper(name)](const GX_COLUMN_METADATA& column) {
    return upper(view(column.column_name)) == any_case;
  });
}

// By which values a row can be found again. Others may be rounded on their way.
bool tells_rows_apart(int32_t type) {
  return type == GX_INT16_TYPE || type == GX_INT32_TYPE || type == GX_INT64_TYPE ||
         type == GX_STRING_TYPE || type == GX_NSTRING_TYPE || type == GX_UUID_TYPE;
}

// A key of one column, or else the first column whose values differ in all rows.
int32_t take_key(const GX_TABLE_METADATA& metadata, Columns columns, CheckedTable* checked) {
  auto found = columns.end();
  if (metadata.num_pk_columns == 1 && metadata.pk_columns && metadata.pk_columns[0])
    found = find_column(columns, view(metadata.pk_columns[0]));
  if (found == columns.end())
    found = std::ranges::find_if(columns, [](const GX_COLUMN_METADATA& column) {
      return column.unique && !column.nulls_allowed;
    });
  if (found == columns.end()) return GXE_NO_ROW_ID_OR_SHAPE;
  checked->id_column = view(found->column_name);
  const int32_t type = original_type(*found);
  checked->id_type = tells_rows_apart(type) ? type : 0;
  return GXE_SUCCESS;
}

int32_t take_id_column(const GX_TABLE_METADATA& metadata, Columns columns, CheckedTable* checked) {
  GX_REGINFO registration = new_registration();
  const int32_t status =
      GX_registration_get_infoW(checked->handle, checked->table.c_str(), &registration);
  if (status == GXE_TABLE_NOT_REGISTERED) return take_key(metadata, columns, checked);
  if (status) return status;
  WChar column[130] = u"";
  int32_t type = 0;
  if (int32_t failed = GX_reginfo_get_rowid_columnW(&registration, column, &type)) return failed;
  const auto found = find_column(columns, view(column));
  checked->id_column = found == columns.end() ? view(column) : view(found->column_name);
  checked->id_type = id_type_of(type);
  return GXE_SUCCESS;
}

// A name that the catalogue tells has no quotes around it, whatever it holds. It needs some where
// SQL would take it in another case.
Text catalogue_name_sql(const Text& name, int32_t dbms) {
  NamePart part;
  part.letters = name;
  const bool has_small = dbms == kPostgresql || dbms == kRedshift,
             has_capitals = dbms == kOracle || dbms == kDb2 || dbms == kDb2Zos || dbms == kHana ||
                            dbms == kSnowflake;
  part.is_exact = (has_small && lower(name) != name) || (has_capitals && upper(name) != name);
  return as_identifier(part, dbms);
}

}  // namespace

bool CheckedTable::has_text_ids() const {
  return id_type == GX_STRING_TYPE || id_type == GX_NSTRING_TYPE || id_type == GX_UUID_TYPE;
}

int32_t describe_checked_table(GX_CONNECTION* handle, const WChar* table, CheckedTable* checked) {
  int64_t properties = 0;
  checked->handle = handle;
  checked->table = view(table);
  if (int32_t status = GX_connection_get_dbms_info(handle, &checked->dbms, &properties))
    return status;
  GX_TABLE_METADATA* made = nullptr;
  if (int32_t status = GX_table_metadata_create(&made)) return status;
  const std::unique_ptr<GX_TABLE_METADATA, decltype(&GX_table_metadata_free)> metadata(
      made, GX_table_metadata_free);
  if (int32_t status = GX_table_metadata_getW(handle, table, GX_TABLE_METADATA_ALL, made))
    return status;
  const Columns columns(made->columns, made->columns ? std::max(made->num_columns, 0) : 0);
  const auto shape = std::ranges::find(columns, GX_SHAPE_TYPE, &GX_COLUMN_METADATA::kob_type);
  if (shape == columns.end()) return GXE_NO_ROW_ID_OR_SHAPE;
  checked->shape_column = view(shape->column_name);
  checked->spatial_type = shape->gx_spatial_type;
  if (int32_t status = take_id_column(*made, columns, checked)) return status;
  Text known;
  if (int32_t status = find_table(handle, checked->dbms, checked->table, &known)) return status;
  checked->table_sql = as_identifiers(known, checked->dbms);
  checked->shape_sql = catalogue_name_sql(checked->shape_column, checked->dbms);
  // A table that was registered without ids is refused at its first row, so questions must run.
  checked->id_sql =
      checked->id_column.empty() ? u"1" : catalogue_name_sql(checked->id_column, checked->dbms);
  int32_t shape_type = 0, srid_type = 0, index_dimensions = 0;
  GX_ENVELOPE envelope{};
  GX_ZM_RANGE range{};
  return GX_table_get_shape_propertiesW(handle, table, checked->shape_column.c_str(), &shape_type,
                                        &checked->srid, &srid_type, &checked->dimensions,
                                        &index_dimensions, &envelope, &range);
}

Text id_as_sql(const CheckedTable& table, int64_t row_id, TextView text_id) {
  return table.has_text_ids() ? as_literal(text_id, table.dbms) : decimal(row_id);
}

int32_t ask_text(const CheckedTable& table, const WChar* sql, Text* answer, GX_ERROR* error) {
  OwnStream stream;
  int32_t status = run_question(table.handle, sql, &stream);
  if (!status) status = GX_stream_fetch(stream.get());
  if (!status) status = read_text(stream.get(), 1, answer);
  if (status && stream) GX_stream_get_ext_errorW(stream.get(), error);
  return status;
}

int32_t find_geometry_schema(const CheckedTable& table, Text* schema, GX_ERROR* error) {
  if (int32_t status = ask_text(
          table,
          u"SELECT n.nspname FROM pg_type t   LEFT JOIN pg_namespace n ON n.oid = t.typnamespace "
          u"WHERE t.typname = 'geometry'",
          schema, error))
    return status;
  if (schema->empty()) return GXE_NO_POSTGIS_GEOMETRY;
  *schema = catalogue_name_sql(*schema, table.dbms);  // any user can make one, whatever its name
  return GXE_SUCCESS;
}

}  // namespace kob
