#include <gtest/gtest.h>

#include <functional>

#include "base/protocol/lock_record.h"
#include "base/protocol/state_record.h"
#include "client/version/version_info.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

struct OwnVersion {
  OwnVersion() {
    GX_versioninfo_create(&version);
    GX_versioninfo_set_name(version, "draft");
    GX_versioninfo_set_state_id64(version, 7);
  }
  ~OwnVersion() { GX_versioninfo_free(version); }
  GX_VERSIONINFO* version = nullptr;
};

const Text k62(62, u'n'), k63(63, u'n'), k64(64, u'n');

TEST(VersionInfo, NamesHaveTheirRules) {
  OwnVersion v;
  char name[194];
  EXPECT_EQ(GX_versioninfo_get_name(v.version, name), 0);
  EXPECT_STREQ(name, ".draft");
  EXPECT_EQ(GX_versioninfo_set_nameW(v.version, k62.c_str()), 0);
  EXPECT_EQ(GX_versioninfo_set_nameW(v.version, k63.c_str()), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_versioninfo_set_name(v.version, "a.b"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_versioninfo_set_name(v.version, "\"a.b\""), 0);
  EXPECT_EQ(GX_versioninfo_set_owner(v.version, "ann"), 0);
  EXPECT_EQ(GX_versioninfo_get_name(v.version, name), 0);
  EXPECT_STREQ(name, "ann.\"a.b\"");

  EXPECT_EQ(GX_versioninfo_set_parent_name(v.version, ".x"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_versioninfo_set_parent_name(v.version, "kob.DEFAULT"), 0);
  EXPECT_EQ(GX_versioninfo_get_parent_name(v.version, name), 0);
  EXPECT_STREQ(name, "kob.DEFAULT");
  EXPECT_EQ(GX_versioninfo_set_parent_name(v.version, "DEFAULT"), 0);
  EXPECT_EQ(GX_versioninfo_get_parent_name(v.version, name), 0);
  EXPECT_STREQ(name, "");
}

TEST(VersionInfo, FlagsDoNotTouchEachOther) {
  OwnVersion v;
  int32_t access = -1;
  uint8_t mvl = 0;
  v.version->flags |= 0x100;  // of the server's own
  EXPECT_EQ(GX_versioninfo_get_access(v.version, &access), 0);
  EXPECT_EQ(access, 0);
  EXPECT_EQ(GX_versioninfo_set_access(v.version, 3), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_versioninfo_set_access(v.version, 1), 0);
  EXPECT_EQ(GX_versioninfo_set_mvlflag(v.version, 16), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_versioninfo_set_mvlflag(v.version, 15), 0);
  EXPECT_EQ(GX_versioninfo_set_hidden(v.version, 5), 0);
  EXPECT_EQ(GX_versioninfo_get_access(v.version, &access), 0);
  EXPECT_EQ(access, 1);
  EXPECT_EQ(GX_versioninfo_get_mvlflag(v.version, &mvl), 0);
  EXPECT_EQ(mvl, 15);
  EXPECT_EQ(v.version->flags, 0x0F00010Au);
  EXPECT_EQ(GX_versioninfo_is_hidden(nullptr), 0);
}

TEST(Versions, ArgumentsAreCheckedBeforeAnythingIsSent) {
  OwnVersion v;
  const Text long_owner = Text(129, u'o') + u".n", long_name(194, u'n');
  using Call = std::function<int32_t(GX_CONNECTION*)>;
  const struct {
    int32_t release, status;
    Call call;
  } cases[] = {
      {105000, GXE_INVALID_PARAMETER, [](auto c) { return GX_version_deleteW(c, k64.c_str()); }},
      {105000, GXE_INVALID_PARAMETER,
       [&](auto c) { return GX_version_deleteW(c, long_owner.c_str()); }},
      {105000, GXE_INVALID_PARAMETER,
       [&](auto c) { return GX_version_deleteW(c, long_name.c_str()); }},
      {105000, GXE_INVALID_VERSION_NAME,
       [&](auto c) { return GX_version_renameW(c, u"a", long_name.c_str()); }},
      {105000, GXE_INVALID_PARAMETER, [](auto c) { return GX_version_lock(c, "a", 2); }},
      {105000, GXE_INVALID_VERSION_ID,
       [&](auto c) { return GX_version_get_info_by_id(c, 0, v.version); }},
      {105000, GXE_INVALID_STATE_ID,
       [&](auto c) { return GX_version_change_state(c, v.version, -1); }},
      {92003, GXE_INVALID_ID_RANGE,
       [&](auto c) { return GX_version_change_state64(c, v.version, int64_t{1} << 31); }},
      {105000, GXE_NULL_POINTER, [](auto c) { return GX_version_delete(c, nullptr); }},
  };
  for (const auto& c : cases) {
    ScriptedConnection connection({}, {.server = c.release});
    EXPECT_EQ(c.call(connection.handle()), c.status) << &c - cases;
  }
}

TEST(Versions, TravelWithTheirLocks) {
  OwnVersion v;
  GX_VERSIONINFO answer{};  // without a tag: the peer's is not taken over
  answer.version_id = 12;
  GX_VERSION_LOCK locks[2] = {};
  put(locks[1].username, u"größe");
  locks[1].lock_type = 2;
  GX_VERSIONINFO sent_version{};
  ScriptedConnection connection({
      expects(Command::VersionCreate,
              by([&](CHANLSYS* c) { return CH_read_version(c, &sent_version); }), int16_t{1}),
      sends(0, by([&](CHANLSYS* c) { return CH_write_version(c, &answer); })),
      expects(Command::VersionGetLocks, u"kob.DEFAULT"),
      sends(0, 2, by([&](CHANLSYS* c) { return CH_write_gx_version_lock_list(c, locks, 2); })),
      expects(Command::VersionGetLocks, u"kob.DEFAULT"),
      sends(0, 0),
  });
  OwnVersion result;
  ASSERT_EQ(GX_version_create(connection.handle(), v.version, 1, result.version), 0);
  EXPECT_EQ(view(sent_version.name), u"draft");
  int32_t id = 0, count = 0;
  EXPECT_EQ(GX_versioninfo_get_id(result.version, &id), 0);
  EXPECT_EQ(id, 12);

  GX_VERSION_LOCK_A* narrow = nullptr;
  ASSERT_EQ(GX_version_get_locks(connection.handle(), "kob.DEFAULT", &count, &narrow), 0);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(narrow[1].username, "größe");
  EXPECT_EQ(narrow[1].lock_type, GX_VERSION_EXCLUSIVE_AUTOLOCK);
  GX_version_free_locks(narrow, count);
  GX_VERSION_LOCK* wide = locks;
  EXPECT_EQ(GX_version_get_locksW(connection.handle(), u"kob.DEFAULT", &count, &wide), 0);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(wide, nullptr);
}

}  // namespace
}  // namespace kob
