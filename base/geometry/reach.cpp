/*
 * Works out which part of the earth a map shows, as a shape in longitudes and latitudes, and cuts
 * other shapes to it. The inner find_reach() draws that part into an empty shape from
 * make_in_degrees(); the outer one gives its extent in degrees, and cut_to_reach() slides a source
 * past it by whole turns and unites what meets it. This works because these shapes share one grid,
 * in which a turn is a whole number of units. When the inner function answers TQ_NOT_PROJECTED,
 * cut_to_reach() takes it as nothing to cut and not as a failure.
 */
#include "base/geometry/reach.h"

#include <cmath>

#include "base/geometry/atlas.h"
#include "base/geometry/geometry.h"
#include "base/geometry/project.h"
#include "base/geometry/unroll.h"
#include "base/projection/ku.h"

namespace kob::shape {
namespace {

// The reference is freed on every way out. If it can't be made or set, `made` stays as it was.
int32_t make_in(const KU_COORDSYS* system, double x, double y, double units, Reached* made) {
  GX_COORDREF* coordref = nullptr;
  if (int32_t code = TqCoordRefCreate(&coordref)) return code;
  const std::unique_ptr<GX_COORDREF, decltype(&TqCoordRefFree)> owner(coordref, TqCoordRefFree);
  if (int32_t code = TqCoordRefSetCoordSys(coordref, system)) return code;
  if (int32_t code = TqCoordRefSetXY(coordref, x, y, units)) return code;
  GX_SHAPE* shape = nullptr;
  const int32_t code = TqShapeCreate(coordref, &shape);
  made->reset(shape);
  return code;
}

// Of a map that rolls a cylinder around the earth it is a box that ends where the map does. Poles
// may be infinitely far away.
int32_t find_reach_around(const KU_COORDSYS* plane, GX_SHAPE* reach) {
  // Keeps the box short of the poles: of 90 degrees, 89.991 remain.
  constexpr double kAlmostAll = 1 - 1e-4;
  const std::unique_ptr<KU_PCSINFO, decltype(&ku_pcsinfo_del)> info(ku_pcsinfo_generate(plane),
                                                                    ku_pcsinfo_del);
  if (!info) return TQ_OUT_OF_MEMORY;
  // The central meridian comes in radians, the box is in the unit of the system. In degrees, a
  // meridian of pi/2 gives a middle of 90 and a box from -90 to 270, so it may pass 180.
  const double turn = turn_of(reach->coordref->coordsys).length, pole = turn / 4 * kAlmostAll,
               middle = info->central_meridian * turn / (2 * M_PI);
  const GX_ENVELOPE box{middle - turn / 2, -pole, middle + turn / 2, pole};
  return TqShapeGenerateRectangle(&box, reach);
}

// What a plane shows well of the earth, in degrees. TQ_NOT_PROJECTED when that is not known.
int32_t find_reach(const KU_COORDSYS* plane, GX_SHAPE* reach) {
  GX_ENVELOPE places, chart;
  if (turn_of(plane).length != 0) return find_reach_around(plane, reach);
  if (ku_projcs_reach(plane, &places)) {
    const double unit = ku_unit_factor(ku_geogcs_unit(reach->coordref->coordsys));
    places = {places.minx / unit, places.miny / unit, places.maxx / unit, places.maxy / unit};
    return TqShapeGenerateRectangle(&places, reach);
  }
  // It looks at a pole.
  if (!ku_coordsys_chart(plane, &chart)) return TQ_NOT_PROJECTED;
  // The grid is fitted to the chart: its longer side gets 2^40 units, with as much room before it.
  // A chart from -5 to 5 has size 10 and origin -15, so its ends lie at 2^40 and 2^41 units.
  const double size = std::max(chart.maxx - chart.minx, chart.maxy - chart.miny);
  Reached box;
  if (int32_t code =
          make_in(plane, chart.minx - size, chart.miny - size, std::exp2(40) / size, &box))
    return code;
  if (int32_t code = TqShapeGenerateRectangle(&chart, box.get())) return code;
  return project_once(*box, *reach->coordref, reach);
}

}  // namespace

// The origin lies three turns below 0. In degrees that is -1080, with 2^38 / 360 units to a
// degree, so longitude 0 is stored as 3 * 2^38.
int32_t make_in_degrees(const KU_COORDSYS* system, Reached* made) {
  const double turn = turn_of(system).length;
  return make_in(system, -3 * turn, -3 * turn, kUnitsOfTurn / turn, made);
}

int32_t make_on_map(const KU_COORDSYS* map, Reached* made) {
  constexpr double kReach = 1 << 30, kUnits = 1 << 17;
  return make_in(map, -kReach, -kReach, kUnits, made);
}

// Only for shapes from make_in_degrees(), since the step is counted in their units. Being whole,
// it moves points without rounding. Separators are no places and must keep their values.
void turn(int32_t turns, GX_SHAPE* in_degrees) {
  if (!turns) return;
  for (int32_t i = 0; i < in_degrees->num_points; ++i)
    if (!is_separator(in_degrees->points[i])) in_degrees->points[i].x += turns * kUnitsOfTurn;
  TqsNvelop(in_degrees);
}

int32_t find_reach(const KU_COORDSYS* map, GX_ENVELOPE* degrees) {
  if (!ku_projcs_p(map)) return TQ_NOT_PROJECTED;
  const KU_COORDSYS* system = ku_projcs_geogcs(map);
  Reached reach;
  if (int32_t code = make_in_degrees(system, &reach)) return code;
  if (int32_t code = find_reach(map, reach.get())) return code;
  if (int32_t code = TqShapeGetExtent(reach.get(), 0, degrees)) return code;
  // The extent comes in the system's own unit. Where a turn has 400, a degree is 400 / 360 of
  // them, and 200 become 180.
  const double degree = turn_of(system).length / 360;
  *degrees = {degrees->minx / degree, degrees->miny / degree, degrees->maxx / degree,
              degrees->maxy / degree};
  return 0;
}

// `reached` is set only at the very end. Untouched after a 0, it means that no cut was made; an
// empty shape in it means that the map shows nothing of the source.
int32_t cut_to_reach(const GX_SHAPE& source, const GX_COORDREF& coordref, Reached* reached) {
  if (!source.coordref->coordsys || !ku_projcs_p(coordref.coordsys) || TqShapeIsNil(&source))
    return 0;
  const KU_COORDSYS* system = ku_projcs_geogcs(coordref.coordsys);
  Reached reach, shape, all;
  for (Reached* made : {&reach, &shape, &all})
    if (int32_t code = make_in_degrees(system, made)) return code;
  if (int32_t code = find_reach(coordref.coordsys, reach.get()))
    return code == TQ_NOT_PROJECTED ? 0 : code;
  if (int32_t code = project_once(source, *shape->coordref, shape.get())) return code;
  // Longitudes may go on beyond 180, so that the same places lie there once more.
  turn(-2, shape.get());
  // Each pass tries the shape one turn further on. A place at 190 meets a reach from -180 to -160
  // when i is -1, where it lies at -170.
  for (int i = -2; i <= 2; ++i, turn(1, shape.get())) {
    int32_t count = 0;
    GX_SHAPE** parts = nullptr;
    if (int32_t code = TqShapeIntersect(shape.get(), reach.get(), &count, &parts)) return code;
    int32_t code = 0;
    // Where an area only touches the edge of the reach, the common part is a line or point; such
    // parts are dropped. A failure ends the loop, but the parts are still freed before it is
    // returned.
    for (int32_t j = 0; j < count && !code; ++j)
      if (base_type(*parts[j]) == base_type(source))
        code = TqShapeIsNil(all.get()) ? TqShapeDuplicate(parts[j], all.get())
                                       : TqShapeUnion(all.get(), parts[j], all.get());
    TqShapeFreeArray(count, parts);
    if (code) return code;
  }
  *reached = std::move(all);
  return 0;
}

}  // namespace kob::shape
