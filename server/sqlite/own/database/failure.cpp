#include "own/database/failure.h"

#include <pwd.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string_view>

#include "base/system/system_reason.h"
#include "own/database/log_place.h"
#include "own/database/statement.h"
#include "own/database/store_files.h"

namespace kob::store {
namespace {

std::string owner_of(const std::string& path) {
  struct stat file {};
  if (stat(path.c_str(), &file) != 0) return {};
  char buffer[4096];
  passwd entry{}, *found = nullptr;
  getpwuid_r(file.st_uid, &entry, buffer, sizeof buffer, &found);
  return found ? found->pw_name : std::to_string(file.st_uid);
}

std::string folder_of(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  return folder.empty() ? "." : folder;
}

bool is_closed_to_user(const std::string& path) {
  return access(path.c_str(), F_OK) == 0 && access(path.c_str(), W_OK) != 0;
}

// What keeps a user from a store, who wants to write there, or only to read. SQLite makes the files
// beside it with the rights that it has itself: so those of the store come first.
std::string why_read_only(const std::string& path, bool writes) {
  const auto told = [](const std::string& file) {
    return file + " belongs to " + owner_of(file) + " and can't be written";
  };
  const std::string log = path + "-wal", index = path + "-shm";
  const bool is_log_closed = is_closed_to_user(log);
  if (is_log_closed || is_closed_to_user(index) || writes) {
    if (is_closed_to_user(path))
      return told(path) + ". A group that shares it needs the right: chmod g+w " + path;
    if (is_log_closed || is_closed_to_user(index))
      return told(is_log_closed ? log : index) +
             ". It gets the rights of the store when somebody who may write it closes that";
  }
  if (access(folder_of(path).c_str(), W_OK) == 0) return {};
  return "the folder of " + path + " can't be written, which the file needs";
}

// Why a store can't be opened. Its file may be there, and what SQLite needs beside it can't be
// made, as in /proc.
std::string why_closed(const std::string& path, int reason) {
  if (!reason) return path;
  if (reason == ENOENT && access(path.c_str(), F_OK) == 0)
    return path + ": no other file can be made beside it";
  if (const std::string why = why_not_opened(path, reason); !why.empty()) return why;
  // Where SQLite can't make a file it looks for one to read, and tells only what became of that.
  if (reason == ENOENT && access(folder_of(path).c_str(), W_OK) != 0) reason = errno;
  return path + ": " + system_reason(reason);
}

bool is_device(const std::string& path) {
  struct stat file {};
  return stat(path.c_str(), &file) == 0 && !S_ISREG(file.st_mode);
}

// While SQLite undoes a write that failed, errno becomes another one.
bool is_limited(sqlite3* database) {
  rlimit size{};
  return sqlite3_extended_errcode(database) == SQLITE_IOERR_WRITE &&
         getrlimit(RLIMIT_FSIZE, &size) == 0 && size.rlim_cur != RLIM_INFINITY;
}

// Whoever may not write more is no better off than with a full disk.
bool is_full(sqlite3* database) {
  const int reason = sqlite3_system_errno(database);
  return reason == ENOSPC || reason == EDQUOT || is_limited(database);
}

// The triggers of its tables need these.
bool calls_spatialite(std::string_view message) {
  return message == "no such function: GeometryConstraints" ||
         message == "no such function: RTreeAlign";
}

// The path is that of the store, if somebody has put the file back meanwhile.
std::string why_not_committed(sqlite3* database, const std::string& path) {
  const char* const removed = removed_file(database);
  const bool is_log = removed && std::string_view(removed) != sqlite3_db_filename(database, "main");
  return (removed ? removed : path) + " was removed or replaced while it was open, and " +
         (is_log ? "the store takes no rows until everybody has closed it"
                 : "takes no rows any more");
}

// That of a store whose views an earlier release has made (changed_names.h).
bool names_other_store(std::string_view message) {
  return message.starts_with("malformed database schema") &&
         message.ends_with("cannot reference objects in database main");
}

std::string reason_of(sqlite3* database, const std::string& path, int code) {
  if (names_other_store(sqlite3_errmsg(database)))
    return "connect to that store once, which makes its views anew, and then attach it";
  switch (code & 0xff) {
    case SQLITE_ERROR:
      return calls_spatialite(sqlite3_errmsg(database))
                 ? "that is SpatiaLite's, and the table takes rows once its library is loaded: "
                   "call GX_connection_load_extension with \"mod_spatialite\""
                 : "";
    case SQLITE_IOERR:
      if (code == SQLITE_IOERR_GETTEMPPATH)
        return "no folder for temporary files can be written, which a large change needs. The "
               "variable TMPDIR names one";
      return is_device(path) ? path + " is no file" : "";
    case SQLITE_CANTOPEN: {
      // A file that was to be attached is named by SQLite.
      if (std::strcmp(sqlite3_errmsg(database), sqlite3_errstr(code)) != 0) return "";
      const int reason = sqlite3_system_errno(database);
      const std::string why = why_not_readable(database);
      return why.empty() ? why_closed(path, reason) : why;
    }
    case SQLITE_READONLY: {
      const char* file = sqlite3_db_filename(database, "main");  // the path may be a URI
      return sqlite3_uri_boolean(file, "immutable", 0)
                 ? "it is open with ?immutable=1"
                 : why_read_only(file, code == SQLITE_READONLY);
    }
    case SQLITE_NOTADB:
      return path;
    default:
      return {};
  }
}

}  // namespace

int failure_number(sqlite3* database) {
  const int number = sqlite3_extended_errcode(database);
  return (number & 0xff) == SQLITE_IOERR && is_full(database) ? SQLITE_FULL : number;
}

Failure failure_of(sqlite3* database, const std::string& path) {
  Failure failure{failure_number(database), {}};
  if (failure.kind() == SQLITE_NOMEM) {
    failure.message = u"out of memory";
  } else if (failure.number == SQLITE_FULL) {
    // The log has each change before the file, and can't go there while the file can't grow.
    failure.message = is_limited(database)
                          ? u"the limit for the size of files is reached"
                          : u"the disk is full. Deleting rows needs room, too: remove other files";
  } else if (failure.number == SQLITE_CONSTRAINT_COMMITHOOK) {
    failure.message = from_utf8(why_not_committed(database, path));
  } else {
    const std::string reason = reason_of(database, path, failure.number);
    const auto* text = static_cast<const char16_t*>(sqlite3_errmsg16(database));
    failure.message = text ? text : u"out of memory";
    if (!reason.empty()) failure.message += u": " + from_utf8(reason);
  }
  return failure;
}

}  // namespace kob::store
