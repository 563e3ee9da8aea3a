/*
 * Gives changes their moments and keeps the catalogue of which table has which history. Lookups by
 * table, history or registration all end in find(), which builds a new ArchivedTable from the
 * catalogue, the table's present columns and its layers. To make an archive, describe() first
 * checks the request without changing anything; then the history is made, the present rows are
 * entered at a moment, the catalogue gets its row, and only then the table is watched. To end one
 * goes the other way and leaves the history as a plain table, unless the client wants it dropped.
 */
#include "server/store/versions/archives.h"

#include <algorithm>
#include <cmath>
#include <ctime>

#include "base/protocol/state_record.h"
#include "base/system/record_tags.h"
#include "own/session/foreign_changes.h"
#include "own/tables/row_id_column.h"
#include "own/versions/history_table.h"
#include "server/common/records.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/states.h"

namespace kob::store {

// --- Moments ------------------------------------------------------------------------------------

double now() {
  std::timespec time{};
  std::timespec_get(&time, TIME_UTC);
  // The rest below a millisecond is cut off while the numbers are still whole: 1.2349 seconds
  // become 1234 milliseconds.
  const int64_t milliseconds = int64_t{time.tv_sec} * 1000 + time.tv_nsec / 1'000'000;
  return kUnixToJulian + static_cast<double>(milliseconds) * kMillisecond;
}

// 0 stands for a clock that has given no moment yet, and also for one that can't be read.
double last_moment(Session& s) {
  Statement row = ask_catalogue(s, "SELECT last FROM kob_clock");
  return row.ok() && row.step() ? row.real(0) : 0;
}

int32_t make_clock(Session& s) {
  // The table holds one row. The INSERT does nothing when it is there, so another call doesn't set
  // the clock back.
  return s.run(
      "CREATE TABLE IF NOT EXISTS kob_clock (last REAL NOT NULL);"
      "INSERT INTO kob_clock SELECT 0 WHERE NOT EXISTS (SELECT 1 FROM kob_clock)");
}

int64_t unix_time(double moment) {
  // 10.25 seconds after the start of 1970 give 11, not 10.
  return static_cast<int64_t>(std::ceil((moment - kUnixToJulian) * kSecondsPerDay));
}

// --- What there is ------------------------------------------------------------------------------

namespace {

// Whoever asks by the name of a history means the one that is known by it. All others get it with
// its present name.
enum class By { kTable, kHistory };

// `condition` has one marker, which gets the key. Null means no archive or a failed lookup;
// callers ask why_not_found() which of them it was.
template <class Key>
ArchivedPtr find(Session& s, const std::string& condition, const Key& key, By by = By::kTable) {
  // A store that never had an archive may lack the tables that the statement names.
  if (!has_archives(s)) return nullptr;
  // The columns are read by their place below. What kIdentityOfHistory adds must stay last, as
  // places 9 and 10.
  Statement row = ask_catalogue(
      s,
      std::string("SELECT a.reg_id, r.table_name, r.rowid_column, a.history_table, a.from_column, "
                  "a.to_column, a.rowid_column, a.start_time, a.flags, ") +
          kIdentityOfHistory +
          " FROM kob_archives a JOIN kob_registry r ON r.reg_id = a.reg_id WHERE " + condition);
  if (!row.ok() || !row.bind(1, key).step()) return nullptr;
  // Place 10 tells that what the catalogue says may be out of date. The store is then brought up
  // to date and the same statement run again, for which it must be reset first. For a lookup by
  // the history's name this is left out.
  if (by == By::kTable && row.number(10)) {
    row.reset();
    if (look_for_foreign_changes(s) || !row.bind(1, key).step()) return nullptr;
  }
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
  table->history_number = row.number(9);
  row.reset();
  // These are the table's columns as they are now, not those that the history once got.
  table->columns = columns_of(s, table->name);
  // A layer is paired with that of the history on the column of the same name. One without a
  // partner is left out, so the list can be shorter than that of the table's layers, or empty.
  for (const LayerPtr& layer : layers_of(s, table->name))
    if (const LayerPtr old = find_layer(s, table->history, view(layer->info.spatial_column)))
      table->layers.push_back({layer->id(), old->id()});
  return table;
}

int32_t end_archive(Session& s, const ArchivedTable& table) {
  // First, while the catalogue still has the archive. If it fails, the rows there stay.
  if (int32_t status = leave_history(s, table)) return status;
  // Both tables are cleared by registration. A table without versions may have no row in the
  // second one, and the DELETE then finds nothing.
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
  return find(s, "a.history_table = ?", history, By::kHistory);
}
ArchivedPtr archive_of(Session& s, int32_t registration) {
  return find(s, "a.reg_id = ?", int64_t{registration});
}
// Only names are read, with no ArchivedTable built for each. Who needs more asks archived_table()
// with the name.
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

// Looks both ways: at the table's own archive, and at whether it is the history of another.
int32_t check_no_archive(Session& s, std::u16string_view table) {
  return archived_table(s, table) ? GXE_NOT_ON_ARCHIVING_TABLE : check_no_history(s, table);
}

int32_t forget_archive(Session& s, std::u16string_view table) {
  // Comes first, so that the history of another table is refused before anything is changed. A
  // table without an archive is a success, and callers needn't ask beforehand.
  if (int32_t status = check_no_history(s, table)) return status;
  const ArchivedPtr archived = archived_table(s, table);
  return archived ? end_archive(s, *archived) : GXE_SUCCESS;
}

// --- Making and describing ----------------------------------------------------------------------

namespace {

// 0 is now, 1 the earliest moment there is. Rows that are there can't begin later than now: the
// next change would end them before.
double begin_of(const GX_ARCHIVEINFO& archive, double now) {
  constexpr double kFirstYear = 1721425.5;
  if (archive.start_time == 0) return now;
  if (archive.start_time == 1) return kFirstYear;
  // The client gives seconds since 1970: 86400 becomes 2440588.5. A time to come is cut to now.
  return std::min(now, kUnixToJulian + archive.start_time / kSecondsPerDay);
}

std::u16string name_or(std::u16string_view given, std::u16string_view otherwise) {
  return letters_of_name(given.empty() ? otherwise : given);
}

int32_t check_can_have_archive(Session& s, std::u16string_view table) {
  if (archived_table(s, table)) return GXE_ARCHIVING_ENABLED;
  // Entries belong to a row by its id. Without such a column nobody could tell which entries are
  // of the same row.
  if (row_id_column(s, table).type == GX_ROWID_NONE)
    return why_not_found(s, GXE_TABLE_NOT_REGISTERED);
  // The test is for equality: reading must be the only thing allowed. A table that may also be
  // changed passes.
  if (permissions_on(s, table) == GX_SELECT_PRIVILEGE) return GXE_NOT_ON_A_VIEW;
  if (multibranch_table(s, table)) return GXE_NOT_ON_MULTIVERSION;  // it has its own history
  if (raster_columns_of(s, table).empty()) return GXE_SUCCESS;
  return s.error(GXE_DBMS_UNSUPPORTED, kMisuse,
                 u"the table has images, which go with its rows: it can have no archive");
}

// The table with its history, whose names the client may have left to the server.
int32_t describe(Session& s, const GX_ARCHIVEINFO& archive, ArchivedTable* table) {
  // Only fills `table` and checks it. Nothing is made in the store here, so a refusal needs no
  // undoing.
  table->name = table_name(view(archive.archiving_table));
  if (int32_t status = check_can_have_archive(s, table->name)) return status;
  const RowIdColumn id = row_id_column(s, table->name);
  table->registration = id.registration_id;
  table->row_id = id.name;
  table->history = table_name(view(archive.history_table));
  // A history can't share the name of its table, so that name counts as none given.
  if (table->history.empty() || is_same_name(table->history, table->name))
    table->history = name_of_history(table->name);
  table->from = name_or(view(archive.from_date), u"from_date");
  table->to = name_or(view(archive.to_date), u"to_date");
  table->history_id = name_or(view(archive.rowid_column), u"archive_oid");
  table->columns = columns_of(s, table->name);
  // The history holds the table's columns next to its own three, so none of these may be called
  // like one of those. The columns must have been read before this loop.
  for (const std::u16string& name : {table->from, table->to, table->history_id}) {
    if (int32_t status = check_new_part(name)) return status;
    if (place_of(table->columns, name) >= 0) return GXE_COLUMN_EXISTS;
  }
  if (int32_t status = check_new_table(table->history)) return status;
  return exists(s, table->history) ? GXE_TABLE_EXISTS : GXE_SUCCESS;
}

int32_t create(Session& s, const GX_ARCHIVEINFO& archive) {
  ArchivedTable table;
  if (int32_t status = describe(s, archive, &table)) return status;
  if (int32_t status = make_archives(s)) return status;
  if (int32_t status = make_history(s, table)) return status;
  // The moment belongs to the transaction, so later changes in it get the same one. 0 is a
  // failure, not a time.
  const double now = take_moment(s);
  if (!now) return s.dbms_error();
  const double begin = begin_of(archive, now);
  // Whoever gives a time can ask for it by SQL.
  if (int32_t status = enter_rows(s, table, begin, begin < now)) return status;
  // The values go in by their place, not by name: a new column in kob_archives must be followed
  // here and in the binds below.
  Statement entry = s.database.prepare("INSERT INTO kob_archives VALUES (?, ?, ?, ?, ?, ?, ?)");
  entry.bind(1, int64_t{table.registration}).bind(2, table.history).bind(3, table.from);
  // The lowest bit of the flags is not stored: 5 is kept as 4. So get_archive() tells 4 as well.
  entry.bind(4, table.to).bind(5, table.history_id).bind(6, archive.flags & ~int64_t{1});
  // A day number can't hold every second exactly: 100 seconds may come back as 99.99999, and a
  // cast would make 99 of it.
  const auto seconds = static_cast<int64_t>(std::llround((begin - kUnixToJulian) * kSecondsPerDay));
  // 1 is stored as it was given, so that a client reads back 1 and not the large negative number
  // of seconds that the earliest moment would be.
  if (!entry.bind(7, archive.start_time == 1 ? int64_t{1} : seconds).run()) return s.dbms_error();
  if (int32_t status = watch_archived_table(s, table)) return status;
  // enter_rows() has entered the rows of DEFAULT as it is now. That state is noted, since the
  // history goes on from there when DEFAULT moves.
  return versioned_table(s, table.name) ? enter_default(s, table) : GXE_SUCCESS;
}

// Besides answering clients, this is what alter_archive() compares with: a field that is told
// otherwise here changes what is accepted there.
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
  // `when_none` is the code for a plain absence, which differs between the two lookups. The record
  // follows only a success.
  s.answer(table ? GXE_SUCCESS : why_not_found(s, when_none));
  if (!table) return;
  const GX_ARCHIVEINFO archive = told(*table);
  s.pass(CH_write_archive, &archive);
}

}  // namespace

// --- Commands -----------------------------------------------------------------------------------

int32_t create_archive(Session& s, const GX_ARCHIVEINFO& archive) {
  // create() doesn't take back its earlier steps when a later one fails, so it must stay inside
  // s.alone().
  return s.alone([&] { return create(s, archive); });
}

// The tables and columns of an archive stay what they are.
int32_t alter_archive(Session& s, const GX_ARCHIVEINFO& archive) {
  const ArchivedPtr table = archived_table(s, table_name(view(archive.archiving_table)));
  if (!table) return why_not_found(s, GXE_ARCHIVING_DISABLED);
  const GX_ARCHIVEINFO present = told(*table);
  // Nothing is written: a client that sends back what it was told gets a success, and any
  // difference is refused. That includes a start time of 0, for which create() has stored the
  // actual second, and a lowest flag bit that was not kept.
  const bool is_same = view(archive.history_table) == view(present.history_table) &&
                       view(archive.from_date) == view(present.from_date) &&
                       view(archive.to_date) == view(present.to_date) &&
                       view(archive.rowid_column) == view(present.rowid_column) &&
                       archive.flags == present.flags && archive.start_time == present.start_time;
  return is_same ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
}

int32_t delete_archive(Session& s, const TableName& name, int32_t with_history) {
  return s.alone([&]() -> int32_t {
    // This copy outlives the catalogue rows that end_archive() deletes, so the name of the history
    // is still at hand for the DROP.
    const ArchivedPtr table = archived_table(s, name);
    if (!table) return why_not_found(s, GXE_ARCHIVING_DISABLED);
    // Must come before the DROP, as long as the history is still there to be left.
    if (int32_t status = end_archive(s, *table)) return status;
    if (!with_history) return GXE_SUCCESS;
    const int32_t status = s.run(("DROP TABLE " + quoted_table(table->history)).c_str());
    // What the session knows of the history goes only after the table itself is gone.
    return status ? status : forget_what_is_known(s, table->history);
  });
}

void get_archive(Session& s, const TableName& table) {
  answer(s, archived_table(s, table), GXE_ARCHIVING_DISABLED);
}
void get_archive_by_history(Session& s, const TableName& table) {
  // The name is taken as the catalogue has it, without the second look that find() has for names
  // that may have changed.
  answer(s, archive_in(s, table), GXE_HISTORY_TABLE_ONLY);
}

const Commands kCommands = {
    {Command::ArchiveCreate, served<create_archive>},
    {Command::ArchiveAlter, served<alter_archive>},
    {Command::ArchiveDelete, served<delete_archive>},
    {Command::ArchiveGetByArchivingTable, served<get_archive>},
    {Command::ArchiveGetByHistoryTable, served<get_archive_by_history>},
};

}  // namespace kob::store
