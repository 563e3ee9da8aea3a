#include "server/store/tables/drop_column.h"

#include "own/layers/shape_extras.h"
#include "own/tables/row_id_column.h"
#include "own/versions/versioned_tables.h"

namespace kob::store {

int32_t drop_bare_column(Session& s, std::u16string_view table, std::u16string_view column) {
  if (row_id_column(s, table).is(column))
    return s.error(GXE_OBJECT_HAS_DEPENDENTS, kMisuse,
                   u"column " + std::u16string(column) + u" has the registered row ids of " +
                       std::u16string(table));
  if (versioned_table(s, table)) return GXE_NOT_ON_MULTIVERSION;  // states may have values there
  return s.run(("ALTER TABLE " + quoted_table(table) + " DROP COLUMN " + quoted(column) +
                drop_extras_sql(s, table, column))
                   .c_str());
}

}  // namespace kob::store
