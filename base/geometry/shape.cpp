// Shape records: their memory, and what is computed from their points.
#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

#include "base/geometry/geometry.h"
#include "base/geometry/reason.h"

namespace kob::shape {
namespace {

// Creates, copies, grows and frees shape records and works out their extent, area and length. A
// record owns its coordinate reference, its arrays of points, z and m, and its curve description;
// a z or m array that exists says that the shape has such values, so code here releases arrays
// rather than leaving them empty. The tag marks a record as usable, and check_source and
// check_target test it before other work. Results reach a target through set_points or an exchange
// with a finished copy. Derived values are stored in the record, with flags that tell which of
// them are known.
constexpr char kShapeTag[4] = "ShP";

// Grows one of a shape's arrays. What is new in it is zero.
template <class Value>
bool grow(Value** array, int32_t old_count, int32_t count) {
  // When realloc fails the old block is still there and the caller's pointer is unchanged, so a
  // failed growth loses no points.
  auto* grown =
      static_cast<Value*>(std::realloc(*array, sizeof(Value) * static_cast<size_t>(count)));
  if (!grown) return false;
  std::fill(grown + old_count, grown + count, Value{});
  *array = grown;
  return true;
}

template <class Value>
void release(Value** array) {
  std::free(*array);
  *array = nullptr;
}

int32_t copy_parametric(const GX_SHAPE& source, GX_SHAPE* target) {
  if (!source.parametric) {
    release(&target->parametric);
    return 0;
  }
  // A description that the target already has is overwritten in place, so that no second block is
  // needed.
  if (!target->parametric) {
    target->parametric = static_cast<PARAMETRIC_SHAPE*>(std::malloc(sizeof(PARAMETRIC_SHAPE)));
    if (!target->parametric) return TQ_OUT_OF_MEMORY;
  }
  *target->parametric = *source.parametric;
  return 0;
}

// The target must have room for count values already; the functions that call this allocate first.
template <class Value>
void copy_array(const Value* source, int32_t count, Value** target) {
  if (source) {
    std::copy_n(source, count, *target);
  } else {
    release(target);  // a shape has z values only when it has the array
  }
}

// The range of z values or measures, without those of separators and missing measures.
void range_of(const GX_SHAPE& shape, const int64_t* values, bool measures, int64_t* min,
              int64_t* max) {
  *min = *max = 0;
  bool found = false;
  for (int32_t i = 0; values && i < shape.num_points; ++i) {
    // Heights are not compared with the mark for a missing measure, since for them that number has
    // no special meaning. Measures of none, 7 and 3 give the range 3 to 7; with no values left the
    // range is 0 to 0.
    if (is_separator(shape.points[i]) || (measures && values[i] == TQ_NO_MEASURE)) continue;
    *min = found ? std::min(*min, values[i]) : values[i];
    *max = found ? std::max(*max, values[i]) : values[i];
    found = true;
  }
}

}  // namespace

// Measures are not compared: 5 5 0 and 5 5 -80 are two places, but two points that differ in their
// measure alone are one. A range of one point, or of none, counts as one place.
bool is_one_place(const GX_SHAPE& shape, Range line) {
  for (int32_t i = line.first + 1; i < line.end(); ++i) {
    if (!(shape.points[i] == shape.points[line.first])) return false;
    if (shape.z && shape.z[i] != shape.z[line.first]) return false;
  }
  return true;
}

std::vector<Range> parts_of(const GX_SHAPE& shape) {
  std::vector<Range> parts;
  for_each_part(shape, [&](Range part) { parts.push_back(part); });
  return parts;
}

std::vector<Range> rings_of(const GX_SHAPE& shape, Range part) {
  std::vector<Range> rings;
  for_each_ring(shape, part, [&](Range ring) { rings.push_back(ring); });
  return rings;
}

// Sums the triangles from the first point to each following edge. The sign tells the direction: a
// square of 4 by 4 that runs counterclockwise gives 16 + 16 + 0 = 32, clockwise -32. Fewer than
// three points give 0.
double twice_area(std::span<const GX_SYSTEM_POINT> ring) {
  double sum = 0;
  for (size_t i = 1; i + 1 < ring.size(); ++i) {
    // From the first point on: differences are exact where the coordinates themselves are not.
    const auto x1 = static_cast<double>(ring[i].x - ring[0].x);
    const auto y1 = static_cast<double>(ring[i].y - ring[0].y);
    const auto x2 = static_cast<double>(ring[i + 1].x - ring[0].x);
    const auto y2 = static_cast<double>(ring[i + 1].y - ring[0].y);
    sum += x1 * y2 - x2 * y1;
  }
  return sum;
}

// The separator takes a place in z and m as well, so that one index serves for the arrays that are
// there.
void Points::add_separator(bool with_z, bool with_m) {
  xy.push_back(kSeparator);
  if (with_z) z.push_back(0);
  if (with_m) m.push_back(TQ_NO_MEASURE);
}

void Points::add(const GX_SHAPE& source, Range range) {
  xy.insert(xy.end(), source.points + range.first, source.points + range.end());
  if (source.z) z.insert(z.end(), source.z + range.first, source.z + range.end());
  if (source.m) m.insert(m.end(), source.m + range.first, source.m + range.end());
}

void Points::add(const Points& other, Range range) {
  // The ring starts are moved before the points are appended, because they need the old size: with
  // 4 points here and a range from 10 on, a ring that starts at 12 starts at 6 afterwards.
  for (const int32_t ring : other.rings) {
    if (ring < range.first || ring >= range.end()) continue;
    rings.push_back(static_cast<int32_t>(xy.size()) + ring - range.first);
  }
  // The other points must be a different object, as a vector cannot insert a range of its own.
  const auto append = [&](auto& to, const auto& from) {
    to.insert(to.end(), from.begin() + range.first, from.begin() + range.end());
  };
  append(xy, other.xy);
  if (other.has_z()) append(z, other.z);
  if (other.has_m()) append(m, other.m);
}

void Points::add_on_edge(const GX_SHAPE& source, int32_t point, double part) {
  // With part 0 the next point is not read, so this also works for the last point of the source.
  // Otherwise the place lies between point and point + 1.
  const int32_t next = part > 0 ? point + 1 : point;
  const auto between = [part](int64_t a, int64_t b) {
    // The difference is taken in whole numbers and only then scaled: part 0.25 between 100 and 200
    // gives 100 + 25 = 125.
    return a + std::llrint(part * static_cast<double>(b - a));
  };
  const GX_SYSTEM_POINT &a = source.points[point], &b = source.points[next];
  xy.push_back({between(a.x, b.x), between(a.y, b.y)});
  if (source.z) z.push_back(between(source.z[point], source.z[next]));
  if (!source.m) return;
  const int64_t m0 = source.m[point], m1 = source.m[next];
  // Between a measure and a missing one nothing can be worked out, and the mark itself must not
  // enter the calculation.
  const bool has_measure = m0 != TQ_NO_MEASURE && m1 != TQ_NO_MEASURE;
  m.push_back(has_measure ? between(m0, m1) : int64_t{TQ_NO_MEASURE});
}

// The ring starts are not moved, so the range should not go beyond one ring or line.
void Points::reverse(Range range) {
  std::reverse(xy.begin() + range.first, xy.begin() + range.end());
  if (has_z()) std::reverse(z.begin() + range.first, z.begin() + range.end());
  if (has_m()) std::reverse(m.begin() + range.first, m.begin() + range.end());
}

// To be called before the points of a shape are read. For a curve it may fill in the points in the
// record itself, in spite of the const, so pointers to its arrays should be taken afterwards.
int32_t check_source(const GX_SHAPE* source) {
  if (!TqsShapeIsActive(source)) return TQ_NULL_SHAPE;
  if (!is_parametric(*source)) return 0;
  // A curve that has crossed a channel comes with its description alone, and one that was sent has
  // nothing else left.
  return TqsShapeGenerateParametricPts(const_cast<GX_SHAPE*>(source));
}

int32_t check_target(const GX_SHAPE* target) {
  if (int32_t code = check_source(target)) return code;
  return target->library_flags & kReadOnly ? TQ_READ_ONLY : 0;
}

int32_t set_points(GX_SHAPE* target, int32_t entity_type, const Points& points) {
  const auto count = static_cast<int32_t>(points.size());
  if (points.size() > INT32_MAX) return TQ_TOO_MANY_POINTS;
  // Room is made before anything else changes, so when memory runs out the target keeps its old
  // points and flags.
  if (int32_t code = TqsShapeAllocate(target, count, points.has_z(), points.has_m())) return code;
  std::copy(points.xy.begin(), points.xy.end(), target->points);
  copy_array(points.has_z() ? points.z.data() : nullptr, count, &target->z);
  copy_array(points.has_m() ? points.m.data() : nullptr, count, &target->m);
  target->num_points = count;
  target->entity_type = static_cast<int16_t>(entity_type);
  target->parametric_flags = 0;
  release(&target->parametric);
  // Area and length of the old points no longer hold. The extent is worked out again at once by
  // the next call, which sets its flag; the other two wait until they are asked for.
  target->library_flags &= ~kKnown;
  return TqsNvelop(target);
}

}  // namespace kob::shape

