// Who has a store open.
//
// Beside a store lies a file `<store>-sessions` in which each living session holds a byte, locked
// in the operating system's way: that lock ends with its process, however it ends. Behind the
// byte's place is what others may know of the session. Who leaves last removes the file, so that a
// store stays one file.
//
// This must never be done with a file that SQLite has open: to close any descriptor of it would
// drop all locks that SQLite has there.
#ifndef KOB_SERVER_SQLITE_OWN_SESSION_PRESENCE_H_
#define KOB_SERVER_SQLITE_OWN_SESSION_PRESENCE_H_

#include <cstdint>
#include <string>
#include <vector>

#include "kob/instance.h"
#include "own/database/long_log.h"

namespace kob::store {

// A session in its store.
class Presence {
 public:
  Presence();
  ~Presence();
  Presence(const Presence&) = delete;

  // Without a path, for a store in memory, and where the file can't be made nobody else can see the
  // session, nor it them. That is no failure, but whoever needs to see them has to ask why_alone().
  void enter(const std::string& store, const GX_INSTANCE_USER& user);
  // To another place, before it has appeared. False when there is none.
  bool move_on();
  // For others the session is there from now on. Before that it clears its place: what a session
  // has left there that was killed would seem to be alive again. False when the system can't.
  bool appear();

  const std::string& store() const { return store_; }
  const GX_INSTANCE_USER& user() const { return user_; }
  // The byte that the session holds, from 1 on. 0: it is alone.
  int32_t place() const { return place_; }
  // The system's number for what has kept the session from its place, or 0. EROFS: the user may
  // only read the store.
  int why_alone() const { return why_alone_; }
  bool is_there(int32_t place) const;
  // All who have the store open, with this session.
  std::vector<GX_INSTANCE_USER> everybody() const;

  // Nobody waits at these without a file.
  Door& door_of_writers() { return writers_; }
  LogDoor& door_of_readers() { return readers_; }

 private:
  // A byte that one session can hold. What is told there lies at the beginning of the file.
  class DoorInFile final : public LogDoor {
   public:
    DoorInFile(const int& file, int64_t place) : file_(file), place_(place) {}
    bool is_taken() const override;
    bool take() override;
    void leave() override;
    FailedTries failed_tries() const override;
    void note(const FailedTries& tries) override;

   private:
    const int& file_;
    const int64_t place_;
  };
  friend class ForkHandler;
  int take_place();
  int reserve_from(off_t place);
  void write_user();
  void sign_out();

  std::string store_, sessions_path_;  // all made at once: leaving needs no memory
  std::vector<std::string> locks_paths_;
  int file_ = -1;
  DoorInFile writers_, readers_;
  int32_t place_ = 0;
  int why_alone_ = 0;
  GX_INSTANCE_USER user_{};
};

// What is told of a session that begins now in this thread. Without a name it is the process's
// user.
GX_INSTANCE_USER user_of_session(std::u16string_view name);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SESSION_PRESENCE_H_
