// A file has no users: whoever may open it has all rights, and nobody can take them from him.
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/tables/relations.h"
#include "server/store/versions/access.h"

namespace kob::store {
namespace {

// The user in the request makes no difference. No permissions at all are taken to mean that the
// table isn't there.
void get_user_permissions(Session& s, const Text&, const TableName& table) {
  const int32_t permissions = permissions_on(s, table);
  s.answer(permissions ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND, permissions);
}
// Nothing is stored: the answer depends only on whether the table exists.
int32_t grant_access(Session& s, const TableName& table, int32_t, int16_t, const Text&) {
  return exists(s, table) ? GXE_SUCCESS : GXE_TABLE_NOT_FOUND;
}
void duplicate_privileges(Session& s) {
  s.read_dynamic_text();  // the owner
  bool are_there = exists(s, table_name(s.read_dynamic_text()));
  // Each name is read even after one was missing, as &= always evaluates its right side. Stopping
  // early would leave names unread in the request.
  for (int32_t left = s.read<int32_t>(); left > 0; --left)
    are_there &= exists(s, table_name(s.read_dynamic_text()));
  s.answer(are_there ? GXE_SUCCESS : s.heed(GXE_TABLE_NOT_FOUND));
}

}  // namespace

// Whoever has the file open may act for any owner, so the name isn't compared.
bool acts_for(Session&, std::u16string_view /* owner */) {
  return true;
}
bool has_tables(Session&, bool /* to_change */) {
  return true;
}

// Granting changes nothing and can be let through, but revoking would promise a limit that a file
// can't keep.
const Commands kCommands = {
    {Command::TableGetUserPermissions, served<get_user_permissions>},
    {Command::TableGrantAccess, served<grant_access>},
    {Command::TableRevokeAccess, refuse<Text, int32_t, Text>},
    {Command::TableDuplicatePrivileges, served<duplicate_privileges>},
    {Command::LayerGrantAccess, allow<Text, Text, int32_t, int32_t, Text>},
    {Command::LayerRevokeAccess, refuse<Text, Text, int32_t, Text>},
    {Command::LogGrantAccess, allow<Text, Text>},
    {Command::LogRevokeAccess, refuse<Text, Text>},
};

}  // namespace kob::store
