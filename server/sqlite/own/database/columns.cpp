/*
 * Gives column declarations their client types and the reverse, and carries values between clients
 * and SQLite's cells. The types of declarations come from two tables of names, where the order of
 * entries decides. On the way in, bind_value() asks the statement what stands beside a marker (a
 * date, a UUID, a number, a text) and chooses by that the form in which the value is bound. On the
 * way out, take_value() fills a column of a row and write_other_value() a block; both use
 * take_number(), which refuses a number that would come out as another one. Julian days meet OLE
 * dates only at these borders.
 */
#include "own/database/columns.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>
#include <cstring>
#include <string>
#include <type_traits>

#include "base/protocol/row_values.h"
#include "base/system/date.h"
#include "base/system/wide_string.h"
#include "kob/status.h"
#include "kob/xml.h"
#include "own/database/database.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "server/store/database/moments.h"
#include "server/store/database/numbers.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/text_values.h"

namespace kob::store {
namespace {

// Stands in for a size that is missing or below 1, and for declarations in which no known name is
// found.
constexpr int32_t kLongestText = 65535;
// Columns of UUIDs compare them whatever their letters, so that a unique index has each once, and
// hold them in capitals. Earlier releases declared columns as "uuid", which hold and compare them
// as they were sent: capitals there would be lost to programs that ask with small letters.
constexpr char kUuids[] = "uuid(38)";

// Large texts, GX_CLOB_TYPE and GX_NCLOB_TYPE, are not among these, so type_of() gives them no
// longest size.
bool is_text(int32_t type) {
  return type == GX_STRING_TYPE || type == GX_NSTRING_TYPE;
}

// An entry of the tables below. named_type() stops at the first hit, so a longer word must stand
// before one that begins it: "int16" before "int", "realdate" before "real", "float32" before
// "float".
struct Name {
  std::string_view word;
  int32_t type;
};
// The first that begins the declaration.
constexpr Name kNames[] = {
    {"smallint", GX_INT16_TYPE},
    {"int16", GX_INT16_TYPE},
    {"int2", GX_INT16_TYPE},
    {"bigint", GX_INT64_TYPE},
    {"int64", GX_INT64_TYPE},
    {"int8", GX_INT64_TYPE},
    {"int", GX_INT32_TYPE},
    {"mediumint", GX_INT32_TYPE},
    {"tinyint", GX_INT16_TYPE},
    {"bool", GX_INT32_TYPE},
    {"float32", GX_FLOAT32_TYPE},
    {"float", GX_FLOAT64_TYPE},
    {"double", GX_FLOAT64_TYPE},
    {"realdate", GX_DATE_TYPE},
    {"real", GX_FLOAT64_TYPE},
    {"numeric", GX_FLOAT64_TYPE},
    {"decimal", GX_FLOAT64_TYPE},
    {"nvarchar", GX_NSTRING_TYPE},
    {"varchar", GX_STRING_TYPE},
    {"char", GX_STRING_TYPE},
    {"text", GX_STRING_TYPE},
    {"json", GX_STRING_TYPE},  // also lists of GDAL, such as "JSONINTEGERLIST"
    {"nclob", GX_NCLOB_TYPE},
    {"clob", GX_CLOB_TYPE},
    {"blob", GX_BLOB_TYPE},
    {"geometry", GX_BLOB_TYPE},
    {"uuid", GX_UUID_TYPE},
    {"xml", GX_XML_TYPE},
    {"timestamptz", GX_TIMESTAMP_TZ},
    {"raster", GX_RASTER_TYPE},
    // Geometries of GeoPackages.
    {"point", GX_BLOB_TYPE},
    {"linestring", GX_BLOB_TYPE},
    {"polygon", GX_BLOB_TYPE},
    {"multi", GX_BLOB_TYPE},
    {"circularstring", GX_BLOB_TYPE},
    {"compoundcurve", GX_BLOB_TYPE},
    {"curve", GX_BLOB_TYPE},
    {"surface", GX_BLOB_TYPE},
};

// Else SQLite itself looks for these anywhere, in this order: "UNSIGNED BIG INT", "LONGBLOB". All
// its whole numbers have 64 bits.
constexpr Name kParts[] = {{"int", GX_INT64_TYPE},    {"char", GX_STRING_TYPE},
                           {"clob", GX_STRING_TYPE},  {"text", GX_STRING_TYPE},
                           {"blob", GX_BLOB_TYPE},    {"real", GX_FLOAT64_TYPE},
                           {"floa", GX_FLOAT64_TYPE}, {"doub", GX_FLOAT64_TYPE}};

// What stands behind the first "(" or ",", or 0.
template <class T>
T number_behind(char sign, std::string_view declaration) {
  // For "numeric real(10, 2)" this gives 10 behind "(" and 2 behind ",". A sign that is missing
  // gives 0, as does a word in place of the number, as in "varchar(max)".
  const size_t place = declaration.find(sign);
  if (place == declaration.npos) return 0;
  // from_chars() takes no blanks, so they are skipped here. When nothing but blanks follows,
  // find_first_not_of() gives npos, which min() brings back to the end of the text.
  const size_t start = std::min(declaration.find_first_not_of(' ', place + 1), declaration.size());
  T number = 0;
  // A minus is read, too, which "realdate(-1)" needs. On failure or overflow `number` keeps its 0.
  std::from_chars(declaration.data() + start, declaration.data() + declaration.size(), number);
  return number;
}

// Columns of SQLite hold what they are given. What is no number must not pass for 0, nor a part of
// a number for all of it.
bool is_whole_number(sqlite3_value* cell, int type) {
  // Texts and blobs are refused even when they consist of digits; only what SQLite holds as a
  // number counts.
  if (type == SQLITE_INTEGER) return true;
  if (type != SQLITE_FLOAT) return false;
  // An infinity equals its own floor, so it is the range that keeps it out. -2^63 still fits into
  // 64 bits, 2^63 does not.
  const double value = sqlite3_value_double(cell);
  // SQLite cuts larger ones.
  return value == std::floor(value) && value >= -0x1p63 && value < 0x1p63;
}
bool is_number_type(int type) {
  return type == SQLITE_INTEGER || type == SQLITE_FLOAT;
}

// Takes a whole number into the narrower T, or refuses it: nothing is cut to fit.
template <class T>
int32_t take_integer(sqlite3_value* cell, int type, void* place) {
  if (!is_whole_number(cell, type)) return GXE_INVALID_COLUMN_VALUE;
  const int64_t value = sqlite3_value_int64(cell);
  // Going there and back shows a loss: 70000 becomes 4464 as int16_t, which differs from the
  // value, so it is an overflow.
  const T number = static_cast<T>(value);
  if (number != value) return GXE_OVERFLOW_32BIT;
  memcpy(place, &number, sizeof number);
  return GXE_SUCCESS;
}

// Takes any number into a float or double. A float may be rounded; for a double, a whole number
// must come out exactly.
template <class T>
int32_t take_real(sqlite3_value* cell, int type, void* place) {
  if (!is_number_type(type)) return GXE_INVALID_COLUMN_VALUE;
  const double value = sqlite3_value_double(cell);
  const T number = static_cast<T>(value);
  // 1e39 is finite as a double and infinite as a float, so it is refused. An infinity that the
  // cell itself holds passes.
  if (std::isinf(number) && !std::isinf(value)) return GXE_INVALID_COLUMN_VALUE;
  // The sum of large whole numbers may have more digits than a double: it would be another one.
  const bool is_rounded =
      type == SQLITE_INTEGER && std::is_same_v<T, double> &&
      (value >= 0x1p63 || static_cast<int64_t>(value) != sqlite3_value_int64(cell));
  // 9007199254740993, which is 2^53 + 1, would arrive as 9007199254740992. The comparison with
  // 2^63 has to come first: the largest int64_t rounds up to just that, and casting it back would
  // be undefined.
  if (is_rounded) return GXE_INVALID_COLUMN_VALUE;
  memcpy(place, &number, sizeof number);
  return GXE_SUCCESS;
}

// Numbers are Julian days, all else is read as a text. The Julian day 2451544.5 is 2000-01-01 and
// becomes the OLE date 36526. `place` is written only on success.
int32_t take_date(sqlite3_value* cell, int type, int32_t size, void* place) {
  double ole_date = 0;
  if (is_number_type(type)) {
    const double day = sqlite3_value_double(cell);
    if (!is_known(day)) return GXE_INVALID_COLUMN_VALUE;
    ole_date = ole_date_of(day, size);
  } else {  // as SQLite's own functions write dates, such as datetime('now')
    const auto day = date_in(Cell(cell).bytes(), size);
    if (!day) return GXE_INVALID_COLUMN_VALUE;
    ole_date = ole_date_of(*day, size);
  }
  memcpy(place, &ole_date, sizeof ole_date);
  return GXE_SUCCESS;
}

// A number or a date, to any address. `type` is what SQLite says of the cell.
int32_t take_number(sqlite3_value* cell, int type, const GX_COLUMN_DEF& column, void* place) {
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return take_integer<int16_t>(cell, type, place);
    case GX_INT32_TYPE:
      return take_integer<int32_t>(cell, type, place);
    case GX_INT64_TYPE:
      return take_integer<int64_t>(cell, type, place);
    case GX_FLOAT32_TYPE:
      return take_real<float>(cell, type, place);
    case GX_FLOAT64_TYPE:
      return take_real<double>(cell, type, place);
    // take_value() gets here only with GX_DATE_TYPE, but write_other_value() with whatever is
    // neither a text nor a UUID. A new type needs its own case, or it is read as a date.
    default:
      return take_date(cell, type, column.size, place);
  }
}

// What rounded_type() writes and is_rounded() recognizes. The second word also matters to SQLite,
// which derives a column's affinity from the letters in its declaration: "real" gives REAL and
// "int" gives INTEGER.
constexpr std::string_view kRoundedReal = "numeric real(", kRoundedWhole = "numeric int(";

bool begins(std::string_view declaration, std::string_view name) {
  return is_same_word(declaration.substr(0, name.size()), name);
}

// As in PostgreSQL, whole numbers that may be too long for 64 bits are texts for clients.
DeclaredType type_of_rounded(int32_t digits, int16_t behind_point) {
  // The largest int64_t has 19 digits, but not every number of 19 digits fits; 18 nines do. So
  // "numeric int(18)" is an int64 for clients, and "numeric int(19)" a text of 20 units.
  constexpr int32_t kDigitsInInt64 = 18;
  if (behind_point > 0) return {GX_FLOAT64_TYPE, digits, behind_point};
  return digits <= kDigitsInInt64 ? DeclaredType{GX_INT64_TYPE, digits}
                                  : DeclaredType{GX_STRING_TYPE, digits + 1};  // and the sign
}

// 0 for a declaration that has none of the names.
int32_t named_type(std::string_view declaration) {
  const auto is_at = [&](size_t place, const Name& name) {
    return is_same_word(declaration.substr(place, name.word.size()), name.word);
  };
  // These must begin the declaration and are tried before the parts: "xmltext" is XML, not a text.
  for (const Name& name : kNames)
    if (is_at(0, name)) return name.type;
  // The outer loop runs over the parts, so their order decides and not their place: "mytextint" is
  // a whole number, though "text" comes first in it. Place 0 is left to the names above.
  for (const Name& part : kParts)
    for (size_t place = 1; place < declaration.size(); ++place)
      if (is_at(place, part)) return part.type;
  return 0;
}

}  // namespace

