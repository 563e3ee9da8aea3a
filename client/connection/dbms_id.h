// The kind of a connection's database, for server programs.
#ifndef KOB_CLIENT_CONNECTION_DBMS_ID_H_
#define KOB_CLIENT_CONNECTION_DBMS_ID_H_

#include "kob/connection.h"

// A number of kob::Dbms (dbms.h), -1 for one that nobody knows.
GX_API int32_t GXS_get_dbms_id(GX_CONNECTION* handle, int32_t* dbms_id);

#endif  // KOB_CLIENT_CONNECTION_DBMS_ID_H_
