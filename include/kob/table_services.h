/* Services for tables that move, expire or refer to each other. */
#ifndef KOB_TABLE_SERVICES_H
#define KOB_TABLE_SERVICES_H

#include "kob/table_metadata.h"

/* Moves a column of binary values to the storage that the keyword names. SQLite and PostgreSQL have
 * one storage (GXE_DBMS_UNSUPPORTED). */
GX_API int32_t GX_table_migrate_attribute_binaryW(GX_CONNECTION* handle, const WChar* table,
                                                  const WChar* column, const WChar* config_keyword);
GX_API int32_t GX_table_migrate_attribute_binary(GX_CONNECTION* handle, const char* table,
                                                 const char* column, const char* config_keyword);
/* Fills the keys by which rows refer to global ids, from those by which they refer to object ids.
 */
GX_API int32_t GX_table_migrate_relationship_class_key(
    GX_CONNECTION* handle, const WChar* origin_table_name, const WChar* origin_objectid_column,
    const WChar* origin_globalid_column, const WChar* destination_table_name,
    const WChar* destination_objectid_fk_column, const WChar* destination_globalid_fk_column);

/* Only BigQuery has this. OLE dates; GXE_OBJECT_NOT_FOUND for a table that does not expire. */
GX_API int32_t GX_table_get_expiration(GX_CONNECTION* connection, const WChar* table,
                                       double* expiration);
GX_API int32_t GX_table_set_expiration(GX_CONNECTION* connection, const WChar* table,
                                       double new_expiration);

/* Could a row with values in just these columns be inserted? Nobody is asked. */
GX_API int32_t GX_table_validate_insertW(const GX_TABLE_METADATA* table_md, int32_t num_columns,
                                         const WChar* const* columns);
GX_API int32_t GX_table_validate_insert(const GX_TABLE_METADATA* table_md, int32_t num_columns,
                                        const char* const* columns);

/* Pairs of an object id and a global id, with a tab between them, that don't belong to each other
 * alone. 500 at most; GX_free_string_arrayW gives them back. */
GX_API int32_t GX_table_validate_objectid_to_globalid_mapping(
    GX_CONNECTION* handle, const WChar* table_name, const WChar* objectid_column,
    const WChar* globalid_column, int32_t* num_invalid_ids, WChar*** invalid_ids);

#endif
