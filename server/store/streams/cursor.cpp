#include "server/store/streams/cursor.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <utility>

#include "client/base/system/wide_string.h"
#include "client/protocol/column_record.h"
#include "client/protocol/coordref_record.h"
#include "client/protocol/layer_record.h"
#include "client/protocol/row_transfer.h"
#include "client/protocol/row_values.h"
#include "client/shape/feature/feature.h"
#include "kob/shape_queries.h"
#include "kob/shape_relations.h"
#include "own/database/columns.h"
#include "own/streams/client_statements.h"
#include "own/streams/replaced_rows.h"
#include "own/tables/row_id_column.h"
#include "own/tables/whole_numbers.h"
#include "server/store/layers/anno_text.h"
#include "server/store/rasters/raster_columns.h"
#include "server/store/rasters/raster_rows.h"
#include "server/store/session/session.h"
#include "server/store/tables/declared_columns.h"
#include "server/store/tables/relations.h"
#include "server/store/tables/tables.h"
#include "server/store/versions/branches.h"

namespace kob::store {
namespace {

GX_BLOB_INFO as_object(std::string_view bytes) {
  return {static_cast<int32_t>(bytes.size()), const_cast<char*>(bytes.data())};
}

}  // namespace

Cursor::~Cursor() {
  close();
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
  shapes_.clear();
  extras_.clear();
  ends_with_id_ = false;
  rasters_.clear();
  plan = {};
  told_images.clear();
  rows_in_.clear();
  statement = {};
  copies = knows_parameters = false;
  inserts_at_state = has_callers_id = edits_branch = is_own_sql = false;
  new_ids = {};
  meant_ = {};
  target.clear();
  refused = {};
  written = {};
  parameter_offset = 0;
  when_none = GXE_NO_ROWS_UPDATED;
  rows_out_.begin();
  settings.filters.forget_layer();
}

// --- Definitions --------------------------------------------------------------------------------

int32_t Cursor::prepare(Session& s, const std::string& sql) {
  s.database.notice_changed_tables();
  if (is_own_sql) s.database.doubt(sql);
  return prepare_known(s, sql);
}

int32_t Cursor::prepare_known(Session& s, const std::string& sql) {
  result_.close();
  result_.forget_ahead();
  has_other_tables_ = false;
  names_stamp_ = s.names_stamp;
  statement = s.database.prepare(sql);
  ask_for_extras(s, &statement);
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
  RowIdColumn row_id;
  std::vector<LayerPtr> layers;
  std::vector<RasterColumn> rasters;
};

int32_t Cursor::take_column(Session& s, const Statement& result, int i, bool is_id,
                            KnownTable* table) {
  GX_COLUMN_DEF& column = columns_[i];
  const std::u16string name = result.column_name(i);
  put(column.column_name, std::u16string_view(name).substr(0, 128));
  const char* declaration = result.declaration(i);
  if (declaration) declarations_[i] = declaration;
  const DeclaredType type = is_id            ? DeclaredType{GX_INT64_TYPE, 0}
                            : name == kClock ? DeclaredType{GX_DATE_TYPE, 0}
                            : is_count(i)    ? DeclaredType{GX_INT32_TYPE, 0}
                            : declaration    ? type_of(declaration)
                                             : computed_type(i);
  column.kob_type = type.kob_type;
  column.size = type.size;
  column.decimal_digits = type.decimal_digits;
  column.nulls_allowed = 1;
  column.row_id_type = GX_ROWID_NONE;
  const Origin origin = result.origin(i);
  take_marks(origin, &column);
  if (origin && table->row_id.table != origin.table) {
    table->row_id = row_id_column(s, origin.table);
    table->layers = layers_of(s, origin.table);
    table->rasters = shown_raster_columns(s, origin);
    if (s.has_failed) return s.error_status;  // its shapes must not pass for plain objects
  }
  if (origin) layers_[i] = layer_of(table->layers, origin.column);
  if (layers_[i]) {
    column.kob_type = GX_SHAPE_TYPE;
    row.entity_flags[i] = layers_[i]->info.eflags;
    shapes_[i] = std::make_unique<ShapeColumn>(s, *layers_[i]);
  }
  if (column.kob_type == kTypeOfRasterIds) {
    if (origin)
      for (const RasterColumn& known : table->rasters)
        if (is_same_name(known.name, origin.column)) rasters_[i] = static_cast<int32_t>(known.id);
    // In a copy of a table they are mere numbers.
    column.kob_type = rasters_[i] ? GX_RASTER_TYPE : GX_INT32_TYPE;
  }
  if (origin && table->row_id.is(origin.column)) {
    column.row_id_type = table->row_id.type;
    if (column.row_id_type >= GX_ROWID_ENGINE_64) column.kob_type = GX_INT64_TYPE;
  }
  if (origin && declaration &&
      (column.kob_type == GX_INT16_TYPE || column.kob_type == GX_INT32_TYPE))
    column.kob_type = type_of_numbers(s, origin, declaration, column.kob_type);
  return GXE_SUCCESS;
}

int32_t Cursor::take_columns(Session& s, const Statement& result, bool ends_with_id) {
  const int count = result.num_columns() - plan.query.has_row_ids - plan.test.num_columns();
  columns_.assign(count, {});
  declarations_.assign(count, {});
  layers_.assign(count, nullptr);
  shapes_.clear();
  shapes_.resize(count);
  rasters_.assign(count, 0);
  std::free(row.entity_flags);
  row.entity_flags = static_cast<uint32_t*>(std::calloc(std::max(count, 1), sizeof(uint32_t)));
  if (!row.entity_flags) return GXE_OUT_OF_MEMORY;
  KnownTable table;
  for (int i = 0; i < count; ++i)
    if (int32_t status = take_column(s, result, i, ends_with_id && i == count - 1, &table))
      return status;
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
  int32_t type = type_ahead(result_, column);
  if (type == GX_INT32_TYPE && !is_ahead_whole_) type = GX_INT64_TYPE;
  return type ? DeclaredType{type, type == GX_STRING_TYPE ? 65535 : 0}
              : DeclaredType{GX_STRING_TYPE, 4000};
}

// To count rows takes as long as to read them, so that a query must not do it before it is run,
// when it may have no filters yet.
bool Cursor::is_count(int column) const {
  const std::vector<bool>& counts = plan.query.counts;
  return static_cast<size_t>(column) < counts.size() && counts[column];
}

int32_t Cursor::describe_result(Session& s, bool ends_with_id) {
  bool is_computed = false;
  for (int i = 0; i < statement.num_columns(); ++i)
    is_computed |= !statement.declaration(i) && !is_count(i);
  is_ahead_whole_ = false;
  // Only what changes nothing may run ahead of its time.
  if (is_computed && statement.can_run_ahead()) is_ahead_whole_ = result_.look_ahead();
  const int32_t status = take_columns(s, statement, ends_with_id);
  if (!is_ahead_whole_ || row.num_parameters > 0) result_.forget_ahead();
  ahead_since_ = {s.num_commands, std::chrono::steady_clock::now()};
  return status;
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
  statement = s.database.prepare("SELECT " + list + " FROM " + table);
  if (!statement.ok()) return s.dbms_error();
  ends_with_id_ = !row_id.empty();
  // As the table is described: SQLite has columns without a type.
  const int32_t status = describe_result(s, ends_with_id_);
  result_.forget_ahead();
  for (int16_t i = 0; !status && i < row.num_columns; ++i)
    if (layers_[i] && !column_of_extras(*layers_[i]).empty()) extras_.push_back(i);
  return status;
}

std::vector<std::string> Cursor::columns_of_extras() const {
  std::vector<std::string> columns;
  for (const int16_t i : extras_) columns.push_back(column_of_extras(*layers_[i]));
  return columns;
}

void Cursor::write_columns(Session& s, For what) const {
  s.pass(CH_write_column_def, row.num_columns, row.columns);
  if (what == For::kWriting && raster_column()) s.write(raster_column());
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (what == For::kQuery && rasters_[i]) s.write(rasters_[i]);
    if (!layers_[i]) continue;
    const ShapeColumn& shapes = *shapes_[i];
    s.pass(CH_write_ulong,
           what == For::kWriting ? shapes.flags_to_write() : shapes.flags_to_read());
    // No second reference follows.
    if (what != For::kWriting)
      s.write(static_cast<int32_t>(layers_[i]->info.options & layer_option::kEndsWithMap));
    if (what == For::kStatement) s.write(int32_t{0});  // no spatial type of another system
    s.pass(CH_write_coordref, layers_[i]->info.coordref);
  }
}

