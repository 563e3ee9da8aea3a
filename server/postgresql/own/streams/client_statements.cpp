#include "own/streams/client_statements.h"

#include <algorithm>
#include <set>
#include <span>

#include "base/system/decimal.h"
#include "own/database/own_sql.h"
#include "own/session/names_of_session.h"
#include "own/tables/privileges.h"
#include "own/tables/row_id_column.h"
#include "own/versions/versioned_tables.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"
#include "server/store/streams/cursor.h"
#include "server/store/tables/relations.h"

namespace kob::store {
namespace {

// PostgreSQL keeps all others from writing. What these leave behind no end of theirs undoes.
constexpr char kMayWrite[] =
    "provolatile = 'v'::\"char\" AND proname <> ALL "
    "('{clock_timestamp,gen_random_uuid,pg_sleep,random,timeofday}'::name[])";

bool names_writers(Session& s, const std::string& functions) {
  if (functions.empty()) return false;
  Statement writer = s.database.prepare(
      std::string("SELECT 1 FROM pg_catalog.pg_proc WHERE ") + kMayWrite +
      " AND proname = ANY (string_to_array(?::text, ','::text)::name[]) LIMIT 1");
  return writer.bind(1, functions).step();
}

// Views, which may call them in others that they show.
bool shows_writers(Session& s, const Statement& query) {
  std::vector<int64_t> views;
  for (int i = 0; i < query.num_columns(); ++i) {
    const int64_t table = query.prepared().columns[static_cast<size_t>(i)].table;
    if (table && std::ranges::find(views, table) == views.end() && !query.origin(i).is_stored)
      views.push_back(table);
  }
  if (views.empty()) return false;
  Statement writer = s.database.prepare(
      std::string("WITH RECURSIVE named AS (SELECT ev_class, refclassid, refobjid FROM "
                  "pg_catalog.pg_rewrite r JOIN pg_catalog.pg_depend ON classid = "
                  "'pg_catalog.pg_rewrite'::regclass AND objid = r.oid WHERE ev_type = '1'), seen "
                  "AS (SELECT unnest(?::bigint[])::oid AS id UNION SELECT refobjid FROM seen JOIN "
                  "named ON ev_class = id AND refclassid = 'pg_catalog.pg_class'::regclass) SELECT "
                  "1 FROM seen JOIN named ON ev_class = id AND refclassid = "
                  "'pg_catalog.pg_proc'::regclass JOIN pg_catalog.pg_proc p ON p.oid = refobjid "
                  "WHERE ") +
      kMayWrite + " LIMIT 1");
  return writer.bind(1, std::string_view(as_array(views))).step();
}

}  // namespace

// Of the tables that the session knows those that a text may read or write. Whoever only speaks of
// one doesn't wait for its locks.
static std::vector<std::u16string> named_in(const Session& s, std::string_view sql) {
  std::set<std::u16string> words;
  for (Tokens token(sql); token;) {
    const bool names_table =
        token.is("FROM") || token.is("JOIN") || token.is("INTO") || token.is("UPDATE");
    token.next();
    while (names_table && token) {
      const std::string_view name = *token;
      token.next();
      if (!token || *token != ".") {
        words.insert(letters_of_part(from_utf8(name)));
        break;
      }
      token.next();
    }
  }
  std::vector<std::u16string> tables;
  for (const auto& [name, meant] : s.database.tables.names)
    if (name == meant->table && words.contains(path_of(name).table)) tables.push_back(name);
  return tables;
}

// Nobody has looked at the tables that a client names in SQL of his own. That travels with the
// statement where they are known, as in short requests, which say the same again and again.
Statement prepare_for(Session& s, const std::string& sql, const MarkerTypes& types) {
  const bool is_own_sql = s.command == Command::PrepareSql;
  const auto tables = is_own_sql ? named_in(s, sql) : std::vector<std::u16string>();
  if (tables.empty() || s.has_failed || s.database.has_failure())
    return s.database.prepare(sql, types);
  if (Trust trust(s.database); true) {
    for (const std::u16string& table : tables) changes_of(s, table);
    Statement statement = s.database.prepare(sql, types);
    if (trust.holds() && !s.database.has_failure()) return statement;
  }
  // Another table may have been meant, which he may not even look at. What is outdated would be
  // asked about in vain each time.
  s.forget_refusal();
  for (const std::u16string& table : tables) s.database.tables.names.erase(table);
  return s.database.prepare(sql, types);
}

void look_for_writers(Session& s, Statement& statement, bool is_own_sql) {
  if (!statement.only_reads() || statement.get()->is_known_to_run_whole()) return;
  const bool may_write = (is_own_sql && names_writers(s, called_functions(statement.sql()))) ||
                         shows_writers(s, statement);
  statement.get()->run_whole(may_write);
}

std::optional<int32_t> heed_rules(Session& s, const Statement& insertion,
                                  std::u16string_view table) {
  const CopyIn* copy = insertion.prepared().copy();
  if (copy && copy->is_in_block()) return GXE_SUCCESS;  // it is on its way
  Statement row = s.database.prepare(
      "SELECT (SELECT rulename FROM pg_catalog.pg_rewrite r WHERE ev_class = c.oid AND ev_type = "
      "'3' AND is_instead AND ev_enabled <> 'D' AND ev_qual::text = '<>'::text AND "
      "pg_get_ruledef(r.oid) LIKE '% NOTHING;'::text LIMIT 1), relkind = 'r' AND NOT EXISTS "
      "(SELECT 1 FROM pg_catalog.pg_rewrite WHERE ev_class = c.oid) AND NOT EXISTS (SELECT 1 FROM "
      "pg_catalog.pg_trigger WHERE tgrelid = c.oid AND tgtype & 7 = 7) FROM pg_catalog.pg_class c "
      "WHERE oid = to_regclass(?)");  // the triggers are those BEFORE INSERT
  if (!row.bind(1, quoted_table(table)).step()) return GXE_SUCCESS;
  if (!row.is_null(0))
    return s.error(
        GXE_DBMS_ERROR, kMisuse,
        u"the rule \"" + row.text(0) + u"\" keeps all new rows from " + told_name(table));
  return row.number(1) ? std::nullopt : std::optional<int32_t>(GXE_SUCCESS);
}

InsertedRow::InsertedRow(Session& s, const Statement& statement) : session_(s) {
  if (statement.ok() && Tokens(statement.sql()).is("INSERT"))
    table_ = statement.prepared().effects.writes;
}

// From now on the sequence knows it better.
void InsertedRow::keep() const {
  session_.row_ids.last.erase(table_);
}

// The row has its id from those that are reserved, or the table has given it.
void keep_last_id(Session& s, const Cursor& cursor) {
  if (cursor.writing.target.empty()) return;
  const GX_STREAM_ROW& row = cursor.row;
  for (int16_t i = 0; i < row.num_columns; ++i) {
    if (row.columns[i].row_id_type == GX_ROWID_NONE || row.indicators[i] != GX_VALUE_PRESENT)
      continue;
    s.row_ids.last[to_utf8(cursor.writing.target)] = id_in(row, i);
    return;
  }
  s.row_ids.last.erase(to_utf8(cursor.writing.target));
}

std::u16string filled_with_ids(const Cursor& cursor) {
  const std::span columns(cursor.row.columns, cursor.row.num_columns);
  const bool has_callers_ids =
      cursor.writing.new_ids.column < 0 &&
      std::ranges::any_of(columns, [](const GX_COLUMN_DEF& column) {
        return column.row_id_type == GX_ROWID_ENGINE || column.row_id_type == GX_ROWID_ENGINE_64;
      });
  return has_callers_ids ? cursor.writing.target : u"";
}

namespace {

// The table's own rows count_from() finds, if he may read them: of those that he has sent some may
// have been refused.
int32_t count_behind_rows(Session& s, const RowIdColumn& ids, int64_t last) {
  int64_t greatest = permissions_on(s, ids.table) & GX_SELECT_PRIVILEGE ? 0 : last;
  if (const VersionedPtr versions = versioned_table(s, ids.table);
      versions && !greatest && !versions->hides_rows) {
    Statement row =
        s.database.prepare("SELECT max(" + quoted(ids.name) + ") FROM " + versions->changes());
    greatest = row.step() ? row.number(0) : 0;
  }
  return count_from(s, ids.table, ids.name, std::min(greatest, INT64_MAX - 1) + 1);
}

// Nobody hears that it can't be done: who may fill only some columns doesn't set the sequence.
template <class Count>
void count_unheard(Session& s, const std::u16string& table, Count&& count) {
  const bool had_failed = s.has_failed;
  const Refusal told{s.error_status, s.error_number, s.error_message};
  const RowIdColumn ids = row_id_column(s, table);
  if (ids.is_maintained() && count(ids)) {
    const bool lacks_right = s.database.backend().last_failure().is("42501");
    s.database.forget_failure();
    if (lacks_right && let_rights_follow(s, table)) count(ids);
  }
  s.database.forget_failure();
  s.has_failed = had_failed;
  s.error_status = told.status;
  s.error_number = told.number;
  s.error_message = told.message;
}

}  // namespace

void count_on(Session& s, const std::u16string& table) {
  const auto last = s.row_ids.last.find(to_utf8(table));
  if (table.empty() || last == s.row_ids.last.end() || s.database.has_lost_transaction()) return;
  count_unheard(s, table,
                [&](const RowIdColumn& ids) { return count_behind_rows(s, ids, last->second); });
}

void count_behind_reserved(Session& s) {
  constexpr std::chrono::seconds kSeldom{1};
  const auto now = std::chrono::steady_clock::now();
  if (now - s.counted_at < kSeldom || s.database.has_lost_transaction()) return;
  s.counted_at = now;
  for (const auto& [registration, reserved] : s.row_ids.reserved) {
    const std::u16string table = s.registered_tables.get(
        s, decimal(registration), [&] { return registered_table(s, registration); });
    if (table.empty()) continue;
    count_unheard(s, table, [&](const RowIdColumn& ids) {
      return count_from(s, ids.table, ids.name, reserved.last + 1);
    });
  }
}

int64_t last_given_id(Session& s, std::u16string_view table, std::u16string_view column) {
  if (const auto last = s.row_ids.last.find(to_utf8(table)); last != s.row_ids.last.end())
    return last->second;
  // It fails where this session has drawn none.
  Statement row = s.database.prepare("SELECT currval(pg_get_serial_sequence(?, ?))");
  const bool is_there = row.bind(1, quoted_table(table)).bind(2, column).step();
  s.database.forget_failure();
  return is_there ? row.number(0) : 0;
}

WrittenRows::WrittenRows(Session&, const Statement& statement, std::string_view table,
                         const std::string& id)
    : statement_(statement) {
  const std::string name = to_utf8(path_of(from_utf8(table)).name());
  if (id.empty() || !statement.ok()) return;
  // What changes a row at a state begins with the rows there.
  const Effects& effects = statement.prepared().effects;
  const bool is_written =
      effects.writes.empty()
          ? !effects.only_reads &&
                statement.prepared().text.find(" INTO " + std::string(table)) != std::string::npos
          : effects.writes == name;
  if (!is_written) return;
  is_noting_ = true;
  statement.get()->note_ids(id);
}

namespace {

// Those of the rows that the client writes, unless he has told them already. At a state or in a
// branch other rows count, too.
CopyIn::NewIds new_ids_of(Session& s, const Cursor& cursor) {
  if (cursor.writing.new_ids.column < 0 || cursor.writing.new_ids.are_told ||
      cursor.writing.inserts_at_state || cursor.writing.edits_branch)
    return {};
  const auto replace = [&s, table = cursor.writing.target,
                        stream = cursor.id](std::vector<int64_t>* ids) {
    const int64_t last = ids->back();
    if (!replace_taken_ids(s, table, ids)) return false;
    if (ids->back() == last) return true;
    // What is told of the last row holds for it still.
    const auto given = s.row_ids.last.find(to_utf8(table));
    if (given != s.row_ids.last.end() && given->second == last) given->second = ids->back();
    const auto writer = s.cursors.find(stream);
    if (writer == s.cursors.end()) return true;
    Cursor& cursor = *writer->second;
    const int16_t column = cursor.writing.new_ids.column;
    if (column >= 0 && column < cursor.row.num_columns && id_in(cursor.row, column) == last)
      cursor.change_id(ids->back());
    return true;
  };
  return {cursor.writing.new_ids.column, replace};
}

// Neither a view nor a table with row security takes copies, and a rule doesn't hear of them.
bool takes_copies(Session& s, const Cursor& cursor) {
  if (cursor.writing.inserts_at_state || cursor.writing.edits_branch)
    return true;  // they go beside the table
  const int64_t changes = changes_of(s, cursor.writing.target);
  return s.taking_copies.get(s.database.backend(), cursor.writing.target, changes, [&] {
    Statement row = s.database.prepare(
        "SELECT relkind IN ('r', 'p') AND NOT row_security_active(oid) AND NOT EXISTS (SELECT 1 "
        "FROM pg_catalog.pg_rewrite WHERE ev_class = c.oid) FROM pg_catalog.pg_class c WHERE oid = "
        "to_regclass(?)");
    return row.bind(1, quoted_table(cursor.writing.target)).step() && row.number(0) != 0;
  });
}

}  // namespace

CopiedRows::CopiedRows(Session& s, Cursor& cursor, int32_t rows, bool more_follow)
    : session_(s),
      cursor_(cursor),
      statement_(cursor.statement.get()),
      first_row_(cursor.writing.rows.count + 1) {
  constexpr int32_t kWorthIt = 10;
  if (!statement_ || cursor.raster_column()) return;
  const bool goes_on = rows > 0 && statement_->copy() && statement_->copy()->is_open();
  is_copying_ = (goes_on || (rows >= kWorthIt && takes_copies(s, cursor))) &&
                statement_->begin_block(first_row_, new_ids_of(s, cursor));
  are_whole_ = is_copying_ && s.database.in_transaction() && !cursor.writing.edits_branch &&
               !statement_->copy()->has_first();
  goes_on_ = are_whole_ && more_follow;
}
CopiedRows::~CopiedRows() {
  if (is_copying_) statement_->copy()->drop_block();
}

int32_t CopiedRows::finish() {
  if (!std::exchange(is_copying_, false)) return GXE_SUCCESS;
  CopyIn& copy = *statement_->copy();
  copy.end_block();
  if (are_whole_) return GXE_SUCCESS;
  copy.finish();
  const bool is_refused = !copy.refused().empty() && copy.refused().back().first == first_row_;
  return is_refused ? session_.dbms_error(copy.refused().back().failure) : GXE_SUCCESS;
}

int32_t CopiedRows::end(int32_t status) {
  CopyIn* copy = statement_ ? statement_->copy() : nullptr;
  if (!copy) return status;
  if (std::exchange(is_copying_, false)) copy->drop_block();
  if (!goes_on_ || copy->is_long()) copy->finish();
  for (CopyIn::Refused& refused : copy->take_refused()) {
    cursor_.writing.rows.lost.push_back(
        {refused.first, refused.last, refused.row, refused.failure.message});
    if (!status) status = session_.dbms_error(std::move(refused.failure));
  }
  return status;
}

}  // namespace kob::store
