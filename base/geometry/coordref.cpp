/*
 * Keeps coordinate references: the origin and units that tie plane doubles to integer system
 * units, plus the horizontal and vertical systems, ids and tolerances that go with them. A
 * reference starts in TqCoordRefCreate, which marks it with a tag, and ends in TqCoordRefFree,
 * which wipes the tag. Functions that take a reference test this tag and answer with a code, zero
 * for success. Setters test their input and build new objects before they touch the reference, so
 * a refused call leaves it as it was. Conversions build one axis each for x, y, z and m from the
 * stored fields, and the precision flags decide how far an axis reaches.
 */
#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "base/geometry/reason.h"
#include "base/geometry/units.h"
#include "base/projection/ku.h"

using namespace kob::shape;

namespace {

// Three letters and the closing zero: all four bytes are written, compared and wiped.
constexpr char kTag[4] = "CrS";
// The largest signed 32-bit number, the upper bound for units whether they are given or derived
// from a range.
constexpr double kMaxUnits = 2147483647.0;

// The only place where units are stored, so that the two rounding fields derived from them stay in
// step. Units of 1000 give a round of 10000 and a half unit of 0.00005. Callers test the units
// first.
void set_origin(double origin, double units, double* origin_field, double* units_field,
                double* round, double* half_su) {
  *origin_field = origin;
  *units_field = units;
  *round = TqsCalcCRound(units);
  *half_su = TqsCalcHalfSU(*round);
}

// NaN fails both comparisons and infinity fails the upper one, so units need no finite test of
// their own, unlike the origin.
bool good_units(double origin, double units) {
  return std::isfinite(origin) && units >= 1 && units <= kMaxUnits;
}

// The finest units with which a range of this width fits, or 0 when none do. They are 1, 2 or 5
// times a power of ten, so that decimal coordinates fall on them.
double units_for(double width, const GX_COORDREF& coordref) {
  // The limit is lowered by one so that the far end of the range still fits after rounding. A
  // width of zero takes the largest units instead of a division by zero, and a width that
  // overflowed to infinity gives 0, which ends in refusal.
  const double units =
      width > 0 ? std::min((system_limit(coordref) - 1) / width, kMaxUnits) : kMaxUnits;
  double round = 0;
  // Candidates rise, so the last one that fits is the finest. With a limit of 2147483647 and a
  // width of 360 the quotient is about 5965232, and 5000000 is left at the end. A quotient below 1
  // never enters the loop and leaves 0.
  for (double power = 1; power <= units; power *= 10) {
    for (const double digit : {1, 2, 5}) {
      if (digit * power <= units) round = digit * power;
    }
  }
  return round;
}

// Equal ends pass as a range of width zero, which units_for accepts. NaN and infinite ends do not.
bool is_range(double min, double max) {
  return std::isfinite(min) && std::isfinite(max) && min <= max;
}

// Shared opening test. A bad reference is reported before a null pointer, and only one pointer is
// tested here, so functions with more of them test the rest themselves.
template <class Record>
int32_t check(const GX_COORDREF* coordref, const Record* value) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  return value ? 0 : TQ_NULL_POINTER;
}

// The pointers are cleared as well, so the reference stays usable and a second release has nothing
// stale to free. The description has to come from malloc or its kin.
void release_objects(GX_COORDREF* coordref) {
  ku_coordsys_del(coordref->coordsys);
  ku_vertcs_del(coordref->vertcs);
  std::free(coordref->description);
  coordref->coordsys = nullptr;
  coordref->vertcs = nullptr;
  coordref->description = nullptr;
}

// The factory code wins, and the code of the authority is asked for only when that is zero. Null
// arrives here after a system was cleared by an empty description, so both lookups have to accept
// it.
int32_t code_of(const void* object) {
  const int32_t code = ku_factory_code(object);
  return code ? code : ku_authority_authcode(ku_object_authority(object));
}

// The member pointer selects the xy, z or m field, so the three getters share one set of tests.
int32_t get_tolerance(const GX_COORDREF* coordref, double GX_COORDREF::*field, double* tolerance) {
  if (int32_t code = check(coordref, tolerance)) return code;
  // One flag stands for all three tolerances, so there is no state in which just one of them is
  // missing.
  if (coordref->flags & GX_COORDREF_NO_CLUSTER_TOL) return TQ_NO_CLUSTER_TOLERANCE;
  *tolerance = coordref->*field;
  return 0;
}

