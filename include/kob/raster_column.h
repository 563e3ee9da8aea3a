/* Columns of rasters. */
#ifndef KOB_RASTER_COLUMN_H
#define KOB_RASTER_COLUMN_H

#include "kob/date.h"
#include "kob/raster.h"

GX_API int32_t GX_rascolinfo_create(GX_RASCOLINFO** rastercolumn);
GX_API void GX_rascolinfo_free(GX_RASCOLINFO* rastercolumn);

/* What the server says of a column. The date is local time, all 0 when not known. */
GX_API int32_t GX_rascolinfo_get_id(const GX_RASCOLINFO* rastercolumn, int32_t* rastercolumn_id);
GX_API int32_t GX_rascolinfo_get_access(const GX_RASCOLINFO* rastercolumn, int32_t* privileges);
GX_API int32_t GX_rascolinfo_get_creation_date(const GX_RASCOLINFO* rastercolumn, GX_TM* date);

/* Up to 64 characters; it may be empty. */
GX_API int32_t GX_rascolinfo_get_descriptionW(const GX_RASCOLINFO* rastercolumn,
                                              WChar* description);
GX_API int32_t GX_rascolinfo_get_description(const GX_RASCOLINFO* rastercolumn, char* description);
GX_API int32_t GX_rascolinfo_set_descriptionW(GX_RASCOLINFO* rastercolumn,
                                              const WChar* description);
GX_API int32_t GX_rascolinfo_set_description(GX_RASCOLINFO* rastercolumn, const char* description);
/* The keyword of storage parameters, up to 31 characters; it may be empty. */
GX_API int32_t GX_rascolinfo_get_creation_keywordW(const GX_RASCOLINFO* rastercolumn,
                                                   WChar* config_keyword);
GX_API int32_t GX_rascolinfo_get_creation_keyword(const GX_RASCOLINFO* rastercolumn,
                                                  char* config_keyword);
GX_API int32_t GX_rascolinfo_set_creation_keywordW(GX_RASCOLINFO* rastercolumn,
                                                   const WChar* config_keyword);
GX_API int32_t GX_rascolinfo_set_creation_keyword(GX_RASCOLINFO* rastercolumn,
                                                  const char* config_keyword);
/* The table comes with its database and owner, where they are known: `table` has room for 420
 * units, `raster_column` for 129, without W for 128. */
GX_API int32_t GX_rascolinfo_get_raster_columnW(const GX_RASCOLINFO* rastercolumn, WChar* table,
                                                WChar* raster_column);
GX_API int32_t GX_rascolinfo_get_raster_column(const GX_RASCOLINFO* rastercolumn, char* table,
                                               char* raster_column);
GX_API int32_t GX_rascolinfo_set_raster_columnW(GX_RASCOLINFO* rastercolumn, const WChar* table,
                                                const WChar* raster_column);
GX_API int32_t GX_rascolinfo_set_raster_column(GX_RASCOLINFO* rastercolumn, const char* table,
                                               const char* raster_column);

/* The lowest id that a raster of the column gets, as long as there are such: below 2^31 for one
 * that is stored. No two rasters of a store have the same id. */
GX_API int32_t GX_rascolinfo_get_minimum_id(const GX_RASCOLINFO* rastercolumn,
                                            uint32_t* minimum_id);
