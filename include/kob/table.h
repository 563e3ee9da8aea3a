/*
 * Tables: made, described, renamed, listed, deleted.
 *
 * PostgreSQL tells capitals apart. A table, column or index that a function is given without double
 * quotes is the one with these very letters, or else the one in small letters, as SQL has it. What
 * is made gets small letters, unless its name comes in quotes.
 *
 * A new table can't have a name that begins with "kob_" or, in SQLite, with "sqlite_". In
 * PostgreSQL a name has 63 bytes at most. GXE_INVALID_PARAMETER for others.
 */
#ifndef KOB_TABLE_H
#define KOB_TABLE_H

#include "kob/column.h"
#include "kob/locator.h"
#include "kob/types.h"

/* How often one of the engine's own tables was changed, see table_upkeep.h. */
typedef struct GX_MVLTABLE_TIMESTAMP {
  WChar table_name[160];
  uint32_t last_modified_count;
} GX_MVLTABLE_TIMESTAMP;
GX_RECORD_SIZE(GX_MVLTABLE_TIMESTAMP, 324);

/*
 * A new table. Its shape column, at most one, is of a type from GX_POINT_TYPE to GX_GEOMETRY_TYPE.
 * A GX_SHAPE_TYPE, as descriptions have it, is refused: leave it out. GX_layer_create makes a layer
 * of the column, or adds it. The keyword names storage parameters, or is null. Row id types have no
 * effect: a table gets its row id column when it is registered (registration.h).
 */
GX_API int32_t GX_table_createW(GX_CONNECTION* handle, const WChar* table, int16_t num_columns,
                                const GX_COLUMN_DEF* column_defs, const WChar* config_keyword);
GX_API int32_t GX_table_create(GX_CONNECTION* handle, const char* table, int16_t num_columns,
                               const GX_COLUMN_DEF_A* column_defs, const char* config_keyword);
/* A new array, which the functions below give back. */
GX_API int32_t GX_table_describeW(GX_CONNECTION* handle, const WChar* table, int16_t* num_columns,
                                  GX_COLUMN_DEF** column_defs);
GX_API int32_t GX_table_describe(GX_CONNECTION* handle, const char* table, int16_t* num_columns,
                                 GX_COLUMN_DEF_A** column_defs);
GX_API void GX_table_free_descriptionsW(GX_COLUMN_DEF* column_defs);
GX_API void GX_table_free_descriptions(GX_COLUMN_DEF_A* column_defs);
GX_API int32_t GX_table_deleteW(GX_CONNECTION* handle, const WChar* table);
GX_API int32_t GX_table_delete(GX_CONNECTION* handle, const char* table);
/* Every row, but not the table. */
GX_API int32_t GX_table_truncateW(GX_CONNECTION* handle, const WChar* table);
GX_API int32_t GX_table_truncate(GX_CONNECTION* handle, const char* table);
GX_API int32_t GX_table_delete_forceW(GX_CONNECTION* handle, const WChar* table);
GX_API int32_t GX_table_delete_force(GX_CONNECTION* handle, const char* table);
/* Layers, triggers and all else that belongs to the table stay with it. GXE_NOT_ON_A_VIEW where the
 * database renames no views, as SQLite. */
GX_API int32_t GX_table_renameW(GX_CONNECTION* handle, const WChar* old_name,
                                const WChar* new_name);
GX_API int32_t GX_table_rename(GX_CONNECTION* handle, const char* old_name, const char* new_name);

/*
 * The tables on which the user has one of these privileges, a mask of GX_SELECT_PRIVILEGE and its
 * like. After a failure, or without any table, the count is 0 and the list null.
 */
GX_API int32_t GX_table_listW(GX_CONNECTION* handle, int32_t permissions, int32_t* num_tables,
                              WChar*** tables);
GX_API int32_t GX_table_list(GX_CONNECTION* handle, int32_t permissions, int32_t* num_tables,
                             char*** tables);
