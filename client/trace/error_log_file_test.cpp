#include "client/trace/error_log_file.h"

#include <gmock/gmock.h>

#include <memory>

#include "tests/support/temp_folder.h"

namespace {

using kob::test::ScopedVariable;
using kob::test::TempFolder;
using testing::HasSubstr;
using testing::StartsWith;

class ErrorLog : public testing::Test {
 protected:
  int32_t open(const char* home, const char* name, const char* mode = "w") {
    return GXS_errlog_open_io(log_.get(), home, name, mode);
  }
  void close() { EXPECT_EQ(GXS_errlog_close(log_.get()), GXE_SUCCESS); }

  const ScopedVariable format_{"KOBLOG_FILEFMT", nullptr}, location_{"KOBSVRLOGLOC", nullptr},
      mode_{"KOBSVRLOGMODE", "VEgx"}, verbose_{"KOBVERBOSE", nullptr}, temp_{"TEMP", nullptr};
  const TempFolder folder_;
  const std::unique_ptr<GXS_ERRLOG> log_ = std::make_unique<GXS_ERRLOG>();
};

TEST_F(ErrorLog, LiesInTheHome) {
  folder_.write("etc/other", "");
  log_->prefixes = GXS_ERRLOG_TIME;
  ASSERT_EQ(open(folder_.path().c_str(), "kob_setup.log", "a"), GXE_SUCCESS);
  GXS_print_koberr(log_.get(), 1, "it %s\n", "works");
  close();
  const std::string path = folder_.file("etc/kob_setup.log");
  EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
  const std::string first = folder_.read("etc/kob_setup.log");
  EXPECT_THAT(first, StartsWith("\xEF\xBB\xBF\nFile:       " + path +
                                " \nMode:       Verbose, DB_TRACE_ERROR \nGMT Time:   20"));
  EXPECT_THAT(first, HasSubstr("\n" + std::string(68, '-') + "\n\n["));
  EXPECT_THAT(first, HasSubstr(" GMT] it works\n"));
  // Appending writes a header, but no second mark.
  ASSERT_EQ(open(folder_.path().c_str(), "kob_setup.log", "a"), GXE_SUCCESS);
  close();
  EXPECT_THAT(folder_.read("etc/kob_setup.log"), StartsWith(first + "File:"));
}

TEST_F(ErrorLog, FollowsTheEnvironment) {
  struct Case {
    const char *location, *format, *temp, *name;
    int32_t status;
    const char* file;  // null: nothing is opened
  };
  const std::string folder = folder_.path(), named = folder_.file("mine"),
                    own = folder_.file("ZORRO"), missing = folder_.file("no/where");
  std::filesystem::create_directory(own);
  for (const Case& c : {
           Case{nullptr, nullptr, folder.c_str(), "app.log", 0, nullptr},
           Case{nullptr, nullptr, own.c_str(), "kob_repair.log", 0, "kob_repair.log"},
           Case{folder.c_str(), nullptr, nullptr, "app.log", 0, "app.log"},
           Case{folder.c_str(), nullptr, nullptr, nullptr, 0, nullptr},
           Case{named.c_str(), nullptr, nullptr, "app.log", 0, "mine"},
           Case{named.c_str(), "5", nullptr, "kob_setup.log", 0, "kob_setup.log.005"},
           Case{named.c_str(), "5", nullptr, "kob_setup.log", 0, "kob_setup.log.006"},
           Case{missing.c_str(), nullptr, nullptr, "app.log", GXE_INVALID_PATH, nullptr},
       }) {
    const ScopedVariable location("KOBSVRLOGLOC", c.location), format("KOBLOG_FILEFMT", c.format),
        temp("TEMP", c.temp);
    EXPECT_EQ(open(nullptr, c.name), c.status);
    EXPECT_EQ(std::string(log_->path), c.file ? folder_.file(c.file) : "");
    EXPECT_EQ(log_->file != nullptr, c.file != nullptr);
    close();
  }
}

TEST_F(ErrorLog, FollowsNoLinkInAFolderOfAll) {
  const ScopedVariable temp("TEMP", folder_.path().c_str());
  const std::string victim = folder_.write("victim", "dear"), log = folder_.file("kob_setup.log");
  std::filesystem::create_symlink(victim, log);
  EXPECT_EQ(open(nullptr, "kob_setup.log"), GXE_FILE_IO);
  close();
  std::filesystem::remove(log);
  std::filesystem::create_hard_link(victim, log);
  EXPECT_EQ(open(nullptr, "kob_setup.log", "a"), GXE_FILE_IO);
  close();
  EXPECT_EQ(folder_.read("victim"), "dear");
  std::filesystem::remove(log);
  for (const char* mode : {"a", "a", "w"}) {
    EXPECT_EQ(open(nullptr, "kob_setup.log", mode), GXE_SUCCESS);
    close();
  }
  const std::string text = folder_.read("kob_setup.log");
  EXPECT_EQ(text.find("File:"), text.rfind("File:"));
}

TEST_F(ErrorLog, RefusesWhatDoesNotFit) {
  EXPECT_EQ(open(folder_.path().c_str(), "kob_setup.log"), GXE_FILE_IO);  // there is no etc
  close();
  EXPECT_EQ(open(std::string(511, 'h').c_str(), "kob_setup.log"), GXE_SUCCESS);
  EXPECT_EQ(log_->file, nullptr);
  close();
}

}  // namespace
