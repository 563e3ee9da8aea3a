#include "platform/sqlite/transactions.h"

#include <utility>

#include "platform/sqlite/bulk_index.h"
#include "platform/sqlite/commands.h"
#include "platform/sqlite/registry.h"

namespace kob::sqlite {

void begin_transaction(Session& s) {
  if (s.database.in_transaction()) return s.answer(GXE_SUCCESS);
  // The right to write is taken at once: one that is wanted later can be refused, with the work of
  // the transaction done.
  s.answer(s.run(s.database.is_read_only() ? "BEGIN" : "BEGIN IMMEDIATE"));
}
void commit_transaction(Session& s) {
  if (const int32_t status = std::exchange(s.lost_transaction, 0)) {
    s.database.run("ROLLBACK");
    return s.answer(status);
  }
  if (int32_t status = end_bulk(s)) return s.answer(status);
  if (s.database.in_transaction()) give_back_row_ids(s);
  s.answer(s.database.in_transaction() ? s.run("COMMIT") : GXE_SUCCESS);
}
void roll_back_transaction(Session& s) {
  s.lost_transaction = 0;
  s.answer(s.database.in_transaction() ? s.run("ROLLBACK") : GXE_SUCCESS);
}
void set_autocommit(Session& s) {
  s.autocommit = s.read<int32_t>();
  s.answer(GXE_SUCCESS);
}
void get_autocommit(Session& s) {
  s.answer(GXE_SUCCESS, s.autocommit);
}

void serve_within_transaction(Session& s, Command command, void (*serve)(Session&)) {
  const bool in_transaction = s.database.in_transaction(), in_copy = s.copies;
  s.has_failed = false;
  switch (command) {
    case Command::ExecuteInsertTable:
    case Command::FlushBufferedWrites:
    case Command::CloseStream:
    case Command::RowIdsGetRange:
    case Command::RowIdsReturnRange:
      break;  // a load goes on
    default:
      if (s.copies) s.copy_failure = end_copy(s);
      // A failure is told by the commit.
      if (command != Command::RollbackTransaction) end_bulk(s);
  }
  serve(s);
  const bool has_ended = command == Command::CommitTransaction || in_copy != s.copies;
  if (in_transaction && !has_ended && s.has_failed && !s.database.in_transaction()) {
    s.lost_transaction = s.error_status;
    s.database.run("BEGIN");
  }
}

const Commands kCommands = {
    {Command::BeginTransaction, begin_transaction},
    {Command::CommitTransaction, commit_transaction},
    {Command::RollbackTransaction, roll_back_transaction},
    {Command::SetAutoCommit, set_autocommit},
    {Command::GetAutoCommit, get_autocommit},
};

}  // namespace kob::sqlite
