// How the rows of a layer have its shapes: as the blobs of client/shape/feature/sqlite_blob.h, with
// the text of an annotation behind them (anno_text.h).
#ifndef KOB_SERVER_SQLITE_OWN_SHAPE_COLUMN_H_
#define KOB_SERVER_SQLITE_OWN_SHAPE_COLUMN_H_

#include <string_view>

#include "client/shape/feature/sqlite_blob.h"
#include "kob/stream.h"
#include "server/store/layers/layers.h"

namespace kob::store {

// Reads and writes one shape after the other. The layer must stay.
class ShapeColumn {
 public:
  ShapeColumn(Session&, const Layer& layer) : layer_(layer) {}
  ~ShapeColumn();
  ShapeColumn(const ShapeColumn&) = delete;

  // The feature in a value, as long as which it lasts.
  static int32_t find(std::string_view value, StoredFeature* feature) {
    return find_feature(value.data(), static_cast<int32_t>(value.size()), feature);
  }
  // The value for a shape that is compressed. It lasts until the next one is made.
  int32_t make(GX_SHAPE* shape, std::string_view* value);

 private:
  const Layer& layer_;
  GX_BLOB_INFO buffer_{};
};

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_SHAPE_COLUMN_H_
