#include "server/store/versions/lock.h"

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

}  // namespace kob::store
