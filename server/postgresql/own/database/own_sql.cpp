#include "own/database/own_sql.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "base/system/text.h"
#include "own/database/dialect.h"
#include "own/database/table_path.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

// What lies in the server's schema: its tables, and the functions that its SQL calls.
constexpr std::string_view kOwnNames[] = {
    "MVL_Locks",
    "kob_archived_states",
    "kob_archives",
    "kob_branch_edits",
    "kob_branch_tables",
    "kob_branches",
    "kob_cell_statistics",
    "kob_cells",
    "kob_changes",
    "kob_clock",
    "kob_columns",
    "kob_comments",
    "kob_current_line",
    "kob_date",
    "kob_edited",
    "kob_follow_columns",
    "kob_formats",
    "kob_fulltext",
    "kob_has_columns",
    "kob_julian_day",
    "kob_keep_branch",
    "kob_layers",
    "kob_line",
    "kob_locator_properties",
    "kob_locators",
    "kob_locks",
    "kob_logfile_data",
    "kob_logfiles",
    "kob_metadata",
    "kob_moment",
    "kob_next_moment",
    "kob_now",
    "kob_pass_moment",
    "kob_raster",
    "kob_raster_bands",
    "kob_raster_columns",
    "kob_raster_tiles",
    "kob_rasters",
    "kob_registry",
    "kob_sequences",
    "kob_settle",
    "kob_shape_type",
    "kob_spatial_references",
    "kob_states",
    "kob_storage",
    "kob_take_moment",
    "kob_versions",
    "kob_xml_columns",
    "kob_xml_indexes",
};

static_assert(std::ranges::is_sorted(kOwnNames));

// Those of which nothing is remembered (Database::moment): who edits at a state calls functions,
// and makes one state after the other.
constexpr std::string_view kNotRemembered[] = {
    "MVL_Locks",  "kob_branch_edits", "kob_branches",   "kob_current_line", "kob_date",
    "kob_edited", "kob_has_columns",  "kob_julian_day", "kob_line",         "kob_locks",
    "kob_moment", "kob_now",          "kob_shape_type", "kob_states",       "kob_versions",
};
static_assert(std::ranges::is_sorted(kNotRemembered));

// What most queries call, and other words in front of a parenthesis: about these nobody has to be
// asked.
constexpr std::string_view kKnownToRead[] = {
    "all",     "and",    "any",    "as",    "avg",    "cast",    "coalesce", "count",
    "currval", "exists", "filter", "from",  "in",     "lastval", "length",   "lower",
    "max",     "min",    "not",    "on",    "or",     "over",    "round",    "select",
    "sum",     "then",   "upper",  "using", "values", "varchar", "when",     "where",
};

bool is_name(std::string_view word) {
  if (word.empty()) return false;
  const auto first = static_cast<unsigned char>(word[0] | 0x20);  // small, if it is a letter
  return word[0] == '"' || word[0] == '_' || (first >= 'a' && first != '|');
}

}  // namespace

std::string called_functions(std::string_view sql) {
  std::string names;
  std::string_view before;
  for (Tokens token(sql); token; token.next()) {
    if (token.is("(") && is_name(before)) {
      const std::string word = to_utf8(path_of(from_utf8(before)).name());
      if (std::ranges::find(kKnownToRead, word) == std::end(kKnownToRead)) add_to(names, word, ",");
    }
    before = *token;
  }
  return names;
}

namespace {

// A client's column may be called so, and has no dot behind it.
bool is_postgis(std::string_view word, std::string_view behind) {
  return word == "kob_gis" && behind.starts_with('.');
}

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
      // "$1", and neither "$$text$$" nor "$tag$text$tag$".
      const std::string_view word = *token;
      has_places |= word.size() > 1 && word[0] == '$' && word[1] >= '0' && word[1] <= '9';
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
    const std::string functions = text.starts_with(kBeginsClients) ? called_functions(text) : "";
    own.calls_clients_functions = !functions.empty() && functions != "nextval";
  } else if (is_any(first, {"INSERT", "UPDATE", "DELETE", "MERGE"})) {
    own.writes = table_at(first);
  } else if (is("BEGIN") || is("START")) {
    own.act = Act::kBegin;
  } else if (is("COMMIT") || is("END") ||
             (is("PREPARE") && text.find("TRANSACTION") != text.npos)) {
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
    // Another search path or role gives names another meaning.
    own.changes_tables = is_any(first, {"CREATE", "ALTER", "DROP", "DO", "CALL", "IMPORT",
                                        "TRUNCATE", "SET", "RESET", "DISCARD"});
    own.may_reset = is_any(first, {"RESET", "DISCARD", "DO", "CALL"});
    Tokens second = first;
    second.next();
    own.resets_all = is_any(first, {"RESET", "DISCARD"}) && second.is("ALL");
  }
}

// The server's own tables are declared in the words of all databases, of which some mean less here:
// INTEGER and REAL have 4 bytes.
bool makes_own_table(std::string_view text) {
  Tokens token(text);
  if (!token.is("CREATE")) return false;
  while (token && !token.is("TABLE")) token.next();
  while (is_any(token, {"TABLE", "IF", "NOT", "EXISTS"})) token.next();
  return token && (*token).starts_with("kob_");
}

