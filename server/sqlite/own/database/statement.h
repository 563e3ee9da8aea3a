// A statement of SQL, and those that rest until they are needed again.
#ifndef KOB_SERVER_SQLITE_OWN_DATABASE_STATEMENT_H_
#define KOB_SERVER_SQLITE_OWN_DATABASE_STATEMENT_H_

#include <sqlite3.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "base/system/text.h"
#include "own/database/failure.h"
#include "own/database/long_log.h"
#include "own/database/queue.h"
#include "server/store/database/texts.h"

namespace kob::store {

class Result;
struct Layer;
struct ResultTypes;

// A marker that stands where a date is wanted, or a UUID. A text that is bound to it becomes one,
// and a date keeps the half that the column has.
struct DateMarker {
  int place = 0;
  int32_t kob_type = 0, size = 0;  // of the column that it meets
  bool is_written = false;         // there
  bool is_chosen = false;          // may be the result beside a day: a date keeps its time
  int32_t behind_point = 0;        // of a number: so many of its `size` digits
  bool takes_numbers = false;      // where a text stands, as a function does, or any column
};

// A marker beside numbers. A text that is bound to it has to be one: SQLite would take any other
// for greater than all of them, or count with the digits in front.
struct NumberMarker {
  int place = 0;
  std::string beside;  // the number, as the statement has it
  char sign = 0;       // '=' of all equations, '+' where somebody may want to join texts
  std::string unless;  // a question: the column has texts all the same if it finds a row
  bool is_whole = false;
};

// A statement that SQLite gets in other words than the one who has asked for it.
struct Wording {
  std::string sql;                // empty: the words stay
  std::vector<DateMarker> dates;  // by their places
  std::vector<NumberMarker> numbers;
  std::string unless;        // a question: the words are right as long as it finds no row
  Failure refused;           // why it can't be run at all
  bool is_for_once = false;  // the next one with the same text may need other words
  std::string file;          // see FileAtWork
};

// A table or view where SQLite finds it: in "main", "temp", or what is attached. Without a schema
// it is the one that SQL means by the name alone.
struct FoundTable {
  std::string schema, name;
  auto operator<=>(const FoundTable&) const = default;
};

// An attached store whose triggers or views a statement runs (own/sql/file_at_work.h).
struct FileAtWork {
  const std::string schema;
  // By their numbers there, as long as the statement runs.
  std::unordered_map<int32_t, std::shared_ptr<const Layer>> layers{};
};

// A statement as SQLite has prepared it, and what it does to tables, by its views, triggers and
// cascades as well.
struct Prepared {
  ~Prepared() { sqlite3_finalize(handle); }
  bool undoes() const { return is_transaction && changes_everything; }  // a rollback, or a part
  // As it was asked for, and the same as SQLite writes it (standard_forms.h).
  const char* sql() const { return asked.empty() ? sqlites_sql() : asked.c_str(); }
  const char* sqlites_sql() const {
    return spelled.empty() ? sqlite3_sql(handle) : spelled.c_str();
  }

