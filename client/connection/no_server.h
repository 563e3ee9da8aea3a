// Drivers: libraries that talk to a DBMS on the calling thread. A connection with a driver has no
// server thread and no channel, and only some functions work on it. Such a function asks the driver
// where it would send the command:
//
//   if (NoServerDriver* driver = r.driver()) return driver->table_lock(table, mode);
//
// An entry that the driver lacks gives GXE_FAILED, and the others go on working.
#ifndef KOB_CLIENT_CONNECTION_NO_SERVER_H_
#define KOB_CLIENT_CONNECTION_NO_SERVER_H_

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <memory>
#include <vector>

#include "base/system/text.h"
#include "client/connection/server_thread.h"
#include "kob/branch.h"
#include "kob/column.h"
#include "kob/layer.h"
#include "kob/metadata.h"
#include "kob/query.h"
#include "kob/registration.h"
#include "kob/release.h"
#include "kob/spatial_reference.h"
#include "kob/state.h"
#include "kob/stream.h"
#include "kob/table_metadata.h"

namespace kob {

// What all entries of one driver need.
struct DriverLink {
  // GXE_NOT_ALLOWED without a connection of the driver, GXE_FAILED without an entry of this name.
  int32_t find(const char* name, std::atomic<void*>* entry) const;
  void give_back(void* memory) const;  // memory that the driver handed out

  void* library = nullptr;
  int64_t connection = 0;  // the driver's own handle, first argument of every entry
  mutable std::atomic<void*> free_memory{nullptr};
};

// One entry, looked up when it is first called. Its signature is that of the library without the
// handle. `void` stands for a status that says nothing.
template <class Signature>
class DriverEntry;
template <class Result, class... Arguments>
class DriverEntry<Result(Arguments...)> {
 public:
  DriverEntry(const DriverLink& link, const char* name) : link_(link), name_(name) {}

  int32_t operator()(Arguments... arguments) const {
    if (int32_t status = link_.find(name_, &address_)) return status;
    const auto entry = reinterpret_cast<Result (*)(int64_t, Arguments...)>(address_.load());
    if constexpr (std::is_void_v<Result>) {
      entry(link_.connection, arguments...);
      return GXE_SUCCESS;
    } else {
      return entry(link_.connection, arguments...);
    }
  }
  // For an entry that gives no status but an answer.
  int32_t ask(Result* answer, Arguments... arguments) const requires(!std::is_void_v<Result>) {
    if (int32_t status = link_.find(name_, &address_)) return status;
    const auto entry = reinterpret_cast<Result (*)(int64_t, Arguments...)>(address_.load());
    *answer = entry(link_.connection, arguments...);
    return GXE_SUCCESS;
  }

 protected:
  const DriverLink& link_;

 private:
  const char* name_;
  mutable std::atomic<void*> address_{nullptr};
};

// An entry that answers with memory of the driver. It isn't called when nothing could give that
// memory back.
template <class Signature>
class LendingEntry;
template <class... Arguments>
class LendingEntry<int32_t(Arguments...)> : public DriverEntry<int32_t(Arguments...)> {
 public:
  using DriverEntry<int32_t(Arguments...)>::DriverEntry;
  int32_t operator()(Arguments... arguments) const {
    if (int32_t status = this->link_.find("noserver_free_memory", &this->link_.free_memory))
      return status;
    return DriverEntry<int32_t(Arguments...)>::operator()(arguments...);
  }
};

// Something that the driver lent, given back in the end.
template <class T>
class Lent {
 public:
  Lent(const DriverLink& link, T* memory) : link_(link), memory_(memory) {}
  ~Lent() { link_.give_back(memory_); }
  Lent(const Lent&) = delete;

  T* get() const { return memory_; }
  T& operator[](size_t i) const { return memory_[i]; }
  explicit operator bool() const { return memory_ != nullptr; }

 private:
  const DriverLink& link_;
  T* memory_;
};

// An array of texts, which are lent each by itself. Some may be null.
class LentTexts : public Lent<WChar*> {
 public:
  LentTexts(const DriverLink& link, WChar** texts, int32_t count)
      : Lent(link, texts), link_(link), count_(texts ? std::max(count, 0) : 0) {}
  ~LentTexts() {
    for (int32_t i = 0; i < count_; ++i) link_.give_back((*this)[i]);
  }
  int32_t count() const { return count_; }

