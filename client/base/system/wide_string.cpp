/*
 * Implements the C functions for wide text and the case-blind searches of kob on top of ICU. Plain
 * functions go straight to ICU; the GXS_wa_ ones first widen their 8-bit argument through
 * WideArgument. Case-blind search compares texts in upper case by way of Uppercased, which leads a
 * match back to its place in the source, while case-blind comparison folds case. The two differ:
 * folding makes a sharp s equal to "ss", the search does not. Searches and mappings without a
 * locale argument share `case_locale`; comparisons don't use it.
 */
#include "client/base/system/wide_string.h"

#include <unicode/normalizer2.h>
#include <unicode/uclean.h>
#include <unicode/uloc.h>
#include <unicode/ustdio.h>
#include <unicode/ustring.h>

#include <cstdio>
#include <memory>
#include <vector>

#include "client/base/system/codepage.h"
#include "client/base/system/format.h"

namespace {

using kob::Text;
using kob::TextView;
using kob::view;

constexpr WChar kSharpS = u'\u00DF';
// Answered by WideArgument and GXS_wstrcaserep() when memory runs out; the mappings in place
// answer GXE_OUT_OF_SERVER_MEMORY.
constexpr int32_t kNoMemory = -999;

// The locale of all case mapping; null is that of the process.
const char* case_locale = nullptr;

// The searches take const text but, like strstr(), return a pointer into it that is not const.
WChar* unconst(const WChar* text) {
  return const_cast<WChar*>(text);
}

// The copy comes from malloc(), so whoever gets it releases it with free(). Null when there is no
// memory; nothing is thrown.
WChar* duplicate(TextView text) {
  auto* copy = static_cast<WChar*>(std::malloc((text.size() + 1) * sizeof(WChar)));
  if (!copy) return nullptr;
  text.copy(copy, text.size());
  copy[text.size()] = 0;
  return copy;
}

using CaseMapper = int32_t(UChar*, int32_t, const UChar*, int32_t, const char*, UErrorCode*);

// A mapping can make text longer, so the first try has 16 units to spare. If they are not enough,
// ICU tells the length it needs and the second try has just that. No terminator fits then, which
// ICU reports as a warning, not an error. After any other error nothing is appended.
void append_mapped(Text& output, TextView text, const char* locale, CaseMapper* map,
                   UErrorCode* error) {
  const size_t start = output.size();
  size_t room = text.size() + 16;
  for (int attempt = 0; attempt < 2; ++attempt) {
    output.resize(start + room);
    *error = U_ZERO_ERROR;
    const int32_t length = map(output.data() + start, static_cast<int32_t>(room), text.data(),
                               static_cast<int32_t>(text.size()), locale, error);
    if (*error != U_BUFFER_OVERFLOW_ERROR) {
      output.resize(start + (U_SUCCESS(*error) ? length : 0));
      return;
    }
    room = length;
  }
}

// Upper case, but for the sharp s: "Straße" must not turn into "STRASSE", another name.
Text upper_keeping_sharp_s(TextView text, const char* locale, UErrorCode* error) {
  Text result;
  *error = U_ZERO_ERROR;
  while (true) {
    // Takes the text apart at each sharp s and maps the runs between: of "Straße" it maps "Stra",
    // copies the sharp s and maps "e", which gives "STRAßE".
    const size_t run = std::min(text.find(kSharpS), text.size());
    if (run > 0) append_mapped(result, text.substr(0, run), locale, u_strToUpper, error);
    if (U_FAILURE(*error) || run == text.size()) return result;
    result.push_back(kSharpS);
    text.remove_prefix(run + 1);
  }
}

// Puts the result of a case mapping over its source. What does not fit is cut, and told.
int32_t replace_mapped(WChar* text, int32_t capacity, const Text& mapped, UErrorCode error,
                       int32_t* needed, const char* message) {
  if (U_FAILURE(error)) {
    std::fprintf(stderr, message, u_errorName(error));
    return GXE_CODEPAGE_CONVERSION;
  }
  // Set also when the text is cut, so that the caller can come again with enough room. The
  // terminator is not counted.
  if (needed) *needed = static_cast<int32_t>(mapped.size());
  if (capacity <= 0) return mapped.empty() ? GXE_SUCCESS : GXE_BUFFER_TOO_SMALL;
  const bool fits = mapped.size() <= static_cast<size_t>(capacity);
  // A text that fills the capacity exactly has its terminator behind it, where the source had its
  // own or the text grew into the last unit; it is written only where the source proves that there
  // is room.
  const size_t old_length = view(text).size();
  // A text that is cut gives up one more unit for the terminator: five units into a capacity of 4
  // leave three. The old length is measured before the copy, which may overwrite the source's
  // terminator.
  const size_t kept = fits ? mapped.size() : capacity - 1;
  mapped.copy(text, kept);
  if (kept < static_cast<size_t>(capacity) || kept <= old_length) text[kept] = 0;
  return fits ? GXE_SUCCESS : GXE_BUFFER_TOO_SMALL;
}

// Maps into a text of its own, as the result may be longer than the source. `message` is a pattern
// with one %s, for the name of ICU's error.
int32_t lower_in_place(WChar* text, int32_t capacity, const char* locale, int32_t* needed,
                       const char* message) try {
  Text mapped;
  UErrorCode error = U_ZERO_ERROR;
  append_mapped(mapped, view(text), locale, u_strToLower, &error);
  return replace_mapped(text, capacity, mapped, error, needed, message);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_SERVER_MEMORY;
}

int32_t upper_in_place(WChar* text, int32_t capacity, const char* locale, int32_t* needed,
                       const char* message) try {
  UErrorCode error = U_ZERO_ERROR;
  const Text mapped = upper_keeping_sharp_s(view(text), locale, &error);
  return replace_mapped(text, capacity, mapped, error, needed, message);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_SERVER_MEMORY;
}

// Text in upper case that remembers where each unit came from: a letter may become several (U+FB01
// turns into FI), and a match must begin and end where a letter does.
class Uppercased {
 public:
  // `sources_` runs beside `units_`, with one entry more for the end. The first unit of what a
  // letter became holds the letter's offset, the others hold kInside. For U+FB01 alone the units
  // are F and I, and the entries 0, kInside and 1.
  explicit Uppercased(TextView text) {
    units_.reserve(text.size());
    sources_.reserve(text.size() + 1);
    size_t i = 0;
    while (i < text.size()) {
      const size_t start = i;
      UChar32 point;
      U16_NEXT(text.data(), i, text.size(), point);
      // ASCII is mapped here without ICU, except for the i: in a Turkish locale, for one, it gets
      // a dotted capital.
      if (point < 0x80 && point != 'i') {
        units_.push_back(static_cast<WChar>(point >= 'a' && point <= 'z' ? point - 32 : point));
      } else if (point == kSharpS) {
        units_.push_back(kSharpS);
      } else {
        UErrorCode error = U_ZERO_ERROR;
        append_mapped(units_, text.substr(start, i - start), case_locale, u_strToUpper, &error);
      }
      // True only if the letter gave at least one unit; after an error `units_` has not grown.
      if (units_.size() > sources_.size()) sources_.push_back(start);
      sources_.resize(units_.size(), kInside);
    }
    sources_.push_back(text.size());
  }

