// What the registration of a table says of the ids of its rows.
#ifndef KOB_SERVER_STORE_TABLES_REGISTERED_IDS_H_
#define KOB_SERVER_STORE_TABLES_REGISTERED_IDS_H_

#include "kob/column.h"
#include "server/store/session/session.h"

namespace kob::store {

struct RowIdColumn {
  std::u16string table, name;
  int32_t registration_id = 0;
  int16_t type = GX_ROWID_NONE;
  bool shows_others = false;  // so that the tables behind it give the ids

  bool is(std::u16string_view column) const;
  bool is_maintained() const {
    return (type == GX_ROWID_ENGINE || type == GX_ROWID_ENGINE_64) && !shows_others;
  }
};
// None, too, where another program has dropped the column, and when nobody can know; then the
// session has an error.
RowIdColumn row_id_column(Session& s, std::u16string_view table);

// Of ids that were reserved: the first that nobody has, and the last before the next one that
// somebody has. SQL may have given any of them to a row since then.
struct FreeIds {
  int64_t first, last;
};
FreeIds free_ids(Session& s, const std::u16string& table, const ReservedIds& ids);

// The table of a registration, or nothing.
std::u16string registered_table(Session& s, int32_t registration_id);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_TABLES_REGISTERED_IDS_H_
