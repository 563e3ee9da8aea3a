// Extensions of SQLite, which are loaded by SQL (include/kob/connection_session.h).
#include "base/system/dbms.h"
#include "base/system/names.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/connection_session.h"
#include "kob/connection_settings.h"

namespace kob {
namespace {

constexpr size_t kMaxLibrary = 512, kMaxEntry = 32;

int32_t load(GX_CONNECTION* handle, const WChar* library, const WChar* entry) {
  return request(handle, [&](Request& r) {
    if (!library) return GXE_NULL_POINTER;
    const auto fits = [](const WChar* text, size_t most) {
      return *text && view(text).size() <= most;
    };
    if (!fits(library, kMaxLibrary) || (entry && !fits(entry, kMaxEntry)))
      return GXE_INVALID_PARAMETER;
    if (r.connection().dbms_id != kSqlite) return GXE_DBMS_UNSUPPORTED;
    // Allowed only for this one: SQL from elsewhere could load anything.
    constexpr const WChar* kAllow = u"GX_ALLOW_LOAD_EXTENSION";
    if (int32_t status = GX_connection_set_propertyW(handle, kAllow, u"TRUE")) return status;
    Text statement = u"SELECT load_extension (" + as_literal(library);
    if (entry) statement += u',' + as_literal(entry);
    Text ignored;
    const int32_t status = ask_text(r, (statement += u')').c_str(), &ignored);
    const GX_ERROR error = r.connection().error;
    GX_connection_set_propertyW(handle, kAllow, u"FALSE");
    r.connection().error = error;
    return status == GXE_NULL_VALUE ? GXE_SUCCESS : status;  // it gives NULL
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_load_extensionW(GX_CONNECTION* handle, const WChar* library,
                                      const WChar* entry_point) {
  return TRACED(load(handle, library, entry_point), ADR(handle), IN(library), IN(entry_point));
}
int32_t GX_connection_load_extension(GX_CONNECTION* handle, const char* library,
                                     const char* entry_point) {
  return call_wide(GX_connection_load_extensionW, handle, NarrowText{library, kMaxLibrary},
                   NarrowText{entry_point, kMaxEntry});
}
