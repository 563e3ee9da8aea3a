#include "server/store/tables/registered_ids.h"

#include "client/protocol/registration_record.h"
#include "own/catalogue.h"
#include "own/row_id_column.h"
#include "server/store/session/commands.h"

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
  return column;
}

}  // namespace

RowIdColumn row_id_column(Session& s, std::u16string_view table) {
  RowIdColumn ids = *s.row_id_columns.get(
      s, table, [&] { return std::make_shared<const RowIdColumn>(read_row_id_column(s, table)); });
  if (ids.type != GX_ROWID_NONE && has_lost_ids(s, ids)) ids.type = GX_ROWID_NONE;
  return ids;
}

std::u16string registered_table(Session& s, int32_t registration_id) {
  Statement row = ask_catalogue(s, "SELECT table_name FROM kob_registry WHERE reg_id = ?");
  return row.ok() && row.bind(1, int64_t{registration_id}).step() ? row.text(0) : u"";
}

// Only the last that were given can be given again.
int32_t return_row_ids(Session& s, int32_t id, int64_t count, int64_t next) {
  const auto found = s.row_ids.find(id);
  if (found != s.row_ids.end()) {
    ReservedIds& ids = found->second;
    if (next >= ids.first && next < ids.next && count == ids.next - next) ids.next = next;
  }
  return GXE_SUCCESS;
}

const Commands kCommands = {
    {Command::RowIdsReturnRange, served<return_row_ids>},
};

}  // namespace kob::store
