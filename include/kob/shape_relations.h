/*
 * How two shapes lie to each other, and new shapes made from others. Both are found in the plan:
 * there a line that goes straight down, as a shaft does, is a point.
 *
 * What is made from one shape takes a copy of its annotation, what is made from two has none;
 * neither has CAD data. After a failure the target keeps what it had. Source and target may be the
 * same.
 */
#ifndef KOB_SHAPE_RELATIONS_H
#define KOB_SHAPE_RELATIONS_H

#include "kob/shape.h"

/* 1 or 0; 0 when a shape is null, but two null shapes are equal. Also 0 for shapes of different
 * references, which can't be compared: GX_shape_relation tells that by its status. */
GX_API int32_t GX_shape_is_containing(const GX_SHAPE* primary_shape,
                                      const GX_SHAPE* secondary_shape);
GX_API int32_t GX_shape_is_crossing(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape);
GX_API int32_t GX_shape_is_disjoint(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape);
GX_API int32_t GX_shape_is_equal(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape);
GX_API int32_t GX_shape_is_overlapping(const GX_SHAPE* primary_shape,
                                       const GX_SHAPE* secondary_shape);
GX_API int32_t GX_shape_is_touching(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape);
GX_API int32_t GX_shape_is_within(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape);

/*
 * All relations in one mask: 0x1 disjoint, 0x2 touches, 0x4 crosses, 0x8 overlaps, 0x10 contains,
 * 0x20 within, 0x40 equal. The second form also gives the dimensions of the intersections, for
 * which relation texts can be tested then.
 */
GX_API int32_t GX_shape_find_relation(const GX_SHAPE* primary_shape,
                                      const GX_SHAPE* secondary_shape, int32_t* mask);
GX_API int32_t GX_shape_find_CBM_relation(const GX_SHAPE* primary_shape,
                                          const GX_SHAPE* secondary_shape, GX_CBM_INFO* info);

/*
 * Relation texts: patterns of nine characters, T, F, *, 0, 1 or 2, for the dimensions row by row:
 * those of the primary shape's interior with the interior, boundary and exterior of the secondary
 * one, then of its boundary, and of its exterior. "T*F**F***" says that the primary shape lies
 * within the secondary one. Patterns are joined by AND, OR and NOT and grouped by brackets:
 * "T*F**F*** OR NOT FF*FF****". GXE_RELATION_SYNTAX for any other text.
 */
GX_API int32_t GX_shape_evaluate_CBMW(const GX_CBM_INFO* info, const WChar* scltext,
                                      int32_t* testresult);
GX_API int32_t GX_shape_evaluate_CBM(const GX_CBM_INFO* info, const char* scltext,
                                     int32_t* testresult);
GX_API int32_t GX_shape_relationW(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                                  int32_t strict_2d, const WChar* scltext, int32_t* testresult);
GX_API int32_t GX_shape_relation(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                                 int32_t strict_2d, const char* scltext, int32_t* testresult);

/*
 * From two shapes. A result has each place once: of a road that turns and runs back over itself one
 * pass is left, with its length and its measures, wherever the other shape lies. Where both count,
 * take the passes apart before (GX_shape_find_between), and work with each. The same holds for
 * GX_shape_clip, unless the whole shape lies in the window.
 *
 * Heights and measures are those of the first shape that has some and runs there. So a gap in the
 * measures of a road stays one where the road follows a border.
 *
 * What of a line goes straight down lies within an area, or outside of it, as a whole. Two lines
 * share it where both go down.
 */
