#include "platform/sqlite/cursor.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <optional>
#include <utility>

#include "client/base/system/wide_string.h"
#include "client/protocol/column_record.h"
#include "client/protocol/coordref_record.h"
#include "client/protocol/row_transfer.h"
#include "client/protocol/row_values.h"
#include "client/shape/feature/feature.h"
#include "client/shape/feature/sqlite_blob.h"
#include "kob/shape_queries.h"
#include "kob/shape_relations.h"
#include "platform/sqlite/anno_text.h"
#include "platform/sqlite/columns.h"
#include "platform/sqlite/query_sql.h"
#include "platform/sqlite/raster_columns.h"
#include "platform/sqlite/raster_rows.h"
#include "platform/sqlite/registry.h"
#include "platform/sqlite/row_id_column.h"
#include "platform/sqlite/session.h"

namespace kob::sqlite {

Cursor::Cursor(CHANLSYS* channel) {
  SB_BUFFER* block = nullptr;
  SB_init(SB_SEND, kBlockSize, kBlockSize, kBlockRows, SB_NATIVE, channel, &block);
  block_.reset(block);
}

Cursor::~Cursor() {
  close();
  GX_shape_free(tested_);
}

void Cursor::close() {
  result_.close();
  result_.forget_ahead();
  GXS_free_row_pointers(&row);
  GXS_free_parameter_pointers(&row);
  std::free(row.parameter_descs);
  std::free(row.entity_flags);
  row = {};
  columns_.clear();
  layers_.clear();
  rasters_.clear();
  select.clear();
  from.clear();
  where.clear();
  tail.clear();
  sources.clear();
  has_row_ids = false;
  for (GX_BLOB_INFO& object : objects_) std::free(object.blob_buffer);
  objects_.clear();
  statement = {};
  copies = knows_parameters = block_is_ready_ = false;
  inserts_at_state = has_callers_id = false;
  changed_rows_.clear();
  target.clear();
  refused = {};
  rows_written = failed_row = 0;
  parameter_offset = 0;
  when_none = GXE_NO_ROWS_UPDATED;
  SB_reset(block_.get());
  if (!given_filters_.list().empty()) drop_filters();  // the next query has other layers
}

// --- Definitions --------------------------------------------------------------------------------

int32_t Cursor::prepare(Session& s, const std::string& sql) {
  s.database.notice_changed_tables();
  return prepare_known(s, sql);
}

int32_t Cursor::prepare_known(Session& s, const std::string& sql) {
  result_.close();
  result_.forget_ahead();
  statement = s.database.prepare(sql);
  // A text that holds nothing but a comment prepares to nothing.
  return statement.ok() ? GXE_SUCCESS : s.dbms_error();
}

int32_t Cursor::prepare_query(Session& s) {
  if (int32_t status = look_at_state(s)) return status;
  if (filters_.empty())
    if (int32_t status = make_filters(s)) return status;
  std::string conditions = where;
  if (const std::string filter = filter_sql(); !filter.empty())
    conditions = where.empty() ? filter : "(" + where + ") AND " + filter;
  filters_changed_ = false;
  const size_t joined = joined_filter();
  const std::string index = joined < filters_.size() ? ", " + joined_sql(joined) : "";
  const std::string sql = select + mask_sql() + from + index +
                          (conditions.empty() ? "" : " WHERE " + conditions) + tail;
  return prepare_known(s, with_states(s, *this, sql));
}

ChangedRows& Cursor::changed_rows(Session& s, int32_t registration) {
  const auto known = changed_rows_.find(registration);
  if (known != changed_rows_.end()) return known->second;
  VersionedTable none;
  const VersionedTable* table = &none;
  for (const VersionedPtr& versions : versioned_tables(s))
    if (versions->registration == registration) table = versions.get();
  return changed_rows_.try_emplace(registration, s, id, *table).first->second;
}

int32_t Cursor::look_at_state(Session& s) {
  if (seen.is_file()) return GXE_SUCCESS;
  Statement others = s.database.prepare("PRAGMA data_version");  // of what others have committed
  const int64_t version = others.step() ? others.number(0) : 0;
  if (looked_at_ == seen && looked_at_version_ == version && looked_at_stamp_ == s.states_stamp)
    return GXE_SUCCESS;
  looked_at_stamp_ = -1;
  Line here, there;
  int32_t status = find_line(s, seen.state, &here);
  if (!status && seen.differences) status = find_line(s, seen.other, &there);
  if (status) return status;
  s.lines[id] = std::make_shared<const Lines>(std::move(here), std::move(there));
  looked_at_ = seen;
  looked_at_version_ = version;
  looked_at_stamp_ = s.states_stamp;
  return GXE_SUCCESS;
}

// How clients ask for the time, as a date. Other Julian days are numbers.
constexpr std::u16string_view kClock = u"JULIANDAY ('now')";

int32_t Cursor::take_columns(Session& s, sqlite3_stmt* result, bool ends_with_id) {
  const int count = sqlite3_column_count(result) - has_row_ids - num_masks();
  columns_.assign(count, {});
  layers_.assign(count, nullptr);
  rasters_.assign(count, 0);
  std::free(row.entity_flags);
  row.entity_flags = static_cast<uint32_t*>(std::calloc(std::max(count, 1), sizeof(uint32_t)));
  if (!row.entity_flags) return GXE_OUT_OF_MEMORY;
  // What is known of the table whose columns come:
  RowIdColumn row_id;
  std::vector<LayerPtr> layers;
  for (int i = 0; i < count; ++i) {
    GX_COLUMN_DEF& column = columns_[i];
    const auto* name = static_cast<const char16_t*>(sqlite3_column_name16(result, i));
    if (name) put(column.column_name, std::u16string_view(name).substr(0, 128));
    const char* declaration = sqlite3_column_decltype(result, i);
    const bool is_id = ends_with_id && i == count - 1;
    const bool is_clock = name && std::u16string_view(name) == kClock;
    const DeclaredType type = is_id         ? DeclaredType{GX_INT64_TYPE, 0}
                              : is_clock    ? DeclaredType{GX_DATE_TYPE, 0}
                              : declaration ? type_of(declaration)
                                            : computed_type(i);
    column.kob_type = type.kob_type;
    column.size = type.size;
    column.decimal_digits = type.decimal_digits;
    const auto* table = static_cast<const char16_t*>(sqlite3_column_table_name16(result, i));
    const auto* origin = static_cast<const char16_t*>(sqlite3_column_origin_name16(result, i));
    if (table && row_id.table != table) {
      row_id = row_id_column(s, table);
      layers = layers_of(s, table);
      if (s.has_failed) return s.error_status;  // its shapes must not pass for plain objects
    }
    if (table && origin) layers_[i] = layer_of(layers, origin);
    if (layers_[i]) {
      column.kob_type = GX_SHAPE_TYPE;
      row.entity_flags[i] = layers_[i]->info.eflags;
    }
    if (column.kob_type == GX_RASTER_TYPE) {
      const auto known = table && origin ? find_raster_column(s, table, origin) : std::nullopt;
      if (s.has_failed) return s.error_status;
      // In a copy of a table they are mere numbers.
      if (known) rasters_[i] = static_cast<int32_t>(known->id);
      if (!known) column.kob_type = GX_INT32_TYPE;
    }
    column.nulls_allowed = 1;
    column.row_id_type = GX_ROWID_NONE;
    if (table && origin && row_id.is(origin)) {
      column.row_id_type = row_id.type;
      if (row_id.type >= GX_ROWID_ENGINE_64) column.kob_type = GX_INT64_TYPE;
    }
    if (column.kob_type == GX_INT32_TYPE && table && origin &&
        sqlite3_stricmp(declaration, "INTEGER") == 0 && has_long_ids(s, table, origin))
      column.kob_type = GX_INT64_TYPE;
  }
  row.num_columns = static_cast<int16_t>(count);
  row.columns = columns_.data();
  if (int32_t status = GXS_allocate_row_pointers(&row, 0)) return status;
  for (int i = 0; i < count; ++i) {
    auto* shape = static_cast<GX_SHAPE*>(row.buffers[i]);
    // The client has a record for the text exactly when the layer takes annotation.
    if (layers_[i] && (row.entity_flags[i] & GX_ANNO_MASK) && GX_anno_create(&shape->anno))
      return GXE_OUT_OF_MEMORY;
  }
  return GXE_SUCCESS;
}

// By the values that were read ahead. Where more follow, whole numbers may become large, and the
// type must not depend on how far one has looked.
DeclaredType Cursor::computed_type(int column) const {
  const KeptRows* rows = result_.ahead();
  int32_t type = 0;
  for (size_t i = 0; rows && i < rows->num_rows(); ++i)
    type = common_type(type, rows->cell(i, column));
  if (type == GX_INT32_TYPE && !is_ahead_whole_) type = GX_INT64_TYPE;
  return type ? DeclaredType{type, type == GX_STRING_TYPE ? 65535 : 0}
              : DeclaredType{GX_STRING_TYPE, 4000};
}

int32_t Cursor::describe_result(Session& s) {
  sqlite3_stmt* result = statement.get();
  bool is_computed = false;
  for (int i = 0; i < sqlite3_column_count(result); ++i)
    is_computed |= !sqlite3_column_decltype(result, i);
  // Only what changes nothing may run ahead of its time.
  if (is_computed && sqlite3_stmt_readonly(result) && !statement.prepared().loads_extension)
    is_ahead_whole_ = result_.look_ahead();
  const int32_t status = take_columns(s, result);
  if (!is_ahead_whole_ || row.num_parameters > 0) result_.forget_ahead();
  ahead_since_ = {s.num_commands, std::chrono::steady_clock::now()};
  return status;
}

int32_t Cursor::describe_target(Session& s, const std::vector<std::string>& columns,
                                const std::string& table, bool with_id) {
  s.database.notice_changed_tables();
  std::string list;
  for (const std::string& column : columns) list += (list.empty() ? "" : ", ") + column;
  if (with_id) list += ", rowid";
  const Statement target = s.database.prepare("SELECT " + list + " FROM " + table);
  return target.ok() ? take_columns(s, target.get(), with_id) : s.dbms_error();
}

void Cursor::write_columns(Session& s, For what) const {
  s.check(CH_write_column_def(s.channel(), row.num_columns, row.columns));
  if (what == For::kWriting && raster_column()) s.write(raster_column());
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (what == For::kQuery && rasters_[i]) s.write(rasters_[i]);
    if (!layers_[i] || s.is_lost()) continue;
    s.check(CH_write_ulong(s.channel(), row.entity_flags[i]));
    if (what != For::kWriting) s.write(int32_t{0});    // no second reference follows
    if (what == For::kStatement) s.write(int32_t{0});  // no spatial type of another system
    if (!s.is_lost()) s.check(CH_write_coordref(s.channel(), layers_[i]->info.coordref));
  }
}

