#include "server/store/streams/sight.h"

#include <memory>
#include <utility>

#include "own/versions/versioned_tables.h"
#include "server/store/database/texts.h"
#include "server/store/versions/branches.h"

namespace kob::store {

// Whoever deletes or trims a branch doesn't know who works there.
static int32_t refuse_branch(Session& s, const Seen& seen, int32_t status) {
  const bool is_gone = status == GXE_BRANCH_NOT_FOUND;
  if (s.has_failed || (!is_gone && status != GXE_INVALID_BRANCH_MOMENT)) return status;
  const std::string branch = "branch " + std::to_string(seen.branch),
                    why = is_gone ? " is not there any more: " : " was trimmed since: ",
                    how = seen.has_own_branch
                              ? "choose another one by GX_stream_set_branch_moment"
                              : "begin anew by GX_connection_set_branch_session_info";
  return s.error(status, 0,
                 from_utf8(branch + why + how + (is_gone ? ", 0 is the default branch" : "")));
}

int32_t Sight::look(Session& s) {
  if (seen.is_file()) return GXE_SUCCESS;
  // A state keeps its rows whatever others do, and its line only loses states that have none any
  // more. Whether it is there itself the statement finds out that reads it.
  const bool is_lasting = seen.state > 0 && !seen.differences && !seen.moment && !seen.branch;
  const int64_t version = is_lasting ? s.database.commits_heard() : s.database.commits_of_others();
  if (looked_at_ == seen && looked_at_version_ == version && has_looked(s)) return GXE_SUCCESS;
  const auto known = s.states.lines.find(stream);
  const bool is_by_others = looked_at_ == seen && has_looked(s) && known != s.states.lines.end();
  looked_at_stamp_ = -1;
  Line here, there;
  int32_t status = find_line(s, seen.state, &here);
  if (!status && seen.differences) status = find_line(s, seen.other, &there);
  if (status) return status;
  auto lines = std::make_shared<Lines>(std::move(here), std::move(there));
  status =
      find_branch_lines(s, seen, lines.get(), is_by_others ? &known->second->branches[0] : nullptr);
  if (status) return refuse_branch(s, seen, status);
  if ((status = show_lines(s, stream, std::move(lines)))) return status;
  looked_at_ = seen;
  looked_at_version_ = version;
  looked_at_stamp_ = s.states.stamp;
  return GXE_SUCCESS;
}

}  // namespace kob::store
