// Rows that an INSERT would take one by one, copied all at once (COPY ... FROM STDIN): that takes a
// fourteenth of the time.
#ifndef KOB_SERVER_POSTGRESQL_OWN_COPY_IN_H_
#define KOB_SERVER_POSTGRESQL_OWN_COPY_IN_H_

#include <optional>
#include <string>
#include <vector>

#include "own/backend.h"
#include "own/values.h"

namespace kob::store {

class CopyIn final : public Tenant {
 public:
  // For an INSERT of values alone, whose types travel in binary. Others have to be run. What stands
  // before the markers is the same in all rows: it is asked for once, when the copy begins, and must
  // be of the types of its columns.
  struct Sql {
    std::string copy, columns, first;  // `columns`: a query for them
  };
  static std::optional<Sql> sql_for(std::string_view insertion);
  static bool can_take(const std::vector<Oid>& types, Oid shapes);

  // `shapes`: the type that PostGIS has for them.
  CopyIn(Backend& backend, Sql sql, Oid shapes)
      : backend_(backend), sql_(std::move(sql)), shapes_(shapes) {}
  ~CopyIn() { abandon(); }
  CopyIn(const CopyIn&) = delete;

  // 0, or the number of the failure. What the database finds wrong it tells at the end, or when
  // there is more than a few rows.
  int add(const std::vector<BoundValue>& row);
  int finish();
  void abandon();
  // Somebody else wants the connection: what came until now is copied, and more may follow.
  void make_room() override;

  const Failure& failure() const { return failure_; }
  // Which row the database has refused, from 1, or 0.
  int64_t failed_row() const { return failed_row_; }

 private:
  bool begin();
  bool ask_for_first();
  bool find_types();
  bool send();
  bool end();
  bool put(const BoundValue& value, Oid type);

  Backend& backend_;
  const Sql sql_;
  const Oid shapes_;
  std::vector<Oid> types_;  // of the columns for which values come
  int16_t num_first_ = 0;
  std::string first_, buffer_;
  int64_t rows_before_ = 0, rows_ = 0;  // of earlier copies, and of this one
  int64_t failed_row_ = 0;
  bool is_open_ = false;
  Failure failure_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_COPY_IN_H_
