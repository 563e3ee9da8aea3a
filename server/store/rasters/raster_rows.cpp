/*
 * Stores the raster that a client sends behind a row, and reads one back into the value of a row.
 * On the way in, RasterBehindRow first takes the record off the stream, then store() writes the
 * row through write_row() to learn which raster it has. Objects, band changes or blocks of pixels
 * follow, and finish_image() makes levels and statistics and saves the bands. The outcome of an
 * update travels in s.rasters.update: write_row() clears it before the write, keeps_raster() fills
 * it, and write_row() reads it afterwards. On the way out, tell_raster() loads objects and bands
 * and hands them over to the value.
 */
#include "server/store/rasters/raster_rows.h"

#include <algorithm>
#include <utility>

#include "base/codec/pixel_word.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/raster_value.h"
#include "base/raster/attributes.h"
#include "base/raster/pixel_block.h"
#include "base/raster/statistics.h"
#include "client/raster/band_info.h"
#include "client/raster/cell_extent.h"
#include "client/raster/transfer_buffer.h"
#include "kob/raster_value.h"
#include "server/store/rasters/image_bands.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/rasters/raster_tiles.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"

namespace kob::store {

using namespace raster;

namespace {

// What is still to come on the stream behind the record. A wrong choice here would leave both
// sides out of step.
enum class Follows { kNothing, kBands, kPixels };

// As the client decides it, from the same record.
Follows what_follows(const GX_RASTERATTR& image, bool is_insert, bool has_bands) {
  // An update without width and height brings no image of its own, at most changes to bands.
  if (!is_insert && !image.band_width && !image.band_height)
    return has_bands && image.num_bands > 0 ? Follows::kBands : Follows::kNothing;
  // A cell of one pixel with an extent that is not empty has no pixels behind it, even if a
  // callback is set.
  const bool is_cell = image.band_width == 1 && image.band_height == 1;
  const bool has_source = image.callback || image.block_callback;
  return !has_source || (is_cell && !GxEnvelope(image.extent).isEmpty()) ? Follows::kNothing
                                                                         : Follows::kPixels;
}

// Statuses that clients take for their own: the end of a stream, a lost channel, an old server.
int32_t as_answer(int32_t status) {
  // A refusal must never read as success either, so 0 becomes GXE_FAILED as well.
  const bool is_taken = status == GXE_STREAM_FINISHED || status == GXE_NETWORK_IO ||
                        status == GXE_RELEASE_UNSUPPORTED || status == 0;
  return is_taken ? GXE_FAILED : status;
}

// --- Pixels -------------------------------------------------------------------------------------

class PixelTransfer {
 public:
  // Keeps references to the image and the bands, so both must outlive it.
  PixelTransfer(Session& s, const GX_RASTERATTR& image, std::vector<BandPtr>& bands)
      : s_(s), image_(image), bands_(bands), buffer_(kRasterBufferSize, s.channel()) {}

  // Up to the last block, whose status is still to be told.
  int32_t run() {
    // Nothing fails between the bands and the first block, which would be taken for a command.
    TileStore store(s_);
    GxRasterBufferLocal block;
    // The room for blocks is made before the bands are told: from then on the client waits for
    // answers to blocks.
    buffer_.allocate();
    tell_bands();
    while (true) {
      try {
        // receive() throws an int when it fails; here that becomes an error of the channel.
        buffer_.receive();
      } catch (int) {
        s_.check(GXE_NETWORK_IO);
      }
      // A status that the client has put into the header goes first, and the tiles of such a block
      // are not stored.
      const int32_t status = buffer_.header.status
                                 ? buffer_.header.status
                                 : with_rasters(s_, [&] { return store_block(store, block); });
      // Noted before the return, because refuses_pixels() asks for it even after a failure. A
      // block that fails without being the last one leaves it false, and its status is then
      // written by take_row_with_raster().
      has_ended_ = buffer_.header.last;
      if (has_ended_ || status) return status;
      // Each block but the last is answered with 0 once it is stored. The last one has to wait,
      // since finish_image() can still fail.
      s_.write(int32_t{0});
    }
  }

  bool has_ended() const { return has_ended_; }            // the client sends no more blocks
  const IntEnvelope& changed() const { return changed_; }  // tiles of the grid

 private:
  void tell_bands() {
    std::vector<GX_RASBANDINFO> sent;
    for (const BandPtr& band : bands_) {
      sent.push_back(*band);
      // The list holds flat copies whose other pointers still belong to bands_. Only the metadata
      // needs a copy of its own.
      sent.back().mvl_metadata = copy_of(band->mvl_metadata);  // the writer gives it away
      sent.back().update_mask = 0;
    }
    const auto count = static_cast<int32_t>(sent.size());
    s_.write(count);
    s_.pass(CH_write_rasterband_list, sent.data(), count);
  }

