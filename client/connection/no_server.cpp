#include "client/connection/no_server.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/system/arrays.h"
#include "base/system/password.h"
#include "base/system/wide_string.h"
#include "client/connection/record_list.h"

namespace kob {

int32_t DriverLink::find(const char* name, std::atomic<void*>* entry) const {
  if (!connection) return GXE_NOT_ALLOWED;
  if (entry->load()) return GXE_SUCCESS;
  // Threads that come here together find the same.
  void* const found = dlsym(library, name);
  if (!found) return GXE_FAILED;
  entry->store(found);
  return GXE_SUCCESS;
}

void DriverLink::give_back(void* memory) const {
  if (memory && !find("noserver_free_memory", &free_memory))
    reinterpret_cast<int32_t (*)(void*)>(free_memory.load())(memory);
}

// --- Start and end ---

namespace {

constexpr const char* kClientRelease = "13.7.0.1901";

template <size_t N>
void put_bytes(char (&field)[N], std::string_view text) {
  text.copy(field, N - 1);
}

int32_t fill(const Login& login, DriverRequest* request) {
  const auto home = widen(login.home);
  if (!home) return GXE_CODEPAGE_CONVERSION;
  put_bytes(request->instance, login.instance);
  put_bytes(request->host, login.host);
  put_bytes(request->client_release, kClientRelease);
  const TextView database = login.database;
  const int32_t statuses[] = {
      put(request->database, database, GXE_INVALID_PARAMETER),
      put(request->user, login.user, GXE_INVALID_PARAMETER),
      put(request->home, *home, GXE_INVALID_PATH),
      put(request->owner, login.owner, GXE_INVALID_PARAMETER),
      put(request->database_or_owner, database.empty() ? u"kob" : database, GXE_INVALID_PARAMETER)};
  const auto* failed = std::ranges::find_if(statuses, [](int32_t status) { return status != 0; });
  return failed == std::end(statuses) ? GXE_SUCCESS : *failed;
}

}  // namespace

int32_t NoServerDriver::open(const Login& login, DriverAnswer* answer,
                             std::unique_ptr<NoServerDriver>* driver) {
  using Create = int32_t (*)(const DriverRequest*, DriverAnswer*);
  DriverRequest request{};
  if (int32_t status = fill(login, &request)) return status;
  void *library = nullptr, *create = nullptr;
  if (int32_t status =
          GXS_load_vekta_dll(&library, login.library.c_str(), "noserver_create", &create)) {
    if (library) dlclose(library);
    return status;
  }
  std::string password = login.packed_password;
  if (!password.empty()) request.packed_password = password.c_str();
  const int32_t status = reinterpret_cast<Create>(create)(&request, answer);
  password::wipe(password);
  if (status && status != GXE_PASSWORD_EXPIRES_SOON) {
    dlclose(library);
    return status;
  }
  driver->reset(new NoServerDriver(library, answer->connection));
  return status;
}

NoServerDriver::NoServerDriver(void* library, int64_t connection) {
  link.library = library;
  link.connection = connection;
}

NoServerDriver::~NoServerDriver() {
  // A driver that can't be told of its end may still have threads.
  if (Entry<void()>(link, "noserver_free")() == GXE_SUCCESS) dlclose(link.library);
}

// --- Copies of what it lends ---

namespace {

template <class T>
T* allocate(int64_t count) {
  return static_cast<T*>(std::calloc(std::max<int64_t>(count, 1), sizeof(T)));
}

template <class T>
T* copy_of(const T* array, int64_t count) {
  T* copy = allocate<T>(count);
  if (copy) std::copy_n(array, count, copy);
  return copy;
}

// An array of texts for a caller, each allocated by itself. Null where the driver has none.
class Texts {
 public:
  explicit Texts(const LentTexts& from) : count_(from.count()) {
    if (!from) return;
    texts_ = allocate<WChar*>(count_);
    complete_ = texts_ != nullptr;
    for (int32_t i = 0; complete_ && i < count_; ++i)
      if (from[i]) complete_ = (texts_[i] = GXS_wstrdup(from[i])) != nullptr;
  }
  ~Texts() {
    for (int32_t i = 0; texts_ && i < count_; ++i) std::free(texts_[i]);
    std::free(texts_);
  }
  Texts(const Texts&) = delete;

