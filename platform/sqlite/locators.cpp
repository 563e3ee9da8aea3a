// Locators, which find places by their addresses. A store has none.
#include <cstdlib>

#include "client/protocol/metadata_record.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {
namespace {

void refuse_locator(Session& s) {
  GX_LOCATORINFO locator{};
  if (!s.is_lost()) s.check(CH_read_locator(s.channel(), &locator));
  std::free(locator.properties);
  std::free(locator.values);
  s.answer(GXE_DBMS_UNSUPPORTED);
}

void find_no_locator(Session& s) {
  s.read_text();
  s.answer(GXE_LOCATOR_NOT_FOUND);
}

void list_no_locators(Session& s) {
  s.read_dynamic_text();
  s.answer(GXE_SUCCESS, int32_t{0});
}

}  // namespace

const Commands kCommands = {
    {Command::LocatorGetInfoById, refuse<int32_t>}, {Command::LocatorCreate, refuse_locator},
    {Command::LocatorAlter, refuse_locator},        {Command::LocatorDelete, refuse<int32_t>},
    {Command::LocatorGetInfo, find_no_locator},     {Command::LocatorGetInfoList, list_no_locators},
};

}  // namespace kob::sqlite
