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

// All that a state shows becomes rows of the table itself, see base_rows.h.
int32_t save_to_base(Session& s, const VersionedTable& table, int64_t state);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_STATES_H_
