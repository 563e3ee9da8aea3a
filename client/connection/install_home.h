// Where the library is installed: the folder whose "bin" holds it and the server libraries. Found
// from the library's own place, so that an application needs no environment.
#ifndef KOB_CLIENT_CONNECTION_INSTALL_HOME_H_
#define KOB_CLIENT_CONNECTION_INSTALL_HOME_H_

#include <string>
#include <vector>

#include "kob/types.h"

namespace kob {

struct InstallHome {
  std::string path;
  bool is_bin = false;  // the libraries lie in the home itself
};

// By the place of this library.
InstallHome home_of_library();
// By what the application has in DUZEDAR, else by the home of the product that the library is part
// of. GXE_NO_HOME without any, GXE_INVALID_PATH for one that is too long.
int32_t home_of_environment(InstallHome* home);
// Writes the home that is used now into DUZEDAR, where server libraries look for it.
void tell_home(const std::string& path);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_INSTALL_HOME_H_
