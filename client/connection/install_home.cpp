#include "client/connection/install_home.h"

#include <dlfcn.h>
#include <limits.h>

#include "client/base/system/config_lines.h"
#include "client/base/system/environment.h"
#include "client/base/system/home.h"
#include "client/base/system/path.h"

namespace kob {

InstallHome home_of_library() {
  Dl_info library{};
  if (!dladdr(reinterpret_cast<const void*>(&home_of_library), &library) || !library.dli_fname)
    return {};
  char resolved[PATH_MAX];
  const std::string file = realpath(library.dli_fname, resolved) ? resolved : library.dli_fname;
  const std::string_view folder = path::folder(file);
  if (!equal_ignoring_case(path::file_name(folder), "bin")) return {std::string(folder), true};
  return {std::string(path::folder(folder)), false};
}

int32_t home_of_environment(InstallHome* home) {
  constexpr size_t kMaxHome = 511;
  *home = {};
  const auto variable = environment::get_non_empty("DUZEDAR");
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
