// Writing. The rows wait in a table of DuckDB's until the file is closed: how it begins depends on
// the last one. DuckDB takes 2,048 rows of a table at a time, and these may be gigabytes of
// photographs: so long rows have several tables. All values of a row are converted before the first
// of them goes there, so that a row that is refused leaves nothing behind.
#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>

#include "base/feature/feature.h"
#include "base/protocol/row_values.h"
#include "base/system/date.h"
#include "base/system/names.h"
#include "client/files/external_file.h"
#include "client/files/work_folder.h"
#include "client/parquet/open_file.h"
#include "client/parquet/shape_facts.h"
#include "client/parquet/values.h"
#include "client/shape/shape.h"
#include "kob/date.h"
#include "kob/xml.h"

namespace kob::parquet {
namespace {

constexpr int64_t kChunk = 2048;  // rows that DuckDB takes at a time

// Null for what no file holds.
const char* declaration(const GX_COLUMN_DEF& column) {
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return "SMALLINT";
    case GX_INT32_TYPE:
      return "INTEGER";
    case GX_INT64_TYPE:
      return "BIGINT";
    case GX_FLOAT32_TYPE:
      return "FLOAT";
    case GX_FLOAT64_TYPE:
      return "DOUBLE";
    case GX_DATE_TYPE:
      // TIME has no counterpart here: it would come back as a text.
      return column.size == GX_SIZE_DATE_ONLY ? "DATE" : "TIMESTAMP";
    case GX_TIMESTAMP_TZ:
      return "TIMESTAMP WITH TIME ZONE";
    case GX_UUID_TYPE:
      return "UUID";
    case GX_BLOB_TYPE:
    case GX_SHAPE_TYPE:
      return "BLOB";
    case GX_RASTER_TYPE:
      return nullptr;
    default:
      return "VARCHAR";
  }
}

template <class T>
T number(const void* value) {
  T result;
  std::memcpy(&result, value, sizeof result);
  return result;
}

std::string json_text(std::string_view text) {
  std::string result = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') result += '\\';
    if (static_cast<unsigned char>(c) >= 0x20) result += c;
  }
  return result + '"';
}

// Well-known binary of the first kind that the layer takes, without a point. That of a point has no
// numbers for its coordinates.
void make_empty(uint32_t flags, std::string* wkb) {
  const bool is_point = flags & GX_POINT_TYPE_MASK,
             is_area = !(flags & (GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK));
  const size_t z = flags & GX_3D_MASK ? 1 : 0, m = flags & GX_MEASURE_MASK ? 1 : 0;
  const uint32_t type = (is_point ? 1 : is_area ? 3 : 2) + 1000 * z + 2000 * m, count = 0;
  constexpr double kNone = std::numeric_limits<double>::quiet_NaN();
  const auto add = [&](const auto& value) {
    wkb->append(reinterpret_cast<const char*>(&value), sizeof value);
  };
  wkb->assign(1, 1);
  add(type);
  if (!is_point) return add(count);
  for (size_t i = 0; i < 2 + z + m; ++i) add(kNone);
}

// Texts and drawings have no place in well-known binary, and would be lost without a word.
int32_t refuse_attachments(const GX_LAYERINFO& layer) {
  if (!(layer.eflags & (GX_ANNO_MASK | GX_CAD_MASK))) return GXE_SUCCESS;
  const bool has_anno = layer.eflags & GX_ANNO_MASK;
  TqsSetReason(GXE_SQL_STORAGE_NO_ANNO_CAD,
               has_anno
                   ? "Parquet files hold no annotation: GX_layerinfo_set_anno takes the mark away"
                   : "Parquet files hold no CAD data: GX_layerinfo_set_cad takes the mark away");
  return GXE_SQL_STORAGE_NO_ANNO_CAD;
}

// What goes into a column. Numbers stay where they are.
struct Value {
  const void* plain = nullptr;  // null for nothing
  int64_t microseconds = 0;
  std::string bytes;
};

int64_t size_of(const GX_COLUMN_DEF& column, const Value& value) {
  if (!value.plain) return 0;
  return column.kob_type == GX_BLOB_TYPE ? number<GX_BLOB_INFO>(value.plain).blob_length
                                         : static_cast<int64_t>(value.bytes.size());
}

class Writer : public OpenFile {
 public:
  ~Writer() override;
  int32_t create(const GX_FILEINFO& info);
  int32_t write_row(const GX_FILEINFO& info, const GX_STREAM_ROW& row) override;
  int32_t close() override;

