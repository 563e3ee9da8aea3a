/*
 * Turns shapes into directed edges in a box tree, then looks at pairs of edges from two outlines
 * to find what they share. relate() and meet() go through a Comparison: find_places() records
 * contacts and crossings, then find_rest() locates what lies between them and relies on a search
 * that ran to its end. run_together() and cross() look at the pairs directly. Whether edges meet
 * rests on the signs from side(); floating point only proposes a crossing or measures its distance
 * from a stretch.
 */
#include "base/geometry/outline.h"

#include <bit>
#include <cmath>
#include <optional>

namespace kob::shape {
namespace {

using Edge = Outline::Edge;

// Along any line this is the order of its points.
bool is_before(const GX_SYSTEM_POINT& p, const GX_SYSTEM_POINT& q) {
  return p.x != q.x ? p.x < q.x : p.y < q.y;
}

// What two edges have in common.
struct Common {
  enum Kind { kNothing, kCrossing, kPoint, kStretch } kind = kNothing;
  GX_SYSTEM_POINT from{}, to{};  // in their order; of a crossing unknown
};

// Two ends strictly on one side of the other edge rule out a meeting. Without a zero among the
// four sides the edges cross; otherwise an end with a zero is the shared point, as (2, 0) for (0,
// 0)-(4, 0) and (2, 0)-(2, 3). Four zeros leave the case of one line.
Common common(const Edge& e, const Edge& f) {
  const int fa = side(e.a, e.b, f.a), fb = side(e.a, e.b, f.b);
  if (fa * fb > 0) return {};
  const int ea = side(f.a, f.b, e.a), eb = side(f.a, f.b, e.b);
  if (ea * eb > 0) return {};
  if (fa != 0 && fb != 0 && ea != 0 && eb != 0) return {Common::kCrossing};
  if (fa != 0 || fb != 0 || ea != 0 || eb != 0) {
    const GX_SYSTEM_POINT& point = fa == 0 ? f.a : fb == 0 ? f.b : ea == 0 ? e.a : e.b;
    return {Common::kPoint, point, point};
  }
  // All in one line.
  const GX_SYSTEM_POINT from =
      std::max(std::min(e.a, e.b, is_before), std::min(f.a, f.b, is_before), is_before);
  const GX_SYSTEM_POINT to =
      std::min(std::max(e.a, e.b, is_before), std::max(f.a, f.b, is_before), is_before);
  // On the x axis 0..4 and 2..6 share 2..4, and 0..4 and 4..6 the point 4, while 0..4 and 5..6
  // give from 5 and to 4, which is nothing.
  if (is_before(to, from)) return {};
  return {from == to ? Common::kPoint : Common::kStretch, from, to};
}

// Where these edges cross, if that is a place that a vertex can have.
std::optional<GX_SYSTEM_POINT> whole_crossing(const Edge& e, const Edge& f) {
  using Real = long double;
  __extension__ typedef __int128 Wide;
  const Wide dx = f.b.x - f.a.x, dy = f.b.y - f.a.y, ex = e.b.x - e.a.x, ey = e.b.y - e.a.y;
  const Real along =
      static_cast<Real>((f.a.x - e.a.x) * dy - (f.a.y - e.a.y) * dx) / (ex * dy - ey * dx);
  const GX_SYSTEM_POINT near{e.a.x + std::llround(along * ex), e.a.y + std::llround(along * ey)};
  // The rounded place counts only if it lies on both edges. (0, 0)-(4, 4) and (0, 4)-(4, 0) give
  // 0.5 and (2, 2). With (0, 3)-(3, 0) it is 0.375, 1.5 rounds to 2, and (2, 2) is off the second
  // edge.
  if (side(e.a, e.b, near) || side(f.a, f.b, near)) return std::nullopt;
  return near;
}

// Does one of the lines end where these edges cross?
bool has_end_at(const Outline& outline, const Edge& e, const Edge& f) {
  const std::vector<GX_SYSTEM_POINT>& ends = outline.ends();
  const GX_SYSTEM_ENVELOPE box = box_of(e.a, e.b);
  const auto first =
      std::ranges::lower_bound(ends, GX_SYSTEM_POINT{box.minx, INT64_MIN}, is_before);
  // Edges that cross share one place only, so an end in line with both is that place, and the
  // crossing itself need not be computed.
  return std::any_of(first, ends.end(), [&](const GX_SYSTEM_POINT& end) {
    return end.x <= box.maxx && side(e.a, e.b, end) == 0 && side(f.a, f.b, end) == 0;
  });
}

enum Place { kInterior, kBoundary, kExterior };

class Comparison {
 public:
  Comparison(const Outline& first, const Outline& second) : shapes_{Side(first), Side(second)} {
    note(0, kExterior, kExterior, 2);
  }

