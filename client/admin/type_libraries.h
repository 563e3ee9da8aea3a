// The libraries that a DBMS loads for the types of shapes and rasters: are they there, and of the
// release that the engine's tables need?
//
// What is wrong with a library is an answer: a state and a message, with status 0, and the DBMS's
// own words in the connection's error record. States are 0 (usable), 1 (with advice), -1 and
// GXE_ST_GEOMETRY_... (not usable).
#ifndef KOB_CLIENT_ADMIN_TYPE_LIBRARIES_H_
#define KOB_CLIENT_ADMIN_TYPE_LIBRARIES_H_

#include "client/admin/setup_questions.h"

namespace kob {

// Makes two functions that tell the release where there is none, which commits.
int32_t check_oracle_library(Request& r, const DbmsInfo& dbms, int32_t* state, Text* message);

// `option` is one of kob/setup.h up to GX_SETUP_UPGRADE_PIXGRID. Shapes are of PostGIS when the
// caller, the DBMS or the environment says so, else of the engine's own type.
int32_t check_postgresql_types(Request& r, const DbmsInfo& dbms, int32_t option, bool wants_postgis,
                               int32_t* state, Text* message);

}  // namespace kob

#endif  // KOB_CLIENT_ADMIN_TYPE_LIBRARIES_H_
