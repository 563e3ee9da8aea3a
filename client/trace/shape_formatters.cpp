// Formatters of shapes, references, filters and what belongs to them.
#include <string>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"
#include "client/trace/record_lines.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace kob::trace {
constinit Handles handles{};
}

namespace {

constexpr NamedValue kJustifications[] = {
    {1, "GX_ANNO_UPPER_LEFT"},  {2, "GX_ANNO_UPPER_CENTER"},  {3, "GX_ANNO_UPPER_RIGHT"},
    {4, "GX_ANNO_CENTER_LEFT"}, {5, "GX_ANNO_CENTER_CENTER"}, {6, "GX_ANNO_CENTER_RIGHT"},
    {7, "GX_ANNO_LOWER_LEFT"},  {8, "GX_ANNO_LOWER_CENTER"},  {9, "GX_ANNO_LOWER_RIGHT"}};
constexpr NamedValue kMethods[] = {
    {0, "SM_ENVP"},      {1, "SM_ENVP_BY_GRID"}, {2, "SM_CP"},        {3, "SM_LCROSS"},
    {4, "SM_COMMON"},    {5, "SM_CP_OR_LCROSS"}, {6, "SM_ET_OR_AI"},  {7, "SM_AI"},
    {8, "SM_AI_NO_ET"},  {9, "SM_PC"},           {10, "SM_SC"},       {11, "SM_PC_NO_ET"},
    {12, "SM_SC_NO_ET"}, {13, "SM_PIP"},         {15, "SM_IDENTICAL"}};

// A value that the shape library was asked for, or what went wrong.
template <class T>
void answer(const Fields& f, const char* label, int32_t status, const T& value, const char* error) {
  status ? f(label, error) : f(label, value);
}

// A reference may have no tolerance, and then there is no line.
void tolerance(const Fields& f, const char* label, int32_t code, double value, const char* error) {
  const int32_t status = GXS_map_shape_error_to_kob(code);
  if (status != GXE_NO_CLUSTER_TOLERANCES) answer(f, label, status, value, error);
}

void address_or_null(const Fields& f, const char* label, const void* address) {
  address ? f(label, address) : f(label, "NULL");
}

void range(const Fields& f, const GX_ENVELOPE& e) {
  f("minx", e.minx);
  f("miny", e.miny);
  f("maxx", e.maxx);
  f("maxy", e.maxy);
}

void shape_lines(const GX_SHAPE& r) {
  const Fields f(24, 42), inner(28, 42);
  f("anno", static_cast<const void*>(r.anno));
  double value = 0, end = 0;
  int32_t status = TqShapeGetArea(&r, 0, &value);
  answer(f, "area", status, value, "Error - could not get area");
  f("cad", static_cast<const void*>(r.cad));
  f("coordref", static_cast<const void*>(r.coordref));
  GX_ENVELOPE extent{};
  status = TqShapeGetExtent(&r, 0, &extent);
  answer(f, "extent", status, "", "Error - could not get extent");
  if (!status) range(inner, extent);
  status = TqShapeGetLength(&r, 0, &value);
  answer(f, "length", status, value, "Error - could not get length");
  status = TqShapeGet3DLength(&r, 0, &value);
  answer(f, "3D_length", status, value, "");
  write("                        Mrange:\n");
  if (!TqShapeGetMRange(&r, 0, &value, &end)) {
    inner("mmin", value);
    inner("mmax", end);
  }
  int32_t parts = 0, subparts = 0, points = 0, type = 0, size = 0;
  status = TqShapeGetNumParts(&r, &parts, &subparts);
  answer(f, "num_parts", status, parts, "Error - could not get num_parts");
  answer(f, "num_subparts", status, subparts, "Error - could not get num_subparts");
  status = TqShapeGetNumPoints(&r, 0, 0, &points);
  answer(f, "num_pts", status, points, "Error - could not get num_pts");
  status = TqShapeGetType(&r, &type);
  answer(f, "shape_type", status, shape_type_name(type), "Error - could not get shape_type");
  status = TqShapeGetTextSize(&r, &size);
  answer(f, "text_size", status, size, "Error - could not get text_size");
  status = TqShapeGetZRange(&r, 0, &value, &end);
  answer(f, "Zrange", status, "", "Error - could not get Zrange");
  if (!status) {
    inner("zmin", value);
    inner("zmax", end);
  }
  if (FILE* file = stream()) TqsShapePrintParameters(&r, "                        ", file);
}

}  // namespace

void GXS_apitrace_shape(const char* name, const GX_SHAPE* shape, uint32_t direction) {
  // Said even when only the address is wanted: what follows will fail because of it.
  if (shape && !TqsShapeIsActive(shape)) {
    write("%-23s GX_SHAPE %s @%p is invalid\n", label_of(direction), name, shape);
  } else if (begin_record("GX_SHAPE", name, shape, direction)) {
    shape_lines(*shape);
  }
}

