#include "own/versions/history_table.h"

#include <algorithm>
#include <cmath>

#include "own/database/sql_function.h"
#include "own/layers/bulk_index.h"
#include "own/session/catalogue.h"
#include "own/versions/branch_tables.h"
#include "own/versions/history_columns.h"
#include "own/versions/versioned_tables.h"
#include "server/store/layers/layers.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

// --- Functions ---

void moment(sqlite3_context* context, int, sqlite3_value**) {
  const double moment = take_moment_at_work(*static_cast<Session*>(sqlite3_user_data(context)));
  if (!moment) return sqlite3_result_error(context, "The moment can't be kept", -1);
  sqlite3_result_double(context, moment);
}

// kob_seen_moment(stream): the one at which the stream reads.
void seen_moment(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[0]));
  if (cursor != s.cursors.end())
    sqlite3_result_double(context, cursor->second->settings.sight.seen.moment);
}

// kob_archived(registration, row): must the trigger write the history? Not while rows are gathered.
void archived(sqlite3_context* context, int, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  if (s.database.file_at_work()) return sqlite3_result_int(context, 1);
  const auto load = s.loads.histories.find(sqlite3_value_int(arguments[0]));
  sqlite3_result_int(context, load == s.loads.histories.end());
  if (load != s.loads.histories.end()) add_row(load->second, sqlite3_value_int64(arguments[1]));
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

// --- Triggers ---

std::string end_sql(const ArchivedTable& table, const std::string& ids) {
  std::string sql;
  for (const std::string& statement : end_of_rows_sql(table, ids)) sql += statement + "; ";
  return sql;
}

// Of a table with versions the triggers hear only while there are no states. Later its rows change
// when the tree is tidied, and nobody sees a difference.
std::string triggers_sql(const ArchivedTable& table, bool has_versions) {
  const std::string id = quoted(table.row_id), on = " ON " + quoted(table.name),
                    ends_old = end_sql(table, "= OLD." + id),
                    ends_new = end_sql(table, "= NEW." + id),
                    begins = begin_of_rows_sql(table) + "VALUES (" +
                             names_in_history(table, "NEW.") + ", kob_moment(), " + kOpenEnd +
                             "); ",
                    trigger = "CREATE TRIGGER kob_archive_",
                    no_states = "NOT EXISTS (SELECT 1 FROM kob_states)",
                    when = has_versions ? " WHEN " + no_states : "";
  // REPLACE takes rows away of which no trigger hears, so a new row ends what was there, too.
  return trigger + "insert_" + table.id() + " AFTER INSERT" + on + " WHEN " +
         (has_versions ? no_states + " AND " : "") + "kob_archived(" + table.id() + ", NEW." + id +
         ") BEGIN " + ends_new + begins + "END;" + trigger + "update_" + table.id() +
         " AFTER UPDATE" + on + when + " BEGIN " + ends_old + ends_new + begins + "END;" + trigger +
         "delete_" + table.id() + " AFTER DELETE" + on + when + " BEGIN " + ends_old + "END;";
}

}  // namespace

int32_t watch_archived_table(Session& s, const ArchivedTable& table) {
  return s.run(triggers_sql(table, versioned_table(s, table.name) != nullptr).c_str());
}
int32_t leave_archived_table(Session& s, const ArchivedTable& table) {
  std::string sql;
  for (const char* event : {"insert_", "update_", "delete_"})
    sql += std::string("DROP TRIGGER IF EXISTS kob_archive_") + event + table.id() + ";";
  return s.run(sql.c_str());
}

// --- Moments ---

// Clocks go back. Two transactions of one moment could take each other's rows for their own, so the
// next one is at least the next number, 40 microseconds later: with longer steps many short
// transactions would run ahead of the clock, and a table as of now would lack their rows.
double next_moment(Session& s) {
  const ArchiveMoment& known = s.archive_moment;
  if (known.value) return known.value;
  const double wanted = known.of_post ? known.of_post : known.wanted;
  return std::max(wanted ? wanted : now(), std::nextafter(last_moment(s), HUGE_VAL));
}

int32_t want_moment(Session& s, double moment) {
  if (s.archive_moment.value || !(moment > last_moment(s)) || moment > now() + kMillisecond)
    return GXE_INVALID_DATE;
  s.archive_moment.wanted = moment;
  s.archive_moment.is_wanted_now = s.database.in_transaction();
  return GXE_SUCCESS;
}

void forget_wanted_moment(Session& s) {
  s.archive_moment.wanted = 0;
}

int32_t at_moment(Session& s, double moment, const std::function<int32_t()>& work) {
  s.archive_moment.of_post = moment;
  const int32_t status = work();
  s.archive_moment.of_post = 0;
  return status;
}

