// A failure that nobody has asked about stays until the client is told. Some work may fail without
// harm, and whoever does it forgets that: while this lives, he forgets none but his own.
#ifndef KOB_SERVER_STORE_SESSION_NOTED_BEFORE_H_
#define KOB_SERVER_STORE_SESSION_NOTED_BEFORE_H_

#include <utility>

#include "own/database/database.h"

namespace kob::store {

class NotedBefore {
 public:
  explicit NotedBefore(Database& database) : database_(database) {
    if (database.has_failure()) failure_ = database.take_failure();
  }
  ~NotedBefore() {
    if (failure_) database_.note(std::move(failure_));
  }
  NotedBefore(const NotedBefore&) = delete;

 private:
  Database& database_;
  Failure failure_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_SESSION_NOTED_BEFORE_H_
