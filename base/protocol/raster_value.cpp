/*
 * Writes a row's raster into a block and reads it back, in the form that the peer's release knows.
 * form_of picks the form from the release and from what the raster holds; room_for_raster,
 * put_raster and drop_sent_objects all go by it, so they agree only when given the same release.
 * get_raster takes the parts in the order in which put_raster writes them, since only flags and
 * order tell them apart. A reader uses one record for row after row: it empties the bands but
 * keeps their array for the next.
 */
#include "base/protocol/raster_value.h"

#include <cstdlib>
#include <memory>
#include <span>

#include "base/protocol/native_fields.h"
#include "base/protocol/raster_objects.h"
#include "base/protocol/release.h"
#include "base/raster/attributes.h"
#include "base/raster/band.h"
#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"
#include "base/raster/statistics.h"
#include "base/raster/transforms.h"

namespace kob {

using namespace raster;
using namespace raster_objects;

namespace {

constexpr int32_t kBandSize = sizeof(GX_RASBANDINFO);

// Writers ask the number alone, on either side; readers know which side's it is.
constexpr Since kBands{89001, 89001}, kFunctionRasters{101012, 89310}, kPixelBlocks{102001, 89311},
    kBlobs{105000, 89315};

// The two ranges don't overlap, so the side needn't be known: 89312 and 103004 bring objects,
// while 89311, 90000 and 103003 don't.
bool carries_objects(int32_t release) {
  return release >= 103004 || (release >= 89312 && release <= 89999);
}

// An application's record may know their number and hold none.
std::span<GX_RASBANDINFO> bands_of(const GX_RASTERATTR& raster) {
  return {raster.bands, raster.bands ? size_t(std::max(raster.num_bands, 0)) : 0};
}

enum class Form { kNothing, kBlob, kFunctionRaster, kBands };
// The order decides when a raster holds several forms at once. Of a blob, a function raster and
// bands, release 89315 gets the blob, 89314 the function raster and 89309 the bands.
Form form_of(const GX_RASTERATTR& raster, int32_t release) {
  if (release < kBands.client) return Form::kNothing;
  if (release >= kBlobs.client && raster.raster_blob) return Form::kBlob;
  if (release >= kFunctionRasters.client && raster.function_raster) return Form::kFunctionRaster;
  return Form::kBands;
}

// A band's record without the flags of objects that it doesn't hold: readers go by the flags.
GX_RASBANDINFO as_sent(const GX_RASBANDINFO& band, int32_t index) {
  // The copy is shallow: its pointers lead to the caller's objects, so nothing may be released
  // through it. Flags are only cleared, never set, so an object whose flag is missing stays
  // behind.
  GX_RASBANDINFO sent = band;
  const auto check = [&](const void* object, int32_t flag) {
    if (!object) sent.band_flags &= ~flag;
  };
  check(band.statistics, kHasStatistics);
  // Readers look for nothing but statistics behind later bands, so the other flags can stay as
  // they are.
  if (index > 0) return sent;
  check(band.colormap, kHasColormap);
  check(band.geodata_transform, kHasGeodataTransform);
  check(band.transforms, kHasTransforms);
  check(band.function_raster, kIsFunctionRaster);
  check(band.key_properties, kHasKeyProperties);
  check(band.mvl_metadata, kHasMvlMetadata);
  return sent;
}

// Calls `visit` with the flat form of each object that travels behind a band, in their order.
template <class Visit>
void for_each_object(const GX_RASBANDINFO& sent, Visit&& visit) {
  // Needs a record from as_sent, since a flag that is set leads to its pointer being followed. The
  // two kinds of transform share one place: with both flags set only the geodata transform goes,
  // and get_objects chooses alike.
  if (sent.band_flags & kHasGeodataTransform) {
    visit(*sent.geodata_transform);
  } else if (sent.band_flags & kHasTransforms) {
    visit(flat(sent.transforms));
  }
  if (sent.band_flags & kIsFunctionRaster) visit(*sent.function_raster);
  if (sent.band_flags & kHasKeyProperties) visit(*sent.key_properties);
  if (sent.band_flags & kHasMvlMetadata) visit(*sent.mvl_metadata);
  // No flag tells of this one, so it is visited even when there is none. The argument is a
  // temporary that ends with the call; a visitor must not keep it.
  visit(sent.compression_properties ? *sent.compression_properties : SerializedObject());
}

}  // namespace

// --- Room ---------------------------------------------------------------------------------------

namespace {

// A request with 3 bins and 1 value to ignore gets 12 + 8 * (3 + 1) = 44 bytes, three words and
// then doubles. A negative number of bins counts as 0. The sum is made in 64 bits, so large counts
// don't overflow.
int64_t room_for_statistics(const GX_RASBANDINFO& band) {
  if (is_request(band))
    return 12 + 8 * (int64_t{std::max(band.statistics->getNumBins(), 0)} +
                     band.statistics->getNumIgnoreValues());
  const SerializedObject* object = band.statistics->serialize();
  return 8 + (object ? int64_t(object->getObjectLength()) : 0);
}

// Has the same conditions as put_band, so a part added there needs its room here. An object costs
// its length and 4 bytes to tell it.
int64_t room_for_objects(const GX_RASBANDINFO& band, int32_t index) {
  const GX_RASBANDINFO sent = as_sent(band, index);
  int64_t room = 0;
  const auto add = [&](const SerializedObject& object) { room += 4 + object.getObjectLength(); };
  if (index == 0 && sent.band_flags & kHasColormap) add(flat(sent.colormap));
  if (sent.band_flags & kHasStatistics) room += room_for_statistics(sent);
  if (index == 0) for_each_object(sent, add);
  return room;
}

}  // namespace

int64_t room_for_raster(const GX_RASTERATTR& raster, int32_t release) {
  switch (form_of(raster, release)) {
    case Form::kNothing:
      return 4;
    case Form::kBlob:
      return 8 + int64_t(raster.raster_blob->getLength());
    case Form::kFunctionRaster:
      return 8 + int64_t(raster.function_raster->getObjectLength());
    case Form::kBands:
      break;
  }
  const std::span bands = bands_of(raster);
  // For release 105000 these 8 bytes and the 8 added below hold three flags and the number of
  // bands.
  int64_t room = (release >= kFunctionRasters.client ? 8 : 4) + kBandSize * int64_t(bands.size());
  if (carries_objects(release)) {
    room += 8;
    for (const GX_RASBANDINFO& band : bands)
      room += room_for_objects(band, static_cast<int32_t>(&band - bands.data()));
  }
  if (raster.pixel_block && release >= kPixelBlocks.client)
    room += 4 + flat(raster.pixel_block).getObjectLength();
  return room;
}

// --- Into a row ---------------------------------------------------------------------------------

namespace {

// Serves both directions, so that the order of the fields is written down once.
template <class Fields>
void code_band(Fields& f, GX_RASBANDINFO& band) {
  code_band_numbers(f, band);
  constexpr int32_t kUnits = std::size(GX_RASBANDINFO{}.band_name);
  int32_t units = kUnits;
  f(units);
  // A writer sends kUnits itself and never fails here. For a reader another length would shift all
  // that follows.
  if (units != kUnits) return f.fail(kBadValue);
  for (WChar& unit : band.band_name) {
    auto word = static_cast<int16_t>(unit);
    f(word);
    if (f.reading()) unit = static_cast<WChar>(word);
  }
  // A peer's name may fill all units, so the last one is made the terminator.
  if (f.reading()) band.band_name[kUnits - 1] = 0;
}

template <class Fields>
void put_band(Fields& f, const GX_RASBANDINFO& band, int32_t index, bool with_objects) {
  GX_RASBANDINFO sent = with_objects ? as_sent(band, index) : band;
  code_band(f, sent);
  if (!with_objects) return;
  if (index == 0 && sent.band_flags & kHasColormap) put_object(f, flat(sent.colormap));
  if (sent.band_flags & kHasStatistics) put_statistics(f, sent);
  if (index == 0)
    for_each_object(sent, [&](const SerializedObject& object) { put_object(f, object); });
}

}  // namespace

// Leaves the raster untouched even on failure, so a value that doesn't fit can still go another
// way. A function raster becomes 0, 1, length, bytes for release 105000, but 1, length, bytes for
// 89310, which gets no word for a flag it doesn't know.
template <class Fields>
void put_raster(Fields& f, const GX_RASTERATTR& raster, int32_t release) {
  const Form form = form_of(raster, release);
  if (form == Form::kNothing) {
    int32_t word;
    memcpy(&word, raster.tag, sizeof word);
    return f(word);
  }
  const auto flag = [&](Since since, bool is_there) {
    int32_t word = is_there;
    if (release >= since.client) f(word);
    return release >= since.client && is_there;
  };
  if (flag(kBlobs, raster.raster_blob))
    return put_bytes(f, raster.raster_blob->getAddr(), raster.raster_blob->getLength());
  if (flag(kFunctionRasters, raster.function_raster)) return put_object(f, *raster.function_raster);
  if (flag(kPixelBlocks, raster.pixel_block)) put_object(f, flat(raster.pixel_block));
  const std::span bands = bands_of(raster);
  auto count = static_cast<int32_t>(bands.size());
  f(count);
  for (int32_t i = 0; i < count && f.ok(); ++i) put_band(f, bands[i], i, carries_objects(release));
}

// Belongs after a put_raster that succeeded. Forms of lower rank stay, so a raster that loses its
// blob here goes as a function raster or as bands next time.
void drop_sent_objects(GX_RASTERATTR& raster, int32_t release) {
  switch (form_of(raster, release)) {
    case Form::kNothing:
      return;
    case Form::kBlob:
      delete std::exchange(raster.raster_blob, nullptr);
      return;
    case Form::kFunctionRaster:
      delete std::exchange(raster.function_raster, nullptr);
      return;
    case Form::kBands:
      break;
  }
  if (!carries_objects(release)) return;
  const std::span bands = bands_of(raster);
  // Only the first band sent all of its objects; of the others just the statistics went.
  if (!bands.empty()) release_objects(bands.front());
  for (GX_RASBANDINFO& band : bands) delete std::exchange(band.statistics, nullptr);
}

// --- Out of a row -------------------------------------------------------------------------------

namespace {

// Without an array the word is an id and must not be taken for a room.
int32_t room_of(const GX_RASTERATTR& raster) {
  int32_t room;
  memcpy(&room, raster.tag, sizeof room);
  return raster.bands ? room : 0;
}

}  // namespace

void empty_raster(GX_RASTERATTR& raster) {
  release_objects(raster);
  // Goes by the room and not by num_bands, so that every record is zeroed for the next row.
  for (int32_t i = 0; i < room_of(raster); ++i) {
    release_objects(raster.bands[i]);
    raster.bands[i] = {};
  }
  raster.num_bands = 0;
}

// Allocates before it frees, so on failure the old array and its room stay as they were. Nothing
// is copied or released from the old records: without empty_raster first, their objects would be
// lost. With count 0 a missing array stays missing.
bool make_band_room(GX_RASTERATTR& raster, int32_t count) {
  if (count <= room_of(raster)) return true;
  auto* bands = static_cast<GX_RASBANDINFO*>(std::calloc(count, kBandSize));
  if (!bands) return false;
  std::free(raster.bands);
  raster.bands = bands;
  memcpy(raster.tag, &count, sizeof count);
  return true;
}

namespace {

template <class Fields>
void get_objects(Fields& f, GX_RASBANDINFO& band, int32_t index, bool is_client, int64_t most) {
  const auto has = [&](int32_t flag) { return f.ok() && band.band_flags & flag; };
  if (index == 0 && has(kHasColormap)) {
    get_object(f, band.colormap, most);
    unpack(band.colormap, is_client);
  }
  if (has(kHasStatistics)) get_statistics(f, band, is_client, most);
  if (index > 0) return;
  if (has(kHasGeodataTransform)) {
    get_object(f, band.geodata_transform, most);
  } else if (has(kHasTransforms)) {
    get_object(f, band.transforms, most);
  }
  if (has(kIsFunctionRaster)) get_object(f, band.function_raster, most);
  if (has(kHasKeyProperties)) get_object(f, band.key_properties, most);
  if (has(kHasMvlMetadata)) get_object(f, band.mvl_metadata, most);
  int32_t length = 0;
  f(length);
  if (length != 0) get_bytes(f, band.compression_properties, length, most);
}

}  // namespace

template <class Fields>
void get_raster(Fields& f, GX_RASTERATTR& raster, uint32_t side, int32_t release, int64_t most) {
  if (!kBands.reached(side, release)) {
    // An id would pass for the room if the array stayed, so all is freed before the word is
    // stored.
    free_raster(raster);
    int32_t id = 0;
    f(id);
    memcpy(raster.tag, &id, sizeof id);
    return;
  }
  empty_raster(raster);  // of what the row before it had
  const auto flag = [&](Since since) {
    int32_t word = 0;
    if (since.reached(side, release)) f(word);
    return f.ok() && word == 1;
  };
  if (flag(kBlobs)) return get_object(f, raster.raster_blob, most);
  if (flag(kFunctionRasters)) return get_object(f, raster.function_raster, most);
  if (flag(kPixelBlocks)) get_object(f, raster.pixel_block, most);
  int32_t count = 0;
  f(count);
  if (!f.ok()) return;
  constexpr int32_t kShortestBand = 200;
  // Keeps a wrong count from asking for much memory: when most is 10000, 50 bands pass and 51 fail
  // before the allocation.
  if (count < 0 || count > most / kShortestBand) return f.fail(kBadValue);
  if (!make_band_room(raster, count)) return f.fail(kNoMemory);
  // If a record fails below, those behind it are still zeroed, by calloc or by empty_raster, and
  // can be released as usual.
  raster.num_bands = count;
  for (int32_t i = 0; i < count && f.ok(); ++i) {
    code_band(f, raster.bands[i]);
    if (carries_objects(release)) get_objects(f, raster.bands[i], i, side != kServerSide, most);
  }
}

int32_t id_of_fetched(const GX_RASTERATTR& raster) {
  // After a blob or a function raster the array may remain from earlier rows, but num_bands is 0,
  // and so is the id.
  if (raster.bands) return raster.num_bands > 0 ? raster.bands[0].raster_id : 0;
  int32_t id;
  memcpy(&id, raster.tag, sizeof id);
  return id;
}

void free_raster(GX_RASTERATTR& raster) {
  // Comes first, because it needs both the array and the room in the tag.
  empty_raster(raster);
  std::free(raster.bands);
  std::free(raster.band_pointers);
  raster.bands = nullptr;
  raster.band_pointers = nullptr;
  memset(raster.tag, 0, sizeof raster.tag);
}

// The templates are defined here alone, so another type of fields needs its own lines.
template void put_raster(NativeWriter&, const GX_RASTERATTR&, int32_t);
template void put_raster(XdrFields&, const GX_RASTERATTR&, int32_t);
template void get_raster(NativeReader&, GX_RASTERATTR&, uint32_t, int32_t, int64_t);
template void get_raster(XdrFields&, GX_RASTERATTR&, uint32_t, int32_t, int64_t);

}  // namespace kob
