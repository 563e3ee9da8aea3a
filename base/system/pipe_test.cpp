#include "base/system/pipe.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <thread>

#include "tests/support/temp_folder.h"

namespace {

struct Pair {
  Pair() { socketpair(AF_UNIX, SOCK_STREAM, 0, ends); }
  ~Pair() { close(ends[0]), close(ends[1]); }
  int ends[2];
};

TEST(Pipe, ItemsHaveTheirFixedBytes) {
  Pair pair;
  EXPECT_EQ(LO_write_string(pair.ends[0], "abc"), 0);
  EXPECT_EQ(LO_write_nstring(pair.ends[0], u"ab"), 0);
  EXPECT_EQ(LO_write_long(pair.ends[0], -2), 0);
  EXPECT_EQ(LO_write_short(pair.ends[0], 258), 0);
  EXPECT_EQ(LO_write_string(pair.ends[0], ""), -1);
  char bytes[64];
  const std::string expected("\3\0\0\0abc\2\0\0\0a\0b\0\xfe\xff\xff\xff\2\1", 21);
  ASSERT_EQ(recv(pair.ends[1], bytes, sizeof bytes, 0), 21);
  EXPECT_EQ(std::string(bytes, 21), expected);
}

TEST(Pipe, ItemsGoOutTogether) {
  Pair pair;
  EXPECT_TRUE(kob::pipe::Parcel().add(-2).add("abc").add(u"ab").send(pair.ends[0]));
  EXPECT_FALSE(kob::pipe::Parcel().add(1).add("").send(pair.ends[0]));
  char bytes[64];
  const std::string expected("\xfe\xff\xff\xff\3\0\0\0abc\2\0\0\0a\0b\0", 19);
  ASSERT_EQ(recv(pair.ends[1], bytes, sizeof bytes, 0), 19);
  EXPECT_EQ(std::string(bytes, 19), expected);
}

TEST(Pipe, ReadersRefuseWhatCantBeTrue) {
  for (int32_t length : {0, -1, INT32_MIN, 200}) {
    Pair pair;
    LO_write_long(pair.ends[0], length);
    std::string text;
    EXPECT_EQ(kob::pipe::read(pair.ends[1], &text, 100), -1) << length;
  }
  Pair pair;
  LO_write_long(pair.ends[0], 5);
  LO_write_short(pair.ends[0], 1);
  close(pair.ends[0]);
  pair.ends[0] = dup(pair.ends[1]);
  kob::Text text;
  EXPECT_EQ(kob::pipe::read(pair.ends[1], &text, 100), -1);
  EXPECT_EQ(LO_write_long(pair.ends[1], 1), -1);  // and no signal
}

int listen_on(const std::string& path) {
  sockaddr_un address{};
  address.sun_family = AF_UNIX;
  strcpy(address.sun_path, path.c_str());
  const int listening = socket(AF_UNIX, SOCK_STREAM, 0);
  bind(listening, reinterpret_cast<sockaddr*>(&address), sizeof address);
  listen(listening, 1);
  return listening;
}

TEST(Pipe, ServerAndClientMeetByName) {
  kob::test::TempFolder temp;
  const LO_HANDLE to_client = listen_on(temp.file("a")), from_client = listen_on(temp.file("b"));
  std::thread client([&] {
    LO_HANDLE writing, reading;
    ASSERT_EQ(LO_open_client(temp.file("b").c_str(), temp.file("a").c_str(), &writing, &reading),
              0);
    EXPECT_EQ(LO_write_long(writing, 42), 0);
    int32_t answer = 0;
    EXPECT_EQ(LO_read_long(reading, &answer), 0);
    EXPECT_EQ(answer, 43);
    LO_close(writing), LO_close(reading);
  });
  ASSERT_EQ(LO_open_server(to_client, from_client), 0);
  int32_t question = 0;
  EXPECT_EQ(LO_read_long(from_client, &question), 0);
  EXPECT_EQ(LO_write_long(to_client, question + 1), 0);
  client.join();
  LO_close(to_client), LO_close(from_client);
}

}  // namespace
