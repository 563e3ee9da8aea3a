// Locks that programs ask for: on tables, rows, layers, versions, states and objects.
//
// They can't lie in the store: within a transaction others would not see them, and a rollback would
// free them. So they are in a small SQLite file beside it, `<store>-locks`, where an entry counts
// only while its session lives (sessions.h). A store in memory has them in memory.
//
// Locks hold among those who ask for them; edits don't ask. Only versions and states look at
// theirs.
#ifndef KOB_SERVER_SQLITE_VERSIONS_LOCK_STORE_H_
#define KOB_SERVER_SQLITE_VERSIONS_LOCK_STORE_H_

#include <functional>
#include <string>
#include <vector>

#include "kob/layer.h"
#include "server/sqlite/database/statement.h"
#include "server/sqlite/session/presence.h"

namespace kob::sqlite {

class Session;

enum class LockKind : int64_t { kTable = 1, kRow, kLayer, kVersion, kState, kObject };

struct Lock {
  LockKind kind = LockKind::kTable;
  std::u16string object;  // by the name of which its kind knows it
  int64_t row = 0;        // ... or by its number
  int32_t mode = 0;       // as the client gave it
  bool is_exclusive = false;
  // What a lock on a layer covers. Areas that don't touch don't concern each other.
  GX_ENVELOPE area = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  bool is_whole() const { return area.minx > area.maxx; }
  // Who has it:
  int32_t place = 0, session = 0;
  std::u16string owner;
};

class LockStore {
 public:
  LockStore() = default;
  ~LockStore();
  LockStore(const LockStore&) = delete;

  // After the session has entered its store: what is left of one that had its place.
  void begin(const Presence& presence);

  // Each of these is one transaction, in which entries of dead sessions are gone. GXE_READ_ONLY
  // where the file can't be made: a lock that nobody else can see is none.

  // Takes all locks or none, or changes those that the session has. GXE_LOCK_CONFLICT with the
  // number of the first that somebody else is in the way of.
  int32_t take(const std::vector<Lock>& locks, size_t* failed = nullptr);
  // GXE_NO_LOCKS with the number of the first that the session hasn't.
  int32_t free(const std::vector<Lock>& locks, size_t* failed = nullptr);
  // All of a kind that the session has.
  int32_t free_all(LockKind kind);
  // All locks of a kind, or only those on one object.
  int32_t list(LockKind kind, const Lock* on, std::vector<Lock>* locks);
  // When the connection rests for another user. Nothing happens without a lock.
  void free_all();

  // While it lives nobody else takes or frees a lock. To be made with the right to write the store
  // in hand, in this order always, or two sessions could wait for each other.
  class Hold {
   public:
    explicit Hold(LockStore& store);
    ~Hold();
    Hold(const Hold&) = delete;

   private:
    LockStore& store_;
  };

 private:
  bool may_have_locks() const;
  bool open();
  int32_t transaction(const std::function<int32_t()>& work);
  void drop_dead();
  Statement prepare(std::string_view sql) { return {database_, &cache_, sql}; }
  int32_t failure() const;
  bool conflicts(const Lock& lock);

  const Presence* presence_ = nullptr;
  sqlite3* database_ = nullptr;
  StatementCache cache_;
  bool is_held_ = false;
};

}  // namespace kob::sqlite

#endif  // KOB_SERVER_SQLITE_VERSIONS_LOCK_STORE_H_
