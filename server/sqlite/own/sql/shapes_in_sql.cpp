#include "own/sql/shapes_in_sql.h"

#include <algorithm>
#include <string>
#include <vector>

#include "own/database/columns.h"
#include "own/layers/temporary_layers.h"
#include "own/sql/dates_in_sql.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_tree.h"
#include "server/store/layers/layers.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// Whose shapes a value may be: those of a layer, or of a column without one, which may lie
// anywhere. Nobody's when it is no shape.
struct Shape {
  LayerPtr layer;
  std::string column;  // "backup.shape"
  explicit operator bool() const { return layer || !column.empty(); }
};
using Shapes = std::vector<Shape>;  // of columns

// A column without a layer that is about to get shapes of one.
struct NewLayer {
  std::u16string table, column;
  LayerPtr like;
  bool is_for_shapes = false;  // and not for any objects
};

// Else it is one that somebody has attached, with a catalogue of its own.
bool is_own(std::string_view schema) {
  return schema == "main" || schema == "temp";
}

// "bytea" is kept as a blob.
bool is_for_shapes(const char* declaration) {
  return declaration && can_be_shapes(declaration) && !is_same_word(declaration, "blob");
}

// Has the store a layer with another reference?
bool has_others(Session& s, const Layer& layer) {
  const auto is_other = [&](const LayerPtr& other) {
    return other && !has_same_reference(layer, *other);
  };
  if (std::ranges::any_of(s.temporary_layers, is_other)) return true;
  Statement id = s.database.prepare("SELECT layer_id FROM kob_layers");
  while (id.step())
    if (is_other(layer_by_id(s, id.number(0)))) return true;
  return false;
}

class MovedShapes {
 public:
  // `rows`: see SqlStatement.
  MovedShapes(Session& s, std::string_view sql, std::string_view rows = {})
      : s_(s), statement_(explained(sql), rows), types_(s, statement_) {}
  // Looks at the whole statement.
  Failure find();
  // What write() has found.
  const std::vector<NewLayer>& new_layers() const { return new_layers_; }

 private:
  void write();
  void write(const std::vector<std::string_view>& columns, const Shapes& values);
  void compare(const SqlExpression& e);
  void compare(const Shapes& some, const Shapes& others);
  void compare_joined(const SqlSelect& select);
  Shapes given_by(const SqlQuery& query);
  Shapes given_by(const SqlSelect& select);
  Shapes values_of(const SqlExpression& e);
  Shape shape_of(const SqlExpression& e);
  Shape named(std::string_view name, const SqlSelect* scope);
  Shape column_of(const Statement& row, int column);
  Shape computed_from(const std::vector<FoundTable>& tables);
  // Both come together in one column, or are compared. Gives what may be there then.
  Shape meet(const Shape& a, const Shape& b);
  void refuse(std::u16string why) {
    if (!refused_) refused_ = {kWrongSql, std::move(why)};
  }

  Session& s_;
  const SqlStatement statement_;
  ExpressionTypes types_;
  Failure refused_;
  bool is_comparing_ = true;
  std::vector<NewLayer> new_layers_;
};

Shape MovedShapes::meet(const Shape& a, const Shape& b) {
  const LayerPtr& layer = a.layer ? a.layer : b.layer;
  const std::string& column = a.column.empty() ? b.column : a.column;
  if (a.layer && b.layer && !has_same_reference(*a.layer, *b.layer))
    refuse(
        u"the layers of " + Text(view(a.layer->info.table)) + u" and " +
        Text(view(b.layer->info.table)) + u" have different coordinate references, and SQL would " +
        (is_comparing_ ? u"compare strange numbers: copy one of them into a layer like the other, "
                         u"by streams"
                       : u"move the shapes: read them by one stream and write them by another"));
  if (layer && !column.empty() && !refused_ && has_others(s_, *layer))
    refuse(u"nobody knows in which coordinate reference the shapes of " + from_utf8(column) +
           u" lie: make it a layer with the one that they come from (GX_layer_create)");
  return {layer, column};
}

// Nothing for what is computed.
Shape MovedShapes::column_of(const Statement& row, int column) {
  const char* table = sqlite3_column_table_name(row.get(), column);
  const char* name = sqlite3_column_origin_name(row.get(), column);
  const char* declared = row.declaration(column);
  if (!table || !name || !can_be_shapes(declared ? declared : "")) return {};
  const std::string_view schema = sqlite3_column_database_name(row.get(), column);
  const LayerPtr layer =
      !is_own(schema)
          ? layer_in_schema(s_, from_utf8(schema), from_utf8(table), from_utf8(name))
          : layer_of_result(
                s_, row, column,
                schema == "main" ? find_layer(s_, from_utf8(table), from_utf8(name)) : nullptr);
  return {layer, layer ? "" : std::string(table) + "." + name};
}

