#include "own/sql/worded_definitions.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "own/database/dates.h"
#include "own/sql/dated_statement.h"
#include "own/sql/declared_types.h"
#include "own/sql/fractions.h"
#include "own/sql/kept_names.h"
#include "own/sql/known_tables.h"
#include "own/sql/named_columns.h"
#include "own/sql/numbers_beside_texts.h"
#include "own/sql/renewed_triggers.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

// Whatever a definition names may be a table.
std::vector<FoundTable> tables_in(Session& s, std::string_view sql) {
  std::vector<FoundTable> tables;
  for (Tokens token(sql); token; token.next()) {
    const FoundTable table{"", unquoted(*token)};
    const bool is_new = std::ranges::find(tables, table) == tables.end();
    if (is_new && !is_sqlites(table.name) && !is_servers(table.name) && !dates_of(s, table).empty())
      tables.push_back(table);
  }
  return tables;
}

// "CREATE UNIQUE INDEX i ON visits (seen)", where moments may lie in several zones: one of them
// would be there twice.
Wording word_key(Session& s, const DefinedExpression& name) {
  Wording wording;
  const std::string text = "SELECT 1 FROM " + name.rows;
  const SqlStatement table(text);
  if (!table.is_whole()) return wording;
  for (const auto& column : written_columns(s, name_of(table.query().selects[0]->tables[0])))
    if (is_same_word(column.name, unquoted(name.text)) && column.kob_type == GX_TIMESTAMP_TZ &&
        column.size != kInUtc)
      wording.sql = "julianday(" + std::string(name.text) + ")";
  return wording;
}

bool has_table(Session& s, const std::string& schema, std::string_view name) {
  Statement row =
      s.database.prepare("SELECT 1 FROM " + quoted(from_utf8(schema)) +
                         ".sqlite_schema WHERE type = 'table' AND name = ? COLLATE NOCASE");
  return row.ok() && row.bind(1, name).step();
}

// "CREATE TRIGGER shop.t ... ON visits" means the visits of that file. Here they would be worded
// for those of the store, where it has a table of that name, too. Empty for any other definition.
std::string table_of_two_files(Session& s, std::string_view sql) {
  Tokens token(sql);
  if (!token.is("CREATE")) return {};
  for (const char* word : {"CREATE", "TEMP", "TEMPORARY", "UNIQUE"})
    if (token.is(word)) token.next();
  const bool is_plain = token.is("INDEX") && defined_expressions(sql).empty();
  if (token.is("TABLE") || is_plain) return {};
  token.next();
  if (token.is("IF"))
    for (int i = 0; i < 3; ++i) token.next();
  const std::string schema = unquoted(*token);
  token.next();
  if (*token != "." || is_same_word(schema, "main") || is_same_word(schema, "temp")) return {};
  token.next();
  for (token.next(); token; token.next()) {
    const std::string name = unquoted(*token);
    if (has_table(s, schema, name) && (has_table(s, "main", name) || has_table(s, "temp", name)))
      return name;
  }
  return {};
}

// `named`: the same statement with names for its values.
Wording word_kept(Session& s, std::string_view statement, const std::vector<FoundTable>& tables,
                  std::string_view rows_around = {}, std::string named = {}) {
  WordedText text(statement, rows_around);
  text.take(std::move(named));
  text.take(with_joined_columns(s, text));
  text.take(with_compared_columns(s, text));
  text.take(with_fractions_kept(s, text));
  text.take(with_numbers_beside_texts(s, text));
  return text.wording(DatedStatement(s, text, tables, DatedStatement::For::kKeeping).word());
}

Wording word_trigger_statement(Session& s, std::string_view statement, std::string_view rows_around,
                               const std::vector<FoundTable>& tables) {
  Wording wording = word_kept(s, statement, tables, rows_around);
  if (wording.refused) return wording;
  const WordedText text(statement, rows_around);
  const SqlStatement worded(wording.sql.empty() ? statement : wording.sql, rows_around);
  std::string named = with_named_values_kept(s, text, worded);
  return named.empty() ? wording : word_kept(s, statement, tables, rows_around, std::move(named));
}

}  // namespace

Wording wording_of_definition(Session& s, std::string_view sql) {
  Wording refusal;
  for (const DefinedColumn& column : defined_table(sql).columns)
    if (const std::string why = why_no_type(column.type); s.preparing.is_clients && !why.empty())
      refusal.refused = {kWrongSql, from_utf8(why)};
  if (const std::string name = table_of_two_files(s, sql); s.preparing.is_clients && !name.empty())
    refusal.refused = {kWrongSql, from_utf8("both files have a table " + name +
                                            ": open the other one by itself to define that")};
  // The server puts triggers back in the words that they have.
  if (refusal.refused || (!s.preparing.is_clients && makes_trigger(sql))) return refusal;
  std::optional<std::vector<FoundTable>> tables;  // looked for when there is an expression
  const auto word = [&](const DefinedExpression& e, std::string_view statement) {
    if (e.kind == DefinedExpression::kKey) return word_key(s, e);
    if (e.kind == DefinedExpression::kDefault) return word_default(e.rows, e.text);
    if (!tables) tables = tables_in(s, sql);
    return e.kind == DefinedExpression::kStatement
               ? word_trigger_statement(s, statement, e.rows, *tables)
               : word_kept(s, statement, *tables);
  };
  Wording wording = word_definition(sql, word);
  if (makes_trigger(sql) && !wording.refused)
    wording.sql = with_given_words(wording.sql.empty() ? sql : wording.sql, sql);
  return wording;
}

}  // namespace kob::store
