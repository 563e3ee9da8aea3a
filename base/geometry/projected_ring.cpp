/*
 * Moves rings and lines to another coordinate reference and sets points on edges that become
 * curves there. Places keep their position in both references, so new points are taken between the
 * old positions and then projected, not guessed from the moved ones. Both ways of doing this
 * project the corners first, derive from them how far an edge may be off, and then halve edges
 * until they are close enough. Rings are closed here and undergo a coarser treatment, while for
 * lines the caller names the points that begin an edge. Apart from that, rings can be cut to a
 * box, such as the range a coordinate reference can hold.
 */
#include "base/geometry/projected_ring.h"

#include <algorithm>
#include <cmath>

#include "base/geometry/cell_math.h"
#include "base/geometry/geometry.h"

namespace kob::shape {
namespace {

GX_POINT between(const GX_POINT& a, const GX_POINT& b, double part) {
  return {a.x + part * (b.x - a.x), a.y + part * (b.y - a.y)};
}
// The position in the target stays zero and has to be projected before it is used. `at` is divided
// in proportion: a quarter of the way from 2 to 3 gives 2.25.
Place between(const Place& a, const Place& b, double part) {
  return {between(a.here, b.here, part), {}, a.at + part * (b.at - a.at)};
}

// Measures to the edge and not to the endless line through it: for (7, 4) and the edge from (0, 0)
// to (4, 0) the part 28 / 16 is clamped to 1, and the distance to that end is 5. An edge without
// length counts as its first point.
double distance(const GX_POINT& point, const GX_POINT& a, const GX_POINT& b) {
  const GX_POINT way{b.x - a.x, b.y - a.y};
  const double square = way.x * way.x + way.y * way.y,
               along = (point.x - a.x) * way.x + (point.y - a.y) * way.y,
               part = square > 0 ? std::clamp(along / square, 0.0, 1.0) : 0;
  const GX_POINT nearest = between(a, b, part);
  return std::hypot(point.x - nearest.x, point.y - nearest.y);
}

// Keeps references to both coordinate references and the pointer to the transformation, so these
// must outlive it.
class Projection {
 public:
  Projection(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
             const std::vector<Place>& corners)
      : from_(from), to_(to), geogtran_(geogtran) {
    const auto count = static_cast<double>(corners.size());
    for (const Place& corner : corners) {
      // The mean of the corners is the place towards which points are drawn that cannot be
      // projected themselves.
      middle_.x += corner.here.x / count;
      middle_.y += corner.here.y / count;
    }
  }

  // Finds the places there.
  int32_t run(std::vector<Place>* places) const {
    Ring points;
    for (const Place& place : *places) points.push_back(place.here);
    // All points go in one call, and only if that fails is each tried by itself. The places are
    // written at the end, so an error leaves them unchanged.
    if (project(&points)) {
      for (size_t i = 0; i < points.size(); ++i)
        if (int32_t code = project_near((*places)[i].here, &points[i])) return code;
    }
    for (size_t i = 0; i < points.size(); ++i) (*places)[i].there = points[i];
    return 0;
  }

 private:
  int32_t project(Ring* points) const {
    // Works on a copy, so that after a failure the points are still the old ones and can be tried
    // singly.
    Ring moved = *points;
    if (int32_t code = TqsProjectPoints(&from_, &to_, geogtran_, static_cast<int32_t>(moved.size()),
                                        moved.data()))
      return code;
    points->swap(moved);
    return 0;
  }
  // Towards the middle there may be a place.
  int32_t project_near(const GX_POINT& here, GX_POINT* there) const {
    int32_t code = 0;
    // The first try is the point itself, then it moves towards the middle by growing parts, so it
    // is shifted little where little is enough. With the middle 100 units away the shifts go from
    // 1e-10 to 60 units. If none helps, the code of the last try is returned.
    for (const double part : {0.0, 1e-12, 1e-10, 1e-8, 1e-6, 1e-4, 1e-2, 0.1, 0.3, 0.6}) {
      Ring one = {between(here, middle_, part)};
      code = project(&one);
      *there = one[0];
      if (!code) return 0;
    }
    return code;
  }

