// Coordinate references for applications: the shape library's functions with the interface's texts
// and status codes.
#include "kob/coordref.h"

#include <cmath>

#include "base/projection/ku.h"
#include "base/system/spatial_index.h"
#include "base/system/wide_string.h"
#include "client/shape/shape.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

// Counts the terminating null, so set_description takes up to 1023 characters. Buffers for reading
// a description need room for the whole text, as callers pass no size.
constexpr size_t kDescriptionSize = 1024;

// What callers leave open is chosen for them when they set a coordinate system. Only the references
// that GX_coordref_create makes have anything open: those from a store or a channel keep their
// numbers, whatever these are.
enum Open : int32_t { kPrecision = 1, kXY = 2, kZ = 4, kM = 8, kAll = 15 };

// Marks precision, xy, z and m as open, 1 + 2 + 4 + 8 = 15, so that a coordinate system brings
// defaults for them. The marks are set after success only, since a failure may leave no object to
// write to.
int32_t create(GX_COORDREF** coordref) {
  const int32_t code = TqCoordRefCreate(coordref);
  if (!code) (*coordref)->open = kAll;
  return status_of(code);
}

// After the caller has set one of them.
int32_t decided(GX_COORDREF* coordref, Open what, int32_t code) {
  // A number the caller has set is no longer replaced by a default. After GX_coordref_set_xy a new
  // reference has 15 & ~2 = 13 left: precision, z and m are still open. A failed call keeps the
  // mark, and the default still applies.
  if (!code) coordref->open &= ~what;
  return status_of(code);
}

// The defaults come out of divisions: 999999999.9999999 is meant to be 1e9.
double tidy(double value) {
  // The limit is relative: 999999999.9999999 is about 1e-7 from 1e9 with 1e-3 allowed and becomes
  // 1e9, while 0.5 is 0.5 from its whole number with 5e-13 allowed and stays.
  const double whole = std::nearbyint(value);
  return std::abs(value - whole) <= std::abs(value) * 1e-12 ? whole : value;
}

// The whole earth, as fine as 32 bits allow. `grid` has the default for 64.
int32_t set_basic_xy(const GX_COORDREF& grid, GX_COORDREF* coordref) {
  GX_POINT middle{0, 0};
  const double unit = ku_unit_factor(ku_geogcs_unit(grid.coordsys));
  // Half a turn in the system's own unit: with degrees, pi / (pi / 180) = 180, so the envelope
  // runs from -180 to 180 in both directions.
  double reach = M_PI / unit;
  if (ku_projcs_p(grid.coordsys)) {
    reach = 2e7 / unit;
    // The envelope then runs from one `reach` to three beyond the default origin on both axes.
    // With a unit factor of 1, `reach` is 2e7 and the envelope 4e7 wide.
    middle = {grid.falsex + 2 * reach, grid.falsey + 2 * reach};
  }
  const GX_ENVELOPE earth{tidy(middle.x - reach), tidy(middle.y - reach), tidy(middle.x + reach),
                          tidy(middle.y + reach)};
  // Gives back the library's raw code, because with_grid() translates it at its end.
  return TqCoordRefSetXYByEnvelope(coordref, &earth);
}

// Runs after a call that set the coordinate system or the precision, with that call's library code
// in `code`, and fills in the numbers that are still open. It does not clear the marks, so a
// second coordinate system gets defaults of its own instead of keeping those of the first.
int32_t with_grid(GX_COORDREF* coordref, int32_t code) {
  // Defaults depend on the coordinate system, so without one there is nothing to derive yet, as
  // when the precision is set first.
  if (code || !coordref->coordsys || !coordref->open) return status_of(code);
  GX_COORDREF& c = *coordref;
  // Comes before the xy step because the 32-bit flag tested there has to belong to the final
  // precision.
  if (c.open & kPrecision) TqCoordRefSetPrecision(coordref, 64);
  // The defaults are worked out in a copy, so numbers that the caller has settled stay in the
  // original. The copy shares the system's pointer and must not be freed as a reference.
  GX_COORDREF grid = c;  // borrows the system
  if (int32_t status = GXS_coordref_get_default_offsets_units_using_cs(
          c.coordsys, GXS_DEFAULTS_Z | GXS_DEFAULTS_M, &grid)) {
    return status;
  }
  if (c.open & kXY) {
    // With 32 bits the range is chosen as an envelope and the library derives origin and units
    // from it; otherwise the default origin and units are taken over.
    code = c.flags & GX_COORDREF_32_BITS ? set_basic_xy(grid, coordref)
                                         : TqCoordRefSetXY(coordref, tidy(grid.falsex),
                                                           tidy(grid.falsey), tidy(grid.xyunits));
  }
  // The first failure skips the steps after it, but what was set before stays set.
  if (!code && (c.open & kZ)) code = TqCoordRefSetZ(coordref, grid.falsez, tidy(grid.zunits));
  if (!code && (c.open & kM)) code = TqCoordRefSetM(coordref, grid.falsem, tidy(grid.munits));
  return status_of(code);
}

