#include "platform/sqlite/held_states.h"

namespace kob::sqlite {

std::u16string user_of(const Session&) {
  return u"me";
}
bool is_held(Session&, int64_t) {
  return false;
}
bool is_held_by_others(Session&, int64_t) {
  return false;
}
int32_t hold_state(Session&, int64_t) {
  return GXE_SUCCESS;
}

}  // namespace kob::sqlite
