// How the library's own functions say that memory is lacking.
#ifndef KOB_BASE_SYSTEM_OUT_OF_MEMORY_H_
#define KOB_BASE_SYSTEM_OUT_OF_MEMORY_H_

#include "kob/status.h"

namespace kob {

constexpr int32_t kNoMemory = -999;

// The status as applications know it.
constexpr int32_t for_client(int32_t status) {
  return status == kNoMemory ? GXE_OUT_OF_MEMORY : status;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_OUT_OF_MEMORY_H_
