/*
 * Brings an archive back in line with a history whose schema was changed elsewhere.
 * follow_histories() first enters the present names of the history's own columns in kob_archives,
 * then lets follow_archives() read each archive with them. restore_history() goes from a
 * registration to its table and either makes the index anew or gives the archive up.
 */
#include "own/versions/found_histories.h"

#include <algorithm>
#include <vector>

#include "own/session/catalogue.h"
#include "own/versions/history_table.h"

namespace kob::store {
namespace {

std::u16string index_of(const ArchivedTable& table) {
  return u"kob_history_" + from_utf8(table.id());
}

// The names of the history's own columns. A rename leaves all columns in their places, and the
// index has that in which a row's time ends; the one in which it begins stands before it.
int32_t find_own_columns(Session& s, const ArchivedTable& table) {
  const std::vector<ColumnOfTable> history = columns_of(s, table.history);
  Statement end = s.database.prepare("SELECT name FROM pragma_index_info(?) WHERE seqno = 1");
  // The index is on the row id (seqno 0) and the end (seqno 1). With the columns id, row, name,
  // begin, end it gives "end" at place 4, so the beginning is at 3.
  const int place = end.bind(1, index_of(table)).step() ? place_of(history, end.text(0)) : -1;
  const auto key = std::ranges::find_if(history, &ColumnOfTable::is_key);
  // Place 0 is refused like -1, since no column stands before it.
  if (place < 1 || key == history.end()) return GXE_NOT_ON_ARCHIVING_TABLE;
  return change_catalogue(
      s,
      "UPDATE kob_archives SET from_column = ?, to_column = ?, rowid_column = ? WHERE reg_id = ?",
      history[place - 1].name, history[place].name, key->name, int64_t{table.registration});
}

}  // namespace

int32_t restore_history(Session& s, int64_t registration) {
  Statement row = ask_catalogue(s, "SELECT table_name FROM kob_registry WHERE reg_id = ?");
  if (!row.ok() || !row.bind(1, registration).step()) return why_not_found(s, GXE_SUCCESS);
  const std::u16string name = row.text(0);
  row.reset();
  const ArchivedPtr table = archived_table(s, name);
  if (!table) return why_not_found(s, GXE_SUCCESS);
  const std::vector<ColumnOfTable> history = columns_of(s, table->history);
  const auto has = [&](const std::u16string& column) { return place_of(history, column) >= 0; };
  if (!has(table->row_id) || !has(table->from) || !has(table->to) || !has(table->history_id))
    return forget_archive(s, name);
  return s.run(("CREATE INDEX " + quoted(index_of(*table)) + " ON " + quoted(table->history) +
                " (" + quoted(table->row_id) + ", " + quoted(table->to) + ")")
                   .c_str());
}

int32_t follow_histories(Session& s) {
  // This is done for the archives before follow() runs, which tells the history's own columns from
  // those of the table by these names.
  for (const std::u16string& name : archived_tables(s))
    if (const ArchivedPtr table = archived_table(s, name))
      if (int32_t status = find_own_columns(s, *table)) return status;
  return follow_archives(s);
}

}  // namespace kob::store
