#include "own/sql/renewed_triggers.h"

#include "own/sql/known_tables.h"
#include "own/sql/kept_names.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_tree.h"
#include "own/streams/client_statements.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

constexpr std::string_view kMark = "/* kob */ ";

// How the tables that a trigger writes declare their columns.
std::string written_types(Session& s, std::string_view trigger) {
  std::string types;
  for (const DefinedExpression& e : defined_expressions(trigger)) {
    if (e.kind != DefinedExpression::kStatement) continue;
    const SqlStatement statement(e.text, e.rows);
    const bool writes = statement.verb() == "INSERT" || statement.verb() == "UPDATE";
    if (!writes || !statement.is_whole()) continue;
    const FoundTable table = name_of(statement.query().selects[0]->tables[0]);
    for (const DeclaredColumn& column : declared_columns(s, table))
      types += column.declaration + ",";
  }
  return types;
}

}  // namespace

std::string with_mark(std::string_view trigger) {
  if (trigger.find(kMark) != trigger.npos) return std::string(trigger);
  size_t end = 0;
  for (Tokens token(trigger); token; token.next())
    if (token.is("END")) end = token.begin();
  return std::string(trigger.substr(0, end)).append(kMark).append(trigger.substr(end));
}

std::map<std::string, WritingTriggers::Trigger> WritingTriggers::find() const {
  std::map<std::string, Trigger> triggers;
  Statement row = s_.database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND instr(sql, ?)");
  for (row.bind(1, kMark); row.step();) {
    const std::string sql(row.bytes(1));
    triggers[std::string(row.bytes(0))] = {sql, written_types(s_, sql)};
  }
  return triggers;
}

int32_t WritingTriggers::renew(const std::string& name, const std::string& sql) const {
  const Wording given = word_definition(sql, [](const DefinedExpression& e, std::string_view text) {
    Wording words;
    if (e.kind == DefinedExpression::kStatement)
      words.sql = without_named_values(SqlStatement(text, e.rows), text);
    return words;
  });
  const std::string trigger = quoted(from_utf8(name));
  if (int32_t status = s_.run(("DROP TRIGGER " + trigger).c_str())) return status;
  if (prepare_for(s_, given.sql.empty() ? sql : given.sql, {}).run()) return GXE_SUCCESS;
  s_.dbms_error();
  return s_.error(GXE_DBMS_ERROR, SQLITE_ERROR,
                  u"the trigger " + from_utf8(name) +
                      u" writes into the table: drop it first, and make it again (" +
                      std::u16string(s_.error_message) + u")");
}

int32_t WritingTriggers::follow() const {
  for (const auto& [name, trigger] : find()) {
    const auto before = types_.find(name);
    const bool is_same = before != types_.end() && before->second.types == trigger.types;
    if (is_same || trigger.types.empty()) continue;
    if (int32_t status = renew(name, trigger.sql)) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace kob::store
