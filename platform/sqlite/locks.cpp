// Locks of layers, tables and users. The server keeps none: SQLite locks the file.
#include "platform/sqlite/commands.h"

namespace kob::sqlite {
namespace {

// The server keeps no locks of layers: SQLite locks the file.
void refuse_area_lock(Session& s) {
  s.read_text();
  s.read_text();
  s.read<int32_t>();
  for (int i = 0; i < 4; ++i) s.read<double>();
  s.answer(GXE_DBMS_UNSUPPORTED);
}

}  // namespace

const Commands kCommands = {
    {Command::LockFeatureType, refuse<Text, Text, int32_t>},
    {Command::LockFeatureTypeArea, refuse_area_lock},
    {Command::ModifyAreaLock, refuse_area_lock},
    {Command::FreeLock, refuse<Text, Text>},
    {Command::FreeAllLocks, allow<>},
    {Command::GetLayerLocks, deny<Text, Text>},
    {Command::GetAllLayerLocks, refuse<>},
    {Command::GetAllObjectLocks, refuse<>},
    {Command::GetAllStateLocks, refuse<>},
    {Command::GetAllTableLocks, refuse<>},
    {Command::GetAllVersionLocks, refuse<>},
};

}  // namespace kob::sqlite
