/* Descriptions of whole tables, of those that are there and of those that are to be made. */
#ifndef KOB_TABLE_METADATA_H
#define KOB_TABLE_METADATA_H

#include "kob/coordref.h"
#include "kob/table.h"

typedef struct GX_TABLE_METADATA {
  char tag[4];         /* "TaB" */
  WChar database[129]; /* a blank at its begin joins it to the owner with ":" */
  WChar owner[129];    /* a blank at its begin: a table without owner */
  WChar table_name[420];
  int32_t num_columns;
  GX_COLUMN_METADATA* columns; /* owned, or null */
  int32_t is_registered, is_view, is_materialized_view;
  int32_t permissions;
  WChar pk_constraint_name[160];
  int32_t num_pk_columns;
  WChar** pk_columns; /* each allocated by itself, in key order */
} GX_TABLE_METADATA;

/* What is asked for besides the name, the number of columns and the kind of the table. */
enum {
  GX_TABLE_METADATA_PERMISSIONS = 2,
  GX_TABLE_METADATA_COLUMNS = 4,
  GX_TABLE_METADATA_PRIMARY_KEY = 8,
  GX_TABLE_METADATA_ALL = 16
};

GX_API int32_t GX_table_metadata_create(GX_TABLE_METADATA** table_md);
GX_API void GX_table_metadata_free(GX_TABLE_METADATA* table_md);
/* What is not asked for stays in the record as it was. */
GX_API int32_t GX_table_metadata_getW(GX_CONNECTION* handle, const WChar* table,
                                      int32_t requested_md, GX_TABLE_METADATA* table_md);
GX_API int32_t GX_table_metadata_get(GX_CONNECTION* handle, const char* table, int32_t requested_md,
                                     GX_TABLE_METADATA* table_md);
/* A new table. Its shape column becomes a layer when there is a coordinate reference for it. */
GX_API int32_t GX_table_create_with_metadata(GX_CONNECTION* handle,
                                             const GX_TABLE_METADATA* table_md,
                                             GX_COORDREF* coordref);

/* The qualified name; room for 420 units. Setting a name without an owner keeps that of the record.
 */
GX_API int32_t GX_table_metadata_get_nameW(const GX_TABLE_METADATA* table_md, WChar* table_name);
GX_API int32_t GX_table_metadata_get_name(const GX_TABLE_METADATA* table_md, char* table_name);
GX_API int32_t GX_table_metadata_set_nameW(GX_TABLE_METADATA* table_md, const WChar* name);
GX_API int32_t GX_table_metadata_set_name(GX_TABLE_METADATA* table_md, const char* name);
GX_API int32_t GX_table_metadata_get_permissions(const GX_TABLE_METADATA* table_md,
                                                 int32_t* permissions);
/* Not 0 for yes; 0 also for what is no record. */
GX_API int32_t GX_table_metadata_is_registered(const GX_TABLE_METADATA* table_md);
GX_API int32_t GX_table_metadata_is_view(const GX_TABLE_METADATA* table_md);
GX_API int32_t GX_table_metadata_is_materialized_view(const GX_TABLE_METADATA* table_md);

/* A list of copies, which callers may change and hand to the setter. Only the next function frees
 * them. */
GX_API int32_t GX_table_metadata_get_columns(const GX_TABLE_METADATA* table_md,
                                             int32_t* num_columns,
                                             GX_COLUMN_METADATA*** column_list);
GX_API void GX_table_metadata_free_columns(int32_t col_count, GX_COLUMN_METADATA** column_md_list);
GX_API int32_t GX_table_metadata_set_columns(GX_TABLE_METADATA* table_md, int32_t num_columns,
                                             const GX_COLUMN_METADATA* const* column_list);

/* The name of the constraint, with room for 160 units, and a new list of its columns. A key whose
 * constraint has no name is not told. */
GX_API int32_t GX_table_metadata_get_primary_keyW(const GX_TABLE_METADATA* table_md,
                                                  WChar* constraint_name, int32_t* num_columns,
                                                  WChar*** columns);
GX_API int32_t GX_table_metadata_get_primary_key(const GX_TABLE_METADATA* table_md,
                                                 char* constraint_name, int32_t* num_columns,
                                                 char*** columns);
GX_API void GX_table_metadata_free_pk_column_namesW(int32_t num_columns, WChar** columns);
GX_API void GX_table_metadata_free_pk_column_names(int32_t num_columns, char** columns);
/* Without columns the wide form takes the key away, and the other one changes nothing. */
GX_API int32_t GX_table_metadata_set_primary_keyW(GX_TABLE_METADATA* table_md, const WChar* PK_name,
                                                  int32_t num_columns, const WChar* const* columns);
GX_API int32_t GX_table_metadata_set_primary_key(GX_TABLE_METADATA* table_md, const char* PK_name,
                                                 int32_t num_columns, const char* const* columns);

#endif
