// What shapes are and measure.
#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_queries.h"

using namespace kob;

namespace {

int32_t checked(int32_t rotation) {
  return rotation >= GX_DEFAULT_ROTATION && rotation <= GX_RIGHT_HAND_ROTATION
             ? rotation
             : int32_t{GX_DEFAULT_ROTATION};
}

int32_t get_points(const GX_SHAPE* shape, int32_t part, int32_t rotation, int32_t* subpart_offsets,
                   GX_POINT* points, double* z, double* m) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!points) return GXE_NULL_POINTER;
  return ask(shape, TqShapeGetPoints, part, checked(rotation), subpart_offsets, points, z, m);
}

}  // namespace

int32_t GX_shape_get_type(const GX_SHAPE* shape, int32_t* shape_type) {
  return TRACED(ask(shape, TqShapeGetType, shape_type), IN(shape), ADR(shape_type),
                OUT(shape_type));
}

int32_t GX_shape_get_num_parts(const GX_SHAPE* shape, int32_t* num_parts, int32_t* num_subparts) {
  return TRACED(ask(shape, TqShapeGetNumParts, num_parts, num_subparts), IN(shape), ADR(num_parts),
                ADR(num_subparts), OUT(num_parts), OUT(num_subparts));
}

int32_t GX_shape_get_num_points(const GX_SHAPE* shape, int32_t part_num, int32_t subpart_num,
                                int32_t* num_pts) {
  return TRACED(ask(shape, TqShapeGetNumPoints, part_num, subpart_num, num_pts), IN(shape),
                IN(part_num), IN(subpart_num), ADR(num_pts), OUT(num_pts));
}

int32_t GX_shape_get_num_subparts(const GX_SHAPE* shape, int32_t part_num, int32_t* num_subparts) {
  return TRACED(ask(shape, TqShapeGetNumSubParts, part_num, num_subparts), IN(shape), IN(part_num),
                ADR(num_subparts), OUT(num_subparts));
}

int32_t GX_shape_get_points(const GX_SHAPE* shape, int32_t part_num, int32_t rotation,
                            int32_t* subpart_offsets, GX_POINT* point_array, double* z,
                            double* measure) {
  return TRACED(get_points(shape, part_num, rotation, subpart_offsets, point_array, z, measure),
                IN(shape), IN(part_num), IN_AS(rotation_type, rotation), ADR(subpart_offsets),
                ADR(point_array), ADR(z), ADR(measure), OUT_ADR(subpart_offsets),
                OUT_ADR(point_array), OUT_ADR(z), OUT_ADR(measure));
}

int32_t GX_shape_get_all_points(const GX_SHAPE* shape, int32_t rotation, int32_t* part_offsets,
                                int32_t* subpart_offsets, GX_POINT* point_array, double* z,
                                double* measure) {
  return TRACED(ask(shape, TqShapeGetAllPoints, checked(rotation), part_offsets, subpart_offsets,
                    point_array, z, measure),
                IN(shape), IN_AS(rotation_type, rotation), ADR(part_offsets), ADR(subpart_offsets),
                ADR(point_array), ADR(z), ADR(measure), OUT_ADR(part_offsets),
                OUT_ADR(subpart_offsets), OUT_ADR(point_array), OUT_ADR(z), OUT_ADR(measure));
}

int32_t GX_shape_get_extent(const GX_SHAPE* shape, int32_t part_num, GX_ENVELOPE* extent) {
  return TRACED(ask(shape, TqShapeGetExtent, part_num, extent), IN(shape), IN(part_num),
                ADR(extent), OUT(extent));
}

int32_t GX_shape_get_area(const GX_SHAPE* shape, int32_t part_num, double* area) {
  return TRACED(ask(shape, TqShapeGetArea, part_num, area), IN(shape), IN(part_num), ADR(area),
                OUT(area));
}

int32_t GX_shape_get_area_in_units(const GX_SHAPE* shape, const char* unit_name, double* area) {
  return TRACED(ask(shape, TqShapeGetAreaLU, unit_name, area), IN(shape), IN(unit_name), ADR(area),
                OUT(area));
}

int32_t GX_shape_get_length(const GX_SHAPE* shape, int32_t part_num, double* length) {
  return TRACED(ask(shape, TqShapeGetLength, part_num, length), IN(shape), IN(part_num),
                ADR(length), OUT(length));
}

int32_t GX_shape_get_length_in_units(const GX_SHAPE* shape, const char* unit_name, double* length) {
  return TRACED(ask(shape, TqShapeGetLengthLU, unit_name, length), IN(shape), IN(unit_name),
                ADR(length), OUT(length));
}

int32_t GX_shape_get_3D_length(const GX_SHAPE* shape, int32_t part_num, double* length) {
  return TRACED(ask(shape, TqShapeGet3DLength, part_num, length), IN(shape), IN(part_num),
                ADR(length), OUT(length));
}

int32_t GX_shape_get_Zrange(const GX_SHAPE* shape, int32_t part_num, double* zmin, double* zmax) {
  return TRACED(ask(shape, TqShapeGetZRange, part_num, zmin, zmax), IN(shape), IN(part_num),
                ADR(zmin), ADR(zmax), OUT(zmin), OUT(zmax));
}

