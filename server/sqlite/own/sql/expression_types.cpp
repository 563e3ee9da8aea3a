#include "own/sql/expression_types.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <set>
#include <utility>

#include "base/protocol/row_values.h"
#include "kob/layer_attributes.h"
#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/decimal_number.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/searched_table.h"
#include "own/sql/column_owners.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/standard_forms.h"
#include "own/tables/table_definition.h"
#include "own/tables/view_expressions.h"
#include "own/tables/whole_numbers.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/text_values.h"
#include "server/store/database/texts.h"
#include "server/store/tables/registered_ids.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

constexpr DeclaredType kNothing{0, 0};
constexpr DeclaredType kAnyText{GX_STRING_TYPE, 65535};  // SQLite cuts none
constexpr DeclaredType kDay{GX_DATE_TYPE, GX_SIZE_DATE_ONLY}, kZonedMoment{GX_TIMESTAMP_TZ, 0};
// No text has decimal digits: so these go wherever the type goes.
constexpr int16_t kMeansDay = -1, kMeansMoment = -2, kMeansDate = -3;
// Nor has a UUID: all are held as they were given, or some.
constexpr int16_t kAllAreGiven = -4, kSomeAreGiven = -5;
// The same of columns that hold texts, as clients have them, too.
constexpr int16_t kHoldsDay = -6, kHoldsDate = -7;
// Nor have fractions: these come from EXTRACT.
constexpr int16_t kIsPartOfDate = -8;
// "ends - begins", and what is computed of it: so many days.
constexpr int16_t kIsDays = -9;
// What a text is for SQLite where it counts with it.
constexpr int16_t kIsOfText = -10;
// "coalesce(?, 1)": a whole number, unless somebody binds a fraction.
constexpr int16_t kMayBeFraction = -11;
// "numeric" with its digits behind the point: -1002 for two of them, and -1999 for who knows how
// many. What others have declared with digits may have more: there they are a mere description.
constexpr int16_t kIsNumeric = -1000, kAnyDigits = 999, kIsNumericOfOthers = -2000;
constexpr DeclaredType text_of_date(int16_t meaning) {
  return {GX_STRING_TYPE, 65535, meaning};
}

// --- Types that meet ----------------------------------------------------------------------------

// 0 for what is no number.
int rank_of(int32_t type) {
  constexpr int32_t kNumbers[] = {GX_INT16_TYPE, GX_INT32_TYPE, GX_INT64_TYPE, GX_FLOAT32_TYPE,
                                  GX_FLOAT64_TYPE};
  const auto* found = std::ranges::find(kNumbers, type);
  return found == std::end(kNumbers) ? 0 : static_cast<int>(found - kNumbers) + 1;
}

DeclaredType numeric_with(int digits) {
  return {GX_FLOAT64_TYPE, 0, static_cast<int16_t>(kIsNumeric - std::min<int>(digits, kAnyDigits))};
}
bool may_be_fraction(const DeclaredType& type) {
  return holds_whole_numbers(type.kob_type) && type.decimal_digits == kMayBeFraction;
}
int digits_behind(const DeclaredType& type) {
  if (!is_numeric(type))
    return holds_whole_numbers(type.kob_type) && !may_be_fraction(type) ? 0 : kAnyDigits;
  return std::min<int>(kIsNumeric - type.decimal_digits, kAnyDigits);
}

// What a number that is computed of two others means, as far as that matters.
int16_t meaning_of(DeclaredType a, DeclaredType b) {
  // Whole numbers become what they meet.
  const auto are = [&](auto is) {
    return (is(a) || is(b)) && (is(a) || holds_whole_numbers(a.kob_type)) &&
           (is(b) || holds_whole_numbers(b.kob_type));
  };
  return is_part_of_date(a) || is_part_of_date(b)       ? kIsPartOfDate
         : is_number_of_days(a) || is_number_of_days(b) ? kIsDays
         : are([](const auto& type) { return is_numeric(type); })
             ? numeric_with(std::max(digits_behind(a), digits_behind(b))).decimal_digits
         : are([](const auto& type) { return is_number_of_text(type); }) ? kIsOfText
         : are(may_be_fraction)                                          ? kMayBeFraction
                                                                         : int16_t{0};
}

// What is computed of it may have more digits before the point.
DeclaredType any_numeric(DeclaredType type) {
  return is_numeric(type) ? numeric_with(digits_behind(type)) : type;
}

// Of a column or a CAST. What is too long for 64 bits is a text for clients alone.
DeclaredType counted_type(DeclaredType type, std::string_view declaration) {
  if (!is_numeric(declaration)) return type;
  if (has_letters(type.kob_type)) return {GX_INT64_TYPE, type.size - 1, kIsNumeric};
  const int behind_point = std::max<int>(type.decimal_digits, 0);
  const int16_t meaning = is_rounded(declaration) ? kIsNumeric : kIsNumericOfOthers;
  return {type.kob_type, type.size, static_cast<int16_t>(meaning - behind_point)};
}
DeclaredType told_numeric(DeclaredType type) {
  if (type.kob_type == GX_INT64_TYPE)
    return type_of(rounded_type("numeric(" + std::to_string(type.size) + ")"));
  const int16_t meaning =
      type.decimal_digits <= kIsNumericOfOthers ? kIsNumericOfOthers : kIsNumeric;
  const int digits = type.size ? meaning - type.decimal_digits : 0;
  return {type.kob_type, type.size, static_cast<int16_t>(digits)};
}

// With room for all that it may be.
DeclaredType roomy(int32_t type) {
  return {type, has_letters(type) ? kAnyText.size : type == GX_UUID_TYPE ? kUuidLength : 0};
}

// What holds the values of both as well as they do. A "float4" has few digits: PostgreSQL counts
// with doubles where it meets other numbers, but of several values that may come it makes reals.
enum class Meeting { kChosen, kCounted };
DeclaredType common(DeclaredType a, DeclaredType b, Meeting how = Meeting::kChosen) {
  if (!a.kob_type || !b.kob_type) return a.kob_type ? a : b;
  if (is_numeric(a) && a == b) return a;
  a = any_numeric(a), b = any_numeric(b);
  if (a.kob_type == b.kob_type) {
    if (a.kob_type == GX_UUID_TYPE)
      return {a.kob_type, std::max(a.size, b.size),
              a.decimal_digits == b.decimal_digits ? a.decimal_digits : kSomeAreGiven};
    if (has_letters(a.kob_type)) {
      const bool are_dates = is_text_of_date(a) && is_text_of_date(b);
      const int16_t meaning = a.decimal_digits == b.decimal_digits ? a.decimal_digits
                              : are_dates                          ? kMeansDate
                                                                   : int16_t{0};
      return {a.kob_type, std::max(a.size, b.size), meaning};
    }
    if (const int16_t meaning = meaning_of(a, b)) return {a.kob_type, 0, meaning};
    return a.size == b.size && a.decimal_digits == b.decimal_digits ? a
                                                                    : DeclaredType{a.kob_type, 0};
  }
  if (is_date(a.kob_type) && is_date(b.kob_type)) return kZonedMoment;
  const int first = rank_of(a.kob_type), second = rank_of(b.kob_type);
  if (!first || !second) return kAnyText;
  const bool is_short = a.kob_type == GX_FLOAT32_TYPE || b.kob_type == GX_FLOAT32_TYPE;
  const auto is_exact = [](const DeclaredType& type) {
    return holds_whole_numbers(type.kob_type) || is_numeric(type);
  };
  if (is_short && how == Meeting::kChosen && (is_exact(a) || is_exact(b)))
    return {GX_FLOAT32_TYPE, 0};
  return {is_short         ? GX_FLOAT64_TYPE
          : first > second ? a.kob_type
                           : b.kob_type,
          0, meaning_of(a, b)};
}

