/*
 * Creates, copies, reads, changes and frees GX_ANNO records, which own up to three heap parts: an
 * alignment record, a leader line and a placement shape. The GXS_ functions serve the library
 * itself and report a lack of memory as kNoMemory, which for_client() turns into the public code
 * on the way out through the GX_ functions. Both shapes are copies of what the caller passed, and
 * setting one requires it to have the coordinate reference of the other.
 */
#include "client/shape/anno.h"

#include <cstdlib>
#include <cstring>
#include <utility>

#include "base/geometry/tq.h"
#include "base/system/out_of_memory.h"
#include "base/system/record_tags.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

// The default of a new record. Zero, which clearing the memory leaves, is outside the 1 to 9 that
// GX_anno_set_justification() accepts.
constexpr int32_t kLowerLeft = 7;

using Part = GX_SHAPE* GX_ANNO::*;

// Replaces the part only once its copy is complete, so a failed copy leaves the old one. With a
// null source the copy stays empty, and the exchange stores null and frees what was there.
int32_t copy_part(const GX_SHAPE* source, GX_SHAPE** target) {
  LibraryShape copy;
  if (source) {
    if (int32_t code = copy_shape(source, &copy)) return GXS_map_shape_error_to_kob(code);
  }
  TqShapeFree(std::exchange(*target, copy.release()));
  return GXE_SUCCESS;
}

// Sets one of the two shapes; other is the one it must agree with. A nil shape removes the part
// before any reference is compared, while a null pointer is an error. The old value of the part is
// not compared, so a lone shape can be replaced by one with another reference.
int32_t set_part(GX_ANNO* anno, Part part, Part other, const GX_SHAPE* shape) {
  if (int32_t status = record::check(anno)) return status;
  if (!shape) return GXE_BAD_SHAPE;
  if (TqShapeIsNil(shape)) return copy_part(nullptr, &(anno->*part));
  if (anno->*other && !TqCoordRefIsEqual(shape->coordref, (anno->*other)->coordref)) {
    return GXE_INCOMPATIBLE_COORDREFS;
  }
  return copy_part(shape, &(anno->*part));
}

// A part that is not set comes back as a nil shape, which set_part() takes as a removal, so a
// value read can be written back.
int32_t get_part(const GX_ANNO* anno, Part part, GX_SHAPE* shape) {
  if (int32_t status = record::check(anno)) return status;
  if (!shape) return GXE_BAD_SHAPE;
  return GXS_map_shape_error_to_client(anno->*part ? TqShapeDuplicate(anno->*part, shape)
                                                   : TqShapeMakeNil(shape));
}

// Expects the part pointers of target to be null, since the alignment pointer is overwritten
// without a free. It may stop halfway, and the caller then has to free what has been made.
int32_t copy_parts(const GX_ANNO& source, GX_ANNO* target) {
  if (source.alignment) {
    if (int32_t status = GXS_anno_alignment_alloc(&target->alignment)) return status;
    *target->alignment = *source.alignment;
  }
  if (int32_t status = copy_part(source.leader_line, &target->leader_line)) return status;
  return copy_part(source.placement, &target->placement);
}

// Leaves leader_line and placement pointing at freed shapes, so a caller must overwrite or drop
// the record right after.
void free_parts(GX_ANNO* anno) {
  TqShapeFree(anno->placement);
  TqShapeFree(anno->leader_line);
  GXS_anno_alignment_free(&anno->alignment);
}

int32_t create(GX_ANNO** anno) {
  return for_client(GXS_anno_create(anno));
}

int32_t duplicate(const GX_ANNO* source, GX_ANNO* target) {
  if (int32_t status = record::check(source)) return status;
  if (int32_t status = record::check(target)) return status;
  return for_client(GXS_anno_copy(source, target));
}

// An annotation without an alignment record reads as 0, the same as one whose alignment record is
// new.
int32_t get_alignment(const GX_ANNO* anno, int32_t* alignment) {
  if (!anno) return GXE_BAD_ANNO;
  if (!alignment) return GXE_INVALID_PARAMETER;
  *alignment = anno->alignment ? anno->alignment->Align : 0;
  return GXE_SUCCESS;
}

int32_t set_alignment(GX_ANNO* anno, int32_t alignment) {
  constexpr int32_t kLast = 4;
  if (!anno) return GXE_BAD_ANNO;
  // The record comes first: stored features have one also where the value was refused.
  if (!anno->alignment) {
    if (int32_t status = GXS_anno_alignment_alloc(&anno->alignment)) return for_client(status);
  }
  // A refused value keeps the old one, or the 0 of a record just made above.
  if (alignment < 0 || alignment > kLast) return GXE_INVALID_PARAMETER;
  anno->alignment->Align = alignment;
  return GXE_SUCCESS;
}

// Two values that go together.
using Pair = double GX_ANNO::*;

int32_t get_pair(const GX_ANNO* anno, Pair first, Pair second, double* a, double* b) {
  if (int32_t status = record::check(anno)) return status;
  if (!a || !b) return GXE_NULL_POINTER;
  *a = anno->*first;
  *b = anno->*second;
  return GXE_SUCCESS;
}

