// Diagnostic lines: into an error log, for those who look for a fault, and on a stream.
#ifndef KOB_BASE_SYSTEM_ERROR_LOG_H_
#define KOB_BASE_SYSTEM_ERROR_LOG_H_

#include <cstdio>

#include "base/system/lock.h"

// What stands before a line while `timestamps` is 1.
enum {
  GXS_ERRLOG_TIME = 0x1,
  GXS_ERRLOG_NUMBER = 0x2,
  GXS_ERRLOG_NAME = 0x4,
  GXS_ERRLOG_UTC = 0x10
};

// An error log. Its owner fills name, number, verbose and prefixes; opening it does the rest.
typedef struct GXS_ERRLOG {
  FILE* file;  // null while it is closed
  char name[1024];
  char path[512];
  int32_t number;  // mostly the process id
  GXS_Mutex* mutex;
  int32_t verbose;
  int32_t timestamps;
  uint32_t prefixes;
  int32_t trace_info, trace_error, trace_all;
} GXS_ERRLOG;

// Appends formatted text (format.h) to the log. Does nothing without an open log, or when the line
// is only for a verbose one. Always 0.
GX_API int32_t GXS_print_koberr(GXS_ERRLOG* log, int32_t only_verbose, const char* pattern, ...);
// Writes to the stream when KOBVERBOSE is set. -1 when that fails.
GX_API int32_t GXS_print_debug(FILE* stream, const char* pattern, ...);
GX_API int32_t GXS_print_banner(FILE* stream, void* reserved, const char* utility);
GX_API void _GX_Assert(const char* expression, uint32_t line) __attribute__((noreturn));

#endif  // KOB_BASE_SYSTEM_ERROR_LOG_H_
