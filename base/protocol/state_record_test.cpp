/*
 * Sends records through a ChannelPair, in process and by XDR, as peers of several releases would,
 * and compares what arrives. `exchange` runs a writer at one end and a reader at the other, while
 * `posts` and `records` catch what a writer sends, so that a test can name the bytes old peers
 * rely on. The values are chosen so that a loss on the way shows. The locks of lock_record.h are
 * tested here as well.
 */
#include "base/protocol/state_record.h"

#include <gmock/gmock.h>

#include "base/protocol/lock_record.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
// 81199 lies just below 81200, from which a state's block has a lineage_name.
constexpr Releases kNow{}, k91{92006, 89102}, k81{81199, 81199};

class StateRecord : public testing::Test {
 protected:
  StateRecord() {
    memcpy(state_.tag, "StA", 4);
    // Needs more than 32 bits, so that the old layouts, which carry the lower half, show
    // themselves by a plain 5.
    state_.state_id = (1LL << 32) + 5;
    put(state_.owner, u"me");
    // Has the highest of its 32 bits set, so that a detour through a signed number would show
    // where it is widened.
    state_.creation_time = 0x90000000;
    state_.closing_time = 2;
    state_.lineage_name = 3;
    state_.lineage_length = 5;
    // Borrowed from the fixture: a writer only reads it, and nobody frees it.
    state_.lineage = lineage_;
  }
  uint8_t lineage_[16] = {5, 1, 2, 3, 4, 5};  // 5 bytes follow the first
  GX_STATEINFO state_{};
};

TEST_F(StateRecord, CrossesWithItsLineage) {
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91, k81}) {
      ChannelPair pair(kind, releases);
      // The second state has no lineage. It must come back with null and must not get the bytes of
      // the first.
      const GX_STATEINFO written[] = {state_, {}};
      GX_STATEINFO read[2] = {};
      // The room in `read` before the call, the number of states that came after it.
      int32_t count = 2;
      ASSERT_EQ(pair.exchange([&] { return CH_write_state_list(pair.client, written, 2); },
                              [&] { return CH_read_state_list(pair.server, read, &count); }),
                GXE_SUCCESS);
      EXPECT_EQ(count, 2);
      EXPECT_EQ(read[0].state_id, releases == kNow ? state_.state_id : 5);
      // k81 doesn't carry the 3. The reader puts the state_id there instead, which has itself
      // become 5.
      EXPECT_EQ(read[0].lineage_name, releases == k81 ? 5 : 3);
      EXPECT_EQ(view(read[0].owner), u"me");
      EXPECT_EQ(read[0].creation_time, 0x90000000);
      ASSERT_NE(read[0].lineage, nullptr);
      // Six bytes: the number 5 and the five behind it.
      EXPECT_EQ(memcmp(read[0].lineage, lineage_, 6), 0);
      EXPECT_EQ(read[1].lineage, nullptr);
      // The reader allocated this one with malloc, and it belongs to the caller.
      free(read[0].lineage);
    }
  }
}

TEST_F(StateRecord, HasItsForm) {
  // By XDR both ids take eight bytes, and the six bytes of the lineage are filled up to eight, as
  // XDR keeps to multiples of four. Within a process the old blocks have ids of four bytes.
  ChannelPair far(CH_KIND_XDR), near(CH_KIND_IN_PROCESS, k91), nearer(CH_KIND_IN_PROCESS, k81);
  const auto write = [&](ChannelPair& pair) { return CH_write_state(pair.client, &state_); };
  // One state is a list of one there.
  EXPECT_THAT(far.records([&] { return write(far); }), ElementsAre(Bytes()
                                                                       .xdr(1)
                                                                       .hyper(state_.state_id)
                                                                       .hyper(3)
                                                                       .record_string("me")
                                                                       .xdr(0x90000000)
                                                                       .xdr(2)
                                                                       .xdr(5)
                                                                       .xdr(6)
                                                                       .text("\5\1\2\3\4\5", 8)
                                                                       .str()));
  // The old blocks begin alike: 4 + 4 + 129 bytes and 3 to fill make 140, and the two times lead
  // to 148. Then the first form has 3, 5 and 12 zeros up to 168, the second 5 and 8 zeros up to
  // 160.
  const auto head = Bytes().text("StA", 4).add(5).text("me", 129).zeros(3).add(0x90000000).add(2);
  const std::string lineage = "\5\1\2\3\4\5", size = Bytes().add(6);
  EXPECT_THAT(near.posts([&] { return write(near); }),
              ElementsAre(Bytes(head).add(3).add(5).zeros(12).str(), size, lineage));
  EXPECT_THAT(nearer.posts([&] { return write(nearer); }),
              ElementsAre(Bytes(head).add(5).zeros(8).str(), size, lineage));
}

