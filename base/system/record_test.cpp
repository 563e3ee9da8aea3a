#include "base/system/record.h"

#include <gtest/gtest.h>

struct Town {
  char tag[4];
  int32_t people;
  WChar name[5];
};
KOB_RECORD(Town, "ToW", -42);

namespace kob {
namespace {

TEST(Record, LivesFromCreateToRelease) {
  Town* town = nullptr;
  ASSERT_EQ(record::create(&town), GXE_SUCCESS);
  EXPECT_STREQ(town->tag, "ToW");
  EXPECT_EQ(record::check(town), GXE_SUCCESS);
  town->tag[0] = 'W', town->tag[2] = 'T';  // what a released one looks like
  EXPECT_EQ(record::check(town), -42);
  EXPECT_EQ(record::check<Town>(nullptr), -42);
  record::release(town);
  record::release<Town>(nullptr);
  EXPECT_EQ(record::create<Town>(nullptr), GXE_NULL_POINTER);
}

TEST(Record, AccessorsCheckTheRecordFirst) {
  Town* town = nullptr;
  ASSERT_EQ(record::create(&town), GXE_SUCCESS);
  int64_t people = 0;
  WChar name[5];
  EXPECT_EQ(record::set(town, &Town::people, 7), GXE_SUCCESS);
  EXPECT_EQ(record::get(town, &Town::people, &people), GXE_SUCCESS);
  EXPECT_EQ(people, 7);
  EXPECT_EQ(record::set(town, &Town::name, u"Ulms!"), GXE_INVALID_PARAMETER);
  EXPECT_EQ(record::set(town, &Town::name, u"Ulm"), GXE_SUCCESS);
  EXPECT_EQ(record::get(town, &Town::name, name), GXE_SUCCESS);
  EXPECT_EQ(view(name), u"Ulm");
  EXPECT_EQ(record::get(town, &Town::people, static_cast<int32_t*>(nullptr)), GXE_NULL_POINTER);
  EXPECT_EQ(record::get<Town>(nullptr, &Town::people, static_cast<int32_t*>(nullptr)), -42);
  record::release(town);
}

}  // namespace
}  // namespace kob
