/*
 * Turns an INSERT of one row of values into a binary COPY and feeds it rows from memory. sql_for()
 * derives the statements and can_take() checks the column types; then add() encodes row after row
 * into buffer_, which goes out whenever it reaches 16 KB, and finish() closes the copy. The copy
 * opens with the first row and holds the connection. When someone else needs that, make_room()
 * closes it and the next add() opens another. The first failure stays in failure_, and add() takes
 * no rows after it.
 */
#include "own/copy_in.h"

#include <algorithm>
#include <cmath>

#include "own/cell.h"
#include "own/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// In microseconds, the unit PostgreSQL has for times and timestamps.
constexpr int64_t kDay = 86'400'000'000;

// Types by the numbers that PostgreSQL has for them (result_column.cpp).
enum : Oid {
  kBytea = 17,
  kInt8 = 20,
  kInt2 = 21,
  kInt4 = 23,
  kTextType = 25,
  kXml = 142,
  kFloat4 = 700,
  kFloat8 = 701,
  kVarchar = 1043,
  kDate = 1082,
  kTime = 1083,
  kTimestamp = 1114,
  kUuid = 2950,
};
constexpr Oid kKnown[] = {kBytea,  kInt8,    kInt2, kInt4, kTextType,  kXml, kFloat4,
                          kFloat8, kVarchar, kDate, kTime, kTimestamp, kUuid};

// The highest byte comes first.
template <class T>
void append(std::string& bytes, T number) {
  const T turned = number_at<T>(reinterpret_cast<const char*>(&number));
  bytes.append(reinterpret_cast<const char*>(&turned), sizeof turned);
}
template <class T>
void append_value(std::string& bytes, T number) {
  append(bytes, static_cast<int32_t>(sizeof number));
  append(bytes, number);
}
void append_text(std::string& bytes, std::string_view text) {
  append(bytes, static_cast<int32_t>(text.size()));
  bytes += text;
}

}  // namespace

// "INSERT INTO table (columns) VALUES (first, $1, $2)", with each value once and in its place.
std::optional<CopyIn::Sql> CopyIn::sql_for(std::string_view insertion) {
  Tokens token(insertion);
  if (!token.is("INSERT")) return std::nullopt;
  token.next();
  if (!token.is("INTO")) return std::nullopt;
  const size_t begin = token.end();
  while (token && *token != "(") token.next();
  // Blanks around the name are kept, so "COPY" and " FROM" need none behind them: "INSERT INTO t
  // (a, b) VALUES (now(), $1)" gives "COPY t (a, b) FROM STDIN (FORMAT binary)" and "now()" as
  // `first`.
  const std::string table(insertion.substr(begin, token.begin() - begin));
  const size_t list = token.end();
  while (token && *token != ")") token.next();
  const std::string columns(insertion.substr(list, token.begin() - list));
  token.next();
  if (!token.is("VALUES")) return std::nullopt;
  token.next();
  if (!token.is("(")) return std::nullopt;
  int marker = 0;
  std::string first;
  token.next();
  // Each comma before $1 extends `first` to all that stands ahead of it: "(now(), 7, $1" gives
  // "now()", then "now(), 7". It stays empty when no comma comes before $1.
  for (const size_t start = token.begin(); token && !token.is("$1");) {
    if (token.is(")")) return std::nullopt;
    if (token.is(",")) first = insertion.substr(start, token.begin() - start);
    token.skip();
  }
  for (bool is_first = true; is_first || token.is(","); is_first = false) {
    if (!is_first) token.next();
    // The values of a row are written in the order they come, so the markers must count up without
    // a gap: "$2, $1" and "$1, $3" are refused.
    if (!token.is("$" + std::to_string(++marker))) return std::nullopt;
    token.next();
  }
  if (!token.is(")")) return std::nullopt;
  token.next();
  // COPY has no place for a second row, ON CONFLICT or RETURNING.
  if (token) return std::nullopt;
  return Sql{"COPY" + table + "(" + columns + ") FROM STDIN (FORMAT binary)",
             "SELECT " + columns + " FROM" + table, std::move(first)};
}

