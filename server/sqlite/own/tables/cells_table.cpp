/*
 * Offers the cells of a layer as a virtual table of SQLite whose hidden columns are its arguments.
 * choose_plan() turns the given arguments into a mask, begin() unpacks them by it and has
 * CellCounts count everything at once, and next() and tell() then walk over the finished cells.
 * Another begin() counts anew. A statistic has one column for each kind of declared type, and
 * column_for() picks the one that fits. add_missing_cells() makes the table when SQLite complains
 * that it is not there.
 */
#include "own/tables/cells_table.h"

#include <algorithm>
#include <cmath>

#include "base/feature/feature.h"
#include "kob/shape_constructors.h"
#include "kob/shape_queries.h"
#include "kob/statistics.h"
#include "own/database/searched_table.h"
#include "own/layers/layer_functions.h"
#include "own/layers/shape_column.h"
#include "own/layers/shape_functions.h"
#include "own/tables/cell_counts.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/layers/analyses.h"
#include "server/store/tables/cells.h"

namespace kob::store {
namespace {

// --- Columns ------------------------------------------------------------------------------------

enum Column { kBin, kShape, kRows, kFirstStatistic };

// Clients learn the type of a column from its declaration, before there is a row.
constexpr struct {
  const char *name, *declaration;
} kKinds[] = {{"count_", "int32"},   {"integer_", "int64"},       {"number_", "double"},
              {"date_", "realdate"}, {"text_", "varchar(65535)"}, {"ntext_", "nvarchar(65535)"}};
constexpr int kNumKinds = std::size(kKinds);

// The order is that of the hidden columns in declaration_of_table(), and each number is also the
// bit of the argument in the plan.
enum CellArgument { kGrid, kLevel, kMeets, kStatistics, kClause, kValue, kNumArguments };
// Each statistic takes six columns in a row: integer_2 is column 3 + 6 + 1 = 10, and (10 - 3) / 6
// in tell() gives statistic 1, counted from 0.
constexpr int kFirstArgument = kFirstStatistic + kNumKinds * kMostCellStatistics;

std::string declaration_of_table() {
  std::string sql = "CREATE TABLE cells (bin varchar(56), shape geometry, rows int32";
  for (int i = 1; i <= kMostCellStatistics; ++i)
    for (const auto& kind : kKinds)
      sql += std::string(", ") + kind.name + std::to_string(i) + " " + kind.declaration;
  return sql +
         ", grid HIDDEN, level HIDDEN, meets HIDDEN, statistics HIDDEN, clause HIDDEN, value "
         "HIDDEN)";
}

// --- Rows ---------------------------------------------------------------------------------------

struct Cells {
  Session& session;
  const int32_t layer;
};

// 'avg("price"), max("size")'. False for anything else.
bool read_statistics(std::string_view text, std::vector<Statistic>* statistics) {
  constexpr int32_t kAll[] = {GX_VARIANCE_STATS, GX_STDDEV_STATS, GX_AVERAGE_STATS, GX_COUNT_STATS,
                              GX_MAX_STATS,      GX_MIN_STATS,    GX_SUM_STATS};
  for (Tokens token(text); token; token.next()) {
    if (!statistics->empty() && *token != ",") return false;
    if (!statistics->empty()) token.next();
    const auto type = std::ranges::find_if(
        kAll, [&](int32_t one) { return token.is(function_of_statistic(one)); });
    token.next();
    if (type == std::end(kAll) || *token != "(") return false;
    token.next();
    // The column is one token just as it was written, quotes included, since it goes into SQL
    // again. An expression such as a + b fails at the bracket expected next.
    statistics->push_back({*type, std::string(*token)});
    token.next();
    if (*token != ")") return false;
  }
  return statistics->size() <= kMostCellStatistics;
}

// The sides of a shape. Nothing meets an empty one.
int32_t read_window(const LayerPtr& layer, sqlite3_value* value, Sides* window) {
  if (sqlite3_value_type(value) == SQLITE_BLOB)
    return read_extent(layer, value, window->data()) ? GXE_SUCCESS : GXE_INVALID_SHAPE;
  *window = {INFINITY, INFINITY, -INFINITY, -INFINITY};
  const auto* text = static_cast<const WChar*>(sqlite3_value_text16(value));
  if (!text) return GXE_SUCCESS;
  TextShape made;
  int32_t status = made.read(text, *layer->info.coordref);
  GX_ENVELOPE box{};
  if (status || TqShapeIsNil(made.shape.get())) return status;
  status = GX_shape_get_extent(made.shape.get(), 0, &box);
  *window = {box.minx, box.miny, box.maxx, box.maxy};
  return status;
}

// The window, and those where the plane has the same places once more.
int32_t read_windows(const LayerPtr& layer, sqlite3_value* value, ManySides* windows) {
  Sides all{};
  shape::Turn turn;
  int32_t status = read_window(layer, value, &all);
  if (!status) status = layer->find_turn(&turn);
  if (status) return status;
  const double length = std::abs(turn.length), width = all[2] - all[0];
  *windows = {all};
  // An empty window has a width of -INFINITY and stays alone, as does one that the turn brings to
  // no second place.
  if (!(width >= 0) || shape::at_all_turns({all[0], all[1], all[2], all[3]}, turn).size() == 1)
    return GXE_SUCCESS;
  if (width >= length) {
    *windows = {{-INFINITY, all[1], INFINITY, all[3]}};
    return GXE_SUCCESS;
  }
  // Whole turns bring the window as near to the middle as they can before it is repeated. With a
  // length of 360 and a middle of 0, one from 350 to 370 has its centre at 360, moves by 360 and
  // becomes -10 to 10.
  const double way = length * std::round(((all[0] + all[2]) / 2 - turn.middle) / length);
  const GX_ENVELOPE window{all[0] - way, all[1], all[2] - way, all[3]};
  windows->clear();
  for (const GX_ENVELOPE& e : shape::at_all_turns(window, turn))
    windows->push_back({e.minx, e.miny, e.maxx, e.maxy});
  return GXE_SUCCESS;
}

class Search {
 public:
  using Source = Cells;
  explicit Search(const Cells& cells) : cells_(cells) {}
  static std::string declaration() { return declaration_of_table(); }

