// By what SQL finds the rows of a table or a view that a client knows by their ids.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_ROW_KEY_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_ROW_KEY_H_

#include "own/database/dialect.h"
#include "server/store/session/session.h"

namespace kob::store {

// Does PostgreSQL tell the rows of a table apart by a place, `ctid`? It is another one as soon as
// the row has changed. In a table of several parts each part has the same ones, and a view has
// none.
bool has_places(Session& s, std::u16string_view table);
// By which a statement finds the rows of each table or view again, also of one without ids. `name`
// is what it calls the table.
std::string place_of_rows(Session& s, std::u16string_view table, const std::string& name);
bool has_row_ids(Session& s, std::u16string_view table);
inline int32_t check_given_ids(Session&, std::u16string_view /* table */) {
  return GXE_SUCCESS;  // it has no others
}
inline std::string column_of_row_ids(Session& s, std::u16string_view table) {
  return row_id_of(s, table);
}
// The column of whole numbers in which no two rows are alike, or the name of none.
std::u16string single_key(Session& s, std::u16string_view table);
// The column of row_id_of(). GXE_NO_ROW_ID_OR_SHAPE for a view without registered ids, and
// GXE_INVALID_ROW_ID_COLUMN for a table without any.
int32_t find_row_key(Session& s, std::u16string_view table, std::string* column);

// A condition for a row of pg_attribute. A domain over whole numbers, or over another such domain,
// holds them, too.
inline constexpr char kHoldsWholeNumbers[] = R"(EXISTS (
    WITH RECURSIVE base (id) AS (SELECT atttypid UNION ALL
      SELECT typbasetype FROM base JOIN pg_catalog.pg_type ON oid = id WHERE typtype = 'd')
    SELECT 1 FROM base WHERE id IN ('20', '21', '23')))";

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_ROW_KEY_H_
