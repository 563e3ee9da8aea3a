/*
 * Checks how coordinate references and spatial references cross a channel, within a process and
 * over XDR. The client side of a channel pair writes and the server side reads, each at a chosen
 * release. Some tests pin the raw posts or records, that is sizes and field order; others read
 * into a second record and compare. That second record comes prefilled, so a field that was kept
 * can be told from one that was reset.
 */
#include "base/protocol/coordref_record.h"

#include <gmock/gmock.h>

#include <memory>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

using Owned = std::unique_ptr<GX_COORDREF, decltype(&TqCoordRefFree)>;

// The fixed values reappear in the expectations below. Only a nonzero code adds a coordinate
// system and a description. The text is on the heap, as the cloning test releases it with free().
Owned make(int32_t code = 0) {
  GX_COORDREF* r = nullptr;
  TqCoordRefCreate(&r);
  r->falsex = -400;
  r->xyunits = 1e9;
  r->id = 4326;
  r->srid = 7;
  r->xy_cluster_tol = 0.25;
  if (code) {
    r->coordsys = ku_factory_coordsys(code);
    r->description = strdup("GEOGCS[\"Größe\"]");
  }
  return {r, TqCoordRefFree};
}

// Gives the combined status of writing on the client and reading on the server.
int32_t cross(ChannelPair& pair, const GX_COORDREF* written, GX_COORDREF* read) {
  return pair.exchange([&] { return CH_write_coordref(pair.client, written); },
                       [&] { return CH_read_coordref(pair.server, read); });
}

// Releases from 89103 to 89999 are of another line than those from 90000 on.
TEST(CoordrefRecord, HasTheLayoutOfThePeersRelease) {
  // Without a code there is neither system nor text, so the block within a process is followed by
  // a single zero.
  const auto written = make();
  const struct {
    int32_t server;
    // Over XDR, 13 doubles take 104 bytes. The text length, id and srid add 12, and three cluster
    // tolerances add 24, which makes 140. Release 89000 has no srid, hence 104 + 8 = 112.
    size_t block, xdr;
  } cases[] = {{92011, 176, 13 * 8 + 12 + 24}, {92010, 168, 13 * 8 + 12 + 24},
               {92006, 144, 13 * 8 + 12},      {90000, 144, 13 * 8 + 12},
               {89103, 168, 13 * 8 + 12 + 24}, {89102, 144, 13 * 8 + 12},
               {89000, 136, 13 * 8 + 8}};
  for (const auto& c : cases) {
    ChannelPair near(CH_KIND_IN_PROCESS, {.server = c.server}),
        far(CH_KIND_XDR, {.server = c.server});
    EXPECT_THAT(near.posts([&] { return CH_write_coordref(near.client, written.get()); }),
                ElementsAre(SizeIs(c.block), Bytes().add(0).str()))
        << c.server;
    EXPECT_THAT(far.records([&] { return CH_write_coordref(far.client, written.get()); }),
                ElementsAre(SizeIs(c.xdr)))
        << c.server;
  }
}

TEST(CoordrefRecord, HasItsFieldsInOrderOverXdr) {
  GX_COORDREF r{};
  double value = 0;
  // The doubles get 1 to 13 in the order expected on the wire, so two swapped fields would show.
  for (double* field :
       {&r.falsex, &r.falsey, &r.falsez, &r.falsem, &r.xyunits, &r.zunits, &r.munits, &r.xy_round,
        &r.z_round, &r.m_round, &r.xy_half_su, &r.z_half_su, &r.m_half_su})
    *field = ++value;
  char text[] = "abcde";
  r.description = text;
  r.id = 20;
  r.srid = 21;
  r.m_cluster_tol = 22;
  Bytes bytes;
  for (int i = 1; i <= 13; ++i) bytes.real(i);
  ChannelPair pair(CH_KIND_XDR);
  // After the doubles come the text's length, the text with its own count, id, srid and the three
  // tolerances. Only the last tolerance is set, which fixes its place behind the two zeros.
  EXPECT_THAT(
      pair.records([&] { return CH_write_coordref(pair.client, &r); }),
      ElementsAre(bytes.xdr(5).xdr_string("abcde").xdr(20).xdr(21).real(0).real(0).real(22).str()));
}

TEST(CoordrefRecord, ClonesTheCoordinateSystemWithinAProcess) {
  // The reader starts without a system, so the one found afterwards must have come across.
  const auto written = make(4326), read = make();
  ChannelPair pair(CH_KIND_IN_PROCESS);
  ASSERT_EQ(cross(pair, written.get(), read.get()), GXE_SUCCESS);
  KU_COORDSYS* first = read->coordsys;
  // Equal but not the same pointer: each side owns its system and frees it by itself.
  EXPECT_NE(first, written->coordsys);
  EXPECT_TRUE(ku_coordsys_eq(first, written->coordsys));
  EXPECT_STREQ(read->description, written->description);
  EXPECT_EQ(read->xy_cluster_tol, 0.25);
  // An equal system is not built again, and a text that the peer has not is not kept.
  free(written->description);
  written->description = nullptr;
  ASSERT_EQ(cross(pair, written.get(), read.get()), GXE_SUCCESS);
  EXPECT_EQ(read->coordsys, first);
  EXPECT_EQ(read->description, nullptr);
  // A short post leaves nothing of the peer's in the record.
  EXPECT_EQ(pair.exchange([&] { return CH_write_block(pair.client, written.get(), 130); },
                          [&] { return CH_read_coordref(pair.server, read.get()); }),
            GXE_FAILED);
  // 130 bytes are fewer than the smallest block in the layout test, 136, so the read fails and the
  // system from the exchange before must still be there.
  EXPECT_EQ(read->coordsys, first);
}

