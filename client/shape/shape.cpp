/*
 * Creates, copies and frees shapes along with their annotation and CAD data, which the shape
 * library's own calls leave to this code. The exported functions at the end hand over to the local
 * ones above, several of them through TRACED. Whatever replaces an attachment first makes a full
 * copy in an Attachments and swaps it in as the last step, so an early return frees the copy and
 * leaves the shape alone. Codes of the shape library are mapped before they reach the caller.
 */
#include "client/shape/shape.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/geometry/tq.h"
#include "base/system/record_tags.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

int32_t create(const GX_COORDREF* coordref, GX_SHAPE** shape) {
  if (!shape) return GXE_NULL_POINTER;
  return GXS_map_shape_error_to_client(TqShapeCreate(coordref, shape));
}

void free_shape(GX_SHAPE* shape) {
  // Null, inactive and read-only shapes are left alone.
  if (!shape || !TqsShapeIsActive(shape) || TqShapeIsReadOnly(shape)) return;
  // The compressed data and the attachments go first, while the record that points to them still
  // exists.
  std::free(shape->compressed);
  clear_attachments(shape);
  TqShapeFree(shape);
}

// Growing keeps what the buffer holds, so the data are replaced only once there is room.
int32_t copy_cad(const GX_CAD& source, GX_CAD* target) {
  if (int32_t status = GXS_cad_allocate_buffer(target, source.data_size)) return status;
  target->data_size = source.data_size;
  std::memmove(target->data, source.data, source.data_size);
  return GXE_SUCCESS;
}

// Takes null, so the old value of a swap can be passed without a test.
void free_cad(GX_CAD* cad) {
  if (!cad) return;
  std::free(cad->data);
  record::release(cad);
}

int32_t duplicate(const GX_SHAPE* source, GX_SHAPE* target) {
  if (!TqsShapeIsActive(source) || !target) return GXE_BAD_SHAPE;
  Attachments attachments;
  if (int32_t status = attachments.copy_anno(source->anno)) return status;
  if (int32_t status = attachments.copy_cad(source->cad)) return status;
  if (int32_t code = TqShapeDuplicate(source, target)) return GXS_map_shape_error_to_client(code);
  // A source without annotation or CAD data leaves null here, so the target loses those it had.
  attachments.give(target);
  return GXE_SUCCESS;
}

void free_array(int32_t count, GX_SHAPE** shapes) {
  if (!shapes || count < 1) return;
  // The first pointer is also the start of the one block that holds all records, as make_array
  // lays them out. Each record's contents are therefore freed in place and the block once; an
  // array of separately created shapes must not come here.
  if (GX_SHAPE* block = shapes[0]) {
    for (int32_t i = 0; i < count; ++i) {
      std::free(block[i].compressed);
      clear_attachments(&block[i]);
      TqsShapeFree(&block[i]);
    }
    std::free(block);
  }
  std::free(shapes);
}

int32_t check_attachable(const GX_SHAPE* shape) {
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  return TqShapeIsReadOnly(shape) ? GXE_SHAPE_IS_READ_ONLY : GXE_SUCCESS;
}

int32_t get_anno(const GX_SHAPE* shape, GX_ANNO* anno) {
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  // The caller's record is checked before the shape's annotation is looked for, so an invalid one
  // is reported even when there is nothing to copy.
  if (int32_t status = record::check(anno)) return status;
  return shape->anno ? for_client(GXS_anno_copy(shape->anno, anno)) : GXE_NO_ANNOTATION;
}

int32_t set_anno(GX_SHAPE* shape, const GX_ANNO* anno) {
  if (int32_t status = check_attachable(shape)) return status;
  Attachments made;
  if (anno) {
    if (int32_t status = record::check(anno)) return status;
    // The leader line decides the reference if there is one, else the placement. An annotation
    // with neither is taken without this comparison.
    const GX_SHAPE* place = anno->leader_line ? anno->leader_line : anno->placement;
    if (place && !TqCoordRefIsEqual(place->coordref, shape->coordref)) {
      return GXE_INCOMPATIBLE_COORDREFS;
    }
    if (int32_t status = made.copy_anno(anno)) return status;
  }
  // Null for the new annotation leaves the copy empty, and the swap then removes the old one. As
  // the copy is complete by now, the source may even be the annotation being freed.
  GXS_anno_free(std::exchange(shape->anno, made.anno.release()));
  return GXE_SUCCESS;
}

