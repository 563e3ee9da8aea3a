// Rasters in rows: checked, sent behind their row, and copied out of a fetched one.
#include "client/raster/stream_raster.h"

#include <chrono>
#include <thread>

#include "base/codec/pixel_word.h"
#include "base/protocol/raster_buffer.h"
#include "base/protocol/raster_objects.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/raster_value.h"
#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"
#include "base/raster/transforms.h"
#include "base/system/narrow_output.h"
#include "client/raster/attributes.h"
#include "client/raster/band_info.h"
#include "client/raster/cell_extent.h"
#include "client/raster/record_checks.h"
#include "client/raster/tile_sender.h"
#include "client/stream/raster_rows.h"
#include "client/trace/traced.h"
#include "kob/raster_stream.h"

using namespace kob;
using namespace kob::raster;

using Attr = GX_RASTERATTR;

// Makes the stream's raster state on first use and hands out the same one afterwards, so the
// buffer size counts only at that first call. check_raster() calls this before the row is sent,
// when a size below 1 can still be refused without leaving the server half a message.
int32_t kob::raster::open_raster(Stream& stream, Request& r, StreamRaster** state) {
  if (!stream.raster) {
    if (stream.raster_buffer_size < 1) return GXE_RASTER_BUFFER_TOO_SMALL;
    stream.raster = std::make_unique<StreamRaster>(stream.raster_buffer_size, r.channel());
  }
  *state = static_cast<StreamRaster*>(stream.raster.get());
  return GXE_SUCCESS;
}

// The id told for the column wins over that of the first band. 0 means that neither is known.
int32_t kob::raster::column_of(const Stream& stream, int16_t column, const Attr& raster) {
  if (const int32_t told = stream.columns[column].raster_column_id; told > 0) return told;
  return raster.bands && raster.num_bands > 0 ? raster.bands[0].column_id : 0;
}

// Passes the status through and leaves its text in the stream's error. A text "Failed" with number
// 5 becomes "Failed (5)"; number 0 adds nothing, and a failure without text leaves err_msg2
// untouched.
int32_t kob::raster::refuse(Stream& stream, const TransferFailure& failure) {
  if (failure.text.empty()) return failure.status;
  const std::string number = failure.number ? " (" + std::to_string(failure.number) + ")" : "";
  put(stream.error.err_msg2, *widen(failure.text + number));
  return failure.status;
}