GX_API int32_t GX_rascolinfo_set_minimum_id(GX_RASCOLINFO* rastercolumn, uint32_t minimum_id);
/* 0 to 7. */
GX_API int32_t GX_rascolinfo_get_storage_type(const GX_RASCOLINFO* rastercolumn, int32_t* type);
GX_API int32_t GX_rascolinfo_set_storage_type(GX_RASCOLINFO* rastercolumn, int32_t type);
/* 0 to 4; 0 is none. */
GX_API int32_t GX_rascolinfo_get_mvltype(const GX_RASCOLINFO* rastercolumn, uint8_t* mvltype);
GX_API int32_t GX_rascolinfo_set_mvltype(GX_RASCOLINFO* rastercolumn, uint8_t mvltype);
GX_API int32_t GX_rascolinfo_has_mvltype(const GX_RASCOLINFO* rastercolumn);
/* Copied both ways. Null takes the column's away. */
GX_API int32_t GX_rascolinfo_get_coordref(const GX_RASCOLINFO* rastercolumn, GX_COORDREF* coordref);
GX_API int32_t GX_rascolinfo_set_coordref(GX_RASCOLINFO* rastercolumn, const GX_COORDREF* coordref);

/* --- On the server. Names are those of the table and the column; a table may be qualified. */

GX_API int32_t GX_rastercolumn_create(GX_CONNECTION* handle, const GX_RASCOLINFO* rastercolumn);
GX_API int32_t GX_rastercolumn_alter(GX_CONNECTION* handle, const GX_RASCOLINFO* rastercolumn);
GX_API int32_t GX_rastercolumn_deleteW(GX_CONNECTION* handle, const WChar* table_name,
                                       const WChar* raster_column);
GX_API int32_t GX_rastercolumn_delete(GX_CONNECTION* handle, const char* table_name,
                                      const char* raster_column);
/* Deletes its rasters. */
GX_API int32_t GX_rastercolumn_truncateW(GX_CONNECTION* handle, const WChar* table_name,
                                         const WChar* raster_column);
GX_API int32_t GX_rastercolumn_truncate(GX_CONNECTION* handle, const char* table_name,
                                        const char* raster_column);
/* Into a record that the caller has made. */
GX_API int32_t GX_rastercolumn_get_info_by_id(GX_CONNECTION* handle, int32_t rastercolumn_id,
                                              GX_RASCOLINFO* rastercolumn);
GX_API int32_t GX_rastercolumn_get_info_by_nameW(GX_CONNECTION* handle, const WChar* table_name,
                                                 const WChar* raster_column,
                                                 GX_RASCOLINFO* rastercolumn);
GX_API int32_t GX_rastercolumn_get_info_by_name(GX_CONNECTION* handle, const char* table_name,
                                                const char* raster_column,
                                                GX_RASCOLINFO* rastercolumn);
GX_API int32_t GX_rastercolumn_get_info_list(GX_CONNECTION* handle, GX_RASCOLINFO*** list,
                                             int32_t* count_addr);
GX_API void GX_rastercolumn_free_info_list(int32_t count, GX_RASCOLINFO** list);
/* To where the storage parameters of a keyword say. SQLite and PostgreSQL have one storage
 * (GXE_DBMS_UNSUPPORTED). */
GX_API int32_t GX_rastercolumn_migrate_storageW(GX_CONNECTION* handle, const WChar* table,
                                                const WChar* column, const WChar* config_keyword);
GX_API int32_t GX_rastercolumn_migrate_storage(GX_CONNECTION* handle, const char* table,
                                               const char* column, const char* config_keyword);
/* These do nothing: the rights are those on the table. */
GX_API int32_t GX_rastercolumn_grant_accessW(GX_CONNECTION* handle, const WChar* table_name,
                                             const WChar* raster_column, int32_t privilege,
                                             int32_t grant, const WChar* user);
GX_API int32_t GX_rastercolumn_grant_access(GX_CONNECTION* handle, const char* table_name,
                                            const char* raster_column, int32_t privilege,
                                            int32_t grant, const char* user);
GX_API int32_t GX_rastercolumn_revoke_accessW(GX_CONNECTION* handle, const WChar* table_name,
                                              const WChar* raster_column, int32_t privilege,
                                              const WChar* user);
GX_API int32_t GX_rastercolumn_revoke_access(GX_CONNECTION* handle, const char* table_name,
                                             const char* raster_column, int32_t privilege,
                                             const char* user);

#endif
