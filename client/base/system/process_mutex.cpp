/*
 * Takes the ProcessMutex objects that have registered themselves before a fork and releases them
 * in parent and child, so that the child inherits none held by a thread it lacks.
 */
#include "client/base/system/process_mutex.h"

#include <pthread.h>

#include <ranges>
#include <vector>

namespace kob {
namespace {

struct List {
  std::mutex mutex;
  std::vector<std::mutex*> all;  // the inner ones first

  void lock() {
    mutex.lock();
    // Outer ones first, as code that nests them does; the other way round could deadlock.
    for (std::mutex* each : all | std::views::reverse) each->lock();
  }
  void unlock() {
    for (std::mutex* each : all) each->unlock();
    mutex.unlock();
  }
};
List& list() {
  static List* const of_process = [] {
    auto* const made = new List;
    static List* const at_fork = made;
    pthread_atfork([] { at_fork->lock(); }, [] { at_fork->unlock(); }, [] { at_fork->unlock(); });
    return made;
  }();
  return *of_process;
}

}  // namespace

ProcessMutex::ProcessMutex() {
  const std::lock_guard guard(list().mutex);
  list().all.push_back(this);
}

}  // namespace kob
