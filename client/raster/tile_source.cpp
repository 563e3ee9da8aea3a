/*
 * Cuts the pixels that an application's callbacks deliver into tiles of the band's grid, one batch
 * for a call of next(). make_tile_source() checks the sides of a tile and picks the source, whose
 * constructor works out where the image's first pixel lies in the grid. PixelSource holds this
 * geometry and the choice of interleave for lines and blocks, which differ in how they ask for
 * pixels and copy them. EncodedSource hands on finished tiles after a check. The sources keep
 * their position between calls, so next() is to be repeated until it gives false. Failures leave
 * as TransferFailure.
 */
#include "client/raster/tile_source.h"

#include <algorithm>
#include <climits>

#include "base/codec/pixel_word.h"
#include "base/codec/raster_codec.h"
#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "base/raster/bitmap.h"
#include "base/raster/bits.h"
#include "base/raster/misc.h"
#include "base/raster/pixel_block.h"
#include "client/raster/attributes.h"

namespace kob::raster {
namespace {

[[noreturn]] void fail(int32_t status, const char* text = "") {
  throw TransferFailure{status, text};
}

// --- Where the image lies in the band's grid of tiles -------------------------------------------

struct Placement {
  int32_t x_offset = 0, y_offset = 0;  // of the first pixel within its tile
  // Numbers in the grid, which may be negative. PixelSource counts columns and rows from the
  // image's first tile and adds these in tile(); EncodedSource subtracts them from the numbers
  // that the application gives.
  int32_t first_column = 0, first_row = 0;
};

// Measures from the grid's origin to the centre of the upper left pixel. Rows count downwards
// while y grows upwards, so y is the origin minus maxy, but x is minx minus the origin.
Placement place(const GxEnvelope& extent, int32_t columns, int32_t rows,
                const GX_RASBANDINFO& band) {
  double minx, miny, maxx, maxy, cell_x, cell_y, own_x, own_y;
  extent.getByCenter(columns, rows, minx, miny, maxx, maxy);
  GxEnvelope(band.envelope).getCellSizeCenter(band.band_width, band.band_height, cell_x, cell_y);
  // A band of one row doesn't know how high it is, but the image may.
  extent.getCellSizeCenter(columns, rows, own_x, own_y);
  // Each axis is filled in for itself, and a size that the band does know wins over the image's.
  if (cell_x == 0) cell_x = own_x;
  if (cell_y == 0) cell_y = own_y;
  int64_t x = 0, y = 0, column = 0, row = 0;
  RasterBand::GetBlockOffsetXY(minx - band.block_origin_x, band.block_origin_y - maxy,
                               band.tile_width, band.tile_height, cell_x, cell_y, &x, &y, column,
                               row);
  // Keeps the casts below within 32 bits, and leaves the other half of the range for the image's
  // own columns and rows, which tile() adds.
  if (std::max(std::abs(column), std::abs(row)) > INT32_MAX / 2) fail(GXE_INVALID_PARAMETER);
  // What is left within the tile: with tiles 256 wide, x 300 in column 1 gives 44, and x -10 in
  // column -1 gives 246.
  return {static_cast<int32_t>(x - column * band.tile_width),
          static_cast<int32_t>(y - row * band.tile_height), static_cast<int32_t>(column),
          static_cast<int32_t>(row)};
}

// A single column or row has cells without a size, which fits any. Two of them have none between
// each other, so they lie at one place.
bool has_cells_of(double min, double max, int32_t cells, double band_min, double band_max,
                  int32_t band_cells) {
  if (cells < 2 && band_cells < 2) return min == band_min;
  // Extents run between the centres of the outer cells, so n cells have n - 1 steps: 10 cells from
  // 5 to 95 are 10 apart. The test for fewer than 2 also keeps the divisions from a step count of
  // 0.
  return cells < 2 || band_cells < 2 ||
         RasterMisc::cellSizeEqual((max - min) / (cells - 1),
                                   (band_max - band_min) / (band_cells - 1), band_max);
}

// A mosaic goes where its own extent lies in a band that has one already, and has to share the
// band's cells. Any other image is the whole band, so the band's extent gives the place.
Placement place(const GX_RASTERATTR& image, const GX_RASBANDINFO& band) {
  const GxEnvelope of_band(band.envelope), of_image(image.extent);
  if (image.mosaic_mode) {
    if (of_band.isEmpty()) fail(GXE_MOSAIC_NOT_ALLOWED, "No spatial reference found.");
    if (!has_cells_of(of_image.minx, of_image.maxx, image.band_width, of_band.minx, of_band.maxx,
                      band.band_width) ||
        !has_cells_of(of_image.miny, of_image.maxy, image.band_height, of_band.miny, of_band.maxy,
                      band.band_height))
      fail(GXE_MOSAIC_NOT_ALLOWED, "Pixel not aligned or with different size.");
    return place(of_image, image.band_width, image.band_height, band);
  }
  // Without an origin the grid begins at the image's first pixel, and all offsets stay 0. For
  // encoded tiles the place is worked out even where the flag isn't set, since they come with
  // numbers of the grid.
  const bool has_origin = image.import_mode || band.band_flags & kOriginSet;
  return of_band.isEmpty() || !has_origin ? Placement()
                                          : place(of_band, band.band_width, band.band_height, band);
}

// --- What all sources that give pixels know -----------------------------------------------------

enum Interleave { kByBand = 0, kByPixel = 1, kByLine = 2 };

int32_t source_interleave(const GX_RASTERATTR& image) {
  return image.flags >> kSourceInterleaveAt & 3;
}
// A mosaic joins tiles that are stored already, so the band's type decides and the flags of the
// image have no say.
int32_t stored_interleave(const GX_RASTERATTR& image, const GX_RASBANDINFO& band) {
  return image.mosaic_mode ? PixelWord(band.band_types).conversion()
                           : image.flags >> kStoredInterleaveAt & 3;
}

// For sizes from 0 and steps above 0: 257 pixels in steps of 256 need 2 tiles, 256 need 1.
int64_t ceiling(int64_t size, int64_t step) {
  return (size + step - 1) / step;
}

class PixelSource : public TileSource, protected PixelUtil {
 public:
  // The first band gives the tile's sides, the bits of a sample and the placement for all bands.
  PixelSource(const GX_RASTERATTR& image, std::span<const GX_RASBANDINFO> bands)
      : image_(image), bands_(bands), placement_(place(image, bands[0])) {
    const GX_RASBANDINFO& band = bands[0];
    tile_width_ = band.tile_width;
    tile_height_ = band.tile_height;
    // The offset counts too: 300 pixels that begin at 44 end at 344, and so cross 2 tiles of 256.
    tiles_across_ = ceiling(int64_t{placement_.x_offset} + image.band_width, tile_width_);
    tiles_down_ = ceiling(int64_t{placement_.y_offset} + image.band_height, tile_height_);
    bits_ = PixelWord(band.band_types).bits_per_sample();
    // Needs bits_, and sets samples_, which the size below multiplies by.
    choose_interleave();
    data_size_ =
        static_cast<int32_t>(bytes_for(int64_t{tile_width_} * tile_height_ * bits_ * samples_));
    tile_size_ = raster::tile_size(band);
  }

