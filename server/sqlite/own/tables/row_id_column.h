// The column with the ids of a table's rows. It is the table's INTEGER PRIMARY KEY: a row is then
// found by its id at once, and keeps it whatever becomes of the file.
//
// Where the engine gives the ids the column is AUTOINCREMENT, too. SQLite then remembers the last
// id in sqlite_sequence, and clients reserve ids by moving it on. So nobody gets an id twice, not
// even the rows that plain SQL inserts without one. SQL has to say `main.sqlite_sequence`:
// temporary tables have one of their own, which would be meant.
#ifndef KOB_SERVER_SQLITE_OWN_TABLES_ROW_ID_COLUMN_H_
#define KOB_SERVER_SQLITE_OWN_TABLES_ROW_ID_COLUMN_H_

#include <functional>

#include "server/store/tables/registered_ids.h"

namespace kob::store {

// Does the table give the ids of new rows in this column? That is its INTEGER PRIMARY KEY.
bool gives_ids(Session& s, std::u16string_view table, std::u16string_view column);

// Is the column SQLite's own id of the row?
bool is_row_id(Session& s, const std::u16string& table, const std::u16string& column);

// SQL finds rows by their `rowid`. GXE_INVALID_ROW_ID_COLUMN for a table of which another column
// than that of the ids has this name: what is done to one row would hit others.
int32_t check_row_ids(Session& s, std::u16string_view table, std::u16string_view ids = {});
// Runs a change of the schema, which may leave no layer or registered table like that.
int32_t keep_row_ids(Session& s, const std::function<int32_t()>& change);

// Makes the column that of the row ids, if it is not. With `counts` the engine gives the ids, from
// `first` on, and a column that is missing is added. Ids that are there already stay.
int32_t make_row_id_column(Session& s, const std::u16string& table, const std::u16string& column,
                           bool counts, int64_t first);

// Declares the columns of a table whose types go by its rows (whole_numbers.h), by all of these.
// Who uses the table from now on has variables that fit for good.
int32_t settle_numbers(Session& s, std::u16string_view table);

// The last id that a table has given is not below this one. False when SQLite refuses it.
bool raise_counter(Session& s, std::u16string_view table, int64_t last);
// The next id that the engine gives is not below this one.
int32_t count_from(Session& s, std::u16string_view table, int64_t first);

// SQLite calls each key that counts INTEGER, whatever its clients have room for. So the column
// keeps a mark when that are 64 bits.
constexpr int64_t kLongIds = 0x1000;  // in kob_columns
bool has_long_ids(Session& s, std::u16string_view table, std::u16string_view column);
// The ids of rows that are new at a state or in a branch were reserved before. Has somebody else
// given one of them to a row meanwhile? Here the counter knows of that.
inline int32_t check_new_ids(Session&, std::u16string_view /* table */,
                             const std::vector<int64_t>& /* ids */) {
  return GXE_SUCCESS;
}
// SQLite drops no key.
inline bool has_lost_ids(Session&, const RowIdColumn&) {
  return false;
}
// All else its declaration tells.
inline void take_marks(const Origin&, GX_COLUMN_DEF*) {}
int32_t mark_long_ids(Session& s, std::u16string_view table, std::u16string_view column);

// Before a row without an id is written. Another program may have made a registered table anew, as
// SQLite's users do to change its columns, or deleted the counter. Then the column gets it again,
// or GXE_INVALID_ROW_ID_COLUMN when it holds other values by now.
int32_t keep_giving_ids(Session& s, const std::u16string& table);

// Reserves ids behind all that were ever given. The last of them comes back, or 0; the session or
// the database has the error then.
int64_t reserve_ids(Session& s, const std::u16string& table, int64_t count);
// For a row of a registered table whose id somebody else has taken; 0 when there is none.
int64_t another_row_id(Session& s, const std::u16string& table);
// Gives those from `next` to `last` back, unless others were reserved since.
void give_back_ids(Session& s, const std::u16string& table, int64_t next, int64_t last);

// Before the end of a transaction, and of the session: reserved ids that the client has not taken,
// or has returned. With those that he has he goes on. Before a rollback only those of the
// transaction go back: for others that would be undone, too.
enum class End { kCommit, kRollback };
void give_back_row_ids(Session& s, End end = End::kCommit);
// After a commit: no rollback takes them back any more.
void keep_row_ids_for_good(Session& s);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_TABLES_ROW_ID_COLUMN_H_
