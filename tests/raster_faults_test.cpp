// What goes wrong while rasters are written and read: sources that give less or more than they say,
// tiles that nobody has room for, threads that don't start, and programs that do something else in
// the middle.
#include <dlfcn.h>
#include <gmock/gmock.h>
#include <pthread.h>
#include <sqlite3.h>

#include <atomic>
#include <filesystem>
#include <functional>

#include "base/raster/attributes.h"
#include "tests/support/raster_table.h"

// Threads of this process, which can fail to start.
static std::atomic<int> threads_left{INT_MAX};
// The program's own definition takes precedence over the one in the system's library, and default
// visibility lets shared libraries find it too. So a test decides through threads_left how many
// more threads may start.
extern "C" __attribute__((visibility("default"))) int pthread_create(pthread_t* thread,
                                                                     const pthread_attr_t* attr,
                                                                     void* (*start)(void*),
                                                                     void* argument) {
  // fetch_sub gives the value from before: with 2 left, two calls pass and the third gets EAGAIN.
  // Refused calls count on below 0, so a test has to set the number anew instead of adding to it.
  if (threads_left.fetch_sub(1) <= 0) return EAGAIN;
  // RTLD_NEXT skips this definition and finds the next one. A plain call by name would come back
  // here without end.
  static const auto create = reinterpret_cast<decltype(&pthread_create)>(  //
      dlsym(RTLD_NEXT, "pthread_create"));
  return create(thread, attr, start, argument);
}

namespace {

using kob::test::Free;
using kob::test::new_raster;
using kob::test::Picture;
using kob::test::RasterPtr;
using kob::test::Source;

// Linux keeps one entry per thread of the process in this directory.
size_t count_threads() {
  const std::filesystem::directory_iterator threads("/proc/self/task");
  return static_cast<size_t>(std::distance(begin(threads), end(threads)));
}

// Most tests make a write or a read fail and end with expect_nothing_left(), which wants photos
// empty. Those that have written rows successfully call delete_rows() before it.
class RasterFaults : public kob::test::RasterTable {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(RasterTable::SetUp());
    picture_.paint(1);
    // This is counted after the base class has connected, so that threads belonging to the
    // connection are part of the normal number.
    threads_ = count_threads();
  }
  // Nothing is left of the row, and the connection goes on.
  void expect_nothing_left() {
    // Threads may start freely again, or the write below would still run under the limit of the
    // test.
    threads_left = INT_MAX;
    EXPECT_EQ(count_threads(), threads_);
    // No count is below 0, so a sum of 0 means that each of the three is 0.
    EXPECT_EQ(count("photos") + count("kob_rasters") + count("kob_raster_tiles"), 0);
    EXPECT_EQ(write(Source(picture_)), GXE_SUCCESS) << why_;
    EXPECT_EQ(delete_rows(), GXE_SUCCESS);
  }

  Picture picture_{100, 50};
  size_t threads_ = 0;
};

