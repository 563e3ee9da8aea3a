/*
 * Reads a statement of SQL into a tree of queries, selects and expressions, and offers walks and
 * questions about that tree. tokens_of() divides the text, and SqlParser goes through the tokens
 * by recursive descent, with one method for each form of the grammar. Expressions remember the
 * select in which they stand, and queries know what lies around them, so a name can be looked up
 * from the inside out. Texts of parts are cut from the source by address and not copied, so the
 * source has to outlive the tree. A text that can't be read to its end leaves an empty statement.
 */
#include "own/sql/sql_tree.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <charconv>
#include <map>
#include <utility>

#include "base/system/text.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/database/texts.h"

namespace kob::store {

// The text points into the source, which lets text_from() join neighbours by their addresses. kEnd
// is the sort of the one token behind all others.
struct SqlToken {
  enum Sort { kWord, kQuoted, kText, kBlob, kNumber, kMarker, kSign, kEnd };
  std::string_view text;
  Sort sort = kEnd;
  int place = 0;  // of a marker
};

namespace {

// SQLite allows no expression with more levels, and its parser no more that are open at once.
// Nobody may end the server with a text that has a million of them.
constexpr int kMostLevels = 1000, kMostOpen = 200;

bool is_digit(char c) {
  return c >= '0' && c <= '9';
}

size_t length_of_sign(std::string_view rest) {
  // Longer signs stand before those with which they begin: with "->" first, "->>" would fall into
  // "->" and ">".
  constexpr std::array<std::string_view, 11> kLong = {
      "->>", "->", "||", "<<", ">>", "<=", ">=", "<>", "!=", "==", "::"};
  const auto* found =
      std::ranges::find_if(kLong, [&](std::string_view sign) { return rest.starts_with(sign); });
  return found == kLong.end() ? 1 : found->size();
}

// An operator, which Tokens may divide, belongs together here.
SqlToken token_at(std::string_view rest, std::string_view first) {
  if (is_number(first)) return {first, SqlToken::kNumber};
  switch (first[0]) {
    case '\'':
      return {first, SqlToken::kText};
    case '"':
    case '`':
    case '[':
      return {first, SqlToken::kQuoted};
    case ':':
      if (rest.starts_with("::")) break;  // a type follows
      return {first, SqlToken::kMarker};
    case '?':
    case '@':
    case '#':
    case '$':
      return {first, SqlToken::kMarker};
    default:
      break;
  }
  // A text was already found by its first letter, so a quote at the end means a prefix in front of
  // it: x'00ff'.
  if (first.ends_with('\'')) return {first, SqlToken::kBlob};
  // Bytes above 127 belong to letters outside of ASCII, which may begin a name without quotes.
  const bool is_word = std::isalpha(static_cast<unsigned char>(rest[0])) || rest[0] == '_' ||
                       static_cast<unsigned char>(rest[0]) > 127;
  if (is_word) return {first, SqlToken::kWord};
  return {rest.substr(0, length_of_sign(rest)), SqlToken::kSign};
}

// Also numbers the markers as SQLite does. "?" gets one more than the highest number so far, "?5"
// its own, and a named one keeps the number of its first use: "?, ?5, :a, ?, :a" gives 1, 5, 6, 7,
// 6.
std::vector<SqlToken> tokens_of(std::string_view sql) {
  std::vector<SqlToken> tokens;
  std::map<std::string_view, int> named;
  int last = 0;
  for (size_t end = 0; end < sql.size();) {
    const Tokens token(sql.substr(end));
    if (!token) break;
    const size_t begin = end + token.begin();
    SqlToken whole = token_at(sql.substr(begin), *token);
    if (whole.sort == SqlToken::kMarker) {
      if (whole.text == "?") {
        whole.place = last + 1;
      } else if (whole.text[0] == '?') {
        // Where the digits don't fit into an int, from_chars writes nothing and the place stays 0.
        std::from_chars(whole.text.data() + 1, whole.text.data() + whole.text.size(), whole.place);
      } else {
        whole.place = named.try_emplace(whole.text, last + 1).first->second;
      }
      // The highest number counts and not the last one: a "?" behind "?5, ?2" is 6.
      last = std::max(last, whole.place);
    }
    // Goes on behind the whole sign, which may be longer than the token that Tokens gave. That's
    // why each round starts Tokens anew.
    end = begin + whole.text.size();
    tokens.push_back(whole);
  }
  return tokens;
}

// Operators between two operands, and behind one. Those of a higher level are done first.
struct Operator {
  // `text` is how the operator is written and `word` what the tree calls it. Two spellings share
  // one word, as "==" and "=" do, so later code has to ask for one of them only.
  std::string_view text, word;
  int level;
};
// NOT lies between AND and the comparisons: "NOT a = b" denies the whole comparison, while "NOT a
// AND b" ends before AND. No operator of the table reaches kSignLevel, so a minus in front takes
// just its operand: "-a || b" is "(-a) || b".
constexpr int kNotLevel = 3, kComparison = 4, kSignLevel = 12;
constexpr Operator kOperators[] = {
    {"OR", "OR", 1},
    {"AND", "AND", 2},
    {"IS", "IS", kComparison},
    {"IN", "IN", kComparison},
    {"LIKE", "LIKE", kComparison},
    {"GLOB", "GLOB", kComparison},
    {"REGEXP", "REGEXP", kComparison},
    {"MATCH", "MATCH", kComparison},
    {"BETWEEN", "BETWEEN", kComparison},
    {"ISNULL", "ISNULL", kComparison},
    {"NOTNULL", "ISNULL", kComparison},
    {"=", "=", kComparison},
    {"==", "=", kComparison},
    {"<>", "<>", kComparison},
    {"!=", "<>", kComparison},
    {"<", "<", 5},
    {"<=", "<=", 5},
    {">", ">", 5},
    {">=", ">=", 5},
    {"&", "&", 7},
    {"|", "|", 7},
    {"<<", "<<", 7},
    {">>", ">>", 7},
    {"+", "+", 8},
    {"-", "-", 8},
    {"*", "*", 9},
    {"/", "/", 9},
    {"%", "%", 9},
    {"||", "||", 10},
    {"->", "->", 10},
    {"->>", "->>", 10},
    {"COLLATE", "COLLATE", 11},
};
// For "a NOT NULL" in two words. It isn't in the table because NULL is no operator without the
// NOT.
constexpr Operator kIsNull = {"NULL", "ISNULL", kComparison};

// Words that are no names without quotes. SQLite takes all others for one where they can be nothing
// else: people have columns that are called "end" or "left".
constexpr std::string_view kReserved[] = {
    "ADD",     "ALL",        "ALTER",       "AND",      "AS",      "AUTOINCREMENT",
    "BETWEEN", "CASE",       "CHECK",       "COLLATE",  "COMMIT",  "CONSTRAINT",
    "CREATE",  "DEFAULT",    "DELETE",      "DISTINCT", "DROP",    "DEFERRABLE",
    "ELSE",    "ESCAPE",     "EXCEPT",      "EXISTS",   "FOREIGN", "FROM",
    "GROUP",   "HAVING",     "IN",          "INDEX",    "INSERT",  "INTERSECT",
    "INTO",    "IS",         "ISNULL",      "JOIN",     "LIMIT",   "NOT",
    "NOTHING", "NOTNULL",    "NULL",        "ON",       "OR",      "ORDER",
    "PRIMARY", "REFERENCES", "RETURNING",   "SELECT",   "SET",     "TABLE",
    "THEN",    "TO",         "TRANSACTION", "UNION",    "UNIQUE",  "UPDATE",
    "USING",   "VALUES",     "WHEN",        "WHERE"};
// These aren't reserved, so alias() has to leave them alone: in "visits LEFT JOIN plans" the word
// LEFT would otherwise become another name for visits.
constexpr std::string_view kJoins[] = {"NATURAL", "LEFT",  "RIGHT", "FULL",
                                       "INNER",   "CROSS", "OUTER"};

}  // namespace

// A point alone is no number, but ".5" is one.
bool is_number(std::string_view token) {
  return !token.empty() && (is_digit(token[0]) || (token[0] == '.' && token.size() > 1));
}

// Reads one text and writes what it finds into the statement. A method starts at at_ and leaves it
// behind what it took. No caller has to ask for a failure: fail() goes to the end token, where no
// word is accepted and the loops stop, and read() looks at has_failed_ last.
class SqlParser {
 public:
  SqlParser(std::string_view sql, SqlForms forms, SqlStatement* statement)
      : tokens_(tokens_of(sql)), forms_(forms), statement_(*statement) {
    // With this token now() has something to give even for an empty text, and its address is still
    // one of the source.
    tokens_.push_back({sql.substr(sql.size()), SqlToken::kEnd});
  }

