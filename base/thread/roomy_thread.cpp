#include "base/thread/roomy_thread.h"

#include <memory>
#include <system_error>
#include <utility>

namespace kob {

pthread_t start_roomy_thread(size_t room, std::function<void()> work) {
  using Work = std::function<void()>;
  auto kept = std::make_unique<Work>(std::move(work));
  pthread_attr_t attributes;
  int failure = pthread_getattr_default_np(&attributes);
  if (failure) throw std::system_error(failure, std::generic_category());
  size_t usual = 0;
  pthread_attr_getstacksize(&attributes, &usual);
  if (usual < room) pthread_attr_setstacksize(&attributes, room);
  const auto run = [](void* given) -> void* {
    const std::unique_ptr<Work> own(static_cast<Work*>(given));
    (*own)();
    return nullptr;
  };
  pthread_t thread{};
  failure = pthread_create(&thread, &attributes, run, kept.get());
  pthread_attr_destroy(&attributes);
  if (failure) throw std::system_error(failure, std::generic_category());
  kept.release();
  return thread;
}

}  // namespace kob
