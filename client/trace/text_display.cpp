#include "client/trace/text_display.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>

#include "base/system/codepage.h"
#include "base/system/format.h"
#include "base/thread/kept_by_thread.h"
#include "client/trace/printer.h"
#include "client/trace/traced.h"

namespace kob::trace {
namespace {

constexpr uint32_t kEncodings = 0xf, kForms = 0xff0500;
constexpr uint32_t kTexts = GXS_WSTR_UTF8_TEXT | GXS_WSTR_ANSI_TEXT | GXS_WSTR_SCSU_TEXT;
constexpr uint32_t kNumbers = GXS_WSTR_OCTAL | GXS_WSTR_DECIMAL | GXS_WSTR_HEX;

struct Display {
  uint32_t encoding = GXS_WSTR_UTF8, form = GXS_WSTR_UTF8_TEXT;
};

Display display_of(uint32_t format) {
  if (static_cast<int32_t>(format) <= 0) return {};
  const bool one_encoding = std::popcount(format & kEncodings) == 1;
  Display d{one_encoding ? format & kEncodings : uint32_t{GXS_WSTR_UTF8}, format & kForms};
  if (format & GXS_WSTR_ANSI_TEXT) d.encoding = GXS_WSTR_ANSI;
  if (format & GXS_WSTR_SCSU_TEXT) d.encoding = GXS_WSTR_SCSU;
  if (format & GXS_WSTR_UTF8_TEXT) d.encoding = GXS_WSTR_UTF8;
  int numbers = 0;
  if ((format & GXS_WSTR_UTF16_TEXT) || d.encoding == GXS_WSTR_UTF16) {
    d.encoding = GXS_WSTR_UTF16;
    numbers = std::popcount(
        format & (kNumbers | GXS_WSTR_BYTE_OCTAL | GXS_WSTR_BYTE_DECIMAL | GXS_WSTR_BYTE_HEX));
  } else {
    // Where the units are bytes, both kinds of numbers are one.
    const auto either = [&](uint32_t number, uint32_t byte_number) {
      if (!(format & (number | byte_number))) return;
      d.form |= number;
      ++numbers;
    };
    either(GXS_WSTR_OCTAL, GXS_WSTR_BYTE_OCTAL);
    either(GXS_WSTR_DECIMAL, GXS_WSTR_BYTE_DECIMAL);
    either(GXS_WSTR_HEX, GXS_WSTR_BYTE_HEX);
  }
  if (numbers != 1 && !one_encoding) d.form = GXS_WSTR_UTF8_TEXT;
  return d;
}

std::string name_of(const Display& d) {
  std::string name = d.encoding == GXS_WSTR_UTF16  ? "UTF16"
                     : d.encoding == GXS_WSTR_ANSI ? "ANSI"
                     : d.encoding == GXS_WSTR_SCSU ? "SCSU"
                                                   : "UTF8";
  constexpr struct {
    uint32_t form;
    const char* name;
  } kNames[] = {{GXS_WSTR_BYTE_OCTAL, "_ByteOct"},   {GXS_WSTR_OCTAL, "_Oct"},
                {GXS_WSTR_DECIMAL, "_Dec"},          {GXS_WSTR_HEX, "_Hex"},
                {GXS_WSTR_BYTE_DECIMAL, "_ByteDec"}, {GXS_WSTR_BYTE_HEX, "_ByteHex"}};
  if (d.form & kTexts) return name;
  for (const auto& known : kNames) {
    if (d.form & known.form) return name + known.name;
  }
  return name;
}

std::string unit_dump(TextView units, uint32_t form) {
  const char* pattern = form & GXS_WSTR_HEX       ? "U+%-4.4x "
                        : form & GXS_WSTR_OCTAL   ? "U+%-6.6o "
                        : form & GXS_WSTR_DECIMAL ? "U+%-5.5d "
                                                  : nullptr;
  const char* byte_pattern = form & GXS_WSTR_BYTE_HEX       ? "%-2.2x%-2.2x "
                             : form & GXS_WSTR_BYTE_OCTAL   ? "\\%-3.3o\\%-3.3o "
                             : form & GXS_WSTR_BYTE_DECIMAL ? "%-3.3d %-3.3d  "
                                                            : nullptr;
  std::string dump;
  for (WChar unit : units) {
    uint8_t bytes[sizeof unit];
    std::memcpy(bytes, &unit, sizeof unit);
    if (pattern) {
      dump += format(pattern, unit);
    } else if (byte_pattern) {
      dump += format(byte_pattern, bytes[0], bytes[1]);
    }
  }
  return dump;
}

std::string encoded(TextView units, uint32_t encoding) {
  if (encoding != GXS_WSTR_SCSU) return narrow(units).value_or("");  // the code page is UTF-8
  int32_t status = GXE_SUCCESS, count = 0;
  void* converter = GXS_ucnv_open("SCSU", &status);
  if (status != GXE_SUCCESS) return {};
  std::string bytes(units.size() * 6 + 1, '\0');
  status = GXS_ucnv_fromWChars(converter, bytes.data(), static_cast<int32_t>(bytes.size()),
                               units.data(), static_cast<int32_t>(units.size()), &count);
  GXS_ucnv_close(converter);
  bytes.resize(status == GXE_SUCCESS ? std::max(count, 0) : 0);
  return bytes;
}

std::string display(const WChar* text, int32_t length, uint32_t wanted) {
  if (!text) return "<null>";
  if (length == 0) return {};
  TextView units =
      length < 0 ? view(text) : TextView(text, std::find(text, text + length, u'\0') - text);
  const bool is_cut = length > 0 && units.size() == static_cast<size_t>(length) && text[length];
  const Display d = display_of(wanted);
  std::string shown;
  if (d.encoding == GXS_WSTR_UTF16) {
    shown = unit_dump(units, d.form);
  } else {
    shown = encoded(units, d.encoding);
    if (shown.empty() && !units.empty()) return {};
    if (!(d.form & kTexts) && (d.form & kNumbers)) {
      const char* pattern = d.form & GXS_WSTR_HEX     ? "%-2.2x"
                            : d.form & GXS_WSTR_OCTAL ? "\\%-3.3o"
                                                      : "%-3.3d ";
      std::string dump;
      for (char byte : shown) dump += format(pattern, static_cast<uint8_t>(byte));
      shown = dump;
    } else {
      return is_cut ? shown + "..." : shown;
    }
  }
  while (!shown.empty() && shown.back() == ' ') shown.pop_back();
  return is_cut ? shown + "..." : shown;
}

char* fill(const WChar* text, char* buffer, bool quotes) {
  if (!buffer) return nullptr;
  try {
    std::strcpy(buffer, text ? utf8(view(text), quotes).c_str() : "<null>");
  } catch (const std::bad_alloc&) {
    *buffer = 0;
  }
  return buffer;
}

constexpr int32_t kMostTabs = 95;

std::string columns(int64_t width) {
  return std::string(std::min<int64_t>(width / 8, kMostTabs), '\t') + std::string(width % 8, ' ');
}

}  // namespace
}  // namespace kob::trace

