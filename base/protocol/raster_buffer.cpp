/*
 * Passes the buffer functions on to the table in raster_buffers, and turns what its make throws
 * into status codes. RB_init leaves a null handle for size 0 or a failure, and the other three
 * then do nothing or answer 0.
 */
#include "base/protocol/raster_buffer.h"

#include <new>

#include "base/protocol/text_coder.h"

using kob::raster_buffers;

const kob::RasterBuffers* kob::raster_buffers = nullptr;

int32_t RB_init(GxRasterBuffer** handle, uint32_t size, CHANLSYS* channel) try {
  if (!handle) return GXE_NULL_POINTER;
  *handle = nullptr;
  if (size == 0) return GXE_SUCCESS;
  if (!raster_buffers) return GXE_FAILED;
  *handle = raster_buffers->make(size, channel);
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return kob::kNoMemory;
} catch (int) {
  return GXE_FAILED;
}

void RB_free(GxRasterBuffer** handle) {
  if (!handle || !*handle) return;
  raster_buffers->release(*handle);
  *handle = nullptr;
}

void RB_reset(GxRasterBuffer* handle) {
  if (handle) raster_buffers->reset(handle);
}

uint32_t RB_get_buffer_size(GxRasterBuffer* handle) {
  return handle ? raster_buffers->size(handle) : 0;
}
