// Who has the database open.
//
// A session holds an advisory lock with its number, which is that of its PostgreSQL process.
// Everybody sees it, no rollback frees it, and it ends with the connection, however that ends.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SESSION_PRESENCE_H_
#define KOB_SERVER_POSTGRESQL_OWN_SESSION_PRESENCE_H_

#include <string>
#include <vector>

#include "kob/instance.h"
#include "own/database/database.h"
#include "own/session/settled_stores.h"

namespace kob::store {

class Presence {
 public:
  // The condition that the session is there whose number SQL has so.
  static std::string is_there_sql(const std::string& number);

  // False when the database refuses it. Tells the user's name there, and from now on the session
  // hears what others commit. On a standby nobody can.
  bool enter(Database& database, const std::string& store, std::u16string* user);
  // From now on the session has the name of this role, for others as well. All locks of the
  // connection are freed.
  bool go_on_as(const std::u16string& role, bool is_login);
  // Again, after all locks of the connection were freed.
  bool hold_place();
  // The same in SQL, which frees them first: two columns of a query.
  std::string hold_again_sql() const;
  const std::string& store() const { return store_; }
  const SeenAtLogin& seen_at_login() const { return seen_; }  // when it entered
  const GX_INSTANCE_USER& user() const { return user_; }
  int32_t place() const { return user_.server_id; }
  std::vector<GX_INSTANCE_USER> everybody() const;

 private:
  Database* database_ = nullptr;
  std::string store_;
  SeenAtLogin seen_;
  GX_INSTANCE_USER user_{};
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SESSION_PRESENCE_H_
