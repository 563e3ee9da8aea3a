#include "server/store/streams/stream_table.h"

#include <algorithm>
#include <functional>
#include <map>
#include <utility>

#include "own/tables/fulltext.h"
#include "own/tables/row_key.h"
#include "own/tables/view_expressions.h"
#include "server/store/database/condition.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/streams/named_tables.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

// What limits the rows of a table, or of its changes, to those within windows, by their ids in the
// index. The first window is joined, which is faster than to look for each row in a list, and holds
// exactly; for the others their filters have a look at the shapes.
struct Limits {
  Limits(const std::vector<Window>& windows, std::string Window::*found, const std::string& row,
         const std::string& id) {
    for (const Window& window : windows) {
      const bool is_first = from.empty();
      if (is_first) from = ", " + window.*found + " kob_found";
      where += row + "." + id +
               (is_first ? " = kob_found.id AND (kob_found.is_inside OR kob_in_window(" + row +
                               "." + window.column + window.arguments + ")) AND "
                         : " IN (SELECT id FROM " + window.*found + ") AND ");
    }
  }
  std::string from, where;
};

// ", row.a, row.b", of the table or of its changes.
enum class Of { kTable, kChanges };
std::string columns_sql(const VersionedTable& table, const std::string& row, Of rows) {
  std::string sql;
  for (const ColumnOfTable& column : table.columns)
    sql += ", " + (rows == Of::kTable ? row + "." + quoted(column.name)
                                      : table.changed_value(row, column));
  return sql;
}

// Does the row with this id exist on a line?
std::string exists_on(const VersionedTable& table, ToldLine line, const std::string& id) {
  const std::string key = quoted(table.row_id);
  return "coalesce((SELECT w.kob_gone = 0 FROM " + table.changes() + " w WHERE w." + key + " = " +
         id + " AND " + table.sees(line, "w") +
         " ORDER BY w.kob_state DESC LIMIT 1), EXISTS (SELECT 1 FROM " + stored_table(table.name) +
         " b WHERE b." + key + " = " + id + "))";
}

}  // namespace

std::string at_state(size_t source) {
  return "kob_at_" + std::to_string(source);
}

namespace {

// The rows that are seen by some of a table's changes: those of the last ones, and of the table
// what they leave as it is.
struct RowsByChanges {
  const VersionedTable& table;
  std::string columns_of_changes, columns;  // that are wanted of a change `v`, and of a row `p`
  std::function<std::string(const char* row)> sees;  // the condition that a change is one of them
  std::vector<Window> windows = {};                  // in which rows are wanted
  std::string ids = {};  // a query for those that are wanted; empty for all
  // The changes are those that this stream sees, for which the database may know better how to ask
  // (VersionedTable::is_latest).
  int32_t stream = 0;
  std::string stored = stored_table(table.name);
  // VersionedTable::has_its_name(). A view keeps its table, whatever becomes of the name.
  std::string is_same = {};

  std::string sql() const;

