// Who may do what with a table. PostgreSQL keeps it, by users and roles.
//
// The server has more for a table than what its users see: the sequence that counts its rows, and
// the changes in states. These have rights of their own, which only their owner gives. So he lets
// the owner of the store give them, too, and functions of the store let the rights on a table
// follow to what belongs to it. Nobody calls functions of other users for that.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_PRIVILEGES_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_PRIVILEGES_H_

#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// To be called when something was made for the table, and by whoever is refused, before he tries
// once more: people also give rights by SQL. False when the owner of the table has to come by
// first.
bool let_rights_follow(Session& s, std::u16string_view table);
// When somebody connects: who has lost a right on one of his tables by SQL loses it on what belongs
// to the table.
void take_back_rights(Session& s);
// The functions for it, and what the server has given by itself, which alone it takes back.
std::string share_rights_sql();
std::string given_rights_sql();
std::string check_given_sql();  // who notes that

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_PRIVILEGES_H_
