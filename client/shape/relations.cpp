// How shapes lie to each other, and what is made from them.
#include <memory>

#include "client/shape/byte_text.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_relations.h"

using namespace kob;

namespace {

// From one shape: its annotation comes along.
template <class Function, class... Arguments>
int32_t derive(const GX_SHAPE* source, GX_SHAPE* target, Function function,
               Arguments... arguments) {
  if (!TqsShapeIsActive(source) || !target) return GXE_BAD_SHAPE;
  Attachments attachments;
  if (int32_t status = attachments.copy_anno(source->anno)) return status;
  if (int32_t code = function(source, arguments..., target)) return status_of(code);
  attachments.give(target);
  return GXE_SUCCESS;
}

// From two: there is none to bring.
template <class Function>
int32_t combine(const GX_SHAPE* first, const GX_SHAPE* second, GX_SHAPE* target,
                Function function) {
  if (!first || !second || !target) return GXE_BAD_SHAPE;
  if (int32_t code = function(first, second, target)) return status_of(code);
  clear_attachments(target);
  return GXE_SUCCESS;
}

// Hands an array of the shape library over. No count without shapes.
int32_t hand_out(GX_SHAPE** result, int32_t* count, GX_SHAPE*** shapes) {
  const int32_t status = GXS_shape_array_from_result(*count, result, shapes);
  if (status) *count = 0;
  return status;
}

// `find` gets the places of the library's count and array.
template <class Find>
int32_t find_all(bool have_shapes, int32_t* count, GX_SHAPE*** shapes, Find&& find) {
  if (!shapes) return GXE_NULL_POINTER;
  if (!have_shapes) return GXE_BAD_SHAPE;
  GX_SHAPE** result = nullptr;
  if (int32_t code = find(count, &result)) return status_of(code);
  return hand_out(result, count, shapes);
}

int32_t overlay(const GX_SHAPE* first, const GX_SHAPE* second, int32_t* count,
                GX_SHAPE* first_remainder, GX_SHAPE*** shapes, GX_SHAPE* second_remainder) {
  const bool have_shapes = first && second && first_remainder && second_remainder;
  LibraryShape former[2];
  bool overlaid = false;
  const int32_t status =
      find_all(have_shapes, count, shapes, [&](int32_t* count, GX_SHAPE*** result) {
        if (int32_t code = copy_shape(first_remainder, &former[0])) return code;
        if (int32_t code = copy_shape(second_remainder, &former[1])) return code;
        const int32_t code =
            TqShapeOverlay(first, second, count, first_remainder, result, second_remainder);
        overlaid = code == 0;
        return code;
      });
  if (overlaid && status) {  // no memory for the caller's array
    TqsShapeExchange(former[0].get(), first_remainder);
    TqsShapeExchange(former[1].get(), second_remainder);
  } else if (overlaid) {
    clear_attachments(first_remainder);
    clear_attachments(second_remainder);
  }
  return status;
}

int32_t find_relation(const GX_SHAPE* first, const GX_SHAPE* second, int32_t* mask) {
  int32_t dimensions[3][3];
  return ask_both(first, second, TqShapeFindRelation, dimensions, mask);
}

int32_t find_matrix(const GX_SHAPE* first, const GX_SHAPE* second, GX_CBM_INFO* info) {
  if (!first || !second) return GXE_BAD_SHAPE;
  if (!info) return GXE_NULL_POINTER;
  const int32_t code = TqShapeFindRelation(first, second, info->sectdims, &info->mask);
  info->primary_entity_type = first->entity_type;
  info->secondary_entity_type = second->entity_type;
  return status_of(code);
}

int32_t evaluate(const GX_CBM_INFO* info, const WChar* text, int32_t* result) {
  if (!info || !text || !result) return GXE_NULL_POINTER;
  char* made = nullptr;
  if (int32_t code = TqCompareCompile(to_bytes(text).c_str(), &made)) return status_of(code);
  const std::unique_ptr<char, decltype(&TqCodeFree)> relation(made, TqCodeFree);
  const int32_t answer = TqEvaluateRelation(info->primary_entity_type, info->secondary_entity_type,
                                            info->mask, info->sectdims, made);
  const bool is_answer = answer == 0 || answer == 1;
  *result = is_answer ? answer : 0;
  return is_answer ? GXE_SUCCESS : status_of(answer);
}

int32_t relate(const GX_SHAPE* first, const GX_SHAPE* second, int32_t strict_2d, const WChar* text,
               int32_t* result) {
  if (!first || !second) return GXE_BAD_SHAPE;
  if (!text) return GXE_NULL_POINTER;
  return status_of(TqShapeRelation(first, second, strict_2d, to_bytes(text).c_str(), result));
}

int32_t build(const GX_SHAPE* source, int32_t mode, int32_t dissolve, int32_t match_mask,
              GX_SHAPE* target) {
  if (!source || !target) return GXE_BAD_SHAPE;
  constexpr int32_t kModes[] = {TQ_BUILD_FROM_ALL_RINGS, TQ_BUILD_COUNTER_CLOCKWISE,
                                TQ_BUILD_FROM_COUNTER_CLOCKWISE_RINGS,
                                TQ_BUILD_FROM_CLOCKWISE_RINGS, TQ_BUILD_SIMPLE_LINES};
  if (mode < 0 || mode >= std::ssize(kModes)) return GXE_INVALID_PARAMETER;
  return derive(source, target, TqShapeBuild, kModes[mode], dissolve, match_mask);
}

}  // namespace

