#include "server/store/session/session.h"

#include <utility>

#include "own/transactions.h"

namespace kob::store {

void Session::run(Command command, Serve serve) {
  ++num_commands;
  serve_within_transaction(*this, command, serve);
  activity.count_command(database.num_changed_ever());
}

int32_t Session::dbms_error(Failure failure) {
  const int32_t status = status_of(failure);
  return error(status, failure.number, std::move(failure.message));
}

void Session::note_dbms_error() {
  Failure failure = database.take_failure();
  database.note(failure);
  dbms_error(std::move(failure));
}

int32_t Session::heed(int32_t status) {
  const int32_t told = database.has_failure() ? dbms_error() : status;
  lock_changes.settle(*this);
  return told;
}

void Session::undo(bool inside) {
  // What can't be taken back must not be committed with the rest of the client's transaction.
  if (!inside)
    database.roll_back();
  else if (!database.run("ROLLBACK TO kob; RELEASE kob"))
    database.lose_transaction();
  forget_tables();
}

}  // namespace kob::store
