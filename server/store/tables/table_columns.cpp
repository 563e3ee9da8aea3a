#include "server/store/tables/table_columns.h"

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <optional>

#include "base/protocol/column_record.h"
#include "base/protocol/registration_record.h"
#include "own/database/columns.h"
#include "own/layers/layer_index.h"
#include "own/tables/fulltext.h"
#include "own/tables/row_id_column.h"
#include "own/tables/whole_numbers.h"
#include "own/versions/history_table.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/condition.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/column_changes.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/drop_column.h"
#include "server/store/tables/schema_changes.h"

namespace kob::store {
namespace {

using enum column_flag::Flag;

// Gives the column of that name its type, size and nulls.
int32_t change_type(Session& s, std::u16string_view table, GX_COLUMN_DEF column) {
  if (int32_t status = check_users_table(s, table)) return status;
  Cursor cursor(s.channel());
  if (int32_t status = describe_columns(s, table, &cursor)) return status;
  put(column.column_name, column_name(s, table, view(column.column_name)));
  const int place = place_of(columns_of(s, table), view(column.column_name));
  if (place < 0 || place >= cursor.row.num_columns) return GXE_COLUMN_NOT_FOUND;
  GX_COLUMN_DEF present = cursor.row.columns[place];
  // Ids that are registered with 64 bits are told as such, whatever their column has room for.
  const bool has_own_type = !kLongIds && present.row_id_type >= GX_ROWID_ENGINE_64;
  if (const auto own =
          has_own_type ? declaration_in(s, table, view(present.column_name)) : std::nullopt)
    present.kob_type = type_of(to_utf8(*own)).kob_type;
  if (!present.nulls_allowed == !column.nulls_allowed && present.kob_type == column.kob_type &&
      declaration_of(present) == declaration_of(column) &&
      (!holds_numbers(present.kob_type) || has_same_digits(present, column)) &&
      declares_numbers(s, table, present))
    return GXE_SUCCESS;
  const bool is_kept = present.kob_type == GX_SHAPE_TYPE || present.kob_type == GX_RASTER_TYPE;
  return is_kept ? GXE_INVALID_COLUMN_TYPE : change_declaration(s, table, place, present, column);
}

int32_t rename(Session& s, std::u16string_view table, std::u16string_view given,
               std::u16string_view new_name) {
  const std::u16string to = new_column_name(table, new_name);
  if (int32_t status = check_new_part(to)) return status;
  std::u16string from;
  if (int32_t status = find_changed_column(s, table, given, &from)) return status;
  if (from == to) return GXE_SUCCESS;
  return s.whole([&] {
    const int32_t status = change_schema(s, [&] {
      return s.run(("ALTER TABLE " + quoted_table(table) + " RENAME COLUMN " + quoted(from) +
                    " TO " + quoted(to))
                       .c_str());
    });
    if (!status) rename_in_multiversion_view(s, table, from, to);
    return status;
  });
}

int32_t describe_as(Session& s, std::u16string_view table, const GX_COLUMNINFO& column) {
  if (int32_t status = make_catalogue(s)) return status;
  Statement row = s.database.prepare(
      "INSERT INTO kob_columns SELECT ?1, ?2, ?3, ?4 | (coalesce(max(mark), 0) & ?5) FROM "
      "kob_columns WHERE table_name = ?1 AND column_name = ?2 ON CONFLICT (table_name, "
      "column_name) DO UPDATE SET description = excluded.description, mark = excluded.mark");
  row.bind(5, kLongIds);
  row.bind(1, table).bind(2, view(column.column_name)).bind(3, view(column.description));
  return row.bind(4, column.flags & kMvl).run() ? GXE_SUCCESS : s.dbms_error();
}

// --- New columns ---

}  // namespace

int32_t add_column(Session& s, std::u16string_view table, std::u16string_view given,
                   const std::string& declaration) {
  const std::u16string name = new_column_name(table, given);
  if (declaration.empty()) return GXE_INVALID_COLUMN_TYPE;
  if (int32_t status = check_new_part(name)) return status;
  if (int32_t status = check_users_table(s, table)) return status;
  if (int32_t status = keep_row_ids(s, [&] { return add_declared(s, table, name, declaration); }))
    return status;
  const int32_t status = follow_versioned_tables(s);
  if (!status) add_to_multiversion_view(s, table);
  return status ? status : follow_archives(s);
}

namespace {

int32_t add(Session& s, std::u16string_view table, GX_COLUMN_METADATA column) {
  if (column.auto_incrementing) return GXE_DBMS_UNSUPPORTED;
  if (int32_t status = check_users_table(s, table)) return status;
  const std::u16string name = new_column_name(table, view(column.column_name));
  const bool is_unique = std::exchange(column.unique, 0) != 0;
  if (is_unique && versioned_table(s, table)) return GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION;
  if (int32_t status = check_column_type(s, column.kob_type)) return status;
  std::string declaration;
  if (int32_t status = declare(s, column, &declaration)) return status;
  if (int32_t status = add_column(s, table, name, declaration)) return status;
  const GX_COLUMN_DEF definition = definition_of(column);
  if (int32_t status = note_digits(s, table, {&definition, 1})) return status;
  return is_unique ? make_unique(s, table, name) : GXE_SUCCESS;
}

class ReceivedMetadata {
 public:
  explicit ReceivedMetadata(Session& s) { s.pass(CH_read_column_metadata, &column_); }
  ~ReceivedMetadata() { std::free(column_.default_value); }
  ReceivedMetadata(const ReceivedMetadata&) = delete;
  const GX_COLUMN_METADATA& operator*() const { return column_; }

