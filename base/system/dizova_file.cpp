#include "base/system/dizova_file.h"

#include <fcntl.h>
#include <limits.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <random>
#include <span>
#include <vector>

#include "base/system/config_lines.h"
#include "base/system/text.h"
#include "base/system/wide_string.h"

namespace kob {
namespace {

constexpr size_t kMaxName = 31;
constexpr size_t kMaxValue = 8001;  // what the records take
// The longest value, each character of three bytes or escaped, with its name.
constexpr size_t kMaxLine = 3 * kMaxValue + 100;

struct FileParameter {
  std::string name, value;
};
struct Keyword {
  std::string name;
  std::vector<FileParameter> parameters;
};

// A fault that ends the reading, told on standard error where it was found.
struct InvalidData {};

// "## Storage of production" is a comment: the name stands directly behind the signs.
bool is_header(std::string_view line) {
  return line.size() > 2 && line.starts_with("##") && line.find_first_of("# \t", 2) != 2;
}

std::string_view first_word(std::string_view text) {
  return text.substr(0, text.find_first_of(" \t"));
}

size_t length_of(std::string_view text) {
  const auto wide = widen(text);
  return wide ? wide->size() : text.size();
}

// Finds a quote that no backslash stands before, or npos.
size_t find_quote(std::string_view text, size_t from = 0) {
  for (size_t i = from; i < text.size(); ++i) {
    if (text[i] == '\\' && i + 1 < text.size() && text[i + 1] == '"') {
      ++i;
    } else if (text[i] == '"') {
      return i;
    }
  }
  return std::string_view::npos;
}

// The line without its comment. A "#" in quotes is text, as in "TABLESPACE D#1"; where the quotes
// are not closed on this line it begins a comment.
std::string_view without_comment(std::string_view line, bool in_quotes) {
  size_t at = 0;
  while (at < line.size()) {
    const size_t quote = std::min(find_quote(line, at), line.size());
    const size_t comment = line.find('#', at);
    if (comment < quote && !(in_quotes && quote < line.size())) return line.substr(0, comment);
    at = quote + 1;
    in_quotes = !in_quotes;
  }
  return line;
}

class Reader {
 public:
  Reader(const std::string& path, std::string_view only) : lines_(path, kMaxLine), only_(only) {}
  bool is_open() const { return lines_.is_open(); }

  std::vector<Keyword> read() {
    bool more = next();
    while (more) {
      const std::string_view line = trim(line_);
      if (!is_header(line)) {
        more = next();
        continue;
      }
      const std::string name(first_word(line.substr(2)));
      if (length_of(name) > kMaxName) {
        fail("Maximum Keyword size exceeded\n\tkeyword: %s \n", name);
      }
      more = next();
      if (!more || (!only_.empty() && !equal_ignoring_case(name, only_))) continue;
      section_ = &keyword(name);
      more = read_section();
    }
    return std::move(keywords_);
  }

 private:
  bool next() { return lines_.next(&line_); }

  Keyword& keyword(const std::string& name) {
    for (Keyword& known : keywords_) {
      if (equal_ignoring_case(known.name, name)) return known;
    }
    return keywords_.emplace_back(Keyword{name, {}});
  }

  [[noreturn]] void fail(const char* reason, std::string_view what) {
    std::fputs("ERROR: Reading dizova file.\n\t", stderr);
    std::fprintf(stderr, reason, std::string(what).c_str());
    throw InvalidData();
  }

  std::string_view name_of(std::string_view line) {
    const std::string_view name = first_word(line);
    if (length_of(name) > kMaxName) {
      fail("Maximum parameter name size exceeded\n\tparameter name: %s \n", line);
    }
    return name;
  }

  // Reads parameters until the section ends. True when line_ then holds a line that is still to be
  // looked at.
  bool read_section() {
    bool ends_at_header = false;  // only behind a parameter that ended on its own line
    do {
      if (ends_at_header && is_header(line_)) return true;
      const std::string_view line = trim(without_comment(line_, false));
      if (line.empty()) continue;
      FileParameter parameter{std::string(name_of(line)), {}};
      if (starts_ignoring_case(parameter.name, "END")) return next();

      std::string_view rest = line.substr(parameter.name.size());
      rest.remove_prefix(std::min(rest.find_first_not_of(" \t"), rest.size()));
      const bool quoted = rest.starts_with('"');
      if (quoted) rest.remove_prefix(1);
      const bool closed = take(rest, &parameter);
      ends_at_header = closed || !quoted;
      if (!ends_at_header) {
        const End end = read_continuation(&parameter);
        if (end == End::kFile) return false;
        if (end == End::kSection) {
          section_->parameters.push_back(std::move(parameter));
          return next();
        }
      }
      section_->parameters.push_back(std::move(parameter));
    } while (next());
    return false;
  }

