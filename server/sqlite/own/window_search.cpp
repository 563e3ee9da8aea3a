#include "own/window_search.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <new>
#include <utility>
#include <vector>

#include "own/layer_functions.h"
#include "own/rtree.h"
#include "server/store/streams/cursor.h"

namespace kob::store {
namespace {

struct Index {
  Session& session;
  const std::string name;
  const int64_t num_rows;  // so many SQLite takes it to have
};

struct CloseBlob {
  void operator()(sqlite3_blob* blob) const { sqlite3_blob_close(blob); }
};

// Its functions that move it give SQLite's code.
class Search : public sqlite3_vtab_cursor {
 public:
  explicit Search(const Index& index) : sqlite3_vtab_cursor{}, index_(index) {}

  bool set_window(int32_t stream, size_t filter) {
    const Session& s = index_.session;
    const auto cursor = s.cursors.find(stream);
    if (cursor == s.cursors.end()) return false;
    for (int i = 0; i < 4; ++i) window_[i] = cursor->second->filters.side(filter, i);
    return true;
  }
  int begin() {
    entries_ = {};
    // A layer that has no index, perhaps since a moment ago, has a view in its place.
    if (!open_tree()) {
      entries_ = database().prepare("SELECT id, minx, miny, maxx, maxy FROM " + index_.name);
      if (!entries_.ok()) return SQLITE_ERROR;
    }
    return find_rows();
  }
  // Only the row with this id. Whether it meets the window its shape tells sooner than the index.
  int begin_at(int64_t id) {
    constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();  // inside of nothing
    place_ = 0;
    rows_.cells = {{id, kUnknown, kUnknown, kUnknown, kUnknown}};
    return SQLITE_OK;
  }
  // Without a look at the leaves themselves.
  bool meets_few_leaves() {
    constexpr size_t kFew = 25;  // some thousand rows
    size_t leaves = 0;
    if (!open_tree()) return false;
    while (!ahead_.empty() && leaves + ahead_.size() <= kFew) {
      int levels = 0;
      if (read_next(&levels)) return false;
      if (levels <= 1)
        leaves += levels ? rows_.cells.size() : 1;
      else
        go_down(levels);
    }
    return ahead_.empty() && leaves <= kFew;
  }
  int next() { return ++place_ < rows_.cells.size() ? SQLITE_OK : find_rows(); }
  bool has_ended() const { return rows_.cells.empty(); }

  int64_t id() const { return rows_.cells[place_].id; }
  bool is_inside() const {
    const IndexEntry& row = rows_.cells[place_];
    return row.min_x >= window_[0] && row.min_y >= window_[1] && row.max_x <= window_[2] &&
           row.max_y <= window_[3];
  }

 private:
  static constexpr int64_t kRoot = 1;
  static constexpr int kAsRootSays = -1;
  struct Place {
    int64_t node;
    int levels_below;
  };

  Database& database() const { return index_.session.database; }
  bool meets(const IndexEntry& entry) const {
    return entry.max_x >= window_[0] && entry.max_y >= window_[1] && entry.min_x <= window_[2] &&
           entry.min_y <= window_[3];
  }
  bool open_tree() {
    sqlite3_blob* root = nullptr;
    sqlite3_blob_open(database().get(), "main", (index_.name + "_node").c_str(), "data", kRoot, 0,
                      &root);
    nodes_.reset(root);
    ahead_ = {{kRoot, kAsRootSays}};
    num_read_ = 0;
    return nodes_ != nullptr;
  }
  int find_rows() {
    place_ = 0;
    rows_.cells.clear();
    return entries_.ok() ? find_entry() : find_leaf();
  }