GX_API void GX_table_free_listW(int32_t num_tables, WChar** tables);
GX_API void GX_table_free_list(int32_t num_tables, char** tables);

/*
 * Tables with their shape column (null without one) and its type of the DBMS (then 0). 0x8 in the
 * mask asks for those that have one; without it `spatial_columns` may be null. Of views only
 * PostgreSQL tells it.
 */
GX_API int32_t GX_table_list_tablesW(GX_CONNECTION* handle, int32_t table_type_mask,
                                     int32_t* num_tables, WChar*** tables, WChar*** spatial_columns,
                                     int32_t** spatial_types);
GX_API int32_t GX_table_list_tables(GX_CONNECTION* handle, int32_t table_type_mask,
                                    int32_t* num_tables, char*** tables, char*** spatial_columns,
                                    int32_t** spatial_types);
GX_API void GX_table_free_table_listW(int32_t num_tables, WChar** tables, WChar** spatial_columns,
                                      int32_t* spatial_types);
GX_API void GX_table_free_table_list(int32_t num_tables, char** tables, char** spatial_columns,
                                     int32_t* spatial_types);

/*
 * Columns of a table that is there. A new column is empty in all rows. Shapes get theirs with
 * GX_layer_create, or with one of the types from GX_POINT_TYPE to GX_GEOMETRY_TYPE.
 */
GX_API int32_t GX_table_add_columnW(GX_CONNECTION* handle, const WChar* table,
                                    const GX_COLUMN_DEF* column_def);
GX_API int32_t GX_table_add_column(GX_CONNECTION* handle, const char* table,
                                   const GX_COLUMN_DEF_A* column_def);
GX_API int32_t GX_table_add_column_with_metadataW(GX_CONNECTION* handle, const WChar* table,
                                                  const GX_COLUMN_METADATA* column_metadata);
GX_API int32_t GX_table_add_column_with_metadata(GX_CONNECTION* handle, const char* table,
                                                 const GX_COLUMN_METADATA* column_metadata);
/* To another type or size, as far as the values and the default allow it; with metadata to another
 * default, too. In SQLite a table with versions or branches refuses that: GXE_NOT_ON_MULTIVERSION.
 * PostgreSQL keeps the type of a column that a view shows: GXE_OBJECT_HAS_DEPENDENTS. */
GX_API int32_t GX_table_alter_columnW(GX_CONNECTION* handle, const WChar* table,
                                      const GX_COLUMNINFO* column);
GX_API int32_t GX_table_alter_column(GX_CONNECTION* handle, const char* table,
                                     const GX_COLUMNINFO* column);
GX_API int32_t GX_table_alter_column_with_metadataW(GX_CONNECTION* handle, const WChar* table,
                                                    const GX_COLUMN_METADATA* from_column_metadata,
                                                    const GX_COLUMN_METADATA* to_column_metadata);
GX_API int32_t GX_table_alter_column_with_metadata(GX_CONNECTION* handle, const char* table,
                                                   const GX_COLUMN_METADATA* from_column_metadata,
                                                   const GX_COLUMN_METADATA* to_column_metadata);
/* With its indexes, and the layer that it may be. GXE_OBJECT_HAS_DEPENDENTS when a computed column,
 * a constraint, a view or a trigger needs it; the connection's error record says which.
 * GXE_NOT_ON_MULTIVERSION while the table has versions or branches. */
GX_API int32_t GX_table_drop_columnW(GX_CONNECTION* handle, const WChar* table,
                                     const WChar* column);
GX_API int32_t GX_table_drop_column(GX_CONNECTION* handle, const char* table, const char* column);
GX_API int32_t GX_table_rename_columnW(GX_CONNECTION* handle, const WChar* table,
                                       const WChar* from_column, const WChar* to_column);
GX_API int32_t GX_table_rename_column(GX_CONNECTION* handle, const char* table,
                                      const char* from_column, const char* to_column);
