#include "own/sql/own_file.h"

#include <functional>

#include "own/sql/known_tables.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "own/tables/view_expressions.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

void for_each_table(const SqlStatement& statement,
                    const std::function<void(const SqlTable&, const SqlQuery*)>& show) {
  for (const SqlQuery* query : queries_of(statement))
    for (const auto& select : query->selects)
      for (const SqlTable& table : select->tables)
        if (!table.query && table.arguments.empty()) show(table, query);
}

}  // namespace

std::string file_of_definition(std::string_view sql) {
  const DefinedName made(explained(sql));
  const bool is_view = made.is("VIEW");
  if (!is_view && !made.is("TRIGGER") && !made.is("INDEX")) return {};
  if (made.is_temporary()) return {};
  return made.schema.empty() && is_view ? "main" : unquoted(made.schema);
}

std::string file_of_statements(Session& s, std::string_view sql) {
  const std::string file = file_of_definition(sql);
  const DefinedName made(sql);
  if (!file.empty() || !made.is("TRIGGER") || made.is_temporary()) return file;
  const AsItStands questions(s);
  const bool has_file = !owner_in(made.table).empty();  // which SQLite lets be "main" alone
  return has_file || schema_of(s, unquoted(made.table)) == "main" ? "main" : "";
}

std::string with_file(Session& s, const WordedText& text, const std::string& file) {
  if (file.empty()) return {};
  const AsItStands questions(s);
  SqlEdits edits(text.sql());
  for_each_table(text.tree(), [&](const SqlTable& table, const SqlQuery* query) {
    if (!table.schema.empty() || is_table_expression(table, query)) return;
    const std::string found = schema_of(s, unquoted(table.name));
    if (!found.empty() && !is_same_word(found, file))
      edits.surround(table.text, quoted(from_utf8(file)) + ".", "");
  });
  edits.keep_names(text.tree());
  return edits.changed_text();
}

std::string rows_with_file(Session& s, const std::string& rows, const std::string& file) {
  constexpr std::string_view kBefore = "SELECT * FROM ";
  const std::string sql = std::string(kBefore) + rows;
  WordedText text(sql);
  text.take(with_file(s, text, file));
  return std::string(text.sql().substr(kBefore.size()));
}

Wording without_file(const WordedText& text, const std::string& file) {
  Wording wording;
  if (file.empty()) return wording;
  const bool is_main = is_same_word(file, "main");
  SqlEdits edits(text.sql());
  for_each_table(text.tree(), [&](const SqlTable& table, const SqlQuery* query) {
    if (table.schema.empty() || !is_same_word(unquoted(table.schema), file)) return;
    SqlTable alone;
    alone.name = table.name;
    if (!is_table_expression(alone, query))
      edits.rewrite(table.text, table.name, "", "");
    else if (!is_main)
      wording.refused = {
          kWrongSql, from_utf8("give the part of WITH another name than " +
                               std::string(table.name) + ", which is a table of the same file")};
  });
  visit(text.tree(), [&](const SqlExpression& e) {
    if (e.kind != SqlExpression::Kind::kName) return;
    const std::string_view schema = schema_in(e.word);
    if (!schema.empty() && is_same_word(unquoted(schema), file))
      edits.replace({e.word.data(), owner_in(e.word).data()}, "");
  });
  if (!wording.refused) wording.sql = edits.changed_text();
  return wording;
}

FoundTable found_table(Session& s, const SqlTable& table) {
  FoundTable found = name_of(table);
  if (found.schema.empty()) found.schema = schema_of(s, found.name);
  return found;
}

std::string expression_with_file(Session& s, const FoundTable& view) {
  constexpr std::string_view kBefore = "WITH kob_view", kBehind = " SELECT * FROM kob_view";
  const std::string expression = view.schema.empty() ? "" : view_expression(s, view);
  // Before the tables of the store SQLite finds temporary ones alone.
  const bool is_clear = is_same_word(view.schema, "temp") ||
                        (is_same_word(view.schema, "main") && !s.database.temporary_changes());
  if (expression.empty() || is_clear) return expression;
  const std::string sql = std::string(kBefore) + expression + std::string(kBehind);
  WordedText shown(sql);
  shown.take(with_file(s, shown, view.schema));
  const size_t length = shown.sql().size() - kBefore.size() - kBehind.size();
  return std::string(shown.sql().substr(kBefore.size(), length));
}

std::string shown_by(Session& s, const FoundTable& view) {
  const std::string expression = expression_with_file(s, view);
  return expression.empty() ? "" : "WITH kob_view" + expression + " SELECT * FROM kob_view";
}

std::string trigger_of_file(std::string_view sql, const std::string& file) {
  if (file.empty() || is_same_word(file, "main")) return std::string(sql);
  std::string plain =
      word_definition(sql, [&](const DefinedExpression& e, std::string_view statement) {
        const bool is_statement = e.kind == DefinedExpression::kStatement;
        const std::string_view rows = is_statement ? std::string_view(e.rows) : "";
        return without_file(WordedText(statement, rows), file);
      }).sql;
  if (plain.empty()) plain = sql;
  SqlEdits edits(plain);
  const DefinedName made(plain);
  if (!made.schema.empty()) edits.replace({made.schema.data(), made.name.data()}, "");
  edits.replace({made.table.data(), column_in(made.table).data()}, "");
  return edits.text();
}

}  // namespace kob::store