KOB_TRACED_LINES(coordref, GX_COORDREF) {
  const Fields f(24, 40);
  char description[4096] = "";
  int32_t number = 0;
  double a = 0, b = 0, c = 0;
  int32_t status = TqCoordRefGetDescription(&r, description, sizeof description);
  answer(f, "description", status, description, "Error - could not get description");
  status = TqCoordRefGetId(&r, &number);
  answer(f, "id", status, number, "Error - could not get id");
  status = TqCoordRefGetM(&r, &a, &b);
  answer(f, "falsem", status, a, "Error - could not get false m");
  answer(f, "munits", status, b, "Error - could not get m units");
  status = TqCoordRefGetMRange(&r, &a, &b);
  answer(f, "mmin", status, a, "Error - could not get min m");
  answer(f, "mmax", status, b, "Error - could not get max m");
  status = TqCoordRefGetMClusterTol(&r, &a);
  tolerance(f, "mClusterTol", status, a, "Error - could not get m cluster tolerance");
  status = TqCoordRefGetXY(&r, &a, &b, &c);
  answer(f, "falsex", status, a, "Error - could not get false x");
  answer(f, "falsey", status, b, "Error - could not get false y");
  answer(f, "xyunits", status, c, "Error - could not get xy units");
  status = TqCoordRefGetXYClusterTol(&r, &a);
  tolerance(f, "xyClusterTol", status, a, "Error - could not get xy cluster tolerance");
  status = TqCoordRefGetZ(&r, &a, &b);
  answer(f, "falsez", status, a, "Error - could not get false z");
  answer(f, "zunits", status, b, "Error - could not get z units");
  status = TqCoordRefGetZClusterTol(&r, &a);
  tolerance(f, "zClusterTol", status, a, "Error - could not get z cluster tolerance");
  status = TqCoordRefGetSrId(&r, &number);
  answer(f, "Spatial Ref id", status, number, "Error - could not get id");
  status = TqCoordRefGetPrecision(&r, &number);
  answer(f, "Precision", status, number, "Error - could not get precision");
}

KOB_TRACED_LINES(coordsys, KU_COORDSYS) {
  Fields(24, 39)("name", ku_coordsys_name(&r));
}
KOB_TRACED_LINES(geogtran, KU_GEOGTRAN) {
  Fields(24, 39)("name", ku_geogtran_name(&r));
}

KOB_TRACED_LINES(geoshapeinfo, TqGeoShapeInfo) {
  const Fields f(24, 50);
  f("topEdgeLength", r.topEdgeLength);
  f("defaultPrecision", r.defaultPrecision);
  f("defaultGeohexPrecision", r.defaultGeohexPrecision);
}

KOB_TRACED_LINES_AS(spatialref, GX_SPATIALREFINFO, "GX_SPATIALREF") {
  const Fields f(24, 46);
  f("srid", r.srid);
  f("description", r.description);
  f("auth_name", r.auth_name);
  f("auth_srid", r.auth_srid);
  f("coordref", static_cast<const void*>(r.coordref));
}

KOB_TRACED_LINES(cbm_info, GX_CBM_INFO) {
  const Fields f(24, 48);
  f("primary_entity_type", shape_type_name(r.primary_entity_type));
  f("secondary_entity_type", shape_type_name(r.secondary_entity_type));
  f("mask", r.mask);
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) {
      write("                        sectdims[%d][%d]:       %d\n", row, column,
            r.sectdims[row][column]);
    }
  }
}

KOB_TRACED_LINES(anno, GX_ANNO) {
  const Fields f(24, 42);
  f("justification", name_of(kJustifications, r.justification));
  address_or_null(f, "leader_line", r.leader_line);
  f("level", r.level);
  f("x_offset", r.x_offset);
  f("y_offset", r.y_offset);
  address_or_null(f, "placement", r.placement);
  f("symbol", r.symbol);
  f("text", r.text[0] ? to_ansi(view(r.text)) : "empty string");
  f("height", r.height);
  f("gap_ratio", r.gap_ratio);
  f("level", r.level);
}

void GXS_apitrace_ptable(const char* name, const GX_PTABLE* table, uint32_t direction) {
  if (!handles.ptable && direction != kOutputAddress) direction = kInputAddress;
  if (!begin_record("GX_PTABLE", name, table, direction)) return;
  const ShownTable r = handles.ptable(table);
  const Fields f(24, 40), inner(28, 41);
  f("concurrency", policy_name(r.concurrency));
  write("                        window:         \n");
  inner("minx", r.extent.minx);
  inner("miny", r.extent.miny);
  inner("maxx", r.extent.maxx);
  inner("maxy", r.extent.maxy);
  line("                        coordref:        ", static_cast<const void*>(r.coordref));
}

