#include "base/protocol/instance_record.h"

#include <gmock/gmock.h>

#include "base/protocol/dizova_record.h"
#include "base/system/dizova_file.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};

TEST(InstanceStatusRecord, CrossesInEveryLayout) {
  GX_INSTANCE_STATUS written{{11, 2, 3, u"SQLITE", 103002, 9}, 7, GX_INSTANCE_BLOCKING};
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {Releases{}, Releases{92006, 89102}}) {
      ChannelPair pair(kind, releases);
      GX_INSTANCE_STATUS read{};
      ASSERT_EQ(pair.exchange([&] { return CH_write_gx_instance_status(pair.client, &written); },
                              [&] { return CH_read_gx_instance_status(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(memcmp(&read, &written, sizeof read), 0);
    }
  }
  ChannelPair far(CH_KIND_XDR), near(CH_KIND_IN_PROCESS, {.server = 92006});
  EXPECT_THAT(far.records([&] { return CH_write_gx_instance_status(far.client, &written); }),
              ElementsAre(Bytes()
                              .xdr(11)
                              .xdr(2)
                              .xdr(3)
                              .xdr_string("SQLITE")
                              .xdr(9)
                              .xdr(103002)
                              .xdr(7)
                              .xdr(2)
                              .str()));
  EXPECT_THAT(
      near.posts([&] { return CH_write_gx_instance_status(near.client, &written); }),
      ElementsAre(
          Bytes().add(11).add(2).add(3).text("SQLITE", 96).add(103002).add(9).add(7).add(2).str()));
}

TEST(InstanceUserRecord, BringsWhatThePeersReleaseHas) {
  GX_INSTANCE_USER written{1, 2, 3, 4, 1, {}, {}, {}};
  put(written.system_name, u"Linux");
  put(written.node_name, std::u16string(40, u'n'));
  put(written.user_name, u"me");
  const struct {
    Releases releases;
    size_t block, node_name[2];  // within a process, over XDR
  } cases[] = {{{94003, 89302}, 2592, {40, 40}},
               {{94002, 89301}, 2584, {40, 40}},
               {{93002, 89202}, 2584, {40, 40}},
               {{93001, 89201}, 792, {32, 32}},
               {{92006, 89102}, 404, {40, 32}}};
  for (int32_t kind : kKinds) {
    for (const auto& c : cases) {
      ChannelPair pair(kind, c.releases);
      GX_INSTANCE_USER read{};
      int32_t count = 1;
      ASSERT_EQ(
          pair.exchange([&] { return CH_write_gx_instance_user_list(pair.client, &written, 1); },
                        [&] { return CH_read_gx_instance_user_list(pair.server, &read, &count); }),
          GXE_SUCCESS);
      EXPECT_EQ(view(read.node_name).size(), c.node_name[kind == CH_KIND_XDR]);
      EXPECT_EQ(view(read.user_name), u"me");
      EXPECT_EQ(read.xdr_needed, 1);
      EXPECT_EQ(read.server_process_id, c.block == 2592 ? 2 : -1);
      EXPECT_EQ(read.direct_connect, c.block == 2592 ? 4 : -1);
      if (kind == CH_KIND_IN_PROCESS) {
        EXPECT_THAT(
            pair.posts([&] { return CH_write_gx_instance_user_list(pair.client, &written, 1); }),
            ElementsAre(SizeIs(4), SizeIs(c.block)));
      }
    }
  }
}

TEST(InstanceLockRecords, Cross) {
  const GX_INSTANCE_LOCK layer{1, 2, 3};
  const GX_INSTANCE_STATE_LOCK state{1, (1LL << 32) + 1, 4};
  const GX_INSTANCE_STATS stats{1, 2, 3, 4, 5, 6, 7, 8, 9};
  GX_INSTANCEINFO instance{};
  instance.instance_id = 1, instance.status = 2, instance.creation_date = 0x90000000;
  put(instance.database, u"db");
  for (int32_t kind : kKinds) {
    for (int32_t release : {89099, 89100, 92003, 92004}) {
      ChannelPair pair(kind, {.server = release, .client = release});
      if (release < 92007) CH_set_client_or_server(pair.server, kClientSide);
      GX_INSTANCE_LOCK read_layer{};
      GX_INSTANCE_STATE_LOCK read_state{};
      GX_INSTANCE_STATS read_stats{};
      int32_t count = 1;
      ASSERT_EQ(pair.exchange(
                    [&] {
                      CH_write_gx_instance_layer_lock_list(pair.client, &layer, 1);
                      CH_write_gx_instance_state_lock_list(pair.client, &state, 1);
                      return CH_write_gx_instance_statistics_lock_list(pair.client, &stats, 1);
                    },
                    [&] {
                      CH_read_gx_instance_layer_lock_list(pair.server, &read_layer, &count);
                      CH_read_gx_instance_state_lock_list(pair.server, &read_state, &count);
                      return CH_read_gx_instance_statistics_lock_list(pair.server, &read_stats,
                                                                      &count);
                    }),
                GXE_SUCCESS);
      EXPECT_EQ(read_layer.layer_id, 2);
      EXPECT_EQ(read_layer.lock_type, 3);
      EXPECT_EQ(read_state.state_id, release == 89100 || release == 92004 ? state.state_id : 1);
      EXPECT_EQ(read_state.lock_type, 4);
      EXPECT_EQ(read_stats.buffered_kilobytes, 9);
    }
  }
  ChannelPair pair(CH_KIND_XDR);
  EXPECT_THAT(pair.records([&] { return CH_write_instance_list(pair.client, &instance, 1); }),
              ElementsAre(Bytes()
                              .xdr(1)
                              .xdr(1)
                              .record_string("")
                              .record_string("")
                              .record_string("db")
                              .xdr(2)
                              .xdr(0x90000000)
                              .str()));
}

TEST(InstanceConfigRecord, OldFormsLeaveDefaults) {
  GX_INSTANCE_CONFIG written{};
  written.max_connections = 48, written.reserved92 = 3;
  written.instance_read_only = 1, written.default_precision = 64, written.state_autolocking = 1;
  put(written.tmp_path, u"/tmp");
  const struct {
    int32_t (*write)(XDR*, const GX_INSTANCE_CONFIG*);
    int32_t (*read)(XDR*, GX_INSTANCE_CONFIG*);
    int32_t read_only, precision, autolocking;
  } cases[] = {{XDR_write_gx_instance_config, XDR_read_gx_instance_config, 1, 64, 1},
               {XDR_write_gx_instance_config_83, XDR_read_gx_instance_config_83, 1, 32, 0},
               {XDR_write_gx_instance_config_801, XDR_read_gx_instance_config_801, 0, 32, 0}};
  for (const auto& c : cases) {
    ChannelPair pair(CH_KIND_XDR);
    GX_INSTANCE_CONFIG read{};
    read.instance_read_only = 9;
    ASSERT_EQ(pair.exchange([&] { return c.write(pair.client->xdr, &written); },
                            [&] { return c.read(pair.server->xdr, &read); }),
              GXE_SUCCESS);
    EXPECT_EQ(read.reserved92, 3);
    EXPECT_EQ(view(read.tmp_path), u"/tmp");
    EXPECT_EQ(read.instance_read_only, c.read_only);
    EXPECT_EQ(read.default_precision, c.precision);
    EXPECT_EQ(read.state_autolocking, c.autolocking);
  }
}

TEST(DizovaRecord, KeywordsCross) {
  WChar value[] = u"PCTFREE 0";
  GX_DIZOVAPARAM parameters[] = {{u"B_STORAGE", value}, {u"UI_TEXT", nullptr}};
  GX_DIZOVAKEYWORD written[] = {
      {u"DEFAULTS", 2, parameters}, {u"EMPTY", 0, nullptr}, {u"THIRD", 0, nullptr}};
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    GX_DIZOVAKEYWORD** read = nullptr;
    int32_t count = 0;
    ASSERT_EQ(
        pair.exchange([&] { return CH_write_dizovaKeywordInfo_list(pair.client, written, 3); },
                      [&] { return CH_read_dizovaKeywordInfo_list(pair.server, &read, &count); }),
        GXE_SUCCESS);
    ASSERT_EQ(count, 3);
    EXPECT_EQ(view(read[0]->parameters[0].config_string), u"PCTFREE 0");
    EXPECT_EQ(read[0]->parameters[1].config_string, nullptr);
    EXPECT_EQ(view(read[2]->keyword), u"THIRD");
    EXPECT_EQ(read[1]->parameters, nullptr);
    GXS_dizovakeywordinfo_free_list(read, count);
  }
  // A name that would lose its terminator.
  std::fill(std::begin(parameters[0].parameter_name), std::end(parameters[0].parameter_name), u'x');
  ChannelPair pair(CH_KIND_IN_PROCESS);
  GX_DIZOVAKEYWORD** read = nullptr;
  int32_t count = 0;
  EXPECT_EQ(
      pair.exchange([&] { return CH_write_dizovaKeywordInfo_list(pair.client, written, 1); },
                    [&] { return CH_read_dizovaKeywordInfo_list(pair.server, &read, &count); }),
      GXE_FAILED);
  GXS_dizovakeywordinfo_free_list(read, count);
}

}  // namespace
}  // namespace kob
