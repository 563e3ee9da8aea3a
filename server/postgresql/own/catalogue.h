// The tables that the server keeps in a store beside those of its users. docs/store.md describes
// them for people who open the store with other tools.
//
// They lie in a schema of their own (own_sql.h) and are made all at once, with the first entry.
#ifndef KOB_SERVER_POSTGRESQL_OWN_CATALOGUE_H_
#define KOB_SERVER_POSTGRESQL_OWN_CATALOGUE_H_

#include "server/store/session/session.h"

namespace kob::store {

// Those with entries of tables, each by its name in `table_name`.
constexpr const char* kCatalogues[] = {"kob_layers",       "kob_registry", "kob_comments",
                                       "kob_columns",      "kob_metadata", "kob_raster_columns",
                                       "kob_temp_logfiles"};

// At login: finds out whether the server's tables are there, and what other programs have renamed.
// GXE_RELEASE_UNSUPPORTED for a later format.
int32_t open_catalogue(Session& s);
// Before an entry is made.
int32_t make_catalogue(Session& s);

// Has the store the tables that a later release has added (kAdditions in catalogue.cpp)? They never
// go away again.
bool has_format(Session& s, int32_t format);
// The same for a command that needs them: GXE_DBMS_UNSUPPORTED. `what` they are for stands in the
// message.
int32_t check_format(Session& s, int32_t format, std::u16string_view what);

// A question to one of these tables. When the statement is not ok(), there is no such table, or the
// session has an error that tells why nobody can know.
Statement ask_catalogue(Session& s, std::string_view sql);
// Changes one of them. Nothing is to be done when there is no such table.
template <class... Values>
int32_t change_catalogue(Session& s, std::string_view sql, const Values&... values) {
  Statement statement = ask_catalogue(s, sql);
  if (!statement.ok()) return s.has_failed ? s.error_status : GXE_SUCCESS;
  int place = 0;
  (statement.bind(++place, values), ...);
  return statement.run() ? GXE_SUCCESS : s.dbms_error();
}
// After a search that found nothing: `status`, or why nobody can know.
int32_t why_not_found(const Session& s, int32_t status);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_CATALOGUE_H_
