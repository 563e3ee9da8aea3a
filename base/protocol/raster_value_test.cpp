/*
 * Sends rasters from one side to the other and checks that they arrive whole, in the form that the
 * reader's release expects. A Row owns a raster, fill gives it bands with their objects, and
 * Blocks carries rows between the two ends of a ChannelPair. Other tests send the raster out of
 * band, as a list of bands, or straight through put_raster and get_raster. Targets are used for
 * several values in turn, so whatever an earlier one left behind would show. The last tests deal
 * with blocks that are too small and with bytes that are cut off or changed.
 */
#include "base/protocol/raster_value.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <vector>

#include "base/protocol/native_fields.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/release.h"
#include "base/protocol/row_block.h"
#include "base/protocol/row_transfer.h"
#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"
#include "tests/support/channel_pair.h"

using namespace kob;
using namespace kob::raster;

namespace {

// A row whose only value is a raster.
struct Row : GX_STREAM_ROW {
  // The column is described before the call that allocates the buffers for it. The value is marked
  // as present afterwards, since the indicators only exist from then on.
  Row() : GX_STREAM_ROW{} {
    column.kob_type = GX_RASTER_TYPE;
    columns = &column;
    num_columns = 1;
    EXPECT_EQ(GXS_allocate_row_pointers(this, 0), 0);
    indicators[0] = GX_VALUE_PRESENT;
  }
  ~Row() { GXS_free_row_pointers(this); }
  // columns points into the object itself and the destructor frees the buffers, so a copy would
  // refer to the other row's column and free its buffers twice.
  Row(const Row&) = delete;
  GX_RASTERATTR& raster() { return *static_cast<GX_RASTERATTR*>(buffers[0]); }

  GX_COLUMN_DEF column{};
};

// The text goes in without its terminator. The raster or band that gets the pointer owns the
// object.
SerializedObject* object(const char* text) {
  auto* object = new SerializedObject;
  object->setObject(text, strlen(text));
  return object;
}
// Null gives a word of its own, so a missing object can be compared like one that is there.
std::string text(const SerializedObject* object) {
  return object ? std::string(static_cast<char*>(object->getObject()), object->getObjectLength())
                : "none";
}

void give_bands(GX_RASTERATTR& raster, int32_t count) {
  // free_raster gives the array back with free, so it has to come from calloc and not from new.
  raster.bands = static_cast<GX_RASBANDINFO*>(calloc(count, sizeof(GX_RASBANDINFO)));
  // This is the room for bands. Left at 0, it would make empty_raster pass over the records and
  // never release their objects.
  memcpy(raster.tag, &count, sizeof count);
  raster.num_bands = count;
  for (int32_t i = 0; i < count; ++i) {
    raster.bands[i].band_id = 10 + i;
    raster.bands[i].envelope.maxy = 2.5;
    std::copy_n(u"red", 4, raster.bands[i].band_name);
  }
}

GxStatistics* statistics(double mean) {
  auto* statistics = new GxStatistics;
  statistics->setMean(mean);
  statistics->histogramAlloc(3);
  return statistics;
}

RasterColormap* colormap() {
  auto* map = new RasterColormap;
  map->setType(RasterColormap::RGB);
  // Two entries of three colours take the 6 bytes that are copied below.
  map->setCount(2);
  memcpy(map->allocData(), "abcdef", 6);
  return map;
}

// Three bands, the first with all of its objects.
void fill(GX_RASTERATTR& raster) {
  give_bands(raster, 3);
  GX_RASBANDINFO& first = raster.bands[0];
  // The flag of the geodata transform is set without an object. It would take precedence over the
  // transforms, so those arrive only if the writer clears it.
  first.band_flags = kHasColormap | kHasStatistics | kHasTransforms | kIsFunctionRaster |
                     kHasKeyProperties | kHasMvlMetadata | kHasGeodataTransform;
  first.colormap = colormap();
  first.statistics = statistics(5);
  first.transforms = new RasterXform(2);
  first.function_raster = object("function");
  first.key_properties = object("keys");
  first.mvl_metadata = object("metadata");
  first.compression_properties = object("compression");
  // The colormap's flag is set here too, but behind later bands nothing is sent or looked for
  // except statistics.
  raster.bands[1].band_flags = kHasStatistics | kHasColormap;
  raster.bands[1].statistics = statistics(7);
  raster.bands[2].band_flags = kHasStatistics;  // which it doesn't hold
  raster.pixel_block = new GxPixelBlock;
  // 4 by 4 pixels of one byte each, so the last one is at index 15.
  raster.pixel_block->create(1, 4, 4, PixelType::uint8);
  raster.pixel_block->clear(9);
}

// Two blocks of rows, one for each side.
struct Blocks {
  // Both buffers get the same packing and size, whichever way the rows go. The pair is only
  // referred to and must outlive the blocks.
  Blocks(ChannelPair& pair, int32_t packing, bool to_client, int32_t size = 20000) : pair(pair) {
    from = to_client ? pair.server : pair.client;
    to = to_client ? pair.client : pair.server;
    EXPECT_EQ(SB_init(SB_SEND, 0, size, 0, packing, from, &out), 0);
    EXPECT_EQ(SB_init(SB_RECEIVE, 0, size, 0, packing, to, &in), 0);
  }
  ~Blocks() {
    SB_free(out);
    SB_free(in);
  }
  int32_t exchange() {
    return pair.exchange([&] { return SB_send_buffer(from, out); },
                         [&] { return SB_receive_buffer(to, in); });
  }
  ChannelPair& pair;
  CHANLSYS *from, *to;
  SB_BUFFER *out = nullptr, *in = nullptr;
};

}  // namespace

