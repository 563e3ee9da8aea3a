#include "client/connection/request.h"

#include <cstring>
#include <ctime>
#include <mutex>
#include <shared_mutex>
#include <unordered_set>

#include "client/connection/handles.h"

namespace kob {
namespace {

// All handles that applications hold. A pointer is looked up here before anything behind it is
// touched: it may be freed memory, or none at all.
struct Handles {
  std::shared_mutex mutex;
  std::unordered_set<const GX_CONNECTION*> live;
  // Changes with every handle that goes, so that a thread may remember the last one it looked up.
  std::atomic<uint64_t> generation{1};
};
Handles& handles() {
  static Handles* of_process = new Handles;  // threads may still ask while the process ends
  return *of_process;
}

bool is_live(const GX_CONNECTION* handle) {
  struct Known {
    const GX_CONNECTION* handle = nullptr;
    uint64_t generation = 0;
  };
  thread_local Known known;
  const uint64_t generation = handles().generation.load(std::memory_order_acquire);
  if (known.handle == handle && known.generation == generation) return true;
  const std::shared_lock guard(handles().mutex);
  if (!handles().live.contains(handle)) return false;
  known = {handle, generation};
  return true;
}

}  // namespace

ConnectionHooks connection_hooks;

void add_handle(const GX_CONNECTION* handle) {
  const std::unique_lock guard(handles().mutex);
  handles().live.insert(handle);
}

bool is_handle(const GX_CONNECTION* handle) {
  return handle && is_live(handle);
}

bool remove_handle(const GX_CONNECTION* handle) {
  const std::unique_lock guard(handles().mutex);
  handles().generation.fetch_add(1, std::memory_order_acq_rel);
  return handles().live.erase(handle) > 0;
}

int32_t count_connections() {
  const std::shared_lock guard(handles().mutex);
  return static_cast<int32_t>(handles().live.size());
}

int32_t check_handle(const GX_CONNECTION* handle, uint32_t kinds) {
  if (!handle || !is_live(handle) || !handle->state) return GXE_BAD_CONNECTION;
  if (handle->state->driver) {
    return kinds & kWithoutServer ? GXE_SUCCESS : int32_t{GXE_NOT_WITHOUT_SERVER};
  }
  return kinds & kWithServer ? GXE_SUCCESS : int32_t{GXE_NOT_ALLOWED};
}

void clear(GX_ERROR* error) {
  error->kob_error = error->ext_error = 0;
  error->err_msg1[0] = error->err_msg2[0] = 0;  // the rest of 9 KB is nobody's business
}

int32_t begin_request(GX_CONNECTION* handle, uint32_t kinds, bool* locked) {
  if (int32_t status = check_handle(handle, kinds)) return status;
  if (int32_t status = handle->state->concurrency.enter(locked)) return status;
  clear(&handle->state->error);
  return GXE_SUCCESS;
}

void note_outcome(Connection* connection, int32_t status) {
  constexpr int32_t kFirstWarning = -1000;
  if (status == GXE_NETWORK_IO) {
    connection->channel_lost = true;
  } else if (status == GXE_DBMS_UNREACHABLE) {
    connection->dbms_broken = true;
  } else if (status != GXE_SUCCESS && status != GXE_STREAM_FINISHED && status >= kFirstWarning) {
    connection->last_command_time = 0;
  }
}

int32_t end_request(GX_CONNECTION* handle, int32_t status, bool locked) {
  Connection& connection = *handle->state;
  if (status < 0) {
    connection.error.kob_error = status;
    if (!connection.error.err_msg1[0]) GX_error_get_stringW(status, connection.error.err_msg1);
  }
  note_outcome(&connection, status);
  if (locked) connection.concurrency.leave();
  return status;
}

int32_t Request::begin(Command command) {
  if (const int32_t status = CH_write_command(channel(), static_cast<int32_t>(command))) {
    return status == GXE_FAILED ? int32_t{GXE_NETWORK_IO} : status;
  }
  connection().last_command_time = std::time(nullptr);
  return GXE_SUCCESS;
}

// Are the surrogates of a text in pairs?
bool Request::is_text(const WChar* text) {
  for (; text && *text; ++text) {
    if ((*text & 0xf800) != 0xd800) continue;
    if ((*text & 0x400) || (text[1] & 0xfc00) != 0xdc00) return false;
    ++text;
  }
  return true;
}

}  // namespace kob