  int32_t store_block(TileStore& store, GxRasterBufferLocal& block) {
    block.receive(&buffer_);
    int32_t ignored;
    while (const GxRasterTile* tile = block.nextTile(&ignored)) {
      // Tiles name their band by the id that tell_bands() has sent. An id outside this image is
      // refused before anything is stored for it.
      const auto band = std::ranges::find_if(
          bands_, [&](const BandPtr& b) { return b->band_id == tile->band_id; });
      if (band == bands_.end()) return GXE_RASTER_BAND_NOT_FOUND;
      if (int32_t status =
              store_tile(store, **band, *tile, static_cast<Mosaic>(image_.mosaic_mode)))
        return status;
      // Both ends of the envelope are included. Tiles at column 3, row 5 and then at column 1, row
      // 7 give columns 1 to 3 and rows 5 to 7.
      changed_ = changed_.isEmpty() ? IntEnvelope(tile->column, tile->row, tile->column, tile->row)
                                    : IntEnvelope(std::min(changed_.minx, tile->column),
                                                  std::min(changed_.miny, tile->row),
                                                  std::max(changed_.maxx, tile->column),
                                                  std::max(changed_.maxy, tile->row));
    }
    return GXE_SUCCESS;
  }

  Session& s_;
  const GX_RASTERATTR& image_;
  std::vector<BandPtr>& bands_;
  GxRasterBuffer buffer_;
  IntEnvelope changed_;
  bool has_ended_ = false;
};

// The band gets a copy of its own and frees the one it had. The flag follows the result: without
// statistics, or with some that serialize to nothing, it is cleared, so flag and content agree
// when update_band() writes them.
void give_statistics(GxRasterBand& band, const GxStatistics* statistics) {
  delete std::exchange(band.statistics, statistics ? new GxStatistics(*statistics) : nullptr);
  const bool has_some = band.statistics && band.statistics->serialize();
  band.band_flags = has_some ? band.band_flags | kHasStatistics : band.band_flags & ~kHasStatistics;
}

// What is made of the pixels once they are all there. Without new ones the old statistics hold.
// `changed` are the tiles in which the new ones lie, when the levels above all others still hold.
int32_t finish_image(Session& s, const GX_RASTERATTR& image, const std::vector<BandPtr>& bands,
                     bool has_new_pixels, const IntEnvelope* changed = nullptr) {
  // Statistics that the client gives win over computed ones when both bits are set.
  const bool is_given = image.statistics && image.update_mask & kNewStatistics;
  const bool is_wanted = image.statistics && image.update_mask & kComputeStatistics;
  // A raster may have more bands than whoever changes it says.
  if (is_given && image.num_bands < std::ssize(bands)) return GXE_INVALID_PARAMETER;
  std::vector<GxStatistics> found;  // for each band that the tiles of the last one hold
  for (size_t i = 0; i < bands.size(); ++i) {
    GxRasterBand& band = *bands[i];
    // Bands that share tiles are handled once, at the first. With three of them, `sample` is 0, 1
    // and 2: band 0 builds the pyramid and fills `found`, and the others take found[1] and
    // found[2]. Bands with tiles of their own all have sample 0, so each does its own work and
    // takes found[0].
    const size_t sample = shares_tiles(band) ? i : 0;
    const bool has_tiles = sample == 0;
    if (has_tiles && (has_new_pixels || image.max_level_set))
      if (int32_t status = build_pyramid(s, band, changed)) return status;
    // A bin function stands in the first band's and holds for all.
    if (has_tiles && is_wanted)
      if (int32_t status = find_statistics(s, band, image.statistics[0], &found)) return status;
    if (is_given) {
      give_statistics(band, &image.statistics[i]);
    } else if (is_wanted || has_new_pixels) {
      // When new pixels came and nobody asked for statistics, `found` is empty and the old ones
      // are dropped, as they describe pixels that may be gone. When neither holds, the band keeps
      // what it has.
      give_statistics(band, sample < found.size() ? &found[sample] : nullptr);
    }
    if (int32_t status = update_band(s, band)) return status;
  }
  return GXE_SUCCESS;
}

// Levels, statistics and objects of an image whose pixels stay.
int32_t change_properties(Session& s, const GX_RASTERATTR& image, int64_t column, int32_t raster) {
  const std::vector<BandPtr> bands = bands_of(s, column, raster);
  if (s.has_failed) return s.error_status;
  if (bands.empty()) return GXE_RASTER_NOT_FOUND;
  // Objects of the image go into its first band, and the colormap is checked there afterwards.
  // finish_image() then writes the bands back.
  give_objects(image, *bands[0]);
  if (image.colormap)
    if (int32_t status = check_colormap(s, *bands[0])) return status;
  for (const BandPtr& band : bands)
    if (int32_t status = image.max_level_set ? change_levels(s, image, *band) : GXE_SUCCESS)
      return status;
  return finish_image(s, image, bands, false);
}

// --- The raster itself --------------------------------------------------------------------------

void bind_object(Statement& row, int place, std::string_view bytes, bool is_there) {
  // The flag, not the length, tells whether there is an object: an empty one is still bound.
  if (is_there) row.bind_bytes(place, bytes);
}
int32_t store_objects(Session& s, const GX_RASTERATTR& image, int64_t column, int32_t raster) {
  Statement row = s.database.prepare(
      "UPDATE kob_rasters SET blob = ?, function_raster = ?, pixel_block = ? WHERE raster_id = ?");
  if (!row.ok()) return s.dbms_error();
  if (const GxRasterBlob* blob = image.raster_blob)
    bind_object(row, 1, {blob->getAddr(), blob->getLength()}, true);
  bind_object(row, 2, bytes_of(image.function_raster), image.function_raster);
  bind_object(row, 3, image.pixel_block ? bytes_of(image.pixel_block->serialize()) : "",
              image.pixel_block);
  row.bind(4, int64_t{raster});
  if (!row.run()) return s.dbms_error();
  // These stand in the place of an image. A function may lie over one.
  return image.raster_blob || image.pixel_block ? delete_bands(s, column, raster) : GXE_SUCCESS;
}

// The bands come as the client has read them: from the row's own raster, or from the one that it
// had in common with others. Those of another row stay as they are.
int32_t alter_bands(Session& s, const std::vector<GxRasterBand>& changes, int64_t column,
                    int32_t raster) {
  // `stored` are the bands to change, `read` those whose ids the client knows. They differ when
  // write_row() has copied a shared raster.
  const std::vector<BandPtr> stored = bands_of(s, column, raster);
  const int32_t shared = s.rasters.update.shared;
  const std::vector<BandPtr> read = bands_of(s, column, shared ? shared : raster);
  for (size_t i = 0; i < changes.size(); ++i) {
    GX_RASBANDINFO change = changes[i];
    const auto is_it = [&](const BandPtr& band) { return band->band_id == change.band_id; };
    // An id is turned into a position in `read`, which then picks the band in `stored`; so both
    // lists must have the same order. If the client read bands 21 and 22 and the copy has 31 and
    // 32, a change to 22 has place 1 and goes to 32. Without an id the position in the list of
    // changes counts. An unknown id gives the size of `read`, which the next check refuses.
    const size_t place = change.band_id ? std::ranges::find_if(read, is_it) - read.begin() : i;
    if (place >= stored.size()) return s.has_failed ? s.error_status : GXE_RASTER_BAND_NOT_FOUND;
    change.column_id = static_cast<int32_t>(column);
    change.band_id = stored[place]->band_id;
    if (int32_t status = alter_band(s, change)) return status;
  }
  return GXE_SUCCESS;
}

// Writes a row and finds the raster that it has: a new one, or that which an update changes.
int32_t write_row(Session& s, Cursor& cursor, const RasterColumn& column,
                  const std::function<int32_t()>& write, int32_t* raster, bool* is_change) {
  // The raster must exist before write() runs, because the row is written with its id.
  if (int32_t status = make_raster(s, column, raster)) return status;
  cursor.writing.raster = *raster;
  // Whatever an earlier row left here would be taken for the outcome of this one.
  s.rasters.update = {};
  if (int32_t status = write()) return status;
  if (s.rasters.update.rows > 1)
    return s.error(GXE_NOT_ALLOWED, kMisuse, u"pixels are stored for one row at a time");
  if (!cursor.inserts())
    if (int32_t status = note_raster_update(s)) return status;
  // Say the new raster is 12 and the row had 7. If 7 is kept, 12 is deleted and *raster becomes 7.
  // If 7 is shared, its content is copied to 12, which the row now has. With neither, 12 stays
  // empty and counts as a new image.
  const auto [rows, kept, shared] = s.rasters.update;
  *is_change = kept || shared;
  if (kept) return delete_raster(s, std::exchange(*raster, kept));
  // The row takes what is new, while others keep what is there.
  return shared ? copy_raster(s, shared, *raster) : GXE_SUCCESS;
}

// What came behind a row.
class RasterBehindRow {
 public:
  // Takes everything up to the pixels off the stream before anything can be refused, so that the
  // next command is found where it begins.
  RasterBehindRow(Session& s, Cursor& cursor) : s_(s), cursor_(cursor), column_(s.read<int32_t>()) {
    bool has_bands = false;
    s.pass(read_attributes, image_, &has_bands);
    // Checked before the number sets the size of a vector.
    if (image_.num_bands > kMostBands) s.check(GXE_NETWORK_IO);
    // Must come before the extent is replaced, since the choice depends on the extent as the
    // client sent it.
    follows_ = what_follows(image_, cursor.inserts(), has_bands);
    image_.extent = received_extent(image_);
    if (follows_ == Follows::kBands) changes_ = std::vector<GxRasterBand>(image_.num_bands);
    for (GxRasterBand& band : changes_) s.pass(kob::read_band, band);
  }

