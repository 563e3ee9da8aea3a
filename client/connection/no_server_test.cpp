#include "client/connection/no_server.h"

#include <dlfcn.h>
#include <gtest/gtest.h>

#include <cstring>

// The driver of these tests is this program itself. Its memory can't be taken for malloc's: each
// piece lies behind a head, and what isn't given back is a leak.
namespace {

constexpr size_t kHead = 16;

template <class T>
T* lend(std::initializer_list<T> values) {
  auto* memory = static_cast<char*>(std::malloc(kHead + sizeof(T) * values.size()));
  return std::copy(values.begin(), values.end(), reinterpret_cast<T*>(memory + kHead)) -
         values.size();
}
WChar* lend(const WChar* text) {
  const size_t size = kob::view(text).size() + 1;
  auto* memory = static_cast<char*>(std::malloc(kHead + 2 * size));
  std::copy_n(text, size, reinterpret_cast<WChar*>(memory + kHead));
  return reinterpret_cast<WChar*>(memory + kHead);
}

template <class Record, size_t N>
Record named(WChar (Record::*field)[N], const WChar* name) {
  Record record{};
  kob::put(record.*field, name);
  return record;
}

}  // namespace

extern "C" {
GX_API int32_t noserver_free_memory(void* memory) {
  std::free(static_cast<char*>(memory) - kHead);
  return 0;
}
GX_API int32_t noserver_database_list(int64_t connection, int32_t* count, WChar*** names) {
  EXPECT_EQ(connection, 7);
  *names = lend({lend(u"main"), lend(u"other")});
  *count = 2;
  return 0;
}
GX_API int32_t noserver_get_dbms_functions(int64_t, int32_t* count, WChar***) {
  *count = 0;
  return 0;
}
GX_API int32_t noserver_table_describe(int64_t, const WChar* table, int16_t* count,
                                       GX_COLUMN_DEF** columns) {
  if (kob::view(table) != u"city") return GXE_TABLE_NOT_FOUND;
  *columns = lend(
      {named(&GX_COLUMN_DEF::column_name, u"id"), named(&GX_COLUMN_DEF::column_name, u"name")});
  *count = 2;
  return 0;
}
GX_API int32_t noserver_table_describe_indexes(int64_t, const WChar*, int16_t* count,
                                               GX_INDEX_DEF** indexes) {
  auto with_columns = named(&GX_INDEX_DEF::index_name, u"by_name");
  with_columns.num_columns = 2;
  with_columns.column_names = lend({lend(u"name"), lend(u"id")});
  with_columns.ascending = lend({1, 0});
  *indexes = lend({named(&GX_INDEX_DEF::index_name, u"empty"), with_columns});
  *count = 2;
  return 0;
}
GX_API int32_t noserver_table_list_tables(int64_t, int32_t types, int32_t* count, WChar*** tables,
                                          WChar*** columns, int32_t** spatial_types) {
  *tables = lend({lend(u"city"), lend(u"notes")});
  if (types & 2) *columns = lend<WChar*>({lend(u"shape"), nullptr});
  if (types & 2) *spatial_types = lend({11, 0});
  *count = 2;
  return 0;
}
GX_API int32_t noserver_table_metadata_get(int64_t, const WChar*, int32_t,
                                           GX_TABLE_METADATA* metadata) {
  GX_COLUMN_METADATA with_default{};
  with_default.default_value = lend(u"none");
  metadata->columns = lend({GX_COLUMN_METADATA{}, with_default});
  metadata->num_columns = 2;
  metadata->pk_columns = lend({lend(u"id")});
  metadata->num_pk_columns = 1;
  return 0;
}
GX_API int32_t noserver_registration_get_list(int64_t, GX_REGINFO** records, int32_t* count) {
  *records = lend({named(&GX_REGINFO::table_name, u"a"), named(&GX_REGINFO::table_name, u"b"),
                   named(&GX_REGINFO::table_name, u"c")});
  *count = 3;
  return 0;
}
GX_API int64_t noserver_layers_table_last_modified(int64_t) {
  return int64_t{1} << 40;
}
}  // extern "C"

