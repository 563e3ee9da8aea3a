#include "base/geometry/heights.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/geometry/box_tree.h"

namespace kob::shape {
namespace {

constexpr int32_t kNone = -1;
constexpr int64_t kNoHeight = INT64_MIN;

// What GEOS rounds lies up to 0.71 units beside its edge, and some of it is rounded twice. This is
// a square, as all distances here.
constexpr double kReach = 1.5 * 1.5;

double square_of(const GX_SYSTEM_POINT& from, const GX_SYSTEM_POINT& to) {
  const auto x = static_cast<double>(to.x - from.x), y = static_cast<double>(to.y - from.y);
  return x * x + y * y;
}

// Where a point lies along an edge, and how far from it.
struct Foot {
  double part, square;
};
Foot foot_on(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b, const GX_SYSTEM_POINT& point) {
  const double length = square_of(a, b);
  if (length == 0) return {0, square_of(a, point)};
  const auto dx = static_cast<double>(b.x - a.x), dy = static_cast<double>(b.y - a.y),
             px = static_cast<double>(point.x - a.x), py = static_cast<double>(point.y - a.y);
  const double part = std::clamp((px * dx + py * dy) / length, 0.0, 1.0);
  const double x = px - part * dx, y = py - part * dy;
  return {part, x * x + y * y};
}

int64_t between(int64_t a, int64_t b, double part) {
  return a + std::llrint(part * static_cast<double>(b - a));
}

}  // namespace

// The source whose heights an edge of a result has, and its edge there.
struct Heights::Under {
  const Source* source = nullptr;
  int32_t edge = kNone;
};

// Points of a source above each other, in the order in which a result comes to them.
struct Heights::Shaft {
  const Source* source = nullptr;
  int32_t first = 0, last = 0;
  int32_t lowest_index() const { return std::min(first, last); }
};

// The edges of a shape by their numbers, in its order. A point is an edge without length.
class Heights::Source {
 public:
  Source(int number, const GX_SHAPE& shape)
      : number_(number),
        shape_(shape),
        length_(base_type(shape) == GX_POINT_SHAPE ? 0 : 1),
        edges_(edges_of(shape)),
        tree_((edges_.size() + kTogether - 1) / kTogether, [this](size_t i) { return box_of(i); }) {
  }

  // The edge to which both points are nearest, the first of several on which they lie. It must be
  // less than `square` away, which becomes its distance.
  int32_t find(const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b, double* square) const {
    int32_t found = kNone;
    if (tree_.num_levels()) look({tree_.num_levels() - 1, 0}, a, b, square, &found);
    return found;
  }

  // The edge under each one of a line, or under a point. Where lines cross, a short one lies on
  // both: so this begins with the longest, and stays on the same line from there while it can.
  std::vector<int32_t> follow(std::span<const GX_SYSTEM_POINT> line) const {
    if (line.size() == 1) return {find_beside(kNone, line[0], line[0])};
    std::vector<int32_t> under(line.size() - 1, kNone);
    size_t longest = 0;
    for (size_t i = 1; i < under.size(); ++i) {
      if (square_of(line[i], line[i + 1]) > square_of(line[longest], line[longest + 1]))
        longest = i;
    }
    const auto go_on = [&](size_t i, int32_t from) {
      under[i] = find_beside(from, line[i], line[i + 1]);
    };
    go_on(longest, kNone);
    for (size_t i = longest + 1; i < under.size(); ++i) go_on(i, under[i - 1]);
    for (size_t i = longest; i > 0; --i) go_on(i - 1, under[i]);
    return under;
  }

  int64_t z_on(int32_t edge, const GX_SYSTEM_POINT& point) const {
    if (edge == kNone || !shape_.z) return kNoHeight;
    const int32_t a = edges_[edge], b = a + length_;
    return between(shape_.z[a], shape_.z[b], foot(edge, point).part);
  }
  int64_t m_on(int32_t edge, const GX_SYSTEM_POINT& point) const {
    if (edge == kNone || !shape_.m) return TQ_NO_MEASURE;
    const int64_t a = shape_.m[edges_[edge]], b = shape_.m[edges_[edge] + length_];
    const double part = foot(edge, point).part;
    if (part == 0) return a;
    if (part == 1) return b;
    return a == TQ_NO_MEASURE || b == TQ_NO_MEASURE ? int64_t{TQ_NO_MEASURE} : between(a, b, part);
  }

  // Of a corner that lies at the point.
  int64_t m_of_corner(const GX_SYSTEM_POINT& point) const {
    double square = kReach;
    const int32_t edge = find(point, point, &square);
    const double part = edge == kNone ? 0.5 : foot(edge, point).part;
    return part == 0 || part == 1 ? m_on(edge, point) : int64_t{TQ_NO_MEASURE};
  }

