/*
 * Opens and closes the file behind a GXS_ERRLOG. Opening creates the mutex, takes it, works out
 * folder and name from the arguments and the environment, opens the file, reads the mode and
 * writes a header. Having nowhere to write is no error: the call succeeds and leaves the file
 * null, so callers must look at the file too. Opening overwrites the file and mutex fields without
 * releasing them, so a log in use has to be closed first.
 */
#include "client/trace/error_log_file.h"

#include <strings.h>

#include <cstring>
#include <string>

#include "base/system/date.h"
#include "base/system/environment.h"
#include "base/system/path.h"
#include "client/trace/log_name.h"
#include "client/trace/output.h"
#include "client/trace/traced.h"

namespace kob::trace {
namespace {

constexpr size_t kMaxHome = 512, kMaxName = 128;

// Held while the log is opened, when it can be had at all.
class Lock {
 public:
  // Without a mutex this reports a failure on stderr and the opening goes on unlocked; a log
  // without a lock is preferred to none.
  explicit Lock(GXS_ERRLOG* log) : mutex_(log->mutex) {
    const int32_t status = mutex_ ? GXS_Mutex_Lock(mutex_) : GXE_FAILED;
    // An abandoned mutex is held too: its last owner ended without releasing it, and it must be
    // unlocked like another.
    taken_ = status == GXE_SUCCESS || status == GXS_MUTEX_ABANDONED;
    if (!taken_) print(stderr, "Unable to lock error log data mutex, error = %d\n", status);
  }
  ~Lock() { release(); }
  Lock(const Lock&) = delete;

  // Called by hand so that the caller learns the status, which the destructor can't pass on.
  // Clearing `taken_` first keeps the destructor from unlocking a second time.
  int32_t release() {
    if (!taken_) return GXE_SUCCESS;
    taken_ = false;
    const int32_t status = GXS_Mutex_UnLock(mutex_);
    if (status) print(stderr, "Unable to unlock error log data mutex, error = %d\n", status);
    return status;
  }

