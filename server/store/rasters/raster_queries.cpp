// Tiles of stored rasters, in blocks.
//
//   StreamQueryRasterTile   >  stream, raster, constraint, first tile column and row, largest tile
//   <  status StreamNextRasterBuffer  >  stream  <  a block; a failure stands in its header
//
// No statement stays open between two blocks: each begins behind the tile that was sent last. So a
// query that is given up holds back nobody.
#include <algorithm>
#include <climits>
#include <tuple>

#include "base/protocol/raster_record.h"
#include "base/raster/band.h"
#include "client/raster/raster_query.h"
#include "client/raster/transfer_buffer.h"
#include "kob/raster_query.h"
#include "server/store/rasters/raster_bands.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/rasters/raster_tiles.h"
#include "server/store/session/commands.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/streams.h"

namespace kob::store {
namespace {

enum Order { kByBand = 0, kByPixel = 1, kByLine = 2 };

// The tiles of one band from some place on, row by row. They are asked for some at a time: a server
// that sends rows ahead would send the rest of the band with each block, for nobody.
class BandTiles {
 public:
  BandTiles(Session& s, int32_t band, const GX_RASCONSTRAINT& part, int64_t row, int64_t column)
      : tiles_(s.database.prepare("SELECT row, col, pixels, data FROM kob_raster_tiles WHERE "
                                  "band_id = ? AND level = ? AND "
                                  "row BETWEEN ? AND ? AND col BETWEEN ? AND ? AND (row, col) > "
                                  "(?, ?) ORDER BY row, col LIMIT 100")) {
    if (!tiles_.ok()) return;
    tiles_.bind(1, int64_t{band}).bind(2, int64_t{part.level});
    tiles_.bind(3, int64_t{part.miny}).bind(4, int64_t{part.maxy});
    tiles_.bind(5, int64_t{part.minx}).bind(6, int64_t{part.maxx});
    ask_behind(row, column);
  }
  bool has_one() const { return has_one_; }
  bool has_failed() const { return !tiles_.ok() || (!has_one_ && !tiles_.is_done()); }
  void next() {
    const int64_t last_row = row(), last_column = column();
    has_one_ = tiles_.step();
    count_ += has_one_;
    if (!has_one_ && tiles_.is_done() && count_ == kAtOnce) ask_behind(last_row, last_column);
  }
  int32_t row() const { return static_cast<int32_t>(tiles_.number(0)); }
  int32_t column() const { return static_cast<int32_t>(tiles_.number(1)); }
  void read(GxRasterTile& tile) const {
    tile.row = row();
    tile.column = column();
    tile.num_pixels = static_cast<int32_t>(tiles_.number(2));
    const std::string_view pixels = tiles_.bytes(3);
    tile.pixel_data = const_cast<char*>(pixels.data());
    tile.length = static_cast<int32_t>(pixels.size());
  }

 private:
  static constexpr int kAtOnce = 100;
  void ask_behind(int64_t row, int64_t column) {
    tiles_.reset();
    tiles_.bind(7, row).bind(8, column);
    has_one_ = tiles_.step();
    count_ = has_one_;
  }

  Statement tiles_;
  bool has_one_ = false;
  int count_ = 0;  // that came since they were asked for
};

// To keep the old one would mean to copy what is left of it with every change.
int32_t image_has_changed(Session& s) {
  return s.error(GXE_RASTER_NOT_FOUND, kHasGone,
                 u"the image has changed since its row was fetched");
}

}  // namespace

class RasterTiles {
 public:
  struct Band {
    int32_t id, types;
  };
  // The image as the client knows it.
  struct Image {
    int32_t column, id;
    ImageStamp stamp;
  };
  RasterTiles(Session& s, const Image& image, std::vector<Band> bands, const GX_RASCONSTRAINT& part,
              int32_t first_column, int32_t first_row, std::shared_ptr<GxRasterBuffer> buffer)
      : s_(s),
        image_(image),
        bands_(std::move(bands)),
        part_(part),
        first_column_(first_column),
        first_row_(first_row),
        shared_(std::move(buffer)),
        buffer_(*shared_) {
    buffer_.header = {};
  }
  const std::shared_ptr<GxRasterBuffer>& buffer() const { return shared_; }

