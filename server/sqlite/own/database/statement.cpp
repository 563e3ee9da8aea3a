#include "own/database/statement.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/system/decimal.h"
#include "own/database/result.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

namespace {

void add_once(std::vector<std::string>& names, std::string_view name) {
  if (std::ranges::find(names, name) == names.end()) names.emplace_back(name);
}

void add_table(std::vector<FoundTable>& tables, std::string_view schema, std::string_view name) {
  const auto is_it = [&](const FoundTable& one) {
    return one.name == name && one.schema == schema;
  };
  // Its columns come one by one.
  if (std::ranges::none_of(tables.rbegin(), tables.rend(), is_it))
    tables.push_back({std::string(schema), std::string(name)});
}

// An R-tree by itself, also for what is written into the tables behind it.
std::string_view without_part(std::string_view table) {
  for (const std::string_view index : {"kob_index_", "kob_vindex_"})
    if (table.starts_with(index)) return table.substr(0, table.find('_', index.size()));
  return table;
}

// Most texts differ soon, and are long: to measure each of them takes longer than to compare them.
bool is_text(const char* text, std::string_view wanted) {
  return std::strncmp(text, wanted.data(), wanted.size()) == 0 &&
         strnlen(text, wanted.size() + 1) == wanted.size();
}

// Those that ask for layers by their numbers, for moments, or for what a load has gathered.
bool goes_by_file(std::string_view function) {
  constexpr std::string_view kFunctions[] = {
      "kob_extent",  "kob_indexed", "kob_archived", "kob_moment", "kob_before",
      "kob_posting", "kob_meets",   "kob_shape",    "kob_taken",  "kob_reaches"};
  return function.starts_with("kob_") && std::ranges::count(kFunctions, function) != 0;
}

// Nothing else leaves all as it is: a trigger would write later, and some pragmas change what
// others' statements do.
bool only_asks(int action, std::string_view name, const char* argument) {
  switch (action) {
    case SQLITE_SELECT:
    case SQLITE_READ:
    case SQLITE_FUNCTION:
    case SQLITE_RECURSIVE:
      return true;
    // As SQLite tells of a virtual table that is used for the first time. Whoever makes one inserts
    // it.
    case SQLITE_UPDATE:
      return name == "sqlite_master" || name == "sqlite_temp_master";
    case SQLITE_PRAGMA:  // "table_info(trees)", "foreign_keys = OFF"
      return !argument || name.ends_with("_info") || name.ends_with("_list") ||
             name.ends_with("_check");
    default:
      return false;
  }
}

// The tables behind a full-text or spatial index that a statement writes, and the index of a table
// of SpatiaLite, which is kept by a function.
bool belongs_to(std::string_view table, std::string_view written) {
  constexpr std::string_view kParts[] = {"_data",   "_idx",      "_content", "_docsize",
                                         "_config", "_segments", "_segdir",  "_stat",
                                         "_node",   "_rowid",    "_parent"};
  const auto begins = [](std::string_view text, std::string_view with) {
    return text.size() >= with.size() &&
           sqlite3_strnicmp(text.data(), with.data(), static_cast<int>(with.size())) == 0;
  };
  if (begins(table, written) && std::ranges::count(kParts, table.substr(written.size())))
    return true;
  return begins(table, "idx_") && begins(table.substr(4), written) &&
         table.substr(4 + written.size()).starts_with('_');
}

// Others may change the schema again and again; SQLite gives up sooner or later.
constexpr int kMostTries = 100;

}  // namespace

// --- Results
// --------------------------------------------------------------------------------------

