#include "own/sql/renewed_triggers.h"

#include <algorithm>
#include <set>
#include <utility>

#include "own/database/hash.h"
#include "own/database/stored_sql.h"
#include "own/sql/sql_definitions.h"
#include "own/sql/sql_tree.h"
#include "own/streams/client_statements.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/session/session.h"

namespace kob::store {
namespace {

constexpr std::string_view kBegin = "/* kob ", kEnd = " */ ", kBetween = ": ";

// Where the last END begins.
size_t end_of(std::string_view trigger) {
  size_t end = 0;
  for (Tokens token(trigger); token; token.next())
    if (token.is("END")) end = token.begin();
  return end;
}

// Of a trigger between its name and its end: SQLite writes anew what stands before that, and leaves
// out what stands behind it.
std::string hash_of_trigger(std::string_view sql) {
  Tokens token(sql);
  while (token && !token.is("ON")) token.next();
  return std::to_string(hash_of(sql.substr(token.begin(), end_of(sql) - token.begin())));
}

// Nothing in it ends the comment in which it stands.
std::string in_comment(std::string_view sql) {
  std::string text;
  for (const char c : sql) text.append(c == '*' ? "*." : std::string(1, c));
  return text;
}
std::string out_of_comment(std::string_view text) {
  std::string sql;
  for (size_t i = 0; i < text.size(); ++i) {
    sql += text[i];
    if (text[i] == '*') ++i;
  }
  return sql;
}

// A trigger without its comment, and what that says.
struct Divided {
  std::string trigger;
  std::string_view comment;
};
// Nothing for a trigger of somebody else.
std::optional<Divided> divide(std::string_view sql) {
  const size_t begin = sql.rfind(kBegin), end = sql.find(kEnd, std::min(begin, sql.size()));
  if (end == sql.npos) return std::nullopt;
  const size_t first = begin + kBegin.size();
  return Divided{std::string(sql.substr(0, begin)).append(sql.substr(end + kEnd.size())),
                 sql.substr(first, end - first)};
}

// That of a trigger which a text makes in the file itself; empty for any other text.
std::string name_of_trigger(std::string_view sql) {
  const DefinedName made(sql);
  const std::string schema = unquoted(made.schema);
  const bool is_in_file = !made.is_temporary() && (schema.empty() || is_same_word(schema, "main"));
  return made.is("TRIGGER") && is_in_file ? unquoted(made.name) : "";
}

// The client's words. Nothing for a trigger of somebody else, or one that has been changed.
std::optional<std::string> given_words(std::string_view sql) {
  std::optional<Divided> parts = divide(sql);
  if (!parts) return std::nullopt;
  const auto& [trigger, comment] = *parts;
  const size_t between = std::min(comment.find(kBetween), comment.size());
  if (comment.substr(0, between) != hash_of_trigger(trigger)) return std::nullopt;
  if (between == comment.size()) return std::move(parts->trigger);
  std::string given = out_of_comment(comment.substr(between + kBetween.size()));
  // Whoever has made the file may have written anything there.
  const std::string name = name_of_trigger(trigger);
  const bool is_it = !name.empty() && is_same_word(name, name_of_trigger(given));
  return is_it ? std::optional(std::move(given)) : std::nullopt;
}

std::set<std::string> words_in(std::string_view sql) {
  std::set<std::string> words;
  for (Tokens token(sql); token; token.next()) {
    std::string word = unquoted(*token);
    std::ranges::transform(word, word.begin(), [](char c) { return c | 0x20; });
    words.insert(std::move(word));
  }
  return words;
}

// An earlier release has taken what is refused by now, and that goes on.
class AsTheyWere {
 public:
  explicit AsTheyWere(Session& s) : session_(s) { session_.preparing.is_there_already = true; }
  ~AsTheyWere() { session_.preparing.is_there_already = false; }
  AsTheyWere(const AsTheyWere&) = delete;

 private:
  Session& session_;
};

}  // namespace

std::string with_given_words(std::string_view trigger, std::string_view given) {
  const size_t end = end_of(trigger);
  const std::string words = trigger == given ? "" : std::string(kBetween) + in_comment(given);
  return std::string(trigger.substr(0, end))
      .append(kBegin)
      .append(hash_of_trigger(trigger) + words)
      .append(kEnd)
      .append(trigger.substr(end));
}

ClientsTriggers::ClientsTriggers(Session& s, std::string_view change) : s_(s) {
  std::set<std::string> changed = words_in(change);
  for (const char* word : {"alter", "table", "create", "drop", "on", "set", "not", "null", "(", ")",
                           ",", ";", ".", "=", "'"})
    changed.erase(word);
  Statement row = s.database.prepare(
      "SELECT name, sql FROM sqlite_schema WHERE type = 'trigger' AND instr(sql, ?)");
  for (row.bind(1, kBegin); row.step();) {
    std::optional<std::string> given = given_words(row.bytes(1));
    if (!given) continue;
    const std::set<std::string> words = words_in(*given);
    const bool is_meant = change.empty() || std::ranges::any_of(changed, [&](const auto& word) {
                            return words.contains(word);
                          });
    if (is_meant) triggers_.push_back({row.text(0), std::move(*given)});
  }
}

int32_t ClientsTriggers::show() const {
  for (const auto& [name, given] : triggers_) {
    if (int32_t status = s_.run(("DROP TRIGGER " + quoted(name)).c_str())) return status;
    if (int32_t status = run_stored(s_, {with_given_words(given, given)})) return status;
  }
  return GXE_SUCCESS;
}

int32_t ClientsTriggers::fit() const {
  const AsTheyWere triggers(s_);
  Statement row = s_.database.prepare(
      "SELECT sql FROM sqlite_schema WHERE type = 'trigger' AND name = ? COLLATE NOCASE");
  for (const auto& [name, given] : triggers_) {
    row.reset();
    if (!row.bind(1, name).step()) continue;  // gone with its table
    // SQLite may have given other names to what stands there.
    const std::optional<Divided> shown = divide(row.bytes(0));
    const std::string sql = shown ? shown->trigger : std::string(row.bytes(0));
    row.reset();
    if (int32_t status = s_.run(("DROP TRIGGER " + quoted(name)).c_str())) return status;
    if (!run_within(s_, prepare_for(s_, sql, {}), "main")) continue;
    return s_.error(GXE_DBMS_ERROR, SQLITE_ERROR,
                    u"the trigger " + name +
                        u" can't go on so: drop it first, and make it again (" +
                        std::u16string(s_.error_message) + u")");
  }
  return GXE_SUCCESS;
}

}  // namespace kob::store
