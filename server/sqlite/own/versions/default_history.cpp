// Histories of tables with versions, which are those of DEFAULT: no trigger hears when it moves.
#include "own/versions/history_table.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/stream_table.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/held_states.h"
#include "server/store/versions/states.h"

namespace kob::store {
namespace {

// Ends the open entries of rows that are not so any more, and begins one for each row that has
// none. `rows` is a table, or a SELECT in brackets; `changed` gives the ids of all that can differ.
int32_t write_differences(Session& s, const ArchivedTable& table, const std::string& rows,
                          const std::string& changed = "") {
  const std::string id = quoted(table.row_id), history = " FROM " + quoted_table(table.history),
                    open = "h." + quoted(table.to) + " = " + kOpenEnd;
  const auto limit = [&](const std::string& row) {
    return changed.empty() ? "" : " AND " + row + "." + id + " IN (" + changed + ")";
  };
  std::string same = "r." + id + " = h." + id;
  for (const ColumnOfTable& column : table.columns)
    same += " AND " + has_same_value("r." + quoted(column.name), "h." + quoted(column.name));
  const std::string entry = quoted(table.history_id),
                    outdated = history + " h WHERE " + open + limit("h") +
                               " AND NOT EXISTS (SELECT 1 FROM " + rows + " r WHERE " + same + ")",
                    missing = " FROM " + rows + " r WHERE NOT EXISTS (SELECT 1" + history +
                              " h WHERE h." + id + " = r." + id + " AND " + open + ")" + limit("r");
  // By their own ids: what looks for entries by the index that it changes takes long.
  std::vector<std::string> statements =
      end_of_entries_sql(table, entry + " IN (SELECT h." + entry + outdated + ")");
  if (!may_have_moment(s)) statements.erase(statements.begin());  // nothing has begun with it
  statements.push_back(begin_of_rows_sql(table) + "SELECT " + names_in_history(table, "r.") + ", " +
                       kMoment + ", " + kOpenEnd + missing);
  const int32_t status = write_entries(s, table, [&] {
    int32_t failed = GXE_SUCCESS;
    for (const std::string& sql : statements)
      if (!failed) failed = s.run(sql.c_str());
    return failed;
  });
  if (status || !has_foreign_triggers(s, table.history)) return status;
  // They may leave out what nobody will know any more once the states are tidied.
  Statement missed =
      s.database.prepare("SELECT 1 WHERE EXISTS (SELECT 1" + missing + ") OR EXISTS (SELECT 1" +
                         outdated + " AND h." + quoted(table.from) + " <> " + kMoment + ")");
  if (!missed.step()) return s.heed(GXE_SUCCESS);
  return s.error(GXE_NOT_ON_ARCHIVING_TABLE, kMisuse,
                 told_name(table.history) + u" has a trigger or a rule that keeps entries from it");
}

constexpr int64_t kUnknown = -1;

int64_t archived_state(Session& s, const ArchivedTable& table) {
  Statement row = ask_catalogue(s, "SELECT state_id FROM kob_archived_states WHERE reg_id = ?");
  return row.ok() && row.bind(1, int64_t{table.registration}).step() ? row.number(0) : kUnknown;
}

int32_t archive_default(Session& s, const ArchivedTable& table, const VersionedTable& versions,
                        int64_t from, int64_t to) {
  // Any row can differ when earlier releases have moved DEFAULT without a word to the history: what
  // lay between may have been tidied away since.
  const int64_t known = archived_state(s, table);
  const bool is_known = known == from || known == to;
  const std::string is_edited = versions.sees(kOnlyHere) + " OR " + versions.sees(kOnlyThere),
                    changed = "SELECT " + quoted(table.row_id) + " FROM " + versions.changes() +
                              " WHERE " + is_edited;
  if (int32_t status = take_lines(s, is_known ? from : to, to)) return status;
  if (is_known && !is_changed(s, versions, is_edited)) return enter_default(s, table);
  const int32_t status = write_differences(s, table, "(" + rows_on_line(versions, kThere) + ")",
                                           is_known ? changed : "");
  return status ? status : enter_default(s, table);
}

}  // namespace

int32_t catch_up(Session& s, std::u16string_view name) {
  const ArchivedPtr table = archived_table(s, name);
  if (!table) return why_not_found(s, GXE_SUCCESS);
  std::string rows;
  const int32_t status = find_present_rows(s, name, &rows);
  return status ? status : write_differences(s, *table, rows);
}

int32_t archive_default(Session& s, int64_t from, int64_t to) {
  for (const std::u16string& name : archived_tables(s)) {
    const VersionedPtr versions = versioned_table(s, name);
    if (!versions) continue;
    const ArchivedPtr table = archived_table(s, name);
    if (!table) continue;
    if (int32_t status = archive_default(s, *table, *versions, from, to)) return status;
  }
  return why_not_found(s, GXE_SUCCESS);
}

}  // namespace kob::store
