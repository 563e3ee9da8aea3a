/*
 * Runs SQL texts taken from a store, and reads or rebuilds parts of such SQL. run_stored hands
 * each text to run_one, which lets SQLite prepare it and checks that it is a single CREATE or
 * ALTER; run_within then checks the tables it touches and runs it. The first failure ends the
 * list, and what ran before is not undone here.
 */
#include "own/database/stored_sql.h"

#include <algorithm>
#include <cctype>
#include <cstring>

#include "server/store/database/sql_tokens.h"
#include "server/store/session/names.h"

namespace kob::store {
namespace {

bool is_empty(std::string_view sql) {
  // So "; ;" is empty, and "; DROP TABLE a" is not.
  Tokens token(sql);
  while (token && *token == ";") token.next();
  return !token;
}

int32_t run_one(Session& s, std::string_view sql, std::string_view schema) {
  const Tokens verb(sql);
  // Preparing changes nothing in the store, so a text can still be refused afterwards.
  Statement statement = s.database.prepare(sql);
  if (!statement.ok()) return s.dbms_error();
  // SQLite knows where its statement ends: of "CREATE TABLE a(b); DROP TABLE c" it takes 18
  // characters, and the rest is not empty.
  const bool is_alone = is_empty(sql.substr(std::strlen(statement.sql())));
  if (!is_alone || !(verb.is("CREATE") || verb.is("ALTER")))
    return s.error(GXE_DBMS_ERROR, SQLITE_CORRUPT,
                   u"the store has SQL that makes no table, index, trigger or view: " +
                       from_utf8(sql.substr(0, 200)));
  return run_within(s, std::move(statement), schema);
}

// "varchar(20)", "double precision", "numeric(8, 2)"
bool is_plain_type(std::string_view type) {
  // Without a bracket all of it is words, and `size` is empty.
  const size_t bracket = std::min(type.find('('), type.size());
  const std::string_view size = type.substr(bracket);
  for (Tokens word(type.substr(0, bracket)); word; word.next()) {
    const auto length = static_cast<int>((*word).size());
    // A keyword could add a constraint to the column: "int PRIMARY KEY" fails at its second word.
    if (!std::isalnum(static_cast<unsigned char>((*word)[0])) ||
        sqlite3_keyword_check((*word).data(), length))
      return false;
  }
  return size.empty() || size.find_first_not_of("0123456789, ", 1) == size.size() - 1;
}

}  // namespace

int32_t run_within(Session& s, Statement statement, std::string_view schema) {
  if (!statement.ok()) return s.dbms_error();
  // To change a table SQLite looks at the temporary ones, too.
  const bool is_new = Tokens(statement.sql()).is("CREATE");
  // A temporary table is refused for CREATE but not for ALTER; one of another attached file is
  // refused for both.
  for (const FoundTable& table : statement.prepared().tables)
    if (table.schema != schema && (is_new || table.schema != "temp"))
      return s.error(
          GXE_DBMS_ERROR, SQLITE_CORRUPT,
          (table.schema == "temp"
               ? u"a temporary table has the name of one in the store, so drop it first: "
               : u"the store has SQL that reaches into another file: ") +
              from_utf8(std::string_view(statement.sql()).substr(0, 200)));
  return statement.run() ? GXE_SUCCESS : s.dbms_error();
}

int32_t run_stored(Session& s, const std::vector<std::string>& statements,
                   std::string_view schema) {
  for (const std::string& sql : statements)
    if (int32_t status = run_one(s, sql, schema)) return status;
  return GXE_SUCCESS;
}

TriggerInsert insert_of(std::string_view trigger) {
  TriggerInsert insert;
  // Stops at the word `end` without passing it, so the next search goes on from there.
  const auto read_names = [](Tokens& token, const char* end, std::vector<std::u16string>* names) {
    for (; token && !token.is(end); token.next())
      if ((*token).starts_with('"')) names->push_back(table_name(from_utf8(*token)));
  };
  Tokens token(trigger);
  while (token && !token.is("INTO")) token.next();
  token.next();
  insert.table = table_name(from_utf8(*token));
  while (token && *token != "(") token.next();
  token.next();
  // NEW.rowid becomes NEW."id" when the column of the row ids gets another name.
  const bool has_row_id = token.is("ROWID");
  read_names(token, "VALUES", &insert.columns);
  while (has_row_id && token && *token != ",") token.next();
  // A leading rowid is not among the columns, so its value was skipped up to the comma, or the
  // lists would no longer pair up: (rowid, "a") VALUES (NEW."id", NEW."b") gives "a" and "b".
  read_names(token, "END", &insert.values);
  return insert;
}

std::string declared_type(std::u16string_view type) {
  const std::string text = to_utf8(type);
  // An empty type counts as plain and stays empty, so the column is declared without one.
  return is_plain_type(text) ? text : quoted(type);
}

}  // namespace kob::store
