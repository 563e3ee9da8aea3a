/*
 * Makes row values out of compressed shapes in one growing buffer, where a new value overwrites
 * the last.
 */
#include "own/layers/shape_column.h"

#include <cstdlib>
#include <utility>

#include "server/store/layers/anno_text.h"

namespace kob::store {

ShapeColumn::~ShapeColumn() {
  std::free(buffer_.blob_buffer);
}

int32_t ShapeColumn::make(GX_SHAPE* shape, std::string_view* value) {
  void* bytes = buffer_.blob_buffer;
  uint64_t allocated = bytes ? static_cast<uint64_t>(buffer_.blob_length) : 0;
  int32_t length = 0;
  GX_COORDREF* const own = std::exchange(shape->coordref, layer_.info.coordref);  // for its srid
  int32_t status = GXS_comp_feature_to_sqliteblob(
      shape, 0, [](void* buffer, int64_t size) { return std::realloc(buffer, size); }, &bytes,
      &allocated, &length);
  shape->coordref = own;
  // Kept even after a failure: realloc may have moved the block by then, and the destructor must
  // free the one that is left.
  buffer_ = {static_cast<int32_t>(allocated), static_cast<char*>(bytes)};
  if (!status && shape->anno) status = add_anno_text(*shape, &buffer_, &length);
  *value = {buffer_.blob_buffer, static_cast<size_t>(length)};
  return status;
}

}  // namespace kob::store