// --- Shapes -------------------------------------------------------------------------------------

int32_t Cursor::take_shape(int16_t column) {
  sqlite3_value* cell = result_.cell(column);
  const void* blob = sqlite3_value_blob(cell);
  const int length = sqlite3_value_bytes(cell);
  if (!blob && sqlite3_value_type(cell) == SQLITE_NULL) {
    row.indicators[column] = GX_VALUE_NULL;
    return GXE_SUCCESS;
  }
  row.indicators[column] = GX_VALUE_PRESENT;
  row.values[column] = row.buffers[column];
  auto* shape = static_cast<GX_SHAPE*>(row.buffers[column]);
  uint32_t type = 0;
  if (int32_t status = GXS_sqliteblob_to_comp_feature(blob, length, shape, 0, &type)) return status;
  if (shape->anno) take_anno_text(blob, length, shape);
  shape->feature_id = has_row_ids ? sqlite3_value_int64(result_.cell(row.num_columns)) : int64_t{0};
  return GXE_SUCCESS;
}

int32_t Cursor::bind_shape(int16_t column, int place) {
  auto* shape = static_cast<GX_SHAPE*>(row.values[column]);
  GX_BLOB_INFO& blob = objects_[column];
  void* bytes = blob.blob_buffer;
  uint64_t allocated = blob.blob_buffer ? blob.blob_length : 0;
  int32_t length = 0;
  shape->coordref = layers_[column]->info.coordref;  // lent, for its srid
  int32_t status = GXS_comp_feature_to_sqliteblob(
      shape, 0, [](void* buffer, int64_t size) { return std::realloc(buffer, size); }, &bytes,
      &allocated, &length);
  shape->coordref = nullptr;
  blob.blob_buffer = static_cast<char*>(bytes);
  blob.blob_length = static_cast<int32_t>(allocated);
  if (status == GXE_SUCCESS && shape->anno) status = add_anno_text(*shape, &blob, &length);
  if (status == GXE_SUCCESS)
    sqlite3_bind_blob(statement.get(), place, blob.blob_buffer, length, SQLITE_STATIC);
  return status;
}

