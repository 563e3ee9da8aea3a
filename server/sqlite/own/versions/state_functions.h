// What SQL asks about the states that streams see.
#ifndef KOB_SERVER_SQLITE_OWN_VERSIONS_STATE_FUNCTIONS_H_
#define KOB_SERVER_SQLITE_OWN_VERSIONS_STATE_FUNCTIONS_H_

#include "server/store/session/session.h"

namespace kob::store {

// The SQL functions kob_sees(stream, state, which) and kob_state(stream). They ask
// KnownStates::lines, which has a line for each stream that was set to a state; number 0 is the
// command's at work. For tables with branches kob_sees() has what lies in kob_post as a fourth
// argument.
void add_state_functions(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_VERSIONS_STATE_FUNCTIONS_H_