// What a callback gives with each call: always the same.
struct Answer {
  // The result goes back as the callback's own return value. The cases below set it against the
  // length, such as 100 with 200 bytes.
  int32_t result, length;
  bool has_data = true;
  int32_t mask_length = 0;
  int32_t calls = INT_MAX;  // then nothing more
  std::string data = std::string(100'000, '\1');
};
// Once calls is used up, the length is 0, which ends the image: with calls = 30 the 31st call
// gives nothing. The pixels and the mask share one buffer, since only their lengths matter here,
// and it lives in the Answer so that it outlasts the call.
int32_t give(void* context, void** data, int32_t* length, void** mask, int32_t* mask_length) {
  auto& answer = *static_cast<Answer*>(context);
  *length = answer.calls-- > 0 ? answer.length : 0;
  *data = answer.has_data ? answer.data.data() : nullptr;
  *mask = answer.mask_length ? answer.data.data() : nullptr;
  *mask_length = answer.mask_length;
  return answer.result;
}

TEST_F(RasterFaults, LinesAreWhatTheirSourceSays) {
  constexpr char kPartial[] = "Partial line return not supported.",
                 kLength[] = "Invalid length of pixel data.",
                 kMaskLength[] = "Invalid length of bitmask", kFewLines[] = "30 of 50 lines";
  struct Case {
    Answer answer;
    const char* why;
    int32_t type = GX_PIXEL_UINT8, bands = 1;
    bool is_masked = false;
  };
  // A line has 100 pixels: 100 bytes in 8 bits, 200 in 16 bits, 300 with three bands and 13 in 1
  // bit. So 33 bytes are a part of a line and 26 bytes are two lines of 1 bit. Two masked lines of
  // 200 bytes come with 13 bytes of mask, enough for one line only.
  const Case cases[] = {
      {{1'000'000, 100}, kLength},
      {{100, 200}, kLength},
      {{0, 33}, kPartial},
      {{0, 100, false}, "Error reading source raster"},
      {{0, 100}, kPartial, GX_PIXEL_UINT8, 3},  // a third of a line of all bands
      {{100, 100}, kPartial, GX_PIXEL_UINT8, 3},
      {{0, 100}, kPartial, GX_PIXEL_INT16},
      {{0, 26}, "No multi-line return if bit depth < 8", GX_PIXEL_1BIT},
      {{5000, 13}, kLength, GX_PIXEL_1BIT},
      {{104, 13}, kPartial, GX_PIXEL_1BIT},
      {{0, 100}, "Invalid bitmask", GX_PIXEL_UINT8, 1, true},
      {{0, 200, true, 13}, kMaskLength, GX_PIXEL_UINT8, 1, true},
      {{0, 100, true, 13, 30}, kFewLines, GX_PIXEL_UINT8, 1, true},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(testing::Message() << &c - cases << ": " << c.why);
    const Picture picture(100, 50, c.bands, c.type);
    Source source(picture);
    source.by_pixel = c.bands > 1;
    source.masked = c.is_masked;
    const RasterPtr raster = new_raster();
    source.describe(raster.get());
    // give() counts calls down, so each case works on its own copy.
    Answer answer = c.answer;
    // describe() has set the source's own callback, which this one replaces, so it has to come
    // second.
    GX_rasterattr_set_callback(raster.get(), give, &answer);
    // The addresses are compared, not the texts: c.why points to the very array kFewLines. That
    // case alone gives sound lines and ends too early, so the image is what's wrong and not a
    // call.
    EXPECT_EQ(write(raster.get()), c.why == kFewLines ? GXE_INVALID_RASTER : GXE_FAILED);
    EXPECT_EQ(why_, c.why);
  }
  expect_nothing_left();
}

TEST_F(RasterFaults, TilesAndBlocksAreThoseOfTheImage) {
  const RasterPtr raster = new_raster();
  Source source(picture_, Source::kTiles);
  source.describe(raster.get());
  // The picture has a single band, number 0. So 1 is just past the end, and the others are far off
  // on both sides.
  for (const int32_t band : {-1, 1, INT_MAX}) {
    GX_RASTILEINFO tile{};
    char pixels[10]{};
    tile.band_id = band;
    tile.length = sizeof pixels;
    tile.pixel_data = pixels;
    // It captures nothing, as it must to serve as a plain function pointer. The tile comes through
    // the context and is handed on as a list of one.
    const auto give_tile = [](void* context, void** data, int32_t* count, void**, int32_t*) {
      *data = context;
      *count = 1;
      return 0;
    };
    GX_rasterattr_set_callback(raster.get(), give_tile, &tile);
    EXPECT_EQ(write(raster.get()), GXE_FAILED);
    EXPECT_EQ(why_, "Error reading source raster");
  }
  // Its grid begins at 0, 0, and nobody has said that the tiles count from elsewhere.
  source.describe(raster.get(), 6400, 0);
  EXPECT_EQ(write(raster.get()), GXE_INVALID_RASTER);
  EXPECT_EQ(why_,
            "The tile in row 0, column 0 lies beside the image, which begins in row 0, column 100");
  Source blocks(picture_, Source::kBlocks);
  blocks.describe(raster.get());
  // The first round gives the right type in a block only 8 pixels wide, the second the right size
  // in 1 bit instead of 8.
  for (const int32_t type : {GX_PIXEL_UINT8, GX_PIXEL_1BIT}) {
    int32_t given = type;
    const auto other_block = [](void* context, int32_t, int32_t, int32_t, int32_t, int32_t,
                                GxPixelBlock* block) {
      const int32_t type = *static_cast<int32_t*>(context);
      const bool is_smaller = type == GX_PIXEL_UINT8;
      block->create(1, is_smaller ? 8 : block->getWidth(), block->getHeight(), type);
      return 0;
    };
    clntRasterAttr::setBlockCallback(raster.get(), other_block, &given);
    EXPECT_EQ(write(raster.get()), GXE_FAILED);
    EXPECT_EQ(why_, "Error reading source raster");
  }
  expect_nothing_left();
}

// What can't be is refused before the row goes out, and before the source is asked.
TEST_F(RasterFaults, SettingsThatNoTileCanHave) {
  struct Case {
    int32_t compression, quality, tile, status;
  };
  // A side of 60,000 makes 3,600,000,000 pixels, more than an int32_t can count. 255 is refused
  // for JPEG and taken for JP2, so the limit depends on the compression.
  for (const Case& c :
       {Case{GX_COMPRESSION_JPEG, 100, 64, GXE_SUCCESS},
        Case{GX_COMPRESSION_JPEG, 101, 64, GXE_INVALID_COLUMN_VALUE},
        Case{GX_COMPRESSION_JPEG, 255, 64, GXE_INVALID_COLUMN_VALUE},
        Case{GX_COMPRESSION_JPEG, -2000, 64, GXE_INVALID_COLUMN_VALUE},  // a bit rate
        Case{GX_COMPRESSION_JP2, 255, 64, GXE_SUCCESS},
        Case{GX_COMPRESSION_NONE, 0, 60'000, GXE_INVALID_PARAMETER},
        Case{GX_COMPRESSION_NONE, 0, INT_MAX, GXE_INVALID_PARAMETER}}) {
    SCOPED_TRACE(testing::Message() << c.compression << " " << c.quality << " " << c.tile);
    Source source(picture_);
    source.compression = c.compression;
    source.tile = c.tile;
    const RasterPtr raster = new_raster();
    source.describe(raster.get());
    // The quality sits in the upper 16 bits. A product, unlike a shift, is also well defined for
    // -2000, and its lower 16 bits are 0, so the compression stays intact. The field is set
    // directly, after describe() has filled it.
    raster->compression = c.compression | c.quality * 65536;
    Answer answer{0, 100};
    answer.calls = 50;
    GX_rasterattr_set_callback(raster.get(), give, &answer);
    EXPECT_EQ(write(raster.get()), c.status) << why_;
    // A refusal leaves all 50 calls unused. After a success 0 are left and not -1: once it has its
    // 50 lines, the library doesn't ask again.
    EXPECT_EQ(answer.calls, c.status ? 50 : 0);
  }
  // The two settings that were accepted have left rows.
  ASSERT_EQ(delete_rows(), GXE_SUCCESS);
  expect_nothing_left();
}

TEST_F(RasterFaults, MoreBandsThanThereCanBe) {
  const RasterPtr raster = new_raster();
  Source(picture_).describe(raster.get());
  // The setter takes the number, which is 65,536 and one more. The write is what refuses it.
  ASSERT_EQ(GX_rasterattr_set_image_size(raster.get(), 100, 50, 65'537), GXE_SUCCESS);
  EXPECT_EQ(write(raster.get()), GXE_INVALID_COLUMN_VALUE);
  EXPECT_EQ(why_, "More bands than a raster can have.");
  expect_nothing_left();
}

// The buffer has 16 MB. Tiles of 9 go one by one while others wait for room; those of 17 never fit.
TEST_F(RasterFaults, LargeTilesWaitForRoomOrFail) {
  struct Case {
    int32_t tile, lines, status;
  };
  // The image has 3 x 2 tiles of 3000, each 9,000,000 bytes, and two of them exceed the buffer
  // together. A side of 4200 makes 17,640,000 bytes, too much for it even alone. With 5999 lines
  // the source ends just before the lower tiles are complete, while tiles may still be waiting.
  for (const Case& c : {Case{3000, 6000, GXE_SUCCESS}, Case{3000, 5999, GXE_INVALID_RASTER},
                        Case{4200, 6000, GXE_RASTER_BUFFER_TOO_SMALL}}) {
    SCOPED_TRACE(testing::Message() << c.tile << " " << c.lines);
    const RasterPtr raster = new_raster();
    GX_rasterattr_set_image_size(raster.get(), 9000, 6000, 1);
    GX_rasterattr_set_tile_size(raster.get(), c.tile, c.tile);
    GX_rasterattr_set_pixel_type(raster.get(), GX_PIXEL_UINT8);
    Answer answer{0, 9000};
    answer.calls = c.lines;
    GX_rasterattr_set_callback(raster.get(), give, &answer);
    EXPECT_EQ(write(raster.get()), c.status) << why_;
    ASSERT_EQ(delete_rows(), GXE_SUCCESS);
  }
  expect_nothing_left();
}

// A thread takes longer to start and to end than a thumbnail to be packed. Where there is more to
// do and no other thread to be had, the row's own one does it all.
TEST_F(RasterFaults, ThreadsStartForMuchWorkOnlyAndAreNotNeeded) {
  struct Case {
    int32_t width, height, tile;
    bool has_help;
  };
  // The work decides and not the number of tiles: 100 x 50 by 8 makes 13 x 7 = 91 tiles and still
  // gets no help, as they are tiny. The last case has 16 x 12 = 192 tiles of 16,384 pixels.
  for (const Case& c : {Case{150, 100, 64, false}, Case{100, 50, 8, false},
                        Case{200, 200, 256, false}, Case{2000, 1500, 128, true}}) {
    SCOPED_TRACE(testing::Message() << c.width << " x " << c.height << " by " << c.tile);
    Picture picture(c.width, c.height);
    picture.paint(3);
    Source source(picture);
    source.tile = c.tile;
    ASSERT_EQ(write(source), GXE_SUCCESS) << why_;  // whatever the connection itself needs
    constexpr int kMany = 1000;
    threads_left = kMany;
    EXPECT_EQ(write(source), GXE_SUCCESS) << why_;
    // Each attempt to start a thread lowers the number, so anything below kMany shows that help
    // was called for.
    EXPECT_EQ(threads_left < kMany, c.has_help) << kMany - threads_left;
    // None, one or two threads start and any further one fails, so a write must also manage with
    // fewer than it asked for.
    for (const int left : {0, 1, 2}) {
      threads_left = left;
      EXPECT_EQ(write(source), GXE_SUCCESS) << why_;
    }
    threads_left = kMany;
    // This is the fifth row of the round, the one written with two threads at most. It is read
    // once with threads to be had and once without.
    EXPECT_EQ(read(5).differences(picture), 0u);
    EXPECT_EQ(threads_left < kMany, c.has_help) << kMany - threads_left;
    threads_left = 0;
    EXPECT_EQ(read(5).differences(picture), 0u);
    threads_left = INT_MAX;
    ASSERT_EQ(delete_rows(), GXE_SUCCESS);
  }
  expect_nothing_left();
}

// Whatever a callback does with the connection of its row, the row goes on.
TEST_F(RasterFaults, CallbacksCanNotEndTheirRow) {
  struct Asking {
    std::function<int32_t()> ask;
    int32_t answer = 0, lines = 50;
    char line[100]{};
  };
  const auto ask_first = [](void* context, void** data, int32_t* length, void**, int32_t*) {
    auto& asking = *static_cast<Asking*>(context);
    // lines is 50 at the first call only, so the question is asked once, in the middle of the
    // write. Then the 50 lines follow as if nothing had happened.
    if (asking.lines == 50) asking.answer = asking.ask();
    *data = asking.line;
    *length = asking.lines-- > 0 ? 100 : 0;
    return 0;
  };
  // Each would end, replace or disturb what the row is being written with, and has to be turned
  // down as busy.
  const std::function<int32_t()> questions[] = {
      [&] { return GX_stream_close(stream_, 1); },
      [&] { return GX_stream_free(stream_); },
      [&] { return GX_stream_execute(stream_); },
      [&] { return GX_stream_prepare_sql(stream_, "SELECT 1"); },
      [&] { return GX_connection_rollback_transaction(handle_); },
      [&] {
        GX_ERROR_A error{};
        return GX_connection_reconnect(handle_, &error);
      },
      [&] {
        GX_STREAM* other = nullptr;
        return GX_stream_create(handle_, &other);
      },
      [&] {
        // This gives no status to look at, so the expected one is returned by hand. The proof is
        // that the write succeeds and the connection serves the later checks.
        GX_connection_free(handle_);
        return GXE_CONNECTION_BUSY;
      }};
  for (const auto& question : questions) {
    SCOPED_TRACE(&question - questions);
    const RasterPtr raster = new_raster();
    Source(picture_).describe(raster.get());
    Asking asking{question};
    GX_rasterattr_set_callback(raster.get(), ask_first, &asking);
    EXPECT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
    EXPECT_EQ(asking.answer, GXE_CONNECTION_BUSY);
  }
  // One row per question: the rollback that was asked for has not undone the earlier ones either.
  EXPECT_EQ(count("photos"), std::ssize(questions));
}

// A tile query ends with its row, whatever takes the stream away from there.
TEST_F(RasterFaults, TilesGoWithTheirRow) {
  ASSERT_EQ(write(Source(picture_)), GXE_SUCCESS);
  GX_RASTILEINFO* made = nullptr;
  ASSERT_EQ(GX_rastileinfo_create(&made), GXE_SUCCESS);
  const std::unique_ptr<GX_RASTILEINFO, Free> tile(made);
  // These are the ways to leave a row: going past the last one, running the query again, closing
  // the stream, and freeing it. The last one makes a new stream, as the next checks and the
  // fixture go on with stream_.
  const std::function<void()> ends[] = {
      [&] { EXPECT_EQ(GX_stream_fetch(stream_), GXE_STREAM_FINISHED); },
      [&] { EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS); },
      [&] { EXPECT_EQ(GX_stream_close(stream_, 0), GXE_SUCCESS); },
      [&] {
        EXPECT_EQ(GX_stream_free(stream_), GXE_SUCCESS);
        EXPECT_EQ(GX_stream_create(handle_, &stream_), GXE_SUCCESS);
      }};
  for (const auto& end : ends) {
    SCOPED_TRACE(&end - ends);
    fetch(1);
    ASSERT_EQ(GX_stream_query_raster_tile(stream_, nullptr), GXE_SUCCESS);
    // The record comes with the memory of the query before.
    ASSERT_EQ(GX_stream_get_raster_tile(stream_, made), GXE_SUCCESS);
    // A byte inside the first tile shows that the query really gave pixels before its row ended.
    EXPECT_EQ(static_cast<unsigned char*>(made->pixel_data)[5], picture_.at(0, 5, 0));
    end();
    EXPECT_EQ(GX_stream_get_raster_tile(stream_, made), GXE_OUT_OF_SEQUENCE);
  }
}

// Whoever reads an image gets all of it as it was when its row was fetched, or hears that it is
// gone.
TEST_F(RasterFaults, AnImageThatChangesIsNotReadOn) {
  // Without compression the 36 tiles take 1,000,000 bytes each, 36 MB in all. That is more than
  // the 16 MB buffer holds, so a read that has begun still has to go back to the store after the
  // change.
  constexpr int32_t kSide = 6000, kTile = 1000;  // three blocks
  Picture picture(kSide, kSide);
  std::ranges::fill(picture.pixels, 7);
  Source source(picture);
  source.tile = kTile;
  source.compression = GX_COMPRESSION_NONE;
  source.lines_at_once = kTile;
  ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
  // The change comes from a second connection, since the first one is in the middle of its read.
  GX_CONNECTION* other = new_connection();
  GX_STREAM* stream = nullptr;
  ASSERT_EQ(GX_stream_create(other, &stream), GXE_SUCCESS);
  GX_RASTILEINFO* made = nullptr;
  ASSERT_EQ(GX_rastileinfo_create(&made), GXE_SUCCESS);
  const std::unique_ptr<GX_RASTILEINFO, Free> tile(made);
  for (const bool is_deleted : {false, true})
    for (const bool has_begun : {false, true}) {
      SCOPED_TRACE(testing::Message() << is_deleted << " " << has_begun);
      // The read of the round before has to end before the table is asked and perhaps filled
      // again.
      GX_stream_close(stream_, 1);
      if (count("photos") == 0) ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
      // A row written anew after a deletion may have either id, so the table is asked which.
      const int32_t id = count("photos WHERE id = 1") ? 1 : 2;
      fetch(id);
      // If has_begun is set, the tile query starts before the change, otherwise only after it. The
      // row itself is fetched before in both cases.
      int32_t status = has_begun ? GX_stream_query_raster_tile(stream_, nullptr) : GXE_SUCCESS;
      EXPECT_EQ(status, GXE_SUCCESS);
      // The helpers work on stream_, so the exchange makes them act through the other connection.
      // It is undone right after, for the read to go on.
      std::swap(stream_, stream);
      // The new image has the same pixels as the old one and still counts as a change: what
      // matters is which image it is, not what it shows.
      EXPECT_EQ(is_deleted ? delete_rows() : write(source, id), GXE_SUCCESS) << why_;
      std::swap(stream_, stream);
      if (!has_begun) status = GX_stream_query_raster_tile(stream_, nullptr);
      while (!status) status = GX_stream_get_raster_tile(stream_, made);
      // The loop above stops at the first status other than 0. GXE_STREAM_FINISHED would mean that
      // the reader took the image for complete.
      EXPECT_EQ(status, GXE_RASTER_NOT_FOUND);
      GX_ERROR_A error{};
      EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
      EXPECT_STREQ(error.err_msg1, "the image has changed since its row was fetched");
    }
  GX_stream_free(stream);
  GX_connection_free(other);
}

// An image for which there is no room leaves nothing behind, also in the stream's own buffer.
TEST_F(RasterFaults, AFullDiskIsNoHindranceLater) {
  KOB_ONLY_SQLITE("a PostgreSQL database has no limit of its own");
  Picture picture(5000, 5000);
  picture.paint(2);
  Source source(picture);
  source.compression = GX_COMPRESSION_NONE;
  source.lines_at_once = 100;
  // At 4096 bytes a page, 500 pages are about 2 MB, while the image needs 25 MB without
  // compression. The write therefore fails in the middle, after part of the image has gone out.
  ASSERT_EQ(run("PRAGMA max_page_count = 500"), GXE_SUCCESS);
  EXPECT_EQ(write(source), GXE_DATABASE_FULL);
  // The limit belongs to this connection and has to be raised again, or the write in
  // expect_nothing_left() would meet it too.
  ASSERT_EQ(run("PRAGMA max_page_count = 1000000"), GXE_SUCCESS);
  expect_nothing_left();
}

TEST_F(RasterFaults, LastIdIsThatOfTheLastRow) {
  const RasterPtr raster = new_raster();
  const char* columns[] = {"image"};
  uint16_t there = GX_VALUE_PRESENT;
  int32_t id = 0;
  ASSERT_EQ(GX_stream_insert_table(stream_, "photos", 1, columns), GXE_SUCCESS);
  // The source is taken by value and lives until the execution has returned. The raster refers to
  // it only through its callbacks, so it must not go earlier.
  const auto insert = [&](Source source) {
    source.describe(raster.get());
    EXPECT_EQ(GX_stream_bind_input_column(stream_, 1, raster.get(), &there), GXE_SUCCESS);
    return GX_stream_execute(stream_);
  };
  ASSERT_EQ(insert(Source(picture_)), GXE_SUCCESS);
  EXPECT_EQ(GX_stream_last_inserted_raster_id(stream_, &id), GXE_SUCCESS);
  EXPECT_GT(id, 0);
  there = GX_VALUE_NULL;
  ASSERT_EQ(insert(Source(picture_)), GXE_SUCCESS);
  // A row without an image has no id to give, and that of the row before must not stand in for it.
  EXPECT_EQ(GX_stream_last_inserted_raster_id(stream_, &id), GXE_NOT_ALLOWED);
  there = GX_VALUE_PRESENT;
  Source failing(picture_);
  // The source breaks off on the way. The id of the earlier success must not come back here
  // either.
  failing.fails_at = 2;
  ASSERT_EQ(insert(failing), GXE_FAILED);
  EXPECT_EQ(GX_stream_last_inserted_raster_id(stream_, &id), GXE_NOT_ALLOWED);
}

// A tile may be far larger than the buffer in which it comes.
TEST_F(RasterFaults, TilesThatGrowWhenTheyAreDecoded) {
  const RasterPtr raster = new_raster();
  // One tile of 6000 x 6000 has 36,000,000 bytes, more than twice the buffer. As all of them are
  // alike, LZ77 packs them into a small part of that, so the tile can be written and has to grow
  // on the way back.
  GX_rasterattr_set_image_size(raster.get(), 6000, 6000, 1);
  GX_rasterattr_set_tile_size(raster.get(), 6000, 6000);
  GX_rasterattr_set_pixel_type(raster.get(), GX_PIXEL_UINT8);
  GX_rasterattr_set_compression_type(raster.get(), GX_COMPRESSION_LZ77);
  Answer answer{0, 6000};
  GX_rasterattr_set_callback(raster.get(), give, &answer);
  ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;
  fetch(1);
  for_each_tile(nullptr, [](const GX_RASTILEINFO& tile) {
    EXPECT_EQ(std::string(static_cast<char*>(tile.pixel_data), 36'000'000),
              std::string(36'000'000, '\1'));
  });
}

// What CREATE TABLE has declared as a raster becomes one, unless something is in it already.
TEST_F(RasterFaults, DeclaredColumnsAreTakenWhileTheyAreEmpty) {
  ASSERT_EQ(run("DROP TABLE photos"), GXE_SUCCESS);
  // The column is written Image here and image below, so its name has to be found whatever its
  // case.
  ASSERT_EQ(run("CREATE TABLE photos (id INTEGER PRIMARY KEY, Image RASTER, name TEXT)"),
            GXE_SUCCESS);
  ASSERT_EQ(run("INSERT INTO photos VALUES (1, 5, NULL)"), GXE_SUCCESS);
  const auto create = [&](const char* name) {
    GX_RASCOLINFO* column = nullptr;
    EXPECT_EQ(GX_rascolinfo_create(&column), GXE_SUCCESS);
    const std::unique_ptr<GX_RASCOLINFO, Free> owner(column);
    EXPECT_EQ(GX_rascolinfo_set_raster_column(column, "photos", name), GXE_SUCCESS);
    return GX_rastercolumn_create(handle_, column);
  };
  // The 5 isn't the id of any image, and a column that has values is not taken over.
  EXPECT_EQ(create("image"), GXE_COLUMN_EXISTS);
  ASSERT_EQ(run("UPDATE photos SET image = NULL"), GXE_SUCCESS);
  // This column holds nothing but NULL too, yet it was declared as TEXT and not as a raster.
  EXPECT_EQ(create("name"), GXE_COLUMN_EXISTS);
  ASSERT_EQ(create("image"), GXE_SUCCESS);
  EXPECT_EQ(create("image"), GXE_RASTER_COLUMN_EXISTS);
  ASSERT_EQ(write(Source(picture_), 1), GXE_SUCCESS) << why_;
  EXPECT_EQ(read(1).differences(picture_), 0u);
}

// A stream may read one column after another, each in another way.
TEST_F(RasterFaults, RastersKnowTheirColumn) {
  ASSERT_EQ(run("CREATE TABLE maps (id INTEGER PRIMARY KEY)"), GXE_SUCCESS);
  GX_RASCOLINFO* column = nullptr;
  ASSERT_EQ(GX_rascolinfo_create(&column), GXE_SUCCESS);
  const std::unique_ptr<GX_RASCOLINFO, Free> owner(column);
  ASSERT_EQ(GX_rascolinfo_set_raster_column(column, "maps", "image"), GXE_SUCCESS);
  ASSERT_EQ(GX_rastercolumn_create(handle_, column), GXE_SUCCESS);
  ASSERT_EQ(write(Source(picture_)), GXE_SUCCESS);
  const char* columns[] = {"image"};
  uint16_t there = GX_VALUE_PRESENT;
  const RasterPtr map = new_raster();
  Source source(picture_);
  source.describe(map.get());
  ASSERT_EQ(GX_stream_insert_table(stream_, "maps", 1, columns), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_bind_input_column(stream_, 1, map.get(), &there), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);

  // The raster column of maps was made right after that of photos, so its id must be the next one.
  // The test reads maps in three ways, as a row by its id, through a logfile and by SQL, and
  // expects that id each time.
  const int32_t of_photos = fetched(1)->column_id;
  EXPECT_GT(of_photos, 0);
  // A new raster for each call keeps a column id of an earlier read from passing for the present
  // one.
  const auto column_of_row = [&] {
    const RasterPtr raster = new_raster();
    EXPECT_EQ(GX_stream_get_raster(stream_, 1, raster.get()), GXE_SUCCESS);
    return raster->column_id;
  };
  GX_stream_close(stream_, 1);
  ASSERT_EQ(GX_stream_fetch_row(stream_, "maps", 1, 1, columns), GXE_SUCCESS);
  EXPECT_EQ(column_of_row(), of_photos + 1);
  // Its bands' objects are asked for by the column's id.
  const RasterPtr of_row = new_raster();
  ASSERT_EQ(GX_stream_get_raster(stream_, 1, of_row.get()), GXE_SUCCESS);
  GX_RASBANDINFO** bands = nullptr;
  int32_t band_count = 0;
  EXPECT_EQ(GX_rasterattr_get_rasterband_info_list(of_row.get(), &bands, &band_count), GXE_SUCCESS);
  EXPECT_EQ(band_count, 1);
  GX_stream_close(stream_, 1);
  int32_t log = 0;
  const int64_t id = 1;
  char table[420] = "maps";
  ASSERT_EQ(GX_log_open(handle_, "seen", table, GX_LOGFILE_WRITE, GX_LOGFILE_TEMPORARY, &log), 0);
  // The logfile holds row 1 alone, and the query below gets its row from there.
  ASSERT_EQ(GX_log_add_id_list64(handle_, log, 1, &id), GXE_SUCCESS);
  ASSERT_EQ(GX_log_close(handle_, log), GXE_SUCCESS);
  WChar name[] = u"maps";
  WChar* names[] = {name};
  const WChar* wide_columns[] = {u"image"};
  GX_SQL_CONSTRUCT construct{};
  construct.num_tables = 1;
  construct.tables = names;
  ASSERT_EQ(GX_stream_query_logfileW(stream_, u"seen", 1, wide_columns, &construct), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(column_of_row(), of_photos + 1);
  GX_stream_close(stream_, 1);
  // Here the table stands only in the text of the statement, and the column has to be worked out
  // from that.
  ASSERT_EQ(GX_stream_prepare_sql(stream_, "SELECT image FROM maps"), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  ASSERT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  EXPECT_EQ(column_of_row(), of_photos + 1);
}

// A row can be asked again, and only fills records that were made.
TEST_F(RasterFaults, RowsKeepWhatTheyGive) {
  const RasterPtr bytes = new_raster();
  // 15 is the length of the text without its closing 0, and exactly that many bytes come back.
  clntRasterAttr::setRasterBlob(bytes.get(), "some image file", 15);
  ASSERT_EQ(write(bytes.get()), GXE_SUCCESS);
  fetch(1);
  // Asking must not use up the value: the second raster gets the same bytes as the first.
  for (int i = 0; i < 2; ++i) {
    const RasterPtr raster = new_raster();
    ASSERT_EQ(GX_stream_get_raster(stream_, 1, raster.get()), GXE_SUCCESS);
    GxRasterBlob* blob = nullptr;
    clntRasterAttr::getRasterBlob(raster.get(), &blob);
    ASSERT_NE(blob, nullptr);
    EXPECT_EQ(std::string(blob->getAddr(), blob->getLength()), "some image file");
  }
  GX_RASTERATTR unmade;
  // Filled with x, the record holds no trace of having been made, and it must be refused before
  // anything in it is used.
  memset(static_cast<void*>(&unmade), 'x', sizeof unmade);
  EXPECT_EQ(GX_stream_get_raster(stream_, 1, nullptr), GXE_NULL_POINTER);
  EXPECT_EQ(GX_stream_get_raster(stream_, 1, &unmade), GXE_BAD_RASTERATTR);
  fetch(1);
  // The query runs again so that a column can be bound before the next row is fetched.
  ASSERT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
  uint16_t indicator = 0;
  // The binding may refuse the record at once. If it doesn't, the fetch that would fill it has to.
  if (GX_stream_bind_output_column(stream_, 1, &unmade, &indicator) == GXE_SUCCESS) {
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_BAD_RASTERATTR);
  }
}

// Programs that encode tiles themselves may store more bytes than the codec ever needs.
TEST_F(RasterFaults, StoredTilesOfAnyLength) {
  const RasterPtr raster = new_raster();
  Source(picture_, Source::kTiles).describe(raster.get());
  struct Tile {
    GX_RASTILEINFO info{};
    std::string bytes = std::string(1'000'000, 'x');
  } stored;
  // The type stands from bit 16 on and the compression from bit 10 on. The bytes are no LZ77 data
  // at all, which is no matter as long as nobody unpacks them.
  stored.info.pixel_type = GX_PIXEL_UINT8 << 16 | GX_COMPRESSION_LZ77 << 10;
  stored.info.num_pixels = 64 * 64;
  // That is 1,000,000 bytes for 64 x 64 = 4096 pixels of one byte each.
  stored.info.length = static_cast<int32_t>(stored.bytes.size());
  stored.info.pixel_data = stored.bytes.data();
  // The context points to a pointer, which is emptied by the first call, so the second one gives a
  // count of 0. The count has to be set before the exchange. The image has two tiles, 100 pixels
  // being wider than one of 64, and the write also succeeds with one.
  const auto give_once = [](void* context, void** data, int32_t* count, void**, int32_t*) {
    auto*& tile = *static_cast<GX_RASTILEINFO**>(context);
    *count = tile != nullptr;
    *data = std::exchange(tile, nullptr);
    return 0;
  };
  GX_RASTILEINFO* next = &stored.info;
  GX_rasterattr_set_callback(raster.get(), give_once, &next);
  ASSERT_EQ(write(raster.get()), GXE_SUCCESS) << why_;

  GX_RASTILEINFO* made = nullptr;
  ASSERT_EQ(GX_rastileinfo_create(&made), GXE_SUCCESS);
  const std::unique_ptr<GX_RASTILEINFO, Free> tile(made);
  fetch(1);
  ASSERT_EQ(GX_stream_query_raster_tile(stream_, nullptr), GXE_SUCCESS);
  // This call hands the tile out as it is stored. It has to, as these bytes can't be unpacked.
  ASSERT_EQ(GXS_stream_get_raster_tile(stream_, made), GXE_SUCCESS);
  EXPECT_EQ(std::string(static_cast<char*>(made->pixel_data), made->length), stored.bytes);
  // A program's own memory has room for what the codec makes.
  fetch(1);
  // Two bytes for each of the 4096 pixels are ample for a packed tile of the usual kind, but not
  // for 1,000,000 bytes. The call has to say so instead of writing past the end.
  char room[8192];
  made->pixel_data = room;
  ASSERT_EQ(GX_stream_query_raster_tile(stream_, nullptr), GXE_SUCCESS);
  EXPECT_EQ(GXS_stream_get_raster_tile(stream_, made), GXE_RASTER_BUFFER_TOO_SMALL);
  // The array goes out of scope before the record is released, so the record must not point to it
  // any more.
  made->pixel_data = nullptr;
}

// All sound tiles before it come first, whichever thread is faster; then it is a failure for good.
TEST_F(RasterFaults, DamagedTilesFailWhenTheirTurnComes) {
  KOB_ONLY_SQLITE("PostgreSQL lets nobody write into the server's tables");
  // Tiles come row by row, 8 in each: 3 full rows and 2 more tiles make 26 that come before the
  // one in row 3, column 2.
  constexpr int32_t kAcross = 8, kDamaged = 3 * kAcross + 2;
  Picture picture(kAcross * 64, kAcross * 64);
  picture.paint(5);
  for (const int32_t compression :
       {GX_COMPRESSION_NONE, GX_COMPRESSION_LZ77, GX_COMPRESSION_JPEG, GX_COMPRESSION_JP2}) {
    SCOPED_TRACE(RasterCodec::getCompressionName(compression));
    Source source(picture);
    source.compression = compression;
    ASSERT_EQ(write(source), GXE_SUCCESS) << why_;
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    // Half of its data makes the tile unreadable, also without compression, where the length alone
    // gives it away. Plain SQLite does it, past the library.
    EXPECT_EQ(sqlite3_exec(other,
                           "UPDATE kob_raster_tiles SET data = substr(data, 1, length(data) / 2) "
                           "WHERE row = 3 AND col = 2",
                           nullptr, nullptr, nullptr),
              SQLITE_OK);
    sqlite3_close(other);
    GX_RASTILEINFO* made = nullptr;
    ASSERT_EQ(GX_rastileinfo_create(&made), GXE_SUCCESS);
    const std::unique_ptr<GX_RASTILEINFO, Free> tile(made);
    // Which thread finishes first changes from one run to the next, so it is tried twenty times.
    for (int round = 0; round < 20; ++round) {
      fetch(1);
      ASSERT_EQ(GX_stream_query_raster_tile(stream_, nullptr), GXE_SUCCESS);
      int32_t sound = 0, status;
      while (!(status = GX_stream_get_raster_tile(stream_, made))) ++sound;
      ASSERT_EQ(sound, kDamaged);
      // Asking again after the failure gives the same error, and not the tile that would have come
      // next.
      for (int again = 0; again < 2; ++again) {
        ASSERT_EQ(status, GXE_INVALID_RASTER);
        GX_ERROR_A error{};
        EXPECT_EQ(GX_stream_get_ext_error(stream_, &error), GXE_SUCCESS);
        EXPECT_STREQ(error.err_msg1, "Invalid raster data");
        EXPECT_THAT(error.err_msg2, testing::HasSubstr("row 3, column 2 can't be unpacked"));
        status = GX_stream_get_raster_tile(stream_, made);
      }
    }
    GX_stream_close(stream_, 1);
    ASSERT_EQ(delete_rows(), GXE_SUCCESS);
  }
}

// Whoever has damaged the store leads no division by nothing, and no call of it.
TEST_F(RasterFaults, PixelsOfNoType) {
  KOB_ONLY_SQLITE("PostgreSQL lets nobody write into the server's tables");
  ASSERT_EQ(write(Source(picture_)), GXE_SUCCESS) << why_;
  // These go into the SQL as they are, so the second one is worked out by the database: 7 *
  // 65,536.
  for (const char* type : {"0", "7 << 16"}) {
    SCOPED_TRACE(type);
    sqlite3* other = nullptr;
    ASSERT_EQ(sqlite3_open(path_.c_str(), &other), SQLITE_OK);
    const std::string damage = "UPDATE kob_raster_bands SET types = " + std::string(type);
    EXPECT_EQ(sqlite3_exec(other, damage.c_str(), nullptr, nullptr, nullptr), SQLITE_OK);
    sqlite3_close(other);
    GX_RASBANDINFO* band = nullptr;
    const RasterPtr value = fetched(1), change = new_raster();
    ASSERT_EQ(GX_rasterattr_get_rasterband_info(value.get(), &band, 1), GXE_SUCCESS);
    EXPECT_EQ(GX_rasbandinfo_set_bin_function(band, GX_BIN_FUNCTION_DIRECT, 0, nullptr),
              GXE_SUCCESS);
    // The change brings no pixels, just a bin function for the stored band. Making the bins means
    // reading that band with the type the store gives for it, and the type has to be checked
    // first.
    GX_rasterattr_set_rasterband_info_list(change.get(), &band, 1);
    EXPECT_EQ(write(change.get(), 1), GXE_INVALID_RASTER);
  }
}

}  // namespace
