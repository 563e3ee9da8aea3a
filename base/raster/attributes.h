// What the value of a raster column is made of, and rasters that are one block of bytes.
#ifndef KOB_BASE_RASTER_ATTRIBUTES_H_
#define KOB_BASE_RASTER_ATTRIBUTES_H_

#include "base/system/mem_buffer.h"
#include "kob/raster.h"
#include "kob/stream.h"

namespace kob::raster {

// The flags of a raster's record.
enum : int32_t {
  kSkipsLevel1 = 0x1,
  kImageOriginSet = 0x2,
  kAutomaticLevels = 0x4,
  // Two bits each, GX_INTERLEAVE_...: how the source gives the bands, and how they are stored.
  kSourceInterleaveAt = 3,
  kStoredInterleaveAt = 5,
  // The application has said that its source gives one band after the other. Who says nothing has
  // the same interleave.
  kGivesBandAfterBand = 0x80
};

// Deletes the objects of a raster's record. The bands are not among them.
GX_CLASS void release_objects(GX_RASTERATTR& raster);

}  // namespace kob::raster

// The record with its objects.
struct GX_CLASS GxRasterAttr : GX_RASTERATTR {
  GxRasterAttr() : GX_RASTERATTR{} {}
  GxRasterAttr(const GxRasterAttr&) = delete;
  GxRasterAttr& operator=(const GxRasterAttr&) = delete;
  ~GxRasterAttr() { release(); }
  void release() { kob::raster::release_objects(*this); }
  // A single cell, or an image that nobody gives the pixels of.
  bool isEmpty() const;
};
GX_RECORD_SIZE(GxRasterAttr, sizeof(GX_RASTERATTR));

// Grows and never shrinks: a shorter content leaves the length, and the old bytes behind it.
class GX_CLASS GxRasterBlob {
 public:
  GxRasterBlob() : info(&descriptor) {}
  // Zeros. Without a size there is no descriptor either.
  explicit GxRasterBlob(int32_t size);
  GxRasterBlob(const void* data, int32_t size);
  explicit GxRasterBlob(const GxRasterBlob* other);
  GxRasterBlob(const GxRasterBlob& other) : GxRasterBlob(&other) {}
  GxRasterBlob& operator=(const GxRasterBlob& other);
  virtual ~GxRasterBlob() = default;

  char* getAddr() const { return static_cast<char*>(storage.getAddr()); }
  size_t getLength() const { return storage.getLength(); }
  GX_BLOB_INFO* get() const { return info; }
  void resize(size_t size);  // a longer one is all zeros
  void set(const GX_BLOB_INFO& blob);

 private:
  void create(size_t size);
  void copy(const GxRasterBlob& other);

  MemBuffer storage;
  GX_BLOB_INFO descriptor{};
  GX_BLOB_INFO* info = nullptr;
};

#endif  // KOB_BASE_RASTER_ATTRIBUTES_H_
