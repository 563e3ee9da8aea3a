// Formatters of columns, indexes, tables and streams.
#include "base/protocol/registration_record.h"
#include "client/trace/record_lines.h"
#include "client/trace/value_texts.h"

using namespace kob;
using namespace kob::trace;

namespace {

constexpr const char* kOfEngine = "GX_REGISTRATION_ROW_ID_COLUMN_TYPE_KOB";
constexpr const char* kOfUser = "GX_REGISTRATION_ROW_ID_COLUMN_TYPE_USER";
constexpr const char* kNoRowId = "GX_REGISTRATION_ROW_ID_COLUMN_TYPE_NONE";
constexpr NamedValue kRowIdTypes[] = {
    {GX_ROWID_ENGINE, kOfEngine}, {GX_ROWID_USER, kOfUser}, {GX_ROWID_NONE, kNoRowId}};

constexpr NamedValue kOperations[] = {{0, "STREAM_DELETE_ROW"},  {1, "STREAM_FETCH_ROW"},
                                      {2, "STREAM_INSERT_ROW"},  {4, "STREAM_LAYER_QUERY"},
                                      {5, "STREAM_LOG_QUERY"},   {6, "STREAM_NONE"},
                                      {7, "STREAM_PREPARE_SQL"}, {8, "STREAM_SET_ROW"},
                                      {10, "STREAM_UPDATE_ROW"}, {11, "STREAM_UPDATE_TABLE"}};
constexpr NamedValue kStatuses[] = {{0, "STREAM_CLOSED"},     {1, "STREAM_INACTIVE"},
                                    {2, "STREAM_INITIALIZE"}, {3, "STREAM_EXECUTE"},
                                    {4, "STREAM_FETCH"},      {5, "STREAM_FINISHED"}};

// A type that has no name is told in other words here than elsewhere.
const char* spatial_type_of(const GX_COLUMN_METADATA& r) {
  const char* name = GXS_get_native_spatial_type_str(r.gx_spatial_type);
  return name == GXS_get_native_spatial_type_str(0) ? "Hasn't been determined" : name;
}

template <class Texts>
void names(const Texts& texts, const char* between) {
  const char* before = "";
  for (const auto& text : texts) {
    line(before, text, "");
    before = between;
  }
}

void extent(const GX_ENVELOPE& e) {
  write("                        envelope:               \n");
  const Fields f(28, 46);
  f("minx", e.minx);
  f("miny", e.miny);
  f("maxx", e.maxx);
  f("maxy", e.maxy);
}

}  // namespace

KOB_TRACED_LINES(column_def, GX_COLUMN_DEF) {
  const Fields f(24, 43);
  f("column_name", r.column_name);
  f("kob_type", column_type_name(r.kob_type));
  f("size", r.size);
  f("decimal_digits", r.decimal_digits);
  f("nulls_allowed", truth(r.nulls_allowed));
  f("row_id_type", name_of(kRowIdTypes, r.row_id_type));
}

KOB_TRACED_LINES(column_metadata, GX_COLUMN_METADATA) {
  const Fields f(24, 48);
  f("column_name", r.column_name);
  f("kob_type", column_type_name(r.kob_type));
  if (r.original_kob_type && r.original_kob_type != r.kob_type)
    f("original_kob_type", column_type_name(r.original_kob_type));
  f("gx_spatial_type", spatial_type_of(r));
  if (r.kob_type == GX_SHAPE_TYPE) {
    f("sidx grid1", r.grid_sizes[0]);
    f("sidx grid2", r.grid_sizes[1]);
    f("sidx grid3", r.grid_sizes[2]);
  }
  f("nulls_allowed", truth(r.nulls_allowed));
  f("unique", truth(r.unique));
  f("is_read_only", truth(r.is_read_only));
  f("is_fixed_precision", truth(r.is_fixed_precision));
  f("decimal_digits", r.decimal_digits);
  if (r.default_value) f("default_value", r.default_value);
  f("is_virtual_column", truth(r.is_virtual_column));
  f("auto_incrementing", truth(r.auto_incrementing));
}

