#include "base/geometry/project.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <span>
#include <vector>

#include "base/geometry/earth.h"
#include "base/geometry/geometry.h"
#include "base/geometry/map_end.h"
#include "base/geometry/projected_ring.h"
#include "base/geometry/reach.h"
#include "base/geometry/reason.h"
#include "base/geometry/unroll.h"
#include "base/projection/ku.h"

namespace kob::shape {
namespace {

// Edges get points where they are curves, and a shape may be wanted only as a whole. A window is
// one for thousands of rows, so that it may cost more: its edges are true to a centimetre.
enum class Way { kOfCorners, kOfEdges, kWhole, kWindow };
bool is_wanted_whole(Way way) {
  return way == Way::kWhole || way == Way::kWindow;
}

// The corners of a shape, and behind which of them there is an edge.
struct CornersAndEdges {
  std::vector<Place> places;
  std::vector<bool> begins_edge;

  CornersAndEdges(const Points& points, const GX_COORDREF& coordref) {
    const Axis x = x_axis(coordref), y = y_axis(coordref);
    const auto end_line = [&] {
      if (!begins_edge.empty()) begins_edge.back() = false;
    };
    places.reserve(points.size());
    auto ring = points.rings.begin();
    for (size_t i = 0; i < points.size(); ++i) {
      const GX_SYSTEM_POINT& point = points.xy[i];
      const bool begins_ring = ring != points.rings.end() && *ring == static_cast<int32_t>(i);
      if (begins_ring) ++ring;
      if (begins_ring || is_separator(point)) end_line();
      if (is_separator(point)) continue;
      places.push_back({{x.to_plane(point.x), y.to_plane(point.y)}, {}, static_cast<double>(i)});
      begins_edge.push_back(true);
    }
    end_line();
  }
};

// The height or measure at a place, by its part of the edge behind a corner.
int64_t value_at(const std::vector<int64_t>& values, size_t corner, double part) {
  if (part == 0) return values[corner];
  const int64_t a = values[corner], b = values[corner + 1];
  if (a == TQ_NO_MEASURE || b == TQ_NO_MEASURE) return TQ_NO_MEASURE;
  return std::llrint(std::lerp(static_cast<double>(a), static_cast<double>(b), part));
}

// What `corners` becomes with places on its edges. None of them has its x and y yet.
Points with_places(const Points& corners, const std::vector<Place>& places) {
  Points points;
  auto ring = corners.rings.begin();
  for (const Place& place : places) {
    const auto corner = static_cast<int32_t>(place.at);
    const double part = place.at - corner;
    if (part == 0 && corner > 0 && is_separator(corners.xy[corner - 1]))
      points.add_separator(corners.has_z(), corners.has_m());
    if (part == 0 && ring != corners.rings.end() && *ring == corner) {
      points.begin_ring();
      ++ring;
    }
    points.xy.push_back({});
    if (corners.has_z()) points.z.push_back(value_at(corners.z, corner, part));
    if (corners.has_m()) points.m.push_back(value_at(corners.m, corner, part));
  }
  return points;
}

// A ring around a place that the plane has infinitely far away holds there what lay outside of it.
bool is_turned_out(const Points& points, const std::vector<Place>& places) {
  bool is_turned = false;
  int32_t separators = 0;
  for_each_known_ring(points, [&](Range ring, bool is_shell) {
    if (is_shell && ring.first > 0) ++separators;
    const std::span line(places.data() + ring.first - separators, static_cast<size_t>(ring.count));
    is_turned |= area_of(line, &Place::here) * area_of(line, &Place::there) < 0;
  });
  return is_turned;
}

int32_t change(const GX_SHAPE& source, const GX_COORDREF& coordref, const KU_GEOGTRAN* geogtran,
               Way way, GX_SHAPE* target);

// The way from one reference to another.
class Move {
 public:
  Move(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran)
      : from_(from), to_(to) {
    // Without a system at both ends the plane coordinates are taken as they are.
    projects_ = from.coordsys && to.coordsys && !ku_coordsys_eq(from.coordsys, to.coordsys);
    if (!projects_ || !geogtran) return;
    direction_ = ku_geogtran_direction(geogtran, from.coordsys, to.coordsys);
    if (direction_ >= 0) geogtran_ = geogtran;
    fits_ = direction_ >= 0 || same_base(from.coordsys, to.coordsys);
  }

