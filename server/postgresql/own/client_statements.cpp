#include "own/client_statements.h"

#include "own/row_id_column.h"
#include "server/store/streams/cursor.h"

namespace kob::store {

InsertedRow::InsertedRow(Session& s, const Statement& statement) : session_(s) {
  if (statement.ok() && std::string_view(statement.sql()).starts_with("INSERT"))
    table_ = statement.prepared().effects.writes;
}

// From now on the sequence knows it better.
void InsertedRow::keep() const {
  session_.last_ids.erase(table_);
}

// The row has its id from those that are reserved.
void keep_last_id(Session& s, const Cursor& cursor) {
  const GX_STREAM_ROW& row = cursor.row;
  for (int16_t i = 0; i < row.num_columns && !cursor.target.empty(); ++i) {
    if (row.columns[i].row_id_type == GX_ROWID_NONE || row.indicators[i] != GX_VALUE_PRESENT)
      continue;
    int64_t id = 0;
    memcpy(&id, row.values[i],
           row.columns[i].kob_type == GX_INT64_TYPE ? sizeof id : sizeof(int32_t));
    s.last_ids[to_utf8(cursor.target)] = id;
  }
}

int64_t last_given_id(Session& s, std::u16string_view table, std::u16string_view column) {
  if (const auto last = s.last_ids.find(to_utf8(table)); last != s.last_ids.end())
    return last->second;
  // It fails where this session has drawn none.
  Statement row = s.database.prepare("SELECT currval(pg_get_serial_sequence(?, ?))");
  const bool is_there = row.bind(1, quoted_table(table)).bind(2, column).step();
  s.database.forget_failure();
  return is_there ? row.number(0) : 0;
}

WrittenRows::WrittenRows(Session&, const Statement& statement, std::string_view table,
                         const std::string& id) {
  const std::string name = to_utf8(path_of(from_utf8(table)).name());
  if (id.empty() || !statement.ok() || statement.prepared().effects.writes != name) return;
  statement_ = statement.get();
  statement_->note_ids(id);
}

CopiedRows::CopiedRows(Session& s, Statement& statement, int32_t rows) : session_(s) {
  constexpr int32_t kWorthIt = 10;
  if (rows >= kWorthIt && statement.ok() && statement.get()->begin_copy())
    statement_ = statement.get();
}
CopiedRows::~CopiedRows() {
  if (statement_) statement_->abandon_copy();
}

int32_t CopiedRows::finish(int64_t* failed_row) {
  if (!statement_) return GXE_SUCCESS;
  int64_t failed = 0;
  const bool has_failed = std::exchange(statement_, nullptr)->end_copy(&failed) != 0;
  if (failed) *failed_row = failed;
  return has_failed ? session_.dbms_error(session_.database.take_failure()) : GXE_SUCCESS;
}

}  // namespace kob::store
