// Formatters of numbers, texts, dates, enumerations and small records.
#include <algorithm>
#include <cstring>

#include "base/system/date.h"
#include "base/system/format.h"
#include "client/trace/record_lines.h"
#include "client/trace/value_texts.h"
#include "kob.h"

namespace kob::trace {
namespace {

template <class Value, class Shown>
void scalar(const char* type, const char* name, const Value* value, uint32_t direction,
            const char* pattern, Shown (*shown)(Value)) {
  if (write_address(type, name, value, direction)) return;
  write("%-23s %s %s ", label_of(direction), type, name);
  write(pattern, shown(*value));
}

template <class Value>
Value as_it_is(Value value) {
  return value;
}

template <size_t N>
void named(const char* type, const NamedValue (&names)[N], const char* name, const int32_t* value,
           uint32_t direction) {
  if (write_address(type, name, value, direction)) return;
  write("%-23s %s %s %s\n", label_of(direction), type, name, name_of(names, *value));
}

std::string text_of(const GX_TM& date) {
  if (is_c_date(date)) return date_text(date, "%a %Y-%m-%d %H:%M:%S %p");
  return format("%4d-%02d-%02d %02d:%02d:%02d",
                int64_t{date.tm_year} + 1900 > INT32_MAX ? date.tm_year : date.tm_year + 1900,
                date.tm_mon < INT32_MAX ? date.tm_mon + 1 : date.tm_mon, date.tm_mday, date.tm_hour,
                date.tm_min, date.tm_sec);
}

constexpr NamedValue kColumnTypes[] = {{1, "GX_INT16_TYPE"},
                                       {2, "GX_INT32_TYPE"},
                                       {3, "GX_FLOAT32_TYPE"},
                                       {4, "GX_FLOAT64_TYPE"},
                                       {5, "GX_STRING_TYPE"},
                                       {6, "GX_BLOB_TYPE"},
                                       {7, "GX_DATE_TYPE"},
                                       {8, "GX_SHAPE_TYPE"},
                                       {9, "GX_RASTER_TYPE"},
                                       {10, "GX_XML_TYPE"},
                                       {11, "GX_INT64_TYPE"},
                                       {12, "GX_UUID_TYPE"},
                                       {13, "GX_CLOB_TYPE"},
                                       {14, "GX_NSTRING_TYPE"},
                                       {15, "GX_NCLOB_TYPE"},
                                       {20, "GX_POINT_TYPE"},
                                       {21, "GX_CURVE_TYPE"},
                                       {22, "GX_LINESTRING_TYPE"},
                                       {23, "GX_SURFACE_TYPE"},
                                       {24, "GX_POLYGON_TYPE"},
                                       {25, "GX_GEOMETRYCOLLECTION_TYPE"},
                                       {26, "GX_MULTISURFACE_TYPE"},
                                       {27, "GX_MULTICURVE_TYPE"},
                                       {28, "GX_MULTIPOINT_TYPE"},
                                       {29, "GX_MULTILINESTRING_TYPE"},
                                       {30, "GX_MULTIPOLYGON_TYPE"},
                                       {31, "GX_GEOMETRY_TYPE"}};
constexpr NamedValue kShapeTypes[] = {
    {0, "NIL"},         {1, "POINT"},         {2, "LINE"},         {4, "SIMPLE_LINE"},
    {8, "AREA"},        {257, "MULTI_POINT"}, {258, "MULTI_LINE"}, {260, "MULTI_SIMPLE_LINE"},
    {264, "MULTI_AREA"}};
constexpr NamedValue kStatistics[] = {{38, "VARIANCE"}, {39, "STDDEV"}, {40, "AVG"}, {41, "COUNT"},
                                      {42, "MAX"},      {43, "MIN"},    {44, "SUM"}};
constexpr NamedValue kPolicies[] = {{0, "GX_UNPROTECTED_POLICY"},
                                    {1, "GX_ONE_THREAD_POLICY"},
                                    {2, "GX_TRYLOCK_POLICY"},
                                    {3, "GX_LOCK_POLICY"}};
constexpr NamedValue kBuildModes[] = {{0, "GX_Build_Polygons_From_All_Rings"},
                                      {1, "GX_Build_CounterClockwise_Polygons"},
                                      {2, "GX_Build_Polygons_From_CounterClockwise_Rings"},
                                      {3, "GX_Build_Polygons_From_Clockwise_Rings"},
                                      {4, "GX_Build_SimpleLines"}};
constexpr NamedValue kRotations[] = {
    {0, "GX_DEFAULT_ROTATION"}, {1, "GX_LEFT_HAND_ROTATION"}, {2, "GX_RIGHT_HAND_ROTATION"}};
constexpr NamedValue kParametricTypes[] = {{0, "eTqParametricShapeTypeNone"},
                                           {1, " eTqParametricShapeTypeCircle"},
                                           {2, " eTqParametricShapeTypeEllipse"}};

}  // namespace

const char* column_type_name(int32_t type) {
  return name_of(kColumnTypes, type);
}
const char* shape_type_name(int32_t type) {
  return name_of(kShapeTypes, type);
}
const char* statistic_name(int32_t type) {
  return name_of(kStatistics, type);
}
const char* policy_name(int32_t policy) {
  return name_of(kPolicies, policy);
}

}  // namespace kob::trace

