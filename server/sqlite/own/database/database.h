// SQLite as the server uses it: one handle for each session.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_DATABASE_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_DATABASE_H_

#include <array>
#include <functional>
#include <map>
#include <string>

#include "own/database/long_log.h"
#include "own/database/open_files.h"
#include "own/database/page_memory.h"
#include "own/database/statement.h"

namespace kob::store {

// As long as it is the same, nothing has changed: neither what others have committed, nor what this
// session has written or undone.
struct Moment {
  int64_t others = -1, own = -1;
  bool operator==(const Moment&) const = default;
};
// Does it tell what others have done to tables?
inline constexpr bool kMomentsTellOfTables = true;

class Database {
 public:
  ~Database();
  // Opens the file, or makes it. A path may also be a URI as SQLite has them, "file:/data/x.db?..."
  // False with an error that number() and message() tell.
  bool open(const std::string& path);
  // Nothing of a log that was left behind gets into the file when this session ends, before the
  // store has proved to be one.
  void trust_log();
  // What else may be wrong with a store that is damaged, behind the message of a failure.
  std::u16string doubt(int number) const;
  // Nobody waits any more for a statement whose client has gone: it ends, with its locks, however
  // long it would run. Without a function it is never asked.
  void work_while(std::function<bool()> has_client);
  sqlite3* get() const { return database_; }

  // With the right to write: after a look at the file others may have changed it.
  static constexpr char kBegin[] = "BEGIN IMMEDIATE";
  static constexpr const char* kBeginAlone = kBegin;
  static constexpr const char* kBeginAtOneMoment = nullptr;  // nobody asks twice, see OneLook
  // Who may write is alone with the whole file.
  bool keep_others_off() const { return true; }

  // Does a statement see what others have committed before it?
  bool sees_commits() const { return true; }

  bool run(const char* sql);
  // What the server has written, as clients run it.
  static const std::string& told_sql(const std::string& sql) { return sql; }
  Statement prepare(std::string_view sql) { return {database_, &cache_, sql}; }
  // See StatementCache.
  std::optional<bool> has_texts(const std::string& question) {
    return cache_.has_texts(database_, question);
  }
  // See StatementCache::add_missing.
  void add_missing_tables(std::function<bool(std::string_view complaint)> add) {
    cache_.add_missing = std::move(add);
  }
  void word_statements(Words words) { cache_.words = std::move(words); }
  // See Results::AsSeen.
  void ask_for_changes(std::function<bool()> have_others_changed_tables) {
    cache_.results.have_others_changed_tables = std::move(have_others_changed_tables);
  }
  bool refuse_as_seen() { return cache_.results.refuse_as_seen(); }
  // A statement that rests still has the columns of the day when it was prepared. To be called
  // before one whose columns are not named in its text.
  void notice_changed_tables();
  // Would its text get other words now? Tables may have other types since, or other rows.
  bool has_outdated_words(const Statement& statement);
  void doubt(std::string_view) {}  // notice_changed_tables() has seen to it
  Moment moment();
  // The same for what the server knows of tables: what they are, and not which rows they have.
  Moment moment_of_tables();
  void note_changed_table() { ++cache_.results.changes_of_tables; }
  // Another number whenever anybody has committed, which costs nothing to ask. 0 when nobody can
  // know.
  uint32_t num_commits() const;
  // Another number whenever others have committed. -1 when nobody can know.
  int64_t commits_of_others();
  int64_t commits_heard() { return commits_of_others(); }  // it asks nobody
  // By whose tables the functions go that SQLite calls now. Null for the store itself.
  FileAtWork* file_at_work() const { return cache_.results.at_work; }
  // Another number whenever tables were made, changed or dropped. -1 when nobody can know.
  int64_t version_of_tables();
  // The same for those of this session alone, which no version tells of.
  int64_t temporary_changes() const { return cache_.results.temporary_changes; }
  // Results that are being read hold the file as of their beginning, and so would all that is asked
  // beside them, for as long as one of them is open. To be called before something new is asked:
  // once others have written, the rest of these results is put aside.
  void see_others();
  // Tables may be others again, with a number that was seen before: after a rollback.
  void distrust_tables() {
    schema_version_ = -1;
    cache_.distrust();
    ++cache_.results.changes;
    ++cache_.results.changes_of_tables;
    if (in_transaction()) cache_.results.lose();
  }
  // --- Failures ---
  // The last one: SQLite's number, and its text with the reason where the file has one.
  int number() const;
  std::u16string message() const;
  // The first one that nobody has asked about (Results::note), which comes before the last.
  bool has_failure() const { return cache_.results.has_failure(); }
  Failure take_failure();
  void note(Failure failure) { cache_.results.note(std::move(failure)); }
  // For one that changes nothing.
  void forget_failure() { cache_.results.take_failure(); }

  // --- The end of a transaction ---
  // Undoes what is open. Where even that fails nothing goes on in it, and it is to be tried again:
  // until then has_lost_transaction().
  void roll_back();
  void hear_rollback() { cache_.results.hear_rollback(database_); }
  bool has_lost_transaction() const { return cache_.results.has_lost_transaction(); }
  void lose_transaction() { cache_.results.lose_transaction(); }
  bool take_doubt() { return false; }  // whether something was committed: it always tells
  const Failure& loss() const { return cache_.results.loss(); }

