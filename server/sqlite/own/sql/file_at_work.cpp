#include "own/sql/file_at_work.h"

#include <algorithm>
#include <set>

#include "own/sql/known_tables.h"
#include "own/sql/sql_edits.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

constexpr int kFirstAttached = 2;  // behind "main" and "temp"

bool has_part(Session& s, const std::string& schema, const std::string& name,
              const char* of_types = "") {
  return s.database
      .prepare("SELECT 1 FROM " + quoted(from_utf8(schema)) +
               ".sqlite_schema WHERE name = ? COLLATE NOCASE" + of_types)
      .bind(1, std::string_view(name))
      .step();
}

bool lies_only_elsewhere(Session& s, const std::string& name) {
  for (int i = 0; const char* schema = sqlite3_db_name(s.database.get(), i); ++i)
    if (has_part(s, schema, name)) return i >= kFirstAttached;
  return false;
}

// SQLite tells which tables a statement reads, and where they lie, unless it reads no column there.
// To look for all other names would take long in a store with many tables.
bool may_lie_elsewhere(const Prepared& statement, std::string_view name) {
  const auto is_it = [name](std::string_view table) {  // or behind it, as "kob_index_7_node"
    return name.starts_with(table) && (name.size() == table.size() || name[table.size()] == '_');
  };
  const auto table = std::ranges::find_if(statement.tables, is_it, &FoundTable::name);
  if (table != statement.tables.end()) return table->schema != "main" && table->schema != "temp";
  return statement.changes_everything || std::ranges::any_of(statement.reads, is_it);
}

}  // namespace

std::string with_own_tables(Session& s, const Prepared& statement) {
  const std::string_view sql = statement.sqlites_sql();
  // What is made lies here, and SQLite keeps its words.
  if (!sqlite3_db_name(s.database.get(), kFirstAttached) || Tokens(sql).is("CREATE")) return {};
  SqlEdits edits(sql);
  std::string_view before;
  for (Tokens token(sql); token; before = *token, token.next()) {
    const std::string name = (*token)[0] == '\'' ? "" : unquoted(*token);
    if (before != "." && is_servers(name) && may_lie_elsewhere(statement, name) &&
        lies_only_elsewhere(s, name))
      edits.surround(*token, "main.", "");
  }
  return edits.changed_text();
}

std::string file_of_callers(Session& s, const Prepared& statement, Failure* refused) {
  const auto calls = [&](const FoundTable& part) {
    return std::ranges::count(statement.callers, part.name) != 0;
  };
  const auto is_attached = [&](const FoundTable& part) {
    return calls(part) && part.schema != "main" && part.schema != "temp";
  };
  if (std::ranges::none_of(statement.parts, is_attached)) return {};
  std::set<std::string> files;
  // A part by WITH, or one of the session's own, belongs to no file.
  for (const FoundTable& part : statement.parts)
    if (calls(part) && has_part(s, part.schema, part.name, " AND type IN ('view', 'trigger')"))
      files.insert(part.schema);
  if (files.size() > 1)
    *refused = {kWrongSql,
                u"views or triggers of " + from_utf8(*files.begin()) + u" and " +
                    from_utf8(*files.rbegin()) +
                    u" would go by the layers of one file: take the rows into a temporary table "
                    u"first, and from there to where they belong"};
  return files.size() != 1 || files.contains("main") ? "" : *files.begin();
}

}  // namespace kob::store
