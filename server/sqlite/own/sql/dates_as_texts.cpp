// Dates that are bound where SQL has texts. A column that is declared as "date" or "varchar" holds
// "2022-05-01": the Julian day that is bound for a date elsewhere would be less than all of them.
// And a number is no text to SQLite: trim(code) = ? would never hold.
#include <algorithm>
#include <functional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "own/database/columns.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/named_columns.h"
#include "own/sql/own_file.h"
#include "own/sql/sql_tree.h"
#include "own/streams/client_statements.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// Looks through one statement for the markers that meet texts. find() goes by three ways: values
// written into columns, SELECTs united column by column, and expressions. They end in add(), which
// notes a place in found_, perhaps more than once. types_ tells whether a neighbour is a text,
// origins_ which marker a name or sub-select passes on. find() moves found_ out, so an object is
// good for one call.
class TextMarkers {
 public:
  TextMarkers(Session& s, std::string_view sql, size_t num_markers)
      : s_(s),
        statement_(sql),
        types_(s, statement_),
        origins_(s, statement_, types_of_their_own(num_markers)) {}
  std::vector<DateMarker> find();

 private:
  void unite(const SqlQuery& query);
  void look_at(const SqlExpression& e);
  void meet(const SqlExpression& a, const SqlExpression& b);
  void meet(const Expressions& all);
  void write();
  void write_value(const SqlExpression& value, std::string_view column);
  static std::vector<DeclaredType> types_of_their_own(size_t num_markers);
  int marker_in(const SqlExpression& e);
  bool may_be_number(const SqlExpression& e);
  bool is_given_by_text(const SqlSelect& scope, const std::string& wanted);
  bool gives_text(const SqlQuery::Named& rows, const std::string& wanted);
  // Those that have been found since then stay numbers when numbers are bound.
  void take_numbers(size_t since) {
    // Works by position, so `since` has to be the size of found_ before the add() calls it is
    // meant for.
    for (size_t i = since; i < found_.size(); ++i) found_[i].takes_numbers = true;
  }
  void add(const SqlExpression& e, int32_t size, bool is_written) {
    // The choices are followed even where the expression itself has no marker: coalesce(code, ?)
    // adds its second part.
    if (const int place = marker_in(e)) found_.push_back({place, GX_STRING_TYPE, size, is_written});
    for (const SqlExpression* choice : choices(e)) add(*choice, size, is_written);
  }

  Session& s_;
  // Has to stand before types_ and origins_: members are initialized in this order, and both are
  // built from it.
  const SqlStatement statement_;
  ExpressionTypes types_;
  ExpressionTypes origins_;              // where each marker has a type that nothing else has
  std::set<const SqlQuery*> looked_at_;  // just now, see gives_text()
  std::set<int> counted_;                // markers of sub-selects that stand in a sum as well
  std::vector<DeclaredColumn> columns_;  // of the table that is written
  std::vector<DateMarker> found_;
};

// Marker n gets the type 999'999 + n, so the third has 1'000'002 and marker_in() gets 3 back from
// it. Types of real values have to stay below this, or they would be taken for markers.
constexpr int32_t kFirstOwnType = 1'000'000;

// The part of a WITH that a table is, or null.
const SqlQuery::Named* named_query(const SqlTable& table, const SqlQuery* query) {
  // From the inside outwards, so the nearest WITH of that name wins. A name with a schema can't
  // mean a part of a WITH.
  for (; query && table.schema.empty(); query = query->around)
    for (const SqlQuery::Named& named : query->named)
      if (is_same_word(unquoted(named.name), unquoted(table.name))) return &named;
  return nullptr;
}

std::vector<DeclaredType> TextMarkers::types_of_their_own(size_t num_markers) {
  std::vector<DeclaredType> types;
  while (types.size() < num_markers)
    types.push_back({kFirstOwnType + static_cast<int32_t>(types.size()), 0});
  return types;
}

// Its place, also of one that a sub-select gives, by a name or as its value; or 0.
int TextMarkers::marker_in(const SqlExpression& e) {
  if (e.kind == Kind::kMarker) return e.place;
  const bool is_given = e.kind == Kind::kName || e.kind == Kind::kSelect;
  // A name has the type of what it shows. With n from (SELECT ? AS n), origins_ hands on the
  // marker's own type, and the marker is found though the name stands elsewhere.
  const int32_t type = is_given ? origins_.of(e).kob_type : 0;
  return type < kFirstOwnType ? 0 : type - kFirstOwnType + 1;
}

std::vector<DateMarker> TextMarkers::find() {
  write();
  for (const SqlQuery* query : queries_of(statement_)) unite(*query);
  visit(statement_, [this](const SqlExpression& e) { look_at(e); });
  // Has to wait for the whole visit, as the sum may come after the comparison that added the
  // marker. counted_ may also hold 0, for names without a marker; that does no harm, since add()
  // leaves out place 0.
  std::erase_if(found_, [this](const auto& marker) { return counted_.contains(marker.place); });
  return std::move(found_);
}

// SELECTs whose rows come together.
void TextMarkers::unite(const SqlQuery& query) {
  for (const Expressions& all : united_columns(query)) meet(all);
}

