/*
 * Registers a copy of SQLite's default VFS that has its own way to open files and to tell the
 * time. Statement journals go to open_statement_journal; other files pass why_refused first, then
 * the usual xOpen, and a store is then made ready for its locks and log. A refusal leaves its
 * number in errno, and why_not_opened puts such a number into words. While a store is open,
 * removed_file tells whether it or its log has gone from its path.
 */
#include "own/database/store_files.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cctype>
#include <cerrno>
#include <new>
#include <string_view>

#include "own/database/beside_store.h"
#include "own/database/closed_folder.h"
#include "own/database/kept_locks.h"
#include "own/database/lasting_locks.h"
#include "own/database/left_log.h"
#include "own/database/log_place.h"
#include "own/database/statement_journal.h"

namespace kob::store {
namespace {

// Borrowed from errno so that a reason can travel there. They must differ from each other and from
// ELOOP, kIsLost and kLacksLocks, since why_not_opened tells reasons apart by number alone.
constexpr int kIsNoJournal = EBADMSG, kIsLeft = ENOTEMPTY, kIsMounted = EXDEV;

sqlite3_vfs* usual() {
  static sqlite3_vfs* const files = sqlite3_vfs_find(nullptr);
  return files;
}

// The journal of a transaction in several databases tells the name of the file that they share, and
// SQLite deletes that once they are whole again. It makes them as "STORE-mj0123456789".
bool is_shared_journal(std::string_view name) {
  constexpr std::string_view kMark = "-mj";
  constexpr size_t kDigits = 9;
  // A shorter name would make the subtractions below wrap around.
  if (name.size() < kMark.size() + kDigits) return false;
  const std::string_view digits = name.substr(name.size() - kDigits);
  // Of "a.db-mj00C1F29A7" the last nine are hexadecimal digits, and "a.db-mj" before them ends
  // with the mark.
  return name.substr(0, name.size() - kDigits).ends_with(kMark) &&
         std::ranges::all_of(digits, [](unsigned char c) { return std::isxdigit(c) != 0; });
}

// As a container gets it that was given the file, not its folder. The log of others is not there,
// and they would not see this one.
bool is_mounted_alone(const char* store) {
  struct statx file {};
  // A store that can't be written, or isn't there yet, does not count. Where the kernel doesn't
  // report mount roots the bit is 0, and the file passes as well.
  return access(store, W_OK) == 0 && statx(AT_FDCWD, store, 0, STATX_TYPE, &file) == 0 &&
         S_ISREG(file.stx_mode) && file.stx_attributes & STATX_ATTR_MOUNT_ROOT;
}

// 0, or the system's number for the reason.
int why_refused(const char* name, int flags) {
  // This comes first because the checks below read the name.
  if (!name) return 0;  // a temporary one
  if (flags & SQLITE_OPEN_SUPER_JOURNAL && !is_shared_journal(name)) return kIsNoJournal;
  // Locks are worth nothing without their file (lock_table.h).
  if (flags & SQLITE_OPEN_MAIN_DB && !std::string_view(name).ends_with("-locks") &&
      left_without_store(name))
    return kIsLeft;
  if (flags & SQLITE_OPEN_MAIN_DB && is_mounted_alone(name)) return kIsMounted;
  // SQLite finds the store's file object from the name of its log, which works only with the very
  // pointer that it gave to xOpen.
  if (flags & SQLITE_OPEN_WAL && is_log_lost(sqlite3_database_file_object(name))) return kIsLost;
  constexpr int kBeside = SQLITE_OPEN_MAIN_JOURNAL | SQLITE_OPEN_SUPER_JOURNAL | SQLITE_OPEN_WAL;
  // The usual VFS opens "-shm" by itself, not through xOpen, so it is checked when the store is
  // opened. Journals and logs are checked under their own names.
  const bool is_free = flags & SQLITE_OPEN_MAIN_DB ? is_free_beside(std::string(name) + "-shm")
                       : flags & kBeside           ? is_free_beside(name)
                                                   : true;
  return is_free ? 0 : ELOOP;
}

int try_to_open(const char* name, sqlite3_file* file, int flags, int* opened) {
  const int reason = why_refused(name, flags);
  if (reason) {
    file->pMethods = nullptr;  // there is nothing to close
    errno = reason;
    return SQLITE_CANTOPEN;
  }
  if (flags & SQLITE_OPEN_MAIN_DB && flags & SQLITE_OPEN_READWRITE)
    for (const char* ending : {"-wal", "-shm"}) share_beside(std::string(name) + ending, name);
  const bool is_store = name && flags & SQLITE_OPEN_MAIN_DB;
  // What may throw belongs before xOpen: open_file answers bad_alloc by clearing pMethods, which
  // would leave an open file unclosed.
  const bool can_have_log = !is_store || why_no_log(name).empty();
  const int result = usual()->xOpen(usual(), name, file, flags, opened);
  if (result != SQLITE_OK) return result;
  // note_log() looks up the inode by path, so the log must exist by now.
  if (flags & SQLITE_OPEN_WAL)
    if (UsedLog* const log = log_of(sqlite3_database_file_object(name))) log->note_log();
  if (!is_store) return SQLITE_OK;
  // An immutable store skips the step for closed folders, and only a store that can have no log
  // needs keep_from_log().
  const bool is_ready =
      (sqlite3_uri_boolean(name, "immutable", 0) || read_in_closed_folder(file, name)) &&
      (can_have_log || keep_from_log(file));
  if (!is_ready) {
    // The usual xOpen has succeeded, so the file is closed here; without methods SQLite won't
    // close it a second time.
    file->pMethods->xClose(file);
    file->pMethods = nullptr;
    return SQLITE_NOMEM;
  }
  if (can_have_log) keep_locks(file, name);
  return SQLITE_OK;
}

int open_file(sqlite3_vfs*, const char* name, sqlite3_file* file, int flags, int* opened) {
  // The journal gets the usual VFS, not this one: its temporary file is opened with the same flags
  // and would otherwise come back here as another journal in memory.
  if (flags & SQLITE_OPEN_SUBJOURNAL) return open_statement_journal(usual(), file, flags);
  try {
    return try_to_open(name, file, flags, opened);
  } catch (const std::bad_alloc&) {  // must not pass through SQLite. The file is not open yet
    file->pMethods = nullptr;
    return SQLITE_NOMEM;
  }
}

// One function for all threads, which may be set while others ask for the time.
std::atomic<int64_t (*)()> moment_at_work = nullptr;

int tell_time(sqlite3_vfs*, sqlite3_int64* now) {
  // Read once, so that the pointer tested is the one called.
  int64_t (*const moment)() = moment_at_work;
  *now = moment ? moment() : 0;
  return *now ? SQLITE_OK : usual()->xCurrentTimeInt64(usual(), now);
}

}  // namespace

void tell_time_by(int64_t (*moment)()) {
  moment_at_work = moment;
}

const char* store_files() {
  static const char* const name = [] {
    prepare_lasting_locks(usual());
    // SQLite keeps a pointer to this, so it must last as long as the process. Methods not replaced
    // below stay the usual ones.
    static sqlite3_vfs files = *usual();
    files.zName = "kob-store";
    files.pNext = nullptr;
    // SQLite allots this many bytes for each file, and the usual xOpen builds its object in them,
    // so it can't be less than before.
    files.szOsFile = with_room_for_closed_folder(files.szOsFile);
    files.xOpen = open_file;
    files.xCurrentTimeInt64 = tell_time;
    // 0: not the default, so databases opened without this name keep the usual VFS.
    sqlite3_vfs_register(&files, 0);
    return files.zName;
  }();
  return name;
}

const char* removed_file(sqlite3* database) {
  // Stays 0 if the VFS can't tell, and then only the log is looked at.
  int has_moved = 0;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_HAS_MOVED, &has_moved);
  if (has_moved) return sqlite3_db_filename(database, "main");
  sqlite3_file* store = nullptr;
  sqlite3_file_control(database, "main", SQLITE_FCNTL_FILE_POINTER, &store);
  const UsedLog* const log = log_of(store);
  // The path belongs to the UsedLog, as the one above does to the database, so copy it before
  // closing.
  return log ? log->removed() : nullptr;
}

