// PostgreSQL as the server uses it: one connection for each session.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_DATABASE_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_DATABASE_H_

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "own/database/statement.h"

namespace kob::store {

// As long as it is the same, nothing has changed of what the server keeps: neither what others have
// committed, nor what this session has written or undone.
struct Moment {
  int64_t others = -1, own = -1;
  bool operator==(const Moment&) const = default;
};
// Does it tell what others have done to tables?
inline constexpr bool kMomentsTellOfTables = false;

class Database {
 public:
  Failure open(const Parameters& parameters, const Database* like = nullptr);
  // Another connection to the same server, with the same rights.
  Failure open_like(const Database& other);
  // Would the server let this user in? Nothing but a login tells.
  Failure test_login(const std::string& user, const std::string& password) const;
  // Goes on as another role of the login, or as the login itself for an empty name. Names and
  // shapes are looked up as for somebody who has just come, and what SQL of the role before has
  // left is gone as for the next client of a pool: policies for rows may go by a setting, and a
  // cursor has the rows that he could read.
  bool go_on_as(const std::string& role);
  // May SQL of the client have taken settings away that the server needs? Those of a login are
  // there again then.
  bool has_lost_settings();
  // From the next transaction on, for whomever the application works.
  bool isolate(const std::string& level);
  // For the next client, who finds nothing of the one before: neither settings and role, nor
  // temporary tables, statements, cursors, and locks of PostgreSQL's own. All in one trip, with the
  // questions `listen` and `hold` in it. Nobody gets a connection that is_forged.
  struct Names {  // by which they are understood: search path, role, and user
    std::string path, role, user;
    bool operator==(const Names&) const = default;
  };
  struct Beginning {
    Names left_by_client, names;
    std::chrono::steady_clock::time_point path_since;  // when it was looked up
    bool is_forged = false;  // somebody has laid hands on what the server has prepared
  };
  bool begin_anew(const std::string& listen, const std::string& hold, Beginning* last);
  // Until then the connection may still be at it.
  bool has_begun_anew(Beginning* last);
  // Has the client left nothing that it would have to forget?
  bool is_like_new(const Beginning& last) const;
  // Others may wait for locks of PostgreSQL's own that the client before has taken.
  bool may_hold_locks() const { return may_hold_locks_; }
  void note_lock() {
    may_hold_locks_ = true;
    backend().note_use();
  }
  Backend& backend() { return around_.backend; }
  const Backend& backend() const { return around_.backend; }

  static constexpr char kBegin[] = "BEGIN";
  // Who has waited for others must see what they have done.
  static constexpr char kBeginAlone[] = "BEGIN ISOLATION LEVEL READ COMMITTED";
  // Who asks several times for one answer must not.
  static constexpr const char* kBeginAtOneMoment = "BEGIN ISOLATION LEVEL REPEATABLE READ";
  static constexpr int32_t kPatience = 10'000;  // milliseconds, for what others have locked
  // Until the transaction ends, for what all users share. False when somebody else has kept this
  // session off for too long.
  bool keep_others_off();
  bool keeps_others_off();

  // Does a statement see what others have committed before it? At some isolation levels it sees
  // what was there when the transaction began.
  bool sees_commits();