int32_t has_anno(const GX_SHAPE* shape) {
  return TqsShapeIsActive(shape) && shape->anno;
}

int32_t has_cad(const GX_SHAPE* shape) {
  // A record with a size of 0 counts as none, because set_cad removes data by setting just the
  // size.
  return TqsShapeIsActive(shape) && shape->cad && shape->cad->data_size != 0;
}

int32_t get_cad(const GX_SHAPE* shape, GX_CAD* cad) {
  if (!TqsShapeIsActive(shape)) return GXE_BAD_SHAPE;
  if (int32_t status = record::check(cad)) return status;
  return has_cad(shape) ? copy_cad(*shape->cad, cad) : GXE_NO_CAD;
}

int32_t set_cad(GX_SHAPE* shape, const GX_CAD* cad) {
  if (int32_t status = check_attachable(shape)) return status;
  if (cad && cad->data_size != 0) {
    if (int32_t status = record::check(cad)) return status;
    // A negative size must be refused here: Attachments::copy_cad takes it for no data and
    // succeeds, and the swap would then drop what the shape has.
    if (cad->data_size < 0 || !cad->data) return GXE_INVALID_PARAMETER;
    Attachments made;
    if (int32_t status = made.copy_cad(cad)) return status;
    free_cad(std::exchange(shape->cad, made.cad.release()));
    return GXE_SUCCESS;
  }
  // Null or empty data clear the shape's. The record and its buffer stay, ready for the next data
  // that fit.
  if (shape->cad) shape->cad->data_size = 0;
  return GXE_SUCCESS;
}

int32_t make_array(int32_t count, GX_SHAPE** result, GX_SHAPE*** shapes) {
  *shapes = nullptr;
  if (count < 1) return GXE_SUCCESS;
  auto** array = static_cast<GX_SHAPE**>(std::calloc(count, sizeof(GX_SHAPE*)));
  // Zeroed records matter for the clean-up: if the third of five copies fails, free_array still
  // walks over the last two, which must hold null pointers.
  auto* block = static_cast<GX_SHAPE*>(std::calloc(count, sizeof(GX_SHAPE)));
  int32_t code = array && block ? 0 : TQ_OUT_OF_MEMORY;
  for (int32_t i = 0; !code && i < count; ++i) {
    array[i] = &block[i];
    code = TqsShapeDuplicate(result[i], array[i]);
  }
  if (!code) {
    *shapes = array;
  } else if (array && block) {
    array[0] = block;
    free_array(count, array);
  } else {
    // At least one of the two allocations failed, and free accepts null for it.
    std::free(array);
    std::free(block);
  }
  return GXS_map_shape_error_to_client(code);
}

}  // namespace

namespace kob {

int32_t Attachments::copy_anno(const GX_ANNO* source) {
  if (!source) return GXE_SUCCESS;
  GX_ANNO* made = nullptr;
  if (int32_t status = GXS_anno_create(&made)) return for_client(status);
  // Owned before it is filled, so a copy that fails halfway is freed with the Attachments.
  anno.reset(made);
  return for_client(GXS_anno_copy(source, made));
}

int32_t Attachments::copy_cad(const GX_CAD* source) {
  if (!source || source->data_size <= 0) return GXE_SUCCESS;
  GX_CAD* made = nullptr;
  if (int32_t status = record::create(&made)) return status;
  cad.reset(made);
  // The qualifier is needed because the member of the same name hides the function above.
  return ::copy_cad(*source, made);
}

void Attachments::give(GX_SHAPE* shape) {
  // Releasing hands over ownership, so the destructor frees nothing that the shape now holds. An
  // empty Attachments thus clears the shape, which is how clear_attachments works.
  GXS_anno_free(std::exchange(shape->anno, anno.release()));
  free_cad(std::exchange(shape->cad, cad.release()));
}

}  // namespace kob

