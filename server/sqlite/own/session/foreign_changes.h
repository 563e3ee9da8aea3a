// What other programs have done to tables while nobody of ours looked.
//
// The server knows tables and columns by their names, which SQLite changes only in its own schema.
// So whatever the server keeps of a table has a mark there, with its number in the name, and SQLite
// moves the mark along:
//
//   layer            the trigger kob_insert_N; without a spatial index the view kob_index_N
//   registration     the trigger kob_table_N, which never does anything
//   rasters          the index kob_raster_rows_N
//   archive          the index kob_history_N, on the history
//   full-text index  a trigger kob_text_insert_..., which names it
//
// A table that has lost its marks was made anew. What is made of its rows alone is then made anew,
// too. Versions and archives hold what the rows were before, perhaps of quite another table: they
// don't count for it any more, and their tables stay in the file.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_FOREIGN_CHANGES_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_FOREIGN_CHANGES_H_

#include "server/store/session/session.h"

namespace kob::store {

// At login, in a store with the server's tables. One that can't be written keeps its names, and the
// session alone sees the present ones.
int32_t follow_foreign_changes(Session& s);
// Each command does it by itself.
inline void follow_before_list(Session&) {}
inline void follow_since_login(Session&) {}
inline int32_t look_for_foreign_changes(Session&) {
  return GXE_SUCCESS;
}

// Gives a registered table its mark. Views and virtual tables can have none.
int32_t mark_table(Session& s, int64_t registration, std::u16string_view table);
int32_t unmark_table(Session& s, int64_t registration);
// At the end of a session: where others have dropped a mark there is a new one, and triggers that
// an older SQLite can't read are made anew, unless somebody else is writing.
void mark_tables(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_FOREIGN_CHANGES_H_
