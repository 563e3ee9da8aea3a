/*
 * Runs an XDR record stream over a socket and keeps its state in an XdrStream, which the handle's
 * x_public points to. The direction in x_op also tells whether a record is open: XDR_ENCODE means
 * that one still has to be ended. begin_write and XDR_flush go by this, and begin_read flushes
 * first, so requests leave before an answer is awaited. The two socket callbacks move the bytes,
 * and the blob functions code the parts of a long value within a record.
 */
#include "base/protocol/xdr_stream.h"

#include <poll.h>
#include <sys/socket.h>

#include <cerrno>
#include <new>

namespace kob {

bool begin_write(XDR* xdr) {
  XdrStream* stream = stream_of(xdr);
  if (xdr->x_op == XDR_ENCODE) {
    stream->in_blob = false;
    // FALSE ends the record without asking for it to be sent. Of three items in a row, the first
    // just turns the direction, the next two each end the one before, and a flush ends the third.
    return xdrrec_endofrecord(xdr, FALSE);
  }
  xdr->x_op = XDR_ENCODE;
  return true;
}

bool begin_read(XDR* xdr) {
  if (XDR_flush(xdr) != GXE_SUCCESS) return false;
  return true;
}

}  // namespace kob

using kob::stream_of;
using kob::XdrStream;

XDR* XDR_create(const int* socket, uint32_t send_size, uint32_t receive_size) {
  auto* stream = new (std::nothrow) XdrStream;
  if (!stream) return nullptr;
  stream->socket = *socket;
  // The stream's own copy of the socket: the caller's variable may go away.
  xdrrec_create(&stream->xdr, send_size, receive_size, &stream->socket, XDR_socket_recv,
                XDR_socket_send);
  // xdrrec_create returns no status; a private pointer that is still null shows that it found no
  // memory.
  if (!stream->xdr.x_private) {
    delete stream;
    return nullptr;
  }
  stream->xdr.x_public = reinterpret_cast<char*>(stream);
  stream->xdr.x_op = XDR_DECODE;
  // A new record stream stands at the end of a record, and this step lets the first read fetch
  // one.
  xdrrec_skiprecord(&stream->xdr);  // reads nothing yet
  return &stream->xdr;
}

void XDR_destroy(XDR* xdr, int32_t send_pending) {
  if (!xdr) return;
  // Without this, what still waits in the send buffer is dropped. The socket stays open in either
  // case.
  if (send_pending) XDR_flush(xdr);
  XdrStream* stream = stream_of(xdr);
  // Frees the library's buffers first, since the handle itself is part of the stream deleted next.
  xdr_destroy(xdr);
  delete stream;
}

int32_t XDR_flush(XDR* xdr) {
  if (xdr->x_op != XDR_ENCODE) return GXE_SUCCESS;
  stream_of(xdr)->in_blob = false;
  const bool sent = xdrrec_endofrecord(xdr, TRUE);
  // Done after a failure too, so a second flush has nothing to send and returns success.
  xdr->x_op = XDR_DECODE;
  return sent ? GXE_SUCCESS : GXE_FAILED;
}

void XDR_set_release(XDR* xdr, int32_t release) {
  stream_of(xdr)->release = release;
}

int32_t XDR_set_converter(XDR* xdr, uint32_t side, void* object, void* converter,
                          kob::FromWide from_wide, kob::ToWide to_wide) {
  XdrStream* stream = stream_of(xdr);
  // Both the form of strings and the text coder follow from the release, so XDR_set_release must
  // come before this call.
  stream->plain_strings = !kob::kScsuTexts.reached(side, stream->release);
  return kob::set_up(&stream->text, side, stream->release, object, converter, from_wide, to_wide);
}

void XDR_set_read_mode(XDR* xdr) {
  xdr->x_op = XDR_DECODE;
}

void XDR_set_write_mode(XDR* xdr) {
  xdr->x_op = XDR_ENCODE;
}

int32_t XDR_next_record(XDR* xdr) {
  return xdrrec_skiprecord(xdr);
}

int32_t XDR_socket_recv(void* socket, void* buffer, int32_t length) {
  for (;;) {
    const ssize_t count = recv(*static_cast<int*>(socket), buffer, length, 0);
    if (count > 0) return static_cast<int32_t>(count);
    // A closed connection gives 0 and counts as broken; an interrupted call is repeated.
    if (count == 0 || errno != EINTR) return -1;
  }
}

int32_t XDR_socket_send(void* socket, void* buffer, int32_t length) {
  const char* next = static_cast<const char*>(buffer);
  // A send may take just a part: of 10 bytes it may accept 4, and the loop goes on with the other
  // 6.
  for (int32_t left = length; left > 0;) {
    // A peer that is gone is a status here, not a signal that ends the process.
    const ssize_t count = send(*static_cast<int*>(socket), next, left, MSG_NOSIGNAL);
    if (count > 0) {
      next += count;
      left -= static_cast<int32_t>(count);
    } else if (count == 0 || errno != EINTR) {
      return -1;
    }
  }
  return length;
}

bool_t XDR_blob_seg(XDR* xdr, char* bytes, int32_t* length, int32_t* last) {
  if (!length) return TRUE;
  if (!xdr_int32_t(xdr, length) || !xdr_int32_t(xdr, last)) return FALSE;
  // An empty segment is complete without bytes; a negative length fails.
  if (*length < 1) return *length == 0;
  return xdr->x_op == XDR_ENCODE ? XDR_PUTBYTES(xdr, bytes, static_cast<uint32_t>(*length))
                                 : XDR_GETBYTES(xdr, bytes, static_cast<uint32_t>(*length));
}

bool_t XDR_blob_end(XDR* xdr, int32_t total) {
  // Segments carry no filling of their own, so it depends on the whole blob: a total of 10 leaves
  // 2 over and takes 2 zeros.
  const uint32_t rest = static_cast<uint32_t>(total) % 4;
  if (rest == 0) return TRUE;
  char zeros[4] = {};
  return xdr->x_op == XDR_ENCODE ? XDR_PUTBYTES(xdr, zeros, 4 - rest)
                                 : XDR_GETBYTES(xdr, zeros, 4 - rest);
}
