// The tables that the server keeps in a store beside those of its users. docs/store.md describes
// them for people who open the store with other tools; own/session/catalogue.h tells how each
// database has them.
//
// They are made with the first entry: a store in which nothing was ever entered stays as it is.
// kob_formats tells which format they have.
#ifndef KOB_SERVER_STORE_SESSION_CATALOGUE_H_
#define KOB_SERVER_STORE_SESSION_CATALOGUE_H_

#include "server/store/session/session.h"

namespace kob::store {

// At login: brings the tables to the present format, and finds what other programs have renamed.
// GXE_RELEASE_UNSUPPORTED for a later format.
int32_t open_catalogue(Session& s);
// Before an entry is made.
int32_t make_catalogue(Session& s);

// After a failure that may come of what another program has just done to tables: follows that.
void look_anew(Session& s);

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

#endif  // KOB_SERVER_STORE_SESSION_CATALOGUE_H_
