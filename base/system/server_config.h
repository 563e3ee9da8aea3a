// The server programs' configuration file, "talmun.defs": a line for each parameter with its name
// and its value, "#" before a comment.
#ifndef KOB_BASE_SYSTEM_SERVER_CONFIG_H_
#define KOB_BASE_SYSTEM_SERVER_CONFIG_H_

#include "kob/server.h"
#include "kob/types.h"

// Fills the configuration with defaults for the DBMS, the folders of the environment (KOBTMP, TEMP
// or TMP; DUZEDAR) and what the file sets. What the file lacks or has wrong is told on standard
// error, unless `quiet`, and the default stays. GXE_EXTERNAL_FILE_NOT_FOUND without the file;
// GXE_FAILED when the attribute and shape buffers are larger than MAXARRAYBYTES (not with `quiet`).
GX_API int32_t read_configuration(GX_SERVERINFO* config, const char* path, int32_t dbms_id,
                                  int32_t quiet);

// The error-log mode as letters, "TIC" for all or "NONE", and as a mask of T 1, I 2 and C 4.
GX_API int32_t decode_errlogmask(const char* letters);
GX_API void encode_errlogmask(int32_t mask, char* letters);  // 5 bytes

#endif  // KOB_BASE_SYSTEM_SERVER_CONFIG_H_
