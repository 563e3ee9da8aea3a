#include "own/layers/rtree.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <span>
#include <utility>

namespace kob::store {
namespace {

float down(double value) {
  const float rounded = static_cast<float>(value);
  return rounded > value ? std::nextafter(rounded, -std::numeric_limits<float>::infinity())
                         : rounded;
}
float up(double value) {
  const float rounded = static_cast<float>(value);
  return rounded < value ? std::nextafter(rounded, std::numeric_limits<float>::infinity())
                         : rounded;
}

template <class T>
char* append(char* at, T value) {
  for (int shift = 8 * (sizeof value - 1); shift >= 0; shift -= 8)
    *at++ = static_cast<char>(value >> shift);
  return at;
}
template <class T>
T next(const unsigned char** at) {
  T value = 0;
  for (size_t i = 0; i < sizeof value; ++i) value = static_cast<T>(value << 8 | *(*at)++);
  return value;
}

// The cell of a node in the one above.
IndexEntry around(int64_t number, const IndexEntry* cells, size_t count) {
  IndexEntry all = cells[0];
  all.id = number;
  for (size_t i = 1; i < count; ++i) {
    all.min_x = std::min(all.min_x, cells[i].min_x);
    all.max_x = std::max(all.max_x, cells[i].max_x);
    all.min_y = std::min(all.min_y, cells[i].min_y);
    all.max_y = std::max(all.max_y, cells[i].max_y);
  }
  return all;
}

}  // namespace

IndexEntry index_entry(int64_t id, const double (&envelope)[4]) {
  return {id, down(envelope[0]), up(envelope[2]), down(envelope[1]), up(envelope[3])};
}

bool RTreeNode::read(std::string_view data) {
  if (data.size() < kHead) return false;
  const auto* at = reinterpret_cast<const unsigned char*>(data.data());
  depth = next<uint16_t>(&at);
  const size_t count = next<uint16_t>(&at);
  // SQLite's own limit: deeper ones would only use up the stack.
  if (depth > kMostLevels || count > (data.size() - kHead) / kCell) return false;
  cells.resize(count);
  for (IndexEntry& cell : cells) {
    cell.id = static_cast<int64_t>(next<uint64_t>(&at));
    for (float* side : {&cell.min_x, &cell.max_x, &cell.min_y, &cell.max_y})
      *side = std::bit_cast<float>(next<uint32_t>(&at));
  }
  return true;
}

int64_t most_nodes(Database& database, const std::string& nodes, size_t node_size) {
  constexpr int64_t kLargestPage = 65536;
  Statement last = database.prepare("SELECT max(nodeno) FROM " + nodes),
            pages = database.prepare("PRAGMA page_count");
  if (!last.step() || !pages.step()) return 0;
  return std::min(last.number(0), pages.number(0) * kLargestPage / static_cast<int64_t>(node_size));
}

void sort_into_tiles(std::vector<IndexEntry>& entries, size_t capacity) {
  const auto x = [](const IndexEntry& e) { return e.min_x + e.max_x; };
  const auto y = [](const IndexEntry& e) { return e.min_y + e.max_y; };
  const double tiles = std::ceil(static_cast<double>(entries.size()) / capacity);
  const size_t slice = static_cast<size_t>(std::ceil(std::sqrt(tiles))) * capacity;
  std::ranges::sort(entries, {}, x);
  for (size_t i = 0; i < entries.size(); i += slice) {
    const auto begin = entries.begin() + i;
    std::ranges::sort(begin, begin + std::min(slice, entries.size() - i), {}, y);
  }
}

RTree::RTree(Database& database, std::u16string_view name) : database_(database), name_(name) {
  const std::string nodes = table(u"_node");
  read_ = database.prepare("SELECT data FROM " + nodes + " WHERE nodeno = ?");
  write_ = database.prepare("INSERT OR REPLACE INTO " + nodes + " VALUES (?, ?)");
  parents_ = database.prepare("INSERT OR REPLACE INTO " + table(u"_parent") + " VALUES (?, ?)");
  rows_ = database.prepare("INSERT INTO " + table(u"_rowid") + " VALUES (?, ?)");
  constexpr int64_t kGreatest = INT64_MAX / 2;  // new ones come behind it
  Statement last = database.prepare("SELECT max(nodeno) FROM " + nodes);
  if (!last.step() || last.number(0) > kGreatest || !read(1, &root_)) return;
  last_node_ = last.number(0);
  most_nodes_ = most_nodes(database, nodes, node_size_);
}

std::string RTree::table(const char16_t* ending) const {
  return quoted(name_ + ending);
}

// Sorted leaves have the numbers from 2 on, and behind them there is a gap as soon as others have
// come: the levels above are written anew, with new numbers.
bool RTree::is_mostly_sorted() {
  std::vector<IndexEntry> leaves;
  std::vector<int64_t> passed;
  if (root_.depth == 0 || !take(root_, root_.depth - 1, &leaves, &passed)) return false;
  std::ranges::sort(leaves, {}, &IndexEntry::id);
  size_t sorted = 0;
  while (sorted < leaves.size() && leaves[sorted].id == static_cast<int64_t>(sorted) + 2) ++sorted;
  return 3 * sorted >= 2 * leaves.size();
}

bool RTree::clear() {
  if (!ok()) return false;
  for (const char16_t* ending : {u"_node", u"_parent", u"_rowid"})
    if (!database_.prepare("DELETE FROM " + table(ending)).run()) return false;
  last_node_ = 1;
  root_ = {};
  return write(1, 0, nullptr, 0);
}

// False for a node that is damaged or not there.
bool RTree::read(int64_t number, RTreeNode* node) {
  read_.reset();
  if (!read_.bind(1, number).step()) return false;
  const std::string_view data = read_.bytes(0);
  if ((node_size_ && data.size() != node_size_) || !node->read(data)) return false;
  node_size_ = data.size();
  return true;
}

// The cells of all nodes that lie so many levels below one, and the nodes on the way there.
bool RTree::take(const RTreeNode& top, int levels, std::vector<IndexEntry>* cells,
                 std::vector<int64_t>* passed) {
  if (levels == 0) {
    cells->insert(cells->end(), top.cells.begin(), top.cells.end());
    return true;
  }
  for (const IndexEntry& cell : top.cells) {
    RTreeNode below;
    passed->push_back(cell.id);
    // In a damaged tree a node may lie below itself.
    if (static_cast<int64_t>(passed->size()) > most_nodes_ || !read(cell.id, &below) ||
        !take(below, levels - 1, cells, passed))
      return false;
  }
  return true;
}

bool RTree::remove(const std::vector<int64_t>& nodes) {
  Statement node = database_.prepare("DELETE FROM " + table(u"_node") + " WHERE nodeno = ?"),
            parent = database_.prepare("DELETE FROM " + table(u"_parent") + " WHERE nodeno = ?");
  for (const int64_t number : nodes) {
    for (Statement* one : {&node, &parent}) {
      one->reset();
      if (!one->bind(1, number).run()) return false;
    }
  }
  return true;
}

bool RTree::add(std::vector<IndexEntry> entries, Old old, const std::vector<int64_t>& gone) {
  std::vector<IndexEntry> nodes;  // of a level that has no other above it yet
  std::vector<int64_t> passed;
  if (old == Old::kStay && root_.depth > 0) {
    if (!take(root_, root_.depth - 1, &nodes, &passed) || !remove(passed)) return false;
  } else if (!is_empty()) {
    const size_t size = entries.size();
    entries.reserve(size + static_cast<size_t>(this->size()));  // a vector that grows takes twice
    if (!take(root_, root_.depth, &entries, &passed) || !clear()) return false;
    const auto is_gone = [&gone](const IndexEntry& e) {
      return std::ranges::binary_search(gone, e.id);
    };
    if (!gone.empty())
      entries.erase(
          std::remove_if(entries.begin() + static_cast<ptrdiff_t>(size), entries.end(), is_gone),
          entries.end());
  }
  if (nodes.empty() && entries.size() <= most()) {
    std::vector<std::pair<int64_t, int64_t>> rows;
    for (const IndexEntry& entry : entries) rows.push_back({entry.id, 1});
    return write_places(rows_, rows) && write(1, 0, entries.data(), entries.size());
  }
  if (!write_level(entries, rows_, &nodes)) return false;
  int depth = 1;
  for (; nodes.size() > most(); ++depth) {
    std::vector<IndexEntry> above;
    if (!write_level(nodes, parents_, &above)) return false;
    nodes = std::move(above);
  }
  std::vector<std::pair<int64_t, int64_t>> highest;
  for (const IndexEntry& node : nodes) highest.push_back({node.id, 1});
  return write_places(parents_, highest) && write(1, depth, nodes.data(), nodes.size());
}

bool RTree::write_level(std::vector<IndexEntry>& cells, Statement& places,
                        std::vector<IndexEntry>* above) {
  sort_into_tiles(cells, capacity());
  std::vector<std::pair<int64_t, int64_t>> nodes;  // of each cell
  nodes.reserve(cells.size());
  for (size_t i = 0; i < cells.size(); i += capacity()) {
    const size_t count = std::min(capacity(), cells.size() - i);
    const int64_t number = ++last_node_;
    if (!write(number, 0, &cells[i], count)) return false;
    above->push_back(around(number, &cells[i], count));
    for (size_t j = i; j < i + count; ++j) nodes.push_back({cells[j].id, number});
  }
  return write_places(places, nodes);
}

// In the order of their table, so that each goes to its end.
bool RTree::write_places(Statement& places, std::vector<std::pair<int64_t, int64_t>>& cells) {
  std::ranges::sort(cells);
  for (const auto& [cell, node] : cells) {
    places.reset();
    if (!places.bind(1, cell).bind(2, node).run()) return false;
  }
  return true;
}

bool RTree::write(int64_t number, int depth, const IndexEntry* cells, size_t count) {
  std::string data(node_size_, '\0');
  char* at = append(data.data(), static_cast<uint16_t>(depth));
  at = append(at, static_cast<uint16_t>(count));
  for (const IndexEntry& cell : std::span(cells, count)) {
    at = append(at, static_cast<uint64_t>(cell.id));
    for (const float side : {cell.min_x, cell.max_x, cell.min_y, cell.max_y})
      at = append(at, std::bit_cast<uint32_t>(side));
  }
  write_.reset();
  write_.bind(1, number).lend_bytes(2, data);
  return write_.run();
}

}  // namespace kob::store
