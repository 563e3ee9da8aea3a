// Two channels that are joined, for tests of what crosses them.
#ifndef KOB_TESTS_SUPPORT_CHANNEL_PAIR_H_
#define KOB_TESTS_SUPPORT_CHANNEL_PAIR_H_

#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <cstring>
#include <string>
#include <thread>
#include <vector>

#include "base/protocol/channel.h"
#include "base/system/codepage.h"

namespace kob {

// What the two ends know of each other. A client sees the server's product release.
struct Releases {
  bool operator==(const Releases&) const = default;
  int32_t server = 105000;
  int32_t client = 89319;
  uint32_t old_protocol = 0;
};

class ChannelPair {
 public:
  // CH_KIND_XDR or CH_KIND_IN_PROCESS.
  explicit ChannelPair(int32_t kind, Releases releases = {}) {
    if (kind == CH_KIND_XDR) socketpair(AF_UNIX, SOCK_STREAM, 0, sockets_);
    client = make(kind, releases.old_protocol, &sockets_[0]);
    server = make(kind, releases.old_protocol, &sockets_[1]);
    CH_CMEM_readjust_chanlsys(client, server);
    set_up(client, kClientSide, releases.server);
    set_up(server, kServerSide, releases.client);
  }
  ~ChannelPair() {
    CH_destroy(client);
    CH_destroy(server);
    for (int socket : sockets_)
      if (socket >= 0) close(socket);
  }
  ChannelPair(const ChannelPair&) = delete;

  void close_server_socket() {
    if (sockets_[1] >= 0) close(sockets_[1]);
    sockets_[1] = -1;
  }
  // What the client has sent can still be read, and then nothing more comes.
  void close_client_end() {
    close_link(client);
    if (sockets_[0] >= 0) shutdown(sockets_[0], SHUT_WR);
  }

  // Runs `write` on a thread of its own and `read` on this one. Gives the status of `read`, or that
  // of `write` when the read went well.
  template <class Write, class Read>
  int32_t exchange(Write&& write, Read&& read) {
    int32_t written = GXE_SUCCESS;
    std::thread writer([&] {
      written = write();
      CH_flush(client);
      CH_flush(server);
    });
    const int32_t status = read();
    if (status != GXE_SUCCESS) close_link(client);  // the writer must not wait for ever
    writer.join();
    return status ? status : written;
  }

  // The posts that `write` makes at the client's end, each with its bytes.
  template <class Write>
  std::vector<std::string> posts(Write&& write) {
    std::vector<std::string> result;
    std::atomic<bool> done{false};
    std::thread writer([&] {
      write();
      done = true;
    });
    Slot& in = *server->end->in;
    while (!done || in.has_data()) {
      if (!in.has_data() || !in.take_with(0, [](const char*) {})) continue;
      std::string bytes(in.left(), '\0');
      in.take(bytes.data(), bytes.size());
      result.push_back(bytes);
    }
    writer.join();
    return result;
  }

  // The XDR records that `write` sends from the client's end, without their marks.
  template <class Write>
  std::vector<std::string> records(Write&& write) {
    write();
    CH_flush(client);
    std::vector<std::string> result(1);
    for (uint8_t mark[4]; recv(sockets_[1], mark, 4, MSG_DONTWAIT) == 4;) {
      std::string fragment((mark[0] & 0x7F) << 24 | mark[1] << 16 | mark[2] << 8 | mark[3], '\0');
      recv(sockets_[1], fragment.data(), fragment.size(), MSG_WAITALL);
      result.back() += fragment;
      if (mark[0] & 0x80) result.emplace_back();
    }
    result.pop_back();
    return result;
  }

  CHANLSYS* client;
  CHANLSYS* server;

 private:
  static CHANLSYS* make(int32_t kind, uint32_t old_protocol, const int* socket) {
    return CH_create(kind, old_protocol, socket, kClientSide, nullptr, nullptr);
  }
  static void set_up(CHANLSYS* channel, uint32_t side, int32_t release) {
    CH_set_release(channel, release);
    CH_set_client_or_server(channel, side);
    static GXS_cpgcnv code_page{};
    CH_set_converter(channel, side == kClientSide ? &code_page : nullptr, GXS_ucnv_open,
                     GXS_ucnv_close, GXS_ucnv_fromWChars, GXS_ucnv_toWChars);
  }

  int sockets_[2] = {-1, -1};
};

// Bytes as a record's description gives them: native numbers and texts of a fixed width.
class Bytes {
 public:
  template <class T>
  Bytes& add(T value) {
    bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
    return *this;
  }
  Bytes& text(const std::string& text, size_t width) {
    bytes_ += text + std::string(width - text.size(), '\0');
    return *this;
  }
  Bytes& wide(const std::u16string& text, size_t units) {
    bytes_.append(reinterpret_cast<const char*>(text.data()), 2 * text.size());
    return zeros(2 * (units - text.size()));
  }
  Bytes& zeros(size_t count) {
    bytes_.append(count, '\0');
    return *this;
  }
  // XDR: big-endian, in units of 4 bytes.
  Bytes& xdr(int32_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes_ += static_cast<char>(value >> shift);
    return *this;
  }
  Bytes& hyper(int64_t value) {
    return xdr(static_cast<int32_t>(value >> 32)).xdr(static_cast<int32_t>(value));
  }
  Bytes& real(double value) {
    int64_t bits;
    memcpy(&bits, &value, 8);
    return hyper(bits);
  }
  // A text within an XDR record: its length with the terminator, the bytes, padding.
  Bytes& record_string(const std::string& text) {
    xdr(static_cast<int32_t>(text.size()) + 1);
    return this->text(text, (text.size() + 4) / 4 * 4);
  }
  // An XDR string.
  Bytes& xdr_string(const std::string& text) {
    xdr(static_cast<int32_t>(text.size()));
    return this->text(text, (text.size() + 3) / 4 * 4);
  }
  operator std::string() const { return bytes_; }
  const std::string& str() const { return bytes_; }

 private:
  std::string bytes_;
};

}  // namespace kob

#endif  // KOB_TESTS_SUPPORT_CHANNEL_PAIR_H_
