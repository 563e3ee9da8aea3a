// Triggers, indexes and tables keep the expressions with which they are defined. Other programs run
// these, too, and know SQLite's own functions alone: so they get words that last.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_WORDED_DEFINITIONS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_WORDED_DEFINITIONS_H_

#include <string_view>

#include "own/database/statement.h"

namespace kob::store {

class Session;

// CREATE TRIGGER, INDEX and TABLE, and ALTER TABLE ... ADD. Says nothing for other statements.
Wording wording_of_definition(Session& s, std::string_view sql);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_WORDED_DEFINITIONS_H_
