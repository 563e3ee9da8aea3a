#include "base/projection/own_files.h"

#include <sys/auxv.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>
#include <vector>

namespace kob::projection {
namespace {

// PROJ reads the environment by itself, at any time. In a program that runs with other rights than
// those of its caller, such as a setuid one, the caller must not choose how it computes: so his
// variables go before anybody asks, as those of the loader do, and the folder in his home with
// them.
[[maybe_unused]] const bool is_free_of_caller = [] {
  if (!getauxval(AT_SECURE)) return true;
  std::vector<std::string> names;
  for (char** entry = environ; entry && *entry; ++entry) {
    const std::string_view setting = *entry;
    if (setting.starts_with("PROJ_")) names.emplace_back(setting.substr(0, setting.find('=')));
  }
  for (const std::string& name : names) unsetenv(name.c_str());
  setenv("PROJ_SKIP_READ_USER_WRITABLE_DIRECTORY", "YES", 1);
  return true;
}();

std::vector<std::string> find_folders() {
  std::vector<std::string> folders;
  const char* path = proj_info().searchpath;
  std::string_view rest = path ? path : "";
  while (!rest.empty()) {
    const size_t end = std::min(rest.find(':'), rest.size());
    if (end > 0) folders.emplace_back(std::string(rest.substr(0, end)) + '/');
    rest.remove_prefix(std::min(end + 1, rest.size()));
  }
  return folders;
}

bool is_own(std::string_view name) {
  // Asked once: the answer lies in memory that the next one who asks takes away. It is never
  // destroyed, since other threads may still work while the process ends.
  static const auto& folders = *new std::vector<std::string>(find_folders());
  return name.find("/../") == name.npos &&
         std::ranges::any_of(folders, [&](const auto& folder) { return name.starts_with(folder); });
}

FILE* file_of(PROJ_FILE_HANDLE* handle) {
  return reinterpret_cast<FILE*>(handle);
}

thread_local constinit int num_missed = 0;

FILE* open_file(const char* name) {
  FILE* const file = std::fopen(name, "rbe");
  if (!file && (errno == EMFILE || errno == ENFILE || errno == ENOMEM)) ++num_missed;
  return file;
}

}  // namespace

int num_missed_files() {
  return num_missed;
}

const PROJ_FILE_API* own_files() {
  static const PROJ_FILE_API files = {
      .version = 1,
      .open_cbk =
          [](PJ_CONTEXT*, const char* name, PROJ_OPEN_ACCESS access, void*) {
            const bool may_open = access == PROJ_OPEN_ACCESS_READ_ONLY && is_own(name);
            return reinterpret_cast<PROJ_FILE_HANDLE*>(may_open ? open_file(name) : nullptr);
          },
      .read_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file, void* buffer, size_t size,
                     void*) { return std::fread(buffer, 1, size, file_of(file)); },
      .write_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE*, const void*, size_t, void*) -> size_t {
        return 0;
      },
      .seek_cbk =
          [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file, long long offset, int whence, void*) {
            return static_cast<int>(fseeko(file_of(file), offset, whence) == 0);
          },
      .tell_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file,
                     void*) { return static_cast<unsigned long long>(ftello(file_of(file))); },
      .close_cbk = [](PJ_CONTEXT*, PROJ_FILE_HANDLE* file, void*) { std::fclose(file_of(file)); },
      .exists_cbk = [](PJ_CONTEXT*, const char* name,
                       void*) { return static_cast<int>(is_own(name) && access(name, F_OK) == 0); },
      .mkdir_cbk = [](PJ_CONTEXT*, const char*, void*) { return 0; },
      .unlink_cbk = [](PJ_CONTEXT*, const char*, void*) { return 0; },
      .rename_cbk = [](PJ_CONTEXT*, const char*, const char*, void*) { return 0; },
  };
  return &files;
}

}  // namespace kob::projection
