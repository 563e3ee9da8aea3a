#include "own/sql/plain_statements.h"

#include <algorithm>
#include <charconv>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/dated_statement.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {
namespace {

using Written = TablesInSql::Written;

// Does a column take a literal? `held` is what it holds for that, where it isn't the same. False
// for what needs a closer look.
bool takes_literal(std::string_view literal, const Written& column, std::string* held) {
  if (is_same_word(literal, "NULL")) return true;
  const bool is_text = literal.starts_with('\'');
  // Also UUIDs that are held as they come.
  if (!column.kob_type) return is_text;
  // Of a number SQLite would make a text, which has fewer digits: "1.5" for 1.50.
  constexpr size_t kSureDigits = 15;
  const bool is_sure = literal.size() <= kSureDigits && literal.find('.') == literal.npos;
  const bool has_blanks = column.size == kPadded && literal.ends_with(" '");
  if (has_letters(column.kob_type)) return is_text ? !has_blanks : !column.size && is_sure;
  if (holds_numbers(column.kob_type)) {
    const NewNumber number = is_text ? new_number(unquoted(literal), column.numbers())
                                     : new_number(literal, column.numbers());
    if (column.numbers().is_rounded() || column.kob_type == GX_FLOAT32_TYPE)
      *held = literal_of(number);
    return number.why.empty();
  }
  if (!is_text) return false;
  const auto in_quotes = [](const std::string& value) { return "'" + value + "'"; };
  const std::string text = unquoted(literal);
  if (column.kob_type == GX_DATE_TYPE) {
    if (const auto day = new_date_in(text, column.size)) *held = digits_of(*day);
  } else if (column.kob_type == GX_TIMESTAMP_TZ) {
    if (const auto moment = held_moment(text, column.size)) *held = in_quotes(to_utf8(*moment));
  } else if (column.kob_type == GX_UUID_TYPE) {
    if (const std::string uuid = uuid_in(text); !uuid.empty()) *held = in_quotes(uuid);
  }
  return !held->empty();
}

// A letter belongs to "1e5", and where there is none such number, to what needs a closer look.
bool is_of_number(char c) {
  return (c >= '0' && c <= '9') || c == '.' || ((c | 0x20) >= 'a' && (c | 0x20) <= 'z');
}

// What stands between two words such as AND, and meets each other there. "fee < '12,5'" needs a
// closer look, and "id = 5 AND name = 'Weg 5' AND fee < ?" needs none.
class Comparison {
 public:
  // `markers` get those that want numbers.
  Comparison(std::string_view sql, const FoundTable& table, const std::vector<Written>& columns,
             std::vector<NumberMarker>* markers)
      : sql_(sql), table_(table), columns_(columns), markers_(*markers) {}
  // False where one needs it.
  bool take(const Tokens& token);
  bool is_clear() const {
    return has_other_ ? !has_text_ || !has_number_ : !has_text_ && !begins_with_text_;
  }

 private:
  bool take_marker(const Tokens& token);

