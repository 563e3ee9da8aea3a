// The right to write a store, which one session has at a time.
//
// SQLite lets everybody who finds it taken look again now and then, so that whoever writes portion
// by portion takes it back before anybody else has seen that it was free. Here the first who finds
// it taken waits at the door, looks often, and nobody new goes past him.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_QUEUE_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_QUEUE_H_

#include <chrono>

namespace kob::store {

// Where one session can stand, of all processes.
class Door {
 public:
  virtual bool is_taken() const = 0;
  virtual bool take() = 0;  // false when somebody else stands there
  virtual void leave() = 0;

 protected:
  ~Door() = default;
};

class Queue {
 public:
  static constexpr std::chrono::milliseconds kLongest{10'000};

  // Without a door everybody waits for himself.
  void stand_at(Door* door) { door_ = door; }
  // Before a statement that takes the right to write.
  void let_first_pass();
  // From now on; nobody waits for 0.
  void wait_at_most(std::chrono::milliseconds longest) { longest_ = longest; }
  // SQLite has found it taken, so many times before. False when that has lasted too long.
  bool wait(int times);
  // Whoever has it, or has given up, leaves the door to the next.
  void end() {
    if (is_first_) door_->leave();
    is_first_ = has_waited_ = false;
  }

 private:
  bool can_wait() const { return std::chrono::steady_clock::now() - since_ < longest_; }
  void begin();

  Door* door_ = nullptr;
  bool is_first_ = false, has_waited_ = false;
  std::chrono::milliseconds longest_ = kLongest;
  std::chrono::steady_clock::time_point since_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_QUEUE_H_