  // For 2 by 2 tiles and 3 bands: 12 where bands come one by one (3 passes) or as a group (1 pass
  // of 3), but 4 where one tile holds them all.
  int64_t num_tiles() const override { return tiles_across_ * tiles_down_ * num_passes() * group_; }

 protected:
  // The image without one of its planes.
  int64_t num_passes() const {
    return samples_ > 1 ? 1 : static_cast<int64_t>(bands_.size()) / group_;
  }

  GxRasterTile tile(int64_t band, int64_t column, int64_t row, char* pixels) const {
    const GX_RASBANDINFO& of = bands_[band];
    // Zeroes the level, and the length too, which the caller sets once it knows which pixels are
    // valid.
    GxRasterTile result{};
    result.band_id = of.band_id;
    result.pixel_type = of.band_types;
    result.row = static_cast<int32_t>(row + placement_.first_row);
    result.column = static_cast<int32_t>(column + placement_.first_column);
    result.pixel_data = pixels;
    // Stays within 32 bits, because tile_size() has refused tiles with more pixels than that.
    result.num_pixels = tile_width_ * tile_height_;
    result.raw_length = data_size_;
    return result;
  }

  // The part of a tile that the image covers.
  ENVELOPE covered(int64_t column, int64_t row) const {
    // In pixels of the tile, with both ends included. For an image 300 wide at offset 44 and tiles
    // of 256, column 0 is covered from 44 to 255 and column 1 from 0 to 87.
    const int64_t left = column * tile_width_, top = row * tile_height_;
    const int64_t x = placement_.x_offset, y = placement_.y_offset;
    return {std::max(x - left, int64_t{0}), std::max(y - top, int64_t{0}),
            std::min(x + image_.band_width - left, int64_t{tile_width_}) - 1,
            std::min(y + image_.band_height - top, int64_t{tile_height_}) - 1};
  }

