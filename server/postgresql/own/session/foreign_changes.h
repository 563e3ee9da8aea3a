// What other programs have done to tables while nobody of ours looked.
//
// Beside the name of a table the server keeps the number that PostgreSQL has for it, which stays
// when the table gets another name.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_FOREIGN_CHANGES_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_FOREIGN_CHANGES_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// The function that does it, whatever the user may change.
std::string follow_names_sql();

// Gives the server's entries the present names of their tables, and takes away those of tables that
// are gone.
int32_t follow_foreign_changes(Session& s);

// The same before a list of entries, which is given in any case.
void follow_before_list(Session& s);

// The same once in a session, before a list whose condition may name tables.
void follow_since_login(Session& s);

// The same while the session goes on, for whoever knows that others have changed something.
int32_t look_for_foreign_changes(Session& s);

// The same for one table, by the name that somebody asks for now: another program may have given it
// that name, or given its columns others, or made it anew.
void notice_other_names(Session& s, std::u16string_view table);

// A table needs no mark to be known.
inline int32_t mark_table(Session&, int64_t, std::u16string_view) {
  return GXE_SUCCESS;
}
inline int32_t unmark_table(Session&, int64_t) {
  return GXE_SUCCESS;
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_FOREIGN_CHANGES_H_