  const std::string_view sql_;
  const FoundTable& table_;
  const std::vector<Written>& columns_;
  std::vector<NumberMarker>& markers_;
  int num_markers_ = 0;
  const Written* column_ = nullptr;  // the last one, which ends there:
  size_t behind_column_ = 0;
  bool has_text_ = false;                        // of no number
  bool has_number_ = false, has_other_ = false;  // columns
  bool is_between_ = false;                      // whose AND ends nothing
  bool begins_with_text_ = false;                // "'5' IN (n, m)" goes by that
};

bool Comparison::take(const Tokens& token) {
  const std::string_view word = *token;
  if (word[0] == '?') has_text_ |= !take_marker(token);
  if (word[0] == '\'')
    has_text_ |= word[1] > '9' || !new_number(unquoted(word), GX_FLOAT64_TYPE).why.empty();
  begins_with_text_ |= word[0] == '\'' && !column_;
  if (static_cast<unsigned char>(word[0]) < 'A' && word[0] != '"') return true;
  is_between_ |= token.is("BETWEEN");
  const bool ends = token.is("OR") || (token.is("AND") && !std::exchange(is_between_, false));
  if (ends) {
    const bool was_clear = is_clear();
    has_text_ = has_number_ = has_other_ = begins_with_text_ = false;
    column_ = nullptr;
    return was_clear;
  }
  const auto column = std::ranges::find_if(columns_, [name = unquoted(word)](const Written& one) {
    return is_same_word(one.name, name);
  });
  if (column == columns_.end()) return true;
  column_ = &*column;
  behind_column_ = token.end();
  (holds_numbers(column->kob_type) ? has_number_ : has_other_) = true;
  return column->kob_type != GX_FLOAT32_TYPE;  // "r IN (0.1, 5)" goes by 32 bits
}

// "fee < ?", and nothing else.
bool Comparison::take_marker(const Tokens& token) {
  ++num_markers_;
  std::string_view sign = sql_.substr(behind_column_, token.begin() - behind_column_);
  sign.remove_prefix(std::min(sign.find_first_not_of(' '), sign.size()));
  sign = sign.substr(0, sign.find_last_not_of(' ') + 1);
  const auto is_one_of = [&](std::initializer_list<std::string_view> signs) {
    return std::ranges::find(signs, sign) != signs.end();
  };
  const bool is_equation = is_one_of({"=", "<>", "!="});
  if (!column_ || *token != "?" || !(is_equation || is_one_of({"<", "<=", ">", ">="})))
    return false;
  if (holds_numbers(column_->kob_type))
    markers_.push_back({num_markers_, column_->name, is_equation ? '=' : '<',
                        question_for_texts(quoted(table_), column_->name, !is_equation),
                        holds_whole_numbers(column_->kob_type)});
  return true;
}

class PlainStatement {
 public:
  PlainStatement(Session& s, std::string_view sql) : s_(s), sql_(sql), token_(sql) {}
  std::optional<Wording> word() {
    const bool is_plain = take("INSERT") ? take("INTO") && take_rows()
                          : take("UPDATE")
                              ? take_sets() && take_condition()
                              : take("DELETE") && take("FROM") && take_table() && take_condition();
    if (!is_plain) return std::nullopt;
    if (!wording_.sql.empty()) wording_.sql.append(sql_.substr(copied_));
    return std::move(wording_);
  }

 private:
  bool take(std::string_view word) {
    const bool is_it = token_.is(word);
    if (is_it) token_.next();
    return is_it;
  }
  bool take(char sign) {
    const bool is_it = token_ && sql_[token_.begin()] == sign;
    if (is_it) token_.next();
    return is_it;
  }
  bool take_table();
  bool take_rows();
  bool take_sets();
  bool take_condition();
  bool take_end() { return !token_ || (take(';') && !token_); }
  const Written* take_column(const std::vector<Written>& all);
  std::vector<const Written*> take_columns();
  bool take_whole_number(int32_t type);
  std::string_view take_literal();
  bool take_value(const Written& column);

