/* New UUIDs, as {8-4-4-4-12} in capitals. A list is the caller's, and goes back with the function
 * below it. */
#ifndef KOB_UUID_H
#define KOB_UUID_H

#include "kob/types.h"

typedef struct GXS_UUID_generator GX_UUIDGENERATOR;

GX_API int32_t GX_uuidgenerator_create(GX_UUIDGENERATOR** uuid_generator);
GX_API void GX_uuidgenerator_free(GX_UUIDGENERATOR* uuid_generator);

GX_API int32_t GX_uuidgenerator_get_uuidsW(GX_UUIDGENERATOR* uuid_generator, int32_t uuid_count,
                                           WChar*** uuid_list);
GX_API void GX_uuidgenerator_free_uuidsW(WChar** uuid_list, int32_t uuid_count);
GX_API int32_t GX_uuidgenerator_get_uuids(GX_UUIDGENERATOR* uuid_generator, int32_t uuid_count,
                                          char*** uuid_list);
GX_API void GX_uuidgenerator_free_uuids(char** uuid_list, int32_t uuid_count);

#endif
