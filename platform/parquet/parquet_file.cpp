// The entries that libkob.so calls for Parquet files (client/files/parquet_plugin.h).
#include <proj.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <optional>
#include <utility>

#include "client/base/system/codepage.h"
#include "client/base/system/date.h"
#include "client/base/system/spatial_index.h"
#include "client/base/system/wide_string.h"
#include "client/files/external_file.h"
#include "client/protocol/row_values.h"
#include "client/shape/feature/feature.h"
#include "client/stream/input_shape.h"
#include "kob/date.h"
#include "kob/shape_constructors.h"
#include "kob/shape_forms.h"
#include "kob/xml.h"
#include "platform/parquet/database.h"
#include "platform/shape/tq.h"

namespace kob::parquet {
namespace {

constexpr double kMillisecondsPerDay = 86'400'000;
// A text column with a value of more bytes than this becomes GX_NCLOB_TYPE in measure_texts().
constexpr int32_t kLongestString = 4000;
constexpr char kRowIdKey[] = "kob_row_id";  // the column with the ids of the rows

// --- Texts. The process code page is UTF-8, and libkob.so keeps its helpers to itself. ---

std::string to_utf8(std::u16string_view text) {
  // A unit of UTF-16 takes at most 3 bytes in UTF-8, as a surrogate pair needs 4 for its two
  // units. One more byte leaves room for a terminator, so 5 units get 16 bytes.
  std::string result(3 * text.size() + 1, '\0');
  int32_t length = 0;
  if (text.empty() ||
      GXS_cpgcnv_fromWChars(nullptr, result.data(), static_cast<int32_t>(result.size()),
                            text.data(), static_cast<int32_t>(text.size()), &length))
    length = 0;
  result.resize(static_cast<size_t>(length));
  return result;
}
// UTF-8 never has fewer bytes than UTF-16 has units, so the size of the input is enough. A failed
// conversion gives an empty text, just as an empty input does.
std::u16string from_utf8(std::string_view text) {
  std::u16string result(text.size() + 1, u'\0');
  int32_t length = 0;
  if (text.empty() ||
      GXS_cpgcnv_toWChars(nullptr, result.data(), static_cast<int32_t>(result.size()), text.data(),
                          static_cast<int32_t>(text.size()), &length))
    length = 0;
  result.resize(static_cast<size_t>(length));
  return result;
}
template <size_t N>
void put(WChar (&field)[N], const std::u16string& text) {
  // copy() returns how many units it took, at most N - 1, so the terminator has its place and a
  // longer text is cut.
  field[text.copy(field, N - 1)] = 0;
}

// --- Moments. An OLE date has the time of the day behind the point, also before 1899-12-30: -1.25
// is six in the morning of the day before. ---

constexpr double kUnixToOle = 25569;

// Six in the morning of 1899-12-29 is -0.75 days from the OLE zero. floor() gives day -1 and a
// rest of 0.25, and -1 - 0.25 is the -1.25 that OLE wants. From day 0 on the plain sum is right.
double ole_date(int64_t milliseconds) {
  const double days = static_cast<double>(milliseconds) / kMillisecondsPerDay + kUnixToOle;
  const double day = std::floor(days);
  return day < 0 ? day - (days - day) : days;
}
// The way back: trunc() takes day -1 from -1.25, the rest counts forward as 0.25, and -0.75 -
// 25569 gives -25569.75 days from 1970.
double days_from_1970(double ole_date) {
  const double day = std::trunc(ole_date);
  return day + std::abs(ole_date - day) - kUnixToOle;
}

// --- Columns ---

struct Column {
  std::string name, type;  // as DuckDB has them
  // For a file that is read, its kob_type chooses the SQL in selection() and, through the row's
  // equal type, the C type in store(), so those two switches must stay in step. For a file that is
  // written it is a copy of the caller's definition.
  GX_COLUMN_DEF definition{};

  bool is_geometry() const { return type.starts_with("GEOMETRY"); }
  // What a SELECT takes, in the form in which store() wants it.
  std::string selection() const;
};

// Unsigned types go to a wider signed one: 255 fits in 16 bits, but 4294967295 of a UINTEGER needs
// 64. Whole names are tried first, so TIMESTAMP WITH TIME ZONE isn't caught by the prefix
// TIMESTAMP further down. What matches nothing, such as HUGEINT or TIME, is read as text.
int32_t type_of(const std::string& type) {
  constexpr std::pair<const char*, int32_t> kTypes[] = {
      {"BOOLEAN", GX_INT16_TYPE},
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
  for (const auto& [name, kob_type] : kTypes)
    if (type == name) return kob_type;
  if (type.starts_with("TIMESTAMP")) return GX_DATE_TYPE;
  if (type.starts_with("GEOMETRY")) return GX_SHAPE_TYPE;
  constexpr int kExactDigits = 15;  // that a double holds
  // atoi() stops at the comma: DECIMAL(10,2) gives 10 and becomes a double, while DECIMAL(18,3)
  // gives 18 and becomes text.
  if (type.starts_with("DECIMAL(") && std::atoi(type.c_str() + 8) <= kExactDigits)
    return GX_FLOAT64_TYPE;
  return GX_NSTRING_TYPE;  // so that no digit is lost
}

// The casts make the values in a chunk as wide as store() reads them. A USMALLINT takes 2 bytes
// but is read as int32_t, so without ::INTEGER value<T>() would step through the vector at the
// wrong width.
std::string Column::selection() const {
  const std::string column = quoted(name);
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
      return column + "::SMALLINT";
    case GX_INT32_TYPE:
      return column + "::INTEGER";
    case GX_INT64_TYPE:
      return column + "::BIGINT";
    case GX_FLOAT32_TYPE:
      return column;
    case GX_BLOB_TYPE:
      // A geometry column comes here when describe_shapes() has made it a blob.
      return is_geometry() ? "ST_AsWKB(" + column + ")" : column;
    case GX_FLOAT64_TYPE:
      return column + "::DOUBLE";
    case GX_DATE_TYPE:
      // DATE and the timestamps of other precisions become TIMESTAMP first, so that milliseconds
      // from 1970 come out for all of them.
      return "epoch_ms(" + column + "::TIMESTAMP)";
    case GX_TIMESTAMP_TZ:
      return "epoch_ms(" + column + ")";
    case GX_UUID_TYPE:
      // 36 characters and two braces make the 38 that open() sets as the size.
      return "'{' || upper(" + column + "::VARCHAR) || '}'";
    case GX_SHAPE_TYPE:
      return "ST_AsWKB(" + column + ")";
    default:
      return column + "::VARCHAR";
  }
}

// --- A file that is open ---

struct FreeShape {
  void operator()(GX_SHAPE* shape) const { GX_shape_free(shape); }
};

struct OpenFile {
  // The appender must go before its table is dropped. The members are destroyed after this body in
  // reverse order, so rows is freed while its connection is still there.
  ~OpenFile() {
    if (appender) duckdb_appender_destroy(&appender);
    if (!table.empty()) connection.run("DROP TABLE IF EXISTS " + table);
  }

