// One question by SQL, for functions that ask the DBMS something of their own.
#ifndef KOB_CLIENT_STREAM_SQL_QUESTION_H_
#define KOB_CLIENT_STREAM_SQL_QUESTION_H_

#include <memory>

#include "client/connection/request.h"
#include "kob/stream.h"

namespace kob {

struct FreeStream {
  void operator()(GX_STREAM* stream) const { GX_stream_free(stream); }
};
using OwnStream = std::unique_ptr<GX_STREAM, FreeStream>;

// Begins a result on a new stream. GXE_NOT_IMPLEMENTED when the DBMS can't make of the statement
// what it stands for.
int32_t run_question(GX_CONNECTION* handle, const WChar* statement, OwnStream* stream);

// A PostgreSQL database gets the engine's tables with its first entry. Has a question to them
// failed since there is none yet? Then nothing is what it would have found.
bool lacks_engine_tables(GX_CONNECTION* handle, int32_t status);

// The first column of the first row, of either kind of text. GXE_NULL_VALUE for NULL. To be called
// within a request: what the DBMS says of a failure goes into the connection's error record.
int32_t ask_text(Request& r, const WChar* statement, Text* answer);

// The first number of the version of an SQL Server, 0 when it doesn't tell.
int32_t ask_sql_server_version(Request& r, int32_t* major);

// A failure that is no answer of the DBMS: it can't be reached, or there is no memory. Whatever was
// asked, nothing follows from it.
inline bool is_no_answer(int32_t status) {
  return status == GXE_NETWORK_IO || status == GXE_DBMS_UNREACHABLE || status == GXE_OUT_OF_MEMORY;
}

// A column of the current row, of either kind of text or of UUIDs, however long the value is.
int32_t read_text(GX_STREAM* stream, int16_t column, Text* text);
// What the DBMS said of the stream's last failure, into the connection's error record. Within a
// request. Null is a stream that never was.
void keep_error(Request& r, GX_STREAM* stream);

}  // namespace kob

// For programs of the product: a new text, or null when there is no row. The connection's error
// record stays as it is.
GX_API int32_t GXS_sql_fetch_first_string(GX_CONNECTION* connection, const WChar* statement,
                                          WChar** value);
GX_API int32_t GXS_sql_query_string(GX_CONNECTION* connection, const WChar* statement,
                                    WChar** value);  // the same

#endif  // KOB_CLIENT_STREAM_SQL_QUESTION_H_
