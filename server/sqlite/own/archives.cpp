#include "own/archives.h"

#include <algorithm>
#include <cmath>
#include <ctime>

#include "client/base/system/date.h"
#include "client/base/system/record_tags.h"
#include "client/protocol/state_record.h"
#include "own/bulk_index.h"
#include "own/catalogue.h"
#include "own/row_id_column.h"
#include "own/sql_function.h"
#include "own/stored_sql.h"
#include "server/common/records.h"
#include "server/store/layers/layers.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

constexpr double kUnixToJulian = 2440587.5, kSecondsPerDay = 86400;

// --- The moment of a transaction ---

double now() {
  std::timespec time{};
  std::timespec_get(&time, TIME_UTC);
  return kUnixToJulian + (time.tv_sec + time.tv_nsec / 1e9) / kSecondsPerDay;
}

double last_moment(Session& s) {
  Statement row = ask_catalogue(s, "SELECT last FROM kob_clock");
  return row.ok() && row.step() ? row.real(0) : 0;
}

// Clocks go back. Two transactions of one moment could take each other's rows for their own, so the
// next one is at least the next number, 40 microseconds later: with longer steps many short
// transactions would run ahead of the clock, and a table as of now would lack their rows.
double next_moment(Session& s) {
  const double next = std::nextafter(last_moment(s), HUGE_VAL);
  return std::max(s.wanted_moment ? s.wanted_moment : now(), next);
}

// The moment of the open transaction. 0 when it can't be kept. Each command keeps it anew: what the
// one before has written may be undone, with a savepoint, while the transaction goes on.
double take_moment(Session& s) {
  if (s.moment && s.moment_kept == s.num_commands) return s.moment;
  const double moment = s.moment ? s.moment : next_moment(s);
  if (!s.database.prepare("UPDATE kob_clock SET last = ?").bind(1, moment).run()) return 0;
  s.wanted_moment = 0;
  s.moment_kept = s.num_commands;
  return s.moment = moment;
}

void moment(sqlite3_context* context, int, sqlite3_value**) {
  const double moment = take_moment(*static_cast<Session*>(sqlite3_user_data(context)));
  if (!moment) return sqlite3_result_error(context, "The moment can't be kept", -1);
  sqlite3_result_double(context, moment);
}

// kob_seen_moment(stream): the one at which the stream reads.
void seen_moment(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[0]));
  if (cursor != s.cursors.end()) sqlite3_result_double(context, cursor->second->seen.moment);
}

// kob_archived(registration, row): must the trigger write the history? Not while rows are gathered.
void archived(sqlite3_context* context, int, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto load = s.archive_loads.find(sqlite3_value_int(arguments[0]));
  sqlite3_result_int(context, load == s.archive_loads.end());
  if (load != s.archive_loads.end()) add_row(load->second, sqlite3_value_int64(arguments[1]));
}

// kob_gathered_row(ranges, place, end): the first row of a range, or the last one.
void gathered_row(sqlite3_context* context, int, sqlite3_value** arguments) {
  const auto* ranges =
      static_cast<const RowRanges*>(sqlite3_value_pointer(arguments[0], "kob::store::RowRanges"));
  const auto place = static_cast<size_t>(sqlite3_value_int64(arguments[1]));
  if (!ranges || place >= ranges->size()) return;
  const auto& [first, last] = (*ranges)[place];
  sqlite3_result_int64(context, sqlite3_value_int(arguments[2]) ? last : first);
}

// --- What there is ---

constexpr char kSelect[] =
    "SELECT a.reg_id, r.table_name, r.rowid_column, a.history_table, a.from_column, a.to_column, "
    "a.rowid_column, a.start_time, a.flags FROM kob_archives a JOIN kob_registry r USING (reg_id) "
    "WHERE ";

