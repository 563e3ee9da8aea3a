#include "own/streams/copy_in.h"

#include <poll.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <utility>

#include "own/database/cell.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

constexpr int64_t kDay = 86'400'000'000;

// Types by the numbers that PostgreSQL has for them (result_column.cpp).
enum : Oid {
  kBytea = 17,
  kInt8 = 20,
  kInt2 = 21,
  kInt4 = 23,
  kTextType = 25,
  kFloat4 = 700,
  kFloat8 = 701,
  kVarchar = 1043,
  kDate = 1082,
  kTime = 1083,
  kTimestamp = 1114,
  kNumeric = 1700,
  kUuid = 2950,
};
// Not XML: in binary PostgreSQL would read its text by the character set that it tells, in which it
// is no more (documents.h).
constexpr Oid kKnown[] = {kBytea,   kInt8, kInt2, kInt4,      kTextType, kFloat4, kFloat8,
                          kVarchar, kDate, kTime, kTimestamp, kNumeric,  kUuid};

template <class T>
void append_value(std::string& bytes, T number) {
  append_number(bytes, static_cast<int32_t>(sizeof number));
  append_number(bytes, number);
}
void append_text(std::string& bytes, std::string_view text) {
  append_number(bytes, static_cast<int32_t>(text.size()));
  bytes += text;
}

// Each appends a value as a column of its type has it. False when it is none of that type.

template <class Whole>
bool put_whole(const BoundValue& value, std::string& bytes) {
  const auto number = static_cast<Whole>(value.whole);
  if (value.kind != BoundValue::kWhole || number != value.whole) return false;
  append_value(bytes, number);
  return true;
}

template <class Real>
bool put_real(const BoundValue& value, std::string& bytes) {
  if (value.kind == BoundValue::kWhole)
    append_value(bytes, static_cast<Real>(static_cast<double>(value.whole)));
  else if (value.kind == BoundValue::kReal)
    append_value(bytes, static_cast<Real>(value.real));
  else
    return false;
  return true;
}

// With the digits of its text, as an INSERT would bring it: four of them in each number, of which
// one ends at the decimal point.
bool put_numeric(BoundValue value, std::string& bytes) {
  if (value.kind != BoundValue::kWhole && value.kind != BoundValue::kReal) return false;
  std::string_view text = value.as_text(kNumeric);
  const bool is_negative = text.starts_with('-');
  if (is_negative) text.remove_prefix(1);
  int exponent = 0;
  if (const size_t e = text.find('e'); e != text.npos) {
    const char* const begin = text.data() + e + 1;
    std::from_chars(begin + (*begin == '+'), text.data() + text.size(), exponent);
    text = text.substr(0, e);
  }
  const size_t point = std::min(text.find('.'), text.size());
  std::string digits(text.substr(0, point));
  if (point < text.size()) digits += text.substr(point + 1);
  if (digits.find_first_not_of("0123456789") != digits.npos)
    return false;  // it is infinite, or none
  int before = static_cast<int>(point) + exponent;
  const int behind = std::max(0, static_cast<int>(digits.size()) - before);
  if (before < 0) digits.insert(0, static_cast<size_t>(-std::exchange(before, 0)), '0');
  digits.resize(std::max(digits.size(), static_cast<size_t>(before)), '0');
  digits.insert(0, static_cast<size_t>(-before & 3), '0');
  digits.resize((digits.size() + 3) & ~size_t{3}, '0');
  append_number(bytes, static_cast<int32_t>(8 + digits.size() / 2));
  append_number(bytes, static_cast<int16_t>(digits.size() / 4));
  append_number(bytes, static_cast<int16_t>((before + 3) / 4 - 1));
  append_number(bytes, static_cast<int16_t>(is_negative ? 0x4000 : 0));
  append_number(bytes, static_cast<int16_t>(behind));
  for (size_t i = 0; i < digits.size(); i += 4) {
    int16_t four = 0;
    std::from_chars(&digits[i], &digits[i] + 4, four);
    append_number(bytes, four);
  }
  return true;
}