// Each command keeps it anew: what the one before has written may be undone, with a savepoint,
// while the transaction goes on.
double take_moment(Session& s) {
  ArchiveMoment& known = s.archive_moment;
  if (known.value && known.kept_by == s.num_commands) return known.value;
  const double moment = next_moment(s);
  if (s.database.has_failure()) return 0;  // it may be no later than the last one
  if (!s.database.prepare("UPDATE kob_clock SET last = CASE WHEN last < ?1 THEN ?1 ELSE last END")
           .bind(1, moment)
           .run())
    return 0;
  known.take(moment);
  known.kept_by = s.num_commands;
  return moment;
}

double take_moment_at_work(Session& s) {
  const FileAtWork* const file = s.database.file_at_work();
  if (!file) return take_moment(s);
  ArchiveMoment::Kept& known = s.archive_moment.attached[file->schema];
  if (known.value && known.by == s.num_commands) return known.value;
  const std::string clock = quoted(from_utf8(file->schema)) + ".kob_clock";
  Statement last = s.database.prepare("SELECT last FROM " + clock);
  if (!last.step()) return 0;
  const double moment =
      known.value ? known.value : std::max(now(), std::nextafter(last.real(0), HUGE_VAL));
  last.reset();
  if (!s.database.prepare("UPDATE " + clock + " SET last = max(last, ?)").bind(1, moment).run())
    return 0;
  known = {moment, s.num_commands};
  return moment;
}

bool may_have_moment(const Session& s) {
  return s.archive_moment.value != 0;
}

// The triggers have followed whatever was done to the columns (found_histories.h).
ArchivedPtr let_read_history(Session&, const ArchivedPtr& table) {
  return table;
}

std::string has_its_name(const ArchivedTable&) {
  return "";
}

std::string seen_moment(const Sight& sight) {
  return "kob_seen_moment(" + std::to_string(sight.stream) + ")";
}

// --- Making and dropping ---

std::u16string name_of_history(std::u16string_view table) {
  return std::u16string(table) + u"_H";
}

int32_t make_archives(Session& s) {
  return s.run(
      "CREATE TABLE IF NOT EXISTS kob_archives (reg_id INTEGER PRIMARY KEY, "
      "history_table TEXT NOT NULL COLLATE NOCASE, from_column TEXT NOT NULL, to_column TEXT NOT "
      "NULL, rowid_column TEXT NOT NULL, flags INTEGER NOT NULL, start_time INTEGER NOT NULL);"
      "CREATE TABLE IF NOT EXISTS kob_archived_states (reg_id INTEGER PRIMARY KEY, state_id "
      "INTEGER NOT NULL);"
      "CREATE TABLE IF NOT EXISTS kob_clock (last REAL NOT NULL);"
      "INSERT INTO kob_clock SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM kob_clock)");
}