// The grid must fit the new precision.
int32_t set_precision(GX_COORDREF* coordref, int32_t precision) {
  // Closing the precision has to come first: if it were still open, with_grid() would set it back
  // to 64.
  const int32_t status = decided(coordref, kPrecision, TqCoordRefSetPrecision(coordref, precision));
  return status ? status : with_grid(coordref, 0);
}

int32_t get_description(const GX_COORDREF* coordref, WChar* description) {
  if (!description) return GXE_NULL_POINTER;
  char text[kDescriptionSize];
  if (int32_t code = TqCoordRefGetDescription(coordref, text, sizeof text)) return status_of(code);
  return GXS_WCharsFromAChars(description, text, -1);
}

int32_t set_description(GX_COORDREF* coordref, const WChar* description) {
  if (view(description).size() >= kDescriptionSize) return GXE_INVALID_PARAMETER;
  char text[kDescriptionSize];
  // A null description leaves `text` unset, so the library gets null instead of the buffer.
  if (description) GXS_ACharsFromWChars(text, description, -1);
  return with_grid(coordref, TqCoordRefSetByDescription(coordref, description ? text : nullptr));
}

}  // namespace

int32_t GX_coordref_create(GX_COORDREF** coordref) {
  return TRACED(create(coordref), OPAQUE("GX_COORDREF", coordref), NEW(coordref));
}
void GX_coordref_free(GX_COORDREF* coordref) {
  TRACED(TqCoordRefFree(coordref), ADR(coordref));
}
int32_t GX_coordref_duplicate(const GX_COORDREF* src_ref, GX_COORDREF* tgt_ref) {
  return TRACED(status_of(TqCoordRefDuplicate(src_ref, tgt_ref)), IN(src_ref), ADR(tgt_ref),
                OUT(tgt_ref));
}

int32_t GX_coordref_get_coordsys(const GX_COORDREF* coordref, KU_COORDSYS** cs) {
  return TRACED(status_of(TqCoordRefGetCoordSys(coordref, cs)), ADR(coordref),
                OPAQUE("KU_COORDSYS", cs), NEW(cs));
}
// Numbers the caller set before this have lost their mark, and with_grid() leaves them alone;
// numbers set afterwards replace the defaults.
int32_t GX_coordref_set_coordsys(GX_COORDREF* coordref, const KU_COORDSYS* cs) {
  return TRACED(with_grid(coordref, TqCoordRefSetCoordSys(coordref, cs)), ADR(coordref), IN(cs));
}
int32_t GX_coordref_get_id(const GX_COORDREF* coordref, int32_t* coordsys_id) {
  return TRACED(status_of(TqCoordRefGetId(coordref, coordsys_id)), ADR(coordref), ADR(coordsys_id),
                OUT(coordsys_id));
}
int32_t GX_coordref_set_by_id(GX_COORDREF* coordref, int32_t coordsys_id) {
  return TRACED(with_grid(coordref, TqCoordRefSetById(coordref, coordsys_id)), ADR(coordref),
                IN(coordsys_id), OUT(coordref));
}

int32_t GX_coordref_get_descriptionW(const GX_COORDREF* coordref, WChar* description) {
  return TRACED(get_description(coordref, description), ADR(coordref), ADR(description),
                OUT(description));
}
int32_t GX_coordref_get_description(const GX_COORDREF* coordref, char* description) {
  WChar wide[kDescriptionSize];
  // A null buffer goes on as null, so the wide function can report it; the local array would hide
  // it.
  if (int32_t status = GX_coordref_get_descriptionW(coordref, description ? wide : nullptr)) {
    return status;
  }
  return GXS_ACharsFromWChars(description, wide, -1);
}
int32_t GX_coordref_set_by_descriptionW(GX_COORDREF* coordref, const WChar* description) {
  return TRACED(set_description(coordref, description), ADR(coordref), IN(description),
                OUT(coordref));
}
int32_t GX_coordref_set_by_description(GX_COORDREF* coordref, const char* description) {
  if (!description) return GX_coordref_set_by_descriptionW(coordref, nullptr);
  // strnlen stops after 1024 characters, so a text without a terminator in reach is not read
  // further. 1023 characters and the terminator fill `wide` exactly.
  if (strnlen(description, kDescriptionSize) == kDescriptionSize) return GXE_INVALID_PARAMETER;
  WChar wide[kDescriptionSize];
  GXS_WCharsFromAChars(wide, description, -1);
  return GX_coordref_set_by_descriptionW(coordref, wide);
}

