// Shapes in another coordinate reference, with their annotations.
#include <cmath>
#include <memory>

#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_relations.h"
#include "platform/projection/ku.h"

using namespace kob;

namespace {

constexpr auto status_of = GXS_map_shape_error_to_client;

struct FreeAnno {
  void operator()(GX_ANNO* anno) const { GXS_anno_free(anno); }
};
using OwnAnno = std::unique_ptr<GX_ANNO, FreeAnno>;

struct Target {
  const GX_COORDREF* coordref;
  const KU_GEOGTRAN* geogtran;

  int32_t project(const GX_SHAPE* shape, GX_SHAPE* result) const {
    return TqShapeChangeCoordRef(shape, coordref, geogtran, result);
  }
  // What a length becomes that is measured from this place on. At the edge of a system there may be
  // nothing in its direction, but there is in the opposite one.
  int32_t measure(const GX_COORDREF& from, const GX_POINT& place, double* x, double* y) const {
    int32_t code = 0;
    for (const int direction : {1, -1}) {
      GX_POINT ends[] = {place, {place.x + direction * *x, place.y + direction * *y}};
      code = TqsProjectPoints(&from, coordref, geogtran, 2, ends);
      if (code) continue;
      *x = direction * (ends[1].x - ends[0].x);
      *y = direction * (ends[1].y - ends[0].y);
      break;
    }
    return code;
  }
};

// An annotation's lengths are in the unit of its shape, and how long that is elsewhere depends on
// the place.
int32_t convert_lengths(const GX_SHAPE& source, const Target& to, GX_ANNO* anno) {
  const GX_SHAPE* at = anno->placement ? anno->placement : &source;
  const GX_COORDREF& from = *source.coordref;
  const bool projects = from.coordsys && to.coordref->coordsys &&
                        !ku_coordsys_eq(from.coordsys, to.coordref->coordsys);
  if (TqShapeIsNil(at) || !projects) return 0;
  // A curve may have nothing but its description.
  const GX_SYSTEM_POINT first =
      at->points ? at->points[0] : GX_SYSTEM_POINT{at->parametric->x, at->parametric->y};
  const GX_SYSTEM_ENVELOPE box{first.x, first.y, first.x, first.y};
  GX_ENVELOPE place{};
  if (int32_t code = TqsEnvelopeToPlane(&from, &box, &place)) return code;
  double across = 0, up = anno->height;
  if (int32_t code = to.measure(from, {place.minx, place.miny}, &across, &up)) return code;
  anno->height = std::hypot(across, up);
  if (anno->x_offset == 0 && anno->y_offset == 0) return 0;
  return to.measure(from, {place.minx, place.miny}, &anno->x_offset, &anno->y_offset);
}

// A leader too short for the target's units is nothing there; the shape arrives without it.
int32_t convert_part(const Target& to, GX_SHAPE** part) {
  if (!*part) return 0;
  const int32_t code = to.project(*part, *part);
  if (code != TQ_TOO_FEW_POINTS && code != TQ_SHELL_WITHOUT_AREA) return code;
  TqShapeFree(*part);
  *part = nullptr;
  return 0;
}

// Made before anything is written: source and target may be one, and a failure leaves the target
// alone.
int32_t convert_annotation(const GX_SHAPE& source, const Target& to, OwnAnno* result) {
  if (!TqsCoordRefIsActive(to.coordref)) return GXE_BAD_COORDREF;
  GX_ANNO* anno = nullptr;
  if (int32_t status = GXS_anno_create(&anno)) return for_client(status);
  result->reset(anno);
  if (int32_t status = GXS_anno_copy(source.anno, anno)) return for_client(status);
  int32_t code = convert_lengths(source, to, anno);
  if (!code) code = convert_part(to, &anno->placement);
  if (!code) code = convert_part(to, &anno->leader_line);
  return status_of(code);
}

int32_t change_coordref(const GX_SHAPE* source, const Target& to, GX_SHAPE* target) {
  if (!source || !target) return GXE_BAD_SHAPE;
  if (source->cad) return GXE_SHAPE_HAS_CAD;
  OwnAnno anno;
  if (source->anno) {
    if (int32_t status = convert_annotation(*source, to, &anno)) return status;
  }
  if (int32_t status = status_of(to.project(source, target))) return status;
  GXS_anno_free(target->anno);
  target->anno = anno.release();
  return GXE_SUCCESS;
}

}  // namespace

int32_t GX_shape_change_coordref(const GX_SHAPE* src_shape, const GX_COORDREF* coord_ref,
                                 const KU_GEOGTRAN* geog_tran, GX_SHAPE* tgt_shape) {
  return TRACED(change_coordref(src_shape, {coord_ref, geog_tran}, tgt_shape), IN(src_shape),
                ADR(geog_tran), ADR(tgt_shape), OUT(tgt_shape));
}
