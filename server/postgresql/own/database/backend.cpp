#include "own/database/backend.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <new>
#include <string_view>
#include <utility>

#include "base/system/waited_time.h"
#include "client/connection/login_environment.h"
#include "own/database/full_names.h"
#include "own/database/servers.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// Milliseconds between two looks whether the client is still there. So long wait those in a hurry.
constexpr int kOften = 200;
// For an answer that no client wants any more, once the server was told to stop. One that stands
// still would keep the thread, and each fork of the process, which waits for those.
constexpr std::chrono::seconds kLastPatience{1};

// To stop work takes a connection of its own, which is soon made on one machine and takes long on
// another: the last one tells.
std::atomic<std::chrono::steady_clock::duration> time_to_stop{std::chrono::milliseconds(5)};

// Who has waited for a lock in vain would wait as long with the next statement, and who doesn't
// know which table a name means could take another one.
bool ends_command(const Failure& noted) {
  return noted.is(kWaitedTooLong) || noted.is(kSeesFormerNames);
}

// Without what stands in front of a statement, a mark or a premise, that must not be run. libpq may
// lack memory for it.
int sent(PGconn* connection, int is_sent) {
  if (!is_sent) shutdown(PQsocket(connection), SHUT_RDWR);
  return is_sent;
}

}  // namespace

// Else libpq would write it to the program's standard error.
void Backend::take_notice(void* backend, const PGresult* notice) {
  const char* severity = PQresultErrorField(notice, PG_DIAG_SEVERITY_NONLOCALIZED);
  const bool is_end = severity && std::string_view(severity) == "FATAL";
  auto& self = *static_cast<Backend*>(backend);
  if (is_end) self.end_ = failure_of(self.connection_, notice);
}

Backend::~Backend() {
  PQfinish(connection_);
}

// --- The connection -----------------------------------------------------------------------------

Failure Backend::open(const Parameters& parameters, const Backend* like,
                      const std::function<Failure()>& greet) {
  if (like) {
    variables_ = like->variables_;
    role_ = like->role_;
  } else if (!variables_) {  // else it is another try of the same login
    variables_ = std::make_shared<const ConnectVariables>();
    GXS_has_login_variables();
  }
  return find_server(
      parameters, *variables_, [&](const Parameters& at_server, std::chrono::seconds patience) {
        Failure failure = connect(at_server, patience);
        if (!failure && greet) failure = greet_with(greet, patience);
        // One that takes no writes has told its version, and libpq gives it up.
        has_met_server_ |= failure.is_refusal || PQparameterStatus(connection_, "server_version");
        return failure;
      });
}

Failure Backend::greet_with(const std::function<Failure()>& greet, std::chrono::seconds patience) {
  bool is_late = false;
  is_too_late_ = [&, waited = WaitedTime()]() mutable {
    return is_late = is_late || waited.look() > patience;
  };
  const Failure failure = greet();
  is_too_late_ = nullptr;
  if (failure) is_in_doubt_ = false;  // there was nothing to commit
  if (!is_late) return failure;
  PQfinish(std::exchange(connection_, nullptr));
  return {kConnectionLost, u""};
}

// Without a message: nobody has answered.
Failure Backend::connect(const Parameters& parameters, std::chrono::seconds patience) {
  std::vector<const char*> names, values;
  for (const Parameter& parameter : parameters) {
    if (parameter.value.empty()) continue;
    names.push_back(parameter.name);
    values.push_back(parameter.value.c_str());
  }
  names.push_back(nullptr);
  values.push_back(nullptr);
  PQfinish(std::exchange(connection_, nullptr));  // of an earlier try
  end_ = {};
  variables_->during([&] { connection_ = PQconnectStartParams(names.data(), values.data(), 0); });
  if (!connection_) return {kNoMemory, u"out of memory"};
  PQsetNoticeReceiver(connection_, take_notice, this);
  PQsetErrorVerbosity(connection_,
                      PQERRORS_VERBOSE);  // with the SQLSTATE, which is told nowhere else
  // Then it has no socket that one could wait for.
  if (PQstatus(connection_) == CONNECTION_BAD) return refusal_of(connection_);
  WaitedTime waited;
  PostgresPollingStatusType state = PGRES_POLLING_WRITING;
  while (!is_lost() || state != PGRES_POLLING_FAILED) {
    // Details come with each result, and libpq would copy them into its own text again and again.
    if (state == PGRES_POLLING_OK)
      return PQsetErrorVerbosity(connection_, PQERRORS_TERSE), Failure();
    if (state == PGRES_POLLING_FAILED) break;
    pollfd socket{PQsocket(connection_),
                  static_cast<short>(state == PGRES_POLLING_READING ? POLLIN : POLLOUT), 0};
    poll(&socket, 1, kOften);
    if (waited.look() > patience) return {kConnectionLost, u""};
    if (!has_client()) return {kHasGone, u"the client has gone"};
    // It looks for certificates in the folder of the user.
    if (socket.revents) variables_->during([&] { state = PQconnectPoll(connection_); });
  }
  return refusal_of(connection_);
}

