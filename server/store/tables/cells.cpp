/*
 * Answers the commands that enable, describe, query and drop the cells of a table. Enabling checks
 * the client's description against the layer and writes it to two catalogue tables; a static one
 * then has its cells computed at once by keep_cells. Later commands rebuild the description from
 * those rows with find_description, so no state is held here between calls. Queries go through
 * read_query, which turns the client's numbers into a checked CellsQuery, and the functions of
 * cell_queries.h do the work that differs between databases.
 */
#include "server/store/tables/cells.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/geometry/cells.h"
#include "base/projection/ku.h"
#include "base/protocol/layer_record.h"
#include "kob/aggregate_lod.h"
#include "kob/statistics.h"
#include "own/database/columns.h"
#include "own/session/catalogue.h"
#include "server/common/records.h"
#include "server/store/database/numbers.h"
#include "server/store/layers/analyses.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/commands.h"
#include "server/store/session/more_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/cell_queries.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

// table_of_cells and layer_of_cells both build on these two, so that what one writes the other can
// read. The prefix is spelled out a second time in layer_of_cells, as UTF-16, and must change
// along with this one.
constexpr std::string_view kFirst = "kob_index_", kLast = "_cells";

}  // namespace

// Layer 12 has its cells in "kob_index_12_cells"; layer_of_cells goes the other way.
std::string table_of_cells(int32_t layer) {
  return std::string(kFirst) + std::to_string(layer) + std::string(kLast);
}

// Gives the layer's number out of a name that table_of_cells made, and 0 for other names. A name
// with the wrong start becomes an empty string, which then fails the test of the ending.
int32_t layer_of_cells(std::u16string_view table) {
  const std::string name = table.starts_with(u"kob_index_") ? to_utf8(table) : "";
  if (!name.ends_with(kLast)) return 0;
  int32_t layer = 0;
  // Start and ending can share an underscore: "kob_index_cells" passes both tests, but its digits
  // would begin at 10 and end at 9, so begin < end refuses it. The parse must also stop exactly at
  // the ending, which refuses "kob_index_12x_cells". A number too large for int32_t leaves layer
  // at 0.
  const char *const begin = name.data() + kFirst.size(), *const end = name.data() + name.size() -
                                                                      kLast.size();
  return begin < end && std::from_chars(begin, end, layer).ptr == end ? layer : 0;
}

// Makes a layer for the outlines out of the one whose rows were gathered: a copy under the name of
// the cell table, with "shape" as its column. Null if there is no layer of that number.
LayerPtr outlines_of_cells(Session& s, int32_t layer) {
  const LayerPtr cells = layer_by_id(s, layer);
  if (!cells) return nullptr;
  const auto outlines = copy_layer(*cells, from_utf8(table_of_cells(layer)), u"shape");
  // The copy brings along the flags of the original shapes, which may be points or lines. Outlines
  // are areas or nil, so only the precision is taken over.
  outlines->info.eflags =
      GX_NIL_TYPE_MASK | GX_AREA_TYPE_MASK | (cells->info.eflags & GX_HIGH_PRECISION_MASK);
  outlines->info.options = layer_option::kEndsWithMap;
  outlines->is_of_cells = true;
  return outlines;
}

