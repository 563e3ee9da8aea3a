// Many new rows at once. PostgreSQL keeps its indexes by itself, so nothing is gathered for them,
// and its triggers hear of every row. But to make a spatial index of all rows takes half the time
// of adding them one by one, so a load into an empty table has its index made at the end.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_BULK_INDEX_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_BULK_INDEX_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "kob/stream.h"

namespace kob::store {

class Session;

// A layer into which rows are copied in bulk. The first one of a load has none: it tells that there
// is a load.
struct IndexLoad {
  int32_t index = 0;  // the id of the layer
  bool is_put_off = false, is_alone = false;
};

struct Listeners {
  int32_t archive = 0, branches = 0;
  bool others = true, foreign_keys = true;
  int32_t history() const { return 0; }
};
inline Listeners listeners_of(Session&, std::u16string_view) {
  return {};
}
struct Gathering {
  int32_t layer = 0, archive = 0, branches = 0;
};

inline int32_t write_load(Session&, const IndexLoad&) {
  return 0;
}
inline std::optional<IndexLoad> new_load(Session&, int32_t) {
  return std::nullopt;
}
void begin_bulk(Session& s, int32_t layer);
inline IndexLoad* bulk_of(Session&, int32_t) {
  return nullptr;
}
inline void begin_own_bulk(Session&, std::u16string_view, const GX_STREAM_ROW&) {}
inline IndexLoad* own_bulk_of(Session&, std::u16string_view) {
  return nullptr;
}
inline int32_t gather(Session&, IndexLoad&, const GX_STREAM_ROW&) {
  return 0;
}
inline int32_t gather(Session&, IndexLoad&, int64_t, const void*, int32_t) {
  return 0;
}

class SilentTriggers {
 public:
  SilentTriggers(Session&, const Gathering&, int32_t) {}
  SilentTriggers(Session&, const IndexLoad&) {}
  ~SilentTriggers() {}
  SilentTriggers(const SilentTriggers&) = delete;
  bool are_silent() const { return false; }
  static int32_t enter_old_rows(const std::vector<std::pair<int64_t, int64_t>>&) { return 0; }
};
class GatheredBefore {
 public:
  explicit GatheredBefore(Session&) {}
  void restore() const {}
};

// PostgreSQL's indexes follow each statement.
class ManyChanges {
 public:
  static constexpr bool kNeedTransaction = false;
  explicit ManyChanges(Session&) {}
  int32_t finish(int32_t status) { return status; }
};

inline int32_t write_full_loads(Session&) {
  return 0;
}
// Makes the indexes that were put off. Where that fails the transaction is lost: others must not
// get the table without them.
int32_t end_bulk(Session& s);

// A stream that copies rows in bulk has a transaction for all of them when its client began none.
// It lasts until the stream is flushed or closed, or the client wants anything else.
void begin_copy(Session& s);
int32_t end_copy(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_BULK_INDEX_H_
