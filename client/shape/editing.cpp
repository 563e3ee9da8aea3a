// Changes to the geometry of shapes.
#include "client/shape/shape.h"
#include "client/trace/traced.h"
#include "kob/shape_editing.h"

using namespace kob;

namespace {

// A CAD system's data describe the geometry that they came with, so that stays.
int32_t check_editable(const GX_SHAPE* shape) {
  // This comes first because the next line reads a field of the shape. A null shape ends here too,
  // with GXE_BAD_SHAPE.
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  // The record alone counts, even if it holds no data; make_nil is less strict.
  return shape->cad ? GXE_SHAPE_HAS_CAD : GXE_SUCCESS;
}

// Runs a function that changes a shape in place. The shape goes first and the other arguments
// follow in the order given; the function's own code is turned into a client status by status_of.
// Pointers among the arguments are handed on without a look at them.
template <class Function, class... Arguments>
int32_t edit(GX_SHAPE* shape, Function function, Arguments... arguments) {
  if (int32_t status = check_editable(shape)) return status;
  return status_of(function(shape, arguments...));
}

// Edits the target by a function that takes another shape first.
template <class Function, class... Arguments>
int32_t edit_with(const GX_SHAPE* source, GX_SHAPE* target, Function function,
                  Arguments... arguments) {
  // Only null is refused for the source here; whether it is active is left to the function or to
  // the caller, as in replace_part.
  if (!source) return GXE_BAD_SHAPE;
  if (int32_t status = check_editable(target)) return status;
  // The target is checked above but not added to the call, since its place differs: TqShapeAddPart
  // takes it second, TqShapeInsertPart third. Callers therefore name it twice, once to be checked
  // and once among the arguments.
  return status_of(function(source, arguments...));
}

// Stands apart from edit because a missing list has an error of its own. The shape is checked
// first, so a bad shape is reported even if the list is null as well.
int32_t add_island(GX_SHAPE* shape, const GX_KOBPOINT* points, int32_t count) {
  if (int32_t status = check_editable(shape)) return status;
  return points ? status_of(TqShapeAddIsland(shape, points, count)) : GXE_NULL_POINTER;
}

// Replaces a part and passes the source's annotation on to the target. The annotation is copied
// before the target is touched, so that a failed copy leaves the target as it was, and it is given
// away only once the geometry has been replaced.
int32_t replace_part(const GX_SHAPE* source, int32_t part, GX_SHAPE* target) {
  if (!TqsShapeIsActive(source)) return GXE_BAD_SHAPE;
  Attachments attachments;
  if (int32_t status = attachments.copy_anno(source->anno)) return status;
  if (int32_t status = edit_with(source, target, TqShapeReplacePart, part, target)) return status;
  attachments.give(target);
  return GXE_SUCCESS;
}

// Empties a shape. Only null is refused at the start, so a shape that check_editable would call
// inactive still gets to TqShapeMakeNil.
int32_t make_nil(GX_SHAPE* shape) {
  if (!shape) return GXE_BAD_SHAPE;
  // Here a CAD record without data does not count.
  if (shape->cad && shape->cad->data_size != 0) return GXE_SHAPE_HAS_CAD;
  return status_of(TqShapeMakeNil(shape));
}

// The annotation's shapes lie in the same reference.
int32_t set_coordref(GX_SHAPE* shape, const GX_COORDREF* coordref) {
  if (int32_t status = check_editable(shape)) return status;
  // The new reference goes to a copy of the annotation. If a step below fails, the shape keeps its
  // old annotation, still in the old reference.
  Attachments attachments;
  if (int32_t status = attachments.copy_anno(shape->anno)) return status;
  if (attachments.anno) {
    for (GX_SHAPE* part : {attachments.anno->placement, attachments.anno->leader_line}) {
      // An annotation may lack its placement or its leader line.
      if (!part) continue;
      if (int32_t code = TqShapeSetCoordRef(part, coordref)) return status_of(code);
    }
  }
  // The shape itself comes after its annotation's parts: once this call has succeeded, all that
  // remains is to swap in the finished copy.
  if (int32_t code = TqShapeSetCoordRef(shape, coordref)) return status_of(code);
  attachments.give(shape);
  return GXE_SUCCESS;
}

// Tells whether a shape is valid, and treats points in the wrong order as an answer, not as an
// error.
int32_t test(const GX_SHAPE* shape, int32_t* needs_reordering) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!needs_reordering) return GXE_NULL_POINTER;
  // Whatever TqShapeTest leaves in the caller's variable is overwritten by the next line, so the
  // flag is 1 for TQ_NEEDS_REORDERING and 0 for any other code.
  const int32_t code = TqShapeTest(shape, needs_reordering);
  *needs_reordering = code == TQ_NEEDS_REORDERING;
  // Wrong order gives success with the flag at 1; a self-intersection, for example, gives its
  // error with the flag at 0.
  return *needs_reordering ? GXE_SUCCESS : status_of(code);
}