  int32_t store(const std::function<int32_t()>& write) {
    const auto column = find_raster_column(s_, column_);
    if (!column) return why_not_found(s_, GXE_RASTER_COLUMN_NOT_FOUND);
    int32_t raster = 0;
    bool is_change = false;
    if (int32_t status = write_row(s_, cursor_, *column, write, &raster, &is_change)) return status;
    if (follows_ == Follows::kBands) {
      // Changes to bands need an image that is already there; a raster just made has no bands.
      const int32_t status =
          is_change ? alter_bands(s_, changes_, column->id, raster) : GXE_RASTER_NOT_FOUND;
      return status ? status : change_properties(s_, image_, column->id, raster);
    }
    const bool is_whole = image_.raster_blob || image_.function_raster || image_.pixel_block;
    if (follows_ == Follows::kNothing && is_change && !is_whole)
      return change_properties(s_, image_, column->id, raster);
    // A new raster has no objects yet, so without any there is nothing to write for it.
    if (is_change || is_whole)
      if (int32_t status = store_objects(s_, image_, column->id, raster)) return status;
    if (follows_ == Follows::kPixels) return store_pixels(column->id, raster, is_change);
    return is_whole || !has_form(image_) ? GXE_SUCCESS : store_form(column->id, raster);
  }

  // Whoever refuses pixels has more to answer.
  bool refuses_pixels() const {
    // True as long as the client has not sent its last block, also when the failure came before
    // the transfer was made.
    return follows_ == Follows::kPixels && !(transfer_ && transfer_->has_ended());
  }

