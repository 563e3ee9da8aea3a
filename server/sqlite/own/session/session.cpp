#include "server/store/session/session.h"

#include <utility>

#include "own/versions/changed_rows.h"
#include "server/store/session/transactions.h"
#include "server/store/streams/cursor.h"

namespace kob::store {

// SQLite has one number for all mistakes in SQL, so that their texts decide.
int32_t status_of(const Failure& failure) {
  constexpr std::pair<std::u16string_view, int32_t> kMistakes[] = {
      {u"no such table: ", GXE_TABLE_NOT_FOUND},
      {u"no such column: ", GXE_COLUMN_NOT_FOUND},
      {u" has no column named ", GXE_COLUMN_NOT_FOUND},
      {u"duplicate column name: ", GXE_COLUMN_EXISTS},
      {u"no such index: ", GXE_INDEX_NOT_FOUND},
      {u"there is already a", GXE_TABLE_EXISTS},  // or an index
      {u"cannot drop PRIMARY KEY column: ", GXE_OBJECT_HAS_DEPENDENTS},
      {u"cannot drop UNIQUE column: ", GXE_OBJECT_HAS_DEPENDENTS},
      {u"integer overflow", GXE_OVERFLOW_32BIT},
      // What triggers of tables with images raise, and of those with versions.
      {u"kob: the image that the row names is gone", GXE_RASTER_NOT_FOUND},
      {u"kob: the state is closed", GXE_STATE_IS_CLOSED},
      {u"kob: a state must be set", GXE_STREAM_HAS_NO_STATE},
      // And what those of tables with branches call.
      {u"kob: the connection edits another branch", GXE_NOT_ALLOWED},
      {u"kob: the branch session only reads", GXE_NO_BRANCH_SESSION},
      {u"kob: no branch is edited", GXE_NO_BRANCH_SESSION},
      {u" was made anew by SQL, without the versions", GXE_TABLE_NOT_REGISTERED},
  };
  if (failure.number == kHalfCharacter) return GXE_CODEPAGE_CONVERSION;
  switch (failure.kind()) {
    case SQLITE_ERROR:
    case SQLITE_CONSTRAINT:
      for (const auto& [text, status] : kMistakes)
        if (failure.message.find(text) != failure.message.npos) return status;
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

void Kept::forget_stream(int32_t id) {
  std::erase_if(changed_tables, [id](const auto& rows) { return rows->stream() == id; });
}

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

}  // namespace kob::store
