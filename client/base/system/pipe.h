// Items on a pair of pipes: how a client sends its login to a server, before they have a channel.
// Integers are 4 or 2 bytes in the machine's order; a text is its length in 4 bytes, then its bytes
// or units without a terminator. An empty text is never sent. All give 0, or -1 when the other side
// is gone, an item is not whole, or a length can't be true.
#ifndef KOB_CLIENT_BASE_SYSTEM_PIPE_H_
#define KOB_CLIENT_BASE_SYSTEM_PIPE_H_

#include <string>

#include "client/base/system/text.h"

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

// -1 for a text of more than `limit` bytes or units.
int32_t read(LO_HANDLE pipe, std::string* text, size_t limit);
int32_t read(LO_HANDLE pipe, Text* text, size_t limit);
// Items that go out together, so that the other side is woken once.
class Parcel {
 public:
  ~Parcel();  // wipes what may be secret
  Parcel& add(int32_t number);
  Parcel& add(std::string_view text);
  Parcel& add(TextView text);
  // False when the other side is gone, or a text was empty.
  bool send(LO_HANDLE pipe) const;

 private:
  template <class Char>
  Parcel& add_text(std::basic_string_view<Char> text);
  std::string bytes_;
  bool has_empty_text_ = false;
};

// Waits until there is something to read or the other side is gone. False after the time.
bool wait_readable(LO_HANDLE pipe, int milliseconds);

}  // namespace kob::pipe

#endif  // KOB_CLIENT_BASE_SYSTEM_PIPE_H_
