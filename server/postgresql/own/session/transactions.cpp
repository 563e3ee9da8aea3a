#include "server/store/session/transactions.h"

#include <algorithm>
#include <string_view>

#include "own/layers/bulk_index.h"
#include "own/streams/client_statements.h"
#include "own/versions/branch_tables.h"
#include "own/versions/grown_tables.h"
#include "own/versions/history_table.h"
#include "server/store/session/commands.h"
#include "server/store/streams/streams.h"

namespace kob::store {
namespace {

int32_t begin(Session& s) {
  s.transaction.changed_rows = 0;
  return s.run(Database::kBegin);
}

int32_t commit(Session& s) {
  return commit(s, [&] {
    const int32_t status = end_bulk(s);
    return status || !s.database.in_transaction() ? status : s.run("COMMIT");
  });
}

void commit_at_interval(Session& s, int64_t changes_before) {
  const bool is_open = s.database.in_transaction() && !s.database.has_lost_transaction();
  if (s.settings.autocommit <= 0 || s.loads.have_transaction || !is_open) return;
  s.transaction.changed_rows += s.database.num_changed_ever() - changes_before;
  if (s.transaction.changed_rows < s.settings.autocommit) return;
  if (commit(s) || begin(s)) s.database.lose_transaction();
}

}  // namespace

// Whoever uses what is known of a table has looked at it (facts.h).
int32_t begin_whole(Session& s, const char* sql) {
  return s.run(sql);
}
bool have_names_changed(Session&, int64_t) {
  return false;
}

// Streams that write rows with ids stay open.
static void count_on_in_all(Session& s) {
  for (const auto& [id, cursor] : s.cursors) count_on(s, filled_with_ids(*cursor));
}

int32_t commit(Session& s, const std::function<int32_t()>& run) {
  const int32_t unwritten = write_put_off_histories(s);
  const int32_t status = unwritten ? unwritten : run();
  // A constraint that is checked only now has undone all of it.
  if (status && s.database.has_lost_transaction()) s.database.roll_back();
  status ? s.forget_undone() : settle_rows_of_all(s);
  if (!status) count_on_in_all(s);
  return status;
}

// Rows that were copied until then, and what became of them.
static void forget_copies(Session& s) {
  for (const auto& [id, cursor] : s.cursors)
    if (Prepared* statement = cursor->statement.get(); statement && statement->copy())
      statement->copy()->take_refused();
}

int32_t undo(Session& s, const std::function<int32_t()>& rollback) {
  if (int32_t status = rollback()) return status;
  forget_copies(s);
  s.forget_undone();
  return GXE_SUCCESS;
}

// A connection that has gone counts as one with a transaction (Backend::in_transaction).
int32_t begin_transaction(Session& s) {
  s.transaction.lost_commit = 0;
  const bool has_one = s.database.in_transaction() && !s.database.backend().is_lost();
  return has_one ? GXE_SUCCESS : begin(s);
}
int32_t commit_transaction(Session& s) {
  return s.end_by([&] { return commit(s); });
}
int32_t roll_back_transaction(Session& s) {
  s.transaction.lost_commit = 0;
  const bool has_one = s.database.in_transaction();
  s.database.roll_back();
  if (has_one) forget_copies(s);
  s.forget_undone();
  s.database.forget_failure();
  return GXE_SUCCESS;
}
int32_t set_autocommit(Session& s, int32_t interval) {
  s.settings.autocommit = interval;
  return GXE_SUCCESS;
}
void get_autocommit(Session& s) {
  s.answer(GXE_SUCCESS, s.settings.autocommit);
}

void end_transaction(Session& s) {
  s.database.roll_back();
  s.lock_changes.settle(s);
  count_on_in_all(s);
}

// Commands with which a load goes on. Its end may fail, and who asks for an error means the one
// before.
static bool loads(Command command) {
  switch (command) {
    case Command::ExecuteInsertTable:
    case Command::FlushBufferedWrites:
    case Command::CloseStream:
    case Command::RowIdsGetRange:
    case Command::RowIdsReturnRange:
    case Command::GetConnectionError:
    case Command::GetstreamError:
      return true;
    default:
      return false;
  }
}

// Commands that work with what a stream has been defined for.
static bool goes_on(Command command) {
  switch (command) {
    case Command::ExecuteSql:
    case Command::ExecuteSpatialQuery:
    case Command::SetSpatialConstraints:
    case Command::ExecuteInsertTable:
    case Command::ExecuteUpdateTable:
    case Command::ExecuteUpdateRow:
    case Command::RowIdsGetRange:  // for new rows of a stream
      return true;
    default:
      return false;
  }
}

// Texts go to and fro in UTF-8, whatever SQL of the client has set. A result tells of it at its
// end.
static void keep_encoding(Session& s) {
  const char* encoding = PQparameterStatus(s.database.backend().get(), "client_encoding");
  if (encoding && std::string_view(encoding) != "UTF8") s.run("SET client_encoding = 'UTF8'");
}

// SQL such as DISCARD ALL, by which programs tidy up, takes along what the server has set: how
// streams see their state, how long it waits for others, and the lock by which others know that
// this session is there.
static void keep_settings(Session& s) {
  if (!s.database.has_lost_settings()) return;
  s.states.forget_undone();
  s.presence.hold_place();
  s.database.forget_failure();  // in a transaction that has failed, which brings all of it back
}

void serve_within_transaction(Session& s, Command command, Serve serve) {
  s.has_failed = false;
  s.database.forget_failure();
  s.database.listen();
  keep_encoding(s);
  keep_settings(s);
  // Nobody changes a table into which rows are copied, and a look would end that.
  if (!loads(command) || !s.database.backend().is_copying())
    s.database.looks().begin_command(goes_on(command));
  // The indexes that were put off are there again after a roll-back.
  if (command == Command::RollbackTransaction && !s.loads.have_transaction) s.loads.indexes.clear();
  if ((s.loads.have_transaction || !s.loads.indexes.empty()) && !loads(command))
    end_load_of_others(s);
  // The ids that are told now can't change any more.
  if (command == Command::SetWriteMode || command == Command::GetLastAincrId)
    s.database.backend().make_room();
  guard_default_branch(s);
  s.put_off_histories.can_wait = s.database.in_transaction() && !s.loads.have_transaction;
  s.put_off_histories.are_waiting &= s.put_off_histories.can_wait;
  const int64_t changes = s.database.num_changed_ever();
  try {
    serve(s);
  } catch (const Answered&) {
  }
  const bool has_ended =
      command == Command::CommitTransaction || command == Command::RollbackTransaction;
  if (!has_ended) commit_at_interval(s, changes);
  analyze_grown(s);
  s.database.looks().end_command();
  // Rows that come in blocks are told by their numbers, see writes.cpp.
  if (keep_doubt(s) && s.has_failed)
    s.error_message.insert(0, u"it is not known whether this was stored: ");
}

const Commands kCommands = {
    {Command::BeginTransaction, served<begin_transaction>},
    {Command::CommitTransaction, served<commit_transaction>},
    {Command::RollbackTransaction, served<roll_back_transaction>},
    {Command::SetAutoCommit, served<set_autocommit>},
    {Command::GetAutoCommit, served<get_autocommit>},
};

}  // namespace kob::store