// Repairs into a second shape and copies that back only on success, so the caller's shape stays as
// it is when the repair fails or finds nothing to do.
int32_t repair(GX_SHAPE* shape, int32_t* no_change) {
  if (!shape) return GXE_BAD_SHAPE;
  if (!no_change) return GXE_NULL_POINTER;
  GX_SHAPE* made = nullptr;
  if (int32_t code = TqShapeCreate(shape->coordref, &made)) return status_of(code);
  // Frees the second shape on every return below.
  const std::unique_ptr<GX_SHAPE, void (*)(GX_SHAPE*)> repaired(made, TqShapeFree);
  // Any code but 0 sets the flag, failures included, because the shape is then unchanged.
  // TQ_NO_CHANGE is success with 1, TQ_NO_AREA an error with 1.
  const int32_t code = TqShapeRepair(shape, made);
  *no_change = code != 0;
  if (code == TQ_NO_CHANGE) return GXE_SUCCESS;
  if (code == TQ_NO_AREA) return GXE_SHELL_HAS_NO_AREA;
  // With code 0 the status is that of copying the result back; the flag is already 0 by then.
  return status_of(code ? code : TqShapeDuplicate(made, shape));
}

}  // namespace

int32_t GX_shape_add_part(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape) {
  return TRACED(edit_with(src_shape, tgt_shape, TqShapeAddPart, tgt_shape, 1), IN(src_shape),
                IN(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_insert_part(const GX_SHAPE* src_shape, int32_t part_num, GX_SHAPE* tgt_shape) {
  return TRACED(edit_with(src_shape, tgt_shape, TqShapeInsertPart, part_num, tgt_shape),
                IN(src_shape), IN(part_num), IN(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_replace_part(const GX_SHAPE* src_shape, int32_t part_num, GX_SHAPE* tgt_shape) {
  // Goes through replace_part, not straight to edit_with, so that the annotation comes along.
  return TRACED(replace_part(src_shape, part_num, tgt_shape), IN(src_shape), IN(part_num),
                IN(tgt_shape), OUT(tgt_shape));
}
int32_t GX_shape_delete_part(GX_SHAPE* shape, int32_t part_num) {
  return TRACED(edit(shape, TqShapeDeletePart, part_num), IN(shape), IN(part_num));
}

int32_t GX_shape_add_island(GX_SHAPE* shape, const GX_KOBPOINT* pointlist, int32_t num_pts) {
  return TRACED(add_island(shape, pointlist, num_pts), IN(shape), ADR(pointlist), IN(num_pts));
}
int32_t GX_shape_delete_island(GX_SHAPE* shape, const GX_POINT* pt) {
  return TRACED(edit(shape, TqShapeDeleteIsland, pt), IN(shape), IN(pt));
}

int32_t GX_shape_delete_point(GX_SHAPE* shape, const GX_KOBPOINT* pt) {
  return TRACED(edit(shape, TqShapeDeletePoint, pt), IN(shape), IN(pt));
}
int32_t GX_shape_move_point(GX_SHAPE* shape, const GX_KOBPOINT* from_pt, const GX_KOBPOINT* to_pt) {
  return TRACED(edit(shape, TqShapeMovePoint, from_pt, to_pt), IN(shape), IN(from_pt), IN(to_pt));
}

int32_t GX_shape_delete_path(GX_SHAPE* shape, const GX_KOBPOINT* firstpt, const GX_KOBPOINT* midpt,
                             const GX_KOBPOINT* lastpt) {
  return TRACED(edit(shape, TqShapeDeletePath, firstpt, midpt, lastpt), IN(shape), IN(firstpt),
                IN(midpt), IN(lastpt));
}
int32_t GX_shape_change_path(GX_SHAPE* shape, const GX_KOBPOINT* firstpt, const GX_KOBPOINT* midpt,
                             const GX_KOBPOINT* lastpt, const GX_KOBPOINT* pointlist,
                             int32_t num_pts) {
  return TRACED(edit(shape, TqShapeChangePath, firstpt, midpt, lastpt, pointlist, num_pts),
                IN(shape), IN(firstpt), IN(midpt), IN(lastpt), ADR(pointlist), IN(num_pts));
}
int32_t GX_shape_replace_path_with_arc(GX_SHAPE* shape, const GX_KOBPOINT* first_pt,
                                       const GX_KOBPOINT* mid_pt, const GX_KOBPOINT* last_pt,
                                       double radius, int32_t arc_segs) {
  return TRACED(edit(shape, TqShapeReplacePathWithArc, first_pt, mid_pt, last_pt, radius, arc_segs),
                IN(shape), IN(first_pt), IN(mid_pt), IN(last_pt), IN(radius), IN(arc_segs));
}
int32_t GX_shape_extend_line(GX_SHAPE* shape, const GX_KOBPOINT* endpoint,
                             const GX_KOBPOINT* pointlist, int32_t num_pts) {
  return TRACED(edit(shape, TqShapeExtendLine, endpoint, pointlist, num_pts), IN(shape),
                IN(endpoint), IN(num_pts));
}
int32_t GX_shape_make_nil(GX_SHAPE* shape) {
  // Does not use edit, whose rule on CAD records is stricter.
  return TRACED(make_nil(shape), IN(shape));
}

int32_t GX_shape_set_coordref(GX_SHAPE* shape, const GX_COORDREF* coord_ref) {
  return TRACED(set_coordref(shape, coord_ref), IN(shape), IN(coord_ref));
}

int32_t GX_shape_test(const GX_SHAPE* shape, int32_t* needs_reordering) {
  return TRACED(test(shape, needs_reordering), IN(shape), ADR(needs_reordering), OUT(shape),
                OUT_AS(bool, needs_reordering));
}
int32_t GX_shape_repair(GX_SHAPE* shape, int32_t* no_change) {
  return TRACED(repair(shape, no_change), IN(shape), ADR(no_change), OUT(shape),
                OUT_AS(bool, no_change));
}