// --- Rasters ------------------------------------------------------------------------------------

int32_t Cursor::raster_column() const {
  const auto first = std::ranges::find_if(rasters_, [](int32_t id) { return id != 0; });
  return first == rasters_.end() ? 0 : *first;
}

const GX_RASTERATTR* Cursor::raster_value() const {
  for (int16_t i = 0; i < row.num_columns; ++i)
    if (rasters_[i] && row.indicators[i] == GX_VALUE_PRESENT)
      return static_cast<const GX_RASTERATTR*>(row.buffers[i]);
  return nullptr;
}

// A row that is changed keeps the id of its raster.
std::string Cursor::new_value(size_t column, const std::string& name) const {
  return rasters_[column] ? "kob_raster(?, " + name + ", " + std::to_string(rasters_[column]) + ")"
                          : "?";
}

int32_t Cursor::take_raster(Session& s, int16_t column) {
  sqlite3_value* cell = result_.cell(column);
  const bool is_there = sqlite3_value_type(cell) != SQLITE_NULL;
  row.indicators[column] = is_there ? GX_VALUE_PRESENT : GX_VALUE_NULL;
  if (!is_there) return GXE_SUCCESS;
  row.values[column] = row.buffers[column];
  return tell_raster(s, rasters_[column], sqlite3_value_int64(cell),
                     static_cast<GX_RASTERATTR*>(row.buffers[column]));
}

