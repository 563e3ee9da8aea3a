/*
 * The trace: each thread can write the calls that it makes, with their arguments and results, into
 * a file of its own.
 */
#ifndef KOB_TRACE_H
#define KOB_TRACE_H

#include <stdio.h>

#include "kob/types.h"

/*
 * Switches the calling thread's trace on. The location is a folder, where "gx_trace.001" and so on
 * are made, or a file name to be numbered. The mode has letters: C calls, V arguments and results,
 * F flush after each call, H and M the time; none means "CVFH". GXE_TRACE_ALREADY_ON when it is.
 *
 * The first connection of a thread switches it on by itself where KOBTRACELOC names a location;
 * KOBTRACEMODE then has the letters.
 */
GX_API int32_t GX_trace_on(const char* location, const char* mode);
GX_API int32_t GX_trace_onW(const WChar* location, const WChar* mode);
GX_API int32_t GX_trace_off(void); /* GXE_TRACE_ALREADY_OFF when it is */

typedef struct GXS_TRACEINFO {
  FILE* file;
  uint32_t mode;
  uint64_t reserved;
  char name[576];
} GXS_TRACEINFO;

/* What the calling thread's trace writes to. -1 after the trace was switched off. */
GX_API int32_t GXS_traceinfo_get_filename(char** name);
GX_API int32_t GXS_traceinfo_get_trace_info(GXS_TRACEINFO* info);

#endif
