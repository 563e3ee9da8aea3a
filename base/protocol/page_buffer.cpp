#include "base/protocol/page_buffer.h"

#include <cstdlib>
#include <cstring>

// All of it is the heap's, so that a caller who errs about the size does no harm.
void* GXS_buffer_alloc(uint32_t size) {
  constexpr uint32_t kPage = 4096;
  if (size == 0) return nullptr;
  if (size < kPage) return std::calloc(size, 1);
  void* area = nullptr;
  if (posix_memalign(&area, kPage, size) != 0) return nullptr;
  return std::memset(area, 0, size);
}

int32_t GXS_buffer_free(void* area, uint32_t size) {
  if (!area) return GXE_NULL_POINTER;
  if (size == 0) return GXE_INVALID_PARAMETER;
  std::free(area);
  return GXE_SUCCESS;
}