  const Text& units() const { return units_; }

  // The stretch of the source that `length` units from `offset` stand for, if they are whole
  // letters.
  std::optional<kob::Found> source(size_t offset, size_t length) const {
    // Looking for "F" in U+FB01 fails here, since the end lies inside the letter; "FI" gives
    // offset 0 and length 1.
    const size_t from = sources_[offset], to = sources_[offset + length];
    if (from == kInside || to == kInside) return std::nullopt;
    return kob::Found{from, to - from};
  }

 private:
  static constexpr size_t kInside = SIZE_MAX;  // a unit in the middle of what one letter became
  Text units_;
  std::vector<size_t> sources_;
};

std::optional<kob::Found> find_first(const Uppercased& text, const Text& part) {
  for (size_t at = text.units().find(part); at != Text::npos;
       at = text.units().find(part, at + 1)) {
    if (auto found = text.source(at, part.size())) return found;
  }
  return std::nullopt;
}

std::optional<kob::Found> find_last(const Uppercased& text, const Text& part) {
  for (size_t at = text.units().rfind(part); at != Text::npos;
       at = text.units().rfind(part, at - 1)) {
    if (auto found = text.source(at, part.size())) return found;
    // Going on from at - 1 would wrap round to npos and start again from the end.
    if (at == 0) break;
  }
  return std::nullopt;
}

// NFKC case folding also levels compatibility forms: a fullwidth A equals a plain a. The second
// try has the length that ICU asked for. False when ICU fails.
bool fold(TextView text, Text* folded) {
  UErrorCode error = U_ZERO_ERROR;
  const UNormalizer2* normalizer = unorm2_getNFKCCasefoldInstance(&error);
  if (U_FAILURE(error)) return false;
  size_t room = text.size() + 16;
  for (int attempt = 0; attempt < 2; ++attempt) {
    folded->resize(room);
    error = U_ZERO_ERROR;
    const int32_t length =
        unorm2_normalize(normalizer, text.data(), static_cast<int32_t>(text.size()), folded->data(),
                         static_cast<int32_t>(room), &error);
    if (error != U_BUFFER_OVERFLOW_ERROR) {
      folded->resize(U_SUCCESS(error) ? length : 0);
      return U_SUCCESS(error);
    }
    room = length;
  }
  return false;
}

// The narrow argument of a GXS_wa_ function, widened. Most are short words of the code itself, so
// they get an area on the stack.
class WideArgument {
 public:
  // `limit` bounds how far the text is read. `invariant` widens byte for unit, without a
  // conversion that could fail; else the text goes through GXS_cpgcnv_toWChars().
  WideArgument(const char* text, int32_t invariant, size_t limit = SIZE_MAX) {
    const size_t length = strnlen(text, limit);
    // The area holds 150 units and a terminator. Longer text goes to the heap, and want of memory
    // is left in `status_` instead of being thrown.
    if (length >= std::size(area_)) {
      heap_.reset(new (std::nothrow) WChar[length + 1]);
      if (!heap_) {
        status_ = kNoMemory;
        return;
      }
      units_ = heap_.get();
    }
    if (invariant) {
      for (size_t i = 0; i < length; ++i) units_[i] = static_cast<unsigned char>(text[i]);
      units_[length] = 0;
      return;
    }
    int32_t produced = 0;
    status_ = GXS_cpgcnv_toWChars(nullptr, units_, static_cast<int32_t>(length), text,
                                  static_cast<int32_t>(length), &produced);
    // Terminated also after a failure, as an empty text; callers ask for status() first.
    units_[status_ ? 0 : produced] = 0;
  }

