// In which branch a client edits, as of when and as whom (GX_connection_set_branch_session_info).
#ifndef KOB_SERVER_STORE_VERSIONS_BRANCH_SESSION_H_
#define KOB_SERVER_STORE_VERSIONS_BRANCH_SESSION_H_

#include <cstdint>
#include <memory>
#include <string>
#include <unordered_map>
#include <vector>

namespace kob::store {

struct BranchSession {
  bool is_set = false;  // without one the client edits the default branch
  int32_t id = 0;       // of the branch
  bool edits = false;   // and does not only read
  // Julian days: the one that the client has read of the branch, and the one that his edits have.
  double ancestor = 0, moment = 0;
  std::u16string user;

  // The edit into which the present transaction writes, the command that has looked after it, and
  // the rollbacks until then: one of them may have taken it away.
  int64_t edit = 0, edit_kept = 0, edit_undone = 0;

  // For the server's own changes of the default branch: they are allowed now; and the branch for
  // which they are made, when its rows are posted.
  bool default_is_open = false;
  int32_t posted = 0;
};

// What is known of the edits of branches, until a rollback takes some away and gives their ids to
// others. A client may set a session for each edit.
struct KnownEdits {
  struct OfBranch {
    // All by now, which streams share.
    std::shared_ptr<std::vector<int64_t>> ids = std::make_shared<std::vector<int64_t>>();
    // The greatest moment of those up to one.
    double newest = 0;
    int64_t newest_until = 0;
  };
  std::unordered_map<int32_t, OfBranch> of_branches;
  std::vector<int64_t> own;  // those that this client has begun, in their order
  int64_t num_undone = 0;
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_BRANCH_SESSION_H_