using namespace kob;
using namespace kob::trace;

char* SSTR_to_buffer(const WChar* text, char* buffer) {
  return fill(text, buffer, false);
}
char* GXS_sstr_to_buffer(const WChar* text, char* buffer) {
  return fill(text, buffer, true);
}
const char* SSTR(const WChar* text) {
  thread_local char buffer[1024];
  return fill(text, buffer, false);
}
const char* GXS_sstr(const WChar* text) {
  thread_local char buffer[1024];
  return fill(text, buffer, true);
}

int32_t GXS_get_wstr_format(uint32_t format, uint32_t* encoding, uint32_t* form, char* name) {
  const Display d = display_of(format);
  if (encoding) *encoding = d.encoding;
  if (form) *form = d.form;
  if (name) std::strcpy(name, name_of(d).c_str());
  return GXE_SUCCESS;
}

const char* GXS_wsstr(const WChar* text, int32_t length, uint32_t format) {
  struct Shown {
    std::string text;
  };
  try {
    std::string& shown = kept_by_thread<Shown>().text;
    shown = display(text, length, format);
    return shown.c_str();
  } catch (const std::bad_alloc&) {
    return "";
  }
}

void GX_list_wstr(FILE* file, const char* label, const WChar* text, int32_t length, uint32_t format,
                  int32_t show_format, const char* indent) {
  detail::guarded([&] {
    const std::string prefix = show_format ? '[' + name_of(display_of(format)) + "] " : "";
    const std::string shown = display(text, length, format);
    print(file, "%s", indent);
    if (label && *label) print(file, "%-16.16s ", label);
    print(file, "%s%s\n", prefix.c_str(), shown.c_str());
  });
}

void GX_list_hex_buffer(FILE* file, const void* bytes, uint32_t length, uint32_t limit,
                        const char* indent) {
  const uint32_t shown = std::min(length, limit);
  print(file, "%sBufferInfo:\t[%u/%u]", indent, shown, length);
  if (!bytes) return print(file, "\n%sBufferInHex:\t<null>\n", indent);
  print(file, "  Address@%p \n%sBufferInHex:\t\"", bytes, indent);
  for (uint32_t i = 0; i < shown; ++i) print(file, "%2.2X", static_cast<const uint8_t*>(bytes)[i]);
  print(file, length > shown ? "...\"\n" : "\"\n");
}

void GX_list_text_buffer(FILE* file, const char* text, uint32_t length, uint32_t limit,
                         const char* indent) {
  const uint32_t shown = std::min(length, limit);
  print(file, "%sBufferInfo:\t[%u/%u]\n", indent, shown, length);
  if (!text) return print(file, "%sBufferText:\t<null>\n", indent);
  print(file, "%sBufferText:\t\"", indent);
  put(file, std::string_view(text, strnlen(text, shown)));
  print(file, length > shown ? "...\"\n" : "\"\n");
}

void GX_list_envelope(FILE* file, const GX_ENVELOPE* envelope, int32_t check, const char* indent) {
  if (envelope) detail::guarded([&] { Printer(file, indent).envelope(*envelope, check != 0); });
}
void GX_list_range(FILE* file, double min, double max, const char* axis, const char* indent) {
  detail::guarded([&] { Printer(file, indent).range(axis, min, max); });
}

int32_t GXS_make_indent(char* indent, const char* base, int32_t extra) try {
  if (!indent) return 0;
  *indent = 0;
  const std::string_view given = base ? base : "";
  int64_t width = extra;
  bool blank = true;
  for (char c : given) {
    width += c == '\t' ? 8 : 1;
    blank = blank && (c == '\t' || c == ' ');
  }
  if (width < 1) return 0;
  std::string made;
  if (blank) {
    made = columns(width);
  } else if (extra < 0) {
    const int64_t left = static_cast<int64_t>(given.size()) + extra;
    made = given.substr(0, std::max<int64_t>(left, 0));
    width = static_cast<int64_t>(made.size());
  } else {
    made = std::string(given) + columns(extra);
  }
  std::strcpy(indent, made.c_str());
  return static_cast<int32_t>(std::min<int64_t>(width, INT32_MAX));
} catch (const std::bad_alloc&) {
  return 0;
}
