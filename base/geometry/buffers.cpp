// What lies within a distance of a shape.
#include <algorithm>
#include <numeric>

#include "base/geometry/local_plane.h"
#include "base/geometry/result.h"

namespace kob::shape {
namespace {

// Lines to put a buffer around. Of a ring GEOS spares what lies within, and finds that wrongly when
// the buffer is much wider than the ring.
geos::Geometry make_lines(const Points& lines, GX_SYSTEM_POINT offset) {
  Points open = open_rings(lines, true);
  return geos::make(borrow(open, GX_LINE | GX_MULTIPART), offset);
}

// Of a ring with few points GEOS guesses whether anything of it is left when its border moves
// inwards. It can be wrong then, and leaves out an area, or fills a hole.
bool may_have_lost_ring(const GEOSGeometry* areas, double distance, const GEOSGeometry* buffer) {
  constexpr int kEnough = 9;
  const GEOSContextHandle_t c = geos::context();
  const auto has_few_points = [&](const GEOSGeometry* ring) {
    return GEOSGetNumCoordinates_r(c, ring) < kEnough;
  };
  const int count = GEOSGeom_getDimensions_r(c, areas) == 2 ? GEOSGetNumGeometries_r(c, areas) : 0;
  if (distance < 0 && count == 1 && GEOSisEmpty_r(c, buffer) == 0) return false;
  for (int i = 0; i < count; ++i) {
    const GEOSGeometry* area = GEOSGetGeometryN_r(c, areas, i);
    if (distance < 0 && has_few_points(GEOSGetExteriorRing_r(c, area))) return true;
    const int holes = distance > 0 ? GEOSGetNumInteriorRings_r(c, area) : 0;
    for (int hole = 0; hole < holes; ++hole)
      if (has_few_points(GEOSGetInteriorRingN_r(c, area, hole))) return true;
  }
  return false;
}

// The areas with all that lies near their borders, or without that: slower, and never a guess.
geos::Geometry buffer_by_borders(const GEOSGeometry* areas, double distance, int segments) {
  const GEOSContextHandle_t c = geos::context();
  const geos::Geometry borders(GEOSBoundary_r(c, areas));
  const geos::Geometry lines =
      borders ? make_lines(shape::take(borders.get(), 1, {}), {}) : nullptr;
  if (!lines) return nullptr;
  const geos::Geometry near(GEOSBuffer_r(c, lines.get(), std::abs(distance), segments));
  if (!near) return nullptr;
  return geos::Geometry(distance < 0 ? GEOSDifference_r(c, areas, near.get())
                                     : GEOSUnion_r(c, areas, near.get()));
}

// Areas on whole units. To round each point by itself is mostly enough. Where lines cross by that
// GEOS makes areas anew, in a time that goes with the square of their number.
geos::Geometry on_whole_units(const GEOSGeometry* areas) {
  const GEOSContextHandle_t c = geos::context();
  geos::Geometry rounded(GEOSGeom_setPrecision_r(c, areas, 1.0, GEOS_PREC_NO_TOPO));
  if (rounded && GEOSisValid_r(c, rounded.get()) == 1) return rounded;
  return geos::Geometry(GEOSGeom_setPrecision_r(c, areas, 1.0, 0));
}

// A buffer in system units, with its round corners as fine as the number of points allows.
int32_t buffer(const GEOSGeometry* geometry, double distance, int quadrant_segments,
               int32_t max_pts, geos::Geometry* result) {
  for (int segments = quadrant_segments; segments > 0; segments /= 2) {
    geos::Geometry exact(GEOSBuffer_r(geos::context(), geometry, distance, segments));
    if (exact && may_have_lost_ring(geometry, distance, exact.get()))
      exact = buffer_by_borders(geometry, distance, segments);
    if (!exact) return TQ_INVALID_SHAPE;
    *result = on_whole_units(exact.get());
    if (!*result) return TQ_INVALID_SHAPE;
    if (max_pts <= 0 || GEOSGetNumCoordinates_r(geos::context(), result->get()) <= max_pts)
      return 0;
  }
  return TQ_TOO_MANY_POINTS;
}

int32_t deliver_buffer(const GX_SHAPE& source, const GEOSGeometry* area, GX_SYSTEM_POINT offset,
                       GX_SHAPE* target) {
  Points points = shape::take(area, 2, offset);
  if (!are_in_range(points.xy, system_limit(*source.coordref))) return TQ_CORRIDOR_OUT_OF_RANGE;
  return deliver(source, GX_AREA, points, target);
}

// --- On the earth ---

// The buffer of one part is made in a plane around its middle, in whole millimetres.
class EarthBuffer {
 public:
  EarthBuffer(const GX_SHAPE& source, Range part, const Earth& earth)
      : source_(source), earth_(earth), plane_(earth, middle_of(source, part)) {
    const auto add = [&](Range line) {
      points_.begin_ring();
      for (const GX_POINT& place : places_along(source, line, earth)) {
        const GX_POINT point = plane_.enter(place);
        points_.xy.push_back({kMiddle.x + to_units(point.x), kMiddle.y + to_units(point.y)});
      }
    };
    base_type(source) == GX_AREA ? for_each_ring(source, part, add) : add(part);
  }

