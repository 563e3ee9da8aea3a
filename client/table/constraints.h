// What storage parameters say of a new constraint.
#ifndef KOB_CLIENT_TABLE_CONSTRAINTS_H_
#define KOB_CLIENT_TABLE_CONSTRAINTS_H_

#include "kob/types.h"

// What a parameter of a keyword is set to: new memory for free(), or null for nothing.
// `falls_back`: the value of "DEFAULTS" stands in where the keyword has none. For use within a
// request.
GX_API int32_t GXS_dizova_get_config_string(GX_CONNECTION* handle, const WChar* keyword,
                                            const WChar* parameter, WChar** config_string,
                                            int32_t falls_back);

#endif  // KOB_CLIENT_TABLE_CONSTRAINTS_H_
