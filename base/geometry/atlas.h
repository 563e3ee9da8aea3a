// Which part of the earth lies where in a plane, roughly.
//
// A plane is a page, and each page may be taken apart into four. Of every page it is known between
// which longitudes and latitudes all lies that it shows. So shapes that are far from a place are
// told apart from those near it without leading each of them back to the earth.
#ifndef KOB_BASE_GEOMETRY_ATLAS_H_
#define KOB_BASE_GEOMETRY_ATLAS_H_

#include <memory>
#include <string>
#include <vector>

#include "base/geometry/tq.h"
#include "base/projection/ku.h"

namespace kob::shape {

inline bool is_within(const GX_ENVELOPE& inner, const GX_ENVELOPE& outer) {
  return inner.minx >= outer.minx && inner.maxx <= outer.maxx && inner.miny >= outer.miny &&
         inner.maxy <= outer.maxy;
}

// Grows as it is asked, so one thread at a time may use it.
class GX_CLASS Atlas {
 public:
  struct Page {
    GX_ENVELOPE in_plane;
    // The middle lies within half a turn of 0, and the sides where they lie from there.
    GX_ENVELOPE on_earth;
    int32_t level;
    int32_t parts;  // the first of four, or 0
  };

  // `earth` is a geographic system.
  Atlas(const KU_COORDSYS* plane, const KU_COORDSYS* earth);
  // The first page is the whole plane, as far as it shows no place twice. There is none for a plane
  // of which that is not known.
  const std::vector<Page>& pages() const { return pages_; }
  // The first of the four parts of a page, or 0 for one that is taken apart no further.
  int32_t take_apart(int32_t page);
  // A full one is better begun anew.
  bool is_full() const { return pages_.size() >= kMostPages; }

 private:
  static constexpr size_t kMostPages = 1 << 15;

  void add(const GX_ENVELOPE& box, int32_t level);

  struct Free {
    void operator()(KU_COORDSYS* system) const { ku_coordsys_del(system); }
  };
  const std::unique_ptr<KU_COORDSYS, Free> plane_, earth_;
  const double turn_;
  std::vector<Page> pages_;
};

// Those that somebody has used.
class GX_CLASS Atlases {
 public:
  std::shared_ptr<Atlas> find(const KU_COORDSYS* plane, const KU_COORDSYS* earth);

 private:
  struct Known {
    std::string systems;
    std::shared_ptr<Atlas> atlas;
  };
  std::vector<Known> known_;
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_ATLAS_H_
