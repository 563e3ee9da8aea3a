#include "server/store/streams/streams.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

#include "client/base/system/names.h"
#include "client/protocol/coordref_record.h"
#include "client/protocol/query_record.h"
#include "client/protocol/release_query.h"
#include "client/protocol/row_transfer.h"
#include "client/protocol/table_record.h"
#include "own/catalogue.h"
#include "own/client_statements.h"
#include "own/row_id_column.h"
#include "own/row_key.h"
#include "own/schema_changes.h"
#include "own/sql_tokens.h"
#include "own/transactions.h"
#include "server/store/database/condition.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/query_sql.h"
#include "server/store/streams/stream_table.h"
#include "server/store/versions/branches.h"

namespace kob::store {

// --- What commands take and make ---

// A stream that is not there can only be the mistake of a client.
Cursor& cursor_of(Session& s) {
  const int32_t id = s.read<int32_t>();
  const auto found = s.cursors.find(id);
  if (found != s.cursors.end()) return *found->second;
  s.check(GXE_STREAM_NOT_FOUND);  // and the last command
  return *(s.cursors[id] = std::make_shared<Cursor>(s.channel()));
}

int32_t check_ids_of(Session& s, std::u16string_view table) {
  std::string key;
  return has_row_ids(s, table) ? GXE_SUCCESS : find_row_key(s, table, &key);
}

bool is_word(std::u16string_view name) {
  const bool is_number = !name.empty() && name[0] >= u'0' && name[0] <= u'9';
  return !is_number && std::ranges::all_of(name, [](char16_t c) {
    return (c >= u'0' && c <= u'9') || (c >= u'a' && c <= u'z') ||
           (!kFoldsNames && c >= u'A' && c <= u'Z') || c == u'_' || c > 127;
  });
}

size_t last_unquoted(std::u16string_view text, char16_t unit) {
  const std::u16string copy(text);
  const WChar* found = GXS_dstrrchr(copy.c_str(), unit, u'"', u'"');
  return found ? found - copy.c_str() : text.npos;
}

namespace {

// GXE_INVALID_COLUMN_TYPE for a type that can't travel.
int32_t take_parameters(Cursor& cursor, int16_t count, GX_INPUT_DESC* descriptions) {
  GXS_free_parameter_pointers(&cursor.row);
  std::free(cursor.row.parameter_descs);
  cursor.row.parameter_descs = descriptions;
  cursor.row.num_parameters = count;
  cursor.knows_parameters = true;
  return GXS_allocate_parameter_pointers(&cursor.row) ? GXE_INVALID_COLUMN_TYPE : GXE_SUCCESS;
}

}  // namespace

void begin_anew(Cursor& cursor) {
  const bool buffered = cursor.buffered;
  cursor.close();
  cursor.buffered = buffered;
}

int32_t read_parameters(Session& s, Cursor& cursor) {
  GX_INPUT_DESC* descriptions = nullptr;
  int16_t count = 0;
  s.pass(CH_read_input_desc, &count, &descriptions);
  return take_parameters(cursor, count, descriptions);
}

int32_t read_values(Session& s, Cursor& cursor) {
  if (cursor.row.num_parameters == 0) return GXE_SUCCESS;
  const int32_t status = GXS_read_parameter_data(s.channel(), &cursor.row);
  if (status == GXE_NETWORK_IO) s.check(status);
  return status;
}

Refusal refusal(const Session& s, int32_t status) {
  return status && s.has_failed ? Refusal{status, s.error_number, s.error_message}
                                : Refusal{status, 0, {}};
}

int32_t tell(Session& s, const Refusal& refusal) {
  if (!refusal.status) return GXE_SUCCESS;
  // What has failed since then must not take its place: that of a connection that has gone doesn't
  // name the rows.
  s.database.forget_failure();
  return s.error(refusal.status, refusal.number, refusal.message);
}

int32_t check_markers(Session& s, const Statement& statement, int32_t known) {
  const int32_t count = statement.num_markers();
  if (count <= known) return GXE_SUCCESS;
  const std::string text = std::to_string(count) + (count == 1 ? " marker, " : " markers, ") +
                           (known ? std::to_string(known) : "none") +
                           " bound; bind before the query is defined";
  return s.error(GXE_COLUMN_NOT_BOUND, kNotBound, from_utf8(text));
}

namespace {

// The columns that are written. They are no expressions, whatever their names hold.
std::u16string column_to_write(Session& s, const StreamTable& table, const std::u16string& given) {
  return is_word(given) ? given : column_name(s, table.name(), given);
}
std::vector<std::string> columns_sql(Session& s, const StreamTable& table,
                                     const std::vector<std::u16string>& names) {
  std::vector<std::string> columns;
  for (const std::u16string& given : names)
    columns.push_back(quoted(column_to_write(s, table, given)));
  return columns;
}

void answer_definition(Session& s, const Cursor& cursor, int32_t status, Cursor::For what) {
  const Together together(s.channel());
  s.answer(status);
  if (!status) cursor.write_columns(s, what);
}

// Columns, statement, and what the client must know of them.
int32_t prepare_update(Session& s, Cursor& cursor, const StreamTable& table,
                       const std::vector<std::u16string>& names, const std::string& where,
                       bool with_id = false) {
  std::vector<std::string> columns = columns_sql(s, table, names);
  cursor.mean_table(s, table.name());
  if (int32_t status = with_id ? check_ids_of(s, table.name()) : GXE_SUCCESS) return status;
  if (int32_t status = cursor.look_at_state(s)) return status;
  if (int32_t status = cursor.describe_target(s, columns, quoted_table(table.name()),
                                              with_id ? row_id_of(s, table.name()) : ""))
    return status;
  if (int32_t status = table.check_update(columns)) return status;
  cursor.edits_branch = table.is_in_branch();
  std::vector<std::string> values;
  for (const std::string& column : columns)
    values.push_back(cursor.new_value(values.size(), column));
  std::ranges::move(cursor.columns_of_extras(), std::back_inserter(columns));
  values.resize(columns.size(), "?");
  return cursor.prepare(s, table.update(s, columns, values, where));
}

}  // namespace

// --- Streams ------------------------------------------------------------------------------------

void create_stream(Session& s) {
  const int32_t id = ++s.last_cursor;
  s.cursors[id] = std::make_shared<Cursor>(s.channel(), id);
  see_branch_of_session(s, &s.cursors[id]->seen);
  s.write(id);
  s.write(kBlockSize);
  s.write(kBlockSize);
  s.write(kBlockRows);
  s.write(kRasterBufferSize);
}

void close_stream(Session& s) {
  Cursor& cursor = cursor_of(s);
  const bool reset = s.read<int32_t>() != 0;
  const bool copied = cursor.copies;
  begin_anew(cursor);
  if (reset) {
    cursor.filters.forget();
    cursor.log = 0;
    cursor.buffered = false;
    cursor.seen = {};
    see_branch_of_session(s, &cursor.seen);
  }
  s.answer(copied ? end_copy(s) : GXE_SUCCESS);
}

void delete_stream(Session& s) {
  const auto found = s.cursors.find(s.read<int32_t>());
  const bool copied = found != s.cursors.end() && found->second->copies;
  if (found != s.cursors.end()) s.cursors.erase(found);
  s.answer(copied ? end_copy(s) : GXE_SUCCESS);
}

// The sizes are not the client's to choose here; they are kept for him.
void get_stream_spec(Session& s) {
  for (const int32_t value : s.stream_spec) s.write(value);
}
void set_stream_spec(Session& s) {
  for (int32_t& value : s.stream_spec) value = s.read<int32_t>();
  s.answer(GXE_SUCCESS);
}

// --- Results ------------------------------------------------------------------------------------

void prepare_sql(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  cursor.is_own_sql = true;
  const std::string sql = to_utf8(s.read_dynamic_text());
  int32_t status = read_parameters(s, cursor);
  if (!status) status = cursor.prepare(s, sql);
  if (!status) status = check_only_statement(s, sql, cursor.statement);
  if (!status) status = check_markers(s, cursor.statement, cursor.row.num_parameters);
  if (!status) status = cursor.describe_result(s);
  answer_definition(s, cursor, status, Cursor::For::kStatement);
}

namespace {

void define_query(Session& s, Cursor& cursor, const std::u16string& log) {
  begin_anew(cursor);
  const OneLook look(s.database);
  OwnQuery query;
  s.pass(CH_read_query_info, &query);
  int32_t status = take_query(s, query, cursor);
  if (!status && !log.empty()) status = limit_to_log(s, log, cursor);
  const int32_t taken =
      take_parameters(cursor, query.num_markers, std::exchange(query.markers, nullptr));
  if (!status) status = taken;
  if (!status) status = cursor.prepare_query(s);
  if (!status)
    status = check_markers(s, cursor.statement,
                           cursor.row.num_parameters + cursor.filters.num_markers());
  if (!status) status = cursor.describe_result(s);
  answer_definition(s, cursor, status, log.empty() ? Cursor::For::kQuery : Cursor::For::kRowsById);
}

}  // namespace

void query_with_info(Session& s) {
  define_query(s, cursor_of(s), u"");
}
void query_log(Session& s) {
  Cursor& cursor = cursor_of(s);
  define_query(s, cursor, s.read_dynamic_text());
}

void set_spatial_constraints(Session& s) {
  Cursor& cursor = cursor_of(s);
  s.read<int16_t>();  // the index always comes first
  const bool wants_masks = s.read<int32_t>() != 0;
  GivenFilters filters(s);
  const OneLook look(s.database);
  const int32_t status = cursor.filters.set(s, cursor, std::move(filters));
  if (status) cursor.filters.forget();  // the client takes it that there are none
  cursor.filters.wants_masks = wants_masks && !status;
  s.answer(status);
}

namespace {

int32_t run_statement(Session& s, Cursor& cursor) {
  const auto run = [&] { return cursor.run(s); };
  const char* sql = cursor.statement.sql();
  if (sql && changes_schema(sql)) return change_schema(s, run);
  if (!cursor.statement.ok()) return run();
  const Prepared& statement = cursor.statement.prepared();
  if (statement.undoes()) {
    const int32_t status = undo(s, run);
    if (!status) end_rollback(s, true);
    return status;
  }
  if (statement.is_commit) return commit(s, run);
  // The end of a savepoint may commit, and a return to it forgets what is gathered. So rows whose
  // index or history could not be written are not left behind one.
  const int32_t status = statement.is_transaction ? s.heed(end_bulk(s)) : GXE_SUCCESS;
  return status ? status : run();
}

}  // namespace

void run_query(Session& s) {
  Cursor& cursor = cursor_of(s);
  int32_t status = read_values(s, cursor);
  if (!status && cursor.log) status = log_result(s, cursor);
  if (!status && cursor.log && cursor.only_logs) return s.answer(GXE_SUCCESS);
  const char* sql = cursor.statement.sql();
  const InsertedRow inserted(s, cursor.statement);
  if (!status) status = run_statement(s, cursor);
  if (!status) inserted.keep();
  if (!status) tidy_after(s, sql);
  s.answer(status);
  if (!status) cursor.read_ahead(s);
}

void next_block(Session& s) {
  cursor_of(s).send_block(s);
}

void send_object(Session& s) {
  Cursor& cursor = cursor_of(s);
  cursor.send_object(s, s.read<int16_t>());
}

void get_column_coordref(Session& s) {
  const Cursor& cursor = cursor_of(s);
  const GX_COORDREF* coordref = cursor.coordref_of(s.read<int16_t>());
  s.answer(coordref ? GXE_SUCCESS : GXE_INVALID_PARAMETER);
  if (coordref) s.pass(CH_write_coordref, coordref);
}

void get_last_generated_id(Session& s) {
  cursor_of(s);
  const std::u16string table = read_table(s), column = read_column(s, table);
  if (!gives_ids(s, table, column)) return s.answer(GXE_COLUMN_NOT_FOUND);
  s.answer(GXE_SUCCESS, last_given_id(s, table, column));
}

namespace {

// The row that is fetched by its id goes into the log of the stream, too.
int32_t log_row(Session& s, Cursor& cursor, std::u16string_view name, int64_t id) {
  LogFile log;
  std::string key, column;
  int32_t status = open_log_of(s, cursor.log, name, &log);
  if (!status) status = find_row_key(s, name, &key);
  if (!status) status = find_listed_column(s, log, name, &column);
  if (!status) status = cursor.look_at_state(s);
  if (status) return status;
  const StreamTable table(s, cursor, name);
  return log_each(s, log, table.selection(s, column + " AS kob_logged", " WHERE " + key + " = ?1"),
                  {id});
}

}  // namespace

void fetch_row(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const std::u16string table = read_table(s);
  const int64_t id = s.read<int64_t>();
  const std::vector<std::u16string> names = read_names(s);
  int32_t status = cursor.log ? log_row(s, cursor, table, id) : GXE_SUCCESS;
  const OneLook look(s.database);
  std::string columns, key;
  for (const std::u16string& name : names)
    add_to(columns, column_to_read(s, {{table, quoted_table(table), {}}}, name));
  if (!status) status = find_row_key(s, table, &key);
  if (!status) status = cursor.look_at_state(s);
  const auto find = [&] {
    const int32_t prepared = cursor.prepare(
        s, StreamTable(s, cursor, table).selection(s, columns, " WHERE " + key + " = ?1"));
    if (prepared) return prepared;
    cursor.statement.bind(1, id);  // a computed column is described by its value
    const int32_t described = cursor.describe_result(s);
    return described ? described : cursor.run(s);
  };
  if (!status) status = find();
  // Others have changed the table since the statement was prepared, and now one knows.
  if (status && s.has_failed && s.error_number == kSchemaChanged) {
    s.has_failed = false;
    status = find();
  }
  if (!status) status = cursor.is_at_row() ? cursor.take_row(s) : GXE_ROW_NOT_FOUND;
  s.answer(status);
  if (status) return;
  cursor.write_columns(s, Cursor::For::kRowsById);
  if (cursor.log && cursor.only_logs) return cursor.end_result();
  const int32_t sent = GXS_write_out_of_band_row(s.channel(), &cursor.row, 0);
  // Only large objects are still to come. Without them nothing holds the file until the stream is
  // closed.
  if (sent == SB_OBJECTS_FOLLOW) return;
  s.check(sent);
  cursor.end_result();
}

// --- Rows that are written ----------------------------------------------------------------------

void insert_table(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const StreamTable table(s, cursor, read_table(s));
  std::vector<std::u16string> names = read_names(s);
  const OneLook look(s.database);
  // An id that the caller does not give is taken from those that are reserved for his client.
  const RowIdColumn id = row_id_column(s, table.name());
  for (std::u16string& name : names) {
    const bool is_id = id.type != GX_ROWID_NONE && is_same_word(name, kNameOfRowIds);
    name = is_id ? id.name : column_to_write(s, table, name);  // it has that name in every table
  }
  const bool gives_id = std::ranges::any_of(names, [&](const auto& n) { return id.is(n); });
  if (id.is_maintained() && !gives_id) {
    cursor.reserved_ids = static_cast<int16_t>(names.size());
    names.push_back(id.name);
  }
  std::vector<std::string> columns;
  for (const std::u16string& name : names) columns.push_back(quoted(name));
  cursor.mean_table(s, table.name());
  int32_t status = table.check_change();
  if (!status) status = cursor.look_at_state(s);
  if (!status) status = cursor.describe_target(s, columns, quoted_table(table.name()));
  std::ranges::move(cursor.columns_of_extras(), std::back_inserter(columns));
  if (!status) status = cursor.prepare(s, table.insertion(columns, gives_id));
  cursor.target = table.name();
  cursor.edits_branch = table.is_in_branch();
  cursor.inserts_at_state = table.is_at_state();
  cursor.has_callers_id = table.is_at_state() && gives_id;
  s.answer(status, id.registration_id);
  if (!status) cursor.write_columns(s, Cursor::For::kWriting);
}

namespace {

// Of a branch one can change the rows that are in the log file, or all others.
enum class Updated { kAll, kLogged, kOfBranch };

void define_update(Session& s, Cursor& cursor, Updated rows = Updated::kAll) {
  const int32_t handle = rows == Updated::kAll ? 0 : s.read<int32_t>();
  begin_anew(cursor);
  const StreamTable table(s, cursor, read_table(s));
  const std::vector<std::u16string> names = read_names(s);
  Condition condition(s.read_dynamic_text());
  bool are_others = false;
  if (rows == Updated::kOfBranch) {
    const Argument<GivenMoment> seen_until(s);  // what is there now is changed
    are_others = s.read<int32_t>() != 0;
  }
  const bool has_log = rows == Updated::kLogged || (rows == Updated::kOfBranch && handle);
  const LogFile log = has_log ? open_log(s, handle) : LogFile();
  int32_t status = has_log && !log.id ? why_not_found(s, GXE_LOGFILE_NOT_OPEN) : GXE_SUCCESS;
  if (has_log && !status) {
    ListedRows listed;
    status = make_condition(s, log, table.name(), table.sql(), &listed);
    condition.also(are_others ? "NOT (" + listed.sql + ")" : listed.sql);
  }
  if (!status)
    status = prepare_update(s, cursor, table, names, condition.where() + condition.tail());
  cursor.parameter_offset = static_cast<int32_t>(names.size()) + cursor.num_extras();
  answer_definition(s, cursor, status, Cursor::For::kWriting);
}

}  // namespace

void update_table(Session& s) {
  define_update(s, cursor_of(s));
}
void update_log_rows(Session& s) {
  define_update(s, cursor_of(s), Updated::kLogged);
}
void update_branch_rows(Session& s) {
  define_update(s, cursor_of(s), Updated::kOfBranch);
}

namespace {

// The id of the row is the last value.
void prepare_update_by_id(Session& s, Cursor& cursor, const StreamTable& table) {
  const std::vector<std::u16string> names = read_names(s);
  const OneLook look(s.database);
  const int32_t status = prepare_update(s, cursor, table, names,
                                        " WHERE " + row_id_of(s, table.name()) + " = ?", true);
  answer_definition(s, cursor, status, Cursor::For::kWriting);
}

}  // namespace

void update_row(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  prepare_update_by_id(s, cursor, StreamTable(s, cursor, read_table(s)));
}

// The rows come in the order of the list; SQLite finds them in any.
void update_ordered(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const StreamTable table(s, cursor, read_table(s));
  read_ids(s);
  prepare_update_by_id(s, cursor, table);
}

void set_row(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const StreamTable table(s, cursor, read_table(s));
  const int64_t id = s.read<int64_t>();
  const std::vector<std::u16string> names = read_names(s);
  const OneLook look(s.database);
  cursor.when_none = GXE_ROW_NOT_FOUND;
  // The id is bound once and stays, so that the text, and with it the statement, is the one before.
  int32_t status = check_ids_of(s, table.name());
  if (!status)
    status =
        prepare_update(s, cursor, table, names, " WHERE " + row_id_of(s, table.name()) + " = ?");
  cursor.parameter_offset = static_cast<int32_t>(names.size()) + cursor.num_extras() + 1;
  if (!status) cursor.statement.bind(cursor.parameter_offset, id);
  answer_definition(s, cursor, status, Cursor::For::kWriting);
}

namespace {

// Rows that a stream writes go into the log file that it was given. At a state they are written
// into the table of the changes, which has the same columns.
template <class Write>
int32_t write_and_log(Session& s, const Cursor& cursor, Write&& write) {
  if (!cursor.log) return write();
  const LogFile log = open_log(s, cursor.log);
  const VersionedPtr versions = other_rows(s, cursor.seen, log.table).versions;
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

std::u16string text_of(const LostRows& lost) {
  std::string rows = "rows " + std::to_string(lost.first) + " to " + std::to_string(lost.last) +
                     " were not stored";
  if (lost.row) rows += "; row " + std::to_string(lost.row);
  return from_utf8(rows) + (lost.reason.empty() ? u"" : u": ") + lost.reason;
}

// What the stream has written in a transaction that is gone, and has not told as lost yet.
std::vector<LostRows> take_unsettled(const Session& s, Cursor& cursor) {
  const int64_t first = std::exchange(cursor.rows_settled, cursor.rows_written) + 1;
  if (first > cursor.rows_written) return {};
  return {{first, cursor.rows_written, 0, s.has_failed ? s.error_message : u""}};
}

// Before rows come: those that are there already are settled, but for those of an open transaction.
// At an interval this may have begun with the last command.
void settle_rows(const Session& s, Cursor& cursor) {
  const bool has_just_begun = s.autocommit > 0 && !s.changed_rows && !cursor.copies;
  if (!s.database.in_transaction() || has_just_begun) cursor.rows_settled = cursor.rows_written;
}

}  // namespace

void end_load_of_others(Session& s) {
  const bool is_of_streams = s.copies;
  s.copy_failure = end_copy(s);
  for (const auto& [id, cursor] : s.cursors) {
    if (!is_of_streams || !s.copy_failure || !cursor->copies || cursor->refused.status) continue;
    for (const LostRows& lost : take_unsettled(s, *cursor))
      cursor->refused = {s.copy_failure, s.error_number, text_of(lost)};
  }
  s.has_failed = false;
  s.database.forget_failure();
}

void end_rollback(Session& s, bool has_undone) {
  s.has_undone = has_undone;
  if (!has_undone) return;
  s.copy_failure = GXE_SUCCESS;
  for (const auto& [id, cursor] : s.cursors) {
    cursor->refused = {};
    cursor->lost_rows.clear();
  }
}

namespace {

// A block that is refused takes good rows along. The text of the failure tells which rows are
// missing, and for the sake of which one.
int32_t write_block(Session& s, Cursor& cursor, bool is_last) {
  const int64_t before = cursor.rows_written;
  cursor.lost_rows.clear();
  s.has_failed = false;
  int32_t status = write_and_log(s, cursor, [&] { return cursor.write_block(s, is_last); });
  // No row is to blame, and what went well before is gone, too.
  const bool is_lost = s.database.has_lost_transaction() || status == GXE_DBMS_UNREACHABLE;
  if (status && is_lost) cursor.lost_rows = take_unsettled(s, cursor);
  cursor.rows_written += std::exchange(cursor.rows_refused, 0);
  if (!status) keep_last_id(s, cursor);
  if (!status || cursor.lost_rows.empty()) return status;
  std::u16string text;
  for (const LostRows& lost : cursor.lost_rows) {
    text += (text.empty() ? u"" : u"; ") + text_of(lost);
    if (lost.first <= before) status = of_lost_rows(status);
  }
  return s.error(status, s.has_failed ? s.error_number : 0, text);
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
  if (cursor.copies) {
    begin_copy(s);
  } else if (s.copies) {
    // What is told of these rows must hold, and not only when the load of another stream has ended.
    end_load_of_others(s);
  }
  if (!cursor.buffered) {
    const int32_t read = cursor.read_row(s);
    write_one(s, cursor, read, when_none);
    return;
  }
  const int32_t refused = tell(s, std::exchange(cursor.refused, {}));
  s.answer(refused);
  if (refused) {
    ++cursor.rows_refused;
    return;
  }
  cursor.refused = refusal(s, write_block(s, cursor, false));
  cursor.refused.status = of_lost_rows(cursor.refused.status);
  // The failure is the stream's now. But one that has ended the transaction is told by its commit.
  if (cursor.refused.status && !s.database.has_lost_transaction()) s.forget_error();
}

}  // namespace

void insert_row(Session& s) {
  take_rows(s, 0);
}
void update_row_by_id(Session& s) {
  take_rows(s, GXE_NO_ROWS_UPDATED);
}

int32_t read_searched(Session& s, Cursor& cursor) {
  // Values of an unknown type have an unknown length: nothing behind them can be read.
  if (!cursor.knows_parameters) s.check(read_parameters(s, cursor));
  const int32_t status = read_values(s, cursor);
  return status ? status
                : check_markers(s, cursor.statement,
                                cursor.parameter_offset + cursor.row.num_parameters);
}

void update_rows(Session& s) {
  Cursor& cursor = cursor_of(s);
  int32_t status = read_searched(s, cursor);
  const int32_t read = cursor.read_row(s);
  status = write_one(s, cursor, status ? status : read, cursor.when_none);
  cursor.knows_parameters = status == GXE_SUCCESS || status == GXE_NO_ROWS_UPDATED;
}

void set_write_mode(Session& s) {
  Cursor& cursor = cursor_of(s);
  const auto mode = s.read<int32_t>();
  if (mode < kRowByRow) {
    if (s.has_undone) cursor.rows_written += rows_behind_rollback(mode);
    // No failure that somebody wants to have explained.
    return s.write(s.has_undone ? int32_t{GXE_SUCCESS} : int32_t{GXE_NEEDS_TRANSACTION});
  }
  cursor.buffered = mode != kRowByRow;
  cursor.keeps_ids = mode == kBlocksWithToldIds;
  s.answer(cursor.keeps_ids && cursor.has_changed_id ? GXE_OUT_OF_SEQUENCE : GXE_SUCCESS);
}

void set_copy_mode(Session& s) {
  Cursor& cursor = cursor_of(s);
  cursor.copies = s.read<int32_t>() != 0;
  s.answer(GXE_SUCCESS);
}

void flush_rows(Session& s) {
  Cursor& cursor = cursor_of(s);
  // The rows stay with the client, who can send them again. But what was refused before is told
  // now.
  if (!cursor.refused.status && others_write(s)) {
    s.answer(GXE_LOCK_CONFLICT);
    return s.answer(GXE_LOCK_CONFLICT);
  }
  Refusal refused = std::exchange(cursor.refused, {});
  settle_rows(s, cursor);
  s.answer(GXE_SUCCESS);  // the last rows come whatever became of those before
  if (cursor.copies) begin_copy(s);
  const int64_t written = cursor.rows_written, never_sent = cursor.rows_refused;
  int32_t status = write_block(s, cursor, true);
  if (status == GXE_LOCK_CONFLICT && !refused.status) {
    // The client has kept the rows, and sends them again with the next flush.
    cursor.rows_written = written;
    cursor.rows_refused = never_sent;
    cursor.rows_settled = std::min(cursor.rows_settled, written);
    return s.answer(status);
  }
  if (refused.status) {
    if (status) refused.message += u"; " + s.error_message;
    status = tell(s, refused);
  }
  // Where that fails, too, the rows are what is told.
  const Refusal first = refusal(s, status);
  int32_t ended = cursor.copies ? end_copy(s) : GXE_SUCCESS;
  if (status) {
    tell(s, first);
  } else if (ended) {
    ended = of_lost_rows(ended);
    for (const LostRows& lost : take_unsettled(s, cursor))
      s.error(ended, s.has_failed ? s.error_number : 0, text_of(lost));
  }
  s.answer(status ? status : ended);
}

void delete_row(Session& s) {
  Cursor& cursor = cursor_of(s);
  const StreamTable table(s, cursor, read_table(s));
  const int64_t id = s.read<int64_t>();
  s.answer(change_rows(s, cursor, table, [&] {
    if (int32_t status = check_ids_of(s, table.name())) return status;
    Statement statement =
        s.database.prepare(table.deletion(s, " WHERE " + row_id_of(s, table.name()) + " = ?"));
    if (!statement.ok() || !statement.bind(1, id).run()) return s.dbms_error();
    return s.database.num_changed() ? GXE_SUCCESS : GXE_ROW_NOT_FOUND;
  }));
}

const Commands kCommands = {
    {Command::CreateStream, served<create_stream>},
    {Command::CloseStream, served<close_stream>},
    {Command::DeleteStream, served<delete_stream>},
    {Command::GetStreamSpec, served<get_stream_spec>},
    {Command::SetStreamSpec, served<set_stream_spec>},
    {Command::PrepareSql, served<prepare_sql>},
    {Command::QueryLayer, served<query_with_info>},
    {Command::QueryWithInfo, served<query_with_info>},
    {Command::ExecuteSql, served<run_query>},  // a statement or a query
    {Command::ExecuteSpatialQuery, served<run_query>},
    {Command::QueryLogfile, served<query_log>},  // of the rows that a log file lists
    {Command::SetSpatialConstraints, served<set_spatial_constraints>},
    {Command::NextBuffer, served<next_block>},
    {Command::SendBlob, served<send_object>},
    {Command::FetchRow, served<fetch_row>},
    {Command::InsertTable, served<insert_table>},
    {Command::UpdateTable, served<update_table>},
    {Command::UpdateRow, served<update_row>},
    {Command::SetRow, served<set_row>},
    {Command::DeleteRow, served<delete_row>},
    {Command::ExecuteInsertTable, served<insert_row>},  // one, or a block of them
    {Command::ExecuteUpdateRow, served<update_row_by_id>},
    {Command::ExecuteUpdateTable, served<update_rows>},  // those that a where clause finds
    {Command::SetWriteMode, served<set_write_mode>},
    {Command::FlushBufferedWrites, served<flush_rows>},
    {Command::SetBulkCopyMode, served<set_copy_mode>},
    {Command::StreamGetCoordref, served<get_column_coordref>},
    {Command::UpdateOrdered, served<update_ordered>},
    {Command::StreamUpdateTableByLogfile, served<update_log_rows>},  // those that a log file lists
    {Command::StreamUpdateBranchByLogfile, served<update_branch_rows>},
    {Command::GetLastAincrId, served<get_last_generated_id>},
};

}  // namespace kob::store
