/*
 * Measures, copies, searches, maps, converts, formats and scans NUL-terminated UTF-16 text, much
 * of it by handing the work to ICU. Case mapping runs through append_made, which makes room for
 * ICU's result, and replace_mapped then puts the finished text over its source. Searches without
 * regard to case compare Uppercased copies and translate a match back to offsets in the source.
 * Functions with a narrow argument widen it in a WideArgument, whose status must be asked before
 * its text is used. The one variable shared between calls is chosen_locale, which
 * GXS_set_caseoption sets and GXS_wtolower and GXS_wtoupper read.
 */
#include "base/system/wide_string.h"

#include <unicode/normalizer2.h>
#include <unicode/uclean.h>
#include <unicode/uloc.h>
#include <unicode/ustdio.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <cstdio>
#include <memory>
#include <memory_resource>
#include <numeric>
#include <vector>

#include "base/system/codepage.h"
#include "base/system/format.h"
#include "base/system/out_of_memory.h"

namespace {

using kob::kNoMemory;
using kob::Text;
using kob::TextView;
using kob::view;

constexpr WChar kSharpS = u'\u00DF';

// The language of names, which don't depend on who runs the program: in Turkish "sites" would
// become "SİTES", another table.
constexpr const char* kLanguageOfNames = "en_US_POSIX";

// What callers of GXS_wtoupper and GXS_wtolower chose; null is the language of the process.
const char* chosen_locale = kLanguageOfNames;

// Searches take const text but return a pointer into it that can be written through, as strstr
// does in C. Whether writing is allowed depends on the memory that the caller passed.
WChar* unconst(const WChar* text) {
  return const_cast<WChar*>(text);
}

// The copy comes from malloc and belongs to the caller, who gives it back with free, not delete. A
// view need not end in a terminator, so one is added in the extra unit.
WChar* duplicate(TextView text) {
  auto* copy = static_cast<WChar*>(std::malloc((text.size() + 1) * sizeof(WChar)));
  if (!copy) return nullptr;
  text.copy(copy, text.size());
  copy[text.size()] = 0;
  return copy;
}

// A text that lies on the stack until it outgrows its room there. Names and their like never do.
template <size_t kRoom>
class StackText {
 public:
  // The string takes one unit more than it reserves, for its terminator, so this first allocation
  // fills area_ exactly. A later, larger one finds no room there and goes to the heap.
  StackText() { text_.reserve(kRoom - 1); }
  std::pmr::u16string& operator*() { return text_; }

