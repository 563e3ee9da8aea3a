// The commands that open every request.
#ifndef KOB_BASE_PROTOCOL_COMMANDS_H_
#define KOB_BASE_PROTOCOL_COMMANDS_H_

#include <cstdint>

namespace kob {

enum class Command : int32_t {
#define KOB_COMMAND(code, name) name = code,
#include "base/protocol/command_names.inc"
#undef KOB_COMMAND
};

}  // namespace kob

#endif  // KOB_BASE_PROTOCOL_COMMANDS_H_
