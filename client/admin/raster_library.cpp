/*
 * Decides whether a set-up on SQL Server can use the ST_Pixgrid library, asking only when
 * INSTALL_ST_PIXGRID is set in the environment. The questions run from the server's version and
 * edition to its assemblies, its host and the type itself, and stop as soon as one settles the
 * matter. The result starts out as usable, so an early success means that nothing stands in the
 * way.
 */
#include "client/admin/raster_library.h"

#include <cstdio>

#include "base/system/dbms.h"
#include "base/system/environment.h"
#include "base/system/host.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/admin/setup_questions.h"
#include "kob/connection_names.h"

namespace kob {
namespace {

constexpr WChar kMissing[] =
    u"ST_Pixgrid type library not found or out of date. \n"
    u"Please consult Gavrik for SqlServer Installation Guide for setup procedure.";

// Servers tell their NetBIOS name, which ends at the first dot and has 15 characters at most.
bool is_own_host(TextView server) {
  // Without a dot find gives npos, and the limit of 15 applies. A host
  // "mapserver-production.example.org" is compared as "mapserver-produ".
  constexpr size_t kLongest = 15;
  const Text own = widen(host::name()).value_or(u"");
  return equal_ignoring_case(TextView(own).substr(0, std::min(own.find(u'.'), kLongest)), server);
}

// The type and its functions must be of a release that this library knows.
int32_t check_release(Request& r, bool* is_usable) {
  Text administrator, version;
  if (int32_t status = ask_name(r, GX_connection_get_kobdba_nameW, &administrator)) return status;
  const Text owner = as_identifier(NamePart(administrator), kSqlServer);
  const Text type = u"SELECT " + owner + u".ST_Pixgrid::getVersion()";
  if (int32_t status = ask_text(r, type.c_str(), &version)) return status;
  int major = 0, minor = 0, fix = 0;
  const std::string text = narrow(version).value_or("");
  // All three numbers must be read: "1.0.0" passes, while "1.0" yields only two and counts as no
  // version. An unsuitable version is an answer and not a failure, hence the success below.
  const bool is_version = std::sscanf(text.c_str(), "%d.%d.%d", &major, &minor, &fix) == 3;
  *is_usable = is_version && major == 1 && minor == 0 && fix == 0;
  if (!*is_usable) return GXE_SUCCESS;
  int64_t functions = 0;
  // The count starts at 0, below the threshold.
  const int32_t status =
      ask_number(r, u"SELECT " + owner + u".ST_PIXGRID_UTIL_getVersion()", &functions);
  *is_usable = functions >= 1000;
  return status;
}

int32_t ask_library(Request& r, RasterLibrary* library) {
  constexpr int32_t kFirstWithTypes = 10;
  constexpr int64_t kExpress = 4;
  int32_t version = 0;
  if (int32_t status = ask_sql_server_version(r, &version)) return status;
  if (version < kFirstWithTypes) return GXE_SUCCESS;
  int64_t edition = 0, assemblies = 0, types = 0;
  if (int32_t status =
          ask_number(r, u"SELECT CONVERT(INTEGER,SERVERPROPERTY('EngineEdition'))", &edition))
    return status;
  if (edition == kExpress) return GXE_SUCCESS;
  if (int32_t status = ask_number(
          r, u"select COUNT(*) from sys.assemblies where name = 'ovra_raster'", &assemblies))
    return status;
  Text server;
  if (int32_t status =
          ask_text(r, u"SELECT CONVERT(VARCHAR(128),SERVERPROPERTY('ComputerNamePhysicalNetBIOS'))",
                   &server))
    return status;
  // On the server's own machine a missing assembly doesn't make the library unusable; it only
  // means that a sysadmin has to install it.
  if (is_own_host(server)) {
    library->needs_sysadmin = assemblies == 0;
    return GXE_SUCCESS;
  }
  if (int32_t status =
          ask_number(r, u"select COUNT(*) from sys.types where name = 'ST_Pixgrid'", &types))
    return status;
  // An existing type is judged by its release. Without one, a registered assembly is enough.
  if (types) return check_release(r, &library->is_usable);
  library->is_usable = assemblies != 0;
  return GXE_SUCCESS;
}

}  // namespace

RasterLibrary check_raster_library(Request& r, Text* message) {
  RasterLibrary library;
  if (!GXS_getenv("INSTALL_ST_PIXGRID")) return library;
  library.status = ask_library(r, &library);
  // A failed question may leave is_usable at its initial true, so the status has to be counted in
  // here.
  library.is_usable = library.is_usable && library.status == GXE_SUCCESS;
  if (!library.is_usable) *message = kMissing;
  return library;
}

}  // namespace kob