// A plain "numeric(10, 2)" is none of these: type_of() then finds it among the names, as a double.
bool is_rounded(std::string_view declaration) {
  return begins(declaration, kRoundedReal) || begins(declaration, kRoundedWhole);
}

// Holds for the rounded declarations as well, since both begin with "numeric".
bool is_numeric(std::string_view declaration) {
  return begins(declaration, "numeric") || begins(declaration, "decimal");
}

// Turns "numeric(10, 2)" into "numeric real(10, 2)" and "decimal(5)" into "numeric int(5)". An
// empty result means that there is nothing to replace the type with.
std::string rounded_type(std::string_view type) {
  Tokens word(type);
  const bool is_short = word.is("dec"),
             is_it = is_short || word.is("numeric") || word.is("decimal");
  word.next();
  // Only a bracket or the end may follow the name. So "numeric real(10, 2)", which has been
  // through here already, gives an empty result.
  if (!is_it || (word && *word != "(")) return "";
  const auto digits = number_behind<int32_t>('(', type);
  const auto behind_point = number_behind<int16_t>(',', type);
  if (behind_point < 0) return "";
  // "dec" alone becomes "numeric", because the tables of names don't have it and type_of() would
  // make it a text. The longer names are known there.
  if (digits <= 0) return is_short ? "numeric" : "";
  return behind_point ? std::string(kRoundedReal) + std::to_string(digits) + ", " +
                            std::to_string(behind_point) + ")"
                      : std::string(kRoundedWhole) + std::to_string(digits) + ")";
}

