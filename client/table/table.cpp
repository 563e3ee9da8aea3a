// Tables on the server: made, described, emptied and deleted.
#include "kob/table.h"

#include <cstdlib>
#include <memory>
#include <span>
#include <utility>

#include "base/protocol/column_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/table/narrow_forms.h"
#include "client/table/new_column.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

constexpr size_t kMaxKeyword = 31;

int32_t check_count(const Connection& connection, int16_t columns) {
  if (connection.instance_release.release < kManyColumns && columns > 500)
    return GXE_TOO_MANY_COLUMNS;
  return columns < 1 ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// A new table is more particular than one that gets a column.
int32_t check_type(const Request& r, int32_t dbms, const GX_COLUMN_DEF& column) {
  switch (column.kob_type) {
    case GX_XML_TYPE:
      if (!has_new_types(r, dbms)) return GXE_RELEASE_UNSUPPORTED;
      break;
    case GX_CLOB_TYPE:
    case GX_NSTRING_TYPE:
    case GX_NCLOB_TYPE:
      if (r.connection().describes_text_as_one_type) return GXE_INVALID_COLUMN_TYPE;
      break;
    case GX_TIMESTAMP_TZ:
      if (dbms == kDb2 || dbms == kPostgresql) return GXE_INVALID_COLUMN_TYPE;
  }
  return check_new_type(r, dbms, column);
}

int32_t check_columns(const Request& r, int32_t dbms, std::span<const GX_COLUMN_DEF> columns) {
  bool has_shape = false;
  for (const GX_COLUMN_DEF& column : columns) {
    const size_t length = view(column.column_name).size();
    const int16_t limit = r.connection().column_names.allowed;
    if (!length || length > static_cast<size_t>(limit > 0 ? limit : 128))
      return refuse_column(
          r, column, GXE_INVALID_COLUMN_DEFINITION,
          length ? u"the name of the column is too long" : u"a column has no name");
    if (has_half_character(view(column.column_name))) return GXE_CODEPAGE_CONVERSION;
    if (int32_t status = check_type(r, dbms, column)) {
      // GX_table_describe tells a layer's column so, and what it tells is used again.
      return column.kob_type == GX_SHAPE_TYPE
                 ? refuse_column(r, column, status, u"make it with GX_layer_create")
                 : status;
    }
    if (column.kob_type >= GX_POINT_TYPE) {
      if (has_shape) return GXE_ONLY_ONE_SPATIAL_COLUMN;
      has_shape = true;
    }
    if (column.kob_type != GX_DATE_TYPE && column.size < 0)
      return refuse_column(r, column, GXE_INVALID_COLUMN_DEFINITION, u"the size is negative");
  }
  return GXE_SUCCESS;
}

int32_t create(GX_CONNECTION* handle, const WChar* table, int16_t count,
               const GX_COLUMN_DEF* columns, const WChar* keyword) {
  return request(handle, [&](Request& r) {
    if (!table || !columns) return GXE_NULL_POINTER;
    if (int32_t status = check_count(r.connection(), count)) return status;
    if (view(keyword).size() > kMaxKeyword) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_name(table)) return status;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (int32_t status = check_columns(r, dbms, {columns, static_cast<size_t>(count)}))
      return status;
    const WChar* parameters = keyword && *keyword ? keyword : u"DEFAULTS";
    return changes_tables(r, {table},
                          r.call(Command::TableCreate, table, count, sent([&](CHANLSYS* channel) {
                                   return CH_write_column_def(channel, count, columns);
                                 }),
                                 parameters));
  });
}

int32_t create_narrow(GX_CONNECTION* handle, const WChar* keyword, const WChar* table,
                      int16_t count, const GX_COLUMN_DEF_A* columns) {
  {
    const ConnectionLock lock(handle, kWithServer);
    if (lock.status()) return lock.status();
    if (int32_t status = check_count(*handle->state, count)) return status;
  }
  if (!*table) return GXE_INVALID_PARAMETER;
  GX_COLUMN_DEF* wide = nullptr;
  if (int32_t status = GXS_column_def_array_narrow_to_wide(nullptr, count, columns, &wide))
    return status;
  const std::unique_ptr<GX_COLUMN_DEF, decltype(&std::free)> owner(wide, std::free);
  return GX_table_createW(handle, table, count, wide, keyword);
}