using namespace kob::shape;

// The record must be zeroed before, since the other members are not touched here. The tag comes
// last, so a record whose coordinate reference could not be made does not count as active.
int32_t TqsShapeInit(const GX_COORDREF* coordref, GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  GX_COORDREF* own = nullptr;
  if (int32_t code = TqCoordRefCreate(&own)) return code;
  if (coordref) {
    if (int32_t code = TqCoordRefDuplicate(coordref, own)) {
      TqCoordRefFree(own);
      return code;
    }
  }
  shape->coordref = own;
  std::memcpy(shape->tag, kShapeTag, sizeof kShapeTag);
  return 0;
}

int32_t TqShapeCreate(const GX_COORDREF* coordref, GX_SHAPE** shape) {
  if (!shape) return TQ_NULL_POINTER;
  *shape = static_cast<GX_SHAPE*>(std::calloc(1, sizeof(GX_SHAPE)));
  if (!*shape) return TQ_OUT_OF_MEMORY;
  const int32_t code = TqsShapeInit(coordref, *shape);
  if (code) {
    std::free(*shape);
    *shape = nullptr;
  }
  return code;
}

// Frees what the record owns but not the record, which may be a local variable as in
// TqShapeDuplicate.
void TqsShapeFree(GX_SHAPE* shape) {
  if (!shape) return;
  release(&shape->points);
  release(&shape->z);
  release(&shape->m);
  release(&shape->parametric);
  TqsShapeSortStoreFree(shape);
  TqCoordRefFree(shape->coordref);
  shape->coordref = nullptr;
  // The capacity goes with the arrays; otherwise a later allocation would take the old number for
  // its room.
  shape->num_points = shape->allocated_points = 0;
}

