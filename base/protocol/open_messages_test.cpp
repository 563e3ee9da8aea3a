/*
 * Compares what the coders write and read with bytes put together field by field, so a changed
 * order, limit or sign shows up as a difference. Single coders run on memory streams through
 * encode and decode; the last test sends two records through a ChannelPair instead, where the
 * functions for whole records are used.
 */
#include "base/protocol/open_messages.h"

#include <gmock/gmock.h>

#include <cstdlib>
#include <string>

#include "tests/support/channel_pair.h"

namespace kob {
namespace {

template <class Record>
std::string encode(bool_t (*coder)(XDR*, Record*), Record& record) {
  // This is only room for the longest record here; xdr_getpos later tells how much of it was used.
  std::string bytes(4096, '\0');
  XDR xdr;
  xdrmem_create(&xdr, bytes.data(), bytes.size(), XDR_ENCODE);
  EXPECT_TRUE(coder(&xdr, &record));
  bytes.resize(xdr_getpos(&xdr));
  return bytes;
}

// The bytes come by value because xdrmem_create wants memory it may write to, even for decoding.
template <class Record>
bool decode(bool_t (*coder)(XDR*, Record*), std::string bytes, Record& record) {
  XDR xdr;
  xdrmem_create(&xdr, bytes.data(), bytes.size(), XDR_DECODE);
  return coder(&xdr, &record);
}

// The fields of a REQ4IO in wire order. Only the fourth varies, since the tests try its limit of
// 512.
std::string open_request(const std::string& fourth) {
  return Bytes()
      .xdr(1)
      .xdr_string("two")
      .xdr_string("three")
      .xdr_string(fourth)
      .xdr(5)
      .xdr_string("user")
      .xdr_string("")
      .xdr(-7);
}

TEST(OpenMessages, AnOpenRequestFillsItsBuffersAndAllocatesTheOthers) {
  // The old contents of user2 show that an empty text from the stream still overwrites the buffer.
  char fourth[513], user1[513], user2[513] = "old";
  const std::string longest(512, 'x');
  REQ4IO request{};
  request.text4 = fourth;
  request.user = {user1, user2};
  ASSERT_TRUE(decode(xdr_req4io, open_request(longest), request));
  EXPECT_STREQ(request.text2, "two");
  EXPECT_STREQ(request.text3, "three");
  EXPECT_EQ(fourth, longest);
  EXPECT_STREQ(user1, "user");
  EXPECT_STREQ(user2, "");
  EXPECT_EQ(request.number7, -7);
  EXPECT_EQ(encode(xdr_req4io, request), open_request(longest));

  // The texts have their memory now; it is used again.
  EXPECT_FALSE(decode(xdr_req4io, open_request(longest + "x"), request));
  // Even a text that would fit is refused without a buffer, because into_buffer never lets the
  // coder allocate one.
  request.text4 = nullptr;
  EXPECT_FALSE(decode(xdr_req4io, open_request("4"), request));
  // The failed reads above leave these two with the record's owner.
  free(request.text2);
  free(request.text3);
}

TEST(OpenMessages, TheOlderOpenRequestSwapsTwoNumbers) {
  char text[513] = "t";
  // number7, number8 and number9 hold 1, 2 and 3, which must appear as 2, 1, 3 in the bytes.
  REQ4IO_OLD request{0, text, text, text, text, text, 1, 2, 3, {text, text}, 4};
  Bytes expected;
  expected.xdr(0);
  for (int i = 0; i < 5; ++i) expected.xdr_string("t");
  expected.xdr(2).xdr(1).xdr(3).xdr_string("t").xdr_string("t").xdr(4);
  EXPECT_EQ(encode(xdr_req4io_old, request), expected.str());
}

TEST(OpenMessages, AnOpenResultTakesNoLongerTextThanItsArraysHold) {
  Bytes numbers;
  for (int i = 1; i <= 11; ++i) numbers.xdr(i);
  OPEN_RES result{};
  EXPECT_TRUE(decode(xdr_open_res, Bytes(numbers).xdr_string(std::string(512, 'a')).xdr_string("b"),
                     result));
  EXPECT_EQ(result.numbers[10], 11);
  EXPECT_EQ(strlen(result.text12), 512u);
  EXPECT_STREQ(result.text13, "b");
  EXPECT_FALSE(decode(xdr_open_res,
                      Bytes(numbers).xdr_string(std::string(513, 'a')).xdr_string("b"), result));
}

TEST(OpenMessages, CharactersTravelWithTheirSign) {
  char character = '\xE9';
  EXPECT_EQ(encode(xdr_const_char, character), Bytes().xdr(-23).str());
  // 0x141 does not fit a character; its low byte 0x41, an 'A', is what remains.
  EXPECT_TRUE(decode(xdr_const_char, Bytes().xdr(0x141), character));
  EXPECT_EQ(character, 'A');
}

TEST(OpenMessages, MessagesAndRequestsAreRecordsOfTheStream) {
  ChannelPair pair(CH_KIND_XDR);
  XDR_MESSAGE message{3, "hello"}, read_message{};
  XDR_REQUEST request{1, "two", {"3", "4", "5", "6"}, "0123456789", {8, 9, 10, 11, 12}};
  XDR_REQUEST read_request{};
  EXPECT_EQ(pair.exchange(
                [&] {
                  // A single | runs both calls whatever the first returns, so the other side is
                  // not left waiting for a second record.
                  return XDR_write_message(pair.client->xdr, &message) |
                         XDR_write_request(pair.client->xdr, &request);
                },
                [&] {
                  return XDR_read_message(pair.server->xdr, &read_message) |
                         XDR_read_request(pair.server->xdr, &read_request);
                }),
            GXE_SUCCESS);
  EXPECT_STREQ(read_message.text2, "hello");
  // This compares the bytes behind the terminators too; they are zeros in both records, as reading
  // does not touch them.
  EXPECT_EQ(memcmp(&read_request, &request, sizeof request), 0);

  memset(message.text2, 'x', sizeof message.text2);  // no terminator
  EXPECT_EQ(XDR_write_message(pair.client->xdr, &message), GXE_FAILED);
}

}  // namespace
}  // namespace kob