  bool has_z() const { return shape_.z; }
  bool has_m() const { return shape_.m; }
  int number() const { return number_; }
  const GX_SHAPE& shape() const { return shape_; }

  // The shaft that begins where this edge comes to the place. It has one point where there is none.
  Shaft shaft_behind(int32_t edge, const GX_SYSTEM_POINT& place) const {
    const int32_t a = edges_[edge], step = shape_.points[a + length_] == place ? 1 : -1;
    Shaft shaft{this, step > 0 ? a + length_ : a};
    shaft.last = shaft.first;
    if (!(shape_.points[shaft.first] == place)) return shaft;
    for (int32_t next = edge + step; runs_on(edge, next) && has_no_length(next); next += step)
      shaft.last += step;
    return shaft;
  }
  std::vector<Shaft> shafts() const {
    std::vector<Shaft> found;
    for (int32_t edge = 0; shape_.z && edge < std::ssize(edges_); ++edge) {
      if (!has_no_length(edge)) continue;
      const int32_t first = edge;
      while (runs_on(edge, edge + 1) && has_no_length(edge + 1)) ++edge;
      const Range points{edges_[first], edge + 2 - first};
      if (!is_one_place(shape_, points)) found.push_back({this, points.first, points.end() - 1});
    }
    return found;
  }

 private:
  static constexpr size_t kTogether = 8;  // edges in one box: the tree takes more room than they

  struct Node {
    size_t level, i;
  };

  static std::vector<int32_t> edges_of(const GX_SHAPE& shape) {
    std::vector<int32_t> edges;
    edges.reserve(static_cast<size_t>(std::max(shape.num_points, 0)));
    const auto add = [&](Range line) {
      const int32_t end = base_type(shape) == GX_POINT_SHAPE ? line.end() : line.end() - 1;
      for (int32_t i = line.first; i < end; ++i) edges.push_back(i);
    };
    for_each_part(shape, [&](Range part) {
      if (base_type(shape) != GX_AREA) return add(part);
      int32_t end = part.first;
      for_each_ring(shape, part, [&](Range ring) {
        add(ring);
        end = ring.end();
      });
      if (end < part.end()) add({end, part.end() - end});  // not closed: it is to be repaired
    });
    return edges;
  }

  bool has_no_length(int32_t edge) const {
    const GX_SYSTEM_POINT* a = shape_.points + edges_[edge];
    return length_ > 0 && a[0] == a[1];
  }
  // Are both edges of one line?
  bool runs_on(int32_t edge, int32_t other) const {
    return other >= 0 && other < std::ssize(edges_) && edges_[other] - edges_[edge] == other - edge;
  }

  size_t end_of(size_t group) const { return std::min(edges_.size(), (group + 1) * kTogether); }
  GX_SYSTEM_ENVELOPE box_of(size_t group) const {
    const auto box = [&](size_t edge) {
      const GX_SYSTEM_POINT* a = shape_.points + edges_[edge];
      return shape::box_of(a[0], a[length_]);
    };
    GX_SYSTEM_ENVELOPE whole = box(group * kTogether);
    for (size_t i = group * kTogether + 1; i < end_of(group); ++i) {
      whole = shape::box_of(whole, box(i));
    }
    return whole;
  }

  Foot foot(int32_t edge, const GX_SYSTEM_POINT& point) const {
    const GX_SYSTEM_POINT* a = shape_.points + edges_[edge];
    return foot_on(a[0], a[length_], point);
  }

  void compare(int32_t edge, const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b, double* square,
               int32_t* found) const {
    const double farther = std::max(foot(edge, a).square, foot(edge, b).square);
    if (farther >= *square) return;
    *square = farther;
    *found = edge;
  }

  // The nearer half comes first, so that most others need no look.
  void look(Node node, const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b, double* square,
            int32_t* found) const {
    if (node.level == 0) {
      for (size_t i = node.i * kTogether; i < end_of(node.i); ++i) {
        compare(static_cast<int32_t>(i), a, b, square, found);
      }
      return;
    }
    const auto distance = [&](const Node& half) {
      if (half.i >= tree_.size(half.level)) return HUGE_VAL;
      const GX_SYSTEM_ENVELOPE& box = tree_.box(half.level, half.i);
      const auto to_box = [&](const GX_SYSTEM_POINT& p) {
        return square_of(
            p, {std::clamp(p.x, box.minx, box.maxx), std::clamp(p.y, box.miny, box.maxy)});
      };
      return std::max(to_box(a), to_box(b));
    };
    Node near{node.level - 1, 2 * node.i}, far{node.level - 1, 2 * node.i + 1};
    double near_square = distance(near), far_square = distance(far);
    if (far_square < near_square) {
      std::swap(near, far);
      std::swap(near_square, far_square);
    }
    if (near_square < *square) look(near, a, b, square, found);
    if (far_square < *square) look(far, a, b, square, found);
  }

