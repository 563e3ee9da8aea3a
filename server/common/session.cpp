#include "server/common/session.h"

#include <string.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <exception>
#include <new>
#include <utility>

#include "base/protocol/release_record.h"
#include "server/common/commands.h"

namespace kob::server {
namespace {

// In the room that each thread has from its beginning. What a library gets later for a thread comes
// from malloc(), and there the leak sanitizer may take other bytes for its size, and end the
// process.
[[gnu::tls_model("initial-exec")]] thread_local Session* session_at_work = nullptr;

}  // namespace

Session::Session(CHANLSYS* channel) : thread_id(gettid()), channel_(channel) {
  session_at_work = this;
}
Session::~Session() {
  session_at_work = nullptr;
}

Session* Session::at_work() {
  return session_at_work;
}

// Not to be inlined: the loop that calls it may go on with another thread, and this variable is at
// another place there.
[[gnu::noinline]] void Session::go_to_work() {
  session_at_work = this;
}

void Session::serve(const GX_RELEASE& release, int32_t max_blob_size) {
  // It ends where it began, whatever ends it.
  std::exception_ptr failure;
  try {
    serve_all(release, max_blob_size);
  } catch (const ChannelLost&) {
  } catch (int) {  // the classes of rasters say so that there is no memory
    failure = std::make_exception_ptr(std::bad_alloc());
  } catch (...) {
    failure = std::current_exception();
  }
  CH_come_home(channel_);
  if (failure) std::rethrow_exception(failure);
}

void Session::serve_all(const GX_RELEASE& release, int32_t max_blob_size) {
  constexpr int32_t kStreamPoolSize = 6;
  check(CH_write_release_83(channel_, &release));
  write(max_blob_size);
  write(kStreamPoolSize);
  while (true) {
    int32_t command = 0;
    check(CH_await_command(channel_, &command));
    go_to_work();
    if (command == static_cast<int32_t>(Command::Shutdown)) return;
    const Serve serve = find_command(command);
    if (!serve) {
      // The arguments of the command can't be told from the next command, so the session is over.
      std::fprintf(stderr, "The server does not know command %d.\n", command);
      return;
    }
    run(static_cast<Command>(command), serve);
  }
}

std::u16string Session::read_text() {
  WChar* text = nullptr;
  check(CH_read_dynamic_string(channel_, &text));
  const std::unique_ptr<WChar, decltype(&std::free)> owner(text, std::free);
  return text ? text : u"";
}

int32_t Session::error(int32_t status, int number, std::u16string message) {
  has_failed = true;
  error_number = number;
  error_message = std::move(message);
  return error_status = status;
}

std::vector<std::u16string> read_names(Session& s) {
  std::vector<std::u16string> names(std::max<int16_t>(s.read<int16_t>(), 0));
  for (std::u16string& name : names) name = s.read_dynamic_text();
  return names;
}

std::vector<int64_t> read_ids(Session& s) {
  constexpr int64_t kMost = int64_t{1} << 31;  // a client has them all in its memory
  const int64_t count = s.read<int64_t>();
  if (count < 0 || count > kMost) s.check(GXE_INVALID_PARAMETER);
  std::vector<int64_t> ids(count);
  s.pass(CH_read_fid_array, ids.data(), count);
  return ids;
}

// With the password of the client, which has logged in with it.
Termination read_termination(Session& s) {
  Termination wanted{s.read<int32_t>()};
  if (wanted.option == Termination::kOne) wanted.process = s.read<int32_t>();
  char packed[4096];
  s.pass(CH_read_safe_astring, packed, static_cast<int32_t>(sizeof packed - 1));
  explicit_bzero(packed, sizeof packed);
  return wanted;
}

template <>
Uuids Session::read<Uuids>() {
  const auto count = read<int64_t>();
  if (count < 0 || count > INT32_MAX) check(GXE_INVALID_PARAMETER);
  Uuids texts;
  pass(read_texts, count, &texts);
  return texts;
}

}  // namespace kob::server