// SQLite counts with whatever can be taken for a number.
DeclaredType as_number(DeclaredType type) {
  if (has_letters(type.kob_type)) return {GX_FLOAT64_TYPE, 0, kIsOfText};
  type = any_numeric(type);
  return {!type.kob_type || rank_of(type.kob_type) ? type.kob_type : GX_FLOAT64_TYPE, 0,
          meaning_of(type, type)};
}

// --- Rules --------------------------------------------------------------------------------------

enum class RuleWay {
  kFixed,
  kFirst,     // as its first operand or argument
  kCommon,    // what all have in common
  kNotFirst,  // ... but for the first
  kResults,   // ... that a CASE can have
  kCounted,   // the wider number of the operands
  kWhole,     // the wider whole number
  kSum,
  kFraction,  // however whole the arguments are
  kNullIf,
};
struct TypeRule {
  RuleWay way;
  int32_t type = 0;
};
struct NamedRule {
  std::string_view name;
  TypeRule rule;
};

constexpr TypeRule kInt32{RuleWay::kFixed, GX_INT32_TYPE}, kInt64{RuleWay::kFixed, GX_INT64_TYPE},
    kFloat64{RuleWay::kFixed, GX_FLOAT64_TYPE}, kText{RuleWay::kFixed, GX_STRING_TYPE},
    kBlob{RuleWay::kFixed, GX_BLOB_TYPE};

// All others give texts.
constexpr NamedRule kFunctionRules[] = {
    {"min", {RuleWay::kCommon}},
    {"max", {RuleWay::kCommon}},
    {"coalesce", {RuleWay::kCommon}},
    {"ifnull", {RuleWay::kCommon}},
    {"mod", {RuleWay::kCounted}},
    {"iif", {RuleWay::kNotFirst}},
    {"nullif", {RuleWay::kNullIf}},
    {"sum", {RuleWay::kSum}},
    {"abs", {RuleWay::kFirst}},
    {"lag", {RuleWay::kFirst}},
    {"lead", {RuleWay::kFirst}},
    {"first_value", {RuleWay::kFirst}},
    {"last_value", {RuleWay::kFirst}},
    {"nth_value", {RuleWay::kFirst}},
    {"likely", {RuleWay::kFirst}},
    {"unlikely", {RuleWay::kFirst}},
    {"likelihood", {RuleWay::kFirst}},
    {"count", kInt64},
    {"row_number", kInt64},
    {"rank", kInt64},
    {"dense_rank", kInt64},
    {"random", kInt64},
    {"changes", kInt64},
    {"total_changes", kInt64},
    {"last_insert_rowid", kInt64},
    {"unixepoch", kInt64},
    {"length", kInt32},
    {"instr", kInt32},
    {"unicode", kInt32},
    {"ntile", kInt32},
    {"json_array_length", kInt32},
    {"json_valid", kInt32},
    {"like", kInt32},
    {"glob", kInt32},
    {"regexp", kInt32},
    {"avg", {RuleWay::kFraction}},
    {"total", {RuleWay::kFraction}},
    {"round", {RuleWay::kFraction}},
    {"julianday", kFloat64},
    {"percent_rank", kFloat64},
    {"cume_dist", kFloat64},
    {"acos", kFloat64},
    {"acosh", kFloat64},
    {"asin", kFloat64},
    {"asinh", kFloat64},
    {"atan", kFloat64},
    {"atan2", kFloat64},
    {"atanh", kFloat64},
    {"ceil", {RuleWay::kFraction}},
    {"ceiling", {RuleWay::kFraction}},
    {"cos", kFloat64},
    {"cosh", kFloat64},
    {"degrees", kFloat64},
    {"exp", {RuleWay::kFraction}},
    {"floor", {RuleWay::kFraction}},
    {"ln", {RuleWay::kFraction}},
    {"log", kFloat64},
    {"log10", kFloat64},
    {"log2", kFloat64},
    {"pi", kFloat64},
    {"pow", {RuleWay::kFraction}},
    {"power", {RuleWay::kFraction}},
    {"radians", kFloat64},
    {"sign", {RuleWay::kFraction}},
    {"sin", kFloat64},
    {"sinh", kFloat64},
    {"sqrt", {RuleWay::kFraction}},
    {"tan", kFloat64},
    {"tanh", kFloat64},
    {"trunc", {RuleWay::kFraction}},
    {"randomblob", kBlob},
    {"zeroblob", kBlob},
    // Those of the server.
    {"kob_variance", kFloat64},
    {"kob_deviation", kFloat64},
    {"kob_meets", kInt32},
    {"kob_rounded", {RuleWay::kFirst}},
    {"kob_number", {RuleWay::kFirst}},
    {"kob_new_number", {RuleWay::kFirst}},
    {"kob_taken", kBlob},
    {"ST_IsEmpty", kInt32},
    {"ST_IsValid", kInt32},
    {"ST_MinX", kFloat64},
    {"ST_MaxX", kFloat64},
    {"ST_MinY", kFloat64},
    {"ST_MaxY", kFloat64},
    // Of SpatiaLite, as far as PostGIS has them, too.
    {"ST_Area", kFloat64},
    {"ST_Azimuth", kFloat64},
    {"ST_Distance", kFloat64},
    {"ST_Length", kFloat64},
    {"ST_M", kFloat64},
    {"ST_Perimeter", kFloat64},
    {"ST_X", kFloat64},
    {"ST_Y", kFloat64},
    {"ST_Z", kFloat64},
    {"ST_Contains", kInt32},
    {"ST_CoveredBy", kInt32},
    {"ST_Covers", kInt32},
    {"ST_Crosses", kInt32},
    {"ST_Dimension", kInt32},
    {"ST_Disjoint", kInt32},
    {"ST_Equals", kInt32},
    {"ST_Intersects", kInt32},
    {"ST_IsClosed", kInt32},
    {"ST_IsSimple", kInt32},
    {"ST_NumGeometries", kInt32},
    {"ST_NumPoints", kInt32},
    {"ST_Overlaps", kInt32},
    {"ST_SRID", kInt32},
    {"ST_Touches", kInt32},
    {"ST_Within", kInt32},
    {"AsBinary", kBlob},
    {"AsGPB", kBlob},
    {"ST_AsBinary", kBlob},
    {"ST_Boundary", kBlob},
    {"ST_Buffer", kBlob},
    {"ST_Centroid", kBlob},
    {"ST_Collect", kBlob},
    {"ST_ConvexHull", kBlob},
    {"ST_Difference", kBlob},
    {"ST_EndPoint", kBlob},
    {"ST_Envelope", kBlob},
    {"ST_ExteriorRing", kBlob},
    {"ST_GeomFromText", kBlob},
    {"ST_GeomFromWKB", kBlob},
    {"ST_GeometryN", kBlob},
    {"ST_Intersection", kBlob},
    {"ST_PointN", kBlob},
    {"ST_PointOnSurface", kBlob},
    {"ST_Simplify", kBlob},
    {"ST_StartPoint", kBlob},
    {"ST_Transform", kBlob},
    {"ST_Union", kBlob},
};

constexpr NamedRule kOperatorRules[] = {
    {"+", {RuleWay::kCounted}},
    {"-", {RuleWay::kCounted}},
    {"*", {RuleWay::kCounted}},
    {"/", {RuleWay::kCounted}},
    {"%", {RuleWay::kCounted}},
    {"COLLATE", {RuleWay::kFirst}},
    {"&", {RuleWay::kWhole}},
    {"|", {RuleWay::kWhole}},
    {"<<", {RuleWay::kWhole}},
    {">>", {RuleWay::kWhole}},
    {"~", {RuleWay::kWhole}},
    {"||", kText},
    {"->", kText},
    {"->>", kText},
};

// What GX_SHAPE_ATTRIBUTE_... names.
TypeRule rule_of_property(const SqlExpression& shape) {
  int32_t property = 0;
  if (shape.parts.size() > 1) {
    const std::string_view number = shape.parts[1].text;
    std::from_chars(number.data(), number.data() + number.size(), property);
  }
  switch (property) {
    case GX_SHAPE_ATTRIBUTE_ANNO_TEXT:
      return kText;
    case GX_SHAPE_ATTRIBUTE_NUM_POINTS:
    case GX_SHAPE_ATTRIBUTE_ENTITY:
      return kInt32;
    default:
      return kFloat64;
  }
}