int32_t GX_shape_get_Mrange(const GX_SHAPE* shape, int32_t part_num, double* mmin, double* mmax) {
  return TRACED(ask(shape, TqShapeGetMRange, part_num, mmin, mmax), IN(shape), IN(part_num),
                ADR(mmin), ADR(mmax), OUT(mmin), OUT(mmax));
}

int32_t GX_shape_calculate_distance(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                                    double* distance, int32_t inside_test) {
  return TRACED(
      ask_both(primary_shape, secondary_shape, TqShapeCalculateDistance, distance, inside_test),
      IN(primary_shape), IN(secondary_shape), ADR(distance), IN_AS(bool, inside_test),
      OUT(distance));
}

int32_t GX_shape_calculate_distance_in_units(const GX_SHAPE* primary_shape,
                                             const GX_SHAPE* secondary_shape, const char* unit_name,
                                             double* distance, int32_t inside_test) {
  return TRACED(ask_both(primary_shape, secondary_shape, TqShapeCalculateDistanceLU, unit_name,
                         distance, inside_test),
                IN(primary_shape), IN(secondary_shape), IN(unit_name), ADR(distance),
                IN_AS(bool, inside_test), OUT(distance));
}

int32_t GX_shape_generate_label_point(const GX_SHAPE* shape, GX_POINT* pt) {
  return TRACED(ask(shape, TqShapeGenerateLabelPoint, pt), IN(shape), ADR(pt), OUT(pt));
}

int32_t GX_shape_get_coordref(const GX_SHAPE* shape, GX_COORDREF* coord_ref) {
  return TRACED(ask(shape, TqShapeGetCoordRef, coord_ref), IN(shape), ADR(coord_ref),
                OUT(coord_ref));
}

int32_t GX_shape_get_parametric_type(const GX_SHAPE* shape, int32_t* parametric_type) {
  return TRACED(ask(shape, TqShapeGetParametricType, parametric_type), IN(shape),
                ADR(parametric_type), OUT_AS(parametric_type, parametric_type));
}

int32_t GX_shape_get_circle(const GX_SHAPE* shape, GX_KOBPOINT* center, double* radius,
                            int32_t* num_pts, int32_t* has_z, int32_t* has_m) {
  return TRACED(ask(shape, TqShapeGetCircle, center, radius, num_pts, has_z, has_m), IN(shape),
                ADR(center), ADR(radius), ADR(num_pts), ADR(has_z), ADR(has_m), OUT(center),
                OUT(radius), OUT(num_pts), OUT_AS(bool, has_z), OUT_AS(bool, has_m));
}

int32_t GX_shape_get_ellipse(const GX_SHAPE* shape, GX_KOBPOINT* center, double* angle,
                             double* semi_major_axis, double* semi_minor_axis, int32_t* num_pts,
                             int32_t* has_z, int32_t* has_m) {
  return TRACED(ask(shape, TqShapeGetEllipse, center, angle, semi_major_axis, semi_minor_axis,
                    num_pts, has_z, has_m),
                IN(shape), ADR(center), ADR(angle), ADR(semi_major_axis), ADR(semi_minor_axis),
                ADR(num_pts), ADR(has_z), ADR(has_m), OUT(center), OUT(angle), OUT(semi_major_axis),
                OUT(semi_minor_axis), OUT(num_pts), OUT_AS(bool, has_z), OUT_AS(bool, has_m));
}

int32_t GX_shape_get_wedge(const GX_SHAPE* shape, GX_KOBPOINT* circle_center, double* start_angle,
                           double* end_angle, double* outer_radius, double* inner_radius,
                           int32_t* num_pts, int32_t* has_z, int32_t* has_m) {
  return TRACED(ask(shape, TqShapeGetWedge, circle_center, start_angle, end_angle, outer_radius,
                    inner_radius, num_pts, has_z, has_m),
                IN(shape), ADR(circle_center), ADR(start_angle), ADR(end_angle), ADR(outer_radius),
                ADR(inner_radius), ADR(num_pts), ADR(has_z), ADR(has_m), OUT(circle_center),
                OUT(start_angle), OUT(end_angle), OUT(outer_radius), OUT(inner_radius),
                OUT(num_pts), OUT_AS(bool, has_z), OUT_AS(bool, has_m));
}

#define KOB_SHAPE_IS(name, question)                                 \
  int32_t name(const GX_SHAPE* shape) {                              \
    return TRACED_AS(#name, shape ? question(shape) : 0, IN(shape)); \
  }
KOB_SHAPE_IS(GX_shape_is_3D, TqShapeIs3D)
KOB_SHAPE_IS(GX_shape_is_measured, TqShapeIsMeasured)
KOB_SHAPE_IS(GX_shape_is_nil, TqShapeIsNil)
KOB_SHAPE_IS(GX_shape_is_parametric, TqShapeIsParametric)
KOB_SHAPE_IS(GX_shape_is_point, TqShapeIsPoint)
KOB_SHAPE_IS(GX_shape_is_line, TqShapeIsLine)
KOB_SHAPE_IS(GX_shape_is_simple_line, TqShapeIsSimpleLine)
KOB_SHAPE_IS(GX_shape_is_polygon, TqShapeIsPolygon)
KOB_SHAPE_IS(GX_shape_is_multipart, TqShapeIsMultipart)
#undef KOB_SHAPE_IS
