#include "own/sql/compared_blanks.h"

#include <algorithm>
#include <optional>
#include <set>
#include <string_view>
#include <utility>

#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/own_file.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/type_rules.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// What the blanks at the end of a value say. A text that stands there or is bound goes by what it
// meets.
enum class Blanks { kAny, kPadded, kVarying, kCounted };

bool is_null_if(const SqlExpression& e) {
  return e.calls("nullif") && e.parts.size() == 2;
}

// Where a value comes from that a function or CASE gives as it is. The first one says what all of
// them are: of a CASE that is what stands behind ELSE.
Expressions sources(const SqlExpression& e) {
  if (is_null_if(e)) return {&e.parts[0], &e.parts[1]};
  Expressions all = choices(e);
  const bool has_else = e.kind == Kind::kCase && e.parts.size() % 2 == 0;
  if (has_else) std::ranges::rotate(all, all.end() - 1);
  return all;
}

std::string trimmed(std::string_view value) {
  return "rtrim(" + std::string(value) + ", ' ')";
}

// What an index of the other column finds. A varchar may have blanks behind the code, which come
// before '!'. Hardly any has them: who plans a join has to know that.
std::string found_by_other(std::string_view padded, std::string_view column, Blanks blanks) {
  const std::string other(column), code = trimmed(padded);
  if (blanks == Blanks::kCounted) return other + " = " + code;
  return "(" + other + " = " + code + " OR likelihood(" + other + " > " + code + ", 0.0)) AND " +
         other + " < " + code + " || '!'";
}

bool demands(const SqlExpression& condition, const SqlExpression& e) {
  const auto does = [&](const SqlExpression& part) { return demands(part, e); };
  return &condition == &e || (condition.is("AND") && std::ranges::any_of(condition.parts, does));
}

// Have all rows to meet it? There what is unknown counts as what is false.
bool is_demanded(const SqlExpression& e, const SqlSelect& select) {
  const auto does = [&](const SqlExpression& condition) { return demands(condition, e); };
  return std::ranges::any_of(select.conditions, does);
}

class ComparedBlanks {
 public:
  // `is_kept`: by a definition, whose tables may get other indexes.
  ComparedBlanks(Session& s, const WordedText& text, bool is_kept, SqlEdits* edits)
      : s_(s), text_(text), is_kept_(is_kept), types_(text.types(s)), edits_(*edits) {}

  void look_at(const SqlExpression& e);
  // "SELECT town FROM parcels UNION SELECT name FROM towns" has the type of the first one.
  void unite(const Expressions& all);
  // See Wording.
  std::string unless() const { return unless_.empty() ? "" : "SELECT 1 WHERE " + unless_; }

 private:
  // A char(n), and what it meets.
  struct Meeting {
    const SqlExpression *padded, *other;
    Blanks blanks;  // of the other one
    bool are_columns() const { return padded->kind == Kind::kName && other->kind == Kind::kName; }
  };

  bool may_be_padded(const SqlExpression& e);
  Blanks blanks_of(const SqlExpression& e);
  Blanks blanks_of(const Expressions& all);
  Blanks blanks_of_null_if(const SqlExpression& e);
  std::optional<Meeting> meeting(const SqlExpression& a, const SqlExpression& b);
  const SqlTable* table_of(const SqlExpression& name);
  bool makes_index();
  bool is_as_text(const SqlExpression& name);
  bool has_index(const SqlTable& table, const SqlExpression& name);
  bool is_run_once(const SqlExpression& select);
  bool is_repeatable(const SqlExpression& e);
  bool meet_by_index(const SqlExpression& comparison);
  bool meet_apart(const SqlExpression& in);
  void meet(const SqlExpression& comparison, const SqlExpression& a, const SqlExpression& b);
  void compare_null(const SqlExpression& a, const SqlExpression& b);
  void change(const SqlExpression& e, const char* before, const char* behind);
  void change_value(const SqlExpression& e, const char* before, const char* behind);
  void trim(const SqlExpression& e) { change_value(e, "rtrim(", ", ' ')"); }

  Session& s_;
  const WordedText& text_;
  const bool is_kept_;
  ExpressionTypes& types_;
  SqlEdits& edits_;
  std::set<std::pair<const SqlExpression*, std::string_view>> changed_;
  std::string unless_;
};