  // The plan is a bit for each argument that is given.
  static int choose_plan(const Cells&, sqlite3_index_info* plan) {
    constexpr int kNeeded = 1 << kGrid | 1 << kLevel;
    int place_of[kNumArguments];
    std::ranges::fill(place_of, -1);
    for (int i = 0; i < plan->nConstraint; ++i) {
      const auto& constraint = plan->aConstraint[i];
      if (constraint.iColumn < kFirstArgument) continue;
      // An argument must come as an equality with a usable value. tell() gives hidden columns no
      // value, so a comparison left to SQLite would hold for no row; refusing makes it look for
      // another plan.
      if (!constraint.usable || constraint.op != SQLITE_INDEX_CONSTRAINT_EQ)
        return SQLITE_CONSTRAINT;
      place_of[constraint.iColumn - kFirstArgument] = i;
    }
    int num_given = 0;
    for (int i = 0; i < kNumArguments; ++i) {
      if (place_of[i] < 0) continue;
      // Values are numbered from 1 in the order of the arguments, which begin() relies on; true
      // tells SQLite that it need not check them again. Grid, level and clause give the mask 1 + 2
      // + 16 = 19 and three values.
      plan->aConstraintUsage[place_of[i]] = {++num_given, true};
      plan->idxNum |= 1 << i;
    }
    plan->estimatedCost = 1e6;
    plan->estimatedRows = 1000;
    return (plan->idxNum & kNeeded) == kNeeded ? SQLITE_OK : SQLITE_CONSTRAINT;
  }

  int begin(int plan, sqlite3_value** values, std::string* reason) {
    sqlite3_value* given[kNumArguments] = {};
    for (int i = 0; i < kNumArguments; ++i)
      if (plan & 1 << i) given[i] = *values++;
    const int32_t status = count(given);
    if (!status) return SQLITE_OK;
    const Session& s = cells_.session;
    WChar text[512] = {};
    GX_error_get_stringW(status, text);
    *reason = to_utf8(s.has_failed ? s.error_message : text);
    // This must not be SQLITE_OK, so a status without a failure of the session, or a failure
    // without a number, becomes SQLITE_ERROR.
    return s.has_failed && s.error_number ? s.error_number : SQLITE_ERROR;
  }
  int next() {
    ++place_;
    return SQLITE_OK;
  }
  bool has_ended() const { return !counts_ || place_ >= counts_->size(); }
  int64_t row_id() const { return static_cast<int64_t>(place_) + 1; }