// --- Filters ------------------------------------------------------------------------------------

void Cursor::forget_filters() {
  drop_filters();
  given_filters_ = {};
  wants_masks = false;
}

void Cursor::drop_filters() {
  filters_.clear();
  filters_changed_ = true;
  // It is in the coordinates of the layer that was searched.
  GX_shape_free(std::exchange(tested_, nullptr));
}

int32_t Cursor::set_filters(Session& s, GivenFilters filters) {
  forget_filters();
  given_filters_ = std::move(filters);
  const bool has_layer = !given_filters_.table().empty();
  const int32_t status = has_layer || !sources.empty() ? make_filters(s) : GXE_SUCCESS;
  if (has_layer) given_filters_ = {};
  return status;
}

int32_t Cursor::make_filters(Session& s) {
  if (given_filters_.list().empty()) return GXE_SUCCESS;
  drop_filters();
  const std::u16string_view table = given_filters_.table(), column = given_filters_.column();
  LayerPtr layer;
  if (table.empty()) {
    first_layer(s, *this, &layer);
  } else {
    layer = find_layer(s, table, column);
    if (!layer && !s.has_failed) layer = layer_of_view(s, table, column);
  }
  if (!layer && s.has_failed) return s.error_status;
  if (!layer)
    return s.error(GXE_LAYER_NOT_FOUND, 0,
                   table.empty()
                       ? u"the query has no layer for its filters"
                       : std::u16string(table) + u" has no layer " + std::u16string(column));
  for (const GX_FILTER& filter : given_filters_.list()) {
    auto made = std::make_unique<SpatialFilter>();
    if (int32_t status = made->set(s, filter, *layer)) return status;
    filters_.push_back(std::move(made));
  }
  filter_layer_ = layer;
  return GXE_SUCCESS;
}

int32_t Cursor::take_tested(const void* blob, int32_t length) {
  if (!filter_layer_) return GXE_INVALID_PARAMETER;  // the client's own SQL asks
  if (!tested_ && GX_shape_create(filter_layer_->info.coordref, &tested_)) return GXE_OUT_OF_MEMORY;
  uint32_t type = 0;
  if (int32_t status = GXS_sqliteblob_to_comp_feature(blob, length, tested_, 0, &type))
    return status;
  if (int32_t status = GXS_feature_uncompress(1, tested_, &filter_layer_->info)) return status;
  TqsShapeSetCalcFlags(tested_, 0);
  return GXE_SUCCESS;
}

int32_t Cursor::matches(const void* blob, int32_t length, int32_t* result) {
  if (int32_t status = take_tested(blob, length)) return status;
  *result = 1;
  for (const auto& filter : filters_) {
    bool passes = false;
    if (int32_t status = filter->test(*tested_, &passes)) return status;
    if (!passes) *result = 0;
  }
  return GXE_SUCCESS;
}

int32_t Cursor::mask_of(const void* blob, int32_t length, size_t filter, int32_t* mask) {
  if (filter >= filters_.size()) return GXE_INVALID_PARAMETER;
  if (int32_t status = take_tested(blob, length)) return status;
  bool passes = false;
  return filters_[filter]->test(*tested_, &passes, mask);
}

int16_t Cursor::num_masks() const {
  return wants_masks && !select.empty() ? static_cast<int16_t>(filters_.size()) : int16_t{0};
}

