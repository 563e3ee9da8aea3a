// What the statements of clients need besides being run.
#ifndef KOB_SERVER_POSTGRESQL_OWN_STREAMS_CLIENT_STATEMENTS_H_
#define KOB_SERVER_POSTGRESQL_OWN_STREAMS_CLIENT_STATEMENTS_H_

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "server/store/database/columns.h"
#include "server/store/session/session.h"

namespace kob::store {

// It has the types by itself that a client means.
inline std::string declare_types(Session&, const std::string& sql) {
  return sql;
}
// PostgreSQL prepares no text with more than one statement.
inline int32_t check_only_statement(Session&, const Statement&) {
  return GXE_SUCCESS;
}
// PostgreSQL tells the type of each column, also of those that are computed.
inline std::vector<DeclaredType> computed_types(Session&, const Statement&,
                                                const std::vector<DeclaredType>& /* markers */,
                                                bool /* is_own_sql */) {
  return {};
}
inline std::optional<int32_t> make_table_as(Session&, const Cursor&) {
  return std::nullopt;
}
// With the types that a client has bound, if they are known: else they are told when they are.
Statement prepare_for(Session& s, const std::string& sql, const MarkerTypes& types);
inline void tell_types(Session&, Statement& statement, const MarkerTypes& types) {
  statement.tell(types);
}
// Does a query call functions that may write, itself where it is the client's own SQL, or in a
// view? Then it runs to its end, however few of its rows are wanted.
void look_for_writers(Session& s, Statement& statement, bool is_own_sql);
template <class Run>
int32_t run_soundly(Session&, const char* /* sql */, Run&& run) {
  return run();
}
inline void tidy_after(Session&, const char* /* sql */) {}
// Nobody has to wait for others before he writes.
inline bool others_write(Session&) {
  return false;
}

// A new row is not there, though nothing has failed. That is the will of the table's owner where a
// trigger leaves it out, or puts it elsewhere. A rule that does nothing refuses all of them.
// Nothing when there is neither: then such a rule was there when the statement was prepared, and
// the next run stores the row.
std::optional<int32_t> heed_rules(Session& s, const Statement& insertion,
                                  std::u16string_view table);

// The last row that a statement of the client's inserts into its table.
class InsertedRow {
 public:
  InsertedRow(Session& s, const Statement& statement);
  void keep() const;

 private:
  Session& session_;
  std::string table_;
};

// Keeps the id of a row that a stream has put into the table itself.
void keep_last_id(Session& s, const Cursor& cursor);
// The table in which a stream gives new rows their ids, though it could do so itself. Or nothing.
std::u16string filled_with_ids(const Cursor& cursor);
// No sequence hears of such ids. When they are written it goes on behind them: else the next row of
// another program gets one that is taken.
void count_on(Session& s, const std::u16string& table);
// While ids are reserved, another program may empty the table and let it count from 1 again, by
// TRUNCATE with RESTART IDENTITY. Then rows of others would get the same ones. So before a client
// uses some, the tables are told now and then to count behind all that are reserved.
void count_behind_reserved(Session& s);
// The last one that this session has given in the column, or 0.
int64_t last_given_id(Session& s, std::u16string_view table, std::u16string_view column);

// Notes the rows that a statement writes into a table, by their ids, which SQL calls `id`. Another
// one may take its place meanwhile, and goes on with that.
class WrittenRows {
 public:
  WrittenRows(Session& s, const Statement& statement, std::string_view table,
              const std::string& id);
  const std::vector<int64_t>& ids() const {
    return is_noting_ && statement_.ok() ? statement_.prepared().noted_ids() : none_;
  }

 private:
  const Statement& statement_;
  bool is_noting_ = false;
  const std::vector<int64_t> none_;
};
inline void go_on_noting(const Statement& former, const Statement& present) {
  if (former.ok() && present.ok()) present.get()->go_on_noting(former.prepared());
}

// While it lives, the rows of a block that a stream inserts are copied all at once, where that is
// possible and worth it. Where more blocks follow their copies may be one.
class CopiedRows {
 public:
  CopiedRows(Session& s, Cursor& cursor, int32_t rows, bool more_follow);
  ~CopiedRows();
  CopiedRows(const CopiedRows&) = delete;
  // Does nothing else have to be undone when they are refused?
  bool are_whole() const { return are_whole_; }
  // When all have come. Those that are not whole by themselves are there then, or refused.
  int32_t finish();
  // Behind all that belongs to the block, with its status. That of rows which were refused, also of
  // earlier blocks, if it is the first failure; the cursor is told which.
  int32_t end(int32_t status);

 private:
  Session& session_;
  Cursor& cursor_;
  Prepared* const statement_;
  const int64_t first_row_;
  bool is_copying_ = false, are_whole_ = false, goes_on_ = false;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_STREAMS_CLIENT_STATEMENTS_H_
