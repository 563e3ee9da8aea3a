#include "own/streams/client_statements.h"

#include <utility>

#include "own/session/strange_parts.h"
#include "server/store/database/sql_tokens.h"
#include "server/store/streams/cursor.h"

namespace kob::store {

int32_t check_only_statement(Session& s, const Statement& first) {
  if (!first.prepared().is_followed) return GXE_SUCCESS;
  return s.error(GXE_DBMS_ERROR, kMisuse, u"there is more than one statement");
}

int32_t run_soundly(Session& s, const char* sql, const std::function<int32_t()>& run) {
  Tokens first(sql ? sql : "");
  while (*first == ";") first.next();
  const bool names_own_parts =
      (first.is("CREATE") || first.is("ALTER")) && has_letters_of(sql, "kob_");
  if (!names_own_parts || s.database.is_read_only()) return run();
  return s.whole([&] {
    const int32_t status = run();
    return status ? status : refuse_strange_parts(s);
  });
}

// What VACUUM frees lies in the write-ahead log until then, and the file stays as long as it was.
void tidy_after(Session& s, const char* sql) {
  if (sql && Tokens(sql).is("VACUUM")) s.database.run("PRAGMA wal_checkpoint(TRUNCATE)");
}

bool others_write(Session& s) {
  if (s.database.in_transaction()) return false;
  const int32_t status = s.run(Database::kBegin);
  if (!status && !s.database.run("COMMIT")) {
    s.database.roll_back();
    s.database.forget_failure();  // the rows meet it, too, and are told of
  }
  return status == GXE_LOCK_CONFLICT;
}

InsertedRow::InsertedRow(Session& s, const Statement& statement) : session_(s) {
  if (!statement.ok() || statement.prepared().writes.empty()) return;
  ++s.num_sql_writes;
  s.database.note_changed_table();  // it may hold longer numbers than before
  table_ = statement.prepared().writes.front();
  sqlite3_update_hook(s.database.get(), note, this);
}
InsertedRow::~InsertedRow() {
  sqlite3_update_hook(session_.database.get(), nullptr, nullptr);
}

void InsertedRow::keep() const {
  if (id_) session_.row_ids.last[table_] = id_;
}

void InsertedRow::note(void* self, int operation, const char*, const char* table,
                       sqlite3_int64 id) {
  auto& row = *static_cast<InsertedRow*>(self);
  if (operation == SQLITE_INSERT && row.table_ == table) row.id_ = id;
}

void keep_last_id(Session& s, const Cursor& cursor) {
  if (!cursor.writing.target.empty() && !cursor.writing.inserts_at_state)
    s.row_ids.last[cursor.statement.prepared().writes.front()] = s.database.last_id();
}

int64_t last_given_id(Session& s, std::u16string_view table, std::u16string_view) {
  const auto last = s.row_ids.last.find(to_utf8(table));
  return last == s.row_ids.last.end() ? 0 : last->second;
}

WrittenRows::WrittenRows(Session& s, const Statement&, std::string table, const std::string&)
    : database_(s.database.get()), table_(std::move(table)) {
  sqlite3_update_hook(database_, note, this);
}
WrittenRows::~WrittenRows() {
  sqlite3_update_hook(database_, nullptr, nullptr);
}

const std::vector<int64_t>& WrittenRows::ids() const {
  if (lacks_ids_) throw std::bad_alloc();
  return ids_;
}

void WrittenRows::note(void* self, int operation, const char*, const char* table,
                       sqlite3_int64 id) {
  auto& rows = *static_cast<WrittenRows*>(self);
  if (operation == SQLITE_DELETE || sqlite3_stricmp(table, rows.table_.c_str()) != 0) return;
  try {
    rows.ids_.push_back(id);
  } catch (const std::bad_alloc&) {  // must not pass through SQLite
    rows.lacks_ids_ = true;
  }
}

}  // namespace kob::store
