/*
 * Shifts projected places by whole turns, so that lines keep their course where the target plane
 * ends and begins again, and closes rings that hold a pole. A Place has its source coordinates in
 * `here` and its projected ones in `there`. unroll() returns early unless source or target is wide
 * and the target has a turn; then lead_on() moves the places line by line, and
 * close_around_poles() rebuilds points and places together if a ring needs it. That order matters:
 * only a ring that was led on shows whether it went around.
 */
#include "base/geometry/unroll.h"

#include <algorithm>
#include <cmath>
#include <span>

#include "base/geometry/cell_math.h"
#include "base/projection/ku.h"

namespace kob::shape {
namespace {

// A line or ring, by its first point and its first place.
struct Line {
  // `point` counts separators and `place` does not: after four points and a separator, the next
  // line has point 5 and place 4.
  int32_t point, place, count;
};

std::vector<Line> lines_of(const Points& points) {
  std::vector<Line> lines;
  auto ring = points.rings.begin();
  int32_t place = 0;
  for (int32_t i = 0; i < static_cast<int32_t>(points.size()); ++i) {
    if (is_separator(points.xy[i])) continue;
    // The entries of `rings` must ascend and name no separator, as the iterator waits until `i`
    // reaches its entry.
    const bool begins_ring = ring != points.rings.end() && *ring == i;
    if (begins_ring) ++ring;
    if (begins_ring || i == 0 || is_separator(points.xy[i - 1])) lines.push_back({i, place, 0});
    ++lines.back().count;
    ++place;
  }
  return lines;
}

using PlacedRing = std::vector<Place>;

// What lies of a closed ring on one side of a meridian, along which it is closed again.
PlacedRing side_of(double meridian, bool is_east, const PlacedRing& ring) {
  const auto stays = [&](const Place& place) {
    return is_east ? place.there.x >= meridian : place.there.x <= meridian;
  };
  PlacedRing kept;
  // Each edge gives its start, if that stays, and the crossing, if its ends lie on different
  // sides. A place on the meridian itself stays on both sides.
  for (size_t i = 1; i < ring.size(); ++i) {
    const Place &a = ring[i - 1], &b = ring[i];
    if (stays(a)) kept.push_back(a);
    if (stays(a) == stays(b)) continue;
    // The ends lie on different sides, so their x differ and this never divides by zero. An edge
    // from 170 to 190 crosses 180 at part 0.5; the new place has the `at` of the edge's start.
    const double part = (meridian - a.there.x) / (b.there.x - a.there.x);
    kept.push_back({{std::lerp(a.here.x, b.here.x, part), std::lerp(a.here.y, b.here.y, part)},
                    {meridian, std::lerp(a.there.y, b.there.y, part)},
                    a.at});
  }
  if (!kept.empty()) kept.push_back(Place(kept.front()));
  return kept;
}

// Makes areas of rings whose places know by `at` from which point they have their height and
// measure.
struct Builder {
  const Points& source;
  Points made{};
  std::vector<Place> places{};

  // Points and places grow in step, except for separators, which have no place. `xy` gets only an
  // empty slot here, since the coordinates are in `places`.
  void add(const PlacedRing& ring, bool is_shell) {
    if (is_shell && made.size()) made.add_separator(source.has_z(), source.has_m());
    made.begin_ring();
    for (const Place& place : ring) {
      const auto point = static_cast<size_t>(place.at);
      made.xy.push_back({});
      if (source.has_z()) made.z.push_back(source.z[point]);
      if (source.has_m()) made.m.push_back(source.m[point]);
      places.push_back(place);
    }
  }
};

class Unrolling {
 public:
  Unrolling(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
            const Turn& turn, double width)
      : from_(from), to_(to), geogtran_(geogtran), turn_(turn), width_(width) {}

  void lead_on(const std::vector<Line>& lines, const Points& points,
               std::vector<Place>* places) const {
    std::span<const Place> shell;
    for (const Line& line : lines) {
      const std::span<Place> own(places->data() + line.place, static_cast<size_t>(line.count));
      // The line must be continuous before its extent can tell by how many turns to move it. A
      // hole is measured against its shell after that was moved, so the shell has to come first.
      go_on(own);
      const bool is_hole =
          !points.rings.empty() && line.point > 0 && !is_separator(points.xy[line.point - 1]);
      move_by_turns(own, is_hole ? turns_into(own, shell) : turns_to_middle(own));
      if (!is_hole) shell = own;
    }
  }