 private:
  const DriverLink& link_;
  int32_t count_;
};

// A row as a driver gives it. It stays the driver's, until the next one is fetched.
struct DriverRow {
  const uint16_t* indicators;  // GX_VALUE_NULL or GX_VALUE_PRESENT
  void* const* values;         // in the form of GX_STREAM_ROW
  const int32_t* masks;        // per spatial filter, when they were asked for
};

}  // namespace kob

// All that a driver may have. Records are those of the public headers. Streams are told by the id
// that stream_create gave.
struct GXS_NOSERVER_ENTRIES {
  template <class Signature>
  using Entry = kob::DriverEntry<Signature>;
  template <class Signature>
  using Lending = kob::LendingEntry<Signature>;

  kob::DriverLink link;

  Entry<int32_t()> start_transaction{link, "noserver_start_transaction"};
  Entry<int32_t()> commit_transaction{link, "noserver_commit_transaction"};
  Entry<int32_t()> rollback_transaction{link, "noserver_rollback_transaction"};
  Entry<int32_t(int32_t interval)> set_autocommit{link, "noserver_set_autocommit"};
  Entry<int32_t(int32_t* interval)> get_autocommit{link, "noserver_get_autocommit"};

  Entry<int32_t(int32_t* id, int64_t* properties)> get_dbms_info{link, "noserver_get_dbms_info"};
  Entry<void(GX_ERROR*)> get_ext_error{link, "noserver_get_ext_error"};
  Entry<void(GX_STREAM_SPEC*)> get_stream_spec{link, "noserver_get_stream_spec"};
  Entry<int32_t(const GX_STREAM_SPEC*)> set_stream_spec{link, "noserver_set_stream_spec"};
  Entry<void(int32_t* answer)> connection_is_read_only{link, "noserver_connection_is_read_only"};
  Entry<int32_t(int32_t option, int32_t* answer)> is_isolation_allowed{
      link, "noserver_is_isolation_allowed"};
  Entry<int32_t(int32_t* level)> get_pagination_support{link, "noserver_get_pagination_support"};
  Entry<void(const WChar* name, const WChar* value)> set_property{link, "noserver_set_property"};

  using TextList = Lending<int32_t(int32_t* count, WChar*** texts)>;
  TextList database_list{link, "noserver_database_list"};
  TextList get_dbms_functions{link, "noserver_get_dbms_functions"};
  TextList dbms_get_reserved_keyword_info{link, "noserver_dbms_get_reserved_keyword_info"};

  Entry<int32_t(const WChar* table, int32_t mode)> table_lock{link, "noserver_table_lock"};
  Entry<int32_t(const WChar* table)> table_free_lock{link, "noserver_table_free_lock"};
  Entry<int32_t(const WChar* table, int32_t* permissions)> table_get_permissions{
      link, "noserver_table_get_permissions"};
  Entry<int32_t(const WChar* table, const WChar* column, int32_t* shape_type, int32_t* srid,
                int32_t* srid_type, int32_t* data_dims, int32_t* index_dims, GX_ENVELOPE*,
                double* z_and_m_range)>
      table_get_shape_properties{link, "noserver_table_get_shape_properties"};
  Entry<int32_t(const WChar* table, int32_t* bin_type, int32_t* answer)> table_aggregate_is_enabled{
      link, "noserver_table_aggregate_is_enabled"};
  Lending<int32_t(const WChar* table, int16_t* count, GX_COLUMN_DEF**)> table_describe{
      link, "noserver_table_describe"};
  Lending<int32_t(const WChar* table, int16_t* count, GX_INDEX_DEF**)> table_describe_indexes{
      link, "noserver_table_describe_indexes"};
  Lending<int32_t(int32_t types, int32_t* count, WChar*** tables, WChar*** spatial_columns,
                  int32_t** spatial_types)>
      table_list_tables{link, "noserver_table_list_tables"};
  Lending<int32_t(const WChar* table, GX_COLUMNINFO**, int16_t* count)> table_get_column_list{
      link, "noserver_table_get_column_list"};
  Lending<int32_t(const WChar* table, int32_t wanted, GX_TABLE_METADATA*)> table_metadata_get{
      link, "noserver_table_metadata_get"};
  Lending<int32_t(GX_METADATAINFO**, int32_t* count)> table_get_metadata_list{
      link, "noserver_table_get_metadata_list"};
  Lending<int32_t(int32_t* count, GX_MVLTABLE_TIMESTAMP**)> mvltable_get_timestamp_list{
      link, "noserver_mvltable_get_timestamp_list"};