  bool complete() const { return complete_; }  // false without memory
  WChar** release() { return std::exchange(texts_, nullptr); }

 private:
  int32_t count_;
  WChar** texts_ = nullptr;
  bool complete_ = true;
};

template <class Record, class Count>
int32_t copy_array(const Lent<Record>& records, Count num_found, Record** copy, Count* count) {
  if (num_found < 1 || !records) return GXE_SUCCESS;
  *copy = copy_of(records.get(), num_found);
  if (!*copy) return GXE_OUT_OF_MEMORY;
  *count = num_found;
  return GXE_SUCCESS;
}

template <class Record, class Count>
int32_t copy_list(const Record* records, Count num_found, Record*** list, Count* count) {
  if (num_found < 1 || !records) return GXE_SUCCESS;
  RecordList<Record> copy = make_record_list<Record>(num_found);
  if (!copy) return GXE_OUT_OF_MEMORY;
  std::copy_n(records, num_found, *copy);
  *list = copy.release();
  *count = num_found;
  return GXE_SUCCESS;
}

void free_indexes(GX_INDEX_DEF* indexes, int16_t count) {
  for (int16_t i = 0; indexes && i < count; ++i) {
    std::free(indexes[i].column_names);
    std::free(indexes[i].ascending);
  }
  std::free(indexes);
}

// The names of the columns in one block, as a server's answer has them.
int32_t copy_index(const GX_INDEX_DEF& from, GX_INDEX_DEF* to) {
  constexpr int32_t kNameRoom = 129;
  *to = from;
  to->column_names = nullptr;
  to->ascending = nullptr;
  if (from.num_columns < 1) return GXE_SUCCESS;
  to->ascending = copy_of(from.ascending, from.num_columns);
  if (!to->ascending || GXS_allocate_wstring_array(&to->column_names, from.num_columns, kNameRoom))
    return GXE_OUT_OF_MEMORY;
  for (int16_t i = 0; i < from.num_columns; ++i) {
    const TextView name = view(static_cast<const WChar*>(from.column_names[i]));
    if (int32_t status = put({to->column_names[i], kNameRoom}, name)) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t NoServerDriver::get_texts(const TextList& entry, std::vector<Text>* texts) const {
  int32_t count = 0;
  WChar** found = nullptr;
  if (int32_t status = entry(&count, &found)) return status;
  const LentTexts lent(link, found, count);
  for (int32_t i = 0; i < lent.count(); ++i)
    texts->emplace_back(view(static_cast<const WChar*>(lent[i])));
  return GXE_SUCCESS;
}

int32_t NoServerDriver::describe(const WChar* table, int16_t* count,
                                 GX_COLUMN_DEF** columns) const {
  *count = 0;
  GX_COLUMN_DEF* found = *columns = nullptr;
  int16_t num_found = 0;
  if (int32_t status = table_describe(table, &num_found, &found)) return status;
  return copy_array(Lent(link, found), num_found, columns, count);
}

int32_t NoServerDriver::describe_indexes(const WChar* table, int16_t* count,
                                         GX_INDEX_DEF** indexes) const {
  *count = 0;
  GX_INDEX_DEF* found = *indexes = nullptr;
  int16_t num_found = 0;
  if (int32_t status = table_describe_indexes(table, &num_found, &found)) return status;
  if (num_found < 1 || !found) return GXE_SUCCESS;
  const Lent lent(link, found);
  auto* copy = allocate<GX_INDEX_DEF>(num_found);
  int32_t status = copy ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
  for (int16_t i = 0; i < num_found; ++i) {
    const LentTexts names(link, lent[i].column_names, lent[i].num_columns);
    const Lent ascending(link, lent[i].ascending);
    if (!status) status = copy_index(lent[i], &copy[i]);
  }
  if (status) {
    free_indexes(copy, num_found);
    return status;
  }
  *indexes = copy;
  *count = num_found;
  return GXE_SUCCESS;
}

int32_t NoServerDriver::list_tables(int32_t types, int32_t* count, WChar*** tables,
                                    WChar*** spatial_columns, int32_t** spatial_types) const {
  *count = 0;
  *tables = nullptr;
  if (spatial_columns) *spatial_columns = nullptr;
  *spatial_types = nullptr;
  int32_t num_found = 0;
  WChar **found_tables = nullptr, **found_columns = nullptr;
  int32_t* found_types = nullptr;
  if (int32_t status =
          table_list_tables(types, &num_found, &found_tables, &found_columns, &found_types)) {
    return status;
  }
  const LentTexts lent_tables(link, found_tables, num_found);
  const LentTexts lent_columns(link, found_columns, num_found);
  const Lent lent_types(link, found_types);
  if (num_found < 1) return GXE_SUCCESS;
  // An array that the driver leaves out stays null.
  Texts names(lent_tables), columns(lent_columns);
  int32_t* copied_types = found_types ? copy_of(found_types, num_found) : nullptr;
  if (!names.complete() || !columns.complete() || (found_types && !copied_types)) {
    std::free(copied_types);
    return GXE_OUT_OF_MEMORY;
  }
  *tables = names.release();
  if (spatial_columns) *spatial_columns = columns.release();
  *spatial_types = copied_types;
  *count = num_found;
  return GXE_SUCCESS;
}

int32_t NoServerDriver::get_metadata(const WChar* table, int32_t wanted,
                                     GX_TABLE_METADATA* metadata) const {
  if (int32_t status = table_metadata_get(table, wanted, metadata)) return status;
  // What is lent comes out of the record first: a failure must leave nothing there that the client
  // would free.
  const Lent columns(link, std::exchange(metadata->columns, nullptr));
  const LentTexts keys(link, std::exchange(metadata->pk_columns, nullptr),
                       metadata->num_pk_columns);
  const int32_t num_columns = columns ? std::max(metadata->num_columns, 0) : 0;
  Texts key_names(keys);
  GX_COLUMN_METADATA* copy = columns ? copy_of(columns.get(), num_columns) : nullptr;
  bool complete = key_names.complete() && (copy || !columns);
  for (int32_t i = 0; i < num_columns; ++i) {
    const Lent text(link, columns[i].default_value);
    if (copy && text) complete &= (copy[i].default_value = GXS_wstrdup(text.get())) != nullptr;
  }
  if (!complete) {
    for (int32_t i = 0; copy && i < num_columns; ++i) std::free(copy[i].default_value);
    std::free(copy);
    metadata->num_columns = metadata->num_pk_columns = 0;
    return GXE_OUT_OF_MEMORY;
  }
  metadata->columns = copy;
  metadata->pk_columns = key_names.release();
  return GXE_SUCCESS;
}

int32_t NoServerDriver::get_timestamps(int32_t* count, GX_MVLTABLE_TIMESTAMP** timestamps) const {
  *count = 0;
  GX_MVLTABLE_TIMESTAMP* found = *timestamps = nullptr;
  int32_t num_found = 0;
  if (int32_t status = mvltable_get_timestamp_list(&num_found, &found)) return status;
  return copy_array(Lent(link, found), num_found, timestamps, count);
}

int32_t NoServerDriver::get_registrations(GX_REGINFO*** list, int32_t* count) const {
  *list = nullptr;
  *count = 0;
  GX_REGINFO* found = nullptr;
  int32_t num_found = 0;
  if (int32_t status = registration_get_list(&found, &num_found)) return status;
  return copy_list(Lent(link, found).get(), num_found, list, count);
}

int32_t NoServerDriver::get_columns(const WChar* table, GX_COLUMNINFO*** list,
                                    int16_t* count) const {
  *list = nullptr;
  *count = 0;
  GX_COLUMNINFO* found = nullptr;  // stays the driver's
  int16_t num_found = 0;
  if (int32_t status = table_get_column_list(table, &found, &num_found)) return status;
  return copy_list(found, num_found, list, count);
}

int32_t NoServerDriver::get_metadata_list(GX_METADATAINFO*** list, int32_t* count) const {
  *list = nullptr;
  *count = 0;
  GX_METADATAINFO* found = nullptr;
  int32_t num_found = 0;
  if (int32_t status = table_get_metadata_list(&found, &num_found)) return status;
  return copy_list(Lent(link, found).get(), num_found, list, count);
}

}  // namespace kob
