/*
 * Holds a ScriptedPeer to its script: it plays a server whose steps are laid down in advance, and
 * the test is the client at the other end of `client()`. The first test keeps to the script with
 * the ordinary calls of a channel. The second breaks it in six ways and looks for the complaint in
 * what `finish()` returns.
 */
#include "tests/support/scripted_peer.h"

#include <gmock/gmock.h>

namespace kob {
namespace {

using testing::HasSubstr;

TEST(ScriptedPeer, PlaysAServer) {
  const GX_SYSTEM_ENVELOPE envelope{1, 2, 3, 4};
  ScriptedPeer server({
      expects(Command::TableLock, u"città", 2, u""),
      sends(0, int64_t{5}, u"yes", by([&](CHANLSYS* c) { return CH_write_envp(c, &envelope); })),
  });
  CHANLSYS* c = server.client();
  CH_write_command(c, static_cast<int32_t>(Command::TableLock));
  CH_write_string(c, u"città");
  CH_write_long(c, 2);
  CH_write_string(c, u"");
  int32_t status;
  int64_t number;
  WChar text[10];
  GX_SYSTEM_ENVELOPE read;
  EXPECT_EQ(CH_read_long(c, &status), 0);
  EXPECT_EQ(CH_read_int64(c, &number), 0);
  // Nine units at most, so that the terminator has its place in the ten.
  EXPECT_EQ(CH_read_safe_string(c, text, 9), 0);
  EXPECT_EQ(CH_read_envp(c, &read), 0);
  EXPECT_EQ(number, 5);
  EXPECT_EQ(view(text), u"yes");
  EXPECT_EQ(read.maxy, 4);
}

void ask(CHANLSYS* c, const WChar* table) {
  CH_write_command(c, static_cast<int32_t>(Command::TableLock));
  CH_write_string(c, table);
}

// Whatever a client does wrong, it does not hang, and the complaint tells what came.
TEST(ScriptedPeer, TellsWhatCameInstead) {
  const struct {
    void (*client)(CHANLSYS* c);
    const char* complaint;
  } cases[] = {
      {[](CHANLSYS* c) { CH_write_command(c, static_cast<int32_t>(Command::TableDelete)); },
       "Step 1, the server expects the command TableLock: 25 in 4 bytes (as a command "
       "TableDelete)"},
      {[](CHANLSYS* c) { ask(c, u"town"); }, "Step 2, the server expects \"city\": \"town\" came"},
      {[](CHANLSYS* c) {
         // Such bytes can be read in more than one way, so the complaint goes on after "or"; only
         // its beginning is compared.
         CH_write_command(c, static_cast<int32_t>(Command::TableLock));
         CH_write_int64(c, 7);
       },
       "Step 2, the server expects \"city\": 7 or"},
      {[](CHANLSYS* c) {
         ask(c, u"city");
         CH_write_short(c, 7);
       },
       "Step 3, the server sends 0: the client does not read, but sends 7 in 2 bytes"},
      {[](CHANLSYS* c) { ask(c, u"city"); }, "Step 3, the server sends 0: nobody read it"},
      {[](CHANLSYS* c) {
         int32_t status;
         ask(c, u"city");
         CH_read_long(c, &status);
         CH_write_short(c, 7);
       },
       "After the last step the client sends 7 in 2 bytes"},
  };
  for (const auto& [client, complaint] : cases) {
    // The command is step 1, the text step 2 and the 0 step 3: hence the numbers in the
    // complaints. Each case has a peer of its own.
    ScriptedPeer server({expects(Command::TableLock, u"city"), sends(0)});
    client(server.client());
    EXPECT_THAT(server.finish(), HasSubstr(complaint));
  }
}

}  // namespace
}  // namespace kob