// Decoders go by the number at the front of a lineage.
TEST_F(StateRecord, RefusesALineageThatLies) {
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    GX_STATEINFO read{};
    // CH_write_state can't send this, because it takes the size from the lineage itself. So the
    // bytes are put together by hand, in the order in which the reader wants them.
    const auto write = [&] {
      if (kind == CH_KIND_XDR) {
        // "\11" is octal for 9: the lineage promises nine bytes, but only one follows.
        // `lineage_size` makes 1 + 9 = 10 of it, which isn't the 2 that was sent as the size.
        const std::string bytes =
            Bytes().xdr(1).hyper(1).hyper(1).record_string("").xdr(0).xdr(0).xdr(9).xdr(2).text(
                "\11\1", 4);
        return CH_write_block(pair.client, bytes.data(), static_cast<uint32_t>(bytes.size()));
      }
      // The block also holds the address of the fixture's lineage. The null that is expected below
      // shows that the reader doesn't keep it.
      CH_write_block(pair.client, &state_, sizeof state_);
      CH_write_long(pair.client, 2);
      return CH_write_block(pair.client, "\11\1", 2);
    };
    EXPECT_EQ(pair.exchange(write, [&] { return CH_read_state(pair.server, &read); }), GXE_FAILED);
    EXPECT_EQ(read.lineage, nullptr);
  }
}

