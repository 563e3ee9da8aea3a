#include "server/store/layers/anno_text.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "client/base/system/text.h"
#include "client/shape/feature/feature.h"
#include "client/shape/feature/sqlite_blob.h"

namespace kob::store {

int32_t add_anno_text(const GX_SHAPE& shape, GX_BLOB_INFO* blob, int32_t* length) {
  if (!GXS_comp_feature_has_anno(&shape)) return GXE_SUCCESS;
  const TextView text = view(shape.anno->text);
  const int64_t size = *length + int64_t{2} * static_cast<int64_t>(text.size());
  if (size > INT32_MAX) return GXE_TOO_MANY_POINTS;
  if (size > blob->blob_length) {
    void* grown = std::realloc(blob->blob_buffer, size);
    if (!grown) return GXE_OUT_OF_SERVER_MEMORY;
    *blob = {static_cast<int32_t>(size), static_cast<char*>(grown)};
  }
  memcpy(blob->blob_buffer + *length, text.data(), 2 * text.size());
  *length = static_cast<int32_t>(size);
  return GXE_SUCCESS;
}

void take_anno_text(const void* blob, int32_t length, GX_SHAPE* shape) {
  if (!GXS_comp_feature_has_anno(shape)) return;
  // Lent, the feature has the size of all that is left of the blob.
  GX_SHAPE lent{};
  uint32_t type = 0;
  shape->anno->text[0] = 0;
  if (GXS_sqliteblob_to_comp_feature(blob, length, &lent, 1, &type)) return;
  const int32_t feature = GXS_get_compressed_buffer_size(&lent);
  if (feature < 0 || feature >= lent.compressed_size) return;
  Text text((lent.compressed_size - feature) / 2, 0);
  memcpy(text.data(), lent.compressed + feature, 2 * text.size());
  put(shape->anno->text, text);
}

}  // namespace kob::store
