#include <gtest/gtest.h>

#include "base/protocol/column_record.h"
#include "base/protocol/lock_record.h"
#include "client/version/lock_info.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

TEST(LockInfo, TellsWhatIsNotThere) {
  GX_LOCKINFO* lock = nullptr;
  ASSERT_EQ(GX_lockinfo_create(&lock), 0);
  GX_TM time;
  char name[161];
  EXPECT_EQ(GX_lockinfo_get_lock_time(lock, &time), 1);
  EXPECT_EQ(GX_lockinfo_get_object_name(lock, name), 1);
  EXPECT_STREQ(name, "");
  EXPECT_EQ(GX_lockinfo_set_object_name(lock, std::string(160, 'x').c_str()), 0);
  EXPECT_EQ(GX_lockinfo_get_object_name(lock, name), 0);
  EXPECT_EQ(GX_lockinfo_set_object_name(lock, std::string(161, 'x').c_str()),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_lockinfo_set_lock_owner(lock, "a.b"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_lockinfo_set_lock_owner(lock, "\"a.b\""), 0);
  EXPECT_EQ(GX_lockinfo_set_object_type(lock, 7), GXE_INVALID_PARAMETER);
  GX_lockinfo_free(lock);
}

TEST(LockList, AsksTheTablesOfTheDatabase) {
  GX_LOCKINFO filter{};
  GXS_initialize_lockinfo(&filter);
  put(filter.object_name, u"o'ne");
  filter.object_type = GX_LOCKINFO_OBJECT_TYPE_STATETREE;
  const auto has = [](std::vector<TextView> parts) {
    return by([parts](CHANLSYS* c) {
      WChar* sql = nullptr;
      int32_t status = CH_read_dynamic_string(c, &sql);
      for (const TextView part : parts)
        if (!status && view(sql).find(part) == TextView::npos) status = -1;
      std::free(sql);
      return status;
    });
  };
  ScriptedConnection connection({
      expects(Command::PurgeUnusedConnections),
      sends(GXE_NOT_ALLOWED),
      expects(Command::CreateStream),
      sends(7, 1000, 1000, 10, 0),
      expects(Command::PrepareSql, 7,
              has({u"('STATETREE')::VARCHAR(16)", u"LOWER(j.object_name) = LOWER('o''ne')"}),
              int16_t{0}),
      sends(GXE_DBMS_ERROR),
      expects(Command::GetstreamError, 7),
      sends(0),
      expects(Command::CloseStream, 7, 1),
      sends(0),
  });
  put(connection.state().release.desc, u"PostgreSQL");
  GX_LOCKINFO** locks = nullptr;
  int32_t count = 0;
  EXPECT_EQ(GX_lockinfo_get_list(connection.handle(), &filter, &locks, &count), GXE_DBMS_ERROR);
  put(connection.state().release.desc, u"SQLite");
}

TEST(ObjectLocks, AnExampleChoosesThem) {
  GX_OBJECTLOCKINFO example{}, locks[3] = {};
  GXS_initialize_objectlockinfo(&example);
  locks[2].object_id = 9;
  GX_OBJECTLOCKINFO sent_example{};
  ScriptedConnection connection({
      expects(Command::ObjectLockGetList,
              by([&](CHANLSYS* c) { return CH_read_object_lock(c, &sent_example); })),
      sends(0, 3, by([&](CHANLSYS* c) { return CH_write_object_lock_list(c, locks, 3); })),
  });
  EXPECT_EQ(GX_objectlock_lock(connection.handle(), &example, 2), GXE_INVALID_PARAMETER);
  GX_OBJECTLOCKINFO** list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_objectlock_get_list(connection.handle(), nullptr, &list, &count), 0);
  EXPECT_EQ(sent_example.application_id, 1);
  EXPECT_EQ(sent_example.lock_mode, 99);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(list[2]->object_id, 9);
  std::free(list);
}

}  // namespace
}  // namespace kob
