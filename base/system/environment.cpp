#include "base/system/environment.h"

#include <sys/auxv.h>
#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <map>

#include "base/system/process_mutex.h"
#include "base/system/text.h"
#include "base/thread/kept_by_thread.h"

namespace kob::environment {
namespace {

ProcessMutex& lock() {
  static ProcessMutex* mutex = new ProcessMutex;  // outlives threads that still end after main
  return *mutex;
}
// Made before all others, since it is taken while they are held.
[[maybe_unused]] const ProcessMutex& first = lock();

// In a program that runs with other rights than those of its caller, such as a setuid one, what the
// caller has set must not choose which files are loaded and written. What the program sets itself
// counts.
using Inherited = std::map<std::string, std::string, std::less<>>;
Inherited& inherited() {
  static auto* const of_caller = [] {
    auto* all = new Inherited;
    if (!getauxval(AT_SECURE)) return all;
    for (char** entry = environ; entry && *entry; ++entry)
      if (const char* equals = std::strchr(*entry, '='))
        all->emplace(std::string(*entry, static_cast<size_t>(equals - *entry)), equals + 1);
    return all;
  }();
  return *of_caller;
}
[[maybe_unused]] const Inherited& at_start = inherited();

bool is_inherited(std::string_view name, std::string_view value) {
  const auto entry = inherited().find(name);
  return entry != inherited().end() && entry->second == value;
}

const char* find(const char* name) {
  const char* value = std::getenv(name);
  return value && is_inherited(name, value) ? nullptr : value;
}

}  // namespace

std::optional<std::string> get(const char* name) {
  std::lock_guard guard(lock());
  const char* value = find(name);
  return value ? std::optional<std::string>(value) : std::nullopt;
}

std::optional<std::string> get_non_empty(const char* name) {
  std::optional<std::string> value = get(name);
  return value && !value->empty() ? value : std::nullopt;
}

void set(const char* name, const std::string& value) {
  std::lock_guard guard(lock());
  inherited().erase(name);
  const char* old = std::getenv(name);
  if (!old || value != old) setenv(name, value.c_str(), 1);
}

void unset(const char* name) {
  std::lock_guard guard(lock());
  if (std::getenv(name)) unsetenv(name);
}

void while_it_rests(const std::function<void()>& work) {
  std::lock_guard guard(lock());
  work();
}

bool is_of_caller(std::string_view setting) {
  const size_t equals = setting.find('=');
  return equals != setting.npos &&
         is_inherited(setting.substr(0, equals), setting.substr(equals + 1));
}

bool put(std::string_view setting) {
  const size_t equals = setting.find('=');
  if (equals == 0 || equals == std::string_view::npos) return false;
  const std::string name(setting.substr(0, equals)), value(setting.substr(equals + 1));
  if (value.empty()) {
    unset(name.c_str());
  } else {
    set(name.c_str(), value);
  }
  return true;
}

}  // namespace kob::environment

namespace {

// The C library's own pointer dies with the next change of the variable, so each thread keeps
// copies. One for each name: callers hold several at once.
struct Copies {
  std::map<std::string, std::string> narrow;
  std::map<kob::Text, kob::Text> wide;
};

}  // namespace

char* GXS_getenv(const char* name) try {
  if (!name) return nullptr;
  std::optional<std::string> value = kob::environment::get(name);
  if (!value) return nullptr;
  std::string& kept = kob::kept_by_thread<Copies>().narrow[name];
  kept = std::move(*value);
  return kept.data();
} catch (const std::bad_alloc&) {
  return nullptr;
}

WChar* GXS_getenvW(const WChar* name) try {
  const std::optional<std::string> narrow_name = kob::narrow(kob::view(name));
  const std::optional<std::string> value =
      narrow_name ? kob::environment::get(narrow_name->c_str()) : std::nullopt;
  std::optional<kob::Text> wide = value ? kob::widen(*value) : std::nullopt;
  if (!wide) return nullptr;
  kob::Text& kept = kob::kept_by_thread<Copies>().wide[name];
  kept = std::move(*wide);
  return kept.data();
} catch (const std::bad_alloc&) {
  return nullptr;
}

int32_t GXS_putenv(const char* setting) try {
  return setting && kob::environment::put(setting) ? 0 : -1;
} catch (const std::bad_alloc&) {
  return -1;
}

int32_t GXS_putenvW(const WChar* setting) try {
  const std::optional<std::string> narrow = setting ? kob::narrow(setting) : std::nullopt;
  return narrow && kob::environment::put(*narrow) ? 0 : -1;
} catch (const std::bad_alloc&) {
  return -1;
}
