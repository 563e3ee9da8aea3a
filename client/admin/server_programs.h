// What programs on the server's side of the product use of this folder, by these names.
#ifndef KOB_CLIENT_ADMIN_SERVER_PROGRAMS_H_
#define KOB_CLIENT_ADMIN_SERVER_PROGRAMS_H_

#include "kob/instance.h"
#include "kob/server.h"

// Gives every parameter of a record the value that it has in a new one.
GX_API int32_t GXS_initialize_serverinfo(GX_SERVERINFO* info);

// Parameters that applications have no part in.
GX_API int32_t GXS_serverinfo_get_timeout(const GX_SERVERINFO* info, int32_t* seconds);
GX_API int32_t GXS_serverinfo_set_timeout(GX_SERVERINFO* info, int32_t seconds);
GX_API int32_t GXS_serverinfo_get_statecaching(const GX_SERVERINFO* info, int32_t* on);
GX_API int32_t GXS_serverinfo_set_statecaching(GX_SERVERINFO* info, int32_t on);
GX_API int32_t GXS_serverinfo_get_disabledc(const GX_SERVERINFO* info, int32_t* on);
GX_API int32_t GXS_serverinfo_set_disabledc(GX_SERVERINFO* info, int32_t on);

// Switches the 64-bit types of integers on or off for the connection's session.
GX_API int32_t GXS_set_int64types(GX_CONNECTION* connection, int32_t on);

GX_API int32_t GXS_initialize_instanceinfo(GX_INSTANCEINFO* instance);
GX_API int32_t GXS_instance_info_ok(const GX_INSTANCEINFO* instance);

// Does a data source of SQL Server lie in Microsoft's cloud? Its domains are known, another one
// comes from KOBSQLAZUREDATASOURCE. The part in front of the domain needs as much room as the data
// source.
GX_API int32_t GXS_datasource_is_sqlazure(const WChar* data_source, WChar* server_part);
// By which driver servers there, and other SQL Servers, are reached: "ODBC" or "OLEDB"; any other
// word changes nothing, an empty one takes the choice back. `current` gets the choice so far, in 64
// bytes. Both may be null.
GX_API int32_t GXS_putenv_sqlazure_driver(const char* driver, char* current);
GX_API int32_t GXS_putenv_sqlserver_driver(const char* driver, char* current);

#endif  // KOB_CLIENT_ADMIN_SERVER_PROGRAMS_H_
