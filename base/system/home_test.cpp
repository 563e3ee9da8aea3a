#include "base/system/home.h"

#include <gtest/gtest.h>

#include <cerrno>
#include <filesystem>

#include "base/system/environment.h"
#include "tests/support/temp_folder.h"

namespace {

using kob::test::ScopedVariable;
using kob::test::TempFolder;

TEST(Home, DbinitSettingsReachTheEnvironment) {
  const ScopedVariable a("KOBVERBOSE", "1"), b("MYVAR", nullptr), c("KOB_TEST_GONE", "x"),
      d("KOB_TEST_X", nullptr), e("KOB_TEST_PASSWORD", nullptr);
  TempFolder home;
  home.write(
      "etc/dbinit.kob",
      "# comment\r\n/* another\r\n\r\nSET KOBVERBOSE=false\r\nset MYVAR=FALSE\r\nset NOTHING\r\n"
      "unset KOB_TEST_GONE\r\n  # note\r\nset   KOB_TEST_X=a b \r\nset KOB_TEST_PASSWORD=secret");
  testing::internal::CaptureStderr();
  EXPECT_EQ(Etc_dbinit_set(home.path().c_str(), "a/b", 1), 4);
  const std::string shown = testing::internal::GetCapturedStderr();
  EXPECT_EQ(shown.find("secret"), std::string::npos);
  EXPECT_NE(shown.find("set MYVAR=FALSE\n"), std::string::npos);
  EXPECT_EQ(GXS_getenv("KOBVERBOSE"), nullptr);
  EXPECT_STREQ(GXS_getenv("MYVAR"), "FALSE");
  EXPECT_EQ(GXS_getenv("KOB_TEST_GONE"), nullptr);
  EXPECT_STREQ(GXS_getenv("KOB_TEST_X"), "a b ");

  home.write("etc/dbinit_prod.kob", "set MYVAR=prod\n");
  EXPECT_EQ(Etc_dbinit_set(home.path().c_str(), "prod", 0), 1);
  EXPECT_STREQ(GXS_getenv("MYVAR"), "prod");
  std::filesystem::create_directory(home.file("etc/dbinit_odd.kob"));
  EXPECT_EQ(Etc_dbinit_set(home.path().c_str(), "odd", 0), 4);  // what can't be read is not there
  EXPECT_EQ(Etc_dbinit_set(home.file("none").c_str(), "prod", 0), -1);
  EXPECT_EQ(Etc_dbinit_set(std::string(513, 'x').c_str(), "prod", 0), GXE_INVALID_PARAMETER);
}

TEST(Home, ServiceIsTheFirstWord) {
  TempFolder home;
  char service[256] = "";
  EXPECT_EQ(Etc_service_get(home.path().c_str(), service), -1);
  home.write("etc/services.kob", "# list\n\n   \nkob_service 6400/tcp\nother\n");
  EXPECT_EQ(Etc_service_get(home.path().c_str(), service), 0);
  EXPECT_STREQ(service, "kob_service");
  home.write("etc/services.kob", std::string(256, 'x'));
  EXPECT_EQ(Etc_service_get(home.path().c_str(), service), -1);
}

TEST(Home, FoldersAreChecked) {
  TempFolder temp;
  std::string folder = temp.path() + "/";
  EXPECT_EQ(validate_path(folder.data(), 1), 0);
  EXPECT_STREQ(folder.c_str(), temp.path().c_str());
  std::string file = temp.write("f", "");
  EXPECT_EQ(validate_path(file.data(), 1), -2);
  EXPECT_EQ(validate_pathW(u"/no/such/folder", 1), ENOENT);
}

TEST(Home, OfTheProduct) {
  char home[512];
  const ScopedVariable zor("ZORHOME", nullptr);
  {
    const ScopedVariable quvo("QUVOHOME", "/q");
    EXPECT_EQ(GXS_getevaC(home), 0);
    EXPECT_STREQ(home, "/q/server");
  }
  const ScopedVariable quvo("QUVOHOME", nullptr);
  EXPECT_EQ(GXS_getevaC(home), GXE_NO_HOME);
}

}  // namespace
