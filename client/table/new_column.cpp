#include "client/table/new_column.h"

#include "base/system/dbms.h"
#include "kob/table.h"

namespace kob {
namespace {

constexpr int32_t kTypesOfServer = 90000;

int32_t allow(bool allowed) {
  return allowed ? GXE_SUCCESS : GXE_RELEASE_UNSUPPORTED;
}

}  // namespace

bool has_new_types(const Request& r, int32_t dbms) {
  constexpr int32_t kNewTypes = 109254;
  return dbms == kSqlite || r.connection().instance_release.release >= kNewTypes;
}

int32_t check_half_date(const Request& r, int32_t dbms) {
  return dbms == kOracle ? GXE_INVALID_COLUMN_TYPE : allow(has_new_types(r, dbms));
}

int32_t check_new_type(const Request& r, int32_t dbms, const GX_COLUMN_DEF& column) {
  constexpr int32_t kShapeTypes = 3020;
  switch (column.kob_type) {
    case GX_INT16_TYPE:
    case GX_INT32_TYPE:
    case GX_FLOAT32_TYPE:
    case GX_FLOAT64_TYPE:
    case GX_STRING_TYPE:
    case GX_BLOB_TYPE:
      return GXE_SUCCESS;
    case GX_DATE_TYPE:
      return column.size == GX_SIZE_DATE_ONLY || column.size == GX_SIZE_TIME_ONLY
                 ? check_half_date(r, dbms)
                 : GXE_SUCCESS;
    case GX_XML_TYPE:
    case GX_UUID_TYPE:
    case GX_CLOB_TYPE:
    case GX_NSTRING_TYPE:
    case GX_NCLOB_TYPE:
      return r.needs(kTypesOfServer);
    case GX_INT64_TYPE:
      return allow(has_new_types(r, dbms) && !r.needs(kTypesOfServer));
    case GX_TIMESTAMP_TZ:
      return allow(has_new_types(r, dbms));
    default:  // a shape is created by its subtype
      return column.kob_type >= GX_POINT_TYPE && column.kob_type <= GX_GEOMETRY_TYPE &&
                     !r.needs(kShapeTypes)
                 ? GXE_SUCCESS
                 : GXE_INVALID_COLUMN_TYPE;
  }
}

int32_t refuse_column(const Request& r, const GX_COLUMN_DEF& column, int32_t status, TextView why) {
  GX_ERROR& error = r.connection().error;
  error.kob_error = status;
  const Text name(view(column.column_name));
  put(error.err_msg2, name.empty() ? Text(why) : name + u": " + Text(why));
  return status;
}

}  // namespace kob
