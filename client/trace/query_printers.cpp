// Printers of queries, filters, references, statistics, and requests that the server works on.
#include "base/geometry/tq.h"
#include "client/trace/printer.h"
#include "client/trace/record_printers.h"
#include "client/trace/text_display.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace {

void aggregate_lod(const Printer& p, const GX_AGGREGATELODINFO& r) {
  p("Table:              ", r.table_name);
  p("Spatial Column:     ", r.spatial_column);
  p("Spatial Type:       ", GXS_get_native_spatial_type_str(r.spatial_type));
  p("Is Static:          ", r.is_static ? "TRUE" : "FALSE");
  if (r.is_static) {
    p("Static Table:       ", r.static_table);
    p("Min LOD:            ", r.min_lod);
    p("Max LOD:            ", r.max_lod);
    GX_list_stat_descs(p.file(), r.num_stats, r.stats, p.indent());
  }
  for (int32_t type : items(r.bin_types, r.num_bin_types))
    p("Bin Type:           ", GXS_get_bin_type_str(type));
  for (int32_t srid : items(r.srids, r.num_srids)) p("SRID:               ", srid);
}

// The three axes have lines alike; only their labels differ.
struct AxisLabels {
  const char *offset, *units, *half, *round, *tolerance;
};
constexpr AxisLabels kXy = {
    "XY False Origin:       ", "XY System Units:       ", "XY Half SysUnit:       ",
    "XY Round:              ", "XY Cluster Tolerance:  "};
constexpr AxisLabels kZ = {
    "Z  Offset:             ", "Z  Units:              ", "Z  Half SysUnit:       ",
    "Z  Round:              ", "Z  Cluster Tolerance:  "};
constexpr AxisLabels kM = {
    "Measure Offset:        ", "Measure Units:         ", "Measure Half SysUnit:  ",
    "Measure Round:         ", "Measure Cluster Tol:   "};

void no_axis(const Printer& p, const AxisLabels& labels) {
  for (const char* label : {labels.offset, labels.units, labels.half, labels.round})
    p(label, "<None>");
}
void axis_tolerance(const Printer& p, const AxisLabels& labels, const GX_COORDREF& r,
                    double value) {
  if (value >= 0 && !(r.flags & GX_COORDREF_NO_CLUSTER_TOL)) p(labels.tolerance, trimmed(value, 9));
}
void axis(const Printer& p, const AxisLabels& labels, double offset, double units, double half,
          double round) {
  p(labels.offset, Real{offset, 6});
  p(labels.units, Real{units, 6});
  p(labels.half, Real{half, 9});
  p(labels.round, Real{round, 9});
}

void coordref(const Printer& p, const GX_COORDREF& r) {
  double x = 0, y = 0, units = 0;
  if (TqCoordRefGetXY(&r, &x, &y, &units)) {
    no_axis(p, kXy);
  } else {
    p(kXy.offset, trimmed(x, 6) + ", " + trimmed(y, 6));
    p(kXy.units, trimmed(units, 6));
    p(kXy.half, trimmed(r.xy_half_su, 9));
    p(kXy.round, trimmed(r.xy_round, 9));
    axis_tolerance(p, kXy, r, r.xy_cluster_tol);
  }
  double offset = 0;
  if (TqCoordRefGetZ(&r, &offset, &units)) {
    no_axis(p, kZ);
  } else {
    axis(p, kZ, offset, units, r.z_half_su, r.z_round);
    axis_tolerance(p, kZ, r, r.z_cluster_tol);
  }
  if (TqCoordRefGetM(&r, &offset, &units)) {
    no_axis(p, kM);
  } else {
    axis(p, kM, offset, units, r.m_half_su, r.m_round);
    axis_tolerance(p, kM, r, r.m_cluster_tol);
  }
  int32_t id = 0, srid = 0, precision = 0;
  char description[4096] = "";
  TqCoordRefGetId(&r, &id);
  TqCoordRefGetSrId(&r, &srid);
  TqCoordRefGetPrecision(&r, &precision);
  if (!r.description && TqCoordRefGetDescription(&r, description, sizeof description))
    description[0] = 0;
  p("Coordinate System ID:  ", id);
  p("Coordinate System:     \"", r.description ? r.description : description, "\"\n");
  p("Spatial Reference ID:  ", srid);
  const char* name = precision == 0    ? "Default"
                     : precision == 32 ? "Basic"
                     : precision == 64 ? "High"
                                       : "(Invalid)";
  print(p.file(), "%sPrecision              %s [%d]\n", p.indent(), name, precision);
}

