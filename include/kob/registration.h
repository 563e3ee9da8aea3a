/* Tables that are registered with the engine. */
#ifndef KOB_REGISTRATION_H
#define KOB_REGISTRATION_H

#include "kob/date.h"
#include "kob/types.h"

typedef struct GX_REGINFO {
  char tag[4]; /* "ReG" */
  int32_t reg_id;
  WChar database[129];
  WChar owner[129];
  WChar table_name[160];
  WChar rowid_column[129];
  WChar description[65];
  int64_t object_flags;
  uint32_t registration_date; /* seconds since 1970 */
  int32_t privileges;
  WChar config_keyword[32];
  uint64_t minimum_id;
  WChar imv_view_name[160];
} GX_REGINFO;
GX_RECORD_SIZE(GX_REGINFO, 1640);
GX_FIELD_AT(GX_REGINFO, object_flags, 1232);
GX_FIELD_AT(GX_REGINFO, minimum_id, 1312);

/* A table that keeps several branches. */
typedef struct GX_MULTIBRANCHTABLE {
  char tag[4]; /* "MbT" */
  int32_t registration_id;
  double start_moment; /* OLE date */
  uint64_t behavior_map[2];
} GX_MULTIBRANCHTABLE;
GX_RECORD_SIZE(GX_MULTIBRANCHTABLE, 32);

/* A row by its table and id. */
typedef struct GX_TABLE_ROWID {
  int64_t object_id;
  int32_t registration_id;
} GX_TABLE_ROWID;
GX_RECORD_SIZE(GX_TABLE_ROWID, 16);

/* Who gives the row ids of a table. In PostgreSQL it has none any more when another program has
 * dropped their column, and goes on without. 4 and 5 are the first two for ids of 64 bits, for a
 * table that gets more than some 100 million rows in its life: GX_registration_alter changes to
 * them at any time. */
enum {
  GX_REGISTRATION_ROW_ID_COLUMN_TYPE_KOB = 1,
  GX_REGISTRATION_ROW_ID_COLUMN_TYPE_USER = 2,
  GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE = 3
};

/* Free ignores null. Duplicate copies onto a live record. */
GX_API int32_t GX_reginfo_create(GX_REGINFO** registration);
GX_API int32_t GX_reginfo_duplicate(const GX_REGINFO* src_reginfo, GX_REGINFO* tgt_reginfo);
GX_API void GX_reginfo_free(GX_REGINFO* registration);

