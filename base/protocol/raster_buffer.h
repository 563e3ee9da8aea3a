// The buffer for the tiles of a stream's rasters, as the stream holds it: a handle that is null for
// a stream without one.
#ifndef KOB_BASE_PROTOCOL_RASTER_BUFFER_H_
#define KOB_BASE_PROTOCOL_RASTER_BUFFER_H_

#include "base/protocol/channel.h"

class GxRasterBuffer;

// GXE_FAILED when the buffer cannot be made. Size 0: none.
GX_API int32_t RB_init(GxRasterBuffer** handle, uint32_t size, CHANLSYS* channel);
GX_API void RB_free(GxRasterBuffer** handle);
GX_API void RB_reset(GxRasterBuffer* handle);
GX_API uint32_t RB_get_buffer_size(GxRasterBuffer* handle);

namespace kob {

// What the folder of the rasters does for these functions; it sets them at start.
struct RasterBuffers {
  GxRasterBuffer* (*make)(uint32_t size, CHANLSYS* channel);  // throws integers
  void (*release)(GxRasterBuffer* buffer);
  void (*reset)(GxRasterBuffer* buffer);
  uint32_t (*size)(GxRasterBuffer* buffer);
};
extern const RasterBuffers* raster_buffers;

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_RASTER_BUFFER_H_
