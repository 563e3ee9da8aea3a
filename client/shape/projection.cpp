// Shapes in another coordinate reference, with their annotations.
#include <cmath>
#include <utility>

#include "base/projection/ku.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_relations.h"

using namespace kob;

namespace {

struct Target {
  const GX_COORDREF* coordref;
  const KU_GEOGTRAN* geogtran;

  int32_t project(const GX_SHAPE* shape, GX_SHAPE* result) const {
    return TqShapeChangeCoordRef(shape, coordref, geogtran, result);
  }
  // Where the end of an offset comes to lie. At the edge of a system there may be nothing in its
  // direction, or only the opposite edge, a whole earth away; then the other direction tells.
  int32_t convert_offset(const GX_COORDREF& from, const GX_POINT& place, double* x,
                         double* y) const {
    int32_t code = 0;
    double shortest = HUGE_VAL;
    const GX_POINT offset{*x, *y};
    for (const int direction : {1, -1}) {
      GX_POINT ends[] = {place, {place.x + direction * offset.x, place.y + direction * offset.y}};
      code = TqsProjectPoints(&from, coordref, geogtran, 2, ends);
      if (code) continue;
      const GX_POINT moved{ends[1].x - ends[0].x, ends[1].y - ends[0].y};
      const double length = std::hypot(moved.x, moved.y);
      if (2 * length >= shortest) continue;
      shortest = length;
      *x = direction * moved.x;
      *y = direction * moved.y;
    }
    return shortest < HUGE_VAL ? 0 : code;
  }

  // Texts stand upright in either plane, so that their height follows from the earth alone. The
  // projected height would lean, and grow on every way there and back.
  int32_t convert_height(const GX_COORDREF& from, const GX_POINT& place, double* height) const {
    GX_POINT there = place;
    double before = 0, after = 0;
    if (int32_t code = TqsProjectPoints(&from, coordref, geogtran, 1, &there)) return code;
    if (!TqsMetresAlongY(&from, &place, &before) && !TqsMetresAlongY(coordref, &there, &after)) {
      *height *= before / after;
      return 0;
    }
    // Few planes have no way back to the earth (Wagner VII). The projected height has to do.
    double x = 0, y = *height;
    if (int32_t code = convert_offset(from, place, &x, &y)) return code;
    *height = std::hypot(x, y);
    return 0;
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
  GX_ENVELOPE envelope{};
  if (int32_t code = TqsEnvelopeToPlane(&from, &box, &envelope)) return code;
  const GX_POINT place{envelope.minx, envelope.miny};
  if (int32_t code = to.convert_height(from, place, &anno->height)) return code;
  if (anno->x_offset == 0 && anno->y_offset == 0) return 0;
  return to.convert_offset(from, place, &anno->x_offset, &anno->y_offset);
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
int32_t convert_annotation(const GX_SHAPE& source, const Target& to, Attachments* result) {
  if (!TqsCoordRefIsActive(to.coordref)) return GXE_BAD_COORDREF;
  if (int32_t status = result->copy_anno(source.anno)) return status;
  GX_ANNO& anno = *result->anno;
  int32_t code = convert_lengths(source, to, &anno);
  if (!code) code = convert_part(to, &anno.placement);
  if (!code) code = convert_part(to, &anno.leader_line);
  return status_of(code);
}

int32_t change_coordref(const GX_SHAPE* source, const Target& to, GX_SHAPE* target) {
  if (!source || !target) return GXE_BAD_SHAPE;
  if (source->cad) return GXE_SHAPE_HAS_CAD;
  Attachments made;
  if (source->anno) {
    if (int32_t status = convert_annotation(*source, to, &made)) return status;
  }
  if (int32_t status = status_of(to.project(source, target))) return status;
  GXS_anno_free(std::exchange(target->anno, made.anno.release()));
  return GXE_SUCCESS;
}

}  // namespace

int32_t GX_shape_change_coordref(const GX_SHAPE* src_shape, const GX_COORDREF* coord_ref,
                                 const KU_GEOGTRAN* geog_tran, GX_SHAPE* tgt_shape) {
  return TRACED(change_coordref(src_shape, {coord_ref, geog_tran}, tgt_shape), IN(src_shape),
                ADR(geog_tran), ADR(tgt_shape), OUT(tgt_shape));
}