void TqShapeFree(GX_SHAPE* shape) {
  if (!shape) return;
  TqsShapeFree(shape);
  std::memset(shape->tag, 0, sizeof shape->tag);
  std::free(shape);
}

// Takes a null array, and null entries in it, so it can be called whatever the operation before it
// has returned.
void TqShapeFreeArray(int32_t count, GX_SHAPE** shapes) {
  for (int32_t i = 0; shapes && i < count; ++i) TqShapeFree(shapes[i]);
  std::free(shapes);
}

// Copies content into a record that is already set up. The coordinate reference of the target
// stays as it is; TqsShapeDuplicate copies that first.
int32_t TqsShapeMemcpy(GX_SHAPE* target, const GX_SHAPE* source) {
  if (!source || !target) return TQ_NULL_SHAPE;
  if (source == target) return 0;
  // A curve may have a number of points but no array yet. Then nothing is copied here, while the
  // number itself is still taken over below.
  const int32_t count = source->points ? source->num_points : 0;
  // A nil shape keeps room for a point, so that it can tell whether it has heights.
  const int32_t room = source->points ? std::max(count, 1) : 0;
  // Both steps that need memory come before the first value is overwritten.
  if (int32_t code = TqsShapeAllocate(target, room, source->z != nullptr, source->m != nullptr)) {
    return code;
  }
  if (int32_t code = copy_parametric(*source, target)) return code;
  // The target has exactly the source's arrays: others tell of heights that are not there, or have
  // less room than a curve without points says.
  copy_array(source->points, count, &target->points);
  copy_array(source->points ? source->z : nullptr, count, &target->z);
  copy_array(source->points ? source->m : nullptr, count, &target->m);
  if (!target->points) target->allocated_points = 0;
  TqsShapeSortStoreFree(target);
  target->feature_id = source->feature_id;
  target->num_points = source->num_points;
  target->entity_type = source->entity_type;
  target->check_flags = source->check_flags;
  target->envelope = source->envelope;
  target->min_z = source->min_z;
  target->max_z = source->max_z;
  target->min_m = source->min_m;
  target->max_m = source->max_m;
  target->area = source->area;
  target->length = source->length;
  target->parametric_flags = source->parametric_flags;
  // Whether a record may be written belongs to the record and not to its content: the target keeps
  // its own read-only bit and takes the other bits from the source.
  target->library_flags =
      (target->library_flags & kReadOnly) | (source->library_flags & ~kReadOnly);
  return 0;
}

int32_t TqShapeDuplicate(const GX_SHAPE* source, GX_SHAPE* target) {
  if (int32_t code = check_source(source)) return code;
  if (int32_t code = check_target(target)) return code;
  if (source == target) return 0;
  // The copy is finished before the target is touched, so a failure leaves the target as it was.
  // After the exchange the local record holds the old content, which is freed with it. A copy of a
  // read-only shape can be written.
  GX_SHAPE copy{};
  if (int32_t code = TqsShapeDuplicate(source, &copy)) return code;
  TqsShapeExchange(&copy, target);
  TqsShapeFree(&copy);
  return 0;
}

