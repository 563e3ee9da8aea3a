#include "server/store/streams/log_files.h"

#include <unistd.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "kob/log_file.h"
#include "own/streams/log_tables.h"
#include "own/tables/row_id_column.h"
#include "own/tables/row_key.h"
#include "server/common/records.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/streams.h"
#include "server/store/streams/uuids.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

using enum log_flag::Flag;
constexpr int32_t kColumns = kUserColumn | kUuidColumn;

std::string data_of(int64_t id) {
  return std::string(log_prefix(id >= kFirstTemporaryLog)) + "logfile_data";
}
std::string logs_of(int64_t id) {
  return std::string(log_prefix(id >= kFirstTemporaryLog)) + "logfiles";
}

// All of the work or nothing of it. The file is not locked for what is temporary. Whoever writes
// into the file has the right to do so before he looks at it, as in Session::whole(): it can't be
// had any more when somebody else has written in between.
template <class Work>
int32_t together(Session& s, bool is_persistent, Work&& work) {
  if (is_persistent) return s.whole(work);
  const bool inside = s.database.in_transaction();
  int32_t status = s.run(inside ? "SAVEPOINT kob_log" : "BEGIN");
  if (status) return status;
  status = work();
  if (!status) status = s.run(inside ? "RELEASE kob_log" : "COMMIT");
  if (status && inside) s.database.run("ROLLBACK TO kob_log; RELEASE kob_log");
  if (status && !inside) s.database.roll_back();
  return status;
}

// The first log that the condition finds, whichever kind it is.
template <class Value>
LogFile find(Session& s, const char* condition, const Value& value,
             std::u16string* name = nullptr) {
  for (const bool is_temporary : {true, false}) {
    Statement row = ask_catalogue(
        s, std::string("SELECT logfile_id, table_name, column_name, flags, name FROM ") +
               log_prefix(is_temporary) + "logfiles WHERE " + condition + " = ?");
    if (!row.ok() || !row.bind(1, value).step()) continue;
    if (name) *name = row.text(4);
    return {row.number(0), row.text(1), row.text(2), static_cast<int32_t>(row.number(3))};
  }
  return {};
}

// A log may be for rows of any table.
int32_t check_target(Session& s, const LogFile& log) {
  if (log.table.empty()) return GXE_SUCCESS;
  if (!exists(s, log.table)) return why_not_found(s, GXE_TABLE_NOT_FOUND);
  const bool is_there = log.column.empty() || find_column(s, log.table, log.column);
  return is_there ? int32_t{GXE_SUCCESS} : why_not_found(s, GXE_COLUMN_NOT_FOUND);
}

// Without a name it can be found only by its id.
int32_t make_log(Session& s, std::u16string_view name, const LogFile& like, int64_t* id) {
  const bool is_temporary = !(like.flags & kPersistent);
  if (int32_t status = make_log_tables(s, is_temporary)) return status;
  if (!name.empty() && find_log(s, name).id) return GXE_LOGFILE_EXISTS;
  Statement insert = s.database.prepare(std::string("INSERT INTO ") + log_prefix(is_temporary) +
                                        "logfiles (name, table_name, column_name, flags) VALUES "
                                        "(nullif(?, ''), ?, ?, ?)");
  insert.bind(1, name).bind(2, like.table).bind(3, like.column);
  if (!insert.bind(4, int64_t{like.flags}).run()) return s.dbms_error();
  *id = s.database.last_id();
  return GXE_SUCCESS;
}

int32_t drop_log(Session& s, int64_t id) {
  return s.run(
      ("DELETE FROM " + logs_of(id) + " WHERE logfile_id = " + std::to_string(id)).c_str());
}

bool is_persistent(const LogFile& log) {
  return (log.flags & kPersistent) != 0;
}
// Either may be for any table.
bool is_of_table(const LogFile& log, std::u16string_view table) {
  return log.table.empty() || table.empty() || is_same_name(table, log.table);
}
int32_t refuse_other_table(Session& s, const LogFile& log) {
  return s.error(GXE_INVALID_PARAMETER, 0, u"the log file is for rows of " + log.table);
}

