// The frame of a request on a stream, for programs on the server's side of the product; see
// client/connection/request_frame.h. Inside the library it is stream_call() in stream.h.
#ifndef KOB_CLIENT_STREAM_STREAM_FRAME_H_
#define KOB_CLIENT_STREAM_STREAM_FRAME_H_

#include "kob/stream.h"

GX_API void GXS_clear_stream_error(GX_STREAM* stream);
// Keeps the status, a failure with its text, notes with `flag` what it tells of the connection, and
// releases the connection's lock. Gives the status. A stream whose connection is none
// (GXE_BAD_CONNECTION) or has no server any more (GXE_NOT_STARTED) is parted from it, and the lock
// stays as it is. GXE_STREAM_NOT_FOUND touches nothing.
GX_API int32_t GXS_stream_return(GX_STREAM* stream, int32_t status, int32_t flag);

#endif  // KOB_CLIENT_STREAM_STREAM_FRAME_H_