namespace {

// pragma_table_info() and its like prepare something themselves while they run. So they, too, find
// that a table is missing, as that of a view whose table somebody has dropped, or whatever else is
// wrong with a view: SQLite makes it all the same.
bool is_mistake(sqlite3* database, int code, std::string_view sql) {
  return (code & 0xff) == SQLITE_ERROR &&
         (std::string_view(sqlite3_errmsg(database)).starts_with("no such ") ||
          sql.find("pragma_table_") != sql.npos);
}

// What was refused here, SQLite itself has not been asked.
Failure failure_with(sqlite3* database, int code) {
  if (code == kHalfCharacter) return {code, u"half a character can't be stored"};
  const char* path = sqlite3_db_filename(database, "main");
  Failure last = failure_of(database, path ? path : "");
  const bool is_last = last.kind() == (code & 0xff) || last.kind() == SQLITE_FULL;
  return is_last ? last : Failure{code, from_utf8(sqlite3_errstr(code))};
}

}  // namespace

void Results::note(sqlite3* database, int code, std::string_view sql) noexcept {
  if (failure_ || is_mistake(database, code, sql)) return;
  try {
    failure_ = is_lost_ && loss_ ? loss_ : failure_with(database, code);
    if (is_lost_ && !loss_) loss_ = failure_;
  } catch (const std::bad_alloc&) {
    failure_.number = code;
  }
}

void Results::lose_transaction() {
  is_lost_ = true;
  if (!loss_) loss_ = failure_;
}
void Results::forget_loss() {
  is_lost_ = false;
  loss_ = {};
}
void Results::hear_rollback(sqlite3* database) {
  if (!is_rolling_back_ && !sqlite3_get_autocommit(database)) is_lost_ = true;
}

int Results::begin(const Prepared& statement) {
  sqlite3* const database = sqlite3_db_handle(statement.handle);
  const bool is_alone = sqlite3_get_autocommit(database);
  if (is_lost_ && statement.is_rollback && is_alone) return forget_loss(), SQLITE_DONE;
  if (is_lost_ && !statement.is_rollback) return SQLITE_ABORT;
  const bool goes_by_looks =
      as_seen_ && statement.writes_file && sqlite3_txn_state(database, "main") != SQLITE_TXN_WRITE;
  // It is prepared for the tables of this moment, or for earlier ones.
  if (goes_by_looks && have_others_changed_tables()) return refuse_as_seen(), SQLITE_SCHEMA;
  if (is_alone && !sqlite3_stmt_readonly(statement.handle)) {
    if (failure_) return SQLITE_ABORT;
    // Functions of a statement that writes may write, too: then the first waits for this session.
    const bool is_writing = sqlite3_txn_state(database, "main") == SQLITE_TXN_WRITE;
    if (queue && !is_writing && (statement.writes_file || statement.is_transaction))
      queue->let_first_pass();
  }
  if (long_log) {
    is_writer_ |= !sqlite3_stmt_readonly(statement.handle);
    if (queue && has_log && !is_writer_ && long_log->is_in_need()) let_log_begin_anew(database);
  }
  // What follows a savepoint can't begin anew.
  const bool ends = statement.is_begin || statement.is_commit || statement.is_rollback,
             takes_store = statement.writes_file || (statement.is_transaction && !ends),
             may_write = takes_store || statement.writes_attached;
  if (!is_alone && may_write && std::exchange(has_only_begun_, false) &&
      begin_to_write(database, takes_store) && have_others_changed_tables() && refuse_as_seen())
    return SQLITE_SCHEMA;
  is_rolling_back_ = statement.is_rollback;
  const int code = goes_by_looks ? run_as_seen(statement) : run_first_step(statement);
  if (queue) queue->end();
  if (std::exchange(is_rolling_back_, false) && code == SQLITE_DONE) forget_loss();
  return code;
}

Results::Beginning::Beginning(Results& results, sqlite3_stmt* statement, int times)
    : results_(results), statement_(statement), times_(times) {
  sqlite3_stmt_status(statement, SQLITE_STMTSTATUS_REPREPARE, 1);
  results.beginning_ = this;
}