TypeRule rule_of_number(std::string_view number) {
  const bool is_hex = number.size() > 1 && (number[1] == 'x' || number[1] == 'X');
  if (!is_hex && number.find_first_of(".eE") != number.npos) return kFloat64;
  int64_t value = 0;
  const char* const end = number.data() + number.size();
  const auto read = std::from_chars(number.data() + 2 * is_hex, end, value, is_hex ? 16 : 10);
  if (read.ec != std::errc()) return is_hex ? kInt64 : kFloat64;
  return value == static_cast<int32_t>(value) ? kInt32 : kInt64;
}

// Names, markers and sub-selects have none.
TypeRule rule_of(const SqlExpression& e) {
  switch (e.kind) {
    case Kind::kNumber:
      return rule_of_number(e.word);
    case Kind::kText:
      return kText;
    case Kind::kBlob:
      return kBlob;
    case Kind::kConstant:
      return is_same_word(e.word, "NULL") ? TypeRule{RuleWay::kFixed}
             : is_same_word(e.word, "TRUE") || is_same_word(e.word, "FALSE") ? kInt32
                                                                             : kText;
    case Kind::kOperator: {
      if (e.is("+") && e.parts.size() == 1) return {RuleWay::kFirst};
      const auto* found = std::ranges::find(kOperatorRules, e.word, &NamedRule::name);
      return found == std::end(kOperatorRules) ? kInt32 : found->rule;
    }
    case Kind::kFunction: {
      if (is_same_word(e.word, "kob_shape")) return rule_of_property(e);
      const std::string name = unquoted(e.word);
      const auto* found = std::ranges::find_if(
          kFunctionRules, [&](const NamedRule& f) { return is_same_word(f.name, name); });
      return found == std::end(kFunctionRules) ? kText : found->rule;
    }
    case Kind::kCase:
      return {RuleWay::kResults};
    default:
      return {RuleWay::kFixed};
  }
}

// Those of its parts whose types decide.
Expressions deciding(const SqlExpression& e, RuleWay way) {
  Expressions parts;
  for (size_t i = 0; i < e.parts.size(); ++i) {
    // What is compared, WHEN, THEN, WHEN, THEN, ..., ELSE.
    const bool is_result = i > 0 && (i % 2 == 0 || i + 1 == e.parts.size());
    const bool decides = way == RuleWay::kFixed      ? false
                         : way == RuleWay::kFirst    ? i == 0
                         : way == RuleWay::kNotFirst ? i > 0
                         : way == RuleWay::kResults  ? is_result
                                                     : true;
    if (decides) parts.push_back(&e.parts[i]);
  }
  return parts;
}

DeclaredType decide(RuleWay way, const std::vector<DeclaredType>& types) {
  DeclaredType all = kNothing;
  for (const DeclaredType& type : types)
    all = way == RuleWay::kCounted ? common(all, as_number(type), Meeting::kCounted)
                                   : common(all, type);
  switch (way) {
    case RuleWay::kCounted:
      return all.kob_type ? all : DeclaredType{GX_INT32_TYPE, 0};
    case RuleWay::kWhole:
      return {holds_whole_numbers(all.kob_type) ? all.kob_type : GX_INT32_TYPE, 0};
    case RuleWay::kSum:
      all = as_number(all);
      if (is_numeric(all) || is_number_of_text(all)) return all;
      if (all.kob_type == GX_INT64_TYPE) return numeric_with(digits_behind(all));
      return {all.kob_type == GX_INT16_TYPE || all.kob_type == GX_INT32_TYPE ? GX_INT64_TYPE
              : all.kob_type == GX_FLOAT32_TYPE                              ? GX_FLOAT32_TYPE
                                                                             : GX_FLOAT64_TYPE,
              0,
              is_number_of_days(all) ? kIsDays
              : may_be_fraction(all) ? kMayBeFraction
                                     : int16_t{0}};
    case RuleWay::kFraction:
      return {GX_FLOAT64_TYPE, 0,
              is_number_of_days(all) ? kIsDays
              : is_numeric(all) || holds_whole_numbers(all.kob_type)
                  ? numeric_with(kAnyDigits).decimal_digits
                  : int16_t{0}};
    case RuleWay::kNullIf: {
      if (types.empty()) return kNothing;
      if (!types[0].kob_type) return types.back();  // a text beside a date
      const DeclaredType &first = types[0], &other = types.back();
      if (!holds_whole_numbers(first.kob_type)) return first;
      if (is_numeric(other)) return is_numeric(first) ? first : numeric_with(0);
      return rank_of(other.kob_type) > 3
                 ? DeclaredType{GX_FLOAT64_TYPE, 0, meaning_of(first, first)}
                 : first;
    }
    default:
      return all;
  }
}

// --- A table with a column of each type ---------------------------------------------------------

// SQLite tells whose column a name in SQL is, through all joins and sub-selects. What is computed
// further in has no column. So it is given one of this table, of which we know what it stands for.
constexpr char16_t kStandIns[] = u"kob_types";
constexpr size_t kMostStandIns = 400;

struct NoRows {
  struct Source {};
  explicit NoRows(const Source&) {}
  static std::string declaration() {
    std::string columns;
    for (size_t i = 0; i < kMostStandIns; ++i) columns += (i ? ", c" : "c") + std::to_string(i);
    return "CREATE TABLE kob_types (" + columns + ")";
  }
  static int choose_plan(const Source&, sqlite3_index_info*) { return SQLITE_OK; }
  static int begin(int, sqlite3_value**, std::string*) { return SQLITE_OK; }
  static int next() { return SQLITE_OK; }
  static bool has_ended() { return true; }
  static int64_t row_id() { return 0; }
  static void tell(int, sqlite3_context*) {}
};

// Beside a date, '2021-01-31' is one, and so is a Julian day. What else there is was refused or
// became a date, too (own/sql/dates_in_sql.h).
bool can_be_date(const SqlExpression& e, const DeclaredType& type) {
  return has_letters(type.kob_type) || e.kind == Kind::kNumber || e.calls("julianday");
}

// "1.005" has three behind the point.
int digits_in(std::string_view number) {
  const size_t point = number.find('.');
  if (number.find_first_of("eE") != number.npos) return kAnyDigits;
  return point == number.npos ? 0 : static_cast<int>(number.size() - point - 1);
}
int digits_of_round(const SqlExpression& round) {
  int digits = 0;
  if (round.parts.size() < 2) return digits;
  const std::string_view given = round.parts[1].text;
  const auto read = std::from_chars(given.data(), given.data() + given.size(), digits);
  return read.ec == std::errc() ? std::max(digits, 0) : kAnyDigits;
}

// What somebody writes beside the texts of dates: another one, or "unknown".
DeclaredType beside_texts_of_dates(const SqlExpression& e) {
  constexpr size_t kDayLength = 10;
  const std::string text = unquoted(e.word);
  if (text.find('-', 1) == text.npos || !date_in(text, 0)) return kAnyText;
  return text.size() > kDayLength ? text_of_date(kMeansDate) : kNothing;
}

// "coalesce(amount, '0')", see numbers_beside_texts.h.
void let_be_numbers(const Expressions& parts, std::vector<DeclaredType>* types) {
  const auto is_number = [](const DeclaredType& type) { return holds_numbers(type.kob_type); };
  if (std::ranges::none_of(*types, is_number)) return;
  std::vector<DeclaredType> without = *types;
  for (size_t i = 0; i < parts.size(); ++i) {
    const bool is_text_of_one =
        parts[i]->kind == Kind::kText && DecimalNumber::read(unquoted(parts[i]->word));
    const bool is_bound = parts[i]->kind == Kind::kMarker && has_letters(without[i].kob_type);
    if (is_text_of_one || is_bound) without[i] = kNothing;
    if (without[i].kob_type && !is_number(without[i])) return;
  }
  *types = std::move(without);
}