  // The id of the row that was inserted last.
  int64_t last_id() const { return sqlite3_last_insert_rowid(database_); }
  // The rows that the last statement has changed, and all since the file was opened, with those of
  // triggers.
  int64_t num_changed() const { return sqlite3_changes64(database_); }
  int64_t num_changed_ever() const { return sqlite3_total_changes64(database_); }
  // Does SQLite count the ids of a table by this column?
  struct KeyColumn {
    int is_key = 0, counts = 0;
  };
  KeyColumn key_column(std::u16string_view table, std::u16string_view column) const;
  // The right to write is waited for with all who want it at this door, and not at all after
  // wait_for_nobody().
  void wait_at(Door& door_of_writers, LogDoor& door_of_readers) {
    queue_.stand_at(&door_of_writers);
    long_log_.stand_at(&door_of_readers);
  }
  void wait_for_nobody();
  // Runs what this session waits for no longer than that.
  template <class Work>
  auto waiting_at_most(std::chrono::milliseconds longest, Work&& work) {
    struct Patience {
      Queue& queue;
      ~Patience() { queue.wait_at_most(Queue::kLongest); }
    } const patience{queue_};
    queue_.wait_at_most(longest);
    return work();
  }
  // Within a transaction that has the right to write.
  bool is_writing() const { return sqlite3_txn_state(database_, "main") == SQLITE_TXN_WRITE; }
  bool in_transaction() const { return !sqlite3_get_autocommit(database_); }
  bool is_read_only() const {
    return is_folder_closed_ || sqlite3_db_readonly(database_, "main") == 1;
  }

 private:
  bool doubt_log(const std::string& store);
  bool leave_log();
  bool prepare_writing();
  void notice_log();
  void begin_log_for_writer();
  void limit_memory();
  void notice_attached_tables(const Prepared& statement);
  static int begin_commit(void* self);
  static int end_commit(void* self, sqlite3* database, const char* name, int pages);
  void wait_in_queue();
  void watch_client();
  // The head of the log's index, which all processes share (https://sqlite.org/walformat.html):
  // with its checksums it is another one after each commit. All 0 when nobody can know.
  using LogHead = std::array<uint32_t, 12>;
  LogHead log_head() const;
  const volatile uint32_t* log_index() const;
  void follow_own_commit();

  std::function<bool()> has_client_;
  std::string path_;
  OpenFile file_;
  PageMemory pages_;
  int64_t memory_limit_ = 0;                               // as it was set last, in SQLite's way
  bool is_inherited_ = false;                              // see open_files.h
  bool is_log_doubtful_ = false, is_log_foreign_ = false;  // see left_log.h
  Failure why_log_stays_;                                  // where it can't be, see log_place.h
  // A file of other programs keeps their journal until somebody writes here: in a folder that they
  // may not write to they could not read one with a log any more.
  bool is_foreign_ = false;
  bool is_folder_closed_ = false;  // no file can be made beside the store
  sqlite3* database_ = nullptr;
  sqlite3_file* main_file_ = nullptr;  // SQLite's own, for as long as the database is open
  // Stays where it is while the file has a log. To ask for it each time takes a lock that all
  // sessions of the process share.
  mutable const volatile uint32_t* log_index_ = nullptr;
  LongLog long_log_{file_, log_index_};
  Queue queue_;
  StatementCache cache_;
  Statement rollback_;  // before it is needed, when memory may have ended
  int64_t schema_version_ = -1, temporary_changes_ = 0;
  std::map<std::string, int64_t, std::less<>> attached_versions_;  // by their schemas
  uint32_t seen_commits_ = 0;  // by the results that are open, with those of this session
  int64_t committed_changes_ = 0;
  struct {
    LogHead head{};  // when this was asked last, see commits_of_others()
    int64_t version = -1;
  } others_;
  LogHead before_commit_{};
  Moment noticed_;  // moment_of_tables(), when tables were looked at last
  struct {
    Moment when;
    int64_t version = -1;
  } tables_;
  Moment now_;  // while everything is read as of one moment
  bool has_one_look_ = false;
  friend class OneLook;
  friend class OneCall;
  friend class AsSeen;
};

// While it lives, a call of the client is served.
class OneCall {
 public:
  explicit OneCall(Database& database) : database_(database) { database.file_.go_on(); }
  ~OneCall() {
    if (!database_.cache_.results.empty() || database_.in_transaction())
      database_.file_.leave_reading();
  }
  OneCall(const OneCall&) = delete;

 private:
  Database& database_;
};

// While it lives, everything is read as of one moment and the file is locked once, not for each
// question by itself.
class OneLook {
 public:
  explicit OneLook(Database& database) : database_(database) {
    if (database.in_transaction()) return;
    end_ = database.prepare("COMMIT");  // before it is needed, when memory may have ended
    if (!end_.ok() || !database.prepare("BEGIN").run()) end_ = {};
    database.has_one_look_ = end_.ok();
    database.now_ = {};
  }
  ~OneLook() {
    if (!end_.ok()) return;
    database_.has_one_look_ = false;
    if (!end_.run()) database_.roll_back();
  }
  OneLook(const OneLook&) = delete;

 private:
  Database& database_;
  Statement end_;
};

// See Session::despite_changes().
class AsSeen {
 public:
  explicit AsSeen(Database& database) : tables_(database.cache_.results) {}
  bool is_outdated() const { return tables_.is_outdated(); }

 private:
  const Results::AsSeen tables_;
};

// See Session::on_trust(). SQLite tells without a trip whether tables have changed.
struct Trust {
  explicit Trust(Database&) {}
  bool holds() const { return true; }
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_DATABASE_H_
