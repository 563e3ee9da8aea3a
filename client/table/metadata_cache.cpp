#include "client/table/metadata_cache.h"

#include <algorithm>
#include <ctime>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <unordered_map>
#include <utility>

#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/names.h"
#include "base/system/password.h"
#include "base/system/process_mutex.h"
#include "base/system/record_tags.h"
#include "base/system/wide_string.h"
#include "client/connection/kept_answers.h"
#include "client/table/table_metadata.h"
#include "kob/connection_names.h"
#include "kob/database.h"

namespace kob {
namespace {

constexpr int32_t kNotKept = -1;

struct Lifespans {
  int32_t present = 0, missing = 0;  // seconds, for tables that are there and those that are not
  bool are_off() const { return present == kNotKept && missing == kNotKept; }

  static int32_t read(const char* variable, int32_t usual) {
    const int32_t value = std::atoi(environment::get(variable).value_or("").c_str());
    return value > 0 || value == kNotKept ? value : usual;
  }
  static Lifespans of_environment() {
    return {read("KOBCDWMDCACHECREATELIFESPAN", 900), read("KOBCDWMDCACHEDELETELIFESPAN", 15)};
  }
};

struct ShapeFacts {
  int32_t type = 0, srid = 0, srid_type = 0, data_dims = 0, index_dims = 0;
};

struct Answer {
  bool exists = false;
  int32_t mask = 0;  // what was asked for; 0 for shapes
  std::shared_ptr<const GX_TABLE_METADATA> table = nullptr;
  ShapeFacts shapes = {};

  Text bare_name = {};  // of the table, for changes that spell it in another way
  time_t time = 0;      // when it was last needed
};

// The name by which a change finds a table: its last part, without quotes and in capitals.
Text bare_name(TextView table) {
  Text name = NamePart(split_name(table).name).letters;
  std::erase(name, u'`');
  return upper(name);
}

// What is known of tables of one kind of database.
class Cache {
 public:
  enum Subject { kTables, kShapes };

  void open(GX_CONNECTION* handle) {
    const Lifespans asked = Lifespans::of_environment();
    const std::lock_guard guard(mutex_);
    if (asked.are_off()) {
      lifespans_ = asked;
      return;
    }
    // The lifespans that are in force stay while there is anything to which they apply.
    if (!is_there_) lifespans_ = asked;
    is_there_ = true;
    users_.emplace(handle, User{changes_});
  }
  void close(GX_CONNECTION* handle) {
    end_transaction(handle);
    const std::lock_guard guard(mutex_);
    if (!users_.erase(handle) || !users_.empty()) return;
    if (!environment::get("KOBCDWMDCACHECLEARIFNOCONNS")) return;
    for (auto& answers : answers_) answers.clear();
    is_there_ = false;
  }
  void clear() {
    const std::lock_guard guard(mutex_);
    ++changes_;
    for (auto& answers : answers_) answers.clear();
  }

  void begin_transaction(GX_CONNECTION* handle) {
    const std::lock_guard guard(mutex_);
    if (const auto user = users_.find(handle); user != users_.end())
      user->second.is_in_transaction = true;
  }
  // Only now do others see what it has changed. What they were told meanwhile is from before.
  void end_transaction(GX_CONNECTION* handle) {
    const std::lock_guard guard(mutex_);
    const auto user = users_.find(handle);
    if (user == users_.end()) return;
    user->second.is_in_transaction = false;
    for (const Text& table : std::exchange(user->second.changed, {}))
      for (Answers& answers : answers_) drop(table, &answers);
  }

  // The newest answer that has all that the mask asks for.
  std::optional<Answer> find(GX_CONNECTION* handle, Subject subject, const Text& key,
                             const Text& table, int32_t mask) {
    const std::lock_guard guard(mutex_);
    const auto user = users_.find(handle);
    if (user == users_.end() || lifespans_.are_off() || user->second.changed.contains(table))
      return {};
    user->second.changes_seen = changes_;
    auto [at, end] = answers_[subject].equal_range(key);
    auto newest = end;
    for (; at != end; ++at)
      if ((at->second.mask & mask) == mask &&
          (newest == end || at->second.time > newest->second.time))
        newest = at;
    if (newest == end) return {};
    const time_t now = std::time(nullptr);
    if (has_expired(newest->second, now)) {
      answers_[subject].erase(newest);
      return {};
    }
    newest->second.time = now;
    return newest->second;
  }

  // Not when a table has changed since the connection looked: the answer may be from before. Nor
  // what a transaction has made of a table, since that may be undone.
  void keep(GX_CONNECTION* handle, Subject subject, const Text& key, Answer answer) {
    const std::lock_guard guard(mutex_);
    const auto user = users_.find(handle);
    if (user == users_.end() || user->second.changes_seen != changes_ ||
        user->second.changed.contains(answer.bare_name) || lifespan_of(answer) == kNotKept)
      return;
    const time_t now = answer.time = std::time(nullptr);
    Answers& answers = answers_[subject];
    std::erase_if(answers, [&](const auto& entry) {
      const Answer& old = entry.second;
      const bool is_replaced =
          entry.first == key && (old.mask == answer.mask || old.exists != answer.exists);
      return is_replaced || has_expired(old, now);
    });
    answers.emplace(key, std::move(answer));
  }

