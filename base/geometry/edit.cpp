// Changes of parts, islands, points and paths.
#include <algorithm>
#include <cmath>
#include <functional>

#include "base/geometry/draft.h"
#include "base/geometry/reason.h"

namespace kob::shape {

// Takes a shape apart into parts and lines, lets a function change that draft, and puts it
// together again. The calls at the end check their pointers and go through edit, edit_at,
// edit_path or edit_parts, which find the place and run the change. When the change gives a code
// other than 0, nothing is stored and the shape stays as it was. A ring loses its repeated last
// point in the draft and gets it back in assemble, so each corner is there once. The caller's
// points are converted to whole system units first, and places are compared exactly in these.
Draft::Draft(const GX_SHAPE& shape)
    : type(base_type(shape)), has_z(shape.z != nullptr), has_m(shape.m != nullptr) {
  for_each_part(shape, [&](Range part) {
    Lines lines;
    const auto add = [&](Range range) {
      Points line;
      line.add(shape, range);
      lines.push_back(std::move(line));
    };
    if (type == GX_AREA) {
      int32_t end = part.first;
      for_each_ring(shape, part, [&](Range ring) {
        add({ring.first, ring.count - 1});
        end = ring.end();
      });
      // Points left after the last ring are kept whole as one more line, which assemble ends with
      // its first point like the others.
      if (end < part.end()) add({end, part.end() - end});
    } else {
      add(part);
    }
    parts.push_back(std::move(lines));
  });
}

// The reverse of taking apart: a triangle held as three points becomes four again. An empty line
// in an area has no first point to repeat, so changes must not leave one.
Points Draft::assemble() const {
  Points points;
  for (const Lines& lines : parts) {
    // A separator stands only between parts, so there is none before the first.
    if (points.size()) points.add_separator(has_z, has_m);
    for (const Points& line : lines) {
      if (type == GX_AREA) points.begin_ring();
      points.add(line, {0, static_cast<int32_t>(line.size())});
      if (type == GX_AREA) points.add(line, {0, 1});
    }
  }
  return points;
}

// All changes but an unchecked TqShapeAddPart end here, with the checks of set_checked.
int32_t Draft::store(GX_SHAPE* target) const {
  Points points = assemble();
  return set_checked(target, type, &points);
}

namespace {

// Points of the caller as those of a shape.
int32_t convert(const GX_SHAPE& shape, const GX_KOBPOINT* given, int32_t count, Points* points) {
  // Heights and measures are converted only when the shape has them, so the lists stay as long as
  // those of its lines. The first value out of range ends it; points already added stay in
  // `points`, which callers then drop. A count of 0 adds nothing and is no error.
  const GX_COORDREF& c = *shape.coordref;
  const double limit = system_limit(c);
  for (int32_t i = 0; i < count; ++i) {
    GX_SYSTEM_POINT xy;
    // A measure of NaN is let through as none, where any other has to fit the range.
    int64_t z = 0, m = TQ_NO_MEASURE;
    if (!to_system(x_axis(c), given[i].x, limit, &xy.x) ||
        !to_system(y_axis(c), given[i].y, limit, &xy.y) ||
        (shape.z && !to_system(z_axis(c), given[i].z, limit, &z)) ||
        (shape.m && !std::isnan(given[i].m) && !to_system(m_axis(c), given[i].m, limit, &m))) {
      return TQ_OUT_OF_RANGE;
    }
    points->xy.push_back(xy);
    if (shape.z) points->z.push_back(z);
    if (shape.m) points->m.push_back(m);
  }
  return 0;
}

template <class T>
void replace(std::vector<T>* values, Range range, const std::vector<T>& with) {
  // An empty list of heights or measures means that the shape has none, and must stay empty even
  // when the caller's points bring some.
  if (values->empty()) return;
  // A range of count 0 only inserts, and an empty `with` only deletes.
  values->erase(values->begin() + range.first, values->begin() + range.end());
  values->insert(values->begin() + range.first, with.begin(), with.end());
}

void replace(Points* line, Range range, const Points& with) {
  replace(&line->z, range, with.z);
  replace(&line->m, range, with.m);
  replace(&line->xy, range, with.xy);
}

// Both sides are whole units, so a caller's point is found only when it falls on the very unit of
// the vertex.
int32_t index_of(const Points& line, const GX_SYSTEM_POINT& point, int32_t from = 0) {
  for (auto i = from; i < static_cast<int32_t>(line.size()); ++i) {
    if (line.xy[i] == point) return i;
  }
  return -1;
}

// Lets `work` change a shape's parts, and stores them when it gave 0.
int32_t edit(GX_SHAPE* shape, const std::function<int32_t(Draft&)>& work) {
  if (int32_t code = check_target(shape)) return code;
  return guarded([&] {
    // The draft has its own copy of all points, so work may fail halfway without harm to the
    // shape.
    Draft draft(*shape);
    if (int32_t code = work(draft)) return code;
    return draft.store(shape);
  });
}

// A vertex of a draft.
struct Vertex {
  // These point into the draft, so they hold only until its parts or lines are added to or
  // removed. `line` is null when no vertex was found.
  Draft::Lines* lines = nullptr;
  Points* line = nullptr;
  int32_t index = -1;
};

// Where a road comes to a crossing twice, the measure tells which vertex is meant, or else the
// height. They needn't be given: then it is the first one there.
Vertex find_vertex(Draft& draft, const Points& point) {
  // A measure given as NaN fits a vertex that has none, as both are TQ_NO_MEASURE then.
  const auto fits = [](const std::vector<int64_t>& values, int32_t i,
                       const std::vector<int64_t>& given) {
    return !values.empty() && values[i] == given[0];
  };
  Vertex found;
  int most = -1;
  for (Draft::Lines& lines : draft.parts) {
    for (Points& line : lines) {
      for (int32_t i = index_of(line, point.xy[0]); i >= 0;
           i = index_of(line, point.xy[0], i + 1)) {
        // The measure counts 2 and the height 1, so a vertex with only the right measure beats one
        // with only the right height. Starting at -1 lets a vertex where neither fits be taken
        // too, and of equals the first one stays.
        const int likeness = 2 * fits(line.m, i, point.m) + fits(line.z, i, point.z);
        if (likeness <= most) continue;
        most = likeness;
        found = {&lines, &line, i};
      }
    }
  }
  return found;
}

// Lets `work` change the line that has the point, and the point's place in it.
int32_t edit_at(GX_SHAPE* shape, const GX_KOBPOINT* place,
                const std::function<int32_t(Draft::Lines&, Points&, int32_t)>& work) {
  if (!place) return TQ_NULL_POINTER;
  return edit(shape, [&](Draft& draft) {
    Points point;
    if (int32_t code = convert(*shape, place, 1, &point)) return code;
    const Vertex vertex = find_vertex(draft, point);
    if (!vertex.line) return TQ_NO_SUCH_POINT;
    const int32_t code = work(*vertex.lines, *vertex.line, vertex.index);
    // Without this a part that lost its last point would still get a separator in assemble.
    std::erase_if(draft.parts, [](const Draft::Lines& part) { return part.empty(); });
    return code;
  });
}

// --- Islands ---

// Does the point lie in the ring? One on the border may count either way.
bool contains(const Points& ring, const GX_SYSTEM_POINT& point) {
  // Counts the edges that a ray to the right crosses: an odd number means within. In a square from
  // 0 to 10 the point 5 5 crosses only the edge at x = 10.
  bool inside = false;
  // `j` begins at the last point, so the edge that closes the ring is counted though the ring
  // doesn't repeat its first point.
  for (size_t i = 0, j = ring.size() - 1; i < ring.size(); j = i++) {
    const GX_SYSTEM_POINT &a = ring.xy[i], &b = ring.xy[j];
    // An edge counts when just one of its ends is above the ray. So a corner at the ray's height
    // isn't counted twice, level edges drop out, and the division below is never by zero.
    if ((a.y > point.y) == (b.y > point.y)) continue;
    // The product of two differences may not fit into 64 bits, so it is taken in floating point.
    const double x = static_cast<double>(a.x) + static_cast<double>(b.x - a.x) *
                                                    static_cast<double>(point.y - a.y) /
                                                    static_cast<double>(b.y - a.y);
    if (static_cast<double>(point.x) < x) inside = !inside;
  }
  return inside;
}

// --- Parts ---

int32_t edit_parts(
    const GX_SHAPE* source, GX_SHAPE* target, bool checked,
    const std::function<int32_t(std::vector<Draft::Lines>&, std::vector<Draft::Lines>&&)>& work) {
  if (int32_t code = check_source(source)) return code;
  if (int32_t code = check_target(target)) return code;
  if (!TqCoordRefIsEqualEx(source->coordref, target->coordref, 1)) return TQ_INCOMPATIBLE_COORDREFS;
  return guarded([&]() {
    Draft from(*source), to(*target);
    // Without parts the source has nothing to give, and no type that could be compared.
    if (from.parts.empty()) return TQ_INCOMPATIBLE_TYPES;
    // An empty target has no form of its own yet and takes that of the source, so the comparison
    // below passes.
    if (to.parts.empty()) {
      to.type = from.type;
      to.has_z = from.has_z;
      to.has_m = from.has_m;
    }
    // Heights that one of them lacks can't be made up.
    if (from.type != to.type || from.has_z != to.has_z || from.has_m != to.has_m) {
      return TQ_INCOMPATIBLE_TYPES;
    }
    if (int32_t code = work(to.parts, std::move(from.parts))) return code;
    // Only TqShapeAddPart can ask for the unchecked way.
    if (checked) return to.store(target);
    Points points = to.assemble();
    if (to.type == GX_AREA) settle_rings(&points);  // as far as an unchecked shape allows
    return set_points(target, entity_type_of(to.type, points), points);
  });
}

// --- Paths ---

// The points between the ends of a path. `reversed` when it runs against the line.
struct Path {
  // `inner` leaves out both ends but holds the middle point, so it has at least one point.
  Points* line;
  Range inner;
  bool reversed;
};

// Turns a ring so that it begins at this point.
void rotate(Points* ring, int32_t first) {
  // Heights and measures have to turn along, or they would belong to other corners.
  const auto turn = [&](auto& values) {
    if (!values.empty()) std::rotate(values.begin(), values.begin() + first, values.end());
  };
  turn(ring->xy);
  turn(ring->z);
  turn(ring->m);
}

// Turns the ring so that the first point has index 0; then the order of the other two tells the
// way around. With six corners, the middle at 4 and the last at 2, the path runs backwards over 5,
// 4 and 3: `inner` begins at 3 with count 6 - 2 - 1 = 3. If the other two aren't found the ring
// stays turned, which is the same outline.
bool find_in_ring(Points* ring, const Points& ends, Path* path) {
  const int32_t first = index_of(*ring, ends.xy[0]);
  if (first < 0) return false;
  rotate(ring, first);
  const int32_t mid = index_of(*ring, ends.xy[1], 1), last = index_of(*ring, ends.xy[2], 1);
  // Without a middle point of its own, nothing would tell which of the two ways around is meant.
  if (mid < 0 || last < 0 || mid == last) return false;
  const auto count = static_cast<int32_t>(ring->size());
  *path = mid < last ? Path{ring, {1, last - 1}, false}
                     : Path{ring, {last + 1, count - last - 1}, true};
  return true;
}

// A line may pass a place several times, so each visit to the middle point is tried, forwards and
// then backwards. From there the nearest end on either side is taken, which keeps the path short.
// For A B C D with first D, middle B and last A, only the backward try finds A before B and D
// after it: `inner` begins at 1 with count 2.
bool find_in_line(Points* line, const Points& ends, Path* path) {
  for (int32_t mid = index_of(*line, ends.xy[1]); mid >= 0;
       mid = index_of(*line, ends.xy[1], mid + 1)) {
    for (bool reversed : {false, true}) {
      const GX_SYSTEM_POINT &low = ends.xy[reversed ? 2 : 0], &high = ends.xy[reversed ? 0 : 2];
      int32_t from = mid - 1;
      while (from >= 0 && !(line->xy[from] == low)) --from;
      const int32_t to = index_of(*line, high, mid + 1);
      if (from < 0 || to < 0) continue;
      *path = {line, {from + 1, to - from - 1}, reversed};
      return true;
    }
  }
  return false;
}

// The caller's points only name places: heights and measures are those of the line there.
void take_heights(const Path& path, Points* ends) {
  const auto count = static_cast<int32_t>(path.line->size());
  // In a ring that runs backwards the path goes up to the end of the list, and the point after
  // that is the first one again, at 0.
  const int32_t low = path.inner.first - 1, high = path.inner.end() % count;
  const auto take = [&](const std::vector<int64_t>& from, std::vector<int64_t>* to) {
    if (from.empty()) return;
    // The order is that of the caller, first to last. The middle value is not known and set to 0;
    // make_arc reads only the two others.
    to->assign({from[path.reversed ? high : low], 0, from[path.reversed ? low : high]});
  };
  take(path.line->z, &ends->z);
  take(path.line->m, &ends->m);
}

// Puts other points between the ends of a path. `make` gets the three points that tell it.
int32_t edit_path(GX_SHAPE* shape, const GX_KOBPOINT* first, const GX_KOBPOINT* mid,
                  const GX_KOBPOINT* last,
                  const std::function<int32_t(const Points&, Points*)>& make) {
  if (!first || !mid || !last) return TQ_NULL_POINTER;
  return edit(shape, [&](Draft& draft) {
    Points ends, with;
    // The order matters: the finders and make_arc take index 0 as the first, 1 as the middle and 2
    // as the last point.
    for (const GX_KOBPOINT* point : {first, mid, last}) {
      if (int32_t code = convert(*shape, point, 1, &ends)) return code;
    }
    for (Draft::Lines& lines : draft.parts) {
      for (Points& line : lines) {
        Path path;
        if (!(draft.type == GX_AREA ? find_in_ring : find_in_line)(&line, ends, &path)) continue;
        // Must come before `make`, which may derive heights and measures from those of the ends.
        take_heights(path, &ends);
        if (int32_t code = make(ends, &with)) return code;
        // `make` gives its points from first to last, but this line runs the other way.
        if (path.reversed) with.reverse({0, static_cast<int32_t>(with.size())});
        // Only the first line that has the path is changed; the ends themselves stay.
        replace(path.line, path.inner, with);
        return 0;
      }
    }
    return TQ_NO_SUCH_PATH;
  });
}

// The points of an arc between the first and the last point, on the side of the middle one.
int32_t make_arc(const Points& ends, double radius, int32_t segments, Points* arc) {
  // Taken from the first point, the numbers are small enough for the products below to keep their
  // precision.
  const auto x = [&](int i) { return static_cast<double>(ends.xy[i].x - ends.xy[0].x); };
  const auto y = [&](int i) { return static_cast<double>(ends.xy[i].y - ends.xy[0].y); };
  const double chord = std::hypot(x(2), y(2));
  // Without a chord there is no direction to build the arc on.
  if (chord == 0) return TQ_BAD_END_POINT;
  // A circle smaller than this can't reach both ends. Put this way round, the test refuses NaN
  // too.
  if (!(radius >= chord / 2)) return TQ_BAD_RADIUS;
  // Along the chord, and up from it towards the middle point.
  const double ux = x(2) / chord, uy = y(2) / chord;
  // How far the middle point lies to the left of the chord, negative to the right. On the chord
  // itself it counts as left.
  const double height = ux * y(1) - uy * x(1);
  const double side = height < 0 ? -1 : 1;
  const double to_centre = std::sqrt(radius * radius - chord * chord / 4);
  // Two arcs bulge to this side; the nearer one to the middle point is meant.
  const bool longer = std::abs(height) > radius;
  const double centre = longer ? to_centre : -to_centre;
  const double half = std::asin(std::min(chord / 2 / radius, 1.0));
  // In the same example half is 53.1 degrees, so the short arc sweeps 106.3 and the long one
  // 253.7.
  const double sweep = 2 * (longer ? M_PI - half : half);
  const auto between = [&](const std::vector<int64_t>& values, double share) {
    return values[0] + std::llrint(share * static_cast<double>(values[2] - values[0]));
  };
  // Only the points between the ends are made, segments - 1 of them. One segment gives none, which
  // leaves the straight chord.
  for (int32_t i = 1; i < segments; ++i) {
    const double share = static_cast<double>(i) / segments;
    // From minus to plus half the sweep, with 0 at the top of the arc, so the points are evenly
    // spaced along it.
    const double angle = sweep * (share - 0.5);
    const double along = chord / 2 + radius * std::sin(angle);
    const double up = side * (centre + radius * std::cos(angle));
    // Turns the pair of along and up back into the plane: ux, uy is the chord's direction and -uy,
    // ux the one to its left.
    arc->xy.push_back({ends.xy[0].x + std::llrint(ux * along - uy * up),
                       ends.xy[0].y + std::llrint(uy * along + ux * up)});
    if (ends.has_z()) arc->z.push_back(between(ends.z, share));
    if (ends.has_m()) {
      // A measure can't be spread between ends of which one has none.
      const bool known = ends.m[0] != TQ_NO_MEASURE && ends.m[2] != TQ_NO_MEASURE;
      arc->m.push_back(known ? between(ends.m, share) : TQ_NO_MEASURE);
    }
  }
  return 0;
}

// A shaft has its ends above each other, and isn't closed.
bool is_closed(const Points& line) {
  // Needs at least one point. A single one counts as open, since no other lies elsewhere.
  return line.xy.front() == line.xy.back() &&
         std::ranges::any_of(line.xy, [&](const auto& point) { return !(point == line.xy[0]); });
}

// A closed line stays closed when one of its ends moves. It began with another measure than it ends
// with, and keeps that.
void move_other_end(Points* line, int32_t end, int32_t other, const Points& moved) {
  // The place always follows, but height and measure only where both ends had the same. A road
  // measured from 0 to 12 thus keeps its 12 when its beginning is moved.
  line->xy[other] = moved.xy[0];
  if (line->has_z() && line->z[other] == line->z[end]) line->z[other] = moved.z[0];
  if (line->has_m() && line->m[other] == line->m[end]) line->m[other] = moved.m[0];
}

}  // namespace
}  // namespace kob::shape

