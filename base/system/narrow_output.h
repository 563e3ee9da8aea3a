// Functions without W that give a text back.
#ifndef KOB_BASE_SYSTEM_NARROW_OUTPUT_H_
#define KOB_BASE_SYSTEM_NARROW_OUTPUT_H_

#include <new>

#include "base/system/text.h"

namespace kob {

// Calls the wide twin with room for N units, and puts its text into the caller's N bytes.
template <size_t N, class WideTwin>
int32_t call_narrow(char* text, WideTwin&& wide_twin) try {
  if (!text) return GXE_NULL_POINTER;
  WChar wide[N] = {};
  const int32_t status = wide_twin(wide);
  return status ? status : put_narrow({text, N}, view(wide));
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

// Calls the getter of a record, which is checked before the caller's buffer: without one the twin
// gets none either.
template <size_t N, class WideTwin>
int32_t get_narrow(char* text, WideTwin&& wide_twin) try {
  WChar wide[N] = {};
  const int32_t status = wide_twin(text ? wide : nullptr);
  return status ? status : put_narrow({text, N}, view(wide));
} catch (const std::bad_alloc&) {
  return GXE_OUT_OF_MEMORY;
}

}  // namespace kob

#endif  // KOB_BASE_SYSTEM_NARROW_OUTPUT_H_
