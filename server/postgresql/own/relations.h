// Tables and views by the numbers that PostgreSQL has for them, and their columns.
#ifndef KOB_SERVER_POSTGRESQL_OWN_RELATIONS_H_
#define KOB_SERVER_POSTGRESQL_OWN_RELATIONS_H_

#include <libpq-fe.h>

#include <chrono>
#include <string>
#include <unordered_map>

namespace kob::store {

class StatementCache;

// The column of a table from which one of a result comes.
struct Origin {
  std::u16string table, column;  // empty for what is computed
  explicit operator bool() const { return !table.empty() && !column.empty(); }
};

class Relations {
 public:
  // The column at this place, from 1. Other programs rename tables, and PostgreSQL tells nobody: so
  // what is known holds for a second.
  Origin find(StatementCache& ask, Oid table, int place);
  void forget() { known_.clear(); }

 private:
  struct Relation {
    std::u16string name;  // as the server calls it, see table_path.h
    std::unordered_map<int64_t, std::u16string> columns;
    std::chrono::steady_clock::time_point since;
  };
  std::unordered_map<Oid, Relation> known_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_RELATIONS_H_