  // Looks at all places where the outlines meet, or up to the first that is enough.
  enum Enough { kAll, kCrossing, kAnything };
  // Returns true when the search stopped early. With kAll it never does; with kCrossing it does
  // once the lines of both shapes are known to change sides.
  bool find_places(Enough enough) {
    const Outline &first = shapes_[0].outline, &second = shapes_[1].outline;
    return find_meeting(first.tree(), second.tree(), [&](size_t i, size_t j) {
      const Common::Kind kind = look(i, j);
      return enough == kAnything ? kind != Common::kNothing
                                 : enough == kCrossing && changes_side_[0] && changes_side_[1];
    });
  }
  // Looks at what lies between those places. All of them must be known.
  void find_rest() {
    for (const int i : {0, 1}) {
      shapes_[i].outline.dimension() > 0 ? place_lines(i) : place_ends(i);
      if (shapes_[i].outline.dimension() == 1) place_ends(i);
      if (is_area(i) && !is_area(1 - i)) note(i, kInterior, kExterior, 2);
    }
  }

  geos::Matrix matrix() const {
    geos::Matrix matrix;
    for (int i = 0; i < 9; ++i) {
      const int dimension = dimensions_[i / 3][i % 3];
      matrix.cells[i] = dimension < 0 ? 'F' : static_cast<char>('0' + dimension);
    }
    return matrix;
  }

 private:
  // What an edge shares with the other outline.
  struct Contact {
    size_t edge;
    GX_SYSTEM_POINT from, to;
  };
  struct Side {
    explicit Side(const Outline& o) : outline(o), has_met(o.ends().size()) {}
    const Outline& outline;
    std::vector<Contact> contacts;
    std::vector<bool> has_met;  // for each end
  };

  bool is_area(int i) const { return shapes_[i].outline.dimension() == 2; }
  // What the lines of a shape are to it.
  Place line_place(int i) const { return is_area(i) ? kBoundary : kInterior; }

  // A place of shape i lies in this one of the other.
  void note(int i, Place own, Place others, int dimension) {
    // Rows belong to the first shape and columns to the second, so the places of shape 1 are
    // swapped: note(1, kInterior, kExterior, 2) raises the cell [2][0]. Cells only grow, so notes
    // may come in any order.
    int& cell = i == 0 ? dimensions_[own][others] : dimensions_[others][own];
    cell = std::max(cell, dimension);
  }

  Common::Kind look(size_t i, size_t j) {
    const Edge &e = shapes_[0].outline.edges()[i], &f = shapes_[1].outline.edges()[j];
    const Common found = common(e, f);
    if (found.kind == Common::kNothing) return found.kind;
    if (found.kind == Common::kCrossing) {
      note_crossing(e, f);
      // The crossing counts for the lines themselves only if none ends there, for an end is
      // boundary. Once the cell is set, the search through the ends is spared.
      int& cell = dimensions_[line_place(0)][line_place(1)];
      // An end there is met by another edge, too.
      if (cell < 0 && !has_end_at(shapes_[0].outline, e, f) &&
          !has_end_at(shapes_[1].outline, e, f)) {
        cell = 0;
      }
      return found.kind;
    }
    // Crossings leave no contact; changes_side_ stands for them in place_lines().
    shapes_[0].contacts.push_back({i, found.from, found.to});
    shapes_[1].contacts.push_back({j, found.from, found.to});
    meet_at(found.from);
    if (found.kind == Common::kPoint) return found.kind;
    meet_at(found.to);
    note(0, line_place(0), line_place(1), 1);
    if (!is_area(0) || !is_area(1)) return found.kind;
    // Each area is on the left of its edge. Edges in one direction have both areas on the same
    // side; in opposite directions, as between neighbours, each area is outside of the other
    // there.
    if (is_before(e.a, e.b) == is_before(f.a, f.b)) {
      note(0, kInterior, kInterior, 2);  // both lie on the same side
    } else {
      note(0, kInterior, kExterior, 2);
      note(0, kExterior, kInterior, 2);
    }
    return found.kind;
  }

