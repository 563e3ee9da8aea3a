// What a client has set for a stream. It holds for all that he asks by it, until he resets it.
#ifndef KOB_SERVER_STORE_STREAMS_STREAM_SETTINGS_H_
#define KOB_SERVER_STORE_STREAMS_STREAM_SETTINGS_H_

#include "server/store/streams/layer_filters.h"
#include "server/store/streams/sight.h"

namespace kob::store {

struct StreamSettings {
  explicit StreamSettings(int32_t stream) : sight(stream) {}
  void reset(const Session& s);
  bool has_filters() const { return !filters.list().empty(); }

  Sight sight;
  LayerFilters filters;
  int32_t log = 0;         // an open log file that gets the row ids of the result
  bool only_logs = false;  // and nobody else does
  bool buffered = false;   // rows are written in blocks
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_STREAM_SETTINGS_H_
