#include "server/store/streams/cursor.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/protocol/column_record.h"
#include "base/protocol/coordref_record.h"
#include "base/protocol/layer_record.h"
#include "base/protocol/row_transfer.h"
#include "base/system/wide_string.h"
#include "own/database/columns.h"
#include "own/database/dialect.h"
#include "own/layers/layer_index.h"
#include "own/streams/client_statements.h"
#include "own/tables/row_id_column.h"
#include "own/tables/whole_numbers.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/session.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/columns_of_table.h"
#include "server/store/tables/declared_columns.h"
#include "server/store/tables/relations.h"

namespace kob::store {

Cursor::~Cursor() {
  close();
}

void Cursor::close() {
  result_.close();
  GXS_free_row_pointers(&row);
  GXS_free_parameter_pointers(&row);
  std::free(row.parameter_descs);
  std::free(row.entity_flags);
  row = {};
  columns_ = {};
  plan = {};
  told_images = {};
  rows_in_.clear();
  statement = {};
  change_ = {};
  meant_ = {};
  prepared_ = {};
  markers = {};
  writing = {};
  rows_out_.begin();
  settings.filters.forget_layer();
}

void Cursor::rest() {
  if (prepared_.since == Moment{}) return close();
  result_.close();
  prepared_.is_resting = true;
}

// --- Definitions --------------------------------------------------------------------------------

void Cursor::mean_table(Session& s, std::u16string_view name) {
  meant_ = {std::u16string(name), row_id_column(s, name).registration_id, false,
            names_of_columns(s, name)};
}

int32_t Cursor::prepare(Session& s, const std::string& sql) {
  s.database.notice_changed_tables();
  return prepare_known(s, sql);
}

int32_t Cursor::prepare_own_sql(Session& s, const std::string& given) {
  const std::string sql = kBeginsClients + given;
  meant_.is_own_sql = true;
  s.database.notice_changed_tables();
  s.database.doubt(sql);
  if (int32_t status = prepare_known(s, sql)) return status;
  // The client is told the columns that the tables of an attached file have now.
  const bool is_outdated = statement.num_columns() && s.database.has_outdated_words(statement);
  return is_outdated ? prepare_known(s, sql) : GXE_SUCCESS;
}

int32_t Cursor::prepare_change(Session& s, const StreamTable& table, const WriteChange& write) {
  change_ = {{}, write(table), {}, {}};
  if (table.is_at_state())
    change_.write = [&s, this, write, name = table.name()] {
      return write(StreamTable(s, settings.sight, name));
    };
  const int32_t status = prepare(s, change_.sql);
  return status && follow_columns(s) ? GXE_SUCCESS : status;
}

void Cursor::bind_id(int64_t id) {
  change_.id = id;
  statement.bind(markers.offset, id);
}

int32_t Cursor::write_anew(Session& s) {
  std::string sql = change_.write();
  if (sql == change_.sql) return GXE_SUCCESS;
  Statement former = std::exchange(statement, {});
  if (int32_t status = prepare(s, sql)) {
    statement = std::move(former);  // of the columns that the client writes one may have gone
    return status;
  }
  change_.sql = std::move(sql);
  change_.former.push_back(std::move(former));
  go_on_noting(change_.former.back(), statement);
  if (change_.id) bind_id(*change_.id);
  return GXE_SUCCESS;
}

bool Cursor::follow_columns(Session& s) {
  const auto is_other = [&] { return change_.write() != change_.sql; };
  return change_.write && may_try_again(s, is_other) && !write_anew(s);
}

// Rows that are gathered are bound to the statement as it is. So whoever changes columns has done
// it before them, or waits.
int32_t Cursor::keep_columns(Session& s) {
  const auto ask = [&] {
    return s.database.prepare(StreamTable(s, settings.sight, meant_.name).question_for_columns(s))
        .run();
  };
  if (!ask()) {
    s.database.forget_failure();
    look_anew(s);
    if (!ask()) return s.dbms_error();
  }
  return write_anew(s);
}

int32_t Cursor::prepare_known(Session& s, const std::string& sql) {
  result_.close();
  prepared_ = {.names_stamp = s.names_stamp};
  statement = prepare_for(s, sql, marker_types(*this));
  ask_for_extras(s, &statement);
  look_for_writers(s, statement, meant_.is_own_sql);
  if (statement.ok()) return GXE_SUCCESS;
  // A text that holds nothing but a comment prepares to nothing.
  return statement.says_nothing() ? s.error(GXE_DBMS_ERROR, kMisuse, u"there is no statement")
                                  : s.dbms_error();
}

int32_t Cursor::prepare_query(Session& s, Query query, ReadBy reader) {
  plan.query = std::move(query);
  if (int32_t status = plan_query(s, settings, reader, &plan)) return status;
  settings.filters.have_changed = false;
  return prepare_known(s, plan.sql);
}

// How clients ask for the time, as a date. Other Julian days are numbers.
constexpr std::u16string_view kClock = u"JULIANDAY ('now')";

// What is known of the table whose columns come.
struct Cursor::KnownTable {
  int32_t look(Session& s, const Origin& origin) {
    if (row_id.table == origin.table) return GXE_SUCCESS;
    row_id = row_id_column(s, origin.table);
    layers = layers_of(s, origin.table);
    rasters = shown_raster_columns(s, origin);
    return s.has_failed ? s.error_status : GXE_SUCCESS;  // shapes must not pass for plain objects
  }
  // 0 for a column without rasters.
  int32_t raster_column(std::u16string_view name) const {
    const auto found = std::ranges::find_if(
        rasters, [&](const RasterColumn& column) { return is_same_name(column.name, name); });
    return found == rasters.end() ? 0 : static_cast<int32_t>(found->id);
  }

