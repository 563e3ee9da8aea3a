// A statistic of SQL over values that come in any order and are gathered in many places at once.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_TALLY_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_TALLY_H_

#include <sqlite3.h>

#include <memory>
#include <optional>

#include "server/store/database/summary.h"

namespace kob::store {

// Each is for one statistic (GX_SUM_STATS and its like), which all functions are told. NULL counts
// for none, as in SQL.
class Tally {
 public:
  void add(int32_t statistic, sqlite3_value* value);
  void add(int32_t statistic, const Tally& others);
  void tell(int32_t statistic, sqlite3_context* result) const;
  // Nothing where SQL has NULL.
  std::optional<double> number(int32_t statistic) const;

 private:
  struct Free {
    void operator()(sqlite3_value* value) const { sqlite3_value_free(value); }
  };
  void take_extreme(int32_t statistic, sqlite3_value* value);

  Summary numbers_;
  double sum_ = 0;  // the mean, many times, would not be whole where all values are
  std::unique_ptr<sqlite3_value, Free> extreme_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_TALLY_H_