  // Reads on until a leaf has rows that meet the window.
  int find_leaf() {
    while (rows_.cells.empty() && !ahead_.empty()) {
      int levels = 0;
      if (int code = read_next(&levels)) return code;
      if (levels) go_down(levels);
    }
    return SQLITE_OK;
  }
  // What the next node has within the window, and how many levels are below it.
  int read_next(int* levels) {
    const Place place = ahead_.back();
    ahead_.pop_back();
    if (int code = read(place.node)) return code;
    std::erase_if(rows_.cells, [this](const IndexEntry& entry) { return !meets(entry); });
    *levels = place.levels_below == kAsRootSays ? rows_.depth : place.levels_below;
    return SQLITE_OK;
  }
  void go_down(int levels) {
    for (const IndexEntry& node : rows_.cells) ahead_.push_back({node.id, levels - 1});
    rows_.cells.clear();
  }
  int read(int64_t node) {
    const int code = sqlite3_blob_reopen(nodes_.get(), node);
    if (code == SQLITE_ERROR) return SQLITE_CORRUPT_VTAB;  // it is not there
    if (code) return code;
    data_.resize(sqlite3_blob_bytes(nodes_.get()));
    if (int failed =
            sqlite3_blob_read(nodes_.get(), data_.data(), static_cast<int>(data_.size()), 0))
      return failed;
    return rows_.read(data_) && !goes_in_circles() ? SQLITE_OK : SQLITE_CORRUPT_VTAB;
  }
  // In a damaged tree a node may lie below itself. Most searches end before anybody has to know how
  // many nodes there are.
  bool goes_in_circles() {
    constexpr int64_t kFew = 1000;
    if (++num_read_ != kFew) return num_read_ > kFew && num_read_ > num_nodes_;
    Statement last = database().prepare("SELECT max(nodeno) FROM " + index_.name + "_node");
    num_nodes_ = last.step() ? last.number(0) : 0;
    return num_read_ > num_nodes_;
  }

  int find_entry() {
    while (entries_.step()) {
      const IndexEntry entry =
          index_entry(entries_.number(0),
                      {entries_.real(1), entries_.real(2), entries_.real(3), entries_.real(4)});
      if (!meets(entry)) continue;
      rows_.cells = {entry};
      return SQLITE_OK;
    }
    return entries_.code() == SQLITE_DONE ? SQLITE_OK : entries_.code();
  }

