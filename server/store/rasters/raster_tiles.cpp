/*
 * Stores single tiles in kob_raster_tiles and joins an arriving tile with the one already there.
 * store_tile picks the way from the mode, the tile's length and what is stored: a plain put, a
 * remove, nothing at all, or merge. merge unpacks both tiles, joins them and ends in put or
 * remove. The three statements live as long as the TileStore and pass through bind, which resets
 * them first, so the bytes that get gives end with the next get.
 */
#include "server/store/rasters/raster_tiles.h"

#include <algorithm>

#include "client/raster/band_info.h"
#include "server/store/rasters/tile_work.h"

namespace kob::store {

using namespace raster;

// --- Stored tiles -------------------------------------------------------------------------------

TileStore::TileStore(Session& s)
    : s_(s),
      put_(s.database.prepare(
          "INSERT INTO kob_raster_tiles VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT (band_id, level, "
          "row, col) DO UPDATE SET pixels = excluded.pixels, data = excluded.data")),
      remove_(s.database.prepare("DELETE FROM kob_raster_tiles WHERE band_id = ? AND level = ? AND "
                                 "row = ? AND col = ?")),
      get_(s.database.prepare(
          "SELECT data FROM kob_raster_tiles WHERE band_id = ? AND level = ? AND "
          "row = ? AND col = ?")) {}

namespace {

Statement& bind(Statement& statement, const TileKey& key) {
  statement.reset();
  return statement.bind(1, key.band)
      .bind(2, int64_t{key.level})
      .bind(3, int64_t{key.row})
      .bind(4, int64_t{key.column});
}

}  // namespace

int32_t TileStore::put(const TileKey& key, int32_t pixels, std::string_view encoded) {
  if (!put_.ok()) return s_.dbms_error();
  bind(put_, key).bind(5, int64_t{pixels});
  put_.lend_bytes(6, encoded);
  const bool done = put_.run();
  const int32_t status = done ? GXE_SUCCESS : s_.dbms_error();
  put_.reset();
  return status;
}

// To remove a tile that isn't there is a success, since a DELETE that matches no row is no error.
// Callers needn't look first.
int32_t TileStore::remove(const TileKey& key) {
  return remove_.ok() && bind(remove_, key).run() ? GXE_SUCCESS : s_.dbms_error();
}

const char* TileStore::get(const TileKey& key, int32_t* length) {
  *length = 0;
  // The statement is left on its row, because the bytes given back belong to that row.
  if (!get_.ok() || !bind(get_, key).step()) return nullptr;
  const std::string_view tile = get_.bytes(0);
  *length = static_cast<int32_t>(tile.size());
  // An empty blob counts as no tile.
  return tile.empty() ? nullptr : tile.data();
}

int32_t tell_bad_tile(Session& s, const BadTile& tile) {
  const std::string text =
      "the tile in row " + std::to_string(tile.row) + ", column " + std::to_string(tile.column) +
      " of level " + std::to_string(tile.level) +
      (tile.is_packed ? " can't be unpacked: it is damaged"
                      : " can't be packed: its compression can't have such pixels");
  return s.error(GXE_INVALID_RASTER, kIsDamaged, from_utf8(text));
}

// --- New tiles ----------------------------------------------------------------------------------

namespace {

int32_t merge(TileStore& store, const TileKey& key, const GxRasterBand& band,
              const GxRasterTile& tile, std::string_view stored, Mosaic mode) {
  RasterTile fresh{RasterBand(&band)}, old{RasterBand(&band)};
  RasterBitmap* bitmap = nullptr;
  int size = tile.length, old_size = static_cast<int>(stored.size());
  char* pixels = for_tile({0, key.row, key.column, true}, [&] {
    fresh.decode(static_cast<char*>(tile.pixel_data), size, static_cast<RasterBitmap**>(nullptr));
    return old.decode(const_cast<char*>(stored.data()), old_size, &bitmap);
  });
  // kReplace never comes here, as store_tile reads no stored tile for it. So 1 stands for
  // kFillHoles.
  fresh.setMergeMode(mode == kDelete ? 2 : 1);
  fresh.merge(pixels, bitmap, size);
  const auto is_set = [](char byte) { return byte != 0; };
  const char* mask = fresh.getDecodedData() + fresh.getDataSize();
  // The mask lies behind the pixels and is looked at only when the size covers it. Without a
  // single byte set in it no pixel is left, and the row goes instead of staying as an empty tile.
  const bool is_gone = size == 0 || (size == fresh.getSize() &&
                                     std::none_of(mask, mask + fresh.getBitmapSize(), is_set));
  if (is_gone) return store.remove(key);
  const int length = for_tile({0, key.row, key.column, false}, [&] {
    return fresh.encode(fresh.getDecodedData(), size, compression_quality(band));
  });
  return store.put(key, tile.num_pixels, {fresh.getEncodedData() + 4, static_cast<size_t>(length)});
}

}  // namespace

int32_t store_tile(TileStore& store, const GxRasterBand& band, const GxRasterTile& tile,
                   Mosaic mode) {
  const TileKey key{band.band_id, 0, tile.row, tile.column};
  int32_t length = 0;
  const char* stored = mode == kReplace ? nullptr : store.get(key, &length);
  // An empty tile clears the place for kReplace and kDelete, but has nothing to fill holes with.
  if (tile.length == 0) return mode == kFillHoles ? GXE_SUCCESS : store.remove(key);
  if (stored) {
    const std::string copy(stored, length);  // the statement is used again
    return merge(store, key, band, tile, copy, mode);
  }
  // Nothing is stored here, so there is nothing to delete from.
  if (mode == kDelete) return GXE_SUCCESS;
  return store.put(key, tile.num_pixels,
                   {static_cast<char*>(tile.pixel_data), static_cast<size_t>(tile.length)});
}

}  // namespace kob::store
