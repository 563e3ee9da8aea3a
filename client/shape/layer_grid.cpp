// Grid sizes for a spatial index that suit the bulk of the features.
#include "client/shape/layer_grid.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <new>
#include <span>
#include <vector>

#include "base/geometry/tq.h"
#include "base/system/out_of_memory.h"
#include "client/trace/traced.h"

using namespace kob;

namespace {

// Features of about one size: classes lie 1 % apart.
struct SizeClass {
  int32_t key;  // 100 times the logarithm of the size
  int64_t count;

  double size() const { return std::exp(key / 100.0); }
};

}  // namespace

struct GX_LAYERGRID {
  char tag[4] = "LgR";
  double units = 0, round = 0, half_su = 0;
  std::vector<SizeClass> classes;  // by their keys
  double largest = 0;
  bool without_outliers = false;
};

namespace {

int32_t check(const GX_LAYERGRID* grid) {
  return grid && std::memcmp(grid->tag, "LgR", 4) == 0 ? GXE_SUCCESS : GXE_BAD_LAYERGRID;
}

void count_size(GX_LAYERGRID* grid, double size) {
  const auto key = static_cast<int32_t>(std::log(size) * 100 + 0.5);
  const auto found = std::ranges::lower_bound(grid->classes, key, {}, &SizeClass::key);
  if (found != grid->classes.end() && found->key == key) {
    ++found->count;
  } else {
    grid->classes.insert(found, {key, 1});
  }
  grid->largest = std::max(grid->largest, size);
}

// Otsu's method: the classes fall into two groups whose averages lie as far apart as can be. Gives
// the last class of the lower group.
size_t find_split(std::span<const SizeClass> classes) {
  double all = 0, all_weighted = 0;
  for (size_t i = 0; i < classes.size(); ++i) {
    all += static_cast<double>(classes[i].count);
    all_weighted += static_cast<double>(classes[i].count) * static_cast<double>(i);
  }
  double lower = 0, lower_weighted = 0, best = 0;
  size_t split = 0;
  for (size_t i = 0; i < classes.size(); ++i) {
    lower += static_cast<double>(classes[i].count);
    lower_weighted += static_cast<double>(classes[i].count) * static_cast<double>(i);
    const double upper = all - lower;
    if (upper == 0) break;
    const double distance = lower_weighted / lower - (all_weighted - lower_weighted) / upper;
    const double variance = upper * lower * distance * distance;
    if (variance > best) {
      best = variance;
      split = i;
    }
  }
  return split;
}

struct GridSizes {
  double first = 0, second = 0, third = 0;
};

// The first level fits the class below which 80 % of all sizes added up lie.
GridSizes choose_sizes(const GX_LAYERGRID& grid) {
  constexpr double kShare = 0.8, kStep = 89;
  std::span<const SizeClass> counted(grid.classes);
  if (counted.empty()) return {};
  // The split itself is left out with what lies above it.
  const size_t split = grid.without_outliers ? find_split(counted) : 0;
  if (split > 0) counted = counted.first(split);
  double total = 0, below = 0;
  for (const SizeClass& c : counted) total += static_cast<double>(c.count) * c.size();
  size_t chosen = 0;
  while (chosen < counted.size() && below < kShare * total) {
    below += static_cast<double>(counted[chosen].count) * counted[chosen].size();
    ++chosen;
  }
  // With outliers left out this may be the first of them.
  if (chosen == grid.classes.size()) return {.first = grid.largest};
  GridSizes sizes{.first = grid.classes[chosen].size()};
  if (grid.largest > kStep * sizes.first) sizes.second = kStep * sizes.first;
  if (sizes.second > 0 && grid.largest > kStep * sizes.second) sizes.third = kStep * sizes.second;
  return sizes;
}

// Up to the next of 100 steps in its power of ten. The steps are added up one by one, which decides
// about the last digits that applications have always seen.
double tidied(double size) {
  double power = 1;
  while (power > size) power /= 10;
  if (power / 10 == 0) return size;  // below 1e-322 there are no such steps
  while (size > 10 * power) power *= 10;
  double steps = 0;
  while (power + steps < size) steps += power / 10;
  return power + steps;
}

// The smallest multiple that is at most a thousandth below the size.
double multiple_of(double unit, double size) {
  double count = std::max(std::floor(size / (unit * 1.001)), 1.0);
  while (count * unit * 1.001 < size) ++count;
  return count * unit;
}

void tidy(GridSizes* sizes) {
  if (sizes->first > 0) sizes->first = tidied(sizes->first);
  if (sizes->second > 0) sizes->second = multiple_of(sizes->first, sizes->second);
  if (sizes->third > 0) sizes->third = multiple_of(sizes->second, sizes->third);
}

// Indexes take no smaller cells than this, nor levels that lie nearer to each other.
int32_t keep_limits(const GX_LAYERGRID& grid, GridSizes* sizes) {
  constexpr int64_t kSmallest = 256, kFactor = 3;
  int64_t least = kSmallest;
  for (double* size : {&sizes->first, &sizes->second, &sizes->third}) {
    if (*size <= 0) break;
    int64_t system = 0;
    if (int32_t code = TqsValueToSystem(0, grid.units, *size, &system)) {
      return GXS_map_shape_error_to_kob(code);
    }
    if (system < least) {
      system = least;
      if (int32_t code = TqsValueToPlane(0, grid.units, grid.round, grid.half_su, system, size)) {
        return GXS_map_shape_error_to_kob(code);
      }
    }
    least = std::max(kSmallest, kFactor * system);
  }
  return GXE_SUCCESS;
}

}  // namespace