  std::string path;
  Connection connection;
  std::vector<Column> columns;
  std::unique_ptr<GX_SHAPE, FreeShape> shape;  // used for one row after the other
  // Reading:
  std::unique_ptr<Result> rows;
  // The index is the column in the result, and the value is the place in the arrays of the row:
  // with places {2, 0}, result column 0 goes to buffers[2].
  std::vector<int16_t> places;            // of the selected columns in the row of the stream
  // Kept to recognise the row: read_row() refuses one whose columns are at another address, since
  // places would not fit it.
  const GX_COLUMN_DEF* reader = nullptr;  // the columns of that row
  // Writing: the rows wait in a table until the file is closed.
  std::string table;
  duckdb_appender appender = nullptr;
  bool has_failed = false;  // a row that was refused is there in part
};

OpenFile* opened(const GX_FILEINFO* file) {
  return static_cast<OpenFile*>(file->extfile_handle);
}
std::string path_of(const GX_FILEINFO* file) {
  return to_utf8(file->name);
}

// --- What a file says of its shapes ---

std::string metadata_of(OpenFile& file, const char* key) {
  // Keys and values come as blobs, which decode() turns into text. A key that isn't there and a
  // query that fails both give an empty text, so to the callers such a file simply says nothing.
  Result row;
  const bool found =
      file.connection.query("SELECT decode(value) FROM parquet_kv_metadata(" + literal(file.path) +
                                ") WHERE decode(key) = " + literal(key),
                            &row) &&
      row.next();
  return found ? std::string(row.bytes(0)) : std::string();
}

// Leaves the parsing of JSON to DuckDB. A path that leads nowhere gives null, and so an empty
// text. A list such as geometry_types comes back as its JSON text, in which shape_flags() looks
// for words.
std::string ask_json(OpenFile& file, const std::string& json, const std::string& path) {
  Result row;
  const bool found =
      file.connection.query(
          "SELECT json_extract_string(" + literal(json) + ", " + literal(path) + ")", &row) &&
      row.next() && !row.is_null(0);
  return found ? std::string(row.bytes(0)) : std::string();
}

// All kinds, until a file tells which it has.
constexpr uint32_t kAnyShape = 0x1f | GX_MULTIPART_TYPE_MASK | GX_3D_MASK | GX_MEASURE_MASK;

uint32_t shape_flags(const std::string& types) {
  uint32_t flags = 0;
  // Parts of names are enough: "MultiPolygon Z" contains Polygon, Multi and Z, and sets the flag
  // of each.
  const auto has = [&](const char* name) { return types.find(name) != types.npos; };
  if (has("Point")) flags |= GX_POINT_TYPE_MASK;
  // Lines that cross themselves are of another type than those that don't.
  if (has("LineString")) flags |= GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK;
  if (has("Polygon")) flags |= GX_AREA_TYPE_MASK;
  if (has("Multi")) flags |= GX_MULTIPART_TYPE_MASK;
  if (has(" Z")) flags |= GX_3D_MASK;
  // " ZM" doesn't contain " M", so it needs a test of its own. It does contain " Z", so such a
  // type has got the flag for z above.
  if (has(" M") || has(" ZM")) flags |= GX_MEASURE_MASK;
  // When no kind was found, as for an empty list, any shape is allowed. Otherwise nil and
  // multipart shapes are allowed beside the kinds that are named.
  return flags & 0x1e ? flags | GX_NIL_TYPE_MASK | GX_MULTIPART_TYPE_MASK : kAnyShape;
}

// The coordinate system of the shapes stands in the quotes of the column's type.
int32_t take_coordref(const std::string& type, uint32_t flags, GX_COORDREF* coordref) {
  // From GEOMETRY('EPSG:25832') this takes EPSG:25832. Without quotes both searches give npos,
  // begin < end is false, and the system is OGC:CRS84, which is also the default of GeoParquet.
  const size_t begin = type.find('\''), end = type.rfind('\'');
  std::string system = begin < end ? type.substr(begin + 1, end - begin - 1) : "OGC:CRS84";
  // A quote within the text is doubled in the type. One of the two is erased, and ++i steps over
  // the one that stays, so that it can't pair up with a quote after it.
  for (size_t i = 0; (i = system.find("''", i)) != system.npos; ++i) system.erase(i, 1);
  if (TqCoordRefSetByDescription(coordref, system.c_str())) return GXE_BAD_COORDREF;
  return GXS_coordref_get_default_offsets_units_using_cs(
      coordref->coordsys, flags & (GXS_DEFAULTS_Z | GXS_DEFAULTS_M), coordref);
}

// The column that the file names as its first, or the first one. A layer has one coordinate system,
// so shapes in another one come as well-known binary.
int32_t describe_shapes(OpenFile& file, const std::string& geo, GX_LAYERINFO* layer) {
  std::string name, encoding, types;
  if (!geo.empty()) {
    name = ask_json(file, geo, "$.primary_column");
    // The name is quoted because a dot in it would otherwise divide the path.
    const std::string path = "$.columns." + quoted(name);
    encoding = ask_json(file, geo, path + ".encoding");
    types = ask_json(file, geo, path + ".geometry_types");
  }
  // An empty encoding is accepted, since a file without this metadata can still have columns that
  // DuckDB knows as GEOMETRY.
  if (!encoding.empty() && encoding != "WKB") return GXE_INVALID_GEOPARQUET_ENCODING;
  const auto column = std::ranges::find_if(file.columns, [&](const Column& c) {
    return c.is_geometry() && (name.empty() || c.name == name);
  });
  // A file without shapes is no error, and its layer stays as the caller gave it.
  if (column == file.columns.end()) return GXE_SUCCESS;
  // The types are compared whole, with the coordinate system in them, so a second column in the
  // same system stays a shape.
  for (Column& other : file.columns)
    if (other.is_geometry() && other.type != column->type) other.definition.kob_type = GX_BLOB_TYPE;
  const uint32_t flags = shape_flags(types);
  layer->eflags = flags | GX_HIGH_PRECISION_MASK;
  put(layer->spatial_column, from_utf8(column->name));
  return take_coordref(column->type, flags, layer->coordref);
}

// The extents of single rows, which help readers of one column and say nothing of their own.
bool is_covering(const Column& column, const std::string& geo) {
  // This searches the JSON as plain text: a STRUCT column counts when the word covering and the
  // column's own name both stand there in quotes. Without geo metadata no column is left out.
  return column.type.starts_with("STRUCT") && geo.find("\"covering\"") != geo.npos &&
         geo.find("\"" + column.name + "\"") != geo.npos;
}

// --- Opening ---

bool list_columns(OpenFile& file) {
  Result row;
  // DESCRIBE gives a row for each column, with its name and its type as the first two values, and
  // reads no data rows.
  if (!file.connection.query("DESCRIBE SELECT * FROM " + read_parquet(file.path), &row))
    return false;
  while (row.next())
    file.columns.push_back({std::string(row.bytes(0)), std::string(row.bytes(1)), {}});
  // next() is false at the end and after a failure alike. Without this a list that was cut short
  // would pass for the whole.
  return !row.failed();
}

// A long name is cut, and then another column may have what is left of it.
void name_column(std::vector<Column>& columns, size_t place) {
  constexpr size_t kLongest = 128;
  auto& name = columns[place].definition.column_name;
  // Only the definition gets the shortened or numbered name. Column::name stays as the file has
  // it, because the SELECT needs it.
  const std::u16string whole = from_utf8(columns[place].name);
  put(name, whole.substr(0, kLongest));
  const auto is_taken = [&](const Column& other) {
    return GXS_wstrcasecmp(other.definition.column_name, name) == 0;
  };
  // Only the columns before this one are compared, without regard to case, so the first to come
  // keeps its name. If two names have the same first 128 units, the second is written as its first
  // 126 and _1, and if that is taken as well, with _2, and so on.
  for (int n = 1; std::any_of(columns.begin(), columns.begin() + place, is_taken); ++n) {
    const std::u16string number = from_utf8("_" + std::to_string(n));
    put(name, whole.substr(0, kLongest - number.size()) + number);
  }
}

// The sizes of texts: bytes are never fewer than units of UTF-16.
bool measure_texts(OpenFile& file) {
  // One SELECT measures all text columns together, so opening a file with such columns reads
  // through their values once.
  std::string list;
  std::vector<Column*> texts;
  for (Column& column : file.columns) {
    if (column.definition.kob_type != GX_NSTRING_TYPE) continue;
    list += (list.empty() ? "" : ", ") + ("max(strlen(" + quoted(column.name)) + "::VARCHAR))";
    texts.push_back(&column);
  }
  if (texts.empty()) return true;
  Result row;
  if (!file.connection.query("SELECT " + list + " FROM " + read_parquet(file.path), &row) ||
      !row.next())
    return false;
  for (size_t i = 0; i < texts.size(); ++i) {
    // max() is null when a column has no values. That case and a column of empty texts both get
    // size 1, never 0.
    const int64_t size = row.is_null(i) ? 1 : std::max<int64_t>(row.value<int64_t>(i), 1);
    GX_COLUMN_DEF& definition = texts[i]->definition;
    // Since bytes are counted, a text of 3000 letters "ä" measures 6000 and makes its column a
    // large object, though it has only 3000 units. The size may be too large but not too small.
    if (size > kLongestString) definition.kob_type = GX_NCLOB_TYPE;
    definition.size = size > kLongestString ? 0 : static_cast<int32_t>(size);
  }
  return true;
}

// The order of steps matters. Types must be known before measure_texts() picks out the texts, and
// both it and describe_shapes() may still change a type, so the definitions are copied for the
// caller only after them.
int32_t open(GX_FILEINFO* info) {
  auto file = std::make_unique<OpenFile>();
  file->path = path_of(info);
  if (access(file->path.c_str(), R_OK) != 0) return GXE_EXTERNAL_FILE_NOT_FOUND;
  if (!file->connection.ok() || !list_columns(*file)) return GXE_FAILED;
  const std::string geo = metadata_of(*file, "geo"), row_id = metadata_of(*file, kRowIdKey);
  // These go before any names are given, so they can't force a number onto a column that stays.
  std::erase_if(file->columns, [&](const Column& column) { return is_covering(column, geo); });
  for (size_t i = 0; i < file->columns.size(); ++i) {
    name_column(file->columns, i);
    const Column& column = file->columns[i];
    GX_COLUMN_DEF& definition = file->columns[i].definition;
    definition.kob_type = type_of(column.type);
    if (definition.kob_type == GX_UUID_TYPE) definition.size = 38;
    definition.nulls_allowed = 1;
    definition.row_id_type = column.name == row_id ? GX_ROWID_USER : GX_ROWID_NONE;
  }
  if (!measure_texts(*file)) return GXE_FAILED;
  if (int32_t status = describe_shapes(*file, geo, &info->layer)) return status;
  std::vector<GX_COLUMN_DEF> definitions;
  for (const Column& column : file->columns) definitions.push_back(column.definition);
  if (int32_t status = GXS_fileinfo_set_column_defs(info, static_cast<int16_t>(definitions.size()),
                                                    definitions.data()))
    return status;
  info->lyr_eflags = static_cast<int32_t>(info->layer.eflags);
  // The last step, as close() frees the file from here on. On each return above, the unique_ptr
  // does.
  info->extfile_handle = file.release();
  return GXE_SUCCESS;
}

// --- Reading ---

bool is_same(const WChar* name, const GX_COLUMN_DEF& column) {
  return GXS_wstrcasecmp(name, column.column_name) == 0;
}

// Pairs the file's columns with those of the row and starts a SELECT of the ones that both have.
// Columns without a partner are passed over on either side; having no pair at all is an error.
int32_t begin_reading(GX_FILEINFO* info, const GX_STREAM_ROW& row) {
  OpenFile& file = *opened(info);
  std::string list;
  file.places.clear();
  for (const Column& column : file.columns) {
    int16_t place = 0;
    while (place < row.num_columns &&
           std::u16string_view(row.columns[place].column_name) != column.definition.column_name)
      ++place;
    // Runs only when no name was exactly the same, and then ignores case.
    for (int16_t i = 0; place == row.num_columns && i < row.num_columns; ++i)
      if (is_same(row.columns[i].column_name, column.definition)) place = i;
    // A place takes one column at most, and the first in the order of the file wins.
    if (place == row.num_columns || std::ranges::find(file.places, place) != file.places.end())
      continue;
    // selection() casts to the file's type while store() goes by the row's, so a difference would
    // make it read values of the wrong width.
    if (row.columns[place].kob_type != column.definition.kob_type) return GXE_SHAPE_TEXT_OTHER_TYPE;
    // What the file says of its shapes is said of its first column.
    if (std::u16string_view(column.definition.column_name) != info->layer.spatial_column)
      row.entity_flags[place] = kAnyShape | GX_HIGH_PRECISION_MASK;
    list += (list.empty() ? "" : ", ") + column.selection();
    file.places.push_back(place);
  }
  if (list.empty()) return GXE_COLUMN_NOT_FOUND;
  file.reader = row.columns;
  // Replaces the Result of an earlier reading, so a second call starts again at the first row.
  file.rows = std::make_unique<Result>();
  return file.connection.query("SELECT " + list + " FROM " + read_parquet(file.path),
                               file.rows.get())
             ? GXE_SUCCESS
             : GXE_FAILED;
}

// The buffer stays with the row and is resized for each value. An empty value still asks for one
// byte, since realloc() to zero may return null, which would look like a lack of memory.
int32_t store_bytes(std::string_view bytes, GX_BLOB_INFO* object) {
  void* grown = std::realloc(object->blob_buffer, std::max<size_t>(bytes.size(), 1));
  if (!grown || bytes.size() > INT32_MAX) return GXE_OUT_OF_MEMORY;
  object->blob_buffer = static_cast<char*>(grown);
  object->blob_length = static_cast<int32_t>(bytes.size());
  bytes.copy(object->blob_buffer, bytes.size());
  return GXE_SUCCESS;
}

int32_t store_text(std::string_view bytes, int32_t size, void*& buffer) {
  const std::u16string text = from_utf8(bytes);
  if (!make_text_room(buffer, size, static_cast<int64_t>(text.size()))) return GXE_OUT_OF_MEMORY;
  // c_str() has the terminator behind the text, so one unit more than size() is copied, at 2 bytes
  // each: 3 units take 8 bytes.
  std::memcpy(buffer, text.c_str(), 2 * (text.size() + 1));
  return GXE_SUCCESS;
}

// Into the row's own record, in the form in which the stream has its shapes.
int32_t store_shape(OpenFile& file, const GX_FILEINFO& info, std::string_view wkb, uint32_t mask,
                    GX_SHAPE* feature) {
  // Made for the first shape with the layer's coordinate system, then filled anew for each row
  // until the file is closed.
  if (!file.shape) {
    GX_SHAPE* made = nullptr;
    if (int32_t status = GX_shape_create(info.layer.coordref, &made)) return status;
    file.shape.reset(made);
  }
  GX_SHAPE* shape = file.shape.get();
  if (int32_t status =
          GX_shape_generate_from_WKB(reinterpret_cast<const uint8_t*>(wkb.data()), shape))
    return status;
  // These are the parts that this shape really has, whatever the stream expects.
  const uint32_t parts = (shape->z ? uint32_t{GX_3D_MASK} : 0) |
                         (shape->m ? uint32_t{GX_MEASURE_MASK} : 0) | GX_HIGH_PRECISION_MASK;
  if (int32_t status = GXS_allocate_for_compression(shape, parts, feature)) return status;
  if (TqsShapeMemcpy(feature, shape)) return GXE_FAILED;
  // Only what the mask allows is kept: a shape with z loses it here when the entity_flags of its
  // place lack GX_3D_MASK.
  return GXS_feature_compress(feature, parts & mask);
}

void store_moment(int64_t milliseconds, GX_DBTIMESTAMPTZINFO* moment) {
  moment->timestamp = ole_date(milliseconds);
  // epoch_ms() counts from 1970 in UTC, so the offset is zero and the zone a value was written
  // with is not restored.
  moment->offset_hours = moment->offset_minutes = 0;
}

template <class T>
int32_t store_number(const Result& rows, size_t i, void* buffer) {
  std::memcpy(buffer, &rows.value<T>(i), sizeof(T));
  return GXE_SUCCESS;
}

int32_t store(OpenFile& file, const GX_FILEINFO& info, size_t i, GX_STREAM_ROW* row,
              int16_t place) {
  const Result& rows = *file.rows;
  // A reference, so that store_text() can let make_text_room() change the pointer in the row
  // itself.
  void*& buffer = row->buffers[place];
  const GX_COLUMN_DEF& column = row->columns[place];
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return store_number<int16_t>(rows, i, buffer);
    case GX_INT32_TYPE:
      return store_number<int32_t>(rows, i, buffer);
    case GX_INT64_TYPE:
      return store_number<int64_t>(rows, i, buffer);
    case GX_FLOAT32_TYPE:
      return store_number<float>(rows, i, buffer);
    case GX_FLOAT64_TYPE:
      return store_number<double>(rows, i, buffer);
    case GX_DATE_TYPE: {
      const double date = ole_date(rows.value<int64_t>(i));
      std::memcpy(buffer, &date, sizeof date);
      return GXE_SUCCESS;
    }
    case GX_TIMESTAMP_TZ:
      store_moment(rows.value<int64_t>(i), static_cast<GX_DBTIMESTAMPTZINFO*>(buffer));
      return GXE_SUCCESS;
    case GX_BLOB_TYPE:
      return store_bytes(rows.bytes(i), static_cast<GX_BLOB_INFO*>(buffer));
    case GX_NCLOB_TYPE: {
      const std::u16string text = from_utf8(rows.bytes(i));
      // The length of a large text is in bytes and leaves out a terminator, so 5 units give 10.
      // append() halves it again when it writes.
      return store_bytes({reinterpret_cast<const char*>(text.data()), 2 * text.size()},
                         static_cast<GX_BLOB_INFO*>(buffer));
    }
    case GX_SHAPE_TYPE:
      return store_shape(file, info, rows.bytes(i), row->entity_flags[place],
                         static_cast<GX_SHAPE*>(buffer));
    default:
      return store_text(rows.bytes(i), column.size, buffer);
  }
}

int32_t read_row(GX_FILEINFO* info, GX_STREAM_ROW* row) {
  OpenFile& file = *opened(info);
  // begin_reading() must have come first, with the same array of columns.
  if (!file.rows || file.reader != row->columns) return GXE_OUT_OF_SEQUENCE;
  if (!file.rows->next()) return file.rows->failed() ? GXE_FAILED : GXE_STREAM_FINISHED;
  for (size_t i = 0; i < file.places.size(); ++i) {
    const int16_t place = file.places[i];
    row->indicators[place] = file.rows->is_null(i) ? GX_VALUE_NULL : GX_VALUE_PRESENT;
    // values[place] keeps what it had before, so for a null only the indicator counts.
    if (file.rows->is_null(i)) continue;
    if (int32_t status = store(file, *info, i, row, place)) return status;
    // Comes after store(), which may have put another buffer there.
    row->values[place] = row->buffers[place];
  }
  return GXE_SUCCESS;
}

// --- Writing ---

const char* declaration(int32_t type) {
  // Gives the type of the column in the waiting table, which COPY then carries over to the file.
  // Null means that the type can't be written, and create() refuses it. Types that aren't listed
  // become VARCHAR.
  switch (type) {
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
      return "TIMESTAMP";
    case GX_TIMESTAMP_TZ:
      return "TIMESTAMP WITH TIME ZONE";
    case GX_UUID_TYPE:
      return "UUID";
    case GX_BLOB_TYPE:
    // Shapes are written as well-known binary. That they are shapes is said only in the metadata
    // that finish() adds.
    case GX_SHAPE_TYPE:
      return "BLOB";
    case GX_RASTER_TYPE:
      return nullptr;
    default:
      return "VARCHAR";
  }
}

int32_t create(GX_FILEINFO* info) {
  if (info->file_type != GX_FILEINFO_OBJECT_TYPE_PARQUET) return GXE_INVALID_FILEINFO_TYPE;
  auto file = std::make_unique<OpenFile>();
  file->path = path_of(info);
  // This only saves the work early. If the file appears later, link() in finish() still finds it.
  if (access(file->path.c_str(), F_OK) == 0) return GXE_EXTERNAL_FILE_EXISTS;
  if (info->num_columns < 1) return GXE_COLUMN_NOT_FOUND;
  if (!file->connection.ok()) return GXE_FAILED;
  std::string columns;
  for (int16_t i = 0; i < info->num_columns; ++i) {
    const GX_COLUMN_DEF& column = info->column_defs[i];
    const char* type = declaration(column.kob_type);
    if (!type) return GXE_INVALID_COLUMN_TYPE;
    file->columns.push_back({to_utf8(column.column_name), type, column});
    columns += (i ? ", " : "") + quoted(file->columns.back().name) + " " + type;
  }
  char name[64];
  // All connections share one database, so the table needs a name of its own. The address of the
  // OpenFile differs from that of every other one that exists at the time.
  std::snprintf(name, sizeof name, "rows_%p", static_cast<void*>(file.get()));
  if (!file->connection.run("CREATE TABLE " + std::string(name) + " (" + columns + ")"))
    return GXE_FAILED;
  // Set once the table exists and before the appender is made, so that a failure there still drops
  // the table in ~OpenFile().
  file->table = name;
  if (duckdb_appender_create(file->connection.get(), nullptr, name, &file->appender) == DuckDBError)
    return GXE_FAILED;
  info->extfile_handle = file.release();
  return GXE_SUCCESS;
}

// The shape of a row, which has its compressed form, as WKB.
int32_t append_shape(OpenFile& file, const GX_FILEINFO& info, const GX_SHAPE& feature) {
  if (!file.shape) {
    GX_SHAPE* made = nullptr;
    if (int32_t status = GX_shape_create(info.layer.coordref, &made)) return status;
    file.shape.reset(made);
  }
  GX_SHAPE& shape = *file.shape;
  shape.compressed = feature.compressed;  // lent
  shape.compressed_size = feature.compressed_size;
  shape.num_points = feature.num_points;
  shape.entity_type = feature.entity_type;
  int32_t status = GXS_feature_uncompress(1, &shape, &info.layer);
  // Taken back whether or not the call succeeded. The buffer is the caller's, and file.shape lives
  // on to the next row and is freed in the end.
  shape.compressed = nullptr;
  shape.compressed_size = 0;
  TqsShapeSetCalcFlags(&shape, 0);
  int32_t size = 0, written = 0;
  // From here each step runs only while status is zero, so the first error is the one returned.
  // After a failure size may still be 0, and the buffer then has one byte.
  if (!status) status = GX_shape_get_WKB_size(&shape, &size);
  std::string wkb(static_cast<size_t>(std::max(size, 1)), '\0');
  if (!status)
    status = GX_shape_as_WKB(&shape, size, &written, reinterpret_cast<uint8_t*>(wkb.data()));
  if (status) return status;
  return duckdb_append_blob(file.appender, wkb.data(), static_cast<idx_t>(written)) == DuckDBError
             ? GXE_FAILED
             : GXE_SUCCESS;
}

// Copies the bytes instead of casting the pointer, so the value needs no particular alignment.
template <class T>
T number(const void* value) {
  T result;
  std::memcpy(&result, value, sizeof result);
  return result;
}

// Microseconds in 64 bits end some 290,000 years from 1970.
int32_t append_moment(duckdb_appender to, double ole_date) {
  // 106,000,000 days of 86,400,000,000 microseconds are about 9.16e18, just below the 9.22e18 that
  // a signed 64-bit number can hold.
  constexpr double kFarthest = 106'000'000;
  const double days = days_from_1970(ole_date);
  // The comparison is negated so that NaN, for which it is false, is refused as well.
  if (!(std::abs(days) < kFarthest)) return GXE_INVALID_COLUMN_VALUE;
  // Rounding to whole milliseconds removes the small error of a fraction of a day: 0.25 days
  // become 21,600,000 milliseconds and then 21,600,000,000 microseconds.
  const int64_t microseconds = std::llround(days * kMillisecondsPerDay) * 1000;
  return duckdb_append_timestamp(to, {microseconds}) == DuckDBError ? GXE_FAILED : GXE_SUCCESS;
}

int32_t append(OpenFile& file, const GX_FILEINFO& info, const GX_COLUMN_DEF& column,
               const void* value) {
  duckdb_appender to = file.appender;
  // Only behind a large object is there a GX_BLOB_INFO to copy. For other types the empty one
  // stands in, and a negative length counts as 0.
  const auto object =
      is_large_object(column.kob_type) ? number<GX_BLOB_INFO>(value) : GX_BLOB_INFO{};
  const auto length = static_cast<size_t>(std::max(object.blob_length, 0));
  const auto text = [&](std::u16string_view units) {
    const std::string bytes = to_utf8(units);
    return duckdb_append_varchar_length(to, bytes.data(), bytes.size());
  };
  duckdb_state state = DuckDBSuccess;
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      state = duckdb_append_int16(to, number<int16_t>(value));
      break;
    case GX_INT32_TYPE:
      state = duckdb_append_int32(to, number<int32_t>(value));
      break;
    case GX_INT64_TYPE:
      state = duckdb_append_int64(to, number<int64_t>(value));
      break;
    case GX_FLOAT32_TYPE:
      state = duckdb_append_float(to, number<float>(value));
      break;
    case GX_FLOAT64_TYPE:
      state = duckdb_append_double(to, number<double>(value));
      break;
    case GX_DATE_TYPE:
      return append_moment(to, number<double>(value));
    case GX_TIMESTAMP_TZ: {
      double utc = 0;
      // Only the moment in UTC is written; the offset is dropped.
      GXS_timestamptz_to_UTC(static_cast<const GX_DBTIMESTAMPTZINFO*>(value), &utc);
      return append_moment(to, utc);
    }
    case GX_BLOB_TYPE:
      state = duckdb_append_blob(to, object.blob_buffer, length);
      break;
    case GX_CLOB_TYPE:
    case GX_NCLOB_TYPE:
      state = text({reinterpret_cast<const WChar*>(object.blob_buffer), length / 2});
      break;
    case GX_XML_TYPE: {
      const auto& document = *static_cast<const GX_XMLDOC*>(value);
      state = duckdb_append_varchar_length(to, document.text, static_cast<idx_t>(document.length));
      break;
    }
    case GX_SHAPE_TYPE:
      return append_shape(file, info, *static_cast<const GX_SHAPE*>(value));
    default:
      // These texts end at their terminator. A UUID comes this way too, and DuckDB casts it to the
      // type of its column.
      state = text(static_cast<const WChar*>(value));
  }
  return state == DuckDBError ? GXE_FAILED : GXE_SUCCESS;
}

