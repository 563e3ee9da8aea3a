#include "platform/sqlite/bulk_index.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <limits>
#include <string>
#include <utility>

#include "platform/sqlite/archives.h"
#include "platform/sqlite/layers.h"
#include "platform/sqlite/sql_function.h"

namespace kob::sqlite {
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

// Sorts entries into tiles of `capacity`: slices by x, and within each by y.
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

std::string index_name(int32_t index) {
  return index < 0 ? "kob_vindex_" + std::to_string(-index) : "kob_index_" + std::to_string(index);
}

// Writes the tables behind an R-tree.
//
//   _node    by number, the root is 1: depth of the tree (only in the root) and number of cells, 2
//            bytes each; the cells: id of the row, or number of the node, 8 bytes; min x, max x,
//            min y, max y, 4 bytes each. All big-endian; the rest of the blob is zero.
//   _parent  the node above each but the root
//   _rowid   the leaf of each row
class TreeWriter {
 public:
  TreeWriter(Session& s, int32_t index)
      : table_(index_name(index)),
        node_(s.database.prepare("INSERT OR REPLACE INTO " + table_ + "_node VALUES (?, ?)")),
        parent_(s.database.prepare("INSERT INTO " + table_ + "_parent VALUES (?, ?)")),
        leaf_(s.database.prepare("INSERT INTO " + table_ + "_rowid VALUES (?, ?)")) {
    Statement root =
        s.database.prepare("SELECT length(data) FROM " + table_ + "_node WHERE nodeno = 1");
    if (root.step()) node_size_ = static_cast<size_t>(root.number(0));
  }

  bool write(std::vector<IndexEntry> entries) {
    if (node_size_ < kHead + 2 * kCell) return false;
    const size_t most = (node_size_ - kHead) / kCell;
    // Rows that come later would have to split a node that is full.
    const size_t capacity = most - most / 5;
    std::vector<std::pair<int64_t, int64_t>> leaves;
    leaves.reserve(entries.size());
    for (int depth = 0;; ++depth) {
      const bool is_root = entries.size() <= most;
      if (!is_root) sort_into_tiles(entries, capacity);
      std::vector<IndexEntry> above;
      const size_t step = is_root ? most : capacity;
      for (size_t i = 0; i < entries.size(); i += step) {
        const size_t count = std::min(step, entries.size() - i);
        const int64_t number = is_root ? 1 : ++last_node_;
        for (size_t j = i; j < i + count; ++j) {
          if (depth == 0) {
            leaves.push_back({entries[j].id, number});
          } else if (!put(parent_, entries[j].id, number)) {
            return false;
          }
        }
        above.push_back(write_node(number, is_root ? depth : 0, &entries[i], count));
        if (failed_) return false;
      }
      if (is_root) break;
      entries = std::move(above);
    }
    // In the order of the table, so that each goes to its end.
    std::ranges::sort(leaves);
    for (const auto& [row, node] : leaves)
      if (!put(leaf_, row, node)) return false;
    return true;
  }

 private:
  static constexpr size_t kHead = 4, kCell = 24;

  template <class T>
  static char* append(char* at, T value) {
    for (int shift = 8 * (sizeof value - 1); shift >= 0; shift -= 8)
      *at++ = static_cast<char>(value >> shift);
    return at;
  }
  bool put(Statement& statement, int64_t key, int64_t value) {
    statement.reset();
    return statement.bind(1, key).bind(2, value).run();
  }
  // Gives the entry of the node for the level above.
  IndexEntry write_node(int64_t number, int depth, const IndexEntry* entries, size_t count) {
    std::string data(node_size_, '\0');
    char* at = append(data.data(), static_cast<uint16_t>(depth));
    at = append(at, static_cast<uint16_t>(count));
    IndexEntry all = entries[0];
    all.id = number;
    for (size_t i = 0; i < count; ++i) {
      const IndexEntry& e = entries[i];
      at = append(at, static_cast<uint64_t>(e.id));
      for (const float side : {e.min_x, e.max_x, e.min_y, e.max_y})
        at = append(at, std::bit_cast<uint32_t>(side));
      all.min_x = std::min(all.min_x, e.min_x);
      all.max_x = std::max(all.max_x, e.max_x);
      all.min_y = std::min(all.min_y, e.min_y);
      all.max_y = std::max(all.max_y, e.max_y);
    }
    node_.reset();
    node_.bind(1, number);
    sqlite3_bind_blob(node_.get(), 2, data.data(), static_cast<int>(data.size()), SQLITE_STATIC);
    failed_ = !node_.run();
    return all;
  }

