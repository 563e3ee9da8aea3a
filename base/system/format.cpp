#include "base/system/format.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <span>
#include <utility>

#include "base/system/is_ascii.h"

namespace kob {
namespace {

// va_list is an array on this platform, which decays when it is passed on; wrapped, it can be
// handed down by reference.
struct Arguments {
  va_list list;
};

struct Conversion {
  bool left = false, plus = false, blank = false, zero = false, alternate = false;
  size_t width = 0;
  int precision = -1;
  int bytes = 4;  // of an integer argument
};

// Widths and digits come from patterns and arguments; beyond this they are a mistake, not a wish.
// How much of a text is shown has no such limit, since nothing is made up for it.
constexpr int kMaxWidth = 4096;

// The buffer of a caller who says that it holds the result.
class Buffer {
 public:
  explicit Buffer(WChar* start) : end_(start) {}
  void push_back(WChar unit) { *end_++ = unit; }
  void append(size_t count, WChar unit) { end_ = std::fill_n(end_, count, unit); }
  void append(const WChar* text, size_t length) { end_ = std::copy_n(text, length, end_); }
  WChar* end() const { return end_; }

 private:
  WChar* end_;
};

// What a precision leaves of a text: that many characters, none of them cut. An array without a
// terminator may be shown so, hence nothing is read behind them.
std::string_view first_characters(const char* text, int count) {
  size_t length = 0;
  for (; count > 0 && text[length]; --count) {
    const int more = U8_COUNT_TRAIL_BYTES(static_cast<uint8_t>(text[length]));
    ++length;
    for (int i = 0; i < more && U8_IS_TRAIL(text[length]); ++i) ++length;
  }
  return {text, length};
}
TextView first_characters(TextView text, int count) {
  size_t length = 0;
  for (; count > 0 && length < text.size(); --count) U16_FWD_1(text.data(), length, text.size());
  return text.substr(0, length);
}

template <class Char, class Output>
class Formatter {
 public:
  explicit Formatter(Output& output) : output_(output) {}

  template <class PatternChar>
  void run(const PatternChar* pattern, Arguments& arguments) {
    while (*pattern) {
      const PatternChar* start = pattern;
      while (*pattern && *pattern != '%') ++pattern;
      put(std::basic_string_view(start, pattern - start));
      if (!*pattern) return;
      start = pattern++;
      if (!convert(pattern, arguments)) {
        // Not a conversion: the percent sign is text.
        output_.push_back('%');
        pattern = start + 1;
      }
    }
  }

 private:
  template <class PatternChar>
  bool convert(const PatternChar*& p, Arguments& arguments) {
    if (*p == '%') {
      output_.push_back('%');
      ++p;
      return true;
    }
    Conversion c;
    read_flags(p, c);
    int width = read_number(p, arguments);
    if (width < 0) c.left = true, width = -std::max(width, -kMaxWidth);
    c.width = std::min(width, kMaxWidth);
    if (*p == '.') c.precision = read_number(++p, arguments);
    read_size(p, c);

    const int letter = *p < 0x80 ? static_cast<int>(*p) : 0;
    if (letter) ++p;
    switch (letter) {
      case 'd':
      case 'i':
        integer(c, next_signed(c, arguments));
        return true;
      case 'u':
        integer_digits(c, next_unsigned(c, arguments), 10, "", false);
        return true;
      case 'o':
        integer_digits(c, next_unsigned(c, arguments), 8, "", false);
        return true;
      case 'x':
      case 'X':
        integer_digits(c, next_unsigned(c, arguments), 16, c.alternate ? "0x" : "", letter == 'X');
        return true;
      case 'p':
        integer_digits(c, reinterpret_cast<uintptr_t>(va_arg(arguments.list, void*)), 16, "0x",
                       false);
        return true;
      case 'f':
      case 'F':
        real(c, va_arg(arguments.list, double), std::chars_format::fixed, false);
        return true;
      case 'e':
      case 'E':
        real(c, va_arg(arguments.list, double), std::chars_format::scientific, letter == 'E');
        return true;
      case 'g':
      case 'G':
        real(c, va_arg(arguments.list, double), std::chars_format::general, letter == 'G');
        return true;
      case 'c': {
        const char byte = static_cast<char>(va_arg(arguments.list, int));
        pad(c, std::string_view(&byte, 1));
        return true;
      }
      case 's':
        text(c, va_arg(arguments.list, const char*));
        return true;
      case 'S':
      case 'U':
        text(c, view(va_arg(arguments.list, const WChar*)));
        return true;
      case 'K':
        if (const WChar* unit = va_arg(arguments.list, const WChar*)) text(c, TextView(unit, 1));
        return true;
      default:
        return false;
    }
  }

