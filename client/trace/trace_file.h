// The calling thread's trace file.
#ifndef KOB_CLIENT_TRACE_TRACE_FILE_H_
#define KOB_CLIENT_TRACE_TRACE_FILE_H_

#include "base/system/text.h"
#include "kob/trace.h"
#include "kob/types.h"

namespace kob::trace {

// Switches the trace on where KOBTRACELOC asks for it. For the calls with which an application
// begins; a status other than 0 is theirs to return.
int32_t start_from_environment();

// Writes formatted text (format.h) to the thread's file, if there is one.
void write(const char* pattern, ...);
void flush();
// The thread's file, or null.
FILE* stream();

// A wide text in the process code page, valid until the thread's next call.
const char* to_ansi(TextView text);

}  // namespace kob::trace

GX_API int32_t GXS_trace_start_from_env(void);
GX_API int32_t GXS_trace_open_file(const char* location, const char* mode);
// What a location and mode letters mean: the mode, the folder and the base name (512 bytes each),
// the first number and the form of the name (log_name.h).
GX_API int32_t GXS_trace_parse_settings(const char* location, const char* letters, uint32_t* mode,
                                        char* folder, char* base, int32_t* start, uint32_t* form);
GX_API const char* GXS_apitrace_to_ansi(const WChar* text);

#endif  // KOB_CLIENT_TRACE_TRACE_FILE_H_
