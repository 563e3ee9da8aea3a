/*
 * Manages records that hold one kind of transformation at a time, told apart by transform_type: a
 * projection, a polynomial or custom bytes. The helpers at the top do the work and return a
 * status; the GX_ functions add a trace, and clntXform calls the same helpers untraced and throws
 * the status. Setters check and copy their input before become switches the kind, so a refused
 * call leaves the record as it was. Getters of contents answer only for the record's present kind.
 * Coordinate systems and geogtrans come out as clones, coefficients and custom data as pointers
 * into the record.
 */
#include "client/raster/transform.h"

#include <algorithm>

#include "base/projection/ku.h"
#include "base/raster/transforms.h"
#include "base/system/narrow_output.h"
#include "client/raster/record_checks.h"
#include "client/trace/traced.h"
#include "kob/raster_transform.h"

using namespace kob;
using namespace kob::raster;

namespace {

using Transform = GX_TRANSFORMINFO;

// What the record holds goes first, while the record that points to it still exists.
void free_transform(Transform* transform) {
  if (transform) release_transform(*transform);
  record::release(transform);
}

// With the same type the contents stay, so a projection can get its coordsys and its geogtran in
// separate calls. With another type the old contents are released. Setters afterwards free what
// they find in their field, so it must then be null or owned by the record.
void become(Transform& transform, int32_t type) {
  if (transform.transform_type == type) return;
  release_transform(transform);
  transform.transform_type = type;
}

// Is the record sound, and of the type that it must have to answer?
int32_t check_kind(const Transform* transform, int32_t type) {
  // The record has to pass check before its type can be relied on, so an unsound record gives the
  // status of check and not GXE_BAD_TRANSFORMINFO.
  const int32_t status = check(transform);
  if (status) return status;
  return transform->transform_type == type ? GXE_SUCCESS : GXE_BAD_TRANSFORMINFO;
}

// The caller gets a clone and has to delete it; it outlives the record. On an error *coordsys is
// not written.
int32_t get_coordsys(const Transform* transform, KU_COORDSYS** coordsys) {
  if (int32_t status = check(transform, coordsys)) return status;
  if (int32_t status = check_kind(transform, GX_TRANSFORM_PROJECTION)) return status;
  *coordsys = ku_coordsys_clone(transform->projection.coordsys);
  return GXE_SUCCESS;
}
int32_t set_coordsys(Transform* transform, const KU_COORDSYS* coordsys) {
  if (int32_t status = check(transform, coordsys)) return status;
  // Cloned before anything is deleted, since the argument may be the system that the record holds.
  // An argument that ku_coordsys_p turns down is no error: the field becomes null, and the record
  // still turns into a projection.
  KU_COORDSYS* copy = ku_coordsys_p(coordsys) ? ku_coordsys_clone(coordsys) : nullptr;
  become(*transform, GX_TRANSFORM_PROJECTION);
  // exchange stores the copy and hands the old system to the delete, so the field does not point
  // to a deleted one.
  ku_coordsys_del(std::exchange(transform->projection.coordsys, copy));
  return GXE_SUCCESS;
}

int32_t get_geogtran(const Transform* transform, KU_GEOGTRAN** geogtran) {
  if (int32_t status = check(transform, geogtran)) return status;
  if (int32_t status = check_kind(transform, GX_TRANSFORM_PROJECTION)) return status;
  *geogtran = ku_geogtran_clone(transform->projection.geogtran);
  return GXE_SUCCESS;
}
// Works as set_coordsys does, and leaves the coordsys alone if the record is a projection already.
int32_t set_geogtran(Transform* transform, const KU_GEOGTRAN* geogtran) {
  if (int32_t status = check(transform, geogtran)) return status;
  KU_GEOGTRAN* copy = ku_geogtran_p(geogtran) ? ku_geogtran_clone(geogtran) : nullptr;
  become(*transform, GX_TRANSFORM_PROJECTION);
  ku_geogtran_del(std::exchange(transform->projection.geogtran, copy));
  return GXE_SUCCESS;
}

// Hands out the record's own array, so the pointer is good only while the record lives, and a
// later set_polynomial changes the values behind it. The type tells how many count: 6, 12 or 20
// for 0, 1 or 2. A wrong kind is reported before a null output.
int32_t get_polynomial(const Transform* transform, int32_t* type, const double** polynomial) {
  if (int32_t status = check_kind(transform, GX_TRANSFORM_POLYNOMIAL)) return status;
  if (!type || !polynomial) return GXE_NULL_POINTER;
  *type = transform->polynomial.order;
  *polynomial = transform->polynomial.coefficients;
  return GXE_SUCCESS;
}
int32_t set_polynomial(Transform* transform, int32_t type, const double* polynomial) {
  constexpr int32_t kCoefficients[] = {6, 12, 20};
  if (int32_t status = check(transform, polynomial)) return status;
  // Must come before type is used as an index into kCoefficients.
  if (type < 0 || type > 2) return GXE_INVALID_PARAMETER;
  double coefficients[20] = {};  // they may be the record's own
  std::copy_n(polynomial, kCoefficients[type], coefficients);
  become(*transform, GX_TRANSFORM_POLYNOMIAL);
  transform->polynomial.order = type;
  // Writes only as many as the type has. Going from type 2 to type 1 replaces entries 0 to 11 and
  // does not touch 12 to 19, so readers must go by order.
  std::copy_n(coefficients, kCoefficients[type], transform->polynomial.coefficients);
  return GXE_SUCCESS;
}

// The data stays the record's: the caller must not free it, and the next successful set_custom
// does.
int32_t get_custom(const Transform* transform, int32_t* type, int32_t* length, void** data) {
  if (int32_t status = check_kind(transform, GX_TRANSFORM_CUSTOM)) return status;
  if (!type || !length || !data) return GXE_NULL_POINTER;
  *type = transform->custom.type;
  *length = transform->custom.length;
  *data = transform->custom.data;
  return GXE_SUCCESS;
}
int32_t set_custom(Transform* transform, int32_t type, int32_t length, const void* data) {
  if (int32_t status = check(transform, data)) return status;
  // Also keeps a negative length from turning into a huge size in malloc and memcpy.
  if (length < 1) return GXE_INVALID_PARAMETER;
  // Allocated and filled before the record changes: if memory runs out the old contents remain,
  // and data may be the very block that is freed below.
  void* copy = std::malloc(length);
  if (!copy) return GXE_OUT_OF_MEMORY;
  std::memcpy(copy, data, length);
  become(*transform, GX_TRANSFORM_CUSTOM);
  std::free(transform->custom.data);
  transform->custom = {type, length, copy};
  return GXE_SUCCESS;
}

}  // namespace