/* Wide records in either form, which belong to the list. */
GX_API int32_t GX_table_get_column_listW(GX_CONNECTION* handle, const WChar* table,
                                         GX_COLUMNINFO*** column_list, int16_t* column_count);
GX_API int32_t GX_table_get_column_list(GX_CONNECTION* handle, const char* table,
                                        GX_COLUMNINFO*** column_list, int16_t* column_count);
GX_API void GX_table_free_column_list(int32_t count, GX_COLUMNINFO** col_list);

GX_API int32_t GX_table_is_empty(GX_CONNECTION* handle, const WChar* table_name, int32_t* is_empty);
/* By the statistics of the DBMS. GXE_NO_STATISTICS when it has none of the table, and
 * GXE_NOT_IMPLEMENTED where it keeps none at all, as SQLite. */
GX_API int32_t GX_table_estimated_row_count(GX_CONNECTION* handle, const WChar* table_name,
                                            int64_t* estimated_row_count);

/* Up to 4,999 characters, and room for 5,000. */
GX_API int32_t GX_table_get_comment(GX_CONNECTION* handle, const WChar* table, WChar* comment);
GX_API int32_t GX_table_set_comment(GX_CONNECTION* handle, const WChar* table,
                                    const WChar* comment);
/* Only SQL Server has this. */
GX_API int32_t GX_table_schema_alter(GX_CONNECTION* handle, const WChar* qualified_table,
                                     const WChar* new_schema);
/* What the server and the library remember of the table, after others have changed it. */
GX_API int32_t GX_table_clear_caches(GX_CONNECTION* handle, const WChar* table);

/* With their definitions. The last four functions are not supported. */
GX_API int32_t GX_table_get_locator_listW(GX_CONNECTION* handle, const WChar* table,
                                          GX_LOCATORINFO*** locator_list, int32_t* num_locators);
GX_API int32_t GX_table_get_locator_list(GX_CONNECTION* handle, const char* table,
                                         GX_LOCATORINFO*** locator_list, int32_t* num_locators);
GX_API void GX_table_free_locator_list(int32_t count, GX_LOCATORINFO** locator_list);
GX_API int32_t GX_table_add_locatorW(GX_CONNECTION* handle, const WChar* table,
                                     const GX_LOCATORINFO* locator);
GX_API int32_t GX_table_add_locator(GX_CONNECTION* handle, const char* table,
                                    const GX_LOCATORINFO* locator);
GX_API int32_t GX_table_delete_locatorW(GX_CONNECTION* handle, const WChar* table,
                                        const GX_LOCATORINFO* locator);
GX_API int32_t GX_table_delete_locator(GX_CONNECTION* handle, const char* table,
                                       const GX_LOCATORINFO* locator);

/*
 * Names as the DBMS puts them together: "database.owner.table", or less of it; "table.column".
 * Parts may be null, and blanks around them don't count. Room for 420 units.
 */
GX_API int32_t GX_table_make_qualified_nameW(GX_CONNECTION* handle, const WChar* database,
                                             const WChar* owner, const WChar* table,
                                             const WChar* column, WChar* qualified_name);
GX_API int32_t GX_table_make_qualified_name(GX_CONNECTION* handle, const char* database,
                                            const char* owner, const char* table,
                                            const char* column, char* qualified_name);
/*
 * The reverse, for the name of a column when `iscolumn` is not 0. Room for 129, 129, 160 and 129
 * units. A column without a table leaves the other parts as they were, an empty name all of them.
 */
GX_API int32_t GX_table_parse_qualified_nameW(GX_CONNECTION* handle, const WChar* qualified_name,
                                              WChar* database, WChar* owner, WChar* table,
                                              WChar* column, int32_t iscolumn);
GX_API int32_t GX_table_parse_qualified_name(GX_CONNECTION* handle, const char* qualified_name,
                                             char* database, char* owner, char* table, char* column,
                                             int32_t iscolumn);

#endif
