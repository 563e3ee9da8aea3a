/* Tables of the server with sets of keys, by whose ids queries take only the rows of a set. */
#ifndef KOB_KEY_SET_H
#define KOB_KEY_SET_H

#include "kob/types.h"

/* The server chooses the name: room for 420 units. */
GX_API int32_t GX_keysettable_createW(GX_CONNECTION* handle, WChar* table);
GX_API int32_t GX_keysettable_create(GX_CONNECTION* handle, char* table);
GX_API int32_t GX_keysettable_removeW(GX_CONNECTION* handle, const WChar* table);
GX_API int32_t GX_keysettable_remove(GX_CONNECTION* handle, const char* table);
GX_API int32_t GX_keysettable_get_keyset_id(GX_CONNECTION* handle, int32_t* keyset_id);
GX_API int32_t GX_keysettable_delete_keyset(GX_CONNECTION* handle, int32_t keyset_id);

#endif
