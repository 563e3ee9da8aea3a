// Full-text indexes. That of a table T is the FTS5 table "MVL_fts_T", which has the same row ids.
// Triggers keep it true, also when SQL writes the table, and it follows a table that is renamed,
// dropped or made anew. Of XML documents it has the text between the tags (xml_text.h).
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_FULLTEXT_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_FULLTEXT_H_

#include "server/store/session/session.h"
#include "server/store/tables/fulltext_index.h"

namespace kob::store {

FulltextIndex find_fulltext_index(Session& s, std::u16string_view table);

// After the rows of a table got other ids, the table another name, or none.
int32_t fill_fulltext(Session& s, std::u16string_view table);
int32_t rename_fulltext(Session& s, std::u16string_view from, std::u16string_view to);
int32_t drop_fulltext(Session& s, std::u16string_view table);
// The table of its index, or an empty name.
std::u16string fulltext_index(Session& s, std::u16string_view table);
// Before a column is dropped. The index is gone until renew_fulltext() makes it without the column.
int32_t release_from_fulltext(Session& s, std::u16string_view table, std::u16string_view column);
// After another program has made the table anew, without the triggers: with the same columns it has
// the index again, else none.
int32_t restore_fulltext(Session& s, std::u16string_view table);
// Does the index take of a column what it should? Earlier releases took the tags of documents, too,
// and a column may have got another type.
bool takes_words(Session& s, std::u16string_view table, std::u16string_view column,
                 std::string_view insert_trigger);
// After columns got other names, by which searches call them ("title: fox").
int32_t renew_fulltext(Session& s);

// The condition that a row of the table, which the statement calls by this name, is found by a
// search in the words of FTS5.
std::string fulltext_condition(Session& s, std::u16string_view table, const std::string& called,
                               std::u16string_view query, int32_t* status);

// The table whose index this is, or an empty name.
std::u16string searched_table(Session& s, std::u16string_view index);
// A stream may see other rows of that table than the index has. `text` goes on behind the name of
// the index, as fulltext_condition() writes it. Gives what takes the place of the search, and moves
// `end` behind it: what says the same as in the table is found by the index, the rest by its texts.
std::string search_among(Session& s, std::u16string_view table, const std::string& rows,
                         std::string_view text, size_t* end);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_FULLTEXT_H_
