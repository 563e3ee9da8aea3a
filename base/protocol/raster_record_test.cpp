/*
 * Checks that raster, attribute, band, constraint and column records come out of a channel as they
 * went in, and pins the sizes and bytes in which they travel. A ChannelPair joins a client and a
 * server of chosen releases: the client writes, the server reads, and the two records are
 * compared. Where the layout itself matters, posts or records captures what the writer alone
 * produces. The pairs vary in kind and release, because both change the layout.
 */
#include "base/protocol/raster_record.h"

#include <gmock/gmock.h>

#include "base/geometry/tq.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
constexpr Releases kNow{}, k91{92006, 89102}, k83{89000, 89000};

TEST(RasterRecord, CrossesInEveryLayout) {
  GX_RASTERINFO written{"RaT", 1, 2, u"ortho"};
  // The comparison ends with the description, since any padding behind it has no set value.
  constexpr size_t kUsed = offsetof(GX_RASTERINFO, description) + sizeof written.description;
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91}) {
      ChannelPair pair(kind, releases);
      // The tag is set beforehand: over XDR only the two numbers and the string travel, so the
      // reader's own tag has to match.
      GX_RASTERINFO read{"RaT", 0, 0, {}};
      ASSERT_EQ(pair.exchange([&] { return CH_write_raster(pair.client, &written); },
                              [&] { return CH_read_raster(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(memcmp(&read, &written, kUsed), 0);
    }
  }
  ChannelPair old(CH_KIND_IN_PROCESS, k91);
  // The old block has 4 bytes of tag, two numbers of 4 and 68 for the description, 80 in all.
  EXPECT_THAT(old.posts([&] { return CH_write_raster(old.client, &written); }),
              ElementsAre(Bytes().text("RaT", 4).add(1).add(2).text("ortho", 68).str()));
}

TEST(RasterRecord, HasTheStringsOfItsChannel) {
  const GX_RASTERINFO written{"RaT", 1, 2, u"ortho"};
  for (const Releases& releases : {kNow, k91}) {
    ChannelPair pair(CH_KIND_XDR, releases);
    // The bytes of the string aren't spelled out. What CH_write_string sends on the same channel
    // is the measure, so the test holds for each release's encoding.
    const auto text = pair.records([&] { return CH_write_string(pair.client, u"ortho"); });
    ASSERT_EQ(text.size(), 1u);
    EXPECT_THAT(pair.records([&] { return CH_write_raster(pair.client, &written); }),
                ElementsAre(Bytes().xdr(1).xdr(2).str() + text[0]));
  }
}

TEST(RasterattrRecord, HasTheFieldsOfThePeersRelease) {
  GX_RASTERATTR written{};
  int32_t bands = 0;
  written.input_mode = 1, written.import_mode = 2, written.block_origin_y = 3;
  written.metadata_length = 4, written.interpolation = 5;
  // Behind this address is a single int32_t, so a writer that followed it would leave the object.
  // Only the address, or the fact that there is one, may travel.
  written.bands = reinterpret_cast<GX_RASBANDINFO*>(&bands);
  // From 93999 to 94000 the block grows from 208 to 312 bytes and the XDR record from 116 to 124.
  // At 101000 only the XDR record grows, by 4.
  const struct {
    int32_t server;
    size_t block, xdr;
  } cases[] = {{88999, 192, 96}, {93999, 208, 116}, {94000, 312, 124}, {101000, 312, 128}};
  for (const auto& c : cases) {
    ChannelPair near(CH_KIND_IN_PROCESS, {.server = c.server}),
        far(CH_KIND_XDR, {.server = c.server});
    EXPECT_THAT(near.posts([&] { return CH_write_rasterattr(near.client, &written); }),
                ElementsAre(SizeIs(c.block)));
    EXPECT_THAT(far.records([&] { return CH_write_rasterattr(far.client, &written); }),
                ElementsAre(SizeIs(c.xdr)));
  }
  ChannelPair pair(CH_KIND_XDR);
  GX_RASTERATTR read{};
  ASSERT_EQ(pair.exchange([&] { return CH_write_rasterattr(pair.client, &written); },
                          [&] { return CH_read_rasterattr(pair.server, &read); }),
            GXE_SUCCESS);
  EXPECT_EQ(read.interpolation, 5);
  EXPECT_EQ(read.block_origin_y, 3);
  EXPECT_EQ(read.metadata_length, 4);
  EXPECT_NE(read.bands, nullptr);  // a mark, no address
  EXPECT_NE(read.bands, written.bands);
  EXPECT_EQ(read.callback, nullptr);
}

TEST(RasterbandRecord, ComesWithoutItsObjects) {
  int32_t object = 0;
  GX_RASBANDINFO written{};
  written.band_id = 1, written.tile_height = 128, written.block_origin_y = 2, written.column_id = 3;
  written.envelope.maxy = 4;
  put(written.band_name, u"red");
  written.colormap = reinterpret_cast<RasterColormap*>(&object);
  written.key_properties = reinterpret_cast<SerializedObject*>(&object);
  written.update_mask = 5;
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91, k83}) {
      ChannelPair pair(kind, releases);
      GX_RASBANDINFO read{};
      ASSERT_EQ(pair.exchange([&] { return CH_write_rasterband(pair.client, &written); },
                              [&] { return CH_read_rasterband(pair.server, &read); }),
                GXE_SUCCESS);
      // What doesn't travel must be zero at the end: the two pointers, which lead to no real
      // objects here, and update_mask. All else is compared byte by byte.
      GX_RASBANDINFO expected = written;
      expected.colormap = nullptr;
      expected.key_properties = nullptr;
      expected.update_mask = 0;
      EXPECT_EQ(memcmp(&read, &expected, sizeof read), 0);
    }
  }
  // The first post is the count, the second the band, which grows by 16 bytes from release 89000
  // to 89001.
  for (auto [server, size] : {std::pair{89000, 208}, {89001, 224}}) {
    ChannelPair pair(CH_KIND_IN_PROCESS, {.server = server});
    EXPECT_THAT(pair.posts([&] { return CH_write_rasterband_list_91(pair.client, &written, 1); }),
                ElementsAre(SizeIs(4), SizeIs(size)));
  }
}