namespace {

// The statements can run again before each new description, as they leave existing tables alone.
// Names compare without regard to case, so a table is found however the client spells it. The
// statistics have no key of their own; place keeps them in the client's order.
constexpr char kCellTables[] =
    "CREATE TABLE IF NOT EXISTS kob_cells (table_name TEXT PRIMARY KEY COLLATE NOCASE, "
    "spatial_column TEXT NOT NULL COLLATE NOCASE, bin_types TEXT NOT NULL, srids TEXT NOT NULL, "
    "is_static INTEGER NOT NULL, side_table TEXT NOT NULL, min_lod INTEGER NOT NULL, "
    "max_lod INTEGER NOT NULL);"
    "CREATE TABLE IF NOT EXISTS kob_cell_statistics (table_name TEXT NOT NULL COLLATE NOCASE, "
    "place INTEGER NOT NULL, column_name TEXT NOT NULL COLLATE NOCASE, "
    "stat_type INTEGER NOT NULL, result_name TEXT NOT NULL);";

// --- Descriptions -------------------------------------------------------------------------------

// "3,1", without the free slots.
std::string as_text(const int32_t* numbers, int16_t count) {
  std::string text;
  // {3, 0, 1} becomes "3,1". With a count of 0 the pointer isn't read, so it may be null then.
  for (int16_t i = 0; i < count; ++i)
    if (numbers[i]) text += (text.empty() ? "" : ",") + std::to_string(numbers[i]);
  return text;
}
// Reads back what as_text wrote; empty text gives no numbers.
std::vector<int32_t> as_numbers(const std::string& text) {
  std::vector<int32_t> numbers;
  const char* const end = text.data() + text.size();
  for (const char* at = text.data(); at < end; ++at) {
    int32_t number = 0;
    // The parse stops at the comma and the loop's own step skips it. For "3,1" it reads 3, stops
    // at index 1, goes on at index 2, and reads 1 up to the end.
    at = std::from_chars(at, end, number).ptr;
    numbers.push_back(number);
  }
  return numbers;
}

// Nothing for a table without cells, and for one whose column is no layer any more.
std::optional<CellsDescription> find_description(Session& s, std::u16string_view table) {
  Statement row = ask_catalogue(s,
                                "SELECT spatial_column, bin_types, srids, is_static, side_table, "
                                "min_lod, max_lod FROM kob_cells "
                                "WHERE table_name = ?");
  if (!row.ok() || !row.bind(1, table).step()) return std::nullopt;
  CellsDescription found{.layer = find_layer(s, table, row.text(0)),
                         .side_table = row.text(4),
                         .bin_types = as_numbers(to_utf8(row.text(1))),
                         .srids = as_numbers(to_utf8(row.text(2))),
                         .is_static = row.number(3) != 0,
                         .min_lod = static_cast<int16_t>(row.number(5)),
                         .max_lod = static_cast<int16_t>(row.number(6))};
  // The row can outlive its layer. It then counts as no description, which lets enter_cells
  // describe the table anew after clearing the old row.
  if (!found.layer || !is_registered(*found.layer)) return std::nullopt;
  return found;
}

// Is it the reference of the layer's shapes? By its own number, or a code of its system. One that
// has neither contradicts nobody.
bool is_reference(const Layer& layer, int32_t srid) {
  // Goes from cheap to costly: first the numbers that the layer carries, then the coordinate
  // system itself, for which a copy has to be built.
  const GX_COORDREF& coordref = *layer.info.coordref;
  if (coordref.srid == srid || coordref.id == srid) return true;
  OwnCoordref own;
  if (copy_with_system(coordref, &own)) return false;
  const KU_COORDSYS* system = own->coordsys;
  // Without a system there is nothing to compare, so only a layer whose own number is 0 accepts
  // the code.
  if (!system) return !coordref.srid;
  // An unknown code may give no system, hence the test of meant below. Comparing the objects as
  // well catches a layer whose system equals the meant one but yields another code.
  const std::unique_ptr<KU_COORDSYS, decltype(&ku_coordsys_del)> meant(ku_factory_coordsys(srid),
                                                                       ku_coordsys_del);
  return ku_factory_code(system) == srid || (meant && ku_object_eq(system, meant.get()));
}

// --- Statistics ---------------------------------------------------------------------------------

// What SQL finds the least and the greatest of.
bool has_order(int32_t type) {
  return holds_numbers(type) || type == GX_DATE_TYPE || type == GX_STRING_TYPE ||
         type == GX_NSTRING_TYPE || type == GX_UUID_TYPE || type == GX_TIMESTAMP_TZ;
}

// As the result calls it where the client gives no name: "avg_price".
std::string name_of(const GX_STAT_DESC& wanted) {
  // A name from the client wins. Both ways end in quoted, because the name goes into SQL as it
  // stands.
  if (!view(wanted.result_name).empty()) return quoted(view(wanted.result_name));
  const int32_t type = wanted.stat_type;
  // The type must be one that function_of_statistic knows, as a null pointer can't become a
  // string. read_statistic turns the others away before it calls this.
  const std::string function = type == GX_VARIANCE_STATS ? "variance"
                               : type == GX_STDDEV_STATS ? "deviation"
                                                         : function_of_statistic(type);
  return quoted(from_utf8(function) + u"_" + std::u16string(view(wanted.column_name)));
}

// Checks one statistic against the table and fills in how to compute it. enable_cells uses it
// through check_cells only for the check, queries for the result too.
int32_t read_statistic(Session& s, const Layer& layer, const GX_STAT_DESC& wanted,
                       CellStatistic* statistic) {
  const std::u16string_view table = view(layer.info.table);
  const auto column = find_column(s, table, view(wanted.column_name));
  if (!column) return why_not_found(s, GXE_COLUMN_NOT_FOUND);
  const int32_t type = wanted.stat_type;
  // Must come before the next line, which calls name_of and relies on a known function.
  if (!function_of_statistic(type)) return GXE_INVALID_COLUMN_TYPE;
  *statistic = {false, type, quoted(*column), GX_FLOAT64_TYPE, name_of(wanted)};
  // Counting works for a column of any type, so it returns before the type is looked at. A count
  // of the shape column is marked as a count of rows.
  if (type == GX_COUNT_STATS) {
    statistic->counts_rows = is_same_name(*column, view(layer.info.spatial_column));
    statistic->type = GX_INT32_TYPE;
    return GXE_SUCCESS;
  }
  const int32_t kind = type_of(to_utf8(declaration_in(s, table, *column).value_or(u""))).kob_type;
  // The least and greatest are values of the column and keep its type; other statistics stay
  // GX_FLOAT64_TYPE. So the minimum of a date column is a date, the average of an integer column
  // is a double, and the average of a string column is refused.
  const bool is_extreme = type == GX_MIN_STATS || type == GX_MAX_STATS;
  if (is_extreme) statistic->type = kind;
  return (is_extreme ? has_order(kind) : holds_numbers(kind)) ? GXE_SUCCESS
                                                              : GXE_INVALID_COLUMN_TYPE;
}

// The new element is filled before the next is added, so its address needn't outlast a growing
// vector. After a failure the query holds an unfinished statistic and must not be used.
int32_t read_statistics(Session& s, const StatisticsList& list, CellsQuery* query) {
  if (list.count > kMostCellStatistics) return GXE_INVALID_PARAMETER;
  for (int16_t i = 0; i < list.count; ++i)
    if (int32_t status =
            read_statistic(s, *query->layer, list.statistics[i], &query->statistics.emplace_back()))
      return status;
  return GXE_SUCCESS;
}

// --- Queries ------------------------------------------------------------------------------------

// What a client asks for, if the table has such cells.
int32_t read_query(Session& s, std::u16string_view table, int32_t bin_type, int32_t srid,
                   int32_t level, const StatisticsList& list, CellsQuery* query) {
  const auto cells = find_description(s, table);
  if (!cells) return why_not_found(s, GXE_TABLE_NOT_AGGREGATED);
  *query = {cells->layer, bin_type, level};
  // Otherwise the levels stay at their defaults, 1 to 0, a range that holds no level, so nothing
  // counts as kept.
  if (cells->is_static) {
    query->first_kept = cells->min_lod;
    query->last_kept = cells->max_lod;
  }
  // The grid must be one that was named when the cells were enabled. The reference is treated more
  // kindly: one that isn't in the list still passes if it means that of the layer.
  if (std::ranges::find(cells->bin_types, bin_type) == cells->bin_types.end())
    return GXE_INVALID_BIN_TYPE;
  if (std::ranges::find(cells->srids, srid) == cells->srids.end() &&
      !is_reference(*cells->layer, srid))
    return GXE_INVALID_PARAMETER;
  // Made only to learn whether this grid has such a level in the layer's reference; the grid
  // itself is thrown away.
  std::unique_ptr<shape::Grid> grid;
  const int32_t status = GXS_map_shape_error_to_kob(
      shape::Grid::make(*cells->layer->info.coordref, bin_type, level, &grid));
  return status ? status : read_statistics(s, list, query);
}

}  // namespace

