/*
 * Goes through an XML document once, from front to back, and lists its tags with the type that
 * fits all their texts. read() takes part after part from the front of rest_ until nothing is left
 * or is_right_ turns false. A tag that begins goes onto open_ and gathers its text there; when it
 * ends, close_tag() finds the type of that text and joins it with what tags_ knows from earlier
 * tags of the same name.
 */
#include "server/store/database/document_tags.h"

#include <algorithm>
#include <charconv>
#include <unordered_map>

#include "server/store/database/moments.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

constexpr std::string_view kBlanks = " \t\r\n";

bool is_figure(char c) {
  return c >= '0' && c <= '9';
}
bool has_only_blanks(std::string_view text) {
  return text.find_first_not_of(kBlanks) == text.npos;
}

// "2024-01-31", and what may come behind it.
bool begins_with_day(std::string_view text) {
  constexpr std::string_view kForm = "0000-00-00";
  return text.size() >= kForm.size() &&
         std::ranges::equal(text.substr(0, kForm.size()), kForm, [](char c, char form) {
           return form == '0' ? is_figure(c) : c == form;
         });
}

// Numbers are tried before dates: "2024" is a number, while in "2024-01-31" from_chars stops at
// the first hyphen and the text goes on to be tried as a day.
TagType type_of_text(std::string_view text) {
  if (has_only_blanks(text)) return TagType::kNone;
  text.remove_prefix(text.find_first_not_of(kBlanks));
  text = text.substr(0, text.find_last_not_of(kBlanks) + 1);
  double number = 0;
  const char* const end = text.data() + text.size();
  // "inf" and "nan" are words here.
  const bool is_number = is_figure(text.back()) || text.back() == '.';
  // Only the place where reading stopped counts, not the error code, so "1e400" is a number
  // although no double can hold it.
  if (is_number && std::from_chars(text.data(), end, number).ptr == end) return TagType::kNumber;
  constexpr size_t kDay = 10, kLongest = 64;
  GX_DBTIMESTAMPTZINFO moment{};
  // The cheap checks stand first, so that long texts are not converted for nothing.
  if (text.size() > kLongest || !begins_with_day(text) || read_moment(from_utf8(text), &moment))
    return TagType::kText;
  return text.size() == kDay ? TagType::kDay : TagType::kMoment;
}

// Reads a document from its beginning to its end, once. A mistake ends it.
class DocumentReader {
 public:
  explicit DocumentReader(std::string_view document) : rest_(document) {}

  std::optional<std::vector<DocumentTag>> read() {
    while (is_right_ && !rest_.empty()) read_part();
    // Its last tag must have ended, and one there must have been.
    if (!is_right_ || !open_.empty() || tags_.empty()) return std::nullopt;
    // The list is moved out, so a reader serves for one call.
    return std::move(tags_);
  }

 private:
  struct Open {
    std::string_view name;
    // An index, because tags_ may move its elements when it grows.
    size_t tag;        // in `tags_`
    std::string text;  // of its own, without that of the tags within
  };

  void read_part() {
    if (const size_t length = std::min(rest_.find('<'), rest_.size())) return take_text(length);
    // Comments and raw texts must be tried before "<!", which they begin with, too.
    if (skip("<!--", "-->") || skip("<?", "?>")) return;
    if (rest_.starts_with("<![CDATA[")) return take_raw_text();
    if (rest_.starts_with("<!")) return skip_declaration();
    if (rest_.starts_with("</")) return end_tag();
    begin_tag();
  }

  // True says only that the text began so; whether the end was found is in is_right_. The search
  // starts behind the beginning, so "<!-->" is no whole comment, and a quote doesn't end itself.
  bool skip(std::string_view begin, std::string_view end) {
    if (!rest_.starts_with(begin)) return false;
    const size_t found = rest_.find(end, begin.size());
    is_right_ = found != rest_.npos;
    if (is_right_) rest_.remove_prefix(found + end.size());
    return true;
  }

  void take_text(size_t length) {
    const std::string_view text = rest_.substr(0, length);
    if (open_.empty())
      is_right_ = has_only_blanks(text);
    else
      open_.back().text += text;
    rest_.remove_prefix(length);
  }
  void take_raw_text() {
    constexpr size_t kBegin = 9, kEnd = 3;
    const std::string_view all = rest_;
    if (!skip("<![CDATA[", "]]>") || !is_right_) return;
    is_right_ = !open_.empty();
    // What skip() took, without its signs: for "<![CDATA[ab]]>" that is 14 - 9 - 3 = 2 characters.
    if (is_right_)
      open_.back().text += all.substr(kBegin, all.size() - rest_.size() - kBegin - kEnd);
  }