 private:
  // Is no change seen of the row with this id, or none of these?
  std::string has_no_change(const std::string& id, const std::string& which = "") const {
    return "NOT EXISTS (SELECT 1 FROM " + table.changes() + " w WHERE w." + quoted(table.row_id) +
           " = " + id + which + " AND " + sees("w") + ")";
  }
  std::string is_wanted(const std::string& row) const {
    return ids.empty() ? "" : is_among(row + "." + quoted(table.row_id), ids) + " AND ";
  }
};

std::string RowsByChanges::sql() const {
  const std::string key = quoted(table.row_id);
  const Limits changed_rows(windows, &Window::changes, "v", "kob_vid"),
      other_rows(windows, &Window::rows, "p", key);
  std::string is_latest =
      sees("v") + " AND " + has_no_change("v." + key, " AND w.kob_state > v.kob_state");
  // The index of a window has the ids, so that nobody reads rows that are not wanted.
  const std::string found = "kob_found.id", id = windows.empty() ? "p." + key : found;
  std::string is_unchanged = has_no_change(id);
  if (stream) {
    is_latest = table.is_latest(stream, windows.empty() ? "v.kob_vid" : found, is_latest);
    is_unchanged = table.is_unchanged(stream, id, is_unchanged);
  }
  // The table comes last: SQLite then tells its name and columns as those of the result.
  return std::string(kUntold) + "SELECT " + columns_of_changes + " FROM " + table.changes() + " v" +
         changed_rows.from + " WHERE " + (stream ? table.fits_plan(stream, true) : "") +
         changed_rows.where + is_wanted("v") + is_latest + " AND v.kob_gone = 0 UNION ALL " +
         kTold + "SELECT " + columns + " FROM " + stored + " p" + other_rows.from + " WHERE " +
         is_same + other_rows.where + is_wanted("p") + is_unchanged;
}

RowsByChanges rows_seen_on(const VersionedTable& table, ToldLine line,
                           const std::vector<Window>& windows = {}) {
  const auto columns = [&](const std::string& row, Of rows) {
    return row + "." + quoted(table.row_id) + " AS " + kRowIdOfOthers +
           columns_sql(table, row, rows);
  };
  return {.table = table,
          .columns_of_changes = columns("v", Of::kChanges),
          .columns = columns("p", Of::kTable),
          .sees = [&table, line](const char* row) { return table.sees(line, row); },
          .windows = windows,
          .is_same = table.has_its_name()};
}

std::string rows_of_stream(const VersionedTable& table, int32_t stream,
                           const std::vector<Window>& windows = {}) {
  RowsByChanges rows = rows_seen_on(table, kHere.of(stream), windows);
  rows.stream = stream;
  if (stream != kOfCommand)
    rows.sees = [&table, stream](const char* row) {
      return table.sees_shown(kHere.of(stream), row);
    };
  return rows.sql();
}

}  // namespace

std::string rows_on_line(const VersionedTable& table, ToldLine line) {
  return rows_seen_on(table, line).sql();
}

std::string rows_of_default(const VersionedTable& table) {
  const std::string columns = columns_sql(table, "p", Of::kTable).substr(2);
  // The default branch is the table itself.
  if (table.has_branches) return "SELECT " + columns + " FROM " + quoted_table(table.name) + " p";
  return RowsByChanges{.table = table,
                       .columns_of_changes = columns_sql(table, "v", Of::kChanges).substr(2),
                       .columns = columns,
                       .sees = VersionedTable::default_sees,
                       .stored = quoted_table(table.name)}  // of whichever file the view lies in
      .sql();
}

std::string differing_rows(const VersionedTable& table, int32_t stream, int32_t type,
                           const std::vector<Window>& windows) {
  constexpr struct {
    ToldLine read, other;  // whose rows these are, and where they exist or not
    bool changed_there, exists_in_other;
  } kTypes[] = {{kHere, kThere, false, false}, {kHere, kThere, false, true},
                {kHere, kThere, true, true},   {kHere, kThere, true, false},
                {kThere, kHere, false, false}, {kThere, kHere, true, false}};
  const auto& t = kTypes[type - 1];
  const std::string key = quoted(table.row_id), changes = " FROM " + table.changes(),
                    changed = "SELECT w." + key + changes + " w WHERE " +
                              (stream == kOfCommand ? "" : table.fits_plan(stream, false)) +
                              table.sees(kOnlyHere.of(stream), "w") + " AND " +
                              (t.changed_there ? "" : "NOT ") + "EXISTS (SELECT 1" + changes +
                              " o WHERE o." + key + " = w." + key + " AND " +
                              table.sees(kOnlyThere.of(stream), "o") + ")";
  RowsByChanges rows = rows_seen_on(table, t.read.of(stream), windows);
  rows.ids = "SELECT id FROM kob_differing";
  return "WITH kob_differing (id) AS MATERIALIZED (" + changed + ") SELECT * FROM (" + rows.sql() +
         ") r WHERE " + (t.exists_in_other ? "" : "NOT ") +
         exists_on(table, t.other.of(stream), std::string("r.") + kRowIdOfOthers);
}