ArchivedPtr read_row(Session& s, const Statement& row) {
  auto table = std::make_shared<ArchivedTable>();
  table->registration = static_cast<int32_t>(row.number(0));
  table->name = row.text(1);
  table->row_id = row.text(2);
  table->history = row.text(3);
  table->from = row.text(4);
  table->to = row.text(5);
  table->history_id = row.text(6);
  table->start_time = row.number(7);
  table->flags = row.number(8);
  table->columns = columns_of(s, table->name);
  for (const LayerPtr& layer : layers_of(s, table->name))
    if (const LayerPtr old = find_layer(s, table->history, view(layer->info.spatial_column)))
      table->layers.push_back({layer->id(), old->id()});
  return table;
}

ArchivedPtr find(Session& s, const std::string& condition, std::u16string_view name) {
  Statement row = ask_catalogue(s, kSelect + condition);
  return row.ok() && row.bind(1, name).step() ? read_row(s, row) : nullptr;
}

// --- Triggers ---

std::string names(const ArchivedTable& table, const std::string& row = "") {
  std::string list;
  for (const ColumnOfTable& column : table.columns) add_to(list, row + quoted(column.name));
  return list;
}

// The entry of a row ends now. One that began at this moment was never seen by others.
std::vector<std::string> end_statements(const ArchivedTable& table, const std::string& ids) {
  const std::string open = " WHERE " + quoted(table.row_id) + " " + ids + " AND " +
                           quoted(table.to) + " = " + kOpenEnd,
                    history = quoted(table.history);
  return {"DELETE FROM " + history + open + " AND " + quoted(table.from) + " = kob_moment()",
          "UPDATE " + history + " SET " + quoted(table.to) + " = kob_moment()" + open};
}
std::string end_sql(const ArchivedTable& table, const std::string& ids) {
  std::string sql;
  for (const std::string& statement : end_statements(table, ids)) sql += statement + "; ";
  return sql;
}

std::string begin_sql(const ArchivedTable& table) {
  return "INSERT INTO " + quoted(table.history) + " (" + names(table) + ", " + quoted(table.from) +
         ", " + quoted(table.to) + ") ";
}

std::string triggers_sql(const ArchivedTable& table) {
  const std::string id = quoted(table.row_id), on = " ON " + quoted(table.name),
                    ends_old = end_sql(table, "= OLD." + id),
                    ends_new = end_sql(table, "= NEW." + id),
                    begins = begin_sql(table) + "VALUES (" + names(table, "NEW.") +
                             ", kob_moment(), " + kOpenEnd + "); ",
                    trigger = "CREATE TRIGGER kob_archive_";
  // REPLACE takes rows away of which no trigger hears, so a new row ends what was there, too.
  return trigger + "insert_" + table.id() + " AFTER INSERT" + on + " WHEN kob_archived(" +
         table.id() + ", NEW." + id + ") BEGIN " + ends_new + begins + "END;" + trigger +
         "update_" + table.id() + " AFTER UPDATE" + on + " BEGIN " + ends_old + ends_new + begins +
         "END;" + trigger + "delete_" + table.id() + " AFTER DELETE" + on + " BEGIN " + ends_old +
         "END;";
}

std::string drop_triggers_sql(const ArchivedTable& table) {
  std::string sql;
  for (const char* event : {"insert_", "update_", "delete_"})
    sql += std::string("DROP TRIGGER IF EXISTS kob_archive_") + event + table.id() + ";";
  return sql;
}

// --- Making and dropping ---

int32_t make_tables(Session& s) {
  return s.run(
      "CREATE TABLE IF NOT EXISTS kob_archives (reg_id INTEGER PRIMARY KEY, "
      "history_table TEXT NOT NULL COLLATE NOCASE, from_column TEXT NOT NULL, to_column TEXT NOT "
      "NULL, rowid_column TEXT NOT NULL, flags INTEGER NOT NULL, start_time INTEGER NOT NULL);"
      "CREATE TABLE IF NOT EXISTS kob_clock (last REAL NOT NULL);"
      "INSERT INTO kob_clock SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM kob_clock)");
}