bool Results::Beginning::may_prepare_anew() {
  // Once it runs, its functions and indexes may prepare something themselves.
  if (sqlite3_stmt_busy(statement_) ||
      sqlite3_stmt_status(statement_, SQLITE_STMTSTATUS_REPREPARE, 0) < times_)
    return true;
  needs_other_words_ = true;
  return false;
}

bool Results::is_at_risk(const Prepared& statement) const {
  constexpr int kFirstAttached = 2;  // behind "main" and "temp"
  return has_extensions_ && statement.may_call_strangers && !statement.calls_nobody &&
         sqlite3_db_name(sqlite3_db_handle(statement.handle), kFirstAttached);
}

bool Results::may_do_beside(int action, const char* name, const char* function) {
  // Before it runs it is the statement itself that is prepared anew.
  if (!running_ || !sqlite3_stmt_busy(running_->handle)) return true;
  if (action == SQLITE_FUNCTION && sqlite3_stricmp(function, "load_extension") == 0)
    return false;  // a full-text table can name it for its texts
  const std::string_view subject = name ? name : "";
  if (only_asks(action, subject, function) || !is_at_risk(*running_)) return true;
  const bool writes_rows =
      action == SQLITE_INSERT || action == SQLITE_UPDATE || action == SQLITE_DELETE;
  return writes_rows && std::ranges::any_of(running_->writes, [&](std::string_view written) {
           return belongs_to(subject, written);
         });
}

// To use a spatial index for the first time SQLite prepares how to write it, too. Within such a
// statement that would be refused, and the function that has asked the index finds nothing.
void Results::use_indexes(sqlite3* database) {
  if (std::exchange(used_schema_, schema) == schema) return;
  Beginning* const beginning = std::exchange(beginning_, nullptr);
  const auto each_row = [database](const std::string& sql, auto&& take) {
    sqlite3_stmt* row = nullptr;
    sqlite3_prepare_v2(database, sql.c_str(), -1, &row, nullptr);
    while (sqlite3_step(row) == SQLITE_ROW)
      take(reinterpret_cast<const char*>(sqlite3_column_text(row, 0)));
    sqlite3_finalize(row);
  };
  for (int i = 0; const char* const name = sqlite3_db_name(database, i); ++i) {
    const std::string file = quoted(from_utf8(name)) + ".";
    each_row(
        "SELECT name FROM " + file +
            "sqlite_schema WHERE name NOT NULL AND sql LIKE 'CREATE VIRTUAL TABLE % USING rtree%'",
        [&](const char* index) {
          each_row("SELECT 1 FROM " + file + quoted(from_utf8(index)) + " WHERE 0",
                   [](const char*) {});
        });
  }
  beginning_ = beginning;
}

// SQLite lets nobody wait for a writer who reads already: he would write over what he has not seen.
// But behind "BEGIN" only the server has looked at the files, and can do that again. Who writes
// into attached ones alone leaves the store to others: he may copy for hours.
bool Results::begin_to_write(sqlite3* database, bool takes_store) {
  if (sqlite3_txn_state(database, nullptr) != SQLITE_TXN_READ) return false;
  Beginning* const beginning = std::exchange(beginning_, nullptr);
  if (!sqlite3_exec(database, "COMMIT", nullptr, nullptr, nullptr) &&
      (!takes_store || sqlite3_exec(database, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr)))
    sqlite3_exec(database, "BEGIN", nullptr, nullptr, nullptr);  // the statement tells why it fails
  beginning_ = beginning;
  return sqlite3_txn_state(database, "main") == SQLITE_TXN_WRITE;
}

bool Results::refuse_as_seen() {
  if (!as_seen_) return false;
  as_seen_->is_outdated_ = true;
  note(Failure{kSchemaChanged, u"tables were changed before there was the right to write"});
  return true;
}

// SQLite waits for the right to write, and then looks whether the tables are those for which the
// statement was prepared. Where they are others it would prepare the same text for them.
int Results::run_as_seen(const Prepared& statement) {
  const Beginning beginning(*this, statement.handle, 0);
  const int code = run_first_step(statement);
  return beginning.needs_other_words() && refuse_as_seen() ? SQLITE_SCHEMA : code;
}

