// States, versions, branches and archives.
#ifndef KOB_BASE_PROTOCOL_STATE_RECORD_H_
#define KOB_BASE_PROTOCOL_STATE_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/branch.h"
#include "kob/state.h"

// Readers give each state a lineage of its own, which the caller frees; what the record had before
// is not freed. After a failure there is none.
KOB_DECLARE_RECORD(state, GX_STATEINFO);
KOB_DECLARE_LIST(state, GX_STATEINFO, int32_t);
KOB_DECLARE_RECORD(state_91, GX_STATEINFO);
KOB_DECLARE_LIST_91(state, GX_STATEINFO, int32_t);
KOB_DECLARE_XDR_RECORD(state, GX_STATEINFO);
KOB_DECLARE_XDR_LIST(state, GX_STATEINFO, int32_t);
GX_API bool_t xdr_STATE(XDR* xdr, GX_STATEINFO* record);

KOB_DECLARE_RECORD(statecompressinfo, GX_STATECOMPRESSINFO);

KOB_DECLARE_RECORD(version, GX_VERSIONINFO);
KOB_DECLARE_LIST(version, GX_VERSIONINFO, int32_t);
KOB_DECLARE_RECORD(version_91, GX_VERSIONINFO);
KOB_DECLARE_LIST_91(version, GX_VERSIONINFO, int32_t);
KOB_DECLARE_XDR_RECORD(version, GX_VERSIONINFO);
KOB_DECLARE_XDR_LIST(version, GX_VERSIONINFO, int32_t);
GX_API bool_t xdr_VERSION(XDR* xdr, GX_VERSIONINFO* record);

// Only within a process, else GXE_RELEASE_UNSUPPORTED.
KOB_DECLARE_RECORD(branch, GX_BRANCHINFO);
KOB_DECLARE_LIST(branch, GX_BRANCHINFO, int32_t);
KOB_DECLARE_RECORD(branch_session, GX_BRANCHSESSION);

// A sequence of single items.
KOB_DECLARE_RECORD(archive, GX_ARCHIVEINFO);

#endif  // KOB_BASE_PROTOCOL_STATE_RECORD_H_
