// One request to the server. Every function that needs the server is written with it:
//
//   int32_t lock_table(GX_CONNECTION* handle, const WChar* table, int32_t mode) {
//     return request(handle, [&](Request& r) {
//       if (int32_t status = GXS_verify_table_name_length(table)) return status;
//       return r.call(Command::TableLock, table, mode);
//     });
//   }
//
// The frame checks the handle, takes the connection's lock, clears its error record, runs the body,
// stores what the body gives with its text, and releases the lock. A question that the body asks by
// another function is a request within this one: it leaves the record alone unless it fails.
// Inside, call() sends the command and its arguments, reads the status, and when that is 0 the
// results:
//
//   r.call(Command::GetAutoCommit, out(interval))
//
//   int16_t, int32_t, int64_t, double ...   as their type
//   const WChar*                            a text, which a server takes with its real length
//   dynamic(text)                           a text of any length, or null
//   secret(text)                            a text that no file may show
//   sent([&](CHANLSYS* channel) { ... })    anything else, by hand: records, lists
//   out(pointer)                            a number that the server gives back
//   sized(number, kWideIds)                 64 bits, but 32 for servers from before that release;
//                                           a pointer for a number that the server gives back
//   out(array)                              a text into an array with its real room
//   received([&](CHANLSYS* channel) { ... })
//
// A request goes out whole or not at all: when an argument can't be written, the server hears
// nothing of it, and the caller gets that argument's own status. When an answer does not come
// whole, or an exception passes through, the channel is out of step. It is closed then, and every
// later request is GXE_NETWORK_IO. That also holds for what a body writes or reads by hand: a body
// that gives GXE_NETWORK_IO, and an answer of which something is left, close the channel.
#ifndef KOB_CLIENT_CONNECTION_REQUEST_H_
#define KOB_CLIENT_CONNECTION_REQUEST_H_

#include <exception>
#include <optional>
#include <span>
#include <type_traits>

#include "base/protocol/commands.h"
#include "base/protocol/primitives.h"
#include "base/protocol/releases.h"
#include "base/system/out_of_memory.h"
#include "client/connection/handles.h"

namespace kob {

struct DynamicText {
  const WChar* text;
};
inline DynamicText dynamic(const WChar* text) {
  return {text};
}
struct SecretText {
  const WChar* text;
};
inline SecretText secret(const WChar* text) {
  return {text};
}
template <class F>
struct Sent {
  F write;
};
template <class F>
Sent<F> sent(F write) {
  return {write};
}
template <class F>
struct Received {
  F read;
};
template <class F>
Received<F> received(F read) {
  return {read};
}

// Reads a number of the pointer's type, or a text.
template <class T>
requires(!std::is_same_v<T, WChar>) auto out(T* place) {
  return received([place](CHANLSYS* channel) { return read_number(channel, place); });
}
template <size_t N>
auto out(WChar (&place)[N]) {
  return received(
      [&place](CHANLSYS* channel) { return CH_read_safe_string(channel, place, N - 1); });
}

inline auto sized(int64_t number, Release wide_since) {
  return sent([number, wide_since](CHANLSYS* channel) {
    return channel->release < wide_since ? CH_write_long(channel, static_cast<int32_t>(number))
                                         : CH_write_int64(channel, number);
  });
}
inline auto sized(int64_t* place, Release wide_since) {
  return received([place, wide_since](CHANLSYS* channel) {
    if (channel->release >= wide_since) return CH_read_int64(channel, place);
    int32_t low = 0;
    const int32_t status = CH_read_long(channel, &low);
    *place = low;
    return status;
  });
}

class Request {
 public:
  explicit Request(GX_CONNECTION* handle) : handle_(handle) {}
  ~Request() {
    if (has_begun_ && std::uncaught_exceptions() > exceptions_before_) break_off();
  }
  Request(const Request&) = delete;

  GX_CONNECTION* handle() const { return handle_; }
  Connection& connection() const { return *handle_->state; }
  CHANLSYS* channel() const { return connection().channel(); }
  // The driver of a connection without a server; else null. See no_server.h.
  NoServerDriver* driver() const { return connection().driver.get(); }
  // GXE_RELEASE_UNSUPPORTED for a server that is older than what the caller wants of it.
  int32_t needs(int32_t release) const {
    return connection().release.release < release ? GXE_RELEASE_UNSUPPORTED : GXE_SUCCESS;
  }

  // The command, its arguments, the status, the results.
  template <class... Parts>
  int32_t call(Command command, const Parts&... parts) {
    if (int32_t status = send(command, parts...)) return status;
    int32_t answer = 0;
    if (read_status(channel(), &answer)) return lose();
    answered_ = answer;
    return answer ? answer : receive(parts...);
  }
  // The parts by themselves, for commands with another order.
  template <class... Parts>
  int32_t send(Command command, const Parts&... parts) {
    if (int32_t status = begin(command)) return status;
    int32_t status = GXE_SUCCESS;
    ((status = status ? status : write(parts)), ...);
    return finish(status);
  }
  template <class... Parts>
  int32_t receive(const Parts&... parts) {
    int32_t status = GXE_SUCCESS;
    ((status = status ? status : read(parts)), ...);
    return status ? lose(status) : GXE_SUCCESS;
  }

  // For an answer without a status that says nothing: perhaps the DBMS is gone and could not be
  // asked.
  int32_t test_dbms() {
    constexpr int32_t kFirstThatTests = 90003;
    return needs(kFirstThatTests) ? int32_t{GXE_SUCCESS} : call(Command::ServerTest);
  }

