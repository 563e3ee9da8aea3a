#include "own/database/own_sql.h"

#include <algorithm>
#include <charconv>

#include "client/base/system/config_lines.h"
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
};

static_assert(std::ranges::is_sorted(kOwnNames));

// Functions of PostgreSQL's own that the server asks about its catalogue. Where others may create
// functions there may be one that fits better, such as quote_ident(name), and would run instead.
// For the same reason patterns are told to be texts, else an operator for two names would fit
// better.
constexpr std::string_view kAskingFunctions[] = {
    "aclexplode",
    "age",
    "array_agg",
    "array_position",
    "array_to_string",
    "bool_and",
    "bool_or",
    "cardinality",
    "concat",
    "concat_ws",
    "count",
    "current_database",
    "current_schema",
    "current_schemas",
    "current_setting",
    "currval",
    "format",
    "format_type",
    "generate_series",
    "has_column_privilege",
    "has_schema_privilege",
    "has_table_privilege",
    "left",
    "lower",
    "max",
    "md5",
    "min",
    "nextval",
    "obj_description",
    "pg_current_xact_id_if_assigned",
    "pg_get_expr",
    "pg_get_indexdef",
    "pg_get_serial_sequence",
    "pg_get_userbyid",
    "pg_get_viewdef",
    "pg_has_role",
    "pg_is_in_recovery",
    "pg_table_is_visible",
    "quote_ident",
    "regexp_match",
    "regexp_matches",
    "regexp_replace",
    "repeat",
    "replace",
    "right",
    "row_number",
    "row_security_active",
    "rtrim",
    "set_config",
    "setval",
    "split_part",
    "starts_with",
    "string_agg",
    "substr",
    "sum",
    "to_regclass",
    "to_regproc",
    "to_regprocedure",
    "to_regrole",
    "to_regtype",
    "unnest",
    "upper",
};
static_assert(std::ranges::is_sorted(kAskingFunctions));

// Those of which nothing is remembered (Database::moment): who edits at a state calls functions,
// and makes one state after the other.
constexpr std::string_view kNotRemembered[] = {
    "MVL_Locks",  "kob_branch_edits", "kob_branches",   "kob_current_line", "kob_date",
    "kob_edited", "kob_has_columns",  "kob_julian_day", "kob_line",         "kob_locks",
    "kob_moment", "kob_now",          "kob_shape_type", "kob_states",       "kob_versions",
};
static_assert(std::ranges::is_sorted(kNotRemembered));

bool is_any(const Tokens& token, std::initializer_list<std::string_view> words) {
  return std::ranges::any_of(words, [&](std::string_view word) { return token.is(word); });
}

// Those that name something in the catalogue: no client's text has them for anything else.
bool is_asking_function(std::string_view word) {
  return word.starts_with("to_reg") || word.starts_with("has_") || word.starts_with("pg_");
}

std::string in_small_letters(std::string word) {
  for (char& c : word) c = to_lower(c);
  return word;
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
      asks_catalogue |= word == "pg_catalog" || is_asking_function(word);
    }
  }
  bool changes = false, makes = false, returns = false, copies = false, has_places = false,
       asks_catalogue = false;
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
  }
}

}  // namespace

namespace {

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

}  // namespace

namespace {

// Where others may create operators there may be one that fits better than PostgreSQL's own, and
// would run in its place, since it has none between, say, the numbers of tables and whole numbers.
// So in questions to the catalogue what is compared gets one type: what is called by a name becomes
// its number (oid), whole numbers become literals without a type, and names of the catalogue that
// are joined become texts.
class ExactTypes {
 public:
  explicit ExactTypes(std::string_view text) : text_(text) {
    for (Tokens token(text); token; token.next()) all_.push_back({token.begin(), token.end()});
    for (size_t i = 0; i < all_.size(); ++i) look_at(i);
  }
  std::string sql() const {
    std::string sql;
    size_t copied = 0;
    for (const auto& [place, what] : added_) {
      sql.append(text_.substr(copied, place - copied)).append(what);
      copied = place;
    }
    return sql.append(text_.substr(copied));
  }

 private:
  struct Place {
    size_t begin, end;
  };

