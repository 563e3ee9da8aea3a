#include "client/connection/install_home.h"

#include <dlfcn.h>
#include <limits.h>

#include <optional>

#include "base/system/config_lines.h"
#include "base/system/environment.h"
#include "base/system/home.h"
#include "base/system/path.h"
#include "base/system/process_mutex.h"

namespace kob {

static InstallHome find_home_of_library() {
  Dl_info library{};
  if (!dladdr(reinterpret_cast<const void*>(&home_of_library), &library) || !library.dli_fname)
    return {};
  char resolved[PATH_MAX];
  const std::string file = realpath(library.dli_fname, resolved) ? resolved : library.dli_fname;
  const std::string_view folder = path::folder(file);
  if (!equal_ignoring_case(path::file_name(folder), "bin")) return {std::string(folder), true};
  return {std::string(path::folder(folder)), false};
}

// To look it up takes as long as a part of a login, and the library stays where it is.
InstallHome home_of_library() {
  static const auto& home = *new InstallHome(find_home_of_library());
  return home;
}

namespace {

// What the application has in DUZEDAR. It counts also after the library has written there itself,
// until the application writes something else.
struct HomeVariable {
  ProcessMutex mutex;
  std::string written;
  std::optional<std::string> own;

  void look() {
    auto now = environment::get_non_empty("DUZEDAR");
    if (now != written) own = std::move(now);
  }
};
HomeVariable& home_variable() {
  static auto* const of_process = new HomeVariable;
  return *of_process;
}

}  // namespace

void tell_home(const std::string& path) {
  HomeVariable& variable = home_variable();
  const std::lock_guard guard(variable.mutex);
  variable.look();
  variable.written = path;
  environment::set("DUZEDAR", path);
}

int32_t home_of_environment(InstallHome* home) {
  constexpr size_t kMaxHome = 511;
  *home = {};
  const auto variable = [] {
    HomeVariable& known = home_variable();
    const std::lock_guard guard(known.mutex);
    known.look();
    return known.own;
  }();
  if (variable && *variable != "null=kobhome") {
    if (variable->size() > kMaxHome) return GXE_INVALID_PATH;
    home->path = *variable;
    return GXE_SUCCESS;
  }
  char product[kMaxHome + 1];
  const int32_t status = GXS_getevaC(product);
  if (!status) home->path = product;
  return status;
}

}  // namespace kob
