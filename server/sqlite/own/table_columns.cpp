#include "own/table_columns.h"

#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <optional>

#include "client/protocol/column_record.h"
#include "client/protocol/registration_record.h"
#include "own/archives.h"
#include "own/catalogue.h"
#include "own/columns.h"
#include "own/drop_column.h"
#include "own/fulltext.h"
#include "own/generated_values.h"
#include "own/layer_index.h"
#include "own/row_id_column.h"
#include "own/schema_changes.h"
#include "own/table_definition.h"
#include "own/versioned_tables.h"
#include "server/store/database/condition.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

using enum column_flag::Flag;

int32_t size_of_date(bool date_only, bool time_only) {
  return date_only ? GX_SIZE_DATE_ONLY : time_only ? GX_SIZE_TIME_ONLY : 0;
}

// --- Types of columns that are there ---

bool is_number(int32_t type) {
  return (type >= GX_INT16_TYPE && type <= GX_FLOAT64_TYPE) || type == GX_INT64_TYPE;
}
bool is_text(int32_t type) {
  return type == GX_STRING_TYPE || (type >= GX_CLOB_TYPE && type <= GX_NCLOB_TYPE);
}
// Does SQLite keep the meaning of the values when their column gets the other type?
bool can_become(int32_t from, int32_t to) {
  return from == to || ((is_number(from) || is_text(from)) && (is_number(to) || is_text(to)));
}

// Which values of a column are none of its type? Empty when all of them fit.
template <class T>
std::string outside(const std::string& name) {
  return name + " NOT BETWEEN " + std::to_string(std::numeric_limits<T>::min()) + " AND " +
         std::to_string(std::numeric_limits<T>::max()) + " OR " + name + " <> CAST(" + name +
         " AS INTEGER)";
}
std::string misfits(const GX_COLUMN_DEF& column) {
  const std::string name = quoted(view(column.column_name));
  const std::string no_number = "typeof(" + name + ") IN ('text', 'blob')";
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return no_number + " OR " + outside<int16_t>(name);
    case GX_INT32_TYPE:
      return no_number + " OR " + outside<int32_t>(name);
    case GX_INT64_TYPE:
      return no_number + " OR " + outside<int64_t>(name);
    case GX_FLOAT32_TYPE:
    case GX_FLOAT64_TYPE:
      return no_number;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return column.size > 0 ? "length(" + name + ") > " + std::to_string(column.size) : "";
    default:
      return "";
  }
}

int64_t last_given_id(Session& s, std::u16string_view table) {
  Statement row = s.database.prepare("SELECT seq FROM main.sqlite_sequence WHERE name = ?");
  return row.ok() && row.bind(1, table).step() ? row.number(0) : 0;
}

// The counter of ids and the spatial indexes go along.
int32_t replace_table(Session& s, std::u16string_view table, const TableDefinition& definition) {
  const std::string all = names_of_stored(columns_of(s, table));
  const int64_t last_id = last_given_id(s, table);
  if (int32_t status = make_table_anew(s, table, definition, all, all + " FROM " + quoted(table)))
    return status;
  if (int32_t status = last_id ? count_from(s, table, last_id + 1) : 0) return status;
  return fill_indexes(s, table);
}

// SQLite adds no column whose default is an expression. Each row, old or new, gets its own UUID.
int32_t add_uuids(Session& s, std::u16string_view table, std::u16string_view column) {
  TableDefinition definition;
  if (int32_t status = find_definition(s, table, &definition)) return status;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  if (place_of(columns, column) >= 0) return GXE_COLUMN_EXISTS;
  definition.parts.insert(definition.parts.begin() + static_cast<ptrdiff_t>(columns.size()),
                          quoted(column) + " uuid NOT NULL DEFAULT (" + kNewUuid + ")");
  return replace_table(s, table, definition);
}

int32_t make_anew(Session& s, std::u16string_view table, int place, const GX_COLUMN_DEF& column) {
  TableDefinition definition;
  if (int32_t status = find_definition(s, table, &definition)) return status;
  const std::vector<ColumnOfTable> columns = columns_of(s, table);
  if (columns[place].is_key || columns[place].is_computed) return GXE_INVALID_COLUMN_TYPE;
  definition.parts[place] =
      with_type(definition.parts[place], declaration_of(column), column.nulls_allowed);
  if (int32_t status = replace_table(s, table, definition)) return status;
  const std::string wrong = misfits(column);
  if (wrong.empty()) return GXE_SUCCESS;
  Statement row = s.database.prepare("SELECT 1 FROM " + quoted(table) + " WHERE " + wrong);
  return row.step() ? GXE_INVALID_COLUMN_VALUE : GXE_SUCCESS;
}

