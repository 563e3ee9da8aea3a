// Nothing counts here: to do so would have everybody who changes a table wait for the others. The
// number is made of the places of the rows and of the transactions that have written them, which no
// change leaves as they are.
#include "own/session/catalogue.h"
#include "server/store/tables/change_counts.h"

namespace kob::store {

int32_t read_counts(Session& s, std::vector<ChangeCount>* counts) {
  std::string sql;
  {
    Statement table = s.database.prepare(
        "SELECT relname FROM pg_catalog.pg_class WHERE relkind = 'r' AND relnamespace = "
        "to_regnamespace('kob_store')");
    while (table.step()) {
      const std::string name = to_utf8(table.text(0));
      if (!is_counted(name)) continue;
      sql += (sql.empty() ? "" : " UNION ALL ") + ("SELECT '" + name) +
             "', CAST('1' + abs(coalesce(sum(pg_catalog.hashtextextended(ctid::text || xmin::text, "
             "'0')), '0')) % '4294967295' AS bigint) FROM " +
             name;
    }
  }
  Statement row = sql.empty() ? Statement() : s.database.prepare(sql);
  while (row.ok() && row.step())
    counts->push_back({row.text(0), static_cast<uint32_t>(row.number(1))});
  return s.database.has_failure() ? s.dbms_error() : GXE_SUCCESS;
}

}  // namespace kob::store
