#include "server/store/tables/column_changes.h"

#include "own/database/columns.h"
#include "own/session/catalogue.h"
#include "own/tables/retyped_columns.h"
#include "own/tables/row_id_column.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/names.h"
#include "server/store/tables/column_details.h"
#include "server/store/tables/columns_of_table.h"

namespace kob::store {
namespace {

// Beyond 22, which is "data exception", PostgreSQL tells more than clients know.
int32_t status_of_values(Session& s, int32_t status) {
  if (!status || Failure{s.error_number, {}}.kind() != sqlstate("22")) return status;
  return s.error(GXE_INVALID_COLUMN_VALUE, s.error_number, s.error_message);
}

// Only `numeric` has digits, and rounds to them. Those of other numbers are a mere description,
// which stands where it moves nothing and goes along with the column: as the number of different
// values that PostgreSQL takes for granted when other tables inherit from this one. "10.2" are 10
// digits, 2 of them behind the point. Then comes the mark of the column (followed_columns.cpp).
std::string digits_sql(const std::string& name, const GX_COLUMN_DEF& column,
                       const std::string& mark = "") {
  constexpr int32_t kMost = 9999;
  const bool has_digits = holds_numbers(column.kob_type) && column.size > 0 &&
                          column.size <= kMost && column.decimal_digits >= 0 &&
                          column.decimal_digits <= kMost;
  const std::string digits =
      std::to_string(column.size) + "." + std::to_string(column.decimal_digits);
  return "ALTER COLUMN " + name +
         (has_digits || !mark.empty()
              ? " SET (n_distinct_inherited = " + (has_digits ? digits : "-0.1") + mark + ")"
              : " RESET (n_distinct_inherited)");
}

std::string mark_of(Session& s, std::u16string_view table, std::u16string_view column) {
  if (!has_catalogue(s)) return "";
  Statement row = ask_catalogue(
      s,
      "SELECT kob_store.kob_mark_of(attoptions) FROM pg_catalog.pg_attribute WHERE attrelid = "
      "to_regclass(?) AND attname = ?::text");
  row.bind(1, quoted_table(table)).bind(2, column);
  return row.step() ? to_utf8(row.text(0)) : "";
}

// Has the table numbers there with more digits behind the point, or has one of its versions or its
// past?
bool has_parts(Session& s, std::u16string_view table, const VersionedPtr& versions,
               const std::string& column, int32_t digits = 0) {
  const std::string rounded =
      digits ? "trunc(" + column + ", " + std::to_string(digits) + ")" : "trunc(" + column + ")";
  const ArchivedPtr archive = archived_table(s, table);
  const auto has = [&](const std::string& rows, const char* also = "") {
    return s.database
        .prepare("SELECT 1 FROM " + rows + " WHERE " + column + " <> " + rounded + also +
                 " LIMIT 1")
        .step();
  };
  return has(quoted_table(table)) || (versions && has(versions->changes(), " AND kob_gone = 0")) ||
         (archive && has(quoted_table(archive->history)));
}

// Without what tells one kind of texts from the other.
std::string type_without_mark(const GX_COLUMN_DEF& column) {
  const std::string declaration = declaration_of(column);
  return declaration.substr(0, declaration.find(" COMPRESSION"));
}

// Clients see such a column as one of 64-bit numbers, or as texts, which would lose what it is.
bool is_numeric(Session& s, std::u16string_view table, std::u16string_view column) {
  const auto declaration = declaration_in(s, table, column);
  return declaration && declaration->starts_with(u"numeric");
}
// With as many digits as clients have asked for. Above those of 64 bits they see texts from then
// on, where one more letter is the sign (type_of_numeric).
std::string numeric_of(const GX_COLUMN_DEF& column) {
  const auto with = [](int32_t size, int32_t digits) {
    return "numeric(" + std::to_string(size) + ", " + std::to_string(digits) + ")";
  };
  if (column.kob_type == GX_INT64_TYPE)
    return with(column.size > 0 ? column.size : kDigitsInInt64, 0);
  if (is_text(column.kob_type)) return with(std::max(column.size - 1, kDigitsInInt64 + 1), 0);
  return column.size > 0 ? with(column.size, column.decimal_digits) : "numeric";
}

// A domain says more of its values than their type, and another type would say it no more.
int32_t check_domain(Session& s, std::u16string_view table, std::u16string_view column) {
  Statement domain = s.database.prepare(
      "WITH RECURSIVE part AS (SELECT t.* FROM pg_catalog.pg_attribute JOIN pg_catalog.pg_type t "
      "ON t.oid = atttypid WHERE attrelid = to_regclass(?) AND attname = ?::text AND typtype = 'd' "
      "UNION ALL SELECT t.* FROM part JOIN pg_catalog.pg_type t ON t.oid = part.typbasetype WHERE "
      "t.typtype = 'd') SELECT typname FROM part WHERE typnotnull OR typdefault IS NOT NULL OR "
      "EXISTS (SELECT 1 FROM pg_catalog.pg_constraint WHERE contypid = part.oid)");
  if (!domain.bind(1, quoted_table(table)).bind(2, column).step())
    return domain.is_done() ? GXE_SUCCESS : s.dbms_error();
  return s.error(GXE_INVALID_COLUMN_TYPE, kMisuse,
                 u"column " + std::u16string(column) + u" would lose what the domain " +
                     domain.text(0) + u" says of its values: ALTER TABLE gives it another type");
}

}  // namespace

int32_t note_digits(Session& s, std::u16string_view table, std::span<const GX_COLUMN_DEF> columns) {
  std::string changes;
  for (const GX_COLUMN_DEF& column : columns)
    if (holds_numbers(column.kob_type) && column.size > 0)
      add_to(changes, digits_sql(quoted(new_column_name(table, view(column.column_name))), column));
  return changes.empty() ? GXE_SUCCESS
                         : s.run(("ALTER TABLE " + quoted_table(table) + " " + changes).c_str());
}

int32_t change_declaration(Session& s, std::u16string_view table, int place,
                           const GX_COLUMN_DEF& present, const GX_COLUMN_DEF& column) {
  const int32_t from = present.kob_type, to = column.kob_type;
  const bool can_become =
      from == to || ((holds_numbers(from) || is_text(from)) && (holds_numbers(to) || is_text(to)));
  if (!can_become) return GXE_INVALID_COLUMN_TYPE;
  const ColumnOfTable known = columns_of(s, table)[static_cast<size_t>(place)];
  // The ids of a table that grows need more room, and all of them have it then.
  const bool grows = holds_whole_numbers(from) && from != to && to == GX_INT64_TYPE;
  if (grows && (known.is_key || present.row_id_type != GX_ROWID_NONE))
    return mark_long_ids(s, table, known.name);
  if (known.is_key || known.is_computed) return GXE_INVALID_COLUMN_TYPE;
  const std::string name = quoted(known.name), type = type_without_mark(column);
  const VersionedPtr versions = versioned_table(s, table);
  const std::string alter = "ALTER COLUMN " + name;
  std::string changes = alter + (column.nulls_allowed ? " DROP" : " SET") + " NOT NULL";
  const bool has_other_type = type != type_without_mark(present),
             has_other_digits = (holds_numbers(from) || holds_numbers(to)) &&
                                (has_other_type || !has_same_digits(present, column));
  const bool stays_numeric =
      from == to && (has_other_digits || has_other_type) && is_numeric(s, table, known.name);
  if (stays_numeric || has_other_type)
    if (int32_t status = check_domain(s, table, known.name)) return status;
  if (stays_numeric) {
    if (holds_numbers(to) && has_parts(s, table, versions, name, column.decimal_digits))
      return GXE_INVALID_COLUMN_VALUE;
    add_to(changes, alter + " TYPE " + numeric_of(column));
  } else if (has_other_digits) {
    add_to(changes, digits_sql(name, column, mark_of(s, table, known.name)));
  }
  if (has_other_type && !stays_numeric) {
    // PostgreSQL would round them.
    if (holds_whole_numbers(to) && holds_numbers(from) && !holds_whole_numbers(from) &&
        has_parts(s, table, versions, name))
      return GXE_INVALID_COLUMN_VALUE;
    // Only texts need to be told what they become: else one that is too long would be cut.
    const std::string how =
        is_text(from) && holds_numbers(to) ? " USING " + name + "::" + type : "";
    add_to(changes, alter + " TYPE " + type + how);
    // Nor does a default become another one by itself.
    std::string value;
    if (int32_t status = holds_numbers(to) ? default_as_number(s, table, place, to, &value) : 0)
      return status;
    if (!value.empty())
      changes += ", " + alter + " DROP DEFAULT, " + alter + " SET DEFAULT " + value;
  }
  if ((from == GX_NSTRING_TYPE || to == GX_NSTRING_TYPE) && (from != to || has_other_type))
    add_to(changes, alter + " SET COMPRESSION " + (to == GX_NSTRING_TYPE ? "pglz" : "default"));
  int32_t status = retype(s, "ALTER TABLE " + quoted_table(table) + " " + changes);
  // What versions and branches have in the column has to fit it as the rows of the table do.
  if (!status && versions)
    status = s.run(
        ("SELECT kob_follow_columns(" + std::to_string(versions->registration) + ")").c_str());
  if (!status) status = follow_archives(s);
  return status_of_values(s, status);
}

int32_t add_declared(Session& s, std::u16string_view table, std::u16string_view column,
                     const std::string& declaration) {
  const std::string sql =
      "ALTER TABLE " + quoted_table(table) + " ADD COLUMN " + quoted(column) + " " + declaration;
  return status_of_values(s, s.run(sql.c_str()));
}

int32_t add_uuids(Session& s, std::u16string_view table, std::u16string_view column) {
  const int32_t status = add_declared(s, table, column, "uuid NOT NULL DEFAULT gen_random_uuid()");
  return status ? status : follow_archives(s);
}

// Under a name that PostgreSQL gives it.
int32_t make_unique(Session& s, std::u16string_view table, std::u16string_view column) {
  return s.run(
      ("CREATE UNIQUE INDEX ON " + quoted_table(table) + " (" + quoted(column) + ")").c_str());
}

int32_t end_unique(Session& s, std::u16string_view table, std::u16string_view column) {
  std::string drops;
  Statement index = s.database.prepare(
      "SELECT conname, nspname, relname, indisprimary FROM pg_catalog.pg_index JOIN "
      "pg_catalog.pg_class c ON c.oid = indexrelid JOIN pg_catalog.pg_namespace n ON n.oid = "
      "relnamespace JOIN pg_catalog.pg_attribute ON attrelid = indrelid AND attnum = indkey[0] "
      "LEFT JOIN pg_catalog.pg_constraint ON conindid = indexrelid AND contype IN ('u', 'p') WHERE "
      "indrelid = to_regclass(?) AND attname = ?::text AND indisunique AND indnkeyatts = 1");
  index.bind(1, quoted_table(table)).bind(2, column);
  while (index.step()) {
    if (index.number(3)) return GXE_DBMS_UNSUPPORTED;
    drops += index.is_null(0) ? "DROP INDEX " + TablePath{index.text(1), index.text(2)}.sql() + ";"
                              : "ALTER TABLE " + quoted_table(table) + " DROP CONSTRAINT " +
                                    quoted(index.text(0)) + ";";
  }
  const int32_t status = s.run(drops.c_str());
  const bool is_needed = status && s.error_number == sqlstate("2BP01");
  return is_needed ? s.error(GXE_DEPENDENT_OBJECTS, s.error_number, s.error_message) : status;
}

int32_t change_default(Session& s, std::u16string_view table, const GX_COLUMN_METADATA& column) {
  std::string value;
  if (int32_t status = default_sql(s, column, &value)) return status;
  const std::string sql = "ALTER TABLE " + quoted_table(table) + " ALTER COLUMN " +
                          quoted(view(column.column_name)) +
                          (value.empty() ? " DROP DEFAULT" : " SET" + value);
  const int32_t status = status_of_values(s, s.run(sql.c_str()));
  return status ? status : follow_versioned_tables(s);
}

}  // namespace kob::store
