// The types of what SQL computes: rules that need nothing but the text, and the types of the
// columns that it names. A function that gives something else than a text has a line in
// kFunctionRules.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_TYPE_RULES_H_
#define KOB_SERVER_SQLITE_OWN_SQL_TYPE_RULES_H_

#include <functional>
#include <string_view>

#include "own/sql/expression_types.h"

namespace kob::store {

// Of an expression that is no name, marker or sub-select. `of` tells the type of one of its parts.
using TypeOfPart = std::function<ExpressionType(const SqlExpression&)>;
ExpressionType computed_type(const SqlExpression& e, const TypeOfPart& of);
// Those of its parts whose types are asked for.
Expressions deciding_parts(const SqlExpression& e);

// Two values that stand in one column of a UNION: what they have in common, and the one that
// decides about it.
struct TypedValue {
  ExpressionType type;
  const SqlExpression* value = nullptr;  // where it is no "*"
};
TypedValue united(const TypedValue& a, const TypedValue& b);
// Of a column of a recursive query, when a further SELECT gives `step` for it: "f * 1.05" has more
// digits each time.
ExpressionType grown_type(const ExpressionType& type, const SqlExpression& step);
// What holds the values of both as well as they do.
ExpressionType common_type(const ExpressionType& a, const ExpressionType& b);

// Of a column or a CAST.
ExpressionType declared_as(DeclaredType type, std::string_view declaration);
// With room for all that it may be.
ExpressionType roomy(int32_t kob_type);
// A text that is a date.
ExpressionType text_of_date(Meaning meaning);
// As clients have the values.
DeclaredType shown_type(const ExpressionType& type);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_TYPE_RULES_H_