  const WChar* get() const { return units_; }
  int32_t status() const { return status_; }
  // What a compare gives when there is nothing to compare with.
  int32_t compare_failure() const { return status_ == kNoMemory ? -1 : status_; }

 private:
  WChar area_[151];
  std::unique_ptr<WChar[]> heap_;
  WChar* units_ = area_;
  int32_t status_ = 0;
};

// A null text, a null part and a part that can't be widened all count as not found. The result
// points into `text`, so it outlives the widened copy.
template <class Search>
WChar* search_narrow(const WChar* text, const char* part, int32_t invariant, Search&& search) {
  if (!text || !part) return nullptr;
  const WideArgument wide(part, invariant);
  return wide.status() ? nullptr : search(text, wide.get());
}

// Reads a sign, if there is one, and the digits after it, and stops at the first other unit.
// Blanks in front are not skipped, so " 7" gives 0. As 32 bits, "4294967297" wraps to 1.
template <class Number>
Number to_number(const WChar* text) {
  // Unsigned: a number that is too long wraps instead of being undefined.
  std::make_unsigned_t<Number> value = 0;
  if (!text) return 0;
  const bool negative = *text == '-';
  if (*text == '-' || *text == '+') ++text;
  for (; *text >= '0' && *text <= '9'; ++text) value = value * 10 + (*text - '0');
  return static_cast<Number>(negative ? 0 - value : value);
}

// `to` must have room for the whole text and a terminator; the length returned leaves out the
// latter.
int32_t write_formatted(WChar* to, const Text& text) {
  text.copy(to, text.size());
  to[text.size()] = 0;
  return static_cast<int32_t>(text.size());
}

}  // namespace