// Gives the column of that name its type, size and nulls.
int32_t change_type(Session& s, std::u16string_view table, GX_COLUMN_DEF column) {
  if (int32_t status = check_users_table(s, table)) return status;
  Cursor cursor(s.channel());
  if (int32_t status = describe_columns(s, table, &cursor)) return status;
  put(column.column_name, column_name(s, table, view(column.column_name)));
  const int place = place_of(columns_of(s, table), view(column.column_name));
  if (place < 0 || place >= cursor.row.num_columns) return GXE_COLUMN_NOT_FOUND;
  const GX_COLUMN_DEF& present = cursor.row.columns[place];
  if (!present.nulls_allowed == !column.nulls_allowed && present.kob_type == column.kob_type &&
      declaration_of(present) == declaration_of(column))
    return GXE_SUCCESS;
  const bool is_kept = present.kob_type == GX_SHAPE_TYPE || present.kob_type == GX_RASTER_TYPE;
  if (is_kept || !can_become(present.kob_type, column.kob_type)) return GXE_INVALID_COLUMN_TYPE;
  return make_anew(s, table, place, column);
}

int32_t rename(Session& s, std::u16string_view table, std::u16string_view from,
               std::u16string_view to) {
  if (int32_t status = check_text(to)) return status;
  if (int32_t status = check_users_table(s, table)) return status;
  return change_schema(s, [&] {
    return s.run(("ALTER TABLE " + quoted(table) + " RENAME COLUMN " + quoted(from) + " TO " +
                  quoted(new_column_name(table, to)))
                     .c_str());
  });
}

int32_t describe_as(Session& s, std::u16string_view table, const GX_COLUMNINFO& column) {
  if (int32_t status = make_catalogue(s)) return status;
  Statement row = s.database.prepare(
      "INSERT INTO kob_columns SELECT ?1, ?2, ?3, ?4 | (ifnull(max(mark), 0) & ?5) FROM "
      "kob_columns WHERE table_name = ?1 AND column_name = ?2");
  row.bind(5, kLongIds);
  row.bind(1, table).bind(2, view(column.column_name)).bind(3, view(column.description));
  return row.bind(4, column.flags & kMvl).run() ? GXE_SUCCESS : s.dbms_error();
}

// --- New columns ---

}  // namespace

int32_t add_column(Session& s, std::u16string_view table, std::u16string_view name,
                   const std::string& declaration) {
  if (declaration.empty()) return GXE_INVALID_COLUMN_TYPE;
  if (int32_t status = check_text(name)) return status;
  if (int32_t status = check_users_table(s, table)) return status;
  const std::string sql = "ALTER TABLE " + quoted(table) + " ADD COLUMN " +
                          quoted(new_column_name(table, name)) + " " + declaration;
  if (int32_t status = keep_row_ids(s, [&] { return s.run(sql.c_str()); })) return status;
  const int32_t archived = check_archives(s);
  return archived ? archived : follow_versioned_tables(s);
}