// Rounded declarations have to be looked at first: they begin with "numeric", which would make
// each of them a double.
DeclaredType type_of(std::string_view declaration) {
  if (is_rounded(declaration))
    return type_of_rounded(number_behind<int32_t>('(', declaration),
                           number_behind<int16_t>(',', declaration));
  const int32_t type = named_type(declaration);
  if (!type) return {GX_STRING_TYPE, kLongestText};
  int32_t size = number_behind<int32_t>('(', declaration);
  // Only texts get a size in place of a missing one. Other types keep 0, and dates a negative
  // size, which tells a date alone or a time alone.
  if (is_text(type) && size < 1) size = kLongestText;
  // The size of a UUID is fixed, whatever stands in the brackets.
  return {type, type == GX_UUID_TYPE ? kUuidLength : size,
          number_behind<int16_t>(',', declaration)};
}

// type_of() takes "datetime" or "string" for a text just as it takes an unknown word. Here the two
// cases differ: such a word does name a type.
bool tells_type(std::string_view declaration) {
  constexpr std::string_view kOfTexts[] = {"date", "time", "string"};
  return named_type(declaration) ||
         std::ranges::any_of(kOfTexts, [&](auto name) { return begins(declaration, name); });
}

// Follows SQLite's rule for TEXT affinity, under which a column turns numbers into texts. "int"
// anywhere in the declaration comes before that and gives INTEGER, hence the exception.
bool makes_texts(std::string_view declaration) {
  constexpr std::string_view kOfTexts[] = {"char", "clob", "text"};
  const auto says = [&](std::string_view word) { return has_letters_of(declaration, word); };
  return std::ranges::any_of(kOfTexts, says) && !says("int");
}

// Passes blobs, to which "geometry", "point" and their like belong, and declarations in which no
// name is found.
bool can_be_shapes(std::string_view declaration) {
  const int32_t type = named_type(declaration);
  return !type || type == GX_BLOB_TYPE;
}