using namespace kob;
using namespace kob::trace;

#define KOB_SCALAR(function, Type, type, pattern)                                         \
  void GXS_apitrace_##function(const char* name, const Type* value, uint32_t direction) { \
    scalar(type, name, value, direction, pattern, as_it_is<Type>);                        \
  }
KOB_SCALAR(long, int32_t, "LONG", "%d\n")
KOB_SCALAR(ulong, uint32_t, "ULONG", "%u\n")
KOB_SCALAR(int64, int64_t, "GX_INT64", "%I64d\n")
KOB_SCALAR(uint64, uint64_t, "GX_UINT64", "%I64u\n")
KOB_SCALAR(lfloat, double, "LFLOAT", "%.5f\n")
KOB_SCALAR(log, int32_t, "GX_LOG", "%d\n")
#undef KOB_SCALAR

void GXS_apitrace_short(const char* name, const int16_t* value, uint32_t direction) {
  scalar<int16_t, int32_t>("SHORT", name, value, direction, "%d\n",
                           [](int16_t number) { return int32_t{number}; });
}
void GXS_apitrace_float(const char* name, const float* value, uint32_t direction) {
  scalar<float, double>("FLOAT", name, value, direction, "%.5f\n",
                        [](float number) { return double{number}; });
}
void GXS_apitrace_bool(const char* name, const int32_t* value, uint32_t direction) {
  scalar("BOOL", name, value, direction, "%s\n", truth);
}

void GXS_apitrace_string(const char* name, const WChar* text, uint32_t direction) {
  if (write_address("STRING", name, text, direction)) return;
  write("%-23s STRING %s '%s'\n", label_of(direction), name, GXS_apitrace_to_ansi(text));
}
void GXS_apitrace_stringA(const char* name, const char* text, uint32_t direction) {
  if (write_address("STRING", name, text, direction)) return;
  write("%-23s STRING %s '%s'\n", label_of(direction), name, text);
}
void GXS_apitrace_string_len(const char* name, const char* bytes, int32_t length,
                             uint32_t direction) {
  if (write_address("STRING", name, bytes, direction)) return;
  write("%-23s STRING %s '", label_of(direction), name);
  line("", std::string_view(bytes, std::max(length, 0)), "'\n");
}
void GXS_apitrace_string_array(const char* name, int16_t count, const WChar* const* texts,
                               uint32_t direction) try {
  if (!texts) return static_cast<void>(write_address("STRING", name, nullptr, direction));
  for (int16_t i = 0; i < count; ++i) {
    GXS_apitrace_string(format("%s[%d]", name, int32_t{i}).c_str(), texts[i], kInput);
  }
} catch (const std::bad_alloc&) {
  // The line is missing in the file.
}
void GXS_apitrace_uuid(const char* name, const WChar* uuid, uint32_t direction) {
  if (write_address("UUID", name, uuid, direction)) return;
  write("%-23s UUID %s '%s'\n", label_of(direction), name, GXS_apitrace_to_ansi(uuid));
}
void GXS_apitrace_table_rowid(const char* name, const GX_TABLE_ROWID* id, uint32_t direction) {
  if (write_address(id ? "TABLE_ROWID" : "TABLE ROWID", name, id, direction)) return;
  write("%-23s TABLE_ROWID %s: {%lld,%d}\n", label_of(direction), name, id->object_id,
        id->registration_id);
}
void GXS_apitrace_grid_sizes(const char* name, const double* sizes, uint32_t direction) {
  if (write_address("GRID SIZE", name, sizes, direction)) return;
  write("%-23s grid_sizes %s: %.5f %.5f %.5f\n", label_of(direction), name, sizes[0], sizes[1],
        sizes[2]);
}

void GXS_apitrace_oledate(const char* name, const double* date, uint32_t direction) {
  if (write_address("OLEDATE", name, date, direction)) return;
  char text[64] = "<INFINITY>";
  int32_t milliseconds = 0;
  if (*date > 0) GXS_StrFromOleDate(*date, sizeof text, "%Y-%m-%d %H:%M:%S", text, &milliseconds);
  write("%-23s OLEDATE %s %s", label_of(direction), name, text);
  write(*date > 0 ? ".%.3d\n" : "\n", milliseconds);
}
void GXS_apitrace_juliandn(const char* name, const double* date, uint32_t direction) try {
  // The misspelt name is what readers of trace files look for.
  if (write_address(date ? "JULIAN DAY NUMBER" : "JUILIAN DAY NUMBER", name, date, direction))
    return;
  if (!(*date > 0)) return write("%-23s JULIANDN %s <INFINITY>\n", label_of(direction), name);
  GX_TM parts{};
  int32_t milliseconds = 0;
  const bool valid = GXS_julian_day_to_kob_date(*date, &milliseconds, &parts) == GXE_SUCCESS;
  write("%-23s JULIANDN %s %s.%.3d\n", label_of(direction), name,
        valid ? text_of(parts).c_str() : "<INVALID>", valid ? milliseconds : 0);
} catch (const std::bad_alloc&) {
  // The line is missing in the file.
}
void GXS_apitrace_struct_tm(const char* name, const GX_TM* date, uint32_t direction) try {
  if (!begin_record("STRUCT TM", name, date, direction)) return;
  write("                        %s \n", text_of(*date).c_str());
} catch (const std::bad_alloc&) {
  // The line is missing in the file.
}