// Needs a parameter called transform where it is used.
#define RECORD OPAQUE("GX_TRANSFORMINFO", transform)

int32_t GX_transforminfo_create(GX_TRANSFORMINFO** transform, int32_t) {
  return TRACED(record::create(transform), RECORD);
}
void GX_transforminfo_free(GX_TRANSFORMINFO* transform) {
  return TRACED(free_transform(transform), RECORD);
}
int32_t GX_transforminfo_duplicate(const GX_TRANSFORMINFO* src_transform,
                                   GX_TRANSFORMINFO* tgt_transform) {
  return TRACED(GXE_FAILED, OPAQUE("GX_TRANSFORMINFO", src_transform),
                OPAQUE("GX_TRANSFORMINFO", tgt_transform));
}
int32_t GX_transforminfo_get_type(const GX_TRANSFORMINFO* transform, int32_t* type) {
  return TRACED(record::get(transform, &Transform::transform_type, type), RECORD, OUT(type));
}
int32_t GX_transforminfo_get_nameW(const GX_TRANSFORMINFO* transform, WChar* name) {
  return TRACED(record::get(transform, &Transform::name, name), RECORD, OUT(name));
}
int32_t GX_transforminfo_get_name(const GX_TRANSFORMINFO* transform, char* name) {
  // Only the wide function is traced; the narrow one goes through a buffer of 256 characters, the
  // terminator included.
  return call_narrow<256>(name,
                          [&](WChar* wide) { return GX_transforminfo_get_nameW(transform, wide); });
}
int32_t GX_transforminfo_set_nameW(GX_TRANSFORMINFO* transform, const WChar* name) {
  return TRACED(record::set(transform, &Transform::name, name), RECORD, IN(name));
}
int32_t GX_transforminfo_set_name(GX_TRANSFORMINFO* transform, const char* name) {
  // A text too long for the 256 fails in the widening, with GXE_BUFFER_TOO_SMALL, before the
  // record is reached.
  return call_widened<256>(
      name, [&](const WChar* wide) { return GX_transforminfo_set_nameW(transform, wide); });
}

