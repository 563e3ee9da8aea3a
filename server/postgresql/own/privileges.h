// Who may do what with a table. PostgreSQL keeps it, by users and roles.
//
// The server has more for a table than what its users see: the sequence that counts its rows, and
// the changes in states. These have rights of their own, which only their owner gives. So each
// owner of tables has a function in their schema that lets the rights on a table follow to what
// belongs to it. It runs as him, whoever calls it.
#ifndef KOB_SERVER_POSTGRESQL_OWN_PRIVILEGES_H_
#define KOB_SERVER_POSTGRESQL_OWN_PRIVILEGES_H_

#include "server/store/session/session.h"

namespace kob::store {

// To be called when something was made for the table, and by whoever is refused, before he tries
// once more: people also give rights by SQL. False when nobody has made the function yet, and this
// user can't.
bool let_rights_follow(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_PRIVILEGES_H_