  const GX_COORDREF &from_, &to_;
  const KU_GEOGTRAN* const geogtran_;
  GX_POINT middle_{};
};

// The result is in the units of the system: a length for a plane, and 360 for degrees, whose
// factor is pi / 180.
double equator_of(const KU_COORDSYS* system) {
  const double unit = ku_unit_factor(ku_geogcs_unit(system));
  return ku_projcs_p(system) ? kEquator / unit : 2 * M_PI / unit;
}

// How far edges may lie beside their curves: less than is seen on a map of the whole ring, and no
// more than a part of the equator, or a large area would lose rows to its neighbour. A pole that is
// almost infinitely far away makes a ring long, but not broad.
double tolerance(const std::vector<Place>& corners, const GX_COORDREF& to, int parts_of_equator) {
  constexpr double kParts = 1024;
  const auto [left, right] =
      std::ranges::minmax(corners, {}, [](const Place& place) { return place.there.x; });
  const auto [low, high] =
      std::ranges::minmax(corners, {}, [](const Place& place) { return place.there.y; });
  const double width = right.there.x - left.there.x, height = high.there.y - low.there.y;
  // A ring without width or height is measured by its longer side, as the shorter one would allow
  // nothing at all.
  const double size =
      std::min(width, height) > 0 ? std::min(width, height) : std::max(width, height);
  const double most = to.coordsys ? equator_of(to.coordsys) / parts_of_equator : size;
  // A ring of 100 by 50 km may be off by 50000 / 1024, about 49 m, unless the part of the equator
  // is less. Less than one step of the grid is not asked for, since rounding would undo it.
  return std::max(std::min(size / kParts, most), 1 / to.xyunits);
}

// A centimetre, but for edges of which that would take more than some hundred points. Most curves
// of lines on the earth are at most as bent as the earth is.
double finest(const std::vector<Place>& corners, const GX_COORDREF& to) {
  constexpr double kMostPoints = 512, kCentimetre = 1 / 4e9;
  // Without a system there is no equator to compare with; the caller then falls back on the step
  // of the grid.
  if (!to.coordsys) return 0;
  const auto [left, right] =
      std::ranges::minmax(corners, {}, [](const Place& place) { return place.there.x; });
  const auto [low, high] =
      std::ranges::minmax(corners, {}, [](const Place& place) { return place.there.y; });
  const double equator = equator_of(to.coordsys),
               part =
                   std::max(right.there.x - left.there.x, high.there.y - low.there.y) / kMostPoints;
  // An arc of length s on a circle of circumference e is s * s * pi / 4 / e away from its chord.
  // An extent of 5120 km gives parts of 10 km and so about 2 m; below some 370 km the centimetre
  // decides.
  return std::max(part * part * M_PI / 4 / equator, equator * kCentimetre);
}

// Halves the edges behind which a curve may lie, each of them as often as it takes. `is_open` names
// them by their first points. How far the others are off is noted in `farthest`.
int32_t bend(const Projection& projection, double most, int most_halvings,
             std::vector<bool> is_open, std::vector<Place>* line, double* farthest) {
  // The middle alone would not do: a curve shaped like an S can cross its chord just there.
  constexpr double kProbes[] = {0.25, 0.5, 0.75};
  constexpr size_t kNumProbes = std::size(kProbes), kMiddle = 1;
  for (int i = 0; i < most_halvings && std::ranges::find(is_open, true) != is_open.end(); ++i) {
    std::vector<Place> probes, finer;
    // `is_open` needs one entry for each place, and the last must be false, because an open edge
    // reads the place after it.
    for (size_t j = 0; j < line->size(); ++j)
      for (const double part : kProbes)
        if (is_open[j]) probes.push_back(between((*line)[j], (*line)[j + 1], part));
    if (int32_t code = projection.run(&probes)) return code;
    std::vector<bool> is_finer_open;
    // Probes were made for open edges only and in the order of the line, so this pointer moves on
    // just after such an edge.
    const Place* probe = probes.data();
    for (size_t j = 0; j < line->size(); ++j) {
      double off = 0;
      for (size_t k = 0; is_open[j] && k < kNumProbes; ++k)
        off = std::max(off, distance(probe[k].there, (*line)[j].there, (*line)[j + 1].there));
      const bool is_curved = off > most;
      finer.push_back((*line)[j]);
      is_finer_open.push_back(is_curved);
      if (is_curved) {
        // The middle probe becomes a corner and is already projected. Both halves stay open and
        // are probed in the next round.
        finer.push_back(probe[kMiddle]);
        is_finer_open.push_back(true);
      } else {
        *farthest = std::max(*farthest, off);
      }
      if (is_open[j]) probe += kNumProbes;
    }
    line->swap(finer);
    is_open.swap(is_finer_open);
  }
  return 0;
}

}  // namespace

int32_t project_ring(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
                     Ring* ring, double* error) {
  // Seven rounds make at most 128 pieces of an edge.
  constexpr int kMostHalvings = 7, kPartsOfEquator = 1 << 20;  // some 40 metres
  std::vector<Place> line;
  for (const GX_POINT& corner : *ring) line.push_back({corner, {}, 0});
  // Made before the first corner is repeated, or that corner would count twice in the middle. The
  // ring must not be empty.
  const Projection projection(from, to, geogtran, line);
  // The repeated corner gives the closing edge an end, so it is bent like the others. No edge
  // begins at the copy, and it is removed afterwards.
  line.push_back(line.front());
  if (int32_t code = projection.run(&line)) return code;
  std::vector<bool> begins_edge(line.size(), true);
  begins_edge.back() = false;
  double farthest = 0;
  if (int32_t code = bend(projection, tolerance(line, to, kPartsOfEquator), kMostHalvings,
                          std::move(begins_edge), &line, &farthest))
    return code;
  if (error) *error = farthest;
  line.pop_back();
  ring->clear();
  for (const Place& place : line) ring->push_back(place.there);
  return 0;
}

// Unlike the projection of a ring, this does not look for a place nearby: one failure fails the
// call, and the corners stay as they were.
int32_t project_corners(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
                        std::vector<Place>* corners) {
  std::vector<GX_POINT> points;
  points.reserve(corners->size());
  for (const Place& corner : *corners) points.push_back(corner.here);
  if (int32_t code = TqsProjectPoints(&from, &to, geogtran, static_cast<int32_t>(points.size()),
                                      points.data()))
    return code;
  for (size_t i = 0; i < points.size(); ++i) (*corners)[i].there = points[i];
  return 0;
}

int32_t project_edges(const GX_COORDREF& from, const GX_COORDREF& to, const KU_GEOGTRAN* geogtran,
                      bool is_fine, std::vector<bool> begins_edge, std::vector<Place>* line) {
  constexpr int kMostHalvings = 12, kPartsOfEquator = 1 << 25;
  if (line->empty()) return 0;
  // Has to come first, since the tolerance is measured on the moved corners.
  if (int32_t code = project_corners(from, to, geogtran, line)) return code;
  double most = tolerance(*line, to, kPartsOfEquator), farthest = 0;
  // Being fine can only tighten the limit, which is otherwise at most about 1.2 m, and not below
  // one step of the grid.
  if (is_fine) most = std::min(most, std::max(finest(*line, to), 1 / to.xyunits));
  return bend(Projection(from, to, geogtran, *line), most, kMostHalvings, std::move(begins_edge),
              line, &farthest);
}

namespace {

// What lies on one side of a line along an axis.
void cut(double GX_POINT::*axis, double limit, bool keeps_above, Ring* ring) {
  const auto stays = [=](const GX_POINT& p) {
    return keeps_above ? p.*axis >= limit : p.*axis <= limit;
  };
  Ring kept;
  for (size_t i = 0; i < ring->size(); ++i) {
    // The last point is followed by the first one, so the closing edge is cut too.
    const GX_POINT &a = (*ring)[i], &b = (*ring)[(i + 1) % ring->size()];
    if (stays(a)) kept.push_back(a);
    if (stays(a) == stays(b)) continue;
    // Both ends lie on different sides, so the divisor is not zero. With a limit of 10 the edge
    // from (8, 0) to (12, 4) is cut at part 0.5, in (10, 2).
    GX_POINT crossing = between(a, b, (limit - a.*axis) / (b.*axis - a.*axis));
    // Rounding could leave the point a little beyond the limit.
    crossing.*axis = limit;
    kept.push_back(crossing);
  }
  ring->swap(kept);
}

}  // namespace

void cut(const GX_ENVELOPE& box, Ring* ring) {
  const auto is_inside = [&](const GX_POINT& p) {
    return p.x >= box.minx && p.x <= box.maxx && p.y >= box.miny && p.y <= box.maxy;
  };
  // A ring that needs no cut keeps its points exactly; an empty one ends here as well.
  if (std::ranges::all_of(*ring, is_inside)) return;
  // Each cut works on what the one before has left, so a ring wholly outside ends up empty.
  cut(&GX_POINT::x, box.minx, true, ring);
  cut(&GX_POINT::x, box.maxx, false, ring);
  cut(&GX_POINT::y, box.miny, true, ring);
  cut(&GX_POINT::y, box.maxy, false, ring);
}

GX_ENVELOPE range_of(const GX_COORDREF& coordref) {
  // A hair less than all of it: the greatest value must not be rounded to one beyond.
  constexpr double kHair = 1e-14;
  GX_ENVELOPE range{};
  TqCoordRefGetXYEnvelope(&coordref, &range);
  // A range from -2.1e7 to 2.1e7 loses about 4.2e-7 at its upper end, while the lower end stays.
  range.maxx -= (range.maxx - range.minx) * kHair;
  range.maxy -= (range.maxy - range.miny) * kHair;
  return range;
}

}  // namespace kob::shape
