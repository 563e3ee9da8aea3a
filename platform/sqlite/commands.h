// For files that serve commands: the session, and how commands are entered.
#ifndef KOB_PLATFORM_SQLITE_COMMANDS_H_
#define KOB_PLATFORM_SQLITE_COMMANDS_H_

#include "platform/server/commands.h"
#include "platform/sqlite/session.h"

#endif  // KOB_PLATFORM_SQLITE_COMMANDS_H_