  sqlite3_stmt* handle = nullptr;
  std::vector<std::string> reads, writes;
  // The same with their schemas. Two that are called alike are one above. A table of which only the
  // rows are counted is none of these.
  std::vector<FoundTable> tables;
  // Triggers and views, and parts by WITH, with the schema of what each of them reads and writes;
  // and those that call functions by which the server goes by the tables of their file.
  std::vector<FoundTable> parts;
  std::vector<std::string> callers;
  std::unique_ptr<FileAtWork> file;  // null for the store itself
  bool changes_everything = false;   // the schema, or whatever a rollback takes back
  bool changes_attached = false;     // what there is beside the store and the session's own tables
  bool writes_attached = false;      // rows there
  bool is_transaction = false;       // its begin or end, or a savepoint
  bool is_rollback = false;          // of all, not to a savepoint
  bool is_commit = false;
  bool is_begin = false;
  bool loads_extension = false;
  bool may_call_strangers = false;  // reads or writes attached files, or views and triggers call
  bool calls_nobody = false;  // makes, renames or drops a table, and those behind it, without rows
  bool sets_journal_mode = false;
  bool says_replace = false;   // in its own text, and not in that of a trigger
  bool sets_patience = false;  // how long it waits for others
  bool writes_file = false;    // and not only what is temporary
  bool is_followed = false;    // by another statement in its text, which SQLite leaves out
  int64_t schema = 0;          // by which it was prepared, see Results::schema
  mutable std::shared_ptr<const ResultTypes> types;  // see computed_types()
  std::string asked, spelled;                        // where SQLite got other words
  std::vector<DateMarker> dates;
  std::vector<NumberMarker> numbers;
  // Where a date that is bound becomes a text, since it meets some. Looked for when there is one.
  mutable std::optional<std::vector<DateMarker>> texts;
  std::string unless;  // see Wording
  bool is_for_once = false;
};

// Who has other words for statements, so that SQLite does what they mean (own/sql/taught_sql.h).
struct Words {
  // For a text that SQLite has refused, or understood, though perhaps as something else.
  std::function<Wording(std::string_view sql, bool is_refused)> of_text;
  // For a statement that SQLite has understood.
  std::function<Wording(const Prepared&)> of_statement;
};

// The results of which rows are still to be read from SQLite. Each is as it was when its statement
// was run: before a statement changes what one reads, the rest of it is put aside.
class Results {
 public:
  bool empty() const { return open_.empty(); }
  void add(Result* result) {
    open_.push_back(result);
    is_writer_ = false;
  }
  void remove(Result* result) { std::erase(open_, result); }
  // Takes the first step of a statement.
  int begin(const Prepared& statement);
  // While it lives, a client's statement begins. Where tables have changed, SQLite would prepare it
  // anew in the same words, which may write a Julian day into what is a text now. So that is
  // refused, and the statement fails before it has done anything.
  class Beginning {
   public:
    // For "name LIKE ?" SQLite makes another plan with each value, and for each trigger that the
    // server adds before. Nobody can tell that from new tables but by looking: behind that it is
    // allowed so many `times`.
    Beginning(Results& results, sqlite3_stmt* statement, int times);
    ~Beginning() { results_.beginning_ = nullptr; }
    Beginning(const Beginning&) = delete;
    bool needs_other_words() const { return needs_other_words_; }

   private:
    friend class Results;
    bool may_prepare_anew();
    Results& results_;
    sqlite3_stmt* const statement_;
    const int times_;
    bool needs_other_words_ = false;
  };
  // While it lives, the session works with tables as it has seen them, and may not write yet.
  // Others can change them until it may. So a statement that gets the right to write fails before
  // it has done anything, unless they are still the same.
  class AsSeen {
   public:
    explicit AsSeen(Results& results)
        : results_(results), outer_(std::exchange(results.as_seen_, this)) {}
    ~AsSeen() { results_.as_seen_ = outer_; }
    AsSeen(const AsSeen&) = delete;
    bool is_outdated() const { return is_outdated_; }

   private:
    friend class Results;
    Results& results_;
    AsSeen* const outer_;
    bool is_outdated_ = false;
  };
  // For whoever has got that right, and finds other tables. False when nobody goes by them.
  bool refuse_as_seen();
  // Have others changed tables since the command began? Who may write by now follows them, too.
  std::function<bool()> have_others_changed_tables;

  bool may_prepare_anew() { return !beginning_ || beginning_->may_prepare_anew(); }
  // May functions and virtual tables do this while a statement runs? The views, triggers and
  // full-text tables of an attached file can call any function of an extension, and some of these
  // write wherever they are told to, also for a SELECT. So there they change nothing but the
  // indexes of what the statement itself writes.
  bool may_do_beside(int action, const char* name, const char* function);
  void put_aside() { put_aside(nullptr); }

  // A failure that nobody asks about would pass for "there is none": a name that is free, a table
  // without versions. So the first one is noted here until somebody takes it, and until then
  // nothing is written but within a transaction that can be undone. What SQL says wrong when it is
  // prepared doesn't count, since that is how one asks whether a table or a column is there.
  void note(sqlite3* database, int code, std::string_view sql = {}) noexcept;
  void note(Failure failure) { failure_ = std::move(failure); }
  bool has_failure() const { return failure_.number != 0; }
  Failure take_failure() { return std::exchange(failure_, {}); }