// Of several servers, under one name or more, it is the one that this connection has found.
Parameters Backend::parameters() const {
  const auto free_all = [](PQconninfoOption* all) { PQconninfoFree(all); };
  const std::unique_ptr<PQconninfoOption, decltype(free_all)> options(PQconninfo(connection_),
                                                                      free_all);
  const std::string_view address = PQhostaddr(connection_);
  Parameters parameters = {{"host", PQhost(connection_)},
                           {"port", PQport(connection_)},
                           {"target_session_attrs", "any"}};
  // An address that holds for one network alone would have to name that.
  if (!address.starts_with("fe80:")) parameters.emplace_back("hostaddr", std::string(address));
  for (const PQconninfoOption* option = options.get(); option && option->keyword; ++option) {
    const std::string_view name = option->keyword;
    if (option->val && name != "host" && name != "port" && name != "hostaddr" &&
        name != "target_session_attrs")
      parameters.emplace_back(option->keyword, option->val);
  }
  return parameters;
}

void Backend::act_as(std::string_view role) {
  role_ = role.empty() ? "" : "SET ROLE " + quoted(from_utf8(role));
}

// What has come, if anything. False when the connection has gone.
bool Backend::read() {
  last_read_ = Clock::now();
  return PQconsumeInput(connection_);
}

// Notices of others are taken, and told by num_heard().
bool Backend::is_quiet() {
  last_read_ = Clock::now();
  pollfd socket{PQsocket(connection_), POLLIN, 0};
  while (!is_lost() && poll(&socket, 1, 0) > 0)
    if (!read()) return false;
  return !is_lost();
}

int64_t Backend::num_heard() {
  // PostgreSQL takes as long to tell what was committed. A short request has many commands, and all
  // of them would ask for nothing.
  constexpr std::chrono::microseconds kJust(50);
  if (std::exchange(may_have_news_, false) && !tenant_ && Clock::now() - last_read_ > kJust &&
      !read())
    ++num_heard_;  // nobody can know
  while (PGnotify* heard = PQnotifies(connection_)) {
    PQfreemem(heard);
    ++num_heard_;
  }
  // A statement that is sent now would come too late, and nobody know what has become of it.
  if (end_ && !is_lost()) {
    break_off();
    read();
  }
  return num_heard_;
}

// PostgreSQL says why it ends a session. Without that it looks as if it had crashed.
Failure Backend::why_lost() {
  num_heard();
  return end_ ? end_ : failure_of(connection_, nullptr);
}

// --- Trips --------------------------------------------------------------------------------------

void Backend::send(const char* sql) {
  num_ahead_ += sent(connection_,
                     PQsendQueryParams(connection_, sql, 0, nullptr, nullptr, nullptr, nullptr, 0));
}

void Backend::send_prepared(const char* name) {
  num_ahead_ +=
      sent(connection_, PQsendQueryPrepared(connection_, name, 0, nullptr, nullptr, nullptr, 0));
}

// They go with nearly every statement of a transaction.
void Backend::prepare_marks() {
  if (std::exchange(marks_made_for_, num_purges_) == num_purges_) return;
  num_ahead_ +=
      sent(connection_, PQsendPrepare(connection_, "kob_release", "RELEASE kob_mark", 0, nullptr));
  num_ahead_ += sent(connection_,
                     PQsendPrepare(connection_, "kob_savepoint", "SAVEPOINT kob_mark", 0, nullptr));
}

