// Repaired shapes go back into their table.
#include <algorithm>
#include <vector>

#include "base/geometry/tq.h"
#include "base/system/connect_string.h"
#include "base/system/decimal.h"
#include "base/system/names.h"
#include "client/shape/shape.h"
#include "client/stream/sql_question.h"
#include "client/table/shape_check.h"
#include "kob/shape_editing.h"
#include "kob/shape_queries.h"

namespace kob {
namespace {

using Info = GX_SHAPECHECKREPAIRINFO;

// Only infos with zero in both fields are stored. store_repaired later writes the outcome of the
// storing into the same repairresult, so this has to be asked before that.
bool is_repaired(const Info& info) {
  return !info.repairresult && !info.nochange;
}

// --- SQLite: by one stream, since SQL has no function that knows the grid of a layer ---

class ShapeUpdate {
 public:
  // Prepares a single UPDATE of the shape column with the id as a parameter. The id is bound by
  // address, so store only has to change the buffer before it executes again. Must have succeeded
  // before store is called.
  int32_t define(const CheckedTable& table, std::span<Info* const> infos) {
    GX_STREAM* made = nullptr;
    if (int32_t status = GX_stream_create(table.handle, &made)) return status;
    // The member owns the stream from here on, so the early returns below need no cleanup.
    stream_.reset(made);
    const WChar* column = table.shape_column.c_str();
    const Text where = table.id_sql + u" = ?";
    if (int32_t status =
            GX_stream_update_tableW(made, table.table.c_str(), 1, &column, where.c_str()))
      return status;
    // With number ids text_ stays empty, and store takes that as the sign that there is no text to
    // fill in.
    if (!table.has_text_ids())
      return GX_stream_set_dynamic_bindW(made, 1, GX_INT64_TYPE, 0, &number_, &indicator_);
    // Starting from 1 gives the parameter a length even when each id is empty. Ids of 2 and 5
    // characters make longest 5 and text_ 6 units, the last for the closing zero. After the
    // binding text_ must not be resized, since its address would change.
    size_t longest = 1;
    for (const Info* info : infos) longest = std::max(longest, view(info->text_id).size());
    text_.resize(longest + 1);
    return GX_stream_set_dynamic_bindW(made, 1, GX_STRING_TYPE, static_cast<int32_t>(longest),
                                       text_.data(), &indicator_);
  }
  // Puts the id into the bound buffers, hands over the shape and executes. The number is set in
  // either case, but is bound only for number ids.
  int32_t store(const Info& info) {
    number_ = info.row_id;
    if (!text_.empty()) put(text_, view(info.text_id));
    const int32_t status = GX_stream_set_shape(stream_.get(), 1, info.repairshape);
    return status ? status : GX_stream_execute(stream_.get());
  }
  GX_STREAM* stream() const { return stream_.get(); }

