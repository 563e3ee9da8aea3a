// Reading. What can't be had of a row is the fault of that value alone: it is told as unfit, and
// the rest of the row comes all the same, as do the rows behind it.
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <optional>
#include <span>
#include <utility>

#include "base/feature/ewkb.h"
#include "base/feature/feature.h"
#include "base/protocol/row_values.h"
#include "client/files/external_file.h"
#include "client/parquet/open_file.h"
#include "client/parquet/shape_facts.h"
#include "client/parquet/values.h"
#include "client/shape/shape.h"
#include "kob/error.h"

namespace kob::parquet {
namespace {

constexpr int32_t kLongestString = 4000;

struct Column {
  std::string name, type;  // as DuckDB has them
  GX_COLUMN_DEF definition{};
  bool is_broken = false;  // texts, of which one is none
};

// --- Types ---

constexpr std::pair<const char*, int32_t> kTypes[] = {{"BOOLEAN", GX_INT16_TYPE},
                                                      {"TINYINT", GX_INT16_TYPE},
                                                      {"SMALLINT", GX_INT16_TYPE},
                                                      {"UTINYINT", GX_INT16_TYPE},
                                                      {"INTEGER", GX_INT32_TYPE},
                                                      {"USMALLINT", GX_INT32_TYPE},
                                                      {"BIGINT", GX_INT64_TYPE},
                                                      {"UINTEGER", GX_INT64_TYPE},
                                                      {"FLOAT", GX_FLOAT32_TYPE},
                                                      {"DOUBLE", GX_FLOAT64_TYPE},
                                                      {"DATE", GX_DATE_TYPE},
                                                      {"UUID", GX_UUID_TYPE},
                                                      {"TIMESTAMP WITH TIME ZONE", GX_TIMESTAMP_TZ},
                                                      {"BLOB", GX_BLOB_TYPE}};

// Numbers whose type has more digits than a column can hold. Most files don't use them.
struct WideNumber {
  int32_t type = 0;       // when the condition holds, or 0 for what is no such number
  std::string condition;  // over all rows; empty when it holds for any
};

WideNumber wide_number(const Column& column) {
  constexpr int kInDouble = 15, kInInt64 = 18;
  const std::string name = quoted(column.name);
  int digits = 0, decimals = 0;
  if (column.type == "UBIGINT")
    return {GX_INT64_TYPE, "max(" + name + ") <= " + std::to_string(INT64_MAX)};
  if (std::sscanf(column.type.c_str(), "DECIMAL(%d,%d)", &digits, &decimals) != 2) return {};
  const int exact = decimals ? kInDouble : kInInt64,
            type = decimals ? GX_FLOAT64_TYPE : GX_INT64_TYPE;
  if (digits <= exact) return {type, ""};
  if (decimals >= exact) return {};
  return {type, "max(abs(" + name + ")) < 1" + std::string(exact - decimals, '0')};
}

// Without a type of its own a value is a text, in which no digit is lost.
int32_t type_of(const Column& column) {
  for (const auto& [name, type] : kTypes)
    if (column.type == name) return type;
  if (column.type.starts_with("TIMESTAMP")) return GX_DATE_TYPE;
  if (column.type.starts_with("GEOMETRY")) return GX_SHAPE_TYPE;
  const WideNumber number = wide_number(column);
  return number.type && number.condition.empty() ? number.type : GX_NSTRING_TYPE;
}

// The text of a value. Lists, maps and structs are JSON, which everybody reads.
std::string text_of(const Column& column) {
  constexpr char kNoText[] = "'\\xFF'::BLOB";
  const std::string name = quoted(column.name);
  if (column.is_broken) return kNoText;
  const bool is_nested = column.type.ends_with(']') || column.type.starts_with("STRUCT(") ||
                         column.type.starts_with("MAP(") || column.type.starts_with("UNION(") ||
                         column.type == "VARIANT";
  // The cast knows variants, which to_json() takes for texts. But a null becomes the text "null".
  return is_nested ? "CASE WHEN " + name + " IS NOT NULL THEN " + name + "::JSON END::VARCHAR"
                   : name + "::VARCHAR";
}

// Infinity stands for days that no moment reaches, too: a cast that fails would end the query.
std::string moment_of(const Column& column) {
  const std::string name = quoted(column.name);
  return column.type == "TIMESTAMP" ? name
                                    : "coalesce(TRY_CAST(" + name + " AS TIMESTAMP), CASE WHEN " +
                                          name + " IS NOT NULL THEN 'infinity'::TIMESTAMP END)";
}

// What a SELECT takes, in the form in which store() wants it.
std::string selection(const Column& column) {
  const std::string name = quoted(column.name);
  switch (column.definition.kob_type) {
    case GX_INT16_TYPE:
      return name + "::SMALLINT";
    case GX_INT32_TYPE:
      return name + "::INTEGER";
    case GX_INT64_TYPE:
      return name + "::BIGINT";
    case GX_FLOAT32_TYPE:
    case GX_TIMESTAMP_TZ:
      return name;
    case GX_FLOAT64_TYPE:
      return name + "::DOUBLE";
    case GX_DATE_TYPE:
      return moment_of(column);
    case GX_UUID_TYPE:
      return "'{' || upper(" + name + "::VARCHAR) || '}'";
    case GX_BLOB_TYPE:
    case GX_SHAPE_TYPE:
      return column.type.starts_with("GEOMETRY") ? "ST_AsWKB(" + name + ")" : name;
    default:
      return text_of(column);
  }
}

// --- Values ---

int32_t store_bytes(std::string_view bytes, GX_BLOB_INFO* object) {
  if (bytes.size() > INT32_MAX) return GXE_BUFFER_TOO_SMALL;
  void* grown = std::realloc(object->blob_buffer, std::max<size_t>(bytes.size(), 1));
  if (!grown) return GXE_OUT_OF_MEMORY;
  object->blob_buffer = static_cast<char*>(grown);
  object->blob_length = static_cast<int32_t>(bytes.size());
  bytes.copy(object->blob_buffer, bytes.size());
  return GXE_SUCCESS;
}

template <class T>
int32_t store_number(const T& value, void* buffer) {
  std::memcpy(buffer, &value, sizeof value);
  return GXE_SUCCESS;
}

int32_t refuse(const char* reason) {
  TqsSetReason(GXE_INVALID_COLUMN_VALUE, reason);
  return GXE_INVALID_COLUMN_VALUE;
}

int32_t store_date(int64_t microseconds, void* date) {
  constexpr int64_t kInfinity = INT64_MAX;  // and its negative
  if (microseconds == kInfinity || microseconds == -kInfinity)
    return refuse("infinity, or a day that is too far off");
  return store_number(ole_date(microseconds), date);
}

int32_t store_moment(int64_t microseconds, GX_DBTIMESTAMPTZINFO* moment) {
  moment->offset_hours = moment->offset_minutes = 0;
  return store_date(microseconds, &moment->timestamp);
}

// --- The file ---

class Reader : public OpenFile {
 public:
  explicit Reader(std::string path) : path_(std::move(path)) {}
  int32_t open(GX_FILEINFO* info);
  int32_t begin_reading(const GX_FILEINFO& info, const GX_STREAM_ROW& row) override;
  int32_t read_row(const GX_FILEINFO& info, GX_STREAM_ROW* row) override;