bool put_moment(const BoundValue& value, Oid type, std::string& bytes) {
  if (value.kind != BoundValue::kMoment) return false;
  const int64_t day = value.whole / kDay - (value.whole % kDay < 0);
  if (type == kDate)
    append_value(bytes, static_cast<int32_t>(day));
  else if (type == kTime)
    append_value(bytes, value.whole == kEndOfTimes ? kDay : value.whole - day * kDay);
  else
    append_value(bytes, value.whole);
  return true;
}

bool put_uuid(const BoundValue& value, std::string& bytes) {
  std::string uuid;
  if (value.kind != BoundValue::kText || !read_uuid(value.own, &uuid)) return false;
  append_text(bytes, uuid);
  return true;
}

// Goes on behind a word, if it stands there.
bool take(Tokens* token, std::string_view word) {
  const bool is_there = token->is(word);
  if (is_there) token->next();
  return is_there;
}

}  // namespace

// "INSERT INTO table (columns) VALUES (first, $1, $2)", with each value once and in its place.
std::optional<CopyIn::Sql> CopyIn::sql_for(std::string_view insertion) {
  Tokens token(insertion);
  const auto up_to = [&](std::string_view sign) {  // from behind the present word
    const size_t begin = token.end();
    while (token && *token != sign) token.next();
    return std::string(insertion.substr(begin, token.begin() - begin));
  };
  if (!take(&token, "INSERT") || !token.is("INTO")) return std::nullopt;
  const std::string table = up_to("("), columns = up_to(")");
  token.next();
  if (!take(&token, "VALUES") || !take(&token, "(")) return std::nullopt;
  std::string first;
  for (const size_t start = token.begin(); token && !token.is("$1");) {
    if (token.is(")")) return std::nullopt;
    if (token.is(",")) first = insertion.substr(start, token.begin() - start);
    token.skip();
  }
  int marker = 0;
  do {
    if (!take(&token, "$" + std::to_string(++marker))) return std::nullopt;
  } while (take(&token, ","));
  if (!take(&token, ")") || token) return std::nullopt;
  return Sql{"COPY" + table + "(" + columns + ") FROM STDIN (FORMAT binary)",
             "SELECT " + columns + " FROM" + table, std::move(first)};
}

bool CopyIn::can_take(const std::vector<Oid>& types, Oid shapes) {
  return !types.empty() && std::ranges::all_of(types, [shapes](Oid type) {
    return (shapes && type == shapes) || std::ranges::find(kKnown, type) != std::end(kKnown);
  });
}

// --- One row: the number of its values, and each with its length, which is -1 for NULL ---

bool CopyIn::put(const BoundValue& value, Oid type) {
  if (value.kind == BoundValue::kNull) return append_number(rows_, int32_t{-1}), true;
  switch (type) {
    case kInt2:
      return put_whole<int16_t>(value, rows_);
    case kInt4:
      return put_whole<int32_t>(value, rows_);
    case kInt8:
      return put_whole<int64_t>(value, rows_);
    case kFloat4:
      return put_real<float>(value, rows_);
    case kFloat8:
      return put_real<double>(value, rows_);
    case kNumeric:
      return put_numeric(value, rows_);
    case kTimestamp:
    case kDate:
    case kTime:
      return put_moment(value, type, rows_);
    case kUuid:
      return put_uuid(value, rows_);
    case kTextType:
    case kVarchar:
      if (value.kind == BoundValue::kText) append_text(rows_, value.own);
      return value.kind == BoundValue::kText;
    default:
      if (value.kind == BoundValue::kBytes) append_text(rows_, value.lent);
      return value.kind == BoundValue::kBytes;
  }
}

// --- Blocks -------------------------------------------------------------------------------------

CopyIn::~CopyIn() {
  if (is_open_) close("given up");
}