  bool projects() const { return projects_; }

  int32_t project(int32_t count, GX_POINT* points) const {
    if (!fits_) return TQ_NOT_PROJECTED;
    if (!projects_) return 0;
    const int32_t answer = ku_transform(from_.coordsys, to_.coordsys, geogtran_, direction_ != 0,
                                        count, points, nullptr);
    return answer ? refuse_move(answer) : 0;
  }

  int32_t run(const GX_SHAPE& source, Way way, Points* points) const {
    points->add(source, {0, source.num_points});
    if (base_type(source) == GX_AREA) find_rings(points);
    const bool has_edges = base_type(source) != GX_POINT_SHAPE,
               adds_places = is_wanted_whole(way) || (has_edges && way != Way::kOfCorners);
    if (int32_t code = projects_ && adds_places ? project_lines(way, points)
                                                : move_xy(projects_ && has_edges, points))
      return code;
    if (int32_t code = rescale(z_axis(from_), z_axis(to_), points->xy, false, &points->z)) {
      return code;
    }
    return rescale(m_axis(from_), m_axis(to_), points->xy, true, &points->m);
  }

  // Could the points have come to lie on two sides of a map?
  bool may_reach_over_end(const GX_SHAPE& source, const Points& points) const {
    if (!projects_ || !ku_projcs_p(to_.coordsys) || base_type(source) == GX_POINT_SHAPE)
      return false;
    double left = HUGE_VAL, right = 0;
    for (const GX_SYSTEM_POINT& point : points.xy) {
      if (is_separator(point)) continue;
      left = std::min(left, static_cast<double>(point.x));
      right = std::max(right, static_cast<double>(point.x));
    }
    return may_reach_around(to_, (right - left) / to_.xyunits) && turn_of(to_.coordsys).length == 0;
  }

  // Does it become all that lies outside of it? The corners alone may seem so, where long edges
  // stay straight that should be curves.
  bool turns_out(const GX_SHAPE& source) const {
    if (base_type(source) != GX_AREA) return false;
    Points points, exact;
    points.add(source, {0, source.num_points});
    find_rings(&points);
    exact = points;
    std::vector<Place> places = CornersAndEdges(points, from_).places;
    bool crosses_end = false;
    return !project_corners(from_, to_, geogtran_, &places) &&
           !unroll(from_, to_, geogtran_, &points, &places, &crosses_end) &&
           is_turned_out(points, places) && project_lines(Way::kOfEdges, &exact);
  }

  // Null when the shape does not reach there.
  int32_t cut_at_end(const GX_SHAPE& source, Way way, Reached* cut) const {
    const KU_COORDSYS* earth = ku_projcs_geogcs(to_.coordsys);
    if (int32_t code = make_in_degrees(earth, cut)) return code;
    GX_COORDREF* degrees = (*cut)->coordref;
    TqCoordRefSetZ(degrees, to_.falsez, to_.zunits);
    TqCoordRefSetM(degrees, to_.falsem, to_.munits);
    if (int32_t code = change(source, *degrees, geogtran_, way, cut->get())) return code;
    return shape::cut_at_end(to_.coordsys, cut);
  }

  // Does each point keep its place? Then a shape stays as valid as it was.
  bool is_exact() const {
    const auto whole = [](double value) { return value == std::nearbyint(value); };
    return !projects_ && whole(to_.xyunits / from_.xyunits) &&
           whole((from_.falsex - to_.falsex) * to_.xyunits) &&
           whole((from_.falsey - to_.falsey) * to_.xyunits);
  }

