#include "own/database/statement.h"

#include <algorithm>
#include <atomic>
#include <new>
#include <utility>

#include "base/system/decimal.h"
#include "own/database/dialect.h"
#include "own/database/own_sql.h"
#include "own/database/plain_statement.h"
#include "own/database/shown_shapes.h"

namespace kob::store {

void Surroundings::hear(const Effects& effects) {
  const bool undoes_tables = effects.undoes && has_changed_tables;
  changes_of_tables += effects.changes_tables || undoes_tables;
  may_have_reset |= effects.may_reset;
  has_reset_all |= effects.resets_all;
  changes += effects.changes_tables || effects.changes_own_tables || effects.undoes;
  has_changed_tables = effects.changes_tables || (has_changed_tables && backend.in_transaction());
  const bool may_set = effects.changes_tables || effects.calls_clients_functions,
             ends = effects.undoes || effects.act == Act::kCommit;
  changes_of_names += may_set || (ends && may_have_set);
  may_have_set = may_set || (may_have_set && backend.in_transaction());
}

// A condition beside the table stands for a NOT NULL there (followed_columns.cpp).
static Failure told_as_null(const Failure& failure, const EditedTable& table) {
  constexpr std::u16string_view kThere = u"kob_there_";
  const size_t at = failure.message.find(kThere);
  if (at == failure.message.npos) return failure;
  const std::string place = to_utf8(failure.message.substr(at + kThere.size()));
  const auto column = table.columns.find(std::strtoll(place.c_str(), nullptr, 10));
  if (column == table.columns.end()) return failure;
  return {sqlstate("23502"),
          u"null value in column \"" + column->second + u"\" of relation \"" + table.name +
              u"\" violates not-null constraint",
          failure.is_refusal};
}

// Who has no right to a table has none to its edits, and what it refuses they refuse: he is told of
// what he has named.
static Failure named_for_users(Failure failure,
                               const std::map<std::u16string, EditedTable>& edited_tables) {
  std::u16string& message = failure.message;
  for (const auto& [edits, table] : edited_tables) {
    const size_t at = message.find(edits), end = at + edits.size();
    if (at == message.npos) continue;
    const char16_t next = end < message.size() ? message[end] : u' ';
    if (next >= u'0' && next <= u'9') continue;  // another number begins so
    message.replace(at, edits.size(), table.name);
    return told_as_null(failure, table);
  }
  return failure;
}

// By a condition, or because it needs some.
static bool refuses_values(const Failure& failure) {
  return failure.kind() == sqlstate("23");
}

Failure Surroundings::explained(const Failure& failure, std::string_view sql) const {
  if (failure.is("42501")) {
    for (const auto& [table, why] : left_behind)
      if (sql.find(table) != sql.npos) return {failure.number, why, failure.is_refusal};
    return named_for_users(failure, edited_tables);
  }
  if (refuses_values(failure)) return named_for_users(failure, edited_tables);
  if (!is_mistake(failure.number)) return failure;
  for (const auto& [table, why] : unfit)
    if (sql.find(table) != sql.npos) return why;
  return failure;
}

// --- What PostgreSQL has prepared ---------------------------------------------------------------

Prepared::Prepared(Surroundings& around, std::string_view sql) : text(sql), around_(around) {}

Prepared::~Prepared() {
  end();
  if (purges_ != around_.backend.num_purges()) return;
  try {
    around_.backend.forget(std::move(name_));
  } catch (const std::bad_alloc&) {  // PostgreSQL keeps it until the session ends
  }
}

bool Prepared::prepare(const MarkerTypes& bound, Failure* failure) {
  OwnSql own = as_own_sql(text, around_.shapes.schema);
  if (own.sql.empty()) return false;
  sql_ = std::move(own.sql);
  effects = std::move(own.effects);
  markers_ = std::move(own.markers);
  is_transaction = effects.act >= Act::kBegin && effects.act <= Act::kReturn;
  is_commit = effects.act == Act::kCommit;
  if (!effects.writes.empty()) writes = {effects.writes};
  told_ = bound;
  if (prepare_for_bound()) return true;
  *failure = failure_;
  return false;
}

void Prepared::tell(const MarkerTypes& bound) {
  told_ = bound;
  prepare_for_bound();  // where it fails, it is as it was
  failure_ = {};
}

bool Prepared::prepare_for_bound() {
  const std::vector<Oid> types = types_of_bound(told_, markers_);
  const auto takes = [&](std::vector<Oid> given, size_t marker) {
    given.resize(std::max(given.size(), types.size()));
    given[marker] = types[marker];
    return take_types(std::move(given));
  };
  if (take_types(without_compared(types, sql_))) {
    for (size_t i = 0; i < std::min(types.size(), types_.size()); ++i)
      if (types[i] && types_[i] == kText) takes(given_types_, i);  // "? < ?"
  } else {
    const Failure refusal = failure_;
    if (!is_about_types(refusal) || types.empty()) return false;
    // There is no left(text, bigint), and the like. So PostgreSQL finds the types of some itself.
    if (!take_types({})) return failure_ = refusal, false;
    for (size_t i = 0; i < types.size(); ++i)
      if (types[i]) takes(given_types_, i);
  }
  usual_ = {given_types_, types_};
  has_unusual_types_ = false;
  failure_ = {};
  return true;
}

// False when PostgreSQL refuses these types of markers: then all is as it was.
bool Prepared::take_types(std::vector<Oid> types) {
  const std::string before = name_;
  const int purges = purges_;
  given_types_.swap(types);
  if (prepare_again()) {
    if (purges == around_.backend.num_purges()) around_.backend.forget(before);
    return true;
  }
  given_types_.swap(types);
  name_ = before;
  purges_ = purges;
  return false;
}

// "? IS NULL" says nothing of a type, and any will do.
bool Prepared::prepare_again() {
  while (!prepare_now()) {
    const size_t marker = undetermined_marker(failure_);
    if (!marker || (marker <= given_types_.size() && given_types_[marker - 1])) return false;
    given_types_.resize(std::max(given_types_.size(), marker));
    given_types_[marker - 1] = kText;
  }
  return true;
}

// Under another name, since no statement can take the place of one.
bool Prepared::prepare_now() {
  static std::atomic<int64_t> last{0};
  name_ = "kob_" + std::to_string(++last);
  const Answer description = around_.backend.prepare(name_, sql_, given_types_);
  if (!description) {
    purges_ = -1;
    failure_ = around_.explained(around_.backend.failure(), sql_);
    return false;
  }
  purges_ = around_.backend.num_purges();
  made_for = around_.changes_of_tables;
  look = around_.look_at_names();
  leaves_nothing_.reset();
  comparisons_.clear();
  ResultColumns result = columns_of(description.get(), around_.shapes);
  const auto is_same = [](const ResultColumn& a, const ResultColumn& b) {
    return a.name == b.name && a.type == b.type && a.modifier == b.modifier;
  };
  has_others_columns = !std::ranges::equal(columns, result.columns, is_same);
  columns = std::move(result.columns);
  num_hidden = result.num_hidden;
  // To plan rows at a state anew takes longer than to find those of a window.
  keeps_plan_ = effects.only_reads && sql_.find(kUntold) != sql_.npos;
  const bool has_untold = !columns.empty() && sql_.find(kUntold) != sql_.npos;
  if ((has_untold && !find_tables()) || !ask_for_whole_documents()) {
    failure_ = around_.backend.failure();
    return false;
  }
  is_binary_ = result.are_binary;
  const int num_present = PQnparams(description.get());
  num_markers = markers_.empty() ? num_present : static_cast<int>(markers_.size());
  values_.resize(static_cast<size_t>(num_present));
  types_.clear();
  for (int i = 0; i < num_present; ++i) types_.push_back(PQparamtype(description.get(), i));
  row_.clear();
  for (const ResultColumn& column : columns) row_.emplace_back(std::string_view(), column.form);
  return true;
}

// A part of a statement need not be one by itself. Any other failure is no answer.
static bool is_refused(const Failure& failure) {
  return is_mistake(failure.number) || failure.is("0A000");
}

// PostgreSQL doesn't tell from which tables the columns of a UNION come. So it is asked what they
// would be if there were the last part alone.
bool Prepared::find_tables() {
  constexpr std::string_view kBegin = kUntold, kEnd = kTold;
  std::string last = sql_;
  for (size_t from = 0; (from = last.find(kBegin, from)) != last.npos;) {
    const size_t to = last.find(kEnd, from);
    if (to == last.npos) return true;
    last.erase(from, to + kEnd.size() - from);
  }
  const std::string name = name_ + "_tables";
  const Answer description = around_.backend.prepare(name, last, given_types_);
  if (!description) return is_refused(around_.backend.failure());
  around_.backend.forget(name);
  for (ResultColumn& column : columns) {
    column.table = PQftable(description.get(), column.received);
    column.place = PQftablecol(description.get(), column.received);
  }
  return true;
}

// PostgreSQL leaves out the first line of an XML document, but not where it gives the document as a
// text. The columns are those that it has told, with their types.
bool Prepared::ask_for_whole_documents() {
  const auto is_document = [](const ResultColumn& column) { return column.type == "xml"; };
  if (!effects.only_reads || std::ranges::none_of(columns, is_document)) return true;
  std::vector<bool> documents(columns.size());
  for (const ResultColumn& column : columns)
    documents[static_cast<size_t>(column.received)] = is_document(column);
  std::string names, values;
  for (size_t i = 0; i < documents.size(); ++i) {
    const std::string name = (i ? ", c" : "c") + std::to_string(i);
    names += name;
    values += name + (documents[i] ? "::pg_catalog.text" : "");
  }
  const std::string whole = name_ + "_whole";
  // What is no query by itself, such as EXPLAIN, gives its documents as before.
  if (!around_.backend.prepare(
          whole, "SELECT " + values + " FROM (" + sql_ + "\n) kob_whole(" + names + ")",
          given_types_))
    return is_refused(around_.backend.failure());
  around_.backend.forget(std::exchange(name_, whole));
  return true;
}

// --- Values ---

BoundValue& Prepared::value(int place) {
  const bool is_there = place >= 1 && place <= num_markers;
  if (!is_there) refuse({kMisuse, u"there is no marker " + decimal(place)});
  const int present = !is_there          ? 0
                      : markers_.empty() ? place
                                         : markers_[static_cast<size_t>(place - 1)];
  return present ? values_[static_cast<size_t>(present - 1)] : unwanted_;
}
void Prepared::refuse(Failure failure) {
  if (!refused_) refused_ = std::move(failure);
}
void Prepared::clear() {
  for (BoundValue& value : values_) value = {};
  refused_ = {};
}

// --- What it leaves in the session ---

void Prepared::find_leavings(StatementCache& ask) {
  Backend& backend = around_.backend;
  if (leaves_nothing_ || backend.has_noted()) return;
  leaves_nothing_ = false;
  std::optional<PlainStatement> plain = plain_statement(sql_, around_.shapes.schema);
  if (!plain) return;
  keys_ = std::move(plain->keys);
  // Rows are found by their keys in one way, and a window in several.
  keeps_plan_ |= plain->kind != PlainStatement::Kind::kWindow;
  leaves_nothing_ = runs_nothing_of_others(ask, *plain);
  // The statement itself needs no answer, and the next time there may be one.
  if (backend.take_noted()) leaves_nothing_.reset();
}

// A key that is compared with another number, or a text, is changed by functions first.
bool Prepared::leaves_nothing() const {
  const auto is_whole = [this](int marker) {
    constexpr Oid kWhole[] = {20, 21, 23};
    return std::ranges::count(kWhole, types_[static_cast<size_t>(marker - 1)]) > 0;
  };
  return leaves_nothing_.value_or(false) && std::ranges::all_of(keys_, is_whole);
}

// --- Rows ---

int Prepared::run_first_step() {
  sent_.starts.clear();
  sent_.lengths.clear();
  sent_.formats.clear();
  for (size_t i = 0; i < values_.size(); ++i) {
    BoundValue& value = values_[i];
    const bool is_bytes = value.kind == BoundValue::kBytes;
    if (is_bytes && !takes_any_bytes(types_[i])) {
      failure_ = {sqlstate("22P03"), u"a blob is bound for marker " +
                                         decimal(static_cast<int>(i) + 1) +
                                         u", which takes a number, a date or a UUID"};
      return failure_.number;
    }
    const char* start = is_bytes ? value.lent.data() : value.as_text(types_[i]);
    sent_.starts.push_back(value.kind == BoundValue::kNull ? nullptr : start);
    sent_.lengths.push_back(static_cast<int>(value.lent.size()));
    sent_.formats.push_back(is_bytes);
  }
  // Whoever stops work and does it again must be sure that it has done nothing.
  const bool is_whole = effects.only_reads && leaves_nothing() && !had_many_rows_;
  Backend& backend = around_.backend;
  const bool runs = backend.begin(*this, {name_, sent_, is_binary_, effects.only_reads, effects.act,
                                          keeps_plan_, leaves_nothing(), is_whole});
  const int code = take(runs ? backend.next() : nullptr);
  had_many_rows_ |= runs && is_whole && backend.was_too_long();
  return is_whole && had_many_rows_ && failure_.is("57014") ? run_first_step() : code;
}

// Where a fraction is compared with whole numbers.
void Prepared::round_compared() {
  for (size_t i = 0; i < values_.size(); ++i) {
    if (values_[i].kind != BoundValue::kReal) continue;
    if (comparisons_.empty()) comparisons_ = comparisons(sql_, values_.size());
    values_[i].round(comparisons_[i], usual_.found[i]);
  }
}

// In "id = ?" PostgreSQL takes the marker for what the column is, and refuses a number that is too
// large for it, or has a fraction. But that is only one that no row has. No index helps to compare
// whole numbers with fractions, so the next value gets the usual type again.
void Prepared::make_room_for_numbers() {
  round_compared();
  std::vector<Oid> types;  // mostly none: this is done for each execution
  for (size_t i = 0; i < values_.size(); ++i) {
    const Oid usual = usual_.found[i], type = values_[i].type_for(usual);
    if (type == usual) continue;
    if (types.empty()) types = usual_.given;
    types.resize(values_.size());
    types[i] = type;
  }
  if (types.empty() && !has_unusual_types_) return;
  if (types.empty()) types = usual_.given;
  // What stands around the marker may take no other number: then the value is refused.
  if (types != given_types_ && !take_types(std::move(types))) failure_ = {};
  has_unusual_types_ =
      std::ranges::count(given_types_, kFloat64) > std::ranges::count(usual_.given, kFloat64);
  if (!has_unusual_types_) usual_ = {given_types_, types_};
}

int Prepared::begin() {
  end();
  failure_ = std::exchange(refused_, {});
  if (failure_) return failure_.number;
  if (copy_ && copy_->is_in_block()) {
    if (copy_->add(values_)) failure_ = copy_->failure();
    return failure_.number;
  }
  // PostgreSQL only warns, and whoever waits with rows for the end would drop them.
  const bool ends = effects.act == Act::kCommit || effects.act == Act::kRollback;
  if (ends && !around_.backend.in_transaction() && !around_.backend.has_lost_transaction()) {
    failure_ = {sqlstate("25P01"), u"there is no transaction in progress"};
    return failure_.number;
  }
  const bool is_present = look == around_.look_at_names();
  around_.hear(effects);
  // What its functions may have done to names concerns all others: it often comes again at once.
  if (is_present) look = around_.look_at_names();
  has_others_columns = false;
  has_begun_ = true;
  make_room_for_numbers();
  if (std::exchange(is_doubted_, false) && !take_types(given_types_)) return failure_.number;
  int code = run_first_step();
  // It may join several tables with their edits.
  for (int i = 0; i < 20 && around_.planned_sizes.follow(failure_, &sql_); ++i) {
    if (!take_types(given_types_)) return failure_.number;
    failure_ = {};
    code = run_first_step();
  }
  // Since it was prepared its tables have got other columns, or somebody has had all forgotten.
  const bool has_other_types = failure_.is("42804");
  const bool is_old = has_other_types || failure_.is("0A000") || failure_.is("26000");
  if (is_old && effects.act == Act::kWork && prepare_again()) {
    // What else is known of tables is as old.
    if (has_other_types || has_others_columns) made_for = ++around_.changes_of_tables;
    code = run_first_step();
  }
  // While a rule has PostgreSQL do nothing in its place, there are no tables in what it has
  // planned: so it would do nothing for ever, also when the rule has gone.
  is_doubted_ = code == kIsDone && effects.act == Act::kWork && !effects.writes.empty() &&
                !effects.changes_own_tables && !around_.backend.num_changed();
  if (code != kHasRow) has_begun_ = false;
  return code;
}

int Prepared::next() {
  int code = kIsDone;
  if (!kept_) {
    code = !bytes_.answer   ? failure_.number
           : has_all_rows() ? step()
                            : take(around_.backend.next());
  } else {
    switch (kept_->next(row_)) {
      case KeptRows::kRow:
        return kHasRow;
      case KeptRows::kLost:
        failure_ = {sqlstate("53100"), u"there is no room for the rest of the rows"};
        [[fallthrough]];
      case KeptRows::kEnd:
        kept_.reset();
        code = failure_.number;
    }
  }
  if (code != kHasRow) has_begun_ = false;
  return code;
}

// Among rows that have all come.
int Prepared::step() {
  if (++bytes_.row < PQntuples(bytes_.answer.get())) return take_row();
  bytes_.answer.reset();
  forget_row();
  return kIsDone;
}

int Prepared::take(Answer rows) {
  bytes_.answer = std::move(rows);
  bytes_.row = 0;
  if (!bytes_.answer) {
    forget_row();
    failure_ = around_.backend.failure();
    // Rights and conditions are asked for only now.
    if (failure_.is("42501") || refuses_values(failure_))
      failure_ = around_.explained(failure_, sql_);
    return failure_.number;
  }
  return take_row();
}

int Prepared::take_row() {
  if (fill_row(bytes_.answer.get(), bytes_.row)) return kHasRow;
  end_damaged();
  return failure_.number;
}

// Whoever answers so is no PostgreSQL, or somebody stands between.
void Prepared::end_damaged() {
  around_.backend.break_off();
  const bool are_more_to_come = !has_all_rows();
  bytes_.answer.reset();
  if (are_more_to_come) around_.backend.drop_rest(false);
  forget_row();
  failure_ = {kConnectionLost,
              u"a value in the server's answer has a length that its type can't have"};
}

namespace {

int value_of_digit(char c) {
  return c <= '9' ? c - '0' : (c | 0x20) - 'a' + 10;
}

// "\x01ff", and "01ff" for shapes; a UUID has dashes.
void read_hex(std::string_view digits, std::string* bytes) {
  if (digits.starts_with("\\x")) digits.remove_prefix(2);
  bytes->clear();
  int high = -1;
  for (const char c : digits) {
    if (c == '-') continue;
    const int value = value_of_digit(c);
    if (high >= 0) *bytes += static_cast<char>(high << 4 | value);
    high = high < 0 ? value : -1;
  }
}

}  // namespace

bool Prepared::fill_row(const PGresult* rows, int row) {
  bytes_.from_hex.resize(columns.size());
  for (int i = 0; i < static_cast<int>(row_.size()); ++i) {
    Cell& cell = row_[static_cast<size_t>(i)];
    const int place = columns[static_cast<size_t>(i)].received;
    std::string_view value;
    const auto length = static_cast<size_t>(PQgetlength(rows, row, place));
    if (length > 0 || !PQgetisnull(rows, row, place))
      value = {PQgetvalue(rows, row, place), length};
    if (columns[static_cast<size_t>(i)].is_in_hex && value.data()) {
      std::string& bytes = bytes_.from_hex[static_cast<size_t>(i)];
      read_hex(value, &bytes);
      value = bytes;
    }
    if (value.data() && !has_its_length(value, cell.form())) return false;
    cell = Cell(value, cell.form());
  }
  return true;
}

void Prepared::end() {
  if (!std::exchange(has_begun_, false)) return;
  if (bytes_.answer && !has_all_rows())
    around_.backend.drop_rest(effects.only_reads && !runs_whole_.value_or(false));
  bytes_.answer.reset();
  kept_.reset();
  forget_row();
}

// The present row stays where it is; those behind it are kept.
void Prepared::make_room() {
  const std::vector<Cell> present = row_;
  bytes_before_ = std::exchange(bytes_, {});
  auto kept = std::make_unique<KeptRows>();
  bool has_room = true, is_sound = true;
  while (const Answer row = is_sound ? around_.backend.next() : nullptr) {
    is_sound = fill_row(row.get());
    has_room = has_room && is_sound && kept->add(row_);
  }
  failure_ = around_.backend.failure();
  // A row that can't be kept must never pass for the end.
  if (!is_sound)
    end_damaged();
  else if (!has_room)
    failure_ = {sqlstate("53100"), u"there is no room for the rest of the rows"};
  row_ = present;
  kept_ = std::move(kept);
}

bool Prepared::begin_block(int64_t first_row, CopyIn::NewIds ids) {
  if (!copy_) {
    auto sql = CopyIn::sql_for(sql_);
    if (!sql || !CopyIn::can_take(types_, around_.shapes.geometry)) return false;
    copy_ = std::make_unique<CopyIn>(around_.backend, std::move(*sql), around_.shapes.geometry);
  }
  end();
  copy_->begin_block(first_row, around_.changes_of_tables, std::move(ids));
  return true;
}

// Rows that nobody has asked about yet are stored, too, or their failure is noted.
void Prepared::end_copies() {
  if (!copy_) return;
  copy_->finish();
  for (CopyIn::Refused& refused : copy_->take_refused())
    around_.backend.note(std::move(refused.failure));
  copy_.reset();
}

constexpr std::string_view kNoted = " RETURNING ";

void Prepared::note_ids(const std::string& id) {
  noted_ids_.clear();
  if (std::exchange(notes_ids_, true)) return;
  end_copies();  // which tell no ids
  end();
  sql_.append(kNoted).append(id);
  prepare_again();  // what is wrong with it is told when it is run
}
void Prepared::go_on_noting(const Prepared& former) {
  if (!former.notes_ids_) return;
  note_ids(former.sql_.substr(former.sql_.rfind(kNoted) + kNoted.size()));
  noted_ids_ = former.noted_ids_;
}

// --- Those that rest ----------------------------------------------------------------------------

Prepared* StatementCache::take(std::string_view sql, const MarkerTypes& bound, Failure* failure) {
  *failure = {};
  const int64_t now = around_.changes_of_tables;
  // Those that are wanted again and again have come last.
  const auto found = std::find_if(statements_.rbegin(), statements_.rend(), [&](const auto& s) {
    return s->made_for == now && s->text == sql && (bound.empty() || s->told() == bound);
  });
  if (found != statements_.rend()) {
    std::unique_ptr<Prepared> statement = std::move(*found);
    statements_.erase(std::next(found).base());
    if (num_clients_) statement->find_leavings(*this);
    return statement.release();
  }
  auto made = std::make_unique<Prepared>(around_, sql);
  return made->prepare(bound, failure) ? made.release() : nullptr;
}

void StatementCache::give_back(Prepared* statement) noexcept {
  std::unique_ptr<Prepared> owner(statement);
  statement->end_copies();
  statement->end();
  statement->clear();
  if (statement->made_for != around_.changes_of_tables || statement->notes_ids() ||
      statement->is_for_once)
    return;
  if (statements_.size() == kMost) statements_.erase(statements_.begin());
  statement->last_client = num_clients_;
  statements_.push_back(std::move(owner));  // there is room from the beginning
}

void StatementCache::begin_client() {
  constexpr int64_t kMany = 50;
  ++num_clients_;
  std::erase_if(statements_, [&](const auto& s) { return s->last_client < num_clients_ - kMany; });
}

void StatementCache::doubt(std::string_view sql) {
  const int64_t now = around_.look_at_names();
  std::erase_if(statements_, [&](const auto& s) { return s->look != now && s->text == sql; });
}

// --- Statements ---------------------------------------------------------------------------------

Statement::Statement(StatementCache* cache, std::string_view sql, const MarkerTypes& bound) {
  Failure failure;
  statement_ = {cache->take(sql, bound, &failure), {cache}};
  code_ = failure.number;
  if (failure && !is_mistake(code_)) cache->around().backend.note(std::move(failure));
}

bool Statement::has_row(int code) {
  code_ = code;
  if (code > 0) statement_.get_deleter().cache->around().backend.note(statement_->failure());
  return code == Prepared::kHasRow;
}

Failure Statement::take_failure() {
  StatementCache* const cache = statement_.get_deleter().cache;
  Failure noted = cache ? cache->around().backend.take_noted() : Failure{};
  // It may be none since the connection went before it was one.
  if (!statement_) return noted ? noted : Failure{kMisuse, u"there is no statement"};
  return statement_->failure();
}

Statement& Statement::bind(int place, int64_t value) {
  if (!statement_) return *this;
  BoundValue& bound = statement_->value(place);
  bound.kind = BoundValue::kWhole;
  bound.whole = value;
  return *this;
}
Statement& Statement::bind(int place, double value) {
  if (!statement_) return *this;
  BoundValue& bound = statement_->value(place);
  bound.kind = BoundValue::kReal;
  bound.real = value;
  return *this;
}

// Whether PostgreSQL has this moment, and text_of_moment() its year.
static bool is_moment(int64_t value) {
  using namespace std::chrono;
  constexpr sys_days kEpoch = year{2000} / January / 1;
  constexpr microseconds kFirst = sys_days{year{-4713} / November / 24} - kEpoch;
  constexpr microseconds kEnd = sys_days{year::max() / December / 31} - kEpoch;
  return value >= kFirst.count() && value < kEnd.count();
}

Statement& Statement::bind_moment(int place, int64_t microseconds) {
  if (statement_ && !is_moment(microseconds))
    statement_->refuse({sqlstate("22008"), u"the date is out of range"});
  bind(place, microseconds);
  if (statement_) statement_->value(place).kind = BoundValue::kMoment;
  return *this;
}
Statement& Statement::bind(int place, std::string_view text) {
  if (!statement_) return *this;
  if (text.find('\0') != text.npos)
    statement_->refuse({kHalfCharacter, u"a text with a zero can't be stored"});
  BoundValue& bound = statement_->value(place);
  bound.kind = BoundValue::kText;
  bound.own = text;
  return *this;
}
Statement& Statement::bind(int place, std::u16string_view text) {
  const std::string utf8 = to_utf8(text);
  if (statement_ && utf8.empty() && !text.empty())
    statement_->refuse({kHalfCharacter, u"half a character can't be stored"});
  return bind(place, std::string_view(utf8));
}
Statement& Statement::bind_null(int place) {
  if (statement_) statement_->value(place).kind = BoundValue::kNull;
  return *this;
}
Statement& Statement::bind_bytes(int place, std::string_view bytes) {
  if (!statement_) return *this;
  BoundValue& bound = statement_->value(place);
  bound.own = bytes;
  return lend_bytes(place, bound.own);
}
Statement& Statement::lend_bytes(int place, std::string_view bytes) {
  if (!statement_) return *this;
  BoundValue& bound = statement_->value(place);
  bound.kind = BoundValue::kBytes;
  bound.lent = bytes.data() ? bytes : "";
  return *this;
}

Origin Statement::origin(int column) const {
  const ResultColumn& c = described(column);
  if (!c.table && c.type == "geometry")
    if (const std::string_view table = table_of_shapes(statement_->text); !table.empty())
      return {from_utf8(table), u"shape", {}};
  StatementCache& cache = *statement_.get_deleter().cache;
  return cache.around().origins.find(cache, c.table, c.place);
}

}  // namespace kob::store