  void read();
  // "plans AS new, plans AS old", whose columns have no types of their own where that is a view.
  void read_rows(SqlSelect* around) {
    tables(around);
    // Rows that were read only in part would give a wrong picture of the columns, so then there
    // are no tables at all.
    if (has_failed_ || !is_at_end()) around->tables.clear();
  }

 private:
  using Kind = SqlExpression::Kind;

  // --- Tokens. After a failure there are none left, so that everything ends.
  const SqlToken& now() const { return tokens_[at_]; }
  // Stops at the end token, so looking ahead is allowed from anywhere.
  const SqlToken& next(size_t i = 1) const {
    return tokens_[std::min(at_ + i, tokens_.size() - 1)];
  }
  // What stands in quotes is never a word of the language: a column "from" doesn't begin a FROM.
  static bool is(const SqlToken& token, std::string_view word) {
    const bool can_be = token.sort == SqlToken::kWord || token.sort == SqlToken::kSign;
    return can_be && is_same_word(token.text, word);
  }
  bool is_at(std::string_view word) const { return is(now(), word); }
  bool is_at_end() const { return now().sort == SqlToken::kEnd; }
  void fail() {
    has_failed_ = true;
    at_ = tokens_.size() - 1;
  }
  std::string_view take() {
    const std::string_view text = now().text;
    // Never steps over the end token, which keeps at_ a valid index.
    if (is_at_end()) {
      fail();
    } else {
      ++at_;
    }
    return text;
  }
  bool accept(std::string_view word) {
    if (!is_at(word)) return false;
    // The end token equals no word, so this can't go past it.
    ++at_;
    return true;
  }
  void expect(std::string_view word) {
    if (!accept(word)) fail();
  }
  std::string_view text_from(size_t begin) const {
    // Without a token taken, the one before at_ would lie in front of `begin`. The text ends with
    // the last token and has no blanks or comments behind it.
    if (has_failed_ || at_ == begin) return {};
    const std::string_view last = tokens_[at_ - 1].text;
    return {tokens_[begin].text.data(),
            static_cast<size_t>(last.data() + last.size() - tokens_[begin].text.data())};
  }
  static bool is_one_of(const SqlToken& token, const auto& words) {
    return token.sort == SqlToken::kWord &&
           std::ranges::any_of(words, [&](auto word) { return is_same_word(token.text, word); });
  }
  static bool is_name(const SqlToken& token) {
    return token.sort == SqlToken::kQuoted ||
           (token.sort == SqlToken::kWord && !is_one_of(token, kReserved));
  }
  std::string_view name() {
    const bool is_text = now().sort == SqlToken::kText;  // SQLite takes it for a name
    // After a failure take() stands at the end and gives an empty name.
    if (!is_text && !is_name(now())) fail();
    return take();
  }
  // Another name for what was just read, or nothing. AS may be left out, but not for words by which
  // the statement can go on.
  std::string_view alias() {
    const bool is_text = now().sort == SqlToken::kText;
    if (accept("AS") || is_text) return name();
    // WINDOW may be a name as well. Only "WINDOW w AS" begins a clause, so three tokens have to be
    // looked at.
    const bool has_windows = is_at("WINDOW") && is_name(next()) && is(next(2), "AS");
    const bool goes_on = has_windows || is_at("INDEXED") || is_one_of(now(), kJoins);
    return is_name(now()) && !goes_on ? name() : std::string_view();
  }

  // --- Expressions
  static const Operator* operator_at(const SqlToken& token, bool is_behind_not);
  SqlExpression expression(int lowest = 0);
  SqlExpression operand();
  SqlExpression between(const Operator& found, bool is_not, SqlExpression left);
  SqlExpression made(Kind kind, std::string_view word = {}) const {
    SqlExpression e;
    e.kind = kind;
    e.word = word;
    // Taken when the expression is made, so scope_ has to point to the right select before any of
    // its words are read.
    e.scope = scope_;
    return e;
  }
  SqlExpression one() {
    SqlExpression e = made(Kind::kConstant, now().text);
    e.place = now().place;
    take();
    return e;
  }
  // The next word as a part of what is just read.
  SqlExpression one_word(Kind kind) {
    SqlExpression e = one();
    e.kind = kind;
    // expression() sets the text only of what it returns itself. A word that is added directly
    // needs it here.
    e.text = e.word;
    return e;
  }
  SqlExpression sign(std::string_view word, int level) {
    SqlExpression e = made(Kind::kOperator, word);
    take();
    // The level says how far the operand goes: kNotLevel lets NOT take comparisons, kSignLevel
    // stops before any operator.
    add(&e.parts, expression(level));
    return e;
  }
  SqlExpression in_parentheses();
  SqlExpression select_in_parentheses();
  SqlExpression case_of();
  SqlExpression cast();
  std::string_view type();
  bool is_at_typed_text() const;
  SqlExpression typed_text();
  SqlExpression cast_behind(SqlExpression value);
  SqlExpression extract();
  SqlExpression interval();
  SqlExpression column();
  SqlExpression function();
  void window(std::vector<SqlExpression>* parts);
  void terms(std::vector<SqlExpression>* list);
  void list(std::vector<SqlExpression>* list) {
    do {
      add(list, expression());
    } while (accept(","));
  }
  static void add(std::vector<SqlExpression>* list, SqlExpression e) {
    list->push_back(std::move(e));
  }

