// The entries of a layer's spatial index that meet a window, or one of several, as they lie in the
// leaves of the R-tree.
//
// SQLite gives the sides of an envelope one by one, and to compare them with those of a window
// takes longer than to find the row. So the nodes are read here as they are (rtree.h).
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_INDEX_LEAVES_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_INDEX_LEAVES_H_

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "own/database/database.h"
#include "own/layers/rtree.h"

namespace kob::store {

// Least x, least y, greatest x, greatest y.
using Sides = std::array<double, 4>;
using ManySides = std::vector<Sides>;
inline bool is_inside(const Sides& window, const IndexEntry& entry) {
  return entry.min_x >= window[0] && entry.min_y >= window[1] && entry.max_x <= window[2] &&
         entry.max_y <= window[3];
}

// The functions that move it give SQLite's code.
class IndexLeaves {
 public:
  // By the name of the index. A layer that has none, perhaps since a moment ago, has a view in its
  // place, whose rows come one by one.
  IndexLeaves(Database& database, std::string index)
      : database_(database), index_(std::move(index)) {}

  // To the first entries, or the next ones. There are none at the end.
  int begin(const Sides& window, ManySides others = {});
  int next() {
    rows_.cells.clear();
    return entries_.ok() ? find_entry() : find_leaf();
  }
  // As if the index had nothing but this entry.
  void begin_with(const IndexEntry& entry) {
    entries_ = {};
    ahead_.clear();
    rows_.cells = {entry};
  }
  const std::vector<IndexEntry>& entries() const { return rows_.cells; }

  // Does the window meet so many leaves at most? They themselves are not looked at. False without
  // an index.
  bool are_few(const Sides& window, size_t most, ManySides others = {});

 private:
  static constexpr int64_t kRoot = 1;
  static constexpr int kAsRootSays = -1;
  struct Place {
    int64_t node;
    int levels_below;
  };
  struct Close {
    void operator()(sqlite3_blob* blob) const { sqlite3_blob_close(blob); }
  };

  static bool meets(const IndexEntry& entry, const Sides& window) {
    return entry.max_x >= window[0] && entry.max_y >= window[1] && entry.min_x <= window[2] &&
           entry.min_y <= window[3];
  }
  bool meets(const IndexEntry& entry) const {
    if (meets(entry, window_)) return true;
    for (const Sides& window : others_)
      if (meets(entry, window)) return true;
    return false;
  }
  bool open_tree();
  int find_leaf();
  int read_next(int* levels);
  void go_down(int levels);
  int read(int64_t node);
  bool goes_in_circles();
  int find_entry();

  Database& database_;
  const std::string index_;
  Sides window_{};
  ManySides others_;
  std::unique_ptr<sqlite3_blob, Close> nodes_;
  std::string data_;  // of a node
  Statement entries_;
  std::vector<Place> ahead_;
  int64_t num_read_ = 0, num_nodes_ = 0;
  RTreeNode rows_;  // of the present leaf, those that meet the window
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_INDEX_LEAVES_H_