// Writes names that named_type() finds again, so that type_of() gives the same type for the table
// later.
std::string declaration_of(const GX_COLUMN_DEF& column) {
  const auto sized = [&](const char* name) {
    // Digits behind the point appear only along with a size, in the form that number_behind()
    // reads: size 10 with 2 digits makes "double(10, 2)". Without a positive size the name stands
    // alone.
    const std::string digits =
        column.decimal_digits > 0 ? ", " + std::to_string(column.decimal_digits) : "";
    return column.size > 0 ? name + ("(" + std::to_string(column.size) + digits + ")")
                           : std::string(name);
  };
  switch (column.kob_type) {
    case GX_INT16_TYPE:
      return sized("int16");
    case GX_INT32_TYPE:
      return sized("int32");
    case GX_INT64_TYPE:
      return sized("int64");
    case GX_FLOAT32_TYPE:
      return sized("float32");
    case GX_FLOAT64_TYPE:
      return sized("double");
    case GX_DATE_TYPE:
      // With a size that tells a date alone or a time alone, as clients know them.
      return column.size < 0 ? "realdate(" + std::to_string(column.size) + ")" : "realdate";
    case GX_UUID_TYPE:
      // The collation is a constraint of its own and no part of the declared type, so held_uuid()
      // can compare a declaration with kUuids alone.
      return std::string(kUuids) + " COLLATE NOCASE";
    case GX_STRING_TYPE:
      return sized("varchar");
    case GX_NSTRING_TYPE:
      return sized("nvarchar");
    case GX_BLOB_TYPE:
      return "blob";
    case GX_CLOB_TYPE:
      return "clob";
    case GX_NCLOB_TYPE:
      return "nclob";
    case GX_TIMESTAMP_TZ:
      return "timestamptz";
    case GX_XML_TYPE:
      return "xmltext";  // with "text" in it SQLite lets texts be texts
    default:
      // The layer that is made of it later tells more.
      return column.kob_type >= GX_POINT_TYPE && column.kob_type <= GX_GEOMETRY_TYPE ? "geometry"
                                                                                     : "";
  }
}

// Called for value after value, with the last result as `type`: 1 gives int32, 3000000000 then
// int64, 1.5 then double, and 'x' a text, which it stays. A NULL changes nothing.
int32_t common_type(int32_t type, Cell value) {
  constexpr int32_t kNumbers[] = {GX_INT32_TYPE, GX_INT64_TYPE, GX_FLOAT64_TYPE};
  int32_t found = GX_STRING_TYPE;
  switch (value.type()) {
    case SQLITE_NULL:
      return type;
    case SQLITE_INTEGER: {
      const int64_t number = value.number();
      found = number == static_cast<int32_t>(number) ? GX_INT32_TYPE : GX_INT64_TYPE;
      break;
    }
    case SQLITE_FLOAT:
      found = GX_FLOAT64_TYPE;
      break;
    case SQLITE_BLOB:
      found = GX_BLOB_TYPE;
  }
  // Equal types must leave here. Two blobs would else become a text below, since neither is among
  // the numbers.
  if (!type || type == found) return found;
  // The place in kNumbers is the rank. A type that isn't there is found at the end, which is
  // greater than every number, so a blob beside a number becomes a text.
  const auto* first = std::ranges::find(kNumbers, type);
  const auto* second = std::ranges::find(kNumbers, found);
  const auto* greater = std::max(first, second);
  return greater == std::end(kNumbers) ? GX_STRING_TYPE : *greater;
}

// `length` counts bytes, of which a unit has two. SQLITE_STATIC means that SQLite keeps no copy
// and reads the caller's memory when the statement runs.
void bind_text(Statement& statement, int place, const void* text, int32_t length) {
  char16_t first = 0;
  if (length >= 2) memcpy(&first, text, sizeof first);
  // SQLite would take it for a byte order mark, which belongs to no text.
  if (first == 0xfeff || first == 0xfffe)
    statement.bind(place, std::u16string_view(static_cast<const char16_t*>(text), length / 2));
  else
    statement.has_bound(sqlite3_bind_text16(statement.get(), place, text, length, SQLITE_STATIC));
}

namespace {

// A document in UTF-8 is a text, for SQL to work with; one in another character set is a blob.
void bind_document(Statement& statement, int place, const GX_XMLDOC& document) {
  // The conversion gets no room on purpose: for sound UTF-8 it then says that the buffer is too
  // small, for other bytes something else. An empty document needs no room and so is tested
  // beforehand. A zero byte within makes a blob of it, as in UTF-16.
  int32_t units = 0;
  const bool is_text = document.length == 0 ||
                       (GXS_wstrfromUTF8(nullptr, 0, document.text, document.length, &units) ==
                            GXE_BUFFER_TOO_SMALL &&
                        !memchr(document.text, 0, static_cast<size_t>(document.length)));
  // SQLite binds NULL for a null pointer. An empty document shall be an empty text instead.
  const char* bytes = document.length ? document.text : "";
  if (is_text)
    statement.has_bound(
        sqlite3_bind_text(statement.get(), place, bytes, document.length, SQLITE_STATIC));
  else
    statement.lend_bytes(place, {bytes, static_cast<size_t>(document.length)});
}

int32_t take_document(sqlite3_value* cell, GX_XMLDOC* document) {
  const bool is_blob = sqlite3_value_type(cell) == SQLITE_BLOB;
  // A blob is taken byte for byte, as its character set is not SQLite's to convert. The length is
  // asked for afterwards, since sqlite3_value_text() may convert the cell and change it.
  const void* text = is_blob ? sqlite3_value_blob(cell) : sqlite3_value_text(cell);
  return put_document(
      {static_cast<const char*>(text), static_cast<size_t>(sqlite3_value_bytes(cell))}, document);
}

}  // namespace