int32_t make_history(Session& s, const ArchivedTable& table) {
  std::string columns = quoted(table.history_id) + " INTEGER PRIMARY KEY";
  Statement column = s.database.prepare("SELECT name, type FROM pragma_table_xinfo(?)");
  column.bind(1, table.name);
  while (column.step())
    columns += ", " + quoted(column.text(0)) + " " + declared_type(column.text(1));
  column.reset();
  columns += ", " + quoted(table.from) + " realdate, " + quoted(table.to) + " realdate";
  // A change looks for the entry that is still open, however many the row has had. Earlier releases
  // left the index behind with the history.
  if (int32_t status =
          s.run(("DROP INDEX IF EXISTS kob_history_" + table.id() + "; CREATE TABLE " +
                 quoted(table.history) + " (" + columns + "); CREATE INDEX kob_history_" +
                 table.id() + " ON " + quoted(table.history) + " (" + quoted(table.row_id) + ", " +
                 quoted(table.to) + ")")
                    .c_str()))
    return status;
  for (const LayerPtr& layer : layers_of(s, table.name)) {
    GX_LAYERINFO info = layer->info;  // the reference stays the layer's
    put(info.table, table.history);
    if (int32_t status = make_layer(s, info)) return status;
  }
  return GXE_SUCCESS;
}

// 0 is now, 1 the earliest moment there is. Rows that are there can't begin later than now: the
// next change would end them before.
double begin_of(const GX_ARCHIVEINFO& archive, double now) {
  constexpr double kFirstYear = 1721425.5;
  if (archive.start_time == 0) return now;
  if (archive.start_time == 1) return kFirstYear;
  return std::min(now, kUnixToJulian + archive.start_time / kSecondsPerDay);
}

std::u16string name_or(std::u16string_view given, std::u16string_view otherwise) {
  return std::u16string(given.empty() ? otherwise : given);
}

int32_t create(Session& s, const GX_ARCHIVEINFO& archive) {
  ArchivedTable table;
  table.name = table_name(view(archive.archiving_table));
  if (archived_table(s, table.name)) return GXE_ARCHIVING_ENABLED;
  const RowIdColumn id = row_id_column(s, table.name);
  if (id.type == GX_ROWID_NONE) return why_not_found(s, GXE_TABLE_NOT_REGISTERED);
  if (permissions_on(s, table.name) == GX_SELECT_PRIVILEGE) return GXE_NOT_ON_A_VIEW;
  if (versioned_table(s, table.name)) return GXE_NOT_ON_MULTIVERSION;
  // Rasters go with the last row of their table.
  if (!raster_columns_of(s, table.name).empty()) return GXE_DBMS_UNSUPPORTED;
  table.registration = id.registration_id;
  table.row_id = id.name;
  const std::u16string history = table_name(view(archive.history_table));
  table.history =
      history.empty() || is_same_name(history, table.name) ? table.name + u"_H" : history;
  table.from = name_or(view(archive.from_date), u"from_date");
  table.to = name_or(view(archive.to_date), u"to_date");
  table.history_id = name_or(view(archive.rowid_column), u"archive_oid");
  table.columns = columns_of(s, table.name);
  for (const std::u16string& name : {table.from, table.to, table.history_id})
    if (place_of(table.columns, name) >= 0) return GXE_COLUMN_EXISTS;
  if (int32_t status = check_new_table(table.history)) return status;
  if (exists(s, table.history)) return GXE_TABLE_EXISTS;
  if (int32_t status = make_tables(s)) return status;
  if (int32_t status = make_history(s, table)) return status;
  const double now = take_moment(s);
  if (!now) return s.dbms_error();
  const double begin = begin_of(archive, now);
  Statement rows = s.database.prepare(begin_sql(table) + "SELECT " + names(table) + ", ?, " +
                                      kOpenEnd + " FROM " + quoted(table.name));
  if (!rows.ok() || !rows.bind(1, begin).run()) return s.dbms_error();
  Statement entry = s.database.prepare("INSERT INTO kob_archives VALUES (?, ?, ?, ?, ?, ?, ?)");
  entry.bind(1, int64_t{table.registration}).bind(2, table.history).bind(3, table.from);
  entry.bind(4, table.to).bind(5, table.history_id).bind(6, archive.flags & ~int64_t{1});
  const auto seconds = static_cast<int64_t>(std::llround((begin - kUnixToJulian) * kSecondsPerDay));
  if (!entry.bind(7, archive.start_time == 1 ? int64_t{1} : seconds).run()) return s.dbms_error();
  return s.run(triggers_sql(table).c_str());
}

