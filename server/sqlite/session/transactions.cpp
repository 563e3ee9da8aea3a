#include "server/sqlite/session/transactions.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "server/sqlite/layers/bulk_index.h"
#include "server/sqlite/session/commands.h"
#include "server/sqlite/streams/cursor.h"
#include "server/sqlite/tables/row_id_column.h"
#include "server/sqlite/tables/tables.h"

namespace kob::sqlite {
namespace {

int32_t begin(Session& s) {
  s.changed_rows = 0;
  if (s.database.is_read_only()) return s.run("BEGIN");
  // The right to write is taken at once: one that is wanted later can be refused, with the work of
  // the transaction done.
  if (int32_t status = s.run("BEGIN IMMEDIATE")) return status;
  const int32_t status = s.run("SAVEPOINT kob_begin");  // for roll_back()
  if (status) s.database.run("ROLLBACK");               // or what follows would wait for a commit
  return status;
}

int32_t commit(Session& s) {
  if (int32_t status = end_bulk(s)) return status;
  if (!s.database.in_transaction()) return GXE_SUCCESS;
  give_back_row_ids(s);
  s.moment = 0;
  const int32_t status = s.run("COMMIT");
  if (!status) keep_row_ids_for_good(s);
  return status;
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
  if (given.empty() || !s.database.run("ROLLBACK TO kob_begin"))
    return undo(s, [&] { return s.run("ROLLBACK"); });
  forget_undone(s);
  return keep_counters(s, given) && s.database.run("COMMIT") ? GXE_SUCCESS : s.run("ROLLBACK");
}

// SQLite has given up the transaction in which the client believes to be. Another one takes its
// place, which can only end with the status of the failure.
void replace_lost_transaction(Session& s) {
  if (!s.has_failed || s.database.in_transaction()) return;
  s.lost_transaction = s.error_status;
  s.database.run("BEGIN");
}

// SQLite tells how many rows a statement has changed, and the sum of all statements with what their
// triggers did. A block has many statements: there the sum has to do.
int64_t rows_changed_since(Session& s, int64_t before) {
  const int64_t all = s.database.num_changed_ever() - before;
  const auto is_buffered = [](const auto& cursor) { return cursor.second->buffered; };
  return std::ranges::any_of(s.cursors, is_buffered)
             ? all
             : std::min<int64_t>(all, s.database.num_changed());
}

void commit_at_interval(Session& s, int64_t changes_before) {
  if (s.autocommit <= 0 || !s.database.in_transaction() || s.lost_transaction) return;
  s.changed_rows += rows_changed_since(s, changes_before);
  if (s.changed_rows < s.autocommit) return;
  const int32_t status = commit(s);
  if (status && s.database.in_transaction()) s.database.run("ROLLBACK");
  if (status || begin(s)) replace_lost_transaction(s);
}

}  // namespace

void forget_undone(Session& s) {
  s.forget_tables();
  s.bulk.clear();
  s.archive_loads.clear();
  s.moment = 0;
  std::erase_if(s.row_ids, [](const auto& known) { return known.second.may_be_undone; });
  s.schema_version = 0;  // its number comes again for another one
}

int32_t undo(Session& s, const std::function<int32_t()>& rollback) {
  const std::vector<Counter> given = counters(s);
  const double moment = s.moment;
  const int32_t status = rollback();
  if (status) return status;
  forget_undone(s);
  // To a savepoint: what was changed before it, and what is yet to be changed, have one moment.
  if (s.database.in_transaction()) s.moment = moment;
  keep_counters(s, given);
  return GXE_SUCCESS;
}

int32_t begin_transaction(Session& s) {
  return s.database.in_transaction() ? GXE_SUCCESS : begin(s);
}
int32_t commit_transaction(Session& s) {
  if (const int32_t status = std::exchange(s.lost_transaction, 0)) {
    s.database.run("ROLLBACK");
    return status;
  }
  return commit(s);
}
int32_t roll_back_transaction(Session& s) {
  s.lost_transaction = 0;
  return s.database.in_transaction() ? roll_back(s) : GXE_SUCCESS;
}
int32_t set_autocommit(Session& s, int32_t interval) {
  s.autocommit = interval;
  return GXE_SUCCESS;
}
void get_autocommit(Session& s) {
  s.answer(GXE_SUCCESS, s.autocommit);
}

void end_transaction(Session& s) {
  if (s.database.in_transaction()) roll_back(s);
}

// Commands that go on with what a stream has begun.
static bool goes_on(Command command) {
  switch (command) {
    case Command::NextBuffer:
    case Command::StreamNextRasterBuffer:
    case Command::SendBlob:
    case Command::CloseStream:
    case Command::DeleteStream:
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
      return !s.copies;  // Cursor::prepare_bulk() knows whether it goes on
    default:
      return false;
  }
}

void serve_within_transaction(Session& s, Command command, Serve serve) {
  if (!goes_on(command)) s.database.see_others();
  const bool in_transaction = s.database.in_transaction(), in_copy = s.copies;
  s.has_failed = false;
  if (!in_transaction) {  // one may have ended by the client's SQL
    s.moment = 0;
    keep_row_ids_for_good(s);
  }
  if (!loads(s, command)) {
    if (s.copies) s.copy_failure = end_copy(s);
    // A failure is told by the commit.
    if (command != Command::RollbackTransaction && end_bulk(s) && in_transaction && !in_copy)
      replace_lost_transaction(s);
    s.has_failed = false;
  }
  const int64_t changes = s.database.num_changed_ever();
  serve(s);
  const bool has_ended = command == Command::CommitTransaction ||
                         command == Command::RollbackTransaction || in_copy != s.copies;
  if (!in_transaction || has_ended) return;
  replace_lost_transaction(s);
  if (!s.copies) commit_at_interval(s, changes);
}

const Commands kCommands = {
    {Command::BeginTransaction, served<begin_transaction>},
    {Command::CommitTransaction, served<commit_transaction>},
    {Command::RollbackTransaction, served<roll_back_transaction>},
    {Command::SetAutoCommit, served<set_autocommit>},
    {Command::GetAutoCommit, served<get_autocommit>},
};

}  // namespace kob::sqlite