  // Nothing outside of the text.
  std::string_view at(size_t i) const {
    return i < all_.size() ? text_.substr(all_[i].begin, all_[i].end - all_[i].begin) : "";
  }
  bool is(size_t i, std::string_view word) const { return is_same_word(at(i), word); }
  bool is_comparison(size_t i) const { return at(i) == "=" || at(i) == "<" || at(i) == ">"; }
  static bool is_number(std::string_view word) {
    return !word.empty() && std::ranges::all_of(word, [](char c) { return c >= '0' && c <= '9'; });
  }

  // What stands from token `first` to `last`.
  bool is_compared(size_t first, size_t last) const {
    const size_t next = last + 1;
    return is_comparison(first - 1) || is_comparison(next) || is(next, "IN") ||
           (is(next, "NOT") && is(next + 1, "IN")) ||
           (is(next, "IS") && (is(next + 1, "DISTINCT") || is(next + 2, "DISTINCT"))) ||
           (is(first - 1, "FROM") && is(first - 2, "DISTINCT")) || is_listed(first) ||
           (is(first - 1, "SELECT") && at(first - 2) == "(" && is(first - 3, "IN"));
  }
  // x IN (this, ...)
  bool is_listed(size_t i) const {
    int depth = 0;
    if (at(i - 1) != "(" && at(i - 1) != ",") return false;
    while (i-- > 0) {
      depth += (at(i) == ")") - (at(i) == "(");
      if (depth < 0) return is(i - 1, "IN");
    }
    return false;
  }
  size_t begin_of_name(size_t i) const { return at(i - 1) == "." ? i - 2 : i; }
  size_t end_of_call(size_t i) const {
    int depth = 0;
    for (++i; i < all_.size(); ++i) {
      depth += (at(i) == "(") - (at(i) == ")");
      if (!depth) break;
    }
    return i;
  }
  bool is_marker(size_t i) const {
    return at(i) == "?" || at(i).starts_with('$') || (is_number(at(i)) && at(i - 1) == "?");
  }

  void look_at(size_t i) {
    constexpr std::string_view kTypes[] = {"regclass",     "regnamespace", "regproc",
                                           "regprocedure", "regrole",      "regtype"},
                               kNumbers[] = {"changes_id", "history_id", "notes_id", "table_id",
                                             "typinput"},
                               kNames[] = {"attname", "conname", "nspname",
                                           "relname", "rolname", "typname"};
    const std::string_view word = at(i);
    in_set_ = is(i, "SET") || (in_set_ && !is(i, "WHERE") && !is(i, "FROM"));
    if (at(i + 1) == ":") return;  // its type is given
    if (word.starts_with("to_reg") && at(i + 1) == "(") {
      const size_t end = end_of_call(i);
      if (at(end + 1) != ":" && is_compared(begin_of_name(i), end)) add(end, "::oid");
    } else if (std::ranges::binary_search(kTypes, word) && at(i - 1) == ":" && at(i + 1) != "[") {
      const size_t value = i - 3, begin = is_marker(value) && at(value) != "?" ? value - 1 : value;
      if (is_compared(begin, i)) add(i, "::oid");
    } else if (std::ranges::binary_search(kNumbers, word)) {
      const bool is_set = in_set_ && at(i + 1) == "=" && (is(i - 1, "SET") || at(i - 1) == ",");
      if (!is_set && is_compared(begin_of_name(i), i)) add(i, "::oid");
    } else if (std::ranges::binary_search(kNames, word)) {
      if (at(i + 1) == "|" || at(begin_of_name(i) - 1) == "|") add(i, "::text");
    } else if (is_number(word)) {
      look_at_number(i);
    }
  }
  // Beside a marker it gives that its type.
  void look_at_number(size_t i) {
    constexpr std::string_view kArithmetic = "+-*/%.|&[:";
    size_t other = i - 1;
    while (is_comparison(other)) --other;
    const bool is_right = other != i - 1 && !is_marker(other),
               is_case = is(i - 1, "WHEN") || is_listed(i),
               is_nullif = at(i - 1) == "," && at(i + 1) == ")" && is_second_of_nullif(i),
               is_part = !at(i + 1).empty() && kArithmetic.find(at(i + 1)[0]) != kArithmetic.npos;
    if (is_part || !(is_right || is_case || is_nullif)) return;
    added_.emplace_back(all_[i].begin, "'");
    add(i, "'");
  }
  bool is_second_of_nullif(size_t i) const {
    int depth = 0;
    while (i-- > 0) {
      depth += (at(i) == ")") - (at(i) == "(");
      if (depth < 0) return is(i - 1, "nullif");
    }
    return false;
  }
  void add(size_t behind, const char* what) { added_.emplace_back(all_[behind].end, what); }

