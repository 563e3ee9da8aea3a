// The record of a raster that is stored, with what belongs to it.
#include <utility>

#include "base/protocol/raster_objects.h"
#include "base/protocol/raster_record.h"
#include "base/protocol/release.h"
#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"

using namespace kob;
using namespace kob::raster_objects;

namespace {

// What a record has for peers of each age. Each layout has all fields of those before it.
enum AttrLayout { kAttr82, kAttr93, kAttr100, kAttr101, kAttrNow };

AttrLayout attr_layout(const CHANLSYS* channel) {
  const auto since = [&](int32_t server, int32_t client) {
    return Since{server, client}.reached(channel->side, channel->release);
  };
  return since(102001, 89311)   ? kAttrNow
         : since(101000, 89304) ? kAttr101
         : since(94000, 89300)  ? kAttr100
         : since(89000, 89000)  ? kAttr93
                                : kAttr82;
}

// Within a process a record is the beginning of its memory.
constexpr size_t kAttrSizes[] = {offsetof(GX_RASTERATTR, block_origin_x),
                                 offsetof(GX_RASTERATTR, metadata_length),
                                 offsetof(GX_RASTERATTR, reserved224),
                                 offsetof(GX_RASTERATTR, pixel_block), sizeof(GX_RASTERATTR)};
static_assert(kAttrSizes[kAttr82] == 192 && kAttrSizes[kAttr93] == 208 &&
              kAttrSizes[kAttr100] == 224 && kAttrSizes[kAttr101] == 288);

void code_attr(XdrFields& f, GX_RASTERATTR& r, AttrLayout layout) {
  code_raster_numbers(f, r);
  if (layout < kAttr93) return;
  f.each(r.import_mode, r.block_origin_x, r.block_origin_y);
  if (layout < kAttr100) return;
  code_mark(f, r.bands);
  f(r.metadata_length);
  code_mark(f, r.callback);
  if (layout < kAttr101) return;
  f.each(r.reserved224, r.update_mask, r.stored_quality);
  code_mark(f, r.mvl_metadata);
  code_mark(f, r.geodata_transform);
  code_mark(f, r.function_raster);
  code_mark(f, r.key_properties);
  code_mark(f, r.statistics);
  code_mark(f, r.block_callback);
  code_mark(f, r.colormap);
  if (layout < kAttrNow) return;
  code_mark(f, r.pixel_block);
  f(r.reserved304);
  code_mark(f, r.raster_blob);
}

// The form is the one that the record's mask says.
enum { kToBeFound = 1, kGiven = 4 };

void put_statistics_as(Items& f, GxStatistics& statistics, int32_t mask) {
  if (mask & kToBeFound) return put_request(f, statistics);
  const SerializedObject* object = statistics.serialize();
  int32_t is_there = object != nullptr;
  if (!object || !(mask & kGiven)) f(is_there);  // 0 is also the length of none
  if (object) put_object(f, *object);
}

void get_statistics_as(Items& f, GxStatistics& statistics, int32_t mask, bool is_client) {
  GX_RASBANDINFO read{};  // holds what comes
  int32_t first = 0, bins = 0;
  f(first);
  if (mask & kToBeFound) {
    f(bins);
    if (f.ok()) get_request(f, read, first, bins, kLargestXdrItem);
  } else if (mask & kGiven) {
    if (first) get_bytes(f, read.statistics, first, kLargestXdrItem);
  } else if (f.ok() && first) {
    get_object(f, read.statistics, kLargestXdrItem);
    unpack(read.statistics, is_client);
  }
  const std::unique_ptr<GxStatistics> own(read.statistics);
  if (own) statistics = *own;
}

int32_t write_attr_objects(CHANLSYS* channel, const GX_RASTERATTR& r) {
  Items f(channel, false);
  for (const SerializedObject* object :
       {r.mvl_metadata, r.geodata_transform, r.function_raster, r.key_properties})
    if (object) put_object(f, *object);
  for (int32_t i = 0; r.statistics && i < r.num_bands && f.ok(); ++i)
    put_statistics_as(f, r.statistics[i], r.update_mask);
  if (r.colormap) put_object(f, flat(r.colormap));
  if (r.pixel_block) put_object(f, flat(r.pixel_block));
  if (r.raster_blob) put_bytes(f, r.raster_blob->getAddr(), r.raster_blob->getLength());
  return f.status();
}

// `marks` is the record as it came, with pointers that lead nowhere.
int32_t read_attr_objects(CHANLSYS* channel, const GX_RASTERATTR& marks, GX_RASTERATTR& r) {
  const bool is_client = channel->side != kServerSide;
  Items f(channel, true);
  const auto get = [&](const void* mark, auto*& owner) {
    if (mark && f.ok()) get_object(f, owner, kLargestXdrItem);
  };
  get(marks.mvl_metadata, r.mvl_metadata);
  get(marks.geodata_transform, r.geodata_transform);
  get(marks.function_raster, r.function_raster);
  get(marks.key_properties, r.key_properties);
  if (marks.statistics && f.ok() && r.num_bands > 0) {
    if (r.num_bands > kMostBands) return GXE_NETWORK_IO;
    r.statistics = new GxStatistics[r.num_bands];
    for (int32_t i = 0; i < r.num_bands && f.ok(); ++i)
      get_statistics_as(f, r.statistics[i], r.update_mask, is_client);
  }
  get(marks.colormap, r.colormap);
  unpack(r.colormap, is_client);
  get(marks.pixel_block, r.pixel_block);
  unpack(r.pixel_block, is_client);
  get(marks.raster_blob, r.raster_blob);
  // The length that came is the peer's word; this one is that of the bytes.
  r.metadata = r.mvl_metadata ? r.mvl_metadata->getObject() : nullptr;
  r.metadata_length = r.mvl_metadata ? static_cast<int32_t>(r.mvl_metadata->getObjectLength()) : 0;
  return f.status();
}

// Takes a record over without what belongs to the sender. That it has callbacks stays visible.
void take_over(GX_RASTERATTR& raster, const GX_RASTERATTR& read) {
  raster::release_objects(raster);
  raster = read;
  memcpy(raster.tag, "AtR", sizeof raster.tag);
  raster.callback_data = raster.metadata = nullptr;
  raster.connection = nullptr;
  raster.band_pointers = nullptr;
  raster.bands = nullptr;
  raster.colormap = nullptr;
  raster.mvl_metadata = raster.geodata_transform = nullptr;
  raster.function_raster = raster.key_properties = nullptr;
  raster.statistics = nullptr;
  raster.pixel_block = nullptr;
  raster.raster_blob = nullptr;
}

int32_t write_attr_as(CHANLSYS* channel, const GX_RASTERATTR& raster, AttrLayout layout) {
  show_write(channel, Item::kRasterattr, &raster);
  return whole(channel, [&] {
    const int32_t status = on_transport(
        channel,
        [&](XDR* xdr) {
          GX_RASTERATTR sent = raster;
          return write_xdr(xdr, [&](XdrFields& f) { code_attr(f, sent, layout); });
        },
        [&](CMEM_END& end) {
          return end.post(&raster, kAttrSizes[layout]) ? GXE_SUCCESS : GXE_NETWORK_IO;
        });
    return status || layout < kAttrNow ? status : write_attr_objects(channel, raster);
  });
}

}  // namespace

