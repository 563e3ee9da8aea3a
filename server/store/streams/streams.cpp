#include "server/store/streams/streams.h"

#include <algorithm>
#include <cstdlib>
#include <optional>
#include <utility>

#include "base/protocol/coordref_record.h"
#include "base/protocol/query_record.h"
#include "base/protocol/release_query.h"
#include "base/protocol/row_transfer.h"
#include "base/protocol/table_record.h"
#include "own/layers/layer_index.h"
#include "own/streams/client_statements.h"
#include "own/tables/row_id_column.h"
#include "own/tables/row_key.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/session/transactions.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/query_sql.h"
#include "server/store/streams/stream_table.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/schema_changes.h"
#include "server/store/versions/branches.h"

namespace kob::store {

// --- What commands take and make ---

// A stream that is not there can only be the mistake of a client.
Cursor& resting_cursor_of(Session& s) {
  const int32_t id = s.read<int32_t>();
  const auto found = s.cursors.find(id);
  if (found != s.cursors.end()) return *found->second;
  s.check(GXE_STREAM_NOT_FOUND);  // and the last command
  return *(s.cursors[id] = std::make_shared<Cursor>(s.channel()));
}
Cursor& cursor_of(Session& s) {
  Cursor& cursor = resting_cursor_of(s);
  if (cursor.is_resting()) cursor.close();
  return cursor;
}

int32_t check_ids_of(Session& s, std::u16string_view table) {
  std::string key;
  return has_row_ids(s, table) ? check_given_ids(s, table) : find_row_key(s, table, &key);
}
int32_t check_ids_to_read(Session& s, std::u16string_view table) {
  const int32_t status = check_given_ids(s, table);
  const bool are_others = status == GXE_INVALID_ROW_ID_COLUMN;
  if (!are_others || row_id_column(s, table).type == GX_ROWID_NONE) return status;
  s.forget_refusal();
  return GXE_SUCCESS;
}

namespace {

// GXE_INVALID_COLUMN_TYPE for a type that can't travel.
int32_t take_parameters(Cursor& cursor, int16_t count, GX_INPUT_DESC* descriptions) {
  GXS_free_parameter_pointers(&cursor.row);
  std::free(cursor.row.parameter_descs);
  cursor.row.parameter_descs = descriptions;
  cursor.row.num_parameters = count;
  return GXS_allocate_parameter_pointers(&cursor.row) ? GXE_INVALID_COLUMN_TYPE : GXE_SUCCESS;
}

}  // namespace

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

bool may_try_again(Session& s, const std::function<bool()>& finds_reason) {
  const bool is_wrong = s.error_number == kWrongSql || s.error_number == kNoSuchColumn;
  if (!s.has_failed || !is_wrong || s.database.has_lost_transaction()) return false;
  const Refusal failure = refusal(s, s.error_status);
  s.has_failed = false;
  look_anew(s);
  const bool may = finds_reason() && !s.has_failed && !s.database.has_failure();
  if (!may) tell(s, failure);
  return may;
}

int32_t check_markers(Session& s, const Statement& statement, int32_t known) {
  const int32_t count = statement.num_markers();
  if (count <= known) return GXE_SUCCESS;
  const std::string text = std::to_string(count) + (count == 1 ? " marker, " : " markers, ") +
                           (known ? std::to_string(known) : "none") +
                           " bound; bind before the query is defined";
  return s.error(GXE_COLUMN_NOT_BOUND, kNotBound, from_utf8(text));
}

void read_question(Session& s, Cursor& cursor, GX_QUERYINFO* given) {
  s.pass(CH_read_query_info, given);
  cursor.close();
  if (given->num_markers < 1 || !(given->markers[0].flags & kValueFollows)) return;
  // Values of an unknown type have an unknown length: nothing behind them can be read.
  s.check(take_parameters(cursor, given->num_markers, std::exchange(given->markers, nullptr)));
  s.check(read_values(s, cursor));
}

int32_t prepare_question(Session& s, Cursor& cursor, Query query, const LayerPtr& layer) {
  int32_t status = cursor.prepare_query(s, std::move(query), ReadBy::kServer);
  if (!status) status = cursor.check_filters(s);
  if (!status && layer && layer_of_result(s, cursor.statement, 0, layer) != layer)
    status = refuse_other_reference(s);
  if (!status) status = check_markers(s, cursor.statement, cursor.row.num_parameters);
  return status ? status : cursor.bind_parameters(s, cursor.statement);
}

int32_t end_question(Session& s, Cursor& cursor, int32_t status) {
  // A list of values that was cut off is an answer, too.
  const bool has_answer = !status || status == GXE_STATISTICS_TRUNCATED;
  const int32_t refused = has_answer ? cursor.check_filters(s) : GXE_SUCCESS;
  cursor.close();
  return refused ? refused : status;
}

MarkerTypes marker_types(const Cursor& cursor) {
  const GX_STREAM_ROW& row = cursor.row;
  if (!row.num_parameters) return {};
  MarkerTypes types(static_cast<size_t>(cursor.markers.offset + row.num_parameters));
  for (int16_t i = 0; i < row.num_parameters; ++i)
    types[static_cast<size_t>(cursor.markers.offset + i)] = row.parameter_descs[i].kob_type;
  return types;
}

void answer_definition(Session& s, const Cursor& cursor, int32_t status, Cursor::For what) {
  const Together together(s.channel());
  s.answer(status);
  if (!status) cursor.write_columns(s, what);
}

// --- Streams ------------------------------------------------------------------------------------

// SQL has the id in it, and PostgreSQL keeps settings for each (show_lines): so statements that are
// prepared serve again, and no connection gathers more of them than it has had streams at once.
int32_t take_free_id(Session& s) {
  if (s.free_cursors.empty()) return ++s.last_cursor;
  const int32_t id = s.free_cursors.back();
  s.free_cursors.pop_back();
  return id;
}

void create_stream(Session& s) {
  const int32_t id = take_free_id(s);
  s.cursors[id] = std::make_shared<Cursor>(s.channel(), id);
  see_branch_of_session(s, &s.cursors[id]->settings.sight.seen);
  s.write(id);
  s.write(kBlockSize);
  s.write(kBlockSize);
  s.write(kBlockRows);
  s.write(kRasterBufferSize);
}

void close_stream(Session& s) {
  Cursor& cursor = cursor_of(s);
  const bool reset = s.read<int32_t>() != 0;
  const bool copied = cursor.writing.copies;
  const std::u16string filled = filled_with_ids(cursor);
  cursor.rest();
  if (reset) cursor.settings.reset(s);
  const int32_t status = copied ? end_copy(s) : GXE_SUCCESS;
  count_on(s, filled);
  s.answer(status);
}

void delete_stream(Session& s) {
  const auto id = s.read<int32_t>();
  const auto found = s.cursors.find(id);
  const bool is_there = found != s.cursors.end(),
             copied = is_there && found->second->writing.copies;
  const std::u16string filled = is_there ? filled_with_ids(*found->second) : u"";
  s.forget_stream(id);
  if (is_there) s.free_cursors.push_back(id);
  const int32_t status = copied ? end_copy(s) : GXE_SUCCESS;
  count_on(s, filled);
  s.answer(status);
}

// The sizes are not the client's to choose here; they are kept for him.
void get_stream_spec(Session& s) {
  for (const int32_t value : s.settings.stream_spec) s.write(value);
}
void set_stream_spec(Session& s) {
  for (int32_t& value : s.settings.stream_spec) value = s.read<int32_t>();
  s.answer(GXE_SUCCESS);
}

// --- Results ------------------------------------------------------------------------------------

void prepare_sql(Session& s) {
  Cursor& cursor = cursor_of(s);
  cursor.close();
  const std::string given = to_utf8(s.read_dynamic_text());
  int32_t status = read_parameters(s, cursor);
  const std::string sql = declare_types(s, given);
  if (!status) status = cursor.prepare_own_sql(s, sql);
  if (!status) status = check_only_statement(s, cursor.statement);
  if (!status) status = check_markers(s, cursor.statement, cursor.row.num_parameters);
  if (!status) status = cursor.describe_result(s);
  answer_definition(s, cursor, status, Cursor::For::kStatement);
}

namespace {

// Only a table that is there tells which names are columns, to be quoted if they need that. Without
// one a DBMS may stumble over them before it looks for the table.
int32_t tell_missing_table(Session& s, const std::vector<Source>& sources, int32_t status) {
  if (status != GXE_DBMS_ERROR) return status;
  for (const Source& source : sources)
    if (!exists(s, source.table)) return refuse_missing(s, source.table);
  return status;
}

int32_t define(Session& s, const GX_QUERYINFO& given, const std::u16string& log, Cursor& cursor) {
  Query query;
  if (int32_t status = take_query(s, given, cursor.settings.sight.seen, &query)) return status;
  if (int32_t status = log.empty() ? GXE_SUCCESS : limit_to_log(s, log, &query)) return status;
  const int32_t status = cursor.prepare_query(s, std::move(query));
  // In front may stand tables of the statement's own: "WITH ...".
  return view(given.prefixclause).empty() ? tell_missing_table(s, cursor.plan.query.sources, status)
                                          : status;
}

// While another program renames a table it may have seemed to have no versions. Where a statement
// doesn't fail by itself for it (VersionedTable::has_its_name), also those of another one.
bool may_lack_edits(Session& s, const Cursor& cursor) {
  const auto has_others = [](const Source& source) { return bool{source.others}; };
  return !cursor.settings.sight.seen.is_file() &&
         (kMomentsTellOfTables || !std::ranges::all_of(cursor.plan.query.sources, has_others)) &&
         have_tables_changed(s) && !do_names_fit(s);
}

int32_t define_whole(Session& s, const GX_QUERYINFO& given, const std::u16string& log,
                     Cursor& cursor) {
  // Within one look all stays as it is, and only another one helps (Session::despite_changes).
  constexpr int kMostTurns = kMomentsTellOfTables ? 0 : 5;
  const OneLook look(s.database);
  int32_t status = GXE_SUCCESS;
  for (int turn = 0; !status; ++turn) {
    status = define(s, given, log, cursor);
    if (status || !may_lack_edits(s, cursor)) break;
    if (turn == kMostTurns)
      status = s.error(GXE_SCHEMA_CHANGED, kSchemaChanged, u"other programs change the tables");
  }
  if (!status)
    status = check_markers(s, cursor.statement,
                           cursor.row.num_parameters + cursor.plan.test.num_markers());
  return status ? status : cursor.describe_result(s);
}

void take_definition(Session& s, Cursor& cursor, const std::u16string& log) {
  cursor.close();
  OwnQuery given;
  s.pass(CH_read_query_info, &given);
  int32_t status =
      take_parameters(cursor, given.num_markers, std::exchange(given.markers, nullptr));
  if (!status) status = s.despite_changes([&] { return define_whole(s, given, log, cursor); });
  answer_definition(s, cursor, status, log.empty() ? Cursor::For::kQuery : Cursor::For::kRowsById);
}

}  // namespace

void define_query(Session& s) {
  take_definition(s, cursor_of(s), u"");
}
void define_log_query(Session& s) {
  Cursor& cursor = cursor_of(s);
  take_definition(s, cursor, s.read_dynamic_text());
}

void set_spatial_constraints(Session& s) {
  Cursor& cursor = cursor_of(s);
  s.read<int16_t>();  // the index always comes first
  const bool wants_masks = s.read<int32_t>() != 0;
  GivenFilters filters(s);
  const OneLook look(s.database);
  StreamSettings& settings = cursor.settings;
  s.answer(
      settings.filters.set(s, settings.sight, cursor.plan.query, std::move(filters), wants_masks));
}

namespace {

int32_t run_statement(Session& s, Cursor& cursor) {
  const auto run = [&] { return cursor.run(s); };
  const char* sql = cursor.statement.sql();
  if (sql && changes_schema(sql)) return change_schema(s, run, sql);
  if (sql && makes_index(sql)) return run_create_index(s, sql, run);
  if (!cursor.statement.ok()) return run();
  if (const std::optional<int32_t> made = make_table_as(s, cursor)) return *made;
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
  if (!status && cursor.settings.log) status = log_result(s, cursor);
  if (!status && cursor.settings.log && cursor.settings.only_logs) return s.answer(GXE_SUCCESS);
  const InsertedRow inserted(s, cursor.statement);
  const char* sql = cursor.statement.sql();
  if (!status) status = run_soundly(s, sql, [&] { return run_statement(s, cursor); });
  if (!status) inserted.keep();
  if (!status) tidy_after(s, cursor.statement.sql());  // it may have been prepared anew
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
  int32_t status = open_log_of(s, cursor.settings.log, name, &log);
  if (!status) status = find_row_key(s, name, &key);
  if (!status) status = find_listed_column(s, log, name, &column);
  if (!status) status = cursor.settings.sight.look(s);
  if (status) return status;
  const StreamTable table(s, cursor.settings.sight, name);
  return log_each(s, log, table.selection(s, column + " AS kob_logged", " WHERE " + key + " = ?1"),
                  {id});
}

int32_t find_row(Session& s, Cursor& cursor, int64_t id) {
  cursor.close();
  const std::u16string table = table_name(cursor.fetched.table);
  std::string columns, key;
  for (const std::u16string& name : cursor.fetched.columns)
    add_to(columns, column_to_read(s, {{table, quoted_table(table), {}}}, name));
  int32_t status = find_row_key(s, table, &key);
  if (!status) status = check_ids_to_read(s, table);
  if (!status) status = cursor.settings.sight.look(s);
  const auto find = [&] {
    const int32_t prepared =
        cursor.prepare(s, StreamTable(s, cursor.settings.sight, table)
                              .selection(s, columns, " WHERE " + key + " = ?1"));
    if (prepared) return prepared;
    cursor.statement.bind(1, id);
    const int32_t described = cursor.describe_result(s);
    return described ? described : cursor.run(s);
  };
  if (!status) status = find();
  // Others have changed the table since the statement was prepared, and now one knows.
  if (status && s.has_failed && s.error_number == kSchemaChanged) {
    s.has_failed = false;
    status = find();
  }
  return status;
}

// The row of `cursor.fetched`, to be described to the client.
int32_t define_row(Session& s, Cursor& cursor, int64_t id) {
  cursor.close();
  const int32_t logged = cursor.settings.log
                             ? log_row(s, cursor, table_name(cursor.fetched.table), id)
                             : int32_t{GXE_SUCCESS};
  if (logged) return logged;
  return s.despite_changes([&]() -> int32_t {
    const OneLook look(s.database);
    const Moment now = s.database.moment_of_tables();
    if (int32_t status = s.on_trust([&] { return find_row(s, cursor, id); })) return status;
    const int32_t status = cursor.is_at_row() ? cursor.take_row(s) : GXE_ROW_NOT_FOUND;
    // The client can only use for the next row what he was told of this one.
    if (!status && now == s.database.moment_of_tables()) cursor.serve_since(now);
    return status;
  });
}

// Behind the status and what else is told of it.
void send_row(Session& s, Cursor& cursor) {
  cursor.write_columns(s, Cursor::For::kRowsById);
  if (cursor.settings.log && cursor.settings.only_logs) return cursor.end_result();
  const int32_t sent = GXS_write_out_of_band_row(s.channel(), &cursor.row, 0);
  // Only large objects are still to come. Without them nothing holds the file until the stream is
  // closed.
  if (sent == SB_OBJECTS_FOLLOW) return;
  s.check(sent);
  cursor.end_result();
}

}  // namespace

void fetch_row(Session& s) {
  Cursor& cursor = cursor_of(s);
  cursor.fetched.table = s.read_text();
  const int64_t id = s.read<int64_t>();
  cursor.fetched.columns = read_names(s);
  const int32_t status = define_row(s, cursor, id);
  s.answer(status);
  if (!status) send_row(s, cursor);
}

// Of the same table with the same columns as the one before. The client is told these again only
// when they may be others by now. If not, there is no more to ask of the row, and nobody needs to
// close the stream.
void fetch_next_row(Session& s) {
  constexpr int32_t kAsBefore = 0, kDescribed = 1;
  Cursor& cursor = resting_cursor_of(s);
  const int64_t id = s.read<int64_t>();
  if (cursor.fetch_next(s, id)) {
    if (!cursor.is_at_row()) return s.answer(GXE_ROW_NOT_FOUND);
    s.answer(GXE_SUCCESS, kAsBefore);
    cursor.send_block(s);
    return cursor.rest();
  }
  const int32_t status = define_row(s, cursor, id);
  s.answer(status, kDescribed);
  if (!status) send_row(s, cursor);
}

const Commands kCommands = {
    {Command::CreateStream, served<create_stream>},
    {Command::CloseStream, served<close_stream>},
    {Command::DeleteStream, served<delete_stream>},
    {Command::GetStreamSpec, served<get_stream_spec>},
    {Command::SetStreamSpec, served<set_stream_spec>},
    {Command::PrepareSql, served<prepare_sql>},
    {Command::QueryLayer, served<define_query>},
    {Command::QueryWithInfo, served<define_query>},
    {Command::ExecuteSql, served<run_query>},  // a statement or a query
    {Command::ExecuteSpatialQuery, served<run_query>},
    {Command::QueryLogfile, served<define_log_query>},  // of the rows that a log file lists
    {Command::SetSpatialConstraints, served<set_spatial_constraints>},
    {Command::NextBuffer, served<next_block>},
    {Command::SendBlob, served<send_object>},
    {Command::FetchRow, served<fetch_row>},
    {Command::FetchNextRow, served<fetch_next_row>},
    {Command::StreamGetCoordref, served<get_column_coordref>},
    {Command::GetLastAincrId, served<get_last_generated_id>},
};

}  // namespace kob::store
