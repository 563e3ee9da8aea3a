// Full-text indexes: GIN indexes over the words of each column. PostgreSQL keeps them true, and
// they follow their table and its columns whoever renames them.
//
// Nothing else is kept of them: they are found by what they are made of. So an index that somebody
// has made by SQL is one, too, and its language is that of its searches:
//   CREATE INDEX ON notes USING gin (to_tsvector('german', title), to_tsvector('german', body))
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_FULLTEXT_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_FULLTEXT_H_

#include "server/store/session/session.h"
#include "server/store/tables/fulltext_index.h"

namespace kob::store {

FulltextIndex find_fulltext_index(Session& s, std::u16string_view table);

// A table and its index have their names and their end together.
inline int32_t rename_fulltext(Session&, std::u16string_view, std::u16string_view) {
  return GXE_SUCCESS;
}
inline int32_t drop_fulltext(Session&, std::u16string_view) {
  return GXE_SUCCESS;
}
// Before a column is dropped, with which PostgreSQL drops the whole index: the other columns get
// one.
int32_t release_from_fulltext(Session& s, std::u16string_view table, std::u16string_view column);

// The condition that a row of the table, which the statement calls by this name, is found by a
// search (text_search.h).
std::string fulltext_condition(Session& s, std::u16string_view table, const std::string& called,
                               std::u16string_view query, int32_t* status);

// What the server's schema has for them: kob_plain_words(), and kob_words() for indexes that
// earlier releases have made.
std::string plain_words_sql();
std::string fulltext_functions_sql();

// A search looks at the texts of the rows that it is asked about, whichever they are.
inline std::u16string searched_table(Session&, std::u16string_view) {
  return {};
}
inline std::string search_among(Session&, std::u16string_view, const std::string&, std::string_view,
                                size_t*) {
  return {};
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_FULLTEXT_H_