  void tell(int column, sqlite3_context* result) {
    if (column == kRows) return sqlite3_result_int64(result, counts_->num_rows(place_));
    if (column >= kFirstStatistic && column < kFirstArgument)
      return tell_statistic((column - kFirstStatistic) / kNumKinds, result);
    // The row for what lies beyond the grid has its count and statistics, but its code and outline
    // stay NULL, as SQLite takes a result that is not set.
    if (!counts_->is_of_grid(place_)) return;
    if (column == kBin) {
      const std::string code = counts_->code(place_);
      sqlite3_result_text(result, code.data(), static_cast<int>(code.size()), SQLITE_TRANSIENT);
    } else if (column == kShape) {
      tell_outline(result);
    }
  }

 private:
  // A status of the session.
  int32_t count(sqlite3_value* const (&given)[kNumArguments]) {
    place_ = 0;
    counts_.reset();
    Session& s = cells_.session;
    const LayerPtr layer = layer_by_id(s, cells_.layer);
    if (!layer) return GXE_LAYER_NOT_FOUND;
    CellQuestion question{sqlite3_value_int(given[kGrid]), sqlite3_value_int(given[kLevel])};
    // An argument that is not given is a null pointer and sets no window; SQL NULL is given, and
    // yields a window that nothing meets.
    if (sqlite3_value* shape = given[kMeets])
      if (int32_t status = read_windows(layer, shape, &question.windows)) return status;
    if (given[kStatistics] &&
        !read_statistics(kob::store::Cell(given[kStatistics]).bytes(), &question.statistics))
      return GXE_INVALID_PARAMETER;
    if (given[kClause]) question.condition = Condition(kob::store::Cell(given[kClause]).units());
    question.value = given[kValue];
    outlines_ = outlines_of_cells(s, layer->id());
    if (!outlines_) return GXE_LAYER_NOT_FOUND;
    column_ = std::make_unique<ShapeColumn>(s, *outlines_);
    GX_SHAPE* made = nullptr;
    if (int32_t status = GX_shape_create(layer->info.coordref, &made)) return status;
    outline_.reset(made);
    // A CellCounts is good for one count, as its cells and tallies would add up, so each search
    // gets a new one.
    counts_ = std::make_unique<CellCounts>(s, layer);
    return counts_->count(question);
  }

  void tell_statistic(int number, sqlite3_context* result) const {
    const auto i = static_cast<size_t>(number);
    // All kinds of one number tell the same value, whatever their declaration, and a number that
    // was not asked for stays NULL.
    if (i < counts_->statistics().size())
      counts_->tally(place_, i).tell(counts_->statistics()[i].type, result);
  }

  void tell_outline(sqlite3_context* result) {
    std::string_view value;
    // If one of these steps fails, the shape of this row is NULL and the query goes on. outline_
    // is drawn over for each row.
    if (counts_->draw(place_, outline_.get()) ||
        compress_feature(outline_.get(), outlines_->info.eflags) ||
        column_->make(outline_.get(), &value))
      return;
    sqlite3_result_blob(result, value.data(), static_cast<int>(value.size()), SQLITE_TRANSIENT);
  }

  const Cells& cells_;
  std::unique_ptr<CellCounts> counts_;
  size_t place_ = 0;
  LayerPtr outlines_;
  std::unique_ptr<ShapeColumn> column_;
  OwnShape outline_;
};

}  // namespace

const char* column_for(const CellStatistic& statistic) {
  // A count is an int32 whatever the type of its column, so it is settled before the type is
  // looked at. write_cells_query() adds the number to the name: number_ and 1 make number_1.
  if (statistic.statistic == GX_COUNT_STATS) return kKinds[0].name;
  switch (statistic.type) {
    case GX_INT16_TYPE:
    case GX_INT32_TYPE:
    case GX_INT64_TYPE:
      return kKinds[1].name;
    case GX_FLOAT32_TYPE:
    case GX_FLOAT64_TYPE:
      return kKinds[2].name;
    case GX_DATE_TYPE:
      return kKinds[3].name;
    case GX_NSTRING_TYPE:
      return kKinds[5].name;
    default:
      return kKinds[4].name;
  }
}

bool add_missing_cells(Session& s, std::string_view complaint) {
  constexpr std::string_view kBegin = "no such table: ";
  if (!complaint.starts_with(kBegin)) return false;
  const std::string table(complaint.substr(kBegin.size()));
  // 0 means that the name is not that of a table of cells, and nothing is added.
  const int32_t layer = layer_of_cells(from_utf8(table));
  // The two arguments in the SELECT fill grid and level, without which choose_plan() refuses.
  return layer && SearchedTable<Search>::add(s.database.get(), table, {s, layer},
                                             "SELECT bin FROM " + table + "(1, 1)");
}

}  // namespace kob::store
