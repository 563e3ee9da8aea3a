// The commands that delete many rows at once, or act on rows of a list or a log file otherwise.
#include <optional>

#include "own/catalogue.h"
#include "server/store/database/condition.h"
#include "server/store/layers/layers.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/stream_table.h"
#include "server/store/streams/streams.h"
#include "server/store/versions/branches.h"
#include "server/store/versions/states.h"

namespace kob::store {
namespace {

std::string deletion_sql(Session& s, const StreamTable& table, const Condition& condition) {
  return table.deletion(s, condition.where() + condition.tail());
}

}  // namespace

namespace {

// The index of a table's layer, when nothing else hears of rows that go and they are worth it. The
// rows of a state go into another table.
std::optional<IndexLoad> load_for_deletion(Session& s, const StreamTable& table, size_t num_rows) {
  constexpr size_t kWorthIt = 10'000;
  if (num_rows < kWorthIt || table.is_at_state()) return std::nullopt;
  const std::vector<LayerPtr> layers = layers_of(s, table.name());
  if (layers.size() != 1) return std::nullopt;
  const Listeners listeners = listeners_of(s, table.name());
  return listeners.history() || listeners.foreign_keys ? std::nullopt
                                                       : new_load(s, layers[0]->id());
}

int32_t delete_rows(Session& s, const StreamTable& table, const std::vector<int64_t>& ids) {
  if (int32_t status = check_ids_of(s, table.name())) return status;
  std::optional<IndexLoad> load = load_for_deletion(s, table, ids.size());
  {
    std::optional<SilentTriggers> silent;
    if (load) silent.emplace(s, *load);
    if (!s.silent_layer) load.reset();
    Statement statement =
        s.database.prepare(table.deletion(s, " WHERE " + row_id_of(s, table.name()) + " = ?"));
    if (!statement.ok()) return s.dbms_error();
    for (const int64_t id : ids) {
      if (!statement.bind(1, id).run()) return s.dbms_error();
      statement.reset();
      if (load && s.database.num_changed())
        if (int32_t status = gather(s, *load, id, nullptr, 0)) return status;
    }
  }
  return load ? write_load(s, *load) : GXE_SUCCESS;
}

}  // namespace

// Rows that are gone already are no failure: the list holds what shall not be there.
void delete_by_ids(Session& s) {
  Cursor& cursor = cursor_of(s);
  const StreamTable table(s, cursor, read_table(s));
  const std::vector<int64_t> ids = read_ids(s);
  s.answer(s.whole(
      [&] { return change_rows(s, cursor, table, [&] { return delete_rows(s, table, ids); }); }));
}

void delete_where(Session& s) {
  Cursor& cursor = cursor_of(s);
  const StreamTable table(s, cursor, read_table(s));
  const Condition condition(s.read_dynamic_text());
  s.answer(change_rows(s, cursor, table, [&] {
    Statement statement = s.database.prepare(deletion_sql(s, table, condition));
    return statement.ok() && statement.run() ? GXE_SUCCESS : s.dbms_error();
  }));
}

void define_deletion(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const StreamTable table(s, cursor, read_table(s));
  const Condition condition(s.read_dynamic_text());
  int32_t status = table.check_change();
  cursor.mean_table(s, table.name());
  if (!status) status = cursor.look_at_state(s);
  if (!status) status = cursor.prepare(s, deletion_sql(s, table, condition));
  cursor.edits_branch = table.is_in_branch();
  cursor.refused = refusal(s, status);  // the client may execute it all the same
  s.answer(status);
}

// Deletes rows that a log file lists.
void define_log_deletion(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const LogFile log = open_log(s, s.read<int32_t>());
  const StreamTable table(s, cursor, read_table(s));
  Condition condition(s.read_dynamic_text());
  ListedRows listed;
  int32_t status = log.id ? table.check_change() : why_not_found(s, GXE_LOGFILE_NOT_OPEN);
  cursor.mean_table(s, table.name());
  if (!status) status = cursor.look_at_state(s);
  if (!status) status = make_condition(s, log, table.name(), table.sql(), &listed);
  if (!status) status = cursor.prepare(s, deletion_sql(s, table, condition.also(listed.sql)));
  cursor.edits_branch = table.is_in_branch();
  cursor.refused = refusal(s, status);
  s.answer(status);
}

void run_deletion(Session& s) {
  Cursor& cursor = cursor_of(s);
  int32_t status = read_searched(s, cursor);
  if (!status) status = tell(s, cursor.refused);
  const auto run = [&]() -> int32_t {
    if (int32_t refused = cursor.edits_branch ? begin_edit(s, cursor) : 0) return refused;
    const int64_t before = s.database.num_changed_ever();
    const int32_t failure = cursor.run(s);
    const bool has_changed = s.database.num_changed_ever() != before;
    return failure || has_changed ? failure : int32_t{GXE_NO_ROWS_DELETED};
  };
  if (!status) status = cursor.edits_branch ? s.whole(run) : run();
  cursor.knows_parameters = status == GXE_SUCCESS || status == GXE_NO_ROWS_DELETED;
  s.answer(status);
}

// --- Refusals ---

void refuse_text_of_stream(Session& s) {
  cursor_of(s);
  s.read_dynamic_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

// --- Conflicts, row by row ---

namespace {

struct ChosenRows {
  explicit ChosenRows(Session& s)
      : cursor(cursor_of(s)), table(multiversion_table(s, read_table(s))), ids(read_ids(s)) {}

  int32_t check(Session& s, bool needs_other) const {
    if (!table) return why_not_found(s, GXE_TABLE_NOT_MULTIVERSION);
    if (cursor.seen.state <= 0) return GXE_STREAM_HAS_NO_STATE;
    return needs_other && cursor.seen.other < 0 ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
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
    const Seen& seen = rows.cursor.seen;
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
                       rows.table->name + u" has no row " + from_utf8(std::to_string(id)));
    }
    return GXE_SUCCESS;
  }));
}