int32_t name_log(Session& s, int64_t id, std::u16string_view name) {
  Statement update =
      s.database.prepare("UPDATE " + logs_of(id) + " SET name = ? WHERE logfile_id = ?");
  return update.bind(1, name).bind(2, id).run() ? GXE_SUCCESS : s.dbms_error();
}

// What it lists, or something of that.
std::string values_of(int64_t id, const std::string& columns = kListed) {
  return "SELECT " + columns + " FROM " + data_of(id) + " WHERE logfile_id = " + std::to_string(id);
}
// Before the values of a new entry.
std::string entry_of(int64_t id, const char* columns) {
  return "INSERT INTO " + data_of(id) + " (logfile_id, " + columns + ") ";
}

// A new log with the values that a query gives, in the place of one that had its name.
int32_t fill_log(Session& s, std::u16string_view name, const LogFile& like,
                 const std::string& query, int64_t* id) {
  if (int32_t status = make_log(s, u"", like, id)) return status;
  const std::string sql = entry_of(*id, kListed) + "SELECT " + std::to_string(*id) + ", " +
                          kListed + " FROM (" + query + ") found";
  if (int32_t status = s.run(sql.c_str())) return status;
  if (const int64_t old = find_log(s, name).id)
    if (int32_t status = drop_log(s, old)) return status;
  return name_log(s, *id, name);
}

// To the tables of the other kind. Whoever has it open keeps it.
int32_t move_log(Session& s, int64_t old, std::u16string_view name, const LogFile& like) {
  int64_t id = 0;
  const std::string query = values_of(old) + " ORDER BY place";
  if (int32_t status = fill_log(s, name, like, query, &id)) return status;
  for (auto& [handle, log] : s.logs.open)
    if (log.id == old) log.id = id;
  return drop_log(s, old);
}

int64_t count(Session& s, int64_t id) {
  Statement row =
      s.database.prepare("SELECT count(*) FROM " + data_of(id) + " WHERE logfile_id = ?");
  return row.ok() && row.bind(1, id).step() ? row.number(0) : 0;
}

void answer_count(Session& s, const LogFile& log, int32_t when_none) {
  s.answer(log.id ? GXE_SUCCESS : when_none, count(s, log.id));
}

// --- Records ---

GX_LOGINFO info_of(Session& s, const LogFile& log, std::u16string_view name) {
  GX_LOGINFO info{};
  memcpy(info.tag, "LoG", 4);
  memcpy(info.registration.tag, "ReG", 4);
  put(info.logfile_name, name);
  put(info.table_name, told_name(log.table));
  put(info.spatial_column, log.column);
  info.registration_id = row_id_column(s, log.table).registration_id;
  info.logfile_id = static_cast<int32_t>(log.id);
  info.flags = log.flags;
  info.session_tag = static_cast<uint32_t>(gettid());
  return info;
}

void answer_info(Session& s, const LogFile& log, const std::u16string& name, int32_t status) {
  s.answer(status);
  if (status) return;
  const GX_LOGINFO info = info_of(s, log, name);
  s.pass(CH_write_logfile, &info);
}

LogFile described(const GX_LOGINFO& info) {
  return {0, table_name(view(info.table_name)), std::u16string(view(info.spatial_column)),
          info.flags};
}

// By its id when the record came from here. A log that was made persistent or temporary since has
// another one, and a new record has none: then by its name.
LogFile find_log(Session& s, const GX_LOGINFO& info) {
  const LogFile log = info.logfile_id ? find(s, "logfile_id", int64_t{info.logfile_id}) : LogFile{};
  return log.id ? log : find_log(s, view(info.logfile_name));
}

int32_t add_handle(Session& s, int64_t id, int32_t mode) {
  OpenLog& log = s.logs.open[++s.logs.last_handle];
  log.id = id;
  log.is_read_only = mode == GX_LOGFILE_READ;
  return s.logs.last_handle;
}
int32_t open_to_write(Session& s, int32_t handle, LogFile* log) {
  *log = open_log(s, handle);
  if (!log->id) return GXE_LOGFILE_NOT_OPEN;
  return s.logs.open[handle].is_read_only
             ? s.error(GXE_LOGFILE_NO_ACCESS, 0, u"the log file was opened for reading")
             : int32_t{GXE_SUCCESS};
}

