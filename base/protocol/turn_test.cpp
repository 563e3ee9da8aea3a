#include "base/protocol/turn.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "base/protocol/channel.h"
#include "base/protocol/primitives.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using namespace std::chrono_literals;

enum : int32_t { kThread, kHome, kNote, kAnswer, kEnd };

// A server that leaves its stack between commands, and the client's side of what it knows.
class Server {
 public:
  ~Server() { end(); }

  // On which thread it serves.
  int32_t thread() {
    int32_t id = 0;
    command(kThread, {});
    EXPECT_EQ(CH_read_long(pair_.client, &id), GXE_SUCCESS);
    part();
    return id;
  }
  // The same, when it goes home before it answers.
  int32_t thread_at_home() {
    int32_t id = 0;
    command(kHome, {});
    EXPECT_EQ(CH_read_long(pair_.client, &id), GXE_SUCCESS);
    return id;
  }
  // Nobody waits for this one.
  void note() {
    command(kNote, {});
    part();
  }
  // Sends some bytes, and has others sent back in pieces.
  void exchange(size_t sent, int32_t pieces, int32_t size) {
    const std::vector<char> bytes(sent, 'c');
    command(kAnswer, bytes);
    ASSERT_EQ(CH_write_long(pair_.client, pieces), GXE_SUCCESS);
    ASSERT_EQ(CH_write_long(pair_.client, size), GXE_SUCCESS);
    std::vector<char> piece(size);
    for (int32_t i = 0; i < pieces; ++i) {
      ASSERT_TRUE(pair_.client->end->take(piece.data(), piece.size()));
      ASSERT_EQ(piece, std::vector<char>(size, static_cast<char>('a' + i % 20)));
    }
    int32_t sum = 0;
    ASSERT_EQ(CH_read_long(pair_.client, &sum), GXE_SUCCESS);
    ASSERT_EQ(sum, static_cast<int32_t>(sent) * 'c');
    part();
  }
  bool is_answered() {
    int32_t number;
    return CH_read_long(pair_.client, &number) == GXE_SUCCESS;
  }
  void end() {
    if (!thread_.joinable()) return;
    close_link(pair_.client);
    thread_.join();
    EXPECT_EQ(ended_on_, own_);
  }

  std::atomic<int32_t> own_{0}, notes{0};

 private:
  void command(int32_t code, const std::vector<char>& bytes) {
    ASSERT_EQ(CH_write_command(pair_.client, code), GXE_SUCCESS);
    ASSERT_EQ(CH_write_long(pair_.client, static_cast<int32_t>(bytes.size())), GXE_SUCCESS);
    ASSERT_TRUE(pair_.client->end->post(bytes.data(), bytes.size()));
  }
  void part() { pair_.client->end->out->part(); }

  void serve() {
    own_ = gettid();
    int32_t code = 0;
    while (!CH_await_command(pair_.server, &code) && serve(code)) {
    }
    CH_come_home(pair_.server);
    ended_on_ = gettid();
  }
  bool serve(int32_t code) {
    CHANLSYS* channel = pair_.server;
    int32_t size = 0;
    if (CH_read_long(channel, &size)) return false;
    std::vector<char> bytes(size);
    if (!channel->end->take(bytes.data(), bytes.size())) return false;
    if (code == kHome) CH_come_home(channel);
    if (code == kThread || code == kHome) return !CH_write_long(channel, gettid());
    if (code == kNote) return ++notes > 0;
    int32_t pieces = 0;
    if (CH_read_long(channel, &pieces) || CH_read_long(channel, &size)) return false;
    for (int32_t i = 0; i < pieces; ++i) {
      const std::vector<char> piece(size, static_cast<char>('a' + i % 20));
      if (!channel->end->post(piece.data(), piece.size())) return false;
      if (i % 7 == 3) CH_may_work_beside(channel, 1);
    }
    return !CH_write_long(channel, std::accumulate(bytes.begin(), bytes.end(), 0));
  }

  ChannelPair pair_{CH_KIND_IN_PROCESS};
  int32_t ended_on_ = -1;
  std::thread thread_{[this] { serve(); }};
};

// Who waits serves himself, whichever thread he is; what nobody waits for is done all the same.
TEST(Turn, IsTheClientsWhileHeWaits) {
  if (!Stack::kCanBeLeft) GTEST_SKIP();
  Server server;
  // Once it rests, which takes a busy machine a while.
  const auto becomes_ours = [&] {
    while (server.thread() != gettid()) std::this_thread::sleep_for(1ms);
  };
  becomes_ours();
  std::thread([&] { EXPECT_EQ(server.thread(), gettid()); }).join();
  for (int notes = 1; notes < 5; ++notes) {
    server.note();
    while (server.notes < notes) std::this_thread::yield();
    std::this_thread::sleep_for(notes % 2 ? 0ms : 5ms);
  }
  becomes_ours();
}

// The client may lose its processor just when the server's own thread goes on.
TEST(Turn, GoesHomeInTheMiddleOfACommand) {
  Server server;
  for (int i = 0; i < 10'000; ++i) ASSERT_EQ(server.thread_at_home(), server.own_) << i;
}

// Requests and answers that don't fit into the link, in any order, while the threads change.
TEST(Turn, ChangesInTheMiddleOfACommand) {
  Server server;
  const size_t sent[] = {0, 10, 40'000, 300'000};
  const struct {
    int32_t pieces, size;
  } answers[] = {{0, 1}, {1, 10}, {1000, 500}, {3, 100'000}, {20, 20'000}};
  uint32_t mixed = 1;
  for (int i = 0; i < 2000; ++i) {
    mixed = mixed * 1664525 + 1013904223;
    const auto& answer = answers[(mixed >> 8) % std::size(answers)];
    if (mixed >> 28 == 0) server.note();
    ASSERT_NO_FATAL_FAILURE(
        server.exchange(sent[(mixed >> 16) % std::size(sent)], answer.pieces, answer.size));
    if (mixed >> 27 == 1) std::this_thread::sleep_for(1ms);
  }
}

// Whoever waits for what nobody will ever write hears that. And a server always ends at home, in
// whatever state the link is closed.
TEST(Turn, EndsOnItsOwnThread) {
  for (int i = 0; i < 200; ++i) {
    Server server;
    if (i % 4 > 1) server.exchange(i, 2, 50);
    if (i % 8 > 5) std::this_thread::sleep_for(1ms);
    if (i % 2) EXPECT_FALSE(server.is_answered());
    server.end();
  }
}

}  // namespace
}  // namespace kob
