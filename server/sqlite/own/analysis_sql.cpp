// Analyses and joins of layers as statements of SQL, which clients run or keep as a table, and
// columns that are computed from an expression.
//
// The index of a layer finds the rows whose envelopes meet that of a shape. So each statement takes
// the shapes of one table one by one, and looks for rows of the other by its index.
#include <charconv>
#include <cstring>

#include "client/connection/server_programs.h"
#include "client/protocol/analysis_record.h"
#include "kob/statistics.h"
#include "own/catalogue.h"
#include "own/columns.h"
#include "own/shape_functions.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/query_sql.h"
#include "server/store/tables/tables.h"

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

// Finds the rows whose envelopes meet that of kob_near.shape, which is in their coordinates.
std::string window_sql(const Side& side) {
  const auto edge = [&](const char* which) {
    return "kob_extent(kob_near.shape, " + std::string(which) + ", " + side.id + ")";
  };
  return "i.maxx >= " + edge("0") + " AND i.maxy >= " + edge("1") + " AND i.minx <= " + edge("2") +
         " AND i.miny <= " + edge("3");
}

std::string relation_sql(const std::string& one, const std::string& other, const Side& side,
                         int32_t operation) {
  return "kob_meets(" + one + ", " + other + ", " + side.id + ", " + std::to_string(operation) +
         ")";
}

std::string taken_sql(const Side& from, const Side& to, double distance, std::u16string_view unit) {
  char digits[32];
  char* const end = std::to_chars(digits, digits + sizeof digits, distance).ptr;
  return "kob_taken(" + from.shape + ", " + from.id + ", " + to.id + ", " +
         std::string(digits, end) + ", " + as_value(unit) + ")";
}

// Each shape column by its own name, so that the result still has a layer.
std::string columns_sql(Session& s, const Side& side, int32_t count, WChar** names) {
  std::string sql;
  for (int32_t i = 0; i < count; ++i)
    sql += (i ? ", " : "") + side.table + "." + quoted(column_name(s, side.name, view(names[i])));
  return sql;
}

std::string also(const WChar* clause) {
  const std::string sql = Condition(view(clause)).sql();
  return sql.empty() ? "" : " AND " + sql;
}

void answer_statement(Session& s, const std::string& sql) {
  const Statement statement = s.database.prepare(sql);  // with the client's clauses
  s.answer(statement.ok() ? GXE_SUCCESS : s.dbms_error());
  if (statement.ok()) s.pass(CH_write_dynamic_string, from_utf8(sql).c_str());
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
  const bool holds = static_cast<int16_t>(info->tgt_predicate) != 0;
  answer_statement(
      s, "WITH kob_near AS MATERIALIZED (SELECT " +
             taken_sql(source, target, distance, has_buffer ? view(info->src_parameter2) : u"") +
             " AS shape FROM " + source.table + " WHERE " + source.shape + " IS NOT NULL" +
             also(info->src_where) + ") SELECT " +
             columns_sql(s, target, info->num_columns, info->column_list) + " FROM " +
             target.table + " WHERE " + target.shape + " IS NOT NULL AND " + target.table +
             ".rowid " + (holds ? "IN" : "NOT IN") +
             " (SELECT i.id FROM kob_near CROSS JOIN kob_index_" + target.id + " i CROSS JOIN " +
             target.table + " ON " + target.table + ".rowid = i.id WHERE " + window_sql(target) +
             " AND " + relation_sql(target.shape, "kob_near.shape", target, info->tgt_operation) +
             ")" + also(info->tgt_where));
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
  const Condition condition(view(info->tgt_where));
  answer_statement(
      s, "SELECT " + columns + " FROM " + target.table + " LEFT JOIN " + joined.table +
             " AS kob_joined ON kob_joined.rowid IN (SELECT i.id FROM (SELECT " +
             taken_sql(target, joined, 0, u"") +
             " AS shape LIMIT 1) kob_near CROSS JOIN kob_index_" + joined.id + " i WHERE " +
             window_sql(joined) + " AND EXISTS (SELECT 1 FROM " + joined.table + " WHERE " +
             joined.table + ".rowid = i.id AND " +
             relation_sql("kob_near.shape", joined.shape, joined, info->join_operation) +
             also(info->join_where) + "))" + condition.where() + " GROUP BY " + target.table + "." +
             quoted(column_name(s, target.name, view(info->tgt_id_column))));
}