// Asks for no types: those of numbers go by their rows.
bool ComparedBlanks::may_be_padded(const SqlExpression& e) {
  if (e.kind == Kind::kCast) return is_padded(e.word);
  if (e.kind == Kind::kSelect) return may_be_padded(e.query->selects[0]->items[0].value);
  const auto may_be = [this](const SqlExpression& one) { return may_be_padded(one); };
  if (e.kind == Kind::kFunction)  // "max(town)", too
    return gives_argument(e.word) && std::ranges::any_of(e.parts, may_be);
  if (e.kind != Kind::kName)
    return std::ranges::any_of(sources(e), [&](const auto* one) { return may_be(*one); });
  const std::string declared = types_.declaration(e);
  return declared.empty() ? !types_.holds_anything(e) : is_padded(declared);
}

Blanks ComparedBlanks::blanks_of(const Expressions& all) {
  for (const SqlExpression* one : all)
    if (const Blanks blanks = blanks_of(*one); blanks != Blanks::kAny) return blanks;
  return Blanks::kAny;
}

Blanks ComparedBlanks::blanks_of(const SqlExpression& e) {
  if (e.kind == Kind::kText || e.kind == Kind::kMarker) return Blanks::kAny;
  if (e.kind == Kind::kSelect) return blanks_of({&e.query->selects[0]->items[0].value});
  if (const Expressions all = sources(e); !all.empty() && !is_null_if(e)) return blanks_of(all);
  const std::string declared = e.kind == Kind::kName   ? types_.declaration(e)
                               : e.kind == Kind::kCast ? std::string(e.word)
                                                       : "";
  const ExpressionType type = types_.of(e);
  if (!has_letters(type.kob_type)) return Blanks::kAny;
  if (is_null_if(e)) return blanks_of_null_if(e);
  if (type.meaning == Meaning::kPadded || (e.kind == Kind::kCast && is_padded(declared)))
    return Blanks::kPadded;
  const bool is_given = e.kind == Kind::kName && type.size < roomy(type.kob_type).size;
  return is_given || has_letters_of(declared, "var") ? Blanks::kVarying : Blanks::kCounted;
}

// It gives what it has compared, as which a varchar is a text.
Blanks ComparedBlanks::blanks_of_null_if(const SqlExpression& e) {
  const std::optional<Meeting> met = meeting(e.parts[0], e.parts[1]);
  const bool is_padded =
      met ? met->blanks != Blanks::kCounted : blanks_of(e.parts[0]) == Blanks::kPadded;
  return is_padded ? Blanks::kPadded : Blanks::kCounted;
}

auto ComparedBlanks::meeting(const SqlExpression& a, const SqlExpression& b)
    -> std::optional<Meeting> {
  const bool has_number = a.kind == Kind::kNumber || b.kind == Kind::kNumber;
  if (has_number || (!may_be_padded(a) && !may_be_padded(b))) return std::nullopt;
  const Blanks first = blanks_of(a), second = blanks_of(b);
  if ((first == Blanks::kPadded) == (second == Blanks::kPadded)) return std::nullopt;
  return first == Blanks::kPadded ? Meeting{&a, &b, second} : Meeting{&b, &a, first};
}

// Each side only once, though it may meet many.
void ComparedBlanks::change(const SqlExpression& e, const char* before, const char* behind) {
  if (changed_.emplace(&e, behind).second) edits_.surround(e.text, before, behind);
}

void ComparedBlanks::change_value(const SqlExpression& e, const char* before, const char* behind) {
  if (e.kind != Kind::kSelect) return change(e, before, behind);
  for (const auto& select : e.query->selects) change_value(select->items[0].value, before, behind);
}

// "name IN (town, told)": IN goes by its left side, and the name meets each of them in its own way.
bool ComparedBlanks::meet_apart(const SqlExpression& in) {
  const SqlExpression& other = in.parts[0];
  const bool is_negated = Tokens({other.text.end(), in.text.end()}).is("NOT");
  std::string codes;
  for (const SqlExpression& one : in.parts[1].parts) {
    const std::optional<Meeting> met = meeting(other, one);
    if (!met || met->padded == &other || met->blanks == Blanks::kCounted) continue;
    codes += (is_negated ? " AND NOT (" : " OR (") + trimmed(other.text) + " = ";
    codes += met->are_columns() ? std::string(one.text) + " AND " +
                                      found_by_other(one.text, other.text, met->blanks) + ")"
                                : trimmed(one.text) + ")";
  }
  // What is bound has one place.
  if (codes.empty() || codes.find('?') != codes.npos) return false;
  edits_.surround(in.text, "(", codes + ")");
  return true;
}

// The one of the tables around it that has the column.
const SqlTable* ComparedBlanks::table_of(const SqlExpression& name) {
  const std::string owner = unquoted(owner_in(name.word));
  for (const SqlTable& table : name.scope->tables)
    if ((owner.empty() || is_same_word(unquoted(table.called()), owner)) &&
        table.arguments.empty() &&
        types_.of_column(*name.scope, table, column_in(name.word)).kob_type)
      return &table;
  return nullptr;
}

