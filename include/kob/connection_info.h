/*
 * The description of a connection. An application fills it property by property, compares and
 * checks it, and takes from it the texts that open the connection. No server is asked.
 *
 *   GX_CONNECTION_INFO* info;
 *   WChar server[1024], instance[1024], database[512];
 *   GX_connectioninfo_create(&info);
 *   GX_connectioninfo_set_connection_type(info, GX_CONNECTION_INFO_TYPE_IS_SQLITE);
 *   GX_connectioninfo_set_propertyW(info, GX_CONNECTION_INFO_CONNECTION_STRING, u"/data/city.db");
 *   GX_connectioninfo_get_connection_stringsW(info, server, instance, database, NULL, NULL);
 *
 * It goes the other way round too: an instance string such as "kob:postgresql:host,5433", set as
 * GX_CONNECTION_INFO_INSTANCE_NAME, sets the type and the properties that it names.
 *
 * Every function gives GXE_NOT_INITIALIZED for what is no description.
 */
#ifndef KOB_CONNECTION_INFO_H
#define KOB_CONNECTION_INFO_H

#include "kob/connection.h"
#include "kob/types.h"

typedef struct GX_CONNECTION_INFO GX_CONNECTION_INFO;

enum {
  GX_CONNECTION_INFO_TYPE_IS_APP_SERVER = 0, /* of a new description */
  GX_CONNECTION_INFO_TYPE_IS_DB2 = 1,
  GX_CONNECTION_INFO_TYPE_IS_DB2ZOS = 2,
  GX_CONNECTION_INFO_TYPE_IS_INFORMIX = 3,
  GX_CONNECTION_INFO_TYPE_IS_ORACLE = 4,
  GX_CONNECTION_INFO_TYPE_IS_POSTGRESQL = 5,
  GX_CONNECTION_INFO_TYPE_IS_SQLSERVER = 6,
  GX_CONNECTION_INFO_TYPE_IS_TERADATA = 8,
  GX_CONNECTION_INFO_TYPE_IS_SQLITE = 9,
  GX_CONNECTION_INFO_TYPE_IS_HANA = 10,
  GX_CONNECTION_INFO_TYPE_IS_ALTIBASE = 11,
  GX_CONNECTION_INFO_TYPE_IS_DAMENG = 12,
  GX_CONNECTION_INFO_TYPE_IS_BIGQUERY = 13,
  GX_CONNECTION_INFO_TYPE_IS_REDSHIFT = 14,
  GX_CONNECTION_INFO_TYPE_IS_SNOWFLAKE = 15
};

/* Properties are texts; a switch is "T" or "F". */
enum {
  GX_CONNECTION_INFO_SERVER_NAME = 0,
  GX_CONNECTION_INFO_INSTANCE_NAME = 1,
  GX_CONNECTION_INFO_USE_BASIC = 2,   /* Oracle: by port and instance, */
  GX_CONNECTION_INFO_USE_ALIAS = 3,   /* or by a name that its client knows */
  GX_CONNECTION_INFO_USE_SID = 4,     /* Oracle: the instance is a system identifier, */
  GX_CONNECTION_INFO_USE_SERVICE = 5, /* or a service */
  GX_CONNECTION_INFO_DBPORT = 6,
  GX_CONNECTION_INFO_DBINSTANCE = 7,
  GX_CONNECTION_INFO_DATABASE_NAME = 8,
  GX_CONNECTION_INFO_USER_NAME = 9,
  GX_CONNECTION_INFO_PASSWORD = 10,
  GX_CONNECTION_INFO_ENVIRONMENT_VARIABLES = 11, /* NAME=value;NAME=value */
  GX_CONNECTION_INFO_APP_SERVER_NAME = 12,
  GX_CONNECTION_INFO_SCHEMA_NAME = 13,
  GX_CONNECTION_INFO_CONNECTION_STRING = 14, /* as the DBMS's own client takes it */
  GX_CONNECTION_INFO_SECOND_PASSWORD = 15,
  /* Options of SQL Server, each with its keyword in front: "ENCRYPT=yes". */
  GX_CONNECTION_INFO_MIRROR = 16,
  GX_CONNECTION_INFO_APPLICATION_INTENT = 17,
  GX_CONNECTION_INFO_MULTI_SUBNET_FAILOVER = 18,
  GX_CONNECTION_INFO_ENCRYPT = 19,
  GX_CONNECTION_INFO_TRUST_SERVER_CERTIFICATE = 20,
  GX_CONNECTION_INFO_COLUMN_ENCRYPTION = 21,
  GX_CONNECTION_INFO_AZURE_AD = 22,
  GX_CONNECTION_INFO_NOSERVER = 23 /* SQLite: without a server library */
};

