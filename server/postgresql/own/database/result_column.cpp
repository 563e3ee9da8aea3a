/*
 * Turns libpq's description of a result into the columns that the rest of the program reads. Each
 * type's number is looked up in a fixed table or among the shape types of the database, which
 * gives its name and the form of its cells. One pass over all columns settles whether the result
 * is asked for in binary, and a second one fills them in. Last, the columns with extras go to the
 * end, so the order here may differ from PostgreSQL's.
 */
#include "own/database/result_column.h"

#include <algorithm>
#include <iterator>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// Numbers of types never change (pg_type.dat).
struct KnownType {
  Oid id;
  const char* name;
  Form in_binary, as_text;
};
// A type listed here may come in binary, so its first form must fit PostgreSQL's binary layout;
// the second is for results that come as text.
constexpr KnownType kKnown[] = {
    {16, "bool", Form::kBool, Form::kBool},
    {17, "bytea", Form::kBytes, Form::kBytes},
    {18, "char", Form::kText, Form::kText},
    {19, "name", Form::kText, Form::kText},
    {20, "int8", Form::kInt64, Form::kDecimal},
    {21, "int2", Form::kInt16, Form::kDecimal},
    {23, "int4", Form::kInt32, Form::kDecimal},
    {25, "text", Form::kText, Form::kText},
    {26, "oid", Form::kUnsigned, Form::kDecimal},
    {114, "json", Form::kText, Form::kText},
    {142, "xml", Form::kText, Form::kText},
    {700, "float4", Form::kFloat32, Form::kDecimal},
    {701, "float8", Form::kFloat64, Form::kDecimal},
    {705, "unknown", Form::kText, Form::kText},
    {790, "money", Form::kMoney, Form::kPrice},
    {1042, "bpchar", Form::kText, Form::kText},
    {1043, "varchar", Form::kText, Form::kText},
    {1082, "date", Form::kDays, Form::kText},
    {1083, "time", Form::kTimeOfDay, Form::kText},
    {1114, "timestamp", Form::kMoment, Form::kText},
    {1184, "timestamptz", Form::kMomentWithZone, Form::kText},
    {1700, "numeric", Form::kNumeric, Form::kDecimal},
    {2950, "uuid", Form::kUuid, Form::kUuid},
};
// The id 0 is what marks a type as unknown for columns_of().
constexpr KnownType kOther = {0, "other", Form::kText, Form::kText};

KnownType type_of_id(Oid id) {
  const auto* known = std::ranges::find(kKnown, id, &KnownType::id);
  return known == std::end(kKnown) ? kOther : *known;
}
KnownType type_of_id(Oid id, const ShapeTypes& shapes) {
  // An id of 0 stands for a type that this database doesn't have, and must match nothing.
  if (id && id == shapes.geometry) return {id, "geometry", Form::kBytes, Form::kBytes};
  if (id && id == shapes.geography) return {id, "geography", Form::kBytes, Form::kBytes};
  return type_of_id(id);
}

// "varchar(20)", "numeric(10,2)". What a type may say more closely is one number.
std::string with_size(const KnownType& type, int modifier) {
  constexpr int kHead = 4;  // which counts for a length
  const std::string name = type.name;
  if (modifier < kHead) return name;
  if (name == "varchar" || name == "bpchar")
    return name + "(" + std::to_string(modifier - kHead) + ")";
  if (name != "numeric") return name;
  // For numeric(10,2) the modifier is 655366: less 4 it is 10 << 16 | 2, so there are 10 digits.
  const int sizes = modifier - kHead, digits = sizes >> 16 & 0xffff;
  // Extends the sign of 11 bits: 2 stays 2, while 0x7fd becomes 0x3fd - 0x400 = -3.
  const int behind_point = ((sizes & 0x7ff) ^ 0x400) - 0x400;  // below 0 for whole thousands
  return name + "(" + std::to_string(digits) + "," + std::to_string(behind_point) + ")";
}

// Puts each column with extras behind all others, and tells that of the shapes where it is.
void hide_extras(ResultColumns* result) {
  std::vector<ResultColumn>& columns = result->columns;
  std::vector<ResultColumn> hidden;
  for (size_t i = 0; i < columns.size();) {
    const ResultColumn& column = columns[i];
    const std::u16string_view name = column.name;
    const bool may_be = column.type == "bytea" && name.ends_with(u"_kob");
    const auto shape = std::ranges::find_if(columns, [&](const ResultColumn& c) {
      // A shape that has its extras already is passed over, so that of two pairs with the same
      // names each keeps its own.
      return may_be && c.extras < 0 && c.type == "geometry" && c.table == column.table &&
             c.name == name.substr(0, name.size() - 4);
    });
    if (!may_be || shape == columns.end()) {
      ++i;
      continue;
    }
    // For now a place among the hidden ones; the final one is known only when all have been taken
    // out.
    shape->extras = static_cast<int>(hidden.size());
    hidden.push_back(column);
    columns.erase(columns.begin() + static_cast<ptrdiff_t>(i));
  }
  if (hidden.empty()) return;
  // With "shape", "shape_kob", "id" two columns remain, and the extras of "shape" become 0 + 2.
  for (ResultColumn& column : columns)
    if (column.extras >= 0) column.extras += static_cast<int>(columns.size());
  result->num_hidden = static_cast<int>(hidden.size());
  std::ranges::move(hidden, std::back_inserter(columns));
}

}  // namespace

ResultColumns columns_of(const PGresult* description, const ShapeTypes& shapes) {
  ResultColumns result;
  const int count = PQnfields(description);
  const auto is_known = [&](int i) { return type_of_id(PQftype(description, i), shapes).id != 0; };
  result.are_binary = true;
  // The format is one for the whole result, so a single unknown type makes all columns come as
  // text.
  for (int i = 0; i < count; ++i) result.are_binary &= is_known(i);
  for (int i = 0; i < count; ++i) {
    const KnownType type = type_of_id(PQftype(description, i), shapes);
    ResultColumn& column = result.columns.emplace_back();
    column.name = from_utf8(PQfname(description, i));
    column.type = with_size(type, PQfmod(description, i));
    column.type_id = PQftype(description, i);
    column.modifier = PQfmod(description, i);
    column.table = PQftable(description, i);
    column.place = PQftablecol(description, i);
    // Kept before hide_extras() moves columns, since values are fetched from the answer by this
    // place.
    column.received = i;
    column.form = result.are_binary ? type.in_binary : type.as_text;
    column.is_in_hex =
        !result.are_binary && (type.as_text == Form::kBytes || type.as_text == Form::kUuid);
  }
  hide_extras(&result);
  return result;
}

bool takes_any_bytes(Oid type) {
  // An unknown type falls back to kOther, whose form is text, and so takes them.
  const Form form = type_of_id(type).in_binary;
  return form == Form::kBytes || form == Form::kText;
}

}  // namespace kob::store
