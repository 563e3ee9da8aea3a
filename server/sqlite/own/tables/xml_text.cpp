#include "own/tables/xml_text.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

constexpr std::string_view kRawBegin = "<![CDATA[", kRawEnd = "]]>";

// Up to the bracket that ends a tag or a declaration. Values in quotes may have such brackets, and
// a declaration has others inside of its own. npos when there is no end.
size_t end_of_tag(std::string_view xml) {
  char quote = 0;
  int depth = 0;
  for (size_t i = 0; i < xml.size(); ++i) {
    const char c = xml[i];
    if (quote) {
      if (c == quote) quote = 0;
    } else if (c == '"' || c == '\'') {
      quote = c;
    } else if (c == '<') {
      ++depth;
    } else if (c == '>' && --depth == 0) {
      return i + 1;
    }
  }
  return xml.npos;
}

// Whoever writes a text chooses its signs, and a store is locked while they are read: so the time
// must grow with the length alone, however many of them have no end.
class Markup {
 public:
  // Of what begins here with "<". That is 1, the sign itself, when there is no end.
  size_t length(std::string_view xml) {
    for (Kind& kind : kinds_) {
      if (!xml.starts_with(kind.begin)) continue;
      const size_t found = kind.is_endless ? xml.npos : xml.find(kind.end, kind.begin.size());
      kind.is_endless = found == xml.npos;  // and so is each that comes later
      return kind.is_endless ? 1 : found + kind.end.size();
    }
    // Behind a lone "<" tags can still have their ends.
    if (endless_tags_ == kMostEndlessTags) return 1;
    const size_t end = end_of_tag(xml);
    endless_tags_ += end == xml.npos;
    return end == xml.npos ? 1 : end;
  }

 private:
  static constexpr int kMostEndlessTags = 20;
  struct Kind {
    std::string_view begin, end;
    bool is_endless = false;
  } kinds_[2] = {{"<!--", "-->"}, {"<?", "?>"}};
  int endless_tags_ = 0;
};

std::string character(uint32_t code) {
  if (code > 0x10ffff) return "";
  if (code < 0x10000) return to_utf8(std::u16string(1, static_cast<char16_t>(code)));
  code -= 0x10000;
  return to_utf8(std::u16string{static_cast<char16_t>(0xd800 + (code >> 10)),
                                static_cast<char16_t>(0xdc00 + (code & 0x3ff))});
}

// What a name between "&" and ";" stands for.
std::string character(std::string_view name) {
  constexpr std::pair<std::string_view, const char*> kNames[] = {
      {"amp", "&"}, {"lt", "<"}, {"gt", ">"}, {"quot", "\""}, {"apos", "'"}};
  for (const auto& [known, meaning] : kNames)
    if (name == known) return meaning;
  if (!name.starts_with('#')) return " ";
  const bool is_hexadecimal = name.substr(1).starts_with('x');
  const char *const begin = name.data() + 1 + is_hexadecimal, *const end =
                                                                  name.data() + name.size();
  uint32_t code = 0;
  const auto read = std::from_chars(begin, end, code, is_hexadecimal ? 16 : 10);
  return read.ptr == end && read.ec == std::errc() ? character(code) : " ";
}

}  // namespace

std::string text_of_xml(std::string_view xml) {
  constexpr size_t kLongestName = 64;
  std::string text;
  Markup markup;
  while (!xml.empty()) {
    size_t length = std::min(xml.find_first_of("<&"), xml.size());
    if (length > 0) {
      text += xml.substr(0, length);
    } else if (xml.starts_with(kRawBegin)) {
      const size_t end = std::min(xml.find(kRawEnd), xml.size());
      text += xml.substr(kRawBegin.size(), end - kRawBegin.size());
      length = std::min(end + kRawEnd.size(), xml.size());
    } else if (xml.front() == '<') {
      length = markup.length(xml);
      text += ' ';
    } else {
      const size_t end = xml.substr(0, kLongestName).find(';');
      const bool is_reference =
          end != xml.npos && xml.substr(0, end).find_first_of(" \t\r\n<") == xml.npos;
      text += is_reference ? character(xml.substr(1, end - 1)) : "&";
      length = is_reference ? end + 1 : 1;
    }
    xml.remove_prefix(length);
  }
  return text;
}

}  // namespace kob::store