// Does SQLite make one by itself? Else the statement may need only some of the rows.
bool ComparedBlanks::makes_index() {
  Statement row = s_.database.prepare("EXPLAIN QUERY PLAN " + std::string(explained(text_.sql())));
  while (row.step())
    if (row.bytes(3).find("AUTOMATIC") != std::string_view::npos) return true;
  return false;
}

// "parcels JOIN towns ON name = town", where no index has the names: SQLite makes one by
// itself, but not of what is computed from them. As long as none has blanks at its end they are
// compared as texts.
bool ComparedBlanks::is_as_text(const SqlExpression& name) {
  const SqlTable* const table = is_kept_ ? nullptr : table_of(name);
  if (!table || has_index(*table, name) || !makes_index()) return false;
  const Statement row = s_.database.prepare(with_clause(name.scope->query) + "SELECT " +
                                            std::string(name.word) + from_clause(*name.scope));
  const Origin column = row.ok() ? row.origin(0) : Origin();
  if (!column) return false;
  const std::string question = "EXISTS (SELECT 1 FROM " + quoted(column.table) + " WHERE " +
                               quoted(column.column) + " GLOB '* ')";
  if (s_.database.prepare("SELECT 1 WHERE " + question).step()) return false;
  if (unless_.find(question) == unless_.npos) add_to(unless_, question, " OR ");
  return true;
}

bool ComparedBlanks::has_index(const SqlTable& table, const SqlExpression& name) {
  const FoundTable found = table.query ? FoundTable() : found_table(s_, table);
  if (found.schema.empty()) return false;  // a table expression
  Statement row = s_.database.prepare(
      "SELECT 1 FROM pragma_index_list(?1, ?2) AS of_table, pragma_index_info(of_table.name, ?2) "
      "AS of_index WHERE seqno = 0 AND of_index.name = ?3 COLLATE NOCASE");
  row.bind(1, std::string_view(found.name)).bind(2, std::string_view(found.schema));
  return row.bind(3, std::string_view(unquoted(column_in(name.word)))).step();
}

// Or does it go by the rows of the tables around it? Those of a trigger stay.
bool ComparedBlanks::is_run_once(const SqlExpression& select) {
  const std::string rows(text_.rows_around());
  return s_.database
      .prepare(with_clause(select.scope->query) + "SELECT 1 IN " + std::string(select.text) +
               (rows.empty() ? "" : " FROM " + rows))
      .ok();
}

// "code IN (SELECT town FROM parcels)", where the code is a varchar: an index of its table finds
// those of the codes that are a town.
bool ComparedBlanks::meet_by_index(const SqlExpression& comparison) {
  if (!comparison.is("IN") && !comparison.is("=")) return false;
  const SqlExpression &code = comparison.parts[0], &towns = comparison.parts[1];
  if (code.kind != Kind::kName || !code.scope || towns.kind != Kind::kSelect) return false;
  const std::string_view between(code.text.end(), towns.text.begin());
  const std::optional<Meeting> met = meeting(code, towns);
  if (!met || met->other != &code || met->blanks != Blanks::kVarying || Tokens(between).is("NOT") ||
      !is_demanded(comparison, *code.scope))
    return false;
  const SqlTable* const table = table_of(code);
  if (!table || table->query || !(is_kept_ || has_index(*table, code)) || !is_run_once(towns))
    return false;
  const std::string column = "kob_codes." + std::string(column_in(code.word)),
                    town = "kob_towns.town";
  const bool is_one = comparison.is("=");
  edits_.replace(between, " IN ");
  edits_.surround(
      towns.text, is_one ? "(WITH kob_towns (town) AS (SELECT " : "(WITH kob_towns (town) AS ",
      (is_one ? ") SELECT " : " SELECT ") + column + " FROM " + std::string(table->text) +
          " AS kob_codes JOIN kob_towns ON " + trimmed(column) + " = " + town + " AND " +
          found_by_other(town, column, met->blanks) + ")");
  const SqlQuery& query = *towns.query;
  if (query.selects.size() > 1 || query.selects[0]->items[0].value.kind != Kind::kName) trim(towns);
  return true;
}

// Can it stand there twice as it is? What is bound has one place.
bool ComparedBlanks::is_repeatable(const SqlExpression& e) {
  bool is_clear = e.kind != Kind::kMarker && !e.query;
  const auto look = [&](const SqlExpression& a, const SqlExpression& b) {
    const std::optional<Meeting> met = meeting(a, b);
    is_clear &= !met || met->blanks == Blanks::kAny;
  };
  visit_pairs(e, look);
  if (is_null_if(e)) look(e.parts[0], e.parts[1]);
  return is_clear &&
         std::ranges::all_of(e.parts, [this](const auto& part) { return is_repeatable(part); });
}

