#include "server/store/streams/spatial_filter.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "client/protocol/filter_record.h"
#include "client/shape/shape.h"
#include "kob/shape_queries.h"
#include "kob/shape_relations.h"
#include "server/store/layers/stored_shape.h"
#include "server/store/session/catalogue.h"
#include "server/store/session/names.h"
#include "server/store/streams/stream_table.h"

namespace kob::store {
namespace {

// The shape of the row that a filter names. In the table that is searched it is that of the same
// column, in others that of the first layer.
int32_t take_row(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& searched,
                 const GX_COORDREF& to, GX_SHAPE* target) {
  if (int32_t status = sight.look(s)) return status;
  const std::u16string table = table_name(view(filter.id_table));
  const std::vector<LayerPtr> layers = layers_of(s, table);
  if (layers.empty()) return why_not_found(s, GXE_LAYER_NOT_FOUND);
  const LayerPtr same = is_same_name(table, view(searched.info.table))
                            ? layer_of(layers, view(searched.info.spatial_column))
                            : nullptr;
  const LayerPtr& layer = same ? same : layers[0];
  Statement row =
      s.database.prepare("SELECT " + quoted(view(layer->info.spatial_column)) + " FROM " +
                         rows_seen(s, sight, table) + " WHERE " + row_id_of(s, table) + " = ?");
  if (!row.ok()) return s.dbms_error();
  if (!row.bind(1, filter.id).step() || row.is_null(0)) return GXE_ROW_NOT_FOUND;
  StoredShape shape(s, layer);
  const int32_t status = shape.read(row, 0);
  return status ? status : take_filter(*shape.shape(), *layer->info.coordref, to, target);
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
  GX_shape_free(shape_);
}

int32_t SpatialFilter::take(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& layer,
                            const GX_COORDREF& to) {
  GX_shape_free(std::exchange(shape_, nullptr));
  if (int32_t status = GX_shape_create(&to, &shape_)) return status;
  return filter.filter_type == GX_ID_FILTER
             ? take_row(s, sight, filter, layer, to, shape_)
             : take_filter(*filter.shape, *filter.shape->coordref, to, shape_);
}

int32_t SpatialFilter::set(Session& s, Sight& sight, const GX_FILTER& filter, const Layer& layer) {
  const GX_COORDREF& coordref = *layer.info.coordref;
  method_ = filter.method;
  truth_ = filter.truth != 0;
  if (method_ == SM_CBM) {
    if (!filter.cbm_compiled) return GXE_RELATION_SYNTAX;
    relation_ = filter.cbm_compiled;
  }
  int32_t status = take(s, sight, filter, layer, coordref);
  if (status == GXE_COORDINATE_OUT_OF_RANGE) {
    status = make_roomy(coordref, &roomy_);
    if (!status) status = take(s, sight, filter, layer, *roomy_);
  }
  if (status) return status;
  search_.filter = shape_;
  // Nothing meets the envelope of an empty shape.
  GX_ENVELOPE e{GX_EMPTY_MIN, GX_EMPTY_MIN, GX_EMPTY_MAX, GX_EMPTY_MAX};
  GX_shape_get_extent(shape_, 0, &e);
  for (size_t i = 0; const double value : {e.minx, e.miny, e.maxx, e.maxy}) box_[i++] = value;
  return GXE_SUCCESS;
}

// Other relations can hold for shapes that are far apart.
bool SpatialFilter::has_box() const {
  return truth_ && method_ != SM_CBM;
}

bool SpatialFilter::meets_box(const GX_SHAPE& stored) const {
  GX_ENVELOPE e{};
  return GX_shape_get_extent(&stored, 0, &e) == GXE_SUCCESS && box_[2] >= e.minx &&
         box_[0] <= e.maxx && box_[3] >= e.miny && box_[1] <= e.maxy;
}

int32_t SpatialFilter::test(const GX_SHAPE& stored, bool* passes, int32_t* wanted_mask) {
  *passes = true;
  if (wanted_mask) *wanted_mask = 0;
  if (is_box()) return GXE_SUCCESS;  // the query's conditions say it already
  if (method_ <= SM_ENVP_BY_GRID) {
    *passes = meets_box(stored) == truth_;
    return GXE_SUCCESS;
  }
  if (roomy_) {
    GX_SHAPE* made = row_.release();
    const int32_t failed = made ? 0 : TqShapeCreate(roomy_.get(), &made);
    row_.reset(made);
    if (failed || TqShapeChangeCoordRef(&stored, roomy_.get(), nullptr, made))
      return GXE_INVALID_SHAPE;
  }
  const GX_SHAPE& row = roomy_ ? *row_ : stored;
  int32_t mask = 0, dimensions[3][3] = {};
  const int32_t code = TqsSrchComp(&search_, &row, method_, &mask, dimensions);
  if (code != 0 && code != TQ_NOT_RELATED) return GXE_INVALID_SHAPE;
  if (wanted_mask) {
    if (method_ != SM_CBM && TqShapeFindRelation(shape_, &row, dimensions, &mask))
      return GXE_INVALID_SHAPE;
    *wanted_mask = mask;
  }
  const bool holds = code == 0 && (method_ != SM_CBM ||
                                   TqEvaluateRelation(shape_->entity_type, row.entity_type, mask,
                                                      dimensions, relation_.c_str()) == 1);
  *passes = holds == truth_;
  return GXE_SUCCESS;
}

}  // namespace kob::store