namespace kob {
namespace {

const WChar* text(const WChar* units) {
  return units;
}

class Drivers : public testing::Test {
 protected:
  NoServerDriver driver_{dlopen(nullptr, RTLD_NOW), 7};
};

TEST_F(Drivers, ServeWhatTheyHave) {
  int64_t stamp = 0;
  EXPECT_EQ(driver_.layers_table_last_modified.ask(&stamp), GXE_SUCCESS);
  EXPECT_EQ(stamp, int64_t{1} << 40);
  EXPECT_EQ(driver_.table_lock(u"city", 1), GXE_FAILED);
  const NoServerDriver without_connection(dlopen(nullptr, RTLD_NOW), 0);
  EXPECT_EQ(without_connection.layers_table_last_modified.ask(&stamp), GXE_NOT_ALLOWED);
}

TEST_F(Drivers, TextsAreCopied) {
  std::vector<Text> texts;
  EXPECT_EQ(driver_.get_texts(driver_.database_list, &texts), GXE_SUCCESS);
  EXPECT_EQ(texts, (std::vector<Text>{u"main", u"other"}));
  texts.clear();
  EXPECT_EQ(driver_.get_texts(driver_.get_dbms_functions, &texts), GXE_SUCCESS);
  EXPECT_TRUE(texts.empty());
  EXPECT_EQ(driver_.get_texts(driver_.dbms_get_reserved_keyword_info, &texts), GXE_FAILED);
}

TEST_F(Drivers, DescriptionsAreTheCallers) {
  int16_t count = 5;
  GX_COLUMN_DEF* columns = nullptr;
  EXPECT_EQ(driver_.describe(u"nothing", &count, &columns), GXE_TABLE_NOT_FOUND);
  EXPECT_EQ(count, 0);
  ASSERT_EQ(driver_.describe(u"city", &count, &columns), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(view(columns[1].column_name), u"name");
  std::free(columns);

  GX_INDEX_DEF* indexes = nullptr;
  ASSERT_EQ(driver_.describe_indexes(u"city", &count, &indexes), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(indexes[0].column_names, nullptr);
  EXPECT_EQ(view(text(indexes[1].column_names[1])), u"id");
  EXPECT_EQ(indexes[1].ascending[0], 1);
  std::free(indexes[1].column_names);
  std::free(indexes[1].ascending);
  std::free(indexes);
}

TEST_F(Drivers, ListsOfTablesMayLackArrays) {
  int32_t count = 0, *types = nullptr;
  WChar **tables = nullptr, **columns = nullptr;
  ASSERT_EQ(driver_.list_tables(1, &count, &tables, &columns, &types), GXE_SUCCESS);
  EXPECT_EQ(columns, nullptr);
  EXPECT_EQ(types, nullptr);
  for (int32_t i = 0; i < count; ++i) std::free(tables[i]);
  std::free(tables);

  ASSERT_EQ(driver_.list_tables(2, &count, &tables, &columns, &types), GXE_SUCCESS);
  ASSERT_EQ(count, 2);
  EXPECT_EQ(view(text(columns[0])), u"shape");
  EXPECT_EQ(columns[1], nullptr);
  EXPECT_EQ(types[0], 11);
  for (int32_t i = 0; i < count; ++i) std::free(tables[i]);
  for (int32_t i = 0; i < count; ++i) std::free(columns[i]);
  std::free(tables);
  std::free(columns);
  std::free(types);
}

TEST_F(Drivers, MetadataOwnsItsTexts) {
  GX_TABLE_METADATA metadata{};
  ASSERT_EQ(driver_.get_metadata(u"city", 16, &metadata), GXE_SUCCESS);
  ASSERT_EQ(metadata.num_columns, 2);
  EXPECT_EQ(metadata.columns[0].default_value, nullptr);
  EXPECT_EQ(view(text(metadata.columns[1].default_value)), u"none");
  EXPECT_EQ(view(text(metadata.pk_columns[0])), u"id");
  std::free(metadata.columns[1].default_value);
  std::free(metadata.columns);
  std::free(metadata.pk_columns[0]);
  std::free(metadata.pk_columns);
}

TEST_F(Drivers, ListsOfRecordsAreOneBlock) {
  GX_REGINFO** list = nullptr;
  int32_t count = 0;
  ASSERT_EQ(driver_.get_registrations(&list, &count), GXE_SUCCESS);
  ASSERT_EQ(count, 3);
  EXPECT_EQ(static_cast<void*>(list[0]), static_cast<void*>(list + 4));
  EXPECT_EQ(view(list[2]->table_name), u"c");
  std::free(list);
}

}  // namespace
}  // namespace kob
