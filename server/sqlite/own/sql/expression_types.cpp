/*
 * Works out which type and meaning an SQL expression has, by its text and by what SQLite tells of
 * its names. The names of a SELECT are gathered and put into one question with the same FROM
 * clause, which is prepared but not run, and origin and declaration of its columns are turned into
 * types. Sub-selects, WITH queries and views in that clause are first worked out themselves and
 * then replaced by columns of kob_types, whose numbers lead back to their types. What is computed
 * gets its type from its parts through the rules of computed_type(). Answers are kept by SELECT
 * and by query, and recursive queries must be known before a clause that names them is built.
 */
#include "own/sql/expression_types.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <optional>
#include <set>
#include <utility>

#include "own/database/columns.h"
#include "own/database/searched_table.h"
#include "own/sql/known_tables.h"
#include "own/sql/own_file.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/type_rules.h"
#include "own/tables/whole_numbers.h"
#include "server/store/database/texts.h"

namespace kob::store {
namespace {

using Kind = SqlExpression::Kind;

// A kob_type of 0 means that nothing is known. Callers test for it, and the steps below fall back
// to it instead of failing.
constexpr ExpressionType kNothing{0, 0};

// --- A table with a column of each type ---------------------------------------------------------

// SQLite tells whose column a name in SQL is, through all joins and sub-selects. What is computed
// further in has no column. So it is given one of this table, of which we know what it stands for.
constexpr char16_t kStandIns[] = u"kob_types";
// The table gets c0 to c399. A type that would need a place from 400 on goes into the clause as
// NULL, and counts as unknown.
constexpr size_t kMostStandIns = 400;

// Questions are only prepared, so the table needs names of columns and no values: every scan has
// ended as soon as it begins.
struct NoRows {
  struct Source {};
  explicit NoRows(const Source&) {}
  static std::string declaration() {
    std::string columns;
    // Gives "c0, c1, ..., c399". told_type() reads the number behind the "c" as the place in
    // stand_ins, so both must change together.
    for (size_t i = 0; i < kMostStandIns; ++i) columns += (i ? ", c" : "c") + std::to_string(i);
    return "CREATE TABLE kob_types (" + columns + ")";
  }
  static int choose_plan(const Source&, sqlite3_index_info*) { return SQLITE_OK; }
  static int begin(int, sqlite3_value**, std::string*) { return SQLITE_OK; }
  static int next() { return SQLITE_OK; }
  static bool has_ended() { return true; }
  static int64_t row_id() { return 0; }
  static void tell(int, sqlite3_context*) {}
};

// No client writes so: his statement may have other words for SQLite (own/sql/taught_sql.h),
// and that of a question has none.
constexpr char kAsk[] = " SELECT ALL ";

}  // namespace

// The table is added only once SQLite complains that it lacks it. The whole message is compared,
// so any other complaint gives false and adds nothing.
bool add_stand_ins(sqlite3* database, std::string_view complaint) {
  return complaint == "no such table: kob_types" &&
         SearchedTable<NoRows>::add(database, "kob_types", {}, "SELECT c0 FROM kob_types");
}

// --- What the text tells ------------------------------------------------------------------------

bool is_now(const SqlExpression& e) {
  return is_same_word(e.word, "CURRENT_TIMESTAMP") || is_same_word(e.word, "kob_now");
}
// Goes by the name alone: date('now', '+1 day') counts as well as CURRENT_DATE, whatever the
// arguments are. A cast to a date doesn't count here; date_of_cast() looks at those.
bool is_written_date(const SqlExpression& e) {
  const auto is = [&](std::string_view word) { return is_same_word(e.word, word); };
  return (e.kind == Kind::kConstant && (is("CURRENT_DATE") || is("CURRENT_TIMESTAMP"))) ||
         (e.kind == Kind::kFunction && (is("date") || is("datetime") || is("kob_now")));
}

// A plain text has the meaning kItself. Any other meaning on a text makes it the text of a date,
// and the two tests below only narrow this down.
bool is_text_of_date(const ExpressionType& type) {
  return type.kob_type == GX_STRING_TYPE && type.meaning != Meaning::kItself;
}

bool is_text_of_day(const ExpressionType& type) {
  return is_text_of_date(type) &&
         (type.meaning == Meaning::kDay || type.meaning == Meaning::kHeldDay);
}

bool is_held_as_text(const ExpressionType& type) {
  return is_text_of_date(type) &&
         (type.meaning == Meaning::kHeldDay || type.meaning == Meaning::kHeldDate);
}

bool holds_texts_of_dates(std::string_view declaration) {
  const Tokens word(declaration);
  // The search for WITH is left out where the declaration is one word. "timestamp" gives true,
  // "timestamp with time zone" gives false.
  const bool has_zone = declaration.size() > (*word).size() && has_word(declaration, "WITH");
  return !has_zone && (word.is("date") || word.is("timestamp") || word.is("datetime"));
}

bool is_part_of_date(const ExpressionType& type) {
  return type.kob_type == GX_FLOAT64_TYPE && type.meaning == Meaning::kPartOfDate;
}

bool is_number_of_days(const ExpressionType& type) {
  return holds_numbers(type.kob_type) && type.meaning == Meaning::kDays;
}

bool is_numeric(const ExpressionType& type) {
  return type.meaning == Meaning::kNumeric || type.meaning == Meaning::kNumericOfOthers;
}

std::optional<int32_t> digits_behind_point(const ExpressionType& type) {
  // Empty for numerics of others, and for those with kAnyDigits or more: no fixed number of digits
  // can be told for these.
  const bool is_known = type.meaning == Meaning::kNumeric && type.decimal_digits < kAnyDigits;
  return is_known ? std::optional<int32_t>(type.decimal_digits) : std::nullopt;
}

bool is_number_of_text(const ExpressionType& type) {
  return type.kob_type == GX_FLOAT64_TYPE && type.meaning == Meaning::kNumberOfText;
}

// With `all`, a value that is only partly given, as from one branch of several, isn't enough;
// without it, it is.
bool has_given_uuids(const ExpressionType& type, bool all) {
  return type.kob_type == GX_UUID_TYPE &&
         (type.meaning == Meaning::kGiven || (!all && type.meaning == Meaning::kPartlyGiven));
}

// Compares the whole declaration, not its first word. 0 stands for everything else, a timestamp
// among them, and told_type() takes 0 for "not just a day".
int32_t size_of_date_text(std::string_view declaration) {
  return is_same_word(declaration, "date")   ? GX_SIZE_DATE_ONLY
         : is_same_word(declaration, "time") ? GX_SIZE_TIME_ONLY
                                             : 0;
}

DeclaredType date_of_cast(const SqlExpression& e) {
  if (e.kind != Kind::kCast) return {0, 0};
  Tokens word(e.word);
  if (word.is("date")) return {GX_DATE_TYPE, GX_SIZE_DATE_ONLY};
  if (word.is("time")) return {GX_DATE_TYPE, GX_SIZE_TIME_ONLY};
  if (word.is("timestamptz")) return {GX_TIMESTAMP_TZ, 0};
  // {0, 0} says that the cast makes no date. Otherwise the words that follow are searched for
  // WITH: "timestamp with time zone" stops there and has a zone, while plain "timestamp" runs to
  // the end, where `word` is false.
  if (!word.is("timestamp") && !word.is("datetime")) return {0, 0};
  while (word && !word.is("WITH")) word.next();
  return {word ? GX_TIMESTAMP_TZ : GX_DATE_TYPE, 0};
}

// The expressions of which one becomes the value, without those that only decide which. Empty for
// all that doesn't choose.
Expressions choices(const SqlExpression& e) {
  Expressions found;
  if (e.kind == Kind::kCase) {
    // The results stand at 2, 4 and so on, each behind its condition, and an even number of parts
    // means that an ELSE comes last. "CASE x WHEN 1 THEN a ELSE b" has the four parts x, 1, a, b:
    // the loop takes a, the next line b.
    for (size_t i = 2; i < e.parts.size(); i += 2) found.push_back(&e.parts[i]);
    if (e.parts.size() % 2 == 0) found.push_back(&e.parts.back());
  }
  constexpr std::string_view kChoosing[] = {"coalesce", "ifnull", "iif", "min", "max"};
  const auto is = [&](std::string_view name) { return is_same_word(e.word, name); };
  // With a single argument min and max are aggregates and choose nothing between arguments, hence
  // more than one. The first argument of iif is its condition, so its choices begin at 1.
  if (e.kind == Kind::kFunction && e.parts.size() > 1 && std::ranges::any_of(kChoosing, is))
    for (size_t i = is("iif"); i < e.parts.size(); ++i) found.push_back(&e.parts[i]);
  // The argument in the middle is the distance in rows, which never becomes the value.
  if (e.kind == Kind::kFunction && e.parts.size() == 3 && (is("lag") || is("lead")))
    found = {&e.parts[0], &e.parts[2]};  // the value, or what stands for one
  return found;
}

// Unlike choices(), this looks at the name only, so max(day) over many rows counts, too.
bool gives_argument(std::string_view function) {
  constexpr std::string_view kNames[] = {"coalesce",    "ifnull",     "iif",      "nullif",
                                         "min",         "max",        "lag",      "lead",
                                         "first_value", "last_value", "nth_value"};
  return std::ranges::any_of(kNames, [&](auto name) { return is_same_word(function, name); });
}

// Puts together what stands at the same place in each SELECT: "SELECT a, b UNION SELECT c, d"
// gives {a, c} and {b, d}. It stops at the end of the shortest one. A star is a single item here
// and isn't spread out.
std::vector<Expressions> united_columns(const SqlQuery& query) {
  std::vector<Expressions> columns;
  const auto has_next = [&](const auto& select) { return columns.size() < select->items.size(); };
  // The test for more than one SELECT also ends the loop for a query that has none, since all_of()
  // is true for an empty list.
  while (query.selects.size() > 1 && std::ranges::all_of(query.selects, has_next)) {
    Expressions all;
    for (const auto& select : query.selects) all.push_back(&select->items[columns.size()].value);
    columns.push_back(std::move(all));
  }
  return columns;
}

// What printf('%s: %d', day, n) writes as texts: it may want numbers, too.
static Expressions formatted_texts(const std::vector<SqlExpression>& parts) {
  const std::string_view format = parts[0].word;
  Expressions found;
  // The next argument to be used; parts[0] is the format itself. For '%s: %d' the "s" takes
  // parts[1] as a text, and the "d" only moves on to 3.
  size_t next = 1;
  for (size_t i = format.find('%'); i < format.size(); i = format.find('%', i + 1)) {
    // Skips flags, width and precision. A "*" takes an argument of its own: in printf('%*d %s', 5,
    // n, day) the star uses parts[1], "d" parts[2], and "s" finds day in parts[3].
    for (++i; i < format.size() && std::strchr("-+ 0123456789.,!#*l", format[i]); ++i)
      next += format[i] == '*';  // a width
    // "%%" writes a percent sign and uses no argument, so `next` must stay. The search goes on
    // behind the second sign.
    if (i < format.size() && format[i] == '%') continue;
    if (i < format.size() && next < parts.size() && std::strchr("sqQwz", format[i]))
      found.push_back(&parts[next]);
    ++next;
  }
  return found;
}

Expressions texts_for(const SqlExpression& function) {
  constexpr std::string_view kOfTexts[] = {"substr",
                                           "substring",
                                           "replace",
                                           "instr",
                                           "length",
                                           "upper",
                                           "lower",
                                           "trim",
                                           "ltrim",
                                           "rtrim",
                                           "hex",
                                           "quote",
                                           "concat",
                                           "concat_ws",
                                           "group_concat",
                                           "string_agg",
                                           "json_array",
                                           "json_object",
                                           "json_quote",
                                           "json_set",
                                           "json_insert",
                                           "json_replace",
                                           "json_group_array",
                                           "json_group_object"};
  // Behind a date they want to know how it is changed: datetime(day, hour).
  constexpr std::string_view kOfDates[] = {"date", "time", "datetime", "julianday", "unixepoch"};
  const auto is = [&](std::string_view name) { return is_same_word(function.word, name); };
  Expressions found;
  if (function.kind != Kind::kFunction || function.parts.empty()) return found;
  const bool formats = is("printf") || is("format");
  // Only a format that is written out tells which arguments are texts. With a computed one, all
  // behind the format are taken, by the last case below.
  if (formats && function.parts[0].kind == Kind::kText) return formatted_texts(function.parts);
  // The first argument that is wanted as a text; all behind it are, too. strftime(format, day,
  // change) starts at 2, behind the day. The number of arguments itself means none, for functions
  // that aren't listed.
  size_t first = std::ranges::any_of(kOfTexts, is)   ? 0
                 : std::ranges::any_of(kOfDates, is) ? 1
                 : is("strftime")                    ? 2
                 : formats                           ? 1
                                                     : function.parts.size();
  for (; first < function.parts.size(); ++first) found.push_back(&function.parts[first]);
  return found;
}

// --- Columns ------------------------------------------------------------------------------------

// What SQLite tells of one that a question gives.
struct ToldColumn {
  std::string name;
  // Without a table where SQLite computes the column. A column that was declared without a type
  // has an origin but no declaration, and holds_anything() lives by that difference.
  Origin origin;
  std::optional<std::string> declaration;
};

using ToldColumns = std::vector<ToldColumn>;

// Null where it doesn't find all of the names. Statements ask for the same again and again, and so
// do the steps that give one other words.
static std::shared_ptr<const ToldColumns> ask(Session& s, const std::string& question) {
  return s.tables_in_sql->told.get(
      s, from_utf8(question), [&]() -> std::shared_ptr<const ToldColumns> {
        // Prepared but never stepped: names, origins and declarations are there without reading a
        // row.
        const Statement columns = s.database.prepare(question);
        if (!columns.ok()) return nullptr;
        ToldColumns told;
        for (int i = 0; i < columns.num_columns(); ++i) {
          told.push_back({to_utf8(columns.column_name(i)), columns.origin(i), std::nullopt});
          if (const char* type = columns.declaration(i)) told.back().declaration = type;
        }
        return std::make_shared<const ToldColumns>(std::move(told));
      });
}

// What is known of one statement so far. Its maps are keyed by addresses in the tree and by views
// of names, so the statement has to outlive it and stay unchanged.
struct ExpressionTypes::Known {
  struct Column : TypedValue {
    std::string name;
  };
  using Columns = std::vector<Column>;
  using Views = std::map<FoundTable, Columns>;
  Known(Session& session, const SqlStatement& given, std::vector<DeclaredType> bound,
        std::shared_ptr<Views> known = std::make_shared<Views>())
      : s(session), statement(given), markers(std::move(bound)), views(std::move(known)) {}