bool CopyIn::can_take(const std::vector<Oid>& types, Oid shapes) {
  return !types.empty() && std::ranges::all_of(types, [shapes](Oid type) {
    // `shapes` is 0 without such a type, and a type of 0 must not match it.
    return (shapes && type == shapes) || std::ranges::find(kKnown, type) != std::end(kKnown);
  });
}

// --- One row: the number of its values, and each with its length, which is -1 for NULL ---

bool CopyIn::put(const BoundValue& value, Oid type) {
  const auto whole = [&]<class T>(T) {
    // The number must survive the way into the narrower type: 40000 becomes -25536 as int16_t,
    // which differs, so it is refused.
    const T number = static_cast<T>(value.whole);
    if (value.kind != BoundValue::kWhole || number != value.whole) return false;
    append_value(buffer_, number);
    return true;
  };
  const bool is_number = value.kind == BoundValue::kWhole || value.kind == BoundValue::kReal;
  const double real =
      value.kind == BoundValue::kWhole ? static_cast<double>(value.whole) : value.real;
  const bool is_moment = value.kind == BoundValue::kMoment;
  // Division rounds towards zero, but a moment before the epoch belongs to the day below: -1 gives
  // day 0 - 1 = -1, and kTime then gets 86'399'999'999, the last microsecond of that day.
  const int64_t day = value.whole / kDay - (value.whole % kDay < 0);
  if (value.kind == BoundValue::kNull) return append(buffer_, int32_t{-1}), true;
  switch (type) {
    case kInt2:
      return whole(int16_t{});
    case kInt4:
      return whole(int32_t{});
    case kInt8:
      return whole(int64_t{});
    case kFloat4:
      if (is_number) append_value(buffer_, static_cast<float>(real));
      return is_number;
    case kFloat8:
      if (is_number) append_value(buffer_, real);
      return is_number;
    case kTimestamp:
      if (is_moment) append_value(buffer_, value.whole);
      return is_moment;
    case kDate:
      if (is_moment) append_value(buffer_, static_cast<int32_t>(day));
      return is_moment;
    case kTime:
      if (is_moment) append_value(buffer_, value.whole - day * kDay);
      return is_moment;
    case kUuid: {
      std::string bytes;
      if (value.kind != BoundValue::kText || !read_uuid(value.own, &bytes)) return false;
      append_text(buffer_, bytes);
      return true;
    }
    case kTextType:
    case kVarchar:
    case kXml:
      if (value.kind == BoundValue::kText) append_text(buffer_, value.own);
      return value.kind == BoundValue::kText;
    default:
      if (value.kind == BoundValue::kBytes) append_text(buffer_, value.lent);
      return value.kind == BoundValue::kBytes;
  }
}

// `row` must not have more values than types_ has entries, as both are read by the same index.
int CopyIn::add(const std::vector<BoundValue>& row) {
  constexpr size_t kEnough = 16 * 1024;  // for PostgreSQL to begin with
  if (failure_) return failure_.number;
  if (!is_open_ && !begin()) return failure_.number;
  ++rows_;
  append(buffer_, static_cast<int16_t>(num_first_ + static_cast<int16_t>(row.size())));
  buffer_ += first_;
  for (size_t i = 0; i < row.size(); ++i) {
    if (put(row[i], types_[i])) continue;
    // The row breaks off in buffer_ behind a count that promises more values. If end() still sends
    // it, PostgreSQL refuses the whole copy, and this failure is the one that is kept.
    failure_ = {sqlstate("22003"), u"a value is none of its column, or too large for it"};
    failed_row_ = rows_before_ + rows_;
    return failure_.number;
  }
  return buffer_.size() < kEnough || send() ? 0 : failure_.number;
}

