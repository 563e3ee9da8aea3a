// Whose rights decide. Two rules, for all that the server keeps and does by itself:
//
// - An entry in one of its tables is written only by who has the rights of the owner of each table
//   that it names, before and after the change.
// - What somebody has written (functions, triggers, conditions, defaults, indexes) runs with the
//   rights of others only when they work with his table. Whoever comes by leaves it alone, unless
//   there is nothing in it that would run.
//
// Even to read a table runs functions of its owner: PostgreSQL computes the conditions of its
// indexes for each query.
//
// What PostgreSQL itself decides by these rules stands in the other files here: parts.h lists them.
#ifndef KOB_SERVER_POSTGRESQL_OWN_GUARDS_GUARDS_H_
#define KOB_SERVER_POSTGRESQL_OWN_GUARDS_GUARDS_H_

#include <initializer_list>
#include <string>

#include "server/store/session/session.h"

namespace kob::store {

// The parts that later formats have not made anew (server_tables.cpp).
std::string store_guards_sql();
// At the end of each format: what a superuser has made in the store of somebody else is his.
std::string given_to_owner_sql();
// Nobody gives his tables triggers that are the store's own.
std::string withheld_triggers_sql();
// Functions of the store mean the same in all sessions.
std::string plain_backslashes_sql();

// The condition that the user, or the role `who`, has some of these rights on a table, and of the
// next ones, and that its schema doesn't keep him out. `relation` is its number in SQL. Whoever
// guards what lies beside a table asks this, or kob_may_use() in PL/pgSQL, and never
// has_table_privilege() alone.
std::string may_use_sql(const std::string& relation, std::initializer_list<const char*> rights,
                        const std::string& who = "");
// ... and that he reads all of its rows: for what tells something of them.
std::string reads_all_sql(const std::string& relation);
// Of a row of kob_logfiles: may it list what is hidden from the user?
std::string hides_log_sql();

// The condition that the server may read a table by itself, or write into it, as the present user:
// `relation` is its number in SQL. Without a store nobody works for whoever has fewer rights.
std::string is_safe_sql(Session& s, const std::string& relation, bool is_written);
// The same until the transaction ends, for whoever acts on it. No also when the table is locked.
std::string hold_safe_sql(Session& s, const std::string& relation, bool is_written);
// The condition that the table's owner could gain nothing by what he has written there.
std::string trusts_sql(Session& s, const std::string& relation);

// From now on the command at work lists tables that nobody has named.
void begin_list(Session& s);
// Who may read the rows of a table for it. What somebody has written for his tables runs for nobody
// who only lists or describes them: then what the catalogue tells has to do.
enum class RowsReadBy { kUser, kOwner, kNobody };
RowsReadBy rows_read_by(Session& s, std::u16string_view table);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_GUARDS_GUARDS_H_