  // One or more statements, whose rows nobody wants.
  bool run(const char* sql);
  // The server's own definitions, in one trip. Behind the last one stands no question.
  bool define(const std::string& sql);
  // What others run that the server has written: functions of the store, and clients.
  OwnSql own_sql(std::string_view text) const { return as_own_sql(text, around_.shapes.schema); }
  std::string told_sql(std::string_view text) const {
    return told_to_others(text, around_.shapes.schema);
  }
  // A question that a session asks once: a trip, where a statement takes two, and something to
  // forget. Its rows come in texts. Null when it fails, which is noted. `settings` stand in front,
  // and hold for it alone outside of a transaction.
  Answer ask_once(std::string_view sql, const std::string& settings = "");
  Statement prepare(std::string_view sql, const MarkerTypes& bound = {}) {
    return {&cache_, sql, bound};
  }
  // What SQL makes of a letter beyond ASCII in a name without quotes. Where each letter has one
  // byte it folds them all, by the language of the database, and elsewhere only A to Z.
  char16_t folded(char16_t letter);
  // The condition that a table and its edits have the sizes for which a statement was prepared.
  std::string fits_plan(int32_t registration, const std::string& rows, const std::string& edits);
  // Who names a table has looked at it (facts.h).
  void notice_changed_tables() {}
  static constexpr bool has_outdated_words(const Statement&) { return false; }
  // A client's own statement names tables that nobody has looked at.
  void doubt(std::string_view sql) {
    note_lock();
    cache_.doubt(sql);
  }
  // Others tell what they have committed (catalogue.h), so it takes no trip.
  Moment moment();
  Moment moment_of_tables() { return moment(); }  // it tells of no rows
  int64_t commits_of_others();
  // Those that PostgreSQL has told of by now. It takes no trip, and may miss the last ones.
  int64_t commits_heard() { return moment().others; }
  // Another number whenever this session has made, changed or dropped tables, or has heard that
  // others have.
  int64_t changes_of_tables() const { return around_.changes_of_tables; }
  void note_changed_table() { ++around_.changes_of_tables; }
  // Has this session done so in the open transaction? Nobody else sees that yet.
  bool has_changed_tables() const { return in_transaction() && around_.has_changed_tables; }
  // Another number whenever a table may have changed, also one that nobody has looked at yet.
  int64_t present_look() const { return around_.changes_of_tables + around_.looks.number(); }
  // The same for what names mean, of which alone somebody may be in doubt.
  int64_t present_names() const { return around_.changes_of_tables + around_.look_at_names(); }
  void doubt_names() { ++around_.changes_of_names; }
  Looks& looks() { return around_.looks; }
  Origins& origins() { return around_.origins; }
  // With each command.
  void listen();
  int64_t version_of_tables() { return around_.changes_of_tables; }
  // Each statement sees what is there when it begins.
  void see_others() {}
  void distrust_tables();

  // --- Failures ---
  bool has_failure() const { return backend().has_noted(); }
  // The first one that nobody has asked about, or the last.
  Failure take_failure();
  void note(Failure failure) { backend().note(std::move(failure)); }
  void forget_failure() { backend().take_noted(); }  // for one that changes nothing
  int number() const { return backend().last_failure().number; }
  std::u16string message() const { return backend().last_failure().message; }

  // --- The end of a transaction ---
  // Undoes what is open. Where even that fails the connection has gone, and with it all that was
  // done.
  void roll_back();
  bool has_lost_transaction() const { return backend().has_lost_transaction(); }
  void lose_transaction() { backend().lose_transaction(); }
  const Failure& loss() const { return backend().loss(); }
  bool take_doubt() { return backend().take_doubt(); }

  // The number that an identity column of this session has given last.
  int64_t last_id();
  // The rows that the last statement has changed, and all since the session began.
  int64_t num_changed() const { return backend().num_changed(); }
  int64_t num_changed_ever() const { return backend().num_changed_ever(); }

  bool in_transaction() const { return backend().in_transaction(); }
  // Others don't wait for whoever writes, but for the rows that he has changed.
  bool is_writing() const { return in_transaction(); }
  // A standby, or a session that is set so. PostgreSQL tells both without being asked.
  bool is_read_only() const;
  bool is_superuser() const;
  bool is_standby() const { return is_standby_; }
  bool has_shapes() const { return around_.shapes.geometry != 0; }  // PostGIS
  bool is_of_shapes(Oid type) const {
    return type && (type == around_.shapes.geometry || type == around_.shapes.geography);
  }
  const ShapeTypes& shapes() const { return around_.shapes; }
  // As a list in SQL. Whoever makes a type may call it "geometry", too, and has functions run where
  // it is taken for this one.
  std::string types_of_shapes() const {
    return "('" + std::to_string(around_.shapes.geometry) + "', '" +
           std::to_string(around_.shapes.geography) + "')";
  }

