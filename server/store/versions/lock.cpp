/*
 * Stateless helpers that tell whether two locks concern each other, turn a lock into the claim
 * that would block it, and carry locks over to the new names of tables.
 */
#include "server/store/versions/lock.h"

#include "base/system/decimal.h"
#include "kob/status.h"

namespace kob::store {

bool is_on_table(const Lock& lock) {
  return lock.kind == LockKind::kTable || lock.kind == LockKind::kRow;
}

bool touch(const Lock& a, const Lock& b) {
  return a.is_whole() || b.is_whole() ||
         (a.area.minx <= b.area.maxx && b.area.minx <= a.area.maxx && a.area.miny <= b.area.maxy &&
          b.area.miny <= a.area.maxy);
}

Lock claimed(const Lock& lock) {
  // A lock on row 7 of a table becomes kind 101 with the table's name and row 0, one on state 5
  // kind 105 with row 5 and no object.
  Lock on;
  on.kind = static_cast<LockKind>(kClaim + number(lock.kind));
  on.row = lock.row;
  on.mode = 1;
  on.is_exclusive = lock.is_exclusive;
  if (is_on_table(lock)) {
    on.kind = static_cast<LockKind>(kClaim + number(LockKind::kTable));
    on.object = lock.object;
    on.row = 0;
  }
  return on;
}

int32_t move_locks(const RenamedTables& renamed,
                   const std::function<int32_t(std::u16string_view, std::u16string_view)>& move) {
  if (renamed.size() == 1) return move(renamed[0].first, renamed[0].second);
  // The locks first get names that no table has.
  const auto between = [](size_t i) { return u"kob_renamed_" + decimal(i); };
  // When A and B have swapped names, moving A's locks straight to B would mix them with B's own.
  int32_t status = GXE_SUCCESS;
  for (size_t i = 0; i < renamed.size() && !status; ++i)
    status = move(renamed[i].first, between(i));
  for (size_t i = 0; i < renamed.size() && !status; ++i)
    status = move(between(i), renamed[i].second);
  return status;
}

}  // namespace kob::store
