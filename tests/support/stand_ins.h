// Where the libraries lie that tests have the client load in place of a DBMS's own.
#ifndef KOB_TESTS_SUPPORT_STAND_INS_H_
#define KOB_TESTS_SUPPORT_STAND_INS_H_

#include <filesystem>
#include <string>

namespace kob::test {

// Found from the program, not told by the build: objects are then the same in every checkout, and
// ccache gives them to all.
inline std::string stand_in_home() {
  const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe");
  return program.parent_path().parent_path() / "tests/home";
}

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_STAND_INS_H_
