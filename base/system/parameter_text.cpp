#include "base/system/parameter_text.h"

#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/system/arrays.h"
#include "base/system/config_lines.h"
#include "base/system/spatial_index.h"
#include "base/system/wide_string.h"

namespace {

constexpr size_t kMaxVersion = 167;
constexpr int32_t kSparseGrid = 32;

void parse_version(const WChar* version, const WChar* separators, std::span<uint8_t> parts) {
  std::ranges::fill(parts, 0);
  WChar text[kMaxVersion + 1] = {};
  kob::view(version).copy(text, kMaxVersion);
  WChar* state = nullptr;
  WChar* token = GXS_wstrtok(text, separators, &state);
  for (uint8_t& part : parts) {
    if (!token) return;
    part = static_cast<uint8_t>(GXS_wtoi(token));
    token = GXS_wstrtok(nullptr, separators, &state);
  }
}

// The items between delimiters; empty ones are skipped.
std::vector<std::string_view> split(std::string_view text, std::string_view delimiters) {
  std::vector<std::string_view> items;
  for (;;) {
    const size_t start = text.find_first_not_of(delimiters);
    if (start == text.npos) return items;
    text.remove_prefix(start);
    items.push_back(text.substr(0, text.find_first_of(delimiters)));
    text.remove_prefix(items.back().size());
  }
}

std::string list_delimiters(const char* delimiters) {
  return std::string(delimiters && *delimiters ? delimiters : ",") + "\r\n";
}

// Not strtod: it reads "1,5" where the user's language writes numbers so.
std::optional<double> to_number(std::string_view text) {
  text = kob::trim(text);
  if (text.starts_with('+')) text.remove_prefix(1);
  double value = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (text.empty() || error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

struct SpatialIndex {
  int32_t type = GX_SPIDX_INVALID;
  double sizes[3] = {};
  int32_t flags = 0;

  bool take_word(std::string_view word) {
    const bool sparse = kob::equal_ignoring_case(word, "SPARSE");
    if (sparse) flags |= kSparseGrid;
    return sparse || kob::equal_ignoring_case(word, "FULL");
  }
};

int32_t parse_type_keyword(std::string_view word, SpatialIndex* index) {
  for (std::string_view prefix : {"SPIDX_", "SP_IDX_", "SPATIAL_INDEX_"}) {
    if (!kob::starts_ignoring_case(word, prefix)) continue;
    word.remove_prefix(prefix.size());
    break;
  }
  const auto abbreviates = [&](std::string_view keyword) {
    return !word.empty() && kob::starts_ignoring_case(keyword, word);
  };
  if (abbreviates("GRID") || abbreviates("MULTI_GRID") || index->take_word(word)) {
    index->type = GX_SPIDX_GRID;
  } else if (abbreviates("AUTOMATIC")) {
    index->type = GX_SPIDX_AUTOMATIC;
  } else if (abbreviates("NONE")) {
    index->type = GX_SPIDX_NONE;
  } else if (abbreviates("RTREE")) {
    index->type = GX_SPIDX_RTREE;
  } else {
    return GXE_INVALID_INDEX_TYPE;
  }
  return GXE_SUCCESS;
}

int32_t parse_type_number(double number, SpatialIndex* index) {
  if (number > 0) {
    index->type = GX_SPIDX_GRID;
    index->sizes[0] = number;
    return GXE_SUCCESS;
  }
  const int type = number > -100 ? static_cast<int>(number) : GX_SPIDX_INVALID;
  if (type < GX_SPIDX_RTREE && type != GX_SPIDX_MSSQL) return GXE_INVALID_INDEX_TYPE;
  index->type = type;
  return GXE_SUCCESS;
}

int32_t parse_spatial_index(std::string_view text, SpatialIndex* index) {
  constexpr size_t kMaxRest = 104;
  constexpr size_t kMaxField[] = {kMaxRest, 71, 39};

  const std::string_view first = text.substr(0, text.find(','));
  const std::optional<double> number = to_number(first);
  if (int32_t status =
          number ? parse_type_number(*number, index) : parse_type_keyword(first, index)) {
    return status;
  }
  const bool needs_sizes = !number && index->type == GX_SPIDX_GRID;
  const std::string_view rest = text.substr(std::min(first.size() + 1, text.size()));
  if (rest.size() > kMaxRest) return GXE_INVALID_PARAMETER;
  const std::vector<std::string_view> fields = split(rest, ",");
  if (fields.empty()) return needs_sizes ? GXE_INVALID_INDEX_PARAMETER : GXE_SUCCESS;
  if (index->type != GX_SPIDX_GRID && index->type != GX_SPIDX_AUTOMATIC) {
    return GXE_INVALID_INDEX_PARAMETER;
  }

  size_t size = number ? 1 : 0;  // a number was the first size already
  size_t at = 0;
  for (; at < fields.size() && size < 3; ++at, ++size) {
    const std::optional<double> value = to_number(fields[at]);
    if (fields[at].size() > kMaxField[size] || (!value && !index->take_word(fields[at]))) {
      return GXE_INVALID_INDEX_PARAMETER;
    }
    index->sizes[size] = value.value_or(0);
  }
  if (at == fields.size()) return GXE_SUCCESS;
  index->take_word(fields[at]);  // another word is ignored
  return at + 1 == fields.size() && fields[at].size() <= 7 ? GXE_SUCCESS
                                                           : GXE_INVALID_INDEX_PARAMETER;
}

int32_t read_line(char* password, int32_t size) {
  if (!std::fgets(password, size, stdin)) {
    *password = 0;
    return 0;
  }
  password[std::strcspn(password, "\n")] = 0;
  return static_cast<int32_t>(std::strlen(password));
}

}  // namespace

void GXS_parse_altibase_version(const WChar* version, uint8_t* parts) {
  parse_version(version, u".", {parts, 5});
}
void GXS_parse_hana_version(const WChar* version, uint8_t* parts) {
  parse_version(version, u". -", {parts, 4});
}
void GXS_parse_teradata_version(const WChar* version, uint8_t* parts) {
  parse_version(version, u".", {parts, 3});
}

int32_t GXS_parse_spatial_index_parameters(void*, const char* text, int32_t* type, double* g1,
                                           double* g2, double* g3, int32_t* flags) try {
  constexpr size_t kMaxText = 136;
  if (!text) return GXE_NULL_POINTER;
  const std::string_view all = text;
  if (all.empty() || all.size() > kMaxText) return GXE_INVALID_PARAMETER;
  if (!type || !g1 || !g2 || !g3) return GXE_NULL_POINTER;
  SpatialIndex index;
  const int32_t status = parse_spatial_index(all, &index);
  *type = index.type;
  *g1 = index.sizes[0], *g2 = index.sizes[1], *g3 = index.sizes[2];
  if (flags) *flags = index.flags;
  return status;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_parse_rowid_column_parameters(void*, const char* text, char* column,
                                          int32_t* maintainer, int64_t* number) try {
  if (!column || !maintainer || !number) return GXE_NULL_POINTER;
  *column = 0;
  *maintainer = GX_ROWID_ENGINE;
  *number = 0;
  const std::string_view all = text ? text : "";
  if (all.empty() || all.size() >= 64) return GXE_INVALID_PARAMETER;
  const auto words = split(all, " .,\r\n");
  if (words.empty()) return GXE_SUCCESS;
  column[words[0].copy(column, words[0].size())] = 0;
  if (words.size() == 1) return GXE_SUCCESS;

  if (kob::equal_ignoring_case(words[1], "USER") || kob::equal_ignoring_case(words[1], "USR")) {
    *maintainer = GX_ROWID_USER;
  } else if (!kob::equal_ignoring_case(words[1], "KOB")) {
    return GXE_INVALID_PARAMETER;
  }
  if (words.size() == 2) return GXE_SUCCESS;

  const auto [end, error] =
      std::from_chars(words[2].data(), words[2].data() + words[2].size(), *number);
  if (error != std::errc()) {
    *number = -1;
    return GXE_INVALID_PARAMETER;
  }
  *number = std::max<int64_t>(*number, 0) ? *number : -1;
  return words.size() == 3 && end == words[2].data() + words[2].size();
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_parse_column_list(void*, const char* text, const char* delimiters, int32_t* count,
                              char*** columns) try {
  constexpr size_t kMaxText = 1024;
  if (!count || !columns) return GXE_NULL_POINTER;
  *count = 0;
  *columns = nullptr;
  const std::string_view all = text ? text : "";
  if (all.empty() || all.size() > kMaxText) return GXE_INVALID_PARAMETER;
  const auto items = split(all, list_delimiters(delimiters));
  if (items.empty()) return GXE_INVALID_PARAMETER;

  auto** list = static_cast<char**>(std::calloc(items.size(), sizeof(char*)));
  bool complete = list != nullptr;
  for (size_t i = 0; complete && i < items.size(); ++i) {
    list[i] = strndup(items[i].data(), items[i].size());
    complete = list[i] != nullptr;
  }
  if (!complete) {
    for (size_t i = 0; list && i < items.size(); ++i) std::free(list[i]);
    std::free(list);
    return GXE_OUT_OF_MEMORY;
  }
  *columns = list;
  *count = static_cast<int32_t>(items.size());
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_parse_float_list(void*, char* text, const char* delimiters, int32_t min, int32_t max,
                             int32_t* count, double* numbers) try {
  if (!count || !numbers) return GXE_NULL_POINTER;
  *count = 0;
  if (!text || !*text || min < 0 || max < 1 || min > max) return GXE_INVALID_PARAMETER;
  bool stopped = false;
  for (std::string_view item : split(text, list_delimiters(delimiters))) {
    if (*count == max) break;
    const std::optional<double> number = to_number(item);
    stopped = !number;
    if (stopped) break;
    numbers[(*count)++] = *number;
  }
  if (*count < min) return GXE_INVALID_PARAMETER;
  return stopped ? GXE_NOT_INITIALIZED : GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

int32_t GXS_get_password(char* password, int32_t size) {
  if (!password || size < 1) return 0;
  termios usual;
  if (!isatty(STDIN_FILENO) || tcgetattr(STDIN_FILENO, &usual)) return read_line(password, size);
  termios silent = usual;
  silent.c_lflag &= ~static_cast<tcflag_t>(ECHO | ICANON | ISIG);
  if (tcsetattr(STDIN_FILENO, TCSAFLUSH, &silent)) return read_line(password, size);

  constexpr char kCtrlC = 3;
  int32_t count = 0;
  char last = 0;
  bool ended = false;  // by the line's end, or where there is only room for it
  while (!ended) {
    const ssize_t got = read(STDIN_FILENO, &last, 1);
    if (got < 0 && errno == EINTR) continue;  // a signal is no reason to stop in the middle
    if (got != 1) break;
    password[count++] = last;
    ended = last == '\r' || last == '\n' || last == kCtrlC || count == size;
  }
  if (tcsetattr(STDIN_FILENO, TCSAFLUSH, &usual)) {
    std::fputs("Couldn't reset console mode\n", stderr);
  }
  if (last == kCtrlC) {
    std::puts("\nQuit");
    std::exit(1);
  }
  password[ended ? count - 1 : count] = 0;
  return count;
}
