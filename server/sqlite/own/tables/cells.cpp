// Tables whose shapes are gathered into cells for maps at small scales.
//
// Nothing is kept of them but what they were described with: cells are counted when somebody asks
// (cells_table.h), so that no row costs more to write, and they are never out of date. That holds
// for a description that calls itself static, too. Its side table is told again, and never read:
// the copy of a Parquet file drops it at once.
//
//   kob_cells            a row for each table that has cells, with its grids and references
//   kob_cell_statistics  the statistics that its description names
#include "server/store/tables/cells.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "kob/aggregate_lod.h"
#include "kob/statistics.h"
#include "own/database/columns.h"
#include "own/session/catalogue.h"
#include "own/tables/cell_counts.h"
#include "own/tables/cells_table.h"
#include "own/tables/table_definition.h"
#include "platform/projection/ku.h"
#include "server/common/records.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/layers/analyses.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

constexpr char kTables[] =
    "CREATE TABLE IF NOT EXISTS kob_cells (table_name TEXT PRIMARY KEY COLLATE NOCASE, "
    "spatial_column TEXT NOT NULL COLLATE NOCASE, bin_types TEXT NOT NULL, srids TEXT NOT NULL, "
    "is_static INTEGER NOT NULL, side_table TEXT NOT NULL, min_lod INTEGER NOT NULL, "
    "max_lod INTEGER NOT NULL);"
    "CREATE TABLE IF NOT EXISTS kob_cell_statistics (table_name TEXT NOT NULL COLLATE NOCASE, "
    "column_name TEXT NOT NULL COLLATE NOCASE, stat_type INTEGER NOT NULL, "
    "result_name TEXT NOT NULL);";

// --- Descriptions -------------------------------------------------------------------------------

struct Description {
  LayerPtr layer;
  std::u16string side_table;
  std::vector<int32_t> bin_types, srids;
  bool is_static = false;
  int16_t min_lod = 0, max_lod = 0;
};

// "3,1", without the free slots.
std::string as_text(const int32_t* numbers, int16_t count) {
  std::string text;
  for (int16_t i = 0; i < count; ++i)
    if (numbers[i]) text += (text.empty() ? "" : ",") + std::to_string(numbers[i]);
  return text;
}
std::vector<int32_t> as_numbers(const std::string& text) {
  std::vector<int32_t> numbers;
  const char* const end = text.data() + text.size();
  for (const char* at = text.data(); at < end; ++at) {
    int32_t number = 0;
    at = std::from_chars(at, end, number).ptr;
    numbers.push_back(number);
  }
  return numbers;
}

// Nothing for a table without cells, and for one whose column is no layer any more.
std::optional<Description> find_description(Session& s, std::u16string_view table) {
  Statement row = ask_catalogue(
      s,
      "SELECT spatial_column, bin_types, srids, is_static, side_table, min_lod, max_lod FROM "
      "kob_cells WHERE table_name = ?");
  if (!row.ok() || !row.bind(1, table).step()) return std::nullopt;
  Description found{
      find_layer(s, table, row.text(0)),  row.text(4),        as_numbers(to_utf8(row.text(1))),
      as_numbers(to_utf8(row.text(2))),   row.number(3) != 0, static_cast<int16_t>(row.number(5)),
      static_cast<int16_t>(row.number(6))};
  if (!found.layer) return std::nullopt;
  return found;
}

// Is it the reference of the layer's shapes? By its own number, or a code of its system. One that
// has neither contradicts nobody.
bool is_reference(const Layer& layer, int32_t srid) {
  const GX_COORDREF& coordref = *layer.info.coordref;
  if (coordref.srid == srid || coordref.id == srid) return true;
  OwnCoordref own;
  if (copy_with_system(coordref, &own)) return false;
  const KU_COORDSYS* system = own->coordsys;
  if (!system) return !coordref.srid;
  const std::unique_ptr<KU_COORDSYS, decltype(&ku_coordsys_del)> meant(ku_factory_coordsys(srid),
                                                                       ku_coordsys_del);
  return ku_factory_code(system) == srid || (meant && ku_object_eq(system, meant.get()));
}