 private:
  GX_COLUMN_METADATA column_{};
};

int32_t alter(Session& s, std::u16string_view table, const GX_COLUMN_METADATA& from,
              GX_COLUMN_METADATA to) {
  const auto stays = [&](auto field) { return !(from.*field) == !(to.*field); };
  const bool has_other_default = view(from.default_value) != view(to.default_value);
  if (!stays(&GX_COLUMN_METADATA::auto_incrementing) ||
      !stays(&GX_COLUMN_METADATA::is_virtual_column) || (has_other_default && to.is_virtual_column))
    return GXE_DBMS_UNSUPPORTED;
  if (view(from.column_name) != view(to.column_name))
    if (int32_t status = rename(s, table, view(from.column_name), view(to.column_name)))
      return status;
  const std::u16string name = column_name(s, table, view(to.column_name));
  put(to.column_name, name);
  int32_t status = change_type(s, table, definition_of(to));
  if (!status && has_other_default) status = change_default(s, table, to);
  if (status || stays(&GX_COLUMN_METADATA::unique)) return status;
  if (!to.unique) return end_unique(s, table, name);
  return versioned_table(s, table) ? int32_t{GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION}
                                   : make_unique(s, table, name);
}

// --- Lists ---

GX_COLUMNINFO information_of(const GX_COLUMN_DEF& column, std::u16string_view table) {
  GX_COLUMNINFO info{};
  memcpy(info.tag, "CoL", 4);
  put(info.table_name, table);
  put(info.column_name, view(column.column_name));
  info.kob_type = column.kob_type;
  info.size = column.size;
  info.decimal_digits = column.decimal_digits;
  const int32_t row_id = column.row_id_type;
  if (row_id != GX_ROWID_NONE) info.flags |= kRowId;
  if (row_id == GX_ROWID_ENGINE || row_id == GX_ROWID_ENGINE_64) info.flags |= kMaintained;
  if (column.nulls_allowed) info.flags |= kNulls;
  if (column.kob_type == GX_DATE_TYPE && column.size < 0) {
    info.flags |= column.size == GX_SIZE_DATE_ONLY ? kDateOnly : kTimeOnly;
    info.size = 0;
  }
  return info;
}

void add_descriptions(Session& s, std::u16string_view table, std::vector<GX_COLUMNINFO>* columns) {
  Statement row = ask_catalogue(
      s, "SELECT description, mark FROM kob_columns WHERE table_name = ? AND column_name = ?");
  for (GX_COLUMNINFO& column : *columns) {
    if (!row.ok()) return;
    row.reset();
    if (!row.bind(1, table).bind(2, view(column.column_name)).step()) continue;
    put(column.description, row.text(0));
    column.flags |= row.number(1) & kMvl;
  }
}

}  // namespace

int32_t describe_columns(Session& s, std::u16string_view table, Cursor* cursor) {
  if (int32_t status = cursor->prepare(s, "SELECT * FROM " + quoted_table(table))) return status;
  if (int32_t status = cursor->describe_result(s)) return status;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  for (size_t i = 0; i < std::min<size_t>(columns.size(), cursor->row.num_columns); ++i)
    if (columns[i].is_not_null) cursor->row.columns[i].nulls_allowed = 0;
  return GXE_SUCCESS;
}

void add_described_column(Session& s) {
  const std::u16string table = read_table(s);
  GX_COLUMN_DEF* columns = nullptr;
  int16_t count = 0;
  s.pass(CH_read_column_def, &count, &columns);
  const std::unique_ptr<GX_COLUMN_DEF, decltype(&std::free)> owner(columns, std::free);
  int32_t status = GXE_INVALID_COLUMN_DEFINITION;
  if (count == 1) {
    std::string declaration = declaration_of(*columns);
    if (!declaration.empty() && !columns->nulls_allowed) declaration += " NOT NULL";
    const std::u16string name = new_column_name(table, view(columns->column_name));
    const bool has_uuids = columns->kob_type == GX_UUID_TYPE && !columns->nulls_allowed;
    status = s.alone([&]() -> int32_t {
      if (int32_t refused = check_column_type(s, columns->kob_type)) return refused;
      if (!has_uuids) {
        const int32_t added = add_column(s, table, name, declaration);
        return added ? added : note_digits(s, table, {columns, 1});
      }
      int32_t refused = check_users_table(s, table);
      if (!refused) refused = check_new_part(name);
      return refused ? refused : add_uuids(s, table, name);
    });
  }
  s.answer(status);
}

void add_column_with_metadata(Session& s) {
  const std::u16string table = read_table(s);
  const ReceivedMetadata column(s);
  s.answer(s.alone([&] { return add(s, table, *column); }));
}

void alter_column(Session& s) {
  const std::u16string table = read_table(s);
  GX_COLUMNINFO info{};
  s.pass(CH_read_registered_column, &info);
  GX_COLUMN_DEF column{};
  put(column.column_name, view(info.column_name).substr(0, 128));
  column.kob_type = info.kob_type;
  column.size = info.kob_type == GX_DATE_TYPE
                    ? size_of_date(info.flags & kDateOnly, info.flags & kTimeOnly)
                    : info.size;
  column.decimal_digits = static_cast<int16_t>(info.decimal_digits);
  column.nulls_allowed = (info.flags & kNulls) != 0;
  s.answer(s.alone([&] {
    put(info.column_name, column_name(s, table, view(info.column_name)));
    const int32_t status = change_type(s, table, column);
    return status ? status : describe_as(s, table, info);
  }));
}

void alter_column_with_metadata(Session& s) {
  const std::u16string table = read_table(s);
  const ReceivedMetadata from(s), to(s);
  s.answer(s.alone([&] { return alter(s, table, *from, *to); }));
}

int32_t drop_column(Session& s, std::u16string_view table, std::u16string_view column) {
  if (const auto rasters = find_raster_column(s, table, column))
    if (int32_t status = forget_raster_column(s, *rasters)) return status;
  const int32_t status = release_from_fulltext(s, table, column);
  return status ? status : drop_bare_column(s, table, column);
}

int32_t drop_named_column(Session& s, const TableName& table, const Text& given) {
  std::u16string column;
  if (int32_t status = find_changed_column(s, table, given, &column)) return status;
  const LayerPtr layer = find_layer(s, table, column);
  return layer ? alone_with(s, *layer, [&](const Layer& now) { return drop_layer(s, now); })
               : change_schema(s, [&] { return drop_column(s, table, column); });
}

int32_t rename_column(Session& s, const TableName& table, const Text& from, const Text& to) {
  return rename(s, table, from, to);
}

void list_columns(Session& s) {
  const std::u16string table = read_table(s);
  Cursor cursor(s.channel());
  if (int32_t status = describe_columns(s, table, &cursor)) return s.answer(status);
  std::vector<GX_COLUMNINFO> columns;
  const std::u16string told = told_name(table).substr(0, 159);
  for (int16_t i = 0; i < cursor.row.num_columns; ++i)
    columns.push_back(information_of(cursor.row.columns[i], told));
  add_descriptions(s, table, &columns);
  s.answer_list(CH_write_registered_column_list, columns);
}

const Commands kCommands = {
    {Command::TableAddColumn, served<add_described_column>},
    {Command::DbmsTableAddColumnWithMetadata, served<add_column_with_metadata>},
    {Command::TableAlterColumn, served<alter_column>},
    {Command::DbmsTableAlterColumnWithMetadata, served<alter_column_with_metadata>},
    {Command::TableDropColumn, served<drop_named_column>},  // with the layer that it is
    {Command::TableRenameColumn, served<rename_column>},
    {Command::TableGetColumnList, served<list_columns>},
};

}  // namespace kob::store
