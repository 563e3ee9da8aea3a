// A statement of SQL, and those that rest until they are needed again.
#ifndef KOB_SERVER_POSTGRESQL_OWN_DATABASE_STATEMENT_H_
#define KOB_SERVER_POSTGRESQL_OWN_DATABASE_STATEMENT_H_

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/system/text.h"
#include "own/database/backend.h"
#include "own/database/kept_rows.h"
#include "own/database/origins.h"
#include "own/database/own_sql.h"
#include "own/database/planned_sizes.h"
#include "own/database/result_column.h"
#include "own/database/told_types.h"
#include "own/database/values.h"
#include "own/streams/copy_in.h"
#include "server/store/database/texts.h"

namespace kob::store {

// A table whose edits lie beside it, as users know it, with its columns by their places.
struct EditedTable {
  std::u16string name;
  std::map<int64_t, std::u16string> columns;
};

// What all statements of a session share.
struct Surroundings {
  // To be called before a statement is run.
  void hear(const Effects& effects);

  Backend backend;
  Looks looks;
  Origins origins;
  ShapeTypes shapes;
  PlannedSizes planned_sizes;
  // That this session has made, or undone: of tables, and of whatever the server remembers.
  int64_t changes_of_tables = 0, changes = 0;
  // What it has done to settings since that was asked for last.
  bool may_have_reset = false, has_reset_all = false;
  // Where edits lie that don't fit the columns of their table any more (versioned_tables.cpp), as
  // SQL calls it, and why. What is wrong with a statement on them is only that.
  std::map<std::string, Failure> unfit;
  // Tables beside one that has got another owner, and what he is told who has no right there.
  std::map<std::string, std::u16string> left_behind;
  // "kob_v7" and its like, with the tables whose edits lie there: of these alone users know.
  std::map<std::u16string, EditedTable> edited_tables;
  Failure explained(const Failure& failure, std::string_view sql) const;
  bool has_changed_tables = false;  // in the open transaction
  // Names may have got another meaning there, which ends with it (SET LOCAL).
  bool may_have_set = false;
  int64_t changes_of_names = 0;  // that may have been so: the tables are as they were
  int64_t look_at_names() const { return looks.number() + changes_of_names; }
};

// A statement as PostgreSQL has prepared it, with its values, and with its rows while it is run.
class Prepared final : public Tenant {
 public:
  Prepared(Surroundings& around, std::string_view sql);
  ~Prepared();
  Prepared(const Prepared&) = delete;

  // Has PostgreSQL prepare it, for what is bound to its markers. False when it is refused, or says
  // nothing.
  bool prepare(const MarkerTypes& bound, Failure* failure);
  // The same again once this is known, or another one.
  void tell(const MarkerTypes& bound);
  const MarkerTypes& told() const { return told_; }

  // --- Its values, by their place ---
  // The value at a place that there is, else one that nobody needs and a failure.
  BoundValue& value(int place);
  void refuse(Failure failure);  // a value that can't be bound lets it fail when it is run
  void clear();
  // All that is bound, and what is wrong with it, for a later run.
  struct Bound {
    std::vector<BoundValue> values;
    Failure refused;
  };
  Bound take_bound() { return {values_, std::exchange(refused_, {})}; }
  void bind(Bound bound) {
    values_ = std::move(bound.values);
    refused_ = std::move(bound.refused);
  }

  // One plan serves whatever values come: to make another takes as long as to find a few rows.
  void keep_plan() { keeps_plan_ = true; }
  // See plain_statement.h. It is asked for statements that come again.
  void find_leavings(StatementCache& ask);
  void leave_nothing() { leaves_nothing_ = true; }
  // Whoever ends it before its last row has PostgreSQL stop it, by which all is undone that it has
  // done. So it runs to its end where it calls functions that may write. Others set no path either.
  void run_whole(bool is_wanted) {
    runs_whole_ = is_wanted;
    effects.calls_clients_functions &= is_wanted;
  }
  bool is_known_to_run_whole() const { return runs_whole_.has_value(); }

  // --- Rows that are copied ---
  // From now on each run adds a row to a block of copy(), until that ends. False where the
  // statement doesn't allow it.
  bool begin_block(int64_t first_row, CopyIn::NewIds ids);
  CopyIn* copy() const { return copy_.get(); }  // null when there was none
  void end_copies();