// The index goes, too: the next archive of the table needs its name.
int32_t end_archive(Session& s, const ArchivedTable& table) {
  const int32_t status =
      s.run((drop_triggers_sql(table) + "DROP INDEX IF EXISTS kob_history_" + table.id()).c_str());
  return status ? status
                : change_catalogue(s, "DELETE FROM kob_archives WHERE reg_id = ?",
                                   int64_t{table.registration});
}

GX_ARCHIVEINFO told(const ArchivedTable& table) {
  GX_ARCHIVEINFO archive{};
  record::set_tag(&archive);
  put(archive.archiving_table, told_name(table.name));
  put(archive.history_table, told_name(table.history));
  put(archive.from_date, table.from);
  put(archive.to_date, table.to);
  put(archive.rowid_column, table.history_id);
  archive.flags = table.flags;
  archive.start_time = table.start_time;
  return archive;
}

void answer(Session& s, const ArchivedPtr& table, int32_t when_none) {
  s.answer(table ? GXE_SUCCESS : why_not_found(s, when_none));
  if (!table) return;
  const GX_ARCHIVEINFO archive = told(*table);
  s.pass(CH_write_archive, &archive);
}

}  // namespace

ArchivedPtr archived_table(Session& s, std::u16string_view table) {
  return find(s, "r.table_name = ?", table);
}
std::vector<std::u16string> archived_tables(Session& s) {
  std::vector<std::u16string> tables;
  Statement row = ask_catalogue(s, std::string(kSelect) + "true");
  while (row.ok() && row.step()) tables.push_back(row.text(1));
  return tables;
}
ArchivedPtr archive_in(Session& s, std::u16string_view history) {
  return find(s, "a.history_table = ?", history);
}

int32_t check_archives(Session& s) {
  std::vector<ArchivedPtr> tables;
  Statement row = ask_catalogue(s, std::string(kSelect) + "true");
  while (row.ok() && row.step()) tables.push_back(read_row(s, row));
  for (const ArchivedPtr& table : tables) {
    const std::vector<ColumnOfTable> history = columns_of(s, table->history);
    constexpr size_t kMore = 3;  // its own id, and two moments
    if (history.size() != table->columns.size() + kMore) return GXE_NOT_ON_ARCHIVING_TABLE;
    for (const ColumnOfTable& column : table->columns)
      if (place_of(history, column.name) < 0) return GXE_NOT_ON_ARCHIVING_TABLE;
  }
  return GXE_SUCCESS;
}

int32_t check_no_history(Session& s, std::u16string_view table) {
  return archive_in(s, table) ? GXE_NOT_ON_ARCHIVING_TABLE : GXE_SUCCESS;
}

int32_t check_no_archive(Session& s, std::u16string_view table) {
  return archived_table(s, table) ? GXE_NOT_ON_ARCHIVING_TABLE : check_no_history(s, table);
}

int32_t forget_archive(Session& s, std::u16string_view table) {
  if (int32_t status = check_no_history(s, table)) return status;
  const ArchivedPtr archived = archived_table(s, table);
  return archived ? end_archive(s, *archived) : GXE_SUCCESS;
}

int32_t watch_archived_table(Session& s, const ArchivedTable& table) {
  return s.run(triggers_sql(table).c_str());
}
int32_t leave_archived_table(Session& s, const ArchivedTable& table) {
  return s.run(drop_triggers_sql(table).c_str());
}

std::vector<std::string> end_of_row_sql(const ArchivedTable& table) {
  return end_statements(table, "= ?1");
}

