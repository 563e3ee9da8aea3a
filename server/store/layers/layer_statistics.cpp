// What is in a layer, in a query, and in the cells of extents, counted shape by shape.
#include <algorithm>
#include <cmath>
#include <map>
#include <optional>

#include "base/geometry/tq.h"
#include "base/protocol/extent_stats_record.h"
#include "base/protocol/layer_stats_record.h"
#include "base/protocol/query_record.h"
#include "base/protocol/release_query.h"
#include "own/layers/layer_index.h"
#include "own/tables/row_key.h"
#include "server/store/layers/extents.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/query_sql.h"
#include "server/store/streams/streams.h"

namespace kob::store {
namespace {

// The id of a row. `name` is what the statement calls its table, which may have none.
std::string id_sql(Session& s, const std::string& name, std::u16string_view table) {
  return has_row_ids(s, table) ? name + "." + row_id_of(s, table) : "0";
}

// The least and the greatest of some numbers, and their mean; all 0 without any.
struct Range {
  double min = 0, max = 0, sum = 0;
  int64_t count = 0;
  void add(double value) {
    min = count ? std::min(min, value) : value;
    max = count ? std::max(max, value) : value;
    sum += value;
    ++count;
  }
  double mean() const { return count ? sum / static_cast<double>(count) : 0; }
};

class Count {
 public:
  explicit Count(const Layer& layer) {
    stats_.layer_id = layer.id();
    stats_.lastModified = layer.info.creation_date;
    stats_.bounds = Extent().envelope;
  }
  void add(const GX_SHAPE* shape, int64_t row) {
    int32_t type = GX_NIL, num_points = 0;
    TqShapeGetType(shape, &type);
    ++stats_.TotalFeatures;
    if (int64_t* number = number_of(type)) ++*number;
    ids_.add(static_cast<double>(row));
    if (type == GX_NIL) return;
    if (!TqShapeGetNumPoints(shape, 0, 0, &num_points)) points_.add(num_points);
    GX_ENVELOPE e{};
    if (!TqShapeGetExtent(shape, 0, &e)) {
      GX_ENVELOPE& bounds = stats_.bounds;
      bounds = {std::min(bounds.minx, e.minx), std::min(bounds.miny, e.miny),
                std::max(bounds.maxx, e.maxx), std::max(bounds.maxy, e.maxy)};
    }
    double size = 0;
    const int32_t kind = type & ~GX_MULTIPART;
    if (kind == GX_AREA && !TqShapeGetArea(shape, 0, &size)) areas_.add(size);
    if (kind >= GX_LINE && !TqShapeGetLength(shape, 0, &size)) lengths_.add(size);
  }
  GX_LAYER_STATS result() const {
    GX_LAYER_STATS r = stats_;
    r.minFid = static_cast<int64_t>(ids_.min);
    r.maxFid = static_cast<int64_t>(ids_.max);
    r.minPoints = static_cast<int64_t>(points_.min);
    r.maxPoints = static_cast<int64_t>(points_.max);
    r.minArea = areas_.min;
    r.maxArea = areas_.max;
    r.minLength = lengths_.min;
    r.maxLength = lengths_.max;
    r.averagePoints = points_.mean();
    r.averageArea = areas_.mean();
    r.averageLength = lengths_.mean();
    return r;
  }

 private:
  int64_t* number_of(int32_t type) {
    const bool is_multi = type & GX_MULTIPART;
    switch (type & ~GX_MULTIPART) {
      case GX_NIL:
        return &stats_.NILs;
      case GX_LINE:
        return is_multi ? &stats_.MultiLINEs : &stats_.LINEs;
      case GX_SIMPLE_LINE:
        return is_multi ? &stats_.MultiSIMPLE_LINEs : &stats_.SIMPLE_LINEs;
      case GX_AREA:
        return is_multi ? &stats_.MultiAREAs : &stats_.AREAs;
      default:
        return is_multi ? &stats_.MultiPOINTs : &stats_.POINTs;
    }
  }

