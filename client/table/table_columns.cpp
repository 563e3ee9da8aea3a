// Columns of tables on the server: added, changed, renamed, dropped and listed.
#include <cstdlib>
#include <memory>

#include "base/protocol/column_record.h"
#include "base/protocol/registration_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/connection/record_list.h"
#include "client/connection/request.h"
#include "client/table/column_info.h"
#include "client/table/narrow_forms.h"
#include "client/table/new_column.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

constexpr int32_t kTypesOfServer = 90000, kWithMetadata = 101000;

// The layers of which the library knows may have lost their column.
int32_t forget_layers_after(Request& r, int32_t status) {
  if (!status && connection_hooks.forget_layers) connection_hooks.forget_layers(r.handle());
  return status;
}

// --- New columns ---

int32_t add(GX_CONNECTION* handle, const WChar* table, const GX_COLUMN_DEF* column) {
  return request(handle, [&](Request& r) {
    if (!table || !column) return GXE_NULL_POINTER;
    if (int32_t status = check_existing_table(table)) return status;
    if (has_half_character(view(column->column_name))) return GXE_CODEPAGE_CONVERSION;
    if (GXS_verify_column_name_length(column->column_name, r.connection().column_names.allowed))
      return refuse_column(r, *column, GXE_INVALID_COLUMN_DEFINITION,
                           u"no column can have this name");
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (int32_t status = check_new_type(r, dbms, *column)) return status;
    return changes_tables(r, {table},
                          r.call(Command::TableAddColumn, table, sent([&](CHANLSYS* channel) {
                                   return CH_write_column_def(channel, 1, column);
                                 })));
  });
}

int32_t add_narrow(GX_CONNECTION* handle, const WChar* table, const GX_COLUMN_DEF_A* column) {
  GX_COLUMN_DEF* wide = nullptr;
  if (int32_t status = for_client(GXS_column_def_array_narrow_to_wide(nullptr, 1, column, &wide)))
    return status;
  const std::unique_ptr<GX_COLUMN_DEF, FreeMemory> owner(wide);
  return GX_table_add_columnW(handle, table, wide);
}

auto sent_metadata(const GX_COLUMN_METADATA* column) {
  return sent([column](CHANLSYS* channel) { return CH_write_column_metadata(channel, column); });
}

// Types without a name are for the server to judge.
int32_t check_metadata_type(Request& r, const GX_COLUMN_METADATA& column) {
  constexpr int32_t kUnknown = 99;
  const int32_t type = column.kob_type;
  if (type == 0 || type == GX_SHAPE_TYPE || type == GX_RASTER_TYPE || type == GX_XML_TYPE ||
      (type >= GX_POINT_TYPE && type <= GX_GEOMETRY_TYPE) || type == kUnknown)
    return GXE_INVALID_COLUMN_TYPE;
  if (type != GX_DATE_TYPE || !(column.shape_types & column_modifier::kHalfDate))
    return GXE_SUCCESS;
  int32_t dbms = 0;
  const int32_t status = GXS_get_dbms_id(r.handle(), &dbms);
  return !status && dbms == kOracle ? GXE_INVALID_COLUMN_TYPE : status;
}

int32_t add_with_metadata(GX_CONNECTION* handle, const WChar* table,
                          const GX_COLUMN_METADATA* column) {
  return request(handle, [&](Request& r) {
    if (int32_t status = r.needs(kWithMetadata)) return status;
    if (int32_t status = check_table_name(table)) return status;
    if (int32_t status = record::check(column)) return status;
    if (int32_t status =
            GXS_verify_column_name_length(column->column_name, r.connection().column_names.allowed))
      return status;
    if (int32_t status = check_metadata_type(r, *column)) return status;
    return changes_tables(
        r, {table}, r.call(Command::DbmsTableAddColumnWithMetadata, table, sent_metadata(column)));
  });
}

// --- Columns that are there ---

int32_t check_altered_type(const Request& r, int32_t dbms, const GX_COLUMNINFO& column) {
  constexpr int64_t kHalfDate = column_flag::kDateOnly | column_flag::kTimeOnly;
  switch (column.kob_type) {
    case GX_DATE_TYPE:
      return column.flags & kHalfDate ? check_half_date(r, dbms) : GXE_SUCCESS;
    case GX_INT64_TYPE:
    case GX_TIMESTAMP_TZ:
      return has_new_types(r, dbms) ? GXE_SUCCESS : GXE_RELEASE_UNSUPPORTED;
    default:
      return column.kob_type >= GX_INT16_TYPE && column.kob_type <= GX_NCLOB_TYPE &&
                     column.kob_type != GX_RASTER_TYPE
                 ? GXE_SUCCESS
                 : GXE_INVALID_COLUMN_TYPE;
  }
}

