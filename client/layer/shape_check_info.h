// The records of a shape check, as the check fills them.
#ifndef KOB_CLIENT_LAYER_SHAPE_CHECK_INFO_H_
#define KOB_CLIENT_LAYER_SHAPE_CHECK_INFO_H_

#include "kob/shape_check.h"

// Over memory whose old contents nobody needs.
GX_API int32_t GXS_initialize_shapecheckrepairinfo(GX_SHAPECHECKREPAIRINFO* info);
GX_API void GXS_initialize_shapecheckrepairsummary(GX_SHAPESCHECKREPAIRSUMMARY* summary);
GX_API int32_t GXS_shapecheckrepair_info_ok(const GX_SHAPECHECKREPAIRINFO* info);
GX_API int32_t GXS_shapecheckrepair_sum_ok(const GX_SHAPESCHECKREPAIRSUMMARY* summary);

#endif  // KOB_CLIENT_LAYER_SHAPE_CHECK_INFO_H_
