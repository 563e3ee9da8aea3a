// What lies within a distance of a shape.
#include <algorithm>
#include <numeric>

#include "base/geometry/local_plane.h"
#include "base/geometry/result.h"
#include "base/geometry/turn.h"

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

using Places = std::vector<GX_POINT>;

// In how many pieces an edge follows the straight way between its ends in degrees.
double pieces_of(const GX_POINT& from, const GX_POINT& to, const Earth& earth, double fineness) {
  const double degree = M_PI / 180 / earth.unit(),
               longest = std::max(std::abs(to.x - from.x), std::abs(to.y - from.y));
  return std::ceil(std::min(
      std::max(longest / degree, std::sqrt(bulge(earth, from, to) / fineness)), 100'000.0));
}

// A buffer is made in a plane around the middle of what it surrounds, in whole millimetres. That is
// true where all of it lies near the middle.
class EarthBuffer {
 public:
  // `fineness`: how many metres a straight edge may be beside the true one.
  EarthBuffer(const GX_SHAPE& source, const Earth& earth, int32_t type,
              const std::vector<Places>& lines, double fineness)
      : source_(source),
        earth_(earth),
        type_(type),
        fineness_(fineness),
        plane_(earth, middle_of(lines)) {
    for (const Places& line : lines) {
      points_.begin_ring();
      for (const GX_POINT& place : line) {
        const GX_POINT point = plane_.enter(place);
        radius_ = std::max(radius_, std::hypot(point.x, point.y));
        points_.xy.push_back({kMiddle.x + to_units(point.x), kMiddle.y + to_units(point.y)});
      }
    }
  }

  // Then distances from it are wrong by less than what the finest round corners are.
  static constexpr double kTrue = 130e3;
  bool is_true() const { return radius_ <= kTrue; }

  // Adds it to the areas, in the source's reference.
  int32_t make(double metres, int segments, Points* areas) {
    const geos::Geometry shape = geometry();
    geos::Geometry area;
    if (!shape) return TQ_INVALID_SHAPE;
    if (int32_t code = buffer(shape.get(), metres * kUnits, segments, 0, &area)) return code;
    if (!reaches_pole(area.get())) {
      leave(area.get(), 0, areas);
      return 0;
    }
    // Around a pole a border has no inside in degrees. Halves have one: they meet in the meridian
    // of the middle and, beyond the pole, in the opposite one.
    for (const int side : {-1, 1}) {
      const double far = 3e10;  // beyond the earth's other end
      const geos::Geometry half(GEOSClipByRect_r(geos::context(), area.get(), side < 0 ? -far : 0,
                                                 -far, side < 0 ? 0 : far, far));
      if (!half) return TQ_INVALID_SHAPE;
      leave(half.get(), side, areas);
    }
    return 0;
  }

 private:
  static constexpr double kUnits = 1000;
  // System units are positive.
  static constexpr GX_SYSTEM_POINT kMiddle{1'000'000'000'000, 1'000'000'000'000};
  static int64_t to_units(double metres) { return std::llrint(metres * kUnits); }

  static GX_POINT middle_of(const std::vector<Places>& lines) {
    GX_POINT low{HUGE_VAL, HUGE_VAL}, high{-HUGE_VAL, -HUGE_VAL};
    for (const Places& line : lines)
      for (const GX_POINT& place : line) {
        low = {std::min(low.x, place.x), std::min(low.y, place.y)};
        high = {std::max(high.x, place.x), std::max(high.y, place.y)};
      }
    return {std::midpoint(low.x, high.x), std::midpoint(low.y, high.y)};
  }

  geos::Geometry geometry() {
    if (type_ == GX_POINT_SHAPE) return geos::make(borrow(points_, type_), kMiddle);
    if (type_ != GX_AREA) return make_lines(points_, kMiddle);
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
  void leave(const GEOSGeometry* area, int side, Points* areas) const {
    const Points made = shape::take(area, 2, kMiddle);
    if (areas->size() && made.size()) areas->add_separator(false, false);
    for_each_known_ring(made, [&](Range ring, bool is_shell) {
      if (is_shell && ring.first > 0) areas->add_separator(false, false);
      areas->begin_ring();
      for (int32_t i = ring.first; i < ring.end(); ++i) {
        const GX_POINT to = metres(made.xy[i]);
        if (i > ring.first) add_between(metres(made.xy[i - 1]), to, side, 0, areas);
        add(place_of(to, side), areas);
      }
    });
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
  void add_between(const GX_POINT& a, const GX_POINT& b, int side, int depth, Points* areas) const {
    if (side != 0 && a.x == 0 && b.x == 0) return add_pole(a.y, b.y, side, areas);
    constexpr int kDeepest = 12;
    const GX_POINT from = place_of(a, side), to = place_of(b, side);
    if (depth == kDeepest || bulge(earth_, from, to) <= fineness_) return;
    const GX_POINT middle{(a.x + b.x) / 2, (a.y + b.y) / 2};
    add_between(a, middle, side, depth + 1, areas);
    add(place_of(middle, side), areas);
    add_between(middle, b, side, depth + 1, areas);
  }

  // Where the cut of a half passes a pole, its border turns from one meridian to the other.
  void add_pole(double from, double to, int side, Points* areas) const {
    const double turn = plane_.turn(), middle = plane_.middle().x;
    const auto pass = [&](bool north) {
      const double pole = plane_.pole(north);
      if ((from < pole) == (to < pole)) return;
      GX_POINT near{middle, (north ? 1 : -1) * turn / 4}, far{middle + side * turn / 2, near.y};
      if ((from < pole) != north) std::swap(near, far);
      add(near, areas);
      add(far, areas);
    };
    pass(from > to);
    pass(from < to);
  }

  // It may lie where the reference has no room, as long as the result doesn't.
  void add(const GX_POINT& place, Points* areas) const {
    const GX_COORDREF& c = *source_.coordref;
    areas->xy.push_back(
        {std::llrint(x_axis(c).scaled(place.x)), std::llrint(y_axis(c).scaled(place.y))});
  }

  const GX_SHAPE& source_;
  const Earth& earth_;
  const int32_t type_;
  const double fineness_;
  const LocalPlane plane_;
  Points points_;
  double radius_ = 0;
};

// What is too large for one plane is an area with all that lies near its border, or without that.
// And lines are surrounded piece by piece.
class EarthBuffers {
 public:
  EarthBuffers(const GX_SHAPE& source, const Earth& earth, double metres, int segments)
      : source_(source),
        earth_(earth),
        metres_(metres),
        segments_(segments),
        fineness_(std::max(std::abs(metres) * (1 - std::cos(M_PI / 4 / segments)), 0.01)),
        turn_(std::llrint(turn_of(source.coordref->coordsys).length * source.coordref->xyunits)) {}

  // How many places there are between the corners of the source. A border has as many, unless the
  // buffers of other edges swallow it.
  double count_places() const {
    const Axis x = x_axis(*source_.coordref), y = y_axis(*source_.coordref);
    const auto place = [&](int32_t i) {
      return GX_POINT{x.to_plane(source_.points[i].x), y.to_plane(source_.points[i].y)};
    };
    double count = 0;
    for_each_part(source_, [&](Range part) {
      const auto add = [&](Range line) {
        for (int32_t i = line.first + 1; i < line.end(); ++i)
          count += pieces_of(place(i - 1), place(i), earth_, fineness_) - 1;
      };
      base_type(source_) == GX_AREA ? for_each_ring(source_, part, add) : add(part);
    });
    return count;
  }

  // In system units less the offset.
  int32_t make(GX_SYSTEM_POINT offset, geos::Geometry* result) {
    const int32_t type = base_type(source_);
    GX_SHAPE view = source_;
    TqsNvelop(&view);
    const bool meets_itself =
        type == GX_AREA && view.envelope.maxx - view.envelope.minx >= turn_ - kHair;
    Points areas, large;
    int32_t code = 0;
    for_each_part(source_, [&](Range part) {
      std::vector<Places> lines;
      const auto add = [&](Range line) {
        lines.push_back(places_along(source_, line, earth_, fineness_));
      };
      type == GX_AREA ? for_each_ring(source_, part, add) : add(part);
      EarthBuffer whole(source_, earth_, type, lines, fineness_);
      if (code) return;
      if (whole.is_true() && !meets_itself) {
        code = whole.make(metres_, segments_, &areas);
      } else {
        if (large.size()) large.add_separator(false, false);
        const auto take = [&](Range line) {
          large.begin_ring();
          large.xy.insert(large.xy.end(), source_.points + line.first, source_.points + line.end());
        };
        type == GX_AREA ? for_each_ring(source_, part, take) : take(part);
      }
    });
    if (!code && large.size()) code = surround(type, large, meets_itself, offset, &areas);
    if (code) return code;
    const geos::Geometry raw = geos::make(areas, offset);
    *result = raw ? valid_areas(raw.get()) : nullptr;
    return *result ? 0 : TQ_INVALID_SHAPE;
  }

 private:
  static constexpr int64_t kHair = 2;  // system units, by which ends may be rounded

  int32_t surround(int32_t type, Points& large, bool meets_itself, GX_SYSTEM_POINT offset,
                   Points* areas) {
    const bool is_area = type == GX_AREA;
    if (!is_area && metres_ < 0) return 0;
    Points lines = is_area ? lines_of(borrow(large, GX_AREA | GX_MULTIPART)) : large, near;
    lines.rings.clear();
    if (meets_itself && !leave_out_seams(offset, &lines)) return TQ_INVALID_SHAPE;
    int32_t code = 0;
    GX_SHAPE view = borrow(lines, GX_LINE | GX_MULTIPART);
    view.coordref = source_.coordref;
    for_each_part(view, [&](Range line) {
      const Places places = places_along(view, line, earth_, fineness_);
      for (size_t first = 0, i = 1; i < places.size() && !code; ++i) {
        const bool is_last = i + 1 == places.size();
        if (!is_last && earth_.metres(places[first], places[i + 1]) <= EarthBuffer::kTrue) continue;
        const Places piece(places.begin() + first, places.begin() + i + 1);
        code = EarthBuffer(source_, earth_, GX_LINE, {piece}, fineness_)
                   .make(std::abs(metres_), segments_, &near);
        first = i;
      }
    });
    if (code) return code;
    if (is_area && metres_ < 0) {
      const geos::Geometry whole = geos::make(large, offset);
      geos::Geometry left = whole ? valid_areas(whole.get()) : nullptr;
      // What lies near a border may do so a turn away.
      for (const int64_t turns : {0, -1, 1}) {
        const GX_SYSTEM_POINT moved{offset.x + turns * turn_, offset.y};
        const geos::Geometry raw = geos::make(near, moved),
                             border = raw ? valid_areas(raw.get()) : nullptr;
        if (!border || !left) return TQ_INVALID_SHAPE;
        left.reset(GEOSDifference_r(geos::context(), left.get(), border.get()));
      }
      if (!left) return TQ_INVALID_SHAPE;
      near = shape::take(left.get(), 2, offset);
    } else if (is_area) {
      add(large, areas);
    }
    add(near, areas);
    return 0;
  }

  static void add(const Points& more, Points* areas) {
    if (more.size() && areas->size()) areas->add_separator(false, false);
    const auto first = static_cast<int32_t>(areas->size());
    for (const int32_t ring : more.rings) areas->rings.push_back(first + ring);
    areas->xy.insert(areas->xy.end(), more.xy.begin(), more.xy.end());
  }

  // On the earth an area has no border where it goes on at the other end of the plane, and none
  // along a pole.
  bool leave_out_seams(GX_SYSTEM_POINT offset, Points* lines) const {
    const GEOSContextHandle_t c = geos::context();
    const auto at = [&](int64_t turn) {
      return geos::make(borrow(*lines, GX_LINE | GX_MULTIPART), {offset.x + turn, offset.y});
    };
    geos::Geometry left = at(0);
    for (const int64_t turn : {-turn_, turn_}) {
      const geos::Geometry other = at(turn);
      if (!left || !other) return false;
      left.reset(GEOSDifference_r(c, left.get(), other.get()));
    }
    if (!left) return false;
    const Axis y = y_axis(*source_.coordref);
    const double pole = M_PI / 2 / earth_.unit(), far = 1e18;
    const geos::Geometry open(GEOSClipByRect_r(
        c, left.get(), -far, y.scaled(-pole) + kHair - static_cast<double>(offset.y), far,
        y.scaled(pole) - kHair - static_cast<double>(offset.y)));
    if (!open) return false;
    *lines = shape::take(open.get(), 1, offset);
    return true;
  }

  const GX_SHAPE& source_;
  const Earth& earth_;
  const double metres_;
  const int segments_;
  const double fineness_;
  const int64_t turn_;
};

int32_t deliver_earth(const GX_SHAPE& source, const Earth& earth, GX_SHAPE* target) {
  const GX_COORDREF& c = *source.coordref;
  const double x = M_PI / earth.unit(), y = x / 2;
  Points all;
  all.begin_ring();
  for (const auto& [east, north] : {std::pair{-x, -y}, {x, -y}, {x, y}, {-x, y}, {-x, -y}})
    all.xy.push_back({std::llrint(x_axis(c).scaled(east)), std::llrint(y_axis(c).scaled(north))});
  if (!are_in_range(all.xy, system_limit(c))) return TQ_CORRIDOR_OUT_OF_RANGE;
  return deliver(source, GX_AREA, all, target);
}

int32_t buffer_on_earth(const GX_SHAPE& source, const Earth& earth, double metres, int segments,
                        int32_t max_pts, GX_SHAPE* target) {
  if (metres >= M_PI * earth.axis()) return deliver_earth(source, earth, target);
  // Other edges may swallow nearly all of a border, as around many flights from one place, or a way
  // to and fro. So what takes no more than seconds is made, and counted then.
  constexpr double kSwallowed = 2, kSoonMade = 50'000;
  const GX_SYSTEM_POINT offset = geos::offset_of(source);
  for (; segments > 0; segments /= 2) {
    geos::Geometry area;
    EarthBuffers buffers(source, earth, metres, segments);
    if (max_pts > 0 && buffers.count_places() > std::max(kSwallowed * max_pts, kSoonMade)) continue;
    if (int32_t code = buffers.make(offset, &area)) return code;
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

// How far what is straight in degrees bulges out beside the straight way between its ends.
double bulge(const Earth& earth, const GX_POINT& a, const GX_POINT& b) {
  const double x = std::abs(a.x - b.x) * earth.unit(), y = std::abs(a.y - b.y) * earth.unit(),
               from = a.y * earth.unit(), to = b.y * earth.unit(),
               least = from * to <= 0 ? 0 : std::min(std::abs(from), std::abs(to)),
               most = std::max(std::abs(from), std::abs(to));
  return earth.axis() * x * std::sin(most) * std::hypot(x * std::cos(least), 2 * y) / 8;
}

void add_places_up_to(const GX_POINT& end, const Earth& earth, std::vector<GX_POINT>* places,
                      double fineness) {
  if (!places->empty() && earth.is_geographic()) {  // else it is straight as it stands
    const GX_POINT from = places->back();
    const double pieces = pieces_of(from, end, earth, fineness);
    for (int i = 1; i < pieces; ++i)
      places->push_back(
          {std::lerp(from.x, end.x, i / pieces), std::lerp(from.y, end.y, i / pieces)});
  }
  places->push_back(end);
}

std::vector<GX_POINT> places_along(const GX_SHAPE& shape, Range line, const Earth& earth,
                                   double fineness) {
  const Axis x = x_axis(*shape.coordref), y = y_axis(*shape.coordref);
  std::vector<GX_POINT> places;
  for (int32_t i = line.first; i < line.end(); ++i)
    add_places_up_to({x.to_plane(shape.points[i].x), y.to_plane(shape.points[i].y)}, earth, &places,
                     fineness);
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