#define KOB_SHAPES_ARE(name, question)                                                          \
  int32_t name(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape) {                \
    return TRACED_AS(                                                                           \
        #name, primary_shape && secondary_shape ? question(primary_shape, secondary_shape) : 0, \
        IN(primary_shape), IN(secondary_shape));                                                \
  }
KOB_SHAPES_ARE(GX_shape_is_containing, TqShapeIsContaining)
KOB_SHAPES_ARE(GX_shape_is_crossing, TqShapeIsCrossing)
KOB_SHAPES_ARE(GX_shape_is_disjoint, TqShapeIsDisjoint)
KOB_SHAPES_ARE(GX_shape_is_overlapping, TqShapeIsOverlapping)
KOB_SHAPES_ARE(GX_shape_is_touching, TqShapeIsTouching)
KOB_SHAPES_ARE(GX_shape_is_within, TqShapeIsWithin)
#undef KOB_SHAPES_ARE
int32_t GX_shape_is_equal(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape) {
  return TRACED(primary_shape && secondary_shape ? TqShapeIsEqual(primary_shape, secondary_shape)
                                                 : int32_t{primary_shape == secondary_shape},
                IN(primary_shape), IN(secondary_shape));
}

int32_t GX_shape_find_relation(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                               int32_t* mask) {
  return TRACED(find_relation(primary_shape, secondary_shape, mask), IN(primary_shape),
                IN(secondary_shape), ADR(mask), OUT(mask));
}
int32_t GX_shape_find_CBM_relation(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                                   GX_CBM_INFO* info) {
  return TRACED(find_matrix(primary_shape, secondary_shape, info), IN(primary_shape),
                IN(secondary_shape), ADR(info), OUT(info));
}
int32_t GX_shape_evaluate_CBMW(const GX_CBM_INFO* info, const WChar* scltext, int32_t* testresult) {
  return TRACED(evaluate(info, scltext, testresult), IN(info), IN(scltext), ADR(testresult),
                OUT_AS(bool, testresult));
}
int32_t GX_shape_evaluate_CBM(const GX_CBM_INFO* info, const char* scltext, int32_t* testresult) {
  return call_with_bytes(scltext,
                         [&](auto text) { return GX_shape_evaluate_CBMW(info, text, testresult); });
}
int32_t GX_shape_relationW(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                           int32_t strict_2d, const WChar* scltext, int32_t* testresult) {
  return TRACED(relate(primary_shape, secondary_shape, strict_2d, scltext, testresult),
                IN(primary_shape), IN(secondary_shape), IN_AS(bool, strict_2d), IN(scltext),
                ADR(testresult), OUT_AS(bool, testresult));
}
int32_t GX_shape_relation(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                          int32_t strict_2d, const char* scltext, int32_t* testresult) {
  return call_with_bytes(scltext, [&](auto text) {
    return GX_shape_relationW(primary_shape, secondary_shape, strict_2d, text, testresult);
  });
}

