// What a client looks for by a full-text index, in the language of FTS5 (kob/fulltext.h).
#ifndef KOB_SERVER_STORE_TABLES_SEARCH_TEXT_H_
#define KOB_SERVER_STORE_TABLES_SEARCH_TEXT_H_

#include <string>
#include <string_view>

namespace kob::store {

// Names have signs in them that mean nothing in that language, or something else: "St. Petri" is a
// mistake there, and "Café-Weg" asks for a column. So words with such signs get quotes, and signs
// by themselves go. All else stays as it is.
//
// `letters` writes each word and text as the index has it, but not the names of columns.
std::u16string as_search(std::u16string_view text,
                         std::u16string (*letters)(std::u16string_view) = nullptr);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_SEARCH_TEXT_H_
