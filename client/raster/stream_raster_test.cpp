// Rasters in rows, for servers that know less than those of today.
#include <gtest/gtest.h>

#include "base/protocol/raster_record.h"
#include "base/protocol/raster_value.h"
#include "base/protocol/row_transfer.h"
#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "client/raster/attributes.h"
#include "client/raster/band_info.h"
#include "client/raster/transfer_buffer.h"
#include "kob/raster_band.h"
#include "kob/raster_stream.h"
#include "tests/support/scripted_connection.h"
#include "tests/support/scripted_result.h"

namespace kob::raster {
namespace {

using Steps = ScriptedPeer::Steps;

constexpr int32_t kStream = 7, kColumn = 5;

struct OldServer {
  Releases releases;
  bool takes_metadata, waits_for_nothing;
};

// What comes of a row with a raster, and what the server tells.
class Row {
 public:
  explicit Row(const OldServer& server) : server_(server) {
    put(column_.column_name, u"image");
    column_.kob_type = GX_RASTER_TYPE;
    band_.band_id = 9;
    band_.raster_id = 3;
    band_.band_width = band_.band_height = 2;
    band_.tile_width = band_.tile_height = 2;
    band_.band_types = GX_PIXEL_UINT8 << 16 | GX_COMPRESSION_LZ77 << 10;
  }

  auto definition() {
    return by([this](CHANLSYS* c) { return CH_write_column_def(c, 1, &column_); });
  }
  auto row() {
    return by([this](CHANLSYS* c) {
      GX_RASTERATTR value{};
      void *buffer = &value, *place = nullptr;
      uint16_t indicator = 0;
      GX_STREAM_ROW row{};
      row.num_columns = 1;
      row.columns = &column_;
      row.indicators = &indicator;
      row.values = &place;
      row.buffers = &buffer;
      return GXS_read_out_of_band_row(c, &row, 1);
    });
  }
  // The record, then its colormap, and the metadata where they are known.
  auto attributes() {
    return by([this](CHANLSYS* c) {
      GxRasterAttr read;
      char bytes[100];
      int32_t status = read_attributes(c, read);
      if (!status && read.colormap_length) status = CH_read_block(c, bytes, read.colormap_length);
      if (!status && server_.takes_metadata) status = CH_read_block(c, bytes, 6);
      EXPECT_EQ(read.colormap, nullptr);
      return status;
    });
  }
  auto bands() {
    return by([this](CHANLSYS* c) { return CH_write_rasterband_list(c, &band_, 1); });
  }
  // Of one column of tiles that are stored as they are.
  auto bands(int32_t side, int32_t height) {
    band_.band_width = band_.tile_width = band_.tile_height = side;
    band_.band_height = height;
    band_.band_types = GX_PIXEL_UINT8 << 16;
    return bands();
  }
  auto block(int32_t tiles) {
    return by([this, tiles](CHANLSYS* c) {
      GxRasterBuffer buffer(1 << 16, c);
      buffer.receive();
      EXPECT_EQ(buffer.header.last, 1);
      EXPECT_EQ(buffer.header.count, tiles);
      return buffer.header.status;
    });
  }

