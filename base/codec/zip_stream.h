// zlib streams that take whole blocks: a tile, an XML text. Each call compresses or expands one
// block into a zlib stream of its own (RFC 1950) and leaves the state ready for the next, also
// after a block that failed. What zlib sets up is set up only once.
#ifndef KOB_BASE_CODEC_ZIP_STREAM_H_
#define KOB_BASE_CODEC_ZIP_STREAM_H_

#include <zlib.h>

#include "kob/types.h"

// Statuses of all functions here, beside 0 for success.
enum {
  ZIPC_FAILED = 1,      // too little room, damaged input, no memory
  ZIPC_WRONG_MODE = 5,  // nothing was done
  ZIPC_NO_MEMORY = -999,
};

typedef struct ZIPC_STREAM {
  z_stream stream;
  int32_t mode;  // 0 idle, 1 deflating, 2 inflating
} ZIPC_STREAM;

ZIPC_STREAM* ZIPC_init(ZIPC_STREAM* zip);
int32_t ZIPC_deflate_begin(ZIPC_STREAM* zip);
int32_t ZIPC_inflate_begin(ZIPC_STREAM* zip);
// `out_size` brings the room and receives what was written; it stays as it was after a failure.
int32_t ZIPC_deflate(ZIPC_STREAM* zip, void* out, uint32_t* out_size, const void* in,
                     uint32_t in_size);
int32_t ZIPC_inflate(ZIPC_STREAM* zip, void* out, uint32_t* out_size, const void* in,
                     uint32_t in_size);
int32_t ZIPC_deflate_end(ZIPC_STREAM* zip);
int32_t ZIPC_inflate_end(ZIPC_STREAM* zip);
void ZIPC_close(ZIPC_STREAM* zip);
int32_t ZIPC_compress_once(void* out, uint32_t* out_size, const void* in, uint32_t in_size);
int32_t ZIPC_uncompress_once(void* out, uint32_t* out_size, const void* in, uint32_t in_size);

// A stream behind a handle, which init makes and end frees: -65 for null, -999 without memory.
GX_API int32_t GXS_deflate_init(ZIPC_STREAM** holder);
GX_API int32_t GXS_inflate_init(ZIPC_STREAM** holder);
GX_API int32_t GXS_deflate(ZIPC_STREAM* holder, void* out, uint32_t* out_size, const void* in,
                           uint32_t in_size);
GX_API int32_t GXS_inflate(ZIPC_STREAM* holder, void* out, uint32_t* out_size, const void* in,
                           uint32_t in_size);
GX_API int32_t GXS_deflate_end(ZIPC_STREAM* holder);
GX_API int32_t GXS_inflate_end(ZIPC_STREAM* holder);

#endif  // KOB_BASE_CODEC_ZIP_STREAM_H_