// --- Statistics ---------------------------------------------------------------------------------

// What a client wants to know of each cell.
struct Wish {
  bool counts_rows = false;  // by the column of shapes, which has one for each
  Statistic statistic;
  std::string value;  // the column of the cells' table, without its number
};

bool is_number(int32_t type) {
  return type == GX_INT16_TYPE || type == GX_INT32_TYPE || type == GX_INT64_TYPE ||
         type == GX_FLOAT32_TYPE || type == GX_FLOAT64_TYPE;
}

int32_t read_wish(Session& s, const Layer& layer, const GX_STAT_DESC& wanted, Wish* wish) {
  const std::u16string_view table = view(layer.info.table);
  const auto column = find_column(s, table, view(wanted.column_name));
  if (!column) return why_not_found(s, GXE_COLUMN_NOT_FOUND);
  const int32_t type = wanted.stat_type;
  if (!function_of_statistic(type)) return GXE_INVALID_COLUMN_TYPE;
  *wish = {false, {type, quoted(*column)}, "number_"};
  if (type == GX_COUNT_STATS) {
    wish->counts_rows = is_same_name(*column, view(layer.info.spatial_column));
    wish->value = "count_";
    return GXE_SUCCESS;
  }
  const int32_t kind = type_of(to_utf8(declaration_in(s, table, *column).value_or(u""))).kob_type;
  const char* value = column_for_type(kind);
  if (type != GX_MIN_STATS && type != GX_MAX_STATS)
    return is_number(kind) ? 0 : GXE_INVALID_COLUMN_TYPE;
  if (value) wish->value = value;
  return value ? GXE_SUCCESS : GXE_INVALID_COLUMN_TYPE;
}

int32_t read_wishes(Session& s, const Layer& layer, const StatisticsList& list,
                    std::vector<Wish>* wishes) {
  for (int16_t i = 0; i < list.count; ++i)
    if (int32_t status = read_wish(s, layer, list.statistics[i], &wishes->emplace_back()))
      return status;
  return wishes->size() > kMostCellStatistics ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// --- Questions ----------------------------------------------------------------------------------

int32_t find_cells(Session& s, std::u16string_view table, int32_t bin_type, int32_t srid,
                   int32_t level, LayerPtr* layer) {
  const auto cells = find_description(s, table);
  if (!cells) return why_not_found(s, GXE_TABLE_NOT_AGGREGATED);
  *layer = cells->layer;
  if (std::ranges::find(cells->bin_types, bin_type) == cells->bin_types.end())
    return GXE_INVALID_BIN_TYPE;
  if (std::ranges::find(cells->srids, srid) == cells->srids.end() && !is_reference(**layer, srid))
    return GXE_INVALID_PARAMETER;
  std::unique_ptr<shape::Grid> grid;
  return GXS_map_shape_error_to_kob(
      shape::Grid::make(*(*layer)->info.coordref, bin_type, level, &grid));
}

// A filter that wants no more than that the envelopes of a shape and the row meet
// (get_spatial_filter) leaves the search to the cells. That shape, as it stands there: a marker or
// a text.
std::string window_of(const std::string& filter, int32_t layer) {
  std::vector<std::string_view> words;
  for (Tokens token(filter); token; token.next()) words.push_back(*token);
  const std::string id = std::to_string(layer);
  const std::string_view end[] = {",", id, ",", "0", ")", "=", "1"};
  constexpr size_t kBare = 12, kWithTable = 14;
  if ((words.size() != kBare && words.size() != kWithTable) || words[0] != "kob_meets" ||
      words[1] != "(" || !std::ranges::equal(std::span(words).last(std::size(end)), end))
    return "";
  const std::string_view shape = words[words.size() - std::size(end) - 1];
  return shape == "?" || shape.starts_with('\'') ? std::string(shape) : "";
}

// The rows that count, as arguments of the cells' table.
int32_t write_conditions(Session& s, const Layer& layer, const Text& clause, const Text& filter,
                         std::string* sql) {
  const std::string window = window_of(to_utf8(filter), layer.id());
  if (!window.empty()) *sql += " AND meets = " + window;
  Condition condition(clause);
  if (window.empty() && !filter.empty()) condition.also("(" + piece_of_sql(filter) + ")");
  const std::string text = condition.sql() + condition.tail();
  if (text.empty()) return GXE_SUCCESS;
  // A mistake is told now, not when the cells are read.
  const Statement trial = s.database.prepare("SELECT 1 FROM " + quoted(view(layer.info.table)) +
                                             condition.where() + condition.tail());
  if (!trial.ok()) return s.dbms_error();
  if (trial.num_markers() > (window == "?" ? 0 : 1))
    return s.error(GXE_INVALID_PARAMETER, kMisuse,
                   u"clause and filter may have one marker together");
  *sql += " AND clause = " + as_value(from_utf8(text));
  if (trial.num_markers()) *sql += " AND value = ?";
  return GXE_SUCCESS;
}

std::string name_of(const GX_STAT_DESC& wanted) {
  if (!view(wanted.result_name).empty()) return quoted(view(wanted.result_name));
  const std::string_view function = function_of_statistic(wanted.stat_type);
  const size_t prefix = function.starts_with("kob_") ? 4 : 0;
  return quoted(from_utf8(function.substr(prefix)) + u"_" +
                std::u16string(view(wanted.column_name)));
}

}  // namespace