// 0 is no mode that a caller can choose for a new log, but opens one that is there.
bool is_mode(int32_t mode) {
  return mode >= 0 && mode <= GX_LOGFILE_APPEND;
}

int32_t type_flag(int32_t type) {
  return type == GX_LOGFILE_PERSISTENT ? kPersistent : 0;
}

// --- Ids ---

std::string addition(int64_t id, const char* column, const char* values = "VALUES (?, ?)") {
  return entry_of(id, column) + values + " ON CONFLICT DO NOTHING";
}
std::string deletion(int64_t id, const std::string& which) {
  return "DELETE FROM " + data_of(id) + " WHERE logfile_id = ? AND " + which;
}

// `sql` makes the statement for a log by its id.
template <class Values, class Sql>
int32_t change_values(Session& s, int32_t handle, const Values& values, Sql&& sql) {
  LogFile log;
  if (int32_t status = open_to_write(s, handle, &log)) return status;
  const int64_t id = log.id;
  return together(s, is_persistent(log), [&]() {
    Statement statement = s.database.prepare(sql(id));
    if (!statement.ok()) return s.dbms_error();
    for (const auto& value : values) {
      if (!statement.bind(1, id).bind(2, value).run()) return s.dbms_error();
      statement.reset();
    }
    return GXE_SUCCESS;
  });
}
// What the log's column can't hold would be in none of its rows, or have every query fail.
int32_t add_values(Session& s, int32_t handle, const std::vector<int64_t>& ids) {
  const LogFile log = open_log(s, handle);
  if (has_uuids(s, log.table, listed_column(s, log)))
    return s.error(GXE_INVALID_PARAMETER, 0, u"the log file is for UUIDs");
  return change_values(s, handle, in_lists(ids),
                       [](int64_t id) { return addition(id, kListedId, kAddsIds); });
}

template <class Sql>
int32_t change_uuids(Session& s, int32_t handle, const Uuids& given, Sql&& sql) {
  const LogFile log = open_log(s, handle);
  const std::vector<std::u16string> uuids = held_uuids(s, log.table, listed_column(s, log), given);
  if (std::ranges::find(uuids, u"") != uuids.end()) return GXE_INVALID_PARAMETER;
  return change_values(s, handle, uuids, sql);
}
int32_t add_values(Session& s, int32_t handle, const Uuids& uuids) {
  return change_uuids(s, handle, uuids, [](int64_t id) { return addition(id, kListedText); });
}

int32_t delete_values(Session& s, int32_t handle, const std::vector<int64_t>& ids) {
  return change_values(s, handle, in_lists(ids),
                       [](int64_t id) { return deletion(id, kIsAmongIds); });
}
int32_t delete_values(Session& s, int32_t handle, const Uuids& uuids) {
  return change_uuids(s, handle, uuids,
                      [](int64_t id) { return deletion(id, kListedText + std::string(" = ?")); });
}

}  // namespace

LogFile find_log(Session& s, std::u16string_view name) {
  return find(s, "name", name);
}
std::u16string listed_column(Session& s, const LogFile& log) {
  return log.flags & kColumns ? column_name(s, log.table, log.column) : u"";
}
LogFile open_log(Session& s, int32_t handle) {
  const auto found = s.logs.open.find(handle);
  return found == s.logs.open.end() ? LogFile{} : find(s, "logfile_id", found->second.id);
}

void close_undone_logs(Session& s) {
  if (!std::exchange(s.logs.are_in_doubt, false)) return;
  std::erase_if(s.logs.open, [&](const auto& open) {
    const bool is_there = find(s, "logfile_id", open.second.id).id != 0;
    return !is_there && !s.database.has_failure();
  });
  s.database.forget_failure();
}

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
  const RowIdColumn ids = row_id_column(s, log.table);
  const bool is_shown = ids.type != GX_ROWID_NONE && row_id_column(s, table).type == GX_ROWID_NONE;
  if (!(log.flags & kColumns) && !is_shown) return find_row_key(s, table, column);
  *column = quoted(log.flags & kColumns ? listed_column(s, log) : ids.name);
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
  if (int32_t status = find_listed_column(s, log, table, &column)) return status;
  column = called + "." + column;
  const std::string value = listed_value(s, log).compared;
  condition->sql = column + " IN (" + values_of(log.id, value) + ")";
  // The values of other columns are compared as their types want it, for which no index does. The
  // "+" takes its type from the column of the ids, too.
  condition->for_few =
      (log.flags & kColumns) || !is_long(s, log)
          ? condition->sql
          : "EXISTS (" + values_of(log.id) + " AND " + value + " = +" + column + ")";
  return GXE_SUCCESS;
}

