// A store with a table of photographs, which are written from pictures in memory and read back into
// such.
#ifndef KOB_TESTS_SUPPORT_RASTER_TABLE_H_
#define KOB_TESTS_SUPPORT_RASTER_TABLE_H_

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "base/codec/raster_codec.h"
#include "base/raster/pixel_block.h"
#include "client/raster/attributes.h"
#include "tests/support/picture.h"
#include "tests/support/store.h"

namespace kob::test {

// Carries pictures into rows of a table and back, so that a test can compare what went in with
// what came out. A Source describes its Picture to a raster and supplies the pixels through a
// callback, as lines, blocks or encoded tiles. RasterTable::write binds such a raster to an insert
// or an update and executes it, while read fetches a row and puts the tiles of one level together
// into a new Picture. Both work on the one stream of the fixture, so write, count and fetch close
// it before they begin.
struct Free {
  void operator()(GX_RASCOLINFO* column) const { GX_rascolinfo_free(column); }
  void operator()(GX_RASTERATTR* raster) const { GX_rasterattr_free(raster); }
  void operator()(GX_RASCONSTRAINT* part) const { GX_rasconstraint_free(part); }
  void operator()(GX_RASTILEINFO* tile) const { GX_rastileinfo_free(tile); }
};
using RasterPtr = std::unique_ptr<GX_RASTERATTR, Free>;
using PartPtr = std::unique_ptr<GX_RASCONSTRAINT, Free>;

// EXPECT and not ASSERT, which cannot stand in a function that returns a value. After a failure
// the test goes on with whatever pointer `made` holds.
inline RasterPtr new_raster() {
  GX_RASTERATTR* made = nullptr;
  EXPECT_EQ(GX_rasterattr_create(&made, 0), GXE_SUCCESS);
  return RasterPtr(made);
}
inline PartPtr new_part() {
  GX_RASCONSTRAINT* made = nullptr;
  EXPECT_EQ(GX_rasconstraint_create(&made), GXE_SUCCESS);
  return PartPtr(made);
}

// Gives a picture to a new raster, in one of the ways in which programs can. `picture` must live
// until the row is written.
class Source {
 public:
  // Packed rows, blocks that the callback fills in place, or tiles that are already encoded.
  enum Way { kLines, kBlocks, kTiles };
  explicit Source(const Picture& picture, Way way = kLines) : picture(picture), way(way) {}

  // All that belongs to the pixels. The extent puts each cell onto a whole number of the map, the
  // first one at `left`, `top`.
  void describe(GX_RASTERATTR* raster, double left = 0, double top = 0) {
    // The corners are the outermost cells themselves, hence the 1 taken off: 100 by 50 pixels at
    // 0, 0 reach from 0, -49 to 99, 0.
    const GX_ENVELOPE extent{left, top - picture.height + 1, left + picture.width - 1, top};
    EXPECT_EQ(GX_rasterattr_set_image_size(raster, picture.width, picture.height, picture.bands),
              GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_tile_size(raster, tile, tile), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_pixel_type(raster, picture.type), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_extent(raster, &extent), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_compression_type(raster, compression), GXE_SUCCESS);
    if (quality)
      EXPECT_EQ(GX_rasterattr_set_compression_property(raster, "quality", &quality), GXE_SUCCESS);
    // Without this call the raster keeps the input order that it has by itself, whatever
    // `by_pixel` says.
    if (tells_order) EXPECT_EQ(GX_rasterattr_set_interleave(raster, 1, by_pixel), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_set_interleave(raster, 0, stored_by_pixel), GXE_SUCCESS);
    // Only lines come with a separate mask. Blocks have theirs inside, and encoded tiles carry it
    // behind their pixels.
    EXPECT_EQ(GX_rasterattr_set_mask_mode(raster, masked && way == kLines), GXE_SUCCESS);
    if (way == kBlocks) {
      // The callbacks get the address of this Source, so it must neither move nor end before the
      // row is written.
      clntRasterAttr::setBlockCallback(raster, give_block, this);
    } else {
      EXPECT_EQ(GX_rasterattr_set_callback(raster, way == kLines ? give_lines : give_tiles, this),
                GXE_SUCCESS);
    }
    clntRasterAttr::setImportMode(raster, way == kTiles);
  }

