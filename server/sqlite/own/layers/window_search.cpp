#include "own/layers/window_search.h"

#include <algorithm>
#include <limits>

#include "own/database/searched_table.h"
#include "own/layers/index_leaves.h"
#include "server/store/streams/cursor.h"

namespace kob::store {
namespace {

struct SearchedIndex {
  Session& session;
  const std::string name;
  const int64_t num_rows;  // so many SQLite takes it to have
};

enum Column { kId, kIsInside, kStream, kFilter, kIsSmall };
constexpr int kNumArguments = 3;
constexpr int kById = 1;  // a plan

// Is the argument known, and not 0?
bool is_true(sqlite3_index_info* plan, int constraint) {
  sqlite3_value* value = nullptr;
  return !sqlite3_vtab_rhs_value(plan, constraint, &value) && sqlite3_value_int(value);
}

class Search {
 public:
  using Source = SearchedIndex;
  explicit Search(const SearchedIndex& index)
      : index_(index), leaves_(index.session.database, index.name) {}
  static std::string declaration() {
    return "CREATE TABLE found (id INTEGER, is_inside INTEGER, stream HIDDEN, filter HIDDEN, "
           "is_small HIDDEN)";
  }
  static int choose_plan(const SearchedIndex& index, sqlite3_index_info* plan);

  bool set_window(int32_t stream, size_t filter) {
    const Session& s = index_.session;
    const auto cursor = s.cursors.find(stream);
    if (cursor == s.cursors.end()) return false;
    const SpatialFilter* found = cursor->second->settings.filters.find(filter);
    window_ = {};
    others_.clear();
    if (!found || found->windows().empty()) return true;
    for (const GX_ENVELOPE& e : found->windows())
      others_.push_back({e.minx, e.miny, e.maxx, e.maxy});
    window_ = others_.front();
    others_.erase(others_.begin());
    return true;
  }
  int begin(int plan, sqlite3_value** given, std::string*) {
    const auto filter = static_cast<size_t>(sqlite3_value_int(given[1]));
    if (!set_window(sqlite3_value_int(given[0]), filter)) return SQLITE_MISUSE;
    place_ = 0;
    if (plan != kById) return leaves_.begin(window_, others_);
    // Only that row. Whether it meets the window its shape tells sooner than the index.
    constexpr float kUnknown = std::numeric_limits<float>::quiet_NaN();  // inside of nothing
    const int64_t id = sqlite3_value_int64(given[kNumArguments]);
    leaves_.begin_with({id, kUnknown, kUnknown, kUnknown, kUnknown});
    return SQLITE_OK;
  }
  bool meets_few_leaves() {
    constexpr size_t kFew = 25;  // some thousand rows
    return leaves_.are_few(window_, kFew, others_);
  }
  int next() {
    if (++place_ < leaves_.entries().size()) return SQLITE_OK;
    place_ = 0;
    return leaves_.next();
  }
  bool has_ended() const { return leaves_.entries().empty(); }

  int64_t row_id() const { return leaves_.entries()[place_].id; }
  void tell(int column, sqlite3_context* result) const {
    if (column == kId) sqlite3_result_int64(result, row_id());
    if (column == kIsInside)
      sqlite3_result_int(result, is_inside(window_, leaves_.entries()[place_]));
  }

 private:
  const SearchedIndex& index_;
  IndexLeaves leaves_;
  Sides window_{};
  ManySides others_;  // of the same filter
  size_t place_ = 0;
};

// Nothing is found without the arguments. The id may be given as well: where something else leaves
// fewer rows than the window, SQLite begins with that. So that it chooses well, the search in a
// large window seems to cost what it would in SQLite's own R-tree.
int Search::choose_plan(const SearchedIndex& index, sqlite3_index_info* plan) {
  constexpr double kCostOfRow = 6, kCostOfId = 30;
  constexpr int kSides = 4;    // each of which halves the rows
  constexpr int64_t kFew = 6;  // less than SQLite takes any value of an index to have
  int num_given = 0;
  plan->estimatedRows = index.num_rows >> kSides;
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
  SearchedTable<Search>::add(s.database.get(), table, {s, name, rows_of(s, name)},
                             "SELECT id FROM " + table + "(0, 0, 0)");
}

std::string window_search(int32_t index, int32_t stream, size_t filter, bool is_small) {
  return name_of(index) + "_found(" + std::to_string(stream) + ", " + std::to_string(filter) +
         ", " + (is_small ? "1)" : "0)");
}

bool is_small_window(Session& s, int32_t layer, int32_t stream, size_t filter) {
  const SearchedIndex index{s, name_of(layer), 0};
  Search search(index);
  return search.set_window(stream, filter) && search.meets_few_leaves();
}

}  // namespace kob::store