// --- Shapes -------------------------------------------------------------------------------------

int64_t Cursor::id_of_row() const {
  const Query& query = plan.query;
  if (query.has_row_ids) return result_.cell(row.num_columns).number();
  const bool is_there = query.row_ids_at >= 0 && query.row_ids_at < row.num_columns;
  return is_there ? result_.cell(query.row_ids_at).number() : 0;
}

int32_t Cursor::take_shape(int16_t column) {
  const Cell cell = result_.cell(column);
  const std::string_view value = cell.bytes();
  if (!value.data() && cell.is_null()) {
    row.indicators[column] = GX_VALUE_NULL;
    return GXE_SUCCESS;
  }
  row.indicators[column] = GX_VALUE_PRESENT;
  row.values[column] = row.buffers[column];
  auto* shape = static_cast<GX_SHAPE*>(row.buffers[column]);
  StoredFeature feature;
  if (int32_t status = shapes_[column]->find(value, result_, column, &feature)) return status;
  if (int32_t status = take_feature(feature, shape)) return status;
  if (shape->anno) take_anno_text(feature, shape);
  shape->feature_id = id_of_row();
  return GXE_SUCCESS;
}

// As a row of the block has it: see row_block.h.
uint16_t Cursor::write_shape(int16_t column, RowWriter& out) const {
  const Cell cell = result_.cell(column);
  const std::string_view value = cell.bytes();
  if (!value.data() && cell.is_null()) return GX_VALUE_NULL;
  StoredFeature shape;
  if (shapes_[column]->find(value, result_, column, &shape)) return kUnfitValue;
  constexpr size_t kNumbers = 18;
  if (out.left() < kNumbers + static_cast<size_t>(shape.size)) return 0;
  out.number(id_of_row());
  out.number(shape.header.num_points);
  out.number(shape.header.entity_type);
  out.number(shape.size);
  out.bytes(shape.start, static_cast<size_t>(shape.size));
  return GX_VALUE_PRESENT;
}

