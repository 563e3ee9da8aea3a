#include "server/store/streams/stream_table.h"

#include <algorithm>
#include <utility>

#include "own/view_expressions.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/streams/cursor.h"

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

// ", row.a, row.b"
std::string columns_sql(const VersionedTable& table, const std::string& row) {
  std::string sql;
  for (const ColumnOfTable& column : table.columns) sql += ", " + row + "." + quoted(column.name);
  return sql;
}

// Does the row with this id exist on a line?
std::string exists_on(const VersionedTable& table, int32_t lines, int which,
                      const std::string& id) {
  const std::string key = quoted(table.row_id);
  return "coalesce((SELECT w.kob_gone = 0 FROM " + table.changes() + " w WHERE w." + key + " = " +
         id + " AND " + table.sees(lines, which, "w") +
         " ORDER BY w.kob_state DESC LIMIT 1), EXISTS (SELECT 1 FROM " + stored_table(table.name) +

         " b WHERE b." + key + " = " + id + "))";
}

}  // namespace

std::string at_state(size_t source) {
  return "kob_at_" + std::to_string(source);
}

namespace {

// `sees` gives the condition that a state is on the line, for a row of the changes. For a stream
// the database may know better how to ask (VersionedTable::is_latest).
template <class Sees>
std::string rows_by(const VersionedTable& table, const std::string& columns_of_changes,
                    const std::string& columns, const std::vector<Window>& windows, Sees&& sees,
                    int32_t stream = 0) {
  const std::string key = quoted(table.row_id), changes = table.changes();
  const auto has_no = [&](const std::string& row, const std::string& later) {
    return "NOT EXISTS (SELECT 1 FROM " + changes + " w WHERE w." + key + " = " + row + later +
           " AND " + sees("w") + ")";
  };
  const Limits changed_rows(windows, &Window::changes, "v", "kob_vid"),
      other_rows(windows, &Window::rows, "p", key);
  // The index of a window has the ids, so that nobody reads rows that are not wanted.
  const bool has_window = !windows.empty();
  const std::string found = "kob_found.id", row = has_window ? found : "p." + key,
                    change = has_window ? found : "v.kob_vid";
  std::string is_latest =
                  sees("v") + " AND " + has_no("v." + key, " AND w.kob_state > v.kob_state"),
              is_unchanged = has_no(row, "");
  if (stream) {
    is_latest = table.is_latest(stream, change, is_latest);
    is_unchanged = table.is_unchanged(stream, row, is_unchanged);
  }
  // The table comes last: SQLite then tells its name and columns as those of the result.
  return std::string(kUntold) + "SELECT " + columns_of_changes + " FROM " + changes + " v" +
         changed_rows.from + " WHERE " + changed_rows.where + is_latest +
         " AND v.kob_gone = 0 UNION ALL " + kTold + "SELECT " + columns + " FROM " +
         stored_table(table.name) + " p" + other_rows.from + " WHERE " + other_rows.where +
         is_unchanged;
}

// For the rows on the line of a stream.
std::string rows_on_line(const VersionedTable& table, int32_t lines, int which,
                         const std::vector<Window>& windows, int32_t stream) {
  const auto columns = [&](const std::string& row) {
    return row + "." + quoted(table.row_id) + " AS " + kRowIdOfOthers + columns_sql(table, row);
  };
  return rows_by(
      table, columns("v"), columns("p"), windows,
      [&](const char* row) { return table.sees(lines, which, row); }, stream);
}

}  // namespace

std::string rows_on_line(const VersionedTable& table, int32_t lines, int which,
                         const std::vector<Window>& windows) {
  return rows_on_line(table, lines, which, windows, 0);
}

std::string rows_of_default(const VersionedTable& table) {
  return rows_by(table, columns_sql(table, "v").substr(2), columns_sql(table, "p").substr(2), {},
                 [](const char* row) { return VersionedTable::default_sees(row); });
}

