// Shapes as the rows of a layer hold them, read one after the other.
#ifndef KOB_SERVER_STORE_LAYERS_STORED_SHAPE_H_
#define KOB_SERVER_STORE_LAYERS_STORED_SHAPE_H_

#include "client/shape/shape.h"
#include "own/layers/shape_column.h"
#include "server/store/layers/layers.h"

namespace kob::store {

// Was there no memory for a shape? That says nothing about it.
bool lacks_memory(int32_t status);
// Does a status tell that no query gives a shape, whoever wrote it there? It lies in no place of
// the layer then, and others are counted without it.
bool is_of_no_query(int32_t status);

class StoredShape {
 public:
  StoredShape(Session& s, LayerPtr layer) : layer_(std::move(layer)), column_(s, *layer_) {}
  ~StoredShape();
  StoredShape(const StoredShape&) = delete;

  // Takes a column of the current row, which is not NULL. Without annotation and CAD data.
  int32_t read(const Statement& row, int column) { return read(row.bytes(column)); }
  int32_t read(std::string_view value);
  // In two steps, for whoever wants to know more of the feature. It lasts as long as the value.
  int32_t find(std::string_view value, StoredFeature* feature) {
    return column_.find(value, feature);
  }
  int32_t take(const StoredFeature& feature);
  const GX_SHAPE* shape() const { return shape_; }
  const LayerPtr& layer() const { return layer_; }

 private:
  const LayerPtr layer_;
  ShapeColumn column_;
  GX_SHAPE* shape_ = nullptr;
};

// Shows the shapes in the first column of a query to `see`, one after the other.
template <class See>
int32_t for_each_shape(Session& s, Statement& row, const LayerPtr& layer, See&& see) {
  if (!row.ok()) return s.dbms_error();
  StoredShape shape(s, layer);
  while (row.step()) {
    if (row.is_null(0)) continue;
    const int32_t status = shape.read(row, 0);
    if (is_of_no_query(status)) continue;
    if (status) return status;
    see(shape.shape());
  }
  return row.is_done() ? GXE_SUCCESS : s.dbms_error();
}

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
  // The same for a shape that is to find rows: its edges get points where they are curves there,
  // and what lies where the reference has no places is left out.
  int32_t take_edges(const GX_SHAPE& shape, GX_SHAPE* target) const;
  // ... but a shape that the reference does not hold as a whole is refused.
  int32_t take_whole(const GX_SHAPE& shape, GX_SHAPE* target) const;

 private:
  template <class Take>
  int32_t take_with(const GX_SHAPE& shape, GX_SHAPE* target, Take&& take) const;

  const GX_COORDREF* to_ = nullptr;
  OwnCoordref own_from_, own_to_;  // with their systems; none when nothing changes
};

int32_t take_edges(const GX_SHAPE& shape, const GX_COORDREF& from, const GX_COORDREF& to,
                   GX_SHAPE* target);
int32_t take_whole(const GX_SHAPE& shape, const GX_COORDREF& from, const GX_COORDREF& to,
                   GX_SHAPE* target);

// The reference of a layer with room on all sides. Shapes are compared in one reference, and that
// of the layer holds no window that is larger than all that its rows can be. This one does, and
// takes the shapes of the rows as they are.
int32_t make_roomy(const GX_COORDREF& layer, OwnCoordref* roomy);

}  // namespace kob::store

#endif  // KOB_SERVER_STORE_LAYERS_STORED_SHAPE_H_
