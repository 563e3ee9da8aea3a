// Coordinate references, and spatial references as the store keeps them.
//
// Within a process the coordinate system itself is cloned across. Over XDR only its description
// text travels: who sends a reference fills it before (GXS_prepare_coordsys_for_transmission), who
// receives one makes the system from it.
#ifndef KOB_BASE_PROTOCOL_COORDREF_RECORD_H_
#define KOB_BASE_PROTOCOL_COORDREF_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/coordref.h"
#include "kob/spatial_reference.h"

KOB_DECLARE_RECORD(coordref, GX_COORDREF);
KOB_DECLARE_XDR_RECORD(coordref, GX_COORDREF);
GX_API bool_t xdr_COORDREF(XDR* xdr, GX_COORDREF* record);
GX_API bool_t xdr_COORDREF_30(XDR* xdr, GX_COORDREF* record);
GX_API bool_t xdr_COORDREF_83(XDR* xdr, GX_COORDREF* record);

// Readers fill the coordinate references that the records hold already.
KOB_DECLARE_RECORD(spatialref, GX_SPATIALREFINFO);
KOB_DECLARE_RECORD(spatialref_91, GX_SPATIALREFINFO);
KOB_DECLARE_LIST(spatialref, GX_SPATIALREFINFO, int32_t);
KOB_DECLARE_LIST_91(spatialref, GX_SPATIALREFINFO, int32_t);
KOB_DECLARE_XDR_RECORD(spatialref, GX_SPATIALREFINFO);
KOB_DECLARE_XDR_LIST(spatialref, GX_SPATIALREFINFO, int32_t);
GX_API bool_t xdr_GX_SPATIALREF(XDR* xdr, GX_SPATIALREFINFO* record);

namespace kob::wire {

enum class Coordref { kNow, k91, k83, k30 };

// The layout that the peer takes, which is the same on both sides of a channel.
Coordref coordref_layout(const CHANLSYS* channel);
Coordref coordref_layout(int32_t release);

// A reference within another record. GXE_BAD_COORDREF for null. After a read in an older layout the
// flags tell that the cluster tolerances are the record's own from before.
void coordref(XdrFields& f, GX_COORDREF* r, Coordref layout);
void coordref(WriteBlocks& blocks, GX_COORDREF* r, Coordref layout);
void coordref(ReadBlocks& blocks, GX_COORDREF* r, Coordref layout);

}  // namespace kob::wire

#endif  // KOB_BASE_PROTOCOL_COORDREF_RECORD_H_