// Setting one tolerance clears the flag for all three. On a new reference, setting xy makes the z
// and m getters return the stored 0 instead of TQ_NO_CLUSTER_TOLERANCE.
int32_t set_tolerance(GX_COORDREF* coordref, double GX_COORDREF::*field, double tolerance) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  // Written as a negation so that NaN is refused along with negative numbers. Zero is allowed.
  if (!(tolerance >= 0)) return TQ_BAD_VALUE;
  coordref->*field = tolerance;
  coordref->flags &= ~GX_COORDREF_NO_CLUSTER_TOL;
  return 0;
}

// A reference without tolerances matches any other here, so two references that differ from each
// other can both equal a third one.
bool same_tolerances(const GX_COORDREF& a, const GX_COORDREF& b) {
  if ((a.flags | b.flags) & GX_COORDREF_NO_CLUSTER_TOL) return true;  // nothing to compare
  return is_same_number(a.xy_cluster_tol, b.xy_cluster_tol) &&
         is_same_number(a.z_cluster_tol, b.z_cluster_tol) &&
         is_same_number(a.m_cluster_tol, b.m_cluster_tol);
}

// Does the range of one axis of a 32-bit reference lie within that of a larger one?
bool covers(const Axis& high, const Axis& basic) {
  // Both ends of the 32-bit range, its origin and its last unit, are taken to plane numbers and
  // measured in the units of the larger axis.
  return high.scaled(basic.origin) >= 0 &&
         high.scaled(basic.origin + kBasicLimit / basic.units) <= kHighLimit;
}

}  // namespace

// Gives a power of ten at least ten times as fine as the units: 1000 gives 10000, and 3048 gives
// 100000, as log10(30480) is about 4.48 and is raised to 5. The small subtraction keeps noise in
// the logarithm from lifting an exact power of ten to the next one.
double TqsCalcCRound(double units) {
  return std::pow(10, std::ceil(std::log10(units * 10) - 1e-12));
}
// Half a step of the decimal grid: a round of 10000 gives 0.00005.
double TqsCalcHalfSU(double round) {
  return 0.5 / round;
}

// Works on bare numbers without a reference, and so lets results be negative: -2.5 with origin 0
// and units 10 gives -25. The envelope and point functions use to_system with the limit of the
// reference instead.
int32_t TqsValueToSystem(double false_origin, double units, double value, int64_t* system) {
  if (!system) return TQ_NULL_POINTER;
  const double scaled = (value - false_origin) * units;
  // The negated test catches NaN too. It has to come before llrint, whose result is unspecified
  // for numbers that do not fit.
  if (!(std::abs(scaled) <= kHighLimit)) return TQ_OUT_OF_RANGE;
  *system = std::llrint(scaled);
  return 0;
}

// The unnamed parameter takes the half unit that callers hold, but the result depends only on
// origin, units and round. The system number is not tested against a range.
int32_t TqsValueToPlane(double false_origin, double units, double round, double, int64_t system,
                        double* value) {
  if (!value) return TQ_NULL_POINTER;
  *value = Axis{false_origin, units, round}.to_plane(system);
  return 0;
}

// Succeeds only if all four sides fit the range set by the precision of the reference.
int32_t TqsEnvelopeToSystem(const GX_COORDREF* coordref, const GX_ENVELOPE* plane,
                            GX_SYSTEM_ENVELOPE* system) {
  if (int32_t code = check(coordref, plane)) return code;
  if (!system) return TQ_NULL_POINTER;
  const double limit = system_limit(*coordref);
  const Axis x = x_axis(*coordref), y = y_axis(*coordref);
  // Filled apart from the target, so an envelope that is refused halfway leaves the caller's one
  // untouched.
  GX_SYSTEM_ENVELOPE result;
  if (!to_system(x, plane->minx, limit, &result.minx) ||
      !to_system(y, plane->miny, limit, &result.miny) ||
      !to_system(x, plane->maxx, limit, &result.maxx) ||
      !to_system(y, plane->maxy, limit, &result.maxy)) {
    return TQ_OUT_OF_RANGE;
  }
  *system = result;
  return 0;
}