  // Adds it to the areas, in the source's reference.
  int32_t make(double metres, int segments, Points* areas) {
    const geos::Geometry shape = geometry();
    geos::Geometry area;
    if (!shape) return TQ_INVALID_SHAPE;
    if (int32_t code = buffer(shape.get(), metres * kUnits, segments, 0, &area)) return code;
    if (!reaches_pole(area.get())) return leave(area.get(), 0, areas);
    // Around a pole a border has no inside in degrees. Halves have one: they meet in the meridian
    // of the middle and, beyond the pole, in the opposite one.
    for (const int side : {-1, 1}) {
      const double far = 3e10;  // beyond the earth's other end
      const geos::Geometry half(GEOSClipByRect_r(geos::context(), area.get(), side < 0 ? -far : 0,
                                                 -far, side < 0 ? 0 : far, far));
      if (!half) return TQ_INVALID_SHAPE;
      if (int32_t code = leave(half.get(), side, areas)) return code;
    }
    return 0;
  }

 private:
  static constexpr double kUnits = 1000;
  // System units are positive.
  static constexpr GX_SYSTEM_POINT kMiddle{1'000'000'000'000, 1'000'000'000'000};
  static int64_t to_units(double metres) { return std::llrint(metres * kUnits); }

  static GX_POINT middle_of(const GX_SHAPE& source, Range part) {
    GX_SHAPE view = source;
    view.points += part.first;
    view.num_points = part.count;
    view.z = view.m = nullptr;
    TqsNvelop(&view);
    const GX_SYSTEM_ENVELOPE& box = view.envelope;
    return {x_axis(*source.coordref).to_plane(std::midpoint(box.minx, box.maxx)),
            y_axis(*source.coordref).to_plane(std::midpoint(box.miny, box.maxy))};
  }

  geos::Geometry geometry() {
    const int32_t type = base_type(source_);
    if (type == GX_POINT_SHAPE) return geos::make(borrow(points_, type), kMiddle);
    if (type != GX_AREA) return make_lines(points_, kMiddle);
    // An outline that goes along a pole and the 180th meridian falls on itself here.
    const geos::Geometry raw = geos::make(points_, kMiddle);
    geos::Geometry area = raw ? valid_areas(raw.get()) : nullptr;
    // A tiny one at a pole has nothing but its outline.
    const bool is_lost = area && GEOSisEmpty_r(geos::context(), area.get()) == 1;
    return is_lost ? make_lines(points_, kMiddle) : std::move(area);
  }

  bool reaches_pole(const GEOSGeometry* area) const {
    double low = 0, high = 0;
    GEOSGeom_getYMin_r(geos::context(), area, &low);
    GEOSGeom_getYMax_r(geos::context(), area, &high);
    return high >= plane_.pole(true) * kUnits || low <= plane_.pole(false) * kUnits;
  }

