// The types of shapes and rasters in PostgreSQL: PostGIS, or the engine's own st_geometry, and
// ST_Pixgrid.
//
// A statement that fails ends the transaction in which it runs, and with it the edits of whoever
// asks: his commit is then answered by a rollback, and no error. So functions are only called when
// the DBMS has said that they are there.
#include "base/system/config_lines.h"
#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/format.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/admin/type_libraries.h"
#include "client/table/column_parts.h"
#include "client/trace/traced.h"
#include "kob/setup.h"

namespace kob {
namespace {

bool installs_postgis() {
  return equal_ignoring_case(environment::get("KOB_INSTALL_POSTGIS_MVL").value_or(""), "TRUE");
}

// 0 with a row, GXE_STREAM_FINISHED without one. Tables have types, too, by their names.
int32_t find_type(Request& r, const char* name) {
  int64_t one = 0;
  return ask_number(
      r,
      format_wide("SELECT 1 FROM pg_catalog.pg_type WHERE typname = '%s' AND typtype = 'b'", name),
      &one);
}

// --- PostGIS ---

int32_t check_postgis(Request& r, const DbmsInfo& dbms, int32_t* state, Text* message) {
  const int32_t found = find_type(r, "geometry");
  if (found && found != GXE_STREAM_FINISHED) {
    const GX_ERROR& error = r.connection().error;
    *message =
        format_wide("Check PostGIS extension failure: kob_err=%ld, ext_err=%ld \n [%U]\n [%U]\n",
                    found, error.ext_error, error.err_msg1, error.err_msg2);
    return found;
  }
  clear(&r.connection().error);  // that there is none is no failure
  const bool is_there = !found, is_to_come = dbms.has_any({27, 28, 38}) || installs_postgis();
  *state = 0;
  if (!is_there && !is_to_come) {
    *message = u"PostGIS extension not enabled in database.\n";
  } else {
    *message = u"Connected RDBMS instance is setup for PostGIS spatial type configuration.\n";
    *message += is_there ? u"Creating PostGIS-only mapvault.\n"
                         : u"Creating PostGIS extension and PostGIS-only mapvault.\n";
  }
  return GXE_SUCCESS;
}

// --- st_geometry ---

constexpr TextView kExpectedRelease = u"1.30.5.12";

// What the DBMS says when it can't load the library.
int32_t state_of(const GX_ERROR& error) {
  const auto is = [&](TextView state, TextView words) {
    return equal_ignoring_case(view(error.err_msg2), state) &&
           find_ignoring_case(view(error.err_msg1), words);
  };
  if (is(u"SQLSTATE=58P01", u"st_geometry")) return GXE_ST_GEOMETRY_NO_ACCESS;
  if (is(u"SQLSTATE=XX000", u"version mismatch")) return GXE_ST_GEOMETRY_OTHER_DATABASE;
  if (is(u"SQLSTATE=XX000", u"st_geometry")) return GXE_ST_GEOMETRY_NO_DEPENDENTS;
  return GXE_ST_GEOMETRY_CHECK_FAILED;
}

// SQL that gives 1 or 0. The catalogue tells it to everybody; to_regprocedure('schema.name()')
// fails for whoever has no right to look into the schema.
Text has_function(const char* schema, const char* name) {
  return format_wide(
      "SELECT COUNT(*) FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace n ON n.oid = "
      "p.pronamespace WHERE n.nspname = '%s' AND p.proname = '%s' AND p.pronargs = 0",
      schema, name);
}

// Whoever asks may be a superuser, with whose rights a function of any user would run. Only a
// superuser can have made one in C.
constexpr const WChar* kReleaseFunction =
    u"SELECT n.nspname::varchar(64) FROM pg_catalog.pg_proc p JOIN pg_catalog.pg_namespace n ON "
    u"n.oid = p.pronamespace JOIN pg_catalog.pg_language l ON l.oid = p.prolang WHERE p.proname = "
    u"'st_geometry_release' AND p.pronargs = 0 AND l.lanname = 'c' ORDER BY "
    u"pg_catalog.pg_function_is_visible(p.oid) DESC";

// The function that tells the release belongs to the type. Without the type it is made for this one
// question, and then dropped.
int32_t ask_geometry_release(Request& r, Text* release) {
  std::vector<Text> schemas;
  int32_t status = ask_texts(r, kReleaseFunction, &schemas);
  if (status) return status;
  if (!schemas.empty()) {
    NamePart schema(schemas[0]);
    schema.is_exact = true;
    const Text function = as_identifier(schema, kPostgresql) + u".ST_Geometry_Release()";
    return ask_text(r, (u"SELECT " + function + u"::varchar(64)").c_str(), release);
  }
  int64_t is_taken = 0;
  status = ask_number(r, has_function("public", "st_geometry_release"), &is_taken);
  if (!status && is_taken) status = GXE_NOT_ALLOWED;  // by somebody's own
  if (!status)
    status = run_statement(
        r,
        u"CREATE FUNCTION public.ST_Geometry_Release() RETURNS text AS 'st_geometry', "
        u"'ST_Geometry_Release' LANGUAGE 'c' IMMUTABLE STRICT");
  if (status) return status;
  status = ask_text(r, u"SELECT public.ST_Geometry_Release()::varchar(64)", release);
  const KeptError kept(r);
  run_statement(r, u"DROP FUNCTION public.ST_Geometry_Release()");
  return status;
}

int32_t check_geometry_library(Request& r, int32_t* state, Text* message) {
  Text release;
  const int32_t status = ask_geometry_release(r, &release);
  if (is_no_answer(status)) return status;
  if (status) {
    keep_error(&r.connection(), status);
    *state = state_of(r.connection().error);
    r.tell_anyway();
  } else if (release == kExpectedRelease) {
    *state = 0;
  } else {
    *state = GXE_ST_GEOMETRY_OTHER_RELEASE;
    *message = format_wide("st_geometry library release expected: %U, found: %U",
                           kExpectedRelease.data(), release.c_str());
  }
  return GXE_SUCCESS;
}

// --- ST_Pixgrid ---

// The function stays, as a part of the type that is being installed.
int32_t check_pixgrid_library(Request& r, int32_t* state, Text* message) {
  constexpr int64_t kExpectedVersion = 101000;
  int64_t is_there = 0, version = 0;
  // Before there is a store anybody may have made its schema, and put a function of his there. What
  // is made then is refused.
  int32_t status = ask_number(
      r,
      has_function("kob", "st_pixgrid_getversionlib") +
          u" AND p.prolang = (SELECT oid FROM pg_catalog.pg_language WHERE lanname = 'c')",
      &is_there);
  if (!status && !is_there) {
    status = run_statement(r,
                           u"CREATE FUNCTION kob.st_pixgrid_getVersionLib() RETURNS int AS "
                           u"'libst_pixgrid_pg', 'ST_Pixgrid_getVersionLib' LANGUAGE 'c' SECURITY "
                           u"INVOKER STABLE STRICT");
    if (status) *state = 1;
  }
  if (!status) {
    status = ask_number(r, u"SELECT kob.st_pixgrid_getVersionLib()", &version);
    if (!status) *state = version == kExpectedVersion ? 0 : 1;
  }
  if (is_no_answer(status)) return status;
  if (*state)
    *message =
        u"You must copy the latest ST_PIXGRID and dependent libraries to the PostgreSQL software "
        u"location. Refer to the Pelmar help topics for more details.\n";
  return GXE_SUCCESS;
}

// --- The function of applications ---

const char* type_of(const char* name) {
  constexpr std::pair<const char*, const char*> kNames[] = {{"st_geometry", "st_geometry"},
                                                            {"geometry", "geometry"},
                                                            {"pg_geometry", "geometry"},
                                                            {"geography", "geography"},
                                                            {"pg_geography", "geography"}};
  for (const auto& [accepted, type] : kNames)
    if (equal_ignoring_case(std::string_view(name), accepted)) return type;
  return nullptr;
}

int32_t is_installed(GX_CONNECTION* handle, const char* name, int32_t* answer) {
  return request(handle, [&](Request& r) {
    if (!name || !answer) return GXE_NULL_POINTER;
    DbmsInfo dbms;
    if (int32_t status = get_dbms(r, &dbms)) return status;
    if (dbms.id != kPostgresql)
      return dbms.id == kOracle ? GXE_NOT_IMPLEMENTED : GXE_DBMS_UNSUPPORTED;
    const char* type = type_of(name);
    if (!type) return GXE_INVALID_PARAMETER;
    *answer = 0;
    const int32_t status = find_type(r, type);
    *answer = !status;
    return status;
  });
}

}  // namespace

int32_t check_postgresql_types(Request& r, const DbmsInfo& dbms, int32_t option, bool wants_postgis,
                               int32_t* state, Text* message) {
  *state = -1;
  if (option == GX_SETUP_INSTALL_PIXGRID || option == GX_SETUP_UPGRADE_PIXGRID)
    return check_pixgrid_library(r, state, message);
  return wants_postgis || dbms.has_any({26, 27, 28, 38}) || installs_postgis()
             ? check_postgis(r, dbms, state, message)
             : check_geometry_library(r, state, message);
}

}  // namespace kob

using namespace kob;

int32_t GX_connection_is_storage_type_installedW(GX_CONNECTION* connection,
                                                 const char* geom_type_name,
                                                 int32_t* is_installed) {
  return TRACED(kob::is_installed(connection, geom_type_name, is_installed), ADR(connection),
                IN(geom_type_name), ADR(is_installed), OUT_AS(bool, is_installed));
}
