#include "own/sql/taught_sql.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dates_in_sql.h"
#include "own/sql/either_index.h"
#include "own/sql/file_at_work.h"
#include "own/sql/former_rows.h"
#include "own/sql/fractions.h"
#include "own/sql/known_tables.h"
#include "own/sql/lost_conditions.h"
#include "own/sql/meant_names.h"
#include "own/sql/named_columns.h"
#include "own/sql/numbers_beside_texts.h"
#include "own/sql/own_file.h"
#include "own/sql/plain_statements.h"
#include "own/sql/returned_types.h"
#include "own/sql/shapes_in_sql.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/standard_forms.h"
#include "own/sql/worded_definitions.h"
#include "own/sql/worded_text.h"
#include "own/streams/client_statements.h"
#include "server/store/session/session.h"

namespace kob::store {

namespace {

// --- What a text says ---------------------------------------------------------------------------

// SQLite gets the text in the words of its own, with names that mean what they do in the standard.
Wording word_text(Session& s, std::string_view sql, bool is_refused) {
  WordedText text(sql);
  if (is_refused || may_be_misread(sql)) {
    Wording wording = without_standard_forms(sql);
    if (wording.refused) return wording;
    text.take(std::move(wording.sql));
  }
  if (!s.preparing.is_clients || s.preparing.num_questions) return text.wording();
  text.take(with_file(s, text, file_of_definition(text.sql())));
  text.take(with_meant_tables(s, text));
  Wording wording = with_meant_columns(s, text);
  if (wording.refused) return wording;
  text.take(std::move(wording.sql));
  // Others have asked SQLite something since it complained: so it does that again.
  if (is_refused && text.sql().data() == sql.data()) text.take(std::string(sql));
  text.take(with_joined_columns(s, text));
  return text.wording();
}

// --- What a statement does ----------------------------------------------------------------------

// The server's questions about its own tables and SQLite's mean what they say, and come with each
// command.
bool is_own_question(const Session& s, const Prepared& statement) {
  return !s.preparing.is_clients && !statement.tables.empty() &&
         std::ranges::all_of(statement.tables, [](const FoundTable& table) {
           return is_servers(table.name) || is_sqlites(table.name);
         });
}

// SQLite has understood it, and tells which tables it reads and writes.
Wording word_statement(Session& s, const Prepared& statement) {
  const std::string_view sql = statement.sqlites_sql();
  const bool is_clients = s.preparing.is_clients;
  // The server's tables are written as they are, but for what a client's clause sets
  // (run_clause()).
  const bool is_clause = is_clients && !sqlite3_bind_parameter_count(statement.handle);
  const bool writes =
      !statement.writes.empty() && (is_clause || !is_servers(statement.writes.front()));
  const bool must_fit = writes && is_clients && !statement.changes_everything;  // its columns
  if (must_fit)
    if (std::optional<Wording> plain = word_plain_statement(s, sql)) return std::move(*plain);

  WordedText text(sql);
  const std::vector<FoundTable> tables = tables_with_dates(s, statement, text);
  // Which rows and values there are is clear before one of them changes.
  if (writes) text.take(by_former_rows(s, text));
  if (must_fit) text.take(with_named_values(s, text));
  if (is_clients && !statement.changes_everything) text.take(with_found_layers(s, statement, text));
  Wording other_texts = without_other_texts(s, text);
  // What is compared, and computed of numbers.
  if (!is_own_question(s, statement)) {
    text.take(with_compared_columns(s, text));
    text.take(with_either_index(s, text, statement));
    text.take(with_fractions(s, text, statement));
    text.take(with_numbers_beside_texts(s, text));
  }
  Wording wording;
  if (tables.empty() && statement.changes_everything) wording = wording_of_definition(s, sql);
  if (wording.refused) return wording;
  // What is a date, and what is written. That sees all other words, and tells of markers.
  if (!tables.empty() || must_fit || (wording.sql.empty() && makes_dates(sql)))
    wording = with_dates(s, text, tables);
  // Of "day + '1 day' < '2021-01-31'" dates tell what to write.
  if (other_texts.refused && !wording.refused) return other_texts;
  if (wording.refused || !is_clients) return text.wording(std::move(wording));
  text.take(std::exchange(wording.sql, {}));
  // Faults of SQLite that concern no other step.
  text.take(with_kept_conditions(text));
  if (!statement.writes.empty()) text.take(with_returned_types(s, text));
  Wording kept = without_file(text, file_of_definition(text.sql()));
  if (kept.refused) return kept;
  text.take(std::move(kept.sql));
  wording.numbers = std::move(other_texts.numbers);
  wording.is_for_once |= other_texts.is_for_once;
  return text.wording(std::move(wording));
}

// SQLite takes a definition of what is there only with IF NOT EXISTS, as programs say it at each
// start: then nothing is defined.
bool is_there(Session& s, std::string_view sql) {
  const DefinedName made(sql);
  if (!made.is("TABLE") && !made.is("VIEW")) return false;
  const std::string file = made.is_temporary() ? "temp" : unquoted(made.schema);
  return !declared_columns(s, {file.empty() ? "main" : file, unquoted(made.name)}, true).empty();
}

Wording word_prepared(Session& s, const Prepared& statement) {
  Wording wording;
  if (statement.is_transaction) return wording;
  if (!s.preparing.is_clients || s.preparing.num_questions)
    wording.sql = with_own_tables(s, statement);
  if (!wording.sql.empty()) return wording;
  if (s.preparing.num_questions) {  // a question of one of these steps
    wording.is_for_once = std::ranges::any_of(statement.reads, [](const std::string& table) {
      return !is_sqlites(table) && !is_servers(table);
    });
    return wording;
  }
  const AsItStands questions(s);
  forget_old_tables(s, statement);
  wording.refused = refuse_moved_shapes(s, statement);
  std::string file = wording.refused ? "" : file_of_callers(s, statement, &wording.refused);
  if (wording.refused) return wording;
  wording = word_statement(s, statement);
  if (wording.refused && is_there(s, statement.sqlites_sql())) wording = {};
  wording.file = std::move(file);
  return wording;
}

// Whoever doesn't know the tables and types of a statement can't tell what it means.
Wording unless_failed(Session& s, const std::function<Wording()>& word) {
  const bool had_failed = s.database.has_failure();
  Wording wording = word();
  if (!had_failed && !wording.refused && s.database.has_failure())
    wording.refused = s.database.take_failure();
  return wording;
}

}  // namespace

Statement prepare_for(Session& s, const std::string& sql, const MarkerTypes&) {
  struct ByClient {
    explicit ByClient(bool* is) : is_clients(is) { *is_clients = true; }
    ~ByClient() { *is_clients = false; }
    bool* const is_clients;
  } by_client(&s.preparing.is_clients);
  return s.database.prepare(sql);
}

void teach_sql(Session& s) {
  s.tables_in_sql = std::make_shared<TablesInSql>();
  add_date_functions(s.database.get());
  add_form_functions(s.database.get());
  add_number_functions(s.database.get());
  add_uuid_functions(s.database.get());
  s.database.word_statements(
      {.of_text =
           [&s](std::string_view sql, bool is_refused) {
             return unless_failed(s, [&] { return word_text(s, sql, is_refused); });
           },
       .of_statement =
           [&s](const Prepared& statement) {
             return unless_failed(s, [&] { return word_prepared(s, statement); });
           }});
}

}  // namespace kob::store