namespace {

// As the table was at the moment of the stream. The table itself comes last with no rows, so that
// SQLite tells its name and columns as those of the result.
std::string rows_at_moment(const ArchivedTable& table, const Sight& sight,
                           const std::vector<Window>& windows) {
  // Another program may have dropped the ids. The past still has them.
  const bool has_ids = place_of(table.columns, table.row_id) >= 0;
  std::string past = "h." + table.past_column(table.row_id) + " AS " + kRowIdOfOthers,
              present = (has_ids ? "p." + quoted(table.row_id) : "NULL") + " AS " + kRowIdOfOthers;
  for (const ColumnOfTable& column : table.columns) {
    const std::string name = quoted(column.name);
    const auto value = table.new_values.find(column.name);
    past +=
        ", " +
        (value == table.new_values.end() ? "h." + table.past_column(column.name) : value->second) +
        " AS " + name;
    present += ", p." + name;
  }
  const Limits limits(windows, &Window::rows, "h", quoted(table.history_id));
  const std::string moment = seen_moment(sight);
  return std::string(kUntold) + "SELECT " + past + " FROM " + quoted_table(table.history) + " h" +
         limits.from + " WHERE " + has_its_name(table) + limits.where + "h." + quoted(table.from) +
         " <= " + moment + " AND h." + quoted(table.to) + " > " + moment + " UNION ALL " + kTold +
         "SELECT " + present + " FROM " + stored_table(table.name) + " p WHERE false";
}

}  // namespace

std::string OtherRows::select(const Sight& sight, const std::vector<Window>& windows) const {
  if (archive) return rows_at_moment(*archive, sight, windows);
  const int32_t differences =
      versions->has_branches ? sight.seen.branch_differences : sight.seen.differences;
  if (differences) return differing_rows(*versions, sight.stream, differences, windows);
  if (!windows.empty()) return rows_of_stream(*versions, sight.stream, windows);
  auto& [table, sql] = sight.sql_of_rows;
  if (table != versions) {
    sql = rows_of_stream(*versions, sight.stream);
    table = versions;
  }
  return sql;
}

OtherRows other_rows(Session& s, const Seen& seen, std::u16string_view table) {
  if (seen.is_file()) return {};
  if (VersionedPtr versions = versioned_table(s, table)) {
    const bool is_other = versions->has_branches ? seen.branch || seen.moment : seen.shows_state();
    if (is_other) check_hides_none(s, *versions);
    if (is_other) return {std::move(versions), {}};
  }
  ArchivedPtr archive = seen.moment ? archived_table(s, table) : nullptr;
  if (!archive) refuse_replaced(s, seen, table);
  if (archive) archive = let_read_history(s, archive);
  return {{}, std::move(archive)};
}

std::string rows_seen(Session& s, const Sight& sight, std::u16string_view table) {
  if (sight.seen.is_file()) return quoted_table(table);
  const OtherRows others = other_rows(s, sight.seen, table);
  if (others)
    return "(" +
           (others.versions ? rows_of_stream(*others.versions, sight.stream)
                            : others.select(sight)) +
           ") seen";
  const std::string query = "SELECT * FROM " + quoted_table(table),
                    seen = with_states(s, sight, query);
  return seen == query ? quoted_table(table) : "(" + seen + ") seen";
}

namespace {

// Table expressions in front of a statement.
//
// The database finds a name without a schema among them first, and an alias or an expression of the
// caller's own before that. So a table has one with its bare name only where that means this very
// table. One that is named with its schema is called by a name that nobody else has.
class TableExpressions {
 public:
  TableExpressions(Session& s, const Sight& sight, const std::vector<Source>& sources)
      : session_(s), sight_(sight), sources_(sources) {}

  void add(const std::string& name, const std::string& rows) {
    sql_ += (sql_.empty() ? "WITH RECURSIVE " : ", ") + name + rows;  // they may come in any order
  }
  // A text, as it asks for other rows than those of the file. Adds what it needs for that. Of a
  // view one must know whether it does.
  std::string take(const std::string& text, bool* view_has_others = nullptr) {
    std::string sql;
    size_t copied = 0;
    for (const NamedTable& named : tables_in(text)) {
      if (named.table.starts_with("kob_")) continue;
      const std::u16string table = known_name(table_in_sql(named.schema, named.table)),
                           searched = searched_table(session_, table);
      const bool asks_words = !searched.empty() && has_other_rows(known_name(searched));
      if (!asks_words && (table.empty() || !has_other_rows(table))) continue;
      if (view_has_others) *view_has_others = true;
      sql.append(text, copied, named.begin - copied);
      copied = named.end;
      sql += asks_words
                 ? search_among(session_, searched, own_name(known_name(searched)), text, &copied)
                 : called_by(text, named, table, view_has_others != nullptr);
    }
    return sql.append(text, copied);
  }
  std::string before(const std::string& statement) const {
    return sql_.empty() ? statement : with_expressions(sql_, statement);
  }

