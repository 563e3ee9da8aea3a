// The history of an archived table (archives.h) as PostgreSQL has it: a table with an index by the
// ids of rows and the ends of their entries. PostgreSQL writes it by itself, see history_sql.h.
#ifndef KOB_SERVER_POSTGRESQL_OWN_VERSIONS_HISTORY_TABLE_H_
#define KOB_SERVER_POSTGRESQL_OWN_VERSIONS_HISTORY_TABLE_H_

#include "server/store/versions/archives.h"

namespace kob::store {

// Of an entry `a` of kob_archives: the number of the history, and whether it has another name by
// now.
inline constexpr char kIdentityOfHistory[] =
    "a.history_id::oid, a.history_table <> kob_store.kob_name_of(a.history_id)";

// Has any table of the store an archive? Most have none, and then nobody has to ask for one.
bool has_archives(Session& s);

template <class Write>
int32_t write_entries(Session&, const ArchivedTable&, Write&& write) {
  return write();
}

// At login: a dump gives the columns of tables other places, and whoever renames one before the
// histories know them would make a new one of it.
int32_t follow_restored_archives(Session& s);
// ... and nobody else could write what was published meanwhile (default_history.cpp).
int32_t write_waiting_histories(Session& s);
// Before the client's transaction is committed: what archive_default() has put off.
int32_t write_put_off_histories(Session& s);

// What archives need of their histories, to be compared after a change of tables.
class NeededHistories {
 public:
  explicit NeededHistories(Session& s);
  // GXE_NOT_ON_ARCHIVING_TABLE when a history has gone, or any part of it that the archive needs,
  // or has another name, while its table is still there.
  int32_t check(Session& s) const;

 private:
  std::u16string names_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_VERSIONS_HISTORY_TABLE_H_
