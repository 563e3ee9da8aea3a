// What the machine and its users tell: names, services, groups, UUIDs, and the application that
// loaded the library.
#ifndef KOB_BASE_SYSTEM_HOST_H_
#define KOB_BASE_SYSTEM_HOST_H_

#include <netdb.h>

#include <string>

#include "kob/types.h"

namespace kob::host {

std::string name();
std::string new_uuid();  // "{XXXXXXXX-XXXX-XXXX-XXXX-XXXXXXXXXXXX}"

}  // namespace kob::host

// Entries are valid until the thread's next call; null for none.
GX_API struct hostent* GXS_GetHostByName(const char* name);
// A service by its name, its number, or "port:" and a number; the last needs no entry of the system
// and fills the caller's own.
GX_API struct servent* GXS_GetServByName(const char* name, const char* protocol,
                                         struct servent* own);
GX_API struct servent* GXS_GetServByPort(const char* port, const char* protocol);
GX_API int32_t GXS_GetServOS_info(char* name, char* version);

// The groups of a user, each a text of 128 bytes. A user nobody knows has none.
GX_API int32_t GXS_GetUserGroups(const char* user, int32_t* count, char*** groups);
GX_API void GXS_FreeGroups(int32_t count, char** groups);

// Name, version text and version number (major + minor / 10) of the operating system.
GX_API int32_t GXS_get_os_info(WChar* name, WChar* version, double* number);

typedef struct GXS_UUID_generator GXS_UUID_generator;
GX_API int32_t GXS_UUID_create_generator(GXS_UUID_generator** generator);
GX_API void GXS_UUID_free_generator(GXS_UUID_generator* generator);
GX_API int32_t GXS_UUID_generator_ok(const GXS_UUID_generator* generator);
GX_API int32_t GXS_UUID_generate(GXS_UUID_generator* generator, int32_t count, uint8_t (*uuids)[16],
                                 int32_t* generated);
// The first three fields print as little-endian numbers. At least 39 bytes.
GX_API int32_t GXS_UUID_to_string(const uint8_t* uuid, char* text);

// Entry points of the host application, looked up in what is loaded already; null outside of it.
GX_API void* GXS_get_active_vyx_request_id_function(void);
GX_API void* GXS_get_vyx_request_canceled_by_id_function(void);
GX_API void* GXS_get_assign_thread_label_function(void);
GX_API void* GXS_get_is_running_vyx_installation_function(void);
GX_API void* GXS_get_drawing_cancel_state_function(void);
GX_API int32_t GXS_get_is_running_vyx_function(void);  // 1 when it says that it is running

#endif  // KOB_BASE_SYSTEM_HOST_H_
