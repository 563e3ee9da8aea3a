#include "server/sqlite/versions/state_lines.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "server/sqlite/database/sql_function.h"
#include "server/sqlite/session/catalogue.h"
#include "server/sqlite/streams/cursor.h"

namespace kob::sqlite {
namespace {

Line without(const Line& line, const Line& other) {
  Line rest;
  std::ranges::set_difference(line, other, std::back_inserter(rest));
  return rest;
}

void sees(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto lines = s.lines.find(sqlite3_value_int(arguments[0]));
  sqlite3_result_int(
      context, lines != s.lines.end() && lines->second->has(sqlite3_value_int(arguments[2]),
                                                            sqlite3_value_int64(arguments[1])));
}

void changed(sqlite3_context* context, int, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[0]));
  if (cursor == s.cursors.end()) return;
  sqlite3_result_int(context, cursor->second->changed_rows(s, sqlite3_value_int(arguments[1]))
                                  .has(sqlite3_value_int64(arguments[2])));
}

void state(sqlite3_context* context, int, sqlite3_value** arguments) {
  const Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const auto cursor = s.cursors.find(sqlite3_value_int(arguments[0]));
  if (cursor != s.cursors.end()) sqlite3_result_int64(context, cursor->second->seen.state);
}

}  // namespace

int32_t find_line(Session& s, int64_t state, Line* line) {
  line->clear();
  if (state == 0) return GXE_SUCCESS;
  Statement row = ask_catalogue(
      s,
      "WITH RECURSIVE line(id, parent) AS (SELECT state_id, parent_state_id FROM kob_states WHERE "
      "state_id = ? UNION ALL SELECT state_id, parent_state_id FROM line JOIN kob_states ON "
      "state_id = parent) SELECT id FROM line");
  if (row.ok()) row.bind(1, state);
  while (row.ok() && row.step()) line->push_back(row.number(0));
  std::ranges::reverse(*line);
  return line->empty() ? why_not_found(s, GXE_STATE_NOT_FOUND) : GXE_SUCCESS;
}

Lines::Lines(Line here, Line there) {
  lines_[2] = without(here, there);
  lines_[3] = without(there, here);
  lines_[0] = std::move(here);
  lines_[1] = std::move(there);
}

bool Lines::has(int which, int64_t state) const {
  return std::ranges::binary_search(lines_[which & 3], state);
}

ChangedRows::ChangedRows(Session& s, int32_t stream, const VersionedTable& table)
    : session_(s),
      id_(quoted(table.row_id)),
      from_(" FROM " + table.changes() + " WHERE kob_sees(" + std::to_string(stream) +
            ", kob_state, 0)"),
      one_(s.database.prepare("SELECT 1" + from_ + " AND " + id_ + " = ?")) {}

bool ChangedRows::has(int64_t row) {
  constexpr int kFew = 1000;
  if (looked_up_ == kFew) {
    Statement all = session_.database.prepare("SELECT " + id_ + from_);
    while (all.step()) all_.insert(all.number(0));
  }
  if (looked_up_++ >= kFew) return all_.contains(row);
  const bool found = one_.bind(1, row).step();
  one_.reset();  // it must not keep the file
  return found;
}

void add_state_functions(Session& s) {
  constexpr int kForQueries = SQLITE_UTF8 | SQLITE_DIRECTONLY;  // no view knows a stream
  add_function<changed>(s.database.get(), "kob_changed", 3, kForQueries, &s);
  add_function<sees>(s.database.get(), "kob_sees", 3, kForQueries, &s);
  add_function<state>(s.database.get(), "kob_state", 1, kForQueries, &s);
}

}  // namespace kob::sqlite