  // Pixels beside the image have no value, whatever the source says. A deletion leaves them as they
  // are: there a bit means that the stored pixel stays.
  void clear_beside(RasterBitmap& bits, const ENVELOPE& covered) const {
    // Four strips above, below, left and right of the image. Where the image reaches the tile's
    // edge the strip is empty, such as rows 0 to -1 at the top.
    const bool stays = deletes();
    const int64_t right = tile_width_ - 1, bottom = tile_height_ - 1;
    bits.set({0, 0, right, covered.miny - 1}, stays);
    bits.set({0, covered.maxy + 1, right, bottom}, stays);
    bits.set({0, 0, covered.minx - 1, bottom}, stays);
    bits.set({covered.maxx + 1, 0, right, bottom}, stays);
  }

  // Length 0 for a tile without a valid pixel, which a deletion sends all the same: it takes the
  // stored one away.
  int32_t length_by(const RasterBitmap& bits) const {
    // A full bitmap is left out by giving the length of the pixels alone; its bytes still lie
    // behind them in the batch.
    return bits.isEmpty() && !deletes() ? 0 : bits.isFull() ? data_size_ : tile_size_;
  }

  bool deletes() const { return image_.mosaic_mode == GX_MOSAIC_DELETE; }
  // A deletion starts with all bits set, so that what no line or block writes to counts as
  // staying.
  char fill() const { return deletes() ? '\xFF' : '\0'; }

  // Held by reference: the attributes must outlive the source, which reads the callbacks and their
  // data from them at each request.
  const GX_RASTERATTR& image_;
  const std::span<const GX_RASBANDINFO> bands_;
  const Placement placement_;
  int32_t tile_width_, tile_height_;
  int64_t tiles_across_, tiles_down_;
  int32_t bits_;         // of a sample
  int32_t samples_ = 1;  // of a stored pixel: above 1 one tile holds all bands
  int32_t group_ = 1;    // bands that the source gives at once
  // In bytes, without and with the bitmap. The bitmap thus begins at data_size_, and tiles follow
  // each other in a batch at steps of tile_size_, even those whose length is shorter.
  int32_t data_size_, tile_size_;