 private:
  // The order of these three members matters: the string draws on the resource and the resource on
  // the area, so they are built in this order and destroyed in the reverse one.
  alignas(WChar) std::byte area_[kRoom * sizeof(WChar)];
  std::pmr::monotonic_buffer_resource memory_{area_, sizeof area_};
  std::pmr::u16string text_{&memory_};
};

// Appends what an ICU function makes of a text: work(to, room, error) gives the length it needs.
template <class String, class Work>
void append_made(String& output, size_t room, UErrorCode* error, Work&& work) {
  // What the string held before stays in front, which lets append_upper and Uppercased build a
  // text piece by piece.
  const size_t start = output.size();
  // The first attempt uses the caller's guess. If that is too small, ICU still tells the length it
  // needs, and the second attempt has exactly that room. The error is cleared each time because
  // ICU functions do nothing when they are entered with a failure.
  for (int attempt = 0; attempt < 2; ++attempt) {
    output.resize(start + room);
    *error = U_ZERO_ERROR;
    const int32_t length = work(output.data() + start, static_cast<int32_t>(room), error);
    if (*error != U_BUFFER_OVERFLOW_ERROR) {
      // Cuts the unused room off. After a failure nothing of this piece remains, and the caller
      // learns of it from *error alone.
      output.resize(start + (U_SUCCESS(*error) ? length : 0));
      return;
    }
    room = length;
  }
}

using CaseMapper = int32_t(UChar*, int32_t, const UChar*, int32_t, const char*, UErrorCode*);

template <class String>
void append_mapped(String& output, TextView text, const char* locale, CaseMapper* map,
                   UErrorCode* error) {
  // Sixteen units beyond the source's length let a text with a few growing letters fit at the
  // first attempt: three units of source get room for 19.
  append_made(output, text.size() + 16, error, [&](UChar* to, int32_t room, UErrorCode* e) {
    return map(to, room, text.data(), static_cast<int32_t>(text.size()), locale, e);
  });
}

// Upper case, but for the sharp s: "Straße" must not turn into "STRASSE", another name.
template <class String>
void append_upper(String& output, TextView text, const char* locale, UErrorCode* error) {
  *error = U_ZERO_ERROR;
  while (true) {
    // Without a sharp s, find gives npos and the run is the whole rest. "Straße" goes in two runs:
    // "Stra" is mapped, the sharp s is copied, then "e" is mapped and the loop ends, because the
    // run reaches the end of the text.
    const size_t run = std::min(text.find(kSharpS), text.size());
    if (run > 0) append_mapped(output, text.substr(0, run), locale, u_strToUpper, error);
    if (U_FAILURE(*error) || run == text.size()) return;
    output.push_back(kSharpS);
    text.remove_prefix(run + 1);
  }
}

// Puts the result of a case mapping over its source. What does not fit is cut, and told.
int32_t replace_mapped(WChar* text, int32_t capacity, TextView mapped, UErrorCode error,
                       int32_t* needed, const char* message) {
  // After a failed mapping neither the text nor *needed has been touched.
  if (U_FAILURE(error)) {
    std::fprintf(stderr, message, u_errorName(error));
    return GXE_CODEPAGE_CONVERSION;
  }
  if (needed) *needed = static_cast<int32_t>(mapped.size());
  // Without room not even a terminator can be written, so the text stays as it is.
  if (capacity <= 0) return mapped.empty() ? GXE_SUCCESS : GXE_BUFFER_TOO_SMALL;
  const bool fits = mapped.size() <= static_cast<size_t>(capacity);
  // A text that fills the capacity exactly has its terminator behind it, where the source had its
  // own or the text grew into the last unit; it is written only where the source proves that there
  // is room.
  const size_t old_length = view(text).size();
  // The old length had to be taken before the copy, which may overwrite the source's terminator. A
  // result that is too long leaves its last place to the terminator: three units for a capacity of
  // 2 keep one unit and a 0, while *needed says 3.
  const size_t kept = fits ? mapped.size() : capacity - 1;
  mapped.copy(text, kept);
  if (kept < static_cast<size_t>(capacity) || kept <= old_length) text[kept] = 0;
  return fits ? GXE_SUCCESS : GXE_BUFFER_TOO_SMALL;
}

// The mapping goes into a separate string first, since a result may be longer than its source and
// ICU must not read what it is writing. The text changes only in replace_mapped, so running out of
// memory during the mapping leaves it whole.
template <class Map>
int32_t map_in_place(WChar* text, int32_t capacity, int32_t* needed, const char* message,
                     Map&& map) try {
  StackText<4096> mapped;
  UErrorCode error;
  map(*mapped, view(text), &error);
  return replace_mapped(text, capacity, *mapped, error, needed, message);
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_SERVER_MEMORY;
}

int32_t map_in_place(WChar* text, int32_t capacity, const char* locale, CaseMapper* mapper,
                     int32_t* needed, const char* message) {
  return map_in_place(text, capacity, needed, message,
                      [&](auto& mapped, TextView source, UErrorCode* error) {
                        append_mapped(mapped, source, locale, mapper, error);
                      });
}

// Text in upper case that remembers where each unit came from: a letter may become several (U+FB01
// turns into FI), and a match must begin and end where a letter does.
class Uppercased {
 public:
  // Maps letter by letter instead of the whole text at once, because only then is it known which
  // units each letter produced.
  explicit Uppercased(TextView text) : source_length_(text.size()) {
    units_.reserve(text.size());
    for (size_t i = 0; i < text.size();) {
      const size_t start = i;
      const WChar unit = text[i];
      if (unit < 0x80) {
        units_.push_back(static_cast<WChar>(unit >= 'a' && unit <= 'z' ? unit - 32 : unit));
        ++i;
      } else if (unit == kSharpS) {
        units_.push_back(kSharpS);
        ++i;
      } else {
        // Steps over a surrogate pair as one letter, so that both halves reach ICU together.
        U16_FWD_1(text.data(), i, text.size());
        UErrorCode error;
        append_mapped(units_, text.substr(start, i - start), kLanguageOfNames, u_strToUpper,
                      &error);
      }
      // As long as the output is as long as the source read so far, offsets agree and no table is
      // needed. From the first letter that breaks this on, each letter has to be entered, even one
      // that keeps its length.
      if (units_.size() != i || !sources_.empty()) remember(start);
    }
  }

