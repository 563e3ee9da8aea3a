// Analyses and joins of layers as statements of SQL, which clients run or keep as a table.
//
// The index of a layer finds the rows whose envelopes meet that of a shape. So each statement takes
// the shapes of one table one by one, and looks for rows of the other by its index.
//
// Clients keep such a statement as a view. A program whose SQLite doesn't know a word in it can't
// open the file: so "LIMIT -1", and not MATERIALIZED, has SQLite take each shape once.
#include <cmath>
#include <ctime>
#include <optional>

#include "base/projection/ku.h"
#include "base/protocol/analysis_record.h"
#include "client/connection/server_programs.h"
#include "kob/layer_attributes.h"
#include "kob/statistics.h"
#include "own/database/columns.h"
#include "own/layers/shape_functions.h"
#include "own/session/catalogue.h"
#include "own/streams/client_statements.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/layers/analyses.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/query_sql.h"

namespace kob::store {
namespace {

// A layer, as statements call it.
struct Side {
  Side(Session& s, const WChar* given_table, const WChar* given_column)
      : name(table_name(view(given_table))),
        layer(find_layer(s, name, column_name(s, name, view(given_column)))) {
    if (!layer) return;
    table = quoted(view(layer->info.table));
    shape = table + "." + quoted(view(layer->info.spatial_column));
    id = std::to_string(layer->id());
  }
  std::u16string name;
  LayerPtr layer;
  std::string table, shape, id;
};

// A plane that goes around the earth has its places once more, a turn further. There a shape is
// only looked for when it lies at an end itself, or the layer has some beyond one. Clients keep the
// statement while the layer gets others: so it asks the index when it runs, once for all rows.
std::string turns_sql(const Side& side) {
  constexpr double kHair = 1e-6;  // of a turn: the index rounds to some metres
  shape::Turn turn;
  if (side.layer->find_turn(&turn) || turn.length == 0) return "";
  const double length = std::abs(turn.length), hair = length * kHair,
               low = turn.middle - length / 2, high = turn.middle + length / 2;
  const auto has_some = [&](const std::string& beyond) {
    return " OR EXISTS (SELECT 1 FROM kob_index_" + side.id + " WHERE " + beyond + ")";
  };
  return " CROSS JOIN (SELECT 0 AS way UNION ALL SELECT " + digits_of(length) +
         " UNION ALL SELECT -" + digits_of(length) + ") kob_turn ON kob_turn.way = 0" +
         has_some("minx < " + digits_of(low - hair)) +
         has_some("maxx > " + digits_of(high + hair)) + " OR kob_reaches(kob_near.shape, " +
         side.id + ", " + digits_of(low + 2 * hair) + ", " + digits_of(high - 2 * hair) + ")";
}

// The rows of the index, as i, whose envelopes meet that of kob_near.shape, which is in their
// coordinates. It is a text when it reaches beyond them.
std::string found_sql(const Side& side) {
  const std::string turns = turns_sql(side), way = turns.empty() ? "" : " + kob_turn.way";
  const auto edge = [&](int which, int property) {
    const std::string end = ", " + side.id + ")";
    return "CASE typeof(kob_near.shape) WHEN 'text' THEN kob_shape(kob_near.shape, " +
           std::to_string(property) + end + " ELSE kob_extent(kob_near.shape, " +
           std::to_string(which) + end + " END";
  };
  return "kob_near" + turns + " CROSS JOIN kob_index_" + side.id +
         " i ON i.maxx >= " + edge(0, GX_SHAPE_ATTRIBUTE_MINX) + way +
         " AND i.maxy >= " + edge(1, GX_SHAPE_ATTRIBUTE_MINY) +
         " AND i.minx <= " + edge(2, GX_SHAPE_ATTRIBUTE_MAXX) + way +
         " AND i.miny <= " + edge(3, GX_SHAPE_ATTRIBUTE_MAXY);
}

std::string relation_sql(const std::string& one, const std::string& other, const Side& side,
                         int32_t operation) {
  return "kob_meets(" + one + ", " + other + ", " + side.id + ", " + std::to_string(operation) +
         ")";
}

std::string taken_sql(const Side& from, const Side& to, double distance, std::u16string_view unit) {
  return "kob_taken(" + from.shape + ", " + from.id + ", " + to.id + ", " + digits_of(distance) +
         ", " + as_value(unit) + ")";
}

// Each shape column by its own name, so that the result still has a layer.
std::string columns_sql(Session& s, const Side& side, int32_t count, WChar** names) {
  std::string sql;
  for (int32_t i = 0; i < count; ++i)
    sql += (i ? ", " : "") + side.table + "." + quoted(column_name(s, side.name, view(names[i])));
  return sql;
}

bool is_relation(int32_t operation) {
  return operation >= 0 && operation != static_cast<int32_t>(Operation::kBuffer) &&
         operation < static_cast<int32_t>(Operation::kNone);
}

}  // namespace

// Rows of the target that are in a relation to any of the source, or in none of them. "Within" is
// the target's part.
void analyse(Session& s, GX_DBANALYSISINFO* info) {
  const Side source(s, info->src_table_name, info->src_column_name),
      target(s, info->tgt_table_name, info->tgt_column_name);
  if (!source.layer || !target.layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  if (!is_relation(info->tgt_operation)) return s.answer(GXE_DBMS_UNSUPPORTED);
  const bool has_buffer = info->src_operation == static_cast<int32_t>(Operation::kBuffer);
  const double distance = has_buffer ? info->src_parameter1 : 0;
  const std::u16string_view unit = has_buffer ? view(info->src_parameter2) : u"";
  if (!unit.empty() && ku_linear_unit_factor(to_utf8(unit).c_str()) == 0)
    return s.answer(GXE_INVALID_PARAMETER);
  const bool holds = static_cast<int16_t>(info->tgt_predicate) != 0;
  answer_statement(
      s, "WITH kob_near AS (SELECT " + taken_sql(source, target, distance, unit) +
             " AS shape FROM " + source.table + " WHERE " + source.shape + " IS NOT NULL" +
             also(info->src_where) + " LIMIT -1) SELECT " +
             columns_sql(s, target, info->num_columns, info->column_list) + " FROM " +
             target.table + " WHERE " + target.shape + " IS NOT NULL AND " + target.table +
             ".rowid " + (holds ? "IN" : "NOT IN") + " (SELECT i.id FROM " + found_sql(target) +
             " CROSS JOIN " + target.table + " ON " + target.table + ".rowid = i.id WHERE " +
             relation_sql(target.shape, "kob_near.shape", target, info->tgt_operation) + ")" +
             also(info->tgt_where));
}

namespace {

// Empty for a statistic that nobody knows.
std::string aggregate_sql(Session& s, const Side& side, const GX_STAT_DESC& wanted) {
  const char* function = function_of_statistic(wanted.stat_type);
  return function ? std::string(function) + "(kob_joined." +
                        quoted(column_name(s, side.name, view(wanted.column_name))) + ") AS " +
                        quoted(view(wanted.result_name))
                  : "";
}

// The rows of the target that are wanted, in their order. Its condition sees the target alone: the
// other table may have columns of the same names, or be the same one.
struct Chosen {
  std::string from, order;
};
Chosen choose(const Side& target, std::u16string_view clause) {
  const Condition condition(clause);
  const std::string wanted = condition.where() + condition.tail();
  if (wanted.empty()) return {target.table, ""};
  const std::string rows = "(SELECT rowid AS kob_row FROM " + target.table + wanted + ")",
                    each = " kob_chosen CROSS JOIN " + target.table + " ON " + target.table +
                           ".rowid = kob_row";
  if (condition.tail().empty()) return {rows + each, ""};
  return {"(SELECT kob_row, row_number() OVER () AS kob_place FROM " + rows + ")" + each,
          " ORDER BY kob_place"};
}

}  // namespace

// Every row of the target once, with statistics of the rows that join it.
void join(Session& s, GX_DBSPATIALJOININFO* info) {
  const Side joined(s, info->join_table_name, info->join_column_name),
      target(s, info->tgt_table_name, info->tgt_column_name);
  if (!joined.layer || !target.layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  if (!is_relation(info->join_operation)) return s.answer(GXE_DBMS_UNSUPPORTED);
  std::string columns = columns_sql(s, target, info->num_tgt_columns, info->tgt_column_list);
  for (int16_t i = 0; i < info->num_join_columns; ++i) {
    const std::string aggregate = aggregate_sql(s, joined, info->join_columns[i]);
    if (aggregate.empty()) return s.answer(GXE_DBMS_UNSUPPORTED);
    columns += ", " + aggregate;
  }
  const Chosen chosen = choose(target, view(info->tgt_where));
  answer_statement(
      s, "SELECT " + columns + " FROM " + chosen.from + " LEFT JOIN " + joined.table +
             " AS kob_joined ON kob_joined.rowid IN (SELECT i.id FROM (SELECT " +
             taken_sql(target, joined, 0, u"") + " AS shape WHERE " + target.shape +
             " IS NOT NULL LIMIT 1) " + found_sql(joined) + " WHERE EXISTS (SELECT 1 FROM " +
             joined.table + " WHERE " + joined.table + ".rowid = i.id AND " +
             relation_sql("kob_near.shape", joined.shape, joined, info->join_operation) +
             also(info->join_where) + ")) GROUP BY " + target.table + "." +
             quoted(column_name(s, target.name, view(info->tgt_id_column))) + chosen.order);
}

// As CREATE TABLE AS does it for clients, but here somebody has made the layers that come along.
int32_t copy_result(Session& s, std::u16string_view table, const Cursor& result) {
  Cursor made(s.channel());
  const std::string create = "CREATE TABLE " + quoted(table) + " AS " + result.statement.sql();
  if (int32_t status = made.prepare_own_sql(s, create)) return status;
  const std::optional<int32_t> status = make_table_as(s, made);
  if (!status) return GXE_INVALID_COLUMN_TYPE;
  if (*status || layers_of(s, table).empty()) return *status;
  s.layers.forget();
  Statement layers = s.database.prepare(
      "UPDATE kob_layers SET creation_date = ? WHERE table_name = ? COLLATE NOCASE");
  return layers.bind(1, int64_t{std::time(nullptr)}).bind(2, table).run() ? GXE_SUCCESS
                                                                          : s.dbms_error();
}

const Commands kCommands = {
    {Command::GenerateSpatialAnalysisSql, served<analyse>},
    {Command::GenerateSpatialJoinSql, served<join>},
};

}  // namespace kob::store
