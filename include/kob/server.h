/* The configuration of a server. */
#ifndef KOB_SERVER_H
#define KOB_SERVER_H

#include "kob/types.h"

enum { GX_TRIM_LOCKING_NONE = 1, GX_TRIM_LOCKING_ALL = 2, GX_TRIM_LOCKING_COMPRESS = 3 };

typedef struct GX_SERVERINFO {
  int32_t max_connections;
  int32_t reserved4[7];
  int32_t child_timeout;
  int32_t min_net_block_size, max_net_block_size, min_net_obj_count;
  int32_t max_blob_size; /* -1: no limit */
  int32_t max_mem_blob;
  int32_t auto_commit_freq;
  int32_t max_init_feats;
  int32_t max_distinct;
  int32_t reserved68;
  int32_t stream_pool_size;
  int32_t shape_points_buf_size, attr_buf_size;
  int32_t reserved84;
  int32_t raster_buf_size;
  int32_t max_array_size, max_array_bytes;
  int32_t max_time_diff;
  int32_t status;
  int32_t state_caching, tcp_keepalive, instance_read_only;
  int32_t default_precision; /* 32 or 64 */
  int32_t tlm_interval;
  int32_t logfile_pool_size, min_standalone_logs, max_standalone_logs;
  int32_t allow_session_logfile, hold_log_pool_tables;
  int32_t state_autolocking;
  WChar log_path[512], tmp_path[512], home_path[512];
  int32_t client_count;
  int32_t dbms_id;
  int64_t dbms_properties;
  WChar dbms_version[128];
  WChar os_name[64];
  WChar os_version[128];
  int32_t layer_autolocking;
  int32_t int64_types;
  int32_t large_id_block, small_id_block;
  int32_t errlog_mode;
  int32_t procstats;
  int32_t precision10, detect_8x_null_shape, disable_auto_reg, disable_dc;
  int32_t trim_locking_type;
  int32_t max_grids_per_feat;
  int32_t enable_last_edit_time;
  int32_t purge_threshold;
  WChar reserved3936[32];
  int64_t reserved4000;
  int32_t reserved4008;
} GX_SERVERINFO;
GX_RECORD_SIZE(GX_SERVERINFO, 4016);
GX_FIELD_AT(GX_SERVERINFO, stream_pool_size, 72);
GX_FIELD_AT(GX_SERVERINFO, state_autolocking, 148);
GX_FIELD_AT(GX_SERVERINFO, tmp_path, 1176);
GX_FIELD_AT(GX_SERVERINFO, dbms_properties, 3232);
GX_FIELD_AT(GX_SERVERINFO, layer_autolocking, 3880);
GX_FIELD_AT(GX_SERVERINFO, purge_threshold, 3932);

#endif
