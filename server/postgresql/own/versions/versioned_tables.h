// Tables with versions: people change them for days without seeing each other's half-done work.
//
// A table of registration 7 has, beside its rows, which are those of the base state, a table kob_v7
// in its schema and of its owner, with one row for each row id and state that changed it:
//
//   kob_state   the state (state_lines.h)
//   kob_gone    1 when the row was deleted there; its values stay
//   ...         the columns of the table, with what it demands of them (followed_columns.h)
//
// A table has either versions or branches (branch_tables.h), whose entries lie in kob_b7 in much
// the same way. What is said here of versions holds for both, if nothing else is said.
//
// Its registration knows it by its number in pg_class, whatever becomes of names and schemas.
// stream_table.h tells how streams read and change the rows as a state has them, states_tables.cpp
// what the database has for that.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_VERSIONED_TABLES_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_VERSIONED_TABLES_H_

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "server/store/tables/columns_of_table.h"
#include "server/store/versions/state_lines.h"
#include "server/store/versions/versions_of_tables.h"

namespace kob::store {

// The condition that a line has a state, which SQL calls so. A sub-select is run once, and not for
// each row. It gives where the line begins and ends to have states (show_lines), so an odd number
// of these places lies up to one that it has: to look through thousands of states for each change
// would take ever longer.
inline std::string sees_state(ToldLine line, const std::string& state) {
  const std::string told = std::to_string(line.stream) + "', '" + std::to_string(line.which) + "'",
                    sees = "\"pg_catalog\".width_bucket(" + state + ", (SELECT kob_line('" + told +
                           "))::bigint[]) & 1 <> 0";
  // What only one of two lines has are mostly its last states, whose changes an index finds. No
  // state lies outside of the bounds. But while PostgreSQL has no statistics it takes few to lie
  // between two, and else would read all changes for each window, for minutes after a large edit.
  const bool is_whole = line.which == kHere.which || line.which == kThere.which;
  const std::string least = is_whole ? "1" : "(SELECT (kob_line('" + told + ")::bigint[])[1])";
  return "(" + state + " BETWEEN " + least + " AND " + std::to_string(INT64_MAX) + " AND " + sees +
         ")";
}
// The same for an entry of a table with branches, whose columns stand behind `row`.
std::string sees_entry(ToldLine line, const std::string& row);
// From now on these lines are those of a stream, or of the command at work (kOfCommand). SQL finds
// them in settings of the session.
int32_t show_lines(Session& s, int32_t stream, const std::shared_ptr<const Lines>& lines);
// As PostgreSQL writes an array.
std::string as_array(const Line& ids);

// What rows that were there before have in a new column, a row of `pg_attribute`: "'5'::integer",
// as a text in SQL. Nothing when nobody can tell, or when the type belongs to somebody whom the
// user doesn't trust.
extern const char* const kFirstValueSql;
// NULL as a column has it, which no domain tests.
std::string nothing_of(std::u16string_view table, std::u16string_view column);

// In place of the row ids, where another program has made these anew and there are edits of rows by
// the former ones, or where names of columns mean other ones in the changes. Changes have no such
// column, so whoever would take one row or column for another is told why he can't
// (Surroundings::unfit).
inline constexpr char16_t kFormerIds[] = u"kob_former_ids";

// So many rows go from states into their table at once.
inline constexpr int64_t kChangesAtOnce = 10'000;

// Has this transaction changed the columns of the table `table_id`, or what they demand?
inline constexpr char kColumnsAreOurs[] =
    "EXISTS (SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = table_id AND "
    "kob_store.kob_is_ours(xmin) UNION ALL SELECT 1 FROM pg_catalog.pg_constraint WHERE conrelid = "
    "table_id AND kob_store.kob_is_ours(xmin))";

struct VersionedTable {
  int32_t registration = 0;
  std::u16string name, row_id;
  std::vector<ColumnOfTable> columns;
  bool has_branches = false;
  std::string changes_sql;
  int64_t id = 0;                              // in pg_class
  std::map<int64_t, std::u16string> places{};  // of the columns that need values
  // Columns that others have added, which the changes don't have before the owner comes: what rows
  // read there that are not in the table.
  std::map<std::u16string, std::string> new_columns{};
  // Columns that others have renamed, with the names that the changes have for them until then.
  std::map<std::u16string, std::u16string> former_names{};
  // The places of columns that others have changed since, as the changes have them
  // (edited_columns.h).
  std::string former_places{};
  int id_bytes = 8;            // of the type of the row ids
  bool hides_rows = false;     // from this user, by row security
  bool refuses_edits = false;  // until the owner comes: the changes would lose some of their values