namespace {

// In order, each row once: it may have been changed more than once.
void join(RowRanges* ranges) {
  if (ranges->empty()) return;
  std::ranges::sort(*ranges);
  auto last = ranges->begin();
  for (const auto& [from, to] : *ranges) {
    if (from <= last->second || from - 1 == last->second)
      last->second = std::max(last->second, to);
    else
      *++last = {from, to};
  }
  ranges->erase(last + 1, ranges->end());
}

// One by one, by the index: a row may have had many entries. Rows that are new have none, mostly.
// Entries are ended by their own ids. For a statement that looks for them while it changes that
// index, SQLite saves each page anew, which takes three times as long as all the rest.
int32_t end_entries(Session& s, const ArchivedTable& table, const RowRanges& ranges) {
  const double now = take_moment(s);
  if (!now) return s.dbms_error();
  const std::string history = quoted(table.history), entry = quoted(table.history_id),
                    of_entry = " WHERE " + entry + " = ?";
  Statement open = s.database.prepare("SELECT " + entry + ", " + quoted(table.from) + " FROM " +
                                      history + " WHERE " + quoted(table.row_id) + " = ? AND " +
                                      quoted(table.to) + " = " + kOpenEnd),
            end = s.database.prepare("UPDATE " + history + " SET " + quoted(table.to) + " = ?2" +
                                     of_entry + "1"),
            remove = s.database.prepare("DELETE FROM " + history + of_entry);
  end.bind(2, now);
  const auto end_row = [&](int64_t id) {
    std::vector<std::pair<int64_t, double>> entries;
    open.bind(1, id);
    while (open.step()) entries.push_back({open.number(0), open.real(1)});
    bool is_done = open.code() == SQLITE_DONE;
    open.reset();
    for (const auto& [number, from] : entries) {
      Statement& change = from == now ? remove : end;  // what was never seen by others goes
      is_done = is_done && change.bind(1, number).run();
      change.reset();
    }
    return is_done;
  };
  Statement row =
      s.database.prepare("SELECT max(" + quoted(table.row_id) + ") FROM " + quoted(table.history));
  if (!row.step()) return s.dbms_error();
  if (row.is_null(0)) return GXE_SUCCESS;
  const int64_t greatest = row.number(0);
  row.reset();
  for (const auto& [first, last] : ranges)
    for (int64_t id = first; id <= std::min(last, greatest); ++id) {
      if (!end_row(id)) return s.dbms_error();
      if (id == INT64_MAX) break;
    }
  return GXE_SUCCESS;
}

// SQLite keeps the pages that a statement changes, in case that it fails: so one statement, not one
// for each row.
int32_t begin_entries(Session& s, const ArchivedTable& table, RowRanges& ranges) {
  Statement begin = s.database.prepare(
      begin_sql(table) +
      "WITH RECURSIVE kob_place(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM kob_place WHERE i + 1 "
      "< ?2) SELECT " +
      names(table, "kob_row.") + ", kob_moment(), " + kOpenEnd +
      " FROM kob_place CROSS JOIN main." + quoted(table.name) +
      " AS kob_row WHERE kob_row.rowid BETWEEN kob_gathered_row(?1, kob_place.i, 0) AND "
      "kob_gathered_row(?1, kob_place.i, 1)");
  if (!begin.ok()) return s.dbms_error();
  begin.has_bound(sqlite3_bind_pointer(begin.get(), 1, &ranges, "kob::store::RowRanges", nullptr));
  return begin.bind(2, static_cast<int64_t>(ranges.size())).run() ? GXE_SUCCESS : s.dbms_error();
}

// The history says then what the table says, whatever became of a row meanwhile, and however often
// this is done.
int32_t end_archive_load(Session& s, int32_t registration, RowRanges ranges) {
  if (ranges.empty()) return GXE_SUCCESS;
  Statement row = ask_catalogue(s, std::string(kSelect) + "a.reg_id = ?");
  if (!row.ok() || !row.bind(1, int64_t{registration}).step())
    return row.code() == SQLITE_DONE ? GXE_SUCCESS : s.dbms_error();
  const ArchivedPtr table = read_row(s, row);
  row.reset();
  if (s.database.has_failure()) return s.dbms_error();  // a column could be missing
  join(&ranges);
  for (const auto& [layer, of_history] : table->layers) {
    begin_bulk(s, of_history);
    if (IndexLoad* load = bulk_of(s, of_history)) load->is_history = true;
  }
  const GatheredBefore before(s);
  int32_t status = end_entries(s, *table, ranges);
  if (!status) status = begin_entries(s, *table, ranges);
  if (status) before.restore();
  return status;
}

}  // namespace

