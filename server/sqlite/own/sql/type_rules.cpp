/*
 * Works out the type of a computed SQL value from the types of its parts, and passes numeric
 * digits, dates held as texts and bound values through on the way. computed_type handles casts and
 * written dates first, then lets rule_of choose a rule by literal, operator or function name.
 * deciding picks the parts that count, the caller's callback types them, and the let_be_... steps
 * adjust texts beside numbers or dates. decide folds the types pairwise with common, after which
 * type_beside_bound and numeric_of correct the digits. A kob_type of 0 stands for "not known"
 * throughout, and yields to whatever it meets. Nothing is shared between calls; the results depend
 * on the arguments alone.
 */
#include "own/sql/type_rules.h"

#include <algorithm>
#include <charconv>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/protocol/row_values.h"
#include "kob/layer_attributes.h"
#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/decimal_number.h"
#include "own/database/numbers_in_sql.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/standard_forms.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// The neutral element of common: folds start with it, and a part set to it leaves the decision to
// the others.
constexpr ExpressionType kNothing{0, 0};
constexpr ExpressionType kAnyText{GX_STRING_TYPE, 65535};  // SQLite cuts none
constexpr ExpressionType kZonedMoment{GX_TIMESTAMP_TZ, 0};
constexpr ExpressionType of_meaning(Meaning meaning, int32_t kob_type = GX_FLOAT64_TYPE) {
  return {{kob_type, 0}, meaning};
}

// --- Types that meet ----------------------------------------------------------------------------

// 0 for what is no number.
int rank_of(int32_t type) {
  // The order matters: the place in this list is the width by which common picks the wider type.
  // decide also relies on the places of the two floats, 4 and 5, when it asks for a rank above 3.
  constexpr int32_t kNumbers[] = {GX_INT16_TYPE, GX_INT32_TYPE, GX_INT64_TYPE, GX_FLOAT32_TYPE,
                                  GX_FLOAT64_TYPE};
  const auto* found = std::ranges::find(kNumbers, type);
  // One is added so that 0 stays free for types that are not in the list; a 64-bit integer is 3.
  return found == std::end(kNumbers) ? 0 : static_cast<int>(found - kNumbers) + 1;
}

// A numeric is a double with a meaning and a count of digits. The cap keeps sums of digits, as a
// product makes them, within kAnyDigits, so "any" plus 2 is still "any".
ExpressionType numeric_with(int digits) {
  return {{GX_FLOAT64_TYPE, 0, static_cast<int16_t>(std::min<int>(digits, kAnyDigits))},
          Meaning::kNumeric};
}
// A whole number by its type, but something unknown beside it may bring a fraction, see
// type_beside_bound.
bool may_be_fraction(const ExpressionType& type) {
  return holds_whole_numbers(type.kob_type) && type.meaning == Meaning::kMayBeFraction;
}
// Digits are known for Meaning::kNumeric and are 0 for plain whole numbers. Everything else,
// doubles included, counts as having any number of them; so does a type that is_numeric accepts
// under another meaning, even if it is held as a whole number.
int digits_behind(const ExpressionType& type) {
  if (type.meaning == Meaning::kNumeric) return type.decimal_digits;
  const bool is_whole = holds_whole_numbers(type.kob_type) && !is_numeric(type);
  return is_whole && !may_be_fraction(type) ? 0 : kAnyDigits;
}

// A number that is computed of two others means what these do, as far as that matters.
ExpressionType number_of(int32_t kob_type, const ExpressionType& a, const ExpressionType& b) {
  // Whole numbers become what they meet.
  const auto are = [&](auto is) {
    // One of the two must fit and the other must fit, too, or be whole. A numeric beside an
    // integer stays numeric, while a numeric beside a plain double does not.
    return (is(a) || is(b)) && (is(a) || holds_whole_numbers(a.kob_type)) &&
           (is(b) || holds_whole_numbers(b.kob_type));
  };
  const auto has = [&](auto is) { return is(a) || is(b); };
  // Parts of dates and numbers of days go first: one of them is enough to give its meaning to the
  // result, so they must not end as numerics here.
  if (!has(is_part_of_date) && !has(is_number_of_days) &&
      are([](const auto& type) { return is_numeric(type); })) {
    // The longer fraction wins: two digits beside a whole number stay two.
    ExpressionType numeric = numeric_with(std::max(digits_behind(a), digits_behind(b)));
    // numeric_with always says double, but the caller has chosen the type already.
    numeric.kob_type = kob_type;
    return numeric;
  }
  // The first meaning that fits wins. The first two need only one side, the others need both sides
  // to agree or be whole.
  return of_meaning(has(is_part_of_date)     ? Meaning::kPartOfDate
                    : has(is_number_of_days) ? Meaning::kDays
                    : are(is_number_of_text) ? Meaning::kNumberOfText
                    : are(may_be_fraction)   ? Meaning::kMayBeFraction
                                             : Meaning::kItself,
                    kob_type);
}