namespace {

int32_t refuse(Stream& stream, int32_t status, const char* text) {
  return kob::raster::refuse(stream, {status, text});
}

// --- Checks before a row goes out ---------------------------------------------------------------

enum { kJpeg = 2, kJpeg2000 = 3, kJpegForOld = 7 };
constexpr int32_t kTakesMetadata = 94000;

bool has_source(const Attr& image) {
  return image.callback || image.block_callback;
}
// As the server decides it, from the record that it gets.
bool has_no_pixels(const Attr& image) {
  // Judges sent_extent(), the same extent that send_attributes() puts in the record. With another
  // one the two sides could disagree on whether pixels follow.
  return !has_source(image) ||
         (is_cell_with_pixels(image) && !GxEnvelope(sent_extent(image)).isEmpty());
}
bool is_8_bit(int32_t type) {
  return type == GX_PIXEL_UINT8 || type == GX_PIXEL_INT8;
}

// Gives null when the compression will do. The low 16 bits hold the kind and the high 16 the
// quality, so 75 << 16 | 2 is JPEG with quality 75.
const char* why_not_compressed(const Attr& image) {
  const int32_t kind = image.compression & 0xFFFF, type = image.pixel_type;
  const bool has_16_bits = type == GX_PIXEL_UINT16 || type == GX_PIXEL_INT16;
  if (kind == kJpeg && (image.colormap || !is_8_bit(type)))
    return "JPEG compression not supported for this data source.";
  // Unlike JPEG, this kind also takes 16-bit pixels.
  if (kind == kJpeg2000 && (image.colormap || !(is_8_bit(type) || has_16_bits)))
    return "JP2 compression not supported for this data source.";
  // The codec would refuse them in the middle of the pixels. Below 0 is a bit rate.
  const int32_t quality = image.compression >> 16;
  return kind == kJpeg && (quality < 0 || quality > 100) ? "Invalid JPEG quality." : nullptr;
}

const char* why_no_pyramid(const Attr& image) {
  const bool is_none = image.interpolation == GX_INTERPOLATION_NONE;
  // No levels and no interpolation must come together: 3 levels with NONE are refused, and so are
  // 0 levels with NEAREST.
  if (image.max_level_set && (image.max_level == 0) != is_none) return "Invalid resampling type.";
  if (!image.colormap) return nullptr;
  if (image.num_bands != 1) return "No colormap support for multiband raster.";
  // Pixels with a colormap are indexes. Blending the neighbours 10 and 20 would give entry 15,
  // whose colour may have nothing to do with either.
  return image.max_level != 0 && image.interpolation != GX_INTERPOLATION_NEAREST
             ? "Must use NN resampling if colormap is present."
             : nullptr;
}

// Sizes of 0 are those that the raster has already.
bool fits_tiles(const Attr& image) {
  // The shift binds tighter than the mask, so this takes the two bits that start at
  // kStoredInterleaveAt.
  const int32_t stored_interleave = image.flags >> kStoredInterleaveAt & 3;
  return image.tile_width == 0 || image.tile_height == 0 ||
         tile_size(image.pixel_type << 16 | stored_interleave << 8, image.tile_width,
                   image.tile_height) > 0;
}

// Does the record say all that its kind of change needs?
bool is_whole(const Stream& stream, const Attr& image) {
  // Tells by the kind of change which fields must be filled. The branches go from the narrowest
  // case to the widest and each returns, so their order matters.
  const bool has_image = image.band_width >= 1 && image.band_height >= 1 && image.pixel_type != 0 &&
                         image.num_bands >= 1;
  const bool has_tiles = image.tile_width >= 1 && image.tile_height >= 1;
  // An insert without a callback may be bare. With one it needs size, pixel type, bands and tiles,
  // since there is no stored raster to take them from.
  if (stream.operation == kInsertRow) return !has_source(image) || (has_image && has_tiles);
  if (!image.import_mode && image.num_bands >= 1 && image.bands)  // only its bands change
    return image.band_width < 1 && image.band_height < 1 && !has_source(image) &&
           !image.mosaic_mode;
  const bool may_keep_tiles = image.tile_width >= 0 && image.tile_height >= 0;
  // A change of the pyramid alone needs no image. With pixels, tile sizes of 0 pass only for a
  // mosaic.
  if (image.max_level_set)
    return !has_source(image) || (has_image && may_keep_tiles &&
                                  (image.mosaic_mode || (image.tile_width && image.tile_height)));
  constexpr int32_t kObjects = kNewMetadata | kNewGeodataTransform | kNewKeyProperties;
  // Any other update must bring at least one thing to change, so an empty record is refused.
  return image.update_mask & kObjects || image.function_raster || image.statistics ||
         (has_image && may_keep_tiles);
}

const char* why_not_imported(const Stream& stream, const Attr& image) {
  if (!image.import_mode) return nullptr;
  if (image.mosaic_mode) return "Mosaic operation not supported when in import mode.";
  // Import mode goes only with operations that write rows.
  const bool writes = stream.operation == kInsertRow || stream.operation == kUpdateRow ||
                      stream.operation == kUpdateTable;
  return writes ? nullptr : "Invalid stream operation for import mode.";
}

// Gives the first reason against the record. Nothing has been sent yet, so a refusal here costs
// only the row.
int32_t check_image(Stream& stream, Request& r, const Attr& image) {
  const auto invalid = [&](const char* text) {
    return refuse(stream, GXE_INVALID_COLUMN_VALUE, text);
  };
  if (stream.buffered_write && !image.raster_blob)
    return refuse(stream, GXE_INVALID_STREAM_OPERATION, "Buffered writes are not allowed.");
  // Stands before the early way out below, so the limit holds for those records too.
  if (image.num_bands > kMostBands) return invalid("More bands than a raster can have.");
  // Such a record brings its content without a callback, so the rules on pyramids, tiles and
  // compression do not apply.
  if (!has_source(image) && (image.function_raster || image.pixel_block || image.raster_blob))
    return GXE_SUCCESS;
  if (const char* why = why_no_pyramid(image)) return invalid(why);
  // A change that only sets the pyramid has no size, and its compression is then not looked at.
  const bool has_pixels = !image.max_level_set || image.band_width >= 1 || image.band_height >= 1;
  if (const char* why = has_pixels ? why_not_compressed(image) : nullptr) return invalid(why);
  if (const char* why = why_not_imported(stream, image)) return invalid(why);
  // Servers before release 90000 cannot take this kind of mosaic, and needs() gives the status
  // that says so.
  if (image.mosaic_mode == GX_MOSAIC_DELETE)
    if (int32_t status = r.needs(90000)) return status;
  if (image.mosaic_mode && image.flags & kImageOriginSet) return GXE_IMAGE_ORIGIN_FIXED;
  if (!is_whole(stream, image)) return invalid("Invalid raster attribute object.");
  if (stream.operation == kInsertRow && image.connection && !has_source(image))
    return invalid("An image that was read has no pixels to store: give it a callback.");
  return fits_tiles(image) ? GXE_SUCCESS : GXE_INVALID_PARAMETER;
}

// Old servers tell the bands of an image without pixels, too, and some wait for a block of none.
constexpr int32_t kTellsOnlyForPixels = 101012, kWaitsForNothing = 101000;

// Both the check and the sending ask this. The state that send_pixels() needs is therefore opened
// before the row goes out.
bool hears_of_bands(const Request& r, const Attr& image) {
  return !has_no_pixels(image) || r.needs(kTellsOnlyForPixels);
}

// All that goes with the row is made flat before the first byte goes out.
int32_t check_objects(const Attr& image) {
  // send_old_attributes() takes a null result for no colormap at all, so a colormap that cannot be
  // serialized has to be stopped here.
  if (image.colormap && !image.colormap->serialize()) return GXE_INVALID_COLORMAP;
  // The count alone does not prove that there are bands, hence the test of the pointer.
  for (int32_t i = 0; image.bands && i < image.num_bands; ++i) {
    if (int32_t status = check_bin_function(image.bands[i])) return status;
    if (int32_t status = check_flat_forms(image.bands[i])) return status;
  }
  return GXE_SUCCESS;
}

// The value of a row. One that was read keeps what its getters have found out about the pixels,
// which says nothing of a change without any.
Attr value_of(const Stream& stream, int16_t column) {
  // Works on a copy, so the caller's record keeps its fields.
  Attr image = *static_cast<const Attr*>(stream.row.values[column]);
  if (!image.connection || has_source(image)) return image;
  // A raster read as 512 x 512 and written back without a callback becomes 0 x 0. On an update
  // that lets is_whole() accept it as a change of its bands, and send_behind_row() then sends just
  // those.
  image.band_width = image.band_height = image.compression = 0;
  if (!image.max_level_set) image.max_level = image.interpolation = 0;
  return image;
}

// Runs for a column before its row is sent. The record itself is checked first, because value_of()
// reads its fields.
int32_t check_raster(Stream& stream, Request& r, int16_t column) {
  if (int32_t status = check(static_cast<const Attr*>(stream.row.values[column]))) return status;
  const Attr image = value_of(stream, column);
  if (int32_t status = check_image(stream, r, image)) return status;
  if (int32_t status = check_objects(image)) return status;
  // Refused here because send_old_attributes() would leave the metadata out without a word for
  // servers before 94000.
  if (image.metadata_length > 0 && r.needs(kTakesMetadata))
    return refuse(stream, GXE_RELEASE_UNSUPPORTED, "Invalid raster attribute object.");
  StreamRaster* state = nullptr;
  return hears_of_bands(r, image) ? open_raster(stream, r, &state) : GXE_SUCCESS;
}

// --- Behind the row -----------------------------------------------------------------------------

// Whoever reads from this connection in a callback would write between two tiles.
class InTransfer {
 public:
  // Sets the flag for as long as the guard lives. The destructor clears it on early returns and
  // exceptions too.
  explicit InTransfer(Connection& connection) : connection_(connection) {
    connection_.is_in_transfer = true;
  }
  ~InTransfer() { connection_.is_in_transfer = false; }