  // SQLite has rolled back, by itself or not. (It calls this in the middle of a statement.)
  void hear_rollback(sqlite3* database);
  // What was done in the transaction is gone, or must go, and nobody has asked for that. Each
  // statement fails until a ROLLBACK comes: it would be committed by itself, as if it were whole.
  void lose_transaction();
  void forget_loss();
  bool has_lost_transaction() const { return is_lost_; }
  const Failure& loss() const { return loss_; }  // why

  // SQLite has rolled back by itself, and what was not committed can't be read any more.
  void lose();

  // Counts the changes of tables that were seen. Triggers may be among them, so what a statement
  // does is known for the tables by which it was prepared.
  int64_t schema = 0;
  // Counts what this session may have changed: rows, tables, or anything by a rollback.
  int64_t changes = 0;
  // The same for what the server keeps of tables. Rows of the users' own tables are none of that.
  int64_t changes_of_tables = 0;
  // Counts definitions and rollbacks since there have been temporary tables, whose changes no
  // version tells.
  int64_t temporary_changes = 0;
  // The file is in WAL mode, and nobody here has wanted another one.
  bool has_log = false;
  // The next step of a statement, whose functions see its file meanwhile.
  int step(const Prepared& statement) {
    FileAtWork* const before = std::exchange(at_work, statement.file.get());
    const Prepared* const outer = std::exchange(running_, &statement);
    const int code = sqlite3_step(statement.handle);
    running_ = outer;
    at_work = before;
    return code;
  }
  FileAtWork* at_work = nullptr;
  // Notes what a client has run.
  void note_run(const Prepared& statement) { has_only_begun_ = statement.is_begin; }
  Queue* queue = nullptr;       // while this session waits as others do
  LongLog* long_log = nullptr;  // once the store may be written to

 private:
  void put_aside(const Prepared* before);  // or all
  void let_log_begin_anew(sqlite3* database);
  bool begin_to_write(sqlite3* database, bool takes_store);
  int run_as_seen(const Prepared& statement);
  int run_first_step(const Prepared& statement);
  bool may_change_tables(const Prepared& statement) const;
  bool is_at_risk(const Prepared& statement) const;  // see may_do_beside()
  void use_indexes(sqlite3* database);

  std::vector<Result*> open_;
  Beginning* beginning_ = nullptr;
  const Prepared* running_ = nullptr;
  AsSeen* as_seen_ = nullptr;
  bool is_writer_ = false;       // this session has written since it had a result
  int64_t used_schema_ = -1;     // see use_indexes()
  bool has_extensions_ = false;  // whose functions may write, though SQLite takes them for readers
  Failure failure_, loss_;
  bool is_lost_ = false, is_rolling_back_ = false;
  bool has_only_begun_ = false;  // a transaction, by SQL
};

// Statements that nobody uses now, for the next who asks with the same text: to prepare one takes
// longer than most of them run.
class StatementCache {
 public:
  StatementCache() { statements_.reserve(kMost); }
  StatementCache(const StatementCache&) = delete;
  // The first statement of a text. Null with SQLite's code when it is refused, or says nothing.
  Prepared* take(sqlite3* database, std::string_view sql, int* code);
  void give_back(Prepared* statement) noexcept;
  // Are its words still the right ones, as far as this session knows the tables?
  bool is_right(sqlite3* database, const Prepared& statement) {
    return statement.schema == results.schema &&
           (statement.unless.empty() || !ask(database, statement.unless));
  }
  // Asks SQLite in these very words.
  std::optional<int64_t> ask(sqlite3* database, std::string_view question);
  // See question_for_texts(); nothing where there are numbers. Without an index it reads all rows,
  // and some programs come with a statement for each. So it isn't asked again where it has found
  // texts, until tables change.
  std::optional<bool> has_texts(sqlite3* database, const std::string& question);
  void clear() { statements_.clear(); }
  // After a rollback: tables may be gone that a statement was prepared for, which then fails where
  // it is run, as if it were known that they are there.
  void distrust() { is_distrusted_ = true; }  // SQLite itself may call this, and allows no more

  Results results;
  // Is asked when SQLite complains that there is no such table, and adds it if it can.
  std::function<bool(std::string_view complaint)> add_missing;
  Words words;