// What is computed of it may have more digits before the point.
ExpressionType any_numeric(const ExpressionType& type) {
  // Keeps the digits behind the point and drops the declared size.
  return is_numeric(type) ? numeric_with(digits_behind(type)) : type;
}

// What holds the values of both as well as they do. A "float4" has few digits: PostgreSQL counts
// with doubles where it meets other numbers, but of several values that may come it makes reals.
enum class Meeting { kChosen, kCounted };
// Symmetric but for equal cases, and used as a fold by decide, so an unknown side has to give way
// without a trace.
ExpressionType common(ExpressionType a, ExpressionType b, Meeting how) {
  if (!a.kob_type || !b.kob_type) return a.kob_type ? a : b;
  // Must stand before any_numeric, which drops the size: two equal numeric(10,2) stay as they are,
  // but numeric(10,2) and numeric(12,2) become a numeric with two digits and no size.
  if (is_numeric(a) && a == b) return a;
  a = any_numeric(a), b = any_numeric(b);
  if (a.kob_type == b.kob_type) {
    // The longer one has room for both: sizes 10 and 20 give 20.
    const int32_t size = std::max(a.size, b.size);
    if (a.kob_type == GX_UUID_TYPE)
      return {{a.kob_type, size}, a.meaning == b.meaning ? a.meaning : Meaning::kPartlyGiven};
    if (has_letters(a.kob_type)) {
      // A day and a moment, both written as text, still have a date in common. A text of a date
      // beside any other text is only a text.
      const bool are_dates = is_text_of_date(a) && is_text_of_date(b);
      return {{a.kob_type, size},
              a.meaning == b.meaning ? a.meaning
              : are_dates            ? Meaning::kDate
                                     : Meaning::kItself};
    }
    // Dates and blobs come here, too. number_of gives a size of 0, so a size survives only where
    // both sides are equal: two days stay days, while a day and a date with a time become a date
    // that may have a time.
    const ExpressionType number = number_of(a.kob_type, a, b);
    return number.meaning == Meaning::kItself && a == b ? a : number;
  }
  // The types differ here, so one has a zone and the result needs it.
  if (is_date(a.kob_type) && is_date(b.kob_type)) return kZonedMoment;
  const int first = rank_of(a.kob_type), second = rank_of(b.kob_type);
  // A number beside something that is none, or two unrelated types: only a text can show both.
  if (!first || !second) return kAnyText;
  const bool is_short = a.kob_type == GX_FLOAT32_TYPE || b.kob_type == GX_FLOAT32_TYPE;
  const auto is_exact = [](const ExpressionType& type) {
    return holds_whole_numbers(type.kob_type) || is_numeric(type);
  };
  // coalesce(real, integer) stays a real, while real + integer falls through and becomes a double.
  // A real beside a plain double is not exact on either side and becomes a double both ways.
  if (is_short && how == Meeting::kChosen && (is_exact(a) || is_exact(b)))
    return {GX_FLOAT32_TYPE, 0};
  // Without a real, the higher rank decides: 16 bits beside 64 bits give 64.
  return number_of(is_short ? GX_FLOAT64_TYPE : first > second ? a.kob_type : b.kob_type, a, b);
}

// SQLite counts with whatever can be taken for a number.
ExpressionType as_number(ExpressionType type) {
  // The meaning remembers that the number came from a text, of which the digits are unknown.
  if (has_letters(type.kob_type)) return of_meaning(Meaning::kNumberOfText);
  type = any_numeric(type);
  // Unknown stays unknown and numbers keep their type; dates and blobs become doubles. Passing the
  // type twice keeps its meaning but loses its size.
  return number_of(!type.kob_type || rank_of(type.kob_type) ? type.kob_type : GX_FLOAT64_TYPE, type,
                   type);
}

// --- Rules --------------------------------------------------------------------------------------