  const std::string& changes() const { return changes_sql; }
  std::string sees(ToldLine line, const std::string& row = "") const {
    const std::string dot = row.empty() ? "" : row + ".";
    return has_branches ? sees_entry(line, dot) : sees_state(line, dot + "kob_state");
  }
  // The state that a stream edits, for the changes that it makes. It can't be closed until the
  // transaction ends.
  std::string edited_state(int32_t /* stream */, int64_t state) const {
    note_written();
    if (row_id == kFormerIds || refuses_edits)
      return "(SELECT " + to_utf8(kFormerIds) + " FROM " + changes() + " LIMIT 1)";
    const std::string edited = has_branches ? "current_setting('kob.edit')::bigint"
                                            : noted("kob_edited(" + std::to_string(state) + ")");
    return "(SELECT " + edited + " WHERE " + has_columns_sql() + ")";
  }
  // One that gets changes from others.
  std::string written_state(int64_t state) const {
    return "(SELECT " + noted(std::to_string(state)) + ")";
  }
  // Notes, once for a statement, that the state has edits of the table. Others who edit by SQL
  // don't, so a trigger does it for them (edited_states.cpp).
  std::string noted(const std::string& state) const {
    return "kob_store.kob_noted(" + state + ", " + std::to_string(registration) + ")";
  }
  // Fails when another program has changed the columns since the look at them.
  std::string has_columns_sql() const {
    return "kob_has_columns(" + std::to_string(registration) + ", '" + former_places + "')";
  }
  // The condition that the current version of the session has a change: DEFAULT, or what it has
  // chosen by kob.kob_set_current_version().
  static std::string default_sees(const std::string& row) {
    return row + ".kob_state = ANY ((SELECT kob_current_line())::bigint[])";
  }
  // In front of the conditions of a statement that a stream keeps (planned_sizes.h). With
  // `has_states` it also fails when the state that the stream sees has gone: then sees_shown() is
  // enough for its rows.
  std::string fits_plan(int32_t stream, bool has_states) const;
  // Behind a FROM with the table: the statement fails when its name means another one by then,
  // whose rows would come with the changes of this one. PostgreSQL finds out when it plans the
  // statement, and again when somebody has given the table another name, so it costs nothing for
  // each row.
  std::string has_its_name() const;
  // As sees(), without another look whether the state is there, which takes longer than all the
  // rest.
  std::string sees_shown(ToldLine line, const std::string& row) const;
  // Fails when the state that a stream sees has gone. To call kob_line() each time would take a
  // fifth longer. Of a few hundred states PostgreSQL would go through all to find one: so it is
  // asked for the first from there on, which the index has.
  static std::string state_is_there(int32_t stream) {
    const std::string number = std::to_string(stream),
                      state = "(current_setting('kob.states_" + number + "')::bigint[])[1]";
    return "CASE WHEN (SELECT state_id FROM kob_states WHERE state_id >= (SELECT " + state +
           ") ORDER BY state_id LIMIT 1) = " + state + " THEN true ELSE (SELECT kob_line('" +
           number + "', '0')) IS NOT NULL END";
  }
  // PostgreSQL looks for the changes of all rows at once, by the condition `look`. These rows may
  // be all that a statement reads, and so look for the state by themselves.
  std::string is_unchanged(int32_t stream, const std::string& /* row */,
                           const std::string& look) const {
    return has_branches ? look : state_is_there(stream) + " AND " + look;
  }
  std::string is_latest(int32_t /* stream */, const std::string& /* change */,
                        const std::string& look) const {
    return look;
  }
  // A column in a row of the changes, with its name.
  std::string changed_value(const std::string& row, const ColumnOfTable& column) const;
  bool has_in_changes(const ColumnOfTable& column) const {
    return !new_columns.contains(column.name);
  }
  // Besides new ones, which can wait: nobody names them in the changes.
  bool has_former_columns() const { return !former_places.empty() || row_id == kFormerIds; }
  void note_written() const;  // by the session (grown_tables.h)
  // Behind a query whose rows become changes. While there are none PostgreSQL likes to go through
  // all of them for each row, and would find those that the statement itself has made, ever more.
  // So the last row is read before the first one is written. No index has this order.
  std::string all_before_writing() const;
  bool is_row_id(std::u16string_view column) const { return is_same_name(column, row_id); }
  bool may_have_id(int64_t id) const {
    return id_bytes >= 8 || (id < 0 ? ~id : id) >> (8 * id_bytes - 1) == 0;
  }
};

// has_its_name() of the table with this number in pg_class, which a registration needs.
std::string is_still(std::u16string_view name, int64_t id, int32_t registration);
// Its function.
std::string exchanged_tables_sql();
// The tables of states and versions.
std::string states_tables_sql();
std::string states_views_sql();  // in the schema `kob`, for clients

// Gives the changes of tables the columns that these have now. When edits don't fit them a change
// of this session is refused. One of another program can't be: then the edits stay as they are, and
// only who asks for them is told (Surroundings::unfit).
int32_t follow_columns(Session& s, bool* were_behind = nullptr);

// A table that has none of these changes, which an array in SQL names. When it has some, and the
// user may not change it, or would run functions of its owner, then the command fails.
bool is_no_concern(Session& s, const VersionedTable& table, const std::string& changes);
// Before somebody copies these changes they get the columns that another program has given their
// table since, where the owner of the store can do that for its owner. What is known of the table
// is outdated then.
int32_t let_edits_follow(Session& s, const VersionedTable& table, const std::string& changes);
// GXE_TABLE_NOT_VERSIONABLE, with the reason, for a table whose rows can't lie beside it once more:
// these would miss changes, or everybody would see them. `edited_by`: the column of the row ids
// where the server is to write such rows back, empty for a history.
int32_t check_can_copy(Session& s, std::u16string_view table, std::u16string_view edited_by);
// For a stream that would see other rows than those of the table, if this were still the one that
// had its name (replaced_tables.h): the command fails.
void refuse_replaced(Session& s, const Seen& seen, std::u16string_view table);
// The table hides rows from the user, who would see them in what lies beside it: so the command
// fails.
void note_hidden_rows(Session& s, std::u16string_view table);
// A trigger that never runs, with a function of those that see each change of the table. These are
// for whole statements, of which PostgreSQL runs only those of the table that a statement names: so
// one for a table of which this is a part would pass its versions or its history by. With such a
// trigger for rows PostgreSQL lets nobody make it a part.
std::string alone_trigger_sql(const std::string& name, const std::string& table,
                              const std::string& function);
// What the server has made beside the table belongs to whom the table belongs, who may be a role of
// which the user is a member.
int32_t give_to_owner(Session& s, const VersionedTable& table,
                      const std::vector<std::string>& objects);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_VERSIONED_TABLES_H_
