// What SQLite tells of the statements that clients run, and what it wants of them.
#ifndef KOB_SERVER_SQLITE_OWN_STREAMS_CLIENT_STATEMENTS_H_
#define KOB_SERVER_SQLITE_OWN_STREAMS_CLIENT_STATEMENTS_H_

#include <functional>
#include <optional>
#include <vector>

#include "own/sql/declared_types.h"
#include "server/store/database/columns.h"
#include "server/store/database/marker_types.h"
#include "server/store/session/session.h"

namespace kob::store {

// Of a text only the first statement is prepared. That the others don't run must be told.
int32_t check_only_statement(Session& s, const Statement& first);
// The types of its columns that their declarations don't tell: of what is computed, and of what
// several SELECTs have in common. A kob_type of 0 for all others; nothing when there are none.
// `markers` has the types of the bound values. Nothing is run for it.
std::vector<DeclaredType> computed_types(Session& s, const Statement& statement,
                                         const std::vector<DeclaredType>& markers, bool is_own_sql);
// Runs CREATE TABLE ... AS SELECT, whose columns get the types that the query has: SQLite itself
// would forget what is a date or a shape. Nothing for another statement.
std::optional<int32_t> make_table_as(Session& s, const Cursor& cursor);
// A text of the client's. Each value that is bound brings its type along.
Statement prepare_for(Session& s, const std::string& sql, const MarkerTypes&);
// ... but where it meets texts, a date is one.
void tell_types(Session& s, Statement& statement, const MarkerTypes& types);
// No function of SQL writes.
inline void look_for_writers(Session&, const Statement&, bool /* is_own_sql */) {}
// Runs a statement, unless nobody could open the store any more with what it makes
// (strange_parts.h).
int32_t run_soundly(Session& s, const char* sql, const std::function<int32_t()>& run);
// What a statement leaves to be done when it has run.
void tidy_after(Session& s, const char* sql);
// Must whoever wants to write wait for others?
bool others_write(Session& s);
// Rules are PostgreSQL's.
inline std::optional<int32_t> heed_rules(Session&, const Statement&,
                                         std::u16string_view /* table */) {
  return GXE_SUCCESS;
}

// The last row that a statement of the client's inserts into its table. SQLite itself keeps one id
// for all tables, which a statement that inserts nothing leaves as it was.
class InsertedRow {
 public:
  InsertedRow(Session& s, const Statement& statement);
  ~InsertedRow();
  InsertedRow(const InsertedRow&) = delete;
  void keep() const;

 private:
  static void note(void* self, int operation, const char*, const char* table, sqlite3_int64 id);
  Session& session_;
  std::string table_;
  int64_t id_ = 0;
};

// Keeps the id of a row that a stream has put into the table itself.
void keep_last_id(Session& s, const Cursor& cursor);
// SQLite counts behind the ids that clients give new rows themselves.
inline std::u16string filled_with_ids(const Cursor&) {
  return {};
}
inline void count_on(Session&, const std::u16string& /* table */) {}
inline void count_behind_reserved(Session&) {}
// The last one that this session has given in the column, or 0.
int64_t last_given_id(Session& s, std::u16string_view table, std::u16string_view column);

// While it lives, the rows that a statement writes into a table are noted by their ids.
class WrittenRows {
 public:
  WrittenRows(Session& s, const Statement&, std::string table, const std::string& /* id */);
  ~WrittenRows();
  WrittenRows(const WrittenRows&) = delete;
  const std::vector<int64_t>& ids() const;

 private:
  static void note(void* self, int operation, const char*, const char* table, sqlite3_int64 id);
  sqlite3* const database_;
  const std::string table_;
  std::vector<int64_t> ids_;
  bool lacks_ids_ = false;
};

inline void go_on_noting(const Statement& /* former */, const Statement& /* present */) {}

// Rows are inserted one by one, which takes no trip here.
class CopiedRows {
 public:
  CopiedRows(Session&, const Cursor&, int32_t /* rows */, bool /* more_follow */) {}
  static constexpr bool are_whole() { return false; }
  static int32_t finish() { return GXE_SUCCESS; }
  static int32_t end(int32_t status) { return status; }
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_STREAMS_CLIENT_STATEMENTS_H_