  // --- The rows that it writes ---
  // From now on each run notes their ids, by the name that the table has for them. It writes them
  // one by one then.
  void note_ids(const std::string& id);
  // The same in place of another one, whose columns have got other names since.
  void go_on_noting(const Prepared& former);
  void note_row() {
    if (notes_ids_) noted_ids_.push_back(row_.front().number());
  }
  bool notes_ids() const { return notes_ids_; }
  const std::vector<int64_t>& noted_ids() const { return noted_ids_; }

  // --- Its rows ---
  static constexpr int kHasRow = -1, kIsDone = 0;
  bool has_begun() const { return has_begun_; }
  int begin();  // kHasRow, kIsDone, or the number of a failure
  int next();
  void end();
  void make_room() override;
  // Its last failure, also when its rows were put aside since.
  const Failure& failure() const { return failure_; }
  Cell cell(int column) const { return row_[static_cast<size_t>(column)]; }

  bool undoes() const { return effects.undoes; }
  const std::string text;  // as it was asked for
  const std::string& sent_sql() const { return sql_; }
  const std::string& name() const { return name_; }  // by which PostgreSQL knows it now
  bool is_for_once = false;                          // nobody will want it again
  std::vector<ResultColumn> columns;
  int num_hidden = 0;  // of them, see ResultColumns
  int num_markers = 0;
  Effects effects;
  std::vector<std::string> writes;  // the table whose rows it changes
  bool is_transaction = false;      // its begin or end, or a savepoint
  bool is_commit = false;
  bool has_others_columns = false;  // than when it was prepared first
  int64_t made_for = 0, look = 0;   // Surroundings::changes_of_tables, and looks
  int64_t last_client = 0;          // who has used it, see StatementCache

 private:
  bool leaves_nothing() const;
  int run_first_step();
  bool prepare_again();
  bool prepare_now();
  bool prepare_for_bound();
  bool take_types(std::vector<Oid> types);
  void round_compared();
  void make_room_for_numbers();
  int take(Answer rows);
  int step();
  int take_row();
  bool has_all_rows() const { return PQresultStatus(bytes_.answer.get()) == PGRES_TUPLES_OK; }
  // False when a value can't be of its type.
  bool fill_row(const PGresult* rows, int row = 0);
  void end_damaged();
  // Whoever asks a statement without a row finds NULL, and not the bytes of the last one.
  void forget_row() {
    for (Cell& cell : row_) cell = Cell({}, cell.form());
  }
  bool find_tables();
  bool ask_for_whole_documents();

  Surroundings& around_;
  std::string name_, sql_;
  int purges_ = -1;  // Backend::num_purges, when PostgreSQL got to know it
  bool is_binary_ = false, keeps_plan_ = false;
  bool is_doubted_ = false;  // it has changed nothing, and is prepared anew before it runs again
  std::optional<bool> leaves_nothing_, runs_whole_;
  bool had_many_rows_ = false;
  std::vector<int> keys_;     // see plain_statement.h
  std::vector<int> markers_;  // see OwnSql
  std::vector<BoundValue> values_;
  BoundValue unwanted_;                // what was bound where there is no marker
  std::vector<Compared> comparisons_;  // of the markers, once they are needed
  MarkerTypes told_;
  std::vector<Oid> types_;        // of the markers
  std::vector<Oid> given_types_;  // those that PostgreSQL is told, or 0
  struct {
    std::vector<Oid> given, found;
  } usual_;  // the same while no value needs others
  bool has_unusual_types_ = false;
  std::unique_ptr<CopyIn> copy_;
  bool notes_ids_ = false;
  std::vector<int64_t> noted_ids_;
  Values sent_;
  Failure refused_, failure_;
  bool has_begun_ = false;
  std::vector<Cell> row_;  // the present one
  struct Bytes {           // ... and what it points to
    Answer answer;         // with this row alone, or with all
    int row = 0;
    std::vector<std::string> from_hex;
  };
  Bytes bytes_, bytes_before_;
  std::unique_ptr<KeptRows> kept_;
};

// Statements that nobody uses now, for the next who asks with the same text: to prepare one takes
// longer than most of them run.
class StatementCache {
 public:
  explicit StatementCache(Surroundings& around) : around_(around) { statements_.reserve(kMost); }
  StatementCache(const StatementCache&) = delete;
  // Null with a failure when it is refused, and without one when it says nothing.
  Prepared* take(std::string_view sql, const MarkerTypes& bound, Failure* failure);
  void give_back(Prepared* statement) noexcept;
  void clear() { statements_.clear(); }
  // Forgets the one with this text, unless it was prepared in this look.
  void doubt(std::string_view sql);
  // Another one gets the session, and what many before him had no use for is forgotten: for each of
  // them PostgreSQL looks through all that it has prepared.
  void begin_client();

