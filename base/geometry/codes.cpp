/*
 * Turns a shape code into a GXE status through cases drawn from tq_codes.inc; unlisted numbers
 * become GXE_FAILED.
 */
#include "base/geometry/tq.h"

int32_t GXS_map_shape_error_to_kob(int32_t code) {
  switch (code) {
    case 0:
      return GXE_SUCCESS;
#define TQ_CODE(name, number, status) \
  case number:                        \
    return status;
#include "base/geometry/tq_codes.inc"
#undef TQ_CODE
    default:
      return GXE_FAILED;
  }
}
