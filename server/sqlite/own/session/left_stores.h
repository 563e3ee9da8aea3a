// Stores in memory, "file:/NAME?vfs=memdb", that one session leaves to the next.
//
// SQLite forgets such a store with its last handle. The user ":Mapvault:" makes stores for others:
// when his session ends a handle stays behind, and goes when somebody else has opened the store. He
// himself always begins anew.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_LEFT_STORES_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_LEFT_STORES_H_

#include <sqlite3.h>

#include <string>
#include <string_view>

namespace kob::store {

// What was left under the name. It lives until the session has a handle of its own.
class LeftStore {
 public:
  LeftStore(const std::string& uri, std::string_view user);
  ~LeftStore();
  LeftStore(const LeftStore&) = delete;

 private:
  sqlite3* handle_ = nullptr;
};

// To be called while the session still has the store open.
void leave_store(const std::string& uri, std::string_view user);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_LEFT_STORES_H_
