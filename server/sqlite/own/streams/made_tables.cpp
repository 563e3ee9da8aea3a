// Tables that clients make of a query.
#include <algorithm>
#include <string>

#include "own/database/columns.h"
#include "own/layers/temporary_layers.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/shapes_in_sql.h"
#include "own/sql/sql_tree.h"
#include "own/streams/client_statements.h"
#include "own/tables/view_expressions.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/layers/analyses.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/schema_changes.h"

namespace kob::store {
namespace {

struct NewTable {
  std::string create, name;  // the words from CREATE to the name; the name with its schema
  bool is_temporary = false, is_in_store = false;  // else it lies in another file
};

// Nothing for a view. SQLite looks among temporary tables first, where it is not told better.
std::optional<NewTable> new_table(const std::string& sql, std::string_view made) {
  Tokens word(sql), name(made);
  word.next();
  const bool says_temporary = word.is("TEMP") || word.is("TEMPORARY");
  if (says_temporary) word.next();
  if (!word.is("TABLE")) return std::nullopt;
  std::string schema = says_temporary ? "temp" : "main", table(made);
  const std::string first = unquoted(*name);
  name.next();
  if (*name == ".") {
    schema = first;
    table = made.substr(name.end());
  }
  const auto end = static_cast<size_t>(made.data() + made.size() - sql.data());
  return NewTable{sql.substr(0, end), quoted(from_utf8(schema)) + "." + table,
                  is_same_word(schema, "temp"), is_same_word(schema, "main")};
}

// "CAST(paid AS numeric(12, 2))"
bool is_numeric_cast(const GX_COLUMN_DEF& column) {
  return column.size > 0 && ((column.kob_type == GX_FLOAT64_TYPE && column.decimal_digits > 0) ||
                             column.kob_type == GX_INT64_TYPE);
}
std::string numeric_like(const GX_COLUMN_DEF& column) {
  return rounded_type("numeric(" + std::to_string(column.size) + ", " +
                      std::to_string(column.decimal_digits) + ")");
}

// Columns that hold whatever they are given are such in the copy, too: texts of numbers would have
// another order. So are the dates of other programs.
std::optional<std::string> kept_declaration(const Cursor& result, int column) {
  const char* const declared = result.statement.declaration(column);
  const std::string type = declared ? declared : "";
  const bool is_kept = result.statement.origin(column) &&
                       has_letters(result.row.columns[column].kob_type) && !makes_texts(type);
  return is_kept ? std::optional(type) : std::nullopt;
}

// Two of one name get others from SQLite. Nothing for them, nor for what can't be declared.
std::string declared_columns(Session& s, const Cursor& result, bool is_temporary) {
  const GX_STREAM_ROW& row = result.row;
  std::string columns;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    const GX_COLUMN_DEF& column = row.columns[i];
    const auto has_name = [&](const GX_COLUMN_DEF& other) {
      return is_same_name(view(other.column_name), view(column.column_name));
    };
    const char* const declared = result.statement.declaration(i);
    const bool is_amount = declared && is_rounded(declared);
    const bool is_char = declared && is_padded(declared);
    // SQLite tells the declaration of the first SELECT, though the others may have more digits.
    const DeclaredType first = is_amount ? type_of(declared) : DeclaredType();
    const bool are_equal =
        first.size == column.size && first.decimal_digits == column.decimal_digits;
    // Streams show shapes of an attached store as blobs. But their copy keeps the layer, so that
    // SQL puts them nowhere else.
    const LayerPtr attached = is_temporary ? layer_of_attached(s, result.statement, i) : nullptr;
    const std::string type = attached    ? declare_temporary_layer(s, *attached)
                             : is_amount ? are_equal ? declared : "numeric"
                             : is_char   ? std::string(declared) + " COLLATE RTRIM"
                             : !declared && is_numeric_cast(column) ? numeric_like(column)
                             : column.kob_type != GX_SHAPE_TYPE     ? declaration_of(column)
                             : is_temporary ? declare_temporary_layer(s, *result.layer_in(i))
                                            : "geometry";
    const std::optional<std::string> kept = attached ? std::nullopt : kept_declaration(result, i);
    if ((type.empty() && !kept) || std::any_of(row.columns, row.columns + i, has_name)) return {};
    columns += (i ? ", " : "") + quoted(view(column.column_name)) + " " + kept.value_or(type);
  }
  return columns;
}

// GX_layer_create still finds a column there that is no layer, as in other databases: only that has
// a date for it.
int32_t forget_maker(Session& s, std::u16string_view table) {
  Statement layers = s.database.prepare(
      "UPDATE kob_layers SET creation_date = 0 WHERE table_name = ? COLLATE NOCASE");
  if (!layers.bind(1, table).run()) return s.dbms_error();
  s.layers.forget();
  return GXE_SUCCESS;
}

// While it lives, a query has the markers of the statement that it is a part of.
class MarkersOf {
 public:
  MarkersOf(const Cursor& all, Cursor* part) : part_(part->row) {
    part_.num_parameters = all.row.num_parameters;
    part_.parameter_descs = all.row.parameter_descs;
  }
  ~MarkersOf() {
    part_.num_parameters = 0;
    part_.parameter_descs = nullptr;
  }
  MarkersOf(const MarkersOf&) = delete;

