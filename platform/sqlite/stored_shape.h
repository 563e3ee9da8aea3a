// Shapes as the rows of a layer hold them, read one after the other.
#ifndef KOB_PLATFORM_SQLITE_STORED_SHAPE_H_
#define KOB_PLATFORM_SQLITE_STORED_SHAPE_H_

#include "platform/sqlite/layers.h"

namespace kob::sqlite {

class StoredShape {
 public:
  explicit StoredShape(LayerPtr layer) : layer_(std::move(layer)) {}
  ~StoredShape();
  StoredShape(const StoredShape&) = delete;

  // Takes a column of the current row, which is not NULL. Without annotation and CAD data.
  int32_t read(const Statement& row, int column);
  const GX_SHAPE* shape() const { return shape_; }

 private:
  const LayerPtr layer_;
  GX_SHAPE* shape_ = nullptr;
};

// Writes all shapes of a layer anew whose false origins or units have changed. A status when one of
// them does not fit, or has what can't be moved.
int32_t move_shapes(Session& s, const LayerPtr& from, const LayerPtr& to);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_STORED_SHAPE_H_
