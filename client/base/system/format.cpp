/*
 * Builds text from printf-style patterns, as 8-bit or wide output. The format functions pass
 * through the free run(), which copies the argument list, to a Formatter that walks the pattern
 * once. Its convert() reads flags, width, precision and size, takes the argument and hands it to
 * integer_digits(), real() or text(), which end in pad(). Arguments are taken in the order of the
 * pattern, so a letter that does not fit its argument also spoils those after it.
 */
#include "client/base/system/format.h"

#include <charconv>
#include <cmath>

namespace kob {
namespace {

// va_list is an array on this platform, which decays when it is passed on; wrapped, it can be
// handed down by reference.
struct Arguments {
  va_list list;
};

// What stands between the percent sign and the letter. A precision of -1 means that none was
// given, which differs from 0: "%.0d" shows nothing for the value 0, "%d" shows "0".
struct Conversion {
  bool left = false, plus = false, blank = false, zero = false, alternate = false;
  size_t width = 0;
  int precision = -1;
  int bytes = 4;  // of an integer argument
};

// Widths come from patterns and arguments; beyond this they are a mistake, not a wish.
constexpr size_t kMaxWidth = 4096;

// Char is what comes out; the pattern may have another type. One object makes one text, as run()
// moves the output away.
template <class Char>
class Formatter {
 public:
  using String = std::basic_string<Char>;

  template <class PatternChar>
  String run(const PatternChar* pattern, Arguments& arguments) {
    while (*pattern) {
      if (*pattern != '%') {
        output_.push_back(static_cast<Char>(*pattern++));
        continue;
      }
      const PatternChar* start = pattern++;
      // A blank is a flag, so "100% done" holds the conversion "% d" and takes an integer; a
      // percent sign meant as text is written twice.
      if (!convert(pattern, arguments)) {
        // Not a conversion: the percent sign is text.
        output_.push_back('%');
        // Only the percent sign is consumed, so "%y" comes out as "%y". An argument that a star
        // took on the way stays taken.
        pattern = start + 1;
      }
    }
    return std::move(output_);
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
    for (;; ++p) {
      if (*p == '-') {
        c.left = true;
      } else if (*p == '+') {
        c.plus = true;
      } else if (*p == ' ') {
        c.blank = true;
      } else if (*p == '0') {
        c.zero = true;
      } else if (*p == '#') {
        c.alternate = true;
      } else {
        break;
      }
    }
    int width = number(p, arguments);
    if (width < 0) c.left = true, width = -width;
    c.width = std::min<size_t>(width, kMaxWidth);
    // A point without digits means 0. A negative value from a star stays negative and so counts as
    // no precision.
    if (*p == '.') c.precision = std::min<int>(number(++p, arguments), kMaxWidth);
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
        // The prefix keeps its small x: "%#X" of 255 gives "0xFF". The value 0 has it, too: "0x0".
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
        // By way of unsigned char, so that byte 0xE9 becomes the unit 0x00E9 and is not extended
        // by its sign.
        const char unit = static_cast<char>(va_arg(arguments.list, int));
        pad(c, String(1, static_cast<Char>(static_cast<unsigned char>(unit))));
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
        // One unit, taken by pointer. Null adds nothing, not even the blanks of the width.
        if (const WChar* unit = va_arg(arguments.list, const WChar*)) text(c, TextView(unit, 1));
        return true;
      default:
        return false;
    }
  }

  template <class PatternChar>
  static int number(const PatternChar*& p, Arguments& arguments) {
    if (*p == '*') {
      ++p;
      // The lower bound lets convert() negate the width: the smallest int has no positive
      // counterpart.
      return std::max(va_arg(arguments.list, int), -static_cast<int>(kMaxWidth));
    }
    int value = 0;
    // Cutting after each digit keeps the product from overflowing: "99999" goes 9, 99, 999, 4096,
    // 4096.
    for (; *p >= '0' && *p <= '9'; ++p) value = std::min<int>(value * 10 + (*p - '0'), kMaxWidth);
    return value;
  }

  // One "l" leaves the size at 4 bytes: "%ld" takes a 32-bit integer, and 64 bits need "ll" or
  // "I64".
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
    // Smaller integers arrive as int and are cut here: "%hd" of 65537 gives 1.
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
    // Negated as unsigned, since the smallest int64_t has no positive counterpart.
    const uint64_t magnitude =
        value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    integer_digits(c, magnitude, 10, value < 0 ? "-" : c.plus ? "+" : c.blank ? " " : "", false);
  }