int32_t GXS_LayerGrid_create(GX_LAYERGRID** grid, double xyunits) {
  if (!grid) return GXE_NULL_POINTER;
  *grid = new (std::nothrow) GX_LAYERGRID;
  if (!*grid) return kNoMemory;
  (*grid)->units = xyunits;
  (*grid)->round = TqsCalcCRound(xyunits);
  (*grid)->half_su = TqsCalcHalfSU((*grid)->round);
  return GXE_SUCCESS;
}

int32_t GXS_LayerGrid_create_from_coordref(GX_LAYERGRID** grid, const GX_COORDREF* coordref) {
  double falsex = 0, falsey = 0, units = 0;
  if (int32_t code = TqCoordRefGetXY(coordref, &falsex, &falsey, &units)) {
    return GXS_map_shape_error_to_kob(code);
  }
  return GXS_LayerGrid_create(grid, units);
}

void GXS_LayerGrid_free(GX_LAYERGRID* grid) {
  if (check(grid)) return;
  std::memset(grid->tag, 0, sizeof grid->tag);
  asm volatile("" ::: "memory");  // the tag tells a stale pointer from a live one
  delete grid;
}

int32_t GXS_LayerGrid_apply_envelope(GX_LAYERGRID* grid, const GX_ENVELOPE* envelope) try {
  if (int32_t status = check(grid)) return status;
  if (!envelope) return GXE_NULL_POINTER;
  const double size = std::max(envelope->maxx - envelope->minx, envelope->maxy - envelope->miny);
  if (size > 0 && std::isfinite(size)) count_size(grid, size);
  return GXE_SUCCESS;
} catch (const std::bad_alloc&) {
  return kNoMemory;
}

int32_t GXS_LayerGrid_apply_shape(GX_LAYERGRID* grid, const GX_SHAPE* shape) {
  if (int32_t status = check(grid)) return status;
  GX_ENVELOPE envelope;
  if (int32_t code = TqShapeGetExtent(shape, 0, &envelope)) return GXS_map_shape_error_to_kob(code);
  return GXS_LayerGrid_apply_envelope(grid, &envelope);
}

int32_t GXS_LayerGrid_remove_right_hand_outlier(GX_LAYERGRID* grid) {
  if (int32_t status = check(grid)) return status;
  grid->without_outliers = true;
  return GXE_SUCCESS;
}

int32_t GXS_LayerGrid_get_grid_sizes(GX_LAYERGRID* grid, double* size, double* size2,
                                     double* size3) {
  if (int32_t status = check(grid)) return status;
  if (!size || !size2 || !size3) return GXE_NULL_POINTER;
  GridSizes sizes = choose_sizes(*grid);
  tidy(&sizes);
  if (int32_t status = keep_limits(*grid, &sizes)) return status;
  *size = sizes.first;
  *size2 = sizes.second;
  *size3 = sizes.third;
  return GXE_SUCCESS;
}

int32_t GX_layergrid_create(double xyunits, GX_LAYERGRID** layergrid) {
  return TRACED(for_client(GXS_LayerGrid_create(layergrid, xyunits)), IN(xyunits),
                OPAQUE("GX_LAYERGRID", layergrid), OPAQUE_OUT("GX_LAYERGRID", layergrid));
}
int32_t GX_layergrid_create_from_coordref(const GX_COORDREF* coordref, GX_LAYERGRID** layergrid) {
  return TRACED(for_client(GXS_LayerGrid_create_from_coordref(layergrid, coordref)), IN(coordref),
                OPAQUE("GX_LAYERGRID", layergrid), OPAQUE_OUT("GX_LAYERGRID", layergrid));
}
void GX_layergrid_free(GX_LAYERGRID* layergrid) {
  TRACED(GXS_LayerGrid_free(layergrid), OPAQUE("GX_LAYERGRID", layergrid));
}
int32_t GX_layergrid_apply_envelope(GX_LAYERGRID* layergrid, const GX_ENVELOPE* envelope) {
  return TRACED(GXS_LayerGrid_apply_envelope(layergrid, envelope),
                OPAQUE("GX_LAYERGRID", layergrid), IN(envelope));
}
int32_t GX_layergrid_apply_shape(GX_LAYERGRID* layergrid, const GX_SHAPE* shape) {
  return TRACED(GXS_LayerGrid_apply_shape(layergrid, shape), OPAQUE("GX_LAYERGRID", layergrid),
                IN(shape));
}
int32_t GX_layergrid_remove_right_hand_outlier(GX_LAYERGRID* layergrid) {
  return TRACED(GXS_LayerGrid_remove_right_hand_outlier(layergrid),
                OPAQUE("GX_LAYERGRID", layergrid));
}
int32_t GX_layergrid_get_grid_sizes(GX_LAYERGRID* layergrid, double* grid_size, double* grid_size2,
                                    double* grid_size3) {
  return TRACED(GXS_LayerGrid_get_grid_sizes(layergrid, grid_size, grid_size2, grid_size3),
                OPAQUE("GX_LAYERGRID", layergrid), ADR(grid_size), ADR(grid_size2), ADR(grid_size3),
                OUT(grid_size), OUT(grid_size2), OUT(grid_size3));
}