  template <class PatternChar>
  static void read_flags(const PatternChar*& p, Conversion& c) {
    for (;; ++p) {
      if (*p == '-')
        c.left = true;
      else if (*p == '+')
        c.plus = true;
      else if (*p == ' ')
        c.blank = true;
      else if (*p == '0')
        c.zero = true;
      else if (*p == '#')
        c.alternate = true;
      else
        return;
    }
  }

  template <class PatternChar>
  static int read_number(const PatternChar*& p, Arguments& arguments) {
    if (*p == '*') {
      ++p;
      return va_arg(arguments.list, int);
    }
    int64_t value = 0;
    for (; *p >= '0' && *p <= '9'; ++p) value = std::min<int64_t>(value * 10 + *p - '0', INT32_MAX);
    return static_cast<int>(value);
  }

  template <class PatternChar>
  static void read_size(const PatternChar*& p, Conversion& c) {
    if (p[0] == 'I' && p[1] == '6' && p[2] == '4') {
      c.bytes = 8;
      p += 3;
    } else if (p[0] == 'l' && p[1] == 'l') {
      c.bytes = 8;
      p += 2;
    } else if (p[0] == 'h') {
      c.bytes = p[1] == 'h' ? 1 : 2;
      p += p[1] == 'h' ? 2 : 1;
    } else if (p[0] == 'l' || p[0] == 'L') {
      ++p;
    }
  }

  static int64_t next_signed(const Conversion& c, Arguments& arguments) {
    if (c.bytes == 8) return va_arg(arguments.list, int64_t);
    const int32_t value = va_arg(arguments.list, int32_t);
    return c.bytes == 4   ? value
           : c.bytes == 2 ? static_cast<int16_t>(value)
                          : static_cast<int8_t>(value);
  }

  static uint64_t next_unsigned(const Conversion& c, Arguments& arguments) {
    if (c.bytes == 8) return va_arg(arguments.list, uint64_t);
    const uint32_t value = va_arg(arguments.list, uint32_t);
    return c.bytes == 4   ? value
           : c.bytes == 2 ? static_cast<uint16_t>(value)
                          : static_cast<uint8_t>(value);
  }

  void integer(const Conversion& c, int64_t value) {
    const uint64_t magnitude =
        value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    integer_digits(c, magnitude, 10, value < 0 ? "-" : c.plus ? "+" : c.blank ? " " : "", false);
  }

  void integer_digits(const Conversion& c, uint64_t value, int base, std::string_view prefix,
                      bool upper) {
    char digits[24];
    char* end = std::to_chars(digits, std::end(digits), value, base).ptr;
    if (c.precision == 0 && value == 0) end = digits;
    const int shown = static_cast<int>(end - digits);
    const int wanted = std::min(c.precision, kMaxWidth);
    const size_t zeros = wanted > shown ? wanted - shown : 0;
    number(c, prefix, zeros, c.precision < 0, {digits, end}, upper);
  }

  void real(const Conversion& c, double value, std::chars_format form, bool upper) {
    // The longest fixed form has 309 digits before the point.
    char digits[320 + kMaxWidth];
    const int precision = c.precision < 0 ? 6 : std::min(c.precision, kMaxWidth);
    char* end = std::to_chars(digits, std::end(digits), std::fabs(value), form, precision).ptr;
    const char* sign = std::signbit(value) ? "-" : c.plus ? "+" : c.blank ? " " : "";
    number(c, sign, 0, std::isfinite(value), {digits, end}, upper);
  }

