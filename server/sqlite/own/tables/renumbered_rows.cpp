#include "own/tables/renumbered_rows.h"

namespace kob::store {

bool are_rows_renumbered(Session& s) {
  return s.database.prepare("SELECT 1 FROM kob_row_numbers WHERE rowid <> number").step();
}

std::vector<std::u16string> renumbered_tables(Session& s) {
  std::vector<std::u16string> tables;
  Statement row = s.database.prepare(
      "SELECT table_name FROM (SELECT table_name FROM kob_layers UNION SELECT table_name FROM "
      "kob_fulltext) WHERE NOT (SELECT count(*) = 1 AND max(type) = 'INTEGER' COLLATE NOCASE FROM "
      "pragma_table_info(table_name) WHERE pk)");
  while (row.step()) tables.push_back(row.text(0));
  return tables;
}

int32_t settle_row_numbers(Session& s) {
  return s.run("UPDATE kob_row_numbers SET rowid = number WHERE rowid <> number");
}

}  // namespace kob::store