// Null stands for what is missing of a row that can't be taken whole. The file has failed with it,
// and will never get its name.
int32_t write_row(GX_FILEINFO* info, const GX_STREAM_ROW& row) {
  OpenFile& file = *opened(info);
  if (!file.appender) return GXE_OUT_OF_SEQUENCE;
  if (file.has_failed) return GXE_FAILED;
  int32_t status = GXE_SUCCESS;
  // The appender takes values by position, so this follows the order of the table and looks up
  // each column in the row by its name. The row may have its columns in another order, or lack
  // some.
  for (const Column& column : file.columns) {
    int16_t place = 0;
    while (place < row.num_columns && !is_same(row.columns[place].column_name, column.definition))
      ++place;
    const bool is_there =
        place < row.num_columns && row.indicators[place] != GX_VALUE_NULL && !status;
    // After the first error is_there is false for the columns that remain, so their values aren't
    // touched.
    if (is_there) status = append(file, *info, column.definition, row.values[place]);
    if (!is_there || status) duckdb_append_null(file.appender);
  }
  // An error from a value is the more exact one, so a failure to end the row doesn't replace it.
  if (duckdb_appender_end_row(file.appender) == DuckDBError && !status) status = GXE_FAILED;
  // Once true it stays so, because the check above turns away all later rows. finish() then
  // refuses to write the file.
  file.has_failed = status != GXE_SUCCESS;
  return status;
}