  enum class End { kQuote, kSection, kFile };
  End read_continuation(FileParameter* parameter) {
    while (next()) {
      const std::string_view line = trim(without_comment(line_, true));
      if (line.empty()) continue;
      if (equal_ignoring_case(name_of(line), "END")) return End::kSection;
      parameter->value += ' ';
      const bool closed = take(line, parameter);
      parameter->value += ' ';
      if (closed) return End::kQuote;
    }
    return End::kFile;
  }

  // Appends text up to a quote. True when there was one.
  bool take(std::string_view text, FileParameter* parameter) {
    const size_t quote = find_quote(text);
    text = text.substr(0, quote);
    for (size_t i = 0; i < text.size(); ++i) {
      if (text[i] == '\\' && i + 1 < text.size() && text[i + 1] == '"') ++i;
      parameter->value += text[i];
    }
    if (length_of(parameter->value) > kMaxValue) {
      std::fprintf(stderr,
                   "ERROR: Reading dizova file.\n\tExceeds the max limit supported for parameter "
                   "value( > 8000)\n\tkeyword: %s \n\tParameter_name: %s\n\tParameter value:%.100s "
                   "...\n\n",
                   section_->name.c_str(), parameter->name.c_str(), parameter->value.c_str());
      throw InvalidData();
    }
    return quote != std::string_view::npos;
  }

