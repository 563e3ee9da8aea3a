// How long log files live, for the library's own use: GX_LOGFILE_PERSISTENT or
// GX_LOGFILE_TEMPORARY.
#ifndef KOB_CLIENT_LAYER_LOG_INFO_H_
#define KOB_CLIENT_LAYER_LOG_INFO_H_

#include "kob/log_file.h"

GX_API int32_t GXS_loginfo_get_persistence(const GX_LOGINFO* loginfo, int32_t* persistence);
GX_API int32_t GXS_loginfo_set_persistence(GX_LOGINFO* loginfo, int32_t persistence);

#endif  // KOB_CLIENT_LAYER_LOG_INFO_H_
