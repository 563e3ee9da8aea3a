// Builds the levels of a pyramid over one band. Level 0 are the band's own tiles; a tile of each
// further level takes the place of two by two below it. Where tiles come from and go to is up to
// the derived class. Failures are thrown as integers.
#ifndef KOB_BASE_RASTER_PYRAMID_H_
#define KOB_BASE_RASTER_PYRAMID_H_

#include <memory>
#include <vector>

#include "base/raster/band.h"
#include "base/raster/envelope.h"
#include "base/raster/tile.h"
#include "base/system/mem_buffer.h"

class GX_CLASS Pyramid {
 public:
  enum { kNoPyramid = 17 };  // no band, or one without a level to build

  explicit Pyramid(const GxRasterBand* band);
  virtual ~Pyramid() = default;
  Pyramid(const Pyramid&) = delete;
  Pyramid& operator=(const Pyramid&) = delete;

  // All levels above `base`, which is 0 or more, up to the band's highest.
  virtual void build(int base);

  // How many times tiles must be halved until one holds all of them.
  static int getMaxLevel(const IntEnvelope& tiles);
  // How many levels are worth having for an image of so many pixels.
  static int getMaxLevel(int width, int height, bool atLeastTwo);

 protected:
  // The tile of `level` that covers a square of tiles of level `base`.
  virtual void build(const IntEnvelope& block, int base, int level, RasterTileData& out);
  // The levels of a single tile.
  virtual void build(int start, int end);

  // Asked for every third level: GXE_STREAM_FINISHED leaves the block out.
  virtual int checkBlock(const IntEnvelope& block, int base, int level) = 0;
  virtual void writeTile(RasterTileData& tile, RasterBand* band, int row, int column,
                         int level) = 0;
  // The four tiles of a block, in the order of resampling.h, or null when there are none. Above the
  // base level they are levelTiles(level), which have just been made.
  virtual RasterTileData* readTiles(const IntEnvelope& block, int level) = 0;

  RasterTileData* levelTiles(int level) { return &levelEntries[4 * static_cast<size_t>(level)]; }
  // Room for the tiles that the derived class reads: kBlockSide rows of as many.
  static constexpr int kBlockSide = 4;
  RasterTileData* blockTiles() { return blockEntries; }
  int getBaseLevel() const { return baseLevel; }

 private:
  static void giveRoom(MemBuffer& buffer, RasterTileData* entries, int64_t count,
                       const RasterTile& tile);

  RasterBand band;
  RasterTile tile;
  MemBuffer blockBuffer, levelBuffer;
  RasterTileData blockEntries[kBlockSide * kBlockSide] = {};
  std::vector<RasterTileData> levelEntries;  // four for each level; those of level 0 have no room
  std::vector<IntEnvelope> extents;          // of the band in tiles, by level
  int maxLevel;                              // the highest to build
  int levels;                                // the first with a single tile
  int baseLevel = 0;
};

#endif  // KOB_BASE_RASTER_PYRAMID_H_
