// Answers about tables of BigQuery, Redshift and Snowflake, which take long to find them, while
// clients ask again and again. All connections of the process share what one of them was told, as
// long as they mean the same table by a name: those to the same instance and database, with the
// same user, password and default schema.
//
// An answer counts for some minutes after it was last needed, and until a table of its name is
// changed through this library. What others change is seen when it expires. A connection that has
// changed a table in a transaction asks the server for it until the transaction has ended.
// KOBCDWMDCACHECREATELIFESPAN and KOBCDWMDCACHEDELETELIFESPAN say for how many seconds it counts
// that a table is there (900) and that there is none (15); -1 keeps no such answers. Both -1 when a
// connection is opened switch the cache of its kind off. KOBCDWMDCACHECLEARIFNOCONNS, whatever its
// value, empties it with the last connection.
//
// A cache only saves time. When it has no answer, for whatever reason, `found` is 0, and the server
// is asked; put it the answer then, a status of 0 or GXE_TABLE_NOT_FOUND. Other databases give
// GXE_NOT_IMPLEMENTED everywhere.
//
// All of these are for use within a request, or while nobody else has the connection.
#ifndef KOB_CLIENT_TABLE_METADATA_CACHE_H_
#define KOB_CLIENT_TABLE_METADATA_CACHE_H_

#include "kob/shape_properties.h"
#include "kob/table_metadata.h"

// For each connection, after it was created and before it is freed.
int32_t GXS_cdw_mdcache_open(GX_CONNECTION* connection);
void GXS_cdw_mdcache_close(GX_CONNECTION* connection);
int32_t GXS_cdw_mdcache_clear(GX_CONNECTION* connection);

// `requested_md` is that of GX_table_metadata_get, `table_md` an empty record.
int32_t GXS_cdw_mdcache_get_table_metadata(GX_CONNECTION* connection, const WChar* table,
                                           int32_t requested_md, GX_TABLE_METADATA* table_md,
                                           int32_t* found);
int32_t GXS_cdw_mdcache_put_table_metadata(GX_CONNECTION* connection, const WChar* table,
                                           const GX_TABLE_METADATA* table_md, int32_t requested_md,
                                           int32_t exists);
// How far shapes reach changes with every edit, and is not kept: extent and range come out empty.
int32_t GXS_cdw_mdcache_get_shape_properties(GX_CONNECTION* connection, const WChar* table,
                                             const WChar* spatial_col, int32_t* shape_type,
                                             int32_t* srid, int32_t* srid_type, int32_t* data_dims,
                                             int32_t* sidx_dims, GX_ENVELOPE* e, GX_ZM_RANGE* range,
                                             int32_t* found);
int32_t GXS_cdw_mdcache_put_shape_properties(GX_CONNECTION* connection, const WChar* table,
                                             const WChar* spatial_col, int32_t shape_type,
                                             int32_t srid, int32_t srid_type, int32_t data_dims,
                                             int32_t sidx_dims, int32_t exists);

// Forgets what is known of every table with the name, in whatever schema and spelling.
int32_t GXS_cdw_mdcache_invalidate_table_metadata(GX_CONNECTION* connection, const WChar* table);
int32_t GXS_cdw_mdcache_invalidate_shape_properties(GX_CONNECTION* connection, const WChar* table);

#endif  // KOB_CLIENT_TABLE_METADATA_CACHE_H_