enum class RuleWay {
  // The type stands in the rule itself; 0 there means that the expression says nothing about its
  // type.
  kFixed,
  kFirst,     // as its first operand or argument
  kCommon,    // what all have in common
  kNotFirst,  // ... but for the first
  kResults,   // ... that a CASE can have
  kCounted,   // the wider number of the operands
  kWhole,     // the wider whole number
  // Widens as PostgreSQL does, see decide.
  kSum,
  kFraction,  // however whole the arguments are
  kNumeric,   // with any digits
  // The first argument decides, unless it is unknown or a whole number beside something wider.
  kNullIf,
};
// `type` is read for kFixed alone; the other ways find theirs from the parts.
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
    {"kob_julian_day", kFloat64},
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
    {"kob_quotient", {RuleWay::kNumeric}},
    {"kob_balance", {RuleWay::kNumeric}},
    {"kob_decimal", {RuleWay::kNumeric}},
    {"kob_remainder", {RuleWay::kNumeric}},
    {"kob_divided", {RuleWay::kNumeric}},
    {"kob_average", {RuleWay::kNumeric}},
    {"kob_plus", {RuleWay::kNumeric}},
    {"kob_minus", {RuleWay::kNumeric}},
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

// Comparisons, AND, OR and the like are left out on purpose of the lookup: rule_of gives a 32-bit
// integer for what it does not find here. Names are compared letter for letter, unlike those of
// functions.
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
  // Stays 0 if there is no second argument or it does not begin with a number, and then the
  // default below applies.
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
  // Has to be known first, because E is a digit in "0x1E" but an exponent in "1E5".
  const bool is_hex = number.size() > 1 && (number[1] == 'x' || number[1] == 'X');
  if (!is_hex && number.find_first_of(".eE") != number.npos) return kFloat64;
  int64_t value = 0;
  const char* const end = number.data() + number.size();
  // Skips the "0x", which from_chars does not accept.
  const auto read = std::from_chars(number.data() + 2 * is_hex, end, value, is_hex ? 16 : 10);
  // What overflows 64 bits is a floating number in SQLite if it is decimal, as 9223372036854775808
  // is. A hexadecimal one like 0xFFFFFFFFFFFFFFFF is still an integer there, read as two's
  // complement.
  if (read.ec != std::errc()) return is_hex ? kInt64 : kFloat64;
  // Only a value that survives the cast fits: 2147483647 has 32 bits, 2147483648 needs 64.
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
      // NULL gets a fixed rule with type 0, so that it leaves the type to its neighbours.
      return is_same_word(e.word, "NULL") ? TypeRule{RuleWay::kFixed}
             : is_same_word(e.word, "TRUE") || is_same_word(e.word, "FALSE") ? kInt32
                                                                             : kText;
    case Kind::kOperator: {
      // A leading plus changes nothing in SQLite, not even a text, whereas a leading minus counts
      // and finds its rule in the table.
      if (e.is("+") && e.parts.size() == 1) return {RuleWay::kFirst};
      const auto* found = std::ranges::find(kOperatorRules, e.word, &NamedRule::name);
      return found == std::end(kOperatorRules) ? kInt32 : found->rule;
    }
    case Kind::kFunction: {
      // Its type depends on the second argument, so no entry of the table could hold it.
      if (is_same_word(e.word, "kob_shape")) return rule_of_property(e);
      // A function may be called by a quoted name.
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
  // The pointers lead into e.parts, so the result must not outlive the expression or a change of
  // its parts.
  Expressions parts;
  for (size_t i = 0; i < e.parts.size(); ++i) {
    // What is compared, WHEN, THEN, WHEN, THEN, ..., ELSE.
    const bool is_result = i > 0 && (i % 2 == 0 || i + 1 == e.parts.size());
    const bool decides = way == RuleWay::kFixed      ? false
                         : way == RuleWay::kNumeric  ? false
                         : way == RuleWay::kFirst    ? i == 0
                         : way == RuleWay::kNotFirst ? i > 0
                         : way == RuleWay::kResults  ? is_result
                                                     : true;
    if (decides) parts.push_back(&e.parts[i]);
  }
  return parts;
}

