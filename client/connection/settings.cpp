// The functions of include/kob/connection_settings.h.
#include <algorithm>

#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/wide_string.h"
#include "client/connection/kept_answers.h"
#include "client/connection/no_server.h"
#include "client/connection/request.h"
#include "client/trace/traced.h"
#include "kob/connection_settings.h"

using namespace kob;

namespace {

// Releases from which servers know a command.
constexpr int32_t kIsolation = 102001, kReadOnly = 105000, kProperties = 92000;

bool is_level(int32_t option) {
  return option >= 1 && option <= 7 && option != 4;
}

int32_t get_level(GX_CONNECTION* handle, int32_t* option) {
  return request(handle, [&](Request& r) {
    if (!option) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kIsolation)) return status;
    if (int32_t status = r.call(Command::GetCurrentIsolationLevel, out(option))) return status;
    return is_level(*option) ? GXE_SUCCESS : GXE_DBMS_TYPE_NOT_FETCHABLE;
  });
}

int32_t set_level(GX_CONNECTION* handle, int32_t option) {
  return request(handle, [&](Request& r) {
    if (!is_level(option)) return GXE_INVALID_PARAMETER;
    if (int32_t status = r.needs(kIsolation)) return status;
    return r.call(Command::SetIsolationLevel, option);
  });
}

// Unlike the level that is set, the one that is asked for may be 4.
int32_t is_level_allowed(GX_CONNECTION* handle, int32_t option, int32_t* allowed) {
  return any_request(handle, [&](Request& r) {
    if (!allowed) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kIsolation)) return status;
    if (option < 1 || option > 7) return GXE_INVALID_PARAMETER;
    const int32_t status = r.driver() ? r.driver()->is_isolation_allowed(option, allowed)
                                      : r.call(Command::IsIsolationAllowed, option, out(allowed));
    if (status) return status;
    *allowed = *allowed != 0;
    return GXE_SUCCESS;
  });
}

std::span<const int32_t> levels_of(int32_t dbms) {
  static constexpr int32_t oracle[] = {1, 6}, sql_server[] = {1, 2, 3}, db2[] = {6, 5, 1, 2},
                           hana[] = {1, 5, 6};
  switch (dbms) {
    case kOracle:
      return oracle;
    case kSqlServer:
      return sql_server;
    case kDb2:
    case kPostgresql:
    case kRedshift:
      return db2;
    case kHana:
      return hana;
    default:
      return {};
  }
}

int32_t list_levels(GX_CONNECTION* handle, int32_t** levels, int32_t* count) {
  empty_list(count, levels);
  return request(handle, [&](Request& r) {
    if (!levels || !count) return GXE_NULL_POINTER;
    const auto known = levels_of(r.connection().dbms_id);
    if (known.empty()) return GXE_NOT_IMPLEMENTED;
    *levels = static_cast<int32_t*>(std::malloc(known.size_bytes()));
    if (!*levels) return GXE_OUT_OF_MEMORY;
    *count = static_cast<int32_t>(known.size());
    std::ranges::copy(known, *levels);
    return GXE_SUCCESS;
  });
}

int32_t is_read_only(GX_CONNECTION* handle, int32_t* answer) {
  return any_request(handle, [&](Request& r) {
    if (!answer) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kReadOnly)) return status;
    return r.driver() ? r.driver()->connection_is_read_only(answer)
                      : r.call(Command::IsDatabaseReadOnly, out(answer));
  });
}

int32_t set_read_only(GX_CONNECTION* handle, int32_t readonly) {
  return any_request(handle, [&](Request& r) {
    if (r.connection().dbms_id != kSqlServer) return GXE_SUCCESS;
    return r.call(Command::ConnectionSetReadonly, readonly);
  });
}

int32_t clear_metadata_cache(GX_CONNECTION* handle) {
  return request(handle, [&](Request&) {
    return kept_answer_hooks.clear ? kept_answer_hooks.clear(handle) : GXE_NOT_IMPLEMENTED;
  });
}

struct Property {
  TextView name;
  std::initializer_list<int32_t> dbms;  // empty: all
};
constexpr TextView kUnicodeOnly = u"GX_UNICODE_STRING_TYPE_ONLY", kRelease = u"GX_CLIENT_RELEASE";

const Property* find_property(TextView name) {
  static constexpr int32_t kCount = 6;
  static const Property properties[kCount] = {
      {kUnicodeOnly, {}},
      {u"GX_GENERIC_DDL_STRING_TYPE", {}},
      {u"GX_ALLOW_LOAD_EXTENSION", {kSqlite}},
      {kRelease, {}},
      {u"GX_ALLOW_KOBBINARY_TYPE_CREATE", {kOracle, kSqlServer}},
      {u"GX_RUNNING_IN_ZEPH", {kSqlServer}},
  };
  const auto found = std::ranges::find_if(
      properties, [&](const Property& p) { return equal_ignoring_case(p.name, name); });
  return found == std::end(properties) ? nullptr : found;
}