bool Backend::may_begin(Act act, bool only_reads) {
  make_room();
  failure_ = {};
  act_ = act;
  may_wait_ = !only_reads;
  holder_.clear();
  num_ahead_ = 0;
  num_reads_left_ = -1;
  has_stopped_ = false;
  is_hurried_ = is_in_hurry_;
  is_used_ |= act == Act::kWork || act == Act::kAlone || act == Act::kCopies;
  is_inside_ = in_transaction();
  const bool works = act != Act::kBegin && act != Act::kRollback && !only_reads;
  may_commit_ = act == Act::kCommit || (works && !is_inside_);
  if (is_lost()) {
    failure_ = why_lost();
    failure_.number = kConnectionLost;
  } else if (is_transaction_lost_ && act != Act::kRollback) {
    failure_ = loss_ ? loss_ : Failure{kHasGone, u"the transaction is gone"};
  } else if (premises_are_ == kRefuted && act != Act::kRollback && act != Act::kReturn) {
    failure_ = {kNotAsKnown, u"a table has changed"};
  } else if (noted_ && act != Act::kRollback &&
             ((!is_inside_ && !only_reads) || (act == Act::kWork && ends_command(noted_)))) {
    failure_ = noted_;
  } else if (act == Act::kCopies) {
    failure_ = {kUnsupported, u"COPY from or to the client is not supported"};
  }
  if (failure_) last_failure_ = failure_;
  return !failure_;
}

// The mark lies behind all that was done, and before what is done now.
void Backend::send_mark(Act act) {
  if (has_mark_ && is_mark_new_ && act != Act::kSavepoint) return;
  prepare_marks();
  if (has_mark_) send_prepared("kob_release");
  has_mark_ = is_mark_new_ = act != Act::kSavepoint;
  if (has_mark_) send_prepared("kob_savepoint");
}

bool Backend::begin_trip(Act act, bool only_reads) {
  // What ends a transaction or makes a savepoint has no mark in front of it to return to.
  if (act != Act::kWork && act != Act::kRollback && !premises_.empty() && !test_premises())
    return false;
  if (act == Act::kAlone && acts_for_other() && !run(role_, Act::kWork)) return false;
  if (!may_begin(act, only_reads)) return false;
  PQenterPipelineMode(connection_);
  if (act == Act::kWork)
    for (const std::string& name : std::exchange(forgotten_, {})) {
      prepared_.erase(name);
      send(("DEALLOCATE " + name).c_str());
    }
  has_sent_begin_ = std::exchange(begins_, false);
  if (has_sent_begin_) send("BEGIN");
  if (act == Act::kCommit || act == Act::kRollback) parts_.clear();
  for (const std::string& sql : take_parts()) send(sql.c_str());
  if (is_inside_ && act != Act::kCommit && act != Act::kRollback) send_mark(act);
  if (act == Act::kWork && acts_for_other()) send(role_.c_str());
  if (act == Act::kWork) send_premises();
  return true;
}

// --- Premises -----------------------------------------------------------------------------------

void Backend::send_premises() {
  if (premises_are_ == kTaken) premises_are_ = kAsked;
  premises_from_ = num_ahead_;
  if (!premises_.empty()) is_hurried_ = false;  // they need an answer
  if (std::ranges::any_of(premises_, &Premise::keeps_plan)) keep_plan(true);
  for (const Premise& premise : std::exchange(premises_, {})) {
    std::vector<const char*> values;
    for (const std::string& value : premise.values)
      values.push_back(value.empty() ? nullptr : value.c_str());
    num_ahead_ += sent(connection_, PQsendQueryPrepared(connection_, premise.name.c_str(),
                                                        static_cast<int>(values.size()),
                                                        values.data(), nullptr, nullptr, 1));
  }
  premises_to_ = num_ahead_;
}

bool Backend::test_premises() {
  if (premises_.empty()) return premises_are_ != kRefuted;
  const bool was_used = is_used_, has_begun = begin_trip(Act::kWork, true);
  is_used_ = was_used;
  if (!has_begun) return false;
  send_end();
  take_ahead();
  end_trip();
  return !failure_;
}

