// Data sources (base/system/data_source.h) as connections and applications take them.
#ifndef KOB_CLIENT_CONNECTION_DATA_SOURCE_PROPERTIES_H_
#define KOB_CLIENT_CONNECTION_DATA_SOURCE_PROPERTIES_H_

#include "client/connection/connection.h"
#include "kob/connection_info.h"

namespace kob {

// Resolves the "DSID=" of the instance string. The other texts change where the entry has its own.
// Options of SQL Server move to the places where a server library looks for them. Codes as for
// read_data_source; the error record tells of a missing list, and may be null.
int32_t resolve_data_source(ConnectionTexts* texts, GX_ERROR* error);

}  // namespace kob

// resolve_data_source for server programs, in buffers of 1,024, 1,024, 512, 129 and 16,385 units.
GX_API int32_t GXS_GetDSConnInfo(WChar* server, WChar* instance, WChar* database, WChar* user,
                                 WChar* password, GX_ERROR* error);
// An entry's own settings; outputs have the sizes that GXS_dsid_get_properties gives them.
GX_API int32_t GXS_GetDSConnProperties(const WChar* instance, WChar* provider, WChar* url,
                                       WChar* cluster_name, WChar* machines,
                                       WChar* authentication_mode, WChar* user, WChar* password,
                                       WChar* api_key, GX_ERROR* error);

// What GX_dsid_get_properties and GX_dsid_free_properties do. Each text has the room that its kind
// may take. Any array of texts from malloc can be given back.
GX_API int32_t GXS_dsid_get_properties(const WChar* dsid, int32_t* count, WChar*** properties);
GX_API void GXS_dsid_free_properties(int32_t count, WChar** properties);

#endif  // KOB_CLIENT_CONNECTION_DATA_SOURCE_PROPERTIES_H_