TEST(RasterValue, CrossesWithAllThatItHolds) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    for (bool to_client : {false, true}) {
      ChannelPair pair(packing == SB_XDR ? CH_KIND_XDR : CH_KIND_IN_PROCESS);
      Blocks blocks(pair, packing, to_client);
      Row source, target;
      // A server has no more use for what it has sent; an application may send it again.
      const auto put = [&] {
        // Putting a row takes the sent objects from a server's raster but leaves those of an
        // application, which the check below shows. There the test drops them itself, with the
        // release that the channel holds, so both directions go on from the same state.
        const int32_t status = SB_put_row(&source, 0, blocks.out, 0);
        if (!to_client) {
          EXPECT_TRUE(source.raster().bands[0].key_properties || source.raster().raster_blob);
          drop_sent_objects(source.raster(), blocks.from->release);
        }
        return status;
      };
      for (int32_t i = 0; i < 2; ++i) {  // the second without objects, but with the flags
        if (i == 0) fill(source.raster());
        // The second time there is nothing left to drop. The flags still name objects, and the
        // writer would follow null pointers if it didn't clear them in what it sends.
        ASSERT_EQ(i ? SB_put_row(&source, 0, blocks.out, 0) : put(), 0);
        EXPECT_EQ(source.raster().bands[0].key_properties, nullptr);
        // The block of pixels isn't given away with the rest, so both rows carry it.
        EXPECT_NE(source.raster().pixel_block, nullptr);
      }
      // The raster still has its bands and pixels, but a blob goes in place of them.
      source.raster().raster_blob = new GxRasterBlob("blob", 4);
      ASSERT_EQ(put(), 0);
      EXPECT_EQ(source.raster().raster_blob, nullptr);
      source.raster().function_raster = object("raster");
      // Put without a drop, so on a client the function raster stays in the source until Row frees
      // it.
      ASSERT_EQ(SB_put_row(&source, 0, blocks.out, 0), 0);
      // One block carries all four rows, and they are read back in the order in which they were
      // put.
      ASSERT_EQ(blocks.exchange(), 0);

      const GX_RASTERATTR& read = target.raster();
      ASSERT_EQ(SB_get_row(blocks.in, &target), 0);
      ASSERT_EQ(read.num_bands, 3);
      const GX_RASBANDINFO& first = read.bands[0];
      EXPECT_EQ(std::u16string(first.band_name), u"red");
      EXPECT_EQ(read.bands[2].band_id, 12);
      EXPECT_EQ(read.bands[2].envelope.maxy, 2.5);
      ASSERT_NE(first.colormap, nullptr);
      // Objects arrive flat and have to be unpacked before their values can be asked for.
      ASSERT_NE(first.colormap->deserialize(), nullptr);
      EXPECT_EQ(memcmp(first.colormap->getData(), "abcdef", 6), 0);
      ASSERT_NE(first.transforms->deserialize(), nullptr);
      EXPECT_EQ(first.transforms->slots.size(), 2);
      EXPECT_EQ(text(first.function_raster), "function");
      EXPECT_EQ(text(first.key_properties), "keys");
      EXPECT_EQ(text(first.mvl_metadata), "metadata");
      EXPECT_EQ(text(first.compression_properties), "compression");
      EXPECT_EQ(text(first.geodata_transform), "none");
      ASSERT_NE(read.bands[1].statistics, nullptr);
      ASSERT_NE(read.bands[1].statistics->deserialize(), nullptr);
      EXPECT_EQ(read.bands[1].statistics->getMean(), 7);
      // The application set this flag without statistics, so none may appear.
      EXPECT_EQ(read.bands[2].statistics, nullptr);
      ASSERT_NE(read.pixel_block->deserialize(), nullptr);
      EXPECT_EQ(static_cast<char*>(read.pixel_block->getPixelData(0))[15], 9);

      ASSERT_EQ(SB_get_row(blocks.in, &target), 0);
      EXPECT_EQ(read.num_bands, 3);
      // The target held the colormap of the row before. The bands come anew, but that object must
      // be gone.
      EXPECT_EQ(read.bands[0].colormap, nullptr);
      ASSERT_EQ(SB_get_row(blocks.in, &target), 0);
      EXPECT_EQ(std::string(read.raster_blob->getAddr(), read.raster_blob->getLength()), "blob");
      EXPECT_EQ(read.pixel_block, nullptr);
      ASSERT_EQ(SB_get_row(blocks.in, &target), 0);
      EXPECT_EQ(text(read.function_raster), "raster");
      EXPECT_EQ(read.raster_blob, nullptr);
    }
  }
}

