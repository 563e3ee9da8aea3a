#include "server/store/session/transactions.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "own/database/dates.h"
#include "own/layers/bulk_index.h"
#include "own/session/catalogue.h"
#include "own/tables/row_id_column.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

int32_t begin(Session& s) {
  s.transaction.changed_rows = 0;
  if (s.database.is_read_only()) return s.run("BEGIN");
  // The right to write is taken at once: one that is wanted later can be refused, with the work of
  // the transaction done.
  if (int32_t status = begin_whole(s, Database::kBegin)) return status;
  const int32_t status = s.run("SAVEPOINT kob_begin");  // for roll_back()
  if (status) s.database.roll_back();                   // or what follows would wait for a commit
  return status;
}

// The client can mend what a lock or a constraint has refused, and try again. After any other
// failure, of memory or of the disk, he could not even roll back: then it is done for him.
bool can_be_mended(int number) {
  const int kind = number & 0xff;
  return kind == SQLITE_BUSY || kind == SQLITE_LOCKED || kind == SQLITE_CONSTRAINT;
}

// What runs before the COMMIT may lose the transaction. That is no reason to have nothing to do:
// the COMMIT then fails with the status of the loss.
int32_t commit(Session& s) {
  const bool in_transaction = s.database.in_transaction();
  return commit(s, [&] { return in_transaction ? s.run("COMMIT") : GXE_SUCCESS; });
}

// How far the ids of a table's rows, or those of edit states, were given out. A table that was
// renamed since is known by its place in the schema.
struct Counter {
  std::u16string table;
  int64_t place, last;
  bool operator==(const Counter&) const = default;
};
std::vector<Counter> counters(Session& s) {
  std::vector<Counter> all;
  Statement row = s.database.prepare(
      "SELECT name, ifnull((SELECT t.rowid FROM main.sqlite_schema t WHERE type = 'table' AND "
      "t.name = q.name), 0), seq FROM main.sqlite_sequence q WHERE name NOT GLOB 'kob_*' OR name = "
      "'kob_states' ORDER BY name");
  while (row.ok() && row.step()) all.push_back({row.text(0), row.number(1), row.number(2)});
  return all;
}

// After a rollback. False when there is nothing to do; without its counters a store is undone all
// the same.
bool keep_counters(Session& s, const std::vector<Counter>& given) {
  if (given.empty() || counters(s) == given) return false;
  Statement table = s.database.prepare(
      "SELECT name FROM main.sqlite_schema WHERE type = 'table' AND (name = ? OR rowid = ?)");
  for (const Counter& counter : given) {
    table.bind(1, counter.table).bind(2, counter.place);
    while (table.step()) raise_counter(s, table.text(0), counter.last);
    table.reset();
  }
  // The tree of states was made in the transaction: who makes another one begins with the same ids.
  const bool had_states = std::ranges::find(given, u"kob_states", &Counter::table) != given.end();
  if (had_states && !exists(s, u"kob_states")) s.locks.free_all(LockKind::kState);
  return true;
}

// Ids that were given out stay with whoever has them, whatever becomes of the transaction: it is
// undone to its begin, and then committed with the counters as they were at its end. So nobody else
// can get the same ids in between. A state that was made keeps its lock, too, and another one with
// its id would be refused.
int32_t roll_back(Session& s) {
  give_back_row_ids(s, End::kRollback);
  const std::vector<Counter> given = counters(s);
  // Transactions that an application has begun by its own SQL have no such savepoint.
  const bool has_begun_here = !given.empty() && s.database.run("ROLLBACK TO kob_begin");
  s.database.forget_failure();
  if (!has_begun_here) return undo(s, [&] { return s.database.roll_back(), GXE_SUCCESS; });
  s.forget_undone();
  if (!keep_counters(s, given) || !s.database.run("COMMIT")) s.database.roll_back();
  return GXE_SUCCESS;
}

// After a transaction was lost: it is over, or another one has taken its place. Where there is no
// memory for that, this is done again before the next command.
void end_lost_transaction(Session& s) {
  s.database.roll_back();
  if (!s.lost_transaction || s.database.in_transaction()) return;
  if (!s.database.run("BEGIN")) s.database.lose_transaction();
}

// The client believes to be in a transaction that is gone. Another one takes its place, which can
// only end with the status of the failure.
void replace_lost_transaction(Session& s) {
  if (!s.database.has_lost_transaction()) return;
  const Failure& why = s.database.loss();
  if (!s.lost_transaction)
    s.lost_transaction = why            ? status_of(why)
                         : s.has_failed ? s.error_status
                                        : int32_t{GXE_DBMS_ERROR};
  end_lost_transaction(s);
}

// SQLite tells how many rows a statement has changed, and the sum of all statements with what their
// triggers did. A block has many statements: there the sum has to do.
int64_t rows_changed_since(Session& s, int64_t before) {
  const int64_t all = s.database.num_changed_ever() - before;
  const auto is_buffered = [](const auto& cursor) { return cursor.second->settings.buffered; };
  return std::ranges::any_of(s.cursors, is_buffered)
             ? all
             : std::min<int64_t>(all, s.database.num_changed());
}

void commit_at_interval(Session& s, int64_t changes_before) {
  if (s.settings.autocommit <= 0 || !s.database.in_transaction() || s.lost_transaction) return;
  s.transaction.changed_rows += rows_changed_since(s, changes_before);
  if (s.transaction.changed_rows < s.settings.autocommit) return;
  if (!commit(s) && !begin(s)) return;
  s.database.lose_transaction();
  replace_lost_transaction(s);
}

}  // namespace

