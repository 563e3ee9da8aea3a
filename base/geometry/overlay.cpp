// What two shapes have in common and what not.
#include <algorithm>
#include <array>
#include <cmath>
#include <optional>

#include "base/geometry/heights.h"
#include "base/geometry/locate.h"
#include "base/geometry/result.h"

namespace kob::shape {
namespace {

using Operation = GEOSGeometry* (*)(GEOSContextHandle_t, const GEOSGeometry*, const GEOSGeometry*,
                                    double);

int dimension_of(const GX_SHAPE& shape) {
  return base_type(shape) == GX_AREA ? 2 : base_type(shape) == GX_POINT_SHAPE ? 0 : 1;
}

// Where a shape has all that is above and below: an area within and on its border, a line where it
// goes straight down itself.
class Uprights {
 public:
  explicit Uprights(const GX_SHAPE& shape) : shape_(shape) {}
  bool has(const GX_SYSTEM_POINT& place) const {
    if (dimension_of(shape_) == 0) return false;
    if (dimension_of(shape_) == 2) {
      if (!area_) area_.emplace(shape_);
      return area_->locate(place) != Location::kOutside;
    }
    if (!shafts_) {
      shafts_.emplace();
      for (int32_t i = 0; i + 1 < shape_.num_points; ++i)
        if (is_upright(shape_, i)) shafts_->insert(shape_.points[i]);
    }
    return shafts_->contains(place);
  }

 private:
  const GX_SHAPE& shape_;
  mutable std::optional<Locator> area_;
  mutable std::optional<PointSet> shafts_;
};

// Which shafts a result has: those that the first shape has alone, both have, and the second alone.
struct ShaftsOf {
  bool first, both, second;
};
constexpr ShaftsOf kCommon{false, true, false}, kOfFirst{true, false, false},
    kOfSecond{false, false, true};

// Two shapes that are worked on together.
class Pair {
 public:
  Pair(const GX_SHAPE& first, const GX_SHAPE& second)
      : first_(first),
        second_(second),
        uprights_{Uprights(first), Uprights(second)},
        heights_({&first, &second}) {
    if (TqShapeIsNil(&first) || TqShapeIsNil(&second)) return;
    offset_ = geos::offset_of(first, second);
    a_ = geos::make(first, offset_);
    b_ = geos::make(second, offset_);
  }

  bool has_nil() const { return TqShapeIsNil(&first_) || TqShapeIsNil(&second_); }
  bool is_good() const { return a_ && b_; }
  const GEOSGeometry* first() const { return a_.get(); }
  const GEOSGeometry* second() const { return b_.get(); }

  // On a grid of one system unit, so that the result needs no rounding that could spoil it. Null
  // when GEOS fails.
  geos::Geometry run(Operation operation, bool swapped = false) const {
    return geos::Geometry(
        operation(geos::context(), (swapped ? b_ : a_).get(), (swapped ? a_ : b_).get(), 1.0));
  }

  Points points(const GEOSGeometry* geometry, int dimension, ShaftsOf shafts) const {
    Points points = take(geometry, dimension, offset_);
    // A border that two areas share comes edge by edge.
    if (dimension == 1 && dimension_of(first_) == 2 && dimension_of(second_) == 2) {
      points = simple_lines(borrow(points, GX_LINE), true).value_or(Points());
    }
    const auto keeps = [&](int source, const GX_SYSTEM_POINT& place) {
      const bool is_first = source == 0;
      if (!uprights_[1 - source].has(place)) return is_first ? shafts.first : shafts.second;
      // Of two lines that both go down there the first counts, as with all heights.
      return shafts.both && (is_first || dimension_of(first_) != 1);
    };
    heights_.fill(&points, dimension == 1 ? keeps : Heights::Keeps());
    return points;
  }

  // The type of lines and areas that come out of the overlay.
  int32_t type(int dimension, Points& points) const {
    if (dimension != 1) return dimension == 2 ? GX_AREA : GX_POINT_SHAPE;
    return base_type(first_) == GX_LINE || base_type(second_) == GX_LINE ? int32_t{GX_LINE}
                                                                         : line_type(points);
  }