// In a view, or in a sub-select, which may have shapes of all tables that it reads. Other objects
// are more often there.
Shape MovedShapes::computed_from(const std::vector<FoundTable>& tables) {
  Shape all;
  for (const FoundTable& table : tables) {
    const Statement row = s_.database.prepare("SELECT * FROM " + quoted(table));
    for (int i = 0; row.ok() && i < row.num_columns(); ++i) {
      const Shape shape = column_of(row, i);
      if (shape.layer || is_for_shapes(row.declaration(i))) all = meet(all, shape);
    }
  }
  return all;
}

Failure MovedShapes::find() {
  if (!statement_.is_whole()) return {};
  visit(statement_, [this](const SqlExpression& e) { compare(e); });
  for (const SqlQuery* query : queries_of(statement_))
    for (const auto& select : query->selects) compare_joined(*select);
  is_comparing_ = false;
  for (const SqlQuery* query : queries_of(statement_))
    if (query->selects.size() > 1) given_by(*query);
  write();
  return refused_;
}

void MovedShapes::write() {
  if (statement_.verb() != "INSERT" && statement_.verb() != "UPDATE") return;
  for (const SqlStatement::Set& set : statement_.sets()) write(set.columns, values_of(set.value));
  if (const SqlQuery* source = statement_.source()) write(statement_.columns(), given_by(*source));
}

void MovedShapes::write(const std::vector<std::string_view>& columns, const Shapes& values) {
  if (std::ranges::none_of(values, [](const Shape& shape) { return bool{shape}; })) return;
  const std::string names = joined(columns);
  const SqlTable& table = statement_.query().selects[0]->tables[0];
  const Statement row = s_.database.prepare("SELECT " + (names.empty() ? "*" : names) + " FROM " +
                                            std::string(table.text));
  const size_t count = row.ok() ? static_cast<size_t>(row.num_columns()) : 0;
  for (size_t i = 0; i < std::min(count, values.size()); ++i) {
    const int place = static_cast<int>(i);
    const Shape target = column_of(row, place);
    if (target.layer) {
      meet(target, values[i]);
    } else if (target && values[i].layer && values[i].column.empty() &&
               sqlite3_column_database_name(row.get(), place) == std::string_view("main")) {
      new_layers_.push_back({from_utf8(sqlite3_column_table_name(row.get(), place)),
                             from_utf8(sqlite3_column_origin_name(row.get(), place)),
                             values[i].layer, is_for_shapes(row.declaration(place))});
    }
  }
}

// As shapes are compared: by the numbers that lie there.
void MovedShapes::compare(const SqlExpression& e) {
  constexpr std::string_view kComparisons[] = {"=",  "<>", "IS", "IN",     "<",
                                               "<=", ">",  ">=", "BETWEEN"};
  const bool compares = (e.kind == Kind::kOperator &&
                         std::ranges::find(kComparisons, e.word) != std::end(kComparisons)) ||
                        (e.kind == Kind::kFunction && is_same_word(e.word, "nullif"));
  if (e.kind == Kind::kCase && e.parts[0].kind != Kind::kNone)
    for (size_t i = 1; i + 1 < e.parts.size(); i += 2)
      compare(values_of(e.parts[0]), values_of(e.parts[i]));
  if (!compares || e.parts.size() < 2) return;
  const Shapes first = values_of(e.parts[0]);
  if (std::ranges::none_of(first, [](const Shape& shape) { return bool{shape}; })) return;
  for (size_t i = 1; i < e.parts.size(); ++i) {
    const SqlExpression& other = e.parts[i];
    if (!e.is("IN") || other.kind == Kind::kSelect)
      compare(first, values_of(other));
    else
      for (const SqlExpression& one : other.parts) compare(first, values_of(one));
  }
}
void MovedShapes::compare(const Shapes& some, const Shapes& others) {
  for (size_t i = 0; i < std::min(some.size(), others.size()); ++i) meet(some[i], others[i]);
}