// The way back has no range test, so it also takes system numbers beyond the limit of the
// reference.
int32_t TqsEnvelopeToPlane(const GX_COORDREF* coordref, const GX_SYSTEM_ENVELOPE* system,
                           GX_ENVELOPE* plane) {
  if (int32_t code = check(coordref, system)) return code;
  if (!plane) return TQ_NULL_POINTER;
  const Axis x = x_axis(*coordref), y = y_axis(*coordref);
  *plane = {x.to_plane(system->minx), y.to_plane(system->miny), x.to_plane(system->maxx),
            y.to_plane(system->maxy)};
  return 0;
}

// Converts straight into the caller's arrays. When a value is refused, the points before it have
// already been written, so the output counts only if the result is 0. A count of zero or less
// succeeds without writing, but the pointers must still be there.
int32_t TqsSimplePointsToSystem(const GX_COORDREF* coordref, int32_t count, const GX_POINT* points,
                                const double* z, const double* m, GX_SYSTEM_POINT* system_points,
                                int64_t* system_z, int64_t* system_m) {
  if (int32_t code = check(coordref, points)) return code;
  // Heights and measures are optional, but whoever passes them must also pass room for the
  // results.
  if (!system_points || (z && !system_z) || (m && !system_m)) return TQ_NULL_POINTER;
  const double limit = system_limit(*coordref);
  const Axis x = x_axis(*coordref), y = y_axis(*coordref);
  const Axis z_of = z_axis(*coordref), m_of = m_axis(*coordref);
  for (int32_t i = 0; i < count; ++i) {
    if (!to_system(x, points[i].x, limit, &system_points[i].x)) {
      return refuse_value("x", points[i].x, x, limit);
    }
    if (!to_system(y, points[i].y, limit, &system_points[i].y)) {
      return refuse_value("y", points[i].y, y, limit);
    }
    if (z && !to_system(z_of, z[i], limit, &system_z[i])) {
      return refuse_value("z", z[i], z_of, limit);
    }
    if (!m) continue;
    // A measure of NaN means that there is none and becomes a marker instead of a refusal. It has
    // to be caught before to_system. The other ordinates have no such exception.
    if (std::isnan(m[i])) {
      system_m[i] = TQ_NO_MEASURE;
    } else if (!to_system(m_of, m[i], limit, &system_m[i])) {
      return refuse_value("m", m[i], m_of, limit);
    }
  }
  return 0;
}

// The caller owns the result and gives it back to TqCoordRefFree. When memory runs out, the
// caller's pointer is null.
int32_t TqCoordRefCreate(GX_COORDREF** coordref) {
  if (!coordref) return TQ_NULL_POINTER;
  *coordref = static_cast<GX_COORDREF*>(std::calloc(1, sizeof(GX_COORDREF)));
  if (!*coordref) return TQ_OUT_OF_MEMORY;
  GX_COORDREF& c = **coordref;
  std::memcpy(c.tag, kTag, sizeof kTag);
  // Units of 1 give a round of 10 and a half unit of 0.05. The y origin is not passed, since x and
  // y share their units, and keeps the zero from calloc.
  set_origin(0, 1, &c.falsex, &c.xyunits, &c.xy_round, &c.xy_half_su);
  set_origin(0, 1, &c.falsez, &c.zunits, &c.z_round, &c.z_half_su);
  set_origin(0, 1, &c.falsem, &c.munits, &c.m_round, &c.m_half_su);
  c.flags = GX_COORDREF_NO_CLUSTER_TOL;
  return 0;
}

void TqCoordRefFree(GX_COORDREF* coordref) {
  // Null and memory without the tag are passed over, so only what TqCoordRefCreate marked is
  // released.
  if (!TqsCoordRefIsActive(coordref)) return;
  release_objects(coordref);
  std::memset(coordref->tag, 0, sizeof coordref->tag);
  asm volatile("" ::: "memory");  // the mark must reach memory, or a stale pointer looks alive
  std::free(coordref);
}

