#include "platform/sqlite/database.h"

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

Database::~Database() {
  cache_.clear();
  // Statements that are still open must not keep the file.
  sqlite3_close_v2(database_);
}

bool Database::open(const std::string& path) {
  constexpr int kBusyMilliseconds = 10'000;
  if (sqlite3_open_v2(path.c_str(), &database_,
                      SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE | SQLITE_OPEN_NOMUTEX, nullptr)) {
    return false;
  }
  sqlite3_busy_timeout(database_, kBusyMilliseconds);
  // Otherwise a misspelt column in quotes is a text, and a condition with it holds for every row.
  sqlite3_db_config(database_, SQLITE_DBCONFIG_DQS_DDL, 0, nullptr);
  sqlite3_db_config(database_, SQLITE_DBCONFIG_DQS_DML, 0, nullptr);
  // The first statement that reads the file also finds out whether it is a database.
  if (!run("SELECT count(*) FROM sqlite_master")) return false;
  if (is_read_only()) return true;
  // What was committed survives the end of the process and of the machine.
  // Windows of a map come one beside the other, and their pages are the same again and again. This
  // is a limit in KB, not what is taken.
  run("PRAGMA cache_size = -64000");
  return run("PRAGMA journal_mode = WAL") && run("PRAGMA synchronous = FULL") &&
         run("PRAGMA foreign_keys = ON");
}

void Database::notice_changed_tables() {
  Statement row = prepare("PRAGMA schema_version");
  const int64_t version = row.step() ? row.number(0) : -1;
  row = {};
  if (version != schema_version_) cache_.clear();
  schema_version_ = version;
}

bool Database::run(const char* sql) {
  return sqlite3_exec(database_, sql, nullptr, nullptr, nullptr) == SQLITE_OK;
}

std::u16string Database::message() const {
  const auto* text =
      database_ ? static_cast<const char16_t*>(sqlite3_errmsg16(database_)) : nullptr;
  return text ? text : u"out of memory";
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
