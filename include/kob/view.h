/* Views: named queries that are read like tables. */
#ifndef KOB_VIEW_H
#define KOB_VIEW_H

#include "kob/query.h"

/* The columns come from the tables of the construct; `table_columns` are SQL (query.h). With
 * `view_columns` they get other names.
 *
 * Shapes have their annotation and CAD data there. In PostgreSQL a view that is made by SQL, and
 * names its columns, shows them only if it names "shape_kob" beside "shape", too: who writes its
 * shapes back to the table without that deletes them there. */
GX_API int32_t GX_table_create_viewW(GX_CONNECTION* handle, const WChar* view,
                                     int16_t num_view_columns, int16_t num_table_columns,
                                     const WChar* const* view_columns,
                                     const WChar* const* table_columns,
                                     const GX_SQL_CONSTRUCT* sqlc);
GX_API int32_t GX_table_create_view(GX_CONNECTION* handle, const char* view,
                                    int16_t num_view_columns, int16_t num_table_columns,
                                    const char* const* view_columns,
                                    const char* const* table_columns,
                                    const GX_SQL_CONSTRUCT_A* sqlc);
/* The query, as a new text. */
GX_API int32_t GX_table_get_view_definitionW(GX_CONNECTION* handle, const WChar* view_name,
                                             WChar** view_definition);
GX_API int32_t GX_table_get_view_definition(GX_CONNECTION* handle, const char* view_name,
                                            char** view_definition);
GX_API void GX_table_free_view_definitionW(WChar* view_definition);
GX_API void GX_table_free_view_definition(char* view_definition);
/* The table whose shapes a view shows. Room for 129 and 160 units. */
GX_API int32_t GX_view_get_base_layer_name(GX_CONNECTION* handle, const WChar* view_name,
                                           WChar* base_lyr_owner_name, WChar* base_lyr_table_name);

/* "owner.view" of all registered views above a table. Only PostgreSQL tells them. */
GX_API int32_t GX_table_get_registered_views_of_table(GX_CONNECTION* handle, const WChar* table,
                                                      int32_t* count, WChar*** view_list);
GX_API void GX_table_free_registered_views(int32_t count, WChar** view_list);
/* GXE_DEPENDENTS_EXIST when something in the database would not survive the table. Only Oracle, SQL
 * Server and SAP HANA are asked: for others the answer is always 0. */
GX_API int32_t GX_table_verify_exists_hard_dependency(GX_CONNECTION* handle, const WChar* table);

/* The view that shows a table with versions as one of its versions. Columns that
 * GX_table_add_column and its like add to the table, or GX_table_rename_column renames, are so in
 * the view, too. Of others, which SQL has added, it knows once it was deleted and made anew.
 *
 * PostgreSQL finds neighbours there by an index only when it is asked for each row by itself:
 *
 *   SELECT a.id, b.id FROM shown a JOIN LATERAL
 *     (SELECT * FROM shown b WHERE ST_Touches(a.shape, b.shape) OFFSET 0) b ON true
 */
GX_API int32_t GX_table_create_mv_viewW(GX_CONNECTION* handle, const WChar* table,
                                        const WChar* mv_view);
GX_API int32_t GX_table_create_mv_view(GX_CONNECTION* handle, const char* table,
                                       const char* mv_view);
GX_API int32_t GX_table_delete_mv_viewW(GX_CONNECTION* handle, const WChar* table);
GX_API int32_t GX_table_delete_mv_view(GX_CONNECTION* handle, const char* table);

/* Views whose rows are stored, in cloud data warehouses; GXE_DBMS_UNSUPPORTED in SQLite and
 * PostgreSQL. The second function only tries the query; its view name may be null. */
GX_API int32_t GX_query_create_as_materialized_view(GX_CONNECTION* handle, const WChar* view_name,
                                                    const WChar* query);
GX_API int32_t GX_query_validate_for_materialized_view(GX_CONNECTION* handle,
                                                       const WChar* view_name, const WChar* query);

#endif
