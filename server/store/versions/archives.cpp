#include "server/store/versions/archives.h"

#include <algorithm>
#include <cmath>
#include <ctime>

#include "client/base/system/date.h"
#include "client/base/system/record_tags.h"
#include "client/protocol/state_record.h"
#include "own/database/columns.h"
#include "own/tables/row_id_column.h"
#include "own/versions/history_table.h"
#include "server/common/records.h"
#include "server/store/layers/extents.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/stream_table.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/branches.h"
#include "server/store/versions/states.h"

namespace kob::store {
namespace {

constexpr double kUnixToJulian = 2440587.5, kSecondsPerDay = 86400;

}  // namespace

// --- Moments ---

double now() {
  std::timespec time{};
  std::timespec_get(&time, TIME_UTC);
  const int64_t milliseconds = int64_t{time.tv_sec} * 1000 + time.tv_nsec / 1'000'000;
  return kUnixToJulian + static_cast<double>(milliseconds) * kMillisecond;
}

double last_moment(Session& s) {
  Statement row = ask_catalogue(s, "SELECT last FROM kob_clock");
  return row.ok() && row.step() ? row.real(0) : 0;
}

int32_t make_clock(Session& s) {
  return s.run(
      "CREATE TABLE IF NOT EXISTS kob_clock (last REAL NOT NULL);"
      "INSERT INTO kob_clock SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM kob_clock)");
}

int64_t unix_time(double moment) {
  return static_cast<int64_t>(std::ceil((moment - kUnixToJulian) * kSecondsPerDay));
}

// --- What there is ------------------------------------------------------------------------------

namespace {

template <class Key>
ArchivedPtr find(Session& s, const std::string& condition, const Key& key) {
  if (!has_archives(s)) return nullptr;
  Statement row = ask_catalogue(
      s,
      "SELECT a.reg_id, r.table_name, r.rowid_column, a.history_table, a.from_column, a.to_column, "
      "a.rowid_column, a.start_time, a.flags FROM kob_archives a JOIN kob_registry r ON r.reg_id = "
      "a.reg_id WHERE " +
          condition);
  if (!row.ok() || !row.bind(1, key).step()) return nullptr;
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
  row.reset();
  table->columns = columns_of(s, table->name);
  for (const LayerPtr& layer : layers_of(s, table->name))
    if (const LayerPtr old = find_layer(s, table->history, view(layer->info.spatial_column)))
      table->layers.push_back({layer->id(), old->id()});
  return table;
}

int32_t end_archive(Session& s, const ArchivedTable& table) {
  if (int32_t status = leave_history(s, table)) return status;
  for (const std::string catalogue : {"kob_archives", "kob_archived_states"})
    if (int32_t status = change_catalogue(s, "DELETE FROM " + catalogue + " WHERE reg_id = ?",
                                          int64_t{table.registration}))
      return status;
  return GXE_SUCCESS;
}

}  // namespace

ArchivedPtr archived_table(Session& s, std::u16string_view table) {
  return find(s, "r.table_name = ?", table);
}
ArchivedPtr archive_in(Session& s, std::u16string_view history) {
  return find(s, "a.history_table = ?", history);
}
ArchivedPtr archive_of(Session& s, int32_t registration) {
  return find(s, "a.reg_id = ?", int64_t{registration});
}
std::vector<std::u16string> archived_tables(Session& s) {
  std::vector<std::u16string> tables;
  if (!has_archives(s)) return tables;
  Statement row = ask_catalogue(
      s, "SELECT r.table_name FROM kob_archives a JOIN kob_registry r ON r.reg_id = a.reg_id");
  while (row.ok() && row.step()) tables.push_back(row.text(0));
  return tables;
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

// --- Entries ------------------------------------------------------------------------------------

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
  for (const std::string& sql : statements)
    if (!status) status = run_in_table(s, table.registration, sql);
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
  *rows = "(" + rows_on_line(*versions, 0, 0) + ")";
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

int32_t enter_default(Session& s, const ArchivedTable& table) {
  int64_t state = 0;
  const int32_t status = find_version_state(s, u"DEFAULT", &state);
  return status ? status : enter_state(s, table, state);
}

int32_t archive_default(Session& s, const ArchivedTable& table, const VersionedTable& versions,
                        int64_t from, int64_t to) {
  // Earlier releases move DEFAULT without a word to the history, and what lay between may have been
  // tidied away since. Then any row can differ.
  const int64_t known = archived_state(s, table);
  const bool is_known = known == from || known == to;
  const std::string changed = "SELECT " + quoted(table.row_id) + " FROM " + versions.changes() +
                              " WHERE " + versions.sees(0, 2) + " OR " + versions.sees(0, 3);
  if (int32_t status = take_lines(s, is_known ? from : to, to)) return status;
  const int32_t status = write_differences(s, table, "(" + rows_on_line(versions, 0, 1) + ")",
                                           is_known ? changed : "");
  return status ? status : enter_state(s, table, to);
}

}  // namespace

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
      const ArchivedPtr table = archived_table(s, name);
      return table ? archive_default(s, *table, *versions, from, to) : GXE_SUCCESS;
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

// --- Making and describing ----------------------------------------------------------------------

namespace {

// 0 is now, 1 the earliest moment there is. Rows that are there can't begin later than now: the
// next change would end them before.
double begin_of(const GX_ARCHIVEINFO& archive, double now) {
  constexpr double kFirstYear = 1721425.5;
  if (archive.start_time == 0) return now;
  if (archive.start_time == 1) return kFirstYear;
  return std::min(now, kUnixToJulian + archive.start_time / kSecondsPerDay);
}

std::u16string name_or(std::u16string_view given, std::u16string_view otherwise) {
  return letters_of_name(given.empty() ? otherwise : given);
}

int32_t enter_rows(Session& s, const ArchivedTable& table, double begin) {
  std::string present;
  if (int32_t status = find_present_rows(s, table.name, &present)) return status;
  Statement rows =
      s.database.prepare(begin_of_rows_sql(table) + "SELECT " + names_in_history(table, "r.") +
                         ", " + as_date("?") + ", " + kOpenEnd + " FROM " + present + " r");
  return rows.ok() && rows.bind(1, begin).run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t create(Session& s, const GX_ARCHIVEINFO& archive) {
  ArchivedTable table;
  table.name = table_name(view(archive.archiving_table));
  if (archived_table(s, table.name)) return GXE_ARCHIVING_ENABLED;
  const RowIdColumn id = row_id_column(s, table.name);
  if (id.type == GX_ROWID_NONE) return why_not_found(s, GXE_TABLE_NOT_REGISTERED);
  if (permissions_on(s, table.name) == GX_SELECT_PRIVILEGE) return GXE_NOT_ON_A_VIEW;
  if (multibranch_table(s, table.name)) return GXE_NOT_ON_MULTIVERSION;  // it has its own history
  // Rasters go with the last row of their table.
  if (!raster_columns_of(s, table.name).empty()) return GXE_DBMS_UNSUPPORTED;
  table.registration = id.registration_id;
  table.row_id = id.name;
  const std::u16string history = table_name(view(archive.history_table));
  table.history =
      history.empty() || is_same_name(history, table.name) ? name_of_history(table.name) : history;
  table.from = name_or(view(archive.from_date), u"from_date");
  table.to = name_or(view(archive.to_date), u"to_date");
  table.history_id = name_or(view(archive.rowid_column), u"archive_oid");
  table.columns = columns_of(s, table.name);
  for (const std::u16string& name : {table.from, table.to, table.history_id}) {
    if (int32_t status = check_new_part(name)) return status;
    if (place_of(table.columns, name) >= 0) return GXE_COLUMN_EXISTS;
  }
  if (int32_t status = check_new_table(table.history)) return status;
  if (exists(s, table.history)) return GXE_TABLE_EXISTS;
  if (int32_t status = make_archives(s)) return status;
  if (int32_t status = make_history(s, table)) return status;
  const double now = take_moment(s);
  if (!now) return s.dbms_error();
  const double begin = begin_of(archive, now);
  if (int32_t status = enter_rows(s, table, begin)) return status;
  Statement entry = s.database.prepare("INSERT INTO kob_archives VALUES (?, ?, ?, ?, ?, ?, ?)");
  entry.bind(1, int64_t{table.registration}).bind(2, table.history).bind(3, table.from);
  entry.bind(4, table.to).bind(5, table.history_id).bind(6, archive.flags & ~int64_t{1});
  const auto seconds = static_cast<int64_t>(std::llround((begin - kUnixToJulian) * kSecondsPerDay));
  if (!entry.bind(7, archive.start_time == 1 ? int64_t{1} : seconds).run()) return s.dbms_error();
  if (int32_t status = watch_archived_table(s, table)) return status;
  return versioned_table(s, table.name) ? enter_default(s, table) : GXE_SUCCESS;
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
    const int32_t status = s.run(("DROP TABLE " + quoted_table(table->history)).c_str());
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
    const std::string moment = as_date("?" + std::to_string(marker));
    return row + quoted(table.from) + " <= " + moment + " AND " + row + quoted(table.to) + " > " +
           moment;
  };
  const std::string id = quoted(table.row_id), entry = quoted(table.history_id),
                    history = quoted_table(table.history);
  Statement row = s.database.prepare(
      "SELECT a." + id + " FROM " + history + " a WHERE " + there("a.", 1) + " AND " + others +
      " (SELECT 1 FROM " + history + " b WHERE b." + id + " = a." + id + " AND " + there("b.", 2) +
      (others == "EXISTS" ? " AND b." + entry + " <> a." + entry + ")" : ")"));
  if (!row.ok()) return s.dbms_error();
  row.bind(1, at).bind(2, other);
  while (row.step()) ids->push_back(row.number(0));
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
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
  s.answer(want_moment(s, moment));
}

void get_archive_time(Session& s) {
  cursor_of(s);
  if (!archived_table(s, read_table(s))) return s.answer(why_not_found(s, GXE_ARCHIVING_DISABLED));
  const double moment = next_moment(s);
  const auto seconds = static_cast<int64_t>(std::floor((moment - kUnixToJulian) * kSecondsPerDay));
  GX_TM local{};
  GXS_localtime(&seconds, &local);
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_juliandn, moment);
  s.pass(CH_write_date, &local);
}

// --- When and where was it changed? ---

namespace {

// Also of places that rows have left: a map must draw them anew, too.
int32_t measure_changes(Session& s, const ArchivedTable& table, double since, Extent* extent) {
  if (table.layers.empty()) return GXE_SUCCESS;
  const LayerPtr layer = layer_by_id(s, table.layers[0].second);
  if (!layer) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  const std::string to = quoted(table.to), later = " > " + as_date("?1");
  Statement row =
      s.database.prepare("SELECT " + quoted(view(layer->info.spatial_column)) + " FROM " +
                         quoted_table(table.history) + " WHERE " + quoted(table.from) + later +
                         " OR (" + to + later + " AND " + to + " < " + kOpenEnd + ")");
  if (!row.ok()) return s.dbms_error();
  row.bind(1, since);
  return measure(s, row, layer, extent);
}

// A flag, and the sides when there are any.
template <class... Sides>
void write_sides(Session& s, bool is_there, Sides... sides) {
  s.write(int32_t{is_there});
  if (is_there) (s.write(sides), ...);
}

}  // namespace

void get_last_edit(Session& s, const TableName& name, int32_t with_extent, double since) {
  if (const VersionedPtr table = multibranch_table(s, name))
    return tell_last_edit(s, *table, with_extent != 0, julian_of(since));
  const ArchivedPtr table = archived_table(s, name);
  if (!table) return s.answer(why_not_found(s, GXE_DBMS_UNSUPPORTED));
  const OneLook look(s.database);
  const std::string to = quoted(table->to);
  Statement row = s.database.prepare(
      "SELECT " + as_julian_day("max(" + quoted(table->from) + ")") + ", " +
      as_julian_day("max(CASE WHEN " + to + " < " + kOpenEnd + " THEN " + to + " END)") + " FROM " +
      quoted_table(table->history));
  if (!row.ok() || !row.step()) return s.answer(s.dbms_error());
  const double last = std::max(row.real(0), row.real(1));  // 0 for none
  row.reset();
  Extent x;
  const int32_t status =
      with_extent ? measure_changes(s, *table, julian_of(since), &x) : GXE_SUCCESS;
  s.answer(status, last ? ole_of(last) : 0.0);
  if (status || !with_extent) return;
  const GX_ENVELOPE& e = x.envelope;
  write_sides(s, e.minx <= e.maxx, e.minx, e.miny, e.maxx, e.maxy);
  write_sides(s, x.min_z <= x.max_z || x.min_m <= x.max_m, x.min_z, x.max_z, x.min_m, x.max_m);
}

// All rows end at the moment, or now.
int32_t truncate_archived(Session& s, const TableName& name, const OptionalNumber& moment) {
  const ArchivedPtr table = archived_table(s, name);
  if (!table) return why_not_found(s, GXE_DBMS_UNSUPPORTED);
  if (versioned_table(s, name)) return GXE_NOT_ON_MULTIVERSION;
  const int32_t status = s.whole([&] {
    const int32_t refused = moment.is_given ? want_moment(s, julian_of(moment.value)) : 0;
    return refused ? refused : empty_archived_table(s, *table);
  });
  if (status) forget_wanted_moment(s);  // not for what comes next
  return status;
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
    {Command::TableLastEditTimeQuery, served<get_last_edit>},
    {Command::NvaTableTruncate, served<truncate_archived>},
};

}  // namespace kob::store
