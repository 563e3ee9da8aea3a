/*
 * Checks a UUID generator through its public functions: the form of the texts, that a batch has no
 * duplicates, the wide variant, and the statuses for a bad count and a null generator.
 */
#include <gmock/gmock.h>

#include <set>
#include <string>

#include "kob/status.h"
#include "kob/uuid.h"

namespace {

TEST(Uuids, ComeInBatchesOfDifferentTexts) {
  GX_UUIDGENERATOR* generator = nullptr;
  ASSERT_EQ(GX_uuidgenerator_create(&generator), 0);
  constexpr int32_t kCount = 101;
  char** list = nullptr;
  ASSERT_EQ(GX_uuidgenerator_get_uuids(generator, kCount, &list), 0);
  for (int32_t i = 0; i < kCount; ++i)
    EXPECT_THAT(list[i],
                testing::MatchesRegex(
                    "\\{[0-9A-F]{8}-[0-9A-F]{4}-4[0-9A-F]{3}-[0-9A-F]{4}-[0-9A-F]{12}\\}"));
  // A set drops duplicates, so one repeated text would leave 100 instead of 101.
  EXPECT_EQ(std::set<std::string>(list, list + kCount).size(), kCount);
  GX_uuidgenerator_free_uuids(list, kCount);

  WChar** wide = nullptr;
  ASSERT_EQ(GX_uuidgenerator_get_uuidsW(generator, 1, &wide), 0);
  // 32 digits, 4 hyphens and 2 braces.
  EXPECT_EQ(std::u16string_view(wide[0]).size(), 38u);
  GX_uuidgenerator_free_uuidsW(wide, 1);
  EXPECT_EQ(GX_uuidgenerator_get_uuidsW(generator, 0, &wide), GXE_INVALID_PARAMETER);
  EXPECT_EQ(GX_uuidgenerator_get_uuidsW(nullptr, 1, &wide), GXE_NULL_POINTER);
  GX_uuidgenerator_free(generator);
  GX_uuidgenerator_free(nullptr);
}

}  // namespace