  // Makes the shape anew if there are rings that hold a pole.
  int32_t close_around_poles(const std::vector<Line>& lines, Points* points,
                             std::vector<Place>* places) const {
    const auto ring_of = [&](const Line& line) {
      return std::span<const Place>(places->data() + line.place, static_cast<size_t>(line.count));
    };
    if (points->rings.empty() ||
        std::ranges::none_of(lines, [&](const Line& line) { return holds_pole(ring_of(line)); }))
      return 0;
    // The builder reads the old points while it makes new ones. They are replaced only at the end,
    // so a failure on the way leaves the shape as lead_on() left it.
    Builder builder{*points};
    double seam = HUGE_VAL;  // where the shell begins and ends that goes around the earth
    for (const Line& line : lines) {
      PlacedRing ring(ring_of(line).begin(), ring_of(line).end());
      // From here on `at` is an index into the old points, separators included, by which the
      // builder finds height and measure.
      for (size_t i = 0; i < ring.size(); ++i) ring[i].at = line.point + static_cast<double>(i);
      const bool is_around = holds_pole(ring);
      if (is_around)
        if (int32_t code = lead_along_pole(&ring)) return code;
      const bool is_shell = line.point == 0 || is_separator(points->xy[line.point - 1]);
      // The seam holds for the holes that follow, until the next shell. HUGE_VAL means that the
      // shell does not go around and its holes stay whole.
      if (is_shell) seam = is_around ? extent_of(ring).left : HUGE_VAL;
      if (is_shell || seam == HUGE_VAL) {
        builder.add(ring, is_shell);
      } else {
        for (const PlacedRing& part : cut_at(seam, ring)) builder.add(part, false);
      }
    }
    *points = std::move(builder.made);
    *places = std::move(builder.places);
    return 0;
  }

 private:
  struct Extent {
    double left, right;
  };
  static Extent extent_of(std::span<const Place> line) {
    const auto [left, right] =
        std::ranges::minmax(line, {}, [](const Place& place) { return place.there.x; });
    return {left.there.x, right.there.x};
  }

  void go_on(std::span<Place> line) const {
    for (size_t i = 1; i < line.size(); ++i) {
      const Place& last = line[i - 1];
      const bool is_long =
          std::hypot(line[i].here.x - last.here.x, line[i].here.y - last.here.y) > width_ / 16;
      // Long edges are halved at least twice, because one around the earth looks as if it led
      // nowhere.
      const double x = last.there.x + way(last, line[i], is_long ? 2 : 0, 20);
      // Only whole turns are added, so the place stays the same on the earth. With a turn of 360,
      // -170 after 170 is 20 further on, at 190, and moves by one turn.
      line[i].there.x += std::round((x - line[i].there.x) / turn_.length) * turn_.length;
    }
  }

  // How far an edge leads along x. One around the earth ends where it begins, and so it is followed
  // in parts: as many as are needed for each of them to lead the short way.
  double way(const Place& a, const Place& b, int least_halvings, int most_halvings) const {
    // The short way, at most half a turn. From -180 to 180 it is 0; two halvings give parts of 90,
    // still not below a sixth of 360, and a third gives eight parts of 45, together 360.
    const double direct = std::remainder(b.there.x - a.there.x, turn_.length);
    if (most_halvings == 0 || (least_halvings <= 0 && std::abs(direct) < turn_.length / 6))
      return direct;
    // The middle is taken in the source plane, where the edge is straight, and then projected. If
    // that fails, the short way has to do.
    Place middle{{(a.here.x + b.here.x) / 2, (a.here.y + b.here.y) / 2}, {}, 0};
    middle.there = middle.here;
    if (TqsProjectPoints(&from_, &to_, geogtran_, 1, &middle.there)) return direct;
    return way(a, middle, least_halvings - 1, most_halvings - 1) +
           way(middle, b, least_halvings - 1, most_halvings - 1);
  }

  double turns_to_middle(std::span<const Place> line) const {
    const auto [left, right] = extent_of(line);
    return std::round((turn_.middle - (left + right) / 2) / turn_.length);
  }
  double turns_into(std::span<const Place> hole, std::span<const Place> shell) const {
    constexpr double kHair = 1e-9;
    // The fewest turns that put the hole's left side at or beyond the shell's: from -175 to 185
    // for a shell that begins at 170. The hair keeps a rounded difference between equal sides from
    // costing a whole turn.
    return std::ceil((extent_of(shell).left - extent_of(hole).left) / turn_.length - kHair);
  }
  void move_by_turns(std::span<Place> line, double turns) const {
    if (turns == 0) return;
    for (Place& place : line) place.there.x += turns * turn_.length;
  }

  // True for a ring that is closed in the source but ends about a turn from where it began. It
  // needs go_on() to have run, and at least one place.
  bool holds_pole(std::span<const Place> ring) const {
    const Place &first = ring.front(), &last = ring.back();
    return first.here == last.here && std::abs(last.there.x - first.there.x) > turn_.length / 2;
  }

  // Adds the way from the last place to the pole, back along it and down to the first: a ring from
  // 0 to 360 at y = 60 gets (360, 90), (0, 90) and (0, 60).
  int32_t lead_along_pole(PlacedRing* ring) const {
    const Place first = ring->front(), last = ring->back();
    const bool leads_east = last.there.x > first.there.x;
    const bool is_counter_clockwise = area_of(*ring, &Place::here) > 0;
    double y = 0;
    // A counter-clockwise ring has its inside on the left, which is north when it leads east.
    // Turning both around gives north again; turning one gives south.
    if (int32_t code = find_pole(leads_east == is_counter_clockwise, &y)) return code;
    for (const GX_POINT& there : {GX_POINT{last.there.x, y}, {first.there.x, y}, first.there})
      ring->push_back({first.here, there, first.at});
    return 0;
  }

