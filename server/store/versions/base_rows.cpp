#include "server/store/versions/base_rows.h"

#include "server/store/session/names.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/tables.h"

namespace kob::store {

std::string has_same_values(const VersionedTable& table, const std::string& a,
                            const std::string& b) {
  std::string sql = a + "." + quoted(table.row_id) + " = " + b + "." + quoted(table.row_id);
  for (const ColumnOfTable& column : table.columns) {
    const std::string name = "." + quoted(column.name);
    if (!column.is_computed) sql += " AND " + has_same_value(a + name, b + name);
  }
  return sql;
}

int32_t refuse_unique(Session& s, const std::u16string& indexes) {
  return s.error(
      GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION, kMisuse,
      u"a row has the same values in several versions, which is not allowed by " + indexes);
}

int32_t told_with_table(Session& s, std::u16string_view table, int32_t status) {
  const std::u16string name = told_name(table) + u": ";
  if (s.database.has_failure()) {
    Failure failure = s.database.take_failure();
    if (!failure.message.starts_with(name)) failure.message.insert(0, name);
    s.database.note(std::move(failure));
  }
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
    for (size_t i = 0; i < moments.size(); ++i) statement.bind(static_cast<int>(i) + 1, moments[i]);
    if (!statement.run()) return s.dbms_error();
  }
  if (count) *count = s.database.num_changed();
  return GXE_SUCCESS;
}

std::vector<int64_t> numbers_as_user(Session& s, const std::string& query) {
  std::vector<int64_t> numbers;
  Statement row = s.database.prepare(query);
  if (!row.step()) return numbers;
  for (int i = 0; i < row.num_columns(); ++i) numbers.push_back(row.number(i));
  return numbers;
}

namespace {

// Fewer rows than there should be have changed. That is nothing as long as all are what they should
// be: a trigger may leave out those that were so before.
int32_t check_rows(Session& s, const VersionedTable& table, const std::string& missed) {
  const std::vector<int64_t> row = numbers_in_table(s, table.registration, missed + " LIMIT 1");
  if (row.empty()) return s.heed(GXE_SUCCESS);
  return s.error(GXE_TABLE_NOT_VERSIONABLE, kMisuse,
                 u"a trigger or a rule of the table keeps row " +
                     from_utf8(std::to_string(row[0])) + u" as it is");
}

// Of rows with one id, which are there when nothing forbids it, one edit would replace them all.
int32_t check_ids(Session& s, const VersionedTable& table, const std::string& rows) {
  const std::string id = quoted(table.row_id);
  const std::vector<int64_t> row = numbers_in_table(
      s, table.registration,
      "SELECT " + id + " FROM " + rows + " GROUP BY " + id + " HAVING count(*) > 1 LIMIT 1");
  if (row.empty()) return s.heed(GXE_SUCCESS);
  return s.error(GXE_INVALID_ROW_ID_COLUMN, kMisuse,
                 u"several rows have the id " + from_utf8(std::to_string(row[0])) +
                     u", since the table has lost its unique index on " + table.row_id);
}

struct Chosen {
  int64_t there = 0, gone = 0;
};
int32_t count_rows(Session& s, const VersionedTable& table, const std::string& condition,
                   Chosen* chosen) {
  const std::vector<int64_t> row = numbers_in_table(
      s, table.registration,
      "SELECT count(*) AS chosen, count(*) FILTER (WHERE v.kob_gone = 1) AS gone FROM " +
          table.changes() + " v WHERE " + condition);
  if (row.size() < 2) return s.dbms_error();
  *chosen = {row[0] - row[1], row[1]};
  return GXE_SUCCESS;
}

int32_t write(Session& s, const VersionedTable& table, const std::string& condition) {
  Chosen chosen;
  if (int32_t status = check_takes_edits(s, table)) return status;
  if (int32_t status = count_rows(s, table, condition, &chosen)) return status;
  const BaseIsOpen open(s, table);
  const std::u16string unique = unique_indexes(s, table.name);
  const std::string name = stored_table(table.name), id = quoted(table.row_id),
                    columns = names_of_stored(table.columns),
                    changes = " FROM " + table.changes() + " v WHERE (" + condition +
                              ") AND v.kob_gone = ";
  // Two rows that have changed their values with each other must both be out of the way first. And
  // where other programs have taken the key away, no statement knows which rows are there.
  const bool has_key = has_key_of_ids(s, table.name, table.row_id),
             goes_whole = !has_key || !unique.empty();
  const int64_t num_going = goes_whole ? chosen.gone + chosen.there : chosen.gone;
  if (num_going) {
    const std::string going =
        " WHERE " + id + " IN (SELECT v." + id + changes + (goes_whole ? "v.kob_gone)" : "1)");
    if (!has_key)
      if (int32_t status = check_ids(s, table, name + going)) return status;
    int64_t count = 0;
    int32_t status = run_in_table(s, table.registration, "DELETE FROM " + name + going, {}, &count);
    if (!status && count < num_going)  // some were never in the table
      status = check_rows(s, table,
                          "SELECT v." + id + changes + "1 AND EXISTS (SELECT 1 FROM " + name +
                              " d WHERE d." + id + " = v." + id + ")");
    if (status) return status;
  }
  if (!chosen.there) return GXE_SUCCESS;
  std::string set;
  for (const ColumnOfTable& column : table.columns)
    if (!column.is_computed && !table.is_row_id(column.name))
      add_to(set, quoted(column.name) + " = excluded." + quoted(column.name));
  const std::string unless_there =
      has_key ? " ON CONFLICT (" + id + ") DO " + (set.empty() ? "NOTHING" : "UPDATE SET " + set)
              : " AND NOT EXISTS (SELECT 1 FROM " + name + " d WHERE d." + id + " = v." + id + ")";
  // With an alias, since a table may be called `excluded`, too.
  int64_t count = 0;
  const int32_t status = run_in_table(s, table.registration,
                                      "INSERT INTO " + name + " AS base (" + columns + ") SELECT " +
                                          columns + changes + "0" + unless_there,
                                      {}, &count);
  if (status && s.error_number == kIsNotUnique)
    return s.error(GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION, s.error_number,
                   s.error_message + u", by the index " + unique);
  if (status || count == chosen.there) return status;
  return check_rows(s, table,
                    "SELECT v." + id + changes + "0 AND NOT EXISTS (SELECT 1 FROM " + name +
                        " d WHERE " + has_same_values(table, "d", "v") + ")");
}

}  // namespace

int32_t write_to_base(Session& s, const VersionedTable& table, const std::string& condition) {
  return told_with_table(s, table.name, write(s, table, condition));
}

}  // namespace kob::store
