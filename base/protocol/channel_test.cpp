/*
 * Tests channels over both transports, mostly as a joined pair whose two sides run the given
 * writer and reader. They cover the choice of a converter and its survival when another can't be
 * opened, the limits of text fields, the names of commands, the XDR records that items become, and
 * a peer that goes away during a read.
 */
#include "base/protocol/channel.h"

#include <gmock/gmock.h>

#include "base/protocol/primitives.h"
#include "tests/support/channel_pair.h"

namespace kob {
namespace {

using testing::ElementsAre;

// The name that note_open was asked for last. Empty means that no converter was opened.
std::string opened;
void* note_open(const char* name, int32_t* status) {
  opened = name ? name : "default";
  // The real converter is opened all the same, so CH_set_converter goes its whole way and
  // CH_destroy has something to close.
  return GXS_ucnv_open(name, status);
}

TEST(Channel, PicksTheConverterByReleaseAndObject) {
  GXS_cpgcnv object{};
  // Each pair of releases lies on both sides of a limit: 92006 and 92007 with an object, 89102 and
  // 89103 without.
  const struct {
    void* object;
    int32_t release;
    std::string opens;
  } cases[] = {{&object, 92006, ""},
               {&object, 92007, "SCSU"},
               {nullptr, 89102, "ISO-8859-1"},
               {nullptr, 89103, "SCSU"}};
  for (const auto& c : cases) {
    CHANLSYS* channel = CH_create(CH_KIND_IN_PROCESS, 0, nullptr, 1, nullptr, nullptr);
    CH_set_release(channel, c.release);
    CH_set_client_or_server(channel, c.object ? kClientSide : kServerSide);
    CH_set_clntcharset(channel, "ISO-8859-1");
    // With its final zero this takes 130 bytes and the field has 129. The third case shows that
    // the earlier name is still in use.
    CH_set_clntcharset(channel, std::string(129, 'x').c_str());  // ignored
    // Emptied for each case, or a name from the case before could hide that nothing was opened.
    opened.clear();
    EXPECT_EQ(CH_set_converter(channel, c.object, note_open, GXS_ucnv_close, GXS_ucnv_fromWChars,
                               GXS_ucnv_toWChars),
              GXE_SUCCESS);
    EXPECT_EQ(opened, c.opens);
    CH_destroy(channel);
  }
}

// Texts must not go through a converter that is closed.
TEST(Channel, KeepsItsConverterWhenAnotherCannotBeOpened) {
  ChannelPair pair(CH_KIND_IN_PROCESS);
  // Fails as an unknown character set would, with a status and no converter.
  const auto fail = [](const char*, int32_t* status) -> void* {
    *status = GXE_CODEPAGE_CONVERSION;
    return nullptr;
  };
  EXPECT_EQ(CH_set_converter(pair.client, nullptr, fail, GXS_ucnv_close, GXS_ucnv_fromWChars,
                             GXS_ucnv_toWChars),
            GXE_CODEPAGE_CONVERSION);
  WChar text[10];
  // The accented letter is outside of ASCII, so the text depends on a working converter.
  EXPECT_EQ(pair.exchange([&] { return CH_write_string(pair.client, u"città"); },
                          [&] { return CH_read_safe_string(pair.server, text, 9); }),
            GXE_SUCCESS);
  EXPECT_EQ(view(text), u"città");
}

// A text of any script fills a field to its last place.
TEST(Channel, ReadsWhatFitsInEveryScript) {
  for (const int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    // In UTF-8 these take 1, 2, 3 and 3 bytes, so a limit that counted bytes instead of characters
    // would show here.
    for (const char16_t unit : {u'a', u'\u00e0', u'\u65e5', u'\ue000'}) {
      // 10 is the last length that fits and 11 the first that doesn't; 20 and 40 are far beyond.
      for (const size_t length : {1, 10, 11, 20, 40}) {
        ChannelPair pair(kind);  // a refusal ends it
        const std::u16string sent(length, unit);
        // Ten places for the text and one for the final zero.
        WChar text[11] = {};
        const int32_t status =
            pair.exchange([&] { return CH_write_string(pair.client, sent.c_str()); },
                          [&] { return CH_read_safe_string(pair.server, text, 10); });
        EXPECT_EQ(status == GXE_SUCCESS, length <= 10) << kind << " " << int{unit} << " " << length;
        if (length <= 10) EXPECT_EQ(text, sent);
      }
    }
  }
}

TEST(Channel, NamesCommands) {
  EXPECT_STREQ(command_name(218), "TellServerClientRelease");
  // A name this far back also proves that none is missing before it, since names are found by
  // their place.
  EXPECT_STREQ(command_name(468), "TableTruncateBranchAutoCommit");
  EXPECT_EQ(command_name(470), nullptr);
  EXPECT_EQ(command_name(-1), nullptr);
}

// A request leaves in one burst, one record per item; a reader drops what it does not take.
TEST(Channel, SendsOneXdrRecordPerItem) {
  ChannelPair pair(CH_KIND_XDR);
  EXPECT_THAT(pair.records([&] {
    CH_write_command(pair.client, 25);
    CH_write_long(pair.client, -2);
    CH_write_short(pair.client, 3);
  }),
              ElementsAre(Bytes().xdr(25).str(), Bytes().xdr(-2).str(), Bytes().xdr(3).str()));

  // The array's record begins with its count. Read as a single number it gives 3, and 7, 8 and 9
  // must be gone before the next read, which has to find 10.
  const int32_t values[] = {7, 8, 9};
  int32_t value = 0, next = 0;
  EXPECT_EQ(pair.exchange(
                [&] {
                  CH_write_long_array(pair.client, values, 3);
                  return CH_write_long(pair.client, 10);
                },
                [&] {
                  CH_read_long(pair.server, &value);
                  return CH_read_long(pair.server, &next);
                }),
            GXE_SUCCESS);
  EXPECT_EQ(value, 3);  // the array's own count
  EXPECT_EQ(next, 10);
}

TEST(Channel, FailsWhenThePeerIsGone) {
  for (int32_t kind : {CH_KIND_IN_PROCESS, CH_KIND_XDR}) {
    ChannelPair pair(kind);
    std::thread server([&] {
      // Gives the client time to be waiting in its read, so that the peer goes away in the middle
      // of it.
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      CH_destroy(pair.server);
      // The pair must not destroy this channel a second time.
      pair.server = nullptr;
      pair.close_server_socket();
    });
    int32_t value;
    EXPECT_EQ(CH_read_long(pair.client, &value), GXE_FAILED);
    // The thread uses the pair by reference, so it has to end before the pair does.
    server.join();
  }
}

}  // namespace
}  // namespace kob