  // The next one that leads anywhere in the plan.
  int32_t beside(int32_t edge, int32_t step) const {
    do {
      edge += step;
    } while (edge >= 0 && edge < std::ssize(edges_) && has_no_length(edge));
    return edge;
  }

  // Where a line runs along itself, this edge or one beside it goes on with the same measures.
  int32_t find_beside(int32_t edge, const GX_SYSTEM_POINT& a, const GX_SYSTEM_POINT& b) const {
    double square = kReach;
    int32_t found = kNone;
    if (edge != kNone) {
      for (const int32_t i : {edge, beside(edge, 1), beside(edge, -1)}) {
        if (i >= 0 && i < std::ssize(edges_)) compare(i, a, b, &square, &found);
      }
    }
    return found == kNone ? find(a, b, &square) : found;
  }

  const int number_;
  const GX_SHAPE& shape_;
  int32_t length_;              // in points
  std::vector<int32_t> edges_;  // the first point of each
  BoxTree tree_;                // its things are some edges each
};

Heights::Heights(std::initializer_list<const GX_SHAPE*> sources) {
  int number = -1;
  for (const GX_SHAPE* source : sources) {
    ++number;
    if (!source->points || (!source->z && !source->m)) continue;
    sources_.emplace_back(number, *source);
    has_z_ |= source->z != nullptr;
    has_m_ |= source->m != nullptr;
    has_shafts_ |= !sources_.back().shafts().empty();
  }
}
Heights::~Heights() = default;

// Puts shafts back into a result.
class Heights::Return {
 public:
  Return(const std::vector<Under>& under, const Keeps& keeps, Points* points)
      : under_(under), keeps_(keeps), points_(*points), view_(borrow(points_, GX_LINE)) {}

  void add_line(Range line) {
    if (made_.size()) made_.add_separator(true, points_.has_m());
    for (int32_t i = line.first; i < line.end(); ++i) {
      const Shaft shaft = find(i > line.first ? &under_[i - 1] : nullptr,
                               i + 1 < line.end() ? &under_[i] : nullptr, points_.xy[i]);
      if (!shaft.source || !used_.emplace(shaft.source, shaft.lowest_index()).second)
        made_.add(view_, {i, 1});
      else
        add(shaft, i);
    }
  }

  // A ring begins where it has no shaft: nothing else tells there where it ends.
  void add_ring(Range ring) {
    if (ring.first > 0 && is_separator(points_.xy[ring.first - 1]))
      made_.add_separator(true, points_.has_m());
    made_.begin_ring();
    const int32_t count = ring.count - 1;
    std::vector<Shaft> shafts;
    for (int32_t i = 0; i < count; ++i)
      shafts.push_back(find(&under_[ring.first + (i > 0 ? i : count) - 1], &under_[ring.first + i],
                            points_.xy[ring.first + i]));
    const auto plain = std::ranges::find(shafts, nullptr, &Shaft::source);
    const auto start = plain == shafts.end() ? 0 : static_cast<int32_t>(plain - shafts.begin());
    for (int32_t i = start; i < start + count; ++i) {
      const int32_t at = i % count;
      if (shafts[at].source && at != start)
        add(shafts[at], ring.first + at);
      else
        made_.add(view_, {ring.first + at, 1});
    }
    made_.add(view_, {start > 0 ? ring.first + start : ring.end() - 1, 1});
  }

  // Those that nothing in the result comes to.
  void add_rest(const std::vector<Source>& sources) {
    for (const Source& source : sources) {
      if (base_type(source.shape()) == GX_AREA) continue;
      for (const Shaft& shaft : source.shafts()) {
        if (!keeps(shaft) || used_.contains({&source, shaft.lowest_index()})) continue;
        if (made_.size()) made_.add_separator(true, points_.has_m());
        add(shaft, kNone);
      }
    }
  }

  Points take() { return std::move(made_); }

 private:
  bool keeps(const Shaft& shaft) const {
    return keeps_ && keeps_(shaft.source->number(), shaft.source->shape().points[shaft.first]);
  }

  // The one between two edges of the result, or at an end of it.
  Shaft find(const Under* before, const Under* behind, const GX_SYSTEM_POINT& place) const {
    for (const Under* from : {before, behind}) {
      if (!from || !from->source) continue;
      Shaft shaft = from->source->shaft_behind(from->edge, place);
      if (shaft.first == shaft.last) continue;
      // Where the result goes on at another height this is a dead end.
      const Under* to = from == before ? behind : before;
      const int64_t end = shaft.source->shape().z[shaft.last];
      const bool fits = to ? to->source && to->source->z_on(to->edge, place) == end : keeps(shaft);
      if (!fits) continue;
      if (from == behind) std::swap(shaft.first, shaft.last);
      return shaft;
    }
    return {};
  }

