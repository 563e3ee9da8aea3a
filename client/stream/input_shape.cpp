/*
 * Tests a caller's shape against what a layer takes and packs it into the column's buffer. What
 * the shape has and what the layer allows are both bits of one kind of mask, so the tests compare
 * bits. put_shape makes the refusals first, and pack_shape then copies geometry, annotation and
 * CAD data into the feature and compresses it last. The feature stays with the column and is used
 * again for the next row, and its records for annotation and CAD data come from give_attachments.
 */
#include "client/stream/input_shape.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/feature/feature.h"
#include "base/geometry/tq.h"
#include "client/shape/anno.h"
#include "client/shape/shape.h"
#include "client/stream/values.h"

using namespace kob;

namespace {

constexpr uint32_t kMultiline = GX_LINE_TYPE_MASK | GX_MULTIPART_TYPE_MASK;
constexpr uint32_t kMultiSimpleLine = GX_SIMPLE_LINE_TYPE_MASK | GX_MULTIPART_TYPE_MASK;

// What a layer's mask must hold for the type; 0 for no type.
uint32_t needed_mask(int16_t entity_type) {
  const uint32_t part = entity_type & ~GX_MULTIPART;
  // The empty type has no place among the kinds tested below, so it is answered first.
  if (entity_type == GX_NIL) return GX_NIL_TYPE_MASK;
  if (part != GX_POINT_SHAPE && part != GX_LINE && part != GX_SIMPLE_LINE && part != GX_AREA)
    return 0;
  // A kind's bit in the mask lies one place above its bit in the entity type. The multipart flag
  // doesn't follow that rule and is added by itself.
  return part << 1 | (entity_type & GX_MULTIPART ? GX_MULTIPART_TYPE_MASK : 0);
}

// Lines pass as simple ones and the reverse, within limits that old layers rely on.
uint32_t other_mask(uint32_t needed) {
  // This set is tried when the needed bits aren't all in the mask. A simple line thus passes in a
  // layer with GX_LINE_TYPE_MASK alone, but a multipart one needs the multipart bit as well.
  // Points and areas get their own bits back.
  switch (needed) {
    case GX_LINE_TYPE_MASK:
      return GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK;
    case GX_SIMPLE_LINE_TYPE_MASK:
      return GX_LINE_TYPE_MASK;
    case kMultiline:
      return kMultiline | GX_SIMPLE_LINE_TYPE_MASK;
    case kMultiSimpleLine:
      return kMultiline;
    default:
      return needed;
  }
}

bool holds(uint32_t mask, uint32_t bits) {
  // All of the bits must be there, not just one. With no bits it is true, so a shape without extra
  // features passes.
  return (mask & bits) == bits;
}

int32_t copy_geometry(const GX_SHAPE& shape, GX_SHAPE* feature, uint32_t eflags) {
  constexpr uint8_t kToBeVerified = 0x40;
  // The room is made for the flags that pack_shape has worked out, so this must come before the
  // copy.
  if (int32_t status = GXS_allocate_for_compression(&shape, eflags, feature)) return status;
  int32_t code = TqsShapeMemcpy(feature, &shape);
  if (!code && (shape.check_flags & kToBeVerified)) code = TqsShapeVerify(feature);
  return GXS_map_shape_error_to_client(code);
}

int32_t copy_anno(const GX_SHAPE& shape, GX_SHAPE* feature) {
  return feature->anno ? GXS_anno_copy(shape.anno, feature->anno) : GXE_BAD_ANNO;
}

int32_t copy_cad(const GX_SHAPE& shape, GX_SHAPE* feature) {
  if (!feature->cad) return GXE_BAD_CAD;
  // The buffer must have room before the bytes are copied. shape.cad isn't tested because
  // pack_shape comes here only when features_of has found CAD data.
  if (int32_t status = GXS_cad_allocate_buffer(feature->cad, shape.cad->data_size)) return status;
  memcpy(feature->cad->data, shape.cad->data, shape.cad->data_size);
  feature->cad->data_size = shape.cad->data_size;
  return GXE_SUCCESS;
}

// Real data meets this first: a layer for plain shapes and a file that has others.
std::string why_not_allowed(const GX_SHAPE& shape, uint32_t mask) {
  constexpr std::pair<uint32_t, const char*> kKinds[] = {
      {GX_POINT_TYPE_MASK, "points"},
      {GX_LINE_TYPE_MASK | GX_SIMPLE_LINE_TYPE_MASK, "lines"},
      {GX_AREA_TYPE_MASK, "areas"}};
  constexpr std::pair<uint32_t, const char*> kFeatures[] = {{GX_3D_MASK, "heights"},
                                                            {GX_MEASURE_MASK, "measures"},
                                                            {GX_ANNO_MASK, "annotation"},
                                                            {GX_CAD_MASK, "CAD data"}};
  std::string kinds;
  // Collects the bits of the kinds that the layer takes, while kinds becomes a text such as
  // "points and areas".
  uint32_t taken = 0;
  for (const auto& [bits, name] : kKinds) {
    if (!(mask & bits)) continue;
    taken |= bits;
    add_to(kinds, name, " and ");
  }
  if (shape.entity_type == GX_NIL) return "the layer takes no empty shapes";
  const uint32_t needed = needed_mask(shape.entity_type);
  if (!(needed & taken)) {
    for (const auto& [bits, name] : kKinds)
      if (needed & bits) return "the layer takes " + kinds + ", no " + name;
  }
  for (const auto& [bit, name] : kFeatures)
    if (features_of(shape) & ~mask & bit) return std::string("the layer takes no ") + name;
  // The shape was already refused, so what is left is found by exclusion: the kind is taken and no
  // feature is too many. Either the line may cross itself, or the number of parts is the reason.
  if (needed & GX_LINE_TYPE_MASK && !(mask & GX_LINE_TYPE_MASK))
    return "the layer takes only lines that don't cross themselves: GX_LINE_TYPE_MASK takes all";
  int32_t parts = 0, holes = 0;
  return TqShapeGetNumParts(&shape, &parts, &holes) || parts < 2
             ? "the layer takes " + kinds
             : "the layer takes " + kinds + " of one part; this one has " + std::to_string(parts);
}

}  // namespace