KOB_TRACED_LINES(columninfo, GX_COLUMNINFO) {
  const Fields names(24, 45), f(24, 43);
  names("database", r.database);
  names("owner", r.owner);
  names("table_name", r.table_name);
  names("column_name", r.column_name);
  names("description", r.description);
  f("kob_type", column_type_name(r.kob_type));
  f("size", r.size);
  f("decimal_digits", r.decimal_digits);
  using enum column_flag::Flag;
  f("nulls_allowed", truth((r.flags & kNulls) != 0));
  f("row_id_type", !(r.flags & kRowId) ? kNoRowId : r.flags & kMaintained ? kOfEngine : kOfUser);
  f("mvl flag", (r.flags & kMvl) >> column_flag::kMvlShift);
}

KOB_TRACED_LINES(index_def, GX_INDEX_DEF) {
  Fields(24, 42)("index_name", r.index_name);
  write("                        column_name: ");
  for (const WChar* name : items(r.column_names, r.num_columns)) line(" ", name, " ");
  write("\n                        unique:     %s\n", truth(r.unique));
  write("                        ascending:   ");
  for (int32_t ascending : items(r.ascending, r.num_columns)) line(" ", truth(ascending), " ");
  write("\n");
}

KOB_TRACED_LINES(indexinfo, GX_INDEXINFO) {
  const Fields f(24, 40);
  f("index_name", r.index_name);
  f("unique", truth(r.unique));
  write("                        column_name[%d]: ", r.num_columns);
  names(items(r.column_names, r.num_columns), ", ");
  write("\n                        ascending[%d]:   ", r.num_columns);
  const char* before = "";
  for (int32_t ascending : items(r.ascending, r.num_columns)) {
    line(before, truth(ascending), "");
    before = ", ";
  }
  write("\n");
  if (r.filter_expr) {
    line("                        filter_expr:    '", r.filter_expr, "'\n");
  } else {
    write("                        filter_expr:    'null'\n");
  }
  write("                        index_flags:    0x%8.8x\n", r.index_flags);
}

KOB_TRACED_LINES(fulltextindexinfo, GX_FULLTEXTINDEXINFO) {
  Fields(24, 40)("index_name", r.index_name);
  write("                        column_name[%d]: ", r.num_columns);
  names(items(r.column_names, r.num_columns), ", ");
  write("\n");
  line("                        catalog_name:    '",
       r.catalog_name[0] ? to_ansi(kob::view(r.catalog_name)) : "empty string", "'\n");
}

KOB_TRACED_LINES(spatial_indexinfo, GX_SPATIAL_INDEXINFO) {
  line("         index_name: ", r.index_name);
  const auto real = [](const char* before, double value) { line(before, Real{value, 6}, " \n"); };
  real("         minx:  ", r.envelope.minx);
  real("         miny:  ", r.envelope.miny);
  real("         maxx:  ", r.envelope.maxx);
  real("         maxy:  ", r.envelope.maxy);
  for (int i = 0; i < 4; ++i) write("         SS_grids[%d]: %d\n", i, r.SS_grids[i]);
  line("         SS_cells_per_object: ", r.SS_cells_per_object);
  line("         eflags: ", r.eflags);
  write("         grid_sizes:   %.5f %.5f %.5f\n", r.grid_sizes[0], r.grid_sizes[1],
        r.grid_sizes[2]);
  real("         minz:  ", r.min_z);
  real("         minm:  ", r.min_m);
  real("         maxz:  ", r.max_z);
  real("         maxm:  ", r.max_m);
  line("         coordref:    ", static_cast<const void*>(r.coordref));
  line("         spatial_index_flags: ", r.spatial_index_flags);
}

void GXS_apitrace_si_stats_body(const GX_GRID_STATS* grid) {
  if (!grid) return write("-27  NULL\n");
  const Fields f(28, 48);
  f("features", grid->features);
  f("indexRecords", grid->indexRecords);
  f("groupCounts", "");
  for (int64_t count : grid->groupCounts)
    line("                                                ", count);
  f("maxFPG", grid->maxFPG);
  f("gridCells", grid->gridCells);
  f("featuresInside1", grid->featuresInside1);
}
KOB_TRACED_LINES(si_stats, GX_SI_STATS) {
  const Fields f(24, 44);
  f("table", r.table);
  f("column", r.column);
  f("nGrids", r.nGrids);
  for (int i = 0; i < 3; ++i) {
    write("                        grids[%d]:     \n", i);
    GXS_apitrace_si_stats_body(&r.grids[i]);
  }
}

