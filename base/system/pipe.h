// Items on a pair of pipes: how a client sends its login to a server, before they have a channel.
// Integers are 4 or 2 bytes in the machine's order; a text is its length in 4 bytes, then its bytes
// or units without a terminator. An empty text is never sent. All give 0, or -1 when the other side
// is gone, an item is not whole, or a length can't be true.
#ifndef KOB_BASE_SYSTEM_PIPE_H_
#define KOB_BASE_SYSTEM_PIPE_H_

#include <sys/socket.h>

#include <cerrno>
#include <cstring>
#include <string>

#include "base/system/text.h"

// Handles are descriptors of sockets, so that writing to a peer who is gone is an error, not a
// signal.
typedef int64_t LO_HANDLE;

GX_API int32_t LO_write_long(LO_HANDLE pipe, int32_t value);
GX_API int32_t LO_write_short(LO_HANDLE pipe, int16_t value);
GX_API int32_t LO_write_string(LO_HANDLE pipe, const char* text);
GX_API int32_t LO_write_nstring(LO_HANDLE pipe, const WChar* text);
GX_API int32_t LO_read_long(LO_HANDLE pipe, int32_t* value);
GX_API int32_t LO_read_short(LO_HANDLE pipe, int16_t* value);
// The buffer must hold GXS_MAX_PIPE_TEXT characters and a terminator; longer texts are refused.
// Inside the library use the readers below.
enum { GXS_MAX_PIPE_TEXT = 65535 };
GX_API int32_t LO_read_string(LO_HANDLE pipe, char* text);
GX_API int32_t LO_read_nstring(LO_HANDLE pipe, WChar* text);

// Named pipes, for server programs: local sockets that the server listens on. The client waits up
// to ten seconds for each, and so does the server for its client.
GX_API int32_t LO_open_client(const char* write_name, const char* read_name, LO_HANDLE* write_pipe,
                              LO_HANDLE* read_pipe);
GX_API int32_t LO_open_server(LO_HANDLE write_channel, LO_HANDLE read_channel);
GX_API int32_t LO_wait_for_client(void*, void*, void*);  // always 1
GX_API int32_t LO_disconnect(LO_HANDLE pipe);            // these two give 1 on success
GX_API int32_t LO_close(LO_HANDLE pipe);

namespace kob::pipe {

// Server libraries call these two, which libkob.so doesn't export.
inline bool read_all(LO_HANDLE pipe, void* data, size_t size) {
  char* at = static_cast<char*>(data);
  while (size > 0) {
    const ssize_t got = ::recv(static_cast<int>(pipe), at, size, 0);
    if (got < 0 && errno == EINTR) continue;
    if (got <= 0) return false;
    at += got;
    size -= got;
  }
  return true;
}

inline bool write_all(LO_HANDLE pipe, const void* data, size_t size) {
  const char* at = static_cast<const char*>(data);
  while (size > 0) {
    const ssize_t sent = ::send(static_cast<int>(pipe), at, size, MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent <= 0) return false;
    at += sent;
    size -= sent;
  }
  return true;
}

// -1 for a text of more than `limit` bytes or units.
int32_t read(LO_HANDLE pipe, std::string* text, size_t limit);
int32_t read(LO_HANDLE pipe, Text* text, size_t limit);
// Items that go out together, so that the other side is woken once. Server libraries use it, too,
// which find no more in libkob.so than what that exports: so all of it stands here.
class Parcel {
 public:
  ~Parcel() { explicit_bzero(bytes_.data(), bytes_.size()); }  // there may be a secret in it
  Parcel& add(int32_t number) { return add_bytes(&number, sizeof number); }
  Parcel& add(std::string_view text) { return add_text(text); }
  Parcel& add(TextView text) { return add_text(text); }
  // False when the other side is gone, or a text was empty.
  bool send(LO_HANDLE pipe) const {
    return !has_empty_text_ && write_all(pipe, bytes_.data(), bytes_.size());
  }

 private:
  Parcel& add_bytes(const void* bytes, size_t size) {
    bytes_.append(static_cast<const char*>(bytes), size);
    return *this;
  }
  template <class Char>
  Parcel& add_text(std::basic_string_view<Char> text) {
    has_empty_text_ |= text.empty();
    return add(static_cast<int32_t>(text.size()))
        .add_bytes(text.data(), text.size() * sizeof(Char));
  }

  std::string bytes_;
  bool has_empty_text_ = false;
};

// Waits until there is something to read or the other side is gone. False after the time.
bool wait_readable(LO_HANDLE pipe, int milliseconds);

}  // namespace kob::pipe

#endif  // KOB_BASE_SYSTEM_PIPE_H_
