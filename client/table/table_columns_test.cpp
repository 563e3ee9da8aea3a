#include <gtest/gtest.h>

#include <cstring>

#include "client/table/column_info.h"
#include "kob.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(TableColumns, ServersGetOnlyTypesThatTheyKnow) {
  ScriptedConnection connection({});
  connection.state().column_names = {128, 128};
  const auto set = [&](const char16_t* dbms, int32_t server, int32_t instance) {
    put(connection.state().release.desc, dbms);
    connection.state().release.release = server;
    connection.state().instance_release.release = instance;
  };
  const auto add = [&](int32_t type, int32_t size = 0) {
    GX_COLUMN_DEF column{};
    put(column.column_name, u"c");
    column.kob_type = type;
    column.size = size;
    return GX_table_add_columnW(connection.handle(), u"t", &column);
  };
  GX_COLUMNINFO info{};
  GXS_initialize_columninfo(&info);
  put(info.column_name, u"c");
  const auto alter = [&](int32_t type, int64_t flags = 0) {
    info.kob_type = type;
    info.flags = flags;
    return GX_table_alter_columnW(connection.handle(), u"t", &info);
  };
  set(u"Oracle 12", 89000, 109254);
  EXPECT_EQ(add(GX_DATE_TYPE, GX_SIZE_DATE_ONLY), GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(add(GX_UUID_TYPE), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(add(GX_INT64_TYPE), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(add(GX_RASTER_TYPE), GXE_INVALID_COLUMN_TYPE);
  EXPECT_EQ(alter(GX_INT32_TYPE), GXE_RELEASE_UNSUPPORTED);
  set(u"PostgreSQL 15", 109101, 109000);
  EXPECT_EQ(add(GX_DATE_TYPE, GX_SIZE_TIME_ONLY), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(add(GX_TIMESTAMP_TZ), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(alter(GX_INT32_TYPE, int64_t{1} << 40), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(alter(GX_INT64_TYPE), GXE_RELEASE_UNSUPPORTED);
  EXPECT_EQ(alter(GX_POINT_TYPE), GXE_INVALID_COLUMN_TYPE);
}

TEST(TableColumns, AnEmptyListIsNone) {
  ScriptedConnection connection({
      expects(Command::TableGetColumnList, u"t"),
      sends(0, int16_t{0}),
  });
  connection.state().release.release = 90000;
  int16_t count = 7;
  GX_COLUMNINFO** list = nullptr;
  EXPECT_EQ(GX_table_get_column_listW(connection.handle(), u"t", &list, &count), GXE_SUCCESS);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(list, nullptr);
  GX_table_free_column_list(count, list);
}

}  // namespace
}  // namespace kob
