// What lies behind a table of shapes.
#ifndef KOB_CLIENT_SHAPE_SHAPE_TABLE_H_
#define KOB_CLIENT_SHAPE_SHAPE_TABLE_H_

#include <array>
#include <set>
#include <utility>
#include <vector>

#include "client/shape/bucket_index.h"
#include "client/shape/table_lock.h"
#include "kob/shape_table.h"

// Shapes lie in places that are counted from 0. A free place has the id 0.
struct GX_STABLE {
  struct Place {
    int64_t user_id = 0;
    GX_SHAPE* shape = nullptr;
    void* associated = nullptr;
  };
  static constexpr int64_t kGrowth = 256;
  static constexpr kob::Reach kNowhere{255, 255, 255, 255};

  GX_STABLE() : places(kGrowth), reaches(kGrowth, kNowhere) {}
  ~GX_STABLE();

  int64_t capacity() const { return static_cast<int64_t>(places.size()); }
  kob::BucketBox bucket_box(const GX_SYSTEM_ENVELOPE& shape) const;
  bool may_touch(int64_t place, const kob::Reach& limit) const {
    return places[place].user_id && kob::touches(reaches[place], limit);
  }
  // The first place from `place` on whose shape may touch the box; -1 for none.
  int64_t next(int64_t place, const kob::Reach& limit) const;
  // The lowest place with this id, or -1.
  int64_t find(int64_t user_id) const;
  void remove(int64_t place);
  void end_search();

  char tag[4] = "StA";
  GX_SYSTEM_ENVELOPE envelope{};
  float x_scale = 0, y_scale = 0;  // buckets in a system unit
  int64_t count = 0;
  std::vector<Place> places;
  std::vector<kob::Reach> reaches;  // of the shapes in the places
  std::set<std::pair<int64_t, int64_t>> by_id;
  kob::BucketIndex buckets;
  int64_t added = 0;                // shapes that ever were
  int64_t free_place = 0;           // one that is known to be free, or -1
  int64_t highest = -1;             // in use
  int64_t bytes_used = 8512;        // as applications have always been told
  int64_t reported = -1;            // the place whose shape a search reports
  int searches = 0;                 // that run, each within the function of the one before
  std::vector<GX_SHAPE*> deleted;   // while they run: one may be a filter's
  GX_COORDREF* coordref = nullptr;  // of all shapes in the table
  kob::Concurrency concurrency;
};

namespace kob {

int32_t check_table(const GX_STABLE* table);  // GXE_NULL_POINTER for what is none
TableLock lock_table(GX_STABLE* table);

}  // namespace kob

#endif  // KOB_CLIENT_SHAPE_SHAPE_TABLE_H_
