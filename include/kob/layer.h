/* Layers: registered spatial columns. PostgreSQL keeps circles, ellipses and wedges as points. */
#ifndef KOB_LAYER_H
#define KOB_LAYER_H

#include "kob/date.h"
#include "kob/shape.h"
#include "kob/types.h"

/* What a range or an envelope holds that nothing has entered yet. */
#define GX_EMPTY_MIN 9.999e35
#define GX_EMPTY_MAX (-9.999e35)

/* Shape types and features of a layer (eflags). GX_layerinfo_set_shape_types takes the first ones,
 * ..._TYPE_MASK, and no others: z, measures, annotation and CAD data have setters of their own. */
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
  WChar table[420]; /* may be qualified */
  WChar spatial_column[129];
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
 * The record of a layer, which owns its coordinate references. Create takes a reference to copy, or
 * null. Duplicate copies onto a live record. Free ignores null.
 */
GX_API int32_t GX_layerinfo_create(const GX_COORDREF* coordref, GX_LAYERINFO** layer);
GX_API int32_t GX_layerinfo_duplicate(const GX_LAYERINFO* src_layer, GX_LAYERINFO* tgt_layer);
GX_API void GX_layerinfo_free(GX_LAYERINFO* layer);

/* 1 or 0; 0 also for what is no live record. */
GX_API int32_t GX_layerinfo_is_3D(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_measured(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_has_anno(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_has_cad(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_has_autolocking(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_in_load_mode(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_has_spatial_index(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_has_mvltype(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_has_allownull(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_has_sparse_grids(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_storage_kobbinary(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_storage_wkb(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_storage_sql(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_storage_external(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_storage_lob(const GX_LAYERINFO* layer);
GX_API int32_t GX_layerinfo_is_storage_normalized(const GX_LAYERINFO* layer);

/* 1 or 0, nothing else. In a layer with heights (3D) a shape without any comes back with 0. */
GX_API int32_t GX_layerinfo_set_3D(GX_LAYERINFO* layer, int32_t is_3D);
GX_API int32_t GX_layerinfo_set_measured(GX_LAYERINFO* layer, int32_t is_measured);
GX_API int32_t GX_layerinfo_set_anno(GX_LAYERINFO* layer, int32_t has_anno);
GX_API int32_t GX_layerinfo_set_cad(GX_LAYERINFO* layer, int32_t has_CAD);
GX_API int32_t GX_layerinfo_set_load_mode(GX_LAYERINFO* layer, int32_t is_in_load_mode);
/* Kept for applications: the servers here take no locks by themselves, and NULL in any layer. */
GX_API int32_t GX_layerinfo_set_autolocking(GX_LAYERINFO* layer, int32_t autolocking_enabled);
GX_API int32_t GX_layerinfo_set_allownull(GX_LAYERINFO* layer, int32_t allownull);
GX_API int32_t GX_layerinfo_set_sparse_grids(GX_LAYERINFO* layer, int32_t sparse_grids);
GX_API int32_t GX_layerinfo_set_mvltype(GX_LAYERINFO* layer, int32_t mvltype);

GX_API int32_t GX_layerinfo_get_id(const GX_LAYERINFO* layer, int32_t* layer_id);
GX_API int32_t GX_layerinfo_get_envelope(const GX_LAYERINFO* layer, GX_ENVELOPE* envelope);
GX_API int32_t GX_layerinfo_get_grid_sizes(const GX_LAYERINFO* layer, double* grid_size,
                                           double* grid_size2, double* grid_size3);
GX_API int32_t GX_layerinfo_get_spatial_index(const GX_LAYERINFO* layer, int32_t* type, double* p1,
                                              double* p2, double* p3);
GX_API int32_t GX_layerinfo_get_shape_types(const GX_LAYERINFO* layer, int32_t* shape_types);
GX_API int32_t GX_layerinfo_get_storage_type(const GX_LAYERINFO* layer, int32_t* storage_type);
GX_API int32_t GX_layerinfo_get_mvltype(const GX_LAYERINFO* layer, uint8_t* mvltype);
GX_API int32_t GX_layerinfo_get_access(const GX_LAYERINFO* layer, int32_t* privileges);
GX_API int32_t GX_layerinfo_get_array_size(const GX_LAYERINFO* layer, int32_t* optimal_array_size,
                                           GX_TM* last_calculated_date);
GX_API int32_t GX_layerinfo_get_creation_date(const GX_LAYERINFO* layer, GX_TM* date);
GX_API int32_t GX_layerinfo_get_minimum_id(const GX_LAYERINFO* layer, uint32_t* minimum_id);
GX_API int32_t GX_layerinfo_get_minimum_id64(const GX_LAYERINFO* layer, uint64_t* minimum_id);
GX_API int32_t GX_layerinfo_get_Zrange(const GX_LAYERINFO* layer, double* zmin, double* zmax);
GX_API int32_t GX_layerinfo_get_Mrange(const GX_LAYERINFO* layer, double* mmin, double* mmax);
GX_API int32_t GX_layerinfo_get_coordref(const GX_LAYERINFO* layer, GX_COORDREF* coordref);
GX_API int32_t GX_layerinfo_get_secondary_coordref(const GX_LAYERINFO* layer,
                                                   GX_COORDREF* coordref);

/* A range whose end lies before its start empties the layer's. */
GX_API int32_t GX_layerinfo_set_Zrange(GX_LAYERINFO* layer, double zmin, double zmax);
GX_API int32_t GX_layerinfo_set_Mrange(GX_LAYERINFO* layer, double mmin, double mmax);
GX_API int32_t GX_layerinfo_set_envelope(GX_LAYERINFO* layer, const GX_ENVELOPE* envelope);
GX_API int32_t GX_layerinfo_set_grid_sizes(GX_LAYERINFO* layer, double grid_size, double grid_size2,
                                           double grid_size3);
/* type 1: a grid, with p1 to p3 as its sizes; 0: as the server chooses; -2: an R-tree. SQLite and
 * PostgreSQL keep these numbers, and give each layer the index that they have. */
GX_API int32_t GX_layerinfo_set_spatial_index(GX_LAYERINFO* layer, int32_t type, double p1,
                                              double p2, double p3);
GX_API int32_t GX_layerinfo_set_shape_types(GX_LAYERINFO* layer, int32_t shape_types);
/* 0x1000000 the engine's own binary form, 0x2000000 well-known binary, 0x4000000 an SQL type,
 * 0x8000000 the spatial type of the DBMS, 0x8000 its geography, 0x10000000 a large object. SQLite
 * and PostgreSQL keep all shapes in one way, the first and the fourth; a SQLite store only tells
 * what is set here. */
GX_API int32_t GX_layerinfo_set_storage_type(GX_LAYERINFO* layer, int32_t storage_type);
/* For servers that fetch rows in arrays. SQLite and PostgreSQL don't keep it. */
GX_API int32_t GX_layerinfo_set_array_size(GX_LAYERINFO* layer, int32_t optimal_array_size);
GX_API int32_t GX_layerinfo_set_minimum_id(GX_LAYERINFO* layer, uint32_t minimum_id);
GX_API int32_t GX_layerinfo_set_minimum_id64(GX_LAYERINFO* layer, uint64_t minimum_id);
GX_API int32_t GX_layerinfo_set_coordref(GX_LAYERINFO* layer, const GX_COORDREF* coordref);
/* The present reference stays as the secondary one. The handle is not used. */
GX_API int32_t GX_layerinfo_set_high_precision(GX_CONNECTION* handle, GX_LAYERINFO* layer,
                                               const GX_COORDREF* coordref);

/* Buffers: description 65, keyword 32, qualified table name 420, column 129. */
GX_API int32_t GX_layerinfo_get_descriptionW(const GX_LAYERINFO* layer, WChar* description);
GX_API int32_t GX_layerinfo_set_descriptionW(GX_LAYERINFO* layer, const WChar* description);
GX_API int32_t GX_layerinfo_get_creation_keywordW(const GX_LAYERINFO* layer, WChar* config_keyword);
GX_API int32_t GX_layerinfo_set_creation_keywordW(GX_LAYERINFO* layer, const WChar* config_keyword);
GX_API int32_t GX_layerinfo_get_spatial_columnW(const GX_LAYERINFO* layer, WChar* table,
                                                WChar* column);
GX_API int32_t GX_layerinfo_set_spatial_columnW(GX_LAYERINFO* layer, const WChar* table,
                                                const WChar* column);
GX_API int32_t GX_layerinfo_get_description(const GX_LAYERINFO* layer, char* description);
GX_API int32_t GX_layerinfo_set_description(GX_LAYERINFO* layer, const char* description);
GX_API int32_t GX_layerinfo_get_creation_keyword(const GX_LAYERINFO* layer, char* config_keyword);
GX_API int32_t GX_layerinfo_set_creation_keyword(GX_LAYERINFO* layer, const char* config_keyword);
GX_API int32_t GX_layerinfo_get_spatial_column(const GX_LAYERINFO* layer, char* table,
                                               char* column);
GX_API int32_t GX_layerinfo_set_spatial_column(GX_LAYERINFO* layer, const char* table,
                                               const char* column);

/*
 * Layers of a database. A column that the table lacks is added; one that is declared as numbers,
 * texts or dates is refused. A layer goes on to take the types of shapes that it has. Deleting it
 * deletes its column, truncating it its shapes. The record to fill has the tag of one; a null
 * column stands for the only one of the table. It tells how far the shapes reach, but not how high,
 * unless somebody has stored that: GX_layer_calculate_extent (extent.h) finds it out.
 *
 * `initialf` is how many rows the application expects and `avg_points` how many points in each
 * shape, by which some databases size their tables; 0 for both says nothing. A reference without a
 * coordinate system and without units of its own (GX_coordref_set_xy) keeps whole numbers
 * only: 7.45 becomes 7. In a store with many layers most of the time goes into the new column: one
 * that is in the table already ("CREATE TABLE places (..., shape geometry)") saves it.
 */
GX_API int32_t GX_layer_create(GX_CONNECTION* handle, const GX_LAYERINFO* layer_ptr,
                               int32_t initialf, int32_t avg_points);
/* What the record doesn't name stays as it is, as the coordinate system of one that was made
 * without any. Another system is refused while the layer has shapes. */
GX_API int32_t GX_layer_alter(GX_CONNECTION* handle, const GX_LAYERINFO* layer);
GX_API int32_t GX_layer_deleteW(GX_CONNECTION* handle, const WChar* table_name,
                                const WChar* column_name);
GX_API int32_t GX_layer_delete(GX_CONNECTION* handle, const char* table_name,
                               const char* column_name);
GX_API int32_t GX_layer_truncateW(GX_CONNECTION* handle, const WChar* table_name,
                                  const WChar* column_name);
GX_API int32_t GX_layer_truncate(GX_CONNECTION* handle, const char* table_name,
                                 const char* column_name);
/* In PostgreSQL also for a column of shapes that is no layer yet, with what it would be as one: its
 * GX_layerinfo_get_id is -1. Of one that takes any shapes the first rows tell that.
 *
 * No rows are read where that would run what somebody else has written, as for his views. Then the
 * envelope is what an index tells, or empty, and such a column may have no coordinate system:
 * GX_layer_calculate_extent and queries tell them. */
GX_API int32_t GX_layer_get_infoW(GX_CONNECTION* handle, const WChar* table_name,
                                  const WChar* column_name, GX_LAYERINFO* layer_ptr);
GX_API int32_t GX_layer_get_info(GX_CONNECTION* handle, const char* table_name,
                                 const char* column_name, GX_LAYERINFO* layer_ptr);

GX_API int32_t GX_layer_get_info_by_id(GX_CONNECTION* handle, int32_t layer_id,
                                       GX_LAYERINFO* layer_ptr);
/* All layers; null when there are none. The list is given back as a whole. */
GX_API int32_t GX_layer_get_info_list(GX_CONNECTION* handle, GX_LAYERINFO*** ft_list,
                                      int32_t* count);
GX_API void GX_layer_free_info_list(int32_t count, GX_LAYERINFO** ft_list);

/* Stores the shapes as the keyword's storage parameters say. */
GX_API int32_t GX_layer_migrate_storageW(GX_CONNECTION* handle, const WChar* table,
                                         const WChar* column, const WChar* config_keyword);
GX_API int32_t GX_layer_migrate_storage(GX_CONNECTION* handle, const char* table,
                                        const char* column, const char* config_keyword);

#endif
