/* Instances by their instance string ("kob:sqlite:/data/city.db"), without a connection. */
#ifndef KOB_INSTANCE_TEXT_H
#define KOB_INSTANCE_TEXT_H

#include "kob/instance.h"
#include "kob/server.h"

/* With 8-bit texts. */
typedef struct GX_INSTANCE_CONFIG_A {
  int32_t numbers[27]; /* those in front of the paths of GX_INSTANCE_CONFIG */
  char home_path[512], log_path[512], tmp_path[512];
  int32_t dbms_id;
  int64_t dbms_properties;
  int32_t client_count;
  int32_t state_caching, tcp_keepalive, instance_read_only;
  int32_t default_precision;
  int32_t state_autolocking;
} GX_INSTANCE_CONFIG_A;
GX_RECORD_SIZE(GX_INSTANCE_CONFIG_A, 1680);

/*
 * Where the DBMS's server library lies and for which DBMS it is; all else is not known without a
 * connection and has its default. An empty string is that of the variable KOBINSTANCE.
 * GXE_UNSUPPORTED for one that leads to another computer.
 */
GX_API int32_t GX_instance_configurationW(const WChar* server, const WChar* instance,
                                          GX_INSTANCE_CONFIG* configuration);
GX_API int32_t GX_instance_configuration(const char* server, const char* instance,
                                         GX_INSTANCE_CONFIG_A* configuration);
GX_API int32_t GX_instance_serverconfig_get_infoW(const WChar* server, const WChar* instance,
                                                  GX_SERVERINFO* svr_config);
GX_API int32_t GX_instance_serverconfig_get_info(const char* server, const char* instance,
                                                 GX_SERVERINFO* svr_config);
/* Asks the server library for its release. */
GX_API int32_t GX_instance_statusW(const WChar* server, const WChar* instance,
                                   GX_INSTANCE_STATUS* status);
GX_API int32_t GX_instance_status(const char* server, const char* instance,
                                  GX_INSTANCE_STATUS_A* status);

/* Does the server run within this process? Either the connection or the string may be missing. */
GX_API int32_t GX_connection_is_direct_connectW(GX_CONNECTION* connection, const WChar* instance,
                                                int32_t* is_direct);
GX_API int32_t GX_connection_is_direct_connect(GX_CONNECTION* connection, const char* instance,
                                               int32_t* is_direct);
/* Is it a data warehouse in a cloud: BigQuery, Redshift or Snowflake? */
GX_API int32_t GX_instance_is_CDW(const WChar* instance, int32_t* is_cdw);

/* Option 2, 3 or 7, for the instance behind a connection. */
GX_API int32_t GX_connection_instance_control(GX_CONNECTION* connection, int32_t option);

#endif