  const Text& units() const { return units_; }

  // The next place of `part` from *at on; *at moves behind it.
  std::optional<kob::Found> next(const Text& part, size_t* at) const {
    // A match that begins or ends inside a letter is passed over, and the search goes on one unit
    // later. After a good match *at stands behind it, so matches don't overlap. An empty part
    // doesn't move *at: whoever calls this in a loop must rule it out first.
    for (size_t i = units_.find(part, *at); i != Text::npos; i = units_.find(part, i + 1)) {
      if (auto found = source(i, part.size())) {
        *at = i + part.size();
        return found;
      }
    }
    return std::nullopt;
  }

  std::optional<kob::Found> last(const Text& part) const {
    for (size_t i = units_.rfind(part); i != Text::npos; i = units_.rfind(part, i - 1)) {
      if (auto found = source(i, part.size())) return found;
      // Stepping back from 0 would wrap to npos, which rfind takes for the end of the text, and
      // the search would start over.
      if (i == 0) break;
    }
    return std::nullopt;
  }

 private:
  static constexpr size_t kInside = SIZE_MAX;  // a unit in the middle of what one letter became

  // Only a text with a letter that changed its length needs this; in others all places agree.
  void remember(size_t start) {
    // The table begins late, so the letters before this one are filled in now; each of their units
    // stands at its own offset.
    if (sources_.empty()) {
      sources_.resize(start);
      std::iota(sources_.begin(), sources_.end(), size_t{0});
    }
    // The first new unit gets the letter's offset and the others kInside. U+0149 followed by "ab"
    // becomes four units with the sources 0, kInside, 1, 2. A letter that added no unit gets no
    // entry.
    if (units_.size() > sources_.size()) sources_.push_back(start);
    sources_.resize(units_.size(), kInside);
  }

  size_t source_of(size_t unit) const {
    // The place behind the last unit has no entry, but a match that ends with the text asks for
    // it.
    if (unit == units_.size()) return source_length_;
    return sources_.empty() ? unit : sources_[unit];
  }

  // The stretch of the source that `length` units from `offset` stand for, if they are whole
  // letters.
  std::optional<kob::Found> source(size_t offset, size_t length) const {
    // The end is the source of the unit behind the match, not of its last one. For U+FB01 and "x"
    // the units are FIX with the sources 0, kInside, 1: "FI" gives offset 0 and length 1, while
    // "I" begins at kInside and is refused.
    const size_t from = source_of(offset), to = source_of(offset + length);
    if (from == kInside || to == kInside) return std::nullopt;
    return kob::Found{from, to - from};
  }

  Text units_;
  std::vector<size_t> sources_;
  size_t source_length_;
};

// Strings of 300 units stay on the stack, even where each becomes the 18 that one can.
using FoldedText = StackText<5400>;

// Appends the folded text, or returns false if ICU can't load its data or fails, upon which
// GXS_wstrfoldcasecmp compares in another way. The normalizer belongs to ICU and must not be
// closed.
bool fold(TextView text, std::pmr::u16string& folded) {
  UErrorCode error = U_ZERO_ERROR;
  const UNormalizer2* normalizer = unorm2_getNFKCCasefoldInstance(&error);
  if (U_FAILURE(error)) return false;
  append_made(folded, text.size() + 16, &error, [&](UChar* to, int32_t room, UErrorCode* e) {
    return unorm2_normalize(normalizer, text.data(), static_cast<int32_t>(text.size()), to, room,
                            e);
  });
  return U_SUCCESS(error);
}

// The narrow argument of a GXS_wa_ function, widened. Most are short words of the code itself, so
// they get an area on the stack.
class WideArgument {
 public:
  // The length is sought within the limit, so a compare of n characters doesn't need a terminator
  // in the narrow text. 150 units and their terminator fit area_; from 151 on the heap is used. If
  // that allocation fails, the units are left unset and only the status counts.
  WideArgument(const char* text, int32_t invariant, size_t limit = SIZE_MAX) {
    const size_t length = strnlen(text, limit);
    if (length >= std::size(area_)) {
      heap_.reset(new (std::nothrow) WChar[length + 1]);
      if (!heap_) {
        status_ = kNoMemory;
        return;
      }
      units_ = heap_.get();
    }
    if (invariant) {
      // Through unsigned char, because char may be signed: 0xE9 would otherwise become 0xFFE9
      // instead of U+00E9.
      for (size_t i = 0; i < length; ++i) units_[i] = static_cast<unsigned char>(text[i]);
      units_[length] = 0;
      return;
    }
    int32_t produced = 0;
    // The conversion may fill as many units as there are bytes; the one beyond is kept for the
    // terminator. After a failure the text is empty.
    status_ = GXS_cpgcnv_toWChars(nullptr, units_, static_cast<int32_t>(length), text,
                                  static_cast<int32_t>(length), &produced);
    units_[status_ ? 0 : produced] = 0;
  }