  const Picture& picture;
  const Way way;
  int32_t tile = 64;
  int32_t compression = GX_COMPRESSION_LZ77;
  // An upper limit: the last call for a band gives what is left, such as 2 lines of 50 when this
  // is 8.
  int32_t lines_at_once = 1;
  bool by_pixel = false, stored_by_pixel = false, tells_order = true;
  bool masked = false;
  int32_t quality = 0;
  // Calls count from 0, so 0 fails at once and -1 never does.
  int32_t fails_at = -1;  // the call with which the program has no more, and what it says then
  int32_t failure = -1;

 private:
  // Some lines of the band that is next, or of all bands at once.
  static int32_t give_lines(void* context, void** data, int32_t* length, void** mask,
                            int32_t* mask_length) {
    auto& source = *static_cast<Source*>(context);
    const Picture& from = source.picture;
    if (source.calls_++ == source.fails_at) return source.failure;
    const int32_t planes = source.by_pixel ? from.bands : 1;
    const int32_t lines = std::min(source.lines_at_once, from.height - source.line_);
    const size_t count = size_t(from.width) * lines;
    // `type >> 3` is the number of bits in a sample. Ten pixels of one bit need (10 + 7) / 8 = 2
    // bytes. The zeros matter, as set_pixel only adds bits where pixels share a byte and skips
    // integer pixels without a value.
    source.data_.assign((count * planes * (from.type >> 3) + 7) / 8, '\0');
    source.mask_.assign((count + 7) / 8, '\0');
    // A length of 0 with status 0 tells that all bands have been given.
    if (source.band_ == from.bands) return *length = 0;
    for (size_t i = 0; i < count; ++i)
      for (int32_t plane = 0; plane < planes; ++plane) {
        const double pixel = from.at(source.band_ + plane, int32_t(i % from.width),
                                     source.line_ + int32_t(i / from.width));
        // By pixel, the samples of one pixel lie side by side: with 3 bands, band 1 of pixel 2 is
        // sample 7. Otherwise `planes` is 1 and the index is that of the pixel.
        set_pixel(source.data_.data(), i * planes + plane, from.type, pixel);
        // The first pixel has the highest bit, so pixel 9 is bit 64 of byte 1.
        if (!std::isnan(pixel)) source.mask_[i / 8] |= static_cast<char>(128 >> i % 8);
      }
    *data = source.data_.data();
    *length = static_cast<int32_t>(source.data_.size());
    *mask = source.masked ? source.mask_.data() : nullptr;
    *mask_length = static_cast<int32_t>(source.mask_.size());
    // By pixel, one pass over the lines has served all bands, and `band_` goes straight to the
    // end.
    if ((source.line_ += lines) == from.height) source.line_ = 0, source.band_ += planes;
    return 0;
  }

  static int32_t give_block(void* context, int32_t x, int32_t y, int32_t x_shift, int32_t y_shift,
                            int32_t band, GxPixelBlock* block) {
    auto& source = *static_cast<Source*>(context);
    const Picture& from = source.picture;
    if (source.calls_++ == source.fails_at) return source.failure;
    for (int32_t plane = 0; plane < block->getNumBands(); ++plane)
      for (int32_t row = y_shift; row < block->getHeight(); ++row)
        for (int32_t column = x_shift; column < block->getWidth(); ++column) {
          // The shifts say where in the block the pixel `x`, `y` belongs. With `x` 0 and `x_shift`
          // 5, column 5 takes the first pixel of the image, and the columns before it are not
          // touched.
          const int32_t in_x = x + column - x_shift, in_y = y + row - y_shift;
          // A block may reach past the right or lower edge; its cells there stay as they came.
          if (in_x >= from.width || in_y >= from.height) continue;
          // A negative band asks for all of them, and the plane is then the band.
          const double pixel = from.at(band < 0 ? plane : band, in_x, in_y);
          const size_t index = size_t(row) * block->getWidth() + column;
          set_pixel(static_cast<char*>(block->getPixelData(plane)), index, from.type, pixel);
          char& mask = static_cast<char*>(block->getMaskData(plane))[index / 8];
          const int bit = 128 >> index % 8;
          // The bit is set or cleared either way, so the outcome does not depend on what the block
          // held before.
          mask = static_cast<char>(std::isnan(pixel) ? mask & ~bit : mask | bit);
        }
    return 0;
  }

