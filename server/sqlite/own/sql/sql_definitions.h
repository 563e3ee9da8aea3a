// The expressions within CREATE TABLE, CREATE INDEX, CREATE TRIGGER and ALTER TABLE ... ADD, which
// sql_tree.h leaves out: conditions, what computed columns hold, defaults and what triggers do.
#ifndef KOB_SERVER_SQLITE_OWN_SQL_SQL_DEFINITIONS_H_
#define KOB_SERVER_SQLITE_OWN_SQL_SQL_DEFINITIONS_H_

#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

#include "own/database/statement.h"
#include "server/store/database/sql_tokens.h"

namespace kob::store {

struct DefinedExpression {
  enum Kind {
    kValue,      // a condition, or what a column holds
    kDefault,    // one word or text behind DEFAULT
    kStatement,  // of a trigger
    kKey,        // the name of a column that a unique index has
  };
  Kind kind = kValue;
  std::string_view text;  // part of the definition
  // What stands behind FROM for the rows that it sees: "visits AS new, visits AS old". A table that
  // is just being made has its columns there. Of a default the declaration of its column.
  std::string rows;
};

// The first words of a definition: "CREATE UNIQUE INDEX IF NOT EXISTS shop.by_day ON visits". All
// names are parts of the text, with their quotes.
struct DefinedName {
  explicit DefinedName(std::string_view sql);
  // "TABLE", "VIEW", "INDEX" or "TRIGGER". Any other text defines none of them.
  bool is(std::string_view word) const { return is_same_word(kind, word); }
  // Is it gone when the session ends?
  bool is_temporary() const;

  bool says_temporary = false, is_unique = false;
  std::string_view kind, schema, name;  // the schema is empty where there is none
  std::string_view table;               // of an index or a trigger, "shop.visits"
  Tokens behind;                        // at what follows all that
};

// A column as a text declares it, in parts of that text.
struct DefinedColumn {
  std::string_view name, type, constraints;  // the last two may be empty
};
// What CREATE TABLE says, or ALTER TABLE ... ADD of its one column.
struct DefinedTable {
  std::string schema, name;  // their letters; the schema is empty where there is none
  bool is_new = false, is_temporary = false;
  std::vector<DefinedColumn> columns;
  std::vector<std::string_view> constraints;  // behind the columns
  std::string_view options;                   // "STRICT, WITHOUT ROWID"
};
// Without columns for any other text.
DefinedTable defined_table(std::string_view sql);
// Does a text say this word, outside of parentheses?
bool has_word(std::string_view sql, std::string_view word);

// Nothing for any other statement, nor for what the server defines ("kob_..."): that has numbers.
std::vector<DefinedExpression> defined_expressions(std::string_view sql);

// The definition with other words for its expressions. `word` gets each of them within a statement,
// a value as "SELECT * FROM rows WHERE ..."; what it gives may have another end, but no other
// begin.
Wording word_definition(
    std::string_view sql,
    const std::function<Wording(const DefinedExpression& e, std::string_view statement)>& word);

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SQL_SQL_DEFINITIONS_H_
