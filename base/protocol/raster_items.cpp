// Rasters and lists of bands as items of their own.
#include <span>
#include <utility>
#include <vector>

#include "base/protocol/primitives.h"
#include "base/protocol/raster_objects.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/raster_value.h"
#include "base/protocol/release.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"
#include "base/raster/transforms.h"

using namespace kob;
using namespace kob::raster;
using namespace kob::raster_objects;

namespace {

// Releases from which bands travel with the objects they point to. write_all and read_all ask once
// per call and hand the answer down as with_objects, so a record and what follows it agree.
constexpr Since kBandObjects{101011, 89309};
// Over CMEM_END a peer without band objects gets only the first 288 bytes of the record, up to
// geodata_transform. The assertion stops a change of the struct that would move this border.
constexpr size_t kWithoutObjects = offsetof(GX_RASBANDINFO, geodata_transform);
static_assert(kWithoutObjects == 288);

// --- The objects behind a band ------------------------------------------------------------------

// A record whose pointers say which objects follow it.
GX_RASBANDINFO with_marks(const GX_RASBANDINFO& band) {
  GX_RASBANDINFO sent = band;
  if (!(band.band_flags & kHasColormap)) sent.colormap = nullptr;
  if (!(band.band_flags & kHasStatistics)) sent.statistics = nullptr;
  // A band lies by the one or the other. The peer takes the geodata transform first, so that one
  // stays behind when only the list is new.
  constexpr int32_t kNewTransforms = 0x8, kNewGeodataTransform = 0x20;
  // With both pointers and kHasTransforms set, an update_mask of 0x8 drops the geodata transform,
  // so the list goes; with 0x28, or with neither bit, the geodata transform stays and the test
  // below drops the list. At most one of the two is announced.
  const bool has_new_list = band.transforms && band.update_mask & kNewTransforms &&
                            !(band.update_mask & kNewGeodataTransform);
  if (has_new_list) sent.geodata_transform = nullptr;
  if (!(band.band_flags & kHasTransforms) || sent.geodata_transform) sent.transforms = nullptr;
  return sent;
}

// `sent` must come from with_marks, as the peer decides by its marks what to read. Nothing on the
// wire names an object, so the order here must stay that of read_objects. A value that can't be
// made flat throws an integer, which whole() turns into a status.
int32_t write_objects(CHANLSYS* channel, const GX_RASBANDINFO& sent) {
  Items f(channel, false);
  if (sent.colormap) put_object(f, flat(sent.colormap));
  if (sent.statistics) put_statistics(f, sent);
  if (sent.transforms) put_object(f, flat(sent.transforms));
  for (const SerializedObject* object :
       {sent.geodata_transform, sent.function_raster, sent.key_properties, sent.mvl_metadata,
        sent.compression_properties})
    if (object) put_object(f, *object);
  return f.status();
}

// `marks` is the band as it came, with pointers that lead nowhere.
int32_t read_objects(CHANLSYS* channel, const GX_RASBANDINFO& marks, GX_RASBANDINFO& band) {
  constexpr int64_t kMost = kLargestXdrItem;
  const bool is_client = channel->side != kServerSide;
  Items f(channel, true);
  // A mark only says whether to read; the object goes to the band's own pointer. After a failure
  // nothing more is read, and an object whose bytes didn't all come is not stored.
  const auto get = [&](const void* mark, auto*& owner) {
    if (mark && f.ok()) get_object(f, owner, kMost);
  };
  get(marks.colormap, band.colormap);
  unpack(band.colormap, is_client);
  if (marks.statistics && f.ok()) get_statistics(f, band, is_client, kMost);
  // Mirrors with_marks: a geodata transform displaces the list, so no list is waiting when that
  // mark is set.
  if (!marks.geodata_transform) get(marks.transforms, band.transforms);
  get(marks.geodata_transform, band.geodata_transform);
  get(marks.function_raster, band.function_raster);
  get(marks.key_properties, band.key_properties);
  get(marks.mvl_metadata, band.mvl_metadata);
  get(marks.compression_properties, band.compression_properties);
  return f.status();
}

// --- Bands --------------------------------------------------------------------------------------

void code_band(XdrFields& f, GX_RASBANDINFO& band, bool with_objects) {
  // One function serves both directions, which keeps writer and reader in step. Records without
  // objects end after the name; the others go on with update_mask and a 0 or 1 for each object,
  // which the reader gets as a pointer it must not follow.
  code_band_numbers(f, band);
  f.string(band.band_name);
  if (!with_objects) return;
  f(band.update_mask);
  code_mark(f, band.colormap);
  code_mark(f, band.statistics);
  code_mark(f, band.transforms);
  code_mark(f, band.mvl_metadata);
  code_mark(f, band.geodata_transform);
  code_mark(f, band.function_raster);
  code_mark(f, band.key_properties);
  code_mark(f, band.compression_properties);
  f(band.owner_field);
}

// Takes a band over but for what is the reader's own.
void take_over(GX_RASBANDINFO& band, const GX_RASBANDINFO& read) {
  // `read` holds marks, not objects, so they are forgotten in the copy before it is stored. The
  // band's old objects must be released before the assignment overwrites the pointers to them.
  GX_RASBANDINFO taken = read;
  memcpy(taken.tag, band.tag, sizeof taken.tag);
  taken.connection = band.connection;
  release_objects(band);
  forget_objects(taken);
  band = taken;
}

// Lists have their count in front.
int32_t write_bands(CHANLSYS* channel, std::span<const GX_RASBANDINFO> bands, bool counted,
                    bool with_objects) {
  // The two transports differ in order: XDR carries the count and all records first and then the
  // objects of each band, while CMEM_END carries each record with its objects right behind it.
  // read_bands has to follow the same order.
  auto count = static_cast<int32_t>(bands.size());
  return on_transport(
      channel,
      [&](XDR* xdr) {
        const auto fields = [&](XdrFields& f) {
          if (counted) f(count);
          for (const GX_RASBANDINFO& band : bands) {
            GX_RASBANDINFO sent = with_marks(band);
            code_band(f, sent, with_objects);
          }
        };
        int32_t status = write_xdr(xdr, fields, has_old_strings(channel));
        for (size_t i = 0; i < bands.size() && with_objects && status == GXE_SUCCESS; ++i)
          status = write_objects(channel, with_marks(bands[i]));
        return status;
      },
      [&](CMEM_END& end) {
        if (counted && !end.post(count)) return GXE_NETWORK_IO;
        for (const GX_RASBANDINFO& band : bands) {
          const GX_RASBANDINFO sent = with_marks(band);
          if (!end.post(&sent, with_objects ? sizeof sent : kWithoutObjects)) return GXE_NETWORK_IO;
          if (int32_t status = with_objects ? write_objects(channel, sent) : 0) return status;
        }
        return GXE_SUCCESS;
      });
}

int32_t read_bands(CHANLSYS* channel, std::span<GX_RASBANDINFO> room, bool counted, int32_t* count,
                   bool with_objects) {
  // With room for 3 bands, a count of 4 or of -1 is refused before a band is touched. Without a
  // count on the wire, *count must already hold the number, as read_band sets it to 1.
  const auto has_room = [&] { return *count >= 0 && size_t(*count) <= room.size(); };
  return on_transport(
      channel,
      [&](XDR* xdr) {
        // Records are decoded here first, so a failure among them leaves the caller's bands as
        // they were. The marks in it are needed again after take_over, to tell read_objects what
        // follows.
        std::vector<GX_RASBANDINFO> read;
        const auto fields = [&](XdrFields& f) {
          if (counted) f(*count);
          if (!f.ok() || !has_room()) return f.fail(GXE_FAILED);
          read.resize(*count);
          for (GX_RASBANDINFO& band : read) code_band(f, band, with_objects);
        };
        int32_t status = read_xdr(xdr, fields, has_old_strings(channel));
        for (size_t i = 0; i < read.size() && status == GXE_SUCCESS; ++i) {
          take_over(room[i], read[i]);
          if (with_objects) status = read_objects(channel, read[i], room[i]);
        }
        return status;
      },
      [&](CMEM_END& end) {
        if ((counted && !end.take(*count)) || !has_room()) return GXE_NETWORK_IO;
        for (GX_RASBANDINFO& band : room.first(*count)) {
          // Starts as a copy because without objects only 288 bytes arrive, and the fields behind
          // them keep the band's own values.
          GX_RASBANDINFO read = band;
          if (!end.take(&read, with_objects ? sizeof read : kWithoutObjects)) return GXE_NETWORK_IO;
          if (!with_objects) read.update_mask = 0;  // what it speaks of didn't come
          take_over(band, read);
          if (int32_t status = with_objects ? read_objects(channel, read, band) : 0) return status;
        }
        return GXE_SUCCESS;
      });
}

}  // namespace

