#include "platform/sqlite/statement.h"

#include <algorithm>

#include "client/base/system/wide_string.h"

namespace kob::sqlite {

sqlite3_stmt* StatementCache::take(std::string_view sql) {
  const auto found =
      std::ranges::find_if(statements_, [sql](auto* s) { return sql == sqlite3_sql(s); });
  if (found == statements_.end()) return nullptr;
  sqlite3_stmt* statement = *found;
  statements_.erase(found);
  return statement;
}

void StatementCache::give_back(sqlite3_stmt* statement) {
  sqlite3_reset(statement);  // it holds back nobody, and frees its values
  sqlite3_clear_bindings(statement);
  if (statements_.size() == kMost) {
    sqlite3_finalize(statements_.front());
    statements_.erase(statements_.begin());
  }
  statements_.push_back(statement);
}

void StatementCache::clear() {
  for (sqlite3_stmt* statement : statements_) sqlite3_finalize(statement);
  statements_.clear();
}

Statement::Statement(sqlite3* database, StatementCache* cache, std::string_view sql)
    : statement_(cache->take(sql), {cache}), code_(SQLITE_OK) {
  if (statement_) return;
  sqlite3_stmt* statement = nullptr;
  code_ = sqlite3_prepare_v3(database, sql.data(), static_cast<int>(sql.size()),
                             SQLITE_PREPARE_PERSISTENT, &statement, nullptr);
  statement_.reset(statement);
}

std::u16string Statement::text(int column) const {
  const auto* start = static_cast<const char16_t*>(sqlite3_column_text16(get(), column));
  return start ? std::u16string(start, sqlite3_column_bytes16(get(), column) / 2)
               : std::u16string();
}

std::string to_utf8(std::u16string_view text) {
  std::string result(3 * text.size() + 1, '\0');
  const std::u16string terminated(text);
  int32_t length = 0;
  if (GXS_wstrtoUTF8(result.data(), static_cast<int32_t>(result.size()), terminated.c_str(),
                     static_cast<int32_t>(text.size()), &length)) {
    return {};
  }
  result.resize(length);
  return result;
}

bool is_same_name(std::u16string_view a, std::u16string_view b) {
  return a.size() == b.size() &&
         GXS_wstrcasecmp(std::u16string(a).c_str(), std::u16string(b).c_str()) == 0;
}

std::string quoted(std::u16string_view name) {
  std::string result = "\"";
  for (const char c : to_utf8(name)) {
    if (c == '"') result += '"';
    result += c;
  }
  return result + '"';
}

std::u16string from_utf8(std::string_view text) {
  std::u16string wide(text.size() + 1, u'\0');
  int32_t length = 0;
  GXS_wstrfromUTF8(wide.data(), static_cast<int32_t>(wide.size()), text.data(),
                   static_cast<int32_t>(text.size()), &length);
  wide.resize(static_cast<size_t>(length));
  return wide;
}

}  // namespace kob::sqlite