  void integer_digits(const Conversion& c, uint64_t value, int base, std::string_view prefix,
                      bool upper) {
    char digits[24];
    const char* end = std::to_chars(digits, std::end(digits), value, base).ptr;
    std::string_view shown(digits, end - digits);
    if (c.precision == 0 && value == 0) shown = {};
    size_t zeros = c.precision > static_cast<int>(shown.size()) ? c.precision - shown.size() : 0;
    const size_t length = prefix.size() + shown.size();
    // The zeros go between sign or prefix and digits, and only without a precision: "%06d" of -42
    // has length 3 and gets 3 zeros, "-00042".
    if (c.zero && !c.left && c.precision < 0 && c.width > length) zeros = c.width - length;
    String result(prefix.begin(), prefix.end());
    result.append(zeros, '0');
    for (char digit : shown) result.push_back(upper ? upper_case(digit) : digit);
    pad(c, result);
  }

  void real(const Conversion& c, double value, std::chars_format form, bool upper) {
    const int precision = c.precision < 0 ? 6 : c.precision;
    // The longest fixed form has 309 digits before the point.
    std::string digits(320 + precision, '\0');
    // The sign is left out here and taken from the sign bit below, so that -0.0 keeps its minus.
    const auto end = std::to_chars(digits.data(), digits.data() + digits.size(), std::fabs(value),
                                   form, precision)
                         .ptr;
    digits.resize(end - digits.data());

    String result;
    if (std::signbit(value)) {
      result.push_back('-');
    } else if (c.plus) {
      result.push_back('+');
    } else if (c.blank) {
      result.push_back(' ');
    }
    // Infinity and NaN get blanks instead. "%08.2f" of -3.14159 has a sign and four characters, so
    // three zeros make it "-0003.14".
    if (c.zero && !c.left && std::isfinite(value) && c.width > result.size() + digits.size()) {
      result.append(c.width - result.size() - digits.size(), '0');
    }
    for (char digit : digits) result.push_back(upper ? upper_case(digit) : digit);
    pad(c, result);
  }

  void text(const Conversion& c, const char* bytes) {
    if (!bytes) bytes = "";
    // With a precision no byte beyond it is read, so the text needs no terminator then. It counts
    // bytes, also for wide output, and may cut a UTF-8 character in two.
    const size_t length = c.precision < 0 ? strlen(bytes) : strnlen(bytes, c.precision);
    if constexpr (sizeof(Char) == 1) {
      pad(c, std::string_view(bytes, length));
    } else if (std::optional<Text> wide = widen({bytes, length})) {
      pad(c, TextView(*wide));
    } else {
      // Not UTF-8: each byte as the unit of the same value, so that nothing gets lost.
      pad(c, Text(reinterpret_cast<const unsigned char*>(bytes),
                  reinterpret_cast<const unsigned char*>(bytes) + length));
    }
  }

  // The precision counts bytes of the converted text in narrow output, but units in wide output.
  // Text that can't be converted counts as empty; the width still applies.
  void text(const Conversion& c, TextView units) {
    if constexpr (sizeof(Char) == 1) {
      std::string bytes = narrow(units).value_or(std::string());
      if (c.precision >= 0 && bytes.size() > static_cast<size_t>(c.precision))
        bytes.resize(c.precision);
      pad(c, std::string_view(bytes));
    } else {
      pad(c, c.precision < 0 ? units : units.substr(0, c.precision));
    }
  }

  void pad(const Conversion& c, std::basic_string_view<Char> shown) {
    const size_t fill = c.width > shown.size() ? c.width - shown.size() : 0;
    if (!c.left) output_.append(fill, ' ');
    output_.append(shown);
    if (c.left) output_.append(fill, ' ');
  }

  static char upper_case(char letter) {
    return letter >= 'a' && letter <= 'z' ? static_cast<char>(letter - 'a' + 'A') : letter;
  }

  String output_;
};

template <class Char, class PatternChar>
std::basic_string<Char> run(const PatternChar* pattern, va_list arguments) {
  Arguments copy;
  // Reading from a va_list uses it up; the copy leaves the caller's as it was.
  va_copy(copy.list, arguments);
  auto result = Formatter<Char>().run(pattern, copy);
  va_end(copy.list);
  return result;
}

}  // namespace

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
