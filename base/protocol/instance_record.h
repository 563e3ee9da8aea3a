// What administrators see of an instance: its status, users, locks and server processes.
#ifndef KOB_BASE_PROTOCOL_INSTANCE_RECORD_H_
#define KOB_BASE_PROTOCOL_INSTANCE_RECORD_H_

#include "base/protocol/wire_record.h"
#include "kob/instance.h"

KOB_DECLARE_RECORD(gx_instance_status, GX_INSTANCE_STATUS);
KOB_DECLARE_RECORD(gx_instance_status_91, GX_INSTANCE_STATUS);
KOB_DECLARE_XDR_RECORD(gx_instance_status, GX_INSTANCE_STATUS);
KOB_DECLARE_XDR_RECORD(gx_instance_status_83, GX_INSTANCE_STATUS);
GX_API bool_t xdr_GX_INSTANCE_STATUS(XDR* xdr, GX_INSTANCE_STATUS* record);
GX_API bool_t xdr_GX_INSTANCE_STATUS_83(XDR* xdr, GX_INSTANCE_STATUS* record);

KOB_DECLARE_LIST(gx_instance_user, GX_INSTANCE_USER, int32_t);
KOB_DECLARE_LIST_91(gx_instance_user, GX_INSTANCE_USER, int32_t);
KOB_DECLARE_XDR_LIST(gx_instance_user, GX_INSTANCE_USER, int32_t);
KOB_DECLARE_XDR_RECORD(gx_instance_user, GX_INSTANCE_USER);
KOB_DECLARE_XDR_RECORD(gx_instance_user_93, GX_INSTANCE_USER);
GX_API int32_t XDR_write_gx_instance_user_92(XDR* xdr, const GX_INSTANCE_USER* record);
GX_API bool_t xdr_GX_INSTANCE_USER(XDR* xdr, GX_INSTANCE_USER* record);
GX_API bool_t xdr_GX_INSTANCE_USER_93(XDR* xdr, GX_INSTANCE_USER* record);

KOB_DECLARE_LIST(instance, GX_INSTANCEINFO, int32_t);
KOB_DECLARE_XDR_LIST(instance, GX_INSTANCEINFO, int32_t);

KOB_DECLARE_LIST(gx_instance_layer_lock, GX_INSTANCE_LOCK, int32_t);
KOB_DECLARE_LIST(gx_instance_state_lock, GX_INSTANCE_STATE_LOCK, int32_t);
KOB_DECLARE_LIST_91(gx_instance_state_lock, GX_INSTANCE_STATE_LOCK, int32_t);
KOB_DECLARE_LIST(gx_instance_table_lock, GX_INSTANCE_TABLE_LOCK, int32_t);
KOB_DECLARE_LIST(gx_instance_version_lock, GX_INSTANCE_VERSION_LOCK, int32_t);
KOB_DECLARE_LIST(gx_instance_statistics_lock, GX_INSTANCE_STATS, int32_t);

// The names over XDR are not quite the same.
GX_API int32_t XDR_write_gx_instance_lock_list(XDR* xdr, const GX_INSTANCE_LOCK* records,
                                               int32_t count);
GX_API int32_t XDR_read_gx_instance_layer_lock_list(XDR* xdr, GX_INSTANCE_LOCK* records,
                                                    int32_t* count);
KOB_DECLARE_XDR_LIST(gx_instance_state_lock, GX_INSTANCE_STATE_LOCK, int32_t);
KOB_DECLARE_XDR_LIST(gx_instance_table_lock, GX_INSTANCE_TABLE_LOCK, int32_t);
KOB_DECLARE_XDR_LIST(gx_instance_version_lock, GX_INSTANCE_VERSION_LOCK, int32_t);
KOB_DECLARE_XDR_LIST(gx_instance_stats_lock, GX_INSTANCE_STATS, int32_t);
KOB_DECLARE_XDR_RECORD(gx_instance_lock, GX_INSTANCE_LOCK);
KOB_DECLARE_XDR_RECORD(gx_instance_state_lock, GX_INSTANCE_STATE_LOCK);
GX_API int32_t XDR_write_gx_instance_state_lock_91(XDR* xdr, const GX_INSTANCE_STATE_LOCK* record);
KOB_DECLARE_XDR_RECORD(gx_instance_table_lock, GX_INSTANCE_TABLE_LOCK);
KOB_DECLARE_XDR_RECORD(gx_instance_version_lock, GX_INSTANCE_VERSION_LOCK);
KOB_DECLARE_XDR_RECORD(gx_instance_stats, GX_INSTANCE_STATS);
GX_API bool_t xdr_GX_INSTANCE_LOCK(XDR* xdr, GX_INSTANCE_LOCK* record);
GX_API bool_t xdr_GX_INSTANCE_STATE_LOCK(XDR* xdr, GX_INSTANCE_STATE_LOCK* record);
GX_API bool_t xdr_GX_INSTANCE_STATE_LOCK_91(XDR* xdr, GX_INSTANCE_STATE_LOCK* record);
GX_API bool_t xdr_GX_INSTANCE_TABLE_LOCK(XDR* xdr, GX_INSTANCE_TABLE_LOCK* record);
GX_API bool_t xdr_GX_INSTANCE_VERSION_LOCK(XDR* xdr, GX_INSTANCE_VERSION_LOCK* record);
GX_API bool_t xdr_GX_INSTANCE_STATS(XDR* xdr, GX_INSTANCE_STATS* record);

// The configuration, for server programs: the newest form and those of older releases. What a form
// does not bring the reader sets to its default.
KOB_DECLARE_XDR_RECORD(gx_instance_config, GX_INSTANCE_CONFIG);
KOB_DECLARE_XDR_RECORD(gx_instance_config_83, GX_INSTANCE_CONFIG);
KOB_DECLARE_XDR_RECORD(gx_instance_config_801, GX_INSTANCE_CONFIG);
GX_API int32_t XDR_read_gx_instance_config_30(XDR* xdr, GX_INSTANCE_CONFIG* record);
GX_API bool_t xdr_GX_INSTANCE_CONFIG(XDR* xdr, GX_INSTANCE_CONFIG* record);
GX_API bool_t xdr_GX_INSTANCE_CONFIG_83(XDR* xdr, GX_INSTANCE_CONFIG* record);

#endif  // KOB_BASE_PROTOCOL_INSTANCE_RECORD_H_
