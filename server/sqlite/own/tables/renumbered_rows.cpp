#include "own/tables/renumbered_rows.h"

#include "base/protocol/metadata_record.h"
#include "base/protocol/registration_record.h"
#include "own/layers/layer_index.h"
#include "server/store/session/catalogue.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

// Has the table of an entry a column with the numbers of its rows?
constexpr char kKeepsNumbers[] =
    "(SELECT count(*) = 1 AND max(type) = 'INTEGER' COLLATE NOCASE FROM "
    "pragma_table_info(table_name) WHERE pk)";

// Of log files.
std::string lists_former_numbers() {
  const auto flag = [](int64_t bits) { return std::to_string(bits); };
  return "table_name <> '' AND flags & " + flag(log_flag::kUserColumn | log_flag::kUuidColumn) +
         " = 0 AND NOT " + kKeepsNumbers +
         " AND table_name NOT IN (SELECT table_name FROM kob_registry WHERE object_flags & " +
         flag(registration_flag::kRowId) + ")";
}

}  // namespace

bool are_rows_renumbered(Session& s) {
  return s.database.prepare("SELECT 1 FROM kob_row_numbers WHERE rowid <> number").step();
}

std::vector<std::u16string> renumbered_tables(Session& s) {
  std::vector<std::u16string> tables;
  Statement row = s.database.prepare(
      std::string("SELECT table_name FROM (SELECT table_name FROM kob_layers UNION SELECT "
                  "table_name FROM kob_fulltext) WHERE NOT ") +
      kKeepsNumbers);
  while (row.step()) tables.push_back(row.text(0));
  return tables;
}

int32_t settle_row_numbers(Session& s) {
  const int32_t status =
      change_catalogue(s, "DELETE FROM kob_logfiles WHERE " + lists_former_numbers());
  return status ? status : s.run("UPDATE kob_row_numbers SET rowid = number WHERE rowid <> number");
}

int32_t hide_former_numbers(Session& s) {
  std::string sql;
  for (const std::u16string& table : renumbered_tables(s))
    for (const LayerPtr& layer : layers_of(s, table))
      if (has_spatial_index(*layer)) sql += hide_index_sql(*layer);
  sql += std::string(
             "CREATE TEMP VIEW kob_fulltext AS SELECT rowid, * FROM main.kob_fulltext WHERE ") +
         kKeepsNumbers + ";";
  if (exists(s, u"kob_logfiles"))
    sql += "CREATE TEMP VIEW kob_logfiles AS SELECT * FROM main.kob_logfiles WHERE NOT (" +
           lists_former_numbers() + ");";
  return s.run(sql.c_str());
}

}  // namespace kob::store