  const std::string_view text_;
  std::vector<Place> all_;
  std::vector<std::pair<size_t, const char*>> added_;
  bool in_set_ = false;
};

}  // namespace

OwnSql as_own_sql(std::string_view given) {
  OwnSql own;
  const Words words(given);
  const std::string exact = words.asks_catalogue ? ExactTypes(given).sql() : "";
  const std::string_view text = words.asks_catalogue ? exact : given;
  const bool has_own_types = makes_own_table(text), is_temporary = text.find(" TEMP ") != text.npos;
  int num_markers = 0;
  size_t copied = 0;  // up to there
  bool is_part = false, is_pattern = false, has_own = false;
  const auto replace = [&](size_t begin, size_t end, const std::string& with) {
    own.sql.append(text.substr(copied, begin - copied)).append(with);
    copied = end;
  };
  for (Tokens token(text); token;) {
    const size_t begin = token.begin(), end = token.end();
    if (has_own_types) {
      size_t end_of_type = 0;
      if (const std::string type = own_type(token, &end_of_type); !type.empty()) {
        replace(begin, end_of_type, type);
        while (token && token.begin() < end_of_type) token.next();
        continue;
      }
    }
    const std::string word(*token);
    token.next();
    if (word == "?" && !words.has_places) {
      const bool follows = token && token.begin() == end;
      if (follows && *token == "?") {
        replace(begin, token.end(), "?");
        token.next();
        continue;
      }
      int number = static_cast<int>(own.markers.size()) + 1;
      size_t behind = end;
      if (follows && (*token)[0] >= '0' && (*token)[0] <= '9') {
        std::from_chars((*token).data(), (*token).data() + (*token).size(), number);
        behind = token.end();
        token.next();
      }
      if (static_cast<size_t>(number) > own.markers.size()) own.markers.resize(number);
      int& present = own.markers[static_cast<size_t>(number - 1)];
      if (!present) present = ++num_markers;
      replace(begin, behind, "$" + std::to_string(present));
    } else if (!is_part && std::ranges::binary_search(kOwnNames, std::string_view(word))) {
      replace(begin, begin, std::string(kStoreSchema) + ".");
      has_own |= !std::ranges::binary_search(kNotRemembered, std::string_view(word));
    } else if (!is_part && words.asks_catalogue && token && *token == "(" &&
               std::ranges::binary_search(kAskingFunctions, in_small_letters(word))) {
      replace(begin, begin, "pg_catalog.");
    } else if (is_pattern && words.asks_catalogue && word[0] == '\'') {
      replace(end, end, "::text");
    } else if (has_own_types && is_temporary && word == "COLLATE") {
      replace(begin, token.end(), "");  // the schema with it may not be there
      token.next();
    } else if (word == "NOCASE") {
      replace(begin, end, std::string(kStoreSchema) + ".nocase");
    } else if (word == "temp" && token && *token == "." &&
               text.substr(token.end()).starts_with("kob_")) {
      // An index lies where its table does, and can't say so.
      const bool names_index = Tokens(text).is("CREATE") && !has_own_types;
      replace(begin, names_index ? token.end() : end, names_index ? "" : "pg_temp");
    }
    is_part = word == ".";
    is_pattern = word == "~" || word == "LIKE";
  }
  if (!Tokens(text)) return own;
  own.sql.append(text.substr(copied));
  sort_out(text, words, own.effects);
  own.effects.changes_own_tables = has_own && !own.effects.only_reads;
  return own;
}

}  // namespace kob::store
