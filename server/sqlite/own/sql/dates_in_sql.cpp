#include "own/sql/dates_in_sql.h"

#include <algorithm>
#include <cctype>
#include <charconv>
#include <optional>
#include <set>
#include <utility>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"
#include "own/sql/declared_types.h"
#include "own/sql/expression_types.h"
#include "own/sql/former_rows.h"
#include "own/sql/known_tables.h"
#include "own/sql/shapes_in_sql.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/sql/sql_tree.h"
#include "own/streams/client_statements.h"
#include "own/tables/whole_numbers.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;
using Columns = TablesWithDates::Columns;

// Of words in a text, where signs that are no letters hardly matter.
bool is_same_letter(char a, char b) {
  return (a | 0x20) == (b | 0x20);
}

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

// A trigger, an index, a table or a column with conditions on dates.
Wording wording_of_definition(Session& s, std::string_view sql) {
  std::optional<std::vector<FoundTable>> tables;  // looked for when there is an expression
  return word_definition(sql, [&](const DefinedExpression& e, std::string_view statement) {
    if (e.kind != DefinedExpression::kDefault) {
      if (!tables) tables = tables_in(s, sql);
      const bool is_statement = e.kind == DefinedExpression::kStatement;
      const std::string_view rows = is_statement ? std::string_view(e.rows) : "";
      return DatedStatement(s, statement, *tables, DatedStatement::For::kKeeping, rows).word();
    }
    return word_default(e.rows, e.text);
  });
}

