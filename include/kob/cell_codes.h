/*
 * Codes of cells: the earth cut into geohash cells, into squares (zidariroz) or into the triangles
 * that make up hexagons. The first characters of a code name the larger cell around it.
 *
 * The precision is the number of levels. What squares and triangles measure follows from the
 * coordinate reference: GX_coordref_calc_geoshape_info.
 */
#ifndef KOB_CELL_CODES_H
#define KOB_CELL_CODES_H

#include "kob/shape.h"

/* Buffers for codes, terminators included. A longer code is refused with GXE_INVALID_PARAMETER. */
enum {
  GX_GEOHASH_SIZE = 40,
  GX_CELL_CODE_SIZE = 56,
  GX_HEX_CODE_SIZE = 64,
  GX_TRIANGLE_LIST_SIZE = 360
};

/*
 * The cell in which the centre of a shape lies. A geohash is made from WGS 84: for a shape in
 * another system bring the transformation and its direction (1 towards WGS 84, 0 when the
 * transformation leads away from it). Without one GXE_INCOMPATIBLE_COORDREFS tells that it is
 * needed.
 */
GX_API int32_t GX_shape_center_to_geohash(const GX_SHAPE* shape, int16_t precision,
                                          const KU_GEOGTRAN* geog_tran_WGS84, int32_t gt_direction,
                                          char* geohash);
GX_API int32_t GX_shape_center_to_zidariroz(const GX_SHAPE* shape, const TqGeoShapeInfo* gs_info,
                                            int16_t precision, char* zidariroz);
GX_API int32_t GX_shape_center_to_triangle(const GX_SHAPE* shape, const TqGeoShapeInfo* gs_info,
                                           int16_t precision, int16_t orientation, char* triangle);

/* The cell as an area; with bit 1 of the options its centre as a point. */
GX_API int32_t GX_shape_from_geohash(const WChar* geohash, int16_t precision, int32_t option_mask,
                                     GX_SHAPE* shape);
GX_API int32_t GX_shape_from_zidariroz(const WChar* zidariroz, const TqGeoShapeInfo* gsInfo,
                                       int16_t precision, int32_t option_mask, GX_SHAPE* shape);

GX_API int32_t GX_zidariroz_get_envelope(const WChar* zidariroz, const TqGeoShapeInfo* gs_info,
                                         int16_t precision, GX_ENVELOPE* p_ext);
GX_API int32_t GX_triangle_get_envelope(const WChar* triangle, const TqGeoShapeInfo* gs_info,
                                        const GX_COORDREF* coord_ref, int16_t precision,
                                        int16_t orientation, GX_ENVELOPE* p_ext);

/* The triangles of a hexagon, as one text. */
GX_API int32_t GX_lod_triangles_from_hex(const WChar* hex_bin, const TqGeoShapeInfo* gs_info,
                                         int16_t precision, int32_t orientation,
                                         WChar* triangle_bins);

#endif