  Entry<int32_t(const WChar* table, GX_REGINFO*)> registration_get_by_name{
      link, "noserver_registration_get_by_name"};
  Lending<int32_t(GX_REGINFO**, int32_t* count)> registration_get_list{
      link, "noserver_registration_get_list"};
  Lending<int32_t(const WChar* table, const WChar* column, GX_LAYERINFO**)> layer_get_info{
      link, "noserver_layer_get_info"};
  Lending<int32_t(GX_LAYERINFO**, int32_t* count)> layer_get_list{link, "noserver_layer_get_list"};
  Entry<int64_t()> layers_table_last_modified{link, "noserver_layers_table_last_modified"};
  Lending<int32_t(const WChar* table, const WChar* column, WChar*** names)>
      layer_shape_attribute_name{link, "noserver_layer_shape_attribute_name"};
  Entry<int32_t(const WChar* table, const WChar* column, int32_t attribute, WChar* name)>
      layer_shape_attribute_name_resolve{link, "noserver_layer_shape_attribute_name_resolve"};
  Entry<int32_t(GX_SPATIALREFINFO*)> spatial_ref_create{link, "noserver_spatial_ref_create"};
  Entry<int32_t(int32_t srid, GX_SPATIALREFINFO*)> spatial_ref_get_info{
      link, "noserver_spatial_ref_get_info"};

  Entry<int32_t(const WChar* name, GX_VERSIONINFO*)> version_get_info{link,
                                                                      "noserver_version_get_info"};
  Entry<int32_t(int32_t id, GX_BRANCHINFO*)> branch_get_by_id{link, "noserver_branch_get_by_id"};
  Entry<int32_t(const WChar* table, GX_ARCHIVEINFO*)> archive_get_info_by_archiving_table{
      link, "noserver_archive_get_info_by_archiving_table"};

  Entry<int32_t(int32_t* id, int32_t* threshold, int32_t* size, int32_t* rows, int32_t* raster)>
      stream_create{link, "noserver_stream_create"};
  Entry<int32_t(int32_t stream)> stream_free{link, "noserver_stream_free"};
  Entry<int32_t(int32_t stream, int32_t reset)> stream_close{link, "noserver_stream_close"};
  Entry<int32_t(int32_t stream, GX_ERROR*)> stream_get_ext_error{link,
                                                                 "noserver_stream_get_ext_error"};
  Entry<int32_t(int32_t stream, int16_t order, int32_t calc_masks, int16_t count, const GX_FILTER*)>
      stream_set_spatial_constraints{link, "noserver_stream_set_spatial_constraints"};
  Entry<int32_t(int32_t stream, int32_t srid)> stream_set_srid_filter{
      link, "noserver_stream_set_srid_filter"};
  Entry<int32_t(int32_t stream, int64_t source, int64_t differences, int32_t type)>
      stream_set_state{link, "noserver_stream_set_state"};