int32_t try_conditions(Session& s, const Layer& layer, const Condition& conditions,
                       int most_markers, int* num_markers) {
  // Preparing is enough to have the database check names and syntax; no row is read. The count of
  // markers is set even when it is then refused as too high.
  const Statement trial =
      s.database.prepare("SELECT 1 FROM " + quoted_table(view(layer.info.table)) +
                         conditions.where() + conditions.tail());
  if (!trial.ok()) return s.dbms_error();
  *num_markers = trial.num_markers();
  return *num_markers <= most_markers ? GXE_SUCCESS
                                      : s.error(GXE_INVALID_PARAMETER, kMisuse,
                                                u"clause and filter may have one marker together");
}

// --- Commands -----------------------------------------------------------------------------------

static int32_t forget_cells(Session& s, std::u16string_view table) {
  // Both tables hold rows under the table's name, so both must be cleared. Callers run this within
  // s.alone.
  const int32_t status = change_catalogue(s, "DELETE FROM kob_cells WHERE table_name = ?", table);
  return status
             ? status
             : change_catalogue(s, "DELETE FROM kob_cell_statistics WHERE table_name = ?", table);
}

namespace {

using Statistics = std::vector<const GX_STAT_DESC*>;

// Those that have a column: the others are free slots.
Statistics wanted_statistics(const GX_AGGREGATELODINFO& info) {
  // The pointers lead into info, which must outlive the list. A null array gives an empty list
  // whatever its count says.
  Statistics statistics;
  for (int16_t i = 0; info.stats && i < info.num_stats; ++i)
    if (!view(info.stats[i].column_name).empty()) statistics.push_back(&info.stats[i]);
  return statistics;
}

// Runs before the catalogue is touched, so a bad description leaves nothing behind. A reference of
// 0 is a free slot and is skipped.
int32_t check_cells(Session& s, const Layer& layer, const GX_AGGREGATELODINFO& info) {
  for (int16_t i = 0; i < info.num_srids; ++i)
    if (info.srids[i] && !is_reference(layer, info.srids[i])) return GXE_INVALID_PARAMETER;
  CellStatistic statistic;
  for (const GX_STAT_DESC* wanted : wanted_statistics(info))
    if (int32_t status = read_statistic(s, layer, *wanted, &statistic)) return status;
  return GXE_SUCCESS;
}

int32_t enter_statistics(Session& s, const Layer& layer, const Statistics& statistics) {
  const std::u16string_view table = view(layer.info.table);
  int64_t place = 0;
  // Places start at 1. The client's result name is stored as given, even if empty, so
  // describe_cells returns it unchanged.
  for (const GX_STAT_DESC* wanted : statistics)
    if (int32_t status = change_catalogue(
            s,
            "INSERT INTO kob_cell_statistics (table_name, place, column_name, stat_type, "
            "result_name) VALUES (?, ?, ?, ?, ?)",
            table, ++place, column_name(s, table, view(wanted->column_name)),
            int64_t{wanted->stat_type}, view(wanted->result_name)))
      return status;
  return GXE_SUCCESS;
}

// Writes the description. The order matters: the tables must exist before they are searched, and a
// valid description must be found before forget_cells would delete it.
int32_t enter_cells(Session& s, const Layer& layer, const GX_AGGREGATELODINFO& info,
                    std::u16string_view side_table) {
  const std::u16string_view table = view(layer.info.table);
  int32_t status = make_catalogue(s);
  if (!status) status = make_more_tables(s, kCellTables);
  if (!status && find_description(s, table)) status = GXE_TABLE_ALREADY_AGGREGATED;
  // find_description also finds nothing where a row is left but its layer isn't. That row would
  // clash with the primary key on insertion.
  if (!status) status = forget_cells(s, table);  // of a layer that has gone
  if (status) return status;
  Statement row = s.database.prepare(
      "INSERT INTO kob_cells (table_name, spatial_column, bin_types, srids, is_static, side_table, "
      "min_lod, max_lod) VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
  row.bind(1, table).bind(2, view(layer.info.spatial_column));
  row.bind(3, std::string_view(as_text(info.bin_types, info.num_bin_types)));
  row.bind(4, std::string_view(as_text(info.srids, info.num_srids)));
  row.bind(5, int64_t{info.is_static != 0}).bind(6, side_table);
  row.bind(7, int64_t{info.min_lod}).bind(8, int64_t{info.max_lod});
  return row.run() ? enter_statistics(s, layer, wanted_statistics(info)) : s.dbms_error();
}

}  // namespace

// Checks, then writes the description, then computes the cells if it is static. Other descriptions
// are finished once the rows are in.
int32_t enable_cells(Session& s, const GX_AGGREGATELODINFO& info, const Text& column,
                     const Text& side_table) {
  const std::u16string table = table_name(view(info.table_name));
  if (!exists(s, table)) return why_not_found(s, GXE_TABLE_NOT_FOUND);
  const LayerPtr layer = find_layer(s, table, column_name(s, table, column));
  if (!layer || !is_registered(*layer)) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  if (int32_t status = check_cells(s, *layer, info)) return status;
  const int32_t entered = s.alone([&] { return enter_cells(s, *layer, info, side_table); });
  if (entered || !info.is_static) return entered;
  // That takes a while for many rows, so that others must not wait for it.
  const auto cells = find_description(s, table);
  const int32_t status = cells ? keep_cells(s, *cells) : why_not_found(s, GXE_LAYER_NOT_FOUND);
  // Without its cells a static description must not stay, or the table would pass for aggregated
  // and a second attempt would get GXE_TABLE_ALREADY_AGGREGATED. The client hears why keep_cells
  // failed, not how the clearing went.
  if (status) s.alone([&] { return forget_cells(s, table); });
  return status;
}
int32_t enable_plain_cells(Session& s, const GX_AGGREGATELODINFO& info, const Text& column) {
  return enable_cells(s, info, column, u"");
}

// Drops the kept cells before the description. If that fails the description stays, so the command
// can be given again.
int32_t disable_cells(Session& s, const TableName& table) {
  const auto cells = find_description(s, table);
  if (!cells) return why_not_found(s, GXE_TABLE_NOT_AGGREGATED);
  return s.alone([&] {
    const int32_t status = drop_kept_cells(s, *cells->layer);
    return status ? status : forget_cells(s, table);
  });
}

void describe_cells(Session& s, const TableName& table, const GX_AGGREGATELODINFO&) {
  constexpr int32_t kSpatialType = 11;
  // Not const, because info below takes plain pointers into its vectors.
  auto cells = find_description(s, table);
  if (!cells) return s.answer(why_not_found(s, GXE_TABLE_NOT_AGGREGATED));
  std::vector<GX_STAT_DESC> statistics;
  Statement row = ask_catalogue(s,
                                "SELECT column_name, stat_type, result_name FROM "
                                "kob_cell_statistics WHERE table_name = ? ORDER BY place");
  if (row.ok()) row.bind(1, table);
  while (row.ok() && row.step()) {
    // The reference holds only until the next row, since the vector may move when it grows. For
    // the same reason info takes the address of the statistics after the loop.
    GX_STAT_DESC& statistic = statistics.emplace_back();
    put(statistic.column_name, row.text(0));
    statistic.stat_type = static_cast<int32_t>(row.number(1));
    put(statistic.result_name, row.text(2));
  }
  GX_AGGREGATELODINFO info{};
  put(info.table_name, told_name(view(cells->layer->info.table)));
  put(info.spatial_column, view(cells->layer->info.spatial_column));
  info.is_enabled = 1;
  info.spatial_type = kSpatialType;
  info.num_bin_types = static_cast<int16_t>(cells->bin_types.size());
  // info only borrows the arrays of cells and statistics, so both must live until s.pass has
  // written it.
  info.bin_types = cells->bin_types.data();
  info.is_static = cells->is_static;
  put(info.static_table, cells->side_table);
  info.min_lod = cells->min_lod;
  info.max_lod = cells->max_lod;
  info.num_stats = static_cast<int16_t>(statistics.size());
  info.stats = statistics.data();
  info.num_srids = static_cast<int16_t>(cells->srids.size());
  info.srids = cells->srids.data();
  // The status goes first and the description follows only after success; a table without cells
  // gets a status alone.
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_aggregate_lod, &info);
}

