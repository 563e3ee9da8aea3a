/*
 * Finds out from which layer the shapes in a statement come and whether layers with different
 * coordinate references meet. MovedShapes prepares small SELECTs from parts of the statement and
 * asks SQLite for the table and column behind each result; what has no such origin is followed
 * through its expression. Wherever two layers come together, meet() compares them and keeps the
 * first conflict in refused_, which find() returns. refuse_moved_shapes() first judges by the
 * tables alone whether that work is needed. with_found_layers() uses the same search for columns
 * to put other layer numbers into calls.
 */
#include "own/sql/shapes_in_sql.h"

#include <algorithm>
#include <charconv>
#include <string>
#include <vector>

#include "own/layers/temporary_layers.h"
#include "own/sql/expression_types.h"
#include "own/sql/own_file.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/layers/layers.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;
using Layers = std::vector<LayerPtr>;  // of columns, null for those that are none of a layer

// Else it is one that somebody has attached, with a catalogue of its own.
bool is_own(std::string_view schema) {
  return schema == "main" || schema == "temp";
}

// One object is for one text. Its tree refers to places in that text, so the text must stay where
// it is for as long as the object is used.
class MovedShapes {
 public:
  // `rows`: see SqlStatement.
  MovedShapes(Session& s, std::string_view sql, std::string_view rows = {})
      : s_(s), statement_(explained(sql), rows) {}
  Failure find();
  std::string with_layers_of_columns(std::string_view sql);

 private:
  void write(const std::vector<std::string_view>& columns, const Layers& values);
  Layers given_by(const SqlQuery& query);
  Layers given_by(const SqlSelect& select);
  LayerPtr layer_of_value(const SqlExpression& e);
  LayerPtr layer_of_column(std::string_view name, const SqlSelect* scope);
  LayerPtr origin(const Statement& row, int column);
  // Gives the one that there is.
  LayerPtr meet(const LayerPtr& a, const LayerPtr& b);

  Session& s_;
  const SqlStatement statement_;
  Failure refused_;
};

// Null is no layer and goes with anything: null and trees give trees, and trees is then compared
// with what follows. Only the first conflict is kept, so later ones don't change the message.
LayerPtr MovedShapes::meet(const LayerPtr& a, const LayerPtr& b) {
  if (a && b && !refused_ && !has_same_reference(*a, *b))
    refused_ = {kWrongSql, u"the layers of " + Text(view(a->info.table)) + u" and " +
                               Text(view(b->info.table)) +
                               u" have different coordinate references, and SQL would move the "
                               u"shapes: read them by one stream and write them by another"};
  return a ? a : b;
}

LayerPtr MovedShapes::origin(const Statement& row, int column) {
  const char* table = sqlite3_column_table_name(row.get(), column);
  const char* name = sqlite3_column_origin_name(row.get(), column);
  if (!table || !name) return nullptr;
  // This is asked only once a table is known. For a computed value SQLite gives null, from which
  // no string_view may be made.
  const std::string_view schema = sqlite3_column_database_name(row.get(), column);
  if (!is_own(schema)) return layer_of_attached(s_, row, column);
  return layer_of_result(
      s_, row, column,
      schema == "main" ? find_layer(s_, from_utf8(table), from_utf8(name)) : nullptr);
}

Failure MovedShapes::find() {
  if (!statement_.is_whole()) return {};
  // Here only the comparison counts that given_by() makes on its way; the layers themselves aren't
  // needed. It is done for reading statements as well, before anything is said of what is written.
  for (const SqlQuery* query : queries_of(statement_))
    if (query->selects.size() > 1) given_by(*query);
  if (statement_.verb() != "INSERT" && statement_.verb() != "UPDATE") return refused_;
  for (const SqlStatement::Set& set : statement_.sets()) {
    // A sub-select may fill several columns at once, as in SET (name, shape) = (SELECT ...), so
    // its layers are compared place by place. Any other value belongs to a single column.
    if (set.value.kind == Kind::kSelect) {
      write(set.columns, given_by(*set.value.query));
    } else if (set.columns.size() == 1) {
      write(set.columns, {layer_of_value(set.value)});
    }
  }
  if (const SqlQuery* source = statement_.source()) write(statement_.columns(), given_by(*source));
  return refused_;
}

