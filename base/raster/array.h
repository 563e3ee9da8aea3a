// A vector that reports a lack of memory as the values of rasters do.
#ifndef KOB_BASE_RASTER_ARRAY_H_
#define KOB_BASE_RASTER_ARRAY_H_

#include <cstdlib>
#include <vector>

#include "base/system/mem_buffer.h"

namespace kob::raster {

template <class T>
struct Allocator {
  using value_type = T;
  Allocator() = default;
  template <class Other>
  Allocator(const Allocator<Other>&) {}
  T* allocate(size_t count) {
    void* place = std::malloc(count * sizeof(T));
    if (!place) throw static_cast<int>(MemBuffer::kNoMemory);
    return static_cast<T*>(place);
  }
  void deallocate(T* place, size_t) { std::free(place); }
  bool operator==(const Allocator&) const { return true; }
};

template <class T>
using Array = std::vector<T, Allocator<T>>;

}  // namespace kob::raster

#endif  // KOB_BASE_RASTER_ARRAY_H_
