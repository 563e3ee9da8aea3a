// The types in which databases keep shapes by themselves: functions of include/kob/spatial_type.h.
#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/system/dbms.h"
#include "base/system/empty_list.h"
#include "base/system/names.h"
#include "base/system/narrow_list.h"
#include "base/system/parameter_text.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/connection/quiet_request.h"
#include "client/stream/sql_question.h"
#include "client/trace/traced.h"
#include "kob/connection_names.h"
#include "kob/spatial_type.h"

namespace kob {
namespace {

// Counted without the terminator, so buffers for names have kMaxName + 1 characters.
constexpr size_t kMaxName = 160;

// What shapes of a type can have beside x and y.
enum Dimensions { kFlat, kAll, kByVersion };

// One accepted spelling of a type. A type with two spellings has two rows with the same id, and
// since searches by id take the first row, that one decides the name and the dimensions that are
// told.
struct SpatialType {
  int32_t id, dbms;
  const WChar* name;      // as it is told
  const WChar* accepted;  // as it is asked for
  Dimensions dimensions = kFlat;
};
// The order of rows matters twice: for rows that share an id, and for databases whose list of
// types is taken from here as it stands. Equal names are told apart by the DBMS: ST_GEOMETRY is 3
// for Oracle but 7 for PostgreSQL. Number 9 has no row.
constexpr SpatialType kTypes[] = {
    {1, kSqlServer, u"GEOGRAPHY", u"GEOGRAPHY"},
    {2, kSqlServer, u"GEOMETRY", u"GEOMETRY", kAll},
    {3, kOracle, u"ST_GEOMETRY", u"ST_GEOMETRY", kAll},
    {4, kOracle, u"SDO_GEOMETRY", u"SDO_GEOMETRY", kAll},
    {5, kDb2, u"ST_GEOMETRY", u"ST_GEOMETRY", kAll},
    {6, kInformix, u"ST_GEOMETRY", u"ST_GEOMETRY", kAll},
    {7, kPostgresql, u"ST_GEOMETRY", u"ST_GEOMETRY", kAll},
    {8, kPostgresql, u"PG_GEOMETRY", u"PG_GEOMETRY", kAll},
    {10, kTeradata, u"SYSUDTLIB.ST_Geometry", u"SYSUDTLIB.ST_Geometry", kByVersion},
    {11, kSqlite, u"geometryblob", u"geometryblob", kAll},
    {12, kHana, u"st_geometry", u"st_geometry", kByVersion},
    {13, kAltibase, u"GEOMETRY", u"GEOMETRY"},
    {14, kDameng, u"ST_Geometry", u"ST_GEOMETRY"},
    {14, kDameng, u"ST_Geometry", u"ST_Geometry"},  // as the number's name is told
    {15, kPostgresql, u"PG_GEOGRAPHY", u"PG_GEOGRAPHY", kAll},
    {16, kBigquery, u"GEOGRAPHY", u"GEOGRAPHY"},
    {17, kRedshift, u"GEOMETRY", u"GEOMETRY"},
    {17, kRedshift, u"GEOMETRY", u"geometry"},  // as the list of types has it
    {18, kSnowflake, u"GEOGRAPHY", u"GEOGRAPHY"},
    {19, kSnowflake, u"GEOMETRY", u"GEOMETRY"}};
// Must be raised along with the highest id in the table, as get_name refuses greater numbers
// before it searches.
constexpr int32_t kLastType = 19;

// --- Which types are there? ---

// Whether a question has an answer. What the DBMS refuses is not there, but a connection that is
// lost says nothing about types.
int32_t has(Request& r, const WChar* question, bool* answer) {
  Text text;
  // The text itself does not matter. A result without rows also counts as no, because the fetch
  // then ends with a status other than success.
  const int32_t status = ask_text(r, question, &text);
  *answer = !status;
  // ask_text has stored the error of a refused question in the connection. Here a refusal is an
  // ordinary answer, so it must not linger as the connection's last error.
  clear(&r.connection().error);
  return is_no_answer(status) ? status : GXE_SUCCESS;
}

// A type, or two that come together, and the question that tells whether the database has it.
struct Optional {
  int32_t dbms;
  const WChar* question;
  std::initializer_list<const WChar*> names;
};
// Asked in this order, which is also the order of the resulting list. The first Oracle question
// counts rows and so returns one even for an empty table: it tells whether the table can be read.
// The questions to the catalogs return no row if the type is missing.
const Optional kOptional[] = {
    {kOracle,
     u"select to_char(count(*)) from kob.st_geometry_columns where rownum=1",
     {u"ST_GEOMETRY"}},
    {kOracle,
     u"select 'SDO_EXISTS' from all_types where owner = 'MDSYS' and type_name = 'SDO_GEOMETRY' ",
     {u"SDO_GEOMETRY"}},
    {kPostgresql, u"SELECT kob.st_geometry_version()::varchar(256)", {u"ST_GEOMETRY"}},
    {kPostgresql,
     u"SELECT typname FROM pg_catalog.pg_type WHERE typname = 'geometry'",
     {u"PG_GEOMETRY", u"PG_GEOGRAPHY"}}};

// An older server is no error but has an empty list: "9.0.5" gives 9 and no types, "15.0.2" gives
// 15 and both. A version that could not be read as a number is 0 and ends the same way.
int32_t find_sql_server_types(Request& r, std::vector<Text>* types) {
  constexpr int32_t kFirstWithShapes = 10;
  int32_t version = 0;
  if (int32_t status = ask_sql_server_version(r, &version)) return status;
  if (version >= kFirstWithShapes) *types = {u"GEOMETRY", u"GEOGRAPHY"};
  return GXE_SUCCESS;
}

// Finds the types by version, by questions or from fixed lists, depending on the DBMS. Names are
// appended to types in two of the branches, so it has to come in empty.
int32_t find_types(Request& r, int32_t dbms, std::vector<Text>* types) {
  switch (dbms) {
    case kSqlServer:
      return find_sql_server_types(r, types);
    case kOracle:
    case kPostgresql:
      for (const Optional& type : kOptional) {
        bool is_there = false;
        // Questions for another DBMS are passed over before they are sent.
        if (type.dbms != dbms) continue;
        if (int32_t status = has(r, type.question, &is_there)) return status;
        if (is_there) types->insert(types->end(), type.names.begin(), type.names.end());
      }
      return GXE_SUCCESS;
    // These do not use the table's rows: kDb2Zos has none of its own and would be refused below,
    // and the two spellings for kDameng would be listed as two types.
    case kInformix:
    case kDb2:
    case kDb2Zos:
    case kDameng:
      *types = {u"ST_GEOMETRY"};
      return GXE_SUCCESS;
    // Redshift has two rows for one type as well, so its single name is given here.
    case kRedshift:
      *types = {u"geometry"};
      return GXE_SUCCESS;
    default:
      for (const SpatialType& type : kTypes)
        if (type.dbms == dbms) types->emplace_back(type.name);
      // No row for the DBMS means that it is not known here, which is told apart from a known one
      // without types.
      return types->empty() ? GXE_INVALID_PARAMETER : GXE_SUCCESS;
  }
}

// The list is handed over only after all questions have succeeded, so an error halfway does not
// yield part of the types.
int32_t get_types(GX_CONNECTION* connection, int32_t* count, WChar*** list) {
  return request(connection, [&](Request& r) {
    if (!count || !list) return GXE_NULL_POINTER;
    int32_t dbms = 0;
    std::vector<Text> types;
    if (int32_t status = GXS_get_dbms_id(connection, &dbms)) return status;
    if (int32_t status = find_types(r, dbms, &types)) return status;
    return give_texts(types, count, list, kMaxName + 1);
  });
}

// Gets the wide list through the public function, which does the request and the tracing, and
// converts it. The wide list is freed whether or not the conversion succeeds.
int32_t get_types(GX_CONNECTION* connection, int32_t* count, char*** list) {
  if (!count || !list) return GXE_NULL_POINTER;
  *list = nullptr;
  WChar** wide = nullptr;
  if (int32_t status = GX_connection_get_spatial_typesW(connection, count, &wide)) return status;
  // count is handed to give_narrow as an output, so the length of the wide list is kept apart for
  // free_texts.
  const int32_t size = *count;
  const int32_t status = give_narrow(size, wide, count, list, kMaxName + 1);
  free_texts(size, wide);
  return status;
}

// --- Numbers and names ---

int32_t get_id(GX_CONNECTION* connection, const WChar* name, int32_t* id) {
  if (!name || !id) return GXE_NULL_POINTER;
  if (view(name).size() > kMaxName) return GXE_INVALID_PARAMETER;
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(connection, &dbms)) return status;
  // Db2 on z/OS shares the rows of kDb2, so ST_GEOMETRY is 5 on both.
  if (dbms == kDb2Zos) dbms = kDb2;
  *id = 0;
  const auto* found = std::ranges::find_if(kTypes, [&](const SpatialType& type) {
    return type.dbms == dbms && view(type.accepted) == view(name);
  });
  if (found == std::end(kTypes)) return GXE_INVALID_PARAMETER;
  *id = found->id;
  return GXE_SUCCESS;
}

// A number in range without a row, such as 0 or 9, succeeds with "UNKNOWN"; -1 and 20 are
// GXE_INVALID_PARAMETER. The name is allocated with calloc, and the caller has to free it.
int32_t get_name(int32_t id, WChar** name) {
  empty_list(name);
  if (!name) return GXE_NULL_POINTER;
  if (id < 0 || id > kLastType) return GXE_INVALID_PARAMETER;
  const auto* found = std::ranges::find(kTypes, id, &SpatialType::id);
  *name = static_cast<WChar*>(std::calloc(kMaxName + 1, sizeof(WChar)));
  if (!*name) return GXE_OUT_OF_MEMORY;
  return put({*name, kMaxName + 1}, found == std::end(kTypes) ? u"UNKNOWN" : found->name);
}

// Converts the name from the wide function into a buffer of its own. The wide text is needed until
// put_narrow is done and is freed on both outcomes.
int32_t get_name(GX_CONNECTION* connection, int32_t id, char** name) {
  empty_list(name);
  if (!name) return GXE_NULL_POINTER;
  WChar* wide = nullptr;
  if (int32_t status = GX_connection_get_spatial_type_nameW(connection, id, &wide)) return status;
  *name = static_cast<char*>(std::calloc(kMaxName + 1, 1));
  const int32_t status = *name ? put_narrow({*name, kMaxName + 1}, view(wide)) : GXE_OUT_OF_MEMORY;
  std::free(wide);
  // After a failed conversion the caller gets null instead of a buffer that it would have to free.
  if (status) std::free(std::exchange(*name, nullptr));
  return status;
}

// --- What a type can hold ---

int32_t get_dimensions(GX_CONNECTION* connection, int32_t id, int32_t* zm, int32_t* z, int32_t* m) {
  // An unknown type succeeds with three zeros, just like a flat one. The outputs are cleared
  // before the version is asked for, so they are also zero if that question fails.
  if (!zm || !z || !m) return GXE_NULL_POINTER;
  *zm = *z = *m = 0;
  const auto* type = std::ranges::find(kTypes, id, &SpatialType::id);
  if (type == std::end(kTypes) || type->dimensions == kFlat) return GXE_SUCCESS;
  if (type->dimensions == kAll) {
    *zm = *z = *m = 1;
    return GXE_SUCCESS;
  }
  // Reached by kByVersion types alone; for the others the table suffices and the version is not
  // requested.
  WChar version[1025] = {};
  uint8_t parts[4] = {};
  if (int32_t status = GX_connection_get_dbms_version(connection, version)) return status;
  if (type->dbms == kTeradata) {
    GXS_parse_teradata_version(version, parts);
    *z = parts[0] > 14;
    return GXE_SUCCESS;
  }
  constexpr uint8_t kFirstRevision = 100;  // of 1.0
  // Whatever is not Teradata is read as HANA here, so another kByVersion type needs its own branch
  // above. "1.00.097" gives 1, 0, 97 and holds no more than x and y; "1.00.122" and "2.00.1" hold
  // all.
  GXS_parse_hana_version(version, parts);
  *zm = *z = *m = !(parts[0] == 1 && parts[1] == 0 && parts[2] < kFirstRevision);
  return GXE_SUCCESS;
}

// Asks either by type or, with type 0, by keyword. For other types the keyword is neither tested
// nor sent, so it may be null.
int32_t get_text_support(GX_CONNECTION* connection, int32_t type, const WChar* keyword,
                         int32_t function, int32_t* is_supported, int32_t* longest) {
  return quiet_request(connection, [&](Request& r) {
    constexpr size_t kMaxKeyword = 32;
    if (!is_supported || !longest) return GXE_NULL_POINTER;
    if (type == 0 && (!keyword || view(keyword).size() > kMaxKeyword)) return GXE_INVALID_PARAMETER;
    // Writes nothing for a type other than 0, and the function number then follows the type
    // directly in the message.
    const auto storage = sent([&](CHANLSYS* channel) {
      return type == 0 ? CH_write_string(channel, keyword) : GXE_SUCCESS;
    });
    // The answer travels as 16 bits and is received here first; the caller's variable is set on
    // success alone, to 0 or 1.
    int16_t answer = 0;
    const int32_t status =
        r.call(Command::InstanceWkt2Support, type, storage, function, out(&answer), out(longest));
    if (!status) *is_supported = answer != 0;
    return status;
  });
}

// There is no parameter for the size of sql, so the caller has to bring a buffer that suits the
// limit of kLongest characters given to the reader.
int32_t get_function(GX_CONNECTION* connection, int32_t function, int32_t type, int32_t eflags,
                     WChar* sql) {
  return quiet_request(connection, [&](Request& r) {
    constexpr int32_t kLongest = 128;
    if (!sql) return GXE_NULL_POINTER;
    return r.call(
        Command::GetSpatialFunction, function, type, eflags,
        received([&](CHANLSYS* channel) { return CH_read_safe_string(channel, sql, kLongest); }));
  });
}

int32_t is_allowed(GX_CONNECTION* connection, const WChar* table, const WChar* column,
                   int32_t operation, int32_t* answer) {
  return request(connection, [&](Request& r) {
    constexpr int32_t kLastOperation = 8;
    if (!table || !column || !answer) return GXE_NULL_POINTER;
    if (int32_t status = GXS_verify_table_name_length(table)) return status;
    // Measured against the limit of the DBMS, column_names.dbms, whereas the filters of a query
    // use column_names.allowed.
    if (int32_t status = GXS_verify_column_name_length(column, r.connection().column_names.dbms))
      return status;
    // Operations 0 to 8 go to the server; 9 is GXE_UNSUPPORTED without a request.
    if (operation < 0 || operation > kLastOperation) return GXE_UNSUPPORTED;
    int16_t allowed = 0;
    const int32_t status =
        r.call(Command::IsSpatialOperationAllowed, table, column, operation, out(&allowed));
    // Passed on as the server sends it and not reduced to 0 or 1, so -1 reaches the caller as -1.
    if (!status) *answer = allowed;
    return status;
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_connection_get_spatial_typesW(GX_CONNECTION* connection, int32_t* num_of_types,
                                         WChar*** spatial_types) {
  // Emptied ahead of the request, so that an early failure leaves no stale list with the caller.
  empty_list(num_of_types, spatial_types);
  return TRACED(get_types(connection, num_of_types, spatial_types), ADR(connection).as("handle"),
                ADR(num_of_types), ADR(spatial_types), OUT(num_of_types),
                OUT_EACH(*spatial_types, *num_of_types));
}
int32_t GX_connection_get_spatial_types(GX_CONNECTION* connection, int32_t* num_of_types,
                                        char*** spatial_types) {
  // Not traced here, since the wide function it calls traces itself.
  return trace::detail::guarded([&] { return get_types(connection, num_of_types, spatial_types); });
}
int32_t GX_connection_get_spatial_type_idW(GX_CONNECTION* connection,
                                           const WChar* spatial_type_name,
                                           int32_t* spatial_type_id) {
  // get_id does not run inside request(), so its status is passed to told_by together with the
  // connection.
  return TRACED(told_by(connection, get_id(connection, spatial_type_name, spatial_type_id)),
                ADR(connection).as("handle"), IN(spatial_type_name), ADR(spatial_type_id),
                OUT(spatial_type_id));
}
int32_t GX_connection_get_spatial_type_id(GX_CONNECTION* connection, const char* spatial_type_name,
                                          int32_t* spatial_type_id) {
  return call_wide(GX_connection_get_spatial_type_idW, connection,
                   NarrowText{spatial_type_name, kMaxName}, spatial_type_id);
}
int32_t GX_connection_get_spatial_type_nameW(GX_CONNECTION* connection, int32_t spatial_type_id,
                                             WChar** spatial_type_name) {
  // The connection serves the trace alone: the name comes from the table, and a null connection
  // works.
  return TRACED(get_name(spatial_type_id, spatial_type_name), ADR(connection).as("handle"),
                IN(spatial_type_id), ADR(spatial_type_name), OUT_EACH(spatial_type_name, 1));
}
int32_t GX_connection_get_spatial_type_name(GX_CONNECTION* connection, int32_t spatial_type_id,
                                            char** spatial_type_name) {
  return trace::detail::guarded(
      [&] { return get_name(connection, spatial_type_id, spatial_type_name); });
}
int32_t GX_connection_get_spatial_type_ZM_support(GX_CONNECTION* connection,
                                                  int32_t spatial_type_id, int32_t* canSupportZM,
                                                  int32_t* canSupportZOnly,
                                                  int32_t* canSupportMOnly) {
  return TRACED(
      get_dimensions(connection, spatial_type_id, canSupportZM, canSupportZOnly, canSupportMOnly),
      ADR(connection).as("handle"), IN(spatial_type_id), OUT(canSupportZM), OUT(canSupportZOnly),
      OUT(canSupportMOnly));
}
int32_t GX_connection_get_wkt2_support(GX_CONNECTION* connection, int32_t spatial_type,
                                       const WChar* config_keyword, int32_t sref_function,
                                       int32_t* wkt2_supported, int32_t* max_srtext_len) {
  return TRACED(get_text_support(connection, spatial_type, config_keyword, sref_function,
                                 wkt2_supported, max_srtext_len),
                ADR(connection).as("handle"), IN(spatial_type), IN(config_keyword),
                IN(sref_function), ADR(wkt2_supported).as("wkt2_suppported"), ADR(max_srtext_len),
                OUT(wkt2_supported), OUT(max_srtext_len));
}
int32_t GX_connection_get_spatial_function(GX_CONNECTION* connection, int32_t spatial_func,
                                           int32_t spatial_type, int32_t eflags,
                                           WChar* sql_expression) {
  return TRACED(get_function(connection, spatial_func, spatial_type, eflags, sql_expression),
                ADR(connection).as("handle"), IN(spatial_func), IN(spatial_type), IN(eflags),
                OUT(sql_expression));
}
int32_t GX_connection_is_spatial_operation_allowed(GX_CONNECTION* connection,
                                                   const WChar* table_name,
                                                   const WChar* spatial_column,
                                                   int32_t operation_type, int32_t* is_allowed) {
  // The parameter is_allowed hides the function of the same name, hence the qualified call.
  return TRACED(kob::is_allowed(connection, table_name, spatial_column, operation_type, is_allowed),
                ADR(connection).as("handle"), IN(table_name), IN(spatial_column),
                IN(operation_type), ADR(is_allowed), OUT(is_allowed));
}
