// What administrators and set-up tools ask of a server. Much of it needs no work here: the
// functions of the store are the server's own, and CAD data always lies in the feature.
#include "server/common/records.h"
#include "server/store/session/commands.h"
#include "server/store/session/names.h"
#include "server/store/streams/streams.h"
#include "server/store/tables/tables.h"

namespace kob::store {

// Whoever writes has the whole file until his transaction ends, which is more than was asked.
// Outside of one the lock would end with its command, and be none.
int32_t lock_in_transaction(Session& s, const TableName& table, int32_t, const Text&, int32_t) {
  if (!exists(s, table)) return GXE_TABLE_NOT_FOUND;
  return s.database.is_writing() ? GXE_SUCCESS : GXE_NEEDS_TRANSACTION;
}

// Settings of streams that change nothing here.
void ignore_setting(Session& s) {
  cursor_of(s);
  allow<int32_t>(s);
}

const Commands kCommands = {
    {Command::TableLockWait, served<lock_in_transaction>},
    {Command::StreamSetCursorType, served<ignore_setting>},
    {Command::StreamSetSchemaEditMode, served<ignore_setting>},
    {Command::StreamToggleSyncDelete, served<ignore_setting>},
    {Command::SetInlineCad, allow<int32_t>},
    {Command::IsInstanceUpgradeable, deny<>},
    {Command::IsMVLUtilUpgradeable, deny<>},
    {Command::CreateMVLUtils, allow<>},
    {Command::CreateDirtyareasTrigger, refuse<Text, int32_t, int32_t, OptionalNumber>},
};

}  // namespace kob::store