  // The first block is filled before the client asks for it, in the look at the store that has
  // found the image.
  void begin() { prepare(image_.stamp); }
  // While the client works on a block the next one is filled.
  void send() {
    if (!is_ready_) prepare();
    const bool is_last = buffer_.header.last;
    s_.check(with_rasters(s_, [&] { return buffer_.send(), GXE_SUCCESS; }));
    is_ready_ = false;
    if (!is_last) prepare();
  }

 private:
  void prepare() {
    const OneLook look(s_.database);
    prepare(present_stamp(s_, image_.column, image_.id));
  }
  void prepare(const ImageStamp& present) {
    buffer_.reset();
    is_full_ = false;
    int32_t status =
        present == image_.stamp ? with_rasters(s_, [&] { return fill(); }) : image_has_changed(s_);
    if (!status && !looks_are_whole() &&
        present_stamp(s_, image_.column, image_.id) != image_.stamp)
      status = image_has_changed(s_);
    if (status) {
      buffer_.header.status = status;
      buffer_.header.last = 1;
    }
    is_ready_ = true;
  }
  std::pair<int64_t, int64_t> start_of(size_t band) const;
  int32_t fill();
  int32_t fill_from(size_t begin, size_t end);
  size_t next_of(const std::vector<BandTiles>& open) const;
  int32_t put(size_t band, const BandTiles& from);