void Backend::end_premises() {
  premises_.clear();
  premises_are_ = kNone;
}

// --- The way there and back ---------------------------------------------------------------------

void Backend::stop() {
  if (std::exchange(has_stopped_, true)) return;
  char ignored[256];
  const Clock::time_point start = Clock::now();
  PGcancel* cancel = PQgetCancel(connection_);
  PQcancel(cancel, ignored, sizeof ignored);
  PQfreeCancel(cancel);
  stopped_at_ = Clock::now();
  time_to_stop = stopped_at_ - start;
}

void Backend::wait() {
  constexpr std::chrono::seconds kLong(8);  // of the ten that somebody waits for a lock
  Clock::time_point waits_from = Clock::time_point::max();
  while (PQisBusy(connection_)) {
    // Behind a row there mostly are others already, and to ask whether takes as long as to take
    // them.
    if (std::exchange(has_row_, false) && read()) continue;
    const bool is_wanted = unwanted_from_ == Clock::time_point::max();
    pollfd socket{PQsocket(connection_), POLLIN, 0};
    const bool has_news = poll(&socket, 1, is_wanted ? kOften : 1) != 0;
    if (!has_news && (is_wanted ? is_hurried_ || !has_client() : Clock::now() > unwanted_from_))
      stop();
    if (!has_news && may_wait_) {
      const Clock::time_point now = Clock::now();
      waits_from = std::min(waits_from, now);
      may_wait_ = now - waits_from < kLong;
      if (!may_wait_) holder_ = find_holder();
    }
    // An end that libpq had no memory for would never come: only its message tells of that. Between
    // the statements of one text it is that of the failure before.
    if (!has_news && PQpipelineStatus(connection_) != PQ_PIPELINE_OFF &&
        *PQerrorMessage(connection_))
      break_off();
    if (has_stopped_ && !has_client() && Clock::now() > stopped_at_ + kLastPatience) break_off();
    if (is_too_late_ && is_too_late_()) break_off();
    if (socket.revents && !read()) return;  // the connection has gone
    if (num_reads_left_ > 0 && --num_reads_left_ == 0) stop();
  }
}

// One that libpq had no memory for takes the end of the trip for itself, which would be awaited for
// ever.
Answer Backend::take() {
  wait();
  Answer answer(PQgetResult(connection_));
  if (PQresultStatus(answer.get()) == PGRES_PIPELINE_SYNC) break_off();
  return answer;
}

// What comes for the statements in front. Without a failure the next answers are those of the
// statement itself.
bool Backend::take_ahead() {
  for (int i = 0; i < num_ahead_; ++i) {
    const Answer answer = take();
    const ExecStatusType status = PQresultStatus(answer.get());
    if (status != PGRES_COMMAND_OK && status != PGRES_TUPLES_OK) {
      failure_ = failure_of(connection_, answer.get());
      // Whatever the question fails for, its answer is not that all is as it was. Only, who was
      // cancelled doesn't want to begin anew, nor who has waited for a lock in vain.
      if (i >= premises_from_ && i < premises_to_ && failure_.is_refusal && !failure_.is("57014") &&
          !failure_.is(kWaitedTooLong))
        premises_are_ = kRefuted;
      return false;
    }
    take();  // nothing, which ends them
  }
  return true;
}

// The tag tells what was done: "INSERT 0 5".
void Backend::hear_end(PGresult* answer) {
  const std::string_view tag = PQcmdStatus(answer);
  const auto is = [tag](std::string_view word) { return tag.starts_with(word); };
  if (is("INSERT") || is("UPDATE") || is("DELETE") || is("MERGE") || is("COPY")) {
    const std::string_view digits = PQcmdTuples(answer);
    num_changed_ = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), num_changed_);
    num_changed_ever_ += num_changed_;
  } else if (is("DISCARD ALL") || is("DEALLOCATE ALL")) {
    forgotten_.clear();
    prepared_.clear();
    ++num_purges_;
  } else if (act_ == Act::kCommit && is_inside_ && is("ROLLBACK")) {
    // What could not be saved is undone, and PostgreSQL calls that a success.
    failure_ = {kHasGone, u"the transaction was undone"};
  }
}