  std::map<std::string, Failure>& unfit_edits() { return around_.unfit; }
  std::map<std::string, std::u16string>& left_behind() { return around_.left_behind; }
  std::map<std::u16string, EditedTable>& edited_tables() { return around_.edited_tables; }

  // Does the table give ids in this column?
  struct KeyColumn {
    int is_key = 0, counts = 0;
  };
  KeyColumn key_column(std::u16string_view table, std::u16string_view column);

  Facts<std::u16string, std::u16string> keys;                  // by which rows are found, by table
  Facts<std::u16string, bool> readable;                        // to the user, by table
  Facts<std::u16string, std::vector<std::u16string>> columns;  // their names, by table
  Facts<std::pair<std::u16string, std::u16string>, bool> fillable;  // by him, by table and column
  // The tables that names mean, and how they were in the last look (names.cpp).
  struct Meant {
    std::u16string table;
    Oid id = 0;
    std::vector<std::string> premise = {};  // that the name still means it, and it is as it was
    std::string watch = {}, moment = {};    // see watch_sql(), and what it has told
    int64_t look = -1;                      // present_names()
  };
  struct {
    std::map<std::u16string, std::shared_ptr<Meant>> names;
    std::map<std::u16string, std::string> stamps;
    int premise_made_for = -1;  // Backend::num_purges, when its question was prepared
  } tables;
  // Are the server's own tables there? Known as of this moment, while they are not.
  struct {
    bool is_there = false;
    Moment since;
    int64_t num_undone = 0;   // Session::num_undone: it may have been made in what was undone
    bool shows_rows = false;  // see check_store()
  } store;

 private:
  Failure greet();                      // the first trips behind a login
  std::string present_postgis() const;  // asks where it lies
  void take_postgis(const std::string& schema);
  std::string settings(const std::string& path) const;
  std::string settings_of_login() const;
  bool prepare_beginnings(const std::string& hold);
  bool forget_prepared(const PGresult* prepared, bool* is_forged);

  Surroundings around_;
  StatementCache cache_{around_};
  bool is_standby_ = false;
  bool looks_after_client_ = false;  // PostgreSQL, see open()
  std::string isolation_;            // what the application has chosen, as SQL
  int64_t num_heard_ = 0;
  bool may_hold_locks_ = false;
  int beginnings_made_for_ = -1;  // Backend::num_purges
  LateAnswers beginning_{around_.backend};
  std::optional<std::u16string> folded_;  // the letters that are, each with what becomes of it
};

// While it lives, everything is read as of one moment. Here each statement is, and what takes
// several looks at its facts again.
class OneLook {
 public:
  explicit OneLook(Database&) {}
  ~OneLook() {}
  OneLook(const OneLook&) = delete;
};

// See Session::despite_changes(). Whoever writes looks at the table by himself (facts.h).
struct AsSeen {
  explicit AsSeen(Database&) {}
  static constexpr bool is_outdated() { return false; }
};

// See Session::on_trust().
class Trust {
 public:
  explicit Trust(Database& database)
      : database_(database), is_first_(!database.backend().has_premises()) {
    if (is_first_) database.backend().begin_premises();
  }
  ~Trust() {
    if (!is_first_) return;
    database_.backend().end_premises();
    if (!holds_) database_.looks().renew();
  }
  Trust(const Trust&) = delete;
  bool holds() { return holds_ = !is_first_ || database_.backend().test_premises(); }

 private:
  Database& database_;
  const bool is_first_;  // only who began it does his work again, which is all of it
  bool holds_ = false;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_DATABASE_H_
