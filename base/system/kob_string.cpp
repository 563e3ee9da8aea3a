/*
 * Builds a zero-terminated text in one growing heap buffer, narrow or wide as the flag says. The
 * concat overloads and format end in add, which checks a group, asks make_room for space and then
 * appends piece by piece. The length counts bytes without the terminator, and make_room keeps
 * capacity above it, so there is room for the closing zero. The static helpers below work on plain
 * zero-terminated strings and touch no builder.
 */
#include "base/system/kob_string.h"

#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "base/system/text.h"

namespace {
constexpr int32_t kStep = 2048;
}

KobString::~KobString() {
  drop_buffers();
}

// The delegated constructor leaves not_owned false, so the copy frees its own buffer even when the
// source does not own one.
KobString::KobString(const KobString& other) : KobString(other.wide_flag) {
  other.wide_flag ? concat(other.wide_buffer) : concat(other.narrow_buffer);
}

KobString& KobString::operator=(const KobString& other) {
  if (this == &other) return *this;
  // This has to come before not_owned is cleared, or a buffer that belongs to somebody else would
  // be freed.
  drop_buffers();
  wide_flag = other.wide_flag;
  not_owned = false;
  wide_flag ? concat(other.wide_buffer) : concat(other.narrow_buffer);
  return *this;
}

void KobString::drop_buffers() {
  if (!not_owned) {
    std::free(narrow_buffer);
    std::free(wide_buffer);
  }
  narrow_buffer = nullptr;
  wide_buffer = nullptr;
  length = capacity = 0;
}

void KobString::setUnicode(bool wide) {
  if (wide == wide_flag) return;
  drop_buffers();
  wide_flag = wide;
}

bool KobString::make_room(int32_t bytes) {
  // The sum is taken in 64 bits, so a long text plus a long piece can't overflow before the limit
  // is checked.
  const int64_t needed = int64_t{length} + bytes;
  if (needed < capacity) return true;
  // Rounds up to a step that is larger than needed, never equal: 2,047 bytes get 2,048, while
  // 2,048 get 4,096, since the terminator needs space too.
  const int64_t size = (needed + kStep) / kStep * kStep;
  if (size > INT32_MAX) return false;
  void* old = wide_flag ? static_cast<void*>(wide_buffer) : narrow_buffer;
  void* larger = std::realloc(old, size);
  // A failed realloc leaves the old block as it was, so the text so far stays usable.
  if (!larger) return false;
  (wide_flag ? reinterpret_cast<void*&>(wide_buffer) : reinterpret_cast<void*&>(narrow_buffer)) =
      larger;
  if (capacity == 0) std::memset(larger, 0, sizeof(WChar));
  capacity = static_cast<int32_t>(size);
  return true;
}

void KobString::add(std::initializer_list<Piece> group) {
  // The whole group is looked at before anything is appended, so a narrow builder never keeps half
  // of one. A null wide pointer does not count as a wide piece here.
  for (const Piece& piece : group) {
    if (piece.wide && !wide_flag) return;
  }
  for (const Piece& piece : group) {
    const size_t units = piece.wide     ? kob::view(piece.wide).size()
                         : piece.narrow ? strlen(piece.narrow)
                                        : 0;
    const size_t bytes = units * (wide_flag ? sizeof(WChar) : 1);
    // Null, empty and oversized pieces are skipped one at a time; the rest of the group is still
    // added.
    if (units == 0 || bytes > INT32_MAX || !make_room(static_cast<int32_t>(bytes))) continue;
    if (!wide_flag) {
      std::memcpy(narrow_buffer + length, piece.narrow, units + 1);
    } else {
      WChar* end = wide_buffer + length / sizeof(WChar);
      for (size_t i = 0; i < units; ++i) {
        // The cast keeps bytes above 0x7F from being sign-extended: 0xE9 becomes 0x00E9, not
        // 0xFFE9.
        end[i] = piece.wide ? piece.wide[i] : static_cast<unsigned char>(piece.narrow[i]);
      }
      end[units] = 0;
    }
    length += static_cast<int32_t>(bytes);
  }
}

