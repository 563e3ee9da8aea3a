// What archives know of changes: when the last one was and where, what differs between two moments,
// and the moment that the next one gets.
#include <algorithm>
#include <cmath>

#include "base/system/date.h"
#include "own/database/columns.h"
#include "server/common/records.h"
#include "server/store/layers/extents.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/streams.h"
#include "server/store/versions/archives.h"
#include "server/store/versions/base_rows.h"
#include "server/store/versions/branches.h"

namespace kob::store {

// The last moment of which all changes are known. The present one is too late: a transaction that
// is still open has changed rows before it, and whoever asks for what comes later would miss them.
void begin_archive_differences(Session& s) {
  // The request is a count with so many table names behind it, and the client waits for one answer
  // to all of them.
  const auto count = s.read<int32_t>();
  int32_t status = GXE_SUCCESS;
  // A failure doesn't end the loop: the names left would stay unread and be taken for what comes
  // next. A table that is found doesn't clear the status of an earlier one, so a single table
  // without an archive refuses the whole list.
  for (int32_t i = 0; i < count; ++i)
    if (!archived_table(s, read_table(s))) status = why_not_found(s, GXE_ARCHIVING_DISABLED);
  // The moment goes out only behind a success. A client that gets an error must not wait for a
  // date.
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
  // An entry counts from its first moment up to, but without, its last: one from 10 to 20 is there
  // at 10 and at 19, not at 20. So two entries of a row that follow each other are never both
  // there. The numbered marker stands twice in the text but is bound once.
  const auto there = [&](const std::string& row, int marker) {
    const std::string moment = as_last_date("?" + std::to_string(marker));
    return row + quoted(table.from) + " <= " + moment + " AND " + row + quoted(table.to) + " > " +
           moment;
  };
  // The column of row ids may still have a former name in the history, hence past_column(). The
  // history's own id tells two entries of the same row apart.
  const std::string id = table.past_column(table.row_id), entry = quoted(table.history_id),
                    history = quoted_table(table.history);
  // NOT EXISTS gives rows that had no entry at the other moment. EXISTS gives rows that had
  // another one, so rows that were changed in between: an entry that spans both moments has the
  // same id on both sides and is left out. The last part of the text closes the bracket of the
  // inner SELECT in both cases.
  Statement row =
      s.database.prepare("SELECT a." + id + " FROM " + history + " a WHERE " + has_its_name(table) +
                         there("a.", 1) + " AND " + others + " (SELECT 1 FROM " + history +
                         " b WHERE b." + id + " = a." + id + " AND " + there("b.", 2) +
                         (others == "EXISTS" ? " AND b." + entry + " <> a." + entry + ")" : ")"));
  if (!row.ok()) return s.dbms_error();
  forget_plan(row);
  row.bind(1, at).bind(2, other);
  while (row.step()) ids->push_back(row.number(0));
  // step() gives false at the end as well as after a failure. Only is_done() tells whether the
  // list is complete.
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

}  // namespace

// Three calls of list_rows() make the answer. With the moments 100 and 200, a row that began at
// 150 is in the first list, one that got a new entry at 150 in the second, and one that ended at
// 150 in the third. A row that came and went in between is in none.
void query_archive_differences(Session& s) {
  cursor_of(s);
  const std::u16string name = read_table(s);
  // Both read from the same stream, so their order is that of the request: the earlier moment
  // comes first.
  const double from = read_moment(s), to = read_moment(s);
  // The name may be that of the table or that of its history; the table is tried first. What
  // follows needs the columns as let_read_history() gives them, not as the catalogue lookup does.
  const ArchivedPtr archived = archived_table(s, name),
                    known = archived ? archived : archive_in(s, name),
                    table = known ? let_read_history(s, known) : nullptr;
  std::vector<int64_t> ids[3];
  int32_t status = table ? GXE_SUCCESS : why_not_found(s, GXE_ARCHIVING_DISABLED);
  const OneLook look(s.database);
  if (!status) status = list_rows(s, *table, to, "NOT EXISTS", from, &ids[0]);
  if (!status) status = list_rows(s, *table, to, "EXISTS", from, &ids[1]);
  // Here the moments change places: what was there at the first and is missing at the second has
  // been deleted.
  if (!status) status = list_rows(s, *table, from, "NOT EXISTS", to, &ids[2]);
  s.answer(status);
  for (const std::vector<int64_t>& list : ids) {
    if (status) return;
    // The length is sent for an empty list too, and the ids only when there are some. The client
    // counts on three lengths in this order: new, changed, deleted.
    s.write(static_cast<int64_t>(list.size()));
    if (!list.empty()) s.pass(CH_write_fid_array, list.data(), static_cast<int64_t>(list.size()));
  }
}

// The time of the next change, with which the moment of its transaction begins.
void set_archive_time(Session& s) {
  cursor_of(s);
  const std::u16string table = read_table(s);
  double moment = 0;
  // Read before the table is looked up, so that a refusal leaves nothing of the request behind.
  // This one is a Julian day number already and needs no julian_of().
  s.pass(CH_read_juliandn, &moment);
  if (!archived_table(s, table)) return s.answer(why_not_found(s, GXE_ARCHIVING_DISABLED));
  s.answer(want_moment(s, moment));
}

void get_archive_time(Session& s) {
  cursor_of(s);
  if (!archived_table(s, read_table(s))) return s.answer(why_not_found(s, GXE_ARCHIVING_DISABLED));
  // Nothing is taken here: the clock stays as it is, and another transaction may still get this
  // moment first.
  const double moment = next_moment(s);
  // Down to the whole second, also before 1970, where a cast would round up. 2440588.0 is half a
  // day after the start of 1970 and gives 43200. The Julian number below keeps the milliseconds
  // that the local time loses.
  const auto seconds = static_cast<int64_t>(std::floor((moment - kUnixToJulian) * kSecondsPerDay));
  GX_TM local{};
  GXS_localtime(&seconds, &local);
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_juliandn, moment);
  s.pass(CH_write_date, &local);
}

