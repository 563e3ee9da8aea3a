// The library of shapes that Oracle loads, registered there as ST_PLEXFORM.
#include "base/system/format.h"
#include "base/system/host.h"
#include "client/admin/type_libraries.h"
#include "client/table/column_parts.h"

namespace kob {
namespace {

// What tells the release of the library where the engine's own package is missing.
constexpr const WChar* kMakeFunctions[] = {
    u"CREATE OR REPLACE Function KOB.getLibraryVersion (component in binary_integer) return number "
    u"AS language C library  st_plexform name \"getVersion\" WITH CONTEXT parameters "
    u"(CONTEXT,component int,return indicator);",
    u"CREATE OR REPLACE Function KOB.checkLibraryVersion return varchar2 is major integer; minor "
    u"integer; bugfix integer; libMajor integer := 1; libMinor integer := 0; libBug integer := 0; "
    u"compatible integer := 1; Begin major := KOB.getLibraryVersion (0); minor := "
    u"KOB.getLibraryVersion (1); bugfix := KOB.getLibraryVersion (2); if major < libMajor then "
    u"compatible := 0; elsif minor < libMinor then compatible := 0; elsif bugfix < libBug then "
    u"compatible := 0; end if; if compatible > 0 then return 'Current St_Geometry library version "
    u"is Compatible';else return 'Incompatible. ' || 'Current St_Geometry library version is '|| "
    u"major||'.'||minor||'.'||bugfix ||', '|| libMajor || '.' || libMinor || '.' || libBug ||' or "
    u"higher required.';end if; End checkLibraryVersion;"};

// What the library says of itself. With the package the functions are not needed, whatever becomes
// of the question.
int32_t ask_library(Request& r, Text* answer) {
  constexpr WChar kOfPackage[] = u"SELECT KOB.ST_GEOM_UTIL.CHECKLIBRARYVERSION FROM DUAL";
  const int32_t status = try_to_prepare(r, kOfPackage);
  if (is_no_answer(status)) return status;
  if (!status) return ask_text(r, kOfPackage, answer);
  for (const WChar* statement : kMakeFunctions)
    if (int32_t failed = run_statement(r, statement)) return failed;
  return ask_text(r, u"SELECT KOB.CHECKLIBRARYVERSION FROM DUAL", answer);
}

// Why nobody could say anything.
Text advice(const Text& path) {
  constexpr char kUnknown[] = "Unable to determine current version of ST_PLEXFORM. ";
  if (path.empty())
    return format_wide(
        "%sThe latest ST_GEOMETRY and dependent libraries need to be copied to the correct "
        "software location. Refer to the Pelmar help topics for more details.\n",
        kUnknown);
  // A host that installs knows the path by itself.
  const Text place = GXS_get_is_running_vyx_installation_function()
                         ? Text()
                         : format_wide(", which is set to \"%U\"", path.c_str());
  return format_wide(
      "%sPlease check the ST_Geometry shape library path on the Oracle server%U. Refer to the "
      "Pelmar help topics for more details.\n",
      kUnknown, place.c_str());
}

}  // namespace

int32_t check_oracle_library(Request& r, const DbmsInfo& dbms, int32_t* state, Text* message) {
  *state = 0;
  if (dbms.has_any({33, 34, 37})) return GXE_SUCCESS;  // needs no library
  Text answer;
  int32_t status = ask_library(r, &answer);
  if (is_no_answer(status)) return status;
  if (!status) {
    *state = answer.find(u"Incompatible") != Text::npos;
    if (*state) *message = answer;
    return GXE_SUCCESS;
  }
  const KeptError kept(r);
  Text path;
  status = ask_text(r, u"SELECT FILE_SPEC FROM USER_LIBRARIES WHERE LIBRARY_NAME = 'ST_PLEXFORM'",
                    &path);
  if (is_no_answer(status)) return status;
  *state = 1;
  *message = advice(path);
  return GXE_SUCCESS;
}

}  // namespace kob