/* 1 or 0; 0 also for what is no live record. */
GX_API int32_t GX_reginfo_allow_rowlocks(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_allows_interioredits(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_allows_undo_redo(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_has_layer(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_has_locator(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_has_raster(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_has_replica_cols(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_has_track_last_edit_time(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_has_xml(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_archiving(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_base_save(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_hidden(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_history(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_in_load_mode(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_multibranch(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_multiversion(const GX_REGINFO* registration);
GX_API int32_t GX_reginfo_is_view(const GX_REGINFO* registration);

/* Anything but 0 switches on. Locators are not supported. */
/* Base save, interior edits and replica columns are marks for applications, which servers keep. */
GX_API int32_t GX_reginfo_set_base_save(GX_REGINFO* registration, int32_t is_base_save);
GX_API int32_t GX_reginfo_set_has_replica_cols(GX_REGINFO* registration, int32_t has_replica_cols);
GX_API int32_t GX_reginfo_set_hidden(GX_REGINFO* registration, int32_t is_hidden);
GX_API int32_t GX_reginfo_set_interioredits(GX_REGINFO* registration, int32_t interioredits_ok);
GX_API int32_t GX_reginfo_set_load_mode(GX_REGINFO* registration, int32_t is_in_load_mode);
GX_API int32_t GX_reginfo_set_locator(GX_REGINFO* registration, int32_t has_locator);
GX_API int32_t GX_reginfo_set_multibranch(GX_REGINFO* registration, int32_t is_multibranch);
GX_API int32_t GX_reginfo_set_multiversion(GX_REGINFO* registration, int32_t is_multiversion);
GX_API int32_t GX_reginfo_set_rowlocks(GX_REGINFO* registration, int32_t allow_row_lock);
GX_API int32_t GX_reginfo_set_track_last_edit_time(GX_REGINFO* registration,
                                                   int32_t track_last_edit_time);
GX_API int32_t GX_reginfo_set_view(GX_REGINFO* registration, int32_t is_view);

GX_API int32_t GX_reginfo_get_id(const GX_REGINFO* registration, int32_t* reg_id);
GX_API int32_t GX_reginfo_get_access(const GX_REGINFO* registration, int32_t* privileges);
/* In local time. */
GX_API int32_t GX_reginfo_get_reg_date(const GX_REGINFO* registration, GX_TM* reg_date);
/* 0 while the engine does not give the row ids. */
GX_API int32_t GX_reginfo_get_minimum_id(const GX_REGINFO* registration, uint32_t* minimum_id);
GX_API int32_t GX_reginfo_get_minimum_id64(const GX_REGINFO* registration, uint64_t* minimum_id);
GX_API int32_t GX_reginfo_set_minimum_id(GX_REGINFO* registration, uint32_t minimum_id);
GX_API int32_t GX_reginfo_set_minimum_id64(GX_REGINFO* registration, uint64_t minimum_id);
GX_API int32_t GX_reginfo_get_rowid_allocation(const GX_REGINFO* registration, int32_t* method);
GX_API int32_t GX_reginfo_set_rowid_allocation(GX_REGINFO* registration, int32_t method);
/* The id is 1 or 1001; only 1001 has flags. */
GX_API int32_t GX_reginfo_get_application_id(const GX_REGINFO* registration,
                                             int32_t* application_id, int32_t* flag_a,
                                             int32_t* flag_b);
GX_API int32_t GX_reginfo_set_application_id(GX_REGINFO* registration, int32_t application_id,
                                             int32_t flag_a, int32_t flag_b);

/* Buffers: keyword 32, description 65, view 160, qualified table name 420, row-id column 129. */
GX_API int32_t GX_reginfo_get_creation_keywordW(const GX_REGINFO* registration,
                                                WChar* config_keyword);
GX_API int32_t GX_reginfo_set_creation_keywordW(GX_REGINFO* registration,
                                                const WChar* config_keyword);
GX_API int32_t GX_reginfo_get_descriptionW(const GX_REGINFO* registration, WChar* description);
GX_API int32_t GX_reginfo_set_descriptionW(GX_REGINFO* registration, const WChar* description);
GX_API int32_t GX_reginfo_get_mv_view_nameW(const GX_REGINFO* registration, WChar* mv_view_name);
GX_API int32_t GX_reginfo_get_table_nameW(const GX_REGINFO* registration, WChar* table_name);
GX_API int32_t GX_reginfo_set_table_nameW(GX_REGINFO* registration, const WChar* table_name);
GX_API int32_t GX_reginfo_get_rowid_columnW(const GX_REGINFO* registration, WChar* rowid_column,
                                            int32_t* type);
GX_API int32_t GX_reginfo_set_rowid_columnW(GX_REGINFO* registration, const WChar* rowid_column,
                                            int32_t type);
GX_API int32_t GX_reginfo_get_creation_keyword(const GX_REGINFO* registration,
                                               char* config_keyword);
GX_API int32_t GX_reginfo_set_creation_keyword(GX_REGINFO* registration,
                                               const char* config_keyword);
GX_API int32_t GX_reginfo_get_description(const GX_REGINFO* registration, char* description);
GX_API int32_t GX_reginfo_set_description(GX_REGINFO* registration, const char* description);
GX_API int32_t GX_reginfo_get_mv_view_name(const GX_REGINFO* registration, char* mv_view_name);
GX_API int32_t GX_reginfo_get_table_name(const GX_REGINFO* registration, char* table_name);
GX_API int32_t GX_reginfo_set_table_name(GX_REGINFO* registration, const char* table_name);
GX_API int32_t GX_reginfo_get_rowid_column(const GX_REGINFO* registration, char* rowid_column,
                                           int32_t* type);
GX_API int32_t GX_reginfo_set_rowid_column(GX_REGINFO* registration, const char* rowid_column,
                                           int32_t type);

/*
 * Registrations of a database. A table that is registered with a row-id column of the engine's gets
 * that column if it has none; the ids of its rows stay. Deleting a registration leaves the table. A
 * record to fill is a live one, and GX_registration_alter takes one that GX_registration_get_info
 * has filled.
 */
GX_API int32_t GX_registration_create(GX_CONNECTION* handle, const GX_REGINFO* reginfo);
GX_API int32_t GX_registration_alter(GX_CONNECTION* handle, const GX_REGINFO* reginfo);
GX_API int32_t GX_registration_deleteW(GX_CONNECTION* handle, const WChar* table_name);
GX_API int32_t GX_registration_delete(GX_CONNECTION* handle, const char* table_name);
GX_API int32_t GX_registration_get_infoW(GX_CONNECTION* handle, const WChar* table,
                                         GX_REGINFO* reginfo);
GX_API int32_t GX_registration_get_info(GX_CONNECTION* handle, const char* table,
                                        GX_REGINFO* reginfo);
GX_API int32_t GX_registration_get_info_by_id(GX_CONNECTION* handle, int32_t reg_id,
                                              GX_REGINFO* reginfo);

/* Lists, null when there is nothing in them. They are given back as a whole. */
GX_API int32_t GX_registration_get_info_list(GX_CONNECTION* handle, GX_REGINFO*** reg_list_addr,
                                             int32_t* count_addr);
/* The tables that differ between two states. */
GX_API int32_t GX_registration_get_difference_list64(GX_CONNECTION* handle, int64_t state1_id,
                                                     int64_t state2_id, GX_REGINFO*** reg_list_addr,
                                                     int32_t* count_addr);
GX_API int32_t GX_registration_get_difference_list(GX_CONNECTION* handle, int32_t state1_id,
                                                   int32_t state2_id, GX_REGINFO*** reg_list_addr,
                                                   int32_t* count_addr);
GX_API void GX_registration_free_info_list(int32_t count, GX_REGINFO** reg_list);
/* The tables that were changed in a branch. The second list tells how, and is given back with free:
 * 1 is set where the branch has edits that are not posted, 2 where the default branch was changed
 * since the ancestor moment. */
GX_API int32_t GX_registration_get_modified_list(GX_CONNECTION* handle, int32_t branch_id,
                                                 GX_REGINFO*** reg_list_addr,
                                                 uint32_t** mod_in_list_addr, int32_t* count_addr);
/* The ids of those that were changed in a branch after a moment, an OLE date; 0 for all. */
GX_API int32_t GX_registration_get_modified_ids(GX_CONNECTION* handle, int32_t branch_id,
                                                double modified_since_moment,
                                                uint32_t** reg_id_list_addr,
                                                int32_t* reg_id_count_addr);
GX_API void GX_registration_free_ids(int32_t reg_id_count, uint32_t* reg_id_list);
/* The tables that the engine keeps beside one. None for a table that is not registered. */
GX_API int32_t GX_registration_get_dependent_tablesW(GX_CONNECTION* handle, const WChar* table,
                                                     WChar*** table_list, int32_t* table_count);
GX_API int32_t GX_registration_get_dependent_tables(GX_CONNECTION* handle, const char* table,
                                                    char*** table_list, int32_t* table_count);
/* For lists of either form. */
GX_API void GX_registration_free_dependent_tables(void* table_list, int32_t* table_count);

/*
 * Ends the versions of a table; the rows are those of the named version. Refused while somebody
 * else would lose edits of the table by it: GXE_STATE_IN_USE for those in a state that he holds,
 * GXE_STATE_USED_BY_VERSION for those of his version. GX_connection_get_ext_error names him. Edits
 * that only the caller's own versions have go.
 *
 * From then on the table is changed itself, at once for everybody, whatever state a stream is set
 * to.
 */
GX_API int32_t GX_registration_make_single_versionW(GX_CONNECTION* handle, const WChar* version,
                                                    const WChar* table);
GX_API int32_t GX_registration_make_single_version(GX_CONNECTION* handle, const char* version,
                                                   const char* table);

/*
 * How a table keeps branches: from which moment on, an OLE date or -1, and 128 bits that only the
 * server knows. Free ignores what is no live record.
 */
GX_API int32_t GX_multibranchtable_create(GX_MULTIBRANCHTABLE** mbtable);
GX_API void GX_multibranchtable_free(GX_MULTIBRANCHTABLE* mbtable);
GX_API int32_t GX_multibranchtable_get_reg_id(const GX_MULTIBRANCHTABLE* mbtable, int32_t* reg_id);
GX_API int32_t GX_multibranchtable_get_start_moment(const GX_MULTIBRANCHTABLE* mbtable,
                                                    double* start_moment);
GX_API int32_t GX_multibranchtable_get_behavior_map(const GX_MULTIBRANCHTABLE* mbtable,
                                                    uint64_t* behavior_map);
GX_API int32_t GX_multibranchtable_set_behavior_map(GX_MULTIBRANCHTABLE* mbtable,
                                                    const uint64_t* behavior_map);
GX_API int32_t GX_mbtable_alter(GX_CONNECTION* handle, const GX_MULTIBRANCHTABLE* mbtable);
GX_API int32_t GX_mbtable_get_by_id(GX_CONNECTION* handle, int32_t id,
                                    GX_MULTIBRANCHTABLE* mbtable);

#endif