  Surroundings& around() { return around_; }

 private:
  static constexpr size_t kMost = 100;
  Surroundings& around_;
  int64_t num_clients_ = 0;
  std::vector<std::unique_ptr<Prepared>> statements_;  // the one that rests longest is the first
};

struct GiveBack {
  StatementCache* cache = nullptr;
  void operator()(Prepared* statement) const {
    if (cache) cache->give_back(statement);
  }
};

// With its values bound by their place, counted from 1.
class Statement {
 public:
  Statement() = default;
  Statement(StatementCache* cache, std::string_view sql, const MarkerTypes& bound);

  bool ok() const { return statement_ != nullptr; }
  Prepared* get() const { return statement_.get(); }

  // What the client binds, before it is bound.
  void tell(const MarkerTypes& bound) {
    if (statement_ && statement_->told() != bound) statement_->tell(bound);
  }
  // A value that can't be bound lets the statement fail when it is run.
  Statement& bind(int place, int64_t value);
  Statement& bind(int place, double value);
  Statement& bind_moment(int place, int64_t microseconds);  // since 2000
  // Fails for half a character, which no text in UTF-8 can hold, and for a 0.
  Statement& bind(int place, std::u16string_view text);
  Statement& bind(int place, std::string_view text);
  Statement& bind_null(int place);
  // A blob. Lent bytes are not copied: they must stay until the statement is reset.
  Statement& bind_bytes(int place, std::string_view bytes);
  Statement& lend_bytes(int place, std::string_view bytes);

  void keep_plan() {
    if (statement_) statement_->keep_plan();
  }
  // For a question of the server's own, which only reads (Backend::is_used).
  void leave_nothing() {
    if (statement_) statement_->leave_nothing();
  }

  // True while there is a row. A failure is noted (Backend::note).
  bool step() {
    return statement_ &&
           has_row(statement_->has_begun() ? statement_->next() : statement_->begin());
  }
  // The same for one that has begun, where rows come by the million.
  bool next() { return has_row(statement_->next()); }
  // Why there are no rows: the last one was read; a table is not there, or the text is wrong; it
  // says nothing.
  bool is_done() const { return code_ == Prepared::kIsDone; }
  bool lacks_table() const { return !ok() && is_mistake(code_); }
  bool says_nothing() const { return !ok() && code_ == 0; }
  bool run() {
    while (step()) statement_->note_row();
    return ok() && is_done();
  }
  void reset() {
    if (statement_) statement_->end();
  }
  // That of a step, which nobody else is to be told then.
  Failure take_failure();

  int64_t number(int column) const { return cell(column).number(); }
  double real(int column) const { return cell(column).real(); }
  std::u16string text(int column) const { return cell(column).units(); }
  // Until the next step; empty for NULL.
  std::string_view bytes(int column) const {
    const std::string_view found = cell(column).bytes();
    return found.data() ? found : "";
  }
  Cell cell(int column) const { return statement_ ? statement_->cell(column) : Cell(); }
  bool is_null(int column) const { return cell(column).is_null(); }
  std::string_view extras(int column) const {
    const int place = described(column).extras;
    return place < 0 ? std::string_view() : cell(place).bytes();
  }

  // What it says, or null.
  const char* sql() const { return statement_ ? statement_->text.c_str() : nullptr; }
  int num_markers() const { return statement_ ? statement_->num_markers : 0; }
  bool only_reads() const { return statement_ && statement_->effects.only_reads; }
  int num_columns() const {
    return statement_ ? static_cast<int>(statement_->columns.size()) - statement_->num_hidden : 0;
  }
  std::u16string column_name(int column) const { return described(column).name; }
  // Its type, see columns.h. PostgreSQL knows that of each column.
  const char* declaration(int column) const { return described(column).type.c_str(); }
  Origin origin(int column) const;

  // For a statement that is ok():
  const Prepared& prepared() const { return *statement_; }

 private:
  bool has_row(int code);
  const ResultColumn& described(int column) const {
    return statement_->columns[static_cast<size_t>(column)];
  }

  int code_ = sqlstate("42P01");  // as if there were no table
  std::unique_ptr<Prepared, GiveBack> statement_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_DATABASE_STATEMENT_H_