  // `at` is the point of the result whose measure they have when the source has none.
  void add(const Shaft& shaft, int32_t at) {
    const GX_SHAPE& shape = shaft.source->shape();
    for (int32_t i = shaft.first, step = shaft.first < shaft.last ? 1 : -1;; i += step) {
      made_.xy.push_back(shape.points[i]);
      made_.z.push_back(shape.z[i]);
      if (points_.has_m())
        made_.m.push_back(shape.m ? shape.m[i] : at == kNone ? TQ_NO_MEASURE : points_.m[at]);
      if (i == shaft.last) return;
    }
  }

  const std::vector<Under>& under_;
  const Keeps& keeps_;
  Points& points_;
  const GX_SHAPE view_;
  Points made_;
  std::set<std::pair<const Source*, int32_t>> used_;
};

void Heights::fill(Points* points, const Keeps& keeps) const {
  const bool is_area = !points->rings.empty();
  std::vector<Range> lines;
  if (is_area) {
    for_each_known_ring(*points, [&](Range ring, bool) { lines.push_back(ring); });
  } else {
    lines = parts_of(borrow(*points, GX_LINE));
  }
  std::vector<Under> under(has_shafts_ ? points->size() : 0);
  fill(lines, is_area, points, &under);
  if (!has_shafts_) return;
  Return shafts(under, keeps, points);
  for (const Range& line : lines) is_area ? shafts.add_ring(line) : shafts.add_line(line);
  shafts.add_rest(sources_);
  *points = shafts.take();
}

void Heights::fill_corners(Points* points) const {
  std::vector<Range> corners;
  for (int32_t i = 0; i < std::ssize(points->xy); ++i) {
    if (!is_separator(points->xy[i])) corners.push_back({i, 1});
  }
  std::vector<Under> ignored;
  fill(corners, false, points, &ignored);
}

void Heights::fill(const std::vector<Range>& lines, bool are_rings, Points* points,
                   std::vector<Under>* under_result) const {
  if (has_z_) points->z.assign(points->size(), kNoHeight);
  if (has_m_) points->m.assign(points->size(), TQ_NO_MEASURE);
  // The first source with measures that runs at a point. Where these have a gap the point has one,
  // too: a road that follows a border doesn't go on with the measures of the border.
  std::vector<const Source*> measured_by(points->m.size());
  for (const Source& source : sources_) {
    const auto take = [&](int32_t i, int32_t edge) {
      if (edge == kNone) return;
      const GX_SYSTEM_POINT& point = points->xy[i];
      if (has_z_ && points->z[i] == kNoHeight) points->z[i] = source.z_on(edge, point);
      if (!source.has_m()) return;
      if (!measured_by[i]) measured_by[i] = &source;
      if (measured_by[i] == &source && points->m[i] == TQ_NO_MEASURE) {
        points->m[i] = source.m_on(edge, point);
      }
    };
    for (const Range& line : lines) {
      const auto under = source.follow(std::span(points->xy).subspan(line.first, line.count));
      for (int32_t i = 0; has_shafts_ && source.has_z() && i + 1 < line.count; ++i) {
        Under& found = (*under_result)[line.first + i];
        if (!found.source && under[i] != kNone) found = {&source, under[i]};
      }
      // A closed line ends with the last measure, and begins with the first.
      take(line.first, under.front());
      for (int32_t i = 1; i < line.count; ++i) take(line.first + i, under[i - 1]);
      for (int32_t i = 1; i + 1 < line.count; ++i) take(line.first + i, under[i]);
      if (!are_rings) continue;
      take(line.first, under.back());
      take(line.end() - 1, under.front());
    }
  }
  // New lines that only touch a corner come to its place, not to its edges.
  for (const Source& source : sources_)
    for (size_t i = 0; source.has_m() && i < points->m.size(); ++i)
      if (!measured_by[i] && points->m[i] == TQ_NO_MEASURE && !is_separator(points->xy[i]))
        points->m[i] = source.m_of_corner(points->xy[i]);
  for (size_t i = 0; i < points->z.size(); ++i) {
    if (points->z[i] == kNoHeight) points->z[i] = nearest_z(points->xy[i]);
  }
}

int64_t Heights::nearest_z(const GX_SYSTEM_POINT& point) const {
  int64_t z = 0;
  if (is_separator(point)) return z;
  double square = HUGE_VAL;
  for (const Source& source : sources_) {
    if (!source.has_z()) continue;
    const int32_t edge = source.find(point, point, &square);
    if (edge != kNone) z = source.z_on(edge, point);
  }
  return z;
}

}  // namespace kob::shape