int32_t kob::write_attributes(CHANLSYS* channel, GX_RASTERATTR& raster) {
  const AttrLayout layout = attr_layout(channel);
  const int32_t status = write_attr_as(channel, raster, layout);
  if (status == GXE_SUCCESS && layout == kAttrNow && channel->side == kServerSide)
    delete std::exchange(raster.function_raster, nullptr);
  return status;
}
int32_t kob::write_old_attributes(CHANLSYS* channel, const GX_RASTERATTR& raster) {
  return write_attr_as(channel, raster, kAttr100);
}

int32_t kob::read_attributes(CHANLSYS* channel, GX_RASTERATTR& raster, bool* has_bands) {
  const AttrLayout layout = attr_layout(channel);
  const int32_t status = whole(channel, [&] {
    GX_RASTERATTR read = raster;
    const int32_t failed = on_transport(
        channel,
        [&](XDR* xdr) { return read_xdr(xdr, [&](XdrFields& f) { code_attr(f, read, layout); }); },
        [&](CMEM_END& end) {
          return end.take(&read, kAttrSizes[layout]) ? GXE_SUCCESS : GXE_NETWORK_IO;
        });
    if (failed) return failed;
    take_over(raster, read);
    if (has_bands) *has_bands = read.bands;
    return layout < kAttrNow ? failed : read_attr_objects(channel, read, raster);
  });
  show_read(channel, status, Item::kRasterattr, &raster);
  return status;
}
