#include "own/sql/dates_in_sql.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "own/database/dates.h"
#include "own/sql/dated_statement.h"
#include "own/sql/declared_types.h"
#include "own/sql/expression_types.h"
#include "own/sql/former_rows.h"
#include "own/sql/fractions.h"
#include "own/sql/kept_names.h"
#include "own/sql/known_tables.h"
#include "own/sql/named_columns.h"
#include "own/sql/numbers_beside_texts.h"
#include "own/sql/plain_statements.h"
#include "own/sql/renewed_triggers.h"
#include "own/sql/shapes_in_sql.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/sql/worded_text.h"
#include "own/streams/client_statements.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

// --- Definitions --------------------------------------------------------------------------------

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
  Wording wording = DatedStatement(s, text, tables, DatedStatement::For::kKeeping).word();
  text.complete(&wording);
  return wording;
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

// A trigger, an index, a table or a column with conditions on dates.
Wording wording_of_definition(Session& s, std::string_view sql) {
  Wording refusal;
  for (const DefinedColumn& column : defined_table(sql).columns)
    if (const std::string why = why_no_type(column.type); s.dates->is_clients && !why.empty())
      refusal.refused = {kWrongSql, from_utf8(why)};
  if (const std::string name = table_of_two_files(s, sql); s.dates->is_clients && !name.empty())
    refusal.refused = {kWrongSql, from_utf8("both files have a table " + name +
                                            ": open the other one by itself to define that")};
  // The server puts triggers back in the words that they have.
  if (refusal.refused || (!s.dates->is_clients && makes_trigger(sql))) return refusal;
  std::optional<std::vector<FoundTable>> tables;  // looked for when there is an expression
  Wording wording =
      word_definition(sql, [&](const DefinedExpression& e, std::string_view statement) {
        if (e.kind == DefinedExpression::kKey) return word_key(s, e);
        if (e.kind != DefinedExpression::kDefault) {
          if (!tables) tables = tables_in(s, sql);
          return e.kind == DefinedExpression::kStatement
                     ? word_trigger_statement(s, statement, e.rows, *tables)
                     : word_kept(s, statement, *tables);
        }
        return word_default(e.rows, e.text);
      });
  if (makes_trigger(sql) && !wording.refused)
    wording.sql = with_given_words(wording.sql.empty() ? sql : wording.sql, sql);
  return wording;
}

// For "a.day = b.seen" SQLite makes an index by itself, but not for a CASE around these, where
// another program may have left texts. To make it a table is read as a whole, and so can we, to
// find none.
Wording wording_of_dates(Session& s, const WordedText& text, const std::vector<FoundTable>& tables,
                         const std::set<int>& certain = {}) {
  DatedStatement dates(s, text, tables, DatedStatement::For::kNow, certain);
  Wording wording = dates.word();
  if (wording.refused && dates.doubtful().size() > certain.size())
    return wording_of_dates(s, text, tables, dates.doubtful());
  if (wording.refused || wording.sql.empty() || !dates.may_join()) return wording;
  Wording reading =
      DatedStatement(s, text, tables, DatedStatement::For::kReadingAll, certain).word();
  const std::string question =
      "EXPLAIN QUERY PLAN " +
      std::string(explained(reading.sql.empty() ? text.sql() : reading.sql));
  Statement plan = s.database.prepare(question);
  bool has_own_index = false, reads_all = false, reads_part = false;
  while (plan.step()) {
    constexpr int kDetail = 3;
    const std::string_view detail = plan.bytes(kDetail);
    const bool is_automatic = detail.find("AUTOMATIC") != detail.npos;
    has_own_index |= is_automatic;
    reads_all |= detail.starts_with("SCAN");
    reads_part |= detail.starts_with("SEARCH") && !is_automatic;
  }
  return plan.is_done() && has_own_index && (reads_all || !reads_part) ? reading : wording;
}

// --- Which statements ---------------------------------------------------------------------------

// Does it make dates by itself, which need no table? Or UUIDs, of which SQLite would make numbers.
// Looked for in each statement, so that this takes no tokens.
bool makes_dates(std::string_view sql) {
  if (has_letters_of(sql, "current_")) return true;
  constexpr std::string_view kTypes[] = {"date", "time", "realdate", "uuid", "string"};
  for (size_t at = sql.find_first_of("sS"); at < sql.size(); at = sql.find_first_of("sS", at + 1)) {
    const size_t type = std::min(sql.find_first_not_of(" \t\r\n", at + 1), sql.size());
    if (at == 0 || !is_same_letter(sql[at - 1], 'a') || type == at + 1) continue;
    if (std::ranges::any_of(kTypes, [&](std::string_view word) {
          return is_same_word(sql.substr(type, word.size()), word);
        }))
      return true;
  }
  return false;
}

