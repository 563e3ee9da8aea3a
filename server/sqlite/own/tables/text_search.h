// A search by words in texts that no index has.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_TEXT_SEARCH_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_TEXT_SEARCH_H_

struct sqlite3;

namespace kob::store {

// kob_finds(query, columns, text, ...): does a search in the words of FTS5 find the row with these
// texts? `columns` are their names, '"a", "b"', since a search can call them. The server's own
// queries say it: no view or trigger can.
void add_text_search(sqlite3* database);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_TEXT_SEARCH_H_