 private:
  struct Known {
    size_t number;
    std::string rows;  // " AS (SELECT ...)", or nothing for those of the file
    std::vector<std::string> names;
  };

  bool has_other_rows(const std::u16string& table) {
    if (const auto known = known_.find(table); known != known_.end())
      return !known->second.rows.empty();
    known_[table].number = known_.size();
    std::string rows;
    // Sub-selects and views see all rows, not those of a window.
    if (const OtherRows others = other_rows(session_, sight_.seen, table)) {
      rows = " AS (" + others.select(sight_) + ")";
    } else {
      bool has_others = false;
      // Whoever looks at the tables in its text may learn that they have other names by now.
      for (std::string text; text != view_expression(session_, table);) {
        text = view_expression(session_, table);
        has_others = false;
        rows = take(text, &has_others);
      }
      if (!has_others) rows.clear();  // who may read the view needs no right on what it shows
    }
    known_[table].rows = std::move(rows);
    return !known_[table].rows.empty();
  }
  // What stands in the place of a name, to mean the rows that the stream sees.
  std::string called_by(const std::string& text, const NamedTable& named,
                        const std::u16string& table, bool is_in_view) {
    const std::string bare = name_of_expression(table),
                      called = is_in_view ? bare : name_in_statement(table);
    if (named.use == NamedTable::kColumn) return called;
    if (!named.schema.empty() || called != bare)
      return own_name(table) + (named.wants_alias ? " AS " + called : "");
    add_once(table, bare);
    return text.substr(named.begin, named.end - named.begin);
  }
  // A text may write one name with other capitals each time.
  std::u16string known_name(const std::u16string& table) const {
    for (const auto& [name, known] : known_)
      if (is_same_name(name, table)) return name;
    return table;
  }
  // A name of its rows that nobody else has.
  std::string own_name(const std::u16string& table) {
    const std::string name = "kob_rows_" + std::to_string(known_.find(table)->second.number);
    add_once(table, name);
    return name;
  }
  // Without an alias.
  std::string name_in_statement(const std::u16string& table) const {
    for (size_t i = 0; i < sources_.size(); ++i)
      if (sources_[i].name == at_state(i) && is_same_name(sources_[i].table, table))
        return sources_[i].name;
    return name_of_expression(table);
  }
  void add_once(const std::u16string& table, const std::string& name) {
    Known& known = known_[table];
    if (std::ranges::count(known.names, name)) return;
    known.names.push_back(name);
    add(name, known.rows);
  }

  Session& session_;
  const Sight& sight_;
  const std::vector<Source>& sources_;
  std::string sql_;
  std::map<std::u16string, Known> known_;
};

}  // namespace

std::string with_states(Session& s, const Sight& sight, const std::string& query,
                        const std::vector<Source>& sources) {
  if (sight.seen.is_file()) return query;
  TableExpressions expressions(s, sight, sources);
  for (size_t i = 0; i < sources.size(); ++i)
    if (const OtherRows& others = sources[i].others)
      expressions.add(at_state(i), " AS (" + others.select(sight, sources[i].windows) + ")");
  const std::string sql = expressions.take(query);
  return expressions.before(sql);
}

namespace {

// Changes of a table with branches: in which one does the stream show it, and the session edit it?
int32_t check_branch(Session& s, const Seen& seen, std::u16string_view table) {
  const BranchSession& session = s.branch;
  if ((!session.is_set && seen.is_file()) || !multibranch_table(s, table)) return GXE_SUCCESS;
  // Whoever sees older rows than others would write old values over newer ones.
  const bool is_past = seen.branch ? seen.until || seen.ancestor != session.ancestor : seen.moment;
  const bool is_edited = session.is_set ? session.edits && session.id == seen.branch : !seen.branch;
  if (!is_edited) return GXE_NO_BRANCH_SESSION;
  return is_past || seen.branch_differences ? GXE_INVALID_STREAM_OPERATION : GXE_SUCCESS;
}

}  // namespace

