/*
 * Constraints of tables: checks, primary keys and unique columns. GXE_DBMS_UNSUPPORTED on SQLite,
 * GXE_NOT_ON_MULTIVERSION for a table with versions, where only dropping one is possible. Names of
 * new constraints have up to 159 characters.
 */
#ifndef KOB_TABLE_CONSTRAINT_H
#define KOB_TABLE_CONSTRAINT_H

#include "kob/types.h"

/* The condition is SQL. GXE_NOT_IMPLEMENTED but for Oracle, SQL Server, DB2, PostgreSQL, HANA. */
GX_API int32_t GX_table_create_check_constraintW(GX_CONNECTION* handle, const WChar* table,
                                                 const WChar* constraint_name,
                                                 const WChar* check_constraint);

/* Empty names of columns are passed over. The keyword ("" is "DEFAULTS") tells where Oracle keeps
 * the index: what its parameter B_INDEX_USER has stands behind USING INDEX. */
GX_API int32_t GX_table_create_primarykey_constraintW(GX_CONNECTION* handle, const WChar* table,
                                                      int16_t num_columns,
                                                      const WChar* const* columns,
                                                      const WChar* constraint_name,
                                                      const WChar* config_keyword);
GX_API int32_t GX_table_create_primarykey_constraint(GX_CONNECTION* handle, const char* table,
                                                     int16_t num_columns,
                                                     const char* const* columns,
                                                     const char* constraint_name,
                                                     const char* config_keyword);
GX_API int32_t GX_table_create_unique_constraintW(GX_CONNECTION* handle, const WChar* table,
                                                  int16_t num_columns, const WChar* const* columns,
                                                  const WChar* constraint_name,
                                                  const WChar* config_keyword);
GX_API int32_t GX_table_create_unique_constraint(GX_CONNECTION* handle, const char* table,
                                                 int16_t num_columns, const char* const* columns,
                                                 const char* constraint_name,
                                                 const char* config_keyword);

GX_API int32_t GX_table_delete_constraintW(GX_CONNECTION* handle, const WChar* table,
                                           const WChar* constraint_name);
GX_API int32_t GX_table_delete_constraint(GX_CONNECTION* handle, const char* table,
                                          const char* constraint_name);

#endif
