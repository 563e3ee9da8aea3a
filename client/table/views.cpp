#include <cstdlib>
#include <memory>

#include "base/protocol/construct_record.h"
#include "base/system/empty_list.h"
#include "base/system/table_name_checks.h"
#include "base/system/text_list.h"
#include "client/connection/kept_answers.h"
#include "client/connection/request.h"
#include "client/stream/construct.h"
#include "client/trace/traced.h"
#include "kob/view.h"

namespace kob {
namespace {

constexpr size_t kMaxViewColumn = 550;

struct Columns {
  int16_t num_view, num_table;
  const WChar* const* view;  // may be null
  const WChar* const* table;
};

int32_t check_counts(const Connection& connection, const Columns& columns) {
  constexpr int32_t kFew = 500;
  const bool has_few = connection.instance_release.release < kManyColumns;
  if (has_few && columns.num_table > kFew) return GXE_TOO_MANY_COLUMNS;
  if (columns.num_table < 1 || (columns.view && columns.num_view < 1)) return GXE_INVALID_PARAMETER;
  return has_few && columns.view && columns.num_view > kFew ? GXE_TOO_MANY_COLUMNS : GXE_SUCCESS;
}

// A name, or an expression, of which only the server knows how long it may be.
int32_t check_column(const WChar* column, size_t longest, int16_t limit) {
  if (!column) return GXE_NULL_POINTER;
  const TextView text = column;
  const bool is_expression = text.find_first_of(u"() +-*/|'") != TextView::npos;
  if (text.empty() || text.size() > longest) return GXE_INVALID_COLUMN_DEFINITION;
  return !is_expression && GXS_verify_column_name_length(column, limit)
             ? GXE_INVALID_COLUMN_DEFINITION
             : GXE_SUCCESS;
}

int32_t check(const Request& r, const WChar* name, const Columns& columns,
              const GX_SQL_CONSTRUCT& construct) {
  constexpr int32_t kLongColumns = 94000;
  if (int32_t status = check_counts(r.connection(), columns)) return status;
  if (!*name || view(name).size() > kMaxTablePart || construct.num_tables < 1)
    return GXE_INVALID_PARAMETER;
  if (!construct.tables) return GXE_NULL_POINTER;
  for (int32_t i = 0; i < construct.num_tables; ++i) {
    if (!construct.tables[i]) return GXE_NULL_POINTER;
    if (!*construct.tables[i]) return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(construct.tables[i])) return status;
  }
  const Connection::NameLimit& limit = r.connection().column_names;
  const size_t longest = r.needs(kLongColumns) ? kMaxViewColumn : SIZE_MAX;
  for (int16_t i = 0; i < columns.num_table; ++i)
    if (int32_t status = check_column(columns.table[i], longest, limit.dbms)) return status;
  for (int16_t i = 0; columns.view && i < columns.num_view; ++i)
    if (int32_t status = check_column(columns.view[i], kMaxViewColumn, limit.allowed))
      return status;
  return GXE_SUCCESS;
}

int32_t create(GX_CONNECTION* handle, const WChar* name, Columns columns,
               const GX_SQL_CONSTRUCT* construct) {
  return request(handle, [&](Request& r) {
    if (!name || !columns.table || !construct) return GXE_NULL_POINTER;
    if (int32_t status = check(r, name, columns, *construct)) return status;
    if (!columns.view) columns.num_view = 0;  // the server waits for as many names as are told
    const auto definition = sent([&](CHANLSYS* channel) {
      int32_t status = GXE_SUCCESS;
      for (int16_t i = 0; i < columns.num_view && !status; ++i)
        status = CH_write_dynamic_string(channel, columns.view[i]);
      for (int16_t i = 0; i < columns.num_table && !status; ++i)
        status = CH_write_dynamic_string(channel, columns.table[i]);
      return status ? status : CH_write_construct(channel, construct);
    });
    return changes_tables(
        r, {name},
        r.call(Command::TableCreateView, name, columns.num_view, columns.num_table, definition));
  });
}

int32_t create_narrow(GX_CONNECTION* handle, const WChar* name, int16_t num_view, int16_t num_table,
                      const char* const* view_columns, const char* const* table_columns,
                      const GX_SQL_CONSTRUCT_A* construct) {
  if (view_columns && num_view < 1) return GXE_INVALID_PARAMETER;
  const WidenedArray wide_view(view_columns ? num_view : 0, view_columns),
      wide_table(num_table, table_columns);
  if (wide_view.status()) return wide_view.status();
  if (wide_table.status()) return wide_table.status();
  GX_SQL_CONSTRUCT* wide = nullptr;
  if (int32_t status = for_client(GXS_sql_construct_narrow_to_wide(nullptr, construct, &wide)))
    return status;
  const std::unique_ptr<GX_SQL_CONSTRUCT, decltype(&GXS_sql_construct_free_wide)> owner(
      wide, GXS_sql_construct_free_wide);
  return GX_table_create_viewW(handle, name, num_view, num_table,
                               view_columns ? wide_view.get() : nullptr, wide_table.get(), wide);
}

int32_t get_definition(GX_CONNECTION* handle, const WChar* name, WChar** definition) {
  empty_list(definition);
  return request(handle, [&](Request& r) {
    if (!name || !definition) return GXE_NULL_POINTER;
    if (int32_t status = GXS_verify_table_name_length(name)) return status;
    return r.call(Command::DbmsTableGetViewDefinition, name, received([&](CHANLSYS* channel) {
                    return CH_read_dynamic_string(channel, definition);
                  }));
  });
}

int32_t get_definition_narrow(GX_CONNECTION* handle, const WChar* name, char** definition) {
  empty_list(definition);
  if (!name || !definition) return GXE_NULL_POINTER;
  WChar* wide = nullptr;
  if (int32_t status = GX_table_get_view_definitionW(handle, name, &wide)) return status;
  const std::unique_ptr<WChar, decltype(&std::free)> owner(wide, std::free);
  const auto text = narrow(view(wide));
  if (!text) return GXE_CODEPAGE_CONVERSION;
  *definition = strdup(text->c_str());
  return *definition ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

int32_t get_base_layer(GX_CONNECTION* handle, const WChar* name, WChar* owner, WChar* table) {
  return request(handle, [&](Request& r) {
    if (!name || !owner || !table) return GXE_NULL_POINTER;
    if (int32_t status = GXS_verify_table_name_length(name)) return status;
    return r.call(Command::DbmsViewGetBaseLyrName, name, received([&](CHANLSYS* channel) {
                    const int32_t status = CH_read_safe_string(channel, owner, 128);
                    return status ? status : CH_read_safe_string(channel, table, 159);
                  }));
  });
}

// --- Views of versions ---

int32_t check_registered(const WChar* table) {
  if (is_blank(table) || view(table).size() > kMaxTableName) return GXE_TABLE_NOT_REGISTERED;
  return GXS_verify_table_name_length(table);
}

int32_t create_version_view(GX_CONNECTION* handle, const WChar* table, const WChar* name) {
  return request(handle, [&](Request& r) {
    if (!table || !name) return GXE_NULL_POINTER;
    if (int32_t status = check_registered(table)) return status;
    if (is_blank(name) || view(name).size() > kMaxTablePart) return GXE_INVALID_PARAMETER;
    return r.call(Command::TableCreateIMVView, table, name);
  });
}
int32_t delete_version_view(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request& r) {
    if (!table) return GXE_NULL_POINTER;
    const int32_t status = check_registered(table);
    return status ? status : r.call(Command::TableDeleteIMVView, table);
  });
}

