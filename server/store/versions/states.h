// States and versions: the tree of edits, and the names that point into it. versioned_tables.h
// tells where the changes lie.
#ifndef KOB_SERVER_STORE_VERSIONS_STATES_H_
#define KOB_SERVER_STORE_VERSIONS_STATES_H_

#include <string>
#include <string_view>

#include "kob/state.h"
#include "own/versions/versioned_tables.h"
#include "server/store/versions/access.h"

namespace kob::store {

// The state to which a version points, by "owner.name" or by its name alone.
int32_t find_version_id(Session& s, std::u16string_view version, int32_t* id, Use use = Use::kSee);
int32_t find_version_state(Session& s, std::u16string_view version, int64_t* state);

// Gives the command at work the lines of two states, as number 0 of KnownStates::lines.
int32_t take_lines(Session& s, int64_t first, int64_t second = 0);

// Before the versions of a table end with what this state shows: would somebody else lose edits?
// GXE_STATE_IN_USE for those in a state that he holds, GXE_STATE_USED_BY_VERSION for those of his
// version, each with his name. The user's own go as he says.
int32_t check_none_lost(Session& s, const VersionedTable& table, int64_t state);

// All that a state shows becomes rows of the table itself, see base_rows.h.
int32_t save_to_base(Session& s, const VersionedTable& table, int64_t state);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_STATES_H_