// Up to the end that each trip has.
void Backend::end_trip() {
  for (int nothing = 0; !is_lost() && nothing < 3;) {
    wait();
    const Answer answer(PQgetResult(connection_));
    const ExecStatusType status = answer ? PQresultStatus(answer.get()) : PGRES_EMPTY_QUERY;
    nothing = answer ? 0 : nothing + 1;
    if (status == PGRES_PIPELINE_SYNC) break;
    if (status == PGRES_FATAL_ERROR && !failure_) failure_ = failure_of(connection_, answer.get());
  }
  PQexitPipelineMode(connection_);
  settle();
}

// Whoever may log in can lock the server's tables, or take the right to change them (database.cpp),
// and all others wait; and who alters a table keeps them from that. Then they need to know who it
// is. PostgreSQL itself knows only while somebody waits.
constexpr char kWhoLocks[] =
    "WITH locks AS (SELECT usename::text || ' (process ' || l.pid::text || ')' AS who, l.*, "
    "nspname, relkind, relpersistence FROM pg_catalog.pg_locks l JOIN pg_catalog.pg_stat_activity "
    "a ON a.pid = l.pid LEFT JOIN pg_catalog.pg_class c ON c.oid = l.relation LEFT JOIN "
    "pg_catalog.pg_namespace n ON n.oid = c.relnamespace WHERE granted AND a.datname = "
    "pg_catalog.current_database() AND l.pid <> pg_catalog.pg_backend_pid()) "
    "SELECT (SELECT '; locks of the server are taken by ' || pg_catalog.string_agg(DISTINCT who, "
    "', ') FROM locks WHERE nspname = 'kob_store' AND mode <> 'AccessShareLock' OR locktype = "
    "'advisory' AND (objid = '7040866'::oid AND objsubid = '1'::smallint OR classid = "
    "'7040866'::oid AND objid = pg_catalog.pg_backend_pid()::oid)), "
    // The others are in nobody's way who works with rows.
    "(SELECT pg_catalog.string_agg(told, '') FROM (SELECT DISTINCT '; ' || "
    "relation::regclass::text "
    "|| ' is locked by ' || who AS told FROM locks WHERE nspname <> 'kob_store' AND relkind IN "
    "('r', "
    "'p', 'm') AND relpersistence <> 't' AND mode IN ('ShareLock', 'ShareRowExclusiveLock', "
    "'ExclusiveLock', 'AccessExclusiveLock') ORDER BY told LIMIT 5) tables)";

// What the session with this number waits for, and who has it: none of those who wait as well.
static std::string holder_sql(const std::string& session) {
  return "SET search_path = pg_catalog; WITH RECURSIVE ahead AS (SELECT unnest(pg_blocking_pids(" +
         session +
         ")) AS pid UNION SELECT unnest(pg_blocking_pids(pid)) FROM ahead) SELECT '; ' || "
         "coalesce((SELECT CASE locktype WHEN 'tuple' THEN 'a row of ' ELSE '' END || "
         "relation::regclass FROM pg_locks WHERE pid = " +
         session +
         " AND (locktype = 'tuple' OR locktype = 'relation' AND NOT granted) LIMIT 1), 'what this "
         "needs') || ' is locked by ' || string_agg(coalesce(usename || ' (process ' || a.pid || "
         "')', 'a prepared transaction'), ', ') FROM ahead LEFT JOIN pg_stat_activity a USING "
         "(pid) WHERE pg_blocking_pids(ahead.pid) = '{}'";
}

// Many may have changed rows of a table, and PostgreSQL tells for whom of them somebody waits only
// while he does. So a connection that is made for this looks shortly before his time is over. A
// pool that has none left would let it wait until somebody else goes, and him with it.
std::string Backend::find_holder() const {
  Backend witness;
  witness.has_client = has_client;
  Parameters hasty = parameters();
  hasty.emplace_back("connect_timeout", "2");
  std::vector<Answer> answers;
  const auto ask = [&] {
    const bool is_told =
        witness.run_together(holder_sql(std::to_string(PQbackendPID(connection_))), &answers);
    return is_told ? Failure() : witness.failure();
  };
  if (witness.open(hasty, this, ask)) return {};
  return PQntuples(answers.back().get()) == 1 ? value_in(answers.back().get(), 0) : "";
}