int32_t Cursor::bind_shape(int16_t column, int place) {
  const int32_t status =
      shapes_[column]->make(static_cast<GX_SHAPE*>(row.values[column]), &shape_value_);
  if (status == GXE_SUCCESS) statement.lend_bytes(place, shape_value_);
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
std::string Cursor::new_value(Session& s, size_t column, const std::string& name) const {
  const std::string marker = "?" + std::to_string(column + 1);
  if (rasters_[column])
    return "kob_raster(" + marker + ", " + name + ", " + std::to_string(rasters_[column]) + ")";
  std::string value = shapes_[column] ? shapes_[column]->changed_value(name, marker)
                                      : changed_value(declarations_[column], name, marker);
  // Who may only write a table can't be asked what it has.
  return value == marker || may_read(s, meant_.name) ? value : marker;
}

int32_t Cursor::take_raster(Session& s, int16_t column) {
  const Cell cell = result_.cell(column);
  const bool is_there = !cell.is_null();
  row.indicators[column] = is_there ? GX_VALUE_PRESENT : GX_VALUE_NULL;
  if (!is_there) return GXE_SUCCESS;
  row.values[column] = row.buffers[column];
  return tell_raster(s, rasters_[column], cell.number(),
                     static_cast<GX_RASTERATTR*>(row.buffers[column]), told_images);
}

// --- Results ------------------------------------------------------------------------------------

int32_t Cursor::bind_parameters(Statement& to) const {
  for (int16_t i = 0; i < row.num_parameters; ++i) {
    const GX_PARAMETER_SLOT& slot = row.parameters[i];
    const int place = i + 1 + parameter_offset;
    const GX_INPUT_DESC& marker = row.parameter_descs[i];
    GX_COLUMN_DEF type{};
    type.kob_type = marker.kob_type;
    if (marker.kob_type == GX_DATE_TYPE)
      type.size = size_of_date(marker.flags & GX_DATE_ONLY_PARAMETER,
                               marker.flags & GX_TIME_ONLY_PARAMETER);
    if (!slot.indicator || *slot.indicator != GX_VALUE_PRESENT) {
      to.bind_null(place);
    } else if (type.kob_type == GX_BLOB_TYPE) {
      const auto* object = static_cast<const GX_BLOB_INFO*>(slot.value);
      to.lend_bytes(place, bytes_of(*object));
    } else if (!bind_value(to, place, type, slot.value)) {
      return GXE_INVALID_COLUMN_TYPE;
    }
  }
  return GXE_SUCCESS;
}

int32_t Cursor::run(Session& s) {
  statement.reset();
  if (int32_t status = check_names(s)) return status;
  // Others may write meanwhile: the state and its rows are read as of one moment.
  const bool has_lines = !settings.sight.seen.is_file() && !is_own_sql;
  std::optional<OneLook> look;
  if (has_lines) look.emplace(s.database);
  if (settings.filters.have_changed && plan.has_query())
    if (int32_t status = prepare_query(s, std::move(plan.query))) return status;
  if (!statement.get())
    return GXE_OUT_OF_SEQUENCE;  // nothing was prepared, or nothing but a comment
  if (int32_t status = has_lines ? settings.sight.look(s) : GXE_SUCCESS) return status;
  rows_out_.begin();
  if (int32_t status = bind_parameters(statement)) return status;
  if (int32_t status = plan.test.begin(s, settings, statement, result_)) return status;
  row.num_masks = plan.test.num_masks;
  masks_.assign(static_cast<size_t>(row.num_masks), 0);
  row.masks = masks_.data();
  int32_t status = GXE_SUCCESS;
  if (is_ahead_fresh(s)) {
    result_.take_ahead();
  } else {
    // Statements that give no rows have done their work then.
    status = run_replacing(s, statement, [&] {
      result_.run();
      return result_.has_failed() ? s.dbms_error({result_.code(), result_.message()}) : GXE_SUCCESS;
    });
  }
  has_other_tables_ |= result_.is_of_other_tables();
  if (has_other_tables_) {
    if (int32_t status = check_description(s)) {
      result_.close();
      return status;
    }
    has_other_tables_ = false;
  }
  return status;
}

// Rows that were read to describe the result are the result, if nothing can have happened since.
// But the time of the day, which statements can ask for, must not grow old.
bool Cursor::is_ahead_fresh(const Session& s) const {
  constexpr std::chrono::milliseconds kLongest(100);
  return result_.has_ahead() && s.num_commands <= ahead_since_.command + 1 &&
         std::chrono::steady_clock::now() - ahead_since_.time < kLongest;
}

int32_t Cursor::check_description(Session& s) const {
  bool is_same =
      statement.num_columns() == row.num_columns + plan.query.has_row_ids + plan.test.num_columns();
  for (int16_t i = 0; is_same && i < row.num_columns; ++i) {
    const std::u16string name = statement.column_name(i);
    const char* declaration = statement.declaration(i);
    is_same = view(columns_[i].column_name) == std::u16string_view(name).substr(0, 128) &&
              declarations_[i] == (declaration ? declaration : "");
  }
  if (!is_same)
    return s.error(GXE_DBMS_ERROR, kSchemaChanged,
                   u"the tables have other columns than when the statement was defined");
  const int32_t status = check_layer(s, settings.filters.layer());
  return status ? status : check_layers(s);
}

void Cursor::mean_table(Session& s, std::u16string_view name) {
  meant_ = {std::u16string(name), row_id_column(s, name).registration_id};
}

namespace {

// Rows that can't be stored must not come with a status that programs take for a warning, where
// there is a better one.
int32_t refuse_other_table(Session& s, std::u16string_view table) {
  if (!table.empty() && !exists(s, table))
    return s.error(GXE_TABLE_NOT_FOUND, kSchemaChanged,
                   u"the table " + std::u16string(table) + u" of the stream is not there any more");
  return s.error(GXE_SCHEMA_CHANGED, kSchemaChanged,
                 u"tables have other names than when the stream was defined");
}

}  // namespace

// The client has row ids of its table, and the statement names what the server keeps beside it:
// both would be another table's when two have taken each other's names.
int32_t Cursor::check_names(Session& s) {
  // Some databases forget with a rollback what was told of the state (show_lines), and rows that
  // are written don't look at it anew.
  Sight& sight = settings.sight;
  if (meant_.registration && !sight.seen.is_file() && !sight.has_looked(s))
    if (int32_t status = sight.look(s)) return status;
  if (names_stamp_ == s.names_stamp) return GXE_SUCCESS;
  const bool is_other = (meant_.registration &&
                         row_id_column(s, meant_.name).registration_id != meant_.registration) ||
                        means_other_tables(s);
  if (s.has_failed) return s.error_status;
  if (is_other) {
    const std::vector<Source>& sources = plan.query.sources;
    const auto lost = std::ranges::find_if(
        sources, [&](const Source& source) { return !exists(s, source.table); });
    return refuse_other_table(s, lost == sources.end() ? meant_.name : lost->table);
  }
  names_stamp_ = s.names_stamp;
  return GXE_SUCCESS;
}

// For a query whose rows are those of a state or a moment: they come from tables that are named in
// its text.
bool Cursor::means_other_tables(Session& s) {
  const Seen& seen = settings.sight.seen;
  if (seen.is_file() || !plan.has_query()) return false;
  for (Source& source : plan.query.sources) source.others = other_rows(s, seen, source.table);
  if (settings.filters.have_changed) return false;  // the statement is about to be another
  QueryPlan now;
  now.query = plan.query;
  return !plan_query(s, settings, ReadBy::kResult, &now) && now.sql != plan.sql;
}

// The client has the references of the columns, and packs its shapes by them.
int32_t Cursor::check_layers(Session& s) const {
  int32_t status = GXE_SUCCESS;
  for (size_t i = 0; !status && i < layers_.size(); ++i) status = check_layer(s, layers_[i]);
  return status;
}
int32_t Cursor::check_layer(Session& s, const LayerPtr& layer) {
  if (!layer || !has_moved(s, *layer)) return GXE_SUCCESS;
  if (s.has_failed) return s.error_status;
  const std::u16string_view table = view(layer->info.table);
  const LayerPtr now = layer_by_id(s, layer->id());
  if (!exists(s, table) || (now && !is_same_name(view(now->info.table), table)))
    return refuse_other_table(s, table);
  if (!now)
    return s.error(GXE_LAYER_NOT_FOUND, kSchemaChanged,
                   u"the layer of the stream is not there any more");
  return s.error(GXE_SCHEMA_CHANGED, kSchemaChanged,
                 u"a layer has another coordinate reference than when the stream was defined");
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
  for (int16_t i = 0; i < row.num_masks; ++i)
    masks_[i] = plan.test.mask(result_, row.num_columns + plan.query.has_row_ids, i);
  return GXE_SUCCESS;
}

bool Cursor::write_to(RowWriter& out) const {
  for (int16_t i = 0; i < row.num_masks; ++i)
    out.number(plan.test.mask(result_, row.num_columns + plan.query.has_row_ids, i));
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const uint16_t indicator =
        layers_[i] ? write_shape(i, out) : write_value(result_.cell(i), columns_[i], out);
    if (!indicator) return false;
    out.indicate(i, indicator);
  }
  return true;
}