std::string differing_rows(const VersionedTable& table, int32_t lines, int32_t type,
                           const std::vector<Window>& windows) {
  struct {
    int read;
    bool changed_there, exists_elsewhere;
  } constexpr kTypes[] = {{0, false, false}, {0, false, true},  {0, true, true},
                          {0, true, false},  {1, false, false}, {1, true, false}};
  const auto& t = kTypes[type - 1];
  const std::string row = std::string("r.") + kRowIdOfOthers,
                    changes = "(SELECT w." + quoted(table.row_id) + " FROM " + table.changes() +
                              " w WHERE ";
  return "SELECT * FROM (" + rows_on_line(table, lines, t.read, windows) + ") r WHERE " + row +
         " IN " + changes + table.sees(lines, 2, "w") + ") AND " + row +
         (t.changed_there ? " " : " NOT ") + "IN " + changes + table.sees(lines, 3, "w") +
         ") AND " + (t.exists_elsewhere ? "" : "NOT ") + exists_on(table, lines, 1 - t.read, row);
}

namespace {

// As the table was at the moment of the stream. The table itself comes last with no rows, so that
// SQLite tells its name and columns as those of the result.
std::string rows_at_moment(const ArchivedTable& table, const Cursor& cursor,
                           const std::vector<Window>& windows) {
  const auto columns = [&](const std::string& row) {
    std::string sql = row + quoted(table.row_id) + " AS " + kRowIdOfOthers;
    for (const ColumnOfTable& column : table.columns) sql += ", " + row + quoted(column.name);
    return sql;
  };
  const Limits limits(windows, &Window::rows, "h", quoted(table.history_id));
  const std::string moment = seen_moment(cursor);
  return std::string(kUntold) + "SELECT " + columns("h.") + " FROM " + quoted_table(table.history) +
         " h" + limits.from + " WHERE " + limits.where + "h." + quoted(table.from) +
         " <= " + moment + " AND h." + quoted(table.to) + " > " + moment + " UNION ALL " + kTold +
         "SELECT " + columns("p.") + " FROM " + stored_table(table.name) + " p WHERE false";
}

}  // namespace

std::string OtherRows::select(const Cursor& cursor, const std::vector<Window>& windows) const {
  if (archive) return rows_at_moment(*archive, cursor, windows);
  const int32_t differences =
      versions->has_branches ? cursor.seen.branch_differences : cursor.seen.differences;
  if (differences) return differing_rows(*versions, cursor.id, differences, windows);
  if (!windows.empty()) return rows_on_line(*versions, cursor.id, 0, windows, cursor.id);
  auto& [table, sql] = cursor.sql_of_rows;
  if (table != versions) {
    sql = rows_on_line(*versions, cursor.id, 0, {}, cursor.id);
    table = versions;
  }
  return sql;
}

OtherRows other_rows(Session& s, const Seen& seen, std::u16string_view table) {
  if (seen.is_file()) return {};
  if (VersionedPtr versions = versioned_table(s, table)) {
    const bool is_other = versions->has_branches ? seen.branch || seen.moment : seen.shows_state();
    if (is_other) return {std::move(versions), {}};
  }
  ArchivedPtr archive = seen.moment ? archived_table(s, table) : nullptr;
  if (archive) let_read_history(s, *archive);
  return {{}, std::move(archive)};
}

std::string rows_seen(Session& s, const Cursor& cursor, std::u16string_view table) {
  if (cursor.seen.is_file()) return quoted_table(table);
  const OtherRows others = other_rows(s, cursor.seen, table);
  const auto is_it = [table](const ViewExpression& view) { return is_same_name(view.name, table); };
  if (!others && std::ranges::any_of(view_expressions(s), is_it))
    return "(" + with_states(s, cursor, "SELECT * FROM " + quoted_table(table)) + ") seen";
  if (!others) return quoted_table(table);
  return "(" +
         (others.versions ? rows_on_line(*others.versions, cursor.id, 0, {}, cursor.id)
                          : others.select(cursor)) +
         ") seen";
}

namespace {

// As SQL compares names.
bool mentions(std::string_view text, std::string_view name) {
  const auto is_same = [](char a, char b) { return is_same_word({&a, 1}, {&b, 1}); };
  return std::ranges::search(text, name, is_same).begin() != text.end();
}

}  // namespace

