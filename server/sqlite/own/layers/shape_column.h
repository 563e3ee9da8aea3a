// How the rows of a layer have its shapes: as the blobs of base/feature/sqlite_blob.h, with
// the text of an annotation behind them (anno_text.h).
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_COLUMN_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_COLUMN_H_

#include <string>
#include <string_view>
#include <vector>

#include "base/feature/sqlite_blob.h"
#include "kob/stream.h"
#include "own/database/result.h"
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
  static int32_t find(std::string_view value, const Result&, int, StoredFeature* feature) {
    return find(value, feature);
  }
  // The value for a shape that is compressed. It lasts until the next one is made.
  int32_t make(GX_SHAPE* shape, std::string_view* value);
  static std::string_view extras() { return {}; }
  // What a changed row gets for a marker.
  static std::string changed_value(const std::string& /* column */, const std::string& marker) {
    return marker;
  }
  // What clients are told of the shapes that they read or write.
  uint32_t flags_to_read() const { return layer_.info.eflags; }
  uint32_t flags_to_write() const { return layer_.info.eflags; }

 private:
  const Layer& layer_;
  GX_BLOB_INFO buffer_{};
};

// A blob has all of a shape, and needs no column beside it.
inline std::string column_of_extras(const Layer&) {
  return {};
}
inline void ask_for_extras(Session&, Statement*) {}
inline std::string query_with_extras(Session&, const std::string& query,
                                     std::vector<std::u16string>* /* names */) {
  return query;
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_COLUMN_H_