 private:
  static bool same_base(const KU_COORDSYS* a, const KU_COORDSYS* b) {
    const auto base = [](const KU_COORDSYS* system) {
      return ku_projcs_p(system) ? ku_projcs_geogcs(system) : system;
    };
    return ku_geogcs_eq(base(a), base(b));
  }

  int32_t move_xy(bool projects_edges, Points* points) const {
    std::vector<GX_POINT> plane;
    plane.reserve(points->size());
    const Axis x = x_axis(from_), y = y_axis(from_);
    for (const GX_SYSTEM_POINT& point : points->xy) {
      if (!is_separator(point)) plane.push_back({x.to_plane(point.x), y.to_plane(point.y)});
    }
    const auto reaches_around = [&](const GX_COORDREF& coordref) {
      return projects_edges && may_reach_around(coordref, width_of(plane, &GX_POINT::x));
    };
    const bool begins_wide = reaches_around(from_);
    if (int32_t code = project(static_cast<int32_t>(plane.size()), plane.data())) return code;
    if (begins_wide || reaches_around(to_)) return project_lines(Way::kOfCorners, points);
    if (projects_edges) end_at_poles(&plane);
    return take_places(plane, points);
  }

  // Web maps have the poles infinitely far away, and PROJ some place there that the reference need
  // not hold. What leads to a pole, as Antarctica does, then ends where the reference does.
  void end_at_poles(std::vector<GX_POINT>* plane) const {
    constexpr double kFar = 1.5e8;  // metres, less than one beside a pole
    if (!ku_projcs_p(to_.coordsys)) return;
    const double far = kFar / ku_unit_factor(ku_projcs_unit(to_.coordsys));
    const auto is_pole = [&](const GX_POINT& point) { return std::abs(point.y) > far; };
    if (std::ranges::none_of(*plane, is_pole) || turn_of(to_.coordsys).length == 0) return;
    const GX_ENVELOPE range = range_of(to_);
    for (GX_POINT& point : *plane)
      if (is_pole(point)) point.y = std::clamp(point.y, range.miny, range.maxy);
  }

  int32_t project_lines(Way way, Points* points) const {
    if (!fits_) return TQ_NOT_PROJECTED;
    CornersAndEdges corners(*points, from_);
    std::vector<Place>& places = corners.places;
    if (way != Way::kOfEdges)
      if (int32_t code = project_corners(from_, to_, geogtran_, &places)) return code;
    // Far from what a map is made for an edge may need thousands of points, and all in vain.
    if (is_wanted_whole(way) && !are_in_chart(places)) return TQ_NOT_PROJECTED;
    if (way != Way::kOfCorners) {
      if (int32_t code = project_edges(from_, to_, geogtran_, way == Way::kWindow,
                                       std::move(corners.begins_edge), &places))
        return code;
      *points = with_places(*points, places);
    }
    bool crosses_end = false;
    if (int32_t code = unroll(from_, to_, geogtran_, points, &places, &crosses_end)) return code;
    if (way != Way::kOfCorners && is_turned_out(*points, places)) return TQ_NOT_PROJECTED;
    if (is_wanted_whole(way) && (crosses_end || !is_whole(way, places))) return TQ_NOT_PROJECTED;
    std::vector<GX_POINT> plane;
    plane.reserve(places.size());
    for (const Place& place : places) plane.push_back(place.there);
    if (way == Way::kOfCorners) end_at_poles(&plane);
    return take_places(plane, points);
  }

