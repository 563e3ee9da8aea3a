/*
 * Exchanges numbers and texts between two processes over Unix sockets, with one connection for
 * each direction. A client connects by name, trying again until the server listens; a server turns
 * its listening sockets into connections under the same handles. After that both sides must read
 * in the order and types in which the other writes, since no message carries a mark of its kind. A
 * text travels as its length in a 32-bit number, followed by its characters without a terminator.
 */
#include "base/system/pipe.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <thread>

namespace {

using kob::pipe::read_all;
using kob::pipe::write_all;

constexpr int kWaitMs = 10000;
constexpr int kRetryMs = 50;

template <class Char>
int32_t write_text(LO_HANDLE pipe, const Char* text) {
  const size_t length = std::char_traits<Char>::length(text);
  // An empty text can't be sent: the reader takes a length below 1 for an error.
  if (length == 0 || length > INT32_MAX) return -1;
  const int32_t count = static_cast<int32_t>(length);
  // The length counts characters, not bytes: a wide text of 3 units sends the number 3 and then 6
  // bytes.
  return write_all(pipe, &count, sizeof count) && write_all(pipe, text, length * sizeof(Char)) ? 0
                                                                                               : -1;
}

template <class Char>
int32_t read_text(LO_HANDLE pipe, std::basic_string<Char>* text, size_t limit) {
  int32_t count = 0;
  // The length comes from the other side, so it is checked before any memory is reserved for it.
  // The limit counts characters too.
  if (!read_all(pipe, &count, sizeof count) || count < 1 || static_cast<size_t>(count) > limit)
    return -1;
  text->resize(count);
  return read_all(pipe, text->data(), count * sizeof(Char)) ? 0 : -1;
}

template <class Char>
int32_t read_into(LO_HANDLE pipe, Char* buffer) {
  std::basic_string<Char> text;
  // The text is read into a string first, so a failure leaves the buffer untouched. The buffer
  // must hold GXS_MAX_PIPE_TEXT characters and a terminator.
  if (read_text(pipe, &text, GXS_MAX_PIPE_TEXT) != 0) return -1;
  text.copy(buffer, text.size());
  buffer[text.size()] = 0;
  return 0;
}

// A connection to the listening socket of that name, or -1 once the time is over.
int connect_to(const char* name) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  // A name as long as the field would leave no room for its terminator.
  if (strlen(name) >= sizeof address.sun_path) return -1;
  strcpy(address.sun_path, name);
  // The server may not be listening yet, so a refusal is no final answer. With 50 ms between
  // tries, 10000 ms allow 201 of them; only the pauses are counted.
  for (int waited = 0;; waited += kRetryMs) {
    // Each try needs a new socket, as the state of one is unspecified after a failed connect.
    const int pipe = socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (pipe < 0) return -1;
    if (connect(pipe, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0) return pipe;
    close(pipe);
    if (waited >= kWaitMs) return -1;
    std::this_thread::sleep_for(std::chrono::milliseconds(kRetryMs));
  }
}

// Takes a client's connection in place of the listening socket, so that the caller's handle stays
// valid.
bool accept_client(LO_HANDLE channel) {
  const int listening = static_cast<int>(channel);
  if (!kob::pipe::wait_readable(listening, kWaitMs)) return false;
  const int client = accept4(listening, nullptr, nullptr, SOCK_CLOEXEC);
  if (client < 0) return false;
  // dup3 closes the listening socket and puts the connection under its number in one step. The
  // client's first descriptor is then a spare and is closed, whether or not this worked.
  const bool replaced = dup3(client, listening, O_CLOEXEC) == listening;
  close(client);
  return replaced;
}

}  // namespace

namespace kob::pipe {

int32_t read(LO_HANDLE pipe, std::string* text, size_t limit) {
  return read_text(pipe, text, limit);
}
int32_t read(LO_HANDLE pipe, Text* text, size_t limit) {
  return read_text(pipe, text, limit);
}

bool wait_readable(LO_HANDLE pipe, int milliseconds) {
  pollfd wanted{static_cast<int>(pipe), POLLIN, 0};
  // True also when the other side has hung up: it means that a read won't wait, not that data is
  // there. A timeout and an error both give false.
  return poll(&wanted, 1, milliseconds) > 0;
}

}  // namespace kob::pipe

int32_t LO_write_long(LO_HANDLE pipe, int32_t value) {
  return write_all(pipe, &value, sizeof value) ? 0 : -1;
}
int32_t LO_write_short(LO_HANDLE pipe, int16_t value) {
  return write_all(pipe, &value, sizeof value) ? 0 : -1;
}
int32_t LO_write_string(LO_HANDLE pipe, const char* text) {
  return write_text(pipe, text);
}
int32_t LO_write_nstring(LO_HANDLE pipe, const WChar* text) {
  return write_text(pipe, text);
}
int32_t LO_read_long(LO_HANDLE pipe, int32_t* value) {
  return read_all(pipe, value, sizeof *value) ? 0 : -1;
}
int32_t LO_read_short(LO_HANDLE pipe, int16_t* value) {
  return read_all(pipe, value, sizeof *value) ? 0 : -1;
}
int32_t LO_read_string(LO_HANDLE pipe, char* text) {
  return read_into(pipe, text);
}
int32_t LO_read_nstring(LO_HANDLE pipe, WChar* text) {
  return read_into(pipe, text);
}

// The handles are set only when both connections stand; if the second fails, the first is closed
// again.
int32_t LO_open_client(const char* write_name, const char* read_name, LO_HANDLE* write_pipe,
                       LO_HANDLE* read_pipe) {
  const int reading = connect_to(read_name);
  if (reading < 0) {
    std::fprintf(stderr, "error waiting for read pipe (%d)\n", errno);
    return -1;
  }
  const int writing = connect_to(write_name);
  if (writing < 0) {
    std::fprintf(stderr, "error waiting for write pipe (%d)\n", errno);
    close(reading);
    return -1;
  }
  *read_pipe = reading;
  *write_pipe = writing;
  return 0;
}

int32_t LO_open_server(LO_HANDLE write_channel, LO_HANDLE read_channel) {
  if (!accept_client(write_channel)) return -1;
  if (accept_client(read_channel)) return 0;
  // The first channel is already a connection, so its client is told that nothing follows. The
  // handle stays open and is still the caller's to close.
  LO_disconnect(write_channel);
  return -1;
}

// Nothing is left to wait for here, as LO_open_server does the waiting itself.
int32_t LO_wait_for_client(void*, void*, void*) {
  return 1;
}
// Gives 1 on success and 0 on failure, unlike the reading and writing functions. It ends the
// traffic in both directions but keeps the descriptor, which LO_close must still release.
int32_t LO_disconnect(LO_HANDLE pipe) {
  return shutdown(static_cast<int>(pipe), SHUT_RDWR) == 0;
}
int32_t LO_close(LO_HANDLE pipe) {
  return close(static_cast<int>(pipe)) == 0;
}