  ExpressionType of(const SqlExpression& e);
  const Columns& of(const SqlQuery& query);
  Columns of(const SqlSelect& select);

  // Asks for all names at once that decide the type of an expression.
  void gather(const SqlExpression& e, const SqlSelect* select,
              std::vector<std::string_view>* names) const;
  void know_recursive(const SqlQuery& query);
  void learn(const SqlSelect& select, std::vector<std::string_view> names);
  void learn_all(const SqlSelect& select);
  bool find(const SqlSelect& select, const std::vector<std::string_view>& names);
  const ToldColumn* column(const SqlExpression& name);
  ExpressionType of_column(const SqlSelect& select, const SqlTable& table, std::string_view name);
  ExpressionType of_shared(const SqlSelect& select, std::string_view name);
  Columns all_of(const SqlSelect& select, std::string_view star);
  ExpressionType told_type(const ToldColumn& column);
  std::string question(const SqlQuery& query, const std::string& from,
                       std::vector<std::string> columns);
  const std::string& from(const SqlSelect& select);
  std::string stand_in(const SqlSelect& select, const SqlTable& table);
  std::optional<Columns> columns_of(const SqlSelect& select, const SqlTable& table);
  std::optional<Columns> columns_of_view(const SqlTable& table);

  Session& s;
  // In other words a question would stay in the cache, and be the answer to somebody else's.
  const AsItStands questions{s};
  const SqlStatement& statement;
  const std::vector<DeclaredType> markers;
  // `told` is what SQLite said, `type` what was made of it. A name that SQLite doesn't find has an
  // empty `told` and a `type` of its own.
  struct Name {
    ToldColumn told;
    std::optional<ExpressionType> type;  // once it is wanted
  };
  // The SELECT is part of the key, since one name can mean different columns in two of them.
  // References to entries stay valid while others are added, which of() and column() rely on.
  std::map<std::pair<const SqlSelect*, std::string_view>, Name> names;
  // Those for which learn_all() has had its one try, whether or not it found anything.
  std::set<const SqlSelect*> learnt;
  std::map<const SqlSelect*, std::string> clauses;  // " FROM ...", with stand-ins
  std::map<const SqlQuery*, Columns> queries;
  // The place in this list is the number of the column in kob_types. It may only grow at the end:
  // clauses that are already built hold these numbers.
  std::vector<ExpressionType> stand_ins;
  const std::shared_ptr<Views> views;  // also of those that others name
};

void ExpressionTypes::Known::gather(const SqlExpression& e, const SqlSelect* select,
                                    std::vector<std::string_view>* found) const {
  // Names of other SELECTs are left out, as they need a question of their own; of() learns them
  // when it gets to them.
  if (e.kind == Kind::kName && e.scope == select && !names.contains({select, e.word}))
    found->push_back(e.word);
  for (const SqlExpression* part : deciding_parts(e)) gather(*part, select, found);
}

ExpressionType ExpressionTypes::Known::of(const SqlExpression& e) {
  switch (e.kind) {
    case Kind::kName: {
      if (!e.scope) return kNothing;
      // Makes sure that there is an entry for the name, be it an empty one, before the next line
      // takes a reference to it.
      learn(*e.scope, {e.word});
      Name& name = names[{e.scope, e.word}];
      if (name.type) return *name.type;
      const ExpressionType type = told_type(name.told);
      // A name without a type may be one that a join shares between its sides. The result is kept
      // even if it is nothing, so that nobody asks twice.
      return *(name.type = type.kob_type ? type : of_shared(*e.scope, e.word));
    }
    case Kind::kMarker: {
      const auto place = static_cast<size_t>(e.place);
      // Markers count from 1. One without a place, or beyond the bound types, is unknown. Only the
      // type of what is bound is passed on, not its size.
      return place > 0 && place <= markers.size() ? roomy(markers[place - 1].kob_type) : kNothing;
    }
    case Kind::kSelect: {
      const Columns& columns = of(*e.query);
      return columns.empty() ? kNothing : columns[0].type;
    }
    default:
      return computed_type(e, [this](const SqlExpression& part) { return of(part); });
  }
}

auto ExpressionTypes::Known::of(const SqlSelect& select) -> Columns {
  std::vector<std::string_view> wanted;
  // Gathers the names of all items before any type is worked out, so that one question answers
  // them together.
  for (const SqlSelect::Item& item : select.items) gather(item.value, &select, &wanted);
  learn(select, wanted);
  Columns columns;
  for (const SqlSelect::Item& item : select.items) {
    if (item.value.kind != Kind::kStar) {
      columns.push_back({{of(item.value), &item.value}, name_of(select, item)});
      continue;
    }
    // A star becomes as many columns as SQLite says, so places in the result can differ from
    // places in `items`.
    for (Column& column : all_of(select, item.value.text)) columns.push_back(std::move(column));
  }
  return columns;
}

// True where a FROM clause of the query names the query itself, as WITH allows. A name with a
// schema means a real table, and tables inside its sub-selects aren't looked at.
static bool asks_itself(const SqlQuery& query) {
  if (!query.around) return false;
  const auto has_name = [&](const SqlTable& table) {
    return std::ranges::any_of(query.around->named, [&](const SqlQuery::Named& one) {
      return one.query.get() == &query && table.schema.empty() && !table.name.empty() &&
             is_same_name(from_utf8(unquoted(one.name)), from_utf8(unquoted(table.name)));
    });
  };
  return std::ranges::any_of(query.selects, [&](const auto& select) {
    return std::ranges::any_of(select->tables, has_name);
  });
}

// "f * 1.05" has more digits with each step of a recursive one.
template <class Columns>
static void grow(const SqlQuery& query, Columns* columns) {
  for (size_t i = 0; i < columns->size(); ++i)
    for (const auto& select : query.selects)
      if (select != query.selects[0] && i < select->items.size())
        (*columns)[i].type = grown_type((*columns)[i].type, select->items[i].value);
}

// A recursive one has the types of its first SELECT: when the others ask for them, they are there.
// Those around it come first, since these ask for it, too, and would find half of it.
auto ExpressionTypes::Known::of(const SqlQuery& query) -> const Columns& {
  if (query.around && !queries.contains(&query)) know_recursive(*query.around);
  // The entry is there before its columns are worked out. A query that gets back to itself finds
  // it and takes what it holds, instead of going on without end.
  const auto [found, is_new] = queries.try_emplace(&query);
  Columns& columns = found->second;
  for (size_t i = 0; is_new && i < query.selects.size(); ++i) {
    Columns more = of(*query.selects[i]);
    if (i == 0) {
      columns = std::move(more);
      // Must happen before the second SELECT is looked at, since that one reads these columns
      // through its FROM clause.
      if (asks_itself(query)) grow(query, &columns);
    }
    // Joins types by place, as UNION does, and keeps the names of the first SELECT. Columns that
    // only one side has are left as they are.
    for (size_t j = 0; i > 0 && j < std::min(columns.size(), more.size()); ++j)
      columns[j] = {united(columns[j], more[j]), columns[j].name};
  }
  return columns;
}

// The FROM clause of a recursive query needs its columns, and these need the clause. So the columns
// come first: they begin with those of the first SELECT, which names no others.
void ExpressionTypes::Known::know_recursive(const SqlQuery& query) {
  if (!query.around) return;
  // From the outermost inwards, since an inner query may name an outer one but needs its columns
  // by then.
  know_recursive(*query.around);
  const bool is_named = std::ranges::any_of(
      query.around->named, [&](const SqlQuery::Named& one) { return one.query.get() == &query; });
  if (is_named && query.selects.size() > 1) of(query);
}

// Takes every name of this SELECT, while gather() takes only those that decide a type.
static void add_names(const SqlExpression& e, const SqlSelect& select,
                      std::set<std::string_view>* names) {
  if (e.kind == Kind::kName && e.scope == &select) names->insert(e.word);
  for (const auto* all : {&e.parts, &e.others})
    for (const SqlExpression& part : *all) add_names(part, select, names);
}

// Whoever looks at one expression of a SELECT soon looks at the others, and one question is quicker
// than one for each. Nothing is known yet where SQLite doesn't find all of its names as columns.
void ExpressionTypes::Known::learn_all(const SqlSelect& select) {
  std::set<std::string_view> all;
  for (const SqlSelect::Item& item : select.items) add_names(item.value, select, &all);
  for (const auto* terms : {&select.conditions, &select.groups})
    for (const SqlExpression& term : *terms) add_names(term, select, &all);
  // A single name is left to learn(), which would ask the very same question. If this one fails,
  // nothing is stored and learn() tries again with the names it needs.
  if (all.size() > 1) find(select, {all.begin(), all.end()});
}

void ExpressionTypes::Known::learn(const SqlSelect& select, std::vector<std::string_view> wanted) {
  const auto is_known = [&](std::string_view name) { return names.contains({&select, name}); };
  if (std::ranges::all_of(wanted, is_known)) return;
  // Has to come before find(), which builds the FROM clause and would there meet recursive queries
  // without columns.
  know_recursive(*select.query);
  // The SELECT is marked before it is learnt, so that a way back to it while its clause is built
  // doesn't start this again.
  if (learnt.insert(&select).second) learn_all(select);
  std::erase_if(wanted, is_known);
  if (wanted.empty()) return;
  // Says "unknown" before anything is asked, which ends circles: in "SELECT y + 1 AS y" without a
  // column y, the look at the item finds this entry for the inner y. find() replaces it where
  // SQLite knows the name.
  for (const std::string_view name : wanted) names[{&select, name}].type = kNothing;
  if (find(select, wanted)) return;
  for (const std::string_view name : wanted) {
    // One name that SQLite doesn't know spoils the question for all, so each is tried alone. A
    // single one has just failed and isn't asked again.
    if (wanted.size() > 1 && find(select, {name})) continue;
    // SQLite also takes the name of what is selected.
    const auto item = std::ranges::find_if(select.items, [&](const SqlSelect::Item& one) {
      return !one.name.empty() &&
             sqlite3_stricmp(unquoted(one.name).c_str(), unquoted(name).c_str()) == 0;
    });
    // For "SELECT a + 1 AS b ... ORDER BY b" the name b gets the type of a + 1.
    if (item != select.items.end()) names[{&select, name}].type = of(item->value);
  }
}

// "UPDATE visits AS v SET ... RETURNING visits.seen": there SQLite knows the table by its own name
// alone, which nothing else knows.
static std::string asked_name(const SqlSelect& select, std::string_view name) {
  const std::string owner = unquoted(owner_in(name));
  const auto is_called = [&](const SqlTable& table) {
    return is_same_word(unquoted(table.called()), owner);
  };
  // A name stays as it is without an owner, or if some table goes by that owner. Otherwise, if the
  // owner is the first table's own name, "visits.seen" is asked as "v.seen".
  if (owner.empty() || select.tables.empty() || std::ranges::any_of(select.tables, is_called) ||
      !is_same_word(unquoted(select.tables[0].name), owner))
    return std::string(name);
  return select.tables[0].owner().append(column_in(name));
}

bool ExpressionTypes::Known::find(const SqlSelect& select,
                                  const std::vector<std::string_view>& wanted) {
  std::vector<std::string> asked;
  for (const std::string_view name : wanted) asked.push_back(asked_name(select, name));
  const auto told = ask(s, question(*select.query, from(select), std::move(asked)));
  if (!told) return false;
  // The answers come in the order of the names that were asked. The empty type makes of() work it
  // out when it is first wanted.
  for (size_t i = 0; i < wanted.size(); ++i)
    names[{&select, wanted[i]}] = {(*told)[i], std::nullopt};
  return true;
}

// With the table expressions that stand around the query of which this is a part.
static std::string with_named(const SqlQuery& query, std::string sql) {
  // Goes outwards and wraps the question once for each WITH, so the outermost ends up in front.
  // SQLite still tells the origins through "SELECT * FROM (...)".
  for (const SqlQuery* around = query.around; around; around = around->around)
    if (!around->with.empty()) sql = std::string(around->with) + " SELECT * FROM (" + sql + ")";
  return sql;
}

// SELECT with these columns, at the place of `query`. Around it everything stays that it may name.
std::string ExpressionTypes::Known::question(const SqlQuery& query, const std::string& from_clause,
                                             std::vector<std::string> columns) {
  const std::string with = std::string(query.with) + kAsk;
  bool sees_rows = false;  // of others around it
  // Looks at all queries outwards, not just the nearest: a sub-select in FROM may stand inside one
  // that sees the rows of another.
  for (const SqlQuery* each = &query; each; each = each->around)
    sees_rows |= each->outer != nullptr;
  if (!sees_rows) return with_named(query, with + joined(columns) + from_clause);
  if (!query.around) return with + joined(columns) + from_clause;
  // A sub-select used as a value can have one column only, so each column gets its own. For v.day
  // in a condition on plots this gives "SELECT ALL (SELECT ALL v.day FROM visits v) FROM plots p",
  // where v's clause may name p.
  for (std::string& column : columns) column = "(" + with + column + from_clause + ")";
  return query.outer ? question(*query.outer->query, from(*query.outer), std::move(columns))
                     : question(*query.around, "", std::move(columns));
}

// Null for what is computed, or comes from a sub-select or a view.
const ToldColumn* ExpressionTypes::Known::column(const SqlExpression& name) {
  if (name.kind != Kind::kName || !name.scope) return nullptr;
  learn(*name.scope, {name.word});
  // A name that SQLite didn't find still has an entry, without origin and declaration. Callers
  // have to expect that as well as null.
  const ToldColumn& column = names[{name.scope, name.word}].told;
  return column.origin.table == kStandIns ? nullptr : &column;
}

ExpressionType ExpressionTypes::Known::of_column(const SqlSelect& select, const SqlTable& table,
                                                 std::string_view name) {
  // The owner in front makes the name mean this table's column, even where a join has the name on
  // both sides.
  const auto told =
      ask(s, question(*select.query, from(select), {table.owner() + std::string(name)}));
  return told ? told_type(told->front()) : kNothing;
}

// A column that a FULL JOIN has from either side: SQLite computes it.
ExpressionType ExpressionTypes::Known::of_shared(const SqlSelect& select, std::string_view name) {
  // Takes the common type of the column in all tables that a join spans. Without a join it stays
  // unknown.
  ExpressionType type = kNothing;
  for (const SqlJoin& join : select.joins)
    for (size_t i = join.left; i < join.end; ++i)
      type = common_type(type, of_column(select, select.tables[i], name));
  return type;
}

auto ExpressionTypes::Known::all_of(const SqlSelect& select, std::string_view star) -> Columns {
  const auto told = ask(s, with_named(*select.query, std::string(select.query->with) + kAsk +
                                                         std::string(star) + from(select)));
  Columns columns;
  if (!told) return columns;
  for (const ToldColumn& column : *told) {
    const ExpressionType type = told_type(column);
    // SQLite gives the bare name, so it has to be quoted before it can go into another question.
    columns.push_back(
        {{type.kob_type ? type : of_shared(select, quoted(from_utf8(column.name)))}, column.name});
  }
  return columns;
}

ExpressionType ExpressionTypes::Known::told_type(const ToldColumn& column) {
  const auto& [_, origin, declaration] = column;
  if (origin.table == kStandIns) {
    size_t place = 0;
    const std::string name = to_utf8(origin.column);
    // For "c17" this skips the letter and reads 17. The kept answers hold only such numbers, and
    // each Known looks them up in its own stand_ins, so two statements can share an answer and
    // mean different types.
    std::from_chars(name.data() + 1, name.data() + name.size(), place);
    return place < stand_ins.size() ? stand_ins[place] : kNothing;
  }
  if (declaration && holds_texts_of_dates(*declaration))
    return text_of_date(size_of_date_text(*declaration) ? Meaning::kHeldDay : Meaning::kHeldDate);
  // Neither declared nor from a table: SQLite computes it, or it is a NULL that stand_in() wrote
  // for an unknown type.
  if (!declaration && !origin) return kNothing;
  const std::string word = declaration.value_or("");
  const DeclaredType type = type_of_column(s, origin, word);
  // Its values tell the type of a column whose declaration doesn't, and SQLite goes by each. Other
  // programs' INTEGER may hold 4.25, too.
  const bool is_told = tells_type(word);
  if (!is_told && type.kob_type == GX_FLOAT64_TYPE)
    return {{type.kob_type, 0}, Meaning::kNumberOfText};
  // Keys are left out, since SQLite lets nothing but whole numbers into a key that counts.
  if (holds_whole_numbers(type.kob_type) && (!is_told || may_grow(word)) &&
      !s.database.key_column(origin.table, origin.column).is_key)
    return {{type.kob_type, 0}, Meaning::kMayBeFraction};
  if (type.kob_type == GX_UUID_TYPE && !holds_uuids(type.kob_type, word))
    return {type, Meaning::kGiven};
  return declaration ? declared_as(type, word) : ExpressionType{type};
}

// --- Tables -------------------------------------------------------------------------------------

const std::string& ExpressionTypes::Known::from(const SqlSelect& select) {
  const auto [found, is_new] = clauses.try_emplace(&select);
  // While the clause is being built its entry is empty, and so it stays for a SELECT without FROM.
  if (!is_new || select.from.empty()) return found->second;
  std::string clause;
  for (const std::string_view piece : select.from) {
    clause += clause.empty() ? " FROM " : ", ";
    const char* copied = piece.data();
    for (const SqlTable& table : select.tables) {
      if (!is_within(table.text, piece)) continue;
      const std::string instead = stand_in(select, table);
      if (instead.empty()) continue;
      clause.append(copied, table.text.data()).append(instead);
      copied = table.text.data() + table.text.size();
    }
    clause.append(copied, piece.data() + piece.size());
  }
  return clauses[&select] = clause;
}

// Empty for a table, which tells its types by itself.
std::string ExpressionTypes::Known::stand_in(const SqlSelect& select, const SqlTable& table) {
  const std::optional<Columns> columns = columns_of(select, table);
  if (!columns || columns->empty()) return {};
  std::string sql;
  for (const Column& column : *columns) {
    // Equal types share one column: a text, a number and another text of the same type become c0,
    // c1 and c0.
    const auto same = std::ranges::find(stand_ins, column.type);
    const auto place = static_cast<size_t>(same - stand_ins.begin());
    // What is unknown, or has no place left, becomes NULL under its name. So the name is still
    // found, and the question doesn't fail for the others in it.
    const bool is_known = column.type.kob_type && place < kMostStandIns;
    if (is_known && same == stand_ins.end()) stand_ins.push_back(column.type);
    sql += (sql.empty() ? "(SELECT " : ", ") +
           (is_known ? "(SELECT c" + std::to_string(place) + " FROM kob_types)" : "NULL") + " AS " +
           quoted(from_utf8(column.name));
  }
  // An alias stays in the clause behind the replaced text. Without one, the table's own name must
  // be added, or "late.day" would find nothing once late is replaced.
  const bool has_name = table.query || !table.alias.empty();
  return sql + ")" + (has_name ? "" : " AS " + std::string(table.name));
}

auto ExpressionTypes::Known::columns_of(const SqlSelect& select, const SqlTable& table)
    -> std::optional<Columns> {
  // The order is that of SQL: a sub-select, then WITH queries from the innermost outwards, then
  // views. No columns come back for a function with arguments or a real table, and their text
  // stays in the clause.
  if (table.query) return of(*table.query);
  if (!table.arguments.empty()) return std::nullopt;
  const std::u16string name = from_utf8(unquoted(table.name));
  for (const SqlQuery* query = select.query; query && table.schema.empty(); query = query->around) {
    for (const SqlQuery::Named& named : query->named) {
      if (!is_same_name(from_utf8(unquoted(named.name)), name)) continue;
      Columns columns = of(*named.query);
      // "WITH r(a, b)" renames the columns. This is a copy, so those kept for the query hold on to
      // their own names.
      for (size_t i = 0; i < std::min(columns.size(), named.columns.size()); ++i)
        columns[i].name = unquoted(named.columns[i]);
      return columns;
    }
  }
  return columns_of_view(table);
}

auto ExpressionTypes::Known::columns_of_view(const SqlTable& table) -> std::optional<Columns> {
  const FoundTable view = found_table(s, table);
  // An empty entry is a view that is being worked out further up, or one without columns. It is
  // then treated like a table, which ends circles.
  if (const auto found = views->find(view); found != views->end())
    return found->second.empty() ? std::nullopt : std::optional(found->second);
  const std::string sql = shown_by(s, view);
  if (sql.empty()) return std::nullopt;
  const SqlStatement shown(sql);
  // A view of this session may show the table whose name it has, and those of a strange file may
  // show each other.
  views->emplace(view, Columns());
  return (*views)[view] = Known(s, shown, {}, views).of(shown.query());
}

// --- The types ----------------------------------------------------------------------------------

ExpressionTypes::ExpressionTypes(Session& s, const SqlStatement& statement,
                                 std::vector<DeclaredType> markers)
    : known_(std::make_unique<Known>(s, statement, std::move(markers))) {}
// Stands here because the pointer can only delete Known where that type is complete.
ExpressionTypes::~ExpressionTypes() = default;

ExpressionType ExpressionTypes::of(const SqlExpression& expression) {
  // Asks for all names of the expression at once; without this, of() would put one question for
  // each.
  std::vector<std::string_view> names;
  known_->gather(expression, expression.scope, &names);
  if (expression.scope) known_->learn(*expression.scope, names);
  return known_->of(expression);
}

std::string ExpressionTypes::declaration(const SqlExpression& name) {
  const ToldColumn* const column = known_->column(name);
  return column ? column->declaration.value_or("") : "";
}

Origin ExpressionTypes::origin(const SqlExpression& name) {
  const ToldColumn* const column = known_->column(name);
  return column ? column->origin : Origin{};
}

bool ExpressionTypes::holds_anything(const SqlExpression& name) {
  const ToldColumn* const column = known_->column(name);
  // The origin is needed here: declaration() gives an empty text for computed values, too, and
  // those aren't columns that take anything.
  return column && column->origin && column->declaration.value_or("").empty();
}

ExpressionType ExpressionTypes::of_column(const SqlSelect& select, const SqlTable& table,
                                          std::string_view name) {
  return known_->of_column(select, table, name);
}

// The names as SQLite gives them, without quotes; columns_of() quotes them for use in SQL.
std::vector<std::string> ExpressionTypes::names_of(const SqlSelect& select, std::string_view star) {
  std::vector<std::string> names;
  for (Known::Column& column : known_->all_of(select, star))
    names.push_back(std::move(column.name));
  return names;
}

std::vector<std::string> ExpressionTypes::columns_of(const SqlSelect& select,
                                                     const SqlTable& table) {
  std::vector<std::string> names = names_of(select, table.owner() + "*");
  for (std::string& name : names) name = quoted(from_utf8(name));
  return names;
}

// One type for each column of the result, with stars spread out and the SELECTs of a UNION joined.
std::vector<DeclaredType> ExpressionTypes::of_result() {
  std::vector<DeclaredType> types;
  for (const Known::Column& column : known_->of(known_->statement.query()))
    types.push_back(shown_type(column.type));
  return types;
}

}  // namespace kob::store
