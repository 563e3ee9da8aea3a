// Buffered files of any size. Each call that fails copies the C library's error number into a cell,
// where it survives the calls that follow; a successful close or positioning may put an old number
// there.
#ifndef KOB_BASE_SYSTEM_LARGE_FILE_H_
#define KOB_BASE_SYSTEM_LARGE_FILE_H_

#include <sys/stat.h>

#include <cstdio>

#include "kob/types.h"

extern "C" __attribute__((visibility("default"))) int32_t GXS_lf_errno;

GX_API FILE* GXS_lfopen(const char* path, const char* mode);
GX_API int32_t GXS_lfclose(FILE* stream);
GX_API size_t GXS_lfread(void* buffer, size_t size, size_t count, FILE* stream);
GX_API size_t GXS_lfwrite(const void* buffer, size_t size, size_t count, FILE* stream);
GX_API int32_t GXS_lfgetpos(FILE* stream, int64_t* position);
GX_API int32_t GXS_lfsetpos(FILE* stream, const int64_t* position);
GX_API int32_t GXS_lfstat(const char* path, struct stat* status);
GX_API int32_t GXS_lfunlink(const char* path);
GX_API int32_t GXS_lfflush(FILE* stream);
GX_API int32_t GXS_lffileno(FILE* stream);
GX_API void GXS_lfrewind(FILE* stream);
GX_API int32_t GXS_lfkeep_errno(void);
GX_API int32_t GXS_lfscanf(FILE* stream, const char* format, ...)
    __attribute__((format(scanf, 2, 3)));

#endif  // KOB_BASE_SYSTEM_LARGE_FILE_H_
