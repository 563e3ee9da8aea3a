// The tree of states itself: what stands in kob_states, and states that leave it with their
// changes. state_lines.h tells what the tree is for.
#ifndef KOB_SERVER_STORE_VERSIONS_STATE_TREE_H_
#define KOB_SERVER_STORE_VERSIONS_STATE_TREE_H_

#include <string>

#include "server/store/versions/base_rows.h"
#include "server/store/versions/held_states.h"

namespace kob::store {

struct State {
  int64_t id = 0, parent = 0;
  std::u16string owner;
  int64_t created = 0, closed = 1;  // the base is never open
  int64_t lineage = 0;
  bool is_open() const { return closed == 0; }
  // Its parent. In a damaged store states may stand in a circle, where none is left behind.
  int64_t older() const { return parent < id ? parent : 0; }
};
constexpr int64_t kNoState = -1;

// The columns of kob_states from which a state is read.
constexpr char kStateColumns[] =
    "state_id, parent_state_id, owner, creation_time, closing_time, lineage_name";
State read_state(const Statement& row);
// GXE_STATE_NOT_FOUND for one that is not there.
int32_t find_state(Session& s, int64_t id, State* state);
// kNoState when it has none, or several.
int64_t only_child(Session& s, int64_t id);
bool has_version(Session& s, int64_t id);

// All tables with versions that concern the command at work, which has changes of line 2 to do.
template <class Change>
int32_t for_each_multiversion(Session& s, Change&& change, const KeptEdits& kept = {}) {
  for (const VersionedPtr& table : changed_tables(s)) {
    if (kept.tables.contains(table->registration)) continue;
    if (can_leave_out(s, *table)) continue;
    if (int32_t status = told_with_table(s, table->name, change(*table))) return status;
  }
  return GXE_SUCCESS;
}

// Who takes states away must see what others have come to use.
template <class Work>
int32_t take_away(Session& s, Work&& work) {
  if (!s.database.sees_commits())
    return s.error(GXE_TRANSACTION_IN_PROGRESS, kMisuse,
                   u"the transaction doesn't see which states others use by now");
  return s.alone(work);
}
// In SQL they are line 0 then, in the order of their ids.
int32_t choose_states(Session& s, const Line& ids);
int32_t drop_states(Session& s, const Line& ids);
// States of which each has only the next one for a child go into the last, which then stands under
// `parent`. Of the changes of a row the latest stays. `kept`: these are all in the last one.
int32_t join_states(Session& s, const Line& ids, int64_t parent, const KeptEdits& kept = {});

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_STATE_TREE_H_