void spatialref(const Printer& p, const GX_SPATIALREFINFO& r) {
  p("Spatial Ref ID:        ", r.srid);
  p("Description:           ", quoted(r.description));
  p("Authority Name:        ", quoted(r.auth_name));
  p("Authority SRID:        ", r.auth_srid);
  p("CoordRef:\n");
  GX_list_coord_ref(p.file(), r.coordref, p.nested().indent());
}

void clause(const Printer& p, const char* label, const WChar* text) {
  if (text) p(label, quoted(text), " \n");
}
void columns(const Printer& p, WChar* const* names, int32_t count) {
  for (const WChar* name : items(names, count)) p("    ", quoted(name), " \n");
}

void analysis(const Printer& p, const GX_DBANALYSISINFO& r) {
  p("Source Table:              ", r.src_table_name);
  p("Source Spatial Column:     ", r.src_column_name);
  p("Target Table:              ", r.tgt_table_name);
  p("Target Spatial Column:     ", r.tgt_column_name);
  p("Num columns:            ", r.num_columns);
  p("Columns:            \n");
  columns(p, r.column_list, r.num_columns);
  clause(p, " Where clause on Source:            ", r.src_where);
  p(" Spatial operation on Source:       ", GXS_get_spatial_operation_str(r.src_operation));
  p(" Parameter for operation on Src:", Real{r.src_parameter1, 5, 16}, " \n");
  clause(p, " Parameter2 for operation on Src:       ", r.src_parameter2);
  clause(p, " Where clause on Target:            ", r.tgt_where);
  p(" Spatial operation on Target:       ", GXS_get_spatial_operation_str(r.tgt_operation));
  p(" Predicate for Spatial operation on Target:       ", r.tgt_predicate ? "True" : "False");
}

void calculation(const Printer& p, const GX_DBCALCULATEFIELDINFO& r) {
  constexpr int32_t kFromJoin = 1;
  p(" Field calculation type:       ", GXS_get_calcfield_type_str(r.calculation_type));
  p("Target Table:              ", r.tgt_table_name);
  p("Target Column:             ", r.tgt_column_name);
  clause(p, " Where clause on Target table:            ", r.tgt_where);
  clause(p, " Logfile on Target table:                 ", r.logfile);
  clause(p, " Field value expression:                 ", r.expression);
  if (r.calculation_type != kFromJoin) return;
  p("Join Table:              ", r.join_table_name);
  clause(p, " Where clause on Join table:            ", r.join_where);
  p("Join Primary key Column:     ", r.join_primary_key);
  p("Join Foreign key Column:     ", r.join_foreign_key);
}

void spatial_join(const Printer& p, const GX_DBSPATIALJOININFO& r) {
  p("Join Table:              ", r.join_table_name);
  p("Join Spatial Column:     ", r.join_column_name);
  p("Target Table:              ", r.tgt_table_name);
  p("Target Spatial Column:     ", r.tgt_column_name);
  p("Target GeomID Column:    ", r.tgt_id_column);
  p("Num target columns:         ", r.num_tgt_columns);
  p("Target columns:            \n");
  columns(p, r.tgt_column_list, r.num_tgt_columns);
  clause(p, " Where clause on Target table:            ", r.tgt_where);
  p("Num join columns:         ", r.num_join_columns);
  GX_list_stat_descs(p.file(), r.num_join_columns, r.join_columns, p.indent());
  clause(p, " Where clause on Join table:            ", r.join_where);
  p(" Spatial join operation:       ", GXS_get_spatial_operation_str(r.join_operation));
  p(" Spatial join type:       ", GXS_get_spatialjoin_type_str(r.join_type));
}

void timestamp(const Printer& p, const GX_DBTIMESTAMPTZINFO& r) {
  p("Timestamp:         ", OleDate{r.timestamp});
  print(p.file(), "%sOffset hours:      %4d\n", p.indent(), r.offset_hours);
  print(p.file(), "%sOffset minutes:    %4d\n", p.indent(), r.offset_minutes);
}

void extent_stats(const Printer& p, const GX_EXTENT_STATS& r) {
  p("Extent Envelope:\n");
  p.nested().envelope(r.envelope, true);
  p("nFeatures:        ", r.nFeatures);
  p("totalPoints:      ", r.totalPoints);
}
void extent_stats_envelope(const Printer& p, const GX_EXTENT_STATS_ENVP& r) {
  p("Search Envelope:\n");
  p.nested().envelope(r.envelope, true);
  p("nCellsX:      ", r.nCellsX);
  p("nCellsY:      ", r.nCellsY);
}

