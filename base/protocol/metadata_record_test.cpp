/*
 * Sends metadata, log files and locators through pairs of connected channels and compares what
 * arrives with what was written. The releases given to a pair select the layout, and most cases
 * run both in process and over XDR. Other cases catch the raw posts of a writer and compare them
 * with bytes built by hand, which pins offsets and padding that a round trip can't show. The
 * locator tests share a fixture that owns the properties to be written.
 */
#include "base/protocol/metadata_record.h"

#include <gmock/gmock.h>

#include "base/system/arrays.h"
#include "base/system/wide_string.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
// The releases lie close to the borders between layouts: k102 and k91 differ by one in both
// numbers, and 81199 is the last release below the 81200 that old_layout() asks for.
constexpr Releases kNow{103002, 89312}, k102{92007, 89103}, k91{92006, 89102}, k81{81199, 81199};

TEST(MetadataRecord, CrossesInEveryLayout) {
  GX_METADATAINFO written{};
  memcpy(written.tag, "MtD", 4);
  written.record_id = 1;
  put(written.object_name, u"roads");
  put(written.object_database, u"db");
  put(written.object_owner, u"me");
  written.object_type = 2;
  put(written.class_name, u"map");
  put(written.property, u"colour");
  put(written.value, u"red");
  put(written.description, u"of lines");
  // The top bit is set, so a date that was taken for a signed number on its way would show.
  written.date = 0x90000000;
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k102, k91, k81}) {
      ChannelPair pair(kind, releases);
      GX_METADATAINFO read[2] = {}, expected = written;
      // The tag is set beforehand because the whole records are compared below, and reading is not
      // relied on to fill it in.
      memcpy(read[0].tag, "MtD", 4);
      // A value left over from before, which a read from a k81 peer must clear.
      put(read[0].object_database, u"x");
      if (releases.server == k81.server) expected.object_database[0] = 0;
      // Room for two goes in, though only one record is sent.
      int32_t count = 2;
      ASSERT_EQ(pair.exchange([&] { return CH_write_metadata_list(pair.client, &written, 1); },
                              [&] { return CH_read_metadata_list(pair.server, read, &count); }),
                GXE_SUCCESS);
      EXPECT_EQ(view(read[0].object_database), view(expected.object_database));
      // Only the texts have to agree, not the bytes behind their ends: for k81 the expected array
      // still has the b of "db" behind its null, the one read has not. Levelling them lets memcmp
      // check the rest.
      memcpy(read[0].object_database, expected.object_database, sizeof expected.object_database);
      EXPECT_EQ(memcmp(read, &expected, sizeof expected), 0);
    }
  }
  // From object_type on, both old layouts are the same, so the expected posts share this part.
  const auto tail = Bytes()
                        .add(2)
                        .text("map", 32)
                        .text("colour", 32)
                        .text("red", 255)
                        .text("of lines", 65)
                        .add(0x90000000);
  const auto head = Bytes().text("MtD", 4).add(1).text("roads", 160);
  ChannelPair near(CH_KIND_IN_PROCESS, k91), nearer(CH_KIND_IN_PROCESS, k81);
  // The zeros are the padding before object_type: two bytes from 426 to 428 with the database,
  // three from 297 to 300 without it.
  EXPECT_THAT(near.posts([&] { return CH_write_metadata(near.client, &written); }),
              ElementsAre(Bytes(head).text("db", 129).text("me", 129).zeros(2).str() + tail.str()));
  EXPECT_THAT(nearer.posts([&] { return CH_write_metadata(nearer.client, &written); }),
              ElementsAre(Bytes(head).text("me", 129).zeros(3).str() + tail.str()));
}