// They are computed with the row, in columns behind those of the client.
std::string Cursor::mask_sql() const {
  std::string sql;
  for (int16_t i = 0; i < num_masks(); ++i)
    sql += ", kob_mask(" + filtered_table() + "." +
           quoted(view(filter_layer_->info.spatial_column)) + ", " + std::to_string(id) + ", " +
           std::to_string(i) + ")";
  return sql;
}

size_t Cursor::filtered_source() const {
  size_t i = 0;
  while (i < sources.size() && !is_same_name(sources[i].table, view(filter_layer_->info.table)))
    ++i;
  return i;
}

std::string Cursor::filtered_table() const {
  const size_t source = filtered_source();
  return source == sources.size() ? quoted(view(filter_layer_->info.table)) : sources[source].name;
}

bool Cursor::filters_at_state() const {
  const size_t source = filters_.empty() ? sources.size() : filtered_source();
  return source < sources.size() && bool{sources[source].others};
}

std::vector<Window> Cursor::windows_of(size_t source) const {
  std::vector<Window> windows;
  if (filters_.empty() || source != filtered_source()) return windows;
  for (size_t i = 0; i < filters_.size(); ++i)
    if (filters_[i]->has_box()) windows.push_back(window_of(i));
  return windows;
}

std::string Cursor::side_sql(size_t filter, int side) const {
  return "kob_side(" + std::to_string(id) + ", " + std::to_string(filter) + ", " +
         std::to_string(side) + ")";
}

Window Cursor::window_of(size_t filter) const {
  return {filter_layer_->id(),
          " WHERE maxx >= " + side_sql(filter, 0) + " AND minx <= " + side_sql(filter, 2) +
              " AND maxy >= " + side_sql(filter, 1) + " AND miny <= " + side_sql(filter, 3)};
}

// The rows whose envelopes meet that of a filter, from the index, which calls them `id`.
std::string Cursor::box_sql(size_t filter) const {
  const Window window = window_of(filter);
  return " FROM kob_index_" + std::to_string(window.layer) + window.condition + ")";
}

// ... by the shapes themselves: the index has their envelopes rounded outwards.
std::string Cursor::exact_box_sql(size_t filter, const std::string& shape) const {
  const auto side = [&](const char* which) {
    return "kob_extent(" + shape + ", " + which + ", " + std::to_string(filter_layer_->id()) + ")";
  };
  return side("2") + " >= " + side_sql(filter, 0) + " AND " + side("0") +
         " <= " + side_sql(filter, 2) + " AND " + side("3") + " >= " + side_sql(filter, 1) +
         " AND " + side("1") + " <= " + side_sql(filter, 3);
}

// To a query for one table the first envelope is joined, which is faster than to look for the rows
// in a list. But not where the client would get the index's column as well.
size_t Cursor::joined_filter() const {
  const bool can_join = has_row_ids && select.find('*') == select.npos && !filters_at_state();
  size_t i = can_join ? 0 : filters_.size();
  while (i < filters_.size() && !filters_[i]->has_box()) ++i;
  return i;
}

// With the rows that lie within the window, of which nothing more has to be asked.
std::string Cursor::joined_sql(size_t filter) const {
  return "(SELECT id AS kob_row, minx >= " + side_sql(filter, 0) +
         " AND maxx <= " + side_sql(filter, 2) + " AND miny >= " + side_sql(filter, 1) +
         " AND maxy <= " + side_sql(filter, 3) + " AS kob_inside" + box_sql(filter);
}

// The filters as conditions: first the envelopes, by the index, then the shapes themselves.
std::string Cursor::filter_sql() const {
  if (filters_.empty()) return "";
  const std::string table = filtered_table(),
                    column = table + "." + quoted(view(filter_layer_->info.spatial_column));
  std::string sql;
  const auto add = [&sql](const std::string& condition) {
    sql += (sql.empty() ? "" : " AND ") + condition;
  };
  const size_t joined = joined_filter();
  const bool is_at_state = filters_at_state();  // there its rows are those of the windows
  const bool is_of_view = filter_layer_->is_of_view;
  if (is_of_view) add(column + " IS NOT NULL");
  for (size_t i = 0; i < filters_.size(); ++i) {
    if (!filters_[i]->has_box()) continue;
    if (!is_at_state && !is_of_view)
      add(table + ".rowid " + (i == joined ? "= kob_row" : "IN (SELECT id" + box_sql(i)));
    if (filters_[i]->is_box() || is_of_view)
      add((i == joined ? "(kob_inside OR " : "(") + exact_box_sql(i, column) + ")");
  }
  if (!std::ranges::all_of(filters_, [](const auto& filter) { return filter->is_box(); }))
    add(column + " IS NOT NULL AND kob_matches(" + column + ", " + std::to_string(id) + ")");
  return sql;
}