 private:
  const OldServer server_;
  GX_COLUMN_DEF column_{};
  GxRasterBand band_;
};

int32_t two_lines(void* context, void** data, int32_t* length, void**, int32_t*) {
  static char pixels[] = "abcd";
  *data = pixels;
  *length = std::exchange(*static_cast<bool*>(context), true) ? 0 : 4;
  return 0;
}

int32_t insert(GX_CONNECTION* handle, GX_RASTERATTR* image) {
  GX_STREAM* stream = nullptr;
  EXPECT_EQ(GX_stream_create(handle, &stream), GXE_SUCCESS);
  const char* names[] = {"image"};
  uint16_t there = GX_VALUE_PRESENT;
  EXPECT_EQ(GX_stream_insert_table(stream, "t", 1, names), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_bind_input_column(stream, 1, image, &there), GXE_SUCCESS);
  const int32_t status = GX_stream_execute(stream);
  int32_t id = 0;
  EXPECT_EQ(GX_stream_last_inserted_raster_id(stream, &id), GXE_SUCCESS);
  EXPECT_EQ(id, 3);
  return status;
}

TEST(RasterRow, OfOldServersHasItsObjectsBehindIt) {
  const OldServer servers[] = {{{.server = 101000, .client = 89303}, true, false},
                               {{.server = 94000, .client = 89300}, true, true}};
  for (const OldServer& server : servers)
    for (const bool has_pixels : {true, false}) {
      SCOPED_TRACE(testing::Message() << server.releases.server << " " << has_pixels);
      Row row(server);
      const bool has_block = has_pixels || server.waits_for_nothing;
      ScriptedConnection connection(
          {expects(Command::CreateStream), sends(kStream, 1000, 1000, 10, 1 << 16),
           expects(Command::InsertTable, kStream, u"t", int16_t{1}, u"image"),
           sends(0, 0, row.definition(), kColumn),
           expects(Command::ExecuteInsertTable, kStream, row.row(), kColumn, row.attributes()),
           sends(1, row.bands()), has_block ? expects(row.block(has_pixels ? 1 : 0)) : Steps{},
           sends(0)},
          server.releases);
      connection.state().column_names = {128, 128};
      GxRasterAttr image;
      clntRasterAttr::handleInit(&image);
      bool is_given = false;
      if (has_pixels) GX_rasterattr_set_callback(&image, two_lines, &is_given);
      GX_rasterattr_set_image_size(&image, 2, 2, 1);
      GX_rasterattr_set_tile_size(&image, 2, 2);
      GX_rasterattr_set_pixel_type(&image, GX_PIXEL_UINT8);
      GX_rasterattr_set_colormap(&image, GX_COLORMAP_RGB, GX_COLORMAP_DATA_BYTE, 2, "rgbRGB");
      GX_rasterattr_set_mvl_metadata(&image, "cloud", 5);
      EXPECT_EQ(insert(connection.handle(), &image), GXE_SUCCESS);
    }
}

// A row with an image alone. The status is that of its insert.
int32_t insert_row(GX_CONNECTION* connection, GxRasterAttr* image) {
  GX_STREAM* stream = nullptr;
  EXPECT_EQ(GX_stream_create(connection, &stream), GXE_SUCCESS);
  const char* names[] = {"image"};
  uint16_t there = GX_VALUE_PRESENT;
  EXPECT_EQ(GX_stream_insert_table(stream, "t", 1, names), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_bind_input_column(stream, 1, image, &there), GXE_SUCCESS);
  return GX_stream_execute(stream);
}

// Either side can end a transfer. The other one hears of it once, and the next command is
// understood.
TEST(RasterRow, EndsOnceWhoeverEndsIt) {
  constexpr int32_t kFull = -37, kOld = GXE_RELEASE_UNSUPPORTED,
                    kSide = 200;  // a block has room for one tile
  Row row({{}, false, false});
  const auto expects_block = [](int32_t status, int32_t last, int32_t tiles) {
    return expects(by([=](CHANLSYS* c) {
      GxRasterBuffer buffer(1 << 16, c);
      buffer.receive();
      EXPECT_EQ(buffer.header.status, status);
      EXPECT_EQ(buffer.header.last, last);
      EXPECT_EQ(buffer.header.count, tiles);
      return GXE_SUCCESS;
    }));
  };
  struct Case {
    int32_t lines, status;
    std::vector<Steps> exchange;
  };
  const Steps bands = sends(1, row.bands(kSide, 3 * kSide));
  const Steps more = sends(0);
  const Case cases[] = {
      {600,
       GXE_SUCCESS,
       {bands, expects_block(0, 0, 1), more, expects_block(0, 0, 1), more, expects_block(0, 1, 1),
        sends(0)}},
      {600, kFull, {sends(kFull, 0)}},
      {600, kFull, {bands, expects_block(0, 0, 1), sends(kFull, 0)}},
      {600, kOld, {sends(kOld)}},  // nothing more comes behind this one
      {600, kOld, {bands, expects_block(0, 0, 1), sends(kOld)}},
      {600, kFull, {bands, expects_block(0, 0, 1), more, expects_block(0, 0, 1), sends(kFull, 0)}},
      {600,
       kFull,
       {bands, expects_block(0, 0, 1), more, expects_block(0, 0, 1), more, expects_block(0, 1, 1),
        sends(kFull)}},
      {100,
       GXE_INVALID_RASTER,
       {bands, expects_block(GXE_INVALID_RASTER, 1, 0), sends(GXE_INVALID_RASTER)}},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(&c - cases);
    Steps exchange;
    for (const Steps& steps : c.exchange)
      exchange.insert(exchange.end(), steps.begin(), steps.end());
    ScriptedConnection connection(
        {expects(Command::CreateStream), sends(kStream, 1000, 1000, 10, 1 << 16),
         expects(Command::InsertTable, kStream, u"t", int16_t{1}, u"image"),
         sends(0, 0, row.definition(), kColumn),
         expects(Command::ExecuteInsertTable, kStream, row.row(), kColumn, row.attributes()),
         exchange, expects(Command::SetAutoCommit, 5), sends(0)},
        {.server = 101000, .client = 89303});
    connection.state().column_names = {128, 128};
    GxRasterAttr image;
    clntRasterAttr::handleInit(&image);
    int32_t lines = c.lines;
    const auto line = [](void* context, void** data, int32_t* length, void**, int32_t*) {
      static char pixels[kSide];
      *data = pixels;
      *length = (*static_cast<int32_t*>(context))-- > 0 ? kSide : 0;
      return 0;
    };
    GX_rasterattr_set_callback(&image, line, &lines);
    GX_rasterattr_set_image_size(&image, kSide, 3 * kSide, 1);
    GX_rasterattr_set_tile_size(&image, kSide, kSide);
    GX_rasterattr_set_pixel_type(&image, GX_PIXEL_UINT8);
    EXPECT_EQ(insert_row(connection.handle(), &image), c.status);
    EXPECT_EQ(GX_connection_set_transaction_autocommit(connection.handle(), 5), GXE_SUCCESS);
  }
}

// Nothing is sent then: the server would wait for pixels.
TEST(RasterRow, NeedsABufferForTiles) {
  Row row({{}, true, false});
  ScriptedConnection connection({expects(Command::CreateStream), sends(kStream, 1000, 1000, 10, 0),
                                 expects(Command::InsertTable, kStream, u"t", int16_t{1}, u"image"),
                                 sends(0, 0, row.definition(), kColumn)});
  connection.state().column_names = {128, 128};
  GxRasterAttr image;
  clntRasterAttr::handleInit(&image);
  bool is_given = false;
  GX_rasterattr_set_callback(&image, two_lines, &is_given);
  GX_rasterattr_set_image_size(&image, 2, 2, 1);
  GX_rasterattr_set_tile_size(&image, 2, 2);
  GX_rasterattr_set_pixel_type(&image, GX_PIXEL_UINT8);
  EXPECT_EQ(insert_row(connection.handle(), &image), GXE_RASTER_BUFFER_TOO_SMALL);
  EXPECT_FALSE(is_given);
}

}  // namespace
}  // namespace kob::raster
