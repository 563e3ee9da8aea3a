// The functions of libduckdb.so that are called here, as its library for C declares them.
#ifndef KOB_CLIENT_PARQUET_DUCKDB_H_
#define KOB_CLIENT_PARQUET_DUCKDB_H_

#include <cstdint>

using idx_t = uint64_t;

// Handles. What makes one has a function that gives it back and sets it to null.
using duckdb_config = struct DuckConfig*;
using duckdb_database = struct DuckDatabase*;
using duckdb_connection = struct DuckConnection*;
using duckdb_prepared_statement = struct DuckStatement*;
using duckdb_pending_result = struct DuckPending*;
using duckdb_data_chunk = struct DuckChunk*;
using duckdb_vector = struct DuckVector*;  // belongs to its chunk
using duckdb_appender = struct DuckAppender*;

// Success is 0, so a state used as a condition is true when the call failed.
enum duckdb_state { DuckDBSuccess = 0, DuckDBError = 1 };

// These three are passed by value, so their layout is part of the calls.
struct duckdb_result {
  // Three counts of eight bytes and three pointers make the 48 bytes that the assertion below asks
  // for. What they hold is read through the functions, not from the fields.
  idx_t counts[3];
  void* parts[3];
};
struct duckdb_string_t {  // up to 12 bytes lie in the record itself
  uint32_t length;
  // The 12 bytes are start and rest taken together, which follow each other without a gap. A text
  // of 12 runs from start on over the place of rest; one of 13 has its address in rest and only
  // its first four bytes in start. The length alone tells which of the two it is.
  char start[4];
  const char* rest;
};
struct duckdb_timestamp {
  // Signed, as moments before 1970 are negative. One day is 86,400,000,000.
  int64_t micros;  // from 1970
};
// With pointers of eight bytes, 3 * 8 + 3 * 8 is 48 and 4 + 4 + 8 is 16. Where pointers are
// shorter the build stops, before a call could pass records of the wrong size.
static_assert(sizeof(duckdb_result) == 48 && sizeof(duckdb_string_t) == 16);

extern "C" {
void duckdb_free(void* memory);

duckdb_state duckdb_create_config(duckdb_config* config);
duckdb_state duckdb_set_config(duckdb_config config, const char* name, const char* value);
void duckdb_destroy_config(duckdb_config* config);
duckdb_state duckdb_open(const char* path, duckdb_database* database);  // null: in memory
// The text of a failure goes to error and belongs to the caller, who gives it back with
// duckdb_free.
duckdb_state duckdb_open_ext(const char* path, duckdb_database* database, duckdb_config config,
                             char** error);
void duckdb_close(duckdb_database* database);
duckdb_state duckdb_connect(duckdb_database database, duckdb_connection* connection);
void duckdb_disconnect(duckdb_connection* connection);

// The result has to be destroyed after a failure too, since it holds the text that
// duckdb_result_error gives.
duckdb_state duckdb_query(duckdb_connection connection, const char* sql, duckdb_result* result);
duckdb_state duckdb_prepare(duckdb_connection connection, const char* sql,
                            duckdb_prepared_statement* statement);
const char* duckdb_prepare_error(duckdb_prepared_statement statement);
void duckdb_destroy_prepare(duckdb_prepared_statement* statement);
// Streaming means that rows are made while chunks are fetched, not all before the first one.
duckdb_state duckdb_pending_prepared_streaming(duckdb_prepared_statement statement,
                                               duckdb_pending_result* pending);
const char* duckdb_pending_error(duckdb_pending_result pending);
duckdb_state duckdb_execute_pending(duckdb_pending_result pending, duckdb_result* result);
void duckdb_destroy_pending(duckdb_pending_result* pending);

const char* duckdb_result_error(duckdb_result* result);
void duckdb_destroy_result(duckdb_result* result);
// Each chunk belongs to the caller. Pointers into its vectors hold only until it is destroyed, so
// what is needed longer must be copied before.
duckdb_data_chunk duckdb_fetch_chunk(duckdb_result result);  // null at the end
void duckdb_destroy_data_chunk(duckdb_data_chunk* chunk);
idx_t duckdb_data_chunk_get_size(duckdb_data_chunk chunk);
idx_t duckdb_data_chunk_get_column_count(duckdb_data_chunk chunk);
duckdb_vector duckdb_data_chunk_get_vector(duckdb_data_chunk chunk, idx_t column);
void* duckdb_vector_get_data(duckdb_vector vector);
// A set bit means that there is a value: row 70 is bit 6 of the second word.
uint64_t* duckdb_vector_get_validity(duckdb_vector vector);  // a bit for each row, or null
uint32_t duckdb_string_t_length(duckdb_string_t text);
const char* duckdb_string_t_data(duckdb_string_t* text);

// Values go in one by one in the order of the columns, and duckdb_appender_end_row ends each row.
duckdb_state duckdb_appender_create(duckdb_connection connection, const char* schema,
                                    const char* table, duckdb_appender* appender);
duckdb_state duckdb_append_null(duckdb_appender appender);
duckdb_state duckdb_append_int16(duckdb_appender appender, int16_t value);
duckdb_state duckdb_append_int32(duckdb_appender appender, int32_t value);
duckdb_state duckdb_append_int64(duckdb_appender appender, int64_t value);
duckdb_state duckdb_append_float(duckdb_appender appender, float value);
duckdb_state duckdb_append_double(duckdb_appender appender, double value);
duckdb_state duckdb_append_timestamp(duckdb_appender appender, duckdb_timestamp value);
duckdb_state duckdb_append_varchar(duckdb_appender appender, const char* text);
// Takes the bytes by their count, so the text needs no null at its end.
duckdb_state duckdb_append_varchar_length(duckdb_appender appender, const char* text, idx_t length);
duckdb_state duckdb_append_blob(duckdb_appender appender, const void* bytes, idx_t length);
duckdb_state duckdb_appender_end_row(duckdb_appender appender);
duckdb_state duckdb_appender_flush(duckdb_appender appender);  // puts the rows into the table
duckdb_state duckdb_appender_close(duckdb_appender appender);
duckdb_state duckdb_appender_destroy(duckdb_appender* appender);
}

#endif  // KOB_CLIENT_PARQUET_DUCKDB_H_
