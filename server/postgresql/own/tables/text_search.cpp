#include "own/tables/text_search.h"

#include <algorithm>

#include "server/store/session/names.h"

namespace kob::store {
namespace {

bool is_letter(char16_t c) {
  return (c >= u'0' && c <= u'9') || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') ||
         c == u'_' || c >= 0x80;
}
bool is_blank(char16_t c) {
  return c == u' ' || (c >= u'\t' && c <= u'\r');
}

// There is something else between two words.
bool has_few_words(std::u16string_view search) {
  return std::ranges::count_if(search, [](char16_t c) { return !is_letter(c); }) <= 30;
}

std::string prepared(const SearchedColumn& column, const std::string& value) {
  return column.preparation.empty() ? value : column.preparation + "(" + value + ")";
}

// A text without words finds nothing. PostgreSQL plans before it knows the words: where it knows
// one that every row has, it takes the index for useless, and makes the words of all rows anew.
std::string asked(const std::string& query) {
  return "(SELECT " + query + ")";
}
std::string query_for(const SearchedColumn& column, std::u16string_view text, bool may_go_on) {
  const std::string query =
      "phraseto_tsquery(" + column.language + ", " + prepared(column, as_value(text)) + ")";
  return may_go_on ? "(nullif(" + query + "::text, '') || ':*')::tsquery" : query;
}

// For each column, of which a row needs to fit one.
using Queries = std::vector<std::vector<std::string>>;

void add(Queries& queries, const Queries& more) {
  for (size_t i = 0; i < queries.size(); ++i)
    queries[i].insert(queries[i].end(), more[i].begin(), more[i].end());
}

// To make the words of a row takes longer than all else, and each condition on the table makes them
// anew. So for a long search there are two at most, for which the index has the rows: what is found
// fits one of `first` and one of `last`. What these don't tell is asked of words that are made
// once. In a short one, as the title of a document, the index is asked for each word: any of them
// may be the one that few rows have.
struct Part {
  std::string sql;  // on these words
  Queries first, last;
  int num_conditions = 1;  // that tell all: `first`, `last` and, from three on, `sql`

  void needs(Part other) {
    sql += " AND " + other.sql;
    last = std::move(other.last);
    num_conditions += other.num_conditions;
  }
  void goes_without(const Part& other) {
    // Of an empty column nobody knows what words it has, but the row is not to go for it.
    sql += " AND " + other.sql + " IS NOT TRUE";
    num_conditions = 3;
  }
  void may_be(const Part& other) {
    sql += " OR " + other.sql;
    add(first, other.first);
    add(last, other.last);
    if (num_conditions > 1 || other.num_conditions > 1) num_conditions = 3;
  }
  Part in_parentheses() && {
    sql = "(" + sql + ")";
    return std::move(*this);
  }
};

class Search {
 public:
  Search(std::u16string_view text, const std::vector<SearchedColumn>& columns,
         const std::string& row)
      : rest_(text), is_short_(has_few_words(text)), columns_(columns), row_(row) {
    next();
  }

  SearchCondition condition() {
    const Part all = any_of();
    if (token_.kind != kEnd) fail();
    if (!mistake_.empty()) return {"", mistake_};
    if (is_short_) return {all.sql, {}};
    std::string sql = fits_one_of(all.first);
    if (all.num_conditions > 1 && all.last != all.first) sql += " AND " + fits_one_of(all.last);
    if (all.num_conditions > 2) sql += " AND " + fits(all.sql);
    return {"(" + sql + ")", {}};
  }

 private:
  enum Kind { kWord, kText, kSign, kEnd };
  struct Token {
    Kind kind = kEnd;
    std::u16string text;
  };

  void next() {
    while (!rest_.empty() && is_blank(rest_.front())) rest_.remove_prefix(1);
    token_ = {};
    if (rest_.empty()) return;
    size_t end = 0;
    if (rest_.front() == u'"') {
      token_.kind = kText;
      // A quote that is doubled belongs to the text.
      bool is_open = true;
      for (end = 1; is_open && end < rest_.size(); ++end) {
        if (rest_[end] == u'"' && (end + 1 == rest_.size() || rest_[end + 1] != u'"'))
          is_open = false;
        else
          token_.text += rest_[end += rest_[end] == u'"'];
      }
      if (is_open) token_ = {kSign, u"\""};  // which begins nothing
    } else {
      while (end < rest_.size() && is_letter(rest_[end])) ++end;
      token_.kind = end ? kWord : kSign;
      end += end == 0;
      token_.text = rest_.substr(0, end);
    }
    rest_.remove_prefix(end);
  }
  bool takes(Kind kind, std::u16string_view text) {
    const bool is_it = token_.kind == kind && token_.text == text;
    if (is_it) next();
    return is_it;
  }
  bool is_operator() const {
    return token_.kind == kWord &&
           (token_.text == u"AND" || token_.text == u"OR" || token_.text == u"NOT");
  }
  bool begins_part() const {
    return token_.kind == kSign ? token_.text == u"(" : token_.kind != kEnd && !is_operator();
  }
  Part fail(std::u16string why = {}) {
    if (why.empty())
      why = token_.kind == kEnd ? u"the search ends too early"
                                : u"the search is not understood at \"" + token_.text + u"\"";
    if (mistake_.empty()) mistake_ = std::move(why);
    token_ = {};
    rest_ = {};
    return {"false", Queries(columns_.size()), Queries(columns_.size())};
  }