  const WChar* get() const { return units_; }
  int32_t status() const { return status_; }
  // What a compare gives when there is nothing to compare with.
  int32_t compare_failure() const { return status_ == kNoMemory ? -1 : status_; }

 private:
  WChar area_[151];
  std::unique_ptr<WChar[]> heap_;
  // Points into the object itself while the text is short, so a WideArgument has to stay where it
  // was built.
  WChar* units_ = area_;
  int32_t status_ = 0;
};

// The result points into `text`, not into the widened part, so it outlives the WideArgument. A
// part that can't be widened looks to the caller like one that isn't found.
template <class Search>
WChar* search_narrow(const WChar* text, const char* part, int32_t invariant, Search&& search) {
  if (!text || !part) return nullptr;
  const WideArgument wide(part, invariant);
  return wide.status() ? nullptr : search(text, wide.get());
}

// A pattern of ours as ICU reads it: "%U" is a wide text, which ICU calls "%S", and "I64" its "ll".
void widen_scan_pattern(std::string_view pattern, std::pmr::u16string& wide) {
  // Each round copies the plain text before a "%", then the "%" with its star or width, and then
  // translates what follows. "%%U %I64d %7U" becomes "%%U %lld %7S": the doubled percent sign is
  // taken whole, so the U behind it stays a plain letter.
  while (!pattern.empty()) {
    const auto take = [&](size_t length) {
      for (char c : pattern.substr(0, length)) wide.push_back(static_cast<unsigned char>(c));
      // `length` may be npos when nothing more was found, which means the rest of the pattern.
      pattern.remove_prefix(std::min(length, pattern.size()));
    };
    take(pattern.find('%'));
    if (pattern.starts_with("%%")) {
      take(2);
      continue;
    }
    take(std::min(pattern.find_first_not_of("*0123456789", 1), pattern.size()));
    if (pattern.starts_with("I64")) {
      wide.append(u"ll");
      pattern.remove_prefix(3);
    } else if (pattern.starts_with('U')) {
      wide.push_back(u'S');
      pattern.remove_prefix(1);
    } else if (pattern.starts_with('[')) {
      // The search for the closing bracket starts at 2, so that a bracket directly behind the
      // opening one counts as a member of the set, as scanf has it.
      take(pattern.find(']', 2));  // "%" is a character of the set
    }
  }
}

template <class Number>
Number to_number(const WChar* text) {
  // Unsigned: a number that is too long wraps instead of being undefined.
  std::make_unsigned_t<Number> value = 0;
  if (!text) return 0;
  // The sign is applied after the digits. "-9223372036854775808" needs this: its digits exceed
  // INT64_MAX but fit the unsigned type, and negating them there gives INT64_MIN. As 32 bits
  // "4294967297" wraps to 1. Reading stops at the first unit that is no digit, and no digits give
  // 0.
  const bool negative = *text == '-';
  if (*text == '-' || *text == '+') ++text;
  for (; *text >= '0' && *text <= '9'; ++text) value = value * 10 + (*text - '0');
  return static_cast<Number>(negative ? 0 - value : value);
}

}  // namespace

