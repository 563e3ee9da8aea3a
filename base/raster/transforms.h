// How a band lies on the ground: a list of transformations in pairs, of which each may be missing.
#ifndef KOB_BASE_RASTER_TRANSFORMS_H_
#define KOB_BASE_RASTER_TRANSFORMS_H_

#include <memory>

#include "base/raster/array.h"
#include "base/raster/serialize.h"
#include "kob/raster.h"

namespace kob::raster {

// What a record of a transformation owns. A copy goes into a record that owns nothing; both throw
// integers. Releasing leaves a record of no type.
GX_CLASS void copy_transform(GX_TRANSFORMINFO& target, const GX_TRANSFORMINFO& source);
GX_CLASS void release_transform(GX_TRANSFORMINFO& transform);

}  // namespace kob::raster

// The flat form of a list: version, number of pairs (32 bits each); for each element a byte that
// says whether it is there; then its tag (4 bytes), type (32 bits), name (256 units), and by type
//   2: the coordinate system as text in 1,024 bytes, a byte that says whether a geographic
//      transformation follows, that one's text in 1,024 bytes
//   3: the order (32 bits), 6, 12 or 20 coefficients
//   4: the caller's number, a length (32 bits each), the bytes
// Version 0, for old peers, has 128 units of a name, little-endian.
class GX_CLASS RasterXform : public SerializedValue<RasterXform> {
 public:
  struct GX_CLASS Transform : GX_TRANSFORMINFO {
    Transform() : GX_TRANSFORMINFO{} {}
    explicit Transform(const GX_TRANSFORMINFO& other) : Transform() {
      kob::raster::copy_transform(*this, other);
    }
    Transform(const Transform& other) : Transform(static_cast<const GX_TRANSFORMINFO&>(other)) {}
    Transform& operator=(const Transform&) = delete;
    ~Transform() { kob::raster::release_transform(*this); }
  };
  typedef std::unique_ptr<Transform> Slot;

  RasterXform() = default;
  explicit RasterXform(int32_t count);  // of empty transformations
  explicit RasterXform(const RasterXform* other);
  RasterXform(const RasterXform& other) : RasterXform(&other) {}
  RasterXform& operator=(const RasterXform&) = delete;

  int32_t version = 1;
  kob::raster::Array<Slot> slots;

 private:
  friend SerializedValue<RasterXform>;
  static constexpr bool kMayBePadded = true;
  void fields(kob::raster::Body& body);
};

#endif  // KOB_BASE_RASTER_TRANSFORMS_H_