 private:
  int prepare(sqlite3* database, std::string_view sql, Prepared* statement);
  int spell(sqlite3* database, std::string_view sql, int code,
            std::unique_ptr<Prepared>* statement);
  int reword(sqlite3* database, std::unique_ptr<Prepared>* statement);
  int ask_sqlite(sqlite3* database, std::string_view sql, Prepared* statement);
  static constexpr size_t kMost = 40;
  std::vector<std::unique_ptr<Prepared>> statements_;  // the one that rests longest is the first
  std::map<std::string, int64_t> with_texts_;          // questions, with Results::schema of then
  Prepared* prepared_now_ = nullptr;
  bool is_listening_ = false, has_missed_some_ = false, is_distrusted_ = false;

  static void note(Prepared* statement, int action, const char* first, const char* second,
                   std::string_view schema);
  static void note_part(Prepared* statement, int action, const char* function,
                        std::string_view schema, const char* part);
  static int listen(void* cache, int action, const char* first, const char* second,
                    const char* schema, const char* part);
};

struct GiveBack {
  StatementCache* cache = nullptr;
  void operator()(Prepared* statement) const {
    if (cache) cache->give_back(statement);
  }
};

// A value that SQLite has: of a row, or an argument of a function. What it points to lasts until
// the next row. (A session's handle is used by one thread, so cells of a statement are safe.)
class Cell {
 public:
  Cell(sqlite3_value* value) : value_(value) {}

  int type() const { return sqlite3_value_type(value_); }
  bool is_null() const { return type() == SQLITE_NULL; }
  bool is_number() const { return type() == SQLITE_INTEGER || type() == SQLITE_FLOAT; }
  int64_t number() const { return sqlite3_value_int64(value_); }
  double real() const { return sqlite3_value_double(value_); }
  // The bytes of a blob, or of a text in UTF-8: there are files with texts in UTF-16. Without a
  // start when there is no memory for them.
  std::string_view bytes() const {
    const auto* start = static_cast<const char*>(
        type() == SQLITE_TEXT ? sqlite3_value_text(value_) : sqlite3_value_blob(value_));
    return {start, start ? static_cast<size_t>(sqlite3_value_bytes(value_)) : 0};
  }
  std::u16string_view units() const {
    const auto* start = static_cast<const char16_t*>(sqlite3_value_text16(value_));
    return {start, start ? static_cast<size_t>(sqlite3_value_bytes16(value_) / 2) : 0};
  }
  sqlite3_value* get() const { return value_; }

 private:
  sqlite3_value* value_;
};

// The column of a table from which one of a result comes.
struct Origin {
  std::u16string table, column;            // empty for what is computed
  static constexpr bool is_stored = true;  // SQLite tells what lies behind a view
  explicit operator bool() const { return !table.empty() && !column.empty(); }
};

// A statement of SQL, with its values bound by their place, counted from 1.
class Statement {
 public:
  Statement() = default;
  Statement(sqlite3* database, StatementCache* cache, std::string_view sql)
      : statement_(cache->take(database, sql, &code_), {cache}) {}

  bool ok() const { return statement_ != nullptr; }
  sqlite3_stmt* get() const { return statement_ ? statement_->handle : nullptr; }

  // A value that can't be bound lets the statement fail when it is run.
  Statement& bind(int place, int64_t value) {
    return has_bound(sqlite3_bind_int64(get(), place, value));
  }
  Statement& bind(int place, double value) {
    return has_bound(sqlite3_bind_double(get(), place, value));
  }
  // Fails for half a character, which no text in UTF-8 can hold.
  Statement& bind(int place, std::u16string_view text);
  Statement& bind(int place, std::string_view text) {
    return has_bound(sqlite3_bind_text(get(), place, text.data(), static_cast<int>(text.size()),
                                       SQLITE_TRANSIENT));
  }
  Statement& bind_null(int place) { return has_bound(sqlite3_bind_null(get(), place)); }
  // A blob. Lent bytes are not copied: they must stay until the statement is reset.
  Statement& bind_bytes(int place, std::string_view bytes) {
    return has_bound(
        sqlite3_bind_blob64(get(), place, bytes.data(), bytes.size(), SQLITE_TRANSIENT));
  }
  Statement& lend_bytes(int place, std::string_view bytes) {
    return has_bound(sqlite3_bind_blob64(get(), place, bytes.data(), bytes.size(), SQLITE_STATIC));
  }
  // After a value was bound by a function of SQLite's, with what that has answered.
  Statement& has_bound(int code) {
    if (code != SQLITE_OK) refuse_binding(code);
    return *this;
  }

