#include "client/connection/data_source_properties.h"

#include <gmock/gmock.h>

#include "tests/support/test_connection_info.h"

namespace kob {
namespace {

class DataSourceProperties : public testing::Test {
 protected:
  // The texts, or none and a status.
  std::vector<Text> properties(const std::string& entry, int32_t* status) {
    folder_.write("dsconnections.lst", "p = " + entry + "\n");
    int32_t count = 0;
    WChar** texts = nullptr;
    *status = GX_dsid_get_properties(u"p", &count, &texts);
    const std::vector<Text> result(texts, texts + count);
    GX_dsid_free_properties(count, texts);
    return result;
  }

  const test::NoDefaults no_defaults_;
  const test::TempFolder folder_;
  const test::ScopedVariable variable_{"DATASOURCEDIR", folder_.path().c_str()};
};

TEST_F(DataSourceProperties, ComeInShapes) {
  const std::string cloud = "PROVIDER=\"v\";URL=\"l\";", user = "USER=\"u\";",
                    password = "UNENCRYPTED_PASSWORD=\"s\";", key = "APIKEY=\"k\";",
                    cluster = "CLUSTERNAME=\"c\";MACHINES=[m];AUTHENTICATION_MODE=\"a\";";
  const struct {
    std::string entry;
    int32_t status;
    std::vector<Text> texts;
  } cases[] = {
      {"SERVER=\"h\";INSTANCE=\"kob:sqlserver:h\";" + user + password,
       0,
       {u"kob:sqlserver:h", u"u", u"s"}},
      {cloud + user + password, 0, {u"v", u"l", u"u", u"s"}},
      {cloud + cluster + user + password, 0, {u"v", u"l", u"c", u"[m]", u"a", u"u", u"s"}},
      {cloud + cluster + key, 0, {u"v", u"l", u"c", u"[m]", u"a", u"k"}},
      {cloud + key + user, 0, {u"v", u"l", u"k"}},
      {cloud, GXE_FAILED, {}},
      {user + password, GXE_FAILED, {}},
  };
  for (const auto& c : cases) {
    int32_t status = 0;
    EXPECT_EQ(properties(c.entry, &status), c.texts) << c.entry;
    EXPECT_EQ(status, c.status);
  }
}

TEST_F(DataSourceProperties, NamesHaveALimit) {
  int32_t count = 0;
  WChar** texts = nullptr;
  folder_.write("dsconnections.lst", "");
  EXPECT_EQ(GX_dsid_get_properties(Text(39, u'x').c_str(), &count, &texts),
            GXE_INVALID_CONNECTION_PROPERTY);
  EXPECT_EQ(GX_dsid_get_properties(Text(40, u'x').c_str(), &count, &texts), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_dsid_get_properties(u"", &count, &texts), GXE_INVALID_PARAMETER);
}

TEST_F(DataSourceProperties, ResolveAnInstanceString) {
  folder_.write(
      "dsconnections.lst",
      "p = INSTANCE=\"kob:sqlserver:h\\;A=1\\;MIRROR=m\\;ENCRYPT=yes\";DATABASE=\"gis\"\n");
  WChar server[1024] = u"mine", instance[1024] = u"dsid=p;x=1", database[512], user[129] = u"old",
        password[16385];
  GX_ERROR error{};
  ASSERT_EQ(GXS_GetDSConnInfo(server, instance, database, user, password, &error), 0);
  EXPECT_EQ(Text(server), u"h^ ^m");
  EXPECT_EQ(Text(instance), u"kob:sqlserver:h;A=1^ ^ENCRYPT=yes");
  EXPECT_EQ(Text(database), u"gis");
  EXPECT_EQ(Text(user), u"");

  const test::ScopedVariable nowhere("DATASOURCEDIR", "/none");
  put(instance, u"DSID=p");
  EXPECT_EQ(GXS_GetDSConnInfo(server, instance, database, user, password, &error),
            GXE_EXTERNAL_FILE_NOT_FOUND);
  EXPECT_EQ(view(error.err_msg1), u"Failed to open datasource file: /none/dsconnections.lst \n");
}

}  // namespace
}  // namespace kob
