// An image of 16,384 x 16,384 8-bit pixels with six levels: into a store, and out of it as a whole
// and by windows. By hand: one thread with zlib and prepared statements, one transaction, WAL.
#include <zlib.h>

#include <random>
#include <utility>
#include <vector>

#include "bench/store.h"

namespace {

using kob::bench::expect;
using kob::bench::keep;

// kWindow counts tiles, not pixels: 1024 / 128 = 8 tiles on each side of a window.
constexpr int32_t kTile = 128, kTileSize = kTile * kTile, kWindow = 1024 / kTile;
// The product is taken before the shift: 256 << 6 = 16,384, or 256 << 2 = 1,024 when brief. So the
// highest level has a side of 256 pixels, two tiles, and each level divides into whole tiles.
const int32_t kLevels = kob::bench::is_brief() ? 2 : 6, kSide = 2 * kTile << kLevels;
const int32_t kWindows = kob::bench::amount(100);

using Pixels = std::vector<uint8_t>;

// The seed is fixed, so each run gets the same pixels. The sum can pass 255 and wraps in the cast:
// the last pixel has 255 + 341 = 596 before its noise, which is stored as 84.
Pixels picture() {
  Pixels pixels(size_t(kSide) * kSide);
  std::minstd_rand random(1);
  for (int32_t y = 0; y < kSide; ++y)
    for (int32_t x = 0; x < kSide; ++x)  // slopes, and noise of two bits
      pixels[size_t(y) * kSide + x] = static_cast<uint8_t>((x / 64 + y / 48) + (random() >> 9 & 3));
  return pixels;
}

// The first tile of each window, the same ones for both.
struct Window {
  // All three are in tiles of the level that is read; the window is a square of tiles x tiles.
  int32_t x, y, tiles;
};
// With a side of 16,384, level 0 is 128 tiles across and has windows of 8 x 8. Level 4 is 8
// across, so its windows cover it all, and level 6 has only 2 x 2 tiles to give.
std::vector<Window> windows(int32_t level) {
  const int32_t across = kSide / kTile >> level, tiles = std::min(across, kWindow);
  std::minstd_rand random(2);
  std::vector<Window> all(kWindows);
  for (Window& window : all) {
    // The + 1 keeps the divisor above zero and lets a window touch the far edge: 128 - 8 + 1 = 121
    // gives places 0 to 120, and a window at 120 ends with tile 127.
    const auto place = [&] { return int32_t(random() % (across - tiles + 1)); };
    window = {place(), place(), tiles};
  }
  return all;
}

// One row for each tile, with a key that serves the range conditions in read(). Call close()
// before the object goes, if read() was called.
class ByHand {
 public:
  ByHand() {
    expect(!sqlite3_open(kob::bench::store_path("kob-raster-hand.db").c_str(), &database_), "open");
    // The journal mode cannot change within a transaction, so it is set here and not in insert().
    run("PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL; CREATE TABLE tiles (level INTEGER, "
        "row INTEGER, col INTEGER, data BLOB, PRIMARY KEY (level, row, col))");
  }
  // SQLite refuses to close a database that still has open statements, which is why get_ must be
  // finalized earlier.
  ~ByHand() { sqlite3_close(database_); }

  // Can be repeated: the old rows go first, in a transaction of their own, or the primary key
  // would reject the new ones. For six levels it stores 128² + 64² + ... + 2² = 21,844 tiles.
  void insert(const Pixels& image) {
    run("DELETE FROM tiles; BEGIN");
    sqlite3_stmt* put = prepare("INSERT INTO tiles VALUES (?, ?, ?, ?)");
    Pixels level = image;
    for (int32_t number = 0, side = kSide; number <= kLevels; ++number, side /= 2) {
      // The loop has already halved side, so it is the side of the level to be made. Each level
      // comes from the one below it, not from the full image.
      if (number) level = halved(level, side);
      for (int32_t row = 0; row < side / kTile; ++row)
        for (int32_t column = 0; column < side / kTile; ++column)
          store(put, level, side, number, row, column);
    }
    sqlite3_finalize(put);
    run("COMMIT");
  }

