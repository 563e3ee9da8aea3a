#include "own/layers/index_leaves.h"

#include <algorithm>

namespace kob::store {

int IndexLeaves::begin(const Sides& window, ManySides others) {
  window_ = window;
  others_ = std::move(others);
  entries_ = {};
  if (!open_tree()) {
    entries_ = database_.prepare("SELECT id, minx, miny, maxx, maxy FROM " + index_);
    if (!entries_.ok()) return SQLITE_ERROR;
  }
  return next();
}

bool IndexLeaves::are_few(const Sides& window, size_t most, ManySides others) {
  window_ = window;
  others_ = std::move(others);
  size_t leaves = 0;
  if (!open_tree()) return false;
  while (!ahead_.empty() && leaves + ahead_.size() <= most) {
    int levels = 0;
    if (read_next(&levels)) return false;
    if (levels <= 1)
      leaves += levels ? rows_.cells.size() : 1;
    else
      go_down(levels);
  }
  return ahead_.empty() && leaves <= most;
}

bool IndexLeaves::open_tree() {
  const std::string nodes = index_ + "_node";
  sqlite3_blob* root = nullptr;
  // Without a schema it finds what hides the index from this session (hide_index_sql), and where
  // there is none that of an attached store.
  if (!sqlite3_table_column_metadata(database_.get(), "main", nodes.c_str(), nullptr, nullptr,
                                     nullptr, nullptr, nullptr, nullptr))
    sqlite3_blob_open(database_.get(), nullptr, nodes.c_str(), "data", kRoot, 0, &root);
  nodes_.reset(root);
  ahead_ = {{kRoot, kAsRootSays}};
  num_read_ = 0;
  return nodes_ != nullptr;
}

// Reads on until a leaf has rows that meet the window.
int IndexLeaves::find_leaf() {
  while (rows_.cells.empty() && !ahead_.empty()) {
    int levels = 0;
    if (int code = read_next(&levels)) return code;
    if (levels) go_down(levels);
  }
  return SQLITE_OK;
}

// What the next node has within the window, and how many levels are below it.
int IndexLeaves::read_next(int* levels) {
  const Place place = ahead_.back();
  ahead_.pop_back();
  if (int code = read(place.node)) return code;
  std::erase_if(rows_.cells, [this](const IndexEntry& entry) { return !meets(entry); });
  // Most others lie where the layer has nothing.
  if (place.levels_below == kAsRootSays)
    std::erase_if(others_, [this](const Sides& window) {
      return std::ranges::none_of(rows_.cells,
                                  [&](const IndexEntry& entry) { return meets(entry, window); });
    });
  *levels = place.levels_below == kAsRootSays ? rows_.depth : place.levels_below;
  return SQLITE_OK;
}

void IndexLeaves::go_down(int levels) {
  for (const IndexEntry& node : rows_.cells) ahead_.push_back({node.id, levels - 1});
  rows_.cells.clear();
}

int IndexLeaves::read(int64_t node) {
  const int code = sqlite3_blob_reopen(nodes_.get(), node);
  if (code == SQLITE_ERROR) return SQLITE_CORRUPT_VTAB;  // it is not there
  if (code) return code;
  data_.resize(sqlite3_blob_bytes(nodes_.get()));
  if (int failed = sqlite3_blob_read(nodes_.get(), data_.data(), static_cast<int>(data_.size()), 0))
    return failed;
  return rows_.read(data_) && !goes_in_circles() ? SQLITE_OK : SQLITE_CORRUPT_VTAB;
}

// In a damaged tree a node may lie below itself. Most searches end before anybody has to know how
// many nodes there are.
bool IndexLeaves::goes_in_circles() {
  constexpr int64_t kFew = 1000;
  if (++num_read_ != kFew) return num_read_ > kFew && num_read_ > num_nodes_;
  num_nodes_ = most_nodes(database_, index_ + "_node", data_.size());
  return num_read_ > num_nodes_;
}

int IndexLeaves::find_entry() {
  while (entries_.step()) {
    const IndexEntry entry = index_entry(entries_.number(0), {entries_.real(1), entries_.real(2),
                                                              entries_.real(3), entries_.real(4)});
    if (!meets(entry)) continue;
    rows_.cells = {entry};
    return SQLITE_OK;
  }
  return entries_.code() == SQLITE_DONE ? SQLITE_OK : entries_.code();
}

}  // namespace kob::store
