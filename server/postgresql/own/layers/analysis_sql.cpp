// Analyses and joins of layers as statements of SQL, which clients run or keep as a table. The
// relations are PostGIS's own, which find rows by the index of a layer.
#include <algorithm>
#include <cmath>

#include "base/geometry/earth.h"
#include "base/geometry/reach.h"
#include "base/protocol/analysis_record.h"
#include "base/protocol/layer_record.h"
#include "client/connection/server_programs.h"
#include "own/layers/shape_sql.h"
#include "own/layers/surround_sql.h"
#include "own/session/catalogue.h"
#include "own/tables/grid_sql.h"
#include "own/tables/row_key.h"
#include "server/common/records.h"
#include "server/store/database/condition.h"
#include "server/store/database/texts.h"
#include "server/store/layers/analyses.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/query_sql.h"

namespace kob::store {
namespace {

// By the numbers that the records of analyses have for them. None and a buffer are no relations.
constexpr const char* kRelations[] = {"kob_store.kob_boxes_meet", nullptr,
                                      "kob_gis.ST_Intersects",    "kob_gis.ST_Touches",
                                      "kob_gis.ST_Overlaps",      "kob_gis.ST_Crosses",
                                      "kob_gis.ST_Within",        "kob_gis.ST_Contains"};
constexpr int32_t kBuffer = 1;

const char* relation_of(int32_t operation) {
  return operation >= 0 && operation < std::ssize(kRelations) ? kRelations[operation] : nullptr;
}

std::string in_plan_sql(const std::string& shape) {
  return "kob_store.kob_in_plan(" + shape + ")";
}

// A layer, as statements call it.
struct Side {
  Side(Session& s, const WChar* given_table, const WChar* given_column)
      : name(table_name(view(given_table))),
        layer(find_layer(s, name, column_name(s, name, view(given_column)))) {
    if (!layer) return;
    table = quoted_table(view(layer->info.table));
    shape = table + "." + quoted(view(layer->info.spatial_column));
    if (layer->info.eflags & layer_flag::kGeography) shape += "::kob_gis.geometry";
    srid = layer->info.coordref->srid;
    // Lines may go straight down, and a column for shapes of all kinds may have bodies.
    const uint32_t flags = layer->info.eflags;
    const bool may_differ = (flags & (GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK)) &&
                            (flags & (GX_3D_MASK | GX_AREA_TYPE_MASK));
    plan = may_differ ? in_plan_sql(shape) : shape;
  }
  std::u16string name;
  LayerPtr layer;
  std::string table, shape;
  std::string plan;  // the shape as relations take it
  int32_t srid = 0;
};

// Is a row in a relation to a shape, or the shape to the row?
std::string holds_sql(const char* relation, bool is_of_row, const std::string& row,
                      const std::string& shape) {
  return relation + ("(" + (is_of_row ? row : shape) + ", ") + (is_of_row ? shape : row) + ")";
}

// The same of the rows of a layer, which the index only finds by their shapes as they are.
std::string relates_sql(const char* relation, bool is_of_row, const Side& rows,
                        const std::string& shape) {
  const std::string holds = holds_sql(relation, is_of_row, rows.plan, shape);
  return rows.plan == rows.shape ? holds
                                 : rows.shape + " OPERATOR(kob_gis.&&) " + shape + " AND " + holds;
}

constexpr double kDegree = M_PI / 180;

bool has_degrees(const shape::Earth& earth) {
  return earth.is_geographic() && std::abs(earth.unit() - kDegree) < 1e-9;
}

// What lies within a distance of a shape: in the numbers of its system, or in a unit.
int32_t surround(const Side& side, double distance, std::u16string_view unit, std::string* shape) {
  if (unit.empty()) {
    *shape = "kob_gis.ST_Buffer(" + *shape + ", " + float_sql(distance) + ", 'quad_segs=32'::text)";
    return GXE_SUCCESS;
  }
  const double factor = ku_linear_unit_factor(to_utf8(unit).c_str());
  if (factor == 0) return GXE_INVALID_PARAMETER;
  OwnCoordref system;
  if (int32_t status = copy_with_system(*side.layer->info.coordref, &system)) return status;
  const shape::Earth earth(*system);
  if (!earth.is_geographic()) {
    *shape = "kob_gis.ST_Buffer(" + *shape + ", " + float_sql(distance * factor / earth.unit()) +
             ", 'quad_segs=64'::text)";
  } else if (has_degrees(earth)) {
    *shape = surround_on_earth(*shape, distance * factor);
  } else {  // PostGIS takes all angles for degrees
    const double unit = earth.unit() / kDegree;
    const std::string degrees = "kob_gis.ST_SetSRID(" + scaled_sql(*shape, unit, unit) + ", 4326)";
    *shape = "kob_gis.ST_SetSRID(" +
             scaled_sql(surround_on_earth(degrees, distance * factor), 1 / unit, 1 / unit) + ", " +
             std::to_string(side.srid) + ")";
  }
  return GXE_SUCCESS;
}

std::string box_sql(const GX_ENVELOPE& e) {
  return "kob_gis.ST_MakeEnvelope(" + float_sql(e.minx) + ", " + float_sql(e.miny) + ", " +
         float_sql(e.maxx) + ", " + float_sql(e.maxy) + ", 0)";
}

// What a map shows of a shape in degrees, which `take` leads there. Its reach may lie on both sides
// of the 180th meridian.
template <class Take>
std::string shown_sql(const GX_ENVELOPE& reach, const std::string& shape, Take&& take) {
  std::string all;
  for (const double turns : {-360.0, 0.0, 360.0}) {
    const GX_ENVELOPE box{std::max(reach.minx + turns, -180.0), reach.miny,
                          std::min(reach.maxx + turns, 180.0), reach.maxy};
    if (box.minx >= box.maxx) continue;
    const std::string part = take("kob_gis.ST_Segmentize(kob_gis.ST_ClipByBox2D(" + shape + ", " +
                                  box_sql(box) + "::kob_gis.box2d), " + float_sql(2) + ")");
    all = all.empty() ? part : "kob_gis.ST_Union(" + all + ", " + part + ")";
  }
  return all;
}

std::string transformed_sql(const std::string& shape, int32_t srid) {
  return "kob_gis.ST_Transform(" + shape + ", " + std::to_string(srid) + ")";
}

// Far from what a map is made for PostGIS finds places that are others', or none: so what lies
// there is left out of the shape that SQL calls `g`.
std::string within_reach_sql(const shape::Earth& earth, int32_t from, int32_t to,
                             const GX_ENVELOPE& reach) {
  constexpr int32_t kDegrees = 4326;
  const bool is_given_so = has_degrees(earth);
  const auto in_degrees = [&](const std::string& shape) {
    return "kob_gis.ST_SetSRID(" + (is_given_so ? shape : transformed_sql(shape, kDegrees)) +
           ", 0)";
  };
  const std::string srid = std::to_string(is_given_so ? from : kDegrees);
  const auto take = [&](const std::string& part) {
    return transformed_sql("kob_gis.ST_SetSRID(" + part + ", " + srid + ")", to);
  };
  return "CASE WHEN " + in_degrees("kob_gis.ST_Envelope(g)") + " OPERATOR(kob_gis.@) " +
         box_sql(reach) + " THEN " + transformed_sql("g", to) + " ELSE " +
         shown_sql(reach, in_degrees("g"), take) + " END";
}

// The shape in the coordinates of another layer. Edges are curves there: they get points that lie
// as far apart as a part of the shape, or some kilometres, so that it stays true to a thousandth of
// its size.
int32_t take(Session& s, const Side& from, const Side& to, std::string* shape) {
  if (from.srid == to.srid) return GXE_SUCCESS;
  if (!from.srid || !to.srid)
    return s.error(GXE_DBMS_UNSUPPORTED, kUnsupported,
                   u"PostGIS has no number for the system of one of the layers");
  OwnCoordref source, target;
  if (int32_t status = copy_with_system(*from.layer->info.coordref, &source)) return status;
  if (int32_t status = copy_with_system(*to.layer->info.coordref, &target)) return status;
  constexpr double kShort = 5000, kRadius = 6.4e6;  // metres
  const shape::Earth earth(*source);
  const double step = kShort / earth.unit() / (earth.is_geographic() ? kRadius : 1);
  GX_ENVELOPE reach;
  const bool has_reach = !shape::find_reach(target->coordsys, &reach);
  const std::string led = has_reach ? within_reach_sql(earth, from.srid, to.srid, reach)
                                    : transformed_sql("g", to.srid);
  *shape = "(SELECT " + led +
           " FROM (SELECT kob_gis.ST_Segmentize(g, greatest(kob_gis.ST_XMax(box) - "
           "kob_gis.ST_XMin(box), kob_gis.ST_YMax(box) - kob_gis.ST_YMin(box)) / " +
           float_sql(64) + " + " + float_sql(step) +
           ") AS g FROM (SELECT g, g::kob_gis.box3d AS box FROM (SELECT " + *shape +
           " AS g OFFSET 0) kob_one) kob_given OFFSET 0) kob_finer)";
  return GXE_SUCCESS;
}

bool is_in_degrees(const Side& side, shape::Turn* turn) {
  OwnCoordref system;
  return !copy_with_system(*side.layer->info.coordref, &system) &&
         shape::Earth(*system).is_geographic() && !side.layer->find_turn(turn);
}

// PostGIS takes each point by itself to the earth, on one side of the 180th meridian or the other.
std::string unrolled_sql(const Side& side, const std::string& shape) {
  shape::Turn turn;
  return is_in_degrees(side, &turn)
             ? "kob_store.kob_unrolled(" + shape + ", " + digits_of(turn.length) + ")"
             : shape;
}

constexpr double kFar = 1e30;

// The same for shapes that reach beyond the end of a plane: they get all places there.
int32_t take_whole(Session& s, const Side& from, const Side& to, std::string* shape) {
  if (from.srid == to.srid) return GXE_SUCCESS;
  shape::Turn turn;
  if (is_in_degrees(from, &turn))
    *shape = "(SELECT CASE WHEN g OPERATOR(kob_gis.@) " +
             box_sql({-turn.length / 2, -kFar, turn.length / 2, kFar}) +
             " THEN g ELSE kob_gis.ST_Union(kob_store.kob_turned(g, " + digits_of(turn.length) +
             ", 0)) END FROM (SELECT " + *shape + " AS g OFFSET 0) kob_given)";
  const int32_t status = take(s, from, to, shape);
  if (!status) *shape = unrolled_sql(to, *shape);
  return status;
}

// Where the plane of a layer begins again, shapes may go on, and have the same places as others a
// turn further. Hardly any do.
class Turns {
 public:
  Turns(const Side& searched, const char* relation) : searched_(searched), relation_(relation) {
    if (searched.layer->find_turn(&turn_)) turn_.length = 0;
  }
  bool are_there() const { return turn_.length != 0; }

