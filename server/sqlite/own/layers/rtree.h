// The tables behind an R-tree of SQLite, written many entries at a time.
//
//   _node    by number, the root is 1: depth of the tree (only in the root) and number of cells, 2
//            bytes each; the cells: id of the row, or number of the node, 8 bytes; min x, max x,
//            min y, max y, 4 bytes each. All big-endian; the rest of the blob is zero.
//   _parent  the node above each but the root
//   _rowid   the leaf of each row
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_RTREE_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_RTREE_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "own/database/database.h"

namespace kob::store {

struct IndexEntry {
  int64_t id;
  float min_x, max_x, min_y, max_y;  // rounded outwards
  // Of a row without a place: it has no entry in the tree.
  bool is_empty() const { return min_x > max_x; }
};
IndexEntry index_entry(int64_t id, const double (&envelope)[4]);

struct RTreeNode {
  static constexpr size_t kHead = 4, kCell = 24;
  static constexpr int kMostLevels = 40;
  int depth = 0;  // of the tree, in the root
  std::vector<IndexEntry> cells;
  bool read(std::string_view data);  // false when it is damaged
};

// How many there can be in a table of nodes, of which one has so many bytes. In a damaged tree
// their numbers are any, and a node may lie below itself.
int64_t most_nodes(Database& database, const std::string& nodes, size_t node_size);

// Sorts entries into tiles of so many: slices by x, and within each by y.
void sort_into_tiles(std::vector<IndexEntry>& entries, size_t capacity);

// Within a transaction, which must be undone when a function fails. The failure is the database's.
class RTree {
 public:
  RTree(Database& database, std::u16string_view name);

  bool ok() const { return most() > 1; }  // it is there and can be read
  bool is_empty() const { return root_.cells.empty(); }
  // About how many entries there are.
  int64_t size() const { return is_empty() ? 0 : most_nodes_ * static_cast<int64_t>(capacity()); }

  // Are two thirds of all leaves as add() has sorted them last? Those that came since may lie over
  // them, so that a window has to look into more of them.
  bool is_mostly_sorted();

  bool clear();
  // Entries with new ids get leaves of their own, and the levels above all leaves are written anew.
  // The old entries stay in their leaves, or are sorted with the new ones; then those of the rows
  // `gone`, which are in order, are left out.
  enum class Old { kStay, kSorted };
  bool add(std::vector<IndexEntry> entries, Old old, const std::vector<int64_t>& gone = {});

 private:
  // Cells in a node. Rows that come later would have to split a full one.
  size_t most() const {
    return node_size_ < RTreeNode::kHead ? 0 : (node_size_ - RTreeNode::kHead) / RTreeNode::kCell;
  }
  size_t capacity() const { return most() - most() / 5; }
  std::string table(const char16_t* ending) const;

  bool read(int64_t number, RTreeNode* node);
  bool take(const RTreeNode& top, int levels, std::vector<IndexEntry>* cells,
            std::vector<int64_t>* passed);
  bool remove(const std::vector<int64_t>& nodes);
  bool write(int64_t number, int depth, const IndexEntry* cells, size_t count);
  bool write_level(std::vector<IndexEntry>& cells, Statement& places,
                   std::vector<IndexEntry>* above);
  bool write_places(Statement& places, std::vector<std::pair<int64_t, int64_t>>& cells);

  Database& database_;
  const std::u16string name_;
  Statement read_, write_, parents_, rows_;
  size_t node_size_ = 0;
  int64_t last_node_ = 1, most_nodes_ = 1;
  RTreeNode root_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_RTREE_H_
