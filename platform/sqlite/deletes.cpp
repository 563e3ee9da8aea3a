// The commands that delete many rows at once, or act on rows of a list or a log file otherwise.
#include "platform/sqlite/commands.h"
#include "platform/sqlite/condition.h"
#include "platform/sqlite/cursor.h"
#include "platform/sqlite/log_files.h"
#include "platform/sqlite/names.h"
#include "platform/sqlite/streams.h"

namespace kob::sqlite {
namespace {

std::string deletion_sql(const std::string& table, const Condition& condition) {
  return "DELETE FROM " + table + condition.where() + condition.tail();
}

}  // namespace

// Rows that are gone already are no failure: the list holds what shall not be there.
void delete_by_ids(Session& s) {
  cursor_of(s);
  const std::string table = quoted(read_table(s));
  const std::vector<int64_t> ids = read_ids(s);
  s.answer(s.whole([&]() {
    Statement statement = s.database.prepare("DELETE FROM " + table + " WHERE rowid = ?");
    if (!statement.ok()) return s.dbms_error();
    for (const int64_t id : ids) {
      if (!statement.bind(1, id).run()) return s.dbms_error();
      statement.reset();
    }
    return GXE_SUCCESS;
  }));
}

void delete_where(Session& s) {
  cursor_of(s);
  const std::string table = quoted(read_table(s));
  Statement statement = s.database.prepare(deletion_sql(table, Condition(s.read_dynamic_text())));
  s.answer(statement.ok() && statement.run() ? GXE_SUCCESS : s.dbms_error());
}

void define_deletion(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const std::string table = quoted(read_table(s));
  const int32_t status = cursor.prepare(s, deletion_sql(table, Condition(s.read_dynamic_text())));
  cursor.refused = status;  // the client may execute it all the same
  s.answer(status);
}

// Deletes rows that a log file lists.
void define_log_deletion(Session& s) {
  Cursor& cursor = cursor_of(s);
  begin_anew(cursor);
  const LogFile log = open_log(s, s.read<int32_t>());
  const std::string table = quoted(read_table(s));
  Condition condition(s.read_dynamic_text());
  int32_t status = log.id ? GXE_SUCCESS : GXE_LOGFILE_NOT_OPEN;
  if (!status)
    status = cursor.prepare(s, deletion_sql(table, condition.also(is_listed(s, log, table))));
  cursor.refused = status;
  s.answer(status);
}

void run_deletion(Session& s) {
  Cursor& cursor = cursor_of(s);
  int32_t status = read_searched(s, cursor);
  if (!status) status = cursor.refused;
  if (!status) status = cursor.run(s);
  if (!status && sqlite3_changes(s.database.get()) == 0) status = GXE_NO_ROWS_DELETED;
  cursor.knows_parameters = status == GXE_SUCCESS || status == GXE_NO_ROWS_DELETED;
  s.answer(status);
}

// --- Refusals ---

void refuse_text_of_stream(Session& s) {
  cursor_of(s);
  s.read_dynamic_text();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void refuse_ids(Session& s) {
  cursor_of(s);
  s.read_text();
  read_ids(s);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

namespace {

void read_log_update(Session& s) {
  cursor_of(s);
  s.read<int32_t>();
  s.read_dynamic_text();
  read_names(s);
  s.read_dynamic_text();
}

}  // namespace

void refuse_branch_update(Session& s) {
  read_log_update(s);
  double moment = 0;
  if (!s.is_lost()) s.check(CH_read_oledate(s.channel(), &moment));
  s.read<int32_t>();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

const Commands kCommands = {
    {Command::StreamDeleteByIds, delete_by_ids},
    {Command::StreamSyncDeleteByIds, delete_by_ids},
    {Command::StreamDeleteWhere, delete_where},
    {Command::StreamDeleteTable, define_deletion},
    {Command::ExecuteDeleteTable, run_deletion},
    {Command::StreamCopyStateRows, refuse_ids},
    {Command::StreamRestoreRows, refuse_ids},
    {Command::StreamRestoreRowsFromLineageByRowid, refuse_ids},
    {Command::StreamDeleteTableByLogfile, define_log_deletion},
    {Command::StreamUpdateBranchByLogfile, refuse_branch_update},
    {Command::UpdateSdoDimTable, refuse_text_of_stream},
};

}  // namespace kob::sqlite
