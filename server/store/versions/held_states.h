// Who needs a state: states that are locked, or that a living session has made or opened, stay.
#ifndef KOB_SERVER_STORE_VERSIONS_HELD_STATES_H_
#define KOB_SERVER_STORE_VERSIONS_HELD_STATES_H_

#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

std::u16string user_of(const Session& s);
// Yes also when nobody can know: the state could be somebody's work of a day.
// `by_readers`: somebody who only looks at it counts as well.
bool is_held_by_others(Session& s, int64_t state, bool by_readers = true);
struct HeldStates {
  std::unordered_set<int64_t> locked, made;  // somebody asked for the lock; has made or opened it
};
int32_t find_held_states(Session& s, HeldStates* held);
// On states, of either kind.
int32_t find_locks_of_others(Session& s, std::vector<Lock>* locks);

// Each within the transaction that changes the state; a rollback takes it back.
//
// The session has made or opened it, and holds it until it ends. `is_new`: made just now.
int32_t hold_state(Session& s, int64_t state, bool is_new);
// It is closed, and doesn't change any more: others may hold it, too.
int32_t share_state(Session& s, int64_t state);
// It is about to go. GXE_STATE_IN_USE when others need it.
int32_t give_up_state(Session& s, int64_t state);

// Of these states, those that are open and in which a transaction of somebody else is making
// changes right now. In the others nobody begins to, until the present transaction ends.
int32_t keep_editors_off(Session& s, const std::vector<int64_t>& states,
                         std::unordered_set<int64_t>* edited);

struct VersionedTable;
using VersionedPtr = std::shared_ptr<const VersionedTable>;

// The tables with versions that line 2 (Lines) has changed, perhaps with a few others. So whoever
// works on states needs no longer where there are many tables.
std::vector<VersionedPtr> changed_tables(Session& s);
// One that is no concern of the command at work: its user may not change it, and what line 2 has
// did not, either.
bool can_leave_out(Session& s, const VersionedTable& table);
// Another program has changed columns of tables that line 2 has changed: their edits get the same
// ones, before they are copied.
int32_t let_edits_follow(Session& s);
// Edits that the user can't tidy up: of tables that he may not change, or where functions of others
// would run. `states`: those that are there.
struct KeptEdits {
  std::unordered_set<int64_t> states;
  std::unordered_set<int32_t> tables;  // their registrations
  Failure why;                         // of the first one
};
int32_t find_kept_edits(Session& s, const std::vector<int64_t>& states, KeptEdits* kept);
// For lists of tables that nobody has named: has it a change of which this condition holds? Nobody
// hears of those that he may not read.
bool is_changed(Session& s, const VersionedTable& table, const std::string& where);
// Its user may not change the table, and line 2 did.
bool has_edits_of_others(Session& s, const VersionedTable& table);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_HELD_STATES_H_