int32_t GXS_wstrlen(const WChar* text) {
  return u_strlen(text);
}
WChar* GXS_wstrcpy(WChar* to, const WChar* from) {
  return u_strcpy(to, from);
}
// Like strncpy(), writes no terminator when `from` has `n` units or more; unlike it, does not fill
// the rest with zeros.
WChar* GXS_wstrncpy(WChar* to, const WChar* from, int32_t n) {
  return u_strncpy(to, from, n);
}
WChar* GXS_wstrcat(WChar* to, const WChar* from) {
  return u_strcat(to, from);
}
WChar* GXS_wstrncat(WChar* to, const WChar* from, int32_t n) {
  return u_strncat(to, from, n);
}
int32_t GXS_wstrcmp(const WChar* a, const WChar* b) {
  return u_strcmp(a, b);
}
int32_t GXS_wstrncmp(const WChar* a, const WChar* b, int32_t n) {
  return u_strncmp(a, b, n);
}
// Full case folding, whatever the locale: a sharp s equals "ss".
int32_t GXS_wstrcasecmp(const WChar* a, const WChar* b) {
  return u_strcasecmp(a, b, U_FOLD_CASE_DEFAULT);
}
int32_t GXS_wstrncasecmp(const WChar* a, const WChar* b, int32_t n) {
  return u_strncasecmp(a, b, n, U_FOLD_CASE_DEFAULT);
}
WChar* GXS_wstrchr(const WChar* text, WChar unit) {
  return u_strchr(text, unit);
}
WChar* GXS_wstrrchr(const WChar* text, WChar unit) {
  return text ? u_strrchr(text, unit) : nullptr;
}
WChar* GXS_wstrstr(const WChar* text, const WChar* part) {
  return u_strstr(text, part);
}
WChar* GXS_wstrrstr(const WChar* text, const WChar* part) {
  return u_strrstr(text, part);
}
int32_t GXS_wstrcspn(const WChar* text, const WChar* set) {
  return u_strcspn(text, set);
}
// Counts code points, so a surrogate pair is one. A length of -1 means up to the terminator.
int32_t GXS_wstrcount(const WChar* text, int32_t length) {
  return u_countChar32(text, length);
}
WChar* GXS_wstrtok(WChar* text, const WChar* delimiters, WChar** state) {
  return u_strtok_r(text, delimiters, state);
}
WChar* GXS_wmemcpy(WChar* to, const WChar* from, int32_t n) {
  return u_memcpy(to, from, n);
}
WChar* GXS_wmemset(WChar* to, WChar unit, int32_t n) {
  return u_memset(to, unit, n);
}
WChar* GXS_wstrdup(const WChar* text) {
  return text ? duplicate(text) : nullptr;
}

WChar* GXS_wstr_remove_trailing_blank(WChar* text) {
  if (!text) return text;
  // The first unit stays even if it is a blank: three blanks become one, not none.
  size_t length = view(text).size();
  while (length > 1 && text[length - 1] == u' ') text[--length] = 0;
  return text;
}

