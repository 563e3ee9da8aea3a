// Conflicts between two states, settled row by row.
#include "base/system/decimal.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/streams.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/states.h"

namespace kob::store {
namespace {

struct ChosenRows {
  explicit ChosenRows(Session& s)
      : cursor(cursor_of(s)), table(multiversion_table(s, read_table(s))), ids(read_ids(s)) {}

  int32_t check(Session& s, bool needs_other) const {
    if (!table) return why_not_found(s, GXE_TABLE_NOT_MULTIVERSION);
    if (cursor.settings.sight.seen.state <= 0) return GXE_STREAM_HAS_NO_STATE;
    return needs_other && cursor.settings.sight.seen.other < 0 ? GXE_INVALID_PARAMETER
                                                               : GXE_SUCCESS;
  }

  const Cursor& cursor;
  const VersionedPtr table;
  const std::vector<int64_t> ids;
};

bool is_open(Session& s, int64_t state) {
  Statement row =
      s.database.prepare("SELECT 1 FROM kob_states WHERE state_id = ? AND closing_time = 0");
  return row.ok() && row.bind(1, state).step();
}

struct Needs {
  bool other = false;  // the stream must see another state
  bool row = false;    // GXE_ROW_NOT_FOUND for one that neither the table nor a state has
};

template <class Change>
void settle(Session& s, Needs needs, Change&& change) {
  const bool needs_other = needs.other;
  const ChosenRows rows(s);
  if (int32_t status = rows.check(s, needs_other)) return s.answer(status);
  s.answer(s.whole([&]() -> int32_t {
    const Seen& seen = rows.cursor.settings.sight.seen;
    if (int32_t status = take_lines(s, seen.state, needs_other ? seen.other : 0)) return status;
    // A trigger refuses new changes in a closed state, but not that some are taken away.
    if (!is_open(s, seen.state)) return GXE_STATE_IS_CLOSED;
    // ... and so it stays until they are.
    if (!s.database.prepare("SELECT " + rows.table->edited_state(rows.cursor.id, seen.state))
             .step())
      return s.dbms_error();
    Statement statement = s.database.prepare(change(*rows.table, seen.state));
    if (!statement.ok()) return s.dbms_error();
    for (const int64_t id : rows.ids) {
      if (!statement.bind(1, id).run()) return s.dbms_error();
      statement.reset();
      if (needs.row && !s.database.num_changed())
        return s.error(GXE_ROW_NOT_FOUND, kMisuse,
                       rows.table->name + u" has no row " + decimal(id));
    }
    return GXE_SUCCESS;
  }));
}

// A row becomes what it is on a line, also gone. Where nobody on the line has changed it, that is
// what the table has; a row that is not there either is gone, in whatever state it was made.
std::string take_over_sql(const VersionedTable& table, int64_t state, const std::string& sees) {
  const std::string id = quoted(table.row_id), columns = names_in_changes(table),
                    number = std::to_string(state), changes = table.changes(),
                    base = stored_table(table.name);
  std::string set = "kob_gone = excluded.kob_gone";
  for (const ColumnOfTable& column : table.columns)
    if (!column.is_computed && table.has_in_changes(column))
      set += ", " + quoted(column.name) + " = excluded." + quoted(column.name);
  const std::string found = changes + " WHERE " + id + " = ?1 AND " + sees;
  return "INSERT INTO " + changes + " (kob_state, kob_gone, " + columns + ") SELECT " + number +
         ", kob_gone, " + columns + " FROM (SELECT 0 AS rank, kob_state, kob_gone, " + columns +
         " FROM " + found + " UNION ALL SELECT 1, 0, 0, " + columns + " FROM " + base + " WHERE " +
         id + " = ?1 UNION ALL SELECT 2, kob_state, 1, " + columns + " FROM " + changes +
         " WHERE " + id + " = ?1 AND " + table.sees(kHere) +
         " ORDER BY 1, 2 DESC LIMIT 1) found WHERE true ON CONFLICT (" + id +
         ", kob_state) DO UPDATE SET " + set;
}

}  // namespace

void copy_rows_of_other_state(Session& s) {
  settle(s, {.other = true, .row = true}, [](const VersionedTable& table, int64_t state) {
    return take_over_sql(table, state, table.sees(kThere));
  });
}

// What this state itself has changed is dropped. Nothing is to be done for a row that it hasn't.
void restore_rows(Session& s) {
  settle(s, {}, [](const VersionedTable& table, int64_t state) {
    return "DELETE FROM " + table.changes() + " WHERE " + quoted(table.row_id) +
           " = ?1 AND kob_state = " + std::to_string(state);
  });
}

// Rows come back as they last were on the line, before anybody deleted them.
void restore_rows_of_line(Session& s) {
  settle(s, {.row = true}, [](const VersionedTable& table, int64_t state) {
    return take_over_sql(table, state, "kob_gone = 0 AND " + table.sees(kHere));
  });
}

const Commands kCommands = {
    {Command::StreamCopyStateRows, served<copy_rows_of_other_state>},
    {Command::StreamRestoreRows, served<restore_rows>},
    {Command::StreamRestoreRowsFromLineageByRowid, served<restore_rows_of_line>},
};

}  // namespace kob::store
