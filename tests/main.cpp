// Where every test program starts. Tests run in Turkish, where an "i" has another capital and
// numbers have a comma: nothing that kob does may depend on the language of who runs it, and this
// is the one that shows it.
#include <gmock/gmock.h>

#include <cerrno>
#include <clocale>
#include <cstdio>
#include <cstdlib>
#include <string_view>

// The C library forgets to free the list of folders that it makes of LOCPATH. With its debugging
// symbols the function has two underscores in front.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
  return "leak:argz_add_sep";
}
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_options() {
  return "print_suppressions=0";
}

// DuckDB comes without the thread sanitizer, which sees its threads work and not how they wait for
// each other.
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_suppressions() {
  return "race:libduckdb.so";
}
extern "C" [[gnu::visibility("default")]] const char* __tsan_default_options() {
  return "print_suppressions=0";
}

int main(int argc, char** argv) {
  const std::string_view program = program_invocation_short_name;
  if (program.starts_with("postgresql_") && !std::getenv("KOB_TEST_STORE")) {
    std::puts("KOB_TEST_STORE must name a PostgreSQL server: see tests/support/cluster");
    return 1;
  }
  // In the environment, too, for the programs that tests start. The folder has this one language.
  setenv("LOCPATH", KOB_LOCALES, 1);
  setenv("LC_ALL", "tr_TR.UTF-8", 1);
  if (!std::setlocale(LC_ALL, "")) {
    std::puts("The Turkish language is missing in " KOB_LOCALES);
    return 1;
  }
  testing::InitGoogleMock(&argc, argv);
  return RUN_ALL_TESTS();
}