StreamTable::StreamTable(Session& s, const Sight& sight, std::u16string_view table)
    : sight_(sight),
      name_(table),
      others_(other_rows(s, sight.seen, table)),
      sql_(others_ ? name_of_expression(table) : quoted_table(table)),
      rows_(others_ ? at_state(0) + " AS " + sql_ : sql_),
      versions_(others_.versions),
      refusal_(s.database.has_failure() ? GXE_FAILED : check_branch(s, sight.seen, table)) {}

// An UPDATE or DELETE knows no order and no limit, so the rows are chosen first. By their places,
// not their ids: what somebody else has changed meanwhile may not meet the condition any more.
std::string where_to_change(Session& s, std::u16string_view table, const Condition& condition) {
  if (condition.tail().empty()) return condition.where();
  const std::string name = quoted_table(table), where = condition.where() + condition.tail();
  if (kLimitsChangesOfViews) {
    const std::optional<Relation> relation = find_relation(s, table);
    if (relation && relation->is_view) return where;
  }
  const std::string place = place_of_rows(s, table, name);
  return " WHERE " + place + " IN (SELECT " + place + " FROM " + name + where + ")";
}

std::string StreamTable::where(Session& s, const Condition& condition) const {
  if (!versions_) return where_to_change(s, name_, condition);
  if (condition.tail().empty()) return condition.where();
  // They become edits in an order of their own (chosen()).
  const std::string id = quoted(versions_->row_id);
  return " WHERE " + id + " IN (SELECT " + id + " FROM " + rows_ + condition.where() +
         condition.tail() + ")";
}

// An edit takes the whole row along, and would lose the value of a column that is newer than its
// text. So it asks for an expression without rows, which is an error once the table has more
// columns: each SELECT of a UNION needs as many.
constexpr char kAllColumns[] = "kob_all_columns";
static std::string all_columns_sql(const VersionedTable& table) {
  std::string columns;
  for (size_t i = 0; i < table.columns.size(); ++i) columns += i ? ", NULL" : "NULL";
  return " AS (SELECT * FROM " + stored_table(table.name) + " WHERE false UNION ALL SELECT " +
         columns + " WHERE false)";
}
static std::string if_these_are_all(const std::string& gone) {
  return std::string("CASE WHEN EXISTS (SELECT 1 FROM ") + kAllColumns + ") THEN NULL ELSE " +
         gone + " END";
}

// Sub-selects in a caller's clause may ask other tables, which have the rows that the stream sees,
// too.
std::string StreamTable::whole(Session& s, const std::string& statement, bool is_edit) const {
  if (sight_.seen.is_file()) return statement;
  const std::vector<Source> none;
  TableExpressions expressions(s, sight_, none);
  if (others_) expressions.add(at_state(0), " AS (" + others_.select(sight_) + ")");
  if (is_edit) expressions.add(kAllColumns, all_columns_sql(*versions_));
  const std::string sql = expressions.take(statement);
  return expressions.before(sql);
}

std::string StreamTable::selection(Session& s, const std::string& columns,
                                   const std::string& where) const {
  return whole(s, "SELECT " + columns + " FROM " + rows_ + where);
}

std::string StreamTable::state() const {
  return versions_->edited_state(sight_.stream, sight_.seen.state);
}

// Something must stand between the rows and what is done when they are there.
std::string StreamTable::chosen(const std::string& where) const {
  return (where.empty() ? " WHERE true" : where) + versions_->all_before_writing();
}

// "(state, gone, columns of the table) SELECT ...", where each of `columns` gets its value.
std::string StreamTable::row(const std::string& gone, const std::vector<std::string>& columns,
                             const std::vector<std::string>& values_of_columns) const {
  std::string names = "kob_state, kob_gone", values = state() + ", " + if_these_are_all(gone);
  for (const ColumnOfTable& column : versions_->columns) {
    if (column.is_computed) continue;
    const std::string name = quoted(column.name);
    const auto given = std::ranges::find_if(
        columns, [&](const std::string& c) { return is_same_quoted(c, name); });
    if (given == columns.end() && !versions_->has_in_changes(column)) continue;
    names += ", " + name;
    values += ", " + (given == columns.end() ? name : values_of_columns[given - columns.begin()]);
  }
  return "INSERT INTO " + versions_->changes() + " (" + names + ") SELECT " + values + " FROM " +
         rows_;
}

