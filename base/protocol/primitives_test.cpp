/*
 * Sends request items between the two ends of a ChannelPair and checks what arrives, within a
 * process and over XDR, and for older peers where the form differs. A test hands exchange() one
 * function that writes at the client and one that reads at the server, and the two must name the
 * same items in the same order. Several tests end with a plain number such as 17: it arrives
 * intact only if the readers before it took exactly their own items. Where the bytes themselves
 * matter, records() and posts() capture what was written, and it is compared with a form built by
 * hand. The tests with threads of their own check how long borrowed texts live and what a closed
 * link does to a waiting reader.
 */
#include "base/protocol/primitives.h"

#include <gmock/gmock.h>

#include <array>
#include <memory>
#include <thread>

#include "base/protocol/xdr_items.h"
#include "base/system/text.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;

constexpr int32_t kKinds[] = {CH_KIND_IN_PROCESS, CH_KIND_XDR};
// A present peer, and one from before texts crossed in SCSU.
constexpr Releases kPeers[] = {{}, {.server = 92006, .client = 89102}};

TEST(Primitives, TextsCross) {
  const std::u16string texts[] = {u"", u"roads", u"Gr\u00f6\u00dfe \u30002",
                                  std::u16string(1200, u'\u4e00'), std::u16string(3000, u'a')};
  for (int32_t kind : kKinds) {
    for (const Releases& releases : kPeers) {
      // The server reads an old client's texts in that client's character set.
      ChannelPair pair(kind, releases);
      if (releases.client == 89102) {
        CH_set_clntcharset(pair.server, "UTF-8");
        CH_set_converter(pair.server, nullptr, GXS_ucnv_open, GXS_ucnv_close, GXS_ucnv_fromWChars,
                         GXS_ucnv_toWChars);
      }
      for (const auto& text : texts) {
        WChar plain[4096], safe[4096];
        WChar* dynamic = nullptr;
        int32_t after = 0;
        // ASSERT, not EXPECT: after a failed exchange the buffers may never have been filled, and
        // the comparisons below would read uninitialised memory.
        ASSERT_EQ(pair.exchange(
                      [&] {
                        CH_write_string(pair.client, text.c_str());
                        CH_write_nstring(pair.client, text.c_str());
                        CH_write_dynamic_string(pair.client, text.c_str());
                        return CH_write_long(pair.client, 17);
                      },
                      [&] {
                        EXPECT_EQ(CH_read_string(pair.server, plain), GXE_SUCCESS);
                        EXPECT_EQ(CH_read_safe_nstring(pair.server, safe, 4000), GXE_SUCCESS);
                        EXPECT_EQ(CH_read_dynamic_string(pair.server, &dynamic), GXE_SUCCESS);
                        return CH_read_long(pair.server, &after);
                      }),
                  GXE_SUCCESS);
        EXPECT_EQ(view(plain), text);
        EXPECT_EQ(view(safe), text);
        // Within a process the empty text arrives as null, so this relies on view() giving an
        // empty text for a null pointer; free() accepts null as well.
        EXPECT_EQ(view(dynamic), text);
        EXPECT_EQ(after, 17);
        free(dynamic);
      }
    }
  }
}

// The encoded count is checked against twice the limit, and the exchange stays in step.
TEST(Primitives, SafeTextsKeepTheirLimit) {
  // With a limit of 10 the count may be up to 20, terminator included. Ten letters count 11 and
  // fit. Eleven count 12, pass that first check and turn out too long only once converted. Twenty
  // count 21 and are refused by the count alone, hence the different status.
  const struct {
    std::u16string text;
    int32_t status;
  } cases[] = {{std::u16string(10, u'a'), GXE_SUCCESS},
               {std::u16string(11, u'a'), GXE_BUFFER_TOO_SMALL},
               {std::u16string(20, u'a'), GXE_FAILED}};
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    for (const auto& c : cases) {
      // The text has room for the limit of 10 and a terminator. The guard lies directly behind it,
      // so a reader that stored one unit too many would change the 42.
      struct {
        WChar text[11];
        WChar guard = 42;
      } buffer;
      int32_t status = 0, after = 0;
      ASSERT_EQ(pair.exchange(
                    [&] {
                      CH_write_string(pair.client, c.text.c_str());
                      return CH_write_long(pair.client, 17);
                    },
                    [&] {
                      status = CH_read_safe_string(pair.server, buffer.text, 10);
                      return CH_read_long(pair.server, &after);
                    }),
                GXE_SUCCESS);
      EXPECT_EQ(status, c.status);
      EXPECT_EQ(buffer.guard, 42);
      EXPECT_EQ(after, 17);
    }
  }
}