  void forget(GX_CONNECTION* handle, Subject subject, const Text& table) {
    const std::lock_guard guard(mutex_);
    drop(table, &answers_[subject]);
    const auto user = users_.find(handle);
    if (user != users_.end() && user->second.is_in_transaction) user->second.changed.insert(table);
  }

 private:
  using Answers = std::multimap<Text, Answer>;

  struct User {
    uint64_t changes_seen = 0;  // by its last look
    bool is_in_transaction = false;
    std::set<Text> changed = {};  // tables, by that transaction
  };

  void drop(const Text& table, Answers* answers) {
    ++changes_;
    std::erase_if(*answers, [&](const auto& entry) { return entry.second.bare_name == table; });
  }

  int32_t lifespan_of(const Answer& answer) const {
    return answer.exists ? lifespans_.present : lifespans_.missing;
  }
  // An answer from the future has expired, too: somebody has set the clock back.
  bool has_expired(const Answer& answer, time_t now) const {
    return now < answer.time || now - answer.time > lifespan_of(answer);
  }

  ProcessMutex mutex_;
  bool is_there_ = false;
  Lifespans lifespans_;
  uint64_t changes_ = 0;
  std::unordered_map<GX_CONNECTION*, User> users_;
  Answers answers_[2];
};

// --- Connections ---

std::span<Cache, 3> caches() {
  static Cache* const all = new Cache[3];  // threads may still ask while the process ends
  return std::span<Cache, 3>(all, 3);
}

int32_t find_cache(const GX_CONNECTION* handle, Cache** cache) {
  const int32_t dbms = handle->state ? handle->state->dbms_id : kUnknownDbms;
  if (dbms != kBigquery && dbms != kRedshift && dbms != kSnowflake) return GXE_NOT_IMPLEMENTED;
  *cache = &caches()[dbms - kBigquery];
  return GXE_SUCCESS;
}

// What a name means depends on the database in use, and on the schema to which bare names belong.
// The server is asked for them once, so that no lock may be held.
int32_t find_names(GX_CONNECTION* handle) {
  const Connection& connection = *handle->state;
  WChar name[130];
  int32_t status = GXE_SUCCESS;
  if (connection.databases.current.empty()) status = GX_connection_get_databaseW(handle, name);
  // In BigQuery what stands before a table belongs to the database.
  if (!status && connection.dbms_id != kBigquery && connection.default_schema.empty())
    status = GX_connection_get_default_schemaW(handle, name);
  return status;
}

int32_t find_key(GX_CONNECTION* handle, const WChar* table, Text* key) {
  if (int32_t status = find_names(handle)) return status;
  const Connection& connection = *handle->state;
  // BigQuery knows its users by the key that is given as password.
  ConnectionTexts opened;
  if (connection.opened_with)
    if (int32_t status = connection.opened_with->get(&opened)) return status;
  Text place = opened.server + u'\n' + opened.instance + u'\n' + opened.password;
  uint8_t signature[64];  // since they are secrets
  const int32_t status = GXS_string_signature(place.c_str(), signature);
  password::wipe(place);
  if (status) return status;
  key->assign(std::begin(signature), std::end(signature));
  for (const Text* part : {&connection.user, &connection.acts_for, &connection.databases.current,
                           &connection.default_schema})
    key->append(*part).append(1, u'\0');
  Text name(view(table));
  if (connection.dbms_id == kBigquery) std::erase(name, u'`');
  key->append(name);
  return GXE_SUCCESS;
}

// The cache with the key of a table in it.
struct Place {
  Cache* cache = nullptr;
  Text key, table;