// What does not fit into a block goes by itself.
TEST(RasterValue, CrossesOutOfBand) {
  for (int32_t kind : {CH_KIND_XDR, CH_KIND_IN_PROCESS}) {
    for (bool to_client : {false, true}) {
      ChannelPair pair(kind);
      CHANLSYS *from = to_client ? pair.server : pair.client,
               *to = to_client ? pair.client : pair.server;
      Row source, target;
      const GX_RASTERATTR& read = target.raster();
      const auto cross = [&] {
        return pair.exchange([&] { return GXS_write_out_of_band_row(from, &source, 0); },
                             [&] { return GXS_read_out_of_band_row(to, &target, 1); });
      };
      fill(source.raster());
      ASSERT_EQ(cross(), 0);
      ASSERT_EQ(read.num_bands, 3);
      EXPECT_EQ(std::u16string(read.bands[2].band_name), u"red");
      const GX_RASBANDINFO& first = read.bands[0];
      ASSERT_NE(first.colormap, nullptr);
      ASSERT_NE(first.colormap->deserialize(), nullptr);
      EXPECT_EQ(first.colormap->getCount(), 2);
      EXPECT_EQ(text(first.function_raster), "function");
      EXPECT_EQ(text(first.key_properties), "keys");
      EXPECT_EQ(text(first.mvl_metadata), "metadata");
      EXPECT_EQ(text(first.compression_properties), "compression");
      ASSERT_NE(first.transforms->deserialize(), nullptr);
      ASSERT_NE(read.bands[1].statistics->deserialize(), nullptr);
      EXPECT_EQ(read.bands[1].statistics->getMean(), 7);
      EXPECT_EQ(read.bands[2].statistics, nullptr);
      // Only a server sends the block of pixels this way, so a server that reads finds none.
      EXPECT_EQ(read.pixel_block != nullptr, to_client);

      source.raster().raster_blob = new GxRasterBlob("blob", 4);
      delete std::exchange(source.raster().pixel_block, nullptr);
      ASSERT_EQ(cross(), 0);
      EXPECT_EQ(std::string(read.raster_blob->getAddr(), read.raster_blob->getLength()), "blob");
      // The source still has its three bands. The blob goes instead of them, so the reader ends up
      // with none, although it had three from the raster before.
      EXPECT_EQ(read.num_bands, 0);
      // Works whether or not the writer has given the blob away already, as deleting null does
      // nothing.
      delete std::exchange(source.raster().raster_blob, nullptr);
      source.raster().function_raster = object("raster");
      ASSERT_EQ(cross(), 0);
      // Function rasters go out of band from servers only, so a server that reads one sent by a
      // client has none.
      EXPECT_EQ(text(read.function_raster), to_client ? "raster" : "none");
      EXPECT_EQ(read.raster_blob, nullptr);
    }
  }
}