  // Must a shape be looked for there, too? So it is when it lies at an end itself, or the layer has
  // some beyond one. Clients keep the statement while the layer gets others: so it asks the index
  // when it runs, once for all rows.
  std::string matter(const std::string& shape) const {
    constexpr double kHair = 1e-6;  // of a turn: the index rounds to some metres
    const double half = std::abs(turn_.length) / 2, hair = std::abs(turn_.length) * kHair,
                 low = turn_.middle - half, high = turn_.middle + half;
    const auto lies_in = [&](const GX_ENVELOPE& box) {
      return searched_.shape + " OPERATOR(kob_gis.&&) " + box_sql(box);
    };
    const std::string near_end = "NOT " + shape + " OPERATOR(kob_gis.@) " +
                                 box_sql({low + 2 * hair, -kFar, high - 2 * hair, kFar});
    if (searched_.layer->info.eflags & layer_flag::kGeography) return near_end;  // it has no end
    return near_end + " OR EXISTS (SELECT 1 FROM " + searched_.table + " WHERE " +
           lies_in({-kFar, -kFar, low - hair, kFar}) + " OR " +
           lies_in({high + hair, -kFar, kFar, kFar}) + ")";
  }
  // It at all places, as an array of one or three.
  std::string of(const std::string& shape) const {
    return "kob_store.kob_turned(" + compared(shape) + ", " + digits_of(std::abs(turn_.length)) +
           ", " + digits_of(turn_.middle) + ")";
  }
  // Does a row that the index finds at one of these places lie so? Few have to be compared in a
  // frame. The relation may be that of the row to the shape, or the other way round.
  std::string compare(const std::string& places, bool is_of_row) const {
    const std::string row = compared(searched_.plan),
                      turn = ", " + digits_of(std::abs(turn_.length));
    std::string cases;
    for (const char* i : {"1", "2", "3"})
      cases += "WHEN kob_store.kob_is_beside(" + row + ", " + places + ", " + i + turn + ") THEN " +
               holds_sql(relation_, is_of_row, row, places + "[" + i + "]") + " ";
    return "CASE " + cases + "ELSE (SELECT " +
           holds_sql(relation_, is_of_row, "framed[1]", "framed[2]") +
           " FROM (SELECT kob_store.kob_in_frame(" + row + ", " + places + "[1]" + turn +
           ") AS framed OFFSET 0) kob_both) END";
  }
  std::string lies_at(const std::string& place) const {
    return searched_.shape + " OPERATOR(kob_gis.&&) " + place;
  }

