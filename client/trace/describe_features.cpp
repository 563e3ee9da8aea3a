#include <algorithm>
#include <atomic>
#include <cctype>
#include <cstring>

#include "base/geometry/tq.h"
#include "base/protocol/layer_record.h"
#include "base/system/format.h"
#include "base/system/out_of_memory.h"
#include "base/system/spatial_index.h"
#include "base/thread/kept_by_thread.h"
#include "client/trace/describe.h"
#include "client/trace/feature_points.h"
#include "client/trace/printer.h"
#include "client/trace/traced.h"
#include "client/trace/value_texts.h"

namespace kob::trace {
namespace {

std::atomic<FILE*> list_output{nullptr};

}  // namespace

FILE* output(FILE* given) {
  if (given) return given;
  if (!list_output.load()) list_output.store(stderr);
  return list_output.load();
}

std::string converted(GXW_strcnv* converter, TextView text) {
  return GXW_sstr(converter, Text(text).c_str());
}

namespace {

// --- Values of columns

void byte_block(FILE* file, std::string_view bytes, size_t shown) {
  const bool is_text = std::all_of(bytes.begin(), bytes.begin() + shown, [](unsigned char c) {
    return (c >= 0x20 && c < 0x7f) || (c >= '\t' && c <= '\r');
  });
  put(file, "\t");
  if (is_text) {
    put(file, bytes.substr(0, shown));
  } else {
    for (unsigned char c : bytes.substr(0, shown)) print(file, "%2.2X", c);
  }
  put(file, bytes.size() > shown ? "...\n" : "\n");
}

void sized_block(FILE* file, std::string_view bytes) {
  constexpr size_t kShown = 80;
  const size_t shown = std::min(bytes.size(), kShown);
  print(file, "size [%I64d/%I64d]\n", shown, bytes.size());
  if (!bytes.empty()) byte_block(file, bytes, shown);
}

// Wide text that lies in a buffer of so many bytes.
Text units_of(const void* buffer, int32_t length) {
  Text units(buffer && length > 0 ? length / sizeof(WChar) : 0, u'\0');
  if (!units.empty()) std::memcpy(units.data(), buffer, units.size() * sizeof(WChar));
  return units;
}

void cut_text(FILE* file, const std::string& text, size_t width) {
  print(file, "%-*.*s%s\n", static_cast<int>(width), static_cast<int>(width), text.c_str(),
        text.size() > width ? "..." : "");
}

void date(FILE* file, const GX_TM& d) {
  if (is_c_date(d)) return print(file, "%s\n", date_text(d, "%c").c_str());
  print(file, "%2.2d/%2.2d/%d %2.2d:%2.2d:%2.2d\n", d.tm_mon + 1, d.tm_mday, d.tm_year + 1900,
        d.tm_hour, d.tm_min, d.tm_sec);
}

void attribute_value(FILE* file, int32_t type, const void* value) {
  constexpr size_t kShownUnits = 34;
  const auto text = [&] { return narrow(view(static_cast<const WChar*>(value))).value_or(""); };
  const auto number = [&]<class T>(T copy, const char* pattern) {
    std::memcpy(&copy, value, sizeof copy);
    print(file, pattern, copy);
  };
  switch (type) {
    case GX_INT16_TYPE:
      return number(int16_t{}, "%hd\n");
    case GX_INT32_TYPE:
      return number(int32_t{}, "%d\n");
    case GX_INT64_TYPE:
      return number(int64_t{}, "%I64d\n");
    case GX_FLOAT64_TYPE:
      return number(double{}, "%f\n");
    case GX_FLOAT32_TYPE: {
      float real;
      std::memcpy(&real, value, sizeof real);
      return print(file, "%f\n", double{real});
    }
    case GX_STRING_TYPE:
    case GX_UUID_TYPE:
      return print(file, "%s\n", text().c_str());
    case GX_NSTRING_TYPE: {
      const size_t units = view(static_cast<const WChar*>(value)).size();
      return cut_text(file, text(), std::min(2 * units, kShownUnits));
    }
    case GX_BLOB_TYPE: {
      const auto* blob = static_cast<const GX_BLOB_INFO*>(value);
      const size_t length = blob->blob_buffer ? std::max(blob->blob_length, 0) : 0;
      return sized_block(file, {blob->blob_buffer, length});
    }
    case GX_CLOB_TYPE: {
      const auto* clob = static_cast<const GX_CLOB_INFO*>(value);
      return sized_block(file, narrow(units_of(clob->clob_buffer, clob->clob_length)).value_or(""));
    }
    case GX_NCLOB_TYPE: {
      const auto* clob = static_cast<const GX_NCLOB_INFO*>(value);
      const size_t length = clob->nclob_buffer ? std::max(clob->nclob_length, 0) : 0;
      const size_t shown = std::min(length, kShownUnits);
      print(file, "size [%I64d/%I64d]\n", shown, length);
      if (length == 0) return;
      put(file, "\t");
      const auto* bytes = reinterpret_cast<const uint8_t*>(clob->nclob_buffer);
      for (size_t i = 0; i < shown; ++i) print(file, "%2.2X", bytes[i]);
      put(file, length > shown ? "...\n\t" : "\n\t");
      return cut_text(file, narrow(units_of(bytes, clob->nclob_length)).value_or(""), shown);
    }
    case GX_DATE_TYPE:
      return date(file, *static_cast<const GX_TM*>(value));
    case GX_SHAPE_TYPE:
      return print(file, "%I64d\n", static_cast<const GX_SHAPE*>(value)->feature_id);
    case GX_RASTER_TYPE:
      return print(file, "%d\n", static_cast<const GX_RASTERATTR*>(value)->raster_id);
    case GX_XML_TYPE:
      return print(file, "%d\n", static_cast<const GX_XMLDOC*>(value)->reserved4);
    default:
      return put(file, "<unsupported data type>\n");
  }
}

// --- Columns, whose wide and narrow definitions differ only in their name

std::string name_of(const GX_COLUMN_DEF& column, GXW_strcnv* converter) {
  return converted(converter, column.column_name);
}
std::string name_of(const GX_COLUMN_DEF_A& column, GXW_strcnv*) {
  return {column.column_name, strnlen(column.column_name, sizeof column.column_name)};
}

template <class Column>
int32_t data_record(FILE* stream, int16_t count, const Column* columns, const void* const* values,
                    const int16_t* indicators, GXW_strcnv* converter) {
  if (!values) return GXE_FAILED;
  FILE* file = output(stream);
  for (int16_t i = 0; columns && i < count; ++i) {
    const std::string name = name_of(columns[i], converter);
    if (indicators && indicators[i] == GX_VALUE_NULL) {
      print(file, "%-20s= NULL\n", name.c_str());
    } else {
      print(file, "%-20s= ", name.c_str());
      std::fflush(file);
      GXS_list_attr_value(file, columns[i].kob_type, values[i], converter);
    }
  }
  return GXE_SUCCESS;
}

template <class Column>
int32_t schema(FILE* stream, const Column* column, GXW_strcnv* converter) {
  if (!column) return GXE_SUCCESS;
  print(output(stream), "%-32s %-11s%6d    %3d     %-8s  %s\n", name_of(*column, converter).c_str(),
        GXS_get_col_type_str(column->kob_type), column->size, column->decimal_digits,
        column->nulls_allowed ? " " : "NOT NULL", GXS_get_rowid_type_str(column->row_id_type));
  return GXE_SUCCESS;
}

template <class Column>
int32_t schema_list(FILE* stream, int16_t count, const Column* columns, GXW_strcnv* converter) {
  if (!columns && count > 0) return GXE_FAILED;
  FILE* file = output(stream);
  print(file, "KOB Attribute Columns: %d \n", count);
  if (count < 1) return GXE_SUCCESS;
  put(file,
      "Name                                 Type    Width numDecimal  NULL?   RowID\n"
      "-------------------------------- ----------- ----- ---------- -------- -----\n");
  for (int16_t i = 0; i < count; ++i) schema(file, &columns[i], converter);
  return GXE_SUCCESS;
}

// --- Coordinate references

struct Axis {
  const char *offset, *units, *half, *round, *tolerance;
  const char* failure;  // with the code of the shape library
};
constexpr Axis kXy = {
    "XY False Origin:       ", "XY System Units:       ",
    "XY Half SysUnit:       ", "XY Round:              ",
    "XY Cluster Tolerance:  ", "Error (%d): Cannot get XY coordinate info in sysunit.\n"};
constexpr Axis kZ = {
    "Z  Offset:             ", "Z  Units:              ",
    "Z  Half SysUnit:       ", "Z  Round:              ",
    "Z  Cluster Tolerance:  ", "Error (%d): Cannot get Z coordinate info in sysunit.\n"};
constexpr Axis kM = {
    "Measure Offset:        ", "Measure Units:         ",
    "Measure Half SysUnit:  ", "Measure Round:         ",
    "Measure Cluster Tol:   ", "Error (%d): Cannot get Measurement info in sysunit.\n"};

void no_axis(const Printer& p, const Axis& axis, int32_t level) {
  if (level < 2) return;
  p(axis.offset, "<None>");
  p(axis.units, "<None>");
}

void derived(const Printer& p, const Axis& axis, const GX_COORDREF& r, int32_t level, double half,
             double round, double tolerance) {
  if (level >= 1) {
    p(axis.half, trimmed(half, 9), " \n");
    p(axis.round, trimmed(round, 9), " \n");
  }
  if (level >= 1 || (tolerance >= 0 && !(r.flags & GX_COORDREF_NO_CLUSTER_TOL)))
    p(axis.tolerance, trimmed(tolerance, 9));
}

void coordref(const Printer& p, const GX_COORDREF& r, int32_t eflags, int32_t level) {
  double x = 0, y = 0, units = 0;
  if (int32_t code = TqCoordRefGetXY(&r, &x, &y, &units)) {
    print(p.file(), kXy.failure, code);
    no_axis(p, kXy, level);
  } else {
    p(kXy.offset, trimmed(x, 9) + ", " + trimmed(y, 9), " \n");
    p(kXy.units, trimmed(units, 9), " \n");
    derived(p, kXy, r, level, r.xy_half_su, r.xy_round, r.xy_cluster_tol);
  }
  double offset = 0;
  if (eflags && !(eflags & GX_3D_MASK)) {
    no_axis(p, kZ, level);
  } else if (int32_t code = TqCoordRefGetZ(&r, &offset, &units)) {
    print(p.file(), kZ.failure, code);
    no_axis(p, kZ, level);
  } else {
    p(kZ.offset, trimmed(offset, 9));
    p(kZ.units, trimmed(units, 9));
    derived(p, kZ, r, level, r.z_half_su, r.z_round, r.z_cluster_tol);
  }
  if (eflags && !(eflags & GX_MEASURE_MASK)) {
    no_axis(p, kM, level);
  } else if (int32_t code = TqCoordRefGetM(&r, &offset, &units)) {
    print(p.file(), kM.failure, code);
  } else {
    p(kM.offset, trimmed(offset, 9));
    p(kM.units, trimmed(units, 9));
    derived(p, kM, r, level, r.m_half_su, r.m_round, r.m_cluster_tol);
  }
  int32_t srid = 0;
  if (!TqCoordRefGetSrId(&r, &srid)) p("Spatial Referencd ID:  ", srid);
  char description[4096] = "";
  if (!r.description && TqCoordRefGetDescription(&r, description, sizeof description))
    description[0] = 0;
  p("Coordinate System:     ", r.description ? r.description : description);
}

// --- Features

// Applications know running out of memory under another number than the shape library does.
int32_t client_status(int32_t code) {
  return kob::for_client(GXS_map_shape_error_to_kob(code));
}

// What went wrong, or null.
const char* feature(FILE* file, const GX_SHAPE& r, int32_t eflags, GXW_strcnv* converter) {
  int32_t parts = 0, subparts = 0, points = 0, type = 0;
  if (int32_t code = TqShapeGetNumParts(&r, &parts, &subparts)) {
    print(file, "Error (%d): Cannot get the number of parts for the feature\n",
          client_status(code));
    return nullptr;
  }
  if (TqShapeGetNumPoints(&r, 0, 0, &points))
    return "Cannot get the number of points for the feature\n";
  if (TqShapeGetType(&r, &type)) return "Cannot get the feature type\n";
  GX_ENVELOPE e{GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  if (!TqShapeIsNil(&r) && TqShapeGetExtent(&r, 0, &e)) return "Cannot get the feature extent\n";
  print(file, "Feature ID            ........... %-9lld\n", r.feature_id);
  print(file, "Feature Entity Type   ........... %s\n", GXS_decode_entity(type));
  if (points < 1 && (type & 1)) return "\n";
  print(file, "Number of Points      ........... %-5d\n", points);
  if (e.minx <= e.maxx && e.miny <= e.maxy) {
    print(file, "Feature Envelope MinX ........... %15.5f \n", e.minx);
    print(file, "                 MinY ........... %15.5f \n", e.miny);
    print(file, "                 MaxX ........... %15.5f \n", e.maxx);
    print(file, "                 MaxY ........... %15.5f \n", e.maxy);
  } else {
    put(file, "Feature Envelope      ........... <EMPTY>\n");
  }

  const bool has_z = eflags & GX_3D_MASK, has_m = eflags & GX_MEASURE_MASK;
  double min = 0, max = 0, length = 0, area = 0;
  if (has_z) {
    if (TqShapeGetZRange(&r, 0, &min, &max)) return "Cannot get the Z coordinate value\n";
    print(file, "                 MinZ ........... %15.5f\n", min);
    print(file, "                 MzxZ ........... %15.5f\n", max);  // readers know it so
  }
  if (has_m) {
    if (TqShapeGetMRange(&r, 0, &min, &max)) return "Cannot get the measure value\n";
    print(file, "                 MinM ........... %15.5f\n", min);
    print(file, "                 MaxM ........... %15.5f\n", max);
  }
  if (TqShapeGetLength(&r, 0, &length)) return "Cannot get the length or perimeter\n";
  if (type == GX_AREA) {
    if (TqShapeGetArea(&r, 0, &area)) return "Cannot get the area of the feature\n";
    print(file, "Polygon Perimeter     ........... %15.5f  \n", length);
    print(file, "Polygon Area          ........... %15.5f sq. \n", area);
  } else if (type == GX_LINE || type == GX_SIMPLE_LINE) {
    print(file, "Line Length           ........... %15.5f  \n", length);
  }
  if (r.anno && r.anno->text[0])
    print(file, "Anno Text             %s\n", converted(converter, r.anno->text).c_str());
  std::fflush(file);
  if (points < 1) return "\n";
  if (TqShapeIsParametric(&r)) TqsShapePrintParameters(&r, "", file);
  int32_t failure = 0;
  if (print_points(file, r, points, has_z, has_m, &failure) == PointsShown::kFailed)
    print(file, "Fail to get points. rc=%d\n", client_status(failure));
  std::fflush(file);
  return nullptr;
}

// --- Layers

void layer(const Printer& p, const GX_LAYERINFO& r, GXW_strcnv* converter) {
  const auto text = [&](const char* label, TextView value) {
    p(label, converted(converter, value), " \n");
  };
  p("Layer ID:              ", r.layer_id, " \n");
  text("Description:           ", view(r.description));
  text("Database Name:         ", view(r.database));
  text("Table Owner:           ", view(r.owner));
  text("Table Name:            ", view(r.table));
  text("Spatial Column Name:   ", view(r.spatial_column));
  p("Minimum Shape ID:      ", static_cast<int64_t>(r.minimum_id), " \n");
  int32_t type = GX_SPIDX_INVALID;
  double grids[3] = {};
  GXS_layerinfo_get_spatial_index(&r, &type, &grids[0], &grids[1], &grids[2], 0);
  char words[160];
  GXS_decode_spatial_index_parameters(type, grids[0], grids[1], grids[2],
                                      r.options & GX_LAYER_SPARSE_GRIDS, 1, words);
  p("Spatial Index: \n");
  p(" Parameter:      ", words, " \n");
  print(p.file(), " Array Form:     %.15g,%.15g,%.15g \n", r.grid_sizes[0], r.grid_sizes[1],
        r.grid_sizes[2]);
  GXS_decode_eflags(r.eflags, words);
  p("Entity Type:           ", words, " \n");
  p("I/O Mode:              ", r.eflags & kob::layer_flag::kLoadMode ? "LOAD-ONLY" : "NORMAL",
    " \n");
  text("Layer Config. Keyword: ", view(r.config_keyword));
  p("Layer Precision:       ", r.eflags & GX_HIGH_PRECISION_MASK ? "High" : "Basic", " \n");
  GXS_decode_privileges(r.privileges, words);
  p("User Privileges:       ", words, " \n");
  p("Creation Date:         ", Time{r.creation_date}, " \n");
  const GX_ENVELOPE& e = r.envelope;
  if (e.minx > e.maxx || e.miny > e.maxy) return p("Layer Envelope:        <EMPTY>\n");
  p("Layer Envelope: \n");
  print(p.file(), " minx:%15.5f, miny:%15.5f \n", e.minx, e.miny);
  print(p.file(), " maxx:%15.5f, maxy:%15.5f \n", e.maxx, e.maxy);
}

void layer_stats(FILE* file, const GX_LAYER_STATS& r, int32_t null_count) {
  const auto kind = [&](const char* pattern, int64_t count) {
    if (count) print(file, pattern, count);
  };
  put(file, "Spatial Column Statistics: \n");
  kind("Total Nil Features:\t\t%10llu \n", r.NILs);
  kind("Total Point Features:\t\t%10llu \n", r.POINTs);
  kind("Total MultiPoint Features:\t%10llu \n", r.MultiPOINTs);
  kind("Total Spaghetti Features:\t%10llu \n", r.LINEs);
  kind("Total Pasta Features:\t\t%10llu \n", r.MultiLINEs);
  kind("Total Linear Features:\t\t%10llu \n", r.SIMPLE_LINEs);
  kind("Total MultiLine Features:\t%10llu \n", r.MultiSIMPLE_LINEs);
  kind("Total Area Features:\t\t%10llu \n", r.AREAs);
  kind("Total MultiArea Features:\t%10llu \n", r.MultiAREAs);
  if (r.TotalFeatures > 0) put(file, "\t\t\t\t------------------------------\n");
  print(file, "Total Features:\t\t\t%10lld\n", r.TotalFeatures);
  if (null_count > 0) print(file, "Num of NULL_VALUE Features:\t%10u\n", null_count);
  put(file, "\n");
  if (r.TotalFeatures < 1) return;

  print(file, "Minimum Feature Number:\t\t%10lld\n", r.minFid);
  print(file, "Maximum Feature Number:\t\t%10lld\n", r.maxFid);
  print(file, "Largest Feature:\t\t%10lld Points\n", r.maxPoints);
  print(file, "Smallest Feature:\t\t%10lld Points\n", r.minPoints);
  print(file, "Average Feature:\t\t%10.2f Points\n", r.averagePoints);
  if (r.LINEs || r.MultiLINEs || r.SIMPLE_LINEs || r.MultiSIMPLE_LINEs) {
    print(file, "Minimum Line String Length:        %20.6f \n", r.minLength);
    print(file, "Maximum Line String Length:        %20.6f \n", r.maxLength);
    print(file, "Average Line String Length:        %20.6f \n", r.averageLength);
  }
  if (r.AREAs || r.MultiAREAs) {
    print(file, "Minimum Polygon Area:              %20.5f sq. \n", r.minArea);
    print(file, "Maximum Polygon Area:              %20.5f sq. \n", r.maxArea);
    print(file, "Average Polygon Area:              %20.5f sq. \n", r.averageArea);
    print(file, "Minimum Polygon Perimeter:         %20.5f \n", r.minLength);
    print(file, "Maximum Polygon Perimeter:         %20.5f \n", r.maxLength);
    print(file, "Average Polygon Perimeter:         %20.5f \n", r.averageLength);
  }
  const bool never_filled = r.bounds.minx >= GX_EMPTY_MIN && r.bounds.maxx <= GX_EMPTY_MAX;
  const GX_ENVELOPE e = never_filled ? GX_ENVELOPE{} : r.bounds;
  if (e.minx > e.maxx || e.miny > e.maxy)
    return put(file, "Layer Envelope:               <EMPTY>\n");
  print(file, "Layer Envelope:\n\t\tminx:%16.5f,\tminy:%16.5f \n", e.minx, e.miny);
  print(file, "\t\tmaxx:%16.5f,\tmaxy:%16.5f \n", e.maxx, e.maxy);
}

}  // namespace
}  // namespace kob::trace

using namespace kob;
using namespace kob::trace;
using detail::guarded;

int32_t GXS_list_set_output(FILE* stream) {
  list_output.store(stream ? stream : stderr);
  return GXE_SUCCESS;
}

void GXS_list_attr_value(FILE* stream, int32_t type, const void* value, GXW_strcnv*) {
  FILE* file = output(stream);
  if (!value) return put(file, "\n");
  guarded([&] { attribute_value(file, type, value); });
  std::fflush(file);
}

int32_t GXS_list_attr_data_record(FILE* stream, int16_t count, const GX_COLUMN_DEF* columns,
                                  const void* const* values, const int16_t* indicators,
                                  GXW_strcnv* converter) {
  return guarded(
      [&] { return data_record(stream, count, columns, values, indicators, converter); });
}
int32_t GXS_list_attr_data_recordA(FILE* stream, int16_t count, const GX_COLUMN_DEF_A* columns,
                                   const void* const* values, const int16_t* indicators) {
  return guarded([&] { return data_record(stream, count, columns, values, indicators, nullptr); });
}
int32_t GXS_list_attr_schema(FILE* stream, const GX_COLUMN_DEF* column, GXW_strcnv* converter) {
  return guarded([&] { return schema(stream, column, converter); });
}
int32_t GXS_list_attr_schemaA(FILE* stream, const GX_COLUMN_DEF_A* column) {
  return guarded([&] { return schema(stream, column, nullptr); });
}
int32_t GXS_list_attr_schema_list(FILE* stream, int16_t count, const GX_COLUMN_DEF* columns,
                                  GXW_strcnv* converter) {
  return guarded([&] { return schema_list(stream, count, columns, converter); });
}
int32_t GXS_list_attr_schema_listA(FILE* stream, int16_t count, const GX_COLUMN_DEF_A* columns) {
  return guarded([&] { return schema_list(stream, count, columns, nullptr); });
}

int32_t GXS_list_colnames(FILE* stream, int16_t count, const char* const* names) {
  FILE* file = output(stream);
  int32_t i = 0;
  for (const char* name : items(names, count))
    print(file, "%2d, <%s> \n", i++, name ? name : "NULL");
  return GXE_SUCCESS;
}
int32_t GXS_list_colnamesW(FILE* stream, int16_t count, const WChar* const* names,
                           GXW_strcnv* converter) {
  return guarded([&]() {
    int32_t i = 0;
    for (const WChar* name : items(names, count))
      print(output(stream), "%2d, <%s> \n", i++,
            name ? converted(converter, view(name)).c_str() : "NULL");
    return GXE_SUCCESS;
  });
}

const char* GXS_column_def_str(const GX_COLUMN_DEF* column) {
  struct Shown {
    std::string text;
  };
  const char* shown = "";
  if (column) {
    guarded([&] {
      std::string& text = kept_by_thread<Shown>().text;
      const bool is_real =
          column->kob_type == GX_FLOAT32_TYPE || column->kob_type == GX_FLOAT64_TYPE;
      const std::string digits = is_real ? format("%3d", column->decimal_digits) : "   ";
      text = format("%-16s %-11s%4d%s %s", name_of(*column, nullptr).c_str(),
                    GXS_get_col_type_str(column->kob_type), column->size, digits.c_str(),
                    column->nulls_allowed ? "" : "NOT_NULL");
      shown = text.c_str();
    });
  }
  return shown;
}

int32_t GXS_list_coordref_sysunits(FILE* stream, const GX_COORDREF* coordref_, int32_t eflags,
                                   int32_t level) {
  print_record(output(stream), nullptr, coordref_,
               [&](const Printer& p, const GX_COORDREF& r) { coordref(p, r, eflags, level); });
  return GXE_SUCCESS;
}

void GXS_list_feature(FILE* stream, const GX_SHAPE* shape, const GX_LAYERINFO* layer_,
                      GXW_strcnv* converter) {
  if (!shape || !layer_) return;
  FILE* file = output(stream);
  guarded([&] { put(file, feature(file, *shape, layer_->eflags, converter)); });
}

int32_t GXS_list_layer_info(FILE* stream, const GX_LAYERINFO* layer_, GXW_strcnv* converter) {
  print_record(output(stream), nullptr, layer_,
               [&](const Printer& p, const GX_LAYERINFO& r) { layer(p, r, converter); });
  return GXE_SUCCESS;
}

int32_t GXS_list_layer_stats(FILE* stream, const GX_LAYER_STATS* stats, int32_t null_count) {
  if (stats) layer_stats(output(stream), *stats, null_count);
  return GXE_SUCCESS;
}