void index_stats(const Printer& p, const GX_SI_STATS& r) {
  p("Table:        ", r.table);
  p("Column:       ", r.column);
  p("nSpIdxGrids:  ", r.nGrids);
  const Printer inner = p.nested();
  for (int level = 0; level < 3; ++level) {
    const GX_GRID_STATS& g = r.grids[level];
    p("Level:        ", level);
    inner("IndexRecords: ", g.indexRecords);
    inner("Features:     ", g.features);
    inner("Max FPG:      ", g.maxFPG);
    inner("Grid Cells:   ", g.gridCells);
    inner("FeasInside:   ", g.featuresInside1);
    inner("GroupCounts: ");
    for (int64_t count : g.groupCounts) print(p.file(), " %6lld", count);
    put(p.file(), "\n");
  }
}

void filter(const Printer& p, const GX_FILTER& r) {
  const char* method = search_method_text(r.method);
  p("Table:        ", r.table);
  p("Column:       ", r.column);
  p("SearchMethod: ", method ? method : "UNKNOWN");
  p("Truth:        ", r.truth ? "Must Pass" : "MustNOTPass");
  const Printer inner = p.nested();
  if (r.filter_type == GX_SHAPE_FILTER) {
    p("FilterType:   ", "GX_SHAPE_FILTER");
    inner("FilterShape:\n");
    if (r.shape) {
      GX_list_coord_ref(p.file(), r.shape->coordref, inner.indent());
      GX_list_feature(p.file(), r.shape, 1, inner.indent());
    }
  } else if (r.filter_type == GX_ID_FILTER) {
    p("FilterType:   ", "GX_ID_FILTER");
    inner("FilterID:     ", r.id);
    inner("FilterTable:  ", r.id_table);
  }
  if (r.method != SM_CBM) return;
  p("CBM Object:   [");
  const char* before = "";
  for (const char* code = r.cbm_compiled; code && *code; ++code) {
    put(p.file(), before);
    p.show(static_cast<uint8_t>(*code));
    before = ",";
  }
  put(p.file(), "]\n");
}

void sql_construct(const Printer& p, const GX_SQL_CONSTRUCT& r) {
  p("SQL_Construct: [", r.num_tables, "]\n");
  p("Tables:        ");
  p.quoted_list(r.tables, r.num_tables, ", ");
  put(p.file(), "\n");
  p("WhereClause:   ", quoted(r.where));
}

void query_from(const Printer& p, const GX_QUERYFROM& r) {
  constexpr const char* kJoins[] = {"",
                                    " INNER JOIN ",
                                    " LEFT OUTER JOIN ",
                                    " RIGHT OUTER JOIN ",
                                    " FULL OUTER JOIN ",
                                    " CROSS JOIN "};
  const auto joins = items(r.joins, r.num_joins);
  if (joins.empty()) return;
  p("QueryFrom_info: [", r.num_joins, "]\n");
  p("Tables: \n       ");
  for (const GX_QUERY_JOIN& join : joins) {
    if (join.left) p("", quoted(join.left->name), "");
    if (join.join_type > 0 && join.join_type < 6) put(p.file(), kJoins[join.join_type]);
    // The alias is that of the table joined on, or of the only one.
    const GX_QUERYTABLE* named = join.right ? join.right : join.left;
    if (named && named->alias[0]) {
      p.show(quoted(named->alias));
      put(p.file(), " ");
    }
    if (join.right) p.show(quoted(join.right->name));
    put(p.file(), ", \n");
    if (join.constraint_spec) p("", quoted(join.constraint_spec), "");
    put(p.file(), ", \n");
  }
  put(p.file(), "\n");
}

void branch_join(const Printer& p, const GX_BRANCHJOIN& r) {
  if (!r.primary_table[0] && r.num_tables <= 0) return;
  p("BranchJoin_info: \n");
  p("Primary Table:      ", quoted(r.primary_table));
  if (r.primary_where) p("Primary Where:      ", quoted(r.primary_where));
  p("Join Tables: [", r.num_tables, "]\n");
  for (const GX_BRANCH_JOIN_TABLE& t : items(r.tables, r.num_tables)) {
    p("", quoted(t.join_table), " ON (");
    p.show(quoted(t.primary_column));
    put(p.file(), " = ");
    p.show(quoted(t.join_column));
    put(p.file(), ")");
  }
  put(p.file(), "\n");
}

