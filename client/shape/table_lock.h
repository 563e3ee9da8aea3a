// How the tables of shapes and points are shared between threads.
#ifndef KOB_CLIENT_SHAPE_TABLE_LOCK_H_
#define KOB_CLIENT_SHAPE_TABLE_LOCK_H_

#include <mutex>

#include "base/system/process_mutex.h"
#include "client/connection/concurrency.h"

namespace kob {

// A table's lock for the time of one call. A thread may take it again, as functions that a search
// calls do.
class TableLock {
 public:
  TableLock(Concurrency* concurrency, int32_t of_other_thread, int32_t busy)
      : concurrency_(concurrency) {
    status_ = concurrency->enter(&locked_);
    if (status_ == GXE_CONNECTION_OF_OTHER_THREAD) status_ = of_other_thread;
    if (status_ == GXE_CONNECTION_BUSY) status_ = busy;
  }
  explicit TableLock(int32_t status) : status_(status) {}  // for what is no table
  ~TableLock() { release(); }
  TableLock(const TableLock&) = delete;

  int32_t status() const { return status_; }
  void release() {
    if (locked_) concurrency_->leave();
    locked_ = false;
  }

 private:
  Concurrency* concurrency_ = nullptr;
  bool locked_ = false;
  int32_t status_;
};

// To be called with the table's lock held.
inline int32_t set_table_policy(Concurrency* concurrency, int32_t policy) {
  if (policy < GX_UNPROTECTED_POLICY || policy > GX_LOCK_POLICY) return GXE_INVALID_PARAMETER;
  // Without a policy two threads may want to set one at the same time.
  static ProcessMutex changes;
  const std::scoped_lock guard(changes);
  if (concurrency->policy() != static_cast<uint32_t>(policy)) concurrency->set_policy(policy);
  return GXE_SUCCESS;
}

}  // namespace kob

#endif  // KOB_CLIENT_SHAPE_TABLE_LOCK_H_