  ConfigLines lines_;
  std::string_view line_;
  std::string_view only_;
  std::vector<Keyword> keywords_;
  Keyword* section_ = nullptr;
};

WChar* duplicate(std::string_view text) {
  const auto wide = widen(text);
  if (!wide) throw InvalidData();
  WChar* copy = GXS_wstrdup(wide->c_str());
  if (!copy) throw std::bad_alloc();
  return copy;
}

void put_name(std::span<WChar> field, std::string_view name) {
  const auto wide = widen(name);
  if (!wide || put(field, *wide)) throw InvalidData();
}

struct FreeList {
  int32_t count;
  void operator()(GX_DIZOVAKEYWORD** list) const { GXS_dizovakeywordinfo_free_list(list, count); }
};

// The list as callers know it: pointers and the records behind them in one block.
GX_DIZOVAKEYWORD** make_list(const std::vector<Keyword>& keywords) {
  const auto count = static_cast<int32_t>(keywords.size());
  auto* list = static_cast<GX_DIZOVAKEYWORD**>(
      std::calloc(keywords.size(), sizeof(GX_DIZOVAKEYWORD*) + sizeof(GX_DIZOVAKEYWORD)));
  if (!list) throw std::bad_alloc();
  std::unique_ptr<GX_DIZOVAKEYWORD*, FreeList> owner(list, FreeList{count});
  auto* record = reinterpret_cast<GX_DIZOVAKEYWORD*>(list + count);
  for (int32_t i = 0; i < count; ++i) list[i] = record + i;
  for (const Keyword& keyword : keywords) {
    put_name(record->keyword, keyword.name);
    if (!keyword.parameters.empty()) {
      record->parameters = static_cast<GX_DIZOVAPARAM*>(
          std::calloc(keyword.parameters.size(), sizeof(GX_DIZOVAPARAM)));
      if (!record->parameters) throw std::bad_alloc();
    }
    for (const FileParameter& parameter : keyword.parameters) {
      GX_DIZOVAPARAM& made = record->parameters[record->num_parameters++];
      put_name(made.parameter_name, parameter.name);
      made.config_string = duplicate(parameter.value);
    }
    ++record;
  }
  return owner.release();
}

// Numbers stand without quotes, all else in them. A value is one line: behind a line end the file
// would go on with a parameter, or end the section.
std::string written_value(std::string value) {
  std::ranges::replace_if(
      value, [](char c) { return c == '\n' || c == '\r'; }, ' ');
  const bool number =
      !value.empty() && std::string_view("0123456789-.").find(value[0]) != std::string_view::npos &&
      value.find_first_of("\"#\\") == std::string_view::npos && trim(value).size() == value.size();
  if (number) return value;
  std::string text = "\"";
  for (size_t i = 0; i < value.size(); ++i) {
    if (value[i] == '"') text += '\\';
    text += value[i];
    // Otherwise the backslash would escape the quote that follows.
    if (value[i] == '\\' && (i + 1 == value.size() || value[i + 1] == '"')) text += ' ';
  }
  return text + '"';
}

std::string contents_of(std::span<const GX_DIZOVAKEYWORD> keywords) {
  std::string contents;
  for (const GX_DIZOVAKEYWORD& keyword : keywords) {
    contents += "##" + narrow(view(keyword.keyword)).value_or("") + '\n';
    for (int32_t i = 0; i < keyword.num_parameters; ++i) {
      const GX_DIZOVAPARAM& parameter = keyword.parameters[i];
      std::string name = narrow(view(parameter.parameter_name)).value_or("");
      if (name.size() < 26) name.resize(26, ' ');
      contents +=
          name + ' ' + written_value(narrow(view(parameter.config_string)).value_or("")) + '\n';
    }
    contents += "END\n\n";
  }
  return contents;
}

bool write_all(int file, std::string_view contents) {
  while (!contents.empty()) {
    const ssize_t written = write(file, contents.data(), contents.size());
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return false;
    contents.remove_prefix(static_cast<size_t>(written));
  }
  return true;
}

bool write_into(const std::string& path, const std::string& contents) {
  const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0666);
  if (file < 0) return false;
  const bool is_written = write_all(file, contents);
  return (close(file) == 0) & is_written;
}

// Gives a file new contents, all of them or none: they are written beside it and take its place.
// A link stays one, and the file it leads to is replaced.
bool replace_file(const std::string& path, const std::string& contents) {
  struct stat file, link;
  const bool exists = stat(path.c_str(), &file) == 0;
  const bool is_regular = exists && S_ISREG(file.st_mode);
  // Pipes and devices take what is written; a link to nowhere has no contents to lose.
  if (!is_regular && lstat(path.c_str(), &link) == 0) return write_into(path, contents);

  char resolved[PATH_MAX];
  const std::string target = exists && realpath(path.c_str(), resolved) ? resolved : path;
  // Never one that is there: in a folder of others it could be a link to anywhere.
  const std::string beside = target + '.' + std::to_string(std::random_device()());
  const int made = open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
  if (made < 0) return false;
  // The same people may use it as before, from its first byte on.
  const bool is_written =
      (!exists || fchmod(made, file.st_mode & 07777) == 0) && write_all(made, contents);
  if ((close(made) == 0) & is_written && std::rename(beside.c_str(), target.c_str()) == 0)
    return true;
  std::remove(beside.c_str());
  return false;
}

// Names are read up to the first blank, and behind a line end the file would go on with another
// keyword or parameter.
bool is_one_word(TextView name) {
  return !name.empty() && name[0] != u'#' &&
         std::ranges::none_of(name, [](WChar c) { return c <= u' '; });
}
int32_t check_names(std::span<const GX_DIZOVAKEYWORD> keywords) {
  for (const GX_DIZOVAKEYWORD& keyword : keywords) {
    if (!is_one_word(view(keyword.keyword))) return GXE_INVALID_PARAMETER;
    for (int32_t i = 0; i < keyword.num_parameters; ++i) {
      const TextView name = view(keyword.parameters[i].parameter_name);
      if (!is_one_word(name) || name.find(u'#') != name.npos) return GXE_INVALID_PARAMETER;
    }
  }
  return GXE_SUCCESS;
}

constexpr const char16_t* kSystemParameters[] = {u"B_STORAGE",
                                                 u"B_INDEX_USER",
                                                 u"B_INDEX_ROWID",
                                                 u"STATES_TABLE",
                                                 u"STATES_INDEX",
                                                 u"STATE_LINEAGES_TABLE",
                                                 u"STATE_LINEAGES_INDEX",
                                                 u"VERSIONS_TABLE",
                                                 u"VERSIONS_INDEX",
                                                 u"MVTABLES_MODIFIED_TABLE",
                                                 u"MVTABLES_MODIFIED_INDEX",
                                                 u"XML_INDEX_TAGS_TABLE",
                                                 u"XML_INDEX_TAGS_INDEX"};

}  // namespace

std::string dizova_value(const std::string& value) {
  return written_value(value);
}

}  // namespace kob

using namespace kob;

