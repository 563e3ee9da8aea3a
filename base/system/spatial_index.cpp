#include "base/system/spatial_index.h"

#include <algorithm>
#include <cmath>
#include <memory>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"

namespace {

constexpr double kHighLimit = 9007199254740992.0;
constexpr double kBasicLimit = 2147483647.0;
constexpr double kSmallestCell = 256;

struct FreeCoordref {
  void operator()(GX_COORDREF* coordref) const { TqCoordRefFree(coordref); }
};

int32_t check_grid(const GX_COORDREF* coordref, double g1, double g2, double g3, double limit) {
  if (!coordref) return GXE_INVALID_GRID_SIZE;
  const double sizes[3] = {g1, g2, g3};
  double system[3] = {};
  for (int i = 0; i < 3; ++i) {
    if (sizes[i] == 0) {
      if (i == 0) return GXE_INVALID_GRID_SIZE;
      continue;
    }
    int64_t value = 0;
    if (TqsValueToSystem(0, coordref->xyunits, sizes[i], &value)) return GXE_INVALID_GRID_SIZE;
    system[i] = static_cast<double>(value);
    if (system[i] < kSmallestCell || system[i] > limit) return GXE_INVALID_GRID_SIZE;
    if (i == 0) continue;
    if (sizes[i - 1] == 0) return GXE_INVALID_GRID_SIZE;  // a level is missing in between
    if (3 * system[i - 1] > system[i] && 3 * sizes[i - 1] > sizes[i]) return GXE_INVALID_GRID_SIZE;
  }
  return GXE_SUCCESS;
}

// The grid rules with the given reference, or with a new one in place of none.
int32_t check_grid_with_default(const GX_COORDREF* coordref, double g1, double g2, double g3) {
  std::unique_ptr<GX_COORDREF, FreeCoordref> own;
  if (!coordref) {
    GX_COORDREF* made = nullptr;
    if (int32_t status = GXS_map_shape_error_to_kob(TqCoordRefCreate(&made))) return status;
    own.reset(made);
    coordref = made;
  }
  if (!TqsCoordRefIsActive(coordref)) return GXE_BAD_COORDREF;
  return check_grid(coordref, g1, g2, g3, kHighLimit);
}

void set_units(double units, double* units_field, double* round, double* half_su) {
  *units_field = units;
  *round = TqsCalcCRound(units);
  *half_su = TqsCalcHalfSU(*round);
}

void set_projected(const KU_COORDSYS* system, const KU_PCSINFO& plane, GX_COORDREF* coordref) {
  const double factor = ku_unit_factor(ku_projcs_unit(system));
  coordref->falsex = plane.falsex;
  coordref->falsey = plane.falsey;
  set_units(1 / ((1 / factor) * 0.0001), &coordref->xyunits, &coordref->xy_round,
            &coordref->xy_half_su);
  coordref->xy_cluster_tol = 0.001 / factor;
}

void set_geographic(const KU_COORDSYS* system, GX_COORDREF* coordref) {
  const double factor = ku_unit_factor(ku_geogcs_unit(system));
  coordref->falsex = coordref->falsey = -400 * M_PI / (180 * factor);
  set_units(1 / ((1 / factor) * 1.7453292519943298e-11), &coordref->xyunits, &coordref->xy_round,
            &coordref->xy_half_su);

  // A millimetre, as an angle at the equator.
  const KU_SPHEROID* spheroid = ku_datum_spheroid(ku_geogcs_datum(system));
  const double flattening = ku_spheroid_flattening(spheroid);
  double longitude = 0, latitude = 0;
  ku_geodesic_coordinate(ku_spheroid_axis(spheroid), (2 - flattening) * flattening, 0, 0, 0.001,
                         M_PI / 2, &longitude, &latitude);
  coordref->xy_cluster_tol = std::max(longitude, latitude) / factor;
}

// Units that leave room for -100,000 and up.
double vertical_units(const GX_COORDREF& coordref, uint32_t flags) {
  const double limit = coordref.flags & GX_COORDREF_HIGH_PRECISION ? kHighLimit : kBasicLimit;
  const double resolution = flags & GXS_DEFAULTS_FINE ? 0.0001 : 0.001;
  return limit / ((limit * resolution - 100000) + 100000);
}

}  // namespace

int32_t GXS_spatial_index_array_get_type(int32_t* type, double g1) {
  double p1, p2, p3;
  return GXS_spatial_index_array_to_params(g1, 0, 0, type, &p1, &p2, &p3);
}

int32_t GXS_spatial_index_array_to_params(double g1, double g2, double g3, int32_t* type,
                                          double* p1, double* p2, double* p3) {
  if (!type || !p1 || !p2 || !p3) return GXE_NULL_POINTER;
  *p1 = *p2 = *p3 = 0;
  if (g1 > 0) {
    *type = GX_SPIDX_GRID;
    *p1 = g1, *p2 = g2, *p3 = g3;
    return GXE_SUCCESS;
  }
  *type = g1 > -8 ? static_cast<int32_t>(g1) : GX_SPIDX_INVALID;  // no number is invalid, too
  if (*type == GX_SPIDX_INVALID) return GXE_INVALID_INDEX_TYPE;
  if (*type == GX_SPIDX_FIXED) *p1 = g2;
  if (*type == GX_SPIDX_HYBRID) *p1 = g2, *p2 = g3;
  return GXE_SUCCESS;
}