  RowIdColumn row_id;
  std::vector<LayerPtr> layers;
  std::vector<RasterColumn> rasters;
};

// Its name and type, as the result tells them.
void Cursor::name_column(const Statement& result, int i, bool is_id) {
  GX_COLUMN_DEF& column = columns_.all[i];
  const std::u16string name = result.column_name(i);
  put(column.column_name, std::u16string_view(name).substr(0, 128));
  const char* declaration = result.declaration(i);
  if (declaration) columns_.declarations[i] = declaration;
  const DeclaredType type = is_id              ? DeclaredType{GX_INT64_TYPE, 0}
                            : name == kClock   ? DeclaredType{GX_DATE_TYPE, 0}
                            : computed_type(i) ? *computed_type(i)
                                               : type_of(declaration ? declaration : "");
  column.kob_type = type.kob_type;
  column.size = type.size;
  column.decimal_digits = type.decimal_digits;
  column.nulls_allowed = 1;
  column.row_id_type = GX_ROWID_NONE;
}

// What the table knows of the column from which the values come.
int32_t Cursor::take_column(Session& s, const Statement& result, const Origin& origin, int i,
                            KnownTable* table) {
  GX_COLUMN_DEF& column = columns_.all[i];
  take_marks(origin, &column);
  if (origin) {
    if (int32_t status = table->look(s, origin)) return status;
    columns_.layers[i] = layer_of_result(s, result, i, layer_of(table->layers, origin.column));
  }
  if (columns_.layers[i]) {
    column.kob_type = GX_SHAPE_TYPE;
    row.entity_flags[i] = columns_.layers[i]->info.eflags;
    columns_.shapes[i] = std::make_unique<ShapeColumn>(s, *columns_.layers[i]);
  }
  if (column.kob_type == kTypeOfRasterIds) {
    if (origin) columns_.rasters[i] = table->raster_column(origin.column);
    // In a copy of a table they are mere numbers.
    column.kob_type = columns_.rasters[i] ? GX_RASTER_TYPE : GX_INT32_TYPE;
  }
  if (!origin) return GXE_SUCCESS;
  if (table->row_id.is(origin.column)) {
    column.row_id_type = table->row_id.type;
    if (column.row_id_type >= GX_ROWID_ENGINE_64) column.kob_type = GX_INT64_TYPE;
  }
  const std::string& declaration = columns_.declarations[i];
  if (!declaration.empty() &&
      (column.kob_type == GX_INT16_TYPE || column.kob_type == GX_INT32_TYPE))
    column.kob_type = type_of_numbers(s, origin, declaration, column.kob_type);
  if (!declaration.empty() && column.kob_type == GX_STRING_TYPE)
    take_type_of_values(s, origin, declaration, &column);
  return GXE_SUCCESS;
}

int32_t Cursor::take_columns(Session& s, const Statement& result, bool ends_with_id) {
  const int count = result.num_columns() - plan.query.has_row_ids - plan.test.num_columns();
  columns_.all.assign(count, {});
  columns_.declarations.assign(count, {});
  columns_.layers.assign(count, nullptr);
  columns_.shapes.clear();
  columns_.shapes.resize(count);
  columns_.rasters.assign(count, 0);
  std::free(row.entity_flags);
  row.entity_flags = static_cast<uint32_t*>(std::calloc(std::max(count, 1), sizeof(uint32_t)));
  if (!row.entity_flags) return GXE_OUT_OF_MEMORY;
  KnownTable table;
  for (int i = 0; i < count; ++i) {
    name_column(result, i, ends_with_id && i == count - 1);
    // What several SELECTs have in common is no table's.
    const bool is_common = computed_type(i) && result.declaration(i);
    const Origin origin = is_common ? Origin{} : result.origin(i);
    if (int32_t status = take_column(s, result, origin, i, &table)) return status;
  }
  row.num_columns = static_cast<int16_t>(count);
  row.columns = columns_.all.data();
  if (int32_t status = GXS_allocate_row_pointers(&row, 0)) return status;
  for (int i = 0; i < count; ++i) {
    auto* shape = static_cast<GX_SHAPE*>(row.buffers[i]);
    // The client has a record for the text exactly when the layer takes annotation.
    if (columns_.layers[i] && (row.entity_flags[i] & GX_ANNO_MASK) && GX_anno_create(&shape->anno))
      return GXE_OUT_OF_MEMORY;
  }
  return GXE_SUCCESS;
}

std::vector<DeclaredType> Cursor::find_computed(Session& s) const {
  std::vector<DeclaredType> types(static_cast<size_t>(markers.offset), DeclaredType{0, 0});
  for (int16_t i = 0; i < row.num_parameters; ++i)
    types.push_back({row.parameter_descs[i].kob_type, 0});
  return computed_types(s, statement, types, meant_.is_own_sql);
}

// Null for one whose declaration tells its type.
const DeclaredType* Cursor::computed_type(int column) const {
  const auto place = static_cast<size_t>(column);
  return place < columns_.computed.size() && columns_.computed[place].kob_type
             ? &columns_.computed[place]
             : nullptr;
}

int32_t Cursor::describe_result(Session& s, bool ends_with_id) {
  columns_.computed = find_computed(s);
  return take_columns(s, statement, ends_with_id);
}

// SQLite would take one of the two values, and lose the other without a word.
static int32_t check_repeated(Session& s, std::vector<std::string> columns) {
  std::ranges::sort(columns);
  std::ranges::stable_sort(columns, LessIgnoringCase());
  const auto twice = std::ranges::adjacent_find(columns, is_same_quoted);
  if (twice == columns.end()) return GXE_SUCCESS;
  return s.error(GXE_INVALID_PARAMETER, kWrongSql,
                 u"column " + from_utf8(*twice) + u" is named twice");
}

int32_t Cursor::describe_target(Session& s, const std::vector<std::string>& columns,
                                const std::string& table, const std::string& row_id) {
  s.database.notice_changed_tables();
  if (int32_t status = check_repeated(s, columns)) return status;
  std::string list = joined(columns);
  if (!row_id.empty()) list += ", " + row_id;
  columns_.question = "SELECT " + list + " FROM " + table;
  statement = s.database.prepare(columns_.question);
  if (!statement.ok()) return s.dbms_error();
  columns_.ends_with_id = !row_id.empty();
  const int32_t status = describe_result(s, columns_.ends_with_id);
  for (int16_t i = 0; !status && i < row.num_columns; ++i)
    if (columns_.layers[i] && !column_of_extras(*columns_.layers[i]).empty())
      columns_.extras.push_back(i);
  return status;
}

std::vector<std::string> Cursor::columns_of_extras() const {
  std::vector<std::string> columns;
  for (const int16_t i : columns_.extras) columns.push_back(column_of_extras(*columns_.layers[i]));
  return columns;
}

void Cursor::write_columns(Session& s, For what) const {
  s.pass(CH_write_column_def, row.num_columns, row.columns);
  if (what == For::kWriting && raster_column()) s.write(raster_column());
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (what == For::kQuery && columns_.rasters[i]) s.write(columns_.rasters[i]);
    if (!columns_.layers[i]) continue;
    const ShapeColumn& shapes = *columns_.shapes[i];
    s.pass(CH_write_ulong,
           what == For::kWriting ? shapes.flags_to_write() : shapes.flags_to_read());
    // No second reference follows.
    if (what != For::kWriting)
      s.write(static_cast<int32_t>(columns_.layers[i]->info.options & layer_option::kEndsWithMap));
    if (what == For::kStatement) s.write(int32_t{0});  // no spatial type of another system
    s.pass(CH_write_coordref, columns_.layers[i]->info.coordref);
  }
}

// --- Rasters ------------------------------------------------------------------------------------

int32_t Cursor::raster_column() const {
  const auto first = std::ranges::find_if(columns_.rasters, [](int32_t id) { return id != 0; });
  return first == columns_.rasters.end() ? 0 : *first;
}

const GX_RASTERATTR* Cursor::raster_value() const {
  for (int16_t i = 0; i < row.num_columns; ++i)
    if (columns_.rasters[i] && row.indicators[i] == GX_VALUE_PRESENT)
      return static_cast<const GX_RASTERATTR*>(row.buffers[i]);
  return nullptr;
}

// A row that is changed keeps the id of its raster.
std::string Cursor::new_value(Session& s, size_t column, const std::string& name) const {
  const std::string marker = "?" + std::to_string(column + 1);
  if (columns_.rasters[column])
    return "kob_raster(" + marker + ", " + name + ", " + std::to_string(columns_.rasters[column]) +
           ")";
  std::string value = columns_.shapes[column]
                          ? columns_.shapes[column]->changed_value(name, marker)
                          : changed_value(columns_.declarations[column], name, marker);
  // Who may only write a table can't be asked what it has.
  return value == marker || may_read(s, meant_.name) ? value : marker;
}

}  // namespace kob::store
