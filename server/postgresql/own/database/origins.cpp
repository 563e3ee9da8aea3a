/*
 * Turns a table's oid and a column's place into names and marks. One query fetches all columns of
 * a table, and known_ keeps them for later calls. A table that is not in seen_ for the present
 * look is forgotten first and asked for again.
 */
#include "own/database/origins.h"

#include <utility>

#include "own/database/statement.h"
#include "own/database/table_path.h"

namespace kob::store {

void Origins::note_look(int64_t look, Oid table) {
  if (std::exchange(look_, look) != look) seen_.clear();
  seen_.insert(table);
}

Origin Origins::find(StatementCache& ask, Oid table, int place) {
  // PostgreSQL gives 0 as the table of a computed column, and its system columns have negative
  // places.
  if (!table || place <= 0) return {};
  const Surroundings& around = ask.around();
  // A client's own statement names tables that nobody has looked at.
  if (look_ != around.looks.number() || !seen_.contains(table)) forget(table);
  // Comes after the check above, so that the table's other columns are found without another query
  // in this look.
  note_look(around.looks.number(), table);
  const auto known = known_.get(around.backend, table, around.changes_of_tables, [&] {
    auto found = std::make_shared<Relation>();
    // The marks are read from settings of the column: pglz compression means has_nstrings, and
    // "n_distinct_inherited=10.2" means 10 digits, 2 of them decimal. Without such a setting both
    // are 0.
    Statement column(
        &ask,
        "SELECT nspname, relname, attnum, attname, attcompression = 'p', "
        "coalesce(digits[1]::int, 0), coalesce(digits[2]::int, 0), relkind IN ('r', "
        "'p', 'm') AND NOT relrowsecurity FROM pg_catalog.pg_class c JOIN "
        "pg_catalog.pg_namespace n ON n.oid = relnamespace JOIN "
        "pg_catalog.pg_attribute ON attrelid = c.oid LEFT JOIN LATERAL "
        "regexp_match(array_to_string(attoptions, ','), "
        "'n_distinct_inherited=([0-9]{1,4})[.]([0-9]{1,4})([0-9]{20})?(,|$)') AS digits ON true "
        "WHERE c.oid = ? AND attnum > 0",
        {});
    column.bind(1, int64_t{table});
    while (column.step()) {
      if (found->name.empty()) found->name = TablePath{column.text(0), column.text(1)}.name();
      found->is_stored = column.number(7) != 0;
      found->columns[column.number(2)] = {
          column.text(3),
          {column.number(4) != 0, static_cast<int32_t>(column.number(5)),
           static_cast<int16_t>(column.number(6))}};
    }
    return found;
  });
  const auto column = known->columns.find(place);
  if (column == known->columns.end()) return {};
  return {known->name, column->second.name, column->second.marks, known->is_stored};
}

}  // namespace kob::store