// By USING and NATURAL.
void MovedShapes::compare_joined(const SqlSelect& select) {
  const auto column = [&](size_t table, const std::string& name) {
    const Statement row = s_.database.prepare(with_clause(select.query) + "SELECT " + name +
                                              " FROM " + std::string(select.tables[table].text));
    return row.ok() ? column_of(row, 0) : Shape();
  };
  for (const SqlJoin& join : select.joins)
    for (size_t right = join.right; right < join.end; ++right)
      for (const std::string& name : types_.columns_of(select, select.tables[right])) {
        const bool is_shared =
            join.shared.empty() || std::ranges::any_of(join.shared, [&](std::string_view shared) {
              return is_same_word(unquoted(shared), unquoted(name));
            });
        const Shape shape = is_shared ? column(right, name) : Shape();
        for (size_t left = join.left; shape && left < join.right; ++left)
          meet(column(left, name), shape);
      }
}

Shapes MovedShapes::given_by(const SqlQuery& query) {
  Shapes all;
  for (const auto& select : query.selects) {
    Shapes given = given_by(*select);
    all.resize(std::max(all.size(), given.size()));
    for (size_t i = 0; i < given.size(); ++i) all[i] = meet(all[i], given[i]);
  }
  return all;
}

Shapes MovedShapes::given_by(const SqlSelect& select) {
  Shapes given;
  for (const SqlSelect::Item& item : select.items) {
    if (item.value.kind != Kind::kStar) {
      given.push_back(shape_of(item.value));
      continue;
    }
    const Statement row = s_.database.prepare(with_clause(select.query) + "SELECT " +
                                              std::string(item.value.text) + from_clause(select));
    for (int i = 0; row.ok() && i < row.num_columns(); ++i) {
      const std::string name = quoted(row.column_name(i));
      const bool may_be_shape = std::ranges::any_of(select.tables, [&](const SqlTable& table) {
        return types_.of_column(select, table, name).kob_type == GX_BLOB_TYPE;
      });
      const bool is_computed = !sqlite3_column_table_name(row.get(), i);
      given.push_back(!may_be_shape ? Shape()
                      : is_computed ? computed_from(row.prepared().tables)
                                    : column_of(row, i));
    }
  }
  return given;
}

Shapes MovedShapes::values_of(const SqlExpression& e) {
  if (e.kind == Kind::kSelect) return given_by(*e.query);
  if (e.kind != Kind::kList) return {shape_of(e)};
  Shapes all;
  for (const SqlExpression& part : e.parts) all.push_back(shape_of(part));
  return all;
}

// Functions that take shapes for what they are give other types (shape_functions.h). All others
// give one of their arguments, as coalesce() does, max() and lag().
Shape MovedShapes::shape_of(const SqlExpression& e) {
  if (types_.of(e).kob_type != GX_BLOB_TYPE) return {};
  if (e.kind == Kind::kName) return named(e.word, e.scope);
  if (e.kind == Kind::kSelect) {
    const Shapes given = given_by(*e.query);
    return given.empty() ? Shape() : given[0];
  }
  Shape all;
  for (const SqlExpression& part : e.parts) all = meet(all, shape_of(part));
  return all;
}

// SQLite knows from where a column comes, through views, sub-selects and WITH.
Shape MovedShapes::named(std::string_view name, const SqlSelect* scope) {
  const SqlSelect* const last = statement_.query().outer;  // OLD and NEW, in a trigger
  const auto around = [&](const SqlSelect* inner) {
    const SqlSelect* const outer = inner->query ? inner->query->outer : nullptr;
    return outer || inner == last ? outer : last;
  };
  for (; scope; scope = around(scope)) {
    const Statement row = s_.database.prepare(with_clause(scope->query) + "SELECT " +
                                              std::string(name) + from_clause(*scope));
    if (!row.ok()) continue;
    return sqlite3_column_table_name(row.get(), 0) ? column_of(row, 0)
                                                   : computed_from(row.prepared().tables);
  }
  return {};
}

// --- Which statements ---------------------------------------------------------------------------

// Those of users. None where a statement names only one column that may have shapes, as most do:
// these stay what they are.
std::vector<const FoundTable*> tables_with_shapes(Session& s, const Prepared& statement) {
  std::vector<const FoundTable*> tables;
  for (const FoundTable& table : statement.tables)
    if (!is_servers(table.name) && !is_sqlites(table.name)) tables.push_back(&table);
  if (tables.size() != 1) return tables;
  const std::string_view sql = statement.sqlites_sql();
  const auto& columns = written_columns(s, *tables[0]);
  const auto num_named =
      std::ranges::count_if(columns, [&](const TablesWithDates::Written& column) {
        return column.kob_type == GX_BLOB_TYPE && has_letters_of(sql, column.name);
      });
  return num_named > 1 ? tables : std::vector<const FoundTable*>();
}

