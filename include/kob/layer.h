/* Layers: spatial columns that are registered with the engine. */
#ifndef KOB_LAYER_H
#define KOB_LAYER_H

#include "kob/shape.h"
#include "kob/types.h"

/* What a range or an envelope holds that nothing has entered yet. */
#define GX_EMPTY_MIN 9.999e35
#define GX_EMPTY_MAX (-9.999e35)

/* Shape types and features of a layer (eflags). */
enum {
  GX_NIL_TYPE_MASK = 0x1,
  GX_POINT_TYPE_MASK = 0x2,
  GX_LINE_TYPE_MASK = 0x4,
  GX_SIMPLE_LINE_TYPE_MASK = 0x8,
  GX_AREA_TYPE_MASK = 0x10,
  GX_HIGH_PRECISION_MASK = 0x80,
  GX_3D_MASK = 0x10000,
  GX_MULTIPART_TYPE_MASK = 0x40000,
  GX_MEASURE_MASK = 0x80000,
  GX_ANNO_MASK = 0x200000,
  GX_CAD_MASK = 0x400000
};

/* Privileges of the user. */
enum {
  GX_SELECT_PRIVILEGE = 0x2,
  GX_UPDATE_PRIVILEGE = 0x4,
  GX_INSERT_PRIVILEGE = 0x8,
  GX_DELETE_PRIVILEGE = 0x10
};

/* Option flags. */
enum {
  GX_LAYER_PRECISION_UNKNOWN = 0x4,
  GX_LAYER_HAS_SECONDARY = 0x8,      /* a secondary coordinate reference is there */
  GX_LAYER_SECONDARY_FOLLOWS = 0x10, /* only while a record is read from a channel */
  GX_LAYER_SPARSE_GRIDS = 0x20,
  GX_LAYER_NO_NULLS = 0x100
};

typedef struct GX_LAYERINFO {
  char tag[4]; /* "LaY" */
  int32_t layer_id;
  GX_ENVELOPE envelope;
  WChar description[65];
  double grid_sizes[3];
  uint32_t eflags;
  WChar database[129];
  WChar owner[129];
  WChar table[160];
  WChar reserved1040[260];
  WChar spatial_column[128];
  int32_t reserved1816;
  int32_t creation_date; /* seconds since 1970 */
  uint32_t privileges;
  WChar config_keyword[32];
  int32_t array_size;
  int32_t stats_date; /* 0 when statistics were never gathered */
  uint64_t minimum_id;
  GX_COORDREF* coordref; /* its own, never null in a live record */
  uint32_t options;
  uint32_t options2;
  double min_z, min_m, max_z, max_m;
  GX_COORDREF* secondary_coordref; /* of shapes from before a change of precision, or null */
} GX_LAYERINFO;
GX_RECORD_SIZE(GX_LAYERINFO, 1968);
GX_FIELD_AT(GX_LAYERINFO, grid_sizes, 176);
GX_FIELD_AT(GX_LAYERINFO, spatial_column, 1560);
GX_FIELD_AT(GX_LAYERINFO, creation_date, 1820);
GX_FIELD_AT(GX_LAYERINFO, coordref, 1912);
GX_FIELD_AT(GX_LAYERINFO, min_z, 1928);

/*
 * Layers of a database. A column that the table lacks is added. Deleting a layer deletes its column,
 * truncating it its shapes. The record to fill has the tag of one; a null column stands for the
 * only one of the table.
 */
GX_API int32_t GX_layer_create(GX_CONNECTION* handle, const GX_LAYERINFO* layer_ptr,
                               int32_t initialf, int32_t avg_points);
GX_API int32_t GX_layer_deleteW(GX_CONNECTION* handle, const WChar* table_name,
                                const WChar* column_name);
GX_API int32_t GX_layer_delete(GX_CONNECTION* handle, const char* table_name,
                               const char* column_name);
GX_API int32_t GX_layer_truncateW(GX_CONNECTION* handle, const WChar* table_name,
                                  const WChar* column_name);
GX_API int32_t GX_layer_truncate(GX_CONNECTION* handle, const char* table_name,
                                 const char* column_name);
GX_API int32_t GX_layer_get_infoW(GX_CONNECTION* handle, const WChar* table_name,
                                  const WChar* column_name, GX_LAYERINFO* layer_ptr);
GX_API int32_t GX_layer_get_info(GX_CONNECTION* handle, const char* table_name,
                                 const char* column_name, GX_LAYERINFO* layer_ptr);

#endif
