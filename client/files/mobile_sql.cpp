#include "client/files/mobile_sql.h"

#include "base/geometry/tq.h"
#include "base/system/dbms.h"
#include "base/system/names.h"
#include "client/stream/sql_question.h"

namespace kob {

int32_t connect(const std::string& store, const WChar* user, OwnConnection* connection) {
  GX_ERROR error{};
  GX_CONNECTION* opened = nullptr;
  const auto database = widen(store);
  if (!database) return GXE_CODEPAGE_CONVERSION;
  const int32_t status = GX_connection_createW(nullptr, u"kob:sqlite", database->c_str(), user,
                                               nullptr, &error, &opened);
  // The text is saved now, because the error record is local and ends with this call.
  if (status) TqsSetReason(status, narrow(view(error.err_msg1)).value_or("").c_str());
  connection->reset(opened);
  return status;
}

int32_t open_for_load(const std::string& store, const WChar* user, OwnConnection* connection) {
  int32_t status = connect(store, user, connection);
  if (!status) status = run_sql(connection->get(), u"PRAGMA synchronous=OFF");
  // It still needs a journal: without one a statement that fails half-way could not be undone.
  return status ? status : run_sql(connection->get(), u"PRAGMA journal_mode=MEMORY");
}

Text sql_name(TextView name) {
  NamePart part;
  // The whole name is one part, so callers write a schema such as "main." in front themselves.
  part.letters = name;
  return as_identifier(part, kSqlite);
}

int32_t run_sql(GX_CONNECTION* connection, const Text& statement) {
  OwnStream stream;
  const int32_t status = run_question(connection, statement.c_str(), &stream);
  // There may be no stream if the statement failed early. An error in closing is told only when
  // the statement itself succeeded.
  const int32_t closed = stream ? GX_stream_close(stream.get(), 1) : GXE_SUCCESS;
  return status ? status : closed;
}

int32_t GXS_mmvl_detach(GX_CONNECTION* connection, const WChar* schema) {
  return run_sql(connection, u"DETACH DATABASE " + as_literal(view(schema)));
}

}  // namespace kob