 private:
  struct Column {
    std::string name;
    GX_COLUMN_DEF definition;
    Value value;
    int16_t place = 0;  // in the row before, and most likely in the next one
  };
  int32_t begin_table();
  bool end_table();
  bool make_room();
  static bool find(const GX_STREAM_ROW& row, Column* column);
  int32_t describe(const GX_LAYERINFO& layer);
  int32_t convert(const GX_FILEINFO& info, const GX_COLUMN_DEF& column, const void* source,
                  Value* value);
  int32_t convert_shape(const GX_LAYERINFO& layer, const GX_SHAPE& feature, std::string* wkb);
  duckdb_state append(const GX_COLUMN_DEF& column, const Value& value);
  int64_t rows_in_group() const;

  NewFile file_;
  Connection connection_{Use::kWriting};
  std::vector<Column> columns_;
  std::vector<std::string> tables_;  // the last one takes the rows
  std::string metadata_;
  duckdb_appender rows_ = nullptr;
  int64_t num_rows_ = 0, num_bytes_ = 0;
  int64_t bytes_in_table_ = 0, bytes_waiting_ = 0;  // those of the last table, and for it
  bool has_failed_ = false;                         // a row may be there in part
  OwnShape shape_;                                  // used for one row after the other
};

Writer::~Writer() {
  if (rows_) duckdb_appender_destroy(&rows_);
  for (const std::string& table : tables_) connection_.run("DROP TABLE IF EXISTS " + table);
}

int32_t Writer::create(const GX_FILEINFO& info) {
  if (info.file_type != GX_FILEINFO_OBJECT_TYPE_PARQUET) return GXE_INVALID_FILEINFO_TYPE;
  const std::string name = name_of(info.name);
  if (NewFile::exists(name)) return GXE_EXTERNAL_FILE_EXISTS;
  if (info.num_columns < 1) return GXE_COLUMN_NOT_FOUND;
  if (!connection_.ok()) return GXE_FAILED;
  for (int16_t i = 0; i < info.num_columns; ++i) {
    const GX_COLUMN_DEF& column = info.column_defs[i];
    if (!declaration(column)) return GXE_INVALID_COLUMN_TYPE;
    columns_.push_back({name_of(column.column_name), column, {}});
  }
  if (int32_t status = describe(info.layer)) return status;
  if (int32_t status = file_.begin(name)) return status;
  return begin_table();
}

int32_t Writer::begin_table() {
  std::string columns;
  for (const Column& column : columns_)
    columns +=
        (columns.empty() ? "" : ", ") + quoted(column.name) + " " + declaration(column.definition);
  const std::string name = "rows_" + std::to_string(reinterpret_cast<uintptr_t>(this)) + "_" +
                           std::to_string(tables_.size());
  if (!connection_.run("CREATE TABLE " + name + " (" + columns + ")")) return GXE_FAILED;
  tables_.push_back(name);
  bytes_in_table_ = 0;
  return duckdb_appender_create(connection_.get(), nullptr, name.c_str(), &rows_) == DuckDBError
             ? GXE_FAILED
             : GXE_SUCCESS;
}

bool Writer::end_table() {
  const bool is_whole = duckdb_appender_close(rows_) != DuckDBError;
  duckdb_appender_destroy(&rows_);
  return is_whole;
}

// By itself the appender holds some 200,000 rows back, however long they are. One statement names
// all tables in the end, so they grow with the file: a terabyte has some 200.
bool Writer::make_room() {
  const bool is_full = rows_in_group() < kChunk && bytes_in_table_ >= num_bytes_ / 32;
  bytes_waiting_ = 0;
  return is_full ? end_table() && begin_table() == GXE_SUCCESS
                 : duckdb_appender_flush(rows_) != DuckDBError;
}

// What readers must know of the shapes, and which columns have ids of the rows.
int32_t Writer::describe(const GX_LAYERINFO& layer) {
  std::string shapes, first, system, row_id, global_id;
  const auto add = [&](const char* key, const std::string& value) {
    metadata_ += (metadata_.empty() ? "" : ", ") + std::string(key) + ": " + literal(value);
  };
  for (const Column& column : columns_) {
    const int16_t role = column.definition.row_id_type;
    if (role == GX_ROWID_GLOBAL)
      global_id = column.name;
    else if (role && role != GX_ROWID_NONE)
      row_id = column.name;
    if (column.definition.kob_type != GX_SHAPE_TYPE) continue;
    if (int32_t status = refuse_attachments(layer)) return status;
    if (system.empty())
      if (int32_t status = describe_system(*layer.coordref, &system)) return status;
    if (first.empty()) first = column.name;
    shapes += (shapes.empty() ? "" : ", ") + json_text(column.name) +
              ": {\"encoding\": \"WKB\", \"geometry_types\": " + shape_types(layer.eflags) +
              ", \"crs\": " + system + "}";
  }
  if (!row_id.empty()) add(kRowIdKey, row_id);
  if (!global_id.empty()) add(kGlobalIdKey, global_id);
  if (!shapes.empty())
    add("geo", "{\"version\": \"1.1.0\", \"primary_column\": " + json_text(first) +
                   ", \"columns\": {" + shapes + "}}");
  return GXE_SUCCESS;
}