TEST(CoordrefRecord, KeepsWhatAnOldPeerDoesNotSend) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    const struct {
      Releases releases;
      int32_t id, srid;
    } cases[] = {{{.server = 90000, .client = 90000}, 4326, 7},
                 {{.server = 89000, .client = 89000}, 4326, 0},
                 {{.old_protocol = 1}, 0, 0}};
    for (const auto& c : cases) {
      const auto written = make(4326), read = make();
      // Differs from the writer's 0.25, so finding 0.5 afterwards proves that the tolerance is the
      // reader's own.
      read->xy_cluster_tol = 0.5;
      ChannelPair pair(kind, c.releases);
      ASSERT_EQ(cross(pair, written.get(), read.get()), GXE_SUCCESS);
      EXPECT_EQ(read->id, c.id);
      EXPECT_EQ(read->srid, c.srid);
      EXPECT_EQ(read->flags, uint32_t{GX_COORDREF_NO_CLUSTER_TOL});
      EXPECT_EQ(read->xy_cluster_tol, 0.5);
      // In these layouts no system crosses even within a process; the description does.
      EXPECT_EQ(read->coordsys, nullptr);
      EXPECT_STREQ(read->description, written->description);
    }
  }
}

// The text's own count must not lead behind the room that its length made.
TEST(CoordrefRecord, RefusesADescriptionLongerThanAnnounced) {
  ChannelPair pair(CH_KIND_XDR);
  const auto read = make();
  // Announces 4 bytes of text, then sends a string that counts 400. The 32 zeros behind it fill
  // the place of id, srid and the tolerances (8 + 24), so the text is the only thing wrong.
  const std::string bytes =
      Bytes().zeros(13 * 8).xdr(4).xdr_string(std::string(400, 'x')).zeros(32);
  EXPECT_EQ(pair.exchange([&] { return CH_write_block(pair.client, bytes.data(), bytes.size()); },
                          [&] { return CH_read_coordref(pair.server, read.get()); }),
            GXE_FAILED);
}

TEST(SpatialrefRecord, ListsCross) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    for (const Releases releases : {Releases{92007, 89103}, {92006, 89102}, {89000, 89000}}) {
      const auto one = make(4326), two = make(), read_one = make(), read_two = make();
      GX_SPATIALREFINFO written[2] = {}, read[2] = {};
      written[0].srid = 3;
      written[0].auth_srid = 4326;
      written[1].srid = 4;
      put(written[0].description, u"world");
      put(written[1].auth_name, u"EPSG");
      written[0].coordref = one.get(), written[1].coordref = two.get();
      // The caller supplies the references to be filled; the check on the pointer below shows that
      // they are not replaced.
      read[0].coordref = read_one.get(), read[1].coordref = read_two.get();
      ChannelPair pair(kind, releases);
      // Goes in as the room in the array and comes back as the number read.
      int32_t count = 2;
      ASSERT_EQ(pair.exchange([&] { return CH_write_spatialref_list(pair.client, written, 2); },
                              [&] { return CH_read_spatialref_list(pair.server, read, &count); }),
                GXE_SUCCESS);
      EXPECT_EQ(count, 2);
      EXPECT_EQ(read[0].auth_srid, 4326);
      EXPECT_EQ(view(read[0].description), u"world");
      EXPECT_EQ(view(read[1].auth_name), u"EPSG");
      EXPECT_EQ(read[0].coordref, read_one.get());
      // Both sides start with 7, so 0 shows the reset for a layout without srid.
      EXPECT_EQ(read_one->srid, releases.server == 89000 ? 0 : 7);
    }
  }
}

TEST(SpatialrefRecord, HasTheBlockOfOldPeers) {
  const auto coordref = make();
  GX_SPATIALREFINFO written{};
  memcpy(written.tag, "SrF", 4);
  written.srid = 3;
  written.auth_srid = 5;
  written.coordref = coordref.get();
  put(written.description, u"world");
  put(written.auth_name, u"EPSG");
  ChannelPair pair(CH_KIND_IN_PROCESS, {.server = 92006});
  // The texts take one byte per character here. Tag, srid and texts end at 4 + 4 + 65 + 256 = 329,
  // and three zeros bring auth_srid to offset 332. The last eight bytes are zero although coordref
  // is set; the reference follows in its own 144-byte block and a zero.
  EXPECT_THAT(pair.posts([&] { return CH_write_spatialref(pair.client, &written); }),
              ElementsAre(Bytes()
                              .text("SrF", 4)
                              .add(3)
                              .text("world", 65)
                              .text("EPSG", 256)
                              .zeros(3)
                              .add(5)
                              .zeros(8)
                              .str(),
                          SizeIs(144), SizeIs(4)));
}

}  // namespace
}  // namespace kob
