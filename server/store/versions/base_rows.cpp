/*
 * Builds SQL that puts chosen changes of a versioned table into the table's own rows, and gives
 * other code the fragments and helpers for such SQL. write_to_base() first checks that the table
 * takes edits, then lets a BaseWriter count the chosen changes, delete what must go, insert or
 * update what stays, and run the tests that were put off. The order matters, since the later steps
 * rely on the counts and on the rows already deleted. When a statement reports fewer rows than
 * expected, a second query decides whether that is a failure. On the way out, told_with_table()
 * puts the table's name before the message.
 */
#include "server/store/versions/base_rows.h"

#include "base/system/decimal.h"
#include "server/store/session/names.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/tables.h"

namespace kob::store {

std::string names_in_changes(const VersionedTable& table) {
  std::string names;
  for (const ColumnOfTable& column : table.columns)
    if (!column.is_computed && table.has_in_changes(column)) add_to(names, quoted(column.name));
  return names;
}

// Both arguments are aliases in the caller's query. The ids are compared with a plain =, the other
// values through has_same_value(). Columns that the changes lack are left out, so rows that differ
// only there count as the same.
std::string has_same_values(const VersionedTable& table, const std::string& a,
                            const std::string& b) {
  std::string sql = a + "." + quoted(table.row_id) + " = " + b + "." + quoted(table.row_id);
  for (const ColumnOfTable& column : table.columns) {
    const std::string name = "." + quoted(column.name);
    if (!column.is_computed && table.has_in_changes(column))
      sql += " AND " + has_same_value(a + name, b + name);
  }
  return sql;
}

// The caller's query must call the changes `v`, and `w` is taken here. The line is tested for
// both: if a row has changes in states 3 and 7, the one of 7 is chosen, but where the line doesn't
// see 7, it is that of 3.
std::string is_latest(const VersionedTable& table, ToldLine line) {
  const std::string id = quoted(table.row_id);
  return table.sees(line, "v") + " AND NOT EXISTS (SELECT 1 FROM " + table.changes() +
         " w WHERE w." + id + " = v." + id + " AND w.kob_state > v.kob_state AND " +
         table.sees(line, "w") + ")";
}

int32_t refuse_unique(Session& s, const std::u16string& indexes) {
  return s.error(
      GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION, kMisuse,
      u"a row has the same values in several versions, which is not allowed by " + indexes);
}

int32_t told_with_table(Session& s, std::u16string_view table, int32_t status) {
  const std::u16string name = told_name(table) + u": ";
  if (s.database.has_failure()) {
    // The failure is taken out, changed and noted again. The test for the prefix keeps nested
    // calls from naming the table twice.
    Failure failure = s.database.take_failure();
    if (!failure.message.starts_with(name)) failure.message.insert(0, name);
    s.database.note(std::move(failure));
  }
  // The session's message is changed only if it belongs to this very status. Otherwise an older
  // error would be reported as the reason for this one.
  const bool has_reason = status && s.has_failed && s.error_status == status;
  if (!has_reason || s.error_message.starts_with(name)) return status;
  return s.error(status, s.error_number, name + s.error_message);
}

int32_t run_as_user(Session& s, const std::string& sql, const std::vector<double>& moments,
                    int64_t* count) {
  if (moments.empty()) {
    if (int32_t status = s.run(sql.c_str())) return status;
  } else {
    Statement statement = s.database.prepare(sql);
    forget_plan(statement);
    // Parameters count from 1, so moments[0] is ?1.
    for (size_t i = 0; i < moments.size(); ++i) statement.bind(static_cast<int>(i) + 1, moments[i]);
    if (!statement.run()) return s.dbms_error();
  }
  // Written only after success: on failure the caller's count keeps its old value.
  if (count) *count = s.database.num_changed();
  return GXE_SUCCESS;
}

std::vector<int64_t> numbers_as_user(Session& s, const std::string& query) {
  std::vector<int64_t> numbers;
  Statement row = s.database.prepare(query);
  forget_plan(row);
  // No row and a failed query both give an empty list, which alone doesn't tell the caller which
  // it was. Only the first row is read, one number for each column.
  if (!row.step()) return numbers;
  for (int i = 0; i < row.num_columns(); ++i) numbers.push_back(row.number(i));
  return numbers;
}

namespace {

// Fewer rows than there should be have changed. That is nothing as long as all are what they should
// be: a trigger may leave out those that were so before.
int32_t check_rows(Session& s, const VersionedTable& table, const std::string& missed) {
  // The query must have the id as its first column and no LIMIT of its own.
  const std::vector<int64_t> row = numbers_in_table(s, table.registration, missed + " LIMIT 1");
  if (row.empty()) return s.heed(GXE_SUCCESS);
  return s.error(GXE_TABLE_NOT_VERSIONABLE, kMisuse,
                 u"a trigger or a rule of the table keeps row " + decimal(row[0]) + u" as it is");
}

// Of rows with one id, which are there when nothing forbids it, one edit would replace them all.
int32_t check_ids(Session& s, const VersionedTable& table, const std::string& rows) {
  const std::string id = quoted(table.row_id);
  const std::vector<int64_t> row = numbers_in_table(
      s, table.registration,
      "SELECT " + id + " FROM " + rows + " GROUP BY " + id + " HAVING count(*) > 1 LIMIT 1");
  if (row.empty()) return s.heed(GXE_SUCCESS);
  return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                 u"several rows have the id " + decimal(row[0]) +
                     u", since the table has lost its unique index on " + table.row_id);
}

// Puts the changes that a condition chooses into the table itself.
class BaseWriter {
 public:
  // The condition stands in parentheses because other methods append " AND ..." to from_changes_.
  // Without them, an OR in it would let rows past those additions.
  BaseWriter(Session& s, const VersionedTable& table, const std::string& condition)
      : s_(s),
        table_(table),
        name_(stored_table(table.name)),
        id_(quoted(table.row_id)),
        from_changes_(" FROM " + table.changes() + " v WHERE (" + condition + ")"),
        unique_(unique_indexes(s, table.name)),
        has_key_(has_key_of_ids(s, table.name, table.row_id)),
        columns_(names_in_changes(table)),
        has_new_columns_(columns_ != names_of_stored(table.columns)) {}

