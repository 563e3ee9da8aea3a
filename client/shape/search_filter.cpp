/*
 * Boils search filters down to one envelope in system units, and builds areas for databases that
 * compute on the globe from rectangles in degrees. For filters, a nil shape settles the answer
 * first; then the envelopes are intersected if a containment is among them, or else the smallest
 * one is taken. For rectangles, the corners are first clamped away from the poles and the date
 * line. Then the spatial type and the width decide between a plain ring, one densified ring and
 * two halves. These paths write the adjusted rectangle back to the caller's envelope, except that
 * the halves work on copies of it.
 */
#include "client/shape/search_filter.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <memory>
#include <new>
#include <span>
#include <vector>

#include "base/projection/ku.h"
#include "base/system/out_of_memory.h"
#include "client/shape/shape.h"

namespace {

constexpr int64_t kLargest = std::numeric_limits<int64_t>::max();
// Its lows exceed its highs, so is_empty holds for it and choose_smallest takes the first
// candidate in its place.
constexpr GX_SYSTEM_ENVELOPE kNoSpace{kLargest, kLargest, 0, 0};
constexpr GX_SYSTEM_ENVELOPE kWholeSpace{0, 0, kLargest, kLargest};

// The comparison is strict: envelopes that merely touch share a line or a point, and that is not
// empty.
bool is_empty(const GX_SYSTEM_ENVELOPE& e) {
  return e.minx > e.maxx || e.miny > e.maxy;
}

// Only shapes within the filter's can pass.
bool is_containment(int32_t method) {
  return method == SM_SC || method == SM_SC_NO_ET || method == SM_IDENTICAL;
}

// All containments hold together, so nothing passes outside of what their envelopes share. Other
// filters that must hold narrow it too.
int32_t intersect(std::span<const GX_FILTER> filters, int32_t* nothing,
                  GX_SYSTEM_ENVELOPE* envelope) {
  // Starting from the whole space lets the first filter that must hold set the bounds. {0, 0, 50,
  // 50} and {20, 10, 90, 90} leave {20, 10, 50, 50}.
  GX_SYSTEM_ENVELOPE& e = *envelope = kWholeSpace;
  for (const GX_FILTER& filter : filters) {
    if (!filter.truth) continue;
    if (filter.filter_type != GX_SHAPE_FILTER) {
      e = kNoSpace;
      return GXE_INVALID_FILTER_TYPE;
    }
    const GX_SYSTEM_ENVELOPE& other = filter.shape->envelope;
    e = {std::max(e.minx, other.minx), std::max(e.miny, other.miny), std::min(e.maxx, other.maxx),
         std::min(e.maxy, other.maxy)};
  }
  *nothing = is_empty(e);
  return GXE_SUCCESS;
}

// The number of grid cells that an envelope touches can exceed 64 bits.
__extension__ typedef __int128 Size;
Size size_of(const GX_SYSTEM_ENVELOPE& e, int64_t grid) {
  // Without a grid the measure is width plus height, so {0, 0, 99, 1} counts 100.
  if (grid <= 0) return Size{e.maxx - e.minx} + (e.maxy - e.miny);
  // With a grid of 10, {9, 9, 10, 10} touches columns 0 and 1 and rows 0 and 1, four cells, while
  // the larger {11, 11, 18, 18} touches one. The first factor becomes a Size before the
  // multiplication, so the product is taken in 128 bits.
  return Size{e.maxx / grid - e.minx / grid + 1} * (e.maxy / grid - e.miny / grid + 1);
}

// Without a containment the envelopes must not be intersected: a long shape can meet both {0, 0,
// 1, 1} and {5, 5, 6, 6}, which share nothing. Whatever passes still meets each one, so a single
// envelope is enough. The caller has to set the envelope to kNoSpace first. Of equal sizes the
// earlier stays.
int32_t choose_smallest(std::span<const GX_FILTER> filters, int64_t grid,
                        GX_SYSTEM_ENVELOPE* envelope) {
  int32_t status = GXE_SUCCESS;
  for (const GX_FILTER& filter : filters) {
    if (!filter.truth) continue;
    if (filter.filter_type != GX_SHAPE_FILTER) {
      *envelope = kNoSpace;
      // The loop goes on, so a later shape filter still supplies an envelope, but the error is
      // what the caller gets.
      status = GXE_INVALID_FILTER_TYPE;
    } else if (is_empty(*envelope) ||
               size_of(filter.shape->envelope, grid) < size_of(*envelope, grid)) {
      *envelope = filter.shape->envelope;
    }
  }
  return status;
}

// --- Rectangles on the globe ---

using kob::kNoMemory;
using Ring = std::vector<GX_POINT>;

struct Spheroid {
  double axis, e2;
};

// The reference crosses channels with its system as text, and that is what callers have.
int32_t read_spheroid(const GX_COORDREF* coordref, Spheroid* spheroid) {
  const char* description = coordref->description;
  if (!description || !*description) return GXE_FAILED;
  const std::unique_ptr<KU_COORDSYS, void (*)(KU_COORDSYS*)> system(
      ku_geogcs_from_string(description), ku_geogcs_del);
  // A text that does not give a geographic system ends here.
  if (!ku_geogcs_p(system.get())) return GXE_FAILED;
  const KU_SPHEROID* s = ku_datum_spheroid(ku_geogcs_datum(system.get()));
  // The squared eccentricity follows from the flattening: 0.00335 gives about 0.0067. Only numbers
  // go into the result, so nothing refers to the system once it is deleted on return.
  const double f = ku_spheroid_flattening(s);
  *spheroid = {ku_spheroid_axis(s), (2 - f) * f};
  return GXE_SUCCESS;
}

double parallel_length(const Spheroid& s, const GX_ENVELOPE& e) {
  constexpr double kDegree = 0.017453292519943295;
  double distance = 0, azimuth = 0;
  // The angles go in as radians, latitude before longitude. The distance has the unit of the axis,
  // which densify takes for metres.
  ku_geodesic_distance(s.axis, s.e2, e.miny * kDegree, e.minx * kDegree, e.miny * kDegree,
                       e.maxx * kDegree, &distance, &azimuth, nullptr);
  return distance;
}

// Databases reject an area without extent. The envelope comes back on whole system units.
int32_t give_extent(const GX_COORDREF* coordref, GX_ENVELOPE* envelope, bool* has_width) {
  GX_SYSTEM_ENVELOPE e{};
  if (int32_t code = TqsEnvelopeToSystem(coordref, envelope, &e)) {
    return GXS_map_shape_error_to_client(code);
  }
  // Tells whether it had to widen. A low and high of 1000 become 998 and 1002; the bounds keep the
  // result between 1 and 2^53, up to which a double holds every integer.
  const auto widen = [](int64_t& low, int64_t& high) {
    constexpr int64_t kMargin = 2, kLimit = int64_t{1} << 53;
    if (low != high) return false;
    low = std::max<int64_t>(low - kMargin, 1);
    high = std::min<int64_t>(high + kMargin, kLimit);
    return true;
  };
  *has_width = !widen(e.minx, e.maxx);
  // Whether the height was widened does not matter to densify, which adds points along the
  // parallels only.
  widen(e.miny, e.maxy);
  return GXS_map_shape_error_to_client(TqsEnvelopeToPlane(coordref, &e, envelope));
}

int32_t densify(const GX_COORDREF* coordref, GX_ENVELOPE* envelope, const int32_t* max_points,
                Ring* ring) {
  constexpr double kSegment = 25000, kMostSegments = 10000;  // metres; the equator has 1,604
  bool has_width = false;
  if (int32_t status = give_extent(coordref, envelope, &has_width)) return status;
  const GX_ENVELOPE& e = *envelope;
  // What was widened is a strip of a few system units, so its corners do, and the spheroid is not
  // needed.
  if (!has_width) {
    *ring = {
        {e.minx, e.miny}, {e.maxx, e.miny}, {e.maxx, e.maxy}, {e.minx, e.maxy}, {e.minx, e.miny}};
    return GXE_SUCCESS;
  }
  Spheroid spheroid{};
  if (int32_t status = read_spheroid(coordref, &spheroid)) return status;
  // Points along each parallel.
  const double segments = std::ceil(parallel_length(spheroid, e) / kSegment + 1);
  // 60 km give 60 / 25 + 1 = 3.4, rounded up to 4. The bounds apply before the cast, which is
  // undefined for a double out of range; fmax also turns a NaN into 2.
  auto k = static_cast<int32_t>(std::fmin(std::fmax(segments, 2), kMostSegments));
  // Each parallel gets k points and the ring repeats its first, which makes 2k + 1. A limit of 7
  // brings k from 4 down to 3; 5 is the least that closes a rectangle.
  if (max_points && 2 * k + 1 > *max_points) {
    if (*max_points < 5) return GXE_FAILED;
    k = (*max_points - 1) / 2;
  }
  const double step = (e.maxx - e.minx) / k;
  ring->reserve(2 * k + 1);
  for (int32_t i = 0; i < k - 1; ++i) ring->push_back({e.minx + i * step, e.miny});
  ring->push_back({e.maxx, e.miny});
  // The upper edge runs back from east to west, so that the ring does not cross itself.
  for (int32_t i = 0; i < k - 1; ++i) ring->push_back({e.maxx - i * step, e.maxy});
  ring->push_back({e.minx, e.maxy});
  ring->push_back({e.minx, e.miny});
  return GXE_SUCCESS;
}

int32_t make_area(const Ring& ring, GX_SHAPE* shape) {
  return GXS_map_shape_error_to_client(TqShapeGeneratePolygon(
      static_cast<int32_t>(ring.size()), 1, nullptr, ring.data(), nullptr, nullptr, shape));
}

// Straight edges, but none so long that the way round the other side of the globe is shorter.
int32_t make_plain_area(const GX_ENVELOPE& e, const int32_t* max_points, GX_SHAPE* shape) {
  // After the clamp a rectangle is at most 359.98 degrees wide, so one middle point leaves edges
  // of at most 179.99.
  const bool wide = e.maxx - e.minx >= 180;
  if (max_points && *max_points < (wide ? 7 : 5)) return GXE_FAILED;
  const double middle = (e.minx + e.maxx) * 0.5;
  Ring ring{{e.minx, e.miny}};
  if (wide) ring.push_back({middle, e.miny});
  ring.push_back({e.maxx, e.miny});
  ring.push_back({e.maxx, e.maxy});
  if (wide) ring.push_back({middle, e.maxy});
  ring.push_back({e.minx, e.maxy});
  ring.push_back({e.minx, e.miny});
  return make_area(ring, shape);
}

int32_t make_halves(const GX_COORDREF* coordref, const GX_ENVELOPE& e, int32_t* max_points,
                    GX_SHAPE* shape) {
  // The caller's own limit is halved. 12 becomes 6 for each half, which densify meets with 5
  // points.
  if (max_points) *max_points /= 2;
  const double middle = e.minx + (e.maxx - e.minx) / 2;
  GX_ENVELOPE west{e.minx, e.miny, middle, e.maxy}, east{middle, e.miny, e.maxx, e.maxy};
  Ring points, eastern;
  if (int32_t status = densify(coordref, &west, max_points, &points)) return status;
  if (int32_t status = densify(coordref, &east, max_points, &eastern)) return status;
  // Where each part starts. The second offset must be taken before the eastern points are
  // appended.
  const int32_t offsets[] = {0, static_cast<int32_t>(points.size())};
  points.insert(points.end(), eastern.begin(), eastern.end());
  // The halves share an edge, which the test for areas would refuse.
  if (int32_t code = TqShapeGenerateLine(static_cast<int32_t>(points.size()), 2, offsets,
                                         points.data(), nullptr, nullptr, shape)) {
    return GXS_map_shape_error_to_client(code);
  }
  // Only a line of several parts is relabelled as an area; its points stay as they are.
  if (shape->entity_type == (GX_LINE | GX_MULTIPART)) {
    shape->entity_type = GX_AREA | GX_MULTIPART;
    TqsShapeSetAreaFlag(shape, 0);
    TqsShapeSetLengthFlag(shape, 0);
  }
  return GXE_SUCCESS;
}

// What lies beyond comes to the edge.
void clamp(GX_ENVELOPE* e, double x, double y) {
  *e = {std::clamp(e->minx, -x, x), std::clamp(e->miny, -y, y), std::clamp(e->maxx, -x, x),
        std::clamp(e->maxy, -y, y)};
}

bool is_near(double value, double bound) {
  constexpr double kTolerance = 0x1p-48;
  // Relative for large values, with 1 added so that it does not vanish near zero. At 180 it allows
  // about 6.4e-13.
  return std::abs(value - bound) <= ((std::abs(value) + std::abs(bound)) * 0.5 + 1) * kTolerance;
}

}  // namespace

