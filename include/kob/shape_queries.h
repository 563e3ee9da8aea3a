/*
 * What a shape is and what it measures. Parts and subparts (the rings of an area) are counted from
 * 1; part 0 is the whole shape. A null shape gives GXE_BAD_SHAPE.
 */
#ifndef KOB_SHAPE_QUERIES_H
#define KOB_SHAPE_QUERIES_H

#include "kob/shape.h"

GX_API int32_t GX_shape_get_type(const GX_SHAPE* shape, int32_t* shape_type); /* GX_AREA ... */
GX_API int32_t GX_shape_get_num_parts(const GX_SHAPE* shape, int32_t* num_parts,
                                      int32_t* num_subparts);
GX_API int32_t GX_shape_get_num_points(const GX_SHAPE* shape, int32_t part_num, int32_t subpart_num,
                                       int32_t* num_pts);
GX_API int32_t GX_shape_get_num_subparts(const GX_SHAPE* shape, int32_t part_num,
                                         int32_t* num_subparts);

/*
 * Points, in the unit of the shape's reference. The caller's arrays have the sizes that the
 * functions above tell; all but that of the points may be null. Offsets are indexes of first
 * points. The rotation is the direction in which the rings of areas run.
 */
enum { GX_DEFAULT_ROTATION = 0, GX_LEFT_HAND_ROTATION = 1, GX_RIGHT_HAND_ROTATION = 2 };
GX_API int32_t GX_shape_get_points(const GX_SHAPE* shape, int32_t part_num, int32_t rotation,
                                   int32_t* subpart_offsets, GX_POINT* point_array, double* z,
                                   double* measure);
GX_API int32_t GX_shape_get_all_points(const GX_SHAPE* shape, int32_t rotation,
                                       int32_t* part_offsets, int32_t* subpart_offsets,
                                       GX_POINT* point_array, double* z, double* measure);

/*
 * Measures. The forms with a unit's name ("meters", "feet", "miles" ...) measure on the earth when
 * the shape's system is geographic; edges are straight in degrees there, too. The length in 3D
 * takes heights in the unit of x and y: bring a track in degrees into metres before, by
 * GX_shape_change_coordref. An empty shape has no extent: GXE_INVALID_SHAPE.
 */
GX_API int32_t GX_shape_get_extent(const GX_SHAPE* shape, int32_t part_num, GX_ENVELOPE* extent);
GX_API int32_t GX_shape_get_area(const GX_SHAPE* shape, int32_t part_num, double* area);
GX_API int32_t GX_shape_get_area_in_units(const GX_SHAPE* shape, const char* unit_name,
                                          double* area);
GX_API int32_t GX_shape_get_length(const GX_SHAPE* shape, int32_t part_num, double* length);
GX_API int32_t GX_shape_get_length_in_units(const GX_SHAPE* shape, const char* unit_name,
                                            double* length);
GX_API int32_t GX_shape_get_3D_length(const GX_SHAPE* shape, int32_t part_num, double* length);
GX_API int32_t GX_shape_get_Zrange(const GX_SHAPE* shape, int32_t part_num, double* zmin,
                                   double* zmax);
GX_API int32_t GX_shape_get_Mrange(const GX_SHAPE* shape, int32_t part_num, double* mmin,
                                   double* mmax);
/* The distance is 0 for shapes that meet. `inside_test` 0 measures to an area's edge from within
 * it. */
GX_API int32_t GX_shape_calculate_distance(const GX_SHAPE* primary_shape,
                                           const GX_SHAPE* secondary_shape, double* distance,
                                           int32_t inside_test);
GX_API int32_t GX_shape_calculate_distance_in_units(const GX_SHAPE* primary_shape,
                                                    const GX_SHAPE* secondary_shape,
                                                    const char* unit_name, double* distance,
                                                    int32_t inside_test);
/* A point for a label: inside an area, on a line. */
GX_API int32_t GX_shape_generate_label_point(const GX_SHAPE* shape, GX_POINT* pt);

/* Copies the shape's reference into one of the caller's. */
GX_API int32_t GX_shape_get_coordref(const GX_SHAPE* shape, GX_COORDREF* coord_ref);

/* What a curve was made with. The type of a wedge is GX_PARAMETRIC_WEDGE. */
enum {
  eTqParametricShapeTypeNone = GX_PARAMETRIC_NONE,
  eTqParametricShapeTypeCircle = GX_PARAMETRIC_CIRCLE,
  eTqParametricShapeTypeEllipse = GX_PARAMETRIC_ELLIPSE
};
GX_API int32_t GX_shape_get_parametric_type(const GX_SHAPE* shape, int32_t* parametric_type);
GX_API int32_t GX_shape_get_circle(const GX_SHAPE* shape, GX_KOBPOINT* center, double* radius,
                                   int32_t* num_pts, int32_t* has_z, int32_t* has_m);
GX_API int32_t GX_shape_get_ellipse(const GX_SHAPE* shape, GX_KOBPOINT* center, double* angle,
                                    double* semi_major_axis, double* semi_minor_axis,
                                    int32_t* num_pts, int32_t* has_z, int32_t* has_m);
GX_API int32_t GX_shape_get_wedge(const GX_SHAPE* shape, GX_KOBPOINT* circle_center,
                                  double* start_angle, double* end_angle, double* outer_radius,
                                  double* inner_radius, int32_t* num_pts, int32_t* has_z,
                                  int32_t* has_m);

/* 1 or 0; 0 for a null shape. */
GX_API int32_t GX_shape_is_3D(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_measured(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_nil(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_parametric(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_point(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_line(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_simple_line(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_polygon(const GX_SHAPE* shape);
GX_API int32_t GX_shape_is_multipart(const GX_SHAPE* shape);

#endif
