#include "client/connection/pool.h"

#include <pthread.h>

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <list>
#include <mutex>
#include <random>

#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/password.h"
#include "base/system/record.h"
#include "client/connection/handles.h"
#include "client/connection/kept_answers.h"
#include "client/connection/request.h"
#include "client/trace/trace_file.h"
#include "client/trace/traced.h"

KOB_RECORD(GX_CONNPOOLINFO, "CpI", GXE_BAD_CONNPOOLINFO);

namespace kob {
namespace {

struct Entry {
  int32_t id = 0, group = 0;  // those of one group were opened with the same texts
  int32_t dbms = 0;
  OpenedWith key;
  uint8_t signature[64] = {};  // tells a password without unpacking
  time_t released = 0;
  int64_t turn = 0;                    // of its last release, in the order of all
  std::unique_ptr<Connection> parked;  // null while an application has it
};

bool matches(const Entry& entry, const ConnectionTexts& texts) {
  const OpenedWith& key = entry.key;
  if (key.no_server != texts.no_server || key.instance != texts.instance ||
      key.database != texts.database || key.variables != texts.variables) {
    return false;
  }
  const bool same_password =
      texts.password.empty()
          ? key.packed_password.empty()
          : !key.packed_password.empty() &&
                GXS_string_matches_signature(texts.password.c_str(), entry.signature);
  // BigQuery knows no users, and its key may be left out.
  if (entry.dbms == kBigquery) return texts.password.empty() || same_password;
  return same_password && key.server == texts.server && key.user == texts.user;
}

bool is_pooled(int32_t dbms) {
  switch (dbms) {
    case kOracle:
    case kInformix:
    case kSqlServer:
    case kDb2:
    case kPostgresql:
    case kDb2Zos:
    case kTeradata:
    case kHana:
    case kAltibase:
    case kDameng:
    case kBigquery:
    case kRedshift:
    case kSnowflake:
      return true;
    default:
      return false;
  }
}

// A command without arguments, for a connection that no handle may hold.
int32_t tell(Connection* connection, Command command) {
  CHANLSYS* channel = connection->channel();
  if (!channel) return GXE_SUCCESS;
  int32_t status = 0;
  if (CH_write_command(channel, static_cast<int32_t>(command)) || read_status(channel, &status)) {
    close_link(channel);  // what is left on it answers nothing else
    connection->channel_lost = true;
    return GXE_NETWORK_IO;
  }
  return status;
}

// Connections end outside the lock, since that takes long and comes back to leave().
class Pool {
 public:
  using Ended = std::vector<std::unique_ptr<Connection>>;

  static Pool& of_process() {
    static Pool* const pool = [] {
      pthread_atfork([] { of_process().mutex_.lock(); }, [] { of_process().mutex_.unlock(); },
                     [] { of_process().begin_anew(); });
      return new Pool;  // threads may still use it while the process ends
    }();
    return *pool;
  }

  int32_t enable(int32_t idle_timeout, int32_t max_connections) {
    if (idle_timeout < 0 || max_connections < 1) return GXE_INVALID_PARAMETER;
    const std::lock_guard guard(mutex_);
    if (exists_) return GXE_POOL_EXISTS;
    exists_ = true;
    counts_ = {};
    counts_.idle_timeout = idle_timeout;
    counts_.max_connections = max_connections;
    return GXE_SUCCESS;
  }

  int32_t disable() {
    std::list<Entry> entries;  // ends behind the lock
    const std::lock_guard guard(mutex_);
    if (!exists_) return GXE_POOL_NOT_FOUND;
    exists_ = false;
    entries.swap(entries_);
    for (Entry& entry : entries) {
      if (entry.parked) entry.parked->pool_id = 0;
    }
    return GXE_SUCCESS;
  }

  // -1: by the pool's own timeout.
  int32_t purge(int32_t seconds) {
    Ended ended;
    const std::lock_guard guard(mutex_);
    return purge(seconds, &ended);
  }

  int32_t get_info(GX_CONNPOOLINFO* info) {
    const std::lock_guard guard(mutex_);
    if (!exists_) return GXE_POOL_NOT_FOUND;
    if (!info) return GXE_NULL_POINTER;
    *info = counts_;
    record::set_tag(info);
    return GXE_SUCCESS;
  }

  int32_t take_place(bool* is_taken) {
    Ended ended;
    const std::lock_guard guard(mutex_);
    if (!exists_) return GXE_SUCCESS;
    if (int32_t status = make_room(&ended)) return status;
    ++num_places_;
    *is_taken = true;
    return GXE_SUCCESS;
  }
  void give_place_back() {
    const std::lock_guard guard(mutex_);
    --num_places_;
  }

