// Locks that programs ask for. This server does not give any yet: nobody can have one, and nobody
// can be in the way of a change.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LOCK_STORE_H_
#define KOB_SERVER_POSTGRESQL_OWN_LOCK_STORE_H_

#include <functional>
#include <string>
#include <vector>

#include "kob/status.h"
#include "own/presence.h"
#include "own/statement.h"
#include "server/store/versions/lock.h"

namespace kob::store {

class LockStore {
 public:
  bool is_in_use() const { return false; }
  int32_t together(const std::function<int32_t()>& work) { return work(); }

  int32_t take(const std::vector<Lock>&, size_t* = nullptr) { return GXE_DBMS_UNSUPPORTED; }
  int32_t check(const Lock&) { return GXE_SUCCESS; }
  int32_t enter(const Lock&) { return GXE_SUCCESS; }
  int32_t free(const std::vector<Lock>&, size_t* = nullptr) { return GXE_NO_LOCKS; }
  int32_t free_all(LockKind) { return GXE_SUCCESS; }
  int32_t free_all() { return GXE_SUCCESS; }
  int32_t list(LockKind, const Lock*, std::vector<Lock>*) { return GXE_SUCCESS; }

  int32_t claim(const std::vector<Lock>&) { return GXE_SUCCESS; }
  int32_t end_claims(const std::vector<Lock>&) { return GXE_SUCCESS; }
  int32_t forget(const std::vector<Lock>&) { return GXE_SUCCESS; }
  enum Whose { kOwn, kOthers };
  int32_t forget_table(std::u16string_view, Whose) { return GXE_SUCCESS; }
  int32_t rename_table(std::u16string_view, std::u16string_view, Whose) { return GXE_SUCCESS; }
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LOCK_STORE_H_
