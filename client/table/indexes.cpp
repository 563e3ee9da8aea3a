// Indexes of tables: commands of the server.
#include "client/table/indexes.h"

#include <cstdlib>
#include <memory>
#include <utility>

#include "base/protocol/column_record.h"
#include "base/protocol/registration_record.h"
#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/table_name_checks.h"
#include "client/connection/dbms_id.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/layer/registration.h"
#include "client/table/narrow_forms.h"
#include "client/trace/traced.h"
#include "kob/layer.h"
#include "kob/privileges.h"
#include "kob/registration.h"
#include "kob/table_index.h"

namespace kob {
namespace {

constexpr size_t kMaxKeyword = 31;

int32_t create(GX_CONNECTION* handle, const WChar* table, const WChar* columns, int32_t unique,
               int32_t ascending, const WChar* index, const WChar* keyword) {
  return request(handle, [&](Request& r) {
    constexpr int32_t kLongLists = 81100;
    constexpr size_t kMaxPostgresqlName = 63, kMaxName = 128, kMaxOldList = 32;
    if (!table || !columns || !index) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (view(index).size() > (dbms == kPostgresql ? kMaxPostgresqlName : kMaxName))
      return GXE_INDEX_NAME_TOO_LONG;
    if (!*columns || !*index || view(keyword).size() > kMaxKeyword) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_table_name(table)) return status;
    const int32_t is_unique = unique != 0, is_ascending = ascending != 0;
    if (!r.needs(kLongLists))
      return r.call(Command::TableCreateLongIndex, table, dynamic(columns), is_unique, is_ascending,
                    index, keyword);
    if (view(columns).size() > kMaxOldList) return GXE_INVALID_PARAMETER;
    return r.call(Command::TableCreateIndex, table, columns, is_unique, is_ascending, index,
                  keyword);
  });
}

int32_t create_all(GX_CONNECTION* handle, const WChar* table, int16_t count,
                   const GX_INDEX_DEF* indexes, const WChar* keyword) {
  return request(handle, [&](Request& r) {
    if (!table || !indexes) return GXE_NULL_POINTER;
    if (int32_t status = check_existing_table(table)) return status;
    const Text parameters(view(keyword).substr(0, kMaxKeyword));
    if (count < 1) return GXE_INVALID_PARAMETER;
    for (int16_t i = 0; i < count; ++i)
      if (int32_t status = check_index(r, indexes[i])) return status;
    const auto list = [&](CHANLSYS* channel) {
      return CH_write_index_def(channel, count, indexes);
    };
    return r.call(Command::TableCreateIndexes, table, count, sent(list), parameters.c_str());
  });
}

int32_t create_all_narrow(GX_CONNECTION* handle, const WChar* table, int16_t count,
                          const GX_INDEX_DEF_A* indexes, const WChar* keyword) {
  if (!*table) return GXE_TABLE_NOT_FOUND;
  if (count < 1) return GXE_INVALID_PARAMETER;
  GX_INDEX_DEF* wide = nullptr;
  if (int32_t status =
          for_client(GXS_index_def_array_narrow_to_wide(nullptr, count, indexes, &wide)))
    return status;
  const int32_t status = GX_table_create_indexesW(handle, table, count, wide, keyword);
  free_indexes(count, wide);
  return status;
}

int32_t remove(GX_CONNECTION* handle, const WChar* table, const WChar* index) {
  return request(handle, [&](Request& r) {
    constexpr size_t kMaxIndex = 432;
    if (!index) return GXE_NULL_POINTER;
    if (!*index || view(index).size() > kMaxIndex || view(table).size() > kMaxTableName)
      return GXE_INVALID_PARAMETER;
    if (int32_t status = view(table).empty() ? 0 : GXS_verify_table_name_length(table))
      return status;
    return r.call(Command::TableDeleteIndex, table, index);
  });
}

int32_t describe(GX_CONNECTION* handle, const WChar* table, int16_t* count,
                 GX_INDEX_DEF** indexes) {
  empty_list(count, indexes);
  return any_request(handle, [&](Request& r) {
    if (!table || !count || !indexes) return GXE_NULL_POINTER;
    if (is_blank(table) || view(table).size() > kMaxTableName) return GXE_TABLE_NOT_FOUND;
    if (r.driver()) return r.driver()->describe_indexes(table, count, indexes);
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    const auto read = [&](CHANLSYS* channel) { return CH_read_index_def(channel, count, indexes); };
    const int32_t status = r.call(Command::TableDescribeIndexes, table, received(read));
    if (status) {  // the reader gives an array also when it stopped on the way
      free_indexes(*count, std::exchange(*indexes, nullptr));
      *count = 0;
    }
    return status;
  });
}

int32_t describe_narrow(GX_CONNECTION* handle, const WChar* table, int16_t* count,
                        GX_INDEX_DEF_A** indexes) {
  empty_list(count, indexes);
  if (!table || !count || !indexes) return GXE_NULL_POINTER;
  GX_INDEX_DEF* wide = nullptr;
  if (int32_t status = GX_table_describe_indexesW(handle, table, count, &wide)) return status;
  const int16_t found = *count;
  const int32_t status =
      found > 0 ? GXS_index_def_array_wide_to_narrow(nullptr, found, wide, indexes) : GXE_SUCCESS;
  free_indexes(found, wide);
  if (status) *count = 0;
  return status;
}

// --- Indexes that are built anew ---

// What a table has, from its registration.
int32_t indexes_of(const GX_REGINFO& registration) {
  using enum registration_flag::Flag;
  constexpr std::pair<int64_t, int32_t> kSets[] = {{kRaster, GX_REBUILD_RASTER_INDEX},
                                                   {kLayer, GX_REBUILD_SPATIAL_INDEX},
                                                   {kMultiversion, GX_REBUILD_VERSION_INDEXES},
                                                   {kXml, GX_REBUILD_XML_INDEXES}};
  int32_t mask = 0;
  for (const auto& [flag, set] : kSets)
    if (registration.object_flags & flag) mask |= set;
  return mask;
}

// A table that the engine does not know has only what the DBMS gives it, which is asked for with 0.
int32_t check_unregistered(GX_CONNECTION* handle, const WChar* table, int32_t mask) {
  constexpr int32_t kAny =
      GX_SELECT_PRIVILEGE | GX_UPDATE_PRIVILEGE | GX_INSERT_PRIVILEGE | GX_DELETE_PRIVILEGE;
  int32_t permissions = 0;
  if (int32_t status = GX_table_get_permissionsW(handle, table, &permissions)) return status;
  if (!(permissions & kAny)) return GXE_NO_PERMISSION;
  return mask == GX_REBUILD_ALL_INDEXES ? GXE_SUCCESS : GXE_INVALID_REBUILD_MASK;
}

int32_t rebuild(Request& r, const WChar* table, int32_t mask, GX_REGINFO* registration) {
  constexpr int32_t kFirstRelease = 90000, kAllSets = 0x1f;
  if (int32_t status = r.needs(kFirstRelease)) return status;
  mask &= kAllSets;
  if (!mask) return GXE_INVALID_REBUILD_MASK;
  const int32_t found = GX_registration_get_infoW(r.handle(), table, registration);
  if (found == GXE_TABLE_NOT_REGISTERED) {
    const int32_t status = check_unregistered(r.handle(), table, mask);
    return status ? status : r.call(Command::TableRebuildIndex, table, int32_t{0});
  }
  if (found) return found;
  const int32_t there = indexes_of(*registration);
  if (mask & ~(there | GX_REBUILD_ALL_INDEXES)) return GXE_INVALID_REBUILD_MASK;
  if (mask & GX_REBUILD_ALL_INDEXES) mask |= there;
  if (r.needs(kWideIds) && registration->minimum_id > UINT32_MAX) return GXE_OVERFLOW_32BIT;
  return r.call(Command::TableRebuildIndex, table, mask, sent([&](CHANLSYS* channel) {
                  return CH_write_registration(channel, registration);
                }));
}

int32_t rebuild(GX_CONNECTION* handle, const WChar* table, int32_t mask) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    GX_REGINFO registration = new_registration();
    return rebuild(r, table, mask, &registration);
  });
}

