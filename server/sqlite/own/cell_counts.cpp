/*
 * Counts the rows of a layer by the grid cell in which the centre of their extent lies, and
 * tallies column statistics per cell. count() sets up the statistics, the coordinate system and
 * the grid, then goes through the entries of the spatial index, reading rows just where an entry
 * leaves doubt, or else reads the rows themselves. Both ways put their results where place_of()
 * says, in cells_ and tallies_, which grow together. go_up() merges these results into the level
 * one lower without reading a row, so it needs a count() before it.
 */
#include "own/cell_counts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "client/shape/feature/sqlite_blob.h"
#include "server/store/layers/stored_shape.h"

namespace kob::store {
namespace {

// Where the centre of an envelope lies, as far as its entry tells. SQLite may have moved each side
// out by more than one step of 32 bits.
void find_middle(double least, double greatest, double* from, double* to) {
  // Relative to the size of the coordinate: at 1000000 it allows about 0.48, where neighbouring
  // 32-bit floats are 0.0625 apart.
  constexpr double kSteps = 0x1p-21;
  const double middle = (least + greatest) / 2,
               error = std::max(std::abs(least), std::abs(greatest)) * kSteps;
  *from = std::max(least, middle - error);
  *to = std::min(greatest, middle + error);
}
// Not a point but the box in which the true centre must lie, so the grid has to place all of it.
GX_ENVELOPE centre_of(const IndexEntry& entry) {
  GX_ENVELOPE box;
  find_middle(entry.min_x, entry.max_x, &box.minx, &box.maxx);
  find_middle(entry.min_y, entry.max_y, &box.miny, &box.maxy);
  return box;
}

// By the number of the marker, so that a condition before it can have one.
constexpr char kOneRow[] = "rowid = ?2";
// The condition's own value is ?1, so the row id takes ?2 and the two can be bound apart.
constexpr int kValue = 1, kRow = 2;

constexpr Sides kEverywhere{-INFINITY, -INFINITY, INFINITY, INFINITY};

}  // namespace

int32_t CellCounts::count(const CellQuestion& question) {
  statistics_ = question.statistics;
  if (int32_t status = copy_with_system(*layer_->info.coordref, &plane_)) return status;
  if (int32_t status = make_grid(question.grid, question.level)) return status;
  const Condition& condition = question.condition;
  // The index has boxes but no columns, so a statistic, a condition or a tail needs the rows. A
  // window does not, as entries can be compared with it.
  const bool only_counts = statistics_.empty() && condition.sql().empty() &&
                           condition.tail().empty() && grid_->knows_boxes();
  return only_counts ? count_entries(question) : read_rows(question);
}

int32_t CellCounts::make_grid(int32_t type, int32_t level) {
  grid_type_ = type;
  level_ = level;
  return GXS_map_shape_error_to_kob(shape::Grid::make(*plane_, type, level, &grid_));
}

// With three statistics, the cell at place 2 has tallies 6 to 8. Callers keep the place, not a
// reference, because both vectors may move when a cell is added.
size_t CellCounts::place_of(const shape::Cell& cell) {
  if (last_ < cells_.size() && cells_[last_].cell == cell) return last_;
  const auto [known, is_new] = places_.try_emplace(cell, cells_.size());
  if (is_new) {
    cells_.push_back({cell, 0});
    tallies_.resize(tallies_.size() + statistics_.size());
  }
  return last_ = known->second;
}

int32_t CellCounts::count_entries(const CellQuestion& question) {
  const Sides window = question.window.value_or(kEverywhere);
  IndexLeaves leaves(session_.database, "kob_index_" + std::to_string(layer_->id()));
  std::vector<int64_t> unsure;
  int code = leaves.begin(window);
  for (; !code && !leaves.entries().empty(); code = leaves.next()) {
    for (const IndexEntry& entry : leaves.entries()) {
      shape::Cell cell;
      // Sides in the index are rounded outwards, so an entry that crosses the window's edge may
      // belong to a shape outside it. Such rows are read afterwards, and no entry is counted
      // twice.
      if (is_inside(window, entry) && grid_->find(centre_of(entry), &cell))
        ++cells_[place_of(cell)].num_rows;
      else
        unsure.push_back(entry.id);
    }
  }
  return code ? fail(code) : read_rows(unsure, question);
}

// A code can come without a failure noted at the database; then SQLite's general text for that
// code is the message.
int32_t CellCounts::fail(int code) {
  if (session_.database.has_failure()) return session_.dbms_error();
  return session_.dbms_error({code, from_utf8(sqlite3_errstr(code))});
}

// The shape is column 0 and statistic i is column i + 1, which add() relies on.
std::string CellCounts::selection(const Condition& condition) const {
  std::string columns = quoted(view(layer_->info.spatial_column));
  for (const Statistic& statistic : statistics_) columns += ", " + statistic.column;
  return "SELECT " + columns + " FROM " + quoted(view(layer_->info.table)) + condition.where() +
         condition.tail();
}

int32_t CellCounts::read_rows(const CellQuestion& question) {
  std::vector<int64_t> ids;
  // An order and a limit are those of all rows.
  if (question.window && question.condition.tail().empty() && find_few(*question.window, &ids))
    return read_rows(ids, question);
  Statement row = session_.database.prepare(selection(question.condition));
  if (!row.ok()) return session_.dbms_error();
  if (row.num_markers()) row.has_bound(sqlite3_bind_value(row.get(), kValue, question.value));
  for (bool is_there = row.step(); is_there; is_there = row.next())
    if (int32_t status = add(row, question)) return status;
  return row.is_done() ? GXE_SUCCESS : session_.dbms_error();
}

int32_t CellCounts::read_rows(const std::vector<int64_t>& ids, const CellQuestion& question) {
  Statement row = session_.database.prepare(selection(Condition(question.condition).also(kOneRow)));
  if (!row.ok()) return session_.dbms_error();
  if (question.value) row.has_bound(sqlite3_bind_value(row.get(), kValue, question.value));
  for (const int64_t id : ids) {
    // No row and no failure means that the row does not meet the condition, so it is passed over.
    const bool is_there = row.bind(kRow, id).step();
    if (!is_there && !row.is_done()) return session_.dbms_error();
    if (int32_t status = is_there ? add(row, question) : 0) return status;
    // SQLite refuses to bind a statement that has been stepped and not reset. The value at ?1
    // outlasts the reset.
    row.reset();
  }
  return GXE_SUCCESS;
}

// The rows that the index finds in a window, in their order. False when to read all takes no
// longer.
bool CellCounts::find_few(const Sides& window, std::vector<int64_t>* ids) {
  constexpr size_t kPart = 16;
  const std::string index = "kob_index_" + std::to_string(layer_->id());
  Statement last = session_.database.prepare("SELECT max(nodeno) FROM " + index + "_node");
  // The highest node number stands for the size of the index: 1600 allows 100, and below 16, or
  // after a failure, it is 0.
  const size_t most = last.ok() && last.step() ? static_cast<size_t>(last.number(0)) / kPart : 0;
  IndexLeaves leaves(session_.database, index);
  if (!leaves.are_few(window, most)) return false;
  int code = leaves.begin(window);
  for (; !code && !leaves.entries().empty(); code = leaves.next())
    for (const IndexEntry& entry : leaves.entries()) ids->push_back(entry.id);
  std::ranges::sort(*ids);
  // After a failure the ids may be incomplete; the caller then leaves them and reads all rows.
  return !code;
}

int32_t CellCounts::add(const Statement& row, const CellQuestion& question) {
  const std::string_view blob = row.bytes(0);
  if (row.is_null(0)) return GXE_SUCCESS;
  GX_SHAPE reference{};
  reference.coordref = plane_.get();
  double box[4];
  if (GXS_sqliteblob_get_extent(blob.data(), static_cast<int32_t>(blob.size()), &reference, box))
    return session_.error(GXE_DBMS_ERROR, SQLITE_MISMATCH, u"A value of the column is no shape");
  if (box[0] > box[2]) return GXE_SUCCESS;  // an empty one lies nowhere
  if (const auto& window = question.window;
      window && (box[2] < (*window)[0] || box[3] < (*window)[1] || box[0] > (*window)[2] ||
                 box[1] > (*window)[3]))
    return GXE_SUCCESS;
  shape::Cell cell;
  const GX_POINT centre{(box[0] + box[2]) / 2, (box[1] + box[3]) / 2};
  // A centre outside the grid still counts, in a cell of its own.
  const size_t place = place_of(grid_->find(centre, &cell) ? cell : kBeyond);
  ++cells_[place].num_rows;
  for (size_t i = 0; i < statistics_.size(); ++i)
    tallies_[place * statistics_.size() + i].add(statistics_[i].type,
                                                 row.cell(static_cast<int>(i) + 1).get());
  return GXE_SUCCESS;
}

int32_t CellCounts::go_up() {
  const std::vector<Counted> below = std::exchange(cells_, {});
  const std::vector<Tally> tallies = std::exchange(tallies_, {});
  places_.clear();
  last_ = 0;
  const size_t width = statistics_.size();
  for (size_t i = 0; i < below.size(); ++i) {
    const shape::Cell& cell = below[i].cell;
    // Two cells with 3 and 5 rows around which the same larger cell lies become one with 8. This
    // uses the old grid, so the new one is made last.
    const size_t place = place_of(cell == kBeyond ? cell : grid_->around(cell, 1));
    cells_[place].num_rows += below[i].num_rows;
    for (size_t j = 0; j < width; ++j)
      tallies_[place * width + j].add(statistics_[j].type, tallies[i * width + j]);
  }
  return make_grid(grid_type_, level_ - 1);
}

}  // namespace kob::store