// The shape of a row has its compressed form.
int32_t Writer::convert_shape(const GX_LAYERINFO& layer, const GX_SHAPE& feature,
                              std::string* wkb) {
  constexpr int64_t kHead = 32, kMostForPoint = 4 * sizeof(double) + 9;  // it may be a part
  if (feature.entity_type == GX_NIL) {
    make_empty(layer.eflags, wkb);
    return GXE_SUCCESS;
  }
  if (!shape_) {
    GX_SHAPE* made = nullptr;
    if (int32_t status = GX_shape_create(layer.coordref, &made)) return status;
    shape_.reset(made);
  }
  GX_SHAPE& shape = *shape_;
  shape.compressed = feature.compressed;  // lent
  shape.compressed_size = feature.compressed_size;
  shape.num_points = feature.num_points;
  shape.entity_type = feature.entity_type;
  const int32_t status = GXS_feature_uncompress(1, &shape, &layer);
  shape.compressed = nullptr;
  shape.compressed_size = 0;
  if (status) return status;
  TqsShapeSetCalcFlags(&shape, 0);
  const int64_t room = kHead + kMostForPoint * shape.num_points;
  if (room > INT32_MAX) return GXE_TOO_MANY_POINTS;
  int32_t size = 0;
  wkb->resize(static_cast<size_t>(room));
  const int32_t code = TqShapeToWkb(&shape, static_cast<int32_t>(room), &size,
                                    reinterpret_cast<uint8_t*>(wkb->data()));
  wkb->resize(code ? 0 : static_cast<size_t>(size));
  return GXS_map_shape_error_to_client(code);
}

int32_t Writer::convert(const GX_FILEINFO& info, const GX_COLUMN_DEF& column, const void* source,
                        Value* value) {
  value->plain = source;
  switch (column.kob_type) {
    case GX_INT16_TYPE:
    case GX_INT32_TYPE:
    case GX_INT64_TYPE:
    case GX_FLOAT32_TYPE:
    case GX_FLOAT64_TYPE:
    case GX_BLOB_TYPE:
      return GXE_SUCCESS;
    case GX_DATE_TYPE: {
      double date = number<double>(source);
      if (column.size == GX_SIZE_TIME_ONLY) date = std::abs(date - std::trunc(date));
      return to_microseconds(date, &value->microseconds) ? GXE_SUCCESS : GXE_INVALID_COLUMN_VALUE;
    }
    case GX_TIMESTAMP_TZ: {
      double utc = 0;
      GXS_timestamptz_to_UTC(static_cast<const GX_DBTIMESTAMPTZINFO*>(source), &utc);
      return to_microseconds(utc, &value->microseconds) ? GXE_SUCCESS : GXE_INVALID_COLUMN_VALUE;
    }
    case GX_CLOB_TYPE:
    case GX_NCLOB_TYPE: {
      const auto text = number<GX_BLOB_INFO>(source);
      const auto units = static_cast<size_t>(std::max(text.blob_length, 0)) / 2;
      return to_utf8({reinterpret_cast<const WChar*>(text.blob_buffer), units}, &value->bytes);
    }
    case GX_XML_TYPE: {
      const auto& document = *static_cast<const GX_XMLDOC*>(source);
      std::u16string ignored;  // DuckDB takes nothing but UTF-8
      value->bytes.assign(document.text, static_cast<size_t>(std::max(document.length, 0)));
      return from_utf8(value->bytes, &ignored);
    }
    case GX_SHAPE_TYPE:
      return convert_shape(info.layer, *static_cast<const GX_SHAPE*>(source), &value->bytes);
    case GX_UUID_TYPE:
      if (!GXS_is_uuid_string(static_cast<const WChar*>(source))) return GXE_INVALID_COLUMN_VALUE;
      [[fallthrough]];
    default:
      return to_utf8(static_cast<const WChar*>(source), &value->bytes);
  }
}