// The content of the two coordinate references is swapped, then the pointers, and the bytewise
// swap below puts the pointers back. So each address stays with its shape. Both records need a
// coordinate reference.
void TqsShapeExchange(GX_SHAPE* first, GX_SHAPE* second) {
  std::swap(*first->coordref, *second->coordref);
  std::swap(first->coordref, second->coordref);  // each keeps its record, with the other's content
  // Members from compressed_size on are not swapped and stay with their record.
  constexpr size_t kAttachments = offsetof(GX_SHAPE, compressed_size);
  auto* const a = reinterpret_cast<char*>(first);
  std::swap_ranges(a, a + kAttachments, reinterpret_cast<char*>(second));
}

// The target must be zeroed and own nothing, since it is set up from the beginning. After a failed
// copy it is emptied and loses its tag, so it does not pass for a shape.
int32_t TqsShapeDuplicate(const GX_SHAPE* source, GX_SHAPE* target) {
  if (!source) return TQ_NULL_SHAPE;
  if (int32_t code = TqsShapeInit(source->coordref, target)) return code;
  const int32_t code = TqsShapeMemcpy(target, source);
  if (code) {
    TqsShapeFree(target);
    std::memset(target->tag, 0, sizeof target->tag);
  }
  return code;
}

int32_t TqsShapeIsActive(const GX_SHAPE* shape) {
  return shape && std::memcmp(shape->tag, kShapeTag, sizeof kShapeTag) == 0;
}
int32_t TqsShapeSetActive(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  // Sets the mark and nothing else; the coordinate reference and the arrays are up to the caller.
  std::memcpy(shape->tag, kShapeTag, sizeof kShapeTag);
  return 0;
}
int32_t TqShapeIsReadOnly(const GX_SHAPE* shape) {
  return TqsShapeIsActive(shape) && (shape->library_flags & kReadOnly);
}
int32_t TqShapeSetReadOnly(GX_SHAPE* shape) {
  if (int32_t code = check_source(shape)) return code;
  shape->library_flags |= kReadOnly;
  return 0;
}

// Makes room but leaves num_points alone. The capacity does not shrink, and an array that exists
// is kept even if the caller does not ask for it.
int32_t TqsShapeAllocate(GX_SHAPE* shape, int32_t count, int32_t has_z, int32_t has_m) {
  if (!shape) return TQ_NULL_SHAPE;
  if (count < 0) return TQ_BAD_VALUE;
  const int32_t old = shape->allocated_points;
  const int32_t room = std::max(count, old);
  // With no capacity and a count of 0 there is nothing to do, so points may still be null after a
  // success.
  if (room == 0) return 0;
  const bool had_points = shape->points, had_z = shape->z, had_m = shape->m;
  // Points, z and m share one capacity, so all that exist grow together.
  const auto fits = [&](auto** array, bool is_there, bool is_wanted) {
    // An array that exists grows only beyond the old capacity; a missing one is made only if
    // wanted, and then at full size. With room for 10, a count of 5 and z wanted for the first
    // time, z gets 10 zeros. With a count of 20 a z array that is there grows to 20, wanted or
    // not.
    return (is_there ? room <= old : !is_wanted) || grow(array, is_there ? old : 0, room);
  };
  if (fits(&shape->points, had_points, true) && fits(&shape->z, had_z, has_z) &&
      fits(&shape->m, had_m, has_m)) {
    // Set when all arrays have the new size. If one fails, those that have grown keep their larger
    // block, and the old number is still true for them.
    shape->allocated_points = room;
    return 0;
  }
  // An array that is there tells that the shape has such values.
  if (!had_points) release(&shape->points);
  if (!had_z) release(&shape->z);
  if (!had_m) release(&shape->m);
  return TQ_OUT_OF_MEMORY;
}
int32_t TqShapeAllocate(GX_SHAPE* shape, int32_t count, int32_t has_z, int32_t has_m) {
  return TqsShapeAllocate(shape, count, has_z, has_m);
}

void TqsShapeSortStoreFree(GX_SHAPE* shape) {
  if (shape) release(&shape->sorted_points);
}

namespace {

// Marks values as known or not without working them out. The flags may hold several bits, as
// kKnown does for its callers, and they are set or cleared together.
int32_t set_known(GX_SHAPE* shape, uint32_t flags, int32_t value) {
  if (!shape) return TQ_NULL_SHAPE;
  shape->library_flags = value ? shape->library_flags | flags : shape->library_flags & ~flags;
  return 0;
}

}  // namespace

