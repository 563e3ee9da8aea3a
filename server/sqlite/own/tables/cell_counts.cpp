/*
 * Sorts the rows of a layer into the cells of a grid by the centres of their envelopes, and
 * tallies statistics for each cell. count() takes the least costly way that the question allows:
 * the index entries alone, those with the plain columns, or the shapes themselves. What the index
 * leaves open ends in add(), which goes by the envelope of the shape itself. All ways meet in
 * place_of(), which gives a cell its place in cells_ and its run of tallies_. go_up() folds a
 * finished count into the level above.
 */
#include "own/tables/cell_counts.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/feature/sqlite_blob.h"
#include "server/store/layers/stored_shape.h"

namespace kob::store {
namespace {

// Where the centre of an envelope lies, as far as its entry tells. SQLite may have moved each side
// out by more than one step of 32 bits.
void find_middle(double least, double greatest, double* from, double* to) {
  constexpr double kSteps = 0x1p-21;
  // An entry from 1000 to 1010 gives 1005 and an error of 1010 / 2^21, about 0.0005. The error
  // follows the larger side and not the width, since the steps of a 32-bit float grow with its
  // magnitude. The result never leaves the entry.
  const double middle = (least + greatest) / 2,
               error = std::max(std::abs(least), std::abs(greatest)) * kSteps;
  *from = std::max(least, middle - error);
  *to = std::min(greatest, middle + error);
}
GX_ENVELOPE centre_of(const IndexEntry& entry) {
  GX_ENVELOPE box;
  find_middle(entry.min_x, entry.max_x, &box.minx, &box.maxx);
  find_middle(entry.min_y, entry.max_y, &box.miny, &box.maxy);
  return box;
}

// By the number of the marker, so that a condition before it can have one.
constexpr char kOneRow[] = "rowid = ?2";
// ?2 makes SQLite count two parameters even when the condition has no marker, so number 1 can be
// bound either way.
constexpr int kValue = 1, kRow = 2;

constexpr Sides kEverywhere{-INFINITY, -INFINITY, INFINITY, INFINITY};

ManySides behind_first(const ManySides& windows) {
  return {windows.begin() + 1, windows.end()};
}
// Sides run least x, least y, greatest x, greatest y. Envelopes that only touch do meet, and a
// window turned inside out, from INFINITY to -INFINITY, meets none.
bool meets(const double (&box)[4], const Sides& window) {
  return box[2] >= window[0] && box[3] >= window[1] && box[0] <= window[2] && box[1] <= window[3];
}

}  // namespace

int32_t CellCounts::count(const CellQuestion& question) {
  statistics_ = question.statistics;
  if (int32_t status = copy_with_system(*layer_->info.coordref, &plane_)) return status;
  if (int32_t status = make_grid(question.grid, question.level)) return status;
  const Condition& condition = question.condition;
  // The index holds envelopes and no columns, so a condition, an order or a limit makes it
  // necessary to read the rows, as does a grid that cannot place a box.
  const bool has_all = condition.sql().empty() && condition.tail().empty();
  if (!has_all || !grid_->knows_boxes()) return read_rows(question);
  if (statistics_.empty()) return count_entries(question, nullptr);
  return question.windows.empty() ? read_columns(question) : read_rows(question);
}

int32_t CellCounts::make_grid(int32_t type, int32_t level) {
  grid_type_ = type;
  level_ = level;
  return GXS_map_shape_error_to_kob(shape::Grid::make(*plane_, type, level, &grid_));
}

// Millions of rows ask for it, mostly for cells that are known.
size_t CellCounts::place_of(const shape::Cell& cell) {
  if (last_ < cells_.size() && cells_[last_].cell == cell) return last_;
  // Growing comes before the search, because spread() refills slots_ and the reference below would
  // dangle. With 1024 slots it happens once 512 cells are known; with none yet, 0 >= 0 makes the
  // first 1024.
  if (2 * cells_.size() >= slots_.size()) spread();
  uint32_t& slot = slot_of(cell);
  if (!slot) {
    cells_.push_back({cell, 0});
    tallies_.resize(tallies_.size() + statistics_.size());
    slot = static_cast<uint32_t>(cells_.size());
  }
  return last_ = slot - 1;
}

// A slot taken by another cell sends the search on to the next one, round the end. It stops
// because at least half the slots are free, and returns the cell's slot or the free one where it
// belongs. slots_ must not be empty.
uint32_t& CellCounts::slot_of(const shape::Cell& cell) {
  const uint64_t mixed = static_cast<uint64_t>(cell.x) * 0x9e3779b97f4a7c15u ^
                         static_cast<uint64_t>(cell.y) * 0xc2b2ae3d27d4eb4fu;
  const size_t most = slots_.size() - 1;
  size_t i = (mixed ^ mixed >> 32) & most;
  while (slots_[i] && !(cells_[slots_[i] - 1].cell == cell)) i = (i + 1) & most;
  return slots_[i];
}

void CellCounts::spread() {
  constexpr size_t kFirst = 1024;
  slots_.assign(std::max(kFirst, 2 * slots_.size()), 0);
  for (size_t i = 0; i < cells_.size(); ++i) slot_of(cells_[i].cell) = static_cast<uint32_t>(i + 1);
}

int32_t CellCounts::count_entries(const CellQuestion& question, std::vector<uint32_t>* rows) {
  const ManySides windows = question.windows.empty() ? ManySides{kEverywhere} : question.windows;
  IndexLeaves leaves(session_.database, "kob_index_" + std::to_string(layer_->id()));
  std::vector<int64_t> unsure;
  int code = leaves.begin(windows[0], behind_first(windows));
  for (; !code && !leaves.entries().empty(); code = leaves.next()) {
    for (const IndexEntry& entry : leaves.entries()) {
      shape::Cell cell;
      const bool has_room =
          !rows || (entry.id >= 0 && static_cast<size_t>(entry.id) < rows->size());
      // Three kinds of rows are read themselves below: those whose id has no room in `rows`, those
      // not wholly inside the first window, and those whose centre cannot be given to one cell.
      if (!has_room || !is_inside(windows[0], entry) || !grid_->find(centre_of(entry), &cell)) {
        unsure.push_back(entry.id);
        continue;
      }
      const size_t place = place_of(cell);
      ++cells_[place].num_rows;
      if (rows) (*rows)[static_cast<size_t>(entry.id)] = static_cast<uint32_t>(place) + 1;
    }
  }
  return code ? fail(code) : read_rows(unsure, question);
}

int64_t CellCounts::num_nodes() {
  Statement last = session_.database.prepare("SELECT max(nodeno) FROM kob_index_" +
                                             std::to_string(layer_->id()) + "_node");
  return last.ok() && last.step() ? last.number(0) : 0;
}

// The index tells the cells, so that no shape is read. That takes a number for each id that a row
// may have, and it does not pay where most ids have gone.
int32_t CellCounts::read_columns(const CellQuestion& question) {
  constexpr int64_t kMostInNode = 64;
  const std::string table = quoted(view(layer_->info.table));
  Statement last = session_.database.prepare("SELECT max(rowid) FROM " + table);
  if (!last.ok() || !last.step()) return session_.dbms_error();
  const int64_t greatest = last.number(0);
  last.reset();
  // With 100 nodes, ids up to 6399 are taken, which makes at most 6400 numbers of 32 bits. Without
  // an index num_nodes() is 0, and the rows are read instead.
  if (greatest < 0 || greatest >= kMostInNode * num_nodes()) return read_rows(question);
  std::vector<uint32_t> places(static_cast<size_t>(greatest) + 1);
  if (int32_t status = count_entries(question, &places)) return status;
  std::string columns;
  for (const Statistic& statistic : statistics_) columns += ", " + statistic.column;
  // The rowid takes the first column, where selection() has the shape, so that add_values() finds
  // the statistics from column 1 on in both.
  Statement row = session_.database.prepare("SELECT rowid" + columns + " FROM " + table);
  if (!row.ok()) return session_.dbms_error();
  for (bool is_there = row.step(); is_there; is_there = row.next()) {
    const int64_t id = row.number(0);
    // 0 also marks the rows that count_entries() had to read: their values are in the tallies
    // already, and adding them here would count them twice.
    const uint32_t place = id >= 0 && id <= greatest ? places[static_cast<size_t>(id)] : 0;
    if (place) add_values(row, place - 1);
  }
  return row.is_done() ? GXE_SUCCESS : session_.dbms_error();
}

int32_t CellCounts::fail(int code) {
  if (session_.database.has_failure()) return session_.dbms_error();
  return session_.dbms_error({code, from_utf8(sqlite3_errstr(code))});
}

std::string CellCounts::selection(const Condition& condition) const {
  std::string columns = quoted(view(layer_->info.spatial_column));
  for (const Statistic& statistic : statistics_) columns += ", " + statistic.column;
  return "SELECT " + columns + " FROM " + quoted(view(layer_->info.table)) + condition.where() +
         condition.tail();
}

int32_t CellCounts::read_rows(const CellQuestion& question) {
  std::vector<int64_t> ids;
  // An order and a limit are those of all rows.
  if (!question.windows.empty() && question.condition.tail().empty() &&
      find_few(question.windows, &ids))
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
    const bool is_there = row.bind(kRow, id).step();
    if (!is_there && !row.is_done()) return session_.dbms_error();
    if (int32_t status = is_there ? add(row, question) : 0) return status;
    row.reset();
  }
  return GXE_SUCCESS;
}