namespace {

GX_COLUMN_DEF definition_of(const GX_COLUMN_METADATA& column) {
  GX_COLUMN_DEF definition{};
  put(definition.column_name, view(column.column_name));
  definition.kob_type = column.kob_type;
  const int32_t half = column.shape_types;  // of a date
  definition.size =
      column.kob_type == GX_DATE_TYPE ? size_of_date(half & 2, half & 4) : column.precision;
  definition.decimal_digits = static_cast<int16_t>(column.decimal_digits);
  definition.nulls_allowed = column.nulls_allowed;
  return definition;
}

// SQLite adds no column that is declared as unique, but takes an index for it.
int32_t make_unique(Session& s, std::u16string_view table, std::u16string_view column) {
  const std::u16string index = u"unique_" + std::u16string(table) + u"_" + std::u16string(column);
  return s.run(("CREATE UNIQUE INDEX " + quoted(index) + " ON " + quoted(table) + " (" +
                quoted(column) + ")")
                   .c_str());
}

int32_t add(Session& s, std::u16string_view table, GX_COLUMN_METADATA column) {
  if (column.auto_incrementing) return GXE_DBMS_UNSUPPORTED;
  if (int32_t status = check_users_table(s, table)) return status;
  const std::u16string name = new_column_name(table, view(column.column_name));
  const bool is_unique = std::exchange(column.unique, 0) != 0;
  if (is_unique && versioned_table(s, table)) return GXE_NO_UNIQUE_INDEX_ON_MULTIVERSION;
  std::string declaration;
  if (int32_t status = declare(column, &declaration)) return status;
  if (int32_t status = add_column(s, table, name, declaration)) return status;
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
              const GX_COLUMN_METADATA& to) {
  const auto stays = [&](auto field) { return !(from.*field) == !(to.*field); };
  if (!stays(&GX_COLUMN_METADATA::unique) || !stays(&GX_COLUMN_METADATA::auto_incrementing) ||
      !stays(&GX_COLUMN_METADATA::is_virtual_column) ||
      view(from.default_value) != view(to.default_value))
    return GXE_DBMS_UNSUPPORTED;
  if (view(from.column_name) != view(to.column_name))
    if (int32_t status = rename(s, table, view(from.column_name), view(to.column_name)))
      return status;
  return change_type(s, table, definition_of(to));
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

std::optional<std::string> default_literal(int32_t type, std::u16string_view value) {
  std::string text = to_utf8(value);
  for (const char* word : {"CURRENT_TIMESTAMP", "CURRENT_DATE", "CURRENT_TIME"})
    if (sqlite3_stricmp(text.c_str(), word) == 0) return text;
  if (is_number(type)) {
    const size_t sign = text.starts_with('+');
    const char* end = text.data() + text.size();
    double number = 0;
    const auto read = std::from_chars(text.data() + sign, end, number);
    if (read.ec != std::errc() || read.ptr != end || !std::isfinite(number)) return std::nullopt;
    return text;
  }
  for (size_t i = 0; (i = text.find('\'', i)) != text.npos; i += 2) text.insert(i, 1, '\'');
  return "'" + text + "'";
}

int32_t declare(const GX_COLUMN_METADATA& column, std::string* declaration) {
  *declaration =
      column.kob_type == GX_SHAPE_TYPE ? "geometry" : declaration_of(definition_of(column));
  if (declaration->empty()) return GXE_INVALID_COLUMN_TYPE;
  const std::u16string_view value = view(column.default_value);
  if (!value.empty() && column.is_virtual_column) {
    *declaration += " AS (" + piece_of_sql(value) + ")";
  } else if (!value.empty() && (column.shape_types & column_modifier::kDefaultIsSql)) {
    *declaration += " DEFAULT (" + piece_of_sql(value) + ")";
  } else if (!value.empty()) {
    const auto constant = default_literal(column.kob_type, value);
    if (!constant) return GXE_INVALID_COLUMN_VALUE;
    *declaration += " DEFAULT " + *constant;
  }
  if (column.unique) *declaration += " UNIQUE";
  if (!column.nulls_allowed) *declaration += " NOT NULL";
  return GXE_SUCCESS;
}

int32_t describe_columns(Session& s, std::u16string_view table, Cursor* cursor) {
  // As a query describes them: what has no declared type has that of its values.
  if (int32_t status = cursor->prepare(s, "SELECT * FROM " + quoted(table))) return status;
  if (int32_t status = cursor->describe_result(s)) return status;
  Statement row = s.database.prepare("SELECT cid FROM pragma_table_xinfo(?) WHERE \"notnull\"");
  row.bind(1, table);
  while (row.step())
    if (row.number(0) < cursor->row.num_columns)
      cursor->row.columns[row.number(0)].nulls_allowed = 0;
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
    status = s.alone([&] {
      if (!has_uuids) return add_column(s, table, name, declaration);
      const int32_t refused = check_users_table(s, table);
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

void drop_named_column(Session& s) {
  const std::u16string table = read_table(s), column = read_column(s, table);
  const LayerPtr layer = find_layer(s, table, column);
  if (int32_t status = check_users_table(s, table)) return s.answer(status);
  s.answer(layer ? s.alone([&] { return drop_layer(s, *layer); })
                 : change_schema(s, [&] { return drop_column(s, table, column); }));
}

void rename_column(Session& s) {
  const std::u16string table = read_table(s), from = read_column(s, table),
                       to = s.read_dynamic_text();
  s.answer(rename(s, table, from, to));
}

void list_columns(Session& s) {
  const std::u16string table = read_table(s);
  Cursor cursor(s.channel());
  if (int32_t status = describe_columns(s, table, &cursor)) return s.answer(status);
  std::vector<GX_COLUMNINFO> columns;
  for (int16_t i = 0; i < cursor.row.num_columns; ++i)
    columns.push_back(
        information_of(cursor.row.columns[i], std::u16string_view(table).substr(0, 159)));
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