void Results::let_log_begin_anew(sqlite3* database) {
  if (sqlite3_txn_state(database, nullptr) != SQLITE_TXN_NONE) return;
  queue->wait_at_most({});
  long_log->let_begin_anew(database);
  queue->wait_at_most(Queue::kLongest);
}

// The catalogue is in tables of the server's own, but not in the indexes of layers.
bool Results::may_change_tables(const Prepared& statement) const {
  return has_extensions_ || statement.changes_everything || statement.schema != schema ||
         std::ranges::any_of(statement.writes, [](std::string_view table) {
           return table.starts_with("kob_") && !table.starts_with("kob_index_") &&
                  !table.starts_with("kob_vindex_") && !table.ends_with("logfile_data");
         });
}

int Results::run_first_step(const Prepared& statement) {
  has_extensions_ |= statement.loads_extension;
  has_log &= !statement.sets_journal_mode;
  const bool may_change =
      has_extensions_ || statement.changes_everything || !sqlite3_stmt_readonly(statement.handle);
  const bool may_change_any_table = may_change && may_change_tables(statement);
  changes += may_change;
  changes_of_tables += may_change_any_table;
  if (statement.changes_everything &&
      (temporary_changes || std::ranges::count(statement.writes, "sqlite_temp_master")))
    ++temporary_changes;
  if (!open_.empty()) put_aside(&statement);
  if (is_at_risk(statement)) use_indexes(sqlite3_db_handle(statement.handle));
  if (statement.file) statement.file->layers.clear();  // others may have changed them
  int code = step(statement);
  // A result holds the file as of its first row. Once somebody else has written, SQLite lets this
  // connection write no more until the result is gone, nor does it wait for whoever writes just
  // now.
  if (code == SQLITE_BUSY && !open_.empty()) {
    put_aside(nullptr);
    sqlite3_reset(statement.handle);
    code = step(statement);
  }
  for (int i = 0; code == SQLITE_SCHEMA && i < kMostTries; ++i) {
    sqlite3_reset(statement.handle);
    code = step(statement);
  }
  // No version tells of it, and statements that rest are worded for what there was.
  schema += statement.changes_attached;
  // Its triggers and functions may have looked at what it has changed since.
  changes += may_change;
  changes_of_tables += may_change_any_table;
  return code;
}

void Results::put_aside(const Prepared* before) {
  const bool is_known = before && before->schema == schema && !before->changes_everything;
  if (before && !before->changes_everything && sqlite3_stmt_readonly(before->handle)) return;
  // Functions of the server that they call know nothing while there is a failure, which is of none
  // of these. Nor is what they prepare the statement that begins.
  Failure noted = take_failure();
  Beginning* const beginning = std::exchange(beginning_, nullptr);
  // Each leaves the list.
  for (size_t i = open_.size(); i-- > 0;)
    if (!is_known || open_[i]->reads_any(before->writes)) open_[i]->put_aside();
  beginning_ = beginning;
  if (noted) failure_ = std::move(noted);
}

void Results::lose() {
  for (size_t i = open_.size(); i-- > 0;) open_[i]->lose();
}

// --- Statements
// -----------------------------------------------------------------------------------

// SQLite tells of each access while it prepares a statement.
int StatementCache::listen(void* cache, int action, const char* first, const char* second,
                           const char* schema, const char* part) {
  // There a trigger or a view could read what the session asks of other files.
  if (part && action == SQLITE_READ && sqlite3_stricmp(first, "sqlite_stmt") == 0)
    return SQLITE_DENY;
  auto& self = *static_cast<StatementCache*>(cache);
  try {
    if (!self.prepared_now_)
      return self.results.may_do_beside(action, first, second) && self.results.may_prepare_anew()
                 ? SQLITE_OK
                 : SQLITE_DENY;
    note(self.prepared_now_, action, first, second, schema ? schema : "");
    if (part) note_part(self.prepared_now_, action, second, schema ? schema : "", part);
    return SQLITE_OK;
  } catch (const std::bad_alloc&) {  // must not pass through SQLite
    self.has_missed_some_ = true;
    return SQLITE_DENY;
  }
}