// Columns without a type hold numbers as such, also beside texts, where they are told as texts.
std::string changed_value(std::string_view declaration, const std::string& column,
                          const std::string& marker) {
  // With a declared type the column's affinity does this by itself.
  if (!declaration.empty() && !is_same_word(declaration, "any")) return marker;
  // If the column holds 5 and '5' is bound, the 5 stays a number; '6' is stored as a text. The
  // marker occurs three times, so it must be a numbered or named one: each plain "?" would be a
  // parameter of its own.
  return "CASE WHEN typeof(" + column + ") IN ('integer', 'real') AND typeof(" + marker +
         ") = 'text' AND CAST(" + column + " AS text) = " + marker + " THEN " + column + " ELSE " +
         marker + " END";
}

namespace {

// Texts are greater than all numbers for SQLite, so a default is a number like other dates.
struct Clock {
  // `word` is what clients are told, `sql` the expression that the table has.
  const char *word, *sql;
};
// held_default() picks entries by their index, so the order is fixed. It also stops at the first
// CURRENT_TIMESTAMP; the last entry is found only by its SQL, in told_default(). A time alone lies
// on 1899-12-30, which is day 0 of OLE dates.
constexpr Clock kClocks[] = {{"CURRENT_TIMESTAMP", "julianday('now')"},
                             {"CURRENT_DATE", "julianday('now', 'start of day')"},
                             {"CURRENT_TIME", "julianday('1899-12-30 ' || time('now'))"},
                             // of a moment with its zone, as word_default() has it
                             {"CURRENT_TIMESTAMP", "strftime('%Y-%m-%dT%H:%M:%f+00:00', 'now')"}};

}  // namespace

std::optional<std::string> held_default(std::u16string_view date, int32_t size) {
  for (const Clock& clock : kClocks) {
    if (!is_same_word(to_utf8(date), clock.word)) continue;
    // The column's size outweighs the word: CURRENT_TIMESTAMP for a column of dates alone becomes
    // the start of the day.
    const Clock& half = size == GX_SIZE_DATE_ONLY   ? kClocks[1]
                        : size == GX_SIZE_TIME_ONLY ? kClocks[2]
                                                    : clock;
    // SQLite takes an expression as a default only in brackets.
    return "(" + std::string(half.sql) + ")";
  }
  const std::optional<double> day = date_in(to_utf8(date), size);
  // A fixed date is held as the digits of its Julian day. What is no date gives nothing.
  return day ? std::optional(digits_of(*day)) : std::nullopt;
}

// The reverse of held_default(), for an expression without the brackets around it. Nothing is
// returned for SQL that is neither a clock nor a plain number.
std::optional<std::u16string> told_default(std::u16string_view sql, int32_t size) {
  const std::string text = to_utf8(sql);
  for (const Clock& clock : kClocks)
    if (text == clock.sql) return from_utf8(clock.word);
  if (text == "datetime('now')" || text == "datetime()") return from_utf8(kClocks[0].word);
  if (text == "date('now')" || text == "date()") return from_utf8(kClocks[1].word);
  double julian_day = 0;
  const auto read = std::from_chars(text.data(), text.data() + text.size(), julian_day);
  // The number must be the whole text: "2451545 + 1" stops early and is left alone.
  if (read.ec != std::errc() || read.ptr != text.data() + text.size() || !is_known(julian_day))
    return std::nullopt;
  GX_TM date{};
  int32_t milliseconds = 0;
  // 2451545.25 is told as "2000-01-01 18:00:00", since Julian days begin at noon. With a size for
  // one half only the day or only the time is told.
  GXS_TmFromOleDate(ole_date_of(julian_day, size), &milliseconds, &date);
  char day[40], time[40], part[8] = "";
  snprintf(day, sizeof day, "%04d-%02d-%02d", date.tm_year + 1900, date.tm_mon + 1, date.tm_mday);
  if (milliseconds) snprintf(part, sizeof part, ".%03d", milliseconds);
  snprintf(time, sizeof time, "%02d:%02d:%02d%s", date.tm_hour, date.tm_min, date.tm_sec, part);
  return from_utf8(size == GX_SIZE_DATE_ONLY   ? std::string(day)
                   : size == GX_SIZE_TIME_ONLY ? std::string(time)
                                               : std::string(day) + " " + time);
}

std::u16string held_uuid(std::u16string_view uuid, std::string_view declaration) {
  return is_same_word(declaration, kUuids) ? in_capitals(uuid) : std::u16string(uuid);
}

// As for a value that stands in the text.
static int32_t refuse(Statement& statement, int32_t status, const std::string& why) {
  // Notes the reason among the statement's results and hands the status back, so that callers can
  // return both in one line.
  statement.results().note(Failure{kWrongSql, from_utf8(why)});
  return status;
}

