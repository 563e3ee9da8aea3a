// How far shapes are from each other.
#include <cmath>

#include "base/geometry/local_plane.h"
#include "base/geometry/nearest.h"
#include "base/geometry/outline.h"
#include "base/geometry/turn.h"

namespace kob::shape {
namespace {

// Does one of them reach into an area, where it may be far from all edges?
bool reach_into(const GX_SHAPE& first, const GX_SHAPE& second, const Edges& a, const Edges& b) {
  return (base_type(first) == GX_AREA || base_type(second) == GX_AREA) &&
         boxes_meet(a.box(), b.box()) && meet(Outline(first, b.box()), Outline(second, a.box()));
}

// The nearest points of two shapes with the same reference, or false when there are none.
bool nearest(const GX_SHAPE& first, const GX_SHAPE& second, bool inside_test, GX_POINT ends[2]) {
  const Edges a(first), b(second);
  if (!find_nearest(a, b, ends)) return false;
  if (inside_test && reach_into(first, second, a, b)) ends[1] = ends[0];
  const GX_COORDREF& c = *first.coordref;
  for (GX_POINT* end : {&ends[0], &ends[1]})
    *end = {c.falsex + end->x / c.xyunits, c.falsey + end->y / c.xyunits};
  return true;
}

int32_t distance_of(const GX_SHAPE* first, const GX_SHAPE* second, int32_t inside_test,
                    GX_POINT ends[2]) {
  if (int32_t code = check_source(first)) return code;
  if (int32_t code = check_source(second)) return code;
  if (!TqCoordRefIsEqualEx(first->coordref, second->coordref, 1)) return TQ_INCOMPATIBLE_COORDREFS;
  if (TqShapeIsNil(first) || TqShapeIsNil(second)) return TQ_INVALID_SHAPE;
  return guarded([&] {
    return nearest(*first, *second, inside_test != 0, ends)
               ? 0
               : static_cast<int32_t>(TQ_INVALID_SHAPE);
  });
}

// --- On the earth ---

// Does one reach into an area after some turns? Beyond the 180th meridian the same places have
// other longitudes.
bool reach_into_after_turns(const GX_SHAPE& first, const GX_SHAPE& second) {
  if (base_type(first) != GX_AREA && base_type(second) != GX_AREA) return false;
  const Turn turn = turn_of(first.coordref->coordsys);
  GX_ENVELOPE here{}, there{};
  if (TqShapeGetExtent(&first, 0, &here) || TqShapeGetExtent(&second, 0, &there) ||
      !is_on_earth(here, turn) || !is_on_earth(there, turn))
    return false;
  const int64_t units = std::llrint(turn.length * first.coordref->xyunits),
                last = std::llrint(std::floor((here.maxx - there.minx) / turn.length));
  for (int64_t i = std::llrint(std::ceil((here.minx - there.maxx) / turn.length)); i <= last; ++i) {
    if (i == 0) continue;  // as they are they don't
    Points points;
    points.add(second, {0, second.num_points});
    for (GX_SYSTEM_POINT& point : points.xy)
      if (!is_separator(point)) point.x += i * units;
    const GX_SHAPE moved = borrow(points, second.entity_type);
    if (reach_into(first, moved, Edges(first), Edges(moved))) return true;
  }
  return false;
}

// Finds the edges of two shapes that can be nearest, by their boxes in degrees.
class Neighbours {
 public:
  Neighbours(const GX_COORDREF& coordref, const Earth& earth)
      : unit_(earth.unit() / coordref.xyunits),
        equator_(-coordref.falsey * coordref.xyunits),
        radius_(earth.least_radius()) {}

  // The edges from which it may be no farther to the others than so many metres.
  Edges within(double metres, const Edges& edges, const Edges& others) const {
    if (edges.list().empty() || others.list().empty()) return edges;
    const double angle = metres / (2 * radius_);
    Search search{*this, edges, others, angle < M_PI / 2 ? square_of_sine(angle) : 1, {}};
    search.take_below(edges.tree().num_levels() - 1, 0);
    return Edges(std::move(search.found));
  }

 private:
  static double square_of_sine(double angle) { return std::pow(std::sin(angle), 2); }