void StatementCache::note(Prepared* statement, int action, const char* first, const char* second,
                          std::string_view schema) {
  const std::string_view name = first ? first : "";
  statement->may_call_strangers |= !schema.empty() && schema != "main" && schema != "temp";
  switch (action) {
    case SQLITE_READ:
      add_once(statement->reads, without_part(name));
      if (!schema.empty()) add_table(statement->tables, schema, without_part(name));
      break;
    case SQLITE_INSERT:
    case SQLITE_UPDATE:
    case SQLITE_DELETE:
      add_once(statement->writes, without_part(name));
      add_table(statement->tables, schema, without_part(name));
      statement->writes_file |= schema == "main";
      statement->writes_attached |= schema != "main" && schema != "temp";
      if (name == "sqlite_master" || name == "sqlite_temp_master") {
        statement->changes_everything = true;
        statement->changes_attached |= schema != "main" && schema != "temp";
      }
      break;
    case SQLITE_TRANSACTION:
      statement->is_rollback = name == "ROLLBACK";
      statement->is_commit = name == "COMMIT";
      statement->is_begin = name == "BEGIN";
      [[fallthrough]];
    case SQLITE_SAVEPOINT:
      statement->is_transaction = true;
      statement->changes_everything = name == "ROLLBACK";
      break;
    case SQLITE_FUNCTION:
      if (sqlite3_stricmp(second, "load_extension") == 0) statement->loads_extension = true;
      break;
    case SQLITE_PRAGMA:
      if (second && sqlite3_stricmp(first, "journal_mode") == 0)
        statement->sets_journal_mode = true;
      statement->sets_patience |= second && sqlite3_stricmp(first, "busy_timeout") == 0;
      break;
    case SQLITE_SELECT:
    case SQLITE_RECURSIVE:
      break;
    case SQLITE_CREATE_VTABLE:
    case SQLITE_DROP_VTABLE:
    case SQLITE_ALTER_TABLE:
      statement->calls_nobody = true;
      statement->changes_everything = true;
      break;
    case SQLITE_ATTACH:
    case SQLITE_DETACH:
      statement->changes_attached = true;
      [[fallthrough]];
    default:
      statement->changes_everything = true;
  }
}

void StatementCache::note_part(Prepared* statement, int action, const char* function,
                               std::string_view schema, const char* part) {
  if (!schema.empty()) add_table(statement->parts, schema, part);
  statement->may_call_strangers |= action == SQLITE_FUNCTION;
  if (action == SQLITE_FUNCTION && goes_by_file(function)) add_once(statement->callers, part);
}

Prepared* StatementCache::take(sqlite3* database, std::string_view sql, int* code) {
  *code = SQLITE_OK;
  if (std::exchange(is_distrusted_, false)) clear();
  // Those that are wanted again and again have come last.
  const auto found = std::find_if(statements_.rbegin(), statements_.rend(),
                                  [sql](const auto& s) { return is_text(s->sql(), sql); });
  if (found != statements_.rend()) {
    std::unique_ptr<Prepared> statement = std::move(*found);
    statements_.erase(std::next(found).base());
    if (is_right(database, *statement)) return statement.release();
  }
  auto made = std::make_unique<Prepared>();
  *code = prepare(database, sql, made.get());
  if (*code == SQLITE_ERROR && add_missing && add_missing(sqlite3_errmsg(database)))
    return take(database, sql, code);
  if (words.of_text && (*code == SQLITE_OK || *code == SQLITE_ERROR))
    *code = spell(database, sql, *code, &made);
  if (made->handle && words.of_statement) *code = reword(database, &made);
  if (*code && (*code & 0xff) != SQLITE_ERROR) results.note(database, *code);
  if (!made->handle) return nullptr;
  // VACUUM and some pragmas write, though SQLite tells of no table.
  if (made->writes.empty() && !made->is_transaction && !sqlite3_stmt_readonly(made->handle))
    made->changes_everything = true;
  made->says_replace =
      !made->writes.empty() && sqlite3_strlike("%replace%", sqlite3_sql(made->handle), 0) == 0;
  return made.release();
}

