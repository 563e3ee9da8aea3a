// Sets of keys, by which clients select rows.
#include "platform/sqlite/commands.h"

namespace kob::sqlite {

const Commands kCommands = {
    {Command::KeysettableCreate, refuse<>},
    {Command::KeysettableRemove, refuse<Text>},
    {Command::KeysettableGetKeysetID, refuse<>},
    {Command::KeysettableDeleteKeyset, refuse<int32_t>},
};

}  // namespace kob::sqlite
