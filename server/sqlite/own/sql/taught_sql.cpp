#include "own/sql/taught_sql.h"

#include <functional>

#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dates_in_sql.h"
#include "own/sql/known_tables.h"
#include "own/sql/lost_conditions.h"
#include "own/sql/meant_names.h"
#include "own/sql/named_columns.h"
#include "own/sql/returned_types.h"
#include "own/sql/standard_forms.h"
#include "own/sql/worded_text.h"
#include "server/store/session/session.h"

namespace kob::store {

namespace {

bool is_clients(const Session& s) {
  return s.dates && s.dates->is_clients && !s.dates->num_at_work;
}

// For faults of SQLite that concern no other step.
void avoid_faults(Session& s, const Prepared& statement, Wording* wording) {
  const std::string_view given =
      wording->sql.empty() ? std::string_view(statement.sqlites_sql()) : wording->sql;
  WordedText text(given);
  text.take(with_kept_conditions(text));
  if (!statement.writes.empty()) text.take(with_returned_types(s, text));
  if (text.sql().data() != given.data()) wording->sql = std::string(text.sql());
}

// Whoever doesn't know the tables and types of a statement can't tell what it means.
Wording unless_failed(Session& s, const std::function<Wording()>& word) {
  const bool had_failed = s.database.has_failure();
  Wording wording = word();
  if (!had_failed && !wording.refused && s.database.has_failure())
    wording.refused = s.database.take_failure();
  return wording;
}

Wording wording_of_statement(Session& s, const Prepared& statement) {
  Wording wording = wording_of(s, statement);
  if (!wording.refused && is_clients(s)) avoid_faults(s, statement, &wording);
  return wording;
}

// SQLite gets the text in the words of its own, with names that mean what they do in the standard.
Wording wording_of_text(Session& s, std::string_view sql, bool is_refused) {
  Wording wording;
  if (is_refused || may_be_misread(sql)) wording = without_standard_forms(sql);
  if (!is_clients(s) || wording.refused) return wording;
  WordedText text(sql);
  text.take(std::move(wording.sql));
  text.take(with_meant_tables(s, text));
  wording = with_meant_columns(s, text);
  if (wording.refused) return wording;
  text.take(std::move(wording.sql));
  // Others have asked SQLite something since it complained: so it does that again.
  if (is_refused && text.sql().data() == sql.data()) text.take(std::string(sql));
  text.take(with_joined_columns(s, text));
  wording.sql.clear();
  text.complete(&wording);
  return wording;
}

}  // namespace

void teach_sql(Session& s) {
  add_date_functions(s.database.get());
  add_form_functions(s.database.get());
  add_number_functions(s.database.get());
  add_uuid_functions(s.database.get());
  s.database.word_statements(
      {.of_text =
           [&s](std::string_view sql, bool is_refused) {
             return unless_failed(s, [&] { return wording_of_text(s, sql, is_refused); });
           },
       .of_statement =
           [&s](const Prepared& statement) {
             return unless_failed(s, [&] { return wording_of_statement(s, statement); });
           }});
}

}  // namespace kob::store
