// How often the server's own tables were changed. Clients that keep a list of layers, say, read it
// anew only when the number has become another one, whoever has made the change.
//
// Triggers count. They are made when somebody asks for the first time, and for a table that comes
// later at the next question: before that they would only make every store slower to open.
#include <algorithm>
#include <vector>

#include "own/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

// What clients keep copies of. Pixels, running numbers and logged ids change too often for that.
constexpr const char* kCounted[] = {"kob_layers",         "kob_registry",
                                    "kob_comments",       "kob_columns",
                                    "kob_metadata",       "kob_fulltext",
                                    "kob_locators",       "kob_locator_properties",
                                    "kob_raster_columns", "kob_spatial_references",
                                    "kob_states",         "kob_versions",
                                    "kob_archives",       "kob_storage",
                                    "kob_branches"};

bool is_counted(std::string_view table) {
  return std::ranges::find(kCounted, table) != std::end(kCounted);
}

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

struct Count {
  std::u16string table;
  uint32_t changes;
};

// Only tables that are there have one.
int32_t read_counts(Session& s, std::vector<Count>* counts) {
  if (int32_t status = count_all(s)) return status;
  Statement row = ask_catalogue(s, "SELECT table_name, count FROM kob_changes");
  while (row.ok() && row.step())
    counts->push_back({row.text(0), static_cast<uint32_t>(row.number(1))});
  return why_not_found(s, GXE_SUCCESS);
}

void write(Session& s, uint32_t number) {
  s.pass(CH_write_ulong, number);
}

}  // namespace

// 0 for a table of the server's that is yet to come.
void tell_changes(Session& s, const TableName& table) {
  const auto is_meant = [&](const char* name) { return is_same_name(table, from_utf8(name)); };
  if (std::ranges::none_of(kCounted, is_meant)) return s.answer(GXE_TABLE_NOT_FOUND);
  std::vector<Count> counts;
  const int32_t status = read_counts(s, &counts);
  s.answer(status);
  if (status) return;
  const auto found =
      std::ranges::find_if(counts, [&](const Count& c) { return is_same_name(table, c.table); });
  write(s, found == counts.end() ? 0 : found->changes);
}

void tell_all_changes(Session& s) {
  std::vector<Count> counts;
  const int32_t status = read_counts(s, &counts);
  s.answer(status, static_cast<int32_t>(counts.size()));
  for (const Count& count : counts) {
    if (status) return;
    s.write(count.table.c_str());
    write(s, count.changes);
  }
}

const Commands kCommands = {
    {Command::MVLTableGetTimestamp, served<tell_changes>},
    {Command::MVLTableGetTimestampList, served<tell_all_changes>},
};

}  // namespace kob::store
