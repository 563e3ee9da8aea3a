#include "own/own_sql.h"

#include <algorithm>
#include <charconv>

#include "own/sql_tokens.h"
#include "own/table_path.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// What lies in the server's schema: its tables, and the functions that its SQL calls.
constexpr std::string_view kOwnNames[] = {
    "kob_archives",
    "kob_changes",
    "kob_clock",
    "kob_columns",
    "kob_comments",
    "kob_formats",
    "kob_fulltext",
    "kob_layers",
    "kob_locator_properties",
    "kob_locators",
    "kob_logfile_data",
    "kob_logfiles",
    "kob_metadata",
    "kob_raster_bands",
    "kob_raster_columns",
    "kob_raster_tiles",
    "kob_rasters",
    "kob_registry",
    "kob_sees",
    "kob_sequences",
    "kob_shape_type",
    "kob_spatial_references",
    "kob_states",
    "kob_storage",
    "kob_versions",
};

static_assert(std::ranges::is_sorted(kOwnNames));

bool is_any(const Tokens& token, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return token.is(word); });
}

// What the whole text does, by its words.
struct Words {
  explicit Words(std::string_view text) {
    for (Tokens token(text); token; token.next()) {
      changes |= is_any(token, {"INSERT", "UPDATE", "DELETE", "MERGE", "INTO", "SHARE"});
      makes |= token.is("INTO");
      returns |= token.is("TO");
      copies |= token.is("STDIN") || token.is("STDOUT");
      has_places |= (*token)[0] == '$' && (*token).size() > 1 && (*token)[1] <= '9';
    }
  }
  bool changes = false, makes = false, returns = false, copies = false, has_places = false;
};

// The table behind "INSERT INTO", "UPDATE" or "DELETE FROM".
std::string table_at(Tokens token) {
  token.next();
  if (token.is("INTO") || token.is("FROM")) token.next();
  if (token.is("ONLY")) token.next();
  std::string name;
  for (bool goes_on = true; token && goes_on; token.next()) {
    name += *token;
    goes_on = *token == "." || name.ends_with('.');
    Tokens following = token;
    following.next();
    goes_on |= following && *following == ".";
  }
  return to_utf8(path_of(from_utf8(name)).name());
}

void sort_out(std::string_view text, const Words& words, Effects& own) {
  const Tokens first(text);
  const auto is = [&](std::string_view word) { return first.is(word); };
  if (is_any(first, {"SELECT", "WITH", "VALUES", "TABLE", "SHOW", "("})) {
    own.only_reads = !words.changes;
    own.changes_tables = is("SELECT") && words.makes;
  } else if (is_any(first, {"INSERT", "UPDATE", "DELETE", "MERGE"})) {
    own.writes = table_at(first);
  } else if (is("BEGIN") || is("START")) {
    own.act = Act::kBegin;
  } else if (is("COMMIT") || is("END") || (is("PREPARE") && text.find("TRANSACTION") != text.npos)) {
    own.act = Act::kCommit;
  } else if (is("ROLLBACK") || is("ABORT")) {
    own.act = words.returns ? Act::kReturn : Act::kRollback;
    own.undoes = true;
  } else if (is("SAVEPOINT")) {
    own.act = Act::kSavepoint;
  } else if (is("RELEASE")) {
    own.act = Act::kReturn;
  } else {
    own.act = is("COPY") && words.copies ? Act::kCopies : Act::kAlone;
    own.changes_tables = is_any(first, {"CREATE", "ALTER", "DROP", "DO", "CALL", "IMPORT", "TRUNCATE"});
  }
}

}  // namespace

OwnSql as_own_sql(std::string_view text) {
  OwnSql own;
  const Words words(text);
  int last_marker = 0;
  size_t copied = 0;  // up to there
  bool is_part = false, has_own = false;
  const auto replace = [&](size_t begin, size_t end, const std::string& with) {
    own.sql.append(text.substr(copied, begin - copied)).append(with);
    copied = end;
  };
  for (Tokens token(text); token;) {
    const size_t begin = token.begin(), end = token.end();
    const std::string word(*token);
    token.next();
    if (word == "?" && !words.has_places) {
      const bool follows = token && token.begin() == end;
      if (follows && *token == "?") {
        replace(begin, token.end(), "?");
        token.next();
        continue;
      }
      int number = last_marker + 1;
      size_t behind = end;
      if (follows && (*token)[0] >= '0' && (*token)[0] <= '9') {
        std::from_chars((*token).data(), (*token).data() + (*token).size(), number);
        behind = token.end();
        token.next();
      }
      last_marker = std::max(last_marker, number);
      replace(begin, behind, "$" + std::to_string(number));
    } else if (!is_part && std::ranges::binary_search(kOwnNames, std::string_view(word))) {
      replace(begin, begin, std::string(kStoreSchema) + ".");
      has_own = true;
    } else if (word == "temp" && token && *token == "." &&
               text.substr(token.end()).starts_with("kob_")) {
      replace(begin, end, "pg_temp");
    }
    is_part = word == ".";
  }
  if (!Tokens(text)) return own;
  own.sql.append(text.substr(copied));
  sort_out(text, words, own.effects);
  own.effects.changes_own_tables = has_own && !own.effects.only_reads;
  return own;
}

}  // namespace kob::store
