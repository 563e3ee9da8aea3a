/*
 * Keeps the colours of a colormap, either in its own storage or at a caller's address, and moves
 * them to and from the flat form. One list of fields serves counting, writing and reading, and
 * size() tells all of them where the indexes begin.
 */
#include "base/raster/colormap.h"

#include <algorithm>
#include <cstring>

#include "base/raster/body.h"

using namespace kob::raster;

RasterColormap::RasterColormap(const RasterColormap* other)
    : SerializedValue(*other), type(other->type), data_type(other->data_type), count(other->count) {
  if (other->data && !is_unread) copyData(other->data);
}

void RasterColormap::set(const RasterColormap* other) {
  change();
  type = other->type;
  data_type = other->data_type;
  count = other->count;
  data = other->data;
}

int64_t RasterColormap::size() const {
  const int64_t parts = type == RGBA || type == IRGBA ? 4 : 3;
  const int64_t index = type == IRGB || type == IRGBA ? 4 : 0;
  // Three IRGB colours of shorts take 3 * (3 * 2 + 4) = 30 bytes; a negative count takes none.
  return std::max(count, 0) * (parts * (data_type == DataSHORT ? 2 : 1) + index);
}
int32_t RasterColormap::getColormapSize() const {
  return static_cast<int32_t>(std::min<int64_t>(size(), INT32_MAX));
}

void* RasterColormap::allocData() {
  change();
  return data = storage.alloc(size());
}

void RasterColormap::copyData(const void* source) {
  if (source == data) return;
  const MemBuffer old = storage;  // `source` may lie in it
  memcpy(allocData(), source, size());
}

void RasterColormap::fields(Body& b) {
  b.each(type, data_type, count);
  if (b.reading()) {
    // Checked before allocating, so a count that the remaining bytes can't back costs no memory.
    if (count < 1 || size() > b.left()) return b.fail();
    allocData();
  } else if (!data && count > 0) {
    return b.fail();
  }
  const int64_t indexes = type == IRGB || type == IRGBA ? count : 0;
  // Of those 30 bytes, 18 are colours, moved as 9 shorts, and the 3 indexes follow.
  const int64_t colours = size() - 4 * indexes;
  auto* bytes = static_cast<char*>(data);
  if (data_type == DataSHORT) {
    b.array(reinterpret_cast<int16_t*>(bytes), colours / 2);
  } else {
    b.array(bytes, colours);
  }
  b.array(reinterpret_cast<int32_t*>(bytes + colours), indexes);
}

template class SerializedValue<RasterColormap>;
