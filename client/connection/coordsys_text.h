// Coordinate systems cross a channel as text, in the description of their reference.
#ifndef KOB_CLIENT_CONNECTION_COORDSYS_TEXT_H_
#define KOB_CLIENT_CONNECTION_COORDSYS_TEXT_H_

#include "kob/coordref.h"

// Before a reference is sent: writes the text. It stays with the reference until it is dropped.
int32_t GXS_prepare_coordsys_for_transmission(GX_COORDREF* coordref);
// After one has come: makes the system from the text and drops the text. A system that the
// reference has already stays.
int32_t GXS_rebuild_transmitted_coordsys(GX_COORDREF* coordref);

namespace kob {

void drop_coordsys_text(GX_COORDREF* coordref);

// Before a reference is read into one that a caller may have used: a channel brings no word of the
// systems that a reference lacks, so those of the former one would stay. Null has none.
void forget_systems(GX_COORDREF* coordref);

// The system as text for the time of a request, in a record that the request fills anyway.
class PreparedCoordref {
 public:
  explicit PreparedCoordref(GX_COORDREF* coordref)
      : coordref_(coordref), status_(GXS_prepare_coordsys_for_transmission(coordref)) {}
  ~PreparedCoordref() { drop_coordsys_text(coordref_); }
  PreparedCoordref(const PreparedCoordref&) = delete;
  int32_t status() const { return status_; }

 private:
  GX_COORDREF* coordref_;
  int32_t status_;
};

// The reference of a caller as it travels, for the time of a request. Other threads may just use
// the caller's own with connections of theirs, so the text stands in a copy.
class SentCoordref {
 public:
  explicit SentCoordref(const GX_COORDREF* original) : copy_(original ? *original : GX_COORDREF{}) {
    copy_.description = nullptr;
    status_ = GXS_prepare_coordsys_for_transmission(&copy_);
  }
  ~SentCoordref() { drop_coordsys_text(&copy_); }
  SentCoordref(const SentCoordref&) = delete;
  int32_t status() const { return status_; }
  GX_COORDREF* get() { return &copy_; }
  const GX_COORDREF* get() const { return &copy_; }

 private:
  GX_COORDREF copy_;  // its systems are the original's
  int32_t status_;
};

// Makes the system of a copy from the text that the original has, if any.
int32_t rebuild_copy(const GX_COORDREF* original, GX_COORDREF* copy);

}  // namespace kob

#endif  // KOB_CLIENT_CONNECTION_COORDSYS_TEXT_H_