void GXS_apitrace_build_mode(const char* name, const int32_t* value, uint32_t direction) {
  named("GX_BUILD_MODE", kBuildModes, name, value, direction);
}
void GXS_apitrace_rotation_type(const char* name, const int32_t* value, uint32_t direction) {
  named("GX_ROTATION_TYPE", kRotations, name, value, direction);
}
void GXS_apitrace_parametric_type(const char* name, const int32_t* value, uint32_t direction) {
  named("GX_PARAMETRIC_TYPE", kParametricTypes, name, value, direction);
}

// Handles of which only the head line is written.
#define KOB_HANDLE(function, type)                                                        \
  void GXS_apitrace_##function(const char* name, const void* value, uint32_t direction) { \
    begin_record(type, name, value, direction);                                           \
  }
KOB_HANDLE(cad, "GX_CAD")
KOB_HANDLE(connection_info, "GX_CONNECTION_INFO")
KOB_HANDLE(file, "FILE")
KOB_HANDLE(function, "FUNCTION")
KOB_HANDLE(transforminfo, "GX_TRANSFORMINFO")
KOB_HANDLE(void, "VOID")
#undef KOB_HANDLE
void GXS_apitrace_nclob_info(const char* name, const GX_NCLOB_INFO* value, uint32_t direction) {
  write_address("GX_NCLOB_INFO", name, value, direction);
}

KOB_TRACED_LINES(envelope, GX_ENVELOPE) {
  const Fields f(24, 33);
  f("minx", r.minx);
  f("miny", r.miny);
  f("maxx", r.maxx);
  f("maxy", r.maxy);
}
// The range of z and measures: min z, min m, max z, max m.
void GXS_apitrace_zrange(const char* name, const double* range, uint32_t direction) {
  if (!begin_record("Zrange", name, range, direction)) return;
  const Fields f(24, 33);
  f("minz", range[0]);
  f("maxz", range[2]);
}
void GXS_apitrace_mrange(const char* name, const double* range, uint32_t direction) {
  if (!begin_record("Mrange", name, range, direction)) return;
  const Fields f(24, 33);
  f("minm", range[1]);
  f("maxm", range[3]);
}
KOB_TRACED_LINES(point, GX_POINT) {
  const Fields f(24, 30);
  f("x", r.x);
  f("y", r.y);
}
KOB_TRACED_LINES(kobpoint, GX_KOBPOINT) {
  const Fields f(24, 30);
  f("x", r.x);
  f("y", r.y);
  f("z", r.z);
  f("m", r.m);
}
KOB_TRACED_LINES(snapped_point, GX_SNAPPED_POINT) {
  const Fields f(24, 33);
  f("x", r.x);
  f("y", r.y);
  f("z", r.z);
  f("mask", r.mask);
}
KOB_TRACED_LINES(release, GX_RELEASE) {
  const Fields f(24, 36);
  f("major", r.major);
  f("minor", r.minor);
  f("bug", r.bug);
  f("desc", r.desc);
  f("release", r.release);
}
KOB_TRACED_LINES(error, GX_ERROR) {
  const Fields f(24, 38);
  f("kob_error", r.kob_error);
  f("ext_error", r.ext_error);
  f("err_msg1", r.err_msg1);
  f("err_msg2", r.err_msg2);
}
KOB_TRACED_LINES(stats, GX_STATS) {
  const Fields f(24, 36);
  f("count", r.count);
  f("min", r.min);
  f("average", r.average);
  f("max", r.max);
  f("std_dev", r.std_dev);
}
KOB_TRACED_LINES(stat_desc, GX_STAT_DESC) {
  const Fields f(24, 43);
  f("column_name", r.column_name);
  f("stat_type", statistic_name(r.stat_type));
}

// Large objects up to their first zero, and never more than there is.
KOB_TRACED_LINES(blob_info, GX_BLOB_INFO) {
  const Fields f(24, 40);
  f("blob_length", r.blob_length);
  const char* bytes = r.blob_buffer ? r.blob_buffer : "";
  f("blob_buffer", std::string_view(bytes, strnlen(bytes, std::max(r.blob_length, 0))));
}
KOB_TRACED_LINES(clob_info, GX_CLOB_INFO) {
  const Fields f(24, 40);
  f("clob_length", r.clob_length);
  Text units(r.clob_buffer ? std::max(r.clob_length, 0) / sizeof(WChar) : 0, u'\0');
  if (!units.empty()) std::memcpy(units.data(), r.clob_buffer, units.size() * sizeof(WChar));
  f("clob_buffer", view(units.c_str()));
}
