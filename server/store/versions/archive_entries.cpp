// The entries of histories that the server writes by itself, where no trigger has heard of a
// change.
#include "own/versions/history_table.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/stream_table.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/states.h"

namespace kob::store {

// `row` is put before each name, such as "r." for a table with that alias. begin_of_rows_sql() and
// the SELECT behind it both use this list, which keeps values and columns in the same order.
std::string names_in_history(const ArchivedTable& table, const std::string& row) {
  std::string list;
  for (const ColumnOfTable& column : table.columns) add_to(list, row + quoted(column.name));
  return list;
}

// One that began at this moment was never seen by others.
std::vector<std::string> end_of_entries_sql(const ArchivedTable& table,
                                            const std::string& condition,
                                            const std::string& schema) {
  // The order matters. With the UPDATE first, an entry that began at this moment would get it as
  // its end too, and a condition that asks for open entries would no longer find it to delete. At
  // moment 50, an entry from 40 becomes 40 to 50, and one from 50 goes.
  const std::string history = schema + quoted_table(table.history), which = " WHERE " + condition;
  return {"DELETE FROM " + history + which + " AND " + quoted(table.from) + " = " + kMoment,
          "UPDATE " + history + " SET " + quoted(table.to) + " = " + kMoment + which};
}

std::vector<std::string> end_of_rows_sql(const ArchivedTable& table, const std::string& ids,
                                         const std::string& schema) {
  // Only open entries are chosen. Without that, the older entries of the same rows would get a new
  // end as well.
  return end_of_entries_sql(
      table, quoted(table.row_id) + " " + ids + " AND " + quoted(table.to) + " = " + kOpenEnd,
      schema);
}

// The history's own id is not among the columns, so what follows gives no value for it. The text
// ends with a space, ready for a SELECT.
std::string begin_of_rows_sql(const ArchivedTable& table) {
  return "INSERT INTO " + quoted_table(table.history) + " (" + names_in_history(table) + ", " +
         quoted(table.from) + ", " + quoted(table.to) + ") ";
}

// The rows that everybody works with.
int32_t find_present_rows(Session& s, std::u16string_view table, std::string* rows) {
  *rows = stored_table(table);
  // A table without versions is its own present state, as set above. Null may also come from a
  // failed lookup, which why_not_found() tells apart from a plain absence.
  const VersionedPtr versions = versioned_table(s, table);
  if (!versions) return why_not_found(s, GXE_SUCCESS);
  int64_t state = 0;
  int32_t status = find_version_state(s, u"DEFAULT", &state);
  if (!status) status = take_lines(s, state);
  *rows = "(" + rows_on_line(*versions, kHere) + ")";
  // The text is set even when the status is a failure; it is of use only with GXE_SUCCESS.
  return status;
}

int32_t enter_default(Session& s, const ArchivedTable& table) {
  int64_t state = 0;
  const int32_t status = find_version_state(s, u"DEFAULT", &state);
  if (status) return status;
  // One row for each registration: if table 7 was noted at state 12 and DEFAULT is at 15 now, the
  // row changes to 15 and no second one is added.
  return change_catalogue(s,
                          "INSERT INTO kob_archived_states (reg_id, state_id) VALUES (?, ?) ON "
                          "CONFLICT (reg_id) DO UPDATE SET state_id = excluded.state_id",
                          int64_t{table.registration}, state);
}

int32_t enter_rows(Session& s, const ArchivedTable& table, double begin, bool is_second) {
  std::string present;
  if (int32_t status = find_present_rows(s, table.name, &present)) return status;
  // One statement enters all rows with the same begin and an open end. The alias works for a table
  // as for a SELECT in brackets, so both results of find_present_rows() fit.
  Statement rows = s.database.prepare(
      begin_of_rows_sql(table) + "SELECT " + names_in_history(table, "r.") + ", " +
      (is_second ? as_second("?") : as_date("?")) + ", " + kOpenEnd + " FROM " + present + " r");
  if (!rows.ok()) return s.dbms_error();
  return write_entries(s, table,
                       [&] { return rows.bind(1, begin).run() ? GXE_SUCCESS : s.dbms_error(); });
}

int32_t change_archive(Session& s, std::u16string_view name) {
  const ArchivedPtr table = archived_table(s, name);
  // Callers may ask for any table: one without an archive is a success, and nothing is done.
  if (!table) return why_not_found(s, GXE_SUCCESS);
  int32_t status = make_archives(s);  // a store may have those of an earlier release
  if (!status) status = watch_anew(s, *table);
  if (status) return status;
  // The rows may be those of another version now.
  return versioned_table(s, name) ? enter_default(s, *table) : catch_up(s, name);
}

}  // namespace kob::store
