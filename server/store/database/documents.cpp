#include "server/store/database/documents.h"

#include <iconv.h>

#include <cerrno>
#include <optional>

#include "server/store/database/texts.h"

namespace kob::store {
namespace {

constexpr char kUtf8[] = "UTF-8";

// Some programs begin a document in UTF-8 with a mark, too. PostgreSQL takes none there, so that it
// waits in a comment at the end.
constexpr std::string_view kMark = "\xef\xbb\xbf", kMarkAtEnd = "<!--\xef\xbb\xbf-->";

// The line without its end, or nothing.
std::string_view first_line(std::string_view document) {
  constexpr std::string_view kBegin = "<?xml", kBlanks = " \t\r\n";
  const size_t end = document.find("?>");
  const bool is_there = document.starts_with(kBegin) && end != document.npos &&
                        kBlanks.find(document[kBegin.size()]) != kBlanks.npos;
  return is_there ? document.substr(0, end) : std::string_view();
}

// What the line tells, or nothing. iconv takes more than names, such as "//TRANSLIT".
std::string named_set(std::string_view line) {
  constexpr std::string_view kName = "encoding", kLetters =
                                                     "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrs"
                                                     "tuvwxyz0123456789._-";
  const size_t place = line.find(kName);
  if (place == line.npos) return {};
  const size_t quote = line.find_first_of("\"'", place);
  if (quote == line.npos) return {};
  const size_t end = line.find(line[quote], quote + 1);
  if (end == line.npos) return {};
  const std::string_view name = line.substr(quote + 1, end - quote - 1);
  return name.find_first_not_of(kLetters) == name.npos ? std::string(name) : "";
}

// The set that a document is in when it is not UTF-8, or nothing. Those with two bytes for each
// character begin with a mark.
std::string other_set(std::string_view document) {
  if (document.starts_with("\xff\xfe") || document.starts_with("\xfe\xff")) return "UTF-16";
  std::string name = named_set(first_line(document));
  return is_same_word(name, kUtf8) || is_same_word(name, "utf8") ? "" : name;
}

// Nothing for a character that one of the two doesn't have.
std::optional<std::string> convert(std::string_view text, const char* from, const char* to) {
  const iconv_t converter = iconv_open(to, from);
  // NOLINTNEXTLINE: (iconv_t)-1 says that there is none
  if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
  std::string result;
  char* input = const_cast<char*>(text.data());
  size_t left = text.size();
  // At the end a set with shifts gets back to where it began.
  for (bool is_end = false; !is_end;) {
    char part[4096];
    char* output = part;
    size_t room = sizeof part;
    is_end = left == 0;
    const size_t code = is_end ? iconv(converter, nullptr, nullptr, &output, &room)
                               : iconv(converter, &input, &left, &output, &room);
    // A positive number counts characters that others took the place of.
    const bool is_full = code == static_cast<size_t>(-1) && errno == E2BIG;
    if (code != 0 && !is_full) {
      iconv_close(converter);
      return std::nullopt;
    }
    result.append(part, sizeof part - room);
  }
  iconv_close(converter);
  return result;
}

}  // namespace

std::string document_in_utf8(std::string_view document) {
  if (document.starts_with(kMark))
    return std::string(document.substr(kMark.size())).append(kMarkAtEnd);
  const std::string set = other_set(document);
  const auto text = set.empty() ? std::nullopt : convert(document, set.c_str(), kUtf8);
  return text.value_or(std::string(document));
}

std::string document_of(std::string_view stored) {
  if (stored.ends_with(kMarkAtEnd))
    return std::string(kMark).append(stored.substr(0, stored.size() - kMarkAtEnd.size()));
  const std::string set = other_set(stored);
  if (set.empty()) return std::string(stored);
  if (auto document = convert(stored, kUtf8, set.c_str())) return *std::move(document);
  return std::string(stored.substr(first_line(stored).size() + 2));
}

}  // namespace kob::store
