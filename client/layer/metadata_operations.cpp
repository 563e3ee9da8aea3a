// Metadata entries on the server: added, changed, deleted and read.
#include <algorithm>
#include <utility>

#include "base/protocol/metadata_record.h"
#include "base/system/empty_list.h"
#include "base/system/record_tags.h"
#include "base/system/table_name_checks.h"
#include "client/connection/no_server.h"
#include "client/layer/record_requests.h"
#include "client/trace/traced.h"

namespace kob {
namespace {

using Entry = GX_METADATAINFO;
constexpr RecordReaders<Entry> kReaders = {CH_read_metadata_list, CH_read_metadata};

int32_t check_array(int32_t count, const void* array) {
  if (count < 1) return GXE_INVALID_PARAMETER;
  return array ? GXE_SUCCESS : GXE_NULL_POINTER;
}
int32_t check_entries(int32_t count, Entry* const* entries) {
  int32_t status = check_array(count, entries);
  for (int32_t i = 0; !status && i < count; ++i) status = record::check(entries[i]);
  return status;
}

auto sent_entries(int32_t count, Entry* const* entries) {
  return sent([=](CHANLSYS* channel) {
    int32_t status = GXE_SUCCESS;
    for (int32_t i = 0; !status && i < count; ++i) status = CH_write_metadata(channel, entries[i]);
    return status;
  });
}
auto sent_ids(int32_t count, const int32_t* ids) {
  return sent([=](CHANLSYS* channel) { return CH_write_long_array(channel, ids, count); });
}

int32_t store(GX_CONNECTION* handle, Command command, const WChar* table, int32_t count,
              Entry* const* entries) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_existing_table(table)) return status;
    if (int32_t status = check_entries(count, entries)) return status;
    return r.call(command, table, count, sent_entries(count, entries));
  });
}

int32_t remove(GX_CONNECTION* handle, const WChar* table, int32_t count, const int32_t* ids) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_existing_table(table)) return status;
    if (int32_t status = check_array(count, ids)) return status;
    return r.call(Command::TableMetadataDelete, table, count, sent_ids(count, ids));
  });
}

int32_t remove_where(GX_CONNECTION* handle, const WChar* table, const WChar* where) {
  return request(handle, [&](Request& r) {
    if (int32_t status = check_existing_table(table)) return status;
    return r.call(Command::TableMetadataDeleteWhere, table, dynamic(where ? where : u""));
  });
}

int32_t list_table(GX_CONNECTION* handle, const WChar* table, Entry*** list, int32_t* count) {
  empty_list(count, list);
  return any_request(handle, [&](Request& r) {
    if (int32_t status = check_existing_table(table)) return status;
    if (!list || !count) return GXE_NULL_POINTER;
    return r.driver() ? r.driver()->get_metadata_list(list, count)
                      : get_list(r, kReaders, list, count, Command::TableMetadataGetList, table);
  });
}

int32_t get_by_id(GX_CONNECTION* handle, int32_t id, Entry* entry) {
  return request(handle, [&](Request& r) {
    if (int32_t status = record::check(entry)) return status;
    if (id < 1) return GXE_INVALID_RECORD_ID;
    return r.call(Command::MetadataGetById, id,
                  received([&](CHANLSYS* channel) { return CH_read_metadata(channel, entry); }));
  });
}

int32_t list_where(GX_CONNECTION* handle, const WChar* where, Entry*** list, int32_t* count) {
  empty_list(count, list);
  return request(handle, [&](Request& r) {
    if (!list || !count) return GXE_NULL_POINTER;
    return get_list(r, kReaders, list, count, Command::MetadataGetList,
                    dynamic(where ? where : u""));
  });
}

// --- The instance ---

int32_t store_instance(GX_CONNECTION* handle, Command command, int32_t count,
                       Entry* const* entries) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_entries(count, entries);
    return status ? status : r.call(command, count, sent_entries(count, entries));
  });
}