// May a column of a table in the store have shapes, and no layer?
bool lacks_layer(Session& s, const FoundTable& table) {
  const std::vector<LayerPtr> layers = layers_of(s, from_utf8(table.name));
  return std::ranges::any_of(
      written_columns(s, table), [&](const TablesWithDates::Written& column) {
        return column.kob_type == GX_BLOB_TYPE && !layer_of(layers, from_utf8(column.name));
      });
}

bool may_move_shapes(Session& s, const Prepared& statement) {
  LayerPtr first;
  bool may_have_others = false;
  for (const FoundTable* table : tables_with_shapes(s, statement)) {
    // Each column of these tells its layer by itself.
    if (table->schema == "temp" ? !s.temporary_layers.empty() : !is_own(table->schema)) return true;
    if (table->schema != "main") continue;
    for (const LayerPtr& layer : layers_of(s, from_utf8(table->name))) {
      if (!first) first = layer;
      if (!has_same_reference(*first, *layer)) return true;
    }
    may_have_others |= lacks_layer(s, *table);
  }
  return first && may_have_others && has_others(s, *first);
}

}  // namespace

Failure refuse_moved_shapes(Session& s, const Prepared& statement) {
  const std::string_view sql = statement.sqlites_sql();
  if (!statement.changes_everything)
    return may_move_shapes(s, statement) ? MovedShapes(s, sql).find() : Failure{};
  // SQLite itself looks at the tables of a view only when it is read.
  const SqlStatement made(sql);
  if (made.is_whole() && made.makes_view()) {
    const Statement shown = s.database.prepare(made.query().text);
    return shown.ok() ? refuse_moved_shapes(s, shown.prepared()) : Failure{};
  }
  for (const DefinedExpression& e : defined_expressions(sql)) {
    if (e.kind != DefinedExpression::kStatement) continue;
    if (Failure refused = MovedShapes(s, e.text, e.rows).find()) return refused;
  }
  return {};
}

namespace {

// Cheap, since programs run the same statement again and again.
bool may_fill_columns(Session& s, const Prepared& statement) {
  if (statement.writes.empty() || sqlite3_column_count(statement.handle)) return false;
  const std::string_view sql = statement.sqlites_sql();
  if (!has_letters_of(sql, "select") && !has_letters_of(sql, "update")) return false;
  bool has_layer = false, lacks_one = false;
  for (const FoundTable* table : tables_with_shapes(s, statement)) {
    has_layer |= table->schema != "main" || !layers_of(s, from_utf8(table->name)).empty();
    lacks_one |= table->schema == "main" && lacks_layer(s, *table);
  }
  return has_layer && lacks_one;
}

bool has_values(Session& s, const NewLayer& column) {
  return s.database
      .prepare("SELECT 1 FROM " + quoted(column.table) + " WHERE " + quoted(column.column) +
               " IS NOT NULL LIMIT 1")
      .step();
}

// GX_layer_create still finds a column that is no layer, as behind CREATE TABLE AS.
int32_t make(Session& s, const NewLayer& wanted) {
  const std::shared_ptr<Layer> layer = copy_layer(*wanted.like, wanted.table, wanted.column);
  layer->info.eflags |= GX_NIL_TYPE_MASK | GX_POINT_TYPE_MASK | GX_LINE_TYPE_MASK |
                        GX_AREA_TYPE_MASK | GX_MULTIPART_TYPE_MASK;
  if (int32_t status = make_layer(s, layer->info)) return status;
  Statement date = s.database.prepare(
      "UPDATE kob_layers SET creation_date = 0 WHERE table_name = ? COLLATE NOCASE AND "
      "spatial_column = ? COLLATE NOCASE");
  s.layers.forget();
  return date.bind(1, wanted.table).bind(2, wanted.column).run() ? GXE_SUCCESS : s.dbms_error();
}

std::vector<NewLayer> new_layers(Session& s, std::string_view sql) {
  MovedShapes shapes(s, sql);
  return shapes.find() ? std::vector<NewLayer>() : shapes.new_layers();
}

}  // namespace

void keep_references(Session& s, const Prepared& statement) {
  std::vector<NewLayer> wanted;
  if (const AsItStands questions(s); may_fill_columns(s, statement))
    wanted = new_layers(s, statement.sqlites_sql());
  for (const NewLayer& layer : wanted)
    if (layer.is_for_shapes && !has_values(s, layer) && s.alone([&] { return make(s, layer); }))
      s.forget_refusal();
}

void keep_references_of_new(Session& s, const std::string& filled_by) {
  for (const NewLayer& layer : new_layers(s, filled_by))
    if (s.whole([&] { return make(s, layer); })) s.forget_refusal();
}

}  // namespace kob::store