// Between dates a text is one, too, and between UUIDs.
static int32_t bind_date(Statement& statement, const DateMarker& marker, const WChar* value) {
  // Reads a text by what the marker stands beside: a UUID, a moment that is stored, or a date or
  // moment to compare. What can't be read is refused with its reason.
  const std::string text = to_utf8(value);
  if (marker.kob_type == GX_UUID_TYPE) {
    const std::string uuid = uuid_in(text);
    if (uuid.empty()) return refuse(statement, GXE_INVALID_COLUMN_VALUE, why_no_uuid(text));
    statement.bind(marker.place, std::string_view(uuid));
    return GXE_SUCCESS;
  }
  // Only a moment that is written is held as a text. One that is compared goes on to moment_in()
  // below.
  if (marker.kob_type == GX_TIMESTAMP_TZ && marker.is_written) {
    const std::optional<std::u16string> moment = held_moment(text, marker.size);
    if (!moment) return refuse(statement, GXE_INVALID_DATE, why_no_date(text));
    statement.bind(marker.place, std::u16string_view(*moment));
    return GXE_SUCCESS;
  }
  const auto date =
      marker.kob_type == GX_TIMESTAMP_TZ ? moment_in(text) : new_date_in(text, marker.size);
  if (!date) return refuse(statement, GXE_INVALID_DATE, why_no_date(text));
  statement.bind(marker.place, *date);
  return GXE_SUCCESS;
}

// Why a text can't be bound to a marker that stands beside numbers; empty where it can.
static std::string why_no_number(const Statement& statement, int place, const WChar* value) {
  // Most places have no marker for numbers. `why` is then empty, which also guards the access to
  // marker->unless.
  const NumberMarker* const marker = statement.number_at(place);
  const std::string why = marker ? why_no_number(to_utf8(value), *marker) : "";
  // Whether there are texts is asked only once the text has turned out to be no number and the
  // marker names an exception.
  const bool has_texts =
      !why.empty() && !marker->unless.empty() && statement.has_texts(marker->unless);
  return has_texts ? "" : why;
}

// As PostgreSQL writes it.
static std::string text_of_number(int32_t type, const void* value) {
  switch (type) {
    case GX_INT16_TYPE:
      return std::to_string(value_at<int16_t>(value));
    case GX_INT32_TYPE:
      return std::to_string(value_at<int32_t>(value));
    case GX_INT64_TYPE:
      return std::to_string(value_at<int64_t>(value));
    case GX_FLOAT32_TYPE:
      return digits_of(value_at<float>(value));
    default:
      // Only doubles are left, as the caller has asked holds_numbers() before.
      return digits_of(value_at<double>(value));
  }
}

// Can a value of one type be written where a column has another? Texts are read.
static bool may_be_written(int32_t type, const DateMarker& column) {
  // Texts pass here because bind_date() reads them later and refuses those that don't fit. Dates
  // and moments may stand for each other, but a UUID only for a UUID.
  if (type == GX_STRING_TYPE || type == GX_NSTRING_TYPE) return true;
  return column.kob_type == GX_UUID_TYPE ? type == GX_UUID_TYPE
                                         : type == GX_DATE_TYPE || type == GX_TIMESTAMP_TZ;
}