int32_t remove_instance(GX_CONNECTION* handle, int32_t count, const int32_t* ids) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_array(count, ids);
    return status ? status
                  : r.call(Command::ConnectionInstanceMetadataDelete, count, sent_ids(count, ids));
  });
}

int32_t list_instance(GX_CONNECTION* handle, const WChar* where, Entry*** list, int32_t* count) {
  return request(handle, [&](Request&) {
    Text condition = u"object_type=4 ";
    if (!view(where).empty()) condition.append(u"and (").append(where).append(u") ");
    const int32_t status = GX_metadata_get_info_listW(handle, condition.c_str(), list, count);
    if (status || !*list) return status;
    // A clause that closes the parenthesis gets no entries of tables either.
    Entry** const end = std::remove_if(*list, *list + *count, [](const Entry* entry) {
      return entry->object_type != GX_METADATA_INSTANCE;
    });
    *count = static_cast<int32_t>(end - *list);
    if (*count == 0) std::free(std::exchange(*list, nullptr));
    return status;
  });
}

// --- Functions without W ---

template <class Call, class... Texts>
int32_t call_with_table(GX_CONNECTION* handle, const char* table, Call&& wide_twin,
                        Texts... texts) {
  if (int32_t status = check_handle(handle, kAnyConnection)) return status;
  return call_wide(wide_twin, NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND},
                   NarrowText{texts}...);
}

void free_list(int32_t count, Entry** list) {
  if (count > 0) std::free(list);
}

}  // namespace
}  // namespace kob

using namespace kob;

#define SHOW_LIST                                                                       \
  OUT(record_count), trace::after([&] {                                                 \
    trace::write_each("*metadata_list", *metadata_list, *record_count, trace::kOutput); \
  })

#define STORE(name, command)                                                                       \
  int32_t GX_table_metadata_##name##W(GX_CONNECTION* handle, const WChar* table,                   \
                                      int32_t record_count, GX_METADATAINFO** metadata_records) {  \
    return TRACED_AS("GX_table_metadata_" #name,                                                   \
                     store(handle, Command::command, table, record_count, metadata_records),       \
                     ADR(handle), IN(table), IN(record_count),                                     \
                     IN_EACH(metadata_records, record_count));                                     \
  }                                                                                                \
  int32_t GX_table_metadata_##name(GX_CONNECTION* handle, const char* table, int32_t record_count, \
                                   GX_METADATAINFO** metadata_records) {                           \
    return call_with_table(handle, table, [&](auto wide) {                                         \
      return GX_table_metadata_##name##W(handle, wide, record_count, metadata_records);            \
    });                                                                                            \
  }
STORE(add, TableMetadataAdd)
STORE(alter, TableMetadataAlter)

int32_t GX_table_metadata_deleteW(GX_CONNECTION* handle, const WChar* table, int32_t record_count,
                                  const int32_t* record_id_list) {
  return TRACED(remove(handle, table, record_count, record_id_list), ADR(handle), IN(table),
                IN(record_count), IN_EACH(record_id_list, record_count));
}
int32_t GX_table_metadata_delete(GX_CONNECTION* handle, const char* table, int32_t record_count,
                                 const int32_t* record_id_list) {
  return call_with_table(handle, table, [&](auto wide) {
    return GX_table_metadata_deleteW(handle, wide, record_count, record_id_list);
  });
}

int32_t GX_table_metadata_delete_whereW(GX_CONNECTION* handle, const WChar* table,
                                        const WChar* where_clause) {
  return TRACED(remove_where(handle, table, where_clause), ADR(handle), IN(table),
                IN(where_clause));
}
int32_t GX_table_metadata_delete_where(GX_CONNECTION* handle, const char* table,
                                       const char* where_clause) {
  return call_with_table(
      handle, table,
      [&](auto wide, auto where) { return GX_table_metadata_delete_whereW(handle, wide, where); },
      where_clause);
}