TEST(LogfileRecord, CrossesInEveryLayout) {
  GX_LOGINFO written{};
  memcpy(written.tag, "LoG", 4);
  memcpy(written.registration.tag, "ReG", 4);
  put(written.logfile_name, u"selected");
  put(written.table_name, u"db.me.roads");
  put(written.spatial_column, u"shape");
  written.registration_id = 1, written.logfile_id = 2, written.server1952 = 3, written.flags = 8;
  written.session_tag = 0x90000000, written.server1964 = 5;
  put(written.registration.table_name, u"roads");
  written.registration.minimum_id = 6;
  written.server3608 = 7;
  put(written.server4128, u"behind");
  // 89001 is just below the 89002 that old_layout() asks for, so it gets the block that ends with
  // the registration.
  for (const Releases& releases : {kNow, k102, k91, Releases{89001, 89001}}) {
    for (int32_t kind : kKinds) {
      ChannelPair pair(kind, releases);
      GX_LOGINFO read{}, expected = written;
      memcpy(read.tag, "LoG", 4);
      // Peers without the fields at the end, and XDR, which leaves them out.
      if (releases.server == 89001 || kind == CH_KIND_XDR) {
        expected.server3608 = 0;
        memset(expected.server4128, 0, sizeof expected.server4128);
      }
      // Between new peers no tag crosses over XDR and finish() sets none. For the older layouts it
      // does, so there "ReG" is expected.
      if (releases.server == kNow.server && kind == CH_KIND_XDR) expected.registration.tag[0] = 0;
      ASSERT_EQ(pair.exchange([&] { return CH_write_logfile(pair.client, &written); },
                              [&] { return CH_read_logfile(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_STREQ(read.registration.tag, expected.registration.tag);
      // Clearing the first byte left "eG" behind it in the expected tag. As the texts were found
      // equal above, the bytes are levelled before the whole records are compared.
      memcpy(expected.registration.tag, read.registration.tag, 4);
      EXPECT_EQ(memcmp(&read, &expected, sizeof expected), 0) << releases.server << kind;
    }
  }
  ChannelPair pair(CH_KIND_IN_PROCESS, k91);
  const auto posts = pair.posts([&] { return CH_write_logfile(pair.client, &written); });
  ASSERT_THAT(posts, ElementsAre(SizeIs(2316)));
  // The first 904 bytes are everything before the registration, which starts at 900, and its tag.
  EXPECT_EQ(posts[0].substr(0, 904), Bytes()
                                         .text("LoG", 4)
                                         .text("selected", 420)
                                         .text("db.me.roads", 420)
                                         .text("shape", 32)
                                         .add(1)
                                         .add(2)
                                         .add(3)
                                         .add(8)
                                         .add(0x90000000)
                                         .add(5)
                                         .text("ReG", 4)
                                         .str());
  // Behind server3608 come two empty texts of 129 bytes each, then server4128, then two bytes of
  // padding up to 2316.
  EXPECT_EQ(posts[0].substr(1632), Bytes().add(7).zeros(258).text("behind", 420).zeros(2).str());
}

// Holds two locators, one without properties and one with a single property, so that lists mix
// both cases. The arrays belong to the fixture; those that a read allocates belong to the test.
class LocatorRecord : public testing::Test {
 protected:
  LocatorRecord() {
    for (int i = 0; i < 2; ++i) {
      GX_LOCATORINFO& r = written_[i];
      memcpy(r.tag, "LoC", 4);
      r.locator_id = i + 1;
      put(r.name, u"streets");
      r.num_properties = i;  // the first has none
    }
    GXS_allocate_wstring_array(&written_[1].properties, 1, 33);
    // Wider than the 256 a reader provides, so that a test can store a value of 256 characters and
    // its null here.
    GXS_allocate_wstring_array(&written_[1].values, 1, 300);
    GXS_wstrcpy(written_[1].properties[0], u"spelling");
    GXS_wstrcpy(written_[1].values[0], u"80");
  }
  ~LocatorRecord() override {
    free(written_[1].properties);
    free(written_[1].values);
  }
  // On entry count is the room in read, and after a success the number of locators that came.
  int32_t cross(ChannelPair& pair, GX_LOCATORINFO* read, int32_t* count) {
    return pair.exchange([&] { return CH_write_locator_list(pair.client, written_, 2); },
                         [&] { return CH_read_locator_list(pair.server, read, count); });
  }

  GX_LOCATORINFO written_[2] = {};
};

TEST_F(LocatorRecord, CrossesWithItsProperties) {
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91}) {
      ChannelPair pair(kind, releases);
      GX_LOCATORINFO read[2] = {}, one{};
      int32_t count = 2;
      ASSERT_EQ(cross(pair, read, &count), GXE_SUCCESS);
      EXPECT_EQ(count, 2);
      EXPECT_EQ(read[0].properties, nullptr);
      ASSERT_EQ(read[1].num_properties, 1);
      EXPECT_EQ(view(read[1].properties[0]), u"spelling");
      EXPECT_EQ(view(read[1].values[0]), u"80");
      EXPECT_EQ(view(read[1].name), u"streets");
      // The single locator is the first one, which has no properties, so nothing has to be freed
      // for it.
      ASSERT_EQ(pair.exchange([&] { return CH_write_locator(pair.client, written_); },
                              [&] { return CH_read_locator(pair.server, &one); }),
                GXE_SUCCESS);
      EXPECT_EQ(one.locator_id, 1);
      // The reader allocated these for the record, and each array goes with one free().
      free(read[1].properties);
      free(read[1].values);
    }
  }
}

TEST_F(LocatorRecord, RefusesAValueThatDoesNotFit) {
  // With its null this takes 257 characters, one more than the reader has room for.
  GXS_wstrcpy(written_[1].values[0], std::u16string(256, u'v').c_str());
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    GX_LOCATORINFO read[2] = {};
    int32_t count = 2;
    EXPECT_NE(cross(pair, read, &count), GXE_SUCCESS);
    // The arrays were allocated before the value turned out too long. After the failure they must
    // be gone, as a caller has no reason to free anything then.
    EXPECT_EQ(read[1].properties, nullptr);
    EXPECT_EQ(read[1].values, nullptr);
  }
}

// All locators come first, then the properties of all.
TEST_F(LocatorRecord, PostsThePropertiesBehindAllRecords) {
  ChannelPair pair(CH_KIND_IN_PROCESS, k91);
  const auto posts = pair.posts([&] { return CH_write_locator_list(pair.client, written_, 2); });
  // The count comes first, then two records of 296 bytes. Each text takes two posts, one of 4
  // bytes and one with the characters and their null; the first locator adds none.
  EXPECT_THAT(posts, ElementsAre(Bytes().add(2).str(), SizeIs(296), SizeIs(296), SizeIs(4),
                                 std::string("spelling\0", 9), SizeIs(4), std::string("80\0", 3)));
  // The zeros cover the empty owner and category with three bytes of padding, then the empty
  // description with three more, and at the end the two pointers, which must not show addresses of
  // the writer.
  EXPECT_EQ(posts[2], Bytes()
                          .text("LoC", 4)
                          .add(2)
                          .text("streets", 32)
                          .zeros(129 + 32 + 3)
                          .add(0)
                          .zeros(68)
                          .add(1)
                          .zeros(16)
                          .str());
}

}  // namespace
}  // namespace kob
