/*
 * Turns codes, flag masks and dates into readable texts, and entity letters back into a mask. Most
 * plain codes are positions in constant tables, read through one bounds-checked lookup that hands
 * out string literals. Flag masks, storage kinds and index parameters are first built as strings
 * and then copied to the caller's buffer, whose size those functions are not told. The date
 * functions convert to GX_TM, test the result, write it by a strftime pattern and cut it to the
 * size given. When memory runs out while such a string is built, the buffer gets an empty text.
 */
#include "client/trace/value_texts.h"

#include <algorithm>
#include <clocale>
#include <cstring>
#include <ctime>
#include <span>

#include "base/protocol/layer_record.h"
#include "base/system/date.h"
#include "base/system/dbms.h"
#include "base/system/format.h"
#include "base/system/spatial_index.h"

namespace kob::trace {
namespace {

// A text by its code, counted from 0.
const char* text_at(std::span<const char* const> texts, int64_t code, const char* other) {
  // The signed size keeps the comparison signed, so a negative code gives `other`. With the four
  // entries of kCompressions, 3 gives "JP2" and 4 is already outside.
  return code >= 0 && code < std::ssize(texts) ? texts[code] : other;
}

// The position is the type code, so entries must not be moved or dropped. The three between
// GX_TIMESTAMP_TZ at 16 and GX_POINT at 20 hold the places of 17 to 19.
constexpr const char* kColumnTypes[] = {"UNKNOWN",
                                        "GX_INT16",
                                        "GX_INT32",
                                        "GX_FLOAT32",
                                        "GX_FLOAT64",
                                        "GX_STRING",
                                        "GX_BLOB",
                                        "GX_DATE",
                                        "GX_SHAPE",
                                        "GX_RASTER",
                                        "GX_XML",
                                        "GX_INT64",
                                        "GX_UUID",
                                        "GX_CLOB",
                                        "GX_NSTRING",
                                        "GX_NCLOB",
                                        "GX_TIMESTAMP_TZ",
                                        "",
                                        "",
                                        "",
                                        "GX_POINT",
                                        "GX_CURVE",
                                        "GX_LINESTRING",
                                        "GX_SURFACE",
                                        "GX_POLYGON",
                                        "GX_GEOMETRYCOLLECTION",
                                        "GX_MULTISURFACE",
                                        "GX_MULTICURVE",
                                        "GX_MULTIPOINT",
                                        "GX_MULTILINESTRING",
                                        "GX_MULTIPOLYGON",
                                        "GX_GEOMETRY"};
// The first four are padded to four characters, as is the text for an unknown code; the two 64-bit
// ones are longer.
constexpr const char* kRowIdTexts[] = {"    ", "KOB ", "USER", "    ", "KOB 64-bit", "USER 64-bit"};
// Position is the method code. Some entries name two methods, since the code alone does not tell
// them apart. The entry at 14 holds a place, so that SM_IDENTICAL stays at 15.
constexpr const char* kSearchMethods[] = {"SM_ENVP",
                                          "SM_ENVP_BY_GRID",
                                          "SM_CP",
                                          "SM_LCROSS",
                                          "SM_COMMON",
                                          "SM_CP_OR_LCROSS",
                                          "SM_ET_OR_AI or SM_ET_OR_II",
                                          "SM_AI or SM_II",
                                          "SM_AI_NO_ET or SM_II_NO_ET",
                                          "SM_PC",
                                          "SM_SC",
                                          "SM_PC_NO_ET",
                                          "SM_SC_NO_ET",
                                          "SM_PIP",
                                          "",
                                          "SM_IDENTICAL",
                                          "SM_CBM"};
constexpr const char* kInterpolations[] = {"NONE", "NEAREST", "BILINEAR", "BICUBIC"};
constexpr const char* kColormapDataTypes[] = {"BYTE", "SHORT"};
constexpr const char* kColormapTypes[] = {"NONE", "RGB", "RGBA"};
constexpr const char* kCompressions[] = {"None", "LZ77", "JPEG", "JP2"};
// Unlike the tables above, this one does not start at code 0: its first entry belongs to
// GX_BIN_GEOHASH, which the lookup subtracts.
constexpr const char* kBinTypes[] = {"Geohash", "Flat Geohex", "Zidariroz", "Pointy Geohex"};
constexpr const char* kCalculations[] = {"Field calculation based on a field in the same table",
                                         "Field calculation based on a field in a join table"};
constexpr const char* kSpatialJoins[] = {"One to One spatial join", "One to Many spatial join"};
constexpr const char* kSpatialOperations[] = {"ENVELOPE INTERSECTS",
                                              "BUFFER",
                                              "INTERSECTS",
                                              "TOUCHES",
                                              "OVERLAPS",
                                              "CROSSES",
                                              "WITHIN",
                                              "CONTAINS"};
constexpr const char* kUnknownSpatialType = "Spatial type unknown";
// The unknown text stands at 0 and again at 9, where it keeps the Teradata entry at 10.
constexpr const char* kNativeSpatialTypes[] = {kUnknownSpatialType,
                                               "Microsoft SQL Server geography type",
                                               "Microsoft SQL Server geometry type",
                                               "Oracle ST_Geometry type",
                                               "Oracle SDO_Geometry type",
                                               "DB2 ST_Geometry type",
                                               "Informix ST_Geometry type",
                                               "Postgres ST_Geometry type",
                                               "Postgres PostGIS Geometry type",
                                               kUnknownSpatialType,
                                               "Teradata Geometry type",
                                               "SQLite ST_Geometry type",
                                               "Hana ST_Geometry type",
                                               "ALTIBASE Geometry type",
                                               "Dameng Geometry type",
                                               "Postgres PostGIS Geography type",
                                               "BigQuery Geography type",
                                               "Redshift Geometry type",
                                               "Snowflake Geography type",
                                               "Snowflake Geometry type"};
// The first entry belongs to GX_VARIANCE_STATS, and the others follow in the order of the codes
// after it.
constexpr const char* kStatistics[] = {"VARIANCE", "STDDEV", "AVG", "COUNT", "MAX", "MIN", "SUM"};

struct FlagName {
  uint32_t flag;
  const char* name;
};
// Used both ways: the order here is the order in which letters are written, and reading them back
// compares the single character. Each letter must therefore stay unique, and case matters, as "a"
// and "A" are different flags.
constexpr FlagName kEntityLetters[] = {{GX_NIL_TYPE_MASK, "n"},
                                       {GX_POINT_TYPE_MASK, "p"},
                                       {GX_LINE_TYPE_MASK, "s"},
                                       {GX_SIMPLE_LINE_TYPE_MASK, "l"},
                                       {GX_AREA_TYPE_MASK, "a"},
                                       {GX_ANNO_MASK, "A"},
                                       {GX_CAD_MASK, "c"},
                                       {GX_3D_MASK, "3"},
                                       {GX_MULTIPART_TYPE_MASK, "+"},
                                       {GX_MEASURE_MASK, "M"}};
constexpr FlagName kPrivilegeNames[] = {{GX_SELECT_PRIVILEGE, "SELECT"},
                                        {GX_UPDATE_PRIVILEGE, "UPDATE"},
                                        {GX_INSERT_PRIVILEGE, "INSERT"},
                                        {GX_DELETE_PRIVILEGE, "DELETE"}};

// Names come in table order, whatever the value of the flags: SELECT and DELETE with ", " between
// them give "SELECT, DELETE". Bits that the table does not know are ignored, and if none is known
// the text is empty, which callers may replace by a text of their own.
std::string names_of(std::span<const FlagName> names, uint32_t flags, const char* between) {
  std::string text;
  for (const FlagName& n : names) {
    if (!(flags & n.flag)) continue;
    if (!text.empty()) text += between;
    text += n.name;
  }
  return text;
}

// The tests run in order of precedence, and the first that fits decides: a layer with both kBinary
// and kLob is "KOB-BINARY". An empty result means that no flag named a storage.
std::string storage_of(int32_t dbms_id, uint32_t flags) {
  using enum layer_flag::Flag;
  if (flags & kBinary) return "KOB-BINARY";
  if (flags & kLob) return "KOB-LOB";
  if (flags & kWkb) return "OGC-WKB";
  const bool geometry = flags & kExternal, geography = flags & kGeography;
  // kExternal overrides kSql, so a layer with both goes on to the in-line types. kGeography does
  // not: together with kSql alone it still ends here.
  if (!geometry && (flags & kSql)) {
    const bool named = dbms_id == kOracle || dbms_id == kPostgresql;
    return named ? "Extended SQL Type/ST_GEOMETRY" : "Extended SQL Type";
  }
  if (!geometry && !geography) return {};
  const std::string in_line = "In-Line Spatial Type";
  if (dbms_id == kOracle) return in_line + "/SDO_GEOMETRY";
  // If both flags are set, SQL Server shows geography, while PostgreSQL in the next case shows
  // geometry.
  if (dbms_id == kSqlServer) return in_line + (geography ? "/GEOGRAPHY" : "/GEOMETRY");
  if (dbms_id == kPostgresql) return in_line + (geometry ? "/PG_GEOMETRY" : "/PG_GEOGRAPHY");
  return in_line;
}

// With keywords, a fixed index of level 8 reads "SPIDX_FIXED,SDO_LEVEL=8", without them
// "SPIDX_FIXED,8". The meaning of `grids` depends on the type: levels and tile numbers for some,
// cell sizes for the grid index, and nothing for the rest.
std::string index_text(int32_t type, const double (&grids)[3], uint8_t flags, bool keywords) {
  const auto with = [&](const char* keyword, double value) {
    // %.15g drops trailing zeros, so 1000.0 is written as "1000" and 0.5 as "0.5".
    return ',' + (keywords ? std::string(keyword) + '=' : "") + format("%.15g", value);
  };
  switch (type) {
    case GX_SPIDX_MSSQL:
      return "SPIDX_MSSQL";
    case GX_SPIDX_HYBRID:
      return "SPIDX_HYBRID" + with("SDO_LEVEL", grids[0]) + with("SDO_NUMTILES", grids[1]);
    case GX_SPIDX_FIXED:
      return "SPIDX_FIXED" + with("SDO_LEVEL", grids[0]);
    case GX_SPIDX_RTREE:
      return "SPIDX_RTREE";
    case GX_SPIDX_NONE:
      return "SPIDX_NONE";
    case GX_SPIDX_AUTOMATIC:
      return "SPIDX_AUTOMATIC";
    case GX_SPIDX_GRID: {
      constexpr const char* kKeywords[] = {"GRID0", "GRID1", "GRID2"};
      std::string text = "SPIDX_GRID";
      // The first grid that is not above 0 ends the list, even if a later one is set: 1000, 0, 50
      // with keywords gives only ",GRID0=1000".
      for (int i = 0; i < 3 && grids[i] > 0; ++i) text += with(kKeywords[i], grids[i]);
      return text + (flags & GX_LAYER_SPARSE_GRIDS ? ",SPARSE" : ",FULL");
    }
    default:
      return "SPIDX_UNKNOWN";
  }
}

// Copies at most size - 1 bytes and always closes with a zero: "UPDATE" in a buffer of 5 becomes
// "UPDA". Without a buffer or any room it does nothing, so callers can pass on the size they were
// given unchecked.
void put(char* text, int32_t size, const std::string& value) {
  if (!text || size < 1) return;
  // The test above has made sure that size - 1 is not negative, which would turn into a huge
  // unsigned length.
  const size_t length = std::min<size_t>(value.size(), size - 1);
  value.copy(text, length);
  text[length] = 0;
}

constexpr const char* kInvalidDate = "Invalid date data";

}  // namespace

// Writes with the C locale, so names of days and months do not change with the locale of the
// process. A text that does not fit the 128 bytes, zero included, comes back empty, because
// strftime_l then returns 0 and that is the length taken. The caller is expected to have tested
// the date.
std::string date_text(const GX_TM& date, const char* pattern) {
  // Made once, on the first call, and kept for the life of the process; the language makes this
  // initialization safe between threads.
  static const locale_t kC = newlocale(LC_ALL_MASK, "C", nullptr);
  struct tm c {};
  c.tm_sec = date.tm_sec, c.tm_min = date.tm_min, c.tm_hour = date.tm_hour;
  c.tm_mday = date.tm_mday, c.tm_mon = date.tm_mon, c.tm_year = date.tm_year;
  // The weekday is an index into the day names, so it is forced into 0 to 6. The day of the year
  // goes down by one, as C counts it from 0: 32 becomes 31, which %j writes as 032.
  c.tm_wday = std::clamp(date.tm_wday, 0, 6), c.tm_yday = date.tm_yday - 1;
  c.tm_isdst = date.tm_isdst;
  char text[128];
  return {text, strftime_l(text, sizeof text, pattern, &c, kC)};
}

// Tests each field by itself against the ranges of C's struct tm, where seconds may reach 61 and
// months run from 0 to 11. The day is not compared with the length of its month, so day 31 passes
// in every month.
bool is_c_date(const GX_TM& date) {
  const auto within = [](int32_t part, int32_t from, int32_t to) {
    return part >= from && part <= to;
  };
  return within(date.tm_sec, 0, 61) && within(date.tm_min, 0, 59) && within(date.tm_hour, 0, 23) &&
         within(date.tm_mday, 1, 31) && within(date.tm_mon, 0, 11) && within(date.tm_wday, 0, 6) &&
         within(date.tm_yday, 0, 365) && date.tm_year >= 0;
}

// Unlike the other lookups, this one returns null for a code outside the table, which the caller
// must test before using the text.
const char* search_method_text(int32_t method) {
  return text_at(kSearchMethods, method, nullptr);
}
const char* statistic_text(int32_t type) {
  // Widened before the subtraction, so that a very low code cannot overflow 32 bits; it becomes a
  // negative position and gives "Unknown".
  return text_at(kStatistics, int64_t{type} - GX_VARIANCE_STATS, "Unknown");
}

}  // namespace kob::trace