int32_t GXS_cad_allocate_buffer(GX_CAD* cad, int32_t size) {
  if (int32_t status = record::check(cad)) return status;
  // The buffer never shrinks, and data_size is left to the caller.
  if (size <= cad->capacity) return GXE_SUCCESS;
  // The result goes to a separate pointer because realloc leaves the old block valid when it
  // fails. Growing from 8 to 20 bytes then clears bytes 8 to 19 and keeps the first 8.
  void* grown = std::realloc(cad->data, size);
  if (!grown) return GXE_OUT_OF_MEMORY;
  cad->data = static_cast<uint8_t*>(grown);
  // Some read the buffer to its end.
  std::memset(cad->data + cad->capacity, 0, size - cad->capacity);
  cad->capacity = size;
  return GXE_SUCCESS;
}

int32_t GXS_initialize_cad(GX_CAD* cad) {
  *cad = {};
  // Comes after the reset, which would wipe the tag. A buffer that the record held before is not
  // freed, only forgotten.
  record::set_tag(cad);
  return GXE_SUCCESS;
}

int32_t GXS_cad_info_ok(const GX_CAD* cad) {
  return record::check(cad);
}

int32_t GXS_map_shape_error_to_client(int32_t code) {
  return for_client(GXS_map_shape_error_to_kob(code));
}

int32_t GXS_shape_array_from_result(int32_t count, GX_SHAPE** result, GX_SHAPE*** shapes) {
  // The shapes are duplicated into the new block, so the library's array can be freed right after,
  // whether or not that worked.
  const int32_t status = make_array(count, result, shapes);
  TqShapeFreeArray(count, result);
  return status;
}

int32_t GX_shape_create(const GX_COORDREF* coord_ref, GX_SHAPE** shape) {
  return TRACED(create(coord_ref, shape), ADR(coord_ref), OPAQUE("GX_SHAPE", shape), NEW(shape));
}
void GX_shape_free(GX_SHAPE* shape) {
  TRACED(free_shape(shape), IN(shape));
}
int32_t GX_shape_duplicate(const GX_SHAPE* src_shape, GX_SHAPE* tgt_shape) {
  return TRACED(duplicate(src_shape, tgt_shape), IN(src_shape), ADR(tgt_shape), OUT(tgt_shape));
}
void GX_shape_free_array(int32_t num_shapes, GX_SHAPE** shapelist) {
  TRACED(free_array(num_shapes, shapelist), IN(num_shapes), OPAQUE("GX_SHAPE", shapelist));
}

int32_t GX_shape_get_anno(const GX_SHAPE* shape, GX_ANNO* anno) {
  return TRACED(get_anno(shape, anno), IN(shape), ADR(anno), OUT(anno));
}
int32_t GX_shape_set_anno(GX_SHAPE* shape, const GX_ANNO* anno) {
  return set_anno(shape, anno);
}
int32_t GX_shape_has_anno(const GX_SHAPE* shape) {
  return TRACED(has_anno(shape), IN(shape));
}
int32_t GX_shape_get_cad(const GX_SHAPE* shape, GX_CAD* cad) {
  return TRACED(get_cad(shape, cad), ADR(shape), ADR(cad), OUT(cad));
}
int32_t GX_shape_set_cad(GX_SHAPE* shape, const GX_CAD* cad) {
  return TRACED(set_cad(shape, cad), IN(shape), IN(cad));
}
// Gives 0 for an inactive shape too, not an error code.
int32_t GX_shape_has_cad(const GX_SHAPE* shape) {
  return TRACED(has_cad(shape), IN(shape));
}

int32_t GX_cad_create(GX_CAD** cad) {
  return TRACED(record::create(cad), OPAQUE("GX_CAD", cad), NEW(cad));
}
// Attachments also frees its CAD data through this function.
void GX_cad_free(GX_CAD* cad) {
  free_cad(cad);
}