int32_t GX_table_metadata_get_info_listW(GX_CONNECTION* handle, const WChar* table,
                                         GX_METADATAINFO*** metadata_list, int32_t* record_count) {
  return TRACED(list_table(handle, table, metadata_list, record_count), ADR(handle), IN(table),
                SHOW_LIST);
}
int32_t GX_table_metadata_get_info_list(GX_CONNECTION* handle, const char* table,
                                        GX_METADATAINFO*** metadata_list, int32_t* record_count) {
  empty_list(record_count, metadata_list);
  return call_with_table(handle, table, [&](auto wide) {
    return GX_table_metadata_get_info_listW(handle, wide, metadata_list, record_count);
  });
}

int32_t GX_metadata_get_info_by_id(GX_CONNECTION* handle, int32_t record_id,
                                   GX_METADATAINFO* metadata_record) {
  return TRACED(get_by_id(handle, record_id, metadata_record), ADR(handle), IN(record_id),
                OUT(metadata_record));
}
int32_t GX_metadata_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                   GX_METADATAINFO*** metadata_list, int32_t* record_count) {
  return TRACED(list_where(handle, where_clause, metadata_list, record_count), ADR(handle),
                IN(where_clause), SHOW_LIST);
}
int32_t GX_metadata_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                                  GX_METADATAINFO*** metadata_list, int32_t* record_count) {
  empty_list(record_count, metadata_list);
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(GX_metadata_get_info_listW, handle, NarrowText{where_clause}, metadata_list,
                   record_count);
}
void GX_metadata_free_info_list(int32_t record_count, GX_METADATAINFO** metadata_list) {
  TRACED(free_list(record_count, metadata_list), IN(record_count), ADR(metadata_list));
}
void GX_table_metadata_free_info_list(int32_t record_count, GX_METADATAINFO** metadata_list) {
  TRACED(free_list(record_count, metadata_list), IN(record_count), ADR(metadata_list));
}

#define STORE_INSTANCE(name, command)                                                          \
  int32_t GX_connection_instance_metadata_##name(GX_CONNECTION* handle, int32_t record_count,  \
                                                 GX_METADATAINFO** metadata_records) {         \
    return TRACED_AS("GX_connection_instance_metadata_" #name,                                 \
                     store_instance(handle, Command::command, record_count, metadata_records), \
                     ADR(handle), IN(record_count), IN_EACH(metadata_records, record_count));  \
  }
STORE_INSTANCE(add, ConnectionInstanceMetadataAdd)
STORE_INSTANCE(alter, ConnectionInstanceMetadataAlter)

int32_t GX_connection_instance_metadata_delete(GX_CONNECTION* handle, int32_t record_count,
                                               const int32_t* record_id_list) {
  return TRACED(remove_instance(handle, record_count, record_id_list), ADR(handle),
                IN(record_count), IN_EACH(record_id_list, record_count));
}
int32_t GX_connection_instance_metadata_get_info_listW(GX_CONNECTION* handle,
                                                       const WChar* where_clause,
                                                       GX_METADATAINFO*** metadata_list,
                                                       int32_t* record_count) {
  empty_list(record_count, metadata_list);
  return trace::detail::guarded(
      [&] { return list_instance(handle, where_clause, metadata_list, record_count); });
}
int32_t GX_connection_instance_metadata_get_info_list(GX_CONNECTION* handle,
                                                      const char* where_clause,
                                                      GX_METADATAINFO*** metadata_list,
                                                      int32_t* record_count) {
  empty_list(record_count, metadata_list);
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(GX_connection_instance_metadata_get_info_listW, handle, NarrowText{where_clause},
                   metadata_list, record_count);
}
void GX_connection_instance_metadata_free_info_list(int32_t record_count,
                                                    GX_METADATAINFO** metadata_list) {
  GX_metadata_free_info_list(record_count, metadata_list);
}