using namespace kob;
using namespace kob::trace;

// Matches whole values, not single bits. The multipart kinds are the simple ones plus 256, so 257
// is 256 + 1, a multipart point. Any other combination, 3 for instance, is "Unknown Type".
const char* GXS_decode_entity(uint32_t type) {
  switch (type) {  // in columns but for one, which readers of old listings know
    case 0:
      return "Nil         ";
    case 1:
      return "Point       ";
    case 2:
      return "Line        ";
    case 4:
      return "Simple Line ";
    case 8:
      return "Area        ";
    case 257:
      return "Multi Point ";
    case 258:
      return "MultiLine   ";
    case 260:
      return "MultiSimpleLine";
    case 264:
      return "Multi Area  ";
    default:
      return "Unknown Type";
  }
}
const char* GXS_get_col_type_str(int32_t type) {
  return text_at(kColumnTypes, type, "UNKNOWN");
}
const char* GXS_get_rowid_type_str(int16_t type) {
  return text_at(kRowIdTexts, type, " ?  ");
}
const char* GXS_get_interpolation_type_str(int32_t type) {
  return text_at(kInterpolations, type, "UNKNOWN");
}
const char* GXS_get_colormap_datatype_str(int32_t type) {
  return text_at(kColormapDataTypes, type, "UNKNOWN");
}
const char* GXS_get_colormap_type_str(int32_t type) {
  return text_at(kColormapTypes, type, "UNKNOWN");
}
const char* GXS_get_compression_type_str(int32_t type) {
  return text_at(kCompressions, type, "Unknown");
}
// The code holds the number of bits times 8, and its low bits tell the kind: 1 for signed, 2 for
// real. So 65 is 8 * 8 + 1 and gives "8BIT_S", while 258 is 32 * 8 + 2 and gives "32BIT_REAL".
const char* GXS_get_pixel_type_str(int32_t code) {
  const bool is_signed = code & 1, is_real = code & 2;
  // The division drops the three low bits. A negative code is sent to the default.
  switch (code < 0 ? 0 : code / 8) {
    case 1:
      return "1BIT";
    case 4:
      return "4BIT";
    case 8:
      return is_signed ? "8BIT_S" : "8BIT_U";
    case 16:
      return is_signed ? "16BIT_S" : "16BIT_U";
    case 32:
      // Signed is tested first, so 259, with both bits set, is still "32BIT_S".
      return is_signed ? "32BIT_S" : is_real ? "32BIT_REAL" : "32BIT_U";
    case 64:
      return is_real ? "64BIT_REAL" : "64BIT";
    default:
      return "Unknown";
  }
}
const char* GXS_get_bin_type_str(int32_t type) {
  return text_at(kBinTypes, int64_t{type} - GX_BIN_GEOHASH, "Bin type unknown");
}
const char* GXS_get_calcfield_type_str(int32_t type) {
  return text_at(kCalculations, type, "Unknown");
}
const char* GXS_get_spatialjoin_type_str(int32_t type) {
  return text_at(kSpatialJoins, type, "Unknown");
}
const char* GXS_get_spatial_operation_str(int32_t operation) {
  return text_at(kSpatialOperations, operation, "Unknown");
}
const char* GXS_get_native_spatial_type_str(int32_t type) {
  return text_at(kNativeSpatialTypes, type, kUnknownSpatialType);
}

