// Tables on the server: renamed, commented, moved, forgotten.
#include "base/system/dbms.h"
#include "base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/table.h"

namespace kob {
namespace {

constexpr size_t kCommentRoom = 5000;

int32_t rename(GX_CONNECTION* handle, const WChar* old_name, const WChar* new_name) {
  return request(handle, [&](Request& r) {
    if (!old_name || !new_name) return GXE_NULL_POINTER;
    for (const WChar* name : {old_name, new_name}) {
      if (is_blank(name) || view(name).size() > kMaxTableName) return GXE_TABLE_NOT_FOUND;
      if (int32_t status = GXS_verify_table_name_length(name)) return status;
    }
    return changes_tables(r, {old_name, new_name},
                          r.call(Command::TableRename, old_name, new_name));
  });
}

int32_t get_comment(GX_CONNECTION* handle, const WChar* table, WChar* comment) {
  return request(handle, [&](Request& r) {
    if (!table || !comment) return GXE_NULL_POINTER;
    const int32_t status = check_table_name(table);
    return status ? status
                  : r.call(Command::TableGetComment, table, received([&](CHANLSYS* channel) {
                             return CH_read_safe_string(channel, comment, kCommentRoom - 1);
                           }));
  });
}

int32_t set_comment(GX_CONNECTION* handle, const WChar* table, const WChar* comment) {
  return request(handle, [&](Request& r) {
    if (!table || !comment) return GXE_NULL_POINTER;
    if (view(comment).size() >= kCommentRoom) return GXE_INVALID_PARAMETER;
    const int32_t status = check_table_name(table);
    return status ? status : r.call(Command::TableSetComment, table, comment);
  });
}

int32_t alter_schema(GX_CONNECTION* handle, const WChar* table, const WChar* schema) {
  return request(handle, [&](Request& r) {
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms != kSqlServer) return GXE_DBMS_UNSUPPORTED;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    if (!schema) return GXE_NULL_POINTER;
    if (view(schema).size() > kMaxOwnerPart) return GXE_INVALID_PARAMETER;
    return r.call(Command::TableSchemaAlter, table, schema);
  });
}

int32_t clear_caches(GX_CONNECTION* handle, const WChar* table) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    if (connection_hooks.forget_layers) connection_hooks.forget_layers(handle);
    return changes_tables(r, {table}, r.call(Command::TableClearCaches, table));
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_table_renameW(GX_CONNECTION* handle, const WChar* old_name, const WChar* new_name) {
  return TRACED(rename(handle, old_name, new_name), ADR(handle), IN(old_name), IN(new_name));
}
int32_t GX_table_rename(GX_CONNECTION* handle, const char* old_name, const char* new_name) {
  return call_wide(GX_table_renameW, handle,
                   NarrowText{old_name, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   NarrowText{new_name, kMaxTableName, GXE_TABLE_NOT_FOUND});
}

int32_t GX_table_get_comment(GX_CONNECTION* handle, const WChar* table, WChar* comment) {
  return TRACED(get_comment(handle, table, comment), ADR(handle), IN(table), OUT(comment));
}
int32_t GX_table_set_comment(GX_CONNECTION* handle, const WChar* table, const WChar* comment) {
  return TRACED(set_comment(handle, table, comment), ADR(handle), IN(table), IN(comment));
}
int32_t GX_table_schema_alter(GX_CONNECTION* handle, const WChar* qualified_table,
                              const WChar* new_schema) {
  return TRACED(alter_schema(handle, qualified_table, new_schema), ADR(handle), IN(qualified_table),
                IN(new_schema));
}
int32_t GX_table_clear_caches(GX_CONNECTION* handle, const WChar* table) {
  return TRACED(clear_caches(handle, table), ADR(handle), IN(table));
}