 private:
  Connection& connection_;
};

using Bands = std::unique_ptr<GxRasterBand[]>;
constexpr int32_t kSharesJpegTables = 92000;

// The bands that the raster has on the server by now. A number below 1 is why it takes no pixels.
int32_t read_band_list(Stream& stream, Request& r, Bands* bands, int32_t* count) {
  // The count comes from the server and sizes the allocation below, so one above kMostBands is
  // treated as a broken channel.
  if (CH_read_long(r.channel(), count) || *count > kMostBands) return r.lose();
  if (*count < 1) return GXE_SUCCESS;
  *bands = std::make_unique<GxRasterBand[]>(*count);
  // Goes in as the room in the array and comes back as the number read. Any difference means that
  // the two sides are out of step.
  int32_t read = *count;
  if (CH_read_rasterband_list(r.channel(), bands->get(), &read) || read != *count) return r.lose();
  // The id that last_inserted() hands out later.
  stream.last_raster_id = (*bands)[0].raster_id;
  // Only for servers before 92000. The mask clears bits 10 to 15, where the kind of compression
  // lies: 2 << 10, or 2048, becomes 7 << 10, or 7168, and the other bits stay.
  for (int32_t i = 0; i < *count && r.needs(kSharesJpegTables); ++i) {
    int32_t& types = (*bands)[i].band_types;
    if (PixelWord(types).compression() == kJpeg) types = (types & ~(63 << 10)) | kJpegForOld << 10;
  }
  return GXE_SUCCESS;
}

// A failure that only ends the transfer.
int32_t send_image(const Attr& image, std::span<const GX_RASBANDINFO> bands, Stream& stream,
                   GxRasterBuffer& buffer, BlockExchange& exchange) {
  int32_t status = GXE_SUCCESS;
  // The source runs the user's callback, which may throw. The exception becomes a status, so that
  // exchange.end() is reached in either case and can close the transfer with it.
  try {
    const auto source = make_tile_source(image, bands);
    // For GX_MOSAIC_DELETE the empty tiles are sent as well.
    const bool skips_empty = image.mosaic_mode != GX_MOSAIC_DELETE;
    send_tiles(*source, bands[0], image.compression >> 16, skips_empty, buffer, exchange);
  } catch (...) {
    status = kob::raster::refuse(stream, failure_of_exception());
  }
  return exchange.end(status);
}

int32_t send_pixels(Stream& stream, Request& r, const Attr& image) {
  StreamRaster* state = nullptr;
  if (int32_t status = open_raster(stream, r, &state)) return status;  // never: it was made before
  // The buffer is kept from row to row and may still hold something of the last one.
  RB_reset(&state->buffer);
  BlockExchange exchange(r.channel(), state->buffer, stream.operation == kInsertRow);
  Bands bands;
  int32_t count = 0;
  if (int32_t status = read_band_list(stream, r, &bands, &count)) return status;
  // A count below 0 is the server's reason for taking no pixels. It is passed to the exchange and
  // becomes the status of the row. A count of 0 ends the transfer quietly.
  if (count < 0) exchange.refuse(count);
  if (count < 1) return count;
  // A server of release 100500 still waits for the end of a transfer without tiles, so it gets
  // one. From 101000 on nothing more is sent.
  if (has_no_pixels(image)) return r.needs(kWaitsForNothing) ? exchange.end(GXE_SUCCESS) : 0;
  const GX_RASBANDINFO* first = bands.get();
  return send_image(image, {first, size_t(count)}, stream, state->buffer, exchange);
}

int32_t send_bands(Request& r, const Attr& image) {
  for (int32_t i = 0; image.bands && i < image.num_bands; ++i)
    if (write_band_change(r.channel(), image.bands[i], r.connection().release.release))
      return r.lose();
  // The changes of all bands go out together with this one flush.
  return CH_flush(r.channel()) ? r.lose() : GXE_SUCCESS;
}

// The colormap and the metadata go behind the record. Some servers answer before the latter.
int32_t send_old_attributes(Stream& stream, Request& r, const Attr& image) {
  CHANLSYS* channel = r.channel();
  // A copy, because the length of the colormap is known only once it is serialized, and the record
  // that announces it goes first.
  Attr sent = image;
  const SerializedObject* colormap = image.colormap ? image.colormap->serialize() : nullptr;
  sent.colormap_length = colormap ? static_cast<int32_t>(colormap->getLength()) : 0;
  if (write_old_attributes(channel, sent)) return r.lose();
  if (colormap && CH_write_block(channel, colormap->getAddr(), sent.colormap_length))
    return r.lose();
  // Servers before 92000 answer at this point. On an insert a failure is followed by a second
  // number, which must be read although nobody uses it, or the next reader would take it for its
  // own answer.
  if (r.needs(kSharesJpegTables)) {
    int32_t status = 0, ignored = 0;
    if (CH_read_long(channel, &status)) return r.lose();
    if (status && stream.operation == kInsertRow && CH_read_long(channel, &ignored))
      return r.lose();
    return status;
  }
  // The length in the record has announced these bytes, so they follow at once.
  const bool has_metadata = image.metadata_length > 0 && !r.needs(kTakesMetadata);
  return has_metadata && CH_write_block(channel, image.metadata, image.metadata_length)
             ? r.lose()
             : GXE_SUCCESS;
}

int32_t send_attributes(Stream& stream, Request& r, const Attr& image) {
  Attr sent = image;
  sent.extent = sent_extent(image);
  // Servers before kTakesObjects get the older form of the record. The extent is replaced before
  // the choice, so both forms carry the same one.
  if (r.needs(kTakesObjects)) return send_old_attributes(stream, r, sent);
  return write_attributes(r.channel(), sent) ? r.lose() : GXE_SUCCESS;
}

// Sends the column id, the record and then either the bands or the pixels, in the order that the
// server reads them. The value is taken through value_of() again, so it is the same one that was
// checked.
int32_t send_behind_row(Stream& stream, Request& r, int16_t column) {
  const Attr image = value_of(stream, column);
  const InTransfer guard(r.connection());
  try {
    if (CH_write_long(r.channel(), stream.columns[column].raster_column_id)) return r.lose();
    if (int32_t status = send_attributes(stream, r, image)) return status;
    if (CH_flush(r.channel())) return r.lose();
    // An update without a size has no pixels, and only its bands follow. An insert never goes this
    // way, even when its size is 0.
    if (stream.operation != kInsertRow && !image.band_width && !image.band_height)
      return send_bands(r, image);
    return hears_of_bands(r, image) ? send_pixels(stream, r, image) : GXE_SUCCESS;
  } catch (int) {
    return r.lose();  // the channel
  }
}

int32_t send_raster(Stream& stream, Request& r, int16_t column) {
  const int32_t status = send_behind_row(stream, r, column);
  // A server that was told of the user's end may need a moment before it takes the next command.
  if (status == GXE_STREAM_FINISHED) std::this_thread::sleep_for(std::chrono::seconds(2));
  return status;
}

// --- Out of a fetched row -----------------------------------------------------------------------

int32_t copy_raster(Stream& stream, int16_t column, Attr* target) {
  if (int32_t status = check(target)) return status;
  const auto& source = *static_cast<const Attr*>(stream.row.buffers[column]);
  const int32_t column_id = column_of(stream, column, source);
  // Drops what the target held from an earlier row. If copying the bands fails below, it stays
  // cleared and not half filled.
  GXS_rasterattr_clear(target);
  // Also without bands there may be room for them, from a row before.
  const bool has_bands = source.num_bands > 0 && source.bands;
  // Copies, so that the row can be asked again.
  if (source.raster_blob) {
    target->raster_blob = new GxRasterBlob(*source.raster_blob);
  } else if (source.function_raster && !has_bands) {
    target->function_raster = new SerializedObject(*source.function_raster);
  } else if (has_bands) {
    // Owns the copies until they are complete. give_to() then hands them to the target, so a
    // failure in between leaves it none.
    BandArrays bands;
    if (int32_t status =
            copy_bands(source.bands, source.num_bands, column_id, stream.connection, bands))
      return status;
    bands.give_to(*target);
    // The first band names the raster, except beside a block of pixels, where the id is 0.
    target->raster_id = source.pixel_block ? 0 : source.bands[0].raster_id;
  } else {
    target->raster_id = id_of_fetched(source);
  }
  // Copied next to whatever was chosen above, not instead of it.
  if (source.pixel_block) target->pixel_block = new GxPixelBlock(*source.pixel_block);
  raster_objects::unpack(target->pixel_block, true);
  // Set when the row brought content of its own and not only ids and bands.
  target->refreshed = source.raster_blob || source.function_raster || source.pixel_block;
  target->column_id = column_id;
  target->connection = stream.connection;
  return GXE_SUCCESS;
}

// Order matters: the check before a row, the sending behind it, the copy out of a fetched one.
constexpr RasterRows kRows{check_raster, send_raster, copy_raster};
// The comma expression sets the hook while this file's globals are initialized. The bool exists
// only to carry it.
[[maybe_unused]] const bool rows_are_set = (raster_rows = &kRows, true);

// --- The flat interface -------------------------------------------------------------------------

int32_t get_raster(GX_STREAM* handle, int16_t column, Attr* target) {
  return stream_call(handle, [&](Stream& stream, Request& r) {
    // The target is checked before the state of the stream, so a bad one is reported even when no
    // row has been fetched.
    if (int32_t status = target ? check(target) : GXE_NULL_POINTER) return status;
    if (stream.status != kFetch) return GXE_OUT_OF_SEQUENCE;
    if (column < 1 || column > stream.row.num_columns) return GXE_INVALID_PARAMETER;
    // Callers count columns from 1 and the arrays from 0: column 1 is index 0.
    const auto index = static_cast<int16_t>(column - 1);
    if (stream.definition(index).kob_type != GX_RASTER_TYPE) return GXE_WRONG_COLUMN_TYPE;
    // The values of a bound column go to the caller's variable, so it cannot be asked for here as
    // well.
    if (stream.columns[index].bind == StreamColumn::kBound) return GXE_TYPE_MISMATCH;
    if (int32_t status = check_value(stream, index)) return status;
    // Servers before 90000 send no bands with the row. The target then gets ids and the
    // connection, and its other fields stay as the clear left them.
    if (r.needs(90000)) {  // only the id travels in a row
      const auto& source = *static_cast<const Attr*>(stream.row.buffers[index]);
      GXS_rasterattr_clear(target);
      target->raster_id = id_of_fetched(source);
      target->column_id = stream.columns[index].raster_column_id;
      target->connection = stream.connection;
      return GXE_SUCCESS;
    }
    return copy_raster(stream, index, target);
  });
}

int32_t last_inserted(GX_STREAM* handle, int32_t* id) {
  if (!id) return GXE_NULL_POINTER;
  return stream_call(handle, [&](Stream& stream, Request&) {
    // The id can be asked for only while an insert is being set up or has been executed.
    if (stream.status != kInitialize && stream.status != kExecute) return GXE_OUT_OF_SEQUENCE;
    if (stream.operation != kInsertRow) return GXE_INVALID_STREAM_OPERATION;
    const auto is_raster = [](const GX_COLUMN_DEF& c) { return c.kob_type == GX_RASTER_TYPE; };
    const std::span columns(stream.row.columns, static_cast<size_t>(stream.row.num_columns));
    // Without a raster among the columns no id could ever come, which is told apart from one that
    // has not come yet.
    if (std::ranges::none_of(columns, is_raster)) return GXE_NOT_ALLOWED;
    // No id so far: after execution this is GXE_NOT_ALLOWED, before it GXE_OUT_OF_SEQUENCE.
    if (stream.last_raster_id < 1)
      return stream.status == kExecute ? GXE_NOT_ALLOWED : GXE_OUT_OF_SEQUENCE;
    *id = stream.last_raster_id;
    return GXE_SUCCESS;
  });
}

}  // namespace

int32_t GX_stream_get_raster(GX_STREAM* stream, int16_t column, GX_RASTERATTR* raster_ptr) {
  return TRACED(get_raster(stream, column, raster_ptr), ADR(stream), IN(column), OUT(raster_ptr));
}
int32_t GX_stream_last_inserted_raster_id(GX_STREAM* stream, int32_t* raster_id) {
  return TRACED(last_inserted(stream, raster_id), ADR(stream), OUT(raster_id));
}
