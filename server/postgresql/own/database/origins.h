// From which column of which table a column of a result comes. PostgreSQL tells both by numbers.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_ORIGINS_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_ORIGINS_H_

#include <libpq-fe.h>

#include <memory>
#include <set>
#include <string>
#include <unordered_map>

#include "own/database/facts.h"

namespace kob::store {

class StatementCache;

// What PostgreSQL's types don't tell of a column, see declaration_of() and note_digits().
struct ColumnMarks {
  bool has_nstrings = false;
  int32_t digits = 0;
  int16_t decimal_digits = 0;
};

struct Origin {
  std::u16string table, column;  // empty for what is computed
  ColumnMarks marks;
  bool is_stored = false;  // in a table whose rows everybody finds alike, not in a view
  explicit operator bool() const { return !table.empty() && !column.empty(); }
};

class Origins {
 public:
  // The column at this place, from 1.
  Origin find(StatementCache& ask, Oid table, int place);
  // Somebody has looked at the table. What is known of it has been forgotten if that has changed.
  void note_look(int64_t look, Oid table);
  void forget(Oid table) { known_.forget(table); }

 private:
  struct Relation {
    std::u16string name;  // as the server calls it, see table_path.h
    bool is_stored = false;
    struct Column {
      std::u16string name;
      ColumnMarks marks;
    };
    std::unordered_map<int64_t, Column> columns;
  };
  Facts<Oid, std::shared_ptr<const Relation>> known_;
  int64_t look_ = 0;
  std::set<Oid> seen_;  // in this look
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_ORIGINS_H_