// --- What readers must know of the shapes ---

std::string json_text(std::string_view text) {
  std::string result = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') result += '\\';
    // Where char is signed, the bytes of "ä" are negative. Without the cast they would count as
    // control characters and be left out.
    if (static_cast<unsigned char>(c) >= 0x20) result += c;
  }
  return result + '"';
}

std::string coordinate_system(const GX_COORDREF& coordref) {
  // A positive id is taken as an EPSG code, so 25832 gives EPSG:25832. Otherwise the system's own
  // description is handed to PROJ.
  std::string name = coordref.id > 0 ? "EPSG:" + std::to_string(coordref.id) : "";
  if (name.empty() && coordref.coordsys) {
    name.resize(4096);
    // In GeoParquet a null crs means that the system is not known, whereas leaving crs out would
    // mean OGC:CRS84. A description that PROJ can't read ends as null further down, too.
    if (TqCoordRefGetDescription(&coordref, name.data(), static_cast<int32_t>(name.size())))
      return "null";
    name.resize(std::strlen(name.c_str()));
  }
  PJ_CONTEXT* context = proj_context_create();
  PJ* system = name.empty() ? nullptr : proj_create(context, name.c_str());
  const char* json = system ? proj_as_projjson(context, system, nullptr) : nullptr;
  // Copied first, because the text belongs to the PROJ object and goes with it.
  const std::string result = json ? json : "null";
  proj_destroy(system);
  proj_context_destroy(context);
  return result;
}

