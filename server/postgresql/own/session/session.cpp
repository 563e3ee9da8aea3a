#include "server/store/session/session.h"

#include "server/store/streams/cursor.h"

namespace kob::store {

int32_t status_of(const Failure& failure) {
  constexpr std::pair<std::string_view, int32_t> kKnown[] = {
      {"42P01", GXE_TABLE_NOT_FOUND},
      {"42P07", GXE_TABLE_EXISTS},
      {"42703", GXE_COLUMN_NOT_FOUND},
      {"42701", GXE_COLUMN_EXISTS},
      {"42704", GXE_OBJECT_NOT_FOUND},
      {"2BP01", GXE_OBJECT_HAS_DEPENDENTS},
      {"55P03", GXE_LOCK_CONFLICT},
      {"40001", GXE_DEADLOCK_VICTIM},
      {"40P01", GXE_DEADLOCK_VICTIM},
      {"42501", GXE_NO_PERMISSION},
      {"25006", GXE_READ_ONLY},
      {"53100", GXE_DATABASE_FULL},
      {"53300", GXE_TOO_MANY_CONNECTIONS},
      {"53200", GXE_OUT_OF_SERVER_MEMORY},
      // What the functions for states raise (states_tables.cpp).
      {"KB001", GXE_STATE_NOT_FOUND},
      {"KB002", GXE_STATE_IS_CLOSED},
      {"KB003", GXE_STREAM_HAS_NO_STATE},
      {"KB004", GXE_VERSION_NOT_FOUND},
      // And the triggers of tables with branches (branch_sql.cpp).
      {"KB005", GXE_NOT_ALLOWED},
      {"KB006", GXE_NO_BRANCH_SESSION},
      // And what decides about the rights of others (guards.cpp).
      {"KB007", GXE_TRANSACTION_IN_PROGRESS},
      // "Its owner must connect once", as he must to a store of an earlier format.
      {"KB008", GXE_RELEASE_UNSUPPORTED},
      {"KB009", GXE_RASTER_NOT_FOUND},        // for the row that names it (copied_images.cpp)
      {"KB012", GXE_NOT_ON_ARCHIVING_TABLE},  // which lacks entries (default_history.cpp)
      {"KB013", GXE_TABLE_NOT_REGISTERED},    // in the place of one that was (replaced_tables.h)
      {"KB014", GXE_SCHEMA_CHANGED},          // see VersionedTable::has_its_name()
      {kSeesFormerNames, GXE_TRANSACTION_IN_PROGRESS},
      {"22008", GXE_INVALID_DATE},    // that PostgreSQL doesn't have
      {"2200H", GXE_OVERFLOW_32BIT},  // a sequence of ids has come to its end
  };
  if (failure.number == kHalfCharacter) return GXE_CODEPAGE_CONVERSION;
  if (failure.number == kConnectionLost) return GXE_DBMS_UNREACHABLE;
  for (const auto& [state, status] : kKnown)
    if (failure.is(state)) return status;
  return GXE_DBMS_ERROR;
}

// All that looks into the session ends before its members do. What was not committed goes with the
// connection.
Session::~Session() {
  cursors.clear();
}

}  // namespace kob::store
