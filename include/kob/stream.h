/* Streams: rows that go to and come from the server. Images in rows: raster_stream.h. */
#ifndef KOB_STREAM_H
#define KOB_STREAM_H

#include "kob/column.h"
#include "kob/date.h"
#include "kob/error.h"
#include "kob/projection.h"
#include "kob/query.h"
#include "kob/shape.h"
#include "kob/types.h"
#include "kob/xml.h"

struct GX_LOGINFO;       /* log_file.h */
struct GX_RASCONSTRAINT; /* raster.h */

enum { GX_SHAPE_FILTER = 1, GX_ID_FILTER = 2 };

/* A log file that is open. */
typedef int32_t GX_LOG;

/* How a filter's shape F and a stored shape S must lie to each other. What lies only on the
 * boundary of an area is not in it. */
enum {
  SM_ENVP = 0,         /* their envelopes meet */
  SM_ENVP_BY_GRID = 1, /* their envelopes meet */
  SM_CP = 2,           /* they have a vertex in common */
  SM_LCROSS = 3,       /* their lines or boundaries cross; ends of lines, and stretches that they
                          have in common, are no crossings */
  SM_COMMON = 4,       /* they have a segment in common */
  SM_CP_OR_LCROSS = 5, /* SM_CP or SM_LCROSS */
  SM_ET_OR_AI = 6,     /* they have any point in common */
  SM_AI = 7,           /* their interiors meet: the usual window */
  SM_AI_NO_ET = 8,     /* their interiors meet, their boundaries don't */
  SM_PC = 9,           /* F lies in S */
  SM_SC = 10,          /* S lies in F */
  SM_PC_NO_ET = 11,    /* F lies in S, and their boundaries don't meet */
  SM_SC_NO_ET = 12,    /* S lies in F, and their boundaries don't meet */
  SM_PIP = 13,         /* the first point of F lies in the area S or on its boundary */
  SM_IDENTICAL = 15,   /* they are equal */
  SM_CBM = 16          /* as the relation text says, in which F comes first: "T*****FF*" finds what
                          lies in F, "T*F**F***" what F lies in */
};

/*
 * A filter needs its table, column, type, shape (or id) and `method`, and `truth` 1: zeros ask for
 * the rows outside of an envelope. There are four forms. GX_FILTER_A, with texts in UTF-8 and ids
 * of 64 bits, is the one to take with GX_stream_set_spatial_constraints64; GX_FILTER is its like
 * for UTF-16. The two with 32 are for programs whose ids have 32 bits. The shape may have another
 * coordinate system than the layer, and reach beyond what that holds: the whole world, if need be.
 * In degrees, and on maps that go around the earth, it may lie beyond the end: from 170 to 190 it
 * finds what is at -175. Shapes that lie from 170 to 190 themselves are found at -175, too. The
 * earth has no border at the 180th meridian, nor at a pole: what lies there lies in the window of
 * the whole earth, and in one from 170 to 190. A shape that is kept in two parts, one that ends at
 * 180 and one that begins at -180, is found as the one shape that it is. What reaches more than
 * five times around the earth is only found where its own numbers are.
 */
typedef struct GX_FILTER {
  WChar table[420];
  WChar column[130];
  int32_t filter_type;
  __extension__ union {
    GX_SHAPE* shape;
    int64_t id;
  };
  WChar id_table[420];
  int32_t method;
  int32_t truth;      /* 0: only rows that fail the test */
  WChar* cbm_source;  /* the relation text; the caller's */
  char* cbm_compiled; /* what travels of it */
} GX_FILTER;
GX_RECORD_SIZE(GX_FILTER, 1976);
GX_FIELD_AT(GX_FILTER, shape, 1104);
GX_FIELD_AT(GX_FILTER, method, 1952);

/* Filters for functions without W, which take texts in UTF-8, and for functions
 * without 64, whose rows have ids of 32 bits. */
typedef struct GX_FILTER_32 {
  WChar table[420];
  WChar column[129];
  int32_t filter_type;
  __extension__ union {
    GX_SHAPE* shape;
    struct {
      int32_t id;
      WChar id_table[420];
    } row;
  };
  int32_t method;
  int32_t truth;
  WChar* cbm_source;
  char* cbm_compiled;
} GX_FILTER_32;

typedef struct GX_FILTER_A {
  char table[420];
  char column[129];
  int32_t filter_type;
  __extension__ union {
    GX_SHAPE* shape;
    int64_t id;
  };
  char id_table[420];
  int32_t method;
  int32_t truth;
  char* cbm_source;
  char* cbm_compiled;
} GX_FILTER_A;

typedef struct GX_FILTER_32_A {
  char table[420];
  char column[129];
  int32_t filter_type;
  __extension__ union {
    GX_SHAPE* shape;
    struct {
      int32_t id;
      char id_table[420];
    } row;
  };
  int32_t method;
  int32_t truth;
  char* cbm_source;
  char* cbm_compiled;
} GX_FILTER_32_A;

/* How much a stream gathers before it is sent. The server interprets all but the pool size. */
typedef struct GX_STREAM_SPEC {
  int32_t min_size, max_size, min_objects, max_array_size;
  int32_t attribute_bytes, shape_point_bytes, blob_byte, max_bytes_per_blob;
  int32_t pool_size;
  int32_t extra_value;
} GX_STREAM_SPEC;
GX_RECORD_SIZE(GX_STREAM_SPEC, 40);