  const std::string table_;
  Statement node_, parent_, leaf_;
  size_t node_size_ = 0;
  int64_t last_node_ = 1;
  bool failed_ = false;
};

// kob_gathered(layer, place, part): the id of a gathered entry, min x, max x, min y, max y.
void gathered(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto entries = s.bulk.find(sqlite3_value_int(arguments[0]));
  const auto place = static_cast<size_t>(sqlite3_value_int64(arguments[1]));
  if (entries == s.bulk.end() || place >= entries->second.size()) return;
  const IndexEntry& e = entries->second[place];
  const int part = sqlite3_value_int(arguments[2]);
  if (part == 0) return sqlite3_result_int64(context, e.id);
  const float sides[] = {e.min_x, e.max_x, e.min_y, e.max_y};
  sqlite3_result_double(context, sides[(part - 1) & 3]);
}

// SQLite keeps the pages that a statement changes, in case that it fails: so one statement, not one
// for each entry.
bool add_to_index(Session& s, int32_t index, std::vector<IndexEntry>& entries) {
  constexpr size_t kTile = 40;  // about a node
  sort_into_tiles(entries, kTile);
  const std::string id = std::to_string(index);
  std::string parts;
  for (int i = 0; i < 5; ++i)
    parts += (i ? ", kob_gathered(" : "kob_gathered(") + id + ", i, " + std::to_string(i) + ")";
  const std::string sql =
      "WITH RECURSIVE place(i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM place WHERE i + 1 < ?) "
      "INSERT OR REPLACE INTO " +
      index_name(index) + " SELECT " + parts + " FROM place";
  Statement add = s.database.prepare(sql);
  if (!add.ok()) {  // the first time
    add_function<gathered>(s.database.get(), "kob_gathered", 3, SQLITE_UTF8 | SQLITE_DIRECTONLY,
                           &s);
    add = s.database.prepare(sql);
  }
  return add.ok() && add.bind(1, static_cast<int64_t>(entries.size())).run();
}

bool write_index(Session& s, int32_t index, std::vector<IndexEntry>& entries) {
  Statement other = s.database.prepare("SELECT 1 FROM " + index_name(index) + "_rowid LIMIT 1");
  const bool is_empty = !other.step();
  if (is_empty && other.code() != SQLITE_DONE) return false;  // nobody knows: a tree may be there
  other.reset();
  return is_empty ? TreeWriter(s, index).write(entries) : add_to_index(s, index, entries);
}

int32_t write_gathered(Session& s) {
  while (!s.bulk.empty()) {
    const auto gathered = s.bulk.begin();
    if (!gathered->second.empty()) {
      const int32_t status = s.whole([&] {
        return write_index(s, gathered->first, gathered->second) ? GXE_SUCCESS : s.dbms_error();
      });
      if (status != GXE_SUCCESS) return status;
    }
    s.bulk.erase(gathered);
  }
  return GXE_SUCCESS;
}

}  // namespace

IndexEntry index_entry(int64_t id, const double (&envelope)[4]) {
  return {id, down(envelope[0]), up(envelope[2]), down(envelope[1]), up(envelope[3])};
}

void begin_bulk(Session& s, int32_t index) {
  // Fails for a layer without a spatial index, which has a view in its place.
  const std::string id = std::to_string(std::abs(index));
  Statement others = s.database.prepare(
      "SELECT 1 FROM " + index_name(index) +
      "_rowid WHERE 0 UNION ALL SELECT 1 FROM sqlite_schema JOIN kob_layers ON layer_id = " + id +
      " WHERE type = 'trigger' AND tbl_name = table_name COLLATE NOCASE AND name NOT LIKE 'kob~_%' "
      "ESCAPE '~' LIMIT 1");
  if (others.ok() && !others.step() && others.code() == SQLITE_DONE) s.bulk[index];
}

void begin_copy(Session& s) {
  // Where none can begin, each block fails or succeeds by itself.
  if (!s.database.in_transaction()) s.copies = s.database.run("BEGIN IMMEDIATE");
}

int32_t end_copy(Session& s) {
  if (!std::exchange(s.copies, false)) return std::exchange(s.copy_failure, 0);
  int32_t status = std::exchange(s.lost_transaction, 0);
  if (!status) status = end_bulk(s);
  if (!status) status = s.run("COMMIT");
  if (status && s.database.in_transaction()) s.database.run("ROLLBACK");
  s.lost_transaction = 0;
  return status;
}

int32_t end_bulk(Session& s) {
  const bool in_transaction = s.database.in_transaction();
  int32_t status = end_archive_loads(s);  // whose indexes are then written with the others
  if (!status) status = write_gathered(s);
  // SQLite has given up the transaction, with all of its rows: the commit has to tell.
  if (status && in_transaction && !s.database.in_transaction()) {
    s.lost_transaction = status;
    s.database.run("BEGIN");
  }
  return status;
}

}  // namespace kob::sqlite
