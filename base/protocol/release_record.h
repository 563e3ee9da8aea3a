// What each end of a channel is: its release, and the configuration of a server.
#ifndef KOB_BASE_PROTOCOL_RELEASE_RECORD_H_
#define KOB_BASE_PROTOCOL_RELEASE_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/release.h"
#include "kob/server.h"

KOB_DECLARE_RECORD(release, GX_RELEASE);
// The first item of a new server. It has this form whatever the releases are, since neither end
// knows the other's yet.
KOB_DECLARE_RECORD(release_83, GX_RELEASE);
GX_API int32_t CH_read_release_30(CHANLSYS* channel, GX_RELEASE* record);
KOB_DECLARE_XDR_RECORD(release, GX_RELEASE);
KOB_DECLARE_XDR_RECORD(release_83, GX_RELEASE);
GX_API bool_t xdr_RELEASE(XDR* xdr, GX_RELEASE* record);
GX_API bool_t xdr_RELEASE_83(XDR* xdr, GX_RELEASE* record);

// A path that is too long for its field is GXE_BUFFER_TOO_SMALL.
KOB_DECLARE_RECORD(serverInfo, GX_SERVERINFO);
KOB_DECLARE_RECORD(serverInfo_TechPrv, GX_SERVERINFO);
KOB_DECLARE_XDR_RECORD(serverInfo, GX_SERVERINFO);
KOB_DECLARE_XDR_RECORD(serverInfo_TechPrv, GX_SERVERINFO);
// The layout of a release that the caller names.
GX_API int32_t XDR_write_serverInfo_ByRelease(XDR* xdr, const GX_SERVERINFO* record,
                                              int32_t release);
GX_API int32_t XDR_read_serverInfo_ByRelease(XDR* xdr, GX_SERVERINFO* record, int32_t release);

#endif  // KOB_BASE_PROTOCOL_RELEASE_RECORD_H_
