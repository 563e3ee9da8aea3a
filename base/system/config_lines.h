// The lines of a configuration file, whatever ends them: a line feed, a carriage return or both. A
// line beyond the limit goes on as a line of its own, so that a damaged file can't ask for endless
// memory.
#ifndef KOB_BASE_SYSTEM_CONFIG_LINES_H_
#define KOB_BASE_SYSTEM_CONFIG_LINES_H_

#include <string>
#include <string_view>

#include "base/system/path.h"

namespace kob {

class ConfigLines {
 public:
  // Reads the whole file; is_open tells whether that worked.
  ConfigLines(const std::string& path, size_t limit) : limit_(limit) {
    open_ = path::read_file(path, &contents_);
    rest_ = contents_;
  }
  ConfigLines(const ConfigLines&) = delete;

  bool is_open() const { return open_; }

  bool next(std::string_view* line) {
    if (rest_.empty()) return false;
    const size_t end = std::min(rest_.find_first_of("\r\n"), rest_.size());
    if (end > limit_) {
      *line = rest_.substr(0, limit_);
      rest_.remove_prefix(limit_);
      return true;
    }
    *line = rest_.substr(0, end);
    rest_.remove_prefix(end);
    if (rest_.starts_with("\r\n")) {
      rest_.remove_prefix(2);
    } else if (!rest_.empty()) {
      rest_.remove_prefix(1);
    }
    return true;
  }

 private:
  std::string contents_;
  std::string_view rest_;
  size_t limit_;
  bool open_ = false;
};

// Takes the next word off the text, with the blanks before it; empty at the end.
inline std::string_view take_word(std::string_view* text) {
  const size_t start = std::min(text->find_first_not_of(" \t"), text->size());
  text->remove_prefix(start);
  const std::string_view word = text->substr(0, text->find_first_of(" \t"));
  text->remove_prefix(word.size());
  return word;
}

inline std::string_view trim(std::string_view text, const char* blanks = " \t") {
  const size_t start = text.find_first_not_of(blanks);
  if (start == std::string_view::npos) return {};
  return text.substr(start, text.find_last_not_of(blanks) - start + 1);
}

// ASCII letters only, as all keywords of configuration files are.
inline char to_lower(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
inline bool equal_ignoring_case(std::string_view a, std::string_view b) {
  if (a.size() != b.size()) return false;
  for (size_t i = 0; i < a.size(); ++i) {
    if (to_lower(a[i]) != to_lower(b[i])) return false;
  }
  return true;
}
inline bool starts_ignoring_case(std::string_view text, std::string_view start) {
  return text.size() >= start.size() && equal_ignoring_case(text.substr(0, start.size()), start);
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_CONFIG_LINES_H_
