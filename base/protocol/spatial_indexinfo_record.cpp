/*
 * Sends and receives the record item by item, with one list of fields for both directions, so that
 * their order can't differ between the two. `cross` goes through that list with a Write or a Read,
 * whose overloads choose the channel's call by the type of the field. The first failure stays in
 * the status and stops what follows.
 */
#include "base/protocol/spatial_indexinfo_record.h"

#include "base/protocol/coordref_record.h"
#include "base/protocol/primitives.h"

using namespace kob;

namespace {

constexpr Since kWholeRecord{101010, 89308};

// Items up to the first that fails.
struct Items {
  template <class Item>
  void then(Item&& item) {
    // After a failure the remaining fields still come here, but the channel is touched no more.
    if (status == GXE_SUCCESS) status = item();
  }
  CHANLSYS* channel;
  int32_t status = GXE_SUCCESS;
};

struct Write : Items {
  template <size_t N>
  void operator()(const WChar (&x)[N]) {
    then([&] { return write_string(channel, view(x)); });
  }
  void operator()(double x) {
    then([&] { return CH_write_lfloat(channel, x); });
  }
  void operator()(int32_t x) {
    then([&] { return CH_write_long(channel, x); });
  }
  void operator()(const GX_COORDREF* x) {
    then([&] { return CH_write_coordref(channel, x); });
  }
};

struct Read : Items {
  template <size_t N>
  void operator()(WChar (&x)[N]) {
    then([&] { return CH_read_safe_string(channel, x, N - 1); });
  }
  void operator()(double& x) {
    then([&] { return CH_read_lfloat(channel, &x); });
  }
  void operator()(int32_t& x) {
    then([&] { return CH_read_long(channel, &x); });
  }
  void operator()(GX_COORDREF* x) {
    then([&] { return CH_read_coordref(channel, x); });
  }
};

template <class Direction, class Record>
int32_t cross(CHANLSYS* channel, Record* r) {
  if (!r) return GXE_BAD_SPATIAL_INDEXINFO;
  Direction item{{channel}};
  // A fold over the comma goes from left to right, and that is the order on the wire.
  const auto each = [&](auto&... x) { (item(x), ...); };
  item(r->index_name);
  each(r->envelope.minx, r->envelope.miny, r->envelope.maxx, r->envelope.maxy);
  each(r->SS_grids[0], r->SS_grids[1], r->SS_grids[2], r->SS_grids[3], r->SS_cells_per_object);
  // Writer and reader both end here for an older peer; if one went on alone, the next item would
  // be taken for something else.
  if (!kWholeRecord.reached(channel->side, channel->release)) return item.status;
  each(r->spatial_index_flags, r->eflags, r->min_z, r->min_m, r->max_z, r->max_m);
  each(r->grid_sizes[0], r->grid_sizes[1], r->grid_sizes[2]);
  item(r->config_keyword);
  // The pointer goes on as it is and nothing is allocated here: a reader's record brings the place
  // for its coordref.
  item(r->coordref);
  return item.status;
}

}  // namespace

int32_t CH_write_spatial_indexinfo(CHANLSYS* channel, const GX_SPATIAL_INDEXINFO* record) {
  return cross<Write>(channel, record);
}
int32_t CH_read_spatial_indexinfo(CHANLSYS* channel, GX_SPATIAL_INDEXINFO* record) {
  return cross<Read>(channel, record);
}
