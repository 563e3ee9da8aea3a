// By what SQL finds the rows of a table or a view that a client knows by their ids.
#ifndef KOB_SERVER_POSTGRESQL_OWN_ROW_KEY_H_
#define KOB_SERVER_POSTGRESQL_OWN_ROW_KEY_H_

#include "server/store/session/session.h"

namespace kob::store {

// By which a statement finds the rows of each table again, also of one without ids. It is another
// one as soon as the row has changed.
inline constexpr char kPlaceOfRows[] = "ctid";
bool has_row_ids(Session& s, std::u16string_view table);
// The column of row_id_of(). GXE_NO_ROW_ID_OR_SHAPE for a view without registered ids, and
// GXE_INVALID_ROW_ID_COLUMN for a table without any.
int32_t find_row_key(Session& s, std::u16string_view table, std::string* column);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_ROW_KEY_H_
