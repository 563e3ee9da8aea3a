// Constraints of tables: made and dropped by SQL, since servers have no commands for them.
#include "client/table/constraints.h"

#include <memory>
#include <vector>

#include "base/protocol/dizova_record.h"
#include "base/system/dbms.h"
#include "base/system/dizova_file.h"
#include "base/system/narrow_output.h"
#include "base/system/table_name_checks.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/connection/kept_answers.h"
#include "client/layer/registration.h"
#include "client/stream/sql_question.h"
#include "client/table/column_parts.h"
#include "client/table/found_names.h"
#include "client/trace/traced.h"
#include "kob/registration.h"
#include "kob/table_constraint.h"

namespace kob {
namespace {

constexpr size_t kMaxNewName = 159, kMaxName = 432, kMaxKeyword = 31, kMaxColumn = 128;
constexpr int32_t kHasParameters = 81000;  // the first release of servers with storage parameters
constexpr const WChar* kDefaults = u"DEFAULTS";

// --- Storage parameters ---

// Servers before 92000 have no command for them.
int32_t select_parameter(Request& r, const WChar* keyword, const WChar* parameter, bool falls_back,
                         Text* value) {
  const int32_t dbms = r.connection().dbms_id;
  const Text schema = as_identifier(NamePart(r.connection().owner), dbms),
             column = schema + u".DIZOVA.KEYWORD = ";
  const bool asks_for_both = falls_back && !equal_ignoring_case(keyword, kDefaults);
  const Text sought = column + as_literal(keyword, dbms);
  const Text sql = u"select KEYWORD, CONFIG_STRING from " + schema + u".DIZOVA where " + schema +
                   u".DIZOVA.PARAMETER_NAME = " + as_literal(parameter, dbms) + u"   and " +
                   (asks_for_both ? u"(" + sought + u"    or  " + column + u"'DEFAULTS')" : sought);
  OwnStream stream;
  int32_t status = run_question(r.handle(), sql.c_str(), &stream);
  while (!status && !(status = GX_stream_fetch(stream.get()))) {
    Text found, setting;
    status = read_text(stream.get(), 1, &found);
    if (!status) status = read_text(stream.get(), 2, &setting);
    if (status == GXE_NULL_VALUE) status = GXE_SUCCESS;
    if (setting.empty()) continue;
    *value = setting;
    // The keyword's own value counts more than that of the defaults.
    if (!asks_for_both || !equal_ignoring_case(found, kDefaults)) return status;
  }
  if (status != GXE_STREAM_FINISHED) keep_error(r, stream.get());
  return status == GXE_STREAM_FINISHED ? GXE_SUCCESS : status;
}

int32_t ask_parameter(Request& r, const WChar* keyword, const WChar* parameter, Text* value,
                      bool* is_known) {
  GX_DIZOVAKEYWORD** list = nullptr;
  int32_t count = 0;
  const int32_t status =
      r.call(Command::TableDIZovaGetInfo, keyword, parameter, received([&](CHANLSYS* channel) {
               return CH_read_dizovaKeywordInfo_list(channel, &list, &count);
             }));
  *is_known = count > 0;
  if (!status && count > 0 && list[0]->num_parameters > 0)
    *value = view(list[0]->parameters[0].config_string);
  GXS_dizovakeywordinfo_free_list(list, count);
  return status;
}

int32_t find_parameter(Request& r, const WChar* keyword, const WChar* parameter, bool falls_back,
                       Text* value) {
  constexpr int32_t kAnswers = 92000;
  value->clear();
  if (int32_t status = r.needs(kHasParameters)) return status;
  if (r.needs(kAnswers)) return select_parameter(r, keyword, parameter, falls_back, value);
  // A keyword may also set the parameter to nothing.
  bool is_known = false;
  const int32_t status = ask_parameter(r, keyword, parameter, value, &is_known);
  const bool is_default = equal_ignoring_case(keyword, kDefaults);
  if (status || is_known || !falls_back || is_default) return status;
  return ask_parameter(r, kDefaults, parameter, value, &is_known);
}

// --- Constraints ---

// Rows of a table with versions are only partly in it. One that is not registered must at least be
// there for the user.
int32_t check_target(Request& r, const WChar* table) {
  GX_REGINFO registration = new_registration();
  const int32_t status = GX_registration_get_infoW(r.handle(), table, &registration);
  if (!status)
    return GX_reginfo_is_multiversion(&registration) ? GXE_NOT_ON_MULTIVERSION : GXE_SUCCESS;
  int32_t permissions = 0;
  return status == GXE_TABLE_NOT_REGISTERED
             ? r.call(Command::TableGetPermissions, table, out(&permissions))
             : status;
}

// The statement up to the name of the constraint.
int32_t begin_statement(int32_t dbms, TextView table, const WChar* constraint, const WChar* verb,
                        Text* sql) {
  if (int32_t status = check_identifiers(table, dbms)) return status;
  if (int32_t status = check_identifiers(view(constraint), dbms)) return status;
  *sql = u"ALTER TABLE " + as_identifiers(table, dbms) + verb;
  return GXE_SUCCESS;
}

int32_t create_check(GX_CONNECTION* handle, const WChar* table, const WChar* name,
                     const WChar* condition) {
  return request(handle, [&](Request& r) {
    if (!table || !name || !condition) return GXE_NULL_POINTER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    if (view(name).size() > kMaxNewName) return GXE_INVALID_PARAMETER;
    if (is_blank(table)) return GXE_TABLE_NOT_FOUND;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms == kSqlite) return GXE_DBMS_UNSUPPORTED;
    if (dbms != kOracle && dbms != kSqlServer && dbms != kDb2 && dbms != kPostgresql &&
        dbms != kHana)
      return GXE_NOT_IMPLEMENTED;
    if (int32_t status = check_target(r, table)) return status;
    Text known, sql;
    if (int32_t status = find_table(handle, dbms, view(table), &known)) return status;
    if (int32_t status = begin_statement(dbms, known, name, u" ADD CONSTRAINT ", &sql))
      return status;
    return run_statement(r,
                         sql + as_identifiers(view(name), dbms) + u" CHECK (" + condition + u")");
  });
}

// Without those that have no name.
int32_t check_columns(const Request& r, int32_t dbms, int16_t count, const WChar* const* columns,
                      std::vector<TextView>* list) {
  for (int16_t i = 0; i < count; ++i) {
    const TextView column = view(columns[i]);
    if (column.empty()) continue;
    if (GXS_verify_column_name_length(columns[i], r.connection().column_names.allowed))
      return GXE_INVALID_PARAMETER;
    if (int32_t status = check_identifiers(column, dbms)) return status;
    list->push_back(column);
  }
  return list->empty() ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
}

// Names the table and its columns as the database does, the columns as "a,b".
int32_t find_key_columns(Request& r, int32_t dbms, const WChar* table, int16_t count,
                         const WChar* const* columns, Text* known_table, Text* list) {
  std::vector<TextView> written;
  FoundNames names;
  if (int32_t status = check_columns(r, dbms, count, columns, &written)) return status;
  if (int32_t status = find_names(r.handle(), dbms, view(table), written, &names)) return status;
  *known_table = names.table;
  for (const Text& column : names.columns)
    list->append(list->empty() ? u"" : u",").append(as_identifier(NamePart(column), dbms));
  return GXE_SUCCESS;
}

// Where Oracle keeps the index of a key; empty for its own choice.
int32_t find_index_storage(Request& r, int32_t dbms, const WChar* keyword, Text* storage) {
  if (dbms != kOracle || r.needs(kHasParameters)) return GXE_SUCCESS;
  const Text cut(*keyword ? view(keyword).substr(0, kMaxKeyword) : kDefaults);
  return find_parameter(r, cut.c_str(), u"B_INDEX_USER", false, storage);
}

// `kind` is "PRIMARY KEY" or "UNIQUE".
int32_t create_key(GX_CONNECTION* handle, const Text& kind, const WChar* table, int16_t count,
                   const WChar* const* columns, const WChar* name, const WChar* keyword) {
  return request(handle, [&](Request& r) {
    if (!table || !columns || !name || !keyword) return GXE_NULL_POINTER;
    if (view(name).size() > kMaxNewName) return GXE_INVALID_PARAMETER;
    if (int32_t status = check_existing_table(table)) return status;
    if (count < 1) return GXE_INVALID_PARAMETER;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms == kSqlite) return GXE_DBMS_UNSUPPORTED;
    Text storage, known, list, sql;
    if (int32_t status = find_index_storage(r, dbms, keyword, &storage)) return status;
    if (int32_t status = check_target(r, table)) return status;
    if (int32_t status = find_key_columns(r, dbms, table, count, columns, &known, &list))
      return status;
    if (int32_t status = begin_statement(dbms, known, name, u" ADD CONSTRAINT ", &sql))
      return status;
    const Text constraint = as_identifiers(view(name), dbms), key = kind + u" (" + list + u")";
    sql += dbms == kInformix ? key + u" CONSTRAINT " + constraint : constraint + u" " + key;
    if (!storage.empty()) sql += u" USING INDEX " + storage;
    return changes_tables(r, {table}, run_statement(r, sql));
  });
}