 private:
  GX_STREAM_ROW& part_;
};

int32_t fill(Session& s, const Cursor& cursor, const std::string& name, const std::string& query) {
  Statement rows = prepare_for(s, "INSERT INTO " + name + " " + query, marker_types(cursor));
  const int32_t status = rows.ok() ? cursor.bind_parameters(s, rows) : s.dbms_error();
  return status || rows.run() ? status : s.dbms_error();
}

// "CREATE TEMP TABLE p AS SELECT * FROM p" reads the one of the store. So the new one gets its name
// when it has its rows.
int32_t fill(Session& s, const Cursor& cursor, const NewTable& table, const std::string& columns,
             const std::string& query) {
  const std::string name = table.is_temporary ? "temp.kob_made" : table.name,
                    create = table.is_temporary ? "CREATE TEMP TABLE kob_made" : table.create;
  int32_t status = s.run((create + " (" + columns + ")").c_str());
  if (!status) status = fill(s, cursor, name, query);
  if (status || !table.is_temporary) return status;
  const std::string given = table.name.substr(table.name.find('.') + 1);
  return s.run(("ALTER TABLE " + name + " RENAME TO " + given).c_str());
}

}  // namespace

std::optional<int32_t> make_table_as(Session& s, const Cursor& cursor) {
  const std::string sql = cursor.statement.prepared().sqlites_sql();
  if (!Tokens(sql).is("CREATE")) return std::nullopt;
  const SqlStatement tree(sql);
  if (tree.verb() != "CREATE") return std::nullopt;
  const std::optional<NewTable> table = new_table(sql, tree.made());
  // IF NOT EXISTS: SQLite does nothing then.
  if (!table || s.database.prepare("SELECT 1 FROM " + table->name).ok()) return std::nullopt;
  const std::string query(tree.query().text);
  Cursor result(s.channel());
  const MarkersOf markers(cursor, &result);
  if (result.prepare_own_sql(s, query) || result.describe_result(s)) return s.error_status;
  const std::string columns = declared_columns(s, result, table->is_temporary);
  if (columns.empty()) return std::nullopt;
  const auto make = [&] {
    int32_t status = fill(s, cursor, *table, columns, query);
    if (status || !table->is_in_store) return status;
    const std::u16string name = table_name(from_utf8(tree.made()));
    status = make_layers_like(s, name, result);
    const bool has_layers = !status && !layers_of(s, name).empty();
    return has_layers ? forget_maker(s, name) : status;
  };
  // A file that can only be read takes temporary tables.
  return table->is_in_store ? s.alone([&] { return run_change(s, make, table->name); })
                            : s.whole(make, "BEGIN");
}

}  // namespace kob::store