// Computes the cells anew by the stored description; what the client sends besides the table's
// name is ignored. Where nothing is kept there is nothing to renew, and that is a success.
int32_t update_cells(Session& s, const TableName& table, const Text&, const GX_AGGREGATELODINFO&) {
  const auto cells = find_description(s, table);
  if (!cells) return why_not_found(s, GXE_TABLE_NOT_AGGREGATED);
  return cells->is_static ? keep_cells(s, *cells) : GXE_SUCCESS;
}

void has_cells(Session& s, const TableName& table) {
  const auto cells = find_description(s, table);
  const int32_t first = cells && !cells->bin_types.empty() ? cells->bin_types.front() : 0;
  // Having no cells is an answer here and no error, hence GXE_SUCCESS where other commands pass
  // GXE_TABLE_NOT_AGGREGATED. The flag and the first grid are then both 0.
  s.answer(why_not_found(s, GXE_SUCCESS), int16_t{cells.has_value()}, first);
}

void are_cells_dynamic(Session& s, const TableName& table, int32_t bin_type, int32_t srid,
                       int32_t level, int16_t has_clause, const StatisticsList& list) {
  CellsQuery query;
  if (int32_t status = read_query(s, table, bin_type, srid, level, list, &query))
    return s.answer(status);
  // Kept cells count all rows, so they can't serve a query with a clause, and are_kept needn't be
  // asked then.
  const bool is_dynamic = has_clause || !are_kept(s, query);
  s.answer(GXE_SUCCESS, int16_t{is_dynamic}, query.layer->info.spatial_column);
}

