/*
 * Asks the DBMS or the connection for one thing and turns the outcome into a status and a plain
 * value. Each SQL question runs on a stream of its own that ends with the function, so the details
 * of a failure must reach the connection's error record through keep_error before the return. The
 * helpers at the end prepare names and literals for such questions.
 */
#include "client/admin/setup_questions.h"

#include "base/system/dbms.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/layer/table_rows.h"
#include "client/stream/sql_question.h"

namespace kob {

int32_t get_dbms(Request& r, DbmsInfo* dbms) {
  return GX_connection_get_dbms_info(r.handle(), &dbms->id, &dbms->properties);
}

int32_t try_to_prepare(Request& r, const WChar* sql) {
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(r.handle(), &made)) return status;
  const OwnStream stream(made);
  const int32_t status = GX_stream_prepare_sqlW(made, sql);
  // The DBMS's reason belongs to the stream, so it has to be copied while the stream is still
  // open.
  if (status) keep_error(r, made);
  return status;
}

int32_t ask_number(Request& r, const Text& sql, int64_t* answer) {
  *answer = 0;
  OwnStream stream;
  int32_t status = run_question(r.handle(), sql.c_str(), &stream);
  if (!status) status = GX_stream_fetch(stream.get());
  if (!status) status = get_number(stream.get(), answer);
  // No row at all comes back as GXE_STREAM_FINISHED with an answer of 0, and the error record
  // stays as it was.
  if (status && status != GXE_STREAM_FINISHED) keep_error(r, stream.get());
  return status;
}

int32_t ask_texts(Request& r, const Text& sql, std::vector<Text>* texts) {
  OwnStream stream;
  int32_t status = run_question(r.handle(), sql.c_str(), &stream);
  // The text is added before it is read, so a failed read leaves an extra entry. What texts held
  // before stays.
  while (!status && !(status = GX_stream_fetch(stream.get())))
    status = read_text(stream.get(), 1, &texts->emplace_back());
  if (status == GXE_STREAM_FINISHED) return GXE_SUCCESS;
  keep_error(r, stream.get());
  return status;
}

int32_t ask_release_of(Request& r, TextView schema, GX_RELEASE* release) {
  const Text sql = u"SELECT major, minor, bugfix, release FROM " +
                   as_identifier(NamePart(schema), r.connection().dbms_id) + u".version";
  OwnStream stream;
  int32_t status = run_question(r.handle(), sql.c_str(), &stream);
  if (!status) status = GX_stream_fetch(stream.get());
  int16_t column = 0;
  for (int32_t* number : {&release->major, &release->minor, &release->bug, &release->release})
    if (!status) status = GX_stream_get_integer(stream.get(), ++column, number);
  // Here a table without rows is recorded as an error too, unlike in ask_number.
  if (status) keep_error(r, stream.get());
  return status;
}

int32_t ask_name(Request& r, int32_t (*get)(GX_CONNECTION*, WChar*), Text* name) {
  WChar buffer[1025] = u"";
  const int32_t status = get(r.handle(), buffer);
  *name = buffer;
  return status;
}

bool is_kob(TextView name) {
  return equal_ignoring_case(name, u"kob");
}

Text as_national(TextView text) {
  return u"N" + as_literal(text);
}

}  // namespace kob