using namespace kob::shape;

int32_t TqShapeAddIsland(GX_SHAPE* shape, const GX_KOBPOINT* points, int32_t num_pts) {
  if (!points) return TQ_NULL_POINTER;
  return edit(shape, [&](Draft& draft) {
    if (draft.type != GX_AREA) return TQ_INCOMPATIBLE_TYPES;
    Points island;
    if (int32_t code = convert(*shape, points, num_pts, &island)) return code;
    // A draft holds rings without the repeated point, so a caller who closed the island would end
    // up with it twice. It also must not count among the three corners needed.
    if (island.size() > 1 && island.xy.front() == island.xy.back()) {
      replace(&island, {static_cast<int32_t>(island.size()) - 1, 1}, {});
    }
    if (island.size() < 3) return TQ_TOO_FEW_POINTS;
    // part[0] is the shell. The first part whose shell has one of the corners within gets the
    // island.
    for (Draft::Lines& part : draft.parts) {
      // Corners may touch the shell, so it takes only one that lies within.
      if (std::ranges::none_of(island.xy,
                               [&](auto& corner) { return contains(part[0], corner); })) {
        continue;
      }
      part.push_back(std::move(island));
      return 0;
    }
    return TQ_HOLE_OUTSIDE_SHELL;
  });
}

