// The rows of a layer by the cells of a grid, with statistics of their columns.
//
// A row belongs to the cell that holds the centre of its envelope. Where rows are only counted, the
// layer's index tells nearly all centres well enough, and the table is not read but for the few
// that lie where cells meet. Otherwise its rows are read once, in the order in which they lie.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_CELL_COUNTS_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_CELL_COUNTS_H_

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/geometry/cells.h"
#include "client/shape/shape.h"
#include "own/layers/index_leaves.h"
#include "own/tables/tally.h"
#include "server/store/database/condition.h"
#include "server/store/layers/layers.h"

namespace kob::store {

struct Statistic {
  int32_t type;        // GX_SUM_STATS and its like
  std::string column;  // as SQL names it
};

struct CellQuestion {
  int32_t grid, level;
  ManySides windows{};  // of which the envelopes of the rows must meet one, if there are any
  std::vector<Statistic> statistics{};
  Condition condition{};           // which may have one marker
  sqlite3_value* value = nullptr;  // for that
};

class CellCounts {
 public:
  CellCounts(Session& s, LayerPtr layer) : session_(s), layer_(std::move(layer)) {}

  // Once. A status of the session.
  int32_t count(const CellQuestion& question);
  // To the cells of the level above, if those below lie in them.
  bool are_nested() const { return grid_->is_nested(); }
  int32_t go_up();

  // Cells have rows. One may have neither code nor outline: that of the rows beyond the grid.
  size_t size() const { return cells_.size(); }
  int64_t num_rows(size_t place) const { return cells_[place].num_rows; }
  bool is_of_grid(size_t place) const { return cells_[place].cell != kBeyond; }
  std::string code(size_t place) const { return grid_->code(cells_[place].cell); }
  int32_t draw(size_t place, GX_SHAPE* target) const {
    return grid_->draw(cells_[place].cell, target);
  }
  const Tally& tally(size_t place, size_t statistic) const {
    return tallies_[place * statistics_.size() + statistic];
  }
  const std::vector<Statistic>& statistics() const { return statistics_; }

 private:
  static constexpr shape::Cell kBeyond{-1, -1};
  struct Counted {
    shape::Cell cell;
    int64_t num_rows;
  };

  int32_t make_grid(int32_t type, int32_t level);
  size_t place_of(const shape::Cell& cell);
  uint32_t& slot_of(const shape::Cell& cell);
  void spread();
  // Notes the places of the cells, from 1 on, by the ids of their rows, if `rows` is given.
  int32_t count_entries(const CellQuestion& question, std::vector<uint32_t>* rows);
  int32_t read_columns(const CellQuestion& question);
  int64_t num_nodes();  // of the index, 0 without one
  int32_t read_rows(const CellQuestion& question);
  int32_t read_rows(const std::vector<int64_t>& ids, const CellQuestion& question);
  bool find_few(const ManySides& windows, std::vector<int64_t>* ids);
  int32_t add(const Statement& row, const CellQuestion& question);
  void add_values(const Statement& row, size_t place);  // those behind the first column
  std::string selection(const Condition& condition) const;
  int32_t fail(int code);

  Session& session_;
  const LayerPtr layer_;
  OwnCoordref plane_;  // the layer's, with its system
  std::unique_ptr<shape::Grid> grid_;
  int32_t grid_type_ = 0, level_ = 0;
  std::vector<Statistic> statistics_;
  std::vector<Counted> cells_;
  std::vector<Tally> tallies_;  // of each cell one for each statistic
  // The places of cells, from 1 on, by their numbers: at most half are taken, and as many as a
  // power of two.
  std::vector<uint32_t> slots_;
  size_t last_ = 0;  // rows that come together often lie in one cell
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_CELL_COUNTS_H_