TEST(RasconstraintRecord, Crosses) {
  int32_t bands[] = {3, 1};
  GX_RASCONSTRAINT with{"FtR", 2, 2, bands, 1, 10, 20, 30, 40, 1};
  const GX_RASCONSTRAINT without{"FtR", 0, -1, nullptr, 0, 0, 0, 0, 0, 0};
  for (int32_t kind : kKinds) {
    for (const GX_RASCONSTRAINT& written : {with, without}) {
      ChannelPair pair(kind);
      GX_RASCONSTRAINT* read = nullptr;
      ASSERT_EQ(pair.exchange([&] { return CH_write_rasconstraint(pair.client, &written); },
                              [&] { return CH_read_rasconstraint(pair.server, &read); }),
                GXE_SUCCESS);
      EXPECT_EQ(read->num_bands, written.num_bands);
      EXPECT_EQ(read->maxy, written.maxy);
      EXPECT_EQ(read->interleave, written.interleave);
      // The array is 3, 1, so one that came sorted would have 3 here.
      if (written.bands) EXPECT_EQ(read->bands[1], 1);
      if (!written.bands) EXPECT_EQ(read->bands, nullptr);
      // The reader made both. The array goes first, since its address is in the record; without
      // bands this frees null, which does nothing.
      free(read->bands);
      free(read);
    }
  }
}

class RastercolumnRecord : public testing::Test {
 protected:
  // The values are ones that a wrong layout would change: letters outside ASCII, a mark in unit
  // 128 of the database name, far behind its end, and a minimum_id above the greatest int32_t. The
  // fixture owns the coordinate reference; copies of column_ only borrow it.
  RastercolumnRecord() {
    TqCoordRefCreate(&column_.coordref);
    column_.coordref->falsex = 7;
    column_.column_id = 1;
    put(column_.description, u"images");
    put(column_.database, u"größe");
    column_.database[128] = u' ';
    put(column_.owner, u"me");
    put(column_.table_name, u"photos");
    put(column_.column_name, u"image");
    column_.creation_date = 2, column_.privileges = 3, column_.minimum_id = 0x90000000;
    put(column_.config_keyword, u"DEFAULTS");
    column_.base_column_id = 4, column_.column_mask = 5;
  }
  ~RastercolumnRecord() override { TqCoordRefFree(column_.coordref); }
  GX_RASCOLINFO column_{};
};