  // --- Queries
  bool is_at_query() const { return is_at("SELECT") || is_at("VALUES") || is_at("WITH"); }
  std::shared_ptr<SqlQuery> query(const SqlQuery* around, const SqlSelect* outer);
  void with(SqlQuery* query);
  void selects(SqlQuery* query);
  bool accept_union(SqlQuery* query);
  void order(SqlQuery* query);
  SqlSelect& new_select(SqlQuery* query) {
    // Each select has its own place in memory. scope_ and the `outer` of queries point to it and
    // must stay right while the vector grows.
    query->selects.push_back(std::make_unique<SqlSelect>());
    query->selects.back()->query = query;
    return *query->selects.back();
  }
  void select(SqlQuery* query);
  void rows_of_values(SqlQuery* query);
  void items(SqlSelect* select);
  void from(SqlSelect* select);
  void tables(SqlSelect* select);
  void table(SqlSelect* select, size_t left);
  void skip_index();
  bool accept_join();
  void behind_from(SqlSelect* select);

  // --- Statements that write
  SqlSelect& target(SqlQuery* query);
  void insert();
  void update();
  void delete_rows();
  void create();
  void set();
  void names(std::vector<std::string_view>* names);
  void returning(SqlSelect* select) {
    if (accept("RETURNING")) items(select);
  }