int32_t bind_value(Statement& statement, int place, const GX_COLUMN_DEF& column, const void* value,
                   std::string_view declaration) {
  // With a declaration the column is known from that. Without one, the marker's surroundings in
  // the SQL tell what it takes.
  const DateMarker* const to = declaration.empty() ? statement.date_at(place) : nullptr;
  const bool is_number = to && holds_numbers(to->kob_type);
  if (is_number || is_rounded(declaration)) {
    const NumberType numbers =
        is_number ? NumberType{to->kob_type, to->size, to->behind_point} : numbers_in(declaration);
    return bind_new_number(statement, place, numbers, column.kob_type, value)
               ? GXE_SUCCESS
               : GXE_INVALID_COLUMN_VALUE;
  }
  // Concerns only values that are stored. In a comparison a value of another type goes on.
  if (to && to->is_written && !may_be_written(column.kob_type, *to))
    return refuse(statement, GXE_INVALID_COLUMN_VALUE,
                  to->kob_type == GX_UUID_TYPE
                      ? "a value that is no UUID is bound where the column takes UUIDs"
                      : "a value that is no date is bound where the column takes dates");
  // For SQLite a number is less than any text, so without an affinity to help, 5 never equals '5'.
  // Among texts it is therefore bound as its digits.
  const DateMarker* const among_texts = statement.text_at(place);
  if (among_texts && !among_texts->takes_numbers && holds_numbers(column.kob_type)) {
    statement.bind(place, std::string_view(text_of_number(column.kob_type, value)));
    return GXE_SUCCESS;
  }
  if (bind_number(statement, place, column.kob_type, value)) return GXE_SUCCESS;
  // Numbers are bound by now. A text beside numbers is checked here, before the switch binds it as
  // it is.
  if (is_text(column.kob_type) || column.kob_type == GX_UUID_TYPE)
    if (const std::string why = why_no_number(statement, place, static_cast<const WChar*>(value));
        !why.empty())
      return refuse(statement, GXE_INVALID_COLUMN_VALUE, why);
  switch (column.kob_type) {
    case GX_DATE_TYPE: {
      const DateMarker* date = statement.date_at(place);
      // "day >= ?" with the present moment finds today's rows, as in PostgreSQL.
      const bool has_size = date && !date->is_chosen && (date->is_written || date->size);
      const bool is_day = column.size == GX_SIZE_DATE_ONLY;  // as the program says
      // The size from the marker goes before the program's. The program's counts when the marker
      // has none to give, and when a date alone meets a column without a size: it then stays a
      // date alone.
      const int32_t size = !has_size || (is_day && !date->size) ? column.size : date->size;
      const double day = held_day(value_at<double>(value), size);
      if (!is_known(day)) return GXE_INVALID_DATE;
      if (date && date->is_written && date->kob_type == GX_TIMESTAMP_TZ)
        return bind_date(statement, *date, from_utf8(text_of_date(day, 0)).c_str());
      // Beside texts the day becomes a text as well, or it would be less than all of them.
      if (const DateMarker* text = statement.text_at(place))
        statement.bind(place, text->size ? text_of_date(day, text->size) : short_text_of(day));
      else
        statement.bind(place, day);
      break;
    }
    case GX_UUID_TYPE:
      if (const DateMarker* uuid = statement.date_at(place); uuid && declaration.empty())
        return bind_date(statement, *uuid, static_cast<const WChar*>(value));
      statement.bind(place, held_uuid(static_cast<const WChar*>(value), declaration));
      break;
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      if (const DateMarker* date = statement.date_at(place))
        return bind_date(statement, *date, static_cast<const WChar*>(value));
      // The length is counted up to the terminating zero, in units, and doubled for bytes.
      bind_text(statement, place, value,
                static_cast<int32_t>(2 * GXS_wstrlen(static_cast<const WChar*>(value))));
      break;
    case GX_TIMESTAMP_TZ: {
      // With its offset, which a number could not hold; SQLite's own functions take such texts.
      WChar text[41];
      const auto moment = value_at<GX_DBTIMESTAMPTZINFO>(value);
      if (GXS_timestamptz_to_ISO8601_date(&moment, text) <= 0) return GXE_INVALID_DATE;
      const DateMarker* date = statement.date_at(place);
      // The moment is bound as its time in UTC: 2000-01-01T01:00+02:00 becomes 1999-12-31 23:00,
      // so even the day may be another one.
      if (date && date->kob_type == GX_DATE_TYPE) {  // which has no zone
        double utc = 0;
        GXS_timestamptz_to_UTC(&moment, &utc);
        statement.bind(place, held_day(utc, date->size));
        break;
      }
      // The text keeps its offset only where it is stored and the column isn't one in UTC. Beside
      // a marker all other moments go through bind_date().
      const bool keeps_zone =
          date && date->kob_type == GX_TIMESTAMP_TZ && date->is_written && date->size != kInUtc;
      if (date && !keeps_zone) return bind_date(statement, *date, text);
      if (is_same_word(declaration, kMomentsInUtc)) {
        const auto in_utc = held_moment(to_utf8(text), kInUtc);
        if (!in_utc) return GXE_INVALID_DATE;
        statement.bind(place, std::u16string_view(*in_utc));
        break;
      }
      statement.bind(place, std::u16string_view(text));
      break;
    }
    case GX_XML_TYPE:
      bind_document(statement, place, *static_cast<const GX_XMLDOC*>(value));
      break;
    case GX_BLOB_TYPE:
      statement.lend_bytes(place, bytes_of(*static_cast<const GX_BLOB_INFO*>(value)));
      break;
    default:
      // Large texts end here, too: there is no case for GX_CLOB_TYPE or GX_NCLOB_TYPE.
      return GXE_INVALID_COLUMN_TYPE;
  }
  return GXE_SUCCESS;
}

namespace {

// A text, or a Julian day, as SQLite's own functions have moments. That is in UTC.
int32_t take_moment(sqlite3_value* cell, int type, GX_DBTIMESTAMPTZINFO* moment) {
  if (type == SQLITE_INTEGER || type == SQLITE_FLOAT) {
    *moment = {"TtZ", 0, 0, 0};
    // A failure of take_date() is passed on as it is. A day that it did take must also be valid as
    // a timestamp, or the cell is refused.
    const int32_t status = take_date(cell, type, 0, &moment->timestamp);
    return status || GXS_timestamptz_is_valid(moment) ? status : int32_t{GXE_INVALID_COLUMN_VALUE};
  }
  // The cell is not NULL here, as take_value() has dealt with that, so a null pointer means that
  // memory ran out.
  const auto* text = static_cast<const WChar*>(sqlite3_value_text16(cell));
  return text ? read_moment(text, moment) : int32_t{GXE_OUT_OF_MEMORY};
}

// Clients have texts up to the first zero: they would get a piece, and might write that back. Some
// programs store the zeros behind a text along with it.
bool is_binary(sqlite3_value* cell) {
  const std::string_view bytes = Cell(cell).bytes();
  const size_t zero = bytes.find('\0');
  // In a blob any zero counts. In a text "ab" with two zeros behind it passes, while a zero
  // between "ab" and "c" makes it binary.
  return zero != bytes.npos && (sqlite3_value_type(cell) == SQLITE_BLOB ||
                                bytes.find_first_not_of('\0', zero) != bytes.npos);
}

int32_t take_text(sqlite3_value* cell, int column, GX_STREAM_ROW* row) {
  if (is_binary(cell)) return GXE_INVALID_COLUMN_VALUE;
  const unsigned char* bytes = sqlite3_value_text(cell);
  // Must follow sqlite3_value_text(), so that it counts the bytes of the UTF-8 that this returned.
  const int length = sqlite3_value_bytes(cell);
  if (!bytes) return GXE_OUT_OF_MEMORY;
  const int32_t status = put_text(bytes, static_cast<size_t>(length), column, row);
  // In the case that is left the value points into SQLite's memory instead of the row's buffer. It
  // is good only until the statement steps on or is reset.
  if (status != GXE_CODEPAGE_CONVERSION) return status;
  // Bytes that are no UTF-8. All else SQLite must not convert: it knows no U+FFFE and U+FFFF.
  row->values[column] = const_cast<void*>(sqlite3_value_text16(cell));
  return row->values[column] ? GXE_SUCCESS : GXE_OUT_OF_MEMORY;
}

}  // namespace

