/*
 * Appends pieces of text to one growing buffer that stays terminated. The concat overloads of the
 * header and format() end in add(), which measures a piece, gets memory from make_room() and
 * writes at `length`. Until the first piece that is not empty there is no buffer, and narrow() and
 * wide() give null.
 */
#include "client/base/system/kob_string.h"

#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "client/base/system/text.h"

namespace {
constexpr int32_t kStep = 2048;
}

KobString::~KobString() {
  if (not_owned) return;
  std::free(narrow_buffer);
  std::free(wide_buffer);
}

bool KobString::make_room(int32_t bytes) {
  const int64_t needed = int64_t{length} + bytes;
  if (needed < capacity) return true;
  // Rounds up past `needed`, never just to it, which leaves room for a terminator: 2,047 bytes
  // give 2,048, and 2,048 give 4,096.
  const int64_t size = (needed + kStep) / kStep * kStep;
  if (size > INT32_MAX) return false;
  void* old = wide_flag ? static_cast<void*>(wide_buffer) : narrow_buffer;
  void* larger = std::realloc(old, size);
  // realloc() leaves the old buffer alone when it fails, so the text so far is kept.
  if (!larger) return false;
  (wide_flag ? reinterpret_cast<void*&>(wide_buffer) : reinterpret_cast<void*&>(narrow_buffer)) =
      larger;
  if (capacity == 0) std::memset(larger, 0, sizeof(WChar));
  capacity = static_cast<int32_t>(size);
  return true;
}

void KobString::add(std::initializer_list<Piece> group) {
  for (const Piece& piece : group) {
    if (piece.wide && !wide_flag) return;
  }
  for (const Piece& piece : group) {
    const size_t units = piece.wide     ? kob::view(piece.wide).size()
                         : piece.narrow ? strlen(piece.narrow)
                                        : 0;
    const size_t bytes = units * (wide_flag ? sizeof(WChar) : 1);
    if (units == 0 || bytes > INT32_MAX || !make_room(static_cast<int32_t>(bytes))) continue;
    if (!wide_flag) {
      // One byte more, for the terminator. `length` does not count it, so the next piece
      // overwrites it.
      std::memcpy(narrow_buffer + length, piece.narrow, units + 1);
    } else {
      WChar* end = wide_buffer + length / sizeof(WChar);
      for (size_t i = 0; i < units; ++i) {
        // By way of unsigned char, so that bytes from 0x80 on keep their value.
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
  length = 0;
  if (narrow_buffer) {
    *narrow_buffer = '\0';
  } else if (wide_buffer) {
    *wide_buffer = 0;
  }
}