int32_t set_property(GX_CONNECTION* handle, const WChar* name, const WChar* value) {
  return any_request(handle, [&](Request& r) {
    if (!name || !value) return GXE_NULL_POINTER;
    if (int32_t status = r.needs(kProperties)) return status;
    const Property* property = find_property(name);
    if (!property) return GXE_INVALID_CONNECTION_PROPERTY;
    const int32_t dbms = r.connection().dbms_id;
    if (dbms > 0 && property->dbms.size() &&
        std::ranges::find(property->dbms, dbms) == property->dbms.end()) {
      return GXE_DBMS_UNSUPPORTED;
    }
    const TextView text = value;
    if (property->name == kRelease) {
      if (text != u"13.7.0.1901") return GXE_RELEASE_UNSUPPORTED;
    } else if (text != u"TRUE" && text != u"FALSE") {
      return GXE_INVALID_PARAMETER;
    }
    if (property->name == kUnicodeOnly) r.connection().describes_text_as_one_type = text == u"TRUE";
    // Servers compare the name as it is written, and answer nothing.
    const WChar* spelt = property->name.data();
    return r.driver() ? r.driver()->set_property(spelt, value)
                      : r.send(Command::SetConnectionProperty, dynamic(spelt), dynamic(value));
  });
}

int32_t edit_operation_call(GX_CONNECTION* handle, int16_t operation) {
  return request(handle, [&](Request& r) {
    if (operation < 0 || operation > 7) return GXE_INVALID_PARAMETER;
    return r.call(Command::DatabaseEditOperation, operation);
  });
}

// A command without arguments.
int32_t plain(GX_CONNECTION* handle, Command command) {
  return request(handle, [&](Request& r) { return r.call(command); });
}

}  // namespace

int32_t GX_connection_get_current_isolation_level(GX_CONNECTION* handle,
                                                  int32_t* isolation_option) {
  return TRACED(get_level(handle, isolation_option), ADR(handle), ADR(isolation_option));
}
int32_t GX_connection_set_isolation_level(GX_CONNECTION* handle, int32_t isolation_option) {
  return TRACED(set_level(handle, isolation_option), ADR(handle), IN(isolation_option));
}
int32_t GX_connection_is_isolation_allowed(GX_CONNECTION* handle, int32_t isolation_option,
                                           int32_t* isolation_allowed) {
  return TRACED(is_level_allowed(handle, isolation_option, isolation_allowed), ADR(handle),
                IN(isolation_option), ADR_AS(bool, isolation_allowed));
}
int32_t GX_connection_get_isolation_levels(GX_CONNECTION* handle, int32_t** isolation_levels,
                                           int32_t* num_isolation_levels) {
  return TRACED(list_levels(handle, isolation_levels, num_isolation_levels), ADR(handle),
                ADR(isolation_levels), ADR(num_isolation_levels), OUT(num_isolation_levels));
}

int32_t GX_connection_is_read_only(GX_CONNECTION* connection, int32_t* is_db_readonly) {
  return TRACED(is_read_only(connection, is_db_readonly), ADR(connection),
                OUT_AS(bool, is_db_readonly));
}
int32_t GX_connection_set_readonly(GX_CONNECTION* handle, int32_t readonly) {
  return TRACED(set_read_only(handle, readonly), ADR(handle),
                IN_AS(bool, &readonly).as("readonly"));
}

int32_t GX_connection_enable_schema_cache(GX_CONNECTION* handle) {
  return TRACED(plain(handle, Command::EnableSchemaCache), ADR(handle));
}
int32_t GX_connection_disable_schema_cache(GX_CONNECTION* handle) {
  return TRACED(plain(handle, Command::DisableSchemaCache), ADR(handle));
}
int32_t GX_connection_clear_metadata_cache(GX_CONNECTION* handle) {
  return TRACED(clear_metadata_cache(handle), ADR(handle));
}

int32_t GX_connection_set_propertyW(GX_CONNECTION* handle, const WChar* property,
                                    const WChar* value) {
  return TRACED(set_property(handle, property, value), ADR(handle), IN(property), IN(value));
}
int32_t GX_connection_set_property(GX_CONNECTION* handle, const char* property, const char* value) {
  return call_wide(
      [&](const WChar* p, const WChar* v) {
        if (p && !find_property(p)) return GXE_INVALID_CONNECTION_PROPERTY;
        return GX_connection_set_propertyW(handle, p, v);
      },
      NarrowText{property}, NarrowText{value});
}

int32_t GX_connection_database_edit_operation(GX_CONNECTION* handle, int16_t edit_operation) {
  return TRACED(edit_operation_call(handle, edit_operation), ADR(handle), IN(edit_operation));
}