KOB_TRACED_LINES(table_metadata, GX_TABLE_METADATA) {
  const Fields f(24, 45);
  f("database", r.database);
  f("owner", r.owner);
  f("table_name", r.table_name);
  line("                        num_columns:              ", r.num_columns);
  line("                        is_registered:     ", truth(r.is_registered));
  line("                        is_view:     ", truth(r.is_view));
  line("                        is_materialized_view:     ", truth(r.is_materialized_view));
  line("                        privileges:              ", r.permissions);
  line("                        PK constraint_name:       ", r.pk_constraint_name);
  line("                        num_PK_columns:              ", r.num_pk_columns);
  int32_t i = 0;
  for (const WChar* name : items(r.pk_columns, r.num_pk_columns)) {
    write("                        PK_col_name %d:       ", i++);
    line("", name);
  }
}

void GXS_apitrace_stream(const char* name, const GX_STREAM* stream, uint32_t direction) {
  if (!handles.stream && direction != kOutputAddress) direction = kInputAddress;
  if (!begin_record("GX_STREAM", name, stream, direction)) return;
  const ShownStream r = handles.stream(stream);
  const Fields f(24, 43);
  f("id", r.id);
  f("operation", name_of(kOperations, r.operation));
  f("status", name_of(kStatuses, r.status));
  f("num_columns", r.num_columns);
  f("handle", static_cast<const void*>(r.handle));
  f("buffered_write", truth(r.buffered_write));
  f("logfile_only", truth(r.logfile_only));
}

KOB_TRACED_LINES(stream_spec, GX_STREAM_SPEC) {
  const Fields f(24, 47);
  f("min_size", r.min_size);
  f("max_size", r.max_size);
  f("min_objects", r.min_objects);
  f("max_array_size", r.max_array_size);
  f("attribute_bytes", r.attribute_bytes);
  f("shape_point_bytes", r.shape_point_bytes);
  f("blob_byte", r.blob_byte);
  f("max_bytes_per_blob", r.max_bytes_per_blob);
}

KOB_TRACED_LINES(input_desc, GX_INPUT_DESC) {
  const Fields f(24, 43);
  const bool is_date = r.kob_type == GX_DATE_TYPE;
  f("kob_type", column_type_name(r.kob_type),
    is_date && (r.flags & GX_DATE_ONLY_PARAMETER)   ? " - date only\n"
    : is_date && (r.flags & GX_TIME_ONLY_PARAMETER) ? " - time only\n"
                                                    : "\n");
  f("size", r.size);
}

void GXS_apitrace_extent_stats(const char* name, const GX_EXTENT_STATS* stats, int32_t count,
                               uint32_t direction) {
  if (!begin_record("GX_EXTENT_STATS", name, stats, direction)) return;
  const Fields f(24, 46);
  for (int32_t i = 0; i < count; ++i) {
    write("                     %s[%d]:\n", name, i);
    extent(stats[i].envelope);
    f("nFeatures", stats[i].nFeatures);
    f("totalPoints", stats[i].totalPoints);
  }
}
void GXS_apitrace_extent_stats_envp(const char* name, const GX_EXTENT_STATS_ENVP* stats,
                                    int32_t count, uint32_t direction) {
  if (!begin_record("GX_EXTENT_STATS_ENVP", name, stats, direction)) return;
  for (int32_t i = 0; i < count; ++i) {
    write("                     %s[%d]:\n", name, i);
    extent(stats[i].envelope);
    line("                        nCellsX:            ", stats[i].nCellsX);
    line("                        nCellsY:          ", stats[i].nCellsY);
  }
}
void GXS_apitrace_mvltable_timestamp(const char* name, const GX_MVLTABLE_TIMESTAMP* timestamps,
                                     int32_t count, uint32_t direction) {
  if (!begin_record("GX_MVLTABLE_TIMESTAMP", name, timestamps, direction)) return;
  const Fields f(24, 47);
  for (const GX_MVLTABLE_TIMESTAMP& r : items(timestamps, count)) {
    f("table_name", r.table_name);
    f("last_modified_count", static_cast<int32_t>(r.last_modified_count));
  }
}

KOB_TRACED_LINES(dbtimestamptzinfo, GX_DBTIMESTAMPTZINFO) {
  GXS_apitrace_oledate("timestamp", &r.timestamp, kInput);
  const Fields f(24, 48);
  f("offset hours", r.offset_hours);
  f("offset minutes", r.offset_minutes);
}
