// How the server calls a table: "schema.table", each part with quotes only where its letters need
// them. So a table has one name, whoever asks and whatever his search path is.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_TABLE_PATH_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_TABLE_PATH_H_

#include <string>
#include <string_view>

namespace kob::store {

// The letters of both parts. The schema is empty where a name has none.
struct TablePath {
  std::u16string schema, table;

  std::u16string name() const;
  // As SQL takes it, whatever it holds.
  std::string sql() const;

  bool operator==(const TablePath&) const = default;
};
// PostgreSQL cuts a longer name without a word, and takes whatever is called by the rest.
bool is_too_long(std::u16string_view letters);

// Takes a name apart. Letters without quotes are folded, as SQL does it, unless they are kept.
enum class Capitals { kFolded, kKept };
TablePath path_of(std::u16string_view name, Capitals capitals = Capitals::kFolded);
// One part of a name, without its quotes.
std::u16string letters_of_part(std::u16string_view part, Capitals capitals = Capitals::kFolded);

// The same name in SQL, of a row of pg_class with that of pg_namespace.
inline constexpr char kTableNameSql[] =
    "(CASE WHEN nspname ~ '^[a-z_][a-z0-9_$]*$' THEN nspname::text ELSE '\"' || replace(nspname, "
    "'\"', '\"\"') || '\"' END || '.' || CASE WHEN relname ~ '^[a-z_][a-z0-9_$]*$' THEN "
    "relname::text ELSE '\"' || replace(relname, '\"', '\"\"') || '\"' END)";

// How a table is, of its row `c` of pg_class: another text whenever it, a column or an index was
// made, changed or dropped.
inline constexpr char kTableStampSql[] =
    "concat_ws(' ', c.oid, c.xmin, ARRAY(SELECT xmin FROM pg_catalog.pg_attribute WHERE attrelid = "
    "c.oid AND attnum > 0), ARRAY(SELECT xmin FROM pg_catalog.pg_index WHERE indrelid = c.oid))";
// The same as a condition for its four parts, which takes half the time.
inline constexpr char kHasTableStampSql[] =
    "c.oid = ?::oid AND c.xmin = ?::xid AND ARRAY(SELECT xmin FROM pg_catalog.pg_attribute WHERE "
    "attrelid = c.oid AND attnum > 0)::text = ? AND ARRAY(SELECT xmin FROM pg_catalog.pg_index "
    "WHERE indrelid = c.oid)::text = ?";

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_TABLE_PATH_H_