// --- Commands -----------------------------------------------------------------------------------

int32_t enable_cells(Session& s, const GX_AGGREGATELODINFO& info, const Text& column,
                     const Text& side_table) {
  const std::u16string table = table_name(view(info.table_name));
  if (!exists(s, table)) return why_not_found(s, GXE_TABLE_NOT_FOUND);
  const LayerPtr layer = find_layer(s, table, column_name(s, table, column));
  if (!layer) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  for (int16_t i = 0; i < info.num_srids; ++i)
    if (info.srids[i] && !is_reference(*layer, info.srids[i])) return GXE_INVALID_PARAMETER;
  std::vector<const GX_STAT_DESC*> statistics;
  for (int16_t i = 0; info.stats && i < info.num_stats; ++i)
    if (!view(info.stats[i].column_name).empty()) statistics.push_back(&info.stats[i]);
  Wish wish;
  for (const GX_STAT_DESC* wanted : statistics)
    if (int32_t status = read_wish(s, *layer, *wanted, &wish)) return status;
  return s.alone([&]() -> int32_t {
    int32_t status = make_catalogue(s);
    if (!status) status = s.run(kTables);
    if (!status && find_description(s, table)) status = GXE_TABLE_ALREADY_AGGREGATED;
    if (!status)
      status = change_catalogue(s, "DELETE FROM kob_cell_statistics WHERE table_name = ?", table);
    if (status) return status;
    Statement row =
        s.database.prepare("INSERT OR REPLACE INTO kob_cells VALUES (?, ?, ?, ?, ?, ?, ?, ?)");
    row.bind(1, view(layer->info.table)).bind(2, view(layer->info.spatial_column));
    row.bind(3, std::string_view(as_text(info.bin_types, info.num_bin_types)));
    row.bind(4, std::string_view(as_text(info.srids, info.num_srids)));
    row.bind(5, int64_t{info.is_static != 0}).bind(6, side_table);
    row.bind(7, int64_t{info.min_lod}).bind(8, int64_t{info.max_lod});
    if (!row.run()) return s.dbms_error();
    for (const GX_STAT_DESC* wanted : statistics)
      if (int32_t failed = change_catalogue(
              s, "INSERT INTO kob_cell_statistics VALUES (?, ?, ?, ?)", view(layer->info.table),
              view(wanted->column_name), int64_t{wanted->stat_type}, view(wanted->result_name)))
        return failed;
    return GXE_SUCCESS;
  });
}
int32_t enable_plain_cells(Session& s, const GX_AGGREGATELODINFO& info, const Text& column) {
  return enable_cells(s, info, column, u"");
}