  // A statement or a query is described by its columns and, for those of shapes, by a layer. Both
  // layers and values may be null.
  Lending<int32_t(int32_t stream, const WChar* statement, int32_t num_parameters,
                  const GX_INPUT_DESC*, int32_t* count, GX_COLUMN_DEF**, GX_LAYERINFO*** layers,
                  int32_t** spatial_types)>
      stream_prepare_sql{link, "noserver_stream_prepare_sql"};
  Lending<int32_t(int32_t stream, const GX_QUERYINFO*, int32_t* count, GX_COLUMN_DEF**,
                  GX_LAYERINFO*** layers, int32_t* raster_column_id)>
      stream_query_with_info{link, "noserver_stream_query_with_info"};
  Entry<int32_t(int32_t stream, const GX_PARAMETER_SLOT*)> stream_execute_sql{
      link, "noserver_stream_execute_sql"};
  Entry<int32_t(int32_t stream, const kob::DriverRow**)> stream_fetch_row{
      link, "noserver_stream_fetch_row"};
  Entry<int32_t(int32_t stream, int16_t column, int32_t size, int32_t type, int32_t* length,
                char* bytes)>
      stream_get_blob_segment{link, "noserver_stream_get_blob_segment"};
  Lending<int32_t(const WChar* query, int32_t* count, GX_COLUMN_DEF**, int32_t** types,
                  int32_t* shape_type, int32_t* spatial_type, int32_t* srid, int32_t* data_dims,
                  GX_COORDREF*, int32_t* srid_type, int32_t* index_dims)>
      query_get_shape_type{link, "noserver_query_get_shape_type"};
};

namespace kob {

// What noserver_create gets, and what it fills. Both are zero at first.
struct DriverRequest {
  char instance[1025], host[1025];
  WChar database[513];
  WChar user[130];
  WChar home[513];
  WChar owner[130];               // schema of the engine's tables
  WChar database_or_owner[1025];  // the database again, or "kob"
  char client_release[33];
  int32_t mode;                 // 0
  const char* packed_password;  // null for none; gone after the call
};
GX_RECORD_SIZE(DriverRequest, 6720);
GX_FIELD_AT(DriverRequest, database, 2050);
GX_FIELD_AT(DriverRequest, owner, 4362);
GX_FIELD_AT(DriverRequest, mode, 6708);

struct DriverAnswer {
  int32_t reserved0;
  int32_t days_to_expiry;  // of the password, with GXE_PASSWORD_EXPIRES_SOON
  int32_t reserved8[65];
  GX_ERROR error;
  GX_RELEASE release, instance_release;
  int32_t max_blob_size, pool_size;
  int32_t reserved9924;
  int32_t has_engine_tables;
  uint32_t naming_options;
  WChar separators[4];  // behind database and owner
  int64_t connection;
};
GX_RECORD_SIZE(DriverAnswer, 9952);
GX_FIELD_AT(DriverAnswer, error, 268);
GX_FIELD_AT(DriverAnswer, max_blob_size, 9916);
GX_FIELD_AT(DriverAnswer, naming_options, 9932);
GX_FIELD_AT(DriverAnswer, connection, 9944);

class NoServerDriver : public GXS_NOSERVER_ENTRIES {
 public:
  // Loads the login's library and connects. GXE_SUCCESS, GXE_PASSWORD_EXPIRES_SOON, or an error
  // without a driver.
  static int32_t open(const Login& login, DriverAnswer* answer,
                      std::unique_ptr<NoServerDriver>* driver);
  NoServerDriver(void* library, int64_t connection);
  ~NoServerDriver();  // ends the driver's connection and unloads the library
  NoServerDriver(const NoServerDriver&) = delete;

  int32_t get_texts(const TextList& entry, std::vector<Text>* texts) const;

  // Copies for applications, which free them as they free a server's answer. Outputs are null and 0
  // when there is nothing, and after a failure.
  int32_t describe(const WChar* table, int16_t* count, GX_COLUMN_DEF** columns) const;
  int32_t describe_indexes(const WChar* table, int16_t* count, GX_INDEX_DEF** indexes) const;
  // The spatial columns may not be wanted: null.
  int32_t list_tables(int32_t types, int32_t* count, WChar*** tables, WChar*** spatial_columns,
                      int32_t** spatial_types) const;
  int32_t get_metadata(const WChar* table, int32_t wanted, GX_TABLE_METADATA* metadata) const;
  int32_t get_timestamps(int32_t* count, GX_MVLTABLE_TIMESTAMP** timestamps) const;
  int32_t get_registrations(GX_REGINFO*** list, int32_t* count) const;
  int32_t get_columns(const WChar* table, GX_COLUMNINFO*** list, int16_t* count) const;
  int32_t get_metadata_list(GX_METADATAINFO*** list, int32_t* count) const;
};

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_NO_SERVER_H_