int32_t TqShapeDeleteIsland(GX_SHAPE* shape, const GX_POINT* point) {
  if (!point) return TQ_NULL_POINTER;
  return edit(shape, [&](Draft& draft) {
    if (draft.type != GX_AREA) return TQ_INCOMPATIBLE_TYPES;
    Points place;
    // Only the place counts, but convert wants a whole point: falsez fills the height, and NaN
    // passes as no measure.
    const GX_KOBPOINT given{point->x, point->y, shape->coordref->falsez, NAN};
    if (int32_t code = convert(*shape, &given, 1, &place)) return code;
    for (Draft::Lines& part : draft.parts) {
      // Begins after the shell, which can't be deleted this way.
      for (size_t i = 1; i < part.size(); ++i) {
        // A corner lies on the border, where `contains` may say no, so corners are looked up as
        // well.
        if (!contains(part[i], place.xy[0]) && index_of(part[i], place.xy[0]) < 0) continue;
        part.erase(part.begin() + static_cast<ptrdiff_t>(i));
        return 0;
      }
    }
    return TQ_NO_SUCH_POINT;
  });
}

int32_t TqShapeAddPart(const GX_SHAPE* source, GX_SHAPE* target, int32_t check) {
  // A `check` of 0 takes the way in edit_parts that doesn't go through store.
  return edit_parts(source, target, check != 0, [](auto& parts, auto&& added) {
    std::ranges::move(added, std::back_inserter(parts));
    return 0;
  });
}
int32_t TqShapeInsertPart(const GX_SHAPE* source, int32_t part, GX_SHAPE* target) {
  return edit_parts(source, target, true, [&](auto& parts, auto&& added) {
    // Parts count from 1. One more than there are is allowed and appends; an empty target takes
    // only 1.
    if (part < 1 || static_cast<size_t>(part) > parts.size() + 1) return TQ_NO_SUCH_PART;
    parts.insert(parts.begin() + part - 1, added.begin(), added.end());
    return 0;
  });
}
int32_t TqShapeReplacePart(const GX_SHAPE* source, int32_t part, GX_SHAPE* target) {
  return edit_parts(source, target, true, [&](auto& parts, auto&& added) {
    if (part < 1 || static_cast<size_t>(part) > parts.size()) return TQ_NO_SUCH_PART;
    // All parts of the source take the place of the one: three parts with one replaced by two
    // become four. An empty target has none to replace and is refused.
    const auto place = parts.erase(parts.begin() + part - 1);
    parts.insert(place, added.begin(), added.end());
    return 0;
  });
}
int32_t TqShapeDeletePart(GX_SHAPE* shape, int32_t part) {
  return edit(shape, [&](Draft& draft) {
    if (part < 1 || static_cast<size_t>(part) > draft.parts.size()) return TQ_NO_SUCH_PART;
    // The parts behind it move up, so their numbers are one less afterwards.
    draft.parts.erase(draft.parts.begin() + part - 1);
    return 0;
  });
}

