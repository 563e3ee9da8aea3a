#include "base/geometry/frame.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "base/geometry/geometry.h"
#include "base/geometry/result.h"
#include "base/geometry/seam.h"

namespace kob::shape {
namespace {

struct Turns {
  int64_t first, last;
};

// After how many turns does something from `minx` to `maxx` meet what lies from `left` to `right`?
// When it never does, it comes as near as it can.
Turns turns_to(int64_t left, int64_t right, int64_t minx, int64_t maxx, int64_t length) {
  const auto turns = [&](int64_t way) {
    return static_cast<double>(way) / static_cast<double>(length);
  };
  const auto first = static_cast<int64_t>(std::ceil(turns(left - maxx))),
             last = static_cast<int64_t>(std::floor(turns(right - minx))),
             nearest = static_cast<int64_t>(std::round(turns(left + right - minx - maxx) / 2));
  if (first > last) return {nearest, nearest};
  return {first, last};
}

void move(int64_t way, GX_SHAPE* shape) {
  if (way == 0) return;
  for (int32_t i = 0; i < shape->num_points; ++i)
    if (!is_separator(shape->points[i])) shape->points[i].x += way;
  TqsNvelop(shape);
}

// Parts a shape's lines into what runs along a meridian and all else.
void split_along(int64_t x, const GX_SHAPE& lines, Points* along, Points* others) {
  const auto runs_along = [&](int32_t edge) {
    const GX_SYSTEM_POINT &a = lines.points[edge], &b = lines.points[edge + 1];
    return a.x == x && b.x == x && a.y != b.y;
  };
  for_each_part(lines, [&](Range part) {
    int32_t first = part.first;
    for (int32_t i = first; i + 1 < part.end(); ++i) {
      if (i + 2 < part.end() && runs_along(i) == runs_along(i + 1)) continue;
      Points* const taken = runs_along(i) ? along : others;
      if (taken->size()) taken->add_separator(lines.z, lines.m);
      taken->add(lines, {first, i + 2 - first});
      first = i + 1;
    }
  });
}

// Lines that run along the seam on both sides are one there, with its own ends. All others need
// nothing but to stand side by side: a union would split them wherever they cross, and one of 60
// points that goes around the earth may cross its own turns a hundred thousand times.
int32_t join_lines(const GX_SHAPE& first, const GX_SHAPE& next, Points* both) {
  const int64_t seam = next.envelope.minx;
  Points along[2], others;
  split_along(seam, first, &along[0], &others);
  split_along(seam, next, &along[1], &others);
  if (!along[0].size() || !along[1].size()) return 0;
  MadeShape west, east;
  if (int32_t code = make(first, GX_LINE, along[0], &west)) return code;
  if (int32_t code = make(next, GX_LINE, along[1], &east)) return code;
  if (int32_t code = TqShapeUnion(west.get(), east.get(), west.get()))
    return code == TQ_OUT_OF_MEMORY ? code : 0;  // others are compared as they are
  if (others.size()) others.add_separator(first.z, first.m);
  others.add(*west, {0, west->num_points});
  *both = std::move(others);
  return 0;
}

// Makes one shape of two. Nearly always the second one begins where the first one ends, or further
// east.
int32_t join(const GX_SHAPE& next, MadeShape* joined) {
  const GX_SHAPE& first = **joined;
  const int32_t type = base_type(next);
  Points both;
  both.xy.reserve(static_cast<size_t>(first.num_points) + next.num_points + 1);
  both.add(first, {0, first.num_points});
  both.add_separator(first.z, first.m);
  both.add(next, {0, next.num_points});
  if (type == GX_LINE || type == GX_SIMPLE_LINE) {
    if (int32_t code = join_lines(first, next, &both)) return code;
  } else if (type == GX_AREA) {
    const int64_t seam = next.envelope.minx;
    const bool lies_beside = first.envelope.maxx <= seam;
    bool ignored = false;
    // An area of other programs that breaks a rule is compared in its parts. Its turns may cross
    // each other anywhere, so that a union could take minutes.
    const int32_t fault = lies_beside ? 0 : check_geometry(next, &ignored);
    if (fault == TQ_OUT_OF_MEMORY) return fault;
    if (!fault && (!lies_beside || join_at(seam, &both))) {
      const int32_t code = TqShapeUnion(joined->get(), &next, joined->get());
      if (!code || code == TQ_OUT_OF_MEMORY) return code;
    }
  }
  return make(next, type, both, joined);
}

bool is_between(const GX_SYSTEM_ENVELOPE& a, const GX_SYSTEM_ENVELOPE& b) {
  return a.miny >= b.miny && a.maxy <= b.maxy;
}

}  // namespace

GX_ENVELOPE frame_of(const GX_ENVELOPE& extent, const Turn& turn, bool has_open_poles) {
  constexpr double kNear = 1e-9;  // an end that was rounded is none within
  GX_ENVELOPE frame{-HUGE_VAL, -HUGE_VAL, HUGE_VAL, HUGE_VAL};
  if (turn.length == 0 || !is_on_earth(extent, turn)) return frame;
  const double length = std::abs(turn.length), pole = turn.pole - kNear * length;
  frame.minx = extent.maxx - (1 - kNear) * length;
  frame.maxx = extent.minx + (1 - kNear) * length;
  if (!has_open_poles || turn.pole == 0) return frame;
  if (extent.miny <= -pole) frame.miny = -pole;
  if (extent.maxy >= pole) frame.maxy = pole;
  return frame;
}

bool Frame::has_turns(const GX_SHAPE& shape) const {
  GX_ENVELOPE e{};
  return length_ != 0 && !TqShapeIsNil(&shape) && !TqShapeGetExtent(&shape, 0, &e) &&
         is_on_earth(e, turn_);
}

bool Frame::is_around(const GX_SHAPE& shape) const {
  GX_ENVELOPE e{};
  return !TqShapeGetExtent(&shape, 0, &e) && goes_around(e, turn_);
}

int32_t Frame::set(const GX_SHAPE& shape, const GX_COORDREF& roomy, const Turn& turn) {
  for (Reached* made : {&shape_, &other_}) {
    GX_SHAPE* empty = nullptr;
    if (int32_t code = TqShapeCreate(&roomy, &empty)) return code;
    made->reset(empty);
  }
  if (int32_t code = TqShapeChangeCoordRef(&shape, &roomy, nullptr, shape_.get())) return code;
  TqsNvelop(shape_.get());
  const Axis x = x_axis(roomy), y = y_axis(roomy);
  const double reach = std::abs(turn.length) / 2;
  turn_ = turn;
  // From end to end, as those are rounded.
  end_ = std::llrint(x.scaled(turn.middle + reach));
  length_ = end_ - std::llrint(x.scaled(turn.middle - reach));
  near_ = length_ / 1'000'000'000 + 1;
  south_ = std::llrint(y.scaled(-turn.pole));
  north_ = std::llrint(y.scaled(turn.pole));
  if (!has_turns(*shape_)) length_ = 0;
  is_around_ = false;
  return length_ != 0 && is_around(*shape_) ? go_around(shape) : 0;
}

// Takes a line as it was given once more. Led by two ways to the same place it would lie there
// twice, and have no ends.
int32_t Frame::begin_anew(const GX_SHAPE& given, GX_SHAPE* line) const {
  if (base_type(given) == GX_AREA) return 0;
  if (int32_t code = TqShapeChangeCoordRef(&given, shape_->coordref, nullptr, line)) return code;
  return TqsNvelop(line);
}

// Joins what comes in parts at both ends of the plane. What still has all longitudes then is left
// without sides, as far as others come.
int32_t Frame::go_around(const GX_SHAPE& given) {
  constexpr int64_t kFar = 2;
  if (is_rectangle(*shape_)) {
    is_around_ = true;
    const int64_t west = shape_->envelope.minx;
    for (GX_SYSTEM_POINT& corner : std::span(shape_->points, 5))
      corner.x = corner.x == west ? end_ - (kFar + 1) * length_ : end_ + kFar * length_;
    return TqsNvelop(shape_.get());
  }
  if (int32_t code = lead(end_, end_, shape_.get())) return code;
  is_around_ = is_around(*shape_);
  if (!is_around_) return 0;
  if (int32_t code = begin_anew(given, shape_.get())) return code;
  return lead(end_ - kFar * length_, end_ + kFar * length_, shape_.get());
}

// Moves each part by the turns at which it meets what lies from `left` to `right`.
int32_t Frame::lead(int64_t left, int64_t right, GX_SHAPE* shape) const {
  const GX_SYSTEM_ENVELOPE box = shape->envelope;
  const int64_t width = box.maxx - box.minx;
  const Turns all = turns_to(left, right, box.minx, box.maxx, length_);
  if (all.first == all.last && width < length_ - near_) {  // parts of others may meet each other
    move(all.first * length_, shape);
    return 0;
  }
  // What was cut meets again, however the ends were rounded.
  const int64_t way = std::abs(width - length_) <= near_ ? width : length_;
  return guarded([&] {
    GX_SHAPE whole = *shape;
    if (base_type(whole) == GX_AREA) whole.z = whole.m = nullptr;  // joined areas have none
    std::map<int64_t, Points> moved;
    for_each_part(whole, [&](Range part) {
      const auto [west, east] =
          std::ranges::minmax(std::span(whole.points + part.first, static_cast<size_t>(part.count)),
                              {}, &GX_SYSTEM_POINT::x);
      const Turns turns = turns_to(left, right, west.x, east.x, length_);
      for (int64_t i = turns.first; i <= turns.last; ++i) {
        if (moved[i].size()) moved[i].add_separator(whole.z, whole.m);
        moved[i].add(whole, part);
      }
    });
    MadeShape joined, next;
    for (const auto& [turns, points] : moved) {
      if (int32_t code = make(*shape, base_type(*shape), points, &next)) return code;
      move(turns * way, next.get());
      if (!joined) {
        joined = std::move(next);
      } else if (int32_t code = join(*next, &joined)) {
        return code;
      }
    }
    TqsShapeExchange(joined.get(), shape);
    return TqsNvelop(shape);
  });
}

int32_t Frame::take(const GX_SHAPE& other, bool has_open_poles) {
  if (int32_t code = TqShapeChangeCoordRef(&other, shape_->coordref, nullptr, other_.get()))
    return code;
  TqsNvelop(other_.get());
  if (!has_turns(*other_)) return 0;
  const GX_SYSTEM_ENVELOPE& frame = shape_->envelope;
  const int32_t code = is_around_ ? take_around(other) : lead(frame.minx, frame.maxx, other_.get());
  if (!code && has_open_poles) take_from_poles();
  return code;
}

// Where neither has sides, one of more latitudes reaches farther to both sides, too. Others end
// together.
int32_t Frame::take_around(const GX_SHAPE& given) {
  const GX_SYSTEM_ENVELOPE& frame = shape_->envelope;
  if (int32_t code = lead(end_, end_, other_.get())) return code;
  if (!is_around(*other_)) return 0;
  const bool is_within = is_between(other_->envelope, frame),
             holds = is_between(frame, other_->envelope);
  if (is_within && !holds) return 0;
  if (int32_t code = begin_anew(given, other_.get())) return code;
  if (int32_t code = lead(frame.minx, frame.maxx, other_.get())) return code;
  if (!is_within) return 0;
  GX_ENVELOPE window{}, all{};
  if (int32_t code = TqShapeGetExtent(shape_.get(), 0, &window)) return code;
  if (int32_t code = TqShapeGetExtent(other_.get(), 0, &all)) return code;
  window.miny = all.miny;
  window.maxy = all.maxy;
  return TqShapeClip(other_.get(), &window, other_.get());
}

// Puts what lies at a pole just within the window. A shape that holds the window needs to stay, and
// so does what somebody keeps beyond the poles.
void Frame::take_from_poles() {
  const GX_SYSTEM_ENVELOPE window = shape_->envelope, box = other_->envelope;
  const bool holds = base_type(*other_) == GX_AREA && is_between(window, box) &&
                     box.minx <= window.minx && box.maxx >= window.maxx,
             is_south = window.miny <= south_ + near_ && box.miny >= south_ - near_,
             is_north = window.maxy >= north_ - near_ && box.maxy <= north_ + near_;
  if (turn_.pole == 0 || holds) return;
  for (int32_t i = 0; i < other_->num_points; ++i) {
    GX_SYSTEM_POINT& point = other_->points[i];
    if (is_separator(point)) continue;
    if (is_south) point.y = std::max(point.y, window.miny + 1);
    if (is_north) point.y = std::min(point.y, window.maxy - 1);
  }
  TqsNvelop(other_.get());
}

}  // namespace kob::shape
