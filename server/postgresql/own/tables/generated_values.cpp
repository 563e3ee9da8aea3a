// Numbers that a table gives: ids of rows, and UUIDs.
#include <algorithm>
#include <unordered_set>
#include <utility>

#include "base/system/decimal.h"
#include "own/database/columns.h"
#include "own/session/catalogue.h"
#include "own/session/names_of_session.h"
#include "own/tables/privileges.h"
#include "own/tables/row_id_column.h"
#include "own/tables/row_key.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

struct CountedTable {
  std::u16string name, column;
  int32_t status = GXE_SUCCESS;
};
// By its registered ids, or by the one column that counts.
CountedTable find_counted(Session& s, std::u16string_view name) {
  changes_of(s, name);  // it may have gone
  const RowIdColumn ids = row_id_column(s, name);
  if (ids.is_maintained()) return {ids.table, ids.name};
  const auto found = find_relation(s, name);
  if (!found) return {u"", u"", GXE_TABLE_NOT_FOUND};
  for (const ColumnOfTable& column : columns_of(s, found->name))
    if (gives_ids(s, found->name, column.name)) return {found->name, column.name};
  return {u"", u"", GXE_INVALID_ROW_ID_COLUMN};
}

// Numbers that follow each other, drawn from the sequence of the column. Others may draw in
// between: then these are fewer than wanted, and what lies behind the gap is nobody's.
struct Reserved {
  int64_t first = 0, count = 0;
};
Reserved draw(Session& s, const CountedTable& table, int64_t count) {
  constexpr int64_t kMost = 2'000'000;  // each is drawn by itself, so many in a second
  // A row may have got a greater id than the sequence knows of.
  if (count_from(s, table.name, table.column, 1)) return {};
  Statement row = s.database.prepare(
      "WITH drawn AS MATERIALIZED (SELECT i, nextval(pg_get_serial_sequence(?1, ?2)) AS id FROM "
      "generate_series(1, ?3::bigint) i) SELECT min(id), count(*) FROM drawn WHERE id - i = "
      "(SELECT id - i FROM drawn WHERE i = 1)");
  row.bind(1, quoted_table(table.name)).bind(2, table.column).bind(3, std::min(count, kMost));
  return row.step() ? Reserved{row.number(0), row.number(1)} : Reserved();
}
// Who may add rows may count them, but PostgreSQL doesn't know that yet when he got the right by
// SQL.
Reserved reserve(Session& s, const CountedTable& table, int64_t count) {
  const Reserved first = draw(s, table, count);
  if (first.count || !s.database.backend().last_failure().is("42501")) return first;
  s.database.forget_failure();
  return let_rights_follow(s, table.name) ? draw(s, table, count) : Reserved();
}

int32_t why_none(Session& s) {
  return s.has_failed ? s.error_status : s.dbms_error();
}

// Has SQL given an id away that was free when it was drawn, PostgreSQL refuses the row, and the
// client sends it again with another one. So nobody looks before that. But rows of blocks and
// images come only once, and without an index nobody refuses anything.
bool comes_again(Session& s, const CountedTable& table) {
  const auto comes_once = [](const auto& known) {
    return known.second->settings.buffered || known.second->raster_column();
  };
  return s.error_number != kIdIsTaken && std::ranges::none_of(s.cursors, comes_once) &&
         single_key(s, table.name) == table.column;
}

}  // namespace

void reserve_named_ids(Session& s) {
  const std::u16string name = read_table(s);
  const auto count = s.read<int64_t>();
  const CountedTable table = find_counted(s, name);
  if (table.status) return s.answer(table.status);
  if (count < 1) return s.answer(GXE_INVALID_PARAMETER);
  const int16_t type = row_id_column(s, table.name).type;
  const bool is_short = type == GX_ROWID_ENGINE || type == GX_ROWID_USER;
  if (is_short && count > INT32_MAX) return s.answer(GXE_OVERFLOW_32BIT);
  const Reserved ids = reserve(s, table, count);
  s.answer(ids.count ? GXE_SUCCESS : why_none(s), ids.first, ids.count);
}

// They can't be drawn again.
void return_named_ids(Session& s) {
  const std::u16string name = read_table(s);
  s.read<int64_t>();
  s.read<int64_t>();
  s.answer(find_counted(s, name).status);
}

// Whoever loads asks again and again, and each time he gets more. Many connect for a single row,
// and would use the ids of an `integer` up with what they leave. PostgreSQL counts on whatever ids
// others have given their rows themselves.
void reserve_row_ids(Session& s, int32_t id) {
  constexpr int64_t kFirst = 10, kMost = 100'000;
  ReservedIds& ids = s.row_ids.reserved[id];
  const CountedTable table = find_counted(
      s, s.registered_tables.get(s, decimal(id), [&] { return registered_table(s, id); }));
  FreeIds free{ids.next, ids.last};
  if (free.first <= free.last && !comes_again(s, table)) free = free_ids(s, table.name, ids);
  while (free.first > free.last) {
    const int64_t before = ids.last - ids.first + 1;
    const Reserved found =
        table.status ? Reserved() : reserve(s, table, std::clamp(4 * before, kFirst, kMost));
    if (!found.count) {
      s.row_ids.reserved.erase(id);
      return s.answer(table.status ? table.status : why_none(s));
    }
    if (s.row_ids.reserved.size() == 1) s.counted_at = std::chrono::steady_clock::now();
    ids = {found.first, found.first, found.first + found.count - 1};
    free = free_ids(s, table.name, ids);
  }
  ids.next = free.last + 1;
  s.answer(GXE_SUCCESS, free.first, free.last - free.first + 1);
}

