// What a server answers that SQLite never does.
#include <gtest/gtest.h>

#include "base/protocol/metadata_record.h"
#include "kob/layer.h"
#include "kob/table.h"
#include "tests/support/scripted_connection.h"

namespace kob {
namespace {

constexpr int32_t kSelect = GX_SELECT_PRIVILEGE;

// Each call uses up one expects and the sends behind it, in the order of the script. Calls refused
// for their mask or a null pointer have no entry there, since they fail before a request is sent.
// The last answer announces three names but holds two.
TEST(TableLists, AreWholeOrNothing) {
  ScriptedConnection connection({
      expects(Command::TableList, kSelect), sends(0, 1, u"größe"),
      expects(Command::TableListTables, 0x8), sends(0, 2, u"a", 2, u"shape", 7, u"b", 1),
      expects(Command::TableListTables, 0x2), sends(0, 1, u"a", 2, u"shape", 7),
      expects(Command::TableListTables, 0x2), sends(0, 1, u"a", 2, u"shape", 7),
      expects(Command::TableList, kSelect), sends(0, 3, u"a", u"b"),  // and no more
  });
  connection.state().release.release = 109504;
  int32_t count = 9, *types = nullptr;
  char **tables = nullptr, **columns = nullptr;
  EXPECT_EQ(GX_table_list(connection.handle(), 1, &count, &tables), GXE_INVALID_PARAMETER);
  ASSERT_EQ(GX_table_list(connection.handle(), kSelect, &count, &tables), 0);
  ASSERT_EQ(count, 1);
  EXPECT_STREQ(tables[0], "größe");
  GX_table_free_list(count, tables);

  const auto list = [&](int32_t mask, char*** place) {
    return GX_table_list_tables(connection.handle(), mask, &count, &tables, place, &types);
  };
  EXPECT_EQ(list(0x10, &columns), GXE_INVALID_PARAMETER);
  EXPECT_EQ(list(0x8, nullptr), GXE_NULL_POINTER);
  ASSERT_EQ(list(0x8, &columns), 0);
  ASSERT_EQ(count, 2);
  EXPECT_STREQ(columns[0], "shape");
  EXPECT_EQ(types[0], 7);
  // The script says 2 for "a" and puts a column and its type behind it; for "b" it says 1 and
  // nothing follows, which comes out as a null name and type 0.
  EXPECT_EQ(columns[1], nullptr);
  EXPECT_EQ(types[1], 0);
  GX_table_free_table_list(count, tables, columns, types);
  // Without 0x8 the place for the columns may be null. If one is given, the array is made but its
  // entry stays null, although the server sent "shape".
  ASSERT_EQ(list(0x2, nullptr), 0);
  GX_table_free_table_list(count, tables, nullptr, types);
  ASSERT_EQ(list(0x2, &columns), 0);
  ASSERT_NE(columns, nullptr);
  EXPECT_EQ(columns[0], nullptr);
  GX_table_free_table_list(count, tables, columns, types);

  // count is still 1 and tables still holds the address freed above, so 0 and nullptr can come
  // only from the failed call.
  EXPECT_EQ(GX_table_list(connection.handle(), kSelect, &count, &tables), GXE_NETWORK_IO);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(tables, nullptr);
}

TEST(TableLists, OfLocatorsHaveTheirDefinitions) {
  GX_LOCATORINFO street{};
  std::memcpy(street.tag, "LoC", 4);
  put(street.name, u"street");
  const auto sends_street = [&] {
    return sends(0, by([&](CHANLSYS* c) { return CH_write_locator(c, &street); }));
  };
  // Three rounds of get(): the ids of the table first, then one request for each id. In the second
  // round id 8 is refused after 7 was read, which must drop the whole list.
  ScriptedConnection connection({
      expects(Command::TableGetLocator, u"city"),
      sends(0, 2, 7, 8),
      expects(Command::LocatorGetInfoById, 7),
      sends_street(),
      expects(Command::LocatorGetInfoById, 8),
      sends_street(),
      expects(Command::TableGetLocator, u"city"),
      sends(0, 2, 7, 8),
      expects(Command::LocatorGetInfoById, 7),
      sends_street(),
      expects(Command::LocatorGetInfoById, 8),
      sends(GXE_NO_PERMISSION),
      expects(Command::TableGetLocator, u"city"),
      sends(0, 0),
  });
  GX_LOCATORINFO** list = nullptr;
  int32_t count = 0;
  const auto get = [&] {
    return GX_table_get_locator_list(connection.handle(), "city", &list, &count);
  };
  ASSERT_EQ(get(), 0);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(view(list[1]->name), u"street");
  GX_table_free_locator_list(count, list);
  EXPECT_EQ(get(), GXE_NO_PERMISSION);
  EXPECT_EQ(count, 0);
  EXPECT_EQ(list, nullptr);
  EXPECT_EQ(get(), 0);
  EXPECT_EQ(count, 0);
}

}  // namespace
}  // namespace kob
