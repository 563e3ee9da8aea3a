// The connection to PostgreSQL, and the question who uses it.
//
// It runs one statement at a time, but a client reads from one stream while it works with another,
// and the server has questions of its own in between. So whoever uses the connection for longer
// than a trip is its tenant, and makes room when somebody else wants it.
//
// PostgreSQL gives a transaction up at its first error, while callers may go on after one. So
// within a transaction each statement travels with a savepoint in front, the mark, and an error is
// followed by the return to it. Savepoints of others are never behind the mark: it is taken away
// before they are made.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_BACKEND_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_BACKEND_H_

#include <string.h>

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "own/database/connect_variables.h"
#include "own/database/failure.h"

namespace kob::store {

struct FreeAnswer {
  void operator()(PGresult* answer) const { PQclear(answer); }
};
using Answer = std::unique_ptr<PGresult, FreeAnswer>;
// A value of its first row, as text.
inline std::string value_in(const PGresult* answer, int column) {
  return PQgetvalue(answer, 0, column);
}

// Rows that are being read, or copied.
class Tenant {
 public:
  // Somebody else wants the connection. What is still to come is kept.
  virtual void make_room() = 0;

 protected:
  ~Tenant() = default;
};

// What a statement does to the transaction around it.
enum class Act : uint8_t {
  kWork,
  kBegin,
  kCommit,
  kRollback,   // of all
  kSavepoint,  // makes one
  kReturn,     // to a savepoint, or takes one away
  kAlone,      // refuses company, as VACUUM does
  kCopies,     // between the database and standard input or output, which nobody has here
};

// The values of a statement, as libpq takes them. Texts end with a zero.
struct Values {
  std::vector<const char*> starts;  // null for NULL
  std::vector<int> lengths, formats;
};

// By the names that libpq has for them. Those without a value it takes from the environment. Values
// are overwritten when nobody needs them any more: one is the password.
struct Parameter {
  Parameter(const char* name, std::string value) : name(name), value(std::move(value)) {}
  ~Parameter() { explicit_bzero(value.data(), value.size()); }
  Parameter(const Parameter&) = default;
  const char* name;
  std::string value;
};
using Parameters = std::vector<Parameter>;

// What somebody goes by before PostgreSQL has confirmed it: a prepared question that fails when it
// is not so.
struct Premise {
  std::string name;
  std::vector<std::string> values;  // as texts; an empty one is NULL
  // See Run. What is asked again and again has one plan soon in any case, and to say so takes as
  // long as to ask.
  bool keeps_plan = true;
};

class Backend {
 public:
  Backend() = default;
  ~Backend();
  Backend(const Backend&) = delete;

  // Another connection of the same session gets the variables of the environment that the first one
  // had, which is `like`, and works in the same role. `greet` has trips of its own: a server that
  // lets somebody in and says nothing more counts as one that doesn't answer.
  Failure open(const Parameters& parameters, const Backend* like = nullptr,
               const std::function<Failure()>& greet = {});
  // By which another connection gets to the same server, with the same rights.
  Parameters parameters() const;
  // Has any server answered, if only to send the client away?
  bool has_met_server() const { return has_met_server_; }
  PGconn* get() const { return connection_; }
  bool is_lost() const { return PQstatus(connection_) != CONNECTION_OK; }
  // Has it nothing to say while nobody asks? The end of a connection comes so.
  bool is_quiet();
  // Asked while the database works for long: its work is stopped when nobody waits for it.
  std::function<bool()> has_client = [] { return true; };

  bool in_transaction() const {
    if (begins_) return true;
    const PGTransactionStatusType status = PQtransactionStatus(connection_);
    // While a statement runs, its state is the one before. Of a connection that has gone, the work
    // of a transaction must not pass for done; nor is a lost one over before its client ends it.
    return is_transaction_lost_ || (status == PQTRANS_ACTIVE ? is_inside_ : status != PQTRANS_IDLE);
  }
  // Outside of a transaction, or the next trip begins one.
  bool is_at_beginning() const { return begins_ || !in_transaction(); }

  // Whoever is a tenant puts aside what is still to come, or copies what has come.
  void make_room() {
    if (Tenant* tenant = std::exchange(tenant_, nullptr)) tenant->make_room();
  }

  // --- Trips. Each begins with the tenant making room, and has failure() when it is over. ---