// Makes the JSON list of what the flags allow, not of what the rows really hold. Areas with
// multipart and z give ["Polygon Z", "MultiPolygon Z"]. The variable z carries the closing quote,
// so each name ends with it.
std::string geometry_types(uint32_t flags) {
  std::string types;
  const char* z = flags & GX_3D_MASK ? " Z\"" : "\"";
  const auto add = [&](uint32_t kinds, const char* name) {
    if (!(flags & kinds)) return;
    types += (types.empty() ? "\"" : ", \"") + std::string(name) + z;
    if (flags & GX_MULTIPART_TYPE_MASK) types += ", \"Multi" + std::string(name) + z;
  };
  add(GX_POINT_TYPE_MASK, "Point");
  add(GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK, "LineString");
  add(GX_AREA_TYPE_MASK, "Polygon");
  return "[" + types + "]";
}

// All shape columns get the flags and the coordinate system of the one layer, and the first of
// them is the primary column. With no shape column the result is empty, and finish() leaves the
// key out.
std::string geo_metadata(const OpenFile& file, const GX_LAYERINFO& layer) {
  std::string columns, first;
  for (const Column& column : file.columns) {
    if (column.definition.kob_type != GX_SHAPE_TYPE) continue;
    if (first.empty()) first = column.name;
    columns += (columns.empty() ? "" : ", ") + json_text(column.name) +
               ": {\"encoding\": \"WKB\", \"geometry_types\": " + geometry_types(layer.eflags) +
               ", \"crs\": " + coordinate_system(*layer.coordref) + "}";
  }
  return columns.empty() ? ""
                         : "{\"version\": \"1.1.0\", \"primary_column\": " + json_text(first) +
                               ", \"columns\": {" + columns + "}}";
}

