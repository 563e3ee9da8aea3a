#include "server/store/streams/log_values.h"

#include <algorithm>
#include <vector>

#include "own/tables/row_id_column.h"
#include "server/common/records.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/streams.h"
#include "server/store/streams/uuids.h"
#include "server/store/tables/relations.h"

namespace kob::store {

bool is_of_table(const LogFile& log, std::u16string_view table) {
  return log.table.empty() || table.empty() || is_same_name(table, log.table);
}
int32_t refuse_other_table(Session& s, const LogFile& log) {
  return s.error(GXE_INVALID_PARAMETER, 0, u"the log file is for rows of " + log.table);
}

int32_t check_shown(Session& s, const LogFile& log) {
  if (!log.is_hidden) return GXE_SUCCESS;
  return s.error(GXE_NO_PERMISSION, 0,
                 u"the log file of somebody else may list what is hidden from this user");
}

// Nobody renames the columns of a view, but it may be made anew with others in front.
ColumnPlace find_column_place(Session& s, const LogFile& log) {
  if (!lists_column(log)) return {};
  const std::optional<Relation> relation = find_relation(s, log.table);
  if (!relation || relation->is_view) return {};
  return place_among(names_of_columns(s, log.table), listed_column(s, log));
}

int32_t check_listed_column(Session& s, const LogFile& log) {
  if (!log.column_place.place) return GXE_SUCCESS;
  const ColumnPlace now = find_column_place(s, log);
  if (!now.place || is_same_column(log.column_place, now)) return GXE_SUCCESS;  // SQL tells of none
  return s.error(GXE_INVALID_PARAMETER, 0,
                 log.table + u" has other columns than when the log file was made, and " +
                     log.column + u" may be another one");
}

int32_t open_to_write(Session& s, int32_t handle, LogFile* log) {
  *log = open_log(s, handle);
  if (!log->id) return GXE_LOGFILE_NOT_OPEN;
  return s.logs.open[handle].is_read_only
             ? s.error(GXE_LOGFILE_NO_ACCESS, 0, u"the log file was opened for reading")
             : int32_t{GXE_SUCCESS};
}

namespace {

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
  if (!lists_column(log))
    if (int32_t status = check_ids_to_read(s, log.table)) return status;
  return change_values(s, handle, in_lists(ids),
                       [](int64_t id) { return addition_to(id, kListedId, kAddsIds); });
}

template <class Sql>
int32_t change_uuids(Session& s, int32_t handle, const Uuids& given, Sql&& sql) {
  const LogFile log = open_log(s, handle);
  const std::vector<std::u16string> uuids = held_uuids(s, log.table, listed_column(s, log), given);
  if (std::ranges::find(uuids, u"") != uuids.end()) return GXE_INVALID_PARAMETER;
  return change_values(s, handle, uuids, sql);
}
int32_t add_values(Session& s, int32_t handle, const Uuids& uuids) {
  return change_uuids(s, handle, uuids, [](int64_t id) { return addition_to(id, kListedText); });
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

const Commands kCommands = {
    {Command::LogId, served<add_log_id>},
    {Command::LogIdList, served<add_to_log>},
    {Command::LogDeleteIdList, served<delete_log_ids>},
    {Command::LogGetIdList, served<get_log_ids>},
    {Command::LogAdduuidList, served<add_log_uuids>},
    {Command::LogDeleteuuidList, served<delete_log_uuids>},
    {Command::LogGetuuidList, served<get_log_uuids>},
};

}  // namespace kob::store