// What a comparison has on both sides, or one of the pairs that it has.
void ComparedBlanks::meet(const SqlExpression& comparison, const SqlExpression& a,
                          const SqlExpression& b) {
  if (a.is("COLLATE") || b.is("COLLATE")) return;
  std::optional<Meeting> met = meeting(a, b);
  // "name = coalesce(town, told)", too
  const bool finds_varying = met && met->other->kind == Kind::kName &&
                             met->blanks == Blanks::kVarying && is_repeatable(*met->padded),
             has_indexes = met && (met->are_columns() || finds_varying) && comparison.is("=");
  if (has_indexes && met->blanks == Blanks::kVarying && is_as_text(*met->other))
    met->blanks = Blanks::kCounted;
  if (has_indexes)
    edits_.surround(
        comparison.text, "(",
        " AND " + found_by_other(met->padded->text, met->other->text, met->blanks) + ")");
  for (const SqlExpression* side : {&a, &b})  // "coalesce(town, told)" may be a text
    if (!sources(*side).empty() && may_be_padded(*side) && blanks_of(*side) == Blanks::kPadded)
      trim(*side);
  if (!met) return;
  const SqlExpression& other = *met->other;
  const bool has_blanks = other.kind == Kind::kMarker || other.word.ends_with(" '");
  if (met->blanks == Blanks::kVarying || (met->blanks == Blanks::kAny && has_blanks)) trim(other);
  if (met->blanks != Blanks::kCounted) return;
  const bool is_alone = is_comparison(comparison) && !comparison.is("IN");  // with the other side
  if (has_indexes) {
    if (met->other == &a) change(a, "(", ") COLLATE RTRIM");
  } else if (met->padded->kind == Kind::kName &&
             (met->padded == &a || (is_alone && other.kind != Kind::kName))) {
    // An index of the char(n) finds it. A blank at the end becomes a character that none has there.
    change_value(other, "rtrim(replace(", " || char(1), ' ' || char(1), char(2)), char(1))");
  } else {
    change(a, "(", ") COLLATE BINARY");
  }
}

// "nullif(name, town)", which gives the name as it is.
void ComparedBlanks::compare_null(const SqlExpression& a, const SqlExpression& b) {
  if (const std::optional<Meeting> met = meeting(a, b))
    change(a, "(", met->blanks == Blanks::kCounted ? ") COLLATE BINARY" : ") COLLATE RTRIM");
}

void ComparedBlanks::look_at(const SqlExpression& e) {
  if (e.kind == Kind::kCast && is_padded(e.word)) trim(e);
  if (is_null_if(e)) compare_null(e.parts[0], e.parts[1]);
  if (meet_by_index(e) || (e.is("IN") && meet_apart(e))) return;
  visit_pairs(e, [&](const SqlExpression& a, const SqlExpression& b) { meet(e, a, b); });
}

void ComparedBlanks::unite(const Expressions& all) {
  const auto may_be = [this](const SqlExpression* one) { return may_be_padded(*one); };
  if (std::ranges::none_of(all, may_be) || blanks_of(all) != Blanks::kPadded) return;
  for (const SqlExpression* one : all)
    if (blanks_of(*one) > Blanks::kPadded) trim(*one);
}

Wording word(Session& s, const WordedText& text, bool is_kept) {
  const SqlStatement& statement = text.tree();
  if (!statement.is_whole()) return {};
  SqlEdits edits(text.sql());
  ComparedBlanks blanks(s, text, is_kept, &edits);
  visit(statement, [&](const SqlExpression& e) { blanks.look_at(e); });
  for (const SqlQuery* query : queries_of(statement))
    if (query->is_distinct)
      for (const Expressions& all : united_columns(*query)) blanks.unite(all);
  edits.keep_names(statement);
  Wording wording;
  wording.sql = edits.changed_text();
  wording.unless = blanks.unless();
  return wording;
}

}  // namespace

std::string with_compared_blanks(Session& s, const WordedText& text) {
  return word(s, text, true).sql;
}

Wording with_compared_blanks(Session& s, const WordedText& text, const Prepared& statement) {
  const auto may_meet = [&](const FoundTable& table) {
    return !is_sqlites(table.name) && !is_servers(table.name) && has_padded(s, table);
  };
  // SQLite looks at the tables of a view only when it is read.
  const bool needs_look = statement.changes_everything || has_letters_of(text.sql(), "char") ||
                          std::ranges::any_of(statement.tables, may_meet);
  return needs_look ? word(s, text, statement.changes_everything) : Wording();
}

}  // namespace kob::store