void CopyIn::begin_block(int64_t first_row, int64_t changes, NewIds ids) {
  // Whoever has looked at a table keeps others from changing its columns, until his transaction
  // ends.
  const std::pair now(backend_.num_unlocked(), changes);
  if (has_first() || known_as_of_ != now) {
    finish();
    types_.clear();
    first_.clear();
  }
  known_as_of_ = now;
  failure_ = {};
  block_ = {.begin = rows_.size(),
            .end = rows_.size(),
            .first_row = first_row,
            .has_new_ids = ids.place >= 0};
  if (block_.has_new_ids) new_ids_ = std::move(ids);
  is_in_block_ = true;
}

int CopyIn::add(const std::vector<BoundValue>& row) {
  constexpr size_t kEnough = 16 * 1024;  // for PostgreSQL to go on with
  if (failure_ || (types_.empty() && !learn_columns())) return failure_.number;
  ++block_.num_rows;
  append_number(rows_, static_cast<int16_t>(num_first_ + static_cast<int16_t>(row.size())));
  rows_ += first_;
  for (size_t i = 0; i < row.size(); ++i) {
    if (put(row[i], types_[i])) continue;
    failure_ = {sqlstate("22003"), u"a value is none of its column, or too large for it"};
    return failure_.number;
  }
  block_.end = rows_.size();
  return block_.end - sent_ < kEnough || send_new() ? 0 : failure_.number;
}

void CopyIn::end_block() {
  const bool is_sent = block_.num_rows == 0 || send_new();
  is_in_block_ = false;
  if (!is_sent) {
    refuse({block_}, failure_);
    rows_.resize(block_.begin);
  } else if (block_.num_rows) {
    blocks_.push_back(block_);
  }
}

// PostgreSQL can't give back a part of a copy.
void CopyIn::drop_block() {
  if (!std::exchange(is_in_block_, false)) return;
  if (sent_ > block_.begin) {
    is_in_block_ = true;
    finish();
    is_in_block_ = false;
  }
  rows_.resize(block_.begin);
}

// --- What is known of the table -----------------------------------------------------------------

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
  backend_.drop_rest(false);
  return !backend_.failure();
}

// Other programs may have changed the types since the INSERT was prepared, and bytes of one must
// not be taken for another's.
bool CopyIn::find_types() {
  const Answer columns = backend_.prepare("", sql_.columns);
  if (!columns) return failure_ = backend_.failure(), false;
  for (int i = num_first_; i < PQnfields(columns.get()); ++i)
    types_.push_back(PQftype(columns.get(), i));
  if (can_take(types_, shapes_)) return true;
  types_.clear();
  failure_ = {kSchemaChanged, u"the table has columns of other types by now"};
  return false;
}

bool CopyIn::learn_columns() {
  if (has_first() && !ask_for_first()) return failure_ = backend_.failure(), false;
  return find_types();
}

// --- The copy: a head, the rows, and a mark at the end ------------------------------------------

bool CopyIn::open() {
  if (!backend_.begin_copy(*this, sql_.copy)) return failure_ = backend_.failure(), false;
  is_open_ = true;
  opened_ = std::chrono::steady_clock::now();
  rows_.reserve(kLong + kLong / 4);  // with the block that makes it so long
  std::string head("PGCOPY\n\377\r\n\0", 11);
  append_number(head, int32_t{0});  // flags
  append_number(head, int32_t{0});  // nothing more in the head
  PQputCopyData(backend_.get(), head.data(), static_cast<int>(head.size()));
  return true;
}

// What goes wrong is told at the end.
void CopyIn::send(size_t from, size_t to) const {
  constexpr size_t kMost = 1 << 30;  // libpq counts in 32 bits
  for (; from < to; from += std::min(to - from, kMost))
    PQputCopyData(backend_.get(), rows_.data() + from,
                  static_cast<int>(std::min(to - from, kMost)));
}

bool CopyIn::send_new() {
  if (!is_open_ && !open()) return false;
  send(sent_, block_.end);
  sent_ = block_.end;
  return true;
}