void query_info(const Printer& p, const GX_QUERYINFO& r) {
  const auto if_set = [&](const char* label, const WChar* text) {
    if (text && *text) p(label, quoted(text));
  };
  p("Num Columns:   ", r.num_columns);
  p("Columns:       ");
  p.quoted_list(r.columns, r.num_columns, ", ");
  put(p.file(), "\n");
  GX_list_sql_construct(p.file(), r.construct, p.indent());
  query_from(p, r.from_info);
  branch_join(p, r.branch_join);
  p("Query Type:    ", r.query_type);
  if_set("ByClause:      ", r.by_clause);
  if_set("prefixclause:  ", r.prefixclause);
  if_set("postfixclause: ", r.postfixclause);
  if (r.has_pagination == 1) {
    p("Offset :     ", r.offset);
    p("Limit:       ", r.limit);
  }
  p("Num Hints:     ", r.num_hints);
  if (r.num_hints > 0) {
    p("Hints:         ");
    p.quoted_list(r.hints, r.num_hints, ", ");
    put(p.file(), "\n");
  }
  p("Num Parameter markers: ", r.num_markers);
  GX_list_input_desc(p.file(), r.num_markers, r.markers, p.indent());
  p("Logfile:       ", quoted(r.logfile));
  if (r.query_type == GX_QUERYTYPE_RECURSIVE) {
    if (r.root_guids) p("Recursive Root GlobalID set\n");
    if_set("Recursive Root Filter: ", r.root_filter);
    if_set("Recursive Traversal Field: ", r.traversal_field1);
    if_set("Recursive Traversal Field: ", r.traversal_field2);
    if_set("Recursive Traversal Filter: ", r.traversal_filter);
    if_set("Recursive Attribute Filter: ", r.cte_attribute);
    if_set("Recursive Root Analytic Filter: ", r.root_analytic_filter);
  }
  if (r.query_type == GX_QUERYTYPE_TELCO && r.telco) {
    if (r.telco->junctions) p("Telco Traversal Junctions tables set\n");
    if (r.telco->edges) p("Telco Traversal Edges tables set\n");
    if (r.telco->guids) p("Telco Traversal GlobalIDs set\n");
    p("Telco Traversal Direction:       ", r.telco->direction);
  }
}

}  // namespace

KOB_DEFINE_RECORD_PRINTER(GX_list_aggregate_lod, GX_AGGREGATELODINFO, aggregate_lod)
KOB_DEFINE_RECORD_PRINTER(GX_list_coord_ref, GX_COORDREF, coordref)
KOB_DEFINE_FLAGGED_PRINTER(GX_list_spatialref, GX_SPATIALREFINFO, spatialref)
KOB_DEFINE_RECORD_PRINTER(GX_list_dbanalysis_info, GX_DBANALYSISINFO, analysis)
KOB_DEFINE_RECORD_PRINTER(GX_list_dbcalculatefield_info, GX_DBCALCULATEFIELDINFO, calculation)
KOB_DEFINE_RECORD_PRINTER(GX_list_dbspatialjoin_info, GX_DBSPATIALJOININFO, spatial_join)
KOB_DEFINE_RECORD_PRINTER(GX_list_dbtimestamptz_info, GX_DBTIMESTAMPTZINFO, timestamp)
KOB_DEFINE_ARRAY_PRINTER(GX_list_extent_stats, GX_EXTENT_STATS, extent_stats, true)
KOB_DEFINE_ARRAY_PRINTER(GX_list_extent_stats_envp, GX_EXTENT_STATS_ENVP, extent_stats_envelope,
                         true)
KOB_DEFINE_RECORD_PRINTER(GX_list_si_stats, GX_SI_STATS, index_stats)
KOB_DEFINE_RECORD_PRINTER(GX_list_sql_construct, GX_SQL_CONSTRUCT, sql_construct)
KOB_DEFINE_RECORD_PRINTER(GX_list_query_from, GX_QUERYFROM, query_from)
KOB_DEFINE_RECORD_PRINTER(GX_list_query_info, GX_QUERYINFO, query_info)
void GX_list_filters(FILE* file, const GX_FILTER* filters, int16_t count, const char* indent) {
  print_records(file, indent, filters, count, filter);
}