// `types` holds the parts chosen by deciding, in their order. Unknown ones drop out in the fold,
// and if nothing is known, each way has its own answer.
ExpressionType decide(RuleWay way, const std::vector<ExpressionType>& types) {
  ExpressionType all = kNothing;
  for (const ExpressionType& type : types)
    all = way == RuleWay::kCounted ? common(all, as_number(type), Meeting::kCounted)
                                   : common(all, type, Meeting::kChosen);
  switch (way) {
    case RuleWay::kCounted:
      // With nothing known, as in "? + ?", this is a provisional integer; type_beside_bound then
      // makes a numeric of it.
      return all.kob_type ? all : ExpressionType{GX_INT32_TYPE, 0};
    case RuleWay::kWhole:
      // Bit operations give whole numbers whatever they are given: 32 bits beside 64 make 64, and
      // a double or text counts as 32.
      return {holds_whole_numbers(all.kob_type) ? all.kob_type : GX_INT32_TYPE, 0};
    case RuleWay::kSum:
      // As in PostgreSQL, sums of 16 and 32 bits have 64, sums of 64 bits are numeric, and reals
      // stay reals.
      all = as_number(all);
      if (is_numeric(all) || is_number_of_text(all)) return all;
      // Usually no digits, but any number of them if the values may be fractions.
      if (all.kob_type == GX_INT64_TYPE) return numeric_with(digits_behind(all));
      return of_meaning(
          is_number_of_days(all) || may_be_fraction(all) ? all.meaning : Meaning::kItself,
          all.kob_type == GX_INT16_TYPE || all.kob_type == GX_INT32_TYPE ? GX_INT64_TYPE
          : all.kob_type == GX_FLOAT32_TYPE                              ? GX_FLOAT32_TYPE
                                                                         : GX_FLOAT64_TYPE);
    case RuleWay::kFraction:
      if (is_number_of_days(all)) return of_meaning(Meaning::kDays);
      // An average of integers is a numeric in PostgreSQL. For round, floor and their like
      // numeric_of narrows the digits afterwards.
      if (is_numeric(all) || holds_whole_numbers(all.kob_type)) return numeric_with(kAnyDigits);
      return {GX_FLOAT64_TYPE, 0};
    case RuleWay::kNullIf: {
      if (types.empty()) return kNothing;
      if (!types[0].kob_type) return types.back();  // a text beside a date
      const ExpressionType &first = types[0], &other = types.back();
      // From here on the first is whole, and only a wider partner can change it: nullif(integer,
      // numeric) is a numeric without digits behind the point, nullif(integer, real) a double.
      if (!holds_whole_numbers(first.kob_type)) return first;
      if (is_numeric(other)) return is_numeric(first) ? first : numeric_with(0);
      // Above 3 are the two floating types. Passing the first twice keeps its meaning.
      return rank_of(other.kob_type) > 3 ? number_of(GX_FLOAT64_TYPE, first, first) : first;
    }
    default:
      return all;
  }
}

// --- Values that stand together -----------------------------------------------------------------

// Beside a date, '2021-01-31' is one, and so is a Julian day. What else there is was refused or
// became a date, too (own/sql/dates_in_sql.h).
bool can_be_date(const SqlExpression& e, const ExpressionType& type) {
  return has_letters(type.kob_type) || e.kind == Kind::kNumber || e.calls("julianday");
}

// "1.005" has three behind the point.
int digits_in(std::string_view number) {
  const size_t point = number.find('.');
  // An exponent moves the point, so counting characters would tell nothing.
  if (number.find_first_of("eE") != number.npos) return kAnyDigits;
  // In "1.005" the point is at 1 of 5 characters: 5 - 1 - 1 = 3.
  return point == number.npos ? 0 : static_cast<int>(number.size() - point - 1);
}
// Without a second argument it rounds to whole numbers, and a negative one leaves no digits behind
// the point either. If it does not begin with a number, as a column does not, any count is
// possible.
int digits_of_round(const SqlExpression& round) {
  int digits = 0;
  if (round.parts.size() < 2) return digits;
  const std::string_view given = round.parts[1].text;
  const auto read = std::from_chars(given.data(), given.data() + given.size(), digits);
  return read.ec == std::errc() ? std::max(digits, 0) : kAnyDigits;
}

// What somebody writes beside the texts of dates: another one, or "unknown".
ExpressionType beside_texts_of_dates(const SqlExpression& e) {
  constexpr size_t kDayLength = 10;
  const std::string text = unquoted(e.word);
  // The search starts at 1 so that a leading minus is not taken for the dash of a date.
  if (text.find('-', 1) == text.npos || !date_in(text, 0)) return kAnyText;
  // '2021-01-31' has just 10 characters and adapts to the others; '2021-01-31 10:00' has 16 and
  // brings a time with it.
  return text.size() > kDayLength ? text_of_date(Meaning::kDate) : kNothing;
}