// Whoever words statements has asked this question: it means its own words.
std::optional<int64_t> StatementCache::ask(sqlite3* database, std::string_view question) {
  struct AsItStands {
    StatementCache& cache;
    Words words = std::exchange(cache.words, {});
    ~AsItStands() { cache.words = std::move(words); }
  } as_it_stands{*this};
  Statement row(database, this, question);
  return row.step() ? std::optional(row.number(0)) : std::nullopt;
}

std::optional<bool> StatementCache::has_texts(sqlite3* database, const std::string& question) {
  const auto known = with_texts_.find(question);
  if (known != with_texts_.end() && known->second == results.schema) return true;
  const std::optional<int64_t> found = ask(database, question);
  if (!found) return std::nullopt;
  if (*found) with_texts_[question] = results.schema;
  return *found != 0;
}

// Rows are read and written, and nothing else is done.
bool handles_rows(std::string_view sql) {
  constexpr std::string_view kWords[] = {"SELECT",  "INSERT", "UPDATE", "DELETE",
                                         "REPLACE", "WITH",   "VALUES"};
  const Tokens first(sql);
  return std::ranges::any_of(kWords, [&](std::string_view word) { return first.is(word); });
}

// The first statement that needs a virtual table, such as the index of a layer, declares it to
// SQLite, which tells of that as if the statement itself made a table. The second one doesn't.
int StatementCache::prepare(sqlite3* database, std::string_view sql, Prepared* statement) {
  const int code = ask_sqlite(database, sql, statement);
  if (code || !statement->changes_everything || !handles_rows(sql)) return code;
  sqlite3_finalize(std::exchange(statement->handle, nullptr));
  for (auto* names : {&statement->reads, &statement->writes, &statement->callers}) names->clear();
  for (auto* tables : {&statement->tables, &statement->parts}) tables->clear();
  statement->changes_everything = statement->changes_attached = false;
  statement->writes_file = statement->writes_attached = false;
  return ask_sqlite(database, sql, statement);
}

int StatementCache::ask_sqlite(sqlite3* database, std::string_view sql, Prepared* statement) {
  if (!std::exchange(is_listening_, true)) sqlite3_set_authorizer(database, listen, this);
  statement->schema = results.schema;
  prepared_now_ = statement;
  int code = SQLITE_OK, tries = 0;
  const char* rest = sql.data() + sql.size();
  do {
    code = sqlite3_prepare_v3(database, sql.data(), static_cast<int>(sql.size()),
                              SQLITE_PREPARE_PERSISTENT, &statement->handle, &rest);
  } while (code == SQLITE_SCHEMA && ++tries < kMostTries);
  prepared_now_ = nullptr;
  Tokens next(sql.substr(rest - sql.data()));
  while (*next == ";") next.next();
  statement->is_followed = bool{next};
  if (results.queue) results.queue->end();
  // SQLite has taken the time while it prepared.
  if (statement->sets_patience) results.queue = nullptr;
  if (std::exchange(has_missed_some_, false)) throw std::bad_alloc();
  return code;
}