  // Where a line crosses a border, it is inside before and outside behind, or the other way round.
  // But where a hole or another part touches the border it may be inside, or outside, on both.
  void note_crossing(const Edge& e, const Edge& f) {
    if (changes_side_[0] && changes_side_[1]) return;
    const std::optional<GX_SYSTEM_POINT> point = whole_crossing(e, f);
    // A crossing between units cannot be a vertex, so it changes sides. On whole units it counts
    // only if the other outline has no vertex there; otherwise find_free_run() has to tell.
    for (const int i : {0, 1})
      changes_side_[i] |= !point || !shapes_[1 - i].outline.has_vertex(*point);
  }

  void meet_at(const GX_SYSTEM_POINT& point) {
    Place places[2];
    for (const int i : {0, 1}) {
      const int end = shapes_[i].outline.find_end(point);
      if (end >= 0) shapes_[i].has_met[end] = true;
      places[i] = end >= 0 && shapes_[i].outline.dimension() == 1 ? kBoundary : line_place(i);
    }
    note(0, places[0], places[1], 0);
  }

  void place_ends(int i) {
    const Side& own = shapes_[i];
    const Outline& other = shapes_[1 - i].outline;
    const Place place = own.outline.dimension() == 1 ? kBoundary : kInterior;
    for (size_t end = 0; end < own.has_met.size(); ++end) {
      if (own.has_met[end]) continue;
      const GX_SYSTEM_POINT& point = own.outline.ends()[end];
      // An end that was not met lies off the other outline, so inside and outside are the only
      // answers. The middle of a point and itself is the point.
      const bool is_inside = other.locate_middle(point, point) == Location::kInside;
      note(i, place, is_inside ? kInterior : kExterior, 0);
    }
  }

  void place_lines(int i) {
    const Outline& other = shapes_[1 - i].outline;
    bool inside = changes_side_[i] && is_area(1 - i);
    // Edges the constructor left out count as outside, which holds only if its `near` box covers
    // the other shape.
    bool outside = inside || shapes_[i].outline.reaches_out();
    // Runs are located only while an answer is open. Against lines or points nothing can be
    // inside, so there outside alone is enough.
    if (!outside || (is_area(1 - i) && !inside)) {
      find_free_run(i, [&](const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) {
        const bool is_inside = other.locate_middle(a, b) == Location::kInside;
        // An edge of one point has dimension 0 and says nothing of the lines beside it, so the
        // search goes on.
        if (a == b) {
          note(i, kInterior, is_inside ? kInterior : kExterior, 0);
          return false;
        }
        (is_inside ? inside : outside) = true;
        return outside && (inside || !is_area(1 - i));
      });
    }
    if (inside) note(i, line_place(i), kInterior, 1);
    if (outside) note(i, line_place(i), kExterior, 1);
    if (!is_area(i)) return;
    // Beside a border lies the area on one side, and what is not the area on the other.
    if (inside) note(i, kInterior, kInterior, 2);
    if (inside) note(i, kExterior, kInterior, 2);
    if (outside) note(i, kInterior, kExterior, 2);
  }

