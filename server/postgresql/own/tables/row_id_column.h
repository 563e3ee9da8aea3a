// The column with the ids of a table's rows: whole numbers, each of them once.
//
// Where the engine gives the ids it is an identity column, and clients reserve ids by drawing them
// from its sequence. So nobody gets an id twice, not even the rows that plain SQL inserts without
// one, nor after a rollback.
#ifndef KOB_SERVER_POSTGRESQL_OWN_TABLES_ROW_ID_COLUMN_H_
#define KOB_SERVER_POSTGRESQL_OWN_TABLES_ROW_ID_COLUMN_H_

#include <functional>

#include "server/store/tables/declared_columns.h"
#include "server/store/tables/registered_ids.h"

namespace kob::store {

// Does the table give the ids of new rows in this column?
bool gives_ids(Session& s, std::u16string_view table, std::u16string_view column);

// Rows are found by a column that the table has for it, whatever others are called.
inline int32_t check_row_ids(Session&, std::u16string_view, std::u16string_view = {}) {
  return GXE_SUCCESS;
}
template <class Change>
int32_t keep_row_ids(Session&, Change&& change) {
  return change();
}

// Each column has its type by its declaration.
inline int32_t settle_numbers(Session&, std::u16string_view /* table */) {
  return GXE_SUCCESS;
}

// Makes the column that of the row ids, if it is not. With `counts` the engine gives the ids, from
// `first` on, and a column that is missing is added. Ids that are there already stay.
int32_t make_row_id_column(Session& s, const std::u16string& table, const std::u16string& column,
                           bool counts, int64_t first);
// The next id that the engine gives is not below this one.
int32_t count_from(Session& s, std::u16string_view table, std::u16string_view column,
                   int64_t first);

// The ids of rows that are new at a state or in a branch were reserved before. Has somebody else
// given one of them to a row meanwhile? In a table PostgreSQL would refuse the new one, too; among
// the changes it would take the place of the other.
int32_t check_new_ids(Session& s, std::u16string_view table, const std::vector<int64_t>& ids);

// Has another program dropped the column? Then the table is like one without a registration.
bool has_lost_ids(Session& s, const RowIdColumn& ids);

// PostgreSQL gives ids by a sequence that stays with its column.
inline int32_t keep_giving_ids(Session&, const std::u16string&) {
  return GXE_SUCCESS;
}

// For a row of a block whose id somebody else has taken; 0 when there is none.
int64_t another_row_id(Session& s, const std::u16string& table);
// The same for many rows at once. False when nobody has taken any of their ids.
bool replace_taken_ids(Session& s, const std::u16string& table, std::vector<int64_t>* ids);

// The type of a column tells how long its ids are.
constexpr int64_t kLongIds = 0;
// But not whether its texts are GX_NSTRING_TYPE, and how many digits its numbers have.
inline void take_marks(const Origin& origin, GX_COLUMN_DEF* column) {
  const ColumnMarks& marks = origin.marks;
  if (marks.has_nstrings && column->kob_type == GX_STRING_TYPE) column->kob_type = GX_NSTRING_TYPE;
  if (!marks.digits || !holds_numbers(column->kob_type)) return;
  column->size = marks.digits;
  column->decimal_digits = marks.decimal_digits;
}
int32_t mark_long_ids(Session& s, std::u16string_view table, std::u16string_view column);

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_TABLES_ROW_ID_COLUMN_H_
