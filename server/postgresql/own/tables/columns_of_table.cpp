#include "server/store/tables/columns_of_table.h"

#include "own/layers/shape_extras.h"
#include "own/session/names_of_session.h"

namespace kob::store {

// What shapes have besides comes last, as in a result.
std::vector<ColumnOfTable> columns_of(Session& s, std::u16string_view table) {
  std::vector<ColumnOfTable> columns;
  Statement row = s.database.prepare(
      std::string("SELECT attname, attnum = ANY (coalesce((SELECT indkey::int2[] FROM "
                  "pg_catalog.pg_index WHERE indrelid = attrelid AND indisprimary), "
                  "'{}'::int2[])), attgenerated <> '', attnotnull FROM pg_catalog.pg_attribute a "
                  "WHERE attrelid = to_regclass(?) AND attnum > 0 AND NOT attisdropped ORDER BY ") +
      is_of_extras_sql(s) + ", attnum");
  row.bind(1, quoted_table(table));
  while (row.step())
    columns.push_back({row.text(0), row.number(1) != 0, row.number(2) != 0, row.number(3) != 0});
  return columns;
}

std::vector<std::u16string> names_of_columns(Session& s, std::u16string_view table) {
  const int64_t changes = changes_of(s, table);
  return s.database.columns.get(s.database.backend(), std::u16string(table), changes, [&] {
    std::vector<std::u16string> names;
    Statement row = s.database.prepare(
        "SELECT CASE WHEN attisdropped THEN '' ELSE attname::text END FROM pg_catalog.pg_attribute "
        "WHERE attrelid = to_regclass(?) AND attnum > 0 ORDER BY attnum");
    for (row.bind(1, quoted_table(table)); row.step();) names.push_back(row.text(0));
    return names;
  });
}

std::optional<std::u16string> declaration_in(Session& s, std::u16string_view table,
                                             std::u16string_view column) {
  // Without such a column, a name that is also the table's would mean its whole rows.
  Statement there = s.database.prepare(
      "SELECT 1 FROM pg_catalog.pg_attribute WHERE attrelid = to_regclass(?) AND attname = "
      "?::text");
  if (!there.bind(1, quoted_table(table)).bind(2, column).step()) return std::nullopt;
  there.reset();
  const Statement row =
      s.database.prepare("SELECT " + quoted(column) + " FROM " + quoted_table(table));
  if (!row.ok()) return std::nullopt;
  return from_utf8(row.declaration(0));
}

}  // namespace kob::store