int32_t GX_coordref_get_vertcs(const GX_COORDREF* coordref, KU_VERTCS** vcs) {
  return TRACED(status_of(TqCoordRefGetVertCs(coordref, vcs)), ADR(coordref),
                OPAQUE("KU_VERTCS", vcs), OPAQUE_OUT("KU_VERTCS", vcs));
}
// A vertical system closes no mark and brings no defaults here; open z numbers are filled in when
// the coordinate system or the precision is set.
int32_t GX_coordref_set_vertcs(GX_COORDREF* coordref, const KU_VERTCS* vcs) {
  return TRACED(status_of(TqCoordRefSetVertCs(coordref, vcs)), ADR(coordref),
                OPAQUE("KU_VERTCS", vcs));
}
int32_t GX_coordref_vertcs_get_id(const GX_COORDREF* coordref, int32_t* vertcs_id) {
  return TRACED(status_of(TqCoordRefGetVertCsId(coordref, vertcs_id)), ADR(coordref),
                ADR(vertcs_id), OUT(vertcs_id));
}
int32_t GX_coordref_vertcs_set_by_id(GX_COORDREF* coordref, int32_t vertcs_id) {
  return TRACED(status_of(TqCoordRefSetVertCsById(coordref, vertcs_id)), ADR(coordref),
                IN(vertcs_id), OUT(coordref));
}

int32_t GX_coordref_get_srid(const GX_COORDREF* coordref, int32_t* srid) {
  return TRACED(status_of(TqCoordRefGetSrId(coordref, srid)), ADR(coordref), ADR(srid), OUT(srid));
}
int32_t GX_coordref_set_srid(GX_COORDREF* coordref, int32_t srid) {
  return TRACED(status_of(TqCoordRefSetSrId(coordref, srid)), ADR(coordref), IN(srid));
}
int32_t GX_coordref_get_precision(const GX_COORDREF* coordref, int32_t* precision) {
  return TRACED(status_of(TqCoordRefGetPrecision(coordref, precision)), ADR(coordref),
                ADR(precision), OUT(precision));
}
// An argument of 0x7FFF0040, whose lower half is 0x0040, is taken as 64. A new precision also
// brings new defaults for the numbers still open.
int32_t GX_coordref_set_precision(GX_COORDREF* coordref, int32_t precision) {
  // Callers that were built for a 16-bit argument leave the upper half unset.
  return TRACED(set_precision(coordref, static_cast<int16_t>(precision)), ADR(coordref),
                IN(precision), OUT(coordref));
}

int32_t GX_coordref_get_xy(const GX_COORDREF* coordref, double* falsex, double* falsey,
                           double* xyunits) {
  return TRACED(status_of(TqCoordRefGetXY(coordref, falsex, falsey, xyunits)), ADR(coordref),
                ADR(falsex), ADR(falsey), ADR(xyunits), OUT(falsex), OUT(falsey), OUT(xyunits));
}
int32_t GX_coordref_set_xy(GX_COORDREF* coordref, double falsex, double falsey, double xyunits) {
  return TRACED(decided(coordref, kXY, TqCoordRefSetXY(coordref, falsex, falsey, xyunits)),
                ADR(coordref), IN(falsex), IN(falsey), IN(xyunits));
}
int32_t GX_coordref_get_xy_envelope(const GX_COORDREF* coordref, GX_ENVELOPE* extent) {
  return TRACED(status_of(TqCoordRefGetXYEnvelope(coordref, extent)), ADR(coordref), ADR(extent),
                OUT(extent));
}
// Shares the mark of GX_coordref_set_xy, so either call settles origin and units together.
int32_t GX_coordref_set_xy_by_envelope(GX_COORDREF* coordref, const GX_ENVELOPE* extent) {
  return TRACED(decided(coordref, kXY, TqCoordRefSetXYByEnvelope(coordref, extent)), ADR(coordref),
                IN(extent));
}

