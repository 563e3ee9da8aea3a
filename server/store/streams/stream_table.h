// The tables of a stream: those of the file, or their rows as the state has them to which the
// stream was set (sight.h). Whatever reads or writes a table for a stream gets its SQL here.
//
// The rows at a state are a SELECT that stands in front of the statement as a table expression, and
// the statement calls it by the name of the table. So columns, clauses and sub-selects of callers
// mean what they always mean (Expressions). Only the table that stored_table() names is the file's.
#ifndef KOB_SERVER_STORE_STREAMS_STREAM_TABLE_H_
#define KOB_SERVER_STORE_STREAMS_STREAM_TABLE_H_

#include <string>
#include <vector>

#include "own/versions/versioned_tables.h"
#include "server/store/streams/sight.h"
#include "server/store/versions/archives.h"

namespace kob::store {

class Condition;

// What the statement of a query calls the rows of its table number `source`.
std::string at_state(size_t source);

// The window of a spatial filter. An index finds the rows that may meet it: in SQL a table with
// their `id`, and with `is_inside` for those whose shapes need no look.
struct Window {
  std::string rows, changes;  // ... of the table, or of its history, and of its changes
  std::string column;         // of the shapes
  std::string arguments;      // of kob_in_window() behind the shape
};

// A table whose rows are not those of the file for a stream: it sees a state, a branch or a moment.
struct OtherRows {
  VersionedPtr versions;
  ArchivedPtr archive;

  explicit operator bool() const { return versions || archive; }
  const std::vector<ColumnOfTable>& columns() const {
    return versions ? versions->columns : archive->columns;
  }
  // A SELECT of all columns, with the row id before them as `rowid`.
  std::string select(const Sight& sight, const std::vector<Window>& windows = {}) const;
};
OtherRows other_rows(Session& s, const Seen& seen, std::u16string_view table);

// A table of a query.
struct Source {
  std::u16string table;
  std::string name;  // by which the statement calls it
  OtherRows others;
  std::vector<Window> windows = {};  // only rows within them are wanted of `others`
};

// Where a question of the server's own, in behalf of a stream, finds the rows of a table, with
// their ids under kRowIdOfOthers. A stream that asks for differences sees all rows of its own
// state. After Sight::look().
std::string rows_seen(Session& s, const Sight& sight, std::u16string_view table);

std::string rows_on_line(const VersionedTable& table, ToldLine line);

// The rows as the version DEFAULT has them, in SQL that any program can run.
std::string rows_of_default(const VersionedTable& table);

// The rows in which two states differ. For a row that was changed on the line of the first alone:
//
// (In a branch that is what it has not posted, and "there" the default branch.)
//
//                  there unchanged   there changed   there deleted
//   new here              1
//   changed here          2                3               4
//   deleted here          5                6
//
// 3, 4 and 6 are conflicts. The rows are those here, for 5 and 6 those there.
constexpr int32_t kLastDifference = 6;
std::string differing_rows(const VersionedTable& table, int32_t stream, int32_t type,
                           const std::vector<Window>& windows = {});

// A query of the stream with the table expressions that it needs. `sources` are the tables that its
// own FROM part calls by at_state().
std::string with_states(Session& s, const Sight& sight, const std::string& query,
                        const std::vector<Source>& sources = {});

// " WHERE ..." of a statement that changes what a client's condition chooses in a table of the
// store, which may go on with an order and a limit.
std::string where_to_change(Session& s, std::u16string_view table, const Condition& condition);

// One table, by which the stream reads or changes rows.
class StreamTable {
 public:
  StreamTable(Session& s, const Sight& sight, std::u16string_view table);

  const std::u16string& name() const { return name_; }
  // As statements call it.
  const std::string& sql() const { return sql_; }

  // For rows that are changed or deleted.
  std::string where(Session& s, const Condition& condition) const;
  // Columns and values are pieces of SQL; `where` is " WHERE ...", or nothing. The values of the
  // row are the first markers.
  std::string selection(Session& s, const std::string& columns, const std::string& where) const;
  // Has the caller chosen the row's id, it may be taken: then no row is inserted.
  std::string insertion(const std::vector<std::string>& columns, bool has_callers_id) const;
  std::string update(Session& s, const std::vector<std::string>& columns,
                     const std::vector<std::string>& values, const std::string& where) const;
  std::string deletion(Session& s, const std::string& where) const;
  // Also for new rows. GXE_INVALID_STREAM_OPERATION for a table as it was: the present rows are
  // others than the stream shows. GXE_NO_BRANCH_SESSION when the client edits another branch, and
  // GXE_STREAM_HAS_NO_STATE when a table with versions shows the base state: its rows aren't those
  // that the editor means, so he would only hear that there are none.
  int32_t check_change(Session& s) const;
  // Ids of rows stay what they are at a state, too.
  int32_t check_update(Session& s, const std::vector<std::string>& columns) const;
  bool is_at_state() const { return versions_ != nullptr; }
  // Changes at a state name all columns of the table. Are these others by now?
  bool is_outdated(Session& s) const;
  // A question without rows, which fails then. Behind it nobody changes them until the transaction
  // ends.
  std::string question_for_columns(Session& s) const;
  // Each change needs an edit of the session, see begin_edit().
  bool is_in_branch() const { return versions_ && versions_->has_branches; }

 private:
  std::string whole(Session& s, const std::string& statement, bool is_edit = false) const;
  std::string state() const;
  std::string chosen(const std::string& where) const;
  std::string row(const std::string& gone, const std::vector<std::string>& columns = {},
                  const std::vector<std::string>& values = {}) const;

  const Sight& sight_;
  const std::u16string name_;
  const OtherRows others_;
  const std::string sql_, rows_;  // what stands for the table in FROM
  const VersionedPtr versions_;   // when it is changed at a state
  const int32_t refusal_;         // why no row may be changed or added in the branch
};

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_STREAMS_STREAM_TABLE_H_