// Long texts are measured several times on their way, so eight units are looked at together. From
// an address that 16 divides they all lie in the page of the first one, and may be looked at even
// when the text, and the memory that the sanitizers know, ends before the last: what other threads
// write behind the text doesn't change where it ends.
__attribute__((no_sanitize("address", "thread"))) int32_t GXS_wstrlen(const WChar* text) {
  // Without may_alias the compiler could assume that these reads don't touch memory written as
  // WChar.
  typedef uint16_t Units __attribute__((vector_size(16), may_alias));
  typedef uint64_t Halves __attribute__((vector_size(16), may_alias));
  const WChar* end = text;
  // Goes unit by unit up to an address that 16 divides, and returns if the text ends before it.
  for (; reinterpret_cast<uintptr_t>(end) % sizeof(Units); ++end)
    if (!*end) return static_cast<int32_t>(end - text);
  for (;; end += 8) {
    // The comparison sets all bits of each lane whose unit is 0. Seen as two halves of 64 bits,
    // the block holds a terminator if either isn't 0. Which lane it was is left to the loop
    // behind, which finds the first one.
    const Halves ends = Halves(*reinterpret_cast<const Units*>(end) == 0);
    if (ends[0] | ends[1]) break;
  }
  while (*end) ++end;
  return static_cast<int32_t>(end - text);
}
WChar* GXS_wstrcpy(WChar* to, const WChar* from) {
  return u_strcpy(to, from);
}
// If the first n units of `from` hold no terminator, the copy gets none either.
WChar* GXS_wstrncpy(WChar* to, const WChar* from, int32_t n) {
  return u_strncpy(to, from, n);
}
WChar* GXS_wstrcat(WChar* to, const WChar* from) {
  return u_strcat(to, from);
}
// `to` needs room for n units and a terminator behind its present text.
WChar* GXS_wstrncat(WChar* to, const WChar* from, int32_t n) {
  return u_strncat(to, from, n);
}
int32_t GXS_wstrcmp(const WChar* a, const WChar* b) {
  return u_strcmp(a, b);
}
int32_t GXS_wstrncmp(const WChar* a, const WChar* b, int32_t n) {
  return u_strncmp(a, b, n);
}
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
int32_t GXS_wstrcount(const WChar* text, int32_t length) {
  return u_countChar32(text, length);
}
// Writes terminators into `text` and keeps its place in *state, so one state serves one text at a
// time.
WChar* GXS_wstrtok(WChar* text, const WChar* delimiters, WChar** state) {
  return u_strtok_r(text, delimiters, state);
}
WChar* GXS_wmemcpy(WChar* to, const WChar* from, int32_t n) {
  return u_memcpy(to, from, n);
}
WChar* GXS_wmemset(WChar* to, WChar unit, int32_t n) {
  return u_memset(to, unit, n);
}
// To be given back with free, as duplicate allocates it.
WChar* GXS_wstrdup(const WChar* text) {
  return text ? duplicate(text) : nullptr;
}

WChar* GXS_wstr_remove_trailing_blank(WChar* text) {
  if (!text) return text;
  // The bound of 1 serves two ends: a text of blanks keeps its first one, and an empty text is
  // never read at the unit before its beginning.
  size_t length = view(text).size();
  while (length > 1 && text[length - 1] == u' ') text[--length] = 0;
  return text;
}

void GXS_wstr_from_storage(WChar*, int32_t) {}
void GXS_wstr_to_storage(WChar*, int32_t) {}
// No other thread may be using ICU at this time, and what was obtained from it before must not be
// used afterwards.
void GXS_wstr_cleanup(void) {
  u_cleanup();
}
const char* GXS_icu_getDefaultLocaleID(void) {
  return uloc_getDefault();
}

// Null stands for a null argument, for no match and for lack of memory alike. An empty part is
// found at the beginning.
WChar* GXS_wstrcasestr(const WChar* text, const WChar* part) try {
  if (!text || !part) return nullptr;
  const auto found = kob::find_ignoring_case(text, part);
  return found ? unconst(text) + found->offset : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}

WChar* GXS_wstrrcasestr(const WChar* text, const WChar* part) try {
  if (!text || !part) return nullptr;
  if (!*part) return unconst(text);  // as GXS_wstrrstr does
  // Both temporaries live until the end of this statement, and what comes back is offsets, so
  // nothing refers to them later.
  const auto found = Uppercased(text).last(Uppercased(part).units());
  return found ? unconst(text) + found->offset : nullptr;
} catch (const std::bad_alloc&) {
  return nullptr;
}

// A negative length runs to the terminator. Only the sign of the result has a meaning: its size
// differs between the two ways of comparing.
int32_t GXS_wstrfoldcasecmp(const WChar* a, int32_t a_length, const WChar* b, int32_t b_length) {
  const TextView first = a_length < 0 ? view(a) : TextView(a, a_length);
  const TextView second = b_length < 0 ? view(b) : TextView(b, b_length);
  try {
    FoldedText folded_first, folded_second;
    if (fold(first, *folded_first) && fold(second, *folded_second)) {
      return (*folded_first).compare(*folded_second);
    }
  } catch (const std::bad_alloc&) {
  }
  // Reached when folding failed or ran out of memory. This folds case alone, so a full-width A no
  // longer equals a narrow one, but it still gives an order.
  UErrorCode error = U_ZERO_ERROR;
  return u_strCaseCompare(first.data(), static_cast<int32_t>(first.size()), second.data(),
                          static_cast<int32_t>(second.size()), U_FOLD_CASE_DEFAULT, &error);
}

