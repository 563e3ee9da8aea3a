// The client's side of a session: its channel, and the failure that it can ask about. Each database
// derives its own session, with what it knows of the client.
//
// Commands are functions of their arguments, see commands.h. A command whose arguments depend on
// each other reads them itself, all of them before it answers, also when it refuses: its client
// writes them all before it reads. Once the channel fails nothing more happens, and the session
// ends.
#ifndef KOB_SERVER_COMMON_SESSION_H_
#define KOB_SERVER_COMMON_SESSION_H_

#include <string>
#include <vector>

#include "base/protocol/commands.h"
#include "base/protocol/primitives.h"
#include "kob/connection.h"
#include "server/common/activity.h"

namespace kob::server {

class Session;
// The channel has failed. Wherever that is, nothing more is done, and the session ends.
struct ChannelLost {};
// The client was told another status than the command gave (Session::heed), and waits for nothing
// more: whatever the command would write behind its own status must not come.
struct Answered {};
using Serve = void (*)(Session&);

class Session {
 public:
  // On the thread that the server has for itself.
  explicit Session(CHANLSYS* channel);
  virtual ~Session();
  Session(const Session&) = delete;

  // For whom the calling thread works, or null.
  static Session* at_work();

  // Tells the client what it has reached, and serves its commands until it says that it is done, or
  // the channel fails.
  void serve(const GX_RELEASE& release, int32_t max_blob_size);

  CHANLSYS* channel() const { return channel_; }
  // For whatever is read and written: half a request must not be served.
  void check(int32_t status) {
    if (status != GXE_SUCCESS) throw ChannelLost();
  }
  // Records and whatever else has functions of its own: `s.pass(CH_read_layer, &layer)`.
  template <class Move, class... Values>
  void pass(Move move, Values&&... values) {
    check(move(channel_, values...));
  }

  template <class T>
  T read() = delete;  // but for what has a specialization
  std::u16string read_text();
  std::u16string read_dynamic_text() { return read_text(); }

  // What becomes of a command's status. A database gives the failure of a question there whose
  // answer was taken for "there is none".
  virtual int32_t heed(int32_t status) { return status; }

  // The status, and the results behind it when it is 0. Where more follows whatever the status is,
  // it has to be that of heed().
  template <class... Results>
  void answer(int32_t status, const Results&... results) {
    const int32_t told = heed(status);
    // A failure that the database has nothing to say about must not be explained by an older one.
    if (told != GXE_SUCCESS && !has_failed) forget_error();
    write(told);
    if (told != status) throw Answered();
    if (told == GXE_SUCCESS) (write(results), ...);
  }
  // The status, and when it is 0 the number of the records, and these.
  template <class Record, class Count>
  void answer_list(int32_t (*write_all)(CHANLSYS*, const Record*, Count),
                   const std::vector<Record>& records, int32_t status = GXE_SUCCESS) {
    const auto count = static_cast<std::make_signed_t<Count>>(records.size());
    answer(status, count);
    if (!status && count) pass(write_all, records.data(), static_cast<Count>(count));
  }
  void write(int32_t value) { check(CH_write_long(channel_, value)); }
  void write(int16_t value) { check(CH_write_short(channel_, value)); }
  void write(int64_t value) { check(CH_write_int64(channel_, value)); }
  void write(double value) { check(CH_write_lfloat(channel_, value)); }
  void write(const char16_t* text) { check(CH_write_string(channel_, text)); }

  // The status of a failure, with the number and the text by which the client has it explained.
  int32_t error(int32_t status, int number, std::u16string message);
  void forget_error() {
    error_status = error_number = 0;
    error_message.clear();
  }

  const int32_t thread_id;  // of the server's own thread, which is another one for each session
  Activity activity;
  bool has_failed = false;   // a statement of the present command
  int32_t error_status = 0;  // of the last one that failed, and what the database said
  int error_number = 0;
  std::u16string error_message;

 protected:
  // What a database does around each of its commands.
  virtual void run(Command, Serve command) { command(*this); }

  CHANLSYS* const channel_;

 private:
  void serve_all(const GX_RELEASE& release, int32_t max_blob_size);
  void go_to_work();

  template <class Number>
  Number read_number(int32_t (*reader)(CHANLSYS*, Number*)) {
    Number value = 0;
    check(reader(channel_, &value));
    return value;
  }
};

template <>
inline int32_t Session::read<int32_t>() {
  return read_number<int32_t>(CH_read_long);
}
template <>
inline int16_t Session::read<int16_t>() {
  return read_number<int16_t>(CH_read_short);
}
template <>
inline std::u16string Session::read<std::u16string>() {
  return read_text();
}
template <>
inline int64_t Session::read<int64_t>() {
  return read_number<int64_t>(CH_read_int64);
}
template <>
inline double Session::read<double>() {
  return read_number<double>(CH_read_lfloat);
}

// Lists with their number before them: of names, and of the ids of rows.
std::vector<std::u16string> read_names(Session& s);
std::vector<int64_t> read_ids(Session& s);
// ... and of UUIDs.
using Uuids = std::vector<std::u16string>;
template <>
Uuids Session::read<Uuids>();
template <>
inline std::vector<int64_t> Session::read<std::vector<int64_t>>() {
  return read_ids(*this);
}

// Which processes a client wants to end: one, all, or those that nobody uses.
struct Termination {
  static constexpr int32_t kOne = 1, kAll = 2;
  int32_t option = 0, process = 0;
};
Termination read_termination(Session& s);

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_SESSION_H_
