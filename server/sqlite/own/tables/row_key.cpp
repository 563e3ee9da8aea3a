#include "own/tables/row_key.h"

#include "own/tables/row_id_column.h"

namespace kob::store {
namespace {

// SQLite knows no columns of views here, and asks no file.
bool is_table(const Session& s, std::u16string_view name) {
  return sqlite3_table_column_metadata(s.database.get(), nullptr, to_utf8(name).c_str(), "rowid",
                                       nullptr, nullptr, nullptr, nullptr, nullptr) == SQLITE_OK;
}

bool is_view(Session& s, std::u16string_view name) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM (SELECT type, name FROM main.sqlite_schema UNION ALL SELECT type, name FROM "
      "temp.sqlite_schema) WHERE type = 'view' AND name = ? COLLATE NOCASE");
  return row.bind(1, name).step();
}

}  // namespace

int32_t find_row_key(Session& s, std::u16string_view table, std::string* column) {
  const RowIdColumn ids = row_id_column(s, table);
  if (s.has_failed) return s.error_status;
  *column = ids.type == GX_ROWID_NONE ? "rowid" : quoted(ids.name);
  if (ids.type != GX_ROWID_NONE || is_table(s, table) || !is_view(s, table)) return GXE_SUCCESS;
  return s.error(GXE_NO_ROW_ID_OR_SHAPE, SQLITE_ERROR,
                 u"the view " + std::u16string(table) + u" has no registered row ids");
}

}  // namespace kob::store
