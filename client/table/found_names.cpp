/*
 * Turns the names a caller wrote into names for SQL. find_names() first copies them as written,
 * and that is the result for any DBMS but PostgreSQL and for names without capitals, at no cost of
 * a request. Otherwise one fetch of the table's metadata gives the table's own name and the
 * columns among which find_column() looks. find_table() is the same with no columns.
 */
#include "client/table/found_names.h"

#include <algorithm>
#include <memory>

#include "base/system/dbms.h"
#include "base/system/folded_name.h"
#include "base/system/names.h"
#include "client/stream/sql_question.h"
#include "kob/table_metadata.h"

namespace kob {
namespace {

bool has_capitals(TextView name) {
  return folded(name) != name;
}

// As the catalogue has it, in quotes.
Text find_column(const GX_TABLE_METADATA& table, TextView written) {
  const NamePart part(written);
  if (part.is_exact || !has_capitals(written) || !table.columns) return Text(written);
  const auto is_there = [&](TextView name) {
    return std::any_of(table.columns, table.columns + table.num_columns,
                       [name](const auto& column) { return view(column.column_name) == name; });
  };
  // The order matters where a table has both Ab and ab: Ab then means the first. With ab alone,
  // the second round finds it.
  for (const Text& name : {part.letters, folded(part.letters)}) {
    NamePart found;
    found.letters = name;
    found.is_exact = true;
    if (is_there(name)) return as_identifier(found, kPostgresql);
  }
  return Text(written);
}

}  // namespace

int32_t find_names(GX_CONNECTION* handle, int32_t dbms, TextView table,
                   const std::vector<TextView>& columns, FoundNames* names) {
  names->table = table;
  names->columns.assign(columns.begin(), columns.end());
  if (dbms != kPostgresql) return GXE_SUCCESS;
  int32_t status = check_identifiers(table, dbms);
  // The first failure is kept, as later columns are checked only while the status is still zero.
  for (const TextView column : columns)
    if (!status) status = check_identifiers(column, dbms);
  if (status || !(has_capitals(table) || std::ranges::any_of(columns, has_capitals))) return status;
  GX_TABLE_METADATA* made = nullptr;
  if ((status = GX_table_metadata_create(&made))) return status;
  const std::unique_ptr<GX_TABLE_METADATA, decltype(&GX_table_metadata_free)> found(
      made, GX_table_metadata_free);
  WChar name[kMaxTableName + 1] = u"";
  status = GX_table_metadata_getW(handle, names->table.c_str(), GX_TABLE_METADATA_COLUMNS, made);
  if (!status) status = GX_table_metadata_get_nameW(made, name);
  // Of a table that isn't there the DBMS says so itself.
  if (status) return is_no_answer(status) ? status : GXE_SUCCESS;
  names->table = name;
  // The table's name is replaced before the columns, but both come from the same metadata, so they
  // belong to one table.
  for (Text& column : names->columns) column = find_column(*made, column);
  return GXE_SUCCESS;
}

int32_t find_table(GX_CONNECTION* handle, int32_t dbms, TextView table, Text* name) {
  FoundNames names;
  const int32_t status = find_names(handle, dbms, table, {}, &names);
  *name = names.table;
  return status;
}

}  // namespace kob