int32_t change_recursive(GX_CONNECTION* handle, Command command, const WChar* table, int32_t type) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_table_name(table)) return status;
    return type ? GXE_INVALID_PARAMETER : r.call(command, table, int16_t{0});
  });
}

}  // namespace

int32_t check_index_name(const Request& r, const WChar* name) {
  constexpr size_t kMaxName = 302, kMaxOldName = 159;
  const size_t length = view(name).size();
  return length < 1 || length > (r.needs(kLongNames) ? kMaxOldName : kMaxName)
             ? GXE_INVALID_PARAMETER
             : GXE_SUCCESS;
}

int32_t check_index_columns(const Request& r, int16_t count, const WChar* const* columns,
                            const int32_t* ascending) {
  if (!ascending) return GXE_NULL_POINTER;
  if (count < 1 || !columns) return GXE_INVALID_PARAMETER;
  for (int16_t i = 0; i < count; ++i)
    if (GXS_verify_column_name_length(columns[i], r.connection().column_names.dbms))
      return GXE_INVALID_PARAMETER;
  return GXE_SUCCESS;
}

}  // namespace kob

using namespace kob;

int32_t GX_table_create_indexW(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                               int32_t unique, int32_t ascending, const WChar* index_name,
                               const WChar* config_keyword) {
  return TRACED(create(handle, table, column, unique, ascending, index_name, config_keyword),
                ADR(handle), IN(table), IN(column), IN_AS(bool, unique), IN_AS(bool, ascending),
                IN(index_name), IN(config_keyword));
}
int32_t GX_table_create_index(GX_CONNECTION* handle, const char* table, const char* column,
                              int32_t unique, int32_t ascending, const char* index_name,
                              const char* config_keyword) {
  return call_wide(GX_table_create_indexW, handle, NarrowText{table, kMaxTablePart},
                   NarrowText{column, 2047}, unique, ascending, NarrowText{index_name, 302},
                   NarrowText{config_keyword, kMaxKeyword});
}
int32_t GX_table_create_indexesW(GX_CONNECTION* handle, const WChar* table, int16_t num_indexes,
                                 const GX_INDEX_DEF* index_defs, const WChar* config_keyword) {
  return TRACED(create_all(handle, table, num_indexes, index_defs, config_keyword), ADR(handle),
                IN(table), IN(num_indexes), IN_EACH(index_defs, num_indexes), IN(config_keyword));
}
int32_t GX_table_create_indexes(GX_CONNECTION* handle, const char* table, int16_t num_indexes,
                                const GX_INDEX_DEF_A* index_defs, const char* config_keyword) {
  if (int32_t status = check_handle(handle)) return status;
  if (!table || !index_defs) return told_by(handle, GXE_NULL_POINTER);
  return call_wide(create_all_narrow, handle, NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   num_indexes, index_defs, NarrowText{config_keyword});
}

