/*
 * Tests packing, unpacking, signatures and key storage through both the C++ functions and the
 * exported ones. Two objects at namespace scope first direct the key setting into a temporary
 * folder, and every test then shares the one set of keys read from there. Most tests pack a text,
 * then unpack it or look at its form and length; others hand in damaged texts or unknown schemes
 * and expect a refusal.
 */
#include "base/system/password.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <ctime>

#include "base/system/text.h"
#include "tests/support/temp_folder.h"

namespace kob::password {
namespace {

// Before anything else asks for the keys, which are read once.
const test::TempFolder key_folder;
// Objects of one file are constructed in the order they stand, so the folder exists before its
// path goes into the variable.
const test::ScopedVariable key_variable("KOBKEYFILE", key_folder.file("sub/keys").c_str());

TEST(Password, ComesBackFromEveryScheme) {
  const std::string texts[] = {"x", "geheim", "Straße日本", std::string(500, 'p')};
  for (const std::string& text : texts) {
    for (int scheme = 0; scheme <= 4; ++scheme) {
      SCOPED_TRACE(scheme);
      const std::string packed = pack(text, scheme).value();
      EXPECT_EQ(packed.size(), OVRA_string_pack_length(text.c_str(), scheme));
      // A single letter may turn up in a packed text by chance, so "x" is left out here.
      if (text.size() > 1) EXPECT_EQ(packed.find(text), std::string::npos);
      const Unpacked unpacked = unpack(packed, scheme).value();
      EXPECT_EQ(unpacked.text, text);
      EXPECT_NEAR(unpacked.time, std::time(nullptr), 2);
    }
  }
  EXPECT_EQ(pack("", 4), "");
  EXPECT_EQ(unpack("", 2)->text, "");
}

TEST(Password, ScrambledTextNeverLooksLikeTheNewForm) {
  // Packings of one text differ from call to call, as the last line of this test shows, so one try
  // proves little. The remainder runs through schemes 0 to 3, 500 times each.
  for (int i = 0; i < 2000; ++i) EXPECT_NE(pack("x", i % 4).value()[0], '.');
  EXPECT_EQ(pack("x", 4).value().substr(0, 2), ".h");
  EXPECT_NE(pack("x", 0), pack("x", 0));
}

TEST(Password, DamagedTextIsRefused) {
  const std::string good = pack("geheim", 4).value();
  // In turn: a lone dot, a mark without a body, an unknown letter after the dot, a text cut short,
  // one without its dot, and a body of exclamation marks.
  for (const std::string& bad :
       {std::string("."), std::string(".h"), std::string(".z") + good.substr(2), good.substr(0, 10),
        good.substr(1), std::string(".h!!!!")}) {
    EXPECT_FALSE(unpack(bad, 4)) << bad;
  }
  EXPECT_FALSE(unpack("short", 0));
  EXPECT_FALSE(unpack(good, 5));
  EXPECT_FALSE(unpack(good, -1));
  char out[64];
  EXPECT_EQ(GXS_string_net2mem(".x", out, nullptr), -1);
}

TEST(Password, ThePeersReleaseChooses) {
  char packed[100];
  int32_t release = 0;
  // 83000 lies just below 83001, so scheme 0 is chosen, and the result counts as old.
  EXPECT_EQ(GXS_string_repack("x", 83000, packed), 11);
  EXPECT_EQ(GXS_string_is_new(packed, &release), 0);
  EXPECT_GT(GXS_string_repack("x", 101007, packed), 11);
  EXPECT_EQ(GXS_string_is_new(packed, &release), 1);
  EXPECT_EQ(release, 101007);
  char text[100];
  EXPECT_EQ(GXS_string_unpack(packed, 89305, text, nullptr), 1);
  // The two sides name one scheme by different releases: 90000 in the client's column and 89000 in
  // the server's both mean scheme 2.
  EXPECT_EQ(GXS_string_repack("x", 90000, packed), 11);
  EXPECT_EQ(GXS_string_unpack(packed, 89000, text, nullptr), 1);
  EXPECT_STREQ(text, "x");
}

TEST(Password, WideTextKnowsItsRoom) {
  char packed[200];
  WChar text[8];
  ASSERT_EQ(GXS_string_repackW(u"pässe", packed), 0);
  // The text has five units and needs a sixth for its terminator. With room for five it is
  // refused, and the output is left empty rather than cut.
  EXPECT_EQ(GXS_string_unpackW(packed, 6, text, nullptr), 0);
  EXPECT_EQ(view(text), u"pässe");
  EXPECT_EQ(GXS_string_unpackW(packed, 5, text, nullptr), GXE_BUFFER_TOO_SMALL);
  EXPECT_EQ(view(text), u"");
}

TEST(Password, KeysAreKeptForTheirOwnerOnly) {
  // Packing asks for the keys, so the file surely exists before its mode is read.
  pack("x", 0);
  struct stat status;
  ASSERT_EQ(stat(key_folder.file("sub/keys").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0600u);
  char key[9];
  EXPECT_EQ(OVRA_get_jclient_key(key), 0);
  EXPECT_EQ(strlen(key), 8u);
}

TEST(Password, SignaturesAndHashes) {
  uint8_t signature[64];
  EXPECT_EQ(GXS_string_signature(u"text", signature), 0);
  EXPECT_EQ(GXS_string_matches_signature(u"text", signature), 1);
  EXPECT_EQ(GXS_string_matches_signature(u"texT", signature), 0);
  char hash[65];
  EXPECT_EQ(GXS_string_sha256_hash_string(u"", hash), 0);
  EXPECT_STREQ(hash, "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
}

}  // namespace
}  // namespace kob::password
