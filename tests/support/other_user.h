// For tests that root runs, and that go on as other users.
#ifndef KOB_TESTS_SUPPORT_OTHER_USER_H_
#define KOB_TESTS_SUPPORT_OTHER_USER_H_

#include <fcntl.h>

#include <cstdlib>
#include <filesystem>
#include <string>

namespace kob::test {

// Before the process changes its user. It finds the server libraries as that one, too, in a build
// below root's home, which is closed to all others: through a folder that is open by then.
inline void keep_libraries() {
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  static const int home =
      open((program.parent_path().parent_path() / "home").c_str(), O_PATH | O_CLOEXEC);
  setenv("DUZEDAR", ("/proc/self/fd/" + std::to_string(home)).c_str(), 1);
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_OTHER_USER_H_
