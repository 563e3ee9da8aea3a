#include "own/session/strange_parts.h"

#include <string>

#include "own/sql/known_tables.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

struct Part {
  std::u16string name, type, table;
  std::string sql;
};

// Each login asks this of all parts. Read here, their texts take a fraction of the time that SQLite
// needs to compile one question about them.
bool is_like(const std::string& text, const std::string& pattern) {
  return sqlite3_strlike(pattern.c_str(), text.c_str(), 0) == 0;
}

bool is_rtree(const Part& part) {
  std::string sql = part.sql;
  std::erase(sql, '"');
  return is_like(sql, "CREATE VIRTUAL TABLE " + to_utf8(part.name) + " USING rtree(%");
}

bool has_column(Session& s, const Part& part, const char* sql) {
  return s.database.prepare(sql).bind(1, part.name).step();
}

// Conditions, or generated columns. Hardly any text has a word that could make one.
bool computes(Session& s, const Part& table) {
  Tokens word(table.sql);
  while (word && !word.is("CHECK") && !word.is("AS")) word.next();
  if (!word && !word.is_open()) return false;
  return is_like(table.sql, "%CHECK%") ||
         has_column(s, table, "SELECT 1 FROM pragma_table_xinfo(?) WHERE hidden > 1");
}

// The server's own parts are R-trees, plain columns and indexes, and triggers without a query or a
// bracket. What a user's columns compute is in the changes of his table, kob_vN and kob_bN.
bool is_strange(Session& s, const Part& part) {
  const auto has = [&part](const char* text) { return is_like(part.sql, text); };
  if (part.type == u"view")
    return !part.name.starts_with(u"kob_index_") && part.name != u"kob_branch_tables_modified" &&
           part.name != u"kob_mvtables_modified";
  if (has("CREATE VIRTUAL %")) return !is_rtree(part);
  if (!sqlite3_strglob("kob_[vb][0-9]*", to_utf8(part.table).c_str())) return false;
  if (part.type == u"trigger")
    return has("%(%") || has("%SELECT%") || has("%UPDATE%FROM%") || has("%LIKE%") || has("%GLOB%");
  if (part.type == u"index")
    return has("%WHERE%") ||
           has_column(s, part, "SELECT 1 FROM pragma_index_xinfo(?) WHERE cid = -2");
  return computes(s, part);
}

}  // namespace

int32_t refuse_strange_parts(Session& s) {
  const AsItStands question(s);
  Statement row = s.database.prepare(
      R"(SELECT name, type, tbl_name, sql FROM main.sqlite_schema WHERE tbl_name LIKE 'kob\_%' )"
      R"(ESCAPE '\' AND sql NOT NULL)");
  while (row.step()) {
    const Part part{row.text(0), row.text(1), row.text(2), std::string(row.bytes(3))};
    if (!is_strange(s, part)) continue;
    return s.error(GXE_DBMS_ERROR, kIsDamaged,
                   part.type == u"view"
                       ? part.name +
                             u" is a view, and the store has only tables of its own "
                             u"with such names"
                       : u"the " + part.type + u" " + part.name + u" on " + part.table +
                             u" is not the server's, and would run whenever the store is opened");
  }
  return row.is_done() && !s.database.has_failure() ? GXE_SUCCESS : s.dbms_error();
}

}  // namespace kob::store