  // What the document says of its own form. Brackets in quotes and comments are none.
  void skip_declaration() {
    is_right_ = rest_.starts_with("<!DOCTYPE") && tags_.empty();
    // The first "<" is that of DOCTYPE itself and makes the depth 1. An "<!ELEMENT ...>" within
    // goes to 2 and back, and the last ">" reaches 0.
    for (int depth = 0; is_right_;) {
      const size_t sign = rest_.find_first_of("<>\"'");
      if (sign == rest_.npos) break;
      rest_.remove_prefix(sign);
      if (skip("<!--", "-->") || skip("<?", "?>") || skip("\"", "\"") || skip("'", "'")) continue;
      depth += rest_.front() == '<' ? 1 : -1;
      rest_.remove_prefix(1);
      if (depth == 0) return;
    }
    is_right_ = false;
  }

  // Sets is_right_ anew, whatever it was, so it may be called only while that is still true.
  std::string_view take_name() {
    const std::string_view name = rest_.substr(0, rest_.find_first_of(" \t\r\n/>=<\"'&"));
    rest_.remove_prefix(name.size());
    is_right_ =
        !name.empty() && !is_figure(name.front()) && name.front() != '-' && name.front() != '.';
    return name;
  }
  bool take(std::string_view text) {
    const bool is_there = rest_.starts_with(text);
    if (is_there) rest_.remove_prefix(text.size());
    return is_there;
  }
  bool take_blanks() {
    const size_t length = std::min(rest_.find_first_not_of(kBlanks), rest_.size());
    rest_.remove_prefix(length);
    return length > 0;
  }
  // name="value"
  void take_attribute() {
    take_name();
    take_blanks();
    is_right_ = is_right_ && take("=");
    take_blanks();
    const std::string_view quote = rest_.substr(0, 1), value = rest_;
    // The second look at is_right_ is needed, since skip() returns true for a value without an
    // end, too.
    is_right_ = is_right_ && (quote == "\"" || quote == "'") && skip(quote, quote) && is_right_;
    if (is_right_) is_right_ = value.substr(0, value.size() - rest_.size()).find('<') == value.npos;
  }

  void begin_tag() {
    rest_.remove_prefix(1);
    const std::string_view name = take_name();
    is_right_ = is_right_ && (!open_.empty() || tags_.empty());  // one tag has all others within
    if (!is_right_) return;
    const auto [known, is_new] = places_.try_emplace(name, tags_.size());
    if (is_new) tags_.push_back({std::string(name), TagType::kNone});
    open_.push_back({name, known->second, {}});
    while (is_right_) {
      const bool has_blank = take_blanks();
      if (take("/>")) return close_tag();
      if (take(">")) return;
      // A blank must stand before each attribute: a="1"b="2" is a mistake.
      is_right_ = has_blank;
      if (is_right_) take_attribute();
    }
  }
  void end_tag() {
    rest_.remove_prefix(2);
    const std::string_view name = take_name();
    take_blanks();
    is_right_ = is_right_ && take(">") && !open_.empty() && open_.back().name == name;
    if (is_right_) close_tag();
  }
  // Tags without text change nothing, and two different types make a text: after "1", an empty tag
  // and "2024-01-31" the type goes from kNumber over kNumber to kText. A day and a moment together
  // are a text as well.
  void close_tag() {
    TagType& known = tags_[open_.back().tag].type;
    const TagType type = type_of_text(open_.back().text);
    if (known == TagType::kNone)
      known = type;
    else if (type != TagType::kNone && type != known)
      known = TagType::kText;
    open_.pop_back();
  }

  std::string_view rest_;
  bool is_right_ = true;
  std::vector<Open> open_;
  std::vector<DocumentTag> tags_;
  // The keys point into the document, not into the names in tags_, which may move as that grows.
  std::unordered_map<std::string_view, size_t> places_;
};

}  // namespace

std::optional<std::vector<DocumentTag>> tags_of_document(std::string_view document) {
  return DocumentReader(document).read();
}

}  // namespace kob::store