 private:
  // Leaves samples_ and group_ at 1 when neither side is by pixel. Otherwise at most one of them
  // grows: group_ when the source's pixels must be split into tiles of single bands, samples_ when
  // the tiles keep the bands together.
  void choose_interleave() {
    const int32_t stored = stored_interleave(image_, bands_[0]);
    const auto count = static_cast<int32_t>(bands_.size());
    // Whose pixels are stored side by side gives them so, whatever else he says.
    if (source_interleave(image_) != kByPixel && stored != kByPixel) return;
    // Samples side by side are reached in steps of whole bytes, and 4 bits would make a step of 4
    // / 8 = 0.
    if (bits_ < 8) fail(GXE_INVALID_PARAMETER, "BIP not supported if bitdepth < 8");
    if (stored == kByLine) fail(GXE_INVALID_PARAMETER, "BIL not supported");
    if (stored != kByPixel) {
      group_ = count;
    } else if (count == 3 && bits_ == 8) {
      // There is then one pass, and the tiles carry the number of the first band.
      samples_ = count;
    } else {
      fail(GXE_INVALID_PARAMETER, "BIP not supported");
    }
  }
};

// --- Lines --------------------------------------------------------------------------------------

class LineSource : public PixelSource {
 public:
  // Gathers lines until a row of tiles is complete. What a callback has given may reach beyond
  // that row, or into the next band, so data_, at_ and left_ survive from one next() to another.
  LineSource(const GX_RASTERATTR& image, std::span<const GX_RASBANDINFO> bands)
      : PixelSource(image, bands) {
    // A tile of all bands would need the last one before the first is done.
    if (samples_ > 1 && image.flags & kGivesBandAfterBand)
      fail(GXE_INVALID_PARAMETER,
           "Bands that come one after the other can't be stored side by side: GX_INTERLEAVE_BIP "
           "for both, or GX_INTERLEAVE_BSQ for the store.");
    // Samples that stay together are copied as one unit: three of 8 bits count as a pixel of 24.
    initCopyPixels(bits_ * samples_, group_);
    // From a pixel to the next one of the same band: 6 bytes for three bands of 16 bits that come
    // by pixel.
    pixel_stride = bits_ / 8 * group_;
  }

  std::string what_came() const override {
    const int64_t height = image_.band_height;
    return is_complete() ? ""
                         : std::to_string(pass_ * height + line_) + " of " +
                               std::to_string(num_passes() * height) + " lines";
  }

  bool next(TileBatch& batch) override {
    if (is_complete()) return false;
    const int64_t row_size = tiles_across_ * tile_size_;
    // Comes before the memory is taken. The strides are 32-bit numbers, so the tiles of the whole
    // group have to fit into one.
    if (row_size * group_ > INT_MAX) fail(GXE_INVALID_PARAMETER);
    band_stride = static_cast<int32_t>(row_size);
    // Also wipes the row before. Pixels beside the image keep this value, so lines need no
    // clear_beside().
    batch.pixels.assign(row_size * group_, fill());
    // The lines of one row of tiles.
    const int64_t row = (placement_.y_offset + line_) / tile_height_;
    // The first batch may take fewer lines: at offset 200 in tiles 256 high it ends after 56, and
    // the next one takes 256.
    do {
      // When the lines end within a row of tiles, no tile is made of those already taken, though
      // what_came() counts them.
      if (left_ == 0 && !read()) return false;
      take_line(batch.pixels.data());
      ++line_;
    } while (line_ < image_.band_height && (placement_.y_offset + line_) % tile_height_ != 0);
    make_tiles(batch, row);
    // left_ stays as it is, since the same call may have brought lines of the next band as well.
    if (line_ == image_.band_height) {
      line_ = 0;
      ++pass_;
    }
    return true;
  }

 private:
  bool is_complete() const { return pass_ == num_passes(); }

  // Asks the application for more. False at the end.
  bool read() {
    const auto callback = reinterpret_cast<GX_RASTER_CALLBACK>(image_.callback);
    void *data = nullptr, *mask = nullptr;
    int32_t length = 0, mask_length = 0;
    // The result is negative for a failure, or the number of pixels, or 0 when the application
    // leaves it to the length.
    const int32_t result = callback(image_.callback_data, &data, &length, &mask, &mask_length);
    if (result < 0) fail(GXE_FAILED, kReadError);
    if (length <= 0) return false;
    if (!data) fail(GXE_FAILED, kReadError);
    const int64_t pixels = bits_ < 8 ? packed_pixels(result, length) : whole_pixels(result, length);
    if (image_.mask_mode) {
      if (!mask || mask_length <= 0) fail(GXE_FAILED, "Invalid bitmask");
      // One bit for a pixel, whatever the number of bands: 1000 pixels need 125 bytes.
      if (mask_length != bytes_for(pixels)) fail(GXE_FAILED, "Invalid length of bitmask");
    }
    data_ = static_cast<const char*>(data);
    // Null unless masks are in use, so that the other methods can go by mask_ alone.
    mask_ = image_.mask_mode ? static_cast<const char*>(mask) : nullptr;
    at_ = 0;
    // At least 1, since both counts above are whole lines and the length isn't 0. next() relies on
    // it when it takes a line right after read().
    left_ = pixels / image_.band_width;
    return true;
  }

