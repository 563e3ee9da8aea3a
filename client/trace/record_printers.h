// Readable descriptions of records on a stream, one field a line, each line behind the indent. The
// intercept file shows with them what crosses a channel; programs may do so too.
//
// A null record prints nothing, and a null indent is an empty one. With `check` an empty envelope
// is said to be so.
#ifndef KOB_CLIENT_TRACE_RECORD_PRINTERS_H_
#define KOB_CLIENT_TRACE_RECORD_PRINTERS_H_

#include <stdio.h>

#include "kob.h"

#define KOB_RECORD_PRINTER(name, Record) \
  GX_API void name(FILE* file, const Record* record, const char* indent)
#define KOB_ARRAY_PRINTER(name, Record, Count) \
  GX_API void name(FILE* file, const Record* records, Count count, const char* indent)
// Callers give these a flag that has no meaning.
#define KOB_FLAGGED_PRINTER(name, Record)                                              \
  GX_API void name(FILE* file, const Record* records, int32_t count, int32_t reserved, \
                   const char* indent)
#define KOB_COUNTED_PRINTER(name, Record) \
  GX_API void name(FILE* file, int16_t count, const Record* records, const char* indent)

// Columns, indexes and tables.
KOB_COUNTED_PRINTER(GX_list_column_defs, GX_COLUMN_DEF);
KOB_COUNTED_PRINTER(GX_list_column_defs_wide, GX_COLUMN_DEF);  // for long names
KOB_COUNTED_PRINTER(GX_list_index_defs, GX_INDEX_DEF);
KOB_COUNTED_PRINTER(GX_list_input_desc, GX_INPUT_DESC);
KOB_COUNTED_PRINTER(GX_list_stat_descs, GX_STAT_DESC);
KOB_ARRAY_PRINTER(GX_list_column_metadata, GX_COLUMN_METADATA, int16_t);
KOB_ARRAY_PRINTER(GX_list_registered_column, GX_COLUMNINFO, int32_t);
KOB_ARRAY_PRINTER(GX_list_registration, GX_REGINFO, int32_t);
KOB_ARRAY_PRINTER(GX_list_tablerowid, GX_TABLE_ROWID, int64_t);
KOB_ARRAY_PRINTER(GX_list_xml_tags, GX_XMLTAGINFO, int32_t);
KOB_RECORD_PRINTER(GX_list_fulltextindexinfo, GX_FULLTEXTINDEXINFO);
// A single row of the tables above.
KOB_RECORD_PRINTER(GX_list_column_def, GX_COLUMN_DEF);
KOB_RECORD_PRINTER(GX_list_input_desc_entry, GX_INPUT_DESC);
KOB_RECORD_PRINTER(GX_list_stat_desc, GX_STAT_DESC);
// "DateOnly" or "TimeOnly" for a date column of such a size, else an empty text.
GX_API const char* GXS_get_date_kind_str(int32_t type, int32_t size);

// Layers, versions, states, branches.
GX_API void GX_list_layer(FILE* file, const GX_LAYERINFO* layers, int32_t count, int32_t check,
                          const char* indent);
GX_API void GX_list_layer_locks(FILE* file, const GX_LAYER_LOCKS* locks, int32_t count,
                                int32_t check, const char* indent);
GX_API void GX_list_layer_stats(FILE* file, const GX_LAYER_STATS* stats, int32_t check,
                                const char* indent);
GX_API void GXS_decode_storage_types(uint32_t eflags, char* text);  // 80 bytes
KOB_ARRAY_PRINTER(GX_list_branch, GX_BRANCHINFO, int32_t);
KOB_ARRAY_PRINTER(GX_list_state_list, GX_STATEINFO, int32_t);
KOB_ARRAY_PRINTER(GX_list_version, GX_VERSIONINFO, int32_t);
KOB_RECORD_PRINTER(GX_list_branch_session, GX_BRANCHSESSION);
KOB_RECORD_PRINTER(GX_list_mbtable, GX_MULTIBRANCHTABLE);
KOB_RECORD_PRINTER(GX_list_statecompressinfo, GX_STATECOMPRESSINFO);

