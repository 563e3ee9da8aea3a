// New geometry for shapes.
#include "client/shape/byte_text.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_constructors.h"

using namespace kob;

namespace {

// Calls the shape library with the arguments and the target behind them.
template <class Function, class... Arguments>
int32_t construct(GX_SHAPE* target, Function function, Arguments... arguments) {
  if (!target) return GXE_BAD_SHAPE;
  // The functions passed in must take the target as their last parameter. Their error codes are
  // translated for the client, and a failure returns before the attachments are touched.
  if (int32_t code = function(arguments..., target)) return GXS_map_shape_error_to_client(code);
  // Annotation and CAD data belong to the geometry that has just been replaced. Clearing them
  // before the call would lose them when it fails.
  clear_attachments(target);
  return GXE_SUCCESS;
}

// Brings the library function into the order construct() needs, with the target last. The length
// is not used after the call.
int32_t from_wkb(const uint8_t* wkb, GX_SHAPE* target) {
  int32_t length = 0;
  return TqShapeFromWkb(wkb, &length, target);
}
// `try_clean` comes before the target here, though the library has it last, because construct()
// appends the target to the arguments.
int32_t from_binary(const uint8_t* binary, int32_t try_clean, GX_SHAPE* target) {
  int32_t length = 0;
  return TqShapeFromBinaryEx(binary, &length, target, 0, 1, try_clean);
}
// Narrows each unit to its low byte; the temporary string lives until the library call returns.
// The type found is not passed on.
int32_t from_text(const WChar* text, GX_SHAPE* target) {
  int32_t found_type = 0;
  return TqShapeFromText(0, to_bytes(view(text)).c_str(), &found_type, target);
}

// From bytes or a text, which must be there.
template <class Function, class Form, class... Arguments>
int32_t read(GX_SHAPE* target, Function function, const Form* form, Arguments... arguments) {
  // Repeats the check of construct() because it has to come before the one for `form`: when both
  // are null, the result is GXE_BAD_SHAPE.
  if (!target) return GXE_BAD_SHAPE;
  return form ? construct(target, function, form, arguments...) : GXE_NULL_POINTER;
}

}  // namespace

// `z` and `measure` may be null for points without these values. Several points in one call make a
// multipoint: two of them give MULTIPOINT (1 1, 2 2).
int32_t GX_shape_generate_point(int32_t num_pts, const GX_POINT* point_array, const double* z,
                                const double* measure, GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGeneratePoint, num_pts, point_array, z, measure),
                IN(num_pts), ADR(point_array), ADR(z), ADR(measure), ADR(tgt_shape),
                OUT(tgt_shape));
}
// `part_offsets` has the index of the first point of each part: 5 points in 2 parts with offsets 0
// and 3 make a part of points 0 to 2 and one of points 3 and 4.
int32_t GX_shape_generate_line(int32_t num_pts, int32_t num_parts, const int32_t* part_offsets,
                               const GX_POINT* point_array, const double* z, const double* measure,
                               GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateLine, num_pts, num_parts, part_offsets,
                          point_array, z, measure),
                IN(num_pts), IN(num_parts), ADR(part_offsets), ADR(point_array), ADR(z),
                ADR(measure), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_generate_simple_line(int32_t num_pts, int32_t num_parts,
                                      const int32_t* part_offsets, const GX_POINT* point_array,
                                      const double* z, const double* measure, GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateSimpleLine, num_pts, num_parts, part_offsets,
                          point_array, z, measure),
                IN(num_pts), IN(num_parts), ADR(part_offsets), ADR(point_array), ADR(z),
                ADR(measure), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_generate_polygon(int32_t num_pts, int32_t num_parts, const int32_t* part_offsets,
                                  const GX_POINT* point_array, const double* z,
                                  const double* measure, GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGeneratePolygon, num_pts, num_parts, part_offsets,
                          point_array, z, measure),
                IN(num_pts), IN(num_parts), ADR(part_offsets), ADR(point_array), ADR(z),
                ADR(measure), ADR(tgt_shape), OUT(tgt_shape));
}
// A corner outside the range of the target's coordinate reference, such as -1e300, gives
// GXE_COORDINATE_OUT_OF_RANGE and leaves the attachments in place.
int32_t GX_shape_generate_rectangle(const GX_ENVELOPE* rect, GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateRectangle, rect), IN(rect), ADR(tgt_shape),
                OUT(tgt_shape));
}

