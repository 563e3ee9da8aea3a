#include "server/sqlite/session/session.h"

#include <utility>

#include "server/sqlite/session/transactions.h"
#include "server/sqlite/streams/cursor.h"

namespace kob::sqlite {
namespace {

// What a program may want to tell apart. SQLite has one number for all mistakes in SQL, so that
// their texts decide.
int32_t status_of(int number, std::u16string_view message) {
  constexpr std::pair<std::u16string_view, int32_t> kMistakes[] = {
      {u"no such table: ", GXE_TABLE_NOT_FOUND},
      {u"no such column: ", GXE_COLUMN_NOT_FOUND},
      {u" has no column named ", GXE_COLUMN_NOT_FOUND},
      {u"duplicate column name: ", GXE_COLUMN_EXISTS},
      {u"no such index: ", GXE_INDEX_NOT_FOUND},
      {u"integer overflow", GXE_OVERFLOW_32BIT},
      // What triggers of tables with versions raise.
      {u"kob: the state is closed", GXE_STATE_IS_CLOSED},
      {u"kob: a state must be set", GXE_STREAM_HAS_NO_STATE},
  };
  switch (number & 0xff) {
    case SQLITE_ERROR:
    case SQLITE_CONSTRAINT:
      for (const auto& [text, status] : kMistakes)
        if (message.find(text) != message.npos) return status;
      return GXE_DBMS_ERROR;
    case SQLITE_BUSY:
    case SQLITE_LOCKED:
      return GXE_LOCK_CONFLICT;
    case SQLITE_READONLY:
      return GXE_READ_ONLY;
    case SQLITE_NOMEM:
      return GXE_OUT_OF_SERVER_MEMORY;
    case SQLITE_FULL:
      return GXE_DATABASE_FULL;
    default:
      return GXE_DBMS_ERROR;
  }
}

}  // namespace

// All that looks into the session ends before its members do. Closing the file would roll back,
// too, but later: its hook would find members that are gone.
Session::~Session() {
  cursors.clear();
  if (!database.get()) return;
  sqlite3_rollback_hook(database.get(), nullptr, nullptr);
  // Without memory the file's end does it.
  if (database.in_transaction())
    sqlite3_exec(database.get(), "ROLLBACK", nullptr, nullptr, nullptr);
}

void Session::run(Command command, Serve serve) {
  ++num_commands;
  serve_within_transaction(*this, command, serve);
  activity.count_command(database.num_changed_ever());
}

int32_t Session::dbms_error(int number, std::u16string message) {
  const int32_t status = status_of(number, message);
  return error(status, number, std::move(message));
}

}  // namespace kob::sqlite
