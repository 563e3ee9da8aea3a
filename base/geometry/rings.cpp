// The rings of new areas.
#include <algorithm>

#include "base/geometry/geometry.h"
#include "base/geometry/reason.h"

namespace kob::shape {
namespace {

// Moves the kept values to the front in place. The ranges must ascend and not overlap, or values
// would be overwritten before they are copied. Heights or measures that a shape doesn't have are
// empty and stay so.
template <class Value>
void keep(std::vector<Value>* values, const std::vector<Range>& kept) {
  if (values->empty()) return;
  auto to = values->begin();
  for (const Range& range : kept) {
    to = std::copy(values->begin() + range.first, values->begin() + range.end(), to);
  }
  values->erase(to, values->end());
}

// A ring that begins with a step up or down begins at another corner instead: there it is twice,
// and it would lose one of them.
void begin_beside_steps(Points* points) {
  const GX_SHAPE area = borrow(*points, GX_AREA);
  const std::vector<GX_SYSTEM_POINT>& xy = points->xy;
  // The step may be the ring's first segment or its last, as both touch the point where it begins.
  const auto begins_with_step = [&](Range ring) {
    const int32_t last = ring.end() - 1;
    return ring.count > 3 && xy[ring.first] == xy[last] &&
           (is_upright(area, ring.first) || is_upright(area, last - 1));
  };
  bool has_step = false;
  for_each_known_ring(*points, [&](Range ring, bool) { has_step |= begins_with_step(ring); });
  if (!has_step) return;
  Points turned;
  for_each_known_ring(*points, [&](Range ring, bool is_shell) {
    if (is_shell && turned.size()) turned.add_separator(points->has_z(), points->has_m());
    turned.begin_ring();
    int32_t start = ring.first, last = ring.end() - 1;
    if (begins_with_step(ring)) {
      // Looks for a corner whose place differs from both neighbours, so that no step begins or
      // ends there. If there is none, the ring stays as it is.
      for (start = ring.first + 1; start < last; ++start)
        if (!(xy[start] == xy[start - 1]) && !(xy[start] == xy[start + 1])) break;
    }
    if (start == ring.first || start == last) return turned.add(area, ring);
    // The old first and last point become neighbours inside the ring. If they agree in height and
    // measure one of them goes, else both stay. The ring p, a, b, c, p begun at b gives b, c, p,
    // a, b.
    const bool is_same = (!area.z || area.z[ring.first] == area.z[last]) &&
                         (!area.m || area.m[ring.first] == area.m[last]);
    turned.add(area, {start, ring.end() - start});
    turned.add(area, {ring.first + is_same, start + 1 - ring.first - is_same});
  });
  *points = std::move(turned);
}

// Drops the points that repeat a ring's first one at either end of it. Rounding makes them, and
// for_each_ring() would have to guess to which ring they belong.
void drop_repetitions(Points* points) {
  const std::vector<GX_SYSTEM_POINT>& xy = points->xy;
  std::vector<Range> kept;
  int32_t from = 0, dropped = 0;
  // Calls must come in ascending order: each one closes the kept range before the gap and opens
  // the next after it.
  const auto drop = [&](int32_t first, int32_t end) {
    if (first == end) return;
    kept.push_back({from, first - from});
    from = end;
    dropped += end - first;
  };
  std::vector<int32_t> rings;
  for_each_known_ring(*points, [&](Range ring, bool) {
    // A ring's new start is its old one less all that was dropped before it.
    rings.push_back(ring.first - dropped);
    const int32_t last = ring.end() - 1;
    // The very first and very last point stay, and only their repetitions next to them go: p, p,
    // a, b, p, p becomes p, a, b, p. If all points are the same, two are left, which check_ring()
    // then refuses.
    int32_t low = ring.first + 1, high = last;
    while (low < last && xy[low] == xy[ring.first]) ++low;
    while (high > low && xy[high - 1] == xy[last]) --high;
    drop(ring.first + 1, low);
    drop(high, last);
  });
  if (dropped == 0) return;
  kept.push_back({from, static_cast<int32_t>(xy.size()) - from});
  keep(&points->z, kept);
  keep(&points->m, kept);
  keep(&points->xy, kept);
  points->rings = std::move(rings);
}

// A ring that passes its first point on the way would be taken for two.
int32_t check_ring(std::span<const GX_SYSTEM_POINT> ring) {
  if (!(ring.front() == ring.back())) return TQ_NOT_CLOSED;
  // The points between the ends. A ring of one or two points has none, so it is looked at whole
  // and `others` is never empty. If they all share one place the ring encloses nothing, and that
  // is told before any crossing.
  const auto others = ring.size() > 2 ? ring.subspan(1, ring.size() - 2) : ring;
  const auto is = [](const GX_SYSTEM_POINT& place) {
    return [&](const GX_SYSTEM_POINT& point) { return point == place; };
  };
  if (std::ranges::all_of(others, is(others[0]))) return TQ_SHELL_WITHOUT_AREA;
  return std::ranges::any_of(others, is(ring[0])) ? refuse_at(TQ_SELF_INTERSECTING, ring[0]) : 0;
}

}  // namespace

// Points left over after the last closed ring of a part become a ring of their own. So p, a, b,
// which never closes, isn't lost but fails in check_ring() with TQ_NOT_CLOSED.
void find_rings(Points* points) {
  points->rings.clear();
  const GX_SHAPE shape = borrow(*points, GX_AREA);
  for_each_part(shape, [&](Range part) {
    int32_t end = part.first;
    for_each_ring(shape, part, [&](Range ring) {
      points->rings.push_back(ring.first);
      end = ring.end();
    });
    if (end < part.end()) points->rings.push_back(end);
  });
}

// The order matters. Ring starts must be known first, because the later steps walk by them. Steps
// are moved away from the ring's start before repetitions are dropped, since a step's two points
// share a place and one would go. Starts that the caller has already set are kept, and the first
// faulty ring decides the code.
int32_t settle_rings(Points* points) {
  if (points->rings.empty()) find_rings(points);
  begin_beside_steps(points);
  drop_repetitions(points);
  int32_t code = 0;
  for_each_known_ring(*points, [&](Range ring, bool) {
    if (code == 0) code = check_ring(std::span(points->xy).subspan(ring.first, ring.count));
  });
  return code;
}

}  // namespace kob::shape