TEST_F(RastercolumnRecord, ListsCrossWithTheirReferences) {
  for (int32_t kind : kKinds) {
    for (const Releases& releases : {kNow, k91, k83}) {
      ChannelPair pair(kind, releases);
      GX_RASCOLINFO written[] = {column_, column_}, read[2] = {};
      // The second column goes without a reference into a record that has one, so the reader must
      // free that one and leave null.
      written[1].coordref = nullptr;
      TqCoordRefCreate(&read[1].coordref);
      int32_t count = 2;
      ASSERT_EQ(pair.exchange([&] { return CH_write_rastercolumn_list(pair.client, written, 2); },
                              [&] { return CH_read_rastercolumn_list(pair.server, read, &count); }),
                GXE_SUCCESS);
      ASSERT_NE(read[0].coordref, nullptr);
      EXPECT_NE(read[0].coordref, column_.coordref);
      EXPECT_EQ(read[0].coordref->falsex, 7);
      EXPECT_EQ(read[1].coordref, nullptr);
      TqCoordRefFree(read[0].coordref);
      // The mark behind the name is lost only in the old block.
      const bool has_mark = kind == CH_KIND_XDR || releases == kNow;
      EXPECT_EQ(read[1].database[128], has_mark ? u' ' : u'\0');
      // With the mark put back the whole record can be compared. That works for the second column
      // alone, as its coordref is null on both sides, while the first got an address of its own.
      read[1].database[128] = u' ';
      EXPECT_EQ(memcmp(&read[1], &written[1], sizeof read[1]), 0);
    }
  }
}

TEST_F(RastercolumnRecord, HasItsForm) {
  // The last two letters of the old name stay behind the new terminator. The expected bytes have
  // the mark at 128, but not these.
  column_.database[0] = u'd', column_.database[1] = u'b', column_.database[2] = 0;
  ChannelPair far(CH_KIND_XDR), near(CH_KIND_IN_PROCESS, k91);
  const auto records = far.records([&] { return CH_write_rastercolumn(far.client, &column_); });
  // The database name has length 129: 128 bytes of padded name, then the mark, which XDR fills up
  // to 4 bytes. The 1 before the last value says that a coordinate reference follows, of which
  // only the beginning is compared.
  const std::string head = Bytes()
                               .xdr(1)
                               .record_string("images")
                               .xdr(129)
                               .text("db", 128)
                               .text(" ", 4)
                               .record_string("me")
                               .record_string("photos")
                               .record_string("image")
                               .xdr(2)
                               .xdr(3)
                               .record_string("DEFAULTS")
                               .xdr(0x90000000)
                               .xdr(4)
                               .xdr(5)
                               .xdr(1)
                               .real(7);
  EXPECT_EQ(records[0].substr(0, head.size()), head);
  const auto posts = near.posts([&] { return CH_write_rastercolumn(near.client, &column_); });
  // The first post adds up as 8 bytes for the zeros and the id, 516 for five texts, 8 for date and
  // privileges, 32 for the keyword, 12 for three numbers and 8 for the pointer: 584.
  ASSERT_THAT(posts, ElementsAre(SizeIs(584), SizeIs(144), SizeIs(4)));
  EXPECT_EQ(posts[0], Bytes()
                          .zeros(4)
                          .add(1)
                          .text("images", 65)
                          .text("db", 129)
                          .text("me", 129)
                          .text("photos", 160)
                          .text("image", 33)
                          .add(2)
                          .add(3)
                          .text("DEFAULTS", 32)
                          .add(0x90000000)
                          .add(4)
                          .add(5)
                          .add(column_.coordref)
                          .str());
}

}  // namespace
}  // namespace kob
