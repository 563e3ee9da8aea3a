#include <gtest/gtest.h>

#include <memory>

#include "base/protocol/release_record.h"
#include "client/admin/server_programs.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

struct Free {
  void operator()(GX_SERVERINFO* info) const { GX_serverinfo_free(info); }
};
using Info = std::unique_ptr<GX_SERVERINFO, Free>;

Info new_info() {
  GX_SERVERINFO* info = nullptr;
  EXPECT_EQ(GX_serverinfo_create(&info), GXE_SUCCESS);
  return Info(info);
}
// One that a server takes.
Info good_info() {
  Info info = new_info();
  info->min_net_block_size = info->max_net_block_size = info->min_net_obj_count = 0;
  info->max_blob_size = -1;
  info->max_mem_blob = info->auto_commit_freq = info->max_init_feats = info->max_distinct = 0;
  info->stream_pool_size = info->shape_points_buf_size = info->attr_buf_size = 0;
  info->raster_buf_size = info->max_array_size = info->max_array_bytes = info->max_time_diff = 0;
  put(info->tmp_path, u"/tmp");
  return info;
}
auto sent_info(const GX_SERVERINFO* info) {
  return by([info](CHANLSYS* c) { return CH_write_serverInfo(c, info); });
}
// Takes a record off the channel and keeps it.
auto taken_info(GX_SERVERINFO* info) {
  return by([info](CHANLSYS* c) { return CH_read_serverInfo(c, info); });
}

