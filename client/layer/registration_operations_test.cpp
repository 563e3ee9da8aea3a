/*
 * Runs the calls that create, alter, look up, delete and list registrations against a connection
 * whose server side is a script. The first test collects what is refused, with no exchange
 * scripted. The second plays five exchanges, so its calls must keep the order of the script; a
 * list has to arrive complete or leave the caller's outputs empty.
 */
#include <gtest/gtest.h>

#include "base/protocol/registration_record.h"
#include "client/layer/registration.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

GX_REGINFO record(int64_t flags = 0, uint64_t minimum_id = 1) {
  GX_REGINFO r = new_registration();
  put(r.table_name, u"city");
  put(r.rowid_column, u"id");
  r.object_flags = flags;
  r.minimum_id = minimum_id;
  return r;
}

TEST(Registration, IsRefusedWhereItCanNotBe) {
  // The first is 2^31, one past a signed 32-bit id, and the second 2^32, one past an unsigned one.
  // Release 105000 is expected to refuse 2147483648 already.
  constexpr uint64_t kBig = uint64_t{INT32_MAX} + 1, kHuge = uint64_t{UINT32_MAX} + 1;
  const struct {
    int32_t server, instance;
    GX_REGINFO record;
    int32_t status;
  } cases[] = {
      {102000, 102000, record(0x3, kHuge), GXE_OVERFLOW_32BIT},
      {102000, 102000, record(0x13), GXE_RELEASE_UNSUPPORTED},
      {105000, 102000, record(0x13), GXE_UNSUPPORTED_BY_INSTANCE_RELEASE},
      {105000, 105000, record(0x3, kBig), GXE_OVERFLOW_32BIT},
      {105000, 105000, record(int64_t{1} << 40), GXE_RELEASE_UNSUPPORTED},
  };
  // The second and third cases share a record and an instance release, so the server's release
  // alone decides which status is due.
  for (const auto& c : cases) {
    ScriptedConnection connection({}, {.server = c.server});
    connection.state().instance_release.release = c.instance;
    connection.state().column_names.allowed = 128;
    EXPECT_EQ(GX_registration_create(connection.handle(), &c.record), c.status);
    EXPECT_EQ(GX_registration_alter(connection.handle(), &c.record), GXE_INVALID_REGISTRATION_ID);
  }
  ScriptedConnection connection({});
  GX_REGINFO r = record();
  EXPECT_EQ(GX_registration_get_infoW(connection.handle(), Text(420, u't').c_str(), &r),
            GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_registration_get_info(connection.handle(), std::string(420, 't').c_str(), &r),
            GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(GX_registration_delete(connection.handle(), ""), GXE_TABLE_NOT_FOUND);
}

TEST(Registration, ListsAreWholeOrNotThere) {
  const GX_REGINFO all[] = {record(1), record(2), record(3)};
  const int32_t changes[] = {5, 6, 8};
  // The count is copied into the inner function, which outlives this call; the records are only
  // referred to, so they are declared before the connection.
  const auto list = [&](uint32_t count) {
    return by([&all, count](CHANLSYS* c) { return CH_write_registration_list(c, all, count); });
  };
  ScriptedConnection connection({
      expects(Command::RegistrationGetModList, 7),
      sends(0, 3, list(3), by([&](CHANLSYS* c) { return CH_write_long_array(c, changes, 3); })),
      expects(Command::RegistrationGetDependentTab, u"city"),
      sends(GXE_TABLE_NOT_REGISTERED),
      expects(Command::RegistrationGetDependentTab, u"city"),
      sends(GXE_DBMS_UNREACHABLE),
      expects(Command::RegistrationGetDependentTab, u"city"),
      sends(0, 2, u"größe", u"b"),
      expects(Command::RegistrationGetList),
      sends(0, 3, list(2)),
  });
  GX_REGINFO** records = nullptr;
  uint32_t* modified_in = nullptr;
  int32_t count = 0;
  ASSERT_EQ(
      GX_registration_get_modified_list(connection.handle(), 7, &records, &modified_in, &count), 0);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(records[2]->object_flags, 3);
  EXPECT_EQ(modified_in[2], 8u);
  GX_registration_free_info_list(count, records);
  free(modified_in);

  char** tables = nullptr;
  // A table that isn't registered is no error here but a list of none; the next call shows that
  // another status comes through.
  EXPECT_EQ(GX_registration_get_dependent_tables(connection.handle(), "city", &tables, &count), 0);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(GX_registration_get_dependent_tables(connection.handle(), "city", &tables, &count),
            GXE_DBMS_UNREACHABLE);
  ASSERT_EQ(GX_registration_get_dependent_tables(connection.handle(), "city", &tables, &count), 0);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(tables[0], "größe");
  GX_registration_free_dependent_tables(tables, &count);
  EXPECT_EQ(count, 0);

  // The script announces three records but writes two. `records` still holds the address of the
  // list freed above, so the null shows that a failed call resets it.
  EXPECT_EQ(GX_registration_get_info_list(connection.handle(), &records, &count), GXE_NETWORK_IO);
  EXPECT_EQ(records, nullptr);
  EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace kob
