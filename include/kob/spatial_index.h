/* Spatial indexes. */
#ifndef KOB_SPATIAL_INDEX_H
#define KOB_SPATIAL_INDEX_H

#include "kob/shape.h"
#include "kob/types.h"

/* Describes one spatial index as a record of fixed size: its name, extent, grid settings, height
   and measure ranges, and a coordinate reference held by pointer. */
typedef struct GX_SPATIAL_INDEXINFO {
  char tag[4]; /* "SpA" */
  WChar index_name[306];
  GX_ENVELOPE envelope;
  int32_t SS_grids[4];
  int32_t SS_cells_per_object;
  int32_t spatial_index_flags;
  int32_t eflags;
  GX_COORDREF* coordref;
  double min_z, min_m, max_z, max_m;
  double grid_sizes[3];
  WChar config_keyword[32];
} GX_SPATIAL_INDEXINFO;
/* The 808 bytes assume two-byte WChar and eight-byte pointers, and include four padding bytes that
   align coordref after eflags. */
GX_RECORD_SIZE(GX_SPATIAL_INDEXINFO, 808);

#endif
