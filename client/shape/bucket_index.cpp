/*
 * Files boxes under a grid cell chosen by their size, so that a search visits a few cells instead
 * of every box. add() and remove() derive the cell from the box alone, so a place must be removed
 * with the box it was added with. counts_ tells find() which levels are in use, and count_ whether
 * the search is worth it.
 */
#include "client/shape/bucket_index.h"

#include <algorithm>
#include <bit>

namespace kob {
namespace {

// Picks cells wider than the box's reach: 5 takes three bits, so level 3 with cells of 8, while 0
// to 3 all get level 2. The box must not be empty, as a negative reach would give a level past
// kLevels.
int level_of(const BucketBox& b) {
  constexpr int kSmallest = 2;  // to look into a cell takes as long as to pass over many boxes
  const int reach = std::max(b.maxx - b.minx, b.maxy - b.miny);
  return std::max<int>(std::bit_width(static_cast<unsigned>(reach)), kSmallest);
}
uint32_t cell(int level, int column, int row) {
  return static_cast<uint32_t>(level << 16 | column << 8 | row);
}
uint32_t cell_of(const BucketBox& b) {
  const int level = level_of(b);
  return cell(level, b.minx >> level, b.miny >> level);
}

// The cells of one level that a search looks at.
struct Frame {
  // Starts one cell early: at level 3 a box from 15 to 22 is filed in column 1, yet a search from
  // 20, in column 2, has to find it.
  Frame(const BucketBox& b, int level)
      : minx(std::max((b.minx >> level) - 1, 0)),
        miny(std::max((b.miny >> level) - 1, 0)),
        maxx(b.maxx >> level),
        maxy(b.maxy >> level) {}
  int64_t size() const { return int64_t{maxx - minx + 1} * (maxy - miny + 1); }
  int minx, miny, maxx, maxy;
};

}  // namespace

// Boxes that do not meet give a minimum above the maximum, which is_empty() reports.
BucketBox BucketBox::shared_with(const BucketBox& other) const {
  return {std::max(minx, other.minx), std::max(miny, other.miny), std::min(maxx, other.maxx),
          std::min(maxy, other.maxy)};
}

void BucketIndex::add(int64_t place, const BucketBox& box) {
  cells_[cell_of(box)].push_back({place, reach_of(box)});
  ++counts_[level_of(box)];
  ++count_;
}

// A place not found in the cell of this box is ignored, and the counts stay.
void BucketIndex::remove(int64_t place, const BucketBox& box) {
  const auto found = cells_.find(cell_of(box));
  if (found == cells_.end()) return;
  std::vector<Filed>& places = found->second;
  const auto at = std::ranges::find(places, place, &Filed::place);
  if (at == places.end()) return;
  *at = places.back();
  places.pop_back();
  if (places.empty()) cells_.erase(found);
  --counts_[level_of(box)];
  --count_;
}

bool BucketIndex::find(const BucketBox& box, std::vector<int64_t>* places) const {
  constexpr int64_t kPlacesPerCell = 64;  // a cell takes as long as so many places in a row
  const Reach limit = limit_of(box);
  int64_t cells = 0;
  for (int level = 0; level < kLevels; ++level) {
    if (counts_[level]) cells += Frame(box, level).size();
  }
  // Decided before anything is appended, so false leaves places untouched. With 1000 places at
  // most 15 cells are worth it, as 15 * 64 is 960.
  if (cells * kPlacesPerCell > count_) return false;
  for (int level = 0; level < kLevels; ++level) {
    if (!counts_[level]) continue;
    const Frame f(box, level);
    for (int column = f.minx; column <= f.maxx; ++column) {
      for (int row = f.miny; row <= f.maxy; ++row) {
        const auto found = cells_.find(cell(level, column, row));
        if (found == cells_.end()) continue;
        for (const Filed& filed : found->second) {
          if (touches(filed.reach, limit)) places->push_back(filed.place);
        }
      }
    }
  }
  return true;
}

}  // namespace kob
