#include <gtest/gtest.h>

#include "base/protocol/instance_record.h"
#include "base/protocol/lock_record.h"
#include "client/admin/server_programs.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

// Callers free what they have, also when the connection is refused.
template <class Item>
bool gives_empty_list(int32_t (*get)(GX_CONNECTION*, Item**, int32_t*)) {
  Item never_made{};
  Item* list = &never_made;
  int32_t count = 5;
  return get(nullptr, &list, &count) != GXE_SUCCESS && !list && count == 0;
}

TEST(InstanceActivity, ListsOfARefusedConnectionAreEmpty) {
  EXPECT_TRUE(gives_empty_list(GX_connection_get_instance_layerlocks));
  EXPECT_TRUE(gives_empty_list(GX_connection_get_instance_usersW));
  EXPECT_TRUE(gives_empty_list(GX_connection_get_instance_users));
  EXPECT_TRUE(gives_empty_list(GX_connection_get_instance_objectlocks));
  EXPECT_TRUE(gives_empty_list(GX_connection_get_instance_list));
}

TEST(InstanceActivity, ListsAreTheCallers) {
  const GX_INSTANCE_STATE_LOCK locks[] = {{7, int64_t{1} << 40, 3}, {8, 2, 1}};
  GX_OBJECTLOCKINFO objects[3] = {};
  objects[2].object_id = 12;
  ScriptedConnection connection({
      expects(Command::GetAllStateLocks),
      sends(0, 2,
            by([&](CHANLSYS* c) { return CH_write_gx_instance_state_lock_list(c, locks, 2); })),
      expects(Command::GetAllObjectLocks),
      sends(0, 3, by([&](CHANLSYS* c) { return CH_write_object_lock_list(c, objects, 3); })),
      expects(Command::GetAllTableLocks),
      sends(0, 0),
      expects(Command::GetAllLayerLocks),
      sends(0, GXE_NO_PERMISSION),
  });
  GX_CONNECTION* handle = connection.handle();
  GX_INSTANCE_STATE_LOCK* list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_connection_get_instance_statelocks(handle, &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(list[0].state_id, int64_t{1} << 40);
  GX_instance_free_state_locks(list, count);

  GX_OBJECTLOCKINFO** pointers = nullptr;
  ASSERT_EQ(GX_connection_get_instance_objectlocks(handle, &pointers, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(pointers[2]->object_id, 12);
  EXPECT_STREQ(pointers[0]->tag, "ObL");
  GX_objectlock_free_list(count, pointers);

  GX_INSTANCE_TABLE_LOCK* tables = nullptr;
  EXPECT_EQ(GX_connection_get_instance_tablelocks(handle, &tables, &count), GXE_SUCCESS);
  GX_INSTANCE_LOCK* layers = nullptr;
  EXPECT_EQ(GX_connection_get_instance_layerlocks(handle, &layers, &count), GXE_NO_PERMISSION);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(layers, nullptr);
  connection.state().release.release = 89999;
  EXPECT_EQ(GX_connection_get_instance_layerlocks(handle, &layers, &count),
            GXE_RELEASE_UNSUPPORTED);
}

TEST(InstanceActivity, UsersInNarrowText) {
  GX_INSTANCE_USER user{};
  user.server_id = 5;
  put(user.node_name, u"\u0141odz");
  put(user.user_name, u"j\u00fcrgen");
  ScriptedConnection connection(
      {expects(Command::GetAllUsersList),
       sends(0, 1, by([&](CHANLSYS* c) { return CH_write_gx_instance_user_list(c, &user, 1); }))});
  GX_INSTANCE_USER_A* users = nullptr;
  int32_t count = 0;
  ASSERT_EQ(GX_connection_get_instance_users(connection.handle(), &users, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 1);
  EXPECT_EQ(users->server_id, 5);
  EXPECT_STREQ(users->node_name, "Łodz");
  EXPECT_STREQ(users->user_name, "j\xc3\xbcrgen");
  GX_instance_free_users(users, count);
}

TEST(InstanceActivity, Instances) {
  GX_INSTANCEINFO sent[2] = {};
  put(sent[1].name, u"gis");
  sent[1].instance_id = 4;
  sent[1].creation_date = 1'000'000'000;
  ScriptedConnection connection(
      {expects(Command::InstanceGetList),
       sends(0, 2, by([&](CHANLSYS* c) { return CH_write_instance_list(c, sent, 2); }))});
  GX_INSTANCEINFO** list = nullptr;
  int32_t count = 0, type = 0;
  ASSERT_EQ(GX_connection_get_instance_list(connection.handle(), &list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  const struct {
    int32_t type, year;
    const char* name;
  } expected[] = {{1, 0, ""}, {2, 101, "gis"}};
  for (int i = 0; i < 2; ++i) {
    char name[130];
    GX_TM date;
    EXPECT_EQ(GX_instanceinfo_get_type(list[i], &type), GXE_SUCCESS);
    EXPECT_EQ(type, expected[i].type);
    EXPECT_EQ(GX_instanceinfo_get_name(list[i], name), GXE_SUCCESS);
    EXPECT_STREQ(name, expected[i].name);
    EXPECT_EQ(GX_instanceinfo_get_creation_date(list[i], &date), GXE_SUCCESS);
    EXPECT_EQ(date.tm_year, expected[i].year);
  }
  GX_instance_free_instance_list(count, list);
  EXPECT_EQ(GX_instanceinfo_get_type(nullptr, &type), GXE_BAD_INSTANCEINFO);
}

}  // namespace
}  // namespace kob
