// Columns that get other types. What a table keeps of its rows besides, its changes in states and
// its history, follows them, also those with shapes.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_RETYPED_COLUMNS_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_RETYPED_COLUMNS_H_

#include <string>
#include <string_view>

#include "server/store/versions/versions_of_tables.h"

namespace kob::store {

// kob_store.kob_retyped(column_name, old_type, new_type): the values of a column as another type
// takes them, in SQL. And the functions that follow a table, in which it stands.
std::string retyped_columns_sql();

// Runs an ALTER TABLE ... TYPE. GXE_OBJECT_HAS_DEPENDENTS when a view, say, shows the column.
int32_t retype(Session& s, const std::string& sql);

// A client's own ALTER TABLE ... TYPE ... USING: the rows have other values then, also where the
// type stays, which PostgreSQL tells nobody. Edits in versions and branches get theirs by the same
// expressions, and the history learns that the rows have changed.
class UsingClauses {
 public:
  int32_t find(Session& s, std::string_view sql);  // before it is run
  int32_t change_edits(Session& s) const;          // behind it
  int32_t check_history(Session& s) const;
  int32_t write_history(Session& s) const;         // ... and once edits and history have the types

 private:
  int64_t registration_ = 0;  // 0 when there are none, or nothing beside the table
  VersionedPtr table_;
  std::string changes_;  // "ALTER length TYPE integer USING length * 1000, ..."
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_RETYPED_COLUMNS_H_
