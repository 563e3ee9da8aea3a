#include "server/store/tables/search_text.h"

#include <algorithm>
#include <cstddef>

namespace kob::store {
namespace {

constexpr std::u16string_view kBlanks = u" \t\r\n\f\v";

bool is_letter(char16_t c) {
  return (c >= u'0' && c <= u'9') || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') ||
         c == u'_' || c >= 0x80;
}

// Up to the quote that isn't doubled, or to the end.
size_t end_of_text(std::u16string_view text, size_t at) {
  while ((at = text.find(u'"', at + 1)) != text.npos && text.substr(at + 1).starts_with(u'"')) ++at;
  return at == text.npos ? text.size() : at + 1;
}

class Search {
 public:
  Search(std::u16string_view text, std::u16string (*letters)(std::u16string_view))
      : rest_(text), letters_(letters) {
    while (!rest_.empty()) take_part();
  }

  std::u16string search;

 private:
  void take_part() {
    constexpr std::u16string_view kSigns = u" \t\r\n\f\v\"(){}:*+^,";
    const char16_t first = rest_[0];
    const bool is_text = first == u'"';
    if (!is_text && kSigns.find(first) != kSigns.npos) return take_sign(first);
    const size_t end =
        is_text ? end_of_text(rest_, 0) : std::min(rest_.find_first_of(kSigns), rest_.size());
    const std::u16string_view part = rest_.substr(0, end);
    rest_.remove_prefix(end);
    take_words(part, is_text);
  }

  void take_sign(char16_t sign) {
    depth_ += (sign == u'(') - (sign == u')');
    is_list_ = sign == u'{' || (is_list_ && sign != u'}');
    if (sign == u'(') words_ = is_called() ? search.npos : search.size();
    // It belongs to NEAR(), and to the text elsewhere.
    search += sign == u',' && depth_ <= 0 ? u' ' : sign;
    if (sign == u')' && words_ != search.npos)
      std::ranges::replace_if(
          search.begin() + static_cast<ptrdiff_t>(words_), search.end(),
          [](char16_t c) { return c == u'(' || c == u',' || c == u')'; }, u' ');
    if (sign == u')' || sign == u':') words_ = search.npos;
    rest_.remove_prefix(1);
  }
  // "NEAR(", "title: ("
  bool is_called() const {
    const std::u16string_view before =
        std::u16string_view(search).substr(0, search.find_last_not_of(kBlanks) + 1);
    return before.ends_with(u"NEAR") || before.ends_with(u':');
  }

  void take_words(std::u16string_view part, bool is_text) {
    for (const std::u16string_view word : {u"AND", u"OR", u"NOT"})
      if (part == word) words_ = search.npos;
    const bool names_column = is_list_ || is_before(rest_, u':');
    // "-title: bern", "- {title body}: bern"; and who writes "-bern" wants none of it.
    const bool leaves_out = part[0] == u'-' && (part.size() > 1 || leaves_out_column());
    if (names_column || leaves_out) {
      search += part;
    } else if (is_text || std::ranges::all_of(part, is_letter)) {
      search += written(part);
    } else if (std::ranges::any_of(part, is_letter)) {
      search += u'"' + written(part) + u'"';
    }
  }
  std::u16string written(std::u16string_view part) const {
    return letters_ ? letters_(part) : std::u16string(part);
  }

  static bool is_before(std::u16string_view rest, char16_t sign) {
    const size_t at = rest.find_first_not_of(kBlanks);
    return at != rest.npos && rest[at] == sign;
  }
  bool leaves_out_column() const {
    const size_t name = std::min(rest_.find_first_not_of(kBlanks), rest_.size()),
                 end = std::min(rest_.find_first_of(u" \t\r\n\f\v:", name), rest_.size());
    return is_before(rest_, u'{') || is_before(rest_.substr(end), u':');
  }

  std::u16string_view rest_;
  std::u16string (*const letters_)(std::u16string_view);
  int depth_ = 0;         // of parentheses
  bool is_list_ = false;  // of columns
  // Where parentheses begin that have nothing but words so far. They mean nothing, and FTS5 takes
  // none behind a word: "Halle (Saale)".
  size_t words_ = std::u16string::npos;
};

}  // namespace

std::u16string as_search(std::u16string_view text, std::u16string (*letters)(std::u16string_view)) {
  std::u16string search = Search(text, letters).search;
  // A search for nothing but signs is a mistake, and told as it was written.
  return search.find_first_not_of(kBlanks) == search.npos ? std::u16string(text) : search;
}

}  // namespace kob::store