 private:
  GXS_Mutex* const mutex_;
  bool taken_;
};

struct Place {
  std::string folder, base;  // no base: nothing is to be opened
  log_name::Format format;
  bool is_shared = false;  // anybody may write into the folder
};

// These two names win over a file name in KOBSVRLOGLOC and are the only ones that may fall back to
// the temporary folder.
bool has_own_name(const std::string& name) {
  return name == "kob_setup.log" || name == "kob_repair.log";
}

std::string temporary_folder() {
  std::string folder = environment::get("TEMP").value_or("");
  if (folder.empty() || folder.size() >= kMaxHome) folder = "/tmp";
  // Leaves "/" alone, which would otherwise become empty. Without the separator at the end, the
  // last part of the path can be looked at below.
  if (folder.size() > 1 && path::is_separator(folder.back())) folder.pop_back();
  // Some programs get a temporary folder of their own, which goes when they end.
  const std::string last(path::file_name(folder));
  // Cuts off the last folder if its name begins so, in upper or lower case: "/tmp/zor12" becomes
  // "/tmp/", so the log outlives the program.
  if (strncasecmp(last.c_str(), "Zor", 3) == 0) folder.resize(folder.size() - last.size());
  return folder;
}

int32_t find_place(const char* home, const char* name, Place* place) {
  place->format = log_name::from_environment();
  if (place->format.form == log_name::kUnset) place->format.form = log_name::kPlain;
  // Too long a home or name leaves the base empty, which open() takes as nothing to do, not as an
  // error.
  if ((home && std::strlen(home) > kMaxHome) || (name && std::strlen(name) > kMaxName))
    return GXE_SUCCESS;
  if (home && name) {
    place->folder = path::join(home, "etc");
    place->base = name;
    place->format.form = log_name::kPlain;
    return GXE_SUCCESS;
  }
  const std::string wanted = name ? name : "";
  if (const auto location = environment::get("KOBSVRLOGLOC")) {
    if (int32_t status = log_name::split(*location, &place->folder, &place->base)) return status;
    // The given name replaces the one in the location for the two special logs, or if the location
    // names only a folder. If both are empty, no file is opened.
    if (has_own_name(wanted) || place->base.empty()) place->base = wanted;
    return GXE_SUCCESS;
  }
  if (has_own_name(wanted)) {
    place->folder = temporary_folder();
    place->is_shared = true;
    place->base = wanted;
  }
  return GXE_SUCCESS;
}

// Sets the switches afresh, so nothing remains from an earlier use of the struct. KOBVERBOSE
// counts by being there, whatever its value. Letters are case-sensitive and unknown ones are
// ignored: "EVg" gives error traces, verbose lines and UTC.
void read_mode(GXS_ERRLOG* log) {
  log->verbose = environment::get("KOBVERBOSE").has_value();
  log->timestamps = 1;
  log->trace_info = log->trace_error = log->trace_all = 0;
  log->prefixes &= ~GXS_ERRLOG_UTC;
  for (char letter : environment::get("KOBSVRLOGMODE").value_or("")) {
    if (letter == 'A') log->trace_all = 1;
    if (letter == 'E') log->trace_error = 1;
    if (letter == 'I') log->trace_info = 1;
    if (letter == 'V') log->verbose = 1;
    if (letter == 'g') log->prefixes |= GXS_ERRLOG_UTC;
  }
}

void write_header(const GXS_ERRLOG& log) {
  std::string mode;
  const auto add = [&](int32_t flag, const char* name) {
    if (flag) add_to(mode, name);
  };
  add(log.verbose, "Verbose");
  add(log.trace_info, "DB_TRACE_INFO");
  add(log.trace_error, "DB_TRACE_ERROR");
  add(log.trace_all, "DB_TRACE_ALL");
  char utc[48], local[48];
  GXS_get_ISO8601_time_string(1, 1, utc);
  GXS_get_ISO8601_time_string(0, 0, local);
  print(log.file, "File:       %s \n", log.path);
  print(log.file, "Mode:       %s \n", mode.c_str());
  print(log.file, "GMT Time:   %s \n", utc);
  print(log.file, "Local Time: %s \n", local);
  print(log.file, "%s\n\n", std::string(68, '-').c_str());
  // Puts the header in the file at once, so it is there even if the program ends abruptly before
  // the next line.
  std::fflush(log.file);
}

int32_t open(GXS_ERRLOG* log, const char* home, const char* name, const char* mode) {
  Place place;
  if (int32_t status = find_place(home, name, &place)) return status;
  if (place.base.empty()) return GXE_SUCCESS;

  log_name::NewFile made;
  bool is_new = true;
  if (place.format.form == log_name::kPlain) {
    made.path = path::join(place.folder, place.base);
    // The path needs room for its final zero, hence >= and not >.
    if (made.path.size() >= sizeof log->path) return GXE_SUCCESS;
    // Has to be asked before the file is opened, since appending creates a missing one.
    is_new = std::strchr(mode, 'a') && !path::exists(made.path);
    made.file = place.is_shared ? log_name::open_own_file(made.path, mode)
                                : log_name::open_file(made.path, mode);
  } else {
    made = log_name::create(place.format, place.folder, place.base, mode);
    if (made.path.empty()) return GXE_FAILED;
  }
  if (!made.file) {
    print(stderr, "Unable to open error log file %s \n", made.path.c_str());
    return GXE_FILE_IO;
  }
  // With a made-up name the length is known only after the file exists, so one that doesn't fit is
  // closed and removed again. Plain names were checked above.
  if (made.path.size() >= sizeof log->path) {
    std::fclose(made.file);
    std::remove(made.path.c_str());
    return GXE_SUCCESS;
  }
  log->file = made.file;
  // Path and mode must be set before the header, which prints both.
  std::strcpy(log->path, made.path.c_str());
  read_mode(log);
  // The mark belongs at the very start, so a file that is appended to and already existed gets
  // only another header.
  if (*mode == 'w' || is_new) std::fputs("\xEF\xBB\xBF\n", log->file);
  write_header(*log);
  return GXE_SUCCESS;
}

}  // namespace
}  // namespace kob::trace

using namespace kob::trace;

int32_t GXS_errlog_open_io(GXS_ERRLOG* log, const char* home, const char* name, const char* mode) {
  if (!log || !mode) return GXE_NULL_POINTER;
  log->file = nullptr;
  log->path[0] = 0;
  log->mutex = nullptr;
  // Goes on without a mutex if none can be made; Lock then reports that too.
  if (int32_t status = GXS_Mutex_Create(0, nullptr, &log->mutex))
    print(stderr, "Unable to create error log data mutex, error = %d\n", status);
  return detail::guarded([&] {
    Lock lock(log);
    const int32_t status = open(log, home, name, mode);
    const int32_t released = lock.release();
    // An error from opening outranks one from unlocking. If only the unlocking failed, the file is
    // open despite the error and still has to be closed.
    return status ? status : released;
  });
}

// Clears both handles after freeing them, so closing twice does no harm and gives success. The
// status is that of destroying the mutex; the path stays in the struct.
int32_t GXS_errlog_close(GXS_ERRLOG* log) {
  if (!log) return GXE_NULL_POINTER;
  log->number = 0;
  log->name[0] = 0;
  if (log->file) std::fclose(log->file);
  log->file = nullptr;
  const int32_t status = log->mutex ? GXS_Mutex_Destroy(log->mutex) : GXE_SUCCESS;
  log->mutex = nullptr;
  return status;
}

void GXS_enable_koberr_timestamp(GXS_ERRLOG* log) {
  if (log) log->timestamps = 1;
}
void GXS_disable_koberr_timestamp(GXS_ERRLOG* log) {
  if (log) log->timestamps = 0;
}