void KobString::format(const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  for (; *pattern; ++pattern) {
    switch (*pattern) {
      case ' ':
        concat(" ");
        break;
      case 'a':
        concat(va_arg(arguments, const char*));
        break;
      case 'd':
        concat(std::to_string(va_arg(arguments, int32_t)).c_str());
        break;
      case 'w':
        // The argument is consumed even when a narrow builder drops the text, so the arguments
        // after it still match their letters.
        concat(va_arg(arguments, const WChar*));
        break;
    }
  }
  va_end(arguments);
}

void KobString::toupper() {
  for (char* c = narrow_buffer; c && *c; ++c) {
    if (*c >= 'a' && *c <= 'z') *c = static_cast<char>(*c - 'a' + 'A');
  }
}

int32_t KobString::getSize() const {
  return wide_flag ? length / static_cast<int32_t>(sizeof(WChar)) : length;
}

void KobString::reset() {
  // The capacity stays, so the next pieces reuse the buffer. The zero written below makes the old
  // text read as empty.
  length = 0;
  if (narrow_buffer) {
    *narrow_buffer = '\0';
  } else if (wide_buffer) {
    *wide_buffer = 0;
  }
}

namespace {

// The difference of the first units that differ; `unit_of` says how a unit counts.
template <class Other, class UnitOf>
int32_t compare(const WChar* a, const Other* b, UnitOf&& unit_of) {
  while (*a && unit_of(*a) == unit_of(*b)) ++a, ++b;
  // Units are promoted to int before the subtraction, so the result can be negative. If one text
  // is a prefix of the other, its terminator takes part: "ab" against "abc" gives 0 - 99.
  return unit_of(*a) - unit_of(*b);
}

}  // namespace

int32_t KobString::wstrlen(const WChar* text) {
  return static_cast<int32_t>(std::char_traits<WChar>::length(text));
}
WChar* KobString::wstrcpy(WChar* to, const WChar* from) {
  return std::char_traits<WChar>::copy(to, from, wstrlen(from) + 1);
}
WChar* KobString::wstrncpy(WChar* to, const WChar* from, int32_t n) {
  // The terminator is copied only if it lies within the first n units; otherwise the target keeps
  // whatever follows.
  for (int32_t i = 0; i < n && (to[i] = from[i]); ++i) continue;
  return to;
}

int32_t KobString::wstrcmp(const WChar* a, const WChar* b) {
  return compare(a, b, [](WChar unit) { return unit; });
}
int32_t KobString::wstrcasecmp(const WChar* a, const WChar* b) {
  return compare(
      a, b, [](WChar unit) { return unit >= u'A' && unit <= u'Z' ? unit - u'A' + u'a' : unit; });
}
int32_t KobString::wastrcmp(const WChar* a, const char* b) {
  // Read as unsigned, the byte 0xE9 equals the unit U+00E9; a signed char would be negative and
  // never match.
  return compare(a, reinterpret_cast<const unsigned char*>(b), [](WChar unit) { return unit; });
}

WChar* KobString::wstrchr(const WChar* text, WChar unit) {
  // The length includes the terminator, so a search for 0 finds the end of the text instead of
  // null.
  const WChar* found = std::char_traits<WChar>::find(text, wstrlen(text) + 1, unit);
  return const_cast<WChar*>(found);
}
WChar* KobString::wstrrchr(const WChar* text, WChar unit) {
  const size_t found = kob::TextView(text).rfind(unit);
  return found == kob::TextView::npos ? nullptr : const_cast<WChar*>(text) + found;
}

WChar* KobString::wastrcpy(WChar* to, const char* from) {
  u_charsToUChars(from, to, static_cast<int32_t>(strlen(from)) + 1);
  return to;
}
char* KobString::awstrcpy(char* to, const WChar* from) {
  u_UCharsToChars(from, to, wstrlen(from) + 1);
  return to;
}
WChar* KobString::wastrcat(WChar* to, const char* from) {
  wastrcpy(to + wstrlen(to), from);
  return to;
}
