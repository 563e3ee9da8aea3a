// Wide copies of what functions without W get, for server programs.
#ifndef KOB_CLIENT_STREAM_CONSTRUCT_H_
#define KOB_CLIENT_STREAM_CONSTRUCT_H_

#include "base/system/codepage.h"
#include "kob/query.h"

// Unlike those of GX_sql_construct_allocW these own their where clause. After a failure there is
// none, and the pointer is null.
GX_API int32_t GXS_sql_construct_narrow_to_wide(GXS_cpgcnv* reserved,
                                                const GX_SQL_CONSTRUCT_A* construct,
                                                GX_SQL_CONSTRUCT** wide);
GX_API int32_t GXS_sql_construct_alloc_wide(int32_t count, GX_SQL_CONSTRUCT** construct);
GX_API void GXS_sql_construct_free_wide(GX_SQL_CONSTRUCT* construct);

#endif  // KOB_CLIENT_STREAM_CONSTRUCT_H_