void GXS_apitrace_stable(const char* name, const GX_STABLE* table, uint32_t direction) {
  if (!handles.stable && direction != kOutputAddress) direction = kInputAddress;
  if (!begin_record("GX_STABLE", name, table, direction)) return;
  const ShownTable r = handles.stable(table);
  const Fields f(24, 40), inner(28, 40);
  GX_ENVELOPE extent{};
  TqsEnvelopeToPlane(r.coordref, &r.extent, &extent);
  write("                        extent:      \n");
  range(inner, extent);
  f("num_shapes", r.num_shapes);
  f("concurrency", policy_name(r.concurrency));
}

KOB_TRACED_LINES(shapesource, GX_SHAPESOURCE) {
  line("    Source type: ", r.source_type);
  line("          Table: ", r.table);
  line("         Column: ", r.column);
  write("       Envelope: \n");
  GXS_apitrace_envelope("envelope", &r.envelope, kInputAddress);
  line("       Shape_ID: ", r.shape_id);
  write("          Shape: \n");
  const auto shapes = items(r.shapes, r.num_shapes);
  GXS_apitrace_shape("shape", shapes.empty() ? nullptr : shapes[0], kInputAddress);
}

KOB_TRACED_HEADLESS(spatialconstraint, GX_SPATIALCONSTRAINT, "GX_SPATIALCONSTRAINT") {
  line("        Entity type: ", r.entity_type);
  write("     Primary filter: \n");
  GXS_apitrace_shapesource("shape_source", r.primary_filter, kInputAddress);
  line("         Predicate: ", r.predicate);
  line("   Optional filter: ", r.predicate_spec);
  write("  Secondary filter: \n");
  GXS_apitrace_shapesource("shape_source", r.secondary_filter, kInputAddress);
}

KOB_TRACED_LINES(filter, GX_FILTER) {
  const Fields f(24, 35);
  f("table", r.table);
  f("column", r.column);
  if (r.filter_type == GX_SHAPE_FILTER) {
    write("                        type:      GX_SHAPE_FILTER\n");
    f("shape", static_cast<const void*>(r.shape));
  } else if (r.filter_type == GX_ID_FILTER) {
    write("                        type:      GX_ID_FILTER\n");
    f("id", r.id);
    f("table", r.id_table);
  } else {
    write("                        type:      UNKNOWN\n");
  }
  f("method", name_of(kMethods, r.method));
  f("truth", truth(r.truth));
}

KOB_TRACED_LINES(shapecheckrepairinfo, GX_SHAPECHECKREPAIRINFO) {
  const Fields f(24, 42);
  f("idcolumn", r.idcolumn);
  f("row_id", r.row_id);
  line("                        text_id:         ", r.text_id);
  f("check result", r.checkresult);
  f("shape reordered", truth(r.shapereordered));
  f("geominfo", r.geominfo);
  f("no change", truth(r.nochange));
  f("repair result", r.repairresult);
}

KOB_TRACED_LINES(shapecheckrepairsummary, GX_SHAPESCHECKREPAIRSUMMARY) {
  const Fields f(24, 42);
  f("rows fetched", r.rowsfetched);
  f("invalid count", r.invalidcount);
  f("shapes tested", r.shapestested);
  f("shapes reordered", r.shapesreordered);
  f("shapes corrupt", r.shapescorrupt);
  f("shapes repaired", r.shapesrepaired);
}

void GXS_apitrace_aggregatelodinfo(const char* name, const GX_AGGREGATELODINFO* info,
                                   uint32_t direction) {
  if (write_address("GX_AGGREGATELODINFO", name, info, direction)) return;
  const GX_AGGREGATELODINFO& r = *info;
  begin_record("GX_AGGREGATE_LOD", name, info, direction);
  const Fields f(24, 42);
  f("table_name", r.table_name);
  f("spat_col", r.spatial_column);
  f("spatial_type", GXS_get_native_spatial_type_str(r.spatial_type));
  f("is_static", truth(r.is_static));
  if (r.is_static) {
    f("min_lod", r.min_lod);
    f("max_lod", r.max_lod);
    const auto stats = items(r.stats, r.num_stats);
    GXS_apitrace_stat_desc("agg_lod->aggregate_statistics", stats.data(), direction);
  }
  f("num_bin_types", r.num_bin_types);
  for (int32_t type : items(r.bin_types, r.num_bin_types))
    f("bin_type", GXS_get_bin_type_str(type));
  f("num_srids", r.num_srids);
  for (int32_t srid : items(r.srids, r.num_srids)) f("srid", srid);
}
