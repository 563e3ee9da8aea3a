// How a layer describes its spatial index: by three doubles, the grid sizes. A positive first one
// is a grid of up to three levels. Otherwise its whole part names another kind, and the other two
// hold what that kind needs.
//
//   type                       first   second        third
//   1   grid                   size    size or 0     size or 0
//   0   chosen by the DBMS     0       -             -
//   -1  none                   -1      -             -
//   -2  R-tree                 -2      -             -
//   -3  fixed                  -3      level         -
//   -4  hybrid                 -4      level         number of tiles
//   -6  of SQL Server          -6      -             -
//   -7  (only read)            -7      -             -
#ifndef KOB_BASE_SYSTEM_SPATIAL_INDEX_H_
#define KOB_BASE_SYSTEM_SPATIAL_INDEX_H_

#include "kob/coordref.h"
#include "kob/layer.h"
#include "kob/types.h"

enum {
  GX_SPIDX_GRID = 1,
  GX_SPIDX_AUTOMATIC = 0,
  GX_SPIDX_NONE = -1,
  GX_SPIDX_RTREE = -2,
  GX_SPIDX_FIXED = -3,
  GX_SPIDX_HYBRID = -4,
  GX_SPIDX_INVALID = -5,
  GX_SPIDX_MSSQL = -6
};

GX_API int32_t GXS_spatial_index_array_get_type(int32_t* type, double g1);
GX_API int32_t GXS_spatial_index_array_to_params(double g1, double g2, double g3, int32_t* type,
                                                 double* parameter1, double* parameter2,
                                                 double* parameter3);
GX_API int32_t GXS_spatial_index_params_to_array(int32_t type, double parameter1, double parameter2,
                                                 double parameter3, double* g1, double* g2,
                                                 double* g3);
GX_API int32_t GXS_layerinfo_get_spatial_index_type(const GX_LAYERINFO* layer, int32_t* type);
GX_API int32_t GXS_layerinfo_get_spatial_index(const GX_LAYERINFO* layer, int32_t* type,
                                               double* parameter1, double* parameter2,
                                               double* parameter3, int32_t verify);
// One grid level that cuts the layer's extent into so many divisions, but no cell smaller than the
// minimum, which is given in system units.
GX_API int32_t GXS_layerinfo_calculate_grid_sizes(GX_LAYERINFO* layer, int32_t minimum,
                                                  int32_t divisions);

// Grid sizes in coordinate units: at least 256 system units each, and each level at least three
// times the one before. GXE_INVALID_GRID_SIZE for others. The second form takes the number of bits
// that coordinates have.
GX_API int32_t GXS_verify_grid_sizes(const GX_COORDREF* coordref, double g1, double g2, double g3);
GX_API int32_t GXS_verify_grid_sizes_nbits(const GX_COORDREF* coordref, double g1, double g2,
                                           double g3, int32_t bits);
GX_API int32_t GXS_verify_spatial_index_parameters(int32_t type, double parameter1,
                                                   double parameter2, double parameter3,
                                                   const GX_COORDREF* coordref);

// Origins, units and tolerances that suit a coordinate system: 0.1 mm or a billionth of a degree.
// Flags of what shapes will hold besides x and y, and whether with a resolution of 0.0001 for
// 0.001.
enum { GXS_DEFAULTS_FINE = 0x80, GXS_DEFAULTS_Z = 0x10000, GXS_DEFAULTS_M = 0x80000 };
GX_API int32_t GXS_coordref_get_default_offsets_units(int32_t code, uint32_t flags,
                                                      GX_COORDREF* coordref);
GX_API int32_t GXS_coordref_get_default_offsets_units_using_cs(const KU_COORDSYS* coordsys,
                                                               uint32_t flags,
                                                               GX_COORDREF* coordref);

#endif  // KOB_BASE_SYSTEM_SPATIAL_INDEX_H_