  const Index& index_;
  double window_[4] = {};  // least x, least y, greatest x, greatest y
  std::unique_ptr<sqlite3_blob, CloseBlob> nodes_;
  std::string data_;  // of a node
  Statement entries_;
  std::vector<Place> ahead_;
  int64_t num_read_ = 0, num_nodes_ = 0;
  RTreeNode rows_;  // of the present leaf, those that meet the window
  size_t place_ = 0;
};

// --- What SQLite calls --------------------------------------------------------------------------

// No exception may pass through SQLite.
template <class Work>
int guarded(Work&& work) {
  try {
    return work();
  } catch (const std::bad_alloc&) {
    return SQLITE_NOMEM;
  }
}

enum Column { kId, kIsInside, kStream, kFilter, kIsSmall };
constexpr int kNumArguments = 3;
constexpr int kById = 1;  // a plan

struct Table : sqlite3_vtab {
  explicit Table(const Index& index) : sqlite3_vtab{}, index(index) {}
  const Index& index;
};

int connect(sqlite3* database, void* index, int, const char* const*, sqlite3_vtab** table, char**) {
  sqlite3_vtab_config(database, SQLITE_VTAB_DIRECTONLY);  // no view or trigger knows of streams
  const int code = sqlite3_declare_vtab(
      database,
      "CREATE TABLE found (id INTEGER, is_inside INTEGER, stream HIDDEN, filter HIDDEN, is_small "
      "HIDDEN)");
  return code ? code : guarded([&] {
    *table = new Table(*static_cast<const Index*>(index));
    return SQLITE_OK;
  });
}
int disconnect(sqlite3_vtab* table) {
  delete static_cast<Table*>(table);
  return SQLITE_OK;
}

// Is the argument known, and not 0?
bool is_true(sqlite3_index_info* plan, int constraint) {
  sqlite3_value* value = nullptr;
  return !sqlite3_vtab_rhs_value(plan, constraint, &value) && sqlite3_value_int(value);
}

// Nothing is found without the arguments. The id may be given as well: where something else leaves
// fewer rows than the window, SQLite begins with that. So that it chooses well, the search in a
// large window seems to cost what it would in SQLite's own R-tree.
int choose_plan(sqlite3_vtab* table, sqlite3_index_info* plan) {
  constexpr double kCostOfRow = 6, kCostOfId = 30;
  constexpr int kSides = 4;    // each of which halves the rows
  constexpr int64_t kFew = 6;  // less than SQLite takes any value of an index to have
  int num_given = 0;
  plan->estimatedRows = static_cast<const Table*>(table)->index.num_rows >> kSides;
  for (int i = 0; i < plan->nConstraint; ++i) {
    const auto& constraint = plan->aConstraint[i];
    const bool is_usable = constraint.usable && constraint.op == SQLITE_INDEX_CONSTRAINT_EQ;
    if (constraint.iColumn >= kStream) {
      if (!is_usable) return SQLITE_CONSTRAINT;
      plan->aConstraintUsage[i] = {constraint.iColumn - kStream + 1, true};
      ++num_given;
      if (constraint.iColumn == kIsSmall && is_true(plan, i)) plan->estimatedRows = kFew;
    } else if (constraint.iColumn == kId && is_usable && !plan->idxNum) {
      plan->aConstraintUsage[i] = {kNumArguments + 1, false};
      plan->idxNum = kById;
      plan->idxFlags = SQLITE_INDEX_SCAN_UNIQUE;
    }
  }
  plan->estimatedCost = kCostOfRow * static_cast<double>(plan->estimatedRows);
  if (plan->idxNum == kById) {
    plan->estimatedRows = 1;
    plan->estimatedCost = kCostOfId;
  }
  return num_given == kNumArguments ? SQLITE_OK : SQLITE_CONSTRAINT;
}

int open(sqlite3_vtab* table, sqlite3_vtab_cursor** search) {
  return guarded([&] {
    *search = new Search(static_cast<const Table*>(table)->index);
    return SQLITE_OK;
  });
}
int close(sqlite3_vtab_cursor* search) {
  delete static_cast<Search*>(search);
  return SQLITE_OK;
}
int begin(sqlite3_vtab_cursor* cursor, int plan, const char*, int, sqlite3_value** given) {
  return guarded([&] {
    auto* search = static_cast<Search*>(cursor);
    const auto filter = static_cast<size_t>(sqlite3_value_int(given[1]));
    if (!search->set_window(sqlite3_value_int(given[0]), filter)) return SQLITE_MISUSE;
    return plan == kById ? search->begin_at(sqlite3_value_int64(given[kNumArguments]))
                         : search->begin();
  });
}
int next(sqlite3_vtab_cursor* search) {
  return guarded([&] { return static_cast<Search*>(search)->next(); });
}
int has_ended(sqlite3_vtab_cursor* search) {
  return static_cast<const Search*>(search)->has_ended();
}
int get_column(sqlite3_vtab_cursor* search, sqlite3_context* result, int column) {
  const auto* found = static_cast<const Search*>(search);
  if (column == kId) sqlite3_result_int64(result, found->id());
  if (column == kIsInside) sqlite3_result_int(result, found->is_inside());
  return SQLITE_OK;
}
int get_row_id(sqlite3_vtab_cursor* search, sqlite3_int64* id) {
  *id = static_cast<const Search*>(search)->id();
  return SQLITE_OK;
}

constexpr sqlite3_module kModule = [] {
  sqlite3_module module{};
  module.xConnect = connect;
  module.xDisconnect = disconnect;
  module.xBestIndex = choose_plan;
  module.xOpen = open;
  module.xClose = close;
  module.xFilter = begin;
  module.xNext = next;
  module.xEof = has_ended;
  module.xColumn = get_column;
  module.xRowid = get_row_id;
  return module;
}();

std::string name_of(int32_t index) {
  return to_utf8(index_name(index));
}

// As SQLite's own R-tree guesses it.
int64_t rows_of(Session& s, const std::string& index) {
  constexpr int64_t kLeast = 100, kUnknown = 1 << 20;
  Statement known =
      s.database.prepare("SELECT max(CAST(stat AS INTEGER)) FROM sqlite_stat1 WHERE tbl = ?");
  if (!known.ok() || !known.bind(1, index + "_rowid").step()) return kUnknown;
  return std::max(known.number(0), kLeast);
}

}  // namespace

void add_window_search(Session& s, int32_t index) {
  if (!s.searched_indexes.insert(index).second) return;
  const std::string name = name_of(index), table = name + "_found";
  sqlite3_create_module_v2(s.database.get(), table.c_str(), &kModule,
                           new Index{s, name, rows_of(s, name)},
                           [](void* made) { delete static_cast<Index*>(made); });
  // SQLite asks for the columns of the table when a statement first names it, and tells of that as
  // of a change to the store. So the first one is none that anybody runs.
  sqlite3_stmt* first = nullptr;
  sqlite3_prepare_v2(s.database.get(), ("SELECT id FROM " + table + "(0, 0, 0)").c_str(), -1,
                     &first, nullptr);
  sqlite3_finalize(first);
}

std::string window_search(int32_t index, int32_t stream, size_t filter, bool is_small) {
  return name_of(index) + "_found(" + std::to_string(stream) + ", " + std::to_string(filter) +
         ", " + (is_small ? "1)" : "0)");
}

bool is_small_window(Session& s, int32_t layer, int32_t stream, size_t filter) {
  const Index index{s, name_of(layer), 0};
  Search search(index);
  return search.set_window(stream, filter) && search.meets_few_leaves();
}

}  // namespace kob::store
