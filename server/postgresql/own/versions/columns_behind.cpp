#include "own/versions/columns_behind.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <utility>

#include "own/guards/guards.h"
#include "own/session/catalogue.h"
#include "own/session/errands.h"
#include "own/session/patience.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

using Clock = std::chrono::steady_clock;

// A table whose changes don't know it as it is now (followed_columns.h).
struct Behind {
  int64_t registration = 0;
  std::string changes;
  std::string columns;   // what both are like, by their kob_demands()
  bool is_ours = false;  // this transaction has changed the columns
  bool is_safe = true;   // the server may follow them by itself (guards.h)
};

// Those of the user. `has_others`, if anybody asks: there are more, which wait for their owners.
std::vector<Behind> tables_behind(Session& s, bool* has_others) {
  const std::string is_own = "pg_has_role(c.relowner, 'USAGE')";
  std::vector<Behind> behind;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, format('%I.%I', nspname, c.relname), concat(kob_store.kob_demands(table_id), "
      "' ', kob_store.kob_demands(changes_id)), " +
          std::string(kColumnsAreOurs) + ", CASE WHEN " + is_own + " THEN " +
          is_safe_sql(s, "table_id", false) + " AND " + is_safe_sql(s, "changes_id", true) +
          " END, " + is_own +
          " FROM kob_registry JOIN pg_catalog.pg_class c ON c.oid = changes_id JOIN "
          "pg_catalog.pg_namespace n ON n.oid = relnamespace WHERE (changes_places[1] <> "
          "table_id::oid::bigint OR changes_demands IS DISTINCT FROM "
          "kob_store.kob_demands(table_id)) AND table_id IN (SELECT oid FROM pg_catalog.pg_class)" +
          (has_others ? "" : " AND " + is_own));
  while (row.ok() && row.step()) {
    if (!row.number(5))
      *has_others = true;
    else
      behind.push_back({row.number(0), to_utf8(row.text(1)), to_utf8(row.text(2)),
                        row.number(3) != 0, row.number(4) != 0});
  }
  return behind;
}

// Is it safe still, and until the transaction ends? Who is on an errand there can't tell.
bool holds_safe(Session& s, int64_t registration) {
  Statement row = ask_catalogue(s, "SELECT " + hold_safe_sql(s, "table_id", false) + " AND " +
                                       hold_safe_sql(s, "changes_id", true) +
                                       " FROM kob_registry WHERE reg_id = ?");
  return row.ok() && row.bind(1, registration).step() && row.number(0);
}

// What was in vain before. To look again may take as long as to write the table anew, so that is
// not done all the time.
class FormerTries {
 public:
  explicit FormerTries(Session& s)
      : s_(s),
        tries_(std::exchange(s.unfit_edits, {})),
        reasons_(std::exchange(s.database.unfit_edits(), {})) {}

  // Is it too early for another one? Then what is known of this one stays.
  bool is_too_early(const Behind& table) const {
    const auto before = tries_.find(table.registration);
    const auto reason = reasons_.find(table.changes);
    if (before == tries_.end() || reason == reasons_.end() || table.is_ours ||
        before->second.columns != table.columns || Clock::now() >= before->second.until)
      return false;
    s_.unfit_edits.insert(*before);
    s_.database.unfit_edits().insert(*reason);
    return true;
  }

 private:
  Session& s_;
  const std::map<int64_t, Session::UnfitEdits> tries_;
  const std::map<std::string, Failure> reasons_;
};

int32_t follow_at_once(Session& s, const Behind& table) {
  return s.whole([&] {
    if (!table.is_ours && sends_errands(s) && !holds_safe(s, table.registration))
      return GXE_SUCCESS;
    return run_in_table(s, static_cast<int32_t>(table.registration),
                        "SELECT kob_follow_columns(" + std::to_string(table.registration) + ")");
  });
}

// Notes why, and when to try again.
void leave_unfit(Session& s, const Behind& table, Clock::time_point until) {
  s.unfit_edits[table.registration] = {table.columns, until};
  // What the table's rows became by a USING, nobody knows for the edits.
  std::u16string message = s.error_message;
  if (s.error_number == sqlstate("42846"))
    message += u". Change " + from_utf8(table.changes) +
               u" by the ALTER TABLE ... USING that the table got";
  // A mistake in a statement would pass for a table that is not there.
  const int number = is_mistake(s.error_number) ? sqlstate("55000") : s.error_number;
  s.database.unfit_edits()[table.changes] = {number, message};
  s.has_failed = false;
  s.forget_error();
}

