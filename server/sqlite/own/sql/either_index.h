// "parcels.code = owners.code", where one is a char(8) and the other a varchar: SQLite goes by the
// order of the left one, in which no index of the other finds anything. What follows from it in the
// other's order finds the same rows, and lets either index serve:
//
//   (owners.code = parcels.code AND parcels.code = owners.code)
//   (parcels.code = owners.code AND owners.code >= rtrim(parcels.code)
//                               AND owners.code < rtrim(parcels.code) || '!')
//
// since a blank at the end of the varchar counts in the first one, and comes before '!'.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_EITHER_INDEX_H_
#define KOB_SERVER_SQLITE_OWN_SQL_EITHER_INDEX_H_

#include <string>

namespace kob::store {

class Session;
class WordedText;
struct Prepared;

// Empty where the statement needs none of it. Definitions keep the words that they have.
std::string with_either_index(Session& s, const WordedText& text, const Prepared& statement);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_EITHER_INDEX_H_