void Backend::tell_who_locks() {
  const PGTransactionStatusType status = PQtransactionStatus(connection_);
  if (status != PQTRANS_IDLE && status != PQTRANS_INTRANS) return;
  if (!holder_.empty()) return void(failure_.message += from_utf8(holder_));
  const Answer answer(PQexec(connection_, with_full_names(kWhoLocks).c_str()));
  for (int i = 0; PQntuples(answer.get()) == 1 && i < PQnfields(answer.get()); ++i)
    failure_.message += from_utf8(value_in(answer.get(), i));
}

void Backend::return_to_mark(bool can_go_on) {
  const Answer answer(can_go_on ? PQexec(connection_, "ROLLBACK TO kob_mark") : nullptr);
  if (PQresultStatus(answer.get()) == PGRES_COMMAND_OK) return;
  lose_transaction();
  parts_.clear();
  // Its client may take his time to end it, and others wait for what it has locked.
  const Answer end(PQexec(connection_, "ROLLBACK"));
  has_mark_ = false;
}

void Backend::take_back() {
  make_room();
  failure_ = {};
  return_to_mark(has_mark_);
  if (keeps_plan_ == true) keeps_plan_.reset();
  ++num_unlocked_;
}

// What the end of a statement means for the transaction.
void Backend::settle() {
  tenant_ = nullptr;
  // What stood in front of it has failed.
  begins_ = std::exchange(has_sent_begin_, false) && act_ != Act::kCommit &&
            act_ != Act::kRollback && PQtransactionStatus(connection_) == PQTRANS_IDLE;
  if (is_lost()) {
    if (!failure_) failure_ = why_lost();
    failure_.number = kConnectionLost;
    if (!end_) end_ = failure_;
    // Whatever was said last: only a refusal tells that nothing was committed.
    is_in_doubt_ = may_commit_ && !failure_.is_refusal;
    if (is_inside_) lose_transaction();
  } else if (PQtransactionStatus(connection_) == PQTRANS_INERROR) {
    // Whoever had to give way has seen what is no longer so, and can only begin again: what he goes
    // on to commit would be half of his work.
    const bool gave_way = failure_.is("40P01") || failure_.is("40001");
    return_to_mark(has_mark_ && !gave_way);
  } else {
    const bool is_over = !in_transaction() || act_ == Act::kCommit || act_ == Act::kRollback;
    if (is_over || (act_ == Act::kReturn && !failure_)) has_mark_ = false;
    if (act_ == Act::kRollback) forget_loss();
  }
  if (failure_.is(kWaitedTooLong)) tell_who_locks();
  const bool may_be_undone = failure_ || act_ == Act::kRollback || act_ == Act::kReturn;
  if (may_be_undone && keeps_plan_ == true) keeps_plan_.reset();
  num_unlocked_ += may_be_undone || !in_transaction();
  if (failure_) last_failure_ = failure_;
}

constexpr char kBeginsPart[] = "SAVEPOINT kob", kEndsPart[] = "RELEASE kob",
               kUndoesPart[] = "ROLLBACK TO kob";

bool Backend::can_part_wait(std::string_view sql) {
  const bool is_empty = !parts_.empty() && parts_.back() == kBeginsPart;
  if (sql == kUndoesPart) return is_empty;
  if (sql == kEndsPart && is_empty)
    parts_.pop_back();
  else
    parts_.emplace_back(sql);
  return true;
}

// A mark goes with the part in which it lies, and before another one begins.
std::vector<std::string> Backend::take_parts() {
  std::vector<std::string> all;
  for (std::string& sql : std::exchange(parts_, {})) {
    if (std::exchange(has_mark_, false) && sql == kBeginsPart) all.emplace_back("RELEASE kob_mark");
    all.push_back(std::move(sql));
  }
  return all;
}

// Most transactions begin where much else is to be said, and some have nothing to save.
bool Backend::can_wait(std::string_view sql) {
  if (begins_) {
    const bool ends = sql == "COMMIT" || sql == "ROLLBACK";
    begins_ = !ends;
    return ends;
  }
  if (is_inside_ && (sql == kBeginsPart || sql == kEndsPart || sql == kUndoesPart))
    return can_part_wait(sql);
  begins_ = sql == "BEGIN" && !is_inside_ && is_quiet();
  return begins_;
}