int32_t end_archive_loads(Session& s) {
  if (s.archive_loads.empty()) return GXE_SUCCESS;
  // A copy: with the transaction SQLite may give up what the session has gathered for it.
  auto loads = s.archive_loads;
  for (auto& [registration, ranges] : loads) {
    if (int32_t status = end_archive_load(s, registration, std::move(ranges))) return status;
    s.archive_loads.erase(registration);
  }
  return GXE_SUCCESS;
}

void add_archive_functions(Session& s) {
  constexpr int kInTriggers = SQLITE_UTF8 | SQLITE_INNOCUOUS;
  add_function<moment>(s.database.get(), "kob_moment", 0, kInTriggers, &s);
  add_function<archived>(s.database.get(), "kob_archived", 2, kInTriggers, &s);
  add_function<gathered_row>(s.database.get(), "kob_gathered_row", 3,
                             SQLITE_UTF8 | SQLITE_DIRECTONLY);
  add_function<seen_moment>(s.database.get(), "kob_seen_moment", 1, SQLITE_UTF8 | SQLITE_DIRECTONLY,
                            &s);
}

// --- Commands -----------------------------------------------------------------------------------

int32_t create_archive(Session& s, const GX_ARCHIVEINFO& archive) {
  return s.alone([&] { return create(s, archive); });
}

// The tables and columns of an archive stay what they are.
int32_t alter_archive(Session& s, const GX_ARCHIVEINFO& archive) {
  const ArchivedPtr table = archived_table(s, table_name(view(archive.archiving_table)));
  if (!table) return why_not_found(s, GXE_ARCHIVING_DISABLED);
  const GX_ARCHIVEINFO present = told(*table);
  const bool is_same = view(archive.history_table) == view(present.history_table) &&
                       view(archive.from_date) == view(present.from_date) &&
                       view(archive.to_date) == view(present.to_date) &&
                       view(archive.rowid_column) == view(present.rowid_column) &&
                       archive.flags == present.flags && archive.start_time == present.start_time;
  return is_same ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
}

int32_t delete_archive(Session& s, const TableName& name, int32_t with_history) {
  return s.alone([&]() -> int32_t {
    const ArchivedPtr table = archived_table(s, name);
    if (!table) return why_not_found(s, GXE_ARCHIVING_DISABLED);
    if (int32_t status = end_archive(s, *table)) return status;
    if (!with_history) return GXE_SUCCESS;
    const int32_t status = s.run(("DROP TABLE " + quoted(table->history)).c_str());
    return status ? status : forget_what_is_known(s, table->history);
  });
}

void get_archive(Session& s, const TableName& table) {
  answer(s, archived_table(s, table), GXE_ARCHIVING_DISABLED);
}
void get_archive_by_history(Session& s, const TableName& table) {
  answer(s, archive_in(s, table), GXE_HISTORY_TABLE_ONLY);
}

// The last moment of which all changes are known. The present one is too late: a transaction that
// is still open has changed rows before it, and whoever asks for what comes later would miss them.
void begin_archive_differences(Session& s) {
  const auto count = s.read<int32_t>();
  int32_t status = GXE_SUCCESS;
  for (int32_t i = 0; i < count; ++i)
    if (!archived_table(s, read_table(s))) status = why_not_found(s, GXE_ARCHIVING_DISABLED);
  s.answer(status);
  if (!status) s.pass(CH_write_oledate, ole_of(last_moment(s)));
}

