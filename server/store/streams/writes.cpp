// Rows that streams write.
//
// A definition says which rows, and which of their columns: new ones, those that a clause finds,
// one by its id, or any by their ids. Then the values come, with one execution for each row, or in
// blocks.
#include <algorithm>
#include <iterator>
#include <utility>

#include "base/protocol/row_transfer.h"
#include "own/streams/client_statements.h"
#include "own/tables/row_id_column.h"
#include "own/tables/row_key.h"
#include "server/store/database/condition.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/stream_table.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/branches.h"

namespace kob::store {
namespace {

// The columns that are written. They are no expressions, whatever their names hold.
std::u16string column_to_write(Session& s, const StreamTable& table, const std::u16string& given) {
  return is_word(given) ? as_missing(given) : column_name(s, table.name(), given);
}
std::vector<std::string> columns_sql(Session& s, const StreamTable& table,
                                     const std::vector<std::u16string>& names) {
  std::vector<std::string> columns;
  for (const std::u16string& given : names)
    columns.push_back(quoted(column_to_write(s, table, given)));
  return columns;
}

// Columns, statement, and what the client must know of them. `choose` gives the WHERE clause for
// the rows of a table, or a status.
template <class Choose>
int32_t prepare_update(Session& s, Cursor& cursor, const std::u16string& name,
                       const std::vector<std::u16string>& names, bool with_id, Choose&& choose) {
  return s.despite_changes([&]() -> int32_t {
    cursor.close();
    const OneLook look(s.database);
    const StreamTable table(s, cursor.settings.sight, name);
    std::string where;
    if (int32_t status = choose(table, &where)) return status;
    std::vector<std::string> columns = columns_sql(s, table, names);
    cursor.mean_table(s, name);
    if (int32_t status = cursor.settings.sight.look(s)) return status;
    if (int32_t status = cursor.describe_target(s, columns, quoted_table(name),
                                                with_id ? row_id_of(s, name) : ""))
      return status;
    if (int32_t status = table.check_update(s, columns)) return status;
    cursor.writing.edits_branch = table.is_in_branch();
    std::vector<std::string> values;
    for (const std::string& column : columns)
      values.push_back(cursor.new_value(s, values.size(), column));
    std::ranges::move(cursor.columns_of_extras(), std::back_inserter(columns));
    while (values.size() < columns.size())
      values.push_back("?" + std::to_string(values.size() + 1));
    return cursor.prepare_change(s, table,
                                 [&s, columns, values, where](const StreamTable& present) {
                                   return present.update(s, columns, values, where);
                                 });
  });
}

// One row, by the id that is the last value.
int32_t prepare_update_by_id(Session& s, Cursor& cursor, const std::u16string& name,
                             const std::vector<std::u16string>& names, bool with_id) {
  return prepare_update(s, cursor, name, names, with_id,
                        [&](const StreamTable& table, std::string* where) {
                          const std::string id = row_id_of(s, name);
                          if (!table.is_at_state()) cursor.writing.id = id;
                          *where = " WHERE " + id + " = ?";
                          return check_ids_of(s, name);
                        });
}

}  // namespace

// --- Definitions --------------------------------------------------------------------------------

static int32_t prepare_insertion(Session& s, Cursor& cursor, const std::u16string& name,
                                 std::vector<std::u16string> names) {
  cursor.close();
  const StreamTable table(s, cursor.settings.sight, name);
  const RowIdColumn id = row_id_column(s, name);
  const auto is_row_id = [&](std::u16string_view column) {
    return id.type != GX_ROWID_NONE && is_same_word(column, kNameOfRowIds) &&
           !find_column(s, name, column);  // the table may have one of its own
  };
  int32_t status = GXE_SUCCESS;
  if (std::ranges::none_of(names, [&](const auto& n) { return id.is(n) || is_row_id(n); }))
    status = keep_giving_ids(s, name);  // it may change the table
  const OneLook look(s.database);
  // An id that the caller does not give is taken from those that are reserved for his client.
  for (std::u16string& name : names) {
    const bool is_id = is_row_id(name);
    name = is_id ? id.name : column_to_write(s, table, name);  // it has that name in every table
  }
  const bool gives_id = std::ranges::any_of(names, [&](const auto& n) { return id.is(n); });
  // Who may not name them gets them from the table itself. What is new at a state has its own.
  if (id.is_maintained() && !gives_id && (table.is_at_state() || may_fill(s, name, id.name))) {
    cursor.writing.new_ids.column = static_cast<int16_t>(names.size());
    names.push_back(id.name);
  }
  if (!table.is_at_state() && (gives_id || cursor.writing.new_ids.column >= 0))
    cursor.writing.id = row_id_of(s, name);
  std::vector<std::string> columns;
  for (const std::u16string& name : names) columns.push_back(quoted(name));
  cursor.mean_table(s, name);
  if (!status) status = table.check_change(s);
  if (!status) status = cursor.settings.sight.look(s);
  if (!status) status = cursor.describe_target(s, columns, quoted_table(name));
  std::ranges::move(cursor.columns_of_extras(), std::back_inserter(columns));
  if (!status)
    status = cursor.prepare_change(s, table, [columns, gives_id](const StreamTable& present) {
      return present.insertion(columns, gives_id);
    });
  cursor.writing.target = name;
  cursor.writing.edits_branch = table.is_in_branch();
  cursor.writing.inserts_at_state = table.is_at_state();
  cursor.writing.has_callers_id = table.is_at_state() && gives_id;
  return status;
}

void define_insertion(Session& s) {
  Cursor& cursor = cursor_of(s);
  const std::u16string table = read_table(s);
  const std::vector<std::u16string> names = read_names(s);
  const int32_t status =
      s.despite_changes([&] { return prepare_insertion(s, cursor, table, names); });
  s.answer(status, cursor.registration());
  if (!status) cursor.write_columns(s, Cursor::For::kWriting);
}

namespace {

// Of a branch one can change the rows that are in the log file, or all others.
enum class Updated { kAll, kLogged, kOfBranch };

void define_update(Session& s, Cursor& cursor, Updated rows = Updated::kAll) {
  const int32_t handle = rows == Updated::kAll ? 0 : s.read<int32_t>();
  const std::u16string name = read_table(s);
  const std::vector<std::u16string> names = read_names(s);
  const Condition given(s.read_dynamic_text());
  bool are_others = false;
  if (rows == Updated::kOfBranch) {
    const Argument<GivenMoment> seen_until(s);  // what is there now is changed
    are_others = s.read<int32_t>() != 0;
  }
  const bool has_log = rows == Updated::kLogged || (rows == Updated::kOfBranch && handle);
  const auto choose = [&](const StreamTable& table, std::string* where) {
    Condition condition = given;
    std::string logged;
    const int32_t status =
        has_log ? find_logged_rows(s, handle, name, table.sql(), &logged) : GXE_SUCCESS;
    if (has_log) condition.also(are_others ? "NOT (" + logged + ")" : logged);
    if (!status) *where = table.where(s, condition);
    cursor.writing.changes_many = table.is_at_state();
    return status;
  };
  const int32_t status = prepare_update(s, cursor, name, names, false, choose);
  cursor.markers.offset = static_cast<int32_t>(names.size()) + cursor.num_extras();
  answer_definition(s, cursor, status, Cursor::For::kWriting);
}

}  // namespace

void define_update_of_table(Session& s) {
  define_update(s, cursor_of(s));
}
void define_update_of_logged(Session& s) {
  define_update(s, cursor_of(s), Updated::kLogged);
}
void define_update_in_branch(Session& s) {
  define_update(s, cursor_of(s), Updated::kOfBranch);
}

void define_updates_by_id(Session& s) {
  Cursor& cursor = cursor_of(s);
  const std::u16string table = read_table(s);
  const int32_t status = prepare_update_by_id(s, cursor, table, read_names(s), true);
  answer_definition(s, cursor, status, Cursor::For::kWriting);
}

// The rows come in the order of the list; the database finds them in any.
void define_updates_of_list(Session& s) {
  Cursor& cursor = cursor_of(s);
  const std::u16string table = read_table(s);
  read_ids(s);
  const int32_t status = prepare_update_by_id(s, cursor, table, read_names(s), true);
  answer_definition(s, cursor, status, Cursor::For::kWriting);
}

static int32_t prepare_update_of_row(Session& s, Cursor& cursor, NamedRow row, int64_t id) {
  const Moment now = s.database.moment_of_tables();
  const int32_t status = prepare_update_by_id(s, cursor, table_name(row.table), row.columns, false);
  cursor.writing.when_none = GXE_ROW_NOT_FOUND;
  // The id is bound once and stays, so that the text, and with it the statement, is the one before.
  cursor.markers.offset = static_cast<int32_t>(row.columns.size()) + cursor.num_extras() + 1;
  if (status) return status;
  cursor.bind_id(id);
  cursor.writing.row = std::move(row);
  if (now == s.database.moment_of_tables()) cursor.serve_since(now);
  return GXE_SUCCESS;
}

void define_update_of_row(Session& s) {
  Cursor& cursor = resting_cursor_of(s);
  std::u16string table = s.read_text();
  const int64_t id = s.read<int64_t>();
  NamedRow row{std::move(table), read_names(s)};
  const int32_t status = cursor.change_next(s, row, id)
                             ? GXE_SUCCESS
                             : prepare_update_of_row(s, cursor, std::move(row), id);
  answer_definition(s, cursor, status, Cursor::For::kWriting);
}

// --- Values -------------------------------------------------------------------------------------

namespace {

// Rows that a stream writes go into the log file that it was given. At a state they are written
// into the table of the changes, which has the same columns.
template <class Write>
int32_t write_and_log(Session& s, const Cursor& cursor, Write&& write) {
  if (!cursor.settings.log) return write();
  const LogFile log = open_log(s, cursor.settings.log);
  const VersionedPtr versions = other_rows(s, cursor.settings.sight.seen, log.table).versions;
  const std::string table = versions ? versions->changes() : to_utf8(log.table),
                    id = has_row_ids(s, log.table) ? row_id_of(s, log.table) : "";
  const WrittenRows rows(s, cursor.statement, table, id);
  std::string column;
  int32_t status = write();
  if (!status && !log.id) return GXE_LOGFILE_NOT_OPEN;
  if (!status) status = find_listed_column(s, log, log.table, &column);
  return status || rows.ids().empty()
             ? status
             : log_each(s, log,
                        "SELECT " + column + " AS kob_logged FROM " +
                            quoted_table(from_utf8(table)) + " WHERE " + id + " = ?1",
                        rows.ids());
}

int32_t write_row(Session& s, Cursor& cursor, int32_t when_none) {
  const int32_t status = write_and_log(s, cursor, [&] { return cursor.write_row(s, when_none); });
  if (!status) keep_last_id(s, cursor);
  return status;
}

// A conflict asks the client to try again, and that would not bring back rows that he has no more.
int32_t of_lost_rows(int32_t status) {
  return status == GXE_LOCK_CONFLICT ? int32_t{GXE_DBMS_ERROR} : status;
}

// What the stream has written in a transaction that is gone, and has not told as lost yet.
std::vector<LostRows> take_unsettled(Session& s, Cursor& cursor) {
  keep_doubt(s);
  return cursor.writing.rows.take_unsettled(s.has_failed ? s.error_message : u"");
}

// Before rows come: those that are there already are settled, but for those of an open transaction.
// At an interval this may have begun with the last command.
void settle_rows(const Session& s, Cursor& cursor) {
  const bool has_just_begun =
      s.settings.autocommit > 0 && !s.transaction.changed_rows && !cursor.writing.copies;
  if (!s.database.in_transaction() || has_just_begun) cursor.writing.rows.settle();
}

}  // namespace

bool keep_doubt(Session& s) {
  if (!s.database.take_doubt()) return false;
  for (const auto& [id, cursor] : s.cursors)
    cursor->writing.rows.in_doubt = cursor->writing.rows.count;
  return true;
}
void settle_rows_of_all(const Session& s) {
  for (const auto& [id, cursor] : s.cursors) cursor->writing.rows.settle();
}

void end_load_of_others(Session& s) {
  const bool is_of_streams = s.loads.have_transaction;
  s.loads.failure = end_copy(s);
  for (const auto& [id, cursor] : s.cursors) {
    if (!is_of_streams || !s.loads.failure || !cursor->writing.copies ||
        cursor->writing.refused.status)
      continue;
    const std::vector<LostRows> lost = take_unsettled(s, *cursor);
    if (!lost.empty()) cursor->writing.refused = {s.loads.failure, s.error_number, text_of(lost)};
  }
  s.has_failed = false;
  s.database.forget_failure();
}

void end_rollback(Session& s, bool has_undone) {
  s.transaction.has_undone = has_undone;
  if (!has_undone) return;
  s.loads.failure = GXE_SUCCESS;
  for (const auto& [id, cursor] : s.cursors) {
    cursor->writing.refused = {};
    cursor->writing.rows.lost.clear();
  }
}

namespace {

// A block that is refused takes good rows along. The text of the failure tells which rows are
// missing, and for the sake of which one.
int32_t write_block(Session& s, Cursor& cursor, bool is_last) {
  const int64_t before = cursor.writing.rows.count;
  const bool is_alone =
      !s.database.in_transaction() && s.settings.autocommit <= 0 && !cursor.writing.copies;
  cursor.writing.rows.lost.clear();
  s.has_failed = false;
  int32_t status = write_and_log(s, cursor, [&] { return cursor.write_block(s, is_last); });
  // No row is to blame, and what went well before is gone, too.
  const bool is_lost = s.database.has_lost_transaction() || status == GXE_DBMS_UNREACHABLE;
  if (status && is_lost) cursor.writing.rows.lost = take_unsettled(s, cursor);
  cursor.writing.rows.count += std::exchange(cursor.writing.rows.never_sent, 0);
  // Also when another command finds out first that the connection has gone, or when it went just
  // behind the answer: then nobody can tell any more whether there is a transaction.
  if (!s.database.in_transaction() || (is_alone && !status)) cursor.writing.rows.settle();
  if (!status) keep_last_id(s, cursor);
  if (!status || cursor.writing.rows.lost.empty()) return status;
  if (std::ranges::any_of(cursor.writing.rows.lost,
                          [&](const auto& lost) { return lost.first <= before; }))
    status = of_lost_rows(status);
  return s.error(status, s.has_failed ? s.error_number : 0, text_of(cursor.writing.rows.lost));
}

// With the raster behind it, if it has one. Gives what it has answered.
int32_t write_one(Session& s, Cursor& cursor, int32_t read, int32_t when_none) {
  const auto write = [&] { return write_row(s, cursor, when_none); };
  if (cursor.raster_value()) return take_row_with_raster(s, cursor, read, write);
  const int32_t status = read ? read : write();
  s.answer(status);
  return status;
}

// A row is answered. A block is announced, and what becomes of it is told with a later one or with
// the flush.
void take_rows(Session& s, int32_t when_none) {
  Cursor& cursor = cursor_of(s);
  settle_rows(s, cursor);
  if (cursor.writing.new_ids.column >= 0 && !s.loads.have_transaction) count_behind_reserved(s);
  if (cursor.writing.copies) {
    begin_copy(s);
  } else if (s.loads.have_transaction) {
    // What is told of these rows must hold, and not only when the load of another stream has ended.
    end_load_of_others(s);
  }
  if (!cursor.settings.buffered) {
    const int32_t read = cursor.read_row(s);
    write_one(s, cursor, read, when_none);
    return;
  }
  const int32_t refused = tell(s, std::exchange(cursor.writing.refused, {}));
  s.answer(refused);
  if (refused) {
    ++cursor.writing.rows.never_sent;
    return;
  }
  // The client may ask for the last failure that he was told only when this block is under way.
  const Refusal told{s.error_status, s.error_number, s.error_message};
  cursor.writing.refused = refusal(s, write_block(s, cursor, false));
  cursor.writing.refused.status = of_lost_rows(cursor.writing.refused.status);
  // The failure is the stream's now. But one that has ended the transaction is told by its commit.
  if (!cursor.writing.refused.status || s.database.has_lost_transaction()) return;
  s.error_status = told.status;
  s.error_number = told.number;
  s.error_message = told.message;
}

}  // namespace

void take_new_rows(Session& s) {
  take_rows(s, 0);
}
void take_changed_rows(Session& s) {
  take_rows(s, GXE_NO_ROWS_UPDATED);
}

int32_t read_searched(Session& s, Cursor& cursor) {
  // Values of an unknown type have an unknown length: nothing behind them can be read.
  if (!cursor.markers.are_known) s.check(read_parameters(s, cursor));
  const int32_t status = read_values(s, cursor);
  return status ? status
                : check_markers(s, cursor.statement,
                                cursor.markers.offset + cursor.row.num_parameters);
}

void run_update(Session& s) {
  Cursor& cursor = cursor_of(s);
  int32_t status = read_searched(s, cursor);
  const int32_t read = cursor.read_row(s);
  status = write_one(s, cursor, status ? status : read, cursor.writing.when_none);
  if (status == GXE_SUCCESS || status == GXE_NO_ROWS_UPDATED) cursor.markers.are_known = true;
}

void set_write_mode(Session& s) {
  Cursor& cursor = cursor_of(s);
  const auto mode = s.read<int32_t>();
  if (mode < kRowByRow) {
    if (s.transaction.has_undone) cursor.writing.rows.count += rows_behind_rollback(mode);
    // No failure that somebody wants to have explained.
    return s.write(s.transaction.has_undone ? int32_t{GXE_SUCCESS}
                                            : int32_t{GXE_NEEDS_TRANSACTION});
  }
  cursor.settings.buffered = mode != kRowByRow;
  cursor.writing.new_ids.are_told = mode == kBlocksWithToldIds;
  s.answer(cursor.writing.new_ids.are_told && cursor.writing.new_ids.has_changed
               ? GXE_OUT_OF_SEQUENCE
               : GXE_SUCCESS);
}

void set_copy_mode(Session& s) {
  Cursor& cursor = cursor_of(s);
  cursor.writing.copies = s.read<int32_t>() != 0;
  s.answer(GXE_SUCCESS);
}

// With the last rows a load ends, which may lose those that seemed to be written. Where some were
// refused before, `status` tells why, and these are what the client hears of.
static int32_t end_rows(Session& s, Cursor& cursor, int32_t status) {
  const Refusal first = refusal(s, status);
  const int32_t ended = cursor.writing.copies ? of_lost_rows(end_copy(s)) : GXE_SUCCESS;
  if (status) return tell(s, first);
  const std::vector<LostRows> lost = ended ? take_unsettled(s, cursor) : std::vector<LostRows>();
  if (!lost.empty()) s.error(ended, s.has_failed ? s.error_number : 0, text_of(lost));
  return ended;
}

void flush_rows(Session& s) {
  Cursor& cursor = cursor_of(s);
  // The rows stay with the client, who can send them again. But what was refused before is told
  // now.
  if (!cursor.writing.refused.status && others_write(s)) {
    s.answer(GXE_LOCK_CONFLICT);
    return s.answer(GXE_LOCK_CONFLICT);
  }
  Refusal refused = std::exchange(cursor.writing.refused, {});
  settle_rows(s, cursor);
  // What failed on the way here is told behind the rows, since the client waits for both answers.
  const Refusal before = refusal(s, s.heed(GXE_SUCCESS));
  if (!refused.status) refused = before;
  s.answer(GXE_SUCCESS);  // the last rows come whatever became of those before
  if (cursor.writing.copies) begin_copy(s);
  const int64_t written = cursor.writing.rows.count, never_sent = cursor.writing.rows.never_sent;
  int32_t status = write_block(s, cursor, true);
  if (status == GXE_LOCK_CONFLICT && !refused.status) {
    // The client has kept the rows, and sends them again with the next flush.
    cursor.writing.rows.count = written;
    cursor.writing.rows.never_sent = never_sent;
    cursor.writing.rows.settled = std::min(cursor.writing.rows.settled, written);
    return s.answer(status);
  }
  if (refused.status) {
    if (status) refused.message += u"; " + s.error_message;
    status = tell(s, refused);
  }
  status = end_rows(s, cursor, status);
  count_on(s, filled_with_ids(cursor));
  s.answer(status);
}

const Commands kCommands = {
    {Command::InsertTable, served<define_insertion>},
    {Command::UpdateTable, served<define_update_of_table>},
    {Command::UpdateRow, served<define_updates_by_id>},
    {Command::SetRow, served<define_update_of_row>},
    {Command::ExecuteInsertTable, served<take_new_rows>},  // one, or a block of them
    {Command::ExecuteUpdateRow, served<take_changed_rows>},
    {Command::ExecuteUpdateTable, served<run_update>},  // those that a where clause finds
    {Command::SetWriteMode, served<set_write_mode>},
    {Command::FlushBufferedWrites, served<flush_rows>},
    {Command::SetBulkCopyMode, served<set_copy_mode>},
    {Command::UpdateOrdered, served<define_updates_of_list>},
    {Command::StreamUpdateTableByLogfile, served<define_update_of_logged>},
    {Command::StreamUpdateBranchByLogfile, served<define_update_in_branch>},
};

}  // namespace kob::store
