#include "server/store/streams/spatial_filter.h"

#include <cmath>
#include <cstdlib>
#include <cstring>

#include "base/geometry/earth.h"
#include "base/geometry/geometry.h"
#include "base/geometry/project.h"
#include "base/protocol/filter_record.h"
#include "client/shape/shape.h"
#include "kob/shape_queries.h"
#include "kob/shape_relations.h"
#include "own/layers/layer_index.h"
#include "own/tables/row_key.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/stream_table.h"

namespace kob::store {
namespace {

// Finds the shape of the row that a filter names. In the table that is searched it is that of the
// same column, in others that of the first layer.
int32_t read_row(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& searched,
                 std::unique_ptr<StoredShape>* shape) {
  if (int32_t status = sight.look(s)) return status;
  const std::u16string table = table_name(view(filter.id_table));
  const std::vector<LayerPtr> layers = layers_of(s, table);
  if (layers.empty()) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  if (int32_t status = check_given_ids(s, table)) return status;
  const LayerPtr same = is_same_name(table, view(searched.info.table))
                            ? layer_of(layers, view(searched.info.spatial_column))
                            : nullptr;
  const LayerPtr& layer = same ? same : layers[0];
  Statement row =
      s.database.prepare("SELECT " + quoted(view(layer->info.spatial_column)) + " FROM " +
                         rows_seen(s, sight, table) + " WHERE " + row_id_of(s, table) + " = ?");
  if (!row.ok()) return s.dbms_error();
  if (!row.bind(1, filter.id).step() || row.is_null(0)) return GXE_ROW_NOT_FOUND;
  *shape = std::make_unique<StoredShape>(s, layer);
  return (*shape)->read(row, 0);
}

// Does a relation hold for a shape when it does for a part of it?
bool needs_one_part(int32_t method) {
  return method <= SM_ENVP_BY_GRID || method == SM_ET_OR_AI || method == SM_AI;
}

// Does a relation ask where the filter's shape lies in the other one?
bool asks_for_filter(int32_t method) {
  return method == SM_PC || method == SM_PC_NO_ET || method == SM_PIP || method == SM_IDENTICAL;
}

// A box without an end on some side has one beyond all units.
GX_SYSTEM_ENVELOPE in_units(const GX_ENVELOPE& box, const GX_COORDREF& c) {
  const auto units = [&](double value, double origin) {
    return static_cast<int64_t>(std::clamp((value - origin) * c.xyunits, -0x1p60, 0x1p60));
  };
  return {units(box.minx, c.falsex), units(box.miny, c.falsey), units(box.maxx, c.falsex),
          units(box.maxy, c.falsey)};
}

// How a shape lies to another one, by two of its parts.
int32_t mask_of_both(int32_t a, int32_t b, const GX_SHAPE& shape) {
  constexpr int32_t kDisjoint = 1, kTouches = 2, kCrosses = 4, kOverlaps = 8;
  if (a == b) return a;
  if ((a | b) == (kDisjoint | kTouches)) return kTouches;
  return GX_shape_is_polygon(&shape) ? kOverlaps : kCrosses;
}

}  // namespace

GivenFilters::GivenFilters(Session& s) {
  GX_FILTER* filters = nullptr;
  int16_t count = 0;
  s.pass(CH_read_filter_array, &count, &filters);
  filters_ = {filters, FreeFilters{static_cast<size_t>(std::max<int16_t>(count, 0))}};
}

void FreeFilters::operator()(GX_FILTER* filters) const {
  for (size_t i = 0; i < count; ++i)
    if (filters[i].filter_type == GX_SHAPE_FILTER) TqShapeFree(filters[i].shape);
  std::free(filters);
}

// All that name one name the same.
GivenFilters::Named GivenFilters::named() const {
  for (const GX_FILTER& filter : list())
    if (filter.table[0]) return {view(filter.table), view(filter.column)};
  return {};
}

SpatialFilter::~SpatialFilter() {
  TqsSrchFree(&search_);
  TqsSrchFree(&framed_search_);
}

int32_t SpatialFilter::set(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& layer) {
  session_ = &s;
  layer_ = &layer;
  method_ = filter.method;
  truth_ = filter.truth != 0;
  if (method_ == SM_CBM) {
    if (!filter.cbm_compiled) return GXE_RELATION_SYNTAX;
    relation_ = filter.cbm_compiled;
  }
  if (filter.filter_type != GX_ID_FILTER)
    return set_shape(sight, *filter.shape, *filter.shape->coordref);
  std::unique_ptr<StoredShape> row;
  const int32_t status = read_row(s, sight, filter, layer, &row);
  return status ? status : set_shape(sight, *row->shape(), *row->layer()->info.coordref);
}

int32_t SpatialFilter::set_shape(const Sight& sight, const GX_SHAPE& shape,
                                 const GX_COORDREF& from) {
  const GX_COORDREF& coordref = *layer_->info.coordref;
  int32_t status = take(shape, from, coordref);
  if (status == GXE_COORDINATE_OUT_OF_RANGE) {
    status = make_roomy(coordref, &roomy_);
    if (!status) status = take(shape, from, *roomy_);
  }
  if (is_of_no_query(status)) return take_to_earth(shape, from);
  if (!status) status = layer_->find_turn(&turn_);
  if (status) return status;
  search_.filter = shape_.get();
  // Nothing meets the envelope of an empty shape.
  GX_ENVELOPE e{GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  GX_shape_get_extent(shape_.get(), 0, &e);
  if (shape::is_on_earth(e, turn_) && shape::goes_around(e, turn_) && method_ != SM_PIP &&
      shape::is_rectangle(*shape_)) {
    // It has no sides, wherever it begins. So it begins where most rows are compared as they are. A
    // reference may end a little before that, or have its room elsewhere.
    GX_ENVELOPE world{};
    TqCoordRefGetXYEnvelope(shape_->coordref, &world);
    world = {std::max(world.minx, turn_.middle - std::abs(turn_.length) / 2), e.miny,
             std::min(world.maxx, turn_.middle + std::abs(turn_.length) / 2), e.maxy};
    if (shape::goes_around(world, turn_) && !TqShapeGenerateRectangle(&world, shape_.get()))
      e = world;
  }
  has_open_poles_ =
      (method_ == SM_CBM || TqsHoldsWithin(method_)) && GX_shape_is_polygon(shape_.get());
  stays_within_ends_ = !shape::is_beyond_end(e, turn_) && !shape::reaches_one_end(e, turn_) &&
                       !may_find_beyond_end(sight);
  if (roomy_)
    frame_box_ = GX_SYSTEM_ENVELOPE{};  // no row has that reference
  else if (!stays_within_ends_ || !shape::is_amid(e, turn_))
    frame_box_ = in_units(shape::frame_of(e, turn_, has_open_poles_), coordref);
  // The index would only take time to find the whole earth.
  const bool is_all = shape::goes_around(e, turn_) && turn_.pole > 0 && e.miny <= -turn_.pole &&
                      e.maxy >= turn_.pole && !compares_envelopes();
  if (!is_all) windows_ = shape::at_all_turns(e, stays_within_ends_ ? shape::Turn{} : turn_);
  return GXE_SUCCESS;
}

// Hardly any layer has shapes that go on there. Those of the past may be others than its own.
bool SpatialFilter::may_find_beyond_end(const Sight& sight) const {
  const bool sees_past = sight.seen.moment || sight.seen.branch;
  return turn_.length != 0 && (sees_past || may_lie_beyond_end(*session_, *layer_, turn_));
}

int32_t SpatialFilter::take(const GX_SHAPE& shape, const GX_COORDREF& from, const GX_COORDREF& to) {
  GX_SHAPE* made = nullptr;
  if (int32_t status = GX_shape_create(&to, &made)) return status;
  shape_.reset(made);
  return take_whole(shape, from, to, made);
}

int32_t SpatialFilter::take_to_earth(const GX_SHAPE& shape, const GX_COORDREF& from) {
  OwnCoordref own;
  if (int32_t status = copy_with_system(from, &own)) return status;
  if (int32_t status = copy_with_system(*layer_->info.coordref, &system_)) return status;
  GX_SHAPE source = shape;  // with its reference lent
  source.coordref = own.get();
  earth_ = std::make_unique<shape::EarthSearch>();
  const auto asks = asks_for_filter(method_) ? shape::EarthSearch::Asks::kForFilter
                                             : shape::EarthSearch::Asks::kForShapes;
  if (int32_t code = earth_->set(source, *system_, &session_->atlases, asks))
    return GXS_map_shape_error_to_kob(code);
  search_.filter = earth_->filter();
  windows_ = earth_->windows();
  GX_SHAPE* made = nullptr;
  const int32_t code = TqShapeCreate(earth_->filter()->coordref, &made);
  row_.reset(made);
  return GXS_map_shape_error_to_kob(code);
}

// Each row is asked, and hardly any needs it.
bool SpatialFilter::needs_frame(const GX_SHAPE& stored) const {
  if (!frame_box_) return false;
  const GX_SYSTEM_ENVELOPE& box = *frame_box_;
  return !std::all_of(stored.points, stored.points + stored.num_points, [&](const auto& point) {
    return (point.x > box.minx && point.x < box.maxx && point.y > box.miny && point.y < box.maxy) ||
           shape::is_separator(point);
  });
}

int32_t SpatialFilter::take_to_frame(const GX_SHAPE& stored) {
  if (!frame_) {
    if (!roomy_)
      if (int32_t status = make_roomy(*layer_->info.coordref, &roomy_)) return status;
    auto made = std::make_unique<shape::Frame>();
    GX_SHAPE filter = *shape_;
    if (method_ == SM_PIP) {  // which point is the first one may change there
      filter.entity_type = GX_POINT_SHAPE;
      filter.num_points = 1;
      TqsShapeSetCalcFlags(&filter, 0);
    }
    if (int32_t code = made->set(filter, *roomy_, turn_)) return GXS_map_shape_error_to_kob(code);
    frame_ = std::move(made);
    framed_search_.filter = frame_->shape();
  }
  return GXS_map_shape_error_to_kob(frame_->take(stored, has_open_poles_));
}

// Other relations can hold for shapes that are far apart.
bool SpatialFilter::has_box() const {
  return truth_ && method_ != SM_CBM && !windows_.empty();
}

int32_t SpatialFilter::test(const GX_SHAPE& stored, bool* passes, int32_t* wanted_mask) {
  *passes = true;
  if (wanted_mask) *wanted_mask = 0;
  if (is_box()) return GXE_SUCCESS;  // the query's conditions say it already
  bool holds = false;
  int32_t status = GXE_SUCCESS;
  if (earth_) {
    status = compare_on_earth(stored, &holds, wanted_mask);
  } else if (compares_envelopes()) {
    GX_ENVELOPE e{};
    holds = GX_shape_get_extent(&stored, 0, &e) == GXE_SUCCESS && meets_window(e);
  } else if (needs_frame(stored)) {
    status = take_to_frame(stored);
    if (!status) status = compare(&framed_search_, *frame_->other(), &holds, wanted_mask);
  } else {
    status = compare(&search_, stored, &holds, wanted_mask);
  }
  *passes = holds == truth_;
  return status;
}

int32_t SpatialFilter::compare(TQ_SEARCH* search, const GX_SHAPE& row, bool* holds,
                               int32_t* wanted_mask) {
  int32_t mask = 0, dimensions[3][3] = {};
  const int32_t code = TqsSrchComp(search, &row, method_, &mask, dimensions);
  if (code != 0 && code != TQ_NOT_RELATED) return GXS_map_shape_error_to_kob(code);
  if (wanted_mask) {
    if (method_ != SM_CBM)
      if (int32_t failed = TqShapeFindRelation(search->filter, &row, dimensions, &mask))
        return GXS_map_shape_error_to_kob(failed);
    *wanted_mask = mask;
  }
  *holds = code == 0 &&
           (method_ != SM_CBM || TqEvaluateRelation(search->filter->entity_type, row.entity_type,
                                                    mask, dimensions, relation_.c_str()) == 1);
  return GXE_SUCCESS;
}

int32_t SpatialFilter::compare_on_earth(const GX_SHAPE& stored, bool* holds, int32_t* wanted_mask) {
  Parts parts;
  parts.wants_mask = wanted_mask != nullptr;
  const int32_t status = compare_part(stored, 0, &parts);
  *holds = parts.holding > 0 && (parts.holding == parts.count || needs_one_part(method_));
  if (wanted_mask) *wanted_mask = parts.mask;
  return status;
}

int32_t SpatialFilter::compare_part(const GX_SHAPE& stored, int32_t level, Parts* parts) {
  using Lies = shape::EarthSearch::Lies;
  GX_ENVELOPE e{};
  if (TqShapeIsNil(&stored) || GX_shape_get_extent(&stored, 0, &e)) return GXE_SUCCESS;
  const bool wants_more = parts->wants_mask || method_ == SM_CBM || asks_for_filter(method_);
  const Lies place = wants_more ? Lies::kUnknown : earth_->find(e);
  bool holds = place == Lies::kWithin && (compares_envelopes() || TqsHoldsWithin(method_));
  int32_t mask = 0;
  if (place == Lies::kUnknown) {
    shape::EarthSearch::Turns turns{};
    const int32_t code = earth_->lead(stored, row_.get(), &turns);
    if (shape::tells_nothing(code)) return GXE_OUT_OF_SERVER_MEMORY;
    if (code) return compare_quarters(stored, e, level, parts);
    if (compares_envelopes()) {
      holds = turns.first <= turns.last;
    } else {
      // Far apart they are at any place.
      if (turns.first > turns.last) turns = {0, 0};
      // A relation that holds for such shapes holds for others only if it does after each turn.
      bool holds_apart = false;
      if (method_ == SM_CBM && turns.first < turns.last) {
        shape::turn(turns.last + 1, row_.get());
        if (int32_t status = compare(&search_, *row_, &holds_apart, nullptr)) return status;
        shape::turn(-turns.last - 1, row_.get());
      }
      shape::turn(turns.first, row_.get());
      for (int32_t i = turns.first; i <= turns.last; ++i) {
        if (i > turns.first) shape::turn(1, row_.get());
        if (int32_t status = compare(&search_, *row_, &holds, parts->wants_mask ? &mask : nullptr))
          return status;
        if (holds != holds_apart) break;
      }
    }
  }
  parts->mask = parts->count ? mask_of_both(parts->mask, mask, stored) : mask;
  ++parts->count;
  parts->holding += holds;
  return GXE_SUCCESS;
}

// A frame around the map of the world has corners that lie nowhere on the earth, and a large one on
// that of a country may be none there, either. What matters is what the earth has of them.
int32_t SpatialFilter::compare_quarters(const GX_SHAPE& stored, const GX_ENVELOPE& extent,
                                        int32_t level, Parts* parts) {
  constexpr int32_t kMostLevels = 4;
  GX_ENVELOPE e = extent;
  const bool can_tell = needs_one_part(method_) || method_ == SM_SC || method_ == SM_SC_NO_ET;
  if (!can_tell || level == kMostLevels || (level == 0 && !earth_->cut_to_chart(&e)))
    return GXE_SUCCESS;
  const double x = (e.minx + e.maxx) / 2, y = (e.miny + e.maxy) / 2;
  if (!(e.minx < x && x < e.maxx && e.miny < y && y < e.maxy)) return GXE_SUCCESS;
  for (const GX_ENVELOPE& quarter :
       {GX_ENVELOPE{e.minx, e.miny, x, y}, GX_ENVELOPE{x, e.miny, e.maxx, y},
        GX_ENVELOPE{e.minx, y, x, e.maxy}, GX_ENVELOPE{x, y, e.maxx, e.maxy}}) {
    if (parts->holding && needs_one_part(method_) && !parts->wants_mask) return GXE_SUCCESS;
    GX_SHAPE* made = nullptr;
    if (TqShapeCreate(stored.coordref, &made)) return GXE_OUT_OF_SERVER_MEMORY;
    const LibraryShape part(made);
    const int32_t code = TqShapeClip(&stored, &quarter, made);
    if (code == TQ_OUT_OF_MEMORY) return GXE_OUT_OF_SERVER_MEMORY;
    if (code) continue;
    if (int32_t status = compare_part(*part, level + 1, parts)) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace kob::store
