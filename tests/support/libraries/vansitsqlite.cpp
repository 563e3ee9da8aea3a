// A driver for tests, with one table and no DBMS. What it does goes by the database's name.
#include <cstdlib>
#include <string>

#include "client/connection/no_server.h"

namespace {

using kob::put;
using kob::view;

struct Session {
  int32_t interval = 0;
  bool in_transaction = false;
  GX_ERROR error{};
};
Session* session(int64_t connection) {
  return reinterpret_cast<Session*>(connection);
}

int32_t fail(GX_ERROR* error, int32_t status, int32_t number, const WChar* message) {
  error->kob_error = status;
  error->ext_error = number;
  put(error->err_msg1, message);
  return status;
}

}  // namespace

extern "C" {

GX_API int32_t noserver_create(const kob::DriverRequest* request, kob::DriverAnswer* answer) {
  const auto database = view(request->database);
  if (database == u"/refused") return fail(&answer->error, GXE_DBMS_ERROR, 14, u"no such database");
  answer->release.major = answer->instance_release.major = 11;
  answer->release.release = answer->instance_release.release = 109504;
  put(answer->release.desc, u"SQLite driver for tests");
  answer->has_engine_tables = 1;
  answer->naming_options = 0x21;
  put(answer->separators, u"...");
  answer->connection = reinterpret_cast<int64_t>(new Session);
  answer->days_to_expiry = 3;
  return database == u"/expires" ? GXE_PASSWORD_EXPIRES_SOON : GXE_SUCCESS;
}
GX_API void noserver_free(int64_t connection) {
  delete session(connection);
}
GX_API int32_t noserver_free_memory(void* memory) {
  std::free(memory);
  return GXE_SUCCESS;
}

GX_API int32_t noserver_get_dbms_info(int64_t, int32_t* id, int64_t* properties) {
  *id = 15;
  *properties = 0;
  return GXE_SUCCESS;
}
GX_API void noserver_get_ext_error(int64_t connection, GX_ERROR* error) {
  *error = session(connection)->error;
}

GX_API int32_t noserver_start_transaction(int64_t connection) {
  Session* s = session(connection);
  if (s->in_transaction) return fail(&s->error, GXE_DBMS_ERROR, 1, u"a transaction has begun");
  s->in_transaction = true;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_commit_transaction(int64_t connection) {
  session(connection)->in_transaction = false;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_set_autocommit(int64_t connection, int32_t interval) {
  session(connection)->interval = interval;
  return GXE_SUCCESS;
}
GX_API int32_t noserver_get_autocommit(int64_t connection, int32_t* interval) {
  *interval = session(connection)->interval;
  return GXE_SUCCESS;
}

}  // extern "C"