int32_t GX_shape_difference(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                            GX_SHAPE* tgt_shape) {
  return TRACED(combine(primary_shape, secondary_shape, tgt_shape, TqShapeDifference),
                IN(primary_shape), IN(secondary_shape), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_symmetrical_difference(const GX_SHAPE* primary_shape,
                                        const GX_SHAPE* secondary_shape, GX_SHAPE* tgt_shape) {
  return TRACED(combine(primary_shape, secondary_shape, tgt_shape, TqShapeSymmetricalDifference),
                IN(primary_shape), IN(secondary_shape), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_union(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                       GX_SHAPE* result_shape) {
  return TRACED(combine(primary_shape, secondary_shape, result_shape, TqShapeUnion),
                IN(primary_shape), IN(secondary_shape), ADR(result_shape), OUT(result_shape));
}

int32_t GX_shape_intersect(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                           int32_t* num_shapes, GX_SHAPE*** new_shapes) {
  return TRACED(find_all(primary_shape && secondary_shape, num_shapes, new_shapes,
                         [&](auto count, auto result) {
                           return TqShapeIntersect(primary_shape, secondary_shape, count, result);
                         }),
                IN(primary_shape), IN(secondary_shape), ADR(num_shapes),
                OPAQUE("GX_SHAPE", new_shapes), OUT(num_shapes),
                OUT_EACH(*new_shapes, *num_shapes));
}
int32_t GX_shape_overlay(const GX_SHAPE* primary_shape, const GX_SHAPE* secondary_shape,
                         int32_t* num_common_shapes, GX_SHAPE* primary_remainder,
                         GX_SHAPE*** common_shapes, GX_SHAPE* secondary_remainder) {
  return TRACED(overlay(primary_shape, secondary_shape, num_common_shapes, primary_remainder,
                        common_shapes, secondary_remainder),
                IN(primary_shape), IN(secondary_shape), ADR(num_common_shapes),
                ADR(primary_remainder), OPAQUE("GX_SHAPE", common_shapes), ADR(secondary_remainder),
                OUT(num_common_shapes), OUT(primary_remainder),
                OUT_EACH(*common_shapes, *num_common_shapes), OUT(secondary_remainder));
}

int32_t GX_shape_clip(const GX_SHAPE* src_shape, const GX_ENVELOPE* window, GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeClip, window), IN(src_shape), IN(window),
                ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_as_line(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeAsLine), IN(src_shape), ADR(tgt_shape),
                OUT(tgt_shape));
}
int32_t GX_shape_as_point(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeAsPoint), IN(src_shape), ADR(tgt_shape),
                OUT(tgt_shape));
}
int32_t GX_shape_as_polygon(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeAsPolygon), IN(src_shape), ADR(tgt_shape),
                OUT(tgt_shape));
}
int32_t GX_shape_as_simple_line(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeAsSimpleLine), IN(src_shape), ADR(tgt_shape),
                OUT(tgt_shape));
}
int32_t GX_shape_build(const GX_SHAPE* src_shape, int32_t mode, int32_t dissolve,
                       int32_t match_mask, GX_SHAPE* tgt_shape) {
  return TRACED(build(src_shape, mode, dissolve, match_mask, tgt_shape), IN(src_shape),
                IN_AS(build_mode, mode), IN_AS(bool, dissolve), IN(match_mask), ADR(tgt_shape),
                OUT(tgt_shape));
}
int32_t GX_shape_filter_coordinates(const GX_SHAPE* src_shape, double distance,
                                    GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeFilterCoordinates, distance), IN(src_shape),
                IN(distance), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_generate_buffer(const GX_SHAPE* src_shape, double distance, int32_t max_pts,
                                 GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeGenerateBuffer, distance, max_pts),
                IN(src_shape), IN(distance), IN(max_pts), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_generate_buffer_using_units(const GX_SHAPE* src_shape, const char* unit_name,
                                             double distance, int32_t num_segments, int32_t max_pts,
                                             GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeGenerateBufferLU, unit_name, distance,
                       num_segments, max_pts),
                IN(src_shape), IN(unit_name), IN(distance), IN(num_segments), IN(max_pts),
                ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_generate_convex_hull(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeGenerateConvexHull), IN(src_shape),
                ADR(tgt_shape), OUT(tgt_shape));
}

int32_t GX_shape_interpolate_by_measures(const GX_SHAPE* src_shape, double delta,
                                         GX_SHAPE* tgt_shape) {
  return TRACED(derive(src_shape, tgt_shape, TqShapeInterpolateByMeasures, delta), IN(src_shape),
                IN(delta), ADR(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_find_along(const GX_SHAPE* shape, double measure, int32_t* num_shapes,
                            GX_SHAPE*** new_shapes) {
  return TRACED(find_all(shape, num_shapes, new_shapes,
                         [&](auto count, auto result) {
                           return TqShapeFindAlong(shape, measure, count, result);
                         }),
                IN(shape), IN(measure), ADR(num_shapes), OPAQUE("GX_SHAPE", new_shapes),
                OUT(num_shapes), OUT_EACH(*new_shapes, *num_shapes));
}
int32_t GX_shape_find_between(const GX_SHAPE* shape, double from_measure, double to_measure,
                              int32_t* num_shapes, GX_SHAPE*** new_shapes) {
  return TRACED(
      find_all(shape, num_shapes, new_shapes,
               [&](auto count, auto result) {
                 return TqShapeFindBetween(shape, from_measure, to_measure, count, result);
               }),
      IN(shape), IN(from_measure), IN(to_measure), ADR(num_shapes), OPAQUE("GX_SHAPE", new_shapes),
      OUT(num_shapes), OUT_EACH(*new_shapes, *num_shapes));
}

int32_t GX_shape_extend_to_bin(const GX_SHAPE* filter_envelope, int32_t bin_type,
                               int32_t level_of_detail, GX_SHAPE* out_envelope) {
  return TRACED(filter_envelope && out_envelope
                    ? status_of(TqShapeExtendFilterToBin(filter_envelope, bin_type, level_of_detail,
                                                         out_envelope))
                    : GXE_BAD_SHAPE,
                IN(filter_envelope), IN(bin_type), IN(level_of_detail), ADR(out_envelope),
                OUT(out_envelope));
}
