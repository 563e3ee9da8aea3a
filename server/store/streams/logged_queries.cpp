// Log files and queries: those that are limited by a log, and those whose rows go into one.
#include <algorithm>
#include <optional>

#include "own/tables/row_id_column.h"
#include "own/tables/row_key.h"
#include "server/common/records.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/log_values.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/relations.h"

namespace kob::store {

const Source* source_of(const LogFile& log, const Query& query) {
  const auto found = std::ranges::find_if(
      query.sources, [&](const Source& source) { return is_of_table(log, source.table); });
  return found == query.sources.end() ? nullptr : &*found;
}
static bool is_view_without_ids(Session& s, std::u16string_view table) {
  const std::optional<Relation> relation = find_relation(s, table);
  return relation && relation->is_view && row_id_column(s, table).type == GX_ROWID_NONE;
}
int32_t open_log_of(Session& s, int32_t handle, std::u16string_view table, LogFile* log) {
  *log = open_log(s, handle);
  if (!log->id) return why_not_found(s, GXE_LOGFILE_NOT_OPEN);
  const bool is_its_own = is_of_table(*log, table) || is_view_without_ids(s, table);
  return is_its_own ? GXE_SUCCESS : refuse_other_table(s, *log);
}

int32_t check_log_for(Session& s, const LogFile& log, std::u16string_view table) {
  const auto is_table = [&](std::u16string_view name) {
    const std::optional<Relation> relation = find_relation(s, name);
    return relation && !relation->is_view;
  };
  const bool is_other = !is_of_table(log, table) && is_table(log.table) && is_table(table);
  return is_other ? refuse_other_table(s, log) : GXE_SUCCESS;
}

// A view may show the ids of the log's table without being registered.
int32_t find_listed_column(Session& s, const LogFile& log, std::u16string_view table,
                           std::string* column) {
  if (int32_t status = check_listed_column(s, log)) return status;
  const RowIdColumn ids = row_id_column(s, log.table);
  const bool is_shown = ids.type != GX_ROWID_NONE && row_id_column(s, table).type == GX_ROWID_NONE;
  if (!lists_column(log) && !is_shown) return find_row_key(s, table, column);
  *column = quoted(lists_column(log) ? listed_column(s, log) : ids.name);
  return GXE_SUCCESS;
}

namespace {

// More ids than a window has rows, as a rule.
bool is_long(Session& s, const LogFile& log) {
  constexpr int kLong = 5000;
  return s.database.prepare(values_of(log.id) + " LIMIT 1 OFFSET " + std::to_string(kLong)).step();
}

}  // namespace

int32_t make_condition(Session& s, const LogFile& log, std::u16string_view table,
                       const std::string& called, ListedRows* condition) {
  std::string column;
  if (int32_t status = check_shown(s, log)) return status;
  if (int32_t status = find_listed_column(s, log, table, &column)) return status;
  column = called + "." + column;
  const auto& [taken, value, read_by] = listed_value(s, log);
  if (!read_by.empty()) column = read_by + "(" + column + ")";
  condition->sql = column + " IN (" + values_of(log.id, value) + ")";
  // The values of other columns are compared as their types want it, for which no index does. The
  // "+" takes its type from the column of the ids, too.
  condition->for_few =
      lists_column(log) || !is_long(s, log)
          ? condition->sql
          : "EXISTS (" + values_of(log.id) + " AND " + value + " = +" + column + ")";
  return GXE_SUCCESS;
}

int32_t find_logged_rows(Session& s, int32_t handle, std::u16string_view table,
                         const std::string& called, std::string* condition) {
  LogFile log;
  ListedRows listed;
  int32_t status = open_log_of(s, handle, table, &log);
  if (!status) status = check_maker(s, log, table);
  if (!status) status = make_condition(s, log, table, called, &listed);
  *condition = listed.sql;
  return status;
}

void set_result_log(Session& s) {
  Cursor& cursor = cursor_of(s);
  const auto handle = s.read<int32_t>();
  const bool is_all = s.read<int32_t>() != 0;
  LogFile log;
  if (int32_t status = open_to_write(s, handle, &log)) return s.answer(status);
  cursor.settings.log = handle;
  cursor.settings.only_logs = is_all;
  s.answer(GXE_SUCCESS);
}

namespace {

// What a query gives as `kob_logged` goes into the log. A join may have rows without a value.
std::string entering(Session& s, const LogFile& log, const std::string& query) {
  return entry_of(log.id, kListed) + "SELECT " + std::to_string(log.id) + ", " +
         listed_value(s, log).taken + " FROM (" + query +
         "\n) found WHERE kob_logged IS NOT NULL ON CONFLICT DO NOTHING";
}

}  // namespace

int32_t log_each(Session& s, const LogFile& log, const std::string& query,
                 const std::vector<int64_t>& ids) {
  return together(s, is_persistent(log), [&] {
    Statement enter = s.database.prepare(entering(s, log, query));
    if (!enter.ok()) return s.dbms_error();
    for (const int64_t id : ids) {
      if (!enter.bind(1, id).run()) return s.dbms_error();
      enter.reset();
    }
    return GXE_SUCCESS;
  });
}

int32_t log_result(Session& s, Cursor& cursor) {
  const LogFile log = open_log(s, cursor.settings.log);
  if (!log.id) return GXE_LOGFILE_NOT_OPEN;
  QueryPlan plan;
  Query& query = plan.query = cursor.plan.query;
  // Nobody knows the ids of the rows that a statement of SQL gives.
  if (query.sources.empty())
    return s.error(GXE_DBMS_UNSUPPORTED, 0, u"the log file of the stream takes no rows of SQL");
  const Source* source = source_of(log, query);
  if (!source) return refuse_other_table(s, log);
  std::string column;
  if (int32_t status = find_listed_column(s, log, source->table, &column)) return status;
  const std::string value = source->name + "." + column + " AS kob_logged";
  // An order can name the query's own columns, and expressions before them what they define.
  // Markers are known by their places.
  const bool needs_columns =
      !query.tail.empty() || !query.select.starts_with("SELECT ") || cursor.row.num_parameters > 0;
  query.select = needs_columns ? query.select + ", " + value : "SELECT " + value;
  query.is_count = false;
  if (int32_t status = plan_query(s, cursor.settings, ReadBy::kServer, &plan)) return status;
  Statement enter = s.database.prepare(entering(s, log, plan.sql));
  if (!enter.ok()) return s.dbms_error();
  if (int32_t status = cursor.bind_parameters(s, enter)) return status;
  return enter.run() ? GXE_SUCCESS : s.dbms_error();
}

const Commands kCommands = {
    {Command::SetLogFile, served<set_result_log>},
};

}  // namespace kob::store