  // Calls f(a, b) for a stretch of each run that does not meet the other outline, until it says
  // true.
  template <class F>
  void find_free_run(int i, F&& f) {
    std::vector<Contact>& contacts = shapes_[i].contacts;
    std::ranges::sort(contacts, [](const Contact& a, const Contact& b) {
      return a.edge != b.edge ? a.edge < b.edge : is_before(a.from, b.from);
    });
    const std::vector<Edge>& edges = shapes_[i].outline.edges();
    auto contact = contacts.begin();
    bool is_same_run = false;
    for (size_t edge = 0; edge < edges.size(); ++edge) {
      const Edge& e = edges[edge];
      if (contact == contacts.end() || contact->edge != edge) {
        // Edges that follow one another without a contact form a run, and its first edge stands
        // for all of it.
        if ((!is_same_run || e.begins) && f(e.a, e.b)) return;
        is_same_run = true;
        continue;
      }
      // Sweeps the edge in the order of is_before, whichever way it runs. (0, 0)-(10, 0) with
      // contacts (2, 0)-(4, 0) and (7, 0) gives the free stretches 0..2, 4..7 and 7..10.
      GX_SYSTEM_POINT at = std::min(e.a, e.b, is_before);
      for (; contact != contacts.end() && contact->edge == edge; ++contact) {
        if (is_before(at, contact->from) && f(at, contact->from)) return;
        at = std::max(at, contact->to, is_before);
      }
      const GX_SYSTEM_POINT end = std::max(e.a, e.b, is_before);
      if (is_before(at, end) && f(at, end)) return;
      is_same_run = false;
    }
  }

