// The formatters of the trace: one exported function per type, which writes an argument as one line
// or, for a record, as a head line and a line per field. Each takes the argument's name, a pointer
// to the value and the direction word (Direction, traced.h), and writes to the calling thread's
// file.
#ifndef KOB_CLIENT_TRACE_FORMATTERS_H_
#define KOB_CLIENT_TRACE_FORMATTERS_H_

#include <cstdio>

#include "kob/shape.h"

// The names that the trace gives to types; `name` needs 32 bytes.
GX_API void GXS_apitrace_column_type_name(int32_t type, char* name);
GX_API void GXS_apitrace_shape_type_name(int32_t type, char* name);

GX_API void GXS_apitrace_long(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_ulong(const char* name, const uint32_t* value, uint32_t direction);
GX_API void GXS_apitrace_short(const char* name, const int16_t* value, uint32_t direction);
GX_API void GXS_apitrace_int64(const char* name, const int64_t* value, uint32_t direction);
GX_API void GXS_apitrace_uint64(const char* name, const uint64_t* value, uint32_t direction);
GX_API void GXS_apitrace_float(const char* name, const float* value, uint32_t direction);
GX_API void GXS_apitrace_lfloat(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_bool(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_log(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_string(const char* name, const WChar* value, uint32_t direction);
GX_API void GXS_apitrace_stringA(const char* name, const char* value, uint32_t direction);
GX_API void GXS_apitrace_uuid(const char* name, const WChar* value, uint32_t direction);
GX_API void GXS_apitrace_grid_sizes(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_oledate(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_juliandn(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_build_mode(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_rotation_type(const char* name, const int32_t* value, uint32_t direction);
GX_API void GXS_apitrace_parametric_type(const char* name, const int32_t* value,
                                         uint32_t direction);
GX_API void GXS_apitrace_cad(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_connection_info(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_file(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_function(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_transforminfo(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_void(const char* name, const void* value, uint32_t direction);
GX_API void GXS_apitrace_zrange(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_mrange(const char* name, const double* value, uint32_t direction);
GX_API void GXS_apitrace_string_len(const char* name, const char* bytes, int32_t length,
                                    uint32_t direction);
GX_API void GXS_apitrace_string_array(const char* name, int16_t count, const WChar* const* texts,
                                      uint32_t direction);

// The records of a call.
GX_API void GXS_apitrace_call(const char* function);
GX_API void GXS_apitrace_return(int32_t status);
GX_API void GXS_apitrace_return64(int64_t value);
GX_API void GXS_apitrace_time(void);
// Only an address or NULL, under a type name of the caller's.
GX_API void GXS_apitrace_opaque(const char* name, const char* type, const void* pointer,
                                uint32_t direction);
GX_API void GXS_apitrace_null(const char* name, const char* type, uint32_t direction);
GX_API void GXS_apitrace_io_label(uint32_t direction, char* label);  // 18 bytes

namespace kob::trace {

// The formatter that a C type has unless an entry point names another. A type without one does not
// compile.
template <class T>
struct FormatterOf;

}  // namespace kob::trace

#define KOB_TRACED_TYPE(Type, formatter)      \
  template <>                                 \
  struct kob::trace::FormatterOf<Type> {      \
    static constexpr auto format = formatter; \
  }
// A record and its formatter. Its header is not needed here: else who adds a function to any header
// would compile half of the library anew.
#define KOB_TRACED_RECORD(Record, function)                                                       \
  struct Record;                                                                                  \
  GX_API void GXS_apitrace_##function(const char* name, const Record* value, uint32_t direction); \
  KOB_TRACED_TYPE(Record, GXS_apitrace_##function)
// One whose formatter writes an array under a single head line.
#define KOB_TRACED_ARRAY(Record, function, Count)                                           \
  struct Record;                                                                            \
  GX_API void GXS_apitrace_##function(const char* name, const Record* records, Count count, \
                                      uint32_t direction);                                  \
  namespace kob::trace {                                                                    \
  inline void one_##function(const char* name, const Record* value, uint32_t direction) {   \
    GXS_apitrace_##function(name, value, 1, direction);                                     \
  }                                                                                         \
  }                                                                                         \
  KOB_TRACED_TYPE(Record, kob::trace::one_##function)

KOB_TRACED_TYPE(int32_t, GXS_apitrace_long);
KOB_TRACED_TYPE(uint32_t, GXS_apitrace_ulong);
KOB_TRACED_TYPE(int16_t, GXS_apitrace_short);
KOB_TRACED_TYPE(int64_t, GXS_apitrace_int64);
KOB_TRACED_TYPE(uint64_t, GXS_apitrace_uint64);
KOB_TRACED_TYPE(float, GXS_apitrace_float);
KOB_TRACED_TYPE(double, GXS_apitrace_lfloat);
KOB_TRACED_TYPE(WChar, GXS_apitrace_string);
KOB_TRACED_TYPE(char, GXS_apitrace_stringA);
KOB_TRACED_TYPE(FILE, GXS_apitrace_file);
struct GX_CONNECTION_INFO;
KOB_TRACED_TYPE(GX_CAD, GXS_apitrace_cad);
KOB_TRACED_TYPE(GX_CONNECTION_INFO, GXS_apitrace_connection_info);

KOB_TRACED_RECORD(GX_BLOB_INFO, blob_info);
KOB_TRACED_RECORD(GX_CLOB_INFO, clob_info);
KOB_TRACED_RECORD(GX_CONNECTION, connection);
KOB_TRACED_RECORD(GX_ENVELOPE, envelope);
KOB_TRACED_RECORD(GX_ERROR, error);
KOB_TRACED_RECORD(GX_KOBPOINT, kobpoint);
KOB_TRACED_RECORD(GX_NCLOB_INFO, nclob_info);
KOB_TRACED_RECORD(GX_POINT, point);
KOB_TRACED_RECORD(GX_RELEASE, release);
KOB_TRACED_RECORD(GX_SNAPPED_POINT, snapped_point);
KOB_TRACED_RECORD(GX_STATS, stats);
KOB_TRACED_RECORD(GX_STAT_DESC, stat_desc);
KOB_TRACED_RECORD(GX_TABLE_ROWID, table_rowid);
KOB_TRACED_RECORD(GX_TM, struct_tm);

// Shapes and references.
struct GX_PTABLE;
struct GX_STABLE;
struct TqGeoShapeInfo;
KOB_TRACED_RECORD(GX_AGGREGATELODINFO, aggregatelodinfo);
KOB_TRACED_RECORD(GX_ANNO, anno);
KOB_TRACED_RECORD(GX_CBM_INFO, cbm_info);
KOB_TRACED_RECORD(GX_COORDREF, coordref);
KOB_TRACED_RECORD(GX_FILTER, filter);
KOB_TRACED_RECORD(GX_PTABLE, ptable);
KOB_TRACED_RECORD(GX_SHAPE, shape);
KOB_TRACED_RECORD(GX_SHAPECHECKREPAIRINFO, shapecheckrepairinfo);
KOB_TRACED_RECORD(GX_SHAPESCHECKREPAIRSUMMARY, shapecheckrepairsummary);
KOB_TRACED_RECORD(GX_SHAPESOURCE, shapesource);
KOB_TRACED_RECORD(GX_SPATIALCONSTRAINT, spatialconstraint);
KOB_TRACED_RECORD(GX_SPATIALREFINFO, spatialref);
KOB_TRACED_RECORD(GX_STABLE, stable);
KOB_TRACED_RECORD(KU_COORDSYS, coordsys);
KOB_TRACED_RECORD(KU_GEOGTRAN, geogtran);
KOB_TRACED_RECORD(TqGeoShapeInfo, geoshapeinfo);

// Columns, indexes, tables and streams.
KOB_TRACED_RECORD(GX_COLUMNINFO, columninfo);
KOB_TRACED_RECORD(GX_COLUMN_DEF, column_def);
KOB_TRACED_RECORD(GX_COLUMN_METADATA, column_metadata);
KOB_TRACED_RECORD(GX_DBTIMESTAMPTZINFO, dbtimestamptzinfo);
KOB_TRACED_RECORD(GX_FULLTEXTINDEXINFO, fulltextindexinfo);
KOB_TRACED_RECORD(GX_INDEXINFO, indexinfo);
KOB_TRACED_RECORD(GX_INDEX_DEF, index_def);
KOB_TRACED_RECORD(GX_INPUT_DESC, input_desc);
KOB_TRACED_RECORD(GX_SI_STATS, si_stats);
KOB_TRACED_RECORD(GX_SPATIAL_INDEXINFO, spatial_indexinfo);
KOB_TRACED_RECORD(GX_STREAM, stream);
KOB_TRACED_RECORD(GX_STREAM_SPEC, stream_spec);
KOB_TRACED_RECORD(GX_TABLE_METADATA, table_metadata);
KOB_TRACED_ARRAY(GX_EXTENT_STATS, extent_stats, int32_t);
KOB_TRACED_ARRAY(GX_EXTENT_STATS_ENVP, extent_stats_envp, int32_t);
KOB_TRACED_ARRAY(GX_MVLTABLE_TIMESTAMP, mvltable_timestamp, int32_t);
struct GX_GRID_STATS;
GX_API void GXS_apitrace_si_stats_body(const GX_GRID_STATS* grid);

// Queries and requests that the server works on.
KOB_TRACED_RECORD(GX_ATTRIBUTECONSTRAINT, attributeconstraint);
KOB_TRACED_RECORD(GX_DBANALYSISINFO, dbanalysisinfo);
KOB_TRACED_RECORD(GX_DBCALCULATEFIELDINFO, dbcalculatefieldinfo);
KOB_TRACED_RECORD(GX_DBSPATIALJOININFO, dbspatialjoininfo);
KOB_TRACED_RECORD(GX_QUERYCOLUMN, querycolumn);
KOB_TRACED_RECORD(GX_QUERYFROM, queryfrom);
KOB_TRACED_RECORD(GX_QUERYINFO, queryinfo);
KOB_TRACED_RECORD(GX_QUERYSELECT, queryselect);
KOB_TRACED_RECORD(GX_QUERYTABLE, querytable);
KOB_TRACED_RECORD(GX_QUERYWHERE, querywhere);
KOB_TRACED_RECORD(GX_SQL_CONSTRUCT, sql_construct);
KOB_TRACED_RECORD(GX_SQL_CONSTRUCT_A, sql_constructA);
GX_API void GXS_apitrace_sql_construct_body(const GX_SQL_CONSTRUCT* construct);
GX_API void GXS_apitrace_attribute_param(const void* value, int32_t present, int32_t type,
                                         int32_t size);

// Layers, registrations, locks, logs, states, versions, branches.
KOB_TRACED_RECORD(GX_ARCHIVEINFO, archiveinfo);
KOB_TRACED_RECORD(GX_BRANCHINFO, branchinfo);
KOB_TRACED_RECORD(GX_BRANCHJOIN, branchjoin);
KOB_TRACED_RECORD(GX_BRANCHSESSION, branchsession);
KOB_TRACED_RECORD(GX_LAYERINFO, layerinfo);
KOB_TRACED_RECORD(GX_LAYER_LOCKS, layer_locks);
KOB_TRACED_RECORD(GX_LAYER_STATS, layer_stats);
KOB_TRACED_RECORD(GX_LOCATORINFO, locatorinfo);
KOB_TRACED_RECORD(GX_LOCKINFO, lockinfo);
KOB_TRACED_RECORD(GX_LOGINFO, logfile);
KOB_TRACED_RECORD(GX_METADATAINFO, metadatainfo);
KOB_TRACED_RECORD(GX_MULTIBRANCHTABLE, multibranchtable);
KOB_TRACED_RECORD(GX_OBJECTLOCKINFO, objectlockinfo);
KOB_TRACED_RECORD(GX_REGINFO, reginfo);
KOB_TRACED_RECORD(GX_STATECOMPRESSINFO, statecompressinfo);
KOB_TRACED_RECORD(GX_STATEINFO, stateinfo);
KOB_TRACED_RECORD(GX_TABLE_LOCK, table_lock);
KOB_TRACED_RECORD(GX_VERSIONHISTORYINFO, versionhistoryinfo);
KOB_TRACED_RECORD(GX_VERSIONINFO, versioninfo);
// In C this is the type of a table's lock, too: an entry point names it, IN_AS(version_lock, lock).
GX_API void GXS_apitrace_version_lock(const char* name, const GX_TABLE_LOCK* value,
                                      uint32_t direction);
GX_API void GXS_apitrace_versionhistoryinfo_list(const char* name, int32_t count,
                                                 const GX_VERSIONHISTORYINFO* const* records,
                                                 uint32_t direction);

// Instances, servers, storage parameters, files.
KOB_TRACED_RECORD(GX_FILEINFO, fileinfo);
KOB_TRACED_RECORD(GX_INSTANCEINFO, instanceinfo);
KOB_TRACED_RECORD(GX_INSTANCE_CONFIG, instance_config);
KOB_TRACED_RECORD(GX_INSTANCE_LOCK, instance_lock);
KOB_TRACED_RECORD(GX_INSTANCE_STATE_LOCK, instance_state_lock);
KOB_TRACED_RECORD(GX_INSTANCE_STATS, instance_stats);
KOB_TRACED_RECORD(GX_INSTANCE_STATUS, instance_status);
KOB_TRACED_RECORD(GX_INSTANCE_TABLE_LOCK, instance_table_lock);
KOB_TRACED_RECORD(GX_INSTANCE_USER, instance_user);
KOB_TRACED_RECORD(GX_INSTANCE_VERSION_LOCK, instance_version_lock);
KOB_TRACED_RECORD(GX_SERVERINFO, serverinfo);
KOB_TRACED_ARRAY(GX_DIZOVAKEYWORD, dizovakeyword, int32_t);
KOB_TRACED_ARRAY(GX_DIZOVAPARAM, dizovaparam, int32_t);

// Rasters and XML.
KOB_TRACED_RECORD(GX_RASBANDINFO, rasbandinfo);
KOB_TRACED_RECORD(GX_RASCOLINFO, rascolinfo);
KOB_TRACED_RECORD(GX_RASCONSTRAINT, rasconstraint);
KOB_TRACED_RECORD(GX_RASTERATTR, rasterattr);
KOB_TRACED_RECORD(GX_RASTERINFO, rasterinfo);
KOB_TRACED_RECORD(GX_RASTILEINFO, rastileinfo);
KOB_TRACED_RECORD(GX_XMLCOLUMNINFO, xmlcolumninfo);
KOB_TRACED_RECORD(GX_XMLCONSTRAINT, xmlconstraint);
KOB_TRACED_RECORD(GX_XMLDOC, xmldoc);
KOB_TRACED_RECORD(GX_XMLINDEXINFO, xmlindexinfo);
KOB_TRACED_RECORD(GX_XMLSCHEMACOL, xmlschemacol);
KOB_TRACED_RECORD(GX_XMLSCHEMADOC, xmlschemadoc);
KOB_TRACED_RECORD(GX_XMLSCHEMAINFO, xmlschemainfo);
KOB_TRACED_RECORD(GX_XMLTAGINFO, xmltaginfo);

namespace kob::trace {

// What the trace shows of handles whose insides belong to folders above this one. They set these at
// start; until then a handle is shown by its address.
struct ShownStream {
  int32_t id, operation, status;
  int16_t num_columns;
  const GX_CONNECTION* handle;
  int32_t buffered_write, logfile_only;
};
struct ShownTable {  // of points or shapes
  int32_t concurrency;
  GX_SYSTEM_ENVELOPE extent;
  int64_t num_shapes;
  const GX_COORDREF* coordref;
};
struct Handles {
  ShownStream (*stream)(const GX_STREAM* stream);
  ShownTable (*ptable)(const GX_PTABLE* table);
  ShownTable (*stable)(const GX_STABLE* table);
};
extern Handles handles;

}  // namespace kob::trace

#endif  // KOB_CLIENT_TRACE_FORMATTERS_H_