// The caller works out valid, as the limits differ by pair. Both values are written or neither, so
// a pair never mixes old and new.
int32_t set_pair(GX_ANNO* anno, Pair first, Pair second, double a, double b, bool valid) {
  if (int32_t status = record::check(anno)) return status;
  if (!valid) return GXE_INVALID_PARAMETER;
  anno->*first = a;
  anno->*second = b;
  return GXE_SUCCESS;
}

// Tests the record before the value, so a bad record is reported even when the value is bad too.
int32_t set_number(GX_ANNO* anno, int32_t GX_ANNO::*field, int32_t value, bool valid) {
  if (int32_t status = record::check(anno)) return status;
  return valid ? record::set(anno, field, value) : GXE_INVALID_PARAMETER;
}

}  // namespace

int32_t GXS_anno_info_ok(const GX_ANNO* anno) {
  return record::check(anno);
}

// Clears without freeing, since the memory may hold anything, even bytes that look like pointers.
// On a record that already owns parts this would lose them.
int32_t GXS_initialize_anno(GX_ANNO* anno) {
  std::memset(static_cast<void*>(anno), 0, sizeof *anno);
  anno->justification = kLowerLeft;
  record::set_tag(anno);
  return GXE_SUCCESS;
}

int32_t GXS_anno_create(GX_ANNO** anno) {
  if (int32_t status = record::create(anno, kNoMemory)) return status;
  (*anno)->justification = kLowerLeft;
  return GXE_SUCCESS;
}

void GXS_anno_free(GX_ANNO* anno) {
  if (!anno) return;
  free_parts(anno);
  record::release(anno);
}

int32_t GXS_anno_alignment_alloc(GX_ANNO_ALIGNMENT** alignment) {
  *alignment = static_cast<GX_ANNO_ALIGNMENT*>(std::calloc(1, sizeof(GX_ANNO_ALIGNMENT)));
  return *alignment ? GXE_SUCCESS : kNoMemory;
}

void GXS_anno_alignment_free(GX_ANNO_ALIGNMENT** alignment) {
  if (!alignment) return;
  std::free(*alignment);
  *alignment = nullptr;
}

// Builds the whole copy aside and touches the target only after the last step that can fail, so a
// failure leaves the target as it was.
int32_t GXS_anno_copy(const GX_ANNO* source, GX_ANNO* target) {
  if (source == target) return GXE_SUCCESS;
  GX_ANNO copy = *source;
  // The plain copy shares its pointers with the source. Clearing them keeps free_parts() on the
  // failure path from freeing the source's own parts.
  copy.alignment = nullptr;
  copy.leader_line = copy.placement = nullptr;
  if (int32_t status = copy_parts(*source, &copy)) {
    free_parts(&copy);
    return status;
  }
  // Frees what the target's pointers name, which is why stray bytes in the target are not allowed
  // but zeros are.
  free_parts(target);
  *target = copy;
  record::set_tag(target);
  return GXE_SUCCESS;
}

int32_t GXS_anno_set_leader(GX_ANNO* anno, const GX_SHAPE* leader) {
  return set_part(anno, &GX_ANNO::leader_line, &GX_ANNO::placement, leader);
}
int32_t GXS_anno_set_placement(GX_ANNO* anno, const GX_SHAPE* placement) {
  return set_part(anno, &GX_ANNO::placement, &GX_ANNO::leader_line, placement);
}

// Counts allocated points at 16 bytes each, and 8 more for each of z and m. Two plain lines of 2
// points add 2 * (336 + 2 * 16), or 736 bytes, to the record. What is no record counts as 0.
int32_t GXS_anno_size(const GX_ANNO* anno) {
  if (record::check(anno)) return 0;
  constexpr int32_t kShape = 336;  // a shape of the library and its coordinate reference
  int32_t size = sizeof(GX_ANNO) + (anno->alignment ? sizeof(GX_ANNO_ALIGNMENT) : 0);
  for (const GX_SHAPE* part : {anno->leader_line, anno->placement}) {
    if (part)
      size += kShape + part->allocated_points * (16 + (part->z ? 8 : 0) + (part->m ? 8 : 0));
  }
  return size;
}

int32_t GX_anno_create(GX_ANNO** anno) {
  return TRACED(create(anno), OPAQUE("GX_ANNO", anno), NEW(anno));
}
void GX_anno_free(GX_ANNO* anno) {
  GXS_anno_free(anno);
}
int32_t GX_anno_duplicate(const GX_ANNO* src_anno, GX_ANNO* tgt_anno) {
  return TRACED(duplicate(src_anno, tgt_anno), IN(src_anno), ADR(tgt_anno), OUT(tgt_anno));
}

int32_t GX_anno_get_alignment(const GX_ANNO* annotation, int32_t* alignment) {
  return TRACED(get_alignment(annotation, alignment), ADR(annotation), ADR(alignment),
                OUT_ADR(alignment));
}
int32_t GX_anno_set_alignment(GX_ANNO* annotation, int32_t alignment) {
  return TRACED(set_alignment(annotation, alignment), ADR(annotation), IN(alignment));
}

