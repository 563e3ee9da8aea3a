/*
 * Builds the coarser levels of a raster from a base level, each tile from 2 by 2 tiles of the
 * level below. The constructor works out the levels and gives memory to four tiles for each one to
 * be made. build() then divides the area into quarters, finishes their tiles first and joins them.
 * Once a level is a single tile, a loop makes the rest up to maxLevel.
 */
#include "base/raster/pyramid.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

#include "kob/status.h"

namespace {

const GxRasterBand& existing(const GxRasterBand* band) {
  if (!band) throw int{Pyramid::kNoPyramid};
  return *band;
}

// For 1024 pixels, 10 doublings less 6 give 4; the 0.5 is there to round.
int suggested_levels(int pixels) {
  if (pixels <= 64) return 1;
  const double doublings = std::log(pixels) / 0.6931471805599453;
  const int fewer = pixels <= 1024 ? 6 : pixels <= 10240 ? 7 : pixels <= 102400 ? 8 : 9;
  return static_cast<int>(doublings - fewer + 0.5);
}

}  // namespace

Pyramid::Pyramid(const GxRasterBand* record)
    : band(&existing(record)),
      tile(band),
      maxLevel(kob::raster::highest_level(record->band_flags)) {
  const IntEnvelope extent(band.getBlockExtentByLevel(0));
  levels = getMaxLevel(extent);
  extents.resize(static_cast<size_t>(levels) + 1);
  for (int level = 0; level <= levels; ++level)
    extent.getByLevel(level, extents[static_cast<size_t>(level)]);
  if (maxLevel == 0) throw int{kNoPyramid};
  levelEntries.resize(4 * static_cast<size_t>(maxLevel) + 4);
  giveRoom(blockBuffer, blockEntries, kBlockSide * kBlockSide, tile);
  giveRoom(levelBuffer, levelTiles(1), 4 * int64_t{maxLevel}, tile);
}

// Cuts one allocation into `count` places, each with its pixels first and its mask behind them.
// The entries point into the buffer, so it must outlive their use.
void Pyramid::giveRoom(MemBuffer& buffer, RasterTileData* entries, int64_t count,
                       const RasterTile& tile) {
  const int64_t size = tile.getSize();
  auto* room = static_cast<char*>(buffer.alloc(static_cast<uint64_t>(count * size)));
  for (int64_t i = 0; i < count; ++i, room += size)
    entries[i] = {room, reinterpret_cast<unsigned char*>(room) + tile.getDataSize(), 0};
}

int Pyramid::getMaxLevel(const IntEnvelope& tiles) {
  const int last = std::max({tiles.maxx, tiles.maxy, 0});
  // Counts the halvings that bring the largest index to 0: 5, 2, 1, 0 makes 3.
  return std::bit_width(static_cast<unsigned>(last));
}

int Pyramid::getMaxLevel(int width, int height, bool atLeastTwo) {
  const int a = suggested_levels(width), b = suggested_levels(height);
  const int level = std::abs(a - b) > 4 ? std::min(a, b) + 4 : std::max(a, b);
  return atLeastTwo && level == 1 ? 2 : level;
}

void Pyramid::build(int base) {
  baseLevel = base;
  const IntEnvelope all = IntEnvelope(band.getBlockExtentByLevel(base)).square();
  // `levels` may lie above maxLevel, where there are no entries. The highest one is passed then,
  // and the call leaves it alone as its output.
  build(all, base, levels, *levelTiles(std::min(levels, maxLevel)));
  build(levels, maxLevel);
}

void Pyramid::build(const IntEnvelope& block, int base, int level, RasterTileData& out) {
  // Entries are used again for other blocks, so the size of an earlier tile must go before any
  // early return.
  if (level <= maxLevel) out.size = 0;
  if (base >= level || block.disjoint(extents[static_cast<size_t>(base)])) return;
  const int height = level - base;
  if (height % 3 == 0 && checkBlock(block, base, level) == GXE_STREAM_FINISHED) return;
  if (height == 1) {
    if (level > maxLevel) return;
    RasterTileData* children = readTiles(block, base);
    if (!children) return;
    tile.interpolate(children, out);
    writeTile(out, &band, block.miny >> 1, block.minx >> 1, level);
    return;
  }

  const int middle_x = std::midpoint(block.minx, block.maxx),
            middle_y = std::midpoint(block.miny, block.maxy);
  const IntEnvelope quarters[] = {{block.minx, block.miny, middle_x, middle_y},
                                  {middle_x + 1, block.miny, block.maxx, middle_y},
                                  {block.minx, middle_y + 1, middle_x, block.maxy},
                                  {middle_x + 1, middle_y + 1, block.maxx, block.maxy}};
  // Tiles above the highest level are not made and have no place; their parts still are.
  RasterTileData nowhere[4] = {};
  RasterTileData* children = level - 1 <= maxLevel ? levelTiles(level - 1) : nowhere;
  for (int i = 0; i < 4; ++i) build(quarters[i], base, level - 1, children[i]);
  IntEnvelope parent;
  // The quarters are now at most four tiles of the level below. With a height of 3, a block from 0
  // to 7 becomes 0 to 1 there, and the branch for height 1 joins it.
  build(block.getByLevel(height - 1, parent), level - 1, level, out);
}

void Pyramid::build(int start, int end) {
  // From `levels` on, each level is the single tile 0, 0, so the range of the first serves for
  // all.
  if (start < levels || start >= end) return;
  const IntEnvelope range(band.getBlockExtentByLevel(start));
  for (int level = start; level < end; ++level) {
    RasterTileData& out = *levelTiles(level + 1);
    out.size = 0;
    tile.interpolate(readTiles(range, level), out);
    writeTile(out, &band, 0, 0, level + 1);
  }
}
