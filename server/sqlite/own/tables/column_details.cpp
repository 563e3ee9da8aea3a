#include "server/store/tables/column_details.h"

#include "own/sql/standard_forms.h"
#include "own/tables/table_definition.h"

namespace kob::store {

// The rows come in the order of cid, so a column's place in the result is its cid. mark_unique
// relies on that.
std::vector<ColumnDetails> declared_details(Session& s, std::u16string_view table) {
  std::vector<ColumnDetails> columns;
  TableDefinition definition;
  const bool has_text = find_definition(s, table, &definition) == GXE_SUCCESS;
  Statement row =
      s.database.prepare("SELECT dflt_value, hidden FROM pragma_table_xinfo(?) ORDER BY cid");
  row.bind(1, table);
  while (row.step()) {
    ColumnDetails& column = columns.emplace_back();
    column.default_value = row.text(0);
    // 2 and 3 stand for computed columns, virtual and stored.
    if (row.number(1) >= 2 && has_text && columns.size() <= definition.parts.size())
      column.expression = from_utf8(expression_of(definition.parts[columns.size() - 1]));
  }
  // An index on an expression has a negative cid, which as a size_t lies beyond the end and is
  // passed over.
  const auto mark_unique = [&columns](int64_t place) {  // there may be none that could be read
    if (static_cast<size_t>(place) < columns.size())
      columns[static_cast<size_t>(place)].is_unique = true;
  };
  // A partial index says nothing about the rows outside its condition.
  Statement unique = s.database.prepare(
      "SELECT cid FROM pragma_index_list(?) i, pragma_index_info(i.name) WHERE i.\"unique\" AND "
      "NOT i.partial AND (SELECT count(*) FROM pragma_index_info(i.name)) = 1");
  unique.bind(1, table);
  while (unique.step()) mark_unique(unique.number(0));
  // The row ids are a key without an index.
  Statement key =
      s.database.prepare("SELECT max(cid) FROM pragma_table_xinfo(?) WHERE pk HAVING count(*) = 1");
  // A key of several columns makes none of them unique alone, so HAVING leaves no row.
  if (key.bind(1, table).step()) mark_unique(key.number(0));
  return columns;
}

// SQLite looks at it with each row that needs it, and not before. Other programs, too, write rows.
int32_t fit_default(Session& s, std::string* expression) {
  // The expression is reworded inside a whole statement, whose two ends are then cut off again.
  // The view is never made.
  const std::string before = "CREATE VIEW kob_default AS SELECT ", behind = " AS value";
  Wording wording = without_standard_forms(before + *expression + behind);
  if (wording.refused) return s.dbms_error(std::move(wording.refused));
  if (!wording.sql.empty())
    *expression =
        wording.sql.substr(before.size(), wording.sql.size() - before.size() - behind.size());
  return s.database.prepare("SELECT " + *expression).ok() ? GXE_SUCCESS : s.dbms_error();
}

// In the order of the key: PRIMARY KEY (b, a) gives b, then a.
Key primary_key(Session& s, std::u16string_view table) {
  Key key;
  Statement row = s.database.prepare("SELECT name FROM pragma_table_info(?) WHERE pk ORDER BY pk");
  row.bind(1, table);
  while (row.step()) key.columns.push_back(row.text(0));
  TableDefinition definition;
  if (!key.columns.empty() && !find_definition(s, table, &definition))
    key.name = name_of_key(definition);
  return key;
}

}  // namespace kob::store
