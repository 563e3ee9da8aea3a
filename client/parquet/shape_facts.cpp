/*
 * Finds which columns of a Parquet file hold shapes and in which coordinate system, and translates
 * between such descriptions and the flags and GX_COORDREF of a layer. read_shape_facts() fills
 * ShapeFacts from the "geo" metadata first, then adds columns that only the Parquet schema marks
 * as shapes, and last brings the names of the systems into one form. The reader then looks columns
 * up in these facts and hands a system to set_system(). describe_system() and shape_types() go the
 * other way, from a layer to JSON.
 */
#include "client/parquet/shape_facts.h"

#include <proj.h>

#include <algorithm>
#include <cstring>
#include <memory>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"
#include "kob/layer.h"
#include "kob/status.h"

namespace kob::parquet {
namespace {

constexpr char kUsual[] = "OGC:CRS84";  // degrees, where a file says nothing

// All kinds, until a file tells which it has.
constexpr uint32_t kAnyShape = 0x1f | GX_MULTIPART_TYPE_MASK | GX_3D_MASK | GX_MEASURE_MASK;

// --- GeoParquet ---

// Versions before 1.0 have one "geometry_type", and systems as well-known text.
bool read_geo(Connection& connection, const std::string& geo, ShapeFacts* facts) {
  Result first, row;
  const std::string json = literal(geo);
  // Without a primary column this is an empty text, not a null, and the reader falls back on the
  // first usable shape column.
  if (!connection.ask("SELECT coalesce(" + json + "::JSON->>'$.primary_column', '')", &first))
    return false;
  facts->first = first.bytes(0);
  // A "crs" that is null and one that is absent differ: null becomes an empty text, for which
  // set_system() makes a plain grid, while absence means kUsual. The covering is the first step of
  // the path to xmin, thus the name of the column with the bounding boxes.
  if (!connection.query("SELECT key, coalesce(value->>'$.encoding', 'WKB'),"
                        " coalesce(value->>'$.geometry_types', value->>'$.geometry_type', ''),"
                        " CASE json_type(value, '$.crs') WHEN 'NULL' THEN ''"
                        " ELSE coalesce(value->>'$.crs', " +
                            literal(kUsual) +
                            ") END,"
                            " coalesce(value->>'$.covering.bbox.xmin[0]', '')"
                            " FROM json_each(" +
                            json + ", '$.columns')",
                        &row))
    return false;
  while (row.next())
    facts->columns.push_back({std::string(row.bytes(0)), std::string(row.bytes(1)),
                              std::string(row.bytes(2)), std::string(row.bytes(3)),
                              std::string(row.bytes(4))});
  return !row.failed();
}

// --- Parquet's own types ---

// "GeometryType(crs=EPSG:2056)", "GeographyType(crs=<null>, algorithm=SPHERICAL)"
std::string system_of_type(const std::string& type) {
  constexpr char kBegin[] = "Type(crs=", kAlgorithm[] = ", algorithm=";
  const size_t begin = type.find(kBegin) + std::strlen(kBegin);
  // Without an algorithm the first rfind() gives npos, so the last parenthesis wins. In
  // "GeometryType(crs=EPSG:2056)" begin is 17 and end is 26, which leaves "EPSG:2056".
  const size_t end = std::min(type.rfind(kAlgorithm), type.rfind(')'));
  const std::string system = type.substr(begin, end - begin);
  // Here null stands for the default system, unlike a null in the "geo" metadata.
  return system == "<null>" ? kUsual : system;
}

// Some systems are named by what follows a keyword.
bool resolve(Connection& connection, const std::string& path, std::string* system) {
  constexpr std::string_view kSrid = "srid:", kEntry = "projjson:";
  if (system->starts_with(kSrid)) {
    system->replace(0, kSrid.size(), "EPSG:");
  } else if (system->starts_with(kEntry)) {
    std::string found;
    if (!read_metadata(connection, path, system->substr(kEntry.size()), &found)) return false;
    // If the file has no such entry, the text stays as it was, and resolve() still succeeds.
    if (!found.empty()) *system = found;
  }
  if (!system->starts_with('{')) return true;
  // One with heights has two components, of which shapes lie in the first.
  Result row;
  const std::string json = literal(*system);
  // A system without components comes back whole, by way of coalesce().
  if (!connection.ask("SELECT coalesce(" + json + "::JSON->>'$.components[0]', " + json + ")",
                      &row))
    return false;
  *system = row.bytes(0);
  return true;
}

bool read_types(Connection& connection, const std::string& path, ShapeFacts* facts) {
  Result row;
  if (!connection.query(
          "SELECT name, coalesce(logical_type, ''), coalesce(num_children, 0)::BIGINT "
          "FROM parquet_schema(" +
              source_literal(path) + ")",
          &row))
    return false;
  row.next();  // the root
  // The columns within a column follow it.
  for (int64_t inner = 0; row.next();) {
    const bool is_inner = inner > 0;
    // Counts the schema entries still to come beneath a top-level column. A struct with two fields
    // sets it to 2, its fields lower it to 1 and 0, and the next entry is top-level again. A
    // nested field with children of its own adds their number and takes off itself.
    inner += row.value<int64_t>(2) - is_inner;
    const std::string name(row.bytes(0)), type(row.bytes(1));
    const bool has_shapes = type.starts_with("GeometryType(") || type.starts_with("GeographyType(");
    // What the "geo" metadata said of a column stands, as read_geo() ran before.
    if (is_inner || !has_shapes || facts->find(name)) continue;
    facts->columns.push_back({name, "WKB", "", system_of_type(type), ""});
  }
  return !row.failed();
}

// --- Systems ---

int32_t refuse_system(const std::string& system) {
  // The system may be a whole JSON document, so only its beginning goes into the reason.
  TqsSetReason(GXE_BAD_COORDREF, ("no coordinate system: " + system.substr(0, 200)).c_str());
  return GXE_BAD_COORDREF;
}

struct Free {
  void operator()(GX_COORDREF* coordref) const { GX_coordref_free(coordref); }
  void operator()(KU_COORDSYS* system) const { ku_coordsys_del(system); }
  void operator()(PJ_CONTEXT* context) const { proj_context_destroy(context); }
  void operator()(PJ* object) const { proj_destroy(object); }
};
template <class T>
using Own = std::unique_ptr<T, Free>;

// Hundred-millionths, and 45,000 kilometres or degrees on either side of 0.
int32_t set_plain_grid(GX_COORDREF* coordref) {
  // The range of x and y spans 9e7 * 1e8 = 9e15 units, just below 2^53, up to which a double holds
  // each whole number.
  constexpr double kFrom = -4.5e7, kUnits = 1e8, kLowest = -100'000, kThousandths = 1000;
  int32_t status = GX_coordref_set_precision(coordref, 64);
  if (!status) status = GX_coordref_set_xy(coordref, kFrom, kFrom, kUnits);
  if (!status) status = GX_coordref_set_z(coordref, kLowest, kThousandths);
  return status ? status : GX_coordref_set_m(coordref, kLowest, kThousandths);
}

std::string as_projjson(PJ_CONTEXT* context, const std::string& description) {
  const Own<PJ> system(proj_create(context, description.c_str()));
  // The text belongs to the PJ object, so it has to be copied into the result before that is
  // destroyed.
  const char* json = system ? proj_as_projjson(context, system.get(), nullptr) : nullptr;
  return json ? json : "";
}

}  // namespace

// The pointer goes into the vector, so adding a column may invalidate it. Null means that no
// column has exactly this name.
const ShapeColumn* ShapeFacts::find(const std::string& name) const {
  const auto column = std::ranges::find(columns, name, &ShapeColumn::name);
  return column == columns.end() ? nullptr : &*column;
}
bool ShapeFacts::is_covering(const std::string& name) const {
  return std::ranges::find(columns, name, &ShapeColumn::covering) != columns.end();
}

bool read_metadata(Connection& connection, const std::string& path, const std::string& key,
                   std::string* value) {
  Result row;
  // Keys are stored as bytes, hence encode(). A missing key is no failure: it gives an empty value
  // and true.
  if (!connection.query("SELECT value FROM parquet_kv_metadata(" + source_literal(path) +
                            ") WHERE key = encode(" + literal(key) + ")",
                        &row))
    return false;
  *value = row.next() ? std::string(row.bytes(0)) : std::string();
  return !row.failed();
}

bool read_shape_facts(Connection& connection, const std::string& path, ShapeFacts* facts) {
  std::string geo;
  if (!read_metadata(connection, path, "geo", &geo)) return false;
  if (!geo.empty() && !read_geo(connection, geo, facts)) return false;
  return read_types(connection, path, facts) &&
         std::ranges::all_of(facts->columns, [&](ShapeColumn& column) {
           // Once resolved, "srid:2056" and "EPSG:2056" are the same text, and describe_shapes()
           // compares systems as texts.
           return resolve(connection, path, &column.system);
         });
}

uint32_t shape_flags(const std::string& types) {
  uint32_t flags = 0;
  const auto has = [&](const char* name) { return types.find(name) != types.npos; };
  if (has("Point")) flags |= GX_POINT_TYPE_MASK;
  // Lines that cross themselves are of another type than those that don't.
  if (has("LineString")) flags |= GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK;
  if (has("Polygon")) flags |= GX_AREA_TYPE_MASK;
  if (has(" Z")) flags |= GX_3D_MASK;
  // " ZM" doesn't contain " M", so it needs a test of its own; its " Z" has set the heights
  // already.
  if (has(" M") || has(" ZM")) flags |= GX_MEASURE_MASK;
  // Types that name none of these kinds, such as an empty text, give kAnyShape. begin_reading()
  // counts on that.
  return flags & 0x1e ? flags | GX_NIL_TYPE_MASK | GX_MULTIPART_TYPE_MASK : kAnyShape;
}

// Points with heights and multipart give ["Point Z", "MultiPoint Z"]; flags without a kind give an
// empty list.
std::string shape_types(uint32_t flags) {
  std::string types, dimensions;
  if (flags & GX_3D_MASK) dimensions += 'Z';
  if (flags & GX_MEASURE_MASK) dimensions += 'M';
  if (!dimensions.empty()) dimensions.insert(0, " ");
  const auto add = [&](uint32_t kinds, const std::string& name) {
    if (!(flags & kinds)) return;
    types += (types.empty() ? "\"" : ", \"") + name + dimensions + '"';
    if (flags & GX_MULTIPART_TYPE_MASK) types += ", \"Multi" + name + dimensions + '"';
  };
  add(GX_POINT_TYPE_MASK, "Point");
  add(GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK, "LineString");
  add(GX_AREA_TYPE_MASK, "Polygon");
  return "[" + types + "]";
}

int32_t set_system(const std::string& system, GX_COORDREF* coordref) {
  GX_COORDREF* made = nullptr;
  if (int32_t status = GX_coordref_create(&made)) return status;
  const Own<GX_COORDREF> owner(made);
  int32_t status = GXE_SUCCESS;
  if (system.empty()) {
    status = set_plain_grid(made);
  } else {
    const Own<KU_COORDSYS> found(ku_coordsys_from_string(system.c_str()));
    if (!found) return refuse_system(system);
    status = GX_coordref_set_coordsys(made, found.get());
  }
  // The caller's coordref is written only once all else has worked; the owner frees the one made
  // here on every path.
  return status ? status : GX_coordref_duplicate(made, coordref);
}

// By its number, which other programs know it by, if PROJ knows the number as one of EPSG's.
int32_t describe_system(const GX_COORDREF& coordref, std::string* json) {
  *json = "null";
  if (!coordref.coordsys) return GXE_SUCCESS;
  const Own<PJ_CONTEXT> context(proj_context_create());
  *json = coordref.id > 0 ? as_projjson(context.get(), "EPSG:" + std::to_string(coordref.id)) : "";
  // Otherwise the number is missing or PROJ doesn't know it, and the system's own text is tried.
  if (!json->empty()) return GXE_SUCCESS;
  constexpr int32_t kRoom = 65536;  // more than any description may have
  std::string text(kRoom, '\0');
  if (ku_coordsys_to_string(coordref.coordsys, text.data(), kRoom) >= 0)
    *json = as_projjson(context.get(), text.c_str());
  return json->empty() ? GXE_BAD_COORDREF : GXE_SUCCESS;
}

}  // namespace kob::parquet
