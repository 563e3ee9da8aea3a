#include "server/store/session/names.h"

#include "own/names_of_session.h"
#include "own/own_sql.h"

namespace kob::store {
namespace {

// Each session has a thread of its own, and names in records come without their session.
thread_local Session* session_of_thread = nullptr;

// Of a table that is given without one: where it is found, or would be made.
std::u16string schema_of(Session& s, const std::u16string& table) {
  return s.database.schemas.get(table, s.database.changes_of_tables(), [&] {
    Statement found = s.database.prepare(
        "SELECT coalesce((SELECT nspname FROM pg_catalog.pg_class c JOIN pg_catalog.pg_namespace n "
        "ON n.oid = relnamespace WHERE c.oid = to_regclass(?)), current_schema(), 'public')");
    return found.bind(1, quoted(table)).step() ? found.text(0) : std::u16string(u"public");
  });
}

bool is_own_schema(std::u16string_view schema) {
  return schema == u"kob_store" || schema == u"kob" || schema == u"information_schema" ||
         schema.starts_with(u"pg_catalog") || schema.starts_with(u"pg_toast");
}

}  // namespace

NamesOfSession::NamesOfSession(Session& s) {
  session_of_thread = &s;
}
NamesOfSession::~NamesOfSession() {
  session_of_thread = nullptr;
}

std::u16string table_name(std::u16string_view given) {
  if (given.empty()) return {};
  TablePath path = path_of(given);
  if (path.schema.empty() && session_of_thread)
    path.schema = schema_of(*session_of_thread, path.table);
  return path.name();
}

std::u16string told_name(std::u16string_view table) {
  TablePath path = path_of(table);
  const bool is_known_without =
      session_of_thread && schema_of(*session_of_thread, path.table) == path.schema;
  if (is_known_without) path.schema.clear();
  return path.name();
}

int32_t check_users_table(Session& s, std::u16string_view table) {
  const TablePath path = path_of(table);
  if (is_own_schema(path.schema) || path.table.starts_with(u"kob_")) return GXE_TABLE_NOT_FOUND;
  // Before anything is done: a part of it might be allowed.
  Statement owner = s.database.prepare(
      "SELECT pg_has_role(relowner, 'USAGE') FROM pg_catalog.pg_class WHERE oid = to_regclass(?)");
  const bool is_there = owner.bind(1, path.sql()).step();
  return !is_there || owner.number(0) ? GXE_SUCCESS : GXE_NO_PERMISSION;
}

int32_t check_new_table(std::u16string_view table) {
  constexpr size_t kLongest = 63;  // PostgreSQL would cut it, and nobody would find the table again
  if (table.empty()) return GXE_INVALID_PARAMETER;
  if (int32_t status = check_text(table)) return status;
  const TablePath path = path_of(table);
  const bool is_own = is_own_schema(path.schema) || path.table.starts_with(u"kob_");
  return is_own || path.table.empty() || to_utf8(path.table).size() > kLongest
             ? GXE_INVALID_PARAMETER
             : GXE_SUCCESS;
}

std::optional<std::u16string> find_column(Session& s, std::u16string_view table,
                                          std::u16string_view given) {
  Statement column = s.database.prepare(
      "SELECT attname FROM pg_catalog.pg_attribute WHERE attrelid = to_regclass(?1) AND attnum > 0 "
      "AND NOT attisdropped AND lower(attname) = lower(?2) ORDER BY attname = ?2 DESC LIMIT 1");
  for (const std::u16string& name : {std::u16string(given), new_column_name(table, given)}) {
    if (column.bind(1, quoted_table(table)).bind(2, name).step()) return column.text(0);
    column.reset();
  }
  return std::nullopt;
}

}  // namespace kob::store
