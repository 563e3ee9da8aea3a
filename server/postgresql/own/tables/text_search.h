// What a search for words says, in the language of SQLite's FTS5: so a program finds the same in
// every store.
//
//   bern basel, bern AND basel      both
//   bern OR basel, bern NOT basel   (...) holds them together
//   "old town"                      the words beside each other
//   muse*                           what begins so
//   title: bern                     in this column
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_TEXT_SEARCH_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_TEXT_SEARCH_H_

#include <string>
#include <string_view>
#include <vector>

namespace kob::store {

// A column whose words are indexed.
struct SearchedColumn {
  std::u16string name;
  std::string language;     // as to_tsvector() takes it
  std::string preparation;  // the function through which texts go before, or none

  // The expression that is indexed, for a row that the statement calls so.
  std::string words(const std::string& row) const;
};

// The condition that a row is found. A word may stand in any of the columns. When there is a
// mistake in the search, or a column that is not there, it is empty.
struct SearchCondition {
  std::string sql;
  std::u16string mistake;
};
SearchCondition search_condition(std::u16string_view search,
                                 const std::vector<SearchedColumn>& columns,
                                 const std::string& row);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_TEXT_SEARCH_H_