int32_t GX_shape_generate_circle(const GX_POINT* center, double radius, int32_t num_pts,
                                 GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateCircle, center, radius, num_pts), IN(center),
                IN(radius), IN(num_pts), ADR(tgt_shape), OUT(tgt_shape));
}
// `has_z` and `has_m` tell which values of the centre count. They reach the library as integers;
// the trace takes them as booleans.
int32_t GX_shape_generate_circleZM(const GX_KOBPOINT* center, double radius, int32_t num_pts,
                                   int32_t has_z, int32_t has_m, GX_SHAPE* tgt_shape) {
  return TRACED(
      construct(tgt_shape, TqShapeGenerateCircleZM, center, radius, num_pts, has_z, has_m),
      IN(center), IN(radius), IN(num_pts), IN_AS(bool, has_z), IN_AS(bool, has_m), ADR(tgt_shape),
      OUT(tgt_shape));
}
int32_t GX_shape_generate_ellipse(const GX_POINT* center, double semi_major_axis,
                                  double semi_minor_axis, double angle, int32_t num_pts,
                                  GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateEllipse, center, semi_major_axis,
                          semi_minor_axis, angle, num_pts),
                IN(center), IN(semi_major_axis), IN(semi_minor_axis), IN(angle), IN(num_pts),
                ADR(tgt_shape), OUT(tgt_shape));
}
// A centre of (5, 6, 7, 8) with `has_z` 1 and `has_m` 0 keeps z = 7 and goes without a measure.
// Centre, axes and angle can be read back from the shape afterwards.
int32_t GX_shape_generate_ellipseZM(const GX_KOBPOINT* center, double semi_major_axis,
                                    double semi_minor_axis, double angle, int32_t num_pts,
                                    int32_t has_z, int32_t has_m, GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateEllipseZM, center, semi_major_axis,
                          semi_minor_axis, angle, num_pts, has_z, has_m),
                IN(center), IN(semi_major_axis), IN(semi_minor_axis), IN(angle), IN(num_pts),
                IN_AS(bool, has_z), IN_AS(bool, has_m), ADR(tgt_shape), OUT(tgt_shape));
}
// Two angles and two radii follow each other as plain doubles, so a swapped pair would still
// compile; the order must stay start, end, outer, inner.
int32_t GX_shape_generate_wedge(const GX_POINT* circle_center, double start_angle, double end_angle,
                                double outer_radius, double inner_radius, int32_t num_pts,
                                GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateWedge, circle_center, start_angle, end_angle,
                          outer_radius, inner_radius, num_pts),
                IN(circle_center), IN(start_angle), IN(end_angle), IN(outer_radius),
                IN(inner_radius), IN(num_pts), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_generate_wedgeZM(const GX_KOBPOINT* circle_center, double start_angle,
                                  double end_angle, double outer_radius, double inner_radius,
                                  int32_t num_pts, int32_t has_z, int32_t has_m,
                                  GX_SHAPE* tgt_shape) {
  return TRACED(construct(tgt_shape, TqShapeGenerateWedgeZM, circle_center, start_angle, end_angle,
                          outer_radius, inner_radius, num_pts, has_z, has_m),
                IN(circle_center), IN(start_angle), IN(end_angle), IN(outer_radius),
                IN(inner_radius), IN(num_pts), IN_AS(bool, has_z), IN_AS(bool, has_m),
                ADR(tgt_shape), OUT(tgt_shape));
}

// No length comes with the bytes, so the library has to find their end from the data itself.
int32_t GX_shape_generate_from_WKB(const uint8_t* WKB_type, GX_SHAPE* shape) {
  return TRACED(read(shape, from_wkb, WKB_type), OPAQUE("CHAR", WKB_type), ADR(shape), OUT(shape));
}
int32_t GX_shape_generate_from_binary(const uint8_t* binary_type, int32_t try_clean,
                                      GX_SHAPE* shape) {
  return TRACED(read(shape, from_binary, binary_type, try_clean), OPAQUE("CHAR", binary_type),
                IN_AS(bool, try_clean), ADR(shape), OUT(shape));
}
int32_t GX_shape_generate_from_textW(const WChar* text_shape, GX_SHAPE* shape) {
  return TRACED(read(shape, from_text, text_shape), IN(text_shape), ADR(shape), OUT(shape));
}
// call_with_bytes() looks at the text first, so the shape is checked ahead of it to give the same
// status as the wide function when both are null.
int32_t GX_shape_generate_from_text(const char* text_shape, GX_SHAPE* shape) {
  if (!shape) return GXE_BAD_SHAPE;
  // Bytes become units of the same value and are narrowed back in from_text, so 0xE9 arrives as
  // 0xE9. A failed allocation of the wide text comes back as GXE_OUT_OF_MEMORY.
  return call_with_bytes(text_shape,
                         [&](auto text) { return GX_shape_generate_from_textW(text, shape); });
}
// Parts count from 1: of two points, part 2 is the second and part 3 gives GXE_PART_NOT_FOUND. A
// null source and a null target both give GXE_BAD_SHAPE.
int32_t GX_shape_generate_from_part(const GX_SHAPE* src_shape, int32_t part_num,
                                    GX_SHAPE* tgt_shape) {
  return TRACED(src_shape ? construct(tgt_shape, TqShapeGenerateFromPart, src_shape, part_num)
                          : GXE_BAD_SHAPE,
                IN(src_shape), IN(part_num), ADR(tgt_shape), OUT(tgt_shape));
}