int32_t GX_anno_get_justification(const GX_ANNO* anno, int32_t* justification) {
  return TRACED(record::get(anno, &GX_ANNO::justification, justification), ADR(anno),
                ADR(justification), OUT(justification));
}
int32_t GX_anno_set_justification(GX_ANNO* anno, int32_t justification) {
  return TRACED(set_number(anno, &GX_ANNO::justification, justification,
                           justification >= 1 && justification <= 9),
                ADR(anno), IN(justification));
}
int32_t GX_anno_get_level(const GX_ANNO* anno, int32_t* level) {
  return TRACED(record::get(anno, &GX_ANNO::level, level), ADR(anno), ADR(level), OUT(level));
}
int32_t GX_anno_set_level(GX_ANNO* anno, int32_t level) {
  return TRACED(set_number(anno, &GX_ANNO::level, level, level >= 0), ADR(anno), IN(level));
}
int32_t GX_anno_get_symbol(const GX_ANNO* anno, int32_t* symbol) {
  return TRACED(record::get(anno, &GX_ANNO::symbol, symbol), ADR(anno), ADR(symbol), OUT(symbol));
}
int32_t GX_anno_set_symbol(GX_ANNO* anno, int32_t symbol) {
  return TRACED(record::set(anno, &GX_ANNO::symbol, symbol), ADR(anno), IN(symbol));
}

int32_t GX_anno_get_offset(const GX_ANNO* anno, double* x_offset, double* y_offset) {
  return TRACED(get_pair(anno, &GX_ANNO::x_offset, &GX_ANNO::y_offset, x_offset, y_offset),
                ADR(anno), ADR(x_offset), ADR(y_offset), OUT(x_offset), OUT(y_offset));
}
int32_t GX_anno_set_offset(GX_ANNO* anno, double x_offset, double y_offset) {
  return TRACED(set_pair(anno, &GX_ANNO::x_offset, &GX_ANNO::y_offset, x_offset, y_offset, true),
                ADR(anno), IN(x_offset), IN(y_offset));
}
int32_t GX_anno_get_text_size(const GX_ANNO* anno, double* height, double* gap_ratio) {
  return TRACED(get_pair(anno, &GX_ANNO::height, &GX_ANNO::gap_ratio, height, gap_ratio), ADR(anno),
                ADR(height), ADR(gap_ratio), OUT(height), OUT(gap_ratio));
}
// Zero is accepted for both values. A NaN fails the comparisons and is refused like a negative
// number.
int32_t GX_anno_set_text_size(GX_ANNO* anno, double height, double gap_ratio) {
  return TRACED(set_pair(anno, &GX_ANNO::height, &GX_ANNO::gap_ratio, height, gap_ratio,
                         height >= 0 && gap_ratio >= 0),
                ADR(anno), IN(height), IN(gap_ratio));
}

int32_t GX_anno_get_textW(const GX_ANNO* anno, WChar* text) {
  return TRACED(record::get(anno, &GX_ANNO::text, text), ADR(anno), ADR(text), OUT(text));
}
// Reads into a wide buffer as large as the field and narrows from there, so the caller's buffer
// must have room for as many chars as the field has wide ones. A null text is passed on as null
// for the wide call to report.
int32_t GX_anno_get_text(const GX_ANNO* anno, char* text) {
  WChar wide[std::extent_v<decltype(GX_ANNO::text)>] = u"";
  if (int32_t status = GX_anno_get_textW(anno, text ? wide : nullptr)) return status;
  return put_narrow({text, std::size(wide)}, view(wide));
}
int32_t GX_anno_set_textW(GX_ANNO* anno, const WChar* text) {
  return TRACED(record::set(anno, &GX_ANNO::text, text), ADR(anno), IN(text));
}
int32_t GX_anno_set_text(GX_ANNO* anno, const char* text) {
  return call_wide(GX_anno_set_textW, anno, NarrowText{text});
}

int32_t GX_anno_get_leader(const GX_ANNO* anno, GX_SHAPE* leader) {
  return TRACED(get_part(anno, &GX_ANNO::leader_line, leader), ADR(anno), ADR(leader), OUT(leader));
}
int32_t GX_anno_set_leader(GX_ANNO* anno, const GX_SHAPE* leader) {
  return TRACED(for_client(GXS_anno_set_leader(anno, leader)), ADR(anno), IN(leader));
}
int32_t GX_anno_get_placement(const GX_ANNO* anno, GX_SHAPE* placement) {
  return TRACED(get_part(anno, &GX_ANNO::placement, placement), ADR(anno), ADR(placement),
                OUT(placement));
}
int32_t GX_anno_set_placement(GX_ANNO* anno, const GX_SHAPE* placement) {
  return TRACED(for_client(GXS_anno_set_placement(anno, placement)), ADR(anno), IN(placement));
}
