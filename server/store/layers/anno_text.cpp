#include "server/store/layers/anno_text.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "base/feature/feature.h"
#include "base/system/text.h"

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

void take_anno_text(const StoredFeature& feature, GX_SHAPE* shape) {
  if (!GXS_comp_feature_has_anno(shape)) return;
  Text text(static_cast<size_t>(feature.left - feature.size) / 2, 0);
  if (!text.empty()) memcpy(text.data(), feature.start + feature.size, 2 * text.size());
  put(shape->anno->text, text);
}

}  // namespace kob::store