// --- Logs ---------------------------------------------------------------------------------------

void open_log_by_name(Session& s) {
  const std::u16string name = s.read_text();
  const auto mode = s.read<int32_t>();
  const bool writes = mode == GX_LOGFILE_WRITE, appends = mode == GX_LOGFILE_APPEND;
  const std::u16string table = writes || appends ? read_table(s) : u"";
  const auto type = s.read<int32_t>();
  if (!is_mode(mode)) return s.answer(GXE_INVALID_PARAMETER);
  LogFile log = find_log(s, name);
  if (!log.id && !writes && !appends) return s.answer(why_not_found(s, GXE_LOGFILE_NOT_FOUND));
  if (appends && log.id && !is_of_table(log, table)) return s.answer(refuse_other_table(s, log));
  if (writes || !log.id) {
    if (type != GX_LOGFILE_PERSISTENT && type != GX_LOGFILE_TEMPORARY)
      return s.answer(GXE_INVALID_PARAMETER);
    const LogFile made{0, table, u"", type_flag(type) | kTable | kImmediate};
    int32_t status = check_new_name(name);
    if (!status) status = check_target(s, made);
    if (status) return s.answer(status);
    status = together(s, is_persistent(made) || is_persistent(log), [&]() {
      log = find_log(s, name);  // others may have made one
      if (log.id && !writes) return GXE_SUCCESS;
      if (int32_t failure = log.id ? drop_log(s, log.id) : 0) return failure;
      return make_log(s, name, made, &log.id);
    });
    if (status) return s.answer(status);
  }
  const int32_t handle = add_handle(s, log.id, mode);
  if (mode == GX_LOGFILE_READ) return s.answer(GXE_SUCCESS, told_name(log.table).c_str(), handle);
  s.answer(GXE_SUCCESS, handle);
}

// The ids of a log file stay, whatever the mode.
void open_log_by_info(Session& s, const GX_LOGINFO& info, int32_t mode) {
  if (!is_mode(mode)) return s.answer(GXE_INVALID_PARAMETER);
  std::u16string name;
  const int64_t id = find_log(s, info).id;
  const LogFile log = find(s, "logfile_id", id, &name);
  answer_info(s, log, name, log.id ? GXE_SUCCESS : why_not_found(s, GXE_LOGFILE_NOT_FOUND));
  if (log.id) s.write(add_handle(s, log.id, mode));
}

int32_t close_log(Session& s, int32_t handle) {
  return s.logs.open.erase(handle) ? GXE_SUCCESS : GXE_LOGFILE_NOT_OPEN;
}

void create_log(Session& s, const GX_LOGINFO& info) {
  LogFile log = described(info);
  const std::u16string name(view(info.logfile_name));
  int32_t status = check_new_name(name);
  if (!status) status = check_target(s, log);
  if (!status)
    status = together(s, is_persistent(log), [&] { return make_log(s, name, log, &log.id); });
  answer_info(s, log, name, status);
}

// Another name, target or life. Its ids stay.
int32_t alter_log(Session& s, const GX_LOGINFO& info) {
  const LogFile old = find_log(s, info), wanted = described(info);
  if (!old.id) return why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  const std::u16string_view name = view(info.logfile_name);
  if (int32_t status = check_new_name(name)) return status;
  if (int32_t status = check_target(s, wanted)) return status;
  const int64_t other = find_log(s, name).id;
  if (other && other != old.id) return GXE_LOGFILE_EXISTS;
  return together(s, is_persistent(old) || is_persistent(wanted), [&]() {
    if (is_persistent(old) != is_persistent(wanted)) return move_log(s, old.id, name, wanted);
    Statement update = s.database.prepare(
        "UPDATE " + logs_of(old.id) +
        " SET name = ?, table_name = ?, column_name = ?, flags = ? WHERE logfile_id = ?");
    update.bind(1, name).bind(2, wanted.table).bind(3, wanted.column);
    update.bind(4, int64_t{wanted.flags}).bind(5, old.id);
    return update.run() ? GXE_SUCCESS : s.dbms_error();
  });
}

