#include "client/table/table_owner.h"

#include "base/system/dbms.h"
#include "kob/connection_names.h"
#include "kob/privileges.h"

namespace kob {

int32_t find_owner(GX_CONNECTION* handle, int32_t dbms, const WChar* table, TextView written,
                   NamePart* owner) {
  if (!written.empty()) {
    *owner = NamePart(written, dbms);
    return GXE_SUCCESS;
  }
  WChar schema[130] = u"";
  // A table may lie in any schema of a search path. Old servers tell only the first one.
  int32_t status = dbms == kPostgresql || dbms == kSqlServer
                       ? GX_table_get_ownerW(handle, table, schema)
                       : GXE_RELEASE_UNSUPPORTED;
  const bool is_from_catalogue = !status;
  if (status == GXE_RELEASE_UNSUPPORTED) status = GX_connection_get_default_schemaW(handle, schema);
  *owner = NamePart(view(schema), dbms);
  owner->is_exact |= is_from_catalogue;
  return status;
}

}  // namespace kob