// --- Results ------------------------------------------------------------------------------------

void Cursor::step() {
  result_.step();
  row_was_sent_ = false;
}

int32_t Cursor::bind_parameters() {
  for (int16_t i = 0; i < row.num_parameters; ++i) {
    const GX_PARAMETER_SLOT& slot = row.parameters[i];
    const int place = i + 1 + parameter_offset;
    GX_COLUMN_DEF type{};
    type.kob_type = row.parameter_descs[i].kob_type;
    if (!slot.indicator || *slot.indicator != GX_VALUE_PRESENT) {
      sqlite3_bind_null(statement.get(), place);
    } else if (type.kob_type == GX_BLOB_TYPE) {
      const auto* object = static_cast<const GX_BLOB_INFO*>(slot.value);
      sqlite3_bind_blob(statement.get(), place, object->blob_buffer, object->blob_length,
                        SQLITE_STATIC);
    } else if (!bind_value(statement.get(), place, type, slot.value)) {
      return GXE_INVALID_COLUMN_TYPE;
    }
  }
  return GXE_SUCCESS;
}

int32_t Cursor::run(Session& s) {
  statement.reset();
  block_is_ready_ = false;
  rows_in_block_ = kFirstRows;
  if (filters_changed_ && !select.empty())
    if (int32_t status = prepare_query(s)) return status;
  if (!statement.get())
    return GXE_OUT_OF_SEQUENCE;  // nothing was prepared, or nothing but a comment
  // Others may write meanwhile: the state and its rows are read as of one moment.
  std::optional<OneLook> look;
  if (!seen.is_file()) look.emplace(s.database);
  if (int32_t status = look_at_state(s)) return status;
  changed_rows_.clear();
  SB_reset(block_.get());
  SB_set_type(block_.get(), SB_SEND);
  if (int32_t status = bind_parameters()) return status;
  masks_.assign(num_masks(), 0);
  row.num_masks = num_masks();
  row.masks = masks_.data();
  row_was_sent_ = false;
  if (is_ahead_fresh(s)) {
    result_.take_ahead();
  } else {
    result_.run();
  }
  if (result_.is_of_other_tables() && !is_as_described()) {
    result_.close();
    return s.error(GXE_DBMS_ERROR, SQLITE_SCHEMA,
                   u"the tables have other columns than when the statement was defined");
  }
  // Those that give no rows have done their work now.
  return result_.has_failed() ? s.dbms_error() : GXE_SUCCESS;
}

// Rows that were read to describe the result are the result, if nothing can have happened since.
// But the time of the day, which statements can ask for, must not grow old.
bool Cursor::is_ahead_fresh(const Session& s) const {
  constexpr std::chrono::milliseconds kLongest(100);
  return result_.ahead() && s.num_commands <= ahead_since_.command + 1 &&
         std::chrono::steady_clock::now() - ahead_since_.time < kLongest;
}

bool Cursor::is_as_described() const {
  if (sqlite3_column_count(statement.get()) != row.num_columns + has_row_ids + row.num_masks)
    return false;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const auto* name = static_cast<const char16_t*>(sqlite3_column_name16(statement.get(), i));
    if (!name || view(columns_[i].column_name) != std::u16string_view(name).substr(0, 128))
      return false;
  }
  return true;
}

// A value that its column can't carry, such as a text in a column of numbers, does not keep back
// its row, nor those behind it.
int32_t Cursor::take_row(Session& s) {
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const int32_t status = layers_[i]    ? take_shape(i)
                           : rasters_[i] ? take_raster(s, i)
                                         : take_value(result_.cell(i), i, &row);
    if (status == GXE_OUT_OF_MEMORY) return status;
    if (status) row.indicators[i] = kUnfitValue;
  }
  return GXE_SUCCESS;
}

// The bytes of a large object in the current row, which stay SQLite's.
GX_BLOB_INFO Cursor::object_of(int16_t column) {
  const bool is_wide = columns_[column].kob_type != GX_BLOB_TYPE;
  sqlite3_value* cell = result_.cell(column);
  const void* bytes = is_wide ? sqlite3_value_text16(cell) : sqlite3_value_blob(cell);
  return {is_wide ? sqlite3_value_bytes16(cell) : sqlite3_value_bytes(cell),
          static_cast<char*>(const_cast<void*>(bytes))};
}

