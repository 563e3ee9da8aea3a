#include "own/session/left_stores.h"

#include <map>
#include <mutex>
#include <utility>

#include "base/thread/at_fork.h"

namespace kob::store {
namespace {

constexpr std::string_view kMaker = ":Mapvault:";

struct Stores : std::mutex {
  std::map<std::string, sqlite3*> handles;  // by the names that SQLite has for them
};

Stores& stores() {
  return of_process<Stores>();
}
// With the library, or a fork could come between.
[[maybe_unused]] const Stores& stores_at_start = stores();

// Nothing for a store that has a file.
std::string name_of(const std::string& uri) {
  const size_t end = uri.find('?');
  const bool is_in_memory =
      uri.starts_with("file:/") && end != uri.npos && uri.find("vfs=memdb", end) != uri.npos;
  return is_in_memory ? uri.substr(0, end) : std::string();
}

// The one that lay there, or null.
sqlite3* put_handle(const std::string& name, sqlite3* handle) {
  const std::lock_guard guard(stores());
  auto& handles = stores().handles;
  if (handle) return std::exchange(handles[name], handle);
  const auto known = handles.extract(name);
  return known.empty() ? nullptr : known.mapped();
}

}  // namespace

LeftStore::LeftStore(const std::string& uri, std::string_view user) {
  const std::string name = name_of(uri);
  if (!name.empty()) handle_ = put_handle(name, nullptr);
  if (user == kMaker) sqlite3_close(std::exchange(handle_, nullptr));
}

LeftStore::~LeftStore() {
  sqlite3_close(handle_);
}

void leave_store(const std::string& uri, std::string_view user) {
  const std::string name = name_of(uri);
  if (user != kMaker || name.empty()) return;
  sqlite3* handle = nullptr;
  const int opened =
      sqlite3_open_v2(uri.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_URI, nullptr);
  // SQLite opens the store itself only when it is asked for something.
  const bool is_there =
      !opened && !sqlite3_exec(handle, "PRAGMA schema_version", nullptr, nullptr, nullptr);
  sqlite3_close(is_there ? put_handle(name, handle) : handle);
}

}  // namespace kob::store
