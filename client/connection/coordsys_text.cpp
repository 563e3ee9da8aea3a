#include "client/connection/coordsys_text.h"

#include <cstdlib>
#include <cstring>

#include "base/geometry/tq.h"
#include "base/system/out_of_memory.h"

namespace {

int32_t status_of(int32_t code) {
  return kob::for_client(GXS_map_shape_error_to_kob(code));
}

}  // namespace

namespace kob {

void drop_coordsys_text(GX_COORDREF* coordref) {
  std::free(coordref->description);
  coordref->description = nullptr;
}

void forget_systems(GX_COORDREF* coordref) {
  if (!coordref) return;
  drop_coordsys_text(coordref);
  TqCoordRefSetCoordSys(coordref, nullptr);
  TqCoordRefSetVertCs(coordref, nullptr);
}

int32_t rebuild_copy(const GX_COORDREF* original, GX_COORDREF* copy) {
  if (!original || !original->description) return GXE_SUCCESS;
  drop_coordsys_text(copy);
  copy->description = strdup(original->description);
  return copy->description ? GXS_rebuild_transmitted_coordsys(copy) : GXE_OUT_OF_MEMORY;
}

}  // namespace kob

int32_t GXS_prepare_coordsys_for_transmission(GX_COORDREF* coordref) {
  constexpr int32_t kCapacity = 4096;  // what readers have room for
  char* text = static_cast<char*>(std::calloc(kCapacity, 1));
  if (!text) return GXE_OUT_OF_MEMORY;
  const int32_t code = TqCoordRefGetDescription(coordref, text, kCapacity);
  if (code) {
    std::free(text);
    return status_of(code);
  }
  std::free(coordref->description);
  coordref->description = text;
  return GXE_SUCCESS;
}

int32_t GXS_rebuild_transmitted_coordsys(GX_COORDREF* coordref) {
  if (coordref->description && *coordref->description && !coordref->coordsys) {
    const int32_t id = coordref->id;
    if (int32_t code = TqCoordRefSetByDescription(coordref, coordref->description)) {
      return status_of(code);
    }
    // A short text does not say the system's number, which has come beside it.
    if (id) coordref->id = id;
  }
  kob::drop_coordsys_text(coordref);
  return GXE_SUCCESS;
}