// The rows that the index finds in the windows, in their order. False when to read all takes no
// longer.
bool CellCounts::find_few(const ManySides& windows, std::vector<int64_t>* ids) {
  constexpr size_t kPart = 16;
  const size_t most = static_cast<size_t>(num_nodes()) / kPart;
  IndexLeaves leaves(session_.database, "kob_index_" + std::to_string(layer_->id()));
  if (!leaves.are_few(windows[0], most, behind_first(windows))) return false;
  int code = leaves.begin(windows[0], behind_first(windows));
  for (; !code && !leaves.entries().empty(); code = leaves.next())
    for (const IndexEntry& entry : leaves.entries()) ids->push_back(entry.id);
  // The table is stored by rowid, so ids in order visit its pages one after the other.
  std::ranges::sort(*ids);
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
  const auto meets_box = [&](const Sides& window) { return meets(box, window); };
  // This is tested again here because an index entry may reach further than its shape, and a scan
  // of the whole table has not looked at the windows.
  if (!question.windows.empty() && std::ranges::none_of(question.windows, meets_box))
    return GXE_SUCCESS;
  shape::Cell cell;
  const GX_POINT centre{(box[0] + box[2]) / 2, (box[1] + box[3]) / 2};
  // Rows whose centre no cell holds share the one place of kBeyond, so that they still count.
  const size_t place = place_of(grid_->find(centre, &cell) ? cell : kBeyond);
  ++cells_[place].num_rows;
  add_values(row, place);
  return GXE_SUCCESS;
}

