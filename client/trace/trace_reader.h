// Reads a trace file back, for programs that tell where an application spends its time.
#ifndef KOB_CLIENT_TRACE_TRACE_READER_H_
#define KOB_CLIENT_TRACE_TRACE_READER_H_

#include "kob/types.h"

// A traced call. Times are as the trace's clock shows them; both are empty in a trace without
// times.
typedef struct GXS_TRACEFILE_FUNCTION {
  WChar name[64];
  WChar start[16], end[16];
  WChar remark[32];  // the last "~~REMARK: WORD" before it or within it
  float elapsed;     // seconds
} GXS_TRACEFILE_FUNCTION;

typedef struct GXS_TRACEFILE_LIST {
  GXS_TRACEFILE_FUNCTION* functions;
  int32_t num_functions;
} GXS_TRACEFILE_LIST;

// Counts the calls of a file when there is no list or one without room; else fills the list and
// gives the number that was stored. GXE_FILE_IO for a file that can't be opened for update. A call
// whose function line ends the file is not counted: it may still be written.
GX_API int32_t GXS_tracefile_read(const char* path, GXS_TRACEFILE_LIST** list, uint32_t* count);

#endif  // KOB_CLIENT_TRACE_TRACE_READER_H_
