/*
 * Indexes that texts are searched with. What a search may say is the DBMS's own language, but in
 * stores of SQLite and PostgreSQL that of FTS5: "bern OR basel", "bern NOT (basel OR genf)",
 * "old town" in quotes for a phrase, "muse*" for a beginning, "title: bern" for one column. Names
 * are found as they stand, also "St. Petri" and "Café-Weg".
 *
 * PostgreSQL knows neither NEAR, "^", "+" nor a list of columns in a search, and refuses a text
 * with more than a megabyte of different words in an indexed column. Accents don't matter there; in
 * SQLite only those of Latin letters don't, so "οστρακο" finds no "όστρακο". For both ı is i, as in
 * capitals, and ł is l: an index that an earlier release has made doesn't know that until it is
 * deleted and made anew. In a document each tag ends a word: "<a>Anna</a><b>Bern</b>" has two, and
 * "Ge<i>mäl</i>de" three.
 *
 * An index has the texts that the default branch shows now. A stream that reads another branch, a
 * state or an earlier moment can't search them (GXE_DBMS_UNSUPPORTED): it takes a condition with
 * LIKE instead.
 */
#ifndef KOB_FULLTEXT_H
#define KOB_FULLTEXT_H

#include "kob/column.h"

GX_API int32_t GX_fulltextindexinfo_create(GX_FULLTEXTINDEXINFO** index_info);
GX_API void GX_fulltextindexinfo_free(GX_FULLTEXTINDEXINFO* index_info);
/* Room for 303 units. */
GX_API int32_t GX_fulltextindexinfo_set_index_name(GX_FULLTEXTINDEXINFO* index_info,
                                                   const WChar* index_name);
GX_API int32_t GX_fulltextindexinfo_get_index_name(const GX_FULLTEXTINDEXINFO* index_info,
                                                   WChar* index_name);
GX_API int32_t GX_fulltextindexinfo_set_catalog(GX_FULLTEXTINDEXINFO* index_info,
                                                const WChar* catalog_name);
/* The columns that were there before are gone in any case. */
GX_API int32_t GX_fulltextindexinfo_set_columns(GX_FULLTEXTINDEXINFO* index_info,
                                                int16_t num_columns, const WChar* const* columns);
GX_API int32_t GX_fulltextindexinfo_get_columns(const GX_FULLTEXTINDEXINFO* fulltextindex_info,
                                                int16_t* num_columns, WChar*** columns);
GX_API void GX_fulltextindexinfo_free_columns(int16_t num_columns, WChar** columns);
GX_API int32_t GX_fulltextindexinfo_set_index_type(GX_FULLTEXTINDEXINFO* index_info,
                                                   int32_t single_column_index);
GX_API int32_t GX_fulltextindexinfo_set_sync_on_commit(GX_FULLTEXTINDEXINFO* index_info,
                                                       int32_t sync_on_commit);
GX_API int32_t GX_fulltextindexinfo_get_sync_on_commit(const GX_FULLTEXTINDEXINFO* index_info,
                                                       int32_t* sync_on_commit);

/* Only SQL Server has catalogs; elsewhere there is none, and none is needed. */
GX_API int32_t GX_fulltext_catalog_create(GX_CONNECTION* handle, const WChar* catalog,
                                          const WChar* catalog_options);
GX_API int32_t GX_fulltext_catalog_list(GX_CONNECTION* handle, int32_t* num_catalogs,
                                        WChar*** catalogs);
GX_API void GX_fulltext_catalog_free(WChar** catalogs);

GX_API int32_t GX_table_create_fulltext_index_with_info(GX_CONNECTION* handle,
                                                        const WChar* table_name,
                                                        const GX_FULLTEXTINDEXINFO* index_info);
GX_API int32_t GX_table_delete_fulltext_index(GX_CONNECTION* handle, const WChar* table_name,
                                              const WChar* index);
/* None for a table without an index. */
GX_API int32_t GX_table_describe_fulltext_indexed_columns(GX_CONNECTION* handle,
                                                          const WChar* table_name,
                                                          int16_t* num_columns, WChar*** columns);
GX_API void GX_table_free_fulltext_indexed_columns(WChar** columns);
GX_API int32_t GX_table_describe_fulltext_indexes(GX_CONNECTION* handle, const WChar* table_name,
                                                  int16_t* num_indexes,
                                                  GX_FULLTEXTINDEXINFO*** index_info);
GX_API void GX_table_free_fulltext_indexes(int16_t num_indexes, GX_FULLTEXTINDEXINFO** index_info);
/* A condition for the rows that a search finds, in the words of the DBMS. */
GX_API int32_t GX_table_get_fulltext_sql(GX_CONNECTION* handle, const WChar* table_name,
                                         const WChar* fulltext_queries, WChar** fulltext_sql);
GX_API void GX_table_free_fulltext_sql(WChar* sql_stmt);
/* The columns that could have an index. */
GX_API int32_t GX_table_describe_fulltext_eligible_columns(GX_CONNECTION* handle,
                                                           const WChar* table_name,
                                                           int16_t* num_columns,
                                                           GX_COLUMN_DEF** column_defs);
GX_API void GX_table_free_fulltext_eligible_columns(GX_COLUMN_DEF* column_defs);
GX_API int32_t GX_table_is_fulltext_indexed(GX_CONNECTION* handle, const WChar* table_name,
                                            int32_t* support_fulltext_search);

#endif
