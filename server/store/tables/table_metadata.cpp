// The commands on descriptions of whole tables.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <utility>

#include "base/geometry/tq.h"
#include "base/protocol/column_record.h"
#include "base/protocol/coordref_record.h"
#include "own/database/dialect.h"
#include "own/layers/layer_index.h"
#include "own/tables/row_id_column.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/column_changes.h"
#include "server/store/tables/column_details.h"
#include "server/store/tables/indexes.h"
#include "server/store/tables/table_columns.h"
#include "server/store/tables/tables.h"

namespace kob::store {
namespace {

constexpr int32_t kPermissions = 2, kColumns = 4, kKey = 8, kAll = 16;
// What a shape column tells of its shapes.
constexpr uint32_t kShapeBits = 0x1f | GX_3D_MASK | GX_MULTIPART_TYPE_MASK | GX_MEASURE_MASK;

// --- Tables that are there ---

// The value that a text in quotes stands for; none for other SQL, also 'x' || 'y'.
std::optional<std::u16string> value_of(std::u16string_view text) {
  const char16_t quote = text[0];
  if (text.size() < 2 || !(quote == u'\'' || quote == u'"') || text.back() != quote) return {};
  std::u16string value;
  for (size_t i = 1; i < text.size() - 1; ++i) {
    if (text[i] == quote && (++i == text.size() - 1 || text[i] != quote)) return {};
    value += text[i];
  }
  return value;
}

struct Described {
  GX_COLUMN_METADATA column{};
  std::u16string default_value;
};

Described describe(Session& s, std::u16string_view table, const GX_COLUMN_DEF& definition,
                   uint32_t entity_flags) {
  using enum column_modifier::Modifier;
  Described result;
  GX_COLUMN_METADATA& column = result.column;
  memcpy(column.tag, "CoL", 4);
  put(column.column_name, view(definition.column_name));
  column.kob_type = definition.kob_type;
  column.nulls_allowed = definition.nulls_allowed;
  column.precision = std::max(definition.size, 0);
  column.decimal_digits = definition.decimal_digits;
  if (definition.kob_type == GX_SHAPE_TYPE) {
    column.gx_spatial_type = spatial_type_of(entity_flags);
    column.shape_types = static_cast<int32_t>(entity_flags & kShapeBits);
  } else if (definition.kob_type == GX_DATE_TYPE && definition.size < 0) {
    column.shape_types = definition.size == GX_SIZE_DATE_ONLY ? kDateOnly : kTimeOnly;
  }
  const int counts = s.database.key_column(table, view(column.column_name)).counts;
  column.auto_incrementing = column.is_read_only = counts;
  return result;
}

void describe_default(Session& s, const std::u16string& sql, int32_t size, Described* described) {
  const int32_t type = described->column.kob_type;
  if (type == GX_DATE_TYPE || type == GX_TIMESTAMP_TZ)
    if (const auto date = told_default(sql, size)) {
      described->default_value = *date;
      return;
    }
  const auto value = value_of(sql);
  described->default_value = value.value_or(sql);
  if (value && value->empty() && is_text(type)) described->default_value = kEmptyText;
  // A column that has become one of texts goes on with the number that it had.
  for (const int32_t one : {type, int32_t{GX_FLOAT64_TYPE}})
    if (value || default_literal(one, sql) == to_utf8(sql)) return;
  // A mere word may be taken for a text.
  if (s.database.prepare("SELECT " + (kBeginsClients + to_utf8(sql))).ok())
    described->column.shape_types |= column_modifier::kDefaultIsSql;
}

void add_details(Session& s, std::u16string_view table, const Cursor& cursor,
                 std::vector<Described>* columns) {
  const std::vector<ColumnDetails> details = details_of_columns(s, table);
  for (size_t i = 0; i < std::min(details.size(), columns->size()); ++i) {
    Described& described = (*columns)[i];
    described.column.unique = details[i].is_unique;
    if (!details[i].default_value.empty())
      describe_default(s, details[i].default_value, cursor.row.columns[i].size, &described);
    if (details[i].expression.empty()) continue;
    described.column.is_virtual_column = described.column.is_read_only = 1;
    described.default_value = details[i].expression;
  }
}

void write_columns(Session& s, std::u16string_view table, const Cursor& cursor) {
  std::vector<Described> columns;
  for (int16_t i = 0; i < cursor.row.num_columns; ++i)
    columns.push_back(describe(s, table, cursor.row.columns[i], cursor.row.entity_flags[i]));
  add_details(s, table, cursor, &columns);
  std::vector<GX_COLUMN_METADATA> records;
  for (Described& described : columns) {
    if (!described.default_value.empty())
      described.column.default_value = described.default_value.data();
    records.push_back(described.column);
  }
  s.pass(CH_write_column_metadata_list, records.data(), static_cast<int16_t>(records.size()));
}

// Clients know only keys with a name.
void write_key(Session& s, std::u16string_view table) {
  Key key = primary_key(s, table);
  s.write(static_cast<int32_t>(key.columns.size()));
  if (key.columns.empty()) return;
  if (key.name.empty()) (key.name = u"pk_") += table;
  s.write(key.name.substr(0, 159).c_str());
  for (const std::u16string& name : key.columns) s.write(name.substr(0, 128).c_str());
}

// --- New tables ---

struct NewTable {
  ~NewTable() {
    for (GX_COLUMN_METADATA& column : columns) std::free(column.default_value);
    TqCoordRefFree(coordref);
  }
  std::u16string name, key_name;
  std::vector<GX_COLUMN_METADATA> columns;
  std::vector<std::u16string> key;
  GX_COORDREF* coordref = nullptr;
};

void read(Session& s, NewTable* table) {
  table->name = read_table(s);
  const auto count = s.read<int32_t>();
  if (count < 0 || count > INT16_MAX) return s.check(GXE_NETWORK_IO);
  table->columns.resize(static_cast<size_t>(count));
  auto got = static_cast<int16_t>(count);
  s.pass(CH_read_column_metadata_list, table->columns.data(), &got);
  const auto num_keys = s.read<int32_t>();
  if (num_keys > 0) table->key_name = s.read_dynamic_text();
  for (int32_t i = 0; i < num_keys; ++i) table->key.push_back(s.read_dynamic_text());
  s.check(TqCoordRefCreate(&table->coordref));
  s.pass(CH_read_coordref, table->coordref);
}

bool is_in_key(const NewTable& table, std::u16string_view column) {
  return std::ranges::any_of(table.key, [&](const std::u16string& name) {
    return is_same_name(new_column_name(table.name, name), column);
  });
}

// The column whose ids the table gives. It must be the key by itself.
bool counts(const NewTable& table, const GX_COLUMN_METADATA& column) {
  return column.auto_incrementing && table.key.size() < 2 &&
         (table.key.empty() || is_same_name(new_column_name(table.name, table.key[0]),
                                            new_column_name(table.name, view(column.column_name))));
}

// Clients send an empty reference when they have none.
bool is_empty(const GX_COORDREF& c) {
  return !c.coordsys && !(c.description && *c.description) && c.falsex == 0 && c.falsey == 0 &&
         c.xyunits == 1;
}

int32_t make_layer_of(Session& s, const NewTable& table, const GX_COLUMN_METADATA& column) {
  Layer layer;
  put(layer.info.table, std::u16string_view(table.name).substr(0, 159));
  put(layer.info.spatial_column, view(column.column_name));
  layer.info.eflags =
      (static_cast<uint32_t>(column.shape_types) & kShapeBits) | GX_HIGH_PRECISION_MASK;
  if (column.nulls_allowed) layer.info.eflags |= GX_NIL_TYPE_MASK;
  if (TqCoordRefDuplicate(table.coordref, layer.info.coordref)) return GXE_OUT_OF_MEMORY;
  return make_layer(s, layer.info);
}

// `has_counter`: one of them counts up, and is the key with that.
int32_t declare_columns(Session& s, const NewTable& table, std::string* sql, bool* has_counter) {
  for (GX_COLUMN_METADATA column : table.columns) {
    const std::u16string name = new_column_name(table.name, view(column.column_name));
    if (int32_t status = check_new_part(name)) return status;
    if (is_in_key(table, name)) column.nulls_allowed = 0;  // SQLite would allow them there
    if (int32_t status = check_column_type(s, column.kob_type)) return status;
    std::string declaration = kGivesIds;
    if (!column.auto_incrementing) {
      if (int32_t status = declare(s, column, &declaration)) return status;
    } else if (std::exchange(*has_counter, true) || !counts(table, column)) {
      return s.error(GXE_DBMS_UNSUPPORTED, 0,
                     u"only one column can count up, and it is the key: not " + name);
    }
    add_to(*sql, quoted(name) + " " + declaration);
  }
  return GXE_SUCCESS;
}

// Behind the columns, or nothing.
std::string key_sql(Session& s, const NewTable& table) {
  std::string columns;
  for (const std::u16string& name : table.key)
    add_to(columns, quoted(new_column_name(table.name, name)));
  if (columns.empty()) return {};
  // Where a key is an index, that of the table which was described may still have the name.
  const bool is_named = !table.key_name.empty() && is_new_part(table.key_name) &&
                        !has_index(s, table.name, table.key_name);
  return (is_named ? ", CONSTRAINT " + quoted(table.key_name) + " " : ", ") + "PRIMARY KEY (" +
         columns + ")";
}

// What their declarations don't tell.
int32_t note_types(Session& s, const NewTable& table) {
  std::vector<GX_COLUMN_DEF> definitions;
  std::ranges::transform(table.columns, std::back_inserter(definitions), definition_of);
  if (int32_t status = note_digits(s, table.name, definitions)) return status;
  for (const GX_COLUMN_METADATA& column : table.columns)
    if (column.auto_incrementing && column.kob_type == GX_INT64_TYPE)
      if (int32_t status =
              mark_long_ids(s, table.name, new_column_name(table.name, view(column.column_name))))
        return status;
  return GXE_SUCCESS;
}

int32_t create(Session& s, const NewTable& table) {
  if (table.columns.empty()) return GXE_INVALID_COLUMN_DEFINITION;
  if (int32_t status = check_new_table(table.name)) return status;
  if (exists(s, table.name)) return GXE_TABLE_EXISTS;
  std::string columns;
  bool has_counter = false;
  if (int32_t status = declare_columns(s, table, &columns, &has_counter)) return status;
  if (!has_counter) columns += key_sql(s, table);
  Statement statement =
      s.database.prepare("CREATE TABLE " + quoted_table(table.name) + " (" + columns + ")");
  if (!statement.ok() || !statement.run()) return s.dbms_error();
  if (int32_t status = note_types(s, table)) return status;
  for (const GX_COLUMN_METADATA& column : table.columns)
    if (column.kob_type == GX_SHAPE_TYPE && !is_empty(*table.coordref))
      return make_layer_of(s, table, column);  // there is only one
  return GXE_SUCCESS;
}

}  // namespace

std::vector<ColumnDetails> details_of_columns(Session& s, std::u16string_view table) {
  std::vector<ColumnDetails> columns = declared_details(s, table);
  for (ColumnDetails& column : columns)
    for (const auto& [truth, number] : {std::pair("false", u"0"), {"true", u"1"}})
      if (is_same_word(to_utf8(column.default_value), truth)) column.default_value = number;
  return columns;
}

int32_t default_as_number(Session& s, std::u16string_view table, int place, int32_t type,
                          std::string* sql) {
  const auto columns = details_of_columns(s, table);
  if (static_cast<size_t>(place) >= columns.size()) return why_not_found(s, GXE_COLUMN_NOT_FOUND);
  const std::u16string& present = columns[place].default_value;
  if (present.empty()) return why_not_found(s, GXE_SUCCESS);
  const auto text = value_of(present);
  if (!text && !default_literal(GX_FLOAT64_TYPE, present)) return GXE_SUCCESS;
  const auto number = default_literal(type, text.value_or(present));
  if (!number)
    return s.error(GXE_INVALID_COLUMN_VALUE, 0,
                   u"the default of the column is no value of the new type: " + present);
  *sql = *number;
  return GXE_SUCCESS;
}

void get_table_metadata(Session& s) {
  constexpr int32_t kOwnerAndTable = 1;
  const std::u16string table = read_table(s);
  const auto wanted = s.read<int32_t>();
  Cursor cursor(s.channel());
  if (int32_t status = describe_columns(s, table, &cursor)) return s.answer(status);
  const int32_t permissions = permissions_on(s, table);
  const auto found = find_relation(s, table);
  // A blank stands for no owner.
  s.answer(GXE_SUCCESS, kOwnerAndTable, u" ", told_name(table).substr(0, 159).c_str(),
           int32_t{cursor.row.num_columns}, int32_t{row_id_column(s, table).registration_id != 0},
           int32_t{found && found->is_view}, int32_t{found && found->is_materialized});
  if (wanted & (kPermissions | kAll)) s.write(permissions);
  if (wanted & (kKey | kAll)) write_key(s, table);
  if (wanted & (kColumns | kAll)) write_columns(s, table, cursor);
}

void create_table_with_metadata(Session& s) {
  NewTable table;
  read(s, &table);
  s.answer(s.alone([&] { return create(s, table); }));
}

const Commands kCommands = {
    {Command::DbmsTableMetadataGet, served<get_table_metadata>},
    {Command::DbmsTableCreateWithMetadata, served<create_table_with_metadata>},
};

}  // namespace kob::store
