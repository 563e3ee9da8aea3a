#include "base/system/data_source.h"

#include <gtest/gtest.h>

#include "base/system/format.h"
#include "base/system/password.h"
#include "tests/support/temp_folder.h"

namespace kob {
namespace {

std::string hex(std::string_view bytes) {
  std::string digits = "0x00";
  for (char byte : bytes) digits += format("%02X", static_cast<uint8_t>(byte));
  return digits;
}

class DataSourceTest : public testing::Test {
 protected:
  int32_t read(const std::string& list, const WChar* name, DataSource* source) {
    folder_.write("dsconnections.lst", list);
    return read_data_source(name, source, &path_);
  }
  test::TempFolder folder_;
  test::ScopedVariable variable_{"DATASOURCEDIR", folder_.path().c_str()};
  std::string path_;
};

TEST_F(DataSourceTest, FindsTheEntryOfExactlyThisName) {
  DataSource source;
  const std::string list =
      "-- list\r\nmyprod = INSTANCE=\"wrong\"\r\nprod2 = INSTANCE=\"wrong\"\r\n"
      "prod\t= SERVER=\"db1\";INSTANCE=\"kob:sqlserver:db1\";Database=\" gis "
      "\\;a\";USER=\"editor\";"
      "UNENCRYPTED_PASSWORD=\"pä ss\";MACHINES=[m1,m2];UNKNOWN=\"x\" -- comment\"\r\nprod = "
      "SERVER=\"late\"\r\n";
  ASSERT_EQ(read(list, u"dsid=prod;x=1", &source), 0);
  EXPECT_EQ(source.server, u"db1");
  EXPECT_EQ(source.instance, u"kob:sqlserver:db1");
  EXPECT_EQ(source.database, u"gis ;a");
  EXPECT_EQ(source.user, u"editor");
  EXPECT_EQ(source.password, u"pä ss");
  EXPECT_EQ(source.machines, u"[m1,m2]");
  EXPECT_EQ(source.provider, std::nullopt);
}

TEST_F(DataSourceTest, UnpacksPasswords) {
  const std::string packed = password::pack("geheim", 4).value(),
                    utf8 = password::pack("\xEF\xBB\xBFgehéim", 4).value();
  const struct {
    std::string items;
    const WChar* password;
  } cases[] = {
      {"PASSWORD=\"" + packed + "\"", u"geheim"},
      {"ENCRYPTED_PASSWORD=\"" + hex(packed) + "\"", u"geheim"},
      {"ENCRYPTED_PASSWORD_UTF8=\"" + hex(utf8) + "\";ENCRYPTED_PASSWORD=\"" + hex(packed) + "\"",
       u"gehéim"},
  };
  for (const auto& c : cases) {
    DataSource source;
    ASSERT_EQ(read("p=" + c.items, u"DSID=p", &source), 0) << c.items;
    EXPECT_EQ(source.password, c.password);
  }
}

TEST_F(DataSourceTest, RefusesWhatIsBadlyWritten) {
  const struct {
    std::string list;
    int32_t status;
  } cases[] = {
      {"p = USER=editor", GXE_INVALID_CONNECTION_PROPERTY},
      {"p = USER=\"editor", GXE_INVALID_CONNECTION_PROPERTY},
      {"p =", GXE_INVALID_CONNECTION_PROPERTY},
      {"q = USER=\"x\"", GXE_INVALID_CONNECTION_PROPERTY},
      {"p = ENCRYPTED_PASSWORD=\"0x00zz\"", GXE_INVALID_CONNECTION_PROPERTY},
      {"p = ENCRYPTED_PASSWORD=\"0x0\"", GXE_INVALID_CONNECTION_PROPERTY},
      {"p = PASSWORD=\"plain\"", -1},
      {"p = USER=\"" + std::string(129, 'x') + "\"", GXE_INVALID_CONNECTION_PROPERTY},
  };
  for (const auto& c : cases) {
    DataSource source;
    EXPECT_EQ(read(c.list, u"DSID=p", &source), c.status) << c.list;
  }
  DataSource source;
  EXPECT_EQ(read_data_source(u"kob:sqlite", &source, &path_), GXE_INVALID_PARAMETER);
  const test::ScopedVariable other("DATASOURCEDIR", "/none");
  EXPECT_EQ(read_data_source(u"DSID=p", &source, &path_), GXE_EXTERNAL_FILE_NOT_FOUND);
  EXPECT_EQ(path_, "/none/dsconnections.lst");
}

}  // namespace
}  // namespace kob
