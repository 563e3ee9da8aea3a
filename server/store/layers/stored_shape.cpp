#include "server/store/layers/stored_shape.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/feature/feature.h"
#include "base/geometry/project.h"
#include "base/geometry/tq.h"
#include "base/geometry/units.h"
#include "base/system/out_of_memory.h"
#include "client/shape/shape.h"
#include "kob/shape_relations.h"

namespace kob::store {
namespace {

// References come with their system as a text, of which the system is made only where it is needed.
std::string system_text(const GX_COORDREF& coordref) {
  return coordref.description ? coordref.description : "";
}

void drop(int64_t*& values) {
  std::free(std::exchange(values, nullptr));
}

}  // namespace

int32_t copy_with_system(const GX_COORDREF& coordref, OwnCoordref* copy) {
  GX_COORDREF* made = nullptr;
  if (TqCoordRefCreate(&made)) return GXE_OUT_OF_MEMORY;
  copy->reset(made);
  if (TqCoordRefDuplicate(&coordref, made)) return GXE_OUT_OF_MEMORY;
  if (made->coordsys) return GXE_SUCCESS;
  const std::string text = system_text(coordref);
  return text.empty() ? GXE_SUCCESS
                      : GXS_map_shape_error_to_kob(TqCoordRefSetByDescription(made, text.c_str()));
}

int32_t ReferenceChange::set(const GX_COORDREF& from, const GX_COORDREF& to) {
  to_ = &to;
  if (system_text(from) == system_text(to) && TqCoordRefIsEqualEx(&from, &to, 0))
    return GXE_SUCCESS;
  const int32_t status = copy_with_system(from, &own_from_);
  return status ? status : copy_with_system(to, &own_to_);
}

template <class Take>
int32_t ReferenceChange::take_with(const GX_SHAPE& shape, GX_SHAPE* target, Take&& take) const {
  if (!own_to_) return GX_shape_duplicate(&shape, target);
  GX_SHAPE source = shape;  // with its reference lent
  source.coordref = own_from_.get();
  if (int32_t status = take(&source, own_to_.get())) return status;
  // As the shapes have it that are compared with it.
  return GXS_map_shape_error_to_kob(TqCoordRefDuplicate(to_, target->coordref));
}

int32_t ReferenceChange::take(const GX_SHAPE& shape, GX_SHAPE* target) const {
  return take_with(shape, target, [&](const GX_SHAPE* source, const GX_COORDREF* to) {
    return GX_shape_change_coordref(source, to, nullptr, target);
  });
}

int32_t ReferenceChange::take_edges(const GX_SHAPE& shape, GX_SHAPE* target) const {
  return take_with(shape, target, [&](const GX_SHAPE* source, const GX_COORDREF* to) {
    return GXS_map_shape_error_to_kob(TqsProjectWithEdges(source, to, target));
  });
}

int32_t ReferenceChange::take_whole(const GX_SHAPE& shape, GX_SHAPE* target) const {
  return take_with(shape, target, [&](const GX_SHAPE* source, const GX_COORDREF* to) {
    return GXS_map_shape_error_to_kob(TqsProjectWhole(source, to, target));
  });
}

int32_t take_edges(const GX_SHAPE& shape, const GX_COORDREF& from, const GX_COORDREF& to,
                   GX_SHAPE* target) {
  ReferenceChange change;
  const int32_t status = change.set(from, to);
  return status ? status : change.take_edges(shape, target);
}

int32_t take_whole(const GX_SHAPE& shape, const GX_COORDREF& from, const GX_COORDREF& to,
                   GX_SHAPE* target) {
  ReferenceChange change;
  const int32_t status = change.set(from, to);
  return status ? status : change.take_whole(shape, target);
}

int32_t make_roomy(const GX_COORDREF& layer, OwnCoordref* roomy) {
  if (int32_t status = copy_coordref(&layer, *roomy)) return status;
  GX_COORDREF& made = **roomy;
  if (layer.description && !(made.description = strdup(layer.description)))
    return GXE_OUT_OF_MEMORY;
  // A power of two, beside which origins keep their digits. More room would cost whole units.
  const auto reach = [](double units) { return std::exp2(std::floor(48 - std::log2(units))); };
  made.falsex -= reach(made.xyunits);
  made.falsey -= reach(made.xyunits);
  made.falsez -= reach(made.zunits);
  made.falsem -= reach(made.munits);
  made.flags |= shape::kIsRoomy;
  return GXE_SUCCESS;
}

bool lacks_memory(int32_t status) {
  return status == GXE_OUT_OF_MEMORY || status == GXE_OUT_OF_SERVER_MEMORY ||
         status == kob::kNoMemory;
}
bool is_of_no_query(int32_t status) {
  return status && !lacks_memory(status);
}

StoredShape::~StoredShape() {
  GX_shape_free(shape_);
}

int32_t StoredShape::read(std::string_view value) {
  StoredFeature feature;
  const int32_t status = find(value, &feature);
  return status ? status : take(feature);
}

int32_t StoredShape::take(const StoredFeature& feature) {
  if (!shape_)
    if (int32_t status = GX_shape_create(layer_->info.coordref, &shape_)) return status;
  if (int32_t status = take_feature(feature, shape_)) return status;
  // Heights and measures of the shape before are no part of this one.
  const uint32_t contents = GXS_comp_feature_get_eflags(shape_);
  if (!(contents & GX_3D_MASK)) drop(shape_->z);
  if (!(contents & GX_MEASURE_MASK)) drop(shape_->m);
  if (int32_t status = GXS_feature_uncompress(1, shape_, &layer_->info)) return status;
  TqsShapeSetCalcFlags(shape_, 0);  // what was computed is of the last shape
  // A circle is kept without its points. Who reads rows takes them as they are, and may copy the
  // record, so they are there from the start.
  return GXS_map_shape_error_to_kob(TqsShapeGenerateParametricPts(shape_));
}

}  // namespace kob::store
