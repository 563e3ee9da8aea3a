/*
 * Changes to the geometry of a shape, and its repair. A shape with CAD data is not edited:
 * GXE_SHAPE_HAS_CAD. After a failure it is as it was.
 */
#ifndef KOB_SHAPE_EDITING_H
#define KOB_SHAPE_EDITING_H

#include "kob/shape.h"

/* Parts are counted from 1. */
GX_API int32_t GX_shape_add_part(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_insert_part(const GX_SHAPE* src_shape, int32_t part_num,
                                    GX_SHAPE* tgt_shape);
/* The source's annotation comes with it. */
GX_API int32_t GX_shape_replace_part(const GX_SHAPE* src_shape, int32_t part_num,
                                     GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_delete_part(GX_SHAPE* shape, int32_t part_num);

/* Holes of an area; one is found by a point in it. */
GX_API int32_t GX_shape_add_island(GX_SHAPE* shape, const GX_KOBPOINT* pointlist, int32_t num_pts);
GX_API int32_t GX_shape_delete_island(GX_SHAPE* shape, const GX_POINT* pt);

/* Points are found by x and y. Where a line comes to a place twice, the measure tells which of its
 * vertices is meant, or else the height; without them it is the first one. A closed line stays
 * closed when one of its ends is moved. */
GX_API int32_t GX_shape_delete_point(GX_SHAPE* shape, const GX_KOBPOINT* pt);
GX_API int32_t GX_shape_move_point(GX_SHAPE* shape, const GX_KOBPOINT* from_pt,
                                   const GX_KOBPOINT* to_pt);

/* A path runs from its first over its middle to its last point, all of them vertices. */
GX_API int32_t GX_shape_delete_path(GX_SHAPE* shape, const GX_KOBPOINT* firstpt,
                                    const GX_KOBPOINT* midpt, const GX_KOBPOINT* lastpt);
GX_API int32_t GX_shape_change_path(GX_SHAPE* shape, const GX_KOBPOINT* firstpt,
                                    const GX_KOBPOINT* midpt, const GX_KOBPOINT* lastpt,
                                    const GX_KOBPOINT* pointlist, int32_t num_pts);
GX_API int32_t GX_shape_replace_path_with_arc(GX_SHAPE* shape, const GX_KOBPOINT* first_pt,
                                              const GX_KOBPOINT* mid_pt, const GX_KOBPOINT* last_pt,
                                              double radius, int32_t arc_segs);
/* Adds points to a line beyond the end that lies at `endpoint`. */
GX_API int32_t GX_shape_extend_line(GX_SHAPE* shape, const GX_KOBPOINT* endpoint,
                                    const GX_KOBPOINT* pointlist, int32_t num_pts);
GX_API int32_t GX_shape_make_nil(GX_SHAPE* shape);

/* Another reference for the same system units: nothing is projected. */
GX_API int32_t GX_shape_set_coordref(GX_SHAPE* shape, const GX_COORDREF* coord_ref);

/* The rule that a shape breaks, or 0. Rings that only run the wrong way are told by the flag. */
GX_API int32_t GX_shape_test(const GX_SHAPE* shape, int32_t* needs_reordering);
GX_API int32_t GX_shape_repair(GX_SHAPE* shape, int32_t* no_change);

#endif