// One that fails for lack of memory or room is undone.
int32_t commit(Session& s, const std::function<int32_t()>& run) {
  int32_t status = std::exchange(s.lost_transaction, 0);
  if (!status) status = s.heed(end_bulk(s));
  bool is_over = status != GXE_SUCCESS;
  if (!status) {
    give_back_row_ids(s);
    status = run();
    is_over = status && !can_be_mended(s.error_number);
    if (!status) s.archive_moment.end_transaction();
    if (!status) keep_row_ids_for_good(s);
    // Row ids that are lost don't matter, and what is committed has not failed.
    s.database.forget_failure();
  }
  if (is_over || s.database.has_lost_transaction()) s.database.roll_back();
  return status;
}

// Row ids that were given out stay with whoever has them, as they do with
// GX_connection_rollback_transaction.
int32_t undo(Session& s, const std::function<int32_t()>& rollback) {
  const std::vector<Counter> given = counters(s);
  const ArchiveMoment moment = s.archive_moment;
  const int32_t status = rollback();
  if (status) return status;
  if (!s.database.in_transaction()) s.lost_transaction = 0;
  s.forget_undone();
  // To a savepoint: what was changed before it, and what is yet to be changed, have one moment.
  if (s.database.in_transaction()) s.archive_moment = moment;
  keep_counters(s, given);
  s.database.forget_failure();  // it is undone all the same
  return GXE_SUCCESS;
}

int32_t begin_transaction(Session& s) {
  s.transaction.lost_commit = 0;
  return s.database.in_transaction() ? GXE_SUCCESS : begin(s);
}
int32_t commit_transaction(Session& s) {
  return s.end_by([&] { return commit(s); });
}
int32_t roll_back_transaction(Session& s) {
  s.transaction.lost_commit = 0;
  s.lost_transaction = 0;
  if (s.database.in_transaction()) roll_back(s);
  s.database.forget_failure();  // it is undone, whatever became of its counters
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
  if (s.database.in_transaction()) roll_back(s);
  s.lock_changes.settle(s);
}

// Commands that go on with what a stream has begun, or ask about the last one.
static bool goes_on(Command command) {
  switch (command) {
    case Command::NextBuffer:
    case Command::StreamNextRasterBuffer:
    case Command::SendBlob:
    case Command::CloseStream:
    case Command::DeleteStream:
    case Command::GetConnectionError:
    case Command::GetstreamError:
      return true;
    default:
      return false;
  }
}

// Commands with which a load goes on. Others see the table, and it must have its index then.
static bool loads(const Session& s, Command command) {
  switch (command) {
    case Command::ExecuteInsertTable:
    case Command::FlushBufferedWrites:
    case Command::CloseStream:
    case Command::RowIdsGetRange:
    case Command::RowIdsReturnRange:
      return true;
    case Command::ExecuteUpdateRow:
      return !s.loads.have_transaction;  // Cursor::prepare_bulk() knows whether it goes on
    default:
      return false;
  }
}

void serve_within_transaction(Session& s, Command command, Serve serve) {
  const OneCall call(s.database);
  if (s.database.has_lost_transaction()) end_lost_transaction(s);
  if (!goes_on(command)) s.database.see_others();
  const bool in_transaction = s.database.in_transaction(), in_copy = s.loads.have_transaction;
  s.has_failed = false;
  s.database.forget_failure();
  if (!in_transaction && !goes_on(command)) s.began = clock_in_sql();
  if (!in_transaction) {  // one may have ended by the client's SQL
    s.archive_moment.end_transaction();
    keep_row_ids_for_good(s);
  }
  Failure unfinished;
  if (!loads(s, command)) {
    if (s.loads.have_transaction) s.loads.failure = end_copy(s);
    // Tables without what was gathered for them must not be seen. The commit tells it again.
    if (command != Command::RollbackTransaction && end_bulk(s) && in_transaction && !in_copy) {
      unfinished = {s.error_number ? s.error_number : kWrongSql, s.error_message};
      s.database.lose_transaction();
      replace_lost_transaction(s);
    }
    s.has_failed = false;
    s.database.forget_failure();
  }
  if (unfinished) s.database.note(std::move(unfinished));
  const bool is_refused = !goes_on(command) && !follow_others(s);
  const int64_t changes = s.database.num_changed_ever();
  try {
    serve(s);
  } catch (const Answered&) {
  }
  // The client doesn't know of a transaction whose begin was refused.
  if (is_refused && !in_transaction) s.database.roll_back();
  // A copy that has begun just now can be lost already.
  const bool has_ended = command == Command::CommitTransaction ||
                         command == Command::RollbackTransaction ||
                         (in_copy && !s.loads.have_transaction);
  if (has_ended || (!in_transaction && !s.loads.have_transaction)) return;
  replace_lost_transaction(s);
  if (!s.loads.have_transaction) commit_at_interval(s, changes);
}

// Whoever writes has the whole file until his transaction ends, which is more than was asked.
// Outside of one the lock would end with its command, and be none.
int32_t lock_in_transaction(Session& s, const TableName& table, int32_t, const Text&, int32_t) {
  if (!exists(s, table)) return GXE_TABLE_NOT_FOUND;
  return s.database.is_writing() ? GXE_SUCCESS : GXE_NEEDS_TRANSACTION;
}

const Commands kCommands = {
    {Command::BeginTransaction, served<begin_transaction>},
    {Command::CommitTransaction, served<commit_transaction>},
    {Command::RollbackTransaction, served<roll_back_transaction>},
    {Command::SetAutoCommit, served<set_autocommit>},
    {Command::GetAutoCommit, served<get_autocommit>},
    {Command::TableLockWait, served<lock_in_transaction>},
};

}  // namespace kob::store
