/*
 * Exercises service lookup, UUID creation and printing, and the group lists of users, against the
 * real machine. Since the machine's own tables answer, the cases ask for things that hold widely,
 * such as a root user with at least one group, and accept a system that lists no services.
 */
#include "base/system/host.h"

#include <arpa/inet.h>
#include <gmock/gmock.h>

#include <set>

namespace {

TEST(Host, ServicesByNameAndNumber) {
  servent own{};
  const struct {
    const char* name;
    int port;  // 0: none
  } cases[] = {{"port:6400", 6400}, {"PORT:1", 1}, {"port:99999", 0}, {"port:x", 0},
               {"64001", 64001},    {"http", 80},  {"nonsense", 0},   {"0", 0}};
  for (const auto& c : cases) {
    const servent* found = GXS_GetServByName(c.name, "tcp", &own);
    if (strcmp(c.name, "http") == 0 && !found) continue;  // a machine without a list of services
    EXPECT_EQ(found ? ntohs(static_cast<uint16_t>(found->s_port)) : 0, c.port) << c.name;
  }
}

TEST(Host, UuidsAreNewAndPrintTheirFieldsAsNumbers) {
  GXS_UUID_generator* generator = nullptr;
  ASSERT_EQ(GXS_UUID_create_generator(&generator), 0);
  EXPECT_EQ(GXS_UUID_generator_ok(generator), 1);
  uint8_t uuids[50][16];
  int32_t count = 0;
  EXPECT_EQ(GXS_UUID_generate(generator, 50, uuids, &count), 0);
  std::set<std::string> texts;
  for (const auto& uuid : uuids) {
    char text[39];
    GXS_UUID_to_string(uuid, text);
    // The version digit 4 is the upper half of byte 7, not byte 6, because the third field is
    // printed as a little-endian number.
    EXPECT_THAT(text,
                testing::MatchesRegex(
                    "\\{[0-9A-F]{8}-[0-9A-F]{4}-4[0-9A-F]{3}-[89AB][0-9A-F]{3}-[0-9A-F]{12}\\}"));
    texts.insert(text);
  }
  EXPECT_EQ(texts.size(), 50u);
  GXS_UUID_free_generator(generator);
  EXPECT_EQ(GXS_UUID_generator_ok(nullptr), 0);
  const uint8_t counted[16] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};
  char text[39];
  // Bytes 0 to 3 come out reversed as 03020100, then 4 and 5 as 0504 and 6 and 7 as 0706; the
  // remaining eight keep their order.
  GXS_UUID_to_string(counted, text);
  EXPECT_STREQ(text, "{03020100-0504-0706-0809-0A0B0C0D0E0F}");
}

TEST(Host, GroupsOfAUser) {
  int32_t count = -1;
  char** groups = nullptr;
  EXPECT_EQ(GXS_GetUserGroups("root", &count, &groups), 0);
  EXPECT_GE(count, 1);
  GXS_FreeGroups(count, groups);
  EXPECT_EQ(GXS_GetUserGroups("nobody knows him", &count, &groups), 0);
  EXPECT_EQ(count, 0);
}

}  // namespace