  int32_t write() {
    if (int32_t status = count()) return status;
    // Stays in scope until the put-off tests have run, so it covers the deleting, the writing and
    // the tests.
    const BaseIsOpen open(s_, table_);
    int32_t status = take_out();
    if (!status && num_there_) status = put_in();
    return status ? status : test_put_off(s_, table_.registration);
  }

 private:
  int32_t count() {
    const std::vector<int64_t> row = numbers_in_table(
        s_, table_.registration,
        "SELECT count(*) AS chosen, count(*) FILTER (WHERE v.kob_gone = 1) AS gone" +
            from_changes_);
    // An aggregate without GROUP BY gives a row even when nothing is chosen, so fewer than two
    // numbers mean a failure. With 10 chosen and 3 gone, 7 are there.
    if (row.size() < 2) return s_.dbms_error();
    num_gone_ = row[1];
    num_there_ = row[0] - num_gone_;
    return GXE_SUCCESS;
  }

  int32_t wait_for_owner() {
    return s_.error(
        GXE_RELEASE_UNSUPPORTED, kMisuse,
        u"the table has new columns, which its versions or branches don't have yet: its "
        u"owner must connect once");
  }

  // Rows that are gone. Two that have changed their values with each other must both be out of the
  // way, too, before one is written. And where other programs have taken the key away, no statement
  // knows which rows are there.
  int32_t take_out() {
    // With 3 rows gone and 7 there, this deletes up to 10 rows if all are taken, or else up to 3.
    // Rows taken out only to be written again would lose what they have in new columns, hence the
    // refusal below.
    const bool takes_all = !has_key_ || !unique_.empty();
    if (takes_all && has_new_columns_) return wait_for_owner();  // nobody else has their values
    const int64_t num_going = takes_all ? num_gone_ + num_there_ : num_gone_;
    if (!num_going) return GXE_SUCCESS;
    const std::string going = name_ + " WHERE " + id_ + " IN (SELECT v." + id_ + from_changes_ +
                              (takes_all ? ")" : " AND v.kob_gone = 1)");
    // Must come before the DELETE, which would remove all rows that share an id, while put_in()
    // writes back just one.
    if (!has_key_)
      if (int32_t status = check_ids(s_, table_, going)) return status;
    int64_t count = 0;
    const int32_t status =
        run_in_table(s_, table_.registration, "DELETE FROM " + going, {}, &count);
    // Too few deleted rows may be harmless, so only those that are gone and yet still in the table
    // are looked for. A row that is there but was kept from deletion shows up in put_in(), if its
    // values differ.
    if (status || count >= num_going) return status;
    // Some were never in the table.
    return check_rows(s_, table_,
                      "SELECT v." + id_ + from_changes_ +
                          " AND v.kob_gone = 1 AND EXISTS (SELECT 1 FROM " + name_ + " d WHERE d." +
                          id_ + " = v." + id_ + ")");
  }

