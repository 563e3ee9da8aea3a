// The commands that a server knows. Each file says itself which ones it serves, at its end:
//
//   const Commands kCommands = {
//       {Command::TableRename, served<rename_table>},
//       {Command::RasterGetById, refuse<int32_t, int32_t>},
//   };
//
// A command is a function of its arguments, which are taken off the channel before it begins. It
// returns its status, or nothing when it answers by itself, since results follow:
//
//   int32_t rename_table(Session& s, const TableName& from, const TableName& to);
//   void next_number(Session& s, const Text& sequence);  // s.answer(status, number)
//
// The session is that of the database. Whatever its read() knows can be an argument, and each
// record in records.h. What a record points to is given back when the command has ended.
//
// Behind the commands that a server has no use for stand the types of their arguments, which have
// to be taken off the channel all the same.
#ifndef KOB_SERVER_COMMON_COMMANDS_H_
#define KOB_SERVER_COMMON_COMMANDS_H_

#include <initializer_list>
#include <type_traits>
#include <utility>

#include "base/system/text.h"
#include "server/common/session.h"

namespace kob::server {

// Enters its commands while the library is loaded. No command may be served by two functions.
class Commands {
 public:
  Commands(std::initializer_list<std::pair<Command, Serve>> served);
};
// What serves a command, or null. Where the database has nothing it is refused (refusals.cpp).
Serve find_command(int32_t number);
Serve find_refusal(Command command);

// A record names its reader here, `read`, and has a function `release` where it points to more.
template <class Record>
struct Wire {};

// An argument, while its command is served.
template <class T>
class Argument {
 public:
  template <class Own>
  explicit Argument(Own& s) {
    if constexpr (requires { Wire<T>::read; }) {
      s.check(Wire<T>::read(s.channel(), &held_.value));
    } else {
      held_.value = s.template read<T>();
    }
  }
  Argument(const Argument&) = delete;
  const T& get() const { return held_.value; }

 private:
  // Given back also when only a part of it came.
  struct Held {
    ~Held() {
      if constexpr (requires { Wire<T>::release; }) Wire<T>::release(value);
    }
    T value{};
  } held_;
};

namespace detail {

// Takes the arguments one by one, in their order, and then runs the command.
template <class... Rest>
struct Taken {
  template <class Own, class Run>
  static void serve(Own&, const Run& run) {
    run();
  }
};
template <class Next, class... Rest>
struct Taken<Next, Rest...> {
  template <class Own, class Run>
  static void serve(Own& s, const Run& run) {
    const Argument<std::remove_cvref_t<Next>> next(s);
    Taken<Rest...>::serve(s, [&](const auto&... rest) { run(next.get(), rest...); });
  }
};

template <class Result, class Own, class... Arguments, class Run>
void serve(Session& session, Result (*)(Own&, Arguments...), Run command) {
  auto& s = static_cast<Own&>(session);  // a library has sessions of one kind
  Taken<Arguments...>::serve(s, [&](const auto&... arguments) {
    if constexpr (std::is_void_v<Result>) {
      command(s, arguments...);
    } else {
      // Where a question about an argument has failed the client is told so: nothing may be done.
      // Without arguments it was a command before that has failed, which a rollback must undo.
      const int32_t unknown = sizeof...(Arguments) ? s.heed(GXE_SUCCESS) : GXE_SUCCESS;
      s.answer(unknown ? unknown : command(s, arguments...));
    }
  });
}

}  // namespace detail

// What serves a command by a function of its arguments.
template <auto run>
void served(Session& s) {
  detail::serve(s, run, run);
}

// Takes an argument off the channel that nobody needs.
template <class T>
void skip(Session& s) {
  Argument<T>{s};
}

template <int32_t status, class... Arguments>
void refuse_with(Session& s) {
  (skip<Arguments>(s), ...);
  s.answer(status);
}
// What the database has not.
template <class... Arguments>
void refuse(Session& s) {
  refuse_with<GXE_DBMS_UNSUPPORTED, Arguments...>(s);
}
// What needs no work here.
template <class... Arguments>
void allow(Session& s) {
  refuse_with<GXE_SUCCESS, Arguments...>(s);
}
// Answers a question with no.
template <class... Arguments>
void deny(Session& s) {
  (skip<Arguments>(s), ...);
  s.answer(GXE_SUCCESS, int32_t{0});
}
// Answers with an empty list, which is a number of 0 on the channel.
template <class... Arguments>
void list_nothing(Session& s) {
  deny<Arguments...>(s);
}

}  // namespace kob::server

#endif  // KOB_SERVER_COMMON_COMMANDS_H_
