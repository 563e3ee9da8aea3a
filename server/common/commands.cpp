#include "server/common/commands.h"

#include <cstdio>
#include <cstdlib>

namespace kob::server {
namespace {

// By their numbers. The table is there before any file enters its commands, and it is never
// destroyed: a server may still work while the process ends.
constexpr size_t kRoom = 1024;
constinit Serve commands[kRoom] = {};

}  // namespace

Commands::Commands(std::initializer_list<std::pair<Command, Serve>> served) {
  for (const auto& [command, serve] : served) {
    const auto number = static_cast<size_t>(command);
    if (number >= kRoom || commands[number]) {
      std::fprintf(stderr, "Command %zu is served twice, or beyond the table.\n", number);
      std::abort();
    }
    commands[number] = serve;
  }
}

Serve find_command(int32_t number) {
  const bool is_in_table = number >= 0 && number < static_cast<int32_t>(kRoom);
  if (!is_in_table) return nullptr;
  return commands[number] ? commands[number] : find_refusal(static_cast<Command>(number));
}

}  // namespace kob::server