GX_API int32_t GX_shape_difference(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                                   GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_symmetrical_difference(const GX_SHAPE* primary_shape,
                                               const GX_SHAPE* secondary_shape,
                                               GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_union(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                              GX_SHAPE* result_shape);
/*
 * Arrays of results are null when there is none, and given back with GX_shape_free_array. Where a
 * line or border is cut, its new ends have the heights and measures of their place on it.
 */
GX_API int32_t GX_shape_intersect(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                                  int32_t* num_shapes, GX_SHAPE*** new_shapes);
/*
 * What both share, and what each has alone. An area is divided by a line so: close the line around
 * one side, outside of the area, and make a second area of it. What both share is the one part,
 * `primary_remainder` the other. An overlay with the line itself leaves the area whole.
 */
GX_API int32_t GX_shape_overlay(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                                int32_t* num_common_shapes, GX_SHAPE* primary_remainder,
                                GX_SHAPE*** common_shapes, GX_SHAPE* secondary_remainder);

/* From one shape. */
GX_API int32_t GX_shape_clip(const GX_SHAPE* src_shape, const GX_ENVELOPE* window,
                             GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_as_line(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_as_point(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_as_polygon(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_as_simple_line(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape);
enum {
  GX_Build_Polygons_From_All_Rings = 0,
  GX_Build_CounterClockwise_Polygons = 1,
  GX_Build_Polygons_From_CounterClockwise_Rings = 2,
  GX_Build_Polygons_From_Clockwise_Rings = 3,
  GX_Build_SimpleLines = 4
};
/*
 * Areas or simple lines from all lines of a shape. `dissolve` joins areas that share a border, and
 * simple lines that meet end to end. From all rings: a closed line within another is a hole in it,
 * however often they touch, one in the hole an area again, and so on. `match_mask` keeps simple
 * lines apart whose ends meet in x and y only: 1 where their z differs, 2 where their measures do;
 * 0 joins them.
 */
GX_API int32_t GX_shape_build(const GX_SHAPE* src_shape, int32_t mode, int32_t dissolve,
                              int32_t match_mask, GX_SHAPE* tgt_shape);
/*
 * Drops points that lie nearer than this to the one before, but none where a line goes straight
 * down. Neighbours that are thinned one by one no longer fit together: thin their borders once, as
 * lines, and build the areas of these.
 */
GX_API int32_t GX_shape_filter_coordinates(const GX_SHAPE* src_shape, double distance,
                                           GX_SHAPE* tgt_shape);
/* GXE_TOO_MANY_POINTS when more than `max_pts` are needed. */
GX_API int32_t GX_shape_generate_buffer(const GX_SHAPE* src_shape, double distance, int32_t max_pts,
                                        GX_SHAPE* tgt_shape);
/*
 * In degrees the distance is that on the earth, around shapes of any size. `num_segments` are those
 * of a circle, 64 for 0: edges lie as near to the true border as theirs, or within a centimetre.
 */
GX_API int32_t GX_shape_generate_buffer_using_units(const GX_SHAPE* src_shape,
                                                    const char* unit_name, double distance,
                                                    int32_t num_segments, int32_t max_pts,
                                                    GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_convex_hull(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape);

/*
 * Fits a shape to another coordinate reference. `geog_tran` leads from one geographic system to the
 * other; null leaves the choice open. Only corners are projected, and edges stay straight: give
 * long ones points in between before, some kilometres apart. Text height and offsets of an
 * annotation are made the same size on the earth. CAD data can't be projected: GXE_SHAPE_HAS_CAD.
 * Valid areas stay valid: where coarser units let a border touch itself, an area may get other
 * points or parts; one that would become another area is refused. Beyond the 180th meridian
 * longitudes go on, as do web maps; where others end on two sides, as Mollweide's and Robinson's, a
 * shape is cut, and has parts on both. What leads to a pole, as Antarctica does, ends on a web map
 * where the reference does. The target stays as it was when nothing is left of an area
 * (GXE_SHELL_HAS_NO_AREA) or a line (GXE_TOO_FEW_POINTS); such a leader line is dropped.
 * GXE_PROJECTION_FAILED also when PROJ can't open its database or grids, since another way would
 * lead some metres or hundreds of them beside the place; as soon as it can, all goes well again.
 */
GX_API int32_t GX_shape_change_coordref(const GX_SHAPE* src_shape, const GX_COORDREF* coord_ref,
                                        const KU_GEOGTRAN* geog_tran, GX_SHAPE* tgt_shape);

/* Routes: lines whose measures tell how far along one is. GXE_NO_DATA_MEASURES when a point has
 * none: cut a road at its gaps before, and ask for each part. */
GX_API int32_t GX_shape_interpolate_by_measures(const GX_SHAPE* src_shape, double delta,
                                                GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_find_along(const GX_SHAPE* shape, double measure, int32_t* num_shapes,
                                   GX_SHAPE*** new_shapes);
GX_API int32_t GX_shape_find_between(const GX_SHAPE* shape, double from_measure, double to_measure,
                                     int32_t* num_shapes, GX_SHAPE*** new_shapes);

/* Grows a search window to whole cells of a grid: bin_type is GX_BIN_GEOHASH or its like. */
GX_API int32_t GX_shape_extend_to_bin(const GX_SHAPE* filter_envelope, int32_t bin_type,
                                      int32_t level_of_detail, GX_SHAPE* out_envelope);

#endif
