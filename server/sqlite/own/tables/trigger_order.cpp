#include "own/tables/trigger_order.h"

#include <algorithm>

#include "own/database/stored_sql.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

// The greater, the sooner it has to run. Those of images change the row, too: it gets a copy.
enum Rank { kClients, kOfImages, kOwn };

Rank rank_of(std::string_view trigger) {
  if (!trigger.starts_with("kob_")) return kClients;
  return trigger.starts_with("kob_raster_") ? kOfImages : kOwn;
}

// What a trigger on `table` may have done to rows of late tables. It names its own once, behind ON.
void add_changed(std::string_view trigger, const std::string& table, const TableNames& late,
                 TableNames* changed) {
  bool has_named_own = false, is_behind_bracket = false;
  for (Tokens token(trigger); token; token.next()) {
    // RAISE(IGNORE) keeps the row from all triggers behind this one.
    if (is_behind_bracket && token.is("IGNORE") && late.contains(table)) changed->insert(table);
    is_behind_bracket = *token == "(";
    const auto named = (*token)[0] == '\'' ? late.end() : late.find(unquoted(*token));
    if (named == late.end()) continue;
    if (has_named_own || !is_same_word(*named, table)) changed->insert(*named);
    has_named_own |= is_same_word(*named, table);
  }
}

}  // namespace

void LateTriggers::add(std::string_view trigger, std::string_view table) {
  const Rank rank = rank_of(trigger);
  int& before = ranks_[std::string(table)];
  if (rank < before) tables_.emplace(table);
  before = std::max<int>(before, rank);
}

// Also by way of other tables, whose triggers write back.
std::vector<std::u16string> changed_unheard(Session& s, const TableNames& late) {
  TableNames changed;
  if (late.empty()) return {};
  Statement row = s.database.prepare(
      "SELECT name, tbl_name, sql FROM main.sqlite_schema WHERE type = 'trigger'");
  while (row.step())
    if (rank_of(row.bytes(0)) == kClients)
      add_changed(row.bytes(2), std::string(row.bytes(1)), late, &changed);
  std::vector<std::u16string> names;
  for (const std::string& table : changed) names.push_back(from_utf8(table));
  return names;
}

int32_t run_own_triggers_first(Session& s) {
  LateTriggers late;
  std::string drop;
  std::vector<std::string> of_images, own;
  Statement row = s.database.prepare(
      "SELECT name, tbl_name, sql FROM main.sqlite_schema WHERE type = 'trigger' ORDER BY rowid");
  while (row.step()) late.add(row.bytes(0), row.bytes(1));
  if (row.is_done() && late.tables().empty()) return GXE_SUCCESS;
  row.reset();
  while (row.step()) {
    const Rank rank = rank_of(row.bytes(0));
    if (rank == kClients || !late.tables().contains(std::string(row.bytes(1)))) continue;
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