// A row becomes what it is on a line, also gone. Where nobody on the line has changed it, that is
// what the table has; a row that is not there either is gone, in whatever state it was made.
std::string take_over_sql(const VersionedTable& table, int64_t state, const std::string& sees) {
  const std::string id = quoted(table.row_id), columns = names_of_stored(table.columns),
                    number = std::to_string(state), changes = table.changes(),
                    base = stored_table(table.name);
  std::string set = "kob_gone = excluded.kob_gone";
  for (const ColumnOfTable& column : table.columns)
    if (!column.is_computed)
      set += ", " + quoted(column.name) + " = excluded." + quoted(column.name);
  const std::string found = changes + " WHERE " + id + " = ?1 AND " + sees;
  return "INSERT INTO " + changes + " (kob_state, kob_gone, " + columns + ") SELECT " + number +
         ", kob_gone, " + columns + " FROM (SELECT 0 AS rank, kob_state, kob_gone, " + columns +
         " FROM " + found + " UNION ALL SELECT 1, 0, 0, " + columns + " FROM " + base + " WHERE " +
         id + " = ?1 UNION ALL SELECT 2, kob_state, 1, " + columns + " FROM " + changes +
         " WHERE " + id + " = ?1 AND " + table.sees(0, 0) +
         " ORDER BY 1, 2 DESC LIMIT 1) found WHERE true ON CONFLICT (" + id +
         ", kob_state) DO UPDATE SET " + set;
}

}  // namespace

void copy_rows_of_other_state(Session& s) {
  settle(s, {.other = true, .row = true}, [](const VersionedTable& table, int64_t state) {
    return take_over_sql(table, state, table.sees(0, 1));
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
    return take_over_sql(table, state, "kob_gone = 0 AND " + table.sees(0, 0));
  });
}

const Commands kCommands = {
    {Command::StreamDeleteByIds, served<delete_by_ids>},
    {Command::StreamSyncDeleteByIds, served<delete_by_ids>},
    {Command::StreamDeleteWhere, served<delete_where>},
    {Command::StreamDeleteTable, served<define_deletion>},
    {Command::ExecuteDeleteTable, served<run_deletion>},
    {Command::StreamCopyStateRows, served<copy_rows_of_other_state>},
    {Command::StreamRestoreRows, served<restore_rows>},
    {Command::StreamRestoreRowsFromLineageByRowid, served<restore_rows_of_line>},
    {Command::StreamDeleteTableByLogfile, served<define_log_deletion>},
    {Command::UpdateSdoDimTable, served<refuse_text_of_stream>},
};

}  // namespace kob::store
