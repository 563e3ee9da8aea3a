// The commands that the server knows. Each file says itself which ones it serves, at its end:
//
//   const Commands kCommands = {
//       {Command::TableRename, served<rename_table>},
//       {Command::RasterGetById, refuse<int32_t, int32_t>},
//   };
//
// A command is a function of its arguments, which are taken off the channel before it begins. It
// returns its status, or nothing when it answers by itself, since results follow:
//
//   int32_t rename_table(Session& s, const Text& from, const Text& to);
//   void next_number(Session& s, const Text& sequence);  // s.answer(status, number)
//
// Behind the commands that the server has no use for stand the types of their arguments, which have
// to be taken off the channel all the same.
#ifndef KOB_PLATFORM_SQLITE_COMMANDS_H_
#define KOB_PLATFORM_SQLITE_COMMANDS_H_

#include <initializer_list>
#include <tuple>
#include <type_traits>
#include <utility>

#include "client/base/system/text.h"
#include "client/protocol/commands.h"
#include "platform/sqlite/session.h"

namespace kob::sqlite {

using Serve = void (*)(Session&);

// Enters its commands while the library is loaded. No command may be served by two functions.
class Commands {
 public:
  Commands(std::initializer_list<std::pair<Command, Serve>> served);
};

namespace detail {

template <class Result, class... Arguments, class Run>
void serve(Session& s, Result (*)(Session&, Arguments...), Run run) {
  // In braces they are read in their order.
  const std::tuple<std::remove_cvref_t<Arguments>...> read{
      s.read<std::remove_cvref_t<Arguments>>()...};
  if (s.is_lost()) return;  // nothing is done for half a request
  const auto call = [&](const auto&... arguments) { return run(s, arguments...); };
  if constexpr (std::is_void_v<Result>)
    std::apply(call, read);
  else
    s.answer(std::apply(call, read));
}

}  // namespace detail

// What serves a command by a function of its arguments.
template <auto run>
void served(Session& s) {
  detail::serve(s, run, run);
}

// Takes an argument off the channel that nobody needs. Records have specializations.
template <class T>
void skip(Session& s) {
  s.read<T>();
}

template <int32_t status, class... Arguments>
void refuse_with(Session& s) {
  (skip<Arguments>(s), ...);
  s.answer(status);
}
// What SQLite has not.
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

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_COMMANDS_H_
