// "parcels.town = towns.name", where the town is a char(5). In PostgreSQL blanks at the end say
// nothing to such a column, nor to a varchar that it meets, and count for a text:
//
//   town < name     town < rtrim(name, ' ')       with a varchar, from either side
//   town < ?        town < rtrim(?, ' ')          what is bound is what it meets
//   town < told     (town) COLLATE BINARY < told  with a text
//
// SQLite goes by the left side alone, "COLLATE RTRIM" for a char(5). Where it makes an index for a
// join by itself that loses rows whose texts differ in length: so the blanks go in any case.
//
// Either column may have an index, and each goes by its own order. So an equation says in both what
// it finds, for the varchar as a text, or as one that has blanks behind it:
//
//   town = name     (town = rtrim(name, ' ') AND (name = rtrim(town, ' ') OR ...))
//   town = told     (town = told AND told = rtrim(town, ' '))
//
// And "name IN (SELECT town ...)" asks the table of the name which names are a town. A definition
// has words that stay right: where it joins a varchar by LEFT JOIN, that should have an index.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_COMPARED_BLANKS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_COMPARED_BLANKS_H_

#include <string>

namespace kob::store {

class Session;
class WordedText;
struct Prepared;
struct Wording;

// Empty where the statement needs none of it. A CAST to such a type takes the blanks away, too.
Wording with_compared_blanks(Session& s, const WordedText& text, const Prepared& statement);
// The same for a part of a definition.
std::string with_compared_blanks(Session& s, const WordedText& text);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_COMPARED_BLANKS_H_