namespace {

// Also of places that rows have left: a map must draw them anew, too.
int32_t measure_changes(Session& s, const ArchivedTable& table, double since, Extent* extent) {
  // Without a layer there is nothing to measure, and the caller's extent stays empty. This also
  // guards layers[0].
  if (table.layers.empty()) return GXE_SUCCESS;
  // The second of the pair is the layer of the history, from which the shapes are read.
  const LayerPtr layer = layer_by_id(s, table.layers[0].second);
  if (!layer) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  const std::string to = quoted(table.to), later = " > " + as_last_date("?1");
  // Entries count that began or ended after the moment. Those of present rows end at kOpenEnd,
  // which is later than any moment, so without the last condition every present row would count.
  // Since 100, an entry from 90 to 105 counts and one from 105 on does, but not one from 90 that
  // is still open.
  Statement row = s.database.prepare("SELECT " + quoted(view(layer->info.spatial_column)) +
                                     " FROM " + quoted_table(table.history) + " WHERE " +
                                     has_its_name(table) + "(" + quoted(table.from) + later +
                                     " OR (" + to + later + " AND " + to + " < " + kOpenEnd + "))");
  if (!row.ok()) return s.dbms_error();
  row.bind(1, since);
  return measure(s, row, layer, extent);
}

// A flag, and the sides when there are any.
template <class... Sides>
void write_sides(Session& s, bool is_there, Sides... sides) {
  // The sides go out in the order of the arguments, and that is the order in which the client
  // reads them.
  s.write(int32_t{is_there});
  if (is_there) (s.write(sides), ...);
}

}  // namespace

void get_last_edit(Session& s, const TableName& name, int32_t with_extent, double since) {
  if (const VersionedPtr table = multibranch_table(s, name))
    return tell_last_edit(s, *table, with_extent != 0, julian_of(since));
  ArchivedPtr table = archived_table(s, name);
  if (!table) return s.answer(why_not_found(s, GXE_DBMS_UNSUPPORTED));
  table = let_read_history(s, table);
  const OneLook look(s.database);
  const std::string to = quoted(table->to);
  // A deleted row leaves only an end behind, so the latest begin isn't enough. The CASE gives NULL
  // for open entries, which max() passes over. The closing "true" completes the condition that
  // has_its_name() may have begun.
  Statement row = s.database.prepare(
      "SELECT " + as_julian_day("max(" + quoted(table->from) + ")") + ", " +
      as_julian_day("max(CASE WHEN " + to + " < " + kOpenEnd + " THEN " + to + " END)") + " FROM " +
      quoted_table(table->history) + " WHERE " + has_its_name(*table) + "true");
  // An aggregate without GROUP BY gives one row even for an empty history, so no row means a
  // failure.
  if (!row.ok() || !row.step()) return s.answer(s.dbms_error());
  const double last = std::max(row.real(0), row.real(1));  // 0 for none
  row.reset();
  Extent x;
  const int32_t status =
      with_extent ? measure_changes(s, *table, julian_of(since), &x) : GXE_SUCCESS;
  // A table without any entry is told as 0.0, not as the date that ole_of() would make of 0.
  s.answer(status, last ? ole_of(last) : 0.0);
  if (status || !with_extent) return;
  const GX_ENVELOPE& e = x.envelope;
  // Sides are sent only when the least is not above the greatest. Heights and measures share one
  // flag: if either is there, all four numbers go out, and the other pair may be without meaning.
  write_sides(s, e.minx <= e.maxx, e.minx, e.miny, e.maxx, e.maxy);
  write_sides(s, x.min_z <= x.max_z || x.min_m <= x.max_m, x.min_z, x.max_z, x.min_m, x.max_m);
}

// All rows end at the moment, or now.
int32_t truncate_archived(Session& s, const TableName& name, const OptionalNumber& moment) {
  // The wanted moment has to be set before the rows go, since their entries end at the moment of
  // the transaction. A moment that is refused leaves the table as it was.
  const int32_t status = s.whole([&]() -> int32_t {
    keep_table(s, name);
    const ArchivedPtr table = archived_table(s, name);
    if (!table) return why_not_found(s, GXE_DBMS_UNSUPPORTED);
    if (versioned_table(s, name)) return GXE_NOT_ON_MULTIVERSION;
    const int32_t refused = moment.is_given ? want_moment(s, julian_of(moment.value)) : 0;
    return refused ? refused : empty_archived_table(s, *table);
  });
  if (status) forget_wanted_moment(s);  // not for what comes next
  return status;
}

// Functions that take only the session read their arguments from it themselves; the others get
// them as parameters.
const Commands kCommands = {
    {Command::ArchiveDifferencesInit, served<begin_archive_differences>},
    {Command::QueryArchiveDifferences, served<query_archive_differences>},
    {Command::SetArchiveEditTime, served<set_archive_time>},
    {Command::GetArchiveEditTime, served<get_archive_time>},
    {Command::TableLastEditTimeQuery, served<get_last_edit>},
    {Command::NvaTableTruncate, served<truncate_archived>},
};

}  // namespace kob::store