// Locks, instances, servers.
KOB_FLAGGED_PRINTER(GX_list_object_lock, GX_OBJECTLOCKINFO);
KOB_FLAGGED_PRINTER(GX_list_table_locks, GX_TABLE_LOCK);
KOB_FLAGGED_PRINTER(GX_list_version_locks, GX_VERSION_LOCK);
KOB_FLAGGED_PRINTER(GX_list_instance_list, GX_INSTANCEINFO);
KOB_FLAGGED_PRINTER(GX_list_instance_layer_lock_list, GX_INSTANCE_LOCK);
KOB_FLAGGED_PRINTER(GX_list_instance_state_lock_list, GX_INSTANCE_STATE_LOCK);
KOB_FLAGGED_PRINTER(GX_list_instance_statistics_lock_list, GX_INSTANCE_STATS);
KOB_FLAGGED_PRINTER(GX_list_instance_table_lock_list, GX_INSTANCE_TABLE_LOCK);
KOB_FLAGGED_PRINTER(GX_list_instance_version_lock_list, GX_INSTANCE_VERSION_LOCK);
// `blank_lines`: lines without a value for a server process that is not known.
GX_API void GX_list_instance_user_list(FILE* file, const GX_INSTANCE_USER* users, int32_t count,
                                       int32_t blank_lines, const char* indent);
GX_API void GX_list_instance_status(FILE* file, const GX_INSTANCE_STATUS* status, int32_t reserved,
                                    const char* indent);
KOB_ARRAY_PRINTER(GX_list_server_config, GX_SERVERINFO, int32_t);
KOB_RECORD_PRINTER(GX_list_release, GX_RELEASE);

// Logs, locators, metadata.
KOB_FLAGGED_PRINTER(GX_list_logfile, GX_LOGINFO);
KOB_ARRAY_PRINTER(GX_list_locator, GX_LOCATORINFO, int32_t);
KOB_ARRAY_PRINTER(GX_list_metadata, GX_METADATAINFO, int32_t);

// Rasters.
KOB_ARRAY_PRINTER(GX_list_rasband, GX_RASBANDINFO, int32_t);
KOB_ARRAY_PRINTER(GX_list_rascolumn, GX_RASCOLINFO, int32_t);
KOB_RECORD_PRINTER(GX_list_rasconstraint, GX_RASCONSTRAINT);
KOB_RECORD_PRINTER(GX_list_rasinfo, GX_RASTERINFO);
KOB_RECORD_PRINTER(GX_list_rasattr, GX_RASTERATTR);
// The words of a band; with `hex` they stand there as numbers, too.
GX_API void GX_list_raster_band_flags(FILE* file, uint32_t flags, int32_t hex, const char* indent);
GX_API void GX_list_raster_band_types(FILE* file, uint32_t types, const char* parameter,
                                      int32_t hex, const char* indent);

// Queries, shapes, references.
KOB_RECORD_PRINTER(GX_list_query_info, GX_QUERYINFO);
KOB_RECORD_PRINTER(GX_list_query_from, GX_QUERYFROM);
KOB_RECORD_PRINTER(GX_list_sql_construct, GX_SQL_CONSTRUCT);
KOB_RECORD_PRINTER(GX_list_coord_ref, GX_COORDREF);
KOB_FLAGGED_PRINTER(GX_list_spatialref, GX_SPATIALREFINFO);
KOB_ARRAY_PRINTER(GX_list_filters, GX_FILTER, int16_t);
GX_API void GX_list_feature(FILE* file, GX_SHAPE* shape, int32_t check, const char* indent);
// A comma in the indent ends it; what follows is a caption.
KOB_RECORD_PRINTER(GXS_list_compressed_feature, GX_SHAPE);

// Statistics and requests that the server works on.
KOB_RECORD_PRINTER(GX_list_aggregate_lod, GX_AGGREGATELODINFO);
KOB_RECORD_PRINTER(GX_list_dbanalysis_info, GX_DBANALYSISINFO);
KOB_RECORD_PRINTER(GX_list_dbcalculatefield_info, GX_DBCALCULATEFIELDINFO);
KOB_RECORD_PRINTER(GX_list_dbspatialjoin_info, GX_DBSPATIALJOININFO);
KOB_RECORD_PRINTER(GX_list_dbtimestamptz_info, GX_DBTIMESTAMPTZINFO);
KOB_RECORD_PRINTER(GX_list_si_stats, GX_SI_STATS);
KOB_ARRAY_PRINTER(GX_list_extent_stats, GX_EXTENT_STATS, int32_t);
KOB_ARRAY_PRINTER(GX_list_extent_stats_envp, GX_EXTENT_STATS_ENVP, int32_t);

#endif  // KOB_CLIENT_TRACE_RECORD_PRINTERS_H_
