#include "server/sqlite/database/database.h"

#include <pwd.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <system_error>
#include <thread>
#include <utility>

namespace kob::sqlite {
namespace {

// SQLite can't read a file in WAL mode where it can't write beside it, unless it is told that the
// file never changes. On a read-only medium that holds, when no log is left that belongs to it.
bool is_on_read_only_medium(const std::string& path) {
  struct statvfs medium {};
  return statvfs(path.c_str(), &medium) == 0 && (medium.f_flag & ST_RDONLY) != 0 &&
         access((path + "-wal").c_str(), F_OK) != 0;
}

std::string unchanging(const std::string& path) {
  std::string uri = "file:";
  for (const char c : path) {
    switch (c) {
      case '%':
        uri += "%25";
        break;
      case '?':
        uri += "%3f";
        break;
      case '#':
        uri += "%23";
        break;
      default:
        uri += c;
    }
  }
  return uri + "?immutable=1";
}

// A file that was removed or replaced still takes rows, which nobody will ever see.
int has_moved(sqlite3* database) {
  int has_moved = 0;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_HAS_MOVED, &has_moved);
  return has_moved;
}

std::string owner_of(const std::string& path) {
  struct stat file {};
  if (stat(path.c_str(), &file) != 0) return {};
  char buffer[4096];
  passwd entry{}, *found = nullptr;
  getpwuid_r(file.st_uid, &entry, buffer, sizeof buffer, &found);
  return found ? found->pw_name : std::to_string(file.st_uid);
}

// What keeps a user from writing a store, though he may write the file itself.
std::string why_read_only(const std::string& path) {
  for (const char* ending : {"-wal", "-shm"}) {
    const std::string beside = path + ending;
    if (access(beside.c_str(), F_OK) == 0 && access(beside.c_str(), W_OK) != 0) {
      return beside + " belongs to " + owner_of(beside) + " and can't be written";
    }
  }
  const std::string folder = std::filesystem::path(path).parent_path();
  if (access(folder.empty() ? "." : folder.c_str(), W_OK) == 0) return {};
  return "the folder of " + path +
         " can't be written, which the file needs. As long as nobody writes it, it can be read as "
         "kob:sqlite:file:" +
         path + "?immutable=1";
}

// Why a store can't be opened. Its file may be there, and what SQLite needs beside it can't be
// made, as in /proc.
std::string why_closed(const std::string& path, int reason) {
  if (!reason) return path;
  if (reason == ENOENT && access(path.c_str(), F_OK) == 0)
    return path + ": no other file can be made beside it";
  return path + ": " + std::generic_category().message(reason);
}

bool is_device(const std::string& path) {
  struct stat file {};
  return stat(path.c_str(), &file) == 0 && !S_ISREG(file.st_mode);
}

bool is_full(sqlite3* database) {
  const int reason = sqlite3_system_errno(database);
  return reason == ENOSPC || reason == EDQUOT;
}

constexpr int kBusyMilliseconds = 10'000;

// Whoever begins a store has read its file already, and two who do it at once would wait for each
// other. So SQLite gives up here at once, whatever its timeout is.
bool begin_log(Database& database) {
  using std::chrono::steady_clock;
  const auto end = steady_clock::now() + std::chrono::milliseconds(kBusyMilliseconds);
  while (!database.run("PRAGMA journal_mode = WAL")) {
    const bool is_busy = (sqlite3_errcode(database.get()) & 0xff) == SQLITE_BUSY;
    if (!is_busy || steady_clock::now() > end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  return true;
}

}  // namespace

Database::~Database() {
  cache_.clear();
  // Statements that are still open must not keep the file.
  sqlite3_close_v2(database_);
}

bool Database::open(const std::string& path) {
  path_ = path;
  const std::string uri = is_on_read_only_medium(path) ? unchanging(path) : path;
  if (sqlite3_open_v2(
          uri.c_str(), &database_,
          SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX | SQLITE_OPEN_URI,
          nullptr)) {
    return false;
  }
  is_inherited_ = !file_.enter(sqlite3_db_filename(database_, "main"));
  if (is_inherited_) return false;
  sqlite3_commit_hook(database_, begin_commit, this);
  sqlite3_busy_timeout(database_, kBusyMilliseconds);
  // Otherwise a misspelt column in quotes is a text, and a condition with it holds for every row.
  sqlite3_db_config(database_, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
  sqlite3_db_config(database_, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
  // The first statement that reads the file also finds out whether it is a database.
  if (!run("SELECT count(*) FROM sqlite_master")) return false;
  if (!is_read_only() && !prepare_writing()) return false;
  Statement mode = prepare("PRAGMA journal_mode");
  cache_.results.has_log = mode.step() && mode.text(0) == u"wal";
  return true;
}

bool Database::prepare_writing() {
  // What was committed survives the end of the process and of the machine.
  // Windows of a map come one beside the other, and their pages are the same again and again. This
  // is a limit in KB, not what is taken.
  run("PRAGMA cache_size = -64000");
  return begin_log(*this) && run("PRAGMA synchronous = FULL") && run("PRAGMA foreign_keys = ON");
}

Moment Database::moment() {
  int64_t& own = cache_.results.changes;
  if (has_one_look_ && now_.own == own) return now_;
  Statement others = prepare("PRAGMA data_version");  // of what others have committed
  if (!others.step()) ++own;                          // nobody can know
  return now_ = {others.number(0), own};
}

// Of all processes. No function of SQLite tells it while a result is open, but it stands in the
// index of the log, which they share, in bytes 8 to 11 (https://sqlite.org/walformat.html).
uint32_t Database::num_commits() const {
  sqlite3_file* file = nullptr;
  volatile void* index = nullptr;
  constexpr int kPartSize = 32768;
  if (!cache_.results.has_log ||
      sqlite3_file_control(database_, "main", SQLITE_FCNTL_FILE_POINTER, &file) ||
      file->pMethods->xShmMap(file, 0, kPartSize, 0, &index) || !index) {
    return 0;
  }
  return static_cast<volatile uint32_t*>(index)[2];
}

int Database::begin_commit(void* self) {
  Database& database = *static_cast<Database*>(self);
  // Nobody else can write now. What this session writes, its results see or are put aside for.
  const int64_t changes = database.num_changed_ever();
  const bool has_changed = std::exchange(database.committed_changes_, changes) != changes;
  if (database.is_writing()) database.seen_commits_ = database.num_commits() + has_changed;
  return has_moved(database.get());
}

void Database::see_others() {
  if (in_transaction()) return;  // which has one look at all
  const uint32_t commits = num_commits();
  Results& results = cache_.results;
  if (!results.empty() && commits != seen_commits_) results.put_aside();
  if (results.empty()) seen_commits_ = commits;
}

void Database::notice_changed_tables() {
  const Moment now = moment();
  if (std::exchange(noticed_, now) == now) return;
  Statement row = prepare("PRAGMA schema_version");
  const int64_t version = row.step() ? row.number(0) : -1;
  row = {};
  if (std::exchange(schema_version_, version) == version) return;
  cache_.clear();
  ++cache_.results.schema;
  // SQLite prepares with the tables that it knows, and compares them with the file only when a
  // statement runs.
  prepare("SELECT 1 FROM sqlite_schema LIMIT 1").step();
}

bool Database::run(const char* sql) {
  // One by one, so that results that are being read are put aside where they must be.
  for (std::string_view rest = sql;;) {
    rest.remove_prefix(std::min(rest.find_first_not_of("; \n"), rest.size()));
    Statement first = prepare(rest);
    if (!first.ok()) return first.code() == SQLITE_OK;  // nothing is left
    if (!first.run()) return false;
    rest.remove_prefix(std::strlen(sqlite3_sql(first.get())));
  }
}

Database::KeyColumn Database::key_column(std::u16string_view table,
                                         std::u16string_view column) const {
  KeyColumn key;
  sqlite3_table_column_metadata(database_, "main", to_utf8(table).c_str(), to_utf8(column).c_str(),
                                nullptr, nullptr, nullptr, &key.is_key, &key.counts);
  return key;
}

int Database::number() const {
  if (!database_) return SQLITE_NOMEM;
  if (is_inherited_) return SQLITE_CANTOPEN;
  const int number = sqlite3_extended_errcode(database_);
  return (number & 0xff) == SQLITE_IOERR && is_full(database_) ? SQLITE_FULL : number;
}

std::u16string Database::message() const {
  const int code = number();
  if (code == SQLITE_NOMEM) return u"out of memory";
  const std::string reason = this->reason();
  const std::u16string text = code == SQLITE_FULL ? u"the disk is full"
                              : is_inherited_
                                  ? from_utf8(sqlite3_errstr(code))  // SQLite itself has opened it
                                  : static_cast<const char16_t*>(sqlite3_errmsg16(database_));
  return reason.empty() ? text : text + u": " + from_utf8(reason);
}

// Behind SQLite's text, which says what failed but not why. Empty when there is nothing to add.
std::string Database::reason() const {
  if (is_inherited_) {
    return path_ + " was open in the process that forked this one; close it before the fork";
  }
  const int code = number();
  if (code == SQLITE_CONSTRAINT_COMMITHOOK) {
    return path_ + " was removed or replaced while it was open, and takes no rows any more";
  }
  const int reason = sqlite3_system_errno(database_);
  switch (code & 0xff) {
    case SQLITE_IOERR:
      return is_device(path_) ? path_ + " is no file" : "";
    case SQLITE_CANTOPEN:
      // A file that was to be attached is named by SQLite.
      return std::strcmp(sqlite3_errmsg(database_), sqlite3_errstr(code)) == 0
                 ? why_closed(path_, reason)
                 : "";
    case SQLITE_READONLY:
      return why_read_only(sqlite3_db_filename(database_, "main"));  // the path may be a URI
    default:
      return {};
  }
}

}  // namespace kob::sqlite