// "coalesce(amount, '0')", see numbers_beside_texts.h.
void let_be_numbers(const Expressions& parts, std::vector<ExpressionType>* types) {
  const auto is_number = [](const ExpressionType& type) { return holds_numbers(type.kob_type); };
  // Without a number among them texts remain texts.
  if (std::ranges::none_of(*types, is_number)) return;
  // Works on a copy, so that giving up halfway leaves the types as they were.
  std::vector<ExpressionType> without = *types;
  for (size_t i = 0; i < parts.size(); ++i) {
    // A literal counts only if it reads as a number: '0' gives way to the amount, 'none' does not.
    const bool is_text_of_one =
        parts[i]->kind == Kind::kText && DecimalNumber::read(unquoted(parts[i]->word));
    // A value bound as text has no say beside numbers.
    const bool is_bound = parts[i]->kind == Kind::kMarker && has_letters(without[i].kob_type);
    if (is_text_of_one || is_bound) without[i] = kNothing;
    // One known type that is neither a number nor gave way, such as a text column, spoils it for
    // all.
    if (without[i].kob_type && !is_number(without[i])) return;
  }
  *types = std::move(without);
}

// `types` and `parts` must match index by index. Parts that can adapt to a date lose their type
// here, so that the fold in decide ends with the type of the others.
void let_be_dates(const Expressions& parts, std::vector<ExpressionType>* types) {
  const auto is_other = [](const ExpressionType& type) {
    return type.kob_type && !is_held_as_text(type);
  };
  // Also takes away the meaning of texts of dates, which they could keep only among themselves.
  if (std::ranges::any_of(*types, is_other))  // beside those a text is what it was
    for (ExpressionType& type : *types)
      if (is_held_as_text(type)) type = kAnyText;
  const auto is_marker = [&](size_t i) { return parts[i]->kind == Kind::kMarker; };
  // are_times starts as true and so says something only together with has_held.
  bool has_held = false, are_times = true, has_texts = false;
  for (size_t i = 0; i < parts.size(); ++i) {
    const ExpressionType& type = (*types)[i];
    // Bound dates are left out, since they follow the others and must not decide what the others
    // are.
    const bool is_held = is_date(type.kob_type) && !is_marker(i);
    has_held |= is_held;
    are_times &= !is_held || type.size == GX_SIZE_TIME_ONLY;
    // A text literal that is merely a day does not count as a text either, as it adapts, too.
    has_texts |= has_letters(type.kob_type) && !is_text_of_date(type) && !is_marker(i) &&
                 !(parts[i]->kind == Kind::kText && !beside_texts_of_dates(*parts[i]).kob_type);
  }
  // A bound date is what the others are (own/sql/dates_as_texts.cpp).
  for (size_t i = 0; i < parts.size(); ++i)
    if (is_marker(i) && is_date((*types)[i].kob_type) && (has_held ? are_times : has_texts))
      (*types)[i] = kNothing;
  // Asked only now, because bound dates may just have lost their type.
  const bool has_dates = std::ranges::any_of(*types, is_date, &ExpressionType::kob_type);
  if (!has_dates && std::ranges::none_of(*types, is_text_of_date)) return;
  // With a zone the result is a zoned moment anyway, so a possible time in a text adds nothing.
  const bool has_zone = std::ranges::count(*types, GX_TIMESTAMP_TZ, &ExpressionType::kob_type) > 0;
  for (size_t i = 0; i < parts.size(); ++i) {
    // Only texts of dates are here: a literal is judged by what it says, a day, a moment or some
    // other word.
    if (!has_dates && parts[i]->kind == Kind::kText) (*types)[i] = beside_texts_of_dates(*parts[i]);
    if (!has_dates || !can_be_date(*parts[i], (*types)[i])) continue;
    // A text that is no literal may hold a time. As a date of size 0 it makes common drop the "day
    // only" of its neighbours; otherwise it simply gives way.
    const bool may_have_time = !has_zone && !(has_held && are_times) &&
                               parts[i]->kind != Kind::kText && has_letters((*types)[i].kob_type) &&
                               !is_text_of_day((*types)[i]);
    (*types)[i] = may_have_time ? ExpressionType{GX_DATE_TYPE, 0} : kNothing;
  }
}