  // Runs a statement whose rows nobody wants. A mere BEGIN goes with the next trip, and so do the
  // beginning and the end of a part (Session::whole).
  bool run(const std::string& sql, Act act);
  // The same for several at once, none of which begins or ends a transaction. One that fails undoes
  // them all. Their answers come in texts, for whoever wants them.
  bool run_together(const std::string& sql, std::vector<Answer>* answers = nullptr);
  // The same while nobody waits (LateAnswers), for a text whose functions have their schema.
  bool send_together(Tenant& tenant, const std::string& sql);
  bool take_together(std::vector<Answer>* answers);
  // Has one prepared. Its description, or null when it is refused. `types` of markers may be given,
  // and are 0 where PostgreSQL shall find them.
  Answer prepare(const std::string& name, const std::string& sql,
                 const std::vector<Oid>& types = {});
  // PostgreSQL forgets it with the next trip. When a client has had it forget all that was prepared
  // (DISCARD ALL), num_purges() is another one.
  void forget(std::string name) { forgotten_.push_back(std::move(name)); }
  int num_purges() const { return num_purges_; }
  // Is everything there that was prepared and not forgotten? `names` has what PostgreSQL has.
  bool has_all_prepared(const std::set<std::string_view>& names) const;
  // Somebody else has told PostgreSQL whether it keeps plans (Run::keeps_plan).
  void note_kept_plans(bool keeps) { keeps_plan_ = keeps; }

  struct Run {
    const std::string& name;
    const Values& values;
    bool is_binary, only_reads;
    Act act;
    bool keeps_plan;  // whatever its values are; without any it always does
    bool leaves_nothing = false;
    bool is_whole = false;  // its rows come all at once
  };
  // Runs a prepared one for a tenant, who takes its rows by next().
  bool begin(Tenant& tenant, const Run& run);
  Answer next();  // a row, or all, or null at the end
  // For each row by itself libpq copies what it knows of the columns. So few rows come at once. Of
  // too many it would take any memory: then the work is stopped, and has to be done row by row.
  bool was_too_long() const { return num_reads_left_ == 0; }
  // Nobody wants the rest of the rows. Work that changes nothing is stopped, if it takes long.
  void drop_rest(bool only_reads);
  // Within a transaction: undoes what the last statement has done.
  void take_back();
  // From now on all statements run in this role, or in that of the login for an empty one. SQL of
  // the client may take another role, which then lasts no longer than his own statement.
  void act_as(std::string_view role);
  bool acts_for_other() const { return !role_.empty(); }
  // What the last statement has locked stays so when the next one fails.
  void keep_locks() { is_mark_new_ = false; }
  // Ends the connection: what it says can't be trusted.
  void break_off();
  const Failure& failure() const { return failure_; }
  const Failure& last_failure() const { return last_failure_; }  // whatever went well since

  // For a COPY, which can't travel as others do: the connection by itself. Whoever has it ends it
  // by end_copy().
  bool begin_copy(Tenant& tenant, const std::string& sql);
  bool end_copy(const char* why_not = nullptr);  // with a reason nothing is copied
  bool is_copying() const { return tenant_ && copies_; }
  int64_t failed_line() const { return failed_line_; }  // of the last copy, from 1, or 0

  // The rows that the last statement has changed, and all.
  int64_t num_changed() const { return num_changed_; }
  int64_t num_changed_ever() const { return num_changed_ever_; }
  // As long as it is the same, this session has all locks that it got.
  int64_t num_unlocked() const { return num_unlocked_; }
  // How often others have told something by NOTIFY. Free of a trip: it comes with answers, and the
  // first question behind listen() looks for more.
  int64_t num_heard();
  void listen() { may_have_news_ = true; }

  // May anything that was run have left more in the session than what it was to do: settings,
  // locks, temporary tables, statements? See plain_statement.h.
  bool is_used() const { return is_used_; }
  void note_use() { is_used_ = true; }
  void note_new_use() { is_used_ = false; }  // all that was left is gone

  // --- Premises ---
  // They are asked in front of the next trip, as a part of it. Where one doesn't hold PostgreSQL
  // does nothing of the rest, and all trips fail until end_premises(). So whoever began them has
  // done nothing yet, and can do his work again.
  void begin_premises() { premises_are_ = kTaken; }
  void end_premises();
  bool has_premises() const { return premises_are_ != kNone; }     // somebody has begun them
  bool takes_premises() const { return premises_are_ == kTaken; }  // until that trip
  void presume(Premise premise) { premises_.push_back(std::move(premise)); }
  bool test_premises();  // also those that no trip has taken along

  // --- Questions without whose answer one can do ---
  // While it lives, what has to wait for others is soon stopped, and fails.
  class Hurry {
   public:
    explicit Hurry(Backend& backend) : backend_(backend) { backend_.is_in_hurry_ = true; }
    ~Hurry() { backend_.is_in_hurry_ = false; }
    Hurry(const Hurry&) = delete;

   private:
    Backend& backend_;
  };

  // --- Failures that nobody has asked about ---
  // One that passes for "there is none" is the worst answer: a name that is free, a table without
  // versions. So the first one is noted until somebody takes it, and until then nothing is written
  // but within a transaction that can be undone. Behind some nothing more is asked either.
  void note(Failure failure) {
    if (!noted_) noted_ = std::move(failure);
  }
  bool has_noted() const { return static_cast<bool>(noted_); }
  Failure take_noted() { return std::exchange(noted_, {}); }