void CellCounts::add_values(const Statement& row, size_t place) {
  // With three statistics, place 2 has the tallies 6 to 8; the second statistic is tally 7 and
  // comes from column 2 of the row.
  for (size_t i = 0; i < statistics_.size(); ++i)
    tallies_[place * statistics_.size() + i].add(statistics_[i].type,
                                                 row.cell(static_cast<int>(i) + 1).get());
}

int32_t CellCounts::go_up() {
  // Cells and tallies are taken out together and slots_ is emptied, since place_of() numbers the
  // cells above from 0 again.
  const std::vector<Counted> below = std::exchange(cells_, {});
  const std::vector<Tally> tallies = std::exchange(tallies_, {});
  slots_.clear();
  last_ = 0;
  const size_t width = statistics_.size();
  for (size_t i = 0; i < below.size(); ++i) {
    const shape::Cell& cell = below[i].cell;
    // around() has to be asked of the grid below, so make_grid() comes last. Cells of 3 and 5 rows
    // with the same cell around them become one of 8. kBeyond has no cell around it and stays.
    const size_t place = place_of(cell == kBeyond ? cell : grid_->around(cell, 1));
    cells_[place].num_rows += below[i].num_rows;
    for (size_t j = 0; j < width; ++j)
      tallies_[place * width + j].add(statistics_[j].type, tallies[i * width + j]);
  }
  return make_grid(grid_type_, level_ - 1);
}

}  // namespace kob::store