int32_t GXS_spatial_index_params_to_array(int32_t type, double p1, double p2, double p3, double* g1,
                                          double* g2, double* g3) {
  if (!g1 || !g2 || !g3) return GXE_NULL_POINTER;
  *g1 = *g2 = *g3 = 0;
  if (type > GX_SPIDX_GRID || type < GX_SPIDX_MSSQL || type == GX_SPIDX_INVALID) {
    return GXE_INVALID_INDEX_TYPE;
  }
  if (type == GX_SPIDX_GRID) {
    *g1 = p1, *g2 = p2, *g3 = p3;
    return GXE_SUCCESS;
  }
  *g1 = type;
  if (type == GX_SPIDX_FIXED || type == GX_SPIDX_HYBRID) *g2 = p1;
  if (type == GX_SPIDX_HYBRID) *g3 = p2;
  return GXE_SUCCESS;
}

int32_t GXS_layerinfo_get_spatial_index_type(const GX_LAYERINFO* layer, int32_t* type) {
  return layer ? GXS_spatial_index_array_get_type(type, layer->grid_sizes[0]) : GXE_NULL_POINTER;
}

int32_t GXS_layerinfo_get_spatial_index(const GX_LAYERINFO* layer, int32_t* type, double* p1,
                                        double* p2, double* p3, int32_t verify) {
  if (!layer) return GXE_NULL_POINTER;
  const double* g = layer->grid_sizes;
  const int32_t status = GXS_spatial_index_array_to_params(g[0], g[1], g[2], type, p1, p2, p3);
  if (status || !verify) return status;
  switch (*type) {
    case GX_SPIDX_AUTOMATIC:
      return g[1] == 0 && g[2] == 0 ? GXE_SUCCESS : GXE_INVALID_INDEX_PARAMETER;
    case GX_SPIDX_GRID:
      return check_grid_with_default(layer->coordref, g[0], g[1], g[2]);
    case GX_SPIDX_NONE:
    case GX_SPIDX_RTREE:
    case GX_SPIDX_MSSQL:
      return GXE_SUCCESS;
    default:
      return GXE_INVALID_INDEX_TYPE;
  }
}

int32_t GXS_layerinfo_calculate_grid_sizes(GX_LAYERINFO* layer, int32_t minimum,
                                           int32_t divisions) {
  if (!layer) return GXE_NULL_POINTER;
  if (minimum < kSmallestCell || divisions < 2) return GXE_INVALID_PARAMETER;
  if (!TqsCoordRefIsActive(layer->coordref)) return GXE_BAD_COORDREF;
  const GX_ENVELOPE& e = layer->envelope;
  const double size =
      std::ceil(std::max(std::abs(e.maxx - e.minx), std::abs(e.maxy - e.miny)) / divisions);
  const double units = layer->coordref->xyunits;
  layer->grid_sizes[0] = minimum > units * size ? std::ceil(kSmallestCell / units) : size;
  layer->grid_sizes[1] = layer->grid_sizes[2] = 0;
  return GXE_SUCCESS;
}

int32_t GXS_verify_grid_sizes(const GX_COORDREF* coordref, double g1, double g2, double g3) {
  return check_grid(coordref, g1, g2, g3, kHighLimit);
}

int32_t GXS_verify_grid_sizes_nbits(const GX_COORDREF* coordref, double g1, double g2, double g3,
                                    int32_t bits) {
  return check_grid(coordref, g1, g2, g3, bits == 32 ? kBasicLimit : kHighLimit);
}

int32_t GXS_verify_spatial_index_parameters(int32_t type, double p1, double p2, double p3,
                                            const GX_COORDREF* coordref) {
  switch (type) {
    case GX_SPIDX_MSSQL:
    case GX_SPIDX_RTREE:
    case GX_SPIDX_NONE:
      return GXE_SUCCESS;
    case GX_SPIDX_AUTOMATIC:
      return p1 == 0 && p2 == 0 && p3 == 0 ? GXE_SUCCESS : GXE_INVALID_INDEX_PARAMETER;
    case GX_SPIDX_GRID:
      return check_grid_with_default(coordref, p1, p2, p3);
    default:
      return GXE_INVALID_INDEX_TYPE;
  }
}

int32_t GXS_coordref_get_default_offsets_units(int32_t code, uint32_t flags,
                                               GX_COORDREF* coordref) {
  KU_COORDSYS* system = code == -1 ? nullptr : ku_factory_coordsys(code);
  if (!system) return GXE_INVALID_COORDSYS_ID;
  const int32_t status = GXS_coordref_get_default_offsets_units_using_cs(system, flags, coordref);
  ku_coordsys_del(system);
  return status;
}

int32_t GXS_coordref_get_default_offsets_units_using_cs(const KU_COORDSYS* coordsys, uint32_t flags,
                                                        GX_COORDREF* coordref) {
  if (!coordref) return GXE_NULL_POINTER;
  if (ku_projcs_p(coordsys)) {
    KU_PCSINFO* plane = ku_pcsinfo_generate(coordsys);
    if (!plane) return GXE_INVALID_COORDSYS_ID;
    set_projected(coordsys, *plane, coordref);
    ku_pcsinfo_del(plane);
  } else if (ku_geogcs_p(coordsys)) {
    set_geographic(coordsys, coordref);
  } else {
    return GXE_INVALID_COORDSYS_ID;
  }
  if (flags & GXS_DEFAULTS_Z) {
    coordref->falsez = -100000;
    coordref->z_cluster_tol = 0.001;
    set_units(vertical_units(*coordref, flags), &coordref->zunits, &coordref->z_round,
              &coordref->z_half_su);
  }
  if (flags & GXS_DEFAULTS_M) {
    coordref->falsem = -100000;
    coordref->m_cluster_tol = 0.001;
    set_units(vertical_units(*coordref, flags), &coordref->munits, &coordref->m_round,
              &coordref->m_half_su);
  }
  // The tolerances hold now: nobody may take them for absent.
  coordref->flags &= ~GX_COORDREF_NO_CLUSTER_TOL;
  return GXE_SUCCESS;
}