  // Do all places lie where the plane shows each place once?
  bool are_in_chart(const std::vector<Place>& places) const {
    GX_ENVELOPE chart;
    if (!ku_coordsys_chart(to_.coordsys, &chart)) return false;
    const double hair = 1e-9 * (chart.maxx - chart.minx + chart.maxy - chart.miny);
    return std::ranges::all_of(places, [&](const Place& place) {
      return place.there.x >= chart.minx - hair && place.there.x <= chart.maxx + hair &&
             place.there.y >= chart.miny - hair && place.there.y <= chart.maxy + hair;
    });
  }
  // ... and does the way back lead from there? Then the plane has all that lies between them, too.
  // But a shape around the whole earth has two edges in one place, and one that reaches beyond its
  // own map may come back into it.
  bool is_whole(Way way, const std::vector<Place>& places) const {
    const auto [left, right] =
        std::ranges::minmax(places, {}, [](const Place& place) { return place.here.x; });
    const auto [low, high] =
        std::ranges::minmax(places, {}, [](const Place& place) { return place.here.y; });
    return are_in_chart(places) && leads_back(way, places) &&
           !closes_around(from_, to_, right.here.x - left.here.x) &&
           !ends_within(from_, {left.here.x, low.here.y, right.here.x, high.here.y});
  }

  // PROJ may have several ways between two systems, each for some countries, that differ by a
  // hundred metres, and take another one back. A window is sharp where each of its places comes
  // back: else what lies beside its edges is looked at on the earth, where the rows are led.
  bool leads_back(Way way, const std::vector<Place>& places) const {
    const double near = way == Way::kWindow ? 1e-8 : 1e-3;  // of a radian: 6 cm or 6 km
    const KU_COORDSYS* from = from_.coordsys;
    const KU_COORDSYS* earth = ku_projcs_p(from) ? ku_projcs_geogcs(from) : from;
    std::vector<GX_POINT> here, back;
    for (const Place& place : places) {
      here.push_back(place.here);
      back.push_back(place.there);
    }
    const auto count = static_cast<int32_t>(places.size());
    if ((earth != from && ku_transform(from, earth, nullptr, 1, count, here.data(), nullptr)) ||
        ku_transform(to_.coordsys, earth, nullptr, 1, count, back.data(), nullptr))
      return false;
    const double unit = ku_unit_factor(ku_geogcs_unit(earth));
    for (size_t i = 0; i < places.size(); ++i) {
      const double x = std::remainder((here[i].x - back[i].x) * unit, 2 * M_PI),
                   y = (here[i].y - back[i].y) * unit;
      if (!(std::hypot(x * std::cos(here[i].y * unit), y) < near)) return false;
    }
    return true;
  }

  // Puts the points, in their order, where they are in the new plane.
  int32_t take_places(const std::vector<GX_POINT>& plane, Points* points) const {
    const double limit = system_limit(to_);
    const GX_POINT* next = plane.data();
    for (GX_SYSTEM_POINT& point : points->xy) {
      if (is_separator(point)) continue;
      if (!to_system(x_axis(to_), next->x, limit, &point.x)) {
        return refuse_value("x", next->x, x_axis(to_), limit);
      }
      if (!to_system(y_axis(to_), next->y, limit, &point.y)) {
        return refuse_value("y", next->y, y_axis(to_), limit);
      }
      ++next;
    }
    return 0;
  }

  int32_t rescale(const Axis& from, const Axis& to, const std::vector<GX_SYSTEM_POINT>& xy,
                  bool measures, std::vector<int64_t>* values) const {
    const double limit = system_limit(to_);
    if (from.origin == to.origin && from.units == to.units && limit >= system_limit(from_))
      return 0;
    for (size_t i = 0; i < values->size(); ++i) {
      int64_t& value = (*values)[i];
      if (is_separator(xy[i]) || (measures && value == TQ_NO_MEASURE)) continue;
      const double plane = from.to_plane(value);
      if (!to_system(to, plane, limit, &value)) {
        return refuse_value(measures ? "m" : "z", plane, to, limit);
      }
    }
    return 0;
  }

