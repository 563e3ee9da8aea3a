/*
 * Passes the record of a release and that of a server's configuration through a pair of connected
 * channel ends. Some tests compare the bytes that one end posts, others what the second end reads
 * after the first has written. The releases given to a ChannelPair choose the layout, so most
 * cases differ in them or in the kind of channel. The expected blocks are spelled out number by
 * number and thus fix the layouts that peers of other releases depend on.
 */
#include "base/protocol/release_record.h"

#include <gmock/gmock.h>

#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;

// Minor, bug, release and extension are the same for each caller, so the tests vary just the major
// release and the text. The 9 of the extension shows whether a layout carries that field.
GX_RELEASE release_with(int32_t major, const std::u16string& description) {
  GX_RELEASE release{
      .major = major, .minor = 2, .bug = 3, .desc = {}, .release = 103002, .extension = 9};
  put(release.desc, description);
  return release;
}

// The block that a server posts before anything is known, and what an old one posts instead.
TEST(ReleaseRecord, CrossesBeforeTheEndsKnowEachOther) {
  // The 9 of the extension is missing from the expected block, since this form has no place for
  // it.
  const GX_RELEASE written = release_with(11, u"SQLITE");
  ChannelPair pair(CH_KIND_IN_PROCESS, {.server = 0});
  EXPECT_THAT(pair.posts([&] { return CH_write_release_83(pair.client, &written); }),
              ElementsAre(Bytes().add(11).add(2).add(3).text("SQLITE", 96).add(103002).str()));

  // Three numbers, a text field of 64 and the release make 3 * 4 + 64 + 4 = 80 bytes, the length
  // that is written below. The newer block has 96 for the text.
  const std::string old = Bytes().add(3).add(1).add(0).text("old", 64).add(30000);
  ChannelPair old_pair(CH_KIND_IN_PROCESS, {.old_protocol = 1});
  // Filled beforehand, so that the checks tell a field that was read from one that was left alone.
  GX_RELEASE read = release_with(0, u"before");
  EXPECT_EQ(old_pair.exchange([&] { return CH_write_block(old_pair.client, old.data(), 80); },
                              [&] { return CH_read_release_83(old_pair.server, &read); }),
            GXE_SUCCESS);
  EXPECT_EQ(view(read.desc), u"old");
  EXPECT_EQ(read.release, 30000);
  EXPECT_EQ(read.extension, 9);  // not in that layout
}

TEST(ReleaseRecord, DescribesItselfByMajorRelease) {
  ChannelPair pair(CH_KIND_XDR);
  // Major release 3 sends the text as 64 separate numbers: 'a', 'b' and 62 zeros. From the 4 of
  // the second record on it is a string with its length.
  Bytes characters = Bytes().xdr(3).xdr(2).xdr(3).xdr('a').xdr('b');
  for (int i = 2; i < 64; ++i) characters.xdr(0);
  const GX_RELEASE three = release_with(3, u"ab"), four = release_with(4, u"ab");
  EXPECT_THAT(pair.records([&] {
    CH_write_release(pair.client, &three);
    CH_write_release(pair.client, &four);
    CH_write_release_83(pair.client, &four);
  }),
              ElementsAre(characters.xdr(103002).str(),
                          Bytes().xdr(4).xdr(2).xdr(3).xdr_string("ab").xdr(9).xdr(103002).str(),
                          Bytes().xdr(4).xdr(2).xdr(3).xdr_string("ab").xdr(103002).str()));
  // 70 units cross whole in the form of the first item, while the ordinary form refuses the same
  // record.
  const GX_RELEASE wordy = release_with(4, std::u16string(70, u'x'));
  GX_RELEASE read{};
  EXPECT_EQ(pair.exchange([&] { return CH_write_release_83(pair.client, &wordy); },
                          [&] { return CH_read_release_83(pair.server, &read); }),
            GXE_SUCCESS);
  EXPECT_EQ(view(read.desc), view(wordy.desc));
  EXPECT_EQ(CH_write_release(pair.client, &wordy), GXE_FAILED);
}

TEST(ServerInfoRecord, BringsWhatThePeersReleaseHas) {
  GX_SERVERINFO written{};
  written.child_timeout = 30;
  written.layer_autolocking = 1;
  written.dbms_properties = 1LL << 40;
  written.disable_dc = 1;
  written.trim_locking_type = GX_TRIM_LOCKING_COMPRESS;
  written.max_grids_per_feat = 12;
  put(written.home_path, u"/opt/größe");
  // What a release has doesn't simply grow with its number: 89105 brings the grids, but the higher
  // 90000 and 92008 don't. A field that isn't carried is read as 1 for the trim type and 8000 for
  // the grids.
  const struct {
    int32_t release, trim, grids;
  } cases[] = {
      {90000, 1, 8000}, {92008, 3, 8000}, {92009, 3, 12}, {89104, 3, 8000}, {89105, 3, 12}};
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    for (const auto& c : cases) {
      ChannelPair pair(kind, {.server = c.release, .client = c.release});
      CH_set_client_or_server(pair.server, kClientSide);  // both ends then convert texts alike
      CH_set_converter(pair.server, pair.client->converter_object, GXS_ucnv_open, GXS_ucnv_close,
                       GXS_ucnv_fromWChars, GXS_ucnv_toWChars);
      GX_SERVERINFO read{};
      ASSERT_EQ(pair.exchange([&] { return CH_write_serverInfo(pair.client, &written); },
                              [&] { return CH_read_serverInfo(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(read.trim_locking_type, c.trim) << c.release;
      EXPECT_EQ(read.max_grids_per_feat, c.grids) << c.release;
      // The two fields take the values expected of this release, so that one memcmp covers the
      // rest of the record. They are set back afterwards for the next case.
      written.trim_locking_type = read.trim_locking_type;
      written.max_grids_per_feat = read.max_grids_per_feat;
      EXPECT_EQ(memcmp(&read, &written, sizeof read), 0);
      written.trim_locking_type = 3;
      written.max_grids_per_feat = 12;
    }
  }
}

// Its first numbers as they lie in memory, which old servers rely on.
TEST(ServerInfoRecord, HasTheBlockOfOldPeers) {
  GX_SERVERINFO written{};
  // Numbers from 1 to 38, each different, so that a field out of its place shows in the block.
  for (int i = 0; i < 38; ++i) (&written.max_connections)[i] = i + 1;
  put(written.log_path, u"/log");
  Bytes block;
  for (int i = 1; i <= 38; ++i) block.add(i);
  ChannelPair pair(CH_KIND_IN_PROCESS, {.server = 89001});
  EXPECT_THAT(pair.posts([&] { return CH_write_serverInfo(pair.client, &written); }),
              ElementsAre(block.text("/log", 512).zeros(1024).str()));
}

TEST(ServerInfoRecord, RefusesALongPath) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    ChannelPair pair(kind);
    GX_SERVERINFO written{}, read{};
    std::fill(std::begin(written.log_path), std::end(written.log_path), u'x');  // no terminator
    EXPECT_EQ(pair.exchange([&] { return CH_write_serverInfo(pair.client, &written); },
                            [&] { return CH_read_serverInfo(pair.server, &read); }),
              GXE_BUFFER_TOO_SMALL);
  }
}

}  // namespace
}  // namespace kob
