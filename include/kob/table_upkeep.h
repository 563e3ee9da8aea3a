/* What administrators do to whole tables, and how often the engine's own tables were changed. */
#ifndef KOB_TABLE_UPKEEP_H
#define KOB_TABLE_UPKEEP_H

#include "kob/table.h"

/*
 * Locks a table until the transaction ends, with a mode of table_lock.h; GXE_NEEDS_TRANSACTION
 * outside of one. Unlike the locks there it also holds for those who don't ask: while one has an
 * exclusive lock, others read the table and don't change it. Several who have shared ones edit as
 * always, and keep others from an exclusive one. `wait` is how many seconds to wait for whoever is
 * in the way, before GXE_LOCK_CONFLICT. A server may lock only the rows that the filter finds. On
 * SQLite each transaction has all of the file.
 */
GX_API int32_t GX_table_lock_waitW(GX_CONNECTION* handle, const WChar* table, int32_t mode,
                                   const WChar* row_filter, int32_t wait);
GX_API int32_t GX_table_lock_wait(GX_CONNECTION* handle, const char* table, int32_t mode,
                                  const char* row_filter, int32_t wait);

/* All rows of an archived table without versions end at this OLE date, or now: it is empty then. */
GX_API int32_t GX_table_nva_truncate(GX_CONNECTION* connection, const WChar* table_name,
                                     const double* retire_moment);

/* After rows were written past the engine: new ones get ids behind all that are there. */
GX_API int32_t GX_table_reset_rowid_sequence(GX_CONNECTION* connection, const WChar* table_name);

/*
 * What a column gets in new rows that say nothing of it. The expression is a piece of SQL, which
 * runs as it stands: never make one of what others have typed. Only HANA takes it as a text. Not on
 * tables with versions (GXE_UNSUPPORTED); GXE_NOT_IMPLEMENTED where the DBMS can't change it, as
 * SQLite.
 */
GX_API int32_t GX_table_set_column_default_value(GX_CONNECTION* connection, const WChar* table_name,
                                                 const WChar* column_name, const WChar* expression);

/* For a table of a utility network: what is edited is marked, with this much around it. SQLite and
 * PostgreSQL stores have no such networks: GXE_DBMS_UNSUPPORTED. */
GX_API int32_t GX_utility_network_create_dirty_areas_trigger(GX_CONNECTION* connection,
                                                             const WChar* table_name,
                                                             int32_t unet_id, int32_t source_id,
                                                             const double* buffer);

/*
 * A number for each of the engine's own tables that is another one after every change, by whatever
 * program. Who keeps a list of layers needs to read it anew only then. The caller gives the name;
 * GXE_TABLE_NOT_FOUND for others, as those with pixels and running numbers.
 */
typedef struct GX_MVLTABLE_TIMESTAMP_A {
  char table_name[160];
  uint32_t last_modified_count;
} GX_MVLTABLE_TIMESTAMP_A;
GX_RECORD_SIZE(GX_MVLTABLE_TIMESTAMP_A, 164);
GX_API int32_t GX_mvltable_get_timestampW(GX_CONNECTION* connection,
                                          GX_MVLTABLE_TIMESTAMP* timestamp);
GX_API int32_t GX_mvltable_get_timestamp(GX_CONNECTION* connection,
                                         GX_MVLTABLE_TIMESTAMP_A* timestamp);
/* All of them, in a new array. Without any, and after a failure, it is null. Names that are too
 * long for the narrow form are cut. */
GX_API int32_t GX_mvltable_get_timestamp_listW(GX_CONNECTION* connection,
                                               GX_MVLTABLE_TIMESTAMP** timestamps,
                                               int32_t* num_timestamps);
GX_API int32_t GX_mvltable_get_timestamp_list(GX_CONNECTION* connection,
                                              GX_MVLTABLE_TIMESTAMP_A** timestamps,
                                              int32_t* num_timestamps);
GX_API void GX_mvltable_free_timestamp_listW(GX_MVLTABLE_TIMESTAMP* timestamps);
GX_API void GX_mvltable_free_timestamp_list(GX_MVLTABLE_TIMESTAMP_A* timestamps);

#endif
