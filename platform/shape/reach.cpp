#include "platform/shape/reach.h"

#include <cmath>

#include "platform/projection/ku.h"
#include "platform/shape/cell_math.h"
#include "platform/shape/geometry.h"
#include "platform/shape/project.h"

namespace kob::shape {
namespace {

bool is_wider_than_a_quarter(const GX_SHAPE& shape) {
  GX_ENVELOPE e{};
  if (TqShapeGetExtent(&shape, 0, &e)) return false;
  const KU_COORDSYS* system = shape.coordref->coordsys;
  const double width = std::max(e.maxx - e.minx, e.maxy - e.miny);
  return ku_geogcs_p(system) ? width * ku_unit_factor(ku_geogcs_unit(system)) > M_PI / 2
                             : width * ku_unit_factor(ku_projcs_unit(system)) > kEquator / 4;
}

}  // namespace

int32_t make_in_degrees(const KU_COORDSYS* system, Reached* made) {
  GX_COORDREF* coordref = nullptr;
  if (int32_t code = TqCoordRefCreate(&coordref)) return code;
  const std::unique_ptr<GX_COORDREF, decltype(&TqCoordRefFree)> owner(coordref, TqCoordRefFree);
  if (int32_t code = TqCoordRefSetCoordSys(coordref, system)) return code;
  const double turn = 2 * M_PI / ku_unit_factor(ku_geogcs_unit(system));
  if (int32_t code = TqCoordRefSetXY(coordref, -3 * turn, -3 * turn, kUnitsOfTurn / turn))
    return code;
  GX_SHAPE* shape = nullptr;
  const int32_t code = TqShapeCreate(coordref, &shape);
  made->reset(shape);
  return code;
}

int32_t cut_to_reach(const GX_SHAPE& source, const GX_COORDREF& coordref, Reached* reached) {
  GX_ENVELOPE places;
  constexpr double kAlmostAll = 6;
  if (!source.coordref->coordsys || !ku_projcs_p(coordref.coordsys) || TqShapeIsNil(&source) ||
      base_type(source) == GX_POINT_SHAPE || !is_wider_than_a_quarter(source) ||
      !ku_projcs_places(coordref.coordsys, nullptr, &places) ||
      places.maxx - places.minx >= kAlmostAll)
    return 0;
  const KU_COORDSYS* system = ku_projcs_geogcs(coordref.coordsys);
  Reached whole, part;
  if (int32_t code = make_in_degrees(system, &whole)) return code;
  if (int32_t code = make_in_degrees(system, &part)) return code;
  if (int32_t code = TqsProjectWithEdges(&source, whole->coordref, whole.get())) return code;
  const double unit = ku_unit_factor(ku_geogcs_unit(system));
  Points points;
  // Longitudes may go on beyond 180, so that the same places lie there once more.
  for (const int turns : {0, -1, 1}) {
    const double moved = 2 * M_PI * turns;
    const GX_ENVELOPE window{(places.minx + moved) / unit, places.miny / unit,
                             (places.maxx + moved) / unit, places.maxy / unit};
    if (int32_t code = TqShapeClip(whole.get(), &window, part.get())) return code;
    if (TqShapeIsNil(part.get())) continue;
    if (points.size()) points.add_separator(part->z, part->m);
    points.add(*part, {0, part->num_points});
  }
  if (int32_t code =
          points.size() ? set_points(whole.get(), entity_type_of(base_type(source), points), points)
                        : TqShapeMakeNil(whole.get()))
    return code;
  *reached = std::move(whole);
  return 0;
}

}  // namespace kob::shape