void let_be_dates(const Expressions& parts, std::vector<DeclaredType>* types) {
  const auto is_other = [](const DeclaredType& type) {
    return type.kob_type && !is_held_as_text(type);
  };
  if (std::ranges::any_of(*types, is_other))  // beside those a text is what it was
    for (DeclaredType& type : *types)
      if (is_held_as_text(type)) type = kAnyText;
  const auto is_marker = [&](size_t i) { return parts[i]->kind == Kind::kMarker; };
  bool has_held = false, are_times = true, has_texts = false;
  for (size_t i = 0; i < parts.size(); ++i) {
    const DeclaredType& type = (*types)[i];
    const bool is_held = is_date(type.kob_type) && !is_marker(i);
    has_held |= is_held;
    are_times &= !is_held || type.size == GX_SIZE_TIME_ONLY;
    has_texts |= has_letters(type.kob_type) && !is_text_of_date(type) && !is_marker(i) &&
                 !(parts[i]->kind == Kind::kText && !beside_texts_of_dates(*parts[i]).kob_type);
  }
  // A bound date is what the others are (own/sql/dates_as_texts.cpp).
  for (size_t i = 0; i < parts.size(); ++i)
    if (is_marker(i) && is_date((*types)[i].kob_type) && (has_held ? are_times : has_texts))
      (*types)[i] = kNothing;
  const bool has_dates = std::ranges::any_of(*types, is_date, &DeclaredType::kob_type);
  if (!has_dates && std::ranges::none_of(*types, is_text_of_date)) return;
  const bool has_zone = std::ranges::count(*types, GX_TIMESTAMP_TZ, &DeclaredType::kob_type) > 0;
  for (size_t i = 0; i < parts.size(); ++i) {
    if (!has_dates && parts[i]->kind == Kind::kText) (*types)[i] = beside_texts_of_dates(*parts[i]);
    if (!has_dates || !can_be_date(*parts[i], (*types)[i])) continue;
    const bool may_have_time = !has_zone && !(has_held && are_times) &&
                               parts[i]->kind != Kind::kText && has_letters((*types)[i].kob_type) &&
                               !is_text_of_day((*types)[i]);
    (*types)[i] = may_have_time ? DeclaredType{GX_DATE_TYPE, 0} : kNothing;
  }
}

// "CURRENT_DATE - 30" is a date, and so is each date so many days later. Two of them have a number
// of days between them.
DeclaredType date_of_sum(const SqlExpression& e, const std::vector<DeclaredType>& types) {
  if (types.size() != 2 || !(e.is("+") || e.is("-"))) return kNothing;
  const auto means_date = [](const DeclaredType& type) {
    return is_date(type.kob_type) || is_text_of_date(type);
  };
  const auto is_day = [&](const DeclaredType& type) {
    return means_date(type) && (type.size == GX_SIZE_DATE_ONLY || is_text_of_day(type));
  };
  const auto is_text = [&](size_t part) { return e.parts[part].kind == Kind::kText; };
  if (e.is("-") && (is_day(types[0]) || is_text(0)) && (is_day(types[1]) || is_text(1)) &&
      !(is_text(0) && is_text(1)))
    return {GX_INT32_TYPE, 0, kIsDays};
  const auto is_time = [](const DeclaredType& type) { return type.size == GX_SIZE_TIME_ONLY; };
  const bool has_time = is_time(types[1]) ? !is_time(types[0]) : is_time(types[0]) && e.is("+");
  if (has_time && std::ranges::all_of(types, means_date)) return {GX_DATE_TYPE, 0};
  if (e.is("-") && std::ranges::any_of(types, means_date) && (means_date(types[0]) || is_text(0)) &&
      (means_date(types[1]) || is_text(1)))
    return {GX_FLOAT64_TYPE, 0, kIsDays};
  const bool is_turned = !means_date(types[0]) && e.is("+");  // "30 + CURRENT_DATE"
  const DeclaredType &date = types[is_turned], &days = types[!is_turned];
  if (!means_date(date) || (days.kob_type && !rank_of(days.kob_type))) return kNothing;
  if (e.parts[!is_turned].calls("julianday")) return kNothing;
  return {GX_DATE_TYPE, is_day(date) && holds_whole_numbers(days.kob_type) ? GX_SIZE_DATE_ONLY : 0};
}

// "hour + INTERVAL '1 hour'" is a time and "t + INTERVAL '1 month'" a moment, though both are
// computed from Julian days (own/sql/standard_forms.cpp). Null for another CAST.
const SqlExpression* date_before_interval(const SqlExpression& cast) {
  const SqlExpression* date = &cast.parts[0];
  bool has_interval = false;
  for (; !date->parts.empty(); date = &date->parts[0]) {
    const bool is_day = date->calls("julianday");
    if (!is_day && !date->calls("kob_later") && !date->calls("min")) break;
    has_interval |= !is_day || date->parts.size() > 1;
  }
  return has_interval ? date : nullptr;
}

// No client writes so: his statement may have other words for SQLite (own/sql/dates_in_sql.h),
// and that of a question has none.
constexpr char kAsk[] = " SELECT ALL ";

}  // namespace

bool is_now(const SqlExpression& e) {
  return is_same_word(e.word, "CURRENT_TIMESTAMP") || is_same_word(e.word, "kob_now");
}
bool is_written_date(const SqlExpression& e) {
  const auto is = [&](std::string_view word) { return is_same_word(e.word, word); };
  return (e.kind == Kind::kConstant && (is("CURRENT_DATE") || is("CURRENT_TIMESTAMP"))) ||
         (e.kind == Kind::kFunction && (is("date") || is("datetime") || is("kob_now")));
}

bool is_text_of_date(const DeclaredType& type) {
  return type.kob_type == GX_STRING_TYPE && type.decimal_digits < 0;
}

bool is_text_of_day(const DeclaredType& type) {
  return is_text_of_date(type) &&
         (type.decimal_digits == kMeansDay || type.decimal_digits == kHoldsDay);
}

bool is_held_as_text(const DeclaredType& type) {
  return is_text_of_date(type) && type.decimal_digits <= kHoldsDay;
}

bool holds_texts_of_dates(std::string_view declaration) {
  const Tokens word(declaration);
  const bool has_zone = declaration.size() > (*word).size() && has_word(declaration, "WITH");
  return !has_zone && (word.is("date") || word.is("timestamp") || word.is("datetime"));
}

bool is_part_of_date(const DeclaredType& type) {
  return type.kob_type == GX_FLOAT64_TYPE && type.decimal_digits == kIsPartOfDate;
}

bool is_number_of_days(const DeclaredType& type) {
  return holds_numbers(type.kob_type) && type.decimal_digits == kIsDays;
}

bool is_numeric(const DeclaredType& type) {
  return type.decimal_digits <= kIsNumeric;
}

std::optional<int32_t> digits_behind_point(const DeclaredType& type) {
  const int digits = is_numeric(type) ? digits_behind(type) : kAnyDigits;
  return digits < kAnyDigits ? std::optional<int32_t>(digits) : std::nullopt;
}

bool is_number_of_text(const DeclaredType& type) {
  return type.kob_type == GX_FLOAT64_TYPE && type.decimal_digits == kIsOfText;
}

bool has_given_uuids(const DeclaredType& type, bool all) {
  return type.kob_type == GX_UUID_TYPE &&
         (type.decimal_digits == kAllAreGiven || (!all && type.decimal_digits == kSomeAreGiven));
}

int32_t size_of_date_text(std::string_view declaration) {
  return is_same_word(declaration, "date")   ? GX_SIZE_DATE_ONLY
         : is_same_word(declaration, "time") ? GX_SIZE_TIME_ONLY
                                             : 0;
}

