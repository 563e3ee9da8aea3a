#include "base/geometry/map_end.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/geometry/geometry.h"
#include "base/projection/ku.h"

namespace kob::shape {
namespace {

// Where a map ends, in system units of shapes in degrees: at this x, and a turn farther east.
struct End {
  int64_t west = 0;

  int64_t turn_of(int64_t x) const {
    const int64_t way = x - west;
    return way >= 0 ? way / kUnitsOfTurn : -((kUnitsOfTurn - 1 - way) / kUnitsOfTurn);
  }
  // PROJ takes a place on the end itself to either side.
  int64_t first_of(int64_t turn) const { return west + turn * kUnitsOfTurn + 1; }
  int64_t last_of(int64_t turn) const { return first_of(turn + 1) - 2; }
};

// False for a map that goes on there: it looks at a pole, or is made for one meridian.
bool find_end(const KU_COORDSYS* map, const GX_COORDREF& degrees, End* end) {
  constexpr double kBeside = 1e-6, kFar = 1e5;  // radians, metres
  const std::unique_ptr<KU_PCSINFO, decltype(&ku_pcsinfo_del)> info(ku_pcsinfo_generate(map),
                                                                    ku_pcsinfo_del);
  if (!info) return false;
  const KU_COORDSYS* earth = ku_projcs_geogcs(map);
  const double unit = ku_unit_factor(ku_geogcs_unit(earth)),
               metres = ku_unit_factor(ku_projcs_unit(map)), east = info->central_meridian + M_PI;
  for (const double latitude : {0.7, -0.35}) {  // somewhere, but not opposite to one another
    GX_POINT sides[] = {{(east - kBeside) / unit, latitude / unit},
                        {(east + kBeside - 2 * M_PI) / unit, latitude / unit}};
    if (ku_transform(earth, map, nullptr, 1, 2, sides, nullptr) ||
        !(std::hypot(sides[1].x - sides[0].x, sides[1].y - sides[0].y) * metres > kFar))
      return false;
  }
  end->west = std::llrint(((east - 2 * M_PI) / unit - degrees.falsex) * degrees.xyunits);
  return true;
}

// Each edge goes to the map turn by turn. Where the next one begins, so does another part.
Points cut_lines(const GX_SHAPE& lines, const End& end) {
  Points cut;
  for_each_part(lines, [&](Range line) {
    int64_t turn = INT64_MIN;
    const auto add = [&](int32_t point, double part) {
      cut.add_on_edge(lines, point, part);
      int64_t& x = cut.xy.back().x;
      x = std::clamp(x, end.first_of(turn), end.last_of(turn)) - turn * kUnitsOfTurn;
    };
    for (int32_t i = line.first; i + 1 < line.end(); ++i) {
      const int64_t from = lines.points[i].x, to = lines.points[i + 1].x;
      const auto way = static_cast<double>(to - from);
      const int64_t west = end.turn_of(std::min(from, to)),
                    east = std::max(west, end.turn_of(std::max(from, to) - 1)),
                    step = to < from ? -1 : 1;
      for (int64_t next = step > 0 ? west : east; next >= west && next <= east; next += step) {
        const auto part_at = [&](int64_t x) { return std::clamp((x - from) / way, 0.0, 1.0); };
        const int64_t begin = end.west + (step > 0 ? next : next + 1) * kUnitsOfTurn;
        if (next != turn) {
          if (cut.size()) cut.add_separator(lines.z, lines.m);
          turn = next;
          add(i, way != 0 ? part_at(begin) : 0);
        }
        add(i, way != 0 ? part_at(begin + step * kUnitsOfTurn) : 1);
      }
    }
  });
  return cut;
}

// The end of a map is a curve, which an edge along it follows.
Points bend_along_end(const GX_SHAPE& areas, const End& end) {
  constexpr int64_t kStep = kUnitsOfTurn / 720;  // some 40 metres from the curve
  Points bent;
  for_each_part(areas, [&](Range part) {
    if (bent.size()) bent.add_separator(areas.z, areas.m);
    for_each_ring(areas, part, [&](Range ring) {
      for (int32_t i = ring.first; i + 1 < ring.end(); ++i) {
        const GX_SYSTEM_POINT &a = areas.points[i], &b = areas.points[i + 1];
        const bool is_along_end = a.x == b.x && (a.x == end.first_of(0) || a.x == end.last_of(0));
        const int64_t steps = is_along_end ? std::abs(b.y - a.y) / kStep : 0;
        for (int64_t step = 0; step <= steps; ++step)
          bent.add_on_edge(areas, i, static_cast<double>(step) / static_cast<double>(steps + 1));
      }
      bent.add_on_edge(areas, ring.end() - 1, 0);
    });
  });
  return bent;
}

int32_t cut_areas(const End& end, int64_t first, int64_t last, const GX_SHAPE& areas,
                  GX_SHAPE* cut) {
  const GX_COORDREF& degrees = *areas.coordref;
  const Axis x = x_axis(degrees), y = y_axis(degrees);
  for (int64_t turns = first; turns <= last; ++turns) {
    const GX_ENVELOPE map{x.to_plane(end.first_of(turns)), y.to_plane(areas.envelope.miny),
                          x.to_plane(end.last_of(turns)), y.to_plane(areas.envelope.maxy)};
    Reached part;
    if (int32_t code = make_in_degrees(degrees.coordsys, &part)) return code;
    if (int32_t code = TqShapeClip(&areas, &map, part.get())) return code;
    turn(static_cast<int32_t>(-turns), part.get());
    // What lies around a pole begins and ends somewhere on the map.
    if (int32_t code = TqShapeUnion(cut, part.get(), cut)) return code;
  }
  return set_points(cut, cut->entity_type, bend_along_end(*cut, end));
}

}  // namespace

int32_t cut_at_end(const KU_COORDSYS* map, Reached* shape) {
  const GX_SHAPE& source = **shape;
  End end;
  if (!find_end(map, *source.coordref, &end)) return shape->reset(), 0;
  const int64_t first = end.turn_of(source.envelope.minx + 1),
                last = end.turn_of(source.envelope.maxx - 1);
  if (first >= last) return shape->reset(), 0;
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(source.coordref, &made)) return code;
  Reached cut(made);
  if (base_type(source) == GX_AREA) {
    if (int32_t code = cut_areas(end, first, last, source, made)) return code;
  } else {
    const Points lines = cut_lines(source, end);
    if (int32_t code = set_points(made, entity_type_of(base_type(source), lines), lines))
      return code;
  }
  *shape = std::move(cut);
  return 0;
}

}  // namespace kob::shape
