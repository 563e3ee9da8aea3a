#include "client/table/column_parts.h"

#include "base/system/dbms.h"
#include "base/system/decimal.h"
#include "base/system/names.h"
#include "base/system/wide_string.h"
#include "client/connection/dbms_id.h"
#include "client/connection/handles.h"
#include "client/layer/registration.h"
#include "client/stream/sql_question.h"
#include "kob/connection_names.h"
#include "kob/table.h"

namespace kob {

namespace {

// A name without quotes, as it is compared. Only some databases know other letters than those of
// ASCII in two cases; elsewhere another case is another name.
Text in_capitals(TextView name, int32_t dbms) {
  if (dbms == kOracle || dbms == kDb2 || dbms == kDb2Zos || dbms == kHana) return upper(name);
  Text capitals(name);
  for (WChar& c : capitals)
    if (c >= u'a' && c <= u'z') c = static_cast<WChar>(c - u'a' + u'A');
  return capitals;
}

}  // namespace

int32_t split_column(GX_CONNECTION* handle, const WChar* name, ColumnParts* parts) {
  WChar user[1025] = u"";
  if (int32_t status = GX_connection_get_user_nameW(handle, user)) return status;
  // A database that is one file has no users.
  if (int32_t status = GXS_split_column_name(handle, name, *user ? user : u" ", nullptr,
                                             parts->owner, parts->table, parts->column))
    return status;
  int32_t dbms = 0;
  if (int32_t status = GXS_get_dbms_id(handle, &dbms)) return status;
  // Only with its own letters can the server tell which column is meant (found_names.h).
  if (dbms == kPostgresql)
    put(parts->column, view(name).substr(find_last_unquoted(view(name), u'.') + 1));
  return GXE_SUCCESS;
}

int32_t name_added_rows(GX_CONNECTION* handle, int32_t dbms, const GX_REGINFO& registration,
                        Text* name) {
  const bool in_capitals = dbms == kOracle || dbms == kDb2 || dbms == kDb2Zos;
  const WChar* ours = GX_reginfo_is_multibranch(&registration) ? u"kob_b" : u"kob_v";
  Text added = is_our_server(dbms) ? ours : in_capitals ? u"A" : u"a";
  added += decimal(registration.reg_id);
  WChar qualified[420] = u"";
  const int32_t status = GX_table_make_qualified_nameW(
      handle, registration.database, registration.owner, added.c_str(), nullptr, qualified);
  *name = qualified;
  return status;
}

int32_t find_added_rows(GX_CONNECTION* handle, int32_t dbms, const WChar* table, Text* name) {
  GX_REGINFO registration = new_registration();
  name->clear();
  if (int32_t status = GX_registration_get_infoW(handle, table, &registration)) return status;
  return GX_reginfo_is_multiversion(&registration)
             ? name_added_rows(handle, dbms, registration, name)
             : GXE_SUCCESS;
}

int32_t has_versions(GX_CONNECTION* handle, const WChar* table, bool* answer) {
  GX_REGINFO registration = new_registration();
  const int32_t status = GX_registration_get_infoW(handle, table, &registration);
  *answer = !status && GX_reginfo_is_multiversion(&registration);
  return status == GXE_TABLE_NOT_REGISTERED ? GXE_SUCCESS : status;
}

int32_t run_statement(Request& r, const Text& sql) {
  OwnStream stream;
  const int32_t status = run_question(r.handle(), sql.c_str(), &stream);
  if (status) keep_error(r, stream.get());
  return status;
}

}  // namespace kob

using namespace kob;

int32_t GXS_split_column_name(GX_CONNECTION* handle, const WChar* name, const WChar* default_owner,
                              WChar* database, WChar* owner, WChar* table, WChar* column) {
  constexpr size_t kMaxColumn = 128;
  if (view(name).empty() || view(default_owner).empty() || !owner || !table || !column)
    return GXE_NULL_POINTER;
  if (database) *database = 0;
  *owner = *table = 0;
  const ConnectionLock lock(handle, kAnyConnection, ConnectionLock::kLook);
  const int32_t dbms = lock.status() ? kUnknownDbms : handle->state->dbms_id;
  // Cut to its room, also when capitals take more of it. In quotes the letters have their case.
  const auto put_cut = [dbms](WChar* to, TextView text, size_t limit) {
    const Text whole =
        text.starts_with(u'"') ? Text(text) : in_capitals(text.substr(0, limit), dbms);
    put({to, limit + 1}, TextView(whole).substr(0, limit));
  };
  const TextView all(name);
  const size_t dot = find_last_unquoted(all, u'.');
  if (dot == TextView::npos) {
    put_cut(column, all, kMaxColumn);
    return GXE_SUCCESS;
  }
  put_cut(column, all.substr(dot + 1), kMaxColumn);
  const TextView rest = all.substr(0, dot);
  const size_t before = find_last_unquoted(rest, u'.');
  const bool has_owner = before != TextView::npos;
  const TextView own = has_owner ? rest.substr(0, before) : view(default_owner);
  put_cut(table, has_owner ? rest.substr(before + 1) : rest, kMaxTablePart);
  put_cut(owner, own, kMaxOwnerPart);
  return GXE_SUCCESS;
}
