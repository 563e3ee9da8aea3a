/*
 * Answers, row by row, what a running SQL statement asks about the sight of a stream. Each
 * function gets the session as its user data. Those about states look up the stream's line or
 * cursor anew in each call, while those about changed rows find their ChangedRows once and keep
 * them with the statement. add_state_functions() must have run on a connection before a statement
 * there names one of these functions.
 */
#include "own/versions/state_functions.h"

#include "own/database/sql_function.h"
#include "own/versions/changed_rows.h"
#include "server/store/streams/cursor.h"

namespace kob::store {
namespace {

// A stream without a line sees nothing: the answer is 0, not an error.
void sees(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto lines = s.states.lines.find(sqlite3_value_int(arguments[0]));
  sqlite3_result_int(context, lines != s.states.lines.end() &&
                                  lines->second->has(sqlite3_value_int(arguments[2]),
                                                     sqlite3_value_int64(arguments[1])));
}

// The mask keeps the index between 0 and 3 whatever SQL passes: 5 picks 1, and -1 picks 3.
const BranchLine* branch_line(sqlite3_context* context, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto lines = s.states.lines.find(sqlite3_value_int(arguments[0]));
  return lines == s.states.lines.end()
             ? nullptr
             : &lines->second->branches[sqlite3_value_int(arguments[2]) & 3];
}

void sees_entry(sqlite3_context* context, int, sqlite3_value** arguments) {
  const BranchLine* line = branch_line(context, arguments);
  if (!line) return sqlite3_result_int(context, 0);
  // SQLite reads NULL as the number 0, so the type has to tell an entry without a post from one
  // whose post is 0.
  const int64_t state = sqlite3_value_int64(arguments[1]), post = sqlite3_value_int64(arguments[3]);
  const bool is_posted = sqlite3_value_type(arguments[3]) != SQLITE_NULL;
  sqlite3_result_int(context, line->sees(state, is_posted, post));
}

// NULL when that depends on the post.
void surely_sees_entry(sqlite3_context* context, int, sqlite3_value** arguments) {
  // Three answers are possible. 0 means that the entry is not seen whatever its post, and also
  // that the stream has no line. 1 comes only for a negative state that the line undoes, when the
  // line has no `except`. In the other cases no result is set, which SQLite takes as NULL.
  const BranchLine* line = branch_line(context, arguments);
  const int64_t state = sqlite3_value_int64(arguments[1]);
  const bool may_see =
      line && (state < 0 ? line->undoes(turned_round(state), 0) : line->has_edit(state, false, 0));
  if (!may_see || (state < 0 && !line->except)) sqlite3_result_int(context, may_see);
}

// Who asks for each row what a stream sees. SQLite keeps it with the function until the statement
// ends.
struct Asker {
  std::shared_ptr<ChangedRows> rows;
  Statement look;
};

// The second argument is read only when the asker is made, so it must stay the same for all rows
// of a statement, as the stream must.
Asker* make_asker(sqlite3_context* context, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const int32_t stream = sqlite3_value_int(arguments[0]);
  const auto cursor = s.cursors.find(stream);
  std::shared_ptr<ChangedRows> rows = changed_rows(s, stream, sqlite3_value_int(arguments[1]));
  if (!rows || s.database.has_failure()) return nullptr;  // they may be those of another moment
  rows->begin(cursor != s.cursors.end() && cursor->second->settings.filters.layer());
  // SQLite owns the asker from here and may delete it at once when memory is short. So the pointer
  // is asked back, not kept from before.
  sqlite3_set_auxdata(context, 0, new Asker{std::move(rows), {}},
                      [](void* asker) { delete static_cast<Asker*>(asker); });
  return static_cast<Asker*>(sqlite3_get_auxdata(context, 0));  // none without memory
}

// "No" is what SQLite takes for the answer when there is none, NULL: that is quicker, and millions
// of rows are asked for. Without knowing the statement must fail, since a row would be missing or
// be an old one.
template <std::optional<bool> (ChangedRows::*kHas)(int64_t, Statement*)>
void ask_changes(sqlite3_context* context, int, sqlite3_value** arguments) {
  auto* asker = static_cast<Asker*>(sqlite3_get_auxdata(context, 0));
  if (!asker) asker = make_asker(context, arguments);
  const std::optional<bool> has =
      asker ? ((*asker->rows).*kHas)(sqlite3_value_int64(arguments[2]), &asker->look)
            : std::nullopt;
  if (!has) return sqlite3_result_error(context, "the changes of the table can't be read", -1);
  if (*has) sqlite3_result_int(context, 1);
}

// An unknown stream gives NULL, since no result is set.
void state(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[0]));
  if (cursor != s.cursors.end())
    sqlite3_result_int64(context, cursor->second->settings.sight.seen.state);
}

}  // namespace

void add_state_functions(Session& s) {
  constexpr int kForQueries = SQLITE_UTF8 | SQLITE_DIRECTONLY;  // no view knows a stream
  add_function<ask_changes<&ChangedRows::has_change>>(s.database.get(), "kob_changed", 3,
                                                      kForQueries, &s);
  add_function<ask_changes<&ChangedRows::is_outdated>>(s.database.get(), "kob_outdated", 3,
                                                       kForQueries, &s);
  add_function<sees>(s.database.get(), "kob_sees", 3, kForQueries, &s);
  // SQLite tells the two functions named kob_sees apart by their number of arguments.
  add_function<sees_entry>(s.database.get(), "kob_sees", 4, kForQueries, &s);
  add_function<surely_sees_entry>(s.database.get(), "kob_surely_sees", 3, kForQueries, &s);
  add_function<state>(s.database.get(), "kob_state", 1, kForQueries, &s);
}

}  // namespace kob::store