  int32_t add(const ConnectionTexts& texts, Connection* connection, bool has_place) {
    Ended ended;
    const std::lock_guard guard(mutex_);
    num_places_ -= has_place;
    if (!exists_ || !is_pooled(connection->dbms_id)) return GXE_SUCCESS;
    if (int32_t status = make_room(&ended)) return status;  // the pool may be a new one

    std::list<Entry> made(1);
    Entry& entry = made.front();
    entry.dbms = connection->dbms_id;
    entry.key = *connection->opened_with;
    if (!texts.password.empty()) {
      if (int32_t status = GXS_string_signature(texts.password.c_str(), entry.signature))
        return status;
    }
    entry.id = entry.group = ++last_id_;
    for (const Entry& other : entries_) {
      if (other.dbms == entry.dbms && matches(other, texts)) entry.group = other.group;
    }
    connection->pool_id = entry.id;
    entries_.splice(entries_.begin(), made);
    ++counts_.num_connections;
    ++counts_.num_added;
    ++counts_.num_active;
    return GXE_SUCCESS;
  }

  void leave(Connection* connection) {
    std::list<Entry> ended;
    const std::lock_guard guard(mutex_);
    const auto entry = find(connection->pool_id);
    connection->pool_id = 0;
    if (entry == entries_.end()) return;
    --(entry->parked ? counts_.num_idle : counts_.num_active);
    unlink(entry, &ended);
  }

  std::unique_ptr<Connection> take(const ConnectionTexts& texts) {
    std::unique_ptr<Connection> taken;
    {
      const std::lock_guard guard(mutex_);
      for (Entry& entry : entries_) {
        if (!entry.parked || !matches(entry, texts)) continue;
        taken = take(&entry);
        break;
      }
    }
    // One that no longer answers ends here, and the caller opens another.
    if (taken && wake(taken.get())) taken.reset();
    return taken;
  }

  int32_t release(GX_CONNECTION* handle) {
    {
      const std::lock_guard guard(mutex_);
      if (!exists_) return GXE_POOL_NOT_FOUND;
    }
    if (is_never_parked(handle)) return refuse(handle);
    const ConnectionLock lock(handle, kAnyConnection, ConnectionLock::kEnd);
    if (lock.status()) return lock.status();
    if (int32_t status = store_waiting_rows(handle)) {
      // Nobody can ever park it: it must not take the place of another.
      if (status == GXE_NETWORK_IO || status == GXE_DBMS_UNREACHABLE) leave(handle->state.get());
      return status;
    }
    if (connection_hooks.end_streams_of_user) connection_hooks.end_streams_of_user(handle);
    if (int32_t status = tell(handle->state.get(), Command::ReleaseConnection)) {
      leave(handle->state.get());
      return status;
    }
    static_cast<LeftByUser&>(*handle->state) = {};
    if (kept_answer_hooks.after_end) kept_answer_hooks.after_end(handle);  // of a transaction

    const std::lock_guard guard(mutex_);
    const auto entry = find(handle->state->pool_id);
    if (entry == entries_.end()) return GXE_FAILED;
    handle->pool_id = entry->id;
    handle->pool_group = entry->group;
    entry->parked = let_go(handle);
    entry->released = std::time(nullptr);
    entry->turn = ++last_turn_;
    ++counts_.num_released;
    ++counts_.num_idle;
    --counts_.num_active;
    return GXE_SUCCESS;
  }

  // Beside the calls of others, which end only for one that can be parked. Not one from before the
  // pool was enabled anew: it would lose its transaction in vain.
  bool is_never_parked(GX_CONNECTION* handle) {
    const ConnectionLock lock(handle, kAnyConnection, ConnectionLock::kLook);
    if (lock.status()) return false;
    const std::lock_guard guard(mutex_);
    return find(handle->state->pool_id) == entries_.end();
  }
  // Its application may take it for gone, and nobody would ever close it.
  static int32_t refuse(GX_CONNECTION* handle) {
    const ConnectionLock lock(handle, kAnyConnection);
    if (lock.status()) return lock.status();
    GX_ERROR& error = handle->state->error;
    clear(&error);
    error.kob_error = GXE_BAD_CONNECTION;
    put(error.err_msg2, u"this connection is not pooled, and stays open: GX_connection_free it");
    keep_error(handle->state.get(), GXE_BAD_CONNECTION);
    return GXE_BAD_CONNECTION;
  }

