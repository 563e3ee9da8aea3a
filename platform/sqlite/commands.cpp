#include "platform/sqlite/commands.h"

#include <cstdio>
#include <cstdlib>

#include "platform/sqlite/transactions.h"

namespace kob::sqlite {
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

bool serve(Session& session, int32_t command) {
  if (command < 0 || command >= static_cast<int32_t>(kRoom) || !commands[command]) return false;
  ++session.num_commands;
  serve_within_transaction(session, static_cast<Command>(command), commands[command]);
  session.activity.count_command(sqlite3_total_changes64(session.database.get()));
  return true;
}

}  // namespace kob::sqlite
