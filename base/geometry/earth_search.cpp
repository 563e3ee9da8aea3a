/*
 * Compares the rows of a layer, which lie in one plane, with a filter of another reference, mostly
 * in degrees on the earth. The search is set up first: the filter is brought to degrees and
 * widened where it goes around, and windows are found in the plane outside which no row needs a
 * look. A row's box can then be judged from the pages of an atlas alone, and only where that
 * leaves doubt is its shape projected and given the whole turns at which it may meet the filter. A
 * filter that doesn't suit degrees stays on its own map, without atlas or turns.
 */
#include "base/geometry/earth_search.h"

#include <algorithm>
#include <cmath>

#include "base/geometry/box_tree.h"
#include "base/geometry/frame.h"
#include "base/geometry/geometry.h"
#include "base/geometry/project.h"
#include "base/geometry/projected_ring.h"
#include "base/geometry/unroll.h"

namespace kob::shape {

// Heights and measures of these shapes have room there, and stay as they are.
static void hold_heights_of(const GX_COORDREF& shapes, GX_COORDREF* there) {
  TqCoordRefSetZ(there, shapes.falsez, shapes.zunits);
  TqCoordRefSetM(there, shapes.falsem, shapes.munits);
}

// Keeps a pointer to the plane, which must outlive the search. Until go_around runs, extent_ is in
// the filter's own coordinates, as ends_within needs it; afterwards it is in degrees.
int32_t EarthSearch::set(const GX_SHAPE& filter, const GX_COORDREF& plane, Atlases* atlases,
                         Asks asks) {
  const KU_COORDSYS* system = filter.coordref->coordsys;
  if (!system || !plane.coordsys) return TQ_NOT_PROJECTED;
  const KU_COORDSYS* earth = ku_projcs_p(system) ? ku_projcs_geogcs(system) : system;
  plane_ = &plane;
  asks_ = asks;
  // A whole turn in units of the geographic system: 2 pi over pi / 180 is 360 for degrees. Poles
  // are then at turn_ / 4, or 90.
  turn_ = 2 * M_PI / ku_unit_factor(ku_geogcs_unit(earth));
  if (int32_t code = make_in_degrees(earth, &filter_)) return code;
  if (int32_t code = make_in_degrees(earth, &page_)) return code;
  hold_heights_of(*filter.coordref, filter_->coordref);
  if (!TqShapeIsNil(&filter))
    if (int32_t code = TqShapeGetExtent(&filter, 0, &extent_)) return code;
  // The point 0, 0 is only a trial. Other codes are passed over, as they may concern just this
  // point and not the rows.
  GX_POINT place{};
  if (TqsProjectPoints(&plane, filter_->coordref, nullptr, 1, &place) == TQ_NOT_PROJECTED_NOW)
    return TQ_NOT_PROJECTED_NOW;  // nor would be any row
  // This returns before there is an atlas, so find answers kUnknown and lead compares extents
  // without turns.
  if (ends_within(*filter.coordref, extent_)) return stay_on_map(filter);
  const int32_t code = project_once(filter, *filter_->coordref, filter_.get());
  // A filter that is in degrees already has no map to fall back on, so its code goes to the
  // caller.
  if (code && !tells_nothing(code) && system != earth) return stay_on_map(filter);
  if (code) return code;
  if (int32_t failed = go_around()) return failed;
  // Comes after all that writes the filter, because it replaces the height and measure ranges that
  // the filter's own values needed.
  compare_rows();
  return guarded([&] {
    atlas_ = atlases->find(plane.coordsys, earth);
    find_windows();
    return 0;
  });
}

// The filter is copied into a reference of its own system, and extent_ is taken again from the
// copy, since the change of reference may alter it.
int32_t EarthSearch::stay_on_map(const GX_SHAPE& filter) {
  if (int32_t code = make_on_map(filter.coordref->coordsys, &filter_)) return code;
  hold_heights_of(*filter.coordref, filter_->coordref);
  if (int32_t code = TqShapeChangeCoordRef(&filter, filter_->coordref, nullptr, filter_.get()))
    return code;
  compare_rows();
  return TqShapeGetExtent(filter_.get(), 0, &extent_);
}

// Rows get the filter's reference. Both are compared in the plan, where its own heights don't
// matter.
void EarthSearch::compare_rows() {
  hold_heights_of(*plane_, filter_->coordref);
  search_.filter = filter_.get();
}

// Lines and points don't count, however wide they are: only an area can cover all longitudes
// between its sides.
bool EarthSearch::is_around(const GX_SHAPE& shape, const GX_ENVELOPE& extent) const {
  return base_type(shape) == GX_AREA && goes_around(extent, {turn_});
}

// Sides at the 180th meridian and edges at a pole are borders in degrees but not on the earth, so
// they are moved out of the way of the rows. An empty filter keeps an extent of zeros.
int32_t EarthSearch::go_around() {
  constexpr double kAlmostAll = 1 - 1e-6;  // of the way to a pole
  extent_ = {};
  if (TqShapeIsNil(filter_.get())) return 0;
  if (int32_t code = TqShapeGetExtent(filter_.get(), 0, &extent_)) return code;
  // Here the filter must stay as it is; lead widens the rows that go around instead.
  if (asks_ == Asks::kForFilter) return 0;
  is_around_ = is_around(*filter_, extent_);
  if (is_rectangle(*filter_)) {
    // In degrees, a top edge at 90 is above 89.99991 and moves to 120, so that a row touching the
    // pole lies inside and not on the border. One at 80 stays.
    const double pole = kAlmostAll * turn_ / 4, beyond = turn_ / 3;
    if (is_around_) extent_.minx = -2 * turn_, extent_.maxx = 2 * turn_;
    if (extent_.miny <= -pole) extent_.miny = std::min(extent_.miny, -beyond);
    if (extent_.maxy >= pole) extent_.maxy = std::max(extent_.maxy, beyond);
    return TqShapeGenerateRectangle(&extent_, filter_.get());
  }
  // Other shapes can't just be given new sides, so they are joined with copies of themselves.
  if (!is_around_) return 0;
  if (int32_t code = take_away_sides(filter_.get())) return code;
  return TqShapeGetExtent(filter_.get(), 0, &extent_);
}

// Of one that goes around the earth.
int32_t EarthSearch::take_away_sides(GX_SHAPE* shape) const {
  Reached copy;
  if (int32_t code = make_in_degrees(filter_->coordref->coordsys, &copy)) return code;
  hold_heights_of(*shape->coordref, copy->coordref);
  if (int32_t code = TqShapeDuplicate(shape, copy.get())) return code;
  // The copy is moved in place, so -1 and then 2 put it one turn to either side of the shape. An
  // area from -180 to 180 comes to reach from -540 to 540, and its old sides vanish in the union.
  for (const int32_t turns : {-1, 2}) {
    turn(turns, copy.get());
    if (int32_t code = TqShapeUnion(shape, copy.get(), shape)) return code;
  }
  return 0;
}

// --- What the atlas tells ---

// Of a box in degrees that meets the extent of the filter.
EarthSearch::Lies EarthSearch::place_of(const GX_ENVELOPE& box) {
  const bool may_be_within = is_within(box, extent_);
  // For a rectangle the extent is the shape itself, so no comparison is needed. A box that meets
  // it without being within is left unknown.
  if (is_rectangle(*filter_)) return may_be_within ? Lies::kWithin : Lies::kUnknown;
  if (TqShapeGenerateRectangle(&box, page_.get())) return Lies::kUnknown;  // it is hardly one
  const auto compare = [&](int32_t method) {
    return TqsSrchComp(&search_, page_.get(), method, nullptr, nullptr);
  };
  if (may_be_within && compare(TQ_SM_SC) == 0) return Lies::kWithin;
  // What there is no memory for isn't known.
  return compare(TQ_SM_ET_OR_AI) == TQ_NOT_RELATED ? Lies::kApart : Lies::kUnknown;
}

EarthSearch::Lies EarthSearch::place_of(int32_t number) {
  const auto index = static_cast<size_t>(number);
  // Taking pages apart makes the atlas longer, so the memory grows with it; -1 marks a page not
  // yet asked for.
  if (places_.size() <= index) places_.resize(atlas_->pages().size(), -1);
  if (places_[index] >= 0) return static_cast<Lies>(places_[index]);
  GX_ENVELOPE earth = atlas_->pages()[index].on_earth;
  const double pole = turn_ / 4;
  earth = {std::max(earth.minx, -turn_), std::max(earth.miny, -pole), std::min(earth.maxx, turn_),
           std::min(earth.maxy, pole)};
  const Turns turns = turns_to(earth);
  // No turns at all leave kApart. Once a turn gives kUnknown, a later kApart doesn't undo it, but
  // kWithin at one turn settles the page.
  Lies place = Lies::kApart;
  for (int32_t i = turns.first; i <= turns.last && place != Lies::kWithin; ++i) {
    const Lies there =
        place_of({earth.minx + i * turn_, earth.miny, earth.maxx + i * turn_, earth.maxy});
    if (there != Lies::kApart) place = there;
  }
  places_[index] = static_cast<signed char>(place);
  return place;
}

EarthSearch::Lies EarthSearch::find(const GX_ENVELOPE& extent) {
  // The first page is the whole chart. Pages say nothing about a box that reaches out of it.
  const bool is_known =
      atlas_ && !atlas_->pages().empty() && is_within(extent, atlas_->pages().front().in_plane);
  return is_known ? find(0, extent) : Lies::kUnknown;
}

// Goes down the pages until all parts that the box meets give the same answer. One part within and
// another apart make kUnknown, and the shape itself must be compared.
EarthSearch::Lies EarthSearch::find(int32_t number, const GX_ENVELOPE& extent) {
  const Lies whole = place_of(number);
  if (whole != Lies::kUnknown) return whole;
  // A copy, since take_apart may add pages. A box wider or higher than the page fits into none of
  // its smaller parts, so the descent ends there.
  const GX_ENVELOPE page = atlas_->pages()[static_cast<size_t>(number)].in_plane;
  if (extent.maxx - extent.minx > page.maxx - page.minx ||
      extent.maxy - extent.miny > page.maxy - page.miny)
    return Lies::kUnknown;
  const int32_t first = atlas_->take_apart(number);
  if (!first) return Lies::kUnknown;
  Lies found = Lies::kUnknown;
  bool is_first = true;
  for (int32_t i = first; i < first + 4; ++i) {
    if (!boxes_meet(extent, atlas_->pages()[static_cast<size_t>(i)].in_plane)) continue;
    const Lies part = find(i, extent);
    // found starts as kUnknown, so the first part that is met has nothing to agree with yet.
    if (part == Lies::kUnknown || (!is_first && part != found)) return Lies::kUnknown;
    found = part;
    is_first = false;
  }
  return found;
}

namespace {

double area_of(const GX_ENVELOPE& e) {
  return (e.maxx - e.minx) * (e.maxy - e.miny);
}
GX_ENVELOPE around(const GX_ENVELOPE& a, const GX_ENVELOPE& b) {
  return {std::min(a.minx, b.minx), std::min(a.miny, b.miny), std::max(a.maxx, b.maxx),
          std::max(a.maxy, b.maxy)};
}

}  // namespace

// Extends the box to what the page has that may meet the filter.
void EarthSearch::surround(int32_t number, GX_ENVELOPE* box) {
  const Lies place = place_of(number);
  const Atlas::Page page = atlas_->pages()[static_cast<size_t>(number)];
  if (place == Lies::kApart || is_within(page.in_plane, *box)) return;
  constexpr int kMostParts = 72;  // of the equator
  const double size = std::max(extent_.maxx - extent_.minx, extent_.maxy - extent_.miny);
  // In degrees, a filter 40 across stops at pages less than 5 high, the smaller of 10 and 5; one 8
  // across goes on to less than 2.
  const bool is_fine =
      page.on_earth.maxy - page.on_earth.miny < std::min(size / 4, turn_ / kMostParts);
  // A page within the filter is taken whole, and so is one that the atlas can't divide: the box
  // may become too large but never too small.
  const int32_t first = place == Lies::kWithin || is_fine ? 0 : atlas_->take_apart(number);
  if (first) {
    for (int32_t i = first; i < first + 4; ++i) surround(i, box);
    return;
  }
  *box = around(*box, page.in_plane);
}

namespace {

// Makes one of two boxes as long as that has hardly more than both, or there are many.
void join_boxes(std::vector<GX_ENVELOPE>* boxes) {
  constexpr size_t kFew = 6;
  constexpr double kHardlyMore = 1.1;
  while (boxes->size() > 1) {
    // Boxes without area give 0 / 0, which is never less, so the first two stand in when no pair
    // has a ratio.
    size_t first = 0, second = 1;
    double least = HUGE_VAL;
    for (size_t i = 0; i < boxes->size(); ++i)
      for (size_t j = i + 1; j < boxes->size(); ++j) {
        const GX_ENVELOPE &a = (*boxes)[i], &b = (*boxes)[j];
        // Two equal squares side by side give 1 and are joined; with a gap as wide as one of them
        // they give 1.5 and stay apart, unless there are more than six boxes.
        const double more = area_of(around(a, b)) / (area_of(a) + area_of(b));
        if (more < least) least = more, first = i, second = j;
      }
    if (boxes->size() <= kFew && least > kHardlyMore) return;
    (*boxes)[first] = around((*boxes)[first], (*boxes)[second]);
    // second is always greater than first, so erasing it leaves the joined box in its place.
    boxes->erase(boxes->begin() + static_cast<ptrdiff_t>(second));
  }
}

}  // namespace

// A window on the line where a map ends lies on two sides of it, and one that is large on a globe
// may surround the rows of a layer that it does not hold: so there are several.
void EarthSearch::find_windows() {
  windows_.clear();
  if (atlas_->pages().empty()) return;
  const GX_ENVELOPE chart = atlas_->pages().front().in_plane;
  std::vector<int32_t> pages = {0};
  // Two rounds make 16 pages of the one, each of which gets a box of its own.
  for (int levels = 0; levels < 2; ++levels) {
    std::vector<int32_t> parts;
    for (const int32_t page : pages)
      if (const int32_t first = atlas_->take_apart(page); first)
        for (int32_t i = first; i < first + 4; ++i) parts.push_back(i);
    if (parts.size() != 4 * pages.size()) return;  // the atlas is full
    pages.swap(parts);
  }
  for (const int32_t page : pages) {
    // Inside out, so that the first page becomes the box as it is, and minx stays above maxx when
    // no page may meet the filter.
    GX_ENVELOPE box{HUGE_VAL, HUGE_VAL, -HUGE_VAL, -HUGE_VAL};
    surround(page, &box);
    if (box.minx <= box.maxx) windows_.push_back(box);
  }
  join_boxes(&windows_);
  // One window around the whole chart narrows nothing, so the list is left empty, as it is when
  // the atlas is full.
  if (windows_.size() == 1 && is_within(chart, windows_.front())) return windows_.clear();
  // What lies outside may be there once more.
  const GX_ENVELOPE all = range_of(*plane_);
  const Turn turn = turn_of(plane_->coordsys);
  std::vector<GX_ENVELOPE> outside;
  for (const GX_ENVELOPE& window : windows_)
    for (const double way : {-turn.length, turn.length})
      if (way != 0)
        outside.push_back({window.minx + way, window.miny, window.maxx + way, window.maxy});
  // Joined before the strips around the chart are added, which would otherwise swallow the copies.
  // At most 6 windows, 6 copies and 2 strips remain, or 6 windows and 4 strips where nothing
  // repeats.
  join_boxes(&outside);
  outside.push_back({all.minx, all.miny, all.maxx, chart.miny});
  outside.push_back({all.minx, chart.maxy, all.maxx, all.maxy});
  if (turn.length == 0) {
    outside.push_back({all.minx, chart.miny, chart.minx, chart.maxy});
    outside.push_back({chart.maxx, chart.miny, all.maxx, chart.maxy});
  }
  for (const GX_ENVELOPE& box : outside)
    if (box.minx < box.maxx && box.miny < box.maxy && boxes_meet(box, all)) windows_.push_back(box);
}

// --- Shapes ---

EarthSearch::Turns EarthSearch::turns_to(const GX_ENVELOPE& extent) const {
  // Turns run from first to last inclusive, so {0, -1} means none. Latitudes don't repeat, and
  // shapes apart in them never meet.
  if (extent.maxy < extent_.miny || extent.miny > extent_.maxy) return {0, -1};
  if (!is_on_earth(extent, {turn_})) return {0, boxes_meet(extent, extent_) ? 0 : -1};
  if (is_around_) {  // the same at each turn, but for its ends, which are none on the earth
    // The distance between the middles: a filter from -540 to 540 and a shape from 350 to 370 give
    // -360, so the shape is moved by -1 turn.
    const double way = (extent_.minx + extent_.maxx - extent.minx - extent.maxx) / 2;
    const auto turns = static_cast<int32_t>(std::lround(way / turn_));
    return {turns, turns};
  }
  // A filter from 170 to 190 and a shape from -180 to -170 give 340 / 360 rounded up and 370 / 360
  // rounded down, both 1: the shape meets it at 180 to 190.
  return {static_cast<int32_t>(std::ceil((extent_.minx - extent.maxx) / turn_)),
          static_cast<int32_t>(std::floor((extent_.maxx - extent.minx) / turn_))};
}

// What seems to go around the earth may only have been cut at the 180th meridian.
int32_t EarthSearch::join_parts(GX_SHAPE* shape, GX_ENVELOPE* extent) const {
  const Turn turn{turn_, 0, turn_ / 4};
  if (!atlas_ || !(shape->entity_type & GX_MULTIPART) || !goes_around(*extent, turn)) return 0;
  Frame frame;
  GX_ENVELOPE joined{};
  if (int32_t code = frame.set(*shape, *shape->coordref, turn)) return code;
  if (int32_t code = TqShapeGetExtent(frame.shape(), 0, &joined)) return code;
  // Still around after joining, so it truly covers all longitudes and is left alone.
  if (goes_around(joined, turn)) return 0;
  *extent = joined;
  return TqShapeDuplicate(frame.shape(), shape);
}

// The copy of the struct shares the row's points and only names another reference; the row itself
// isn't changed.
int32_t EarthSearch::lead(const GX_SHAPE& shape, GX_SHAPE* there, Turns* turns) const {
  GX_SHAPE source = shape;
  source.coordref = const_cast<GX_COORDREF*>(plane_);
  int32_t code = project_once(source, *filter_->coordref, there);
  // Of a shape that the filter's map does not have as a whole it may have a part.
  if (code && !atlas_) code = TqsProjectWithEdges(&source, filter_->coordref, there);
  if (code) return code;
  GX_ENVELOPE extent{};
  if (int32_t failed = TqShapeGetExtent(there, 0, &extent)) return failed;
  // Must come before the test for going around, or a small area cut at the 180th meridian would be
  // widened like a ring around the earth.
  if (int32_t failed = join_parts(there, &extent)) return failed;
  if (atlas_ && asks_ == Asks::kForFilter && is_around(*there, extent)) {
    if (int32_t failed = take_away_sides(there)) return failed;
    if (int32_t failed = TqShapeGetExtent(there, 0, &extent)) return failed;
  }
  *turns = atlas_ ? turns_to(extent) : Turns{0, boxes_meet(extent, extent_) ? 0 : -1};
  return 0;
}

// False either when the system has no chart, with the box untouched, or when nothing is left of
// it, with the box already cut.
bool EarthSearch::cut_to_chart(GX_ENVELOPE* box) const {
  GX_ENVELOPE chart;
  const KU_COORDSYS* plane = plane_->coordsys;
  if (!ku_coordsys_chart(plane, &chart)) return false;
  // A round map reaches beyond the sides of a box within it.
  const double width = (chart.maxx - chart.minx) / 2, height = (chart.maxy - chart.miny) / 2;
  // Half the chart's size is added on each side: -10 to 10 becomes -20 to 20.
  GX_ENVELOPE wide{chart.minx - width, chart.miny - height, chart.maxx + width,
                   chart.maxy + height};
  if (ku_projcs_p(plane) && turn_of(plane).length != 0) {
    // One that rolls a cylinder around the earth ends in a line at each pole.
    constexpr double kHair = 1e-9;
    const KU_COORDSYS* earth = ku_projcs_geogcs(plane);
    const double quarter = M_PI / 2 / ku_unit_factor(ku_geogcs_unit(earth));
    GX_POINT poles[] = {{0, -quarter}, {0, quarter}};
    // If the poles can't be projected, the wider limits stay. The smaller and larger y are sorted
    // out, as the plane may have north at either end.
    if (!ku_transform(earth, plane, nullptr, 1, 2, poles, nullptr)) {
      const double hair = kHair * std::abs(poles[1].y - poles[0].y);
      wide.miny = std::min(poles[0].y, poles[1].y) + hair;
      wide.maxy = std::max(poles[0].y, poles[1].y) - hair;
    }
  }
  *box = {std::max(box->minx, wide.minx), std::max(box->miny, wide.miny),
          std::min(box->maxx, wide.maxx), std::min(box->maxy, wide.maxy)};
  return box->minx < box->maxx && box->miny < box->maxy;
}

}  // namespace kob::shape
