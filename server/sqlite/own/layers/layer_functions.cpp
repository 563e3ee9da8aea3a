#include "own/layers/layer_functions.h"

#include <algorithm>
#include <cstdlib>
#include <optional>

#include "base/feature/sqlite_blob.h"
#include "client/stream/input_shape.h"
#include "own/database/sql_function.h"

namespace kob::store {

LayerPtr layer_at_work(Session& s, int64_t id) {
  FileAtWork* const file = s.database.file_at_work();
  if (!file || id < 0) return layer_by_id(s, id);
  LayerPtr& layer = file->layers[static_cast<int32_t>(id)];
  if (!layer) layer = layer_in_schema(s, from_utf8(file->schema), id);
  return layer;
}

bool read_extent(const LayerPtr& layer, sqlite3_value* shape, double* envelope) {
  GX_SHAPE reference{};
  if (layer) reference.coordref = layer->info.coordref;
  return layer && !GXS_sqliteblob_get_extent(sqlite3_value_blob(shape), sqlite3_value_bytes(shape),
                                             &reference, envelope);
}

namespace {

// --- SQL functions ---

// kob_extent(shape, side, layer): 0 the least x, 1 the least y, 2 the greatest x, 3 the greatest y.
// NULL for an empty shape; an error for what is no shape.
void extent(sqlite3_context* context, int, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  double envelope[4];
  if (!read_extent(layer_at_work(s, sqlite3_value_int(arguments[2])), arguments[0], envelope))
    return sqlite3_result_error(context, "This is no shape of the layer", -1);
  if (envelope[0] > envelope[2]) return sqlite3_result_null(context);
  sqlite3_result_double(context, envelope[sqlite3_value_int(arguments[1]) & 3]);
}

// kob_reaches(shape, layer, low, high): 1 when it doesn't lie between these along x, nor does a
// text.
void reaches(sqlite3_context* context, int, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  double envelope[4];
  const bool is_between =
      sqlite3_value_type(arguments[0]) == SQLITE_BLOB &&
      read_extent(layer_at_work(s, sqlite3_value_int(arguments[1])), arguments[0], envelope) &&
      envelope[0] > sqlite3_value_double(arguments[2]) &&
      envelope[2] < sqlite3_value_double(arguments[3]);
  sqlite3_result_int(context, !is_between);
}

// Streams write no others. What SQL brings must be no shape either that nobody could copy from here
// into a layer like this.
bool is_taken(const Layer& layer, sqlite3_value* blob) {
  GXS_SQLITEBLOB_HEADER header{};
  if (GXS_sqliteblob_get_comp_feature_header(sqlite3_value_blob(blob), sqlite3_value_bytes(blob),
                                             &header))
    return false;
  constexpr uint32_t kMeasured = 1, kHigh = 2;  // in the geometry type
  const uint32_t flags = layer.info.eflags,
                 features = (header.geometry_type & kMeasured ? GX_MEASURE_MASK : 0) |
                            (header.geometry_type & kHigh ? GX_3D_MASK : 0);
  GX_SHAPE kind{};
  kind.entity_type = header.entity_type;
  return kind.entity_type == GX_NIL ||
         (!(features & ~flags) && !GXS_verify_allowable_features(nullptr, &kind, flags));
}

// kob_indexed(shape, row, index): must the trigger enter the row into the index (Loads::indexes)?
// Not an empty shape, and not while entries are gathered.
void indexed(sqlite3_context* context, int, sqlite3_value** arguments) {
  Session& s = *static_cast<Session*>(sqlite3_user_data(context));
  const int32_t index =
      std::max(sqlite3_value_int(arguments[2]), -INT32_MAX);  // it is turned round
  const LayerPtr layer = layer_at_work(s, std::abs(index));
  double envelope[4];
  if (!read_extent(layer, arguments[0], envelope))
    return sqlite3_result_error(context, "This is no shape of the layer", -1);
  if (!is_taken(*layer, arguments[0]))
    return sqlite3_result_error(context, "The layer takes no shapes of this type", -1);
  if (s.database.file_at_work()) return sqlite3_result_int(context, envelope[0] <= envelope[2]);
  count_change(s, index);
  IndexLoad* load = bulk_of(s, index);
  const bool is_empty = envelope[0] > envelope[2];
  if (load && !is_empty)
    load->entries.push_back(index_entry(sqlite3_value_int64(arguments[1]), envelope));
  sqlite3_result_int(context, !is_empty && !load);
}

// Nothing for what is no shape.
std::optional<int> type_of_shape(const Cell& cell) {
  GXS_SQLITEBLOB_HEADER header{};
  const std::string_view blob = cell.bytes();
  if (!blob.data() || GXS_sqliteblob_get_comp_feature_header(
                          blob.data(), static_cast<int32_t>(blob.size()), &header))
    return std::nullopt;
  return header.entity_type;
}

// kob_shape_type(shape): its bit in a mask of shape types, which don't tell how many parts it has.
void shape_type(sqlite3_context* context, int, sqlite3_value** arguments) {
  const std::optional<int> type = type_of_shape(arguments[0]);
  const int kind = type.value_or(0) & ~GX_MULTIPART;
  sqlite3_result_int(context, !type ? 0 : kind == GX_NIL ? GX_NIL_TYPE_MASK : kind << 1);
}

// kob_entity_type(shape): GX_POINT and its like, with GX_MULTIPART for one of several parts.
void entity_type(sqlite3_context* context, int, sqlite3_value** arguments) {
  if (const std::optional<int> type = type_of_shape(arguments[0]))
    sqlite3_result_int(context, *type);
}

}  // namespace

void add_layer_functions(Session& s) {
  const auto forget = [](void* session) {
    auto& undone = *static_cast<Session*>(session);
    undone.database.hear_rollback();
    undone.forget_undone();
  };
  sqlite3_rollback_hook(s.database.get(), forget, &s);
  add_bulk_functions(s);
  constexpr int kFlags = SQLITE_UTF8 | SQLITE_INNOCUOUS;
  add_function<extent>(s.database.get(), "kob_extent", 3, kFlags, &s);
  add_function<reaches>(s.database.get(), "kob_reaches", 4, kFlags, &s);
  add_function<indexed>(s.database.get(), "kob_indexed", 3, kFlags, &s);
  add_function<shape_type>(s.database.get(), "kob_shape_type", 1, kFlags);
  add_function<entity_type>(s.database.get(), "kob_entity_type", 1, kFlags);
}

}  // namespace kob::store