int32_t delete_log(Session& s, const Text& name) {
  const int64_t id = find_log(s, name).id;
  return id ? drop_log(s, id) : why_not_found(s, GXE_LOGFILE_NOT_FOUND);
}

int32_t copy_log(Session& s, const Text& from, const Text& to) {
  const LogFile log = find_log(s, from);
  if (!log.id) return why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  if (int32_t status = check_new_name(to)) return status;
  if (find_log(s, to).id) return GXE_LOGFILE_EXISTS;
  int64_t id = 0;
  return together(s, is_persistent(log),
                  [&] { return fill_log(s, to, log, values_of(log.id) + " ORDER BY place", &id); });
}

// The answer is one number: of the ids, or of the failure. The result may be one of the two.
void combine_logs(Session& s, const Text& first, const Text& second, const Text& result,
                  int32_t operation) {
  const LogFile a = find_log(s, first), b = find_log(s, second);
  if (!a.id || !b.id) return s.write(int64_t{why_not_found(s, GXE_LOGFILE_NOT_FOUND)});
  if (int32_t status = check_new_name(result)) return s.write(int64_t{status});
  if (!is_of_table(a, b.table) || listed_column(s, a) != listed_column(s, b))
    return s.write(int64_t{refuse_other_table(s, a)});
  const std::string x = values_of(a.id), y = values_of(b.id);
  std::string query;
  switch (operation) {
    case GX_LOGFILE_UNION:
      query = x + " UNION " + y;
      break;
    case GX_LOGFILE_INTERSECTION:
      query = x + " INTERSECT " + y;
      break;
    case GX_LOGFILE_DIFFERENCE:
      query = x + " EXCEPT " + y;
      break;
    default:
      query = "SELECT * FROM (" + x + " EXCEPT " + y + ") first UNION SELECT * FROM (" + y +
              " EXCEPT " + x + ") second";
  }
  query += std::string(" ORDER BY ") + kListed;
  // Like the first, but a log that is there lives on as long as before.
  const auto made = [&] {
    LogFile log = a;
    if (const LogFile old = find_log(s, result); old.id)
      log.flags = (a.flags & ~kPersistent) | (old.flags & kPersistent);
    return log;
  };
  int64_t id = 0;
  const int32_t status =
      together(s, is_persistent(made()), [&] { return fill_log(s, result, made(), query, &id); });
  s.write(status ? int64_t{status} : count(s, id));
}

void sort_log(Session& s, const Text& name) {
  const LogFile log = find_log(s, name);
  if (!log.id) return s.answer(why_not_found(s, GXE_LOGFILE_NOT_FOUND));
  const std::string data = data_of(log.id), id = std::to_string(log.id);
  const int32_t status = together(s, is_persistent(log), [&] {
    return s.run(("CREATE TEMP TABLE kob_sorted AS " + values_of(log.id) + ";DELETE FROM " + data +
                  " WHERE logfile_id = " + id + ";" + entry_of(log.id, kListed) + "SELECT " + id +
                  ", " + kListed + " FROM kob_sorted ORDER BY " + kListed +
                  ";DROP TABLE kob_sorted;")
                     .c_str());
  });
  s.answer(status, count(s, log.id));
}

int32_t set_log_type(Session& s, const Text& name, int32_t type) {
  LogFile log = find_log(s, name);
  if (!log.id) return why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  if ((log.flags & kPersistent) == type_flag(type)) return GXE_SUCCESS;
  log.flags ^= kPersistent;
  return together(s, true, [&] { return move_log(s, log.id, name, log); });
}

void make_log_name(Session& s) {
  for (int number = 1;; ++number) {
    const std::string digits = std::to_string(gettid()) + "_" + std::to_string(number);
    const std::u16string name = u"LOG_" + std::u16string(digits.begin(), digits.end());
    if (!find_log(s, name).id) return s.answer(GXE_SUCCESS, name.c_str());
  }
}