void MovedShapes::write(const std::vector<std::string_view>& columns, const Layers& values) {
  // Values without a layer can't conflict with the target, and the statement below needn't be
  // prepared.
  if (std::ranges::none_of(values, [](const LayerPtr& layer) { return layer != nullptr; })) return;
  const std::string names = joined(columns);
  const SqlTable& table = statement_.target();
  // INSERT without a list of columns fills them in the table's order, which is what * gives. If
  // this can't be prepared, count is 0 and nothing is compared.
  const Statement row = s_.database.prepare("SELECT " + (names.empty() ? "*" : names) + " FROM " +
                                            std::string(table.text));
  const size_t count = row.ok() ? static_cast<size_t>(row.num_columns()) : 0;
  for (size_t i = 0; i < std::min(count, values.size()); ++i)
    meet(origin(row, static_cast<int>(i)), values[i]);
}

Layers MovedShapes::given_by(const SqlQuery& query) {
  Layers all;
  for (const auto& select : query.selects) {
    Layers given = given_by(*select);
    // The SELECTs may differ in length here, and all must have a place for each column before it
    // is compared. With {null, trees} and {null, lamps}, only the second place compares two
    // layers.
    all.resize(std::max(all.size(), given.size()));
    for (size_t i = 0; i < given.size(); ++i) all[i] = meet(all[i], given[i]);
  }
  return all;
}

// SQLite knows from where the columns come, through views, sub-selects and WITH.
Layers MovedShapes::given_by(const SqlSelect& select) {
  std::string items;
  bool has_star = false;
  for (const SqlSelect::Item& item : select.items) {
    add_to(items, item.value.text);
    has_star |= item.value.kind == Kind::kStar;
  }
  // This fails where a sub-select names columns of the rows around it, since those are missing
  // here. Then each item is asked by itself, and layer_of_value() looks further out.
  const Statement row =
      s_.database.prepare(with_clause(select.query) + "SELECT " + items + from_clause(select));
  Layers given(row.ok() ? static_cast<size_t>(row.num_columns()) : select.items.size());
  for (size_t i = 0; i < given.size(); ++i) {
    if (row.ok()) given[i] = origin(row, static_cast<int>(i));
    // A star stands for any number of columns, so behind it the place of a result is no longer
    // that of its item, and items[i] could be the wrong one or none.
    if (!given[i] && !has_star) given[i] = layer_of_value(select.items[i].value);
  }
  return given;
}

// In the nearest rows that have it, which are OLD and NEW at last.
LayerPtr MovedShapes::layer_of_column(std::string_view name, const SqlSelect* scope) {
  // The search goes from one SELECT to that around it. When there is none left it goes on with the
  // rows that were given to the constructor, and ends behind those.
  const SqlSelect* const last = statement_.query().outer;
  while (scope) {
    const Statement row = s_.database.prepare(with_clause(scope->query) + "SELECT " +
                                              std::string(name) + from_clause(*scope));
    // The nearest rows that know the name decide, even when its value there is computed and has no
    // layer: it hides a column of the same name further out.
    if (row.ok()) return origin(row, 0);
    const SqlSelect* const outer = around(*scope);
    scope = outer || scope == last ? outer : last;
  }
  return nullptr;
}

// A sub-select counts by its first column. The choices of a CASE are compared with each other on
// the way, so CASE WHEN ... THEN trees.shape ELSE lamps.shape END is a conflict by itself. What is
// computed otherwise has no layer.
LayerPtr MovedShapes::layer_of_value(const SqlExpression& e) {
  if (e.kind == Kind::kSelect) {
    const Layers given = given_by(*e.query);
    return given.empty() ? nullptr : given[0];
  }
  if (e.kind == Kind::kName) return layer_of_column(e.word, e.scope);
  LayerPtr found;
  if (e.kind == Kind::kCase)
    for (const SqlExpression* choice : choices(e)) found = meet(found, layer_of_value(*choice));
  if (e.kind == Kind::kFunction && gives_argument(e.word))
    for (const SqlExpression& part : e.parts) found = meet(found, layer_of_value(part));
  return found;
}

// The arguments that are numbers of layers. The first one is a shape, and of the first layer.
constexpr struct {
  const char* function;
  // Counted from 0, as in the parts of the call. A function with two such numbers has two rows
  // here, so the loop over them must go on after a match.
  size_t place;
  bool is_of_shape;
} kNumbers[] = {{"kob_meets", 2, true},   {"kob_shape", 2, true}, {"kob_extent", 2, true},
                {"kob_reaches", 1, true}, {"kob_taken", 1, true}, {"kob_taken", 2, false}};