  // For what is written or read by hand behind a call and did not come or go whole: closes the
  // channel, since all that follows would be taken for something else. Gives the caller's status:
  // GXE_NETWORK_IO, or GXE_OUT_OF_MEMORY when `reason` tells so.
  int32_t lose(int32_t reason = GXE_NETWORK_IO);

  // Whoever asks finds what is in the error record, although the request succeeds: a check that has
  // found the DBMS unable to do something, and why.
  void tell_anyway() { tells_anyway_ = true; }
  bool tells_anyway() const { return tells_anyway_; }

  // For the frame: what the body gave, as applications know it. GXE_NETWORK_IO that is not the
  // server's own answer says that something did not come or go whole, whoever found it.
  int32_t end(int32_t status) {
    if (has_begun_) channel()->end->out->part();
    return status == GXE_NETWORK_IO && answered_ != status ? lose() : for_client(status);
  }

 private:
  int32_t begin(Command command);
  int32_t finish(int32_t status);  // shows the request to the server, or takes it back
  void break_off();                // by an exception, at whatever point

  int32_t write(const WChar* const& text) { return CH_write_string(channel(), text ? text : u""); }
  int32_t write(const DynamicText& text) { return CH_write_dynamic_string(channel(), text.text); }
  int32_t write(const SecretText& text) { return write_secret(channel(), text.text); }
  template <class T>
  requires std::is_arithmetic_v<T> int32_t write(const T& value) {
    return write_number(channel(), value);
  }
  template <class F>
  int32_t write(const Sent<F>& part) {
    return part.write(channel());
  }
  template <class F>
  int32_t write(const Received<F>&) {
    return GXE_SUCCESS;
  }

  template <class F>
  int32_t read(const Received<F>& part) {
    return part.read(channel());
  }
  template <class T>
  int32_t read(const T&) {
    return GXE_SUCCESS;
  }

  GX_CONNECTION* handle_;
  bool has_begun_ = false;
  int exceptions_before_ = 0;
  int32_t answered_ = GXE_SUCCESS;
  bool tells_anyway_ = false;
};

// A failure with its text, unless the server's own message is there already.
void keep_error(Connection* connection, int32_t status);

// The error record during a request.
enum Record { kNewRecord, kOldRecord };  // kOldRecord: it stays as it was unless the request fails
class RecordFrame {
 public:
  RecordFrame(GX_CONNECTION* handle, Record record);  // with the connection's lock
  ~RecordFrame();
  RecordFrame(const RecordFrame&) = delete;

  int32_t end(int32_t status, bool tells_anyway) {
    tells_anyway_ = tells_anyway;
    return status_ = status;
  }

 private:
  GX_CONNECTION* handle_;
  std::optional<GX_ERROR> before_;
  int32_t status_ = GXE_OUT_OF_MEMORY;  // when an exception ends the body
  bool tells_anyway_ = false;
};

// At the start of a request. What a shape was refused for before explains nothing any more.
void clear(GX_ERROR* error);
// What the shape library refused, and with which values, when the status comes from there.
void add_refusal(GX_ERROR* error, int32_t status);

// The error record with what the server knows of the failure: the DBMS's own number and message.
// `which` is the command and its argument; `ask_driver` gets the driver of a connection that has
// one, and fills the record. Texts that nobody gave are those of the status. The connection's own
// record stays for whoever asks next. To be called with the connection's lock.
template <class AskDriver, class... Arguments>
int32_t complete_error(GX_CONNECTION* handle, const GX_ERROR& known, GX_ERROR* error,
                       AskDriver&& ask_driver, Command which, const Arguments&... arguments) {
  Connection& connection = *handle->state;
  *error = known;
  int32_t failure = GXE_SUCCESS;
  if (known.kob_error != GXE_SUCCESS && connection.driver) {
    clear(error);
    failure = ask_driver(*connection.driver);
    if (error->kob_error == GXE_SUCCESS) *error = known;
  } else if (known.kob_error != GXE_SUCCESS && !connection.channel_lost) {
    Request r(handle);
    int32_t status = 0;
    failure = r.send(which, arguments...);
    if (!failure) failure = r.receive(out(&status));
    if (!failure && status != GXE_SUCCESS)
      failure = r.receive(out(&error->ext_error), out(error->err_msg1), out(error->err_msg2));
    // What the server remembers may be an older failure than one that was found on this side, which
    // has a reason of its own.
    if (status != known.kob_error || known.err_msg2[0]) *error = known;
  }
  if (!error->err_msg1[0]) GX_error_get_stringW(error->kob_error, error->err_msg1);
  return failure;
}

// For Connection::last_command_time: never 0, and the same whatever happens to the machine's clock.
int64_t steady_seconds();

// The status of a call that may have refused something before it had a request. Whoever then asks
// the connection what went wrong hears of this call, and not of the one before.
//
//   if (!columns) return told_by(handle, GXE_NULL_POINTER);
void tell(GX_CONNECTION* handle, int32_t status);
inline int32_t told_by(GX_CONNECTION* handle, int32_t status) {
  if (status) tell(handle, status);
  return status;
}

// What a status tells of the connection itself: whether it is lost.
void note_outcome(Connection* connection, int32_t status);

template <class Body>
int32_t request(GX_CONNECTION* handle, Body&& body, uint32_t kinds = kWithServer,
                Record record = kNewRecord) {
  const ConnectionLock lock(handle, kinds);
  if (lock.status()) return lock.status();
  RecordFrame frame(handle, record);
  Request r(handle);
  const int32_t status = r.end(body(r));
  return frame.end(status, r.tells_anyway());
}
// A request that a driver serves, too.
template <class Body>
int32_t any_request(GX_CONNECTION* handle, Body&& body) {
  return request(handle, body, kAnyConnection);
}

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_REQUEST_H_
