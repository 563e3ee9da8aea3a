#include "platform/sqlite/database.h"

namespace kob::sqlite {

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

}  // namespace kob::sqlite