/* Bytes of a large object. */
typedef struct GX_BLOB_INFO {
  int32_t blob_length;
  char* blob_buffer;
} GX_BLOB_INFO;
typedef struct GX_CLOB_INFO {
  int32_t clob_length;
  char* clob_buffer;
} GX_CLOB_INFO;
typedef struct GX_NCLOB_INFO {
  int32_t nclob_length;
  WChar* nclob_buffer;
} GX_NCLOB_INFO;
/* Gives back what getters put into them. The records themselves are the caller's. */
GX_API void GX_blob_free(GX_BLOB_INFO* blob);
GX_API void GX_clob_freeW(GX_CLOB_INFO* clob);
GX_API void GX_clob_free(GX_CLOB_INFO* clob);
GX_API void GX_nclob_free(GX_NCLOB_INFO* nclob);

/* What a column of a row holds. */
enum { GX_VALUE_NULL = 1, GX_VALUE_PRESENT = 2, GX_SHAPE_NOT_CARRIED = 3 };

/* A value bound to a marker of a statement. */
typedef struct GX_PARAMETER_SLOT {
  void* value;
  void* alternative; /* another form of it: a text beside 8-bit text, a GX_TM beside an OLE date */
  uint16_t* indicator;
  int32_t use_alternative;
} GX_PARAMETER_SLOT;
GX_RECORD_SIZE(GX_PARAMETER_SLOT, 32);

/* The row that a stream is at. Programs that serve streams fill and read it. */
typedef struct GX_STREAM_ROW {
  int16_t num_columns;
  GX_COLUMN_DEF* columns;
  int16_t num_parameters;
  GX_INPUT_DESC* parameter_descs;
  GX_PARAMETER_SLOT* parameters;
  uint16_t* indicators;
  void** values;  /* of the caller when a row is sent, the row's own buffers when it is fetched */
  void** buffers; /* one per column, of the size that its type needs */
  int16_t num_masks;
  int32_t* masks; /* per spatial filter, when they were asked for */
  uint32_t* entity_flags;
  int32_t dates_in_parts; /* 1: dates travel as GX_TM, else as OLE dates */
} GX_STREAM_ROW;

/*
 * Functions. A status is GXE_SUCCESS or a GXE_ code, which the stream keeps with its text for
 * GX_stream_get_ext_errorW, not the connection. Names without W take text in UTF-8.
 *
 * A stream is defined (what to write or to read), executed, and, for a result, fetched from until
 * GXE_STREAM_FINISHED. GX_stream_close makes it ready for another definition; with a reset write
 * mode, filters, log file, state or branch, and the reference of results go. It sends the rows that
 * still wait, as GX_stream_free does. GXE_LOCK_CONFLICT when others write all the while: a stream
 * that was to be closed keeps its rows and can be closed again, one that is freed loses them.
 *
 * In PostgreSQL a result that isn't read to its end keeps others from altering its table, and
 * VACUUM from tidying up: close its stream. That takes some 20 ms when much is left, since the
 * server has to be told to stop: who wants the first rows alone asks for them by LIMIT. A query
 * that calls a function which may write runs to its end.
 */
GX_API int32_t GX_stream_create(GX_CONNECTION* handle, GX_STREAM** stream);
GX_API int32_t GX_stream_free(GX_STREAM* stream);
GX_API int32_t GX_stream_close(GX_STREAM* stream, int32_t reset);
GX_API int32_t GX_stream_get_connection(GX_STREAM* stream, GX_CONNECTION** stream_handle);
GX_API int32_t GX_stream_in_progress(GX_STREAM* stream, int32_t* in_progress);
GX_API int32_t GX_stream_get_ext_errorW(GX_STREAM* stream, GX_ERROR* error);
GX_API int32_t GX_connection_get_stream_spec(GX_CONNECTION* handle, GX_STREAM_SPEC* spec);
GX_API int32_t GX_connection_set_stream_spec(GX_CONNECTION* handle, const GX_STREAM_SPEC* spec);

/*
 * Definitions. Rows are inserted one with each execution; GX_stream_update_row... updates the row
 * whose id the variable holds then. The id of the last row that was inserted, into a registered
 * table whose ids the engine gives, is told until the stream is closed. Where a trigger of the
 * table leaves a row out without a word, that counts as stored: its id is told, but no row has it.
 * A table that isn't registered goes by its key of whole numbers. In SQLite that is an INTEGER
 * PRIMARY KEY alone; beside any other, as "id bigint PRIMARY KEY", ids are refused until the table
 * is registered with it (GXE_INVALID_ROW_ID_COLUMN).
 * Ids begin with 1: rows with lower ones, which other programs make, are found and changed by a
 * where clause. Each stream has ids of its own in reserve, so they don't tell which row came first:
 * who follows a table gives it an archive, and asks for its differences (archive.h).
 */