// The file gets its name when it is whole, and takes nobody's place.
int32_t finish(OpenFile& file, const GX_FILEINFO& info) {
  // Closing hands over the rows that the appender still holds, so it must come before COPY, or the
  // file could lack the last ones.
  if (file.has_failed || duckdb_appender_close(file.appender) == DuckDBError) return GXE_FAILED;
  std::string metadata;
  const auto add = [&](const char* key, const std::string& value) {
    // Builds the inside of KV_METADATA, such as geo: '{...}', kob_row_id: 'id'. literal() doubles
    // the quotes that the JSON may contain.
    if (!value.empty())
      metadata += (metadata.empty() ? "" : ", ") + std::string(key) + ": " + literal(value);
  };
  add("geo", geo_metadata(file, info.layer));
  for (const Column& column : file.columns)
    if (column.definition.row_id_type && column.definition.row_id_type != GX_ROWID_NONE)
      add(kRowIdKey, column.name);
  // Others may be writing a file of this name, too.
  const std::string part = file.path + "." + std::to_string(getpid()) + "-" +
                           std::to_string(reinterpret_cast<uintptr_t>(&file)) + ".part";
  const std::string options = metadata.empty() ? "" : ", KV_METADATA {" + metadata + "}";
  // The part file lies beside its target, since link() can't reach from one file system to
  // another.
  const bool written = file.connection.run("COPY " + file.table + " TO " + literal(part) +
                                           " (FORMAT parquet, COMPRESSION zstd" + options + ")");
  // link() fails when the name exists, where rename() would replace that file, so testing and
  // naming are a single step. Afterwards the file has two names, and the one with .part is
  // removed.
  if (written && link(part.c_str(), file.path.c_str()) == 0) {
    unlink(part.c_str());
    return GXE_SUCCESS;
  }
  // Read before unlink() can change errno, and only if COPY succeeded, since otherwise link()
  // never ran and errno tells nothing of it.
  const bool exists = written && errno == EEXIST;
  unlink(part.c_str());
  return exists ? GXE_EXTERNAL_FILE_EXISTS : GXE_FAILED;
}

