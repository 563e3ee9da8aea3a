// The column of a layer, and its spatial index.
#ifndef KOB_SERVER_POSTGRESQL_OWN_LAYER_INDEX_H_
#define KOB_SERVER_POSTGRESQL_OWN_LAYER_INDEX_H_

#include "server/store/layers/layers.h"

namespace kob::store {

inline int32_t make_shape_column(Session&, const GX_LAYERINFO&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t check_layer_table(Session&, std::u16string_view) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t tell_others_of_layers(Session&) {
  return GXE_SUCCESS;
}
inline bool has_spatial_index(const Layer&) {
  return true;
}
inline int32_t drop_spatial_index(Session&, const Layer&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t restore_spatial_index(Session&, const Layer&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t make_index(Session&, const GX_LAYERINFO&, int32_t) {
  return GXE_DBMS_UNSUPPORTED;
}
inline int32_t leave_without_index(Session&, const Layer&) {
  return GXE_DBMS_UNSUPPORTED;
}
inline std::string drop_index_sql(const Layer&) {
  return {};
}
inline std::string forget_index_sql(const Layer&) {
  return {};
}
inline int32_t set_index_flag(Session&, const Layer&, bool) {
  return GXE_SUCCESS;
}
inline bool is_left_over(Session&, const Layer&) {
  return false;
}
inline GX_ENVELOPE indexed_envelope(Session&, const Layer&) {
  return {GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
}
inline int32_t fill_indexes(Session&, std::u16string_view) {
  return GXE_SUCCESS;
}

}  // namespace kob::store

#endif  // KOB_SERVER_POSTGRESQL_OWN_LAYER_INDEX_H_
