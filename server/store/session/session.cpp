#include "server/store/session/session.h"

#include <utility>

#include "server/store/session/transactions.h"
#include "server/store/streams/log_files.h"
#include "server/store/streams/streams.h"
#include "server/store/versions/branches.h"

namespace kob::store {

void Session::run(Command command, Serve serve) {
  ++num_commands;
  this->command = command;
  const bool is_rollback = command == Command::RollbackTransaction;
  // One that a load has begun is none of the client's.
  const bool has_transaction =
      is_rollback &&
      ((database.in_transaction() && !loads.have_transaction) || database.has_lost_transaction());
  serve_within_transaction(*this, command, serve);
  if (is_rollback) end_rollback(*this, has_transaction && !database.in_transaction());
  close_undone_logs(*this);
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
  database.forget_failure();  // it tries again with the next command
  return told;
}

void Session::forget_refusal() {
  has_failed = false;
  forget_error();
  database.forget_failure();
}

void Session::forget_tables() {
  ++num_undone;
  database.distrust_tables();
  Kept::forget_tables();
  layers.forget();
  states.forget_undone();
}

void Session::forget_undone() {
  forget_tables();
  Kept::forget_undone();
  layers.forget_undone();
  row_ids.forget_undone();
  loads.forget_undone();
  logs.forget_undone();
}

void Session::forget_names() {
  ++names_stamp;
  layers.forget();
}

void Session::forget_stream(int32_t id) {
  cursors.erase(id);
  Kept::forget_stream(id);
  rasters.forget_stream(id);
  states.forget_stream(id);
}

void Session::forget_client() {
  end_branch_session(*this);  // of the streams, too
  Kept::forget_tables();      // what PostgreSQL was told of them for this session
  states.forget_undone();
  known_edits = {};
  forget_error();
  Kept::forget_client();
  settings.forget_client();
  transaction.forget_client();
  rasters.forget_client();
  row_ids.forget_client();
  loads.forget_client();
  logs.forget_client();
  states.forget_client();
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