  Session& s_;
  const Image image_;
  const std::vector<Band> bands_;
  const GX_RASCONSTRAINT part_;  // in the numbers of the store
  const int32_t first_column_, first_row_;
  const std::shared_ptr<GxRasterBuffer> shared_;  // with the stream's next query: it is large
  GxRasterBuffer& buffer_;
  bool is_ready_ = false, is_full_ = false;
  // The tile that went last:
  bool has_begun_ = false;
  size_t band_ = 0;
  int32_t row_ = 0, column_ = 0;
};

// Where the tiles of a band go on behind the one that was sent last.
std::pair<int64_t, int64_t> RasterTiles::start_of(size_t band) const {
  if (!has_begun_) return {INT64_MIN, 0};
  const std::pair<int64_t, int64_t> behind{row_, column_};
  switch (part_.interleave) {
    case kByPixel:
      return {row_, band <= band_ ? column_ : column_ - 1};
    case kByLine:
      return band == band_
                 ? behind
                 : std::pair<int64_t, int64_t>{row_, band < band_ ? INT64_MAX : INT64_MIN};
    default:
      return band == band_ ? behind : std::pair<int64_t, int64_t>{INT64_MIN, 0};
  }
}

// The band whose tile comes first in the order of the query; behind the last one when all are
// through.
size_t RasterTiles::next_of(const std::vector<BandTiles>& open) const {
  const auto place = [&](size_t i) {
    return part_.interleave == kByPixel
               ? std::tuple<int64_t, int64_t, size_t>(open[i].row(), open[i].column(), i)
               : std::tuple<int64_t, int64_t, size_t>(open[i].row(), i, open[i].column());
  };
  size_t next = open.size();
  for (size_t i = 0; i < open.size(); ++i)
    if (open[i].has_one() && (next == open.size() || place(i) < place(next))) next = i;
  return next;
}

// The tiles of these bands step side by side.
int32_t RasterTiles::fill_from(size_t begin, size_t end) {
  std::vector<BandTiles> open;
  for (size_t i = begin; i < end; ++i) {
    const auto [row, column] = start_of(i);
    open.emplace_back(s_, bands_[i].id, part_, row, column);
  }
  while (true) {
    if (std::ranges::any_of(open, &BandTiles::has_failed)) return s_.dbms_error();
    const size_t next = next_of(open);
    if (next == open.size()) return GXE_SUCCESS;
    if (const int32_t status = put(begin + next, open[next]); status || is_full_) return status;
    open[next].next();
  }
}

int32_t RasterTiles::fill() {
  const bool side_by_side = part_.interleave == kByPixel || part_.interleave == kByLine;
  const size_t at_once = side_by_side ? bands_.size() : 1;
  for (size_t band = side_by_side ? 0 : band_; band < bands_.size(); band += at_once) {
    const int32_t status = fill_from(band, band + at_once);
    if (status || is_full_) return status;
  }
  buffer_.header.last = 1;
  return GXE_SUCCESS;
}

int32_t RasterTiles::put(size_t band, const BandTiles& from) {
  GxRasterTile tile{};
  from.read(tile);
  tile.band_id = bands_[band].id;
  tile.pixel_type = bands_[band].types;
  tile.level = part_.level;
  const int32_t row = tile.row, column = tile.column;
  tile.row -= first_row_;
  tile.column -= first_column_;
  if (buffer_.putTileRaw(&tile, false) == RB_FULL) {
    is_full_ = true;
    return buffer_.header.count == 0 ? GXE_RASTER_BUFFER_TOO_SMALL : GXE_SUCCESS;
  }
  has_begun_ = true;
  band_ = band;
  row_ = row;
  column_ = column;
  return GXE_SUCCESS;
}

// --- Commands -----------------------------------------------------------------------------------

namespace {

int32_t choose_bands(const std::vector<BandPtr>& all, const GX_RASCONSTRAINT& part,
                     std::vector<RasterTiles::Band>* bands) {
  const int32_t named = part.bands ? std::max(part.num_bands, 0) : 0;
  for (const BandPtr& band : all) {
    const int32_t highest = raster::highest_level(band->band_flags);
    const bool is_left_out = part.level == 1 && band->band_flags & raster::kLacksLevel1;
    if (part.level < 0 || part.level > highest || is_left_out) return GXE_INVALID_PARAMETER;
    const int32_t *first = part.bands, *end = first + named;
    if (!named || std::find(first, end, band->sequence_number) != end)
      bands->push_back({band->band_id, band->band_types});
  }
  return bands->empty() ? GXE_RASTER_BAND_NOT_FOUND : GXE_SUCCESS;
}

void begin(Session& s) {
  Cursor& cursor = cursor_of(s);
  const int32_t raster = s.read<int32_t>();
  GX_RASCONSTRAINT* part = nullptr;
  s.pass(CH_read_rasconstraint, &part);
  const std::unique_ptr<GX_RASCONSTRAINT, decltype(&GXS_rasconstraint_free)> owner(
      part, GXS_rasconstraint_free);
  const auto first_column = s.read<int32_t>(), first_row = s.read<int32_t>();
  s.read<int32_t>();  // the largest tile that the client has room for: they are his own
  std::vector<RasterTiles::Band> bands;
  const OneLook look(s.database);
  const std::vector<BandPtr> all = bands_of(s, cursor.raster_column(), raster);
  const ImageStamp stamp = stamp_of(all);
  int32_t status = s.has_failed                                               ? s.error_status
                   : cursor.told_images.find(raster).value_or(stamp) != stamp ? image_has_changed(s)
                   : all.empty()                                              ? GXE_RASTER_NOT_FOUND
                                                                              : GXE_SUCCESS;
  if (!status) status = choose_bands(all, *part, &bands);
  if (!status) {
    std::shared_ptr<RasterTiles>& tiles = s.rasters.tiles[cursor.id];
    tiles = std::make_shared<RasterTiles>(
        s, RasterTiles::Image{cursor.raster_column(), raster, stamp}, std::move(bands), *part,
        first_column, first_row,
        tiles ? tiles->buffer() : std::make_shared<GxRasterBuffer>(kRasterBufferSize, s.channel()));
  }
  s.answer(status);
  if (!status) s.rasters.tiles[cursor.id]->begin();
}

void next(Session& s) {
  const int32_t id = cursor_of(s).id;
  const auto tiles = s.rasters.tiles.find(id);
  if (tiles != s.rasters.tiles.end()) return tiles->second->send();
  GxRasterBuffer nothing(0, s.channel());
  nothing.header = {GXE_OUT_OF_SEQUENCE, 1, 0};
  nothing.send();
}

}  // namespace

const Commands kCommands = {
    {Command::StreamQueryRasterTile, served<begin>},
    {Command::StreamNextRasterBuffer, served<next>},
};

}  // namespace kob::store
