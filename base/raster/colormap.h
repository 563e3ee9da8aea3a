// The colours of a raster whose pixels are numbers of colours.
#ifndef KOB_BASE_RASTER_COLORMAP_H_
#define KOB_BASE_RASTER_COLORMAP_H_

#include "base/raster/serialize.h"

// The flat form of a colormap: type, data type, count (32 bits each); the colours one after the
// other, each with its parts in the order of the type's name; for the types with an I, the 32-bit
// index of each colour. The data lie in the same order, as the machine has them.
class GX_CLASS RasterColormap : public SerializedValue<RasterColormap> {
 public:
  static constexpr int32_t RGB = 1, RGBA = 2, IRGB = 3, IRGBA = 4;  // types
  static constexpr int32_t DataBYTE = 0, DataSHORT = 1;             // data types

  RasterColormap() = default;
  explicit RasterColormap(const RasterColormap* other);  // with data of its own
  RasterColormap(const RasterColormap& other) : RasterColormap(&other) {}
  RasterColormap& operator=(const RasterColormap&) = delete;

  int32_t getType() const { return type; }
  int32_t getDataType() const { return data_type; }
  int32_t getCount() const { return count; }
  void* getData() const { return data; }
  void setType(int32_t value) { change(), type = value; }
  void setDataType(int32_t value) { change(), data_type = value; }
  void setCount(int32_t value) { change(), count = value; }
  void setData(void* value) { change(), data = value; }  // stays the caller's
  void set(const RasterColormap* other);                 // shares the other's data

  int32_t getColormapSize() const;  // of the data, in bytes
  void* allocData();
  void copyData(const void* source);

 private:
  friend SerializedValue<RasterColormap>;
  static constexpr bool kMayBePadded = false;
  void fields(kob::raster::Body& body);
  int64_t size() const;

  int32_t type = 0, data_type = 0, count = 0;
  void* data = nullptr;
  MemBuffer storage;
};

#endif  // KOB_BASE_RASTER_COLORMAP_H_