int32_t alter(GX_CONNECTION* handle, const WChar* table, const GX_COLUMNINFO* column) {
  return request(handle, [&](Request& r) {
    constexpr int64_t kNewFlags = int64_t{0x7fffffff} << 32;
    constexpr int32_t kFirstWithThem = 109102;
    if (!table || !column) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    if (int32_t status = GXS_column_info_ok(column)) return status;
    if (int32_t status =
            GXS_verify_column_name_length(column->column_name, r.connection().column_names.allowed))
      return status;
    if (int32_t status = r.needs(column->flags & kNewFlags ? kFirstWithThem : kTypesOfServer))
      return status;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (int32_t status = check_altered_type(r, dbms, *column)) return status;
    return changes_tables(r, {table},
                          r.call(Command::TableAlterColumn, table, sent([&](CHANLSYS* channel) {
                                   return CH_write_registered_column(channel, column);
                                 })));
  });
}

int32_t alter_with_metadata(GX_CONNECTION* handle, const WChar* table,
                            const GX_COLUMN_METADATA* from, const GX_COLUMN_METADATA* to) {
  return request(handle, [&](Request& r) {
    const Connection::NameLimit& limit = r.connection().column_names;
    if (int32_t status = r.needs(kWithMetadata)) return status;
    if (int32_t status = check_table_name(table)) return status;
    if (int32_t status = record::check(from)) return status;
    if (int32_t status = record::check(to)) return status;
    if (int32_t status = GXS_verify_column_name_length(from->column_name, limit.dbms))
      return status;
    if (int32_t status = GXS_verify_column_name_length(to->column_name, limit.allowed))
      return status;
    return changes_tables(r, {table},
                          r.call(Command::DbmsTableAlterColumnWithMetadata, table,
                                 sent_metadata(from), sent_metadata(to)));
  });
}

int32_t drop(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return request(handle, [&](Request& r) {
    if (!table || !column) return GXE_NULL_POINTER;
    if (int32_t status = check_existing_table(table)) return status;
    if (is_blank(column) || GXS_verify_column_name_length(column, r.connection().column_names.dbms))
      return GXE_INVALID_COLUMN_DEFINITION;
    return changes_tables(r, {table},
                          forget_layers_after(r, r.call(Command::TableDropColumn, table, column)));
  });
}

int32_t rename(GX_CONNECTION* handle, const WChar* table, const WChar* from, const WChar* to) {
  return request(handle, [&](Request& r) {
    const Connection::NameLimit& limit = r.connection().column_names;
    if (!table || !from || !to) return GXE_NULL_POINTER;
    if (is_blank(table) || view(table).size() > kMaxTableName) return GXE_TABLE_NOT_FOUND;
    if (is_blank(from) || is_blank(to) || GXS_verify_column_name_length(from, limit.dbms) ||
        GXS_verify_column_name_length(to, limit.allowed))
      return GXE_COLUMN_NOT_FOUND;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    return changes_tables(
        r, {table}, forget_layers_after(r, r.call(Command::TableRenameColumn, table, from, to)));
  });
}

int32_t list(GX_CONNECTION* handle, const WChar* table, GX_COLUMNINFO*** list, int16_t* count) {
  empty_list(count, list);
  return any_request(handle, [&](Request& r) {
    if (!table || !list || !count) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    if (int32_t status = r.needs(kTypesOfServer)) return status;
    if (r.driver()) return r.driver()->get_columns(table, list, count);
    int16_t size = 0;
    if (int32_t status = r.call(Command::TableGetColumnList, table, out(&size))) return status;
    if (size < 1) return GXE_SUCCESS;
    RecordList<GX_COLUMNINFO> columns = make_record_list<GX_COLUMNINFO>(size);
    for (int16_t i = 0; columns && i < size; ++i) GXS_initialize_columninfo(columns.get()[i]);
    GX_COLUMNINFO scratch{};
    if (int32_t status =
            receive_records(r.channel(), columns.get(), size, CH_read_registered_column_list,
                            CH_read_registered_column, &scratch))
      return status;
    *list = columns.release();
    *count = size;
    return GXE_SUCCESS;
  });
}

void free_list(int32_t count, GX_COLUMNINFO** columns) {
  if (count > 0) std::free(columns);
}