// Objects that don't fit are asked for, while the statement is still at their row.
void Cursor::put_objects() {
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (!is_large_object(columns_[i].kob_type) || row.indicators[i] != GX_VALUE_PRESENT) continue;
    const GX_BLOB_INFO object = object_of(i);
    if (SB_put_blob(object.blob_length, object.blob_buffer, i, 3, block_.get()) != GXE_SUCCESS) {
      objects_are_missing_ = true;
      return;
    }
  }
}

// False when the block is to be sent.
bool Cursor::put_row() {
  for (int16_t i = 0; i < row.num_masks; ++i)
    masks_[i] = sqlite3_value_int(result_.cell(row.num_columns + has_row_ids + i));
  const int32_t status = SB_put_row(&row, 0, block_.get(), 0);
  if (status == SB_FULL || status == SB_OUT_OF_BAND) return false;
  row_was_sent_ = true;
  if (status == SB_OBJECTS_FOLLOW) put_objects();
  return !objects_are_missing_;
}

void Cursor::fill_block(Session& s) {
  SB_BUFFER* block = block_.get();
  SB_reset(block);
  objects_are_missing_ = false;
  int32_t status = GXE_SUCCESS;
  if (is_at_row() && row_was_sent_) step();
  int32_t rows = 0;
  while (is_at_row() && rows++ < rows_in_block_) {
    if ((status = take_row(s)) || !put_row()) break;
    step();
  }
  rows_in_block_ = std::min(rows_in_block_ + rows_in_block_ / 4, kBlockRows);
  if (result_.has_failed()) status = s.dbms_error(result_.code(), result_.message());
  // Rows that went well are given first; the failure comes when the client wants more.
  if (SB_is_empty(block) && !SB_is_out_of_band(block)) {
    if (status == GXE_SUCCESS) status = GXE_STREAM_FINISHED;
    SB_set_error(block, status);
  } else if (result_.code() == SQLITE_DONE) {
    SB_set_last_buffer(block);
  }
}

void Cursor::send_block(Session& s) {
  SB_BUFFER* block = block_.get();
  if (!std::exchange(block_is_ready_, false)) fill_block(s);
  s.activity.count_block(SB_get_object_count(block), SB_get_bytes_used(block));
  s.check(SB_send_buffer(s.channel(), block));
  if (SB_is_out_of_band(block)) {
    const int32_t sent = GXS_write_out_of_band_row(s.channel(), &row, 0);
    s.check(sent == SB_OBJECTS_FOLLOW ? GXE_SUCCESS : sent);
    row_was_sent_ = true;
    return;
  }
  // While the client works on these rows the next ones are read. But large objects may still be
  // asked for, and the statement must stay at their row.
  const bool has_objects =
      std::ranges::any_of(columns_, [](const auto& c) { return is_large_object(c.kob_type); });
  if (has_objects || !is_at_row() || s.is_lost()) return;
  fill_block(s);
  block_is_ready_ = true;
}

// An error has no other form than an empty object.
void Cursor::send_object(Session& s, int16_t column) {
  const bool is_there = is_at_row() && column >= 0 && column < row.num_columns;
  const GX_BLOB_INFO object = is_there ? object_of(column) : GX_BLOB_INFO{};
  s.check(GXS_write_direct_blob(s.channel(), &object));
}

// --- Rows that are written ----------------------------------------------------------------------

int32_t Cursor::read_objects(Session& s, bool from_block) {
  objects_.resize(row.num_columns);
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (!is_large_object(columns_[i].kob_type) || row.indicators[i] != GX_VALUE_PRESENT) continue;
    GX_BLOB_INFO& object = objects_[i];
    int32_t status = from_block ? SB_get_blob(block_.get(), &row, i, &object) : SB_NOT_IN_BLOCK;
    if (status == SB_NOT_IN_BLOCK) {
      const int32_t length = s.read<int32_t>();
      object.blob_length = 0;
      if (!s.is_lost()) status = GXS_read_direct_blob(s.channel(), 0, 0, -1, &object);
      // An object that lacks a piece must not be stored as if it were whole.
      if (!status && object.blob_length != length) status = GXE_NETWORK_IO;
      if (status == GXE_NETWORK_IO) s.check(status);
    }
    if (status != GXE_SUCCESS) return status;
    row.values[i] = &object;
  }
  return GXE_SUCCESS;
}