int32_t TqShapeDeletePoint(GX_SHAPE* shape, const GX_KOBPOINT* point) {
  return edit_at(shape, point, [&](Draft::Lines& lines, Points& line, int32_t index) {
    // In a ring each corner is held once, so deleting the first needs no second step: assemble
    // closes the ring at the next one.
    replace(&line, {index, 1}, {});
    if (line.size() == 0) lines.clear();  // a point, which is a part of its own
    return 0;
  });
}

int32_t TqShapeMovePoint(GX_SHAPE* shape, const GX_KOBPOINT* from, const GX_KOBPOINT* to) {
  if (!to) return TQ_NULL_POINTER;
  return edit_at(shape, from, [&](Draft::Lines&, Points& line, int32_t index) {
    Points moved;
    // Converted before anything is moved, so a place out of range changes nothing.
    if (int32_t code = convert(*shape, to, 1, &moved)) return code;
    const auto last = static_cast<int32_t>(line.size()) - 1;
    // Has to run before the vertex itself is replaced, as it compares the old height and measure
    // of both ends. last - index is the opposite end: 0 gives last, and last gives 0.
    if ((index == 0 || index == last) && is_closed(line))
      move_other_end(&line, index, last - index, moved);
    // Height and measure are those of `to` as well, so a measure of NaN takes away the one that
    // was there.
    replace(&line, {index, 1}, moved);
    return 0;
  });
}