DeclaredType date_of_cast(const SqlExpression& e) {
  if (e.kind != Kind::kCast) return kNothing;
  Tokens word(e.word);
  if (word.is("date")) return {GX_DATE_TYPE, GX_SIZE_DATE_ONLY};
  if (word.is("time")) return {GX_DATE_TYPE, GX_SIZE_TIME_ONLY};
  if (word.is("timestamptz")) return {GX_TIMESTAMP_TZ, 0};
  if (!word.is("timestamp") && !word.is("datetime")) return kNothing;
  while (word && !word.is("WITH")) word.next();
  return {word ? GX_TIMESTAMP_TZ : GX_DATE_TYPE, 0};
}

Expressions choices(const SqlExpression& e) {
  Expressions found;
  if (e.kind == Kind::kCase) {
    for (size_t i = 2; i < e.parts.size(); i += 2) found.push_back(&e.parts[i]);
    if (e.parts.size() % 2 == 0) found.push_back(&e.parts.back());
  }
  constexpr std::string_view kChoosing[] = {"coalesce", "ifnull", "iif", "min", "max"};
  const auto is = [&](std::string_view name) { return is_same_word(e.word, name); };
  if (e.kind == Kind::kFunction && e.parts.size() > 1 && std::ranges::any_of(kChoosing, is))
    for (size_t i = is("iif"); i < e.parts.size(); ++i) found.push_back(&e.parts[i]);
  if (e.kind == Kind::kFunction && e.parts.size() == 3 && (is("lag") || is("lead")))
    found = {&e.parts[0], &e.parts[2]};  // the value, or what stands for one
  return found;
}

bool gives_argument(std::string_view function) {
  constexpr std::string_view kNames[] = {"coalesce",    "ifnull",     "iif",      "nullif",
                                         "min",         "max",        "lag",      "lead",
                                         "first_value", "last_value", "nth_value"};
  return std::ranges::any_of(kNames, [&](auto name) { return is_same_word(function, name); });
}

std::vector<Expressions> united_columns(const SqlQuery& query) {
  std::vector<Expressions> columns;
  const auto has_next = [&](const auto& select) { return columns.size() < select->items.size(); };
  while (query.selects.size() > 1 && std::ranges::all_of(query.selects, has_next)) {
    Expressions all;
    for (const auto& select : query.selects) all.push_back(&select->items[columns.size()].value);
    columns.push_back(std::move(all));
  }
  return columns;
}

// "%s" and "%%" alone: printf() may want numbers, too.
static bool formats_texts(std::string_view format) {
  for (size_t i = format.find('%'); i < format.size(); i = format.find('%', i + 1)) {
    i = format.find_first_not_of("-+ 0123456789.,!#*", i + 1);
    if (i == format.npos || (format[i] != 's' && format[i] != '%')) return false;
  }
  return true;
}

Expressions texts_for(const SqlExpression& function) {
  constexpr std::string_view kOfTexts[] = {"substr",
                                           "substring",
                                           "replace",
                                           "instr",
                                           "length",
                                           "upper",
                                           "lower",
                                           "trim",
                                           "ltrim",
                                           "rtrim",
                                           "hex",
                                           "quote",
                                           "concat",
                                           "concat_ws",
                                           "group_concat",
                                           "string_agg",
                                           "json_array",
                                           "json_object",
                                           "json_quote",
                                           "json_set",
                                           "json_insert",
                                           "json_replace",
                                           "json_group_array",
                                           "json_group_object"};
  // Behind a date they want to know how it is changed: datetime(day, hour).
  constexpr std::string_view kOfDates[] = {"date", "time", "datetime", "julianday", "unixepoch"};
  const auto is = [&](std::string_view name) { return is_same_word(function.word, name); };
  Expressions found;
  if (function.kind != Kind::kFunction || function.parts.empty()) return found;
  size_t first = std::ranges::any_of(kOfTexts, is)   ? 0
                 : std::ranges::any_of(kOfDates, is) ? 1
                 : is("strftime")                    ? 2
                                                     : function.parts.size();
  if ((is("printf") || is("format")) && formats_texts(function.parts[0].word)) first = 0;
  for (; first < function.parts.size(); ++first) found.push_back(&function.parts[first]);
  return found;
}

bool add_stand_ins(sqlite3* database, std::string_view complaint) {
  return complaint == "no such table: kob_types" &&
         SearchedTable<NoRows>::add(database, "kob_types", {}, "SELECT c0 FROM kob_types");
}

// --- Columns ------------------------------------------------------------------------------------

// What SQLite tells of one that a question gives.
struct ToldColumn {
  std::string name;
  Origin origin;
  std::optional<std::string> declaration;
};

// Null where it doesn't find all of the names. Statements ask for the same again and again, and so
// do the steps that give one other words.
static std::shared_ptr<const ToldColumns> ask(Session& s, const std::string& question) {
  return s.told_columns.get(s, from_utf8(question), [&]() -> std::shared_ptr<const ToldColumns> {
    const Statement columns = s.database.prepare(question);
    if (!columns.ok()) return nullptr;
    ToldColumns told;
    for (int i = 0; i < columns.num_columns(); ++i) {
      told.push_back({to_utf8(columns.column_name(i)), columns.origin(i), std::nullopt});
      if (const char* type = columns.declaration(i)) told.back().declaration = type;
    }
    return std::make_shared<const ToldColumns>(std::move(told));
  });
}

struct ExpressionTypes::Known {
  struct Column {
    std::string name;
    DeclaredType type;
    const SqlExpression* value = nullptr;  // where it is no "*"
  };
  using Columns = std::vector<Column>;
  using Views = std::map<std::u16string, Columns>;
  Known(Session& session, const SqlStatement& given, std::vector<DeclaredType> bound,
        std::shared_ptr<Views> known = std::make_shared<Views>())
      : s(session), statement(given), markers(std::move(bound)), views(std::move(known)) {}

  DeclaredType of(const SqlExpression& e);
  const Columns& of(const SqlQuery& query);
  Columns of(const SqlSelect& select);

  // Asks for all names at once that decide the type of an expression.
  void gather(const SqlExpression& e, const SqlSelect* select,
              std::vector<std::string_view>* names) const;
  void know_recursive(const SqlQuery& query);
  void learn(const SqlSelect& select, std::vector<std::string_view> names);
  void learn_all(const SqlSelect& select);
  bool find(const SqlSelect& select, const std::vector<std::string_view>& names);
  std::string declaration(const SqlExpression& name);
  bool holds_anything(const SqlExpression& name);
  DeclaredType of_column(const SqlSelect& select, const SqlTable& table, std::string_view name);
  DeclaredType of_shared(const SqlSelect& select, std::string_view name);
  Columns all_of(const SqlSelect& select, std::string_view star);
  DeclaredType told_type(const ToldColumn& column);
  std::string question(const SqlQuery& query, const std::string& from,
                       std::vector<std::string> columns);
  const std::string& from(const SqlSelect& select);
  std::string stand_in(const SqlSelect& select, const SqlTable& table);
  std::optional<Columns> columns_of(const SqlSelect& select, const SqlTable& table);
  std::optional<Columns> columns_of_view(const SqlTable& table);

  Session& s;
  // In other words a question would stay in the cache, and be the answer to somebody else's.
  const AsItStands questions{s};
  const SqlStatement& statement;
  const std::vector<DeclaredType> markers;
  struct Name {
    ToldColumn told;
    std::optional<DeclaredType> type;  // once it is wanted
  };
  std::map<std::pair<const SqlSelect*, std::string_view>, Name> names;
  std::set<const SqlSelect*> learnt;
  std::map<const SqlSelect*, std::string> clauses;  // " FROM ...", with stand-ins
  std::map<const SqlQuery*, Columns> queries;
  std::vector<DeclaredType> stand_ins;
  const std::shared_ptr<Views> views;  // also of those that others name
};

