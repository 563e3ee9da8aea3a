// A shape taken apart for editing.
#ifndef KOB_BASE_GEOMETRY_DRAFT_H_
#define KOB_BASE_GEOMETRY_DRAFT_H_

#include "base/geometry/geometry.h"

namespace kob::shape {

struct Draft {
  using Lines = std::vector<Points>;

  // Rings come without their last point, which is the first again; one that is not closed is taken
  // as if it were.
  explicit Draft(const GX_SHAPE& shape);

  // Puts the parts together again.
  Points assemble() const;
  // Makes the target what is assembled, when it keeps the rules.
  int32_t store(GX_SHAPE* target) const;

  int32_t type;  // without GX_MULTIPART
  bool has_z, has_m;
  std::vector<Lines> parts;  // the rings of an area, else one line or point each
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_DRAFT_H_
