#include "own/sql/taught_sql.h"

#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dates_in_sql.h"
#include "own/sql/known_tables.h"
#include "own/sql/lost_conditions.h"
#include "own/sql/named_columns.h"
#include "own/sql/standard_forms.h"
#include "own/sql/worded_text.h"
#include "server/store/session/session.h"

namespace kob::store {

namespace {

// Whoever doesn't know the types of a statement can't tell what it means.
Wording wording_unless_failed(Session& s, const Prepared& statement) {
  const bool had_failed = s.database.has_failure();
  Wording wording = wording_of(s, statement);
  if (!had_failed && !wording.refused && s.database.has_failure())
    wording.refused = s.database.take_failure();
  return wording;
}

// SQLite gets the text in the words of its own, with the columns in the order of the standard.
Wording wording_of_text(Session& s, std::string_view sql, bool is_refused) {
  Wording wording;
  if (is_refused || may_be_misread(sql)) wording = without_standard_forms(sql);
  const bool is_clients = s.dates && s.dates->is_clients && !s.dates->num_at_work;
  if (!is_clients || wording.refused || (is_refused && wording.sql.empty())) return wording;
  WordedText text(sql);
  text.take(std::move(wording.sql));
  text.take(with_joined_columns(s, text));
  text.take(with_kept_conditions(text));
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
      {.of_text = [&s](std::string_view sql,
                       bool is_refused) { return wording_of_text(s, sql, is_refused); },
       .of_statement =
           [&s](const Prepared& statement) { return wording_unless_failed(s, statement); }});
}

}  // namespace kob::store