int32_t GX_table_delete_indexW(GX_CONNECTION* handle, const WChar* table, const WChar* index) {
  return TRACED(remove(handle, table, index), ADR(handle), IN(table), IN(index));
}
int32_t GX_table_delete_index(GX_CONNECTION* handle, const char* table, const char* index) {
  return call_wide(GX_table_delete_indexW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{index, 432});
}

int32_t GX_table_describe_indexesW(GX_CONNECTION* handle, const WChar* table, int16_t* num_indexes,
                                   GX_INDEX_DEF** index_defs) {
  return TRACED(describe(handle, table, num_indexes, index_defs), ADR(handle), IN(table),
                OUT(num_indexes), OUT_EACH(*index_defs, *num_indexes));
}
int32_t GX_table_describe_indexes(GX_CONNECTION* handle, const char* table, int16_t* num_indexes,
                                  GX_INDEX_DEF_A** index_defs) {
  return call_wide(describe_narrow, handle, NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   num_indexes, index_defs);
}
void GX_table_free_index_descriptionsW(int32_t count, GX_INDEX_DEF* index_defs) {
  TRACED(free_indexes(count, index_defs), IN(count), ADR(index_defs));
}
void GX_table_free_index_descriptions(int32_t count, GX_INDEX_DEF_A* index_defs) {
  free_indexes(count, index_defs);
}

int32_t GX_table_rebuild_indexW(GX_CONNECTION* handle, const WChar* table, int32_t index_mask) {
  return TRACED(rebuild(handle, table, index_mask), ADR(handle), IN(table), IN(index_mask));
}
int32_t GX_table_rebuild_index(GX_CONNECTION* handle, const char* table, int32_t index_mask) {
  return call_wide(GX_table_rebuild_indexW, handle, NarrowText{table, kMaxTableName}, index_mask);
}
int32_t GX_table_create_recursive_indexes(GX_CONNECTION* handle, const WChar* table,
                                          int32_t set_type) {
  return TRACED(change_recursive(handle, Command::TableCreateRecursiveIndexes, table, set_type),
                ADR(handle), IN(table), IN(set_type));
}
int32_t GX_table_delete_recursive_indexes(GX_CONNECTION* handle, const WChar* table,
                                          int32_t set_type) {
  return TRACED(change_recursive(handle, Command::TableDeleteRecursiveIndexes, table, set_type),
                ADR(handle), IN(table), IN(set_type));
}
