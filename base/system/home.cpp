#include "base/system/home.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/text.h"

namespace {

namespace environment = kob::environment;
using kob::path::join;

constexpr size_t kMaxHome = 512;
constexpr size_t kMaxPath = 511;
constexpr size_t kLine = 1023;
constexpr size_t kServiceName = 255;

constexpr std::string_view kSwitches[] = {"KOBVERBOSE",  "TALMUNLOGREFRESH", "KOBLOGAPPEND",
                                          "KOBNOIPTEST", "LOCATION_VERBOSE", "KOBDBECHO"};

bool is_comment(std::string_view line) {
  return line.empty() || line[0] == '#' || line.starts_with("/*");
}

// Whether "NAME=FALSE" or "NAME=0" of a switch: it would be on with any value.
bool switches_off(std::string_view setting) {
  const size_t equals = setting.find('=');
  if (equals == std::string_view::npos) return false;
  const std::string_view value = setting.substr(equals + 1);
  if (!kob::equal_ignoring_case(value, "FALSE") && value != "0") return false;
  for (std::string_view name : kSwitches) {
    if (kob::starts_ignoring_case(setting, name)) return true;
  }
  return false;
}

void show(std::string_view line, std::string_view setting) {
  const std::string_view name = setting.substr(0, setting.find('='));
  const bool secret = std::string(name).find("PASSWORD") != std::string::npos;
  std::fprintf(stderr, "%.*s\n", static_cast<int>(secret ? line.find('=') + 1 : line.size()),
               line.data());
}

// Empty for a file that can't be read, as for one that isn't there.
std::string dbinit_path(const char* home, const std::string& name) {
  const std::string path = join(join(home, "etc"), name);
  std::string contents;
  return path.size() <= kMaxPath && kob::path::read_file(path, &contents) ? path : std::string();
}

int32_t check_folder(const std::string& path, bool quiet) {
  struct stat status;
  if (stat(path.c_str(), &status) != 0) {
    const int error = errno;
    if (!quiet) std::perror(path.c_str());
    return error;
  }
  if (!S_ISDIR(status.st_mode)) {
    if (!quiet) std::fprintf(stderr, "%s, NOT A DIRECTORY!\n", path.c_str());
    return -2;
  }
  if (access(path.c_str(), R_OK | W_OK) != 0) {
    if (!quiet) std::fprintf(stderr, "Insufficient access to %s\n", path.c_str());
    return -2;
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t get_home_path(GX_SERVER_PATHS* paths) try {
  paths->home[0] = '\0';
  const auto home = environment::get("DUZEDAR");
  if (!home || home->size() >= sizeof paths->home) return -1;
  strcpy(paths->home, home->c_str());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t get_log_path(GX_SERVER_PATHS* paths) {
  strcpy(paths->log, "UNUSED");
  return GXE_SUCCESS;
}

int32_t get_tmp_path(GX_SERVER_PATHS* paths) try {
  const auto folder = environment::get("KOBTMP");
  if (folder && folder->size() < sizeof paths->temp) {
    strcpy(paths->temp, folder->c_str());
    return GXE_SUCCESS;
  }
  std::fprintf(stderr, "WARNING: %s: Setting temp directory to  %s\n", "KOBTMP", "/tmp");
  strcpy(paths->temp, "/tmp");
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t validate_path(char* path, int32_t quiet) try {
  const size_t length = strlen(path);
  if (length > 1 && kob::path::is_separator(path[length - 1])) path[length - 1] = '\0';
  return check_folder(path, quiet);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t validate_pathW(const WChar* path, int32_t quiet) {
  char narrow[512];
  const int32_t status = kob::put_narrow(narrow, kob::view(path));
  return status ? status : validate_path(narrow, quiet);
}

int32_t validate_read_only_path(char* path, int32_t quiet) {
  return validate_path(path, quiet);
}

int32_t Etc_dbinit_set(const char* home, const char* instance, int32_t echo) try {
  if (strlen(home) > kMaxHome) return GXE_INVALID_PARAMETER;
  const bool show_lines = echo || environment::get("KOBDBECHO");
  // An instance text that holds a separator would name a file elsewhere.
  std::string path;
  if (!strpbrk(instance, "/\\"))
    path = dbinit_path(home, "dbinit_" + std::string(instance) + ".kob");
  if (path.empty()) path = dbinit_path(home, "dbinit.kob");
  kob::ConfigLines lines(path, kLine);
  if (!lines.is_open()) return -1;
  if (show_lines) std::fprintf(stderr, "\nReading %s:\n\n", path.c_str());

  int32_t count = 0;
  std::string_view line;
  while (lines.next(&line)) {
    if (is_comment(line)) continue;
    std::string_view rest = line;
    const std::string_view keyword = kob::take_word(&rest);
    const size_t operand = rest.find_first_not_of(" \t");
    if (operand == std::string_view::npos) continue;
    rest.remove_prefix(operand);

    bool applied = false;
    if (kob::equal_ignoring_case(keyword, "set")) {
      const std::string setting(switches_off(rest) ? rest.substr(0, rest.find('=') + 1) : rest);
      applied = environment::put(setting);
      count += applied;
    } else if (kob::equal_ignoring_case(keyword, "unset")) {
      applied = environment::put(std::string(rest) + "=");
    }
    if (applied && show_lines) show(line, rest);
  }
  if (show_lines) std::fputc('\n', stderr);
  return count;
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t Etc_service_get(const char* home, char* service) try {
  if (home && strlen(home) > kMaxHome) return GXE_INVALID_PARAMETER;
  kob::ConfigLines lines(join(join(home ? home : "", "etc"), "services.kob"), kLine);
  std::string_view line;
  while (lines.next(&line)) {
    if (is_comment(line)) continue;
    const std::string_view word = kob::take_word(&line);
    if (word.empty()) continue;
    if (word.size() > kServiceName) return -1;
    word.copy(service, word.size());
    service[word.size()] = '\0';
    return GXE_SUCCESS;
  }
  return -1;
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t GXS_getevaC(char* home) try {
  std::string found;
  if (auto own = environment::get_non_empty("ZORHOME")) {
    found = *own;
  } else if (auto product = environment::get_non_empty("QUVOHOME")) {
    found = join(*product, "server");
  } else {
    return GXE_NO_HOME;
  }
  if (found.size() >= kMaxHome) return GXE_INVALID_PATH;
  strcpy(home, found.c_str());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}
