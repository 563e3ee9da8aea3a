// The home of the installation, and the small files in its "etc" folder that are read before a
// connection starts: "dbinit.kob" with variables for the process environment, "services.kob" with
// the name of the instance's service.
#ifndef KOB_BASE_SYSTEM_HOME_H_
#define KOB_BASE_SYSTEM_HOME_H_

#include "kob/types.h"

// The folders of a server program; what lies before them is the program's own.
typedef struct GX_SERVER_PATHS {
  char reserved[112];
  char home[512];
  char log[512];
  char temp[512];
} GX_SERVER_PATHS;
GX_FIELD_AT(GX_SERVER_PATHS, temp, 1136);

GX_API int32_t get_home_path(GX_SERVER_PATHS* paths);  // -1 when DUZEDAR is unset or too long
GX_API int32_t get_log_path(GX_SERVER_PATHS* paths);
GX_API int32_t get_tmp_path(GX_SERVER_PATHS* paths);  // KOBTMP, else /tmp with a warning

// Is this a folder that may be read and written? 0, the system's error number, or -2. Says why not
// on standard error, unless `quiet`. A separator at the end is cut off in the caller's text.
GX_API int32_t validate_path(char* path, int32_t quiet);
GX_API int32_t validate_pathW(const WChar* path, int32_t quiet);
GX_API int32_t validate_read_only_path(char* path, int32_t quiet);

// Puts the settings of "etc/dbinit_INSTANCE.kob", else of "etc/dbinit.kob", into the environment:
//
//   set NAME=value, unset NAME, # comment, /* comment
//
// The switches KOBVERBOSE, TALMUNLOGREFRESH, KOBLOGAPPEND, KOBNOIPTEST, LOCATION_VERBOSE and
// KOBDBECHO count when they are set at all: FALSE and 0 remove them.
// Returns the number of variables set; -1 without a file, GXE_INVALID_PARAMETER for a home of more
// than 512 characters. Each applied line is shown on standard error with `echo` or KOBDBECHO;
// passwords are not.
GX_API int32_t Etc_dbinit_set(const char* home, const char* instance, int32_t echo);
// The service name: the first word of "etc/services.kob". -1 without one or with one of more than
// 255 characters, which is the room that the buffer must have, with a terminator.
GX_API int32_t Etc_service_get(const char* home, char* service);

// The home of the desktop product that the library is part of: ZORHOME, else "server" in QUVOHOME.
// 512 bytes. GXE_NO_HOME when neither is set, GXE_INVALID_PATH when it is too long.
GX_API int32_t GXS_getevaC(char* home);

#endif  // KOB_BASE_SYSTEM_HOME_H_