std::string StreamTable::insertion(const std::vector<std::string>& columns,
                                   bool has_callers_id) const {
  std::vector<std::string> markers(columns.size(), "?");
  if (!versions_)
    return "INSERT INTO " + sql_ + " (" + joined(columns) + ") VALUES (" + joined(markers) + ")";
  const std::string into = "INSERT INTO " + versions_->changes() + " (kob_state, kob_gone, " +
                           joined(columns) + ") ",
                    state = this->state() + ", ";
  for (size_t i = 0; i < markers.size(); ++i) markers[i] = "?" + std::to_string(i + 1);
  if (!has_callers_id) return into + "VALUES (" + state + "0, " + joined(markers) + ")";
  const std::string id = quoted(versions_->row_id);
  const auto is_id = [&](const std::string& c) { return is_same_quoted(c, id); };
  const size_t place = std::ranges::find_if(columns, is_id) - columns.begin();
  // A row that was deleted in this state may come again.
  std::string again = "kob_gone = 0";
  for (const ColumnOfTable& column : versions_->columns)
    if (!column.is_computed && versions_->has_in_changes(column))
      again += ", " + quoted(column.name) + " = excluded." + quoted(column.name);
  return into + "WITH " + at_state(0) + " AS (" + others_.select(sight_) + "), " + kAllColumns +
         all_columns_sql(*versions_) + " SELECT " + state + if_these_are_all("0") + ", " +
         joined(markers) + " WHERE NOT EXISTS (SELECT 1 FROM " + rows_ + " WHERE " + id + " = ?" +
         std::to_string(place + 1) + ") ON CONFLICT (" + id + ", kob_state) DO UPDATE SET " + again;
}

std::string StreamTable::update(Session& s, const std::vector<std::string>& columns,
                                const std::vector<std::string>& values,
                                const std::string& where) const {
  std::string set;
  for (size_t i = 0; i < columns.size(); ++i)
    set +=
        (i ? ", " : "") + columns[i] + " = " + (versions_ ? "excluded." + columns[i] : values[i]);
  if (!versions_) return whole(s, "UPDATE " + sql_ + " SET " + set + where);
  return whole(s,
               row("0", columns, values) + chosen(where) + " ON CONFLICT (" +
                   quoted(versions_->row_id) + ", kob_state) DO UPDATE SET kob_gone = 0, " + set,
               true);
}

std::string StreamTable::deletion(Session& s, const std::string& where) const {
  if (!versions_) return whole(s, "DELETE FROM " + sql_ + where);
  return whole(s,
               row("1") + chosen(where) + " ON CONFLICT (" + quoted(versions_->row_id) +
                   ", kob_state) DO UPDATE SET kob_gone = 1",
               true);
}

std::string StreamTable::question_for_columns(Session& s) const {
  return whole(s, std::string("SELECT 1 FROM ") + kAllColumns, true);
}

bool StreamTable::is_outdated(Session& s) const {
  return versions_ && StreamTable(s, sight_, name_).deletion(s, "") != deletion(s, "");
}

int32_t StreamTable::check_change(Session& s) const {
  if (others_.archive) return GXE_INVALID_STREAM_OPERATION;
  if (refusal_ || versions_ || !has_states(s) || !multiversion_table(s, name_)) return refusal_;
  if (!s.database.prepare("SELECT 1 FROM kob_states LIMIT 1").step()) return GXE_SUCCESS;
  return s.error(GXE_STREAM_HAS_NO_STATE, kMisuse,
                 u"kob: a state must be set: " + name_ +
                     u" has versions, so its rows are changed by GX_stream_set_state64, or by "
                     u"anybody after GX_registration_make_single_version");
}

int32_t StreamTable::check_update(Session& s, const std::vector<std::string>& columns) const {
  if (int32_t status = check_change(s)) return status;
  const std::string id = versions_ ? quoted(versions_->row_id) : "";
  for (const std::string& column : columns)
    if (versions_ && is_same_quoted(column, id)) return GXE_COLUMN_IS_READ_ONLY;
  return GXE_SUCCESS;
}

}  // namespace kob::store