int32_t disable_cells(Session& s, const TableName& table) {
  if (!find_description(s, table)) return why_not_found(s, GXE_TABLE_NOT_AGGREGATED);
  return s.alone([&] {
    const int32_t status = change_catalogue(s, "DELETE FROM kob_cells WHERE table_name = ?", table);
    return status
               ? status
               : change_catalogue(s, "DELETE FROM kob_cell_statistics WHERE table_name = ?", table);
  });
}

void describe_cells(Session& s, const TableName& table, const GX_AGGREGATELODINFO&) {
  constexpr int32_t kSpatialType = 11;
  auto cells = find_description(s, table);
  if (!cells) return s.answer(why_not_found(s, GXE_TABLE_NOT_AGGREGATED));
  std::vector<GX_STAT_DESC> statistics;
  Statement row = ask_catalogue(s,
                                "SELECT column_name, stat_type, result_name FROM "
                                "kob_cell_statistics WHERE table_name = ? ORDER BY rowid");
  if (row.ok()) row.bind(1, table);
  while (row.ok() && row.step()) {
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
  info.bin_types = cells->bin_types.data();
  info.is_static = cells->is_static;
  put(info.static_table, cells->side_table);
  info.min_lod = cells->min_lod;
  info.max_lod = cells->max_lod;
  info.num_stats = static_cast<int16_t>(statistics.size());
  info.stats = statistics.data();
  info.num_srids = static_cast<int16_t>(cells->srids.size());
  info.srids = cells->srids.data();
  s.answer(GXE_SUCCESS);
  s.pass(CH_write_aggregate_lod, &info);
}

// There is nothing to compute anew.
int32_t update_cells(Session& s, const TableName& table, const Text&, const GX_AGGREGATELODINFO&) {
  return find_description(s, table) ? GXE_SUCCESS : why_not_found(s, GXE_TABLE_NOT_AGGREGATED);
}

void has_cells(Session& s, const TableName& table) {
  const auto cells = find_description(s, table);
  const int32_t first = cells && !cells->bin_types.empty() ? cells->bin_types.front() : 0;
  s.answer(why_not_found(s, GXE_SUCCESS), int16_t{cells.has_value()}, first);
}

void are_cells_dynamic(Session& s, const TableName& table, int32_t bin_type, int32_t srid,
                       int32_t level, int16_t /* has a clause */, const StatisticsList& list) {
  LayerPtr layer;
  std::vector<Wish> wishes;
  int32_t status = find_cells(s, table, bin_type, srid, level, &layer);
  if (!status) status = read_wishes(s, *layer, list, &wishes);
  if (status) return s.answer(status);
  s.answer(GXE_SUCCESS, int16_t{1}, layer->info.spatial_column);
}

void write_cells_query(Session& s, const TableName& table, int32_t bin_type, int32_t srid,
                       const StatisticsList& list, const Text& clause, const Text& filter,
                       const Text& column, int16_t /* counts anew: always */, int32_t level,
                       int32_t /* columns and rows of a tessellation, which has no codes */,
                       int32_t) {
  LayerPtr layer;
  std::vector<Wish> wishes;
  int32_t status = find_cells(s, table, bin_type, srid, level, &layer);
  if (!status && !is_same_name(column_name(s, table, column), view(layer->info.spatial_column)))
    status = GXE_LAYER_NOT_FOUND;
  if (!status) status = read_wishes(s, *layer, list, &wishes);
  if (status) return s.answer(status);
  std::string columns = "bin, shape AS " + quoted(view(layer->info.spatial_column)), statistics;
  int number = 0;
  for (size_t i = 0; i < wishes.size(); ++i) {
    const Wish& wish = wishes[i];
    if (!wish.counts_rows)
      add_to(statistics, std::string(function_of_statistic(wish.statistic.type)) + "(" +
                             wish.statistic.column + ")");
    columns += ", " + (wish.counts_rows ? "rows" : wish.value + std::to_string(++number)) + " AS " +
               name_of(list.statistics[i]);
  }
  std::string sql = "SELECT " + columns + " FROM " + table_of_cells(layer->id()) +
                    " WHERE grid = " + std::to_string(bin_type) +
                    " AND level = " + std::to_string(level);
  if (!statistics.empty()) sql += " AND statistics = " + as_value(from_utf8(statistics));
  status = write_conditions(s, *layer, clause, filter, &sql);
  if (!status && !s.database.prepare(sql).ok()) status = s.dbms_error();
  s.answer(status);
  if (!status) s.pass(CH_write_dynamic_string, from_utf8(sql).c_str());
}

namespace {

// The mean and the deviation of a statistic over the cells of a level, leaving out those without a
// value.
Summary summary_of(const CellCounts& cells) {
  Summary summary;
  for (size_t i = 0; i < cells.size(); ++i) {
    if (!cells.is_of_grid(i)) continue;
    const auto value = cells.statistics().empty()
                           ? static_cast<double>(cells.num_rows(i))
                           : cells.tally(i, 0).number(cells.statistics()[0].type);
    if (value) summary.add(*value);
  }
  return summary;
}

int32_t measure_levels(Session& s, const LayerPtr& layer, CellQuestion question, int32_t min_lod,
                       std::vector<double>* means, std::vector<double>* deviations) {
  std::optional<CellCounts> cells;
  for (int32_t level = question.level; level >= min_lod; --level) {
    question.level = level;
    const bool goes_up = cells && cells->are_nested();
    if (int32_t status = goes_up ? cells->go_up() : cells.emplace(s, layer).count(question))
      return status;
    const Summary summary = summary_of(*cells);
    means->insert(means->begin(), summary.mean());
    deviations->insert(deviations->begin(), summary.deviation());
  }
  return GXE_SUCCESS;
}

}  // namespace

void tell_cell_statistics(Session& s, const TableName& table, const StatisticsList& list,
                          int32_t bin_type, int32_t srid, int32_t min_lod, int32_t max_lod,
                          const Text& clause, int32_t /* nothing is cached */) {
  LayerPtr layer;
  std::vector<Wish> wishes;
  std::vector<double> means, deviations;
  int32_t status = find_cells(s, table, bin_type, srid, max_lod, &layer);
  if (!status) status = read_wishes(s, *layer, list, &wishes);
  if (!status && wishes.size() != 1) status = GXE_INVALID_PARAMETER;
  if (!status) {
    CellQuestion question{bin_type, max_lod};
    if (!wishes[0].counts_rows) question.statistics = {wishes[0].statistic};
    question.condition = Condition(clause);
    status = measure_levels(s, layer, question, min_lod, &means, &deviations);
  }
  s.answer(status);
  if (status) return;
  for (const std::vector<double>& values : {means, deviations})
    s.pass(CH_write_lfloat_array, values.data(), static_cast<uint32_t>(values.size()));
}

const Commands kCommands = {
    {Command::AggregateEnableLod, served<enable_plain_cells>},
    {Command::AggregateEnableLodExtended, served<enable_cells>},
    {Command::AggregateDisableLod, served<disable_cells>},
    {Command::AggregateDescribe, served<describe_cells>},
    {Command::AggregateUpdateStats, served<update_cells>},
    {Command::AggregateIsEnabled, served<has_cells>},
    {Command::AggregateQueryIsDynamic, served<are_cells_dynamic>},
    {Command::AggregateGenerateLodQuery, served<write_cells_query>},
    {Command::AggregateGetFieldLodStats, served<tell_cell_statistics>},
};

}  // namespace kob::store