std::string with_states(Session& s, const Cursor& cursor, const std::string& query) {
  if (cursor.seen.is_file()) return query;
  std::string sql;
  const auto add_sql = [&sql](const std::string& expression) {
    // Then the expressions may name each other in any order.
    sql += (sql.empty() ? "WITH RECURSIVE " : ", ") + expression;
  };
  const auto add = [&](const std::string& name, const std::string& rows) {
    add_sql(name + " AS (" + rows + ")");
  };
  std::string own = query;
  const std::vector<Query::Source>& sources = cursor.query.sources;
  for (size_t i = 0; i < sources.size(); ++i) {
    if (!sources[i].others) continue;
    add(at_state(i), sources[i].others.select(cursor, cursor.filters.windows_of(s, i)));
    own = for_expression(std::move(own), sources[i].table);
  }
  // Sub-selects and views see all rows, not those of a window.
  std::string text = own;
  const auto names = [&text](const std::u16string& table) {
    const std::string in_quotes = name_of_expression(table),
                      name = in_quotes.substr(1, in_quotes.size() - 2);
    const bool has_quotes = name.find_first_of("\"`") != name.npos;  // which SQL doubles
    return has_quotes || mentions(text, name);
  };
  std::vector<ViewExpression> views = view_expressions(s);
  std::vector<std::string> shown;
  // One view may show another.
  for (size_t before = views.size() + 1; std::exchange(before, views.size()) != views.size();)
    std::erase_if(views, [&](const ViewExpression& view) {
      if (!names(view.name)) return false;
      for (std::string& other : shown) other = for_expression(std::move(other), view.name);
      shown.push_back(view.sql);
      text += view.sql;
      own = for_expression(std::move(own), view.name);
      return true;
    });
  const auto add_named = [&](const std::u16string& table) {
    if (!names(table)) return;
    // None when the registry can't be read.
    const OtherRows others = other_rows(s, cursor.seen, table);
    if (!others) return;
    add(name_of_expression(table), others.select(cursor));
    own = for_expression(std::move(own), table);
    for (std::string& view : shown) view = for_expression(std::move(view), table);
  };
  const std::vector<VersionedPtr> tables = versioned_tables(s);
  for (const VersionedPtr& table : tables) add_named(table->name);
  if (cursor.seen.moment) {
    for (const std::u16string& table : archived_tables(s))
      if (!versioned_table(s, table)) add_named(table);
  }
  for (const std::string& view : shown) add_sql(view);
  if (sql.empty()) return query;
  Tokens first(own);  // the caller may have expressions of his own
  if (!first.is("WITH")) return sql + " " + own;
  first.next();
  if (first.is("RECURSIVE")) first.next();
  return sql + ", " + own.substr(first.begin());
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

StreamTable::StreamTable(Session& s, const Cursor& cursor, std::u16string_view table)
    : cursor_(cursor),
      name_(table),
      others_(other_rows(s, cursor.seen, table)),
      sql_(others_ ? name_of_expression(table) : quoted_table(table)),
      versions_(others_.versions),
      refusal_(check_branch(s, cursor.seen, table)) {}

std::string StreamTable::with() const {
  return others_ ? "WITH " + sql_ + " AS (" + others_.select(cursor_) + ") " : "";
}

std::string StreamTable::selection(Session& s, const std::string& columns,
                                   const std::string& where) const {
  const std::string query = "SELECT " + columns + " FROM " + sql_ + where;
  // A view may show others.
  return others_ ? with() + for_expression(query, name_) : with_states(s, cursor_, query);
}

std::string StreamTable::state() const {
  return versions_->edited_state(cursor_.id, cursor_.seen.state);
}

// Something must stand between the rows and what is done when they are there.
std::string StreamTable::chosen(const std::string& where) const {
  return where.empty() ? " WHERE true" : for_expression(where, name_);
}

// "(state, gone, columns of the table) SELECT ...", where each of `columns` gets its marker.
std::string StreamTable::row(const std::string& gone,
                             const std::vector<std::string>& columns) const {
  std::string names = "kob_state, kob_gone", values = state() + ", " + gone;
  for (const ColumnOfTable& column : versions_->columns) {
    if (column.is_computed) continue;
    const std::string name = quoted(column.name);
    const auto given = std::ranges::find_if(
        columns, [&](const std::string& c) { return is_same_quoted(c, name); });
    names += ", " + name;
    values +=
        ", " + (given == columns.end() ? name : "?" + std::to_string(given - columns.begin() + 1));
  }
  return "INSERT INTO " + versions_->changes() + " (" + names + ") SELECT " + values + " FROM " +
         sql_;
}

std::string StreamTable::insertion(const std::vector<std::string>& columns,
                                   bool has_callers_id) const {
  std::vector<std::string> markers(columns.size(), "?");
  if (!versions_)
    return "INSERT INTO " + sql_ + " (" + joined(columns) + ") VALUES (" + joined(markers) + ")";
  const std::string into = "INSERT INTO " + versions_->changes() + " (kob_state, kob_gone, " +
                           joined(columns) + ") ",
                    state = this->state() + ", 0";
  for (size_t i = 0; i < markers.size(); ++i) markers[i] = "?" + std::to_string(i + 1);
  if (!has_callers_id) return into + "VALUES (" + state + ", " + joined(markers) + ")";
  const std::string id = quoted(versions_->row_id);
  const auto is_id = [&](const std::string& c) { return is_same_quoted(c, id); };
  const size_t place = std::ranges::find_if(columns, is_id) - columns.begin();
  // A row that was deleted in this state may come again.
  std::string again = "kob_gone = 0";
  for (const ColumnOfTable& column : versions_->columns)
    if (!column.is_computed)
      again += ", " + quoted(column.name) + " = excluded." + quoted(column.name);
  return into + with() + "SELECT " + state + ", " + joined(markers) +
         " WHERE NOT EXISTS (SELECT 1 FROM " + sql_ + " WHERE " + id + " = ?" +
         std::to_string(place + 1) + ") ON CONFLICT (" + id + ", kob_state) DO UPDATE SET " + again;
}

// Sub-selects in a caller's clause may ask other tables, which have the rows that the stream sees,
// too.
std::string StreamTable::whole(Session& s, const std::string& where,
                               const std::string& change) const {
  return mentions(where, "SELECT") ? with_states(s, cursor_, change) : with() + change;
}

std::string StreamTable::update(Session& s, const std::vector<std::string>& columns,
                                const std::vector<std::string>& values,
                                const std::string& where) const {
  std::string set;
  for (size_t i = 0; i < columns.size(); ++i)
    set +=
        (i ? ", " : "") + columns[i] + " = " + (versions_ ? "excluded." + columns[i] : values[i]);
  if (!versions_) return whole(s, where, "UPDATE " + sql_ + " SET " + set + where);
  return whole(s, where,
               row("0", columns) + chosen(where) + " ON CONFLICT (" + quoted(versions_->row_id) +
                   ", kob_state) DO UPDATE SET kob_gone = 0, " + set);
}

std::string StreamTable::deletion(Session& s, const std::string& where) const {
  if (!versions_) return whole(s, where, "DELETE FROM " + sql_ + where);
  return whole(s, where,
               row("1") + chosen(where) + " ON CONFLICT (" + quoted(versions_->row_id) +
                   ", kob_state) DO UPDATE SET kob_gone = 1");
}

int32_t StreamTable::check_change() const {
  return others_.archive ? int32_t{GXE_INVALID_STREAM_OPERATION} : refusal_;
}

int32_t StreamTable::check_update(const std::vector<std::string>& columns) const {
  if (int32_t status = check_change()) return status;
  const std::string id = versions_ ? quoted(versions_->row_id) : "";
  for (const std::string& column : columns)
    if (versions_ && is_same_quoted(column, id)) return GXE_COLUMN_IS_READ_ONLY;
  return GXE_SUCCESS;
}

}  // namespace kob::store