// The target must be a live reference already, as its old objects are released. Its description is
// dropped and that of the source is not taken over.
int32_t TqCoordRefDuplicate(const GX_COORDREF* source, GX_COORDREF* target) {
  if (!TqsCoordRefIsActive(source) || !TqsCoordRefIsActive(target)) return TQ_BAD_COORDREF;
  // Without this, the release below would free the very objects that are to be kept.
  if (source == target) return 0;
  // Both clones are made before the target changes, so a failure of either leaves it whole.
  KU_COORDSYS* coordsys = ku_coordsys_clone(source->coordsys);
  KU_VERTCS* vertcs = ku_vertcs_clone(source->vertcs);
  // A null clone is a failure only where the source had an object. One of the two may have
  // succeeded, so both are given back.
  if ((source->coordsys && !coordsys) || (source->vertcs && !vertcs)) {
    ku_coordsys_del(coordsys);
    ku_vertcs_del(vertcs);
    return TQ_OUT_OF_MEMORY;
  }
  release_objects(target);
  *target = *source;
  // The assignment of the whole struct brought in the pointers of the source. They have to be
  // replaced, or both references would free the same objects.
  target->coordsys = coordsys;
  target->vertcs = vertcs;
  target->description = nullptr;
  return 0;
}

// Takes the target first, the other way round than TqCoordRefDuplicate.
int32_t TqsCoordRefMemcpy(GX_COORDREF* target, const GX_COORDREF* source) {
  return TqCoordRefDuplicate(source, target);
}

int32_t TqsCoordRefIsActive(const GX_COORDREF* coordref) {
  return coordref && std::memcmp(coordref->tag, kTag, sizeof kTag) == 0;
}

int32_t TqCoordRefIsEqual(const GX_COORDREF* first, const GX_COORDREF* second) {
  return TqCoordRefIsEqualEx(first, second, 0);
}

// Compares the four origins and three units with tolerance for noise. The rounding fields are left
// out, as they follow from the units. The same pointer twice, even null, counts as equal before
// any tag is read.
int32_t TqsHasSameGrid(const GX_COORDREF* first, const GX_COORDREF* second) {
  if (first == second) return 1;
  if (!TqsCoordRefIsActive(first) || !TqsCoordRefIsActive(second)) return 0;
  const GX_COORDREF &a = *first, &b = *second;
  return is_same_number(a.falsex, b.falsex) && is_same_number(a.falsey, b.falsey) &&
         is_same_number(a.xyunits, b.xyunits) && is_same_number(a.falsez, b.falsez) &&
         is_same_number(a.zunits, b.zunits) && is_same_number(a.falsem, b.falsem) &&
         is_same_number(a.munits, b.munits);
}

// With older set, differing tolerances are ignored. The grid, the horizontal and the vertical
// system have to match in either case.
int32_t TqCoordRefIsEqualEx(const GX_COORDREF* first, const GX_COORDREF* second, int32_t older) {
  if (first == second) return 1;
  // The shapes of a layer have copies of its reference, and each row that is read asks.
  const bool is_copy = first && second && std::memcmp(first->tag, kTag, sizeof kTag) == 0 &&
                       std::memcmp(first, second, offsetof(GX_COORDREF, coordsys)) == 0;
  // Equal bytes stand in for the slower comparison, for which the tag and the grid fields have to
  // lie ahead of coordsys in the struct. Unequal bytes prove nothing, since noise in a double
  // changes them, so the fields are then compared as numbers.
  if (!is_copy && !TqsHasSameGrid(first, second)) return 0;
  const GX_COORDREF &a = *first, &b = *second;
  // Equal pointers, among them two nulls, save the comparison of the objects.
  return (older || same_tolerances(a, b)) &&
         (a.coordsys == b.coordsys || ku_coordsys_eq(a.coordsys, b.coordsys)) &&
         (a.vertcs == b.vertcs || ku_vertcs_eq(a.vertcs, b.vertcs));
}

// Tells whether numbers of the 32-bit reference can be held by the larger one. The z and m ranges
// count only when the caller has such values, and the vertical systems are not compared.
int32_t TqCoordrefHighBasicCompatible(const GX_COORDREF* basic, const GX_COORDREF* high,
                                      int32_t has_z, int32_t has_m) {
  if (!TqsCoordRefIsActive(basic) || !TqsCoordRefIsActive(high)) return TQ_BAD_COORDREF;
  const bool fits = covers(x_axis(*high), x_axis(*basic)) &&
                    covers(y_axis(*high), y_axis(*basic)) &&
                    (!has_z || covers(z_axis(*high), z_axis(*basic))) &&
                    (!has_m || covers(m_axis(*high), m_axis(*basic)));
  return fits && ku_coordsys_eq(basic->coordsys, high->coordsys) ? 0 : TQ_INCOMPATIBLE_COORDREFS;
}

