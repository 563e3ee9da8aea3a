// Who may do what with a version or a branch, by the access that its owner has given it. A store of
// PostgreSQL has users; whoever may open a file of SQLite owns all of it.
#ifndef KOB_SERVER_STORE_VERSIONS_ACCESS_H_
#define KOB_SERVER_STORE_VERSIONS_ACCESS_H_

#include <string>
#include <string_view>

#include "server/store/session/session.h"

namespace kob::store {

// The server itself only finds it. To own is to rename it, to delete it, and to say who else may
// use it.
enum class Use { kFind, kSee, kEdit, kOwn };

// Without quotes, as the store has the owner.
struct Shared {
  std::u16string owner;
  uint32_t flags = 0;  // GX_VERSION_PUBLIC and its like, for branches, too
  bool is_default = false;
};
bool may_use(Session& s, const Shared& shared, Use use);
// GXE_NO_PERMISSION, with the reason.
int32_t check_use(Session& s, const Shared& shared, Use use);

// --- What each database does in its own way ---

// Is the user the owner, or has his role? Who owns the store may do all; only he when `owner` is
// empty.
bool acts_for(Session& s, std::u16string_view owner);
// Versions are of no concern to users who may read, or change, none of the registered tables.
bool has_tables(Session& s, bool to_change);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_VERSIONS_ACCESS_H_