TEST(RasterbandList, IsAsThePeerReadsIt) {
  for (int32_t kind : {CH_KIND_XDR, CH_KIND_IN_PROCESS}) {
    // Only the first of these takes bands with their objects; the other two get the bare records.
    for (const Releases& releases : {Releases{}, Releases{101010, 89308}, Releases{92006, 89102}}) {
      ChannelPair pair(kind, releases);
      Row source, target;
      fill(source.raster());
      int32_t count = 3;
      // The list is read into records that exist already, so the caller has to make room for them.
      ASSERT_TRUE(make_band_room(target.raster(), count));
      ASSERT_EQ(
          pair.exchange(
              [&] { return CH_write_rasterband_list(pair.client, source.raster().bands, 3); },
              [&] { return CH_read_rasterband_list(pair.server, target.raster().bands, &count); }),
          0)
          << releases.server;
      ASSERT_EQ(count, 3);
      EXPECT_EQ(target.raster().bands[2].band_id, 12);
      EXPECT_EQ(std::u16string(target.raster().bands[1].band_name), u"red");
      EXPECT_EQ(target.raster().bands[0].colormap != nullptr, releases == Releases{});

      GX_RASBANDINFO& read = target.raster().bands[1];
      // Writing the list takes the metadata from the writer's bands, so the band needs a new one
      // before it goes again by itself.
      delete std::exchange(source.raster().bands[0].mvl_metadata, object("metadata"));
      source.raster().bands[0].band_id = 99;
      source.raster().bands[0].update_mask = 0x10;
      // The record is about to be read into again, so the objects that came with the list are
      // released first.
      release_objects(read);
      ASSERT_EQ(pair.exchange([&] { return write_band(pair.client, source.raster().bands[0]); },
                              [&] { return read_band(pair.server, read); }),
                0);
      EXPECT_EQ(read.band_id, 99);
      EXPECT_EQ(text(read.mvl_metadata), releases == Releases{} ? "metadata" : "none");
      // The band's number reaches all three releases, but update_mask, like the metadata, only the
      // newest.
      EXPECT_EQ(read.update_mask, releases == Releases{} ? 0x10 : 0);
    }
  }
}

// Three forms of statistics, told apart by what they begin with.
TEST(RasterValue, AsksForStatisticsOrGivesThem) {
  const double edges[] = {1, 2}, ignored = 3;
  ChannelPair pair(CH_KIND_IN_PROCESS);
  Blocks blocks(pair, SB_NATIVE, false);
  Row source, target;
  give_bands(source.raster(), 4);
  for (int32_t i = 0; i < 4; ++i) {
    GX_RASBANDINFO& band = source.raster().bands[i];
    band.band_flags = kHasStatistics;
    band.statistics = i < 2 ? new GxStatistics : statistics(i);
    // Bands 0 and 1 ask for statistics, while 2 and 3 have a mean and send it. Band 2 shows that a
    // mask other than 0 doesn't by itself make a request.
    band.update_mask = i < 2 ? 1 : i == 2 ? 4 : 0;
    band.statistics->addIgnoreValue(ignored);
  }
  // With -1 there is no number of bins to make room for; room_for_raster counts it as 0.
  source.raster().bands[0].statistics->setBins(GxStatistics::BinFunction_AUTO, -1);
  // Three bins have two edges between them, hence the two values in the table.
  source.raster().bands[1].statistics->setBins(GxStatistics::BinFunction_EXPLICIT, 3);
  source.raster().bands[1].statistics->setBinTable(edges);
  ASSERT_EQ(SB_put_row(&source, 0, blocks.out, 0), 0);
  ASSERT_EQ(blocks.exchange(), 0);
  ASSERT_EQ(SB_get_row(blocks.in, &target), 0);
  const GX_RASBANDINFO* bands = target.raster().bands;
  // A request can be read at once. Statistics that bring values are flat and need deserialize, as
  // for bands 2 and 3 below.
  EXPECT_EQ(bands[0].statistics->getBinType(), GxStatistics::BinFunction_AUTO);
  EXPECT_EQ(bands[0].update_mask, 1);
  EXPECT_EQ(bands[1].statistics->getBinTable()[1], 2);
  EXPECT_EQ(bands[1].statistics->getIgnoreValues()[0], 3);
  for (int32_t i : {2, 3}) {
    ASSERT_NE(bands[i].statistics->deserialize(), nullptr);
    EXPECT_EQ(bands[i].statistics->getMean(), i);
  }
}