int32_t Cursor::read_row(Session& s) {
  if (s.is_lost()) return GXE_NETWORK_IO;
  const int32_t status = GXS_read_out_of_band_row(s.channel(), &row, 1);
  if (status == GXE_NETWORK_IO) s.check(status);
  return status ? status : read_objects(s, false);
}

int32_t Cursor::bind_row() {
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const int place = i + 1;
    if (row.indicators[i] != GX_VALUE_PRESENT) {
      sqlite3_bind_null(statement.get(), place);
      continue;
    }
    if (layers_[i]) {
      if (int32_t status = bind_shape(i, place)) return status;
    } else if (rasters_[i]) {
      sqlite3_bind_int64(statement.get(), place, raster_);
    } else if (is_large_object(columns_[i].kob_type)) {
      const GX_BLOB_INFO& object = objects_[i];
      if (columns_[i].kob_type == GX_BLOB_TYPE) {
        sqlite3_bind_blob(statement.get(), place, object.blob_buffer, object.blob_length,
                          SQLITE_STATIC);
      } else {
        bind_text(statement.get(), place, object.blob_buffer, object.blob_length);
      }
    } else if (!bind_value(statement.get(), place, columns_[i], row.values[i])) {
      return GXE_INVALID_COLUMN_TYPE;
    }
  }
  return GXE_SUCCESS;
}

int32_t Cursor::write_row(Session& s, int32_t when_none) {
  if (IndexLoad* load = own_bulk_of(s, target)) return gather(s, *load, row);
  statement.reset();
  int32_t status = bind_row();
  if (!status) status = bind_parameters();
  if (status) return status;
  const bool done = statement.run();
  if (!done) status = s.dbms_error();
  statement.reset();
  if (status) return status;
  if (sqlite3_changes(s.database.get()) > 0) return GXE_SUCCESS;
  return has_callers_id ? s.error(GXE_DBMS_ERROR, SQLITE_CONSTRAINT_PRIMARYKEY,
                                  u"UNIQUE constraint failed: the id of the row is taken")
                        : when_none;
}

bool Cursor::inserts() const {
  return statement.ok() && std::string_view(sqlite3_sql(statement.get())).starts_with("INSERT");
}

// New rows of a transaction can have their index later: nobody else sees them before the commit.
int32_t Cursor::prepare_bulk(Session& s) {
  if (int32_t status = write_full_loads(s)) return status;
  if (!inserts() || !s.database.in_transaction()) return GXE_SUCCESS;
  for (const LayerPtr& layer : layers_)
    if (layer) begin_bulk(s, inserts_at_state ? -layer->id() : layer->id());
  if (!target.empty()) begin_archive_load(s, target);
  begin_own_bulk(s, target, row);
  return GXE_SUCCESS;
}

// All rows of a block or none.
int32_t Cursor::write_block(Session& s) {
  SB_BUFFER* block = block_.get();
  SB_reset(block);
  SB_set_type(block, SB_RECEIVE);
  if (int32_t received = SB_receive_buffer(s.channel(), block)) {
    s.check(received);
    return received;
  }
  if (int32_t status = prepare_bulk(s)) return status;
  std::vector<size_t> gathered;
  for (const IndexLoad& load : s.bulk) gathered.push_back(load.entries.size());
  const int32_t status = s.whole([&] { return write_received(s); });
  if (status != GXE_SUCCESS) {
    for (size_t i = 0; i < s.bulk.size(); ++i) s.bulk[i].entries.resize(gathered[i]);
  }
  return status;
}

int32_t Cursor::write_received(Session& s) {
  SB_BUFFER* block = block_.get();
  int32_t status = GXE_SUCCESS;
  const bool may_have_rasters = raster_column() != 0;
  const auto store = [&] {
    const GX_RASTERATTR* raster = may_have_rasters ? raster_value() : nullptr;
    const auto write = [&] { return write_row(s, 0); };
    return raster ? write_row_with_blob(s, *this, *raster, write) : write();
  };
  const auto write = [&](int32_t got) {
    ++rows_written;
    if (status) return;
    status = got ? got : store();
    if (status) failed_row = rows_written;
  };
  if (SB_is_out_of_band(block)) write(read_row(s));
  while (!SB_is_empty(block) && !s.is_lost()) {
    if (int32_t got = SB_get_row(block, &row)) return status ? status : got;
    // Objects that lie behind the block are taken off the channel also when a row has failed.
    write(read_objects(s, true));
  }
  return status;
}

}  // namespace kob::sqlite
