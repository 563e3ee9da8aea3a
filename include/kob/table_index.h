/* Indexes on columns of tables. Those of shapes belong to their layer. */
#ifndef KOB_TABLE_INDEX_H
#define KOB_TABLE_INDEX_H

#include "kob/column.h"

/* `column` holds one name, or several with commas between them. */
GX_API int32_t GX_table_create_indexW(GX_CONNECTION* handle, const WChar* table,
                                      const WChar* column, int32_t unique, int32_t ascending,
                                      const WChar* index_name, const WChar* config_keyword);
GX_API int32_t GX_table_create_index(GX_CONNECTION* handle, const char* table, const char* column,
                                     int32_t unique, int32_t ascending, const char* index_name,
                                     const char* config_keyword);
/* Only SQLite has this. The collation may be null, or "icufoldcase": without regard to case. */
GX_API int32_t GX_table_create_index_with_collation(GX_CONNECTION* handle, const WChar* table,
                                                    const WChar* column, int32_t unique,
                                                    int32_t ascending, const WChar* collation,
                                                    const WChar* index_name, int32_t ifnotexists);
GX_API int32_t GX_table_create_indexesW(GX_CONNECTION* handle, const WChar* table,
                                        int16_t num_indexes, const GX_INDEX_DEF* index_defs,
                                        const WChar* config_keyword);
GX_API int32_t GX_table_create_indexes(GX_CONNECTION* handle, const char* table,
                                       int16_t num_indexes, const GX_INDEX_DEF_A* index_defs,
                                       const char* config_keyword);
GX_API int32_t GX_table_create_indexes_with_info(GX_CONNECTION* handle, const WChar* table,
                                                 int16_t num_indexes,
                                                 GX_INDEXINFO* const* index_info_list);
/* The table may be null. */
GX_API int32_t GX_table_delete_indexW(GX_CONNECTION* handle, const WChar* table,
                                      const WChar* index);
GX_API int32_t GX_table_delete_index(GX_CONNECTION* handle, const char* table, const char* index);
/* A new array, which the functions below give back. */
GX_API int32_t GX_table_describe_indexesW(GX_CONNECTION* handle, const WChar* table,
                                          int16_t* num_indexes, GX_INDEX_DEF** index_defs);
GX_API int32_t GX_table_describe_indexes(GX_CONNECTION* handle, const char* table,
                                         int16_t* num_indexes, GX_INDEX_DEF_A** index_defs);
GX_API void GX_table_free_index_descriptionsW(int32_t count, GX_INDEX_DEF* index_defs);
GX_API void GX_table_free_index_descriptions(int32_t count, GX_INDEX_DEF_A* index_defs);

/* Indexes that are built anew: one or more of them, or all that the table has. */
enum {
  GX_REBUILD_RASTER_INDEX = 1,
  GX_REBUILD_SPATIAL_INDEX = 2,
  GX_REBUILD_VERSION_INDEXES = 4,
  GX_REBUILD_XML_INDEXES = 8,
  GX_REBUILD_ALL_INDEXES = 16
};
GX_API int32_t GX_table_rebuild_indexW(GX_CONNECTION* handle, const WChar* table,
                                       int32_t index_mask);
GX_API int32_t GX_table_rebuild_index(GX_CONNECTION* handle, const char* table, int32_t index_mask);
/* `set_type` is 0. SQLite and PostgreSQL have no such indexes: GXE_DBMS_UNSUPPORTED. */
GX_API int32_t GX_table_create_recursive_indexes(GX_CONNECTION* handle, const WChar* table,
                                                 int32_t set_type);
GX_API int32_t GX_table_delete_recursive_indexes(GX_CONNECTION* handle, const WChar* table,
                                                 int32_t set_type);

/* Descriptions of indexes that are to be made, each with its columns and a name at least. */
GX_API int32_t GX_indexinfo_create(GX_INDEXINFO** index_info);
GX_API void GX_indexinfo_free(GX_INDEXINFO* index_info);
GX_API int32_t GX_indexinfo_set_columns(GX_INDEXINFO* index_info, int16_t num_columns,
                                        const WChar* const* column_names, const int32_t* ascending);
/* Only rows for which it holds are indexed. SQL; null for all rows. */
GX_API int32_t GX_indexinfo_set_filter_expression(GX_INDEXINFO* index_info,
                                                  const WChar* expression);
GX_API int32_t GX_indexinfo_set_index_name(GX_INDEXINFO* index_info, const WChar* index_name);
GX_API int32_t GX_indexinfo_set_unique(GX_INDEXINFO* index_info, int32_t unique);

#endif