  const GX_COORDREF &from_, &to_;
  const KU_GEOGTRAN* geogtran_ = nullptr;
  int32_t direction_ = 1;
  bool projects_ = false, fits_ = true;
};

// Curves stay what they are while only the units change; projected they are none any more.
int32_t move_curve(const GX_SHAPE& source, GX_SHAPE* target) {
  GX_KOBPOINT center{};
  double a = 0, b = 0, c = 0, d = 0;
  int32_t type = 0, count = 0, has_z = 0, has_m = 0;
  if (int32_t code = TqShapeGetParametricType(&source, &type)) return code;
  switch (type) {
    case GX_PARAMETRIC_CIRCLE:
      TqShapeGetCircle(&source, &center, &a, &count, &has_z, &has_m);
      return TqShapeGenerateCircleZM(&center, a, count, has_z, has_m, target);
    case GX_PARAMETRIC_ELLIPSE:
      TqShapeGetEllipse(&source, &center, &c, &a, &b, &count, &has_z, &has_m);
      return TqShapeGenerateEllipseZM(&center, a, b, c, count, has_z, has_m, target);
    default:
      TqShapeGetWedge(&source, &center, &a, &b, &c, &d, &count, &has_z, &has_m);
      return TqShapeGenerateWedgeZM(&center, a, b, c, d, count, has_z, has_m, target);
  }
}

// The area within all rings, and how long these are.
struct Measure {
  double area = 0, girth = 0;