namespace {

double read_moment(Session& s) {
  double moment = 0;
  s.pass(CH_read_oledate, &moment);
  return julian_of(moment);
}

// The ids of rows that were there at one moment, by what is known of the other.
int32_t list_rows(Session& s, const ArchivedTable& table, double at, const std::string& others,
                  double other, std::vector<int64_t>* ids) {
  const auto there = [&](const std::string& row, int marker) {
    const std::string moment = "?" + std::to_string(marker);
    return row + quoted(table.from) + " <= " + moment + " AND " + row + quoted(table.to) + " > " +
           moment;
  };
  const std::string id = quoted(table.row_id), history = quoted(table.history);
  Statement row = s.database.prepare(
      "SELECT a." + id + " FROM " + history + " a WHERE " + there("a.", 1) + " AND " + others +
      " (SELECT 1 FROM " + history + " b WHERE b." + id + " = a." + id + " AND " + there("b.", 2) +
      (others == "EXISTS" ? " AND b.rowid <> a.rowid)" : ")"));
  if (!row.ok()) return s.dbms_error();
  row.bind(1, at).bind(2, other);
  while (row.step()) ids->push_back(row.number(0));
  return row.code() == SQLITE_DONE ? GXE_SUCCESS : s.dbms_error();
}

}  // namespace

void query_archive_differences(Session& s) {
  cursor_of(s);
  const std::u16string name = read_table(s);
  const double from = read_moment(s), to = read_moment(s);
  const ArchivedPtr archived = archived_table(s, name),
                    table = archived ? archived : archive_in(s, name);
  std::vector<int64_t> ids[3];
  int32_t status = table ? GXE_SUCCESS : why_not_found(s, GXE_ARCHIVING_DISABLED);
  const OneLook look(s.database);
  if (!status) status = list_rows(s, *table, to, "NOT EXISTS", from, &ids[0]);
  if (!status) status = list_rows(s, *table, to, "EXISTS", from, &ids[1]);
  if (!status) status = list_rows(s, *table, from, "NOT EXISTS", to, &ids[2]);
  s.answer(status);
  for (const std::vector<int64_t>& list : ids) {
    if (status) return;
    s.write(static_cast<int64_t>(list.size()));
    if (!list.empty()) s.pass(CH_write_fid_array, list.data(), static_cast<int64_t>(list.size()));
  }
}

// The time of the next change, with which the moment of its transaction begins.
void set_archive_time(Session& s) {
  cursor_of(s);
  const std::u16string table = read_table(s);
  double moment = 0;
  s.pass(CH_read_juliandn, &moment);
  if (!archived_table(s, table)) return s.answer(why_not_found(s, GXE_ARCHIVING_DISABLED));
  // All edits that follow come later: behind a time to come, a table as of now would lack them.
  if (s.moment || !(moment > last_moment(s)) || moment > now()) return s.answer(GXE_INVALID_DATE);
  s.wanted_moment = moment;
  s.is_wanted_now = s.database.in_transaction();
  s.answer(GXE_SUCCESS);
}

void get_archive_time(Session& s) {
  cursor_of(s);
  if (!archived_table(s, read_table(s))) return s.answer(why_not_found(s, GXE_ARCHIVING_DISABLED));
  const double moment = s.moment ? s.moment : next_moment(s);
  const auto seconds = static_cast<int64_t>(std::floor((moment - kUnixToJulian) * kSecondsPerDay));
  GX_TM local{};
  GXS_localtime(&seconds, &local);
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_juliandn, moment);
  s.pass(CH_write_date, &local);
}

const Commands kCommands = {
    {Command::ArchiveCreate, served<create_archive>},
    {Command::ArchiveAlter, served<alter_archive>},
    {Command::ArchiveDelete, served<delete_archive>},
    {Command::ArchiveGetByArchivingTable, served<get_archive>},
    {Command::ArchiveGetByHistoryTable, served<get_archive_by_history>},
    {Command::ArchiveDifferencesInit, served<begin_archive_differences>},
    {Command::QueryArchiveDifferences, served<query_archive_differences>},
    {Command::SetArchiveEditTime, served<set_archive_time>},
    {Command::GetArchiveEditTime, served<get_archive_time>},
};

}  // namespace kob::store