// The buffer needs 11 bytes, for ten letters and the zero. A null buffer is accepted and left
// alone.
void GXS_decode_eflags(int32_t mask, char* text) try {
  if (text) std::strcpy(text, names_of(kEntityLetters, mask, "").c_str());
} catch (const std::bad_alloc&) {
  *text = 0;
}

// The reverse of GXS_decode_eflags. Letters may come in any order and more than once, and an empty
// text gives a mask of 0. The flags are gathered aside, so an unknown letter leaves the caller's
// mask as it was.
int32_t GXS_encode_eflags(const char* letters, uint32_t* mask) {
  if (!letters || !mask) return GXE_NULL_POINTER;
  uint32_t flags = 0;
  for (; *letters; ++letters) {
    const auto* known = std::find_if(std::begin(kEntityLetters), std::end(kEntityLetters),
                                     [&](const FlagName& n) { return *n.name == *letters; });
    if (known == std::end(kEntityLetters)) return GXE_INVALID_PARAMETER;
    flags |= known->flag;
  }
  *mask = flags;
  return GXE_SUCCESS;
}

// The buffer needs 31 bytes: four names of 6, three separators of 2 and the zero.
void GXS_decode_privileges(int32_t privileges, char* text) try {
  if (!text) return;
  const std::string names = names_of(kPrivilegeNames, privileges, ", ");
  std::strcpy(text, names.empty() ? "<None>" : names.c_str());
} catch (const std::bad_alloc&) {
  *text = 0;
}

