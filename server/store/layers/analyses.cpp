#include "server/store/layers/analyses.h"

#include <cstring>

#include "client/protocol/analysis_record.h"
#include "client/protocol/primitives.h"
#include "kob/statistics.h"
#include "own/tables/row_key.h"
#include "platform/shape/tq.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/query_sql.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/tables.h"

namespace kob::store {

const char* function_of_statistic(int32_t type) {
  switch (type) {
    case GX_VARIANCE_STATS:
      return kVariance;
    case GX_STDDEV_STATS:
      return kDeviation;
    case GX_AVERAGE_STATS:
      return "avg";
    case GX_COUNT_STATS:
      return "count";
    case GX_MAX_STATS:
      return "max";
    case GX_MIN_STATS:
      return "min";
    case GX_SUM_STATS:
      return "sum";
    default:
      return nullptr;
  }
}

std::string also(const WChar* clause) {
  const std::string sql = Condition(view(clause)).sql();
  return sql.empty() ? "" : " AND " + sql;
}

void answer_statement(Session& s, const std::string& sql) {
  const Statement statement = s.database.prepare(sql);
  s.answer(statement.ok() ? GXE_SUCCESS : s.dbms_error());
  if (statement.ok()) s.pass(CH_write_dynamic_string, from_utf8(sql).c_str());
}

int32_t make_layers_like(Session& s, std::u16string_view table, const Cursor& result) {
  for (int16_t i = 0; i < result.row.num_columns; ++i) {
    if (result.row.columns[i].kob_type != GX_SHAPE_TYPE) continue;
    const GX_COORDREF* coordref = result.coordref_of(i);
    Layer layer;
    put(layer.info.table, table.substr(0, 159));
    put(layer.info.spatial_column, view(result.row.columns[i].column_name));
    layer.info.eflags = result.row.entity_flags[i];
    if (TqCoordRefDuplicate(coordref, layer.info.coordref)) return GXE_OUT_OF_MEMORY;
    // The system is a text, which the copy lacks.
    if (coordref->description) layer.info.coordref->description = strdup(coordref->description);
    if (int32_t status = make_layer(s, layer.info)) return status;
  }
  return GXE_SUCCESS;
}

namespace {

int32_t make_view(Session& s, std::u16string_view name, const std::string& query) {
  return s.run(("CREATE VIEW " + quoted_table(name) + " AS " + query).c_str());
}

int32_t make_table(Session& s, std::u16string_view name, const std::string& query) {
  Cursor cursor(s.channel());
  if (int32_t status = cursor.prepare(s, query)) return status;
  if (int32_t status = cursor.describe_result(s)) return status;
  const int32_t status = copy_result(s, name, cursor);
  return status ? status : make_layers_like(s, name, cursor);
}

}  // namespace

int32_t keep_result(Session& s, const Text& query, const TableName& name, int16_t as_view) {
  if (int32_t status = check_new_table(name)) return status;
  if (exists(s, name)) return GXE_TABLE_EXISTS;
  const std::string sql = piece_of_sql(query);
  const Statement statement = prepare_clause(s, sql);
  if (!statement.ok()) return s.dbms_error();
  if (!statement.only_reads() || !statement.num_columns()) return GXE_INVALID_PARAMETER;
  return s.alone([&] { return as_view ? make_view(s, name, sql) : make_table(s, name, sql); });
}

// Gives a column the value of an expression, which may use the columns of a joined table. The
// conditions hold each for its own table.
void calculate(Session& s, GX_DBCALCULATEFIELDINFO* info) {
  const std::u16string name = table_name(view(info->tgt_table_name));
  const std::string table = quoted_table(name);
  // Any other table has a calculation from all who may update it, and not only from its owner.
  if (check_new_table(name)) return s.answer(refuse_missing(s, name));
  const auto rows = [&](std::u16string_view other, const WChar* clause) {
    const Condition condition(view(clause));
    const std::string of = quoted_table(other), place = place_of_rows(s, other, of);
    return place + " IN (SELECT " + place + " FROM " + of + condition.where() + condition.tail() +
           ")";
  };
  std::string from, where = " WHERE " + rows(name, info->tgt_where);
  if (!view(info->logfile).empty()) {
    const LogFile log = find_log(s, view(info->logfile));
    if (!log.id) return s.answer(why_not_found(s, GXE_LOGFILE_NOT_FOUND));
    ListedRows listed;
    if (int32_t status = make_condition(s, log, name, table, &listed)) return s.answer(status);
    where += " AND " + listed.sql;
  }
  if (info->calculation_type == 1) {
    if (!info->join_table_name[0]) return s.answer(GXE_INVALID_PARAMETER);
    const std::u16string other = table_name(view(info->join_table_name));
    const std::string joined = quoted_table(other);
    from = " FROM " + joined;
    where += " AND " + rows(other, info->join_where) + " AND " + table + "." +
             quoted(column_name(s, name, view(info->join_primary_key))) + " = " + joined + "." +
             quoted(column_name(s, other, view(info->join_foreign_key)));
  }
  const std::string sql = "UPDATE " + table + " SET " +
                          quoted(column_name(s, name, view(info->tgt_column_name))) + " = (" +
                          piece_of_sql(view(info->expression)) + ")" + from + where;
  Statement statement = prepare_clause(s, sql);
  s.answer(statement.ok() && statement.run() ? GXE_SUCCESS : s.dbms_error());
}

const Commands kCommands = {
    {Command::MaterializeSpatialAnalysisSql, served<keep_result>},
    {Command::CalculateFieldValue, served<calculate>},
};

}  // namespace kob::store
