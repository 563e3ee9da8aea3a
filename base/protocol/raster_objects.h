// The objects of rasters and their bands among the fields of an item (fields.h): a length and the
// bytes of their flat form. They throw integers (base/raster/serialize.h).
#ifndef KOB_BASE_PROTOCOL_RASTER_OBJECTS_H_
#define KOB_BASE_PROTOCOL_RASTER_OBJECTS_H_

#include <memory>

#include "base/protocol/fields.h"
#include "base/protocol/primitives.h"
#include "base/raster/attributes.h"
#include "base/raster/statistics.h"

namespace kob::raster_objects {

constexpr int32_t kBadValue = GXE_NETWORK_IO;

template <class Fields>
void code_band_numbers(Fields& f, GX_RASBANDINFO& band) {
  f.each(band.band_id, band.sequence_number, band.creation_date, band.modification_date,
         band.band_flags, band.band_types, band.band_width, band.band_height, band.tile_width,
         band.tile_height, band.block_origin_x, band.block_origin_y, band.raster_id, band.column_id,
         band.envelope);
}

template <class Fields>
void code_raster_numbers(Fields& f, GX_RASTERATTR& r) {
  f.each(r.input_mode, r.mosaic_mode, r.raster_id, r.tile_width, r.tile_height, r.band_width,
         r.band_height, r.num_bands, r.pixel_type, r.compression, r.max_level, r.colormap_length,
         r.extent, r.flags, r.max_level_set, r.set_null_data, r.interpolation);
}

// The flat form of a value whose bytes the peer waits for. Applications write into the pixels of a
// block, of which it knows nothing.
template <class Value>
const SerializedObject& flat(Value* value) {
  value->setSerialized(false);
  const SerializedObject* object = value->serialize();
  if (!object) throw static_cast<int>(MemBuffer::kNoSize);
  return *object;
}

// Statistics without values, which the server is to find.
inline bool is_request(const GX_RASBANDINFO& band) {
  GxStatistics& statistics = *band.statistics;
  if (!(band.update_mask & 1) || !statistics.read() || statistics.getHistogram()) return false;
  const int32_t function = statistics.getBinType();
  return function >= GxStatistics::BinFunction_AUTO &&
         function <= GxStatistics::BinFunction_EXPLICIT;
}

// --- Written ---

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

// How the server is to find them.
template <class Fields>
void put_request(Fields& f, GxStatistics& statistics) {
  int32_t function = statistics.getBinType(), bins = statistics.getNumBins();
  if (function == GxStatistics::BinFunction_AUTO) bins = 0;  // a length would stand there
  int32_t ignored = statistics.getNumIgnoreValues();
  f.each(function, bins);
  if (function == GxStatistics::BinFunction_EXPLICIT && bins >= 2) {
    double* edges = statistics.getBinTable();
    code_doubles(f, edges ? edges : statistics.allocBinTable(), bins - 1);
  }
  f(ignored);
  code_doubles(f, statistics.getIgnoreValues(), ignored);
}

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
  put_request(f, statistics);
}

// --- Read. `most` is what the bytes of an object can't exceed ---

// Room for the bytes that come.
inline void* area(SerializedObject& object, int32_t size) {
  object.resize(size);
  return object.getObject();
}
inline void* area(GxRasterBlob& blob, int32_t size) {
  blob.resize(size);
  return blob.getAddr();
}
template <class Value>
void* area(Value& value, int32_t size) {
  return value.allocSerializedObject(size)->getObject();
}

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

// A client takes objects out of their flat form at once. One that is damaged in the database is not
// there for him; its bytes were taken, and the channel goes on.
template <class Object>
void unpack(Object*& owner, bool is_client) {
  if (!owner || !is_client) return;
  try {
    if (owner->read()) return;
  } catch (int) {
    // Sizes that there can't be.
  }
  delete owner;
  owner = nullptr;
}

template <class Fields>
void get_request(Fields& f, GX_RASBANDINFO& band, int32_t function, int32_t bins, int64_t most) {
  band.update_mask |= 1;
  band.statistics = new GxStatistics;
  band.statistics->setBins(function, bins);
  if (function == GxStatistics::BinFunction_EXPLICIT && bins >= 2) {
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
  unpack(band.statistics, is_client);
}

// --- Items ---

// Fields that are items by themselves.
class Items : public FieldsBase<Items> {
 public:
  Items(CHANLSYS* channel, bool reading) : channel_(channel), reading_(reading) {}
  bool reading() const { return reading_; }
  void number(int32_t& x) {
    check(reading_ ? CH_read_long(channel_, &x) : CH_write_long(channel_, x));
  }
  void number(double& x) {
    check(reading_ ? CH_read_lfloat(channel_, &x) : CH_write_lfloat(channel_, x));
  }
  void bytes(void* x, size_t size) {
    if (!ok() || size == 0) return;
    const auto count = static_cast<uint32_t>(size);
    check(reading_ ? CH_read_block(channel_, x, count) : CH_write_block(channel_, x, count));
  }

 private:
  void check(int32_t status) {
    if (status != GXE_SUCCESS) fail(GXE_NETWORK_IO);
  }
  CHANLSYS* channel_;
  const bool reading_;
};

// What failed in the middle leaves the peer waiting for the rest.
template <class Work>
int32_t whole(CHANLSYS* channel, Work&& work) {
  int32_t status;
  try {
    status = work();
  } catch (const std::bad_alloc&) {
    status = kNoMemory;
  } catch (int code) {
    status = code == MemBuffer::kNoMemory ? kNoMemory : GXE_NETWORK_IO;
  }
  if (status != GXE_SUCCESS && channel->end) channel->end->break_off();
  return status;
}

// Within XDR only that an object follows; the reader gets a pointer that leads nowhere.
template <class Object>
void code_mark(XdrFields& f, Object*& object) {
  int32_t mark = object != nullptr;
  f(mark);
  if (f.reading()) object = reinterpret_cast<Object*>(intptr_t{mark != 0});
}

}  // namespace kob::raster_objects

#endif  // KOB_BASE_PROTOCOL_RASTER_OBJECTS_H_
