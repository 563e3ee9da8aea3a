#include "server/store/layers/analyses.h"

#include <algorithm>
#include <cstring>

#include "base/geometry/tq.h"
#include "base/protocol/analysis_record.h"
#include "base/protocol/primitives.h"
#include "kob/statistics.h"
#include "own/streams/log_tables.h"
#include "own/tables/row_key.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/query_sql.h"
#include "server/store/tables/tables.h"
#include "server/store/tables/written_clauses.h"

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

void answer_statement(Session& s, const std::string& own) {
  const std::string sql = s.database.told_sql(own);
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
  if (int32_t status = copy_result(s, name, cursor)) return status;
  const auto layers = layers_of(s, name);
  const bool have_come_along =
      std::ranges::any_of(layers, [](const LayerPtr& layer) { return is_registered(*layer); });
  return have_come_along ? GXE_SUCCESS : make_layers_like(s, name, cursor);
}

}  // namespace

int32_t keep_result(Session& s, const Text& query, const TableName& name, int16_t as_view) {
  if (int32_t status = check_new_table(name)) return status;
  if (exists(s, name)) return GXE_TABLE_EXISTS;
  const std::string sql = piece_of_sql(query);
  const Statement statement = prepare_clause(s.database, sql);
  if (!statement.ok()) return s.dbms_error();
  if (!statement.only_reads() || !statement.num_columns()) return GXE_INVALID_PARAMETER;
  return s.alone([&] { return as_view ? make_view(s, name, sql) : make_table(s, name, sql); });
}

namespace {

// " IN (...)" with the rows of a table that a client's clause chooses, each by its place.
std::string chosen_rows(Session& s, std::u16string_view table, const WChar* clause) {
  const Condition condition(view(clause));
  const std::string name = quoted_table(table), place = place_of_rows(s, table, name);
  return place + " IN (SELECT " + place + " FROM " + name + condition.where() + condition.tail() +
         ")";
}

int32_t limit_to_listed(Session& s, std::u16string_view name, std::u16string_view table,
                        std::string* where) {
  const LogFile log = find_log(s, name);
  if (!log.id) return why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  if (int32_t refused = check_maker(s, log, table)) return refused;
  ListedRows listed;
  const int32_t status = make_condition(s, log, table, quoted_table(table), &listed);
  *where += " AND " + listed.sql;
  return status;
}

// The table of which the expression may use columns, too.
int32_t join_table(Session& s, const GX_DBCALCULATEFIELDINFO& info, std::u16string_view table,
                   std::string* from, std::string* where) {
  if (!info.join_table_name[0]) return GXE_INVALID_PARAMETER;
  const std::u16string other = table_name(view(info.join_table_name));
  const std::string joined = quoted_table(other);
  *from = " FROM " + joined;
  *where += " AND " + chosen_rows(s, other, info.join_where) + " AND " + quoted_table(table) + "." +
            quoted(column_name(s, table, view(info.join_primary_key))) + " = " + joined + "." +
            quoted(column_name(s, other, view(info.join_foreign_key)));
  return GXE_SUCCESS;
}

int32_t calculate_column(Session& s, const GX_DBCALCULATEFIELDINFO& info) {
  constexpr int32_t kWithOtherTable = 1;
  const std::u16string table = table_name(view(info.tgt_table_name));
  // Any other table has a calculation from all who may update it, and not only from its owner.
  if (check_new_table(table)) return refuse_missing(s, table);
  std::string from, where = " WHERE " + chosen_rows(s, table, info.tgt_where);
  if (const std::u16string_view log = view(info.logfile); !log.empty())
    if (int32_t status = limit_to_listed(s, log, table, &where)) return status;
  if (info.calculation_type == kWithOtherTable)
    if (int32_t status = join_table(s, info, table, &from, &where)) return status;
  return run_clause(s, "UPDATE " + quoted_table(table) + " SET " +
                           quoted(column_name(s, table, view(info.tgt_column_name))) + " = (" +
                           piece_of_sql(view(info.expression)) + ")" + from + where);
}

}  // namespace

// Gives a column the value of an expression. The conditions hold each for its own table.
void calculate(Session& s, GX_DBCALCULATEFIELDINFO* info) {
  s.answer(calculate_column(s, *info));
}

const Commands kCommands = {
    {Command::MaterializeSpatialAnalysisSql, served<keep_result>},
    {Command::CalculateFieldValue, served<calculate>},
};

}  // namespace kob::store
