/*
 * Fetches layer records from a driver and hands the caller copies, with coordinate references
 * rebuilt for them. get_layer() copies one record; get_layers() copies a whole list and then lets
 * go of what the driver lent. The caller gets either the complete list or none.
 */
#include "client/layer/driver_layers.h"

#include <utility>

#include "client/connection/coordsys_text.h"
#include "client/connection/record_list.h"
#include "client/layer/layer_info.h"
#include "client/shape/shape.h"

namespace kob {
namespace {

int32_t copy_layer(const GX_LAYERINFO& from, GX_LAYERINFO* to) {
  const int32_t status = GX_layerinfo_duplicate(&from, to);
  return status ? status : rebuild_copy(from.coordref, to->coordref);
}

void free_coordrefs(GX_LAYERINFO** layers, int32_t count) {
  for (int32_t i = 0; i < count; ++i) {
    OwnCoordref(layers[i]->coordref);
    OwnCoordref(layers[i]->secondary_coordref);
  }
}

int32_t copy_layers(const GX_LAYERINFO* from, int32_t count, GX_LAYERINFO** to) {
  for (int32_t i = 0; i < count; ++i) {
    int32_t status = GXS_initialize_layerinfo(to[i]);
    if (!status) status = copy_layer(from[i], to[i]);
    // A coordinate system that can't be read doesn't cost the caller the other layers. get_layer()
    // has only the one and passes this status on.
    if (status && status != GXE_INVALID_COORDSYS_DESCRIPTION) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t get_layer(const NoServerDriver& driver, const WChar* table, const WChar* column,
                  GX_LAYERINFO* layer) {
  GX_LAYERINFO* found = nullptr;  // stays the driver's
  if (int32_t status = driver.layer_get_info(table, column, &found)) return status;
  // A driver may report success and still have found nothing.
  return found ? copy_layer(*found, layer) : GXE_LAYER_NOT_FOUND;
}

int32_t get_layers(const NoServerDriver& driver, GX_LAYERINFO*** list, int32_t* count) {
  *list = nullptr;
  *count = 0;
  GX_LAYERINFO* found = nullptr;
  int32_t num_found = 0;
  if (int32_t status = driver.layer_get_list(&found, &num_found)) return status;
  const Lent lent(driver.link, found);
  if (num_found < 1 || !found) return GXE_SUCCESS;
  RecordList<GX_LAYERINFO> copy = make_record_list<GX_LAYERINFO>(num_found);
  const int32_t status = copy ? copy_layers(found, num_found, copy.get()) : GXE_OUT_OF_MEMORY;
  // The references are freed here, before the list that points to them goes.
  if (status && copy) free_coordrefs(copy.get(), num_found);
  // Secondary references come with the list, each with its text; the others stay the driver's.
  for (int32_t i = 0; i < num_found; ++i) {
    // Only after copying, which still reads these records. The text goes back to the driver and
    // its pointer is emptied, so the owner doesn't find it when it frees the reference.
    const OwnCoordref secondary(found[i].secondary_coordref);
    if (secondary) driver.link.give_back(std::exchange(secondary->description, nullptr));
  }
  // Not earlier: the secondary references must be released after a failed copy, too.
  if (status) return status;
  *list = copy.release();
  *count = num_found;
  return GXE_SUCCESS;
}

}  // namespace kob
