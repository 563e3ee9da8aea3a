// How the rows of a layer have its shapes: as geometry of PostGIS, which every other program reads
// and writes, too.
#ifndef KOB_SERVER_POSTGRESQL_OWN_SHAPE_COLUMN_H_
#define KOB_SERVER_POSTGRESQL_OWN_SHAPE_COLUMN_H_

#include <string>
#include <string_view>

#include "client/shape/feature/ewkb.h"
#include "own/result.h"
#include "own/shape_extras.h"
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
  // What the column beside it gets for that shape; empty for NULL.
  std::string_view extras() const { return extras_; }

 private:
  int32_t check_dimensions(const StoredFeature& feature) const;

  Session& session_;
  const uint32_t dimensions_;
  const bool has_extras_;
  EwkbReader reader_;
  EwkbWriter writer_;
  std::string lines_;  // in place of a curve
  std::string extras_, feature_;
};

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_SHAPE_COLUMN_H_