TEST(Primitives, TextsHaveTheirForm) {
  const auto write = [](ChannelPair& pair) {
    CH_write_string(pair.client, u"abc");
    CH_write_string(pair.client, u"");
    CH_write_nstring(pair.client, u"abc");
    CH_write_dynamic_string(pair.client, nullptr);
    CH_write_dynamic_string(pair.client, u"abc");
    CH_write_astring(pair.client, "abc");
  };
  // The count includes the terminator: "abc" is 4 and then four bytes. An empty text is 1 and a
  // single zero byte, which XDR pads to a whole word.
  const std::string counted = Bytes().xdr(4).text("abc", 4), empty = Bytes().xdr(1).xdr(0);
  const std::string string = Bytes().xdr_string("abc"), null = Bytes().xdr(0);
  ChannelPair now(CH_KIND_XDR), old(CH_KIND_XDR, kPeers[1]);
  EXPECT_THAT(now.records([&] { write(now); }),
              ElementsAre(counted, empty, counted, null, counted, string));
  // For the old peer an empty string is a bare length of 0, the same bytes as a null dynamic text.
  // The text of CH_write_nstring takes a whole word for each character, its terminator too.
  EXPECT_THAT(old.records([&] { write(old); }),
              ElementsAre(string, null, Bytes().xdr(4).xdr('a').xdr('b').xdr('c').xdr(0).str(),
                          null, Bytes().xdr(5).xdr_string("abc").str(), string));
  ChannelPair near(CH_KIND_IN_PROCESS);
  // The length is given because a string made from the literal alone would end before its zero
  // byte. In these posts an empty text and a null one are both a lone 0, which is why the reader
  // of a dynamic text cannot tell them apart.
  const std::string four = Bytes().add(4), zero = Bytes().add(0), abc("abc\0", 4);
  EXPECT_THAT(near.posts([&] { write(near); }),
              ElementsAre(four, abc, zero, four, abc, zero, four, abc, four, abc));
}