constexpr size_t kMaxColumn = 128;

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_add_columnW(GX_CONNECTION* handle, const WChar* table,
                             const GX_COLUMN_DEF* column_def) {
  return TRACED(add(handle, table, column_def), ADR(handle), IN(table), IN(column_def));
}
int32_t GX_table_add_column(GX_CONNECTION* handle, const char* table,
                            const GX_COLUMN_DEF_A* column_def) {
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(add_narrow, handle, NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   column_def);
}
int32_t GX_table_add_column_with_metadataW(GX_CONNECTION* handle, const WChar* table,
                                           const GX_COLUMN_METADATA* column_metadata) {
  return TRACED_AS("GX_table_add_column_with_metadataW",
                   add_with_metadata(handle, table, column_metadata), ADR(handle), IN(table),
                   IN(column_metadata));
}
int32_t GX_table_add_column_with_metadata(GX_CONNECTION* handle, const char* table,
                                          const GX_COLUMN_METADATA* column_metadata) {
  return call_wide(GX_table_add_column_with_metadataW, handle, NarrowText{table, kMaxTableName},
                   column_metadata);
}

int32_t GX_table_alter_columnW(GX_CONNECTION* handle, const WChar* table,
                               const GX_COLUMNINFO* column) {
  return TRACED(alter(handle, table, column), ADR(handle), IN(table), IN(column));
}
int32_t GX_table_alter_column(GX_CONNECTION* handle, const char* table,
                              const GX_COLUMNINFO* column) {
  return call_wide(GX_table_alter_columnW, handle, NarrowText{table, kMaxTableName}, column);
}
int32_t GX_table_alter_column_with_metadataW(GX_CONNECTION* handle, const WChar* table,
                                             const GX_COLUMN_METADATA* from_column_metadata,
                                             const GX_COLUMN_METADATA* to_column_metadata) {
  return TRACED_AS("GX_table_alter_column_with_metadataW",
                   alter_with_metadata(handle, table, from_column_metadata, to_column_metadata),
                   ADR(handle), IN(table), IN(from_column_metadata), IN(to_column_metadata));
}
int32_t GX_table_alter_column_with_metadata(GX_CONNECTION* handle, const char* table,
                                            const GX_COLUMN_METADATA* from_column_metadata,
                                            const GX_COLUMN_METADATA* to_column_metadata) {
  return call_wide(GX_table_alter_column_with_metadataW, handle, NarrowText{table, kMaxTableName},
                   from_column_metadata, to_column_metadata);
}

int32_t GX_table_drop_columnW(GX_CONNECTION* handle, const WChar* table, const WChar* column) {
  return TRACED(drop(handle, table, column), ADR(handle), IN(table), IN(column));
}
int32_t GX_table_drop_column(GX_CONNECTION* handle, const char* table, const char* column) {
  return call_wide(GX_table_drop_columnW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   NarrowText{column, kMaxColumn, GXE_INVALID_COLUMN_DEFINITION});
}
int32_t GX_table_rename_columnW(GX_CONNECTION* handle, const WChar* table, const WChar* from_column,
                                const WChar* to_column) {
  return TRACED(rename(handle, table, from_column, to_column), ADR(handle), IN(table),
                IN(from_column), IN(to_column));
}
int32_t GX_table_rename_column(GX_CONNECTION* handle, const char* table, const char* from_column,
                               const char* to_column) {
  return call_wide(GX_table_rename_columnW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   NarrowText{from_column, kMaxColumn, GXE_COLUMN_NOT_FOUND},
                   NarrowText{to_column, kMaxColumn, GXE_COLUMN_NOT_FOUND});
}

int32_t GX_table_get_column_listW(GX_CONNECTION* handle, const WChar* table,
                                  GX_COLUMNINFO*** column_list, int16_t* column_count) {
  return TRACED(list(handle, table, column_list, column_count), ADR(handle), IN(table),
                OUT_EACH(*column_list, *column_count), OUT(column_count));
}
int32_t GX_table_get_column_list(GX_CONNECTION* handle, const char* table,
                                 GX_COLUMNINFO*** column_list, int16_t* column_count) {
  return call_wide(GX_table_get_column_listW, handle, NarrowText{table, kMaxTableName}, column_list,
                   column_count);
}
void GX_table_free_column_list(int32_t count, GX_COLUMNINFO** col_list) {
  TRACED(free_list(count, col_list), IN(count), ADR(col_list));
}