void count_open_log(Session& s, int32_t handle) {
  answer_count(s, open_log(s, handle), GXE_LOGFILE_NOT_OPEN);
}
void count_log(Session& s, const GX_LOGINFO& info) {
  answer_count(s, find_log(s, info), GXE_LOGFILE_NOT_FOUND);
}

void get_open_log(Session& s, int32_t handle) {
  std::u16string name;
  const int64_t id = open_log(s, handle).id;
  const LogFile log = find(s, "logfile_id", id, &name);
  answer_info(s, log, name, log.id ? GXE_SUCCESS : GXE_LOGFILE_NOT_OPEN);
}
void get_log(Session& s, const Text& name) {
  const LogFile log = find_log(s, name);
  answer_info(s, log, name, log.id ? GXE_SUCCESS : why_not_found(s, GXE_LOGFILE_NOT_FOUND));
}

namespace {

void answer_logs(Session& s, const std::u16string& owner, const std::u16string* table = nullptr) {
  std::vector<GX_LOGINFO> all;
  for (const bool is_temporary : {false, true}) {
    Statement row = ask_catalogue(
        s, std::string("SELECT logfile_id, table_name, column_name, flags, name FROM ") +
               log_prefix(is_temporary) +
               "logfiles WHERE (CAST(?1 AS text) IS NULL OR table_name = "
               "?1) AND (?2 = '' OR " +
               is_log_of_owner(s, is_temporary) + ") ORDER BY logfile_id");
    if (!row.ok()) continue;
    row.bind(2, owner);
    if (table) row.bind(1, *table);
    while (row.step())
      all.push_back(
          info_of(s, {row.number(0), row.text(1), row.text(2), static_cast<int32_t>(row.number(3))},
                  row.text(4)));
  }
  s.answer_list(CH_write_logfile_list, all);
}

}  // namespace

void list_logs(Session& s, const Text& owner) {
  answer_logs(s, owner);
}
void list_logs_of_table(Session& s, const Text& owner, const TableName& table) {
  answer_logs(s, owner, &table);
}

int32_t create_log_tables(Session& s) {
  return make_log_tables(s, false);
}

// --- Ids ----------------------------------------------------------------------------------------

// Those that it lists already stay where they are.
int32_t add_to_log(Session& s, int32_t handle, const std::vector<int64_t>& ids) {
  return add_values(s, handle, ids);
}
int32_t add_log_id(Session& s, int32_t handle, int64_t id) {
  return add_values(s, handle, std::vector{id});
}
int32_t delete_log_ids(Session& s, int32_t handle, const std::vector<int64_t>& ids) {
  return delete_values(s, handle, ids);
}
int32_t add_log_uuids(Session& s, int32_t handle, const Uuids& uuids) {
  return add_values(s, handle, uuids);
}
int32_t delete_log_uuids(Session& s, int32_t handle, const Uuids& uuids) {
  return delete_values(s, handle, uuids);
}

// From where the last read ended. After the end it begins anew.
void get_log_ids(Session& s, int32_t handle, int64_t wanted) {
  constexpr int64_t kMost = 100'000;
  wanted = std::clamp<int64_t>(wanted, 0, kMost);
  const int64_t id = open_log(s, handle).id;
  if (!id) return s.answer(GXE_LOGFILE_NOT_OPEN);
  int64_t& place = s.logs.open[handle].place;
  // The index finds a log, but not in its order: all of it is sorted. Whoever reads on goes along
  // the places instead, in which databases are held by expressions that no index serves. For
  // PostgreSQL "coalesce" is also true of many rows, so that it hopes to be done soon. One id more
  // than wanted tells whether any follow.
  const std::string which = place > 0 ? "coalesce(logfile_id = ?, false) AND place > ? AND "
                                      : "logfile_id = ? AND place > ? AND ",
                    order = place > 0 ? " ORDER BY place" : " ORDER BY +place";
  Statement row = s.database.prepare(std::string("SELECT ") + kListedId + ", place FROM " +
                                     data_of(id) + " WHERE " + which + kIsId + order + " LIMIT " +
                                     std::to_string(wanted + 1));
  std::vector<int64_t> ids;
  row.bind(1, id).bind(2, place);
  bool is_there = row.step();
  for (; is_there && static_cast<int64_t>(ids.size()) < wanted; is_there = row.step()) {
    ids.push_back(row.number(0));
    place = row.number(1);
  }
  if (!is_there) place = 0;
  s.write(is_there ? GXE_SUCCESS : GXE_STREAM_FINISHED);
  s.write(static_cast<int64_t>(ids.size()));
  if (!ids.empty()) s.pass(CH_write_fid_array, ids.data(), static_cast<int64_t>(ids.size()));
}

