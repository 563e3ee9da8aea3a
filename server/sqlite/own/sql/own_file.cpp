#include "own/sql/own_file.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "own/sql/known_tables.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

void for_each_table(const SqlStatement& statement,
                    const std::function<void(const SqlTable&, const SqlQuery*)>& show) {
  for (const SqlQuery* query : queries_of(statement))
    for (const auto& select : query->selects)
      for (const SqlTable& table : select->tables)
        if (!table.query && table.arguments.empty()) show(table, query);
}

// "shop.visits.seen" without "shop."
std::string_view without_first(std::string_view name) {
  Tokens part(name);
  part.next();
  part.next();
  return name.substr(std::min(part.begin(), name.size()));
}

}  // namespace

std::string file_of_definition(std::string_view sql) {
  Tokens token(explained(sql));
  if (!token.is("CREATE")) return {};
  token.next();
  skip_words(&token, {"UNIQUE"});
  const bool is_view = token.is("VIEW");
  if (!is_view && !token.is("TRIGGER") && !token.is("INDEX")) return {};
  token.next();
  skip_words(&token, {"IF", "NOT", "EXISTS"});
  std::string file = unquoted(*token);
  token.next();
  if (*token != ".") return is_view ? "main" : "";
  return is_same_word(file, "temp") ? "" : file;
}

std::string file_of_statements(Session& s, std::string_view sql) {
  std::string file = file_of_definition(sql);
  Tokens token(sql);
  token.next();
  if (!file.empty() || !token.is("TRIGGER")) return file;
  token.next();
  skip_words(&token, {"IF", "NOT", "EXISTS"});
  token.next();
  if (*token == ".") return {};  // "temp.follow"
  while (token && !token.is("ON")) token.next();
  token.next();
  const AsItStands questions(s);
  return schema_of(s, unquoted(*token)) == "main" ? "main" : "";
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
    const std::string_view rest = without_first(e.word);
    if (without_first(rest).empty() || !is_same_word(unquoted(*Tokens(e.word)), file)) return;
    edits.rewrite(e.word, rest, "", "");
  });
  if (!wording.refused) wording.sql = edits.changed_text();
  return wording;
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
  const auto leave_file = [&](const Tokens& name) {
    const Tokens point(std::string_view(plain).substr(name.end()));
    if (*point == ".")
      edits.replace({plain.data() + name.begin(), plain.data() + name.end() + point.end()}, "");
  };
  Tokens token(plain);
  while (token && !token.is("TRIGGER")) token.next();
  token.next();
  skip_words(&token, {"IF", "NOT", "EXISTS"});
  leave_file(token);
  while (token && !token.is("ON")) token.next();
  token.next();
  leave_file(token);
  return edits.text();
}

}  // namespace kob::store
