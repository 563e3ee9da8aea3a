// Many rows that come one after the other. What is kept beside them, indexes and histories, is
// written for all of them at their end (own/layers/bulk_index.h).
#ifndef KOB_SERVER_STORE_STREAMS_LOADS_H_
#define KOB_SERVER_STORE_STREAMS_LOADS_H_

#include <cstdint>
#include <unordered_map>
#include <utility>
#include <vector>

#include "own/layers/bulk_index.h"

namespace kob::store {

// Ids of rows, from and to. Those that come in order are one range.
using RowRanges = std::vector<std::pair<int64_t, int64_t>>;
inline void add_row(RowRanges& ranges, int64_t id) {
  if (!ranges.empty() && ranges.back().second < id && ranges.back().second == id - 1) {
    ranges.back().second = id;
  } else {
    ranges.push_back({id, id});
  }
}

struct Loads {
  void forget_undone() {
    indexes.clear();
    histories.clear();
  }
  void forget_client() { failure = 0; }

  bool have_transaction = false;   // that no client began, and is open
  int32_t failure = 0;             // of a load that ended while nobody could be told
  std::vector<IndexLoad> indexes;  // that are yet to get their entries
  // Rows whose history is yet to be written, by the registration of their table.
  std::unordered_map<int32_t, RowRanges> histories;
  int num_few_left = 0;  // entries that come one by one before more are gathered (ManyChanges)
  Gathering silent;      // whose triggers don't hear of the rows that come (SilentTriggers)
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_LOADS_H_