  // True while there is a row. SQLite's own code tells an end from a failure, which is noted
  // (Results::note).
  bool step() {
    if (!statement_) return false;
    const bool has_begun = sqlite3_stmt_busy(get());
    return has_row(has_begun ? go_on() : begin());
  }
  // The same for one that has begun, where rows come by the million.
  bool next() { return has_row(go_on()); }
  int code() const { return code_; }
  // Why there are no rows: the last one was read; a table is not there, or the text is wrong; it
  // says nothing.
  bool is_done() const { return code_ == SQLITE_DONE; }
  bool lacks_table() const { return code_ == SQLITE_ERROR; }
  bool says_nothing() const { return !ok() && code_ == SQLITE_OK; }
  bool run() {
    while (step()) {
    }
    return is_done();
  }
  void reset() { sqlite3_reset(get()); }

  int64_t number(int column) const { return sqlite3_column_int64(get(), column); }
  double real(int column) const { return sqlite3_column_double(get(), column); }
  std::u16string text(int column) const;
  // Until the next step, as Cell has them; empty for NULL.
  std::string_view bytes(int column) const {
    const void* bytes = sqlite3_column_type(get(), column) == SQLITE_TEXT
                            ? sqlite3_column_text(get(), column)
                            : sqlite3_column_blob(get(), column);
    const auto* start = static_cast<const char*>(bytes);
    return start ? std::string_view(start, sqlite3_column_bytes(get(), column)) : "";
  }
  Cell cell(int column) const { return sqlite3_column_value(get(), column); }
  bool is_null(int column) const { return sqlite3_column_type(get(), column) == SQLITE_NULL; }

  // What it says, or null.
  const char* sql() const { return statement_ ? statement_->sql() : nullptr; }
  // Not null for a marker that wants a date.
  const DateMarker* date_at(int place) const {
    if (!statement_ || statement_->dates.empty()) return nullptr;
    const auto found = std::ranges::lower_bound(statement_->dates, place, {}, &DateMarker::place);
    return found == statement_->dates.end() || found->place != place ? nullptr : &*found;
  }
  // Not null for a marker that wants a date as text.
  const DateMarker* text_at(int place) const {
    if (!statement_ || !statement_->texts) return nullptr;
    const auto found = std::ranges::find(*statement_->texts, place, &DateMarker::place);
    return found == statement_->texts->end() ? nullptr : &*found;
  }
  // Not null for a marker that wants a number.
  const NumberMarker* number_at(int place) const {
    if (!statement_ || statement_->numbers.empty()) return nullptr;
    const auto found = std::ranges::find(statement_->numbers, place, &NumberMarker::place);
    return found == statement_->numbers.end() ? nullptr : &*found;
  }
  std::optional<bool> has_texts(const std::string& question) const {
    return statement_.get_deleter().cache->has_texts(sqlite3_db_handle(get()), question);
  }
  int num_markers() const { return sqlite3_bind_parameter_count(get()); }
  bool only_reads() const { return sqlite3_stmt_readonly(get()); }
  int num_columns() const { return sqlite3_column_count(get()); }
  std::u16string column_name(int column) const;
  const char* declaration(int column) const { return sqlite3_column_decltype(get(), column); }
  Origin origin(int column) const;

  // Its functions go by the tables of an attached store.
  void go_by(const std::string& schema) {
    if (statement_) statement_->file = std::make_unique<FileAtWork>(schema);
  }
  // For a statement that is ok():
  const Prepared& prepared() const { return *statement_; }
  Results& results() const { return statement_.get_deleter().cache->results; }

 private:
  bool has_row(int code) {
    code_ = code;
    if (code != SQLITE_ROW && code != SQLITE_DONE)
      results().note(sqlite3_db_handle(get()), code, sqlite3_sql(get()));
    return code == SQLITE_ROW;
  }
  int go_on() { return results().step(*statement_); }
  int begin() {
    return binding_ ? std::exchange(binding_, SQLITE_OK) : results().begin(*statement_);
  }
  void refuse_binding(int code);

  int code_ = SQLITE_ERROR;
  int binding_ = SQLITE_OK;  // why a value could not be bound
  std::unique_ptr<Prepared, GiveBack> statement_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_DATABASE_STATEMENT_H_