 private:
  std::vector<WChar> text_;  // these two outlive the stream, which reads them
  int64_t number_ = 0;
  uint16_t indicator_ = GX_VALUE_PRESENT;
  // Members are destroyed in reverse order of declaration, so the stream has to stay last: it then
  // goes before the buffers that are bound to it.
  OwnStream stream_;
};

// --- Other databases: by the text of the shape ---

int32_t text_of(const CheckedTable& table, const GX_SHAPE* shape, Text* text) {
  constexpr int32_t kPoint = 4, kForSqlServer = 4;
  int32_t size = 0;
  if (int32_t fault = TqShapeGetTextSize(shape, &size)) return GXS_map_shape_error_to_client(fault);
  // There is room for 4000 bytes or more, and one for the closing zero: a size of 120 gives 4001
  // bytes, a size of 9000 gives 9001.
  std::string bytes(static_cast<size_t>(std::max(size, 4000)) + 1, '\0');
  const int32_t type = TqShapeIsNil(shape) ? kPoint : 0, room = static_cast<int32_t>(bytes.size());
  const int32_t fault = table.dbms == kSqlServer
                            ? TqShapeToTextEx(shape, type, room, kForSqlServer, bytes.data())
                            : TqShapeToText(shape, type, room, bytes.data());
  if (fault) return GXS_map_shape_error_to_client(fault);
  // Cuts off the unused rest of the buffer, which would otherwise get into the SQL as zeros. Of
  // 4001 bytes "POINT (1 2)" keeps 11.
  bytes.resize(std::strlen(bytes.c_str()));
  text->assign(bytes.begin(), bytes.end());  // words and numbers
  return GXE_SUCCESS;
}

// Numbers of spatial types (kob/spatial_type.h).
enum SpatialType {
  kUnknownType = 0,
  kSqlServerGeography = 1,
  kSqlServerGeometry = 2,
  kOracleSdo = 4,
  kPostgisGeometry = 8,
  kPostgisGeography = 15
};

// Builds the SQL expression that makes a shape from its text, for instance
// geometry::STGeomFromText('POINT (1 2)', 4326). The text goes between quotes as it is, so it must
// not contain any; text_of gives only words and numbers. The schema is used for PostGIS alone,
// whose functions may be installed in any schema.
int32_t constructor_of(const CheckedTable& table, const Text& schema, const Text& text, Text* sql) {
  const Text srid = decimal(table.srid), arguments = u"('" + text + u"', " + srid + u")";
  switch (table.spatial_type) {
    case kUnknownType:
      return GXE_INVALID_GEOMETRY_TYPE;
    case kSqlServerGeography:
      *sql = u"geography::STGeomFromText" + arguments;
      break;
    case kSqlServerGeometry:
      *sql = u"geometry::STGeomFromText" + arguments;
      break;
    case kOracleSdo:
      *sql = u"SDO_GEOMETRY" + arguments;
      break;
    case kPostgisGeometry:
      *sql = schema + u".ST_GeomFromText" + arguments;
      break;
    // This function has no argument for the SRID, so it goes in front of the text:
    // 'SRID=4326;POINT (1 2)'.
    case kPostgisGeography:
      *sql = schema + u".ST_GeogFromText('SRID=" + srid + u";" + text + u"')";
      break;
    default:
      *sql = u"ST_GeomFromText" + arguments;
  }
  return GXE_SUCCESS;
}

// A column of PostGIS for several parts takes no single one. The shape that is there tells which it
// is, also in a column for all shapes.
Text with_parts_of_old(const CheckedTable& table, const Text& schema, const Text& repaired) {
  // The cast lets the functions for geometry work on a column of geography too. If a MULTIPOLYGON
  // is there and the repair left a POLYGON, ST_Multi makes it a MULTIPOLYGON of one part. An old
  // shape that is null matches no LIKE, so the repaired one is stored as it is. The inner SELECT
  // gives the constructor a name, so its long text stands in the SQL only once.
  const Text geometry = u"::" + schema + u".geometry";
  return u"(SELECT CASE WHEN " + schema + u".GeometryType(" + table.shape_sql + geometry +
         u") LIKE 'MULTI%' THEN " + schema +
         u".ST_Multi(kob_repaired) ELSE kob_repaired END FROM " + u"(SELECT " + repaired +
         geometry + u" AS kob_repaired) kob_repairs)";
}

// In PostgreSQL others go on working, and may have corrected the shape since it was read. So it is
// read and repaired once more. When the same comes of it, the condition holds for the row as long
// as it keeps the shape.
int32_t find_same_shape(const CheckedTable& table, const Info& info, const Text& row,
                        const Text& repaired, Text* condition) {
  // The same expression is read here and compared in the later UPDATE. If the shape changes
  // between the two, the digests differ and the UPDATE finds no row.
  const Text digest = u"pg_catalog.md5(" + table.shape_sql + u"::bytea)",
             sql = u"SELECT " + digest + u", " + table.shape_sql + u" FROM " + table.table_sql +
                   u" WHERE " + row;
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(table.handle, &made)) return status;
  const OwnStream stream(made);
  GX_SHAPE* present = nullptr;
  if (int32_t status = GX_shape_create(info.repairshape->coordref, &present)) return status;
  const OwnShape shape(present);
  Text found, text;
  int32_t is_reordered = 0, is_unchanged = 0;
  // Each step runs only if those before it succeeded, so status keeps the first failure.
  int32_t status = GX_stream_prepare_sqlW(made, sql.c_str());
  if (!status) status = GX_stream_set_coordref(made, 2, info.repairshape->coordref);
  if (!status) status = GX_stream_execute(made);
  if (!status) status = GX_stream_fetch(made);
  if (!status) status = read_text(made, 1, &found);
  if (!status) status = GX_stream_get_shape(made, 2, present);
  // The row is gone or has lost its shape, so there is nothing left to repair. This is told as a
  // row not updated, not as a failure to read.
  if (status == GXE_STREAM_FINISHED || status == GXE_NULL_VALUE) return GXE_NO_ROWS_UPDATED;
  if (status) return status;
  GX_shape_test(present, &is_reordered);
  // The shape just read has to be repaired before the comparison, since repaired is the text of a
  // repaired shape. If it can't be repaired or written as text, it counts as changed.
  const bool is_same = !GX_shape_repair(present, &is_unchanged) &&
                       !text_of(table, present, &text) && text == repaired;
  *condition = u" AND " + digest + u" = '" + found + u"'";
  return is_same ? GXE_SUCCESS : GXE_NO_ROWS_UPDATED;
}

// Stores one shape with a statement of its own. A shape that has no text or no constructor fails
// before the server is asked for anything.
int32_t store_by_text(const CheckedTable& table, const Text& schema, const Info& info,
                      GX_ERROR* error) {
  Text text, constructor, has_same_shape;
  if (int32_t status = text_of(table, info.repairshape, &text)) return status;
  if (int32_t status = constructor_of(table, schema, text, &constructor)) return status;
  const Text id = id_as_sql(table, info.row_id, view(info.text_id)),
             row = table.id_sql + u" = " + id;
  if (table.dbms == kPostgresql) {
    // Compares the bare text, so it needs text and not the constructor, which is wrapped only
    // afterwards. For other databases has_same_shape stays empty and the WHERE ends with the id.
    if (int32_t status = find_same_shape(table, info, row, text, &has_same_shape)) return status;
    constructor = with_parts_of_old(table, schema, constructor);
  }
  const Text sql = u"UPDATE " + table.table_sql + u" SET " + table.shape_sql + u" = " +
                   constructor + u" WHERE " + row + has_same_shape;
  GX_STREAM* made = nullptr;
  if (int32_t status = GX_stream_create(table.handle, &made)) return status;
  const OwnStream stream(made);
  if (int32_t status = GX_stream_prepare_sqlW(made, sql.c_str())) {
    GX_stream_get_ext_errorW(made, error);
    const Text what =
        u"Error in preparing the update geometry SQL for " + table.id_sql + u": " + id + u".";
    // Set after the extended error has been fetched into the same struct, and cut so that the
    // closing zero still fits.
    put(error->err_msg2, TextView(what).substr(0, std::size(error->err_msg2) - 1));
    return status;
  }
  const int32_t status = GX_stream_execute(made);
  if (status) GX_stream_get_ext_errorW(made, error);
  return status;
}

}  // namespace