std::string why_not_opened(const std::string& store, int reason) {
  if (reason == kIsNoJournal)
    return store + "-journal would have a file deleted that is no journal";
  // Looked up again for its ending. If the file has gone since, no branch below fits and the
  // answer is empty.
  if (const char* const left = reason == kIsLeft ? left_without_store(store) : nullptr)
    return store + " is not there, but " + store + left +
           " has rows of it. If the store has another name now, give that file the same one, "
           "with " +
           left +
           " behind it, unless rows were written there since: it would take their place; remove it "
           "when nobody needs the rows";
  if (reason == kIsMounted)
    return store + " is mounted by itself, without the log beside it: mount its folder";
  if (reason == kIsLost)
    return store + "-wal or " + store +
           "-shm was removed while the store was open, or others have it open by another folder, "
           "where its log is. Once all of them have closed it, it has what was written before a "
           "removal, unless another program has written there since";
  if (reason == kLacksLocks)
    return store +
           " is open by SQLite itself in this process, which has no locks there: close it before a "
           "fork, and have no other part of the program read its files";
  // ELOOP doesn't say which file it was, so each is checked again, and the first that isn't free
  // is named. If all are free now, the answer is empty.
  for (const char* ending : {"-journal", "-wal", "-shm"})
    if (const std::string path = store + ending; reason == ELOOP && !is_free_beside(path))
      return path + " is a link, has another name, too, or is no file";
  return {};
}

}  // namespace kob::store
