// The logs themselves: made, found, named, described, combined.
#include "server/store/streams/log_files.h"

#include <unistd.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/system/decimal.h"
#include "kob/log_file.h"
#include "own/session/foreign_changes.h"
#include "own/streams/log_tables.h"
#include "own/tables/row_id_column.h"
#include "own/tables/row_key.h"
#include "server/common/records.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/log_values.h"
#include "server/store/streams/uuids.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

using enum log_flag::Flag;

// The first log that the condition finds, whichever kind it is.
template <class Value>
LogFile find(Session& s, const char* condition, const Value& value,
             std::u16string* name = nullptr) {
  const auto read = [&]() -> LogFile {
    for (const bool is_temporary : {true, false}) {
      Statement row =
          ask_catalogue(s, "SELECT logfile_id, table_name, column_name, flags, name, " +
                               seems_empty(is_temporary) + " FROM " + present_logs(is_temporary) +
                               " WHERE " + condition + " = ?");
      if (!row.ok() || !row.bind(1, value).step()) continue;
      if (name) *name = row.text(4);
      LogFile log{row.number(0),
                  row.text(1),
                  row.text(2),
                  static_cast<int32_t>(row.number(3)),
                  stored_place(row.number(3)),
                  row.number(5) != 0};
      table_name(log.table);  // has it another one by now?
      return log;
    }
    return {};
  };
  return with_present_names(s, read);
}

// A log may be for rows of any table.
int32_t check_target(Session& s, const LogFile& log) {
  if (log.table.empty()) return GXE_SUCCESS;
  if (!exists(s, log.table)) return why_not_found(s, GXE_TABLE_NOT_FOUND);
  const bool is_there = log.column.empty() || find_column(s, log.table, log.column);
  return is_there ? int32_t{GXE_SUCCESS} : why_not_found(s, GXE_COLUMN_NOT_FOUND);
}

// After an entry with a name that can't be stored. Others may have given it to a log of theirs,
// also one that nobody can see yet.
int32_t why_not_stored(Session& s) {
  const int32_t status = s.dbms_error();
  return s.error_number == kIsNotUnique ? GXE_LOGFILE_EXISTS : status;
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
  if (!insert.bind(4, stored_flags(like)).run()) return why_not_stored(s);
  *id = s.database.last_id();
  return is_temporary ? note_logged_table(s, *id, like.table) : GXE_SUCCESS;
}

int32_t drop_log(Session& s, int64_t id) {
  return s.run(
      ("DELETE FROM " + logs_of(id) + " WHERE logfile_id = " + std::to_string(id)).c_str());
}

int32_t name_log(Session& s, int64_t id, std::u16string_view name) {
  Statement update =
      s.database.prepare("UPDATE " + logs_of(id) + " SET name = ? WHERE logfile_id = ?");
  return update.bind(1, name).bind(2, id).run() ? GXE_SUCCESS : why_not_stored(s);
}

// A new log with the values that a query gives, in the place of another one, or of none.
int32_t fill_log(Session& s, std::u16string_view name, const LogFile& like,
                 const std::string& query, int64_t replaced, int64_t* id) {
  if (int32_t status = make_log(s, u"", like, id)) return status;
  const std::string sql = entry_of(*id, kListed) + "SELECT " + std::to_string(*id) + ", " +
                          kListed + " FROM (" + query + ") found";
  if (int32_t status = s.run(sql.c_str())) return status;
  if (replaced)
    if (int32_t status = drop_log(s, replaced)) return status;
  return name_log(s, *id, name);
}

// To the tables of the other kind. Whoever has it open keeps it.
int32_t move_log(Session& s, int64_t old, std::u16string_view name, const LogFile& like) {
  int64_t id = 0;
  const std::string query = values_of(old) + " ORDER BY place";
  if (int32_t status = fill_log(s, name, like, query, old, &id)) return status;
  for (auto& [handle, log] : s.logs.open)
    if (log.id == old) log.id = id;
  return GXE_SUCCESS;
}

// A failure is noted: so it undoes the work that it belongs to.
int64_t count(Session& s, int64_t id) {
  Statement row =
      s.database.prepare("SELECT count(*) FROM " + data_of(id) + " WHERE logfile_id = ?");
  return row.ok() && row.bind(1, id).step() ? row.number(0) : 0;
}