  GX_LAYER_STATS stats_{};
  Range ids_, points_, areas_, lengths_;
};

// With the ids of their rows, which the query gives in its second column.
int32_t add_shapes(Session& s, Statement& row, const LayerPtr& layer, Count* count) {
  return for_each_shape(s, row, layer,
                        [&](const GX_SHAPE* shape) { count->add(shape, row.number(1)); });
}

void answer(Session& s, int32_t status, const Count* count) {
  s.answer(status);
  if (status) return;
  const GX_LAYER_STATS stats = count->result();
  s.pass(CH_write_gx_layer_stats, &stats);
}

// Leaves the cursor with a query for the shapes of its first layer.
int32_t ask_for_shapes(Session& s, Cursor& cursor, const OwnQuery& given, LayerPtr* layer) {
  Query query;
  int32_t status = take_query(s, given, cursor.settings.sight.seen, &query);
  const std::string column = first_layer(s, query, layer);
  if (!status && !*layer) status = why_not_found(s, GXE_LAYER_NOT_FOUND);
  if (status) return status;
  const std::string table = column.substr(0, column.rfind('.'));
  ask_instead(view(given.prefixclause),
              column + ", " + id_sql(s, table, view((*layer)->info.table)), &query);
  if (!limits_rows(query.tail)) query.tail.clear();
  return prepare_question(s, cursor, std::move(query), *layer);
}

// --- Cells ---

struct Cell {
  int64_t num_features = 0, num_points = 0;
};
// A shape counts where its middle lies, so that no cell has it twice. That may be some turns around
// the earth away.
class Cells {
 public:
  Cells(const GX_EXTENT_STATS_ENVP& searched, const shape::Turn& turn)
      : e_(searched),
        turn_(shape::is_on_earth(searched.envelope, turn) ? std::abs(turn.length) : 0) {}
  const GX_ENVELOPE& envelope() const { return e_.envelope; }
  void add(const GX_ENVELOPE& shape, int32_t num_points) {
    double x = (shape.minx + shape.maxx) / 2;
    const double y = (shape.miny + shape.maxy) / 2;
    const GX_ENVELOPE& e = e_.envelope;
    if (turn_ > 0 && (x < e.minx || x > e.maxx)) x += std::ceil((e.minx - x) / turn_) * turn_;
    if (x < e.minx || x > e.maxx || y < e.miny || y > e.maxy) return;
    Cell& cell =
        cells_[{place(y, e.miny, e.maxy, e_.nCellsY), place(x, e.minx, e.maxx, e_.nCellsX)}];
    ++cell.num_features;
    cell.num_points += num_points;
  }
  // Those with something in them.
  void append_to(std::vector<GX_EXTENT_STATS>* all) const {
    const GX_ENVELOPE& e = e_.envelope;
    const double width = (e.maxx - e.minx) / e_.nCellsX, height = (e.maxy - e.miny) / e_.nCellsY;
    for (const auto& [at, cell] : cells_) {
      const double x = e.minx + at.second * width, y = e.miny + at.first * height;
      all->push_back({{x, y, x + width, y + height}, cell.num_features, cell.num_points});
    }
  }

