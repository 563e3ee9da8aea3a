/*
 * The configuration of a server: of its instance, or of one connection's session. A new record has
 * values that no server takes. It is filled from the server, changed here, and sent back:
 *
 *   GX_serverconfig_get_session_info(connection, info);
 *   GX_serverinfo_set_int64types(info, 1);
 *   GX_serverconfig_alter_session(connection, info);
 */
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

/* GXE_BAD_SERVERINFO from all of them for a missing record. */
GX_API int32_t GX_serverinfo_create(GX_SERVERINFO** svrInfo);
GX_API void GX_serverinfo_free(GX_SERVERINFO* svrInfo);

/* A getter and a setter for each parameter. GXE_INVALID_PARAMETER for a value that it can't have.
 */
#define GX_SERVER_PARAMETER(name)                                                        \
  GX_API int32_t GX_serverinfo_get_##name(const GX_SERVERINFO* svrInfo, int32_t* value); \
  GX_API int32_t GX_serverinfo_set_##name(GX_SERVERINFO* svrInfo, int32_t value)

/* 0 and more */
GX_SERVER_PARAMETER(maxconnections);
GX_SERVER_PARAMETER(minbufsize);
GX_SERVER_PARAMETER(maxbufsize);
GX_SERVER_PARAMETER(minbufobjects);
GX_SERVER_PARAMETER(blobmem);
GX_SERVER_PARAMETER(autocommit);
GX_SERVER_PARAMETER(maxinitialfeats);
GX_SERVER_PARAMETER(maxdistinct);
GX_SERVER_PARAMETER(streampoolsize);
GX_SERVER_PARAMETER(shapeptsbufsize);
GX_SERVER_PARAMETER(attrbufsize);
GX_SERVER_PARAMETER(rasterbufsize);
GX_SERVER_PARAMETER(maxarraysize);
GX_SERVER_PARAMETER(maxarraybytes);
GX_SERVER_PARAMETER(logfilepoolsize);
GX_SERVER_PARAMETER(maxstandalonelogs); /* nor less than the server's minimum */
GX_SERVER_PARAMETER(largeidblock);
GX_SERVER_PARAMETER(smallidblock);
/* From another number on */
GX_SERVER_PARAMETER(maxblobsize);     /* -1, which is no limit */
GX_SERVER_PARAMETER(maxtimediff);     /* -98 */
GX_SERVER_PARAMETER(errlogmode);      /* -1 */
GX_SERVER_PARAMETER(procstats);       /* -1 */
GX_SERVER_PARAMETER(maxgridsperfeat); /* 1000 */
/* Some numbers */
GX_SERVER_PARAMETER(defaultprecision);    /* 32 or 64 */
GX_SERVER_PARAMETER(tlm_interval);        /* -1, or 1 and more */
GX_SERVER_PARAMETER(trimlocking);         /* GX_TRIM_LOCKING_... */
GX_SERVER_PARAMETER(allowsessionlogfile); /* 0 or 1 */
GX_SERVER_PARAMETER(holdlogpooltables);   /* 0 or 1 */
/* Switches: any number but 0 is on */
GX_SERVER_PARAMETER(tcpkeepalive);
GX_SERVER_PARAMETER(readonly);
GX_SERVER_PARAMETER(stateautolocking);
GX_SERVER_PARAMETER(layerautolocking);
GX_SERVER_PARAMETER(int64types);
GX_SERVER_PARAMETER(precision10);
GX_SERVER_PARAMETER(detect8Xnullshape);
GX_SERVER_PARAMETER(disableautoreg);

#undef GX_SERVER_PARAMETER

/* The folder for temporary files; room for 512 characters. */
GX_API int32_t GX_serverinfo_get_tempdirW(const GX_SERVERINFO* svrInfo, WChar* tempdir);
GX_API int32_t GX_serverinfo_get_tempdir(const GX_SERVERINFO* svrInfo, char* tempdir);
GX_API int32_t GX_serverinfo_set_tempdirW(GX_SERVERINFO* svrInfo, const WChar* tempdir);
GX_API int32_t GX_serverinfo_set_tempdir(GX_SERVERINFO* svrInfo, const char* tempdir);

/* Which parameter a server did not take, by its name in the server's configuration file. */
typedef struct GX_SERVERCONFIG_ERROR {
  WChar keyword[32];
  WChar message[512]; /* empty for a value that was refused before anything was sent */
  int32_t value;
} GX_SERVERCONFIG_ERROR;
typedef struct GX_SERVERCONFIG_ERROR_A {
  char keyword[32];
  char message[512];
  int32_t value;
} GX_SERVERCONFIG_ERROR_A;

GX_API int32_t GX_serverconfig_get_info(GX_CONNECTION* handle, GX_SERVERINFO* svrInfo);
GX_API int32_t GX_serverconfig_get_session_info(GX_CONNECTION* handle, GX_SERVERINFO* svrInfo);
/* The error is filled after a failure, but for GXE_READ_ONLY. It may be null. */
GX_API int32_t GX_serverconfig_alterW(GX_CONNECTION* handle, const GX_SERVERINFO* svrInfo,
                                      GX_SERVERCONFIG_ERROR* error);
GX_API int32_t GX_serverconfig_alter(GX_CONNECTION* handle, const GX_SERVERINFO* svrInfo,
                                     GX_SERVERCONFIG_ERROR_A* error);
GX_API int32_t GX_serverconfig_alter_session(GX_CONNECTION* handle, const GX_SERVERINFO* svrInfo);

#endif
