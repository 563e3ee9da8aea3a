// What a stream knows of the rows that it writes, which have numbers from 1 since its definition.
// Those of a block are told with a later request, when a client may have more under way: so it
// hears which of them are missing, and why.
#ifndef KOB_SERVER_STORE_STREAMS_ROWS_OF_BLOCKS_H_
#define KOB_SERVER_STORE_STREAMS_ROWS_OF_BLOCKS_H_

#include <cstdint>
#include <string>
#include <vector>

namespace kob::store {

// Rows of blocks that were not stored, or of which nobody knows.
struct LostRows {
  int64_t first = 0, last = 0, row = 0;  // the one for whose sake, or 0
  std::u16string reason = {};            // that the database gives
  bool may_be_stored = false;            // the connection went while they were committed
};
std::u16string text_of(const std::vector<LostRows>& all);

struct RowsOfBlocks {
  int64_t count = 0;           // also of those that were refused
  int64_t settled = 0;         // of them: no end of a transaction undoes them any more
  int64_t in_doubt = 0;        // see LostRows::may_be_stored; those before are settled
  std::vector<LostRows> lost;  // that the client has not been told of
  // Executions that were told of a block before: their rows never come, and were to stand behind
  // the next block.
  int64_t never_sent = 0;

  void settle() { settled = count; }
  // Those of a transaction that is gone, unless they were told as lost already.
  std::vector<LostRows> take_unsettled(const std::u16string& reason);
};

// Ids that new rows get from those that are reserved for the client.
struct IdsOfNewRows {
  int16_t column = -1;  // none when the client gives them
  // Rows of blocks get others when SQL has given theirs away meanwhile, unless he has been told.
  bool are_told = false;
  bool has_changed = false;  // that of the last row
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_ROWS_OF_BLOCKS_H_
