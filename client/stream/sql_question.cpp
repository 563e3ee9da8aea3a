/*
 * Runs single SQL statements on a stream of their own and returns the first column of the first
 * row as text. run_question creates, prepares and executes the stream; its callers then fetch and
 * read. The stream ends with the call, so ask_text first copies a failure's details to the
 * connection.
 */
#include "client/stream/sql_question.h"

#include <cstdlib>
#include <utility>

#include "client/trace/traced.h"

namespace kob {
namespace {

// The variable exists for its initializer, which registers ask_text for code that reaches it
// through connection_hooks.
const bool hook_is_set = [] {
  connection_hooks.ask_text = ask_text;
  return true;
}();

}  // namespace

int32_t read_text(GX_STREAM* stream, int16_t column, Text* text) {
  WChar* read = nullptr;
  const int32_t status = GX_stream_get_dynamic_string(stream, column, &read);
  if (status == GXE_WRONG_COLUMN_TYPE) {
    // 32 digits, 4 hyphens and 2 braces make 38 characters, plus the terminator.
    WChar uuid[39] = u"";
    const int32_t failed = GX_stream_get_uuidW(stream, column, uuid);
    if (!failed) *text = uuid;
    return failed;
  }
  if (!status) *text = view(read);
  std::free(read);
  return status;
}

void keep_error(Request& r, GX_STREAM* stream) {
  if (!stream) return;
  const auto error = std::make_unique<GX_ERROR>();
  if (!GX_stream_get_ext_errorW(stream, error.get())) r.connection().error = *error;
}

int32_t run_question(GX_CONNECTION* handle, const WChar* statement, OwnStream* stream) {
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(handle, &made)) return status;
  // Handed over before the statement is prepared, so that on failure the caller still has the
  // stream to read the error from.
  stream->reset(made);
  if (int32_t status = GX_stream_prepare_sqlW(made, statement)) return status;
  const int32_t status = GX_stream_execute(made);
  return status == GXE_CONVERSION_ERROR ? GXE_NOT_IMPLEMENTED : status;
}

bool lacks_engine_tables(GX_CONNECTION* handle, int32_t status) {
  if (status != GXE_TABLE_NOT_FOUND) return false;
  OwnStream stream;
  status = run_question(handle, u"SELECT nspname FROM pg_namespace WHERE nspname = 'kob'", &stream);
  // True only if the question itself succeeds and finds no row; a failure proves nothing.
  return !status && GX_stream_fetch(stream.get()) == GXE_STREAM_FINISHED;
}

int32_t ask_text(Request& r, const WChar* statement, Text* answer) {
  OwnStream stream;
  answer->clear();
  int32_t status = run_question(r.handle(), statement, &stream);
  if (!status) status = GX_stream_fetch(stream.get());
  if (!status) status = read_text(stream.get(), 1, answer);
  // The stream is null if it could not be created, and keep_error then leaves the connection's
  // error alone.
  if (status) keep_error(r, stream.get());
  return status;
}

int32_t ask_sql_server_version(Request& r, int32_t* major) {
  Text version;
  const int32_t status =
      ask_text(r, u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('ProductVersion'))", &version);
  *major = std::atoi(narrow(version).value_or("").c_str());
  // A missing or null version is no failure: major is then 0.
  return status == GXE_STREAM_FINISHED || status == GXE_NULL_VALUE ? GXE_SUCCESS : status;
}

}  // namespace kob

int32_t GXS_sql_fetch_first_string(GX_CONNECTION* connection, const WChar* statement,
                                   WChar** value) {
  return kob::trace::detail::guarded([&]() {
    if (!statement || !value) return GXE_NULL_POINTER;
    *value = nullptr;
    kob::OwnStream stream;
    if (int32_t status = kob::run_question(connection, statement, &stream)) return status;
    // A result without rows ends here with GXE_STREAM_FINISHED and succeeds with a null value.
    int32_t status = GX_stream_fetch(stream.get());
    if (!status) status = GX_stream_get_dynamic_string(stream.get(), 1, value);
    // Fetches once more after the string is read; if that fails with anything but the end of the
    // rows, the string is freed again.
    if (!status) status = GX_stream_fetch(stream.get());
    if (status == GXE_STREAM_FINISHED) return GXE_SUCCESS;
    if (status) std::free(std::exchange(*value, nullptr));
    return status;
  });
}
int32_t GXS_sql_query_string(GX_CONNECTION* connection, const WChar* statement, WChar** value) {
  return GXS_sql_fetch_first_string(connection, statement, value);
}
