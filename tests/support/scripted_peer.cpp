/*
 * Plays the server's side of a channel within the process, step by step from a script, against
 * real client code. One thread carries out the steps while a second watches for a standstill.
 * Either may call give_up, which keeps the first complaint and closes the link, so that the other
 * side does not wait on. finish ends both threads and returns the complaint, empty if all went
 * well. The functions in `script` make the steps, whose own results follow the same rule: an empty
 * string is success.
 */
#include "tests/support/scripted_peer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>

namespace kob {
namespace {

// More than any step takes, also under a sanitizer on a busy machine.
constexpr std::chrono::seconds kPatience{20};

// Waits for what the client posts next, whatever it is, and leaves it there. False when the link is
// closed.
bool peek_post(CHANLSYS* channel, std::string* post) {
  // Taking 0 bytes waits for a post without using any of it up. Only then is its size known, and
  // the second call copies it.
  Slot& slot = *channel->end->in;
  if (!slot.take_with(0, [](const char*) {})) return false;
  const size_t size = slot.left();
  return slot.take_with(0, [&](const char* bytes) { post->assign(bytes, size); });
}
bool take_post(CHANLSYS* channel, std::string* post) {
  return peek_post(channel, post) && channel->end->drop(post->size());
}

}  // namespace

ScriptedPeer::ScriptedPeer(std::initializer_list<Steps> script, Releases releases)
    : channels_(CH_KIND_IN_PROCESS, releases) {
  for (const Steps& steps : script) steps_.insert(steps_.end(), steps.begin(), steps.end());
  // The steps must be complete by now, as both threads read them without a lock.
  player_ = std::thread([this] { play(); });
  watcher_ = std::thread([this] { watch(); });
}

ScriptedPeer::~ScriptedPeer() {
  // A test that called finish itself already has the complaint; it is not reported twice.
  const bool was_finished = is_over_;
  const std::string complaint = finish();
  if (!was_finished && !complaint.empty()) ADD_FAILURE() << complaint;
}

std::string ScriptedPeer::finish() {
  // Set before the link closes, so that the watcher leaves its loop. A step that still waits fails
  // by the closing, which frees the player to be joined.
  is_over_ = true;
  close_link(channels_.client);
  if (player_.joinable()) player_.join();
  if (watcher_.joinable()) watcher_.join();
  return complaint_;
}

std::string ScriptedPeer::at(size_t step) const {
  const Step& s = steps_[step];
  return "Step " + std::to_string(step + 1) + ", the server " + (s.sends ? "sends " : "expects ") +
         s.item;
}

void ScriptedPeer::give_up(const std::string& why) {
  const std::lock_guard guard(mutex_);
  // Closing the link makes the other thread fail as well, so a later complaint may be a mere
  // result of the first.
  if (complaint_.empty()) complaint_ = why;
  close_link(channels_.server);
}

std::string ScriptedPeer::unread() {
  std::string post;
  // Looks before it peeks, because peek_post would wait if there were nothing.
  const bool sends = channels_.server->end->in->has_data() && peek_post(channels_.server, &post);
  return sends ? "the client does not read, but sends " + script::describe(post) : "nobody read it";
}

void ScriptedPeer::play() {
  for (; next_ < steps_.size(); ++next_) {
    std::string wrong = steps_[next_].play(channels_.server);
    // A sent item must also settle before the next step. If it does not, unread tells what the
    // client did instead.
    if (steps_[next_].sends && (!wrong.empty() || !channels_.server->end->out->settle()))
      wrong = unread();
    if (!wrong.empty()) return give_up(at(next_) + ": " + wrong);
  }
  play_end();
}

// A connection says that it ends; all else that still comes is one item too many.
void ScriptedPeer::play_end() {
  // Closed before the wait below, so that a client still hoping for more sees the end.
  channels_.server->end->out->close();
  std::string post;
  if (!take_post(channels_.server, &post)) return;
  constexpr auto kShutdown = static_cast<int32_t>(Command::Shutdown);
  if (post != std::string(reinterpret_cast<const char*>(&kShutdown), sizeof kShutdown))
    give_up("After the last step the client sends " + script::describe(post));
}

// When both sides send, or both read, they wait for each other.
void ScriptedPeer::watch() {
  size_t step = 0;
  auto since = std::chrono::steady_clock::now();
  const Slot& sent = *channels_.server->end->in;
  constexpr int kByChance = 100;  // a busy machine may hold up the player for that many looks
  for (int both_sent = 0; !is_over_ && !sent.is_closed();) {
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    const auto now = std::chrono::steady_clock::now();
    // Read once, as the player may move on in the middle of a look.
    const size_t next = next_;
    if (next == steps_.size()) return;
    if (next != step) {
      step = next;
      since = now;
      both_sent = 0;
    } else if (now - since > kPatience) {
      give_up(at(step) + ": nothing came of it");
    } else if (steps_[step].sends && sent.has_data()) {
      // At 2 milliseconds a look, this takes at least 0.2 seconds within one step.
      if (++both_sent > kByChance) {
        give_up(at(step) + ": " + unread());
      }
    }
  }
}

namespace script {

std::string describe(TextView text) {
  return "\"" + narrow(text).value_or("?") + "\"";
}

std::string describe(const std::string& post) {
  // Reads as many bytes as the type has, so the size of the post has to be checked first.
  const auto as = [&](auto value) {
    std::memcpy(&value, post.data(), sizeof value);
    return value;
  };
  std::string bytes;
  for (size_t i = 0; i < post.size() && i < 16; ++i) {
    char hex[4];
    std::snprintf(hex, sizeof hex, " %02x", static_cast<unsigned char>(post[i]));
    bytes += hex;
  }
  if (post.size() > 16) bytes += " ...";
  const std::string size = std::to_string(post.size()) + " bytes";
  if (post.size() == 2) return std::to_string(as(int16_t{})) + " in " + size;
  if (post.size() == 4) {
    const char* command = command_name(as(int32_t{}));
    return std::to_string(as(int32_t{})) + " in " + size +
           (command ? std::string(" (as a command ") + command + ")" : "");
  }
  // Eight bytes may be a whole number or a double, and nothing here tells which.
  if (post.size() == 8)
    return std::to_string(as(int64_t{})) + " or " + std::to_string(as(double{})) + " in " + size;
  return size + ":" + bytes;
}

Step expect_bytes(const std::string& item, const std::string& bytes) {
  // The lambda keeps its own copy of the bytes, since it runs later and on the player's thread.
  return {false, item, [bytes](CHANLSYS* channel) -> std::string {
            std::string post;
            if (!take_post(channel, &post)) return "nothing came";
            return post == bytes ? "" : describe(post) + " came";
          }};
}

Step expect(Command command) {
  const auto code = static_cast<int32_t>(command);
  return expect_bytes(std::string("the command ") + command_name(code),
                      {reinterpret_cast<const char*>(&code), sizeof code});
}

Step expect(const WChar* text) {
  return {false, describe(view(text)), [text = Text(text)](CHANLSYS* channel) -> std::string {
            // A text is its size and, when there are any, its bytes.
            std::string size, bytes;
            if (!take_post(channel, &size)) return "nothing came";
            // A size of zero is the whole text; waiting for bytes after it would hang.
            if (size == std::string(4, '\0')) return text.empty() ? "" : "an empty text came";
            if (size.size() != 4) return describe(size) + " came";
            if (!take_post(channel, &bytes)) return describe(size) + " came, which is no text";
            WChar* units = nullptr;
            // The last byte is not part of what is decoded. The units are released with free once
            // `came` has copied them.
            if (channel->end->text.decode({bytes.data(), bytes.size() - 1}, &units) != 0)
              return describe(size) + " and " + describe(bytes) + " came";
            const Text came = units;
            std::free(units);
            return came == text ? "" : describe(came) + " came";
          }};
}

Step send(const WChar* text) {
  return {true, describe(view(text)), [text = Text(text)](CHANLSYS* channel) -> std::string {
            return CH_write_string(channel, text.c_str()) ? "nobody read it" : "";
          }};
}

}  // namespace script
}  // namespace kob