  int64_t packed_pixels(int32_t result, int32_t length) const {
    // The length can't tell the number of pixels here, as 10 of 1 bit fill 2 bytes just like 16
    // do. So 0 stands for a single line, and more must be announced. Lines follow each other
    // without padding: 3 of 10 pixels are 30 bits in 4 bytes.
    const int64_t pixels = result ? result : image_.band_width;
    if (length != bytes_for(pixels * bits_))
      fail(GXE_FAILED,
           result ? "Invalid length of pixel data." : "No multi-line return if bit depth < 8");
    if (pixels % image_.band_width) fail(GXE_FAILED, "Partial line return not supported.");
    return pixels;
  }
  int64_t whole_pixels(int32_t result, int32_t length) const {
    // All bands that come at once count: three of 16 bits make 6 bytes, so with lines of 100
    // pixels a length of 1200 is 2 lines and 1500 is refused.
    const int64_t pixel = int64_t{bits_ / 8} * samples_ * group_;
    if (length % (pixel * image_.band_width))
      fail(GXE_FAILED, "Partial line return not supported.");
    if (result && result * pixel != length) fail(GXE_FAILED, "Invalid length of pixel data.");
    return length / pixel;
  }

  // Copies the next line into the tiles that it crosses.
  void take_line(char* tiles) {
    const int64_t y = (placement_.y_offset + line_) % tile_height_;
    for (int64_t column = 0, x = 0; x < image_.band_width; ++column) {
      const int64_t start = column == 0 ? placement_.x_offset : 0;
      // Up to the end of the tile or of the line. 300 pixels from offset 44 in tiles of 256 are
      // split into 212 and 88.
      const int64_t count = std::min(tile_width_ - start, image_.band_width - x);
      char* tile = tiles + column * tile_size_;
      const auto to = static_cast<int32_t>(y * tile_width_ + start);
      // Sources of one call may have more pixels than an index can count.
      const int64_t from = at_ + x;
      // Eight pixels take bits_ bytes for each sample. Pixel 1003 of 4 bits thus becomes byte 500,
      // where pixel 1000 begins, and a small index of 3.
      const int64_t first = from / 8 * 8;  // a whole number of bytes, whatever the pixels are
      copyRun(tile, to, data_ + first / 8 * int64_t{bits_} * samples_ * group_,
              static_cast<int32_t>(from - first), static_cast<int32_t>(count));
      // Goes to the tiles of the first plane; make_tiles() copies the finished bitmap to the other
      // planes.
      if (mask_) copy_bits(tile + data_size_, to, mask_, from, count);
      x += count;
    }
    at_ += image_.band_width;
    --left_;
  }

  // `row` is handed in because line_ stands in the next row by now. The first plane comes first,
  // so batch.tiles[column] is its tile when the others look up their length.
  void make_tiles(TileBatch& batch, int64_t row) {
    batch.tiles.clear();
    for (int32_t plane = 0; plane < group_; ++plane) {
      const int64_t band = pass_ * group_ + plane;
      char* tiles = batch.pixels.data() + plane * tiles_across_ * tile_size_;
      for (int64_t column = 0; column < tiles_across_; ++column) {
        char* pixels = tiles + column * tile_size_;
        GxRasterTile made = tile(band, column, row, pixels);
        made.length = plane == 0 ? mark_valid(pixels, column, row) : batch.tiles[column].length;
        // With any other length the bitmap isn't sent, so there is nothing to copy.
        if (plane > 0 && made.length == tile_size_)
          std::copy_n(batch.pixels.data() + column * tile_size_ + data_size_,
                      tile_size_ - data_size_, pixels + data_size_);
        batch.tiles.push_back(made);
      }
    }
  }

