// Branches: the default one, which is what everybody sees of a table, and named ones, in which
// people edit for themselves. own/versions/branch_tables.h tells where their rows lie.
//
// The moments of clients become Julian days where they come in (GivenMoment), and nowhere else.
#ifndef KOB_SERVER_STORE_VERSIONS_BRANCHES_H_
#define KOB_SERVER_STORE_VERSIONS_BRANCHES_H_

#include <cmath>

#include "base/protocol/state_record.h"
#include "own/database/columns.h"
#include "own/versions/branch_tables.h"
#include "server/common/records.h"
#include "server/store/streams/stream_table.h"
#include "server/store/versions/access.h"

namespace kob::store {

// An argument of a command. 0 for none.
struct GivenMoment {
  double day = 0;  // no later than the date, see moment_of_date()
  // For what was changed at a moment that the client was told: by which the change is there.
  double nearest = 0;
};

// The date for a client.
inline double date_of(double julian_day) {
  return julian_day - julian_of(0);
}
// A date has more digits than a Julian day. This is the last one that is no later: clients who come
// with the same date again find none in the record that lies behind it.
inline double moment_of_date(double date) {
  const double day = julian_of(date);
  return date_of(day) > date ? std::nextafter(day, 0.0) : day;
}

// As the store has it: the moments are Julian days, too.
struct Branch {
  GX_BRANCHINFO info{};
  // What lies before them can't be read any more.
  double trimmed_moment = 0, trimmed_ancestor = 0;

  int32_t id() const { return info.branch_id; }
};
// GXE_BRANCH_NOT_FOUND when it has gone.
int32_t find_branch(Session& s, int32_t id, Branch* branch, Use use = Use::kSee);
// The same for what the default branch does not allow: GXE_NOT_ALLOWED.
int32_t find_named_branch(Session& s, int32_t id, Branch* branch, Use use = Use::kEdit);
// Any branch, in which a command changes rows. Nobody else edits a named one meanwhile.
int32_t find_edited_branch(Session& s, int32_t id, Branch* branch);

// --- Moments that a branch takes up ---

// GXE_INVALID_BRANCH_MOMENT for one to come: changes of others would slip in one by one. Clients
// know whole milliseconds. So a last change that is less than one later is taken along: who commits
// something and then takes up "now" means that, too.
int32_t check_given(Session& s, double* moment);
// All changes that follow are later, also those of the present transaction.
int32_t pass_moment(Session& s, double moment);

// When and where the default branch of a table was changed last, as the answer to a client.
void tell_last_edit(Session& s, const VersionedTable& table, bool with_extent, double since);

// --- What each database does in its own way ---

// Has the store had any until now?
bool has_branches(Session& s);
// Nobody else edits the branch until the transaction ends.
int32_t keep_branch(Session& s, int32_t id);
// Nor these rows of the default branch; `ids` stands behind IN.
int32_t keep_rows(Session& s, const VersionedTable& table, const std::string& ids);
// What the open transaction has changed in default branches until now gets its moment now, if it
// has none yet: `wanted`, if nothing was changed behind that.
int32_t settle_changes(Session& s, double wanted = 0);
// SQL finds the edit of the session from now on.
int32_t show_edit(Session& s);
// The id of the one that was entered just now.
int64_t last_edit(Session& s, int32_t branch);
// The tables in which a named branch has edits, perhaps with a few others.
std::vector<VersionedPtr> edited_tables(Session& s, int32_t branch);
// Before a command works with what the branch has edited in a table: that gets the columns which
// another program has given the table since. Null for one that is no concern of the command, since
// the branch has not changed it, and the user may not.
int32_t take_edited_table(Session& s, int32_t branch, VersionedPtr* table);
// The condition that `row`, as SQL calls it, is one of those with these ids.
std::string is_one_of(Session& s, const VersionedTable& table, const std::string& row,
                      std::vector<int64_t> ids);

// --- Edits ---

// The table has branches from now on: for the default one it has no history before.
int32_t enter_table_with_branches(Session& s, int32_t registration);
// All or nothing, by the edit `id` that follows those that there are.
int32_t enter_edit(Session& s, int32_t branch, double moment, std::u16string_view user,
                   int64_t* id);
// Whatever marks entries as posted, or takes some away, ends with this. Else a session would write
// on into them, and these edits would vanish with the next reconcile; and who remembers the entries
// of a branch knows by its newest edit that they are others.
int32_t end_edits(Session& s, int32_t branch);
// The moment of an edit to come: behind all that there are in the branch, and behind what is
// published now, which must not grow by it.
int32_t lift_moment(Session& s, const Branch& branch, double* moment);

// What a stream sees by `seen`, or a command as number 0 of KnownStates::lines.
// GXE_BRANCH_NOT_FOUND, or GXE_INVALID_BRANCH_MOMENT when that was trimmed away. `before` is the
// first of these lines when only others have committed since: then the edits need not be listed
// again.
int32_t find_branch_lines(Session& s, const Seen& seen, Lines* lines,
                          const BranchLine* before = nullptr);
int32_t take_branch_lines(Session& s, const Seen& seen);
// A named branch with all its edits, beside the default branch as of a moment, or as it is.
Seen seen_of(const Branch& branch, double until = 0);

// A stream that the client has not set to a branch sees that of his session.
void see_branch_of_session(const Session& s, Seen* seen);
// Gives the session an edit in its branch, and the stream the lines by which it finds rows there.
// With the right to write in hand: so nobody edits between the look and the change.
int32_t begin_edit(Session& s, Sight& sight);
void end_branch_session(Session& s);

// What a stream does to rows of a table, which gives a status.
template <class Work>
int32_t change_rows(Session& s, Sight& sight, const StreamTable& table, Work&& work) {
  if (int32_t status = table.check_change(s)) return status;
  if (int32_t status = table.is_in_branch() ? 0 : sight.look(s)) return status;
  if (!table.is_in_branch()) return work();
  return s.whole([&]() -> int32_t {
    const int32_t status = begin_edit(s, sight);
    return status ? status : work();
  });
}

}  // namespace kob::store

namespace kob::server {

template <>
struct Wire<store::GivenMoment> {
  static int32_t read(CHANLSYS* channel, store::GivenMoment* moment) {
    double date = 0;
    const int32_t status = CH_read_oledate(channel, &date);
    moment->day = date ? store::moment_of_date(date) : 0;
    moment->nearest = date ? store::julian_of(date) : 0;
    return status;
  }
};

}  // namespace kob::server

#endif  // KOB_SERVER_STORE_VERSIONS_BRANCHES_H_
