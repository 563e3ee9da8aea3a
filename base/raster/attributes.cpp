/*
 * Frees the objects of a raster's record and manages the bytes of a raster blob together with the
 * descriptor that describes them. New storage comes from create(), which also points the
 * descriptor at it; resizing, setting and copying call it just when the present storage is too
 * short or absent.
 */
#include "base/raster/attributes.h"

#include <cstring>

#include "base/raster/colormap.h"
#include "base/raster/pixel_block.h"
#include "base/raster/statistics.h"

void kob::raster::release_objects(GX_RASTERATTR& raster) {
  delete raster.colormap;
  delete raster.mvl_metadata;
  delete raster.geodata_transform;
  delete raster.function_raster;
  delete raster.key_properties;
  // The statistics of a raster are an array, unlike those of a band.
  delete[] raster.statistics;
  delete raster.pixel_block;
  delete raster.raster_blob;
  raster.colormap = nullptr;
  raster.mvl_metadata = raster.geodata_transform = nullptr;
  raster.function_raster = raster.key_properties = nullptr;
  raster.statistics = nullptr;
  raster.pixel_block = nullptr;
  raster.raster_blob = nullptr;
  raster.metadata = nullptr;  // it lay in one of them
}

bool GxRasterAttr::isEmpty() const {
  if (band_width == 1 && band_height == 1) return true;
  return !callback && !block_callback && band_width > 0 && band_height >= 1;
}

GxRasterBlob::GxRasterBlob(int32_t size) {
  if (size >= 1) create(size);
}

GxRasterBlob::GxRasterBlob(const void* data, int32_t size) : GxRasterBlob(size) {
  if (size >= 1) memcpy(getAddr(), data, size);
}

GxRasterBlob::GxRasterBlob(const GxRasterBlob* other) {
  if (other) copy(*other);
}

GxRasterBlob& GxRasterBlob::operator=(const GxRasterBlob& other) {
  if (this != &other) copy(other);
  return *this;
}

void GxRasterBlob::resize(size_t size) {
  if (size > getLength()) create(size);
}

void GxRasterBlob::set(const GX_BLOB_INFO& blob) {
  if (blob.blob_length < 1 || !blob.blob_buffer) return;
  const MemBuffer old = storage;  // the blob may be its own
  resize(blob.blob_length);
  // Without new storage the source may overlap the destination, which memcpy does not allow.
  memmove(getAddr(), blob.blob_buffer, blob.blob_length);
}

void GxRasterBlob::create(size_t size) {
  // The descriptor holds its length in 32 bits, so a larger size is reported like a lack of
  // memory.
  if (size > INT32_MAX) throw static_cast<int>(MemBuffer::kNoMemory);
  storage = {};
  if (size > 0) {
    storage.alloc(size);
    storage.clear(0);
  }
  descriptor = {static_cast<int32_t>(size), getAddr()};
  info = &descriptor;
}

void GxRasterBlob::copy(const GxRasterBlob& other) {
  // Without storage create() runs even for an empty source, so that the copy gets a descriptor, of
  // length 0. The descriptor is never taken from the source, whose address it would carry.
  if (!getAddr() || other.getLength() > getLength()) create(other.getLength());
  if (other.getLength() > 0) memcpy(getAddr(), other.getAddr(), other.getLength());
}