int32_t materialize(GX_CONNECTION* handle, const WChar* name, const WChar* query) {
  return request(handle, [&](Request& r) {
    if (!name || !query) return GXE_NULL_POINTER;
    if (!*name || view(name).size() > kMaxTablePart || !*query) return GXE_INVALID_PARAMETER;
    return changes_tables(r, {name}, r.call(Command::MaterializedViewCreate, name, dynamic(query)));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_create_viewW(GX_CONNECTION* handle, const WChar* view, int16_t num_view_columns,
                              int16_t num_table_columns, const WChar* const* view_columns,
                              const WChar* const* table_columns, const GX_SQL_CONSTRUCT* sqlc) {
  return TRACED(create(handle, view,
                       {num_view_columns, num_table_columns, view_columns, table_columns}, sqlc),
                ADR(handle), IN(view), IN(num_view_columns), IN(num_table_columns),
                IN_EACH(view_columns, num_view_columns), IN_EACH(table_columns, num_table_columns),
                IN(sqlc));
}
int32_t GX_table_create_view(GX_CONNECTION* handle, const char* view, int16_t num_view_columns,
                             int16_t num_table_columns, const char* const* view_columns,
                             const char* const* table_columns, const GX_SQL_CONSTRUCT_A* sqlc) {
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(create_narrow, handle, NarrowText{view, kMaxTablePart}, num_view_columns,
                   num_table_columns, view_columns, table_columns, sqlc);
}
int32_t GX_table_get_view_definitionW(GX_CONNECTION* handle, const WChar* view_name,
                                      WChar** view_definition) {
  return TRACED(get_definition(handle, view_name, view_definition), ADR(handle), IN(view_name),
                trace::after([&] {
                  trace::write_each("view_definition", view_definition, 1, trace::kOutput);
                }));
}
int32_t GX_table_get_view_definition(GX_CONNECTION* handle, const char* view_name,
                                     char** view_definition) {
  return call_wide(get_definition_narrow, handle, NarrowText{view_name, kMaxTableName},
                   view_definition);
}
void GX_table_free_view_definitionW(WChar* view_definition) {
  TRACED(std::free(view_definition), ADR(view_definition));
}
void GX_table_free_view_definition(char* view_definition) {
  std::free(view_definition);
}
int32_t GX_view_get_base_layer_name(GX_CONNECTION* handle, const WChar* view_name,
                                    WChar* base_lyr_owner_name, WChar* base_lyr_table_name) {
  return TRACED(get_base_layer(handle, view_name, base_lyr_owner_name, base_lyr_table_name),
                ADR(handle), IN(view_name), OUT(base_lyr_owner_name), OUT(base_lyr_table_name));
}

int32_t GX_table_create_mv_viewW(GX_CONNECTION* handle, const WChar* table, const WChar* mv_view) {
  return TRACED(create_version_view(handle, table, mv_view), ADR(handle), IN(table), IN(mv_view));
}
int32_t GX_table_create_mv_view(GX_CONNECTION* handle, const char* table, const char* mv_view) {
  return call_wide(GX_table_create_mv_viewW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_REGISTERED},
                   NarrowText{mv_view, kMaxTablePart});
}
int32_t GX_table_delete_mv_viewW(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(delete_version_view(handle, table), ADR(handle), IN(table));
}
int32_t GX_table_delete_mv_view(GX_CONNECTION* handle, const char* table) {
  return call_wide(GX_table_delete_mv_viewW, handle,
                   NarrowText{table, kMaxTableName, GXE_TABLE_NOT_REGISTERED});
}
int32_t GX_query_create_as_materialized_view(GX_CONNECTION* handle, const WChar* view_name,
                                             const WChar* query) {
  return TRACED(materialize(handle, view_name, query), ADR(handle), IN(view_name), IN(query));
}