void ExpressionTypes::Known::gather(const SqlExpression& e, const SqlSelect* select,
                                    std::vector<std::string_view>* found) const {
  if (e.kind == Kind::kName && e.scope == select && !names.contains({select, e.word}))
    found->push_back(e.word);
  for (const SqlExpression* part : deciding(e, rule_of(e).way)) gather(*part, select, found);
}

DeclaredType ExpressionTypes::Known::of(const SqlExpression& e) {
  switch (e.kind) {
    case Kind::kName: {
      if (!e.scope) return kNothing;
      learn(*e.scope, {e.word});
      Name& name = names[{e.scope, e.word}];
      if (name.type) return *name.type;
      const DeclaredType type = told_type(name.told);
      return *(name.type = type.kob_type ? type : of_shared(*e.scope, e.word));
    }
    case Kind::kMarker: {
      const auto place = static_cast<size_t>(e.place);
      return place > 0 && place <= markers.size() ? roomy(markers[place - 1].kob_type) : kNothing;
    }
    case Kind::kSelect: {
      const Columns& columns = of(*e.query);
      return columns.empty() ? kNothing : columns[0].type;
    }
    case Kind::kCast: {
      if (const DeclaredType date = date_of_cast(e); date.kob_type) return date;
      if (is_same_word(e.word, "double") || is_same_word(e.word, kPartOfDate))
        return {GX_FLOAT64_TYPE, 0, kIsPartOfDate};
      const std::string rounded = rounded_type(e.word);
      const std::string_view word = rounded.empty() ? e.word : std::string_view(rounded);
      const DeclaredType type = counted_type(type_of(word), word);
      if (const SqlExpression* date = date_before_interval(e); date && is_date(type.kob_type)) {
        const DeclaredType before = of(*date);
        if (before.size == GX_SIZE_TIME_ONLY) return {GX_DATE_TYPE, GX_SIZE_TIME_ONLY};
        if (before.kob_type == GX_TIMESTAMP_TZ) return kZonedMoment;
      }
      // As views have it, where both are days.
      if (e.parts[0].is("-") && holds_whole_numbers(type.kob_type) &&
          is_number_of_days(of(e.parts[0])))
        return {type.kob_type, 0, kIsDays};
      return has_letters(type.kob_type) ? roomy(type.kob_type) : type;
    }
    default:
      break;
  }
  if (is_written_date(e))
    return text_of_date(is_now(e)                          ? kMeansMoment
                        : is_same_word(e.word, "datetime") ? kMeansDate
                                                           : kMeansDay);
  constexpr std::string_view kOfNumeric[] = {"kob_quotient",  "kob_balance", "kob_decimal",
                                             "kob_remainder", "kob_divided", "kob_average",
                                             "kob_plus",      "kob_minus"};
  const auto is_one = [&](std::string_view name) { return e.calls(name); };
  if (std::ranges::any_of(kOfNumeric, is_one)) return numeric_with(kAnyDigits);
  const TypeRule rule = rule_of(e);
  if (e.kind == Kind::kNumber && rule.type == GX_FLOAT64_TYPE)
    return numeric_with(digits_in(e.word));
  if (rule.way == RuleWay::kFixed) return roomy(rule.type);
  const Expressions parts = deciding(e, rule.way);
  std::vector<DeclaredType> types;
  for (const SqlExpression* part : parts) types.push_back(of(*part));
  if (rule.way == RuleWay::kCounted) {
    if (const DeclaredType date = date_of_sum(e, types); date.kob_type) return date;
  } else {
    let_be_numbers(parts, &types);
    let_be_dates(parts, &types);
  }
  const DeclaredType type = decide(rule.way, types);
  // "1 + ?" may have any digits, as long as nobody knows what is bound.
  const auto is_unknown = [&](size_t i) {
    return parts[i]->kind == Kind::kMarker && !types[i].kob_type;
  };
  for (size_t i = 0; i < types.size() && rule.way == RuleWay::kCounted; ++i)
    if (is_unknown(i) && (!type.kob_type || holds_whole_numbers(type.kob_type)))
      return numeric_with(kAnyDigits);
  for (size_t i = 0; i < types.size(); ++i) {  // what is bound may have any digits
    if (types[i].kob_type || parts[i]->kind == Kind::kConstant) continue;
    if (is_numeric(type)) return numeric_with(kAnyDigits);
    if (is_unknown(i) && type.kob_type == GX_FLOAT32_TYPE) return {GX_FLOAT64_TYPE, 0};
    if (parts[i]->kind != Kind::kText && holds_whole_numbers(type.kob_type) && !type.decimal_digits)
      return {type.kob_type, 0, kMayBeFraction};
  }
  if (!is_numeric(type)) return type;
  if (e.is("*")) return numeric_with(digits_behind(types[0]) + digits_behind(types[1]));
  if (e.is("/")) return numeric_with(kAnyDigits);
  const auto is_one_of = [&](std::initializer_list<std::string_view> all) {
    return std::ranges::any_of(all, [&](std::string_view name) { return e.calls(name); });
  };
  const bool is_cut = is_one_of({"floor", "ceil", "ceiling", "trunc"}),
             is_rounded = is_cut || is_one_of({"round", "kob_rounded"}),
             has_any_digits = is_one_of({"power", "pow", "sqrt", "sign", "exp", "ln"});
  if ((is_rounded || has_any_digits) && holds_whole_numbers(types[0].kob_type) && types.size() == 1)
    return roomy(GX_FLOAT64_TYPE);
  if (has_any_digits) return numeric_with(kAnyDigits);
  if (is_rounded) return numeric_with(is_cut ? 0 : digits_of_round(e));
  const bool keeps_type = e.calls("coalesce") || e.calls("nullif");
  return e.kind == Kind::kFunction && !keeps_type ? any_numeric(type) : type;
}

auto ExpressionTypes::Known::of(const SqlSelect& select) -> Columns {
  std::vector<std::string_view> wanted;
  for (const SqlSelect::Item& item : select.items) gather(item.value, &select, &wanted);
  learn(select, wanted);
  Columns columns;
  for (const SqlSelect::Item& item : select.items) {
    if (item.value.kind != Kind::kStar) {
      columns.push_back({name_of(select, item), of(item.value), &item.value});
      continue;
    }
    for (Column& column : all_of(select, item.value.text)) columns.push_back(std::move(column));
  }
  return columns;
}

static bool asks_itself(const SqlQuery& query) {
  if (!query.around) return false;
  const auto has_name = [&](const SqlTable& table) {
    return std::ranges::any_of(query.around->named, [&](const SqlQuery::Named& one) {
      return one.query.get() == &query && table.schema.empty() && !table.name.empty() &&
             is_same_name(from_utf8(unquoted(one.name)), from_utf8(unquoted(table.name)));
    });
  };
  return std::ranges::any_of(query.selects, [&](const auto& select) {
    return std::ranges::any_of(select->tables, has_name);
  });
}

// "f * 1.05" has more digits with each step, but "f" and "round(f * 1.05, 2)" have not.
template <class Columns>
static void grow_digits(const SqlQuery& query, Columns* columns) {
  const auto digits_of_step = [](const SqlExpression& e) {
    if (e.kind == Kind::kName) return 0;
    if (e.kind == Kind::kNumber) return digits_in(e.word);
    if (e.calls("round")) return digits_of_round(e);
    const std::string rounded = e.kind == Kind::kCast ? rounded_type(e.word) : "";
    return rounded.empty() ? kAnyDigits : std::max<int>(type_of(rounded).decimal_digits, 0);
  };
  for (size_t i = 0; i < columns->size(); ++i) {
    DeclaredType& type = (*columns)[i].type;
    for (const auto& select : query.selects) {
      if (!is_numeric(type) || select == query.selects[0] || i >= select->items.size()) continue;
      const int digits = digits_of_step(select->items[i].value);
      if (digits > digits_behind(type)) type = numeric_with(digits);
    }
  }
}

