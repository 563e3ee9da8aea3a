#include "own/session/strange_parts.h"

#include <algorithm>
#include <string>

#include "own/sql/known_tables.h"
#include "own/sql/sql_tree.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

// "kob_v1", "kob_index_1"
bool is_numbered(std::string_view name, std::string_view kind) {
  const std::string_view number = name.substr(std::min(kind.size(), name.size()));
  return name.starts_with(kind) && !number.empty() &&
         number.find_first_not_of("0123456789") == number.npos;
}

// The changes of a user's table, with whatever his columns compute.
bool has_users_columns(std::string_view table) {
  return is_numbered(table, "kob_v") || is_numbered(table, "kob_b");
}

// Takes from a text of the schema what the server writes there, and nothing else. In brackets
// within the brackets of a table it has single words, so that no column is computed, and its
// triggers count and delete in tables of its own:
//
//   CREATE TABLE kob_a (id INTEGER PRIMARY KEY, name varchar(20) DEFAULT '', UNIQUE (id, name))
//   CREATE TRIGGER kob_t AFTER DELETE ON kob_a BEGIN UPDATE kob_b SET n = n + 1 WHERE id = 'a'; END
class OwnPart {
 public:
  explicit OwnPart(std::string_view sql) : token_(sql) {}

  bool take_all() { return take("CREATE") && take_kind() && !token_ && !token_.is_open(); }

 private:
  bool take(std::string_view word) {
    const bool is_it = token_.is(word);
    if (is_it) token_.next();
    return is_it;
  }
  bool take_word() {
    constexpr std::string_view kSigns = "(),;.:?@#$+-*/%|&~<>=!";
    const bool is_word = token_ && (is_number(*token_) || kSigns.find((*token_)[0]) == kSigns.npos);
    if (is_word) token_.next();
    return is_word;
  }
  // "(name, id DESC)", "(20)"
  bool take_words() {
    if (!take("(")) return false;
    do {
      if (!take_word() || (take("COLLATE") && !take_word())) return false;
      if (!take("ASC")) take("DESC");
    } while (take(","));
    return take(")");
  }

  bool take_kind() {
    if (take("TABLE")) return take_word() && take_columns();
    if (take("VIRTUAL"))
      return take("TABLE") && take_word() && take("USING") && take("rtree") && take_words();
    if (take("TRIGGER")) return take_trigger();
    take("UNIQUE");
    return take("INDEX") && take_word() && take("ON") && take_word() && take_words();
  }
  bool take_columns() {
    if (!take("(")) return false;
    while (token_ && !token_.is(")")) {
      if (!token_.is("("))
        token_.next();
      else if (!take_words())
        return false;
    }
    return take(")") && (!take("WITHOUT") || take("ROWID"));
  }

  bool take_trigger() {
    const bool has_head = take_word() && take("AFTER") && take_word() && take("ON") && take_word();
    if (!has_head || !take("BEGIN")) return false;
    do {
      if (!take_statement()) return false;
    } while (!take("END"));
    return true;
  }
  bool take_statement() {
    const bool deletes = take("DELETE");
    if (!take(deletes ? "FROM" : "UPDATE")) return false;
    const std::string table = unquoted(*token_);
    if (!table.starts_with("kob_") || has_users_columns(table)) return false;
    token_.next();
    if (!deletes && !(take("SET") && take_equation())) return false;
    if (take("WHERE")) {
      do {
        if (!take_equation()) return false;
      } while (take("AND"));
    }
    return take(";");
  }
  // "n = n + 1"
  bool take_equation() {
    return take_value() && take("=") && take_value() && (!take("+") || take_value());
  }
  // "n", "OLD.n", "1", "'a'"
  bool take_value() { return take_word() && (!take(".") || take_word()); }

  Tokens token_;
};

bool is_own_view(std::string_view name) {
  return is_numbered(name, "kob_index_") || name == "kob_branch_tables_modified" ||
         name == "kob_mvtables_modified";
}

}  // namespace

// Each login asks this of all parts. Read here, their texts take a fraction of the time that SQLite
// needs to compile one question about them. It reads them as texts, whatever somebody has made
// them.
int32_t refuse_strange_parts(Session& s) {
  const AsItStands question(s);
  Statement row = s.database.prepare(
      R"(SELECT type, name, CAST(tbl_name AS TEXT) AS owner, CAST(sql AS TEXT) FROM )"
      R"(main.sqlite_schema WHERE owner LIKE 'kob\_%' ESCAPE '\' AND sql NOT NULL)");
  while (row.step()) {
    const std::string_view name = row.bytes(1), table = row.bytes(2), sql = row.bytes(3);
    Tokens kind(sql);
    kind.next();
    const bool is_view = kind.is("VIEW"), is_free = has_users_columns(table) && !kind.is("VIRTUAL");
    if (is_view ? is_own_view(name) : is_free || OwnPart(sql).take_all()) continue;
    const std::u16string part = row.text(1);
    return s.error(GXE_DBMS_ERROR, kIsDamaged,
                   is_view ? part +
                                 u" is a view, and the store has only tables of its own with "
                                 u"such names"
                           : u"the " + row.text(0) + u" " + part + u" on " + row.text(2) +
                                 u" is not the server's, and would run whenever the store is "
                                 u"opened");
  }
  return row.is_done() && !s.database.has_failure() ? GXE_SUCCESS : s.dbms_error();
}

}  // namespace kob::store
