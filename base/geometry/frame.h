// Two shapes of a plane that goes around the earth, side by side as they lie there.
//
// The plane ends at a meridian, the earth does not. What lies there is kept on either side, goes on
// beyond the end, or comes in two parts. So one shape gets a frame, the piece of the plane around
// it that is one turn wide. Others are led into it by whole turns, and parts that meet there become
// one. Nothing is rounded on the way, and in the frame two shapes are compared as in any plane.
#ifndef KOB_BASE_GEOMETRY_FRAME_H_
#define KOB_BASE_GEOMETRY_FRAME_H_

#include "base/geometry/reach.h"
#include "base/geometry/turn.h"

namespace kob::shape {

// Shapes in this box meet one of that extent after no turn, and are compared with it as both are:
// nearly all. With open poles what lies at one lies within a window that ends there.
GX_API GX_ENVELOPE frame_of(const GX_ENVELOPE& extent, const Turn& turn,
                            bool has_open_poles = false);

class GX_CLASS Frame {
 public:
  // `roomy` is the reference of the plane, with room for some turns on each side.
  int32_t set(const GX_SHAPE& shape, const GX_COORDREF& roomy, const Turn& turn);
  // Leads another one there, which stays until the next one comes.
  int32_t take(const GX_SHAPE& other, bool has_open_poles = false);

  const GX_SHAPE* shape() const { return shape_.get(); }
  const GX_SHAPE* other() const { return other_.get(); }

 private:
  bool has_turns(const GX_SHAPE& shape) const;
  bool is_around(const GX_SHAPE& shape) const;
  int32_t lead(int64_t left, int64_t right, GX_SHAPE* shape) const;
  int32_t begin_anew(const GX_SHAPE& given, GX_SHAPE* line) const;
  int32_t go_around(const GX_SHAPE& given);
  int32_t take_around(const GX_SHAPE& given);
  void take_from_poles();

  Reached shape_, other_;
  Turn turn_;
  int64_t length_ = 0, end_ = 0, south_ = 0, north_ = 0;  // in whole units
  int64_t near_ = 0;        // so far an end or a pole may have been rounded
  bool is_around_ = false;  // has the shape all longitudes, and no sides?
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_FRAME_H_
