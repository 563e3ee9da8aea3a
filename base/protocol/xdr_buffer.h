// A stream of XDR values (RFC 4506) over two functions of the caller, for files. Written values
// pile up in a buffer that goes out when it is three quarters full; read values come from a buffer
// that is filled when it runs dry.
//
// The coders code one value in the direction of the stream: 1, or 0 when that failed. "long" is 32
// bits.
#ifndef KOB_BASE_PROTOCOL_XDR_BUFFER_H_
#define KOB_BASE_PROTOCOL_XDR_BUFFER_H_

#include <cstddef>

#include "kob/types.h"

typedef struct XDRBUF XDRBUF;

// Moves `count` bytes and says how many it moved: the writer all of them, the reader at least one
// while there are any. At the end it is called with a null buffer and a count of 0xFFFFFFFF, and
// gives 0.
typedef int32_t (*XDRBUF_callback)(void* user_data, void* bytes, uint32_t count);

enum { XDRBUF_ENCODE = 0, XDRBUF_DECODE = 1 };

// `size` is rounded up to at least 4,096; minus a size, from -64 on, asks for just that one.
GX_API int32_t XDRBUF_create(XDRBUF** handle, int32_t size, int32_t direction, void* user_data,
                             XDRBUF_callback read, XDRBUF_callback write, int32_t scratch_size);
// Writes what is left and tells the callback of the end. When either fails nothing is freed, so
// that the caller can try again.
GX_API int32_t XDRBUF_destroy(XDRBUF* handle);
GX_API int32_t XDRBUF_flush(XDRBUF* handle);
GX_API int32_t XDRBUF_trash(XDRBUF* handle);  // drops what the buffer holds
GX_API int32_t XDRBUF_send_end_of_file(XDRBUF* handle);
GX_API int32_t XDRBUF_get_operation_code(const XDRBUF* handle, int32_t* direction);
GX_API int32_t XDRBUF_is_encode(const XDRBUF* handle);
GX_API int32_t XDRBUF_is_decode(const XDRBUF* handle);

// n + 4 bytes, since readers of padded values may write up to a multiple of 4. Null without memory;
// the old block then stays as it was.
GX_API void* XDRBUF_mem_alloc(size_t n);
GX_API void* XDRBUF_mem_realloc(void* block, size_t n);

GX_API int32_t XDRBUF_bool(XDRBUF* handle, int32_t* value);
GX_API int32_t XDRBUF_short(XDRBUF* handle, int16_t* value);
GX_API int32_t XDRBUF_int(XDRBUF* handle, int32_t* value);
GX_API int32_t XDRBUF_u_int(XDRBUF* handle, uint32_t* value);
GX_API int32_t XDRBUF_long(XDRBUF* handle, int32_t* value);
GX_API int32_t XDRBUF_u_long(XDRBUF* handle, uint32_t* value);
GX_API int32_t XDRBUF_int64(XDRBUF* handle, int64_t* value);
GX_API int32_t XDRBUF_float(XDRBUF* handle, float* value);
GX_API int32_t XDRBUF_double(XDRBUF* handle, double* value);
// `length` bytes and zeros up to a multiple of 4.
GX_API int32_t XDRBUF_opaque(XDRBUF* handle, void* bytes, uint32_t length);
// A text of at most `limit` bytes; a longer one is cut when written and refused when read. Reading,
// *text must have room for limit + 1.
GX_API int32_t XDRBUF_string(XDRBUF* handle, char** text, uint32_t limit);

#endif  // KOB_BASE_PROTOCOL_XDR_BUFFER_H_