  // --- A transaction of which nothing can be saved ---
  // Each statement fails until a ROLLBACK comes.
  bool has_lost_transaction() const { return is_transaction_lost_; }
  void lose_transaction();
  void forget_loss();
  const Failure& loss() const { return loss_; }
  // Has the connection gone before PostgreSQL could tell whether something was committed? Told
  // once.
  bool take_doubt() { return std::exchange(is_in_doubt_, false); }

 private:
  using Clock = std::chrono::steady_clock;

  Failure connect(const Parameters& parameters, std::chrono::seconds patience);
  Failure greet_with(const std::function<Failure()>& greet, std::chrono::seconds patience);
  bool may_begin(Act act, bool only_reads);
  bool begin_trip(Act act, bool only_reads = false);
  bool can_wait(std::string_view sql);
  bool can_part_wait(std::string_view sql);
  std::vector<std::string> take_parts();
  void keep_plan(bool keeps);
  void send(const char* sql);
  void send_prepared(const char* name);
  void prepare_marks();
  void send_mark(Act act);
  void send_premises();
  bool send_behind_mark(const std::string& sql);
  bool is_refusal(const PGresult* last);
  bool read();
  void wait();
  void stop();
  Answer take();
  bool take_ahead();
  void send_end();  // of a trip
  void end_trip();
  std::string find_holder() const;
  void tell_who_locks();
  void return_to_mark(bool can_go_on);
  void settle();
  void hear_end(PGresult* answer);
  static void take_notice(void* backend, const PGresult* notice);
  Failure why_lost();

  PGconn* connection_ = nullptr;
  bool has_met_server_ = false;
  std::shared_ptr<const ConnectVariables> variables_;
  std::string role_;  // the statement that takes it
  Tenant* tenant_ = nullptr;
  Act act_ = Act::kWork;                     // of the trip under way
  bool may_wait_ = false;                    // for a lock, whose holder wasn't asked for yet
  std::string holder_;                       // who keeps it waiting
  int num_ahead_ = 0;                        // statements that travel in front of it
  int premises_from_ = 0, premises_to_ = 0;  // ... among them
  bool is_inside_ = false;                   // a transaction, when the trip began
  std::optional<bool> keeps_plan_ = false;   // nothing when it may have been undone
  bool has_mark_ = false, may_have_news_ = false;
  bool is_mark_new_ = false;  // nothing was run behind it
  Clock::time_point last_read_;
  bool has_row_ = false;     // the last answer
  int num_reads_left_ = -1;  // for rows that come all at once
  bool copies_ = false;      // the tenant
  bool is_used_ = true;
  bool begins_ = false;  // a transaction, with the next trip
  bool has_sent_begin_ = false;
  std::vector<std::string> parts_;  // that begin or end with the next trip
  Failure failure_, last_failure_, noted_, loss_;
  Failure end_;  // of the session, as PostgreSQL has told it
  bool is_transaction_lost_ = false, is_in_doubt_ = false;
  bool may_commit_ = false;  // the trip under way
  int64_t num_changed_ = 0, num_changed_ever_ = 0, num_heard_ = 0, num_unlocked_ = 0;
  std::function<bool()> is_too_late_;                           // while it greets
  Clock::time_point unwanted_from_ = Clock::time_point::max();  // the statement that is run
  bool is_in_hurry_ = false, is_hurried_ = false;               // ... and the trip under way
  bool has_stopped_ = false;
  Clock::time_point stopped_at_;
  int num_purges_ = 0, marks_made_for_ = -1;
  int64_t failed_line_ = 0;
  std::vector<Premise> premises_;  // that are still to be asked
  enum { kNone, kTaken, kAsked, kRefuted } premises_are_ = kNone;
  std::vector<std::string> forgotten_;
  std::set<std::string, std::less<>> prepared_;  // by their names
};

// What several statements give that were sent while nobody waited.
class LateAnswers final : public Tenant {
 public:
  explicit LateAnswers(Backend& backend) : backend_(backend) {}
  bool send(const std::string& sql);
  // Null when they have failed.
  const std::vector<Answer>* take() {
    backend_.make_room();
    return failure_ ? nullptr : &answers_;
  }
  void make_room() override {
    if (!backend_.take_together(&answers_)) failure_ = backend_.failure();
  }
  const Failure& failure() const { return failure_; }

 private:
  Backend& backend_;
  std::vector<Answer> answers_;
  Failure failure_;
  // A pool has the same text run behind each client, and to look through it for functions takes as
  // long as many a request.
  std::string last_, last_as_sent_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_BACKEND_H_
