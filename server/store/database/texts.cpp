#include "server/store/database/texts.h"

#include <algorithm>
#include <cstdint>
#include <limits>

#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "own/database/dialect.h"

namespace kob::store {

namespace {

// Names and most other texts are ASCII, which has the same numbers in both.
template <class To, class From>
bool take_ascii(std::basic_string_view<From> text, std::basic_string<To>* result) {
  std::make_unsigned_t<From> all = 0;
  for (const From c : text) all |= static_cast<std::make_unsigned_t<From>>(c);
  if (all < 0x80) result->assign(text.begin(), text.end());
  return all < 0x80;
}

}  // namespace

std::string to_utf8(std::u16string_view text) {
  if (std::string ascii; take_ascii(text, &ascii)) return ascii;
  std::string result(3 * text.size() + 1, '\0');
  int32_t length = 0;
  if (GXS_wstrtoUTF8(result.data(), static_cast<int32_t>(result.size()),
                     text.data() ? text.data() : u"", static_cast<int32_t>(text.size()), &length)) {
    return {};
  }
  result.resize(length);
  return result;
}

std::u16string from_utf8(std::string_view text) {
  if (std::u16string ascii; take_ascii(text, &ascii)) return ascii;
  std::u16string wide(text.size() + 1, u'\0');
  int32_t length = 0;
  GXS_wstrfromUTF8(wide.data(), static_cast<int32_t>(wide.size()), text.data(),
                   static_cast<int32_t>(text.size()), &length);
  wide.resize(static_cast<size_t>(length));
  return wide;
}

// --- Names --------------------------------------------------------------------------------------

std::string quoted(std::u16string_view name) {
  std::string result = "\"";
  for (const char c : to_utf8(name)) {
    if (c == '"') result += '"';
    result += c;
  }
  return result + '"';
}

bool is_word(std::u16string_view name) {
  constexpr size_t kMostTold = 128;  // of a longer name a client has only the beginning
  const bool is_number = !name.empty() && name[0] >= u'0' && name[0] <= u'9';
  return !is_number && name.size() < kMostTold && std::ranges::all_of(name, [](char16_t c) {
    return (c >= u'0' && c <= u'9') || (c >= u'a' && c <= u'z') ||
           (!kFoldsNames && c >= u'A' && c <= u'Z') || c == u'_' || c > 127;
  });
}

size_t last_unquoted(std::u16string_view text, char16_t unit) {
  const std::u16string copy(text);
  const WChar* found = GXS_dstrrchr(copy.c_str(), unit, u'"', u'"');
  return found ? found - copy.c_str() : text.npos;
}

bool is_same_word(std::u16string_view a, std::u16string_view b) {
  return a.size() == b.size() &&
         GXS_wstrcasecmp(std::u16string(a).c_str(), std::u16string(b).c_str()) == 0;
}

// Where SQL folds what has no quotes, it takes what has them to the letter.
bool is_same_name(std::u16string_view a, std::u16string_view b) {
  return kFoldsNames ? a == b : is_same_word(a, b);
}
bool is_same_quoted(std::string_view a, std::string_view b) {
  return kFoldsNames ? a == b : is_same_word(a, b);
}

namespace {

char folded(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
bool is_less(char a, char b) {
  return static_cast<unsigned char>(folded(a)) < static_cast<unsigned char>(folded(b));
}

}  // namespace

bool is_same_word(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, folded, folded);
}

bool comes_before(const std::string& a, const std::string& b) {
  return std::ranges::lexicographical_compare(a, b, is_less);
}

// `most_digits`: from so many before the point on there is an exponent.
template <std::floating_point Number>
static std::string digits_with(Number value, int most_digits) {
  char text[60];
  char* end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific).ptr;
  const char* const mark = std::find(text, end, 'e');
  int exponent = most_digits;  // "inf" and "nan" have none
  if (mark != end) std::from_chars(mark + (mark[1] == '+' ? 2 : 1), end, exponent);
  constexpr int kLeast = -4;
  if (exponent >= kLeast && exponent < most_digits)
    end = std::to_chars(text, text + sizeof text, value, std::chars_format::fixed).ptr;
  return std::string(text, end);
}
std::string digits_of(double value) {
  return digits_with(value, std::numeric_limits<double>::digits10);
}
std::string digits_of(float value) {
  return digits_with(value, std::numeric_limits<float>::digits10);
}

}  // namespace kob::store