// Compares units exactly and replaces one occurrence. An empty part is found at 0, so the
// replacement is put in front. The caller frees the result.
WChar* GXS_wstrrep(const WChar* text, const WChar* part, const WChar* replacement) try {
  if (!text || !part || !replacement) return nullptr;
  const size_t at = TextView(text).find(part);
  if (at == TextView::npos) return nullptr;
  return duplicate(Text(text).replace(at, TextView(part).size(), replacement));
} catch (const std::bad_alloc&) {
  return nullptr;
}

int32_t GXS_wstrcaserep(const WChar* text, const WChar* part, const WChar* replacement,
                        WChar** result) try {
  if (!text || !part || !replacement || !result) return GXE_NULL_POINTER;
  const TextView source(text);
  Text replaced;
  // Where the part of the source not yet copied begins. In "aXbxc" with "x" to "--", the first
  // match at 1 adds "a--" and moves this to 2, the second at 3 adds "b--" and moves it to 4, and
  // the rest adds "c".
  size_t copied = 0;
  if (*part) {
    const Uppercased all(source), sought(part);
    size_t at = 0;
    while (const auto found = all.next(sought.units(), &at)) {
      // Unmatched stretches come from the source, not from its upper-case form, so they keep their
      // case. The replacement is not searched again.
      replaced.append(source.substr(copied, found->offset - copied)).append(replacement);
      copied = found->offset + found->length;
    }
  }
  replaced.append(source.substr(copied));
  // *result is set only when the copy exists, so after an error it holds what it held before. The
  // caller frees the copy, which is made even if nothing matched.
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

// *value is written in each case: -1 for a unit that is no hexadecimal digit, and the digit even
// when the base excludes it, as 15 for "f" in base 10. Bases above 16 gain no further digits.
int32_t GXS_WCharIsDigit(WChar unit, int32_t base, int32_t* value) {
  int32_t digit = -1;
  if (unit >= '0' && unit <= '9') digit = unit - '0';
  if (unit >= 'A' && unit <= 'F') digit = unit - 'A' + 10;
  if (unit >= 'a' && unit <= 'f') digit = unit - 'a' + 10;
  *value = digit;
  return digit >= 0 && digit < base;
}

int32_t GXS_wtolower(WChar* text, int32_t capacity, int32_t* needed) {
  return map_in_place(text, capacity, chosen_locale, u_strToLower, needed,
                      "GXS_wstrTolower conversion error %s\n");
}
int32_t GXS_wtoupper(WChar* text, int32_t capacity, int32_t* needed) {
  return map_in_place(text, capacity, chosen_locale, u_strToUpper, needed,
                      "GXS_wtoupper conversion error %s\n");
}
// The locale comes from the caller, so GXS_set_caseoption has no influence here or in
// GXS_internal_wtoupper.
int32_t GXS_internal_wtolower(WChar* text, int32_t capacity, const char* locale, int32_t* needed) {
  return map_in_place(text, capacity, locale, u_strToLower, needed,
                      "GXS_internal_wtolower conversion error %s\n");
}
int32_t GXS_internal_wtoupper(WChar* text, int32_t capacity, const char* locale, int32_t* needed) {
  return map_in_place(text, capacity, needed, "GXS_internal_wtoupper conversion error %s\n",
                      [&](auto& mapped, TextView source, UErrorCode* error) {
                        append_upper(mapped, source, locale, error);
                      });
}

int32_t GXS_set_caseoption(int32_t option) {
  chosen_locale = option == 1 ? kLanguageOfNames : nullptr;
  return GXE_SUCCESS;
}

int32_t GXS_WCharsFromAChars(WChar* to, const char* from, int32_t count) {
  // Here any negative count means up to and including the terminator. Otherwise exactly `count`
  // bytes are copied, zeros among them, and no terminator is added.
  const size_t n = count < 0 ? strlen(from) + 1 : count;
  for (size_t i = 0; i < n; ++i) to[i] = static_cast<unsigned char>(from[i]);
  return GXE_SUCCESS;
}

int32_t GXS_ACharsFromWChars(char* to, const WChar* from, int32_t count) {
  // Only -1 runs through the terminator; other negative counts copy nothing. Without the max they
  // would turn into huge sizes.
  const size_t n = count == -1 ? view(from).size() + 1 : std::max(count, 0);
  // Keeps the low byte of each unit: U+0141 becomes 0x41, the letter A.
  for (size_t i = 0; i < n; ++i) to[i] = static_cast<char>(from[i]);
  return GXE_SUCCESS;
}

int32_t GXS_wstrtoUTF8(char* to, int32_t capacity, const WChar* from, int32_t from_length,
                       int32_t* length) {
  UErrorCode error = U_ZERO_ERROR;
  // A result that fills the capacity exactly is a success without a terminator: ICU gives only a
  // warning then. On overflow *length is the length needed, so a caller can try again with that
  // room.
  u_strToUTF8(to, capacity, length, from, from_length, &error);
  if (error == U_BUFFER_OVERFLOW_ERROR) return GXE_BUFFER_TOO_SMALL;
  return U_SUCCESS(error) ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

int32_t GXS_wstrfromUTF8(WChar* to, int32_t capacity, const char* from, int32_t from_length,
                         int32_t* length) {
  UErrorCode error = U_ZERO_ERROR;
  // Bytes that are not UTF-8 make ICU fail instead of putting a substitute in their place.
  u_strFromUTF8(to, capacity, length, from, from_length, &error);
  if (error == U_BUFFER_OVERFLOW_ERROR) return GXE_BUFFER_TOO_SMALL;
  return U_SUCCESS(error) ? GXE_SUCCESS : GXE_CODEPAGE_CONVERSION;
}

int32_t GXS_wvsprintf_chars(WChar* to, const char* pattern, va_list arguments) try {
  return kob::format_into(to, pattern, arguments);
} catch (const std::bad_alloc&) {
  *to = 0;
  return 0;
}

int32_t GXS_wsprintf(WChar* to, const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  // GXS_wvsprintf_chars catches std::bad_alloc itself, so va_end is reached.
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
  int32_t length = 0;
  // Caught inside the function, not around it, because va_end has to run after a failure too.
  try {
    length = kob::format_into(to, pattern, arguments);
  } catch (const std::bad_alloc&) {
    *to = 0;
  }
  va_end(arguments);
  return length;
}

int32_t GXS_wsscanf(const WChar* from, const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  int32_t assigned = 0;
  try {
    StackText<4096> wide;
    widen_scan_pattern(pattern, *wide);
    // The results go straight from ICU to the caller's pointers, so each must have the type that
    // the widened pattern names, and a text needs room for its terminator.
    assigned = u_vsscanf_u(from, (*wide).c_str(), arguments);
  } catch (const std::bad_alloc&) {
  }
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
  // With n below 0 the whole narrow text takes part, and the compare below has no limit either.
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
  // Tested before anything is appended, so `to` is unchanged after a failure.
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
  // This folds case instead of mapping to upper case as find_ignoring_case does: a sharp s equals
  // "ss" here, while there it is a letter of its own.
  UErrorCode error = U_ZERO_ERROR;
  return u_strCaseCompare(a.data(), static_cast<int32_t>(a.size()), b.data(),
                          static_cast<int32_t>(b.size()), U_FOLD_CASE_DEFAULT, &error) == 0;
}

std::optional<Found> find_ignoring_case(TextView text, TextView part, size_t from) {
  // substr would throw for a start behind the end. A start exactly at the end is allowed and still
  // finds an empty part.
  if (from > text.size()) return std::nullopt;
  size_t at = 0;
  auto found = Uppercased(text.substr(from)).next(Uppercased(part).units(), &at);
  // The match was counted from `from`: "BC" in "abcabc" from 2 is found at 2 in "cabc", which is 4
  // in the whole text. A std::bad_alloc passes through to the caller.
  if (found) found->offset += from;
  return found;
}

Text upper(TextView text) {
  Text result;
  UErrorCode error;
  append_upper(result, text, kLanguageOfNames, &error);
  return result;
}

Text lower(TextView text) {
  Text result;
  UErrorCode error;
  append_mapped(result, text, kLanguageOfNames, u_strToLower, &error);
  return result;
}

}  // namespace kob