class Cursor::ResultRows : public Rows {
 public:
  ResultRows(Session& s, Cursor& cursor) : session_(s), cursor_(cursor) {}
  bool is_at_row() const override { return cursor_.is_at_row(); }
  int32_t take_row() override { return cursor_.take_row(session_); }
  bool write_to(RowWriter& out) override { return cursor_.write_to(out); }
  GX_BLOB_INFO object_of(int16_t column) override {
    const Cell cell = cursor_.result_.cell(column);
    if (cursor_.columns_[column].kob_type == GX_BLOB_TYPE) return as_object(cell.bytes());
    cursor_.object_ = whole_text(cell);
    return as_object(
        {reinterpret_cast<const char*>(cursor_.object_.data()), 2 * cursor_.object_.size()});
  }
  void step() override { cursor_.result_.step(); }
  int32_t failure() override {
    const Result& result = cursor_.result_;
    return result.has_failed() ? session_.dbms_error({result.code(), result.message()})
                               : GXE_SUCCESS;
  }

 private:
  Session& session_;
  Cursor& cursor_;
};

void Cursor::send_block(Session& s) {
  ResultRows rows(s, *this);
  rows_out_.send_block(s, rows);
}

void Cursor::read_ahead(Session& s) {
  ResultRows rows(s, *this);
  rows_out_.read_ahead(rows);
}

void Cursor::send_object(Session& s, int16_t column) {
  ResultRows rows(s, *this);
  rows_out_.send_object(s, rows, column);
}

}  // namespace kob::store