void TextMarkers::look_at(const SqlExpression& e) {
  constexpr std::string_view kMeeting[] = {
      "=", "<>", "<", "<=", ">", ">=", "IS", "LIKE", "GLOB", "REGEXP", "BETWEEN"};
  Expressions all;
  for (const SqlExpression& part : e.parts) all.push_back(&part);
  const size_t before = found_.size();
  for (const SqlExpression* part : texts_for(e)) add(*part, 0, false);
  take_numbers(before);
  if (e.calls("nullif")) return meet(all);
  // Comes after take_numbers(), so that a marker in a cast to text isn't marked there as one that
  // stays a number.
  if (e.kind == Kind::kCast && !date_of_cast(e).kob_type && has_letters(type_of(e.word).kob_type))
    add(e.parts[0], 0, false);
  // What CASE or coalesce may give comes together as one value, so a text among the choices makes
  // texts of the markers beside it.
  meet(choices(e));
  if (e.kind != Kind::kOperator) return;
  if (e.is("+") || e.is("-"))
    for (const SqlExpression* part : all)
      if (part->kind == Kind::kName) counted_.insert(marker_in(*part));
  if (e.is("||"))
    for (const SqlExpression* part : all) add(*part, 0, false);
  if (e.is("IN")) return meet(e.parts[0], e.parts[1]);
  if (std::ranges::find(kMeeting, e.word) == std::end(kMeeting)) return;
  // Without a list on the left all operands meet at once, the three of BETWEEN too. (a, b) BETWEEN
  // (?, ?) AND (?, ?) has to be taken bound by bound, so that a meets the first of each pair and b
  // the second.
  if (e.parts[0].kind != Kind::kList) return meet(all);
  for (size_t i = 1; i < all.size(); ++i) meet(e.parts[0], e.parts[i]);
}

// Row by row where there are rows, and with whatever a list or a SELECT gives.
void TextMarkers::meet(const SqlExpression& a, const SqlExpression& b) {
  if (a.kind == Kind::kList && b.kind == Kind::kList) {
    // (a, b) IN ((1, ?), (2, ?)) has lists within the list: each row comes back here and is paired
    // by place. Without rows the shorter list ends the pairing.
    const bool has_rows = !b.parts.empty() && b.parts[0].kind == Kind::kList;
    for (const SqlExpression& row : b.parts)
      if (has_rows) meet(a, row);
    for (size_t i = 0; !has_rows && i < std::min(a.parts.size(), b.parts.size()); ++i)
      meet({&a.parts[i], &b.parts[i]});
    return;
  }
  // code IN ('x', ?) becomes code, 'x' and ? in one meeting, so a text anywhere among them counts
  // for the marker. A SELECT on the right stays one operand.
  Expressions all = {&a};
  if (b.kind != Kind::kList) all.push_back(&b);
  for (const SqlExpression& part : b.parts)
    if (b.kind == Kind::kList) all.push_back(&part);
  meet(all);
}

// "(SELECT trim(code) AS w FROM t)", of which the name is w; also in a WITH or a view.
bool TextMarkers::is_given_by_text(const SqlSelect& scope, const std::string& wanted) {
  return std::ranges::any_of(scope.tables, [&](const SqlTable& table) {
    if (table.query) return gives_text({{}, {}, table.query}, wanted);
    // Asked before the views, because a WITH hides a view of the same name.
    if (const SqlQuery::Named* named = named_query(table, scope.query))
      return gives_text(*named, wanted);
    const std::string view = shown_by(s_, found_table(s_, table));
    if (view.empty()) return false;
    // The view's text is read as a statement of its own, whose first part of a WITH has to be the
    // view. No types are needed for its markers, hence 0.
    TextMarkers shown(s_, view, 0);
    return shown.gives_text(shown.statement_.query().named[0], wanted);
  });
}

bool TextMarkers::gives_text(const SqlQuery::Named& rows, const std::string& wanted) {
  if (!rows.columns.empty() && has_star(*rows.query)) return false;  // of which nobody knows each
  if (!looked_at_.insert(rows.query.get()).second) return false;     // a recursive one asks itself
  const auto gives_it = [&](const auto& select) {
    for (size_t i = 0; i < select->items.size(); ++i) {
      const SqlSelect::Item& item = select->items[i];
      const std::string name =
          i < rows.columns.size() ? unquoted(rows.columns[i]) : name_of(*select, item);
      // The first column of that name decides for its SELECT. Of several united SELECTs one that
      // gives a text is enough.
      if (is_same_word(name, wanted)) return !may_be_number(item.value);
    }
    return is_given_by_text(*select, wanted);  // by a "*"
  };
  const bool is_it = std::ranges::any_of(rows.query->selects, gives_it);
  // Taken out again, so that a later question about the same query gets a real answer and not the
  // false of a recursion.
  looked_at_.erase(rows.query.get());
  return is_it;
}