  // `side` tells the half that lies west or east of the middle; 0 for a whole buffer.
  int32_t leave(const GEOSGeometry* area, int side, Points* areas) const {
    const Points made = shape::take(area, 2, kMiddle);
    if (areas->size() && made.size()) areas->add_separator(false, false);
    int32_t code = 0;
    for_each_known_ring(made, [&](Range ring, bool is_shell) {
      if (is_shell && ring.first > 0) areas->add_separator(false, false);
      areas->begin_ring();
      for (int32_t i = ring.first; i < ring.end(); ++i) {
        const GX_POINT to = metres(made.xy[i]);
        if (i > ring.first) add_between(metres(made.xy[i - 1]), to, side, 0, areas, &code);
        add(place_of(to, side), areas, &code);
      }
    });
    return code;
  }

  static GX_POINT metres(const GX_SYSTEM_POINT& point) {
    return {static_cast<double>(point.x - kMiddle.x) / kUnits,
            static_cast<double>(point.y - kMiddle.y) / kUnits};
  }

  GX_POINT place_of(const GX_POINT& point, int side) const {
    GX_POINT place = plane_.leave(point);
    if (side == 0) return place;
    const double turn = plane_.turn(), middle = plane_.middle().x;
    if (point.x == 0) {
      const bool beyond = point.y > plane_.pole(true) || point.y < plane_.pole(false);
      place.x = beyond ? middle + side * turn / 2 : middle;
    } else if ((place.x - middle) * side < 0) {
      // On the other side by rounding alone: of the middle, or of its opposite.
      place.x = std::abs(place.x - middle) < turn / 4 ? middle : place.x + side * turn;
    }
    return place;
  }

  // Straight in the plane is not straight in degrees, least of all near a pole.
  void add_between(const GX_POINT& a, const GX_POINT& b, int side, int depth, Points* areas,
                   int32_t* code) const {
    if (side != 0 && a.x == 0 && b.x == 0) return add_pole(a.y, b.y, side, areas, code);
    constexpr int kDeepest = 12;
    const GX_POINT from = place_of(a, side), to = place_of(b, side);
    const double degree = plane_.turn() / 360;
    if (depth == kDeepest ||
        (std::abs(from.x - to.x) <= 8 * degree && std::abs(from.y - to.y) <= 2 * degree)) {
      return;
    }
    const GX_POINT middle{(a.x + b.x) / 2, (a.y + b.y) / 2};
    add_between(a, middle, side, depth + 1, areas, code);
    add(place_of(middle, side), areas, code);
    add_between(middle, b, side, depth + 1, areas, code);
  }

  // Where the cut of a half passes a pole, its border turns from one meridian to the other.
  void add_pole(double from, double to, int side, Points* areas, int32_t* code) const {
    const double turn = plane_.turn(), middle = plane_.middle().x;
    const auto pass = [&](bool north) {
      const double pole = plane_.pole(north);
      if ((from < pole) == (to < pole)) return;
      GX_POINT near{middle, (north ? 1 : -1) * turn / 4}, far{middle + side * turn / 2, near.y};
      if ((from < pole) != north) std::swap(near, far);
      add(near, areas, code);
      add(far, areas, code);
    };
    pass(from > to);
    pass(from < to);
  }

  void add(const GX_POINT& place, Points* areas, int32_t* code) const {
    const GX_COORDREF& c = *source_.coordref;
    GX_SYSTEM_POINT point{};
    if (!to_system(x_axis(c), place.x, system_limit(c), &point.x) ||
        !to_system(y_axis(c), place.y, system_limit(c), &point.y)) {
      *code = TQ_CORRIDOR_OUT_OF_RANGE;
    }
    areas->xy.push_back(point);
  }

