/*
 * Turns raster values into their bytes in a row and back, for peers whose release decides which
 * parts travel. form_of() settles whether a blob, a function raster or a list of bands goes out;
 * counting the room, writing, and dropping after the send all ask it, so that they agree. Band
 * flags say which objects follow, and as_sent() first clears those of missing objects. The reading
 * side empties the record, takes the parts in the same order and keeps the array of bands for the
 * next row.
 */
#include "client/protocol/raster_value.h"

#include <cstdlib>
#include <memory>
#include <span>

#include "client/protocol/native_fields.h"
#include "client/protocol/release.h"
#include "raster/data/attributes.h"
#include "raster/data/band.h"
#include "raster/data/colormap.h"
#include "raster/data/pixel_block.h"
#include "raster/data/statistics.h"
#include "raster/data/transforms.h"

namespace kob {

using namespace raster;

namespace {

constexpr int32_t kBadValue = GXE_NETWORK_IO;
constexpr int32_t kBandSize = sizeof(GX_RASBANDINFO);

// Writers ask the number alone, on either side; readers know which side's it is.
constexpr Since kBands{89001, 89001}, kFunctionRasters{101012, 89310}, kPixelBlocks{102001, 89311},
    kBlobs{105000, 89315};

// Two ranges qualify: 89312 to 89999, and 103004 on; 90000 and 103003 don't. Writer and reader
// must agree on it, or the next band's numbers would be read as a length.
bool carries_objects(int32_t release) {
  return release >= 103004 || (release >= 89312 && release <= 89999);
}

// An application's record may know their number and hold none.
std::span<GX_RASBANDINFO> bands_of(const GX_RASTERATTR& raster) {
  return {raster.bands, raster.bands ? size_t(std::max(raster.num_bands, 0)) : 0};
}

enum class Form { kNothing, kBlob, kFunctionRaster, kBands };
// The order of the tests is the precedence: a record with both a blob and a function raster goes
// out as a blob to a peer that knows blobs, else as a function raster.
Form form_of(const GX_RASTERATTR& raster, int32_t release) {
  if (release < kBands.client) return Form::kNothing;
  if (release >= kBlobs.client && raster.raster_blob) return Form::kBlob;
  if (release >= kFunctionRasters.client && raster.function_raster) return Form::kFunctionRaster;
  return Form::kBands;
}

// The flat form of a value whose bytes the peer waits for.
template <class Value>
const SerializedObject& flat(Value* value) {
  // A missing flat form can't be skipped, as the band's flag may already stand in the block. The
  // int leaves through put_raster() and becomes a status in guarded() of row_block.cpp.
  const SerializedObject* object = value->serialize();
  if (!object) throw static_cast<int>(MemBuffer::kNoSize);
  return *object;
}

// A band's record without the flags of objects that it doesn't hold: readers go by the flags.
GX_RASBANDINFO as_sent(const GX_RASBANDINFO& band, int32_t index) {
  GX_RASBANDINFO sent = band;
  const auto check = [&](const void* object, int32_t flag) {
    if (!object) sent.band_flags &= ~flag;
  };
  check(band.statistics, kHasStatistics);
  if (index > 0) return sent;
  check(band.colormap, kHasColormap);
  check(band.geodata_transform, kHasGeodataTransform);
  check(band.transforms, kHasTransforms);
  check(band.function_raster, kIsFunctionRaster);
  check(band.key_properties, kHasKeyProperties);
  check(band.mvl_metadata, kHasMvlMetadata);
  return sent;
}

// Statistics without values, which the server is to find.
bool is_request(const GX_RASBANDINFO& band) {
  // Needs statistics to be there: the callers come with a band whose kHasStatistics flag has
  // passed as_sent().
  const int32_t function = band.statistics->getBinType();
  return band.update_mask & 1 && !band.statistics->getHistogram() &&
         function >= GxStatistics::BinFunction_AUTO &&
         function <= GxStatistics::BinFunction_EXPLICIT;
}

// Calls `visit` with the flat form of each object that travels behind a band, in their order.
template <class Visit>
void for_each_object(const GX_RASBANDINFO& sent, Visit&& visit) {
  // A geodata transform rules out the other transforms even if both flags are set. get_objects()
  // makes the same choice, so the two must change together.
  if (sent.band_flags & kHasGeodataTransform) {
    visit(*sent.geodata_transform);
  } else if (sent.band_flags & kHasTransforms) {
    visit(flat(sent.transforms));
  }
  if (sent.band_flags & kIsFunctionRaster) visit(*sent.function_raster);
  if (sent.band_flags & kHasKeyProperties) visit(*sent.key_properties);
  if (sent.band_flags & kHasMvlMetadata) visit(*sent.mvl_metadata);
  // Compression properties have no flag, and the reader expects a length here in any case. What is
  // passed is a temporary, so `visit` must not keep a reference to it.
  visit(sent.compression_properties ? *sent.compression_properties : SerializedObject());
}

}  // namespace

// --- Room ---------------------------------------------------------------------------------------

namespace {

int64_t room_for_statistics(const GX_RASBANDINFO& band) {
  // Three numbers, the edges and the ignored values, with one edge more than is written: 5
  // explicit bins and 2 ignored values count as 12 + 8 * 7 = 68 bytes, while 60 go out.
  if (is_request(band))
    return 12 + 8 * (int64_t{std::max(band.statistics->getNumBins(), 0)} +
                     band.statistics->getNumIgnoreValues());
  const SerializedObject* object = band.statistics->serialize();
  return 8 + (object ? int64_t(object->getObjectLength()) : 0);
}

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

// One list of fields serves both directions, so the order can't differ between writer and reader.
// A name with another count of units is refused, since what follows would be out of place.
template <class Fields>
void code_band(Fields& f, GX_RASBANDINFO& band) {
  f.each(band.band_id, band.sequence_number, band.creation_date, band.modification_date,
         band.band_flags, band.band_types, band.band_width, band.band_height, band.tile_width,
         band.tile_height, band.block_origin_x, band.block_origin_y, band.raster_id, band.column_id,
         band.envelope);
  constexpr int32_t kUnits = std::size(GX_RASBANDINFO{}.band_name);
  int32_t units = kUnits;
  f(units);
  if (units != kUnits) return f.fail(kBadValue);
  for (WChar& unit : band.band_name) {
    auto word = static_cast<int16_t>(unit);
    f(word);
    if (f.reading()) unit = static_cast<WChar>(word);
  }
  // A peer's name may fill the whole array; the last unit is overwritten so that the name ends.
  if (f.reading()) band.band_name[kUnits - 1] = 0;
}

template <class Fields>
void put_bytes(Fields& f, const void* bytes, size_t size) {
  auto length = static_cast<int32_t>(size);
  f(length);
  f.bytes(const_cast<void*>(bytes), size);
}
template <class Fields>
void put_object(Fields& f, const SerializedObject& object) {
  put_bytes(f, object.getObject(), object.getObjectLength());
}

template <class Fields>
void code_doubles(Fields& f, double* values, int32_t count) {
  for (int32_t i = 0; i < count && f.ok(); ++i) f(values[i]);
}

// Statistics travel in three ways, which get_statistics() tells apart by the first words: a length
// at once when mask bit 4 is set, else a 1 and a length, or a request with function, bins, edges
// and ignored values. Without a flat form a lone 0 is sent.
template <class Fields>
void put_statistics(Fields& f, const GX_RASBANDINFO& band) {
  constexpr int32_t kSetByApplication = 4;
  GxStatistics& statistics = *band.statistics;
  if (!is_request(band)) {
    const SerializedObject* object = statistics.serialize();
    int32_t is_there = object != nullptr;
    if (!object || !(band.update_mask & kSetByApplication)) f(is_there);
    if (object) put_object(f, *object);
    return;
  }
  int32_t function = statistics.getBinType(), bins = statistics.getNumBins();
  if (function == GxStatistics::BinFunction_AUTO) bins = 0;  // a length would stand there
  int32_t ignored = statistics.getNumIgnoreValues();
  f.each(function, bins);
  // The reader expects bins - 1 edges here, 4 for 5 bins, so a table is allocated when the
  // statistics have none.
  if (function == GxStatistics::BinFunction_EXPLICIT && bins >= 2) {
    double* edges = statistics.getBinTable();
    code_doubles(f, edges ? edges : statistics.allocBinTable(), bins - 1);
  }
  f(ignored);
  code_doubles(f, statistics.getIgnoreValues(), ignored);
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

template <class Fields>
void put_raster(Fields& f, const GX_RASTERATTR& raster, int32_t release) {
  const Form form = form_of(raster, release);
  if (form == Form::kNothing) {
    int32_t word;
    memcpy(&word, raster.tag, sizeof word);
    return f(word);
  }
  // Writes a flag just when the peer's release knows it, and tells whether the part follows. Bands
  // for a peer of release 105000 come after two zeros and the flag of the pixel block; a blob
  // comes after a single 1.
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

// Call it once the row is kept, with the release it was written for and before the record changes:
// form_of() looks at the pointers again to find what was sent.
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
  if (!bands.empty()) release_objects(bands.front());
  for (GX_RASBANDINFO& band : bands) delete std::exchange(band.statistics, nullptr);
}

// --- Out of a row -------------------------------------------------------------------------------

namespace {

// While there is an array, the tag holds how many bands it has room for, as make_room() wrote it.
// num_bands may be smaller.
int32_t room_of(const GX_RASTERATTR& raster) {
  int32_t room;
  memcpy(&room, raster.tag, sizeof room);
  return raster.bands ? room : 0;
}

void empty_raster(GX_RASTERATTR& raster) {
  release_objects(raster);
  // Goes over the whole room, not num_bands, so that no band keeps pointers of an earlier row.
  // get_objects() relies on that, as it sets pointers without deleting what was there.
  for (int32_t i = 0; i < room_of(raster); ++i) {
    release_objects(raster.bands[i]);
    raster.bands[i] = {};
  }
  raster.num_bands = 0;
}

// Room for 8 bands serves a later row of 3; a row of 12 gets a new array. The old one is freed
// without a look at its objects, so the raster must be emptied first. calloc() gives null
// pointers, and on failure the old array stays.
bool make_room(GX_RASTERATTR& raster, int32_t count) {
  if (count <= room_of(raster)) return true;
  auto* bands = static_cast<GX_RASBANDINFO*>(std::calloc(count, kBandSize));
  if (!bands) return false;
  std::free(raster.bands);
  raster.bands = bands;
  memcpy(raster.tag, &count, sizeof count);
  return true;
}

// Room for the bytes that come.
void* area(SerializedObject& object, int32_t size) {
  object.resize(size);
  return object.getObject();
}
void* area(GxRasterBlob& blob, int32_t size) {
  blob.resize(size);
  return blob.getAddr();
}
template <class Value>
void* area(Value& value, int32_t size) {
  return value.allocSerializedObject(size)->getObject();
}

// The length is checked against `most`, the bytes of the block, before memory is allocated for it.
// The owner gets the object when its bytes have come whole; its old pointer is overwritten and
// must not own anything.
template <class Fields, class Object>
void get_bytes(Fields& f, Object*& owner, int32_t length, int64_t most) {
  if (!f.ok()) return;
  if (length < 0 || length > most) return f.fail(kBadValue);
  auto object = std::make_unique<Object>();
  f.bytes(area(*object, length), length);
  if (f.ok()) owner = object.release();
}
template <class Fields, class Object>
void get_object(Fields& f, Object*& owner, int64_t most) {
  int32_t length = 0;
  f(length);
  get_bytes(f, owner, length, most);
}

template <class Fields>
void get_request(Fields& f, GX_RASBANDINFO& band, int32_t function, int32_t bins, int64_t most) {
  // Sets the bit that is_request() looks for. The band holds the new object at once, so it isn't
  // lost when a later number fails.
  band.update_mask |= 1;
  band.statistics = new GxStatistics;
  band.statistics->setBins(function, bins);
  if (function == GxStatistics::BinFunction_EXPLICIT && bins >= 2) {
    // An edge takes 8 bytes, so a block of 800 bytes can't hold more than 100; a larger number is
    // refused before the table is allocated.
    if (bins > most / 8) return f.fail(kBadValue);
    code_doubles(f, band.statistics->allocBinTable(), bins - 1);
  }
  int32_t ignored = 0;
  f(ignored);
  if (ignored < 0 || ignored > most / 8) return f.fail(kBadValue);
  for (int32_t i = 0; i < ignored && f.ok(); ++i) {
    double value = 0;
    f(value);
    band.statistics->addIgnoreValue(value);
  }
}

// Nothing says which form follows but the form itself: no flat form is as short as the number of a
// function.
template <class Fields>
void get_statistics(Fields& f, GX_RASBANDINFO& band, bool is_client, int64_t most) {
  // 0 means no statistics. A word above the highest function is itself the length of a flat form.
  // After a 1 the second word decides: 1 and 240 are a flag and 240 bytes, 1 and 0 a request for
  // function 1 without bins. Other pairs are requests too.
  int32_t first = 0, second = 0;
  f(first);
  if (!f.ok() || first == 0) return;
  if (first < 0) return f.fail(kBadValue);
  if (first > GxStatistics::BinFunction_EXPLICIT) {
    band.update_mask |= 4;
    return get_bytes(f, band.statistics, first, most);
  }
  f(second);
  if (!f.ok()) return;
  if (first != 1 || second <= 0) return get_request(f, band, first, second, most);
  get_bytes(f, band.statistics, second, most);
  // A client builds the values at once, so bad bytes fail this row and not a later use. On the
  // server's side the flat form stays as it came.
  if (f.ok() && is_client && !band.statistics->deserialize()) f.fail(kBadValue);
}

template <class Fields>
void get_objects(Fields& f, GX_RASBANDINFO& band, int32_t index, bool is_client, int64_t most) {
  const auto has = [&](int32_t flag) { return f.ok() && band.band_flags & flag; };
  if (index == 0 && has(kHasColormap)) {
    get_object(f, band.colormap, most);
    if (f.ok() && is_client && !band.colormap->deserialize()) f.fail(kBadValue);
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
  empty_raster(raster);  // of what the row before it had
  if (!kBands.reached(side, release)) return;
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
  // A lower bound for the bytes of a band, so 4000 bytes give at most 20 bands. It keeps a bad
  // count from asking calloc() for far more memory than the row could fill.
  constexpr int32_t kShortestBand = 200;
  if (count < 0 || count > most / kShortestBand) return f.fail(kBadValue);
  if (!make_room(raster, count)) return f.fail(kNoMemory);
  raster.num_bands = count;
  for (int32_t i = 0; i < count && f.ok(); ++i) {
    code_band(f, raster.bands[i]);
    if (carries_objects(release)) get_objects(f, raster.bands[i], i, side != kServerSide, most);
  }
}

void free_raster(GX_RASTERATTR& raster) {
  // The objects go before the array that points to them. With the tag cleared the record has room
  // for no bands, so a later row allocates anew.
  empty_raster(raster);
  std::free(raster.bands);
  std::free(raster.band_pointers);
  raster.bands = nullptr;
  raster.band_pointers = nullptr;
  memset(raster.tag, 0, sizeof raster.tag);
}

// The templates are defined here, so a further kind of fields needs its own lines, or its users
// won't link.
template void put_raster(NativeFields&, const GX_RASTERATTR&, int32_t);
template void put_raster(XdrFields&, const GX_RASTERATTR&, int32_t);
template void get_raster(NativeFields&, GX_RASTERATTR&, uint32_t, int32_t, int64_t);
template void get_raster(XdrFields&, GX_RASTERATTR&, uint32_t, int32_t, int64_t);

}  // namespace kob