// For "a.day = b.seen" SQLite makes an index by itself, but not for a CASE around these, where
// another program may have left texts. To make it a table is read as a whole, and so can we, to
// find none.
Wording wording_of_dates(Session& s, std::string_view sql, const std::vector<FoundTable>& tables,
                         const std::set<int>& certain = {}) {
  DatedStatement dates(s, sql, tables, DatedStatement::For::kNow, {}, certain);
  Wording wording = dates.word();
  if (wording.refused && dates.doubtful().size() > certain.size())
    return wording_of_dates(s, sql, tables, dates.doubtful());
  if (wording.refused || wording.sql.empty() || !dates.may_join()) return wording;
  Wording reading =
      DatedStatement(s, sql, tables, DatedStatement::For::kReadingAll, {}, certain).word();
  const std::string question =
      "EXPLAIN QUERY PLAN " + std::string(explained(reading.sql.empty() ? sql : reading.sql));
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

bool has_letters_of(std::string_view sql, std::string_view word) {
  return !std::ranges::search(sql, word, is_same_letter).empty();
}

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

// --- Rows that stand there as they are ----------------------------------------------------------

using Written = TablesWithDates::Written;

// The columns of an INSERT, of those that the table has. Nothing when it names another one.
std::vector<const Written*> named_columns(Tokens* token, const std::vector<Written>& all) {
  std::vector<const Written*> columns;
  if (!token->is("(")) {
    for (const Written& column : all) columns.push_back(&column);
    return columns;
  }
  while (*token && !token->is(")")) {
    token->next();
    const std::string name = unquoted(**token);
    const auto column =
        std::ranges::find_if(all, [&](const Written& one) { return is_same_word(one.name, name); });
    if (column == all.end()) return {};
    columns.push_back(&*column);
    token->next();
  }
  token->next();
  return columns;
}

// The text, number or NULL at which the token is, which goes behind it. Empty for anything else.
std::string_view take_literal(std::string_view sql, Tokens* token) {
  const size_t begin = token->begin();
  size_t end = token->end();
  if (!token->is("NULL") && !(**token).starts_with('\'')) {
    end = begin + (**token == "-");
    const auto is_part = [&] {
      return std::isalnum(static_cast<unsigned char>(sql[end])) || sql[end] == '.' ||
             (end > begin && (sql[end - 1] | 0x20) == 'e' && (sql[end] == '-' || sql[end] == '+'));
    };
    if (end >= sql.size() || !std::isdigit(static_cast<unsigned char>(sql[end]))) return {};
    while (end < sql.size() && is_part()) ++end;
  }
  while (*token && token->begin() < end) token->next();
  return sql.substr(begin, end - begin);
}

// Does a column take a literal? `held` is what it holds for that, where it isn't the same. False
// for what needs a closer look.
bool takes_literal(std::string_view literal, const Written& column, std::string* held) {
  if (is_same_word(literal, "NULL")) return true;
  const bool is_text = literal.starts_with('\'');
  // Also UUIDs that are held as they come.
  if (!column.kob_type) return is_text;
  if (has_letters(column.kob_type)) return is_text || !column.size;
  if (holds_numbers(column.kob_type) && !is_text)
    return new_number(literal, column.kob_type).why.empty();
  if (!is_text) return false;
  const auto in_quotes = [](const std::string& value) { return "'" + value + "'"; };
  const std::string text = unquoted(literal);
  if (holds_numbers(column.kob_type)) return new_number(text, column.kob_type).why.empty();
  if (column.kob_type == GX_DATE_TYPE) {
    if (const auto day = new_date_in(text, column.size)) *held = digits_of(*day);
  } else if (column.kob_type == GX_TIMESTAMP_TZ) {
    if (const auto moment = held_moment(text)) *held = in_quotes(to_utf8(*moment));
  } else if (column.kob_type == GX_UUID_TYPE) {
    if (const std::string uuid = uuid_in(text); !uuid.empty()) *held = in_quotes(uuid);
  }
  return !held->empty();
}

// "INSERT INTO t (id, name) VALUES (1, 'a')", as programs write row after row, each with a text of
// its own. To take them all apart would take half as long as SQLite needs for them. Nothing for any
// other statement.
std::optional<Wording> word_plain_rows(Session& s, std::string_view sql) {
  Tokens token(sql);
  const auto take = [&](std::string_view word) {
    const bool is_it = token.is(word);
    if (is_it) token.next();
    return is_it;
  };
  if (!take("INSERT") || !take("INTO")) return std::nullopt;
  const std::string table = unquoted(*token);
  token.next();
  const auto columns = named_columns(&token, written_columns(s, {"", table}));
  if (columns.empty() || !take("VALUES") || !token.is("(")) return std::nullopt;
  Wording wording;
  size_t copied = 0;
  while (take("(")) {
    for (size_t i = 0; i < columns.size(); ++i) {
      const std::string_view literal = take_literal(sql, &token);
      std::string held;
      if (literal.empty() || !takes_literal(literal, *columns[i], &held) ||
          !take(i + 1 < columns.size() ? "," : ")"))
        return std::nullopt;
      if (held.empty()) continue;
      const size_t begin = literal.data() - sql.data();
      wording.sql.append(sql.substr(copied, begin - copied)).append(held);
      copied = begin + literal.size();
    }
    if (!take(",")) break;
  }
  if (token && !(take(";") && !token)) return std::nullopt;
  if (!wording.sql.empty()) wording.sql.append(sql.substr(copied));
  return wording;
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
    : dates_(s.dates ? s.dates : s.dates = std::make_shared<TablesWithDates>()),
      before_(std::exchange(dates_->is_at_work, true)) {}
AsItStands::~AsItStands() {
  dates_->is_at_work = before_;
}

Wording wording_of(Session& s, const Prepared& statement) {
  if (statement.is_transaction) return {};
  if (s.dates && s.dates->is_at_work) {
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
  const bool writes = !statement.writes.empty() && !is_servers(statement.writes.front());
  const bool is_gated = writes && s.dates->is_clients && !statement.changes_everything;
  if (is_gated)
    if (std::optional<Wording> rows = word_plain_rows(s, sql)) return std::move(*rows);
  const std::string former = writes ? by_former_rows(s, sql) : "";
  const std::vector<FoundTable> tables = tables_of(s, statement, sql);
  if (tables.empty() && statement.changes_everything) wording = wording_of_definition(s, sql);
  if (wording.refused) return wording;
  if (!tables.empty() || is_gated || (wording.sql.empty() && makes_dates(sql)))
    wording = wording_of_dates(s, former.empty() ? sql : former, tables);
  if (wording.sql.empty()) wording.sql = former;
  return wording;
}

}  // namespace kob::store