 private:
  int32_t store_pixels(int64_t column, int32_t raster, bool is_change) {
    // change_bands() sets this when the upper levels can stay; the pyramid is then renewed only
    // over the tiles that came.
    bool keeps_levels = false;
    const int32_t made = is_change
                             ? change_bands(s_, image_, column, raster, &bands_, &keeps_levels)
                             : make_bands(s_, image_, column, raster, &bands_);
    if (made) return made;
    // A member rather than a local, because refuses_pixels() asks it after store() has returned.
    transfer_ = std::make_unique<PixelTransfer>(s_, image_, bands_);
    if (const int32_t status = transfer_->run()) return status;
    return finish_image(s_, image_, bands_, true, keeps_levels ? &transfer_->changed() : nullptr);
  }

  // An image without pixels, to which others can be added.
  int32_t store_form(int64_t column, int32_t raster) {
    const int32_t status = make_bands(s_, image_, column, raster, &bands_);
    return status ? status : finish_image(s_, image_, bands_, false);
  }

  Session& s_;
  Cursor& cursor_;
  const int32_t column_;
  GxRasterAttr image_;
  Follows follows_ = Follows::kNothing;
  std::vector<GxRasterBand> changes_;
  std::vector<BandPtr> bands_;
  // Declared last, so that it goes before the image and the bands it refers to.
  std::unique_ptr<PixelTransfer> transfer_;
};

}  // namespace

int32_t take_row_with_raster(Session& s, Cursor& cursor, int32_t read,
                             const std::function<int32_t()>& write) {
  // Made even if `read` is already a failure, as the raster is on the stream all the same.
  RasterBehindRow raster(s, cursor);
  const auto store = [&] { return raster.store(write); };
  const int32_t status = read ? read : s.whole([&] { return with_rasters(s, store); });
  if (!raster.refuses_pixels()) {
    s.answer(status);
    return status;
  }
  // The client is still busy with pixels, so it gets the bare status in place of s.answer(), and
  // for an insert a second time. The caller gets the same status that was sent.
  s.write(as_answer(status));
  if (cursor.inserts()) s.write(as_answer(status));
  return as_answer(status);
}

int32_t write_row_with_blob(Session& s, Cursor& cursor, const GX_RASTERATTR& value,
                            const std::function<int32_t()>& write) {
  // Refused before the row is written. Whether the raster is new or changed does not matter later:
  // store_objects() removes the bands under a blob in both cases.
  if (!value.raster_blob) return GXE_INVALID_STREAM_OPERATION;
  const auto column = find_raster_column(s, cursor.raster_column());
  if (!column) return why_not_found(s, GXE_RASTER_COLUMN_NOT_FOUND);
  int32_t raster = 0;
  bool is_change = false;
  const int32_t status = write_row(s, cursor, *column, write, &raster, &is_change);
  return status ? status : store_objects(s, value, column->id, raster);
}

// --- Rows that are read -------------------------------------------------------------------------

namespace {

// What stands in the place of the bands, or over them.
void read_objects(const Statement& row, GX_RASTERATTR& value) {
  // The places 0 to 2 follow the SELECT in tell_raster(). A blob stands alone, so the others are
  // not looked at.
  if (!row.is_null(0)) {
    const std::string_view blob = row.bytes(0);
    value.raster_blob = new GxRasterBlob(blob.data(), static_cast<int32_t>(blob.size()));
    return;
  }
  if (!row.is_null(1)) {
    value.function_raster = new SerializedObject;
    value.function_raster->setObject(row.bytes(1).data(), row.bytes(1).size());
  }
  if (!row.is_null(2)) {
    const std::string_view block = row.bytes(2);
    value.pixel_block = new GxPixelBlock;
    // The block stays in its serialized form, as store_objects() has written it.
    memcpy(value.pixel_block->allocSerializedObject(block.size())->getObject(), block.data(),
           block.size());
  }
}

// The row owns what belongs to them then. False without memory.
bool give_bands(const std::vector<BandPtr>& bands, GX_RASTERATTR& value) {
  const auto count = static_cast<int32_t>(bands.size());
  // Room comes first: if it fails, the bands still own their objects.
  if (!make_band_room(value, count)) return false;
  value.num_bands = count;
  for (int32_t i = 0; i < count; ++i) {
    value.bands[i] = *bands[i];
    // Without this, the band and the value would both free the same objects.
    bands[i]->clearObjects();
  }
  return true;
}

}  // namespace

int32_t tell_raster(Session& s, int64_t column, int64_t raster, GX_RASTERATTR* value,
                    ToldImages& told) {
  empty_raster(*value);
  Statement row = ask_catalogue(
      s,
      "SELECT blob, function_raster, pixel_block FROM kob_rasters WHERE column_id = ? AND "
      "raster_id = ?");
  if (!row.ok() || !row.bind(1, column).bind(2, raster).step()) return s.heed(GXE_RASTER_NOT_FOUND);
  read_objects(row, *value);
  if (value->raster_blob) return GXE_SUCCESS;
  row.reset();
  const std::vector<BandPtr> bands = bands_of(s, column, raster);
  // An image may rightly have no bands, so the same query runs once more to tell it from a raster
  // deleted since the first look.
  const bool has_gone = bands.empty() && !row.step();  // in between
  if (int32_t status = s.heed(GXE_SUCCESS)) return status;
  if (has_gone) return GXE_RASTER_NOT_FOUND;
  // Lets a later query for tiles see whether the image is still the one told here.
  told.add(static_cast<int32_t>(raster), stamp_of(bands));
  return give_bands(bands, *value) ? GXE_SUCCESS : GXE_OUT_OF_SERVER_MEMORY;
}

// --- Ids in updates ------------------------------------------------------------------------------

namespace {

bool is_shared(Session& s, int64_t column_id, int64_t raster) {
  const auto column = find_raster_column(s, column_id);
  if (!column) return false;
  // OFFSET 1 passes over one match, so a result means that at least two rows name the raster,
  // without counting them all.
  Statement others = s.database.prepare("SELECT 1 FROM " + quoted_table(column->table) + " WHERE " +
                                        quoted(column->name) + " = ? LIMIT 1 OFFSET 1");
  return others.ok() && others.bind(1, raster).step();
}

}  // namespace

// Sets one of two fields for write_row(): `shared` when other rows need the former raster, which
// is then copied, else `kept`. True means that the row stays with its former id.
bool keeps_raster(Session& s, int64_t column_id, int64_t former) {
  const bool copies = is_shared(s, column_id, former);
  (copies ? s.rasters.update.shared : s.rasters.update.kept) = static_cast<int32_t>(former);
  return !copies;
}

}  // namespace kob::store