  Side shapes_[2];
  int dimensions_[3][3] = {{-1, -1, -1}, {-1, -1, -1}, {-1, -1, -1}};
  bool changes_side_[2] = {};  // of the other shape's border, the lines of this one
};

// Does the crossing of two edges lie on a stretch? It may lie between units, where doubles are
// exact enough: no other vertex comes as near.
bool is_on(const Common& stretch, const Edge& e, const Edge& f) {
  using Real = long double;
  const auto from_a = [&](const GX_SYSTEM_POINT& p) {
    return std::pair<Real, Real>(p.x - e.a.x, p.y - e.a.y);
  };
  const auto [ex, ey] = from_a(e.b);
  const auto [fx, fy] = from_a(f.a);
  const Real dx = f.b.x - f.a.x, dy = f.b.y - f.a.y;
  const Real along = (fx * dy - fy * dx) / (ex * dy - ey * dx);
  const auto [sx, sy] = from_a(stretch.from);
  const Real px = along * ex - sx, py = along * ey - sy;
  const Real tx = stretch.to.x - stretch.from.x, ty = stretch.to.y - stretch.from.y;
  // The nearest point of the stretch, as a fraction of it. (0, 0)-(4, 4) and (0, 3)-(3, 0) cross
  // at (1.5, 1.5); for a stretch (0, 0)-(3, 3) part is 9 / 18 = 0.5 and the distance 0.
  const Real part = std::clamp<Real>((px * tx + py * ty) / (tx * tx + ty * ty), 0, 1);
  return std::hypot(px - part * tx, py - part * ty) < 1e-6L;
}

}  // namespace

// The bits of x and y in turn bring neighbours together.
std::vector<Range> parts_by_place(const GX_SHAPE& shape) {
  std::vector<Range> parts = parts_of(shape);
  constexpr size_t kFew = 8;
  if (parts.size() < kFew) return parts;
  uint64_t all = 0;
  for (const Range& part : parts) all |= shape.points[part.first].x | shape.points[part.first].y;
  // A key has room for 32 bits of each axis, so the lowest are dropped when coordinates are wider:
  // with 40 bits in use lowest is 8, and bits 39 to 8 count.
  const int lowest = std::max(static_cast<int>(std::bit_width(all)) - 32, 0);
  const auto key = [&](const Range& part) {
    uint64_t mixed = 0;
    for (int bit = lowest + 31; bit >= lowest; --bit) {
      const GX_SYSTEM_POINT& p = shape.points[part.first];
      mixed = mixed << 2 | (p.x >> bit & 1) << 1 | (p.y >> bit & 1);
    }
    return mixed;
  };
  std::vector<std::pair<uint64_t, int32_t>> order;
  for (size_t i = 0; i < parts.size(); ++i) order.emplace_back(key(parts[i]), i);
  std::ranges::sort(order);
  std::vector<Range> sorted;
  for (const auto& [place, i] : order) sorted.push_back(parts[i]);
  return sorted;
}

Outline::Outline(const GX_SHAPE& shape, const GX_SYSTEM_ENVELOPE& near)
    : shape_(shape), dimension_(-1) {
  if (shape.points && shape.num_points > 0) {
    dimension_ = base_type(shape) == GX_AREA ? 2 : base_type(shape) == GX_POINT_SHAPE ? 0 : 1;
  }
  if (dimension_ == 0) take_points();
  if (dimension_ > 0) {
    edges_.reserve(shape.num_points);
    for (const Range& part : parts_by_place(shape)) {
      const std::span points(shape.points + part.first, static_cast<size_t>(part.count));
      if (dimension_ == 1) {
        // A shaft is a point here, and has no ends.
        if (std::ranges::all_of(points, [&](const auto& p) { return p == points[0]; })) {
          edges_.push_back({points[0], points[0], true});
          continue;
        }
        // Both ends go in even if their edges are left out. A closed line adds the same point
        // twice, and keep_odd_ends() removes the pair.
        ends_.insert(ends_.end(), {points.front(), points.back()});
        add_line(points, false, near);
        continue;
      }
      for_each_ring(shape, part, [&](Range ring) {
        const auto line = points.subspan(ring.first - part.first, ring.count);
        // A positive area has its inside on the left. Shells need that and holes the opposite, so
        // a positive hole or a negative shell is walked backwards.
        const bool is_shell = ring.first == part.first;
        add_line(line, (twice_area(line) > 0) != is_shell, near);
      });
    }
    keep_odd_ends();
  }
  // The tree answers with indices into edges_, so it is made last, when no more edges are added.
  tree_.emplace(edges_.size(), [&](size_t i) { return box_of(edges_[i].a, edges_[i].b); });
}

void Outline::take_points() {
  for_each_part(shape_, [&](Range part) { ends_.push_back(shape_.points[part.first]); });
  std::ranges::sort(ends_, is_before);
  const auto same = [](const auto& p, const auto& q) { return p == q; };
  ends_.erase(std::unique(ends_.begin(), ends_.end(), same), ends_.end());
  for (const GX_SYSTEM_POINT& point : ends_) edges_.push_back({point, point, true});
}

void Outline::add_line(std::span<const GX_SYSTEM_POINT> line, bool backwards,
                       const GX_SYSTEM_ENVELOPE& near) {
  // Whether the previous edge was kept. After a gap the next kept edge begins a chain; repeated
  // points are skipped and break nothing.
  bool runs_on = false;
  for (size_t i = 1; i < line.size(); ++i) {
    const GX_SYSTEM_POINT& a = line[backwards ? line.size() - i : i - 1];
    const GX_SYSTEM_POINT& b = line[backwards ? line.size() - i - 1 : i];
    if (a == b) continue;
    const bool is_near = boxes_meet(box_of(a, b), near);
    if (is_near) edges_.push_back({a, b, !runs_on});
    reaches_out_ |= !is_near;
    runs_on = is_near;
  }
}

void Outline::keep_odd_ends() {
  std::ranges::sort(ends_, is_before);
  std::vector<GX_SYSTEM_POINT> odd;
  for (const GX_SYSTEM_POINT& end : ends_) {
    // Equal ends lie side by side and cancel in pairs: three lines that end at one place leave one
    // end there, four leave none. What stays is sorted and without duplicates, as find_end()
    // needs.
    if (!odd.empty() && odd.back() == end) {
      odd.pop_back();
    } else {
      odd.push_back(end);
    }
  }
  ends_ = std::move(odd);
}

int Outline::find_end(const GX_SYSTEM_POINT& point) const {
  const auto found = std::ranges::lower_bound(ends_, point, is_before);
  return found != ends_.end() && *found == point ? static_cast<int>(found - ends_.begin()) : -1;
}

bool Outline::has_vertex(const GX_SYSTEM_POINT& point) const {
  const BoxTree place(1, [&](size_t) { return box_of(point, point); });
  return find_meeting(*tree_, place, [&](size_t i, size_t) {
    return edges_[i].a == point || edges_[i].b == point;
  });
}

Location Outline::locate_middle(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) const {
  constexpr int kFew = 8;
  if (dimension_ < 2) return Location::kOutside;
  // The first eight questions go to the shape directly, the ninth builds the locator. This changes
  // members in a const method, so threads that share an outline need a lock.
  if (!locator_ && ++num_located_ <= kFew) return shape::locate_middle(shape_, a, b);
  if (!locator_) locator_.emplace(shape_);
  return locator_->locate_middle(a, b);
}

geos::Matrix relate(const Outline& first, const Outline& second, bool only_answers) {
  Comparison comparison(first, second);
  const bool are_areas = first.dimension() == 2 && second.dimension() == 2;
  if (comparison.find_places(are_areas && only_answers ? Comparison::kCrossing
                                                       : Comparison::kAll)) {
    // Where borders cross, each area has parts inside and outside of the other, so no cell is
    // empty. The 0 for the two borders may stand for a shared stretch, which would be 1.
    return {"212101212"};
  }
  comparison.find_rest();
  return comparison.matrix();
}

bool meet(const Outline& first, const Outline& second) {
  Comparison comparison(first, second);
  if (comparison.find_places(Comparison::kAnything)) return true;
  comparison.find_rest();
  // Without a contact one shape may still lie within the other. They are apart if none of the four
  // cells of interiors and boundaries holds anything.
  return !comparison.matrix().matches("FF*FF****");
}

bool run_together(const Outline& first, const Outline& second) {
  return find_meeting(first.tree(), second.tree(), [&](size_t i, size_t j) {
    return common(first.edges()[i], second.edges()[j]).kind == Common::kStretch;
  });
}

bool cross(const Outline& first, const Outline& second) {
  if (first.dimension() < 1 || second.dimension() < 1) return false;
  struct Meeting {
    const Edge &e, &f;
    Common common;
  };
  std::vector<Meeting> places;
  std::vector<Common> stretches;
  std::vector<GX_SYSTEM_POINT> stretch_ends;
  find_meeting(first.tree(), second.tree(), [&](size_t i, size_t j) {
    const Edge &e = first.edges()[i], &f = second.edges()[j];
    if (e.a == e.b || f.a == f.b) return false;
    const Common found = common(e, f);
    if (found.kind == Common::kStretch) {
      stretches.push_back(found);
      stretch_ends.insert(stretch_ends.end(), {found.from, found.to});
    } else if (found.kind == Common::kPoint) {
      const bool is_end = first.find_end(found.from) >= 0 || second.find_end(found.from) >= 0;
      if (!is_end) places.push_back({e, f, found});
    } else if (found.kind == Common::kCrossing && !has_end_at(first, e, f) &&
               !has_end_at(second, e, f)) {
      places.push_back({e, f, found});
    }
    // Goes on through all pairs: a stretch found late may still rule out a place found before.
    return false;
  });
  std::ranges::sort(stretch_ends, is_before);
  return std::ranges::any_of(places, [&](const Meeting& place) {
    const bool is_vertex = place.common.kind == Common::kPoint;
    const GX_SYSTEM_POINT& point = place.common.from;
    // Where a common stretch ends, lines only join or part. (0, 0)-(2, 0)-(2, 3) touches (0,
    // 0)-(4, 0) with its second edge at (2, 0), but its first edge shares 0..2, so this is no
    // crossing.
    if (is_vertex && std::ranges::binary_search(stretch_ends, point, is_before)) return false;
    return std::ranges::none_of(stretches, [&](const Common& stretch) {
      // A crossing has no `from`, so its place is worked out from the edges.
      if (!is_vertex) return is_on(stretch, place.e, place.f);
      return !is_before(point, stretch.from) && !is_before(stretch.to, point) &&
             side(stretch.from, stretch.to, point) == 0;
    });
  });
}

}  // namespace kob::shape
