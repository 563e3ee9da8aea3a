/* Metadata entries: notes on tables and on the instance, each a property with its value. */
#ifndef KOB_METADATA_H
#define KOB_METADATA_H

#include "kob/date.h"
#include "kob/types.h"

typedef struct GX_METADATAINFO {
  char tag[4];
  int32_t record_id;
  WChar object_name[160];
  WChar object_database[129];
  WChar object_owner[129];
  int32_t object_type;
  WChar class_name[32];
  WChar property[32];
  WChar value[255];
  WChar description[65];
  uint32_t date; /* of the last change, seconds since 1970 */
} GX_METADATAINFO;
GX_RECORD_SIZE(GX_METADATAINFO, 1620);

/* What an entry describes. */
enum { GX_METADATA_TABLE = 1, GX_METADATA_INSTANCE = 4 };

GX_API int32_t GX_metadatainfo_create(GX_METADATAINFO** metadata_record);
GX_API int32_t GX_metadatainfo_duplicate(const GX_METADATAINFO* src_metadata_record,
                                         GX_METADATAINFO* tgt_metadata_record);
GX_API void GX_metadatainfo_free(GX_METADATAINFO* metadata_record);

/* The server gives id, owner and date, which is in local time. */
GX_API int32_t GX_metadatainfo_get_id(const GX_METADATAINFO* metadata_record, int32_t* id);
GX_API int32_t GX_metadatainfo_get_object_type(const GX_METADATAINFO* metadata_record,
                                               int32_t* object_type);
GX_API int32_t GX_metadatainfo_set_object_type(GX_METADATAINFO* metadata_record,
                                               int32_t object_type);
GX_API int32_t GX_metadatainfo_get_date(const GX_METADATAINFO* metadata_record, GX_TM* date);

/* Buffers: qualified object name 420, owner 129, class 32, property 32, value 255, description 65.
 */
GX_API int32_t GX_metadatainfo_get_object_nameW(const GX_METADATAINFO* metadata_record,
                                                WChar* object_name);
GX_API int32_t GX_metadatainfo_get_object_ownerW(const GX_METADATAINFO* metadata_record,
                                                 WChar* object_owner);
GX_API int32_t GX_metadatainfo_get_classnameW(const GX_METADATAINFO* metadata_record,
                                              WChar* classname);
GX_API int32_t GX_metadatainfo_get_propertyW(const GX_METADATAINFO* metadata_record,
                                             WChar* property);
GX_API int32_t GX_metadatainfo_get_valueW(const GX_METADATAINFO* metadata_record, WChar* value);
GX_API int32_t GX_metadatainfo_get_descriptionW(const GX_METADATAINFO* metadata_record,
                                                WChar* description);
GX_API int32_t GX_metadatainfo_get_object_name(const GX_METADATAINFO* metadata_record,
                                               char* object_name);
GX_API int32_t GX_metadatainfo_get_object_owner(const GX_METADATAINFO* metadata_record,
                                                char* object_owner);
GX_API int32_t GX_metadatainfo_get_classname(const GX_METADATAINFO* metadata_record,
                                             char* classname);
GX_API int32_t GX_metadatainfo_get_property(const GX_METADATAINFO* metadata_record, char* property);
GX_API int32_t GX_metadatainfo_get_value(const GX_METADATAINFO* metadata_record, char* value);
GX_API int32_t GX_metadatainfo_get_description(const GX_METADATAINFO* metadata_record,
                                               char* description);

GX_API int32_t GX_metadatainfo_set_object_nameW(GX_METADATAINFO* metadata_record,
                                                const WChar* object_name);
GX_API int32_t GX_metadatainfo_set_classnameW(GX_METADATAINFO* metadata_record,
                                              const WChar* classname);
GX_API int32_t GX_metadatainfo_set_propertyW(GX_METADATAINFO* metadata_record,
                                             const WChar* property);
GX_API int32_t GX_metadatainfo_set_valueW(GX_METADATAINFO* metadata_record, const WChar* value);
GX_API int32_t GX_metadatainfo_set_descriptionW(GX_METADATAINFO* metadata_record,
                                                const WChar* description);
GX_API int32_t GX_metadatainfo_set_object_name(GX_METADATAINFO* metadata_record,
                                               const char* object_name);
GX_API int32_t GX_metadatainfo_set_classname(GX_METADATAINFO* metadata_record,
                                             const char* classname);