int32_t take_value(Cell value, int column, GX_STREAM_ROW* row) {
  sqlite3_value* const cell = value.get();
  const GX_COLUMN_DEF& definition = row->columns[column];
  const int type = sqlite3_value_type(cell);
  if (type == SQLITE_NULL) {
    row->indicators[column] = GX_VALUE_NULL;
    return GXE_SUCCESS;
  }
  // Set before the value is taken, so after a failure the column still says that it is present:
  // the status is what counts.
  row->indicators[column] = GX_VALUE_PRESENT;
  void* buffer = row->buffers[column];
  // The functions below fill this buffer; take_text() may put another pointer in its place.
  row->values[column] = buffer;
  switch (definition.kob_type) {
    case GX_INT16_TYPE:
    case GX_INT32_TYPE:
    case GX_INT64_TYPE:
    case GX_FLOAT32_TYPE:
    case GX_FLOAT64_TYPE:
    case GX_DATE_TYPE:
      return take_number(cell, type, definition, buffer);
    case GX_UUID_TYPE:  // which travels in a fixed number of bytes
      if (sqlite3_value_bytes(cell) > definition.size) return GXE_INVALID_COLUMN_VALUE;
      [[fallthrough]];
    case GX_STRING_TYPE:
    case GX_NSTRING_TYPE:
      return take_text(cell, column, row);
    case GX_TIMESTAMP_TZ:
      return take_moment(cell, type, static_cast<GX_DBTIMESTAMPTZINFO*>(buffer));
    case GX_XML_TYPE:
      return take_document(cell, static_cast<GX_XMLDOC*>(buffer));
    default:
      return GXE_SUCCESS;  // a large object, which follows the row
  }
}

namespace {

// Three answers: kUnfitValue for a cell that can't be sent, 0 for one that has to be taken, else
// the indicator. Without memory it is 0, and take_text() then reports that.
uint16_t write_text(sqlite3_value* cell, RowWriter& out) {
  if (is_binary(cell)) return kUnfitValue;
  const unsigned char* bytes = sqlite3_value_text(cell);
  return bytes ? put_text(bytes, static_cast<size_t>(sqlite3_value_bytes(cell)), out) : 0;
}

uint16_t write_uuid(sqlite3_value* cell, const GX_COLUMN_DEF& column, RowWriter& out) {
  const unsigned char* text = sqlite3_value_text(cell);
  const int length = sqlite3_value_bytes(cell);
  // The same limit as in take_value(), so that both ways refuse the same cells.
  if (length > column.size) return kUnfitValue;
  return text ? put_uuid(text, static_cast<size_t>(length), out) : 0;
}

}  // namespace

// Has no case for NULL, which must be dealt with before: take_integer() and take_real() would
// refuse it as no number.
uint16_t write_other_value(Cell value, const GX_COLUMN_DEF& column, RowWriter& out) {
  sqlite3_value* const cell = value.get();
  if (is_text(column.kob_type)) return write_text(cell, out);
  if (column.kob_type == GX_UUID_TYPE) return write_uuid(cell, column, out);
  // Eight bytes are the most that take_number() writes, so one test does for all types, also for
  // those of two or four bytes.
  if (out.left() < sizeof(double)) return 0;
  // The value goes straight into the block, at whatever address that has. It counts only with
  // add(), so one that is refused leaves no gap.
  if (take_number(cell, value.type(), column, out.at())) return kUnfitValue;
  out.add(fixed_size(column.kob_type));
  return GX_VALUE_PRESENT;
}

std::u16string whole_text(Cell cell) {
  const auto* start = reinterpret_cast<const char*>(sqlite3_value_text(cell.get()));
  const int length = sqlite3_value_bytes(cell.get());
  if (!start) return {};
  // UTF-8 never has fewer bytes than UTF-16 has units: "é" is two bytes and one unit, a character
  // of four bytes two units. So `length` is room enough, with one more for a terminating zero.
  std::u16string text(static_cast<size_t>(length) + 1, u'\0');
  int32_t units = 0;
  if (GXS_wstrfromUTF8(text.data(), length + 1, start, length, &units))
    return std::u16string(cell.units());  // bytes that are no UTF-8
  text.resize(static_cast<size_t>(units));
  return text;
}

}  // namespace kob::store
