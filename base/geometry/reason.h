// What a refusal was about. A status tells the rule only; where and with which values it was broken
// is noted here for the calling thread. The text is made when somebody asks, so refusals stay
// cheap.
#ifndef KOB_BASE_GEOMETRY_REASON_H_
#define KOB_BASE_GEOMETRY_REASON_H_

#include <memory>

#include "base/geometry/tq.h"
#include "base/geometry/units.h"

namespace kob::shape {

// These note what they are given and return the code for it.
int32_t refuse_value(const char* name, double value, const Axis& axis, double limit);
int32_t refuse_id(int32_t id);
int32_t refuse_description();
// For what ku_transform() answers when it fails: TQ_NOT_PROJECTED_NOW says nothing about the place.
int32_t refuse_move(int32_t answer);
// A place in system units, until the reference is known in which it lies.
int32_t refuse_at(int32_t code, const GX_SYSTEM_POINT& place);
void locate_refusal(const GX_COORDREF* coordref);

// What the calling thread has noted is as before when this one ends.
class GX_CLASS KeptReason {
 public:
  KeptReason();
  ~KeptReason();
  KeptReason(const KeptReason&) = delete;

 private:
  struct Noted;
  const std::unique_ptr<Noted> noted_;  // null: nothing, as mostly, or there was no memory
};

}  // namespace kob::shape

#endif  // KOB_BASE_GEOMETRY_REASON_H_
