// Rows of a block that a stream changes by their ids. SQLite changes them one by one, which takes
// no trip here.
#ifndef KOB_SERVER_SQLITE_OWN_STREAMS_CHANGED_ROWS_H_
#define KOB_SERVER_SQLITE_OWN_STREAMS_CHANGED_ROWS_H_

#include <optional>
#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

class ChangedRows {
 public:
  template <class Change>
  ChangedRows(Session&, const Cursor&, Change&&) {}
  static constexpr bool are_gathered() { return false; }
  static int32_t add(int64_t /* row */) { return GXE_SUCCESS; }
  static int32_t finish(int32_t status = GXE_SUCCESS) { return status; }
  static int64_t failed_row(int64_t last) { return last; }
};

template <class Deletion>
std::optional<int32_t> delete_at_once(Session&, const std::string& /* id */,
                                      const std::vector<int64_t>&, Deletion&&) {
  return std::nullopt;
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_STREAMS_CHANGED_ROWS_H_