TEST(RasterValue, HasTheFormThatThePeerReads) {
  // The limits are tried from both sides. A server gets the blob from a client of 89315 but not of
  // 89314, and the function raster from 89310 but not from 89309. For a client that reads, 105000
  // and 104999, then 101012 and 101011, do the same.
  const struct {
    uint32_t reader;
    int32_t writes_for, reads_from;  // what each side knows of the other
    int32_t blob, function, pixels, objects;
  } cases[] = {{kServerSide, 105000, 89315, 1, 1, 1, 1}, {kServerSide, 89314, 89314, 0, 1, 1, 1},
               {kServerSide, 89311, 89311, 0, 1, 1, 0},  {kServerSide, 89310, 89310, 0, 1, 0, 0},
               {kServerSide, 89309, 89309, 0, 0, 0, 0},  {kClientSide, 89319, 105000, 1, 1, 1, 1},
               {kClientSide, 89314, 104999, 0, 1, 1, 1}, {kClientSide, 89311, 102001, 0, 1, 1, 0},
               {kClientSide, 89310, 101012, 0, 1, 0, 0}, {kClientSide, 89001, 101011, 0, 0, 0, 0}};
  for (const auto& c : cases) {
    uint8_t bytes[10000];
    Row source, target;
    // Each round adds a form of higher rank to the same source, and put_raster takes nothing away.
    // A peer that doesn't know the new form gets the highest that it knows: in the last round
    // 89314 reads the function raster once more.
    for (int32_t round : {0, 1, 2}) {
      if (round == 0) fill(source.raster());
      if (round == 1) source.raster().function_raster = object("raster");
      if (round == 2) source.raster().raster_blob = new GxRasterBlob("blob", 4);
      NativeWriter out(bytes, std::end(bytes));
      NativeReader in(bytes, std::end(bytes));
      put_raster(out, source.raster(), c.writes_for);
      ASSERT_TRUE(out.ok());
      get_raster(in, target.raster(), c.reader, c.reads_from, sizeof bytes);
      ASSERT_TRUE(in.ok()) << c.reads_from;
      // A word that one side writes and the other doesn't read would leave the two at different
      // places, even where the values happen to match.
      EXPECT_EQ(in.at(), out.at()) << c.reads_from;
      const GX_RASTERATTR& read = target.raster();
      if (round == 0) {
        ASSERT_EQ(read.num_bands, 3);
        EXPECT_EQ(read.pixel_block != nullptr, c.pixels) << c.reads_from;
        EXPECT_EQ(read.bands[0].colormap != nullptr, c.objects) << c.reads_from;
      }
      if (round == 1) EXPECT_EQ(read.function_raster != nullptr, c.function) << c.reads_from;
      if (round == 2) EXPECT_EQ(read.raster_blob != nullptr, c.blob) << c.reads_from;
    }
  }
}

TEST(RasterValue, StaysWholeWhenItDoesNotFit) {
  for (int32_t packing : {SB_NATIVE, SB_XDR}) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    Row row;
    fill(row.raster());
    // Starts far too small and grows by 50 bytes until the value fits, which it must not do at
    // 1000 bytes or less.
    for (int32_t size = 100; size < 4000; size += 50) {
      Blocks blocks(pair, packing, false, size);
      if (SB_put_row(&row, 0, blocks.out, 0) == 0) {
        EXPECT_GT(size, 1000);
        break;
      }
      // A refused value is marked to go out of band, and for that the source still needs its
      // objects. A writer that gave them away as it went along would fail here.
      EXPECT_TRUE(SB_is_out_of_band(blocks.out));
      ASSERT_NE(row.raster().bands[0].colormap, nullptr);
    }
  }
}

TEST(RasterValue, DamagedOnesDoNoHarm) {
  Row source;
  fill(source.raster());
  std::vector<uint8_t> bytes(10000);
  NativeWriter out(bytes.data(), bytes.data() + bytes.size());
  // Release 105000 gets all three flags, the block of pixels and the objects of the bands, so the
  // changes below reach each of these.
  put_raster(out, source.raster(), 105000);
  ASSERT_TRUE(out.ok());
  // Cut to what was written, so that reading even one byte more would leave the value.
  bytes.resize(out.at() - bytes.data());
  Row target;
  // All attempts share one target, so each must also clear what a broken one left half read. An
  // int thrown on the way counts as a refusal, like a field that fails.
  const auto read = [&](std::vector<uint8_t> damaged) {
    NativeReader in(damaged.data(), damaged.data() + damaged.size());
    try {
      get_raster(in, target.raster(), kClientSide, 105000, static_cast<int64_t>(damaged.size()));
    } catch (int) {
      return false;
    }
    return in.ok();
  };
  EXPECT_TRUE(read(bytes));
  for (size_t i = 0; i < bytes.size(); ++i) {
    // The value has no spare bytes at its end, so every shorter piece must be refused, from
    // nothing at all to all but the last byte.
    EXPECT_FALSE(read({bytes.begin(), bytes.begin() + i}));
    // As the highest byte of a count or length, 127 makes a number above two thousand million, and
    // 128 or 255 a negative one.
    for (uint8_t value : {0, 1, 127, 128, 255}) {
      std::vector<uint8_t> damaged = bytes;
      damaged[i] = value;
      // The result isn't checked, because many changes, such as another letter in a name, still
      // give a valid value. What matters is that reading comes to an end and the target can be
      // used again.
      read(damaged);
    }
  }
}