  void read(int32_t level, const Window& window) {
    // Prepared by the first read and kept for the later ones; after close() it would be prepared
    // again.
    if (!get_)
      get_ = prepare(
          "SELECT data FROM tiles WHERE level = ? AND row BETWEEN ? AND ? AND col BETWEEN ? AND ?");
    // BETWEEN includes both ends, hence the - 1: a window of 8 tiles from row 5 takes rows 5 to
    // 12.
    const int32_t values[] = {level, window.y, window.y + window.tiles - 1, window.x,
                              window.x + window.tiles - 1};
    for (int i = 0; i < 5; ++i) sqlite3_bind_int(get_, i + 1, values[i]);
    uint8_t tile[kTileSize];
    int32_t count = 0;
    for (; sqlite3_step(get_) == SQLITE_ROW; ++count) {
      // uncompress takes the room from size and puts the length there, so it is set anew for each
      // tile. The blob is valid only until the next step, so it is unpacked at once.
      uLongf size = sizeof tile;
      uncompress(tile, &size, static_cast<const Bytef*>(sqlite3_column_blob(get_, 0)),
                 sqlite3_column_bytes(get_, 0));
      keep(tile[7]);
    }
    // SQLite takes no new values for a statement that has run until it is reset.
    sqlite3_reset(get_);
    expect(count == window.tiles * window.tiles, "reading by hand");
  }
  // Leaves a null behind, and finalizing null does nothing, so a second call is harmless.
  void close() { sqlite3_finalize(std::exchange(get_, nullptr)); }

 private:
  void run(const char* sql) { expect(!sqlite3_exec(database_, sql, 0, 0, 0), sql); }
  // The caller owns the statement and must finalize it.
  sqlite3_stmt* prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    expect(!sqlite3_prepare_v2(database_, sql, -1, &statement, nullptr), sql);
    return statement;
  }
  // side is that of the result; the source must be twice as wide and high.
  static Pixels halved(const Pixels& from, int32_t side) {
    Pixels to(size_t(side) * side);
    for (int32_t y = 0; y < side; ++y) {
      const uint8_t *upper = &from[size_t(y) * 4 * side], *lower = upper + 2 * side;
      // Adding 2 before the shift rounds to the nearest value: 1, 2, 2 and 2 give (7 + 2) >> 2 =
      // 2, not 1.
      for (int32_t x = 0; x < side; ++x)
        to[size_t(y) * side + x] = static_cast<uint8_t>(
            (upper[2 * x] + upper[2 * x + 1] + lower[2 * x] + lower[2 * x + 1] + 2) >> 2);
    }
    return to;
  }
  static void store(sqlite3_stmt* put, const Pixels& level, int32_t side, int32_t number,
                    int32_t row, int32_t column) {
    // Data that cannot be compressed grows by a few bytes in zlib, so packed has some room beyond
    // the tile.
    uint8_t tile[kTileSize], packed[kTileSize + 100];
    // The lines of a tile are side bytes apart in the level. With side 256, tile (1, 1) starts at
    // 128 * 256 + 128 = 32,896.
    for (int32_t y = 0; y < kTile; ++y)
      memcpy(tile + y * kTile, &level[(size_t(row) * kTile + y) * side + column * kTile], kTile);
    uLongf size = sizeof packed;
    compress2(packed, &size, tile, sizeof tile, Z_DEFAULT_COMPRESSION);
    sqlite3_bind_int(put, 1, number);
    sqlite3_bind_int(put, 2, row);
    sqlite3_bind_int(put, 3, column);
    // SQLITE_STATIC means that SQLite makes no copy, so packed must live until the step below is
    // done.
    sqlite3_bind_blob(put, 4, packed, static_cast<int>(size), SQLITE_STATIC);
    expect(sqlite3_step(put) == SQLITE_DONE, "storing by hand");
    sqlite3_reset(put);
  }

  sqlite3* database_ = nullptr;
  sqlite3_stmt* get_ = nullptr;
};

// Prints the number of the status before expect judges it, as what tells only which step it was.
void check(int32_t status, const char* what) {
  if (status) std::fprintf(stderr, "%d: ", status);
  expect(status == GXE_SUCCESS, what);
}

// The same work through the library, on one stream. The order is insert(), fetch(), any number of
// read(), then close().
class Library {
 public:
  // The table must exist before a raster column can be added to it. tile_ and part_ are made once
  // and serve all reads.
  Library() {
    GX_ERROR_A error{};
    const std::string instance = "kob:sqlite:" + kob::bench::store_path("kob-raster.db");
    check(GX_connection_create(nullptr, instance.c_str(), nullptr, nullptr, nullptr, &error,
                               &connection_),
          "connecting");
    check(GX_stream_create(connection_, &stream_), "a stream");
    run("CREATE TABLE photos (id INTEGER PRIMARY KEY)");
    GX_RASCOLINFO* column = nullptr;
    GX_rascolinfo_create(&column);
    GX_rascolinfo_set_raster_column(column, "photos", "image");
    check(GX_rastercolumn_create(connection_, column), "a column of rasters");
    GX_rascolinfo_free(column);
    GX_rastileinfo_create(&tile_);
    GX_rasconstraint_create(&part_);
  }
  ~Library() {
    GX_rasconstraint_free(part_);
    GX_rastileinfo_free(tile_);
    GX_stream_free(stream_);
    GX_connection_free(connection_);
  }