  // Holes lie where their shell does: what is beyond its end goes to its beginning.
  std::vector<PlacedRing> cut_at(double seam, const PlacedRing& hole) const {
    std::vector<PlacedRing> parts;
    for (const int turns : {-1, 0, 1}) {
      const double left = seam + turns * turn_.length;
      PlacedRing part = side_of(left + turn_.length, false, side_of(left, true, hole));
      // A closed ring needs four places to have an area. With the seam at -180, a hole from 170 to
      // 190 leaves one part up to 180 and another that moves to -180 until -170.
      if (part.size() < 4) continue;
      move_by_turns(part, -turns);
      parts.push_back(std::move(part));
    }
    return parts;
  }

  int32_t find_pole(bool is_north, double* y) const {
    const KU_COORDSYS* system = to_.coordsys;
    const KU_COORDSYS* base = ku_projcs_p(system) ? ku_projcs_geogcs(system) : system;
    GX_POINT pole{0, (is_north ? M_PI : -M_PI) / 2 / ku_unit_factor(ku_geogcs_unit(base))};
    // Some projections have no place for a pole, and then the whole shape fails.
    if (base != system && ku_transform(base, system, nullptr, 1, 1, &pole, nullptr))
      return TQ_NOT_PROJECTED;
    *y = pole.y;
    return 0;
  }

  const GX_COORDREF &from_, &to_;
  const KU_GEOGTRAN* const geogtran_;
  const Turn turn_;
  const double width_;  // of everything, where it comes from
};

}  // namespace

bool may_reach_around(const GX_COORDREF& coordref, double width) {
  const KU_COORDSYS* system = coordref.coordsys;
  if (ku_geogcs_p(system)) return width * ku_unit_factor(ku_geogcs_unit(system)) >= M_PI;
  constexpr double kNarrowest = 16;  // a cylinder at 80 degrees has a sixth of the equator
  return width * ku_unit_factor(ku_projcs_unit(system)) > kEquator / kNarrowest;
}

bool closes_around(const GX_COORDREF& from, const GX_COORDREF& to, double width) {
  constexpr double kAlmostAll = 0.999;
  // This comes first because it is cheap, while turn_of() may have to project places to find a
  // turn.
  if (!may_reach_around(from, width)) return false;
  const double turn = std::abs(turn_of(from.coordsys).length);
  return turn > 0 && width > kAlmostAll * turn && turn_of(to.coordsys).length == 0;
}

bool ends_within(const GX_COORDREF& coordref, const GX_ENVELOPE& extent) {
  const double size = std::max(extent.maxx - extent.minx, extent.maxy - extent.miny);
  const KU_COORDSYS* system = coordref.coordsys;
  return ku_projcs_p(system) && may_reach_around(coordref, size) && turn_of(system).length == 0 &&
         !ku_projcs_fills(system, &extent);
}

double area_of(std::span<const Place> ring, GX_POINT Place::*plane) {
  double area = 0;
  // Adds triangles that fan out from the first place; counter-clockwise rings give a positive sum.
  // Differences from that place keep digits far from the origin. Fewer than three places give 0.
  for (size_t i = 1; i + 1 < ring.size(); ++i) {
    const GX_POINT &o = ring[0].*plane, &a = ring[i].*plane, &b = ring[i + 1].*plane;
    area += ((a.x - o.x) * (b.y - o.y) - (b.x - o.x) * (a.y - o.y)) / 2;
  }
  return area;
}

int32_t unroll(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
               Points* points, std::vector<Place>* places, bool* crosses_end) {
  if (places->empty()) return 0;
  const double width = width_of(*places, [](const Place& place) { return place.here.x; });
  if (!may_reach_around(from, width) &&
      !may_reach_around(to, width_of(*places, [](const Place& place) { return place.there.x; })))
    return 0;
  const Turn turn = turn_of(to.coordsys);
  if (turn.length == 0) return 0;
  std::vector<double> landed;
  landed.reserve(places->size());
  for (const Place& place : *places) landed.push_back(place.there.x);
  const Unrolling unrolling(from, to, geogtran, turn, width);
  const std::vector<Line> lines = lines_of(*points);
  unrolling.lead_on(lines, *points, places);
  // Compares before the poles are closed, as that may change the number of places. The flag is
  // only ever set here, so one variable can serve several calls.
  for (size_t i = 0; i < landed.size(); ++i)
    *crosses_end |= std::round((landed[i] - (*places)[i].there.x) / turn.length) != 0;
  return unrolling.close_around_poles(lines, points, places);
}

}  // namespace kob::shape