bool CopyIn::close(const char* why_not) {
  is_open_ = false;
  std::string end;
  append_number(end, int16_t{-1});
  if (!why_not) PQputCopyData(backend_.get(), end.data(), static_cast<int>(end.size()));
  return backend_.end_copy(why_not);
}

bool CopyIn::is_long() const {
  constexpr std::chrono::seconds kSoon(1);  // whoever writes slowly wants to know, too
  // Before the end PostgreSQL has nothing to say but what is wrong.
  pollfd socket{PQsocket(backend_.get()), POLLIN, 0};
  return rows_.size() > kLong || std::chrono::steady_clock::now() - opened_ > kSoon ||
         poll(&socket, 1, 0) != 0;
}

// A block that still comes stays for the next copy.
void CopyIn::finish() {
  if (!is_open_) return;
  const size_t end = is_in_block_ ? block_.begin : rows_.size();
  const bool has_part = sent_ > end;
  const std::vector<Block> blocks = std::exchange(blocks_, {});
  if (!close(has_part ? "its last rows are still to come" : nullptr)) {
    const Failure failure = backend_.failure();
    // Each of them would wait again for whoever is in the way.
    const bool waited = failure.is(kWaitedTooLong) || failure.is("57014");
    const bool is_one = !has_part && blocks.size() == 1;
    if (is_one ? takes_other_ids(blocks.front(), failure) : has_part || !waited)
      for (const Block& block : blocks) store(block);
    else
      refuse(blocks, failure);
  }
  rows_.erase(0, end);
  block_.begin -= std::min(block_.begin, end);
  block_.end -= std::min(block_.end, end);
  sent_ = 0;
}

// The rows are as they are in spite of ids that somebody else has taken.
bool CopyIn::takes_other_ids(const Block& block, const Failure& failure) {
  if (!block.has_new_ids || failure.number != kIdIsTaken) return false;
  const Oid type = types_[static_cast<size_t>(new_ids_.place)];
  const auto each = [&](const auto& visit) {
    for (size_t at = block.begin; at < block.end;) {
      const int16_t count = number_at<int16_t>(&rows_[at]);
      at += sizeof count;
      for (int i = 0; i < count; ++i) {
        const int32_t length = number_at<int32_t>(&rows_[at]);
        at += sizeof length;
        if (i == num_first_ + new_ids_.place && length > 0) visit(at);
        at += static_cast<size_t>(std::max(length, 0));
      }
    }
  };
  std::vector<int64_t> ids;
  each([&](size_t at) {
    ids.push_back(type == kInt8 ? number_at<int64_t>(&rows_[at]) : number_at<int32_t>(&rows_[at]));
  });
  const bool has_room = type == kInt8 || type == kInt4;
  if (!has_room || ids.empty() || !new_ids_.replace(&ids)) return false;
  if (type == kInt4 && std::ranges::max(ids) > INT32_MAX) return false;
  auto id = ids.begin();
  each([&](size_t at) {
    std::string bytes;
    type == kInt8 ? append_number(bytes, *id) : append_number(bytes, static_cast<int32_t>(*id));
    rows_.replace(at, bytes.size(), bytes);
    ++id;
  });
  return true;
}

void CopyIn::store(const Block& block) {
  const Failure before = std::exchange(failure_, {});
  do {
    failure_ = {};
    if (!open()) break;
    send(block.begin, block.end);
    if (!close()) failure_ = backend_.failure();
  } while (takes_other_ids(block, failure_));
  if (failure_) refuse({block}, failure_);
  failure_ = before;
}

void CopyIn::refuse(const std::vector<Block>& blocks, const Failure& failure) {
  if (blocks.empty()) return;
  const Block& last = blocks.back();
  Refused refused{blocks.front().first_row, last.first_row + last.num_rows - 1, 0, failure};
  int64_t line = backend_.failed_line();
  for (const Block& block : blocks) {
    if (line > 0 && line <= block.num_rows) refused.row = block.first_row + line - 1;
    line -= block.num_rows;
  }
  refused_.push_back(std::move(refused));
}

}  // namespace kob::store
