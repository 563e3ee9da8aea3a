// Stands between a PostgreSQL server and its clients, and sees what the server says: it may say
// something else, or break off before it has said it.
#ifndef KOB_TESTS_SUPPORT_BETWEEN_H_
#define KOB_TESTS_SUPPORT_BETWEEN_H_

#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <functional>
#include <string>
#include <thread>
#include <vector>

namespace kob::test {

class Between {
 public:
  // What the server has said, to be changed, and on which connection, from 0. False ends that
  // before the client hears it.
  using Hear = std::function<bool(std::string& bytes, size_t connection)>;

  // Both are folders with the socket of a server.
  Between(const std::string& server, const std::string& here, Hear hear)
      : server_(server + kSocket), here_(here + kSocket), hear_(std::move(hear)) {
    sockaddr_un address = address_of(here_);
    EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    EXPECT_EQ(listen(listener_, 5), 0);
    accepting_ = std::thread([this] {
      for (int client; (client = accept(listener_, nullptr, nullptr)) >= 0;)
        links_.emplace_back([this, client, number = links_.size()] { serve(client, number); });
    });
  }
  ~Between() {
    is_over_ = true;
    shutdown(listener_, SHUT_RDWR);
    accepting_.join();
    for (std::thread& link : links_) link.join();
    close(listener_);
    unlink(here_.c_str());
  }
  Between(const Between&) = delete;

 private:
  static constexpr char kSocket[] = "/.s.PGSQL.5432";

  static sockaddr_un address_of(const std::string& path) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    EXPECT_LT(path.size(), sizeof address.sun_path);
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    return address;
  }
  void serve(int client, size_t number) {
    const int server = socket(AF_UNIX, SOCK_STREAM, 0);
    const sockaddr_un address = address_of(server_);
    EXPECT_EQ(connect(server, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    pollfd ends[] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
    std::string bytes;
    for (bool goes_on = true; goes_on && !is_over_;) {
      poll(ends, 2, 50);
      for (const bool is_server : {false, true}) {
        if (!ends[is_server].revents || !goes_on) continue;
        bytes.resize(1 << 16);
        const ssize_t length = read(ends[is_server].fd, bytes.data(), bytes.size());
        bytes.resize(length > 0 ? static_cast<size_t>(length) : 0);
        goes_on = length > 0 && (!is_server || hear_(bytes, number)) &&
                  send(ends[!is_server].fd, bytes.data(), bytes.size(), MSG_NOSIGNAL) >= 0;
      }
    }
    close(client);
    close(server);
  }

  const std::string server_, here_;
  const Hear hear_;
  const int listener_ = socket(AF_UNIX, SOCK_STREAM, 0);
  std::atomic<bool> is_over_ = false;
  std::vector<std::thread> links_;
  std::thread accepting_;
};

}  // namespace kob::test

#endif  // KOB_TESTS_SUPPORT_BETWEEN_H_