// A recursive one has the types of its first SELECT: when the others ask for them, they are there.
// Those around it come first, since these ask for it, too, and would find half of it.
auto ExpressionTypes::Known::of(const SqlQuery& query) -> const Columns& {
  if (query.around && !queries.contains(&query)) know_recursive(*query.around);
  const auto [found, is_new] = queries.try_emplace(&query);
  Columns& columns = found->second;
  for (size_t i = 0; is_new && i < query.selects.size(); ++i) {
    Columns more = of(*query.selects[i]);
    if (i == 0) {
      columns = std::move(more);
      if (asks_itself(query)) grow_digits(query, &columns);
    }
    for (size_t j = 0; i > 0 && j < std::min(columns.size(), more.size()); ++j) {
      std::vector<DeclaredType> types = {columns[j].type, more[j].type};
      if (columns[j].value && more[j].value) {
        let_be_numbers({columns[j].value, more[j].value}, &types);
        let_be_dates({columns[j].value, more[j].value}, &types);
      }
      if (types[0].kob_type != columns[j].type.kob_type) columns[j].value = more[j].value;
      columns[j].type = common(types[0], types[1]);
    }
  }
  return columns;
}

// The FROM clause of a recursive query needs its columns, and these need the clause. So the columns
// come first: they begin with those of the first SELECT, which names no others.
void ExpressionTypes::Known::know_recursive(const SqlQuery& query) {
  if (!query.around) return;
  know_recursive(*query.around);
  const bool is_named = std::ranges::any_of(
      query.around->named, [&](const SqlQuery::Named& one) { return one.query.get() == &query; });
  if (is_named && query.selects.size() > 1) of(query);
}

static void add_names(const SqlExpression& e, const SqlSelect& select,
                      std::set<std::string_view>* names) {
  if (e.kind == Kind::kName && e.scope == &select) names->insert(e.word);
  for (const auto* all : {&e.parts, &e.others})
    for (const SqlExpression& part : *all) add_names(part, select, names);
}

// Whoever looks at one expression of a SELECT soon looks at the others, and one question is quicker
// than one for each. Nothing is known yet where SQLite doesn't find all of its names as columns.
void ExpressionTypes::Known::learn_all(const SqlSelect& select) {
  std::set<std::string_view> all;
  for (const SqlSelect::Item& item : select.items) add_names(item.value, select, &all);
  for (const auto* terms : {&select.conditions, &select.groups})
    for (const SqlExpression& term : *terms) add_names(term, select, &all);
  if (all.size() > 1) find(select, {all.begin(), all.end()});
}

void ExpressionTypes::Known::learn(const SqlSelect& select, std::vector<std::string_view> wanted) {
  const auto is_known = [&](std::string_view name) { return names.contains({&select, name}); };
  if (std::ranges::all_of(wanted, is_known)) return;
  know_recursive(*select.query);
  if (learnt.insert(&select).second) learn_all(select);
  std::erase_if(wanted, is_known);
  if (wanted.empty()) return;
  for (const std::string_view name : wanted) names[{&select, name}].type = kNothing;
  if (find(select, wanted)) return;
  for (const std::string_view name : wanted) {
    if (wanted.size() > 1 && find(select, {name})) continue;
    // SQLite also takes the name of what is selected.
    const auto item = std::ranges::find_if(select.items, [&](const SqlSelect::Item& one) {
      return !one.name.empty() &&
             sqlite3_stricmp(unquoted(one.name).c_str(), unquoted(name).c_str()) == 0;
    });
    if (item != select.items.end()) names[{&select, name}].type = of(item->value);
  }
}

// "UPDATE visits AS v SET ... RETURNING visits.seen": there SQLite knows the table by its own name
// alone, which nothing else knows.
static std::string asked_name(const SqlSelect& select, std::string_view name) {
  const std::string owner = unquoted(owner_in(name));
  const auto is_called = [&](const SqlTable& table) {
    return is_same_word(unquoted(table.called()), owner);
  };
  if (owner.empty() || select.tables.empty() || std::ranges::any_of(select.tables, is_called) ||
      !is_same_word(unquoted(select.tables[0].name), owner))
    return std::string(name);
  return select.tables[0].owner().append(column_in(name));
}

bool ExpressionTypes::Known::find(const SqlSelect& select,
                                  const std::vector<std::string_view>& wanted) {
  std::vector<std::string> asked;
  for (const std::string_view name : wanted) asked.push_back(asked_name(select, name));
  const auto told = ask(s, question(*select.query, from(select), std::move(asked)));
  if (!told) return false;
  for (size_t i = 0; i < wanted.size(); ++i)
    names[{&select, wanted[i]}] = {(*told)[i], std::nullopt};
  return true;
}

// With the table expressions that stand around the query of which this is a part.
static std::string with_named(const SqlQuery& query, std::string sql) {
  for (const SqlQuery* around = query.around; around; around = around->around)
    if (!around->with.empty()) sql = std::string(around->with) + " SELECT * FROM (" + sql + ")";
  return sql;
}

// SELECT with these columns, at the place of `query`. Around it everything stays that it may name.
std::string ExpressionTypes::Known::question(const SqlQuery& query, const std::string& from_clause,
                                             std::vector<std::string> columns) {
  const std::string with = std::string(query.with) + kAsk;
  bool sees_rows = false;  // of others around it
  for (const SqlQuery* each = &query; each; each = each->around)
    sees_rows |= each->outer != nullptr;
  if (!sees_rows) return with_named(query, with + joined(columns) + from_clause);
  if (!query.around) return with + joined(columns) + from_clause;
  for (std::string& column : columns) column = "(" + with + column + from_clause + ")";
  return query.outer ? question(*query.outer->query, from(*query.outer), std::move(columns))
                     : question(*query.around, "", std::move(columns));
}

std::string ExpressionTypes::Known::declaration(const SqlExpression& name) {
  if (name.kind != Kind::kName || !name.scope) return {};
  learn(*name.scope, {name.word});
  const ToldColumn& column = names[{name.scope, name.word}].told;
  return column.origin.table == kStandIns ? "" : column.declaration.value_or("");
}

bool ExpressionTypes::Known::holds_anything(const SqlExpression& name) {
  if (name.kind != Kind::kName || !name.scope) return false;
  learn(*name.scope, {name.word});
  const ToldColumn& column = names[{name.scope, name.word}].told;
  return column.origin && column.origin.table != kStandIns &&
         column.declaration.value_or("").empty();
}

DeclaredType ExpressionTypes::Known::of_column(const SqlSelect& select, const SqlTable& table,
                                               std::string_view name) {
  const auto told =
      ask(s, question(*select.query, from(select), {table.owner() + std::string(name)}));
  return told ? told_type(told->front()) : kNothing;
}

// A column that a FULL JOIN has from either side: SQLite computes it.
DeclaredType ExpressionTypes::Known::of_shared(const SqlSelect& select, std::string_view name) {
  DeclaredType type = kNothing;
  for (const SqlJoin& join : select.joins)
    for (size_t i = join.left; i < join.end; ++i)
      type = common(type, of_column(select, select.tables[i], name));
  return type;
}

auto ExpressionTypes::Known::all_of(const SqlSelect& select, std::string_view star) -> Columns {
  const auto told = ask(s, with_named(*select.query, std::string(select.query->with) + kAsk +
                                                         std::string(star) + from(select)));
  Columns columns;
  if (!told) return columns;
  for (const ToldColumn& column : *told) {
    const DeclaredType type = told_type(column);
    columns.push_back({column.name,
                       type.kob_type ? type : of_shared(select, quoted(from_utf8(column.name))),
                       nullptr});
  }
  return columns;
}