// The longest text is an in-line type with its name and the topology suffix, 43 characters, so the
// buffer needs 44 bytes.
void GXS_decode_layer_type(int32_t dbms_id, int32_t storage_flags, char* text) try {
  if (!text) return;
  std::string storage = storage_of(dbms_id, storage_flags);
  if (storage_flags & layer_flag::kTopology) storage += ", SDO_TOPO";
  std::strcpy(text, storage.empty() ? "Unknown Storage Type" : storage.c_str());
} catch (const std::bad_alloc&) {
  *text = 0;
}

// The buffer has to hold the longest form: three grids of full precision with their keywords come
// to about a hundred characters. Any keyword_form but 0 asks for keywords.
void GXS_decode_spatial_index_parameters(int32_t type, double grid1, double grid2, double grid3,
                                         uint8_t flags, int32_t keyword_form, char* text) try {
  if (text)
    std::strcpy(text, index_text(type, {grid1, grid2, grid3}, flags, keyword_form != 0).c_str());
} catch (const std::bad_alloc&) {
  *text = 0;
}

void GXS_juliandnstr(double day_number, char* text, int32_t size, const char* pattern) try {
  GX_TM date{};
  int32_t milliseconds = 0;
  // The validity test runs only after a successful conversion.
  const bool valid = GXS_julian_day_to_kob_date(day_number, &milliseconds, &date) == GXE_SUCCESS &&
                     GXS_tm_is_valid(&date);
  std::string written = valid ? date_text(date, pattern) : kInvalidDate;
  // The milliseconds are added only where they fit whole: "+ 999 ms" takes 8 characters, and the
  // margin of 10 covers the zero too. A date of 19 characters thus needs a size of at least 30. A
  // negative size is raised to 0 first, as the unsigned cast would make it huge.
  if (written.size() + 10 < static_cast<size_t>(std::max(size, 0)))
    written += format("+ %d ms", milliseconds);
  put(text, size, written);
} catch (const std::bad_alloc&) {
  if (size > 0) *text = 0;
}

