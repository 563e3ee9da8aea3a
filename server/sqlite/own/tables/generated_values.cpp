#include "own/tables/generated_values.h"

#include <algorithm>
#include <utility>

#include "own/database/columns.h"
#include "own/session/catalogue.h"
#include "own/tables/row_id_column.h"
#include "own/tables/sequences.h"
#include "own/tables/table_definition.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/archives.h"

namespace kob::store {
namespace {

// The counter of a table goes by its name with the letters that it was made with.
struct CountedTable {
  std::u16string name;  // empty for a table that does not count
  int32_t status = GXE_SUCCESS;
};
CountedTable find_counted(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare(
      "SELECT name, sql LIKE '%AUTOINCREMENT%' FROM sqlite_schema WHERE type = 'table' AND name = "
      "? COLLATE NOCASE");
  if (!row.bind(1, table).step()) return {u"", GXE_TABLE_NOT_FOUND};
  if (!row.number(1)) return {u"", GXE_INVALID_ROW_ID_COLUMN};
  return {row.text(0)};
}

// Elsewhere they could be stored, but not read again.
bool has_room_for_uuids(Session& s, std::u16string_view table, std::u16string_view column) {
  constexpr int32_t kLength = 38;
  const DeclaredType type = type_of(to_utf8(declaration_in(s, table, column).value_or(u"")));
  const bool is_text = type.kob_type == GX_STRING_TYPE || type.kob_type == GX_NSTRING_TYPE;
  return type.kob_type == GX_UUID_TYPE || (is_text && (type.size == 0 || type.size >= kLength));
}

int32_t count_in(Session& s, const std::u16string& table, const std::u16string& column) {
  if (!declaration_in(s, table, column)) return GXE_COLUMN_NOT_FOUND;
  const RowIdColumn ids = row_id_column(s, table);
  // A table has only one column that can count.
  if (ids.type != GX_ROWID_NONE && !ids.is(column)) return GXE_DBMS_UNSUPPORTED;
  return make_row_id_column(s, table, column, true, 1);
}

// Only registered ids have a width of their own.
bool has_short_ids(Session& s, const std::u16string& table) {
  const int16_t type = row_id_column(s, table).type;
  return type == GX_ROWID_ENGINE || type == GX_ROWID_USER;
}

// After reserve_ids() gave none.
int32_t why_none(Session& s) {
  return s.has_failed ? s.error_status : s.dbms_error();
}

}  // namespace

void reserve_named_ids(Session& s) {
  const std::u16string name = read_table(s);
  const auto count = s.read<int64_t>();
  const CountedTable table = find_counted(s, name);
  if (table.status) return s.answer(table.status);
  if (count < 1) return s.answer(GXE_INVALID_PARAMETER);
  int64_t last = 0;
  const bool may_be_undone = s.database.in_transaction();
  const int32_t status = s.alone([&]() {
    // Before the first row there is no counter.
    if (int32_t failed = count_from(s, table.name, 1)) return failed;
    last = reserve_ids(s, table.name, count);
    if (!last) return why_none(s);
    // No row could be stored with them, nor with any id behind them.
    if (last > INT32_MAX && has_short_ids(s, table.name)) return GXE_OVERFLOW_32BIT;
    return may_be_undone ? note_next_id(s, table.name, last + 1) : GXE_SUCCESS;
  });
  s.answer(status, last - count + 1, count);
}

void return_named_ids(Session& s) {
  const std::u16string name = read_table(s);
  const auto first = s.read<int64_t>(), count = s.read<int64_t>();
  const CountedTable table = find_counted(s, name);
  if (table.status) return s.answer(table.status);
  if (first >= 0 && count > INT64_MAX - first) return s.answer(GXE_INVALID_ID_RANGE);
  if (count > 0 && first > 0) {
    give_back_ids(s, table.name, first, first + count - 1);
    note_returned_ids(s, table.name, first, first + count);
  }
  s.answer(GXE_SUCCESS);
}

namespace {

int32_t raise_to_highest(Session& s, const std::string& table, const std::string& id,
                         int64_t* highest) {
  Statement row = s.database.prepare("SELECT max(?, ifnull(max(" + id + "), 0)) FROM " + table);
  if (!row.ok() || !row.bind(1, *highest).step()) return s.dbms_error();
  *highest = row.number(0);
  return GXE_SUCCESS;
}

}  // namespace

// New rows get their ids behind all that are there, in whatever state. The counter never goes back:
// other sessions hold ids that they have reserved.
int32_t reset_ids(Session& s, const TableName& name) {
  const CountedTable table = find_counted(s, name);
  if (table.status) return table.status;
  return s.alone([&]() {
    int64_t highest = 0;
    if (int32_t status = raise_to_highest(s, quoted(table.name), "rowid", &highest)) return status;
    if (const VersionedPtr versioned = versioned_table(s, table.name))
      if (int32_t status =
              raise_to_highest(s, versioned->changes(), quoted(versioned->row_id), &highest))
        return status;
    return count_from(s, table.name, std::min(highest, INT64_MAX - 1) + 1);
  });
}

void get_next_counted(Session& s) {
  const CountedTable table = find_counted(s, read_table(s));
  if (table.status) return s.answer(table.status);
  Statement row = s.database.prepare(
      "SELECT max(ifnull((SELECT seq FROM main.sqlite_sequence WHERE name = ?), 0), "
      "ifnull((SELECT max(rowid) FROM " +
      quoted(table.name) + "), 0)) + 1");
  if (!row.ok() || !row.bind(1, table.name).step()) return s.answer(s.dbms_error());
  s.answer(GXE_SUCCESS, row.number(0));
}

void set_counting(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const bool on = s.read<int32_t>() != 0;
  s.answer(on ? s.alone([&] { return count_in(s, table, column); }) : GXE_DBMS_UNSUPPORTED);
}

namespace {

// A row that was changed at several states is one row, and has one UUID in all of them.
int32_t fill_changes(Session& s, const VersionedTable& table, const std::string& column,
                     const std::string& is_empty) {
  const std::string changes = table.changes(), id = quoted(table.row_id),
                    set = "UPDATE " + changes + " AS v SET " + column + " = ",
                    same_row = " w WHERE w." + id + " = v." + id;
  const auto of_row = [&](const std::string& rows) {
    return "(SELECT " + column + " FROM " + rows + same_row + " AND NOT (" + is_empty +
           ") LIMIT 1)";
  };
  const std::string anywhere =
      "coalesce(" + of_row("main." + quoted(table.name)) + ", " + of_row(changes) + ")";
  // The first change of a row that has none anywhere gets a new one, and then the others have it.
  return s.run((set + kNewUuid + " WHERE (" + is_empty + ") AND " + anywhere +
                " IS NULL AND kob_vid = (SELECT min(kob_vid) FROM " + changes + same_row + ");" +
                set + anywhere + " WHERE " + is_empty)
                   .c_str());
}

}  // namespace

int32_t fill_uuids(Session& s, const ColumnName& filled) {
  const auto& [table, column] = filled;
  if (!exists(s, table)) return GXE_TABLE_NOT_FOUND;
  if (!declaration_in(s, table, column)) return GXE_COLUMN_NOT_FOUND;
  if (!has_room_for_uuids(s, table, column)) return GXE_INVALID_COLUMN_TYPE;
  const std::string name = quoted(column),
                    is_empty = name + " IS NULL OR " + name + " IN ('', '" + kNoUuid + "')",
                    fill = "UPDATE main." + quoted(table) + " SET " + name + " = " + kNewUuid +
                           " WHERE " + is_empty;
  return s.alone([&] {
    const VersionedPtr versions = versioned_table(s, table);
    if (!versions) return s.run(fill.c_str());
    const BaseIsOpen open(s, *versions);
    int32_t status = s.run(fill.c_str());
    if (!status) status = fill_changes(s, *versions, name, is_empty);
    return status ? status : catch_up(s, table);
  });
}

// --- By the registration of the table ---

// Outside of a transaction every reservation is one of its own, which takes as long as a row: so
// whoever goes on gets more each time. What is left behind ids of somebody else is lost. Many
// connect for a single row, at once, and would use up all that a column of 32 bits can hold.
void reserve_row_ids(Session& s, int32_t id) {
  constexpr int64_t kFirst = 10, kMost = 400;
  ReservedIds ids =
      s.row_ids.reserved[id];  // no reference: with a failure the session forgets them all
  const std::u16string table = registered_table(s, id);
  FreeIds free{ids.next, ids.last};
  if (free.first <= free.last) free = free_ids(s, table, ids);
  if (free.first > free.last) {
    const int64_t count = std::clamp(4 * (ids.last - ids.first + 1), kFirst, kMost);
    ids.last = reserve_ids(s, table, count);
    if (!ids.last) {
      s.row_ids.reserved.erase(id);
      return s.answer(why_none(s));
    }
    ids.first = ids.last - count + 1;
    ids.may_be_undone = s.database.in_transaction();
    free = {ids.first, ids.last};
  }
  ids.next = free.last + 1;
  s.row_ids.reserved[id] = ids;
  s.answer(GXE_SUCCESS, free.first, free.last - free.first + 1);
}

int64_t another_row_id(Session& s, const std::u16string& table) {
  return reserve_ids(s, registered_table(s, row_id_column(s, table).registration_id), 1);
}

void give_back_row_ids(Session& s, End end) {
  const auto goes_back = [end](const ReservedIds& ids) {
    return ids.next <= ids.last && (end == End::kCommit || ids.may_be_undone);
  };
  const auto all = s.row_ids.reserved;  // with a failure the session forgets some
  std::erase_if(s.row_ids.reserved, [&](const auto& known) { return goes_back(known.second); });
  for (const auto& [id, ids] : all)
    if (goes_back(ids)) give_back_ids(s, registered_table(s, id), ids.next, ids.last);
}
void keep_row_ids_for_good(Session& s) {
  for (auto& [id, ids] : s.row_ids.reserved) ids.may_be_undone = false;
}

const Commands kCommands = {
    {Command::RowIdsGetRange, served<reserve_row_ids>},
    {Command::RowIdsGetRangeByName, served<reserve_named_ids>},
    {Command::RowIdsReturnRangeByName, served<return_named_ids>},
    {Command::ResetRowidSequence, served<reset_ids>},
    {Command::GetNextAincrId, served<get_next_counted>},
    {Command::TableSetAutoIncrement, served<set_counting>},  // can't be switched off
    {Command::TablePopulateUUIDColumn, served<fill_uuids>},
};

}  // namespace kob::store