DeclaredType ExpressionTypes::Known::told_type(const ToldColumn& column) {
  const auto& [_, origin, declaration] = column;
  if (origin.table == kStandIns) {
    size_t place = 0;
    const std::string name = to_utf8(origin.column);
    std::from_chars(name.data() + 1, name.data() + name.size(), place);
    return place < stand_ins.size() ? stand_ins[place] : kNothing;
  }
  if (declaration && holds_texts_of_dates(*declaration))
    return text_of_date(size_of_date_text(*declaration) ? kHoldsDay : kHoldsDate);
  if (!declaration && !origin) return kNothing;
  const std::string word = declaration.value_or("");
  DeclaredType type = type_of_column(s, origin, word);
  if (type.kob_type == GX_UUID_TYPE && !holds_uuids(type.kob_type, word))
    type.decimal_digits = kAllAreGiven;
  // Its values tell the type of a column that nobody has declared, and SQLite goes by each. Other
  // programs' INTEGER may hold 4.25, too.
  if (!declaration && type.kob_type == GX_FLOAT64_TYPE) return {type.kob_type, 0, kIsOfText};
  if (holds_whole_numbers(type.kob_type) && (!declaration || may_grow(word)) &&
      !s.database.key_column(origin.table, origin.column).is_key)
    return {type.kob_type, 0, kMayBeFraction};
  return declaration ? counted_type(type, word) : type;
}

// --- Tables -------------------------------------------------------------------------------------

const std::string& ExpressionTypes::Known::from(const SqlSelect& select) {
  const auto [found, is_new] = clauses.try_emplace(&select);
  if (!is_new || select.from.empty()) return found->second;
  std::string clause;
  for (const std::string_view piece : select.from) {
    clause += clause.empty() ? " FROM " : ", ";
    const char* copied = piece.data();
    for (const SqlTable& table : select.tables) {
      if (!is_within(table.text, piece)) continue;
      const std::string instead = stand_in(select, table);
      if (instead.empty()) continue;
      clause.append(copied, table.text.data()).append(instead);
      copied = table.text.data() + table.text.size();
    }
    clause.append(copied, piece.data() + piece.size());
  }
  return clauses[&select] = clause;
}

// Empty for a table, which tells its types by itself.
std::string ExpressionTypes::Known::stand_in(const SqlSelect& select, const SqlTable& table) {
  const std::optional<Columns> columns = columns_of(select, table);
  if (!columns || columns->empty()) return {};
  std::string sql;
  for (const Column& column : *columns) {
    const auto same = std::ranges::find(stand_ins, column.type);
    const auto place = static_cast<size_t>(same - stand_ins.begin());
    const bool is_known = column.type.kob_type && place < kMostStandIns;
    if (is_known && same == stand_ins.end()) stand_ins.push_back(column.type);
    sql += (sql.empty() ? "(SELECT " : ", ") +
           (is_known ? "(SELECT c" + std::to_string(place) + " FROM kob_types)" : "NULL") + " AS " +
           quoted(from_utf8(column.name));
  }
  const bool has_name = table.query || !table.alias.empty();
  return sql + ")" + (has_name ? "" : " AS " + std::string(table.name));
}

auto ExpressionTypes::Known::columns_of(const SqlSelect& select, const SqlTable& table)
    -> std::optional<Columns> {
  if (table.query) return of(*table.query);
  if (!table.arguments.empty()) return std::nullopt;
  const std::u16string name = from_utf8(unquoted(table.name));
  for (const SqlQuery* query = select.query; query && table.schema.empty(); query = query->around) {
    for (const SqlQuery::Named& named : query->named) {
      if (!is_same_name(from_utf8(unquoted(named.name)), name)) continue;
      Columns columns = of(*named.query);
      for (size_t i = 0; i < std::min(columns.size(), named.columns.size()); ++i)
        columns[i].name = unquoted(named.columns[i]);
      return columns;
    }
  }
  return columns_of_view(table);
}

// The names in the text of a view mean what lies in its own file.
static std::string with_schema(const std::string& query, const std::string& schema) {
  const SqlStatement tree(query);
  SqlEdits edits(query);
  for (const SqlQuery* part : queries_of(tree))
    for (const auto& select : part->selects)
      for (const SqlTable& table : select->tables)
        if (table.schema.empty() && table.arguments.empty() && !is_table_expression(table, part))
          edits.surround(table.text, schema + ".", "");
  return edits.text();
}

// As view_expression(), for one in an attached file.
static std::string attached_view(Session& s, const FoundTable& view) {
  const std::string schema = quoted(from_utf8(view.schema));
  Statement made = s.database.prepare("SELECT sql FROM " + schema +
                                      ".sqlite_schema WHERE type = 'view' AND name = ? COLLATE "
                                      "NOCASE");
  if (!made.ok() || !made.bind(1, std::string_view(view.name)).step()) return {};
  const std::string query = with_schema(query_of_view(made.bytes(0)), schema);
  std::string columns;
  const Statement all = s.database.prepare("SELECT * FROM " + quoted(view));
  for (int i = 0; all.ok() && i < all.num_columns(); ++i)
    add_to(columns, quoted(all.column_name(i)));
  return columns.empty() ? "" : " (" + columns + ") AS (" + query + "\n)";
}

auto ExpressionTypes::Known::columns_of_view(const SqlTable& table) -> std::optional<Columns> {
  const bool is_temporary = is_same_word(unquoted(table.schema), "temp");
  const std::u16string of_store = table_in_sql(is_temporary ? "" : table.schema, table.name),
                       name = of_store.empty() ? from_utf8(table.text) : of_store;
  if (const auto found = views->find(name); found != views->end())
    return found->second.empty() ? std::nullopt : std::optional(found->second);
  const std::string view =
      of_store.empty() ? attached_view(s, name_of(table)) : view_expression(s, of_store);
  if (view.empty()) return std::nullopt;
  const std::string sql = "WITH kob_view" + view + " SELECT * FROM kob_view";
  const SqlStatement shown(sql);
  // A view of this session may show the table whose name it has, and those of a strange file may
  // show each other.
  views->emplace(name, Columns());
  return (*views)[name] = Known(s, shown, {}, views).of(shown.query());
}

// --- The types ----------------------------------------------------------------------------------

ExpressionTypes::ExpressionTypes(Session& s, const SqlStatement& statement,
                                 std::vector<DeclaredType> markers)
    : known_(std::make_unique<Known>(s, statement, std::move(markers))) {}
ExpressionTypes::~ExpressionTypes() = default;

DeclaredType ExpressionTypes::of(const SqlExpression& expression) {
  std::vector<std::string_view> names;
  known_->gather(expression, expression.scope, &names);
  if (expression.scope) known_->learn(*expression.scope, names);
  return known_->of(expression);
}

std::string ExpressionTypes::declaration(const SqlExpression& name) {
  return known_->declaration(name);
}

bool ExpressionTypes::holds_anything(const SqlExpression& name) {
  return known_->holds_anything(name);
}

DeclaredType ExpressionTypes::of_column(const SqlSelect& select, const SqlTable& table,
                                        std::string_view name) {
  return known_->of_column(select, table, name);
}

std::vector<std::string> ExpressionTypes::names_of(const SqlSelect& select, std::string_view star) {
  std::vector<std::string> names;
  for (Known::Column& column : known_->all_of(select, star))
    names.push_back(std::move(column.name));
  return names;
}

std::vector<std::string> ExpressionTypes::columns_of(const SqlSelect& select,
                                                     const SqlTable& table) {
  std::vector<std::string> names = names_of(select, table.owner() + "*");
  for (std::string& name : names) name = quoted(from_utf8(name));
  return names;
}

std::vector<DeclaredType> ExpressionTypes::of_result() {
  std::vector<DeclaredType> types;
  for (const Known::Column& column : known_->of(known_->statement.query()))
    types.push_back(is_numeric(column.type) ? told_numeric(column.type)
                    : column.type.kob_type == GX_UUID_TYPE || is_part_of_date(column.type) ||
                            is_number_of_days(column.type) || is_number_of_text(column.type) ||
                            may_be_fraction(column.type)
                        ? roomy(column.type.kob_type)
                    : !is_text_of_date(column.type)              ? column.type
                    : column.type.decimal_digits == kMeansDay    ? kDay
                    : column.type.decimal_digits == kMeansMoment ? kZonedMoment
                                                                 : kAnyText);
  return types;
}

}  // namespace kob::store