namespace {

int32_t make_view(Session& s, std::u16string_view name, const std::string& query) {
  return s.run(("CREATE VIEW " + quoted(name) + " AS " + query).c_str());
}

// The columns have the types of the result, and columns of shapes are layers like their origin.
int32_t make_table(Session& s, std::u16string_view name, const std::string& query) {
  Cursor cursor(s.channel());
  if (int32_t status = cursor.prepare(s, query)) return status;
  if (int32_t status = cursor.describe_result(s)) return status;
  std::string columns;
  for (int16_t i = 0; i < cursor.row.num_columns; ++i) {
    const GX_COLUMN_DEF& column = cursor.row.columns[i];
    const std::string type = column.kob_type == GX_SHAPE_TYPE ? "geometry" : declaration_of(column);
    if (type.empty()) return GXE_INVALID_COLUMN_TYPE;
    columns += (i ? ", " : "") + quoted(view(column.column_name)) + " " + type;
  }
  const std::string table = quoted(name);
  if (int32_t status = s.run(("CREATE TABLE " + table + " (" + columns + ")").c_str()))
    return status;
  if (int32_t status = s.run(("INSERT INTO " + table + " " + query).c_str())) return status;
  for (int16_t i = 0; i < cursor.row.num_columns; ++i) {
    if (cursor.row.columns[i].kob_type != GX_SHAPE_TYPE) continue;
    Layer layer;
    put(layer.info.table, name.substr(0, 159));
    put(layer.info.spatial_column, view(cursor.row.columns[i].column_name));
    layer.info.eflags = cursor.row.entity_flags[i];
    if (TqCoordRefDuplicate(cursor.coordref_of(i), layer.info.coordref)) return GXE_OUT_OF_MEMORY;
    if (int32_t status = make_layer(s, layer.info)) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t keep_result(Session& s, const Text& query, const TableName& name, int16_t as_view) {
  if (int32_t status = check_new_table(name)) return status;
  if (exists(s, name)) return GXE_TABLE_EXISTS;
  const std::string sql = piece_of_sql(query);
  const Statement statement = s.database.prepare(sql);
  if (!statement.ok()) return s.dbms_error();
  if (!statement.only_reads() || !statement.num_columns()) return GXE_INVALID_PARAMETER;
  return s.alone([&] { return as_view ? make_view(s, name, sql) : make_table(s, name, sql); });
}

// Gives a column the value of an expression, which may use the columns of a joined table. The
// conditions hold each for its own table.
void calculate(Session& s, GX_DBCALCULATEFIELDINFO* info) {
  const std::u16string name = table_name(view(info->tgt_table_name));
  const std::string table = quoted(name);
  if (int32_t status = check_users_table(s, name)) return s.answer(status);
  const auto rows = [](const std::string& of, const WChar* clause) {
    const Condition condition(view(clause));
    return of + ".rowid IN (SELECT rowid FROM " + of + condition.where() + condition.tail() + ")";
  };
  std::string from, where = " WHERE " + rows(table, info->tgt_where);
  if (!view(info->logfile).empty()) {
    const LogFile log = find_log(s, view(info->logfile));
    if (!log.id) return s.answer(why_not_found(s, GXE_LOGFILE_NOT_FOUND));
    ListedRows listed;
    if (int32_t status = make_condition(s, log, name, table, &listed)) return s.answer(status);
    where += " AND " + listed.sql;
  }
  if (info->calculation_type == 1) {
    const std::u16string other = table_name(view(info->join_table_name));
    const std::string joined = quoted(other);
    from = " FROM " + joined;
    where += " AND " + rows(joined, info->join_where) + " AND " + table + "." +
             quoted(column_name(s, name, view(info->join_primary_key))) + " = " + joined + "." +
             quoted(column_name(s, other, view(info->join_foreign_key)));
  }
  const std::string sql = "UPDATE " + table + " SET " +
                          quoted(column_name(s, name, view(info->tgt_column_name))) + " = (" +
                          piece_of_sql(view(info->expression)) + ")" + from + where;
  Statement statement = s.database.prepare(sql);
  s.answer(statement.ok() && statement.run() ? GXE_SUCCESS : s.dbms_error());
}

const Commands kCommands = {
    {Command::GenerateSpatialAnalysisSql, served<analyse>},
    {Command::GenerateSpatialJoinSql, served<join>},
    {Command::MaterializeSpatialAnalysisSql, served<keep_result>},
    {Command::CalculateFieldValue, served<calculate>},
};

}  // namespace kob::store
