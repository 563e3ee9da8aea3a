// Memory for row blocks, buffered streams and long lists of records: zeros, and on a page of its
// own from 4,096 bytes on. It is given back with the size it was taken with.
#ifndef KOB_BASE_PROTOCOL_PAGE_BUFFER_H_
#define KOB_BASE_PROTOCOL_PAGE_BUFFER_H_

#include "kob/types.h"

GX_API void* GXS_buffer_alloc(uint32_t size);  // null for 0 and without memory
GX_API int32_t GXS_buffer_free(void* area, uint32_t size);

#endif  // KOB_BASE_PROTOCOL_PAGE_BUFFER_H_
