// Locks on a table follow it when another program gives it another name.
//
// That program knows nothing of locks, nor does the store of tables that were never registered. So
// beside the locks lies a list of all tables with their places in the store, as they were when a
// table was last locked. It is compared with the store whenever others have changed the schema, and
// before the next lock on a table.
#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {
namespace {

// The tables of a store, each with its place there: that of its entry in the schema, and its first
// page.
struct KnownTables {
  int64_t version = -1;  // Database::version_of_tables()
  std::map<int64_t, std::u16string> names;
};

KnownTables present_tables(Session& s) {
  KnownTables present{s.database.version_of_tables(), {}};
  Statement row = s.database.prepare(
      "SELECT rowid << 32 | rootpage, name FROM sqlite_schema WHERE type = 'table' AND rootpage > "
      "0");
  while (row.step()) present.names[row.number(0)] = row.text(1);
  return present;
}

using Names = std::set<std::string, LessIgnoringCase>;
Names names_of(const KnownTables& tables) {
  Names names;
  for (const auto& [place, name] : tables.names) names.insert(to_utf8(name));
  return names;
}

// VACUUM gives tables other places, also those that others had: then those that are still there by
// their names have stayed.
RenamedTables renamed_tables(const KnownTables& before, const KnownTables& now) {
  const Names old_names = names_of(before), names = names_of(now);
  const auto has = [](const Names& all, const std::u16string& name) {
    return all.contains(to_utf8(name));
  };
  const bool have_other_places = std::ranges::any_of(before.names, [&](const auto& table) {
    return has(names, table.second) && !now.names.contains(table.first);
  });
  RenamedTables renamed;
  for (const auto& [place, name] : before.names) {
    const auto same = now.names.find(place);
    const bool is_there = has(names, name);
    const bool is_renamed = same != now.names.end() && !is_same_name(same->second, name) &&
                            !(is_there && have_other_places && has(old_names, same->second));
    if (is_renamed || !is_there) renamed.push_back({name, is_renamed ? same->second : u""});
  }
  return renamed;
}

int32_t follow(Session& s, const RenamedTables& renamed) {
  return move_locks(renamed, [&s](std::u16string_view from, std::u16string_view to) {
    int32_t status = GXE_SUCCESS;
    for (const LockStore::Whose whose : {LockStore::kOwn, LockStore::kOthers})
      if (!status)
        status =
            to.empty() ? s.locks.forget_table(from, whose) : s.locks.rename_table(from, to, whose);
    return status;
  });
}

// --- The list beside the locks ---

int64_t remembered_version(LockStore& locks) {
  int64_t version = -1;  // when nobody has remembered them
  locks.alone([&]() -> int32_t {
    Statement row = locks.prepare({"SELECT version FROM tables LIMIT 1"});
    if (row.step()) version = row.number(0);
    return GXE_SUCCESS;
  });
  return version;
}

int32_t recall(LockStore& locks, KnownTables* known) {
  Statement row = locks.prepare({"SELECT name, place, version FROM tables"});
  while (row.step()) {
    known->names[row.number(1)] = row.text(0);
    known->version = row.number(2);
  }
  return row.is_done() ? GXE_SUCCESS : locks.failure();
}

int32_t remember(LockStore& locks, const KnownTables& known) {
  return locks.together([&]() -> int32_t {
    if (!locks.prepare({"DELETE FROM tables"}).run()) return locks.failure();
    Statement entry = locks.prepare({"INSERT INTO tables VALUES (?, ?, ?)"});
    for (const auto& [place, name] : known.names) {
      entry.reset();
      entry.bind(1, name).bind(2, place).bind(3, known.version);
      if (!entry.run()) return locks.failure();
    }
    return GXE_SUCCESS;
  });
}

}  // namespace

void follow_locked_tables(Session& s) {
  if (!s.locks.is_in_use()) return;
  const int64_t version = s.database.version_of_tables();
  // Tables that were changed in an open transaction are nobody else's yet.
  if (s.database.in_transaction() && version != s.compared.tables) return;
  if (remembered_version(s.locks) == version) return;
  s.locks.together([&] {
    KnownTables known;
    const KnownTables present = present_tables(s);
    int32_t status = recall(s.locks, &known);
    if (!status && !known.names.empty()) status = follow(s, renamed_tables(known, present));
    return status ? status : remember(s.locks, present);
  });
}

void remember_locked_tables(Session& s) {
  if (remembered_version(s.locks) >= 0) remember(s.locks, present_tables(s));
}

}  // namespace kob::store