 private:
  // The envelope of what was cut at the end goes all around.
  std::string compared(const std::string& shape) const {
    return relation_ == kRelations[0] ? "kob_gis.ST_Envelope(" + shape + ")" : shape;
  }

  const Side& searched_;
  const char* const relation_;
  shape::Turn turn_;
};

std::string columns_sql(Session& s, const Side& side, int32_t count, WChar** names) {
  std::string sql;
  for (int32_t i = 0; i < count; ++i)
    add_to(sql, side.table + "." + quoted(column_name(s, side.name, view(names[i]))));
  return sql;
}

}  // namespace

// Rows of the target that are in a relation to any of the source, or in none of them. "Within" is
// the target's part.
void analyse(Session& s, GX_DBANALYSISINFO* info) {
  const Side source(s, info->src_table_name, info->src_column_name),
      target(s, info->tgt_table_name, info->tgt_column_name);
  if (!source.layer || !target.layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const char* const relation = relation_of(info->tgt_operation);
  if (!relation) return s.answer(GXE_DBMS_UNSUPPORTED);
  std::string near = in_plan_sql(source.shape);
  int32_t status = need_shape_functions(s);
  if (!status && info->src_operation == kBuffer && info->src_parameter1 != 0)
    status = surround(source, info->src_parameter1, view(info->src_parameter2), &near);
  if (!status) status = take_whole(s, source, target, &near);
  if (status) return s.answer(status);
  const bool holds = static_cast<int16_t>(info->tgt_predicate) != 0;
  const std::string place = place_of_rows(s, target.name, target.table);
  std::string shapes, all = "kob_near",
                      relates = relates_sql(relation, true, target, "kob_near.shape");
  if (const Turns turns(target, relation); turns.are_there()) {
    shapes = ", kob_places AS MATERIALIZED (SELECT CASE WHEN " + turns.matter("shape") + " THEN " +
             turns.of("shape") + " ELSE ARRAY[shape] END AS shapes FROM kob_near)";
    // By the second condition PostgreSQL expects few more, and plans for the others.
    all =
        "(SELECT shapes[1] AS shape, shapes FROM kob_places UNION ALL SELECT "
        "\"pg_catalog\".unnest(shapes[2:3]), shapes FROM kob_places WHERE "
        "\"pg_catalog\".cardinality(shapes) = 3) kob_near";
    relates = turns.lies_at("kob_near.shape") + " AND " + turns.compare("kob_near.shapes", true);
  }
  const std::string found = "(SELECT " + place + " AS kob_place FROM " + all + " JOIN " +
                            target.table + " ON " + relates + ")";
  // For NOT IN PostgreSQL would go through all that are found, once for each row.
  answer_statement(s, "WITH kob_near AS MATERIALIZED (SELECT " + near + " AS shape FROM " +
                          source.table + " WHERE " + source.shape + " IS NOT NULL" +
                          also(info->src_where) + ")" + shapes + " SELECT " +
                          columns_sql(s, target, info->num_columns, info->column_list) + " FROM " +
                          target.table + " WHERE " + target.shape + " IS NOT NULL AND " +
                          (holds ? place + " IN " + found
                                 : "NOT EXISTS (SELECT 1 FROM " + found +
                                       " kob_found WHERE kob_found.kob_place = " + place + ")") +
                          also(info->tgt_where));
}

// Every row of the target once, with statistics of the rows that join it.
void join(Session& s, GX_DBSPATIALJOININFO* info) {
  const Side joined(s, info->join_table_name, info->join_column_name),
      target(s, info->tgt_table_name, info->tgt_column_name);
  if (!joined.layer || !target.layer) return s.answer(why_not_found(s, GXE_LAYER_NOT_FOUND));
  const char* const relation = relation_of(info->join_operation);
  if (!relation) return s.answer(GXE_DBMS_UNSUPPORTED);
  std::string near = target.plan;
  int32_t status = need_shape_functions(s);
  if (!status) status = take_whole(s, target, joined, &near);
  if (status) return s.answer(status);
  // What is computed is so once for each row.
  const char* const end = near == target.shape ? "" : " OFFSET 0";
  const Turns turns(joined, relation);
  std::string columns = columns_sql(s, target, info->num_tgt_columns, info->tgt_column_list),
              statistics;
  for (int16_t i = 0; i < info->num_join_columns; ++i) {
    const GX_STAT_DESC& wanted = info->join_columns[i];
    const char* const function = function_of_statistic(wanted.stat_type);
    if (!function) return s.answer(GXE_DBMS_UNSUPPORTED);
    // The condition for the target must not take a statistic for one of its columns.
    const std::string name = "kob_" + std::to_string(i),
                      statistic = own_aggregate(function) + "(" + joined.table + "." +
                                  quoted(column_name(s, joined.name, view(wanted.column_name))) +
                                  ")";
    add_to(statistics, statistic + " AS " + name);
    std::string value = "kob_joined." + name;
    if (turns.are_there())
      value = "CASE WHEN " + turns.matter("kob_near.kob_shape") + " THEN (SELECT " + statistic +
              " FROM (SELECT " + turns.of("kob_near.kob_shape") +
              " AS kob_shapes OFFSET 0) kob_turned, " + joined.table + " WHERE (" +
              turns.lies_at("kob_turned.kob_shapes[1]") + " OR " +
              turns.lies_at("kob_turned.kob_shapes[2]") + " OR " +
              turns.lies_at("kob_turned.kob_shapes[3]") + ") AND " +
              turns.compare("kob_turned.kob_shapes", false) + also(info->join_where) + ") ELSE " +
              value + " END";
    add_to(columns, value + " AS " + quoted(view(wanted.result_name)));
  }
  // The two may be one table, so the shape has a name of its own.
  const Condition condition(view(info->tgt_where));
  answer_statement(
      s, "SELECT " + columns + " FROM " + target.table + " CROSS JOIN LATERAL (SELECT " + near +
             " AS kob_shape" + end + ") kob_near LEFT JOIN LATERAL (SELECT " + statistics +
             " FROM " + joined.table + " WHERE " +
             relates_sql(relation, false, joined, "kob_near.kob_shape") + also(info->join_where) +
             ") kob_joined ON true" + condition.where() + condition.tail());
}

// The columns keep their types, and what lies beside the shapes comes along.
int32_t copy_result(Session& s, std::u16string_view table, const Cursor& result) {
  return s.run(("CREATE TABLE " + quoted_table(table) + " AS " + result.statement.sql()).c_str());
}

const Commands kCommands = {
    {Command::GenerateSpatialAnalysisSql, served<analyse>},
    {Command::GenerateSpatialJoinSql, served<join>},
};

}  // namespace kob::store