int32_t GX_transforminfo_get_coordsys(const GX_TRANSFORMINFO* transform, KU_COORDSYS** coordsys) {
  return TRACED(get_coordsys(transform, coordsys), RECORD, OPAQUE_OUT("KU_COORDSYS", coordsys));
}
int32_t GX_transforminfo_set_coordsys(GX_TRANSFORMINFO* transform, const KU_COORDSYS* cs) {
  return TRACED(set_coordsys(transform, cs), RECORD, OPAQUE("KU_COORDSYS", cs));
}
int32_t GX_transforminfo_get_geogtran(const GX_TRANSFORMINFO* transform, KU_GEOGTRAN** geogtran) {
  return TRACED(get_geogtran(transform, geogtran), RECORD, OPAQUE_OUT("KU_GEOGTRAN", geogtran));
}
int32_t GX_transforminfo_set_geogtran(GX_TRANSFORMINFO* transform, const KU_GEOGTRAN* geogtran) {
  return TRACED(set_geogtran(transform, geogtran), RECORD, OPAQUE("KU_GEOGTRAN", geogtran));
}
int32_t GX_transforminfo_get_polynomial(const GX_TRANSFORMINFO* transform, int32_t* type,
                                        const double** polynomial) {
  return TRACED(get_polynomial(transform, type, polynomial), RECORD, OUT(type),
                OPAQUE_OUT("LFLOAT *", polynomial));
}
int32_t GX_transforminfo_set_polynomial(GX_TRANSFORMINFO* transform, int32_t type,
                                        const double* polynomial) {
  return TRACED(set_polynomial(transform, type, polynomial), RECORD, IN(type),
                OPAQUE("LFLOAT *", polynomial));
}
int32_t GX_transforminfo_get_custom(const GX_TRANSFORMINFO* transform, int32_t* type,
                                    int32_t* length, void** data) {
  return TRACED(get_custom(transform, type, length, data), RECORD, OUT(type), OUT(length));
}
int32_t GX_transforminfo_set_custom(GX_TRANSFORMINFO* transform, int32_t type, int32_t length,
                                    const void* data) {
  return TRACED(set_custom(transform, type, length, data), RECORD, IN(type), IN(length));
}

// --- The class ----------------------------------------------------------------------------------

void clntXform::handleCreate(Transform** transform) {
  throw_status(record::create(transform));
}
void clntXform::handleFree(Transform* transform) {
  free_transform(transform);
}
// Has no status to return, so a record that fails check can only be told by the throw.
int32_t clntXform::getType(const Transform* transform) {
  throw_status(check(transform));
  return transform->transform_type;
}
// Points into the record: a later setName changes the text, and freeing the record ends it.
const WChar* clntXform::getName(const Transform* transform) {
  throw_status(check(transform));
  return transform->name;
}
void clntXform::setName(Transform* transform, const WChar* name) {
  throw_status(record::set(transform, &Transform::name, name));
}
// The caller owns the clone, as with the flat function.
void clntXform::getCoordsys(const Transform* transform, KU_COORDSYS** coordsys) {
  throw_status(get_coordsys(transform, coordsys));
}
void clntXform::getCustom(const Transform* transform, int32_t* type, int32_t* length, void** data) {
  throw_status(get_custom(transform, type, length, data));
}
void clntXform::setCustom(Transform* transform, int32_t type, int32_t length, const void* data) {
  throw_status(set_custom(transform, type, length, data));
}
