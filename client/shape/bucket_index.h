// Finds the places of a large table whose buckets a box touches, without a look at all of them.
#ifndef KOB_CLIENT_SHAPE_BUCKET_INDEX_H_
#define KOB_CLIENT_SHAPE_BUCKET_INDEX_H_

#include <array>
#include <cstdint>
#include <unordered_map>
#include <vector>

namespace kob {

// A table's extent is cut into 256 columns and rows; a shape is filed under those that it touches.
struct BucketBox {
  uint8_t minx = 0, miny = 0, maxx = 255, maxy = 255;

  bool is_empty() const { return minx > maxx || miny > maxy; }
  BucketBox shared_with(const BucketBox& other) const;
};

// A box in the form in which many are tested at once: another box is touched when none of its bytes
// is larger than the limit of that box.
using Reach = std::array<uint8_t, 4>;
inline Reach reach_of(const BucketBox& b) {
  return {b.minx, b.miny, static_cast<uint8_t>(255 - b.maxx), static_cast<uint8_t>(255 - b.maxy)};
}
inline BucketBox box_of(const Reach& r) {
  return {r[0], r[1], static_cast<uint8_t>(255 - r[2]), static_cast<uint8_t>(255 - r[3])};
}
inline Reach limit_of(const BucketBox& b) {
  return {b.maxx, b.maxy, static_cast<uint8_t>(255 - b.minx), static_cast<uint8_t>(255 - b.miny)};
}
inline bool touches(const Reach& reach, const Reach& limit) {
  return reach[0] <= limit[0] && reach[1] <= limit[1] && reach[2] <= limit[2] &&
         reach[3] <= limit[3];
}

// Each box lies in a grid whose cells are larger than it is, in the cell of its lower left corner.
// So it reaches at most into the next cells, and a search looks at a frame of one cell more.
class BucketIndex {
 public:
  void add(int64_t place, const BucketBox& box);
  void remove(int64_t place, const BucketBox& box);

  // Appends the places whose boxes touch this one. False when that takes longer than a look at
  // all places would.
  bool find(const BucketBox& box, std::vector<int64_t>* places) const;

 private:
  static constexpr int kLevels = 9;  // cells of 4 to 256 buckets a side; the first two stay empty
  struct Filed {
    int64_t place;
    Reach reach;
  };

  std::unordered_map<uint32_t, std::vector<Filed>> cells_;
  std::array<int64_t, kLevels> counts_{};
  int64_t count_ = 0;
};

}  // namespace kob

#endif  // KOB_CLIENT_SHAPE_BUCKET_INDEX_H_