int32_t follow_columns(Session& s, const Behind& table) {
  // Whoever changes what all share, as a rule for another table, gives way before PostgreSQL looks
  // for a deadlock: that would cost him his transaction.
  constexpr int64_t kShort = 300;
  const bool gives_way = !table.is_ours && s.database.keeps_others_off();
  const auto follow = [&] { return follow_at_once(s, table); };
  const Clock::time_point begin = Clock::now();
  const int32_t status = gives_way ? with_patience(s, kShort, follow) : follow();
  if (!status || table.is_ours || status == GXE_DBMS_UNREACHABLE) return status;
  constexpr std::chrono::seconds kLeast(10);
  const Clock::time_point end = Clock::now();
  const bool was_locked = gives_way && s.error_number == sqlstate("55P03");  // the next one waits
  leave_unfit(s, table,
              was_locked ? end : end + std::max<Clock::duration>(kLeast, 20 * (end - begin)));
  return GXE_SUCCESS;
}

}  // namespace

int32_t follow_columns(Session& s, bool* were_behind) {
  const FormerTries former(s);
  for (const Behind& table : tables_behind(s, were_behind)) {
    if (were_behind) *were_behind = true;
    if (!table.is_safe && !table.is_ours) continue;  // its owner does it, when he comes by
    if (!table.is_safe && !sends_errands(s))
      return s.error(GXE_NO_PERMISSION, kMisuse,
                     u"there are functions of its owner in the table of " +
                         from_utf8(table.changes) + u", so only he changes its columns");
    if (former.is_too_early(table)) continue;
    if (int32_t status = follow_columns(s, table)) return status;
  }
  return GXE_SUCCESS;
}

void leave_former_ids(Session& s) {
  for (VersionedPtr& known : s.versioned.tables) {
    if (!known->new_columns.contains(known->row_id)) continue;
    const auto table = std::make_shared<VersionedTable>(*known);
    s.database.unfit_edits().try_emplace(
        table->changes(),
        Failure{sqlstate(kWaitsForOwner),
                u"the ids of rows in column " + table->row_id + u" of " + table->name +
                    u" are new ones, which its versions or branches don't have yet: its owner must "
                    u"connect once"});
    table->row_id = kFormerIds;
    known = table;
  }
}

namespace {

// Columns of tables that are others than the changes know, by their places: the registration, the
// name, that in the changes, whether the ids of rows can't be told by it any more or its values
// mean something else, whether edits would lose its values, and the place. Texts of another length
// are none, since one that is too long is refused anyway. PostgreSQL takes the shapes of two
// systems for the same type, but the coordinates of one are other places in the other.
constexpr char kChangedColumns[] = R"(
WITH known AS (
  SELECT reg_id, table_id, changes_id, rowid_place, attnum, attname, atttypid, format_type(atttypid, atttypmod) AS type,
    attnotnull, places[1 + row_number() OVER (PARTITION BY reg_id ORDER BY attnum)] AS place
  FROM kob_registry
  CROSS JOIN LATERAL (SELECT CASE changes_places[1] WHEN table_id::oid::bigint THEN changes_places
    ELSE kob_store.kob_places_after_dump(reg_id) END AS places OFFSET 0) present
  JOIN pg_catalog.pg_class c ON c.oid = changes_id
  JOIN pg_catalog.pg_attribute ON attrelid = changes_id AND NOT attisdropped AND attname !~ '^kob_kept_' AND
    attnum > CASE WHEN relname = ('kob_b' || reg_id::text) THEN 3 ELSE 2 END
)
SELECT reg_id, p.attname, k.attname,
  EXISTS (SELECT 1 FROM pg_catalog.pg_attribute o WHERE o.attrelid = table_id AND o.attname = k.attname AND
    o.attnum <> place AND NOT o.attisdropped) OR (place = rowid_place AND p.attname <> k.attname) OR
    (substring(k.type, 'geometry[(][a-zA-Z]+,([0-9]+)[)]$') <>
      substring(format_type(p.atttypid, p.atttypmod), 'geometry[(][a-zA-Z]+,([0-9]+)[)]$')) IS TRUE,
  CASE WHEN p.attname IS NULL THEN k.attnotnull OR EXISTS (SELECT 1 FROM pg_catalog.pg_constraint
    WHERE conrelid = changes_id AND conname LIKE 'kob_there_%' AND k.attnum = ANY (conkey))
  ELSE k.type <> format_type(p.atttypid, p.atttypmod) AND
    (k.atttypid <> 1043 OR p.atttypid <> 1043)
  END,
  place
FROM known k
LEFT JOIN pg_catalog.pg_attribute p ON p.attrelid = table_id AND p.attnum = place AND p.attnum > 0 AND NOT p.attisdropped
WHERE p.attname IS DISTINCT FROM k.attname OR k.type <> format_type(p.atttypid, p.atttypmod)
ORDER BY place)";