  Session& s_;
  const std::string_view sql_;
  Tokens token_;
  FoundTable table_;
  size_t next_column_ = 0;  // most statements name them in their order
  Wording wording_;
  size_t copied_ = 0;  // so much of the text is in the other one
};

bool PlainStatement::take_table() {
  table_.name = unquoted(*token_);
  token_.next();
  if (!take('.')) return true;
  table_.schema = std::exchange(table_.name, unquoted(*token_));
  token_.next();
  return true;
}

// Null for one that the table doesn't have, as the number of a row.
const Written* PlainStatement::take_column(const std::vector<Written>& all) {
  const std::string_view word = *token_;
  const bool is_quoted = !word.empty() && std::string_view("\"`'[").find(word[0]) != word.npos;
  const std::string letters = is_quoted ? unquoted(word) : "";
  const std::string_view name = is_quoted ? letters : word;
  token_.next();
  for (size_t i = 0; i < all.size(); ++i) {
    if (next_column_ >= all.size()) next_column_ = 0;
    const Written& column = all[next_column_++];
    if (is_same_word(column.name, name)) return &column;
  }
  return nullptr;
}

// Those of an INSERT. None when it names one that the table doesn't have.
std::vector<const Written*> PlainStatement::take_columns() {
  const std::vector<Written>& all = written_columns(s_, table_);
  std::vector<const Written*> columns;
  columns.reserve(all.size());
  if (!take('(')) {
    for (const Written& column : all) columns.push_back(&column);
    return columns;
  }
  do {
    const Written* column = take_column(all);
    if (!column) return {};
    columns.push_back(column);
  } while (take(','));
  if (!take(')')) return {};
  return columns;
}

// Most values are such numbers, and these need no text of their own.
bool PlainStatement::take_whole_number(int32_t type) {
  const char* const begin = sql_.data() + token_.begin();
  int64_t number = 0;
  const auto read = std::from_chars(begin, sql_.data() + sql_.size(), number);
  const size_t end = read.ptr - sql_.data();
  const bool is_whole = read.ec == std::errc() && (end == sql_.size() || !is_of_number(sql_[end]));
  if (!is_whole || !numbers_of(type).contain(number)) return false;
  while (token_ && token_.begin() < end) token_.next();
  return true;
}

// The text, number or NULL that stands there. Empty for anything else.
std::string_view PlainStatement::take_literal() {
  const size_t begin = token_.begin(), number = begin + (*token_ == "-");
  if (number > begin) token_.next();
  const bool is_literal =
      number > begin ? token_.begin() == number && is_number(*token_)
                     : is_number(*token_) || (*token_).starts_with('\'') || token_.is("NULL");
  if (!is_literal) return {};
  const size_t end = token_.end();
  token_.next();
  return sql_.substr(begin, end - begin);
}

bool PlainStatement::take_value(const Written& column) {
  const bool is_any = holds_whole_numbers(column.kob_type) && !column.size;
  if (is_any && take_whole_number(column.kob_type)) return true;
  const std::string_view literal = take_literal();
  std::string held;
  if (literal.empty() || !takes_literal(literal, column, &held)) return false;
  if (held.empty()) return true;
  const size_t begin = literal.data() - sql_.data();
  wording_.sql.append(sql_.substr(copied_, begin - copied_)).append(held);
  copied_ = begin + literal.size();
  if (token_.begin() == copied_) wording_.sql += ' ';  // "SET day = '2021-01-31'WHERE"
  return true;
}

bool PlainStatement::take_rows() {
  take_table();
  const std::vector<const Written*> columns = take_columns();
  if (columns.empty() || !take("VALUES")) return false;
  do {
    if (!take('(')) return false;
    for (size_t i = 0; i < columns.size(); ++i)
      if (!take_value(*columns[i]) || !take(i + 1 < columns.size() ? ',' : ')')) return false;
  } while (take(','));
  return take_end();
}

bool PlainStatement::take_sets() {
  take_table();
  if (!take("SET")) return false;
  const std::vector<Written>& all = written_columns(s_, table_);
  do {
    const Written* column = take_column(all);
    if (!column || !take('=') || !take_value(*column)) return false;
  } while (take(','));
  return true;
}

// One that names no dates is as it is for SQLite, too. Another query or RETURNING may have dates
// by other names.
bool PlainStatement::take_condition() {
  if (!take("WHERE")) return take_end();
  const TablesInSql::Columns& dates = dates_of(s_, table_);
  // What is computed may be "numeric", a text or a CAST.
  constexpr std::string_view kArithmetic = "+-*/%|";
  bool is_behind_name = false;  // where a parenthesis has arguments
  // Where another column may have texts, as in "fee > paid".
  bool is_behind_order = false, is_between = false;
  Comparison comparison(sql_, table_, written_columns(s_, table_), &wording_.numbers);
  for (; token_; token_.next()) {
    const std::string_view word = *token_;
    if (!comparison.take(token_)) return false;
    if (kArithmetic.find(word[0]) != kArithmetic.npos || (word == "(" && is_behind_name))
      return false;
    constexpr std::string_view kBeforeLists[] = {"IN", "AND", "OR", "NOT", "BETWEEN"};
    is_behind_name = is_of_number(word[0]) &&
                     std::ranges::none_of(kBeforeLists, [&](auto one) { return token_.is(one); });
    const auto first = static_cast<unsigned char>(word[0]);
    const bool is_word = first >= 'A' || first == '"' || first == '\'';
    if (is_word && first != '\'' && is_behind_order) return false;
    is_between |= token_.is("BETWEEN");
    is_behind_order = first == '<' || first == '>' || (is_behind_order && first == '=') ||
                      token_.is("BETWEEN") ||
                      (token_.is("AND") && std::exchange(is_between, false));
    if (!is_word) continue;
    if (token_.is("SELECT") || token_.is("RETURNING") || token_.is("CASE") || names_date(word))
      return false;
    const auto is_it = [name = dates.empty() ? "" : unquoted(word)](const auto& date) {
      return is_same_word(date.name, name);
    };
    if (std::ranges::any_of(dates, is_it)) return false;
  }
  return comparison.is_clear();
}

}  // namespace

std::optional<Wording> word_plain_statement(Session& s, std::string_view sql) {
  return PlainStatement(s, sql).word();
}

}  // namespace kob::store
