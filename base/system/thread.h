// Small classes over the system's threads, for worker threads and the buffers that they share.
#ifndef KOB_BASE_SYSTEM_THREAD_H_
#define KOB_BASE_SYSTEM_THREAD_H_

#include <condition_variable>
#include <mutex>
#include <thread>

#include "kob/types.h"

// Not re-entrant.
class GX_CLASS SystemMutex {
 public:
  void lock() { mutex.lock(); }
  void unlock() { mutex.unlock(); }

 private:
  friend class SystemCondition;
  std::mutex mutex;
};

// The caller of wait holds the mutex, and holds it again afterwards. A wait may end without a
// signal.
class GX_CLASS SystemCondition {
 public:
  void wait(SystemMutex& held) {
    std::unique_lock guard(held.mutex, std::adopt_lock);
    condition.wait(guard);
    guard.release();
  }
  void signal() { condition.notify_one(); }
  void broadcast() { condition.notify_all(); }

 private:
  std::condition_variable condition;
};

class GX_CLASS SystemThread {
 public:
  typedef void* (*Function)(void*);
  // A thread that nobody joined goes on by itself.
  ~SystemThread() { release(); }
  // Throws the integer -1 when no thread can be started.
  void create(Function function, void* argument);
  void join();

 private:
  void release() {
    if (thread.joinable()) thread.detach();
  }
  std::thread thread;
};

// What every buffer between a producer and a consumer is made of. The waits of a derived class loop
// on their condition, with the mutex held, while its state says that they must: waitToAddData on
// the second, waitToRemoveData on the fourth, waitExtra1 to 4 on the first, third, fifth and sixth.
class GX_CLASS BufferAccessThreaded {
 public:
  virtual ~BufferAccessThreaded() = default;
  virtual void waitToAddData() {}
  virtual void waitToRemoveData() {}
  virtual void waitExtra1() {}
  virtual void waitExtra2() {}
  virtual void waitExtra3() {}
  virtual void waitExtra4() {}

 protected:
  SystemMutex mutex;
  SystemCondition conditions[6];
};

class GX_CLASS Utility {
 public:
  struct ElapsedTime {
    int64_t start;    // seconds since 1970
    int64_t elapsed;  // set by getElapsedTimeString
    char text[80];
  };
  static int32_t getProcessorCount();
  // The local time as "Tue Dec 22 21:04:00 2026", valid until the thread's next call.
  static const char* getTimeString();
  // "01:02:03", from a day on "1 day(s), 01:02:03". Its length, or -1 when it does not fit.
  static int32_t getElapsedTimeString(ElapsedTime* time);
};

#endif  // KOB_BASE_SYSTEM_THREAD_H_