// `sql` must be the text that the constructor got, since the edits go by places in it.
std::string MovedShapes::with_layers_of_columns(std::string_view sql) {
  SqlEdits edits(sql);
  visit(statement_, [&](const SqlExpression& e) {
    for (const auto& [function, place, is_of_shape] : kNumbers) {
      if (!e.calls(function) || e.parts.size() <= place) continue;
      const std::string_view number = e.parts[place].text;
      const SqlExpression& shape = e.parts[0];
      int32_t id = 0;
      // What isn't a number, such as a parameter, leaves 0 here, and the argument stays as it is.
      // So does a number below 1.
      std::from_chars(number.data(), number.data() + number.size(), id);
      LayerPtr layer = is_of_shape && shape.kind == Kind::kName
                           ? layer_of_column(shape.word, shape.scope)
                           : nullptr;
      // Where the shape isn't a plain column, or its column has no layer, the number itself says
      // which one is meant.
      if (!layer && id > 0) layer = layer_by_id(s_, id);
      if (layer && id > 0)
        edits.replace(number, std::to_string(temporary_layer_like(s_, *layer)->id()));
    }
  });
  return edits.changed_text();
}

}  // namespace

LayerPtr layer_of_attached(Session& s, const Statement& result, int column) {
  const char* const schema = sqlite3_column_database_name(result.get(), column);
  // The test for null comes first: a computed column has no schema, and is_own() couldn't take it.
  if (!schema || is_own(schema)) return nullptr;
  return layer_in_schema(s, from_utf8(schema),
                         from_utf8(sqlite3_column_table_name(result.get(), column)),
                         from_utf8(sqlite3_column_origin_name(result.get(), column)));
}

std::string with_found_layers(Session& s, const Prepared& statement, const WordedText& text) {
  const bool finds_others = std::ranges::any_of(
      statement.tables, [](const FoundTable& table) { return !is_own(table.schema); });
  if (!finds_others || !has_letters_of(text.sql(), "kob_")) return {};
  return MovedShapes(s, text.sql()).with_layers_of_columns(text.sql());
}

Failure refuse_moved_shapes(Session& s, const Prepared& statement) {
  if (statement.changes_everything) {
    const std::string_view sql = statement.sqlites_sql();
    const std::string file = file_of_statements(s, sql);
    // Of a trigger only the statements in its body are looked at, each with NEW and OLD as the
    // rows around it. Conditions and other expressions are passed over.
    for (const DefinedExpression& e : defined_expressions(sql)) {
      if (e.kind != DefinedExpression::kStatement) continue;
      const std::string rows = rows_with_file(s, e.rows, file);
      WordedText text(e.text, rows);
      text.take(with_file(s, text, file));
      if (Failure refused = MovedShapes(s, text.sql(), rows).find()) return refused;
    }
    // SQLite itself looks at the tables of a view only when it is read.
    const SqlStatement made(sql);
    if (!made.is_whole() || !made.makes_view()) return {};
    const Statement shown = s.database.prepare(made.query().text);
    // The query of the view is judged like one that is sent by itself. One that can't be prepared
    // isn't refused here.
    return shown.ok() ? refuse_moved_shapes(s, shown.prepared()) : Failure{};
  }
  std::vector<const FoundTable*> tables;
  for (const FoundTable& table : statement.tables)
    if (!table.name.starts_with("kob_") && !table.name.starts_with("sqlite_"))
      tables.push_back(&table);
  if (tables.size() < 2) return {};
  LayerPtr first;
  bool differs = false;
  for (const FoundTable* table : tables) {
    // Each column of these tells its layer by itself.
    differs |= table->schema == "temp" ? !s.temporary_layers.empty() : !is_own(table->schema);
    if (table->schema != "main") continue;
    for (const LayerPtr& layer : layers_of(s, from_utf8(table->name))) {
      if (!first) first = layer;
      // Comparing with the first layer is enough: if all have its reference, they have the same
      // among themselves. Only a difference, or a table whose layers can't be told here, makes the
      // search through the statement necessary.
      differs |= !has_same_reference(*first, *layer);
    }
  }
  return differs ? MovedShapes(s, statement.sqlites_sql()).find() : Failure{};
}

}  // namespace kob::store