namespace {

int32_t write_all(CHANLSYS* channel, std::span<GX_RASBANDINFO> bands, bool counted) {
  show_write(channel, counted ? Item::kRasterbandList : Item::kRasterband, bands.data(),
             static_cast<int64_t>(bands.size()));
  const bool with_objects = speaks(channel, kBandObjects);
  const int32_t status =
      whole(channel, [&] { return write_bands(channel, bands, counted, with_objects); });
  // A server gives its metadata away; an application's records stay whole.
  if (status == GXE_SUCCESS && with_objects && channel->side == kServerSide)
    for (GX_RASBANDINFO& band : bands) delete std::exchange(band.mvl_metadata, nullptr);
  return status;
}

int32_t read_all(CHANLSYS* channel, std::span<GX_RASBANDINFO> room, bool counted, int32_t* count) {
  const int32_t status = whole(channel, [&] {
    return read_bands(channel, room, counted, count, speaks(channel, kBandObjects));
  });
  // Some bands may have been taken over before the failure; a count of 0 tells the caller that
  // none of them is to be used.
  if (status != GXE_SUCCESS) *count = 0;
  show_read(channel, status, counted ? Item::kRasterbandList : Item::kRasterband, room.data(),
            *count);
  return status;
}

}  // namespace

int32_t CH_write_rasterband_list(CHANLSYS* channel, GX_RASBANDINFO* bands, int32_t count) {
  if (!speaks(channel, kScsuTexts)) return CH_write_rasterband_list_91(channel, bands, count);
  return write_all(channel, {bands, size_t(std::max(count, 0))}, true);
}
int32_t CH_read_rasterband_list(CHANLSYS* channel, GX_RASBANDINFO* bands, int32_t* count) {
  if (!speaks(channel, kScsuTexts)) return CH_read_rasterband_list_91(channel, bands, count);
  return read_all(channel, {bands, size_t(std::max(*count, 0))}, true, count);
}

