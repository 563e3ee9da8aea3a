/*
 * Turns wide texts, dates, envelopes and nested indents into the bytes of a listing. The show
 * overloads make one string and hand it to put; those for wide text get theirs from utf8, which
 * keeps the length limit. Nothing here changes a printer: nested returns another one for the same
 * stream.
 */
#include "client/trace/printer.h"

#include <algorithm>
#include <cstring>

#include "base/system/format.h"
#include "base/system/whole_characters.h"
#include "client/trace/value_texts.h"

namespace kob::trace {
namespace {

// The listings take this many units, and this many bytes of them.
constexpr size_t kLongest = 1023, kLongestQuoted = 1021, kCut = 3 /* the points */;

std::string date_or_invalid(const std::string& text) {
  return text.empty() ? "Invalid date data" : text;
}

}  // namespace

std::string trimmed(double value, int decimals) {
  std::string text = format("%.*f", decimals, value);
  const size_t point = text.find('.');
  // Without decimals there is no point, and the zeros of 100 must stay. Otherwise one digit is
  // kept behind it: 2.500 becomes 2.5 and 2.000 becomes 2.0.
  if (point == text.npos) return text;
  while (text.size() > point + 2 && text.back() == '0') text.pop_back();
  return text;
}

std::string utf8(TextView text, bool quotes) {
  const size_t longest = quotes ? kLongestQuoted : kLongest;
  TextView shown = text.substr(0, longest);
  // Half a surrogate pair would spoil the whole text.
  if (shown.size() < text.size() && (shown.back() & 0xfc00) == 0xd800) shown.remove_suffix(1);
  std::optional<std::string> bytes = narrow(shown);
  if (!bytes) return format("Error %d converting UTF16 to UTF8", GXE_CODEPAGE_CONVERSION);
  // With quotes, 1022 ASCII units are 1021 bytes by now, so the bytes alone wouldn't tell that
  // something is missing.
  if (text.size() > longest || bytes->size() > longest) {
    // 1021 - 3 - 1 = 1017 with quotes, 1023 - 3 = 1020 without.
    const size_t room = longest - kCut - (quotes ? 1 : 0);
    // A cut within a character of several bytes would leave broken UTF-8.
    bytes->resize(whole_characters(*bytes, room).size());
    *bytes += "...";
  }
  return quotes ? '"' + *bytes + '"' : *bytes;
}

Printer Printer::nested() const {
  size_t width = 2;
  for (char c : indent_) width += c == '\t' ? 8 : 1;
  return Printer(file_, std::string(width, ' ').c_str());
}

void Printer::show(const Quoted& text) const {
  put(file_, text.present ? utf8(text.text, true) : "<null>");
}
void Printer::show(TextView text) const {
  put(file_, utf8(text));
}
void Printer::show(const WChar* text) const {
  put(file_, text ? utf8(view(text)) : "<null>");
}
void Printer::show(Time time) const {
  char text[64];
  GXS_timestr(time.seconds, text, sizeof text, "%c");
  put(file_, date_or_invalid(text));
}
void Printer::show(OleDate date) const {
  // Written this way round, the test also turns away NaN.
  if (!(date.date > 0)) return;
  char text[64];
  GXS_oledatestr(date.date, text, sizeof text, "%c");
  put(file_, text);
}

void Printer::quoted_list(WChar* const* texts, int64_t count, const char* between) const {
  const char* before = "";
  for (const WChar* text : items(texts, count)) {
    put(file_, before);
    show(quoted(text));
    before = between;
  }
}

void Printer::envelope(const GX_ENVELOPE& e, bool check) const {
  if (check && (e.minx > e.maxx || e.miny > e.maxy)) return (*this)("<EMPTY>\n");
  range("X", e.minx, e.maxx);
  range("Y", e.miny, e.maxy);
}

void Printer::range(const char* axis, double min, double max) const {
  print(file_, "%sMin%s:%16.5f, Max%s:%16.5f\n", indent(), axis, min, axis, max);
}

}  // namespace kob::trace