  explicit Measure(const Points& areas) {
    for_each_known_ring(areas, [&](Range range, bool is_shell) {
      const std::span ring(areas.xy.data() + range.first, static_cast<size_t>(range.count));
      area += (is_shell ? 1 : -1) * std::abs(twice_area(ring)) / 2;
      for (size_t i = 1; i < ring.size(); ++i)
        girth += std::hypot(ring[i].x - ring[i - 1].x, ring[i].y - ring[i - 1].y);
    });
  }
};

// Rounding moves a border by a unit. Where long edges stay straight that should be curves, one may
// also come to cross another that runs beside it. That much is not seen on a map.
bool is_same_area(const Measure& before, const Measure& after) {
  constexpr double kParts = 1024;
  return std::abs(after.area - before.area) <= 2 * before.girth + before.area / kParts;
}

// Moved points fall on whole units, by which lines collapse and areas come to cross themselves.
// What was valid stays valid, or is refused when it would become another area; what was not is
// handed on as it is.
int32_t settle(const GX_SHAPE& source, Points* points, int32_t* entity_type) {
  const int32_t type = base_type(source);
  if (type == GX_POINT_SHAPE) return 0;
  const int32_t fault = check_points(type, points);
  if (!is_rule(fault)) return fault;
  bool ignored = false;
  if (const int32_t own = check_geometry(source, &ignored))
    return own == TQ_OUT_OF_MEMORY ? own : 0;
  if (type == GX_AREA) {
    const Measure before(*points);
    if (int32_t code = mend_areas(points)) return code;
    if (!is_same_area(before, Measure(*points))) return fault;
  } else if (int32_t code = mend_lines(type, points)) {
    return code;
  }
  *entity_type = entity_type_of(type, *points);
  return type == GX_AREA ? check_points(type, points) : 0;
}

struct FreeMoved {
  void operator()(GX_SHAPE* shape) const { TqShapeFree(shape); }
};

int32_t change(const GX_SHAPE& source, const GX_COORDREF& coordref, const KU_GEOGTRAN* geogtran,
               Way way, GX_SHAPE* target) {
  // Built apart: the target, which keeps its content after a failure, may be the source, and its
  // reference the one that is asked for.
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(&coordref, &made)) return code;
  const std::unique_ptr<GX_SHAPE, FreeMoved> moved(made);
  const Move move(*source.coordref, coordref, geogtran);
  if (is_parametric(source) && source.parametric && !move.projects()) {
    if (int32_t code = move_curve(source, made)) return code;
  } else if (!TqShapeIsNil(&source)) {
    if (!source.points) return TQ_INVALID_SHAPE;
    Points points;
    if (int32_t code = move.run(source, way, &points)) return code;
    if (!is_wanted_whole(way) && move.may_reach_over_end(source, points)) {
      Reached cut;
      if (int32_t code = move.cut_at_end(source, way, &cut)) return code;
      if (cut) return change(*cut, coordref, nullptr, way, target);
      if (way == Way::kOfCorners && move.turns_out(source)) return TQ_NOT_PROJECTED;
    }
    int32_t entity_type = source.entity_type;
    if (!move.is_exact()) {
      if (int32_t code = settle(source, &points, &entity_type)) {
        locate_refusal(&coordref);
        return code;
      }
    }
    if (int32_t code = set_points(made, entity_type, points)) return code;
  }
  made->feature_id = source.feature_id;
  return TqShapeDuplicate(made, target);
}

int32_t metres_along_y(const KU_COORDSYS* system, const GX_POINT& place, double* metres) {
  constexpr double kStep = 100;  // metres: short beside the earth, long beside what PROJ rounds
  const bool is_plane = ku_projcs_p(system);
  const KU_COORDSYS* base = is_plane ? ku_projcs_geogcs(system) : system;
  const Earth earth(base);
  if (!earth.is_geographic()) return TQ_NOT_PROJECTED;
  const double step = kStep / (is_plane ? Earth(system).unit() : earth.unit() * earth.axis());
  // At a pole or the edge of a plane there is something on one side only.
  for (const double y : {step, -step}) {
    GX_POINT ends[] = {place, {place.x, place.y + y}};
    if (is_plane && ku_transform(system, base, nullptr, 1, 2, ends, nullptr)) continue;
    *metres = earth.metres(ends[0], ends[1]) / step;
    if (*metres > 0) return 0;  // beyond a pole it is no number
  }
  return TQ_NOT_PROJECTED;
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

static int32_t change_checked(const GX_SHAPE* source, const GX_COORDREF* coordref,
                              const KU_GEOGTRAN* geogtran, Way way, GX_SHAPE* target) {
  if (int32_t code = check_source(source)) return code;
  if (int32_t code = check_target(target)) return code;
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  return guarded([&] { return change(*source, *coordref, geogtran, way, target); });
}

int32_t TqShapeChangeCoordRef(const GX_SHAPE* source, const GX_COORDREF* coordref,
                              const KU_GEOGTRAN* geogtran, GX_SHAPE* target) {
  return change_checked(source, coordref, geogtran, Way::kOfCorners, target);
}

int32_t TqsProjectWithEdges(const GX_SHAPE* source, const GX_COORDREF* coordref, GX_SHAPE* target) {
  const int32_t code = change_checked(source, coordref, nullptr, Way::kWhole, target);
  if (code != TQ_NOT_PROJECTED) return code;
  return guarded([&] {
    Reached reached;
    if (int32_t code = cut_to_reach(*source, *coordref, &reached)) return code;
    return change_checked(reached ? reached.get() : source, coordref, nullptr, Way::kOfEdges,
                          target);
  });
}

int32_t TqsProjectWhole(const GX_SHAPE* source, const GX_COORDREF* coordref, GX_SHAPE* target) {
  return change_checked(source, coordref, nullptr, Way::kWindow, target);
}

int32_t kob::shape::project_once(const GX_SHAPE& source, const GX_COORDREF& coordref,
                                 GX_SHAPE* target) {
  return change_checked(&source, &coordref, nullptr, Way::kOfEdges, target);
}

int32_t TqsProjectPoints(const GX_COORDREF* from, const GX_COORDREF* to,
                         const KU_GEOGTRAN* geogtran, int32_t count, GX_POINT* points) {
  if (!TqsCoordRefIsActive(from) || !TqsCoordRefIsActive(to)) return TQ_BAD_COORDREF;
  return guarded([&] { return Move(*from, *to, geogtran).project(count, points); });
}

int32_t TqsMetresAlongY(const GX_COORDREF* coordref, const GX_POINT* place, double* metres) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  return guarded([&] { return metres_along_y(coordref->coordsys, *place, metres); });
}
