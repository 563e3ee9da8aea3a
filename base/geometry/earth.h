// Where plane coordinates lie on the earth, and how far apart.
#ifndef KOB_BASE_GEOMETRY_EARTH_H_
#define KOB_BASE_GEOMETRY_EARTH_H_

#include <cmath>
#include <span>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"

namespace kob::shape {

// TQ_OUT_OF_RANGE for a shape that reaches beyond a pole, where nothing can be measured.
GX_API int32_t check_latitudes(const GX_SHAPE& shape);

class Earth {
 public:
  explicit Earth(const GX_COORDREF& coordref) : Earth(coordref.coordsys) {}
  explicit Earth(const KU_COORDSYS* system) {
    if (ku_geogcs_p(system)) {
      const KU_SPHEROID* spheroid = ku_datum_spheroid(ku_geogcs_datum(system));
      const double flattening = ku_spheroid_flattening(spheroid);
      axis_ = ku_spheroid_axis(spheroid);
      e2_ = (2 - flattening) * flattening;
      unit_ = ku_unit_factor(ku_geogcs_unit(system));
    } else if (ku_projcs_p(system)) {
      unit_ = ku_unit_factor(ku_projcs_unit(system));
    }
  }

  bool is_geographic() const { return axis_ > 0; }
  double unit() const { return unit_; }  // radians or metres; 1 without a system
  double axis() const { return axis_; }
  // No line on the spheroid is more curved: that of a meridian at the equator.
  double least_radius() const { return axis_ * (1 - e2_); }

  // On the spheroid for a geographic system, in the plane otherwise. The azimuth, clockwise from
  // north, is that at the first point, and only known on the spheroid.
  double metres(const GX_POINT& a, const GX_POINT& b, double* azimuth = nullptr) const {
    if (!is_geographic()) return std::hypot(a.x - b.x, a.y - b.y) * unit_;
    double distance = 0;
    ku_geodesic_distance(axis_, e2_, a.y * unit_, a.x * unit_, b.y * unit_, b.x * unit_, &distance,
                         azimuth, nullptr);
    return distance;
  }
  // The point that lies so far away in a direction; only for a geographic system.
  GX_POINT away(const GX_POINT& from, double metres, double azimuth) const {
    double lon = 0, lat = 0;
    ku_geodesic_coordinate(axis_, e2_, from.x * unit_, from.y * unit_, metres, azimuth, &lon, &lat);
    return {lon / unit_, lat / unit_};
  }

  // Square metres within a closed ring, whose edges are straight in degrees; only for a geographic
  // system.
  double area(std::span<const GX_POINT> ring) const {
    return ku_area_on_spheroid(axis_, e2_, unit_, static_cast<int32_t>(ring.size()), ring.data());
  }

 private:
  double axis_ = 0, e2_ = 0, unit_ = 1;
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_EARTH_H_
