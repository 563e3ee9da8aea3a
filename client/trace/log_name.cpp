#include "client/trace/log_name.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstring>
#include <ctime>

#include "base/system/environment.h"
#include "base/system/format.h"
#include "base/system/path.h"

namespace kob::log_name {
namespace {

constexpr size_t kMaxName = 512;
constexpr int kMostAttempts = 10000;

Format parse(const std::string& value) {
  Format format;
  for (size_t i = 0; i < value.size(); ++i) {
    if (value[i] == 'p') {
      format.form = format.form == kTime ? kTimeAndProcess : kProcess;
    } else if (value[i] == 't') {
      format.form = format.form == kProcess ? kTimeAndProcess : kTime;
    } else if (value[i] == 's') {
      format.form = kPlain;
    } else if (value[i] >= '0' && value[i] <= '9') {
      const char *start = value.data() + i, *end = value.data() + value.size();
      const auto [next, error] = std::from_chars(start, end, format.start);
      if (error != std::errc()) format.start = INT32_MAX;
      i += next - start - 1;
      if (format.form != kPlain) format.form = kNumbered;
    }
  }
  if (format.form == kUnset) format.form = kPlain;
  return format;
}

// The number of a file "base.NUMBER", or 0 for any other.
int32_t number_of(std::string_view name, std::string_view base) {
  if (!name.starts_with(base) || name.size() <= base.size() + 1 || name[base.size()] != '.')
    return 0;
  int32_t number = 0;
  std::from_chars(name.data() + base.size() + 1, name.data() + name.size(), number);
  return number;
}

int32_t next_number(const std::string& folder, const std::string& base, int32_t start) {
  if (folder.size() > kMaxName || base.size() > kMaxName) return -1;
  int32_t largest = std::max(start - 1, 0);
  if (DIR* directory = opendir(folder.empty() ? "." : folder.c_str())) {
    while (const dirent* entry = readdir(directory)) {
      largest = std::max(largest, number_of(entry->d_name, base));
    }
    closedir(directory);
  }
  return largest == INT32_MAX ? -1 : largest + 1;
}

std::string time_part() {
  timeval now;
  gettimeofday(&now, nullptr);
  struct tm t {};
  localtime_r(&now.tv_sec, &t);
  return format("%2.2d%2.2d_%2.2d%2.2d%2.2d.%1.1d", t.tm_mon + 1, t.tm_mday, t.tm_hour, t.tm_min,
                t.tm_sec, static_cast<int32_t>(now.tv_usec / 100000));
}

std::string process_part() {
  return format("p%d_t%d", getpid(), static_cast<int32_t>(syscall(SYS_gettid)));
}

}  // namespace

Format from_environment() {
  const auto value = environment::get_non_empty("KOBLOG_FILEFMT");
  return value ? parse(*value) : Format();
}

int32_t split(const std::string& location, std::string* folder, std::string* base) {
  if (location.size() >= kMaxName) return GXE_INVALID_PATH;
  char directory[kMaxName + 2] = "", name[kMaxName] = "";
  const int32_t status = GXS_pathsplit(location.c_str(), directory, name);
  *folder = directory;
  *base = name;
  return status;
}

std::string next(const Format& chosen, const std::string& folder, const std::string& base) {
  std::string name = base;
  if (chosen.form == kNumbered) {
    const int32_t number = next_number(folder, base, chosen.start);
    if (number < 0) {
      std::fputs("Error in getting next koblog file extension.\n", stderr);
      return {};
    }
    name = format("%s.%.3d", base.c_str(), number);
  } else if (chosen.form == kTime) {
    name = "gx_" + time_part() + '.' + base;
  } else if (chosen.form == kProcess) {
    name = "gx_" + process_part() + '.' + base;
  } else if (chosen.form == kTimeAndProcess) {
    name = "gx_" + time_part() + '_' + process_part() + '.' + base;
  }
  return path::join(folder, name);
}

FILE* open_file(const std::string& path, const char* mode) {
  const std::string_view letters(mode);
  const auto flag = [&](char letter, int value) {
    return letters.find(letter) != letters.npos ? value : 0;
  };
  if (flag('r', 1)) return std::fopen(path.c_str(), mode);  // makes none
  const int file = open(path.c_str(),
                        O_CREAT | O_CLOEXEC | (flag('+', 1) ? O_RDWR : O_WRONLY) |
                            flag('a', O_APPEND) | flag('w', O_TRUNC) | flag('x', O_EXCL),
                        S_IRUSR | S_IWUSR);
  FILE* stream = file < 0 ? nullptr : fdopen(file, mode);
  if (file >= 0 && !stream) close(file);
  return stream;
}

FILE* open_own_file(const std::string& path, const char* mode) {
  FILE* stream = open_file(path, (std::string(mode) + 'x').c_str());
  if (stream || errno != EEXIST) return stream;
  const bool appends = std::strchr(mode, 'a');
  const int file =
      open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK | (appends ? O_APPEND : 0));
  struct stat found {};
  const bool is_own = file >= 0 && fstat(file, &found) == 0 && S_ISREG(found.st_mode) &&
                      found.st_uid == geteuid() && found.st_nlink == 1;
  if (is_own && (appends || ftruncate(file, 0) == 0)) stream = fdopen(file, mode);
  if (file >= 0 && !stream) close(file);
  return stream;
}

NewFile create(const Format& format, const std::string& folder, const std::string& base,
               const char* mode) {
  const std::string exclusive = std::string(mode) + 'x';
  const std::string name = next(format, folder, base);
  NewFile made{nullptr, name};
  Format numbered = format;
  // A folder that can't be listed gives the same name each time, so the number is counted here,
  // too.
  for (int attempt = 2; attempt < kMostAttempts && !made.path.empty(); ++attempt) {
    made.file = open_file(made.path, exclusive.c_str());
    if (made.file || errno != EEXIST) return made;
    if (format.form == kNumbered) {
      const int32_t taken = number_of(path::file_name(made.path), base);
      numbered.start = taken < INT32_MAX ? taken + 1 : taken;
      made.path = taken < INT32_MAX ? next(numbered, folder, base) : std::string();
    } else {
      made.path = name + '.' + std::to_string(attempt);
    }
  }
  return made;
}

}  // namespace kob::log_name

using namespace kob;

int32_t GXS_get_log_file_format(uint32_t* form, uint32_t* start) try {
  if (!form || !start) return GXE_NULL_POINTER;
  const log_name::Format format = log_name::from_environment();
  *form = format.form;
  *start = format.start;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_next_log_file_name(uint32_t form, const char* folder, const char* base, int32_t start,
                               char* path) try {
  if (!folder || !base || !path) return GXE_NULL_POINTER;
  const std::string name = log_name::next({form, start}, folder, base);
  if (name.empty()) return GXE_FAILED;
  std::strcpy(path, name.c_str());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_next_log_file_number(const char* folder, const char* base, int32_t start) try {
  return folder && base ? log_name::next_number(folder, base, start) : -1;
} catch (const std::bad_alloc&) {
  return -1;
}
