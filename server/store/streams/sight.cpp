#include "server/store/streams/sight.h"

#include <memory>
#include <utility>

#include "own/versions/versioned_tables.h"
#include "server/store/versions/branches.h"

namespace kob::store {

int32_t Sight::look(Session& s) {
  if (seen.is_file()) return GXE_SUCCESS;
  const int64_t version = s.database.commits_of_others();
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
  if (!status) status = show_lines(s, stream, std::move(lines));
  if (status) return status;
  looked_at_ = seen;
  looked_at_version_ = version;
  looked_at_stamp_ = s.states.stamp;
  return GXE_SUCCESS;
}

}  // namespace kob::store