TEST(VersionRecord, CrossesInEveryLayout) {
  GX_VERSIONINFO written{};
  memcpy(written.tag, "VeR", 4);
  put(written.name, u"DEFAULT");
  put(written.owner, u"me");
  // The state_id fits into 32 bits, so the old layout loses nothing and the whole record can be
  // compared.
  written.version_id = 1, written.flags = 2, written.state_id = 3;
  put(written.description, u"first");
  put(written.parent_name, u"none");
  put(written.parent_owner, u"nobody");
  written.parent_version_id = 4, written.creation_time = 0x90000000;
  for (int32_t kind : kKinds) {
    // No k81 here, since versions have a single old layout.
    for (const Releases& releases : {kNow, k91}) {
      ChannelPair pair(kind, releases);
      GX_VERSIONINFO read{};
      // The tag isn't among the fields that go by XDR. Without it in advance the comparison of all
      // bytes would fail there.
      memcpy(read.tag, "VeR", 4);
      ASSERT_EQ(pair.exchange([&] { return CH_write_version(pair.client, &written); },
                              [&] { return CH_read_version(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(memcmp(&read, &written, sizeof read), 0);
    }
  }
  ChannelPair pair(CH_KIND_IN_PROCESS, k91);
  // 4 + 64 + 129 is 197, and 3 zeros lead to version_id at 200. Three numbers and three texts
  // later it is 470, and 2 zeros lead to parent_version_id at 472; the block ends at 480.
  EXPECT_THAT(pair.posts([&] { return CH_write_version(pair.client, &written); }),
              ElementsAre(Bytes()
                              .text("VeR", 4)
                              .text("DEFAULT", 64)
                              .text("me", 129)
                              .zeros(3)
                              .add(1)
                              .add(2)
                              .add(3)
                              .text("first", 65)
                              .text("none", 64)
                              .text("nobody", 129)
                              .zeros(2)
                              .add(4)
                              .add(0x90000000)
                              .str()));
}

TEST(BranchRecord, CrossesOnlyWithinAProcess) {
  GX_BRANCHINFO written{}, read{};
  put(written.branch_guid, u"{1}");
  ChannelPair pair(CH_KIND_IN_PROCESS), far(CH_KIND_XDR);
  int32_t count = 1;
  EXPECT_EQ(pair.exchange([&] { return CH_write_branch_list(pair.client, &written, 1); },
                          [&] { return CH_read_branch_list(pair.server, &read, &count); }),
            GXE_SUCCESS);
  EXPECT_EQ(view(read.branch_guid), u"{1}");
  EXPECT_EQ(CH_write_branch(far.client, &written), GXE_RELEASE_UNSUPPORTED);
  GX_BRANCHSESSION session;
  // Stands for a block whose size isn't that of a GX_BRANCHSESSION: the reader refuses it and
  // doesn't take what would fit.
  EXPECT_EQ(pair.exchange([&] { return CH_write_block(pair.client, &written, 1000); },
                          [&] { return CH_read_branch_session(pair.server, &session); }),
            GXE_FAILED);
}

TEST(ArchiveRecord, Crosses) {
  GX_ARCHIVEINFO written{}, read{};
  // Long enough to show a text that is cut. The texts left empty travel too, or the later items
  // would land in the wrong fields.
  put(written.history_table, std::u16string(420, u'h'));
  put(written.rowid_column, u"id");
  // 1 << 40 is lost if the time passes through 32 bits anywhere.
  written.flags = 1, written.start_time = 1LL << 40;
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    ASSERT_EQ(pair.exchange([&] { return CH_write_archive(pair.client, &written); },
                            [&] { return CH_read_archive(pair.server, &read); }),
              GXE_SUCCESS);
    EXPECT_EQ(view(read.history_table), view(written.history_table));
    EXPECT_EQ(view(read.rowid_column), u"id");
    EXPECT_EQ(read.start_time, 1LL << 40);
  }
}

TEST(LockRecords, CrossInEveryLayout) {
  GX_OBJECTLOCKINFO object{};
  memcpy(object.tag, "ObL", 4);
  object.server_id = 1, object.object_id = 2, object.object_type = 3, object.application_id = 999;
  object.lock_mode = 99;
  put(object.owner, u"me");
  GX_TABLE_LOCK table{{}, 2};
  put(table.username, u"me");
  GX_LAYER_LOCKS layer{{}, 1, {1, 2, 3, 4}};
  put(layer.username, u"me");
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91}) {
      ChannelPair pair(kind, releases);
      GX_OBJECTLOCKINFO read_object{};
      memcpy(read_object.tag, "ObL", 4);
      GX_TABLE_LOCK read_table{};
      GX_LAYER_LOCKS read_layer{};
      int32_t count = 1;
      // The readers must follow the order of the writers. Only the last status of each side is
      // returned; whether the earlier records arrived is seen in the comparisons below.
      ASSERT_EQ(pair.exchange(
                    [&] {
                      CH_write_object_lock(pair.client, &object);
                      CH_write_gx_table_lock_list(pair.client, &table, 1);
                      CH_write_gx_version_lock_list(pair.client, &table, 1);
                      return CH_write_gx_layer_locks_list(pair.client, &layer, 1);
                    },
                    [&] {
                      CH_read_object_lock(pair.server, &read_object);
                      CH_read_gx_table_lock_list(pair.server, &read_table, &count);
                      // Overwrites what the table locks have put into read_table. Both lists carry
                      // the same record, so one comparison does for it.
                      CH_read_gx_version_lock_list(pair.server, &read_table, &count);
                      return CH_read_gx_layer_locks_list(pair.server, &read_layer, &count);
                    }),
                GXE_SUCCESS);
      EXPECT_EQ(memcmp(&read_object, &object, sizeof object), 0);
      EXPECT_EQ(memcmp(&read_table, &table, sizeof table), 0);
      EXPECT_EQ(memcmp(&read_layer, &layer, sizeof layer), 0);
    }
  }
  ChannelPair pair(CH_KIND_IN_PROCESS, k91);
  // In the object's block lock_mode lies at 152 with two bytes, and two zeros fill it up to 156.
  // Of the post that follows only the size is looked at. The layer's text takes 133 bytes, 3 zeros
  // lead to the number at 136, and 4 more put the first double at 144, a multiple of eight.
  EXPECT_THAT(
      pair.posts([&] {
        CH_write_object_lock(pair.client, &object);
        CH_write_gx_layer_locks_list(pair.client, &layer, 1);
      }),
      ElementsAre(
          Bytes()
              .text("ObL", 4)
              .add(1)
              .text("me", 129)
              .zeros(3)
              .add(2)
              .add(3)
              .add(999)
              .add(int16_t{99})
              .zeros(2)
              .str(),
          SizeIs(4),
          Bytes().text("me", 133).zeros(3).add(1).zeros(4).add(1.).add(2.).add(3.).add(4.).str()));
}

}  // namespace
}  // namespace kob
