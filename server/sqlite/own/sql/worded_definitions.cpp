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
#include "own/sql/own_file.h"
#include "own/sql/renewed_triggers.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

// Whatever a definition names may be a table.
std::vector<FoundTable> tables_in(Session& s, std::string_view sql, const std::string& file) {
  std::vector<FoundTable> tables;
  for (Tokens token(sql); token; token.next()) {
    const FoundTable table{file, unquoted(*token)};
    const bool is_new = std::ranges::find(tables, table) == tables.end();
    if (is_new && !is_sqlites(table.name) && !is_servers(table.name) && !dates_of(s, table).empty())
      tables.push_back(table);
  }
  return tables;
}

// "CREATE UNIQUE INDEX i ON visits (seen)", where moments may lie in several zones: one of them
// would be there twice.
Wording word_key(Session& s, const DefinedExpression& name, const std::string& file) {
  Wording wording;
  for (const auto& column : written_columns(s, {file, unquoted(name.rows)}))
    if (is_same_word(column.name, unquoted(name.text)) && column.kob_type == GX_TIMESTAMP_TZ &&
        column.size != kInUtc)
      wording.sql = "julianday(" + std::string(name.text) + ")";
  return wording;
}

// `named`: the same statement with names for its values.
Wording word_kept(Session& s, std::string_view statement, const std::vector<FoundTable>& tables,
                  std::string_view rows_around = {}, std::string named = {}) {
  WordedText text(statement, rows_around, true);
  text.take(std::move(named));
  text.take(with_joined_columns(s, text));
  Wording other_texts = without_other_texts(s, text);
  text.take(with_compared_columns(s, text));
  text.take(with_fractions_kept(s, text));
  text.take(with_numbers_beside_texts(s, text, true));
  Wording wording = DatedStatement(s, text, tables, DatedStatement::For::kKeeping).word();
  return other_texts.refused && !wording.refused ? std::move(other_texts)
                                                 : text.wording(std::move(wording));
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

// `file`: where the definition lies, see own_file.h.
Wording word_expression(Session& s, const DefinedExpression& e, std::string_view statement,
                        const std::vector<FoundTable>& tables, const std::string& file) {
  const bool is_statement = e.kind == DefinedExpression::kStatement;
  const std::string rows = is_statement ? rows_with_file(s, e.rows, file) : "";
  WordedText text(statement, rows);
  text.take(with_file(s, text, file));
  Wording wording = is_statement ? word_trigger_statement(s, text.sql(), rows, tables)
                                 : word_kept(s, text.sql(), tables);
  if (wording.refused) return wording;
  text.take(std::exchange(wording.sql, {}));
  Wording kept = without_file(text, file);
  if (kept.refused) return kept;
  text.take(std::move(kept.sql));
  return text.wording(std::move(wording));
}

}  // namespace

Wording wording_of_definition(Session& s, std::string_view sql) {
  const bool is_trigger = DefinedName(sql).is("TRIGGER");
  Wording refusal;
  for (const DefinedColumn& column : defined_table(sql).columns)
    if (const std::string why = why_no_type(column.type); s.preparing.is_clients && !why.empty())
      refusal.refused = {kWrongSql, from_utf8(why)};
  // The server puts triggers back in the words that they have.
  if (refusal.refused || (!s.preparing.is_clients && is_trigger)) return refusal;
  const std::string file = file_of_statements(s, sql);
  std::optional<std::vector<FoundTable>> tables;  // looked for when there is an expression
  const auto word = [&](const DefinedExpression& e, std::string_view statement) {
    if (e.kind == DefinedExpression::kKey) return word_key(s, e, file);
    if (e.kind == DefinedExpression::kDefault) return word_default(e.rows, e.text);
    if (!tables) tables = tables_in(s, sql, file);
    return word_expression(s, e, statement, *tables, file);
  };
  Wording wording = word_definition(sql, word);
  if (is_trigger && !wording.refused)
    wording.sql =
        with_given_words(wording.sql.empty() ? sql : wording.sql, trigger_of_file(sql, file));
  return wording;
}

}  // namespace kob::store
