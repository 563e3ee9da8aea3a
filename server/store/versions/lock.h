// A lock that a program asks for: on a table, a row, a layer, a version, a state or an object.
#ifndef KOB_SERVER_STORE_VERSIONS_LOCK_H_
#define KOB_SERVER_STORE_VERSIONS_LOCK_H_

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kob/layer.h"

namespace kob::store {

enum class LockKind : int64_t { kTable = 1, kRow, kLayer, kVersion, kState, kObject };

struct Lock {
  LockKind kind = LockKind::kTable;
  std::u16string object;  // by the name of which its kind knows it
  int64_t row = 0;        // ... or by its number
  int32_t mode = 0;       // as the client gave it
  bool is_exclusive = false;
  // What a lock on a layer covers. Areas that don't touch don't concern each other.
  GX_ENVELOPE area = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  bool is_whole() const { return area.minx > area.maxx; }
  // Who has it:
  int32_t place = 0, session = 0;
  std::u16string owner;
};

// The object of a lock on a state that its session has without asking for it. The one that a client
// asks for has none.
constexpr std::u16string_view kAutomatic = u"automatic";

// The kinds as stores number them. A claim on something (lock_store.h) has its kind, and this.
inline int64_t number(LockKind kind) {
  return static_cast<int64_t>(kind);
}
constexpr int64_t kClaim = 100;

// The name that the locks of each have, and the present one, which is empty when the table is gone.
using RenamedTables = std::vector<std::pair<std::u16string, std::u16string>>;
// `move` gives all locks on a table another name. The tables may have exchanged theirs.
int32_t move_locks(const RenamedTables& renamed,
                   const std::function<int32_t(std::u16string_view, std::u16string_view)>& move);

bool is_on_table(const Lock& lock);  // or on a row of one
// Do two locks on a layer concern each other?
bool touch(const Lock& a, const Lock& b);
// As a lock that a claim would stand in the way of. All rows of a table have one claim.
Lock claimed(const Lock& lock);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_LOCK_H_
