#include "own/tables/text_search.h"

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

std::string prepared(const SearchedColumn& column, const std::string& value) {
  return column.preparation.empty() ? value : column.preparation + "(" + value + ")";
}

// A text without words finds nothing. PostgreSQL plans before it knows the words: where it knows
// one that every row has, it takes the index for useless, and makes the words of all rows anew.
std::string query_for(const SearchedColumn& column, std::u16string_view text, bool may_go_on) {
  const std::string query =
      "phraseto_tsquery(" + column.language + ", " + prepared(column, as_value(text)) + ")";
  return "(SELECT " + (may_go_on ? "(nullif(" + query + "::text, '') || ':*')::tsquery" : query) +
         ")";
}

class Search {
 public:
  Search(std::u16string_view text, const std::vector<SearchedColumn>& columns,
         const std::string& row)
      : rest_(text), columns_(columns), row_(row) {
    next();
  }

  SearchCondition condition() {
    std::string sql = any_of();
    if (token_.kind != kEnd) fail();
    return mistake_.empty() ? SearchCondition{std::move(sql), {}} : SearchCondition{"", mistake_};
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
  std::string fail(std::u16string why = {}) {
    if (why.empty())
      why = token_.kind == kEnd ? u"the search ends too early"
                                : u"the search is not understood at \"" + token_.text + u"\"";
    if (mistake_.empty()) mistake_ = std::move(why);
    token_ = {};
    rest_ = {};
    return "false";
  }

  // From the operator that binds least to that which needs no word.
  std::string any_of() {
    std::string sql = all_of();
    while (takes(kWord, u"OR")) sql += " OR " + all_of();
    return "(" + sql + ")";
  }
  std::string all_of() {
    std::string sql = without();
    while (takes(kWord, u"AND")) sql += " AND " + without();
    return sql;
  }
  std::string without() {
    std::string sql = side_by_side();
    // Of an empty column nobody knows what words it has, but the row is not to go for it.
    while (takes(kWord, u"NOT")) sql += " AND " + side_by_side() + " IS NOT TRUE";
    return sql;
  }
  std::string side_by_side() {
    std::string sql = part();
    while (begins_part()) sql += " AND " + part();
    return "(" + sql + ")";
  }
  std::string part() {
    constexpr int kDeepest = 250;  // a search is no reason to run out of stack
    if (!begins_part() || depth_ == kDeepest) return fail();
    ++depth_;
    std::string sql;
    if (takes(kSign, u"(")) {
      sql = any_of();
      if (!takes(kSign, u")")) fail();
    } else {
      const std::u16string text = std::move(token_.text);
      const bool is_word = token_.kind == kWord;
      next();
      if (is_word && text == u"NEAR" && token_.text == u"(") {
        sql = fail(u"PostgreSQL knows no NEAR");
      } else if (takes(kSign, u":")) {
        const std::u16string before = std::exchange(column_, text);
        sql = part();
        column_ = before;
      } else {
        sql = found(text, takes(kSign, u"*"));
      }
    }
    --depth_;
    return sql;
  }
  std::string found(const std::u16string& text, bool may_go_on) {
    std::string sql;
    const bool is_there =
        std::ranges::find(columns_, column_, &SearchedColumn::name) != columns_.end();
    const auto is_meant = [&](const std::u16string& name) {
      return column_.empty() || (is_there ? name == column_ : is_same_word(name, column_));
    };
    for (const SearchedColumn& column : columns_)
      if (is_meant(column.name))
        sql += (sql.empty() ? "" : " OR ") + column.words(row_) + " @@ " +
               query_for(column, text, may_go_on);
    return sql.empty() ? fail(u"no such column: " + column_) : "(" + sql + ")";
  }

  std::u16string_view rest_;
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