duckdb_state Writer::append(const GX_COLUMN_DEF& column, const Value& value) {
  if (!value.plain) return duckdb_append_null(rows_);
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return duckdb_append_int16(rows_, number<int16_t>(value.plain));
    case GX_INT32_TYPE:
      return duckdb_append_int32(rows_, number<int32_t>(value.plain));
    case GX_INT64_TYPE:
      return duckdb_append_int64(rows_, number<int64_t>(value.plain));
    case GX_FLOAT32_TYPE:
      return duckdb_append_float(rows_, number<float>(value.plain));
    case GX_FLOAT64_TYPE:
      return duckdb_append_double(rows_, number<double>(value.plain));
    case GX_DATE_TYPE:
    case GX_TIMESTAMP_TZ:
      return duckdb_append_timestamp(rows_, {value.microseconds});
    case GX_BLOB_TYPE: {
      const auto object = number<GX_BLOB_INFO>(value.plain);
      return duckdb_append_blob(rows_, object.blob_buffer,
                                static_cast<idx_t>(std::max(object.blob_length, 0)));
    }
    case GX_SHAPE_TYPE:
      return duckdb_append_blob(rows_, value.bytes.data(), value.bytes.size());
    default:
      return duckdb_append_varchar_length(rows_, value.bytes.data(), value.bytes.size());
  }
}

bool Writer::find(const GX_STREAM_ROW& row, Column* column) {
  const std::u16string_view name = column->definition.column_name;
  if (column->place < row.num_columns && row.columns[column->place].column_name == name)
    return true;
  for (column->place = 0; column->place < row.num_columns; ++column->place)
    if (is_same(row.columns[column->place].column_name, column->definition)) return true;
  return false;
}

int32_t Writer::write_row(const GX_FILEINFO& info, const GX_STREAM_ROW& row) {
  if (has_failed_) return GXE_FAILED;
  for (Column& column : columns_) {
    column.value.plain = nullptr;
    if (!find(row, &column) || row.indicators[column.place] == GX_VALUE_NULL) {
      if (column.definition.nulls_allowed) continue;
      return kob::refuse_null(column.name);
    }
    // The stream may have been defined on a file that the record had before.
    if (row.columns[column.place].kob_type != column.definition.kob_type)
      return GXE_SHAPE_TEXT_OTHER_TYPE;
    if (int32_t status = convert(info, column.definition, row.values[column.place], &column.value))
      return status;
  }
  ++num_rows_;
  for (const Column& column : columns_) {
    has_failed_ |= append(column.definition, column.value) == DuckDBError;
    const int64_t size = size_of(column.definition, column.value);
    num_bytes_ += size;
    bytes_in_table_ += size;
    bytes_waiting_ += size;
  }
  has_failed_ |= duckdb_appender_end_row(rows_) == DuckDBError;
  constexpr int64_t kMostWaiting = 64 << 20;
  if (!has_failed_ && bytes_waiting_ >= kMostWaiting) has_failed_ = !make_room();
  return has_failed_ ? GXE_FAILED : GXE_SUCCESS;
}

// Whoever writes or reads a file has a whole group of rows in memory, so long ones come in smaller
// groups.
int64_t Writer::rows_in_group() const {
  constexpr int64_t kMost = 60 * kChunk, kBytes = 128 << 20;
  const int64_t bytes_of_row = num_bytes_ / std::max<int64_t>(num_rows_, 1) + 1,
                rows = std::clamp<int64_t>(kBytes / bytes_of_row, 1, kMost);
  return rows < kChunk ? rows : rows / kChunk * kChunk;
}

int32_t Writer::close() {
  if (has_failed_ || !end_table()) return GXE_FAILED;
  std::string rows;
  for (const std::string& table : tables_)
    rows += (rows.empty() ? "FROM " : " UNION ALL FROM ") + table;
  const std::string options = metadata_.empty() ? "" : ", KV_METADATA {" + metadata_ + "}";
  return connection_.run("COPY (" + rows + ") TO " + target_literal(file_.path()) +
                         " (FORMAT parquet, COMPRESSION zstd, USE_TMP_FILE false, ROW_GROUP_SIZE " +
                         std::to_string(rows_in_group()) + options + ")")
             ? file_.finish()
             : GXE_FAILED;
}

}  // namespace

int32_t open_writer(const GX_FILEINFO& info, std::unique_ptr<OpenFile>* file) {
  auto writer = std::make_unique<Writer>();
  const int32_t status = writer->create(info);
  *file = std::move(writer);
  return status;
}

}  // namespace kob::parquet
