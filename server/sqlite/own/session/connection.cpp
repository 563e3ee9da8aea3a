// What clients ask of the DBMS behind their connection.
#include <ctime>

#include "own/session/catalogue.h"
#include "own/session/release.h"
#include "server/store/session/commands.h"
#include "server/store/session/transactions.h"

namespace kob::store {
namespace {

void get_dbms_info(Session& s) {
  constexpr int64_t kNamesKeepTheirCase = int64_t{1} << 4, kSearchesText = int64_t{1} << 45;
  s.answer(GXE_SUCCESS, kSqlite, kNamesKeepTheirCase | kSearchesText);
}

// Whoever may open the file may do everything with it.
void is_administrator(Session& s) {
  s.write(int32_t{1});
}

void set_property(Session& s) {
  const std::u16string name = s.read_dynamic_text(), value = s.read_dynamic_text();
  if (name == u"GX_ALLOW_LOAD_EXTENSION") {
    // By SQL, too, since that is how clients do it.
    sqlite3_enable_load_extension(s.database.get(), value == u"TRUE");
  }
}

void list_keywords(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{sqlite3_keyword_count()});
  for (int i = 0; i < sqlite3_keyword_count(); ++i) {
    const char* word = nullptr;
    int length = 0;
    sqlite3_keyword_name(i, &word, &length);
    s.write(std::u16string(word, word + length).c_str());
  }
}

void list_databases(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{1}, u"main");
}

// There is one, and the client has it.
int32_t use_database(Session&, const Text& name) {
  return is_same_name(name, u"main") ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
}

// Bare names of tables, and columns as table.column.
void get_naming_rules(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{0x21}, u"...");
}

void update_statistics(Session& s) {
  s.read_dynamic_text();
  s.answer(s.run("ANALYZE"));
}

// SQLite knows one level: what a transaction reads never changes under it.
constexpr int32_t kSerializable = 5;

void get_isolation_level(Session& s) {
  s.answer(GXE_SUCCESS, kSerializable);
}
int32_t set_isolation_level(Session&, int32_t level) {
  return level == kSerializable ? GXE_SUCCESS : GXE_DBMS_UNSUPPORTED;
}
void is_isolation_allowed(Session& s) {
  const auto level = s.read<int32_t>();
  s.answer(GXE_SUCCESS, int32_t{level == kSerializable});
}

void get_server_time(Session& s) {
  s.write(static_cast<int32_t>(std::time(nullptr) & INT32_MAX));
}

void get_database_time(Session& s) {
  s.answer(GXE_SUCCESS, int64_t{std::time(nullptr)});
}

// The connection rests until somebody else takes it, whose sets of keys are others.
int32_t release_connection(Session& s) {
  end_transaction(s);
  s.locks.free_all();
  s.forget_client();
  return change_catalogue(s, "DELETE FROM temp.kob_keys");
}

// Each session has a thread of its own.
void get_session_id(Session& s) {
  s.write(s.thread_id);
}

}  // namespace

const Commands kCommands = {
    {Command::GetDbmsInfo, served<get_dbms_info>},
    {Command::IsConnectionAdmin, served<is_administrator>},
    {Command::SetConnectionProperty, served<set_property>},
    {Command::GetDbmsResKeyword, served<list_keywords>},
    {Command::DatabaseList, served<list_databases>},
    {Command::DatabaseUse, served<use_database>},
    {Command::DbmsQualifyRules, served<get_naming_rules>},
    {Command::UpdateTableStats, served<update_statistics>},
    {Command::GetCurrentIsolationLevel, served<get_isolation_level>},
    {Command::SetIsolationLevel, served<set_isolation_level>},
    {Command::GetServerTime, served<get_server_time>},
    {Command::GetDatabaseTime, served<get_database_time>},
    {Command::GetSessionId, served<get_session_id>},
    {Command::ReleaseConnection, served<release_connection>},
    {Command::AcquireConnection, allow<>},
    {Command::ServerTest, allow<>},
    {Command::IsIsolationAllowed, served<is_isolation_allowed>},
};

}  // namespace kob::store