int32_t drop(GX_CONNECTION* handle, const WChar* table, const WChar* name) {
  return request(handle, [&](Request& r) {
    if (!table || !name) return GXE_NULL_POINTER;
    if (!*name || view(name).size() > kMaxName || view(table).size() > kMaxTableName)
      return GXE_INVALID_PARAMETER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    int32_t dbms = 0;
    if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
    if (dbms == kSqlite) return GXE_DBMS_UNSUPPORTED;
    Text known, sql;
    if (int32_t status = find_table(handle, dbms, view(table), &known)) return status;
    if (int32_t status = begin_statement(dbms, known, name, u" DROP CONSTRAINT ", &sql))
      return status;
    sql += as_identifiers(view(name), dbms);
    return changes_tables(r, {table}, run_statement(r, sql));
  });
}

using CreateKey = int32_t (*)(GX_CONNECTION*, const WChar*, int16_t, const WChar* const*,
                              const WChar*, const WChar*);
int32_t create_narrow_key(CreateKey wide_twin, GX_CONNECTION* handle, const char* table,
                          int16_t count, const char* const* columns, const char* name,
                          const char* keyword) {
  if (int32_t status = check_handle(handle)) return status;
  return call_wide(
      [&](auto wide_table, auto wide_name, auto wide_keyword) {
        const WidenedArray list(count, columns);
        return list.status()
                   ? list.status()
                   : wide_twin(handle, wide_table, count, list.get(), wide_name, wide_keyword);
      },
      NarrowText{table, kMaxTableName, GXE_TABLE_NOT_FOUND}, NarrowText{name, kMaxNewName},
      NarrowText{keyword});
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GXS_dizova_get_config_string(GX_CONNECTION* handle, const WChar* keyword,
                                     const WChar* parameter, WChar** config_string,
                                     int32_t falls_back) {
  return trace::detail::guarded([&]() {
    if (!config_string) return GXE_NULL_POINTER;
    *config_string = nullptr;
    if (int32_t status = check_handle(handle)) return status;
    if (view(keyword).empty() || view(parameter).empty()) return GXE_INVALID_PARAMETER;
    Request r(handle);
    Text value;
    if (int32_t status = find_parameter(r, keyword, parameter, falls_back, &value)) return status;
    if (value.empty()) return GXE_SUCCESS;
    *config_string = GXS_wstrdup(value.c_str());
    return *config_string ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
  });
}

int32_t GX_table_create_check_constraintW(GX_CONNECTION* handle, const WChar* table,
                                          const WChar* constraint_name,
                                          const WChar* check_constraint) {
  return TRACED(create_check(handle, table, constraint_name, check_constraint), ADR(handle),
                IN(table), IN(constraint_name), IN(check_constraint));
}

#define CREATE_KEY(function, kind)                                                              \
  int32_t function##W(GX_CONNECTION* handle, const WChar* table, int16_t num_columns,           \
                      const WChar* const* columns, const WChar* constraint_name,                \
                      const WChar* config_keyword) {                                            \
    return TRACED(                                                                              \
        create_key(handle, kind, table, num_columns, columns, constraint_name, config_keyword), \
        ADR(handle), IN(table), IN(num_columns), IN_EACH(columns, num_columns),                 \
        IN(constraint_name), IN(config_keyword));                                               \
  }                                                                                             \
  int32_t function(GX_CONNECTION* handle, const char* table, int16_t num_columns,               \
                   const char* const* columns, const char* constraint_name,                     \
                   const char* config_keyword) {                                                \
    return create_narrow_key(function##W, handle, table, num_columns, columns, constraint_name, \
                             config_keyword);                                                   \
  }
CREATE_KEY(GX_table_create_primarykey_constraint, u"PRIMARY KEY")
CREATE_KEY(GX_table_create_unique_constraint, u"UNIQUE")

int32_t GX_table_delete_constraintW(GX_CONNECTION* handle, const WChar* table,
                                    const WChar* constraint_name) {
  return TRACED(drop(handle, table, constraint_name), ADR(handle), IN(table), IN(constraint_name));
}
int32_t GX_table_delete_constraint(GX_CONNECTION* handle, const char* table,
                                   const char* constraint_name) {
  return call_wide(GX_table_delete_constraintW, handle, NarrowText{table, kMaxTableName},
                   NarrowText{constraint_name, kMaxName});
}