int32_t TqShapeDeletePath(GX_SHAPE* shape, const GX_KOBPOINT* first, const GX_KOBPOINT* mid,
                          const GX_KOBPOINT* last) {
  // Puts nothing between the ends, so a straight edge joins them: A B C D from A over B to D
  // becomes A D.
  return edit_path(shape, first, mid, last, [](const Points&, Points*) { return 0; });
}

int32_t TqShapeChangePath(GX_SHAPE* shape, const GX_KOBPOINT* first, const GX_KOBPOINT* mid,
                          const GX_KOBPOINT* last, const GX_KOBPOINT* points, int32_t num_pts) {
  // With no points a null pointer will do, and the call works like TqShapeDeletePath.
  if (!points && num_pts > 0) return TQ_NULL_POINTER;
  return edit_path(shape, first, mid, last, [&](const Points&, Points* with) {
    // The points are those between the ends, in the order from first to last, whichever way the
    // line runs.
    return convert(*shape, points, num_pts, with);
  });
}

int32_t TqShapeReplacePathWithArc(GX_SHAPE* shape, const GX_KOBPOINT* first, const GX_KOBPOINT* mid,
                                  const GX_KOBPOINT* last, double radius, int32_t arc_segs) {
  if (arc_segs < 1) return TQ_BAD_VALUE;
  return edit_path(shape, first, mid, last, [&](const Points& ends, Points* with) {
    const GX_COORDREF& c = *shape->coordref;
    // make_arc works in system units, so the radius is brought to them: 10 at 1000 units becomes
    // 10,000.
    if (int32_t code = make_arc(ends, radius * c.xyunits, arc_segs, with)) return code;
    const double limit = system_limit(c);
    // An arc may bulge out of the range though its three points lie within, and its points are
    // computed without passing through to_system. So they are checked here.
    for (const GX_SYSTEM_POINT& point : with->xy) {
      const auto x = static_cast<double>(point.x), y = static_cast<double>(point.y);
      if (x < 0 || x > limit)
        return refuse_value("x", x_axis(c).to_plane(point.x), x_axis(c), limit);
      if (y < 0 || y > limit)
        return refuse_value("y", y_axis(c).to_plane(point.y), y_axis(c), limit);
    }
    return 0;
  });
}