  int32_t acquire(GX_CONNECTION* handle) {
    const ConnectionLock lock(handle, kEmptyHandle, ConnectionLock::kCallOfAnyThread);
    std::unique_ptr<Connection> taken;
    ConnectionTexts texts;
    int32_t unreadable = GXE_SUCCESS;
    {
      const std::lock_guard guard(mutex_);
      if (!exists_) return GXE_POOL_NOT_FOUND;
      if (lock.status() || handle->pool_group < 1) return GXE_BAD_CONNECTION;
      Entry *idle = nullptr, *any = nullptr;
      for (Entry& entry : entries_) {
        if (entry.group != handle->pool_group) continue;
        any = &entry;
        // The handle's own connection first.
        if (entry.parked && (!idle || entry.id == handle->pool_id)) idle = &entry;
      }
      if (!any) return GXE_NO_POOLED_CONNECTION;
      unreadable = any->key.get(&texts);
      if (idle) taken = take(idle);
    }
    if (taken && wake(taken.get())) taken.reset();
    if (!taken) {
      if (unreadable) return unreadable;
      GX_ERROR error{};
      const int32_t status = open_connection(&texts, &error, &taken);
      if (!taken) return status;
    }
    // A connection that one thread keeps for itself is now kept by this one.
    handle->concurrency.set_policy(handle->concurrency.policy());
    hold(handle, std::move(taken));
    return GXE_SUCCESS;
  }

 private:
  Pool() {
    const std::string idle = environment::get("KOB_CONNPOOL_IDLETIME").value_or("");
    const int32_t seconds = std::atoi(idle.c_str());
    enable(seconds || idle == "0" ? seconds : 300,
           std::atoi(environment::get("KOB_CONNPOOL_MAXCONNS").value_or("").c_str()));
  }

  // In a process that was forked. The connections are still those of its parent, and their servers
  // are not here: they can't be used, nor ended.
  void begin_anew() {
    static std::list<Entry>* const of_parent = new std::list<Entry>;
    of_parent->splice(of_parent->end(), entries_);
    const GX_CONNPOOLINFO old = counts_;
    counts_ = {};
    counts_.idle_timeout = old.idle_timeout;
    counts_.max_connections = old.max_connections;
    num_places_ = 0;
    mutex_.unlock();
  }

  std::list<Entry>::iterator find(int32_t id) {
    auto entry = entries_.begin();
    while (entry != entries_.end() && entry->id != id) ++entry;
    return entry;
  }

  void unlink(std::list<Entry>::iterator entry, std::list<Entry>* to) {
    to->splice(to->end(), entries_, entry);
    --counts_.num_connections;
    ++counts_.num_removed;
  }

  std::unique_ptr<Connection> take(Entry* entry) {
    --counts_.num_idle;
    ++counts_.num_active;
    return std::move(entry->parked);
  }

  int32_t wake(Connection* connection) {
    if (int32_t status = tell(connection, Command::AcquireConnection)) return status;
    const std::lock_guard guard(mutex_);
    ++counts_.num_acquired;
    return GXE_SUCCESS;
  }

  int32_t purge(int32_t seconds, Ended* ended) {
    if (!exists_) return GXE_POOL_NOT_FOUND;
    if (seconds < -1) return GXE_INVALID_PARAMETER;
    if (seconds == -1) seconds = counts_.idle_timeout;
    const time_t now = std::time(nullptr);
    for (auto entry = entries_.begin(); entry != entries_.end();) {
      const auto next = std::next(entry);
      if (entry->parked && now - entry->released >= seconds) end(entry, ended);
      entry = next;
    }
    return GXE_SUCCESS;
  }

  bool is_full() const { return counts_.num_connections + num_places_ >= counts_.max_connections; }

  // Ends the connection that waits longest. Others may be wanted again at once: where several users
  // share a pool that is full most of the time, each would find his own gone.
  int32_t make_room(Ended* ended) {
    if (!is_full()) return GXE_SUCCESS;
    auto oldest = entries_.end();
    for (auto entry = entries_.begin(); entry != entries_.end(); ++entry)
      if (entry->parked && (oldest == entries_.end() || entry->turn < oldest->turn)) oldest = entry;
    if (oldest != entries_.end()) end(oldest, ended);
    return is_full() ? GXE_POOL_FULL : GXE_SUCCESS;
  }

  void end(std::list<Entry>::iterator parked, Ended* ended) {
    std::list<Entry> unlinked;
    parked->parked->pool_id = 0;
    ended->push_back(std::move(parked->parked));
    --counts_.num_idle;
    unlink(parked, &unlinked);
  }

