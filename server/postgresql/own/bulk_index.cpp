#include "own/bulk_index.h"

#include "server/store/session/session.h"

namespace kob::store {

void begin_copy(Session&) {}

int32_t end_copy(Session&) {
  return GXE_SUCCESS;
}

}  // namespace kob::store