 private:
  bool list_columns();
  void name_column(size_t place);
  int32_t describe_shapes(const ShapeFacts& facts, GX_LAYERINFO* layer);
  bool measure(std::span<Column* const> columns);
  bool measure_texts();
  int16_t place_in(const GX_STREAM_ROW& row, const Column& column) const;
  int32_t store(const GX_FILEINFO& info, size_t i, GX_STREAM_ROW* row, int16_t place);
  int32_t store_text(std::string_view bytes, int32_t size, void*& buffer);
  int32_t store_shape(const GX_FILEINFO& info, std::string_view wkb, uint32_t mask,
                      GX_SHAPE* feature);
  std::string describe_fault(int32_t status, const GX_COLUMN_DEF& column) const;

  const std::string path_;
  Connection connection_{Use::kReading};
  std::vector<Column> columns_;
  // Since begin_reading:
  std::unique_ptr<Result> rows_;
  int64_t number_ = 0;                     // of the present row, from 1 on
  std::vector<int16_t> places_;            // of the selected columns in the row of the stream
  const GX_COLUMN_DEF* reader_ = nullptr;  // the columns of that row
  // These are used for one value after the other:
  OwnShape shape_;
  std::optional<EwkbReader> points_;  // in the reference of that
  std::u16string text_;
};

bool Reader::list_columns() {
  Result row;
  if (!connection_.query("DESCRIBE SELECT * FROM " + rows_of(path_), &row)) return false;
  while (row.next()) columns_.push_back({std::string(row.bytes(0)), std::string(row.bytes(1)), {}});
  return !row.failed();
}

// A long name is cut, and then another column may have what is left of it.
void Reader::name_column(size_t place) {
  constexpr size_t kLongest = 128;
  auto& name = columns_[place].definition.column_name;
  const std::u16string whole = wide_name(columns_[place].name);
  put(name, whole.substr(0, kLongest));
  const auto is_taken = [&](const Column& other) { return is_same(name, other.definition); };
  for (int n = 1; std::any_of(columns_.begin(), columns_.begin() + place, is_taken); ++n) {
    const std::u16string number = wide_name("_" + std::to_string(n));
    put(name, whole.substr(0, kLongest - number.size()) + number);
  }
}

// The layer is that of the column which the file names as its first, or of the first one. A layer
// has one coordinate system, so shapes in another one come as well-known binary.
int32_t Reader::describe_shapes(const ShapeFacts& facts, GX_LAYERINFO* layer) {
  const ShapeColumn* first = facts.find(facts.first);
  if (first && first->encoding != "WKB") return GXE_INVALID_GEOPARQUET_ENCODING;
  for (Column& column : columns_) {
    const ShapeColumn* shapes = facts.find(column.name);
    int32_t& type = column.definition.kob_type;
    if (!shapes || shapes->encoding != "WKB" || (type != GX_BLOB_TYPE && type != GX_SHAPE_TYPE))
      continue;
    if (!first) first = shapes;
    type = shapes->system == first->system ? GX_SHAPE_TYPE : GX_BLOB_TYPE;
  }
  if (!first) return GXE_SUCCESS;
  layer->eflags = shape_flags(first->types) | GX_HIGH_PRECISION_MASK;
  const auto column = std::ranges::find(columns_, first->name, &Column::name);
  if (column != columns_.end()) put(layer->spatial_column, column->definition.column_name);
  return set_system(first->system, layer->coordref);
}

// The sizes of texts, of which bytes are never fewer than units of UTF-16, and whether numbers can
// be numbers. One look at all rows answers both.
bool Reader::measure(std::span<Column* const> columns) {
  constexpr int64_t kIsNumber = -1;
  std::string questions;
  for (const Column* column : columns) {
    const std::string size = "max(strlen(" + text_of(*column) + "))",
                      condition = wide_number(*column).condition;
    questions +=
        (questions.empty() ? "" : ", ") +
        (condition.empty() ? size : "CASE WHEN " + condition + " THEN -1 ELSE " + size + " END") +
        "::BIGINT";
  }
  Result row;
  if (!connection_.ask("SELECT " + questions + " FROM " + rows_of(path_), &row)) return false;
  for (size_t i = 0; i < columns.size(); ++i) {
    GX_COLUMN_DEF& definition = columns[i]->definition;
    const int64_t size = row.is_null(i) ? 1 : row.value<int64_t>(i);
    if (size == kIsNumber)
      definition.kob_type = wide_number(*columns[i]).type;
    else if (size > kLongestString)
      definition.kob_type = GX_NCLOB_TYPE;
    else
      definition.size = static_cast<int32_t>(std::max<int64_t>(size, 1));
  }
  return true;
}

// DuckDB gives no text of a column in which one is no UTF-8. The other columns can be had.
bool Reader::measure_texts() {
  std::vector<Column*> texts;
  for (Column& column : columns_)
    if (column.definition.kob_type == GX_NSTRING_TYPE) texts.push_back(&column);
  const auto is_no_text = [] {
    char reason[256] = "";
    TqsGetReason(GXE_FAILED, reason, sizeof reason);
    return std::strstr(reason, "Invalid string encoding") != nullptr;
  };
  if (texts.empty() || measure(texts)) return true;
  if (!is_no_text()) return false;
  return std::ranges::all_of(texts, [&](Column* column) {
    if (measure({&column, 1})) return true;
    column->is_broken = is_no_text();
    column->definition.size = 1;
    return column->is_broken;
  });
}

int32_t Reader::open(GX_FILEINFO* info) {
  if (access(path_.c_str(), F_OK) != 0) return GXE_EXTERNAL_FILE_NOT_FOUND;
  ShapeFacts facts;
  std::string row_id, global_id;
  if (!connection_.ok() || !list_columns() || !read_shape_facts(connection_, path_, &facts) ||
      !read_metadata(connection_, path_, kRowIdKey, &row_id) ||
      !read_metadata(connection_, path_, kGlobalIdKey, &global_id))
    return GXE_FAILED;
  std::erase_if(columns_, [&](const Column& column) { return facts.is_covering(column.name); });
  for (size_t i = 0; i < columns_.size(); ++i) {
    name_column(i);
    GX_COLUMN_DEF& definition = columns_[i].definition;
    definition.kob_type = type_of(columns_[i]);
    if (definition.kob_type == GX_UUID_TYPE) definition.size = 38;
    if (columns_[i].type == "DATE") definition.size = GX_SIZE_DATE_ONLY;
    definition.nulls_allowed = 1;
    const std::string& name = columns_[i].name;  // may be empty, as the metadata that aren't there
    definition.row_id_type = name.empty()        ? GX_ROWID_NONE
                             : name == row_id    ? GX_ROWID_USER
                             : name == global_id ? GX_ROWID_GLOBAL
                                                 : GX_ROWID_NONE;
  }
  if (!measure_texts()) return GXE_FAILED;
  if (int32_t status = describe_shapes(facts, &info->layer)) return status;
  info->lyr_eflags = static_cast<int32_t>(info->layer.eflags);
  std::vector<GX_COLUMN_DEF> definitions;
  for (const Column& column : columns_) definitions.push_back(column.definition);
  return GXS_fileinfo_set_column_defs(info, static_cast<int16_t>(definitions.size()),
                                      definitions.data());
}

// One with exactly this name comes before one that differs in case. -1 for none.
int16_t Reader::place_in(const GX_STREAM_ROW& row, const Column& column) const {
  const std::u16string_view name = column.definition.column_name;
  for (const bool exactly : {true, false})
    for (int16_t i = 0; i < row.num_columns; ++i)
      if (exactly ? row.columns[i].column_name == name
                  : is_same(row.columns[i].column_name, column.definition))
        return std::ranges::find(places_, i) == places_.end() ? i : -1;
  return -1;
}

int32_t Reader::begin_reading(const GX_FILEINFO&, const GX_STREAM_ROW& row) {
  std::string list;
  places_.clear();
  for (const Column& column : columns_) {
    const int16_t place = place_in(row, column);
    if (place < 0) continue;
    if (row.columns[place].kob_type != column.definition.kob_type) return GXE_SHAPE_TEXT_OTHER_TYPE;
    // Shapes keep the heights and measures that they have, whatever the file says of them all.
    row.entity_flags[place] = shape_flags("") | GX_HIGH_PRECISION_MASK;
    list += (list.empty() ? "" : ", ") + selection(column);
    places_.push_back(place);
  }
  if (list.empty()) return GXE_COLUMN_NOT_FOUND;
  reader_ = row.columns;
  number_ = 0;
  rows_ = std::make_unique<Result>();
  return connection_.query("SELECT " + list + " FROM " + rows_of(path_), rows_.get()) ? GXE_SUCCESS
                                                                                      : GXE_FAILED;
}

int32_t Reader::store_text(std::string_view bytes, int32_t size, void*& buffer) {
  // The text would end there for whoever reads it.
  if (bytes.find('\0') != bytes.npos) return refuse("a text with a NUL character");
  if (int32_t status = from_utf8(bytes, &text_)) return status;
  if (!make_text_room(buffer, size, static_cast<int64_t>(text_.size()))) return GXE_OUT_OF_MEMORY;
  std::memcpy(buffer, text_.c_str(), 2 * (text_.size() + 1));
  return GXE_SUCCESS;
}

// Well-known binary of one point, as nearly all programs write it, without heights and measures.
bool is_plain_point(std::string_view wkb) {
  constexpr std::string_view kBegin("\1\1\0\0\0", 5);
  return wkb.size() == kBegin.size() + sizeof(GX_POINT) && wkb.starts_with(kBegin);
}

// Into the row's own record, in the form in which the stream has its shapes. Invalid ones are
// repaired: many files have some, and few other programs mind. Points break no rules, and go there
// directly.
int32_t Reader::store_shape(const GX_FILEINFO& info, std::string_view wkb, uint32_t mask,
                            GX_SHAPE* feature) {
  if (!shape_) {
    GX_SHAPE* made = nullptr;
    if (int32_t status = GX_shape_create(info.layer.coordref, &made)) return status;
    shape_.reset(made);
    points_.emplace(*made->coordref, 0);
  }
  StoredFeature point;
  if (is_plain_point(wkb) && !points_->read(wkb, &point)) return take_feature(point, feature);
  GX_SHAPE* shape = shape_.get();
  if (wkb.size() > INT32_MAX) return GXE_TOO_MANY_POINTS;
  if (int32_t code = TqShapeFromWkbBounded(reinterpret_cast<const uint8_t*>(wkb.data()),
                                           static_cast<int32_t>(wkb.size()), 1, nullptr, shape))
    return GXS_map_shape_error_to_client(code);
  const uint32_t parts = (shape->z ? uint32_t{GX_3D_MASK} : 0) |
                         (shape->m ? uint32_t{GX_MEASURE_MASK} : 0) | GX_HIGH_PRECISION_MASK;
  if (int32_t status = compress_feature(shape, parts & mask)) return status;
  std::swap(feature->compressed, shape->compressed);
  std::swap(feature->compressed_size, shape->compressed_size);
  feature->num_points = shape->num_points;
  feature->entity_type = shape->entity_type;
  return GXE_SUCCESS;
}

int32_t Reader::store(const GX_FILEINFO& info, size_t i, GX_STREAM_ROW* row, int16_t place) {
  const Result& rows = *rows_;
  void*& buffer = row->buffers[place];
  const GX_COLUMN_DEF& column = row->columns[place];
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return store_number(rows.value<int16_t>(i), buffer);
    case GX_INT32_TYPE:
      return store_number(rows.value<int32_t>(i), buffer);
    case GX_INT64_TYPE:
      return store_number(rows.value<int64_t>(i), buffer);
    case GX_FLOAT32_TYPE:
      return store_number(rows.value<float>(i), buffer);
    case GX_FLOAT64_TYPE:
      return store_number(rows.value<double>(i), buffer);
    case GX_DATE_TYPE:
      return store_date(rows.value<int64_t>(i), buffer);
    case GX_TIMESTAMP_TZ:
      return store_moment(rows.value<int64_t>(i), static_cast<GX_DBTIMESTAMPTZINFO*>(buffer));
    case GX_BLOB_TYPE:
      return store_bytes(rows.bytes(i), static_cast<GX_BLOB_INFO*>(buffer));
    case GX_NCLOB_TYPE:
      if (int32_t status = from_utf8(rows.bytes(i), &text_)) return status;
      return store_bytes({reinterpret_cast<const char*>(text_.data()), 2 * text_.size()},
                         static_cast<GX_BLOB_INFO*>(buffer));
    case GX_SHAPE_TYPE:
      return store_shape(info, rows.bytes(i), row->entity_flags[place],
                         static_cast<GX_SHAPE*>(buffer));
    default:
      return store_text(rows.bytes(i), column.size, buffer);
  }
}

// "row 7, place: Polygon shell has no area"
std::string Reader::describe_fault(int32_t status, const GX_COLUMN_DEF& column) const {
  char text[GX_ERROR_TEXT_SIZE] = "", reason[256] = "";
  GX_error_get_string(status, text);
  TqsGetReason(status, reason, sizeof reason);
  return "row " + std::to_string(number_) + ", " + name_of(column.column_name) + ": " + text +
         (*reason ? "; " : "") + reason;
}

int32_t Reader::read_row(const GX_FILEINFO& info, GX_STREAM_ROW* row) {
  if (!rows_ || reader_ != row->columns) return GXE_OUT_OF_SEQUENCE;
  if (!rows_->next()) return rows_->failed() ? GXE_FAILED : GXE_STREAM_FINISHED;
  ++number_;
  std::string fault;  // the first; told at the end, since each one leaves a reason of its own
  for (size_t i = 0; i < places_.size(); ++i) {
    const int16_t place = places_[i];
    row->indicators[place] = rows_->is_null(i) ? GX_VALUE_NULL : GX_VALUE_PRESENT;
    if (rows_->is_null(i)) continue;
    const int32_t status = store(info, i, row, place);
    if (status == GXE_OUT_OF_MEMORY) return status;
    row->values[place] = row->buffers[place];
    if (!status) continue;
    row->indicators[place] = kUnfitValue;
    if (fault.empty()) fault = describe_fault(status, row->columns[place]);
  }
  if (!fault.empty()) TqsSetReason(GXE_INVALID_COLUMN_VALUE, fault.c_str());
  return GXE_SUCCESS;
}

}  // namespace

int32_t open_reader(GX_FILEINFO* info, std::unique_ptr<OpenFile>* file) {
  auto reader = std::make_unique<Reader>(name_of(info->name));
  const int32_t status = reader->open(info);
  *file = std::move(reader);
  return status;
}

}  // namespace kob::parquet