  // A row of tiles of one band, encoded.
  static int32_t give_tiles(void* context, void** data, int32_t* count, void**, int32_t*) {
    auto& source = *static_cast<Source*>(context);
    const Picture& from = source.picture;
    if (source.calls_++ == source.fails_at) return source.failure;
    // Rounded up, so that a part of a tile counts as one: a width of 100 takes 2 tiles of 64.
    const int32_t across = (from.width + source.tile - 1) / source.tile;
    *data = nullptr;
    *count = 0;
    if (source.band_ == from.bands) return 0;
    // Both get their full size before the loop, since each tile keeps a pointer into its string in
    // `encoded_`, which must not move any more.
    source.tiles_.assign(across, {});
    source.encoded_.assign(across, {});
    for (int32_t column = 0; column < across; ++column) source.encode(column);
    *data = source.tiles_.data();
    *count = across;
    // With 100 lines and tiles of 64, rows start at 0 and 64; 128 is past the end and begins the
    // next band.
    if ((source.line_ += source.tile) >= from.height) source.line_ = 0, ++source.band_;
    return 0;
  }

  void encode(int32_t column) {
    // A tile is its pixels followed by a mask of one bit for each. 64 by 64 pixels of 8 bits make
    // 4096 bytes and 512 more for the mask.
    const int32_t pixels = tile * tile, data_size = (pixels * (picture.type >> 3) + 7) / 8;
    std::string plain(data_size + (pixels + 7) / 8, '\0');
    for (int32_t i = 0; i < pixels; ++i) {
      const int32_t x = column * tile + i % tile, y = line_ + i / tile;
      // Cells outside the picture stay zero in the mask too, which marks them as having no value.
      if (x >= picture.width || y >= picture.height) continue;
      set_pixel(plain.data(), i, picture.type, picture.at(band_, x, y));
      if (!std::isnan(picture.at(band_, x, y)))
        plain[data_size + i / 8] |= static_cast<char>(128 >> i % 8);
    }
    GX_RASTILEINFO& made = tiles_[column];
    // The type is in the upper half and the compression starts at bit 10. Bits 8 and 9 stay zero
    // here, where read looks for tiles that hold all bands.
    made.pixel_type = picture.type << 16 | compression << 10;
    made.band_id = band_;
    made.row = line_ / tile;
    made.column = column;
    made.num_pixels = pixels;
    // `length` is greater than this by the size of the mask, which is how read knows that a tile
    // has one.
    made.raw_length = data_size;
    made.length = static_cast<int32_t>(plain.size());
    const int32_t room = RasterCodec::safeZipBufSize(made.length);
    std::string scratch(room, '\0');
    encoded_[column].resize(room);
    RasterCodec().encode(encoded_[column].data(), plain.data(), made.length, pixels, data_size,
                         made.pixel_type, tile, tile, 0, scratch.data(), room);
    made.pixel_data = encoded_[column].data();
  }

  // How far the callbacks have come. Nothing sets these back, so a Source that was used up only
  // reports its end.
  int32_t calls_ = 0, line_ = 0, band_ = 0;
  // These own what the callbacks hand out, which holds until the next call replaces it.
  std::string data_, mask_;
  std::vector<GX_RASTILEINFO> tiles_;
  std::vector<std::string> encoded_;
};

class RasterTable : public Store {
 protected:
  void SetUp() override {
    ASSERT_NO_FATAL_FAILURE(Store::SetUp());
    ASSERT_EQ(run("CREATE TABLE photos (id INTEGER PRIMARY KEY, name TEXT)"), GXE_SUCCESS);
    ASSERT_EQ(make_images("photos"), GXE_SUCCESS);
  }

