// A rectangle of cells for one or more bands of one pixel type: for each band its pixels, packed,
// and a bit for each cell that is valid.
#ifndef KOB_BASE_RASTER_PIXEL_BLOCK_H_
#define KOB_BASE_RASTER_PIXEL_BLOCK_H_

#include <memory>

#include "base/raster/pixel_type.h"
#include "base/raster/serialize.h"

// The flat form of a block lies within the object of a SerializedObject: length of what follows
// with itself, a flag byte, width, height, number of bands, pixel type (32 bits each); for each
// band its pixels and its mask. 3 bytes without meaning follow, which the length leaves out.
class GX_CLASS GxPixelBlock : public Serialize {
 public:
  GxPixelBlock() = default;
  explicit GxPixelBlock(const GxPixelBlock* other);  // null: an empty one
  GxPixelBlock(const GxPixelBlock& other) : GxPixelBlock(&other) {}
  GxPixelBlock& operator=(const GxPixelBlock& other);

  // All zeros. Throws 17 for bands without cells, 2 when there is no memory or the block could not
  // travel.
  void create(int32_t bands, int32_t width, int32_t height, int32_t pixel_type);
  void copy(const GxPixelBlock& other);
  void clear(int32_t byte);

  int32_t getWidth() const { return width; }
  int32_t getHeight() const { return height; }
  int32_t getNumBands() const { return bands; }
  int32_t getPixelType(int32_t band) const;  // throws 1 for a band that there is not
  // Sizes of one band, in bytes.
  int32_t getDataSize() const { return data_size; }
  int32_t getMaskSize() const { return mask_size; }
  // Null for a band that there is not. The functions below do nothing then.
  void* getPixelData(int32_t band) const;
  void* getMaskData(int32_t band) const;

  // Take the cells of a whole band, whose `count` must be right. Unpacked pixels of 1 and 4 bits,
  // and unpacked masks, have a byte for each cell.
  void copyUnpackedPixelData(int32_t band, const void* data, int32_t count);
  void copyMaskData(int32_t band, const void* data, int32_t count);
  void copyUnpackedMaskData(int32_t band, const void* data, int32_t count);
  // Give the cells of a window with both its ends; it must lie within the block. Pixels of 1 and 4
  // bits come unpacked for the whole block, but packed for a smaller window.
  void copyOutPixelData(int32_t band, int32_t minx, int32_t miny, int32_t maxx, int32_t maxy,
                        void* out) const;
  void copyOutMaskData(int32_t band, int32_t minx, int32_t miny, int32_t maxx, int32_t maxy,
                       void* out) const;

  // As for SerializedValue.
  SerializedObject* getSerializedObject() const { return own.get(); }
  SerializedObject* allocSerializedObject(size_t size);
  SerializedObject* serialize();
  GxPixelBlock* deserialize();
  GxPixelBlock* deserialize(const void* data, int32_t length);
  bool read() { return !is_unread || deserialize(); }

 private:
  bool isWhole(int32_t minx, int32_t miny, int32_t maxx, int32_t maxy) const;
  bool isInside(int32_t minx, int32_t miny, int32_t maxx, int32_t maxy) const;
  void copyWindow(const void* plane, int32_t bits, int32_t minx, int32_t miny, int32_t maxx,
                  int32_t maxy, void* out) const;
  void planes(kob::raster::Body& body);

  int32_t width = 0, height = 0, bands = 0;
  int32_t pixel_type = PixelType::uint8;
  int32_t flag = 0;  // carried along
  int32_t data_size = 0, mask_size = 0;
  MemBuffer storage;  // for each band its pixels and its mask, each where any number may lie
  std::unique_ptr<SerializedObject> own;
  bool is_unread = false;
};

#endif  // KOB_BASE_RASTER_PIXEL_BLOCK_H_