uint32_t kob::features_of(const GX_SHAPE& shape) {
  uint32_t features = 0;
  // A curve that was read from a store has no arrays yet.
  if (TqShapeIs3D(&shape)) features |= GX_3D_MASK;
  if (TqShapeIsMeasured(&shape)) features |= GX_MEASURE_MASK;
  if (shape.anno) features |= GX_ANNO_MASK;
  // An empty CAD record doesn't count, or it would be refused by layers without CAD data.
  if (shape.cad && shape.cad->data_size > 0) features |= GX_CAD_MASK;
  return features;
}

int32_t kob::give_attachments(uint32_t eflags, GX_SHAPE* feature) {
  // A record that is already there is kept and used again, so this can be called more than once
  // for the same feature.
  if ((eflags & GX_ANNO_MASK) && !feature->anno) {
    feature->anno = static_cast<GX_ANNO*>(std::calloc(1, sizeof(GX_ANNO)));
    if (!feature->anno) return GXE_OUT_OF_MEMORY;
    GXS_initialize_anno(feature->anno);
  }
  // A row says by these records what it has, so that none may be left of the row before.
  if (!(eflags & GX_ANNO_MASK)) GXS_anno_free(std::exchange(feature->anno, nullptr));
  // exchange sets the pointer to null as the record is freed, so a later call neither frees it
  // twice nor takes it for a live one.
  if (!(eflags & GX_CAD_MASK)) GX_cad_free(std::exchange(feature->cad, nullptr));
  const bool lacks_cad = (eflags & GX_CAD_MASK) && !feature->cad;
  return lacks_cad ? GX_cad_create(&feature->cad) : GXE_SUCCESS;
}

int32_t GXS_validate_envelope(const GX_ENVELOPE* envelope) {
  if (!envelope) return GXE_NULL_POINTER;
  // Equal bounds pass, so the envelope of a single point is accepted. A NaN makes its comparison
  // false and is refused.
  const bool is_sound = envelope->minx <= envelope->maxx && envelope->miny <= envelope->maxy;
  return is_sound ? GXE_SUCCESS : GXE_INVALID_ENVELOPE;
}