  // Completes the bitmap behind a tile's pixels, and gives the tile's length.
  int32_t mark_valid(char* pixels, int64_t column, int64_t row) const {
    RasterBitmap bits;
    bits.initialize(tile_width_, tile_height_, pixels + data_size_);
    const ENVELOPE part = covered(column, row);
    // With a mask the bits are there already, from take_line().
    if (!mask_) bits.set(part, true);
    return length_by(bits);
  }

  int64_t pass_ = 0, line_ = 0;  // the next
  // The application's memory, which has to stay as it is until the callback is asked again.
  const char *data_ = nullptr, *mask_ = nullptr;
  int64_t at_ = 0;    // the pixel at which the next line begins
  int64_t left_ = 0;  // lines that the application has given and no tile has
};

// --- Blocks of pixels ---------------------------------------------------------------------------

class BlockSource : public PixelSource {
 public:
  // Asks for squares of 8 by 8 tiles that lie on the grid, one for each next(). A block has a
  // plane for each band that comes at once, also when the tiles will hold them side by side:
  // copy_line() then weaves them together.
  BlockSource(const GX_RASTERATTR& image, std::span<const GX_RASBANDINFO> bands)
      : PixelSource(image, bands), planes_(std::max(group_, samples_)) {
    width_ = int64_t{kSide} * tile_width_;
    height_ = int64_t{kSide} * tile_height_;
    across_ = ceiling(tiles_across_, kSide);
    down_ = ceiling(tiles_down_, kSide);
  }

  bool next(TileBatch& batch) override {
    if (pass_ == num_passes()) return false;
    // Made anew for each request, as the callback may have changed it. What the callback leaves
    // untouched keeps the fill, and so isn't valid.
    block_.create(planes_, static_cast<int32_t>(width_), static_cast<int32_t>(height_),
                  PixelWord(bands_[0].band_types).type());
    block_.clear(static_cast<unsigned char>(fill()));
    if (!read()) {
      // Further calls then give false without asking the application again.
      pass_ = num_passes();
      return false;
    }
    make_tiles(batch);
    if (++column_ < across_) return true;
    column_ = 0;
    if (++row_ < down_) return true;
    row_ = 0;
    ++pass_;
    return true;
  }

 private:
  static constexpr int32_t kSide = 8;  // tiles of a block in each direction

  bool read() {
    constexpr auto kCancelled = static_cast<int32_t>(0x80041026);
    const auto callback = reinterpret_cast<GX_RASTER_BLOCK_CALLBACK>(image_.block_callback);
    // The first pixel wanted, counted in the image. With an offset of 44 and blocks of 2048, block
    // 0 asks for pixel 0, to be put at 44, and block 1 for pixel 2004, to be put at 0.
    const auto x = static_cast<int32_t>(column_ ? column_ * width_ - placement_.x_offset : 0);
    const auto y = static_cast<int32_t>(row_ ? row_ * height_ - placement_.y_offset : 0);
    // -1 asks for all bands in one block, otherwise it is the band's place, from 0.
    const int32_t band = planes_ > 1 ? -1 : static_cast<int32_t>(pass_);
    const int32_t result = callback(image_.callback_data, x, y, column_ ? 0 : placement_.x_offset,
                                    row_ ? 0 : placement_.y_offset, band, &block_);
    // Must be tested first: as a signed number it is negative, and would count as a failure below.
    if (result == kCancelled) return false;  // what was read so far is the image
    if (result < 0) fail(GXE_FAILED, kReadError);
    // A callback may make another block of the one that it gets.
    if (block_.getWidth() != width_ || block_.getHeight() != height_ ||
        block_.getNumBands() != planes_ ||
        block_.getPixelType(0) != PixelWord(bands_[0].band_types).type())
      fail(GXE_FAILED, kReadError);
    // A positive result ends the image too, and the block that came with it isn't used.
    return result == 0;
  }

