// Where the locks of a PostgreSQL store lie (lock_store.h).
//
// They are rows of kob_locks, each with the session that has it, and count only while that lives
// (presence.h). A transaction of the client must neither hide nor undo them, so they are written
// over a second connection, which is opened with the first lock, and anew when it was cut: the
// locks stay, since they are those of the session. PostgreSQL can't see it when two sessions wait
// for each other across two connections: so whoever writes here waits for a short time only.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_LOCK_TABLE_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_LOCK_TABLE_H_

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "own/session/presence.h"

namespace kob::store {

struct Lock;

// When it can't be reached the session has the failure, as that of any question of its own.
class LockTable {
 public:
  void begin(Database& session, Presence& presence) {
    session_ = &session;
    presence_ = &presence;
  }
  // Tables with locks, but for those that others have claimed: they see to them.
  struct Table {
    std::u16string in_locks, name;  // as the session sees it, and empty when the table is gone
    bool is_own;                    // else others have the locks
  };
  std::vector<Table> find_tables() const;
  // The locks get the names that their tables have for everybody. Within LockStore::together().
  int32_t follow_tables();

 protected:
  int32_t open();
  int32_t on_connection(const std::function<int32_t()>& work);
  int32_t tell(int32_t status);
  Statement prepare(std::string_view sql) { return locks_->prepare(sql); }
  int32_t failure() { return failure(locks_->take_failure()); }
  // Anybody may hold the table, or entries in it, for as long as his transaction is open:
  // PostgreSQL has no lock that only the server could take. So a session waits once, and then only
  // for a moment while somebody still has them.
  bool is_held_up();
  int64_t num_changed() const { return locks_->num_changed(); }

  // What the SQL for locks says in place of "@" and a word.
  static std::string word(std::string_view word);
  static std::string as_rows(const std::vector<int64_t>& ids);  // for "@rows"
  // The lock goes by the number of the table, too. Without this it goes by its name alone, which
  // may be that of another table for this connection.
  static Statement& bind_table(Statement& entry, const Lock& lock);

  Database* session_ = nullptr;
  Presence* presence_ = nullptr;
  std::unique_ptr<Database> locks_;  // also when it was cut, until the next one is open
  bool may_have_locks_ = false;      // else the session has only read those of others
  bool is_together_ = false;
  bool has_waited_ = false;  // in vain, see is_held_up()

 private:
  int32_t check_presence(Database& locks);
  static bool make_table(Database& locks);
  int32_t failure(Failure failure);
  std::u16string tell_taker();

  Failure failure_;  // of the present call, unless its status says all
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_LOCK_TABLE_H_