int64_t another_row_id(Session& s, const std::u16string& table) {
  const CountedTable counted = find_counted(s, table);
  const int64_t id = counted.status ? 0 : reserve(s, counted, 1).first;
  if (!id) s.database.forget_failure();  // the row is refused for what it was
  return id;
}

bool replace_taken_ids(Session& s, const std::u16string& table, std::vector<int64_t>* ids) {
  const CountedTable counted = find_counted(s, table);
  if (counted.status) return false;
  const std::string id = quoted(counted.column);
  std::unordered_set<int64_t> taken;
  Statement row = s.database.prepare("SELECT " + id + " FROM " + quoted_table(table) + " WHERE " +
                                     id + " = ANY (?::bigint[])");
  row.bind(1, std::string_view(as_array(*ids)));
  while (row.step()) taken.insert(row.number(0));
  row.reset();
  auto wanted = static_cast<int64_t>(taken.size());
  Reserved free;
  for (int64_t& present : *ids) {
    if (!taken.contains(present)) continue;
    if (!free.count) free = reserve(s, counted, wanted);
    if (!free.count) break;
    present = free.first++;
    --free.count;
    --wanted;
  }
  const bool has_replaced = !taken.empty() && !wanted;
  if (!has_replaced) s.database.forget_failure();  // the rows are refused for what they were
  return has_replaced;
}

// New rows get their ids behind all that are there.
int32_t reset_ids(Session& s, const TableName& name) {
  const CountedTable table = find_counted(s, name);
  return table.status ? table.status : count_from(s, table.name, table.column, 1);
}

void get_next_counted(Session& s) {
  const CountedTable table = find_counted(s, read_table(s));
  if (table.status) return s.answer(table.status);
  Statement sequence = s.database.prepare("SELECT pg_get_serial_sequence(?, ?)");
  sequence.bind(1, quoted_table(table.name)).bind(2, table.column);
  if (!sequence.step()) return s.answer(s.dbms_error());
  Statement row =
      s.database.prepare("SELECT last_value + is_called::int FROM " + to_utf8(sequence.text(0)));
  const int32_t status = row.step() ? GXE_SUCCESS : s.dbms_error();
  s.answer(status, row.number(0));
}

void set_counting(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const bool on = s.read<int32_t>() != 0;
  if (!find_column(s, table, column)) return s.answer(GXE_COLUMN_NOT_FOUND);
  s.answer(on ? s.alone([&] { return make_row_id_column(s, table, column, true, 1); })
              : GXE_DBMS_UNSUPPORTED);
}

namespace {

// A row that was changed at several states is one row, and has one UUID in all of them.
int32_t fill_changes(Session& s, const VersionedTable& table, const std::string& column,
                     const std::string& is_empty, const std::string& new_uuid) {
  const std::string changes = table.changes(), id = quoted(table.row_id);
  const auto of_row = [&](const std::string& rows) {
    return "(SELECT " + column + " FROM " + rows + " w WHERE w." + id + " = v." + id +
           " AND NOT (" + is_empty + ") LIMIT 1)";
  };
  return s.run(("WITH made AS MATERIALIZED (SELECT " + id + ", " + new_uuid +
                " AS kob_uuid FROM (SELECT DISTINCT " + id + " FROM " + changes + " WHERE " +
                is_empty + ") lacking) UPDATE " + changes + " v SET " + column + " = coalesce(" +
                of_row(quoted_table(table.name)) + ", " + of_row(changes) +
                ", made.kob_uuid) FROM made WHERE made." + id + " = v." + id + " AND " + is_empty)
                   .c_str());
}

}  // namespace

int32_t fill_uuids(Session& s, const ColumnName& filled) {
  const auto& [table, column] = filled;
  if (!exists(s, table)) return GXE_TABLE_NOT_FOUND;
  const auto declaration = declaration_in(s, table, column);
  if (!declaration) return GXE_COLUMN_NOT_FOUND;
  const DeclaredType type = type_of(to_utf8(*declaration));
  constexpr int32_t kLength = 38;
  const bool is_text = type.kob_type == GX_STRING_TYPE && type.size >= kLength;
  if (!is_text && type.kob_type != GX_UUID_TYPE) return GXE_INVALID_COLUMN_TYPE;
  const std::string name = quoted(column),
                    is_empty = "coalesce(" + name + "::text, '') IN ('', " +
                               (is_text ? "'{00000000-0000-0000-0000-000000000000}')"
                                        : "'00000000-0000-0000-0000-000000000000')"),
                    new_uuid = is_text ? "'{' || upper(gen_random_uuid()::text) || '}'"
                                       : "gen_random_uuid()",
                    fill = "UPDATE " + quoted_table(table) + " SET " + name + " = " + new_uuid +
                           " WHERE " + is_empty;
  const VersionedPtr versions = versioned_table(s, table);
  if (!versions) return s.run(fill.c_str());
  return s.alone([&] {
    const BaseIsOpen open(s, *versions);
    const int32_t status = s.run(fill.c_str());
    return status ? status : fill_changes(s, *versions, name, is_empty, new_uuid);
  });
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
