// Edit states, and which changes a stream sees by them. Those of branches are seen in the same way,
// see branch_tables.h.
//
// States form a tree. Each holds changes of tables with versions (versioned_tables.h), and shows
// the changes on its line: its own, and those of the states from which it grew. The base state, 0,
// is the root: the tables as they lie in the file. Ids only grow, so of two changes on one line the
// one with the greater state is the later.
#ifndef KOB_SERVER_STORE_VERSIONS_STATE_LINES_H_
#define KOB_SERVER_STORE_VERSIONS_STATE_LINES_H_

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

// A state and all from which it grew, without the base, by their ids.
using Line = std::vector<int64_t>;
// GXE_STATE_NOT_FOUND for one that is not there.
int32_t find_line(Session& s, int64_t state, Line* line);
// The same for whoever needs no line.
int32_t check_state(Session& s, int64_t state);

// Moments as the entries of tables with branches have them: Julian days times 2^31, which are whole
// numbers exactly.
constexpr double kPartsOfADay = 2147483648;
// A damaged store may have any numbers: each of these can be turned round.
inline int64_t whole_moment(double julian_day) {
  constexpr double kMost = 9e18;
  return std::llround(std::fmin(std::fmax(julian_day * kPartsOfADay, -kMost), kMost));
}
inline int64_t turned_round(int64_t state) {
  return -std::max(state, -INT64_MAX);
}
inline double moment_of(int64_t whole) {
  return static_cast<double>(whole) / kPartsOfADay;
}

// What is seen of these entries.
struct BranchLine {
  static constexpr int64_t kNever = INT64_MAX;

  bool has_edit(int64_t edit, bool is_posted, int64_t posted_at) const {
    return edits && (!is_posted || posted_at > posted) && std::ranges::binary_search(*edits, edit);
  }
  bool undoes(int64_t moment, int64_t posted_by) const {
    return moment > since && moment <= until && (!except || posted_by != except);
  }
  // An entry, by its kob_state, and its kob_post if it has one.
  bool sees(int64_t state, bool is_posted, int64_t post) const {
    return state < 0 ? undoes(turned_round(state), post) : has_edit(state, is_posted, post);
  }

  std::shared_ptr<const Line> edits;  // of the branch, in their order,
  int64_t posted = 0;                 // but those that the default branch has since then or before
  // The same edits for a database that finds them by itself: those of this branch, up to a moment
  // when there is one.
  int32_t branch = 0;
  int64_t last = 0;
  // Changes of the default branch behind `since`, up to `until`, which are undone; but those that
  // came with a post of this branch.
  int64_t since = kNever, until = kNever;
  int32_t except = 0;
};

// A line that SQL can ask for, as show_lines() has told it: by its number among the four, and by
// the stream that sees it, or 0 for the command at work.
inline constexpr int32_t kOfCommand = 0;
struct ToldLine {
  int which;
  int32_t stream = kOfCommand;
  ToldLine of(int32_t other) const { return {which, other}; }
};
// That of a first state, that of a second one, and what only one of the two has.
inline constexpr ToldLine kHere{0}, kThere{1}, kOnlyHere{2}, kOnlyThere{3};

// The lines of two states, or of one, by these numbers.
class Lines {
 public:
  Lines() = default;
  Lines(Line here, Line there);
  bool has(int which, int64_t state) const;
  const Line& operator[](int which) const { return lines_[which & 3]; }
  // The same four for tables with branches.
  std::array<BranchLine, 4> branches;

 private:
  std::array<Line, 4> lines_;
};

// Which rows a stream sees of tables with versions, branches or archives. Moments are Julian days.
struct Seen {
  int64_t state = 0;        // 0 and less: the tables of the file
  int64_t other = -1;       // for differences
  int32_t differences = 0;  // their type, see stream_table.h
  double moment = 0;        // archived tables and the default branch are read as of it
  // A named branch, which grows from the default branch as of a moment, with its edits up to
  // another one, or all; or the rows in which it differs.
  int32_t branch = 0;
  double ancestor = 0, until = 0;
  int32_t branch_differences = 0;
  bool has_own_branch = false;  // the client has chosen it for this stream, not for his session
  bool operator==(const Seen&) const = default;
  bool shows_state() const { return state > 0 || differences; }
  bool is_file() const { return !shows_state() && !moment && !branch; }
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_STATE_LINES_H_