int32_t GXS_dizovainfo_read_file(GX_DIZOVAKEYWORD*** keywords, int32_t* count,
                                 const WChar* file_name, const WChar* keyword) try {
  if (!keywords || !count) return GXE_NULL_POINTER;
  *keywords = nullptr;
  *count = 0;
  const auto path = narrow(view(file_name)), only = narrow(view(keyword));
  if (!path || !only) return GXE_CODEPAGE_CONVERSION;
  Reader reader(*path, *only);
  if (!reader.is_open()) return GXE_DIZOVA_FILE_UNREADABLE;
  const std::vector<Keyword> found = reader.read();
  if (found.empty()) return GXE_SUCCESS;
  *keywords = make_list(found);
  *count = static_cast<int32_t>(found.size());
  return GXE_SUCCESS;
} catch (const InvalidData&) {
  return GXE_INVALID_DIZOVA_DATA;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_dizovainfo_write_file(const GX_DIZOVAKEYWORD* keywords, int32_t count,
                                  const WChar* file_name) try {
  const auto path = narrow(view(file_name));
  const std::span all(keywords, static_cast<size_t>(std::max(count, 0)));
  if (int32_t status = check_names(all)) return status;
  const std::string contents = contents_of(all);
  if (path && !path->empty() && replace_file(*path, contents)) return GXE_SUCCESS;
  std::fputs("GXS_dizovainfo_write_file () Error: Opening DIZOVA file.\n", stderr);
  return GXE_INVALID_EXPORT_FILE;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_dizovaFile_read_sysconfig(const WChar* keyword, const WChar* file_name,
                                      GX_SYSTEM_STORAGE* storage) {
  if (!storage) return GXE_NULL_POINTER;
  std::memset(static_cast<void*>(storage), 0, sizeof *storage);
  GX_DIZOVAKEYWORD** keywords = nullptr;
  int32_t count = 0;
  int32_t status = GXS_dizovainfo_read_file(&keywords, &count, file_name, keyword);
  if (status == GXE_SUCCESS && count == 0) {
    status = GXS_dizovainfo_read_file(&keywords, &count, file_name, u"DEFAULTS");
  }
  if (status || count == 0) return status;
  const GX_DIZOVAKEYWORD& found = *keywords[0];
  if (found.num_parameters > 0) storage->found = 100;
  for (int32_t i = 0; i < found.num_parameters; ++i) {
    for (size_t field = 0; field < std::size(kSystemParameters); ++field) {
      if (!GXS_wstrcasecmp(found.parameters[i].parameter_name, kSystemParameters[field])) {
        const int32_t too_long =
            put(storage->values[field], view(found.parameters[i].config_string),
                GXE_INVALID_DIZOVA_DATA);
        if (!status) status = too_long;
      }
    }
  }
  GXS_dizovakeywordinfo_free_list(keywords, count);
  return status;
}

void GXS_dizovakeywordinfo_free_list(GX_DIZOVAKEYWORD** keywords, int32_t count) {
  if (!keywords || !keywords[0] || count < 1) return;
  for (GX_DIZOVAKEYWORD& keyword : std::span(keywords[0], count)) {
    for (int32_t i = 0; keyword.parameters && i < keyword.num_parameters; ++i) {
      std::free(keyword.parameters[i].config_string);
    }
    std::free(keyword.parameters);
  }
  std::free(keywords);
}

void GXS_dizovaparameterinfo_free_list(GX_DIZOVAPARAM** parameters, int32_t count) {
  if (!parameters || !parameters[0] || count < 1) return;
  GX_DIZOVAPARAM* first = parameters[0];
  for (GX_DIZOVAPARAM& parameter : std::span(first, count)) std::free(parameter.config_string);
  // The record of a list of one lies right behind its pointer; anything else is a handle.
  const auto distance = reinterpret_cast<intptr_t>(first) - reinterpret_cast<intptr_t>(parameters);
  if (count == 1 && (distance < 0 || distance > 16)) {
    std::free(first);
    parameters[0] = nullptr;
    return;
  }
  std::free(parameters);
}

void GXS_dizova_free_keyword_list(WChar** names, int32_t count) {
  if (!names || count < 1) return;
  for (WChar* name : std::span(names, count)) std::free(name);
  std::free(names);
}
void GXS_dizova_free_parameter_list(WChar** names, int32_t count) {
  GXS_dizova_free_keyword_list(names, count);
}