void tell_cells_query(Session& s, const TableName& table, int32_t bin_type, int32_t srid,
                      const StatisticsList& list, const Text& clause, const Text& filter,
                      const Text& column, int16_t counts_anew, int32_t level,
                      int32_t /* columns and rows of a tessellation, which has no codes */,
                      int32_t) {
  CellsQuery query;
  int32_t status = read_query(s, table, bin_type, srid, level, list, &query);
  if (!status &&
      !is_same_name(column_name(s, table, column), view(query.layer->info.spatial_column)))
    status = GXE_LAYER_NOT_FOUND;
  // Kept cells know nothing of a clause or filter. With last_kept at 0, kept levels 1 to 5 become
  // 1 to 0 and the cells are counted from the rows. This must follow read_query, which sets the
  // whole query afresh.
  if (counts_anew || !clause.empty() || !filter.empty()) query.last_kept = 0;
  std::string sql;
  if (!status) status = write_cells_query(s, query, clause, filter, &sql);
  if (status) return s.answer(status);
  answer_statement(s, sql);
}

void tell_cell_statistics(Session& s, const TableName& table, const StatisticsList& list,
                          int32_t bin_type, int32_t srid, int32_t min_lod, int32_t max_lod,
                          const Text& clause, int32_t /* nothing is cached */) {
  CellsQuery query;
  std::vector<Summary> levels;
  // The query is read for the finest level, max_lod; measure_cells then covers the levels from
  // min_lod up to it.
  int32_t status = read_query(s, table, bin_type, srid, max_lod, list, &query);
  // The answer has room for one mean and one deviation for each level, so exactly one statistic
  // can be asked for.
  if (!status && query.statistics.size() != 1) status = GXE_INVALID_PARAMETER;
  if (!clause.empty()) query.last_kept = 0;
  if (!status) status = measure_cells(s, query, min_lod, clause, &levels);
  s.answer(status);
  if (status) return;
  std::vector<double> means, deviations;
  for (const Summary& level : levels) {
    means.push_back(level.mean());
    deviations.push_back(level.deviation());
  }
  // Both arrays go out in the same form, so their order alone tells them apart: means first, then
  // deviations, with the levels in the same order in each.
  for (const std::vector<double>& values : {means, deviations})
    s.pass(CH_write_lfloat_array, values.data(), static_cast<uint32_t>(values.size()));
}

// Handlers that return int32_t hand back a status and leave the answer to their caller. The void
// ones answer on each path themselves, as they send more than a status.
const Commands kCommands = {
    {Command::AggregateEnableLod, served<enable_plain_cells>},
    {Command::AggregateEnableLodExtended, served<enable_cells>},
    {Command::AggregateDisableLod, served<disable_cells>},
    {Command::AggregateDescribe, served<describe_cells>},
    {Command::AggregateUpdateStats, served<update_cells>},
    {Command::AggregateIsEnabled, served<has_cells>},
    {Command::AggregateQueryIsDynamic, served<are_cells_dynamic>},
    {Command::AggregateGenerateLodQuery, served<tell_cells_query>},
    {Command::AggregateGetFieldLodStats, served<tell_cell_statistics>},
};

}  // namespace kob::store
