// The properties file "mvl_config.properties" in the home's "DatabaseSupport" folder: lines of
// KEY=value.
#ifndef KOB_BASE_SYSTEM_PROPERTIES_H_
#define KOB_BASE_SYSTEM_PROPERTIES_H_

#include "kob/types.h"

// All properties, in one block that the caller frees. No file, or an empty one, gives a count of 0.
GX_API int32_t GXS_get_mvlconfig_properties(char*** properties, int32_t* count);
// The value of the first property that begins with the key, up to its first blank; 1,024 bytes.
// Stays as it is when there is none. Without properties they are read for this call.
GX_API int32_t GXS_get_mvlconfig_property(char** properties, int32_t* count, const char* key,
                                          char* value);

#endif  // KOB_BASE_SYSTEM_PROPERTIES_H_
