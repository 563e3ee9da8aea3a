// Shapes in another coordinate reference, with their annotations.
#include <cmath>
#include <memory>

#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_relations.h"

using namespace kob;

namespace {

constexpr auto status_of = GXS_map_shape_error_to_client;

struct Target {
  const GX_COORDREF* coordref;
  const KU_GEOGTRAN* geogtran;

  int32_t project(const GX_SHAPE* shape, GX_SHAPE* result) const {
    return status_of(TqShapeChangeCoordRef(shape, coordref, geogtran, result));
  }
};

// What the lengths of an annotation become. They are in the unit of its shape, and how long that is
// elsewhere depends on the place: a short line is projected with the shape and measured there. It
// is taken from the source before anything is written, since source and target may be one.
class Ruler {
 public:
  int32_t take_place(const GX_SHAPE& source);
  int32_t convert(const Target& target, GX_ANNO* anno) const;

 private:
  // The line from the place over these lengths, in the unit of the target.
  int32_t measure(const Target& target, double x, double y, GX_POINT* result) const;

  LibraryShape line_;  // null when there is no place to measure at
};

int32_t Ruler::take_place(const GX_SHAPE& source) {
  const GX_SHAPE* from = source.anno->placement ? source.anno->placement : &source;
  if (TqShapeIsNil(from)) return GXE_SUCCESS;
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(source.coordref, &made)) return status_of(code);
  line_.reset(made);
  if (int32_t code = TqShapeAllocate(made, 2, 0, 0)) return status_of(code);
  made->entity_type = GX_SIMPLE_LINE;
  made->num_points = 2;
  // A curve may have nothing but its description.
  made->points[0] =
      from->points ? from->points[0] : GX_SYSTEM_POINT{from->parametric->x, from->parametric->y};
  return GXE_SUCCESS;
}

int32_t Ruler::measure(const Target& target, double x, double y, GX_POINT* result) const {
  const double units = line_->coordref->xyunits;
  GX_SYSTEM_POINT length{};
  for (const auto& [from, to] : {std::pair{x, &length.x}, {y, &length.y}}) {
    if (int32_t code = TqsValueToSystem(0, units, from, to)) return status_of(code);
  }
  line_->points[1] = {line_->points[0].x + length.x, line_->points[0].y + length.y};
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(nullptr, &made)) return status_of(code);
  const LibraryShape projected(made);
  if (int32_t status = target.project(line_.get(), made)) return status;
  int32_t count = 0;
  if (int32_t code = TqShapeGetNumPoints(made, 1, 1, &count)) return status_of(code);
  if (count != 2) return GXE_FAILED;
  GX_POINT ends[2];
  if (int32_t code = TqShapeGetPoints(made, 1, 0, nullptr, ends, nullptr, nullptr)) {
    return status_of(code);
  }
  *result = {ends[1].x - ends[0].x, ends[1].y - ends[0].y};
  return GXE_SUCCESS;
}

int32_t Ruler::convert(const Target& target, GX_ANNO* anno) const {
  if (!line_) return GXE_SUCCESS;
  GX_POINT length{};
  if (int32_t status = measure(target, 0, anno->height, &length)) return status;
  anno->height = std::hypot(length.x, length.y);
  if (anno->x_offset == 0 && anno->y_offset == 0) return GXE_SUCCESS;
  if (int32_t status = measure(target, anno->x_offset, anno->y_offset, &length)) return status;
  anno->x_offset = length.x;
  anno->y_offset = length.y;
  return GXE_SUCCESS;
}

int32_t change_coordref(const GX_SHAPE* source, const Target& to, GX_SHAPE* target) {
  if (!source || !target) return GXE_BAD_SHAPE;
  if (source->cad) return GXE_SHAPE_HAS_CAD;
  Ruler ruler;
  if (source->anno) {
    if (int32_t status = ruler.take_place(*source)) return status;
  }
  if (int32_t status = to.project(source, target)) return status;
  if (int32_t status = copy_annotation(*source, target)) return status;
  if (!target->anno) return GXE_SUCCESS;
  if (int32_t status = ruler.convert(to, target->anno)) return status;
  for (GX_SHAPE* part : {target->anno->placement, target->anno->leader_line}) {
    if (!part) continue;
    if (int32_t status = to.project(part, part)) return status;
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t GX_shape_change_coordref(const GX_SHAPE* src_shape, const GX_COORDREF* coord_ref,
                                 const KU_GEOGTRAN* geog_tran, GX_SHAPE* tgt_shape) {
  return TRACED(change_coordref(src_shape, {coord_ref, geog_tran}, tgt_shape), IN(src_shape),
                ADR(geog_tran), ADR(tgt_shape), OUT(tgt_shape));
}
