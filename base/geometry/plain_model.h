// How two drawings lie to each other, found the slow and plain way: by looking at one place in each
// piece into which all their lines cut each other. Doubles do, since different places on a small
// grid lie far apart.
#ifndef KOB_BASE_GEOMETRY_PLAIN_MODEL_H_
#define KOB_BASE_GEOMETRY_PLAIN_MODEL_H_

#include <algorithm>
#include <cmath>
#include <functional>
#include <string>
#include <vector>

#include "kob/shape.h"

namespace kob::shape::plain {

constexpr double kNear = 1e-7;

using Line = std::vector<GX_POINT>;
struct Segment {
  GX_POINT a, b;
};

struct Drawing {
  int dimension = 0;
  std::vector<Line> lines;  // of an area its rings, of points one each

  std::vector<Segment> segments() const {
    std::vector<Segment> all;
    for (const Line& line : lines)
      for (size_t i = 1; i < line.size(); ++i) all.push_back({line[i - 1], line[i]});
    return all;
  }
};

inline bool same(const GX_POINT& p, const GX_POINT& q) {
  return std::hypot(p.x - q.x, p.y - q.y) < kNear;
}
inline bool is_on(const GX_POINT& p, const Segment& s) {
  const double length = std::hypot(s.b.x - s.a.x, s.b.y - s.a.y);
  return std::hypot(p.x - s.a.x, p.y - s.a.y) + std::hypot(p.x - s.b.x, p.y - s.b.y) <
         length + kNear * kNear;
}
// How often the ring runs around the point, counter-clockwise.
inline int winding(const Line& ring, const GX_POINT& p) {
  int count = 0;
  for (size_t i = 1; i < ring.size(); ++i) {
    const GX_POINT &a = ring[i - 1], &b = ring[i];
    if ((a.y > p.y) == (b.y > p.y)) continue;
    if (a.x + (p.y - a.y) / (b.y - a.y) * (b.x - a.x) > p.x) count += b.y > a.y ? 1 : -1;
  }
  return count;
}

// 0 within, 1 on the boundary, 2 outside.
inline int place_of(const GX_POINT& p, const Drawing& d) {
  if (d.dimension == 0) {
    return std::ranges::any_of(d.lines, [&](const Line& l) { return same(l[0], p); }) ? 0 : 2;
  }
  const std::vector<Segment> segments = d.segments();
  const bool is_met = std::ranges::any_of(segments, [&](const Segment& s) { return is_on(p, s); });
  if (d.dimension == 2) {
    if (is_met) return 1;
    int crossed = 0;
    for (const Line& ring : d.lines) crossed += winding(ring, p);
    int parity = 0;
    for (const Line& ring : d.lines) parity += winding(ring, p) != 0;
    return parity % 2 ? 0 : 2;
  }
  int ends = 0;
  for (const Line& l : d.lines) ends += same(l.front(), p) + same(l.back(), p);
  return ends % 2 ? 1 : is_met ? 0 : 2;
}

// Where lines meet and end.
inline std::vector<GX_POINT> nodes_of(const std::vector<Segment>& segments) {
  std::vector<GX_POINT> nodes;
  for (const Segment& s : segments) nodes.insert(nodes.end(), {s.a, s.b});
  for (const Segment& s : segments) {
    for (const Segment& t : segments) {
      const double sx = s.b.x - s.a.x, sy = s.b.y - s.a.y, tx = t.b.x - t.a.x, ty = t.b.y - t.a.y;
      const double turn = sx * ty - sy * tx;
      if (turn == 0) continue;
      const double along = ((t.a.x - s.a.x) * ty - (t.a.y - s.a.y) * tx) / turn;
      const GX_POINT place{s.a.x + along * sx, s.a.y + along * sy};
      if (is_on(place, s) && is_on(place, t)) nodes.push_back(place);
    }
  }
  return nodes;
}

// Calls f(from, to) for each piece of a line between two nodes.
inline void for_each_piece(const std::vector<Segment>& segments, const std::vector<GX_POINT>& nodes,
                           const std::function<void(const GX_POINT&, const GX_POINT&)>& f) {
  for (const Segment& s : segments) {
    std::vector<GX_POINT> on;
    std::ranges::copy_if(nodes, std::back_inserter(on), [&](auto& p) { return is_on(p, s); });
    std::ranges::sort(on, {}, [&](const GX_POINT& p) {
      return (p.x - s.a.x) * (s.b.x - s.a.x) + (p.y - s.a.y) * (s.b.y - s.a.y);
    });
    for (size_t i = 1; i < on.size(); ++i)
      if (!same(on[i - 1], on[i])) f(on[i - 1], on[i]);
  }
}

// Calls f(place, area) for pieces of the plane that are upright trapezes between lines.
inline void for_each_field(const std::vector<Segment>& segments, const std::vector<GX_POINT>& nodes,
                           const std::function<void(const GX_POINT&, double)>& f) {
  std::vector<double> xs;
  for (const GX_POINT& p : nodes) xs.push_back(p.x);
  std::ranges::sort(xs);
  for (size_t i = 1; i < xs.size(); ++i) {
    const double width = xs[i] - xs[i - 1], x = (xs[i] + xs[i - 1]) / 2;
    if (width < kNear) continue;
    std::vector<double> ys;
    for (const Segment& s : segments) {
      if ((s.a.x < x) == (s.b.x < x)) continue;
      ys.push_back(s.a.y + (x - s.a.x) / (s.b.x - s.a.x) * (s.b.y - s.a.y));
    }
    std::ranges::sort(ys);
    for (size_t j = 1; j < ys.size(); ++j) {
      if (ys[j] - ys[j - 1] < kNear) continue;
      f({x, (ys[j] + ys[j - 1]) / 2}, width * (ys[j] - ys[j - 1]));
    }
  }
}

inline std::vector<Segment> both(const Drawing& a, const Drawing& b) {
  std::vector<Segment> all = a.segments();
  const std::vector<Segment> others = b.segments();
  all.insert(all.end(), others.begin(), others.end());
  return all;
}

// The intersection matrix, row by row.
inline std::string matrix(const Drawing& a, const Drawing& b) {
  std::string cells = "FFFFFFFF2";
  const auto note = [&](const GX_POINT& p, char dimension) {
    char& cell = cells[3 * place_of(p, a) + place_of(p, b)];
    cell = cell == 'F' ? dimension : std::max(cell, dimension);
  };
  const std::vector<Segment> segments = both(a, b);
  std::vector<GX_POINT> nodes = nodes_of(segments);
  for (const Drawing* d : {&a, &b})
    for (const Line& line : d->lines) nodes.push_back(line[0]);
  for (const GX_POINT& p : nodes) note(p, '0');
  for_each_piece(segments, nodes, [&](const GX_POINT& p, const GX_POINT& q) {
    note({(p.x + q.x) / 2, (p.y + q.y) / 2}, '1');
  });
  for_each_field(segments, nodes, [&](const GX_POINT& p, double) { note(p, '2'); });
  return cells;
}

}  // namespace kob::shape::plain

#endif  // KOB_BASE_GEOMETRY_PLAIN_MODEL_H_