// Hands out the pointer of the reference itself, not a copy. It goes stale when the system is set
// again or the reference is freed, and the caller must not delete it.
int32_t TqCoordRefGetCoordSys(const GX_COORDREF* coordref, KU_COORDSYS** coordsys) {
  if (int32_t code = check(coordref, coordsys)) return code;
  *coordsys = coordref->coordsys;
  return 0;
}

int32_t TqCoordRefSetCoordSys(GX_COORDREF* coordref, const KU_COORDSYS* coordsys) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  // Cloned before the old one is deleted, so the pointer from TqCoordRefGetCoordSys may be passed
  // back in. The caller keeps its own object.
  KU_COORDSYS* copy = ku_coordsys_clone(coordsys);
  if (coordsys && !copy) return TQ_OUT_OF_MEMORY;
  ku_coordsys_del(coordref->coordsys);
  coordref->coordsys = copy;
  coordref->id = code_of(copy);
  return 0;
}

// The object stays with the reference, as with TqCoordRefGetCoordSys.
int32_t TqCoordRefGetVertCs(const GX_COORDREF* coordref, KU_VERTCS** vertcs) {
  if (int32_t code = check(coordref, vertcs)) return code;
  *vertcs = coordref->vertcs;
  return 0;
}

// Copies before it deletes, like the horizontal setter, but stores no id: TqCoordRefGetVertCsId
// works that out from the object.
int32_t TqCoordRefSetVertCs(GX_COORDREF* coordref, const KU_VERTCS* vertcs) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  KU_VERTCS* copy = ku_vertcs_clone(vertcs);
  if (vertcs && !copy) return TQ_OUT_OF_MEMORY;
  ku_vertcs_del(coordref->vertcs);
  coordref->vertcs = copy;
  return 0;
}

int32_t TqCoordRefGetId(const GX_COORDREF* coordref, int32_t* id) {
  if (int32_t code = check(coordref, id)) return code;
  *id = coordref->id;
  return 0;
}

int32_t TqCoordRefSetById(GX_COORDREF* coordref, int32_t id) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  KU_COORDSYS* coordsys = ku_factory_coordsys(id);
  // Of a system with heights, such as EPSG 5555, the part for x and y.
  if (!coordsys && id > 0)
    coordsys = ku_horizontal_from_string(("EPSG:" + std::to_string(id)).c_str());
  // Reached only when both lookups failed, with the old system still in place.
  if (!coordsys) return refuse_id(id);
  ku_coordsys_del(coordref->coordsys);
  coordref->coordsys = coordsys;
  // Read back from the object rather than copied from the argument: if only the horizontal part
  // was taken, the stored id is that of the part and may differ from the one asked for.
  coordref->id = code_of(coordsys);
  return 0;
}

int32_t TqCoordRefGetVertCsId(const GX_COORDREF* coordref, int32_t* id) {
  if (int32_t code = check(coordref, id)) return code;
  *id = code_of(coordref->vertcs);
  return 0;
}

// Has no second lookup as for the horizontal id: what the factory does not know is refused.
int32_t TqCoordRefSetVertCsById(GX_COORDREF* coordref, int32_t id) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  KU_VERTCS* vertcs = ku_factory_vertcs(id);
  if (!vertcs) return refuse_id(id);
  ku_vertcs_del(coordref->vertcs);
  coordref->vertcs = vertcs;
  return 0;
}

int32_t TqCoordRefGetDescription(const GX_COORDREF* coordref, char* description, int32_t capacity) {
  if (int32_t code = check(coordref, description)) return code;
  // Tested before the empty text is written, since even that needs one byte for its closing zero.
  if (capacity < 1) return TQ_BAD_VALUE;
  if (!coordref->coordsys) {
    *description = 0;
    return 0;
  }
  return ku_coordsys_to_string(coordref->coordsys, description, capacity) < 0 ? TQ_BAD_DESCRIPTION
                                                                              : 0;
}

