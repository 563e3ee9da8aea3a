#include "base/system/file_search.h"

#include <dirent.h>
#include <sys/stat.h>
#include <unicode/utf8.h>

#include <string_view>

#include "base/system/path.h"

namespace {

// A name by its characters, its ASCII letters in upper case. A byte that belongs to none counts as
// one of its own, since any bytes can name a file.
std::u32string characters(std::string_view text) {
  std::u32string result;
  for (size_t i = 0; i < text.size();) {
    const size_t start = i;
    UChar32 point;
    U8_NEXT(text.data(), i, text.size(), point);
    if (point < 0) {
      point = 0x110000 + static_cast<uint8_t>(text[start]);
      i = start + 1;
    }
    result.push_back(point >= 'a' && point <= 'z' ? point - 'a' + 'A' : point);
  }
  return result;
}

// Matches one character against the class behind a "[", and moves the pattern behind its "]".
bool match_class(std::u32string_view* pattern, char32_t c) {
  std::u32string_view p = *pattern;
  bool found = false;
  while (!p.empty() && p[0] != ']') {
    if (p[0] == '\\' && p.size() > 1) p.remove_prefix(1);
    const char32_t low = p[0];
    p.remove_prefix(1);
    char32_t high = low;
    if (p.size() > 1 && p[0] == '-' && p[1] != ']') {
      p.remove_prefix(1);
      if (p[0] == '\\' && p.size() > 1) p.remove_prefix(1);
      high = p[0];
      p.remove_prefix(1);
    }
    found |= c >= low && c <= high;
  }
  if (p.empty()) return false;  // no end
  *pattern = p.substr(1);
  return found;
}

// `classes` also gives "[" and "\" their meaning.
bool matches(std::u32string_view pattern, std::u32string_view name, bool classes) {
  // Where to go on after the last "*", should what follows it not match here: without this, names
  // with many wildcards take time without end.
  std::u32string_view star_pattern, star_name;
  bool star = false;
  while (true) {
    if (!pattern.empty() && pattern[0] == '*') {
      pattern.remove_prefix(1);
      star = true;
      star_pattern = pattern;
      star_name = name;
      continue;
    }
    if (pattern.empty() && name.empty()) return true;
    if (!pattern.empty() && !name.empty()) {
      std::u32string_view rest = pattern.substr(1);
      bool one = pattern[0] == '?' || pattern[0] == name[0];
      if (classes && pattern[0] == '[') {
        one = match_class(&rest, name[0]);
      } else if (classes && pattern[0] == '\\' && !rest.empty()) {
        one = rest[0] == name[0];
        rest.remove_prefix(1);
      }
      if (one) {
        pattern = rest;
        name.remove_prefix(1);
        continue;
      }
    }
    if (!star || star_name.empty()) return false;
    star_name.remove_prefix(1);
    name = star_name;
    pattern = star_pattern;
  }
}

}  // namespace

struct FileSearch::Folder {
  explicit Folder(std::string where)
      : path(std::move(where)), entries(opendir(path.c_str()), closedir) {}

  // A file in "." is known by its name alone.
  std::string full(const char* name) const {
    return path == "." ? name : kob::path::join(path, name);
  }

  std::string path;
  std::unique_ptr<DIR, int (*)(DIR*)> entries;
};

FileSearch::FileSearch(KobString& message) : message(message) {}
FileSearch::~FileSearch() = default;

void FileSearch::start(const char* name, bool all_below) {
  recursive = all_below;
  folders.clear();
  if (!name || !*name) throw "No search name specified.";
  // A backslash of the pattern is no separator, so only the last "/" counts where there is one.
  const std::string_view whole = name;
  const size_t slash = whole.rfind('/');
  const size_t cut = slash != std::string_view::npos ? slash
                     : recursive                     ? std::string_view::npos
                                                     : whole.rfind('\\');
  const std::string_view file = cut == std::string_view::npos ? whole : whole.substr(cut + 1);
  if (file.empty()) {
    message.reset();
    message.concat("Invalid filename ", name);
    throw static_cast<const char*>(message.getString());
  }
  pattern = characters(!recursive && file == "*.*" ? "*" : file);
  std::string folder = ".";
  if (cut != std::string_view::npos) {
    folder = whole.substr(0, cut);
    while (!folder.empty() && kob::path::is_separator(folder.back())) folder.pop_back();
    if (folder.empty()) folder = "/";
  }
  folders.push_back(std::make_unique<Folder>(std::move(folder)));
}

const char* FileSearch::next() {
  while (!folders.empty()) {
    Folder& current = *folders.back();
    const dirent* entry = current.entries ? readdir(current.entries.get()) : nullptr;
    if (!entry) {
      folders.pop_back();
      continue;
    }
    const std::string_view name = entry->d_name;
    if (recursive) {
      if (name == "." || name == "..") continue;
      const std::string path = kob::path::join(current.path, name);
      struct stat file, link;
      if (lstat(path.c_str(), &link) != 0) continue;
      if (S_ISDIR(link.st_mode)) {
        folders.push_back(std::make_unique<Folder>(path));
        continue;
      }
      // A link to a folder is no file, and followed it could lead around for ever.
      if (S_ISLNK(link.st_mode) && stat(path.c_str(), &file) == 0 && S_ISDIR(file.st_mode))
        continue;
    }
    if (matches(pattern, characters(name), recursive)) {
      result = current.full(entry->d_name);
      return result.c_str();
    }
  }
  return nullptr;
}