  // Gives the table a column of rasters.
  int32_t make_images(const char* table, uint32_t least_id = 1) {
    // The status of the last call goes back unchecked, so that a test may also expect a failure.
    GX_RASCOLINFO* column = nullptr;
    EXPECT_EQ(GX_rascolinfo_create(&column), GXE_SUCCESS);
    const std::unique_ptr<GX_RASCOLINFO, Free> owner(column);
    EXPECT_EQ(GX_rascolinfo_set_raster_column(column, table, "image"), GXE_SUCCESS);
    EXPECT_EQ(GX_rascolinfo_set_minimum_id(column, least_id), GXE_SUCCESS);
    return GX_rastercolumn_create(handle_, column);
  }

  // One row, new or that with this id.
  int32_t write(GX_RASTERATTR* raster, int64_t changed = 0) {
    GX_stream_close(stream_, 1);
    const char* columns[] = {"image"};
    // Bound by address, as the raster is, so it has to last until the statement has been executed.
    uint16_t there = GX_VALUE_PRESENT;
    // 0 stands for a new row, so a row with the id 0 cannot be changed through here.
    int32_t status = changed ? GX_stream_set_row64(stream_, table_, changed, 1, columns)
                             : GX_stream_insert_table(stream_, table_, 1, columns);
    if (!status) status = GX_stream_bind_input_column(stream_, 1, raster, &there);
    if (!status) status = GX_stream_execute(stream_);
    why_.clear();
    GX_ERROR error{};
    // Each unit is cut to one char, which keeps ASCII as it is. After a success `why_` is empty.
    if (status && !GX_stream_get_ext_errorW(stream_, &error))
      for (const WChar* text = error.err_msg2; *text; ++text) why_ += static_cast<char>(*text);
    GX_stream_close(stream_, 1);
    return status;
  }
  // Takes a copy, whose progress ends with it, so a test can write the same Source again from the
  // start.
  int32_t write(Source source, int64_t changed = 0) {
    const RasterPtr raster = new_raster();
    source.describe(raster.get());
    return write(raster.get(), changed);
  }

  int32_t count(const std::string& table) {
    GX_stream_close(stream_, 1);
    return static_cast<int32_t>(number("SELECT count(*) FROM " + table));
  }

  // All rows; the next one is the first again, as SQLite has it.
  int32_t delete_rows() {
    const int32_t status = run("DELETE FROM photos");
    // SQLite numbers from 1 again once such a table is empty; elsewhere the counter has to be set
    // back. This works on photos, whatever `table_` says.
    return status || TestStore::is_sqlite() ? status : run("ALTER TABLE photos ALTER id RESTART");
  }

  // Leaves the stream at the row.
  void fetch(int64_t id) {
    GX_stream_close(stream_, 1);
    const char *columns[] = {"image"}, *tables[] = {table_};
    GX_QUERYINFO* query = nullptr;
    GX_queryinfo_create(&query);
    GX_queryinfo_set_columns(query, 1, columns);
    GX_queryinfo_set_tables(query, 1, tables, nullptr);
    GX_queryinfo_set_where_clause(query, ("id = " + std::to_string(id)).c_str());
    EXPECT_EQ(GX_stream_query_with_info(stream_, query), GXE_SUCCESS);
    GX_queryinfo_free(query);
    EXPECT_EQ(GX_stream_execute(stream_), GXE_SUCCESS);
    EXPECT_EQ(GX_stream_fetch(stream_), GXE_SUCCESS);
  }

  // The raster of the row, which only lives as long as the stream stays there.
  RasterPtr fetched(int64_t id) {
    fetch(id);
    RasterPtr raster = new_raster();
    EXPECT_EQ(GX_stream_get_raster(stream_, 1, raster.get()), GXE_SUCCESS);
    return raster;
  }

