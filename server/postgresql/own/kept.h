// What only PostgreSQL's server keeps of a session.
#ifndef KOB_SERVER_POSTGRESQL_OWN_KEPT_H_
#define KOB_SERVER_POSTGRESQL_OWN_KEPT_H_

#include <memory>
#include <vector>

#include "own/bulk_index.h"
#include "server/store/session/remembered.h"

namespace kob::store {

struct RowIdColumn;
struct VersionedTable;

struct Kept {
  void forget_tables() {}

  Remembered<std::shared_ptr<const RowIdColumn>> row_id_columns;
  std::vector<std::shared_ptr<const VersionedTable>> versioned;  // the tables with versions
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_KEPT_H_
