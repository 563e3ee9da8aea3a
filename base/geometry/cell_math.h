// How grids divide their planes: into pieces of ranges that are halved again and again, and into
// triangles.
#ifndef KOB_BASE_GEOMETRY_CELL_MATH_H_
#define KOB_BASE_GEOMETRY_CELL_MATH_H_

#include <cmath>
#include <new>
#include <string>
#include <utility>

#include "base/geometry/cells.h"
#include "base/projection/ku.h"

namespace kob::shape {

constexpr int32_t kMostGeohash = 20, kMostSquares = 50, kMostTriangles = 45;
constexpr double kDegree = M_PI / 180;
constexpr double kEquator = 40075016.685578488;  // metres, on WGS 84

// By its text, since PROJ may find no codes when it is first needed. Never destroyed: a server's
// thread may still use it while the process exits.
inline const KU_COORDSYS* wgs84() {
  static const KU_COORDSYS* const system = [] {
    const KU_COORDSYS* made = ku_geogcs_from_string(
        R"(GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563,)"
        R"(AUTHORITY["EPSG","7030"]],AUTHORITY["EPSG","6326"]],PRIMEM["Greenwich",0,)"
        R"(AUTHORITY["EPSG","8901"]],UNIT["degree",0.0174532925199433,)"
        R"(AUTHORITY["EPSG","9122"]],AUTHORITY["EPSG","4326"]])");
    if (!made) throw std::bad_alloc();  // the next one who asks tries again
    return made;
  }();
  return system;
}

// Are the plane's coordinates those that geohashes divide, but for the unit?
inline bool has_degrees_of_geohash(const GX_COORDREF& coordref) {
  return !coordref.coordsys || ku_geogcs_eq(coordref.coordsys, wgs84());
}

// Where a value lies in a range that is halved again and again.
struct Halving {
  double low, high;
  double middle() const { return (low + high) / 2; }
  bool descend(double value) {
    const bool upper = value >= middle();
    choose(upper);
    return upper;
  }
  void choose(bool upper) { (upper ? low : high) = middle(); }
};

// The pieces of a range that was halved so many times, counted from its low end.
class Pieces {
 public:
  static constexpr int64_t kNone = -1;

  Pieces(double low, double high, int32_t times)
      : range_{low, high},
        times_(times),
        per_unit_(std::ldexp(1 / (high - low), times)),
        margin_(std::ldexp(64, times - 53)) {}

  int64_t holding(double value) const { return holding(value, value); }
  // The piece that holds both.
  int64_t holding(double least, double greatest) const {
    if (!(least >= range_.low && greatest <= range_.high)) return kNone;
    // Most values lie farther from the next end of a piece than rounding may have led.
    const double first = (least - range_.low) * per_unit_ - margin_,
                 last = (greatest - range_.low) * per_unit_ + margin_;
    const auto piece = static_cast<int64_t>(first);
    if (first >= 0 && last < static_cast<double>(piece) + 1) return piece;
    const int64_t exact = descend(least);
    return least == greatest || exact == descend(greatest) ? exact : kNone;
  }
  Halving at(int64_t piece) const {
    Halving range = range_;
    for (int32_t i = times_ - 1; i >= 0; --i) range.choose(piece >> i & 1);
    return range;
  }

 private:
  int64_t descend(double value) const {
    Halving range = range_;
    int64_t piece = 0;
    for (int32_t i = 0; i < times_; ++i) piece = 2 * piece + range.descend(value);
    return piece;
  }

  const Halving range_;
  const int32_t times_;
  const double per_unit_, margin_;
};

// --- Geohash ---

constexpr char kDigits[] = "0123456789bcdefghjkmnpqrstuvwxyz";
constexpr int kBits = 5;
// Longitude and latitude are halved by turns.
constexpr int32_t halvings_of_x(int32_t precision) {
  return (kBits * precision + 1) / 2;
}
constexpr int32_t halvings_of_y(int32_t precision) {
  return kBits * precision / 2;
}

inline std::string geohash(const Cell& cell, int32_t precision) {
  int32_t x = halvings_of_x(precision), y = halvings_of_y(precision);
  std::string code;
  bool east = true;
  for (int32_t i = 0; i < precision; ++i) {
    int digit = 0;
    for (int bit = 0; bit < kBits; ++bit, east = !east)
      digit = digit * 2 + (east ? cell.x >> --x & 1 : cell.y >> --y & 1);
    code += kDigits[digit];
  }
  return code;
}

// --- Squares ---

inline std::string square_code(const Cell& cell, int32_t precision) {
  std::string code;
  for (int32_t i = precision - 1; i >= 0; --i)
    code += static_cast<char>('0' + (cell.x >> i & 1) + (cell.y >> i & 1 ? 0 : 2));
  return code;
}

// --- Triangles ---

// The plane in units of the largest triangle's side, along two of its edges: u to the east and v up
// to the north-east. Its inscribed circle holds the largest square.
class TrianglePlane {
 public:
  TrianglePlane(const TqGeoShapeInfo& info, int32_t orientation)
      : side_(std::sqrt(6.0) * info.topEdgeLength), swapped_(orientation == 1) {}

  double side() const { return side_; }

  void enter(GX_POINT point, double* u, double* v) const {
    if (swapped_) std::swap(point.x, point.y);
    *v = (point.y + radius()) / (side_ * kHeight);
    *u = (point.x + side_ / 2) / side_ - *v / 2;
  }
  GX_POINT leave(double u, double v) const {
    const GX_POINT point{side_ * (u + v / 2) - side_ / 2, side_ * kHeight * v - radius()};
    return swapped_ ? GX_POINT{point.y, point.x} : point;
  }

 private:
  static constexpr double kHeight = 0.86602540378443865;
  double radius() const { return side_ * kHeight / 3; }
  const double side_;
  const bool swapped_;
};

std::string triangle_code(double u, double v, int32_t precision);

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_CELL_MATH_H_