int32_t make_history(Session& s, const ArchivedTable& table) {
  std::string columns = quoted(table.history_id) + " INTEGER PRIMARY KEY";
  for (const ColumnOfTable& column : table.columns)
    columns += ", " + declaration_in_history(s, table.name, column.name);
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

// The index goes, too: the next archive of the table needs its name.
int32_t leave_history(Session& s, const ArchivedTable& table) {
  const int32_t status = leave_archived_table(s, table);
  return status ? status : s.run(("DROP INDEX IF EXISTS kob_history_" + table.id()).c_str());
}

int32_t watch_anew(Session& s, const ArchivedTable& table) {
  const int32_t status = leave_archived_table(s, table);
  return status ? status : watch_archived_table(s, table);
}

int32_t empty_archived_table(Session& s, const ArchivedTable& table) {
  int32_t status = leave_archived_table(s, table);
  for (const std::string& sql : end_of_rows_sql(table, "IS NOT NULL"))
    if (!status) status = s.run(sql.c_str());
  if (!status) status = empty_table(s, table.name);
  return status ? status : watch_archived_table(s, table);
}

// --- Loads ---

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

// Ends what is open of rows, one by one, by the index: a row may have had many entries. They are
// ended by their own ids. For a statement that looks for them while it changes that index, SQLite
// saves each page anew, which takes three times as long as all the rest.
class OpenEntries {
 public:
  OpenEntries(Session& s, const ArchivedTable& table, double now) : now_(now) {
    const std::string history = quoted(table.history), entry = quoted(table.history_id),
                      to = quoted(table.to), of_entry = " WHERE " + entry + " = ?1";
    open_ =
        s.database.prepare("SELECT " + entry + ", " + quoted(table.from) + " FROM " + history +
                           " WHERE " + quoted(table.row_id) + " = ? AND " + to + " = " + kOpenEnd);
    end_ = s.database.prepare("UPDATE " + history + " SET " + to + " = ?2" + of_entry);
    remove_ = s.database.prepare("DELETE FROM " + history + of_entry);
    end_.bind(2, now);
  }

  bool end(int64_t row) {
    std::vector<std::pair<int64_t, double>> entries;
    open_.bind(1, row);
    while (open_.step()) entries.push_back({open_.number(0), open_.real(1)});
    bool is_done = open_.code() == SQLITE_DONE;
    open_.reset();
    for (const auto& [entry, from] : entries) {
      Statement& change = from == now_ ? remove_ : end_;  // what was never seen by others goes
      is_done = is_done && change.bind(1, entry).run();
      change.reset();
    }
    return is_done;
  }

 private:
  const double now_;
  Statement open_, end_, remove_;
};

// Rows that are new have no entries, mostly.
int32_t end_entries(Session& s, const ArchivedTable& table, const RowRanges& ranges) {
  const double now = take_moment(s);
  if (!now) return s.dbms_error();
  Statement last =
      s.database.prepare("SELECT max(" + quoted(table.row_id) + ") FROM " + quoted(table.history));
  if (!last.step()) return s.dbms_error();
  if (last.is_null(0)) return GXE_SUCCESS;
  const int64_t greatest = last.number(0);
  last.reset();
  OpenEntries entries(s, table, now);
  for (const auto& [first, end] : ranges)
    for (int64_t id = first; id <= std::min(end, greatest); ++id) {
      if (!entries.end(id)) return s.dbms_error();
      if (id == INT64_MAX) break;
    }
  return GXE_SUCCESS;
}

int32_t begin_entries(Session& s, const ArchivedTable& table, const RowRanges& ranges) {
  return run_for_gathered(
      s,
      begin_of_rows_sql(table) + gathered_rows_sql(table.name, names_in_history(table, "kob_row.") +
                                                                   ", kob_moment(), " + kOpenEnd),
      ranges);
}

// The spatial indexes of the history get the entries with end_bulk().
int32_t gather_entries(Session& s, const ArchivedTable& table,
                       const std::function<int32_t()>& write) {
  const GatheredBefore before(s);
  for (const LayerPtr& layer : layers_of(s, table.history)) {
    begin_bulk(s, layer->id());
    if (IndexLoad* load = bulk_of(s, layer->id())) load->is_history = true;
  }
  const int32_t status = write();
  if (status) before.restore();
  return status;
}

VersionedPtr table_with_branches(Session& s, int32_t registration) {
  for (const VersionedPtr& table : versioned_tables(s))
    if (table->has_branches && table->registration == registration) return table;
  return nullptr;
}

// The history says then what the table says, whatever became of a row meanwhile, and however often
// this is done.
int32_t end_archive_load(Session& s, int32_t registration, RowRanges ranges) {
  if (ranges.empty()) return GXE_SUCCESS;
  if (const VersionedPtr table = table_with_branches(s, registration)) {
    join(&ranges);
    return enter_rows(s, *table, ranges, true);
  }
  const ArchivedPtr table = archive_of(s, registration);
  if (s.database.has_failure()) return s.dbms_error();  // a column could be missing
  if (!table) return why_not_found(s, GXE_SUCCESS);
  join(&ranges);
  return gather_entries(s, *table, [&] {
    const int32_t status = end_entries(s, *table, ranges);
    return status ? status : begin_entries(s, *table, ranges);
  });
}

}  // namespace

int32_t write_entries(Session& s, const ArchivedTable& table,
                      const std::function<int32_t()>& write) {
  if (!s.database.in_transaction()) return write();
  const GatheredBefore before(s);
  int32_t status = gather_entries(s, table, write);
  if (!status) status = end_bulk(s);
  if (status) before.restore();
  return status;
}

std::string gathered_rows_sql(std::u16string_view table, const std::string& values) {
  return "WITH RECURSIVE kob_place(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM kob_place WHERE i + "
         "1 < ?2) SELECT " +
         values + " FROM kob_place CROSS JOIN main." + quoted(table) +
         " AS kob_row WHERE kob_row.rowid BETWEEN kob_gathered_row(?1, kob_place.i, 0) AND "
         "kob_gathered_row(?1, kob_place.i, 1)";
}

int32_t run_for_gathered(Session& s, const std::string& sql, const RowRanges& ranges) {
  Statement statement = s.database.prepare(sql);
  if (!statement.ok()) return s.dbms_error();
  statement.has_bound(sqlite3_bind_pointer(statement.get(), 1, const_cast<RowRanges*>(&ranges),
                                           "kob::store::RowRanges", nullptr));
  return statement.bind(2, static_cast<int64_t>(ranges.size())).run() ? GXE_SUCCESS
                                                                      : s.dbms_error();
}

int32_t end_archive_loads(Session& s) {
  if (s.loads.histories.empty()) return GXE_SUCCESS;
  // A copy: with the transaction SQLite may give up what the session has gathered for it.
  auto loads = s.loads.histories;
  for (auto& [registration, ranges] : loads) {
    if (int32_t status = end_archive_load(s, registration, std::move(ranges))) return status;
    s.loads.histories.erase(registration);
  }
  return GXE_SUCCESS;
}

int32_t enter_changed_rows(Session& s, int32_t registration, RowRanges ranges) {
  const VersionedPtr table = table_with_branches(s, registration);
  if (!table) return why_not_found(s, GXE_SUCCESS);
  for (const LayerPtr& layer : layers_of(s, table->name)) begin_bulk(s, -layer->id());
  join(&ranges);
  return enter_rows(s, *table, ranges, false);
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

}  // namespace kob::store
