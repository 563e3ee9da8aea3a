// The transport over a socket: XDR (RFC 4506) in RPC record marking (RFC 5531), one record per
// item. Records pile up in the send buffer and leave together at the first read. Server programs
// use it.
#ifndef KOB_BASE_PROTOCOL_XDR_STREAM_H_
#define KOB_BASE_PROTOCOL_XDR_STREAM_H_

#include <rpc/rpc.h>

#include "base/protocol/release.h"
#include "base/protocol/text_coder.h"

namespace kob {

// What lies behind the XDR handle of a channel.
struct XdrStream {
  XDR xdr{};  // first, so that the handle is the stream
  int socket = -1;
  bool in_blob = false;  // segments of a blob share one record
  int32_t release = 0;
  uint32_t side = kClientSide;
  bool plain_strings = false;  // texts in records as XDR strings, without a count of their own
  TextCoder text;
};

// A memory stream has none.
inline XdrStream* stream_of(XDR* xdr) {
  return reinterpret_cast<XdrStream*>(xdr->x_public);
}

// The longest encoded text, terminator included, that a record's field takes. Peers have a buffer
// of this size.
constexpr uint32_t kXdrTextSize = 4096;
// What one item may make a reader allocate before its bytes are there.
constexpr uint32_t kLargestXdrItem = 1u << 28;

// Ends the item before and begins one. Whoever reads sends what was written.
bool begin_write(XDR* xdr);
bool begin_read(XDR* xdr);

// One item: 0, or GXE_FAILED when the coder or the stream failed. After a failed read the stream
// stands inside the item, and nothing brings it back in step.
template <class Code>
int32_t write_item(XDR* xdr, Code&& code) {
  return begin_write(xdr) && code(xdr) ? GXE_SUCCESS : GXE_FAILED;
}
template <class Code>
int32_t read_item(XDR* xdr, Code&& code) {
  return begin_read(xdr) && code(xdr) && xdrrec_skiprecord(xdr) ? GXE_SUCCESS : GXE_FAILED;
}

}  // namespace kob

// Null without memory. The socket is the caller's.
GX_API XDR* XDR_create(const int* socket, uint32_t send_size, uint32_t receive_size);
GX_API void XDR_destroy(XDR* xdr, int32_t send_pending);
GX_API int32_t XDR_flush(XDR* xdr);
GX_API void XDR_set_release(XDR* xdr, int32_t release);
GX_API int32_t XDR_set_converter(XDR* xdr, uint32_t side, void* object, void* converter,
                                 kob::FromWide from_wide, kob::ToWide to_wide);
GX_API void XDR_set_read_mode(XDR* xdr);
GX_API void XDR_set_write_mode(XDR* xdr);
GX_API int32_t XDR_next_record(XDR* xdr);
// The callbacks of the record stream. -1 for a closed or broken socket.
GX_API int32_t XDR_socket_recv(void* socket, void* buffer, int32_t length);
GX_API int32_t XDR_socket_send(void* socket, void* buffer, int32_t length);
// Parts of a blob inside a record: length, last flag, bytes; and zeros up to a multiple of 4.
GX_API bool_t XDR_blob_seg(XDR* xdr, char* bytes, int32_t* length, int32_t* last);
GX_API bool_t XDR_blob_end(XDR* xdr, int32_t total);

#endif  // KOB_BASE_PROTOCOL_XDR_STREAM_H_