int32_t GXS_verify_allowable_features(GX_CONNECTION*, const GX_SHAPE* shape, uint32_t mask) {
  const uint32_t needed = needed_mask(shape->entity_type);
  if (!needed) return GXE_INVALID_ENTITY_TYPE;
  if (!holds(mask, needed) && !holds(mask, other_mask(needed))) return GXE_ENTITY_TYPE_NOT_ALLOWED;
  return holds(mask, features_of(*shape)) ? GXE_SUCCESS : GXE_ENTITY_TYPE_NOT_ALLOWED;
}

int32_t GXS_allocate_for_compression(const GX_SHAPE* shape, uint32_t eflags, GX_SHAPE* feature) {
  // Summed in 64 bits, so that the limit can be tested after the addition: 2,000,000,000 points
  // and 200,000,000 of annotation would not fit in 32 bits.
  int64_t points = shape->num_points;
  if ((eflags & GX_ANNO_MASK) && shape->anno) {
    for (const GX_SHAPE* part : {shape->anno->placement, shape->anno->leader_line}) {
      if (!part) continue;
      points += part->num_points;
      // Annotation may have heights or measures that the shape itself lacks, and the room must
      // cover them too.
      eflags |= (part->z ? GX_3D_MASK : 0) | (part->m ? GX_MEASURE_MASK : 0);
    }
  }
  if (points > INT32_MAX) return GXE_TOO_MANY_POINTS;
  return for_client(GXS_comp_feature_alloc2(feature, static_cast<int32_t>(points),
                                            shape->parametric, eflags, shape->parametric_flags, 1));
}

int32_t kob::pack_shape(const GX_SHAPE& shape, uint32_t mask, GX_SHAPE* feature) {
  // Precision comes from the layer and the other features from the shape.
  const uint32_t eflags = features_of(shape) | (mask & GX_HIGH_PRECISION_MASK);
  if (int32_t status = copy_geometry(shape, feature, eflags)) return for_client(status);
  if (eflags & GX_ANNO_MASK) {
    if (int32_t status = copy_anno(shape, feature)) return for_client(status);
  } else if (feature->anno) {
    feature->anno->text[0] = 0;  // or that of the row before would go with this one
  }
  if (eflags & GX_CAD_MASK) {
    if (int32_t status = copy_cad(shape, feature)) return for_client(status);
  }
  // Features that the layer lacks are dropped here. This matters for kAnalysis, where put_shape
  // doesn't refuse them.
  return for_client(compress_feature(feature, eflags & mask));
}

int32_t kob::put_shape(Stream& stream, int16_t column, const GX_SHAPE* shape) {
  if (!shape || !TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  const bool older = stream.connection->state->release.release < kTolerances;
  if (int32_t code =
          TqsCompareCoordRefs(shape->coordref, stream.columns[column].coordref.get(), older))
    return GXS_map_shape_error_to_client(code);
  const uint32_t mask = stream.row.entity_flags[column];
  if (stream.operation != kAnalysis)
    if (int32_t status = GXS_verify_allowable_features(stream.connection, shape, mask)) {
      // The words are worked out only after the refusal, as why_not_allowed relies on there being
      // a reason.
      explain(stream, why_not_allowed(*shape, mask));
      return status;
    }
  // Without high precision in the layer, coordinates must fit 32 bits, and this is tested before
  // anything is written to the feature.
  if (!(mask & GX_HIGH_PRECISION_MASK) && !TqShapeIs32bitSafe(shape))
    return GXE_COORDINATE_OUT_OF_RANGE;

  auto* feature = static_cast<GX_SHAPE*>(stream.row.buffers[column]);
  if (!feature) return GXE_NULL_POINTER;
  return pack_shape(*shape, mask, feature);
}

int32_t GXS_process_input_shape(GX_STREAM* stream, int16_t column, const GX_SHAPE* shape) {
  Stream* found = find_stream(stream);
  if (!found) return GXE_STREAM_NOT_FOUND;
  // put_shape uses the column as an index without a test of its own, so a caller's number is
  // checked here. Columns count from 0.
  if (column < 0 || column >= found->row.num_columns) return GXE_INVALID_PARAMETER;
  return put_shape(*found, column, shape);
}
