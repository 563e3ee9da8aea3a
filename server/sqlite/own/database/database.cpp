#include "own/database/database.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <thread>
#include <utility>

#include "own/database/kept_locks.h"
#include "own/database/left_log.h"
#include "own/database/log_place.h"
#include "own/database/store_files.h"

namespace kob::store {
namespace {

// SQLite takes this setting only before its first work in a process, so that a program which uses
// it by itself keeps its own.
[[maybe_unused]] const bool kIsSet = [] {
  // It counts the memory that it takes under one lock for all threads, and they would queue there
  // for each page.
  sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
  return true;
}();

// Whoever begins a store has read its file already, and two who do it at once would wait for each
// other. So SQLite gives up here at once, whatever its timeout is.
bool begin_log(Database& database) {
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + Queue::kLongest;
  while (!database.run("PRAGMA journal_mode = WAL")) {
    const bool is_busy = (sqlite3_errcode(database.get()) & 0xff) == SQLITE_BUSY;
    if (!is_busy || steady_clock::now() > end) return false;
    database.forget_failure();
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace

Database::~Database() {
  rollback_ = {};
  cache_.clear();
  // Statements that are still open must not keep the file.
  sqlite3_close_v2(database_);
}

bool Database::open(const std::string& path) {
  path_ = path;
  if (sqlite3_open_v2(
          path.c_str(), &database_,
          // Sessions that share pages, as a program may ask for, refuse each other's tables.
          SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_URI |
              SQLITE_OPEN_PRIVATECACHE,
          store_files())) {
    return false;
  }
  watch_client();
  const char* const store = sqlite3_db_filename(database_, "main");
  is_inherited_ = !file_.enter(store);
  if (is_inherited_ || (file_.is_first() && !doubt_log(store))) return false;
  if (!leave_log()) return false;
  sqlite3_commit_hook(database_, begin_commit, this);
  sqlite3_wal_hook(database_, end_commit, this);
  wait_in_queue();
  cache_.results.queue = &queue_;
  // Otherwise a misspelt column in quotes is a text, and a condition with it holds for every row.
  sqlite3_db_config(database_, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
  sqlite3_db_config(database_, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
  // Debian's SQLite lets any condition say where the code of a tokenizer lies, and runs that.
  sqlite3_db_config(database_, SQLITE_DBCONFIG_ENABLE_FTS3_TOKENIZER, 0, nullptr);
  // The first statement that reads the file also finds out whether it is a database.
  if (!run("SELECT count(*) FROM sqlite_master")) return false;
  if (!is_read_only() && !prepare_writing()) return false;
  notice_log();
  rollback_ = prepare("ROLLBACK");
  return rollback_.ok();
}

bool Database::doubt_log(const std::string& store) {
  if (!has_left_log(store)) return true;
  is_log_doubtful_ = true;
  sqlite3_db_config(database_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
  sqlite3_file* file = nullptr;
  sqlite3_file_control(database_, "main", SQLITE_FCNTL_FILE_POINTER, &file);
  is_log_foreign_ = file && !fits_left_log(store, file);
  return !is_log_foreign_;
}

// Somebody may have brought the store here from a place where it can have a log.
bool Database::leave_log() {
  const char* const store = sqlite3_db_filename(database_, "main");
  const bool is_read_as_it_is = store && sqlite3_uri_boolean(store, "immutable", 0);
  if (is_read_as_it_is && has_left_log(store)) {  // SQLite would leave its rows out
    const std::string path(store);
    why_log_stays_ = {SQLITE_CANTOPEN,
                      from_utf8(path + "-wal has rows that ?immutable=1 leaves out: copy it with " +
                                path + " to a folder that can be written")};
    return false;
  }
  if (is_read_as_it_is || why_not_readable(database_).empty()) return true;
  why_log_stays_ = end_log(path_, store, is_log_doubtful_);
  return !why_log_stays_;
}

void Database::trust_log() {
  if (std::exchange(is_log_doubtful_, false))
    sqlite3_db_config(database_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 0, nullptr);
  cache_.results.long_log = &long_log_;
}

void Database::work_while(std::function<bool()> has_client) {
  has_client_ = std::move(has_client);
  if (database_) watch_client();
}

void Database::watch_client() {
  constexpr int kSteps = 100'000;  // some milliseconds
  const auto ends = [](void* self) { return int{!static_cast<Database*>(self)->has_client_()}; };
  sqlite3_progress_handler(database_, has_client_ ? kSteps : 0, ends, this);  // 0: never
}

void Database::notice_log() {
  log_index_ = nullptr;
  Statement mode = prepare("PRAGMA journal_mode");
  cache_.results.has_log = sqlite3_file_control(database_, "main", SQLITE_FCNTL_FILE_POINTER,
                                                &main_file_) == SQLITE_OK &&
                           mode.step() && mode.text(0) == u"wal";
}

// Somebody who reads may stand in the way, also this session. Then the next one who writes tries
// again.
void Database::begin_log_for_writer() {
  if (in_transaction()) return;
  is_foreign_ = false;  // for the statements here
  is_foreign_ = !run("PRAGMA journal_mode = WAL");
  if (is_foreign_) forget_failure();
  notice_log();
}

bool Database::prepare_writing() {
  limit_memory();
  Statement others = prepare(
      "SELECT NOT EXISTS (SELECT 1 FROM sqlite_schema WHERE name GLOB 'kob_*') WHERE EXISTS "
      "(SELECT "
      "1 FROM sqlite_schema)");
  const bool has_tables = others.step();
  is_foreign_ = has_tables && others.number(0);
  others.reset();
  if (!is_foreign_ && !begin_log(*this)) {
    // Whoever can't make a journal beside the store can still read it.
    is_folder_closed_ = has_tables && number() == SQLITE_READONLY_DIRECTORY;
    if (is_folder_closed_) forget_failure();
    return is_folder_closed_;
  }
  // What was committed survives the end of the process and of the machine. Where there is no log,
  // that takes more than FULL: the journal must be gone from its folder.
  return run("PRAGMA synchronous = EXTRA") && run("PRAGMA foreign_keys = ON") &&
         // A log that was long gives its room back, also when SQLite itself begins it anew.
         run("PRAGMA journal_size_limit = 16000000");
}

void Database::limit_memory() {
  const int64_t limit = -PageMemory::share(), before = std::exchange(memory_limit_, limit);
  if (before == limit) return;
  Statement present = prepare("PRAGMA cache_size");
  const bool is_clients = before && present.step() && present.number(0) != before;
  present.reset();
  if (!is_clients) run(("PRAGMA cache_size = " + std::to_string(limit)).c_str());
}

// SQLite tells it by a statement, which locks the file. That can be spared as long as nobody at all
// has committed.
int64_t Database::commits_of_others() {
  if (has_one_look_ && now_.others >= 0) return now_.others;
  const LogHead head = log_head();
  const bool is_known = head != LogHead{};
  if (is_known && others_.head == head) return others_.version;
  // Who reads as of an earlier moment is told what there was then.
  const bool sees_all = sqlite3_txn_state(database_, "main") != SQLITE_TXN_READ;
  Statement others = prepare("PRAGMA data_version");
  const int64_t version = others.step() ? others.number(0) : -1;
  if (is_known && sees_all && version >= 0 && log_head() == head) others_ = {head, version};
  return version;
}

int64_t Database::version_of_tables() {
  const Moment now = moment_of_tables();
  if (tables_.version >= 0 && tables_.when == now) return tables_.version;
  Statement schema = prepare("PRAGMA schema_version");
  tables_ = {now, schema.step() ? schema.number(0) : -1};
  return tables_.version;
}

Moment Database::moment() {
  int64_t& own = cache_.results.changes;
  if (has_one_look_ && now_.own == own) return now_;
  const int64_t others = commits_of_others();
  if (others < 0) ++own;
  return now_ = {others, own};
}

Moment Database::moment_of_tables() {
  const int64_t others = moment().others;
  int64_t& own = cache_.results.changes_of_tables;
  if (others < 0) ++own;
  return {others, own};
}

const volatile uint32_t* Database::log_index() const {
  if (!cache_.results.has_log) return log_index_ = nullptr;
  constexpr int kPartSize = 32768;
  volatile void* index = nullptr;
  // Before SQLite itself works there, nothing would keep others from removing it.
  const UsedLog* const log = log_index_ ? nullptr : log_of(main_file_);
  if (log && log->is_used() && !main_file_->pMethods->xShmMap(main_file_, 0, kPartSize, 0, &index))
    log_index_ = static_cast<volatile uint32_t*>(index);
  return log_index_;
}

Database::LogHead Database::log_head() const {
  LogHead head{};
  if (const volatile uint32_t* index = log_index())
    for (size_t i = 0; i < head.size(); ++i) head[i] = index[i];
  return head;
}

// Of all processes. No function of SQLite tells it while a result is open, but it stands in the
// head, in bytes 8 to 11.
uint32_t Database::num_commits() const {
  const volatile uint32_t* index = log_index();
  return index ? index[2] : 0;
}

int Database::begin_commit(void* self) {
  Database& database = *static_cast<Database*>(self);
  // Nobody else can write now. What this session writes, its results see or are put aside for.
  const int64_t changes = database.num_changed_ever();
  const bool has_changed = std::exchange(database.committed_changes_, changes) != changes;
  if (database.is_writing()) {
    database.before_commit_ = database.log_head();
    database.seen_commits_ = database.before_commit_[2] + has_changed;
  }
  return removed_file(database.get()) != nullptr;
}

// With one commit more than before there was only this one: others have still done what they had.
void Database::follow_own_commit() {
  const LogHead now = log_head();
  if (others_.head == before_commit_ && now[2] == before_commit_[2] + 1) others_.head = now;
}

// Behind a commit that finds a thousand pages in the log, these are written into the store. While
// somebody reads who was there before, some of it has to stay, and nobody waits for him. Once all
// is written only requests can be in the way that have just begun.
int Database::end_commit(void* self, sqlite3* database, const char* name, int pages) {
  constexpr int kToWrite = 1000, kLong = 4000, kPatience = 50;  // milliseconds
  Database& session = *static_cast<Database*>(self);
  if (std::string_view(name) == "main") session.follow_own_commit();
  if (pages < kToWrite || session.is_log_doubtful_) return SQLITE_OK;
  // A client who has said how long he waits for others keeps that.
  if (!write_log(database, name) || pages < kLong || !session.cache_.results.queue)
    return SQLITE_OK;
  sqlite3_busy_timeout(database, kPatience);
  begin_log_anew(database, name);
  session.wait_in_queue();
  return SQLITE_OK;  // whatever came of it, the rows are committed
}

void Database::wait_in_queue() {
  // Who frees the connection waits until the call that is here has ended.
  const auto wait = [](void* self, int times) {
    Database& database = *static_cast<Database*>(self);
    return int{(!database.has_client_ || database.has_client_()) && database.queue_.wait(times)};
  };
  sqlite3_busy_handler(database_, wait, this);
}

void Database::see_others() {
  if (in_transaction()) return;  // which has one look at all
  const uint32_t commits = num_commits();
  Results& results = cache_.results;
  if (!results.empty() && commits != seen_commits_) results.put_aside();
  if (results.empty()) seen_commits_ = commits;
}

void Database::notice_changed_tables() {
  limit_memory();
  const Moment now = moment_of_tables();
  if (std::exchange(noticed_, now) == now) return;
  const int64_t version = version_of_tables(), temporary = cache_.results.temporary_changes;
  const bool is_same = std::exchange(schema_version_, version) == version;
  if (std::exchange(temporary_changes_, temporary) == temporary && is_same) return;
  cache_.clear();
  ++cache_.results.schema;
  // SQLite prepares with the tables that it knows, and compares them with the file only when a
  // statement runs.
  prepare("SELECT 1 FROM sqlite_schema LIMIT 1").step();
}

// No moment tells what others do to the tables of a file that a client has attached. So whoever
// names one asks each time, also behind ATTACH, when nobody has looked yet.
void Database::notice_attached_tables(const Prepared& statement) {
  constexpr int kFirst = 2;  // behind "main" and "temp"
  for (int i = kFirst; const char* schema = sqlite3_db_name(database_, i); ++i) {
    if (std::ranges::find(statement.tables, schema, &FoundTable::schema) == statement.tables.end())
      continue;
    const std::string file = quoted(from_utf8(schema));
    Statement question = prepare("PRAGMA " + file + ".schema_version");
    // For who writes there for long the statement itself waits, and then sees what he has changed.
    constexpr std::chrono::milliseconds kShort{500};
    const bool had_failed = has_failure();
    if (!waiting_at_most(kShort, [&] { return question.step(); })) {
      if (!had_failed) forget_failure();
      continue;
    }
    const int64_t version = question.number(0);
    question.reset();
    if (std::exchange(attached_versions_[schema], version) == version) continue;
    ++cache_.results.schema;
    prepare("SELECT 1 FROM " + file + ".sqlite_schema LIMIT 1").step();  // as above
  }
}

bool Database::has_outdated_words(const Statement& statement) {
  notice_changed_tables();
  notice_attached_tables(statement.prepared());
  return !cache_.is_right(database_, statement.prepared());
}

bool Database::run(const char* sql) {
  if (is_foreign_ && std::string_view(sql) == kBegin) begin_log_for_writer();
  // One by one, so that results that are being read are put aside where they must be.
  for (std::string_view rest = sql;;) {
    rest.remove_prefix(std::min(rest.find_first_not_of("; \n"), rest.size()));
    // To prepare nothing takes memory, too, and what was run is done.
    if (rest.empty()) return true;
    Statement first = prepare(rest);
    if (!first.ok()) return first.code() == SQLITE_OK;  // a comment
    if (first.num_markers()) {  // SQLite would take NULL, with which anything may be changed
      note({kNotBound, u"a marker can have no value here"});
      return false;
    }
    if (!first.run()) return false;
    rest.remove_prefix(std::strlen(first.sql()));
  }
}

Database::KeyColumn Database::key_column(std::u16string_view table,
                                         std::u16string_view column) const {
  KeyColumn key;
  sqlite3_table_column_metadata(database_, "main", to_utf8(table).c_str(), to_utf8(column).c_str(),
                                nullptr, nullptr, nullptr, &key.is_key, &key.counts);
  return key;
}

// --- Failures

int Database::number() const {
  if (!database_) return SQLITE_NOMEM;
  if (is_log_foreign_) return SQLITE_CORRUPT;
  if (why_log_stays_) return why_log_stays_.number;
  return is_inherited_ ? SQLITE_CANTOPEN : failure_number(database_);
}

std::u16string Database::message() const {
  if (!database_) return u"out of memory";
  if (is_log_foreign_)
    return from_utf8(path_ + "-wal was not written for " + path_) + doubt(SQLITE_CORRUPT);
  if (why_log_stays_) return why_log_stays_.message + doubt(why_log_stays_.number);
  // SQLite itself has opened such a file.
  return is_inherited_ ? from_utf8(sqlite3_errstr(SQLITE_CANTOPEN) + (": " + path_) +
                                   " was open in the process that forked this one; close it "
                                   "before the fork")
                       : failure_of(database_, path_).message + doubt(number());
}

std::u16string Database::doubt(int number) const {
  const int kind = number & 0xff;
  if (!is_log_doubtful_ || (kind != SQLITE_CORRUPT && kind != SQLITE_NOTADB)) return {};
  return from_utf8(". If a backup has taken the place of the store, remove " + path_ + "-wal and " +
                   path_ + "-shm, which are not its own");
}

Failure Database::take_failure() {
  return has_failure() ? cache_.results.take_failure() : Failure{number(), message()};
}

void Database::wait_for_nobody() {
  sqlite3_busy_timeout(database_, 0);
  cache_.results.queue = nullptr;
}

void Database::roll_back() {
  if (!in_transaction()) return cache_.results.forget_loss();
  cache_.results.put_aside();  // whose functions run statements, which are refused behind this
  lose_transaction();
  rollback_.reset();
  rollback_.run();
}

}  // namespace kob::store
