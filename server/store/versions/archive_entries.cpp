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

std::string names_in_history(const ArchivedTable& table, const std::string& row) {
  std::string list;
  for (const ColumnOfTable& column : table.columns) add_to(list, row + quoted(column.name));
  return list;
}

namespace {

// One that began at this moment was never seen by others.
std::vector<std::string> end_of_entries_sql(const ArchivedTable& table,
                                            const std::string& condition) {
  const std::string history = quoted_table(table.history), which = " WHERE " + condition;
  return {"DELETE FROM " + history + which + " AND " + quoted(table.from) + " = " + kMoment,
          "UPDATE " + history + " SET " + quoted(table.to) + " = " + kMoment + which};
}

}  // namespace

std::vector<std::string> end_of_rows_sql(const ArchivedTable& table, const std::string& ids) {
  return end_of_entries_sql(
      table, quoted(table.row_id) + " " + ids + " AND " + quoted(table.to) + " = " + kOpenEnd);
}

std::string begin_of_rows_sql(const ArchivedTable& table) {
  return "INSERT INTO " + quoted_table(table.history) + " (" + names_in_history(table) + ", " +
         quoted(table.from) + ", " + quoted(table.to) + ") ";
}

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
  int32_t status = settle_history(s, table);
  if (!status)
    status = write_entries(s, table, [&] {
      int32_t failed = GXE_SUCCESS;
      for (const std::string& sql : statements)
        if (!failed) failed = run_in_table(s, table.registration, sql);
      return failed;
    });
  if (!status) status = test_put_off(s, table.registration);
  if (status || !has_foreign_triggers(s, table.history)) return status;
  // They may leave out what nobody will know any more once the states are tidied.
  const std::vector<int64_t> row = numbers_in_table(
      s, table.registration,
      "SELECT 1 AS missed WHERE EXISTS (SELECT 1" + missing + ") OR EXISTS (SELECT 1" + outdated +
          " AND h." + quoted(table.from) + " <> " + kMoment + ")");
  if (row.empty()) return s.heed(GXE_SUCCESS);
  return s.error(GXE_NOT_ON_ARCHIVING_TABLE, kMisuse,
                 told_name(table.history) + u" has a trigger or a rule that keeps entries from it");
}

// The rows that everybody works with.
int32_t find_present_rows(Session& s, std::u16string_view table, std::string* rows) {
  *rows = stored_table(table);
  const VersionedPtr versions = versioned_table(s, table);
  if (!versions) return why_not_found(s, GXE_SUCCESS);
  int64_t state = 0;
  int32_t status = find_version_state(s, u"DEFAULT", &state);
  if (!status) status = take_lines(s, state);
  *rows = "(" + rows_on_line(*versions, kHere) + ")";
  return status;
}

constexpr int64_t kUnknown = -1;

int64_t archived_state(Session& s, const ArchivedTable& table) {
  Statement row = ask_catalogue(s, "SELECT state_id FROM kob_archived_states WHERE reg_id = ?");
  return row.ok() && row.bind(1, int64_t{table.registration}).step() ? row.number(0) : kUnknown;
}

int32_t enter_state(Session& s, const ArchivedTable& table, int64_t state) {
  return change_catalogue(s,
                          "INSERT INTO kob_archived_states (reg_id, state_id) VALUES (?, ?) ON "
                          "CONFLICT (reg_id) DO UPDATE SET state_id = excluded.state_id",
                          int64_t{table.registration}, state);
}

// `has_others`: columns than at the last time. Then any row can differ.
int32_t archive_default(Session& s, const ArchivedTable& table, const VersionedTable& versions,
                        int64_t from, int64_t to, bool has_others) {
  // So it can when earlier releases have moved DEFAULT without a word to the history: what lay
  // between may have been tidied away since.
  const int64_t known = archived_state(s, table);
  const bool is_known = !has_others && (known == from || known == to);
  const std::string changed = "SELECT " + quoted(table.row_id) + " FROM " + versions.changes() +
                              " WHERE " + versions.sees(kOnlyHere) + " OR " +
                              versions.sees(kOnlyThere);
  if (int32_t status = take_lines(s, is_known ? from : to, to)) return status;
  const int32_t status = write_differences(s, table, "(" + rows_on_line(versions, kThere) + ")",
                                           is_known ? changed : "");
  return status ? status : enter_state(s, table, to);
}

}  // namespace

int32_t enter_default(Session& s, const ArchivedTable& table) {
  int64_t state = 0;
  const int32_t status = find_version_state(s, u"DEFAULT", &state);
  return status ? status : enter_state(s, table, state);
}

int32_t enter_rows(Session& s, const ArchivedTable& table, double begin) {
  std::string present;
  if (int32_t status = find_present_rows(s, table.name, &present)) return status;
  Statement rows =
      s.database.prepare(begin_of_rows_sql(table) + "SELECT " + names_in_history(table, "r.") +
                         ", " + as_date("?") + ", " + kOpenEnd + " FROM " + present + " r");
  if (!rows.ok()) return s.dbms_error();
  return write_entries(s, table,
                       [&] { return rows.bind(1, begin).run() ? GXE_SUCCESS : s.dbms_error(); });
}

int32_t catch_up(Session& s, std::u16string_view name) {
  const ArchivedPtr table = archived_table(s, name);
  if (!table) return why_not_found(s, GXE_SUCCESS);
  std::string rows;
  const int32_t status = find_present_rows(s, name, &rows);
  return status ? status : write_differences(s, *table, rows);
}

int32_t archive_default(Session& s, int64_t from, int64_t to) {
  for (const std::u16string& name : archived_tables(s)) {
    // Whoever may, finds later that DEFAULT has moved, and compares all rows.
    const VersionedPtr versions = versioned_table(s, name);
    if (!versions || !may_write_history(s, name)) continue;
    const auto write = [&]() -> int32_t {
      bool has_followed = false;
      if (int32_t status = follow_history(s, name, &has_followed)) return status;
      const ArchivedPtr table = archived_table(s, name);
      return table ? archive_default(s, *table, *versions, from, to, has_followed) : GXE_SUCCESS;
    };
    const bool must = must_write_history(s, name);
    const int32_t status = must ? write() : s.whole(write);
    if (status && (must || status == GXE_DBMS_UNREACHABLE)) return status;
    if (status) {
      s.has_failed = false;
      s.forget_error();
    }
  }
  return why_not_found(s, GXE_SUCCESS);
}

int32_t change_archive(Session& s, std::u16string_view name) {
  const ArchivedPtr table = archived_table(s, name);
  if (!table) return why_not_found(s, GXE_SUCCESS);
  int32_t status = make_archives(s);  // a store may have those of an earlier release
  if (!status) status = watch_anew(s, *table);
  if (status) return status;
  // The rows may be those of another version now.
  return versioned_table(s, name) ? enter_default(s, *table) : catch_up(s, name);
}

}  // namespace kob::store
