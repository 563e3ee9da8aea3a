// Rows of a block that a stream changes by their ids: one statement changes many of them.
//
// Triggers for statements, as histories and branches have them, take longer than to change a row.
// When the statement fails, or a row is missing behind it, it is taken back, and the rows are
// changed one by one: so failures, and what they leave, are those of single rows.
#ifndef KOB_SERVER_POSTGRESQL_OWN_STREAMS_CHANGED_ROWS_H_
#define KOB_SERVER_POSTGRESQL_OWN_STREAMS_CHANGED_ROWS_H_

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <unordered_set>
#include <vector>

#include "server/store/session/session.h"

namespace kob::store {

class ChangedRows {
 public:
  // `change` runs the statement of the cursor for the row whose values are bound.
  ChangedRows(Session& s, const Cursor& cursor, std::function<int32_t()> change);
  ChangedRows(const ChangedRows&) = delete;

  // Can the statement be run for many rows?
  bool are_gathered() const { return sql_.has_value(); }
  // Takes the values that are bound for the row with this number.
  int32_t add(int64_t row);
  // Changes those that were taken. Gives their failure, if there is one, before a later `status`.
  int32_t finish(int32_t status = GXE_SUCCESS);
  // The number of the row to blame for that; 0 when nobody can tell, `last` when all before it are
  // changed.
  int64_t failed_row(int64_t last) const { return failed_row_.value_or(last); }

 private:
  struct Sql {
    std::string head, id, tail;  // all before WHERE, the column behind it, and what follows
    size_t id_place;             // of its value among the markers, from 0
  };
  struct Row {
    int64_t number;
    Prepared::Bound bound;
  };

  static std::optional<Sql> sql_for(std::string_view update);
  std::string unnested();
  bool bind(Statement& statement);
  bool are_all(std::vector<int64_t> changed) const;
  bool change_at_once(Failure* failure);
  int32_t change_each();
  int32_t change();

  Session& session_;
  Prepared* const statement_;
  const std::function<int32_t()> change_;
  std::optional<Sql> sql_;
  std::vector<Oid> types_;  // of the markers
  std::vector<Row> rows_;
  std::unordered_set<int64_t> ids_;  // of them
  size_t size_ = 0;                  // in bytes, of what is long
  std::optional<int64_t> failed_row_;
};

// Deletes rows by their ids, a great many by each statement, within a transaction. `deletion` makes
// SQL of " WHERE ...". No status when they are to be deleted one by one.
std::optional<int32_t> delete_at_once(
    Session& s, const std::string& id, const std::vector<int64_t>& ids,
    const std::function<std::string(const std::string& where)>& deletion);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_STREAMS_CHANGED_ROWS_H_
