/*
 * New geometry for an existing shape. It keeps its coordinate reference, in whose unit the points
 * are, and loses annotation and CAD data. After a failure all three are as they were.
 */
#ifndef KOB_SHAPE_CONSTRUCTORS_H
#define KOB_SHAPE_CONSTRUCTORS_H

#include "kob/shape.h"

/*
 * What is wrong with a refused shape, and what helps:
 *
 *   GXE_COORDINATE_OUT_OF_RANGE  The reference can't hold a value. GX_coordref_get_xy_envelope
 *                                tells its range, GX_coordref_set_xy_by_envelope changes it.
 *   GXE_TOO_FEW_POINTS           A line at one place, or an area of less than three corners. What
 *                                goes straight down is a line: z makes its points two places.
 *   GXE_POLYGON_NOT_CLOSED       A ring does not end on its first point.
 *   GXE_SHELL_HAS_NO_AREA        A ring in one line, or one of which rounding leaves nothing.
 *   GXE_SELF_INTERSECTING        A boundary touches or crosses itself; see below.
 *   GXE_RINGS_OVERLAP            Holes of one part cross, or cut it in two.
 *   GXE_SHELL_MISSES_HOLES       A hole lies outside of the shell that comes before it.
 *   GXE_PARTS_OVERLAP            Parts of one area cross. Made as shapes of their own they can
 *                                be joined by GX_shape_union.
 *
 * When a layer refuses a shape, the error record of the connection tells the place or the value.
 */

/*
 * `z` and `measure` hold a value for each point, or are null. `part_offsets` holds the index of
 * each part's first point; null stands for one part. An area's part is its shell, closed on its
 * first point, and after it the holes.
 *
 * Areas must be valid; what rounding to system units does to them is mended. An outline that
 * crosses itself (GXE_SELF_INTERSECTING) becomes areas when its rings are made a line each, from
 * "POLYGON ((...), (...))" the text "MULTILINESTRING ((...), (...))", and joined:
 *
 *   GX_shape_build(lines, GX_Build_Polygons_From_All_Rings, 1, 0, area);    // shape_relations.h
 */
GX_API int32_t GX_shape_generate_point(int32_t num_pts, const GX_POINT* point_array,
                                       const double* z, const double* measure, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_line(int32_t num_pts, int32_t num_parts,
                                      const int32_t* part_offsets, const GX_POINT* point_array,
                                      const double* z, const double* measure, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_simple_line(int32_t num_pts, int32_t num_parts,
                                             const int32_t* part_offsets,
                                             const GX_POINT* point_array, const double* z,
                                             const double* measure, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_polygon(int32_t num_pts, int32_t num_parts,
                                         const int32_t* part_offsets, const GX_POINT* point_array,
                                         const double* z, const double* measure,
                                         GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_rectangle(const GX_ENVELOPE* rect, GX_SHAPE* tgt_shape);

/*
 * Curves, which keep their parameters; `num_pts` points stand for them where points are needed.
 * Angles are in degrees, counter-clockwise from east. The forms with ZM take z and measure from the
 * centre.
 */
GX_API int32_t GX_shape_generate_circle(const GX_POINT* center, double radius, int32_t num_pts,
                                        GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_circleZM(const GX_KOBPOINT* center, double radius, int32_t num_pts,
                                          int32_t has_z, int32_t has_m, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_ellipse(const GX_POINT* center, double semi_major_axis,
                                         double semi_minor_axis, double angle, int32_t num_pts,
                                         GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_ellipseZM(const GX_KOBPOINT* center, double semi_major_axis,
                                           double semi_minor_axis, double angle, int32_t num_pts,
                                           int32_t has_z, int32_t has_m, GX_SHAPE* tgt_shape);
/* From the start counter-clockwise to the end, between two radii. */
GX_API int32_t GX_shape_generate_wedge(const GX_POINT* circle_center, double start_angle,
                                       double end_angle, double outer_radius, double inner_radius,
                                       int32_t num_pts, GX_SHAPE* tgt_shape);
GX_API int32_t GX_shape_generate_wedgeZM(const GX_KOBPOINT* circle_center, double start_angle,
                                         double end_angle, double outer_radius, double inner_radius,
                                         int32_t num_pts, int32_t has_z, int32_t has_m,
                                         GX_SHAPE* tgt_shape);

/*
 * From well-known binary, from the library's own binary form, and from well-known text.
 *
 * The two binary forms are read as far as their own numbers say. So bytes of strangers are checked
 * first. The library's own form has at least 20 bytes, and its length in bytes 4 to 7, the lowest
 * first. Well-known binary carries none: whoever checks it walks through its counts. Types are 1 to
 * 6, with z 1000 more, with measures 2000, with both 3000; or bit 0x80000000 tells of z, 0x40000000
 * of measures, and 0x20000000 of 4 bytes with an srid behind the type. All others are refused.
 *
 * Known texts are POINT, LINESTRING, POLYGON and their MULTI..., with Z, M or ZM, and EMPTY. All
 * else is GXE_SHAPE_TEXT_SYNTAX: collections, curves such as CIRCULARSTRING, and an "SRID=...;" in
 * front.
 */
GX_API int32_t GX_shape_generate_from_WKB(const uint8_t* WKB_type, GX_SHAPE* shape);
GX_API int32_t GX_shape_generate_from_binary(const uint8_t* binary_type, int32_t try_clean,
                                             GX_SHAPE* shape);
GX_API int32_t GX_shape_generate_from_textW(const WChar* text_shape, GX_SHAPE* shape);
GX_API int32_t GX_shape_generate_from_text(const char* text_shape, GX_SHAPE* shape);
/* One part of another shape, counted from 1. */
GX_API int32_t GX_shape_generate_from_part(const GX_SHAPE* src_shape, int32_t part_num,
                                           GX_SHAPE* tgt_shape);

#endif
