// What administrators and set-up tools ask of a server. Much of it needs no work here: the
// functions of the store are the server's own, and CAD data always lies in the feature.
#include "server/common/records.h"
#include "server/store/session/commands.h"
#include "server/store/streams/streams.h"

namespace kob::store {

// Settings of streams that change nothing here.
void ignore_setting(Session& s) {
  cursor_of(s);
  allow<int32_t>(s);
}

const Commands kCommands = {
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
