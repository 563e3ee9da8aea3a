// Cells are counted when somebody asks (cells_table.h), so that no row costs more to write, and
// they are never out of date. That holds for a description that calls itself static, too. Its side
// table is told again, and never read: the copy of a Parquet file drops it at once.
#include "server/store/tables/cells.h"

#include <algorithm>
#include <optional>
#include <span>

#include "kob/statistics.h"
#include "own/tables/cell_counts.h"
#include "own/tables/cells_table.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/layers/analyses.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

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
  int num_markers = 0;
  if (int32_t status = try_conditions(s, layer, condition, window == "?" ? 0 : 1, &num_markers))
    return status;
  *sql += " AND clause = " + as_value(from_utf8(text));
  if (num_markers) *sql += " AND value = ?";
  return GXE_SUCCESS;
}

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

}  // namespace

int32_t write_cells_query(Session& s, const CellsQuery& query, const Text& clause,
                          const Text& filter, std::string* sql) {
  std::string columns = "bin, shape AS " + quoted(view(query.layer->info.spatial_column)),
              statistics;
  int number = 0;
  for (const CellStatistic& wanted : query.statistics) {
    if (wanted.counts_rows) {
      columns += ", rows AS " + wanted.name;
      continue;
    }
    add_to(statistics,
           std::string(function_of_statistic(wanted.statistic)) + "(" + wanted.column + ")");
    columns +=
        std::string(", ") + column_for(wanted) + std::to_string(++number) + " AS " + wanted.name;
  }
  *sql = "SELECT " + columns + " FROM " + table_of_cells(query.layer->id()) +
         " WHERE grid = " + std::to_string(query.grid) +
         " AND level = " + std::to_string(query.level);
  if (!statistics.empty()) *sql += " AND statistics = " + as_value(from_utf8(statistics));
  return write_conditions(s, *query.layer, clause, filter, sql);
}

int32_t keep_cells(Session&, const CellsDescription&) {
  return GXE_SUCCESS;
}
int32_t drop_kept_cells(Session&, const Layer&) {
  return GXE_SUCCESS;
}
bool are_kept(Session&, const CellsQuery&) {
  return false;
}

// Where cells lie in those of the level above one look at the rows is enough.
int32_t measure_cells(Session& s, const CellsQuery& query, int32_t first_level, const Text& clause,
                      std::vector<Summary>* levels) {
  const CellStatistic& wanted = query.statistics[0];
  CellQuestion question{query.grid, query.level};
  if (!wanted.counts_rows) question.statistics = {{wanted.statistic, wanted.column}};
  question.condition = Condition(clause);
  std::optional<CellCounts> cells;
  for (; question.level >= first_level; --question.level) {
    const bool goes_up = cells && cells->are_nested();
    if (int32_t status = goes_up ? cells->go_up() : cells.emplace(s, query.layer).count(question))
      return status;
    levels->insert(levels->begin(), summary_of(*cells));
  }
  return GXE_SUCCESS;
}

}  // namespace kob::store