int32_t GX_coordref_get_z(const GX_COORDREF* coordref, double* falsez, double* zunits) {
  return TRACED(status_of(TqCoordRefGetZ(coordref, falsez, zunits)), ADR(coordref), ADR(falsez),
                ADR(zunits), OUT(falsez), OUT(zunits));
}
int32_t GX_coordref_set_z(GX_COORDREF* coordref, double falsez, double zunits) {
  return TRACED(decided(coordref, kZ, TqCoordRefSetZ(coordref, falsez, zunits)), ADR(coordref),
                IN(falsez), IN(zunits));
}
int32_t GX_coordref_get_z_range(const GX_COORDREF* coordref, double* min_value, double* max_value) {
  return TRACED(status_of(TqCoordRefGetZRange(coordref, min_value, max_value)), ADR(coordref),
                ADR(min_value), ADR(max_value), OUT(min_value), OUT(max_value));
}
int32_t GX_coordref_set_z_by_range(GX_COORDREF* coordref, double min_zvalue, double max_zvalue) {
  return TRACED(decided(coordref, kZ, TqCoordRefSetZByRange(coordref, min_zvalue, max_zvalue)),
                ADR(coordref), IN(min_zvalue), IN(max_zvalue));
}

int32_t GX_coordref_get_m(const GX_COORDREF* coordref, double* falsem, double* munits) {
  return TRACED(status_of(TqCoordRefGetM(coordref, falsem, munits)), ADR(coordref), ADR(falsem),
                ADR(munits), OUT(falsem), OUT(munits));
}
int32_t GX_coordref_set_m(GX_COORDREF* coordref, double falsem, double munits) {
  return TRACED(decided(coordref, kM, TqCoordRefSetM(coordref, falsem, munits)), ADR(coordref),
                IN(falsem), IN(munits));
}
int32_t GX_coordref_get_m_range(const GX_COORDREF* coordref, double* min_value, double* max_value) {
  return TRACED(status_of(TqCoordRefGetMRange(coordref, min_value, max_value)), ADR(coordref),
                ADR(min_value), ADR(max_value), OUT(min_value), OUT(max_value));
}
// Closes kM alone, so open defaults for xy and z still come with a coordinate system.
int32_t GX_coordref_set_m_by_range(GX_COORDREF* coordref, double min_mvalue, double max_mvalue) {
  return TRACED(decided(coordref, kM, TqCoordRefSetMByRange(coordref, min_mvalue, max_mvalue)),
                ADR(coordref), IN(min_mvalue), IN(max_mvalue));
}

int32_t GX_coordref_get_xy_cluster_tol(const GX_COORDREF* coordref, double* xycluster_tol) {
  return TRACED(status_of(TqCoordRefGetXYClusterTol(coordref, xycluster_tol)), ADR(coordref),
                ADR(xycluster_tol), OUT(xycluster_tol));
}
// Tolerances have no mark in Open: with_grid() chooses nothing for them, and setting one settles
// none of the other numbers.
int32_t GX_coordref_set_xy_cluster_tol(GX_COORDREF* coordref, double xycluster_tol) {
  return TRACED(status_of(TqCoordRefSetXYClusterTol(coordref, xycluster_tol)), ADR(coordref),
                IN(xycluster_tol));
}
int32_t GX_coordref_get_z_cluster_tol(const GX_COORDREF* coordref, double* zcluster_tol) {
  return TRACED(status_of(TqCoordRefGetZClusterTol(coordref, zcluster_tol)), ADR(coordref),
                ADR(zcluster_tol), OUT(zcluster_tol));
}
int32_t GX_coordref_set_z_cluster_tol(GX_COORDREF* coordref, double zcluster_tol) {
  return TRACED(status_of(TqCoordRefSetZClusterTol(coordref, zcluster_tol)), ADR(coordref),
                IN(zcluster_tol));
}
int32_t GX_coordref_get_m_cluster_tol(const GX_COORDREF* coordref, double* mcluster_tol) {
  return TRACED(status_of(TqCoordRefGetMClusterTol(coordref, mcluster_tol)), ADR(coordref),
                ADR(mcluster_tol), OUT(mcluster_tol));
}
// kM stays open after this, so a default origin and units for measures may still come later.
int32_t GX_coordref_set_m_cluster_tol(GX_COORDREF* coordref, double mcluster_tol) {
  return TRACED(status_of(TqCoordRefSetMClusterTol(coordref, mcluster_tol)), ADR(coordref),
                IN(mcluster_tol));
}
