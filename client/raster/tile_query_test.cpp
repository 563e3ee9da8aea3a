// Queries for tiles, as servers answer them that are older, or send tiles in other ways than that
// of SQLite.
#include <gtest/gtest.h>

#include <chrono>
#include <thread>

#include "base/protocol/column_record.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/raster_value.h"
#include "base/protocol/row_block.h"
#include "base/protocol/row_transfer.h"
#include "base/raster/band.h"
#include "client/raster/attributes.h"
#include "client/raster/band_info.h"
#include "client/raster/raster_query.h"
#include "client/raster/transfer_buffer.h"
#include "client/stream/stream.h"
#include "kob/raster_stream.h"
#include "tests/support/scripted_connection.h"

namespace kob::raster {
namespace {

using Steps = ScriptedPeer::Steps;

// The stream's number that the scripted server gives in its answer to CreateStream. The client
// must name it in later requests, so the scripts expect it there.
constexpr int32_t kStream = 7;

// The value of a fetched row: a raster of one band, with 3 x 3 tiles.
int32_t write_value(CHANLSYS* channel, GX_COLUMN_DEF* column) {
  // Bands of 6 x 6 pixels in tiles of 2 x 2 make 3 x 3 tiles. The client knows the raster only
  // from this value: raster_id 3 comes back in its query, and band_id 9 is what the tiles made by
  // block() carry.
  GxRasterBand band;
  GXS_initialize_rasbandinfo(&band);
  band.band_id = 9;
  band.raster_id = 3;
  band.sequence_number = 1;
  band.band_width = band.band_height = 6;
  band.tile_width = band.tile_height = 2;
  // The pixel type stands in the upper half of the word, as it does in the tiles of block(). With
  // one byte for a pixel, a raw tile has 2 x 2 = 4 bytes.
  band.band_types = GX_PIXEL_UINT8 << 16;
  GX_RASTERATTR value{};
  empty_raster(value);
  // Room for the bands has to be there before bands[0] is written. It belongs to this function,
  // which frees it once the row is on the channel.
  make_band_room(value, 1);
  value.num_bands = 1;
  value.bands[0] = band;
  void *values[] = {&value}, *buffers[] = {&value};
  uint16_t indicator = GX_VALUE_PRESENT;
  GX_STREAM_ROW row{};
  row.num_columns = 1;
  row.columns = column;
  row.indicators = &indicator;
  row.values = values;
  row.buffers = buffers;
  const int32_t status = GXS_write_out_of_band_row(channel, &row, 1);
  free(value.bands);
  return status;
}

// Servers from before 9.2 count the orders of tiles in another way, and know none that is "any".
TEST(TileQueries, TellOldServersTheOrderInTheirNumbers) {
  struct Case {
    int32_t server, wanted, sent;
  };
  // By band, by pixel and by line go out as 2, 0 and 1. No order at all shares the 2 with by band,
  // since such a server has no number for "any".
  for (const Case& c : {Case{91000, GX_INTERLEAVE_BSQ, 2}, Case{91000, GX_INTERLEAVE_BIP, 0},
                        Case{91000, GX_INTERLEAVE_BIL, 1}, Case{91000, GX_INTERLEAVE_NONE, 2}}) {
    GX_COLUMN_DEF column{};
    put(column.column_name, u"image");
    column.kob_type = GX_RASTER_TYPE;
    // Reads the constraint in the server's place, in the middle of the expected request. The
    // pointer stays null when reading fails, hence the check before the comparison; the status
    // then tells the script of it.
    const auto part = by([&](CHANLSYS* channel) {
      GX_RASCONSTRAINT* read = nullptr;
      const int32_t status = CH_read_rasconstraint(channel, &read);
      if (read) EXPECT_EQ(read->interleave, c.sent) << c.wanted;
      GXS_rasconstraint_free(read);
      return status;
    });
    // The steps refer to `column`, `part` and the case, so these are declared before the
    // connection and outlive it. The 3 in the query is the raster_id that write_value() put into
    // the row: the client can't ask before it has read that row.
    ScriptedConnection connection(
        {expects(Command::CreateStream), sends(kStream, 1000, 1000, 10, 1 << 16),
         expects(Command::FetchRow, kStream, u"t", int32_t{1}, int16_t{1}, u"image"),
         sends(0, by([&](CHANLSYS* channel) { return CH_write_column_def(channel, 1, &column); }),
               by([&](CHANLSYS* channel) { return write_value(channel, &column); })),
         expects(Command::StreamQueryRasterTile, kStream, 3, part, 0, 0,
                 RasterCodec::safeZipBufSize(5) + 8),
         sends(0)},
        {.server = c.server, .client = 89100});
    connection.state().column_names = {128, 128};
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
    const char* names[] = {"image"};
    ASSERT_EQ(GX_stream_fetch_row(stream, "t", 1, 1, names), GXE_SUCCESS);
    GX_RASCONSTRAINT* wanted = nullptr;
    ASSERT_EQ(GX_rasconstraint_create(&wanted), GXE_SUCCESS);
    EXPECT_EQ(GX_rasconstraint_set_interleave(wanted, c.wanted), GXE_SUCCESS);
    // What is tested happens while this call sends its request, in `part` above. The script ends
    // with the answer, and no block of tiles is asked for.
    EXPECT_EQ(GX_stream_query_raster_tile(stream, wanted), GXE_SUCCESS);
    GX_rasconstraint_free(wanted);
  }
}

// A block that holds tiles of the first row, by their columns. With "!" it says that it has many
// more.
auto block(const std::string& columns, bool is_last) {
  // Captures by value, because the step runs when the client asks for the block, long after the
  // caller's string may be gone.
  return by([=](CHANLSYS* channel) {
    GxRasterBuffer buffer(1 << 16, channel);
    char pixels[] = "abcd";
    GxRasterTile tile{};
    tile.band_id = 9;
    tile.pixel_type = GX_PIXEL_UINT8 << 16;
    // The four bytes of "abcd" are the whole tile, without the zero behind them. Length and number
    // of pixels agree because a pixel takes one byte.
    tile.num_pixels = tile.length = 4;
    tile.pixel_data = pixels;
    for (const char column : columns) {
      tile.column = column - '0';
      // "!" adds no tile but overwrites the count that putTileRaw() keeps, so it has to come last:
      // "012!" sends three tiles under a header that promises a million.
      column == '!' ? void(buffer.header.count = 1'000'000) : void(buffer.putTileRaw(&tile, false));
    }
    buffer.header.last = is_last;
    buffer.send();
    return GXE_SUCCESS;
  });
}

// Three tiles are asked for. Places without one are given out as empty, but no tile may be lost.
TEST(TileQueries, TakeBlocksOfAnyNumberOfTiles) {
  // `blocks` has one string for each block that the server sends, `given` what the caller sees,
  // with "-" for an empty tile, and `end` the status that stops it.
  struct Case {
    std::vector<std::string> blocks;
    const char* given;
    int32_t end;
  };
  // An empty block is no end unless it is marked as the last. A tile that comes after its place
  // was given out is left over, and this is told only when all three places are through: "102"
  // gives "-1-", as place 0 was already given as empty when tile 0 turned up, and then
  // GXE_INVALID_RASTER. A second tile 2 ends in the same way, after a complete "012".
  for (const Case& c :
       {Case{{"012"}, "012", GXE_STREAM_FINISHED},
        Case{{"", "0", "", "", "12"}, "012", GXE_STREAM_FINISHED},
        Case{{"01", "2", ""}, "012", GXE_STREAM_FINISHED},
        Case{{"0", "2"}, "0-2", GXE_STREAM_FINISHED}, Case{{""}, "---", GXE_STREAM_FINISHED},
        Case{{"102"}, "-1-", GXE_INVALID_RASTER}, Case{{"021"}, "0-2", GXE_INVALID_RASTER},
        Case{{"0", "12", "2"}, "012", GXE_INVALID_RASTER}, Case{{"012!"}, "012", GXE_NETWORK_IO}}) {
    SCOPED_TRACE(testing::PrintToString(c.blocks));
    GX_COLUMN_DEF column{};
    put(column.column_name, u"image");
    column.kob_type = GX_RASTER_TYPE;
    // Takes the constraint off the channel without looking at it, so that the arguments behind it
    // are read from the right place.
    const auto skip = by([](CHANLSYS* channel) {
      GX_RASCONSTRAINT* read = nullptr;
      const int32_t status = CH_read_rasconstraint(channel, &read);
      GXS_rasconstraint_free(read);
      return status;
    });
    Steps blocks;
    // Each block is a request and its answer, so the client has to ask for them one by one. The
    // last is found by its address and not by its text, since blocks with equal text may occur in
    // one case.
    for (const std::string& columns : c.blocks)
      for (const Steps& steps : {expects(Command::StreamNextRasterBuffer, kStream),
                                 sends(block(columns, &columns == &c.blocks.back()))})
        blocks.insert(blocks.end(), steps.begin(), steps.end());
    ScriptedConnection connection(
        {expects(Command::CreateStream), sends(kStream, 1000, 1000, 10, 1 << 16),
         expects(Command::FetchRow, kStream, u"t", int64_t{1}, int16_t{1}, u"image"),
         sends(0, by([&](CHANLSYS* channel) { return CH_write_column_def(channel, 1, &column); }),
               by([&](CHANLSYS* channel) { return write_value(channel, &column); })),
         expects(Command::StreamQueryRasterTile, kStream, 3, skip, 0, 0,
                 RasterCodec::safeZipBufSize(5) + 8),
         sends(0), blocks});
    connection.state().column_names = {128, 128};
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
    const char* names[] = {"image"};
    ASSERT_EQ(GX_stream_fetch_row(stream, "t", 1, 1, names), GXE_SUCCESS);
    stream->state->operation = kLayerQuery;  // the only one that gives tiles
    GX_RASCONSTRAINT* wanted = nullptr;
    GX_RASTILEINFO* tile = nullptr;
    ASSERT_EQ(GX_rasconstraint_create(&wanted), GXE_SUCCESS);
    ASSERT_EQ(GX_rastileinfo_create(&tile), GXE_SUCCESS);
    // Both ends belong to the envelope: columns 0 to 2 of row 0 are the three places.
    EXPECT_EQ(GX_rasconstraint_set_envelope(wanted, 0, 0, 2, 0), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_query_raster_tile(stream, wanted), GXE_SUCCESS);
    std::string given;
    int32_t status = 0;
    // The bound of 9 is well above the three tiles that are due, so a query that never ends fails
    // the comparison below instead of hanging the test.
    while (given.size() < 9 && !(status = GX_stream_get_raster_tile(stream, tile))) {
      // An empty tile is known by its length of 0. Others add the column they report, which shows
      // a tile given out in the wrong place.
      given += tile->length ? static_cast<char>('0' + tile->column) : '-';
      if (c.end == GXE_NETWORK_IO)  // other threads come to the missing tiles first
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    EXPECT_EQ(given, c.given);
    EXPECT_EQ(status, c.end);
    hold(connection.handle(), let_go(connection.handle()));  // as it goes into the pool and back
    // The query doesn't outlive the way through the pool, however it ended before: the answer is
    // no longer c.end but that there is no query.
    EXPECT_EQ(GX_stream_get_raster_tile(stream, tile), GXE_OUT_OF_SEQUENCE);
    GX_rasconstraint_free(wanted);
    GX_rastileinfo_free(tile);
  }
}

// Rows from before 9.0 tell which raster they have and no more. What there is of it stands in the
// answer to the query.
TEST(TileQueries, LearnFromTheOldestServersWhatWillCome) {
  // Stands for a query without an envelope, whose extent has to come from the server's answer
  // alone.
  constexpr int32_t kAll = -1;
  struct Case {
    int32_t raster, bands, across, last;  // the last column that is wanted
    int32_t begins;
    const char *sent, *given;
  };
  // With three columns the last one is 2, so an envelope up to 3 is refused, though only after the
  // answer has told the width. A raster of width 0 begins well and is finished at once. A negative
  // number of bands is taken for a broken answer, and raster 0 is refused without a request.
  for (const Case& c :
       {Case{3, 1, 3, kAll, GXE_SUCCESS, "02", "0-2"}, Case{3, 1, 3, 1, GXE_SUCCESS, "01", "01"},
        Case{3, 1, 0, kAll, GXE_SUCCESS, "", ""}, Case{3, 1, 3, 3, GXE_INVALID_ENVELOPE, "", ""},
        Case{3, -1, 3, kAll, GXE_NETWORK_IO, "", ""},
        Case{0, 0, 0, kAll, GXE_RASTER_OUT_OF_RANGE, "", ""}}) {
    SCOPED_TRACE(testing::PrintToString(std::tuple(c.raster, c.bands, c.across, c.last)));
    GX_COLUMN_DEF columns[2]{};
    put(columns[0].column_name, u"image");
    columns[0].kob_type = GX_RASTER_TYPE;
    put(columns[1].column_name, u"number");
    columns[1].kob_type = GX_INT32_TYPE;
    columns[1].size = 4;
    // The raster's value holds just its number, in the first bytes of the tag. The integer behind
    // it shows whether the client finds the next column after so short a value.
    const auto row = by([&](CHANLSYS* channel) {
      GX_RASTERATTR raster{};
      memcpy(raster.tag, &c.raster, sizeof c.raster);
      int32_t number = 42;
      void* values[] = {&raster, &number};
      uint16_t indicators[] = {GX_VALUE_PRESENT, GX_VALUE_PRESENT};
      GX_STREAM_ROW sent{};
      sent.num_columns = 2;
      sent.columns = columns;
      sent.indicators = indicators;
      sent.values = values;
      SB_BUFFER* block = nullptr;
      // Each step runs only if those before it went well, and the first failure is what the script
      // gets. The block is freed in either case.
      int32_t status = SB_init(SB_SEND, 1000, 1000, 10, SB_NATIVE, channel, &block);
      if (!status) status = SB_put_row(&sent, 0, block, 0);
      SB_set_last_buffer(block);
      if (!status) status = SB_send_buffer(channel, block);
      SB_free(block);
      return status;
    });
    // No order is set in this test, so 2 is expected here as for GX_INTERLEAVE_NONE above.
    const auto part = by([&](CHANLSYS* channel) {
      GX_RASCONSTRAINT* read = nullptr;
      const int32_t status = CH_read_rasconstraint(channel, &read);
      if (read) EXPECT_EQ(read->interleave, 2);
      GXS_rasconstraint_free(read);
      return status;
    });
    // These two decide how far the script goes: without a valid raster number there is no query in
    // it, and without a good beginning no request for a block.
    const bool is_asked = c.raster > 0, gives_tiles = c.begins == GXE_SUCCESS;
    // The query's answer is a status, the number of bands, and the tiles across and down. One pair
    // follows for the band, its id 9 and its number 1; the id has to match the tiles of block().
    // With -1 bands no pair is sent, so the client must stop at the count.
    ScriptedConnection connection(
        {expects(Command::CreateStream), sends(kStream, 1000, 1000, 10, 1 << 16),
         expects(Command::PrepareSql, kStream, u"SELECT"),
         sends(0, by([&](CHANLSYS* channel) { return CH_write_column_def(channel, 2, columns); })),
         expects(Command::ExecuteSql, kStream), sends(0), expects(Command::NextBuffer, kStream),
         sends(row),
         is_asked ? expects(Command::StreamQueryRasterTile, kStream, c.raster, part) : Steps{},
         is_asked ? sends(0, c.bands, c.across, 1) : Steps{}, c.bands > 0 ? sends(9, 1) : Steps{},
         gives_tiles ? expects(Command::StreamNextRasterBuffer, kStream) : Steps{},
         gives_tiles ? sends(block(c.sent, true)) : Steps{}},
        {.server = 83001, .client = 83001});
    GX_STREAM* stream = nullptr;
    ASSERT_EQ(GX_stream_create(connection.handle(), &stream), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_prepare_sql(stream, "SELECT"), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_execute(stream), GXE_SUCCESS);
    ASSERT_EQ(GX_stream_fetch(stream), GXE_SUCCESS);
    int32_t number = 0;
    EXPECT_EQ(GX_stream_get_integer(stream, 2, &number), GXE_SUCCESS);
    EXPECT_EQ(number, 42);
    GX_RASTERATTR raster{};
    GXS_initialize_rasterattr(&raster);
    EXPECT_EQ(GX_stream_get_raster(stream, 1, &raster), GXE_SUCCESS);
    // The number must arrive in raster_id although the server sent it only within the tag.
    EXPECT_EQ(raster.raster_id, c.raster);

    stream->state->operation = kLayerQuery;  // the only one that gives tiles
    GX_RASCONSTRAINT* wanted = nullptr;
    GX_RASTILEINFO* tile = nullptr;
    ASSERT_EQ(GX_rasconstraint_create(&wanted), GXE_SUCCESS);
    ASSERT_EQ(GX_rastileinfo_create(&tile), GXE_SUCCESS);
    if (c.last != kAll) GX_rasconstraint_set_envelope(wanted, 0, 0, c.last, 0);
    EXPECT_EQ(GX_stream_query_raster_tile(stream, wanted), c.begins);
    std::string given;
    int32_t status = 0;
    // Also runs when the query was refused. Then the first call has to fail, so that `given` stays
    // empty; which status it has is left open below.
    while (given.size() < 9 && !(status = GX_stream_get_raster_tile(stream, tile)))
      given += tile->length ? static_cast<char>('0' + tile->column) : '-';
    EXPECT_EQ(given, c.given);
    if (gives_tiles) EXPECT_EQ(status, GXE_STREAM_FINISHED);
    GX_rasconstraint_free(wanted);
    GX_rastileinfo_free(tile);
  }
}

}  // namespace
}  // namespace kob::raster
