// Locks on objects of applications, on tables, versions and layers.
#ifndef KOB_BASE_PROTOCOL_LOCK_RECORD_H_
#define KOB_BASE_PROTOCOL_LOCK_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/lock.h"

// The plain functions choose the layout by what the channel speaks, while the _91 ones keep to the
// 91 layout on any channel.
KOB_DECLARE_RECORD(object_lock, GX_OBJECTLOCKINFO);
KOB_DECLARE_LIST(object_lock, GX_OBJECTLOCKINFO, int32_t);
KOB_DECLARE_RECORD(object_lock_91, GX_OBJECTLOCKINFO);
KOB_DECLARE_LIST_91(object_lock, GX_OBJECTLOCKINFO, int32_t);
KOB_DECLARE_XDR_RECORD(object_lock, GX_OBJECTLOCKINFO);
KOB_DECLARE_XDR_LIST(object_lock, GX_OBJECTLOCKINFO, int32_t);
// Like other XDR filters it serves both directions, and fields() fixes the order of the members
// for both.
GX_API bool_t xdr_GX_OBJECT_LOCK(XDR* xdr, GX_OBJECTLOCKINFO* record);

KOB_DECLARE_LIST(gx_table_lock, GX_TABLE_LOCK, int32_t);
KOB_DECLARE_LIST_91(gx_table_lock, GX_TABLE_LOCK, int32_t);
GX_API bool_t xdr_GX_TABLE_LOCK(XDR* xdr, GX_TABLE_LOCK* record);

// Unlike the other locks, these have no _91 list, so an old layout is used only when the channel
// calls for it.
KOB_DECLARE_LIST(gx_version_lock, GX_VERSION_LOCK, int32_t);
GX_API bool_t xdr_GX_VERSION_LOCK(XDR* xdr, GX_VERSION_LOCK* record);

KOB_DECLARE_LIST(gx_layer_locks, GX_LAYER_LOCKS, int32_t);
KOB_DECLARE_LIST_91(gx_layer_locks, GX_LAYER_LOCKS, int32_t);
KOB_DECLARE_XDR_LIST(gx_layer_locks, GX_LAYER_LOCKS, int32_t);
GX_API bool_t xdr_GX_LAYER_LOCKS(XDR* xdr, GX_LAYER_LOCKS* record);

#endif  // KOB_BASE_PROTOCOL_LOCK_RECORD_H_
