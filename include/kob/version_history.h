/* Upgrades of the engine tables in a database. */
#ifndef KOB_VERSION_HISTORY_H
#define KOB_VERSION_HISTORY_H

#include "kob/state.h"
#include "kob/types.h"

/* The list is null when there is nothing in it. After a failure what was read is the caller's. */
GX_API int32_t GX_connection_get_versionhistoryinfo_list(
    GX_CONNECTION* handle, GX_VERSIONHISTORYINFO*** verhistoryinfo_list, int32_t* count);
GX_API int32_t GX_versionhistoryinfo_create(GX_VERSIONHISTORYINFO** verhistoryinfo);
GX_API void GX_versionhistoryinfo_free(GX_VERSIONHISTORYINFO* verhistoryinfo);
GX_API void GX_versionhistoryinfo_free_list(int32_t count,
                                            GX_VERSIONHISTORYINFO** verhistoryinfo_list);

/* The description takes 258 units; the date is an OLE date, or 0. */
GX_API int32_t GX_versionhistoryinfo_get_description(const GX_VERSIONHISTORYINFO* verhistoryinfo,
                                                     WChar* description);
GX_API int32_t GX_versionhistoryinfo_get_date_upgraded(const GX_VERSIONHISTORYINFO* verhistoryinfo,
                                                       double* date_upgraded);

#endif