  // From the operator that binds least to that which needs no word.
  Part any_of() {
    Part all = all_of();
    while (takes(kWord, u"OR")) all.may_be(all_of());
    return std::move(all).in_parentheses();
  }
  Part all_of() {
    Part all = without();
    while (takes(kWord, u"AND")) all.needs(without());
    return all;
  }
  Part without() {
    Part all = side_by_side();
    while (takes(kWord, u"NOT")) all.goes_without(side_by_side());
    return all;
  }
  Part side_by_side() {
    Part all = part();
    while (begins_part()) all.needs(part());
    return std::move(all).in_parentheses();
  }
  Part part() {
    constexpr int kDeepest = 250;  // a search is no reason to run out of stack
    if (!begins_part() || depth_ == kDeepest) return fail();
    ++depth_;
    Part all;
    if (takes(kSign, u"(")) {
      all = any_of();
      if (!takes(kSign, u")")) fail();
    } else {
      const std::u16string text = std::move(token_.text);
      const bool is_word = token_.kind == kWord;
      next();
      if (is_word && text == u"NEAR" && token_.text == u"(") {
        all = fail(u"PostgreSQL knows no NEAR");
      } else if (takes(kSign, u":")) {
        const std::u16string before = std::exchange(column_, text);
        all = part();
        column_ = before;
      } else {
        all = found(text, takes(kSign, u"*"));
      }
    }
    --depth_;
    return all;
  }
  Part found(const std::u16string& text, bool may_go_on) {
    std::string sql;
    const bool is_there =
        std::ranges::find(columns_, column_, &SearchedColumn::name) != columns_.end();
    const auto is_meant = [&](const std::u16string& name) {
      return column_.empty() || (is_there ? name == column_ : is_same_word(name, column_));
    };
    Queries queries(columns_.size());
    for (size_t i = 0; i < columns_.size(); ++i) {
      if (!is_meant(columns_[i].name)) continue;
      queries[i] = {query_for(columns_[i], text, may_go_on)};
      sql += (sql.empty() ? "" : " OR ") + (is_short_ ? columns_[i].words(row_) : made_once(i)) +
             " @@ " + asked(queries[i][0]);
    }
    return sql.empty() ? fail(u"no such column: " + column_)
                       : Part{"(" + sql + ")", queries, queries};
  }

  std::string fits_one_of(const Queries& queries) const {
    std::string sql;
    for (size_t i = 0; i < queries.size(); ++i) {
      if (queries[i].empty()) continue;
      std::string list;
      for (const std::string& query : queries[i]) add_to(list, query);
      sql += (sql.empty() ? "" : " OR ") + columns_[i].words(row_) + " @@ " +
             (queries[i].size() == 1 ? asked(list)
                                     : "ANY (" + asked("ARRAY[" + list + "]") + "::tsquery[])");
    }
    return "(" + sql + ")";
  }
  std::string fits(const std::string& condition) const {
    std::string words;
    for (size_t i = 0; i < columns_.size(); ++i)
      add_to(words, columns_[i].words(row_) + " AS " + made_once(i));
    return "(SELECT " + condition + " FROM (SELECT " + words + " OFFSET 0) AS words)";
  }
  static std::string made_once(size_t column) { return "words" + std::to_string(column); }

  std::u16string_view rest_;
  const bool is_short_;
  const std::vector<SearchedColumn>& columns_;
  const std::string& row_;
  Token token_;
  std::u16string column_, mistake_;  // the column that is asked for, if only one is
  int depth_ = 0;
};

}  // namespace

std::string SearchedColumn::words(const std::string& row) const {
  return "to_tsvector(" + language + ", " + prepared(*this, row + quoted(name)) + ")";
}

SearchCondition search_condition(std::u16string_view search,
                                 const std::vector<SearchedColumn>& columns,
                                 const std::string& row) {
  return Search(search, columns, row).condition();
}

}  // namespace kob::store