void GXS_wstr_from_storage(WChar*, int32_t) {}
void GXS_wstr_to_storage(WChar*, int32_t) {}
void GXS_wstr_cleanup(void) {
  u_cleanup();
}
const char* GXS_icu_getDefaultLocaleID(void) {
  return uloc_getDefault();
}

WChar* GXS_wstrcasestr(const WChar* text, const WChar* part) try {
  if (!text || !part) return nullptr;
  const auto found = kob::find_ignoring_case(text, part);
  return found ? unconst(text) + found->offset : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}

WChar* GXS_wstrrcasestr(const WChar* text, const WChar* part) try {
  if (!text || !part) return nullptr;
  const auto found = find_last(Uppercased(text), Uppercased(part).units());
  return found ? unconst(text) + found->offset : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}

// A negative length means up to the terminator. When the NFKC folding fails, for want of memory or
// by an error of ICU, plain case folding decides, which keeps compatibility forms apart.
int32_t GXS_wstrfoldcasecmp(const WChar* a, int32_t a_length, const WChar* b, int32_t b_length) {
  const TextView first = a_length < 0 ? view(a) : TextView(a, a_length);
  const TextView second = b_length < 0 ? view(b) : TextView(b, b_length);
  try {
    Text folded_first, folded_second;
    if (fold(first, &folded_first) && fold(second, &folded_second)) {
      return folded_first.compare(folded_second);
    }
  } catch (const std::bad_alloc&) {
  }
  UErrorCode error = U_ZERO_ERROR;
  return u_strCaseCompare(first.data(), static_cast<int32_t>(first.size()), second.data(),
                          static_cast<int32_t>(second.size()), U_FOLD_CASE_DEFAULT, &error);
}

WChar* GXS_wstrrep(const WChar* text, const WChar* part, const WChar* replacement) try {
  if (!text || !part || !replacement) return nullptr;
  // Replaces the first occurrence only, and compares exact units. Null means not found as well as
  // no memory; the copy is the caller's to free().
  const size_t at = TextView(text).find(part);
  if (at == TextView::npos) return nullptr;
  return duplicate(Text(text).replace(at, TextView(part).size(), replacement));
} catch (const std::bad_alloc&) {
  return nullptr;
}