// How the milliseconds are shown depends on the last character of the pattern. "%H:%M:%S" ends in
// S and gives "12:30:05.042"; "%H:%M" gives "12:30 +042ms"; "%Y-%m-%d" ends in d and shows none.
void GXS_oledatestr(double ole_date, char* text, int32_t size, const char* pattern) try {
  GX_TM date{};
  int32_t milliseconds = 0;
  GXS_TmFromOleDate(ole_date, &milliseconds, &date);
  // A value of exactly 0 is let through without the test and written as whatever date the
  // conversion gave.
  if (ole_date != 0 && !GXS_tm_is_valid(&date)) return put(text, size, "Invalid OLEDate data");
  std::string written = date_text(date, pattern);
  // The longer suffix, " +042ms", has 7 characters, so with its zero it fits within the margin.
  if (written.size() + 10 < static_cast<size_t>(std::max(size, 0))) {
    const size_t length = std::strlen(pattern);
    // A pattern shorter than two characters holds no conversion, so it counts as ending in neither
    // letter.
    const char last = length < 2 ? 0 : pattern[length - 1];
    if (last == 'S') {
      written += format(".%3.3d", milliseconds);
    } else if (last != 'd') {
      written += format(" +%3.3dms", milliseconds);
    }
  }
  put(text, size, written);
} catch (const std::bad_alloc&) {
  if (size > 0) *text = 0;
}

void GXS_timestr(int64_t seconds, char* text, int32_t size, const char* pattern) try {
  GX_TM date{};
  if (GXS_localtime(&seconds, &date) == GXE_SUCCESS && GXS_tm_is_valid(&date))
    return put(text, size, date_text(date, pattern));
  // The 17 characters of kInvalidDate and the zero. A smaller buffer gets an empty text rather
  // than a cut message, whereas a valid date is cut to fit.
  constexpr int32_t kRoomForInvalid = 18;
  put(text, size, size >= kRoomForInvalid ? kInvalidDate : "");
} catch (const std::bad_alloc&) {
  if (size > 0) *text = 0;
}