int32_t kob::write_band(CHANLSYS* channel, GX_RASBANDINFO& band) {
  if (!speaks(channel, kScsuTexts)) return CH_write_rasterband_91(channel, &band);
  return write_all(channel, {&band, 1}, false);
}
int32_t kob::read_band(CHANLSYS* channel, GX_RASBANDINFO& band) {
  if (!speaks(channel, kScsuTexts)) return CH_read_rasterband_91(channel, &band);
  int32_t count = 1;
  return read_all(channel, {&band, 1}, false, &count);
}

// --- Rasters ------------------------------------------------------------------------------------

namespace {

enum { kFunctionRaster = -1, kPixelBlock = -2, kBlob = -3 };  // else the number of bands

// Takes the first form that is there and that the release allows: function raster, pixel block,
// blob, bands. Only a server sends the first two.
int32_t write_form(CHANLSYS* channel, const GX_RASTERATTR& raster) {
  const int32_t release = channel->release;
  Items f(channel, false);
  const auto mark = [&](int32_t value) { f(value); };
  if (channel->side == kServerSide && release >= 89310 && raster.function_raster) {
    mark(kFunctionRaster);
    put_object(f, *raster.function_raster);
    return f.status();
  }
  // A pixel block doesn't end the raster: with 3 bands the peer gets -2, the block, then 3 and the
  // list. The other two negative forms stand alone, hence their early returns.
  if (channel->side == kServerSide && release >= 89311 && raster.pixel_block) {
    mark(kPixelBlock);
    put_object(f, flat(raster.pixel_block));
  } else if (release >= 89315 && raster.raster_blob) {
    mark(kBlob);
    put_bytes(f, raster.raster_blob->getAddr(), raster.raster_blob->getLength());
    return f.status();
  }
  const int32_t count = raster.bands ? std::max(raster.num_bands, 0) : 0;
  mark(count);
  return f.ok() && count > 0 ? CH_write_rasterband_list(channel, raster.bands, count) : f.status();
}

int32_t read_form(CHANLSYS* channel, GX_RASTERATTR& raster) {
  constexpr int64_t kMost = kLargestXdrItem;
  const bool is_server = channel->side == kServerSide;
  const int32_t release = channel->release;
  Items f(channel, true);
  int32_t count = 0;
  f(count);
  if (count == kBlob && release >= (is_server ? 89315 : 105000)) {
    get_object(f, raster.raster_blob, kMost);
    return f.status();
  }
  if (count == kPixelBlock && release >= 102001) {
    get_object(f, raster.pixel_block, kMost);
    f(count);
    if (f.ok() && count < 0) return GXE_NETWORK_IO;
  }
  if (!f.ok()) return f.status();
  // Whatever negative number is left counts as a function raster from release 101012 on; for
  // earlier releases it is an error. A -3 or -2 that the tests above turned down for its release
  // ends up here too.
  if (count < 0) {
    if (release < 101012) return GXE_RASTER_BAND_OUT_OF_RANGE;
    get_object(f, raster.function_raster, kMost);
    return f.status();
  }
  if (count > kMostBands) return GXE_NETWORK_IO;
  if (!make_band_room(raster, count)) return kNoMemory;
  raster.num_bands = count;
  // num_bands is the room for the list and also takes the result, so a failure in read_all leaves
  // it at 0.
  return count > 0 ? CH_read_rasterband_list(channel, raster.bands, &raster.num_bands)
                   : GXE_SUCCESS;
}

}  // namespace

int32_t kob::write_raster(CHANLSYS* channel, const GX_RASTERATTR& raster) {
  // Must agree with read_raster: with a release before 89001 neither side moves anything here, and
  // an item sent all the same would be taken for the next one.
  if (channel->release < 89001) return GXE_SUCCESS;
  return whole(channel, [&] { return write_form(channel, raster); });
}

int32_t kob::read_raster(CHANLSYS* channel, GX_RASTERATTR& raster) {
  if (channel->release < 89001) {  // nothing comes, and the id that is there is of a row before
    free_raster(raster);
    return GXE_SUCCESS;
  }
  // get_object overwrites a pointer without deleting what it led to, so the raster has to be
  // emptied before read_form fills it.
  empty_raster(raster);
  return whole(channel, [&] { return read_form(channel, raster); });
}