  void insert(const Pixels& image) {
    run("DELETE FROM photos");
    // The library gets the address of source and calls back with it, so it must outlive the
    // execution. A new one for each insert starts with the image not yet given.
    Source source{&image, false};
    GX_RASTERATTR* raster = nullptr;
    GX_rasterattr_create(&raster, 0);
    GX_rasterattr_set_image_size(raster, kSide, kSide, 1);
    GX_rasterattr_set_tile_size(raster, kTile, kTile);
    GX_rasterattr_set_pixel_type(raster, GX_PIXEL_UINT8);
    GX_rasterattr_set_compression_type(raster, GX_COMPRESSION_LZ77);
    GX_rasterattr_set_pyramid_info(raster, kLevels, 0, GX_INTERPOLATION_BILINEAR);
    GX_rasterattr_set_callback(raster, next_lines, &source);
    const char* columns[] = {"image"};
    uint16_t there = GX_VALUE_PRESENT;
    check(GX_stream_insert_table(stream_, "photos", 1, columns), "a definition");
    check(GX_stream_bind_input_column(stream_, 1, raster, &there), "binding");
    check(GX_stream_execute(stream_), "an insert");
    GX_stream_close(stream_, 1);
    GX_rasterattr_free(raster);
  }

  // Leaves the query open on the one row that insert() left in the table; read() takes its tiles
  // from that row.
  void fetch() {
    const char *columns[] = {"image"}, *tables[] = {"photos"};
    GX_QUERYINFO* query = nullptr;
    GX_queryinfo_create(&query);
    GX_queryinfo_set_columns(query, 1, columns);
    GX_queryinfo_set_tables(query, 1, tables, nullptr);
    check(GX_stream_query_with_info(stream_, query), "a query");
    GX_queryinfo_free(query);
    check(GX_stream_execute(stream_), "executing");
    check(GX_stream_fetch(stream_), "fetching");
  }
  void read(int32_t level, const Window& window) {
    GX_rasconstraint_set_level(part_, level);
    // The envelope includes its last tile: x = 5 and 8 tiles give 5 to 12.
    GX_rasconstraint_set_envelope(part_, window.x, window.y, window.x + window.tiles - 1,
                                  window.y + window.tiles - 1);
    check(GX_stream_query_raster_tile(stream_, part_), "a query for tiles");
    int32_t count = 0;
    // Any status but zero ends the loop, an error too; the count below tells a full window from a
    // broken one.
    while (!GX_stream_get_raster_tile(stream_, tile_)) {
      void* data = nullptr;
      int32_t length = 0;
      GX_rastileinfo_get_pixel_data(tile_, &data, &length);
      expect(length == kTileSize, "a whole tile");
      keep(static_cast<uint8_t*>(data)[7]);
      ++count;
    }
    expect(count == window.tiles * window.tiles, "reading");
  }
  void close() { GX_stream_close(stream_, 1); }

 private:
  struct Source {
    const Pixels* image;
    bool is_given;
  };
  // The first call gives the whole image, 2^28 bytes at full size, which fits the 32-bit length.
  // The exchange marks it as given, so a further call reports a length of 0.
  static int32_t next_lines(void* context, void** data, int32_t* length, void** mask, int32_t*) {
    auto& source = *static_cast<Source*>(context);
    *mask = nullptr;
    *data = const_cast<uint8_t*>(source.image->data());
    *length = std::exchange(source.is_given, true) ? 0 : static_cast<int32_t>(source.image->size());
    return 0;
  }
  // Closes the stream afterwards, so that the next statement can use it.
  void run(const char* sql) {
    check(GX_stream_prepare_sql(stream_, sql), sql);
    check(GX_stream_execute(stream_), sql);
    GX_stream_close(stream_, 1);
  }

  GX_CONNECTION* connection_ = nullptr;
  GX_STREAM* stream_ = nullptr;
  GX_RASTILEINFO* tile_ = nullptr;
  GX_RASCONSTRAINT* part_ = nullptr;
};

}  // namespace

int main() {
  using kob::bench::compare;
  ByHand theirs;
  Library ours;
  {
    // The block ends the life of the image, 256 MiB at full size, before the reading is measured.
    const Pixels image = picture();
    compare(
        "insert", "by hand", [&] { ours.insert(image); }, [&] { theirs.insert(image); }, 2);
  }
  ours.fetch();
  const Window all{0, 0, kSide / kTile};
  compare(
      "all tiles", "by hand", [&] { ours.read(0, all); }, [&] { theirs.read(0, all); }, 3);
  for (int32_t level = 0; level <= kLevels; ++level) {
    // Drawn outside the measured code, and once for both readers.
    const std::vector<Window> wanted = windows(level);
    const auto read = [&](auto& reader) {
      for (const Window& window : wanted) reader.read(level, window);
    };
    const std::string name = "windows of level " + std::to_string(level);
    compare(
        name.c_str(), "by hand", [&] { read(ours); }, [&] { read(theirs); }, 3);
  }
  ours.close();
  theirs.close();
}