// An empty text clears the system. A text that cannot be read is refused and leaves the old one in
// place.
int32_t TqCoordRefSetByDescription(GX_COORDREF* coordref, const char* description) {
  if (int32_t code = check(coordref, description)) return code;
  KU_COORDSYS* coordsys = nullptr;
  if (*description) {
    coordsys = ku_coordsys_from_string(description);
    // Of a system with heights the part for x and y.
    if (!coordsys) coordsys = ku_horizontal_from_string(description);
    if (!coordsys) return refuse_description();
  }
  ku_coordsys_del(coordref->coordsys);
  coordref->coordsys = coordsys;
  coordref->id = code_of(coordsys);
  return 0;
}

int32_t TqCoordRefGetSrId(const GX_COORDREF* coordref, int32_t* srid) {
  if (int32_t code = check(coordref, srid)) return code;
  *srid = coordref->srid;
  return 0;
}

// Any number is taken, and neither the system nor its id is looked up or changed.
int32_t TqCoordRefSetSrId(GX_COORDREF* coordref, int32_t srid) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  coordref->srid = srid;
  return 0;
}

// Gives 64 or 32, or 0 when neither flag is set. The 64-bit flag is asked first.
int32_t TqCoordRefGetPrecision(const GX_COORDREF* coordref, int32_t* precision) {
  if (int32_t code = check(coordref, precision)) return code;
  *precision = coordref->flags & GX_COORDREF_HIGH_PRECISION ? 64
               : coordref->flags & GX_COORDREF_32_BITS      ? 32
                                                            : 0;
  return 0;
}

int32_t TqCoordRefSetPrecision(GX_COORDREF* coordref, int32_t precision) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  if (precision != 0 && precision != 32 && precision != 64) return TQ_BAD_VALUE;
  // Both flags go before one is set, so they never stand together. Origin and units stay, but the
  // limit changes, so precision has to be set before units are derived from an envelope or a
  // range.
  coordref->flags &= ~(GX_COORDREF_HIGH_PRECISION | GX_COORDREF_32_BITS);
  if (precision == 64) coordref->flags |= 0x1;
  if (precision == 32) coordref->flags |= GX_COORDREF_32_BITS;
  return 0;
}

int32_t TqCoordRefGetXY(const GX_COORDREF* coordref, double* falsex, double* falsey,
                        double* units) {
  if (int32_t code = check(coordref, falsex)) return code;
  if (!falsey || !units) return TQ_NULL_POINTER;
  *falsex = coordref->falsex;
  *falsey = coordref->falsey;
  *units = coordref->xyunits;
  return 0;
}

int32_t TqCoordRefSetXY(GX_COORDREF* coordref, double falsex, double falsey, double units) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  // Two origins share one units value, so the y origin needs a test of its own. Everything is
  // tested before the first field is written.
  if (!good_units(falsex, units) || !std::isfinite(falsey)) return TQ_BAD_UNITS;
  set_origin(falsex, units, &coordref->falsex, &coordref->xyunits, &coordref->xy_round,
             &coordref->xy_half_su);
  coordref->falsey = falsey;
  return 0;
}

int32_t TqCoordRefGetZ(const GX_COORDREF* coordref, double* falsez, double* units) {
  if (int32_t code = check(coordref, falsez)) return code;
  if (!units) return TQ_NULL_POINTER;
  *falsez = coordref->falsez;
  *units = coordref->zunits;
  return 0;
}

int32_t TqCoordRefSetZ(GX_COORDREF* coordref, double falsez, double units) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  if (!good_units(falsez, units)) return TQ_BAD_UNITS;
  set_origin(falsez, units, &coordref->falsez, &coordref->zunits, &coordref->z_round,
             &coordref->z_half_su);
  return 0;
}

int32_t TqCoordRefGetM(const GX_COORDREF* coordref, double* falsem, double* units) {
  if (int32_t code = check(coordref, falsem)) return code;
  if (!units) return TQ_NULL_POINTER;
  *falsem = coordref->falsem;
  *units = coordref->munits;
  return 0;
}

int32_t TqCoordRefSetM(GX_COORDREF* coordref, double falsem, double units) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  if (!good_units(falsem, units)) return TQ_BAD_UNITS;
  set_origin(falsem, units, &coordref->falsem, &coordref->munits, &coordref->m_round,
             &coordref->m_half_su);
  return 0;
}