GX_API int32_t GX_connectioninfo_create(GX_CONNECTION_INFO** connectionInfo);
/* Null and what is no description are ignored. */
GX_API void GX_connectioninfo_free(GX_CONNECTION_INFO* connectionInfo);

/* Another type than before clears all properties. PostgreSQL takes its first values from PGHOST,
 * PGPORT, PGDATABASE, PGUSER and PGPASSWORD. GXE_INVALID_PARAMETER for a type that does not exist.
 */
GX_API int32_t GX_connectioninfo_set_connection_type(GX_CONNECTION_INFO* connectionInfo,
                                                     int32_t connectionType);
GX_API int32_t GX_connectioninfo_get_connection_type(GX_CONNECTION_INFO* connectionInfo,
                                                     int32_t* connectionType);

/*
 * Properties. GXE_DBMS_UNSUPPORTED for one that the type does not take. A text that is too long
 * gives GXE_INVALID_COLUMN_VALUE, a user GXE_BAD_LOGIN_USER, a password GXE_PASSWORD_TOO_LONG, a
 * connection string GXE_INVALID_CONNECTION_PROPERTY.
 *
 * A buffer must have room for the property's length and a terminator. The largest length is a
 * guide for input fields: some types take longer names and passwords. That of a password is the
 * length of its packed form.
 */
GX_API int32_t GX_connectioninfo_set_propertyW(GX_CONNECTION_INFO* connectionInfo,
                                               uint32_t propertyType, const WChar* propertyValue);
GX_API int32_t GX_connectioninfo_get_propertyW(GX_CONNECTION_INFO* connectionInfo,
                                               uint32_t propertyType, WChar* propertyValue);
GX_API int32_t GX_connectioninfo_get_property_len(GX_CONNECTION_INFO* connectionInfo,
                                                  uint32_t propertyType, int32_t* propertyLen);
GX_API int32_t GX_connectioninfo_get_max_property_len(GX_CONNECTION_INFO* connectionInfo,
                                                      uint32_t propertyType,
                                                      int32_t* maxPropertyLen);

/*
 * The texts that GX_connection_createW takes. Server and instance need 1,024 units, the database
 * 512, the user 129, the password its length and a terminator; the last three may be null, but for
 * the database of an application server. GXE_INVALID_PARAMETER when a text is longer than that.
 */
GX_API int32_t GX_connectioninfo_get_connection_stringsW(GX_CONNECTION_INFO* connectionInfo,
                                                         WChar* server_name, WChar* instance_name,
                                                         WChar* database_name, WChar* user_name,
                                                         WChar* password);
GX_API int32_t GX_connectioninfo_get_connection_strings_len(
    GX_CONNECTION_INFO* connectionInfo, int32_t* server_name_len, int32_t* instance_name_len,
    int32_t* database_name_len, int32_t* user_name_len, int32_t* password_len);
/* The way back. Texts may be null, but not all of them. */
GX_API int32_t GX_connectioninfo_set_connection_stringsW(
    GX_CONNECTION_INFO* connectionInfo, const WChar* server_name, const WChar* instance_name,
    const WChar* database_name, const WChar* user_name, const WChar* password);

/* 1 when both lead to the same database as the same user, as far as their texts tell. */
GX_API int32_t GX_connectioninfo_compare(GX_CONNECTION_INFO* connectionInfo1,
                                         GX_CONNECTION_INFO* connectionInfo2);

/*
 * What the data-source list says of a name: an array of texts, to be given back with
 * GX_dsid_free_properties. By their number they are
 *
 *   3  instance string, user, password            4  provider, URL, user, password
 *   3  provider, URL, API key                     6  provider, URL, cluster, machines,
 *                                                    authentication mode, API key
 *   7  provider, URL, cluster, machines, authentication mode, user, password
 */
GX_API int32_t GX_dsid_get_properties(const WChar* dsid, int32_t* num_properties,
                                      WChar*** properties);
GX_API void GX_dsid_free_properties(int32_t num_properties, WChar** properties);

/* Opens a connection as described. */
GX_API int32_t GX_connection_create_extendedW(GX_CONNECTION_INFO* connectionInfo, GX_ERROR* error,
                                              GX_CONNECTION** handle);

#endif