// Of what a statement reads and writes, the tables that have dates.
void add_tables(Session& s, const std::vector<FoundTable>& named, bool has_text,
                std::vector<FoundTable>* tables) {
  for (const FoundTable& table : named) {
    // Only the text of a client compares what the server keeps with a text.
    const bool counts = !is_sqlites(table.name) && (has_text || !is_servers(table.name));
    if (counts && !dates_of(s, table).empty()) tables->push_back(table);
  }
}

// SQLite doesn't tell that a statement reads the columns that USING and NATURAL compare.
std::vector<FoundTable> joined_tables(std::string_view sql) {
  std::vector<FoundTable> tables;
  if (!has_letters_of(sql, "using") && !has_letters_of(sql, "natural")) return tables;
  const SqlStatement statement(explained(sql));
  if (!statement.is_whole()) return tables;
  for (const SqlQuery* query : queries_of(statement))
    for (const auto& select : query->selects)
      for (const SqlTable& table : select->tables)
        if (!select->joins.empty() && !table.query) tables.push_back(name_of(table));
  return tables;
}

std::vector<FoundTable> tables_of(Session& s, const Prepared& statement, std::string_view sql) {
  std::vector<FoundTable> tables;
  const bool has_text = sql.find('\'') != sql.npos;
  if (!statement.changes_everything) {
    add_tables(s, statement.tables, has_text, &tables);
    add_tables(s, joined_tables(sql), has_text, &tables);
  } else if (const SqlStatement view(sql); view.is_whole()) {
    // SQLite itself looks at the tables of a view only when it is read.
    const Statement shown = s.database.prepare(view.query().text);
    if (shown.ok()) add_tables(s, shown.prepared().tables, has_text, &tables);
  }
  return tables;
}

}  // namespace

Statement prepare_for(Session& s, const std::string& sql, const MarkerTypes&) {
  struct ByClient {
    explicit ByClient(bool* is) : is_clients(is) { *is_clients = true; }
    ~ByClient() { *is_clients = false; }
    bool* const is_clients;
  };
  if (!s.dates) s.dates = std::make_shared<TablesWithDates>();
  const std::shared_ptr<TablesWithDates> dates = s.dates;
  const ByClient by_client(&dates->is_clients);
  return s.database.prepare(sql);
}

AsItStands::AsItStands(Session& s)
    : dates_(s.dates ? s.dates : s.dates = std::make_shared<TablesWithDates>()) {
  ++dates_->num_at_work;
}
AsItStands::~AsItStands() {
  --dates_->num_at_work;
}

Wording wording_of(Session& s, const Prepared& statement) {
  if (statement.is_transaction) return {};
  if (s.dates && s.dates->num_at_work) {
    Wording as_it_stands;
    as_it_stands.is_for_once = std::ranges::any_of(statement.reads, [](const std::string& table) {
      return !is_sqlites(table) && !is_servers(table);
    });
    return as_it_stands;
  }
  const AsItStands questions(s);
  forget_old_tables(s, statement);
  Wording wording;
  wording.refused = refuse_moved_shapes(s, statement);
  if (wording.refused) return wording;
  const std::string_view sql = statement.sqlites_sql();
  // The server's tables are written as they are, but for what a client's clause sets
  // (run_clause()).
  const bool is_clause = s.dates->is_clients && !sqlite3_bind_parameter_count(statement.handle);
  const bool writes =
      !statement.writes.empty() && (is_clause || !is_servers(statement.writes.front()));
  const bool is_gated = writes && s.dates->is_clients && !statement.changes_everything;
  if (is_gated)
    if (std::optional<Wording> plain = word_plain_statement(s, sql)) return std::move(*plain);
  WordedText text(sql);
  if (writes) text.take(by_former_rows(s, text));
  if (is_gated) text.take(with_named_values(s, text));
  // The server's questions about its own tables mean what they say, and come with each command.
  const bool is_question = !s.dates->is_clients && !statement.tables.empty() &&
                           std::ranges::all_of(statement.tables, [](const FoundTable& table) {
                             return is_servers(table.name);
                           });
  if (!is_question) {
    text.take(with_compared_columns(s, text));
    text.take(with_fractions(s, text, statement));
    text.take(with_numbers_beside_texts(s, text));
  }
  const std::vector<FoundTable> tables = tables_of(s, statement, sql);
  if (tables.empty() && statement.changes_everything) wording = wording_of_definition(s, sql);
  if (wording.refused) return wording;
  if (!tables.empty() || is_gated || (wording.sql.empty() && makes_dates(sql)))
    wording = wording_of_dates(s, text, tables);
  text.complete(&wording);
  return wording;
}

}  // namespace kob::store
