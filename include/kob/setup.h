/*
 * What a tool asks before it makes or upgrades the engine's tables (a mapvault) in a database, or
 * installs the types st_geometry and ST_Pixgrid there.
 *
 * Status, answer and message are three things. The status tells whether the question could be
 * asked; only where it says so a "no" is a failure. A message is for people: what to grant or to
 * copy, also as advice beside a "yes". It is a new text, which GX_connection_free_infoMessage takes
 * back, or null when there is nothing to say. Who wants none gives no address.
 *
 * A SQLite store needs no set-up. There the answers are "yes", "nothing to do" or
 * GXE_NOT_IMPLEMENTED, and nobody is asked.
 */
#ifndef KOB_SETUP_H
#define KOB_SETUP_H

#include "kob/connection.h"

enum {
  GX_SETUP_CREATE = 1,
  GX_SETUP_UPGRADE = 2,
  GX_SETUP_INSTALL_PIXGRID = 3,
  GX_SETUP_UPGRADE_PIXGRID = 4,
  GX_SETUP_INSTALL_GEOMETRY = 5,
  GX_SETUP_UPGRADE_GEOMETRY = 6,
  GX_SETUP_CREATE_POSTGIS = 7, /* these two: for the configuration of PostgreSQL only */
  GX_SETUP_UPGRADE_POSTGIS = 8
};

/* Frees a message of either kind. */
GX_API void GX_connection_free_infoMessage(void* infoMessage);

/* May the user do it? "No" comes with GXE_ADMIN_NEEDS_PRIVILEGES mostly, or only with a message. */
GX_API int32_t GX_connection_has_setup_privilegesW(GX_CONNECTION* connection, int32_t SetupOption,
                                                   int32_t* HasSetupPrivileges,
                                                   WChar** InfoMessage);
GX_API int32_t GX_connection_has_setup_privileges(GX_CONNECTION* connection, int32_t SetupOption,
                                                  int32_t* HasSetupPrivileges, char** InfoMessage);

/*
 * Is the database ready for it? 0: yes. 1: yes, with advice. Below 0: no, -1 or one of the statuses
 * GXE_ST_GEOMETRY_... GXE_NOT_IMPLEMENTED for a DBMS that needs no set-up.
 *
 * Call it outside of transactions. On Oracle it may make two functions that tell the release of a
 * library, which commits. On PostgreSQL it may make one, and when its library is missing the DBMS
 * gives the transaction up.
 */
GX_API int32_t GX_connection_check_setup_configurationW(GX_CONNECTION* connection,
                                                        int32_t SetupOption,
                                                        int32_t* CanSetupInstance,
                                                        WChar** InfoMessage);
GX_API int32_t GX_connection_check_setup_configuration(GX_CONNECTION* connection,
                                                       int32_t SetupOption,
                                                       int32_t* CanSetupInstance,
                                                       char** InfoMessage);
/* Asks it of what only Oracle and SQL Server have: engine's tables of single users beside the
 * main ones, and several databases with one administration. For others the answer is 0.
 */
GX_API int32_t GX_connection_check_user_schema_configurationW(GX_CONNECTION* connection,
                                                              int32_t SetupOption,
                                                              int32_t* CanSetupInstance,
                                                              WChar** InfoMessage);
GX_API int32_t GX_connection_check_user_schema_configuration(GX_CONNECTION* connection,
                                                             int32_t SetupOption,
                                                             int32_t* CanSetupInstance,
                                                             char** InfoMessage);

/* May this user upgrade the engine's tables, 1 or 0? Looks at privileges and, as above, at
 * libraries. */
GX_API int32_t GX_connection_can_upgrade_instanceW(GX_CONNECTION* connection,
                                                   int32_t* CanUpgradeInstance,
                                                   WChar** InfoMessage);
GX_API int32_t GX_connection_can_upgrade_instance(GX_CONNECTION* connection,
                                                  int32_t* CanUpgradeInstance, char** InfoMessage);

/* Are the engine's tables, or its functions in the database, older than the server? */
GX_API int32_t GX_connection_is_instance_upgradable(GX_CONNECTION* connection,
                                                    int32_t* is_upgradeable);
GX_API int32_t GX_connection_is_mvl_util_upgradable(GX_CONNECTION* connection,
                                                    int32_t* is_upgradeable);
GX_API int32_t GX_mvl_util_functions_create(GX_CONNECTION* connection);

/*
 * Does PostgreSQL know a type of shapes: st_geometry, geometry or geography, the last two also with
 * pg_ in front? GXE_STREAM_FINISHED comes with "no".
 */
GX_API int32_t GX_connection_is_storage_type_installedW(GX_CONNECTION* connection,
                                                        const char* geom_type_name,
                                                        int32_t* is_installed);

/* Can columns of XML be searched? Bit 1: by their text. Bit 2: set for the DBMS that have XML of
 * their own. A message tells what is missing. */
GX_API int32_t GX_connection_is_instance_xml_enabledW(GX_CONNECTION* connection,
                                                      int32_t* isInstanceXMLEnabled,
                                                      WChar** infoMessage);
GX_API int32_t GX_connection_is_instance_xml_enabled(GX_CONNECTION* connection,
                                                     int32_t* isInstanceXMLEnabled,
                                                     char** infoMessage);

/* Whoever reads SQL Server doesn't wait for who writes any more. Nothing to do for other DBMSs.
 * GXE_UPGRADE_NEEDS_EXCLUSIVE while others are connected. */
GX_API int32_t GX_connection_enable_snapshot(GX_CONNECTION* connection, WChar** InfoMessage);
/* Whether CAD data of new rows lies in the feature, or beside it. */
GX_API int32_t GX_connection_set_inline_cad(GX_CONNECTION* connection, int32_t enable_inline_cad);

#endif