  std::vector<SqlToken> tokens_;
  const SqlForms forms_;
  size_t at_ = 0;
  bool has_failed_ = false;
  bool is_natural_ = false;  // the join that was read last
  // Expressions, queries and lists of tables that are being read within each other. It bounds how
  // deep the calls go.
  int num_open_ = 0;
  // The select whose words are being read. Who changes it for an inner query has to put it back.
  const SqlSelect* scope_ = nullptr;
  SqlStatement& statement_;
};

// --- Expressions --------------------------------------------------------------------------------

namespace {

int levels_of(const std::vector<SqlExpression>& parts) {
  int levels = 0;
  for (const SqlExpression& part : parts) levels = std::max(levels, part.levels);
  return levels;
}

}  // namespace

// Null for what is none.
const Operator* SqlParser::operator_at(const SqlToken& token, bool is_behind_not) {
  // Behind NOT only operators of the level of comparisons count, as in "NOT LIKE" and "NOT IN".
  if (is_behind_not && is(token, "NULL")) return &kIsNull;
  for (const Operator& one : kOperators)
    if (is(token, one.text)) return !is_behind_not || one.level == kComparison ? &one : nullptr;
  return nullptr;
}

// Climbs by levels: takes an operand and then all operators that are at least `lowest`. In "a + b
// * c" the right side of "+" is read from level 9 on and takes "b * c". In "a - b - c" it stops
// before the second minus, and the loop here makes "(a - b) - c".
SqlExpression SqlParser::expression(int lowest) {
  const size_t begin = at_;
  if (++num_open_ > kMostOpen) fail();
  SqlExpression left = operand();
  const auto end = [&] {
    left.text = text_from(begin);
    // A long "a + b + c ..." grows in the loop and not by calls, so num_open_ doesn't notice it.
    // The tree still gets one level deeper with each operator, and whoever walks it needs a call
    // for each level.
    left.levels = 1 + std::max(levels_of(left.parts), levels_of(left.others));
    if (left.levels > kMostLevels) fail();
  };
  end();
  // A cast binds closer than any operator. In "-a::int" the operand of the minus is "a::int", and
  // "a::text::date" is cast twice.
  while (accept("::")) {
    left = cast_behind(std::move(left));
    end();
  }
  while (!has_failed_) {
    const bool is_not = is_at("NOT");
    const Operator* found = operator_at(is_not ? next() : now(), is_not);
    // An operator of a lower level stays for the caller further out, who takes it with what was
    // read here as its left side.
    if (!found || found->level < lowest) break;
    at_ += 1 + is_not;
    left = between(*found, is_not, std::move(left));
    end();
  }
  --num_open_;
  return left;
}

// Whose first operand and sign were read.
SqlExpression SqlParser::between(const Operator& found, bool is_not, SqlExpression left) {
  // The tree doesn't keep a NOT: "a NOT IN (1)" has the word IN like "a IN (1)". Only the text
  // tells them apart.
  SqlExpression e = made(Kind::kOperator, found.word);
  add(&e.parts, std::move(left));
  // The right side takes only higher levels, so operators of the same level group from the left.
  const int above = found.level + 1;
  if (found.word == "ISNULL") return e;
  // The name of the collation is in the text only and is no operand.
  if (found.word == "COLLATE") return name(), e;
  if (found.word == "IS" && !is_not) {
    // Otherwise "a IS NOT NULL" would compare a with the expression "NOT NULL". "IS DISTINCT FROM"
    // gets the word IS, too.
    accept("NOT");
    if (accept("DISTINCT")) expect("FROM");
  }
  if (found.word == "IN") {
    const size_t begin = at_;
    SqlExpression among = made(Kind::kList);
    // "a IN plans" gets a list without parts, whose text is the name. Arguments of a function that
    // gives a table go to the others.
    if (!is_at("(")) {  // a table
      name();
      if (accept(".")) name();
      if (accept("(") && !accept(")")) {
        list(&e.others);
        expect(")");
      }
    } else if (is(next(), ")")) {
      // "IN ()" is allowed in SQLite, but in_parentheses() would miss an expression there.
      at_ += 2;
    } else {
      among = in_parentheses();
      // "IN (5)" comes back as the number 5 alone. It's put into a list, so "IN" has a list or a
      // select on its right side.
      if (among.kind != Kind::kSelect && among.kind != Kind::kList) {
        SqlExpression only = std::move(among);
        among = made(Kind::kList);
        add(&among.parts, std::move(only));
      }
    }
    // This operand didn't pass through expression(), which would have set both.
    among.text = text_from(begin);
    among.levels = 1 + levels_of(among.parts);
    add(&e.parts, std::move(among));
    return e;
  }
  // Up to its AND there may be comparisons.
  add(&e.parts, expression(found.word == "BETWEEN" ? kNotLevel : above));
  if (found.word == "BETWEEN") {
    expect("AND");
    // Reading from above the comparisons stops at the next AND: "x BETWEEN 1 AND 2 AND y" is "(x
    // BETWEEN 1 AND 2) AND y".
    add(&e.parts, expression(above));
  } else if (accept("ESCAPE")) {
    // Kept apart from the operands, but visit() still shows it.
    add(&e.others, expression(above));
  }
  return e;
}

SqlExpression SqlParser::operand() {
  constexpr std::string_view kConstants[] = {"NULL",         "TRUE",         "FALSE",
                                             "CURRENT_DATE", "CURRENT_TIME", "CURRENT_TIMESTAMP"};
  const auto as = [&](Kind kind) {
    SqlExpression e = one();
    e.kind = kind;
    return e;
  };
  switch (now().sort) {
    case SqlToken::kNumber:
      return as(Kind::kNumber);
    case SqlToken::kText:
      return as(Kind::kText);
    case SqlToken::kBlob:
      return as(Kind::kBlob);
    case SqlToken::kMarker:
      return as(Kind::kMarker);
    case SqlToken::kSign:
      if (is_at("(")) return in_parentheses();
      for (const std::string_view word : {"-", "+", "~"})
        if (is_at(word)) return sign(word, kSignLevel);
      break;
    case SqlToken::kQuoted:
      return is(next(), "(") ? function() : column();
    case SqlToken::kWord:
      if (is_at("NOT")) return sign("NOT", kNotLevel);
      if (is_at("EXISTS") && is(next(), "(")) return sign("EXISTS", kSignLevel);
      if (is_at("CASE")) return case_of();
      if (is_at("CAST") && is(next(), "(")) return cast();
      // Such words can also be names of columns, so each of these needs the right token behind it
      // before it counts as a form of its own.
      if (forms_ == SqlForms::kStandardToo) {
        if (is_at_typed_text()) return typed_text();
        if (is_at("EXTRACT") && is(next(), "(")) return extract();
        if (is_at("INTERVAL") && next().sort == SqlToken::kText) return interval();
      }
      if (is(next(), "(")) return function();
      // Asked before names, because TRUE or CURRENT_DATE aren't among the reserved words and would
      // become columns.
      if (std::ranges::any_of(kConstants, [&](auto word) { return is_at(word); })) return one();
      if (is_name(now())) return column();
      break;
    case SqlToken::kEnd:
      break;
  }
  fail();
  return {};
}

// One expression comes back as itself, without a node for the parentheses: operand() hands it to
// expression(), which makes its text "(a)". Only with a comma does a list arise, as for the row
// "(a, b)".
SqlExpression SqlParser::in_parentheses() {
  if (is(next(), "SELECT") || is(next(), "VALUES") || is(next(), "WITH"))
    return select_in_parentheses();
  expect("(");
  SqlExpression first = expression();
  if (!is_at(",")) return expect(")"), first;
  SqlExpression all = made(Kind::kList);
  add(&all.parts, std::move(first));
  while (accept(",")) add(&all.parts, expression());
  expect(")");
  return all;
}

SqlExpression SqlParser::select_in_parentheses() {
  expect("(");
  SqlExpression e = made(Kind::kSelect);
  // Such a query may use columns of the select in which it stands, so it gets that as `outer`.
  // Queries in FROM and WITH get none.
  e.query = query(scope_->query, scope_);
  expect(")");
  return e;
}

SqlExpression SqlParser::case_of() {
  expect("CASE");
  SqlExpression e = made(Kind::kCase);
  // The first part is what all branches are compared with, or an empty expression where there is
  // none. The pairs begin at 1: "CASE a WHEN 1 THEN b ELSE c END" has the parts a, 1, b, c.
  // visit_pairs() counts on that.
  add(&e.parts, is_at("WHEN") ? SqlExpression{} : expression());
  while (accept("WHEN")) {
    add(&e.parts, expression());
    expect("THEN");
    add(&e.parts, expression());
  }
  if (accept("ELSE")) add(&e.parts, expression());
  expect("END");
  return e;
}

SqlExpression SqlParser::cast() {
  SqlExpression e = made(Kind::kCast);
  // operand() has already seen CAST and its parenthesis.
  at_ += 2;
  add(&e.parts, expression());
  expect("AS");
  const size_t type = at_;
  // Takes any words as a type, with parentheses of their own: the one in "DECIMAL(10, 2)" mustn't
  // end the cast.
  while (!is_at(")") && !is_at_end()) {
    if (accept("(")) {
      while (!is_at(")") && !is_at_end()) ++at_;
    }
    if (!is_at_end()) ++at_;
  }
  e.word = text_from(type);
  expect(")");
  return e;
}

// --- What standard SQL and PostgreSQL have besides

// "date", "double precision", "numeric(10, 2)", "timestamp(3) with time zone".
std::string_view SqlParser::type() {
  const size_t begin = at_;
  name();
  // The second word of "double precision" or "character varying".
  if (!accept("PRECISION")) accept("VARYING");
  if (accept("(")) {
    while (!is_at(")") && !is_at_end()) ++at_;
    expect(")");
  }
  if ((is_at("WITH") || is_at("WITHOUT")) && is(next(), "TIME") && is(next(2), "ZONE")) at_ += 3;
  return text_from(begin);
}

// "DATE '2021-01-31'"
bool SqlParser::is_at_typed_text() const {
  constexpr std::string_view kTypes[] = {"DATE", "TIME", "TIMESTAMP", "TIMESTAMPTZ"};
  if (!is_one_of(now(), kTypes)) return false;
  // Only looks ahead, so that a column called "date" remains one. The text stands four tokens on
  // in "TIMESTAMP WITH TIME ZONE '...'", otherwise one.
  const bool has_zone = (is(next(), "WITH") || is(next(), "WITHOUT")) && is(next(2), "TIME");
  return next(has_zone ? 4 : 1).sort == SqlToken::kText;
}

SqlExpression SqlParser::typed_text() {
  // Becomes the same kind as "CAST(... AS date)", with the type as its word.
  SqlExpression e = made(Kind::kCast, type());
  add(&e.parts, one_word(Kind::kText));
  return e;
}

// "seen::date"
SqlExpression SqlParser::cast_behind(SqlExpression value) {
  SqlExpression e = made(Kind::kCast, type());
  add(&e.parts, std::move(value));
  return e;
}

// "EXTRACT(YEAR FROM seen)"
SqlExpression SqlParser::extract() {
  SqlExpression e = made(Kind::kFunction, take());
  expect("(");
  // The unit is a constant here. Read as an expression, YEAR would look like a column.
  add(&e.parts, one_word(Kind::kConstant));
  expect("FROM");
  add(&e.parts, expression());
  expect(")");
  return e;
}

// "INTERVAL '1 day'", "INTERVAL '1' DAY"
SqlExpression SqlParser::interval() {
  constexpr std::string_view kUnits[] = {"YEAR", "MONTH", "DAY", "HOUR", "MINUTE", "SECOND"};
  SqlExpression e = made(Kind::kFunction, take());
  add(&e.parts, one_word(Kind::kText));
  if (is_one_of(now(), kUnits)) add(&e.parts, one_word(Kind::kConstant));
  return e;
}

SqlExpression SqlParser::column() {
  const size_t begin = at_;
  name();
  while (accept(".")) name();
  // The word holds all parts with their quotes, "shop.visits.day". column_in(), owner_in() and
  // schema_in() take it apart.
  return made(Kind::kName, text_from(begin));
}

SqlExpression SqlParser::function() {
  SqlExpression e = made(Kind::kFunction, take());
  expect("(");
  e.is_distinct = accept("DISTINCT");
  if (!e.is_distinct) accept("ALL");
  // "count(*)" has no parts, just as a call with empty parentheses.
  if (!accept("*") && !is_at(")")) list(&e.parts);
  expect(")");
  if (is_at("FILTER") && is(next(), "(")) {
    at_ += 2;
    expect("WHERE");
    // The others hold what belongs to the call without being an argument: the filter and the terms
    // of the window.
    add(&e.others, expression());
    expect(")");
  }
  if (is_at("OVER") && is(next(), "(")) {
    ++at_;
    window(&e.others);
  } else if (is_at("OVER") && is_name(next())) {
    // A window called by its name leaves nothing in the tree here; behind_from() reads its
    // definition.
    at_ += 2;
  }
  return e;
}

// In parentheses: "(PARTITION BY a ORDER BY b ROWS ...)".
void SqlParser::window(std::vector<SqlExpression>* parts) {
  expect("(");
  constexpr std::string_view kParts[] = {"PARTITION", "ORDER", "ROWS", "RANGE", "GROUPS"};
  // The name of another window may come first. The words of kParts aren't reserved and would pass
  // for such a name.
  if (!is_at(")") && std::ranges::none_of(kParts, [&](auto word) { return is_at(word); })) name();
  if (accept("PARTITION")) {
    expect("BY");
    list(parts);
  }
  if (accept("ORDER")) {
    expect("BY");
    terms(parts);
  }
  // Skips the frame, "ROWS BETWEEN 1 PRECEDING ...", up to the parenthesis that closes the window.
  // Those within it are counted, and its expressions don't get into the tree.
  for (int depth = 0; !is_at_end() && (depth || !is_at(")")); ++at_)
    depth += is_at("(") - is_at(")");
  expect(")");
}

void SqlParser::terms(std::vector<SqlExpression>* list) {
  do {
    add(list, expression());
    // Directions and the place of nulls stay in the text only.
    if (!accept("ASC")) accept("DESC");
    if (accept("NULLS")) take();
  } while (accept(","));
}

// --- Queries ------------------------------------------------------------------------------------

std::shared_ptr<SqlQuery> SqlParser::query(const SqlQuery* around, const SqlSelect* outer) {
  auto made = std::make_shared<SqlQuery>();
  // `around` leads to the names of outer WITH clauses, `outer` to the rows of an outer select. A
  // query in FROM has the first and not the second.
  made->around = around;
  made->outer = outer;
  const size_t begin = at_;
  if (++num_open_ > kMostOpen) fail();
  with(made.get());
  selects(made.get());
  --num_open_;
  made->text = text_from(begin);
  return made;
}

void SqlParser::with(SqlQuery* query_of_all) {
  const size_t begin = at_;
  if (!accept("WITH")) return;
  accept("RECURSIVE");
  do {
    SqlQuery::Named named;
    named.name = name();
    if (is_at("(")) names(&named.columns);
    expect("AS");
    accept("NOT");
    accept("MATERIALIZED");
    expect("(");
    // Known to the query around it only once it's read, but its own `around` leads there, so a
    // recursive one finds its name later.
    named.query = query(query_of_all, nullptr);
    expect(")");
    query_of_all->named.push_back(std::move(named));
  } while (accept(","));
  // The whole clause with its first word, as with_clause() gives it back.
  query_of_all->with = text_from(begin);
}

void SqlParser::selects(SqlQuery* query) {
  const SqlSelect* const before = scope_;
  do {
    if (accept("VALUES")) {
      rows_of_values(query);
    } else {
      select(query);
    }
  } while (accept_union(query));
  // ORDER BY behind a UNION is read with the first select as its scope. There is one even after a
  // failure, since both branches above begin with new_select().
  scope_ = query->selects.front().get();
  order(query);
  // The select around this query goes on with its own words.
  scope_ = before;
}

bool SqlParser::accept_union(SqlQuery* query) {
  const bool is_union = accept("UNION");
  if (is_union && accept("ALL")) return true;
  const bool goes_on = is_union || accept("EXCEPT") || accept("INTERSECT");
  // One UNION, EXCEPT or INTERSECT is enough to set this, while UNION ALL leaves it as it was.
  query->is_distinct |= goes_on;
  return goes_on;
}

void SqlParser::order(SqlQuery* query) {
  if (accept("ORDER")) {
    expect("BY");
    terms(&query->order);
  }
  if (accept("LIMIT")) {
    // The limits share the list with the terms of ORDER BY, so not all in it is a term to sort by.
    add(&query->order, expression());
    if (accept("OFFSET") || accept(",")) add(&query->order, expression());
  }
}

// Each row becomes a select of its own: "VALUES (1, 2), (3, 4)" gives two of them with two items
// each.
void SqlParser::rows_of_values(SqlQuery* query) {
  do {
    SqlSelect& row = new_select(query);
    row.is_row = true;
    scope_ = &row;
    expect("(");
    do {
      row.items.push_back({expression(), {}});
    } while (accept(","));
    expect(")");
  } while (accept(","));
}

void SqlParser::select(SqlQuery* query) {
  SqlSelect& made = new_select(query);
  // Set before the items, which stand in front of the tables that they use. The tables join the
  // same select later.
  scope_ = &made;
  const size_t begin = at_;
  expect("SELECT");
  made.is_distinct = accept("DISTINCT");
  if (!made.is_distinct) accept("ALL");
  items(&made);
  if (accept("FROM")) from(&made);
  behind_from(&made);
  made.text = text_from(begin);
}

void SqlParser::behind_from(SqlSelect* select) {
  std::vector<SqlExpression>* conditions = &select->conditions;
  if (accept("WHERE")) {
    add(conditions, expression());
    // The conditions also hold those of ON and HAVING, so the one of WHERE is kept as a text
    // besides.
    select->where = conditions->back().text;
  }
  if (accept("GROUP")) {
    expect("BY");
    list(&select->groups);
  }
  if (accept("HAVING")) add(conditions, expression());
  if (accept("WINDOW")) {
    do {
      name();
      expect("AS");
      window(conditions);
    } while (accept(","));
  }
}

void SqlParser::items(SqlSelect* select) {
  const auto is_star = [&] {
    // Looks ahead and moves at_ only when a star is there. With "v.day" nothing is taken, and
    // expression() reads it from its beginning. A name is never the end token, so there is a token
    // behind it.
    size_t place = at_;
    while (is_name(tokens_[place]) && is(tokens_[place + 1], ".")) place += 2;
    if (!is(tokens_[place], "*")) return false;
    at_ = place + 1;
    return true;
  };
  do {
    const size_t begin = at_;
    SqlSelect::Item item;
    if (is_star()) {
      item.value = made(Kind::kStar, text_from(begin));
      // A star doesn't pass through expression() and gets its text here.
      item.value.text = item.value.word;
    } else {
      item.value = expression();
      item.name = alias();
    }
    select->items.push_back(std::move(item));
  } while (accept(","));
}

void SqlParser::from(SqlSelect* select) {
  const size_t begin = at_;
  tables(select);
  // Without the word FROM. An UPDATE has two of these texts, first that of its target and then
  // that of its own FROM.
  select->from.push_back(text_from(begin));
}

void SqlParser::tables(SqlSelect* select) {
  if (++num_open_ > kMostOpen) fail();
  // The first table of this list. Within parentheses it isn't 0, and a join there reaches back no
  // further than this.
  const size_t left = select->tables.size();
  is_natural_ = false;
  do {
    table(select, left);
  } while (accept_join());
  --num_open_;
}

bool SqlParser::accept_join() {
  is_natural_ = false;
  if (accept(",")) return true;
  // NATURAL may stand with other words, "NATURAL LEFT JOIN", so each of them is looked at.
  for (; is_one_of(now(), kJoins); ++at_) is_natural_ |= is_at("NATURAL");
  return accept("JOIN");
}

void SqlParser::table(SqlSelect* select, size_t left) {
  const size_t begin = at_;
  // Copied at once, since a list or a query within this table sets the member anew.
  const bool is_natural = is_natural_;
  // Says by index which tables meet: the left side from `left` on, the right side from the second
  // number to `end`. For c in "a JOIN b JOIN c USING (id)" these are 0, 2 and 3.
  SqlJoin join{left, select->tables.size(), 0, {}};
  if (is_at("(") && !(is(next(), "SELECT") || is(next(), "VALUES") || is(next(), "WITH"))) {
    expect("(");
    // Joins in parentheses put their tables into the same select.
    tables(select);
    expect(")");
    alias();
  } else {
    SqlTable one;
    if (accept("(")) {
      one.query = query(select->query, nullptr);
      expect(")");
    } else {
      one.name = name();
      // What was read first turns out to be the schema once a point follows.
      if (accept(".")) one.schema = std::exchange(one.name, name());
      if (accept("(") && !accept(")")) {
        list(&one.arguments);
        expect(")");
      }
    }
    one.text = text_from(begin);
    one.alias = alias();
    skip_index();
    select->tables.push_back(std::move(one));
  }
  // In "INSERT ... SELECT ... FROM a ON CONFLICT (id) DO ..." the ON belongs to INSERT. A column
  // called "conflict" can still stand behind ON, so the next token decides.
  const bool is_behind_rows = is(next(), "CONFLICT") && (is(next(2), "(") || is(next(2), "DO"));
  if (!is_behind_rows && accept("ON")) add(&select->conditions, expression());
  if (accept("USING")) names(&join.shared);
  join.end = select->tables.size();
  // Only joins by equal names are kept. For the others the condition is among those of the select.
  // NATURAL leaves `shared` empty, as the text doesn't say the names.
  if (is_natural || !join.shared.empty()) select->joins.push_back(std::move(join));
}

// Has to come behind alias(), which leaves INDEXED and NOT where they are.
void SqlParser::skip_index() {
  if (is_at("NOT") && is(next(), "INDEXED")) at_ += 2;
  if (accept("INDEXED")) {
    expect("BY");
    name();
  }
}

// --- Statements that write ----------------------------------------------------------------------

SqlSelect& SqlParser::target(SqlQuery* query) {
  SqlSelect& made = new_select(query);
  scope_ = &made;
  const size_t begin = at_;
  SqlTable table;
  table.name = name();
  if (accept(".")) table.schema = std::exchange(table.name, name());
  table.text = text_from(begin);
  // INSERT needs its AS in any case: WITH isn't reserved, and in "INSERT INTO visits WITH a AS
  // ..." it would become the other name.
  const bool can_lack_as = forms_ == SqlForms::kStandardToo && statement_.verb_ != "INSERT";
  if (can_lack_as || is_at("AS")) table.alias = alias();
  skip_index();
  made.tables.push_back(std::move(table));
  // Unlike the text of the table, this one has the other name and the index with it.
  made.from.push_back(text_from(begin));
  return made;
}

void SqlParser::names(std::vector<std::string_view>* names) {
  expect("(");
  do {
    names->push_back(name());
  } while (accept(","));
  expect(")");
}

void SqlParser::set() {
  expect("SET");
  do {
    SqlStatement::Set set;
    // "(a, b) = (1, 2)" is one entry with two columns and a list as its value.
    if (is_at("(")) {
      names(&set.columns);
    } else {
      set.columns.push_back(name());
    }
    expect("=");
    set.value = expression();
    statement_.sets_.push_back(std::move(set));
  } while (accept(","));
}

void SqlParser::insert() {
  // REPLACE counts as an INSERT as well.
  statement_.verb_ = "INSERT";
  if (!accept("REPLACE")) {
    expect("INSERT");
    if (accept("OR")) take();
  }
  expect("INTO");
  SqlSelect& row = target(statement_.query_.get());
  if (is_at("(")) names(&statement_.columns_);
  if (accept("DEFAULT")) {
    expect("VALUES");
  } else {
    // The source finds the names of the statement's WITH through `around`, but it can't see the
    // row that is written.
    statement_.source_ = query(statement_.query_.get(), nullptr);
  }
  scope_ = &row;
  if (is_at("ON")) {
    // Behind ON CONFLICT the new row is called "excluded" and has the columns of the target. The
    // statement owns this string because see() takes only a view of it.
    statement_.excluded_ = std::string(row.tables[0].text) + " AS excluded";
    statement_.see(statement_.excluded_);
  }
  while (accept("ON")) {
    expect("CONFLICT");
    if (accept("(")) {
      // Names say which index is meant, and not what the row has there.
      std::vector<SqlExpression> indexed;
      terms(&indexed);
      for (SqlExpression& term : indexed)
        if (term.kind != Kind::kName) add(&row.conditions, std::move(term));
      expect(")");
      if (accept("WHERE")) add(&row.conditions, expression());
    }
    expect("DO");
    if (accept("NOTHING")) continue;
    expect("UPDATE");
    set();
    if (accept("WHERE")) add(&row.conditions, expression());
  }
  returning(&row);
}

void SqlParser::update() {
  statement_.verb_ = "UPDATE";
  expect("UPDATE");
  if (accept("OR")) take();
  SqlSelect& rows = target(statement_.query_.get());
  set();
  // Joins the select of the target, whose table stays the first one.
  if (accept("FROM")) from(&rows);
  behind_from(&rows);
  returning(&rows);
  // The scope is still that of the target, so ORDER BY and LIMIT see its rows.
  order(statement_.query_.get());
}

void SqlParser::delete_rows() {
  statement_.verb_ = "DELETE";
  expect("DELETE");
  expect("FROM");
  SqlSelect& rows = target(statement_.query_.get());
  behind_from(&rows);
  returning(&rows);
  order(statement_.query_.get());
}

void SqlParser::create() {
  statement_.verb_ = "CREATE";
  expect("CREATE");
  if (!accept("TEMP")) accept("TEMPORARY");
  // Anything but TABLE has to be a view, or the reading fails. AS is needed too, so a table with
  // declared columns isn't read here.
  statement_.makes_view_ = !accept("TABLE");
  if (statement_.makes_view_) expect("VIEW");
  if (accept("IF")) {
    expect("NOT");
    expect("EXISTS");
  }
  const size_t begin = at_;
  name();
  if (accept(".")) name();
  statement_.made_ = text_from(begin);
  if (is_at("(")) names(&statement_.columns_);
  expect("AS");
  // Takes the place of the statement's first query and stands alone, with nothing around it.
  // References to the former one end here, which is why read() fetches it again.
  statement_.query_ = query(nullptr, nullptr);
}

void SqlParser::read() {
  SqlQuery& query = *statement_.query_;
  while (accept(";")) {
  }
  const size_t begin = at_;
  // A WITH may precede any of the verbs, so it's read before the verb is known.
  with(&query);
  if (is_at("SELECT") || is_at("VALUES")) {
    statement_.verb_ = "SELECT";
    selects(&query);
  } else if (is_at("INSERT") || is_at("REPLACE")) {
    insert();
  } else if (is_at("UPDATE")) {
    update();
  } else if (is_at("DELETE")) {
    delete_rows();
  } else if (is_at("CREATE")) {
    create();
  } else {
    fail();
  }
  SqlQuery& found = *statement_.query_;  // CREATE has another one
  // A query made by query() has its text already. For the others it's the whole statement, from
  // its WITH on and without the semicolons.
  if (found.text.empty()) found.text = text_from(begin);
  while (accept(";")) {
  }
  // A second statement behind a semicolon is left over here, and then the text doesn't count as
  // whole.
  statement_.is_whole_ = !has_failed_ && is_at_end();
}

// Puts an outer select around the statement, made on first use, in whose FROM the rows stand.
// Names that the statement's own tables lack can thus be looked for there. A second call adds to
// the same select.
void SqlStatement::see(std::string_view rows) {
  if (!around_) {
    around_ = std::make_shared<SqlQuery>();
    around_->selects.push_back(std::make_unique<SqlSelect>());
    around_->selects[0]->query = around_.get();
    query_->around = around_.get();
    query_->outer = around_->selects[0].get();
  }
  around_->selects[0]->from.push_back(rows);
}

SqlStatement::SqlStatement(std::string_view sql, std::string_view rows, SqlForms forms)
    : query_(std::make_shared<SqlQuery>()) {
  if (!rows.empty()) see(rows);
  // Rows that begin with a parenthesis are kept as the text of a FROM only, without tables.
  if (!rows.empty() && !rows.starts_with('('))
    SqlParser(rows, forms, this).read_rows(around_->selects[0].get());
  SqlParser(sql, forms, this).read();
  if (is_whole_) return;
  // Nothing of a half-read tree may remain. The new query has no selects, so visits find nothing,
  // and query() can still be used without a check.
  query_ = std::make_shared<SqlQuery>();
  source_.reset();
  verb_ = made_ = {};
  makes_view_ = false;
  columns_.clear();
  sets_.clear();
}

// --- Visits -------------------------------------------------------------------------------------

namespace {

using Show = std::function<void(const SqlExpression&)>;

// Goes through all expressions of a query, those of its inner queries included. Names in USING
// aren't expressions and don't appear.
void visit(const SqlQuery& query, const Show& show) {
  for (const SqlQuery::Named& named : query.named) visit(*named.query, show);
  for (const auto& select : query.selects) {
    for (const SqlSelect::Item& item : select->items) visit(item.value, show);
    for (const SqlTable& table : select->tables) {
      for (const SqlExpression& argument : table.arguments) visit(argument, show);
      if (table.query) visit(*table.query, show);
    }
    for (const SqlExpression& condition : select->conditions) visit(condition, show);
    for (const SqlExpression& group : select->groups) visit(group, show);
  }
  for (const SqlExpression& term : query.order) visit(term, show);
}

}  // namespace

void visit(const SqlExpression& e, const Show& show) {
  // Shows an expression before its parts. The empty first part of a CASE is left out.
  if (e.kind != SqlExpression::Kind::kNone) show(e);
  for (const SqlExpression& part : e.parts) visit(part, show);
  for (const SqlExpression& other : e.others) visit(other, show);
  if (e.query) visit(*e.query, show);
}

void visit(const SqlStatement& statement, const Show& show) {
  visit(statement.query(), show);
  // These two don't hang on the query of the statement and would be missed without this.
  for (const SqlStatement::Set& set : statement.sets()) visit(set.value, show);
  if (statement.source()) visit(*statement.source(), show);
}

namespace {

// Finds queries within WITH and FROM. Those within expressions are left to queries_of().
void add_queries(const SqlQuery& query, std::vector<const SqlQuery*>* all) {
  all->push_back(&query);
  for (const SqlQuery::Named& named : query.named) add_queries(*named.query, all);
  for (const auto& select : query.selects)
    for (const SqlTable& table : select->tables)
      if (table.query) add_queries(*table.query, all);
}

}  // namespace

std::vector<const SqlQuery*> queries_of(const SqlStatement& statement) {
  std::vector<const SqlQuery*> all;
  add_queries(statement.query(), &all);
  if (statement.source()) add_queries(*statement.source(), &all);
  // visit() reaches selects in expressions at any depth, and add_queries() adds what they have in
  // WITH and FROM. Neither does the work of the other, so each query is there once.
  visit(statement, [&](const SqlExpression& e) {
    if (e.kind == SqlExpression::Kind::kSelect) add_queries(*e.query, &all);
  });
  return all;
}

static bool is_one_of(const SqlExpression& e, std::initializer_list<std::string_view> operators) {
  return std::ranges::any_of(operators, [&](std::string_view one) { return e.is(one); });
}
// LIKE and its kind are left out, and so is BETWEEN, which visit_pairs() treats by itself.
bool is_comparison(const SqlExpression& e) {
  return is_one_of(e, {"=", "<>", "<", "<=", ">", ">=", "IS", "IN"});
}

// Shows which values are compared with each other: "a BETWEEN 1 AND 5" gives a with 1 and a with
// 5, and "CASE a WHEN 1 ..." gives a with 1. A CASE without a first value compares nothing.
void visit_pairs(const SqlExpression& e,
                 const std::function<void(const SqlExpression&, const SqlExpression&)>& show) {
  // Rows meet part by part: "(a, b) = (1, 2)" gives a with 1 and b with 2. A row and a select give
  // nothing, as the select has no parts.
  const auto meet = [&](const SqlExpression& a, const SqlExpression& b) {
    if (a.kind != SqlExpression::Kind::kList && b.kind != SqlExpression::Kind::kList)
      return show(a, b);
    for (size_t i = 0; i < std::min(a.parts.size(), b.parts.size()); ++i)
      show(a.parts[i], b.parts[i]);
  };
  const bool is_case =
      e.kind == SqlExpression::Kind::kCase && e.parts[0].kind != SqlExpression::Kind::kNone;
  if (!is_case && !is_comparison(e) && !e.is("BETWEEN")) return;
  // A list on the right side is gone through from its first part on. A select stays whole and is
  // compared as one.
  const bool has_list = e.is("IN") && !e.parts[1].parts.empty();
  const std::vector<SqlExpression>& others = has_list ? e.parts[1].parts : e.parts;
  // A CASE goes by twos to skip what stands behind THEN. With the parts a, 1, b, c only 1 is met:
  // at 3 the condition 4 < 4 fails, which keeps out the ELSE.
  for (size_t i = !has_list; i + is_case < others.size(); i += 1 + is_case)
    meet(e.parts[0], others[i]);
}

// A minus in front has the same word as one between two operands, so there may be just one part.
bool is_arithmetic(const SqlExpression& e) {
  return is_one_of(e, {"+", "-", "*", "/"});
}

std::string unquoted(std::string_view name) {
  const bool is_quoted = name.size() > 1 && std::string_view("\"`'[").find(name[0]) != name.npos;
  if (!is_quoted) return std::string(name);
  std::string letters;
  for (size_t i = 1; i + 1 < name.size(); ++i) {
    letters += name[i];
    // A quote within quotes is written twice and counts once: "a""b" in double quotes has the
    // letters a"b. Brackets have no such rule.
    i += name[0] != '[' && name[i] == name[0];
  }
  return letters;
}

// Counted from its end. A part in quotes may have points of its own.
static std::string_view part_of(std::string_view name, size_t place) {
  // The last part read is always at 0 and pushes the others on: "shop.visits.day" ends as day,
  // visits, shop. Parts that aren't there stay empty.
  std::array<std::string_view, 3> parts;
  for (Tokens part(name); part; part.next())
    if (*part != ".") parts = {*part, parts[0], parts[1]};
  return parts[place];
}
std::string_view column_in(std::string_view name) {
  return part_of(name, 0);
}
std::string_view owner_in(std::string_view name) {
  return part_of(name, 1);
}
std::string_view schema_in(std::string_view name) {
  return part_of(name, 2);
}

std::string_view explained(std::string_view sql) {
  Tokens token(sql);
  if (token.is("EXPLAIN")) token.next();
  if (token.is("QUERY")) token.next();
  if (token.is("PLAN")) token.next();
  // A text of these words alone may leave the token behind the end, where substr would throw.
  return sql.substr(std::min(token.begin(), sql.size()));
}

std::string name_of(const SqlSelect& select, const SqlSelect::Item& item) {
  // The number comes from the address, so the item has to be the one in the select and not a copy.
  if (select.is_row) return "column" + std::to_string(&item - select.items.data() + 1);
  if (!item.name.empty()) return unquoted(item.name);
  const SqlExpression* value = &item.value;
  // SQLite has no "seen::date", which is "seen" to PostgreSQL.
  while (value->kind == SqlExpression::Kind::kCast &&
         value->parts[0].text.data() == value->text.data())
    value = &value->parts[0];
  // What isn't a plain column is called by its text as written, with the cast. "CAST(seen AS
  // date)" belongs here too, as it doesn't begin with its value.
  if (value->kind != SqlExpression::Kind::kName) return std::string(item.value.text);
  return unquoted(column_in(value->word));
}

// Gives the nearest clause going outward, with a space so that a SELECT can follow it directly.
std::string with_clause(const SqlQuery* query) {
  while (query && query->with.empty()) query = query->around;
  return query ? std::string(query->with) + " " : "";
}

bool is_table_expression(const SqlTable& table, const SqlQuery* query) {
  // A name with a schema can't mean one of WITH. The others are looked for from the inside out.
  for (; query && table.schema.empty(); query = query->around)
    for (const SqlQuery::Named& named : query->named)
      if (is_same_word(unquoted(named.name), unquoted(table.name))) return true;
  return table.query != nullptr;
}

// A query in FROM or WITH has no `outer` itself, so this climbs to the nearest query that has one.
// Null means that nothing lies around.
const SqlSelect* around(const SqlSelect& select) {
  const SqlQuery* query = select.query;
  while (query && !query->outer) query = query->around;
  return query ? query->outer : nullptr;
}

std::string from_clause(const SqlSelect& select) {
  return select.from.empty() ? "" : " FROM " + joined(select.from);
}

}  // namespace kob::store