int32_t close(GX_FILEINFO* info) {
  // The handle is cleared at once, so a second close finds null. The OpenFile is freed with its
  // table however finish() ends, so a failed close can't be repeated.
  const std::unique_ptr<OpenFile> file(
      static_cast<OpenFile*>(std::exchange(info->extfile_handle, nullptr)));
  if (!file) return GXE_NULL_POINTER;
  // Only create() makes an appender. A file that was read needs no more than to be freed.
  return file->appender ? finish(*file, *info) : GXE_SUCCESS;
}

// The text in sql must end with the name of a table function, which gets the path as its argument:
// SELECT (SELECT sum(num_rows) FROM parquet_file_metadata('a.parquet'))::BIGINT. The cast is
// needed because DuckDB sums integers as HUGEINT, while value<int64_t>() reads 8 bytes. A null sum
// counts as 0.
int32_t ask_number(const GX_FILEINFO* info, const std::string& sql, int64_t* answer) {
  Connection connection;
  Result row;
  if (!connection.ok() ||
      !connection.query("SELECT (" + sql + "(" + literal(path_of(info)) + "))::BIGINT", &row) ||
      !row.next())
    return GXE_FAILED;
  *answer = row.is_null(0) ? 0 : row.value<int64_t>(0);
  return GXE_SUCCESS;
}