int32_t TqShapeExtendLine(GX_SHAPE* shape, const GX_KOBPOINT* endpoint, const GX_KOBPOINT* points,
                          int32_t num_pts) {
  if (!endpoint || !points) return TQ_NULL_POINTER;
  return edit(shape, [&](Draft& draft) {
    // Only lines have ends; each of their parts holds a single line, which is why part[0] is
    // enough below.
    if (draft.type != GX_LINE && draft.type != GX_SIMPLE_LINE) return TQ_INCOMPATIBLE_TYPES;
    Points end, added;
    if (int32_t code = convert(*shape, endpoint, 1, &end)) return code;
    if (int32_t code = convert(*shape, points, num_pts, &added)) return code;
    for (Draft::Lines& part : draft.parts) {
      Points& line = part[0];
      const auto count = static_cast<int32_t>(line.size());
      const bool begins = line.xy.front() == end.xy[0], ends = line.xy.back() == end.xy[0];
      if (!begins && !ends) continue;
      // Of two ends above each other the height tells which is meant.
      const bool is_first =
          begins &&
          (!ends || (line.has_z() && line.z.back() != end.z[0] && line.z.front() == end.z[0]));
      // The added points lead away from the given end. Put before the beginning they have to run
      // towards it: A B extended at A by C D becomes D C A B.
      if (is_first) added.reverse({0, static_cast<int32_t>(added.size())});
      replace(&line, {is_first ? 0 : count, 0}, added);
      return 0;
    }
    return TQ_BAD_END_POINT;
  });
}
