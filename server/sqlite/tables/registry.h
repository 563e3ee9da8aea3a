// Registered tables, which are rows of kob_registry, and the ids of their rows.
#ifndef KOB_SERVER_SQLITE_TABLES_REGISTRY_H_
#define KOB_SERVER_SQLITE_TABLES_REGISTRY_H_

#include "kob/column.h"
#include "server/sqlite/session/session.h"

namespace kob::sqlite {

// What the registration of a table says of the column with its row ids.
struct RowIdColumn {
  std::u16string table, name;
  int32_t registration_id = 0;
  int16_t type = GX_ROWID_NONE;

  bool is(std::u16string_view column) const;
  bool is_maintained() const { return type == GX_ROWID_ENGINE || type == GX_ROWID_ENGINE_64; }
};
// None, too, when nobody can know; then the session has an error.
RowIdColumn row_id_column(Session& s, std::u16string_view table);

// Before a table goes.
int32_t forget_registration(Session& s, std::u16string_view table);
// Before a commit: reserved ids that the client has not taken.
void give_back_row_ids(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_SERVER_SQLITE_TABLES_REGISTRY_H_