  int32_t put_in() {
    const std::string there = from_changes_ + " AND v.kob_gone = 0";
    int64_t num_updated = 0, count = 0;
    // Where there are new columns, take_out() has already refused tables without a key or with
    // further unique indexes. So rows that exist are still in place: they are updated first,
    // keeping their new columns, and the INSERT adds only the rest.
    int32_t status = has_new_columns_ ? update_rows(&num_updated) : GXE_SUCCESS;
    // With an alias, since a table may be called `excluded`, too.
    if (!status)
      status = run_in_table(s_, table_.registration,
                            "INSERT INTO " + name_ + " AS base (" + columns_ + ") SELECT " +
                                columns_ + there + or_update(),
                            {}, &count);
    count += num_updated;
    if (status && has_new_columns_ && refuses_row(s_.error_number)) return wait_for_owner();
    if (status && s_.error_number == kIsNotUnique)
      return s_.error(GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION, s_.error_number,
                      s_.error_message + u", by the index " + unique_);
    // Updated and inserted rows together should make up all that are there. If 7 are expected and
    // 5 counted, the other 2 are accepted if the table already holds the same values for them.
    if (status || count == num_there_) return status;
    return check_rows(s_, table_,
                      "SELECT v." + id_ + there + " AND NOT EXISTS (SELECT 1 FROM " + name_ +
                          " d WHERE " + has_same_values(table_, "d", "v") + ")");
  }

  // `from` is the alias that the new values come from. The result is empty if the changes share
  // nothing but the id with the table, and both callers must handle that, since SET needs at least
  // one column.
  std::string set_sql(const std::string& from) const {
    std::string set;
    for (const ColumnOfTable& column : table_.columns)
      if (!column.is_computed && !table_.is_row_id(column.name) && table_.has_in_changes(column))
        add_to(set, quoted(column.name) + " = " + from + "." + quoted(column.name));
    return set;
  }

  // By itself, since a new row may need a value in a new column, which these have.
  int32_t update_rows(int64_t* count) {
    const std::string set = set_sql("v");
    if (set.empty()) return GXE_SUCCESS;
    return run_in_table(s_, table_.registration,
                        "UPDATE " + name_ + " AS base SET " + set + " FROM (SELECT " + columns_ +
                            from_changes_ + " AND v.kob_gone = 0) v WHERE base." + id_ + " = v." +
                            id_,
                        {}, count);
  }

  // What becomes of a row that is in the table already.
  std::string or_update() const {
    // ON CONFLICT needs a unique index on the ids to refer to. Without one, NOT EXISTS keeps a
    // second row with the same id out. The text continues the WHERE of put_in(), so it has to
    // begin with AND.
    if (!has_key_ || has_new_columns_)
      return " AND NOT EXISTS (SELECT 1 FROM " + name_ + " d WHERE d." + id_ + " = v." + id_ + ")";
    const std::string set = set_sql("excluded");
    return " ON CONFLICT (" + id_ + ") DO " + (set.empty() ? "NOTHING" : "UPDATE SET " + set);
  }

  Session& s_;
  const VersionedTable& table_;
  const std::string name_, id_, from_changes_;
  const std::u16string unique_;  // the indexes besides that of the ids
  const bool has_key_;
  // Must stay declared before has_new_columns_, which is initialized from it: members are set up
  // in the order of their declaration.
  const std::string columns_;
  const bool has_new_columns_;
  int64_t num_gone_ = 0, num_there_ = 0;
};

int32_t write(Session& s, const VersionedTable& table, const std::string& condition) {
  // Comes before the BaseWriter, whose constructor already asks for the table's indexes.
  if (int32_t status = check_takes_edits(s, table)) return status;
  return BaseWriter(s, table, condition).write();
}

}  // namespace

int32_t write_to_base(Session& s, const VersionedTable& table, const std::string& condition) {
  return told_with_table(s, table.name, write(s, table, condition));
}

}  // namespace kob::store