  // The haversine of the shortest way that there can be, on a sphere within the earth.
  double least(const GX_SYSTEM_ENVELOPE& a, const GX_SYSTEM_ENVELOPE& b) const {
    const auto gap = [](int64_t a_min, int64_t a_max, int64_t b_min, int64_t b_max) {
      return static_cast<double>(std::max({int64_t{0}, a_min - b_max, b_min - a_max}));
    };
    const double up = gap(a.miny, a.maxy, b.miny, b.maxy) * unit_;
    // The way around the other side may be the shorter one, and longitudes go on beyond 180.
    const double middles = static_cast<double>(a.minx + a.maxx - b.minx - b.maxx) / 2 * unit_,
                 widths = static_cast<double>(a.maxx - a.minx + b.maxx - b.minx) / 2 * unit_,
                 across = std::max(std::abs(std::remainder(middles, 2 * M_PI)) - widths, 0.0);
    const auto narrowest = [this](const GX_SYSTEM_ENVELOPE& box) {
      const double north = static_cast<double>(box.maxy) - equator_,
                   south = equator_ - static_cast<double>(box.miny);
      return std::cos(std::min(std::max(north, south) * unit_, M_PI / 2));
    };
    return square_of_sine(up / 2) +
           (across > 0 ? narrowest(a) * narrowest(b) * square_of_sine(across / 2) : 0);
  }

  struct Search {
    const Neighbours& on_earth;
    const Edges &edges, &others;
    const double most;
    std::vector<Edges::Edge> found;

    void take_below(size_t level, size_t i) {
      const BoxTree& tree = edges.tree();
      if (!has_other_near(tree.box(level, i), others.tree().num_levels() - 1, 0)) return;
      if (level == 0) return found.push_back(edges.list()[i]);
      take_below(level - 1, 2 * i);
      if (2 * i + 1 < tree.size(level - 1)) take_below(level - 1, 2 * i + 1);
    }
    bool has_other_near(const GX_SYSTEM_ENVELOPE& box, size_t level, size_t i) const {
      const BoxTree& tree = others.tree();
      if (on_earth.least(box, tree.box(level, i)) > most) return false;
      return level == 0 || has_other_near(box, level - 1, 2 * i) ||
             (2 * i + 1 < tree.size(level - 1) && has_other_near(box, level - 1, 2 * i + 1));
    }
  };