GX_API int32_t GX_metadatainfo_set_property(GX_METADATAINFO* metadata_record, const char* property);
GX_API int32_t GX_metadatainfo_set_value(GX_METADATAINFO* metadata_record, const char* value);
GX_API int32_t GX_metadatainfo_set_description(GX_METADATAINFO* metadata_record,
                                               const char* description);

/* Entries of a table. All of them are stored, changed or deleted, or none. What is stored gets its
 * id in the store, not in the caller's record: a list tells it. A record without an id alters all
 * entries with its class and property, and gives GXE_METADATA_NOT_FOUND without any. */
GX_API int32_t GX_table_metadata_addW(GX_CONNECTION* handle, const WChar* table,
                                      int32_t record_count, GX_METADATAINFO** metadata_records);
GX_API int32_t GX_table_metadata_alterW(GX_CONNECTION* handle, const WChar* table,
                                        int32_t record_count, GX_METADATAINFO** metadata_records);
GX_API int32_t GX_table_metadata_deleteW(GX_CONNECTION* handle, const WChar* table,
                                         int32_t record_count, const int32_t* record_id_list);
GX_API int32_t GX_table_metadata_delete_whereW(GX_CONNECTION* handle, const WChar* table,
                                               const WChar* where_clause);
GX_API int32_t GX_table_metadata_get_info_listW(GX_CONNECTION* handle, const WChar* table,
                                                GX_METADATAINFO*** metadata_list,
                                                int32_t* record_count);
GX_API int32_t GX_table_metadata_add(GX_CONNECTION* handle, const char* table, int32_t record_count,
                                     GX_METADATAINFO** metadata_records);
GX_API int32_t GX_table_metadata_alter(GX_CONNECTION* handle, const char* table,
                                       int32_t record_count, GX_METADATAINFO** metadata_records);
GX_API int32_t GX_table_metadata_delete(GX_CONNECTION* handle, const char* table,
                                        int32_t record_count, const int32_t* record_id_list);
GX_API int32_t GX_table_metadata_delete_where(GX_CONNECTION* handle, const char* table,
                                              const char* where_clause);
GX_API int32_t GX_table_metadata_get_info_list(GX_CONNECTION* handle, const char* table,
                                               GX_METADATAINFO*** metadata_list,
                                               int32_t* record_count);

/* Any entry. A clause names the fields of the record. Lists are null when there is nothing in them,
 * and are given back as a whole. */
GX_API int32_t GX_metadata_get_info_by_id(GX_CONNECTION* handle, int32_t record_id,
                                          GX_METADATAINFO* metadata_record);
GX_API int32_t GX_metadata_get_info_listW(GX_CONNECTION* handle, const WChar* where_clause,
                                          GX_METADATAINFO*** metadata_list, int32_t* record_count);
GX_API int32_t GX_metadata_get_info_list(GX_CONNECTION* handle, const char* where_clause,
                                         GX_METADATAINFO*** metadata_list, int32_t* record_count);
GX_API void GX_metadata_free_info_list(int32_t record_count, GX_METADATAINFO** metadata_list);
GX_API void GX_table_metadata_free_info_list(int32_t record_count, GX_METADATAINFO** metadata_list);

/* Entries of the instance. */
GX_API int32_t GX_connection_instance_metadata_add(GX_CONNECTION* handle, int32_t record_count,
                                                   GX_METADATAINFO** metadata_records);
GX_API int32_t GX_connection_instance_metadata_alter(GX_CONNECTION* handle, int32_t record_count,
                                                     GX_METADATAINFO** metadata_records);
GX_API int32_t GX_connection_instance_metadata_delete(GX_CONNECTION* handle, int32_t record_count,
                                                      const int32_t* record_id_list);
GX_API int32_t GX_connection_instance_metadata_get_info_listW(GX_CONNECTION* handle,
                                                              const WChar* where_clause,
                                                              GX_METADATAINFO*** metadata_list,
                                                              int32_t* record_count);
GX_API int32_t GX_connection_instance_metadata_get_info_list(GX_CONNECTION* handle,
                                                             const char* where_clause,
                                                             GX_METADATAINFO*** metadata_list,
                                                             int32_t* record_count);
GX_API void GX_connection_instance_metadata_free_info_list(int32_t record_count,
                                                           GX_METADATAINFO** metadata_list);

#endif