// --- The copy: a head, the rows, and a mark at the end ---

bool CopyIn::ask_for_first() {
  const std::string name = "kob_first";
  if (!backend_.prepare(name, "SELECT " + sql_.first)) return false;
  const Values none;
  const bool runs = backend_.begin(*this, {name, none, true, false, Act::kWork, false});
  const Answer row = runs ? backend_.next() : nullptr;
  backend_.forget(name);  // with the next trip
  if (!row) return false;
  num_first_ = static_cast<int16_t>(PQnfields(row.get()));
  for (int i = 0; i < num_first_; ++i)
    append_text(first_,
                {PQgetvalue(row.get(), 0, i), static_cast<size_t>(PQgetlength(row.get(), 0, i))});
  // Reads the statement to its end, which the COPY has to wait for and where it can still fail.
  backend_.drop_rest(false);
  return !backend_.failure();
}

// Other programs may have changed the types since the INSERT was prepared, and bytes of one must not
// be taken for another's. From here on nobody can, until the transaction ends.
bool CopyIn::find_types() {
  const Answer columns = backend_.prepare("", sql_.columns);
  if (!columns) return failure_ = backend_.failure(), false;
  types_.clear();
  // The columns of the values asked for once come first and are skipped, so types_[0] belongs to
  // $1.
  for (int i = num_first_; i < PQnfields(columns.get()); ++i)
    types_.push_back(PQftype(columns.get(), i));
  if (!can_take(types_, shapes_))
    failure_ = {kSchemaChanged, u"the table has columns of other types by now"};
  return !failure_;
}

// The order matters: find_types() needs num_first_, and both questions must be answered before
// COPY takes over the connection. A later copy finds num_first_ set and uses first_ again.
bool CopyIn::begin() {
  if (!sql_.first.empty() && !num_first_ && !ask_for_first())
    return failure_ = backend_.failure(), false;
  if (!find_types()) return false;
  is_open_ = backend_.begin_copy(*this, sql_.copy);
  if (!is_open_) return failure_ = backend_.failure(), false;
  // The length is given because the signature ends with a zero byte, which would otherwise be
  // lost.
  buffer_.assign("PGCOPY\n\377\r\n\0", 11);
  append(buffer_, int32_t{0});  // flags
  append(buffer_, int32_t{0});  // nothing more in the head
  return true;
}

// When libpq doesn't take the bytes, end() closes the copy and fetches the reason into failure_.
bool CopyIn::send() {
  const bool is_sent =
      PQputCopyData(backend_.get(), buffer_.data(), static_cast<int>(buffer_.size())) == 1;
  buffer_.clear();
  return is_sent || end();
}

bool CopyIn::end() {
  // Only an open copy is closed, so finish() after make_room() just tells how that went.
  if (!std::exchange(is_open_, false)) return !failure_;
  // Stands where the next row would have its number of values, and marks the end of the data.
  append(buffer_, int16_t{-1});
  PQputCopyData(backend_.get(), buffer_.data(), static_cast<int>(buffer_.size()));
  buffer_.clear();
  // end_copy() has to run even after a failure of our own, since it frees the connection; but the
  // earlier failure is kept.
  if (!backend_.end_copy() && !failure_) {
    failure_ = backend_.failure();
    if (const int64_t line = backend_.failed_line()) failed_row_ = rows_before_ + line;
  }
  rows_before_ += std::exchange(rows_, 0);
  return !failure_;
}

int CopyIn::finish() {
  end();
  return failure_.number;
}

void CopyIn::abandon() {
  // Ending with a message makes the server refuse the copy, so none of its rows stay. Those that
  // make_room() has closed before are not touched. The destructor comes here too: without
  // finish(), the rows of the open copy are lost.
  if (std::exchange(is_open_, false)) backend_.end_copy("given up");
}

// A failure here is told by the next add() or by finish().
void CopyIn::make_room() {
  end();
}

}  // namespace kob::store