  // All bands of a level, put together from its tiles. `part` may say in which order they come.
  Picture read(int64_t id, int32_t level = 0, PartPtr part = new_part()) {
    const RasterPtr raster = fetched(id);
    int32_t width = 0, height = 0, left = 0, top = 0, bands = 0, type = 0, across = 0, down = 0;
    EXPECT_EQ(GX_rasterattr_get_image_size_by_level(raster.get(), &width, &height, &left, &top,
                                                    &bands, level),
              GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_get_pixel_type(raster.get(), &type), GXE_SUCCESS);
    EXPECT_EQ(GX_rasterattr_get_tile_size(raster.get(), &across, &down), GXE_SUCCESS);
    GX_RASBANDINFO** list = nullptr;
    int32_t count = 0;
    EXPECT_EQ(GX_rasterattr_get_rasterband_info_list(raster.get(), &list, &count), GXE_SUCCESS);
    // Tiles name their band by id, while a Picture counts bands from 0; the place in this list
    // turns one into the other.
    std::vector<int32_t> ids(count);
    for (int32_t i = 0; i < count; ++i) GX_rasbandinfo_get_id(list[i], &ids[i]);

    Picture picture(width, height, bands, type);
    // The remainder of a negative number is negative in C++, hence the second step: -10 in tiles
    // of 64 gives -10, then 54.
    const auto way_into_tile = [](int32_t x, int32_t size) { return (x % size + size) % size; };
    left = way_into_tile(left, across);
    top = way_into_tile(top, down);
    EXPECT_EQ(GX_rasconstraint_set_level(part.get(), level), GXE_SUCCESS);
    for_each_tile(part.get(), [&](const GX_RASTILEINFO& tile) {
      const auto band = std::ranges::find(ids, tile.band_id) - ids.begin();
      EXPECT_LT(band, count);
      // Such a tile has the samples of all bands side by side for each pixel, and `band` is then
      // the first of them.
      const bool holds_all = (tile.pixel_type >> 8 & 3) == 1;
      const int32_t samples = holds_all ? bands : 1;
      const auto* data = static_cast<const char*>(tile.pixel_data);
      const bool has_mask = tile.length > tile.raw_length;
      // A tile of length 0 has no pixels to read, and its part of the picture stays without
      // values.
      for (int32_t i = 0; tile.length && i < across * down; ++i) {
        // From the place in the grid of tiles to that in the picture: with `left` 54, the first
        // pixel of column 1 is x = 64 - 54 = 10. What falls before 0 or past the size is only
        // padding.
        const int32_t x = tile.column * across + i % across - left,
                      y = tile.row * down + i / across - top;
        if (x < 0 || y < 0 || x >= picture.width || y >= picture.height) continue;
        // Pixels that the mask leaves out keep the kNone with which the picture began.
        if (has_mask && !(data[tile.raw_length + i / 8] >> (7 - i % 8) & 1)) continue;
        for (int32_t sample = 0; sample < samples; ++sample)
          picture.at(int32_t(band) + sample, x, y) =
              get_pixel(data, size_t(i) * samples + sample, type);
      }
    });
    GX_stream_close(stream_, 1);
    return picture;
  }

  // The tiles of the row at which the stream is.
  template <class Use>
  void for_each_tile(GX_RASCONSTRAINT* part, Use&& use) {
    // One tile is filled again and again, so `use` must copy whatever it wants to keep.
    GX_RASTILEINFO* made = nullptr;
    EXPECT_EQ(GX_rastileinfo_create(&made), GXE_SUCCESS);
    const std::unique_ptr<GX_RASTILEINFO, Free> tile(made);
    int32_t status = GX_stream_query_raster_tile(stream_, part);
    EXPECT_EQ(status, GXE_SUCCESS);
    while (!status && !(status = GX_stream_get_raster_tile(stream_, made))) use(*made);
    // The loop stops at any status but success, and only the regular end of the tiles passes here.
    EXPECT_EQ(status, GXE_STREAM_FINISHED);
  }

  const char* table_ = "photos";  // at which the test works
  std::string why_;               // the last write failed
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_RASTER_TABLE_H_
