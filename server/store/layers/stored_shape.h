// Shapes as the rows of a layer hold them, read one after the other.
#ifndef KOB_SERVER_STORE_LAYERS_STORED_SHAPE_H_
#define KOB_SERVER_STORE_LAYERS_STORED_SHAPE_H_

#include <cstdlib>

#include "client/shape/shape.h"
#include "server/store/layers/layers.h"

namespace kob::store {

class StoredShape {
 public:
  explicit StoredShape(LayerPtr layer) : layer_(std::move(layer)) {}
  ~StoredShape();
  StoredShape(const StoredShape&) = delete;

  // Takes a column of the current row, which is not NULL. Without annotation and CAD data.
  int32_t read(const Statement& row, int column) {
    const std::string_view blob = row.bytes(column);
    return read(blob.data(), static_cast<int>(blob.size()));
  }
  int32_t read(const void* blob, int length);
  const GX_SHAPE* shape() const { return shape_; }
  const LayerPtr& layer() const { return layer_; }

 private:
  const LayerPtr layer_;
  GX_SHAPE* shape_ = nullptr;
};

// A shape as rows have it.
class ShapeBlob {
 public:
  ShapeBlob() = default;
  ~ShapeBlob() { std::free(bytes_); }
  ShapeBlob(const ShapeBlob&) = delete;

  // Takes the shape's coordinates into its compressed form, with what a layer of these flags has.
  int32_t set(GX_SHAPE* shape, uint32_t eflags);
  const void* bytes() const { return bytes_; }
  int32_t length() const { return length_; }

 private:
  void* bytes_ = nullptr;
  uint64_t allocated_ = 0;
  int32_t length_ = 0;
};

// With its system, also where the reference has that as a text only.
int32_t copy_with_system(const GX_COORDREF& coordref, OwnCoordref* copy);

// The way from one reference to another. Shapes of a layer don't tell their coordinate system, only
// the layer's own reference does.
class ReferenceChange {
 public:
  // `to` must outlive this.
  int32_t set(const GX_COORDREF& from, const GX_COORDREF& to);
  // A copy of a shape.
  int32_t take(const GX_SHAPE& shape, GX_SHAPE* target) const;

 private:
  const GX_COORDREF* to_ = nullptr;
  OwnCoordref own_from_, own_to_;  // with their systems; none when nothing changes
};

int32_t take_shape(const GX_SHAPE& shape, const GX_COORDREF& from, const GX_COORDREF& to,
                   GX_SHAPE* target);

// Writes all shapes of a layer anew whose false origins or units have changed. A status when one of
// them does not fit, or has what can't be moved.
int32_t move_shapes(Session& s, const LayerPtr& from, const LayerPtr& to);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_STORED_SHAPE_H_
