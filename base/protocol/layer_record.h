// Layers.
//
// Behind its own fields a layer has its coordinate reference, and the secondary one when the option
// GX_LAYER_HAS_SECONDARY says so and that reference does not forbid it. Readers fill the references
// that the record holds; a secondary one that it has no room for is dropped.
#ifndef KOB_BASE_PROTOCOL_LAYER_RECORD_H_
#define KOB_BASE_PROTOCOL_LAYER_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/layer.h"

// What eflags tells besides the shape types (GX_..._MASK): how a layer is stored and kept.
namespace kob::layer_flag {
enum Flag : uint32_t {
  kGeography = 0x8000,
  kNoAutolocking = 0x20000,
  kLoadMode = 0x100000,
  kTopology = 0x800000,
  kBinary = 0x1000000,
  kWkb = 0x2000000,
  kSql = 0x4000000,
  kExternal = 0x8000000,  // a type of the database
  kLob = 0x10000000,
  kNoSpatialIndex = 0x40000000,
  kStorage = kGeography | kBinary | kWkb | kSql | kExternal | kLob,  // a layer has one of them
};
}
// An option of columns in results, beside those of layers: outlines of cells, which end where the
// map does on which they are drawn.
namespace kob::layer_option {
constexpr uint32_t kEndsWithMap = 0x10000;
}
KOB_DECLARE_RECORD(layer, GX_LAYERINFO);
KOB_DECLARE_LIST(layer, GX_LAYERINFO, int32_t);
KOB_DECLARE_RECORD(layer_102, GX_LAYERINFO);
KOB_DECLARE_LIST_AS(layer_list_102, GX_LAYERINFO, int32_t);
KOB_DECLARE_RECORD(layer_91, GX_LAYERINFO);
KOB_DECLARE_LIST_91(layer, GX_LAYERINFO, int32_t);
KOB_DECLARE_XDR_RECORD(layer, GX_LAYERINFO);
KOB_DECLARE_XDR_LIST(layer, GX_LAYERINFO, int32_t);
GX_API bool_t xdr_LAYER(XDR* xdr, GX_LAYERINFO* record);
GX_API bool_t xdr_LAYER_30(XDR* xdr, GX_LAYERINFO* record);

#endif  // KOB_BASE_PROTOCOL_LAYER_RECORD_H_