int32_t GXS_analyze_filters(int16_t num_filters, const GX_FILTER* filters, int64_t grid_size,
                            int32_t* nothing, GX_SYSTEM_ENVELOPE* envelope) {
  // A negative count becomes an empty span, and is then answered with GXE_INVALID_FILTERS, since
  // only a count of 0 is a success.
  const std::span all(filters, std::max<int16_t>(num_filters, 0));
  const auto is_true = [](const GX_FILTER& f) { return f.truth != 0; };
  *nothing = std::ranges::any_of(all, [&](const GX_FILTER& f) {
    return f.truth && f.filter_type == GX_SHAPE_FILTER && f.shape->entity_type == GX_NIL;
  });
  // The envelope is not written in this case.
  if (*nothing) return GXE_SUCCESS;
  *envelope = kNoSpace;
  if (num_filters == 0) return GXE_SUCCESS;
  if (std::ranges::none_of(all, is_true)) return GXE_INVALID_FILTERS;
  const bool has_containment = std::ranges::any_of(
      all, [](const GX_FILTER& f) { return f.truth && is_containment(f.method); });
  return has_containment ? intersect(all, nothing, envelope)
                         : choose_smallest(all, grid_size, envelope);
}

int32_t GXS_geog_type_search_envp_to_densify_shape(int32_t spatial_type,
                                                   const GX_COORDREF* coordref,
                                                   GX_ENVELOPE* envelope, int32_t* max_points,
                                                   GX_SHAPE* shape) try {
  const bool may_split =
      spatial_type == GXS_POSTGIS_GEOGRAPHY || spatial_type == GXS_SNOWFLAKE_GEOGRAPHY;
  if (!may_split && spatial_type != GXS_SQL_SERVER_GEOGRAPHY &&
      spatial_type != GXS_BIGQUERY_GEOGRAPHY) {
    return GXE_INVALID_PARAMETER;
  }
  clamp(envelope, 179.99, 89.99);
  if (spatial_type == GXS_BIGQUERY_GEOGRAPHY) {
    // The exact rectangle is tried first. Only when it has no area is it widened, which also
    // rounds it to system units.
    const int32_t status = make_plain_area(*envelope, max_points, shape);
    bool has_width = false;
    if (status != GXE_SHELL_HAS_NO_AREA) return status;
    if (int32_t fault = give_extent(coordref, envelope, &has_width)) return fault;
    return make_plain_area(*envelope, max_points, shape);
  }
  // Two closed rings of 5 points and the separator between them make 11, so a limit of 10 has to
  // do with one ring.
  constexpr int32_t kPointsOfTwoParts = 10;
  if (may_split && envelope->maxx - envelope->minx > 180 &&
      (!max_points || *max_points > kPointsOfTwoParts)) {
    return make_halves(coordref, *envelope, max_points, shape);
  }
  Ring ring;
  if (int32_t status = densify(coordref, envelope, max_points, &ring)) return status;
  return make_area(ring, shape);
} catch (const std::bad_alloc&) {
  // The rings are vectors, which throw when memory runs out; callers get a status instead.
  return kNoMemory;
}

int32_t GXS_geog_envp_is_whole_world(const GX_ENVELOPE* envelope) {
  // Works on a copy, so that {-200, -95, 181, 90} counts as the whole world and the caller's
  // rectangle stays.
  GX_ENVELOPE e = *envelope;
  clamp(&e, 180, 90);
  return is_near(e.minx, -180) && is_near(e.miny, -90) && is_near(e.maxx, 180) &&
         is_near(e.maxy, 90);
}
