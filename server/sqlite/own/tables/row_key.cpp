#include "own/tables/row_key.h"

#include "own/tables/row_id_column.h"
#include "server/store/database/columns.h"
#include "server/store/database/numbers.h"
#include "server/store/database/texts.h"
#include "server/store/session/catalogue.h"

namespace kob::store {
namespace {

// Under which SQLite has the ids of rows: a column may have one of these names, too. Nothing for a
// view and a table WITHOUT ROWID. SQLite knows no columns of views here, and asks no file.
const char* name_of_rowid(const Session& s, std::u16string_view table) {
  for (const char* name : {"rowid", "_rowid_", "oid"}) {
    const char* type = nullptr;
    int is_key = 0;
    if (sqlite3_table_column_metadata(s.database.get(), nullptr, to_utf8(table).c_str(), name,
                                      &type, nullptr, nullptr, &is_key, nullptr) == SQLITE_OK &&
        is_key && type && is_same_word(type, "INTEGER"))
      return name;
  }
  return nullptr;
}

bool is_there(Session& s, std::u16string_view name) {
  Statement row = s.database.prepare(
      "SELECT 1 FROM (SELECT type, name FROM main.sqlite_schema UNION ALL SELECT type, name FROM "
      "temp.sqlite_schema) WHERE type IN ('table', 'view') AND name = ? COLLATE NOCASE");
  return row.bind(1, name).step();
}

}  // namespace

std::string row_id_of(Session& s, std::u16string_view table) {
  if (const char* name = name_of_rowid(s, table)) return name;
  const RowIdColumn ids = row_id_column(s, table);
  return ids.type == GX_ROWID_NONE ? "rowid" : quoted(ids.name);
}
std::string column_of_row_ids(Session& s, std::u16string_view table) {
  const std::string id = row_id_of(s, table);
  const Statement row = s.database.prepare("SELECT " + id + " FROM " + quoted(table));
  const Origin origin = row.ok() ? row.origin(0) : Origin{};
  return origin && is_same_name(origin.table, table) ? quoted(origin.column) : id;
}
bool has_row_ids(Session& s, std::u16string_view table) {
  return name_of_rowid(s, table) || row_id_column(s, table).type != GX_ROWID_NONE;
}

// The primary key, or else the oldest unique index that has one column without NULL. Nothing where
// none of them holds whole numbers. PostgreSQL's single_key() chooses in the same way.
static std::u16string key_of_numbers(Session& s, std::u16string_view table) {
  Statement key = s.database.prepare(
      "SELECT name, type FROM pragma_table_info(?1) WHERE pk AND (SELECT count(*) FROM "
      "pragma_table_info(?1) WHERE pk) = 1 UNION ALL SELECT * FROM (SELECT c.name, type FROM "
      "pragma_index_list(?1) AS i, pragma_index_info(i.name) AS k JOIN pragma_table_info(?1) AS c "
      "USING (cid) WHERE \"unique\" AND NOT partial AND \"notnull\" AND (SELECT count(*) FROM "
      "pragma_index_info(i.name)) = 1 ORDER BY i.seq DESC)");
  for (key.bind(1, table); key.step();)
    if (holds_whole_numbers(type_of(std::string(key.bytes(1))).kob_type)) return key.text(0);
  return {};
}

int32_t check_given_ids(Session& s, std::u16string_view table) {
  const RowIdColumn ids = row_id_column(s, table);
  std::u16string key = ids.name;
  const bool has_ids = s.keys_with_ids.get(s, table, [&] {
    if (ids.type == GX_ROWID_NONE) key = key_of_numbers(s, table);
    s.database.notice_changed_tables();  // a statement from before would tell another column
    return key.empty() || is_same_quoted(column_of_row_ids(s, table), quoted(key));
  });
  if (has_ids) return why_not_found(s, GXE_SUCCESS);
  return s.error(GXE_INVALID_ROW_ID_COLUMN, SQLITE_ERROR,
                 u"the key of " + std::u16string(table) +
                     u" is not what SQLite finds its rows by: register the table with this column "
                     u"as that of its row ids");
}

int32_t find_row_key(Session& s, std::u16string_view table, std::string* column) {
  const RowIdColumn ids = row_id_column(s, table);
  if (s.has_failed) return s.error_status;
  if (ids.type != GX_ROWID_NONE) {
    *column = quoted(ids.name);
    return GXE_SUCCESS;
  }
  const char* const rowid = name_of_rowid(s, table);
  *column = rowid ? rowid : "rowid";
  if (rowid || !is_there(s, table)) return GXE_SUCCESS;
  return s.error(GXE_NO_ROW_ID_OR_SHAPE, SQLITE_ERROR,
                 std::u16string(table) + u" has no registered row ids");
}

}  // namespace kob::store
