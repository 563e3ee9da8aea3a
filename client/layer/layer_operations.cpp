// Layers on the server: made, described, emptied and deleted.
#include "client/base/system/names.h"
#include "client/base/system/record_tags.h"
#include "client/base/system/wide_string.h"
#include "client/connection/coordsys_text.h"
#include "client/connection/request.h"
#include "client/layer/driver_layers.h"
#include "client/protocol/layer_record.h"
#include "client/trace/traced.h"
#include "kob/layer.h"
#include "platform/shape/tq.h"

namespace kob {
namespace {

int32_t check_names(Request& r, const WChar* table, const WChar* column) {
  if (!table || !column) return GXE_NULL_POINTER;
  if (!*table || !*column || GXS_wstrlen(table) > 419 || GXS_wstrlen(column) > 128)
    return GXE_INVALID_PARAMETER;
  const int32_t status = GXS_verify_table_name_length(table);
  return status ? status
                : GXS_verify_column_name_length(column, r.connection().column_names.allowed);
}

int32_t check_layer(Request& r, const GX_LAYERINFO& layer) {
  if (!layer.table[0]) return GXE_TABLE_NOT_FOUND;
  if (!layer.spatial_column[0]) return GXE_COLUMN_NOT_FOUND;
  if (int32_t status =
          GXS_verify_column_name_length(layer.spatial_column, r.connection().column_names.allowed))
    return status;
  if (!TqsCoordRefIsActive(layer.coordref)) return GXE_BAD_COORDREF;
  constexpr uint32_t kShapeTypes = 0x1f, kReserved = 0x80800000;
  if ((layer.eflags & kReserved) || !(layer.eflags & kShapeTypes)) return GXE_INVALID_ENTITY_MASK;
  return layer.secondary_coordref ? int32_t{GXE_PRECISION_NOT_SUFFICIENT} : int32_t{GXE_SUCCESS};
}

// The system of the reference travels as its text.
int32_t create(GX_CONNECTION* handle, const GX_LAYERINFO* layer, int32_t initial, int32_t points) {
  return request(handle, [&](Request& r) -> int32_t {
    if (int32_t status = record::check(layer)) return status;
    if (int32_t status = check_layer(r, *layer)) return status;
    if (int32_t status = GXS_prepare_coordsys_for_transmission(layer->coordref)) return status;
    const int32_t status = r.call(
        Command::LayerCreate,
        sent([&](CHANLSYS* channel) { return CH_write_layer(channel, layer); }), initial, points);
    drop_coordsys_text(layer->coordref);
    return status;
  });
}

int32_t remove(GX_CONNECTION* handle, const WChar* table, const WChar* column, int32_t whole) {
  return request(handle, [&](Request& r) {
    const int32_t status = check_names(r, table, column);
    return status ? status : r.call(Command::LayerDelete, table, column, whole);
  });
}

int32_t get_info(GX_CONNECTION* handle, const WChar* table, const WChar* column,
                 GX_LAYERINFO* layer) {
  return any_request(handle, [&](Request& r) -> int32_t {
    if (int32_t status = record::check(layer)) return status;
    if (!table) return GXE_NULL_POINTER;
    if (!*table) return GXE_LAYER_NOT_FOUND;
    if (!layer->coordref) {
      if (int32_t code = TqCoordRefCreate(&layer->coordref))
        return GXS_map_shape_error_to_kob(code);
    } else if (!TqsCoordRefIsActive(layer->coordref)) {
      return GXE_BAD_COORDREF;
    }
    if (r.driver()) return get_layer(*r.driver(), table, column, layer);
    // A blank asks for whichever column the table has.
    const int32_t status =
        r.call(Command::GetFeatureTypeByName, table, column ? column : u" ",
               received([&](CHANLSYS* channel) { return CH_read_layer(channel, layer); }));
    return status ? status : GXS_rebuild_transmitted_coordsys(layer->coordref);
  });
}

}  // namespace
}  // namespace kob

using namespace kob;

int32_t GX_layer_create(GX_CONNECTION* handle, const GX_LAYERINFO* layer_ptr, int32_t initialf,
                        int32_t avg_points) {
  return TRACED("GX_layer_create", create(handle, layer_ptr, initialf, avg_points), ADR(handle),
                IN(layer_ptr), IN(initialf), IN(avg_points));
}

int32_t GX_layer_deleteW(GX_CONNECTION* handle, const WChar* table_name, const WChar* column_name) {
  return TRACED("GX_layer_delete", remove(handle, table_name, column_name, 1), ADR(handle),
                IN(table_name), IN(column_name));
}
int32_t GX_layer_delete(GX_CONNECTION* handle, const char* table_name, const char* column_name) {
  return call_wide([&](const WChar* table,
                       const WChar* column) { return GX_layer_deleteW(handle, table, column); },
                   NarrowText{table_name}, NarrowText{column_name});
}

int32_t GX_layer_truncateW(GX_CONNECTION* handle, const WChar* table_name,
                           const WChar* column_name) {
  return TRACED("GX_layer_truncate", remove(handle, table_name, column_name, 0), ADR(handle),
                IN(table_name), IN(column_name));
}
int32_t GX_layer_truncate(GX_CONNECTION* handle, const char* table_name, const char* column_name) {
  return call_wide([&](const WChar* table,
                       const WChar* column) { return GX_layer_truncateW(handle, table, column); },
                   NarrowText{table_name}, NarrowText{column_name});
}

int32_t GX_layer_get_infoW(GX_CONNECTION* handle, const WChar* table_name, const WChar* column_name,
                           GX_LAYERINFO* layer_ptr) {
  return TRACED("GX_layer_get_info", get_info(handle, table_name, column_name, layer_ptr),
                ADR(handle), IN(table_name), IN(column_name), OUT(layer_ptr));
}
int32_t GX_layer_get_info(GX_CONNECTION* handle, const char* table_name, const char* column_name,
                          GX_LAYERINFO* layer_ptr) {
  return call_wide(
      [&](const WChar* table, const WChar* column) {
        return GX_layer_get_infoW(handle, table, column, layer_ptr);
      },
      NarrowText{table_name}, NarrowText{column_name});
}
