#include "server/store/tables/registered_ids.h"

#include "base/protocol/registration_record.h"
#include "own/tables/row_id_column.h"
#include "own/versions/versioned_tables.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/tables/relations.h"

namespace kob::store {

bool RowIdColumn::is(std::u16string_view column) const {
  return type != GX_ROWID_NONE && is_same_name(column, name);
}

namespace {

RowIdColumn read_row_id_column(Session& s, std::u16string_view table) {
  using enum registration_flag::Flag;
  RowIdColumn column;
  column.table = table;
  Statement row = ask_catalogue(
      s, "SELECT reg_id, rowid_column, object_flags FROM kob_registry WHERE table_name = ?");
  if (!row.ok() || !row.bind(1, table).step()) return column;
  column.registration_id = static_cast<int32_t>(row.number(0));
  column.name = row.text(1);
  const int64_t flags = row.number(2);
  if (flags & kRowId)
    column.type = static_cast<int16_t>((flags & kMaintained ? GX_ROWID_ENGINE : GX_ROWID_USER) +
                                       (flags & kRowId64 ? 3 : 0));
  if (column.is_maintained()) {
    const std::optional<Relation> relation = find_relation(s, table);
    column.shows_others = relation && relation->shows_others();
  }
  return column;
}

}  // namespace

RowIdColumn row_id_column(Session& s, std::u16string_view table) {
  RowIdColumn ids = *s.row_id_columns.get(
      s, table, [&] { return std::make_shared<const RowIdColumn>(read_row_id_column(s, table)); });
  if (ids.type != GX_ROWID_NONE && has_lost_ids(s, ids)) ids.type = GX_ROWID_NONE;
  return ids;
}

FreeIds free_ids(Session& s, const std::u16string& table, const ReservedIds& ids) {
  // Who may only add rows is told by the table itself.
  if (!may_read(s, table)) return {ids.next, ids.last};
  const auto is_among_them = [](const std::string& id) {
    return " WHERE " + id + " >= ?1 AND " + id + " <= ?2";
  };
  const std::string key = row_id_of(s, table);
  std::string sql = "SELECT " + key + " AS id FROM " + stored_table(table) + is_among_them(key);
  if (const VersionedPtr versions = versioned_table(s, table); versions && !versions->hides_rows) {
    const std::string id = quoted(versions->row_id);
    sql += " UNION SELECT " + id + " FROM " + versions->changes() + is_among_them(id);
  }
  Statement row = s.database.prepare(sql + " ORDER BY 1");
  row.bind(1, ids.next).bind(2, ids.last);
  FreeIds free{ids.next, ids.last};
  while (row.step()) {
    if (row.number(0) > free.first) return {free.first, row.number(0) - 1};
    ++free.first;
  }
  return free;
}

std::u16string registered_table(Session& s, int32_t registration_id) {
  Statement row = ask_catalogue(s, "SELECT table_name FROM kob_registry WHERE reg_id = ?");
  return row.ok() && row.bind(1, int64_t{registration_id}).step() ? row.text(0) : u"";
}

// Only the last that were given can be given again.
int32_t return_row_ids(Session& s, int32_t id, int64_t count, int64_t next) {
  const auto found = s.row_ids.reserved.find(id);
  if (found != s.row_ids.reserved.end()) {
    ReservedIds& ids = found->second;
    if (next >= ids.first && next < ids.next && count == ids.next - next) ids.next = next;
  }
  return GXE_SUCCESS;
}

const Commands kCommands = {
    {Command::RowIdsReturnRange, served<return_row_ids>},
};

}  // namespace kob::store