  const GX_SHAPE& source_;
  const Earth& earth_;
  const LocalPlane plane_;
  Points points_;
};

int32_t buffer_on_earth(const GX_SHAPE& source, const Earth& earth, double metres, int segments,
                        int32_t max_pts, GX_SHAPE* target) {
  std::vector<EarthBuffer> parts;
  for_each_part(source, [&](Range part) { parts.emplace_back(source, part, earth); });
  for (; segments > 0; segments /= 2) {
    Points areas;
    for (EarthBuffer& part : parts) {
      if (int32_t code = part.make(metres, segments, &areas)) return code;
    }
    const GX_SYSTEM_POINT offset = geos::offset_of(source);
    const geos::Geometry raw = geos::make(areas, offset);
    const geos::Geometry area = raw ? valid_areas(raw.get()) : nullptr;
    if (!area) return TQ_INVALID_SHAPE;
    if (max_pts > 0 && GEOSGetNumCoordinates_r(geos::context(), area.get()) > max_pts) continue;
    return deliver_buffer(source, area.get(), offset, target);
  }
  return TQ_TOO_MANY_POINTS;
}

constexpr int kFinest = 16;  // segments to a quarter of a circle

int32_t check_buffer(const GX_SHAPE* source, double distance, int32_t max_pts,
                     const GX_SHAPE* target) {
  if (int32_t code = check_source(source)) return code;
  if (int32_t code = check_target(target)) return code;
  return std::isfinite(distance) && max_pts >= 0 ? 0 : TQ_BAD_VALUE;
}

int32_t plain_buffer(const GX_SHAPE& source, double distance, int segments, int32_t max_pts,
                     GX_SHAPE* target) {
  if (TqShapeIsNil(&source)) return deliver(source, GX_NIL, {}, target);
  const double units = distance * source.coordref->xyunits;
  if (std::abs(units) > kHighLimit) return TQ_CORRIDOR_OUT_OF_RANGE;
  const GX_SYSTEM_POINT offset = geos::offset_of(source);
  const bool is_line = base_type(source) == GX_LINE || base_type(source) == GX_SIMPLE_LINE;
  Points lines;
  if (is_line) lines.xy.assign(source.points, source.points + source.num_points);
  const geos::Geometry geometry = is_line ? make_lines(lines, offset) : geos::make(source, offset);
  if (!geometry) return TQ_INVALID_SHAPE;
  geos::Geometry area;
  if (int32_t code = buffer(geometry.get(), units, segments, max_pts, &area)) return code;
  return deliver_buffer(source, area.get(), offset, target);
}

}  // namespace

void add_places_up_to(const GX_POINT& end, const Earth& earth, std::vector<GX_POINT>* places) {
  if (!places->empty() && earth.is_geographic()) {  // else it is straight as it stands
    const double degree = M_PI / 180 / earth.unit();
    const GX_POINT from = places->back();
    const double longest = std::max(std::abs(end.x - from.x), std::abs(end.y - from.y));
    const int steps = static_cast<int>(std::min(std::ceil(longest / degree), 1000.0));
    for (int step = 1; step < steps; ++step) {
      const double share = static_cast<double>(step) / steps;
      places->push_back({std::lerp(from.x, end.x, share), std::lerp(from.y, end.y, share)});
    }
  }
  places->push_back(end);
}

std::vector<GX_POINT> places_along(const GX_SHAPE& shape, Range line, const Earth& earth) {
  const Axis x = x_axis(*shape.coordref), y = y_axis(*shape.coordref);
  std::vector<GX_POINT> places;
  for (int32_t i = line.first; i < line.end(); ++i)
    add_places_up_to({x.to_plane(shape.points[i].x), y.to_plane(shape.points[i].y)}, earth,
                     &places);
  return places;
}

}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeGenerateBuffer(const GX_SHAPE* source, double distance, int32_t max_pts,
                              GX_SHAPE* target) {
  if (int32_t code = check_buffer(source, distance, max_pts, target)) return code;
  return guarded([&] { return plain_buffer(*source, distance, kFinest, max_pts, target); });
}

int32_t TqShapeGenerateBufferLU(const GX_SHAPE* source, const char* unit_name, double distance,
                                int32_t num_segments, int32_t max_pts, GX_SHAPE* target) {
  if (int32_t code = check_buffer(source, distance, max_pts, target)) return code;
  const double metres = distance * ku_linear_unit_factor(unit_name);
  if (ku_linear_unit_factor(unit_name) == 0) return TQ_BAD_UNIT;
  if (int32_t code = check_latitudes(*source)) return code;
  const int segments = num_segments > 0 ? std::clamp(num_segments / 4, 1, 1000) : kFinest;
  return guarded([&] {
    const Earth earth(*source->coordref);
    return earth.is_geographic() && !TqShapeIsNil(source)
               ? buffer_on_earth(*source, earth, metres, segments, max_pts, target)
               : plain_buffer(*source, metres / earth.unit(), segments, max_pts, target);
  });
}