int32_t describe(GX_CONNECTION* handle, const WChar* table, int16_t* count,
                 GX_COLUMN_DEF** columns) {
  empty_list(count, columns);
  return any_request(handle, [&](Request& r) {
    if (!count || !columns) return GXE_NULL_POINTER;
    if (int32_t status = check_table_name(table)) return status;
    const auto read = [&](CHANLSYS* channel) {
      return CH_read_column_def(channel, count, columns);
    };
    const int32_t status = r.driver() ? r.driver()->describe(table, count, columns)
                                      : r.call(Command::TableDescribe, table, received(read));
    if (status) {  // the reader gives an array also when it stopped on the way
      std::free(std::exchange(*columns, nullptr));
      *count = 0;
    }
    if (r.connection().describes_text_as_one_type) {
      for (int16_t i = 0; i < *count; ++i) {
        int32_t& type = (*columns)[i].kob_type;
        if (type >= GX_CLOB_TYPE && type <= GX_NCLOB_TYPE) type = GX_STRING_TYPE;
      }
    }
    return status;
  });
}

enum class Delete : int32_t { kRows = 0, kTable = 1 };

int32_t remove(GX_CONNECTION* handle, const WChar* table, Delete what) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_table_name(table);
    if (status) return status;
    const int32_t done = r.call(Command::TableDelete, table, static_cast<int32_t>(what));
    return what == Delete::kTable ? changes_tables(r, {table}, done) : done;
  });
}

int32_t remove_by_force(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_table_name(table);
    return status ? status : changes_tables(r, {table}, r.call(Command::TableDeleteForce, table));
  });
}

int32_t describe_narrow(GX_CONNECTION* handle, const WChar* table, int16_t* count,
                        GX_COLUMN_DEF_A** columns) {
  if (!count || !columns) return told_by(handle, GXE_NULL_POINTER);
  *columns = nullptr;
  GX_COLUMN_DEF* wide = nullptr;
  if (int32_t status = GX_table_describeW(handle, table, count, &wide)) return status;
  const std::unique_ptr<GX_COLUMN_DEF, decltype(&std::free)> owner(wide, std::free);
  if (*count < 1) return GXE_SUCCESS;
  const int32_t status =
      for_client(GXS_column_def_array_wide_to_narrow(nullptr, *count, wide, columns));
  if (status) *count = 0;
  return status;
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_createW(GX_CONNECTION* handle, const WChar* table, int16_t num_columns,
                         const GX_COLUMN_DEF* column_defs, const WChar* config_keyword) {
  return TRACED(create(handle, table, num_columns, column_defs, config_keyword), ADR(handle),
                IN(table), IN(num_columns), IN_EACH(column_defs, num_columns), IN(config_keyword));
}
int32_t GX_table_create(GX_CONNECTION* handle, const char* table, int16_t num_columns,
                        const GX_COLUMN_DEF_A* column_defs, const char* config_keyword) {
  if (int32_t status = check_handle(handle)) return status;
  if (!table || !column_defs) return told_by(handle, GXE_NULL_POINTER);
  return call_wide(create_narrow, handle, NarrowText{config_keyword, kMaxKeyword},
                   NarrowText{table, kMaxTablePart}, num_columns, column_defs);
}

int32_t GX_table_describeW(GX_CONNECTION* handle, const WChar* table, int16_t* num_columns,
                           GX_COLUMN_DEF** column_defs) {
  return TRACED(describe(handle, table, num_columns, column_defs), ADR(handle), IN(table),
                OUT(num_columns), OUT_EACH(*column_defs, *num_columns));
}
int32_t GX_table_describe(GX_CONNECTION* handle, const char* table, int16_t* num_columns,
                          GX_COLUMN_DEF_A** column_defs) {
  return call_wide(describe_narrow, handle, NarrowText{table}, num_columns, column_defs);
}
void GX_table_free_descriptionsW(GX_COLUMN_DEF* column_defs) {
  TRACED(std::free(column_defs), ADR(column_defs));
}
void GX_table_free_descriptions(GX_COLUMN_DEF_A* column_defs) {
  std::free(column_defs);
}

int32_t GX_table_deleteW(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(remove(handle, table, Delete::kTable), ADR(handle), IN(table));
}
int32_t GX_table_delete(GX_CONNECTION* handle, const char* table) {
  return call_wide(GX_table_deleteW, handle, NarrowText{table, kMaxTableName});
}
int32_t GX_table_truncateW(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(remove(handle, table, Delete::kRows), ADR(handle), IN(table));
}
int32_t GX_table_truncate(GX_CONNECTION* handle, const char* table) {
  return call_wide(GX_table_truncateW, handle, NarrowText{table, kMaxTableName});
}
int32_t GX_table_delete_forceW(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(remove_by_force(handle, table), ADR(handle), IN(table));
}
int32_t GX_table_delete_force(GX_CONNECTION* handle, const char* table) {
  return call_wide(GX_table_delete_forceW, handle, NarrowText{table, kMaxTableName});
}
