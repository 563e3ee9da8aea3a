// The server's end of an in-process channel, played from a list by a thread of its own. For
// requests that no server here can answer, and for answers that no sound server gives:
//
//   ScriptedPeer server({
//       expects(Command::TableLock, u"city", 2),
//       sends(0),  // the status
//       expects(Command::StateGet, int64_t{7}),
//       sends(0, by([&](CHANLSYS* c) { return CH_write_state(c, &state); })),
//   });
//
// Numbers are items of their type, commands and texts what they are, and by() is for all others: it
// gets the server's channel and gives a status.
//
// When something else comes, or nothing, the test fails and says what. The link is then closed, as
// it is for reading when the list is at its end: the client gets a failure of the channel and never
// hangs.
#ifndef KOB_TESTS_SUPPORT_SCRIPTED_PEER_H_
#define KOB_TESTS_SUPPORT_SCRIPTED_PEER_H_

#include <atomic>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "base/protocol/commands.h"
#include "base/protocol/primitives.h"
#include "tests/support/channel_pair.h"

namespace kob {

class ScriptedPeer {
 public:
  struct Step {
    bool sends;
    std::string item;                            // for people
    std::function<std::string(CHANLSYS*)> play;  // gives what went wrong, or an empty text
  };
  using Steps = std::vector<Step>;

  explicit ScriptedPeer(std::initializer_list<Steps> script, Releases releases = {});
  ~ScriptedPeer();  // fails the test for whatever went wrong

  CHANLSYS* client() const { return channels_.client; }

  // Ends the play and gives what went wrong, which then fails no test.
  std::string finish();

 private:
  std::string unread();  // why an item that was sent is still there
  void play();
  void play_end();
  void watch();
  void give_up(const std::string& why);
  std::string at(size_t step) const;

  ChannelPair channels_;
  Steps steps_;
  std::atomic<size_t> next_{0};
  std::atomic<bool> is_over_{false};
  std::mutex mutex_;
  std::string complaint_;
  std::thread player_, watcher_;
};

template <class F>
struct By {
  F act;
};
template <class F>
By<F> by(F act) {
  return {act};
}

namespace script {

using Step = ScriptedPeer::Step;

// A whole post, as the client made it: text for people.
std::string describe(const std::string& post);
std::string describe(TextView text);

Step expect_bytes(const std::string& item, const std::string& bytes);
Step expect(Command command);
Step expect(const WChar* text);
Step send(const WChar* text);

template <class T>
requires std::is_arithmetic_v<T> Step expect(T value) {
  const std::string bytes(reinterpret_cast<const char*>(&value), sizeof value);
  return expect_bytes(describe(bytes), bytes);
}
template <class T>
requires std::is_arithmetic_v<T> Step send(T value) {
  return {true, std::to_string(value), [value](CHANLSYS* channel) -> std::string {
            return write_value(channel, value) ? "nobody read it" : "";
          }};
}
template <class F>
Step act(const By<F>& part, bool sends) {
  return {sends, "a record", [part](CHANLSYS* channel) -> std::string {
            const int32_t status = part.act(channel);
            return status ? "status " + std::to_string(status) : "";
          }};
}
template <class F>
Step expect(const By<F>& part) {
  return act(part, false);
}
template <class F>
Step send(const By<F>& part) {
  return act(part, true);
}

}  // namespace script

template <class... Items>
ScriptedPeer::Steps expects(const Items&... items) {
  return {script::expect(items)...};
}
template <class... Items>
ScriptedPeer::Steps sends(const Items&... items) {
  return {script::send(items)...};
}
inline ScriptedPeer::Steps steps_of(std::initializer_list<ScriptedPeer::Steps> parts) {
  ScriptedPeer::Steps all;
  for (const ScriptedPeer::Steps& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

}  // namespace kob

#endif  // KOB_TESTS_SUPPORT_SCRIPTED_PEER_H_
