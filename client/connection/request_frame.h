// The frame of a request for programs on the server's side of the product, which call the library
// by these names. Inside the library it is request() in request.h.
//
//   if (int32_t status = GXS_connection_ok(connection)) return status;  // takes the lock
//   GXS_clear_connection_error(connection);
//   int32_t status = GXS_srvr_command(channel, code);
//   ... arguments, status and results with the channel's items; what fails there is GXE_NETWORK_IO
//   return GXS_connection_return(connection, status, 1);                // gives the lock back
#ifndef KOB_CLIENT_CONNECTION_REQUEST_FRAME_H_
#define KOB_CLIENT_CONNECTION_REQUEST_FRAME_H_

#include "base/protocol/channel.h"
#include "kob/connection.h"

GX_API void GXS_clear_connection_error(GX_CONNECTION* connection);
// GXE_NETWORK_IO when the channel is closed.
GX_API int32_t GXS_srvr_command(CHANLSYS* channel, int32_t command);
// Keeps a failure with its text, notes with `flag` what it tells of the connection itself, and
// releases the lock. Gives the status. GXE_BAD_CONNECTION touches nothing: the handle may be none.
GX_API int32_t GXS_connection_return(GX_CONNECTION* connection, int32_t status, int32_t flag);

#endif  // KOB_CLIENT_CONNECTION_REQUEST_FRAME_H_
