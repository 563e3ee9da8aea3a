// The ids of rows that a client was given.
#ifndef KOB_SERVER_STORE_TABLES_GIVEN_IDS_H_
#define KOB_SERVER_STORE_TABLES_GIVEN_IDS_H_

#include <cstdint>
#include <map>
#include <string>
#include <unordered_map>

#include "own/database/dialect.h"

namespace kob::store {

// Row ids that are reserved for this client: those from `next` to `last` he does not have yet.
struct ReservedIds {
  int64_t first = 1, next = 1, last = 0;
  bool may_be_undone = false;  // with the transaction that is open
};

// Orders names as SQL compares them.
struct LessIgnoringCase {
  bool operator()(const std::string& a, const std::string& b) const { return comes_before(a, b); }
};

struct GivenIds {
  void forget_undone() {
    std::erase_if(reserved, [](const auto& known) { return known.second.may_be_undone; });
  }
  void forget_client() { last.clear(); }

  std::unordered_map<int32_t, ReservedIds> reserved;  // by the registration of the table
  // The last row that he has inserted into each table.
  std::map<std::string, int64_t, LessIgnoringCase> last;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_GIVEN_IDS_H_
