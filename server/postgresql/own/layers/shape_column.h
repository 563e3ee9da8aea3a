// How the rows of a layer have its shapes: as geometry of PostGIS, which every other program reads
// and writes, too.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_COLUMN_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_COLUMN_H_

#include <string>
#include <string_view>

#include "base/feature/ewkb.h"
#include "own/database/result.h"
#include "own/layers/shape_extras.h"
#include "own/layers/shape_type.h"
#include "server/store/layers/layers.h"

namespace kob::store {

// Reads and writes one shape after the other. The layer must stay.
class ShapeColumn {
 public:
  ShapeColumn(Session& s, const Layer& layer);

  // The feature in a value. It lasts until the next one is asked for.
  int32_t find(std::string_view value, StoredFeature* feature);
  // The same for a column of a result, with annotation and CAD data.
  int32_t find(std::string_view value, const Result& row, int column, StoredFeature* feature);
  // The value for a shape that is compressed. It lasts until the next one is made.
  int32_t make(GX_SHAPE* shape, std::string_view* value);
  // What a changed row gets for a marker. Clients have shapes on the grid of the layer, with lines
  // for arcs, and areas to the left of their borders. One that comes back as it was read stays what
  // it is: else it would part from its neighbours.
  std::string changed_value(const std::string& name, const std::string& marker) const;
  // What the column beside it gets for that shape; empty for NULL.
  std::string_view extras() const { return extras_; }
  // What clients are told of the shapes that they read or write. A column without a type has shapes
  // with heights beside others; where a layer has heights clients would give these some, too.
  uint32_t flags_to_read() const { return eflags_ & ~(type_.is_closed ? 0 : uint32_t{GX_3D_MASK}); }
  uint32_t flags_to_write() const;

 private:
  int32_t check_system(const StoredFeature& feature) const;

  Session& session_;
  const ShapeType type_;
  const uint32_t eflags_;
  const GX_COORDREF& coordref_;
  const int32_t srid_;
  const bool is_registered_;
  const bool has_extras_;
  EwkbReader reader_;
  EwkbWriter writer_;
  std::string lines_;  // in place of a curve
  std::string extras_, feature_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYERS_SHAPE_COLUMN_H_
