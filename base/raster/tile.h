// The tiles of one band, one after the other: unpacked, packed, counted, merged, made into smaller
// ones. A decoded tile is its pixels, row by row, and behind them a bitmap of the valid ones,
// unless all are. Failures are thrown as integers: those below, those of RasterCodec and of
// MemBuffer.
#ifndef KOB_BASE_RASTER_TILE_H_
#define KOB_BASE_RASTER_TILE_H_

#include <memory>

#include "base/codec/raster_codec.h"
#include "base/raster/bitmap.h"
#include "base/raster/pixel_type.h"
#include "base/raster/resampling.h"
#include "base/raster/statistics.h"
#include "base/system/mem_buffer.h"

class RasterBand;

// The buffers of a tile hold one decoded and one encoded tile; each call replaces the one before.
// For one thread.
class GX_CLASS RasterTile : public PixelUtil {
 public:
  enum { kBadLength = 1, kBadSample = 11, kNotThreeSamples = 12 };

  explicit RasterTile(const RasterBand& band);
  explicit RasterTile(const RasterBand* band) : RasterTile(*band) {}
  RasterTile(const RasterTile&) = delete;
  RasterTile& operator=(const RasterTile&) = delete;

  // `size` brings the stored length and receives getDataSize(), or getSize() when there is a
  // bitmap. That comes in `bitmap`, else null does; `bitmap` itself may be null.
  char* decode(char* encoded, int& size, RasterBitmap** bitmap);
  // Into `out`, which has room for getSize(). Gives the length. The tile that is here stays.
  int decode(char* encoded, int size, char* out);
  // Takes a copy of a tile that is decoded already.
  char* setDecodedData(char* data, int size, RasterBitmap** bitmap);

  // Gives the length of what is then at getEncodedData() + 4; the first 4 bytes are the caller's.
  int encode(const char* data, int size, int quality);
  // Into `out`, which has room for getMaxSize().
  int encode(const char* data, int size, int quality, char* out);

  // Adds the valid pixels, and counts them by value in a histogram of 256, which may be null.
  // Pixels of 16 bits are counted only when there is a bitmap.
  void calculateStats(GxStatistics& stats, double* histogram);
  // Adds pixels of three samples; the histograms must be there.
  void calculateStats(GxStatistics& stats1, GxStatistics& stats2, GxStatistics& stats3,
                      double* histogram1, double* histogram2, double* histogram3);
  // Counts the valid pixels in the bins that `stats` describes.
  void getHistogram(GxStatistics& stats, double* histogram, double* binEdges);

  // The value stays as it was when there is none.
  void getPixelValue(int index, double& value, bool& noData);
  void getPixelValue(int sample, int index, int& value, bool& noData);  // samples from 1 on

  // Makes the tile that takes the place of four, as the band wants it (resampling.h).
  void interpolate(RasterTileData* children, RasterTileData& out);

  // Puts another tile into the decoded one. `size` receives getDataSize() when all pixels are
  // valid, getSize() when the bitmap says which, 0 when none are. Without a bitmap all pixels of
  // `data` are valid. Mode 2 takes the pixels that both have from `data` and changes its bitmap;
  // all others fill the holes of the tile.
  void merge(const char* data, RasterBitmap* bitmap, int& size);
  void setMergeMode(int mode) { intersects = mode == 2; }

  int getBitmapSize() const { return bitmapSize; }
  int getBitsPerPixel() const { return shape.type.bits_per_pixel(); }
  int getDataSize() const { return dataSize; }
  int getMaxSize() const { return maxSize; }  // of an encoded tile
  int getSize() const { return size; }
  char* getDecodedData() const { return decoded; }
  char* getEncodedData() const { return encoded; }

 private:
  void prepareDecoding();
  void prepareEncoding();
  char* useDecoded(int length, RasterBitmap** bitmap);
  void fillHoles(const char* data, const RasterBitmap* incoming, int& result);
  void intersect(const char* data, RasterBitmap* incoming, int& result);
  template <class F>
  void eachValid(F f) const;  // calls it with the indexes of the valid pixels
  double valueAt(int index) const;

  kob::raster::TileShape shape;
  int typeWord;  // of the band
  int pixelCount, dataSize, bitmapSize, size, maxSize;
  int interpolation;  // the band's
  PixelType::ReadPixel read;
  bool intersects = false;
  MemBuffer decodeBuffer, encodeBuffer;
  char *decoded = nullptr, *encoded = nullptr;
  char* scratch = nullptr;          // for decoding
  RasterBitmap mask;                // over the bitmap behind the decoded pixels
  RasterBitmap* current = nullptr;  // the mask, unless all pixels are valid
  std::unique_ptr<RasterCodec> codec;
};

#endif  // KOB_BASE_RASTER_TILE_H_
