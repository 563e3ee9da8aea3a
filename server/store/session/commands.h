// For files that serve commands: the session, and how commands are entered.
#ifndef KOB_SERVER_STORE_SESSION_COMMANDS_H_
#define KOB_SERVER_STORE_SESSION_COMMANDS_H_

#include "server/common/commands.h"
#include "server/store/session/session.h"

#endif  // KOB_SERVER_STORE_SESSION_COMMANDS_H_
