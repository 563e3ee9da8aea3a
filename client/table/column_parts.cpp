#include "client/table/column_parts.h"

#include <memory>

#include "client/base/system/names.h"
#include "client/base/system/wide_string.h"
#include "client/stream/sql_question.h"
#include "kob/connection_names.h"
#include "kob/registration.h"
#include "kob/table.h"

namespace kob {

int32_t split_column(GX_CONNECTION* handle, const WChar* name, ColumnParts* parts) {
  WChar user[1025] = u"";
  if (int32_t status = GX_connection_get_user_nameW(handle, user)) return status;
  // A database that is one file has no users.
  return GXS_split_column_name(handle, name, *user ? user : u" ", nullptr, parts->owner,
                               parts->table, parts->column);
}

int32_t name_adds_table(GX_CONNECTION* handle, const WChar* table, Text* adds_table) {
  GX_REGINFO* made = nullptr;
  adds_table->clear();
  if (int32_t status = GX_reginfo_create(&made)) return status;
  const std::unique_ptr<GX_REGINFO, decltype(&GX_reginfo_free)> registration(made, GX_reginfo_free);
  if (int32_t status = GX_registration_get_infoW(handle, table, made)) return status;
  if (!GX_reginfo_is_multiversion(made)) return GXE_SUCCESS;
  Text name = u"A";
  for (const char digit : std::to_string(made->reg_id)) name += static_cast<WChar>(digit);
  WChar qualified[420] = u"";
  const int32_t status = GX_table_make_qualified_nameW(handle, made->database, made->owner,
                                                       name.c_str(), nullptr, qualified);
  *adds_table = qualified;
  return status;
}

int32_t has_versions(GX_CONNECTION* handle, const WChar* table, bool* answer) {
  GX_REGINFO* made = nullptr;
  if (int32_t status = GX_reginfo_create(&made)) return status;
  const std::unique_ptr<GX_REGINFO, decltype(&GX_reginfo_free)> registration(made, GX_reginfo_free);
  const int32_t status = GX_registration_get_infoW(handle, table, made);
  *answer = !status && GX_reginfo_is_multiversion(made);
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

int32_t GXS_split_column_name(GX_CONNECTION*, const WChar* name, const WChar* default_owner,
                              WChar* database, WChar* owner, WChar* table, WChar* column) {
  constexpr size_t kMaxColumn = 128;
  if (view(name).empty() || view(default_owner).empty() || !owner || !table || !column)
    return GXE_NULL_POINTER;
  if (database) *database = 0;
  *owner = *table = 0;
  // Cut to its room, also when capitals take more of it. In quotes the letters have their case.
  const auto put_cut = [](WChar* to, TextView text, size_t limit) {
    const Text whole = text.starts_with(u'"') ? Text(text) : upper(text.substr(0, limit));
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