// Stores the repaired shapes one by one and goes on after a failure. Each info gets its own
// result, while the caller gets the status and error of the first failure. If rows fail, fail and
// succeed in turn, the first status is returned and shapesrepaired is 1.
int32_t store_repaired(const CheckedTable& table, GX_SHAPESCHECKREPAIRSUMMARY* summary,
                       GX_ERROR* error) {
  // A negative count is taken as zero, since a span can't have a negative size.
  const std::span<Info* const> infos(summary->infos, std::max<int64_t>(summary->num_infos, 0));
  summary->shapesrepaired = 0;  // until they are stored
  ShapeUpdate update;
  Text schema;
  if (table.dbms == kSqlite) {
    // A failure here or in the search for the schema ends the call before any row is tried, with
    // shapesrepaired at 0.
    if (int32_t status = update.define(table, infos)) return status;
  } else if (table.dbms == kPostgresql) {
    if (int32_t status = find_geometry_schema(table, &schema, error)) return status;
  }
  int32_t first = GXE_SUCCESS;
  // Each row reports into this one, cleared before its turn, so a later failure can't overwrite
  // the error of the first.
  const auto latest = std::make_unique<GX_ERROR>();
  for (Info* info : infos) {
    if (!is_repaired(*info)) continue;
    *latest = {};
    if (table.dbms == kSqlite) {
      info->repairresult = update.store(*info);
      if (info->repairresult) GX_stream_get_ext_errorW(update.stream(), latest.get());
    } else {
      info->repairresult = store_by_text(table, schema, *info, latest.get());
    }
    // Adds 1 for a result of zero and 0 for any other.
    summary->shapesrepaired += !info->repairresult;
    if (!info->repairresult || first) continue;
    first = info->repairresult;
    *error = *latest;
  }
  return first;
}

}  // namespace kob
