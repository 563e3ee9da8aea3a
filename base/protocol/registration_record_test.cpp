#include "base/protocol/registration_record.h"

#include <gmock/gmock.h>

#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
constexpr Releases kNow{103002, 89312}, k102{92007, 89103}, k91{92006, 89102};

GX_REGINFO registration() {
  GX_REGINFO r{};
  memcpy(r.tag, "ReG", 4);
  r.reg_id = 1;
  put(r.database, u"db");
  put(r.owner, u"me");
  put(r.table_name, u"roads");
  put(r.rowid_column, u"objectid");
  put(r.description, u"all roads");
  r.object_flags = 0x1'8000'0003;
  r.registration_date = 0x90000000;
  r.privileges = 30;
  put(r.config_keyword, u"DEFAULTS");
  r.minimum_id = 0x1'8000'0005;
  put(r.imv_view_name, u"roads_evw");
  return r;
}

TEST(RegistrationRecord, CrossesInEveryLayout) {
  const GX_REGINFO written = registration();
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k102, k91}) {
      ChannelPair pair(kind, releases);
      GX_REGINFO read[3] = {};
      uint32_t count = 3;
      ASSERT_EQ(pair.exchange([&] { return CH_write_registration_list(pair.client, &written, 1); },
                              [&] { return CH_read_registration_list(pair.server, read, &count); }),
                GXE_SUCCESS);
      EXPECT_EQ(count, 1);
      // Old peers have the low 32 bits; the flags get their sign from them, the id does not.
      GX_REGINFO expected = written;
      if (releases.server != kNow.server) {
        expected.object_flags = int32_t{-0x7FFFFFFD};
        expected.minimum_id = 0x80000005;
      }
      memcpy(expected.tag, read[0].tag, 4);
      EXPECT_EQ(memcmp(read, &expected, sizeof expected), 0);
    }
  }
  EXPECT_EQ(written.object_flags, 0x1'8000'0003);  // what is written stays as it is
}

TEST(RegistrationRecord, HasTheBlocksOfOldPeers) {
  GX_REGINFO written = registration();
  ChannelPair middle(CH_KIND_IN_PROCESS, k102), old(CH_KIND_IN_PROCESS, k91);
  EXPECT_THAT(middle.posts([&] { return CH_write_registration(middle.client, &written); }),
              ElementsAre(Bytes()
                              .text("ReG", 4)
                              .add(1)
                              .wide(u"db", 129)
                              .wide(u"me", 129)
                              .wide(u"roads", 160)
                              .wide(u"objectid", 32)
                              .wide(u"all roads", 65)
                              .zeros(2)
                              .add(0x80000003)
                              .add(0x90000000)
                              .add(30)
                              .wide(u"DEFAULTS", 32)
                              .add(0x80000005)
                              .wide(u"roads_evw", 160)
                              .str()));
  EXPECT_THAT(old.posts([&] { return CH_write_registration(old.client, &written); }),
              ElementsAre(Bytes()
                              .text("ReG", 4)
                              .add(1)
                              .text("db", 129)
                              .text("me", 129)
                              .text("roads", 160)
                              .text("objectid", 32)
                              .text("all roads", 65)
                              .zeros(1)
                              .add(0x80000003)
                              .add(0x90000000)
                              .add(30)
                              .text("DEFAULTS", 32)
                              .add(0x80000005)
                              .text("roads_evw", 160)
                              .str()));
  // A name that no longer fits is refused, not cut.
  put(written.rowid_column, std::u16string(32, u'r'));
  EXPECT_EQ(CH_write_registration(old.client, &written), GXE_BUFFER_TOO_SMALL);
}

// The reader's field is wider than the block's, and held another text before.
TEST(RegistrationRecord, TerminatesANameThatFillsItsSlot) {
  GX_REGINFO written = registration(), read{};
  put(written.rowid_column, std::u16string(40, u'r'));
  put(read.rowid_column, std::u16string(100, u'x'));
  ChannelPair pair(CH_KIND_IN_PROCESS, k102);
  ASSERT_EQ(pair.exchange([&] { return CH_write_registration(pair.client, &written); },
                          [&] { return CH_read_registration(pair.server, &read); }),
            GXE_SUCCESS);
  EXPECT_EQ(view(read.rowid_column), std::u16string(32, u'r'));
}

TEST(RegistrationRecord, HasItsFieldsInOrderOverXdr) {
  const GX_REGINFO written = registration();
  const auto head = Bytes()
                        .xdr(1)
                        .record_string("db")
                        .record_string("roads")
                        .record_string("me")
                        .record_string("objectid")
                        .record_string("all roads")
                        .record_string("DEFAULTS");
  ChannelPair now(CH_KIND_XDR, kNow), middle(CH_KIND_XDR, k102);
  EXPECT_THAT(now.records([&] { return CH_write_registration(now.client, &written); }),
              ElementsAre(Bytes(head)
                              .hyper(0x1'8000'0003)
                              .xdr(0x90000000)
                              .xdr(30)
                              .hyper(0x1'8000'0005)
                              .record_string("roads_evw")
                              .str()));
  EXPECT_THAT(middle.records([&] { return CH_write_registration(middle.client, &written); }),
              ElementsAre(Bytes(head)
                              .xdr(0x80000003)
                              .xdr(0x90000000)
                              .xdr(30)
                              .xdr(0x80000005)
                              .record_string("roads_evw")
                              .str()));
}

TEST(RegisteredColumnRecord, CrossesInEveryLayout) {
  GX_COLUMNINFO written{};
  memcpy(written.tag, "CoL", 4);
  put(written.database, u"db");
  put(written.owner, u"me");
  put(written.table_name, u"roads");
  put(written.column_name, u"width");
  written.kob_type = 4, written.size = 8, written.decimal_digits = 2;
  written.flags = 0x404;
  written.object_id = 7;
  put(written.description, u"in metres");
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91}) {
      ChannelPair pair(kind, releases);
      GX_COLUMNINFO read[2] = {};
      memcpy(read[0].tag, "CoL", 4);
      int16_t count = 2;
      ASSERT_EQ(
          pair.exchange([&] { return CH_write_registered_column_list(pair.client, &written, 1); },
                        [&] { return CH_read_registered_column_list(pair.server, read, &count); }),
          GXE_SUCCESS);
      EXPECT_EQ(count, 1);
      EXPECT_EQ(memcmp(read, &written, sizeof written), 0);
    }
  }
  ChannelPair old(CH_KIND_IN_PROCESS, k91);
  EXPECT_THAT(old.posts([&] { return CH_write_registered_column(old.client, &written); }),
              ElementsAre(Bytes()
                              .text("CoL", 4)
                              .text("db", 129)
                              .text("me", 129)
                              .text("roads", 160)
                              .text("width", 32)
                              .zeros(2)
                              .add(4)
                              .add(8)
                              .add(2)
                              .add(0x404)
                              .add(7)
                              .text("in metres", 65)
                              .zeros(3)
                              .str()));
}

}  // namespace
}  // namespace kob