void get_log_uuids(Session& s, int32_t handle) {
  const int64_t id = open_log(s, handle).id;
  if (!id) return s.answer(GXE_LOGFILE_NOT_OPEN);
  // The client reads them where they are, after this has returned.
  std::vector<std::u16string>& uuids = s.logs.open[handle].uuids;
  uuids.clear();
  Statement row =
      s.database.prepare(values_of(id, kListedText) + " AND " + kIsText + " ORDER BY place");
  while (row.step()) uuids.push_back(row.text(0));
  s.answer(GXE_SUCCESS, static_cast<int64_t>(uuids.size()));
  if (uuids.empty()) return;
  std::vector<const WChar*> texts;
  for (const std::u16string& uuid : uuids) texts.push_back(uuid.c_str());
  s.pass(CH_write_wcharptr_array, texts.data(), static_cast<int64_t>(texts.size()));
  s.write(int32_t{0});
}

int32_t log_rows(Session& s, std::u16string_view table, const std::vector<int64_t>& ids,
                 GX_LOGINFO* info) {
  LogFile log{0, table_name(table), u"", kTable | kImmediate};
  return together(s, false, [&]() {
    if (int32_t status = make_log(s, u"", log, &log.id)) return status;
    const std::string digits = std::to_string(log.id);
    const std::u16string name = u"LOG_" + std::u16string(digits.begin(), digits.end());
    if (int32_t status = name_log(s, log.id, name)) return status;
    Statement insert = s.database.prepare(addition(log.id, kListedId));
    for (const int64_t id : ids) {
      if (id > 0 && !insert.bind(1, log.id).bind(2, id).run()) return s.dbms_error();
      insert.reset();
    }
    *info = info_of(s, log, name);
    return GXE_SUCCESS;
  });
}

// --- Streams ------------------------------------------------------------------------------------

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
  if (int32_t status = cursor.bind_parameters(enter)) return status;
  return enter.run() ? GXE_SUCCESS : s.dbms_error();
}

const Commands kCommands = {
    {Command::SetLogFile, served<set_result_log>},  // of a stream
    {Command::OpenLog, served<open_log_by_name>},
    {Command::LogOpenByLoginfo, served<open_log_by_info>},
    {Command::CloseLog, served<close_log>},
    {Command::LogCreate, served<create_log>},
    {Command::LogAlter, served<alter_log>},
    {Command::DeleteLog, served<delete_log>},
    {Command::CopyLog, served<copy_log>},
    {Command::CombineLogs, served<combine_logs>},
    {Command::SortLog, served<sort_log>},
    {Command::SetLogType, served<set_log_type>},
    {Command::MakeLogName, served<make_log_name>},
    {Command::LogCount, served<count_open_log>},
    {Command::LogCountIds, served<count_log>},
    {Command::LogGetOpenLoginfo, served<get_open_log>},
    {Command::LogGetByName, served<get_log>},
    {Command::LogGetByOwner, served<list_logs>},
    {Command::LogGetByTable, served<list_logs_of_table>},
    {Command::LogId, served<add_log_id>},
    {Command::LogIdList, served<add_to_log>},
    {Command::LogDeleteIdList, served<delete_log_ids>},
    {Command::LogGetIdList, served<get_log_ids>},
    {Command::LogAdduuidList, served<add_log_uuids>},
    {Command::LogDeleteuuidList, served<delete_log_uuids>},
    {Command::LogGetuuidList, served<get_log_uuids>},
    {Command::LogGrantAccess, allow<Text, Text>},
    {Command::LogRevokeAccess, refuse<Text, Text>},
    {Command::LogCreateSysTables, served<create_log_tables>},
};

}  // namespace kob::store