bool Backend::run(const std::string& sql, Act act) {
  if (act != Act::kWork && may_begin(act, false) && can_wait(sql)) return true;
  if (!begin_trip(act)) return false;
  is_mark_new_ = false;
  PQsendQueryParams(connection_, with_full_names(sql).c_str(), 0, nullptr, nullptr, nullptr,
                    nullptr, 0);
  send_end();
  if (!take_ahead()) return end_trip(), false;
  next();
  return !failure_;
}

// As a text of several statements, which no pipeline takes.
bool Backend::send_behind_mark(const std::string& sql) {
  if (!test_premises()) return false;
  if (premises_are_ == kTaken) premises_are_ = kAsked;
  if (!may_begin(Act::kWork, false)) return false;
  std::string mark = std::exchange(begins_, false) ? "BEGIN; " : "";
  for (const std::string& part : take_parts()) mark += part + "; ";
  if (is_inside_)
    mark += has_mark_ ? "RELEASE kob_mark; SAVEPOINT kob_mark; " : "SAVEPOINT kob_mark; ";
  has_mark_ = is_inside_;
  is_mark_new_ = false;
  if (acts_for_other()) mark += role_ + "; ";
  PQsendQuery(connection_, (mark + sql).c_str());
  return true;
}

// Where one is refused, the others don't follow.
bool Backend::is_refusal(const PGresult* last) {
  const bool refuses = !last || PQresultStatus(last) == PGRES_FATAL_ERROR;
  if (refuses) failure_ = failure_of(connection_, last);
  return refuses;
}

bool Backend::send_together(Tenant& tenant, const std::string& sql) {
  if (!send_behind_mark(sql)) return false;
  tenant_ = &tenant;
  copies_ = false;
  return true;
}

bool Backend::take_together(std::vector<Answer>* answers) {
  Answer last;
  while (Answer answer = take()) {
    if (last && answers) answers->push_back(std::move(last));
    last = std::move(answer);
  }
  if (!is_refusal(last.get()) && answers) answers->push_back(std::move(last));
  settle();
  return !failure_;
}

bool Backend::run_together(const std::string& sql, std::vector<Answer>* answers) {
  return send_behind_mark(with_full_names(sql)) && take_together(answers);
}

bool LateAnswers::send(const std::string& sql) {
  answers_.clear();
  failure_ = {};
  if (std::exchange(last_, sql) != sql) last_as_sent_ = with_full_names(sql);
  if (!backend_.send_together(*this, last_as_sent_)) failure_ = backend_.failure();
  return !failure_;
}

Answer Backend::prepare(const std::string& name, const std::string& sql,
                        const std::vector<Oid>& types) {
  if (!begin_trip(Act::kWork, true)) return nullptr;
  num_ahead_ += PQsendPrepare(connection_, name.c_str(), with_full_names(sql).c_str(),
                              static_cast<int>(types.size()), types.data());
  PQsendDescribePrepared(connection_, name.c_str());
  send_end();
  Answer description;
  if (take_ahead()) {
    prepared_.insert(name);
    description = take();
    // Somebody may have cancelled it since it was prepared.
    if (PQresultStatus(description.get()) != PGRES_COMMAND_OK)
      failure_ = failure_of(connection_, description.get());
  }
  end_trip();
  return failure_ ? nullptr : std::move(description);
}

bool Backend::has_all_prepared(const std::set<std::string_view>& names) const {
  const bool has_marks = marks_made_for_ != num_purges_ ||
                         (names.contains("kob_release") && names.contains("kob_savepoint"));
  return has_marks && std::ranges::includes(names, prepared_);
}

// It is a setting, which goes with whatever is undone.
void Backend::keep_plan(bool keeps) {
  if (std::exchange(keeps_plan_, keeps) == keeps) return;
  send(keeps ? "SET plan_cache_mode = force_generic_plan" : "SET plan_cache_mode = auto");
}