// Columns that aren't of texts hold what they are given, and so does JSON: there 5 is no '5'.
bool TextMarkers::may_be_number(const SqlExpression& e) {
  if (e.kind == Kind::kName) {
    const std::string declaration = types_.declaration(e);
    if (!declaration.empty()) return !makes_texts(declaration);
    // A computed column has no declaration, so the tables of its scope are asked. Where none of
    // them gives a text, it counts as a possible number.
    return !e.scope || !is_given_by_text(*e.scope, unquoted(column_in(e.word)));
  }
  if (e.kind == Kind::kSelect) {
    const auto& items = e.query->selects[0]->items;
    return !items.empty() && may_be_number(items[0].value);
  }
  if (e.is("->>") || e.calls("json_extract")) return true;
  const auto is_one = [this](const SqlExpression& part) { return may_be_number(part); };
  if (const Expressions chosen = choices(e); !chosen.empty())
    return std::ranges::any_of(chosen, [&](const auto* one) { return is_one(*one); });
  // These hand on a number if they are given one, so their arguments decide. Anything else, such
  // as trim(code), ends as false.
  const bool is_meant = e.is("+") || is_same_word(e.word, "abs") || gives_argument(e.word);
  return is_meant && std::ranges::any_of(e.parts, is_one);
}

void TextMarkers::meet(const Expressions& all) {
  const std::function<bool(const SqlExpression*)> is_marker = [&](const SqlExpression* e) {
    const Expressions chosen = choices(*e);
    // coalesce(?, ?) is as unknown as a single marker. The test for empty is needed, because
    // all_of() holds for no choices at all.
    return marker_in(*e) || (!chosen.empty() && std::ranges::all_of(chosen, is_marker));
  };
  const auto is_text = [&](const SqlExpression* e) {
    return !is_marker(e) && has_letters(types_.of(*e).kob_type);
  };
  // Both sides are needed: "? = ?" tells nothing about either marker, and a comparison without a
  // text is none of this class's concern.
  if (std::ranges::none_of(all, is_marker) || std::ranges::none_of(all, is_text)) return;
  const bool are_times =
      std::ranges::any_of(all, [](const SqlExpression* e) { return e->calls("time"); });
  const size_t before = found_.size();
  for (const SqlExpression* e : all) add(*e, are_times ? GX_SIZE_TIME_ONLY : 0, false);
  // One operand that may hold numbers is enough: as a text, a bound 5 wouldn't equal the 5 that is
  // held there.
  if (std::ranges::any_of(all, [&](const auto* e) { return may_be_number(*e); }))
    take_numbers(before);
}

void TextMarkers::write_value(const SqlExpression& value, std::string_view column) {
  // A plain value is passed over early, but a CASE has to go on, since its markers lie in the
  // choices.
  if (!marker_in(value) && choices(value).empty()) return;
  for (const auto& [name, declaration] : columns_) {
    if (!is_same_word(name, unquoted(column)) || !has_letters(type_of(declaration).kob_type))
      continue;
    const size_t before = found_.size();
    add(value, size_of_date_text(declaration), true);
    if (!makes_texts(declaration)) take_numbers(before);
  }
}

void TextMarkers::write() {
  if (statement_.verb() != "INSERT" && statement_.verb() != "UPDATE") return;
  columns_ = declared_columns(s_, name_of(statement_.target()));
  for (const SqlStatement::Set& set : statement_.sets()) {
    if (set.columns.size() == 1) write_value(set.value, set.columns[0]);
    // SET (a, b) = (?, ?) is paired by place. A row that a SELECT gives is no list and is left out
    // here.
    for (size_t i = 0; i < std::min(set.columns.size(), set.value.parts.size()); ++i)
      if (set.value.kind == Kind::kList) write_value(set.value.parts[i], set.columns[i]);
  }
  if (!statement_.source()) return;
  std::vector<std::string_view> names = statement_.columns();
  // INSERT without names fills the columns in the order in which the table declares them.
  if (names.empty())
    for (const DeclaredColumn& column : columns_) names.push_back(column.name);
  for (const auto& select : statement_.source()->selects)
    for (size_t i = 0; i < std::min(names.size(), select->items.size()); ++i)
      write_value(select->items[i].value, names[i]);
}

}  // namespace

void tell_types(Session& s, Statement& to, const MarkerTypes& types) {
  // A statement is looked through once, and what was found serves later calls, even if it was
  // nothing.
  if (!to.ok() || to.prepared().texts) return;
  bool may_meet_texts = false;
  // Places count from 1, the types from 0. Without a date or number at a place not yet known as a
  // date, the search is spared, and a later call with other types may still make it.
  for (size_t i = 0; i < types.size(); ++i)
    may_meet_texts |= (types[i] == GX_DATE_TYPE || holds_numbers(types[i])) &&
                      !to.date_at(static_cast<int>(i) + 1);
  if (!may_meet_texts) return;

  std::vector<DateMarker> texts = TextMarkers(s, to.prepared().sqlites_sql(), types.size()).find();
  // "date(seen) < ?" compares dates by now.
  std::erase_if(texts, [&](const DateMarker& marker) { return to.date_at(marker.place); });
  to.prepared().texts = std::move(texts);
}

}  // namespace kob::store