// No exception may leave the plug-in.
template <class Work>
int32_t guarded(Work&& work) try {
  return work();
} catch (const std::exception&) {
  // Every standard exception ends in this one status, whatever its cause. The OpenFile that was
  // being made is freed on the way, as create() and open() give it up only in their last step.
  return GXE_OUT_OF_MEMORY;
}

}  // namespace
}  // namespace kob::parquet

using namespace kob::parquet;

GX_API int32_t GXS_parquetfile_exist(const GX_FILEINFO* file) {
  // Gives 1 or 0 and looks only at the name: a directory counts, and so does a file that isn't
  // Parquet.
  return guarded([&] { return int32_t{access(path_of(file).c_str(), F_OK) == 0}; });
}
GX_API int32_t GXS_parquetfile_create(GX_FILEINFO* file) {
  return guarded([&] { return create(file); });
}
GX_API int32_t GXS_parquetfile_open(GX_FILEINFO* file) {
  return guarded([&] { return kob::parquet::open(file); });
}
GX_API int32_t GXS_parquetfile_close(GX_FILEINFO* file) {
  return guarded([&] { return kob::parquet::close(file); });
}
GX_API int32_t GXS_parquetfile_write_stream_row(GX_FILEINFO* file, const GX_STREAM_ROW* row) {
  // There is no handle before create and after close. A file that was opened for reading has one
  // but no appender, and write_row() turns it away.
  return guarded(
      [&] { return opened(file) ? write_row(file, *row) : int32_t{GXE_OUT_OF_SEQUENCE}; });
}
GX_API int32_t GXS_parquetfile_init_stream_row_for_read(GX_FILEINFO* file, GX_STREAM_ROW* row) {
  return guarded(
      [&] { return opened(file) ? begin_reading(file, *row) : int32_t{GXE_OUT_OF_SEQUENCE}; });
}
GX_API int32_t GXS_parquetfile_read_stream_row(GX_FILEINFO* file, GX_STREAM_ROW* row) {
  return guarded([&] { return opened(file) ? read_row(file, row) : int32_t{GXE_OUT_OF_SEQUENCE}; });
}
// Needs no open file, since ask_number() makes its own connection and takes only the name. The
// count comes from the file's metadata, without a pass over the rows.
GX_API int32_t GXS_parquetfile_get_row_count(const GX_FILEINFO* file, int64_t* count) {
  return guarded(
      [&] { return ask_number(file, "SELECT sum(num_rows) FROM parquet_file_metadata", count); });
}
GX_API int32_t GXS_parquetfile_get_data_size(const GX_FILEINFO* file, int64_t* size) {
  return guarded([&] {
    // parquet_metadata has a row for each column in each row group, so this adds up the sizes
    // before compression, not the bytes on the disk.
    return ask_number(file, "SELECT sum(total_uncompressed_size) FROM parquet_metadata", size);
  });
}
