// Sequences.
#include "platform/sqlite/commands.h"

namespace kob::sqlite {

const Commands kCommands = {
    {Command::SequenceCreate, refuse<Text, int64_t, int32_t>},
    {Command::SequenceReset, refuse<Text, int64_t, int32_t>},
    {Command::SequenceDelete, refuse<Text>},
    {Command::SequenceGetNextVal, refuse<Text>},
    {Command::SequenceExists, refuse<Text>},
    {Command::SequenceGetInfo, refuse<Text>},
};

}  // namespace kob::sqlite