// For a text of which SQLite has said `code`. Without other words that stays, and so does its
// complaint.
int StatementCache::spell(sqlite3* database, std::string_view sql, int code,
                          std::unique_ptr<Prepared>* statement) {
  Wording wording = words.of_text(sql, code != SQLITE_OK);
  if (wording.refused) {
    *statement = std::make_unique<Prepared>();
    results.note(std::move(wording.refused));
    return SQLITE_ERROR;
  }
  if (wording.sql.empty()) return code;
  auto made = std::make_unique<Prepared>();
  made->asked = sql;
  code = prepare(database, wording.sql, made.get());
  *statement = std::move(made);
  return code;
}

int StatementCache::reword(sqlite3* database, std::unique_ptr<Prepared>* statement) {
  Wording wording = words.of_statement(**statement);
  if (wording.refused) {
    *statement = std::make_unique<Prepared>();
    results.note(std::move(wording.refused));
    return SQLITE_ERROR;
  }
  int code = SQLITE_OK;
  if (!wording.sql.empty()) {
    auto made = std::make_unique<Prepared>();
    made->asked = (*statement)->sql();
    made->spelled = (*statement)->sqlites_sql();
    code = prepare(database, wording.sql, made.get());
    made->is_followed = (*statement)->is_followed;
    *statement = std::move(made);
  }
  (*statement)->dates = std::move(wording.dates);
  (*statement)->numbers = std::move(wording.numbers);
  (*statement)->unless = std::move(wording.unless);
  (*statement)->is_for_once = wording.is_for_once;
  if (!wording.file.empty())
    (*statement)->file = std::make_unique<FileAtWork>(std::move(wording.file));
  return code;
}

void StatementCache::give_back(Prepared* statement) noexcept {
  // It has the columns of the day when it was prepared.
  if (statement->schema != results.schema || statement->is_for_once || statement->is_followed)
    return delete statement;
  sqlite3_reset(statement->handle);  // it holds back nobody, and frees its values
  sqlite3_clear_bindings(statement->handle);
  if (statements_.size() == kMost) statements_.erase(statements_.begin());
  statements_.emplace_back(statement);  // there is room from the beginning
}

Statement& Statement::bind(int place, std::u16string_view text) {
  const std::string utf8 = to_utf8(text);
  return utf8.empty() && !text.empty() ? has_bound(kHalfCharacter)
                                       : bind(place, std::string_view(utf8));
}

void Statement::refuse_binding(int code) {
  if (!statement_) return;  // what could not be prepared has failed already
  binding_ = code;
  // They are bound in their order.
  if (code == SQLITE_RANGE && !results().has_failure())
    return results().note(Failure{code, u"there is no marker " + decimal(num_markers() + 1)});
  results().note(sqlite3_db_handle(get()), code);
}

std::u16string Statement::text(int column) const {
  const auto* start = static_cast<const char16_t*>(sqlite3_column_text16(get(), column));
  return start ? std::u16string(start, sqlite3_column_bytes16(get(), column) / 2)
               : std::u16string();
}

namespace {

// SQLite has these names in UTF-8. When it is asked for other units and has no memory for them, it
// gives null, as for a column of no table.
std::u16string text_of(const char* name) {
  return name ? from_utf8(name) : std::u16string();
}

}  // namespace

std::u16string Statement::column_name(int column) const {
  return text_of(sqlite3_column_name(get(), column));
}
// Whoever asks knows tables by their names alone. So a table in an attached file has none when the
// store or the session has one that is called so, too: what is known of that is wrong for it.
Origin Statement::origin(int column) const {
  const char* table = sqlite3_column_table_name(get(), column);
  const char* schema = sqlite3_column_database_name(get(), column);
  if (table && schema && std::strcmp(schema, "main") != 0 && std::strcmp(schema, "temp") != 0)
    for (const char* before : {"temp", "main"})
      if (sqlite3_table_column_metadata(sqlite3_db_handle(get()), before, table, nullptr, nullptr,
                                        nullptr, nullptr, nullptr, nullptr) == SQLITE_OK)
        return {};
  return {text_of(table), text_of(sqlite3_column_origin_name(get(), column))};
}

}  // namespace kob::store