  std::mutex mutex_;
  bool exists_ = false;
  GX_CONNPOOLINFO counts_{};
  int32_t num_places_ = 0;    // of connections that are being opened
  std::list<Entry> entries_;  // newest first
  int64_t last_turn_ = 0;
  // Differs from process to process, and never comes again within one.
  int32_t last_id_ =
      static_cast<int32_t>(std::random_device()() % 1000 + std::time(nullptr) % 1000 * 1000);
};

// A pool function first starts the thread's trace, as the functions that open a connection do.
template <class Body>
int32_t with_trace(Body&& body) {
  const int32_t status = trace::start_from_environment();
  return status ? status : body();
}

// With the library, or a fork could come between.
[[maybe_unused]] const Pool& pool_at_start = Pool::of_process();

}  // namespace

std::unique_ptr<Connection> take_pooled(const ConnectionTexts& texts) {
  return Pool::of_process().take(texts);
}
PoolPlace::PoolPlace(std::string_view dbms)
    : status_(dbms == "sqlite" ? GXE_SUCCESS : Pool::of_process().take_place(&is_taken_)) {}
PoolPlace::~PoolPlace() {
  if (is_taken_) Pool::of_process().give_place_back();
}
int32_t PoolPlace::fill(const ConnectionTexts& texts, Connection* connection) {
  return Pool::of_process().add(texts, connection, std::exchange(is_taken_, false));
}
void leave_pool(Connection* connection) {
  if (connection->pool_id) Pool::of_process().leave(connection);
}

}  // namespace kob

using namespace kob;

int32_t GX_connpool_enable(int32_t idle_timeout, int32_t max_connections) {
  return with_trace([&] {
    return TRACED_AS("GX_connpool_enable", Pool::of_process().enable(idle_timeout, max_connections),
                     IN(idle_timeout), IN(max_connections));
  });
}
int32_t GX_connpool_disable() {
  return with_trace([] { return TRACED_AS("GX_connpool_disable", Pool::of_process().disable()); });
}
int32_t GX_connpool_purge_idle() {
  return with_trace(
      [] { return TRACED_AS("GX_connpool_purge_idle", Pool::of_process().purge(-1)); });
}

int32_t GX_connection_release_to_pool(GX_CONNECTION* handle) {
  return TRACED(Pool::of_process().release(handle), ADR(handle));
}
int32_t GX_connection_acquire_from_pool(GX_CONNECTION* handle) {
  return TRACED(Pool::of_process().acquire(handle), ADR(handle), OUT_ADR(handle), OUT(handle));
}

int32_t GX_connpoolinfo_create(GX_CONNPOOLINFO** info) {
  const auto create = [&]() {
    if (int32_t status = record::create(info)) return status;
    std::memcpy((*info)->tag, "iPc", 4);  // live, but not filled
    return GXE_SUCCESS;
  };
  return with_trace([&] {
    return TRACED_AS("GX_connpoolinfo_create", create(), OPAQUE("GX_CONNPOOLINFO", info));
  });
}
void GX_connpoolinfo_free(GX_CONNPOOLINFO* info) {
  trace::start_from_environment();
  const auto free_info = [&] {
    if (info) record::set_tag(info);  // so that what is left never looks filled
    record::release(info);
  };
  TRACED_AS("GX_connpoolinfo_free", free_info(), OPAQUE("GX_CONNPOOLINFO", info));
}
int32_t GX_connpool_get_info(GX_CONNPOOLINFO* info) {
  const auto show = [&] {
    const std::pair<const char*, const int32_t*> lines[] = {
        {"info->idle_timeout", &info->idle_timeout},
        {"info->max_connections", &info->max_connections},
        {"info->num_connections", &info->num_connections},
        {"info->num_added", &info->num_added},
        {"info->num_removed", &info->num_removed},
        {"info->num_acquired", &info->num_acquired},
        {"info->num_released", &info->num_released},
        {"info->num_active", &info->num_active},
        {"info->num_idle", &info->num_idle},
    };
    for (const auto& [name, value] : lines) GXS_apitrace_long(name, value, trace::kOutput);
  };
  return with_trace([&] {
    return TRACED_AS("GX_connpool_get_info", Pool::of_process().get_info(info),
                     OPAQUE("GX_CONNPOOLINFO", info), trace::after(show));
  });
}

#define KOB_POOL_GETTER(name, field)                                                \
  int32_t GX_connpoolinfo_get_##name(const GX_CONNPOOLINFO* info, int32_t* field) { \
    return TRACED_AS("GX_connpoolinfo_get_" #name,                                  \
                     record::get(info, &GX_CONNPOOLINFO::field, field),             \
                     OPAQUE("GX_CONNPOOLINFO", info), ADR(field), OUT(field));      \
  }
KOB_POOL_GETTER(idle_timeout, idle_timeout)
KOB_POOL_GETTER(max_connections, max_connections)
KOB_POOL_GETTER(num_connections, num_connections)
KOB_POOL_GETTER(num_added_connections, num_added)
KOB_POOL_GETTER(num_removed_connections, num_removed)
KOB_POOL_GETTER(num_acquired_connections, num_acquired)
KOB_POOL_GETTER(num_released_connections, num_released)
KOB_POOL_GETTER(num_active_connections, num_active)
KOB_POOL_GETTER(num_idle_connections, num_idle)
#undef KOB_POOL_GETTER