TEST(ServerInfo, TakesOnlyWhatAParameterCanBe) {
  using Set = int32_t (*)(GX_SERVERINFO*, int32_t);
  using Get = int32_t (*)(const GX_SERVERINFO*, int32_t*);
#define CASE(name, ...) \
  { GX_serverinfo_set_##name, GX_serverinfo_get_##name, __VA_ARGS__ }
  const struct {
    Set set;
    Get get;
    std::vector<int32_t> good, bad;
  } cases[] = {
      CASE(maxconnections, {0, 5}, {-1}),     CASE(maxblobsize, {-1}, {-2}),
      CASE(maxtimediff, {-98}, {-99}),        CASE(defaultprecision, {32, 64}, {48}),
      CASE(tlm_interval, {-1, 1}, {0, -2}),   CASE(maxstandalonelogs, {5}, {3, -1}),
      CASE(allowsessionlogfile, {0, 1}, {2}), CASE(readonly, {2}, {}),
      CASE(trimlocking, {1, 3}, {0, 4}),      CASE(maxgridsperfeat, {1000}, {999}),
  };
#undef CASE
  const Info info = new_info();
  info->min_standalone_logs = 5;  // as a server said
  for (const auto& c : cases) {
    int32_t value = 0;
    for (const int32_t good : c.good) {
      EXPECT_EQ(c.set(info.get(), good), GXE_SUCCESS);
      EXPECT_EQ(c.get(info.get(), &value), GXE_SUCCESS);
      EXPECT_EQ(value, good);
    }
    for (const int32_t bad : c.bad) EXPECT_EQ(c.set(info.get(), bad), GXE_INVALID_PARAMETER) << bad;
    EXPECT_EQ(c.set(nullptr, 1), GXE_BAD_SERVERINFO);
    EXPECT_EQ(c.get(nullptr, &value), GXE_BAD_SERVERINFO);
    EXPECT_EQ(c.get(info.get(), nullptr), GXE_NULL_POINTER);
  }
}

TEST(ServerInfo, KeepsAFolder) {
  const Info info = new_info();
  const auto set = [&](Text folder) {
    return GX_serverinfo_set_tempdirW(info.get(), folder.c_str());
  };
  EXPECT_EQ(set(Text(512, u'x')), GXE_INVALID_PARAMETER);
  EXPECT_EQ(set(u""), GXE_INVALID_PARAMETER);
  EXPECT_EQ(set(Text(511, u'x')), GXE_SUCCESS);
  char folder[512];
  ASSERT_EQ(GX_serverinfo_get_tempdir(info.get(), folder), GXE_SUCCESS);
  EXPECT_EQ(strlen(folder), 511u);
  EXPECT_EQ(GX_serverinfo_set_tempdir(info.get(), "/temporär"), GXE_SUCCESS);
  EXPECT_EQ(view(info->tmp_path), u"/temporär");
}

TEST(ServerConfiguration, IsCheckedBeforeItIsSent) {
  ScriptedConnection connection({});
  const struct {
    int32_t GX_SERVERINFO::*field;
    int32_t value;
    const char* keyword;
  } cases[] = {{&GX_SERVERINFO::min_net_block_size, -1, "MINBUFSIZE"},
               {&GX_SERVERINFO::max_blob_size, -2, "MAXBLOBSIZE"},
               {&GX_SERVERINFO::max_array_bytes, -1, "MAXARRAYBYTES"},
               {&GX_SERVERINFO::max_time_diff, -99, "MAXTIMEDIFF"},
               {&GX_SERVERINFO::status, 3, "STATUS"}};
  GX_SERVERCONFIG_ERROR_A error{};
  for (const auto& c : cases) {
    const Info info = good_info();
    info.get()->*c.field = c.value;
    EXPECT_EQ(GX_serverconfig_alter(connection.handle(), info.get(), &error),
              GXE_INVALID_PARAMETER);
    EXPECT_STREQ(error.keyword, c.keyword);
    EXPECT_EQ(error.value, c.value);
    EXPECT_EQ(GX_serverconfig_alter_session(connection.handle(), info.get()),
              GXE_INVALID_PARAMETER);
  }
  const Info info = good_info();
  info->tmp_path[0] = 0;
  EXPECT_EQ(GX_serverconfig_alter(connection.handle(), info.get(), &error), GXE_INVALID_PARAMETER);
  EXPECT_STREQ(error.keyword, "TEMP");
}

TEST(ServerConfiguration, TellsWhatTheServerSaidOfIt) {
  const Info info = good_info();
  GX_SERVERINFO taken;
  ScriptedConnection connection({
      expects(Command::TableSvrConfigAlter, taken_info(&taken)),
      sends(GXE_DBMS_ERROR, u"MAXDISTINCT", u"Numeric type data out of range", 7),
      expects(Command::TableSvrConfigAlter, taken_info(&taken)),
      sends(GXE_DBMS_ERROR, u"TEMP", u"no such folder", 0),
      expects(Command::TableSvrConfigAlter, taken_info(&taken)),
      sends(GXE_READ_ONLY),
      expects(Command::TableSvrConfigAlter, taken_info(&taken)),
      sends(0),
  });
  const auto alter = [&](GX_SERVERCONFIG_ERROR* error) {
    return GX_serverconfig_alterW(connection.handle(), info.get(), error);
  };
  GX_SERVERCONFIG_ERROR error{};
  EXPECT_EQ(alter(&error), GXE_DBMS_ERROR);
  EXPECT_EQ(view(error.keyword), u"MAXDISTINCT");
  EXPECT_EQ(view(error.message), u"");
  EXPECT_EQ(error.value, 7);
  EXPECT_EQ(alter(nullptr), GXE_DBMS_ERROR);
  EXPECT_EQ(alter(&error), GXE_READ_ONLY);
  EXPECT_EQ(alter(&error), GXE_SUCCESS);
  EXPECT_EQ(view(taken.tmp_path), u"/tmp");
}

TEST(ServerConfiguration, OneSwitchOfASession) {
  const Info info = good_info();
  info->max_distinct = 12;
  GX_SERVERINFO taken{};
  ScriptedConnection connection(
      {expects(Command::SessionSvrConfigGetInfo), sends(sent_info(info.get())),
       expects(Command::SessionSvrConfigAlter, taken_info(&taken)), sends(GXE_READ_ONLY)});
  EXPECT_EQ(GXS_set_int64types(connection.handle(), 1), GXE_READ_ONLY);
  EXPECT_EQ(taken.int64_types, 1);
  EXPECT_EQ(taken.max_distinct, 12);
  connection.state().release.release = 92000;
  EXPECT_EQ(GXS_set_int64types(connection.handle(), 1), GXE_RELEASE_UNSUPPORTED);
}

}  // namespace
}  // namespace kob