  int32_t find(GX_CONNECTION* handle, const WChar* table, const WChar* column = nullptr) {
    if (int32_t status = find_cache(handle, &cache)) return status;
    if (int32_t status = find_key(handle, table, &key)) {
      clear(&handle->state->error);  // nobody asked for these names
      return status;
    }
    if (column) key.append(1, u'\0').append(view(column));
    this->table = bare_name(view(table));
    return GXE_SUCCESS;
  }
};

int32_t forget(GX_CONNECTION* handle, Cache::Subject subject, const WChar* table) {
  Cache* cache = nullptr;
  if (int32_t status = find_cache(handle, &cache)) return status;
  cache->forget(handle, subject, bare_name(view(table)));
  return GXE_SUCCESS;
}

const bool is_registered = [] {
  kept_answer_hooks.after_create = [](GX_CONNECTION* handle) { GXS_cdw_mdcache_open(handle); };
  kept_answer_hooks.before_free = [](GX_CONNECTION* handle) { GXS_cdw_mdcache_close(handle); };
  kept_answer_hooks.clear = GXS_cdw_mdcache_clear;
  kept_answer_hooks.after_begin = [](GX_CONNECTION* handle) {
    Cache* cache = nullptr;
    if (!find_cache(handle, &cache)) cache->begin_transaction(handle);
  };
  kept_answer_hooks.after_end = [](GX_CONNECTION* handle) {
    Cache* cache = nullptr;
    if (!find_cache(handle, &cache)) cache->end_transaction(handle);
  };
  kept_answer_hooks.forget = [](GX_CONNECTION* handle, const WChar* table) {
    GXS_cdw_mdcache_invalidate_table_metadata(handle, table);
    GXS_cdw_mdcache_invalidate_shape_properties(handle, table);
  };
  return true;
}();

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_cdw_mdcache_open(GX_CONNECTION* connection) {
  Cache* cache = nullptr;
  const int32_t status = find_cache(connection, &cache);
  if (!status) cache->open(connection);
  return status;
}
void GXS_cdw_mdcache_close(GX_CONNECTION* connection) {
  // One that is parked in the pool has left its handle, which no longer tells the kind.
  for (Cache& cache : caches()) cache.close(connection);
}
int32_t GXS_cdw_mdcache_clear(GX_CONNECTION* connection) {
  Cache* cache = nullptr;
  const int32_t status = find_cache(connection, &cache);
  if (!status) cache->clear();
  return status;
}

int32_t GXS_cdw_mdcache_get_table_metadata(GX_CONNECTION* connection, const WChar* table,
                                           int32_t requested_md, GX_TABLE_METADATA* table_md,
                                           int32_t* found) {
  *found = 0;
  Place place;
  if (int32_t status = place.find(connection, table)) return status;
  const auto answer =
      place.cache->find(connection, Cache::kTables, place.key, place.table, requested_md);
  if (!answer) return GXE_SUCCESS;
  if (answer->exists) {
    GX_TABLE_METADATA* made = nullptr;
    if (int32_t status = record::create(&made)) return status;
    const OwnTable copy(made);  // the caller's record stays empty for the server when memory ends
    if (int32_t status = copy_table(*answer->table, requested_md, made)) return status;
    std::swap(*table_md, *made);
  }
  *found = 1;
  return answer->exists ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND;
}

int32_t GXS_cdw_mdcache_put_table_metadata(GX_CONNECTION* connection, const WChar* table,
                                           const GX_TABLE_METADATA* table_md, int32_t requested_md,
                                           int32_t exists) {
  Place place;
  if (int32_t status = place.find(connection, table)) return status;
  Answer answer{exists != 0, requested_md};
  if (exists) {
    GX_TABLE_METADATA* copy = nullptr;
    if (int32_t status = record::create(&copy)) return status;
    answer.table.reset(copy, FreeTable());
    if (int32_t status = copy_table(*table_md, requested_md, copy)) return status;
  }
  answer.bare_name = place.table;
  place.cache->keep(connection, Cache::kTables, place.key, std::move(answer));
  return GXE_SUCCESS;
}

int32_t GXS_cdw_mdcache_get_shape_properties(GX_CONNECTION* connection, const WChar* table,
                                             const WChar* spatial_col, int32_t* shape_type,
                                             int32_t* srid, int32_t* srid_type, int32_t* data_dims,
                                             int32_t* sidx_dims, GX_ENVELOPE* e, GX_ZM_RANGE* range,
                                             int32_t* found) {
  *found = 0;
  Place place;
  if (int32_t status = place.find(connection, table, spatial_col)) return status;
  const auto answer = place.cache->find(connection, Cache::kShapes, place.key, place.table, 0);
  if (!answer) return GXE_SUCCESS;
  *found = 1;
  if (!answer->exists) return GXE_TABLE_NOT_FOUND;
  *shape_type = answer->shapes.type;
  *srid = answer->shapes.srid;
  *srid_type = answer->shapes.srid_type;
  *data_dims = answer->shapes.data_dims;
  *sidx_dims = answer->shapes.index_dims;
  *e = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  *range = {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  return GXE_SUCCESS;
}

int32_t GXS_cdw_mdcache_put_shape_properties(GX_CONNECTION* connection, const WChar* table,
                                             const WChar* spatial_col, int32_t shape_type,
                                             int32_t srid, int32_t srid_type, int32_t data_dims,
                                             int32_t sidx_dims, int32_t exists) {
  Place place;
  if (int32_t status = place.find(connection, table, spatial_col)) return status;
  Answer answer{exists != 0};
  answer.shapes = {shape_type, srid, srid_type, data_dims, sidx_dims};
  answer.bare_name = place.table;
  place.cache->keep(connection, Cache::kShapes, place.key, std::move(answer));
  return GXE_SUCCESS;
}

int32_t GXS_cdw_mdcache_invalidate_table_metadata(GX_CONNECTION* connection, const WChar* table) {
  return forget(connection, Cache::kTables, table);
}
int32_t GXS_cdw_mdcache_invalidate_shape_properties(GX_CONNECTION* connection, const WChar* table) {
  return forget(connection, Cache::kShapes, table);
}