// The range is a square with the origin at its lower left, since both axes have the same units and
// limit. With a limit of 2147483647, units of 1000 reach 2147483.647 in each direction.
int32_t TqCoordRefGetXYEnvelope(const GX_COORDREF* coordref, GX_ENVELOPE* envelope) {
  if (int32_t code = check(coordref, envelope)) return code;
  const double width = system_limit(*coordref) / coordref->xyunits;
  *envelope = {coordref->falsex, coordref->falsey, coordref->falsex + width,
               coordref->falsey + width};
  return 0;
}

int32_t TqCoordRefSetXYByEnvelope(GX_COORDREF* coordref, const GX_ENVELOPE* envelope) {
  if (int32_t code = check(coordref, envelope)) return code;
  if (!is_range(envelope->minx, envelope->maxx) || !is_range(envelope->miny, envelope->maxy)) {
    return TQ_BAD_ENVELOPE;
  }
  // One units value has to serve both axes, so the longer side decides: -180 to 180 by -90 to 90
  // counts as 360.
  const double width = std::max(envelope->maxx - envelope->minx, envelope->maxy - envelope->miny);
  const double units = units_for(width, *coordref);
  if (units == 0) return TQ_BAD_ENVELOPE;
  // The lower left corner becomes the origin and so falls on system zero.
  return TqCoordRefSetXY(coordref, envelope->minx, envelope->miny, units);
}

int32_t TqCoordRefGetZRange(const GX_COORDREF* coordref, double* min, double* max) {
  if (int32_t code = check(coordref, min)) return code;
  if (!max) return TQ_NULL_POINTER;
  *min = coordref->falsez;
  *max = coordref->falsez + system_limit(*coordref) / coordref->zunits;
  return 0;
}

int32_t TqCoordRefSetZByRange(GX_COORDREF* coordref, double min, double max) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  // Reversed, NaN or infinite ends take the same way out as a range too wide for units of 1.
  const double units = is_range(min, max) ? units_for(max - min, *coordref) : 0;
  return units == 0 ? TQ_BAD_ENVELOPE : TqCoordRefSetZ(coordref, min, units);
}

int32_t TqCoordRefGetMRange(const GX_COORDREF* coordref, double* min, double* max) {
  if (int32_t code = check(coordref, min)) return code;
  if (!max) return TQ_NULL_POINTER;
  *min = coordref->falsem;
  *max = coordref->falsem + system_limit(*coordref) / coordref->munits;
  return 0;
}

// Works as for heights: the low end becomes the origin, and the units are the finest 1, 2 or 5
// step that fits at the current precision.
int32_t TqCoordRefSetMByRange(GX_COORDREF* coordref, double min, double max) {
  if (!TqsCoordRefIsActive(coordref)) return TQ_BAD_COORDREF;
  const double units = is_range(min, max) ? units_for(max - min, *coordref) : 0;
  return units == 0 ? TQ_BAD_ENVELOPE : TqCoordRefSetM(coordref, min, units);
}

// The tolerance functions from here on differ only in the member they pass.
int32_t TqCoordRefGetXYClusterTol(const GX_COORDREF* coordref, double* tolerance) {
  return get_tolerance(coordref, &GX_COORDREF::xy_cluster_tol, tolerance);
}
int32_t TqCoordRefSetXYClusterTol(GX_COORDREF* coordref, double tolerance) {
  return set_tolerance(coordref, &GX_COORDREF::xy_cluster_tol, tolerance);
}
int32_t TqCoordRefGetZClusterTol(const GX_COORDREF* coordref, double* tolerance) {
  return get_tolerance(coordref, &GX_COORDREF::z_cluster_tol, tolerance);
}
int32_t TqCoordRefSetZClusterTol(GX_COORDREF* coordref, double tolerance) {
  return set_tolerance(coordref, &GX_COORDREF::z_cluster_tol, tolerance);
}
int32_t TqCoordRefGetMClusterTol(const GX_COORDREF* coordref, double* tolerance) {
  return get_tolerance(coordref, &GX_COORDREF::m_cluster_tol, tolerance);
}
int32_t TqCoordRefSetMClusterTol(GX_COORDREF* coordref, double tolerance) {
  return set_tolerance(coordref, &GX_COORDREF::m_cluster_tol, tolerance);
}