// "CURRENT_DATE - 30" is a date, and so is each date so many days later. Two of them have a number
// of days between them.
ExpressionType date_of_sum(const SqlExpression& e, const std::vector<ExpressionType>& types) {
  // kNothing tells computed_type that this is ordinary arithmetic.
  if (types.size() != 2 || !(e.is("+") || e.is("-"))) return kNothing;
  const auto means_date = [](const ExpressionType& type) {
    return is_date(type.kob_type) || is_text_of_date(type);
  };
  const auto is_day = [&](const ExpressionType& type) {
    return means_date(type) && (type.size == GX_SIZE_DATE_ONLY || is_text_of_day(type));
  };
  const auto is_text = [&](size_t part) { return e.parts[part].kind == Kind::kText; };
  // Day minus day is a whole number of days, as in PostgreSQL, and a literal may stand for one of
  // them. Two literals tell nothing about dates.
  if (e.is("-") && (is_day(types[0]) || is_text(0)) && (is_day(types[1]) || is_text(1)) &&
      !(is_text(0) && is_text(1)))
    return of_meaning(Meaning::kDays, GX_INT32_TYPE);
  const auto is_time = [](const ExpressionType& type) { return type.size == GX_SIZE_TIME_ONLY; };
  // A day and a time make a moment: "day + time", "time + day" and "day - time", but not "time -
  // day".
  const bool has_time = is_time(types[1]) ? !is_time(types[0]) : is_time(types[0]) && e.is("+");
  if (has_time && std::ranges::all_of(types, means_date)) return {GX_DATE_TYPE, 0};
  // What is left of differences between dates may have a fraction of a day, hence a double. This
  // must follow the case of two days, which would fit here as well.
  if (e.is("-") && std::ranges::any_of(types, means_date) && (means_date(types[0]) || is_text(0)) &&
      (means_date(types[1]) || is_text(1)))
    return of_meaning(Meaning::kDays);
  const bool is_turned = !means_date(types[0]) && e.is("+");  // "30 + CURRENT_DATE"
  // The bool serves as index: 1 picks the second operand as the date if the sum is turned.
  const ExpressionType &date = types[is_turned], &days = types[!is_turned];
  // The other side may be unknown, such as a bound value, but if it is known it has to be a
  // number.
  if (!means_date(date) || (days.kob_type && !rank_of(days.kob_type))) return kNothing;
  // A Julian day is a point in time and no count of days to move a date by.
  if (e.parts[!is_turned].calls("julianday")) return kNothing;
  // "CURRENT_DATE + 30" is still a day, "CURRENT_DATE + 0.5" may have a time.
  return {GX_DATE_TYPE, is_day(date) && holds_whole_numbers(days.kob_type) ? GX_SIZE_DATE_ONLY : 0};
}

// "hour + INTERVAL '1 hour'" is a time and "t + INTERVAL '1 month'" a moment, though both are
// computed from Julian days (own/sql/standard_forms.cpp). Null for another CAST.
const SqlExpression* date_before_interval(const SqlExpression& cast) {
  // Follows the first arguments down through the calls that compute with Julian days. For
  // julianday(t, '+1 month') it sees the second argument, steps to t and returns it; for
  // julianday(t) alone there is no interval and the result is null.
  const SqlExpression* date = &cast.parts[0];
  bool has_interval = false;
  for (; !date->parts.empty(); date = &date->parts[0]) {
    const bool is_day = date->calls("julianday");
    if (!is_day && !date->calls("kob_later") && !date->calls("min")) break;
    // julianday itself moves a date only if modifiers follow its first argument.
    has_interval |= !is_day || date->parts.size() > 1;
  }
  return has_interval ? date : nullptr;
}

// --- What is computed ---------------------------------------------------------------------------

ExpressionType type_of_cast(const SqlExpression& e, const TypeOfPart& of) {
  // Casts that make dates come before the declared types, for which their word alone would not be
  // enough.
  if (const DeclaredType date = date_of_cast(e); date.kob_type) return {date};
  if (is_same_word(e.word, "double") || is_same_word(e.word, kPartOfDate))
    return of_meaning(Meaning::kPartOfDate);
  const std::string rounded = rounded_type(e.word);
  // May point into `rounded`, which therefore has to live as long as `word`.
  const std::string_view word = rounded.empty() ? e.word : std::string_view(rounded);
  const ExpressionType type = declared_as(type_of(word), word);
  if (const SqlExpression* date = date_before_interval(e); date && is_date(type.kob_type)) {
    const ExpressionType before = of(*date);
    // Otherwise the cast would turn a time of day into a full date, or below, lose the zone.
    if (before.size == GX_SIZE_TIME_ONLY) return {GX_DATE_TYPE, GX_SIZE_TIME_ONLY};
    if (before.kob_type == GX_TIMESTAMP_TZ) return kZonedMoment;
  }
  // As views have it, where both are days.
  if (e.parts[0].is("-") && holds_whole_numbers(type.kob_type) && is_number_of_days(of(e.parts[0])))
    return of_meaning(Meaning::kDays, type.kob_type);
  // A cast to a text of some length does not shorten it in SQLite, so the declared length is no
  // promise.
  return has_letters(type.kob_type) ? roomy(type.kob_type) : type;
}