int32_t TqsShapeSetCalcFlags(GX_SHAPE* shape, int32_t value) {
  return set_known(shape, kKnown, value);
}
int32_t TqsShapeIsExtentFlagSet(const GX_SHAPE* shape) {
  return shape && (shape->library_flags & kExtentKnown);
}
int32_t TqsShapeSetExtentFlag(GX_SHAPE* shape, int32_t value) {
  return set_known(shape, kExtentKnown, value);
}
int32_t TqsShapeSetAreaFlag(GX_SHAPE* shape, int32_t value) {
  return set_known(shape, kAreaKnown, value);
}
int32_t TqsShapeSetLengthFlag(GX_SHAPE* shape, int32_t value) {
  return set_known(shape, kLengthKnown, value);
}

int32_t TqsNvelop(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  // Without points the extent of a curve has to come from its description.
  if (is_parametric(*shape) && !shape->points) return TqsParametricNvelop(shape);
  GX_SYSTEM_ENVELOPE box{};
  bool found = false;
  for (int32_t i = 0; shape->points && i < shape->num_points; ++i) {
    const GX_SYSTEM_POINT& p = shape->points[i];
    if (is_separator(p)) continue;
    // The box starts at the first real point. If it started at zero, a shape from 100 to 200 would
    // seem to reach down to 0. A nil shape keeps the box of zeros.
    if (!found) box = {p.x, p.y, p.x, p.y};
    found = true;
    box.minx = std::min(box.minx, p.x);
    box.miny = std::min(box.miny, p.y);
    box.maxx = std::max(box.maxx, p.x);
    box.maxy = std::max(box.maxy, p.y);
  }
  shape->envelope = box;
  range_of(*shape, shape->z, false, &shape->min_z, &shape->max_z);
  range_of(*shape, shape->m, true, &shape->min_m, &shape->max_m);
  shape->library_flags |= kExtentKnown;
  return 0;
}

int32_t TqsShapeArea(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  double sum = 0;
  if (base_type(*shape) == GX_AREA) {
    for_each_part(*shape, [&](Range part) {
      for_each_ring(*shape, part, [&](Range ring) {
        sum += twice_area({shape->points + ring.first, static_cast<size_t>(ring.count)});
      });
    });
  }
  // Holes run against their shells, so their part is subtracted by its sign: a square of 10 by 10
  // with a hole of 2 by 2 gives 200 - 8 = 192, and thus 96. The absolute value is taken of the
  // sum, not of single rings, or holes would be added.
  shape->area = std::abs(sum) / 2;
  shape->library_flags |= kAreaKnown;
  return 0;
}

int32_t TqsShapeLength(GX_SHAPE* shape) {
  if (!shape) return TQ_NULL_SHAPE;
  double sum = 0;
  // Adds the edges of one line or ring in the plan, without heights, so a shaft counts 0. Going
  // range by range keeps the gap across a separator out of the sum; the borders of holes are
  // included.
  const auto add = [&](Range range) {
    for (int32_t i = range.first + 1; i < range.end(); ++i) {
      sum += std::hypot(static_cast<double>(shape->points[i].x - shape->points[i - 1].x),
                        static_cast<double>(shape->points[i].y - shape->points[i - 1].y));
    }
  };
  for_each_part(*shape, [&](Range part) {
    if (base_type(*shape) == GX_AREA) {
      for_each_ring(*shape, part, add);
    } else if (base_type(*shape) != GX_POINT_SHAPE) {
      add(part);
    }
  });
  shape->length = sum;
  shape->library_flags |= kLengthKnown;
  return 0;
}

int32_t TqShapeIs32bitSafe(const GX_SHAPE* shape) {
  if (!shape) return 0;
  // The axis is looked up only for a value that does not fit, to report it in plane coordinates.
  // The first such value ends the test, so one is reported and not a list.
  const auto fits = [&](const char* name, Axis (*axis)(const GX_COORDREF&), int64_t value) {
    if (value <= INT32_MAX) return true;
    const Axis of_shape = axis(*shape->coordref);
    refuse_value(name, of_shape.to_plane(value), of_shape, kBasicLimit);
    return false;
  };
  for (int32_t i = 0; shape->points && i < shape->num_points; ++i) {
    if (!fits("x", x_axis, shape->points[i].x) || !fits("y", y_axis, shape->points[i].y) ||
        (shape->z && !fits("z", z_axis, shape->z[i])) ||
        (shape->m && !fits("m", m_axis, shape->m[i]))) {
      return 0;
    }
  }
  return 1;
}
