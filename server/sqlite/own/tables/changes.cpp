// Triggers count the changes of the server's own tables. They are made when somebody asks for the
// first time, and for a table that comes later at the next question: before that they would only
// make every store slower to open.
#include "own/session/catalogue.h"
#include "server/store/tables/change_counts.h"

namespace kob::store {
namespace {

// Tables that are there without a trigger.
std::vector<std::string> find_uncounted(Session& s) {
  std::vector<std::string> tables;
  Statement row = s.database.prepare(
      "SELECT name FROM sqlite_schema AS t WHERE type = 'table' AND name GLOB 'kob_*' AND NOT "
      "EXISTS (SELECT 1 FROM sqlite_schema WHERE type = 'trigger' AND name = 'kob_count_insert_' "
      "|| t.name)");
  while (row.step())
    if (const std::string name = to_utf8(row.text(0)); is_counted(name)) tables.push_back(name);
  return tables;
}

// The first number is any: had it always the same value, then one that a rollback took away and
// that was made again would look as if nothing had happened in between.
int32_t count(Session& s, const std::string& table) {
  Statement first = s.database.prepare(
      "INSERT INTO kob_changes VALUES (?, 1 + abs(random() % 1000000000)) ON CONFLICT DO UPDATE "
      "SET count = count + 1");
  if (!first.bind(1, std::string_view(table)).run()) return s.dbms_error();
  std::string sql;
  for (const char* event : {"insert", "update", "delete"})
    sql += std::string("CREATE TRIGGER kob_count_") + event + "_" + table + " AFTER " + event +
           " ON " + table + " BEGIN UPDATE kob_changes SET count = count + 1 WHERE table_name = '" +
           table + "'; END;";
  return s.run(sql.c_str());
}

int32_t count_all(Session& s) {
  if (s.database.is_read_only() || find_uncounted(s).empty()) return GXE_SUCCESS;
  return s.alone([&] {
    int32_t status = s.run(
        "CREATE TABLE IF NOT EXISTS kob_changes (table_name TEXT PRIMARY KEY COLLATE NOCASE, "
        "count INTEGER NOT NULL) WITHOUT ROWID");
    // Another session may have made some of them meanwhile.
    for (const std::string& table : status ? std::vector<std::string>() : find_uncounted(s))
      if (!status) status = count(s, table);
    return status;
  });
}

}  // namespace

// Only tables that are there have one.
int32_t read_counts(Session& s, std::vector<ChangeCount>* counts) {
  if (int32_t status = count_all(s)) return status;
  Statement row = ask_catalogue(s, "SELECT table_name, count FROM kob_changes");
  while (row.ok() && row.step())
    counts->push_back({row.text(0), static_cast<uint32_t>(row.number(1))});
  return why_not_found(s, GXE_SUCCESS);
}

}  // namespace kob::store
