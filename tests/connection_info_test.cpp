// From a description, or a name in the data-source list, to an open connection.
#include <gtest/gtest.h>

#include "kob.h"
#include "tests/support/test_connection_info.h"

namespace {

using kob::test::ConnectionInfo;

// Gives the status of opening. The handle starts as null and is handed back in either case, so
// callers have nothing to release.
int32_t open_and_close(const char16_t* server, const char16_t* instance, const char16_t* database) {
  GX_ERROR error;
  GX_CONNECTION* connection = nullptr;
  const int32_t status =
      GX_connection_createW(server, instance, database, nullptr, nullptr, &error, &connection);
  GX_connection_free(connection);
  return status;
}

// The file name has a semicolon and a dollar sign, which must survive the way into the description
// and out again. That the file exists under its full name shows that nothing was cut off.
TEST(ConnectionInfo, OpensWhatItDescribes) {
  const kob::test::TempFolder folder;
  const std::string path = folder.file("a;b$c.db");
  ConnectionInfo info(GX_CONNECTION_INFO_TYPE_IS_SQLITE);
  ASSERT_EQ(info.set(GX_CONNECTION_INFO_CONNECTION_STRING, {path.begin(), path.end()}), 0);
  const auto strings = info.strings();
  EXPECT_EQ(open_and_close(strings.server, strings.instance, strings.database), GXE_SUCCESS);
  EXPECT_TRUE(std::filesystem::exists(path));
}

// The list is looked up in the folder that the variable names, so both calls must come while
// `list` lives. A name that isn't in the list is an error of the property, and no file is tried.
TEST(ConnectionInfo, OpensADataSource) {
  const kob::test::TempFolder folder;
  const kob::test::ScopedVariable list("DATASOURCEDIR", folder.path().c_str());
  folder.write("dsconnections.lst",
               "city = INSTANCE=\"kob:sqlite:" + folder.file("city.db") + "\"");
  EXPECT_EQ(open_and_close(nullptr, u"DSID=city", nullptr), GXE_SUCCESS);
  EXPECT_TRUE(std::filesystem::exists(folder.file("city.db")));
  EXPECT_EQ(open_and_close(nullptr, u"DSID=town", nullptr), GXE_INVALID_CONNECTION_PROPERTY);
}

}  // namespace