// What stands for a type, and up to where.
std::string own_type(const Tokens& token, size_t* end) {
  *end = token.end();
  if (token.is("REAL")) return "double precision";
  if (token.is("BLOB")) return "bytea";
  if (token.is("INT32")) return "integer";
  if (token.is("INT64")) return "bigint";
  if (!token.is("INTEGER")) return {};
  Tokens next = token;
  next.next();
  if (!next.is("PRIMARY")) return "bigint";
  next.next();  // KEY
  *end = next.end();
  next.next();
  if (next.is("AUTOINCREMENT")) *end = next.end();
  return "bigint GENERATED BY DEFAULT AS IDENTITY PRIMARY KEY";
}

// Puts a text together anew, word by word.
class Translation {
 public:
  Translation(std::string_view text, std::string_view postgis, const Words& words)
      : text_(text),
        postgis_(postgis),
        words_(words),
        token_(text),
        makes_own_table_(makes_own_table(text)) {
    while (token_)
      if (!makes_own_table_ || !take_type()) take_word();
    sql.append(text_.substr(copied_));
  }

  std::string sql;
  std::vector<int> markers;     // as in OwnSql
  bool has_own_tables = false;  // of which something is remembered

 private:
  void replace(size_t begin, size_t end, std::string_view with) {
    sql.append(text_.substr(copied_, begin - copied_)).append(with);
    copied_ = end;
  }

  bool take_type() {
    size_t end = 0;
    const std::string type = own_type(token_, &end);
    if (type.empty()) return false;
    replace(token_.begin(), end, type);
    while (token_ && token_.begin() < end) token_.next();
    return true;
  }

  void take_word() {
    const std::string_view word = *token_;
    const size_t begin = token_.begin(), end = token_.end();
    token_.next();
    if (word == "?" && !words_.has_places)
      take_marker(begin, end);
    else if (!is_part_ && std::ranges::binary_search(kOwnNames, word))
      take_own_name(word, begin);
    else if (is_postgis(word, text_.substr(end)))
      replace(begin, end, postgis_);
    else if (word == "COLLATE" && makes_own_table_ && text_.find(" TEMP ") != text_.npos)
      drop_collation(begin);
    else if (word == "NOCASE")
      replace(begin, end, std::string(kStoreSchema) + ".nocase");
    else if (word == "temp" && is_own_table_behind_dot())
      take_temporary_schema(begin, end);
    is_part_ = word == ".";
  }

  // "?" with a number right behind it, or else the next one. "??" is the operator.
  void take_marker(size_t begin, size_t end) {
    constexpr int kMost = 65535;  // that a statement of PostgreSQL can have
    const std::string_view next = token_ && token_.begin() == end ? *token_ : std::string_view();
    if (next == "?") {
      replace(begin, token_.end(), "?");
      token_.next();
      return;
    }
    int number = static_cast<int>(markers.size()) + 1;
    if (!next.empty() && next[0] >= '0' && next[0] <= '9') {
      number = 0;
      std::from_chars(next.data(), next.data() + next.size(), number);
      if (number < 1 || number > kMost)
        return replace(begin, end, "$0 ");  // an error that names it
      end = token_.end();
      token_.next();
    }
    const auto place = static_cast<size_t>(number);
    if (place > markers.size()) markers.resize(place);
    int& present = markers[place - 1];
    if (!present) present = ++num_markers_;
    replace(begin, end, "$" + std::to_string(present));
  }

  void take_own_name(std::string_view name, size_t begin) {
    replace(begin, begin, std::string(kStoreSchema) + ".");
    has_own_tables |= !std::ranges::binary_search(kNotRemembered, name);
  }

  // The schema with it may not be there yet when a temporary table is made.
  void drop_collation(size_t begin) {
    replace(begin, token_.end(), "");
    token_.next();
  }

  bool is_own_table_behind_dot() const {
    return token_ && *token_ == "." && text_.substr(token_.end()).starts_with("kob_");
  }
  // An index lies where its table does, and can't say so.
  void take_temporary_schema(size_t begin, size_t end) {
    const bool names_index = Tokens(text_).is("CREATE") && !makes_own_table_;
    replace(begin, names_index ? token_.end() : end, names_index ? "" : "pg_temp");
  }

  const std::string_view text_, postgis_;
  const Words& words_;
  Tokens token_;  // the one behind the word that is looked at
  const bool makes_own_table_;
  size_t copied_ = 0;  // up to there
  int num_markers_ = 0;
  bool is_part_ = false;  // what stands behind a dot
};

}  // namespace

std::string told_to_others(std::string_view text, std::string_view postgis) {
  std::string sql;
  size_t copied = 0;
  for (Tokens token(text); token; token.next()) {
    if (!is_postgis(*token, text.substr(token.end()))) continue;
    sql.append(text.substr(copied, token.begin() - copied)).append(postgis);
    copied = token.end();
  }
  sql.append(text.substr(copied));
  for (const std::string_view mark : {kBeginsClients, kEndsClients})
    for (size_t at = 0; (at = sql.find(mark, at)) != sql.npos;) sql.erase(at, mark.size());
  return sql;
}

OwnSql as_own_sql(std::string_view text, std::string_view postgis) {
  OwnSql own;
  if (!Tokens(text)) return own;
  const Words words(text);
  Translation translation(text, postgis, words);
  own.sql = std::move(translation.sql);
  own.markers = std::move(translation.markers);
  sort_out(text, words, own.effects);
  own.effects.changes_own_tables = translation.has_own_tables && !own.effects.only_reads;
  return own;
}

}  // namespace kob::store