  // Sign or prefix, zeros and digits, in the width asked for.
  void number(const Conversion& c, std::string_view prefix, size_t zeros, bool may_fill_with_zeros,
              std::span<char> digits, bool upper) {
    const size_t length = prefix.size() + zeros + digits.size();
    size_t fill = c.width > length ? c.width - length : 0;
    if (c.zero && !c.left && may_fill_with_zeros) zeros += std::exchange(fill, 0);
    if (upper) std::ranges::transform(digits, digits.begin(), upper_case);
    if (!c.left) output_.append(fill, ' ');
    put(prefix);
    output_.append(zeros, '0');
    put(std::string_view(digits.data(), digits.size()));
    if (c.left) output_.append(fill, ' ');
  }

  void text(const Conversion& c, const char* bytes) {
    if (!bytes) bytes = "";
    const std::string_view shown =
        c.precision < 0 ? std::string_view(bytes) : first_characters(bytes, c.precision);
    if (sizeof(Char) == 1 || is_ascii(shown)) {
      pad(c, shown);
    } else if (std::optional<Text> wide = widen(shown)) {
      pad(c, TextView(*wide));
    } else {
      pad(c, shown);  // not UTF-8: each byte as the unit of the same value, so that nothing is lost
    }
  }

  void text(const Conversion& c, TextView units) {
    if (c.precision >= 0) units = first_characters(units, c.precision);
    if (sizeof(Char) == sizeof(WChar) || is_ascii(units)) {
      pad(c, units);
    } else {
      const std::string bytes = narrow(units).value_or(std::string());
      pad(c, std::string_view(bytes));
    }
  }

  template <class Unit>
  void pad(const Conversion& c, std::basic_string_view<Unit> shown) {
    const size_t fill = c.width > shown.size() ? c.width - shown.size() : 0;
    if (!c.left) output_.append(fill, ' ');
    put(shown);
    if (c.left) output_.append(fill, ' ');
  }

  // Unit for unit.
  template <class Unit>
  void put(std::basic_string_view<Unit> text) {
    if constexpr (std::is_same_v<Unit, Char>) {
      output_.append(text.data(), text.size());
    } else {
      for (Unit unit : text) output_.push_back(static_cast<Char>(std::make_unsigned_t<Unit>(unit)));
    }
  }

  static char upper_case(char letter) {
    return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
  }

  Output& output_;
};

template <class Char, class Output, class PatternChar>
void run(Output& output, const PatternChar* pattern, va_list arguments) {
  Arguments copy;
  va_copy(copy.list, arguments);
  Formatter<Char, Output>(output).run(pattern, copy);
  va_end(copy.list);
}

template <class Char, class PatternChar>
std::basic_string<Char> run(const PatternChar* pattern, va_list arguments) {
  std::basic_string<Char> result;
  result.reserve(2 * std::char_traits<PatternChar>::length(pattern));  // mostly enough
  run<Char>(result, pattern, arguments);
  return result;
}

template <class PatternChar>
int32_t run_into(WChar* to, const PatternChar* pattern, va_list arguments) {
  Buffer buffer(to);
  run<WChar>(buffer, pattern, arguments);
  *buffer.end() = 0;
  return static_cast<int32_t>(buffer.end() - to);
}

}  // namespace

int32_t format_into(WChar* to, const char* pattern, va_list arguments) {
  return run_into(to, pattern, arguments);
}

int32_t format_into(WChar* to, const WChar* pattern, va_list arguments) {
  return run_into(to, pattern, arguments);
}

std::string format(const char* pattern, va_list arguments) {
  return run<char>(pattern, arguments);
}

std::string format(const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  std::string result = run<char>(pattern, arguments);
  va_end(arguments);
  return result;
}

Text format_wide(const char* pattern, va_list arguments) {
  return run<WChar>(pattern, arguments);
}

Text format_wide(const WChar* pattern, va_list arguments) {
  return run<WChar>(pattern, arguments);
}

Text format_wide(const char* pattern, ...) {
  va_list arguments;
  va_start(arguments, pattern);
  Text result = run<WChar>(pattern, arguments);
  va_end(arguments);
  return result;
}

}  // namespace kob
