// Rows that streams delete: one, those of a list, or those that a clause or a log file finds.
#include <optional>

#include "own/streams/changed_rows.h"
#include "own/streams/client_statements.h"
#include "server/store/database/condition.h"
#include "server/store/layers/layers.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/stream_table.h"
#include "server/store/streams/streams.h"
#include "server/store/versions/branches.h"

namespace kob::store {
namespace {

std::string deletion_sql(Session& s, const StreamTable& table, const Condition& condition) {
  return table.deletion(s, table.where(s, condition));
}

// Rows that are gone don't come back with a status: so they stay where a question about them has
// failed, which the client is told.
bool run_sound(Session& s, Statement& deletion) {
  return deletion.ok() && !s.database.has_failure() && deletion.run();
}

// Somebody may change the columns of the table between the look at them and the deletion, which is
// done anew then.
template <class Delete>
int32_t delete_from(Session& s, Cursor& cursor, std::u16string_view name, Delete&& work) {
  Sight& sight = cursor.settings.sight;
  const auto run = [&](const StreamTable& table) {
    return change_rows(s, sight, table, [&] { return work(table); });
  };
  return s.despite_changes([&] {
    const StreamTable table(s, sight, name);
    const int32_t status = run(table);
    const bool again = status && may_try_again(s, [&] { return table.is_outdated(s); });
    return again ? run(StreamTable(s, sight, name)) : status;
  });
}

// The same for many rows, all or none.
template <class Delete>
int32_t delete_all_from(Session& s, Cursor& cursor, const std::u16string& given, Delete&& work) {
  return s.on_trust([&] {
    const std::u16string name = table_name(given);
    return s.whole([&] {
      keep_table(s, name);
      return delete_from(s, cursor, name, work);
    });
  });
}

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
  const std::string id_column = row_id_of(s, table.name());
  const auto deletion = [&](const std::string& where) { return table.deletion(s, where); };
  if (const auto status = delete_at_once(s, id_column, ids, deletion)) return *status;
  std::optional<IndexLoad> load = load_for_deletion(s, table, ids.size());
  {
    std::optional<SilentTriggers> silent;
    if (load) silent.emplace(s, *load);
    if (!s.loads.silent.layer) load.reset();
    Statement statement = s.database.prepare(deletion(" WHERE " + id_column + " = ?"));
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

void delete_row(Session& s) {
  Cursor& cursor = cursor_of(s);
  const std::u16string given = s.read_text();
  const int64_t id = s.read<int64_t>();
  s.answer(s.on_trust([&] {
    return delete_from(s, cursor, table_name(given), [&](const StreamTable& table) {
      // A table with versions has ids, and to look for them at each edit would take longer than it.
      const int32_t status = table.is_at_state() ? 0 : check_ids_of(s, table.name());
      if (status) return status;
      Statement statement =
          s.database.prepare(table.deletion(s, " WHERE " + row_id_of(s, table.name()) + " = ?"));
      const int64_t before = s.database.num_changed_ever();  // with the rows behind a view
      if (!run_sound(s, statement.bind(1, id))) return s.dbms_error();
      return s.database.num_changed_ever() != before ? GXE_SUCCESS : GXE_ROW_NOT_FOUND;
    });
  }));
}

// Rows that are gone already are no failure: the list holds what shall not be there.
void delete_by_ids(Session& s) {
  Cursor& cursor = cursor_of(s);
  const std::u16string given = s.read_text();
  const std::vector<int64_t> ids = read_ids(s);
  s.answer(delete_all_from(s, cursor, given,
                           [&](const StreamTable& table) { return delete_rows(s, table, ids); }));
}

void delete_where(Session& s) {
  Cursor& cursor = cursor_of(s);
  const std::u16string given = s.read_text();
  const Condition condition(s.read_dynamic_text());
  s.answer(delete_all_from(s, cursor, given, [&](const StreamTable& table) {
    Statement statement = prepare_for(s, deletion_sql(s, table, condition), {});
    if (int32_t status = check_markers(s, statement, 0)) return status;
    return run_sound(s, statement) ? GXE_SUCCESS : s.dbms_error();
  }));
}

namespace {

void define_deletion(Session& s, bool of_logged) {
  Cursor& cursor = cursor_of(s);
  const auto log = of_logged ? s.read<int32_t>() : 0;
  const std::u16string name = read_table(s);
  const Condition given(s.read_dynamic_text());
  const int32_t status = s.despite_changes([&] {
    cursor.close();
    const OneLook look(s.database);
    const StreamTable table(s, cursor.settings.sight, name);
    Condition condition = given;
    std::string logged;
    int32_t status = of_logged ? find_logged_rows(s, log, name, table.sql(), &logged) : GXE_SUCCESS;
    if (of_logged) condition.also(logged);
    if (!status) status = table.check_change(s);
    cursor.mean_table(s, name);
    if (!status) status = cursor.settings.sight.look(s);
    if (!status)
      status = cursor.prepare_change(s, table, [&s, condition](const StreamTable& present) {
        return deletion_sql(s, present, condition);
      });
    cursor.writing.edits_branch = table.is_in_branch();
    cursor.writing.changes_many = table.is_at_state();
    return status;
  });
  cursor.writing.refused = refusal(s, status);  // the client may execute it all the same
  s.answer(status);
}

}  // namespace

void define_deletion_by_clause(Session& s) {
  define_deletion(s, false);
}
void define_deletion_of_logged(Session& s) {
  define_deletion(s, true);
}

void run_deletion(Session& s) {
  Cursor& cursor = cursor_of(s);
  int32_t status = read_searched(s, cursor);
  if (!status) status = tell(s, cursor.writing.refused);
  const auto run = [&]() -> int32_t {
    if (int32_t refused = cursor.writing.edits_branch ? begin_edit(s, cursor.settings.sight) : 0)
      return refused;
    const int64_t before = s.database.num_changed_ever();
    int32_t failure = cursor.run(s);
    if (failure && cursor.follow_columns(s)) failure = cursor.run(s);
    const bool has_changed = s.database.num_changed_ever() != before;
    return failure || has_changed ? failure : int32_t{GXE_NO_ROWS_DELETED};
  };
  // At a state, too, the rows that go are those that the stream sees when nobody else can write.
  const bool needs_whole =
      cursor.writing.edits_branch || (cursor.writing.changes_many && ManyChanges::kNeedTransaction);
  if (!status)
    status = s.on_trust([&] {
      return needs_whole ? s.whole_unless(GXE_NO_ROWS_DELETED, run) : s.despite_changes(run);
    });
  if (status == GXE_SUCCESS || status == GXE_NO_ROWS_DELETED) cursor.markers.are_known = true;
  s.answer(status);
}

// --- Refusals ---

void refuse_text_of_stream(Session& s) {
  cursor_of(s);
  s.read_dynamic_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

const Commands kCommands = {
    {Command::DeleteRow, served<delete_row>},
    {Command::StreamDeleteByIds, served<delete_by_ids>},
    {Command::StreamSyncDeleteByIds, served<delete_by_ids>},
    {Command::StreamDeleteWhere, served<delete_where>},
    {Command::StreamDeleteTable, served<define_deletion_by_clause>},
    {Command::ExecuteDeleteTable, served<run_deletion>},
    {Command::StreamDeleteTableByLogfile, served<define_deletion_of_logged>},
    {Command::UpdateSdoDimTable, served<refuse_text_of_stream>},
};

}  // namespace kob::store