TEST(Primitives, ArraysGoInChunks) {
  ChannelPair pair(CH_KIND_XDR), old(CH_KIND_XDR, {.server = 83001});
  // Each id needs more than 32 bits, and its low half is 5, so a peer that gets only 32 bits of it
  // can be told from one that gets the whole.
  const std::vector<int64_t> ids(70'000, (int64_t{1} << 32) + 5);
  const auto records = old.records([&] {
    const std::vector<int32_t> values(32'001, 6);
    CH_write_long_array(old.client, values.data(), 32'001);
  });
  // All 32,001 numbers lie in one record with two more words: 4 * 32,003 = 128,012 bytes.
  EXPECT_THAT(records, ElementsAre(testing::SizeIs(4 * (32'001 + 2))));
  EXPECT_EQ(CH_write_fid_array(old.client, ids.data(), 70'000), GXE_FAILED);

  for (int32_t kind : kKinds) {
    for (int32_t server : {103001, 103002}) {
      ChannelPair both(kind, {.server = server, .client = server == 103001 ? 89311 : 89312});
      std::vector<int64_t> read(ids.size());
      EXPECT_EQ(both.exchange([&] { return CH_write_fid_array(both.client, ids.data(), 70'000); },
                              [&] { return CH_read_fid_array(both.server, read.data(), 70'000); }),
                GXE_SUCCESS);
      // With the older pair of releases only the low half crosses, on either transport. The vector
      // starts out as zeros, so the last element also shows that the reader got to the end of the
      // 70,000.
      EXPECT_EQ(read.back(), server == 103001 ? 5 : ids.back());
    }
  }
}

// The writer frees its texts after its next item.
TEST(Primitives, TextsBehindPointersLiveUntilTheyAreCopied) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  const WChar* texts[2] = {};
  int32_t next = 0;
  EXPECT_EQ(pair.exchange(
                [&] {
                  const auto owned = std::make_unique<std::array<Text, 2>>();
                  *owned = {Text(100, u'a'), Text(100, u'b')};
                  const WChar* pointers[] = {(*owned)[0].c_str(), (*owned)[1].c_str()};
                  CH_write_wcharptr_array(pair.client, pointers, 2);
                  const Together together(pair.client);  // the strings go before it ends
                  return CH_write_long(pair.client, 5);
                },
                [&] {
                  CH_read_wcharptr_array(pair.server, texts, 2);
                  // Gives the writer time to run ahead. Its texts must still be there afterwards,
                  // because the reader has not yet taken the number that follows them.
                  std::this_thread::sleep_for(std::chrono::milliseconds(5));
                  EXPECT_EQ(Text(texts[1]), Text(100, u'b'));
                  return CH_read_long(pair.server, &next);
                }),
            GXE_SUCCESS);
  EXPECT_EQ(next, 5);
}

// ... and when somebody closes the link meanwhile he may free them at once.
TEST(Primitives, TextsAreCopiedBeforeTheirWriterGoesOn) {
  constexpr int kCount = 20'000;
  for (int round = 0; round < 40; ++round) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    std::vector<Text> read;
    std::thread other([&] {
      // The delay grows from 0 to 1,950 microseconds over the rounds, so that the close falls at
      // different moments of the copying.
      std::this_thread::sleep_for(std::chrono::microseconds(50 * round));
      close_link(pair.client);
    });
    pair.exchange(
        [&] {
          // These texts are destroyed as soon as the write returns, so it must not return while
          // the reader is still copying from them.
          const std::vector<Text> texts(kCount, Text(38, u'a'));
          std::vector<const WChar*> pointers;
          for (const Text& text : texts) pointers.push_back(text.c_str());
          return CH_write_wcharptr_array(pair.client, pointers.data(), kCount);
        },
        [&] { return read_texts(pair.server, kCount, &read); });
    other.join();
    // The close may come before the copying is done, so neither the status nor the number of texts
    // is checked. Whatever did arrive must be whole.
    for (const Text& text : read) ASSERT_EQ(text, Text(38, u'a'));
  }
}

// A server breaks off its work when it sees that. Whoever waits for an answer gets none.
TEST(Primitives, WhatIsWrittenBehindTheEndIsNotRead) {
  for (int round = 0; round < 1000; ++round) {
    ChannelPair pair(CH_KIND_IN_PROCESS);
    std::thread server([&] {
      while (!pair.server->end->in->is_closed()) relax();
      // By now the link is closed, yet the number may still reach the channel before the client
      // looks. The client must fail all the same, whichever thread gets there first, hence the
      // many rounds.
      CH_write_long(pair.server, GXE_DBMS_ERROR);
    });
    std::thread other([&] { close_link(pair.client); });
    int32_t answer = 0;
    const int32_t status = CH_read_long(pair.client, &answer);
    // Both threads are joined before the assertion, which leaves the test when it fails:
    // destroying a thread that is still joinable would end the whole program.
    server.join();
    other.join();
    ASSERT_EQ(status, GXE_FAILED) << "round " << round;
  }
}

// Eight bytes must not have the reader fill a gigabyte.
TEST(Primitives, NoRoomIsMadeForWhatCannotCome) {
  for (const Releases& releases : kPeers) {
    ChannelPair pair(CH_KIND_XDR, releases);
    // The present form begins with the count, so the first number is the announced size. The old
    // form has one word before the string, so there the second number is taken as its length.
    const int32_t announced[] = {INT32_MAX, INT32_MAX - 1};
    WChar* text = nullptr;
    EXPECT_EQ(pair.exchange(
                  [&] {
                    return CH_write_block(pair.client, announced, 0) ||
                           write_xdr(pair.client->xdr, [&](XdrFields& f) {
                             for (int32_t number : announced) f(number);
                           });
                  },
                  [&] {
                    CH_read_block(pair.server, text, 0);
                    return CH_read_dynamic_string(pair.server, &text);
                  }),
              GXE_FAILED);
    // After a failure the caller holds nothing that it would have to free.
    EXPECT_EQ(text, nullptr);
  }
}

TEST(Primitives, GoOverAStreamWithoutAChannel) {
  ChannelPair pair(CH_KIND_XDR);
  WChar text[10];
  int32_t value = 0;
  EXPECT_EQ(pair.exchange(
                [&] {
                  // Written straight to the XDR stream but read below through the channel, so both
                  // ways must use the same form for a text.
                  XDR_write_long(pair.client->xdr, 7);
                  return XDR_write_string(pair.client->xdr, u"citt\u00e0");
                },
                [&] {
                  EXPECT_EQ(XDR_read_long(pair.server->xdr, &value), GXE_SUCCESS);
                  return CH_read_safe_string(pair.server, text, 9);
                }),
            GXE_SUCCESS);
  EXPECT_EQ(value, 7);
  EXPECT_EQ(view(text), u"citt\u00e0");
}

TEST(Primitives, BlobsCrossInSegments) {
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    // The reader takes its room from the size of the array. Five bytes leave the last zero of
    // `first` as a terminator for the comparison below; `second` has room for "fgh" but not for
    // the eight bytes of "too long".
    char first[6] = {}, second[4] = {};
    int32_t length = 0, last = 0, after = 0;
    EXPECT_EQ(pair.exchange(
                  [&] {
                    CH_write_blob_seg(pair.client, "abcde", 5, 0);
                    CH_write_blob_seg(pair.client, "fgh", 3, 1);
                    CH_write_blob_end(pair.client, 8, 1);
                    CH_write_blob_seg(pair.client, "too long", 8, 1);
                    // Only within a process does the test go on after the refused segment and
                    // check that the next item can be read.
                    return kind == CH_KIND_XDR ? 0 : CH_write_long(pair.client, 17);
                  },
                  [&] {
                    EXPECT_EQ(read_blob_segment(pair.server, first, &length, &last), GXE_SUCCESS);
                    EXPECT_EQ(last, 0);
                    EXPECT_EQ(read_blob_segment(pair.server, second, &length, &last), GXE_SUCCESS);
                    EXPECT_EQ(last, 1);
                    EXPECT_EQ(CH_read_blob_end(pair.server, 8, 1), GXE_SUCCESS);
                    EXPECT_EQ(read_blob_segment(pair.server, second, &length, &last), GXE_FAILED);
                    return kind == CH_KIND_XDR ? 0 : CH_read_long(pair.server, &after);
                  }),
              GXE_SUCCESS);
    EXPECT_STREQ(first, "abcde");
    // The refused segment came into the same buffer and must have left these three bytes alone.
    EXPECT_EQ(std::string(second, 3), "fgh");
  }
  ChannelPair pair(CH_KIND_XDR);
  // One record holds the length, the mark of the last segment and ten bytes padded to twelve. The
  // end adds no words of its own.
  EXPECT_THAT(pair.records([&] {
    CH_write_blob_seg(pair.client, "abcdefghij", 10, 1);
    CH_write_blob_end(pair.client, 10, 1);
  }),
              ElementsAre(Bytes().xdr(10).xdr(1).text("abcdefghij", 12).str()));
}

TEST(Primitives, UuidsAndDatesCross) {
  const char16_t uuid[] = u"{6F9619FF-8B86-D011-B42D-00CF4FC964FF}";
  const GX_TM date{1, 2, 3, 4, 5, 106, 0, 155, -1};
  for (int32_t kind : kKinds) {
    ChannelPair pair(kind);
    WChar read_uuid[39];
    GX_TM read_date{};
    EXPECT_EQ(pair.exchange(
                  [&] {
                    CH_write_uuid(pair.client, uuid);
                    return CH_write_date(pair.client, &date);
                  },
                  [&] {
                    CH_read_uuid(pair.server, read_uuid);
                    return CH_read_date(pair.server, &read_date);
                  }),
              GXE_SUCCESS);
    EXPECT_EQ(view(read_uuid), uuid);
    // `read_date` starts as zeros, so a nonzero field that did not cross, such as the final -1,
    // would show here.
    EXPECT_EQ(memcmp(&read_date, &date, sizeof date), 0);
  }
}

}  // namespace
}  // namespace kob
