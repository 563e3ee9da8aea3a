#include "own/sql/declared_types.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <vector>

#include "own/database/columns.h"
#include "own/database/dates.h"
#include "own/database/numbers_in_sql.h"
#include "own/database/uuids.h"
#include "own/sql/checked_casts.h"
#include "own/sql/dated_statement.h"
#include "own/sql/expression_types.h"
#include "own/sql/known_tables.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_edits.h"
#include "own/tables/others_catalogues.h"
#include "own/tables/whole_numbers.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/tables/declared_columns.h"

namespace kob::store {
namespace {

// Numbers that PostgreSQL gives by itself.
bool is_serial(std::string_view type) {
  constexpr std::string_view kTypes[] = {"serial",  "bigserial", "smallserial",
                                         "serial2", "serial4",   "serial8"};
  return std::ranges::any_of(kTypes, [&](auto known) { return is_same_word(type, known); });
}

// "float4" and "float(24)". A "real" is a double to whoever knows SQLite, and keeps all his digits.
bool is_short_real(std::string_view type) {
  constexpr int kMostBits = 24;
  Tokens word(type);
  if (word.is("float4")) return true;
  if (!word.is("float")) return false;
  const int32_t bits = type_of(type).size;
  return bits > 0 && bits <= kMostBits;
}

// What the column gets by GX_table_create(). No type for a word that means one thing anyway.
GX_COLUMN_DEF meant_by(std::string_view type) {
  SqlExpression cast;
  cast.kind = SqlExpression::Kind::kCast;
  cast.word = type;
  DeclaredType known = date_of_cast(cast);
  if (!known.kob_type && may_grow(type)) known = type_of(type);
  if (is_same_word(type, "uuid")) known.kob_type = GX_UUID_TYPE;
  if (is_same_word(type, "bytea")) known.kob_type = GX_BLOB_TYPE;
  if (is_short_real(type)) known = {GX_FLOAT32_TYPE, 0};
  if (is_serial(type))
    known.kob_type =
        is_same_word(type, "bigserial") || type.ends_with('8') ? GX_INT64_TYPE : GX_INT32_TYPE;
  // SQLite takes this for a type of numbers, and '01067' would lose its zero.
  if (is_same_word(type.substr(0, type.find_first_of(" (")), "string")) known = {GX_STRING_TYPE, 0};
  GX_COLUMN_DEF column{};
  column.kob_type = known.kob_type;
  column.size = known.size;
  column.decimal_digits = known.decimal_digits;
  return column;
}

// --- Tables that are there ----------------------------------------------------------------------

// "json" and "inet" hold texts, of which SQLite makes numbers where it can: '1.50' would be 1.5.
// Other names are as SQLite has them: a NUMBER is one.
bool needs_texts(std::string_view type) {
  constexpr std::string_view kOfTexts[] = {"json",   "jsonb",    "inet",     "cidr",
                                           "citext", "macaddr",  "macaddr8", "name",
                                           "hstore", "tsvector", "tsquery"};
  return std::ranges::any_of(kOfTexts, [&](auto name) { return is_same_word(type, name); });
}

// The file in which SQLite finds the table, or makes it.
std::string file_of(Session& s, const DefinedTable& table) {
  if (table.is_temporary) return "temp";
  if (!table.schema.empty()) return table.schema;
  const std::string found = table.is_new ? "" : schema_of(s, table.name);
  return found.empty() ? "main" : found;
}

bool is_strict(Session& s, const DefinedTable& table, const std::string& schema) {
  if (table.is_new) return has_word(table.options, "STRICT");
  Statement row =
      s.database.prepare("SELECT sql FROM " + quoted(from_utf8(schema)) +
                         ".sqlite_schema WHERE type = 'table' AND name = ? COLLATE NOCASE");
  return row.ok() && row.bind(1, std::string_view(table.name)).step() &&
         has_word(defined_table(row.bytes(0)).options, "STRICT");
}

// --- Keys ---------------------------------------------------------------------------------------

// "(a, b DESC)": the names. The token goes behind them.
std::vector<std::string> take_names(Tokens* token) {
  std::vector<std::string> names;
  if (**token != "(") return names;
  for (bool is_name = true; *token && **token != ")"; is_name = **token == ",") {
    token->next();
    if (is_name) names.push_back(unquoted(**token));
  }
  token->next();
  return names;
}

// The columns that are the key of their table.
std::vector<std::string> key_of(const DefinedTable& table) {
  for (const DefinedColumn& column : table.columns)
    if (has_word(column.constraints, "PRIMARY")) return {unquoted(column.name)};
  for (const std::string_view constraint : table.constraints) {
    Tokens token(constraint);
    while (token && !token.is("PRIMARY")) token.skip();
    token.next();
    token.next();
    if (std::vector<std::string> key = take_names(&token); !key.empty()) return key;
  }
  return {};
}

// SQLite numbers the rows by an INTEGER that is the whole key, and by nothing else.
bool counts(const DefinedTable& table, const DefinedColumn& column,
            const std::vector<std::string>& key) {
  return (is_same_word(column.type, "INTEGER") || is_serial(column.type)) && key.size() == 1 &&
         is_same_word(key[0], unquoted(column.name)) && !has_word(table.options, "WITHOUT");
}

// And no "ON DELETE SET NULL".
bool says_not_null(std::string_view constraints) {
  bool is_behind_not = false;
  for (Tokens token(constraints); token; token.skip()) {
    if (is_behind_not && token.is("NULL")) return true;
    is_behind_not = token.is("NOT");
  }
  return false;
}

// No number comes again, also when its row has gone.
void count_on(const DefinedColumn& column, SqlEdits* edits) {
  const bool is_long = meant_by(column.type).kob_type == GX_INT64_TYPE;
  edits->replace(column.type, is_long ? std::string("INTEGER CONSTRAINT ") + kLongKey : "INTEGER");
  Tokens token(column.constraints);
  while (token && !token.is("PRIMARY")) token.skip();
  token.next();
  if (token.is("KEY"))
    edits->surround(column.constraints.substr(token.begin(), token.end() - token.begin()), "",
                    " AUTOINCREMENT");
}

// Is the column compared as a key is, by itself or among others?
bool is_compared(const DefinedTable& table, const DefinedColumn& column) {
  constexpr std::string_view kWords[] = {"PRIMARY", "UNIQUE", "REFERENCES", "FOREIGN"};
  const auto says = [&](std::string_view constraints) {
    return std::ranges::any_of(kWords, [&](auto word) { return has_word(constraints, word); });
  };
  const auto names_it = [&](std::string_view constraint) {
    bool is_it = false;
    for (Tokens token(constraint); token; token.next())
      is_it |= is_same_word(unquoted(*token), unquoted(column.name));
    return is_it && says(constraint);
  };
  return says(column.constraints) || std::ranges::any_of(table.constraints, names_it);
}

// --- References ---------------------------------------------------------------------------------

struct Reference {
  std::string table, column;  // the column is empty for the key
  size_t place = 0;           // there
};

std::optional<Reference> reference_behind(Tokens token, size_t place) {
  while (token && !token.is("REFERENCES")) token.skip();
  if (!token) return std::nullopt;
  token.next();
  Reference found{unquoted(*token), "", place};
  token.next();
  if (const std::vector<std::string> names = take_names(&token); place < names.size())
    found.column = names[place];
  return found;
}

std::optional<Reference> reference_of(const DefinedTable& table, const DefinedColumn& column) {
  if (auto found = reference_behind(Tokens(column.constraints), 0)) return found;
  for (const std::string_view constraint : table.constraints) {
    Tokens token(constraint);
    while (token && !token.is("FOREIGN")) token.skip();
    token.next();
    token.next();
    const std::vector<std::string> names = take_names(&token);
    const auto name = std::ranges::find_if(
        names, [&](const std::string& one) { return is_same_word(one, unquoted(column.name)); });
    if (name != names.end())
      return reference_behind(token, static_cast<size_t>(name - names.begin()));
  }
  return std::nullopt;
}

// Does it refer to what is there in another form than it would have itself?
bool refers_to_others(Session& s, const std::string& schema, const DefinedTable& table,
                      const DefinedColumn& column, const GX_COLUMN_DEF& meant) {
  const bool has_forms = meant.kob_type == GX_UUID_TYPE || is_date(meant.kob_type);
  const auto reference = has_forms ? reference_of(table, column) : std::nullopt;
  if (!reference) return false;
  Statement row = s.database.prepare(
      "SELECT type FROM pragma_table_info(?, ?) WHERE name = ? COLLATE NOCASE OR ? = '' AND pk = "
      "?");
  row.bind(1, std::string_view(reference->table)).bind(2, std::string_view(schema));
  row.bind(3, std::string_view(reference->column)).bind(4, std::string_view(reference->column));
  if (!row.bind(5, static_cast<int64_t>(reference->place) + 1).step()) return false;
  const std::string declared(row.bytes(0));
  return type_of(declared).kob_type != meant.kob_type || is_same_word(declared, "uuid");
}

// --- Computed values ----------------------------------------------------------------------------

// "(n * 2)" behind such a word; or empty.
std::string_view parentheses_behind(std::string_view word, std::string_view constraints) {
  Tokens token(constraints);
  while (token && !token.is(word)) token.skip();
  token.next();
  if (*token != "(") return {};
  const size_t begin = token.begin();
  token.skip();
  return constraints.substr(begin, std::min(token.begin(), constraints.size()) - begin);
}

// The text or number that is all of it, "('2021-01-31')"; or empty.
std::string_view constant_in(std::string_view parentheses) {
  if (parentheses.size() < 2) return {};
  const std::string_view inner = parentheses.substr(1, parentheses.size() - 2);
  Tokens token(inner);
  if (*token == "-") token.next();
  const bool is_constant = is_number(*token) || (*token).starts_with('\'');
  token.next();
  return is_constant && !token ? inner : "";
}

// What stands around a computed value, so that a column of the type holds it as one that is
// written.
std::pair<std::string, std::string> fitting(const DeclaredType& type, const NumberType& numbers) {
  if (numbers.is_rounded()) return {"(round((", behind_rounded(numbers) + ")"};
  if (holds_whole_numbers(type.kob_type)) return {"(CAST(round", " AS integer))"};
  if (has_letters(type.kob_type)) return {"(CAST(", " AS text))"};
  if (type.kob_type != GX_DATE_TYPE) return {};
  if (type.size == GX_SIZE_DATE_ONLY) return {"(julianday(date", "))"};
  if (type.size != GX_SIZE_TIME_ONLY) return {};
  return {"(julianday('1899-12-30 ' || strftime('%H:%M:%f', ", ")))"};
}

// Is it computed of such columns alone, and by nothing that gives another type?
bool is_of_its_type(const DefinedTable& table, std::string_view computed, int32_t type) {
  const bool is_whole = holds_whole_numbers(type);
  const auto fits = [&](std::string_view word) {
    const std::string name = unquoted(word);
    const auto column = std::ranges::find_if(table.columns, [&](const DefinedColumn& one) {
      return is_same_word(unquoted(one.name), name);
    });
    if (column == table.columns.end())
      return is_whole ? word.find_first_not_of("0123456789+-*()") == word.npos
                      : !names_date(word) && word != ":" && !is_same_word(word, "EXTRACT");
    const int32_t held = type_of(column->type).kob_type;
    return is_whole ? holds_whole_numbers(held)
                    : has_letters(held) && !names_date(*Tokens(column->type));
  };
  for (Tokens token(computed); token; token.next())
    if (!fits(*token)) return false;
  return true;
}

// "total numeric(12,2) GENERATED ALWAYS AS (net * 1.19) STORED", and "DEFAULT (7 / 2.0)": SQLite
// keeps these as they come, and nobody could read a fraction in a column of whole numbers, or one
// that is too large for it.
void fit_computed(const DefinedTable& table, const DefinedColumn& column,
                  std::string_view declaration, SqlEdits* edits) {
  const DeclaredType type = type_of(declaration);
  const NumberType numbers = numbers_in(declaration);
  if (column.type.empty()) return;  // which goes by its values
  const std::string_view generated = parentheses_behind("AS", column.constraints),
                         given = parentheses_behind("DEFAULT", column.constraints);
  auto [before, behind] = fitting(type, numbers);
  // round() gives a double, which has fewer digits than a whole number.
  if (numbers.kob_type == GX_INT64_TYPE && !before.empty() && !generated.empty()) {
    const std::string value(generated);
    before = "(CASE typeof" + value + " WHEN 'integer' THEN " + value + " ELSE " + before;
    behind += " END)";
  }
  // "DEFAULT (1.5)" is 1.5, which a column can have that is added later.
  if (const std::string_view constant = constant_in(given); !constant.empty())
    edits->replace(given, std::string(constant));
  else if (!given.empty() && !before.empty() && !has_letters(type.kob_type))
    edits->surround(given, before, behind);
  if (before.empty()) return;
  std::string limit;
  if (numbers.is_rounded()) {
    limit = "abs(" + std::string(column.name) + ") < 1e" +
            std::to_string(numbers.digits - numbers.behind_point);
  } else if (type.kob_type == GX_INT16_TYPE || type.kob_type == GX_INT32_TYPE) {
    const WholeNumbers all = numbers_of(type.kob_type);
    limit = std::string(column.name) + " BETWEEN " + std::to_string(all.least) + " AND " +
            std::to_string(all.most);
  }
  if (!limit.empty() && !generated.empty())
    edits->surround(column.constraints, "", " CHECK (" + limit + ")");
  const bool fits = !numbers.is_rounded() && is_of_its_type(table, generated, type.kob_type);
  if (!generated.empty() && !fits) edits->surround(generated, before, behind);
}

}  // namespace

// What other databases call their types, and what to write for it.
static std::string known_word_for(std::string_view type) {
  constexpr std::pair<std::string_view, std::string_view> kWords[] = {
      {"money", "numeric(12, 2)"},
      {"smallmoney", "numeric(12, 2)"},
      {"currency", "numeric(12, 2)"},
      {"bit", "boolean, or varchar for several bits"},
      {"logical", "boolean"},
      {"yesno", "boolean"},
      {"byte", "smallint"},
      {"single", "float4"},
      {"image", "bytea"},
      {"binary", "bytea"},
      {"varbinary", "bytea"},
      {"raw", "bytea"},
      {"memo", "text"},
      {"hyperlink", "text"},
      {"guid", "uuid"},
      {"uniqueidentifier", "uuid"},
      {"datetime2", "timestamp"},
      {"smalldatetime", "timestamp"},
      {"datetimeoffset", "timestamptz"},
  };
  const Tokens word(type);
  if (word.is("number")) return "numeric" + std::string(type.substr(word.end()));
  for (const auto& [other, known] : kWords)
    if (word.is(other)) return std::string(known);
  return "";
}

std::string why_no_type(std::string_view type) {
  const std::string given(type);
  Tokens word(type);
  if (type.ends_with("[]") || word.is("ARRAY"))
    return "a column can't hold lists, as " + given + " says";
  if (word.is("interval")) return "there is no type interval: write integer, and days or seconds";
  if (word.is("LIKE"))
    return "a table can't be LIKE another: write CREATE TABLE c AS SELECT * FROM t WHERE false";
  if (const std::string known = known_word_for(type); !known.empty())
    return "there is no type " + given + ": write " + known;
  if (is_serial(*word))  // which is left where nothing counts
    return given + " counts in the key of a table alone: write PRIMARY KEY behind it";
  const bool is_known = type.empty() || tells_type(type) || meant_by(type).kob_type ||
                        !rounded_type(type).empty() || needs_texts(type) || word.is("ANY");
  return is_known
             ? ""
             : "there is no type " + given +
                   ": write varchar for texts, integer or numeric for numbers, bytea for bytes";
}

static std::string with_declared_types(Session& s, const std::string& sql) {
  const DefinedTable table = defined_table(sql);
  if (table.columns.empty() || table.name.starts_with("kob_")) return sql;
  const std::string schema = file_of(s, table);
  if (is_strict(s, table, schema) || is_file_of_others(s, schema)) return sql;
  SqlEdits edits(sql);
  const std::vector<std::string> key = key_of(table);
  for (const DefinedColumn& column : table.columns) {
    // "CREATE TABLE new (LIKE old)" would have a column of that name. See why_no_type().
    if (is_same_word(column.name, "LIKE")) edits.surround(column.name, "", " LIKE");
    const bool is_in_key = std::ranges::any_of(
        key, [&](const auto& name) { return is_same_word(name, unquoted(column.name)); });
    if (counts(table, column, key)) {
      if (is_serial(column.type)) count_on(column, &edits);
      continue;
    }
    if (!why_no_type(column.type).empty()) continue;
    // SQLite lets any number of rows have NULL for a key, and nobody would find them again.
    if (is_in_key && !says_not_null(column.constraints))
      edits.surround(column.type.empty() ? column.name : column.type, "", " NOT NULL");
    if (const std::string numeric = rounded_type(column.type); !numeric.empty()) {
      edits.replace(column.type, numeric);
      fit_computed(table, column, numeric, &edits);
      continue;
    }
    const GX_COLUMN_DEF meant = meant_by(column.type);
    if (!meant.kob_type && needs_texts(column.type)) edits.surround(column.type, "", " text");
    if (is_padded(column.type) && !has_word(column.constraints, "COLLATE"))
      edits.surround(column.type, "", " COLLATE RTRIM");
    if (!meant.kob_type) fit_computed(table, column, column.type, &edits);
    if (!meant.kob_type || refers_to_others(s, schema, table, column, meant)) continue;
    const bool is_key = meant.kob_type == GX_TIMESTAMP_TZ && is_compared(table, column);
    const std::string type = is_key ? kMomentsInUtc : declaration_of(meant);
    // Whoever names a collation means that one.
    const size_t end = has_word(column.constraints, "COLLATE") ? type.find(" COLLATE") : type.npos;
    edits.replace(column.type, type.substr(0, end));
    fit_computed(table, column, type, &edits);
  }
  return edits.empty() ? sql : edits.text();
}

std::string declare_types(Session& s, const std::string& sql) {
  return with_checked_casts(s, with_declared_types(s, sql));
}

namespace {

// What the column holds for a text or number; nothing where it can't.
std::optional<std::string> held_constant(const DeclaredType& column, std::u16string_view value) {
  switch (column.kob_type) {
    case GX_DATE_TYPE:
      return held_default(value, column.size);
    case GX_TIMESTAMP_TZ:
      if (const auto moment = held_moment(to_utf8(value), column.size))
        return "'" + to_utf8(*moment) + "'";
      return std::nullopt;
    case GX_UUID_TYPE:
      if (const std::string uuid = uuid_in(to_utf8(value)); !uuid.empty()) return "'" + uuid + "'";
      return std::nullopt;
    default:
      return default_literal(column.kob_type, value);
  }
}

}  // namespace

Wording word_default(std::string_view declaration, std::string_view value) {
  DeclaredType column = type_of(declaration);
  if (is_same_word(declaration, kMomentsInUtc)) column.size = kInUtc;
  Wording wording;
  if (is_padded(declaration) && value.ends_with(" '")) {
    wording.sql =
        std::string(value.substr(0, value.find_last_not_of(' ', value.size() - 2) + 1)) + "'";
    return wording;
  }
  if (column.kob_type == GX_TIMESTAMP_TZ && is_same_word(value, "CURRENT_TIMESTAMP")) {
    wording.sql = std::string("(") + kMomentOfDate + "'now'))";  // which has its milliseconds
    return wording;
  }
  const bool has_digits = value.find_first_not_of("-.0123456789") == value.npos;
  if (has_letters(column.kob_type) && has_digits) {  // all of them: 1.50 is no 1.5 there
    wording.sql = "'" + std::string(value) + "'";
    return wording;
  }
  if ((is_rounded(declaration) || column.kob_type == GX_FLOAT32_TYPE) &&
      value.find_first_of("'-.0123456789") == 0) {
    const NewNumber number = new_number(unquoted(value), numbers_in(declaration));
    wording.sql = literal_of(number);
    if (!number.why.empty()) wording.refused = {kWrongSql, from_utf8(number.why)};
    return wording;
  }
  const bool is_checked = (holds_numbers(column.kob_type) && !may_grow(declaration)) ||
                          is_date(column.kob_type) || holds_uuids(column.kob_type, declaration);
  if (!is_checked) return wording;
  if (const auto held = held_constant(column, from_utf8(unquoted(value)))) {
    if (*held != value) wording.sql = *held;
    return wording;
  }
  // Others are words such as NULL, and 0x10.
  const bool is_constant =
      value.find_first_of("'-.0123456789") == 0 && !value.starts_with("0x") && value != "-";
  if (!is_constant) return wording;
  const bool may_be_larger = column.kob_type == GX_INT16_TYPE || column.kob_type == GX_INT32_TYPE;
  wording.refused = {kWrongSql,
                     from_utf8(std::string(value) + " can't be the default of its column" +
                               (may_be_larger ? ": declare bigint for large numbers" : ""))};
  return wording;
}

}  // namespace kob::store