// What the changes have for each column of their tables. False when the session has an error.
bool find_former_columns(Session& s, std::map<int64_t, std::shared_ptr<VersionedTable>>* tables) {
  Statement row = ask_catalogue(s, kChangedColumns);
  while (row.ok() && row.step()) {
    const auto found = tables->find(row.number(0));
    if (found == tables->end()) continue;
    VersionedTable& table = *found->second;
    if (!row.is_null(1) && row.text(1) != row.text(2))
      table.former_names.emplace(row.text(1), row.text(2));
    if (row.number(3)) table.row_id = kFormerIds;
    table.refuses_edits |= row.number(4) != 0;
    add_to(table.former_places, std::to_string(row.number(5)), ",");
  }
  return row.is_done();
}

bool has_known_columns(const VersionedTable& table) {
  return table.row_id != kFormerIds && !table.refuses_edits && table.former_names.empty() &&
         table.new_columns.empty();
}

}  // namespace

bool leave_former_columns(Session& s) {
  std::map<int64_t, std::shared_ptr<VersionedTable>> tables;
  for (const VersionedPtr& known : s.versioned.tables)
    tables[known->registration] = std::make_shared<VersionedTable>(*known);
  if (!find_former_columns(s, &tables)) return false;
  for (VersionedPtr& known : s.versioned.tables) {
    known = tables[known->registration];
    if (has_known_columns(*known)) continue;
    s.database.unfit_edits().try_emplace(
        known->changes(),
        Failure{sqlstate(kWaitsForOwner),
                u"columns of " + known->name +
                    u" were changed by SQL, and its versions or branches still have the former "
                    u"ones: its owner must connect once, and is told if edits don't fit them"});
  }
  return true;
}

bool leave_strange_schemas(Session& s) {
  std::map<int64_t, std::string> names;
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, format('%I.%I', present.nspname, c.relname) FROM kob_registry JOIN "
      "pg_catalog.pg_class c ON c.oid = changes_id JOIN pg_catalog.pg_class t ON t.oid = table_id "
      "JOIN pg_catalog.pg_namespace present ON present.oid = t.relnamespace JOIN "
      "pg_catalog.pg_namespace n ON n.oid = c.relnamespace WHERE c.relnamespace <> t.relnamespace "
      "AND NOT kob_store.kob_trusts(n.nspowner)");
  while (row.ok() && row.step()) names.emplace(row.number(0), to_utf8(row.text(1)));
  if (!row.is_done()) return false;
  for (VersionedPtr& known : s.versioned.tables) {
    const auto found = names.find(known->registration);
    if (found == names.end()) continue;
    const auto table = std::make_shared<VersionedTable>(*known);
    table->changes_sql = found->second;
    s.database.unfit_edits().try_emplace(
        table->changes(),
        Failure{sqlstate(kWaitsForOwner),
                table->name + u" was moved here from a schema of somebody else, where its versions "
                              u"or branches still are: its owner must connect once"});
    known = table;
  }
  return true;
}

bool find_former_owners(Session& s) {
  s.database.left_behind().clear();
  Statement row = ask_catalogue(
      s,
      "SELECT reg_id, kob_store.kob_left_behind(reg_id) FROM kob_registry JOIN pg_catalog.pg_class "
      "c ON c.oid = changes_id JOIN pg_catalog.pg_class t ON t.oid = table_id WHERE c.relowner <> "
      "t.relowner");
  while (row.ok() && row.step())
    for (const VersionedPtr& table : s.versioned.tables)
      if (table->registration == row.number(0))
        s.database.left_behind()[table->changes()] = row.text(1);
  return row.is_done();
}

}  // namespace kob::store