  const double unit_, equator_, radius_;
};

// Where edges that are straight in degrees lie in a plane, in whole parts of a metre.
constexpr double kPartsOfMetre = 1e7;
Edges enter(const Edges& edges, const GX_COORDREF& coordref, const LocalPlane& plane,
            const Earth& earth) {
  // Near the other end of the earth a short way is a long one in the plane, and may lead right
  // through its middle. There the points alone are enough: they are at most a degree apart.
  constexpr double kLongest = 3e6 * kPartsOfMetre;
  const Axis x = x_axis(coordref), y = y_axis(coordref);
  std::vector<Edges::Edge> entered;
  const GX_SYSTEM_POINT* last = nullptr;
  GX_SYSTEM_POINT from{};
  const auto enter_place = [&](const GX_POINT& place) {
    const GX_POINT p = plane.enter(place);
    return GX_SYSTEM_POINT{std::llrint(p.x * kPartsOfMetre), std::llrint(p.y * kPartsOfMetre)};
  };
  std::vector<GX_POINT> places;
  for (const Edges::Edge& edge : edges.list()) {
    places = {{x.to_plane(edge.a.x), y.to_plane(edge.a.y)}};
    if (!last || !(*last == edge.a)) from = enter_place(places[0]);
    last = &edge.b;
    if (edge.a == edge.b)
      entered.push_back({from, from});
    else
      add_places_up_to({x.to_plane(edge.b.x), y.to_plane(edge.b.y)}, earth, &places);
    for (size_t i = 1; i < places.size(); ++i) {
      const GX_SYSTEM_POINT to = enter_place(places[i]);
      const bool is_short = std::hypot(to.x - from.x, to.y - from.y) <= kLongest;
      if (is_short)
        entered.push_back({from, to});
      else
        entered.insert(entered.end(), {{from, from}, {to, to}});
      from = to;
    }
  }
  return Edges(std::move(entered));
}

// The same edges in pieces that are no longer along x and y than so many units. Towards the poles
// longitudes come together, and pieces may have more of them to bulge out as far.
Edges in_pieces(const Edges& edges, double longest, const GX_COORDREF& coordref,
                const Earth& earth) {
  const Axis latitudes = y_axis(coordref);
  std::vector<Edges::Edge> pieces;
  pieces.reserve(edges.list().size());
  for (const Edges::Edge& edge : edges.list()) {
    const auto x = static_cast<double>(edge.b.x - edge.a.x),
               y = static_cast<double>(edge.b.y - edge.a.y);
    const double from_latitude = latitudes.to_plane(edge.a.y) * earth.unit(),
                 to_latitude = latitudes.to_plane(edge.b.y) * earth.unit(),
                 least = from_latitude * to_latitude <= 0
                             ? 0
                             : std::min(std::abs(from_latitude), std::abs(to_latitude)),
                 width = std::abs(x) * std::sqrt(std::max(std::cos(least), 0.0));
    // One that is a spiral there bulges out by both.
    const double size = std::max({width, std::abs(y), std::sqrt(std::abs(x * y))});
    const int count = static_cast<int>(std::min(std::ceil(size / longest), 1000.0));
    GX_SYSTEM_POINT from = edge.a;
    for (int i = 1; i < count; ++i) {
      const GX_SYSTEM_POINT to{edge.a.x + std::llrint(x * i / count),
                               edge.a.y + std::llrint(y * i / count)};
      pieces.push_back({from, to});
      from = to;
    }
    pieces.push_back({from, edge.b});
  }
  return Edges(std::move(pieces));
}

// The nearest places are looked for in a plane around one of them, where distances are true; what
// is found there is the next middle, by turns on each of the shapes. It begins with the places that
// are nearest in degrees.
//
// Edges are straight in degrees, and bulge out beside the shortest ways between their ends. So
// those that may be nearest are taken into ever shorter pieces, until that doesn't matter.
double distance_on_earth(const GX_SHAPE& first, const GX_SHAPE& second, const Earth& earth,
                         const GX_POINT nearest[2]) {
  constexpr double kDegree = M_PI / 180, kFiner = 8, kCentimetre = 0.01;
  constexpr size_t kMany = 4096;
  const GX_COORDREF& coordref = *first.coordref;
  const Neighbours neighbours(coordref, earth);
  Edges a(first), b(second);
  GX_POINT middle = nearest[0];
  double shortest = earth.metres(nearest[0], nearest[1]), bulge = 0;
  for (double step = kDegree;; step /= kFiner) {
    const double units = std::max(step / earth.unit() * coordref.xyunits, 1.0);
    double looked_within = HUGE_VAL;
    shortest += bulge;
    bulge = earth.axis() * step * step / 2;
    a = in_pieces(a, units, coordref, earth);
    b = in_pieces(b, units, coordref, earth);
    for (int round = 0, vain = 0; vain < 2; ++round) {
      if (shortest < 0.9 * looked_within) {
        looked_within = shortest;
        // The nearest ones must not be rounded away.
        const double most = shortest * (1 + 1e-9) + 1e-3 + (round ? bulge : 0);
        a = neighbours.within(most, a, b);
        b = neighbours.within(most, b, a);
      }
      const LocalPlane plane(earth, middle);
      GX_POINT ends[2];
      if (!find_nearest(enter(a, coordref, plane, earth), enter(b, coordref, plane, earth), ends))
        return shortest;
      for (GX_POINT& end : ends) end = plane.leave({end.x / kPartsOfMetre, end.y / kPartsOfMetre});
      const double distance = earth.metres(ends[0], ends[1]);
      vain = distance < shortest * (1 - 1e-6) ? 0 : vain + 1;
      shortest = std::min(shortest, distance);
      middle = ends[round % 2 == 0];
    }
    // There are many left where one shape runs around the other, equally far everywhere.
    const bool are_many = a.list().size() + b.list().size() > kMany;
    if (are_many || units == 1 || bulge <= std::max(kCentimetre, shortest * 1e-6)) return shortest;
  }
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeCalculateDistance(const GX_SHAPE* first, const GX_SHAPE* second, double* distance,
                                 int32_t inside_test) {
  GX_POINT ends[2];
  if (int32_t code = distance_of(first, second, inside_test, ends)) return code;
  if (!distance) return TQ_NULL_POINTER;
  *distance = std::hypot(ends[0].x - ends[1].x, ends[0].y - ends[1].y);
  return 0;
}

int32_t TqShapeCalculateDistanceLU(const GX_SHAPE* first, const GX_SHAPE* second,
                                   const char* unit_name, double* distance, int32_t inside_test) {
  GX_POINT ends[2];
  if (int32_t code = distance_of(first, second, inside_test, ends)) return code;
  const double factor = ku_linear_unit_factor(unit_name);
  if (factor == 0) return TQ_BAD_UNIT;
  if (!distance) return TQ_NULL_POINTER;
  if (int32_t code = check_latitudes(*first)) return code;
  if (int32_t code = check_latitudes(*second)) return code;
  return guarded([&]() {
    const Earth earth(*first->coordref);
    if (inside_test && earth.is_geographic() && !(ends[0] == ends[1]) &&
        reach_into_after_turns(*first, *second)) {
      *distance = 0;
      return 0;
    }
    double metres = earth.metres(ends[0], ends[1]);
    const bool single = first->num_points == 1 && second->num_points == 1;
    // What is nearest in degrees is not so on the earth, unless the shapes meet.
    if (earth.is_geographic() && !single && !(ends[0] == ends[1])) {
      metres = distance_on_earth(*first, *second, earth, ends);
    }
    *distance = metres / factor;
    return 0;
  });
}