  void make_tiles(TileBatch& batch) {
    // The last block may be cut short: of 17 tiles it gets 1.
    const int64_t columns = std::min<int64_t>(kSide, tiles_across_ - column_ * kSide);
    const int64_t rows = std::min<int64_t>(kSide, tiles_down_ - row_ * kSide);
    batch.tiles.clear();
    // Zeros do even for a deletion, because cut() copies whole tiles with their bits, those beside
    // the image included.
    batch.pixels.assign(columns * rows * group_ * tile_size_, 0);
    char* pixels = batch.pixels.data();
    for (int32_t plane = 0; plane < group_; ++plane)
      for (int64_t row = 0; row < rows; ++row)
        for (int64_t column = 0; column < columns; ++column, pixels += tile_size_)
          batch.tiles.push_back(cut(plane, column, row, pixels));
  }

  GxRasterTile cut(int32_t plane, int64_t column, int64_t row, char* pixels) const {
    const int64_t in_image = column_ * kSide + column, below = row_ * kSide + row;
    GxRasterTile made = tile(pass_ * group_ + plane, in_image, below, pixels);
    RasterBitmap bits;
    bits.initialize(tile_width_, tile_height_, pixels + data_size_);
    // Where a tile holds several bands, plane is 0, and the mask of the first band stands for all.
    const void* mask = block_.getMaskData(plane);
    for (int64_t y = 0; y < tile_height_; ++y) {
      const auto from =
          static_cast<int32_t>((row * tile_height_ + y) * width_ + column * tile_width_);
      const auto to = static_cast<int32_t>(y * tile_width_);
      copy_line(plane, pixels, to, from);
      copy_bits(pixels + data_size_, to, mask, from, tile_width_);
    }
    // Behind the copying, since the callback may have marked pixels there, and before the length,
    // which depends on the bits.
    clear_beside(bits, covered(in_image, below));
    made.length = length_by(bits);
    return made;
  }

  void copy_line(int32_t plane, char* pixels, int32_t to, int32_t from) const {
    auto* target = reinterpret_cast<unsigned char*>(pixels);
    const auto source = [&](int32_t band) {
      return static_cast<const unsigned char*>(block_.getPixelData(band));
    };
    // More than one sample means three of 8 bits, as choose_interleave() admits nothing else, so
    // the loop below can place single bytes.
    if (samples_ == 1) return copyPixels(target, to, source(plane), from, tile_width_, bits_);
    for (int32_t sample = 0; sample < samples_; ++sample)
      copyPixels_1x3byte(target + sample, to, source(sample), from, tile_width_);
  }

  const int32_t planes_;
  int64_t width_, height_;  // of a block in pixels
  int64_t across_, down_;   // blocks
  int64_t pass_ = 0, column_ = 0, row_ = 0;
  GxPixelBlock block_;
};

// --- Tiles that are encoded already -------------------------------------------------------------

class EncodedSource : public TileSource {
 public:
  EncodedSource(const GX_RASTERATTR& image, std::span<const GX_RASBANDINFO> bands)
      : image_(image),
        bands_(bands),
        placement_(place(image, bands[0])),
        most_(ceiling(int64_t{placement_.x_offset} + image.band_width, bands[0].tile_width)),
        down_(ceiling(int64_t{placement_.y_offset} + image.band_height, bands[0].tile_height)) {}

  bool is_encoded() const override { return true; }
  int64_t num_tiles() const override { return most_; }

