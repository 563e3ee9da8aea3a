#include "own/tables/trigger_order.h"

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "own/database/stored_sql.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"
#include "server/store/tables/given_ids.h"

namespace kob::store {
namespace {

// The greater, the sooner it has to run. Those of images change the row, too: it gets a copy.
enum Rank { kClients, kOfImages, kOwn };

Rank rank_of(std::string_view trigger) {
  if (!trigger.starts_with("kob_")) return kClients;
  return trigger.starts_with("kob_raster_") ? kOfImages : kOwn;
}

using Tables = std::set<std::string, LessIgnoringCase>;

Tables tables_with_late_triggers(Session& s) {
  Tables late;
  std::map<std::string, Rank, LessIgnoringCase> greatest;
  Statement row = s.database.prepare(
      "SELECT name, tbl_name FROM main.sqlite_schema WHERE type = 'trigger' ORDER BY rowid");
  while (row.step()) {
    const Rank rank = rank_of(row.bytes(0));
    Rank& before = greatest[std::string(row.bytes(1))];
    if (rank < before) late.emplace(row.bytes(1));
    before = std::max(before, rank);
  }
  return late;
}

// Once behind ON, where it says whose trigger it is.
bool names_its_table_again(std::string_view trigger, std::string_view table) {
  int count = 0;
  for (Tokens token(trigger); token; token.next()) count += is_same_word(unquoted(*token), table);
  return count > 1;
}

}  // namespace

std::vector<std::u16string> tables_changed_unheard(Session& s) {
  const Tables late = tables_with_late_triggers(s);
  Tables changed;
  if (late.empty()) return {};
  Statement row = s.database.prepare(
      "SELECT name, tbl_name, sql FROM main.sqlite_schema WHERE type = 'trigger'");
  while (row.step()) {
    const std::string table(row.bytes(1));
    if (rank_of(row.bytes(0)) == kClients && late.contains(table) &&
        names_its_table_again(row.bytes(2), table))
      changed.insert(table);
  }
  std::vector<std::u16string> names;
  for (const std::string& table : changed) names.push_back(from_utf8(table));
  return names;
}

bool has_late_triggers(Session& s) {
  return !tables_with_late_triggers(s).empty();
}

int32_t run_own_triggers_first(Session& s) {
  const Tables late = tables_with_late_triggers(s);
  if (late.empty()) return s.database.has_failure() ? s.dbms_error() : int32_t{GXE_SUCCESS};
  std::string drop;
  std::vector<std::string> of_images, own;
  Statement row = s.database.prepare(
      "SELECT name, tbl_name, sql FROM main.sqlite_schema WHERE type = 'trigger' ORDER BY rowid");
  while (row.step()) {
    const Rank rank = rank_of(row.bytes(0));
    if (rank == kClients || !late.contains(std::string(row.bytes(1)))) continue;
    drop += "DROP TRIGGER main." + quoted(row.text(0)) + ";";
    (rank == kOwn ? own : of_images).emplace_back(row.bytes(2));
  }
  if (!row.is_done()) return s.dbms_error();
  row.reset();
  int32_t status = s.run(drop.c_str());
  if (!status) status = run_stored(s, of_images);
  return status ? status : run_stored(s, own);
}

}  // namespace kob::store