 private:
  static int32_t place(double value, double min, double max, int32_t count) {
    const double part = max > min ? (value - min) / (max - min) : 0;
    return std::min(static_cast<int32_t>(part * count), count - 1);
  }
  const GX_EXTENT_STATS_ENVP e_;
  const double turn_;  // 0 where the plane has none
  std::map<std::pair<int32_t, int32_t>, Cell> cells_;
};

std::vector<GX_EXTENT_STATS_ENVP> read_searched(Session& s) {
  constexpr int32_t kMost = 1 << 24;  // a client has them all in its memory
  int32_t count = s.read<int32_t>();
  if (count < 1 || count > kMost) s.check(GXE_INVALID_PARAMETER);
  std::vector<GX_EXTENT_STATS_ENVP> searched(count);
  s.pass(CH_read_extent_stats_envp_list, searched.data(), &count);
  return searched;
}

double area(const GX_ENVELOPE& e) {
  return (e.maxx - e.minx) * (e.maxy - e.miny);
}

// Leaves only rows that the index finds within the extents, where that are fewer than all. They are
// those of the file, and of them the query must not choose some by their number.
int32_t limit_to_extents(Session& s, Cursor& cursor, const Layer& layer, const shape::Turn& turn,
                         const std::vector<Cells>& extents) {
  constexpr size_t kMost = 100;       // for more of them a statement would grow too long
  constexpr double kFewOfAll = 0.25;  // or it is faster to read the table
  Query& query = cursor.plan.query;
  const Source* source = source_of(layer, query);
  std::vector<GX_ENVELOPE> windows;
  double searched = 0;
  const bool stays_within_ends = !may_lie_beyond_end(s, layer, turn);
  for (const Cells& extent : extents) {
    const GX_ENVELOPE& e = extent.envelope();
    searched += area(e);
    const bool is_once = stays_within_ends && shape::is_amid(e, turn);
    for (const GX_ENVELOPE& window : shape::at_all_turns(e, is_once ? shape::Turn{} : turn))
      windows.push_back(window);
  }
  if (!source || source->others || !has_spatial_index(layer) || !query.tail.empty() ||
      windows.size() > kMost || searched > kFewOfAll * area(indexed_envelope(s, layer)))
    return GXE_SUCCESS;
  int place = cursor.statement.num_markers();  // the client's own come first
  add_to(query.where, rows_in_windows(s, layer, source->name, windows.size()), " AND ");
  if (int32_t status = cursor.prepare_query(s, std::move(query), ReadBy::kServer)) return status;
  if (int32_t status = cursor.bind_parameters(s, cursor.statement)) return status;
  for (const GX_ENVELOPE& e : windows)
    for (const double side : {e.minx, e.miny, e.maxx, e.maxy}) cursor.statement.bind(++place, side);
  return GXE_SUCCESS;
}

}  // namespace

void count_layer(Session& s, const ShownLayer& layer) {
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const std::string from = quoted_table(view(layer->info.table));
  Statement row = s.database.prepare("SELECT " + quoted(view(layer->info.spatial_column)) + ", " +
                                     id_sql(s, from, view(layer->info.table)) + " FROM " + from);
  Count count(*layer);
  const int32_t status = add_shapes(s, row, layer, &count);
  answer(s, status, &count);
}

// An R-tree has no grids.
void count_index(Session& s, const LayerPtr& layer) {
  if (!layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  GX_SI_STATS stats{};
  put(stats.table, told_name(view(layer->info.table)));
  put(stats.column, view(layer->info.spatial_column));
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_gx_si_stats, &stats);
}

void count_query(Session& s) {
  Cursor& cursor = cursor_of(s);
  OwnQuery given;
  read_question(s, cursor, &given);
  std::optional<Count> count;
  int32_t status = s.at_one_moment(cursor.settings.has_filters(), [&] {
    LayerPtr layer;
    if (int32_t refused = ask_for_shapes(s, cursor, given, &layer)) return refused;
    return add_shapes(s, cursor.statement, layer, &count.emplace(*layer));
  });
  status = end_question(s, cursor, status);
  answer(s, status, count ? &*count : nullptr);
}

namespace {

int32_t fill_cells(Session& s, Cursor& cursor, const OwnQuery& given,
                   std::vector<GX_EXTENT_STATS_ENVP>& extents, std::vector<Cells>* cells) {
  LayerPtr layer;
  shape::Turn turn;
  if (int32_t status = ask_for_shapes(s, cursor, given, &layer)) return status;
  if (int32_t status = layer->find_turn(&turn)) return status;
  for (GX_EXTENT_STATS_ENVP& searched : extents) {
    GX_ENVELOPE& e = searched.envelope;
    if (e.minx > e.maxx) e = known_extent(s, *layer).envelope;
    searched.nCellsX = std::max(searched.nCellsX, 1);
    searched.nCellsY = std::max(searched.nCellsY, 1);
    cells->emplace_back(searched, turn);
  }
  if (int32_t status = limit_to_extents(s, cursor, *layer, turn, *cells)) return status;
  return for_each_shape(s, cursor.statement, layer, [&](const GX_SHAPE* shape) {
    GX_ENVELOPE e{};
    int32_t num_points = 0;
    if (TqShapeIsNil(shape) || TqShapeGetExtent(shape, 0, &e)) return;
    TqShapeGetNumPoints(shape, 0, 0, &num_points);
    for (Cells& searched : *cells) searched.add(e, num_points);
  });
}

}  // namespace

void count_extents(Session& s) {
  Cursor& cursor = cursor_of(s);
  OwnQuery given;
  read_question(s, cursor, &given);
  s.read<int32_t>();  // however it is estimated: every shape is counted
  std::vector<GX_EXTENT_STATS_ENVP> extents = read_searched(s);
  std::vector<Cells> cells;
  int32_t status = s.at_one_moment(cursor.settings.has_filters(),
                                   [&] { return fill_cells(s, cursor, given, extents, &cells); });
  status = end_question(s, cursor, status);
  std::vector<GX_EXTENT_STATS> found;
  for (const Cells& searched : cells) searched.append_to(&found);
  s.answer_list(CH_write_extent_stats_list, found, status);
}

const Commands kCommands = {
    {Command::LayerStatistics, served<count_layer>},
    {Command::LayerSiStatistics, served<count_index>},
    {Command::StreamCalcLayerStats, served<count_query>},
    {Command::StreamCalcExtentStats, served<count_extents>},
};

}  // namespace kob::store