GX_API int32_t GX_stream_insert_tableW(GX_STREAM* stream, const WChar* table,
                                       int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_insert_table(GX_STREAM* stream, const char* table, int16_t num_attributes,
                                      const char* const* columns);
GX_API int32_t GX_stream_set_row64W(GX_STREAM* stream, const WChar* table, int64_t feature_id,
                                    int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_set_rowW(GX_STREAM* stream, const WChar* table, int32_t feature_id,
                                  int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_update_row64W(GX_STREAM* stream, const WChar* table, int64_t* feature_id,
                                       int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_update_rowW(GX_STREAM* stream, const WChar* table, int32_t* feature_id,
                                     int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_update_tableW(GX_STREAM* stream, const WChar* table,
                                       int16_t num_attributes, const WChar* const* columns,
                                       const WChar* where);
GX_API int32_t GX_stream_last_inserted_row_id64(GX_STREAM* stream, int64_t* last_row_id);
GX_API int32_t GX_stream_last_inserted_row_id(GX_STREAM* stream, int32_t* last_row_id);

/*
 * Definitions without W, and for ids of the other width. An ordered update names all rows
 * that it will write, in their order.
 */
GX_API int32_t GX_stream_set_row64(GX_STREAM* stream, const char* table, int64_t feature_id,
                                   int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_set_row(GX_STREAM* stream, const char* table, int32_t feature_id,
                                 int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_update_row64(GX_STREAM* stream, const char* table, int64_t* feature_id,
                                      int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_update_row(GX_STREAM* stream, const char* table, int32_t* feature_id,
                                    int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_update_table(GX_STREAM* stream, const char* table, int16_t num_attributes,
                                      const char* const* columns, const char* where);
GX_API int32_t GX_stream_update_ordered64(GX_STREAM* stream, const char* table, int64_t* feature_id,
                                          const int64_t* id_list, int64_t id_count,
                                          int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_update_ordered(GX_STREAM* stream, const char* table, int32_t* feature_id,
                                        const int32_t* id_list, int32_t id_count,
                                        int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_update_sdodim_table(GX_STREAM* stream, const char* table_name);
GX_API int32_t GX_stream_update_ordered64W(GX_STREAM* stream, const WChar* table,
                                           int64_t* feature_id, const int64_t* id_list,
                                           int64_t id_count, int16_t num_attributes,
                                           const WChar* const* columns);
GX_API int32_t GX_stream_update_orderedW(GX_STREAM* stream, const WChar* table, int32_t* feature_id,
                                         const int32_t* id_list, int32_t id_count,
                                         int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_update_sdodim_tableW(GX_STREAM* stream, const WChar* table_name);

/*
 * Rows of a list of ids, all at once or, after a failure, none. Deletions are done when the call
 * returns, and leave the stream free for its next definition. So are copies into the state that is
 * edited, of rows as they are at the other state of GX_stream_set_state64 (of any type but 0), and
 * rows that come back from the lineage as they were before somebody deleted them.
 *
 * A row that is gone at the other state will be so here, too. GXE_ROW_NOT_FOUND is for an id that
 * no row has had on either line. Deletions and GX_stream_restore_rows64, which drops what the state
 * itself has changed, take it for done.
 */
GX_API int32_t GX_stream_delete_by_id_list64(GX_STREAM* stream, const char* table,
                                             const int64_t* id_list, int64_t id_count);
GX_API int32_t GX_stream_delete_by_id_list(GX_STREAM* stream, const char* table,
                                           const int32_t* id_list, int32_t id_count);
GX_API int32_t GX_stream_delete_by_id_list64W(GX_STREAM* stream, const WChar* table,
                                              const int64_t* id_list, int64_t id_count);
GX_API int32_t GX_stream_delete_by_id_listW(GX_STREAM* stream, const WChar* table,
                                            const int32_t* id_list, int32_t id_count);
GX_API int32_t GX_stream_copy_state_rows64(GX_STREAM* stream, const char* table,
                                           const int64_t* row_id_list, int64_t row_id_count);
GX_API int32_t GX_stream_copy_state_rows(GX_STREAM* stream, const char* table,
                                         const int32_t* row_id_list, int32_t row_id_count);
GX_API int32_t GX_stream_copy_state_rows64W(GX_STREAM* stream, const WChar* table,
                                            const int64_t* row_id_list, int64_t row_id_count);
GX_API int32_t GX_stream_copy_state_rowsW(GX_STREAM* stream, const WChar* table,
                                          const int32_t* row_id_list, int32_t row_id_count);
GX_API int32_t GX_stream_restore_rows64(GX_STREAM* stream, const char* table,
                                        const int64_t* row_id_list, int64_t row_id_count);
GX_API int32_t GX_stream_restore_rows(GX_STREAM* stream, const char* table,
                                      const int32_t* row_id_list, int32_t row_id_count);
GX_API int32_t GX_stream_restore_rows64W(GX_STREAM* stream, const WChar* table,
                                         const int64_t* row_id_list, int64_t row_id_count);
GX_API int32_t GX_stream_restore_rowsW(GX_STREAM* stream, const WChar* table,
                                       const int32_t* row_id_list, int32_t row_id_count);
GX_API int32_t GX_stream_restore_rows_from_lineage_by_rowid64(GX_STREAM* stream, const char* table,
                                                              const int64_t* row_id_list,
                                                              int64_t row_id_count);
GX_API int32_t GX_stream_restore_rows_from_lineage_by_rowid(GX_STREAM* stream, const char* table,
                                                            const int32_t* row_id_list,
                                                            int32_t row_id_count);
GX_API int32_t GX_stream_restore_rows_from_lineage_by_rowid64W(GX_STREAM* stream,
                                                               const WChar* table,
                                                               const int64_t* row_id_list,
                                                               int64_t row_id_count);
GX_API int32_t GX_stream_restore_rows_from_lineage_by_rowidW(GX_STREAM* stream, const WChar* table,
                                                             const int32_t* row_id_list,
                                                             int32_t row_id_count);
GX_API int32_t GX_stream_sync_delete_by_id_list64(GX_STREAM* stream, const WChar* table,
                                                  const int64_t* id_list, int64_t id_count);
GX_API int32_t GX_stream_sync_delete_by_id_list(GX_STREAM* stream, const WChar* table,
                                                const int32_t* id_list, int32_t id_count);
GX_API int32_t GX_stream_delete_row64(GX_STREAM* stream, const char* table, int64_t feature_id);
GX_API int32_t GX_stream_delete_row(GX_STREAM* stream, const char* table, int32_t feature_id);
GX_API int32_t GX_stream_delete_row64W(GX_STREAM* stream, const WChar* table, int64_t feature_id);
GX_API int32_t GX_stream_delete_rowW(GX_STREAM* stream, const WChar* table, int32_t feature_id);

/*
 * Rows that a where clause finds; null or an empty one means all. The clause is SQL, and may go on
 * with an order and a limit. What comes from outside has a marker there, which takes the value of
 * GX_stream_set_dynamic_bind. GX_stream_delete_table and the log files' rows wait for
 * GX_stream_execute; the values of GX_stream_delete_from_table are bound before, and stay bound
 * until the stream is closed. A log file of another table is refused (GXE_INVALID_PARAMETER): other
 * rows have the same ids. So is one with the values of a column whose name another column has got
 * since. In SQLite a column that was dropped ahead of it, with a new one behind, looks the same:
 * then the log file is to be made anew.
 */
GX_API int32_t GX_stream_delete_from_table(GX_STREAM* stream, const char* table,
                                           const char* where_clause);
GX_API int32_t GX_stream_delete_table(GX_STREAM* stream, const char* table,
                                      const char* where_clause);
GX_API int32_t GX_stream_delete_from_tableW(GX_STREAM* stream, const WChar* table,
                                            const WChar* where_clause);
GX_API int32_t GX_stream_delete_tableW(GX_STREAM* stream, const WChar* table,
                                       const WChar* where_clause);
GX_API int32_t GX_stream_delete_table_by_logfile(GX_STREAM* stream, GX_LOG fes, const WChar* table,
                                                 const WChar* where);
GX_API int32_t GX_stream_update_table_by_logfile(GX_STREAM* stream, GX_LOG fes, const WChar* table,
                                                 int16_t num_attributes,
                                                 const WChar* const* columns, const WChar* where);
GX_API int32_t GX_stream_update_branch_by_logfile(GX_STREAM* stream, GX_LOG fes, const WChar* table,
                                                  int16_t num_attributes,
                                                  const WChar* const* columns, const WChar* where,
                                                  double to_moment, int32_t exclude_logfile);

/*
 * Definitions of rows to read: by columns, tables and a where clause, by the description of a query
 * (query.h), by a statement of SQL, which may also write, or by the number of a query that the
 * server keeps. A log file limits a query to the rows whose ids it holds; one of another table is
 * refused (GXE_INVALID_PARAMETER), unless one of the two is a view. The order of the rows is no
 * part of a where clause: GX_queryinfo_set_by_clause takes it. NULLs, LIKE and capitals are not the
 * same to all databases (query.h). A reference for the results (GX_stream_set_output_coordref) is
 * set before the definition. Columns to read and clauses are SQL, also where they are only names:
 * query.h tells how a name from outside gets there.
 *
 * A shape that SQL computes, as in "SELECT coalesce(shape, old_shape)", comes as a blob: of
 * PostgreSQL for GX_shape_generate_from_WKB, of SQLite for GX_shape_generate_from_sqliteblob, and
 * then for a shape that has the layer's reference.
 *
 * SQL can put longer texts into a SQLite store than their column has, which come only by
 * GX_stream_get_dynamic_string, and greater numbers: GXE_INVALID_COLUMN_VALUE. PostgreSQL doesn't.
 *
 * A query for 100 ids ("id IN (...)") is 7 times as fast as 100 calls of GX_stream_fetch_row64. In
 * a SQLite store a result that isn't read to its end keeps what others write meanwhile in
 * `STORE-wal`, which grows until the stream is closed. A later commit makes it short again.
 */
GX_API int32_t GX_stream_queryW(GX_STREAM* stream, int16_t num_attributes,
                                const WChar* const* columns, const GX_SQL_CONSTRUCT* construct);
GX_API int32_t GX_stream_query(GX_STREAM* stream, int16_t num_attributes,
                               const char* const* columns, const GX_SQL_CONSTRUCT_A* construct);
GX_API int32_t GX_stream_query_logfileW(GX_STREAM* stream, const WChar* logfile,
                                        int16_t num_attributes, const WChar* const* columns,
                                        const GX_SQL_CONSTRUCT* construct);
GX_API int32_t GX_stream_query_logfile(GX_STREAM* stream, const char* logfile,
                                       int16_t num_attributes, const char* const* columns,
                                       const GX_SQL_CONSTRUCT_A* construct);
GX_API int32_t GX_stream_query_with_info(GX_STREAM* stream, const GX_QUERYINFO* query_info);
GX_API int32_t GX_stream_prepare_sqlW(GX_STREAM* stream, const WChar* sql_stmt);
GX_API int32_t GX_stream_prepare_sql(GX_STREAM* stream, const char* sql_stmt);
/* A query that the server keeps under a number. Those for SQLite and PostgreSQL keep none
 * (GXE_DBMS_UNSUPPORTED). */
GX_API int32_t GX_stream_query_using_predefinedW(GX_STREAM* stream, int32_t num_tables,
                                                 const WChar* const* tables, int32_t query_id);
GX_API int32_t GX_stream_query_using_predefined(GX_STREAM* stream, int32_t num_tables,
                                                const char* const* tables, int32_t query_id);

/*
 * Row ids of UUIDs, in their order, 0 for one that no row has at the stream's state or moment, or
 * in a new log file, which the record then describes (GX_log_open_log), with a bit for each that
 * was not found. And the ids of rows that an archive has as inserted, updated and deleted between
 * two OLE dates, in arrays to be given back. The stream must not be defined, and stays so.
 */
GX_API int32_t GX_stream_query_rowid_by_uuid64W(GX_STREAM* stream, const WChar* table,
                                                const WChar* uuid_column,
                                                const WChar* const* uuid_array, int64_t num_uuids,
                                                uint32_t* not_found_bit_array,
                                                struct GX_LOGINFO* logfile);
GX_API int32_t GX_stream_query_rowid_by_uuidW(GX_STREAM* stream, const WChar* table,
                                              const WChar* uuid_column,
                                              const WChar* const* uuid_array, int32_t num_uuids,
                                              uint32_t* not_found_bit_array,
                                              struct GX_LOGINFO* logfile);
GX_API int32_t GX_stream_query_rowid_by_uuid64(GX_STREAM* stream, const char* table,
                                               const char* uuid_column,
                                               const char* const* uuid_array, int64_t num_uuids,
                                               uint32_t* not_found_bit_array,
                                               struct GX_LOGINFO* logfile);
GX_API int32_t GX_stream_query_rowid_by_uuid(GX_STREAM* stream, const char* table,
                                             const char* uuid_column, const char* const* uuid_array,
                                             int32_t num_uuids, uint32_t* not_found_bit_array,
                                             struct GX_LOGINFO* logfile);
GX_API int32_t GX_stream_query_rowid_by_uuid_array64W(GX_STREAM* stream, const WChar* table,
                                                      const WChar* uuid_column,
                                                      const WChar* const* uuid_array,
                                                      int64_t num_uuids, int64_t* rowid_array);
GX_API int32_t GX_stream_query_rowid_by_uuid_arrayW(GX_STREAM* stream, const WChar* table,
                                                    const WChar* uuid_column,
                                                    const WChar* const* uuid_array,
                                                    int32_t num_uuids, int32_t* rowid_array);
GX_API int32_t GX_stream_query_rowid_by_uuid_array64(GX_STREAM* stream, const char* table,
                                                     const char* uuid_column,
                                                     const char* const* uuid_array,
                                                     int64_t num_uuids, int64_t* rowid_array);
GX_API int32_t GX_stream_query_rowid_by_uuid_array(GX_STREAM* stream, const char* table,
                                                   const char* uuid_column,
                                                   const char* const* uuid_array, int32_t num_uuids,
                                                   int32_t* rowid_array);
GX_API int32_t GX_stream_query_archive_differences64(
    GX_STREAM* stream, const WChar* archive, double from_date, double to_date,
    int64_t* num_insert_oids, int64_t** insert_oids, int64_t* num_update_oids,
    int64_t** update_oids, int64_t* num_delete_oids, int64_t** delete_oids);
GX_API int32_t GX_stream_query_archive_differences(GX_STREAM* stream, const WChar* archive,
                                                   double from_date, double to_date,
                                                   int32_t* num_insert_oids, int32_t** insert_oids,
                                                   int32_t* num_update_oids, int32_t** update_oids,
                                                   int32_t* num_delete_oids, int32_t** delete_oids);
GX_API int32_t GX_archive_differences_free64(int64_t* insert_oids, int64_t* update_oids,
                                             int64_t* delete_oids);
GX_API int32_t GX_archive_differences_free(int32_t* insert_oids, int32_t* update_oids,
                                           int32_t* delete_oids);

/*
 * Values for the next row, by the number of their column, from 1. Null stands for NULL, and so does
 * a large object with a length of 0, unless it is bound; one whose buffer is null is refused with
 * GXE_INVALID_COLUMN_VALUE. SQLite has no NaN, and stores NULL for one, which a column without
 * nulls refuses. A setter copies the value; bound storage is read with each execution, and its
 * indicator says whether there is a value (GX_VALUE_NULL, GX_VALUE_PRESENT). A column has either.
 * What was set is gone once the row was sent: each row wants all its columns set, or it is refused
 * with GXE_COLUMN_NOT_BOUND. What was set of a row that is refused so, before it is sent, stays:
 * set what is missing and execute it again, or set all columns anew. A value that a setter refuses
 * leaves its column without any.
 *
 * Bound storage is of the column's type, for rows that are written and for results:
 *
 *   numbers           int16_t, int32_t, int64_t, float or double
 *   dates             double, an OLE date
 *   texts, UUIDs      WChar[]; char[] for a function without W, but for a GX_NSTRING_TYPE, which is
 *                     WChar[] there, too
 *   large objects     GX_BLOB_INFO, GX_CLOB_INFO, GX_NCLOB_INFO, with lengths in bytes. Texts are
 *                     in UTF-16, but a CLOB is in the code page for a function without W
 *   all other types   GX_SHAPE, GX_XMLDOC, GX_DBTIMESTAMPTZINFO, made by the caller
 *
 * GX_stream_set_clob takes a text up to its first zero, whatever length it has. In all other large
 * texts a zero is a letter, which SQLite stores and PostgreSQL refuses with
 * GXE_CODEPAGE_CONVERSION.
 */
GX_API int32_t GX_stream_set_stringW(GX_STREAM* stream, int16_t column, const WChar* string_val);
GX_API int32_t GX_stream_set_string(GX_STREAM* stream, int16_t column, const char* string_val);
GX_API int32_t GX_stream_set_uuidW(GX_STREAM* stream, int16_t column, const WChar* uuid_val);
GX_API int32_t GX_stream_set_uuid(GX_STREAM* stream, int16_t column, const char* uuid_val);
GX_API int32_t GX_stream_set_clobW(GX_STREAM* stream, int16_t column, const GX_CLOB_INFO* clob_val);
GX_API int32_t GX_stream_set_clob(GX_STREAM* stream, int16_t column, const GX_CLOB_INFO* clob_val);
GX_API int32_t GX_stream_set_date(GX_STREAM* stream, int16_t column, const GX_TM* date_val);
GX_API int32_t GX_stream_bind_input_columnW(GX_STREAM* stream, int16_t column, void* data,
                                            uint16_t* indicator);
GX_API int32_t GX_stream_bind_input_column(GX_STREAM* stream, int16_t column, void* data,
                                           uint16_t* indicator);
/*
 * Values for the markers ("?") of a clause or a statement, by their place, from 1. Each execution
 * reads them anew. Queries and statements want them before they are defined, updates and deletions
 * before they first run. From then on a marker keeps its type and length, but takes another
 * variable, unless it is one of a prepared statement. Markers take no large objects, shapes and
 * documents, and a GX_NSTRING_TYPE is a WChar[] without W, too.
 * Behind GX_stream_close without a reset none can be bound before the next definition
 * (GXE_OUT_OF_SEQUENCE).
 */
GX_API int32_t GX_stream_set_dynamic_bindW(GX_STREAM* stream, int16_t position, int32_t kob_type,
                                           int32_t length, void* data, uint16_t* indicator);
GX_API int32_t GX_stream_set_dynamic_bind(GX_STREAM* stream, int16_t position, int32_t kob_type,
                                          int32_t length, void* data, uint16_t* indicator);
GX_API int32_t GX_stream_set_dynamic_bind_info(GX_STREAM* stream, int16_t column,
                                               int32_t bind_info);
GX_API int32_t GX_stream_set_smallint(GX_STREAM* stream, int16_t column, const int16_t* short_val);
GX_API int32_t GX_stream_set_integer(GX_STREAM* stream, int16_t column, const int32_t* int_val);
GX_API int32_t GX_stream_set_int64(GX_STREAM* stream, int16_t column, const int64_t* int64_val);
GX_API int32_t GX_stream_set_float(GX_STREAM* stream, int16_t column, const float* float_val);
GX_API int32_t GX_stream_set_double(GX_STREAM* stream, int16_t column, const double* double_val);
GX_API int32_t GX_stream_set_oledate(GX_STREAM* stream, int16_t column,
                                     const double* timestamp_val);
GX_API int32_t GX_stream_set_nstring(GX_STREAM* stream, int16_t column, const WChar* string_val);
GX_API int32_t GX_stream_set_blob(GX_STREAM* stream, int16_t column, const GX_BLOB_INFO* blob_val);
GX_API int32_t GX_stream_set_nclob(GX_STREAM* stream, int16_t column,
                                   const GX_NCLOB_INFO* nclob_val);
GX_API int32_t GX_stream_set_shape(GX_STREAM* stream, int16_t column, const GX_SHAPE* shape_val);
GX_API int32_t GX_stream_set_xml(GX_STREAM* stream, int16_t column, const GX_XMLDOC* xml_val);
GX_API int32_t GX_stream_set_timestamptz(GX_STREAM* stream, int16_t column,
                                         const GX_DBTIMESTAMPTZINFO* timestamptz_val);

/*
 * Spatial filters, for a query that is or will be defined. All are for one column, by the name of
 * its table even where that has an alias, and all must hold; none removes them. The search order is
 * 1 to 3, of which servers make what they like. A view is searched by the layer that it shows, row
 * by row. The shape of GX_ID_FILTER is that of the row as the stream sees it when the filters are
 * set. Statements of SQL take no filters: GX_connection_get_spatial_filter_sql (sql_fragments.h)
 * has a condition for them.
 *
 * With `calc_masks` 1 each row also tells how the shape of each filter lies to its own: a word with
 * the bits of GX_shape_find_relation (shape_relations.h), 0x10 where the row's lies within that of
 * the filter, and 0 for the methods SM_ENVP and SM_ENVP_BY_GRID. GX_stream_get_spatial_masks needs
 * room for one word per filter.
 */
GX_API int32_t GX_stream_set_spatial_constraints64W(GX_STREAM* stream, int16_t search_order,
                                                    int32_t calc_masks, int16_t num_filters,
                                                    const GX_FILTER* filters);
GX_API int32_t GX_stream_set_spatial_constraintsW(GX_STREAM* stream, int16_t search_order,
                                                  int32_t calc_masks, int16_t num_filters,
                                                  const GX_FILTER_32* filters);
GX_API int32_t GX_stream_set_spatial_constraints64(GX_STREAM* stream, int16_t search_order,
                                                   int32_t calc_masks, int16_t num_filters,
                                                   const GX_FILTER_A* filters);
GX_API int32_t GX_stream_set_spatial_constraints(GX_STREAM* stream, int16_t search_order,
                                                 int32_t calc_masks, int16_t num_filters,
                                                 const GX_FILTER_32_A* filters);

/*
 * Settings, which stay until the stream is closed with a reset. The first two choose what versioned
 * tables hold: the rows of a state, or how they differ from those of another one (a type other than
 * 0); the rows of a branch at a moment, an OLE date. A statement of SQL takes no notice of them: it
 * reads and writes the tables themselves. In a SQLite store these are the types, for rows that were
 * changed on the way to `source_id` and not on that to `differences`:
 *
 *                    there unchanged   there changed   there deleted
 *     new here              1
 *     changed here          2                3               4
 *     deleted here          5                6
 *
 * 3, 4 and 6 are conflicts. The rows are as they are here, for 5 and 6 as they are there.
 */
GX_API int32_t GX_stream_set_state64(GX_STREAM* stream, int64_t source_id, int64_t differences,
                                     int32_t difference_type);
GX_API int32_t GX_stream_set_state(GX_STREAM* stream, int32_t source_id, int32_t differences,
                                   int32_t difference_type);
GX_API int32_t GX_stream_set_branch_moment(GX_STREAM* stream, int32_t branch_id, double from_moment,
                                           double to_moment, int32_t query_type);
/* Only shapes in this spatial reference; -1 for all. SQLite and PostgreSQL take nothing but -1. */
GX_API int32_t GX_stream_set_srid_filter(GX_STREAM* stream, int32_t srid);
/*
 * An open log file takes the ids, or the values of its column, of its table's rows that are read or
 * written. With `logfile_only` nothing else comes, also of GX_stream_fetch_row: a query has filled
 * the log file when it was executed, and has no rows to fetch (GXE_OUT_OF_SEQUENCE).
 */
GX_API int32_t GX_stream_set_logfile(GX_STREAM* stream, GX_LOG fdes, int32_t logfile_only);
/* The reference of a column that is written, or that a statement gives. */
GX_API int32_t GX_stream_set_coordref(GX_STREAM* stream, int16_t column, GX_COORDREF* coordref);
/* Shapes come projected into this reference. The transformation may be null. */
GX_API int32_t GX_stream_set_output_coordref(GX_STREAM* stream, const GX_COORDREF* coordref,
                                             const KU_GEOGTRAN* geogtran);
/* Shapes of a statement's column come with heights (0x10000) and measures (0x80000), or without. */
GX_API int32_t GX_stream_set_shape_dimension(GX_STREAM* stream, int16_t column,
                                             int32_t shp_dimensions);
GX_API int32_t GX_stream_set_raster_constraint(GX_STREAM* stream,
                                               const struct GX_RASCONSTRAINT* constraint);

/*
 * Execution. With buffered writes rows travel many at a time, in blocks. A block is stored as a
 * whole or not at all, and what became of it is the status of a later row, which is not stored
 * then, of the flush or of the close. The mode is set between the definition and the first row.
 * After GXE_LOCK_CONFLICT in a flush the rows wait on; after GXE_SCHEMA_CHANGED define it anew.
 *
 * Rows that were not stored are told by their numbers in the text of the failure. When the
 * connection goes (GXE_DBMS_UNREACHABLE) while a DBMS commits them, the text says that it is not
 * known whether they were stored: connect again and look for one of them before you send them
 * again. Those that are told together were stored together, or none of them. It says so, too, of
 * what a single GX_stream_execute changes outside of a transaction.
 */
GX_API int32_t GX_stream_execute(GX_STREAM* stream);
GX_API int32_t GX_stream_set_write_mode(GX_STREAM* stream, int32_t buffered);
GX_API int32_t GX_stream_flush_buffered_writes(GX_STREAM* stream);

/*
 * Results. In a SQLite store the rows are those that were there at the execution, whatever is
 * written while they are fetched; until they are read to the end or the stream is closed, the file
 * with "-wal" behind its name grows. Other streams of the connection see what has been written.
 *
 * Bound storage is filled by each fetch; getters read the current row. GXE_NULL_VALUE for NULL. A
 * text needs room for the size of its column, which is what the store declares, and a terminator;
 * without W it counts in bytes: GX_stream_get_stringW and GX_stream_get_dynamic_string take all
 * characters. GX_stream_get_int64 takes GX_INT64_TYPE, GX_INT32_TYPE and GX_FLOAT64_TYPE,
 * GX_stream_get_integer takes GX_INT32_TYPE and GX_INT64_TYPE (GXE_OVERFLOW_32BIT for a number that
 * needs more than 32 bits), every other getter its own type alone (GX_NSTRING_TYPE:
 * GX_stream_get_nstring). Buffers of large objects are malloc's, or null to get one; an object is
 * given once for each row. After GX_stream_get_shape the caller's shape has the system of the
 * layer: a window that is made in it next has its coordinates in that.
 *
 * What SQL computes has a type that follows from its text and the declared columns, whatever the
 * values are: `SELECT count(*)` and `sum(n)` of whole numbers are GX_INT64_TYPE, `avg(n)` is
 * GX_FLOAT64_TYPE, `n + 1` and `max(n)` are what n is. Bound storage must have that type:
 * GX_stream_describe_column tells it, and CAST changes it. `n * 1000` that needs more bits than n
 * has can't be read; `CAST(n AS bigint) * 1000` can.
 *
 * Where n is a GX_INT64_TYPE itself, `sum(n)` is a GX_FLOAT64_TYPE. One with more digits than that
 * has can't be read, nor can such a mean in PostgreSQL: `CAST(sum(n) AS bigint)` and
 * `CAST(avg(n) AS double precision)` can.
 *
 * How many rows an UPDATE or a DELETE has changed tells `RETURNING id`: each of them is a row of
 * the result, and GXE_STREAM_FINISHED at once means none.
 */
GX_API int32_t GX_stream_fetch(GX_STREAM* stream);
/* One row. The columns are SQL, as those of GX_stream_query: a name from outside stands in double
 * quotes (query.h). */
GX_API int32_t GX_stream_fetch_row64W(GX_STREAM* stream, const WChar* table, int64_t feature_id,
                                      int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_fetch_rowW(GX_STREAM* stream, const WChar* table, int32_t feature_id,
                                    int16_t num_attributes, const WChar* const* columns);
GX_API int32_t GX_stream_bind_output_columnW(GX_STREAM* stream, int16_t column, void* data,
                                             uint16_t* indicator);
GX_API int32_t GX_stream_bind_output_column(GX_STREAM* stream, int16_t column, void* data,
                                            uint16_t* indicator);
GX_API int32_t GX_stream_get_uuid(GX_STREAM* stream, int16_t column, char* uuid_val);
GX_API int32_t GX_stream_get_int64(GX_STREAM* stream, int16_t column, int64_t* int64_val);
GX_API int32_t GX_stream_get_date(GX_STREAM* stream, int16_t column, GX_TM* date_val);
GX_API int32_t GX_stream_num_result_columns(GX_STREAM* stream, int16_t* num_columns);
GX_API int32_t GX_stream_describe_columnW(GX_STREAM* stream, int16_t column,
                                          GX_COLUMN_DEF* column_def);
GX_API int32_t GX_stream_get_spatial_masks(GX_STREAM* stream, int32_t* masks);
GX_API int32_t GX_stream_get_smallint(GX_STREAM* stream, int16_t column, int16_t* short_val);
GX_API int32_t GX_stream_get_integer(GX_STREAM* stream, int16_t column, int32_t* int_val);
GX_API int32_t GX_stream_get_float(GX_STREAM* stream, int16_t column, float* float_val);
GX_API int32_t GX_stream_get_double(GX_STREAM* stream, int16_t column, double* double_val);
GX_API int32_t GX_stream_get_oledate(GX_STREAM* stream, int16_t column, double* timestamp_val);
GX_API int32_t GX_stream_get_stringW(GX_STREAM* stream, int16_t column, WChar* char_val);
GX_API int32_t GX_stream_get_string(GX_STREAM* stream, int16_t column, char* char_val);
GX_API int32_t GX_stream_get_nstring(GX_STREAM* stream, int16_t column, WChar* wchar_val);
GX_API int32_t GX_stream_get_uuidW(GX_STREAM* stream, int16_t column, WChar* uuid_val);
GX_API int32_t GX_stream_get_blob(GX_STREAM* stream, int16_t column, GX_BLOB_INFO* blob);
GX_API int32_t GX_stream_get_clobW(GX_STREAM* stream, int16_t column, GX_CLOB_INFO* clob);
GX_API int32_t GX_stream_get_clob(GX_STREAM* stream, int16_t column, GX_CLOB_INFO* clob);
GX_API int32_t GX_stream_get_nclob(GX_STREAM* stream, int16_t column, GX_NCLOB_INFO* nclob);
GX_API int32_t GX_stream_get_shape(GX_STREAM* stream, int16_t column, GX_SHAPE* shape);
GX_API int32_t GX_stream_get_timestamptz(GX_STREAM* stream, int16_t column,
                                         GX_DBTIMESTAMPTZINFO* timestamptz_val);
GX_API int32_t GX_stream_get_xml(GX_STREAM* stream, int16_t column, GX_XMLDOC* xml_val);
GX_API int32_t GX_stream_fetch_row64(GX_STREAM* stream, const char* table, int64_t feature_id,
                                     int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_fetch_row(GX_STREAM* stream, const char* table, int32_t feature_id,
                                   int16_t num_attributes, const char* const* columns);
GX_API int32_t GX_stream_describe_column(GX_STREAM* stream, int16_t column,
                                         GX_COLUMN_DEF_A* column_def);
/* For a load, before the first row. Its rows become visible when the stream is flushed or closed.
 * A buffered load is much faster so, since the spatial index takes all rows at once: in SQLite also
 * within any transaction, in PostgreSQL if the table is empty, which nobody else can read then. */
GX_API int32_t GX_stream_set_bulk_copy_mode(GX_STREAM* stream, int32_t bulk_copy);
/* What a prepared statement tells of a shape column; 0 when it tells nothing. */
GX_API int32_t GX_stream_get_spatial_type(GX_STREAM* stream, int16_t column_number,
                                          int32_t* spatial_type);

/* A text of any length, in memory that GX_stream_free_dynamic_string gives back. */
GX_API int32_t GX_stream_get_dynamic_string(GX_STREAM* stream, int16_t column, WChar** char_val);
GX_API void GX_stream_free_dynamic_string(WChar* char_val);

/* The value of a column that counts up in the last row that this connection has inserted into the
 * table; 0 without one. */
GX_API int32_t GX_stream_get_last_autoincrement_id64W(GX_STREAM* stream, const WChar* table,
                                                      const WChar* column, int64_t* id);
GX_API int32_t GX_stream_get_last_autoincrement_idW(GX_STREAM* stream, const WChar* table,
                                                    const WChar* column, int32_t* id);
GX_API int32_t GX_stream_get_last_autoincrement_id64(GX_STREAM* stream, const char* table,
                                                     const char* column, int64_t* id);
GX_API int32_t GX_stream_get_last_autoincrement_id(GX_STREAM* stream, const char* table,
                                                   const char* column, int32_t* id);

#endif