void answer_count(Session& s, const LogFile& log, int32_t when_none) {
  s.answer(log.id ? check_shown(s, log) : when_none, count(s, log.id));
}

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
  info.session_tag = static_cast<uint32_t>(s.thread_id);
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
// 0 is no mode that a caller can choose for a new log, but opens one that is there.
bool is_mode(int32_t mode) {
  return mode >= 0 && mode <= GX_LOGFILE_APPEND;
}

int32_t type_flag(int32_t type) {
  return type == GX_LOGFILE_PERSISTENT ? kPersistent : 0;
}

}  // namespace

LogFile find_log(Session& s, std::u16string_view name) {
  return find(s, "name", name);
}
std::u16string listed_column(Session& s, const LogFile& log) {
  return lists_column(log) ? column_name(s, log.table, log.column) : u"";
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

namespace {

// The log that a client opens to write. One that is there is emptied, unless he appends to it.
int32_t open_to_fill(Session& s, const std::u16string& name, const std::u16string& table,
                     int32_t type, bool appends, LogFile* log) {
  const auto is_for_table = [&] {
    return is_of_table(*log, table) ? GXE_SUCCESS : refuse_other_table(s, *log);
  };
  if (appends && log->id) return is_for_table();
  if (type != GX_LOGFILE_PERSISTENT && type != GX_LOGFILE_TEMPORARY) return GXE_INVALID_PARAMETER;
  const LogFile made{0, table, u"", type_flag(type) | kTable | kImmediate};
  if (int32_t status = check_new_name(name)) return status;
  if (int32_t status = check_target(s, made)) return status;
  return together(s, is_persistent(made) || is_persistent(*log), [&]() -> int32_t {
    *log = find_log(s, name);  // others may have made one
    if (appends && log->id) return is_for_table();
    if (int32_t status = log->id ? drop_log(s, log->id) : GXE_SUCCESS) return status;
    return make_log(s, name, made, &log->id);
  });
}

}  // namespace

void open_log_by_name(Session& s) {
  const std::u16string name = s.read_text();
  const auto mode = s.read<int32_t>();
  const bool appends = mode == GX_LOGFILE_APPEND, fills = appends || mode == GX_LOGFILE_WRITE;
  const std::u16string table = fills ? read_table(s) : u"";
  const auto type = s.read<int32_t>();
  if (!is_mode(mode)) return s.answer(GXE_INVALID_PARAMETER);
  LogFile log = find_log(s, name);
  int32_t status = GXE_SUCCESS;
  if (fills)
    status = open_to_fill(s, name, table, type, appends, &log);
  else if (!log.id)
    status = why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  if (!status) status = check_shown(s, log);
  if (status) return s.answer(status);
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
  const int32_t status = log.id ? check_shown(s, log) : why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  answer_info(s, log, name, status);
  if (!status) s.write(add_handle(s, log.id, mode));
}

int32_t close_log(Session& s, int32_t handle) {
  return s.logs.open.erase(handle) ? GXE_SUCCESS : GXE_LOGFILE_NOT_OPEN;
}

void create_log(Session& s, const GX_LOGINFO& info) {
  LogFile log = described(info);
  const std::u16string name(view(info.logfile_name));
  int32_t status = check_new_name(name);
  if (!status) status = check_target(s, log);
  if (!status) log.column_place = find_column_place(s, log);
  if (!status)
    status = together(s, is_persistent(log), [&] { return make_log(s, name, log, &log.id); });
  answer_info(s, log, name, status);
}

// Another name, target or life. Its ids stay.
int32_t alter_log(Session& s, const GX_LOGINFO& info) {
  const LogFile old = find_log(s, info);
  LogFile wanted = described(info);
  if (!old.id) return why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  const std::u16string_view name = view(info.logfile_name);
  if (int32_t status = check_new_name(name)) return status;
  if (int32_t status = check_target(s, wanted)) return status;
  // Whoever changes something else means the same column.
  const bool has_same_column = is_same_name(old.table, wanted.table) && old.column == wanted.column;
  wanted.column_place = has_same_column ? old.column_place : find_column_place(s, wanted);
  return together(s, is_persistent(old) || is_persistent(wanted), [&]() -> int32_t {
    const int64_t other = find_log(s, name).id;
    if (other && other != old.id) return GXE_LOGFILE_EXISTS;
    if (is_persistent(old) != is_persistent(wanted)) return move_log(s, old.id, name, wanted);
    Statement update = s.database.prepare(
        "UPDATE " + logs_of(old.id) +
        " SET name = ?, table_name = ?, column_name = ?, flags = ? WHERE logfile_id = ?");
    update.bind(1, name).bind(2, wanted.table).bind(3, wanted.column);
    update.bind(4, stored_flags(wanted)).bind(5, old.id);
    if (!update.run()) return why_not_stored(s);
    return is_persistent(old) ? GXE_SUCCESS : note_logged_table(s, old.id, wanted.table);
  });
}

int32_t delete_log(Session& s, const Text& name) {
  const int64_t id = find_log(s, name).id;
  return id ? drop_log(s, id) : why_not_found(s, GXE_LOGFILE_NOT_FOUND);
}

int32_t copy_log(Session& s, const Text& from, const Text& to) {
  const LogFile log = find_log(s, from);
  if (!log.id) return why_not_found(s, GXE_LOGFILE_NOT_FOUND);
  if (int32_t status = check_shown(s, log)) return status;
  if (int32_t status = check_new_name(to)) return status;
  int64_t id = 0;
  return together(s, is_persistent(log), [&]() -> int32_t {
    if (find_log(s, to).id) return GXE_LOGFILE_EXISTS;
    return fill_log(s, to, log, values_of(log.id) + " ORDER BY place", 0, &id);
  });
}

// The answer is one number: of the ids, or of the failure. The result may be one of the two.
void combine_logs(Session& s, const Text& first, const Text& second, const Text& result,
                  int32_t operation) {
  const LogFile a = find_log(s, first), b = find_log(s, second);
  if (!a.id || !b.id) return s.write(int64_t{why_not_found(s, GXE_LOGFILE_NOT_FOUND)});
  if (int32_t status = check_new_name(result)) return s.write(int64_t{status});
  if (!is_of_table(a, b.table) || listed_column(s, a) != listed_column(s, b))
    return s.write(int64_t{refuse_other_table(s, a)});
  for (const LogFile& log : {a, b}) {
    int32_t status = check_shown(s, log);
    if (!status) status = check_listed_column(s, log);
    if (status) return s.write(int64_t{status});
  }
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
  int64_t id = 0, num_ids = 0;
  const int32_t status = together(s, is_persistent(made()), [&] {
    const int32_t failed = fill_log(s, result, made(), query, find_log(s, result).id, &id);
    if (!failed) num_ids = count(s, id);
    return failed;
  });
  s.write(status ? int64_t{status} : num_ids);
}

void sort_log(Session& s, const Text& name) {
  const LogFile log = find_log(s, name);
  if (!log.id) return s.answer(why_not_found(s, GXE_LOGFILE_NOT_FOUND));
  const std::string data = data_of(log.id), id = std::to_string(log.id);
  int64_t num_ids = 0;
  const int32_t status = together(s, is_persistent(log), [&] {
    num_ids = count(s, log.id);
    return s.run(("CREATE TEMP TABLE kob_sorted AS " + values_of(log.id) + ";DELETE FROM " + data +
                  " WHERE logfile_id = " + id + ";" + entry_of(log.id, kListed) + "SELECT " + id +
                  ", " + kListed + " FROM kob_sorted ORDER BY " + kListed +
                  ";DROP TABLE kob_sorted;")
                     .c_str());
  });
  s.answer(status, num_ids);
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
    const std::u16string name = u"LOG_" + decimal(s.thread_id) + u"_" + decimal(number);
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
  follow_since_login(s);
  for (const bool is_temporary : {false, true}) {
    Statement row =
        ask_catalogue(s, "SELECT logfile_id, table_name, column_name, flags, name FROM " +
                             present_logs(is_temporary) +
                             " WHERE (CAST(?1 AS text) IS NULL OR table_name = "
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

int32_t log_rows(Session& s, std::u16string_view table, const std::vector<int64_t>& ids,
                 GX_LOGINFO* info) {
  LogFile log{0, table_name(table), u"", kTable | kImmediate};
  return together(s, false, [&]() {
    if (int32_t status = make_log(s, u"", log, &log.id)) return status;
    const std::u16string name = u"LOG_" + decimal(log.id);
    if (int32_t status = name_log(s, log.id, name)) return status;
    Statement insert = s.database.prepare(addition_to(log.id, kListedId));
    for (const int64_t id : ids) {
      if (id > 0 && !insert.bind(1, log.id).bind(2, id).run()) return s.dbms_error();
      insert.reset();
    }
    *info = info_of(s, log, name);
    return GXE_SUCCESS;
  });
}

const Commands kCommands = {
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
    {Command::LogCreateSysTables, served<create_log_tables>},
};

}  // namespace kob::store
