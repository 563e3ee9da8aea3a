// What SQL says of the shapes of a layer. The functions are those of shape_functions.h.
#ifndef KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_SQL_H_
#define KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_SQL_H_

#include <string>
#include <vector>

#include "server/store/layers/layers.h"
#include "server/store/session/names.h"

namespace kob::store {

// The functions are the server's own, and always there.
inline int32_t need_shape_functions(Session&) {
  return GXE_SUCCESS;
}

// GX_POINT and its like, with GX_MULTIPART for shapes of several parts.
inline std::string type_sql(const Layer*, const std::string& shape) {
  return "kob_entity_type(" + shape + ")";
}
// The bit of a shape in a mask of types, which don't tell how many parts it has.
inline std::string type_mask_sql(const Layer&, const std::string& shape) {
  return "kob_shape_type(" + shape + ")";
}
// A condition with a marker, which takes a shape as text. Without a pattern it compares envelopes.
inline std::string filter_sql(Session&, const Layer& layer, const std::string& shape,
                              const std::u16string& pattern) {
  return "kob_meets(" + shape + ", ?, " + std::to_string(layer.id()) + ", " +
         (pattern.empty() ? "0" : as_value(pattern)) + ") = 1";
}
// `table` is what stands before the column of the shapes, with its dot, or nothing.
inline std::string property_sql(const Layer& layer, const std::string& /* table */,
                                const std::string& shape, int32_t property) {
  return "kob_shape(" + shape + ", " + std::to_string(property) + ", " +
         std::to_string(layer.id()) + ")";
}
inline std::string hash_sql(const std::vector<std::string>& columns) {
  return "kob_hash(" + joined(columns) + ")";
}

}  // namespace kob::store

#endif  // KOB_SERVER_SQLITE_OWN_LAYERS_SHAPE_SQL_H_
