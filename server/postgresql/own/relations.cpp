#include "own/relations.h"

#include "own/statement.h"
#include "own/table_path.h"

namespace kob::store {

Origin Relations::find(StatementCache& ask, Oid table, int place) {
  constexpr std::chrono::seconds kHolds(1);
  if (!table || place <= 0) return {};
  const auto now = std::chrono::steady_clock::now();
  auto known = known_.find(table);
  if (known == known_.end() || now - known->second.since > kHolds) {
    Relation found{{}, {}, now};
    Statement column(&ask,
                     "SELECT nspname, relname, attnum, attname FROM pg_catalog.pg_class c JOIN "
                     "pg_catalog.pg_namespace n ON n.oid = relnamespace JOIN "
                     "pg_catalog.pg_attribute ON attrelid = c.oid WHERE c.oid = ? AND attnum > 0");
    column.bind(1, int64_t{table});
    while (column.step()) {
      if (found.name.empty()) found.name = TablePath{column.text(0), column.text(1)}.name();
      found.columns.emplace(column.number(2), column.text(3));
    }
    known = known_.insert_or_assign(table, std::move(found)).first;
  }
  const auto column = known->second.columns.find(place);
  return column == known->second.columns.end() ? Origin()
                                               : Origin{known->second.name, column->second};
}

}  // namespace kob::store