bool Backend::begin(Tenant& tenant, const Run& run) {
  const bool was_used = is_used_, has_begun = begin_trip(run.act, run.only_reads);
  if (run.leaves_nothing) is_used_ = was_used;
  if (!has_begun) return false;
  // To undo what was only read does no harm.
  is_mark_new_ &= run.leaves_nothing && run.only_reads;
  if (run.act == Act::kWork && !run.values.starts.empty()) keep_plan(run.keeps_plan);
  PQsendQueryPrepared(connection_, run.name.c_str(), static_cast<int>(run.values.starts.size()),
                      run.values.starts.data(), run.values.lengths.data(),
                      run.values.formats.data(), run.is_binary);
  send_end();
  if (!take_ahead()) return end_trip(), false;
  constexpr int kMostReads = 64;  // of 64 KB
  num_reads_left_ = run.is_whole ? kMostReads : -1;
  if (!run.is_whole) PQsetSingleRowMode(connection_);
  tenant_ = &tenant;
  copies_ = false;
  return true;
}

Answer Backend::next() {
  Answer answer = take();
  if (num_reads_left_ > 0) num_reads_left_ = -1;  // nobody stops what comes behind it
  const ExecStatusType status = PQresultStatus(answer.get());
  has_row_ = status == PGRES_SINGLE_TUPLE;
  if (has_row_) return answer;
  if (status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK)
    hear_end(answer.get());
  else if (status != PGRES_EMPTY_QUERY || !answer)
    failure_ = failure_of(connection_, answer.get());
  end_trip();
  return !failure_ && PQntuples(answer.get()) ? std::move(answer) : nullptr;
}

// Without memory PostgreSQL doesn't hear of it, and would wait for more, as we for its answer.
void Backend::send_end() {
  if (!PQpipelineSync(connection_)) break_off();
}

void Backend::break_off() {
  shutdown(PQsocket(connection_), SHUT_RDWR);
}

void Backend::drop_rest(bool only_reads) {
  // Most results end sooner than one could stop them.
  constexpr Clock::duration kLeast = std::chrono::milliseconds(1),
                            kMost = std::chrono::milliseconds(30);
  const Clock::time_point end = Clock::now() + std::clamp(time_to_stop.load(), kLeast, kMost);
  if (only_reads) unwanted_from_ = end;
  try {
    while (next())
      if (only_reads && Clock::now() > end) stop();
  } catch (const std::bad_alloc&) {  // who ends a statement can't be told
    break_off();
  }
  unwanted_from_ = Clock::time_point::max();
}

// --- COPY ---------------------------------------------------------------------------------------

bool Backend::begin_copy(Tenant& tenant, const std::string& sql) {
  failed_line_ = 0;
  if (!send_behind_mark(with_full_names(sql))) return false;
  Answer last;  // those before it belong to the mark
  while (PQresultStatus(last.get()) != PGRES_COPY_IN) {
    Answer answer = take();
    if (!answer) break;
    last = std::move(answer);
  }
  if (is_refusal(last.get())) return settle(), false;
  tenant_ = &tenant;
  copies_ = true;
  return true;
}

namespace {

// "COPY towns, line 17, column name". The word is in the language of the server.
int64_t line_in(const PGresult* answer) {
  const char* context = PQresultErrorField(answer, PG_DIAG_CONTEXT);
  std::string_view text = context ? context : "";
  text.remove_prefix(std::min(text.find(", "), text.size()));
  text.remove_prefix(std::min(text.find_first_of("0123456789"), text.size()));
  int64_t line = 0;
  std::from_chars(text.data(), text.data() + text.size(), line);
  return line;
}

}  // namespace

bool Backend::end_copy(const char* why_not) {
  failure_ = {};
  failed_line_ = 0;
  PQputCopyEnd(connection_, why_not);
  while (const Answer answer = take()) {
    if (PQresultStatus(answer.get()) == PGRES_COMMAND_OK) {
      hear_end(answer.get());
    } else if (!failure_) {
      failure_ = failure_of(connection_, answer.get());
      failed_line_ = line_in(answer.get());
    }
  }
  act_ = Act::kWork;
  settle();
  return !failure_;
}

// --- The end of a transaction -------------------------------------------------------------------

void Backend::lose_transaction() {
  is_transaction_lost_ = true;
  if (!loss_) loss_ = noted_ ? noted_ : failure_;
}
void Backend::forget_loss() {
  is_transaction_lost_ = false;
  loss_ = {};
}

}  // namespace kob::store