  bool next(TileBatch& batch) override {
    const auto callback = reinterpret_cast<GX_RASTER_CALLBACK>(image_.callback);
    void* tiles = nullptr;
    int32_t count = 0;
    // Unlike with lines, any result but 0 is a failure here.
    if (callback(image_.callback_data, &tiles, &count, nullptr, nullptr) || count > most_)
      fail(GXE_FAILED, kReadError);
    if (count <= 0) return false;
    if (!tiles) fail(GXE_FAILED, kReadError);
    const auto* given = static_cast<const GxRasterTile*>(tiles);
    // A copy, since the band numbers change below and the application's array isn't to be touched.
    // The pixels are not copied.
    batch.tiles.assign(given, given + count);
    for (GxRasterTile& tile : batch.tiles) {
      // Tiles name their bands by their places.
      const bool is_known = tile.band_id >= 0 && size_t(tile.band_id) < bands_.size();
      if (!is_known || tile.length < 0 || (tile.length > 0 && !tile.pixel_data))
        fail(GXE_FAILED, kReadError);
      // From a place to the server's number: with bands 70 and 71, a tile of band 1 goes to 71.
      tile.band_id = bands_[tile.band_id].band_id;
      if (!is_inside(tile)) fail_outside(tile);
    }
    return true;
  }

 private:
  // Nobody would ever see others: the numbers of their grid aren't those of the record's origin.
  bool is_inside(const GxRasterTile& tile) const {
    const int64_t column = int64_t{tile.column} - placement_.first_column,
                  row = int64_t{tile.row} - placement_.first_row;
    // The placement counts tiles of level 0, so those of other levels aren't compared with it.
    // With first column 5 and 2 tiles across, columns 5 and 6 pass.
    return tile.level != 0 || (column >= 0 && column < most_ && row >= 0 && row < down_);
  }
  [[noreturn]] void fail_outside(const GxRasterTile& tile) const {
    throw TransferFailure{GXE_INVALID_RASTER, "The tile in row " + std::to_string(tile.row) +
                                                  ", column " + std::to_string(tile.column) +
                                                  " lies beside the image, which begins " +
                                                  "in row " + std::to_string(placement_.first_row) +
                                                  ", column " +
                                                  std::to_string(placement_.first_column)};
  }

  const GX_RASTERATTR& image_;
  const std::span<const GX_RASBANDINFO> bands_;
  // Has to stay in front of the two counts, whose initialisation uses it.
  const Placement placement_;
  const int64_t most_;  // in one call, which are those of a row
  const int64_t down_;
};

}  // namespace

// `packed` is the participle that completes "can't be". Codes other than the two named ones get
// the last reason.
TransferFailure failure_of_tile(const GxRasterTile& tile, const char* packed, int32_t code) {
  const char* why = code == RasterCodec::kBadLength   ? "its length is wrong"
                    : code == RasterCodec::kBadPrefix ? "it is damaged"
                                                      : "it is damaged, or of a kind that its "
                                                        "compression can't have";
  return {GXE_INVALID_RASTER, "The tile in row " + std::to_string(tile.row) + ", column " +
                                  std::to_string(tile.column) + " can't be " + packed + ": " + why};
}

int32_t tile_size(int32_t types, int32_t width, int32_t height) {
  const int64_t pixels = int64_t{width} * height;
  // 65536 by 32768 pixels are one more than 32 bits with a sign can count, and give 0.
  if (width < 1 || height < 1 || pixels > INT32_MAX) return 0;
  const int64_t size = PixelWord(types).tile_size(static_cast<int32_t>(pixels));
  return size > INT32_MAX ? 0 : static_cast<int32_t>(size);
}
int32_t tile_size(const GX_RASBANDINFO& band) {
  const int32_t size = tile_size(band.band_types, band.tile_width, band.tile_height);
  if (size == 0) throw TransferFailure{GXE_INVALID_PARAMETER};
  return size;
}

std::unique_ptr<TileSource> make_tile_source(const GX_RASTERATTR& image,
                                             std::span<const GX_RASBANDINFO> bands) {
  tile_size(bands[0]);  // all that follows divides by the sides of a tile
  // Goes first: with import_mode set, a block callback is ignored and the tiles come through the
  // plain one.
  if (image.import_mode) return std::make_unique<EncodedSource>(image, bands);
  if (image.block_callback) return std::make_unique<BlockSource>(image, bands);
  return std::make_unique<LineSource>(image, bands);
}

}  // namespace kob::raster