int32_t GXS_wstrcaserep(const WChar* text, const WChar* part, const WChar* replacement,
                        WChar** result) try {
  if (!text || !part || !replacement || !result) return GXE_NULL_POINTER;
  Text replaced;
  TextView rest(text);
  // An empty part would be found at offset 0 with length 0 forever.
  if (*part) {
    while (const auto found = kob::find_ignoring_case(rest, part)) {
      replaced.append(rest.substr(0, found->offset)).append(replacement);
      // Goes on behind the match in the source, so a replacement that contains the part is not
      // searched again.
      rest.remove_prefix(found->offset + found->length);
    }
  }
  replaced.append(rest);
  WChar* copy = duplicate(replaced);
  if (!copy) return kNoMemory;
  *result = copy;
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t GXS_wtoi(const WChar* text) {
  return to_number<int32_t>(text);
}
int64_t GXS_wtol(const WChar* text) {
  return to_number<int64_t>(text);
}

// `value` is set whatever the answer: "A" in base 10 gives the value 10 but answers 0, and "g"
// gives -1.
int32_t GXS_WCharIsDigit(WChar unit, int32_t base, int32_t* value) {
  int32_t digit = -1;
  if (unit >= '0' && unit <= '9') digit = unit - '0';
  if (unit >= 'A' && unit <= 'F') digit = unit - 'A' + 10;
  if (unit >= 'a' && unit <= 'f') digit = unit - 'a' + 10;
  *value = digit;
  return digit >= 0 && digit < base;
}

int32_t GXS_wtolower(WChar* text, int32_t capacity, int32_t* needed) {
  return lower_in_place(text, capacity, case_locale, needed,
                        "GXS_wstrTolower conversion error %s\n");
}
int32_t GXS_wtoupper(WChar* text, int32_t capacity, int32_t* needed) {
  return upper_in_place(text, capacity, case_locale, needed, "GXS_wtoupper conversion error %s\n");
}
int32_t GXS_internal_wtolower(WChar* text, int32_t capacity, const char* locale, int32_t* needed) {
  return lower_in_place(text, capacity, locale, needed,
                        "GXS_internal_wtolower conversion error %s\n");
}
int32_t GXS_internal_wtoupper(WChar* text, int32_t capacity, const char* locale, int32_t* needed) {
  return upper_in_place(text, capacity, locale, needed,
                        "GXS_internal_wtoupper conversion error %s\n");
}

// 1 fixes the rules of en_US_POSIX; any other value goes back to the locale of the process, where
// an i may get a dotted capital. The choice holds for all threads. GXS_internal_wtolower() and
// GXS_internal_wtoupper() go by their own argument instead.
int32_t GXS_set_caseoption(int32_t option) {
  case_locale = option == 1 ? "en_US_POSIX" : nullptr;
  return GXE_SUCCESS;
}

int32_t GXS_WCharsFromAChars(WChar* to, const char* from, int32_t count) {
  // A negative count takes the text with its terminator; else exactly `count` bytes are copied and
  // no terminator is added.
  const size_t n = count < 0 ? strlen(from) + 1 : count;
  for (size_t i = 0; i < n; ++i) to[i] = static_cast<unsigned char>(from[i]);
  return GXE_SUCCESS;
}

int32_t GXS_ACharsFromWChars(char* to, const WChar* from, int32_t count) {
  // Only -1 means up to the terminator; other negative counts copy nothing. Each unit keeps just
  // its low byte: U+0141 becomes "A".
  const size_t n = count == -1 ? view(from).size() + 1 : std::max(count, 0);
  for (size_t i = 0; i < n; ++i) to[i] = static_cast<char>(from[i]);
  return GXE_SUCCESS;
}

int32_t GXS_wstrtoUTF8(char* to, int32_t capacity, const WChar* from, int32_t from_length,
                       int32_t* length) {
  UErrorCode error = U_ZERO_ERROR;
  // `length` becomes what the whole text needs, also when it did not fit. Text that fills the
  // capacity exactly succeeds without a terminator. An unpaired surrogate is a conversion error.
  u_strToUTF8(to, capacity, length, from, from_length, &error);
  if (error == U_BUFFER_OVERFLOW_ERROR) return GXE_BUFFER_TOO_SMALL;
  return U_SUCCESS(error) ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

int32_t GXS_wstrfromUTF8(WChar* to, int32_t capacity, const char* from, int32_t from_length,
                         int32_t* length) {
  UErrorCode error = U_ZERO_ERROR;
  u_strFromUTF8(to, capacity, length, from, from_length, &error);
  if (error == U_BUFFER_OVERFLOW_ERROR) return GXE_BUFFER_TOO_SMALL;
  return U_SUCCESS(error) ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

int32_t GXS_wvsprintf_chars(WChar* to, const char* pattern, va_list arguments) {
  return write_formatted(to, kob::format_wide(pattern, arguments));
}

int32_t GXS_wsprintf(WChar* to, const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  const int32_t length = GXS_wvsprintf_chars(to, pattern, arguments);
  va_end(arguments);
  return length;
}

int32_t GXS_wbigsprintf(WChar* to, const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  const int32_t length = GXS_wvsprintf_chars(to, pattern, arguments);
  va_end(arguments);
  return length;
}

int32_t GXS_wswprintf(WChar* to, const WChar* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  const int32_t length = write_formatted(to, kob::format_wide(pattern, arguments));
  va_end(arguments);
  return length;
}

int32_t GXS_wsscanf(const WChar* from, const char* pattern, ...) {
  // The pattern is widened byte for unit for ICU, whose conversions apply here, not those of
  // kob::format_wide().
  Text wide(strlen(pattern), u'\0');
  for (size_t i = 0; i < wide.size(); ++i) wide[i] = static_cast<unsigned char>(pattern[i]);
  va_list arguments;
  va_start(arguments, pattern);
  const int32_t assigned = u_vsscanf_u(from, wide.c_str(), arguments);
  va_end(arguments);
  return assigned;
}

int32_t GXS_wa_strcmp(const WChar* a, const char* b, void*, int32_t invariant) {
  const WideArgument wide(b, invariant);
  return wide.status() ? wide.compare_failure() : u_strcmp(a, wide.get());
}

int32_t GXS_wa_strcasecmp(const WChar* a, const char* b, void*, int32_t invariant) {
  const WideArgument wide(b, invariant);
  return wide.status() ? wide.compare_failure() : GXS_wstrcasecmp(a, wide.get());
}

int32_t GXS_wa_strncmp(const WChar* a, const char* b, int32_t n, void*, int32_t invariant) {
  // No more than `n` bytes are read, so the 8-bit text needs no terminator behind them. A negative
  // `n` compares whole texts.
  const WideArgument wide(b, invariant, n < 0 ? SIZE_MAX : n);
  if (wide.status()) return wide.compare_failure();
  return n < 0 ? u_strcmp(a, wide.get()) : u_strncmp(a, wide.get(), n);
}

int32_t GXS_wa_strncasecmp(const WChar* a, const char* b, int32_t n, void*, int32_t invariant) {
  const WideArgument wide(b, invariant, n < 0 ? SIZE_MAX : n);
  if (wide.status()) return wide.compare_failure();
  return n < 0 ? GXS_wstrcasecmp(a, wide.get()) : GXS_wstrncasecmp(a, wide.get(), n);
}

int32_t GXS_wa_strcat(WChar* to, const char* from, void*, int32_t invariant) {
  const WideArgument wide(from, invariant);
  // After a failure `to` is unchanged. Else it must have room for the widened text behind its own.
  if (wide.status()) return wide.status();
  u_strcat(to, wide.get());
  return GXE_SUCCESS;
}

WChar* GXS_wa_strstr(const WChar* text, const char* part, void*, int32_t invariant) {
  return search_narrow(text, part, invariant, GXS_wstrstr);
}
WChar* GXS_wa_strrstr(const WChar* text, const char* part, void*, int32_t invariant) {
  return search_narrow(text, part, invariant, GXS_wstrrstr);
}
WChar* GXS_wa_strcasestr(const WChar* text, const char* part, void*, int32_t invariant) {
  return search_narrow(text, part, invariant, GXS_wstrcasestr);
}
WChar* GXS_wa_strrcasestr(const WChar* text, const char* part, void*, int32_t invariant) {
  return search_narrow(text, part, invariant, GXS_wstrrcasestr);
}

namespace kob {

bool equal_ignoring_case(TextView a, TextView b) {
  UErrorCode error = U_ZERO_ERROR;
  return u_strCaseCompare(a.data(), static_cast<int32_t>(a.size()), b.data(),
                          static_cast<int32_t>(b.size()), U_FOLD_CASE_DEFAULT, &error) == 0;
}

std::optional<Found> find_ignoring_case(TextView text, TextView part, size_t from) {
  if (from > text.size()) return std::nullopt;
  auto found = find_first(Uppercased(text.substr(from)), Uppercased(part).units());
  // The search ran on the rest behind `from`, but offsets count from the begin of `text`.
  if (found) found->offset += from;
  return found;
}

Text upper(TextView text) {
  // Left unset, as upper_keeping_sharp_s() clears it before anything reads it.
  UErrorCode error;
  return upper_keeping_sharp_s(text, case_locale, &error);
}

Text lower(TextView text) {
  Text result;
  UErrorCode error;
  append_mapped(result, text, case_locale, u_strToLower, &error);
  return result;
}

}  // namespace kob