// Beside what is bound, of which nobody knows the type: it may have any digits.
std::optional<ExpressionType> type_beside_bound(const ExpressionType& type, RuleWay way,
                                                const Expressions& parts,
                                                const std::vector<ExpressionType>& types) {
  const bool is_whole = holds_whole_numbers(type.kob_type);
  const auto is_bound = [&](size_t i) {
    return parts[i]->kind == Kind::kMarker && !types[i].kob_type;
  };
  // "1 + ?" may be given 0.5, so an integer would be too narrow. A double or real is not touched
  // here.
  for (size_t i = 0; i < types.size() && way == RuleWay::kCounted; ++i)
    if (is_bound(i) && (!type.kob_type || is_whole)) return numeric_with(kAnyDigits);  // "1 + ?"
  for (size_t i = 0; i < types.size(); ++i) {
    // NULL is unknown as well but brings no value that could need more room.
    if (types[i].kob_type || parts[i]->kind == Kind::kConstant) continue;
    if (is_numeric(type)) return numeric_with(kAnyDigits);
    if (is_bound(i) && type.kob_type == GX_FLOAT32_TYPE) return ExpressionType{GX_FLOAT64_TYPE, 0};
    // For coalesce(n, ?) the type remains whole, and only the meaning warns of fractions. Text
    // literals are excepted: those without a type were already found to fit the others.
    if (parts[i]->kind != Kind::kText && is_whole && type.meaning == Meaning::kItself &&
        !type.decimal_digits)
      return of_meaning(Meaning::kMayBeFraction, type.kob_type);
  }
  return std::nullopt;
}

// `type` is what the parts have in common.
ExpressionType numeric_of(const SqlExpression& e, const ExpressionType& type,
                          const std::vector<ExpressionType>& types) {
  // 1.25 * 0.5 is 0.625: two digits and one make three.
  if (e.is("*")) return numeric_with(digits_behind(types[0]) + digits_behind(types[1]));
  if (e.is("/")) return numeric_with(kAnyDigits);
  const auto is_one_of = [&](std::initializer_list<std::string_view> all) {
    return std::ranges::any_of(all, [&](std::string_view name) { return e.calls(name); });
  };
  const bool is_cut = is_one_of({"floor", "ceil", "ceiling", "trunc"}),
             is_rounded = is_cut || is_one_of({"round", "kob_rounded"}),
             has_any_digits = is_one_of({"power", "pow", "sqrt", "sign", "exp", "ln"});
  // PostgreSQL has round(integer) and its like as double precision. With a second argument, as in
  // round(n, 2), there are two types and the result stays numeric.
  if ((is_rounded || has_any_digits) && holds_whole_numbers(types[0].kob_type) && types.size() == 1)
    return roomy(GX_FLOAT64_TYPE);
  if (has_any_digits) return numeric_with(kAnyDigits);
  // floor, ceil and trunc leave no digits, round as many as its second argument says.
  if (is_rounded) return numeric_with(is_cut ? 0 : digits_of_round(e));
  // coalesce and nullif hand on a declared size such as numeric(10,2); min, max or sum keep the
  // digits but not the size.
  const bool keeps_type = e.calls("coalesce") || e.calls("nullif");
  return e.kind == Kind::kFunction && !keeps_type ? any_numeric(type) : type;
}

}  // namespace

// Empty for casts, too: rule_of has no rule for them, and their type comes from the word they
// name.
Expressions deciding_parts(const SqlExpression& e) {
  return deciding(e, rule_of(e).way);
}

