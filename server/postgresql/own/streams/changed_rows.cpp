#include "own/streams/changed_rows.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "server/store/database/sql_tokens.h"
#include "server/store/streams/cursor.h"

namespace kob::store {
namespace {

// What the statement calls the values of a row.
std::string value_at(size_t place) {
  return "kob_given.kob_" + std::to_string(place + 1);
}

// 3 for "$3", 0 for what is no marker.
size_t number_of_marker(std::string_view token) {
  size_t number = 0;
  if (token.starts_with('$')) std::from_chars(&token[1], token.data() + token.size(), number);
  return number;
}

// "{"a","say \"b\"",NULL}"
std::string array_of_texts(const std::vector<BoundValue*>& values, Oid type) {
  std::string array;
  for (BoundValue* value : values) {
    array += array.empty() ? '{' : ',';
    if (value->kind == BoundValue::kNull) {
      array += "NULL";
      continue;
    }
    array += '"';
    for (const char* text = value->as_text(type); *text; ++text) {
      if (*text == '"' || *text == '\\') array += '\\';
      array += *text;
    }
    array += '"';
  }
  return array + '}';
}

// As PostgreSQL has arrays in binary: one dimension, whether there are NULLs, the type, the number
// of values, the place of the first; then each with its length, which is -1 for NULL.
std::string array_of_bytes(const std::vector<BoundValue*>& values, Oid type) {
  std::string array;
  for (const int32_t number :
       {1, 1, static_cast<int32_t>(type), static_cast<int32_t>(values.size()), 1})
    append_number(array, number);
  for (const BoundValue* value : values) {
    const bool is_there = value->kind != BoundValue::kNull;
    append_number(array, is_there ? static_cast<int32_t>(value->lent.size()) : int32_t{-1});
    if (is_there) array += value->lent;
  }
  return array;
}

// Whoever stops the statement means all of it. But one that takes too long may be many short ones.
bool is_for_all(Session& s, const Failure& failure) {
  if (s.database.has_lost_transaction()) return true;
  if (!failure.is("57014")) return false;
  Statement limit = s.database.prepare("SELECT current_setting('statement_timeout') <> '0'::text");
  return !limit.step() || !limit.number(0);
}

}  // namespace

ChangedRows::ChangedRows(Session& s, const Cursor& cursor, std::function<int32_t()> change)
    : session_(s), statement_(cursor.statement.get()), change_(std::move(change)) {
  if (!statement_ || statement_->notes_ids() || cursor.raster_column()) return;
  sql_ = sql_for(statement_->sent_sql());
}

// "UPDATE table SET column = $1 WHERE id = $2", where the id itself stays. At a state, and in a
// branch, "WITH rows AS (...) INSERT INTO changes (...) SELECT $1, ... FROM rows WHERE id = $2
// ORDER BY ... ON CONFLICT ...".
std::optional<ChangedRows::Sql> ChangedRows::sql_for(std::string_view update) {
  Sql sql;
  std::vector<std::string_view> targets;
  std::string_view before;
  size_t copied = 0;
  bool has_begun = false, selects = false;
  Tokens token(update);
  for (int depth = 0; token && !(depth == 0 && has_begun && token.is("WHERE")); token.next()) {
    const bool is_outside = depth == 0;
    has_begun |= is_outside && (token.is("UPDATE") || token.is("SELECT"));
    selects |= is_outside && token.is("SELECT");
    if (is_outside && (is_same_word(before, "SET") || before == ",")) targets.push_back(*token);
    depth += (*token == "(") - (*token == ")");
    before = *token;
    if (const size_t number = number_of_marker(*token)) {
      sql.head.append(update.substr(copied, token.begin() - copied)).append(value_at(number - 1));
      copied = token.end();
    }
  }
  if (!token) return std::nullopt;
  sql.head.append(update.substr(copied, token.begin() - copied)).append(selects ? ", " : "FROM ");
  token.next();
  sql.id = *token;
  token.next();
  if (*token != "=") return std::nullopt;
  token.next();
  const size_t number = number_of_marker(*token);
  token.next();
  if (!number || static_cast<bool>(token) != selects) return std::nullopt;
  if (selects) {
    if (!token.is("ORDER") && !token.is("ON")) return std::nullopt;
    sql.tail = update.substr(token.begin());
  } else if (std::ranges::count(targets, sql.id)) {
    return std::nullopt;
  }
  sql.id_place = number - 1;
  return sql;
}

int32_t ChangedRows::add(int64_t row) {
  constexpr size_t kMostBytes = 4 << 20;
  Row taken{row, statement_->take_bound()};
  for (BoundValue& value : taken.bound.values) {
    if (value.kind == BoundValue::kBytes) value.own = value.lent;
    size_ += value.own.size();
  }
  const BoundValue& id = taken.bound.values[sql_->id_place];
  const bool is_alone = taken.bound.refused || id.kind != BoundValue::kWhole;
  // One statement changes a row once.
  if (is_alone || ids_.contains(id.whole) || size_ > kMostBytes)
    if (int32_t status = finish()) return status;
  ids_.insert(id.whole);
  rows_.push_back(std::move(taken));
  return is_alone ? finish() : GXE_SUCCESS;
}

int32_t ChangedRows::finish(int32_t status) {
  const int32_t failure = rows_.empty() ? int32_t{GXE_SUCCESS} : change();
  rows_.clear();
  ids_.clear();
  size_ = 0;
  return failure ? failure : status;
}

int32_t ChangedRows::change() {
  const size_t worth_it = sql_->tail.empty() ? 5 : 20;  // to plan rows at a state takes longer
  for (Row& row : rows_)
    for (BoundValue& value : row.bound.values)
      if (value.kind == BoundValue::kBytes) value.lent = value.own;
  Failure failure;
  if (rows_.size() < worth_it || session_.database.has_failure()) return change_each();
  if (change_at_once(&failure)) return GXE_SUCCESS;
  if (is_for_all(session_, failure)) {
    failed_row_ = 0;
    return session_.dbms_error(std::move(failure));
  }
  if (!failure.is(kWaitedTooLong)) return change_each();
  // Which row somebody else has locked is known soon, after he was waited for.
  Statement patience = session_.database.prepare("SELECT current_setting('lock_timeout')");
  if (!patience.step()) return session_.dbms_error();
  const std::string before = "SET lock_timeout = '" + to_utf8(patience.text(0)) + "'";
  patience.reset();
  if (int32_t status = session_.run("SET lock_timeout = 100")) return status;
  const int32_t status = change_each(), restored = session_.run(before.c_str());
  return status ? status : restored;
}

int32_t ChangedRows::change_each() {
  for (Row& row : rows_) {
    statement_->end();
    statement_->bind(std::move(row.bound));
    if (int32_t status = change_()) {
      failed_row_ = row.number;
      return status;
    }
  }
  return GXE_SUCCESS;
}

// The values as a table, each of the very type that the statement has for its marker. Other
// programs may have changed the columns since it was prepared. Empty when there are no such arrays.
std::string ChangedRows::unnested() {
  const Answer description = session_.database.backend().prepare("", statement_->sent_sql());
  if (!description) return {};
  types_.clear();
  std::string types;
  for (int i = 0; i < PQnparams(description.get()); ++i) {
    types_.push_back(PQparamtype(description.get(), i));
    types += (i ? "," : "{") + std::to_string(types_.back());
  }
  Statement array = session_.database.prepare(
      "SELECT nspname, a.typname FROM \"pg_catalog\".unnest(?::oid[]) WITH ORDINALITY wanted "
      "(type, place) JOIN pg_catalog.pg_type t ON t.oid = type JOIN pg_catalog.pg_type a ON a.oid "
      "= t.typarray JOIN pg_catalog.pg_namespace n ON n.oid = a.typnamespace ORDER BY place");
  array.bind(1, std::string_view(types + "}"));
  std::string sql, names;
  size_t count = 0;
  for (; array.step(); ++count) {
    const std::string marker = "$" + std::to_string(count + 1);
    sql += (count ? ", \"pg_catalog\".unnest(" : "\"pg_catalog\".unnest(") + marker +
           "::" + quoted(array.text(0)) + "." + quoted(array.text(1)) + ")";
    names += (count ? ", kob_" : "kob_") + std::to_string(count + 1);
  }
  const bool has_all = array.is_done() && count == types_.size();
  return has_all ? "ROWS FROM (" + sql + ") kob_given (" + names + ")" : "";
}

// Each value goes the way that it would go by itself: as a text that its type reads, or as bytes.
bool ChangedRows::bind(Statement& statement) {
  for (size_t i = 0; i < types_.size(); ++i) {
    std::vector<BoundValue*> values;
    for (Row& row : rows_) values.push_back(&row.bound.values[i]);
    const auto bytes = std::ranges::count(values, BoundValue::kBytes, &BoundValue::kind),
               nulls = std::ranges::count(values, BoundValue::kNull, &BoundValue::kind);
    const int place = static_cast<int>(i) + 1;
    if (static_cast<size_t>(bytes + nulls) == rows_.size()) {
      statement.bind_bytes(place, array_of_bytes(values, types_[i]));
    } else if (!bytes) {
      statement.bind(place, std::string_view(array_of_texts(values, types_[i])));
    } else {
      return false;
    }
  }
  return true;
}

bool ChangedRows::are_all(std::vector<int64_t> changed) const {
  std::ranges::sort(changed);
  return changed.size() == rows_.size() && std::ranges::adjacent_find(changed) == changed.end() &&
         std::ranges::all_of(changed, [&](int64_t id) { return ids_.contains(id); });
}

// False when all are as before.
bool ChangedRows::change_at_once(Failure* failure) {
  Database& database = session_.database;
  const std::string given = unnested();
  if (given.empty()) return database.forget_failure(), false;
  const std::string& id = sql_->id;
  // PostgreSQL finds the rows of a state one by one only for values that it knows beforehand.
  const std::string is_one =
      sql_->tail.empty() ? "" : id + " = ANY ($" + std::to_string(sql_->id_place + 1) + ") AND ";
  Statement all =
      database.prepare(sql_->head + given + " WHERE " + is_one + id + " = " +
                       value_at(sql_->id_place) + " " + sql_->tail + " RETURNING " + id);
  if (!all.ok() || !bind(all)) return database.forget_failure(), false;
  all.get()->is_for_once = true;  // its plan is made for so many rows
  std::vector<int64_t> changed;
  while (all.step()) changed.push_back(all.number(0));
  if (!all.is_done()) return *failure = all.take_failure(), false;
  if (are_all(std::move(changed))) return true;
  database.backend().take_back();
  return false;
}

std::optional<int32_t> delete_at_once(
    Session& s, const std::string& id, const std::vector<int64_t>& ids,
    const std::function<std::string(const std::string& where)>& deletion) {
  constexpr size_t kWorthIt = 5, kMost = 100'000;
  if (ids.size() < kWorthIt || s.database.has_failure()) return std::nullopt;
  for (size_t from = 0; from < ids.size(); from += kMost) {
    std::string list;
    for (size_t i = from; i < std::min(ids.size(), from + kMost); ++i)
      list += (list.empty() ? "{" : ",") + std::to_string(ids[i]);
    Statement all = s.database.prepare(deletion(" WHERE " + id + " = ANY (?)"));
    if (!all.ok()) return s.database.forget_failure(), std::nullopt;
    all.get()->is_for_once = true;
    if (all.bind(1, std::string_view(list + "}")).run()) continue;
    Failure failure = all.take_failure();
    const bool is_told = failure.is(kWaitedTooLong) || is_for_all(s, failure);
    return is_told ? std::optional(s.dbms_error(std::move(failure))) : std::nullopt;
  }
  return GXE_SUCCESS;
}

}  // namespace kob::store