 private:
  const GX_SHAPE &first_, &second_;
  const Uprights uprights_[2];
  const Heights heights_;
  GX_SYSTEM_POINT offset_{};
  geos::Geometry a_, b_;
};

int32_t check_pair(const GX_SHAPE* first, const GX_SHAPE* second) {
  if (int32_t code = check_source(first)) return code;
  if (int32_t code = check_source(second)) return code;
  return TqCoordRefIsEqualEx(first->coordref, second->coordref, 1) ? 0 : TQ_INCOMPATIBLE_COORDREFS;
}

int32_t copy_geometry(const GX_SHAPE& source, GX_SHAPE* target) {
  Points points;
  if (!TqShapeIsNil(&source)) points.add(source, {0, source.num_points});
  return deliver(source, base_type(source), points, target);
}

int32_t combine(const GX_SHAPE* first, const GX_SHAPE* second, Operation operation, ShaftsOf shafts,
                GX_SHAPE* target) {
  if (int32_t code = check_pair(first, second)) return code;
  if (int32_t code = check_target(target)) return code;
  return guarded([&]() {
    const bool difference = operation == GEOSDifferencePrec_r;
    const Pair pair(*first, *second);
    if (pair.has_nil()) {
      return copy_geometry(TqShapeIsNil(first) && !difference ? *second : *first, target);
    }
    const int dimension = dimension_of(*first);
    if (!difference && dimension != dimension_of(*second)) return TQ_INCOMPATIBLE_TYPES;
    if (!pair.is_good()) return TQ_INVALID_SHAPE;
    const geos::Geometry result = pair.run(operation);
    if (!result) return TQ_INVALID_SHAPE;
    Points points = pair.points(result.get(), dimension, shafts);
    return deliver(*first, pair.type(dimension, points), points, target);
  });
}

// Areas, lines and points of the intersection, each as a shape of its own.
int32_t add_common(const GX_SHAPE& first, const Pair& pair, const GEOSGeometry* common,
                   ShapeArray* shapes) {
  for (int dimension : {2, 1, 0}) {
    Points points = pair.points(common, dimension, kCommon);
    if (int32_t code = shapes->add(first, pair.type(dimension, points), points)) return code;
  }
  return 0;
}

// Do two areas overlap although nothing of it is left on whole units?
bool all_slivers(const GX_SHAPE& first, const GX_SHAPE& second, const Pair& pair,
                 const GEOSGeometry* common) {
  return dimension_of(first) == 2 && dimension_of(second) == 2 &&
         GEOSGeom_getDimensions_r(geos::context(), common) < 2 &&
         geos::relate(pair.first(), pair.second()).matches("T********");
}

using Corners = std::vector<GX_POINT>;  // of a ring, each once

// What of a ring lies on one side of a line at `limit` on this axis; with the sign -1 it is the
// lower side. Where the ring leaves that side and comes back, edges lie on the line.
Corners cut(const Corners& ring, double GX_POINT::*axis, double limit, int sign) {
  double GX_POINT::*const other = axis == &GX_POINT::x ? &GX_POINT::y : &GX_POINT::x;
  const auto is_in = [&](const GX_POINT& point) { return sign * (point.*axis - limit) >= 0; };
  Corners result;
  for (size_t i = 0; i < ring.size(); ++i) {
    GX_POINT a = ring[i > 0 ? i - 1 : ring.size() - 1], b = ring[i];
    if (is_in(a) != is_in(b)) {
      // The cut lies at one place whichever way the edge runs, so that neighbours still share it.
      if (b.*axis < a.*axis) std::swap(a, b);
      GX_POINT crossing;
      crossing.*axis = limit;
      crossing.*other = a.*other + (limit - a.*axis) / (b.*axis - a.*axis) * (b.*other - a.*other);
      result.push_back(crossing);
    }
    if (is_in(ring[i])) result.push_back(ring[i]);
  }
  return result;
}

// The rings of an area, each cut off at the edges of a window. Most are valid areas again, and
// these are had much faster than by an overlay.
Points cut_rings(const GX_SHAPE& area, const GX_SYSTEM_POINT& low, const GX_SYSTEM_POINT& high) {
  Points points;
  const auto cut_ring = [&](Range ring) {
    Corners corners;
    for (int32_t i = ring.first + 1; i < ring.end(); ++i) {
      corners.push_back(
          {static_cast<double>(area.points[i].x), static_cast<double>(area.points[i].y)});
    }
    corners = cut(corners, &GX_POINT::x, static_cast<double>(low.x), 1);
    corners = cut(corners, &GX_POINT::x, static_cast<double>(high.x), -1);
    corners = cut(corners, &GX_POINT::y, static_cast<double>(low.y), 1);
    corners = cut(corners, &GX_POINT::y, static_cast<double>(high.y), -1);
    std::vector<GX_SYSTEM_POINT> rounded;
    for (const GX_POINT& corner : corners) {
      const GX_SYSTEM_POINT place{std::llrint(corner.x), std::llrint(corner.y)};
      if (rounded.empty() || !(rounded.back() == place)) rounded.push_back(place);
    }
    if (!rounded.empty() && !(rounded.front() == rounded.back())) rounded.push_back(rounded[0]);
    return rounded;
  };
  for_each_part(area, [&](Range part) {
    bool has_shell = false;
    for_each_ring(area, part, [&](Range ring) {
      if (!has_shell && ring.first != part.first) return;
      const std::vector<GX_SYSTEM_POINT> rounded = cut_ring(ring);
      if (rounded.size() < 4 || twice_area(rounded) == 0) return;
      if (!has_shell && points.size()) points.add_separator(false, false);
      has_shell = true;
      points.begin_ring();
      points.xy.insert(points.xy.end(), rounded.begin(), rounded.end());
    });
  });
  return points;
}

int32_t clip(const GX_SHAPE& source, const GX_ENVELOPE& window, GX_SHAPE* target) {
  // Cut off just outside of the system units, where no shape has anything.
  const double limit = system_limit(*source.coordref);
  // What lies below them becomes -2: a corner at (-1, 0) would be a separator.
  const auto to_unit = [&](const Axis& axis, double value) {
    const double unit = axis.scaled(value);
    return unit < -0.5 ? int64_t{-2} : int64_t{std::llrint(std::min(unit, limit + 1))};
  };
  const Axis x = x_axis(*source.coordref), y = y_axis(*source.coordref);
  const GX_SYSTEM_POINT low{to_unit(x, window.minx), to_unit(y, window.miny)};
  const GX_SYSTEM_POINT high{to_unit(x, window.maxx), to_unit(y, window.maxy)};
  GX_SHAPE view = source;
  if (!(view.library_flags & kExtentKnown)) TqsNvelop(&view);
  const GX_SYSTEM_ENVELOPE& box = view.envelope;
  if (box.minx >= low.x && box.miny >= low.y && box.maxx <= high.x && box.maxy <= high.y) {
    return copy_geometry(source, target);
  }
  if (box.maxx < low.x || box.maxy < low.y || box.minx > high.x || box.miny > high.y) {
    return deliver(source, GX_NIL, {}, target);
  }
  Points corners;
  corners.xy = {low, {high.x, low.y}, high, {low.x, high.y}, low};
  int32_t type = GX_AREA;
  if (low == high) {
    corners.xy.resize(1);
    type = GX_POINT_SHAPE;
  } else if (low.x == high.x || low.y == high.y) {
    corners.xy = {low, high};
    type = GX_SIMPLE_LINE;
  }
  if (type == GX_AREA && base_type(source) == GX_AREA) {
    Points points = cut_rings(source, low, high);
    Heights({&source}).fill(&points);
    if (check_points(GX_AREA, &points) == 0) return deliver(source, GX_AREA, points, target);
  }
  const GX_SHAPE rectangle = borrow(corners, type);
  const Pair pair(source, rectangle);
  if (!pair.is_good()) return TQ_INVALID_SHAPE;
  const geos::Geometry inside = pair.run(GEOSIntersectionPrec_r);
  if (!inside) return TQ_INVALID_SHAPE;
  const int dimension = dimension_of(source);
  Points points = pair.points(inside.get(), dimension, kCommon);
  // Rounded at the window's edge, a simple line may touch itself.
  return deliver(source, pair.type(dimension, points), points, target);
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeDifference(const GX_SHAPE* first, const GX_SHAPE* second, GX_SHAPE* target) {
  return combine(first, second, GEOSDifferencePrec_r, kOfFirst, target);
}
int32_t TqShapeSymmetricalDifference(const GX_SHAPE* first, const GX_SHAPE* second,
                                     GX_SHAPE* target) {
  return combine(first, second, GEOSSymDifferencePrec_r, {true, false, true}, target);
}
int32_t TqShapeUnion(const GX_SHAPE* first, const GX_SHAPE* second, GX_SHAPE* target) {
  return combine(first, second, GEOSUnionPrec_r, {true, true, true}, target);
}

int32_t TqShapeIntersect(const GX_SHAPE* first, const GX_SHAPE* second, int32_t* count,
                         GX_SHAPE*** shapes) {
  if (!count || !shapes) return TQ_NULL_POINTER;
  if (int32_t code = check_pair(first, second)) return code;
  return guarded([&]() {
    ShapeArray common;
    const Pair pair(*first, *second);
    if (!pair.has_nil()) {
      if (!pair.is_good()) return TQ_INVALID_SHAPE;
      const geos::Geometry inside = pair.run(GEOSIntersectionPrec_r);
      if (!inside) return TQ_INVALID_SHAPE;
      if (int32_t code = add_common(*first, pair, inside.get(), &common)) return code;
    }
    return common.give(count, shapes);
  });
}

int32_t TqShapeOverlay(const GX_SHAPE* first, const GX_SHAPE* second, int32_t* count,
                       GX_SHAPE* first_remainder, GX_SHAPE*** common, GX_SHAPE* second_remainder) {
  if (!count || !common) return TQ_NULL_POINTER;
  if (int32_t code = check_pair(first, second)) return code;
  if (int32_t code = check_target(first_remainder)) return code;
  if (int32_t code = check_target(second_remainder)) return code;
  return guarded([&]() {
    ShapeArray shapes;
    // The remainders may be the sources themselves, and stay when memory ends: so all is made
    // before anything is written.
    Points rest[2];
    int32_t types[2] = {base_type(*first), base_type(*second)};
    const Pair pair(*first, *second);
    if (pair.has_nil()) {
      if (!TqShapeIsNil(first)) rest[0].add(*first, {0, first->num_points});
      if (!TqShapeIsNil(second)) rest[1].add(*second, {0, second->num_points});
    } else {
      if (!pair.is_good()) return TQ_INVALID_SHAPE;
      const geos::Geometry inside = pair.run(GEOSIntersectionPrec_r);
      if (!inside) return TQ_INVALID_SHAPE;
      if (all_slivers(*first, *second, pair, inside.get())) return TQ_ALL_SLIVERS;
      if (int32_t code = add_common(*first, pair, inside.get(), &shapes)) return code;
      for (int i : {0, 1}) {
        const geos::Geometry outside = pair.run(GEOSDifferencePrec_r, i == 1);
        if (!outside) return TQ_INVALID_SHAPE;
        const int dimension = dimension_of(i == 0 ? *first : *second);
        rest[i] = pair.points(outside.get(), dimension, i == 0 ? kOfFirst : kOfSecond);
        types[i] = pair.type(dimension, rest[i]);
      }
    }
    MadeShape remainders[2];
    for (int i : {0, 1}) {
      if (int32_t code = make(*first, types[i], rest[i], &remainders[i])) return code;
    }
    if (int32_t code = shapes.give(count, common)) return code;
    remainders[0]->feature_id = first_remainder->feature_id;
    remainders[1]->feature_id = second_remainder->feature_id;
    TqsShapeExchange(remainders[0].get(), first_remainder);
    TqsShapeExchange(remainders[1].get(), second_remainder);
    return 0;
  });
}

int32_t TqShapeClip(const GX_SHAPE* source, const GX_ENVELOPE* window, GX_SHAPE* target) {
  if (int32_t code = check_source(source)) return code;
  if (int32_t code = check_target(target)) return code;
  if (!window) return TQ_NULL_POINTER;
  if (!(window->minx <= window->maxx && window->miny <= window->maxy)) return TQ_BAD_ENVELOPE;
  return guarded([&] {
    return TqShapeIsNil(source) ? copy_geometry(*source, target) : clip(*source, *window, target);
  });
}