ExpressionType computed_type(const SqlExpression& e, const TypeOfPart& of) {
  if (e.kind == Kind::kCast) return type_of_cast(e, of);
  // Comes before the rules, which would see just a text and lose that it means a date.
  if (is_written_date(e))
    return text_of_date(is_now(e)                          ? Meaning::kMoment
                        : is_same_word(e.word, "datetime") ? Meaning::kDate
                                                           : Meaning::kDay);
  const TypeRule rule = rule_of(e);
  if (rule.way == RuleWay::kNumeric) return numeric_with(kAnyDigits);
  // A literal with a point is exact: 1.50 is a numeric with two digits and no double. The same
  // goes for integers beyond 64 bits, which have 0 digits. It must precede the return for fixed
  // types.
  if (e.kind == Kind::kNumber && rule.type == GX_FLOAT64_TYPE)
    return numeric_with(digits_in(e.word));
  if (rule.way == RuleWay::kFixed) return roomy(rule.type);
  const Expressions parts = deciding(e, rule.way);
  // Has the order of `parts`; the steps below compare the two by index.
  std::vector<ExpressionType> types;
  for (const SqlExpression* part : parts) types.push_back(of(*part));
  if (rule.way == RuleWay::kCounted) {
    // Dates in sums have to be found before decide, which would make plain numbers of them.
    if (const ExpressionType date = date_of_sum(e, types); date.kob_type) return date;
  } else {
    let_be_numbers(parts, &types);
    let_be_dates(parts, &types);
  }
  const ExpressionType type = decide(rule.way, types);
  // Looks at the adjusted types, where a part that gave way counts as unknown.
  if (const auto other = type_beside_bound(type, rule.way, parts, types)) return *other;
  return is_numeric(type) ? numeric_of(e, type, types) : type;
}

// Counts the types as values to choose from, so a real beside an integer stays a real.
ExpressionType common_type(const ExpressionType& a, const ExpressionType& b) {
  return common(a, b, Meeting::kChosen);
}

TypedValue united(const TypedValue& a, const TypedValue& b) {
  std::vector<ExpressionType> types = {a.type, b.type};
  // Either value may be null, and then the types meet as they are.
  if (a.value && b.value) {
    let_be_numbers({a.value, b.value}, &types);
    let_be_dates({a.value, b.value}, &types);
  }
  // If the first had to give way, as '0' does beside an amount, the second value is passed on with
  // the result, since its type decided.
  const bool decides = types[0].kob_type == a.type.kob_type;
  return {common_type(types[0], types[1]), decides ? a.value : b.value};
}

ExpressionType grown_type(const ExpressionType& type, const SqlExpression& step) {
  if (!is_numeric(type) || step.kind == Kind::kName) return type;
  const std::string rounded = step.kind == Kind::kCast ? rounded_type(step.word) : "";
  // A step of which the digits cannot be told, a bound value for example, may bring any number of
  // them.
  const int digits = step.kind == Kind::kNumber ? digits_in(step.word)
                     : step.calls("round")      ? digits_of_round(step)
                     : !rounded.empty()         ? std::max<int>(type_of(rounded).decimal_digits, 0)
                                                : kAnyDigits;
  return digits > digits_behind(type) ? numeric_with(digits) : type;
}

ExpressionType declared_as(DeclaredType type, std::string_view declaration) {
  if (!is_numeric(declaration)) return {type};
  // What is too long for 64 bits is a text for clients alone.
  if (has_letters(type.kob_type)) return {{GX_INT64_TYPE, type.size - 1}, Meaning::kNumeric};
  // Later steps add and compare these counts, so a negative one must not get through.
  type.decimal_digits = std::max<int16_t>(type.decimal_digits, 0);
  return {type, is_rounded(declaration) ? Meaning::kNumeric : Meaning::kNumericOfOthers};
}

ExpressionType text_of_date(Meaning meaning) {
  return {kAnyText, meaning};
}

// The widest form of a type: texts and UUIDs get their full size, others 0, and an unknown type
// stays unknown.
ExpressionType roomy(int32_t type) {
  return {type, has_letters(type) ? kAnyText.size : type == GX_UUID_TYPE ? kUuidLength : 0};
}

// Turns the inner type into one that can be declared, where meanings have no place: days and
// moments held as texts appear as dates.
DeclaredType shown_type(const ExpressionType& type) {
  if (type.kob_type == GX_UUID_TYPE) return roomy(type.kob_type);
  switch (type.meaning) {
    case Meaning::kItself:
      return type;
    case Meaning::kDay:
      return {GX_DATE_TYPE, GX_SIZE_DATE_ONLY};
    case Meaning::kMoment:
      return kZonedMoment;
    case Meaning::kNumeric:
    case Meaning::kNumericOfOthers:
      if (type.kob_type == GX_INT64_TYPE)
        return type_of(rounded_type("numeric(" + std::to_string(type.size) + ")"));
      // Without a declared size the digits are not told either, so kAnyDigits does not leave this
      // code as if it were a scale.
      return {type.kob_type, type.size, type.size ? type.decimal_digits : int16_t{0}};
    default:
      return roomy(type.kob_type);
  }
}

}  // namespace kob::store
